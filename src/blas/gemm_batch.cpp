// C = alpha op(A) op(B) + beta C for many matrices.
#include <dod/blas.h>
#include <dod/core/gemm.h>

#include "core/blas/small_gemm.hpp"
#include "src/blas/gemm.hpp"
#include "src/blas/gemm3m.hpp"
#include "src/blas/product_batch.hpp"

namespace dod {
namespace {

// How one product is done: alone(p, part) does a part of it on the calling thread, shared(p) the
// whole on all threads.
template <class Alone, class Shared>
struct Ways {
  // Takes the whole problem beside the part, so that a choice of method can rest on p and come out
  // the same for all parts.
  Alone alone;
  Shared shared;
};
template <class Alone, class Shared>
Ways(Alone, Shared) -> Ways<Alone, Shared>;

template <class T, class Routine>
auto gemm_ways(Routine* shared) {
  // Read once per call of an entry and captured by value, so all problems of the batch follow one
  // mode.
  const bool strict = dod_serv_cbwr_get(-1) & kStrict;
  return Ways{[=](const Product<T>& p, const Product<T>& part) {
                // The test looks at p but the work is done on part: a narrow slice of a larger
                // matrix product must not switch method. In strict mode this shortcut is skipped
                // and run_kernel does every part.
                if (!strict && has_vector(p)) return multiply_vector<Kernels>(part);
                run_kernel(part);
              },
              [=](const Product<T>& p) { p.run(shared); }};
}

template <class T, class Routine>
auto gemm3m_ways(Routine* kernel, Routine* shared) {
  return Ways{[=](const Product<T>& p, const Product<T>& part) {
                // Asking part instead of p would mix methods within one C. A problem of 200 in all
                // dimensions may pay, while its slice of 8 columns would fall below the limit of
                // 96. The shared routine makes the same test on the whole problem.
                pays_from_three(p) ? part.run(kernel) : run_kernel(part);
              },
              [=](const Product<T>& p) { p.run(shared); }};
}

// Turns each group into one Task: its cost, how its problems may be cut, a body for slices on one
// thread and a body for one problem on the whole team. All problems of a group have the same sizes
// and factors and differ only in their pointers.
template <class T, class Ways>
void gemm_batch(const char* transa, const char* transb, Integers m, Integers n, Integers k,
                const T* alpha, Batched<const T> a, Integers lda, Batched<const T> b, Integers ldb,
                const T* beta, Batched<T> c, Integers ldc, const Groups& groups, Ways ways) {
  share_batch(groups, DOD_DOMAIN_BLAS, [=](int64_t g) {
    const int64_t rows = m[g], columns = n[g];
    // Without a factor nothing of A and B may reach C, not even NaN.
    const int64_t depth = alpha[g] == T{} ? 0 : std::max<int64_t>(k[g], 0);
    // A template with null pointers, which product(problem) copies and fills in. With depth 0,
    // from a zero alpha or from k <= 0, the operands are empty and only beta acts on C.
    const Product<T> shape{alpha[g],
                           {operation_of(transa[g]), nullptr, rows, depth, lda[g]},
                           {operation_of(transb[g]), nullptr, depth, columns, ldb[g]},
                           beta[g],
                           {nullptr, rows, columns, ldc[g]}};
    const auto product = [=](int64_t problem) {
      Product<T> p = shape;
      p.a.stored.data = a[problem];
      p.b.stored.data = b[problem];
      p.c.data = c[problem];
      return p;
    };
    const SmallProducts<T> small{shape, a, b, c};
    // One answer serves the whole group, since it rests on the common shape.
    const bool is_small = small.pays();
    // The longer side of C is cut, but not that of a small one.
    const bool by_columns = columns >= rows;
    // An empty C must count as length 0: with 0 rows and 5 columns the maximum alone would give 5.
    const int64_t length = shape.c.empty() ? 0 : std::max(rows, columns);
    // The second figure of the cost counts elements of A and B once and those of C twice: for 10
    // by 20 with depth 5 that is 30 * 5 + 2 * 200 = 550.
    return Task{
        product_cost<T>(shape.multiplications(), (rows + columns) * depth + 2 * rows * columns),
        Pieces{length, is_small ? length : 8},
        [=](Range problems, Slice s) {
          // No slice is passed on here, which is right only because a small problem has its full
          // length as the unit of cutting above.
          if (is_small) return multiply_small(small, problems);
          const Range all_rows{0, rows}, all_columns{0, columns};
          for (int64_t i = problems.start; i < problems.end(); ++i) {
            const Product<T> p = product(i);
            ways.alone(p, p.block(by_columns ? all_rows : s, by_columns ? s : all_columns));
          }
        },
        [=](int64_t problem) { ways.shared(product(problem)); }, least_for_team(length)};
  });
}

}  // namespace
}  // namespace dod

// The first entry takes arrays of pointers and groups, with narrow applying to every integer
// array. The strided one takes a base and a stride for each matrix and forms a single group, so
// only element 0 of its sizes is read.
#define EXPORT(p, T, routine, ways)                                                             \
  void dod_blas_##p##routine##_batch(                                                           \
      const char* transa, const char* transb, const void* m, const void* n, const void* k,      \
      const T* alpha, const T* const* a, const void* lda, const T* const* b, const void* ldb,   \
      const T* beta, T* const* c, const void* ldc, const void* group_count,                     \
      const void* group_sizes, int32_t narrow) {                                                \
    dod::gemm_batch<T>(transa, transb, {m, narrow}, {n, narrow}, {k, narrow}, alpha, a,         \
                       {lda, narrow}, b, {ldb, narrow}, beta, c, {ldc, narrow},                 \
                       {group_count, group_sizes, narrow}, ways);                               \
  }                                                                                             \
  void dod_blas_##p##routine##_batch_strided(                                                   \
      const char* transa, const char* transb, const int64_t* m, const int64_t* n,               \
      const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const int64_t* stridea, \
      const T* b, const int64_t* ldb, const int64_t* strideb, const T* beta, T* c,              \
      const int64_t* ldc, const int64_t* stridec, const int64_t* batch_size) {                  \
    dod::gemm_batch<T>(transa, transb, m, n, k, alpha, {a, *stridea}, lda, {b, *strideb}, ldb,  \
                       beta, {c, *stridec}, ldc, dod::Groups(batch_size), ways);                \
  }
#define EXPORT_GEMM(p, T) EXPORT(p, T, gemm, dod::gemm_ways<T>(dod_blas_##p##gemm))
// The order matters: first the kernel for a part, then the threaded routine for a whole problem.
#define EXPORT_GEMM3M(p, T) \
  EXPORT(p, T, gemm3m, dod::gemm3m_ways<T>(dod_blas_x##p##gemm3m, dod_blas_##p##gemm3m))
DOD_FOR_EACH_TYPE(EXPORT_GEMM)
DOD_FOR_EACH_COMPLEX(EXPORT_GEMM3M)
