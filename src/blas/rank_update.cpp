// How the threads of a team share one triangle of C.
#include "src/blas/rank_update.hpp"

#include "core/service/profile.hpp"
#include "src/blas/gemm_depth.hpp"

namespace dod {
namespace {

// Column strips of equal area: no memory, no waiting.
template <class T>
void share_columns(const RankUpdate<T>& update, int threads) {
  run_team(threads, [&](Member me) { update.run(update.stored().part(me.index, me.size, 1)); });
}

// Strips, and parts of the inner dimension. Says whether it has done the update.
template <class T>
bool share_depth(const RankUpdate<T>& update, int threads) {
  // Strips this wide are not packed for little use.
  constexpr int64_t kWide = 128;
  int strips = threads;
  while (strips > 1 && (threads % strips || strips * kWide > update.order())) --strips;
  const auto multiply = [&](const Product<T>& part, int strip, Range inner) {
    RankUpdate<T> piece{update.triangle, part};
    if (update.second) {
      piece.second = update.second->inner(inner);
      piece.second->c = part.c;
    }
    piece.run(update.stored().part(strip, strips, 1));
  };
  return split_depth(update.first, strips, threads / strips, 1, "RANK UPDATE", multiply,
                     [&](int64_t j) { return update.stored().stored(j); });
}

}  // namespace

template <class T>
void update_triangle(const RankUpdate<T>& update) {
  const int64_t n = update.order();
  if (n <= 0) return;
  // Without a product nothing of A and B may reach C, not even NaN.
  if (update.first.alpha == T{}) {
    Product<T> nothing = update.first.inner({0, 0});
    nothing.alpha = T(1);
    return update_triangle<T>({update.triangle, nothing, {}, update.hermitian});
  }
  const int64_t k = update.first.depth();
  if (k <= 0 && update.first.beta == T(1)) return;
  if (update.hermitian) update.make_diagonal_real();

  // Half the multiplications, but small triangles take as long as squares.
  const int threads =
      threads_for_products<T>(update.first.multiplications() * (update.second ? 2 : 1));
  if (threads == 1) {
    update.run();
  } else {
    // A triangle this narrow, with an inner dimension this many times its order, is shared by
    // depth.
    constexpr int64_t kNarrow = 450, kLong = 8;
    const bool strict = dod_serv_cbwr_get(-1) & kStrict;
    const bool by_depth = !strict && n <= kNarrow && k >= kLong * n;
    if (!by_depth || !share_depth(update, threads)) share_columns(update, threads);
  }
  if (update.hermitian) update.make_diagonal_real();
}

#define INSTANCE(p, T) template void update_triangle(const RankUpdate<T>&);
DOD_FOR_EACH_TYPE(INSTANCE)

}  // namespace dod
