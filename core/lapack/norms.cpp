// Norms of general, symmetric and Hermitian matrices on one thread, summed in double precision.
#include <dod/core/lapack.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/blas/triangle.hpp"
#include "core/blas/vectors.hpp"
#include "core/service/letter.hpp"
#include "core/service/simd.hpp"

namespace dod::core {
namespace {

// What is done to so many elements at once the compiler turns into vectors.
constexpr int kLanes = 16;

inline double modulus(float x) { return std::abs(x); }
inline double modulus(double x) { return std::abs(x); }
inline double modulus(const std::complex<float>& x) {
  const double re = x.real(), im = x.imag();
  return std::sqrt(re * re + im * im);
}
// The squares of the parts could overflow or vanish.
inline double modulus(const std::complex<double>& x) {
  const double re = std::abs(x.real()), im = std::abs(x.imag());
  const double large = re > im ? re : im, small = re > im ? im : re;
  // Neither 0 / 0 nor infinity / infinity: callers can have their program end at those. With 1 in
  // place of the 2, the compiler would divide first and choose afterwards.
  const double ratio =
      std::min(small, std::numeric_limits<double>::max()) / (large == 0 ? 2 : large);
  return large * std::sqrt(1 + ratio * ratio);
}

inline double square(double x) { return x * x; }
template <class R>
inline double square(const std::complex<R>& x) {
  return square(x.real()) + square(x.imag());
}

// A NaN in either stays.
inline double larger(double a, double b) { return a >= b || a != a ? a : b; }

template <class T>
DOD_INLINED inline double largest_of(int64_t n, const T* x) {
  double lanes[kLanes] = {}, nan[kLanes] = {}, found = 0;
  int64_t i = 0;
  for (; i + kLanes <= n; i += kLanes) {
    for (int lane = 0; lane < kLanes; ++lane) {
      const double value = modulus(x[i + lane]);
      lanes[lane] = value > lanes[lane] ? value : lanes[lane];
      nan[lane] = value == value ? nan[lane] : value;
    }
  }
  for (; i < n; ++i) found = larger(found, modulus(x[i]));
  for (int lane = 0; lane < kLanes; ++lane) found = larger(found, lanes[lane] + nan[lane]);
  return found;
}

// The sum of the squares of elements that are divided by scale.
template <class T>
DOD_INLINED inline double squares_of(int64_t n, const T* x, double scale) {
  return scale == 1 ? add<double>(n, [=](int64_t i) { return square(x[i]); })
                    : add<double>(n, [=](int64_t i) { return square(modulus(x[i]) / scale); });
}

template <class T>
struct General {
  int64_t m, n;
  const T* a;
  int64_t lda;

  DOD_INLINED double largest() const {
    double found = 0;
    for (int64_t j = 0; j < n; ++j) found = larger(found, largest_of(m, a + j * lda));
    return found;
  }
  DOD_INLINED double squares(double scale) const {
    double total = 0;
    for (int64_t j = 0; j < n; ++j) total += squares_of(m, a + j * lda, scale);
    return total;
  }
  template <class R>
  DOD_INLINED double largest_column(R*) const {
    double found = 0;
    for (int64_t j = 0; j < n; ++j) {
      const T* const x = a + j * lda;
      found = larger(found, add<double>(m, [=](int64_t i) { return modulus(x[i]); }));
    }
    return found;
  }
  // The rows are summed in blocks that the nearest cache holds, several columns at a time.
  template <class R>
  DOD_INLINED double largest_row(R* work) const {
    constexpr int64_t kRows = 512;
    double found = 0;
    for (int64_t first = 0; first < m; first += kRows) {
      const int64_t rows = std::min(kRows, m - first);
      double sums[kRows] = {};
      int64_t j = 0;
      for (; j + 4 <= n; j += 4) {
        const T* const x = a + first + j * lda;
        for (int64_t i = 0; i < rows; ++i) {
          sums[i] += (modulus(x[i]) + modulus(x[i + lda])) +
                     (modulus(x[i + 2 * lda]) + modulus(x[i + 3 * lda]));
        }
      }
      for (; j < n; ++j) {
        const T* const x = a + first + j * lda;
        for (int64_t i = 0; i < rows; ++i) sums[i] += modulus(x[i]);
      }
      for (int64_t i = 0; i < rows; ++i) {
        work[first + i] = R(sums[i]);
        found = larger(found, sums[i]);
      }
    }
    return found;
  }
};

// One triangle that stands for the whole matrix, with the real parts of the diagonal if Hermitian.
template <bool kHermitian, class T>
struct Mirrored {
  StoredTriangle triangle;
  const T* a;
  int64_t lda;

