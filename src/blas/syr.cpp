// A = alpha x x^T + A and A = alpha x y^T + alpha y x^T + A on all cores, for the stored triangle
// of A: every thread updates columns of about the same area.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "core/blas/level3.hpp"
#include "src/blas/reproducibility.hpp"
#include "src/blas/team.hpp"
#include "src/blas/triangle.hpp"

namespace dod {
namespace {

constexpr int64_t kSmallOrder = 1499;

// Calls update(rows, column, j) for the stored part of every column.
template <class T, class Update>
void each_column(char uplo, int64_t n, int threads, T* a, int64_t lda, Update update) {
  const Triangle triangle{is_letter(uplo, 'U'), n};
  run_team(threads, [&](Member member) {
    const Range columns = triangle.part(member.index, member.size, 64 / sizeof(T));
    for (int64_t j = columns.start; j < columns.end(); ++j) {
      const Range rows = triangle.stored(j);
      update(Slice{rows.start, rows.length, n}, a + rows.start + j * lda, Slice{j, 1, n});
    }
  });
}

template <class T>
void syr(char uplo, int64_t n, T alpha, const T* x, int64_t incx, T* a, int64_t lda) {
  if (n <= 0) return;
  const int threads = n <= kSmallOrder ? 1 : level2_threads();
  if (threads <= 1) return core::syr(uplo, n, alpha, x, incx, a, lda);
  each_column(uplo, n, threads, a, lda, [=](Slice rows, T* column, Slice j) {
    core::axpy(rows.length, alpha * *j.of(x, incx), rows.of(x, incx), incx, column, 1);
  });
}

template <class T>
void syr2(char uplo, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy, T* a,
          int64_t lda) {
  if (n <= 0) return;
  const int threads = n <= kSmallOrder ? 1 : level2_threads();
  if (threads <= 1) return core::syr2(uplo, n, alpha, x, incx, y, incy, a, lda);
  each_column(uplo, n, threads, a, lda, [=](Slice rows, T* column, Slice j) {
    core::axpy(rows.length, alpha * *j.of(y, incy), rows.of(x, incx), incx, column, 1);
    core::axpy(rows.length, alpha * *j.of(x, incx), rows.of(y, incy), incy, column, 1);
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                      \
  void dod_blas_##p##syr(const char* uplo, const int64_t* n, const T* alpha, const T* x,  \
                         const int64_t* incx, T* a, const int64_t* lda) {                 \
    dod::syr(*uplo, *n, *alpha, x, *incx, a, *lda);                                       \
  }                                                                                       \
  void dod_blas_##p##syr2(const char* uplo, const int64_t* n, const T* alpha, const T* x, \
                          const int64_t* incx, const T* y, const int64_t* incy, T* a,     \
                          const int64_t* lda) {                                           \
    dod::syr2(*uplo, *n, *alpha, x, *incx, y, *incy, a, *lda);                            \
  }
DOD_FOR_EACH_REAL(EXPORT)
