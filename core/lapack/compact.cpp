/*
 * Factors or inverts many small matrices at once, with one matrix in each lane of a register. The
 * exported function has the register's width chosen, and run makes one Factorization for each
 * registerful of lanes, which works in place on the compact array. Lanes share their control flow,
 * so a special case in one matrix is handled by a mask and the others go on undisturbed. Failures
 * are collected by lane during a step and reported after it, where the lowest matrix number wins.
 */
#include "core/lapack/compact.hpp"

#include <algorithm>
#include <cmath>

#include "core/blas/compact_lanes.hpp"

namespace dod::core {
namespace {

// The first column in which each lane failed, counted from 1.
template <class R, int kBytes>
class Failures {
  using Vector = typename Lanes<R, kBytes>::Vector;
  using Columns = decltype(Vector{} == Vector{});

 public:
  DOD_INLINED void note(const Columns& failed, int64_t column) {
    // A mask is all ones or all zeros, so the AND leaves column + 1 or 0. A lane that fails in
    // column 2 holds 3, and a later failure in column 4 leaves that 3 alone.
    first_ = first_ == 0 ? failed & Columns(column + 1) : first_;
  }

  // matrix is that of the first lane.
  DOD_INLINED void report(int64_t matrix, int64_t count, CompactFailure& failure) const {
    if (!__builtin_reduce_or(first_)) return;
    for (int lane = 0; lane < Lanes<R, kBytes>::kCount; ++lane) {
      // Lanes at or past count belong to no matrix: with count 10 and a register that starts at
      // matrix 8, lanes 2 and up are passed over. A failure already known for a lower matrix
      // stays.
      if (!first_[lane] || matrix + lane >= std::min(count, failure.matrix)) continue;
      failure = {matrix + lane, int64_t(first_[lane])};
    }
  }

 private:
  // Zero stands for no failure, which is why columns count from 1.
  Columns first_ = {};
};

template <class R, int kBytes>
DOD_INLINED inline Lanes<R, kBytes> square_root(Lanes<R, kBytes> x) {
  for (int lane = 0; lane < x.kCount; ++lane) x.lanes[lane] = std::sqrt(x.lanes[lane]);
  return x;
}

template <class T, int kBytes>
class Factorization {
  using R = Real<T>;
  using Matrix = LaneMatrix<T, kBytes>;
  using Number = Numbers<T, kBytes>;
  using Vector = typename Number::Vector;
  using Pivot = Divisor<T, kBytes>;
  static constexpr int kBlock = kWide<T, kBytes>;
  static constexpr auto kUnscaled = [](Number&) DOD_INLINED {};

 public:
  DOD_INLINED explicit Factorization(const Matrix& a) : a_(a) {}
  const Failures<R, kBytes>& failures() const { return failures_; }

  // A block of columns after the other; each reads what is left of it and above.
  DOD_INLINED void factor_lu() {
    each_run<kBlock>(0, std::min(a_.rows, a_.columns), [&](auto order, int64_t k) DOD_INLINED {
      Tile<T, kBytes, order, order> corner;
      corner.load(a_.from(k, k));
      // Nothing right of or below a finished block has been updated yet, so the corner now takes
      // off the products of all k columns before it.
      corner.template add_product<-1>(a_.from(k, 0), a_.from(0, k), k);
      Pivot pivots[order];
#pragma unroll
      for (int p = 0; p < order; ++p) {
        auto& numbers = corner.numbers;
        Number pivot = numbers[p][p];
        const auto is_zero = pivot.size().lanes == 0;
        // The mask is taken before the pivot is replaced by 1. The replacement goes to a copy, so
        // the zero itself stays on the stored diagonal.
        failures_.note(is_zero, k + p);
        // Like a single matrix, one with a zero pivot keeps its column.
        choose(is_zero, Number{Vector(1)}, pivot);
        pivots[p] = Pivot(pivot);
#pragma unroll
        for (int i = p + 1; i < order; ++i) {
          if constexpr (kParts<T> == 1) {  // each step waits for these
            numbers[i][p].part[0] /= pivot.part[0];
          } else {
            numbers[i][p] = numbers[i][p] / pivots[p];
          }
#pragma unroll
          for (int j = p + 1; j < order; ++j) {
            numbers[i][j].template add_product<-1>(numbers[i][p], numbers[p][j]);
          }
        }
      }
      corner.store(a_.from(k, k));
      // The corner must be stored by now, as the solves take their triangle from a_. L has ones on
      // its diagonal, so the rows of U need no pivots.
      solve_beside<order>(a_, k, nullptr, a_);
      // Seen transposed, the columns of L below the corner are rows to the right of it, and U is a
      // lower triangle. The same solve serves, but now it has to divide by the pivots.
      solve_beside<order>(a_.transposed(), k, pivots, a_.transposed());
    });
  }

