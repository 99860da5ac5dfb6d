// How the threads of a team share one triangle of C.
#include "src/blas/rank_update.hpp"

#include "core/service/profile.hpp"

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

// A small triangle with a long inner dimension: each thread computes all of it from a part of the
// inner dimension, then the partial triangles are added up in a fixed order. False, with nothing
// done, when there was no memory for them.
template <class T>
bool share_depth(const RankUpdate<T>& update, int parts) {
  const int64_t n = update.order();
  const Buffer<T> partial = allocate<T>((parts - 1) * n * n);
  if (dod_serv_check_ptr_and_warn(partial.get(), "RANK UPDATE")) return false;
  run_team(parts, [&](Member member) {
    for (int part = member.index; part < parts; part += member.size) {
      RankUpdate<T> piece = update.depth_part(balanced_range(update.first.k, part, parts));
      if (part > 0) {
        piece.first.beta = T{};
        piece.first.c = piece.second.c = partial.get() + (part - 1) * n * n;
        piece.first.ldc = piece.second.ldc = n;
      }
      piece.run({0, n});
    }
  });
  run_team(parts, [&](Member member) {
    const Range columns = update.triangle().part(member.index, member.size, 1);
    for (int64_t j = columns.start; j < columns.end(); ++j) {
      T* c = update.first.c + j * update.first.ldc;
      const Range rows = update.triangle().stored(j);
      for (int part = 1; part < parts; ++part) {
        const T* added = partial.get() + ((part - 1) * n + j) * n;
        for (int64_t i = rows.start; i < rows.end(); ++i) c[i] += added[i];
      }
    }
  });
  return true;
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
