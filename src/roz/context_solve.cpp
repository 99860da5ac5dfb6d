// The solve on a solver's context, between the caller's order of rows and the factor's.
#include <algorithm>
#include <bit>

#include "src/roz/context.hpp"
#include "src/roz/needs.hpp"
#include "src/roz/refine.hpp"
#include "src/roz/sides.hpp"
#include "src/roz/steps.hpp"
#include "src/service/team.hpp"

namespace dod::roz {
namespace {

// Solves on a context by one of two routes. The stepwise route permutes and scales the right-hand
// sides into the context's rhs, solves there in place in the factor's order, and carries the
// solutions back, so its calls have to come in that order. WholeSolve does all of it in one call:
// its vectors stay in the caller's order, the solve task gets the row orders instead, and
// solutions can be refined against the matrix. Both read the kPartial setting, where 1 and 2 take
// the marked rows of b alone and 1 and 3 give the marked rows of x alone.
template <class I>
Sides<I> sides_of(const Context<I>& c, int64_t step) {
  const Scaling& scaling = factor_of<I>(c).scaling;
  return {{layout_of<I>(c).rows(), scaling.of_rows()},
          {c.perm, scaling.of_columns()},
          operation_of(c.vazav),
          step};
}

// Picks the side whose order and exponents a passage uses: that of b on the way in, that of x on
// the way out.
enum class Vectors { kRightHandSides, kSolutions };

// The context's vectors in the caller's order and in the factor's. A partial solve carries only the
// last rows of the factor's order. Where the marked ones aren't these, it takes and gives them
// alone.
template <class T, class I>
struct Passage {
  Matrix<T> inside;
  // order[i] is the caller's row for row i inside. The exponents are indexed by the caller's row
  // and may be null.
  Placing<I> side;
  // Leading rows of the factor's order that are left out: with 10 rows and 3 trailing ones it is
  // 7, and rows 7 to 9 are carried.
  int64_t skipped = 0;
  const char* marked = nullptr;  // 1 for the caller's rows that count; null for all
  int threads;

  Passage(const Context<I>& c, Vectors vectors, bool partial) {
    // With variable blocks, n counts block rows, so the vectors have n_expanded rows.
    const int64_t n = c.is_vbsr ? c.n_expanded : c.n;
    inside = {static_cast<T*>(c.rhs), n, c.nrhs, n};
    if (c.solver) {
      const Sides<I> sides = sides_of<I>(c, c.solve_part);
      side = vectors == Vectors::kSolutions ? sides.x : sides.b;
    } else {
      side.order = c.is_vbsr ? c.vbsr_perm : c.perm;
    }
    // If neither case applies, even a partial passage carries all rows.
    if (partial && ends_with_marked_rows<I>(c)) {
      skipped = n - c.n_trailing;
    } else if (partial && side.outside) {
      marked = solver_of<I>(c).marked.data();
    }
    // Twice, as each element is read once and written once.
    const double bytes = 2.0 * sizeof(T) * double(n) * double(c.nrhs);
    threads = std::min<int>(int(c.nthreads), threads_for({.bytes = bytes}, DOD_DOMAIN_ZAZIVE));
  }

