// Transforms of complex numbers, of any rank and in batches.
#include "core/dft/lines.hpp"
#include "core/service/buffer.hpp"
#include "src/dft/long_line.hpp"
#include "src/dft/passes.hpp"

namespace dod {
namespace {

template <class R>
class Transform {
 public:
  using T = std::complex<R>;

  Transform(const dod_dft_node& node, Direction way) : node_(node), way_(way) {}

  int32_t run(const T* input, T* output) const {
    if (node_.fourstep_plan) return transform_long_lines(node_, way_, input, output);
    if (node_.rank == 1 && node_.number_of_transforms == 1) {
      return transform_lines(0, {1, 0, 0, 1, 1}, input, output);
    }
    const int threads = threads_of(node_);
    if (node_.rank == 1 && threads == 1) {
      const Axis batch = batch_axis(node_, way_);
      const Run lines = {batch.length, 0, 0, batch.input_stride, batch.output_stride};
      return transform_lines(0, lines, input, output);
    }
    const int32_t inner = dimensions_in_cache(threads);
    Steps steps;
    run_team(threads, [&](Member me) {
      steps.take(me, [&] { return transform_blocks(me, inner, input, output); });
      for (int32_t d = inner; d < node_.rank; ++d) {
        if (node_.dims[d].length == 1) continue;
        steps.take(me, [&] {
          return transform_dimension(me, d, node_.rank, batch_axis(node_, way_), output, output);
        });
      }
    });
    return steps.status();
  }

 private:
  // A block may fill a second-level cache.
  static constexpr int64_t kBlockElements = (1 << 20) / sizeof(T);

  // How many of the first dimensions one thread can transform while they are in its cache, with
  // enough such blocks for all threads.
  int32_t dimensions_in_cache(int threads) const {
    int64_t elements = node_.dims[0].length;
    int64_t blocks = node_.running_size / elements * node_.number_of_transforms;
    constexpr int64_t kLeastEach = 4;  // complex numbers are exchanged in less time than others
    int32_t inner = 1;
    for (; inner < node_.rank; ++inner) {
      const int64_t length = node_.dims[inner].length;
      elements *= length;
      blocks /= length;
      if (elements > kBlockElements || !balances(blocks, threads, kLeastEach)) break;
    }
    return inner;
  }

  // The first dimensions, block by block.
  int32_t transform_blocks(const Worker& me, int32_t inner, const T* input, T* output) const {
    if (inner == 1) {
      return transform_dimension(me, 0, node_.rank, batch_axis(node_, way_), input, output);
    }
    int64_t elements = 1;
    for (int32_t d = 0; d < inner; ++d) elements *= node_.dims[d].length;
    Axes outer;
    outer.add(batch_axis(node_, way_));
    for (int32_t d = inner; d < node_.rank; ++d) outer.add(axis(node_, way_, d));
    const int64_t most = std::max<int64_t>(kBlockElements / elements, 1);
    return walk(me, outer, most, [&](const Run& run) {
      const Axis blocks = {run.count, run.input_distance, run.output_distance};
      for (int32_t d = 0; d < inner; ++d) {
        if (d > 0 && node_.dims[d].length == 1) continue;
        const int32_t status =
            transform_dimension({0, 1}, d, inner, blocks, input + run.input, output + run.output);
        if (status) return status;
      }
      return 0;
    });
  }

  // The worker's share of all lines along dimension d, in an array of the first dimensions and one
  // more. The first dimension brings the data over.
  int32_t transform_dimension(const Worker& me, int32_t d, int32_t dimensions, Axis more,
                              const T* input, T* output) const {
    Axes across;
    across.add(after_dimensions(d, more));
    for (int32_t other = 0; other < dimensions; ++other) {
      if (other != d) across.add(after_dimensions(d, axis(node_, way_, other)));
    }
    return walk(me, across, INT64_MAX, [&](const Run& run) {
      return me.size > 1 && d == 0 && is_short_and_gapless(run)
                 ? transform_apart(run, input, output)
                 : transform_lines(d, run, input, output);
    });
  }

  // Whether the results of lines along the first dimension follow each other and soon end.
  bool is_short_and_gapless(const Run& run) const {
    constexpr int64_t kMostElements = (1 << 17) / sizeof(T);
    const int64_t length = node_.dims[0].length;
    return node_.dims[0].output_stride[way_] == 1 && run.output_distance == length &&
           run.count * length <= kMostElements;
  }

  // A processor that writes several lines at a time fetches others ahead, beyond its last one, from
  // the thread that works on them. Where threads have little to do, both would spend half of their
  // time on that; a plain copy of the results does not fetch so far.
  int32_t transform_apart(const Run& run, const T* input, T* output) const {
    const int64_t length = node_.dims[0].length;
    const Buffer<T> results = allocate<T>(run.count * length);
    if (!results) return DOD_DFT_NO_MEMORY;
    const Run apart = {run.count, run.input, 0, run.input_distance, length};
    const int32_t status = transform_lines(0, apart, input, results.get());
    std::copy_n(results.get(), run.count * length, output + run.output);
    return status;
  }

  int32_t transform_lines(int32_t d, const Run& run, const T* input, T* output) const {
    const Axis line = after_dimensions(d, axis(node_, way_, d));
    const T* from = d == 0 ? input : output;
    const R scale = d == 0 ? R(scale_of(node_, way_)) : R(1);
    return core::transform(*static_cast<const Plan*>(node_.dims[d].plan), way_, scale, run.count,
                           {from + run.input, line.input_stride, run.input_distance},
                           {output + run.output, line.output_stride, run.output_distance});
  }

  // An axis as the pass along dimension d finds it: the first one has brought the data over.
  static Axis after_dimensions(int32_t d, const Axis& axis) {
    return d == 0 ? axis : Axis{axis.length, axis.output_stride, axis.output_stride};
  }

  const dod_dft_node& node_;
  const Direction way_;
};

template <class R>
int32_t compute(const dod_dft_node& node, Direction way, const std::complex<R>* input,
                std::complex<R>* output) {
  if (!input || !output) return DOD_DFT_NULL_DATA;
  if (!fits<R>(node, DOD_DFT_COMPLEX)) return DOD_DFT_BAD_SETTINGS;
  return Transform<R>(node, way).run(input, output);
}

}  // namespace
}  // namespace dod

#define DRIVER(direction, way, p, T)                                                             \
  int32_t dod_dft_compute_##direction##_##p##_par(const dod_dft_descriptor* descriptor, T* data, \
                                                  void*) {                                       \
    return dod::in_place(*descriptor->node, way, data, [=](const dod_dft_node& node) {           \
      return dod::compute(node, way, data, data);                                                \
    });                                                                                          \
  }                                                                                              \
  int32_t dod_dft_compute_##direction##_##p##_out_par(const dod_dft_descriptor* descriptor,      \
                                                      const T* input, T* output, void*) {        \
    return dod::compute(*descriptor->node, way, input, output);                                  \
  }
#define DRIVERS(p, T) DRIVER(forward, dod::kForward, p, T) DRIVER(backward, dod::kBackward, p, T)
DOD_FOR_EACH_COMPLEX(DRIVERS)
