// The solve on a solver's context, between the caller's order of rows and the
// factor's.
#include <algorithm>
#include <cmath>

#include "src/roz/context.hpp"
#include "src/roz/solve.hpp"
#include "src/service/team.hpp"

namespace dod::roz {
namespace {

enum class Vectors { kRightHandSides, kSolutions };

// The right-hand sides in the caller's order and in the factor's. A partial
// solve carries only the last rows of the factor's order.
template <class T, class I>
struct Sides {
  Matrix<T> inside;
  const I *perm;
  const int32_t *scale = nullptr;
  int64_t skipped;
  int threads;

  Sides(const Context<I> &c, Vectors vectors, bool partial) {
    const int64_t n = c.is_vbsr ? c.n_expanded : c.n;
    inside = {static_cast<T *>(c.rhs), n, c.nrhs, n};
    perm = c.is_vbsr ? c.vbsr_perm : c.perm;
    // What goes from one step of a solve to the next is neither.
    const bool solutions = vectors == Vectors::kSolutions;
    if (c.solver && (c.solve_part == 0 || c.solve_part == (solutions ? 3 : 1))) {
      const bool transposed = c.vazav[kOperation] == 1 || c.vazav[kOperation] == 2;
      const Scaling &scaling = factor_of<I>(c).scaling;
      // The solution belongs to the matrix's columns, the right-hand sides to
      // its rows; with the transposed matrix it is the other way round.
      const bool by_rows = solutions == transposed;
      scale = by_rows ? scaling.of_rows() : scaling.of_columns();
      const Array<I> &rows = layout_of<I>(c).row_perm;
      if (by_rows && !rows.empty()) perm = rows.data();
    }
    skipped = partial ? n - c.n_trailing : 0;
    const double bytes = 2.0 * sizeof(T) * double(n) * double(c.nrhs);
    threads = std::min<int>(int(c.nthreads), threads_for({.bytes = bytes}, DOD_DOMAIN_ZAZIVE));
  }

