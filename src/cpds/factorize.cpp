// The numerical factorization: every process its subtrees by itself, then the fronts above with the
// others.
#include "src/roz/factorize.hpp"

#include "src/cpds/fronts.hpp"

namespace dod::cpds {
namespace {

template <class T>
T* as_values(const Buffer<char>& buffer) {
  return reinterpret_cast<T*>(buffer.get());
}

// One way through the tree, which can be repeated.
template <class T, class I>
class Factorizer {
 public:
  Factorizer(const Solver<I>& solver, const Factor<I>& factor, const T* values, T* work, I pivoting)
      : solver_(solver),
        plan_(solver.plan),
        kind_(solver.kind(pivoting)),
        threads_(thread_count()),
        factor_(factor) {
    T *const fronts = as_values<T>(factor.fronts), *const schur = as_values<T>(solver.schur);
    memory_ = {{fronts, fronts + plan_.factor_values},
               {schur, schur + plan_.schur_values},
               factor.pivots() + plan_.own.n,
               values,
               as_values<T>(factor.l),
               as_values<T>(factor.u),
               work,
               const_cast<Message*>(solver.messages.data())};
  }

  // Returns the worst error of all processes, and their pivots.
  int32_t run(Real<T> least_pivot, roz::Pivots& pivots) const {
    pivots = {};
    int32_t error = factorize_subtrees(least_pivot, pivots);
    for (size_t k = 0; k < plan_.fronts.size(); ++k) {
      const FrontFactorizer<T, I> front(kind_, solver_, memory_, int64_t(k), threads_);
      front.assemble();
      error = std::min(error, front.factorize(least_pivot, pivots));
    }
    const Communicator& all = solver_.everybody();
    int64_t counts[] = {pivots.replaced, pivots.positive, pivots.negative};
    all.sum(counts, 3);
    pivots.replaced = counts[0], pivots.positive = counts[1], pivots.negative = counts[2];
    return all.least(error);
  }

 private:
  int32_t factorize_subtrees(Real<T> least_pivot, roz::Pivots& pivots) const {
    if (plan_.own.n == 0) return roz::kDone;
    roz::FactorizationTask<T, I> task{};
    task.kind = kind_;
    task.factor =
        plan_.own.supernodes(as_values<T>(factor_.l), as_values<T>(factor_.u), factor_.pivots());
    task.updates = plan_.own.updates();
    task.entries = plan_.entries.entries(memory_.values);
    task.schedule = plan_.own.schedule();
    task.threads = threads_;
    task.least_pivot = least_pivot;
    task.prints_progress = solver_.context.msglvl != 0 && solver_.context.rank == 0;
    if (plan_.own.nsuper > plan_.supernodes) task.schur = plan_.supernodes;
    const roz::FactorizationResult result = roz::factorize(task);
    pivots += result.pivots;
    return result.error > 0 ? int32_t(roz::kNotDefinite) : int32_t(result.error);
  }

  const Solver<I>& solver_;
  const Plan<I>& plan_;
  const roz::Kind kind_;
  const int threads_;
  const Factor<I>& factor_;
  FrontMemory<T, I> memory_;
};

// What every process has in use, for the user.
template <class I>
void report_use(Solver<I>& solver) {
  const roz::Context<I>& c = solver.context;
  if (c.msglvl != 1) return;
  const Communicator& all = solver.everybody();
  Array<int64_t>& bytes = solver.memory_report;
  std::fill(bytes.begin(), bytes.end(), 0);
  bytes[all.rank()] = c.bytes_now;
  all.sum(bytes.data(), all.size());
  for (int p = 0; p < all.size() && all.first(); ++p) {
    std::printf("Memory allocated on phase %3d on Rank # %d\t%4.4lf MB\n", 22, p,
                double(bytes[p]) * 0x1p-20);
  }
}

}  // namespace

template <class T, class I>
int32_t factorize(const roz::Call<I>& call, Solver<I>& solver) {
  const Communicator& all = solver.everybody();
  const Plan<I>& plan = solver.plan;
  roz::Context<I>& c = solver.context;
  Factor<I>& factor = solver.factors[call.mnum - 1];
  factor.complete = false;
  const int64_t size = sizeof(T), given = all.first() ? int64_t(solver.ja.size()) : 0,
                dealt_values = all.first() ? plan.values.start.back() : 0;
  const int triangles = solver.triangles();
  int32_t error =
      provide(solver, {{&factor.l, plan.own.l_values() * size},
                       {&factor.u, triangles > 1 ? plan.own.u_values() * size : 0},
                       {&factor.ipiv, (plan.own.n + plan.front_rows) * int64_t(sizeof(I))},
                       {&factor.fronts, triangles * plan.factor_values * size},
                       {&factor.values, given * size},
                       {&solver.schur, triangles * plan.schur_values * size}});
  if (error != roz::kDone) return error;
  const int64_t kept = c.bytes_now;
  Buffer<char> values, dealt, work;
  error = provide(solver, {{&values, plan.values.own * size},
                           {&dealt, dealt_values * size},
                           {&work, FrontMemory<T, I>::work_values(plan, triangles) * size}});
  if (error != roz::kDone) return error;
  report_use(solver);

  // Pivots and their substitutes are measured by the largest value.
  double largest = 0;
  T* const scaled = as_values<T>(factor.values);
  error = together(all, [&] {
    if (!all.first()) return roz::kDone;
    factor.scaling = solver.scaling;
    largest = scale(solver.pattern(), solver.columns, static_cast<const T*>(call.a), thread_count(),
                    factor.scaling, scaled);
    const bool definite = solver.type->factorization == roz::Factorization::kCholesky;
    return definite || (largest > 0 && std::isfinite(largest)) ? roz::kDone : roz::kNotSolved;
  });
  all.broadcast(&largest, 1);
  roz::Pivots pivots;
  if (error == roz::kDone) {
    plan.values.deal(all, Matrix<const T>{scaled, given, 1, 1}, as_values<T>(dealt),
                     as_values<T>(values));
    const Factorizer<T, I> factorizer(solver, factor, as_values<T>(values), as_values<T>(work),
                                      call.vazav[roz::kPivoting]);
    constexpr Real<T> epsilon = std::numeric_limits<Real<T>>::epsilon();
    error = factorizer.run(100 * epsilon * Real<T>(largest), pivots);
    if (error == roz::kDone && pivots.replaced > 0) {
      // Where pivots vanish, others are nearly rounding errors. Larger substitutes are errors of a
      // kind that refinement takes away.
      error = factorizer.run(std::sqrt(epsilon) * Real<T>(largest), pivots);
    }
  }
  c.bytes_now = kept;
  call.vazav[roz::kReplaced] = I(error == roz::kNotDefinite ? 1 : pivots.replaced);
  call.vazav[roz::kPositive] = I(pivots.positive);
  call.vazav[roz::kNegative] = I(pivots.negative);
  factor.complete = error == roz::kDone;
  return error;
}

#define INSTANTIATE(p, T)                                                     \
  template int32_t factorize<T>(const roz::Call<int32_t>&, Solver<int32_t>&); \
  template int32_t factorize<T>(const roz::Call<int64_t>&, Solver<int64_t>&);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::cpds
