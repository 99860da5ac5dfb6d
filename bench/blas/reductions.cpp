// Dot products, sums, norms and searches against other BLAS libraries, around the first thread and far beyond
// the caches.
#include <dod/blas.h>

#include "bench/kit/compare.hpp"

namespace {

// The routine from every library; call(run, n, x) calls it.
template <class Routine>
bench::Comparison compare(const std::string& routine, double (*call)(Routine*, int64_t, const double*)) {
  const auto subject = [&](const char* name, const char* library, const std::string& symbol) {
    return bench::Subject{name, library, [=](int64_t n) {
                            auto* const run = bench::function<Routine>(symbol.c_str());
                            return [=, x = std::vector<double>(n, 1)] {
                              volatile double result = call(run, n, x.data());
                              (void)result;
                            };
                          }};
  };
  return {routine, {1000, 5000, 10000, 100000, 1000000, 10000000},
          {subject("ours", "", "dod_blas_" + routine), subject("kernel", "", "dod_blas_x" + routine),
           subject("openblas", bench::kOpenBlas, routine + "_"),
           subject("openblas_omp", bench::kOpenBlasOpenMp, routine + "_")}};
}

constexpr int64_t kOne = 1;

template <class Routine>
double one_vector(Routine* run, int64_t n, const double* x) {
  return run(&n, x, &kOne);
}

const bench::Comparison comparisons[] = {
    compare<decltype(dod_blas_ddot)>(
        "ddot", [](auto* run, int64_t n, const double* x) { return run(&n, x, &kOne, x, &kOne); }),
    compare<decltype(dod_blas_dasum)>("dasum", one_vector), compare<decltype(dod_blas_dnrm2)>("dnrm2", one_vector),
    compare<decltype(dod_blas_idamax)>("idamax", one_vector)};

}  // namespace
