// B = alpha op(A)^-1 B or alpha B op(A)^-1 for many triangles.
#include <dod/blas.h>

#include "core/blas/small_triangles.hpp"
#include "src/blas/product_batch.hpp"
#include "src/blas/threaded.hpp"

namespace dod {
namespace {

// Entry g of side, uplo, m, alpha and the other parameter arrays holds for the whole group g,
// while a and b are looked up by the number i of a single problem. So whatever depends on the
// shape alone is worked out once for each group, and the tasks capture it by value.
template <class T>
void trsm_batch(const char* side, const char* uplo, const char* transa, const char* diag,
                Integers m, Integers n, const T* alpha, Batched<const T> a, Integers lda,
                Batched<T> b, Integers ldb, const Groups& groups) {
  share_batch(groups, DOD_DOMAIN_BLAS, [=](int64_t g) {
    const int64_t rows = m[g], columns = n[g], ld_a = lda[g], ld_b = ldb[g];
    const T factor = alpha[g];
    // The shape has null pointers for both matrices and serves for sizes and options only.
    // problem(i) puts the data of one problem into a copy of it.
    const Triangular<T> shape = triangular_of<T>(side + g, uplo + g, transa + g, diag + g, &rows,
                                                 &columns, nullptr, &ld_a, nullptr, &ld_b);
    const auto problem = [=](int64_t i) {
      Triangular<T> t = shape;
      t.a.stored.data = a[i];
      t.b.data = b[i];
      return t;
    };
    const int64_t order = shape.order(), vectors = shape.vectors();
    // The small kernels are asked only where kParts is 1, and never with alpha = 0: that case
    // stays with the general kernel.
    bool is_small = false;
    if constexpr (kParts<T> == 1) {
      is_small = factor != T{} && SmallTriangles<T>::pays(shape);
    }
    // A thread takes whole cache lines of vectors, or a whole small problem.
    const int64_t granule = is_small ? vectors : 64 / sizeof(T);
    // With order 100 and 40 vectors this gives 0.5 * 100 * 100 * 40 = 200000 for the work, and
    // 5000 + 8000 = 13000 elements: half of A, and B counted twice.
    return Task{product_cost<T>(0.5 * double(order) * double(order) * double(vectors),
                                order * order / 2 + 2 * order * vectors),
                Pieces{order > 0 ? vectors : 0, granule},
                [=](Range problems, Slice s) {
                  // run_small gets no slice, so it solves each problem whole. That is right only
                  // because the granule of a small problem is all its vectors; a smaller one would
                  // let two threads solve the same B.
                  if constexpr (kParts<T> == 1) {
                    if (is_small) return run_small<true>({shape, factor, a, b}, problems);
                  }
                  for (int64_t i = problems.start; i < problems.end(); ++i) {
                    const Triangular<T> t = problem(i).share(s);
                    OneThread::trsm(t.side, t.triangle, t.diagonal, factor, t.a, t.b);
                  }
                },
                [=](int64_t i) {
                  // Here the problem is not sliced: the threaded solver gets all its vectors and
                  // divides them itself.
                  const Triangular<T> t = problem(i);
                  AllThreads::trsm(t.side, t.triangle, t.diagonal, factor, t.a, t.b);
                },
                least_for_team(vectors)};
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                              \
  void dod_blas_##p##trsm_batch(                                                                  \
      const char* side, const char* uplo, const char* transa, const char* diag, const void* m,    \
      const void* n, const T* alpha, const T* const* a, const void* lda, T* const* b,             \
      const void* ldb, const void* group_count, const void* group_sizes, int32_t narrow) {        \
    dod::trsm_batch<T>(side, uplo, transa, diag, {m, narrow}, {n, narrow}, alpha, a,              \
                       {lda, narrow}, b, {ldb, narrow}, {group_count, group_sizes, narrow});      \
  }                                                                                               \
  void dod_blas_##p##trsm_batch_strided(                                                          \
      const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m, \
      const int64_t* n, const T* alpha, const T* a, const int64_t* lda, const int64_t* stridea,   \
      T* b, const int64_t* ldb, const int64_t* strideb, const int64_t* batch_size) {              \
    dod::trsm_batch<T>(side, uplo, transa, diag, m, n, alpha, {a, *stridea}, lda, {b, *strideb},  \
                       ldb, dod::Groups(batch_size));                                             \
  }
DOD_FOR_EACH_TYPE(EXPORT)
