// The road from a caller's matrix to the solution: what dod_roz_zazive keeps between its phases.
#include <dod/roz.h>
#include <dod/serv.h>

#include <memory>

#include "core/roz/entry_map.hpp"
#include "core/roz/order.hpp"
#include "core/service/buffer.hpp"
#include "src/roz/factorize.hpp"
#include "src/roz/solve.hpp"

namespace dod::roz {
namespace {

enum Error { kDone = 0, kBadInput = -1, kNoMemory = -2, kNotDefinite = -4 };

template <class I>
struct Call {
  I mtype, phase, n;
  const void* a;
  const I *ia, *ja;
  I nrhs;
  I* vazav;
  void *b, *x;
};

template <class I>
class SolverBase {
 public:
  virtual ~SolverBase() = default;
  virtual int64_t analyse(const Call<I>& call) = 0;
  virtual int64_t factorize(const Call<I>& call) = 0;
  virtual int64_t solve(const Call<I>& call) = 0;
};

template <class T, class I>
class Solver : public SolverBase<I> {
 public:
  int64_t analyse(const Call<I>& call) override {
    const Pattern<I> pattern{call.n, call.ia, call.ja, call.vazav[34] == 1 ? 0 : 1, true};
    if (!pattern.sound()) return kBadInput;
    const Graph<I> graph = graph_of(pattern);
    Array<I> perm;
    if (!dissect(graph, perm)) return kBadInput;
    structure_ = find_structure(graph, std::move(perm));
    entries_ = map_entries(pattern, structure_);
    return kDone;
  }

  int64_t factorize(const Call<I>& call) override {
    if (!l_) l_ = allocate<T>(structure_.l_values());
    if (!l_) return kNoMemory;
    const FactorizationResult result = roz::factorize<T, I>(
        {kKind, structure_.supernodes(l_.get(), static_cast<T*>(nullptr), nullptr),
         structure_.updates(), entries_.entries(static_cast<const T*>(call.a)),
         structure_.schedule(), threads()});
    return result.error > 0 ? kNotDefinite : result.error;
  }

  int64_t solve(const Call<I>& call) override {
    const int64_t n = call.n;
    const Matrix<T> b{static_cast<T*>(call.b), n, call.nrhs, n};
    const Matrix<T> x{static_cast<T*>(call.x), n, call.nrhs, n};
    Array<T> values(n * call.nrhs);
    const Matrix<T> y{values.data(), n, call.nrhs, n};
    for (int64_t j = 0; j < call.nrhs; ++j) {
      for (int64_t i = 0; i < n; ++i) y(i, j) = b(structure_.perm[i], j);
    }
    const int64_t error = roz::solve<T, I>(
        {kKind, structure_.supernodes(l_.get(), static_cast<T*>(nullptr), nullptr), y, threads()});
    const Matrix<T> out = call.vazav[5] ? b : x;
    for (int64_t j = 0; j < call.nrhs; ++j) {
      for (int64_t i = 0; i < n; ++i) out(structure_.perm[i], j) = y(i, j);
    }
    return error;
  }

 private:
  static constexpr Kind kKind = {Factorization::kCholesky, true};

  static int threads() { return dod_serv_domain_get_max_threads(DOD_DOMAIN_ZAZIVE); }

  Structure<I> structure_;
  EntryMap<I> entries_;
  Buffer<T> l_;
};

template <class I>
int64_t run(void** handle, const Call<I>& call) {
  auto*& solver = reinterpret_cast<SolverBase<I>*&>(handle[0]);
  if (call.phase == -1) {
    delete solver;
    solver = nullptr;
    return kDone;
  }
  if (call.mtype != 2 || call.vazav[27] == 1) return kBadInput;
  const I first = call.phase / 10, last = call.phase % 10;
  int64_t error = kDone;
  if (!solver && first == 1) solver = new Solver<double, I>;
  if (!solver) return kBadInput;
  if (first == 1) error = solver->analyse(call);
  if (!error && first <= 2 && last >= 2) error = solver->factorize(call);
  if (!error && last == 3) error = solver->solve(call);
  return error;
}

}  // namespace
}  // namespace dod::roz

#define EXPORT(p, I)                                                                               \
  void dod_roz_##p##zazive(void** handle, const I*, const I*, const I* mtype, const I* phase,      \
                           const I* n, const void* a, const I* ia, const I* ja, I*, const I* nrhs, \
                           I* vazav, const I*, void* b, void* x, I* error) {                       \
    try {                                                                                          \
      *error = I(dod::roz::run<I>(handle, {*mtype, *phase, *n, a, ia, ja, *nrhs, vazav, b, x}));   \
    } catch (const std::bad_alloc&) {                                                              \
      *error = dod::roz::kNoMemory;                                                                \
    }                                                                                              \
  }
DOD_ROZ_FOR_EACH_WIDTH(EXPORT)
