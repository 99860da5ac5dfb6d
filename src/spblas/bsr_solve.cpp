// Solves with triangular and block diagonal matrices stored by rows of blocks.
#include "src/spblas/bsr_solve.hpp"

#include <dod/spblas.h>

#include <atomic>

#include "src/spblas/descriptor.hpp"
#include "src/spblas/solve_columns.hpp"

namespace dod {
namespace {

// Some block rows of a diagonal matrix, as one of its own.
template <class T, class I>
Bsr<T, I> part_of_diagonal(Bsr<T, I> a, const Range& block_rows) {
  // The matrix came by value, so the caller's keeps its shape; the arrays are shared, not copied.
  Csr<T, I>& blocks = a.blocks;
  blocks.rows = blocks.columns = block_rows.length;
  blocks.pntrb += block_rows.start;
  blocks.pntre += block_rows.start;
  // Column numbers count from the whole matrix's first block, and a larger base makes them count
  // from the part's. With base 1 and a part from block row 2, its first diagonal block has column
  // 3, and 3 - 3 = 0.
  blocks.base += block_rows.start;
  return a;
}

}  // namespace

// Solves in place: C first receives alpha B, then the kernel overwrites it with the solution. Rows
// of a triangular matrix depend on each other, so there the columns are shared; the blocks of a
// diagonal one don't, so there the block rows are.
template <class T, class I>
bool solve(const Variant& variant, const Bsr<T, I>& a, T alpha, const Dense<const T>& b,
           const Dense<T>& c, const BlockFactors<T>& factors) {
  // Neither A nor B is read for a zero alpha.
  if (alpha == T{}) return clear(c), true;
  // Threads may report a lack of memory at the same time. The flag only ever goes from true to
  // false, so their order doesn't matter.
  std::atomic<bool> has_memory = true;
  const auto solve_part = [&](const Bsr<T, I>& part, const Dense<T>& x,
                              const BlockFactors<T>& own) {
    if (!core::bsr_solve(part, variant, x, own)) has_memory = false;
  };
  // Callers need not have the arrays of an identity.
  const int64_t elements = is_identity(variant) ? 0 : a.blocks.entries() * a.size * a.size;
  // An identity is kept from the way below, which moves the row pointers and shares out the
  // blocks.
  if (variant.structure != Structure::kDiagonal || is_identity(variant)) {
    solve_columns(
        elements, alpha, b, c, [&](const Dense<T>& x) { solve_part(a, x, factors); },
        Layout::kByRows);
    return has_memory;
  }
  if (c.rows <= 0 || c.columns <= 0) return true;
  run_team(threads_for_entries(double(elements + c.rows) * double(c.columns)), [&](Member member) {
    // Sharing whole block rows keeps each block with one thread. The kernel wants rows of
    // elements: with size 3, block rows 5 to 9 are rows 15 to 29.
    const Range block_rows = member.share(a.blocks.rows);
    const Range rows{block_rows.start * a.size, block_rows.length * a.size};
    // Must come before the solve, which takes its right-hand side from C.
    copy_rows(b, rows, c, alpha);
    // With more members than block rows some get none.
    if (rows.length == 0) return;
    // Each block has size * size factors and size pivots. A share from block row 5 with size 3
    // starts at row 15, so its factors start at 45 and its pivots at 15.
    const BlockFactors<T> own =
        factors.lu ? BlockFactors<T>{factors.lu + rows.start * a.size, factors.pivots + rows.start}
                   : factors;
    solve_part(part_of_diagonal(a, block_rows),
               {&c(rows.start, 0), c.leading, c.by_rows, rows.length, c.columns}, own);
  });
  // A share that fails doesn't stop the others, but one is enough for false.
  return has_memory;
}

#define INSTANTIATE(w, I, p, T)                                                         \
  template bool solve<T, I>(const Variant&, const Bsr<T, I>&, T, const Dense<const T>&, \
                            const Dense<T>&, const BlockFactors<T>&);
DOD_FOR_EACH_TYPE_AND_WIDTH(INSTANTIATE)

namespace {

// C = alpha op(A)^-1 B with n columns for the matrix A of m block rows that the letters describe. A
// vector is a matrix of one column with leading dimension 1.
template <class T, class I>
void solve_described(char transa, int64_t m, int64_t n, int64_t size, T alpha,
                     const char* matdescra, const T* val, const I* indx, const I* pntrb,
                     const I* pntre, const T* b, int64_t ldb, T* c, int64_t ldc) {
  // C is left untouched when there is nothing to solve.
  if (m <= 0 || n <= 0 || size <= 0) return;
  Description given = *describe(transa, matdescra, kBlockSolve);
  // These solves don't conjugate: 'C' means the same as 'T', for complex values too. It has to be
  // settled before resolve, which makes the variant from the operation.
  if (given.operation == Operation::kConjugated) given.operation = Operation::kTransposed;
  const Variant variant = resolve<T>(given).variant;
  const int64_t base = given.zero_based ? 0 : 1, order = m * size;
  // By rows when counting from 0, unless both leading dimensions are 1. That is a single column,
  // which lies alike either way.
  const bool by_rows = given.zero_based && (ldb != 1 || ldc != 1);
  const bool whole_diagonal = given.structure == Structure::kDiagonal;
  const Dense<T> result{c, ldc, by_rows, order, n};
  // solve checks alpha as well, but the line below would have read the row pointers by then.
  if (alpha == T{}) return clear(result);
  // The row pointers of an identity may be absent, so the base stands in for the first of them.
  const int64_t first = is_identity(variant) ? base : int64_t{*pntrb};
  const Csr<T, I> blocks{m, m, val, indx, pntrb, pntre, base, first};
  // The flag that solve returns goes no further, as the exported routines have no argument for a
  // status.
  solve<T, I>(variant, {blocks, size, given.zero_based, whole_diagonal}, alpha,
              {b, ldb, by_rows, order, n}, result);
}

}  // namespace
}  // namespace dod

