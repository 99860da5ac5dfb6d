// Postponed pivots. Where the diagonal block of a supernode has nothing large left to divide by,
// its last rows and columns wait for the supernode above, whose rows are all that they can have. So
// the factor gets a structure of its own, which follows from what each supernode has eliminated.
#pragma once

#include <algorithm>
#include <cmath>

#include "core/roz/layout.hpp"
#include "core/roz/panel_factor.hpp"

namespace dod::roz {

// What became of a supernode. Rows and columns are known by their places in the order that the
// analysis found. Those that were postponed stand behind the eliminated ones.
template <class T, class I>
struct Elimination {
  Matrix<T> l{}, u{};  // as in a panel
  int64_t count = 0;   // of the eliminated columns
  // In the order of elimination. Only LU has other rows than columns.
  Array<I> columns, rows;
  Array<double> least;  // what a pivot must have in each column
  Array<I> pivots;      // without interchanges; negative for D's blocks of 2
  int64_t schur = 0;    // of its last rows, those that a Schur complement keeps
  Array<T> memory;      // that of l and u if postponed columns have come in

  const Array<I>& rows_of(Kind kind) const { return kind.lu() ? rows : columns; }
  int64_t postponed() const { return l.columns - count; }
  Matrix<T> diagonal() const { return l.rows_of({0, l.columns}); }
  Matrix<T> factored() const { return l.block({0, count}, {0, count}); }
  Matrix<T> below() const { return l.rows_of({l.columns, l.rows - l.columns}); }
  // The rows for whose supernodes columns can wait. Without any, all must be eliminated here.
  Matrix<T> later() const { return l.rows_of({l.columns, l.rows - l.columns - schur}); }
  bool is_root() const { return later().rows == 0; }
};

// ---- Pivots

// The largest element of a block that is large enough for a pivot, if there is one.
struct Largest {
  double norm = 0;  // the square of its size
  int64_t i = -1, j = -1;

