#include "src/blas/gemm_strategy.hpp"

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
  const PanelKernel<T> kernel;
  const blas_gemm_buffers& blocks = kernel.buffers;
  const Grid grid = plan.grid;
  const int threads = grid.threads();
  const int64_t room_a = blocks.block_m * blocks.block_k, room_b = blocks.block_n * blocks.block_k;
  const auto slots = allocate<T>(threads * (room_a + room_b));
  if (dod_serv_check_ptr_and_warn(slots.get(), kGemmName<T>)) return false;
  const auto meetings = allocate<Meeting>(threads, alignof(Meeting));
  if (dod_serv_check_ptr_and_warn(meetings.get(), kGemmName<T>)) return false;
  std::uninitialized_value_construct_n(meetings.get(), threads);

  const auto op_a = describe(p.transa, p.a, p.m, p.k, p.lda);
  const auto op_b = describe(p.transb, p.b, p.k, p.n, p.ldb);
  const auto result = describe_result(p.c, p.m, p.n, p.ldc);
  const Tile tile = kernel.tile();
  // The first parts are the largest.
  const Steps steps{
      pieces(balanced_range(p.m, 0, grid.rows, tile.rows).length, blocks.block_m),
      pieces(balanced_range(p.n, 0, grid.columns, tile.columns).length, blocks.block_n)};

  bool done = false;
  run_team(threads, [&](Member member) {
    if (member.size < threads) return;
    if (member.index == 0) done = true;
    const int row = member.index % grid.rows, column = member.index / grid.rows;
    // A shared panel lies with the first thread of its row or column.
    const bool shares_a = plan.panels == strategy::Panels::kSharedA;
    const int holder_a = shares_a ? row : member.index;
    const int holder_b = shares_a ? member.index : column * grid.rows;
    const auto a = PanelSource<T>::on_demand(
        kernel, true, op_a, p.alpha, slots.get() + holder_a * (room_a + room_b),
        shares_a ? std::optional(Member(column, grid.columns, meetings[holder_a])) : std::nullopt);
    const auto b = PanelSource<T>::on_demand(
        kernel, false, op_b, 1, slots.get() + holder_b * (room_a + room_b) + room_a,
        shares_a ? std::nullopt : std::optional(Member(row, grid.rows, meetings[holder_b])));
    multiply_panels(kernel, a, b, balanced_range(p.m, row, grid.rows, tile.rows),
                    balanced_range(p.n, column, grid.columns, tile.columns), {0, p.k}, steps,
                    p.beta, result);
  });
  return done;
}

}  // namespace

template <class T>
void strategy_gemm(const Product<T>& p) {
  if (p.m <= 0 || p.n <= 0) return;
  const bool tiny = std::max({p.m, p.n, p.k}) <= 16 || (p.k <= 4 && std::max(p.m, p.n) <= 100);
  if (tiny) return run_kernel(p);

  const strategy::Processor processor = strategy::processor();
  const strategy::Shape shape{p.m, p.n, p.k};
  const int threads = dod_serv_domain_get_max_threads(DOD_DOMAIN_BLAS);
  if (threads <= 1 && std::is_floating_point_v<T> && processor == strategy::kSsse3QuadSmallCache &&
      (dod_serv_omp_in_parallel() || dod_serv_cbwr_get(1) != kBranchOff)) {
    // Other threads may want the small cache too.
    constexpr int64_t kPanelRows = 128;
    for (int64_t i = 0; i < p.m; i += kPanelRows) {
      run_kernel(p.block({i, std::min(kPanelRows, p.m - i)}, {0, p.n}));
    }
    return;
  }
  const bool thin = processor == strategy::kSsse3 && (p.k < 5 || p.m <= 5);
  if (thin || !strategy::deserves_team<T>(shape, threads)) return run_kernel(p);

  const auto plan =
      strategy::make_plan<T>(dod_blas_get_kernel_api_version(), processor, shape, threads);
  const bool packs = plan.panels != strategy::Panels::kNone && p.k > 0;
  if (!packs || !multiply_packed(p, plan)) run_grid(p, plan.grid, run_kernel<T>);
}

#define INSTANCE(p, T) template void strategy_gemm(const Product<T>&);
DOD_FOR_EACH_TYPE(INSTANCE)

}  // namespace dod
