// The product with a packed triangle on one thread, vector by vector: for when there is no memory
// to unpack the triangle.
#include <dod/core/blas.h>

#include "core/blas/matrix.hpp"

namespace dod::core {
namespace {

// tpmv multiplies one vector by the triangle.
template <class T, class Routine>
void ptrmm(char side, char uplo, char transa, char diag, int64_t m, int64_t n, T alpha, const T* ap,
           T* b, int64_t ldb, Routine* tpmv) {
  if (m <= 0 || n <= 0) return;
  const bool left = side_of(side) == Side::kLeft;
  const int64_t order = left ? m : n, vectors = left ? n : m, step = left ? 1 : ldb;
  // A row beside a triangle on the right meets its transpose.
  const char trans = left == (operation_of(transa) == Operation::kPlain) ? 'N' : 'T';
  for (int64_t v = 0; v < vectors; ++v) {
    T* const x = b + v * (left ? ldb : 1);
    if (alpha != T{}) tpmv(&uplo, &trans, &diag, &order, ap, x, &step);
    for (int64_t i = 0; i < order; ++i) x[i * step] = alpha == T{} ? T{} : alpha * x[i * step];
  }
}

}  // namespace
}  // namespace dod::core

#define EXPORT(p, T)                                                                              \
  extern "C" void p##tpmv_(const char* uplo, const char* trans, const char* diag,                 \
                           const int64_t* n, const T* ap, T* x, const int64_t* incx);             \
  void dod_blas_x##p##ptrmm(const char* side, const char* uplo, const char* transa,               \
                            const char* diag, const int64_t* m, const int64_t* n, const T* alpha, \
                            const T* ap, T* b, const int64_t* ldb) {                              \
    dod::core::ptrmm(*side, *uplo, *transa, *diag, *m, *n, *alpha, ap, b, *ldb, p##tpmv_);        \
  }
DOD_FOR_EACH_REAL(EXPORT)