// The vector solve is the matrix solve with one column and leading dimensions of 1, so it takes
// the layout by columns whatever the base.
#define EXPORT(w, I, p, T)                                                                         \
  void dod_spblas_##w##dod_##p##bsrsv(const char* transa, const I* m, const I* lb, const T* alpha, \
                                      const char* matdescra, const T* val, const I* indx,          \
                                      const I* pntrb, const I* pntre, const T* x, T* y) {          \
    dod::solve_described(*transa, *m, 1, *lb, *alpha, matdescra, val, indx, pntrb, pntre, x, 1, y, \
                         1);                                                                       \
  }                                                                                                \
  void dod_spblas_##w##dod_##p##bsrsm(const char* transa, const I* m, const I* n, const I* lb,     \
                                      const T* alpha, const char* matdescra, const T* val,         \
                                      const I* indx, const I* pntrb, const I* pntre, const T* b,   \
                                      const I* ldb, T* c, const I* ldc) {                          \
    dod::solve_described(*transa, *m, *n, *lb, *alpha, matdescra, val, indx, pntrb, pntre, b,      \
                         *ldb, c, *ldc);                                                           \
  }
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT)

// y = op(A)^-1 x on three arrays: pntrb and pntre are the same pointers to the block rows.
#define EXPORT_TRIANGLE(w, I, p, T, name, base)                                                    \
  void dod_spblas_##w##dod_##name##p##bsrtrsv(                                                     \
      const char* uplo, const char* transa, const char* diag, const I* m, const I* lb, const T* a, \
      const I* ia, const I* ja, const T* x, T* y) {                                                \
    const char matdescra[] = {'T', *uplo, *diag, base};                                            \
    dod::solve_described(*transa, *m, 1, *lb, T{1}, matdescra, a, ja, ia, ia + 1, x, 1, y, 1);     \
  }
#define EXPORT_BASES(w, I, p, T)     \
  EXPORT_TRIANGLE(w, I, p, T, , 'F') \
  EXPORT_TRIANGLE(w, I, p, T, cspblas_, 'C')
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT_BASES)
