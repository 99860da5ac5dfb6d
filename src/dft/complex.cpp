// Transforms of complex numbers, of any rank and in batches.
#include <atomic>
#include <vector>

#include "core/dft/lines.hpp"
#include "src/dft/passes.hpp"

namespace dod {
namespace {

template <class R>
int32_t compute(const dod_dft_descriptor* descriptor, Direction way, const std::complex<R>* input,
                std::complex<R>* output) {
  using T = std::complex<R>;
  if (!input || !output) return DOD_DFT_NULL_DATA;
  const dod_dft_node& node = *descriptor->node;
  std::atomic<int32_t> failure = 0;
  run_team(threads_of(node, sizeof(T)), [&](Member me) {
    for (int32_t d = 0; d < node.rank; ++d) {
      // The first pass brings the data over.
      const auto here = [&](Axis axis) {
        return d == 0 ? axis : Axis{axis.length, axis.output_stride, axis.output_stride};
      };
      const Axis along = here(axis(node, way, d));
      std::vector<Axis> across = {here(batch_axis(node, way))};
      for (int32_t other = 0; other < node.rank; ++other) {
        if (other != d) across.push_back(here(axis(node, way, other)));
      }
      const R scale = d == 0 ? R(scale_of(node, way)) : R(1);
      const int32_t status = pass(
          me, across, d == 0 ? input : output, output,
          [&](int64_t count, const T* from, int64_t from_distance, T* to, int64_t to_distance) {
            if (failure) return int32_t(failure);
            return core::transform(*static_cast<const Plan*>(node.dims[d].plan), way, scale, count,
                                   {from, along.input_stride, from_distance},
                                   {to, along.output_stride, to_distance});
          });
      if (status) failure = status;
      me.meet();
    }
  });
  return failure;
}

}  // namespace
}  // namespace dod

#define DRIVER(direction, way, p, T)                                                             \
  int32_t dod_dft_compute_##direction##_##p##_par(const dod_dft_descriptor* descriptor, T* data, \
                                                  void*) {                                       \
    return dod::compute(descriptor, way, data, data);                                            \
  }                                                                                              \
  int32_t dod_dft_compute_##direction##_##p##_out_par(const dod_dft_descriptor* descriptor,      \
                                                      const T* input, T* output, void*) {        \
    return dod::compute(descriptor, way, input, output);                                         \
  }
#define DRIVERS(p, T) DRIVER(forward, dod::kForward, p, T) DRIVER(backward, dod::kBackward, p, T)
DOD_FOR_EACH_COMPLEX(DRIVERS)
