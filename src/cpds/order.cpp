// The order in which rows are eliminated.
#include "src/cpds/solver.hpp"
#include "src/roz/dissect.hpp"

namespace dod::cpds {

template <class I>
int32_t order_rows(const Communicator& all, const roz::Graph<I>& graph, Array<I>& perm) {
  const int32_t error = together(all, [&]() -> int32_t {
    if (!all.first()) return roz::kDone;
    roz::Dissection<I> order;
    const int32_t error = dissect(graph, {}, thread_count(), order);
    if (error == roz::kDone) perm = std::move(order.perm);
    return error;
  });
  if (error == roz::kDone) all.broadcast(perm.data(), int64_t(perm.size()));
  return error;
}

#define INSTANTIATE(p, I) \
  template int32_t order_rows(const Communicator&, const roz::Graph<I>&, Array<I>&);
DOD_ROZ_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace dod::cpds
