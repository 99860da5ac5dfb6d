// Products and solves with sparse matrices stored entry by entry.
#include "src/spblas/coo.hpp"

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

// The variant for the transpose of a general, triangular or diagonal matrix.
Variant turned(Variant v) {
  // A diagonal entry keeps its place when rows and columns are exchanged, so a diagonal variant
  // comes back as it is, with its transposed flag unchanged too.
  if (v.structure == Structure::kDiagonal) return v;
  v.transposed = !v.transposed;
  // The stored part changes sides with the exchange: entry (3, 1) of a lower triangle becomes (1,
  // 3), which lies in the upper one.
  if (v.structure == Structure::kTriangular) {
    v.part = v.part == Part::kLower ? Part::kUpper : Part::kLower;
  }
  return v;
}

// The transpose without moving an entry: only the sizes and the two index pointers change places.
// The result refers to the caller's arrays like the original, so it costs next to nothing and must
// not outlive them.
template <class T, class I>
Coo<T, I> turned(Coo<T, I> a) {
  std::swap(a.rows, a.columns);
  std::swap(a.rowind, a.colind);
  return a;
}

// Whether entries near each other seldom have neighbouring rows.
template <class T, class I>
bool is_scattered(const Coo<T, I>& a) {
  // The list of entries poses as a matrix of a single row, with the row indices in the place of
  // column indices, so that the test for CSR matrices answers the question. The two positions
  // count from 0, hence the last 0 below, while the indices still count from the base of the
  // matrix.
  const I positions[] = {0, I(a.entries)};
  return is_scattered(Csr<T, I>{1, a.rows, a.val, a.rowind, positions, positions + 1, a.base, 0});
}

// Finds where each row begins, for a matrix whose entries are in the order of their rows; false if
// they aren't.
template <class T, class I>
bool find_rows(const Coo<T, I>& a, I* starts) {
  // Several members may clear this at once, so it is atomic. It only ever goes from true to false,
  // so the order of their stores doesn't matter.
  std::atomic<bool> sorted = true;
  run_team(threads_for_entries(double(a.entries)), [&](Member me) {
    const Range mine = me.share(a.entries);
    // Each share but the first also looks at the entry before it, or a step down between two
    // shares would go unseen. With shares 0 to 4 and 5 to 9, the second member checks 4 to 9.
    const int64_t before = std::min<int64_t>(mine.start, 1);  // of another member
    if (!std::is_sorted(a.rowind + mine.start - before, a.rowind + mine.end())) sorted = false;
    // All checks must be over before anyone goes on: the search below is only valid in a sorted
    // array, and the members must agree on whether to fill starts.
    me.meet();
    // One start more than there are rows: the last is the end of the last row, so that starts + 1
    // can serve as the array of row ends.
    const Range rows = me.share(a.rows + 1);
    if (!sorted || rows.length == 0) return;
    // The position, from 0, of the first entry in this row or a later one; the number of entries
    // if there is none.
    const auto first_of = [&](int64_t row) {
      return std::partition_point(a.rowind, a.rowind + a.entries,
                                  [&](I index) { return index - a.base < row; }) -
             a.rowind;
    };
    // The last entry of each row tells where the next one begins. To look for it would cost a wrong
    // guess of the processor in most rows.
    const int64_t first = first_of(rows.start), end = first_of(rows.end() - 1);
    // Until an entry says otherwise, a row begins where this share does. That is right for the
    // first row of the share and for those after it that follow only empty rows.
    std::fill_n(starts + rows.start, rows.length, I(first));
    // These entries lie in rows from rows.start up to, but without, rows.end() - 1, so row + 1
    // stays inside this member's share and no two members write to the same start. Later entries
    // of a row overwrite what earlier ones stored.
    for (int64_t entry = first; entry < end; ++entry) starts[a.row(entry) + 1] = I(entry + 1);
    // For 4 rows with entries in rows 0, 0 and 2, one member has 0, 2, 0, 3, 0 at this point. The
    // running maximum makes it 0, 2, 2, 3, 3: rows 1 and 3 are empty. It must ascend, as each
    // start builds on the corrected one before.
    for (int64_t row = rows.start + 1; row < rows.end(); ++row) {
      starts[row] = std::max(starts[row], starts[row - 1]);  // for rows without entries
    }
  });
  // If this is false, starts holds nothing of use.
  return sorted;
}

