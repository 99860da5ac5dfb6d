// The first look at solutions: most are good, which is to be seen without a quotient for each row.
#pragma once

#include <algorithm>

#include "src/roz/quality.hpp"
#include "src/roz/row_sums.hpp"

namespace dod::roz {

// What there is to say of one column.
template <class R>
struct FirstLook {
  R right_side = 0, residual = 0, sum = 0;  // the largest, as Quality has them
  R doubt = 0;  // not zero if a row's error may be large, or something isn't a number

  void take(R b, R r, R s) {
    constexpr R kSurelySmall = Limits<R>::kRowError * (1 - 4 * Limits<R>::kEpsilon);
    right_side = b > right_side ? b : right_side;
    residual = r > residual ? r : residual;
    sum = s > sum ? s : sum;
    // Below the range of numbers an error is none.
    const R excess = r - std::max(kSurelySmall * s, Limits<R>::kVanishing);
    doubt += 0 > excess ? 0 : excess;
  }
  void take(const FirstLook& other) {
    take(other.right_side, other.residual, other.sum);
    doubt += other.doubt;
  }

  bool is_good() const {
    Quality<R> quality;
    quality.right_side = right_side;
    quality.residual = residual;
    quality.sum = sum;
    const bool vanishes = right_side > 0 && right_side < Limits<R>::kLeastSide;
    return doubt == 0 && !vanishes && quality.is_good();
  }
};

// Whether all solutions are good beyond doubt. Others need a closer look.
template <class T, class I>
bool look_good(const LinearSystem<T, I>& system, const Matrix<const T>& b,
               const Matrix<const T>& x) {
  using Look = FirstLook<Real<T>>;
  const RowSums<T, I> sums(system.a);
  const auto looks =
      examine_rows<Look>(system.a.size(), x.columns, system.threads, [&](Range rows, Look* own) {
        const auto take = [&](Look& look, int64_t i, int64_t j, const Sum<T>& sum) DOD_INLINED {
          look.take(size_of(b(i, j)), size_of(sum.value), sum.size);
        };
        sums.template find<Sum>(b, x, rows, own, take);
      });
  return std::all_of(looks.begin(), looks.end(), [](const Look& look) { return look.is_good(); });
}

}  // namespace dod::roz
