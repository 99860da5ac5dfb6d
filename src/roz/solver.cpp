// The road from a caller's matrix to the solution: dod_roz_zazive runs the steps on the context
// that its handle keeps.
#include "src/roz/solver.hpp"

#include <algorithm>

#include "core/roz/copy_pattern.hpp"
#include "core/roz/marked_rows.hpp"
#include "src/roz/balance.hpp"
#include "src/roz/changed_values.hpp"
#include "src/roz/dissect.hpp"
#include "src/roz/match.hpp"
#include "src/roz/variable_blocks.hpp"
#include "src/service/team.hpp"

namespace dod::roz {
namespace {

// For some work on each value of the matrix.
template <class T, class I>
int threads_for_values(const Solver<I>& solver) {
  return threads_for({.bytes = 4.0 * sizeof(T) * double(solver.ja.size())}, DOD_DOMAIN_ZAZIVE);
}

template <class T, class I>
Matching<I> match(const Solver<I>& solver, const void* a, bool always, const char* kept) {
  return match(solver.pattern(), solver.columns, static_cast<const T*>(a), always,
               threads_for_values<T>(solver), kept);
}

// Keeps the values with which a factorization begins, scaled if there is a scaling. The rows of a
// Schur complement keep the caller's units.
template <class T, class I>
double take_values(const Solver<I>& solver, const void* a, Scaling scaling, Factor<I>& factor) {
  Scaling last = std::exchange(factor.scaling, std::move(scaling));
  return scale(solver.pattern(), solver.columns, static_cast<const T*>(a),
               threads_for_values<T>(solver), factor.scaling, std::move(last),
               reinterpret_cast<T*>(factor.values.get()),
               factor.schur ? solver.marked.data() : nullptr);
}

template <class T, class I>
std::optional<Scaling> find_balance(const Solver<I>& solver, const void* a, Factor<I>& factor) {
  return find_balance<T>(solver, a, threads_for_values<T>(solver), factor);
}

// The steps for one type of elements.
template <class I>
struct Steps {
  int64_t size;  // of an element
  Matching<I> (*match)(const Solver<I>&, const void*, bool always, const char* kept);
  std::optional<Scaling> (*find_balance)(const Solver<I>&, const void*, Factor<I>&);
  double (*take_values)(const Solver<I>&, const void*, Scaling, Factor<I>&);
  int32_t (*factorize)(Context<I>&, bool bounded);
  int32_t (*try_out)(Context<I>);
  int32_t (*to_factor_order)(const Context<I>&);
  int32_t (*solve)(const Context<I>&);
  int32_t (*from_factor_order)(const Context<I>&);
  int32_t (*solve_wholly)(Context<I>&);
};
template <class T, class I>
constexpr Steps<I> kSteps = {
    sizeof(T),
    match<T, I>,
    find_balance<T, I>,
    take_values<T, I>,
    factorize_values<T, I>,
    try_out<T, I>,
    to_factor_order<T, I>,
    [](const Context<I>& c) {
      return solve_part<T, I>(c, {static_cast<T*>(c.rhs), c.n, c.nrhs, c.n});
    },
    from_factor_order<T, I>,
    solve_wholly<T, I>};

template <class I>
const Steps<I>& steps_of(const Solver<I>& solver) {
  if (solver.type->complex) {
    return solver.single ? kSteps<std::complex<float>, I> : kSteps<std::complex<double>, I>;
  }
  return solver.single ? kSteps<float, I> : kSteps<double, I>;
}

// Moves the rows that the caller marked with 1 to the end of the order, and joins them to a path,
// which keeps them together. Returns how many there are.
template <class I>
int64_t move_marked_rows(const I* marks, Array<I>& perm, Graph<I>& graph) {
  const int64_t count = move_to_end(marks, perm);
  graph = add_edges(graph, [&](auto&& edge) {
    for (size_t k = perm.size() - count; k + 1 < perm.size(); ++k) edge(perm[k], perm[k + 1]);
  });
  return count;
}

// Shows the context what the analysis has found.
template <class I>
void fill_context(Solver<I>& solver) {
  Context<I>& c = solver.context;
  c.solver = solver.record.solver = static_cast<AnySolver*>(&solver);
  c.ooc_record = &solver.record;
  c.order = solver.structure.n;
  c.n = c.n_expanded = I(c.order);
  c.comm = -1;
  c.nranks = 1;
  c.mtype = I(solver.type->mtype);
  c.is_lu = c.store_u = solver.type->factorization == Factorization::kLu;
  c.a_row_ptr = solver.ia.data();
  c.a_col_index = solver.ja.data();
  c.l_values_table = solver.l_values.data();
  c.u_values_table = solver.u_values.data();
  c.ipiv_table = solver.ipiv.data();
  show_layout<I>(c);
}

// Finds the order of the rows and the factor's structure. Where the diagonal needs it, the values
// come first: then the pattern's rows move to where their large entries are on the diagonal.
template <class I>
int32_t order_rows(const Call<I>& call, Solver<I>& solver) {
  Array<char>& marked = solver.marked;
  if (wants_schur(call.vazav) || wants_part(call.vazav)) {
    if (!call.perm) return kBadInput;
    for (int64_t i = 0; i < call.n; ++i) marked.push_back(call.perm[i] == 1);
    if (std::count(marked.begin(), marked.end(), 1) == 0) marked.clear();
  }
  const bool has_schur = !marked.empty() && wants_schur(call.vazav);
  Pattern<I> pattern = solver.pattern();
  Matching<I> matching;
  if (solver.type->factorization != Factorization::kCholesky) {
    const bool always = call.vazav[kMatching] > 0 && marked.empty();
    if (always && !call.a) return kBadInput;
    if (call.a && call.vazav[kMatching] >= 0) {
      matching =
          steps_of(solver).match(solver, call.a, always, has_schur ? marked.data() : nullptr);
    } else {
      matching.scaling = neutral_scaling(pattern);
    }
  }
  // Marked rows come last for a Schur complement, and for partial solves if the diagonal is good.
  const bool last =
      has_schur || (!marked.empty() && matching.mate.empty() && matching.moved_to.empty());
  solver.scaling = std::move(matching.scaling);
  if (!matching.moved_to.empty()) pattern.moved = matching.moved_to.data();

  const int threads = dod_serv_domain_get_max_threads(DOD_DOMAIN_ZAZIVE);
  Nodes<I> nodes{graph_of(pattern), matching.mate, {}, {}};
  if (!nodes.mate.empty()) nodes.graph = join_mates(nodes.graph, nodes.mate);
  if (last) nodes.marked.assign(marked.begin(), marked.end());
  RowBlocks<I> blocks;
  if (call.vazav[kBlocks] < 0) {
    blocks = nodes.find_blocks(call.vazav[kBlocks]);
    nodes = nodes.in(blocks);
  }
  // Definite matrices have good pivots in any order, and some others have them as well. The rest
  // rather has them in a dissected one. Who wants all in one call rarely comes back with other
  // values.
  const bool any_order =
      solver.type->factorization == Factorization::kCholesky || matching.any_order;
  const bool once = call.phase == 13;
  Dissection<I> dissected;
  Array<I>& perm = dissected.perm;
  if (const int32_t error = any_order ? order(nodes.graph, once, threads, perm, nodes.rows)
                                      : dissect(nodes.graph, {}, threads, dissected, nodes.rows)) {
    return error;
  }
  if (!nodes.mate.empty()) bring_mates_together(nodes.mate, perm);
  const int64_t trailing = last ? move_marked_rows(nodes.marked.data(), perm, nodes.graph) : 0;
  Structure<I> f = find_structure(nodes.graph, std::move(perm), trailing, nodes.mate,
                                  double(pattern.n) / double(nodes.graph.size()));
  if (!nodes.rows.empty()) f = structure_of_rows(f, blocks, matching.mate);
  solver.context.n_trailing = I(trailing);
  static_cast<Layout<I>&>(solver) =
      lay_out(solver.pattern(), std::move(f), std::move(matching.moved_to));
  return kDone;
}

}  // namespace

template <class I>
int32_t analyse(const Call<I>& call, std::unique_ptr<Solver<I>>& result) {
  auto solver = std::make_unique<Solver<I>>();
  solver->type = find_type(call.mtype);
  solver->single = call.vazav[kSingle] == 1;
  if (!solver->type || call.n < 1 || call.maxfct < 1 || !call.ia || !call.ja) return kBadInput;
  if (call.vazav[kBlocks] > 1) return kBadInput;  // its values would be blocks themselves
  if (call.n > kMostRows) return kNotOrdered;
  const Pattern<I> given{call.n, call.ia, call.ja, call.vazav[kFromZero] == 1 ? 0 : 1,
                         solver->type->triangle};
  if (!copy_pattern(given, solver->ia, solver->ja)) return kBadInput;

  solver->columns = columns_of(solver->pattern());
  if (const int32_t error = order_rows(call, *solver)) return error;
  solver->factors.resize(call.maxfct);
  solver->l_values.assign(call.maxfct, nullptr);
  solver->u_values.assign(call.maxfct, nullptr);
  solver->ipiv.assign(call.maxfct, nullptr);
  fill_context(*solver);
  result = std::move(solver);
  return kDone;
}

namespace {

// Makes room for the current factor, in memory or in a file, which later factorizations use again.
template <class I>
int32_t make_room(Context<I>& c, int64_t size) {
  Solver<I>& solver = solver_of<I>(c);
  Factor<I>& factor = factor_of<I>(c);
  const Structure<I>& f = layout_of<I>(c).structure;
  const auto provide = [&](auto& buffer, int64_t& held, int64_t count) {
    const int64_t bytes = count * int64_t(sizeof(buffer[0]));
    if (buffer && held >= bytes) return true;
    c.bytes_now -= std::exchange(held, 0);
    buffer = nullptr;
    buffer = allocate<std::remove_reference_t<decltype(buffer[0])>>(count);
    if (!buffer) return false;
    c.bytes_now += held = bytes;
    c.bytes_peak = std::max(c.bytes_peak, c.bytes_now);
    return true;
  };
  const auto release = [&](auto& buffer, int64_t& held) {
    buffer = nullptr;
    c.bytes_now -= std::exchange(held, 0);
  };
  const bool in_file = c.vazav[kOutOfCore] != 0;
  if (in_file) {
    release(factor.l, factor.l_bytes);
    release(factor.u, factor.u_bytes);
    if (!factor.store) factor.store = std::make_unique<PanelStore>();
    if (const int64_t error = factor.store->provide(f, solver.kind(1), size)) return int32_t(error);
  } else {
    factor.store = nullptr;
  }
  const bool provided =
      (in_file || provide(factor.l, factor.l_bytes, f.l_values() * size)) &&
      (in_file || !c.store_u || provide(factor.u, factor.u_bytes, f.u_values() * size)) &&
      provide(factor.ipiv, factor.ipiv_bytes, f.n) &&
      provide(factor.values, factor.values_bytes, int64_t(solver.ja.size()) * size);
  solver.l_values[c.matrix_index] = factor.l.get();
  solver.u_values[c.matrix_index] = factor.u.get();
  solver.ipiv[c.matrix_index] = factor.ipiv.get();
  return provided ? kDone : kNoMemory;
}

// The context of one factorization, so that several of a handle's matrices can be factorized at
// once, and others solved with. In the end the handle's context shows the factor, and so does that
// of a caller who has given one.
template <class I>
class OwnContext {
 public:
  OwnContext(Solver<I>& solver, const void* values, Context<I>* given)
      : context(given ? renewed<I>(*given) : solver.copy_of_context()),
        solver_(solver),
        values_(const_cast<void*>(values)),
        given_(given) {}
  ~OwnContext() {
    const LockGuard guard(solver_.lock);
    show_factor(solver_.context);
    if (given_) show_factor(*given_);
  }
  OwnContext(const OwnContext&) = delete;

