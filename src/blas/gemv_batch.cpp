// y = alpha op(A) x + beta y for many matrices.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "core/blas/matrix.hpp"
#include "src/blas/batch.hpp"
#include "src/blas/threaded.hpp"

namespace dod {
namespace {

// Within a group, the problems have one operation, shape, pair of scalars and set of increments;
// only the matrices and vectors differ. The lambda turns group g into a Task: a cost, the pieces
// into which a result may be cut, a function for a slice of one y, and one that hands a whole
// problem to Threaded.
template <class T>
void gemv_batch(const char* trans, Integers m, Integers n, const T* alpha, Batched<const T> a,
                Integers lda, Batched<const T> x, Integers incx, const T* beta, Batched<T> y,
                Integers incy, const Groups& groups) {
  share_batch(groups, DOD_DOMAIN_BLAS, [=](int64_t g) {
    const Operation op = operation_of(trans[g]);
    const T factor = alpha[g], old = beta[g];
    const bool plain = op == Operation::kPlain;
    const int64_t rows = m[g], columns = n[g], ld = lda[g], step_x = incx[g], step_y = incy[g];
    // y has length elements, each a sum of terms products. Without terms the Task gets length 0,
    // so y is left alone and not even scaled by beta.
    const int64_t length = plain ? rows : columns, terms = plain ? columns : rows;
    // With a zero increment, the granule is the whole length, say 100 of 100, which leaves a
    // single piece.
    const int64_t granule = step_y ? 1 : length;  // only one thread may write one element
    // The elements of A are only read, and once; the kernel has more to prepare.
    return Task{vector_cost<T>(rows * columns / 4, 4), Pieces{terms > 0 ? length : 0, granule},
                [=](int64_t problem, Slice s) {
                  // A slice of y needs the matching rows of A, or its columns if transposed, but
                  // all of x. From element 8 with ld = 100, A starts at offset 8 or 800.
                  Kernels<T>::gemv(op, plain ? s.length : rows, plain ? columns : s.length, factor,
                                   a[problem] + s.start * (plain ? 1 : ld), ld, x[problem], step_x,
                                   old, s.of(y[problem], step_y), step_y);
                },
                [=](int64_t problem) {
                  Threaded<T>::gemv(op, rows, columns, factor, a[problem], ld, x[problem], step_x,
                                    old, y[problem], step_y);
                }};
  });
}

}  // namespace
}  // namespace dod

// The first form passes integer arrays as untyped pointers, with narrow telling Integers how to
// read them. The strided form has one group, so its pointers to single values serve as arrays of
// length one.
#define EXPORT(p, T)                                                                            \
  void dod_blas_##p##gemv_batch(                                                                \
      const char* trans, const void* m, const void* n, const T* alpha, const T* const* a,       \
      const void* lda, const T* const* x, const void* incx, const T* beta, T* const* y,         \
      const void* incy, const void* group_count, const void* group_sizes, int32_t narrow) {     \
    dod::gemv_batch<T>(trans, {m, narrow}, {n, narrow}, alpha, a, {lda, narrow}, x,             \
                       {incx, narrow}, beta, y, {incy, narrow},                                 \
                       {group_count, group_sizes, narrow});                                     \
  }                                                                                             \
  void dod_blas_##p##gemv_batch_strided(                                                        \
      const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const T* a,        \
      const int64_t* lda, const int64_t* stridea, const T* x, const int64_t* incx,              \
      const int64_t* stridex, const T* beta, T* y, const int64_t* incy, const int64_t* stridey, \
      const int64_t* batch_size) {                                                              \
    dod::gemv_batch<T>(trans, m, n, alpha, {a, *stridea}, lda, {x, *stridex}, incx, beta,       \
                       {y, *stridey}, incy, dod::Groups(batch_size));                           \
  }
DOD_FOR_EACH_TYPE(EXPORT)
