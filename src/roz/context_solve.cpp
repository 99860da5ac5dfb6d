// The solve on a solver's context, between the caller's order of rows and the factor's.
#include "src/roz/context.hpp"
#include "src/roz/solve.hpp"
#include "src/service/team.hpp"

namespace dod::roz {
namespace {

// The right-hand sides in the caller's order and in the factor's. A partial solve carries only the
// last rows of the factor's order.
template <class T, class I>
struct Sides {
  Matrix<T> inside;
  const I* perm;
  int64_t skipped;
  int threads;

  Sides(const Context<I>& c, bool partial) {
    const int64_t n = c.is_vbsr ? c.n_expanded : c.n;
    inside = {static_cast<T*>(c.rhs), n, c.nrhs, n};
    perm = c.is_vbsr ? c.vbsr_perm : c.perm;
    skipped = partial ? n - c.n_trailing : 0;
    const double bytes = 2.0 * sizeof(T) * double(n) * double(c.nrhs);
    threads = std::min<int>(int(c.nthreads), threads_for({.bytes = bytes}, DOD_DOMAIN_ZAZIVE));
  }

  // Calls move(caller's element, element inside) for what is carried.
  template <class Move>
  void each(void* outside, const Move& move) const {
    const Matrix<T> x{static_cast<T*>(outside), inside.rows, inside.columns, inside.rows};
    split(inside.rows - skipped, threads, [&](Slice some) {
      for (int64_t j = 0; j < x.columns; ++j) {
        for (int64_t i = skipped + some.start; i < skipped + some.start + some.length; ++i) {
          move(x(perm[i], j), inside(i, j));
        }
      }
    });
  }
};

template <class T, class I>
int32_t to_factor_order(const Context<I>& c) {
  if (c.rank != 0) return kDone;
  const I part = c.vazav[kPartial];
  const Sides<T, I> sides(c, part == 1 || part == 2);
  for (int64_t j = 0; j < c.nrhs; ++j) std::fill_n(sides.inside.at(0, j), sides.skipped, T(0));
  sides.each(c.b, [](const T& outside, T& inside) { inside = outside; });
  return kDone;
}

template <class T, class I>
int32_t from_factor_order(const Context<I>& c) {
  if (c.rank != 0) return kDone;
  const I part = c.vazav[kPartial];
  const Sides<T, I> sides(c, part == 1 || part == 3);
  sides.each(c.vazav[kInPlace] ? c.b : c.x, [](T& outside, const T& inside) { outside = inside; });
  return kDone;
}

template <class T, class I>
int32_t run_solve(const Context<I>& c) {
  const Solver<I>& solver = solver_of<I>(c);
  SolveTask<T, I> task{solver.kind(1),
                       supernodes<T, I>(c),
                       {static_cast<T*>(c.rhs), c.n, c.nrhs, c.n},
                       int(c.nthreads)};
  if (c.vazav[kOperation] == 1) task.operation = Operation::kConjugated;
  if (c.vazav[kOperation] == 2) task.operation = Operation::kTransposed;
  const I part = c.solve_part;
  if (part != 0 && solver.factors[c.matrix_index].schur) {
    // The second step is the whole solve with the Schur complement, the others leave it alone.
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
  return int32_t(solve(task));
}

}  // namespace
}  // namespace dod::roz

#define EXPORT(p, I, Context, kind, T, R)                      \
  int32_t dod_roz_##p##roz_fwd_perm_sol_##kind(Context* c) {   \
    return dod::roz::to_factor_order<T, I>(*c);                \
  }                                                            \
  int32_t dod_roz_##p##roz_bwd_perm_sol_##kind(Context* c) {   \
    return dod::roz::from_factor_order<T, I>(*c);              \
  }                                                            \
  int32_t dod_roz_##p##roz_slv_omp_driver_##kind(Context* c) { \
    return dod::roz::run_solve<T, I>(*c);                      \
  }
DOD_ROZ_FOR_EACH(EXPORT)
