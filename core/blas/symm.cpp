// The product with a symmetric or Hermitian matrix on one thread: halves leave nearly all the work
// to gemm.
#include <dod/core/blas.h>

#include "core/blas/symmetric.hpp"
#include "core/blas/triangle.hpp"

namespace dod::core {
namespace {

// Blocks on the diagonal are written out in full up to this order, on the stack: 136 KB at most.
template <class T>
constexpr int64_t kSquare = sizeof(T) > 8 ? 64 : 128;

template <class T, bool kHermitian>
void run_square(const SymmetricProduct<T, kHermitian>& p, Range block, T beta) {
  // Columns a power of two apart would push one another out of the cache while a row is written.
  constexpr int64_t kApart = kSquare<T> + 64 / sizeof(T);
  Real<T> storage[kSquare<T> * kApart * kParts<T>];  // as real numbers it needs no initialization
  const int64_t n = block.length;
  const Matrix<T> square{reinterpret_cast<T*>(storage), n, n, kApart};
  const Matrix<const T> a = p.a.block(block, block);
  const StoredTriangle triangle{p.triangle, n};
  const Conjugation<T> mirrored(kHermitian);
  for (int64_t j = 0; j < n; ++j) {
    const Range rows = triangle.stored(j);
    for (int64_t i = rows.start; i < rows.end(); ++i) {
      const T element = a(i, j);
      square(i, j) = element;
      square(j, i) = mirrored(element);
    }
    if constexpr (kHermitian) square(j, j) = a(j, j).real();
  }
  OneThread::gemm(p.side, p.alpha, square, elements_of(p.side, p.b, block), beta,
                  elements_of(p.side, p.c, block));
}

template <class T, bool kHermitian>
void run(const SymmetricProduct<T, kHermitian>& p, Range block, T beta) {
  if (block.length <= kSquare<T>) return run_square(p, block, beta);
  const int64_t half = (block.length / 2 + 15) / 16 * 16;
  const Range low{block.start, half}, high{block.start + half, block.length - half};
  run(p, low, beta);
  run(p, high, beta);
  p.template multiply_beside<OneThread>(low, high, T(1));
  p.template multiply_beside<OneThread>(high, low, T(1));
}

template <bool kHermitian, class T>
void symm(const char* side, const char* uplo, const int64_t* m, const int64_t* n, const T* alpha,
          const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, T* c,
          const int64_t* ldc) {
  if (*m <= 0 || *n <= 0) return;
  const auto p = symmetric_product_of<kHermitian>(side, uplo, m, n, alpha, a, lda, b, ldb, c, ldc);
  run(p, {0, p.order()}, *beta);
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
