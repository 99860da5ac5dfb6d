// A thousand problems in one call against a loop of single calls, and against threads that share
// such a loop of sequential kernels.
#include <dod/blas.h>
#include <dod/core/blas.h>

#include "bench/kit/compare.hpp"

namespace {

// Lays up to a thousand problems of order n end to end and solves them by one strided call, by a
// loop of single calls, or by an OpenMP loop over the kernels. subject builds the Problems for a
// size and returns a closure that keeps them, so that what one run writes is the input of the
// next. In all three ways vector i starts at i * n and matrix i at i * square.
struct Problems {
  int64_t n, matrices;
  // The routines take integers by address, so even constants are members here. Members are
  // initialised in order of declaration: n must come before square, and all of these before the
  // arrays sized by them.
  int64_t one = 1, count = 1000, square = n * n;
  double alpha = 1e-9, beta = 1;
  std::vector<double> a = std::vector<double>(matrices * square, 1e-9);
  std::vector<double> x = std::vector<double>(count * n, 1), y = x;
};

bench::Subject subject(const char* name, void (*run)(Problems&), int64_t matrices = 1000) {
  return {name, "", [=](int64_t n) {
            return [=, p = Problems{n, matrices}]() mutable { run(p); };
          }};
}
// Without matrices a is empty, so run must not touch it. At n = 5000 a thousand matrices would
// need 1000 * 25,000,000 * 8 bytes, or 200 GB.
bench::Subject vectors(const char* name, void (*run)(Problems&)) { return subject(name, run, 0); }

const bench::Comparison comparisons[] = {
    {"daxpy_batch",
     {10, 100, 1000, 5000},
     {vectors("ours",
              [](Problems& p) {
                dod_blas_daxpy_batch_strided(&p.n, &p.alpha, p.x.data(), &p.one, &p.n, p.y.data(),
                                             &p.one, &p.n, &p.count);
              }),
      vectors("loop",
              [](Problems& p) {
                for (int64_t i = 0; i < p.count; ++i) {
                  dod_blas_daxpy(&p.n, &p.alpha, &p.x[i * p.n], &p.one, &p.y[i * p.n], &p.one);
                }
              }),
      vectors("threads",
              [](Problems& p) {
#pragma omp parallel for
                // Iterations write to separate stretches of n numbers in y, so the threads need no
                // lock.
                for (int64_t i = 0; i < p.count; ++i) {
                  dod_blas_xdaxpy(&p.n, &p.alpha, &p.x[i * p.n], &p.one, &p.y[i * p.n], &p.one);
                }
              })}},
    {"dgemv_batch",
     {4, 20, 100},
     {subject("ours",
              [](Problems& p) {
                // A run adds n * 1e-18 to numbers in y that start at 1. Even for n = 100 that is
                // 1e-16, less than half the spacing of doubles there, so y stays at 1.
                dod_blas_dgemv_batch_strided("N", &p.n, &p.n, &p.alpha, p.a.data(), &p.n, &p.square,
                                             p.x.data(), &p.one, &p.n, &p.beta, p.y.data(), &p.one,
                                             &p.n, &p.count);
              }),
      subject("loop",
              [](Problems& p) {
                for (int64_t i = 0; i < p.count; ++i) {
                  dod_blas_dgemv("N", &p.n, &p.n, &p.alpha, &p.a[i * p.square], &p.n, &p.x[i * p.n],
                                 &p.one, &p.beta, &p.y[i * p.n], &p.one);
                }
              }),
      subject("threads",
              [](Problems& p) {
#pragma omp parallel for
                for (int64_t i = 0; i < p.count; ++i) {
                  dod_blas_xdgemv("N", &p.n, &p.n, &p.alpha, &p.a[i * p.square], &p.n,
                                  &p.x[i * p.n], &p.one, &p.beta, &p.y[i * p.n], &p.one);
                }
              })}},
    {"ddgmm_batch",
     {4, 20, 100},
     {subject("ours",
              [](Problems& p) {
                // a is input and output at once. Its rows are multiplied by numbers of x, which
                // are all 1, so a is the same after each run.
                dod_blas_ddgmm_batch_strided("L", &p.n, &p.n, p.a.data(), &p.n, &p.square,
                                             p.x.data(), &p.one, &p.n, p.a.data(), &p.n, &p.square,
                                             &p.count);
              }),
      subject("loop", [](Problems& p) {
        // The matrices have no gaps, so they are count * n columns in a row: for n = 20, 20,000
        // calls on 20 numbers each.
        for (int64_t i = 0; i < p.count * p.n; ++i) {
          dod_blas_dscal(&p.n, &p.beta, &p.a[i * p.n], &p.one);
        }
      })}}};

}  // namespace
