// Triangular solve and product on one thread. Halves leave most of the work to gemm; the blocks on
// the diagonal are done here, in panels of vectors that stay in the first cache.
#include "core/blas/triangular.hpp"

#include <dod/core/blas.h>

#include <algorithm>

#include "core/blas/small_triangles.hpp"
#include "core/service/simd.hpp"

namespace dod::core {
namespace {

// The largest order that the panels take: a packed triangle of it stays in the second cache, and
// leaves room on the stack of a thread with 256 KB.
template <class T>
constexpr int64_t kBlock = sizeof(T) == 16 ? 96 : 128;

// One block of the diagonal. It is seen as a lower triangle that a solve walks from its first row:
// where op(A) is walked downwards, rows and columns are counted from the end.
//
// Everything is inlined into the lambda below, which is compiled for each instruction set.
#define INLINE [[gnu::always_inline]] static inline
#define UNROLL _Pragma("unroll")

template <class T, int kBytes, bool kSolve>
struct Block {
  using Real = dod::Real<T>;
  static constexpr int kParts = dod::kParts<T>;  // complex numbers lie as two planes
  using Register = Lanes<Real, kBytes>;
  using Vec = typename Register::Vector;
  static constexpr int kLanes = Register::kCount;
  static constexpr int kVectors = 3;
  // Three quarters of the registers hold results.
  static constexpr int kRegisters = kBytes == 64 ? 32 : 16;
  static constexpr int kRows = kRegisters * 3 / 4 / kVectors / kParts;

  // A vector in memory has no alignment of its own.
  INLINE void read(const Real* from, Vec& to) { __builtin_memcpy(&to, from, sizeof to); }
  INLINE void write(const Vec& from, Real* to) { __builtin_memcpy(to, &from, sizeof from); }

  // The triangle is packed by groups of kRows rows, column by column up to the diagonal.
  static constexpr int64_t group_start(int64_t group) {
    return kRows * kRows * kParts * group * (group + 1) / 2;
  }
  static constexpr int64_t kGroups = (kBlock<T> + kRows - 1) / kRows;

  // Row i of a panel holds element i of kVectors * kLanes right-hand sides.
  template <int V>
  static constexpr int64_t kRow = int64_t(V) * (kLanes * kParts);

  alignas(64) Real triangle[group_start(kGroups)];
  alignas(64) Real panel[kGroups * kRows * kRow<kVectors>];

  // The reciprocal of a diagonal element this small would be infinite. It is taken of a multiple,
  // and what was solved with it multiplied once more.
  static constexpr Real kTiny = 4 * std::numeric_limits<Real>::min();
  static constexpr Real kRescue =
      1 / (std::numeric_limits<Real>::epsilon() * std::numeric_limits<Real>::epsilon());
  Real rescue[kGroups * kRows];
  bool rescued;  // whether any of them isn't 1

  // sum -= a x in a solve, sum += a x in a product, for one row and one column of the triangle.
  template <int V>
  INLINE void add(const Real* a, int row, const Vec (&x)[kParts][V], Vec (&sum)[kParts][V]) {
    const Real re = kSolve ? -a[row] : a[row];
    UNROLL for (int v = 0; v < V; ++v) sum[0][v] += re * x[0][v];
    if constexpr (kParts == 2) {
      const Real im = kSolve ? -a[kRows + row] : a[kRows + row];
      UNROLL for (int v = 0; v < V; ++v) {
        sum[0][v] -= im * x[1][v];
        sum[1][v] += re * x[1][v];
        sum[1][v] += im * x[0][v];
      }
    }
  }

  template <int V>
  INLINE void load(const Real* row, Vec (&x)[kParts][V]) {
    UNROLL for (int p = 0; p < kParts; ++p) {
      UNROLL for (int v = 0; v < V; ++v) read(row + (p * V + v) * kLanes, x[p][v]);
    }
  }

