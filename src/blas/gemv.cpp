// y = alpha op(A) x + beta y on all cores: the threads share the elements of y or, where those are
// few, the sum behind each of them.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "core/blas/matrix.hpp"
#include "core/service/profile.hpp"
#include "src/blas/partials.hpp"
#include "src/blas/reproducibility.hpp"
#include "src/blas/tiny.hpp"

namespace dod {
namespace {

// Whether the threads had better share the sums than the elements of y: whole columns of A are read
// faster than pieces of them.
template <class T>
bool shares_sums(bool plain, int64_t m, int64_t n, int64_t threads) {
  // Beside a meeting, it costs each thread as much time as 128 columns to gather the partial
  // results. Around eight rows for each thread do without, if not too long.
  if (plain) return n >= 128 * threads || (m <= 8 * threads && n >= 64 * threads);
  constexpr int64_t kTall = 80000 / sizeof(T), kFew = 800 / sizeof(T);
  return n < threads || (m >= kTall && n <= kFew);
}

// The rows of one thread, in whole cache lines of y so that no line has two writers.
template <class T>
Slice rows_of(int64_t m, const T* y, int64_t incy, Member me) {
  constexpr int64_t kLine = 64 / sizeof(T);
  // Where results must not depend on an address, the lines are counted from the first row.
  const bool aligned = incy == 1 && dod_serv_cbwr_get(1) == kBranchOff;
  const int64_t before = aligned ? reinterpret_cast<uintptr_t>(y) / sizeof(T) % kLine : 0;
  const Range lines = me.share(m + before, kLine);
  const int64_t start = std::max<int64_t>(lines.start - before, 0);
  return {start, lines.end() - before - start, m};
}

Slice share_of(int64_t n, Member me) {
  const Range share = me.share(n);
  return {share.start, share.length, n};
}

template <class T>
[[gnu::noinline]] void gemv(Operation operation, T alpha, Matrix<const T> a, const T* x,
                            int64_t incx, T beta, T* y, int64_t incy) {
  if (a.empty()) return;
  const int64_t m = a.rows, n = a.columns;
  const bool plain = operation == Operation::kPlain;
  const auto multiply = [=](const Matrix<const T>& part, const T* x, int64_t incx, T beta, T* y,
                            int64_t incy) {
    Kernels<T>::gemv(operation, part.rows, part.columns, alpha, part.data, part.ld, x, incx, beta,
                     y, incy);
  };
  constexpr int64_t kResult = 8;  // elements of A that cost as much as one of y
  // With a zero increment all threads would meet in one element.
  const int64_t elements = m * n + kResult * (plain ? m : n);
  const int threads = incy ? threads_for<T>(elements, kRead) : 1;
  if (threads <= 1 || !processor_threads_level2()) return multiply(a, x, incx, beta, y, incy);

  if (shares_sums<T>(plain, m, n, threads)) {
    const PartialVectors<T> partials(threads, plain ? m : n);
    if (!partials.get()) return multiply(a, x, incx, beta, y, incy);
    return run_team(threads, [&](Member me) {
      const Slice terms = share_of(plain ? n : m, me);
      multiply(plain ? a.columns_of(terms) : a.rows_of(terms), terms.of(x, incx), incx, 1,
               partials.start(me.index), 1);
      partials.add_to(beta, y, incy, me.size, !plain, me);
    });
  }
  run_team(threads, [&](Member me) {
    const Slice elements = plain ? rows_of(m, y, incy, me) : share_of(n, me);
    multiply(plain ? a.rows_of(elements) : a.columns_of(elements), x, incx, beta,
             elements.of(y, incy), incy);
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                             \
  void dod_blas_##p##gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, \
                          const T* a, const int64_t* lda, const T* x, const int64_t* incx,       \
                          const T* beta, T* y, const int64_t* incy) {                            \
    if (dod::is_tiny_beside_vectors(*m, *n)) {                                                   \
      return dod_blas_x##p##gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);            \
    }                                                                                            \
    dod::gemv(dod::operation_of(*trans), *alpha, {a, *m, *n, *lda}, x, *incx, *beta, y, *incy);  \
  }
DOD_FOR_EACH_TYPE(EXPORT)
