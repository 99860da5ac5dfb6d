/*
 * Multiplies, solves, packs and unpacks many small matrices at once, one in each lane of a
 * register. The exported functions take a description of the whole job and a range of its blocks,
 * and run_widest passes them to the matching run with a register size that suits the lanes of a
 * block. The products and solves go through a matrix in tiles, while the copies turn squares of
 * numbers between separate matrices and the lanes. Descriptions are only read and no state is kept
 * between calls.
 */
#include "core/blas/compact.hpp"

#include <algorithm>

#include "core/blas/compact_lanes.hpp"

namespace dod::core {
namespace {

// What the operands of a run of blocks may take of the first cache. A tile of C is computed for all
// of them before the next one, so that its place is found once.
constexpr int64_t kRunBytes = 24 << 10;

template <int kBytes, class T>
DOD_INLINED inline void run(const CompactProduct<T> all, Range blocks) {
  using Matrix = LaneMatrix<T, kBytes>;
  using Number = Numbers<T, kBytes>;
  // Where alpha is 0 the sum has no terms, so the values of A and B, even a NaN, have no effect on
  // C. The tiles are still visited, because C must be scaled by beta.
  const int64_t depth = all.alpha == T{} ? 0 : all.a.columns;
  const auto multiply_tile = [&](auto rows, auto columns, int64_t i, int64_t j, int64_t block,
                                 int64_t lane) DOD_INLINED {
    Matrix a(all.a, block, lane), b(all.b, block, lane);
    const Matrix c = Matrix(all.c, block, lane).from(i, j);
    // conj(A) B is conj(A conj(B)): a product conjugates one operand at most.
    const Real<T> sign = std::exchange(a.sign, 1);
    // A's sign has become 1, and B takes over the product of both. If only A is conjugated, B
    // becomes conjugated and the result is conjugated again below. If both are, B's signs cancel
    // and conj(A B) remains.
    b.sign *= sign;
    Tile<T, kBytes, rows, columns> tile;
    tile.template add_product<1>(a.from(i, 0), b.from(0, j), depth);
    // Turns each sum x of the tile into before + alpha x, conjugated first if A was. The cases of
    // beta differ only in what before returns.
    const auto add_to = [&](auto before) DOD_INLINED {
      tile.each([&](int row, int column, Number& x) DOD_INLINED {
        Number sum = before(row, column);
        sum.add_scaled(all.alpha, x.conjugated(sign));
        x = sum;
      });
    };
    if (all.beta == T(1)) {
      add_to([&](int row, int column) DOD_INLINED { return c(row, column); });
    } else if (all.beta == T{}) {
      // C is not read where beta is 0, so it may hold anything on entry, even a NaN.
      add_to([&](int, int) DOD_INLINED { return Number{}; });
    } else {
      add_to([&](int row, int column) DOD_INLINED {
        Number scaled;
        scaled.add_scaled(all.beta, c(row, column));
        return scaled;
      });
    }
    tile.store(c);
  };
  // The extents count the elements of one matrix, so this is the size of one block of A, B and C
  // together. For 4 by 4 doubles without gaps in 4 lanes it is 48 * 4 * 8 = 1536.
  const int64_t bytes = (all.a.extent + all.b.extent + all.c.extent) * all.c.lanes * sizeof(T);
  // This rounds up, so that even a huge block gives a length of 1, and the + 1 in the divisor
  // allows for empty matrices. In the example 24576 / 1537 + 1 = 16 blocks, which fill kRunBytes
  // exactly.
  const int64_t length = kRunBytes / (bytes + 1) + 1;
  for (int64_t start = blocks.start; start < blocks.end(); start += length) {
    const Range some{start, std::min(length, blocks.end() - start)};
    each_run<kTall>(0, all.c.rows, [&](auto rows, int64_t i) DOD_INLINED {
      each_run<kWide<T, kBytes>>(0, all.c.columns, [&](auto columns, int64_t j) DOD_INLINED {
        each_register<T, kBytes>(all.c.lanes, some, [&](int64_t block, int64_t lane) DOD_INLINED {
          multiply_tile(rows, columns, i, j, block, lane);
        });
      });
    });
  }
}

template <int kBytes, class T>
DOD_INLINED inline void run(const CompactSolve<T> all, Range blocks) {
  using Matrix = LaneMatrix<T, kBytes>;
  using Number = Numbers<T, kBytes>;
  // add_scaled adds to what is there, so the number is set to zero first and alpha times its old
  // value added.
  const auto scale = [&](Number& number) DOD_INLINED {
    const Number before = std::exchange(number, {});
    number.add_scaled(all.alpha, before);
  };
  each_register<T, kBytes>(all.x.lanes, blocks, [&](int64_t block, int64_t lane) DOD_INLINED {
    const Matrix a(all.a, block, lane), x(all.x, block, lane);
    // A is a lower triangle, so the rows of X must be solved from the top: those from k on depend
    // on the ones before. For the same reason solve_tile gets X from row 0 and not from row k.
    each_run<kWide<T, kBytes>>(0, x.rows, [&](auto order, int64_t k) DOD_INLINED {
      // The divisors are prepared once for these rows and serve all columns of X.
      Divisor<T, kBytes> diagonal[order];
      const bool stored = all.diagonal == Diagonal::kStored;
      // Otherwise the diagonal of A is not read here, and solve_tile gets a null pointer in place
      // of divisors.
      if (stored) {
        for (int i = 0; i < order; ++i) diagonal[i] = Divisor<T, kBytes>(a(k + i, k + i));
      }
      each_run<kTall>(0, x.columns, [&](auto vectors, int64_t j) DOD_INLINED {
        solve_tile<order, vectors>(a, k, stored ? diagonal : nullptr, x.from(0, j), scale);
      });
    });
  });
}

// Squares of numbers are turned in registers. A complex element is a pair of reals, as which its
// parts come to lie in a compact array, too.
template <int kBytes, class T, class Packed>
DOD_INLINED inline void run(const CompactCopy<T, Packed>& all, Range blocks) {
  using Element = std::remove_const_t<T>;
  using R = Real<Element>;
  using Register = Lanes<R, kBytes>;
  // The direction follows from which side is const: separate matrices that are const are packed,
  // others are unpacked. The casts below remove const from the side that is only read.
  constexpr bool kPacks = std::is_const_v<T>;
  constexpr int kCount = Register::kCount, kReals = kParts<Element>;
  const Compact<Packed>& packed = all.packed;
  const int64_t lanes = packed.lanes;
  // Without gaps a matrix is one long column.
  const bool whole = all.ld == packed.rows && packed.right == packed.rows;
  // A 3 by 3 matrix without gaps is copied as 9 reals in one go rather than as three columns of 3,
  // which leaves fewer short runs.
  const int64_t columns = whole ? 1 : packed.columns;
  const int64_t length = packed.rows * kReals * (whole ? packed.columns : 1);
  each_register<Element, kBytes>(lanes, blocks, [&](int64_t block, int64_t lane) DOD_INLINED {
    const int64_t first = block * lanes + lane;
    // Unpacking has nothing to write for a register that begins after the last matrix. Packing
    // goes on, to fill the block.
    if (!kPacks && first >= all.count) return;
    R* column[kCount];
    for (int l = 0; l < kCount; ++l) {
      // Lanes after the last matrix repeat it. With 5 matrices and 4 lanes, the second block holds
      // matrix 4 in all lanes, so that a solve finds its diagonal there, too, and not leftover
      // memory.
      const int64_t matrix = std::min(first + l, all.count - 1);
      column[l] = reinterpret_cast<R*>(const_cast<Element*>(all.matrices[matrix]));
    }
    R* in_block = reinterpret_cast<R*>(const_cast<Element*>(packed.block(block))) + lane;
    for (int64_t j = 0; j < columns; ++j, in_block += packed.right * kReals * lanes) {
      each_run<kCount>(0, length, [&](auto count, int64_t i) DOD_INLINED {
        Register square[kCount];
        // Neighbouring reals of one matrix lie lanes apart in the block. The step is lanes and not
        // kCount, because a block may be wider than a register.
        R* const to = in_block + i * lanes;
        if constexpr (kPacks) {
#pragma unroll
          for (int l = 0; l < kCount; ++l) square[l].template load<count>(column[l] + i);
          // Before this a register holds consecutive reals of one matrix, after it the same real
          // of kCount matrices, as the block stores them.
          transpose(square);
#pragma unroll
          for (int r = 0; r < count; ++r) square[r].template store<kCount>(to + r * lanes);
        } else {
#pragma unroll
          for (int r = 0; r < count; ++r) square[r].template load<kCount>(to + r * lanes);
          transpose(square);
          // The lanes after the last matrix go where it lies, and it overwrites them.
#pragma unroll
          for (int l = kCount - 1; l >= 0; --l) square[l].template store<count>(column[l] + i);
        }
      });
      // The separate matrices advance by ld elements to the next column, and in_block by the
      // packed array's own step, so the two may have different gaps.
      for (R*& each : column) each += all.ld * kReals;
    }
  });
}

template <class T, class All>
void run_widest(const All* all, int64_t lanes, Range blocks) {
  // bytes arrives as a compile-time constant, as the template argument of run requires.
  run_on_lanes<T>(lanes, [=](auto bytes) DOD_INLINED { run<bytes>(*all, blocks); });
}

}  // namespace
}  // namespace dod::core

// first and count are numbers of blocks, not of matrices. The lanes come from the operand that is
// written or, for the copies, from the packed array.
#define EXPORT(p, T)                                                                           \
  void dod_blas_x##p##gemm_compact(const dod::CompactProduct<T>* all, int64_t first,           \
                                   int64_t count) {                                            \
    dod::core::run_widest<T>(all, all->c.lanes, {first, count});                               \
  }                                                                                            \
  void dod_blas_x##p##trsm_compact(const dod::CompactSolve<T>* all, int64_t first,             \
                                   int64_t count) {                                            \
    dod::core::run_widest<T>(all, all->x.lanes, {first, count});                               \
  }                                                                                            \
  void dod_blas_x##p##gepack_compact(const dod::CompactCopy<const T, T>* all, int64_t first,   \
                                     int64_t count) {                                          \
    dod::core::run_widest<T>(all, all->packed.lanes, {first, count});                          \
  }                                                                                            \
  void dod_blas_x##p##geunpack_compact(const dod::CompactCopy<T, const T>* all, int64_t first, \
                                       int64_t count) {                                        \
    dod::core::run_widest<T>(all, all->packed.lanes, {first, count});                          \
  }
DOD_FOR_EACH_TYPE(EXPORT)
