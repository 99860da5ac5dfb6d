#include "core/blas/small_triangles.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/service/simd.hpp"

namespace dod::core {
namespace {

// Any triangle seen as a lower one, which is solved from its first row on.
template <class R>
struct LowerTriangle {
  bool upwards;  // whether the first row is also the first of the order
  int64_t order, down, across;
  const R* first;

  LowerTriangle(const Triangular<R>& shape, const R* a)
      : upwards(shape.solved_upwards()),
        order(shape.order()),
        down(shape.side == Side::kLeft ? shape.a.down() : shape.a.right()),
        across(shape.side == Side::kLeft ? shape.a.right() : shape.a.down()),
        first(upwards ? a : a + (order - 1) * (down + across)) {
    if (!upwards) down = -down, across = -across;
  }
  DOD_INLINED R operator()(int64_t i, int64_t k) const { return first[i * down + k * across]; }

  // False where a reciprocal could be infinite.
  DOD_INLINED bool invert_diagonal(R* inverse) const {
    R least = 1;
    for (int64_t i = 0; i < order; ++i) {
      const R diagonal = (*this)(i, i);
      least = std::min(least, std::abs(diagonal));
      inverse[i] = 1 / diagonal;
    }
    return least >= std::numeric_limits<R>::min();
  }
};

// Rows that stay in registers while they are solved. Fewer take less time one by one.
template <int kBytes>
constexpr int kTogether = kBytes == 64 ? 8 : 4;

// Row i of a panel holds element i of as many vectors as kWide registers have lanes.
template <class R, int kBytes, int kWide>
struct Panel {
  using Register = Lanes<R, kBytes>;
  using Vector = typename Register::Vector;
  static constexpr int kLanes = Register::kCount, kVectors = kWide * kLanes;

  Vector rows[SmallTriangles<R>::kMostOrder][kWide];

  // Moves vectors from B into the panel or back. Beside the left side a vector is a column of B:
  // squares are turned in registers, of which the last one can overlap the one before it.
  template <bool kIn>
  DOD_INLINED void move(Side side, const Matrix<R>& b) {
    if (side == Side::kRight) {
      for (int64_t i = 0; i < b.columns; ++i) {
        for (int w = 0; w < kWide; ++w) copy<kIn>(b.at(w * kLanes, i), rows[i][w]);
      }
      return;
    }
    for (int64_t start = 0; start < b.rows; start += kLanes) {
      const int64_t i = std::min(start, b.rows - kLanes);
#pragma unroll
      for (int w = 0; w < kWide; ++w) {
        Register square[kLanes];
#pragma unroll
        for (int l = 0; l < kLanes; ++l) {
          kIn ? copy<true>(b.at(i, w * kLanes + l), square[l].lanes)
              : void(square[l].lanes = rows[i + l][w]);
        }
        transpose(square);
#pragma unroll
        for (int l = 0; l < kLanes; ++l) {
          kIn ? void(rows[i + l][w] = square[l].lanes)
              : copy<false>(b.at(i, w * kLanes + l), square[l].lanes);
        }
      }
    }
  }
  template <bool kIn>
  DOD_INLINED static void copy(R* in_b, Vector& lanes) {
    kIn ? __builtin_memcpy(&lanes, in_b, kBytes) : __builtin_memcpy(in_b, &lanes, kBytes);
  }

  // Row by row, with divisions.
  DOD_INLINED void solve_by_rows(const LowerTriangle<R>& l, Diagonal diagonal, R alpha) {
    auto* const first = l.upwards ? rows : rows + l.order - 1;
    const int64_t next = l.upwards ? 1 : -1;
    for (int64_t i = 0; i < l.order; ++i) {
#pragma unroll
      for (int w = 0; w < kWide; ++w) {
        Vector x = alpha * first[i * next][w];
        for (int64_t k = 0; k < i; ++k) x -= l(i, k) * first[k * next][w];
        if (diagonal == Diagonal::kStored) x /= l(i, i);
        first[i * next][w] = x;
      }
    }
  }

  // Block by block of rows from the last one on, so that none is replaced before the ones after it
  // have read it.
  DOD_INLINED void multiply(const LowerTriangle<R>& l, Diagonal diagonal, R alpha) {
    auto* const first = l.upwards ? rows : rows + l.order - 1;
    const int64_t next = l.upwards ? 1 : -1;
    each_run<kTogether<kBytes>>(0, l.order, [=](auto count, int64_t done) DOD_INLINED {
      const int64_t i = l.order - done - count;
      Vector x[count][kWide] = {};
      const auto add = [&](int row, R factor, const Vector(&from)[kWide]) DOD_INLINED {
#pragma unroll
        for (int w = 0; w < kWide; ++w) x[row][w] += factor * from[w];
      };
      for (int64_t k = 0; k < i; ++k) {
#pragma unroll
        for (int r = 0; r < count; ++r) add(r, l(i + r, k), first[k * next]);
      }
#pragma unroll
      for (int k = 0; k < count; ++k) {
        const auto& from = first[(i + k) * next];
        add(k, diagonal == Diagonal::kStored ? l(i + k, i + k) : R(1), from);
#pragma unroll
        for (int r = k + 1; r < count; ++r) add(r, l(i + r, i + k), from);
      }
#pragma unroll
      for (int r = 0; r < count; ++r) {
#pragma unroll
        for (int w = 0; w < kWide; ++w) first[(i + r) * next][w] = alpha * x[r][w];
      }
    });
  }

