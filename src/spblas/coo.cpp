// Products and solves with sparse matrices stored entry by entry.
#include "core/spblas/coo.hpp"

#include <dod/spblas.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <utility>

#include "core/spblas/terms.hpp"
#include "src/spblas/by_rows.hpp"
#include "src/spblas/csr_solve.hpp"
#include "src/spblas/descriptor.hpp"
#include "src/spblas/partial_sums.hpp"

namespace dod {
namespace {

// The caller's matrix, and op(A) as a variant that does not transpose: where it would, the index
// arrays are exchanged instead.
template <class T, class I>
struct Oriented {
  Coo<T, I> a;
  Resolved given;

  Oriented(const Description& description, const Coo<T, I>& stored)
      : a(stored), given(resolve<T>(description)) {
    if (gathers(given.variant)) return;
    given = resolve<T>(description, Storage::kColumns);
    std::swap(a.rows, a.columns);
    std::swap(a.rowind, a.colind);
  }
};

// Whether entries near each other seldom have neighbouring rows.
template <class T, class I>
bool is_scattered(const Coo<T, I>& a) {
  const I positions[] = {0, I(a.entries)};
  return is_scattered(Csr<T, I>{1, a.rows, a.val, a.rowind, positions, positions + 1, a.base, 0});
}

// C = alpha op(A) B + beta C with n columns. A vector is a matrix of one column with leading
// dimension 1.
template <class T, class I>
void multiply_coo(const Description& given, const Coo<T, I>& stored, int64_t n, T alpha, const T* b,
                  int64_t ldb, T beta, T* c, int64_t ldc) {
  const Oriented<T, I> op(given, stored);
  const Coo<T, I>& a = op.a;
  const Variant& variant = op.given.variant;
  if (op.given.negative) alpha = -alpha;
  const bool plain = given.operation == Operation::kPlain;
  const bool by_rows = given.zero_based && (ldb != 1 || ldc != 1);
  const int64_t rows = plain ? stored.rows : stored.columns;
  const int64_t inner = plain ? stored.columns : stored.rows;
  const Dense<T> result{c, ldc, by_rows, rows, n};
  const int64_t ones = variant.diagonal == 'u' ? a.diagonal_rows() : 0;
  scatter_product({a.entries, n > 1 && is_scattered(a)}, Dense<const T>{b, ldb, by_rows, inner, n},
                  beta, result,
                  [&](Worker worker, const Dense<const T>& b, const Dense<T>& sum, Range& reach) {
                    core::coo_scatter(a, variant, worker.share(a.entries), alpha, b, sum, reach);
                    const Range diagonal = worker.share(ones);
                    reach = extended(reach, diagonal, sum);
                    add_rows(alpha, b, diagonal, sum);
                  });
}

// Finds where each row begins, for a matrix whose entries are in the order of their rows; false if
// they aren't.
template <class T, class I>
bool find_rows(const Coo<T, I>& a, I* starts) {
  std::atomic<bool> sorted = true;
  run_team(threads_for_entries(double(a.entries)), [&](Member me) {
    const Range mine = me.share(a.entries);
    const int64_t before = std::min<int64_t>(mine.start, 1);  // of another member
    if (!std::is_sorted(a.rowind + mine.start - before, a.rowind + mine.end())) sorted = false;
    me.meet();
    const Range rows = me.share(a.rows + 1);
    if (!sorted || rows.length == 0) return;
    const auto first_of = [&](int64_t row) {
      return std::partition_point(a.rowind, a.rowind + a.entries,
                                  [&](I index) { return index - a.base < row; }) -
             a.rowind;
    };
    // The last entry of each row tells where the next one begins. To look for it would cost a wrong
    // guess of the processor in most rows.
    const int64_t first = first_of(rows.start), end = first_of(rows.end() - 1);
    std::fill_n(starts + rows.start, rows.length, I(first));
    for (int64_t entry = first; entry < end; ++entry) starts[a.row(entry) + 1] = I(entry + 1);
    for (int64_t row = rows.start + 1; row < rows.end(); ++row) {
      starts[row] = std::max(starts[row], starts[row - 1]);  // for rows without entries
    }
  });
  return sorted;
}

// Calls put(row, column, value) for the entries in a worker's share that count in a variant.
template <class T, class I>
auto counted_entries(const Variant& variant, const Coo<T, I>& matrix) {
  return [matrix, terms = Terms(variant, matrix.diagonal_rows())](Worker worker, const auto& put) {
    const Coo<T, I> a = matrix;  // copies of its own, which no store can change
    const Terms counted = terms;
    const Range mine = worker.share(a.entries);
    for (int64_t entry = mine.start; entry < mine.end(); ++entry) {
      const int64_t row = a.row(entry), column = a.column(entry);
      if (within(counted.columns(row), column)) put(row, column, a.val[entry]);
    }
  };
}

// C = alpha op(A)^-1 B with n columns.
template <class T, class I>
void solve_coo(const Description& given, const Coo<T, I>& stored, int64_t n, T alpha, const T* b,
               int64_t ldb, T* c, int64_t ldc) {
  const Oriented<T, I> op(given, stored);
  const Coo<T, I>& a = op.a;
  const Variant& variant = op.given.variant;
  const bool by_rows = given.zero_based && (ldb != 1 || ldc != 1);
  const Dense<const T> right{b, ldb, by_rows, a.rows, n};
  const Dense<T> result{c, ldc, by_rows, a.rows, n};
  if (a.rows <= 0 || n <= 0) return;
  if (alpha == T{} || (variant.type == 'd' && variant.diagonal == 'u')) {
    // The matrix is not needed, and the caller need not have it.
    return solve<T, I>({'n', 'd', '_', 'u'}, {}, alpha, right, result);
  }
  for (const Storage storage : {Storage::kRows, Storage::kColumns}) {
    Coo<T, I> lines = stored;
    if (storage == Storage::kColumns) std::swap(lines.rowind, lines.colind);
    const Panels<I> starts(counter_memory, lines.rows + 1);
    if (starts.get() && find_rows(lines, starts.get())) {
      return solve<T, I>(resolve<T>(given, storage).variant,
                         {lines.rows, lines.columns, lines.val, lines.colind, starts.get(),
                          starts.get() + 1, lines.base, 0},
                         alpha, right, result);
    }
  }
  // Finding an entry's place takes a few times as long as multiplying it. Those that don't count
  // are left out on all threads: the one that solves could not foresee them in a shuffled row.
  const Terms terms(variant, a.diagonal_rows());
  const int threads = threads_for_entries(4 * double(a.entries) + double(a.rows));
  const ByRows<T, I> ordered(a.rows, a.columns, a.entries, threads, counted_entries(variant, a));
  if (!ordered.made()) {
    return result.for_runs({0, a.rows}, [&](int64_t row, int64_t column, int64_t length) {
      std::fill_n(&result(row, column), length, T(NAN));
    });
  }
  solve<T, I>(variant, ordered.matrix(), alpha, right, result);
}

// The caller's arguments as a value. Sizes below 0 count as 0.
template <class T, class I>
Coo<T, I> matrix(const Description& given, int64_t rows, int64_t columns, const T* val,
                 const I* rowind, const I* colind, int64_t entries) {
  const auto size = [](int64_t given) { return std::max<int64_t>(given, 0); };
  return {size(rows), size(columns), size(entries), val, rowind, colind, given.zero_based ? 0 : 1};
}

}  // namespace
}  // namespace dod

