// The factor of a sparse matrix as every part of the solver sees it: views that own no memory.
//
// A supernode is a run of columns with the same rows below them. The list of its rows begins with
// its own columns, and its values are one dense panel of these rows and columns. A row or column of
// the lists may stand for a block of the matrix: one element, bs x bs, or of a size of its own.
//
// What the arrays hold counts from 1, as callers' numbers do; what the functions take and give
// counts from 0. Positions have 64 bits with either type of integers.
#pragma once

#include <algorithm>
#include <cstdint>

#include "core/blas/matrix.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/share.hpp"

namespace dod::roz {

enum class Factorization {
  kCholesky,        // L L^H
  kDiagonalPivots,  // L D L^T, D diagonal
  kBunchKaufman,    // L D L^T, D with blocks of 1 and 2
  kLu
};

struct Kind {
  Factorization factorization;
  bool hermitian;  // or symmetric; real matrices are either

  bool lu() const { return factorization == Factorization::kLu; }
  bool has_d() const { return !lu() && factorization != Factorization::kCholesky; }
  // What makes the upper triangle of the lower one.
  Operation mirror() const {
    return hermitian && !lu() ? Operation::kConjugated : Operation::kTransposed;
  }
};

// The values of one supernode.
//
// The diagonal block A11 is factored by itself, its rows interchanged as ipiv says: P A11 = L11 U11
// or P A11 P^T = L11 D L11^T. Only the lower triangle counts, but for LU; L11 has a unit diagonal
// but for Cholesky, and D stands in its place. Where D has a block of 2, ipiv is negative for both
// rows, L11 is zero between them, and D's element below the diagonal stands above it.
//
// The rows below follow in the order of the interchanged columns: L21 = A21 P^T L11^-H D^-1, or
// A21 U11^-1. u is (L11^-1 P A12)^T.
template <class T, class I>
struct Panel {
  Matrix<T> l;     // all rows, its own first
  Matrix<T> u;     // LU only: U's columns beyond the diagonal block, as rows
  int64_t first;   // the matrix's row with which it begins
  I *ipiv, *jpiv;  // as getrf or sytrf give them, counting from 1 within the diagonal block

  Matrix<T> diagonal() const { return l.rows_of({0, l.columns}); }
  Matrix<T> below() const { return l.rows_of({l.columns, l.rows - l.columns}); }
};

template <class T, class I>
struct Supernodes {
  int64_t bs = 1, n = 0, nsuper = 0;  // n counts blocks
  const I* xsuper = nullptr;          // the first column of each supernode, and n + 1
  const int64_t* xlindx = nullptr;    // where its list of rows begins in lindx
  const I* lindx = nullptr;
  const int64_t* xlnz = nullptr;  // where each column's blocks begin in lnz; counts a panel's rows
  T* lnz = nullptr;
  const int64_t* xunz = nullptr;  // the same for the rows of U beyond the diagonal blocks
  T* unz = nullptr;
  I *ipiv = nullptr, *jpiv = nullptr;  // for each row of the matrix

  // Blocks that each have a size of their own.
  const int64_t* xlnzv = nullptr;  // where each column's values begin in lnz
  const int64_t* lindx_off =
      nullptr;                    // for each entry of lindx, its first row in the panel, from 0
  const int64_t* xblk = nullptr;  // the matrix's first row of each block, and one more

  // The supernode's own columns, and its list of rows.
  Range columns(int64_t s) const { return {xsuper[s] - 1, xsuper[s + 1] - xsuper[s]}; }
  const I* rows(int64_t s) const { return lindx + xlindx[s] - 1; }
  int64_t row_count(int64_t s) const {
    const I column = xsuper[s];
    return xlnz[column] - xlnz[column - 1];
  }

