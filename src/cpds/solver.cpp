// dod_cpds_zazive: the phases of the distributed solver, which all processes call together.
#include "src/cpds/solver.hpp"

#include <dod/serv.h>
#include <omp.h>

#include "src/cpds/input.hpp"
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

// Settings on which the processes' messages depend.
constexpr int kShared[] = {5, 7, 11, 12, 20, 25, 27, 30, 34, 35, 39, 59};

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

// A new solver with its processes, which it can reach as long as it lives.
template <class I>
int32_t create(const roz::Call<I>& call, int32_t handle, const Communicator& all,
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
  solver->communicator = all.number();
  solver->type = roz::find_type(call.mtype);
  solver->single = call.vazav[roz::kSingle] == 1;
  roz::Context<I>& c = solver->context;
  c.solver = static_cast<roz::AnySolver*>(solver.get());
  c.order = call.n;
  c.n = c.n_expanded = call.n;
  c.comm = handle;
  c.rank = all.rank();
  c.nranks = all.size();
  c.mtype = call.mtype;
  c.msglvl = call.msglvl;

  const int me = all.rank();
  Group group{0, all.size()};
  Communicator processes = all.split(0);
  do {
    const int half = group.half(1).has(me);
    solver->teams.emplace_back(group, std::move(processes));
    processes = solver->teams.back().all.split(half);
    group = group.half(half);
  } while (group.size > 1);
  return error;
}

// The arrays with which process 0 solves: the caller's or, where these won't do, copies.
template <class T, class I>
class SolveArrays {
 public:
  // A solve that `may_fail` leaves the right-hand sides as they are then.
  SolveArrays(const roz::Call<I>& call, const Solver<I>& solver, bool may_fail)
      : marked_(solver.marked), n_(call.n), count_(call.n * call.nrhs) {
    const I part = call.vazav[roz::kPartial];
    const bool in_place = call.vazav[roz::kInPlace] == 1, first = solver.everybody().first();
    given_ = static_cast<const T*>(call.b);
    wanted_ = static_cast<T*>(in_place ? call.b : call.x);
    // What goes from one step of a solve to the next has all rows.
    const int step = roz::find_phases(call.phase)->part;
    takes_marked_ = first && step <= 1 && (part == 1 || part == 2);
    gives_marked_ = first && step % 3 == 0 && (part == 1 || part == 3);
    gives_later_ = gives_marked_ || (first && in_place && may_fail);
  }

  int32_t provide(Solver<I>& solver) {
    const int64_t bytes = count_ * int64_t(sizeof(T));
    const int32_t error = together(solver.everybody(), [&] {
      return (takes_marked_ || gives_marked_) && marked_.empty() ? roz::kBadInput : roz::kDone;
    });
    if (error != roz::kDone) return error;
    return cpds::provide(solver,
                         {{&b_, takes_marked_ ? bytes : 0}, {&x_, gives_later_ ? bytes : 0}});
  }

  Matrix<const T> b(int64_t nrhs) const {
    T* const copy = reinterpret_cast<T*>(b_.get());
    for (int64_t k = 0; k < count_ && takes_marked_; ++k) {
      copy[k] = marked_[k % n_] ? given_[k] : T(0);
    }
    return {takes_marked_ ? copy : given_, n_, nrhs, n_};
  }
  Matrix<T> x(int64_t nrhs) const {
    return {gives_later_ ? reinterpret_cast<T*>(x_.get()) : wanted_, n_, nrhs, n_};
  }
  void give(const Matrix<T>& x) const {
    for (int64_t k = 0; k < count_ && gives_later_; ++k) {
      if (!gives_marked_ || marked_[k % n_]) wanted_[k] = x.data[k];
    }
  }

 private:
  const Array<char>& marked_;
  const int64_t n_, count_;
  const T* given_;
  T* wanted_;
  // Whether only the marked rows of the right-hand sides count, or those of the solution; and
  // whether this comes to where it belongs in the end.
  bool takes_marked_, gives_marked_, gives_later_;
  Buffer<char> b_, x_;
};