  DOD_INLINED void factor_cholesky() {
    each_run<kBlock>(0, a_.rows, [&](auto order, int64_t k) DOD_INLINED {
      Tile<T, kBytes, order, order> corner;
      corner.load(a_.from(k, k));
      corner.template add_product<-1>(a_.from(k, 0), a_.from(k, 0).transposed().conjugated(), k);
      Pivot roots[order];
#pragma unroll
      for (int p = 0; p < order; ++p) {
        auto& numbers = corner.numbers;
        const Vector pivot = numbers[p][p].part[0];
        // The negated comparison also catches a NaN, which pivot <= 0 would let through. The lane
        // still runs to its end, with whatever its root gives.
        failures_.note(~(pivot > 0), k + p);
        const Vector root = square_root<R, kBytes>({pivot}).lanes;
        numbers[p][p] = {root};
        roots[p] = Pivot({root});
#pragma unroll
        for (int i = p + 1; i < order; ++i) {
          numbers[i][p] = numbers[i][p].scaled(1 / root);
#pragma unroll
          // Stops at the diagonal, since the elements above it are neither needed nor stored.
          for (int j = p + 1; j <= i; ++j) {
            numbers[i][j].template add_product<-1>(numbers[i][p], numbers[j][p].conjugated());
          }
        }
      }
      // The other triangle is the caller's.
      corner.each([&](int i, int j, const Number& x) DOD_INLINED {
        if (i >= j) a_.set(k + i, k + j, x);
      });
      // Below the corner, X L^H = B is the same as conj(L) X^T = B^T. Hence the conjugated
      // triangle and the transposed view, in which the columns below become rows.
      solve_beside<order>(a_.conjugated(), k, roots, a_.transposed());
    });
  }

  // Inverts both factors and multiplies them, all in place.
  DOD_INLINED void invert() {
    const int64_t n = a_.rows;
    // The inverse of A is that of U times that of L. Each takes the place of its factor, with the
    // ones of L's inverse left implied; only U's diagonal can fail.
    invert_upper<Diagonal::kStored>(a_);
    invert_upper<Diagonal::kUnit>(a_.transposed());
    for (int64_t p = 0; p < n; ++p) {
      // What a step has changed, no later one reads.
      for (int64_t k = p + 1; k < n; ++k) {
        // Row p of the product from the diagonal on. The term with j = k has a factor 1 and is
        // already in place, so j stops before k.
        const Number factor = a_(p, k);
        for (int64_t j = p; j < k; ++j) add_product(factor, a_(k, j), p, j);
      }
      // Column p below the diagonal. k has to rise: a_(k, p) is read as an element of L's inverse
      // and is then overwritten with the first term of its sum, to which larger k add.
      for (int64_t k = p + 1; k < n; ++k) {
        const Number factor = a_(k, p);
        for (int64_t i = p + 1; i < k; ++i) add_product(factor, a_(i, k), i, p);
        a_.set(k, p, factor * a_(k, k));
      }
    }
  }

  DOD_INLINED void reflect(const Matrix& tau) {
    for (int64_t k = 0; k < tau.rows; ++k) {
      const Matrix column = a_.from(k, k);
      const Number factor = make_reflector(column);
      tau.set(k, 0, factor);
      // The columns to the right get H^H, which has the conjugate of tau. Column 0 is left out,
      // because it now holds beta and v.
      each_run<kTall>(1, column.columns, [&](auto count, int64_t j) DOD_INLINED {
        apply_reflector<count>(column, factor.conjugated(), column.from(0, j));
      });
    }
  }

 private:
  // x = y where the mask is set.
  template <class Mask>
  DOD_INLINED static void choose(const Mask& mask, const Number& y, Number& x) {
    for (int i = 0; i < kParts<T>; ++i) x.part[i] = mask ? y.part[i] : x.part[i];
  }