// Calls put(row, column, value) for the entries in a worker's share that count in a variant. Nobody
// can guess which ones do, so that a few at a time are picked without a branch.
template <class T, class I>
auto counted_entries(const Variant& variant, const Coo<T, I>& matrix) {
  // The same entries in the same order at every call, as collect needs: it counts in a first call
  // and stores in a second, and the counts decide where each entry goes.
  return [matrix, terms = Terms(variant, matrix.diagonal_rows())](Worker worker, const auto& put) {
    const Coo<T, I> a = matrix;  // copies of its own, which no store can change
    const Terms counted = terms;
    constexpr int64_t kRun = 256;  // which a byte can number
    uint8_t picked[kRun];
    const Range mine = worker.share(a.entries);
    for (int64_t start = mine.start; start < mine.end(); start += kRun) {
      const int64_t length = std::min(kRun, mine.end() - start);
      int64_t count = 0;
      // Each offset is written, but count moves on only if the entry counts, so the next offset
      // overwrites one that doesn't. If only offset 1 of 0, 1, 2 counts, picked[0] becomes 0, then
      // 1, and picked[1] gets a 2 that is not read. As count never exceeds i, the writes stay
      // within picked.
      for (int64_t i = 0; i < length; ++i) {
        picked[count] = uint8_t(i);
        count += within(counted.columns(a.row(start + i)), a.column(start + i));
      }
      for (int64_t i = 0; i < count; ++i) {
        const int64_t entry = start + picked[i];
        put(a.row(entry), a.column(entry), a.val[entry]);
      }
    }
  };
}

}  // namespace

template <class T, class I>
void multiply(const Variant& variant, const Coo<T, I>& a, T alpha, const Dense<const T>& b, T beta,
              const Dense<T>& c) {
  // The kernel doesn't transpose: the index arrays are exchanged instead.
  if (!gathers(variant)) return multiply(turned(variant), turned(a), alpha, b, beta, c);
  // A diagonal of ones is added apart from the entries, as alpha times the rows of B. Otherwise
  // there are 0 such rows, and every worker's share of them is empty.
  const int64_t ones = variant.diagonal == OnDiagonal::kOnes ? a.diagonal_rows() : 0;
  // Entries are shared regardless of their rows, so two workers may add to the same row of C. Each
  // therefore adds to the sum it is handed and keeps track in reach of the rows concerned. Whether
  // the rows are scattered is only looked into for several columns.
  scatter_product({a.entries, c.columns > 1 && is_scattered(a)}, b, beta, c,
                  [&](Worker worker, const Dense<const T>& b, const Dense<T>& sum, Range& reach) {
                    core::coo_scatter(a, variant, worker.share(a.entries), alpha, b, sum, reach);
                    // Shared by rows, not along with the entries: those of one row may be spread
                    // over several workers, but its one must be added just once.
                    const Range diagonal = worker.share(ones);
                    // The entries of this share may have touched quite other rows than these, so
                    // reach has to take in both.
                    reach = extended(reach, diagonal, sum);
                    add_rows(alpha, b, diagonal, sum);
                  });
}

