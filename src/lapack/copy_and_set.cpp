// Copies and fills matrices or their triangles, column by column.
#include <dod/lapack.h>

#include "core/lapack/kernels.hpp"
#include "core/lapack/part.hpp"
#include "src/lapack/columns.hpp"

namespace dod {
namespace {

// Copies a matrix or one triangle of it, or sets one to constants, behind LAPACK's lacpy and laset
// interfaces. Both templates estimate the bytes they touch and ask how many threads that is worth.
// One thread hands the whole job to the Lapack<T> kernel; otherwise a team splits the columns, and
// its members write disjoint ones, so they need no meeting point.
template <class T>
void lacpy(char uplo, int64_t m, int64_t n, const T* a, int64_t lda, T* b, int64_t ldb) {
  if (m <= 0 || n <= 0) return;
  // Where the matrices may overlap only one thread keeps the order of the copies.
  const bool apart = b >= a + lda * n || a >= b + ldb * n;
  // Whole spans of lda * n elements were compared, so blocks side by side in one array, such as a
  // and a + 5 with lda = 10, also get one thread. The product is formed in double and cannot
  // overflow an integer.
  const int threads = apart ? threads_for({.bytes = double(m) * n * sizeof(T)}) : 1;
  if (threads == 1) return Lapack<T>::lacpy(uplo, m, n, a, lda, b, ldb);
  const Part part = part_of(uplo);
  run_team(threads, [=](Member me) {
    // Columns of a triangle differ in length, so equal runs of them would be unequal work.
    mirrored_halves(n, me, [=](Range columns) { copy_columns(part, m, columns, a, lda, b, ldb); });
  });
}

template <class T>
void laset(char uplo, int64_t m, int64_t n, T alpha, T beta, T* a, int64_t lda) {
  if (m <= 0 || n <= 0) return;
  const int threads = threads_for({.bytes = double(m) * n * sizeof(T)});
  if (threads == 1) return Lapack<T>::laset(uplo, m, n, alpha, beta, a, lda);
  const Part part = part_of(uplo);
  run_team(threads, [=](Member me) {
    // alpha goes off the diagonal, beta on it.
    mirrored_halves(n, me,
                    [=](Range columns) { set_columns(part, m, columns, alpha, beta, a, lda); });
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                               \
  void dod_lapack_##p##lacpy(const char* uplo, const int64_t* m, const int64_t* n, const T* a,     \
                             const int64_t* lda, T* b, const int64_t* ldb) {                       \
    dod::lacpy(*uplo, *m, *n, a, *lda, b, *ldb);                                                   \
  }                                                                                                \
  void dod_lapack_##p##laset(const char* uplo, const int64_t* m, const int64_t* n, const T* alpha, \
                             const T* beta, T* a, const int64_t* lda) {                            \
    dod::laset(*uplo, *m, *n, *alpha, *beta, a, *lda);                                             \
  }
DOD_FOR_EACH_TYPE(EXPORT)