  // Solves rows k to k + kOrder for all columns right of the triangle's corner there.
  template <int kOrder>
  DOD_INLINED static void solve_beside(const Matrix& triangle, int64_t k, const Pivot* pivots,
                                       const Matrix& x) {
    each_run<kTall>(k + kOrder, x.columns, [&](auto vectors, int64_t j) DOD_INLINED {
      solve_tile<kOrder, vectors>(triangle, k, pivots, x.from(0, j), kUnscaled);
    });
  }

  DOD_INLINED void add_product(const Number& a, const Number& b, int64_t i, int64_t j) const {
    Number x = a_(i, j);
    x.add_product(a, b);
    a_.set(i, j, x);
  }

  // Column j of the inverse is minus the inverse left of it times column j, over the diagonal.
  template <Diagonal kDiagonal>
  DOD_INLINED void invert_upper(const Matrix& u) {
    for (int64_t j = 0; j < u.columns; ++j) {
      // Minus the inverse of the diagonal element, or -1 for a unit diagonal. For U with rows (2,
      // 4) and (0, 8), column 1 has -1/8, the factor is 4 * -1/8 = -0.5, and times the inverted
      // 1/2 the element becomes -0.25.
      Number minus_last{Vector(-1)};
      if constexpr (kDiagonal == Diagonal::kStored) {
        const Number pivot = u(j, j);
        failures_.note(pivot.size().lanes == 0, j);
        u.set(j, j, pivot.reciprocal());
        minus_last = u(j, j).scaled(Vector(-1));
      }
      // With k rising, u(k, j) is still the original element when it is read, as earlier steps
      // changed only the rows above it.
      for (int64_t k = 0; k < j; ++k) {
        const Number factor = u(k, j) * minus_last;
        for (int64_t i = 0; i < k; ++i) {
          Number x = u(i, j);
          x.add_product(factor, u(i, k));
          u.set(i, j, x);
        }
        u.set(k, j, kDiagonal == Diagonal::kStored ? factor * u(k, k) : factor);
      }
    }
  }

  // Makes H = 1 - tau v v^H with H^H x = (beta, 0, ...), and returns tau. v replaces x but for its
  // first element, which is 1; there beta is stored.
  DOD_INLINED static Number make_reflector(const Matrix& x) {
    Vector below = {};
    for (int64_t i = 1; i < x.rows; ++i) {
      below = __builtin_elementwise_max(below, x(i, 0).size().lanes);
    }
    const Number corner = x(0, 0);
    // Everything is divided by one power of two, so that the squares below stay in range; beta is
    // scaled back at the end.
    const Vector scale = power_of_two(__builtin_elementwise_max(below, corner.size().lanes)).lanes;
    const Vector inverse = 1 / scale;
    const Number first = corner.scaled(inverse);
    Vector squares = first.square().lanes;
    for (int64_t i = 1; i < x.rows; ++i) squares += x(i, 0).scaled(inverse).square().lanes;

    const Vector norm = square_root<R, kBytes>({squares}).lanes;
    // beta gets the sign opposite to the first element, so first - beta adds magnitudes and
    // nothing cancels. For x = (3, 4) the scale is 4, first 0.75, the norm 1.25 and beta -1.25;
    // tau is 2 / 1.25 = 1.6, the stored beta -5 and v = (1, 0.5).
    const Vector beta = first.part[0] > 0 ? -norm : norm;
    Number tau{(beta - first.part[0]) / beta}, divisor{first.part[0] - beta};
    // There is nothing to reflect; a NaN isn't seen among the magnitudes.
    auto is_plain = (below == 0) & (squares == squares);
    // beta is real, so a first element with an imaginary part needs a reflector even when all
    // below it is zero.
    if constexpr (kParts<T> == 2) {
      tau.part[1] = -first.part[1] / beta;
      divisor.part[1] = first.part[1];
      is_plain &= first.part[1] == 0;
    }
    Number factor = divisor.reciprocal(), result{beta * scale};
    // With tau and factor zero H is the identity, and the corner keeps its value. This also
    // replaces the NaN that 0 / 0 gives for a column of zeros.
    choose(is_plain, Number{}, tau);
    choose(is_plain, Number{}, factor);
    choose(is_plain, corner, result);
    x.set(0, 0, result);
    for (int64_t i = 1; i < x.rows; ++i) x.set(i, 0, x(i, 0).scaled(inverse) * factor);
    return tau;
  }

