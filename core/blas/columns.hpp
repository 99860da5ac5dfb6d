// Passes over a few neighbouring columns of a matrix at once: the loops behind every routine that
// multiplies a matrix by a vector or updates it by vectors. To them a complex element is two rows.
#pragma once

#include <cstdint>
#include <type_traits>

#include "core/blas/matrix.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/simd.hpp"

namespace dod::core {

// Whether a pass may begin with a short step to an aligned address. That moves the terms of a sum
// to other lanes, so that with a reproducibility mode sums begin in the first row, wherever A lies.
inline bool may_align_sums() { return processor_profile().mode == kBranchOff; }

// Calls step(count, i) for the rows of a pass over columns that begin at a. The short step takes
// whole elements: complex ones can lie half of one off, and then no address is aligned.
template <int kBytes, class T, class Step>
DOD_INLINED inline void each_row(int64_t m, const T* a, bool align, Step step) {
  constexpr int kLanes = kBytes / sizeof(Real<T>);
  constexpr int64_t kWorthAligning = 1024 / sizeof(T);
  int64_t i = 0;
  if (align && m >= kWorthAligning) {
    i = -reinterpret_cast<uintptr_t>(a) % kBytes / sizeof(T) * kParts<T>;
    each_run<kLanes / 2, kParts<T>>(0, i, step);
  }
  each_run<kLanes, kParts<T>>(i, m * kParts<T>, step);
}

// How a pass adds up the sums of a transposed product.
struct Sums {
  bool align = true, conjugate = false;
};

// The dot product whose terms the lanes hold: of complex numbers, products with the second vector
// and with its parts exchanged.
template <class T, int kBytes>
DOD_INLINED inline T add_up(const Lanes<Real<T>, kBytes> (&products)[kParts<T>], bool conjugate) {
  Real<T> same[kParts<T>], crossed[kParts<T>];
  products[0].add_up(same);
  if constexpr (kParts<T> == 1) {
    return same[0];
  } else {
    products[1].add_up(crossed);
    const Real<T> sign = conjugate ? -1 : 1;
    return {same[0] - sign * same[1], crossed[0] + sign * crossed[1]};
  }
}

// y = A factors + beta y where kPlain, and sums = A^T x where kTransposed (conjugate: A^H x), in
// one pass over the kColumns columns of A. What is not asked for needs no arguments, and y is not
// read where beta is 0. The sums begin with y, because what cancels then loses less to rounding;
// y_last adds it to them, for a y that has just been written and that they would wait for.
template <int kBytes, int kColumns, bool kPlain, bool kTransposed, class T>
DOD_INLINED inline void multiply_columns(const Matrix<const T>& a,
                                         std::type_identity_t<const T*> factors,
                                         std::type_identity_t<T*> y,
                                         std::type_identity_t<const T*> x,
                                         std::type_identity_t<T*> sums, Sums how = {},
                                         Real<T> beta = 1, bool y_last = false) {
  using R = Real<T>;
  constexpr int kParts = dod::kParts<T>;
  Lanes<R, kBytes> products[kColumns][kParts];
  each_row<kBytes>(a.rows, a.data, how.align, [&](auto run, int64_t i) DOD_INLINED {
    Lanes<R, kBytes> total[kParts], in[kParts];
    if constexpr (kPlain) {
      if (beta != 0 && !y_last) {
        total[0].template load<run>(reinterpret_cast<R*>(y) + i);
        total[0].lanes *= beta;
      }
    }
    if constexpr (kTransposed) {
      in[0].template load<run>(reinterpret_cast<const R*>(x) + i);
      if constexpr (kParts == 2) in[1] = in[0].swapped();
    }
    for (int c = 0; c < kColumns; ++c) {
      Lanes<R, kBytes> entries;
      entries.template load<run>(reinterpret_cast<const R*>(a.at(0, c)) + i);
      for (int part = 0; part < kParts; ++part) {
        if constexpr (kPlain) {
          total[part].lanes += entries.lanes * reinterpret_cast<const R*>(factors + c)[part];
        }
        if constexpr (kTransposed) products[c][part].lanes += entries.lanes * in[part].lanes;
      }
    }
    if constexpr (kPlain) {
      if constexpr (kParts == 2) total[0].lanes += total[1].turned().lanes;
      if (y_last) {
        Lanes<R, kBytes> before;
        if (beta != 0) before.template load<run>(reinterpret_cast<const R*>(y) + i);
        total[0].lanes += beta * before.lanes;
      }
      total[0].template store<run>(reinterpret_cast<R*>(y) + i);
    }
  });
  if constexpr (kTransposed) {
    for (int c = 0; c < kColumns; ++c) sums[c] = add_up<T>(products[c], how.conjugate);
  }
}

// A = vectors factors + A for the kColumns columns of A: column c takes vectors[v] times
// factors[v][c] of every v.
template <int kBytes, int kColumns, int kVectors, class T>
DOD_INLINED inline void update_columns(const T* const (&vectors)[kVectors],
                                       const T (&factors)[kVectors][kColumns], const Matrix<T>& a) {
  using R = Real<T>;
  constexpr int kParts = dod::kParts<T>;
  each_row<kBytes>(a.rows, a.data, true, [&](auto run, int64_t i) DOD_INLINED {
    Lanes<R, kBytes> in[kVectors][kParts];
    for (int v = 0; v < kVectors; ++v) {
      in[v][0].template load<run>(reinterpret_cast<const R*>(vectors[v]) + i);
      if constexpr (kParts == 2) in[v][1] = in[v][0].turned();
    }
    // All loads come before the stores: where columns lie a multiple of 4 KB apart, processors take
    // the next column's load for one that depends on this column's store.
    Lanes<R, kBytes> total[kColumns];
    for (int c = 0; c < kColumns; ++c) {
      total[c].template load<run>(reinterpret_cast<const R*>(a.at(0, c)) + i);
    }
    for (int c = 0; c < kColumns; ++c) {
      for (int v = 0; v < kVectors; ++v) {
        for (int part = 0; part < kParts; ++part) {
          total[c].lanes += in[v][part].lanes * reinterpret_cast<const R*>(&factors[v][c])[part];
        }
      }
    }
    for (int c = 0; c < kColumns; ++c) {
      total[c].template store<run>(reinterpret_cast<R*>(a.at(0, c)) + i);
    }
  });
}

}  // namespace dod::core
