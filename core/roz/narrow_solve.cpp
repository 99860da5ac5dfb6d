/*
 * Solves with the triangles of a supernodal factor for one right-hand side, going through
 * consecutive supernodes while they are at most kNarrow wide. Each one's width becomes a
 * compile-time constant, and a step made for that width works in the shared vector x. Forward, a
 * supernode solves its own part and then passes products on to the rows below; backward, it
 * gathers from those rows first, so they must be finished. A wider supernode ends the run, and the
 * returned index tells where.
 */
#include "core/roz/narrow_solve.hpp"

#include <algorithm>

#include "core/roz/add_product.hpp"
#include "core/roz/narrow.hpp"
#include "core/roz/pivots.hpp"

namespace dod::roz {
namespace {

#pragma clang fp reassociate(on) contract(fast)

// One of the supernodes.
template <class T, class I>
struct Supernode {
  int64_t width;
  Matrix<const T> diagonal, below;
  const I *rows, *pivots;  // those below, from 1
  T* own;                  // its part of the solution

  DOD_INLINED Supernode(const NarrowRun<T, I>& run, int64_t s, bool upper) {
    const Supernodes<T, I>& f = run.factor;
    // The factor's indices count from 1, s from 0. With xsuper = {1, 4, ...} and xlnz = {1, 6,
    // ...}, supernode 0 has first = 0, width 3 and height 5, which leaves 2 rows below the
    // diagonal block.
    const int64_t first = f.xsuper[s] - 1;
    width = f.xsuper[s + 1] - f.xsuper[s];
    const int64_t height = f.xlnz[first + 1] - f.xlnz[first], rest = height - width;
    if (run.diagonal.data) [[unlikely]] {
      diagonal = run.diagonal, below = run.below;
    } else {
      diagonal = {f.lnz + f.xlnz[first] - 1, width, width, height};
      // U's part is stored transposed, with the rows of `below` standing for columns of U, and
      // packed by itself. L's part continues the columns of the diagonal block and so shares their
      // height.
      below = upper ? Matrix<const T>{f.unz + f.xunz[first] - 1, rest, width, rest}
                    : Matrix<const T>{diagonal.data + width, rest, width, height};
    }
    rows = f.lindx + f.xlindx[s] - 1 + width;
    pivots = run.pivots ? run.pivots + first : nullptr;
    own = run.x + first;
  }
};

template <int kWidth, class I>
DOD_INLINED inline bool moves(const I* pivots) {
  I moved = 0;
#pragma unroll
  // Pivots count from 1 within the supernode: {1, 2, 3} gives 0, {2, 2, 3} gives 3.
  for (int k = 0; k < kWidth; ++k) moved |= pivots[k] ^ I(k + 1);
  return moved != 0;
}
template <class T, class I>
[[gnu::noinline]] void interchange(const I* pivots, int64_t width, T* x) {
  each_interchange(pivots, width, [=](int64_t k, int64_t p) { std::swap(x[k], x[p]); });
}
// The swaps run in opposite order, as they don't commute: pivots {2, 3, 3} swap 0 with 1, then 1
// with 2, so undoing them has to begin with 1 and 2.
template <class T, class I>
[[gnu::noinline]] void undo_interchange(const I* pivots, int64_t width, T* x) {
  each_interchange_backward(pivots, width, [=](int64_t k, int64_t p) { std::swap(x[k], x[p]); });
}

// x = A^-1 x from the first row on or, for an upper triangle, from the last one.
template <int kWidth, bool kUpper, bool kTransposed, bool kUnit, class T>
DOD_INLINED inline void divide(const Matrix<const T>& a, T (&x)[kWidth]) {
  T inverse[kWidth];  // at hand before x comes to them
  for (int j = 0; j < kWidth && !kUnit; ++j) inverse[j] = T(1) / a(j, j);
#pragma unroll
  for (int step = 0; step < kWidth; ++step) {
    const int j = kUpper ? kWidth - 1 - step : step;
    if constexpr (!kUnit) x[j] = times(x[j], inverse[j]);
#pragma unroll
    // Once x[j] is final, its multiples leave the rows still to come. In an upper triangle of
    // width 3, j = 2 changes rows 1 and 0, then j = 1 changes row 0.
    for (int left = step + 1; left < kWidth; ++left) {
      const int i = kUpper ? kWidth - 1 - left : left;
      add_product(x[i], -(kTransposed ? a(j, i) : a(i, j)), x[j]);
    }
  }
}
// The same with the panel's upper triangle or its lower one, which alone can have ones on its
// diagonal.
template <int kWidth, bool kBackward, bool kUpper, class T>
DOD_INLINED inline void divide(const Matrix<const T>& a, bool unit, T (&x)[kWidth]) {
  if constexpr (kUpper) {
    // Forward solves with U transposed and backward with U itself; for L it is the other way
    // round. Thus only the chosen triangle of the block is read, and `unit` has no effect on U.
    divide<kWidth, kBackward, !kBackward, false>(a, x);
  } else if (unit) {
    divide<kWidth, kBackward, kBackward, true>(a, x);
  } else {
    divide<kWidth, kBackward, kBackward, false>(a, x);
  }
}

// How many rows are multiplied side by side. Complex ones take less time one by one.
template <class T>
constexpr int kRows = kParts<T> == 1 ? 32 / sizeof(T) : 1;

template <int kWidth, bool kUpper, class T, class I>
DOD_INLINED inline void forward(const NarrowRun<T, I>& run, const Supernode<T, I>& s) {
  if (s.pivots && moves<kWidth>(s.pivots)) [[unlikely]]
    interchange(s.pivots, kWidth, s.own);
  T own[kWidth];
  std::copy_n(s.own, kWidth, own);
  divide<kWidth, false, kUpper>(s.diagonal, run.unit, own);
  std::copy_n(own, kWidth, s.own);
  const Matrix<const T> below = s.below;
  // Products are summed in a buffer first, so that the vectorized loop has no scattered stores. It
  // assumes that the buffer doesn't overlap the panel.
  T* const products = run.products;
#pragma clang loop vectorize(assume_safety) vectorize_width(kRows<T>) interleave_count(1)
  for (int64_t i = 0; i < below.rows; ++i) {
    T sum{};
#pragma unroll
    for (int j = 0; j < kWidth; ++j) add_product(sum, below(i, j), own[j]);
    products[i] = sum;
  }
  const I* const rows = s.rows;
  // Rows count from 1: with end = 10, row 10 goes to x[9] and row 11 to `owed`. The search from
  // the back needs all rows past the end to be last in the list.
  int64_t inside = below.rows;
  while (inside > 0 && rows[inside - 1] > run.end) --inside;
  for (int64_t i = 0; i < inside; ++i) run.x[rows[i] - 1] -= products[i];
  // These sums keep a positive sign, so they still have to be subtracted from x later.
  for (int64_t i = inside; i < below.rows; ++i) run.owed[run.place[rows[i] - 1]] += products[i];
}

template <int kWidth, bool kUpper, class T, class I>
DOD_INLINED inline void backward(const NarrowRun<T, I>& run, const Supernode<T, I>& s) {
  const Matrix<const T> below = s.below;
  const I* const rows = s.rows;
  T own[kWidth] = {};
#pragma clang loop vectorize(assume_safety) vectorize_width(kRows<T>) interleave_count(1)
  for (int64_t i = 0; i < below.rows; ++i) {
    // Even rows past `end` are read from x here; `place` and `owed` play no part backward.
    const T value = run.x[rows[i] - 1];
#pragma unroll
    for (int j = 0; j < kWidth; ++j) add_product(own[j], below(i, j), value);
  }
  for (int j = 0; j < kWidth; ++j) own[j] = s.own[j] - own[j];
  divide<kWidth, true, kUpper>(s.diagonal, run.unit, own);
  std::copy_n(own, kWidth, s.own);
  // Forward interchanges before it divides, so backward has to do it after.
  if (s.pivots && moves<kWidth>(s.pivots)) [[unlikely]]
    undo_interchange(s.pivots, kWidth, s.own);
}

// Calls work(width) with a constant, and returns true, if the width is one of these numbers and 1.
template <int... i, class Work>
DOD_INLINED inline bool with_width(int64_t width, std::integer_sequence<int, i...>, Work work) {
  // The sequence counts from 0, hence i + 1. The fold stops at the first match; a width above
  // kNarrow has none and gives false without a call.
  return ((width == i + 1 && (work(std::integral_constant<int, i + 1>()), true)) || ...);
}
using Widths = std::make_integer_sequence<int, kNarrow>;

template <bool kUpper, class T, class I>
DOD_INLINED inline int64_t run_forward(const NarrowRun<T, I>& given) {
  const NarrowRun<T, I> run = given;  // a copy, which no store can change
  int64_t s = run.supernodes.start;
  for (; s < run.supernodes.end(); ++s) {
    const Supernode<T, I> some(run, s, kUpper);
    const auto solve = [&](auto width) DOD_INLINED { forward<width, kUpper>(run, some); };
    if (!with_width(some.width, Widths(), solve)) break;
  }
  return s;
}
template <bool kUpper, class T, class I>
DOD_INLINED inline int64_t run_backward(const NarrowRun<T, I>& given) {
  const NarrowRun<T, I> run = given;
  int64_t s = run.supernodes.end();
  for (; s > run.supernodes.start; --s) {
    const Supernode<T, I> some(run, s - 1, kUpper);
    const auto solve = [&](auto width) DOD_INLINED { backward<width, kUpper>(run, some); };
    if (!with_width(some.width, Widths(), solve)) break;
  }
  // Supernodes from s on are done. If s is still above the start, s - 1 was too wide and is
  // untouched.
  return s;
}

// Compiled for one instruction set. Larger registers than those of AVX2 save no time here.
#define KERNELS(Name)                                                        \
  template <class T, class I>                                                \
  struct Name {                                                              \
    static int64_t forward(const NarrowRun<T, I>& run) {                     \
      return run.upper ? run_forward<true>(run) : run_forward<false>(run);   \
    }                                                                        \
    static int64_t backward(const NarrowRun<T, I>& run) {                    \
      return run.upper ? run_backward<true>(run) : run_backward<false>(run); \
    }                                                                        \
    static constexpr NarrowSolve<T, I> kKernels{forward, backward};          \
  };
// The inlined templates above take on the instruction set of the struct that calls them. One that
// stayed out of line, as interchange does, wouldn't.
KERNELS(Baseline)
DOD_TARGET_AVX2
KERNELS(Avx2)
DOD_TARGET_END

template <class T, class I>
const NarrowSolve<T, I>* for_processor() {
  return processor_profile().code_path >= kAvx2 ? &Avx2<T, I>::kKernels : &Baseline<T, I>::kKernels;
}

}  // namespace
}  // namespace dod::roz

#define EXPORT(p, T)                                                           \
  const dod::roz::NarrowSolve<T, int64_t>* dod_roz_x##p##narrow_solve() {      \
    return dod::roz::for_processor<T, int64_t>();                              \
  }                                                                            \
  const dod::roz::NarrowSolve<T, int32_t>* dod_roz_lp64_x##p##narrow_solve() { \
    return dod::roz::for_processor<T, int32_t>();                              \
  }
DOD_FOR_EACH_TYPE(EXPORT)
