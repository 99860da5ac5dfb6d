// What a solver keeps between its phases. Its steps take the context, which exported functions
// share, and find the rest through it.
#pragma once

#include <dod/roz.h>

#include <atomic>
#include <complex>
#include <memory>
#include <optional>
#include <type_traits>

#include "core/roz/layout.hpp"
#include "core/roz/panel_factor.hpp"
#include "core/service/buffer.hpp"
#include "core/service/spin.hpp"
#include "src/roz/division.hpp"
#include "src/roz/errors.hpp"
#include "src/roz/panel_store.hpp"
#include "src/roz/quality.hpp"
#include "src/roz/scaling.hpp"

namespace dod::roz {

// Elements of the caller's settings.
enum Setting {
  kInPlace = 5,     // the solution replaces the right-hand sides
  kRefined = 6,     // out: how often the solution was looked at or corrected
  kRefinement = 7,  // its steps; negative: with residuals in twice the working precision
  kTolerance = 8,   // the power of ten that ends it
  kOperation = 11,  // 1 solves with A^H, 2 with A^T
  kMatching = 12,   // the analysis looks for large pivots: 1 always, negative never
  kReplaced = 13,   // out: pivots that were too small
  kPivoting = 20,   // 2: pivots of one row; else Bunch-Kaufman
  kPositive = 21,   // out: eigenvalues of a symmetric or Hermitian matrix
  kNegative = 22,
  kResidual = 25,  // negative: takes the norm of the residual, as a float
  kFindsNan = 26,  // 1: values that aren't numbers are an error
  kSingle = 27,    // 1: single precision
  kPartial = 30,   // the marked rows alone: 2 of the right-hand sides, 3 of the
                   // solution, 1 of both
  kFromZero = 34,  // 1: rows and columns count from 0
  kSchur = 35,     // 1 and 2: the Schur complement of the marked rows; 2 factors it, too
  kBlocks = 36,    // negative: rows that share so many per cent are blocks
  kChanges = 38,   // 1: a factorization begins with the one before
  kInverses = 42,  // 1: the inverses of the diagonal blocks, for the context;
                   // real matrices only
  kOutOfCore = 59  // other than 0: the factor lies in a file
};

// The matrix that the settings say to solve with.
template <class I>
Operation operation_of(const I* vazav) {
  return vazav[kOperation] == 1   ? Operation::kConjugated
         : vazav[kOperation] == 2 ? Operation::kTransposed
                                  : Operation::kPlain;
}

// Whether they ask for the Schur complement of the marked rows, and for a solve with these alone.
template <class I>
bool wants_schur(const I* vazav) {
  return vazav[kSchur] == 1 || vazav[kSchur] == 2;
}
template <class I>
bool wants_part(const I* vazav) {
  return vazav[kPartial] >= 1 && vazav[kPartial] <= 3;
}

// Whether a solve looks at its solutions, or refines them as the caller wants. The marked rows
// alone are solved for faster, if the factor can be trusted fully.
template <class I>
bool looks_at_solutions(const I* vazav, Trust trust) {
  return !wants_part(vazav) || trust != Trust::kFull || vazav[kRefinement] != 0 ||
         vazav[kResidual] < 0;
}

template <class I>
using Context = std::conditional_t<sizeof(I) == 8, zazive_omp_ctx, zazive_omp_ctx_lp64>;

struct MatrixType {
  int mtype;
  bool complex, triangle;
  Factorization factorization;
  bool hermitian;

  Kind kind(int64_t pivoting) const {
    const bool single_rows = pivoting == 2 && factorization == Factorization::kBunchKaufman;
    return {single_rows ? Factorization::kDiagonalPivots : factorization, hermitian};
  }
};
constexpr MatrixType kMatrixTypes[] = {
    {2, false, true, Factorization::kCholesky, true},
    {-2, false, true, Factorization::kBunchKaufman, true},
    {11, false, false, Factorization::kLu, false},
    {4, true, true, Factorization::kCholesky, true},
    {-4, true, true, Factorization::kBunchKaufman, true},
    {6, true, true, Factorization::kBunchKaufman, false},
    {13, true, false, Factorization::kLu, false},
};
inline const MatrixType* find_type(int64_t mtype) {
  for (const MatrixType& type : kMatrixTypes) {
    if (type.mtype == mtype) return &type;
  }
  return nullptr;
}

// What there is to know of a factor before a solve, whatever the solver.
struct FactorState {
  bool complete = false;
  Trust trust = Trust::kUsual;  // in the solutions that it gives
  int schur = 0;                // the setting with which it was made, if any rows were marked
  Scaling scaling;              // of its values
  // Whether one that only balances rows and columns has served, once a factorization has told. Then
  // each later one begins with that.
  std::optional<bool> balanced;