  // The one below each size: squares of what it divides neither overflow nor vanish, and the
  // division is exact.
  DOD_INLINED static Lanes<R, kBytes> power_of_two(const Vector& sizes) {
    using Bits = decltype(sizes == sizes);
    // The bits of infinity are just those of the exponent. Masking with them clears sign and
    // fraction, so 6.5 becomes 4; the smallest normal number takes over for zero, whose inverse
    // would be infinite.
    constexpr R kInfinity = std::numeric_limits<R>::infinity();
    const Bits exponents = Bits(sizes) & Bits(Vector(kInfinity));
    return {__builtin_elementwise_max(Vector(exponents), Vector(std::numeric_limits<R>::min()))};
  }

  template <int kCount>
  DOD_INLINED static void apply_reflector(const Matrix& v, const Number& factor, const Matrix& c) {
    Number sum[kCount];
#pragma unroll
    // The sums are v^H c. They start with row 0 itself because v's first element is an implied 1,
    // and beta is stored in its place.
    for (int j = 0; j < kCount; ++j) sum[j] = c(0, j);
    for (int64_t i = 1; i < c.rows; ++i) {
      const Number x = v(i, 0).conjugated();
#pragma unroll
      for (int j = 0; j < kCount; ++j) sum[j].add_product(x, c(i, j));
    }
#pragma unroll
    for (int j = 0; j < kCount; ++j) {
      // With v = (1, 0.5), factor 1.6 and c = (1, 2), the sum 2 becomes 3.2; row 0 is then 1 - 3.2
      // = -2.2, and the loop below makes row 1 2 - 0.5 * 3.2 = 0.4.
      sum[j] = sum[j] * factor;
      Number x = c(0, j);
      for (int part = 0; part < kParts<T>; ++part) x.part[part] -= sum[j].part[part];
      c.set(0, j, x);
    }
    for (int64_t i = 1; i < c.rows; ++i) {
      const Number x = v(i, 0);
#pragma unroll
      for (int j = 0; j < kCount; ++j) {
        Number y = c(i, j);
        y.template add_product<-1>(x, sum[j]);
        c.set(i, j, y);
      }
    }
  }

  const Matrix a_;
  Failures<R, kBytes> failures_;
};

template <int kBytes, class T>
DOD_INLINED inline void run(const CompactFactors<T>& all, Range blocks, CompactFailure& failure) {
  using Matrix = LaneMatrix<T, kBytes>;
  const int64_t lanes = all.a.lanes, steps = std::min(all.a.rows, all.a.columns);
  // Shares the lanes of a, so that a block and lane name the same matrices in both. Only the
  // reflectors use it.
  const Compact<T> tau(lanes, all.tau, steps, 1, steps);
  each_register<T, kBytes>(lanes, blocks, [&](int64_t block, int64_t lane) DOD_INLINED {
    Factorization<T, kBytes> factorization{Matrix(all.a, block, lane)};
    switch (all.step) {
      case CompactStep::kLu:
        factorization.factor_lu();
        break;
      case CompactStep::kInverse:
        factorization.invert();
        break;
      case CompactStep::kCholesky:
        factorization.factor_cholesky();
        break;
      case CompactStep::kReflectors:
        factorization.reflect(Matrix(tau, block, lane));
        break;
    }
    // The number of the register's first matrix: block 3 of 8 lanes, from lane 4 on, starts at 28.
    factorization.failures().report(block * lanes + lane, all.count, failure);
  });
}

}  // namespace
}  // namespace dod::core

// first and count are blocks, not matrices. The failure is replaced only by one of a lower matrix,
// so the caller must set it up beforehand, as factor_blocks does with the largest number.
#define EXPORT(p, T)                                                                     \
  void dod_lapack_x##p##factor_compact(const dod::CompactFactors<T>* all, int64_t first, \
                                       int64_t count, dod::CompactFailure* failure) {    \
    dod::core::run_on_lanes<T>(all->a.lanes, [=](auto bytes) DOD_INLINED {               \
      dod::core::run<bytes>(*all, {first, count}, *failure);                             \
    });                                                                                  \
  }
DOD_FOR_EACH_TYPE(EXPORT)
