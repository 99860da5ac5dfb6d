// y = alpha x + y and y = x for many vectors.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "src/blas/batch.hpp"

namespace dod {
namespace {

// kernel(group) gives what is done to each problem, or to a slice of it.
template <class T, class Kernel>
void vector_batch(Integers n, Batched<const T> x, Integers incx, Batched<T> y, Integers incy,
                  const Groups& groups, Kernel kernel) {
  // The lambda describes group g: how long its vectors are, how finely one may be cut, and what to
  // do with a slice. Lengths and steps hold for the whole group, while x and y are looked up for
  // each problem.
  share_in_order(groups, DOD_DOMAIN_BLAS, [=](int64_t g) {
    const int64_t length = n[g], step_x = incx[g], step_y = incy[g];
    // With a step of 0 the whole of y is one element. A granule of the full length keeps such a
    // vector in one piece, whereas any other step lets it be cut between any two elements.
    const int64_t granule = step_y ? 1 : length;  // only one thread may write one element
    // kernel(g) is called once, when the task is made, and its result is kept in the task. So a
    // group's alpha is read once and not for each slice.
    return Task{vector_cost<T>(length), Pieces{length, granule},
                [=, run = kernel(g)](int64_t problem, Slice s) {
                  // Both vectors are cut by the same slice, each with its own step, so that
                  // element i of x still meets element i of y. The steps are handed on unchanged,
                  // as a slice has the spacing of the whole vector.
                  run(s.length, s.of(x[problem], step_x), step_x, s.of(y[problem], step_y), step_y);
                }};
  });
}

template <class T>
void axpy_batch(Integers n, const T* alpha, Batched<const T> x, Integers incx, Batched<T> y,
                Integers incy, const Groups& groups) {
  // The outer lambda picks the factor of a group, the inner one works on a slice. The pack stands
  // for x, its step, y and its step, in the order in which vector_batch passes them.
  vector_batch<T>(n, x, incx, y, incy, groups, [=](int64_t g) {
    return [factor = alpha[g]](int64_t length, auto... vectors) {
      // With alpha = 0 neither vector is touched, so a NaN or an infinity in x does not get into
      // y.
      if (factor != T{}) Kernels<T>::axpy(length, factor, vectors...);
    };
  });
}

template <class T>
void copy_batch(Integers n, Batched<const T> x, Integers incx, Batched<T> y, Integers incy,
                const Groups& groups) {
  // Copying has no parameter beside the vectors, so the kernel is the same for all groups and the
  // group number goes unused.
  vector_batch<T>(n, x, incx, y, incy, groups, [](int64_t) {
    return [](int64_t length, auto... vectors) { Kernels<T>::copy(length, vectors...); };
  });
}

}  // namespace
}  // namespace dod

// The first two forms take arrays of pointers and integers behind void pointers, which is why
// narrow goes along with each integer array. The strided forms take one matrix of parameters for
// all problems: problem i finds its vectors from a base pointer and a stride.
#define EXPORT(p, T)                                                                             \
  void dod_blas_##p##axpy_batch(                                                                 \
      const void* n, const T* alpha, const T* const* x, const void* incx, T* const* y,           \
      const void* incy, const void* group_count, const void* group_sizes, int32_t narrow) {      \
    dod::axpy_batch<T>({n, narrow}, alpha, x, {incx, narrow}, y, {incy, narrow},                 \
                       {group_count, group_sizes, narrow});                                      \
  }                                                                                              \
  void dod_blas_##p##copy_batch(const void* n, const T* const* x, const void* incx, T* const* y, \
                                const void* incy, const void* group_count,                       \
                                const void* group_sizes, int32_t narrow) {                       \
    dod::copy_batch<T>({n, narrow}, x, {incx, narrow}, y, {incy, narrow},                        \
                       {group_count, group_sizes, narrow});                                      \
  }                                                                                              \
  void dod_blas_##p##axpy_batch_strided(                                                         \
      const int64_t* n, const T* alpha, const T* x, const int64_t* incx, const int64_t* stridex, \
      T* y, const int64_t* incy, const int64_t* stridey, const int64_t* batch_size) {            \
    dod::axpy_batch<T>(n, alpha, {x, *stridex}, incx, {y, *stridey}, incy,                       \
                       dod::Groups(batch_size));                                                 \
  }                                                                                              \
  void dod_blas_##p##copy_batch_strided(const int64_t* n, const T* x, const int64_t* incx,       \
                                        const int64_t* stridex, T* y, const int64_t* incy,       \
                                        const int64_t* stridey, const int64_t* batch_size) {     \
    dod::copy_batch<T>(n, {x, *stridex}, incx, {y, *stridey}, incy, dod::Groups(batch_size));    \
  }
DOD_FOR_EACH_TYPE(EXPORT)
