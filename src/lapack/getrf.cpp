// LU factorization with partial pivoting. A matrix with many columns is cut into blocks that the
// threads take one by one; a tall and narrow one is a single panel, whose rows the whole team
// shares.
#include <dod/blas_reductions.h>
#include <dod/lapack.h>

#include <algorithm>
#include <limits>

#include "core/blas/magnitude.hpp"
#include "core/lapack/kernels.hpp"
#include "src/blas/team.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/block_columns.hpp"
#include "src/lapack/crew.hpp"
#include "src/lapack/lu_matrix.hpp"

namespace dod {
namespace {

#define OVERLOAD(p, T)                            \
  int64_t largest(int64_t n, const T* x) {        \
    const int64_t one = 1;                        \
    return dod_blas_xi##p##amax(&n, x, &one) - 1; \
  }
DOD_FOR_EACH_TYPE(OVERLOAD)

template <class T>
struct PivotedLu : LuMatrix<T> {
  int64_t n;
  int64_t* ipiv;

  int64_t steps() const { return std::min(this->m, n); }

  // The interchanges of the factored columns, on others.
  void interchange(Range factored, Range others) const {
    core::laswp(others.length, this->at(0, others.start), this->lda, factored.start + 1,
                factored.end(), ipiv, 1);
  }
};

template <class T>
void factor_by_blocks(PivotedLu<T>& lu, BlockColumns& blocks, int threads) {
  const auto apply = [&](Range panels, Range block) {
    lu.interchange(panels, block);
    lu.solve(panels, block);
    lu.subtract_product(panels, block, lu.rows_below(panels));
  };
  const auto factor = [&](Range block) {
    const int64_t start = block.start;
    const int64_t zero =
        core::getrf(lu.m - start, block.length, lu.at(start, start), lu.lda, lu.ipiv + start);
    for (int64_t i = start; i < block.end(); ++i) lu.ipiv[i] += start;
    if (zero) lu.note_zero_pivot(start + zero);
  };
  const auto settle = [&](Range panel, Range later) { lu.interchange(later, panel); };
  run_team(threads, [&](Member) { blocks.run(apply, factor, settle); });
}

// Columns that are factored one at a time before others are updated by a product.
constexpr int64_t kNarrow = 16;

// The whole matrix as one panel: the crew shares the rows of every step.
template <class T>
class TallLu {
 public:
  TallLu(PivotedLu<T>& lu, Crew& crew, Range* candidates)
      : lu_(lu), crew_(crew), pivots_(candidates) {}

  void factor(Range columns) {
    if (columns.length <= kNarrow) return factor_narrow(columns);
    const int64_t half = columns.length / 2;
    const Range left{columns.start, half}, right{columns.start + half, columns.length - half};
    factor(left);
    update(left, right);
    factor(right);
    crew_.each([&](Member me) { lu_.interchange(right, share(left, me)); });
  }

  void update(Range factored, Range others) {
    crew_.each([&](Member me) {
      lu_.interchange(factored, share(others, me));
      lu_.solve(factored, share(others, me));
    });
    crew_.each([&](Member me) {
      lu_.subtract_product(factored, others,
                           balanced_range(lu_.m - factored.end(), me.index, me.size));
    });
  }

 private:
  using Real = decltype(magnitude(T{}));

  static Range share(Range columns, Member me) {
    const Range mine = balanced_range(columns.length, me.index, me.size);
    return {columns.start + mine.start, mine.length};
  }

  // The crew meets once for each column: it divides the column before by its pivot, brings this one
  // up to date and looks for the largest element.
  void factor_narrow(Range columns) {
    const int64_t j = columns.start, width = columns.length;
    for (int64_t c = 0; c <= width; ++c) {
      T* const column = lu_.at(0, j + c);
      const T* const pivot = c > 0 ? lu_.at(j + c - 1, j + c - 1) : nullptr;
      if (c < width)
        core::trsm('L', 'L', 'N', 'U', c, 1, 1, lu_.at(j, j), lu_.lda, column + j, lu_.lda);
      crew_.each([&](Member me) {
        const Range rows = balanced_range(lu_.m - j - c, me.index, me.size);
        const int64_t first = j + c + rows.start;
        if (pivot && *pivot != T{}) divide(rows.length, lu_.at(first, j + c - 1), *pivot);
        if (c == width) return;
        core::gemv('N', rows.length, c, -1, lu_.at(first, j), lu_.lda, column + j, 1, 1,
                   column + first, 1);
        pivots_[me.index] = {first + largest(rows.length, column + first), rows.length};
      });
      if (c < width) choose_pivot(columns, c);
    }
  }

