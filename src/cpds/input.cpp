// The ways between the processes that a program's data lie on and process 0, where the solver takes
// them and leaves its results.
#include "src/cpds/solver.hpp"

namespace dod::cpds {
namespace {

// What vazav[39] says where right-hand sides and solution lie; 0: on process 0.
constexpr int kPlaces = 39;

}  // namespace

template <class I>
int32_t gather(const roz::Call<I>& call, Solver<I>&, Gathered<I>& whole) {
  whole.call = call;
  return call.vazav[kPlaces] == 0 ? roz::kDone : roz::kBadInput;
}

template <class I>
int32_t distribute(const Gathered<I>&, Solver<I>&, const roz::Call<I>&) {
  return roz::kDone;
}

#define INSTANTIATE(p, I)                                                 \
  template int32_t gather(const roz::Call<I>&, Solver<I>&, Gathered<I>&); \
  template int32_t distribute(const Gathered<I>&, Solver<I>&, const roz::Call<I>&);
DOD_ROZ_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace dod::cpds
