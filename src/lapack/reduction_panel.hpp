// What the reductions to tridiagonal and to bidiagonal form have in common.
#pragma once

#include <algorithm>

#include "core/blas/kernels.hpp"
#include "core/blas/matrix.hpp"
#include "core/lapack/kernels.hpp"
#include "core/service/arithmetic.hpp"
#include "src/lapack/work_space.hpp"

namespace dod {

constexpr int64_t kPanel = 32;  // columns that are reduced before the rest is brought up to date

template <class T>
void copy_conjugated(int64_t count, const T* x, int64_t incx, T* y, int64_t incy = 1) {
  const Conjugation<T> conjugate(true);
  for (int64_t i = 0; i < count; ++i) y[i * incy] = conjugate(x[i * incx]);
}

// y = beta y + alpha A x.
template <class T>
void multiply(Plain<T> alpha, const Operand<T>& a, const T* x, Plain<T> beta, T* y) {
  if (a.rows() <= 0) return;
  if (a.columns() <= 0) {
    if (beta == T{}) std::fill_n(y, a.rows(), T{});
    return;
  }
  Kernels<T>::gemv(a.operation, a.stored.rows, a.stored.columns, alpha, a.stored.data, a.stored.ld,
                   x, 1, beta, y, 1);
}

// Makes a reflector of x that leaves only its element at `kept`, which is the first or the last one
// and becomes 1. Returns what the reflection puts there.
template <class T>
Real<T> make_reflector(int64_t n, T* x, int64_t kept, T* tau) {
  T beta = x[kept];
  Lapack<T>::larfg(n, &beta, kept == 0 && n > 1 ? x + 1 : x, 1, tau);
  x[kept] = T(1);
  return std::real(beta);
}

}  // namespace dod
