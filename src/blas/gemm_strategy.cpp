// The general product on core libraries that offer no kernel records.
#include <memory>

#include "src/blas/gemm.hpp"
#include "src/blas/gemm_pack.hpp"
#include "src/blas/gemm_strategy_plan.hpp"

namespace dod {
namespace {

// Every thread of the grid computes a block of C from packed panels. Says whether it did: without
// memory, or with fewer threads than planned, C is untouched.
template <class T>
bool multiply_packed(const Product<T>& p, const strategy::Plan& plan) {
  // Packed panels are laid out for this kernel: a slot holds rows * depth elements for a panel of
  // A, then columns * depth for one of B.
  const GemmKernel<T> kernel = gemm_kernel<T>();
  const Grid grid = plan.grid;
  const int threads = grid.threads();
  const int64_t room_a = kernel.rows * kernel.depth, room_b = kernel.columns * kernel.depth;
  const auto slots = allocate<T>(threads * (room_a + room_b));
  if (dod_serv_check_ptr_and_warn(slots.get(), kGemmName<T>)) return false;
  // The meetings must exist before the team starts, since the threads sharing a panel meet in the
  // one at its holder's index.
  const auto meetings = allocate<Meeting>(threads, alignof(Meeting));
  if (dod_serv_check_ptr_and_warn(meetings.get(), kGemmName<T>)) return false;
  std::uninitialized_value_construct_n(meetings.get(), threads);

  const auto block_at = [&](int place) {
    return grid_block(p.c.rows, p.c.columns, grid, place, kernel.tile);
  };
  // One pair of step sizes, taken from block 0, serves the whole team, so threads that share a
  // panel advance alike.
  const Steps steps{pieces(block_at(0).rows.length, kernel.rows),
                    pieces(block_at(0).columns.length, kernel.columns)};
  bool done = false;
  run_team(threads, [&](Member me) {
    // A smaller team would leave blocks of C without a thread, so its members return before
    // writing, and done stays false.
    if (me.size < threads) return;
    if (me.index == 0) done = true;
    // Places run down the grid's columns: on a 2 by 3 grid, thread 3 has row 1 and column 1. Its
    // holder of a shared A is thread 1, its holder of a shared B thread 2.
    const int row = me.index % grid.rows, column = me.index / grid.rows;
    // A shared panel lies with the first thread of its row or column.
    const bool shares_a = plan.panels == strategy::Panels::kSharedA;
    const int holder_a = shares_a ? row : me.index;
    const int holder_b = shares_a ? me.index : column * grid.rows;
    std::optional<Member> sharers_of_a, sharers_of_b;
    if (shares_a) {
      sharers_of_a = Member(column, grid.columns, meetings[holder_a]);
    } else {
      sharers_of_b = Member(row, grid.rows, meetings[holder_b]);
    }
    // Alpha goes in with A and 1 with B, so that the product is scaled once.
    const auto a = PanelSource<T>::on_demand(
        kernel, true, p.alpha, p.a, slots.get() + holder_a * (room_a + room_b), sharers_of_a);
    const auto b = PanelSource<T>::on_demand(
        kernel, false, 1, p.b, slots.get() + holder_b * (room_a + room_b) + room_a, sharers_of_b);
    multiply_panels(kernel, a, b, block_at(me.index), {0, p.depth()}, steps, p.beta, p.c);
  });
  return done;
}

}  // namespace

template <class T>
void strategy_gemm(const Product<T>& p) {
  const Shape s = shape_of(p);
  const bool tiny = std::max({s.m, s.n, s.k}) <= 16 || (s.k <= 4 && std::max(s.m, s.n) <= 100);
  if (tiny) return run_kernel(p);

  const strategy::Processor processor = strategy::processor();
  const int threads = dod_serv_domain_get_max_threads(DOD_DOMAIN_BLAS);
  if (threads <= 1 && std::is_floating_point_v<T> && processor == strategy::kSsse3QuadSmallCache &&
      (dod_serv_omp_in_parallel() || dod_serv_cbwr_get(1) != kBranchOff)) {
    // Other threads may want the small cache too.
    constexpr int64_t kPanelRows = 128;
    // The strips are disjoint rows of C, so beta reaches each element once; 300 rows go as 128,
    // 128 and 44.
    for (int64_t i = 0; i < s.m; i += kPanelRows) {
      run_kernel(p.block({i, std::min(kPanelRows, s.m - i)}, {0, s.n}));
    }
    return;
  }
  const bool thin = processor == strategy::kSsse3 && (s.k < 5 || s.m <= 5);
  if (thin || !strategy::deserves_team<T>(s, threads)) return run_kernel(p);

  const auto plan =
      strategy::make_plan<T>(dod_blas_get_kernel_api_version(), processor, s, threads);
  const bool packs = plan.panels != strategy::Panels::kNone && s.k > 0;
  // Falling back to the plain grid is correct only because a failed multiply_packed has not yet
  // applied beta to C.
  if (!packs || !multiply_packed(p, plan)) run_grid(p, plan.grid, run_kernel<T>);
}

#define INSTANCE(p, T) template void strategy_gemm(const Product<T>&);
DOD_FOR_EACH_TYPE(INSTANCE)

}  // namespace dod
