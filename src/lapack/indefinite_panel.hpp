// The panels of indefinite matrices on all threads.
#pragma once

#include <algorithm>

#include "core/lapack/indefinite_panel.hpp"
#include "src/blas/threaded.hpp"
#include "src/lapack/full_storage.hpp"
#include "src/service/crew.hpp"

namespace dod {

template <class T>
void subtract_product(const PackedTriangle<T>& a, Range rows, Range columns, const T* x,
                      int64_t incx, T* y) {
  for (int64_t j = 0; j < columns.length; ++j) {
    Kernels<T>::axpy(rows.length, -x[j * incx], a.column(columns.start + j) + rows.start, 1, y, 1);
  }
}

// A -= L (L D)^T on the rows and columns that are left, where L consists of the columns `before`
// and ld holds L D, conjugated for a Hermitian matrix.
template <class T>
void subtract_products(const FullTriangle<T>& a, Range rest, Range before, const Matrix<T>& ld) {
  AllThreads::gemmt(a.triangle, T(-1), a.block(rest, before), transposed(ld), T(1),
                    a.block(rest, rest));
}

template <class T>
void subtract_tile(const PackedTriangle<T>& a, int64_t top, int64_t left,
                   const Matrix<T>& product) {
  for (int64_t j = 0; j < product.columns; ++j) {
    const Range stored = a.rows(left + j);
    const int64_t first = std::max(top, stored.start);
    const int64_t end = std::min(top + product.rows, stored.end());
    T* const column = a.column(left + j);
    for (int64_t i = first; i < end; ++i) column[i] -= product(i - top, j);
  }
}

// Packed columns have no common stride: L is copied once, and each thread subtracts tiles of the
// product. Without memory every column takes its part of the product by itself.
template <class T>
void subtract_products(const PackedTriangle<T>& a, Range rest, Range before, const Matrix<T>& ld) {
  constexpr int64_t kHeight = 192, kWidth = 48;
  const int threads = threads_for(
      {.multiplications = double(rest.length) * double(rest.length) * double(before.length) / 2});
  const Buffer<T> room = allocate<T>(rest.length * before.length + threads * kHeight * kWidth);
  const Matrix<T> l{room.get(), rest.length, before.length, rest.length};
  run_team(threads, [&](Member me) {
    if (!room) {
      for (int64_t j = me.index; j < rest.length; j = me.size + me.next_part()) {
        const int64_t column = rest.start + j;
        const Range rows = a.rows(column);
        subtract_product(a, rows, before, ld.at(j, 0), ld.ld, a.column(column) + rows.start);
      }
      return;
    }
    const Range mine = me.share(before.length);
    for (int64_t j = mine.start; j < mine.end(); ++j) {
      std::copy_n(a.column(before.start + j) + rest.start, rest.length, l.at(0, j));
    }
    me.meet();
    T* const tile = l.data + rest.length * before.length + me.index * kHeight * kWidth;
    const bool lower = a.triangle == Triangle::kLower;
    const int64_t blocks = (rest.length + kWidth - 1) / kWidth;
    for (int64_t block = me.index; block < blocks; block = me.size + me.next_part()) {
      // The longest columns first.
      const int64_t left = (lower ? block : blocks - 1 - block) * kWidth;
      const Range columns{left, std::min(kWidth, rest.length - left)};
      const int64_t bottom = lower ? rest.length : columns.end();
      for (int64_t top = lower ? left : 0; top < bottom; top += kHeight) {
        const Range rows{top, std::min(kHeight, bottom - top)};
        const Matrix<T> product{tile, rows.length, columns.length, kHeight};
        OneThread::gemm(T(1), l.rows_of(rows), transposed(ld.rows_of(columns)), T(0), product);
        subtract_tile(a, rest.start + rows.start, rest.start + columns.start, product);
      }
    }
  });
}

// Factors a panel of at most width columns, for which w has room, and brings the rest of the
// triangle up to date. Returns how many. info is the first column, counted from 1, in which nothing
// but zeros was left, or 0.
template <bool kHermitian, class Stored, class T>
int64_t factor_panel(const Stored& a, int64_t width, T* w, int64_t ldw, int64_t* ipiv,
                     int64_t& info) {
  using Panel = IndefinitePanel<T, kHermitian, Stored>;
  Panel panel(a, width, w, ldw, ipiv);
  const int64_t most = a.n * std::min(width, a.n);
  const int threads =
      most < 2 * Panel::kShared ? 1 : threads_for({.bytes = double(most) * sizeof(T)});
  const auto factor = [&](auto&& crew) {
    info = panel.factor(
        [&](int64_t n, const auto& work) { crew.each([&](Worker me) { work(me.share(n, 16)); }); });
  };
  if (threads == 1 || !Crew::run(threads, factor)) factor(OneWorker());
  return panel.finish([&](Range rest, Range before, const Matrix<T>& ld) {
    subtract_products(a, rest, before, ld);
  });
}

}  // namespace dod
