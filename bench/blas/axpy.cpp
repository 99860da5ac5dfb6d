// y = alpha x + y against other BLAS libraries, around the first thread and far beyond the caches.
#include "bench/kit/compare.hpp"

namespace {

// Each subject gets its routine and two vectors of ones ready for a length, then returns a closure
// that makes nothing but the call. The closure owns the vectors and the length, so the pointers it
// passes stay valid for as long as it lives.
bench::Subject daxpy(const char* name, const char* library, const char* symbol) {
  return {name, library, [symbol](int64_t n) {
            auto* const run = bench::function<void(const int64_t*, const double*, const double*, const int64_t*,
                                                   double*, const int64_t*)>(symbol);
            return [=, x = std::vector<double>(n, 1), y = std::vector<double>(n, 1)]() mutable {
              const int64_t one = 1;
              // y keeps its sums from run to run, gaining 1e-9 each time, so a million runs add
              // only 0.001.
              const double alpha = 1e-9;
              run(&n, &alpha, x.data(), &one, y.data(), &one);
            };
          }};
}

const bench::Comparison comparison("daxpy", {100, 4000, 5000, 20000, 100000, 1000000, 10000000},
                                   {daxpy("ours", "", "dod_blas_daxpy"),
                                    daxpy("kernel", "", "dod_blas_xdaxpy"),
                                    daxpy("openblas", bench::kOpenBlas, "daxpy_"),
                                    daxpy("openblas_omp", bench::kOpenBlasOpenMp, "daxpy_"),
                                    daxpy("blis", bench::kBlis, "daxpy_")});

}  // namespace
