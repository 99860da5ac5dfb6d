// A = alpha x y^T + A on all cores, or y^H: the threads share the columns or, where those are few,
// the rows.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "core/blas/matrix.hpp"
#include "src/blas/reproducibility.hpp"
#include "src/blas/tiny.hpp"

namespace dod {
namespace {

template <class Kernel, class T>
[[gnu::noinline]] void ger(Kernel kernel, T alpha, const T* x, int64_t incx, const T* y,
                           int64_t incy, Matrix<T> a) {
  if (a.empty()) return;
  // The count is settled before the cut is chosen, since the choice depends on it: four threads
  // share columns from 32 on, and rows below that.
  const int threads = level2_threads<T>(a.rows * a.columns, kUpdated);
  const bool by_columns = a.columns >= 8 * threads;
  split(by_columns ? a.columns : a.rows, threads, [=](Slice own) {
    // Slices of columns or rows do not overlap, so threads update A without locks. The vector
    // along the cut is sliced to match, while the other is read whole by each thread.
    const Matrix<T> part = by_columns ? a.columns_of(own) : a.rows_of(own);
    kernel(part.rows, part.columns, alpha, by_columns ? x : own.of(x, incx), incx,
           by_columns ? own.of(y, incy) : y, incy, part.data, part.ld);
  });
}

}  // namespace
}  // namespace dod

// A tiny product goes straight to the core routine with the caller's pointers, skipping the thread
// count. Otherwise the same routine, wrapped in ByValue to take values, computes each part, so
// both paths conjugate y or not alike.
#define EXPORT(p, T, routine)                                                                      \
  void dod_blas_##p##routine(const int64_t* m, const int64_t* n, const T* alpha, const T* x,       \
                             const int64_t* incx, const T* y, const int64_t* incy, T* a,           \
                             const int64_t* lda) {                                                 \
    if (dod::is_tiny_beside_vectors(*m, *n)) {                                                     \
      return dod_blas_x##p##routine(m, n, alpha, x, incx, y, incy, a, lda);                        \
    }                                                                                              \
    dod::ger(dod::ByValue{dod_blas_x##p##routine}, *alpha, x, *incx, y, *incy, {a, *m, *n, *lda}); \
  }
DOD_FOR_EACH_GER(EXPORT)
