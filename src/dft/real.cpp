// Transforms between real numbers and complex ones, of any rank and in batches. Along the first
// dimension half of the complex numbers are there; the others are their conjugates.
#include <cstring>

#include "core/dft/lines.hpp"
#include "core/dft/real_lines.hpp"
#include "src/dft/batches.hpp"
#include "src/dft/long_line.hpp"

namespace dod {
namespace {

template <class R>
class RealTransform {
 public:
  using T = std::complex<R>;

  RealTransform(const dod_dft_node& node, Direction way, bool in_place)
      : node_(node), way_(way), real_plan_(static_cast<const Plan*>(node.dims[0].real_plan)) {
    for (int32_t d = 0; d < node.rank; ++d) {
      const int64_t length = node.dims[d].length;
      if (d > 0 && length == 1) continue;
      const Axis side = sides(axis(node, way, d));
      dimensions_[rank_++] = {d == 0 ? length / 2 + 1 : length, side.input_stride,
                              side.output_stride, side.output_stride,
                              static_cast<const Plan*>(node.dims[d].plan)};
    }
    // Backward, the passes before the last one must leave the caller's input as it is.
    needs_work_ = way == kBackward && rank_ > 1 && !in_place;
    for (int d = 0; d < rank_; ++d) {
      if (needs_work_) dimensions_[d].work = elements_;
      elements_ *= dimensions_[d].length;
    }
  }

  int32_t run(const void* input, void* output, WorkMemory& memory) const {
    return each_transform(node_, way_, elements_ * sizeof(T), needs_work_ ? &memory : nullptr,
                          [&](const Member& me, Steps& steps, const Run& run, void* work) {
                            if (way_ == kForward) {
                              forward(me, steps, run, static_cast<const R*>(input) + run.input,
                                      static_cast<T*>(output) + run.output);
                            } else {
                              backward(me, steps, run, static_cast<const T*>(input) + run.input,
                                       static_cast<R*>(output) + run.output, static_cast<T*>(work));
                            }
                          });
  }

  // Whether every line's real numbers begin where its complex ones do, so that in place no line is
  // in the way of another.
  bool lies_alike() const {
    const Axis batch = sides(batch_axis(node_, way_));
    bool alike = batch.length == 1 || batch.input_stride == 2 * batch.output_stride;
    for (int d = 1; d < rank_; ++d) alike &= dimensions_[d].real == 2 * dimensions_[d].complex;
    const Dimension& first = dimensions_[0];
    return alike && ((first.real == 1 && first.complex == 1) || first.real == 2 * first.complex);
  }

 private:
  struct Dimension {
    int64_t length;         // in complex numbers
    int64_t real, complex;  // strides of the caller's numbers
    int64_t work;           // stride of the complex numbers between the passes
    const Plan* plan;
  };

  // Whichever way the transform goes, an axis here leads through real numbers first and complex
  // ones second.
  Axis sides(Axis axis) const {
    if (way_ == kBackward) std::swap(axis.input_stride, axis.output_stride);
    return axis;
  }

  // How many dimensions are done plane by plane, while a plane is in the cache.
  int dimensions_in_planes(int threads) const {
    constexpr int64_t kPlaneBytes = 1 << 20;
    if (rank_ < 3) return 1;
    const int64_t plane = dimensions_[0].length * dimensions_[1].length;
    const int64_t planes = elements_ / plane;
    return balances(planes, threads) && plane * int64_t(sizeof(T)) <= kPlaneBytes ? 2 : 1;
  }

  void forward(const Member& me, Steps& steps, const Run& run, const R* x, T* z) const {
    const int inner = dimensions_in_planes(me.size);
    const Axis more = {run.count, run.input_distance, run.output_distance};
    steps.take(me, [&] {
      return each_plane(me, inner, more, [&](const Run& lines) {
        const int32_t status =
            core::from_real(*real_plan_, R(scale_of(node_, way_)), lines.count,
                            {x + lines.input, dimensions_[0].real, lines.input_distance},
                            {z + lines.output, dimensions_[0].work, lines.output_distance});
        if (status || inner == 1) return status;
        return complex_lines({0, 1}, 1, 2, {1, 0, 0}, z + lines.output, z + lines.output);
      });
    });
    for (int d = inner; d < rank_; ++d) {
      steps.take(me, [&] {
        return complex_lines(me, d, rank_, {run.count, run.output_distance, run.output_distance}, z,
                             z);
      });
    }
  }

  void backward(const Member& me, Steps& steps, const Run& run, const T* z, R* x, T* work) const {
    const int inner = dimensions_in_planes(me.size);
    // In place the input is ours, and a single pass writes nothing there.
    if (!needs_work_) work = const_cast<T*>(z);
    const int64_t distance = needs_work_ ? elements_ : run.input_distance;
    for (int d = rank_ - 1; d >= inner; --d) {
      const bool first = d == rank_ - 1;
      steps.take(me, [&] {
        return complex_lines(me, d, rank_,
                             {run.count, first ? run.input_distance : distance, distance},
                             first ? z : work, work, first);
      });
    }
    steps.take(me, [&] {
      const Axis more = {run.count, run.output_distance, distance};
      return each_plane(me, inner, more, [&](const Run& lines) {
        T* plane = work + lines.output;
        if (inner == 2) {
          if (const int32_t status = complex_lines({0, 1}, 1, 2, {1, 0, 0}, plane, plane)) {
            return status;
          }
        }
        return core::to_real(*real_plan_, R(scale_of(node_, way_)), lines.count,
                             {plane, dimensions_[0].work, lines.output_distance},
                             {x + lines.input, dimensions_[0].real, lines.input_distance});
      });
    });
  }

