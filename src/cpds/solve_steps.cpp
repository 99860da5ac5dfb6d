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
  // What isn't set here stays zero, the phase and the matrix arrays among them. That is why gather
  // gets its phases as a separate argument.
  roz::Call<I> call{};
  call.n = I(c.order);
  call.nrhs = c.nrhs;
  call.vazav = vazav;
  call.b = c.b;
  call.x = c.x;
  return call;
}

// Brings right-hand sides to the factor's order, for everybody, or solutions back.
template <class T, class I>
int32_t reorder(Solver<I>& solver, bool back) {
  const Communicator& all = solver.everybody();
  const roz::Context<I>& c = solver.context;
  int32_t error = check(back ? roz::Step::kFromFactor : roz::Step::kToFactor, solver);
  if (error != roz::kDone || c.nrhs < 1) return error;
  const bool in_place = c.vazav[roz::kInPlace] != 0;
  const roz::Call<I> call = call_of(c, c.vazav);
  Gathered<I> whole;
  error = gather(*roz::find_phases(33), call, solver, whole);
  if (error != roz::kDone) return error;

  const int64_t n = c.order;
  // c.rhs keeps the vectors in the factor's order from one step to the next. An in-place solution
  // goes back over b, any other into x.
  const Matrix<T> inside{static_cast<T*>(c.rhs), n, c.nrhs, n},
      outside{static_cast<T*>(back && !in_place ? whole.call.x : whole.call.b), n, c.nrhs, n};
  // Only the first process works on the whole vectors. The others go straight on to the exchange
  // below and must not leave early.
  if (all.first()) {
    const roz::Sides<I> sides =
        sides_of(solver, c.matrix_index, roz::operation_of(c.vazav), c.solve_part);
    const roz::Placing<I>& side = back ? sides.x : sides.b;
    const I part = c.vazav[roz::kPartial];
    // Part 1 restricts both directions, 2 only the right-hand sides and 3 only the solution. With
    // part 2, the way back therefore writes all rows.
    const bool marked_only = side.outside && (part == 1 || part == (back ? 3 : 2));
    // Each element is read once and written once: n = 1000 with two vectors of 8-byte elements
    // makes 32000 bytes.
    const double bytes = 2.0 * sizeof(T) * double(n) * double(c.nrhs);
    // The slices divide the places in the factor, and each handles all vectors for its places.
    // Since the orders are permutations, no two threads write the same element.
    split(n, thread_count({.bytes = bytes}), [&](Slice places) {
      for (int64_t j = 0; j < c.nrhs; ++j) {
        for (int64_t k = places.start; k < places.start + places.length; ++k) {
          // Two lookups lead from a place to the caller's row: if rows[0] is 4 and side.order[4]
          // is 2, place 0 belongs to row 2.
          const I column = solver.order.rows[k], row = side.order ? side.order[column] : column;
          // The exponent is applied with the same sign both ways, so sides.b and sides.x must each
          // hold the ones for their own direction.
          const int exponent = side.exponents ? side.exponents[row] : 0;
          const bool counts = !marked_only || solver.marked[row];
          if (!back) {
            // An unmarked row enters the solve as zero, while on the way back it is skipped and
            // the caller's element stays.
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
    // solve_inside works on c.rhs in every process, so each needs the full vectors, not just the
    // first.
    all.broadcast(inside.data, n * int64_t(c.nrhs));
  }
  return error;
}

// Takes the solution in x as the start and uses c.rhs as work space, so whatever an earlier step
// left there is lost.
template <class T, class I>
int32_t refine(Solver<I>& solver) {
  const roz::Context<I>& c = solver.context;
  int32_t error = check(roz::Step::kRefine, solver);
  if (error != roz::kDone || c.nrhs < 1) return error;
  constexpr int32_t kNegativeSteps = -4;
  // This has to return before kInPlace is changed below, as nothing would restore it.
  if (c.vazav[roz::kRefinement] < 0) return kNegativeSteps;
  // The solution is in x also where it would have replaced b.
  const I in_place = std::exchange(c.vazav[roz::kInPlace], I(0));
  // Until kInPlace is put back at the end, errors must fall through rather than return.
  const roz::Call<I> call = call_of(c, c.vazav);
  Gathered<I> whole;
  error = gather(*roz::find_phases(33), call, solver, whole, true);
  if (error == roz::kDone) {
    const Matrix<const T> b{static_cast<const T*>(whole.call.b), c.order, c.nrhs, c.order};
    // The caller's solution stays as it is until there is a better one.
    const Matrix<T> x{static_cast<T*>(c.rhs), c.order, c.nrhs, c.order};
    T* const solution = static_cast<T*>(whole.call.x);
    // Elsewhere the count is zero, so neither copy touches memory there.
    const int64_t count = solver.everybody().first() ? c.order * c.nrhs : 0;
    std::copy_n(solution, count, x.data);
    error = solve_wholly<T>(solver, b, x, true);
    if (error == roz::kDone) {
      std::copy_n(x.data, count, solution);
      distribute(whole, solver, call);
    }
  }
  // The caller owns vazav and gets its setting back after failure, too.
  c.vazav[roz::kInPlace] = in_place;
  return error;
}

}  // namespace

template <class I>
int32_t check(roz::Step step, const Solver<I>& solver) {
  const roz::Context<I>& c = solver.context;
  // All processes have to reach this check together, as it runs over the communicator of
  // everybody.
  return together(solver.everybody(), [&] {
    // Where each process has some rows, it looks at their arrays when these are gathered.
    const bool has_vectors = c.rank == 0 && c.vazav && c.vazav[kPlaces] == kOnFirst;
    return roz::check<I>(step, c, solver, has_vectors);
  });
}

// Solves in place: c.rhs is both right-hand side and solution. It must already be in the factor's
// order, and the result still is.
template <class T, class I>
int32_t solve_inside(Solver<I>& solver) {
  const roz::Context<I>& c = solver.context;
  const int32_t error = check(roz::Step::kSolve, solver);
  if (error != roz::kDone || c.nrhs < 1) return error;
  const Solve how{c.matrix_index, roz::operation_of(c.vazav), int(c.solve_part), true, true};
  const Matrix<T> x{static_cast<T*>(c.rhs), c.order, c.nrhs, c.order};
  return solve<T, I>(solver, how, x, x);
}

#define INSTANTIATE(p, I) template int32_t check(roz::Step, const Solver<I>&);
DOD_ROZ_FOR_EACH_WIDTH(INSTANTIATE)
#undef INSTANTIATE

#define INSTANTIATE(p, I, Context, kind, T, R) template int32_t solve_inside<T>(Solver<I>&);
DOD_ROZ_FOR_EACH(INSTANTIATE)

}  // namespace dod::cpds

// The steps share the vectors through the context, so the order is fwd_perm, slv_omp_driver,
// bwd_perm, then refinement if wanted. The nrhs variant can simply forward, because the number of
// vectors comes from the context as well.
#define EXPORT(p, I, Context, kind, T, R)                                      \
  int32_t dod_cpds_##p##fwd_perm_sol_##kind(Context* c) {                      \
    return dod::cpds::run_step_with<T, I>(                                     \
        c, [](auto& solver) { return dod::cpds::reorder<T>(solver, false); }); \
  }                                                                            \
  int32_t dod_cpds_##p##slv_omp_driver_##kind(Context* c) {                    \
    return dod::cpds::run_step_with<T, I>(c, dod::cpds::solve_inside<T, I>);   \
  }                                                                            \
  int32_t dod_cpds_##p##slv_omp_driver_nrhs_##kind(Context* c) {               \
    return dod_cpds_##p##slv_omp_driver_##kind(c);                             \
  }                                                                            \
  int32_t dod_cpds_##p##bwd_perm_sol_##kind(Context* c) {                      \
    return dod::cpds::run_step_with<T, I>(                                     \
        c, [](auto& solver) { return dod::cpds::reorder<T>(solver, true); });  \
  }                                                                            \
  int32_t dod_cpds_##p##refinement_##kind(Context* c) {                        \
    return dod::cpds::run_step_with<T, I>(c, dod::cpds::refine<T, I>);         \
  }
DOD_ROZ_FOR_EACH(EXPORT)
