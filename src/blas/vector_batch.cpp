// y = alpha x + y and y = x for many vectors.
#include <dod/blas.h>

#include "src/blas/batch.hpp"

namespace dod {
namespace {

// run(group, n, x, incx, y, incy) does one problem. Vectors long enough for a team get one each, in turn;
// the shorter ones of a group share a team.
template <class T, class X, class Y, class Run>
void vector_batch(Integers n, X x, Integers incx, Y y, Integers incy, const Groups& groups, Run run) {
  const auto threads = [=](int64_t group) {
    const bool is_short = n[group] < 2 * kVectorChunk / int64_t(sizeof(T));
    return is_short ? dod_serv_domain_get_max_threads(DOD_DOMAIN_BLAS) : 1;
  };
  run_groups(groups, threads, [=](int64_t group, int64_t problem) {
    const int64_t length = n[group], step_x = incx[group], step_y = incy[group];
    run(group, &length, x[problem], &step_x, y[problem], &step_y);
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                                   \
  static auto p##axpy(const T* alpha) {                                                                \
    return [=](int64_t group, const int64_t* n, auto... vectors) {                                     \
      dod_blas_##p##axpy(n, alpha + group, vectors...);                                                \
    };                                                                                                 \
  }                                                                                                    \
  static void p##copy(int64_t, const int64_t* n, const T* x, const int64_t* incx, T* y,                \
                      const int64_t* incy) {                                                           \
    dod_blas_##p##copy(n, x, incx, y, incy);                                                           \
  }                                                                                                    \
  void dod_blas_##p##axpy_batch(const void* n, const T* alpha, const T* const* x, const void* incx,    \
                                T* const* y, const void* incy, const void* group_count,                \
                                const void* group_sizes, int32_t narrow) {                             \
    dod::vector_batch<T>({n, narrow}, x, {incx, narrow}, y, {incy, narrow},                            \
                         {group_count, group_sizes, narrow}, p##axpy(alpha));                          \
  }                                                                                                    \
  void dod_blas_##p##copy_batch(const void* n, const T* const* x, const void* incx, T* const* y,       \
                                const void* incy, const void* group_count, const void* group_sizes,    \
                                int32_t narrow) {                                                      \
    dod::vector_batch<T>({n, narrow}, x, {incx, narrow}, y, {incy, narrow},                            \
                         {group_count, group_sizes, narrow}, p##copy);                                 \
  }                                                                                                    \
  void dod_blas_##p##axpy_batch_strided(const int64_t* n, const T* alpha, const T* x,                  \
                                        const int64_t* incx, const int64_t* stridex, T* y,             \
                                        const int64_t* incy, const int64_t* stridey,                   \
                                        const int64_t* batch_size) {                                   \
    dod::vector_batch<T>(n, dod::Strided{x, *stridex}, incx, dod::Strided{y, *stridey}, incy,          \
                         dod::Groups(batch_size), p##axpy(alpha));                                     \
  }                                                                                                    \
  void dod_blas_##p##copy_batch_strided(const int64_t* n, const T* x, const int64_t* incx,             \
                                        const int64_t* stridex, T* y, const int64_t* incy,             \
                                        const int64_t* stridey, const int64_t* batch_size) {           \
    dod::vector_batch<T>(n, dod::Strided{x, *stridex}, incx, dod::Strided{y, *stridey}, incy,          \
                         dod::Groups(batch_size), p##copy);                                            \
  }
DOD_FOR_EACH_TYPE(EXPORT)