  // The rows of the matrix that a block stands for, and where entry `place` of a supernode's list
  // begins in its panel.
  int64_t first_row(int64_t block) const { return xblk ? xblk[block] - 1 : block * bs; }
  int64_t size(int64_t block) const { return xblk ? xblk[block + 1] - xblk[block] : bs; }
  int64_t panel_row(int64_t s, int64_t place) const {
    return xblk ? lindx_off[xlindx[s] - 1 + place] : place * bs;
  }
  int64_t order() const { return first_row(n); }

  // The only place that knows how and where values lie.
  Panel<T, I> panel(int64_t s) const {
    const Range own = columns(s);
    const int64_t first = first_row(own.start), width = first_row(own.end()) - first;
    const int64_t height =
        xblk ? (xlnzv[own.start + 1] - xlnzv[own.start]) / size(own.start) : row_count(s) * bs;
    const int64_t below = height - width;
    T* const l = lnz + (xblk ? xlnzv[own.start] - 1 : (xlnz[own.start] - 1) * bs * bs);
    T* const u = unz ? unz + (xunz[own.start] - 1) * bs * bs : nullptr;
    return {{l, height, width, height},
            {u, below, width, below},
            first,
            ipiv ? ipiv + first : nullptr,
            jpiv ? jpiv + first : nullptr};
  }

  // Calls run(row of the panel, row of the matrix, length) for the rows from entry `place` of the
  // list on, in runs that lie together in the matrix.
  template <class Run>
  void each_run(int64_t s, int64_t place, const Run& run) const {
    each_run(s, Range{place, row_count(s) - place}, run);
  }
  template <class Run>
  void each_run(int64_t s, Range places, const Run& run) const {
    const I* const list = rows(s);
    for (int64_t place = places.start; place < places.end();) {
      int64_t end = place + 1;
      while (end < places.end() && list[end] == list[end - 1] + 1) ++end;
      const int64_t start = first_row(list[place] - 1);
      run(panel_row(s, place), start, first_row(list[end - 1]) - start);
      place = end;
    }
  }
};

// Which earlier supernodes change a supernode, and with how many of their last rows: those from the
// first that it owns on.
template <class I>
struct Updates {
  const I* nupd;        // zero where there are none
  const int64_t* xupd;  // where each supernode's updates begin, from 0
  const I *updsn, *updlen;
};

// Where each value of the matrix goes. The entries of a column are those of its part of L; each has
// a place in lnz, negative where the value comes from the other triangle, and the number of the
// value. For LU the same follows for the rows of U, whose avpos and arow stand behind those of L.
template <class T, class I>
struct Entries {
  const T* a = nullptr;
  const I* ia = nullptr;  // where each column's entries begin; null when the panels are filled
  const int64_t* apos = nullptr;
  const I* avpos = nullptr;
  const I* iau = nullptr;
  const int64_t* aposu = nullptr;
  const int64_t* avoff = nullptr;  // where each value begins in a, from 0, if blocks vary in size
  bool by_rows = false;            // how the values of a block lie in a

  // Scaling, if any: scale holds a factor for each row and column or, for LU, one for each column
  // and then one for each row.
  const Real<T>* scale = nullptr;
  const I *arow = nullptr, *val_col = nullptr, *perm = nullptr;
};

// The supernodes that are in both ranges.
inline Range common(Range a, Range b) {
  const int64_t start = std::max(a.start, b.start), end = std::min(a.end(), b.end());
  return {start, std::max<int64_t>(end - start, 0)};
}

// What threads draw, one after the other: runs of supernodes. All that changes a supernode stands
// before it in its run or in an earlier one.
template <class I>
struct Schedule {
  const Range* runs = nullptr;
  const I* order = nullptr;  // without runs: single supernodes from 1, their signs ignored
  int64_t count = 0;         // without either: all supernodes as they come

  Range operator[](int64_t i) const {
    if (runs) return runs[i];
    return {order ? (order[i] < 0 ? -order[i] : order[i]) - 1 : i, 1};
  }
};

}  // namespace dod::roz
