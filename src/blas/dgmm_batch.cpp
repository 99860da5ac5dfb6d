// Scales the rows or the columns of many matrices.
#include <dod/blas.h>

#include "core/blas/level3.hpp"
#include "core/service/arithmetic.hpp"
#include "src/blas/batch.hpp"

namespace dod {
namespace {

// C = diag(x) A or A diag(x).
template <class T>
void dgmm(bool left, int64_t m, int64_t n, const T* a, int64_t lda, const T* x, int64_t incx, T* c,
          int64_t ldc) {
  if (m <= 0 || n <= 0) return;
  if (incx < 0) x -= ((left ? m : n) - 1) * incx;  // a backward vector begins at its far end
  for (int64_t j = 0; j < n; ++j, a += lda, c += ldc) {
    if (left) {
      for (int64_t i = 0; i < m; ++i) c[i] = times(a[i], x[i * incx]);
    } else {
      const T factor = x[j * incx];
      for (int64_t i = 0; i < m; ++i) c[i] = times(a[i], factor);
    }
  }
}

template <class A, class X, class C>
void dgmm_batch(const char* side, Integers m, Integers n, A a, Integers lda, X x, Integers incx, C c,
                Integers ldc, const Groups& groups) {
  const auto threads = [](int64_t) { return dod_serv_domain_get_max_threads(DOD_DOMAIN_BLAS); };
  run_groups(groups, threads, [=](int64_t g, int64_t problem) {
    dgmm(is_letter(side[g], 'L'), m[g], n[g], a[problem], lda[g], x[problem], incx[g], c[problem],
         ldc[g]);
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                                  \
  void dod_blas_##p##dgmm_batch(const char* side, const void* m, const void* n, const T* const* a,    \
                                const void* lda, const T* const* x, const void* incx, T* const* c,    \
                                const void* ldc, const void* group_count, const void* group_sizes,    \
                                int32_t narrow) {                                                     \
    dod::dgmm_batch(side, {m, narrow}, {n, narrow}, a, {lda, narrow}, x, {incx, narrow}, c,           \
                    {ldc, narrow}, {group_count, group_sizes, narrow});                               \
  }                                                                                                   \
  void dod_blas_##p##dgmm_batch_strided(                                                              \
      const char* side, const int64_t* m, const int64_t* n, const T* a, const int64_t* lda,           \
      const int64_t* stridea, const T* x, const int64_t* incx, const int64_t* stridex, T* c,          \
      const int64_t* ldc, const int64_t* stridec, const int64_t* batch_size) {                        \
    dod::dgmm_batch(side, m, n, dod::Strided{a, *stridea}, lda, dod::Strided{x, *stridex}, incx,      \
                    dod::Strided{c, *stridec}, ldc, dod::Groups(batch_size));                         \
  }
DOD_FOR_EACH_TYPE(EXPORT)
