// Vectors between the caller's order of rows and the factor's, on all threads.
#pragma once

#include <algorithm>

#include "core/blas/matrix.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"
#include "src/service/team.hpp"

namespace dod::roz {

// Where each place of the factor lies in a caller's vector, and how elements are scaled on their
// way. The arrays count from 1.
template <class T, class I>
struct RowOrder {
  const I* perm;
  const I* origin = nullptr;  // where a row of perm lay before rows were interchanged
  const Real<T>* scale = nullptr;
  bool divides = false;

  int64_t operator[](int64_t place) const {
    const int64_t row = perm[place] - 1;
    return origin ? origin[row] - 1 : row;
  }
  T scaled(T value, int64_t row) const {
    return !scale ? value : divides ? value / scale[row] : value * scale[row];
  }

  // Calls move(element inside, element outside, its row outside).
  template <class Inside, class Outside, class Move>
  void each(Range places, const Matrix<Inside>& inside, const Matrix<Outside>& outside,
            const Move& move) const {
    for (int64_t j = 0; j < inside.columns; ++j) {
      for (int64_t i = places.start; i < places.end(); ++i) {
        const int64_t row = (*this)[i];
        move(inside(i, j), outside(row, j), row);
      }
    }
  }
};

// The order for vectors of a scaled matrix of n rows. An unsymmetric one has a scale for its
// columns and behind it another for its rows, which were interchanged, too.
template <class T, class I>
RowOrder<T, I> scaled_order(const I* perm, const I* perm2, const Real<T>* scale, int64_t n,
                            bool of_rows, bool divides) {
  return {perm, of_rows ? perm2 : nullptr, of_rows ? scale + n : scale, divides};
}

// Calls work(places, member) on some threads, each with its share of the places from `first` on.
template <class T, class Work>
void share_places(const Matrix<T>& x, int64_t first, int64_t threads, const Work& work) {
  if (x.empty() || first >= x.rows) return;
  const double bytes = 2.0 * sizeof(T) * double(x.rows) * double(x.columns);
  const int enough = threads_for({.bytes = bytes}, DOD_DOMAIN_ZAZIVE);
  run_team(int(std::clamp<int64_t>(threads, 1, enough)), [&](Member me) {
    const Range share = me.share(x.rows - first);
    work(Range{first + share.start, share.length}, me);
  });
}

// Brings the places of x from `first` on from b.
template <class T, class I>
void gather(const RowOrder<T, I>& order, int64_t first, int64_t threads, const Matrix<const T>& b,
            const Matrix<T>& x) {
  share_places(x, first, threads, [&](Range places, Member) {
    order.each(places, x, b, [&](T& inside, const T& outside, int64_t row) {
      inside = order.scaled(outside, row);
    });
  });
}

// Takes them back to b or, without one, to the caller's rows in x itself, by way of a column.
template <class T, class I>
void scatter(const RowOrder<T, I>& order, int64_t first, int64_t threads, const Matrix<T>& x, T* b,
             T* column) {
  const auto take = [&](const T& inside, T& outside, int64_t row) {
    outside = order.scaled(inside, row);
  };
  if (b) {
    return share_places(x, first, threads, [&](Range places, Member) {
      order.each(places, x, Matrix<T>{b, x.rows, x.columns, x.rows}, take);
    });
  }
  // Threads wait for each other at every copy, so that short columns are better copied together.
  constexpr int64_t kElements = 1 << 19;
  const int64_t together = std::clamp<int64_t>(kElements / (x.rows + 1), 1, x.columns + 1);
  const Buffer<T> more = together > 1 ? allocate<T>(together * x.rows) : nullptr;
  const Matrix<T> copy{more ? more.get() : column, x.rows, more ? together : 1, x.rows};
  share_places(x, first, threads, [&](Range places, Member me) {
    for (int64_t start = 0; start < x.columns; start += copy.columns) {
      const Matrix<T> in_place = x.columns_of({start, std::min(copy.columns, x.columns - start)});
      const Matrix<T> some = copy.columns_of({0, in_place.columns});
      for (int64_t j = 0; j < some.columns; ++j) {
        std::copy_n(in_place.at(places.start, j), places.length, some.at(places.start, j));
      }
      me.meet();
      order.each(places, some, in_place, take);
      me.meet();
    }
  });
}

}  // namespace dod::roz