// `gives` becomes true if the solution is to reach the caller. The best one that was found does so,
// too, unless it would replace the right-hand sides.
template <class T, class I>
int32_t factorize_and_solve(const roz::Phases& phases, const roz::Call<I>& call, Solver<I>& solver,
                            bool& gives) {
  if (phases.factorizes()) {
    roz::Context<I>& c = solver.context;
    void* const given = std::exchange(c.a_values, const_cast<void*>(call.a));
    int32_t error = take_values<T>(solver);
    c.a_values = given;
    if (error == roz::kDone) error = factorize<T>(solver);
    if (error != roz::kDone) return error;
  }
  if (!phases.solves() || call.nrhs == 0) return roz::kDone;
  const int64_t kept = solver.context.bytes_now;
  const bool looks =
      phases.part == 0 && roz::looks_at_solutions(call.vazav, solver.factors[call.mnum - 1].trust);
  SolveArrays<T, I> arrays(call, solver, looks);
  int32_t error = arrays.provide(solver);
  if (error != roz::kDone) return error;
  const Matrix<const T> b = arrays.b(call.nrhs);
  const Matrix<T> x = arrays.x(call.nrhs);
  error = looks
              ? solve_wholly<T>(solver, b, x)
              : solve<T>(solver, {call.mnum - 1, roz::operation_of(call.vazav), phases.part}, b, x);
  gives = error == roz::kDone || (error == roz::kNotSolved && call.vazav[roz::kInPlace] != 1);
  if (gives) arrays.give(x);
  solver.context.bytes_now = kept;
  return error;
}

// What this process alone can find wrong.
template <class I>
int32_t check(const roz::Phases& phases, const roz::Call<I>& call, const Solver<I>* solver,
              const Communicator& all) {
  const roz::MatrixType* const type = roz::find_type(call.mtype);
  // Values can't be blocks themselves.
  if (!type || call.vazav[roz::kBlocks] > 1 || call.n < 1 || call.maxfct < 1 || call.nrhs < 0 ||
      call.mnum < 1 || call.mnum > call.maxfct) {
    return roz::kBadInput;
  }
  // A Schur complement takes the place of the solution.
  if (phases.factorizes() && phases.solves() && roz::wants_schur(call.vazav)) {
    return roz::kBadInput;
  }
  if (phases.first > 1) {
    if (!solver || solver->communicator != all.number() || solver->type != type ||
        solver->context.order != call.n || solver->single != (call.vazav[roz::kSingle] == 1) ||
        call.mnum > int64_t(solver->factors.size())) {
      return roz::kBadInput;
    }
    const bool possible = phases.first < 3 || solver->factors[call.mnum - 1].can_solve(phases.part);
    if (!possible) return roz::kBadInput;
  }
  const I places = call.vazav[kPlaces];
  if (places < kOnFirst || places > kToAll) return roz::kBadInput;
  if (!all.first() || places != kOnFirst) return roz::kDone;
  const bool solves = phases.solves() && call.nrhs > 0;
  if (phases.factorizes() && !call.a) return roz::kBadInput;
  if (solves && (!call.b || (!call.x && call.vazav[roz::kInPlace] != 1))) return roz::kBadInput;
  return roz::kDone;
}

template <class I>
int32_t run(void** handle, const roz::Call<I>& call, int32_t comm) {
  auto* solver = roz::solver_at<Solver<I>>(handle[0]);
  const bool fits = solver || !handle[0];
  const auto keep = [&](std::unique_ptr<Solver<I>> other) {
    delete solver;
    solver = other.release();
    handle[0] = static_cast<roz::AnySolver*>(solver);
    handle[1] = solver ? &solver->context : nullptr;
  };
  const roz::Phases* const phases = roz::find_phases(call.phase);
  const bool ends = call.phase == -1;
  Communicator all;
  if (!connect(comm, all)) {
    // A program may release its solver after MPI or the communicator.
    if (!ends || !fits) return roz::kBadInput;
    keep(nullptr);
    return roz::kDone;
  }
  int32_t error = roz::kBadInput;
  if (fits && ends) error = roz::kDone;
  if (fits && phases) error = check(*phases, call, solver, all);
  error = compare(call, all, error);
  if (error != roz::kDone) return error;
  if (ends) {
    keep(nullptr);
    return roz::kDone;
  }
  std::unique_ptr<Solver<I>> analysed;
  if (phases->first == 1) {
    keep(nullptr);
    error = create(call, comm, all, analysed);
    if (error != roz::kDone) return error;
  }
  Gathered<I> whole;
  error = gather(*phases, call, analysed ? *analysed : *solver, whole);
  if (error != roz::kDone) return error;
  if (analysed) {
    error = analyse(whole.call, *analysed);
    if (error != roz::kDone) return error;
    keep(std::move(analysed));
  }
  roz::Context<I>& c = solver->context;
  c.vazav = call.vazav;
  c.msglvl = call.msglvl;
  c.phase = call.phase;
  c.nrhs = call.nrhs;
  c.x = phases->solves() ? nullptr : call.x;  // room for a Schur complement
  c.matrix_index = call.mnum - 1;
  // Rows that are put together are gone after this call.
  c.a_values = call.vazav[kPlaces] == kOnFirst ? const_cast<void*>(call.a) : nullptr;
  if (phases->last == 1) return roz::kDone;
  bool gives = false;
  error = with_element(*solver, [&]<class T>(T) {
    return factorize_and_solve<T>(*phases, whole.call, *solver, gives);
  });
  if (gives) distribute(whole, *solver, call);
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