  void learn(bool tells, bool is_balanced) {
    balanced = tells ? std::optional(is_balanced || balanced.value_or(false)) : std::nullopt;
  }

  // Whether it can take a step of a solve or, with 0, all of them. A Schur complement that isn't
  // factored is the caller's to solve with, between the first step and the last one.
  bool can_solve(int64_t step) const { return complete && (schur != 1 || step == 1 || step == 3); }
};

// What a factorization leaves for the next one.
struct Outcome {
  Factorization factorization = Factorization::kCholesky;
  double least_pivot = 0;
  Array<Pivots> pivots;        // of each supernode
  double multiplications = 0;  // since the factor's values were taken
  int64_t spoiled_at = 0;      // the column, from 1, that isn't positive definite, or 0
};

// The factor of one matrix, with the values that it was made of.
template <class I>
struct Factor : FactorState {
  Buffer<char> l, u;                  // null where the factor lies in a file
  std::unique_ptr<PanelStore> store;  // null where it doesn't
  Buffer<I> ipiv;
  // The inverses of the diagonal blocks, and where each one begins; null if nobody wants them.
  Buffer<char> inverses;
  Buffer<int64_t> inverse_start;

  Buffer<char> values;  // scaled, in the caller's order
  double largest = 0;   // of the scaled values
  int64_t l_bytes = 0, u_bytes = 0, ipiv_bytes = 0, values_bytes = 0;

  std::unique_ptr<Layout<I>> changed;  // where that isn't the solver's
  std::optional<Division> division;    // for solves

  // What another factorization needs to know of the one before, and the supernodes that it begins
  // with, marked with 1; without marks it does them all.
  Outcome outcome;
  Array<char> marks;
};

// What handles, contexts and records lead to: a solver with one or the other type of integers, on
// one process or on many.
struct AnySolver {
  const MatrixType* type = nullptr;
  bool single = false;

  AnySolver() = default;
  AnySolver(const AnySolver&) = delete;
  virtual ~AnySolver() = default;

  template <class T>
  bool has_elements() const {
    return type->complex == (kParts<T> == 2) && single == (sizeof(Real<T>) == sizeof(float));
  }
};
// Null without one, or if it is of another kind.
template <class Solver>
Solver* solver_at(void* place) {
  return dynamic_cast<Solver*>(static_cast<AnySolver*>(place));
}

// Its layout is that of all factors that have none of their own.
template <class I>
struct Solver final : AnySolver, Layout<I> {
  // Shows the factor that was made last, for steps that callers run by themselves. The library's
  // own calls work on copies, and hold the lock for a moment to read or change it.
  Context<I> context{};
  mutable int32_t lock = 0;

  Array<I> ia, ja;     // the pattern of the matrix, from 0
  Array<char> marked;  // 1 for the rows that the caller has marked; empty without any
  Columns<I> columns;
  Scaling scaling;  // with which a factorization begins; empty: it takes the
                    // values as they are
  Array<Factor<I>> factors;
  Array<void*> l_values, u_values;  // what the context's tables show of them
  Array<I*> ipiv;
  FileRecord record{};  // for functions that work on factors in files
  // Those of the last call of dod_roz_zazive, for functions that aren't told their number.
  std::atomic<I> right_hand_sides{0};

  ~Solver() override { dod_serv_deallocate(context.a2l_values); }  // which a step may have added

  Context<I> copy_of_context() const {
    const LockGuard guard(lock);
    Context<I> copy = context;
    copy.n = I(this->structure.n);  // steps of the analysis leave the number of blocks there
    return copy;
  }

  Pattern<I> pattern() const {
    return {int64_t(ia.size()) - 1, ia.data(), ja.data(), 0, type->triangle};
  }

