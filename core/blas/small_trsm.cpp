#include "core/blas/small_trsm.hpp"

#include <algorithm>

#include "core/service/simd.hpp"

namespace dod::core {
namespace {

// Row i of a panel holds element i of as many vectors as a register has lanes.
template <class R, int kBytes>
struct Panel {
  using Register = Lanes<R, kBytes>;
  static constexpr int kLanes = Register::kCount;

  Register rows[SmallSolves<R>::kMostOrder];

  // Moves vectors from B into the panel or back. Beside the left side a vector is a column of B:
  // squares are turned in registers, of which the last one can overlap the one before it.
  template <bool kIn>
  DOD_INLINED void move(Side side, const Matrix<R>& b) {
    if (side == Side::kRight) {
      for (int64_t i = 0; i < b.columns; ++i) copy<kIn>(b.at(0, i), rows[i]);
      return;
    }
    for (int64_t start = 0; start < b.rows; start += kLanes) {
      const int64_t i = std::min(start, b.rows - kLanes);
      Register square[kLanes];
#pragma unroll
      for (int l = 0; l < kLanes; ++l) {
        kIn ? copy<true>(b.at(i, l), square[l]) : void(square[l] = rows[i + l]);
      }
      transpose(square);
#pragma unroll
      for (int l = 0; l < kLanes; ++l) {
        kIn ? void(rows[i + l] = square[l]) : copy<false>(b.at(i, l), square[l]);
      }
    }
  }
  template <bool kIn>
  DOD_INLINED static void copy(R* in_b, Register& lanes) {
    if constexpr (kIn) {
      lanes.template load<kLanes>(in_b);
    } else {
      lanes.template store<kLanes>(in_b);
    }
  }

  // The triangle is seen as a lower one, solved from its first row on.
  DOD_INLINED void solve(const Triangular<R>& t, R alpha) {
    const int64_t order = t.order();
    const bool up = t.solved_upwards(), left = t.side == Side::kLeft;
    int64_t down = left ? t.a.down() : t.a.right(), across = left ? t.a.right() : t.a.down();
    const R* a = up ? t.a.at(0, 0) : t.a.at(order - 1, order - 1);
    Register* const first = up ? rows : rows + order - 1;
    const int64_t next = up ? 1 : -1;
    if (!up) down = -down, across = -across;
    for (int64_t i = 0; i < order; ++i, a += down) {
      auto x = alpha * first[i * next].lanes;
      for (int64_t k = 0; k < i; ++k) x -= a[k * across] * first[k * next].lanes;
      if (t.diagonal == Diagonal::kStored) x /= a[i * across];
      first[i * next].lanes = x;
    }
  }
};

template <int kBytes, class R>
DOD_INLINED inline void solve_each(const SmallSolves<R>& all, Range problems) {
  using Panel = core::Panel<R, kBytes>;
  constexpr int64_t kLanes = Panel::kLanes;
  Triangular<R> t = all.shape;
  const int64_t last = t.vectors() - kLanes;
  for (int64_t i = problems.start; i < problems.end(); ++i) {
    t.a.stored.data = all.a[i];
    t.b.data = all.b[i];
    // The last panel can overlap the one before it, and then must have read B first.
    const Matrix<R> end_of_b = vectors_of(t.side, t.b, {last, kLanes});
    Panel end;
    end.template move<true>(t.side, end_of_b);
    for (int64_t v = 0; v < last; v += kLanes) {
      const Matrix<R> b = vectors_of(t.side, t.b, {v, kLanes});
      Panel panel;
      panel.template move<true>(t.side, b);
      panel.solve(t, all.alpha);
      panel.template move<false>(t.side, b);
    }
    end.solve(t, all.alpha);
    end.template move<false>(t.side, end_of_b);
  }
}

template <int kBytes, class R>
DOD_INLINED inline void solve_with(const SmallSolves<R>& all, Range problems) {
  if constexpr (kBytes > 16) {
    if (all.lanes() * int64_t(sizeof(R)) < kBytes) return solve_with<kBytes / 2>(all, problems);
  }
  solve_each<kBytes>(all, problems);
}

}  // namespace
}  // namespace dod::core

#define EXPORT(p, R)                                                                             \
  void dod_blas_x##p##trsm_small(const dod::SmallSolves<R>* all, int64_t first, int64_t count) { \
    dod::run_on_processor([=](auto bytes) DOD_INLINED {                                          \
      dod::core::solve_with<bytes>(*all, {first, count});                                        \
    });                                                                                          \
  }
DOD_FOR_EACH_REAL(EXPORT)