// Tries the cheapest way first: without the matrix, then with the caller's arrays if they are
// sorted by rows or by columns, and only then with a sorted copy of the entries.
template <class T, class I>
bool solve(const Variant& variant, const Coo<T, I>& a, T alpha, const Dense<const T>& b,
           const Dense<T>& c) {
  if (c.rows <= 0 || c.columns <= 0) return true;
  if (alpha == T{} || is_identity(variant)) {
    // The matrix is not needed, and the caller need not have it.
    solve<T, I>({.structure = Structure::kDiagonal, .diagonal = OnDiagonal::kOnes}, Csr<T, I>{},
                alpha, b, c);
    return true;
  }
  // Entries sorted by columns are sorted by rows once the index arrays are exchanged, and the
  // turned variant makes up for it. Row indices 1, 3, 2 with column indices 1, 1, 2 fail in the
  // first round and pass in the second. The order within a row is not checked.
  for (const bool by_columns : {false, true}) {
    const Coo<T, I> lines = by_columns ? turned(a) : a;
    const Panels<I> starts(counter_memory, lines.rows + 1);
    // Without memory for the starts this is no failure yet: the sorted copy below is still tried.
    if (starts.get() && find_rows(lines, starts.get())) {
      // Columns keep the base of the caller's indices, but find_rows counts positions from 0,
      // whatever that base is.
      solve<T, I>(by_columns ? turned(variant) : variant,
                  Csr<T, I>{lines.rows, lines.columns, lines.val, lines.colind, starts.get(),
                            starts.get() + 1, lines.base, 0},
                  alpha, b, c);
      return true;
    }
  }
  // Finding an entry's place takes a few times as long as multiplying it. Those that don't count
  // are left out on all threads: the one that solves could not foresee them in a shuffled row.
  const Variant by_rows = gathers(variant) ? variant : turned(variant);
  // The rows are added because collect has counters to clear and a start to set even for an empty
  // one. With 1000 entries in 200 rows the estimate is 4200.
  const int threads = threads_for_entries(4 * double(a.entries) + double(a.rows));
  // The sizes are not exchanged along with the arrays: the solving routines below pass m for both.
  // The number of entries is only an upper bound here, as collect makes room for those it has
  // counted.
  const ByRows<T, I> ordered(a.rows, a.columns, a.entries, threads,
                             counted_entries(by_rows, gathers(variant) ? a : turned(a)));
  if (!ordered.made()) {
    // The solving routines below return nothing, so NaN throughout C is how their callers learn of
    // the failure.
    c.for_runs({0, a.rows}, [&](int64_t row, int64_t column, int64_t length) {
      std::fill_n(&c(row, column), length, T(NAN));
    });
    return false;
  }
  // This matrix counts from 1 even if the caller's counted from 0. It borrows the arrays of
  // ordered, which must live until the solve is over.
  solve<T, I>(by_rows, ordered.matrix(), alpha, b, c);
  return true;
}

// The header only declares these templates, so other sources can link to just the types and index
// widths instantiated here.
#define INSTANTIATE(w, I, p, T)                                                               \
  template void multiply<T, I>(const Variant&, const Coo<T, I>&, T, const Dense<const T>&, T, \
                               const Dense<T>&);                                              \
  template bool solve<T, I>(const Variant&, const Coo<T, I>&, T, const Dense<const T>&,       \
                            const Dense<T>&);
DOD_FOR_EACH_TYPE_AND_WIDTH(INSTANTIATE)

namespace {

// C = alpha op(A) B + beta C with n columns. A vector is a matrix of one column with leading
// dimension 1.
template <class T, class I>
void multiply_described(const Description& given, const Coo<T, I>& a, int64_t n, T alpha,
                        const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  // The sign that comes apart from the variant goes into alpha below, so that the kernels need not
  // know of it.
  const auto [variant, negative] = resolve<T>(given);
  const bool plain = given.operation == Operation::kPlain;
  // Zero-based callers store B and C by rows, the others by columns. Where both leading dimensions
  // are 1 there is just one column, which lies the same either way, and it is treated as stored by
  // columns.
  const bool by_rows = given.zero_based && (ldb != 1 || ldc != 1);
  // For a 3 by 5 matrix, C has 3 rows and B has 5; with the transpose, C has 5 and B has 3.
  const int64_t rows = plain ? a.rows : a.columns, inner = plain ? a.columns : a.rows;
  multiply<T, I>(variant, a, negative ? -alpha : alpha, {b, ldb, by_rows, inner, n}, beta,
                 {c, ldc, by_rows, rows, n});
}

// C = alpha op(A)^-1 B with n columns.
template <class T, class I>
void solve_described(const Description& given, const Coo<T, I>& a, int64_t n, T alpha, const T* b,
                     int64_t ldb, T* c, int64_t ldc) {
  const bool by_rows = given.zero_based && (ldb != 1 || ldc != 1);
  // B and C both have as many rows as the matrix, which is square here.
  solve<T, I>(resolve<T>(given).variant, a, alpha, {b, ldb, by_rows, a.rows, n},
              {c, ldc, by_rows, a.rows, n});
}

// The caller's arguments as a value. Sizes below 0 count as 0.
template <class T, class I>
Coo<T, I> matrix(const Description& given, int64_t rows, int64_t columns, const T* val,
                 const I* rowind, const I* colind, int64_t entries) {
  // A negative size thus becomes an empty matrix, and solve returns at once for one without rows.
  const auto size = [](int64_t given) { return std::max<int64_t>(given, 0); };
  return {size(rows), size(columns), size(entries), val, rowind, colind, given.zero_based ? 0 : 1};
}

}  // namespace
}  // namespace dod

