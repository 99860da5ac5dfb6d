// One run of plane rotations on all vectors of a matrix. The element that a rotation hands on to
// the next one stays in registers.
#pragma once

#include <algorithm>
#include <cstdint>

#include "core/blas/matrix.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/simd.hpp"

namespace dod {

inline Range common_part(Range a, Range b) {
  const int64_t start = std::max(a.start, b.start);
  return {start, std::max<int64_t>(0, std::min(a.end(), b.end()) - start)};
}

// Rotation i turns columns i and i + 1 of a matrix:
//   x_i = c_i x_i + conj(s_i) x_i+1,  x_i+1 = c_i x_i+1 - s_i x_i.
// Seen as a product from the right, its adjoint from the left does the same to rows, with s_i in
// place of conj(s_i). A sequence takes its planes in ascending or in descending order.
template <class T>
struct RotationSequence {
  Range planes;
  bool ascending;
  const Real<T>* c;  // of plane i at c[i]
  const T* s;
  bool opposite = false;  // every s has the other sign
  // Before them, one column is multiplied by a factor.
  int64_t scaled = 0;
  T factor = T(1);

  RotationSequence within(Range some) const {
    RotationSequence part = *this;
    part.planes = common_part(planes, some);
    return part;
  }
  // The same for a matrix that begins with a later column.
  RotationSequence seen_from(int64_t column) const {
    RotationSequence moved = *this;
    moved.planes.start -= column;
    moved.scaled -= column;
    moved.c += column;
    moved.s += column;
    return moved;
  }

  // The planes in their order, and what turns the element handed on and the next one: the first
  // is finished as c carried + t next, and c next - conj(t) carried is handed on.
  int64_t plane(int64_t turn) const {
    return ascending ? planes.start + turn : planes.end() - 1 - turn;
  }
  T turn_by(int64_t plane) const {
    const T sine = opposite ? -s[plane] : s[plane];
    return ascending ? Conjugation<T>(true)(sine) : -sine;
  }
};

// A factor t that all lanes share.
template <class T, int kBytes>
struct SharedFactor {
  using Register = Lanes<Real<T>, kBytes>;
  using Vector = typename Register::Vector;
  Vector re, im;

  DOD_INLINED explicit SharedFactor(T t) {
    if constexpr (kParts<T> == 1) {
      re = Vector(t);
    } else {
      re = Vector(t.real());
      for (int i = 0; i < Register::kCount; ++i) im[i] = i % 2 ? t.imag() : -t.imag();
    }
  }
  // c x + t y and c x - conj(t) y.
  DOD_INLINED Register plus(Real<T> c, const Register& x, const Register& y) const {
    if constexpr (kParts<T> == 1) {
      return {c * x.lanes + re * y.lanes};
    } else {
      return {c * x.lanes + re * y.lanes + im * y.swapped().lanes};
    }
  }
  DOD_INLINED Register minus_adjoint(Real<T> c, const Register& x, const Register& y) const {
    if constexpr (kParts<T> == 1) {
      return {c * x.lanes - re * y.lanes};
    } else {
      return {c * x.lanes - re * y.lanes + im * y.swapped().lanes};
    }
  }
};

// The sequence on the columns of x.
template <class T>
void turn_columns(const RotationSequence<T>& sequence, const Matrix<T>& x) {
  if (sequence.planes.length <= 0 || x.rows <= 0) return;
  run_on_processor([=](auto bytes) DOD_INLINED {
    using R = Real<T>;
    constexpr int kBytes = bytes, kLanes = kBytes / sizeof(R);
    // Four registers hide the time that a result takes.
    each_run<4 * kLanes, kParts<T>>(0, x.rows * kParts<T>, [&](auto run, int64_t i) DOD_INLINED {
      constexpr int kRun = run, kPart = std::min(kRun, kLanes), kRegisters = kRun / kPart;
      const auto column = [&](int64_t j) { return reinterpret_cast<R*>(x.at(0, j)) + i; };
      const int64_t first = sequence.plane(0), step = sequence.ascending ? 1 : -1;
      int64_t done = sequence.ascending ? first : first + 1;
      Lanes<R, kBytes> carried[kRegisters];
#pragma unroll
      for (int r = 0; r < kRegisters; ++r) {
        carried[r].template load<kPart>(column(done) + r * kPart);
      }
      for (int64_t turn = 0; turn < sequence.planes.length; ++turn, done += step) {
        const int64_t plane = first + turn * step;
        const R c = sequence.c[plane];
        const SharedFactor<T, kBytes> t(sequence.turn_by(plane));
        R *const from = column(done + step), *const to = column(done);
#pragma unroll
        for (int r = 0; r < kRegisters; ++r) {
          Lanes<R, kBytes> next;
          next.template load<kPart>(from + r * kPart);
          t.plus(c, carried[r], next).template store<kPart>(to + r * kPart);
          carried[r] = t.minus_adjoint(c, next, carried[r]);
        }
      }
#pragma unroll
      for (int r = 0; r < kRegisters; ++r) {
        carried[r].template store<kPart>(column(done) + r * kPart);
      }
    });
  });
}

// The adjoint of the sequence on the rows of x.
template <class T>
void turn_rows(const RotationSequence<T>& sequence, const Matrix<T>& x) {
  if (sequence.planes.length <= 0) return;
  // Several columns hide the time that a result takes.
  each_run<8>(0, x.columns, [&](auto run, int64_t j) {
    constexpr int kRun = run;
    const int64_t step = sequence.ascending ? 1 : -1;
    int64_t done = sequence.plane(0) + (sequence.ascending ? 0 : 1);
    T carried[kRun];
    for (int r = 0; r < kRun; ++r) carried[r] = x(done, j + r);
    for (int64_t turn = 0; turn < sequence.planes.length; ++turn, done += step) {
      const int64_t plane = sequence.plane(turn);
      const Real<T> c = sequence.c[plane];
      const T t = sequence.turn_by(plane), conjugate = Conjugation<T>(true)(t);
      for (int r = 0; r < kRun; ++r) {
        const T next = x(done + step, j + r);
        x(done, j + r) = c * carried[r] + times(conjugate, next);
        carried[r] = c * next - times(t, carried[r]);
      }
    }
    for (int r = 0; r < kRun; ++r) x(done, j + r) = carried[r];
  });
}

// All of the sequence on the columns of x, or its adjoint on the rows.
template <class T>
void turn(Side side, const RotationSequence<T>& sequence, const Matrix<T>& x) {
  if (sequence.factor != T(1)) {
    const T factor = Conjugation<T>(side == Side::kLeft)(sequence.factor);
    const Matrix<T> scaled = elements_of(side, x, {sequence.scaled, 1});
    for (int64_t j = 0; j < scaled.columns; ++j) {
      for (int64_t i = 0; i < scaled.rows; ++i) scaled(i, j) = times(factor, scaled(i, j));
    }
  }
  side == Side::kLeft ? turn_rows(sequence, x) : turn_columns(sequence, x);
}

}  // namespace dod
