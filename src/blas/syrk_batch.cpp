// C = alpha A A^T + beta C or alpha A^T A + beta C on one triangle of many matrices.
#include <dod/blas.h>

#include "core/blas/small_gemm.hpp"
#include "src/blas/product_batch.hpp"
#include "src/blas/rank_update.hpp"

namespace dod {
namespace {

// Each group has one set of sizes and factors for all its matrices. The function turns a group
// into a Task: its cost, how it may be cut, and two ways to run it, by strips of columns or with a
// team for one problem.
template <class T>
void syrk_batch(const char* uplo, const char* trans, Integers n, Integers k, const T* alpha,
                Batched<const T> a, Integers lda, const T* beta, Batched<T> c, Integers ldc,
                const Groups& groups) {
  share_batch(groups, DOD_DOMAIN_BLAS, [=](int64_t g) {
    const Triangle triangle = triangle_of(uplo[g]);
    const int64_t order = n[g];
    // The data pointers stay null because this shape serves the whole group; update fills them in
    // for each problem.
    Product<T> shape =
        outer_product<T>(Operation::kTransposed, trans[g], alpha[g], nullptr, lda[g], nullptr,
                         lda[g], k[g], beta[g], {nullptr, order, order, ldc[g]});
    // Nothing of A may reach C, not even NaN.
    if (shape.alpha == T{} || shape.depth() < 0) shape = shape.inner({0, 0});
    // Works on its own copy of the shape, so threads can prepare different problems at once. Both
    // factors point to the same A.
    const auto update = [=](int64_t problem) {
      RankUpdate<T> all{triangle, shape};
      all.first.a.stored.data = all.first.b.stored.data = a[problem];
      all.first.c.data = c[problem];
      return all;
    };
    const SmallProducts<T> small{shape, a, a, c, triangle};
    const bool is_small = small.pays();
    // Threads can share a large one by strips of equal area.
    constexpr int64_t kStrips = 16;
    // Only one triangle is computed, hence half of the multiplications. A small problem asks for
    // all 16 strips together, since multiply_small is given no strips and does whole problems.
    return Task{
        product_cost<T>(0.5 * shape.multiplications(), order * (shape.depth() + order)),
        Pieces{order > 0 ? kStrips : 0, is_small ? kStrips : 1},
        [=](Range problems, Slice s) {
          if (is_small) return multiply_small(small, problems);
          const StoredTriangle stored(triangle, order);
          const int64_t start = stored.part(s.start, kStrips, 1).start;
          // Strips s.start to s.start + s.length - 1 are neighbours and form one range: start 4
          // and length 3 run from the first column of strip 4 to the end of strip 6. Range wants a
          // length, hence the subtraction.
          const Range columns{start, stored.part(s.start + s.length - 1, kStrips, 1).end() - start};
          // Strips of one problem write different columns, so each applies beta to its own columns
          // just once.
          for (int64_t i = problems.start; i < problems.end(); ++i) update(i).run(columns);
        },
        [=](int64_t problem) { update_triangle(update(problem)); }, least_for_team(order)};
  });
}

}  // namespace
}  // namespace dod

// The integer arrays come as untyped pointers, and narrow goes along with each of them to tell how
// to read it. The strided form has 64-bit integers and describes its matrices by a first pointer
// and a stride.
#define EXPORT(p, T)                                                                               \
  void dod_blas_##p##syrk_batch(const char* uplo, const char* trans, const void* n, const void* k, \
                                const T* alpha, const T* const* a, const void* lda, const T* beta, \
                                T* const* c, const void* ldc, const void* group_count,             \
                                const void* group_sizes, int32_t narrow) {                         \
    dod::syrk_batch<T>(uplo, trans, {n, narrow}, {k, narrow}, alpha, a, {lda, narrow}, beta, c,    \
                       {ldc, narrow}, {group_count, group_sizes, narrow});                         \
  }                                                                                                \
  void dod_blas_##p##syrk_batch_strided(                                                           \
      const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const T* alpha,     \
      const T* a, const int64_t* lda, const int64_t* stridea, const T* beta, T* c,                 \
      const int64_t* ldc, const int64_t* stridec, const int64_t* batch_size) {                     \
    dod::syrk_batch<T>(uplo, trans, n, k, alpha, {a, *stridea}, lda, beta, {c, *stridec}, ldc,     \
                       dod::Groups(batch_size));                                                   \
  }
DOD_FOR_EACH_TYPE(EXPORT)