  template <class T>
  void compare(T value, double least, int64_t row, int64_t column) {
    const double other = std::norm(value);
    if (other > norm && other >= least * least) norm = other, i = row, j = column;
  }
  // Whether one of n elements is larger at all. The processor compares several at a time.
  template <class T>
  bool may_be_among(const T* x, int64_t n) const {
    const Real<T> most = Real<T>(norm);
    bool any = false;
    for (int64_t k = 0; k < n; ++k) any |= std::norm(x[k]) > most;
    return any;
  }
};

// Finds what a pivot must have in each column at least: some of what stands below the diagonal
// block, and more than rounding errors leave. Returns the most of it.
template <class T, class I>
double find_least_pivots(Elimination<T, I>& e, double least) {
  constexpr double kShare = 0.01;
  const Matrix<T> below = e.later();
  double most = 0;
  e.least.resize(below.columns);
  for (int64_t j = 0; j < below.columns; ++j) {
    double largest = 0;
    for (int64_t i = 0; i < below.rows; ++i) {
      largest = std::max<double>(largest, std::norm(below(i, j)));
    }
    e.least[j] = std::max(kShare * std::sqrt(largest), least);
    most = std::max(most, e.least[j]);
  }
  return most;
}

template <class T, class I>
void exchange_columns(Elimination<T, I>& e, int64_t k, int64_t p) {
  if (k == p) return;
  std::swap_ranges(e.l.at(0, k), e.l.at(e.l.rows, k), e.l.at(0, p));
  std::swap(e.columns[k], e.columns[p]);
  std::swap(e.least[k], e.least[p]);
}

// Eliminates with the largest element that is left in the diagonal block, as long as it isn't
// smaller than `least`, and at most so many. The rows below and those of U only move along.
template <class T, class I>
void eliminate_largest(Elimination<T, I>& e, int64_t most) {
  const Matrix<T> a = e.diagonal();
  const int64_t n = a.columns;
  for (int64_t& k = e.count = 0; k < most; ++k) {
    Largest largest;
    for (int64_t j = k; j < n; ++j) {
      if (!largest.may_be_among(a.at(k, j), n - k)) continue;
      for (int64_t i = k; i < n; ++i) largest.compare(a(i, j), e.least[j], i, j);
    }
    if (largest.i < 0) return;
    exchange_columns(e, k, largest.j);
    if (largest.i != k) {
      interchange_rows(a, k, largest.i);
      std::swap_ranges(e.u.at(0, k), e.u.at(e.u.rows, k), e.u.at(0, largest.i));
      std::swap(e.rows[k], e.rows[largest.i]);
    }
    e.pivots[k] = I(k + 1);
    const T inverse = T(1) / a(k, k);
    for (int64_t i = k + 1; i < n; ++i) a(i, k) = times(a(i, k), inverse);
    const Range one{k, 1}, rest{k + 1, n - k - 1};
    OneThread::gemm(T(-1), a.block(rest, one), a.block(one, rest), T(1), a.block(rest, rest));
  }
}

// The same for L D L^T. Two rows are eliminated together where the diagonal is much smaller than
// what stands beside it.
template <class T, class I>
void eliminate_largest(Kind kind, Elimination<T, I>& e) {
  constexpr double kAlpha = 0.64;  // bounds the growth by either step alike
  const Conjugation<T> mirror(kind.hermitian);
  const Matrix<T> a = e.diagonal();
  const int64_t n = a.columns;
  for (int64_t j = 0; j < n; ++j) {
    a(j, j) = on_diagonal(kind, a(j, j));
    for (int64_t i = j + 1; i < n; ++i) a(j, i) = mirror(a(i, j));
  }
  const auto exchange = [&](int64_t k, int64_t p) {
    if (k == p) return;
    exchange_columns(e, k, p);
    interchange_rows(a, k, p);
  };
  for (int64_t& k = e.count = 0; k < n;) {
    Largest off, on;
    for (int64_t j = k; j < n; ++j) {
      on.compare(a(j, j), kAlpha * e.least[j], j, j);
      if (!off.may_be_among(a.at(j + 1, j), n - j - 1)) continue;
      for (int64_t i = j + 1; i < n; ++i) {
        off.compare(a(i, j), std::max(e.least[i], e.least[j]), i, j);
      }
    }
    const bool one = on.i >= 0 && (off.i < 0 || on.norm >= kAlpha * kAlpha * off.norm);
    if (!one && off.i < 0) return;
    const Range pivot{k, one ? 1 : 2}, rest{pivot.end(), n - pivot.end()};
    exchange(k, one ? on.i : off.j);
    e.pivots[k] = I(k + 1);
    if (!one) {
      exchange(k + 1, off.i);
      e.pivots[k] = I(-k - 1);
      e.pivots[k + 1] = I(-k - 2);
      a(k, k + 1) = std::exchange(a(k + 1, k), T(0));
    }
    const Matrix<T> x = a.block(rest, pivot);
    divide_by_d(kind, a.block(pivot, pivot), &e.pivots[k], x.rows,
                [&](int64_t i, int64_t j) -> T& { return x(i, j); });
    OneThread::gemm(T(-1), x, a.block(pivot, rest), T(1), a.block(rest, rest));
    for (int64_t j = rest.start; j < n; ++j) a(j, j) = on_diagonal(kind, a(j, j));
    k = pivot.end();
  }
}

// Finishes the rows below, and brings the postponed columns up to date.
template <class T, class I>
void finish_elimination(Kind kind, const Elimination<T, I>& e) {
  const Range done{0, e.count}, postponed{e.count, e.postponed()};
  const Matrix<T> a = e.diagonal(), below = e.below(), l = below.columns_of(done);
  const Matrix<T> u = kind.lu() ? e.u.columns_of(done) : Matrix<T>{};
  finish_rows(kind, e.factored(), e.pivots.data(), l, u);
  if (postponed.length == 0 || e.count == 0 || l.rows == 0) return;
  const Matrix<T> rows = a.block(postponed, done);
  if (kind.lu()) {
    OneThread::gemm(T(-1), l, a.block(done, postponed), T(1), below.columns_of(postponed));
    OneThread::gemm(T(-1), u, transposed(rows), T(1), e.u.columns_of(postponed));
  } else {
    Array<T> memory(rows.rows * rows.columns);
    const Matrix<T> scaled{memory.data(), rows.rows, rows.columns, rows.rows};
    multiply_by_d(kind, e.factored(), e.pivots.data(), rows, scaled);
    OneThread::gemm(T(-1), l, Operand<T>(scaled, kind.mirror()), T(1), below.columns_of(postponed));
  }
}

// ---- Structure

// Some of a supernode's eliminated columns, which become a supernode of their own.
struct Piece {
  int64_t from;
  Range columns;
};

// Where all rows and columns have gone.
template <class I>
struct Rearrangement {
  Array<Piece> pieces;   // in their new order
  Array<I> column, row;  // the new place for each old one; LU alone has `row`

