// LU factorization with partial pivoting on one thread, and the step by which threads factor a tall
// panel together. Columns are halved down to a few, which are brought up to date one at a time.
#include <dod/core/lapack.h>

#include <algorithm>
#include <utility>

#include "core/blas/gemm_kernels.hpp"
#include "core/lapack/kernels.hpp"
#include "core/lapack/pivot.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/simd.hpp"
#include "core/service/profile.hpp"

namespace dod::core {
namespace {

#define INLINE [[gnu::always_inline]] static inline
#define UNROLL _Pragma("unroll")

// x -= L u for a column x, where L has `count` columns, of which the last has still to be
// multiplied by `scale`.
template <class T>
struct Column {
  int64_t count;
  T* l;
  int64_t lda;
  const T* u;
  T scale;
  T* x;
};

// The work on vectors of kBytes; rows that don't fill one go to vectors half as long.
template <class T, int kBytes>
struct Rows {
  using Real = dod::Real<T>;
  static constexpr bool kComplex = kParts<T> == 2;
  static constexpr int kLanes = kBytes / sizeof(Real), kRows = kBytes / sizeof(T);
  typedef Real Vec __attribute__((ext_vector_type(kLanes)));

  INLINE void read(const T* from, Vec& to) { __builtin_memcpy(&to, from, sizeof to); }
  INLINE void write(const Vec& from, T* to) { __builtin_memcpy(to, &from, sizeof from); }

  template <int... lane>
  INLINE void swap_parts(Vec& x, std::integer_sequence<int, lane...>) {
    x = __builtin_shufflevector(x, x, (lane ^ 1)...);
  }
  INLINE void swap_parts(Vec& x) { swap_parts(x, std::make_integer_sequence<int, kLanes>()); }

  // Multiplies pairs (re, im) by i.
  INLINE void turn(Vec& x) {
    Vec sign;
    UNROLL for (int lane = 0; lane < kLanes; ++lane) sign[lane] = lane & 1 ? Real(1) : Real(-1);
    swap_parts(x);
    x *= sign;
  }

  INLINE void scale(T by, Vec& x) {
    if constexpr (kComplex) {
      Vec turned = by.imag() * x;
      turn(turned);
      x = by.real() * x + turned;
    } else {
      x *= by;
    }
  }

  INLINE void magnitudes(Vec& x) {
    x = __builtin_elementwise_abs(x);
    if constexpr (kComplex) {
      Vec other = x;
      swap_parts(other);
      x += other;
    }
  }

  template <int kVectors>
  INLINE void update(const Column<T>& c, int64_t first, Vec& largest) {
    Vec sum[kVectors], turned[kVectors] = {};  // turned: the products with imaginary parts
    const auto subtract = [&](int v, const Vec& l, T u) __attribute__((always_inline)) {
      if constexpr (kComplex) {
        sum[v] -= u.real() * l;
        turned[v] -= u.imag() * l;
      } else {
        sum[v] -= u * l;
      }
    };
    Vec l;
    T *const x = c.x + first, *from = c.l + first;
    UNROLL for (int v = 0; v < kVectors; ++v) read(x + v * kRows, sum[v]);
    for (int64_t k = 0; k < c.count - 1; ++k, from += c.lda) {
      UNROLL for (int v = 0; v < kVectors; ++v) {
        read(from + v * kRows, l);
        subtract(v, l, c.u[k]);
      }
    }
    if (c.count > 0) {
      UNROLL for (int v = 0; v < kVectors; ++v) {
        read(from + v * kRows, l);
        scale(c.scale, l);
        write(l, from + v * kRows);
        subtract(v, l, c.u[c.count - 1]);
      }
    }
    UNROLL for (int v = 0; v < kVectors; ++v) {
      if constexpr (kComplex) {
        turn(turned[v]);
        sum[v] += turned[v];
      }
      write(sum[v], x + v * kRows);
      magnitudes(sum[v]);
      largest = sum[v] > largest ? sum[v] : largest;
    }
  }

