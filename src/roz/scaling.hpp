// Factors for the rows and columns of a matrix that bring the largest entry of each near 1. They
// are powers of two, which change no digits.
#pragma once

#include <bit>
#include <cmath>
#include <limits>

#include "core/roz/columns.hpp"
#include "core/service/arithmetic.hpp"

namespace dod::roz {

// Exponents; a triangle's rows have those of its columns. Empty for a matrix that stays as it is.
struct Scaling {
  Array<int32_t> columns, rows;

  const int32_t* of_columns() const { return columns.empty() ? nullptr : columns.data(); }
  const int32_t* of_rows() const { return rows.empty() ? of_columns() : rows.data(); }

  bool is_neutral() const {
    int32_t any = 0;
    for (const int32_t exponent : columns) any |= exponent;
    for (const int32_t exponent : rows) any |= exponent;
    return any == 0;
  }
};

// The size of a value, at most 1.4 times as large for a complex one.
template <class T>
Real<T> size_of(T value) {
  return std::abs(std::real(value)) + std::abs(std::imag(value));
}

// Keeps what isn't a number.
template <class R>
void take_larger(R& largest, R size) {
  if (size <= largest) return;
  if (!std::isnan(largest)) largest = size;
}

// value * 2^exponent.
inline float times_power(float value, int exponent) {
  if (std::abs(exponent) > 126) return std::ldexp(value, exponent);
  return value * std::bit_cast<float>((exponent + 127) << 23);
}
inline double times_power(double value, int exponent) {
  if (std::abs(exponent) > 1022) return std::ldexp(value, exponent);
  return value * std::bit_cast<double>(int64_t(exponent + 1023) << 52);
}
template <class R>
std::complex<R> times_power(std::complex<R> value, int exponent) {
  return {times_power(value.real(), exponent), times_power(value.imag(), exponent)};
}

// Factors of 1 for all rows and columns.
template <class I>
Scaling neutral_scaling(const Pattern<I>& pattern) {
  return {Array<int32_t>(pattern.n, 0), Array<int32_t>(pattern.triangle ? 0 : pattern.n, 0)};
}

// Factors that don't depend on the units of a matrix's rows and columns: they bring all entries as
// near to 1 as they can. Those of a matrix whose rows and columns are alike are all 1. Rows and
// columns that are marked in `kept` keep their units, and don't count beside others. Compiled, like
// what follows, in scaling.cpp for every element and integer type.
template <class T, class I>
Scaling find_units(const Pattern<I>& a, const Columns<I>& columns, const T* values, int threads,
                   const char* kept = nullptr);

// Changes a scaling no more than it takes to bring the largest entry of each row and column near 1,
// but for those marked in `kept`.
template <class T, class I>
void balance(const Pattern<I>& a, const Columns<I>& columns, const T* values, int threads,
             Scaling& scaling, const char* kept = nullptr);

// How large the diagonal of a scaled matrix is.
struct DiagonalSizes {
  bool lacks;  // an element is much smaller than the largest of its row and column
  // All are as large as the others in their row together, or all as those in their column. Then
  // they are good pivots in any order.
  bool outweighs;
};
template <class T, class I>
DiagonalSizes look_at_diagonal(const Pattern<I>& a, const Columns<I>& columns, const T* values,
                               const Scaling& scaling, int threads, const char* kept = nullptr);

// Improves a scaling until the largest entry of each row and column is near 1. What earlier values
// have left is taken where it still fits.
template <class T, class I>
void improve(const Pattern<I>& a, const Columns<I>& columns, const T* values, int threads,
             Scaling& scaling, const char* kept = nullptr, Scaling last = {});

// Does that with a scaling, if there is one, and stores the scaled values. Returns the largest of
// them, which is infinite or NaN if one is. What needs no factors loses its scaling.
template <class T, class I>
Real<T> scale(const Pattern<I>& a, const Columns<I>& columns, const T* values, int threads,
              Scaling& scaling, Scaling last, T* scaled, const char* kept = nullptr);

}  // namespace dod::roz
