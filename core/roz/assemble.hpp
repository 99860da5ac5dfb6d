// The way of values between a matrix and the panels of its factor: in before the factorization, and
// out again where a Schur complement is asked for.
#pragma once

#include <algorithm>

#include "core/roz/factor.hpp"

namespace dod::roz {

// One value of the matrix, or a block of them, on its way to a place in a panel.
template <class T>
struct EntryCopy {
  const T* from;
  Matrix<T> to;
  bool by_rows;  // how the block lies in `from`, after it has been mirrored
  bool conjugated;
  bool scaled = false;
  Real<T> first = 1, second = 1;  // the factors, in this order

  void run() const {
    const Conjugation<T> conjugate(conjugated);
    const int64_t row_step = by_rows ? to.columns : 1, column_step = by_rows ? 1 : to.rows;
    for (int64_t j = 0; j < to.columns; ++j) {
      for (int64_t i = 0; i < to.rows; ++i) {
        const T value = conjugate(from[i * row_step + j * column_step]);
        to(i, j) = scaled ? value * first * second : value;
      }
    }
  }
};

// The same as below for a matrix of single elements without a scaling.
template <class T, class I>
void assemble_elements(Kind kind, const Supernodes<T, I>& f, const Entries<T, I>& e, int64_t s) {
  const Range own = f.columns(s);
  const Conjugation<T> mirror(kind.hermitian && !kind.lu());
  for (int64_t k = e.ia[own.start] - 1; k < e.ia[own.end()] - 1; ++k) {
    const int64_t position = e.apos[k];
    const T value = e.a[e.avpos[k] - 1];
    f.lnz[std::abs(position) - 1] = position < 0 ? mirror(value) : value;
  }
  if (!kind.lu()) return;
  const I* const numbers = e.avpos + e.ia[f.n] - 1;  // the entries of L stand first
  for (int64_t k = e.iau[own.start] - 1; k < e.iau[own.end()] - 1; ++k) {
    f.unz[e.aposu[k] - 1] = e.a[numbers[k] - 1];
  }
}

// Fills a supernode's panel with the values of the matrix, and `diagonal`, if any, with those on
// the matrix's diagonal.
template <class T, class I>
void assemble(Kind kind, const Supernodes<T, I>& f, const Entries<T, I>& e, int64_t s,
              T* diagonal) {
  const Panel<T, I> panel = f.panel(s);
  const Range own = f.columns(s);
  const bool blocks = f.bs > 1, lu = kind.lu();
  std::fill_n(panel.l.data, panel.l.rows * panel.l.columns, T(0));
  if (lu) std::fill_n(panel.u.data, panel.u.rows * panel.u.columns, T(0));
  if (!blocks && !e.scale) {
    assemble_elements(kind, f, e, s);
    for (int64_t j = 0; diagonal && j < panel.l.columns; ++j) {
      diagonal[panel.first + j] = panel.l(j, j);
    }
    return;
  }

  const auto source = [&](int64_t number) {
    return e.a + (e.avoff && blocks ? e.avoff[number] : number * f.bs * f.bs);
  };
  const Real<T>* const row_scale = e.scale && lu ? e.scale + f.n : e.scale;

  for (int64_t c = own.start; c < own.end(); ++c) {
    const int64_t column = f.first_row(c) - panel.first, width = blocks ? f.size(c) : 1;
    for (int64_t k = e.ia[c] - 1; k < e.ia[c + 1] - 1; ++k) {
      const int64_t position = std::abs(e.apos[k]), number = e.avpos[k] - 1;
      bool mirrored = e.apos[k] < 0;
      Matrix<T> to{f.lnz + position - 1, 1, 1, panel.l.ld};
      if (blocks) {
        const int64_t place = position - f.xlnz[c];
        to = {panel.l.at(f.panel_row(s, place), column), f.size(f.rows(s)[place] - 1), width,
              panel.l.ld};
        // A block on the diagonal may hold its upper triangle only.
        mirrored |= !lu && k == e.ia[c] - 1;
      }
      EntryCopy<T> copy{source(number), to, e.by_rows != mirrored,
                        mirrored && kind.hermitian && !lu};
      if (e.scale) {
        copy.scaled = true;
        copy.first = row_scale[e.arow[k] - 1];
        copy.second = e.scale[(e.apos[k] < 0 ? e.perm[c] : e.val_col[number]) - 1];
      }
      copy.run();
      if (diagonal) {
        const int64_t from_start = to.data - panel.l.data, j = from_start / panel.l.ld;
        for (int64_t i = 0; from_start % panel.l.ld == j && i < to.columns; ++i) {
          diagonal[panel.first + j + i] = copy.from[i * (to.columns + 1)];
        }
      }
    }
    if (!lu) continue;
    const int64_t behind = e.ia[f.n] - 1;  // the entries of L stand first
    for (int64_t k = e.iau[c] - 1; k < e.iau[c + 1] - 1; ++k) {
      const int64_t number = e.avpos[behind + k] - 1;
      Matrix<T> to{f.unz + e.aposu[k] - 1, 1, 1, panel.u.ld};
      if (blocks) {
        const int64_t place = own.length + e.aposu[k] - f.xunz[c];
        to = {panel.u.at(f.panel_row(s, place) - panel.l.columns, column),
              f.size(f.rows(s)[place] - 1), width, panel.u.ld};
      }
      EntryCopy<T> copy{source(number), to, !e.by_rows, false};
      if (e.scale) {
        copy.scaled = true;
        copy.first = row_scale[e.arow[behind + k] - 1];
        copy.second = e.scale[e.val_col[number] - 1];
      }
      copy.run();
    }
  }
}

// Calls entry(row, column, value) for what a supernode that has not been factored holds: its part
// of the lower triangle or, for LU, of both. Each row's columns come in ascending order.
template <class T, class I, class Entry>
void each_value(Kind kind, const Supernodes<T, I>& f, int64_t s, const Entry& entry) {
  const Panel<T, I> panel = f.panel(s);
  f.each_run(s, 0, [&](int64_t place, int64_t row, int64_t length) {
    for (int64_t i = 0; i < length; ++i) {
      const int64_t end = kind.lu() ? panel.l.columns : std::min(panel.l.columns, place + i + 1);
      for (int64_t j = 0; j < end; ++j) entry(row + i, panel.first + j, panel.l(place + i, j));
    }
  });
  if (!kind.lu()) return;
  for (int64_t j = 0; j < panel.u.columns; ++j) {
    f.each_run(s, f.columns(s).length, [&](int64_t place, int64_t column, int64_t length) {
      const T* const values = panel.u.at(place - panel.l.columns, j);
      for (int64_t i = 0; i < length; ++i) entry(panel.first + j, column + i, values[i]);
    });
  }
}

// Copies a supernode's part of a Schur complement that begins with row `first` to where the whole
// of it lies by rows, `order` of them.
template <class T, class I>
void copy_schur(Kind kind, const Supernodes<T, I>& f, int64_t s, int64_t first, int64_t order,
                T* schur) {
  const Conjugation<T> mirror(kind.hermitian);
  each_value(kind, f, s, [&](int64_t row, int64_t column, T value) {
    schur[(row - first) * order + column - first] = value;
    if (!kind.lu() && row != column) schur[(column - first) * order + row - first] = mirror(value);
  });
}

}  // namespace dod::roz