#define EXPORT(w, I, p, T)                                                                         \
  void dod_spblas_##w##dod_##p##coomv(const char* transa, const I* m, const I* k, const T* alpha,  \
                                      const char* matdescra, const T* val, const I* rowind,        \
                                      const I* colind, const I* nnz, const T* x, const T* beta,    \
                                      T* y) {                                                      \
    /* With an unknown type the matrix is 0: a general one without entries. */                     \
    const auto known = dod::describe(*transa, matdescra, dod::kProduct);                           \
    const auto given = known ? *known : *dod::describe(*transa, "GUUF", dod::kProduct);            \
    dod::multiply_coo(given, dod::matrix(given, *m, *k, val, rowind, colind, known ? *nnz : 0), 1, \
                      *alpha, x, 1, *beta, y, 1);                                                  \
  }                                                                                                \
  void dod_spblas_##w##dod_##p##coomm(const char* transa, const I* m, const I* n, const I* k,      \
                                      const T* alpha, const char* matdescra, const T* val,         \
                                      const I* rowind, const I* colind, const I* nnz, const T* b,  \
                                      const I* ldb, const T* beta, T* c, const I* ldc) {           \
    const auto given = dod::describe(*transa, matdescra, dod::kProduct);                           \
    if (!given) return;                                                                            \
    dod::multiply_coo(*given, dod::matrix(*given, *m, *k, val, rowind, colind, *nnz), *n, *alpha,  \
                      b, *ldb, *beta, c, *ldc);                                                    \
  }                                                                                                \
  void dod_spblas_##w##dod_##p##coosv(const char* transa, const I* m, const T* alpha,              \
                                      const char* matdescra, const T* val, const I* rowind,        \
                                      const I* colind, const I* nnz, const T* x, T* y) {           \
    const auto given = dod::describe(*transa, matdescra, dod::kSolve);                             \
    dod::solve_coo(*given, dod::matrix(*given, *m, *m, val, rowind, colind, *nnz), 1, *alpha, x,   \
                   1, y, 1);                                                                       \
  }                                                                                                \
  void dod_spblas_##w##dod_##p##coosm(const char* transa, const I* m, const I* n, const T* alpha,  \
                                      const char* matdescra, const T* val, const I* rowind,        \
                                      const I* colind, const I* nnz, const T* b, const I* ldb,     \
                                      T* c, const I* ldc) {                                        \
    const auto given = dod::describe(*transa, matdescra, dod::kSolve);                             \
    dod::solve_coo(*given, dod::matrix(*given, *m, *m, val, rowind, colind, *nnz), *n, *alpha, b,  \
                   *ldb, c, *ldc);                                                                 \
  }
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT)

