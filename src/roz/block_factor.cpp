// The factorization of a matrix whose analysis the caller holds, given by the arrays of its factor.
#include <dod/roz_scheduled.h>

#include <algorithm>
#include <cmath>

#include "core/roz/assemble.hpp"
#include "src/roz/division.hpp"
#include "src/roz/factorize.hpp"
#include "src/roz/gaps.hpp"

// Callers bring work space, too, which the factorization has of its own.
#pragma clang diagnostic ignored "-Wunused-parameter"

namespace dod::roz {
namespace {

// Turns a caller's flat arrays into a factorization task, runs it, and hands back an error code,
// pivot counts and, if asked, a Schur complement. The exported functions at the end all lead to
// factorize_blocks, which builds the factor's views, then the schedule, then the kind and the
// trailing part, and factorizes up to that part. The order matters: the diagonal is copied before
// the panels are overwritten, and the Schur complement before the rest is factorized in the same
// place.
template <class T>
bool kind_of(int64_t unsym, int64_t fact_type, int64_t fct_mode, int64_t fct_sign, Kind& kind) {
  // A real matrix counts as Hermitian whatever fct_sign says; for complex ones a negative sign
  // decides.
  const bool hermitian = kParts<T> == 1 || fct_sign < 0, indefinite = fact_type == 2;
  kind = {unsym == 1      ? Factorization::kLu
          : !indefinite   ? Factorization::kCholesky
          : fct_mode == 0 ? Factorization::kBunchKaufman
                          : Factorization::kDiagonalPivots,
          hermitian};
  // L L^T of a complex symmetric matrix has no pivots to rely on.
  return hermitian || kind.lu() || indefinite;
}

// The Schur complement of the last columns: where it begins. Without one, that is behind all
// supernodes.
struct Trailing {
  // Starting with the supernode set to the count of supernodes makes the eliminated range cover
  // them all if find is never called.
  int64_t supernode, first = 0, order = 0;

