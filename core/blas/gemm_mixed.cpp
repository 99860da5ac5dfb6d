// The product of a real and a complex matrix. The real and the imaginary part of op(B), side by
// side, make one real matrix, so that A goes through the real kernel once.
#include <dod/core/gemm.h>

#include <algorithm>

#include "core/blas/kernels.hpp"
#include "core/blas/level3.hpp"

namespace dod::core {
namespace {

// Blocks small enough for the stack: a failed allocation cannot happen.
constexpr int64_t kRows = 256, kColumns = 32, kDepth = 256;

template <class R>
void mixed_gemm(char transa, char transb, int64_t m, int64_t n, int64_t k, std::complex<R> alpha,
                const R* a, int64_t lda, const std::complex<R>* b, int64_t ldb,
                std::complex<R> beta, std::complex<R>* c, int64_t ldc) {
  using T = std::complex<R>;
  if (m <= 0 || n <= 0) return;
  gemm('N', 'N', m, n, 0, T{}, c, ldc, c, ldc, beta, c, ldc);
  if (alpha == T{}) return;
  const bool plain_a = is_letter(transa, 'N'), plain_b = is_letter(transb, 'N');
  const R sign = is_letter(transb, 'C') ? -1 : 1;
  alignas(64) R parts[2 * kColumns * kDepth], product[2 * kColumns * kRows];
  for (int64_t j0 = 0; j0 < n; j0 += kColumns) {
    const int64_t columns = std::min(n - j0, kColumns);
    for (int64_t l0 = 0; l0 < k; l0 += kDepth) {
      const int64_t depth = std::min(k - l0, kDepth);
      for (int64_t j = 0; j < columns; ++j) {
        R *re = parts + j * kDepth, *im = re + columns * kDepth;
        for (int64_t l = 0; l < depth; ++l) {
          const T value = plain_b ? b[l0 + l + (j0 + j) * ldb] : b[j0 + j + (l0 + l) * ldb];
          re[l] = value.real();
          im[l] = sign * value.imag();
        }
      }
      for (int64_t i0 = 0; i0 < m; i0 += kRows) {
        const int64_t rows = std::min(m - i0, kRows);
        gemm(plain_a ? 'N' : 'T', 'N', rows, 2 * columns, depth, R(1),
             a + (plain_a ? i0 + l0 * lda : l0 + i0 * lda), lda, parts, kDepth, R(0), product,
             kRows);
        for (int64_t j = 0; j < columns; ++j) {
          const R *re = product + j * kRows, *im = re + columns * kRows;
          T* out = c + i0 + (j0 + j) * ldc;
          for (int64_t i = 0; i < rows; ++i) {
            out[i] += T(alpha.real() * re[i] - alpha.imag() * im[i],
                        alpha.real() * im[i] + alpha.imag() * re[i]);
          }
        }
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
