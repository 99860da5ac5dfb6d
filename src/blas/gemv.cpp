// y = alpha op(A) x + beta y on all cores: the threads share the elements of y or, where those are
// few, the sum behind each of them.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "core/service/letter.hpp"
#include "core/service/profile.hpp"
#include "src/blas/partials.hpp"
#include "src/blas/reproducibility.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

// From which sizes a product pays to thread.
struct Limits {
  // One thread while (m + extra_rows) n is at most small_product; on older processors while m and n
  // are at most small_order.
  int64_t extra_rows, small_product, small_order;
  // The elements of A that make up for a thread, where op(A) = A and where it is transposed. A
  // share of more than narrow rows or columns must have twice as many.
  int64_t least[2], narrow;
  int64_t least_rows;  // of a thread, counted in whole eights
  // A transposed product of at least tall_rows and at most tall_columns shares its sums.
  int64_t tall_rows, tall_columns;
};
template <class T>
constexpr Limits kLimits = {};
template <>
constexpr Limits kLimits<float>{288, 41699, 127, {1536, 2048}, 31, 16, 20000, 200};
template <>
constexpr Limits kLimits<double>{64, 17599, 63, {1536, 2048}, 63, 8, 10000, 100};
template <>
constexpr Limits kLimits<dod_complex_float>{16, 12999, 255, {1024, 1024}, 63, 8, 10000, 100};
template <>
constexpr Limits kLimits<dod_complex_double>{8, 12999, 63, {512, 512}, 31, 8, 5000, 50};

template <class T>
bool is_small(int64_t m, int64_t n) {
  const Limits& limits = kLimits<T>;
  if (dod_serv_cpu_detect() < kAvx) return m <= limits.small_order && n <= limits.small_order;
  if (std::is_same_v<T, dod_complex_float> && m >= 41 && m <= 69 && n <= 255) return true;
  return (m + limits.extra_rows) * n <= limits.small_product;
}

// Whether the sums are so long that the threads had better share these than the elements of y:
// whole columns of A are read faster than pieces of them.
template <class T>
bool has_long_sums(bool plain, int64_t m, int64_t n, int64_t threads) {
  if (!plain) return m >= kLimits<T>.tall_rows && n <= kLimits<T>.tall_columns;
  if (n >= (std::is_same_v<T, float> ? 128 : 64) * threads) return true;
  if constexpr (std::is_floating_point_v<T>) return false;
  const int64_t rows = dod_serv_cpu_detect() == kAvx512 ? 436 : 340;
  return m <= rows && n > m && n > (sizeof(T) == 8 ? rows - 80 : 4);
}

// Sharing the sums costs a barrier, and as much time as 128 columns for each thread to gather the
// partial results. Around eight rows for each thread do without, if not too long.
template <class T>
bool shares_sums(bool plain, int64_t m, int64_t n, int64_t threads) {
  if (plain && m > 8 * threads && n < 128 * threads) return false;
  const bool eights = std::is_floating_point_v<T> && m >= 41 && m <= 69 && n >= 151 && n <= 999;
  return !eights && has_long_sums<T>(plain, m, n, threads);
}

template <class T>
int threads_for_product(bool plain, int64_t m, int64_t n) {
  if (is_small<T>(m, n) || !processor_threads_level2()) return 1;
  const int64_t threads = dod_serv_domain_get_max_threads(DOD_DOMAIN_BLAS);
  if (threads <= 1 || has_long_sums<T>(plain, m, n, threads)) return threads;

  const Limits& limits = kLimits<T>;
  const int64_t length = plain ? m : n, terms = plain ? n : m, share = length / threads;
  if (threads <= 12) {
    int64_t width = plain ? share / 8 * 8 : share;
    if (plain && width < limits.least_rows) width = 0;
    return width * terms >= limits.least[!plain] * (width > limits.narrow ? 2 : 1) ? threads : 1;
  }
  if (share * terms >= 2 * limits.least[1]) return threads;
  if (length < threads || dod_serv_get_dynamic() != 1) return 1;
  return std::clamp<int64_t>(m * n / (2 * limits.least[0]), 1, threads);
}

// The rows of one thread, in whole cache lines of y so that no line has two writers.
template <class T>
Slice rows_of(int64_t m, const T* y, int64_t incy, Member member) {
  constexpr int64_t kLine = 64 / sizeof(T);
  // Where results must not depend on an address, the lines are counted from the first row.
  const bool aligned = incy == 1 && dod_serv_cbwr_get(1) == kBranchOff;
  const int64_t before = aligned ? reinterpret_cast<uintptr_t>(y) / sizeof(T) % kLine : 0;
  const Range lines = balanced_range(m + before, member.index, member.size, kLine);
  const int64_t start = std::max<int64_t>(lines.start - before, 0);
  return {start, lines.end() - before - start, m};
}

Slice share_of(int64_t n, Member member) {
  const Range share = balanced_range(n, member.index, member.size);
  return {share.start, share.length, n};
}

template <class T>
void gemv(char trans, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x,
          int64_t incx, T beta, T* y, int64_t incy) {
  if (m <= 0 || n <= 0) return;
  const bool plain = is_letter(trans, 'N');
  const Slice all_rows{0, m, m}, all_columns{0, n, n};
  const auto multiply = [=](Slice rows, Slice columns, const T* x, T beta, T* y, int64_t incy) {
    Kernels<T>::gemv(trans, rows.length, columns.length, alpha, a + rows.start + columns.start * lda, lda,
               x, incx, beta, y, incy);
  };
  // With a zero increment all threads would meet in one element.
  const int threads = incy ? threads_for_product<T>(plain, m, n) : 1;
  if (threads <= 1) return multiply(all_rows, all_columns, x, beta, y, incy);

  if (shares_sums<T>(plain, m, n, threads)) {
    const PartialVectors<T> partials(threads, plain ? m : n);
    if (!partials.get()) return multiply(all_rows, all_columns, x, beta, y, incy);
    return run_team(threads, [&](Member member) {
      const Slice terms = share_of(plain ? n : m, member);
      multiply(plain ? all_rows : terms, plain ? terms : all_columns, terms.of(x, incx), 1,
               partials.start(member.index), 1);
      partials.add_to(beta, y, incy, member.size, !plain, member);
    });
  }
  run_team(threads, [&](Member member) {
    const Slice elements = plain ? rows_of(m, y, incy, member) : share_of(n, member);
    multiply(plain ? elements : all_rows, plain ? all_columns : elements, x, beta,
             elements.of(y, incy), incy);
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                             \
  void dod_blas_##p##gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, \
                          const T* a, const int64_t* lda, const T* x, const int64_t* incx,       \
                          const T* beta, T* y, const int64_t* incy) {                            \
    dod::gemv(*trans, *m, *n, *alpha, a, *lda, x, *incx, *beta, y, *incy);                       \
  }
DOD_FOR_EACH_TYPE(EXPORT)