  // Calls move(caller's element, element inside, its factor's exponent) for what is carried.
  template <class Move>
  void each(void* outside, const Move& move) const {
    const Matrix<T> x{static_cast<T*>(outside), inside.rows, inside.columns, inside.rows};
    // The rows are shared out, not the columns, so that a single right-hand side gets several
    // threads, too. As the order is a permutation, no two threads write the same element.
    split(inside.rows - skipped, threads, [&](Slice some) {
      for (int64_t j = 0; j < x.columns; ++j) {
        for (int64_t i = skipped + some.start; i < skipped + some.start + some.length; ++i) {
          const I row = side.order[i];
          if (marked && !marked[row]) continue;
          move(x(row, j), inside(i, j), side.exponents ? side.exponents[row] : 0);
        }
      }
    });
  }
};

template <class T, class I>
SolveTask<T, I> task_of(const Context<I>& c, const Matrix<T>& x) {
  // The task solves on x. It keeps pointers to the factor's division and store, so the factor must
  // outlive it. Callers still have to choose the supernodes of each step.
  SolveTask<T, I> task{solver_of<I>(c).kind(1), supernodes<T, I>(c), x, int(c.nthreads)};
  task.operation = operation_of(c.vazav);
  if (const auto& division = factor_of<I>(c).division) task.division = &*division;
  task.store = factor_of<I>(c).store.get();
  return task;
}

// ---- The whole solve, in the caller's order of rows

template <class T, class I>
class WholeSolve {
 public:
  explicit WholeSolve(const Context<I>& c) : c_(c), n_(c.n), sides_(sides_of<I>(c, 0)) {
    const Solver<I>& solver = solver_of<I>(c);
    system_.a = {solver.pattern(), static_cast<const T*>(c.a_values), solver.type->hermitian,
                 operation_of(c.vazav), &solver.columns};
    system_.row_exponents = sides_.b.exponents;
    system_.column_exponents = sides_.x.exponents;
    system_.trust = factor_of<I>(c).trust;
    // Captures this and reads some_ at each call, which lets try_out narrow the range after
    // construction. So the object mustn't move while system_ is in use.
    system_.solve = [this](const Matrix<const T>& b, const Matrix<T>& x) {
      SolveTask<T, I> task = task_of<T, I>(c_, x);
      task.b = b;
      // With both orders in the task, b and x stay in the caller's order and need no passage
      // before or after.
      task.b_rows = sides_.b.order;
      task.x_rows = sides_.x.order;
      task.forward = task.diagonal = task.backward = some_;
      return int32_t(solve(task));
    };
    // One pass over the matrix reads a value and two indices for each entry: 8 + 2 * 4 = 16 bytes
    // with double and 32-bit indices.
    const double bytes = (sizeof(T) + 2.0 * sizeof(I)) * double(c.a_row_ptr[n_]);
    system_.most_threads = int(c.nthreads);
    system_.threads =
        std::min(system_.most_threads, threads_for({.bytes = bytes}, DOD_DOMAIN_ZAZIVE));
  }

  // Solves, or only refines solutions that the context's x has already. The caller gets them when
  // they are right.
  int32_t run(bool has_solutions) {
    I* const vazav = c_.vazav;
    const I part = vazav[kPartial];
    Request request{{vazav[kRefinement], vazav[kTolerance]}, has_solutions, vazav[kResidual] < 0};

    const int64_t nrhs = c_.nrhs;
    const bool takes_marked = part == 1 || part == 2, gives_marked = part == 1 || part == 3;
    // One allocation serves both purposes: first the room for scaling, then a copy of b with the
    // marked rows alone. With 1000 rows and 4 right-hand sides, the copy takes 4000 elements.
    const int64_t scaled = system_.row_exponents ? n_ * request.together(nrhs) : 0,
                  chosen = takes_marked ? n_ * nrhs : 0;
    // Null is a failure only if some memory was wanted.
    const Buffer<T> memory = scaled + chosen > 0 ? allocate<T>(scaled + chosen) : nullptr;
    if (!memory && scaled + chosen > 0) return kNoMemory;
    const auto columns = [&]<class V>(V* data) { return Matrix<V>{data, n_, nrhs, n_}; };
    Matrix<const T> b = columns(static_cast<const T*>(c_.b));
    if (takes_marked) {
      const Matrix<T> marked = columns(memory.get() + scaled);
      // The copy below writes marked rows only, so the others must be zero beforehand. The
      // caller's b stays unchanged.
      std::fill_n(marked.data, chosen, T(0));
      copy(b, marked, true);
      b = marked;
    }
    // Solutions to refine are read from the context's x even if the in-place setting is on.
    const Matrix<T> x = columns(static_cast<T*>(c_.rhs)),
                    outside =
                        columns(static_cast<T*>(vazav[kInPlace] && !has_solutions ? c_.b : c_.x));
    if (has_solutions) copy(outside, x, false);
    // Right-hand sides without a solution stay as they are, and solutions that can't be refined.
    const bool replaces = outside.data == c_.b,
               direct = !replaces && !gives_marked && !has_solutions;
    // Unless the solve can write straight to the caller's x, it works in the context's rhs, and
    // the caller's memory is written only afterwards.
    const int32_t error = solve_scaled(system_, b, x, direct ? outside : x, memory.get(), request);
    // A result that is kNotSolved is still handed over where it doesn't overwrite right-hand
    // sides, and the error is reported after that. Other errors end the call here.
    if (error && (error != kNotSolved || replaces)) return error;
    if (!direct) copy(x, outside, gives_marked);
    if (error) return error;

    // Calls that share their settings only read them, unless there is something to tell.
    if (vazav[kRefined] != request.corrections) vazav[kRefined] = I(request.corrections);
    // The norm is stored as its bits: 1.0 becomes 1065353216. That isn't negative, so the next
    // call has to ask for the norm again.
    if (request.wants_norm) vazav[kResidual] = I(std::bit_cast<uint32_t>(request.norm));
    return kDone;
  }

