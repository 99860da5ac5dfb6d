// How good a solution is, and how far a factor's pivots let it be trusted. Whoever solves with a
// factor judges by these limits.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/roz/panel_factor.hpp"
#include "src/roz/scaling.hpp"

namespace dod::roz {

template <class R>
struct Limits {
  static constexpr R kEpsilon = std::numeric_limits<R>::epsilon();

  // What elimination leaves of a row, relative to the sizes that the row is summed up from: some
  // epsilon, and a few hundred of them where values have grown as far as good pivots let them.
  static constexpr R kRowError = 1000 * kEpsilon;
  // What a solution may leave of the whole right-hand side. Rows with small sums can need more than
  // the above, but what explains less than three digits is no solution.
  static constexpr R kResidual = R(1) / 1000;
  // What the rounding errors of the matrix's own values can do to a row, of which it has some
  // dozens. A right-hand side that is smaller beside the sums could be made of these errors alone,
  // and no correction brings a row further down.
  static constexpr R kNoise = 30 * kEpsilon;
  // What is lost below the range of numbers, for each value of a row. It is no error, and neither
  // is it where the processor takes subnormal numbers for zero.
  static constexpr R kVanishing = 10 * std::numeric_limits<R>::min();
  // A right-hand side that isn't larger has too few digits above that.
  static constexpr R kLeastSide = std::numeric_limits<R>::min() / kEpsilon;
  // What rounding errors can do to the energy x^H A x of a symmetric matrix, relative to the sizes
  // that it is summed up from: half an epsilon where each value was rounded once. Where values are
  // sums themselves, their errors have both signs.
  static constexpr R kNoEnergy = kEpsilon;
  // Smaller pivots may be nothing but rounding errors, beside a matrix whose largest value is
  // given. They are replaced by one of this size, which isn't zero for a matrix of zeros either.
  static R least_pivot(R largest) {
    return std::max(100 * kEpsilon * largest, std::numeric_limits<R>::min());
  }
  // Rounding errors leave some epsilon where a singular matrix has a pivot of zero, or no solution.
  // They grow on their way, for which this leaves them a quarter of the digits.
  static R nearly_zero() { return std::pow(kEpsilon, R(0.75)); }
  // What is larger stands out from rounding errors also where these have grown by as much. Growth
  // by one over this leaves hardly a digit.
  static R half_the_digits() { return std::sqrt(kEpsilon); }
  // What the rounding errors of a right-hand side can leave where a singular matrix has solutions
  // for others only. Who computes one often takes larger numbers from each other.
  static R agreement() { return std::pow(kEpsilon, R(2) / 3); }
  // A solution in two numbers explains its right-hand side to epsilon squared. A singular matrix
  // never gets beyond epsilon.
  static R beyond_rounding() { return std::pow(kEpsilon, R(4) / 3); }

  // In good factors values grow 300 times at most. Of an interior-point method's last steps, whose
  // condition is 1e10, growth by less than 5e4 has spoiled one in twenty.
  static constexpr R kGrowth = 500;
  // Where pivots vanish, others are nearly rounding errors. Larger substitutes, such as this, are
  // errors of a kind that refinement takes away.
  static R substitute_pivot(R largest) { return half_the_digits() * largest; }
  // Where a row can wait for better pivots, it does for those that may be rounding errors of values
  // that have grown.
  static double least_sure_pivot(double largest) {
    return std::pow(double(kEpsilon), 0.375) * largest;
  }
};

// ---- Factors

// How far the solutions of a factor can be trusted, as its pivots tell.
enum class Trust {
  kFull,   // the matrix is positive definite, and far from a singular one
  kUsual,  // each pivot was the best of a few rows: who solves looks at what came out
  kNone    // a singular matrix leaves such pivots, too
};

// Sees the pivots of a factored block L L^H beside the diagonal that the matrix has there.
template <class T>
void compare_pivots(const Matrix<T>& l, const T* diagonal, Pivots& pivots) {
  for (int64_t j = 0; j < l.columns; ++j) {
    pivots.see(std::norm(l(j, j)) / std::real(diagonal[j]));
  }
}

// Counts those of a block L D L^H that a positive definite matrix has, far from a singular one.
template <class T, class I>
void count_sure_pivots(const Matrix<T>& l, const I* ipiv, const T* diagonal, Pivots& pivots) {
  if (!moves_nothing(ipiv, l.columns)) return;
  for (int64_t j = 0; j < l.columns; ++j) {
    const Real<T> own = std::real(diagonal[j]);
    pivots.sure += own > 0 && std::real(l(j, j)) >= Limits<Real<T>>::half_the_digits() * own;
  }
}

// `largest` is the largest value of the matrix that was factorized. The pivots of a positive
// definite one have been compared with its diagonal.
template <class R>
Trust trust_in(const Pivots& pivots, Kind kind, R largest) {
  const bool definite = kind.factorization == Factorization::kCholesky;
  const double least = double(Limits<R>::nearly_zero()) * (definite ? 1 : double(largest));
  if (pivots.replaced > 0 || pivots.smallest < least) return Trust::kNone;
  const bool sure = definite ? pivots.smallest >= Limits<R>::half_the_digits()
                             : pivots.sure > 0 && pivots.sure == pivots.positive + pivots.negative;
  return sure ? Trust::kFull : Trust::kUsual;
}

// ---- Solutions

// What there is to say of one column.
template <class R>
struct Quality {
  // The largest elements of b, of the residual r, and of s = |b| + |A||x|; and the largest |r| of a
  // row over its s, which doesn't depend on the units of rows and columns.
  R right_side = 0, residual = 0, sum = 0, error = 0;

  Quality() = default;
  // Of one row.
  Quality(R right_side, R residual, R sum)
      : right_side(right_side),
        residual(residual),
        sum(sum),
        error(residual == 0 ? 0 : residual / sum) {}

  void take(const Quality& other) {
    take_larger(right_side, other.right_side);
    take_larger(residual, other.residual);
    take_larger(sum, other.sum);
    take_larger(error, other.error);
  }

  bool has_small_errors() const { return error <= Limits<R>::kRowError; }
  // The residual itself is known to epsilon squared of the sums.
  bool explains_right_side() const {
    const R unknown = Limits<R>::kEpsilon * Limits<R>::kNoise * sum;
    return residual + unknown <= Limits<R>::kResidual * right_side;
  }
  // Right for all that the sums say, and not so large that a singular matrix could have such a
  // solution, too.
  bool is_good() const {
    return has_small_errors() && explains_right_side() &&
           Limits<R>::half_the_digits() * sum <= right_side;
  }
  // So large that rounding errors in the matrix alone could have made it.
  bool is_meaningless() const {
    return !(Limits<R>::kNoise * sum <= right_side || explains_right_side());
  }
};

}  // namespace dod::roz
