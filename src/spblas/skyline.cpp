// Products and solves with triangles in skyline storage.
#include <dod/spblas.h>

#include "core/service/simd.hpp"
#include "core/spblas/columns.hpp"
#include "core/spblas/divisor.hpp"
#include "core/spblas/terms.hpp"
#include "src/spblas/descriptor.hpp"
#include "src/spblas/solve_columns.hpp"

namespace dod {
namespace {

// The caller's arrays. Segment i is row i of a lower triangle or column i of an upper one, from its
// first stored element to the diagonal.
template <class T, class I>
struct Skyline {
  int64_t segments, others;  // rows and columns, or columns and rows
  const T* val;
  const I* pntr;

  // Where segment i ends, and the elements before it.
  int64_t end(int64_t i) const { return int64_t(pntr[i + 1]) - pntr[0]; }
  int64_t entries() const { return segments > 0 ? end(segments - 1) : 0; }
  // The places of segment i before the diagonal; their values begin at values(i, places). In a
  // square part of the matrix all of them are there.
  Range before_in_square(int64_t i) const {
    // The last element of a segment is its diagonal, hence the -1. The cap at i keeps the first
    // place from falling below 0, and an empty segment gives no places. Where pntr[5] is 11 and
    // pntr[6] is 15, segment 5 has three elements before its diagonal, at places 2, 3 and 4.
    const int64_t length = std::max<int64_t>(std::min(int64_t(pntr[i + 1]) - pntr[i] - 1, i), 0);
    return {i - length, length};
  }
  Range before(int64_t i) const {
    // Beyond the square the places nearest to the diagonal do not exist. They are cut off at the
    // end, so the start stays the same and values() still finds the first element. With 4 others,
    // segment 6 with four elements before its diagonal keeps places 2 and 3 of 2 to 5.
    const int64_t start = before_in_square(i).start;
    return {start, std::max<int64_t>(std::min(i, others) - start, 0)};
  }
  // The first one of some segments.
  int64_t first_place(const Range& some) const {
    // The search begins at some.start, so an empty range, or segments with nothing before the
    // diagonal, give that.
    int64_t first = some.start;
    for (int64_t i = some.start; i < some.end(); ++i) first = std::min(first, before(i).start);
    return first;
  }
  // Counts back from the diagonal, the last element of the segment, so only places.start matters
  // and a caller may leave the length at 0. If segment 5 ends at 14, its diagonal is val[13], and
  // place 2 is val[10].
  const T* values(int64_t i, Range places) const { return val + end(i) - 1 - (i - places.start); }
  T diagonal(int64_t i) const { return val[end(i) - 1]; }

