// The solve with a factor given by its arrays.
#include <dod/roz_scheduled.h>

#include <algorithm>

#include "src/roz/gaps.hpp"
#include "src/roz/steps.hpp"

// Callers bring the length of a work space, too, which the solve has of its own.
#pragma clang diagnostic ignored "-Wunused-parameter"

namespace dod::roz {
namespace {

// Solves with a factor that the caller gives by its arrays, for a range of supernodes and one or
// more right-hand sides. The exported functions all go through solve_blocks, which wraps the
// arrays in a task, translates the range, chooses the steps and overwrites rhs with the result.
// The kind must match the one the factor was made with, since it tells how the arrays are read.
Kind kind_of(int64_t ftype, int64_t unsym, int64_t diagpiv, int64_t symm) {
  // Any nonzero unsym means LU here, and diagpiv matters for ftype 2 alone.
  return {unsym != 0     ? Factorization::kLu
          : ftype != 2   ? Factorization::kCholesky
          : diagpiv == 0 ? Factorization::kBunchKaufman
                         : Factorization::kDiagonalPivots,
          symm != 1};
}

template <class T, class I>
I solve_blocks(DOD_ROZ_SOLVE_PARAMETERS(I, T), const int64_t* xlnzv, const int64_t* lindx_off,
               const int64_t* xblk) {
  // Indexed by trans, so the order stands for the values 0, 1 and 2.
  constexpr Operation kOperations[] = {Operation::kPlain, Operation::kTransposed,
                                       Operation::kConjugated};
  // A status of -1 means bad sizes; a solve that fails gives 2 below.
  if (*n < 0 || *nsuper < 0) return *status = -1;
  SolveTask<T, I> task{};
  task.kind = kind_of(*ftype, *unsym, *diagpiv, *symm);
  // The views are those of the factorization, too; the solve only reads.
  task.factor = {*bs,
                 *n,
                 *nsuper,
                 xsuper,
                 xlindx,
                 lindx,
                 xlnz,
                 const_cast<T*>(lnz),
                 xunz,
                 const_cast<T*>(unz),
                 const_cast<I*>(ipiv),
                 const_cast<I*>(jpiv),
                 xlnzv,
                 lindx_off,
                 xblk};
  const Gaps<I> gaps(task.factor);
  // The caller's range counts from one and includes its last supernode; here it becomes half open.
  // First 3 and last 5 give the places 2 and 5, thus supernodes 2, 3 and 4 where there are no
  // gaps. If last lies before first, as with 4 and 2, the maximum makes both places 3 and the
  // range is empty, not negative.
  const int64_t first = gaps[*first_super - 1], end = gaps[std::max(*last_super, *first_super - 1)];
  const int64_t rows = task.factor.order();
  // The right-hand sides follow each other without space between them: the distance from column to
  // column is the factor's order in scalars, not ldw.
  task.x = {rhs, rows, *nrhs, rows};
  task.threads = std::max<int>(1, int(*nthreads));
  // Values of trans outside 0 to 2 are taken as transposed, not refused.
  task.operation = *trans >= 0 && *trans <= 2 ? kOperations[*trans] : Operation::kTransposed;

  // The second entry of solve_ctl is read in any case, so callers need an array of at least two.
  set_steps(task, *phase, *fwd_diag != 0, {first, end - first}, solve_ctl[1]);
  return *status = solve(task) == 0 ? 0 : 2;
}

}  // namespace
}  // namespace dod::roz

// Passed by position in the order of the parameter macro. WHOLE_SOLVE defines the names that the
// scheduled functions lack.
#define ARGUMENTS                                                                                 \
  bs, n, nthreads, nrhs, ldw, nsuper, first_super, last_super, xsuper, xlindx, lindx, xlnz, lnz,  \
      xunz, unz, ipiv, jpiv, rhs, diagpiv, solve_ctl, ftype, unsym, symm, phase, trans, fwd_diag, \
      status

// What callers who divide the supernodes don't bring; all of these are solved.
#define WHOLE_SOLVE(I)                                                                 \
  std::fill_n(snode_status, *nsuper, I(-1));                                           \
  constexpr I kControl[2] = {}, kNone = 0, kOne = 1;                                   \
  const I *const nrhs = &kOne, *const first_super = &kOne, *const last_super = nsuper, \
                 *const solve_ctl = kControl, *const fwd_diag = &kNone, *const ldw = n;

// The scheduled functions return nothing, so their callers learn of a failure from status. They
// solve for one right-hand side and for supernodes 1 to nsuper, and set snode_status to -1
// throughout before the solve begins.
#define EXPORT(p, I, Context, kind, T, R)                                                      \
  I dod_roz_##p##blkslv_ll_##kind(DOD_ROZ_SOLVE_PARAMETERS(I, T)) {                            \
    return dod::roz::solve_blocks<T, I>(ARGUMENTS, nullptr, nullptr, nullptr);                 \
  }                                                                                            \
  I dod_roz_##p##blkslv_ll_vbsr_##kind(DOD_ROZ_SOLVE_PARAMETERS(I, T), const int64_t* xlnzv,   \
                                       const int64_t* lindx_off, const int64_t* xblk) {        \
    return dod::roz::solve_blocks<T, I>(ARGUMENTS, xlnzv, lindx_off, xblk);                    \
  }                                                                                            \
  void dod_roz_##p##blkslv_omp_zel_##kind(DOD_ROZ_SCHEDULED_SOLVE_PARAMETERS(I, T)) {          \
    WHOLE_SOLVE(I)                                                                             \
    dod::roz::solve_blocks<T, I>(ARGUMENTS, nullptr, nullptr, nullptr);                        \
  }                                                                                            \
  void dod_roz_##p##blkslv_omp_zel_vbsr_##kind(DOD_ROZ_SCHEDULED_SOLVE_PARAMETERS(I, T),       \
                                               const int64_t* xlnzv, const int64_t* lindx_off, \
                                               const int64_t* xblk) {                          \
    WHOLE_SOLVE(I)                                                                             \
    dod::roz::solve_blocks<T, I>(ARGUMENTS, xlnzv, lindx_off, xblk);                           \
  }
DOD_ROZ_FOR_EACH(EXPORT)
