// What supernodes change in later ones.
#pragma once

#include <algorithm>

#include "core/roz/panel_factor.hpp"

namespace dod::roz {

// Columns of a panel that take an update at a time: the analysis leaves no wider ones, but callers
// may.
constexpr int64_t kUpdateColumns = 128;

// What a thread works with.
template <class T, class I>
struct Workspace {
  I *place, *rows;  // where the panel has each block of rows, and each row of an update
  T *product, *scaled;
  PanelScratch<T> scratch;
};

// What a supernode changes later ones with: at least the last rows of its panel, and D.
template <class T, class I>
struct Source {
  Matrix<T> l, u, d;
  const I* ipiv;

  static Source of(const Panel<T, I>& panel) {
    return {panel.l, panel.u, panel.diagonal(), panel.ipiv};
  }
};

// Brings one panel up to date with earlier supernodes.
template <class T, class I>
class PanelUpdater {
 public:
  PanelUpdater(Kind kind, const Supernodes<T, I>& f, int64_t s, const Workspace<T, I>& work)
      : kind_(kind), f_(f), panel_(f.panel(s)), work_(work) {
    const I* const rows = f.rows(s);
    const int64_t count = f.row_count(s);
    for (int64_t k = 0; k < count; ++k) work.place[rows[k] - 1] = I(f.panel_row(s, k));
  }

  // Subtracts what a supernode changes with the last `count` entries of its list.
  void update(int64_t source, int64_t count, const Source<T, I>& from) const {
    const int64_t first = f_.row_count(source) - count;
    const int64_t inside = locate(f_.rows(source) + first, count);
    const int64_t length = f_.panel(source).l.rows - f_.panel_row(source, first);
    const auto last = [=](const Matrix<T>& x) { return x.rows_of({x.rows - length, length}); };
    const Matrix<T> l = last(from.l), u = kind_.lu() ? last(from.u) : Matrix<T>{};

    for (int64_t start = 0; start < inside; start += kUpdateColumns) {
      const Range columns{start, std::min(kUpdateColumns, inside - start)};
      const Matrix<T> own = l.rows_of(columns);
      // Of a symmetric matrix, the rows above have been seen to.
      const Range below{start, length - start}, outside{inside, length - inside};
      if (kind_.lu()) {
        subtract(l, transposed(u.rows_of(columns)), panel_.l, 0, start, 0);
        subtract(u.rows_of(outside), transposed(own), panel_.u, inside, start, panel_.l.columns);
      } else if (kind_.has_d()) {
        const Matrix<T> scaled{work_.scaled, own.rows, own.columns, own.rows};
        multiply_by_d(kind_, from.d, from.ipiv, own, scaled);
        subtract(l.rows_of(below), Operand<T>(scaled, kind_.mirror()), panel_.l, start, start, 0);
      } else {
        subtract(l.rows_of(below), Operand<T>(own, kind_.mirror()), panel_.l, start, start, 0);
      }
    }
  }

 private:
  // Finds the panel's row for each row of an update. Returns how many are columns of the panel,
  // too.
  int64_t locate(const I* blocks, int64_t count) const {
    int64_t rows = 0, inside = 0;
    if (f_.bs == 1 && !f_.xblk) {
      for (int64_t k = 0; k < count; ++k) work_.rows[k] = work_.place[blocks[k] - 1];
      while (inside < count && work_.rows[inside] < panel_.l.columns) ++inside;
      return inside;
    }
    for (int64_t k = 0; k < count; ++k) {
      const int64_t block = blocks[k] - 1, size = f_.size(block), place = work_.place[block];
      if (place < panel_.l.columns) inside += size;
      for (int64_t i = 0; i < size; ++i) work_.rows[rows++] = I(place + i);
    }
    return inside;
  }

  // to -= x y, whose first element belongs to this row and this column of the update. `to` begins
  // with row `above` of the panel.
  void subtract(const Matrix<T>& x, const Operand<T>& y, const Matrix<T>& to, int64_t first_row,
                int64_t first_column, int64_t above) const {
    if (x.rows == 0 || x.columns == 0) return;
    const I *const rows = work_.rows + first_row, *const columns = work_.rows + first_column;
    // The lower triangle is all that symmetric matrices need.
    const bool triangle = !kind_.lu();
    const auto together = [](const I* places, int64_t count) {
      return places[count - 1] - places[0] == count - 1;
    };
    const bool direct = together(rows, x.rows) && together(columns, y.columns());
    const Matrix<T> product = direct
                                  ? to.block({rows[0] - above, x.rows}, {columns[0], y.columns()})
                                  : Matrix<T>{work_.product, x.rows, y.columns(), x.rows};
    if (x.columns <= kNarrow) {
      kernels_.multiply[x.columns - 1](x, y.stored, y.operation == Operation::kConjugated, direct,
                                       product);
    } else {
      multiply(x, y, direct ? T(-1) : T(1), direct ? T(1) : T(0), triangle, product);
    }
    if (direct) return;
    for (int64_t j = 0; j < product.columns; ++j) {
      T* const column = to.at(-above, columns[j]);
      const T* const values = product.at(0, j);
      for (int64_t i = triangle ? j : 0; i < x.rows; ++i) column[rows[i]] -= values[i];
    }
  }

  // z = alpha x y + beta z; for a triangle, with at least the part below z's diagonal.
  static void multiply(const Matrix<T>& x, const Operand<T>& y, T alpha, T beta, bool triangle,
                       const Matrix<T>& z) {
    constexpr int64_t kWorthwhile = 32;  // columns; fewer take longer in two calls
    if (!triangle || z.columns < kWorthwhile) return OneThread::gemm(alpha, x, y, beta, z);
    const Range top{0, z.columns}, rest{z.columns, z.rows - z.columns};
    OneThread::gemmt(Triangle::kLower, alpha, x.rows_of(top), y, beta, z.rows_of(top));
    if (rest.length > 0) OneThread::gemm(alpha, x.rows_of(rest), y, beta, z.rows_of(rest));
  }

  const Kind kind_;
  const Supernodes<T, I>& f_;
  const Panel<T, I> panel_;
  const Workspace<T, I>& work_;
  const NarrowKernels<T>& kernels_ = narrow_kernels<T>();
};

}  // namespace dod::roz