  // Rows first ... first + kCount of a panel; a is their group of the triangle, rescue null where
  // no diagonal needs it.
  template <int V, int kCount>
  INLINE void group(int64_t first, const Real* a, const Real* rescue, Real* x) {
    constexpr int64_t row = kRow<V>;
    Vec sum[kCount][kParts][V] = {}, in[kParts][V];
    if constexpr (kSolve) {
      UNROLL for (int r = 0; r < kCount; ++r) load(x + (first + r) * row, sum[r]);
    }
    for (int64_t k = 0; k < first; ++k, a += kRows * kParts) {
      load(x + k * row, in);
      UNROLL for (int r = 0; r < kCount; ++r) add(a, r, in, sum[r]);
    }
    UNROLL for (int k = 0; k < kCount; ++k, a += kRows * kParts) {
      if constexpr (kSolve) {
        // The diagonal holds reciprocals.
        Vec solved[kParts][V];
        UNROLL for (int v = 0; v < V; ++v) {
          if constexpr (kParts == 2) {
            solved[0][v] = a[k] * sum[k][0][v] - a[kRows + k] * sum[k][1][v];
            solved[1][v] = a[k] * sum[k][1][v] + a[kRows + k] * sum[k][0][v];
          } else {
            solved[0][v] = a[k] * sum[k][0][v];
          }
        }
        UNROLL for (int p = 0; p < kParts; ++p) {
          UNROLL for (int v = 0; v < V; ++v) {
            if (rescue) solved[p][v] *= rescue[first + k];
            sum[k][p][v] = solved[p][v];
          }
        }
        UNROLL for (int r = k + 1; r < kCount; ++r) add(a, r, solved, sum[r]);
      } else {
        load(x + (first + k) * row, in);
        UNROLL for (int r = k; r < kCount; ++r) add(a, r, in, sum[r]);
      }
    }
    UNROLL for (int r = 0; r < kCount; ++r) {
      UNROLL for (int p = 0; p < kParts; ++p) {
        UNROLL for (int v = 0; v < V; ++v) {
          write(sum[r][p][v], x + (first + r) * row + (p * V + v) * kLanes);
        }
      }
    }
  }

  // The same for a whole group, or for the rows that are left.
  template <int V, int kCount = kRows>
  INLINE void group_of(int64_t left, int64_t first, const Real* a, const Real* rescue, Real* x) {
    if (left >= kCount) return group<V, kCount>(first, a, rescue, x);
    if constexpr (kCount > 1) group_of<V, kCount - 1>(left, first, a, rescue, x);
  }

  INLINE void put(T value, Real* column, int64_t row, Real sign) {
    if constexpr (kParts == 2) {
      column[row] = value.real();
      column[kRows + row] = sign * value.imag();
    } else {
      column[row] = value;
    }
  }

  // A diagonal element as the kernel multiplies by it.
  [[gnu::always_inline]] inline T factor(T diagonal, int64_t i) {
    if constexpr (kSolve) {
      const Real size = kParts == 1 ? std::abs(diagonal)
                                    : std::abs(std::real(diagonal)) + std::abs(std::imag(diagonal));
      rescue[i] = size < kTiny ? kRescue : Real(1);
      rescued |= size < kTiny;
      return T(1) / (rescue[i] * diagonal);
    } else {
      return diagonal;
    }
  }

  [[gnu::always_inline]] inline void pack_triangle(const Triangular<T>& t, Real* to) {
    // Strides of the lower triangle, from its first diagonal element.
    const int64_t order = t.order();
    const bool up = t.solved_upwards(), left = t.side == Side::kLeft;
    int64_t down = left ? t.a.down() : t.a.right(), across = left ? t.a.right() : t.a.down();
    const T* a = up ? t.a.at(0, 0) : t.a.at(order - 1, order - 1);
    if (!up) down = -down, across = -across;
    const Real sign = t.a.operation == Operation::kConjugated ? -1 : 1;
    rescued = false;
    for (int64_t first = 0; first < order; first += kRows, a += kRows * down) {
      const int64_t rows = std::min<int64_t>(kRows, order - first);
      // Copies of the last row fill the group; nobody reads them.
      int64_t row[kRows];
      for (int r = 0; r < kRows; ++r) row[r] = std::min<int64_t>(r, rows - 1) * down;
      const T* column = a;
      for (int64_t k = 0; k < first; ++k, column += across, to += kRows * kParts) {
        UNROLL for (int r = 0; r < kRows; ++r) put(column[row[r]], to, r, sign);
      }
      for (int64_t k = 0; k < rows; ++k, column += across, to += kRows * kParts) {
        const bool one = t.diagonal == Diagonal::kUnit;
        put(factor(one ? T(1) : column[k * down], first + k), to, k, sign);
        for (int64_t r = k + 1; r < rows; ++r) put(column[r * down], to, r, sign);
      }
    }
  }