// The vector routines are the matrix ones with a single column and leading dimensions of 1. The
// two products differ when the type is unknown: coomv goes on without entries, so that y still
// becomes beta y, while coomm returns and leaves C as it was.
#define EXPORT(w, I, p, T)                                                                        \
  void dod_spblas_##w##dod_##p##coomv(const char* transa, const I* m, const I* k, const T* alpha, \
                                      const char* matdescra, const T* val, const I* rowind,       \
                                      const I* colind, const I* nnz, const T* x, const T* beta,   \
                                      T* y) {                                                     \
    /* With an unknown type the matrix is 0: a general one without entries. */                    \
    const auto known = dod::describe(*transa, matdescra, dod::kProduct);                          \
    const auto given = known ? *known : *dod::describe(*transa, "GUUF", dod::kProduct);           \
    dod::multiply_described(given,                                                                \
                            dod::matrix(given, *m, *k, val, rowind, colind, known ? *nnz : 0), 1, \
                            *alpha, x, 1, *beta, y, 1);                                           \
  }                                                                                               \
  void dod_spblas_##w##dod_##p##coomm(const char* transa, const I* m, const I* n, const I* k,     \
                                      const T* alpha, const char* matdescra, const T* val,        \
                                      const I* rowind, const I* colind, const I* nnz, const T* b, \
                                      const I* ldb, const T* beta, T* c, const I* ldc) {          \
    const auto given = dod::describe(*transa, matdescra, dod::kProduct);                          \
    if (!given) return;                                                                           \
    dod::multiply_described(*given, dod::matrix(*given, *m, *k, val, rowind, colind, *nnz), *n,   \
                            *alpha, b, *ldb, *beta, c, *ldc);                                     \
  }                                                                                               \
  void dod_spblas_##w##dod_##p##coosv(const char* transa, const I* m, const T* alpha,             \
                                      const char* matdescra, const T* val, const I* rowind,       \
                                      const I* colind, const I* nnz, const T* x, T* y) {          \
    const auto given = dod::describe(*transa, matdescra, dod::kSolve);                            \
    dod::solve_described(*given, dod::matrix(*given, *m, *m, val, rowind, colind, *nnz), 1,       \
                         *alpha, x, 1, y, 1);                                                     \
  }                                                                                               \
  void dod_spblas_##w##dod_##p##coosm(const char* transa, const I* m, const I* n, const T* alpha, \
                                      const char* matdescra, const T* val, const I* rowind,       \
                                      const I* colind, const I* nnz, const T* b, const I* ldb,    \
                                      T* c, const I* ldc) {                                       \
    const auto given = dod::describe(*transa, matdescra, dod::kSolve);                            \
    dod::solve_described(*given, dod::matrix(*given, *m, *m, val, rowind, colind, *nnz), *n,      \
                         *alpha, b, *ldb, c, *ldc);                                               \
  }
// The routines for square matrices that follow build on these: gemv and symv call coomv with alpha
// 1 and beta 0, trsv calls coosv with alpha 1. They pack their letters into matdescra, so that
// uplo L, diag N and base C give T, L, N, C. That array has four characters and no terminating
// zero, so nothing may read on past the fourth.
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
