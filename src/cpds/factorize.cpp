// The numerical factorization: every process its subtrees by itself, then the fronts above with the
// others.
#include "src/roz/factorize.hpp"

#include "src/cpds/fronts.hpp"

namespace dod::cpds {
namespace {

template <class T, class I>
int32_t factorize_subtrees(roz::Kind kind, const Solver<I>& solver, const Factor<I>& factor,
                           const T* values, int threads, roz::Pivots& pivots) {
  const Plan<I>& plan = solver.plan;
  if (plan.own.n == 0) return roz::kDone;
  roz::FactorizationTask<T, I> task{};
  task.kind = kind;
  task.factor = plan.own.supernodes(reinterpret_cast<T*>(factor.l.get()),
                                    reinterpret_cast<T*>(factor.u.get()), factor.ipiv.get());
  task.updates = plan.own.updates();
  task.entries = plan.entries.entries(values);
  task.schedule = plan.own.schedule();
  task.threads = threads;
  task.prints_progress = solver.context.msglvl != 0 && solver.context.rank == 0;
  if (plan.own.nsuper > plan.supernodes) task.schur = plan.supernodes;
  const roz::FactorizationResult result = roz::factorize(task);
  pivots += result.pivots;
  return result.error > 0 ? int32_t(roz::kNotDefinite) : int32_t(result.error);
}

}  // namespace

template <class T, class I>
int32_t factorize(const roz::Call<I>& call, Solver<I>& solver) {
  const Communicator& all = solver.everybody();
  const Plan<I>& plan = solver.plan;
  roz::Context<I>& c = solver.context;
  Factor<I>& factor = solver.factors[call.mnum - 1];
  factor.complete = false;
  const int64_t size = sizeof(T), given = all.first() ? plan.values.start.back() : plan.values.own;
  int32_t error = provide(solver, {{&factor.l, plan.own.l_values() * size},
                                   {&factor.fronts, plan.factor_values * size},
                                   {&solver.schur, plan.schur_values * size}});
  if (error != roz::kDone) return error;
  const int64_t kept = c.bytes_now;
  Buffer<char> values, dealt, work;
  error = provide(solver, {{&values, plan.values.own * size},
                           {&dealt, all.first() ? given * size : 0},
                           {&work, FrontMemory<T, I>::work_values(plan) * size}});
  if (error != roz::kDone) return error;

  const auto as_values = [](const Buffer<char>& buffer) {
    return reinterpret_cast<T*>(buffer.get());
  };
  const Matrix<const T> matrix{static_cast<const T*>(call.a), int64_t(solver.ja.size()), 1, 1};
  plan.values.deal(all, matrix, as_values(dealt), as_values(values));
  const int threads = thread_count();
  const roz::Kind kind = solver.kind(call.vazav[roz::kPivoting]);
  roz::Pivots pivots;
  error = factorize_subtrees(kind, solver, factor, as_values(values), threads, pivots);
  const FrontMemory<T, I> memory{as_values(factor.fronts), as_values(solver.schur),
                                 as_values(values),        as_values(factor.l),
                                 as_values(work),          solver.messages.data()};
  for (size_t k = 0; k < plan.fronts.size(); ++k) {
    const FrontFactorizer<T, I> front(kind, solver, memory, int64_t(k), threads);
    front.assemble();
    error = std::min(error, front.factorize(pivots));
  }
  c.bytes_now = kept;

  error = all.least(error);
  int64_t counts[] = {pivots.replaced, pivots.positive, pivots.negative};
  all.sum(counts, 3);
  call.vazav[roz::kReplaced] = I(error == roz::kNotDefinite ? 1 : counts[0]);
  call.vazav[roz::kPositive] = I(counts[1]);
  call.vazav[roz::kNegative] = I(counts[2]);
  factor.complete = error == roz::kDone;
  return error;
}

#define INSTANTIATE(p, T)                                                     \
  template int32_t factorize<T>(const roz::Call<int32_t>&, Solver<int32_t>&); \
  template int32_t factorize<T>(const roz::Call<int64_t>&, Solver<int64_t>&);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::cpds