  // Without the rows of a Schur complement, if there is one.
  int32_t try_out() {
    if (!factor_of<I>(c_).schur) return roz::try_out(system_);
    // Supernode numbers in sn_of_col start at 1. If the first trailing column is in number 5, the
    // range has length 4 and covers supernodes 0 to 3.
    some_ = {0, c_.sn_of_col[n_ - c_.n_trailing] - 1};
    return roz::try_out(system_, solver_of<I>(c_).marked.data());
  }

 private:
  // Of all rows, or of the marked ones alone.
  void copy(const Matrix<const T>& from, const Matrix<T>& to, bool marked_only) const {
    // Both matrices are in the caller's order, as are the marks, so one index serves all three.
    const Array<char>& marked = solver_of<I>(c_).marked;
    const double bytes = 2.0 * sizeof(T) * double(n_) * double(from.columns);
    split(n_, std::min(int(c_.nthreads), threads_for({.bytes = bytes}, DOD_DOMAIN_ZAZIVE)),
          [&](Slice some) {
            for (int64_t j = 0; j < from.columns; ++j) {
              if (!marked_only) {
                std::copy_n(from.at(some.start, j), some.length, to.at(some.start, j));
                continue;
              }
              for (int64_t i = some.start; i < some.start + some.length; ++i) {
                if (marked[i]) to(i, j) = from(i, j);
              }
            }
          });
  }

