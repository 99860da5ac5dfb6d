/*
 * Factors small matrices as P L U, a register's worth of them at a time. factor_each walks a range
 * of problems and hands each group to one SideBySide, which it uses again for the next. There,
 * factor copies the group into parts_, eliminates column by column and copies the factors back
 * over the caller's matrices. Row exchanges and divisions by awkward pivots go lane by lane. Rows
 * times columns must stay within kMostElements, the room that parts_ has.
 */
#include "core/lapack/small_lu.hpp"

#include <algorithm>
#include <utility>

#include "core/lapack/pivot.hpp"
#include "core/service/simd.hpp"

namespace dod::core {
namespace {

// The real (0) or the imaginary part (1) of each complex number, twice.
template <int kPart, class R, int kBytes, int... i>
DOD_INLINED inline Lanes<R, kBytes> parts(const Lanes<R, kBytes>& x,
                                          std::integer_sequence<int, i...>) {
  // Clearing the lowest bit of i finds the real part: for i = 0, 1, 2, 3 part 1 takes lanes 1, 1,
  // 3, 3.
  return {__builtin_shufflevector(x.lanes, x.lanes, ((i & ~1) + kPart)...)};
}

// Matrices side by side: a register has the same element of each.
template <class T, class Int, int kBytes>
class SideBySide {
 public:
  static constexpr int kLanes = kBytes / sizeof(T);

  explicit SideBySide(const SmallFactors<T, Int>& all)
      : all_(all), m_(all.shape.rows), n_(all.shape.columns) {}

  // The matrices from `first` on. Lanes that are left over repeat the last one.
  DOD_INLINED void factor(int64_t first, int64_t last) {
    for (int lane = 0; lane < kLanes; ++lane) {
      // With 4 lanes, first = 8 and last = 9 the lanes get problems 8, 9, 9, 9. The copies go
      // through the same arithmetic, so it doesn't matter which is written back last.
      problem_[lane] = std::min(first + lane, last);
      info_[lane] = 0;
    }
    move<true>();
    for (int64_t k = 0; k < std::min(m_, n_); ++k) {
      if (all_.pivots) bring_up_pivots(k);
      divide_by_pivots(k);
      for (int64_t j = k + 1; j < n_; ++j) subtract_multiple(k, j);
    }
    move<false>();
    for (int lane = 0; lane < kLanes; ++lane) all_.info[problem_[lane]] = info_[lane];
  }

 private:
  using R = Real<T>;
  using Vector = Lanes<R, kBytes>;
  static constexpr int64_t kMostElements = SmallFactors<T, Int>::kMostElements;

  DOD_INLINED R* at(int64_t i, int64_t j) { return parts_ + (i + j * m_) * Vector::kCount; }
  DOD_INLINED T& element(int64_t i, int64_t j, int lane) {
    return reinterpret_cast<T*>(at(i, j))[lane];
  }
  DOD_INLINED static Vector loaded(const R* from) {
    Vector x;
    x.template load<Vector::kCount>(from);
    return x;
  }

  // From the caller's matrices or back. Squares are turned in registers, of which the last one can
  // overlap the one before it.
  template <bool kIn>
  DOD_INLINED void move() {
    T* column[kLanes];
    for (int lane = 0; lane < kLanes; ++lane) column[lane] = all_.a[problem_[lane]];
    for (int64_t j = 0; j < n_; ++j) {
      if (m_ < kLanes) {
        for (int lane = 0; lane < kLanes; ++lane) {
          for (int64_t i = 0; i < m_; ++i) {
            kIn ? element(i, j, lane) = column[lane][i] : column[lane][i] = element(i, j, lane);
          }
        }
      } else {
        for (int64_t start = 0; start < m_; start += kLanes) {
          // With 10 rows and 4 lanes the squares start at rows 0, 4 and 6; rows 6 and 7 are moved
          // twice, with the same values.
          move_square<kIn>(std::min(start, m_ - kLanes), j, column);
        }
      }
      for (T*& each : column) each += all_.shape.ld;
    }
  }
  template <bool kIn>
  DOD_INLINED void move_square(int64_t i, int64_t j, T* const (&column)[kLanes]) {
    // On the way in, square[l] begins as kLanes rows of matrix l and ends as row i + l of all
    // lanes; on the way out it is the reverse.
    Vector square[kLanes];
#pragma unroll
    for (int l = 0; l < kLanes; ++l) {
      square[l] = loaded(kIn ? reinterpret_cast<R*>(column[l] + i) : at(i + l, j));
    }
    transpose<kParts<T>>(square);
#pragma unroll
    for (int l = 0; l < kLanes; ++l) {
      square[l].template store<Vector::kCount>(kIn ? at(i + l, j)
                                                   : reinterpret_cast<R*>(column[l] + i));
    }
  }

