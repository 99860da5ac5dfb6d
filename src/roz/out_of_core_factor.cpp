// Factorizations that keep the factor in a file, with functions for each kind of matrix.
#include <dod/roz_out_of_core.h>

#include <algorithm>
#include <numeric>
#include <optional>

#include "src/roz/factorize.hpp"
#include "src/roz/out_of_core.hpp"

namespace dod::roz {
namespace {

// The arguments that a function reads and the places for its results; null where it has none.
template <class T, class I>
struct Arguments {
  const T* values;
  const I *nthreads, *operation, *msglvl;
  I* row_pivots;
  T *matrix_diagonal, *pivots;
  const I* wants_diagonals;
  void* record;
  const I* nrhs;
  T* rhs;

  // Kinds of matrices that don't set these leave them null, so each use below tests the pointer
  // first.
  I *replaced = nullptr, *positive = nullptr, *negative = nullptr, *column_pivots = nullptr;
  const I* one_by_one = nullptr;
};

// Goes through the rows in the order of elimination: place i gets the diagonal element of the
// caller's row perm[i], not of row i.
template <class T, class I>
void give_matrix_diagonal(const Context<I>& c, const T* values, T* to) {
  for (int64_t i = 0; i < c.n; ++i) {
    // The first element of a row of the triangle, unless it is zero.
    const I row = c.perm[i], first = c.a_row_ptr[row];
    const bool stored = first < c.a_row_ptr[row + 1] && c.a_col_index[first] == row;
    to[i] = stored ? values[first] : T(0);
  }
}

// What a factor has on its diagonal is that of the scaled matrix, whose rows have changed places
// within each diagonal block.
template <class T, class I>
int64_t give_pivots(const Context<I>& c, Kind kind, T* to) {
  FactorizationTask<T, I> task{};
  task.factor = supernodes<T, I>(c);
  task.store = factor_of<I>(c).store.get();
  const Scaling& scaling = factor_of<I>(c).scaling;
  const I *const columns = c.perm, *const rows = layout_of<I>(c).rows();
  const bool squares = kind.factorization == Factorization::kCholesky;
  return with_panels(task, {0, c.nsuper}, [&](const Supernodes<T, I>& f, Range some) {
    for (int64_t s = some.start; s < some.end(); ++s) {
      const Panel<T, I> panel = f.panel(s);
      const int64_t width = panel.l.columns;
      for (int64_t j = 0; j < width; ++j) {
        const T pivot = panel.l(j, j);
        // Cholesky leaves the root of a pivot on the diagonal: a 3 there stands for the pivot 9.
        // The other kinds keep the pivot itself.
        to[panel.first + j] = squares ? times(pivot, pivot) : pivot;
      }
      if (!scaling.of_columns()) continue;
      Array<int32_t> of_row(width), of_column(width);
      for (int64_t j = 0; j < width; ++j) {
        // Exponents are kept by the caller's numbers, so each position of the block first looks up
        // the row and column that came there before any interchange.
        of_row[j] = scaling.of_rows()[rows[panel.first + j]];
        of_column[j] = scaling.of_columns()[columns[panel.first + j]];
      }
      // Repeats the interchanges of the factorization on the exponents, so that of_row[j] belongs
      // to the row that ended at pivot j. The whole block must have been looked up before, as an
      // interchange may reach ahead of j.
      each_interchange(panel.ipiv, width, [&](int64_t j, int64_t other) {
        std::swap(of_row[j], of_row[other]);
        // Symmetric interchanges move a column along with its row; LU moves rows alone.
        if (!kind.lu()) std::swap(of_column[j], of_column[other]);
      });
      for (int64_t j = 0; j < width; ++j) {
        T& pivot = to[panel.first + j];
        // The factorized matrix is the caller's times two to the sum of both exponents, so that is
        // taken back: with 3 and -1, a pivot of 12 becomes 12 / 4 = 3.
        pivot = times_power(pivot, -(of_row[j] + of_column[j]));
      }
    }
  });
}

template <class T, class I>
int64_t give_results(const Context<I>& c, const MatrixType& type, const Arguments<T, I>& a) {
  const Kind kind = type.kind(0);
  if (kind.factorization != Factorization::kCholesky) {
    std::copy_n(c.ipiv_table[c.matrix_index], c.n, a.row_pivots);
  }
  // Columns stay where they are.
  for (int64_t s = 0; a.column_pivots && s < c.nsuper; ++s) {
    // Numbers start at 1 again in each supernode: with sn_start 4 and the next one at 7, elements
    // 3 to 5 become 1, 2, 3.
    std::iota(a.column_pivots + c.sn_start[s] - 1, a.column_pivots + c.sn_start[s + 1] - 1, I(1));
  }
  if (*a.wants_diagonals != 1) return kDone;
  if (type.triangle) give_matrix_diagonal<T, I>(c, a.values, a.matrix_diagonal);
  return give_pivots<T, I>(c, kind, a.pivots);
}

// A right-hand side whose solve begins with the factorization. That may bring it another order and
// scaling, also when it fails. So the side waits as the caller of the solver had it, and is brought
// back to what there is in the end.
template <class T, class I>
class FirstSide {
 public:
  FirstSide(const Solver<I>& solver, bool transposed, T* inside)
      : solver_(solver), transposed_(transposed), inside_(inside), outside_(solver.structure.n) {
    each([](T& outside, const T& inside, int exponent) {
      outside = times_power(inside, -exponent);
    });
  }
  // Reads the layout and the scaling anew, so it must run after the factorization and before the
  // solve. A value of 40 that came with the exponent 3 has waited as 5, and goes back as 10 if the
  // exponent is 1 now.
  ~FirstSide() {
    each(
        [](const T& outside, T& inside, int exponent) { inside = times_power(outside, exponent); });
  }
  FirstSide(const FirstSide&) = delete;