  void choose_pivot(Range columns, int64_t c) {
    const int64_t j = columns.start, width = columns.length;
    const T* const column = lu_.at(0, j + c);
    int64_t row = j + c;
    for (int i = 0; i < crew_.size(); ++i) {
      if (pivots_[i].length == 0) continue;
      const Real value = magnitude(column[pivots_[i].start]), best = magnitude(column[row]);
      if (value > best || (value != value && best == best)) row = pivots_[i].start;
    }
    lu_.ipiv[j + c] = row + 1;
    if (row != j + c) core::swap(width, lu_.at(j + c, j), lu_.lda, lu_.at(row, j), lu_.lda);
    if (column[j + c] == T{}) lu_.note_zero_pivot(j + c + 1);
  }

  static void divide(int64_t count, T* x, T pivot) {
    if (magnitude(pivot) >= std::numeric_limits<Real>::min())
      return core::scal(count, T(1) / pivot, x, 1);
    for (int64_t i = 0; i < count; ++i) x[i] /= pivot;  // its reciprocal would overflow
  }

  PivotedLu<T>& lu_;
  Crew& crew_;
  Range* pivots_;
};

template <class T>
bool factor_tall(PivotedLu<T>& lu, int threads) {
  const Buffer<Range> candidates = allocate<Range>(threads);
  return candidates && Crew::run(threads, [&](Crew& crew) {
           TallLu<T> tall(lu, crew, candidates.get());
           const Range panel{0, lu.steps()};
           tall.factor(panel);
           if (lu.n > panel.length) tall.update(panel, {panel.length, lu.n - panel.length});
         });
}

// Whether the matrix is best taken as one panel: others have enough work beside each panel for the
// other threads.
bool is_tall(int64_t m, int64_t n) { return m >= 32 * n && n <= 640; }

int threads_for_tall(int64_t m, int64_t n) {
  constexpr int64_t kElements = 1 << 16;  // from here on a crew makes up for its meetings
  return m * n >= kElements ? dod_serv_get_max_threads() : 1;
}

template <class T>
int64_t getrf(const RoutineName& name, int64_t m, int64_t n, T* a, int64_t lda, int64_t* ipiv) {
  if (m == 0 || n == 0) return 0;
  const bool tall = is_tall(m, n);
  const int64_t crossover = tuning(3, name, m, n);
  const int threads = tall                             ? threads_for_tall(m, n)
                      : m * n >= crossover * crossover ? dod_serv_get_max_threads()
                                                       : 1;
  if (threads > 1) {
    PivotedLu<T> lu{{m, a, lda}, n, ipiv};
    if (tall) {
      if (factor_tall(lu, threads)) return lu.info;
    } else if (BlockColumns blocks(n, lu.steps(), tuning(1, name, m, n)); blocks) {
      factor_by_blocks(lu, blocks, threads);
      return lu.info;
    }
  }
  return core::getrf(m, n, a, lda, ipiv);
}

template <class T>
int64_t getrf_tall(int64_t m, int64_t n, T* a, int64_t lda, int64_t* ipiv) {
  if (m == 0 || n == 0) return 0;
  const int threads = threads_for_tall(m, n);
  PivotedLu<T> lu{{m, a, lda}, n, ipiv};
  return threads > 1 && factor_tall(lu, threads) ? lu.info : core::getrf(m, n, a, lda, ipiv);
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                             \
  void dod_lapack_##p##getrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,       \
                             int64_t* ipiv, int64_t* info) {                                     \
    *info = dod::getrf(#p "getrf", *m, *n, a, *lda, ipiv);                                       \
  }                                                                                              \
  int64_t dod_lapack_##p##getrf_ts(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, \
                                   int64_t* ipiv, int64_t* info) {                               \
    *info = dod::getrf_tall(*m, *n, a, *lda, ipiv);                                              \
    return 0;                                                                                    \
  }
DOD_FOR_EACH_TYPE(EXPORT)
