// How the threads of a team share one triangle of C.
#include "src/blas/rank_update.hpp"

#include "core/service/profile.hpp"
#include "src/blas/gemm_depth.hpp"

namespace dod {
namespace {

// A triangle this narrow, with an inner dimension this many times its order, is shared by depth.
constexpr int64_t kNarrow = 450, kLong = 8;

// Column strips of equal area: no memory, no waiting.
template <class T>
void share_columns(const RankUpdate<T>& update, int threads) {
  run_team(threads, [&](Member member) {
    update.run(update.triangle().part(member.index, member.size, 1));
  });
}

// Each thread computes all of the triangle from a part of the inner dimension.
template <class T>
bool share_depth(const RankUpdate<T>& update, int threads) {
  const auto multiply = [&](const Product<T>& part, Range depth) {
    RankUpdate<T> piece{update.upper, part};
    if (update.twofold()) {
      piece.second = update.second.depth_part(depth);
      piece.second.c = part.c;
      piece.second.ldc = part.ldc;
    }
    piece.run({0, update.order()});
  };
  return split_depth(update.first, threads, "RANK UPDATE", multiply,
                     [&](int64_t j) { return update.triangle().stored(j); });
}

}  // namespace

template <class T>
void update_triangle(RankUpdate<T> update) {
  if (update.order() <= 0) return;
  // Without a product nothing of A and B may reach C, not even NaN.
  if (update.first.alpha == T{}) update.first.k = update.second.k = 0;
  const int64_t n = update.order(), k = update.first.k;
  if (k <= 0 && update.first.beta == T(1)) return;
  if (update.hermitian) update.make_diagonal_real();

  const int threads = threads_for_work(work_of(update.first) * (update.twofold() ? 1 : 0.5));
  const bool strict = dod_serv_cbwr_get(-1) & kStrict;
  const bool by_depth = threads > 1 && !strict && n <= kNarrow && k >= kLong * n;
  if (!by_depth || !share_depth(update, threads)) share_columns(update, threads);
  if (update.hermitian) update.make_diagonal_real();
}

#define INSTANCE(p, T) template void update_triangle(RankUpdate<T>);
DOD_FOR_EACH_TYPE(INSTANCE)

}  // namespace dod
