// Elementwise vector routines against other BLAS libraries.
#include "bench/blas/vectors.hpp"

namespace {

// Scalars that keep the numbers in range however often a routine runs.
template <class T>
const T kSmall = 1e-9;
template <class T>
const T kTurn = -1;
template <class R>
const std::complex<R> kTurn<std::complex<R>> = {0, 1};
template <class R>
constexpr R kCos = 0.6;
template <class R>
constexpr R kSin = 0.8;

#define COMPARE(p, T, rot_p, R)                                    \
  BENCH_VECTORS(p##axpy, T, run(n, &kSmall<T>, x, &one, y, &one)), \
      BENCH_VECTORS(p##copy, T, run(n, x, &one, y, &one)),         \
      BENCH_VECTORS(p##swap, T, run(n, x, &one, y, &one)),         \
      BENCH_VECTORS(p##scal, T, run(n, &kTurn<T>, x, &one)),       \
      BENCH_VECTORS(rot_p##rot, T, run(n, x, &one, y, &one, &kCos<R>, &kSin<R>))

const bench::Comparison comparisons[] = {COMPARE(s, float, s, float), COMPARE(d, double, d, double),
                                         COMPARE(c, dod_complex_float, cs, float),
                                         COMPARE(z, dod_complex_double, zd, double)};

}  // namespace
