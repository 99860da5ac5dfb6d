// C = alpha op(A) op(B) + beta C for many matrices.
#include <dod/blas.h>
#include <dod/core/gemm.h>

#include "core/blas/small_gemm.hpp"
#include "src/blas/gemm.hpp"
#include "src/blas/gemm3m.hpp"
#include "src/blas/product_batch.hpp"

namespace dod {
namespace {

// What a caller gives: letters, numbers and factors by group, matrices by problem.
template <class T>
struct GemmBatch {
  const char *transa, *transb;
  Integers m, n, k;
  const T* alpha;
  Batched<const T> a;
  Integers lda;
  Batched<const T> b;
  Integers ldb;
  const T* beta;
  Batched<T> c;
  Integers ldc;
  Groups groups;

  // The product of a group, without addresses.
  Product<T> shape(int64_t g) const {
    const Product<T> p{alpha[g],
                       {operation_of(transa[g]), nullptr, m[g], k[g], lda[g]},
                       {operation_of(transb[g]), nullptr, k[g], n[g], ldb[g]},
                       beta[g],
                       {nullptr, m[g], n[g], ldc[g]}};
    // Nothing of A and B may reach C, not even NaN.
    return p.alpha == T{} || p.depth() < 0 ? p.inner({0, 0}) : p;
  }
};

// multiply(product) does a product on the calling thread, multiply_shared one on all threads.
template <class T, class Multiply, class MultiplyShared>
void gemm_batch(const GemmBatch<T>& all, Multiply multiply, MultiplyShared multiply_shared) {
  share_batch(all.groups, DOD_DOMAIN_BLAS, [&](int64_t g) {
    const Product<T> shape = all.shape(g);
    const int64_t rows = shape.c.rows, columns = shape.c.columns, depth = shape.depth();
    const bool by_columns = columns >= rows;
    const auto product = [=, &all](int64_t problem) {
      Product<T> p = shape;
      p.a.stored.data = all.a[problem];
      p.b.stored.data = all.b[problem];
      p.c.data = all.c[problem];
      return p;
    };
    return Task{
        product_cost<T>(shape.multiplications(), (rows + columns) * depth + 2 * rows * columns),
        Pieces{shape.c.empty() ? 0 : std::max(rows, columns), 8},
        [=, &all](Range problems, Slice s) {
          if (s.length == s.n && SmallProducts<T>::takes(shape)) {
            return multiply_small({shape, all.a, all.b, all.c}, problems);
          }
          for (int64_t i = problems.start; i < problems.end(); ++i) {
            multiply(by_columns ? product(i).block({0, rows}, s)
                                : product(i).block(s, {0, columns}));
          }
        },
        [=](int64_t problem) { multiply_shared(product(problem)); },
        least_for_team(std::max(rows, columns))};
  });
}

template <class T, class Routine>
void gemm_batch(const GemmBatch<T>& all, Routine* shared) {
  const bool strict = dod_serv_cbwr_get(-1) & kStrict;
  const auto multiply = [=](const Product<T>& p) {
    !strict&& has_vector(p) ? multiply_vector<Kernels>(p) : run_kernel(p);
  };
  gemm_batch(all, multiply, [=](const Product<T>& p) { p.run(shared); });
}

template <class T, class Routine>
void gemm3m_batch(const GemmBatch<T>& all, Routine* kernel, Routine* shared) {
  const auto multiply = [=](const Product<T>& p) {
    pays_from_three(p) ? p.run(kernel) : run_kernel(p);
  };
  gemm_batch(all, multiply, [=](const Product<T>& p) { p.run(shared); });
}

}  // namespace
}  // namespace dod

// batch is called with the arguments of the problems and what follows them here.
#define EXPORT(p, T, routine, batch, ...)                                                       \
  void dod_blas_##p##routine##_batch(                                                           \
      const char* transa, const char* transb, const void* m, const void* n, const void* k,      \
      const T* alpha, const T* const* a, const void* lda, const T* const* b, const void* ldb,   \
      const T* beta, T* const* c, const void* ldc, const void* group_count,                     \
      const void* group_sizes, int32_t narrow) {                                                \
    dod::batch<T>({transa,                                                                      \
                   transb,                                                                      \
                   {m, narrow},                                                                 \
                   {n, narrow},                                                                 \
                   {k, narrow},                                                                 \
                   alpha,                                                                       \
                   a,                                                                           \
                   {lda, narrow},                                                               \
                   b,                                                                           \
                   {ldb, narrow},                                                               \
                   beta,                                                                        \
                   c,                                                                           \
                   {ldc, narrow},                                                               \
                   {group_count, group_sizes, narrow}},                                         \
                  __VA_ARGS__);                                                                 \
  }                                                                                             \
  void dod_blas_##p##routine##_batch_strided(                                                   \
      const char* transa, const char* transb, const int64_t* m, const int64_t* n,               \
      const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const int64_t* stridea, \
      const T* b, const int64_t* ldb, const int64_t* strideb, const T* beta, T* c,              \
      const int64_t* ldc, const int64_t* stridec, const int64_t* batch_size) {                  \
    dod::batch<T>({transa,                                                                      \
                   transb,                                                                      \
                   m,                                                                           \
                   n,                                                                           \
                   k,                                                                           \
                   alpha,                                                                       \
                   {a, *stridea},                                                               \
                   lda,                                                                         \
                   {b, *strideb},                                                               \
                   ldb,                                                                         \
                   beta,                                                                        \
                   {c, *stridec},                                                               \
                   ldc,                                                                         \
                   dod::Groups(batch_size)},                                                    \
                  __VA_ARGS__);                                                                 \
  }
#define EXPORT_GEMM(p, T) EXPORT(p, T, gemm, gemm_batch, dod_blas_##p##gemm)
#define EXPORT_GEMM3M(p, T) \
  EXPORT(p, T, gemm3m, gemm3m_batch, dod_blas_x##p##gemm3m, dod_blas_##p##gemm3m)
DOD_FOR_EACH_TYPE(EXPORT_GEMM)
DOD_FOR_EACH_COMPLEX(EXPORT_GEMM3M)
