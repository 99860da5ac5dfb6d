// Complex transforms in place and out of place against FFTW, planned by measurement.
#include <dod/dft.h>

#include "bench/dft/fftw.hpp"

namespace {

using bench::Shape;

// Plans up front, so that the returned closure, which is what gets timed, does nothing but the
// transform.
template <class R>
std::function<void()> prepare_ours(const Shape& shape, int threads) {
  using T = std::complex<R>;
  const auto x = bench::random_array<T>(shape.elements()),
             y = bench::random_array<T>(shape.elements());
  dod_dft_descriptor* d = nullptr;
  const auto create =
      sizeof(R) == 8 ? dod_dft_dfticreatedescriptor_d_md : dod_dft_dfticreatedescriptor_s_md;
  create(&d, DOD_DFT_COMPLEX, int32_t(shape.lengths.size()), shape.lengths.data());
  const dod_dft_settings settings = {
      .transforms = shape.transforms, .placement = DOD_DFT_OUT_OF_PLACE, .thread_limit = threads};
  // As in DFTI, settings come before the commit, which makes the descriptor ready to compute.
  dod_dft_configure(d, &settings);
  dod_dft_dfticommitdescriptor(d);
  // The closure keeps x, y and the descriptor alive; the last copy of it to go frees all three.
  return [=, owner = std::shared_ptr<dod_dft_descriptor>(d, [](dod_dft_descriptor* d) {
               dod_dft_dftifreedescriptor(&d);
             })] { dod_dft_dfticomputeforward_out(owner.get(), x.get(), y.get()); };
}

template <class R>
std::function<void()> prepare_fftw(const Shape& shape, int threads) {
  using T = std::complex<R>;
  const auto x = bench::random_array<T>(shape.elements()),
             y = bench::random_array<T>(shape.elements());
  // FFTW builds the number of threads into a plan, so this has to come before planning.
  bench::use_fftw_threads<R>(threads);
  const std::vector<int> lengths = bench::fftw_lengths(shape);
  // Transforms lie back to back: 100 lines of 256 have 25,600 elements, hence a distance of 256.
  const int distance = int(shape.elements() / shape.transforms);
  using Plan = void*(int, const int*, int, T*, const int*, int, int, T*, const int*, int, int, int,
                     unsigned);
  void* const plan = bench::fftw_function<Plan, R>("plan_many_dft")(
      int(lengths.size()), lengths.data(), int(shape.transforms), x.get(), nullptr, 1, distance,
      y.get(), nullptr, 1, distance, bench::kFftwForward, bench::kFftwMeasure);
  const auto execute = bench::fftw_function<void(void*), R>("execute");
  // The plan knows the arrays only by raw address. Naming x and y makes [=] capture their owners,
  // without which the arrays would be freed on return.
  return [=] { x.get(), y.get(), execute(plan); };
}

template <class R>
bench::Comparison compare(const std::string& name, std::vector<int64_t> sizes,
                          Shape (*shape)(int64_t), int threads = bench::all_threads()) {
  return {name + (sizeof(R) == 8 ? "_double" : "_single"),
          std::move(sizes),
          {{"ours", "", [=](int64_t n) { return prepare_ours<R>(shape(n), threads); }},
           {"fftw", bench::kFftwLibrary<R>,
            [=](int64_t n) { return prepare_fftw<R>(shape(n), threads); }}}};
}

template <class R>
struct Comparisons {
  const bench::Comparison all[5] = {
      compare<R>(
          "line_on_one_thread",
          {64, 100, 128, 243, 256, 360, 512, 1000, 1009, 1024, 2048, 4096, 8192, 10'000, 16'384},
          [](int64_t n) { return Shape{{n}}; }, 1),
      compare<R>("line", {1 << 16, 100'003, 1 << 18, 1 << 20, 3'000'000, 1 << 22, 1 << 24},
                 [](int64_t n) { return Shape{{n}}; }),
      compare<R>("square", {256, 1024, 4096},
                 [](int64_t n) {
                   return Shape{{n, n}};
                 }),
      compare<R>("cube", {64, 100, 128, 256},
                 [](int64_t n) {
                   return Shape{{n, n, n}};
                 }),
      compare<R>("lines_of_256", {100, 10'000}, [](int64_t count) {
        // Here the size is the number of lines, not their length.
        return Shape{{256}, count};
      })};
};
// Constructing these registers the tables before main runs, both in the program that asks and in
// each subject's process, which looks itself up by name.
const Comparisons<double> in_double;
const Comparisons<float> in_single;

}  // namespace
