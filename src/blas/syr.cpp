// A = alpha x x^T + A and A = alpha x y^T + alpha y x^T + A on all cores, for the stored triangle
// of A: every thread updates columns of about the same area.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "core/blas/triangle.hpp"
#include "src/blas/contiguous.hpp"
#include "src/blas/reproducibility.hpp"
#include "src/blas/tiny.hpp"

namespace dod {
namespace {

// Runs update(columns) for every thread's part of the columns.
template <class T, class Update>
void each_part(const StoredTriangle& triangle, int threads, Update update) {
  // The parts follow me.size, the team that really came, not the number asked for, so no columns
  // are left over when fewer threads are granted. No partial results need adding up here, unlike
  // in symv, since each column is written by one thread. 64 / sizeof(T) is the number of elements
  // in 64 bytes, 8 for double.
  run_team(threads, [&](Member me) { update(triangle.part(me.index, me.size, 64 / sizeof(T))); });
}

template <class T>
void syr(Triangle uplo, T alpha, const T* x, int64_t incx, Matrix<T> a) {
  const int64_t n = a.columns;
  if (n <= 0) return;
  const auto run_here = [=] { Kernels<T>::syr(uplo, n, alpha, x, incx, a.data, a.ld); };
  // About half of the n * n elements are updated: n = 1000 counts as 500000.
  const int threads = level2_threads<T>(n * n / 2, kUpdated);
  if (threads <= 1) return run_here();
  // The column kernel takes no increment, so it needs x in consecutive elements. All threads read
  // this one vector.
  const ContiguousVector<T> whole(n, x, incx);
  // Nothing of A has been written yet, so the sequential kernel can still do the whole update
  // without adding any of it twice.
  if (!whole.get()) return run_here();
  each_part<T>({uplo, n}, threads, [&](Range columns) {
    Kernels<T>::syr_columns(uplo, n, columns.start, columns.end(), alpha, whole.get(), a.data,
                            a.ld);
  });
}

// Works as syr does, but each element gets both products in a single pass over its column, so the
// threads share the columns once.
template <class T>
void syr2(Triangle uplo, T alpha, const T* x, int64_t incx, const T* y, int64_t incy, Matrix<T> a) {
  const int64_t n = a.columns;
  if (n <= 0) return;
  const auto run_here = [=] { Kernels<T>::syr2(uplo, n, alpha, x, incx, y, incy, a.data, a.ld); };
  const int threads = level2_threads<T>(n * n / 2, kUpdated);
  if (threads <= 1) return run_here();
  const ContiguousVector<T> whole_x(n, x, incx), whole_y(n, y, incy);
  // Both vectors must be there before a thread starts; if either is lacking, the sequential kernel
  // takes the original x and y with their increments.
  if (!whole_x.get() || !whole_y.get()) return run_here();
  each_part<T>({uplo, n}, threads, [&](Range columns) {
    Kernels<T>::syr2_columns(uplo, n, columns.start, columns.end(), alpha, whole_x.get(),
                             whole_y.get(), a.data, a.ld);
  });
}

}  // namespace
}  // namespace dod

// Tiny orders go straight to the sequential routine with the caller's own pointers, before a
// thread count is worked out or a vector gathered.
#define EXPORT(p, T)                                                                      \
  void dod_blas_##p##syr(const char* uplo, const int64_t* n, const T* alpha, const T* x,  \
                         const int64_t* incx, T* a, const int64_t* lda) {                 \
    if (dod::is_tiny_beside_vectors(*n))                                                  \
      return dod_blas_x##p##syr(uplo, n, alpha, x, incx, a, lda);                         \
    dod::syr(dod::triangle_of(*uplo), *alpha, x, *incx, {a, *n, *n, *lda});               \
  }                                                                                       \
  void dod_blas_##p##syr2(const char* uplo, const int64_t* n, const T* alpha, const T* x, \
                          const int64_t* incx, const T* y, const int64_t* incy, T* a,     \
                          const int64_t* lda) {                                           \
    if (dod::is_tiny_beside_vectors(*n))                                                  \
      return dod_blas_x##p##syr2(uplo, n, alpha, x, incx, y, incy, a, lda);               \
    dod::syr2(dod::triangle_of(*uplo), *alpha, x, *incx, y, *incy, {a, *n, *n, *lda});    \
  }
DOD_FOR_EACH_REAL(EXPORT)
