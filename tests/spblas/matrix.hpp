// Sparse test matrices as plain triplets, the arrays that hold them, and the matrix that a
// descriptor makes of them.
#pragma once

#include <dod/types.h>
#include <gtest/gtest.h>

#include <array>
#include <cctype>
#include <string>
#include <tuple>
#include <vector>

#include "tests/kit/data.hpp"
#include "tests/kit/guarded.hpp"
#include "tests/kit/types.hpp"

// DOD_SPBLAS_ROUTINE(T, I, csrmv) is dod_spblas_dod_scsrmv, dod_spblas_lp64_dod_scsrmv and so on.
#define DOD_SPBLAS_ROUTINE(T, I, name)                          \
  test::by_index<I>(DOD_ROUTINE(T, dod_spblas_lp64_dod_, name), \
                    DOD_ROUTINE(T, dod_spblas_dod_, name))
// Both forms of a routine: for indices that count from 0, and from 1.
#define DOD_SPBLAS_BY_BASE(T, I, name)                                                \
  test::by_base(test::by_index<I>(DOD_ROUTINE(T, dod_spblas_lp64_dod_cspblas_, name), \
                                  DOD_ROUTINE(T, dod_spblas_dod_cspblas_, name)),     \
                DOD_SPBLAS_ROUTINE(T, I, name))

namespace test {

// What the routines exist for; each tests' own table of routines is a template over T and I.
template <class Element, class Integer>
struct Kind {
  using T = Element;
  using I = Integer;
};
using Kinds =
    testing::Types<Kind<float, int64_t>, Kind<double, int64_t>, Kind<dod_complex_float, int64_t>,
                   Kind<dod_complex_double, int64_t>, Kind<float, int32_t>, Kind<double, int32_t>,
                   Kind<dod_complex_float, int32_t>, Kind<dod_complex_double, int32_t>>;

// The one of the two that takes integers of type I.
template <class I, class Narrow, class Wide>
constexpr auto by_index(Narrow narrow, Wide wide) {
  if constexpr (std::is_same_v<I, int32_t>) {
    return narrow;
  } else {
    return wide;
  }
}

template <class Routine>
constexpr std::array<Routine, 2> by_base(Routine from_0, Routine from_1) {
  return {from_0, from_1};
}

template <class T>
struct Triplet {
  int64_t row, column;
  T value;
};

template <class T>
struct Triplets {
  int64_t rows, columns;
  std::vector<Triplet<T>> entries;
};

// Columns in no order, a row without entries, and one that fills all columns. Real diagonals make
// the same matrix good for a Hermitian descriptor.
template <class T>
Triplets<T> random_triplets(int64_t rows, int64_t columns, uint64_t seed = 1) {
  std::mt19937_64 random(seed);
  Triplets<T> made{rows, columns, {}};
  const auto add = [&](int64_t row, int64_t column) {
    const T value = random_value<T>(random);
    made.entries.push_back({row, column, row == column ? T(std::real(value)) : value});
  };
  for (int64_t row = 0; row < rows; ++row) {
    if (row == rows / 3) continue;
    if (row == rows / 2) {
      for (int64_t column = columns; column-- > 0;) add(row, column);
      continue;
    }
    if (row < columns) add(row, row);
    for (int i = 0; i < int(random() % 9); ++i) add(row, random() % columns);
  }
  return made;
}

// The arrays of the compressed forms: lines are rows, or columns where by_columns is set.
template <class T, class I>
struct Compressed {
  Vector<T> val;
  std::vector<I> indx, pntrb, pntre;

