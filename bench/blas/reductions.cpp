// Dot products, sums, norms and searches against other BLAS libraries.
#include "bench/blas/vectors.hpp"

namespace {

// Runs the routines that return a number and stores each in one volatile, so that no result is
// unused.
volatile double result;

// Sums and norms of complex vectors have two letters, searches only one: scasum, but icamax.
#define COMPARE(sum_p, p, T)                                   \
  BENCH_VECTORS(sum_p##asum, T, result = run(n, x, &one)),     \
      BENCH_VECTORS(sum_p##nrm2, T, result = run(n, x, &one)), \
      BENCH_VECTORS(i##p##amax, T, result = run(n, x, &one))

const bench::Comparison comparisons[] = {
    BENCH_VECTORS(sdot, float, result = run(n, x, &one, y, &one)),
    BENCH_VECTORS(ddot, double, result = run(n, x, &one, y, &one)),
    COMPARE(s, s, float),
    COMPARE(d, d, double),
    COMPARE(sc, c, dod_complex_float),
    COMPARE(dz, z, dod_complex_double)};

}  // namespace
