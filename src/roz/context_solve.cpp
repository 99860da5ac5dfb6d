// The solve on a solver's context, between the caller's order of rows and the factor's.
#include <algorithm>
#include <bit>

#include "src/roz/context.hpp"
#include "src/roz/refine.hpp"
#include "src/roz/steps.hpp"
#include "src/service/team.hpp"

namespace dod::roz {
namespace {

enum class Vectors { kRightHandSides, kSolutions };

// The right-hand sides in the caller's order and in the factor's. A partial solve carries only the
// last rows of the factor's order. Where the marked ones aren't these, it takes and gives them
// alone.
template <class T, class I>
struct Sides {
  Matrix<T> inside;
  const I* perm;
  const int32_t* scale = nullptr;
  int64_t skipped = 0;
  const char* marked = nullptr;  // 1 for the caller's rows that count; null for all
  int threads;

  Sides(const Context<I>& c, Vectors vectors, bool partial) {
    const int64_t n = c.is_vbsr ? c.n_expanded : c.n;
    inside = {static_cast<T*>(c.rhs), n, c.nrhs, n};
    perm = c.is_vbsr ? c.vbsr_perm : c.perm;
    // What goes from one step of a solve to the next is neither.
    const bool solutions = vectors == Vectors::kSolutions,
               outside = c.solve_part == 0 || c.solve_part == (solutions ? 3 : 1);
    if (c.solver && outside) {
      const bool transposed = c.vazav[kOperation] == 1 || c.vazav[kOperation] == 2;
      const Scaling& scaling = factor_of<I>(c).scaling;
      // The solution belongs to the matrix's columns, the right-hand sides to its rows; with the
      // transposed matrix it is the other way round.
      const bool by_rows = solutions == transposed;
      scale = by_rows ? scaling.of_rows() : scaling.of_columns();
      const Array<I>& rows = layout_of<I>(c).row_perm;
      if (by_rows && !rows.empty()) perm = rows.data();
    }
    if (partial && ends_with_marked_rows<I>(c)) {
      skipped = n - c.n_trailing;
    } else if (partial && outside) {
      marked = solver_of<I>(c).marked.data();
    }
    const double bytes = 2.0 * sizeof(T) * double(n) * double(c.nrhs);
    threads = std::min<int>(int(c.nthreads), threads_for({.bytes = bytes}, DOD_DOMAIN_ZAZIVE));
  }

