// The rank-1 and rank-2 updates of the stored triangle of a symmetric matrix: whole, or on some of
// its columns, which is a thread's part of them.
#include <dod/core/blas.h>

#include "core/blas/columns.hpp"
#include "core/blas/triangle.hpp"
#include "core/service/letter.hpp"

namespace dod::core {
namespace {

// Adds alpha (x[0] y[0]^T + x[1] y[1]^T + ...) to what these columns store.
template <int kRank, class T>
void update(char uplo, int64_t n, Range columns, T alpha, const T* const (&x)[kRank],
            const T* const (&y)[kRank], T* a, int64_t lda) {
  if (alpha == T{}) return;
  const StoredTriangle triangle{is_letter(uplo, 'U'), n};
  run_on_processor([&](auto bytes) DOD_INLINED {
    each_run<4>(columns.start, columns.end(), [&](auto count, int64_t j) DOD_INLINED {
      const Range rows = triangle.beside({j, count});
      const T* beside[kRank];
      T factors[kRank][count];
      for (int k = 0; k < kRank; ++k) {
        beside[k] = x[k] + rows.start;
        for (int c = 0; c < count; ++c) factors[k][c] = alpha * y[k][j + c];
      }
      update_columns<bytes>(rows.length, beside, factors, a + rows.start + j * lda, lda);
      for (int c = 0; c < count; ++c) {
        T* const column = a + j + (j + c) * lda;
        const Range inside = triangle.inside(c, count);
        for (int k = 0; k < kRank; ++k) {
          column[c] += x[k][j + c] * factors[k][c];
          for (int64_t r = inside.start; r < inside.end(); ++r) {
            column[r] += x[k][j + r] * factors[k][c];
          }
        }
      }
    });
  });
}

}  // namespace
}  // namespace dod::core

// OpenBLAS serves the vectors whose elements don't lie side by side.
#define KERNELS(p, T)                                                                           \
  extern "C" void p##syr_(const char*, const int64_t*, const T*, const T*, const int64_t*, T*,  \
                          const int64_t*);                                                      \
  extern "C" void p##syr2_(const char*, const int64_t*, const T*, const T*, const int64_t*,     \
                           const T*, const int64_t*, T*, const int64_t*);                       \
  void dod_blas_x##p##syr(const char* uplo, const int64_t* n, const T* alpha, const T* x,       \
                          const int64_t* incx, T* a, const int64_t* lda) {                      \
    if (*incx != 1) return p##syr_(uplo, n, alpha, x, incx, a, lda);                            \
    dod::core::update<1>(*uplo, *n, {0, *n}, *alpha, {x}, {x}, a, *lda);                        \
  }                                                                                             \
  void dod_blas_x##p##syr2(const char* uplo, const int64_t* n, const T* alpha, const T* x,      \
                           const int64_t* incx, const T* y, const int64_t* incy, T* a,          \
                           const int64_t* lda) {                                                \
    if (*incx != 1 || *incy != 1) return p##syr2_(uplo, n, alpha, x, incx, y, incy, a, lda);    \
    dod::core::update<2>(*uplo, *n, {0, *n}, *alpha, {x, y}, {y, x}, a, *lda);                  \
  }                                                                                             \
  void dod_blas_x##p##syr_columns(const char* uplo, const int64_t* n, const int64_t* first,     \
                                  const int64_t* last, const T* alpha, const T* x, T* a,        \
                                  const int64_t* lda) {                                         \
    dod::core::update<1>(*uplo, *n, {*first, *last - *first}, *alpha, {x}, {x}, a, *lda);       \
  }                                                                                             \
  void dod_blas_x##p##syr2_columns(const char* uplo, const int64_t* n, const int64_t* first,    \
                                   const int64_t* last, const T* alpha, const T* x, const T* y, \
                                   T* a, const int64_t* lda) {                                  \
    dod::core::update<2>(*uplo, *n, {*first, *last - *first}, *alpha, {x, y}, {y, x}, a, *lda); \
  }
DOD_FOR_EACH_REAL(KERNELS)
