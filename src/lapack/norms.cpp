// Norms of general, symmetric and Hermitian matrices: the threads take the norms of parts.
#include <dod/lapack.h>

#include <cmath>

#include "core/lapack/kernels.hpp"
#include "core/lapack/part.hpp"
#include "core/service/buffer.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/columns.hpp"

namespace dod {
namespace {

enum class Norm { kMax, kOne, kInfinity, kFrobenius, kUnknown };  // the kernels give 0 for the last

Norm norm_of(char letter) {
  return is_one_of("M", letter)                    ? Norm::kMax
         : is_one_of("O", letter) || letter == '1' ? Norm::kOne
         : is_one_of("I", letter)                  ? Norm::kInfinity
         : is_one_of("FE", letter)                 ? Norm::kFrobenius
                                                   : Norm::kUnknown;
}

// The norm of a matrix from those of two parts; a NaN in either stays.
template <class R>
R combine(Norm norm, R a, R b) {
  if (a != a || b != b) return a + b;
  return norm == Norm::kFrobenius ? std::hypot(a, b) : std::max(a, b);
}

// part(member) is each member's part of the norm; parts has room for all.
template <class R, class Part>
R norm_by_team(Norm norm, int threads, R* parts, Part part) {
  std::fill_n(parts, threads, R(0));
  run_team(threads, [&](Member me) { parts[me.index] = part(me); });
  R total = 0;
  for (int i = 0; i < threads; ++i) total = combine(norm, total, parts[i]);
  return total;
}

template <class T, class R>
R lange(char letter, int64_t m, int64_t n, const T* a, int64_t lda, R* work) {
  if (std::min(m, n) == 0) return 0;
  const int threads = threads_for({.bytes = double(m) * n * sizeof(T)});
  const Norm norm = norm_of(letter);
  const bool by_rows = norm == Norm::kInfinity || (norm != Norm::kOne && m > n);
  const Buffer<R> parts = threads > 1 ? allocate<R>(threads) : nullptr;
  if (!parts) return Lapack<T>::lange(letter, m, n, a, lda, work);
  return norm_by_team(norm, threads, parts.get(), [=](Member me) {
    if (by_rows) {
      const Range rows = me.share(m, 16);
      return Lapack<T>::lange(letter, rows.length, n, a + rows.start, lda, work + rows.start);
    }
    const Range columns = me.share(n);
    return Lapack<T>::lange(letter, m, columns.length, a + columns.start * lda, lda, work);
  });
}

// In what follows norm_kernel is lansy or lanhe.

// Sums of whole rows of the matrix, some at a time: of their square on the diagonal, of the rest of
// the columns that bear their numbers, and of the rectangle beside the square.
template <class Kernel, class T, class R>
void row_sums(Kernel norm_kernel, char uplo, int64_t n, const T* a, int64_t lda, Range rows,
              R* work) {
  constexpr int64_t kRows = 256;
  const bool upper = part_of(uplo) == Part::kUpper;
  R memory[kRows], *const sums = memory;
  for (int64_t first = rows.start; first < rows.end(); first += kRows) {
    const int64_t end = std::min(rows.end(), first + kRows), count = end - first;
    norm_kernel('I', uplo, count, a + first * (lda + 1), lda, work + first);
    const T* const column = a + first * lda + (upper ? 0 : end);
    for (int64_t i = 0; i < count; ++i) {
      work[first + i] +=
          Lapack<T>::lange('O', upper ? first : n - end, 1, column + i * lda, lda, sums);
    }
    Lapack<T>::lange('I', count, upper ? n - end : first, a + first + (upper ? end * lda : 0), lda,
                     sums);
    for (int64_t i = 0; i < count; ++i) work[first + i] += sums[i];
  }
}

// The largest entry or the Frobenius norm of some columns: of their square on the diagonal and of
// the rectangle beside it, which the whole matrix holds twice.
template <class Kernel, class T, class R>
R norm_of_columns(Kernel norm_kernel, Norm norm, char letter, char uplo, int64_t n, const T* a,
                  int64_t lda, Range columns, R* work) {
  const bool upper = part_of(uplo) == Part::kUpper;
  const int64_t row = upper ? 0 : columns.end(), rows = upper ? columns.start : n - columns.end();
  const T* const corner = a + columns.start * lda;
  const R square = norm_kernel(letter, uplo, columns.length, corner + columns.start, lda, work);
  const R rectangle = Lapack<T>::lange(letter, rows, columns.length, corner + row, lda, work);
  return combine(norm, square, norm == Norm::kFrobenius ? R(M_SQRT2) * rectangle : rectangle);
}

template <class Kernel, class T, class R>
R norm_of_triangle(Kernel norm_kernel, char letter, char uplo, int64_t n, const T* a, int64_t lda,
                   R* work) {
  if (n == 0) return 0;
  const int threads = threads_for({.bytes = double(n) * n / 2 * sizeof(T)});
  const Norm norm = norm_of(letter);
  const Buffer<R> parts = threads > 1 ? allocate<R>(threads) : nullptr;
  if (!parts) return norm_kernel(letter, uplo, n, a, lda, work);
  return norm_by_team(norm, threads, parts.get(), [=](Member me) {
    R mine = 0;
    mirrored_halves(n, me, [&](Range columns) {
      if (norm != Norm::kOne && norm != Norm::kInfinity) {
        mine = combine(norm, mine,
                       norm_of_columns(norm_kernel, norm, letter, uplo, n, a, lda, columns, work));
        return;
      }
      row_sums(norm_kernel, uplo, n, a, lda, columns, work);
      for (int64_t i = columns.start; i < columns.end(); ++i) mine = combine(norm, mine, work[i]);
    });
    return mine;
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T, R)                                                                     \
  R dod_lapack_##p##lange(const char* norm, const int64_t* m, const int64_t* n, const T* a, \
                          const int64_t* lda, R* work) {                                    \
    return dod::lange(*norm, *m, *n, a, *lda, work);                                        \
  }                                                                                         \
  R dod_lapack_##p##lansy(const char* norm, const char* uplo, const int64_t* n, const T* a, \
                          const int64_t* lda, R* work) {                                    \
    return dod::norm_of_triangle(dod::Lapack<T>::lansy, *norm, *uplo, *n, a, *lda, work);   \
  }
DOD_FOR_EACH_TYPE_AND_REAL(EXPORT)
#undef EXPORT

#define EXPORT(p, T, R)                                                                     \
  R dod_lapack_##p##lanhe(const char* norm, const char* uplo, const int64_t* n, const T* a, \
                          const int64_t* lda, R* work) {                                    \
    return dod::norm_of_triangle(dod::Lapack<T>::lanhe, *norm, *uplo, *n, a, *lda, work);   \
  }
DOD_FOR_EACH_COMPLEX_AND_REAL(EXPORT)
