// The BSR kernels: a few rows of every block at a time, times a few columns in vector registers.
// Each element type has a source of its own that stamps them.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <type_traits>
#include <utility>

#include "core/lapack/kernels.hpp"
#include "core/service/buffer.hpp"
#include "core/spblas/bsr.hpp"
#include "core/spblas/columns.hpp"
#include "core/spblas/reach.hpp"
#include "core/spblas/terms.hpp"

namespace dod {
namespace {

// How the elements of a block lie.
struct Steps {
  int64_t size, row_step, column_step;

  template <class T, class I>
  explicit Steps(const Bsr<T, I>& a)
      : size(a.size), row_step(a.by_rows ? a.size : 1), column_step(a.by_rows ? 1 : a.size) {}
};

// Calls work(block, rows, start) for the rows of a block, at most four at a time; rows is constant.
template <class T, class I, class Work>
DOD_INLINED inline void for_runs(const Bsr<T, I>& a, Work work) {
  const Steps steps(a);
  const auto run = [&](auto rows, int64_t start) DOD_INLINED { work(steps, rows, start); };
  // A block of three is the most frequent one.
  if (a.size == 3) return run(std::integral_constant<int, 3>(), 0);
  each_run<4>(0, a.size, run);
}

// Calls run with the size of the blocks as a constant, where it is 2 to kLargest. Else false.
template <int kLargest, class Run>
DOD_INLINED inline bool with_size(int64_t size, Run run) {
  if (size == kLargest) return run(std::integral_constant<int, kLargest>()), true;
  if constexpr (kLargest > 2) return with_size<kLargest - 1>(size, run);
  return false;
}

struct BlockTerms : Terms {
  bool cuts;   // whether the triangle cuts through the blocks on the diagonal
  bool whole;  // whether these count as a whole

  template <class T, class I>
  BlockTerms(const Variant& v, const Bsr<T, I>& a)
      : Terms(v, a.diagonal_rows()),
        cuts(v.structure != Structure::kGeneral && !a.whole_diagonal),
        whole(v.structure == Structure::kGeneral || (a.whole_diagonal && stored_diagonal)) {}