  // Exchanges row k of each matrix with that of the largest element below. A NaN is passed over,
  // but wins where it comes first.
  DOD_INLINED void bring_up_pivots(int64_t k) {
    Vector largest = magnitudes(k, k), row;
    // Row numbers are kept as R, so that the mask of the comparison can select them too. They stay
    // below 600, which a float holds exactly.
    row.lanes = R(k);
    for (int64_t i = k + 1; i < m_; ++i) {
      const Vector next = magnitudes(i, k);
      // Strictly greater, so that the first of equals stays: of 3, -5, 5 the second wins.
      const auto wins = next.lanes > largest.lanes;
      largest.lanes = wins ? next.lanes : largest.lanes;
      row.lanes = wins ? typename Vector::Vector(R(i)) : row.lanes;
    }
    for (int lane = 0; lane < kLanes; ++lane) {
      // Both parts of a complex number carry the same row number, so the first is read.
      const int64_t pivot = int64_t(row.lanes[lane * kParts<T>]);
      (*all_.pivots)[problem_[lane]][k] = Int(pivot + 1);
      if (pivot == k) continue;
      // Columns before k take part as well: the multipliers of L move with their rows.
      for (int64_t j = 0; j < n_; ++j) std::swap(element(k, j, lane), element(pivot, j, lane));
    }
  }
  DOD_INLINED Vector magnitudes(int64_t i, int64_t j) {
    Vector size{__builtin_elementwise_abs(loaded(at(i, j)).lanes)};
    if constexpr (kParts<T> == 2) size.lanes += size.swapped().lanes;
    return size;
  }

  DOD_INLINED void divide_by_pivots(int64_t k) {
    T reciprocals[kLanes];
    for (int lane = 0; lane < kLanes; ++lane) {
      const T pivot = element(k, k, lane);
      // Just the first zero pivot is recorded, counted from 1; elimination goes on after it.
      if (pivot == T{} && info_[lane] == 0) info_[lane] = Int(k + 1);
      const bool multiply = has_reciprocal(pivot);
      // The multiplication below takes in every lane, so one without a usable reciprocal gets the
      // factor 1 and is divided here, element by element.
      reciprocals[lane] = multiply ? T(1) / pivot : T(1);
      if (multiply || pivot == T{}) continue;
      for (int64_t i = k + 1; i < m_; ++i) element(i, k, lane) /= pivot;
    }
    const Vector factor = loaded(reinterpret_cast<R*>(reciprocals));
    for (int64_t i = k + 1; i < m_; ++i) {
      Vector x;
      add_product(x, factor, loaded(at(i, k)));
      x.template store<Vector::kCount>(at(i, k));
    }
  }

  // Column j less column k times the element that they share in row k.
  DOD_INLINED void subtract_multiple(int64_t k, int64_t j) {
    // Negated once here, so that add_product subtracts. Row k already belongs to U and stays.
    const Vector factor{-loaded(at(k, j)).lanes};
    for (int64_t i = k + 1; i < m_; ++i) {
      Vector x = loaded(at(i, j));
      add_product(x, factor, loaded(at(i, k)));
      x.template store<Vector::kCount>(at(i, j));
    }
  }

  DOD_INLINED static void add_product(Vector& x, const Vector& factor, const Vector& y) {
    if constexpr (kParts<T> == 2) {
      constexpr std::make_integer_sequence<int, Vector::kCount> kAll;
      // (a + bi) y is a y + b (i y), and turned() gives i y. For 2 + 3i times 4 + 5i: (8, 10) + 3
      // (-5, 4) = (-7, 22).
      x.lanes += parts<0>(factor, kAll).lanes * y.lanes;
      x.lanes += parts<1>(factor, kAll).lanes * y.turned().lanes;
    } else {
      x.lanes += factor.lanes * y.lanes;
    }
  }

  const SmallFactors<T, Int>& all_;
  const int64_t m_, n_;
  int64_t problem_[kLanes];
  Int info_[kLanes];
  alignas(64) R parts_[kMostElements * Vector::kCount];
};

template <class T, class Int, int kBytes>
DOD_INLINED inline void factor_each(const SmallFactors<T, Int>& all, Range problems) {
  // One object serves all groups, as factor sets problem_, info_ and the elements anew each time.
  SideBySide<T, Int, kBytes> matrices(all);
  for (int64_t i = problems.start; i < problems.end(); i += matrices.kLanes) {
    matrices.factor(i, problems.end() - 1);
  }
}

}  // namespace
}  // namespace dod::core

#define EXPORT(width, Int, p, T)                                                                  \
  void dod_lapack_##width##x##p##getrf_small(const dod::SmallFactors<T, Int>* all, int64_t first, \
                                             int64_t count) {                                     \
    dod::run_on_processor([=](auto bytes) DOD_INLINED {                                           \
      dod::core::factor_each<T, Int, bytes>(*all, {first, count});                                \
    });                                                                                           \
  }
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT)
