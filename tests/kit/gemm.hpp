// The plain matrix product that level-3 results are held against.
#pragma once

#include "tests/kit/data.hpp"

namespace test {

// op(A)(i, j) of a matrix stored by columns, for the letters N, T and C.
template <class T>
T element(const Vector<T>& a, int64_t lda, char letter, int64_t i, int64_t j) {
  const bool plain = letter == 'N' || letter == 'n';
  return conj_if(letter == 'C' || letter == 'c', a[plain ? i + j * lda : j + i * lda]);
}

// sum + a b without the care for infinities that makes std::complex slow.
template <class W>
W multiply_add(W sum, W a, W b) {
  if constexpr (is_complex<W>) {
    return {sum.real() + a.real() * b.real() - a.imag() * b.imag(),
            sum.imag() + a.real() * b.imag() + a.imag() * b.real()};
  } else {
    return sum + a * b;
  }
}

// C = alpha op(A) op(B) + beta C, summed in a wider type; C is not read where beta is 0.
template <class T>
void plain_gemm(char transa, char transb, int64_t m, int64_t n, int64_t k, T alpha,
                const Vector<T>& a, int64_t lda, const Vector<T>& b, int64_t ldb, T beta,
                Vector<T>& c, int64_t ldc) {
  // Rows of op(A) one after another, so that the inner loop runs through memory.
  std::vector<Wide<T>> rows(m * k);
#pragma omp parallel for
  for (int64_t i = 0; i < m; ++i) {
    for (int64_t l = 0; l < k; ++l) rows[i * k + l] = Wide<T>(element(a, lda, transa, i, l));
  }
#pragma omp parallel for
  for (int64_t j = 0; j < n; ++j) {
    std::vector<Wide<T>> column(k);
    for (int64_t l = 0; l < k; ++l) column[l] = Wide<T>(element(b, ldb, transb, l, j));
    for (int64_t i = 0; i < m; ++i) {
      Wide<T> sum{};
      for (int64_t l = 0; l < k; ++l) sum = multiply_add(sum, rows[i * k + l], column[l]);
      T& out = c[i + j * ldc];
      Wide<T> value = alpha == T{} ? Wide<T>{} : Wide<T>(alpha) * sum;
      if (beta != T{}) value += Wide<T>(beta) * Wide<T>(out);
      out = T(value);
    }
  }
}

// Random operands of a product, with padded leading dimensions. C starts as NaN where beta is 0. A
// can be real where the others are complex.
template <class T, class A = T>
struct GemmData {
  char transa, transb;
  int64_t m, n, k, lda, ldb, ldc;
  T beta;
  Vector<A> a;
  Vector<T> b, c;

  GemmData(char transa, char transb, int64_t m, int64_t n, int64_t k, T beta)
      : transa(transa),
        transb(transb),
        m(m),
        n(n),
        k(k),
        lda((transa == 'N' ? m : k) + 3),
        ldb((transb == 'N' ? k : n) + 1),
        ldc(m + 2),
        beta(beta),
        a(random_vector<A>(lda * (transa == 'N' ? k : m) + 1)),
        b(random_vector<T>(ldb * (transb == 'N' ? n : k) + 1, 2)),
        c(random_vector<T>(ldc * n + 1, 3)) {
    if (beta == T{}) std::fill(c.begin(), c.end(), T(std::numeric_limits<Real<T>>::quiet_NaN()));
  }

  // How far result is from alpha op(A) op(B) + beta C, in units of the expected rounding error.
  double error(T alpha, const Vector<T>& result) const {
    Vector<T> expected = c;
    plain_gemm(transa, transb, m, n, k, alpha, Vector<T>(a.begin(), a.end()), lda, b, ldb, beta,
               expected, ldc);
    return max_difference(result, expected) / tolerance<T>(k);
  }
};

}  // namespace test
