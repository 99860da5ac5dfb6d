// Elementwise vector routines against other BLAS libraries, around the first thread and far beyond
// the caches.
#include <dod/blas.h>

#include "bench/kit/compare.hpp"

namespace {

const std::vector<int64_t> kSizes{100, 4000, 5000, 20000, 100000, 1000000, 10000000};

// call(run, n, x, y) calls the routine on two vectors of ones.
template <class Routine, class Call>
bench::Comparison compare(const char* routine, Call call) {
  return bench::compare_blas<Routine>(routine, kSizes, [=](Routine* run, int64_t n) {
    return [=, x = std::vector<double>(n, 1), y = std::vector<double>(n, 1)]() mutable {
      call(run, &n, x.data(), y.data());
    };
  });
}

constexpr int64_t kOne = 1;
constexpr double kSmall = 1e-9, kFlip = -1, kCos = 0.6, kSin = 0.8;

const bench::Comparison comparisons[] = {
    compare<decltype(dod_blas_daxpy)>(
        "daxpy", [](auto* run, auto* n, auto* x, auto* y) { run(n, &kSmall, x, &kOne, y, &kOne); }),
    compare<decltype(dod_blas_dcopy)>(
        "dcopy", [](auto* run, auto* n, auto* x, auto* y) { run(n, x, &kOne, y, &kOne); }),
    compare<decltype(dod_blas_dscal)>(
        "dscal", [](auto* run, auto* n, auto* x, auto*) { run(n, &kFlip, x, &kOne); }),
    compare<decltype(dod_blas_drot)>("drot", [](auto* run, auto* n, auto* x, auto* y) {
      run(n, x, &kOne, y, &kOne, &kCos, &kSin);
    })};

}  // namespace
