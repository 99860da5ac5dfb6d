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

  // Rows first ... first + kRows of a panel; a is their group of the triangle, rescue null where no
  // diagonal needs it.
  template <int V>
  INLINE void group(int64_t first, const Real* a, const Real* rescue, Real* x) {
    constexpr int64_t row = kRow<V>;
    Vec sum[kRows][kParts][V] = {}, in[kParts][V];
    if constexpr (kSolve) {
      UNROLL for (int r = 0; r < kRows; ++r) load(x + (first + r) * row, sum[r]);
    }
    for (int64_t k = 0; k < first; ++k, a += kRows * kParts) {
      load(x + k * row, in);
      UNROLL for (int r = 0; r < kRows; ++r) add(a, r, in, sum[r]);
    }
    UNROLL for (int k = 0; k < kRows; ++k, a += kRows * kParts) {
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
        UNROLL for (int r = k + 1; r < kRows; ++r) add(a, r, solved, sum[r]);
      } else {
        load(x + (first + k) * row, in);
        UNROLL for (int r = k; r < kRows; ++r) add(a, r, in, sum[r]);
      }
    }
    UNROLL for (int r = 0; r < kRows; ++r) {
      UNROLL for (int p = 0; p < kParts; ++p) {
        UNROLL for (int v = 0; v < V; ++v) {
          write(sum[r][p][v], x + (first + r) * row + (p * V + v) * kLanes);
        }
      }
    }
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
      // Rows beyond the order are those of the identity.
      if (rows < kRows) std::fill_n(to, (first + kRows) * kRows * kParts, Real(0));
      const T* column = a;
      for (int64_t k = 0; k < first; ++k, column += across, to += kRows * kParts) {
        if (rows == kRows) {
          UNROLL for (int r = 0; r < kRows; ++r) put(column[r * down], to, r, sign);
        } else {
          for (int64_t r = 0; r < rows; ++r) put(column[r * down], to, r, sign);
        }
      }
      for (int64_t k = 0; k < kRows; ++k, column += across, to += kRows * kParts) {
        const bool one = k >= rows || t.diagonal == Diagonal::kUnit;
        put(factor(one ? T(1) : column[k * down], first + k), to, k, sign);
        for (int64_t r = k + 1; r < rows; ++r) put(column[r * down], to, r, sign);
      }
    }
  }

  // Moves `count` right-hand sides from B into a panel or back. Beside the left side a vector is a
  // column of B: square pieces are turned in registers.
  template <int V, bool kIn>
  INLINE void move(const Triangular<T>& t, int64_t first, int64_t count, Real* x) {
    const int64_t order = t.order(), ldb = t.b.ld * kParts;
    int64_t row = kRow<V>;
    if (!t.solved_upwards()) x += (order - 1) * row, row = -row;
    Real* b = reinterpret_cast<Real*>(vectors_of(t.side, t.b, {first, count}).data);
    constexpr int64_t plane = V * kLanes;
    if (t.side == Side::kRight) {
      for (int64_t i = 0; i < order; ++i, b += ldb, x += row) {
        int64_t v = 0;
        if constexpr (kParts == 1) {
          for (; v + kLanes <= count; v += kLanes) {
            __builtin_memcpy(kIn ? x + v : b + v, kIn ? b + v : x + v, sizeof(Vec));
          }
        }
        for (; v < count; ++v) {
          UNROLL for (int p = 0; p < kParts; ++p) {
            kIn ? x[p * plane + v] = b[v * kParts + p] : b[v * kParts + p] = x[p * plane + v];
          }
        }
      }
      return;
    }
    constexpr int64_t kStep = kLanes / kParts;  // elements of a column in one vector
    int64_t v = 0;
    for (; v + kLanes <= count; v += kLanes) {
      int64_t i = 0;
      for (; i + kStep <= order; i += kStep) {
        Register turned[kLanes];
        Real* corner = b + v * ldb + i * kParts;
        if constexpr (kIn) {
          UNROLL for (int l = 0; l < kLanes; ++l) read(corner + l * ldb, turned[l].lanes);
          transpose(turned);
        }
        UNROLL for (int l = 0; l < kLanes; ++l) {
          Real* const in_panel = x + (i + l / kParts) * row + l % kParts * plane + v;
          if constexpr (kIn) {
            write(turned[l].lanes, in_panel);
          } else {
            read(in_panel, turned[l].lanes);
          }
        }
        if constexpr (!kIn) {
          transpose(turned);
          UNROLL for (int l = 0; l < kLanes; ++l) write(turned[l].lanes, corner + l * ldb);
        }
      }
      move_single<V, kIn>(b, ldb, x, row, i, order, v, v + kLanes);
    }
    move_single<V, kIn>(b, ldb, x, row, 0, order, v, count);
  }
  template <int V, bool kIn>
  INLINE void move_single(Real* b, int64_t ldb, Real* x, int64_t row, int64_t i_begin,
                          int64_t i_end, int64_t v_begin, int64_t v_end) {
    for (int64_t v = v_begin; v < v_end; ++v) {
      for (int64_t i = i_begin; i < i_end; ++i) {
        UNROLL for (int p = 0; p < kParts; ++p) {
          Real &in_b = b[v * ldb + i * kParts + p], &in_panel = x[i * row + p * V * kLanes + v];
          kIn ? in_panel = in_b : in_b = in_panel;
        }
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
    std::fill(panel + order * kRow<V>, panel + groups * kRows * kRow<V>, Real(0));
    move<V, true>(t, first, count, panel);
    if (alpha != T(1)) scale<V>(order, alpha, panel);
    for (int64_t turn = 0; turn < groups; ++turn) {
      const int64_t g = kSolve ? turn : groups - 1 - turn;
      group<V>(g * kRows, triangle + group_start(g), rescued ? rescue : nullptr, panel);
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
