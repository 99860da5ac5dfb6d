// The first steps of A = L D L^T without interchanges, for a symmetric matrix whose lower triangle
// is packed by columns. It is copied to a square, so that products do the work.
#include <dod/lapack.h>

#include <algorithm>
#include <cmath>
#include <complex>

#include "core/blas/operations.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"
#include "src/lapack/columns.hpp"
#include "src/lapack/tiles.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

// What remains of the factored columns: D and L, or the reciprocals of D and L D.
enum class Form { kScaled, kReciprocal };

template <class R>
R reciprocal(R pivot) {
  return std::abs(pivot) > 0 ? 1 / pivot : R(0);
}
// In a wider type, so that squares neither overflow nor vanish.
template <class R>
std::complex<R> reciprocal(std::complex<R> pivot) {
  using Wide = std::conditional_t<std::is_same_v<R, float>, double, long double>;
  const Wide re = pivot.real(), im = pivot.imag(), square = re * re + im * im;
  return square > 0 ? std::complex<R>(R(re / square), R(-im / square)) : std::complex<R>();
}

// Column by column, where the matrix lies.
template <class T>
void factor_packed(T* ap, int64_t n, int64_t k, Form form) {
  for (int64_t s = 0; s < k; ++s) {
    T* const column = ap;
    ap += n - s;
    const T r = reciprocal(*column);
    T* target = ap;
    for (int64_t t = s + 1; t < n; target += n - t, ++t) {
      Kernels<T>::axpy(n - t, -times(r, column[t - s]), column + t - s, 1, target, 1);
    }
    if (form == Form::kScaled) {
      Kernels<T>::scal(n - s - 1, r, column + 1, 1);
    } else {
      *column = r;
    }
  }
}

// The lower triangle of the square holds the matrix, and of factored columns what remains of them;
// above the diagonal stands, transposed, the other of L and L D, as products need both.
template <class T>
class PartialFactors {
 public:
  PartialFactors(const Matrix<T>& a, Form form) : a_(a), form_(form) {}

  void factor(Range columns) const {
    constexpr int64_t kFew = 16;
    if (columns.length <= kFew) return factor_few(columns);
    const Range left{columns.start, columns.length / 2};
    const Range right{left.end(), columns.length - left.length};
    factor(left);
    solve(right, left);
    update(right, right, left);
    factor(right);
  }

  void solve(Range rows, Range columns) const {
    const Matrix<T> diagonal = a_.block(columns, columns), x = a_.block(rows, columns);
    if (form_ == Form::kScaled) {
      OneThread::trsm(Side::kRight, Triangle::kLower, Diagonal::kUnit, T(1), transposed(diagonal),
                      x);
    } else {
      OneThread::trsm(Side::kRight, Triangle::kUpper, Diagonal::kUnit, T(1), diagonal, x);
    }
    for (int64_t j = columns.start; j < columns.end(); ++j) keep(rows, j);
  }

  // Subtracts the product of two tiles' rows of finished columns.
  void update(Range rows, Range columns, Range finished) const {
    const Matrix<T> left = a_.block(rows, finished), right = a_.block(finished, columns);
    if (rows.start == columns.start) {
      OneThread::gemmt(Triangle::kLower, T(-1), left, right, T(1), a_.block(rows, columns));
    } else {
      OneThread::gemm(T(-1), left, right, T(1), a_.block(rows, columns));
    }
  }

 private:
  // Some rows of column j, which is up to date, in both forms.
  void keep(Range rows, int64_t j) const {
    const T r = reciprocal(a_(j, j));
    for (int64_t i = rows.start; i < rows.end(); ++i) {
      const T x = a_(i, j), l = times(r, x);
      a_(i, j) = form_ == Form::kScaled ? l : x;
      a_(j, i) = form_ == Form::kScaled ? x : l;
    }
  }

  void factor_few(Range columns) const {
    for (int64_t s = columns.start; s < columns.end(); ++s) {
      keep({s + 1, columns.end() - s - 1}, s);
      for (int64_t t = s + 1; t < columns.end(); ++t) {
        for (int64_t i = t; i < columns.end(); ++i) a_(i, t) -= times(a_(i, s), a_(s, t));
      }
    }
  }

  Matrix<T> a_;
  Form form_;
};

// Calls copy(column of ap, column of the square, length) for all columns.
template <class T, class Copy>
void each_column(T* ap, const Matrix<T>& square, int threads, Copy copy) {
  const int64_t n = square.rows;
  run_team(threads, [&](Member me) {
    mirrored_halves(n, me, [&](Range columns) {
      for (int64_t j = columns.start; j < columns.end(); ++j) {
        copy(ap + j * n - j * (j - 1) / 2, square.at(j, j), n - j);
      }
    });
  });
}

template <class T>
void factor(T* ap, int64_t n, int64_t k, Form form) {
  constexpr int64_t kSmall = 100;  // up to here the copies don't pay
  k = std::min(k, n);
  if (k <= 0) return;
  if (n <= kSmall) return factor_packed(ap, n, k, form);
  const int threads = threads_for({.multiplications = double(n) * n * k / 2});
  const Buffer<T> memory = allocate<T>(n * n);
  Tiles tiles(n, k, Tiles::width_for(n, threads, 32, 192));
  if (!memory || !tiles) return factor_packed(ap, n, k, form);
  const Matrix<T> square{memory.get(), n, n, n};
  each_column(ap, square, threads,
              [](T* packed, T* to, int64_t length) { std::copy_n(packed, length, to); });
  const PartialFactors<T> factors(square, form);
  run_team(threads, [&](Member me) {
    const auto update = [&](int64_t i, int64_t j, Range panels) {
      factors.update(tiles.range(i), tiles.range(j), tiles.range(panels));
    };
    const auto finish = [&](int64_t i, int64_t j) {
      if (i == j) return factors.factor(tiles.range(j));
      factors.solve(tiles.range(i), tiles.range(j));
    };
    tiles.run(me, update, finish);
  });
  if (form == Form::kReciprocal) {
    for (int64_t j = 0; j < k; ++j) square(j, j) = reciprocal(square(j, j));
  }
  each_column(ap, square, threads,
              [](T* packed, T* from, int64_t length) { std::copy_n(from, length, packed); });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                         \
  int64_t dod_lapack_##p##spffrt2(T* ap, const int64_t* n, const int64_t* k, void*, void*) { \
    dod::factor(ap, *n, *k, dod::Form::kReciprocal);                                         \
    return 0;                                                                                \
  }                                                                                          \
  int64_t dod_lapack_##p##spffrtx(T* ap, const int64_t* n, const int64_t* k, void*, void*) { \
    dod::factor(ap, *n, *k, dod::Form::kScaled);                                             \
    return 0;                                                                                \
  }
DOD_FOR_EACH_TYPE(EXPORT)
