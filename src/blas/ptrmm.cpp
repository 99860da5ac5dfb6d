// B = alpha op(A) B or alpha B op(A) with a packed triangle, on all cores: unpacked once, the
// triangle serves many vectors at the speed of a matrix product.
#include <dod/blas.h>
#include <dod/core/blas.h>

#include "core/blas/triangle.hpp"
#include "core/service/buffer.hpp"
#include "src/blas/product.hpp"
#include "src/blas/threaded.hpp"

namespace dod {
namespace {

template <class T>
void unpack(const StoredTriangle& triangle, const T* ap, const Matrix<T>& a) {
  const int64_t parts = threads_for<T>(triangle.n * (triangle.n + 1) / 2);
  run_team(parts, [&](Member me) {
    const Range columns = triangle.part(me.index, me.size, 1);
    for (int64_t j = columns.start; j < columns.end(); ++j) {
      const Range rows = triangle.stored(j);
      // An upper triangle has j (j + 1) / 2 elements before column j.
      const int64_t before = triangle.upper ? j * (j + 1) / 2 : j * (2 * triangle.n - j + 1) / 2;
      std::copy_n(ap + before, rows.length, a.at(rows.start, j));
    }
  });
}

// kernel multiplies B, or some of its vectors, by the packed triangle.
template <class T, class Kernel>
void ptrmm(const char* side, const char* uplo, const char* transa, const char* diag, T alpha,
           const T* ap, const Matrix<T>& b, Kernel* kernel) {
  if (b.empty()) return;
  const Side a_side = side_of(*side);
  const int64_t order = a_side == Side::kLeft ? b.rows : b.columns;
  const Buffer<T> memory = alpha == T{} ? nullptr : allocate<T>(order * order);
  if (memory) {
    const Matrix<T> a{memory.get(), order, order, order};
    unpack({triangle_of(*uplo), order}, ap, a);
    return AllThreads::trmm(a_side, triangle_of(*uplo), diagonal_of(*diag), alpha,
                            {a, operation_of(*transa)}, b);
  }
  const int64_t vectors = count_vectors(a_side, b);
  run_team(threads_for<T>(vectors * order * order), [&](Member me) {
    const Matrix<T> share = vectors_of(a_side, b, me.share(vectors));
    kernel(side, uplo, transa, diag, &share.rows, &share.columns, &alpha, ap, share.data,
           &share.ld);
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                             \
  void dod_blas_##p##ptrmm(const char* side, const char* uplo, const char* transa,               \
                           const char* diag, const int64_t* m, const int64_t* n, const T* alpha, \
                           const T* ap, T* b, const int64_t* ldb) {                              \
    dod::ptrmm(side, uplo, transa, diag, *alpha, ap, {b, *m, *n, *ldb}, dod_blas_x##p##ptrmm);   \
  }
DOD_FOR_EACH_REAL(EXPORT)
