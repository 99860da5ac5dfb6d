// Transforms of real numbers into complex ones, and back, against FFTW, planned by measurement.
#include <dod/dft.h>

#include "bench/dft/fftw.hpp"

namespace {

using bench::Shape;

// The complex numbers of a shape: half of the contiguous dimension.
Shape halved(Shape shape) {
  // The other waves of a real line are conjugates of these: 256 numbers give 129 waves, 243 give
  // 122. lengths[0] is the contiguous dimension.
  shape.lengths[0] = shape.lengths[0] / 2 + 1;
  return shape;
}

// One descriptor serves both directions; backward only picks the call, and with it which array is
// read and which is written.
template <class R>
std::function<void()> prepare_ours(const Shape& shape, int threads, bool backward) {
  using T = std::complex<R>;
  const auto x = bench::random_array<R>(shape.elements());
  const auto waves = bench::random_array<T>(halved(shape).elements());
  dod_dft_descriptor* d = nullptr;
  const auto create =
      sizeof(R) == 8 ? dod_dft_dfticreatedescriptor_d_md : dod_dft_dfticreatedescriptor_s_md;
  // The lengths are those of the real side in both directions.
  create(&d, DOD_DFT_REAL, int32_t(shape.lengths.size()), shape.lengths.data());
  const dod_dft_settings settings = {
      .transforms = shape.transforms, .placement = DOD_DFT_OUT_OF_PLACE, .thread_limit = threads};
  dod_dft_configure(d, &settings);
  dod_dft_dfticommitdescriptor(d);
  // Every copy of the closure shares this owner, and the last one frees the descriptor.
  const std::shared_ptr<dod_dft_descriptor> owner(
      d, [](dod_dft_descriptor* d) { dod_dft_dftifreedescriptor(&d); });
  return [=] {
    if (backward) {
      dod_dft_dfticomputebackward_out(owner.get(), waves.get(), x.get());
    } else {
      dod_dft_dfticomputeforward_out(owner.get(), x.get(), waves.get());
    }
  };
}

// Unlike ours, an FFTW plan has its direction built in, so backward is settled here and the
// closure just executes.
template <class R>
std::function<void()> prepare_fftw(const Shape& shape, int threads, bool backward) {
  using T = std::complex<R>;
  const auto x = bench::random_array<R>(shape.elements());
  const auto waves = bench::random_array<T>(halved(shape).elements());
  bench::use_fftw_threads<R>(threads);
  // Still the real lengths: FFTW halves the last one itself, which after the reversal is the
  // contiguous one, as in halved.
  const std::vector<int> lengths = bench::fftw_lengths(shape);
  // Each distance counts elements of its own array: lines of 256 start 256 real numbers apart, but
  // 129 complex ones.
  const int distance = int(shape.elements() / shape.transforms),
            half_distance = int(halved(shape).elements() / shape.transforms);
  void* plan;
  if (backward) {
    using Plan =
        void*(int, const int*, int, T*, const int*, int, int, R*, const int*, int, int, unsigned);
    plan = bench::fftw_function<Plan, R>("plan_many_dft_c2r")(
        int(lengths.size()), lengths.data(), int(shape.transforms), waves.get(), nullptr, 1,
        half_distance, x.get(), nullptr, 1, distance, bench::kFftwMeasure);
  } else {
    using Plan =
        void*(int, const int*, int, R*, const int*, int, int, T*, const int*, int, int, unsigned);
    plan = bench::fftw_function<Plan, R>("plan_many_dft_r2c")(
        int(lengths.size()), lengths.data(), int(shape.transforms), x.get(), nullptr, 1, distance,
        waves.get(), nullptr, 1, half_distance, bench::kFftwMeasure);
  }
  const auto execute = bench::fftw_function<void(void*), R>("execute");
  // Naming the arrays captures their owners, since the plan holds just raw addresses.
  return [=] { x.get(), waves.get(), execute(plan); };
}

template <class R>
bench::Comparison compare(const std::string& name, std::vector<int64_t> sizes,
                          Shape (*shape)(int64_t), int threads, bool backward) {
  // The name is the key in the registry, so direction and precision must be part of it, as in
  // real_line_backward_double; an equal name would replace the table.
  return {"real_" + name + (backward ? "_backward" : "") + (sizeof(R) == 8 ? "_double" : "_single"),
          std::move(sizes),
          {{"ours", "", [=](int64_t n) { return prepare_ours<R>(shape(n), threads, backward); }},
           {"fftw", bench::kFftwLibrary<R>,
            [=](int64_t n) { return prepare_fftw<R>(shape(n), threads, backward); }}}};
}

template <class R>
struct Comparisons {
  // backward and all must stay above comparisons, whose initializer reads them: members are
  // initialized in the order of declaration.
  const bool backward;
  const int all = bench::all_threads();
  const bench::Comparison comparisons[5] = {
      compare<R>(
          "line_on_one_thread", {64, 100, 243, 256, 1000, 1024, 4096, 10'000, 16'384},
          [](int64_t n) { return Shape{{n}}; }, 1, backward),
      compare<R>(
          "line", {1 << 16, 100'003, 1 << 20, 1'594'323, 1'594'324, 1 << 24},
          [](int64_t n) { return Shape{{n}}; }, all, backward),
      compare<R>(
          "square", {256, 1024, 4096},
          [](int64_t n) {
            return Shape{{n, n}};
          },
          all, backward),
      compare<R>(
          "cube", {64, 128, 256},
          [](int64_t n) {
            return Shape{{n, n, n}};
          },
          all, backward),
      compare<R>(
          "lines_of_256", {100, 10'000},
          [](int64_t count) {
            return Shape{{256}, count};
          },
          all, backward)};
};
// The braces set backward alone; the other members take their defaults, which register five tables
// per object.
const Comparisons<double> in_double{false}, back_in_double{true};
const Comparisons<float> in_single{false}, back_in_single{true};

}  // namespace
