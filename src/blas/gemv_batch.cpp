// y = alpha op(A) x + beta y for many matrices.
#include <dod/blas.h>

#include "src/blas/batch.hpp"

namespace dod {
namespace {

template <class T, class Gemv, class A, class X, class Y>
void gemv_batch(Gemv gemv, const char* trans, Integers m, Integers n, const T* alpha, A a, Integers lda,
                X x, Integers incx, const T* beta, Y y, Integers incy, const Groups& groups) {
  const auto run = [=](int64_t g, int64_t problem) {
    const int64_t rows = m[g], columns = n[g], ld = lda[g], step_x = incx[g], step_y = incy[g];
    gemv(trans + g, &rows, &columns, alpha + g, a[problem], &ld, x[problem], &step_x, beta + g,
         y[problem], &step_y);
  };
  const int threads = dod_serv_domain_get_max_threads(DOD_DOMAIN_BLAS);
  // Neighbours of one group often share cache lines, so each thread gets a run of them. Over several groups
  // the costs differ, and dealing evens them out.
  if (groups.count == 1) {
    run_groups(groups, [=](int64_t) { return threads; }, run);
  } else {
    run_together(groups, threads, run);
  }
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                                  \
  void dod_blas_##p##gemv_batch(const char* trans, const void* m, const void* n, const T* alpha,      \
                                const T* const* a, const void* lda, const T* const* x,                \
                                const void* incx, const T* beta, T* const* y, const void* incy,       \
                                const void* group_count, const void* group_sizes, int32_t narrow) {   \
    dod::gemv_batch(dod_blas_##p##gemv, trans, {m, narrow}, {n, narrow}, alpha, a, {lda, narrow}, x,  \
                    {incx, narrow}, beta, y, {incy, narrow}, {group_count, group_sizes, narrow});     \
  }                                                                                                   \
  void dod_blas_##p##gemv_batch_strided(                                                              \
      const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const T* a,              \
      const int64_t* lda, const int64_t* stridea, const T* x, const int64_t* incx,                    \
      const int64_t* stridex, const T* beta, T* y, const int64_t* incy, const int64_t* stridey,       \
      const int64_t* batch_size) {                                                                    \
    dod::gemv_batch(dod_blas_##p##gemv, trans, m, n, alpha, dod::Strided{a, *stridea}, lda,           \
                    dod::Strided{x, *stridex}, incx, beta, dod::Strided{y, *stridey}, incy,           \
                    dod::Groups(batch_size));                                                         \
  }
DOD_FOR_EACH_TYPE(EXPORT)
