// Householder reflectors as LAPACK's factorizations leave them, several at a time:
// H = I - V T V^H, with a vector in each column of V and a triangular T.
#pragma once

#include <algorithm>

#include "core/blas/operations.hpp"
#include "core/lapack/kernels.hpp"
#include "core/lapack/part.hpp"

namespace dod {

enum class Direction { kForward, kBackward };  // H(1) H(2) ..., or ... H(2) H(1)
enum class Storage { kByColumns, kByRows };    // rows hold the conjugated vectors

// M(p, T, routine, direction, storage) for the routines of Q, which are named after the
// factorization that has left it: ormqr and so on, with other beginnings for complex numbers.
#define DOD_FOR_EACH_Q(M, real, complex)              \
  DOD_FOR_EACH_Q_OF(M, s, float, real)                \
  DOD_FOR_EACH_Q_OF(M, d, double, real)               \
  DOD_FOR_EACH_Q_OF(M, c, dod_complex_float, complex) \
  DOD_FOR_EACH_Q_OF(M, z, dod_complex_double, complex)
#define DOD_FOR_EACH_Q_OF(M, p, T, name)   \
  M(p, T, name##qr, kForward, kByColumns)  \
  M(p, T, name##lq, kForward, kByRows)     \
  M(p, T, name##ql, kBackward, kByColumns) \
  M(p, T, name##rq, kBackward, kByRows)

template <class T>
Operand<T> adjoint(const Operand<T>& a) {
  return {a.stored, a.plain() ? kAdjoint<T> : Operation::kPlain};
}

// The part of V where each vector has its 1: a triangle of which only the elements off the diagonal
// are stored, or the identity.
template <class T>
struct Units {
  Operand<T> vectors;
  Triangle stored;  // of vectors.stored
  bool identity = false;

  // W = V W or V^H W, or the same from the right.
  void multiply(Side side, bool adjoined, const Matrix<T>& w) const {
    if (identity) return;
    OneThread::trmm(side, stored, Diagonal::kUnit, T(1), adjoined ? adjoint(vectors) : vectors, w);
  }
};

template <class T>
struct BlockReflector {
  Direction direction;
  Units<T> units;
  Operand<T> rest;   // of V
  Matrix<T> factor;  // T, of which triangle() is stored

  int64_t count() const { return factor.rows; }
  Triangle triangle() const {
    return direction == Direction::kForward ? Triangle::kUpper : Triangle::kLower;
  }

  // Makes T. Its column for a reflector is -tau T V^H v, with the T and V of those before it in
  // the product; so all products of vectors come first, at once.
  void form_factor(const T* tau) const {
    const int64_t k = count();
    set_columns(Part::kAll, k, {0, k}, T(0), T(1), factor.data, factor.ld);
    units.multiply(Side::kLeft, false, factor);
    units.multiply(Side::kLeft, true, factor);
    OneThread::herk(triangle(), 1, adjoint(rest), 1, factor);
    const bool forward = direction == Direction::kForward;
    for (int64_t step = 0; step < k; ++step) {
      const int64_t j = forward ? step : k - 1 - step;
      const Range before = forward ? Range{0, j} : Range{j + 1, step};
      T* const column = factor.at(before.start, j);
      for (int64_t i = 0; i < step; ++i) column[i] = times(-tau[j], column[i]);
      Kernels<T>::trmv(triangle(), Operation::kPlain, Diagonal::kStored, step,
                       factor.at(before.start, before.start), factor.ld, column, 1);
      factor(j, j) = tau[j];
    }
  }

  // C = H C or C H, or with H^H for an operation other than kPlain. at_units and at_rest are the
  // elements of C that meet these parts of V; work has room for as many as at_units.
  void apply(Side side, Operation operation, const Matrix<T>& at_units, const Matrix<T>& at_rest,
             T* work) const {
    const bool left = side == Side::kLeft;
    const Matrix<T> w{work, at_units.rows, at_units.columns, std::max<int64_t>(1, at_units.rows)};
    copy_columns(Part::kAll, w.rows, {0, w.columns}, at_units.data, at_units.ld, w.data, w.ld);
    units.multiply(side, left, w);
    OneThread::gemm(side, T(1), left ? adjoint(rest) : rest, at_rest, T(1), w);
    const Operand<T> t(factor);
    OneThread::trmm(side, triangle(), Diagonal::kStored, T(1),
                    operation == Operation::kPlain ? t : adjoint(t), w);
    OneThread::gemm(side, T(-1), left ? rest : adjoint(rest), w, T(1), at_rest);
    units.multiply(side, !left, w);
    for (int64_t j = 0; j < w.columns; ++j) {
      for (int64_t i = 0; i < w.rows; ++i) at_units(i, j) -= w(i, j);
    }
  }
};

// The reflectors of a factorization: QR and QL keep them by columns, LQ and RQ by rows.
template <class T>
struct Reflectors {
  Direction direction;
  Storage storage;
  Matrix<const T> stored;
  const T* tau;

  bool forward() const { return direction == Direction::kForward; }
  bool by_columns() const { return storage == Storage::kByColumns; }
  int64_t count() const { return by_columns() ? stored.columns : stored.rows; }
  int64_t order() const { return by_columns() ? stored.rows : stored.columns; }

  // The elements where some of them are not zero.
  Range touched(Range some) const {
    return forward() ? Range{some.start, order() - some.start}
                     : Range{0, order() - count() + some.end()};
  }
  // Some of them, as a factorization of no more than these elements would leave them.
  Reflectors part(Range some) const {
    const Range elements = touched(some);
    return {direction, storage,
            by_columns() ? stored.block(elements, some) : stored.block(some, elements),
            tau + some.start};
  }

  // The elements that meet the units, and the others.
  Range units() const { return {forward() ? 0 : order() - count(), count()}; }
  Range rest() const { return {forward() ? count() : 0, order() - count()}; }

  // All of them as one, with room for its T.
  BlockReflector<T> together(T* factor, int64_t ld) const {
    const Operand<T> v(stored, by_columns() ? Operation::kPlain : kAdjoint<T>);
    return {direction,
            {v.rows_of(units()), by_columns() == forward() ? Triangle::kLower : Triangle::kUpper},
            v.rows_of(rest()),
            {factor, count(), count(), ld}};
  }
};

// The reflectors cut into blocks of a width, whose factors lie side by side.
template <class T>
struct ReflectorBlocks {
  Reflectors<T> all;
  int64_t width;
  T* factors;  // width * all.count() elements

  int64_t count() const { return (all.count() + width - 1) / width; }
  Range range(int64_t block) const {
    return {block * width, std::min(width, all.count() - block * width)};
  }
  // A block as one reflector, or as many as stand first in its product.
  BlockReflector<T> together(Range some) const {
    const int64_t before = some.start % width;
    return all.part(some).together(factors + (some.start - before) * width + before * (width + 1),
                                   width);
  }
  void form_factor(int64_t block) const {
    const Range some = range(block);
    together(some).form_factor(all.tau + some.start);
  }

  // C = H C or C H with such reflectors, or with H^H.
  void apply(Range some, Side side, Operation operation, const Matrix<T>& c, T* work) const {
    const Reflectors<T> part = all.part(some);
    const Matrix<T> touched = elements_of(side, c, all.touched(some));
    together(some).apply(side, operation, elements_of(side, touched, part.units()),
                         elements_of(side, touched, part.rest()), work);
  }
};

}  // namespace dod
