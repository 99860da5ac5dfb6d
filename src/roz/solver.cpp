// The road from a caller's matrix to the solution: dod_roz_zazive runs the steps on the context
// that its handle keeps.
#include "src/roz/solver.hpp"

#include <algorithm>

#include "core/roz/matching.hpp"
#include "src/roz/dissect.hpp"
#include "src/service/team.hpp"

namespace dod::roz {
namespace {

// Scales the matrix and finds large entries for its diagonal. Does nothing to a singular one.
template <class T, class I>
void prepare(const Pattern<I>& pattern, const void* a, Preparation<I>& prepared) {
  const Costs<I> costs = costs_of(pattern, static_cast<const T*>(a));
  Matcher<I> matcher(costs);
  if (!matcher.run()) return;
  // Powers of two change no digits.
  const auto factor = [](double logarithm) {
    constexpr double kMost = std::numeric_limits<Real<T>>::max_exponent - 2;
    return std::ldexp(Real<T>(1), int(std::lround(std::clamp(logarithm, -kMost, kMost))));
  };
  const int64_t n = pattern.n;
  prepared.scale.resize((pattern.triangle ? 1 : 2) * n * sizeof(Real<T>));
  Real<T>* const scale = reinterpret_cast<Real<T>*>(prepared.scale.data());
  if (pattern.triangle) {
    for (int64_t i = 0; i < n; ++i) {
      scale[i] = factor((matcher.row_scale(i) + matcher.column_scale(i)) / 2);
    }
    prepared.mate = pair_rows(costs, matcher);
  } else {
    for (int64_t i = 0; i < n; ++i) {
      scale[i] = factor(matcher.column_scale(i));
      scale[n + i] = factor(matcher.row_scale(i));
    }
    prepared.moved_to = matcher.columns();
  }
}

// The steps for one type of elements.
template <class I>
struct Steps {
  int64_t size;  // of an element
  void (*prepare)(const Pattern<I>&, const void*, Preparation<I>&);
  int32_t (*factorize)(Context<I>*);
  int32_t (*to_factor_order)(Context<I>*);
  int32_t (*solve)(Context<I>*);
  int32_t (*from_factor_order)(Context<I>*);
};
template <class T, class I>
constexpr Steps<I> kSteps{};
#define STEPS(p, I, Context, kind, T, R)                                     \
  template <>                                                                \
  constexpr Steps<I> kSteps<T, I> = {sizeof(T),                              \
                                     prepare<T, I>,                          \
                                     dod_roz_##p##roz_fct_omp_driver_##kind, \
                                     dod_roz_##p##roz_fwd_perm_sol_##kind,   \
                                     dod_roz_##p##roz_slv_omp_driver_##kind, \
                                     dod_roz_##p##roz_bwd_perm_sol_##kind};
DOD_ROZ_FOR_EACH(STEPS)

template <class I>
const Steps<I>& steps_of(const Solver<I>& solver) {
  if (solver.type->complex) {
    return solver.single ? kSteps<std::complex<float>, I> : kSteps<std::complex<double>, I>;
  }
  return solver.single ? kSteps<float, I> : kSteps<double, I>;
}

// Copies the pattern, counting from 0. False if a row isn't sorted, or if a row or column of the
// whole matrix has no entry.
template <class I>
bool take_pattern(const Pattern<I>& a, Solver<I>& solver) {
  solver.ia.resize(a.n + 1);
  solver.ja.resize(a.end(a.n - 1));
  Array<char> has_row(a.n, 0), has_column(a.n, 0);
  solver.ia[0] = 0;
  for (int64_t row = 0; row < a.n; ++row) {
    for (int64_t k = a.begin(row); k < a.end(row); ++k) {
      const int64_t column = a.column(k);
      if (k > a.begin(row) && column <= solver.ja[k - 1]) return false;
      solver.ja[k] = I(column);
      has_row[row] = has_column[column] = 1;
      if (a.triangle) has_row[column] = has_column[row] = 1;
    }
    solver.ia[row + 1] = I(a.end(row));
  }
  const auto all = [](const Array<char>& some) {
    return std::count(some.begin(), some.end(), 0) == 0;
  };
  return all(has_row) && all(has_column);
}

template <class I>
bool wants_schur(const I* vazav) {
  return vazav[kSchur] == 1 || vazav[kSchur] == 2;
}

template <class I>
bool wants_part(const I* vazav) {
  return vazav[kPartial] >= 1 && vazav[kPartial] <= 3;
}

// Moves the rows that the caller marked with 1 to the end of the order, as they come in the matrix,
// and joins them to a path, which keeps them together. Returns how many there are.
template <class I>
int64_t move_marked_rows(const I* marks, Array<I>& perm, Graph<I>& graph) {
  const int64_t n = graph.size(), count = std::count(marks, marks + n, I(1));
  int64_t place = 0;
  for (const I row : perm) {
    if (marks[row] != 1) perm[place++] = row;
  }
  for (int64_t i = 0; i < n; ++i) {
    if (marks[i] == 1) perm[place++] = I(i);
  }
  Array<I> before(n, I(-1)), after(n, I(-1));
  for (int64_t k = n - count; k + 1 < n; ++k) {
    after[perm[k]] = perm[k + 1];
    before[perm[k + 1]] = perm[k];
  }
  Graph<I> joined{Array<int64_t>(n + 1, 0), {}};
  joined.neighbour.reserve(graph.neighbour.size() + 2 * count);
  for (int64_t i = 0; i < n; ++i) {
    joined.neighbour.insert(joined.neighbour.end(), graph.neighbour.begin() + graph.start[i],
                            graph.neighbour.begin() + graph.start[i + 1]);
    for (const I j : {before[i], after[i]}) {
      if (j >= 0) joined.neighbour.push_back(j);
    }
    joined.start[i + 1] = int64_t(joined.neighbour.size());
  }
  graph = std::move(joined);
  return count;
}

// Shows the context what the analysis has found.
template <class I>
void fill_context(Solver<I>& solver) {
  Structure<I>& f = solver.structure;
  Context<I>& c = solver.context;
  solver.supernode_of.resize(f.n);
  for (int64_t s = 0; s < f.nsuper; ++s) {
    std::fill(solver.supernode_of.begin() + f.xsuper[s] - 1,
              solver.supernode_of.begin() + f.xsuper[s + 1] - 1, I(s + 1));
  }
  c.solver = &solver;
  c.order = f.n;
  c.n = c.n_expanded = I(f.n);
  c.comm = -1;
  c.nranks = 1;
  c.mtype = I(solver.type->mtype);
  c.is_lu = c.store_u = solver.type->factorization == Factorization::kLu;
  c.a_row_ptr = solver.ia.data();
  c.a_col_index = solver.ja.data();
  c.perm = f.perm.data();
  c.iperm = f.iperm.data();
  c.sn_start = f.xsuper.data();
  c.sn_of_col = solver.supernode_of.data();
  c.nsuper = I(f.nsuper);
  c.l_ptr = f.xlnz.data();
  c.u_ptr = f.xunz.data();
  c.row_index_start = f.xlindx.data();
  c.row_index = f.lindx.data();
  c.l_values_table = solver.l_values.data();
  c.u_values_table = solver.u_values.data();
  c.ipiv_table = solver.ipiv.data();
}

// Finds the order of the rows and the factor's structure. Where the caller asks for it, the values
// come first: then the pattern's rows move to where their large entries are on the diagonal.
template <class I>
int32_t order_rows(const Call<I>& call, Pattern<I>& pattern, Solver<I>& solver) {
  const bool marked = wants_schur(call.vazav) || wants_part(call.vazav);
  if (marked && !call.perm) return kBadInput;
  Preparation<I>& prepared = solver.preparation;
  // Marked rows keep their values and their places.
  if (call.vazav[kMatching] > 0 && !marked &&
      solver.type->factorization != Factorization::kCholesky) {
    if (!call.a) return kBadInput;
    steps_of(solver).prepare(pattern, call.a, prepared);
  }
  if (!prepared.moved_to.empty()) pattern.moved = prepared.moved_to.data();

  Graph<I> graph = graph_of(pattern);
  if (!prepared.mate.empty()) graph = join_mates(graph, prepared.mate);
  Dissection<I> order;
  const int threads = dod_serv_domain_get_max_threads(DOD_DOMAIN_ZAZIVE);
  if (const int32_t error = dissect(graph, {}, threads, order)) return error;
  if (!prepared.mate.empty()) bring_mates_together(prepared.mate, order.perm);
  const int64_t trailing = marked ? move_marked_rows(call.perm, order.perm, graph) : 0;
  solver.context.n_trailing = I(trailing);
  solver.structure = find_structure(graph, std::move(order.perm), trailing, prepared.mate);
  if (pattern.moved) {
    prepared.row_perm.resize(pattern.n);
    for (int64_t i = 0; i < pattern.n; ++i) {
      prepared.row_perm[solver.structure.iperm[pattern.moved[i]]] = I(i);
    }
  }
  return kDone;
}

template <class I>
int32_t analyse(const Call<I>& call, std::unique_ptr<Solver<I>>& result) {
  auto solver = std::make_unique<Solver<I>>();
  solver->type = find_type(call.mtype);
  solver->single = call.vazav[kSingle] == 1;
  if (!solver->type || call.n < 1 || call.maxfct < 1 || !call.ia || !call.ja) return kBadInput;
  if (call.n > kMostRows) return kNotOrdered;
  const Pattern<I> given{call.n, call.ia, call.ja, call.vazav[kFromZero] == 1 ? 0 : 1,
                         solver->type->triangle};
  if (!given.sound() || !take_pattern(given, *solver)) return kBadInput;

  Pattern<I> pattern{call.n, solver->ia.data(), solver->ja.data(), 0, given.triangle};
  if (const int32_t error = order_rows(call, pattern, *solver)) return error;
  solver->entries = map_entries(pattern, solver->structure);
  solver->factors.resize(call.maxfct);
  solver->l_values.assign(call.maxfct, nullptr);
  solver->u_values.assign(call.maxfct, nullptr);
  solver->ipiv.assign(call.maxfct, nullptr);
  fill_context(*solver);
  result = std::move(solver);
  return kDone;
}

// Memory for the current factor, which later factorizations use again.
template <class I>
bool provide_factor(Solver<I>& solver, int64_t size) {
  Context<I>& c = solver.context;
  Factor<I>& factor = solver.factors[c.matrix_index];
  const auto provide = [&](auto& buffer, int64_t count) {
    using Value = std::remove_reference_t<decltype(buffer[0])>;
    if (buffer) return true;
    buffer = allocate<Value>(count);
    if (buffer) c.bytes_now += count * int64_t(sizeof(Value));
    c.bytes_peak = std::max(c.bytes_peak, c.bytes_now);
    return bool(buffer);
  };
  const bool provided = provide(factor.l, solver.structure.l_values() * size) &&
                        (!c.store_u || provide(factor.u, solver.structure.u_values() * size)) &&
                        provide(factor.ipiv, c.n);
  solver.l_values[c.matrix_index] = factor.l.get();
  solver.u_values[c.matrix_index] = factor.u.get();
  solver.ipiv[c.matrix_index] = factor.ipiv.get();
  return provided;
}

}  // namespace

template <class I>
int32_t factorize(const Call<I>& call, Solver<I>& solver) {
  const Steps<I>& steps = steps_of(solver);
  Context<I>& c = solver.context;
  c.a_values = const_cast<void*>(call.a);
  c.x = call.x;
  c.vazav = call.vazav;
  c.msglvl = call.msglvl;
  c.phase = 22;
  c.matrix_index = call.mnum - 1;
  c.nthreads =
      threads_for({.multiplications = solver.structure.multiplications}, DOD_DOMAIN_ZAZIVE);
  Factor<I>& factor = solver.factors[c.matrix_index];
  factor.complete = false;
  factor.schur = c.n_trailing > 0 && wants_schur(call.vazav) ? int(call.vazav[kSchur]) : 0;
  if (!call.a) return kBadInput;
  if (!provide_factor(solver, steps.size)) return kNoMemory;
  const int32_t error = steps.factorize(&c);
  factor.complete = error == kDone;
  factor.perturbed = call.vazav[kReplaced] > 0;
  return error;
}

template <class I>
int32_t solve(const Call<I>& call, int part, const Solver<I>& solver) {
  const Factor<I>& factor = solver.factors[call.mnum - 1];
  // A Schur complement that isn't factored is the caller's to solve with, between 331 and 333.
  const bool possible = factor.schur != 1 || part == 1 || part == 3;
  if (!factor.complete || !possible || call.nrhs < 0) return kBadInput;
  if (call.nrhs == 0) return kDone;
  if (!call.b || (!call.x && !call.vazav[kInPlace])) return kBadInput;
  if (part == 0 && factor.perturbed && !call.a) return kBadInput;  // refinement needs it
  if (wants_part(call.vazav) && solver.context.n_trailing == 0) return kBadInput;
  const Steps<I>& steps = steps_of(solver);
  const int64_t values = call.n * int64_t(call.nrhs);
  const Buffer<char> rhs = allocate<char>(values * steps.size);
  if (!rhs) return kNoMemory;
  // Each call has a context of its own, so that several can share a factor.
  Context<I> c = solver.context;
  c.a_values = const_cast<void*>(call.a);
  c.vazav = call.vazav;
  c.msglvl = call.msglvl;
  c.phase = call.phase;
  c.solve_part = I(part);
  c.matrix_index = call.mnum - 1;
  c.nrhs = call.nrhs;
  c.b = call.b;
  c.x = call.x;
  c.rhs = rhs.get();
  // Its threads meet several times, which a small factor's few bytes don't pay for.
  const double multiplications = 2.0 * double(solver.structure.l_values()) * double(call.nrhs) *
                                 (solver.type->complex ? 4 : 1);
  c.nthreads = threads_for({.multiplications = multiplications}, DOD_DOMAIN_ZAZIVE);
  steps.to_factor_order(&c);
  const int32_t error = steps.solve(&c);
  if (error == kDone) steps.from_factor_order(&c);
  return error;
}

#define INSTANTIATE(p, I)                                             \
  template int32_t factorize(const Call<I>& call, Solver<I>& solver); \
  template int32_t solve(const Call<I>& call, int part, const Solver<I>& solver);
DOD_ROZ_FOR_EACH_WIDTH(INSTANTIATE)

namespace {

template <class I>
int32_t run(void** handle, const Call<I>& call) {
  auto*& solver = solver_in<I>(handle);
  const auto keep = [&](std::unique_ptr<Solver<I>> other) {
    delete solver;
    solver = other.release();
    handle[1] = solver ? &solver->context : nullptr;
  };
  if (call.phase == -1) {
    keep(nullptr);
    return kDone;
  }
  const Phases* const phases = find_phases(call.phase);
  if (!phases || call.vazav[kOutOfCore] != 0) return kBadInput;
  if (phases->first == 1) {
    keep(nullptr);
    std::unique_ptr<Solver<I>> analysed;
    if (const int32_t error = analyse(call, analysed)) return error;
    keep(std::move(analysed));
  }
  if (!solver || call.mtype != solver->type->mtype || call.n != solver->context.n ||
      call.mnum < 1 || call.mnum > int64_t(solver->factors.size())) {
    return kBadInput;
  }
  solver->right_hand_sides = call.nrhs;
  // A Schur complement takes the place of the solution.
  if (phases->factorizes() && phases->solves() && wants_schur(call.vazav)) return kBadInput;
  if (phases->factorizes()) {
    if (const int32_t error = factorize(call, *solver)) return error;
  }
  return phases->solves() ? solve(call, phases->part, *solver) : int32_t(kDone);
}

}  // namespace
}  // namespace dod::roz

#define EXPORT(p, I)                                                                            \
  void dod_roz_##p##zazive(void** handle, const I* maxfct, const I* mnum, const I* mtype,       \
                           const I* phase, const I* n, const void* a, const I* ia, const I* ja, \
                           I* perm, const I* nrhs, I* vazav, const I* msglvl, void* b, void* x, \
                           I* error) {                                                          \
    try {                                                                                       \
      *error = dod::roz::run<I>(handle, {*maxfct, *mnum, *mtype, *phase, *n, a, ia, ja, perm,   \
                                         *nrhs, vazav, *msglvl, b, x});                         \
    } catch (const std::bad_alloc&) {                                                           \
      *error = dod::roz::kNoMemory;                                                             \
    }                                                                                           \
  }
DOD_ROZ_FOR_EACH_WIDTH(EXPORT)
