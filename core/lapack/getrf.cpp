// LU factorization with partial pivoting on one thread, and the step by which threads factor a tall
// panel together. Columns are halved down to a few, which are brought up to date one at a time.
#include <dod/core/lapack.h>

#include <algorithm>

#include "core/blas/gemm_kernels.hpp"
#include "core/lapack/interchange.hpp"
#include "core/lapack/kernels.hpp"
#include "core/lapack/pivot.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/simd.hpp"

namespace dod::core {
namespace {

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

// The update of a column in registers, which notes the largest magnitudes on the way.
template <class T, int kBytes>
class ColumnUpdate {
 public:
  // Does the m rows; returns their largest magnitude.
  DOD_INLINED Real<T> run(const Column<T>& c, int64_t m) {
    constexpr int kVectors = kComplex ? 4 : 8;  // hide the time that a multiplication takes
    int64_t i = 0;
    for (; i + kVectors * kRows <= m; i += kVectors * kRows) update<kVectors, kRows>(c, i);
    each_run<kRows>(i, m, [&](auto rows, int64_t first) DOD_INLINED { update<1, rows>(c, first); });
    Real<T> found = 0;
    for (int lane = 0; lane < Vector::kCount; ++lane) found = std::max(found, largest_.lanes[lane]);
    return found;
  }

 private:
  using Vector = Lanes<Real<T>, kBytes>;
  static constexpr bool kComplex = kParts<T> == 2;
  static constexpr int kRows = kBytes / sizeof(T);

  // kVectors registers, each with kRun rows.
  template <int kVectors, int kRun>
  DOD_INLINED void update(const Column<T>& c, int64_t first) {
    constexpr int kLanes = kRun * kParts<T>;
    Vector sum[kVectors], turned[kVectors], l;  // turned: the products with imaginary parts
    const auto subtract = [&](int v, T u) DOD_INLINED {
      if constexpr (kComplex) {
        sum[v].lanes -= u.real() * l.lanes;
        turned[v].lanes -= u.imag() * l.lanes;
      } else {
        sum[v].lanes -= u * l.lanes;
      }
    };
    const auto parts = [](T* of) DOD_INLINED { return reinterpret_cast<Real<T>*>(of); };
    T *const x = c.x + first, *from = c.l + first;
    UNROLL for (int v = 0; v < kVectors; ++v) sum[v].template load<kLanes>(parts(x + v * kRun));
    for (int64_t k = 0; k < c.count - 1; ++k, from += c.lda) {
      UNROLL for (int v = 0; v < kVectors; ++v) {
        l.template load<kLanes>(parts(from + v * kRun));
        subtract(v, c.u[k]);
      }
    }
    if (c.count > 0) {
      UNROLL for (int v = 0; v < kVectors; ++v) {
        l.template load<kLanes>(parts(from + v * kRun));
        if constexpr (kComplex) {
          l.lanes = c.scale.real() * l.lanes + c.scale.imag() * l.turned().lanes;
        } else {
          l.lanes *= c.scale;
        }
        l.template store<kLanes>(parts(from + v * kRun));
        subtract(v, c.u[c.count - 1]);
      }
    }
    UNROLL for (int v = 0; v < kVectors; ++v) {
      if constexpr (kComplex) sum[v].lanes += turned[v].turned().lanes;
      sum[v].template store<kLanes>(parts(x + v * kRun));
      Vector size{__builtin_elementwise_abs(sum[v].lanes)};
      if constexpr (kComplex) size.lanes += size.swapped().lanes;
      largest_.lanes = size.lanes > largest_.lanes ? size.lanes : largest_.lanes;
    }
  }

  Vector largest_;
};

// The first element of x with that magnitude, which is the largest. A NaN is passed over, but wins
// where it comes first.
template <class T>
DOD_INLINED inline int64_t find(int64_t m, const T* x, Real<T> largest) {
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

// The last of L's columns has still to be divided by its pivot.
template <class T>
int64_t update_column(int64_t m, int64_t count, T* l, int64_t lda, const T* u, T pivot, T* x) {
  const T scale = has_reciprocal(pivot) ? T(1) / pivot : T(1);
  if (count > 0 && !has_reciprocal(pivot)) divide_by_pivot(m, l + (count - 1) * lda, pivot);
  // Made on the spot: a captured one would be read in pairs of members, and a processor takes long
  // to put together what has just been written apart.
  return run_on_processor([=](auto bytes) DOD_INLINED {
    const Column<T> column{count, l, lda, u, scale, x};
    return find(m, x, ColumnUpdate<T, bytes>().run(column, m));
  });
}

template <class T, class Int>
int64_t factor_columns(int64_t m, int64_t n, T* a, int64_t lda, Int* ipiv) {
  int64_t info = 0;
  T pivot(1);
  for (int64_t j = 0; j < n; ++j) {
    T* const x = a + j * lda;
    solve_beside(j, a, lda, x);
    const int64_t row = j + update_column(m - j, j, a + j, lda, x, pivot, x + j);
    ipiv[j] = Int(row + 1);
    if (row != j) Kernels<T>::swap(n, a + j, lda, a + row, lda);
    pivot = x[j];
    if (pivot == T{} && !info) info = j + 1;
  }
  divide_by_pivot(m - n, a + n + (n - 1) * lda, pivot);
  return info;
}

template <class T, class Int>
int64_t factor(int64_t m, int64_t n, T* a, int64_t lda, Int* ipiv) {
  if (m <= 0 || n <= 0) return 0;
  if (n <= std::min(m, kNarrow)) return factor_columns(m, n, a, lda, ipiv);
  const int64_t left = std::min(m, round_up(n / 2, kNarrow)), right = n - left;
  T *const top = a + left * lda, *const corner = top + left;
  const int64_t first = factor(m, left, a, lda, ipiv);
  interchange_rows(right, top, lda, 1, left, ipiv, 1);
  Kernels<T>::trsm('L', 'L', 'N', 'U', left, right, 1, a, lda, top, lda);
  Kernels<T>::gemm('N', 'N', m - left, right, left, -1, a + left, lda, top, lda, 1, corner, lda);
  const int64_t second = factor(m - left, right, corner, lda, ipiv + left);
  const int64_t steps = std::min(m, n);
  for (int64_t i = left; i < steps; ++i) ipiv[i] += Int(left);
  interchange_rows(left, a, lda, left + 1, steps, ipiv, 1);
  return first ? first : second ? left + second : 0;
}

}  // namespace
}  // namespace dod::core

#define EXPORT(p, T)                                                                            \
  void dod_lapack_x##p##getrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,     \
                              int64_t* ipiv, int64_t* info) {                                   \
    *info = dod::core::factor(*m, *n, a, *lda, ipiv);                                           \
  }                                                                                             \
  void dod_lapack_lp64_##p##getrf(const int32_t* m, const int32_t* n, T* a, const int32_t* lda, \
                                  int32_t* ipiv, int32_t* info) {                               \
    *info = int32_t(dod::core::factor(*m, *n, a, *lda, ipiv));                                  \
  }                                                                                             \
  int64_t dod_lapack_x##p##getrf_column(const int64_t* m, const int64_t* count, T* l,           \
                                        const int64_t* lda, const T* u, const T* pivot, T* x) { \
    return dod::core::update_column(*m, *count, l, *lda, u, *pivot, x);                         \
  }
DOD_FOR_EACH_TYPE(EXPORT)