  // The segments of one worker, so that all have as much to read.
  Range share(Worker worker) const {
    // A border is the first segment that begins at or after the wanted element. Neighbouring
    // workers compute the same border, so no segment is lost or taken twice. With pntr 0, 1, 3, 6,
    // 10 and three workers the wanted elements are 0, 3 and 6, and the workers get segments 0 and
    // 1, then 2, then 3. The last border is set to segments, since the division rounds down.
    const auto first = [&](int64_t index) {
      const int64_t wanted = entries() / worker.size * index;
      return index == worker.size
                 ? segments
                 : std::lower_bound(pntr, pntr + segments, wanted + pntr[0]) - pntr;
    };
    const int64_t start = first(worker.index);
    return {start, first(worker.index + 1) - start};
  }
};

// For fewer elements, to get ready for several at once would take longer.
constexpr int64_t kShort = 8;

// The sum of a[i] x[i * step]. Only x can have gaps, as the values of a segment lie side by side.
template <int kBytes, class T>
DOD_INLINED T dot(const T* a, const T* x, int64_t step, int64_t n) {
  T sum{};
  if (step != 1 || n < kShort) {
#pragma clang loop vectorize(disable) unroll(disable)
    for (int64_t i = 0; i < n; ++i) sum += times(a[i], x[i * step]);
    return sum;
  }
  constexpr int kWidth = kBytes / sizeof(T);
  Sum<T, kWidth> sums;
  each_run<kWidth>(0, n, [&](auto run, int64_t i) DOD_INLINED {
    sums.add(elements<kWidth, run>(a + i), elements<kWidth, run>(x + i), Real<T>(1), false);
  });
  // The total comes in real parts, so a complex sum is passed as the array of its parts.
  sums.total().add_up(reinterpret_cast<Real<T>(&)[kParts<T>]>(sum));
  return sum;
}

// Adds alpha a to y, the counterpart of dot: here the step belongs to y, which is where a segment
// scatters to.
template <int kBytes, class T>
DOD_INLINED void axpy(T alpha, const T* a, T* y, int64_t step, int64_t n) {
  if (step != 1 || n < kShort) {
#pragma clang loop vectorize(disable) unroll(disable)
    for (int64_t i = 0; i < n; ++i) y[i * step] += times(alpha, a[i]);
    return;
  }
  constexpr int kWidth = kBytes / sizeof(T);
  each_run<kWidth>(0, n, [&](auto run, int64_t i) DOD_INLINED {
    Elements<T, kWidth> out = elements<kWidth, run>(y + i);
    Factor<T, kWidth>(elements<kWidth, run>(a + i)).add_to(out, alpha);
    put<kWidth, run>(out, y + i);
  });
}

// How far apart two neighbouring rows of one column lie, which is the step that dot and axpy take.
template <class T>
int64_t row_step(const Dense<T>& x) {
  return x.by_rows ? x.leading : 1;
}

// Without conjugates: C reads as T, and a Hermitian matrix as a symmetric one.
Description without_conjugates(Description given) {
  // Afterwards whatever is not kPlain is a transpose, which lets the callers decide by comparing
  // with kPlain alone.
  if (given.operation == Operation::kConjugated) given.operation = Operation::kTransposed;
  if (given.structure == Structure::kHermitian) given.structure = Structure::kSymmetric;
  return given;
}

template <class T, class I>
Skyline<T, I> matrix(const Description& given, int64_t m, int64_t k, const T* val, const I* pntr) {
  // The rows of a lower triangle are its segments, so there are m of them; the segments of an
  // upper one are its k columns.
  const bool lower = given.triangle == Triangle::kLower;
  return {lower ? m : k, lower ? k : m, val, pntr};
}

// Some segments of a triangle times a vector, added to y. What is on the diagonal counts in the
// first diagonal_rows of them.
template <int kBytes, bool kGathers, bool kScatters, class T, class I>
DOD_INLINED void multiply_segments(const Skyline<T, I> a, const Range& segments,
                                   const Variant& variant, int64_t diagonal_rows, T alpha,
                                   const T* x, T* y) {
  const bool stored = variant.diagonal == OnDiagonal::kStored;
  const bool unit = variant.diagonal == OnDiagonal::kOnes;
  // An element that stands for its mirror image as well has the opposite sign there if the matrix
  // is antisymmetric. Gathering uses alpha, scattering uses this.
  const T mirrored = variant.structure == Structure::kAntisymmetric ? -alpha : alpha;
  const auto run = [&](int64_t first, int64_t last, auto in_square) DOD_INLINED {
    for (int64_t i = first; i < last; ++i) {
      const Range before = in_square ? a.before_in_square(i) : a.before(i);
      const T* const values = a.values(i, before);
      // Past the square a vector that is only gathered from may have no element i, so it must not
      // be read there.
      const T *const from = x + before.start, own = kScatters || in_square ? x[i] : T{};
      T* const to = y + before.start;
      // What segment i scatters is a multiple of x[i], with alpha already in it. The gathered sum
      // gets its alpha only once, when it is added to y[i].
      const T spread = times(mirrored, own);
      T sum{};
      if (in_square && stored) sum = times(a.diagonal(i), own);
      if (in_square && unit) sum = own;
      // Short segments gather and scatter in one loop, which spares them two calls and their
      // preparations.
      if (before.length < kShort) {
#pragma clang loop vectorize(disable) unroll(disable)
        for (int64_t j = 0; j < before.length; ++j) {
          if (kGathers) sum += times(values[j], from[j]);
          if (kScatters) to[j] += times(values[j], spread);
        }
      } else {
        if (kGathers) sum += dot<kBytes>(values, from, 1, before.length);
        if (kScatters) axpy<kBytes>(spread, values, to, 1, before.length);
      }
      // When segments only scatter, y may end with the square, so y[i] is left alone beyond it.
      if (kGathers || in_square) y[i] += times(alpha, sum);
    }
  };
  // The clamp leaves one of the two runs empty if the segments lie wholly on one side. For
  // segments 4 to 8 and 6 diagonal rows, 4 and 5 are run with their diagonal, 6 to 8 without.
  const int64_t middle = std::clamp(diagonal_rows, segments.start, segments.end());
  run(segments.start, middle, std::true_type());
  run(middle, segments.end(), std::false_type());
}

// C = alpha op(A) B + beta C. A segment gathers into its own element of the result, scatters into
// those before it, or both.
template <class T, class I>
void multiply_skyline(const Description& letters, int64_t m, int64_t k, const T* val, const I* pntr,
                      int64_t n, T alpha, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  if (m <= 0 || k <= 0 || n <= 0) return;
  const Description given = without_conjugates(letters);
  const bool plain = given.operation == Operation::kPlain;
  // B and C swap their numbers of rows when A is transposed. Both are stored by columns.
  const Dense<const T> right{b, ldb, false, plain ? k : m, n};
  const Dense<T> result{c, ldc, false, plain ? m : k, n};
  auto a = matrix(given, m, k, val, pntr);
  // Segments beyond the square have no diagonal, so they must not count when the work is shared
  // out.
  if (given.structure == Structure::kDiagonal) a.segments = std::min(m, k);
  const Resolved op =
      resolve<T>(given, given.triangle == Triangle::kLower ? Storage::kRows : Storage::kColumns);
  const Variant& variant = op.variant;
  const int64_t diagonal_rows = std::min(m, k);
  // Neither the matrix nor B is read in this case.
  if (alpha == T{}) return scale_rows(result, {0, result.rows}, beta);
  if (op.negative) alpha = -alpha;
  // Taken only after alpha has got its final sign, so that both directions agree.
  const T mirrored = variant.structure == Structure::kAntisymmetric ? -alpha : alpha;
  const bool is_diagonal = variant.structure == Structure::kDiagonal;
  // This number decides in scatter_product how many threads run and whether partial sums pay. Of a
  // diagonal matrix just one element per segment is read, however many are stored.
  const int64_t entries = is_diagonal ? diagonal_rows : a.entries();
  scatter_product(
      {entries}, right, beta, result,
      [&](Worker worker, const Dense<const T>& b, const Dense<T>& sum, Range& reach) {
        const Range mine = is_identity(variant) ? worker.share(diagonal_rows) : a.share(worker);
        const bool to_own = gathers(variant), to_others = scatters(variant);
        // scatter_product never copies a single column by rows, so b and sum have no gaps here and
        // can be passed as plain pointers.
        if (n == 1 && !is_diagonal) {
          // A reach of all rows means that sum is C itself or a part of its columns, and there is
          // nothing to clear. Otherwise the rows for the whole share are added to reach at once,
          // before the first of them is written to. Segments that only gather write to their own
          // rows, so the search for the first place is left out.
          if (reach.length < sum.rows) {
            const int64_t first = to_others ? a.first_place(mine) : mine.start;
            reach = extended(reach, {first, std::min(mine.end(), sum.rows) - first}, sum);
          }
          const auto run = [&](auto gathers, auto scatters) {
            run_on_processor([&](auto bytes) DOD_INLINED {
              multiply_segments<bytes, gathers, scatters>(a, mine, variant, diagonal_rows, alpha,
                                                          b.at, sum.at);
            });
          };
          // Three versions are made: gathering, scattering, and both.
          if (!to_others) return run(std::true_type(), std::false_type());
          return fixed(to_own, [&](auto gathers) { run(gathers, std::true_type()); });
        }
        run_on_processor([&](auto bytes) DOD_INLINED {
          for (int64_t i = mine.start; i < mine.end(); ++i) {
            const Range before = is_diagonal ? Range{i, 0} : a.before(i);
            const T* const values = before.length > 0 ? a.values(i, before) : nullptr;
            const bool on_diagonal = i < diagonal_rows && variant.diagonal != OnDiagonal::kNothing;
            // The rows must be in reach before anything is added to them, because it is extended()
            // that clears them.
            if (to_others) reach = extended(reach, before, sum);
            if (to_own || on_diagonal) reach = extended(reach, Range{i, 1}, sum);
            // With alpha multiplied in here, each column below needs one product for the diagonal.
            // The stored element is read only if it counts.
            const T diagonal = !on_diagonal ? T{}
                               : variant.diagonal == OnDiagonal::kOnes
                                   ? alpha
                                   : times(alpha, a.diagonal(i));
            // All columns take their turn with one segment, so its values are fetched from memory
            // once. If scatter_product has copied B by rows, row_step is no longer 1 and dot and
            // axpy go element by element.
            for (int64_t column = 0; column < sum.columns; ++column) {
              if (to_own && before.length > 0) {
                sum(i, column) += times(alpha, dot<bytes>(values, &b(before.start, column),
                                                          row_step(b), before.length));
              }
              if (to_others && before.length > 0) {
                axpy<bytes>(times(mirrored, b(i, column)), values, &sum(before.start, column),
                            row_step(sum), before.length);
              }
              if (on_diagonal) sum(i, column) += times(diagonal, b(i, column));
            }
          }
        });
      });
}

// x = M^-1 x for the rows of one block: what they ask of rows before it comes first, and what they
// ask of each other follows row by row. All segments must begin before the block or with it.
template <int kBytes, int kCount, class T, class I>
DOD_INLINED void solve_block(const Skyline<T, I>& a, bool unit, int64_t block, T* x) {
  // Everything in x before the block must be solved already.
  constexpr int kWidth = kBytes / sizeof(T);
  Elements<T, 1> rows[kCount];
#pragma unroll
  for (int i = 0; i < kCount; ++i) {
    const int64_t start = a.before(block + i).start;
    const T* const values = a.values(block + i, {start, 0});
    Sum<T, kWidth> sum;
    // The factor -1 makes this what has to be added to the right-hand side. These rows do not
    // depend on each other yet.
    each_run<kWidth>(0, block - start, [&](auto run, int64_t j) DOD_INLINED {
      sum.add(elements<kWidth, run>(values + j), elements<kWidth, run>(x + start + j), Real<T>(-1),
              false);
    });
    Real<T> parts[kParts<T>];
    sum.total().add_up(parts);
    rows[i] = elements<1>(x + block + i);
    for (int part = 0; part < kParts<T>; ++part) rows[i].lanes[part] += parts[part];
  }
#pragma unroll
  for (int i = 0; i < kCount; ++i) {
    // From here on values[j] belongs to place block + j, and values[i] is the diagonal. For block
    // 16 and i = 3, values[0] to values[2] are places 16 to 18. This holds only if the segment
    // reaches back to the block.
    const T* const values = a.values(block + i, {block, 0});
    Sum<T, 1> sum;
    // The sum begins with what is left of the right-hand side, and then loses the share of each
    // row of the block that is already solved.
    sum.by_real = rows[i];
#pragma unroll
    for (int j = 0; j < i; ++j) sum.add(-values[j], rows[j]);
    rows[i] = quotient<1>(sum.total(), Divisor<T>(unit ? T(1) : values[i]));
    put<1>(rows[i], x + block + i);
  }
}

// The same for a single short row.
template <class T, class I>
DOD_INLINED void solve_short(const Skyline<T, I>& a, bool unit, int64_t i, T* x) {
  const Range before = a.before_in_square(i);
  const T* const values = a.values(i, before);
  T own = x[i];
#pragma clang loop vectorize(disable) unroll(disable)
  for (int64_t j = 0; j < before.length; ++j) own -= times(values[j], x[before.start + j]);
  x[i] = unit ? own : Divisor<T>(a.diagonal(i))(own);
}

// x = M^-1 x for one column, when every row gathers.
template <class T, class I>
void solve_gathering(const Skyline<T, I>& a, bool unit, T* x) {
  constexpr int kRows = 8;
  constexpr int64_t kShortRow = 24;  // a vector with the row before waits until that is stored
  run_on_processor([&](auto bytes) DOD_INLINED {
    // That is, if segments have fewer than 8 elements on average, with the diagonal.
    if (a.entries() < kShort * a.segments) {  // to look for blocks would take longer than they save
      for (int64_t i = 0; i < a.segments; ++i) solve_short(a, unit, i, x);
      return;
    }
    // Goes downwards, since a row needs the results of those before it.
    for (int64_t i = 0; i < a.segments;) {
      // Of short rows the last one tells at once that not all of them begin before the block.
      bool whole = i + kRows <= a.segments && a.before_in_square(i + kRows - 1).start <= i;
      // Each of the eight rows must reach back to row i. For i = 16, row 23 needs at least seven
      // elements before its diagonal.
      for (int64_t row = i; whole && row < i + kRows; ++row) {
        whole = a.before_in_square(row).start <= i;
      }
      if (whole) {
        solve_block<bytes, kRows>(a, unit, i, x);
      } else if (a.before_in_square(i).length < kShortRow) {
        solve_short(a, unit, i, x);
      } else {
        // A block of one row always meets the condition of solve_block, and a long row gains from
        // its vectors.
        solve_block<bytes, 1>(a, unit, i, x);
      }
      i += whole ? kRows : 1;
    }
  });
}

// X = M^-1 X when every row scatters.
template <class T, class I>
void solve_scattering(const Skyline<T, I>& a, bool unit, const Dense<T>& x) {
  run_on_processor([&](auto bytes) DOD_INLINED {
    // Goes backwards: x[i] is final once all later segments have subtracted their share from it.
    // Then it is subtracted from the rows before it in turn.
    for (int64_t i = a.segments; i-- > 0;) {
      const Range before = a.before_in_square(i);
      const T* const values = a.values(i, before);
      // Made once for each segment, and used for all columns.
      const Divisor<T> pivot(unit ? T(1) : a.diagonal(i));
      for (int64_t column = 0; column < x.columns; ++column) {
        T* const at = &x(0, column);
        const T own = unit ? at[i] : pivot(at[i]);
        at[i] = own;
        axpy<bytes>(-own, values, at + before.start, 1, before.length);
      }
    }
  });
}

// C = alpha op(A)^-1 B.
template <class T, class I>
void solve_skyline(const Description& letters, int64_t m, const T* val, const I* pntr, int64_t n,
                   T alpha, const T* b, int64_t ldb, T* c, int64_t ldc) {
  if (m <= 0 || n <= 0) return;
  const Dense<T> result{c, ldc, false, m, n};
  if (alpha == T{}) return clear(result);
  const Description given = without_conjugates(letters);
  const auto a = matrix(given, m, m, val, pntr);
  const bool unit = given.diagonal == Diagonal::kUnit,
             diagonal = given.structure == Structure::kDiagonal;
  // The rows of a lower triangle gather, and so do the columns of an upper one that is transposed.
  // Both are solved from the first row on, the other two cases from the last.
  const bool gathers =
      (given.triangle == Triangle::kLower) == (given.operation == Operation::kPlain);
  // Solves in place and knows nothing of alpha or B, which are left to solve_columns.
  const auto solve = [&](const Dense<T>& x) {
    if (diagonal) {
      // With ones on the diagonal the solution is the right-hand side itself, so the loop is not
      // entered.
      for (int64_t column = 0; column < x.columns && !unit; ++column) {
        for (int64_t i = 0; i < m; ++i) x(i, column) = Divisor<T>(a.diagonal(i))(x(i, column));
      }
      return;
    }
    if (!gathers) return solve_scattering(a, unit, x);
    for (int64_t column = 0; column < x.columns; ++column) solve_gathering(a, unit, &x(0, column));
  };
  // As in the product, a diagonal matrix counts by its diagonal and not by what is stored.
  const int64_t entries = diagonal ? (unit ? 0 : m) : a.entries();
  solve_columns(entries, alpha, Dense<const T>{b, ldb, false, m, n}, result, solve);
}

}  // namespace
}  // namespace dod