  // Calls move(caller's element, element inside, its factor's exponent) for
  // what is carried.
  template <class Move>
  void each(void *outside, const Move &move) const {
    const Matrix<T> x{static_cast<T *>(outside), inside.rows, inside.columns, inside.rows};
    split(inside.rows - skipped, threads, [&](Slice some) {
      for (int64_t j = 0; j < x.columns; ++j) {
        for (int64_t i = skipped + some.start; i < skipped + some.start + some.length; ++i) {
          move(x(perm[i], j), inside(i, j), scale ? scale[perm[i]] : 0);
        }
      }
    });
  }
};

template <class T, class I>
int32_t to_factor_order(const Context<I> &c) {
  if (c.rank != 0) return kDone;
  const I part = c.vazav[kPartial];
  const Sides<T, I> sides(c, Vectors::kRightHandSides, part == 1 || part == 2);
  for (int64_t j = 0; j < c.nrhs; ++j) std::fill_n(sides.inside.at(0, j), sides.skipped, T(0));
  sides.each(c.b, [](const T &outside, T &inside, int exponent) {
    inside = times_power(outside, exponent);
  });
  return kDone;
}

template <class T, class I>
int32_t from_factor_order(const Context<I> &c) {
  if (c.rank != 0) return kDone;
  const I part = c.vazav[kPartial];
  const Sides<T, I> sides(c, Vectors::kSolutions, part == 1 || part == 3);
  sides.each(c.vazav[kInPlace] ? c.b : c.x, [](T &outside, const T &inside, int exponent) {
    outside = times_power(inside, exponent);
  });
  return kDone;
}

// r = b - op(A) x, in the order of the factor.
template <class T, class I>
void find_residual(const Context<I> &c, Operation operation, const Matrix<T> &b, const Matrix<T> &x,
                   const Matrix<T> &r) {
  const MatrixType &type = *solver_of<I>(c).type;
  const Conjugation<T> mirror(type.hermitian), conjugate(operation == Operation::kConjugated);
  std::copy_n(b.data, b.rows * b.columns, r.data);
  const auto subtract = [&](int64_t row, int64_t column, T value) {
    if (operation != Operation::kPlain) std::swap(row, column);
    value = conjugate(value);
    for (int64_t j = 0; j < x.columns; ++j) r(row, j) -= times(value, x(column, j));
  };
  const Layout<I> &layout = layout_of<I>(c);
  const T *const values = static_cast<const T *>(c.a_values);
  for (int64_t i = 0; i < c.n; ++i) {
    const int64_t row = c.iperm[layout.moved_to.empty() ? i : int64_t(layout.moved_to[i])];
    for (int64_t k = c.a_row_ptr[i]; k < c.a_row_ptr[i + 1]; ++k) {
      const int64_t column = c.iperm[c.a_col_index[k]];
      subtract(row, column, values[k]);
      if (type.triangle && row != column) subtract(column, row, mirror(values[k]));
    }
  }
}

// The largest size of some values, or NaN if there is one.
template <class T>
Real<T> largest_of(const T *values, int64_t count) {
  Real<T> largest = 0;
  for (int64_t i = 0; i < count; ++i) {
    const Real<T> size = std::abs(values[i]);
    if (size > largest || std::isnan(size)) largest = size;
  }
  return largest;
}

// Solves again for what is left of the right-hand sides, as long as that
// shrinks well.
template <class T, class I>
int64_t solve_and_refine(const Context<I> &c, const SolveTask<T, I> &task) {
  constexpr int kSteps = 20;
  const Matrix<T> &x = task.x;
  const int64_t count = x.rows * x.columns;
  const Buffer<T> memory = allocate<T>(3 * count);
  if (!memory) return kNoMemory;
  const auto part = [&](int64_t i) {
    return Matrix<T>{memory.get() + i * count, x.rows, x.columns, x.rows};
  };
  const Matrix<T> b = part(0), r = part(1), correction = part(2);
  const auto find_size = [&] {
    find_residual<T, I>(c, task.operation, b, x, r);
    return largest_of(r.data, count);
  };
  const Real<T> largest = largest_of(x.data, count);
  std::copy_n(x.data, count, b.data);
  if (const int64_t error = solve(task)) return error;
  Real<T> size = find_size();
  for (int step = 0; step < kSteps && size > 0; ++step) {
    std::copy_n(r.data, count, correction.data);
    SolveTask<T, I> again = task;
    again.x = correction;
    if (const int64_t error = solve(again)) return error;
    for (int64_t i = 0; i < count; ++i) x.data[i] += correction.data[i];
    const Real<T> before = size;
    size = find_size();
    if (size < before / 2) continue;
    if (!(size < before)) {
      for (int64_t i = 0; i < count; ++i) x.data[i] -= correction.data[i];
      size = before;
    }
    break;
  }
  return size <= largest / 1000 ? kDone : kNotSolved;
}

template <class T, class I>
int32_t run_solve(const Context<I> &c) {
  const Solver<I> &solver = solver_of<I>(c);
  SolveTask<T, I> task{solver.kind(1),
                       supernodes<T, I>(c),
                       {static_cast<T *>(c.rhs), c.n, c.nrhs, c.n},
                       int(c.nthreads)};
  if (c.vazav[kOperation] == 1) task.operation = Operation::kConjugated;
  if (c.vazav[kOperation] == 2) task.operation = Operation::kTransposed;
  const I part = c.solve_part;
  if (part != 0 && solver.factors[c.matrix_index].schur) {
    // The second step is the whole solve with the Schur complement, the others
    // leave it alone.
    const int64_t first = c.sn_of_col[c.n - c.n_trailing] - 1;
    const Range before{0, first}, schur{first, c.nsuper - first};
    task.forward = part == 1 ? before : part == 2 ? schur : kNoSupernodes;
    task.diagonal = task.forward;
    task.backward = part == 3 ? before : part == 2 ? schur : kNoSupernodes;
  } else if (part != 0) {
    if (part != 1) task.forward = kNoSupernodes;
    if (part != 2) task.diagonal = kNoSupernodes;
    if (part != 3) task.backward = kNoSupernodes;
  }
  const bool refines = part == 0 && solver.factors[c.matrix_index].perturbed;
  return int32_t(refines ? solve_and_refine<T, I>(c, task) : solve(task));
}

}  // namespace
}  // namespace dod::roz

#define EXPORT(p, I, Context, kind, T, R)                      \
  int32_t dod_roz_##p##roz_fwd_perm_sol_##kind(Context *c) {   \
    return dod::roz::to_factor_order<T, I>(*c);                \
  }                                                            \
  int32_t dod_roz_##p##roz_bwd_perm_sol_##kind(Context *c) {   \
    return dod::roz::from_factor_order<T, I>(*c);              \
  }                                                            \
  int32_t dod_roz_##p##roz_slv_omp_driver_##kind(Context *c) { \
    return dod::roz::run_solve<T, I>(*c);                      \
  }
DOD_ROZ_FOR_EACH(EXPORT)
