// Solves with one shifted triangle for each right-hand side, with scale factors that keep the
// solutions from overflowing.
#include <dod/lapack.h>

#include <algorithm>
#include <limits>

#include "core/blas/kernels.hpp"
#include "core/blas/magnitude.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/letter.hpp"
#include "core/service/share.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

// What all right-hand sides have in common.
template <class T>
struct ShiftedTriangle {
  const T* a;
  int64_t lda;
  const Real<T>* cnorm;
  Real<T> floor, factor;  // of the diagonal's magnitude, and what multiplies the matrix

  ShiftedTriangle at(int64_t corner) const {
    ShiftedTriangle block = *this;
    block.a += corner * (lda + 1);
    return block;
  }
};

template <class T>
class GuardedSolve {
  using R = Real<T>;

 public:
  GuardedSolve(const ShiftedTriangle<T>& a, T shift, T* x, int64_t m)
      : a_(a),
        shift_(shift),
        least_(std::max(kPrecision * magnitude(shift), a.floor)),
        x_(x),
        m_(m) {
    // Half the magnitudes, which cannot overflow.
    for (int64_t i = 0; i < m; ++i) {
      largest_ = std::max(largest_, std::abs(x[i].real()) / 2 + std::abs(x[i].imag()) / 2);
    }
    if (largest_ > kBig / 2) {
      shrink(kBig / 2 / largest_);
      largest_ = kBig;
    } else {
      largest_ *= 2;
    }
  }

  R plain() {
    for (int64_t j = m_ - 1; j >= 0; --j) {
      const R column = a_.cnorm[j];
      divide(j, a_.factor * diagonal(j), column);
      // The column's part in the rows above must not overflow.
      const R size = magnitude(x_[j]);
      if (size > 1) {
        if (column > (kBig - largest_) * (1 / size)) shrink(1 / size / 2);
      } else if (size * column > kBig - largest_) {
        shrink(R(0.5));
      }
      if (j == 0) break;
      Kernels<T>::axpy(j, -a_.factor * x_[j], a_.a + j * a_.lda, 1, x_, 1);
      largest_ = 0;
      for (int64_t i = 0; i < j; ++i) largest_ = std::max(largest_, magnitude(x_[i]));
    }
    return scale_;
  }

  R conjugated() {
    for (int64_t j = 0; j < m_; ++j) {
      const T pivot = a_.factor * std::conj(diagonal(j));
      const R room = 1 / std::max(largest_, R(1));
      T factor = a_.factor;
      if (a_.cnorm[j] > (kBig - magnitude(x_[j])) * room) {
        // The product could overflow: where the pivot is large, its division comes first.
        R by = room / 2;
        if (const R size = magnitude(pivot); size > 1) {
          by = std::min(R(1), by * size);
          factor /= pivot;
        }
        if (by < 1) shrink(by);
      }
      const T above = product(j, factor);
      if (factor == T(a_.factor)) {
        x_[j] -= above;
        divide(j, pivot, 1);
      } else {
        x_[j] = x_[j] / pivot - above;
      }
      largest_ = std::max(largest_, magnitude(x_[j]));
    }
    return scale_ / a_.factor;
  }

 private:
  static constexpr R kPrecision = std::numeric_limits<R>::epsilon();
  static constexpr R kSmall = std::numeric_limits<R>::min() / kPrecision, kBig = 1 / kSmall;

  T diagonal(int64_t j) const {
    const T shifted = a_.a[j * (a_.lda + 1)] - shift_;
    return magnitude(shifted) < least_ ? T(least_) : shifted;
  }

  // Of the column above the diagonal, conjugated, with the solution so far.
  T product(int64_t j, T factor) const {
    T sum{};
    const T* const column = a_.a + j * a_.lda;
    if (j > 0 && factor == T(1)) {
      Kernels<T>::gemv('C', j, 1, 1, column, a_.lda, x_, 1, 0, &sum, 1);
      return sum;
    }
    for (int64_t i = 0; i < j; ++i) {
      sum += times(times(std::conj(column[i]), factor), x_[i]);
    }
    return sum;
  }

  void shrink(R by) {
    for (int64_t i = 0; i < m_; ++i) x_[i] *= by;
    scale_ *= by;
    largest_ *= by;
  }

  // Where the pivot is zero or NaN, x becomes a solution for a right-hand side of zero.
  void divide(int64_t j, T pivot, R column) {
    const R size = magnitude(pivot), numerator = magnitude(x_[j]);
    if (!(size > 0)) {
      std::fill_n(x_, m_, T{});
      x_[j] = 1;
      scale_ = largest_ = 0;
      return;
    }
    if (numerator > size * kBig) {
      if (size <= kSmall) {
        shrink(size * kBig / numerator / std::max(column, R(1)));
      } else if (size < 1) {
        shrink(1 / numerator);
      }
    }
    x_[j] /= pivot;
  }

  ShiftedTriangle<T> a_;
  T shift_;
  R least_;
  T* x_;
  int64_t m_;
  R scale_ = 1, largest_ = 0;  // the largest element that is still to come, or that has been
};

template <class T>
void latrsm(bool plain, int64_t n, int64_t nrhs, const ShiftedTriangle<T>& a, T* x, int64_t ldx,
            Real<T>* scale, const T* w) {
  const double work = double(std::max<int64_t>(n, 0)) * double(std::min(n, nrhs)) * double(n) / 2;
  // The largest systems come first.
  run_parts(nrhs, threads_for({.bytes = work * sizeof(T)}), [&](int64_t part) {
    const int64_t k = plain ? nrhs - 1 - part : part, m = std::max<int64_t>(n - part, 0);
    if (plain) {
      scale[k] = GuardedSolve<T>(a, w[k], x + k * ldx, m).plain();
    } else {
      const int64_t corner = std::min(k, std::max<int64_t>(n, 0));
      scale[k] = GuardedSolve<T>(a.at(corner), w[k], x + k * ldx + corner, m).conjugated();
    }
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T, R)                                                                        \
  void dod_lapack_##p##latrsm_uxny(const char* trans, const int64_t* n, const int64_t* nrhs,   \
                                   const T* a, const int64_t* lda, T* x, const int64_t* ldx,   \
                                   R* scale, const R* cnorm, const T* w, const R* smin,        \
                                   const R* tscal) {                                           \
    if (*n == 0 || *nrhs <= 0) return;                                                         \
    dod::latrsm<T>(dod::is_letter(*trans, 'N'), *n, *nrhs, {a, *lda, cnorm, *smin, *tscal}, x, \
                   *ldx, scale, w);                                                            \
  }
DOD_FOR_EACH_COMPLEX_AND_REAL(EXPORT)
