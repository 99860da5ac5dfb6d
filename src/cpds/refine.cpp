// Iterative refinement: solves for what a solution leaves of the right-hand sides.
#include <cmath>

#include "src/cpds/solver.hpp"

namespace dod::cpds {
namespace {

constexpr int kSteps = 6, kMostSteps = 7;  // in vazav

}  // namespace

template <class T, class I>
int32_t refine(const roz::Call<I>& call, Solver<I>& solver, const Matrix<const T>& b,
               const Matrix<T>& x) {
  const Communicator& all = solver.everybody();
  const int64_t kept = solver.context.bytes_now, count = all.first() ? b.rows * b.columns : 0;
  Buffer<char> room;
  int32_t error = provide(solver, {{&room, count * int64_t(sizeof(T))}});
  if (error != roz::kDone) return error;
  const Matrix<T> r{reinterpret_cast<T*>(room.get()), b.rows, b.columns, b.rows};
  double before = INFINITY;
  int64_t steps = 0;
  for (; steps < call.vazav[kMostSteps]; ++steps) {
    double norm = 0;
    if (all.first()) {
      find_residual<T, I>(solver, static_cast<const T*>(call.a), b, x, r);
      for (int64_t k = 0; k < count; ++k) norm += std::norm(r.data[k]);
    }
    all.broadcast(&norm, 1);
    // Half as large is the least that makes a step worth its time.
    if (!(norm < before / 4) || norm == 0) break;
    before = norm;
    error = solve<T, I>(solver, {call.mnum - 1}, r, r);
    if (error != roz::kDone) break;
    for (int64_t k = 0; k < count; ++k) x.data[k] += r.data[k];
  }
  solver.context.bytes_now = kept;
  call.vazav[kSteps] = I(steps);
  return error;
}

#define INSTANTIATE(p, T)                                                                      \
  template int32_t refine(const roz::Call<int32_t>&, Solver<int32_t>&, const Matrix<const T>&, \
                          const Matrix<T>&);                                                   \
  template int32_t refine(const roz::Call<int64_t>&, Solver<int64_t>&, const Matrix<const T>&, \
                          const Matrix<T>&);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::cpds
