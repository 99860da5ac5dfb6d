// A symmetric matrix, of which one triangle is stored, times a vector: whole, or on some of its
// columns, which is a thread's part of it. A is read once, each entry serving both of its places.
#include <dod/core/blas.h>

#include "core/blas/columns.hpp"
#include "core/blas/triangle.hpp"
#include "core/blas/vectors.hpp"
#include "core/service/letter.hpp"

namespace dod::core {
namespace {

// Adds to y what these columns contribute to alpha A x.
template <class T>
void symv(char uplo, int64_t n, Range columns, T alpha, const T* a, int64_t lda, const T* x, T* y) {
  const StoredTriangle triangle{is_letter(uplo, 'U'), n};
  run_on_processor([=](auto bytes) DOD_INLINED {
    each_run<4>(columns.start, columns.end(), [&](auto count, int64_t j) DOD_INLINED {
      const Range rows = triangle.beside({j, count});
      T factors[count], sums[count];
      for (int c = 0; c < count; ++c) factors[c] = alpha * x[j + c];
      multiply_columns<bytes, count, true, true>(rows.length, a + rows.start + j * lda, lda,
                                                 factors, y + rows.start, x + rows.start, sums);
      for (int c = 0; c < count; ++c) {
        const T* const column = a + j + (j + c) * lda;
        const Range inside = triangle.inside(c, count);
        for (int64_t r = inside.start; r < inside.end(); ++r) {
          y[j + r] += column[r] * factors[c];
          sums[c] += column[r] * x[j + r];
        }
        y[j + c] += column[c] * factors[c] + alpha * sums[c];
      }
    });
  });
}

}  // namespace
}  // namespace dod::core

// OpenBLAS serves the vectors whose elements don't lie side by side.
#define KERNELS(p, T)                                                                          \
  extern "C" void p##symv_(const char*, const int64_t*, const T*, const T*, const int64_t*,    \
                           const T*, const int64_t*, const T*, T*, const int64_t*);            \
  void dod_blas_x##p##symv(const char* uplo, const int64_t* n, const T* alpha, const T* a,     \
                           const int64_t* lda, const T* x, const int64_t* incx, const T* beta, \
                           T* y, const int64_t* incy) {                                        \
    if (*incx != 1 || *incy != 1) {                                                            \
      return p##symv_(uplo, n, alpha, a, lda, x, incx, beta, y, incy);                         \
    }                                                                                          \
    dod::core::scale(*n, *beta, y, 1);                                                         \
    if (*alpha != 0) dod::core::symv(*uplo, *n, {0, *n}, *alpha, a, *lda, x, y);               \
  }                                                                                            \
  void dod_blas_x##p##symv_columns(const char* uplo, const int64_t* n, const int64_t* first,   \
                                   const int64_t* last, const T* alpha, const T* a,            \
                                   const int64_t* lda, const T* x, T* y) {                     \
    dod::core::symv(*uplo, *n, {*first, *last - *first}, *alpha, a, *lda, x, y);               \
  }
DOD_FOR_EACH_REAL(KERNELS)