  const Context<I>& c_;
  const int64_t n_;
  const Sides<I> sides_;
  LinearSystem<T, I> system_;
  Range some_ = kAllSupernodes;  // that a solve runs on
};

}  // namespace

template <class T, class I>
int32_t to_factor_order(const Context<I>& c) {
  const I part = c.vazav[kPartial];
  const Passage<T, I> passage(c, Vectors::kRightHandSides, part == 1 || part == 2);
  // Marked rows can be anywhere in the factor's order, so everything is cleared before they come
  // in. Otherwise only the skipped rows need zeros, as the passage overwrites the rest.
  const int64_t zeros = passage.marked ? passage.inside.rows : passage.skipped;
  for (int64_t j = 0; j < c.nrhs; ++j) std::fill_n(passage.inside.at(0, j), zeros, T(0));
  passage.each(c.b, [](const T& outside, T& inside, int exponent) {
    inside = times_power(outside, exponent);
  });
  return kDone;
}

template <class T, class I>
int32_t from_factor_order(const Context<I>& c) {
  const I part = c.vazav[kPartial];
  const Passage<T, I> passage(c, Vectors::kSolutions, part == 1 || part == 3);
  // Rows that aren't carried keep what the caller had in them. In place, the solutions overwrite
  // b.
  passage.each(c.vazav[kInPlace] ? c.b : c.x, [](T& outside, const T& inside, int exponent) {
    outside = times_power(inside, exponent);
  });
  return kDone;
}

template <class I>
int threads_for_solve(const Context<I>& c) {
  // Reading the factor takes longer than a few right-hand sides. But as the threads meet several
  // times, that is only worth it from so many portions of work on.
  constexpr double kWorthMeeting = 8;
  const MatrixType& type = *solver_of<I>(c).type;
  // Pointers in l_ptr start at 1, so the last one less 1 is the number of values. A million values
  // count as two million: 16 million bytes to read if they are real, and 6 million multiplications
  // for three right-hand sides.
  const double values = 2.0 * double(c.l_ptr[c.n] - 1);
  const Cost reading{.bytes = values * (type.complex ? 16 : 8)};
  Cost cost{.multiplications = values * double(c.nrhs) * (type.complex ? 4 : 1)};
  // Below that limit the multiplications alone decide, so a small factor with few right-hand sides
  // isn't spread over threads for its reading.
  if (reading.portions() >= kWorthMeeting) cost.bytes = reading.bytes;
  return threads_for(cost, DOD_DOMAIN_ZAZIVE);
}
template int threads_for_solve<int32_t>(const Context<int32_t>&);
template int threads_for_solve<int64_t>(const Context<int64_t>&);

template <class T, class I>
int32_t solve_part(const Context<I>& c, const Matrix<T>& x) {
  SolveTask<T, I> task = task_of<T, I>(c, x);
  const I part = c.solve_part;
  // The supernode, counted from 0, where the trailing rows begin. With 10 supernodes and number 8
  // in sn_of_col, it is 7: seven lie before and three are marked. If the marked rows aren't last,
  // it is 0, and the marked range covers all supernodes.
  const int64_t first = ends_with_marked_rows<I>(c) ? c.sn_of_col[c.n - c.n_trailing] - 1 : 0;
  const Range before{0, first}, marked{first, c.nsuper - first};
  if (part != 0 && factor_of<I>(c).schur) {
    // The second step is the whole solve with the Schur complement, the others leave it alone.
    task.forward = part == 1 ? before : part == 2 ? marked : kNoSupernodes;
    // The diagonal goes with the forward step, so that steps 1, 2 and 3 in a row apply it once to
    // each supernode.
    task.diagonal = task.forward;
    task.backward = part == 3 ? before : part == 2 ? marked : kNoSupernodes;
  } else {
    set_steps(task, part, false, wants_part(c.vazav) ? marked : kAllSupernodes, c.vazav[kPartial]);
  }
  return int32_t(solve(task));
}

template <class T, class I>
int32_t solve_wholly(Context<I>& c) {
  return WholeSolve<T, I>(c).run(false);
}
template <class T, class I>
int32_t try_out(Context<I> c) {
  // The context is a copy, so these zeros replace the caller's settings for the trial alone.
  I settings[64] = {};
  c.vazav = settings;
  const int32_t error = WholeSolve<T, I>(c).try_out();
  if (error != kDone || solver_of<I>(c).type->triangle) return error;
  settings[kOperation] = 2;
  // A new object is needed, as the constructor derives the sides and the operand from the
  // operation.
  return WholeSolve<T, I>(c).try_out();
}
template <class T, class I>
int32_t refine_solutions(Context<I>& c) {
  return WholeSolve<T, I>(c).run(true);
}

#define INSTANTIATE(p, I, Context, kind, T, R)                         \
  template int32_t to_factor_order<T, I>(const Context&);              \
  template int32_t from_factor_order<T, I>(const Context&);            \
  template int32_t solve_part<T, I>(const Context&, const Matrix<T>&); \
  template int32_t solve_wholly<T, I>(Context&);                       \
  template int32_t try_out<T, I>(Context);                             \
  template int32_t refine_solutions<T, I>(Context&);
DOD_ROZ_FOR_EACH(INSTANTIATE)

namespace {

// A context without a solver has the order of the rows itself.
template <class T, class I>
int32_t move_vectors(Step step, int32_t (*move)(const Context<I>&), const Context<I>& c) {
  if (c.rank != 0) return kDone;  // another process has them
  return c.solver ? run_step<T, I>(step, c, move) : move(c);
}

template <class T, class I>
int32_t solve_in_place(const Context<I>& given, bool chooses_threads) {
  return run_step<T, I>(Step::kSolve, given, [=](Context<I>& c) {
    // Has to come before solve_part, which copies the number of threads into its task.
    if (chooses_threads) c.nthreads = I(threads_for_solve<I>(c));
    return solve_part<T, I>(c, {static_cast<T*>(c.rhs), c.n, c.nrhs, c.n});
  });
}

}  // namespace
}  // namespace dod::roz

#define EXPORT(p, I, Context, kind, T, R)                                      \
  int32_t dod_roz_##p##roz_fwd_perm_sol_##kind(Context* c) {                   \
    using namespace dod::roz;                                                  \
    return move_vectors<T, I>(Step::kToFactor, to_factor_order<T, I>, *c);     \
  }                                                                            \
  int32_t dod_roz_##p##roz_bwd_perm_sol_##kind(Context* c) {                   \
    using namespace dod::roz;                                                  \
    return move_vectors<T, I>(Step::kFromFactor, from_factor_order<T, I>, *c); \
  }                                                                            \
  int32_t dod_roz_##p##roz_slv_omp_driver_##kind(Context* c) {                 \
    return dod::roz::solve_in_place<T, I>(*c, false);                          \
  }                                                                            \
  int32_t dod_roz_##p##roz_slv_omp_driver_nrhs_##kind(Context* c) {            \
    return dod::roz::solve_in_place<T, I>(*c, true);                           \
  }
DOD_ROZ_FOR_EACH(EXPORT)
