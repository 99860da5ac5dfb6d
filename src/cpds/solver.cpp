// dod_cpds_zazive: the phases of the distributed solver, which all processes call together.
#include "src/cpds/solver.hpp"

#include <dod/serv.h>
#include <omp.h>

#include "src/cpds/mpi.hpp"
#include "src/service/settings.hpp"

namespace dod::cpds {

int thread_count() { return threads_beside_mpi(DOD_DOMAIN_ZAZIVE); }

namespace {

// A region inside another one gets one thread, unless the program allows several levels.
int32_t threads_for_region() {
  if (omp_in_parallel() && omp_get_max_active_levels() < 2) return 1;
  return dod_serv_get_max_threads();
}

template <class I>
Solver<I>*& solver_in(void** handle) {
  return reinterpret_cast<Solver<I>*&>(handle[0]);
}

// Settings on which the processes' messages depend.
constexpr int kShared[] = {5, 7, 11, 12, 20, 27, 30, 34, 35, 36, 39, 59};

// Whether all processes mean the same call; the worst of their errors if not.
template <class I>
int32_t compare(const roz::Call<I>& call, const Communicator& all, int32_t error) {
  constexpr int kArguments = 6, kCount = kArguments + int(std::size(kShared));
  int64_t values[2 * kCount + 1] = {call.phase, call.n,      call.mtype,
                                    call.nrhs,  call.maxfct, call.mnum};
  for (int i = kArguments; i < kCount; ++i) values[i] = call.vazav[kShared[i - kArguments]];
  for (int i = 0; i < kCount; ++i) values[kCount + i] = -values[i];
  values[2 * kCount] = error;
  all.least(values, int64_t(std::size(values)));
  for (int i = 0; i < kCount; ++i) {
    if (values[i] != -values[kCount + i]) return roz::kBadInput;
  }
  return int32_t(values[2 * kCount]);
}

// What doesn't exist here yet is refused: marked rows, blocks, factors on disk.
template <class I>
bool supported(const roz::Call<I>& call) {
  const I* const vazav = call.vazav;
  return vazav[roz::kPartial] == 0 && vazav[roz::kSchur] == 0 && vazav[36] == 0 &&
         vazav[roz::kOutOfCore] == 0;
}

// A new solver with its processes.
template <class I>
int32_t create(const roz::Call<I>& call, int32_t handle, Communicator& all,
               std::unique_ptr<Solver<I>>& solver) {
  constexpr int kHalvings = 32;
  const int32_t error = together(all, [&] {
    solver = std::make_unique<Solver<I>>();
    solver->teams.reserve(kHalvings);
    solver->messages.resize(2 * all.size());
    solver->memory_report.resize(3 * all.size());
    solver->factors.resize(call.maxfct);
    return roz::kDone;
  });
  if (error != roz::kDone) return error;
  solver->handle = handle;
  solver->type = roz::find_type(call.mtype);
  solver->single = call.vazav[roz::kSingle] == 1;
  roz::Context<I>& c = solver->context;
  c.solver = solver.get();
  c.order = call.n;
  c.n = c.n_expanded = call.n;
  c.comm = handle;
  c.rank = all.rank();
  c.nranks = all.size();
  c.mtype = call.mtype;
  c.msglvl = call.msglvl;

  const int me = all.rank();
  Group group{0, all.size()};
  Communicator processes = std::move(all);
  do {
    const int half = group.half(1).has(me);
    solver->teams.emplace_back(group, std::move(processes));
    processes = solver->teams.back().all.split(half);
    group = group.half(half);
  } while (group.size > 1);
  return error;
}

template <class I>
Operation operation_of(const I* vazav) {
  const I operation = vazav[roz::kOperation];
  return operation == 1   ? Operation::kConjugated
         : operation == 2 ? Operation::kTransposed
                          : Operation::kPlain;
}

template <class T, class I>
int32_t factorize_and_solve(const roz::Phases& phases, const roz::Call<I>& call,
                            Solver<I>& solver) {
  const int64_t n = call.n;
  if (phases.factorizes()) {
    if (const int32_t error = factorize<T>(call, solver)) return error;
  }
  if (!phases.solves() || call.nrhs == 0) return roz::kDone;
  const Matrix<const T> b{static_cast<const T*>(call.b), n, call.nrhs, n};
  const bool in_place = call.vazav[roz::kInPlace] == 1;
  const Matrix<T> x{static_cast<T*>(in_place ? call.b : call.x), n, call.nrhs, n};
  const Solve how{call.mnum - 1, operation_of(call.vazav), phases.part};
  if (call.vazav[7] <= 0 || phases.part != 0) return solve<T>(solver, how, b, x);

  // The refinement needs the right-hand sides as they were.
  const int64_t kept = solver.context.bytes_now, count = call.nrhs * n;
  const bool copies = in_place && solver.everybody().first();
  Buffer<char> copy;
  int32_t error = provide(solver, {{&copy, copies ? count * int64_t(sizeof(T)) : 0}});
  if (error != roz::kDone) return error;
  T* const sides = reinterpret_cast<T*>(copy.get());
  if (copies) std::copy_n(b.data, count, sides);
  error = solve<T>(solver, how, b, x);
  if (error == roz::kDone) {
    error = refine<T>(call, solver, {copies ? sides : b.data, n, call.nrhs, n}, x);
  }
  solver.context.bytes_now = kept;
  return error;
}

// What this process alone can find wrong.
template <class I>
int32_t check(const roz::Phases& phases, const roz::Call<I>& call, const Solver<I>* solver,
              int32_t handle, bool first) {
  const roz::MatrixType* const type = roz::find_type(call.mtype);
  if (!type || !supported(call) || call.n < 1 || call.maxfct < 1 || call.nrhs < 0 ||
      call.mnum < 1 || call.mnum > call.maxfct) {
    return roz::kBadInput;
  }
  if (phases.first > 1) {
    if (!solver || solver->handle != handle || solver->type != type ||
        solver->context.order != call.n || solver->single != (call.vazav[roz::kSingle] == 1) ||
        call.mnum > int64_t(solver->factors.size())) {
      return roz::kBadInput;
    }
    if (phases.first == 3 && !solver->factors[call.mnum - 1].complete) return roz::kBadInput;
  }
  if (!first) return roz::kDone;
  const bool solves = phases.solves() && call.nrhs > 0;
  if (phases.factorizes() || (solves && call.vazav[7] > 0)) {
    if (!call.a) return roz::kBadInput;
  }
  if (solves && (!call.b || (!call.x && call.vazav[roz::kInPlace] != 1))) return roz::kBadInput;
  return roz::kDone;
}

template <class I>
int32_t run(void** handle, const roz::Call<I>& call, int32_t comm) {
  Communicator all;
  if (!connect(comm, all)) return roz::kBadInput;
  Solver<I>*& solver = solver_in<I>(handle);
  const auto keep = [&](std::unique_ptr<Solver<I>> other) {
    delete solver;
    solver = other.release();
    handle[1] = solver ? &solver->context : nullptr;
  };
  const roz::Phases* const phases = roz::find_phases(call.phase);
  const bool ends = call.phase == -1;
  int32_t error = ends     ? roz::kDone
                  : phases ? check(*phases, call, solver, comm, all.first())
                           : roz::kBadInput;
  error = compare(call, all, error);
  if (error != roz::kDone) return error;
  if (ends) {
    keep(nullptr);
    return roz::kDone;
  }
  if (phases->first == 1) {
    keep(nullptr);
    std::unique_ptr<Solver<I>> analysed;
    error = create(call, comm, all, analysed);
    if (error != roz::kDone) return error;
    Gathered<I> whole;
    error = gather(call, *analysed, whole);
    if (error == roz::kDone) error = analyse(whole.call, *analysed);
    if (error != roz::kDone) return error;
    keep(std::move(analysed));
  }
  if (phases->last == 1) return roz::kDone;
  roz::Context<I>& c = solver->context;
  c.vazav = call.vazav;
  c.msglvl = call.msglvl;
  c.phase = call.phase;
  c.nrhs = call.nrhs;
  c.matrix_index = call.mnum - 1;
  Gathered<I> whole;
  error = gather(call, *solver, whole);
  if (error == roz::kDone) {
    error = with_element(
        *solver, [&]<class T>(T) { return factorize_and_solve<T>(*phases, whole.call, *solver); });
  }
  if (error == roz::kDone && phases->solves()) error = distribute(whole, *solver, call);
  return error;
}

}  // namespace
}  // namespace dod::cpds

#define EXPORT(p, I)                                                                             \
  void dod_cpds_##p##zazive(void** handle, const I* maxfct, const I* mnum, const I* mtype,       \
                            const I* phase, const I* n, const void* a, const I* ia, const I* ja, \
                            I* perm, const I* nrhs, I* vazav, const I* msglvl, void* b, void* x, \
                            I* error, const int32_t* comm) {                                     \
    *error = dod::cpds::run<I>(                                                                  \
        handle,                                                                                  \
        {*maxfct, *mnum, *mtype, *phase, *n, a, ia, ja, perm, *nrhs, vazav, *msglvl, b, x},      \
        *comm);                                                                                  \
  }                                                                                              \
  void dod_cpds_##p##cpds_get_num_threads(I* threads) {                                          \
    *threads = dod::cpds::threads_for_region();                                                  \
  }
DOD_ROZ_FOR_EACH_WIDTH(EXPORT)
