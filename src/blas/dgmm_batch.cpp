// Scales the rows or the columns of many matrices.
#include <dod/blas.h>

#include "core/blas/matrix.hpp"
#include "core/service/arithmetic.hpp"
#include "src/blas/batch.hpp"

namespace dod {
namespace {

// Some columns of C = diag(x) A or A diag(x).
template <class T>
void dgmm(bool left, int64_t m, Slice columns, const T* a, int64_t lda, const T* x, int64_t incx,
          T* c, int64_t ldc) {
  // From the left there is a factor for each row, so every share of columns needs all m of them.
  // From the right there is one for each column, and a share needs only its own.
  const Slice factors = left ? Slice{0, m, m} : columns;
  x = factors.of(x, incx);
  // With 4 factors and a step of -2, x moves up by 6, and x[j * incx] then walks down from there
  // to the lowest address.
  if (incx < 0) x -= (factors.length - 1) * incx;  // a backward vector begins at its far end
  // Both matrices still begin at column 0 here, while the loop counts from the first column of the
  // share.
  a += columns.start * lda;
  c += columns.start * ldc;
  // C may be A itself, which the compiler would take for a reason not to use vectors.
  constexpr bool kReal = std::is_floating_point_v<T>;
  for (int64_t j = 0; j < columns.length; ++j, a += lda, c += ldc) {
    if (!left) {
      const T factor = x[j * incx];
#pragma omp simd if (kReal)
      for (int64_t i = 0; i < m; ++i) c[i] = times(a[i], factor);
    } else if (incx == 1) {
#pragma omp simd if (kReal)
      // Only factors that lie side by side get the loop marked for vectors; other steps take the
      // plain loop below.
      for (int64_t i = 0; i < m; ++i) c[i] = times(a[i], x[i]);
    } else {
      for (int64_t i = 0; i < m; ++i) c[i] = times(a[i], x[i * incx]);
    }
  }
}

template <class T>
void dgmm_batch(const char* side, Integers m, Integers n, Batched<const T> a, Integers lda,
                Batched<const T> x, Integers incx, Batched<T> c, Integers ldc,
                const Groups& groups) {
  // Side, sizes and steps are looked up once for each group, the arrays for each problem. The
  // inner function captures by value, so the task keeps these numbers after this one has returned.
  share_in_order(groups, DOD_DOMAIN_BLAS, [=](int64_t g) {
    const bool left = side_of(side[g]) == Side::kLeft;
    const int64_t rows = m[g], columns = n[g], ld_a = lda[g], step = incx[g], ld_c = ldc[g];
    // The columns are what is shared, so two threads never have the same column of C to write.
    // Without rows there are no pieces and hence no work.
    return Task{vector_cost<T>(rows * columns), Pieces{rows > 0 ? columns : 0},
                [=](int64_t problem, Slice s) {
                  dgmm(left, rows, s, a[problem], ld_a, x[problem], step, c[problem], ld_c);
                }};
  });
}

}  // namespace
}  // namespace dod

// The first routine takes arrays of pointers and groups with sizes of their own, with integers
// whose width narrow tells. The strided one has a single group, whose matrices and vectors lie at
// fixed distances.
#define EXPORT(p, T)                                                                               \
  void dod_blas_##p##dgmm_batch(const char* side, const void* m, const void* n, const T* const* a, \
                                const void* lda, const T* const* x, const void* incx, T* const* c, \
                                const void* ldc, const void* group_count, const void* group_sizes, \
                                int32_t narrow) {                                                  \
    dod::dgmm_batch<T>(side, {m, narrow}, {n, narrow}, a, {lda, narrow}, x, {incx, narrow}, c,     \
                       {ldc, narrow}, {group_count, group_sizes, narrow});                         \
  }                                                                                                \
  void dod_blas_##p##dgmm_batch_strided(                                                           \
      const char* side, const int64_t* m, const int64_t* n, const T* a, const int64_t* lda,        \
      const int64_t* stridea, const T* x, const int64_t* incx, const int64_t* stridex, T* c,       \
      const int64_t* ldc, const int64_t* stridec, const int64_t* batch_size) {                     \
    dod::dgmm_batch<T>(side, m, n, {a, *stridea}, lda, {x, *stridex}, incx, {c, *stridec}, ldc,    \
                       dod::Groups(batch_size));                                                   \
  }
DOD_FOR_EACH_TYPE(EXPORT)
