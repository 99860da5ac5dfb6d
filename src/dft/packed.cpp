// Transforms of real numbers whose results are packed into real numbers, of any rank and in
// batches.
//
// A line's transform has one or two real elements and pairs of real and imaginary parts. Across a
// pair, the other dimensions hold complex lines. Across a real element they hold real lines, which
// are packed along the next dimension in the same way.
#include "core/dft/lines.hpp"
#include "core/dft/real_lines.hpp"
#include "src/dft/batches.hpp"
#include "src/dft/long_line.hpp"

namespace dod {
namespace {

// Where the elements of a packed line of n stand.
struct Packing {
  int64_t last;        // element n / 2 of an even line
  int64_t first_pair;  // the others follow
  bool padded;

  Packing(int32_t storage_code, int64_t n) : padded(storage_code == DOD_DFT_PADDED) {
    last = padded ? n : storage_code == DOD_DFT_PACKED ? n - 1 : 1;
    first_pair = padded ? 2 : storage_code == DOD_DFT_PACKED ? 1 : 2 - n % 2;
  }
};

template <class R>
class PackedTransform {
 public:
  using T = std::complex<R>;

  PackedTransform(const dod_dft_node& node, Direction way, bool in_place)
      : node_(node), way_(way), input_code_(node.storage_code), output_code_(node.storage_code) {
    // Backward, the output has no room for the padding of the input.
    if (way == kBackward && !in_place && input_code_ == DOD_DFT_PADDED) {
      output_code_ = DOD_DFT_PERMUTED;
    }
  }

  int32_t run(const R* input, R* output) const {
    return each_transform(node_, way_, node_.running_size * sizeof(R), nullptr,
                          [&](const Member& me, Steps& steps, const Run& run, void*) {
                            transform(me, steps, run, input + run.input, output + run.output);
                          });
  }

  // A single long line, whose transform passes through memory as complex numbers.
  int32_t run_long_line(const R* input, R* output, WorkMemory& memory) const {
    const int64_t n = node_.running_size;
    Buffer<char> work = memory.take((n / 2 + 1) * sizeof(T));
    if (!work) return DOD_DFT_NO_MEMORY;
    T* const waves = reinterpret_cast<T*>(work.get());
    const auto share = [=, this](const auto& visit) {
      run_team(threads_of(node_), [&](Member me) { visit(me.share(n / 2 + 1, 8)); });
    };
    int32_t status;
    if (way_ == kForward) {
      status = transform_long_real_line<R>(node_, way_, input, waves);
      if (!status) share([=, this](Range elements) { pack(waves, elements, n, output, 1); });
    } else {
      share([=, this](Range elements) { unpack(input, 1, packing(n, true), elements, n, waves); });
      status = transform_long_real_line<R>(node_, way_, waves, output);
    }
    memory.give_back(std::move(work));
    return status;
  }

 private:
  // Forward, a dimension's real lines go before the complex ones across its pairs, and the first
  // pass brings all data over. Backward, the order is the opposite one, and so the first pass to
  // come to an element is that along the last dimension.
  void transform(const Member& me, Steps& steps, const Run& run, const R* x, R* y) const {
    const int32_t rank = node_.rank;
    const Axis more = {run.count, run.input_distance, run.output_distance};
    if (way_ == kForward) {
      for (int32_t d = 0; d < rank; ++d) {
        steps.take(me, [&] { return real_lines(me, d, more, d == 0, x, y); });
        for (int32_t e = d + 1; e < rank; ++e) {
          steps.take(me, [&] { return complex_lines(me, d, e, more, false, x, y); });
        }
      }
    } else {
      for (int32_t d = rank - 1; d >= 0; --d) {
        for (int32_t e = rank - 1; e > d; --e) {
          steps.take(me, [&] { return complex_lines(me, d, e, more, e == rank - 1, x, y); });
        }
        steps.take(me, [&] { return real_lines(me, d, more, d == rank - 1, x, y); });
      }
    }
  }

  // An axis as a pass finds it: that which brings the data over reads the input, others the output.
  static Axis seen(Axis axis, bool brings) {
    if (!brings) axis.input_stride = axis.output_stride;
    return axis;
  }
  Packing packing(int64_t n, bool brings) const {
    return Packing(brings ? input_code_ : output_code_, n);
  }

  // The ways to all lines along one dimension, where those before `packed` are at a real element.
  Axes across_real(int32_t packed, int32_t along, Axis more, bool brings) const {
    Axes across;
    across.add(seen(more, brings));
    for (int32_t d = 0; d < node_.rank; ++d) {
      Axis other = seen(axis(node_, way_, d), brings);
      if (d < packed) {
        const int64_t n = other.length;
        other = {n % 2 ? 1 : 2, packing(n, brings).last * other.input_stride,
                 packing(n, false).last * other.output_stride};
      }
      if (d != along && d != packed) across.add(other);
    }
    return across;
  }

  // As many lines as a pass packs or unpacks at a time.
  static int64_t lines_at_a_time(int64_t n) {
    constexpr int64_t kBytes = 1 << 17;
    return std::max<int64_t>(kBytes / (n * sizeof(T)), 16);
  }