  // Calls visit(lines) for the member's share of the lines along the first dimension: all that are
  // neighbours or, with two inner dimensions, those of one plane.
  template <class Visit>
  int32_t each_plane(const Member& me, int inner, Axis more, Visit visit) const {
    Axes outer;
    outer.add(more);
    for (int d = inner; d < rank_; ++d) {
      outer.add({dimensions_[d].length, dimensions_[d].real, dimensions_[d].work});
    }
    if (inner == 1) return walk(me, outer, INT64_MAX, visit);
    const Dimension& second = dimensions_[1];
    return walk(me, outer, 1, [&](const Run& plane) {
      return visit(Run{second.length, plane.input, plane.output, second.real, second.work});
    });
  }

  // The worker's share of the complex lines along dimension d, in an array of the first dimensions
  // and one more. The first pass of all may bring them over from the caller's input.
  int32_t complex_lines(const Worker& me, int d, int dimensions, Axis more, const T* from, T* to,
                        bool from_caller = false) const {
    const auto stride = [=](const Dimension& d) { return from_caller ? d.complex : d.work; };
    Axes across;
    across.add(more);
    for (int other = 0; other < dimensions; ++other) {
      const Dimension& o = dimensions_[other];
      if (other != d) across.add({o.length, stride(o), o.work});
    }
    const Dimension& line = dimensions_[d];
    return walk(me, across, INT64_MAX, [&](const Run& run) {
      return core::transform(*line.plan, way_, R(1), run.count,
                             {from + run.input, stride(line), run.input_distance},
                             {to + run.output, line.work, run.output_distance});
    });
  }

  const dod_dft_node& node_;
  const Direction way_;
  const Plan* real_plan_;
  std::array<Dimension, 64> dimensions_;  // without those of length 1, all but the first
  int rank_ = 0;
  int64_t elements_ = 1;
  bool needs_work_;
};

// The elements between the first and the last one that a call reads, counted from its pointer.
Range input_span(const dod_dft_node& node, Direction way) {
  int64_t first = 0, last = 0;
  const auto add = [&](int64_t length, int64_t stride) {
    (stride < 0 ? first : last) += (length - 1) * stride;
  };
  add(node.number_of_transforms, node.input_distance[way]);
  for (int32_t d = 0; d < node.rank; ++d) {
    const int64_t length = node.dims[d].length;
    add(d == 0 && way == kBackward ? length / 2 + 1 : length, node.dims[d].input_stride[way]);
  }
  return {first, last - first + 1};
}

// A single line: there is nothing to share and, in place, no other line in its way.
template <class R>
int32_t transform_line(const dod_dft_node& node, Direction way, const void* input, void* output) {
  using T = std::complex<R>;
  const Plan& plan = *static_cast<const Plan*>(node.dims[0].real_plan);
  const R scale = R(scale_of(node, way));
  const Axis line = axis(node, way, 0);
  return way == kForward
             ? core::from_real(plan, scale, 1, {static_cast<const R*>(input), line.input_stride, 0},
                               {static_cast<T*>(output), line.output_stride, 0})
             : core::to_real(plan, scale, 1, {static_cast<const T*>(input), line.input_stride, 0},
                             {static_cast<R*>(output), line.output_stride, 0});
}

template <class R>
int32_t compute(const dod_dft_descriptor* descriptor, Direction way, const void* input,
                void* output) {
  if (!input || !output) return DOD_DFT_NULL_DATA;
  const dod_dft_node& node = *descriptor->node;
  if (!fits<R>(node, DOD_DFT_REAL)) return DOD_DFT_BAD_SETTINGS;
  if (node.fourstep_plan && node.number_of_transforms == 1) {
    return transform_long_real_line<R>(node, way, input, output);
  }
  if (node.rank == 1 && node.number_of_transforms == 1) {
    return transform_line<R>(node, way, input, output);
  }
  const RealTransform<R> transform(node, way, input == output);
  if (input != output || transform.lies_alike()) {
    return transform.run(input, output, descriptor->work);
  }

  // Here results could fall on input that is still needed.
  const int64_t element = way == kForward ? sizeof(R) : sizeof(std::complex<R>);
  const Range span = input_span(node, way);
  const Buffer<char> copy = allocate<char>(span.length * element);
  if (!copy) return DOD_DFT_NO_MEMORY;
  std::memcpy(copy.get(), static_cast<const char*>(input) + span.start * element,
              span.length * element);
  return RealTransform<R>(node, way, false)
      .run(copy.get() - span.start * element, output, descriptor->work);
}

}  // namespace
}  // namespace dod

#define DRIVER(direction, way, p, R, X, Y)                                                  \
  int32_t dod_dft_compute_##direction##_##p##_par(const dod_dft_descriptor* descriptor,     \
                                                  const X* input, Y* output, void*) {       \
    return dod::compute<R>(descriptor, way, input, output);                                 \
  }                                                                                         \
  int32_t dod_dft_compute_##direction##_##p##_out_par(const dod_dft_descriptor* descriptor, \
                                                      const X* input, Y* output, void*) {   \
    return dod::compute<R>(descriptor, way, input, output);                                 \
  }
DRIVER(forward, dod::kForward, sc, float, float, dod_complex_float)
DRIVER(forward, dod::kForward, dz, double, double, dod_complex_double)
DRIVER(backward, dod::kBackward, cs, float, dod_complex_float, float)
DRIVER(backward, dod::kBackward, zd, double, dod_complex_double, double)