  Context<I> context;

 private:
  void show_factor(Context<I>& shown) const {
    shown.phase = context.phase;
    shown.matrix_index = context.matrix_index;
    shown.nthreads = context.nthreads;
    shown.a_values = values_;
    shown.schur_only = context.schur_only;
    shown.bytes_now += context.bytes_now - bytes_before_;
    shown.bytes_peak = std::max({shown.bytes_peak, shown.bytes_now, context.bytes_peak});
    show_layout<I>(shown);
  }

  Solver<I>& solver_;
  void* const values_;  // as the caller has them
  Context<I>* const given_;
  const int64_t bytes_before_ = context.bytes_now;
};

// Factorizes the context's current matrix, whose values begin with this scaling. Where `before` has
// those of the factor that is there, only what has changed is repeated.
template <class I>
int32_t factorize_from(const Scaling& scaling, const Call<I>& call, const char* before,
                       Context<I>& c, bool bounded = false) {
  const Solver<I>& solver = solver_of<I>(c);
  const Steps<I>& steps = steps_of(solver);
  Factor<I>& factor = factor_of<I>(c);
  if (std::exchange(factor.changed, nullptr)) factor.division.reset();
  show_layout<I>(c);
  if (const int32_t error = make_room<I>(c, steps.size)) return error;
  factor.largest = steps.take_values(solver, call.a, scaling, factor);
  const bool definite = solver.type->factorization == Factorization::kCholesky;
  if (!definite && !(factor.largest > 0 && std::isfinite(factor.largest))) return kNotSolved;
  factor.outcome.multiplications = 0;
  factor.marks.clear();
  if (before) {
    factor.marks = find_changes<I>(solver, solver.pattern(), before, factor.values.get(),
                                   steps.size, int(c.nthreads));
  }
  c.a_values = factor.values.get();
  return steps.factorize(c, bounded);
}

// Factorizes with a balanced scaling where that serves, else with the analysis' one. Says whether
// the factor is `balanced`.
template <class I>
int32_t factorize_scaled(const Call<I>& call, Buffer<char> before, Context<I>& c, bool& balanced) {
  const Solver<I>& solver = solver_of<I>(c);
  const Steps<I>& steps = steps_of(solver);
  Factor<I>& factor = factor_of<I>(c);
  const std::optional<Scaling> balance = steps.find_balance(solver, call.a, factor);
  balanced = balance.has_value();
  if (!balanced) return factorize_from(solver.scaling, call, before.get(), c);
  int32_t error = factorize_from(*balance, call, std::exchange(before, nullptr).get(), c, true);
  const bool has_factor = error == kDone;
  if (has_factor) error = steps.try_out(c);
  if (error != kNotSolved) return error;

  balanced = false;
  factor.scaling = {};  // which would be taken again, as it seems to serve
  error = factorize_from<I>(solver.scaling, call, nullptr, c);
  // Neither serves for a matrix that has become nearly singular. Then the balanced one keeps
  // solutions from growing.
  if (error != kDone || !has_factor || !factor.balanced.value_or(false)) return error;
  error = steps.try_out(c);
  if (error != kNotSolved) return error;
  balanced = true;
  factor.scaling = {};
  return factorize_from<I>(*balance, call, nullptr, c, true);
}

}  // namespace

template <class I>
int32_t factorize(const Call<I>& call, Solver<I>& solver, Context<I>* given) {
  // What makes no sense leaves the factor of before.
  if (!call.a) return kBadInput;
  OwnContext<I> own(solver, call.a, given);
  Context<I>& c = own.context;
  // Marked rows that don't come last can't have a Schur complement.
  const bool makes_schur = wants_schur(call.vazav) && !solver.marked.empty();
  if (makes_schur && c.n_trailing == 0) return kBadInput;

  const Steps<I>& steps = steps_of(solver);
  c.x = call.x;
  c.vazav = call.vazav;
  c.msglvl = call.msglvl;
  c.phase = 22;
  c.matrix_index = call.mnum - 1;
  c.nthreads =
      threads_for({.multiplications = solver.structure.multiplications}, DOD_DOMAIN_ZAZIVE);
  Factor<I>& factor = solver.factors[c.matrix_index];
  const bool begins_anew = call.vazav[kChanges] != 1 || !factor.complete || factor.changed ||
                           factor.schur || wants_schur(call.vazav) ||
                           bool(factor.store) != (call.vazav[kOutOfCore] != 0) ||
                           (factor.store && factor.store->file().is_shared());
  Buffer<char> before = begins_anew ? nullptr : std::move(factor.values);
  factor.complete = false;
  if (makes_schur != (factor.schur != 0)) factor.balanced.reset();  // other rows are eliminated
  factor.schur = makes_schur ? int(call.vazav[kSchur]) : 0;
  bool balanced;
  int32_t error = factorize_scaled(call, std::move(before), c, balanced);
  // What looks singular, with which a Schur complement is refused, may only be in other units than
  // the analysis has seen. Where large entries could come to the diagonal, they tell the best ones.
  const bool looks_singular =
      makes_schur ? error == kNotSolved : error == kDone && call.vazav[kReplaced] > 0;
  if (looks_singular) {
    const char* const kept = makes_schur ? solver.marked.data() : nullptr;
    const Scaling units = steps.match(solver, call.a, false, kept).scaling;
    if (differ(solver.pattern(), factor.scaling, units)) {
      factor.scaling = {};  // which would be taken again, as it seems to serve
      error = factorize_from<I>(units, call, nullptr, c);
    }
  }
  factor.complete = error == kDone;
  // Singular matrices tell nothing of other values.
  factor.learn(factor.complete && c.vazav[kReplaced] == 0, balanced);
  if (error == kNotStored) factor.store = nullptr;  // so that the disk isn't full any more
  if (factor.complete && !factor.division) {
    factor.division.emplace(supernodes<char, I>(c), int(c.nthreads));
  }
  return error;
}

template <class I>
int32_t solve(const Call<I>& call, int part, const Solver<I>& solver) {
  const Factor<I>& factor = solver.factors[call.mnum - 1];
  if (!factor.can_solve(part) || call.nrhs < 0) return kBadInput;
  if (call.nrhs == 0) return kDone;
  if (!call.b || (!call.x && !call.vazav[kInPlace])) return kBadInput;
  if (wants_part(call.vazav) && solver.marked.empty()) return kBadInput;
  const Steps<I>& steps = steps_of(solver);
  int64_t bytes;
  if (__builtin_mul_overflow(call.n * steps.size, int64_t(call.nrhs), &bytes)) return kNoMemory;
  const Buffer<char> rhs = allocate<char>(bytes);
  if (!rhs) return kNoMemory;
  // Each call has a context of its own, so that several can share a factor.
  Context<I> c = solver.copy_of_context();
  c.a_values = factor.values.get();
  c.vazav = call.vazav;
  c.msglvl = call.msglvl;
  c.phase = call.phase;
  c.solve_part = I(part);
  c.matrix_index = call.mnum - 1;
  show_layout<I>(c);
  c.nrhs = call.nrhs;
  c.b = call.b;
  c.x = call.x;
  c.rhs = rhs.get();
  c.nthreads = threads_for_solve<I>(c);
  if (part == 0 && looks_at_solutions(call.vazav, factor.trust)) return steps.solve_wholly(c);
  steps.to_factor_order(c);
  const int32_t error = steps.solve(c);
  if (error == kDone) steps.from_factor_order(c);
  return error;
}

#define INSTANTIATE(p, I)                                                            \
  template int32_t analyse(const Call<I>& call, std::unique_ptr<Solver<I>>& result); \
  template int32_t factorize(const Call<I>&, Solver<I>&, Context<I>*);               \
  template int32_t solve(const Call<I>& call, int part, const Solver<I>& solver);
DOD_ROZ_FOR_EACH_WIDTH(INSTANTIATE)

namespace {

template <class I>
int32_t run(void** handle, const Call<I>& call) {
  Solver<I>* solver = solver_in<I>(handle);
  if (handle[0] && !solver) return kBadInput;
  const auto keep = [&](std::unique_ptr<Solver<I>> other) {
    delete solver;
    solver = other.release();
    handle[0] = solver ? solver->record.solver : nullptr;
    handle[1] = solver ? &solver->context : nullptr;
  };
  if (call.phase == -1) {
    keep(nullptr);
    return kDone;
  }
  const Phases* const phases = find_phases(call.phase);
  if (!phases) return kBadInput;
  if (phases->first == 1) {
    keep(nullptr);
    std::unique_ptr<Solver<I>> analysed;
    if (const int32_t error = analyse(call, analysed)) return error;
    keep(std::move(analysed));
  }
  if (!solver || call.mtype != solver->type->mtype || call.n != solver->structure.n ||
      call.mnum < 1 || call.mnum > int64_t(solver->factors.size())) {
    return kBadInput;
  }
  solver->right_hand_sides = call.nrhs;
  if (phases->first < 3) {  // the context has these for steps that the caller runs on it
    const LockGuard guard(solver->lock);
    solver->context.vazav = call.vazav;
    solver->context.msglvl = call.msglvl;
    solver->context.a_values = const_cast<void*>(call.a);
    solver->context.x = phases->solves() ? nullptr : call.x;  // room for a Schur complement
  }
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
    } catch (const std::exception&) { /* a size can be more than any memory has */              \
      *error = dod::roz::kNoMemory;                                                             \
    }                                                                                           \
  }
DOD_ROZ_FOR_EACH_WIDTH(EXPORT)
