// Copies, sums and transpositions of one matrix on one thread.
#include <dod/trans.h>

#include <algorithm>

#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"
#include "core/service/simd.hpp"
#include "core/trans/letters.hpp"

namespace dod {
namespace {

// How far apart the neighbours within a column and within a row are.
struct Steps {
  int64_t row, column;

  Steps turned() const { return {column, row}; }
};

Steps steps(bool row_major, uint64_t ld, uint64_t stride = 1) {
  const Steps by_columns = {int64_t(stride), int64_t(ld)};
  return row_major ? by_columns.turned() : by_columns;
}

// What happens to each element on its way.
template <class T>
struct Factor {
  T alpha;
  bool conjugated;

  bool keeps() const { return alpha == T(1) && !conjugated; }

  T operator()(T x) const {
    x = Conjugation<T>(conjugated)(x);
    return alpha == T(1) ? x : scaled(alpha, x);
  }

  void exchange(T& x, T& y) const {
    const T first = (*this)(x);
    x = (*this)(y);
    y = first;
  }

  // As for single elements, to the last bit: which ones those are depends on the threads.
  template <class Register>
  DOD_INLINED void apply(Register& x) const {
#pragma clang fp contract(off)
    if constexpr (kParts<T> == 2) {
      if (conjugated) {
        for (int i = 1; i < Register::kCount; i += 2) x.lanes[i] = -x.lanes[i];
      }
      const auto times_i = x.turned().lanes;
      x.lanes *= alpha.real();
      if (alpha.imag() != 0) x.lanes += alpha.imag() * times_i;
    } else {
      x.lanes *= alpha;
    }
  }
};

// Tiles of a matrix stay in the cache, and so do the addresses of their rows.
constexpr int64_t kTile = 32;

template <class Visit>
void each_tile(int64_t rows, int64_t columns, Visit visit) {
  for (int64_t j = 0; j < columns; j += kTile) {
    for (int64_t i = 0; i < rows; i += kTile) {
      visit(i, std::min(i + kTile, rows), j, std::min(j + kTile, columns));
    }
  }
}

// b(j, i) = a(i, j), both with contiguous columns: squares of elements turn round in registers. The
// way leads down a strip of few columns, each of which the processor then fetches ahead.
template <bool kStreams, class T>
void transpose_strips(int64_t rows, int64_t columns, Factor<T> factor, const T* a, int64_t lda,
                      T* b, int64_t ldb) {
  run_on_processor([=](auto bytes) DOD_INLINED {
    using R = Real<T>;
    constexpr int kUnit = kParts<T>, kSide = bytes / sizeof(T);
    constexpr int64_t kStrip = kStreams ? 32 : 64;  // what was measured to be fastest
    const bool keeps = factor.keeps();
    for (int64_t j0 = 0; j0 < columns; j0 += kStrip) {
      const int64_t j_end = std::min(j0 + kStrip, columns);
      int64_t i = 0;
      for (; i + kSide <= rows; i += kSide) {
        int64_t j = j0;
        for (; j + kSide <= j_end; j += kSide) {
          Lanes<R, bytes> square[kSide];
#pragma unroll
          for (int k = 0; k < kSide; ++k) {
            square[k].template load<kSide * kUnit>(
                reinterpret_cast<const R*>(a + i + (j + k) * lda));
            if (!keeps) factor.apply(square[k]);
          }
          transpose<kUnit>(square);
#pragma unroll
          for (int k = 0; k < kSide; ++k) {
            R* to = reinterpret_cast<R*>(b + j + (i + k) * ldb);
            if constexpr (kStreams) {
              using Vector = typename Lanes<R, bytes>::Vector;
              __builtin_nontemporal_store(square[k].lanes, reinterpret_cast<Vector*>(to));
            } else {
              square[k].template store<kSide * kUnit>(to);
            }
          }
        }
        for (; j < j_end; ++j) {
          for (int k = 0; k < kSide; ++k) b[j + (i + k) * ldb] = factor(a[i + k + j * lda]);
        }
      }
      for (; i < rows; ++i) {
        for (int64_t j = j0; j < j_end; ++j) b[j + i * ldb] = factor(a[i + j * lda]);
      }
    }
  });
}

// How many elements of each column stand before the first cache line that begins with one; -1 where
// columns differ in that.
template <class T>
int64_t elements_before_line(const T* a, int64_t ld) {
  constexpr int64_t kLineBytes = 64;
  const int64_t before_line = -reinterpret_cast<intptr_t>(a) & (kLineBytes - 1);
  return ld * sizeof(T) % kLineBytes || before_line % sizeof(T) ? -1 : before_line / sizeof(T);
}

// A large result goes past the caches: its lines need not be read before they are overwritten. That
// takes whole lines, so that all columns of b must begin at the same place within one.
template <class T>
void transpose_columns(int64_t rows, int64_t columns, Factor<T> factor, const T* a, int64_t lda,
                       T* b, int64_t ldb) {
  constexpr int64_t kLargeBytes = 4 << 20;
  const int64_t before_line = elements_before_line(b, ldb);
  if (rows * columns * int64_t(sizeof(T)) < kLargeBytes || before_line < 0) {
    return transpose_strips<false>(rows, columns, factor, a, lda, b, ldb);
  }
  const int64_t head = std::min(before_line, columns);
  transpose_strips<false>(rows, head, factor, a, lda, b, ldb);
  transpose_strips<true>(rows, columns - head, factor, a + head * lda, lda, b + head, ldb);
  __builtin_ia32_sfence();
}

// Element (i, j) of a goes to (i, j) of b, as the steps of each lead there.
template <class T>
void copy(int64_t rows, int64_t columns, Factor<T> factor, const T* a, Steps from, T* b, Steps to) {
  if (from.column < from.row) {
    std::swap(rows, columns);
    from = from.turned();
    to = to.turned();
  }
  if (from.row == 1 && to.row == 1) {
    for (int64_t j = 0; j < columns; ++j) {
      const T* x = a + j * from.column;
      T* y = b + j * to.column;
      if (factor.keeps()) {
        std::copy_n(x, rows, y);
      } else {
        std::transform(x, x + rows, y, factor);
      }
    }
  } else if (from.row == 1 && to.column == 1) {
    transpose_columns(rows, columns, factor, a, from.column, b, to.row);
  } else {
    each_tile(rows, columns, [=](int64_t i0, int64_t i_end, int64_t j0, int64_t j_end) {
      for (int64_t j = j0; j < j_end; ++j) {
        for (int64_t i = i0; i < i_end; ++i) {
          b[i * to.row + j * to.column] = factor(a[i * from.row + j * from.column]);
        }
      }
    });
  }
}

template <class T>
void omatcopy2(int32_t ordering, int32_t trans, int64_t rows, int64_t columns, T alpha, const T* a,
               uint64_t lda, uint64_t stridea, T* b, uint64_t ldb, uint64_t strideb) {
  if (!is_ordering(ordering) || !is_operation(trans)) return;
  const bool row_major = is_row_major(ordering);
  const Steps to = steps(row_major, ldb, strideb);
  copy(rows, columns, Factor<T>{alpha, is_conjugated(trans)}, a, steps(row_major, lda, stridea), b,
       is_transposed(trans) ? to.turned() : to);
}

// One of two matrices that are added.
template <class T>
struct Summand {
  const T* a;
  Steps steps;
  Factor<T> factor;