  int32_t real_lines(const Worker& me, int32_t d, Axis more, bool brings, const R* x, R* y) const {
    const Axis line = seen(axis(node_, way_, d), brings);
    const int64_t n = line.length, half = n / 2 + 1, most = lines_at_a_time(n);
    const Plan& plan = *static_cast<const Plan*>(node_.dims[d].real_plan);
    const R scale = d == 0 ? R(scale_of(node_, way_)) : R(1);
    const R* from = brings ? x : y;
    return walk(me, across_real(d, d, more, brings), most, [&](const Run& run) {
      const Buffer<T> waves = allocate<T>(run.count * half);
      if (!waves) return int32_t(DOD_DFT_NO_MEMORY);
      if (way_ == kForward) {
        const int32_t status = core::from_real(
            plan, scale, run.count, {from + run.input, line.input_stride, run.input_distance},
            {waves.get(), 1, half});
        for (int64_t l = 0; l < run.count && !status; ++l) {
          pack(waves.get() + l * half, {0, half}, n, y + run.output + l * run.output_distance,
               line.output_stride);
        }
        return status;
      }
      for (int64_t l = 0; l < run.count; ++l) {
        unpack(from + run.input + l * run.input_distance, line.input_stride, packing(n, brings),
               {0, half}, n, waves.get() + l * half);
      }
      return core::to_real(plan, scale, run.count, {waves.get(), 1, half},
                           {y + run.output, line.output_stride, run.output_distance});
    });
  }

  // Some elements of a line's transform.
  void pack(const T* waves, Range elements, int64_t n, R* y, int64_t stride) const {
    const Packing packing(output_code_, n);
    if (elements.start == 0) {
      y[0] = waves[0].real();
      if (packing.padded) y[stride] = 0;
    }
    for (int64_t k = std::max<int64_t>(elements.start, 1); k < pairs_end(elements, n); ++k) {
      R* pair = y + (packing.first_pair + 2 * (k - 1)) * stride;
      pair[0] = waves[k].real();
      pair[stride] = waves[k].imag();
    }
    if (n % 2 == 0 && elements.end() > n / 2) {
      y[packing.last * stride] = waves[n / 2].real();
      if (packing.padded) y[(n + 1) * stride] = 0;
    }
  }

  static void unpack(const R* x, int64_t stride, const Packing& packing, Range elements, int64_t n,
                     T* waves) {
    if (elements.start == 0) waves[0] = x[0];
    for (int64_t k = std::max<int64_t>(elements.start, 1); k < pairs_end(elements, n); ++k) {
      const R* pair = x + (packing.first_pair + 2 * (k - 1)) * stride;
      waves[k] = {pair[0], pair[stride]};
    }
    if (n % 2 == 0 && elements.end() > n / 2) waves[n / 2] = x[packing.last * stride];
  }
  // Where those elements end that have an imaginary part.
  static int64_t pairs_end(Range elements, int64_t n) {
    return std::min(elements.end(), (n + 1) / 2);
  }

  // The lines along dimension e across the pairs of dimension d.
  int32_t complex_lines(const Worker& me, int32_t d, int32_t e, Axis more, bool brings, const R* x,
                        R* y) const {
    const Axis pair = seen(axis(node_, way_, d), brings), line = seen(axis(node_, way_, e), brings);
    const int64_t pairs = (pair.length - 1) / 2, n = line.length;
    if (pairs == 0) return 0;
    Axes across = across_real(d, e, more, brings);
    across.add({pairs, 2 * pair.input_stride, 2 * pair.output_stride});
    const R* from = (brings ? x : y) + packing(pair.length, brings).first_pair * pair.input_stride;
    R* to = y + packing(pair.length, false).first_pair * pair.output_stride;
    return walk(me, across, lines_at_a_time(n), [&](const Run& run) {
      const int64_t count = run.count;
      const Buffer<T> work = allocate<T>(count * n);
      if (!work) return int32_t(DOD_DFT_NO_MEMORY);
      for (int64_t j = 0; j < n; ++j) {
        const R* element = from + run.input + j * line.input_stride;
        for (int64_t l = 0; l < count; ++l, element += run.input_distance) {
          work[j * count + l] = {element[0], element[pair.input_stride]};
        }
      }
      const int32_t status =
          core::transform(*static_cast<const Plan*>(node_.dims[e].plan), way_, R(1), count,
                          {work.get(), count, 1}, {work.get(), count, 1});
      for (int64_t j = 0; j < n && !status; ++j) {
        R* element = to + run.output + j * line.output_stride;
        for (int64_t l = 0; l < count; ++l, element += run.output_distance) {
          element[0] = work[j * count + l].real();
          element[pair.output_stride] = work[j * count + l].imag();
        }
      }
      return status;
    });
  }

  const dod_dft_node& node_;
  const Direction way_;
  int32_t input_code_, output_code_;
};

template <class R>
int32_t compute(const dod_dft_node& node, Direction way, const R* input, R* output,
                WorkMemory& memory) {
  if (!input || !output) return DOD_DFT_NULL_DATA;
  if (!fits<R>(node, DOD_DFT_REAL, true)) return DOD_DFT_BAD_SETTINGS;
  const PackedTransform<R> transform(node, way, input == output);
  if (node.fourstep_plan && node.number_of_transforms == 1) {
    return transform.run_long_line(input, output, memory);
  }
  return transform.run(input, output);
}

}  // namespace
}  // namespace dod

#define DRIVER(direction, way, p, R)                                                             \
  int32_t dod_dft_compute_##direction##_##p##_par(const dod_dft_descriptor* descriptor, R* data, \
                                                  void*) {                                       \
    return dod::in_place(*descriptor->node, way, data, [=](const dod_dft_node& node) {           \
      return dod::compute(node, way, data, data, descriptor->work);                              \
    });                                                                                          \
  }                                                                                              \
  int32_t dod_dft_compute_##direction##_##p##_out_par(const dod_dft_descriptor* descriptor,      \
                                                      const R* input, R* output, void*) {        \
    return dod::compute(*descriptor->node, way, input, output, descriptor->work);                \
  }
#define DRIVERS(p, R) DRIVER(forward, dod::kForward, p, R) DRIVER(backward, dod::kBackward, p, R)
DOD_FOR_EACH_REAL(DRIVERS)