  // Moves `count` right-hand sides from B into a panel or back.
  template <int V, bool kIn>
  INLINE void move(const Triangular<T>& t, int64_t first, int64_t count, Real* x) {
    const int64_t order = t.order(), ldb = t.b.ld * kParts;
    int64_t row = kRow<V>;
    if (!t.solved_upwards()) x += (order - 1) * row, row = -row;
    Real* b = reinterpret_cast<Real*>(vectors_of(t.side, t.b, {first, count}).data);
    if (t.side == Side::kLeft) return move_columns<V, kIn>(order, count, b, ldb, x, row);
    for (int64_t i = 0; i < order; ++i, b += ldb, x += row) {
      int64_t v = 0;
      if constexpr (kParts == 1) {
        for (; v + kLanes <= count; v += kLanes) {
          __builtin_memcpy(kIn ? x + v : b + v, kIn ? b + v : x + v, sizeof(Vec));
        }
      }
      for (; v < count; ++v) {
        UNROLL for (int p = 0; p < kParts; ++p) {
          Real &in_b = b[v * kParts + p], &in_panel = x[p * V * kLanes + v];
          kIn ? in_panel = in_b : in_b = in_panel;
        }
      }
    }
  }

  // Beside the left side a vector is a column of B: squares are turned in registers, the largest
  // that the columns and their elements fill. The last one of a column can overlap the one before.
  template <int V, bool kIn, int kSquare = kBytes>
  INLINE void move_columns(int64_t order, int64_t count, Real* b, int64_t ldb, Real* x,
                           int64_t row) {
    constexpr int kColumns = kSquare / sizeof(Real), kElements = kColumns / kParts;
    constexpr int64_t plane = V * kLanes;
    for (; order >= kElements && count >= kColumns; count -= kColumns) {
      const auto square = [=](int64_t i) DOD_INLINED {
        const Place in_b{b + i * kParts, kParts * ldb, ldb}, in_panel{x + i * row, row, plane};
        move_square<kSquare>(kIn ? in_b : in_panel, kIn ? in_panel : in_b);
      };
      int64_t i = 0;
      for (; i + kElements <= order; i += kElements) square(i);
      if (i < order) square(order - kElements);
      b += kColumns * ldb, x += kColumns;
    }
    if constexpr (kElements > 2) {
      move_columns<V, kIn, kSquare / 2>(order, count, b, ldb, x, row);
    } else {
      for (int64_t v = 0; v < count; ++v, b += ldb) {
        for (int64_t i = 0; i < order; ++i) {
          UNROLL for (int p = 0; p < kParts; ++p) {
            Real &in_b = b[i * kParts + p], &in_panel = x[i * row + p * plane + v];
            kIn ? in_panel = in_b : in_b = in_panel;
          }
        }
      }
    }
  }

  // Where the rows of a square lie: kParts of them `part` apart, the next ones a step further.
  struct Place {
    Real* data;
    int64_t step, part;
  };
  template <int kSquare>
  INLINE void move_square(Place from, Place to) {
    constexpr int kCount = kSquare / sizeof(Real);
    Lanes<Real, kSquare> rows[kCount];
    UNROLL for (int l = 0; l < kCount; l += kParts, from.data += from.step) {
      UNROLL for (int p = 0; p < kParts; ++p) {
        rows[l + p].template load<kCount>(from.data + p * from.part);
      }
    }
    transpose(rows);
    UNROLL for (int l = 0; l < kCount; l += kParts, to.data += to.step) {
      UNROLL for (int p = 0; p < kParts; ++p) {
        rows[l + p].template store<kCount>(to.data + p * to.part);
      }
    }
  }