  bool lies_across() const { return steps.row != 1; }

  // A square of elements from (i, j) on, by columns.
  template <int kSide, class R, int kBytes>
  DOD_INLINED void load(int64_t i, int64_t j, Lanes<R, kBytes> (&square)[kSide]) const {
    const int64_t step = lies_across() ? steps.row : steps.column;
    const T* first = a + i * steps.row + j * steps.column;
#pragma unroll
    for (int k = 0; k < kSide; ++k) {
      square[k].template load<kSide * kParts<T>>(reinterpret_cast<const R*>(first + k * step));
      if (!factor.keeps()) factor.apply(square[k]);
    }
    if (lies_across()) transpose<kParts<T>>(square);
  }
};

// c = a + b in whole squares of elements. Returns how many rows and columns they fill.
template <class T>
Steps add_squares(int64_t rows, int64_t columns, const Summand<T>& a, const Summand<T>& b, T* c,
                  int64_t ldc) {
  return run_on_processor([=](auto bytes) DOD_INLINED {
    using R = Real<T>;
    constexpr int kSide = bytes / sizeof(T);
    constexpr int64_t kStrip = 256;  // what was measured to be fastest
    const Steps whole = {rows / kSide * kSide, columns / kSide * kSide};
    for (int64_t i0 = 0; i0 < whole.row; i0 += kStrip) {
      for (int64_t j = 0; j < whole.column; j += kSide) {
        for (int64_t i = i0; i < std::min(i0 + kStrip, whole.row); i += kSide) {
          Lanes<R, bytes> x[kSide], y[kSide];
          a.load(i, j, x);
          b.load(i, j, y);
#pragma unroll
          for (int k = 0; k < kSide; ++k) {
            x[k].lanes += y[k].lanes;
            x[k].template store<kSide * kParts<T>>(reinterpret_cast<R*>(c + i + (j + k) * ldc));
          }
        }
      }
    }
    return whole;
  });
}

template <class T>
void omatadd(int32_t ordering, int32_t transa, int32_t transb, int64_t rows, int64_t columns,
             T alpha, const T* a, uint64_t lda, T beta, const T* b, uint64_t ldb, T* c,
             uint64_t ldc) {
  const bool row_major = is_row_major(ordering);
  const auto operand = [=](int32_t trans, uint64_t ld) {
    const Steps plain = steps(row_major, ld);
    return is_transposed(trans) ? plain.turned() : plain;
  };
  Steps to = steps(row_major, ldc), from_a = operand(transa, lda), from_b = operand(transb, ldb);
  if (row_major) {
    std::swap(rows, columns);
    to = to.turned(), from_a = from_a.turned(), from_b = from_b.turned();
  }
  const Factor<T> of_a = {alpha, is_conjugated(transa)}, of_b = {beta, is_conjugated(transb)};
  const auto add = [=](int64_t i0, int64_t i_end, int64_t j0, int64_t j_end) DOD_INLINED {
    for (int64_t j = j0; j < j_end; ++j) {
      for (int64_t i = i0; i < i_end; ++i) {
        c[i + j * to.column] = of_a(a[i * from_a.row + j * from_a.column]) +
                               of_b(b[i * from_b.row + j * from_b.column]);
      }
    }
  };
  const Summand<T> x = {a, from_a, of_a}, y = {b, from_b, of_b};
  // Up to a certain size, and along real columns, single elements take less time.
  constexpr int64_t kLeast = 64 / sizeof(T);
  const bool along = kParts<T> == 1 && !x.lies_across() && !y.lies_across();
  if (std::min(rows, columns) < kLeast || along) {
    return each_tile(rows, columns, add);
  }
  const Steps done = add_squares(rows, columns, x, y, c, to.column);
  add(done.row, rows, 0, done.column);
  each_tile(rows, columns - done.column, [=](int64_t i0, int64_t i_end, int64_t j0, int64_t j_end) {
    add(i0, i_end, done.column + j0, done.column + j_end);
  });
}

// ---- In place

// Columns move to another leading dimension, in the order in which none falls on one that waits.
template <class T>
void move_columns(int64_t rows, int64_t columns, Factor<T> factor, T* a, int64_t from, int64_t to) {
  if (to <= from) {
    for (int64_t j = 0; j < columns; ++j) {
      for (int64_t i = 0; i < rows; ++i) a[i + j * to] = factor(a[i + j * from]);
    }
  } else {
    for (int64_t j = columns; j-- > 0;) {
      for (int64_t i = rows; i-- > 0;) a[i + j * to] = factor(a[i + j * from]);
    }
  }
}

// Squares of elements turn round in registers, each with its mirror image. Returns how many rows
// and columns they fill.
template <class T>
int64_t transpose_squares(int64_t n, Factor<T> factor, T* a, int64_t ld) {
  return run_on_processor([=](auto bytes) DOD_INLINED {
    using R = Real<T>;
    constexpr int kSide = bytes / sizeof(T), kLanes = kSide * kParts<T>;
    using Square = Lanes<R, bytes>[kSide];
    const bool keeps = factor.keeps();
    const auto load = [=](int64_t i, int64_t j, Square& square) DOD_INLINED {
#pragma unroll
      for (int k = 0; k < kSide; ++k) {
        square[k].template load<kLanes>(reinterpret_cast<const R*>(a + i + (j + k) * ld));
        if (!keeps) factor.apply(square[k]);
      }
      transpose<kParts<T>>(square);
    };
    const auto store = [=](int64_t i, int64_t j, const Square& square) DOD_INLINED {
#pragma unroll
      for (int k = 0; k < kSide; ++k) {
        square[k].template store<kLanes>(reinterpret_cast<R*>(a + i + (j + k) * ld));
      }
    };
    // The way leads down strips of few columns, on a slant: processors hold back a load whose
    // address ends like that of a store before it. Where columns lie about a power of two apart,
    // neighbours in a row, in a column or on one of the diagonals are alike in that.
    constexpr int64_t kStrip = 64, kAlike = 4096 / bytes;
    const int64_t slope = ld % kAlike < kAlike / 2 ? 1 : -1, whole = n / kSide * kSide;
    for (int64_t j0 = 0; j0 < whole; j0 += kStrip) {
      const int64_t j_end = std::min(j0 + kStrip, whole);
      for (int64_t front = j0; front < whole + j_end - j0; front += kSide) {
        for (int64_t j = j0; j < j_end; j += kSide) {
          const int64_t i = front + slope * (j - j0);
          if (i < j || i >= whole) continue;
          Square below, above;
          load(i, j, below);
          load(j, i, above);
          store(i, j, above);
          store(j, i, below);
        }
      }
    }
    return whole;
  });
}

template <class T>
void transpose_square(int64_t n, Factor<T> factor, T* a, int64_t ld) {
  // Squares that fill whole cache lines, between single elements at the top and at the bottom. Up
  // to a certain size these take less time.
  constexpr int64_t kLeast = 192 / sizeof(T);
  int64_t first = 0, end = 0;
  if (n >= kLeast) {
    first = std::max<int64_t>(elements_before_line(a, ld), 0);
    end = first + transpose_squares(n - first, factor, a + first * (ld + 1), ld);
  }
  for (int64_t i = 0; first > 0 && i < n; ++i) {
    for (int64_t j = 0; j < std::min(first, i + 1); ++j)
      factor.exchange(a[i + j * ld], a[j + i * ld]);
  }
  for (int64_t j = first; j < n; ++j) {
    for (int64_t i = std::max(end, j); i < n; ++i) factor.exchange(a[i + j * ld], a[j + i * ld]);
  }
}

// Without other memory. Each place of the result gets its element, whose own place then waits for
// another one. Such a chain begins where nothing stood, or is closed; then its first place begins
// it.
template <class T>
void transpose_by_chains(int64_t rows, int64_t columns, Factor<T> factor, T* a, int64_t from,
                         int64_t to) {
  // Where the element for a place stands; -1 where the result has none.
  const auto source = [=](int64_t place) {
    const int64_t i = place / to, j = place % to;
    return i < rows && j < columns ? i + j * from : -1;
  };
  const auto fill = [=](int64_t place, int64_t end) {
    for (int64_t next; (next = source(place)) != end; place = next) a[place] = factor(a[next]);
    return place;
  };
  for (int64_t i = 0; i < rows; ++i) {
    for (int64_t j = 0; j < columns; ++j) {
      const int64_t first = j + i * to;
      if (first % from >= rows || first / from >= columns) {
        fill(first, -1);
        continue;
      }
      int64_t place = source(first);
      while (place > first) place = source(place);
      if (place < first) continue;
      const T moved = factor(a[first]);
      a[fill(first, first)] = moved;
    }
  }
}

template <class T>
void imatcopy(int32_t ordering, int32_t trans, int64_t rows, int64_t columns, T alpha, T* a,
              int64_t lda, int64_t ldb) {
  if (!is_ordering(ordering) || !is_operation(trans)) return;
  if (is_row_major(ordering)) std::swap(rows, columns);
  const Factor<T> factor = {alpha, is_conjugated(trans)}, keep = {T(1), false};
  if (!is_transposed(trans)) return move_columns(rows, columns, factor, a, lda, ldb);
  if (rows == columns && lda == ldb) return transpose_square(rows, factor, a, lda);
  if (const Buffer<T> turned = allocate<T>(rows * columns)) {
    copy(rows, columns, factor, a, {1, lda}, turned.get(), {columns, 1});
    copy(columns, rows, keep, turned.get(), {1, columns}, a, {1, ldb});
  } else {
    transpose_by_chains(rows, columns, factor, a, lda, ldb);
  }
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                               \
  void dod_trans_dod_##p##imatcopy(int32_t ordering, int32_t trans, uint64_t rows, uint64_t cols,  \
                                   T alpha, T* AB, uint64_t lda, uint64_t ldb) {                   \
    dod::imatcopy<T>(ordering, trans, rows, cols, alpha, AB, lda, ldb);                            \
  }                                                                                                \
  void dod_trans_dod_##p##omatcopy(int32_t ordering, int32_t trans, uint64_t rows, uint64_t cols,  \
                                   T alpha, const T* A, uint64_t lda, T* B, uint64_t ldb) {        \
    dod::omatcopy2(ordering, trans, rows, cols, alpha, A, lda, 1, B, ldb, 1);                      \
  }                                                                                                \
  void dod_trans_dod_##p##omatcopy2(int32_t ordering, int32_t trans, uint64_t rows, uint64_t cols, \
                                    T alpha, const T* A, uint64_t lda, uint64_t stridea, T* B,     \
                                    uint64_t ldb, uint64_t strideb) {                              \
    dod::omatcopy2(ordering, trans, rows, cols, alpha, A, lda, stridea, B, ldb, strideb);          \
  }                                                                                                \
  void dod_trans_dod_##p##omatadd(int32_t ordering, int32_t transa, int32_t transb, uint64_t rows, \
                                  uint64_t cols, T alpha, const T* A, uint64_t lda, T beta,        \
                                  const T* B, uint64_t ldb, T* C, uint64_t ldc) {                  \
    dod::omatadd(ordering, transa, transb, rows, cols, alpha, A, lda, beta, B, ldb, C, ldc);       \
  }
DOD_FOR_EACH_TYPE(EXPORT)