  DOD_INLINED bool counts(int64_t row, int64_t column) const {
    return row == column ? whole : column < row ? lower : upper;
  }
};

// Calls visit(column, values) for the blocks of a block row that count as a whole.
template <class T, class I, class Visit>
DOD_INLINED inline void for_blocks(const BlockTerms& terms, const Bsr<T, I>& a, int64_t block_row,
                                   Visit visit) {
  for (int64_t entry = a.blocks.begin(block_row), end = a.blocks.end(block_row); entry < end;
       ++entry) {
    const int64_t column = a.blocks.column(entry);
    if (terms.counts(block_row, column)) visit(column * a.size, a.block(entry));
  }
}

// Rows of y := alpha M x + beta y, out of the whole blocks of one block row.
template <int kRows, int kWidth, class T, class I>
DOD_INLINED inline void gather_rows(const BlockTerms& terms, const Bsr<T, I>& a, int64_t block_row,
                                    const Steps& block, int64_t start, T alpha, const auto& x,
                                    T beta, const auto& y) {
  const Conjugation<T> conjugated(terms.gathered_conjugate);
  const int64_t first = block_row * a.size + start;
  Sum<T, kWidth> sums[kRows] = {};
  for_blocks(terms, a, block_row, [&](int64_t column, const T* values) DOD_INLINED {
    values += start * block.row_step;
    for (int64_t j = 0; j < block.size; ++j) {
      const Elements<T, kWidth> other = x[column + j];
#pragma unroll
      for (int i = 0; i < kRows; ++i) {
        sums[i].add(conjugated(values[i * block.row_step + j * block.column_step]), other);
      }
    }
  });
#pragma unroll
  for (int i = 0; i < kRows; ++i) {
    Sum<T, kWidth> result;
    result.add(alpha, sums[i].total());
    // With beta 0 the old value takes no part: it may be NaN.
    if (beta != T{}) result.add(beta, y[first + i]);
    y.put(first + i, result.total());
  }
}

// Adds what rows of one block row scatter into y; with kGathers also what they gather, as a
// mirrored triangle does both.
template <bool kGathers, int kRows, int kWidth, class T, class I>
DOD_INLINED inline void scatter_rows(const BlockTerms& terms, const Bsr<T, I>& a, int64_t block_row,
                                     const Steps& block, int64_t start, T alpha, const auto& x,
                                     const auto& y) {
  const Conjugation<T> gathered(terms.gathered_conjugate), scattered(terms.scattered_conjugate);
  const int64_t first = block_row * a.size + start;
  Sum<T, kWidth> sums[kRows] = {};
  Elements<T, kWidth> own[kRows], turned[kRows];
#pragma unroll
  for (int i = 0; i < kRows; ++i) {
    Sum<T, kWidth> scaled;
    scaled.add(terms.scattered_negative ? -alpha : alpha, x[first + i]);
    own[i] = scaled.total();
    if constexpr (kParts<T> != 1) turned[i] = own[i].turned();
  }
  for_blocks(terms, a, block_row, [&](int64_t column, const T* values) DOD_INLINED {
    values += start * block.row_step;
    for (int64_t j = 0; j < block.size; ++j) {
      Elements<T, kWidth> other, out = y[column + j];
      if (kGathers) other = x[column + j];
#pragma unroll
      for (int i = 0; i < kRows; ++i) {
        const T value = values[i * block.row_step + j * block.column_step];
        if (kGathers) sums[i].add(gathered(value), other);
        const T factor = scattered(value);
        out.lanes += std::real(factor) * own[i].lanes;
        if constexpr (kParts<T> != 1) out.lanes += std::imag(factor) * turned[i].lanes;
      }
      y.put(column + j, out);
    }
  });
  if (!kGathers) return;
#pragma unroll
  for (int i = 0; i < kRows; ++i) {
    Sum<T, kWidth> result{y[first + i], {}};
    result.add(alpha, sums[i].total());
    y.put(first + i, result.total());
  }
}

// Adds what a block row's part of the diagonal blocks gathers, scatters or both, and the ones.
template <int kWidth, class T, class I>
DOD_INLINED inline void add_diagonal(const BlockTerms& terms, bool gathers, bool scatters,
                                     const Bsr<T, I>& a, int64_t block_row, T alpha, const auto& x,
                                     const auto& y) {
  const auto add = [&](int64_t to, T factor, int64_t from) DOD_INLINED {
    Sum<T, kWidth> result{y[to], {}};
    result.add(factor, x[from]);
    y.put(to, result.total());
  };
  const Conjugation<T> gathered(terms.gathered_conjugate), scattered(terms.scattered_conjugate);
  const T scattered_alpha = terms.scattered_negative ? -alpha : alpha;
  const int64_t first = block_row * a.size, last = first + a.size;
  for (int64_t row = first; row < std::min(last, terms.unit_diagonal); ++row) add(row, alpha, row);
  if (!terms.cuts) return;
  for (int64_t entry = a.blocks.begin(block_row); entry < a.blocks.end(block_row); ++entry) {
    if (a.blocks.column(entry) != block_row) continue;
    for (int64_t row = first; row < last; ++row) {
      const Range counted = terms.columns(row);
      const int64_t end = std::min(last, counted.end());
      for (int64_t column = std::max(first, counted.start); column < end; ++column) {
        const T value = a.block(entry)[a.place(row - first, column - first)];
        if (gathers) add(row, times(alpha, gathered(value)), column);
        if (scatters && !(gathers && row == column)) {
          add(column, times(scattered_alpha, scattered(value)), row);
        }
      }
    }
  }
}

// Calls work(block_rows, column, width) for panels of a few columns, which find the blocks that the
// one before them has read in the cache. Each panel chooses the processor: with all panels in one
// function the compiler would take minutes.
template <class T, bool kByRows, class I, class Work>
void for_block_panels(const Bsr<T, I>& a, const Range& block_rows, int64_t columns, Work work) {
  constexpr int64_t kRows = 512;
  constexpr int kWidth = kByRows ? std::max<int>(64 / sizeof(T), 8) : 4;
  const int64_t step = std::max<int64_t>(kRows / a.size, 1);
  for (int64_t start = block_rows.start; start < block_rows.end(); start += step) {
    for_widths<kWidth>({start, std::min(step, block_rows.end() - start)}, 0, columns,
                       [&](const Range& rows, int64_t column, auto width) {
                         run_on_processor([&](auto) DOD_INLINED { work(rows, column, width); });
                       });
  }
}

template <bool kByRows, class T, class I>
void gather(const BlockTerms& terms, const Bsr<T, I> a, const Range& all_rows, T alpha,
            const Dense<const T>& b, T beta, const Dense<T>& c) {
  const bool has_more = terms.cuts || terms.unit_diagonal > 0;
  for_block_panels<T, kByRows>(
      a, all_rows, c.columns, [&](const Range& rows, int64_t column, auto width) DOD_INLINED {
        const Block<const T, width, kByRows> x(b, column);
        const Block<T, width, kByRows> y(c, column);
        for (int64_t row = rows.start; row < rows.end(); ++row) {
          for_runs(a, [&](const Steps& block, auto count, int64_t start) DOD_INLINED {
            gather_rows<count, width>(terms, a, row, block, start, alpha, x, beta, y);
          });
          if (has_more) add_diagonal<width>(terms, true, false, a, row, alpha, x, y);
        }
      });
}

// The same for a single vector and small blocks. A register takes a column of a block, or a row,
// and what lies behind it, which counts for nothing in the end.
template <int kSize, bool kByRows, class T, class I>
DOD_INLINED inline void gather_vector(const BlockTerms& terms, const Bsr<T, I> a,
                                      const Range& block_rows, T alpha, const Dense<const T>& b,
                                      T beta, const Dense<T>& c) {
  constexpr int kWidth = std::bit_ceil(unsigned(kSize)), kElements = kSize * kSize;
  constexpr bool kReadsOn = kWidth > kSize;
  const bool has_more = terms.cuts || terms.unit_diagonal > 0;
  const bool conjugates = terms.gathered_conjugate;
  const Conjugation<T> conjugated(conjugates);
  const Block<const T, 1, false> x(b, 0);
  const Block<T, 1, false> y(c, 0);
  T last_block[kElements + kWidth], last_of_x[kWidth];  // behind them there may be no more memory
  for (int64_t row = block_rows.start; row < block_rows.end(); ++row) {
    const int64_t last_row = a.blocks.contiguous() ? a.blocks.rows - 1 : row;
    const int64_t last = (a.blocks.end(last_row) - 1) * kElements;
    Sum<T, kWidth> sums[kSize];
    for_blocks(terms, a, row, [&](int64_t column, const T* values) DOD_INLINED {
      if (kReadsOn && values - a.blocks.val >= last) [[unlikely]] {
        std::copy_n(values, kElements, last_block);
        values = last_block;
      }
      const T* own = x.at + column;
      if (kReadsOn && kByRows && column + kWidth > b.rows) [[unlikely]] {
        std::copy_n(own, kSize, last_of_x);
        own = last_of_x;
      }
#pragma unroll
      for (int i = 0; i < kSize; ++i) {
        const Elements<T, kWidth> line = elements<kWidth>(values + i * kSize);
        if constexpr (kByRows) {
          sums[i].add(line, elements<kWidth>(own), Real<T>(1), conjugates);
        } else {
          sums[i].add(conjugated(own[i]), line);  // the total's conjugate is what is wanted
        }
      }
    });
    T totals[kWidth];
    if constexpr (kByRows) {
#pragma unroll
      for (int i = 0; i < kSize; ++i) {
        // Zeros for what lies behind would take an instruction that Valgrind 3.19 doesn't know.
        const Elements<T, kWidth> total = sums[i].total();
        const Elements<T, kWidth / 2> added{total.lanes.lo + total.lanes.hi};
        Elements<T, kWidth / 2> half{total.lanes.lo};
        for (int j = 0; j < kSize * kParts<T> - half.kCount; ++j) half.lanes[j] = added.lanes[j];
        Real<T> parts[kParts<T>];
        half.add_up(parts);
        std::memcpy(&totals[i], parts, sizeof(T));
      }
    } else {
      Elements<T, kWidth> total = sums[0].total();
      for (int i = 1; i < kSize; ++i) total.lanes += sums[i].total().lanes;
      put<kWidth>(total, totals);
      for (T& element : totals) element = conjugated(element);
    }
#pragma unroll
    for (int i = 0; i < kSize; ++i) {
      T& out = y.at[row * kSize + i];
      const T result = times(alpha, totals[i]);
      // With beta 0 the old value takes no part: it may be NaN.
      out = beta == T{} ? result : result + times(beta, out);
    }
    if (has_more) add_diagonal<1>(terms, true, false, a, row, alpha, x, y);
  }
}

template <bool kGathers, bool kByRows, class T, class I>
void scatter(const BlockTerms& terms, const Bsr<T, I> a, const Range& all_rows, T alpha,
             const Dense<const T>& b, const Dense<T>& c) {
  const bool has_more = terms.cuts || terms.unit_diagonal > 0;
  for_block_panels<T, kByRows>(
      a, all_rows, c.columns, [&](const Range& rows, int64_t column, auto width) DOD_INLINED {
        const Block<const T, width, kByRows> x(b, column);
        const Block<T, width, kByRows> y(c, column);
        for (int64_t row = rows.start; row < rows.end(); ++row) {
          for_runs(a, [&](const Steps& block, auto count, int64_t start) DOD_INLINED {
            scatter_rows<kGathers, count, width>(terms, a, row, block, start, alpha, x, y);
          });
          if (has_more) add_diagonal<width>(terms, kGathers, true, a, row, alpha, x, y);
        }
      });
}

template <class T, class I>
void gather_variant(const Variant& variant, const Bsr<T, I>& a, const Range& block_rows, T alpha,
                    const Dense<const T>& b, T beta, const Dense<T>& c) {
  const BlockTerms terms(variant, a);
  bool done = false;
  const auto run = [&](auto size) {
    fixed(a.by_rows, [&](auto by_rows) {
      run_on_processor([&](auto bytes) DOD_INLINED {
        // Wider lines than two registers would leave none for the sums.
        if constexpr (std::bit_ceil(unsigned(size)) * sizeof(T) <= 2 * bytes) {
          gather_vector<size, by_rows>(terms, a, block_rows, alpha, b, beta, c);
          done = true;
        }
      });
    });
  };
  if (c.columns == 1 && !c.by_rows) with_size<8>(a.size, run);
  if (done) return;
  fixed(c.by_rows, [&](auto by_rows) { gather<by_rows>(terms, a, block_rows, alpha, b, beta, c); });
}

template <class T, class I>
void scatter_variant(const Variant& variant, const Bsr<T, I>& a, const Range& block_rows, T alpha,
                     const Dense<const T>& b, const Dense<T>& c, Range& reach) {
  if (block_rows.length <= 0) return;
  const BlockTerms terms(variant, a);
  const bool gathers_too = gathers(variant);
  const auto extend = [&](const Range& rows) { reach = extended(reach, rows, c); };
  const Range named = named_columns(a.blocks, block_rows);
  extend({named.start * a.size, named.length * a.size});
  const int64_t start = block_rows.start * a.size, end = block_rows.end() * a.size;
  extend({start, (gathers_too ? end : std::min(end, terms.unit_diagonal)) - start});
  fixed(gathers_too, [&](auto gathers) {
    fixed(c.by_rows,
          [&](auto by_rows) { scatter<gathers, by_rows>(terms, a, block_rows, alpha, b, c); });
  });
}

// Where a block on the diagonal is factored. Small ones find room on the stack.
template <class T>
struct FactorRoom {
  T* lu;
  int64_t* pivots;
};
constexpr int kSmallBlock = 8;

// Solves with a triangle, or just its diagonal, for rows of X from `first` on. read(i, j) gives its
// elements.
template <int kWidth, bool kByRows, class T, class Read>
DOD_INLINED inline void substitute(int64_t size, bool forward, bool triangular, bool unit,
                                   const Read& read, const Block<T, kWidth, kByRows>& x,
                                   int64_t first) {
  for (int64_t done = 0; done < size; ++done) {
    const int64_t i = forward ? done : size - 1 - done;
    Sum<T, kWidth> left{x[first + i], {}};
    for (int64_t other = 0; triangular && other < done; ++other) {
      const int64_t j = forward ? other : size - 1 - other;
      left.add(-read(i, j), x[first + j]);
    }
    Elements<T, kWidth> own = left.total();
    if (!unit) own = quotient<kWidth>(own, Divisor<T>(read(i, i)));
    x.put(first + i, own);
  }
}

// The same with a whole block on the diagonal, of which there are factors: LU by columns, and the
// rows exchanged.
template <int kWidth, bool kByRows, class T>
DOD_INLINED inline void solve_factored(const Variant& variant, int64_t size,
                                       const BlockFactors<T>& block,
                                       const Block<T, kWidth, kByRows>& x, int64_t first) {
  // Unlike single elements, whole blocks differ from their transposes.
  const bool transposed = variant.transposed;
  const Conjugation<T> conjugated(variant.conjugated);
  const int64_t row_step = transposed ? size : 1, column_step = transposed ? 1 : size;
  const auto read = [&](int64_t i, int64_t j) DOD_INLINED {
    return conjugated(block.lu[i * row_step + j * column_step]);
  };
  const auto exchange = [&](int64_t i) DOD_INLINED {
    const int64_t row = first + i, other = first + block.pivots[i] - 1;
    const Elements<T, kWidth> kept = x[row];
    x.put(row, x[other]);
    x.put(other, kept);
  };
  if (!transposed) {
    for (int64_t i = 0; i < size; ++i) exchange(i);
  }
  // L, or the transpose of U, comes first; the ones are on the diagonal of L.
  substitute(size, true, true, !transposed, read, x, first);
  substitute(size, false, true, transposed, read, x, first);
  if (transposed) {
    for (int64_t i = size; i-- > 0;) exchange(i);
  }
}

// The same where the triangle, or just the diagonal, cuts through the blocks on the diagonal, which
// needs no memory.
template <int kWidth, bool kByRows, class T, class I>
DOD_INLINED inline void solve_cut(const Variant& variant, const Bsr<T, I>& a, int64_t block_row,
                                  const Block<T, kWidth, kByRows>& x) {
  const bool transposed = !gathers(variant);
  const bool triangular = variant.structure == Structure::kTriangular;
  const Conjugation<T> conjugated(variant.conjugated);
  // There is seldom more than one block, whose place is looked for once.
  int64_t begin = a.blocks.begin(block_row), end = a.blocks.end(block_row);
  while (begin < end && a.blocks.column(begin) != block_row) ++begin;
  while (begin < end && a.blocks.column(end - 1) != block_row) --end;
  const auto read = [&](int64_t i, int64_t j) DOD_INLINED {
    T sum{};
    for (int64_t entry = begin; entry < end; ++entry) {
      if (a.blocks.column(entry) != block_row) continue;
      sum += a.block(entry)[transposed ? a.place(j, i) : a.place(i, j)];
    }
    return conjugated(sum);
  };
  substitute(a.size, !triangular || (variant.part == Part::kLower) != transposed, triangular,
             variant.diagonal == OnDiagonal::kOnes, read, x, block_row * a.size);
}

// The factors of the blocks on the diagonal of a block row: given ones, or made in `room`.
template <class T, class I>
BlockFactors<T> factors_of(const Bsr<T, I>& a, int64_t block_row, const BlockFactors<T>& given,
                           const FactorRoom<T>& room) {
  const int64_t elements = a.size * a.size;
  if (given.lu) return {given.lu + block_row * elements, given.pivots + block_row * a.size};
  std::fill_n(room.lu, elements, T{});
  for (int64_t entry = a.blocks.begin(block_row); entry < a.blocks.end(block_row); ++entry) {
    if (a.blocks.column(entry) != block_row) continue;
    for (int64_t j = 0; j < a.size; ++j) {
      for (int64_t i = 0; i < a.size; ++i) room.lu[i + j * a.size] += a.block(entry)[a.place(i, j)];
    }
  }
  Lapack<T>::getrf(a.size, a.size, room.lu, a.size, room.pivots);
  return {room.lu, room.pivots};
}

template <bool kByRows, class T, class I>
void solve(const Variant& variant, Bsr<T, I> a, const Dense<T>& x, const BlockFactors<T>& factors,
           const FactorRoom<T>& room) {
  const bool transposed = !gathers(variant);
  const bool triangular = variant.structure == Structure::kTriangular;
  const bool forward = !triangular || (variant.part == Part::kLower) != transposed;
  const bool has_factors = a.whole_diagonal && variant.diagonal == OnDiagonal::kStored;
  Bsr<T, I> beside = a;  // what counts of it are the blocks beside the diagonal
  beside.whole_diagonal = true;
  Variant strict = variant;
  strict.structure = Structure::kTriangular;
  strict.diagonal = OnDiagonal::kNothing;
  const BlockTerms terms(strict, beside);
  const Dense<const T> solved{x.at, x.leading, x.by_rows, x.rows, x.columns};
  for (int64_t done = 0; done < a.blocks.rows; ++done) {
    const int64_t row = forward ? done : a.blocks.rows - 1 - done;
    if (triangular && !transposed) {
      gather<kByRows>(terms, beside, Range{row, 1}, T{-1}, solved, T{1}, x);
    }
    const BlockFactors<T> block =
        has_factors ? factors_of(a, row, factors, room) : BlockFactors<T>{nullptr, nullptr};
    if (has_factors || !a.whole_diagonal) {
      for_block_panels<T, kByRows>(a, {row, 1}, x.columns,
                                   [&](const Range&, int64_t column, auto width) DOD_INLINED {
                                     const Block<T, width, kByRows> some(x, column);
                                     if (has_factors) {
                                       solve_factored(variant, a.size, block, some, row * a.size);
                                     } else {
                                       solve_cut(variant, a, row, some);
                                     }
                                   });
    }
    if (triangular && transposed) {
      scatter<false, kByRows>(terms, beside, Range{row, 1}, T{-1}, solved, x);
    }
  }
}

// The same for a triangle of small blocks and a single vector, in one walk through the entries, as
// the CSR solves do it.
template <int kSize, bool kTransposed, bool kForward, class T, class I>
DOD_INLINED inline void solve_vector(const Variant& variant, const Bsr<T, I> a,
                                     const BlockFactors<T>& factors, const FactorRoom<T>& room,
                                     const Dense<T>& vector) {
  constexpr bool kLower = kForward != kTransposed;
  const Steps block(a);
  const Conjugation<T> conjugated(variant.conjugated);
  const bool unit = variant.diagonal == OnDiagonal::kOnes;
  T* const x = vector.at;
  const auto for_entries = [&](int64_t row, auto visit) DOD_INLINED {
    const int64_t begin = a.blocks.begin(row), end = a.blocks.end(row);
    for (int64_t i = begin; i < end; ++i) {
      const int64_t entry = kForward ? i : begin + end - 1 - i;
      visit(a.blocks.column(entry), a.blocks.val + entry * (kSize * kSize));
    }
  };
  const auto counts = [](int64_t column, int64_t row)
                          DOD_INLINED { return kLower ? column < row : column > row; };
  int64_t row = kForward ? 0 : a.blocks.rows - 1;
  for (int64_t left = a.blocks.rows; left > 0; --left, row += kForward ? 1 : -1) {
    const int64_t first = row * kSize;
    T own[kSize], diagonal[kSize][kSize] = {};
    std::copy_n(x + first, kSize, own);
    for_entries(row, [&](int64_t column, const T* entry) DOD_INLINED {
      const auto at = [&](int i, int j) DOD_INLINED {
        return conjugated(entry[i * block.row_step + j * block.column_step]);
      };
      if (column == row) {
#pragma unroll
        for (int i = 0; i < kSize; ++i) {
          for (int j = 0; j < kSize; ++j) diagonal[i][j] += kTransposed ? at(j, i) : at(i, j);
        }
      } else if (!kTransposed && counts(column, row)) {
#pragma unroll
        for (int j = 0; j < kSize; ++j) {
          const T other = x[column * kSize + j];
          for (int i = 0; i < kSize; ++i) own[i] -= times(at(i, j), other);
        }
      }
    });
    if (!a.whole_diagonal) {
#pragma unroll
      for (int turn = 0; turn < kSize; ++turn) {
        const int i = kForward ? turn : kSize - 1 - turn;
        for (int before = 0; before < turn; ++before) {
          const int j = kForward ? before : kSize - 1 - before;
          own[i] -= times(diagonal[i][j], own[j]);
        }
        if (!unit) own[i] = Divisor<T>(diagonal[i][i])(own[i]);
      }
    }
    std::copy_n(own, kSize, x + first);
    if (a.whole_diagonal && !unit) {
      solve_factored(variant, kSize, factors_of(a, row, factors, room),
                     Block<T, 1, false>(vector, 0), first);
      std::copy_n(x + first, kSize, own);
    }
    if (!kTransposed) continue;
    for_entries(row, [&](int64_t column, const T* entry) DOD_INLINED {
      if (!counts(column, row)) return;
#pragma unroll
      for (int j = 0; j < kSize; ++j) {
        T other = x[column * kSize + j];
        for (int i = 0; i < kSize; ++i) {
          other -= times(conjugated(entry[i * block.row_step + j * block.column_step]), own[i]);
        }
        x[column * kSize + j] = other;
      }
    });
  }
}

// False where the compiler doesn't know their size.
template <class T, class I>
bool solve_small_blocks(const Variant& variant, const Bsr<T, I>& a, const BlockFactors<T>& factors,
                        const FactorRoom<T>& room, const Dense<T>& x) {
  return with_size<kSmallBlock>(a.size, [&](auto size) {
    const bool transposed = !gathers(variant);
    run_on_processor([&](auto) DOD_INLINED {
      fixed(transposed, [&](auto transposes) DOD_INLINED {
        fixed((variant.part == Part::kLower) != transposed, [&](auto forward) DOD_INLINED {
          solve_vector<size, transposes, forward>(variant, a, factors, room, x);
        });
      });
    });
  });
}

template <class T, class I>
bool solve_variant(const Variant& variant, const Bsr<T, I>& a, const Dense<T>& x,
                   const BlockFactors<T>& factors) {
  if (is_identity(variant)) return true;
  if (a.size == 1) {
    core::csr_solve(a.blocks, variant, x);
    return true;
  }
  // Only whole blocks on the diagonal that nobody has factored need memory.
  const bool factors_blocks =
      a.whole_diagonal && variant.diagonal == OnDiagonal::kStored && !factors.lu;
  T few[kSmallBlock * kSmallBlock];
  int64_t few_pivots[kSmallBlock];
  Buffer<T> many;
  Buffer<int64_t> many_pivots;
  FactorRoom<T> room{few, few_pivots};
  if (factors_blocks && a.size > kSmallBlock) {
    many = allocate<T>(a.size * a.size);
    many_pivots = allocate<int64_t>(a.size);
    room = {many.get(), many_pivots.get()};
  }
  if (!room.lu || !room.pivots) {
    x.for_runs({0, x.rows}, [&](int64_t row, int64_t column, int64_t length) {
      std::fill_n(&x(row, column), length, T(NAN));
    });
    return false;
  }
  if (variant.structure == Structure::kTriangular && x.columns == 1 && !x.by_rows &&
      solve_small_blocks(variant, a, factors, room, x)) {
    return true;
  }
  fixed(x.by_rows, [&](auto by_rows) { solve<by_rows>(variant, a, x, factors, room); });
  return true;
}

}  // namespace

#define DOD_DEFINE(w, I, p, T)                                                                     \
  void dod_spblas_##w##p##bsr_gather(const Bsr<T, I>& a, const Variant& variant,                   \
                                     const Range& block_rows, const T& alpha,                      \
                                     const Dense<const T>& b, const T& beta, const Dense<T>& c) {  \
    gather_variant(variant, a, block_rows, alpha, b, beta, c);                                     \
  }                                                                                                \
  void dod_spblas_##w##p##bsr_scatter(const Bsr<T, I>& a, const Variant& variant,                  \
                                      const Range& block_rows, const T& alpha,                     \
                                      const Dense<const T>& b, const Dense<T>& c, Range& reach) {  \
    scatter_variant(variant, a, block_rows, alpha, b, c, reach);                                   \
  }                                                                                                \
  bool dod_spblas_##w##p##bsr_solve(const Bsr<T, I>& a, const Variant& variant, const Dense<T>& x, \
                                    const BlockFactors<T>& factors) {                              \
    return solve_variant(variant, a, x, factors);                                                  \
  }

}  // namespace dod

#define DOD_BSR_KERNELS(p, T)           \
  namespace dod {                       \
  DOD_FOR_BOTH_WIDTHS(DOD_DEFINE, p, T) \
  }
