// The product of a real and a complex matrix. The real and the imaginary part of op(B), side by
// side, make one real matrix, so that A goes through the real kernel once.
#include <dod/core/gemm.h>

#include <algorithm>

#include "core/blas/kernels.hpp"
#include "core/blas/level3.hpp"
#include "core/service/arithmetic.hpp"

namespace dod::core {
namespace {

// Blocks small enough for the stack, also for a caller's thread that has little of it: a failed
// allocation cannot happen.
constexpr int64_t kRows = 256, kDepth = 256;
template <class R>
constexpr int64_t kColumns = 128 / sizeof(R);

// The real parts of a block of op(B), then the imaginary ones; element (l, j) is b[l * down + j *
// right].
template <class R>
void take_apart(int64_t depth, int64_t columns, const std::complex<R>* b, int64_t down,
                int64_t right, bool conjugate, R* parts) {
  for (int64_t j = 0; j < columns; ++j) {
    R *re = parts + j * kDepth, *im = re + columns * kDepth;
    for (int64_t l = 0; l < depth; ++l) {
      const std::complex<R> value = b[l * down + j * right];
      re[l] = value.real();
      im[l] = conjugate ? -value.imag() : value.imag();
    }
  }
}

// c += alpha times a product of such parts.
template <class R>
void put_together(int64_t rows, int64_t columns, std::complex<R> alpha, const R* product,
                  std::complex<R>* c, int64_t ldc) {
  for (int64_t j = 0; j < columns; ++j) {
    const R *re = product + j * kRows, *im = re + columns * kRows;
    for (int64_t i = 0; i < rows; ++i) {
      c[i + j * ldc] += scaled(alpha, std::complex<R>(re[i], im[i]));
    }
  }
}

template <class R>
void mixed_gemm(char transa, char transb, int64_t m, int64_t n, int64_t k, std::complex<R> alpha,
                const R* a, int64_t lda, const std::complex<R>* b, int64_t ldb,
                std::complex<R> beta, std::complex<R>* c, int64_t ldc) {
  if (m <= 0 || n <= 0) return;
  gemm('N', 'N', m, n, 0, 0, c, ldc, c, ldc, beta, c, ldc);
  if (alpha == std::complex<R>{}) return;
  const bool plain_a = is_letter(transa, 'N'), plain_b = is_letter(transb, 'N');
  const int64_t down = plain_b ? 1 : ldb, right = plain_b ? ldb : 1;
  alignas(64) R parts[2 * kColumns<R> * kDepth], product[2 * kColumns<R> * kRows];
  for (int64_t j = 0; j < n; j += kColumns<R>) {
    const int64_t columns = std::min(n - j, kColumns<R>);
    for (int64_t l = 0; l < k; l += kDepth) {
      const int64_t depth = std::min(k - l, kDepth);
      take_apart(depth, columns, b + l * down + j * right, down, right, is_letter(transb, 'C'),
                 parts);
      for (int64_t i = 0; i < m; i += kRows) {
        const int64_t rows = std::min(m - i, kRows);
        gemm(plain_a ? 'N' : 'T', 'N', rows, 2 * columns, depth, 1,
             a + (plain_a ? i + l * lda : l + i * lda), lda, parts, kDepth, 0, product, kRows);
        put_together(rows, columns, alpha, product, c + i + j * ldc, ldc);
      }
    }
  }
}

}  // namespace
}  // namespace dod::core

#define EXPORT(name, parameters, arguments)                                                        \
  void dod_blas_x##name parameters {                                                               \
    dod::core::mixed_gemm(*transa, *transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc); \
  }
DOD_MIXED_KERNELS(EXPORT)
