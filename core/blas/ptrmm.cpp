// The product with a packed triangle on one thread.
#include <dod/core/blas.h>

#include <algorithm>

#include "core/blas/kernels.hpp"
#include "core/blas/level3.hpp"
#include "core/service/buffer.hpp"

#define DECLARE(p, T)                                                                    \
  extern "C" void p##tpmv_(const char* uplo, const char* trans, const char* diag,        \
                           const int64_t* n, const T* ap, T* x, const int64_t* incx);    \
  static void multiply_vector(const char* uplo, char trans, const char* diag, int64_t n, \
                              const T* ap, T* x, int64_t incx) {                         \
    p##tpmv_(uplo, &trans, diag, &n, ap, x, &incx);                                      \
  }
DOD_FOR_EACH_REAL(DECLARE)

namespace dod::core {
namespace {

template <class T>
void ptrmm(const char* side, const char* uplo, const char* transa, const char* diag, int64_t m,
           int64_t n, T alpha, const T* ap, T* b, int64_t ldb) {
  if (m <= 0 || n <= 0) return;
  const bool left = is_letter(*side, 'L'), upper = is_letter(*uplo, 'U');
  const int64_t order = left ? m : n, vectors = left ? n : m;
  if (alpha == T{}) {  // clears B and reads no triangle
    return trmm(*side, *uplo, *transa, *diag, m, n, alpha, ap, order, b, ldb);
  }
  // Unpacked, the triangle serves many vectors at the speed of a matrix product.
  const Buffer<T> square = allocate<T>(order * order);
  if (square) {
    for (int64_t j = 0; j < order; ++j) {
      const int64_t first = upper ? 0 : j, length = upper ? j + 1 : order - j;
      std::copy_n(ap, length, square.get() + first + j * order);
      ap += length;
    }
    return trmm(*side, *uplo, *transa, *diag, m, n, alpha, square.get(), order, b, ldb);
  }
  // A row beside a triangle on the right meets its transpose.
  const char trans = left != is_letter(*transa, 'N') ? 'T' : 'N';
  for (int64_t v = 0; v < vectors; ++v) {
    T* const x = b + v * (left ? ldb : 1);
    const int64_t step = left ? 1 : ldb;
    multiply_vector(uplo, trans, diag, order, ap, x, step);
    for (int64_t i = 0; i < order; ++i) x[i * step] *= alpha;
  }
}

}  // namespace
}  // namespace dod::core

#define EXPORT(p, T)                                                                              \
  void dod_blas_x##p##ptrmm(const char* side, const char* uplo, const char* transa,               \
                            const char* diag, const int64_t* m, const int64_t* n, const T* alpha, \
                            const T* ap, T* b, const int64_t* ldb) {                              \
    dod::core::ptrmm(side, uplo, transa, diag, *m, *n, *alpha, ap, b, *ldb);                      \
  }
DOD_FOR_EACH_REAL(EXPORT)
