// Large entries for the diagonal of a matrix, and a scaling that makes them the largest ones.
#pragma once

#include "core/roz/matching.hpp"
#include "src/roz/scaling.hpp"

namespace dod::roz {

template <class I>
struct Matching {
  Array<I> mate;      // of a triangle: the row with which each one is eliminated, or itself
  Array<I> moved_to;  // of a whole matrix: the column on whose diagonal each row comes
  // With which a factorization begins.
  Scaling scaling;
  // Whether the diagonal, as it was, has good pivots in any order of elimination.
  bool any_order = false;
};

// Does nothing to a singular matrix, nor without being told to where the diagonal is good: the
// rows of large entries make the factor of such a matrix larger, and no better. Rows and columns
// that are marked in `kept` stay as they are, and the others are matched without them.
template <class T, class I>
Matching<I> match(const Pattern<I>& pattern, const Columns<I>& columns, const T* values,
                  bool always, int threads, const char* kept = nullptr) {
  Matching<I> matching{{}, {}, find_units(pattern, columns, values, threads, kept)};
  Scaling& scaling = matching.scaling;
  if (!always) {
    constexpr int64_t kFewRows = 1000;  // in which errors have little room to grow
    const DiagonalSizes diagonal =
        look_at_diagonal(pattern, columns, values, scaling, threads, kept);
    const bool is_simple = pattern.n <= kFewRows && !kept && scaling.is_neutral();
    matching.any_order = !diagonal.lacks && (diagonal.outweighs || is_simple);
    if (!diagonal.lacks) return matching;
  }
  const Costs<I> costs = costs_of(pattern, values, scaling.of_columns(), scaling.of_rows(), kept);
  Matcher<I> matcher(costs);
  if (!matcher.run()) return matching;
  const auto take = [](int32_t& exponent, double more) {
    constexpr double kMost = std::numeric_limits<Real<T>>::max_exponent - 2;
    exponent = int32_t(std::lround(std::clamp(exponent + more, -kMost, kMost)));
  };
  for (int64_t i = 0; i < pattern.n; ++i) {
    if (pattern.triangle) {
      take(scaling.columns[i], (matcher.row_scale(i) + matcher.column_scale(i)) / 2);
    } else {
      take(scaling.columns[i], matcher.column_scale(i));
      take(scaling.rows[i], matcher.row_scale(i));
    }
  }
  if (pattern.triangle) {
    matching.mate = pair_rows(costs, matcher);
  } else {
    matching.moved_to = matcher.columns();
  }
  return matching;
}

// Whether some entry has quite another size with another scaling. What differs less costs a few
// digits at most, which corrections bring back.
template <class I>
bool differ(const Pattern<I>& a, const Scaling& scaling, const Scaling& other) {
  constexpr int kMost = 8;
  if (scaling.is_neutral() && other.is_neutral()) return false;
  const auto exponent = [](const Scaling& of, int64_t i, int64_t j) {
    return of.columns.empty() ? 0 : of.of_rows()[i] + of.of_columns()[j];
  };
  for (int64_t i = 0; i < a.n; ++i) {
    for (int64_t k = a.begin(i); k < a.end(i); ++k) {
      const int64_t j = a.column(k);
      if (std::abs(exponent(scaling, i, j) - exponent(other, i, j)) > kMost) return true;
    }
  }
  return false;
}

}  // namespace dod::roz