  // Checks that the last block columns can be split off. They must begin exactly where a supernode
  // begins: with n = 10 and columns = 3, some supernode has to start at block column 7, or the
  // answer is false. The fields first and order count scalar rows, while columns and n count
  // blocks.
  template <class T, class I>
  bool find(const Supernodes<T, I>& f, const Gaps<I>& gaps, const I* snode, int64_t columns) {
    // This comes first because the index f.n - columns below would otherwise leave snode. Zero
    // columns are refused as well.
    if (columns < 1 || columns > f.n) return false;
    supernode = gaps[snode[f.n - columns] - 1];
    first = f.first_row(f.n - columns);
    order = f.order() - first;
    return f.columns(supernode).start == f.n - columns;
  }
};

// The matrix's diagonal where the panels have its values already.
template <class T, class I>
void copy_diagonal(const Supernodes<T, I>& f, T* to) {
  // This has to run before the factorization, which writes its result over the values in these
  // panels.
  for (int64_t s = 0; s < f.nsuper; ++s) {
    const Panel<T, I> panel = f.panel(s);
    for (int64_t j = 0; j < panel.l.columns; ++j) to[panel.first + j] = panel.l(j, j);
  }
}

// The number of a factor's column in the matrix, which has the blocks in another order.
template <class T, class I>
int64_t column_in_matrix(const Supernodes<T, I>& f, const I* perm, int64_t column) {
  // The column counts from one, hence the strict comparison. With blocks of sizes 2 and 3 the
  // first rows are 0, 2 and 5: column 2 stays in block 0, column 3 goes to block 1 and has number
  // 1 there.
  int64_t block = 0;
  while (f.first_row(block + 1) < column) ++block;
  // The place within the block, still counted from one. The sizes of the blocks that come earlier
  // in the matrix are then added, so that the result counts from one, too.
  int64_t number = column - f.first_row(block);
  for (int64_t other = 0; other < f.n; ++other) {
    if (perm[other] < perm[block]) number += f.size(other);
  }
  return number;
}

// Whole subtrees, then the supernodes that are left.
Array<Range> runs_of(const Division& division) {
  // The order matters: the top supernodes take updates from the subtrees, so they come after them,
  // one to a run.
  Array<Range> runs;
  for (const Subtree& tree : division.subtrees) runs.push_back(tree.supernodes);
  for (const int64_t s : division.top) runs.push_back({s, 1});
  return runs;
}

template <class T, class I>
I factorize_blocks(DOD_ROZ_FACTORIZE_PARAMETERS(I, T, Real<T>), const int64_t* xlnzb,
                   const int64_t* lindx_off, const int64_t* avoff, const int64_t* xblk) try {
  *count_a = *count_b = *count_c = 0;
  // Negative sizes are turned down before any array is read.
  if (*n < 0 || *nsuper < 0) return *error = -1;
  FactorizationTask<T, I> task{};
  task.factor = {*bs,  *n,  *nsuper, xsuper, xlindx, lindx,     xlnz, lnz,
                 xunz, unz, ipiv,    piv2,   xlnzb,  lindx_off, xblk};
  // The caller's supernode numbers, updates, order and marks all pass through gaps, so that they
  // fit the factor's own numbering.
  Gaps<I> gaps(task.factor);
  task.updates = gaps.keep({nupd, xupd, updsn, updlen});
  task.entries.a = a;
  task.entries.ia = ia;
  task.entries.apos = apos;
  task.entries.avpos = avpos;
  task.entries.iau = iau;
  task.entries.aposu = aposu;
  task.entries.avoff = avoff;
  // Blocks that vary always lie by columns.
  task.entries.by_rows = *nsuper > 0 && done[0] != 0 && (!xblk || *unsym == 1);
  // The scaling is handed over for symmetric indefinite matrices alone. For others these entries
  // stay as the empty task has them.
  if (*fact_type == 2 && *scaling > 0) {
    task.entries.scale = scale;
    task.entries.arow = arow;
    task.entries.val_col = val_col;
    task.entries.perm = perm;
  }
  task.threads = std::max<int>(1, int(*nthreads));
  // Taken from the factor once gaps is built, not from the caller's nsuper.
  const int64_t count = task.factor.nsuper;
  // One thread follows the supernodes as they are numbered, even if the caller brings an order.
  task.schedule = {nullptr, task.threads > 1 ? gaps.keep_order(order) : nullptr, count};
  // Declared outside the condition because the schedule keeps a pointer to its elements, which
  // must live until the last factorization is over.
  Array<Range> runs;
  if (task.threads > 1 && !order) {
    runs = runs_of(Division(task.factor, task.threads));
    task.schedule = {runs.data(), nullptr, int64_t(runs.size())};
  }
  task.least_pivot = *pivot_eps;
  // The first of the caller's marks has told above how the blocks lie, so it is read before the
  // marks are taken over here.
  task.done = gaps.marks(done);
  // Without ia there are no separate matrix entries to take the diagonal from, so it is read from
  // the panels while they still hold the matrix.
  if (*diag_flag == 1) {
    task.matrix_diagonal = adiag;
    task.pivots = fdiag;
    if (!ia) copy_diagonal(task.factor, adiag);
  }
  // Modes 0 and -1 both mean that no Schur complement is wanted. Mode 2 also factorizes it after
  // the copy; other modes leave it unfactorized.
  const bool has_schur = *schur_mode != 0 && *schur_mode != -1;
  Trailing trailing{count};
  if (!kind_of<T>(*unsym, *fact_type, *fct_mode, *fct_sign, task.kind) ||
      (has_schur && !trailing.find(task.factor, gaps, snode, *nschur))) {
    return *error = -1;
  }
  task.eliminated = {0, trailing.supernode};

  // Adds to the counts instead of setting them, as mode 2 brings a second result for the trailing
  // part. An error that the factorization reports itself takes precedence over the test for an
  // infinite pivot.
  const auto add = [&](const FactorizationResult& result) {
    *count_a += I(result.pivots.replaced);
    *count_b += I(result.pivots.positive);
    *count_c += I(result.pivots.negative);
    // Of what isn't a number, nothing can be made.
    const bool failed = result.error == kDone && std::isinf(result.pivots.largest);
    return failed ? -1 : result.error;
  };
  int64_t failure = add(factorize_and_report(task, *msglvl != 0, *work_total));
  if (failure == kDone && has_schur) {
    // The array is a dense square in scalars: two trailing blocks of size 3 give order 6 and 36
    // entries. It is cleared first, then filled from one trailing supernode after another.
    std::fill_n(schur, trailing.order * trailing.order, T(0));
    for (int64_t s = trailing.supernode; s < count; ++s) {
      copy_schur(task.kind, task.factor, s, trailing.first, trailing.order, schur);
    }
    // Comes after the copy, since it overwrites the trailing panels with their factors.
    if (*schur_mode == 2) failure = add(factorize(task.rest()));
  }
  // Marks go back after a failed factorization, too.
  gaps.give_marks(done);
  // Positive failures are columns of the factor, counted from one. Negative codes and success pass
  // through unchanged.
  if (failure > 0) failure = column_in_matrix(task.factor, perm, failure);
  return *error = I(failure);
} catch (const std::bad_alloc&) {
  // The handler covers the whole function, so running out of memory in the set-up or the division
  // becomes an error code instead of an exception that leaves through the exported functions.
  return *error = kNoMemory;
}

}  // namespace
}  // namespace dod::roz