#define EXPORT_SQUARE(w, I, p, T, name, base)                                                      \
  void dod_spblas_##w##dod_##name##p##coogemv(const char* transa, const I* m, const T* val,        \
                                              const I* rowind, const I* colind, const I* nnz,      \
                                              const T* x, T* y) {                                  \
    const T one = 1, zero = 0;                                                                     \
    const char matdescra[] = {'G', 'U', 'N', base};                                                \
    dod_spblas_##w##dod_##p##coomv(transa, m, m, &one, matdescra, val, rowind, colind, nnz, x,     \
                                   &zero, y);                                                      \
  }                                                                                                \
  void dod_spblas_##w##dod_##name##p##coosymv(const char* uplo, const I* m, const T* val,          \
                                              const I* rowind, const I* colind, const I* nnz,      \
                                              const T* x, T* y) {                                  \
    const T one = 1, zero = 0;                                                                     \
    const char matdescra[] = {'S', *uplo, 'N', base};                                              \
    dod_spblas_##w##dod_##p##coomv("N", m, m, &one, matdescra, val, rowind, colind, nnz, x, &zero, \
                                   y);                                                             \
  }                                                                                                \
  void dod_spblas_##w##dod_##name##p##cootrsv(                                                     \
      const char* uplo, const char* transa, const char* diag, const I* m, const T* val,            \
      const I* rowind, const I* colind, const I* nnz, const T* x, T* y) {                          \
    const T one = 1;                                                                               \
    const char matdescra[] = {'T', *uplo, *diag, base};                                            \
    dod_spblas_##w##dod_##p##coosv(transa, m, &one, matdescra, val, rowind, colind, nnz, x, y);    \
  }
#define EXPORT_BASES(w, I, p, T)   \
  EXPORT_SQUARE(w, I, p, T, , 'F') \
  EXPORT_SQUARE(w, I, p, T, cspblas_, 'C')
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT_BASES)
