// y = alpha A x + beta y on all cores for a symmetric A, of which one triangle is stored. Every
// thread takes columns of about the same area; their entries serve both of their places, so that
// all threads add to all of y, in partial vectors.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "core/blas/triangle.hpp"
#include "src/blas/contiguous.hpp"
#include "src/blas/partials.hpp"
#include "src/blas/reproducibility.hpp"
#include "src/blas/tiny.hpp"

namespace dod {
namespace {

template <class T>
void symv(Triangle uplo, T alpha, Matrix<const T> a, const T* x, int64_t incx, T beta, T* y,
          int64_t incy) {
  const int64_t n = a.columns;
  if (n <= 0) return;
  const auto run_here = [=] {
    Kernels<T>::symv(uplo, n, alpha, a.data, a.ld, x, incx, beta, y, incy);
  };
  // With a zero increment all threads would meet in one element.
  const int blocks = alpha != 0 && incy ? level2_threads<T>(n * n / 2, kGathered) : 1;
  if (blocks <= 1) return run_here();
  const ContiguousVector<T> factors(n, x, incx);
  const PartialVectors<T> partials(blocks, n);
  if (!factors.get() || !partials.get()) return run_here();

  const StoredTriangle triangle{uplo, n};
  run_team(blocks, [&](Member me) {
    // The blocks, and with them the rounding, stay the same where fewer threads come.
    for (int block = me.index; block < blocks; block += me.size) {
      const Range columns = triangle.part(block, blocks, 64 / sizeof(T));
      Kernels<T>::symv_columns(uplo, n, columns.start, columns.end(), alpha, a.data, a.ld,
                               factors.get(), partials.start(block));
    }
    partials.add_to(beta, y, incy, blocks, true, me);
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                          \
  void dod_blas_##p##symv(const char* uplo, const int64_t* n, const T* alpha, const T* a,     \
                          const int64_t* lda, const T* x, const int64_t* incx, const T* beta, \
                          T* y, const int64_t* incy) {                                        \
    if (dod::is_tiny_beside_vectors(*n)) {                                                    \
      return dod_blas_x##p##symv(uplo, n, alpha, a, lda, x, incx, beta, y, incy);             \
    }                                                                                         \
    dod::symv(dod::triangle_of(*uplo), *alpha, {a, *n, *n, *lda}, x, *incx, *beta, y, *incy); \
  }
DOD_FOR_EACH_REAL(EXPORT)
