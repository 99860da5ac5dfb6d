// The plain matrix-vector product that level-2 results are held against.
#pragma once

#include "tests/kit/data.hpp"

namespace test {

// y = alpha op(A) x + beta y for an m x n matrix stored by columns, summed in a wider type; y is
// not read where beta is 0.
template <class T>
void plain_gemv(char letter, int64_t m, int64_t n, T alpha, const Vector<T>& a, int64_t lda,
                const Vector<T>& x, int64_t incx, T beta, Vector<T>& y, int64_t incy) {
  const bool plain = letter == 'N' || letter == 'n', conjugate = letter == 'C' || letter == 'c';
  const int64_t length = plain ? m : n, terms = plain ? n : m;
  std::vector<Wide<T>> sums(length);
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < m; ++i) {
      const int64_t out = plain ? i : j, in = plain ? j : i;
      sums[out] += widen(conj_if(conjugate, a[i + j * lda])) * widen(x[position(in, terms, incx)]);
    }
  }
  for (int64_t i = 0; i < length; ++i) {
    T& out = y[position(i, length, incy)];
    out = T(widen(alpha) * sums[i] + (beta == T{} ? Wide<T>{} : widen(beta) * widen(out)));
  }
}

}  // namespace test
