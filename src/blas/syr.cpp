// A = alpha x x^T + A and A = alpha x y^T + alpha y x^T + A on all cores, for the stored triangle
// of A: every thread updates columns of about the same area.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "core/blas/triangle.hpp"
#include "core/service/letter.hpp"
#include "src/blas/contiguous.hpp"
#include "src/blas/reproducibility.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

constexpr int64_t kSmallOrder = 1499;

// Runs update(columns) for every thread's part of the columns.
template <class T, class Update>
void each_part(char uplo, int64_t n, int threads, Update update) {
  const StoredTriangle triangle{is_letter(uplo, 'U'), n};
  run_team(threads, [&](Member member) {
    update(triangle.part(member.index, member.size, 64 / sizeof(T)));
  });
}

template <class T>
void syr(char uplo, int64_t n, T alpha, const T* x, int64_t incx, T* a, int64_t lda) {
  if (n <= 0) return;
  const auto run_here = [=] { core::syr(uplo, n, alpha, x, incx, a, lda); };
  const int threads = n <= kSmallOrder ? 1 : level2_threads();
  if (threads <= 1) return run_here();
  const ContiguousVector<T> whole(n, x, incx);
  if (!whole.get()) return run_here();
  each_part<T>(uplo, n, threads, [&](Range columns) {
    core::syr_columns(uplo, n, columns, alpha, whole.get(), a, lda);
  });
}

template <class T>
void syr2(char uplo, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy, T* a,
          int64_t lda) {
  if (n <= 0) return;
  const auto run_here = [=] { core::syr2(uplo, n, alpha, x, incx, y, incy, a, lda); };
  const int threads = n <= kSmallOrder ? 1 : level2_threads();
  if (threads <= 1) return run_here();
  const ContiguousVector<T> whole_x(n, x, incx), whole_y(n, y, incy);
  if (!whole_x.get() || !whole_y.get()) return run_here();
  each_part<T>(uplo, n, threads, [&](Range columns) {
    core::syr2_columns(uplo, n, columns, alpha, whole_x.get(), whole_y.get(), a, lda);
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