 private:
  template <class Move>
  void each(const Move& move) {
    const Layout<I>& layout = layout_of<I>(solver_.context);
    const Scaling& scaling = factor_of<I>(solver_.context).scaling;
    // The right-hand side of a transposed system runs along the columns of the matrix, so their
    // order and exponents apply.
    const I* const perm = transposed_ ? layout.structure.perm.data() : layout.rows();
    const int32_t* const exponents = transposed_ ? scaling.of_columns() : scaling.of_rows();
    for (int64_t i = 0; i < layout.structure.n; ++i) {
      move(outside_[perm[i]], inside_[i], exponents ? exponents[perm[i]] : 0);
    }
  }

  const Solver<I>& solver_;
  const bool transposed_;
  T* const inside_;
  Array<T> outside_;
};

template <class T, class I>
I run(int mtype, const Arguments<T, I>& a) try {
  if (!a.record) return kBadInput;  // a distributed solver has none
  FileRecord& record = *static_cast<FileRecord*>(a.record);
  Solver<I>* const solver = solver_in<T, I>(record, mtype);
  if (!solver || (record.mode != 0 && record.mode != 2 && record.mode != 3)) return kBadInput;
  const bool begins = begins_to_solve(record, *a.nrhs);
  if (begins && !a.rhs) return kBadInput;
  const I threads = record.mode == 2 ? 1 : std::max<I>(*a.nthreads, 1);
  const ThreadLimit limit{int(threads)};
  std::array<I, 64> settings{};
  settings[kOutOfCore] = 1;
  settings[kPivoting] = a.one_by_one && *a.one_by_one != 0 ? 2 : 0;
  const auto factorize_values = [&]() -> int64_t {
    std::optional<FirstSide<T, I>> side;
    // Lives only inside this lambda: its destructor has brought the side into the new order before
    // the solve below reads it, and runs as well when the factorization throws.
    if (begins) side.emplace(*solver, operation_of(*solver->type, a.operation) != 0, a.rhs);
    return factorize<I>({.mnum = I(solver->context.matrix_index + 1),
                         .a = a.values,
                         .vazav = settings.data(),
                         .msglvl = *a.msglvl},
                        *solver);
  };
  int64_t error = factorize_values();
  // Taken after the factorization, which may have changed the order: what follows needs the
  // present perm and pivots.
  const Context<I> c = renewed<I>(solver->context);
  if (a.replaced) *a.replaced = settings[kReplaced];
  if (a.positive) *a.positive = settings[kPositive];
  if (a.negative) *a.negative = settings[kNegative];
  // The position counts from 1 in the order of elimination, and perm leads from it to the caller's
  // row, which is given from 1 too: spoiled_at 5 with perm[4] = 7 gives 8.
  if (error == kNotDefinite) return c.perm[factor_of<I>(c).outcome.spoiled_at - 1] + 1;
  if (error == kDone) error = give_results<T, I>(c, *solver->type, a);
  if (error == kDone && begins) {
    // A step that returns an error may have changed part of the side, which is then put back as it
    // was before that step.
    const Array<T> before(a.rhs, a.rhs + c.n);
    error = solve_step<T, I>(*solver, 1, a.operation, threads, {a.rhs, c.n, 1, c.n});
    if (error != kDone) std::copy(before.begin(), before.end(), a.rhs);
  }
  if (error == kNotStored) record.error = kNotStored;
  return I(error);
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

}  // namespace
}  // namespace dod::roz

#define RESULTS_DEFINITE
#define RESULTS_WHOLE
// Designated initializers must keep the order of the fields in Arguments, so these follow rhs in
// the list below. The kinds with nothing to add leave a trailing comma there, which braces allow.
#define RESULTS_INDEFINITE \
  .replaced = replaced, .positive = positive, .negative = negative, .one_by_one = one_by_one
#define RESULTS_UNSYMMETRIC .replaced = replaced, .column_pivots = column_pivots

#define EXPORT(factorization, solve, arguments, mtype, I, T)                 \
  void factorization(DOD_ROZ_FILE_FACTORIZE_##arguments(I, T)) {             \
    *error = dod::roz::run<T, I>(mtype, {.values = values,                   \
                                         .nthreads = nthreads,               \
                                         .operation = operation,             \
                                         .msglvl = msglvl,                   \
                                         .row_pivots = row_pivots,           \
                                         .matrix_diagonal = matrix_diagonal, \
                                         .pivots = pivots,                   \
                                         .wants_diagonals = wants_diagonals, \
                                         .record = record,                   \
                                         .nrhs = nrhs,                       \
                                         .rhs = rhs,                         \
                                         RESULTS_##arguments});              \
  }
DOD_ROZ_FOR_EACH_IN_FILE(EXPORT)