  // Column j without the diagonal.
  Range rows(int64_t j) const { return triangle.inside(j, triangle.n); }
  const T* column(int64_t j) const { return a + rows(j).start + j * lda; }
  double diagonal(int64_t j) const {
    const T& x = a[j * (lda + 1)];
    return kHermitian ? modulus(std::real(x)) : modulus(x);
  }

  DOD_INLINED double largest() const {
    double found = 0;
    for (int64_t j = 0; j < triangle.n; ++j) {
      found = larger(found, larger(diagonal(j), largest_of(rows(j).length, column(j))));
    }
    return found;
  }
  DOD_INLINED double squares(double scale) const {
    double total = 0;
    for (int64_t j = 0; j < triangle.n; ++j) {
      total += square(diagonal(j) / scale) + 2 * squares_of(rows(j).length, column(j), scale);
    }
    return total;
  }
  // Every element counts for its column and, as its mirror image, for its row.
  template <class R>
  DOD_INLINED double largest_row(R* work) const {
    std::fill_n(work, triangle.n, R(0));
    for (int64_t j = 0; j < triangle.n; ++j) {
      const auto [first, count] = rows(j);
      const T* const x = column(j);
      R* const sums = work + first;
      const double total = add<double>(count, [=](int64_t i) { return modulus(x[i]); });
      for (int64_t i = 0; i < count; ++i) sums[i] = R(sums[i] + modulus(x[i]));
      work[j] = R(work[j] + total + diagonal(j));
    }
    double found = 0;
    for (int64_t j = 0; j < triangle.n; ++j) found = larger(found, work[j]);
    return found;
  }
  template <class R>
  DOD_INLINED double largest_column(R* work) const {
    return largest_row(work);
  }
};

template <class Matrix>
DOD_INLINED inline double frobenius(const Matrix& a) {
  constexpr double kMost = std::numeric_limits<double>::max();
  const double total = a.squares(1);
  if (total > 1e-200 && total <= kMost) return std::sqrt(total);
  // Squares have overflowed or vanished, or there are only zeros, infinities or NaN.
  const double scale = a.largest();
  return scale > 0 && scale <= kMost ? scale * std::sqrt(a.squares(scale)) : scale;
}

template <class Matrix, class R>
DOD_INLINED inline double norm(char letter, const Matrix& a, R* work) {
  if (is_letter(letter, 'M')) return a.largest();
  if (is_letter(letter, 'O') || letter == '1') return a.largest_column(work);
  if (is_letter(letter, 'I')) return a.largest_row(work);
  return is_letter(letter, 'F') || is_letter(letter, 'E') ? frobenius(a) : 0;
}

template <class Matrix, class R>
R norm_of(char letter, const Matrix& a, R* work) {
  return run_on_processor([=](auto) DOD_INLINED { return R(norm(letter, a, work)); });
}

}  // namespace
}  // namespace dod::core

#define EXPORT_TRIANGLE(p, T, R, routine, hermitian)                                              \
  R dod_lapack_ps_x##p##routine(const char* norm, const char* uplo, const int64_t* n, const T* a, \
                                const int64_t* lda, R* work) {                                    \
    const dod::core::Mirrored<hermitian, T> matrix{{dod::triangle_of(*uplo), *n}, a, *lda};       \
    return dod::core::norm_of(*norm, matrix, work);                                               \
  }
#define EXPORT(p, T, R)                                                                         \
  R dod_lapack_ps_x##p##lange(const char* norm, const int64_t* m, const int64_t* n, const T* a, \
                              const int64_t* lda, R* work) {                                    \
    return dod::core::norm_of(*norm, dod::core::General<T>{*m, *n, a, *lda}, work);             \
  }                                                                                             \
  EXPORT_TRIANGLE(p, T, R, lansy, false)
DOD_FOR_EACH_TYPE_AND_REAL(EXPORT)
#undef EXPORT
#define EXPORT(p, T, R) EXPORT_TRIANGLE(p, T, R, lanhe, true)
DOD_FOR_EACH_COMPLEX_AND_REAL(EXPORT)