// The functions for vectors pass them as matrices with one column. Their leading dimension of 1
// has no effect, since there is no second column to step to.
#define EXPORT(w, I, p, T)                                                                         \
  void dod_spblas_##w##dod_##p##skymm(const char* transa, const I* m, const I* n, const I* k,      \
                                      const T* alpha, const char* matdescra, const T* val,         \
                                      const I* pntr, const T* b, const I* ldb, const T* beta,      \
                                      T* c, const I* ldc) {                                        \
    dod::multiply_skyline(*dod::describe(*transa, matdescra, dod::kSkylineProduct, 3), *m, *k,     \
                          val, pntr, *n, *alpha, b, *ldb, *beta, c, *ldc);                         \
  }                                                                                                \
  void dod_spblas_##w##dod_##p##skymv(const char* transa, const I* m, const I* k, const T* alpha,  \
                                      const char* matdescra, const T* val, const I* pntr,          \
                                      const T* x, const T* beta, T* y) {                           \
    dod::multiply_skyline(*dod::describe(*transa, matdescra, dod::kSkylineProduct, 3), *m, *k,     \
                          val, pntr, 1, *alpha, x, 1, *beta, y, 1);                                \
  }                                                                                                \
  void dod_spblas_##w##dod_##p##skysm(const char* transa, const I* m, const I* n, const T* alpha,  \
                                      const char* matdescra, const T* val, const I* pntr,          \
                                      const T* b, const I* ldb, T* c, const I* ldc) {              \
    dod::solve_skyline(*dod::describe(*transa, matdescra, dod::kBlockSolve, 3), *m, val, pntr, *n, \
                       *alpha, b, *ldb, c, *ldc);                                                  \
  }                                                                                                \
  void dod_spblas_##w##dod_##p##skysv(const char* transa, const I* m, const T* alpha,              \
                                      const char* matdescra, const T* val, const I* pntr,          \
                                      const T* x, T* y) {                                          \
    dod::solve_skyline(*dod::describe(*transa, matdescra, dod::kBlockSolve, 3), *m, val, pntr, 1,  \
                       *alpha, x, 1, y, 1);                                                        \
  }
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT)
