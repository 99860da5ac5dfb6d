// The steps of a solve for callers who take them one by one. Between them, the vectors are in the
// order of the factor.
#include "src/cpds/input.hpp"
#include "src/cpds/solver.hpp"
#include "src/service/team.hpp"

namespace dod::cpds {
namespace {

// What a context says of its vectors, as a call would.
template <class I>
roz::Call<I> call_of(const roz::Context<I>& c, I* vazav) {
  roz::Call<I> call{};
  call.n = I(c.order);
  call.nrhs = c.nrhs;
  call.vazav = vazav;
  call.b = c.b;
  call.x = c.x;
  return call;
}

// Whether the context's factor can take a step with so many vectors. `found` says whether this
// process has what else it needs.
template <class I>
int32_t check(const Solver<I>& solver, int part, int64_t vectors, bool found) {
  return together(solver.everybody(), [&] {
    const int64_t number = solver.context.matrix_index;
    if (number < 0 || number >= int64_t(solver.factors.size())) return roz::kBadInput;
    const Factor<I>& factor = solver.factors[number];
    // A Schur complement that isn't factored is the caller's to solve with.
    const bool possible = factor.complete && (factor.schur != 1 || part == 1 || part == 3);
    return possible && vectors >= 0 && found ? roz::kDone : roz::kBadInput;
  });
}

// Brings right-hand sides to the factor's order, for everybody, or solutions back.
template <class T, class I>
int32_t reorder(Solver<I>& solver, bool back) {
  const Communicator& all = solver.everybody();
  const roz::Context<I>& c = solver.context;
  const bool spread = c.vazav[kPlaces] != kOnFirst, in_place = c.vazav[roz::kInPlace] != 0;
  const bool found = !all.first() || spread || (back && !in_place ? c.x : c.b);
  int32_t error = check(solver, back ? 3 : 1, c.nrhs, found && c.rhs);
  if (error != roz::kDone) return error;
  const roz::Call<I> call = call_of(c, c.vazav);
  Gathered<I> whole;
  error = gather(*roz::find_phases(33), call, solver, whole);
  if (error != roz::kDone) return error;

  const int64_t n = c.order;
  const Matrix<T> inside{static_cast<T*>(c.rhs), n, c.nrhs, n},
      outside{static_cast<T*>(back && !in_place ? whole.call.x : whole.call.b), n, c.nrhs, n};
  if (all.first()) {
    const roz::Sides<I> sides =
        sides_of(solver, c.matrix_index, roz::operation_of(c.vazav), c.solve_part);
    const roz::Placing<I>& side = back ? sides.x : sides.b;
    const I part = c.vazav[roz::kPartial];
    const bool marked_only =
        side.outside && !solver.marked.empty() && (part == 1 || part == (back ? 3 : 2));
    const double bytes = 2.0 * sizeof(T) * double(n) * double(c.nrhs);
    split(n, thread_count({.bytes = bytes}), [&](Slice places) {
      for (int64_t j = 0; j < c.nrhs; ++j) {
        for (int64_t k = places.start; k < places.start + places.length; ++k) {
          const I column = solver.order.rows[k], row = side.order ? side.order[column] : column;
          const int exponent = side.exponents ? side.exponents[row] : 0;
          const bool counts = !marked_only || solver.marked[row];
          if (!back) {
            inside(k, j) = counts ? roz::times_power(outside(row, j), exponent) : T(0);
          } else if (counts) {
            outside(row, j) = roz::times_power(inside(k, j), exponent);
          }
        }
      }
    });
  }
  if (back) {
    distribute(whole, solver, call);
  } else {
    all.broadcast(inside.data, n * int64_t(c.nrhs));
  }
  return error;
}

template <class T, class I>
int32_t solve_in_context(Solver<I>& solver) {
  const roz::Context<I>& c = solver.context;
  return solve_inside<T>(solver, roz::operation_of(c.vazav), int(c.solve_part),
                         {static_cast<T*>(c.rhs), c.order, c.nrhs, c.order});
}

template <class T, class I>
int32_t refine(Solver<I>& solver) {
  const roz::Context<I>& c = solver.context;
  const bool spread = c.vazav[kPlaces] != kOnFirst;
  int32_t error = check(solver, 0, c.nrhs, !solver.everybody().first() || spread || (c.b && c.x));
  if (error != roz::kDone) return error;
  constexpr int32_t kNegativeSteps = -4;
  if (c.vazav[roz::kRefinement] < 0) return kNegativeSteps;
  // The solution is in x also where it would have replaced b.
  const I in_place = std::exchange(c.vazav[roz::kInPlace], I(0));
  const roz::Call<I> call = call_of(c, c.vazav);
  Gathered<I> whole;
  error = gather(*roz::find_phases(33), call, solver, whole, true);
  if (error == roz::kDone) {
    const Matrix<const T> b{static_cast<const T*>(whole.call.b), c.order, c.nrhs, c.order};
    const Matrix<T> x{static_cast<T*>(whole.call.x), c.order, c.nrhs, c.order};
    error = solve_wholly<T>(solver, b, x, true);
    distribute(whole, solver, call);
  }
  c.vazav[roz::kInPlace] = in_place;
  return error;
}

}  // namespace

template <class T, class I>
int32_t solve_inside(Solver<I>& solver, Operation operation, int part, const Matrix<T>& x) {
  const bool found = x.data || !solver.everybody().first();
  const int32_t error = check(solver, part, x.columns, found);
  if (error != roz::kDone) return error;
  const Solve how{solver.context.matrix_index, operation, part, true, true};
  return solve<T, I>(solver, how, x, x);
}

#define INSTANTIATE(p, T)                                                            \
  template int32_t solve_inside(Solver<int32_t>&, Operation, int, const Matrix<T>&); \
  template int32_t solve_inside(Solver<int64_t>&, Operation, int, const Matrix<T>&);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::cpds

#define EXPORT(p, I, Context, kind, T, R)                                                         \
  int32_t dod_cpds_##p##fwd_perm_sol_##kind(Context* c) {                                         \
    return dod::cpds::run_step<T, I>(c, [](auto& s) { return dod::cpds::reorder<T>(s, false); }); \
  }                                                                                               \
  int32_t dod_cpds_##p##slv_omp_driver_##kind(Context* c) {                                       \
    return dod::cpds::run_step<T, I>(c,                                                           \
                                     [](auto& s) { return dod::cpds::solve_in_context<T>(s); });  \
  }                                                                                               \
  int32_t dod_cpds_##p##slv_omp_driver_nrhs_##kind(Context* c) {                                  \
    return dod_cpds_##p##slv_omp_driver_##kind(c);                                                \
  }                                                                                               \
  int32_t dod_cpds_##p##bwd_perm_sol_##kind(Context* c) {                                         \
    return dod::cpds::run_step<T, I>(c, [](auto& s) { return dod::cpds::reorder<T>(s, true); });  \
  }                                                                                               \
  int32_t dod_cpds_##p##refinement_##kind(Context* c) {                                           \
    return dod::cpds::run_step<T, I>(c, [](auto& s) { return dod::cpds::refine<T>(s); });         \
  }
DOD_ROZ_FOR_EACH(EXPORT)