// These are passed by position, so their order must be that of the parameter macro. The names are
// looked up where the macro is used, which lets NOT_WANTED supply some as local variables.
#define ARGUMENTS                                                                                  \
  reserved1, val_col, a, nthreads, n, nsuper, work_total, xlindx, lindx, xlnz, lnz, indmap,        \
      relind, tmp_len, tmp, nupd, xupd, snode, xsuper, ipiv, ia, apos, avpos, perm, reserved25,    \
      msglvl, error, reserved28, xunz, unz, iau, aposu, piv2, count_a, pivot_eps, scale, fct_mode, \
      scaling, count_c, count_b, arow, done, updsn, updlen, unsym, fact_type, fct_sign,            \
      schur_mode, nschur, schur, adiag, fdiag, diag_flag, bs, order

// What callers who divide the supernodes don't bring.
#define NOT_WANTED(I, T)                                                                  \
  const I none = 0, *const schur_mode = &none, *const nschur = &none, *diag_flag = &none; \
  const I *const snode = nullptr, *const order = nullptr;                                 \
  const void *const reserved25 = nullptr, *const reserved28 = nullptr;                    \
  T *const schur = nullptr, *const adiag = nullptr, *const fdiag = nullptr;

// The vbsr functions pass on offsets for blocks of varying size, the others null pointers. In the
// omp_zel ones, the zeros of NOT_WANTED switch off the Schur complement and the copy of the
// diagonal, and the null order makes several threads use a fresh division into subtrees.
#define EXPORT(p, I, Context, kind, T, R)                                                   \
  I dod_roz_##p##blkl_ll_##kind(DOD_ROZ_FACTORIZE_PARAMETERS(I, T, R)) {                    \
    return dod::roz::factorize_blocks<T, I>(ARGUMENTS, nullptr, nullptr, nullptr, nullptr); \
  }                                                                                         \
  I dod_roz_##p##blkl_ll_vbsr_##kind(DOD_ROZ_FACTORIZE_PARAMETERS(I, T, R), const void*,    \
                                     const int64_t* xlnzb, const int64_t* lindx_off,        \
                                     const int64_t* avoff, const int64_t* xblk) {           \
    return dod::roz::factorize_blocks<T, I>(ARGUMENTS, xlnzb, lindx_off, avoff, xblk);      \
  }                                                                                         \
  I dod_roz_##p##blkl_omp_zel_##kind(DOD_ROZ_SCHEDULED_FACTORIZE_PARAMETERS(I, T, R)) {     \
    NOT_WANTED(I, T)                                                                        \
    return dod::roz::factorize_blocks<T, I>(ARGUMENTS, nullptr, nullptr, nullptr, nullptr); \
  }                                                                                         \
  I dod_roz_##p##blkl_omp_zel_vbsr_##kind(DOD_ROZ_SCHEDULED_FACTORIZE_PARAMETERS(I, T, R),  \
                                          const int64_t* xlnzb, const int64_t* lindx_off,   \
                                          const int64_t* avoff, const int64_t* xblk) {      \
    NOT_WANTED(I, T)                                                                        \
    return dod::roz::factorize_blocks<T, I>(ARGUMENTS, xlnzb, lindx_off, avoff, xblk);      \
  }
DOD_ROZ_FOR_EACH(EXPORT)