  // before unused elements precede the lines and gap unused elements follow each of them.
  Compressed(const Triplets<T>& a, bool by_columns, int64_t base, int64_t before = 0,
             int64_t gap = 0) {
    std::vector<std::vector<Triplet<T>>> lines(by_columns ? a.columns : a.rows);
    for (const auto& e : a.entries) lines[by_columns ? e.column : e.row].push_back(e);
    const auto leave = [&](int64_t count) {
      val.resize(val.size() + count, T(1e30));
      indx.resize(val.size(), I(base));
    };
    leave(before);
    for (const auto& line : lines) {
      pntrb.push_back(I(val.size() + base));
      for (const auto& e : line) {
        val.push_back(e.value);
        indx.push_back(I((by_columns ? e.row : e.column) + base));
      }
      pntre.push_back(I(val.size() + base));
      leave(gap);
    }
    if (gap == 0) pntrb.push_back(pntre.back());
  }
  // One array of row pointers serves as both where no gaps were asked for.
  const I* ends() const { return pntrb.size() > pntre.size() ? pntrb.data() + 1 : pntre.data(); }
};

// The matrix that the letters make of the stored entries, from their definition alone.
template <class T>
Triplets<Wide<T>> described(const Triplets<T>& stored, const std::string& letters) {
  Triplets<Wide<T>> made{stored.rows, stored.columns, {}};
  const char type = letters[0], triangle = letters[1], diagonal = letters[2];
  for (const auto& [row, column, narrow] : stored.entries) {
    const Wide<T> value = widen(narrow);
    if (type == 'G') {
      made.entries.push_back({row, column, value});
    } else if (row == column) {
      if (diagonal == 'N' && type != 'A') made.entries.push_back({row, row, value});
    } else if (type != 'D' && (triangle == 'L') == (column < row)) {
      made.entries.push_back({row, column, value});
      if (type == 'S') made.entries.push_back({column, row, value});
      if (type == 'H') made.entries.push_back({column, row, conj_if(true, value)});
      if (type == 'A') made.entries.push_back({column, row, -value});
    }
  }
  if (diagonal == 'U' && type != 'G' && type != 'A') {
    const int64_t end = std::min(stored.rows, stored.columns);
    for (int64_t i = 0; i < end; ++i) made.entries.push_back({i, i, Wide<T>(1)});
  }
  return made;
}

template <class T>
Triplets<T> transposed(const Triplets<T>& a, bool conjugate) {
  Triplets<T> made{a.columns, a.rows, a.entries};
  for (auto& e : made.entries) e = {e.column, e.row, conj_if(conjugate, e.value)};
  return made;
}

// What a caller asks for: the operation and the first four letters of matdescra.
struct Letters {
  char transa;
  std::string matdescra;

  Letters lower_case() const {
    Letters lower{char(std::tolower(transa)), matdescra};
    for (char& letter : lower.matdescra) letter = std::tolower(letter);
    return lower;
  }
  int64_t base() const { return matdescra[3] == 'F'; }
  // For formats that don't ask where indices count from.
  Guarded<char> first_three() const { return {matdescra.begin(), matdescra.begin() + 3}; }
};

inline std::vector<Letters> all_letters() {
  std::vector<Letters> all;
  for (char transa : {'N', 'T', 'C'}) {
    for (char type : {'G', 'S', 'H', 'T', 'A', 'D'}) {
      for (char triangle : {'L', 'U'}) {
        for (char diagonal : {'N', 'U'}) {
          for (char base : {'F', 'C'}) all.push_back({transa, {type, triangle, diagonal, base}});
        }
      }
    }
  }
  return all;
}

// op(A) as the letters define it.
template <class T>
Triplets<Wide<T>> operand(const Triplets<T>& stored, const Letters& letters) {
  const auto a = described(stored, letters.matdescra);
  return letters.transa == 'N' ? a : transposed(a, letters.transa == 'C');
}

// alpha op(A) B + beta C, all by columns without padding.
template <class T>
Vector<T> plain_product(const Triplets<Wide<T>>& op, int64_t n, T alpha, const Vector<T>& b, T beta,
                        const Vector<T>& c) {
  Vector<T> result(op.rows * n);
  for (int64_t j = 0; j < n; ++j) {
    std::vector<Wide<T>> product(op.rows);
    for (const auto& e : op.entries)
      product[e.row] += e.value * widen(b[e.column + j * op.columns]);
    for (int64_t i = 0; i < op.rows; ++i) {
      const int64_t at = i + j * op.rows;
      product[i] *= widen(alpha);
      result[at] = T(beta == T{} ? product[i] : product[i] + widen(beta) * widen(c[at]));
    }
  }
  return result;
}

// The matrix of n columns as the routines take it: by rows or by columns, filled up to the leading
// dimension.
template <class T>
Vector<T> laid_out(const Vector<T>& from, int64_t rows, int64_t n, bool by_rows, int64_t leading,
                   T filling) {
  Vector<T> to(by_rows ? (rows - 1) * leading + n : (n - 1) * leading + rows, filling);
  for (int64_t i = 0; i < rows; ++i) {
    for (int64_t j = 0; j < n; ++j)
      to[by_rows ? i * leading + j : i + j * leading] = from[i + j * rows];
  }
  return to;
}

// The same entries in a matrix that is good to solve with: small beside the diagonal, of which
// every element is there, in two parts that lie apart.
template <class T>
Triplets<T> solvable_triplets(int64_t order, uint64_t seed = 1) {
  Triplets<T> made = random_triplets<T>(order, order, seed);
  for (auto& e : made.entries) e.value /= Real<T>(e.row == e.column ? 4 : 16);
  for (int64_t row = 0; row < order; ++row) made.entries.push_back({row, row, T(1.5)});
  return made;
}

}  // namespace test