  // Block by block of rows. inverse has the reciprocals of the diagonal, or is null where that has
  // ones.
  DOD_INLINED void solve(const LowerTriangle<R>& l, const R* inverse, R alpha) {
    auto* const first = l.upwards ? rows : rows + l.order - 1;
    const int64_t next = l.upwards ? 1 : -1;
    // By reference: to copy the triangle's description takes as long as a solve of order 4.
    each_run<kTogether<kBytes>>(0, l.order, [&](auto count, int64_t i) DOD_INLINED {
      Vector x[count][kWide];
      const auto subtract = [&](int row, R factor, const Vector(&above)[kWide]) DOD_INLINED {
#pragma unroll
        for (int w = 0; w < kWide; ++w) x[row][w] -= factor * above[w];
      };
#pragma unroll
      for (int r = 0; r < count; ++r) {
#pragma unroll
        for (int w = 0; w < kWide; ++w) x[r][w] = alpha * first[(i + r) * next][w];
      }
      for (int64_t k = 0; k < i; ++k) {
#pragma unroll
        for (int r = 0; r < count; ++r) subtract(r, l(i + r, k), first[k * next]);
      }
#pragma unroll
      for (int k = 0; k < count; ++k) {
#pragma unroll
        for (int w = 0; w < kWide; ++w) {
          if (inverse) x[k][w] *= inverse[i + k];
          first[(i + k) * next][w] = x[k][w];
        }
#pragma unroll
        for (int r = k + 1; r < count; ++r) subtract(r, l(i + r, i + k), x[k]);
      }
    });
  }
};

// Takes the vectors of B through panels, on which work runs.
template <int kBytes, int kWide, class R, class Work>
DOD_INLINED inline void each_panel(Side side, const Matrix<R>& b, const Work& work) {
  using Panel = core::Panel<R, kBytes, kWide>;
  constexpr int64_t kVectors = Panel::kVectors;
  const int64_t last = count_vectors(side, b) - kVectors;
  // The last panel can overlap the one before it, and then must have read B first.
  const Matrix<R> end_of_b = vectors_of(side, b, {last, kVectors});
  Panel end;
  end.template move<true>(side, end_of_b);
  for (int64_t v = 0; v < last; v += kVectors) {
    const Matrix<R> some = vectors_of(side, b, {v, kVectors});
    Panel panel;
    panel.template move<true>(side, some);
    work(panel);
    panel.template move<false>(side, some);
  }
  work(end);
  end.template move<false>(side, end_of_b);
}

template <int kBytes, int kWide, bool kSolve, bool kFewRows, class R>
DOD_INLINED inline void run_each(const SmallTriangles<R>& all, Range problems) {
  const Triangular<R>& shape = all.shape;
  for (int64_t i = problems.start; i < problems.end(); ++i) {
    const LowerTriangle<R> l(shape, all.a[i]);
    const Matrix<R> b{all.b[i], shape.b.rows, shape.b.columns, shape.b.ld};
    R diagonal[SmallTriangles<R>::kMostOrder];
    const R* const inverse = shape.diagonal == Diagonal::kStored ? diagonal : nullptr;
    const bool by_rows = kSolve && (kFewRows || (inverse && !l.invert_diagonal(diagonal)));
    each_panel<kBytes, kWide>(shape.side, b, [&](auto& panel) DOD_INLINED {
      if (!kSolve) {
        panel.multiply(l, shape.diagonal, all.alpha);
      } else if (by_rows) {
        panel.solve_by_rows(l, shape.diagonal, all.alpha);
      } else {
        panel.solve(l, inverse, all.alpha);
      }
    });
  }
}

// With the largest registers that the vectors fill, and kWide of them side by side where that pays.
template <int kBytes, int kWide, bool kSolve, class R>
DOD_INLINED inline void run_with(const SmallTriangles<R>& all, Range problems) {
  if constexpr (kBytes > 2 * sizeof(R)) {
    if (all.lanes(all.shape) * int64_t(sizeof(R)) < kBytes) {
      return run_with<kBytes / 2, kWide, kSolve>(all, problems);
    }
  }
  const auto run = [=](const SmallTriangles<R>& all) DOD_INLINED {
    if (all.shape.order() < kTogether<kBytes>) {
      run_each<kBytes, 1, kSolve, true>(all, problems);
    } else if (all.shape.vectors() * int64_t(sizeof(R)) >= kWide * kBytes) {
      run_each<kBytes, kWide, kSolve, false>(all, problems);
    } else {
      run_each<kBytes, 1, kSolve, false>(all, problems);
    }
  };
  // A copy need not be read again after each store to B, which pays from the second solve on.
  if constexpr (kSolve) {
    if (problems.length > 1) return run(SmallTriangles<R>(all));
  }
  run(all);
}

template <bool kSolve, class R>
void run(const SmallTriangles<R>& all, Range problems) {
  // Two registers side by side would go over a third of these vectors twice.
  const bool thirds = all.shape.vectors() * sizeof(R) % (3 * 64) == 0;
  fixed(thirds, [&](auto thirds) {
    run_on_processor([&](auto bytes) DOD_INLINED {
      constexpr int kWide = thirds ? 3 : 2;
      run_with<bytes, kWide, kSolve>(all, problems);
    });
  });
}

}  // namespace
}  // namespace dod::core

#define EXPORT(p, R, routine, solve)                                                             \
  void dod_blas_x##p##routine(const dod::SmallTriangles<R>* all, int64_t first, int64_t count) { \
    dod::core::run<solve>(*all, {first, count});                                                 \
  }
#define EXPORT_BOTH(p, R) EXPORT(p, R, trsm_small, true) EXPORT(p, R, trmm_small, false)
DOD_FOR_EACH_REAL(EXPORT_BOTH)