  const Array<I>& rows() const { return row.empty() ? column : row; }
};

// Calls row(number in its panel, its old place) for what a piece has below its diagonal block; and
// column(...) for what U has to the right.
template <class T, class I, class Row, class Column>
void each_beyond(Kind kind, const Supernodes<T, I>& f, const Elimination<T, I>& e,
                 const Piece& piece, const Row& row, const Column& column) {
  const int64_t width = e.l.columns;
  const I* const below = f.rows(piece.from) + f.columns(piece.from).length;
  for (int64_t i = piece.columns.end(); i < e.l.rows; ++i) {
    row(i, i < width ? int64_t(e.rows_of(kind)[i]) : int64_t(below[i - width] - 1));
    if (kind.lu()) column(i, i < width ? int64_t(e.columns[i]) : int64_t(below[i - width] - 1));
  }
}

// Cuts wide supernodes again, and finds the order in which each one's descendants come right before
// it.
template <class T, class I>
Rearrangement<I> rearrange(Kind kind, const Supernodes<T, I>& f,
                           const Array<Elimination<T, I>>& supernodes) {
  Array<Piece> pieces;
  Array<I> column(f.n), row(kind.lu() ? f.n : 0);  // the piece of each
  for (int64_t s = 0; s < f.nsuper; ++s) {
    const Elimination<T, I>& e = supernodes[s];
    const int64_t parts = (e.count + kWidestSupernode - 1) / kWidestSupernode;
    for (int64_t part = 0, start = 0, end; part < parts; ++part, start = end) {
      end = balanced_range(e.count, part, parts).end();
      // Not between two rows that are eliminated together.
      int64_t twos = end;
      while (twos > start && e.pivots[twos - 1] < 0) --twos;
      end += (end - twos) % 2;
      for (int64_t k = start; k < end; ++k) {
        column[e.columns[k]] = I(pieces.size());
        if (kind.lu()) row[e.rows[k]] = I(pieces.size());
      }
      pieces.push_back({s, {start, end - start}});
    }
  }

  Array<I> parent(pieces.size());
  for (size_t p = 0; p < pieces.size(); ++p) {
    int64_t up = int64_t(pieces.size());
    each_beyond(
        kind, f, supernodes[pieces[p].from], pieces[p],
        [&](int64_t, int64_t old) { up = std::min<int64_t>(up, (kind.lu() ? row : column)[old]); },
        [&](int64_t, int64_t old) { up = std::min<int64_t>(up, column[old]); });
    parent[p] = up == int64_t(pieces.size()) ? I(-1) : I(up);
  }

  Rearrangement<I> result{{}, Array<I>(f.n), Array<I>(kind.lu() ? f.n : 0)};
  int64_t place = 0;
  for (const I p : postorder(parent)) {
    const Elimination<T, I>& e = supernodes[pieces[p].from];
    const Range some = pieces[p].columns;
    for (int64_t k = some.start; k < some.end(); ++k) {
      result.column[e.columns[k]] = I(place + k - some.start);
    }
    // A row stays with its column if that is here, too. Others fill the gaps.
    int64_t gap = some.start;
    for (int64_t k = some.start; kind.lu() && k < some.end(); ++k) {
      const I old = e.rows[k];
      if (column[old] == p) {
        result.row[old] = result.column[old];
        continue;
      }
      while (row[e.columns[gap]] == p) ++gap;
      result.row[old] = result.column[e.columns[gap++]];
    }
    place += some.length;
    result.pieces.push_back(pieces[p]);
  }
  return result;
}

// The structure of the factor after that.
template <class T, class I>
Structure<I> rebuild(Kind kind, const Supernodes<T, I>& before, const Array<I>& perm,
                     const Array<Elimination<T, I>>& supernodes, const Rearrangement<I>& places) {
  Structure<I> f;
  f.n = before.n;
  f.perm.resize(f.n);
  for (int64_t k = 0; k < f.n; ++k) f.perm[places.column[k]] = perm[k];
  f.iperm = inverse(f.perm);
  Array<I> seen(f.n, I(-1)), rows;
  for (size_t p = 0; p < places.pieces.size(); ++p) {
    const Piece& piece = places.pieces[p];
    rows.clear();
    const auto take = [&](I place) {
      if (std::exchange(seen[place], I(p)) != I(p)) rows.push_back(place);
    };
    each_beyond(
        kind, before, supernodes[piece.from], piece,
        [&](int64_t, int64_t old) { take(places.rows()[old]); },
        [&](int64_t, int64_t old) { take(places.column[old]); });
    std::sort(rows.begin(), rows.end());
    f.add_supernode(piece.columns.length, 0, rows);
  }
  find_updates(f);
  find_runs(f);
  return f;
}

}  // namespace dod::roz
