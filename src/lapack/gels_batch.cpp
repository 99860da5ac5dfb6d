// Least squares for many matrices of one shape.
#include <dod/lapack_batch.h>

#include "core/lapack/kernels.hpp"
#include "src/lapack/batch.hpp"
#include "src/lapack/work_space.hpp"

namespace dod {
namespace {

// Solves count least squares problems of one shape with the sequential gels kernel, spread over a
// team of threads. The exported functions read the caller's integers in either width and call
// this. Arguments are checked first, then a single query to the kernel tells both whether it
// accepts the shape and how much work it needs. Only then is memory taken, and each thread gets a
// range of problems and a stretch of work of its own. Each problem solved reports in its own entry
// of info.
template <class T, class Int>
void gels(const RoutineName& name, char trans, int64_t m, int64_t n, int64_t nrhs, T* a,
          int64_t lda, int64_t stride_a, T* b, int64_t ldb, int64_t stride_b, int64_t count,
          Int* info) {
  const bool valid = check_batch(name, 11, count, info,
                                 {{1, is_one_of("NTC", trans)},
                                  {2, m >= 0},
                                  {3, n >= 0},
                                  {4, nrhs >= 0},
                                  {6, lda >= least_ld(m)},
                                  {7, stride_a >= least_stride(lda, n)},
                                  {9, ldb >= least_ld(n)},
                                  {10, stride_b >= least_stride(ldb, nrhs)}});
  if (!valid || m == 0 || n == 0 || count == 0) return;
  const auto solve = [=](int64_t i, T* work, int64_t lwork) {
    return Lapack<T>::gels(trans, m, n, nrhs, a + i * stride_a, lda, b + i * stride_b, ldb, work,
                           lwork);
  };
  // The kernel's own tests concern the shape: it refuses all problems or none.
  T length;
  // With a length of -1 LAPACK tests the arguments and writes the work size to length without
  // touching a or b, so problem 0 can speak for all.
  const int64_t refused = solve(0, &length, -1);
  if (refused) return void(std::fill_n(info, count, Int(refused)));

  const int64_t lwork = told_work_size(length);
  const double multiplications = double(m) * double(n) * double(std::min(m, n) + 2 * nrhs);
  // A problem is never split, so threads beyond count would idle. The product is taken in double,
  // where a large count can't overflow.
  const int threads = int(std::min<int64_t>(
      count, threads_for({.multiplications = multiplications * kParts<T> * double(count)})));
  const Buffer<T> work = allocate<T>(threads * lwork);
  if (!work) {
    check_arguments(name, {{1000, false}});
    return void(std::fill_n(info, count, Int(1000)));
  }
  run_team(threads, [&](Member me) {
    const Range mine = me.share(count);
    // A problem that fails leaves its code in info[i] and doesn't stop those after it.
    for (int64_t i = mine.start; i < mine.end(); ++i) {
      info[i] = Int(solve(i, work.get() + me.index * lwork, lwork));
    }
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                             \
  void dod_lapack_##p##gels_batch_strided(                                                       \
      const char* trans, const void* m, const void* n, const void* nrhs, T* a, const void* lda,  \
      const void* stride_a, T* b, const void* ldb, const void* stride_b, const void* batch_size, \
      void* info, int32_t ints_are_32) {                                                         \
    dod::with_width(ints_are_32, [=](auto as) {                                                  \
      dod::gels(dod::RoutineName::as_written(#p "gels_batch_strided"), *trans, as.value(m),      \
                as.value(n), as.value(nrhs), a, as.value(lda), as.value(stride_a), b,            \
                as.value(ldb), as.value(stride_b), as.value(batch_size), as.array(info));        \
    });                                                                                          \
  }
DOD_FOR_EACH_TYPE(EXPORT)