  template <int V>
  INLINE void scale(int64_t order, T alpha, Real* x) {
    for (int64_t i = 0; i < order; ++i, x += kRow<V>) {
      for (int64_t v = 0; v < V * kLanes; ++v) {
        if constexpr (kParts == 2) {
          const Real re = x[v], im = x[V * kLanes + v];
          x[v] = alpha.real() * re - alpha.imag() * im;
          x[V * kLanes + v] = alpha.real() * im + alpha.imag() * re;
        } else {
          x[v] *= alpha;
        }
      }
    }
  }

  template <int V>
  [[gnu::always_inline]] inline void run_panel(const Triangular<T>& t, T alpha, int64_t first,
                                               int64_t count) {
    const int64_t order = t.order(), groups = (order + kRows - 1) / kRows;
    // What no vector fills must not trap or slow down.
    if (count < V * kLanes) std::fill_n(panel, order * kRow<V>, Real(0));
    move<V, true>(t, first, count, panel);
    if (alpha != T(1)) scale<V>(order, alpha, panel);
    for (int64_t turn = 0; turn < groups; ++turn) {
      const int64_t g = kSolve ? turn : groups - 1 - turn, row = g * kRows;
      group_of<V>(order - row, row, triangle + group_start(g), rescued ? rescue : nullptr, panel);
    }
    move<V, false>(t, first, count, panel);
  }

  [[gnu::always_inline]] inline void run(const Triangular<T>& t, T alpha) {
    pack_triangle(t, triangle);
    const int64_t vectors = t.vectors();
    for (int64_t first = 0; first < vectors;) {
      const int64_t left = vectors - first;
      if (left > 2 * kLanes) {
        run_panel<3>(t, alpha, first, std::min<int64_t>(left, 3 * kLanes));
        first += 3 * kLanes;
      } else if (left > kLanes) {
        run_panel<2>(t, alpha, first, left);
        return;
      } else {
        run_panel<1>(t, alpha, first, left);
        return;
      }
    }
  }
};

template <bool kSolve, class T>
void triangular(const Triangular<T>& t, T alpha) {
  if (t.b.empty()) return;
  if (alpha == T{}) return t.clear();
  // Strict results must not depend on how many vectors a thread has.
  if (!(processor_profile().mode & kStrict)) {
    if (run_single_vector<kSolve, Kernels>(t, alpha)) return;
    if constexpr (kParts<T> == 1) {
      // Solves in registers of up to 16 bytes are no faster with more than a few rows.
      using Small = SmallTriangles<T>;
      const bool fast = !kSolve || t.order() <= 4 || Small::lanes(t) * sizeof(T) >= 32;
      if (fast && Small::pays(t)) {
        return run_small<kSolve>({t, alpha, {t.a.stored.data, 0}, {t.b.data, 0}}, {0, 1});
      }
    }
  }
  const auto fits_no_block = [](int64_t order) { return order > kBlock<T>; };
  by_halves<kSolve, OneThread>(t, alpha, 16, fits_no_block, [](const Triangular<T>& part, T scale) {
    run_on_processor<16, kInTwoRegisters>([&](auto bytes) DOD_INLINED {
      Block<T, bytes, kSolve> block;
      block.run(part, scale);
    });
  });
}

}  // namespace
}  // namespace dod::core

#define EXPORT(p, T)                                                                             \
  void dod_blas_x##p##trsm(const char* side, const char* uplo, const char* transa,               \
                           const char* diag, const int64_t* m, const int64_t* n, const T* alpha, \
                           const T* a, const int64_t* lda, T* b, const int64_t* ldb) {           \
    dod::core::triangular<true>(                                                                 \
        dod::triangular_of(side, uplo, transa, diag, m, n, a, lda, b, ldb), *alpha);             \
  }                                                                                              \
  void dod_blas_x##p##trmm(const char* side, const char* uplo, const char* transa,               \
                           const char* diag, const int64_t* m, const int64_t* n, const T* alpha, \
                           const T* a, const int64_t* lda, T* b, const int64_t* ldb) {           \
    dod::core::triangular<false>(                                                                \
        dod::triangular_of(side, uplo, transa, diag, m, n, a, lda, b, ldb), *alpha);             \
  }
DOD_FOR_EACH_TYPE(EXPORT)
