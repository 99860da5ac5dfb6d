// The product with a symmetric or Hermitian matrix on one thread: halves leave nearly all the work
// to gemm.
#include <dod/core/blas.h>

#include "core/blas/gemm_kernels.hpp"
#include "core/blas/kernels.hpp"
#include "core/blas/symmetric.hpp"

namespace dod::core {
namespace {

// Blocks on the diagonal are written out in full up to this order, on the stack: 128 KB at most.
template <class T>
constexpr int64_t kSquare = sizeof(T) > 8 ? 64 : 128;

constexpr auto multiply = [](auto... arguments) { gemm(arguments...); };

template <class T, bool kHermitian>
void run_square(const SymmetricProduct<T, kHermitian>& p, Range block, T beta) {
  // As real numbers it needs no initialization.
  Real<T> storage[kSquare<T> * kSquare<T> * kParts<T>];
  T* const square = reinterpret_cast<T*>(storage);
  const int64_t n = block.length;
  const T* column = p.a + block.start * (p.lda + 1);
  for (int64_t j = 0; j < n; ++j, column += p.lda) {
    for (int64_t i = p.upper ? 0 : j; i < (p.upper ? j + 1 : n); ++i) {
      square[i + j * n] = square[j + i * n] = column[i];
      if constexpr (kHermitian) {
        square[j + i * n] = i == j ? T(column[i].real()) : std::conj(column[i]);
      }
    }
  }
  p.run_block(block, block, 'N', square, n, beta, multiply);
}

template <class T, bool kHermitian>
void run(const SymmetricProduct<T, kHermitian>& p, Range block, T beta) {
  if (block.length <= kSquare<T>) return run_square(p, block, beta);
  const int64_t half = (block.length / 2 + 15) / 16 * 16;
  const Range low{block.start, half}, high{block.start + half, block.length - half};
  run(p, low, beta);
  run(p, high, beta);
  p.run_beside(low, high, T(1), multiply);
  p.run_beside(high, low, T(1), multiply);
}

template <bool kHermitian, class T>
void symm(const char* side, const char* uplo, const int64_t* m, const int64_t* n, const T* alpha,
          const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c,
          const int64_t* ldc) {
  if (*m <= 0 || *n <= 0) return;
  const SymmetricProduct<T, kHermitian> p(*side, *uplo, *m, *n, *alpha, a, *lda, b, *ldb, c, *ldc);
  run(p, {0, p.order}, *beta);
}

}  // namespace
}  // namespace dod::core

#define SYMM(p, routine, parameters, arguments) \
  void dod_blas_x##p##routine parameters { dod::core::symm<false> arguments; }
#define HEMM(p, routine, parameters, arguments) \
  void dod_blas_x##p##routine parameters { dod::core::symm<true> arguments; }
DOD_SYMMETRIC_KERNEL(SYMM, s, float, symm)
DOD_SYMMETRIC_KERNEL(SYMM, d, double, symm)
DOD_SYMMETRIC_KERNEL(SYMM, c, dod_complex_float, symm)
DOD_SYMMETRIC_KERNEL(SYMM, z, dod_complex_double, symm)
DOD_SYMMETRIC_KERNEL(HEMM, c, dod_complex_float, hemm)
DOD_SYMMETRIC_KERNEL(HEMM, z, dod_complex_double, hemm)