  Kind kind(int64_t pivoting) const { return type->kind(pivoting); }
};

template <class I>
Solver<I>& solver_of(const Context<I>& c) {
  return static_cast<Solver<I>&>(*static_cast<AnySolver*>(c.solver));
}

// The current factor, and its layout.
template <class I>
Factor<I>& factor_of(const Context<I>& c) {
  return solver_of<I>(c).factors[c.matrix_index];
}
template <class I>
Layout<I>& layout_of(const Context<I>& c) {
  const auto& changed = factor_of<I>(c).changed;
  return changed ? *changed : solver_of<I>(c);
}

// Whether the marked rows are the last ones of the factor. Postponed pivots leave them there only
// for a Schur complement.
template <class I>
bool ends_with_marked_rows(const Context<I>& c) {
  if (!c.solver) return true;
  const Factor<I>& factor = factor_of<I>(c);
  return c.n_trailing > 0 && (!factor.changed || factor.schur);
}

// Lets the context's tables show that layout and what belongs to it.
template <class I>
void show_layout(Context<I>& c) {
  c.diag_store = factor_of<I>(c).inverses.get();
  c.diag_offsets = factor_of<I>(c).inverse_start.get();
  Layout<I>& layout = layout_of<I>(c);
  Structure<I>& f = layout.structure;
  c.perm = f.perm.data();
  c.iperm = f.iperm.data();
  c.sn_start = f.xsuper.data();
  c.sn_of_col = layout.supernode_of.data();
  c.nsuper = I(f.nsuper);
  c.l_ptr = f.xlnz.data();
  c.u_ptr = f.xunz.data();
  c.row_index_start = f.xlindx.data();
  c.row_index = f.lindx.data();
}

// A context to work on. In those that callers see, they and steps of the analysis may have changed
// what it shows of the solver, and other calls the solver itself.
template <class I>
Context<I> renewed(Context<I> c) {
  c.n = I(solver_of<I>(c).structure.n);
  c.is_vbsr = 0;
  show_layout<I>(c);
  return c;
}

// The current factor as the engine sees it.
template <class T, class I>
Supernodes<T, I> supernodes(const Context<I>& c) {
  Supernodes<T, I> f;
  f.n = c.n;
  f.nsuper = c.nsuper;
  f.xsuper = c.sn_start;
  f.xlindx = c.row_index_start;
  f.lindx = c.row_index;
  f.xlnz = c.l_ptr;
  f.lnz = static_cast<T*>(c.l_values_table[c.matrix_index]);
  f.xunz = c.u_ptr;
  f.unz = static_cast<T*>(c.u_values_table[c.matrix_index]);
  f.ipiv = c.ipiv_table[c.matrix_index];
  return f;
}

// ---- The steps on a context that shows what its solver has. Those of the solve are compiled in
// context_solve.cpp, and all for every element and integer type.

// The numerical factorization of the scaled values in a_values, for which there is room. If it is
// `bounded`, rows that wait for better pivots don't get room for a much larger factor: where they
// need it, it returns kNotSolved.
template <class T, class I>
int32_t factorize_values(Context<I>& c, bool bounded);

// Bring the right-hand sides to the order of the factor, and the solution back.
template <class T, class I>
int32_t to_factor_order(const Context<I>& c);
template <class T, class I>
int32_t from_factor_order(const Context<I>& c);

// How many threads the context's right-hand sides deserve. They meet several times, which a small
// factor's few bytes don't pay for.
template <class I>
int threads_for_solve(const Context<I>& c);

// Solves in place with right-hand sides in the order of the factor, or takes the one step of that
// which the context names.
template <class T, class I>
int32_t solve_part(const Context<I>& c, const Matrix<T>& x);

// The whole solve from the caller's b to x. It returns an error rather than a wrong solution.
template <class T, class I>
int32_t solve_wholly(Context<I>& c);

// Whether the factor finds a solution that is known, as refine.hpp says, also with the transposed
// matrix.
template <class T, class I>
int32_t try_out(Context<I> c);

// Refines what the caller's x has already, as the settings ask for it.
template <class T, class I>
int32_t refine_solutions(Context<I>& c);

}  // namespace dod::roz