  // Does rows first ... m - 1; returns their largest magnitude, or the one given.
  INLINE Real run(const Column<T>& c, int64_t first, int64_t m, Real largest) {
    constexpr int kVectors = kComplex ? 4 : 8;  // hide the time that a multiplication takes
    Vec lanes = largest;
    for (; first + kVectors * kRows <= m; first += kVectors * kRows) {
      update<kVectors>(c, first, lanes);
    }
    for (; first + kRows <= m; first += kRows) update<1>(c, first, lanes);
    UNROLL for (int lane = 0; lane < kLanes; ++lane) largest = std::max(largest, lanes[lane]);
    if constexpr (kRows > 1) largest = Rows<T, kBytes / 2>::run(c, first, m, largest);
    return largest;
  }
};

// The first element of x with that magnitude, which is the largest. A NaN is passed over, but wins
// where it comes first.
template <class T>
INLINE int64_t find(int64_t m, const T* x, Real<T> largest) {
  constexpr int64_t kBlock = 256 / sizeof(T);
  int64_t i = 0;
  if (!(largest > magnitude(*x))) return 0;
  for (bool here = false; i + kBlock <= m; i += kBlock) {
    for (int64_t j = i; j < i + kBlock; ++j) here |= magnitude(x[j]) == largest;
    if (here) break;
  }
  while (magnitude(x[i]) != largest) ++i;
  return i;
}

template <class T, int kBytes>
INLINE int64_t update_column(int64_t m, const Column<T>& column) {
  return find(m, column.x, Rows<T, kBytes>::run(column, 0, m, 0));
}

DOD_TARGET_AVX512
template <class T>
int64_t update_column_avx512(int64_t m, const Column<T>& column) {
  return update_column<T, 64>(m, column);
}
DOD_TARGET_END

DOD_TARGET_AVX2
template <class T>
int64_t update_column_avx2(int64_t m, const Column<T>& column) {
  return update_column<T, 32>(m, column);
}
DOD_TARGET_END

// The last of L's columns has still to be divided by its pivot.
template <class T>
int64_t update_column(int64_t m, int64_t count, T* l, int64_t lda, const T* u, T pivot, T* x) {
  const Column<T> column{count, l, lda, u, has_reciprocal(pivot) ? T(1) / pivot : T(1), x};
  if (count > 0 && !has_reciprocal(pivot)) divide_by_pivot(m, l + (count - 1) * lda, pivot);
  const int path = processor_profile().code_path;
  return path >= kAvx512 ? update_column_avx512(m, column)
         : path >= kAvx2 ? update_column_avx2(m, column)
                         : update_column<T, 16>(m, column);
}

template <class T>
int64_t factor_columns(int64_t m, int64_t n, T* a, int64_t lda, int64_t* ipiv) {
  int64_t info = 0;
  T pivot(1);
  for (int64_t j = 0; j < n; ++j) {
    T* const x = a + j * lda;
    solve_beside(j, a, lda, x);
    const int64_t row = j + update_column(m - j, j, a + j, lda, x, pivot, x + j);
    ipiv[j] = row + 1;
    if (row != j) core::swap(n, a + j, lda, a + row, lda);
    pivot = x[j];
    if (pivot == T{} && !info) info = j + 1;
  }
  divide_by_pivot(m - n, a + n + (n - 1) * lda, pivot);
  return info;
}

template <class T>
int64_t factor(int64_t m, int64_t n, T* a, int64_t lda, int64_t* ipiv) {
  if (m <= 0 || n <= 0) return 0;
  if (n <= std::min(m, kNarrow)) return factor_columns(m, n, a, lda, ipiv);
  const int64_t left = std::min(m, round_up(n / 2, kNarrow)), right = n - left;
  T *const top = a + left * lda, *const corner = top + left;
  const int64_t first = factor(m, left, a, lda, ipiv);
  core::laswp(right, top, lda, 1, left, ipiv, 1);
  core::trsm('L', 'L', 'N', 'U', left, right, 1, a, lda, top, lda);
  core::gemm('N', 'N', m - left, right, left, -1, a + left, lda, top, lda, 1, corner, lda);
  const int64_t second = factor(m - left, right, corner, lda, ipiv + left);
  const int64_t steps = std::min(m, n);
  for (int64_t i = left; i < steps; ++i) ipiv[i] += left;
  core::laswp(left, a, lda, left + 1, steps, ipiv, 1);
  return first ? first : second ? left + second : 0;
}

}  // namespace
}  // namespace dod::core

#define EXPORT(p, T)                                                                            \
  void dod_lapack_x##p##getrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,     \
                              int64_t* ipiv, int64_t* info) {                                   \
    *info = dod::core::factor(*m, *n, a, *lda, ipiv);                                           \
  }                                                                                             \
  int64_t dod_lapack_x##p##getrf_column(const int64_t* m, const int64_t* count, T* l,           \
                                        const int64_t* lda, const T* u, const T* pivot, T* x) { \
    return dod::core::update_column(*m, *count, l, *lda, u, *pivot, x);                         \
  }
DOD_FOR_EACH_TYPE(EXPORT)
