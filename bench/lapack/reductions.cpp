// Reductions to tridiagonal and bidiagonal form against OpenBLAS on its own threads. Every run
// includes the copy of a fresh matrix.
#include <dod/lapack.h>

#include "bench/lapack/fresh.hpp"

namespace {

using Vector = std::vector<double>;

// reduce(n, a, d, e, tau, work); work has 64 n elements.
template <class Reduce>
auto on_fresh_copies(int64_t n, Reduce reduce) {
  // The first lambda parameter gets the fresh matrix, while d, e, tau and work belong to the
  // closure and are allocated once for all runs. They need no reset, as a reduction only writes to
  // them. It is mutable because data() must give pointers that can be written through.
  return bench::on_fresh_copies(
      test::random_vector<double>(n * n),
      [=, d = Vector(n), e = Vector(n), tau = Vector(2 * n), work = Vector(64 * n)](
          double* a) mutable { reduce(n, a, d.data(), e.data(), tau.data(), work.data()); });
}

bench::Subject tridiagonal(const char* name, const char* library, const char* symbol) {
  return {name, library, [=](int64_t order) {
            auto* const run = bench::function<decltype(dod_lapack_dsytrd)>(symbol);
            return on_fresh_copies(
                order, [=](int64_t n, double* a, double* d, double* e, double* tau, double* work) {
                  // Must not exceed the 64 n elements that on_fresh_copies allocates: 64000 for n
                  // = 1000.
                  const int64_t lwork = 64 * n;
                  int64_t info;
                  // With "L" the routine works on the lower triangle alone, so the random matrix
                  // need not be symmetric.
                  run("L", &n, a, &n, d, e, tau, work, &lwork, &info);
                });
          }};
}

bench::Subject bidiagonal(const char* name, const char* library, const char* symbol) {
  return {name, library, [=](int64_t order) {
            auto* const run = bench::function<decltype(dod_lapack_dgebrd)>(symbol);
            return on_fresh_copies(
                order, [=](int64_t n, double* a, double* d, double* e, double* tau, double* work) {
                  const int64_t lwork = 64 * n;
                  int64_t info;
                  // One tau array serves both sets of reflectors, which is why it has 2 n
                  // elements: for n = 1000 those from the left take 0 to 999 and those from the
                  // right 1000 to 1999.
                  run(&n, &n, a, &n, d, e, tau, tau + n, work, &lwork, &info);
                });
          }};
}

const bench::Comparison symmetric{"dsytrd",
                                  {1000, 2000, 4000},
                                  {tridiagonal("ours", "", "dod_lapack_dsytrd"),
                                   tridiagonal("openblas", bench::kOpenBlas, "dsytrd_")}};
const bench::Comparison general{"dgebrd",
                                {1000, 2000, 4000},
                                {bidiagonal("ours", "", "dod_lapack_dgebrd"),
                                 bidiagonal("openblas", bench::kOpenBlas, "dgebrd_")}};

}  // namespace
