// y = alpha op(A) x + beta y for many matrices.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "core/blas/matrix.hpp"
#include "src/blas/batch.hpp"
#include "src/blas/threaded.hpp"

namespace dod {
namespace {

// From this size on, a matrix that is more than a thread's share of the call has a team of its own.
constexpr int64_t kLargeMatrix = 1 << 18;

template <class T, class A, class X, class Y>
void gemv_batch(const char* trans, Integers m, Integers n, const T* alpha, A a, Integers lda, X x,
                Integers incx, const T* beta, Y y, Integers incy, const Groups& groups) {
  const auto elements = [=](int64_t g) { return m[g] > 0 && n[g] > 0 ? m[g] * n[g] : 0; };
  int64_t total = 0;
  for (int64_t g = 0; g < groups.count; ++g) total += groups.sizes[g] * elements(g);
  const int64_t share = total / dod_serv_domain_get_max_threads(DOD_DOMAIN_BLAS);
  const auto is_alone = [=](int64_t g) { return elements(g) > std::max(kLargeMatrix, share); };
  for (int64_t g = 0, first = 0; g < groups.count; first += groups.sizes[g++]) {
    for (int64_t i = first; is_alone(g) && i < first + groups.sizes[g]; ++i) {
      Threaded<T>::gemv(trans[g], m[g], n[g], alpha[g], a[i], lda[g], x[i], incx[g], beta[g], y[i],
                        incy[g]);
    }
  }

  // The groups need not wait for each other.
  share_problems<T>(groups, {0, groups.count}, 0, [=](int64_t g) {
    const Operation op = operation_of(trans[g]);
    const T factor = alpha[g], old = beta[g];
    const bool plain = op == Operation::kPlain;
    const int64_t rows = m[g], columns = n[g], ld = lda[g], step_x = incx[g], step_y = incy[g];
    const int64_t length = plain ? rows : columns, terms = plain ? columns : rows;
    // The elements of A are only read, and once; the kernel has more to prepare.
    const int64_t cost = rows * columns / 4 + 4 * kCall;
    const bool whole = step_y == 0;  // only one thread may write one element
    return Task{terms > 0 && !is_alone(g) ? length : 0, cost, whole, [=](int64_t problem, Slice s) {
                  Kernels<T>::gemv(op, plain ? s.length : rows, plain ? columns : s.length, factor,
                                   a[problem] + s.start * (plain ? 1 : ld), ld, x[problem], step_x,
                                   old, s.of(y[problem], step_y), step_y);
                }};
  });
}

}  // namespace
}  // namespace dod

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
    dod::gemv_batch<T>(trans, m, n, alpha, dod::Strided{a, *stridea}, lda,                      \
                       dod::Strided{x, *stridex}, incx, beta, dod::Strided{y, *stridey}, incy,  \
                       dod::Groups(batch_size));                                                \
  }
DOD_FOR_EACH_TYPE(EXPORT)