  // Calls move(caller's element, element inside, its factor's exponent) for what is carried.
  template <class Move>
  void each(void* outside, const Move& move) const {
    const Matrix<T> x{static_cast<T*>(outside), inside.rows, inside.columns, inside.rows};
    split(inside.rows - skipped, threads, [&](Slice some) {
      for (int64_t j = 0; j < x.columns; ++j) {
        for (int64_t i = skipped + some.start; i < skipped + some.start + some.length; ++i) {
          if (marked && !marked[perm[i]]) continue;
          move(x(perm[i], j), inside(i, j), scale ? scale[perm[i]] : 0);
        }
      }
    });
  }
};

template <class T, class I>
int32_t to_factor_order(const Context<I>& c) {
  if (c.rank != 0) return kDone;
  const I part = c.vazav[kPartial];
  const Sides<T, I> sides(c, Vectors::kRightHandSides, part == 1 || part == 2);
  const int64_t zeros = sides.marked ? sides.inside.rows : sides.skipped;
  for (int64_t j = 0; j < c.nrhs; ++j) std::fill_n(sides.inside.at(0, j), zeros, T(0));
  sides.each(c.b, [](const T& outside, T& inside, int exponent) {
    inside = times_power(outside, exponent);
  });
  return kDone;
}

template <class T, class I>
int32_t from_factor_order(const Context<I>& c) {
  if (c.rank != 0) return kDone;
  const I part = c.vazav[kPartial];
  const Sides<T, I> sides(c, Vectors::kSolutions, part == 1 || part == 3);
  sides.each(c.vazav[kInPlace] ? c.b : c.x, [](T& outside, const T& inside, int exponent) {
    outside = times_power(inside, exponent);
  });
  return kDone;
}

template <class T, class I>
SolveTask<T, I> task_of(const Context<I>& c, const Matrix<T>& x) {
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
  explicit WholeSolve(const Context<I>& c) : c_(c), n_(c.n) {
    const Solver<I>& solver = solver_of<I>(c);
    const Factor<I>& factor = factor_of<I>(c);
    const Operation operation = operation_of(c.vazav);
    system_.a = {solver.pattern(), static_cast<const T*>(c.a_values), solver.type->hermitian,
                 operation, &solver.columns};
    system_.row_exponents = factor.scaling.of_rows();
    system_.column_exponents = factor.scaling.of_columns();
    b_rows_ = layout_of<I>(c).rows();
    x_rows_ = c.perm;
    // The solution belongs to the rows where the transposed matrix is meant.
    if (operation != Operation::kPlain) {
      std::swap(system_.row_exponents, system_.column_exponents);
      std::swap(b_rows_, x_rows_);
    }
    system_.trust = factor.trust;
    system_.solve = [this](const Matrix<const T>& b, const Matrix<T>& x) {
      SolveTask<T, I> task = task_of<T, I>(c_, x);
      task.b = b;
      task.b_rows = b_rows_;
      task.x_rows = x_rows_;
      return int32_t(solve(task));
    };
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
    if (has_solutions && wants_part(vazav)) return kBadInput;
    Request request{{vazav[kRefinement], vazav[kTolerance]}, has_solutions, vazav[kResidual] < 0};

    const int64_t nrhs = c_.nrhs;
    const bool takes_marked = part == 1 || part == 2, gives_marked = part == 1 || part == 3;
    const int64_t scaled = system_.row_exponents ? n_ * request.together(nrhs) : 0,
                  chosen = takes_marked ? n_ * nrhs : 0;
    const Buffer<T> memory = allocate<T>(scaled + chosen);
    if (!memory) return kNoMemory;
    const auto columns = [&]<class V>(V* data) { return Matrix<V>{data, n_, nrhs, n_}; };
    Matrix<const T> b = columns(static_cast<const T*>(c_.b));
    if (takes_marked) {
      const Matrix<T> marked = columns(memory.get() + scaled);
      std::fill_n(marked.data, chosen, T(0));
      copy(b, marked, true);
      b = marked;
    }
    const Matrix<T> x = columns(static_cast<T*>(c_.rhs)),
                    outside =
                        columns(static_cast<T*>(vazav[kInPlace] && !has_solutions ? c_.b : c_.x));
    if (has_solutions) copy(outside, x, false);
    if (const int32_t error = solve_scaled(system_, b, x, memory.get(), request)) return error;
    copy(x, outside, gives_marked);

    // Calls that share their settings only read them, unless there is something to tell.
    if (vazav[kRefined] != request.corrections) vazav[kRefined] = I(request.corrections);
    if (request.wants_norm) vazav[kResidual] = I(std::bit_cast<uint32_t>(request.norm));
    return kDone;
  }

 private:
  // Of all rows, or of the marked ones alone.
  void copy(const Matrix<const T>& from, const Matrix<T>& to, bool marked_only) const {
    const Array<char>& marked = solver_of<I>(c_).marked;
    const double bytes = 2.0 * sizeof(T) * double(n_) * double(from.columns);
    split(n_, std::min(int(c_.nthreads), threads_for({.bytes = bytes}, DOD_DOMAIN_ZAZIVE)),
          [&](Slice some) {
            for (int64_t j = 0; j < from.columns; ++j) {
              if (!marked_only)
                std::copy_n(from.at(some.start, j), some.length, to.at(some.start, j));
              for (int64_t i = some.start; marked_only && i < some.start + some.length; ++i) {
                if (marked[i]) to(i, j) = from(i, j);
              }
            }
          });
  }

  const Context<I>& c_;
  const int64_t n_;
  const I *b_rows_, *x_rows_;  // the caller's rows in each place of the factor
  LinearSystem<T, I> system_;
};

}  // namespace

template <class I>
int threads_for_solve(const Context<I>& c) {
  const double multiplications =
      2.0 * double(c.l_ptr[c.n] - 1) * double(c.nrhs) * (solver_of<I>(c).type->complex ? 4 : 1);
  return threads_for({.multiplications = multiplications}, DOD_DOMAIN_ZAZIVE);
}
template int threads_for_solve<int32_t>(const Context<int32_t>&);
template int threads_for_solve<int64_t>(const Context<int64_t>&);

template <class T, class I>
int32_t solve_part(const Context<I>& c, const Matrix<T>& x) {
  SolveTask<T, I> task = task_of<T, I>(c, x);
  const I part = c.solve_part;
  const int64_t first = ends_with_marked_rows<I>(c) ? c.sn_of_col[c.n - c.n_trailing] - 1 : 0;
  const Range before{0, first}, marked{first, c.nsuper - first};
  if (part != 0 && factor_of<I>(c).schur) {
    // The second step is the whole solve with the Schur complement, the others leave it alone.
    task.forward = part == 1 ? before : part == 2 ? marked : kNoSupernodes;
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
int32_t refine_solutions(Context<I>& c) {
  return WholeSolve<T, I>(c).run(true);
}

#define INSTANTIATE(p, I, Context, kind, T, R)                         \
  template int32_t solve_part<T, I>(const Context&, const Matrix<T>&); \
  template int32_t solve_wholly<T, I>(Context&);                       \
  template int32_t refine_solutions<T, I>(Context&);
DOD_ROZ_FOR_EACH(INSTANTIATE)

}  // namespace dod::roz

#define EXPORT(p, I, Context, kind, T, R)                                                  \
  int32_t dod_roz_##p##roz_fwd_perm_sol_##kind(Context* c) {                               \
    return dod::roz::to_factor_order<T, I>(*c);                                            \
  }                                                                                        \
  int32_t dod_roz_##p##roz_bwd_perm_sol_##kind(Context* c) {                               \
    return dod::roz::from_factor_order<T, I>(*c);                                          \
  }                                                                                        \
  int32_t dod_roz_##p##roz_slv_omp_driver_##kind(Context* c) {                             \
    return dod::roz::solve_part<T, I>(*c, {static_cast<T*>(c->rhs), c->n, c->nrhs, c->n}); \
  }                                                                                        \
  int32_t dod_roz_##p##roz_slv_omp_driver_nrhs_##kind(Context* given) {                    \
    Context c = *given;                                                                    \
    c.nthreads = dod::roz::threads_for_solve<I>(c);                                        \
    return dod_roz_##p##roz_slv_omp_driver_##kind(&c);                                     \
  }
DOD_ROZ_FOR_EACH(EXPORT)
