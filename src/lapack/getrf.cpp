// LU factorization with partial pivoting. A matrix with many columns is cut into blocks that the
// threads take one by one; a tall and narrow one is a single panel, whose rows the whole team
// shares.
#include <dod/lapack.h>

#include <algorithm>

#include "core/blas/magnitude.hpp"
#include "core/lapack/kernels.hpp"
#include "core/lapack/pivot.hpp"
#include "src/service/team.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/block_lu.hpp"
#include "src/service/crew.hpp"

namespace dod {
namespace {

template <class T>
struct PivotedLu : LuMatrix<T> {
  int64_t* ipiv;

  int64_t steps() const { return std::min(this->m, this->n); }

  // The interchanges of the factored columns, on others.
  void interchange(Range factored, Range others) const {
    core::laswp(others.length, this->at(0, others.start), this->lda, factored.start + 1,
                factored.end(), ipiv, 1);
  }
};

template <class T>
bool factor_by_blocks(const RoutineName& name, PivotedLu<T>& lu, int threads) {
  const auto factor = [&](Range columns) {
    const int64_t start = columns.start;
    const int64_t zero =
        core::getrf(lu.m - start, columns.length, lu.at(start, start), lu.lda, lu.ipiv + start);
    for (int64_t i = start; i < columns.end(); ++i) lu.ipiv[i] += start;
    return zero;
  };
  const auto interchange = [&](Range factored, Range others) { lu.interchange(factored, others); };
  return factor_by_blocks(lu, lu.steps(), tuning(2, name, lu.m, lu.n), tuning(1, name, lu.m, lu.n),
                          threads, factor, interchange);
}

// Columns that are factored one at a time before others are updated by a product.
constexpr int64_t kNarrow = 16;

// The whole matrix as one panel: the crew shares the rows of every step.
template <class T>
class TallLu {
 public:
  // A member's largest element.
  struct alignas(64) Candidate {
    int64_t row = -1;
    decltype(magnitude(T{})) size = -1;
  };

  TallLu(PivotedLu<T>& lu, Crew& crew, Candidate* candidates)
      : lu_(lu), crew_(crew), candidates_(candidates) {}

  void factor(Range columns) {
    if (columns.length <= kNarrow) return factor_narrow(columns);
    const int64_t half = columns.length / 2;
    const Range left{columns.start, half}, right{columns.start + half, columns.length - half};
    factor(left);
    update(left, right);
    factor(right);
    crew_.each([&](Worker me) { lu_.interchange(right, share(left, me)); });
  }

  void update(Range factored, Range others) {
    crew_.each([&](Worker me) {
      lu_.interchange(factored, share(others, me));
      lu_.solve(factored, share(others, me));
    });
    crew_.each([&](Worker me) {
      const Range rows = rows_below(factored.end(), me);
      core::gemm('N', 'N', rows.length, others.length, factored.length, -1,
                 lu_.at(rows.start, factored.start), lu_.lda, lu_.at(factored.start, others.start),
                 lu_.lda, 1, lu_.at(rows.start, others.start), lu_.lda);
    });
  }

 private:
  static Range share(Range columns, Worker me) {
    const Range mine = balanced_range(columns.length, me.index, me.size);
    return {columns.start + mine.start, mine.length};
  }

  // The crew meets once for each column.
  void factor_narrow(Range columns) {
    const int64_t j = columns.start;
    T pivot(1);
    for (int64_t c = 0; c < columns.length; ++c) {
      T* const column = lu_.at(0, j + c);
      core::trsm('L', 'L', 'N', 'U', c, 1, 1, lu_.at(j, j), lu_.lda, column + j, lu_.lda);
      crew_.each([&](Worker me) {
        const Range rows = rows_below(j + c, me);
        if (rows.length == 0) return void(candidates_[me.index] = {});
        const int64_t largest = core::getrf_column(rows.length, c, lu_.at(rows.start, j), lu_.lda,
                                                   column + j, pivot, column + rows.start);
        candidates_[me.index] = {rows.start + largest, magnitude(column[rows.start + largest])};
      });
      choose_pivot(columns, c);
      pivot = column[j + c];
      if (pivot == T{}) lu_.note_zero_pivot(j + c + 1);
    }
    crew_.each([&](Worker me) {
      const Range rows = rows_below(columns.end(), me);
      core::divide_by_pivot(rows.length, lu_.at(rows.start, columns.end() - 1), pivot);
    });
  }

  void choose_pivot(Range columns, int64_t c) {
    const int64_t j = columns.start + c;
    Candidate best = candidates_[0];
    for (int i = 1; i < crew_.size(); ++i) {
      if (candidates_[i].size > best.size) best = candidates_[i];
    }
    const int64_t row = best.row < 0 ? j : best.row;
    lu_.ipiv[j] = row + 1;
    if (row != j) {
      core::swap(columns.length, lu_.at(j, columns.start), lu_.lda, lu_.at(row, columns.start),
                 lu_.lda);
    }
  }

  // A member's rows from the first one on. They stay the same from step to step, and so in its
  // caches.
  Range rows_below(int64_t first, Worker me) const {
    const Range mine = balanced_range(lu_.m, me.index, me.size, 64 / sizeof(T));
    const int64_t start = std::max(first, mine.start);
    return {start, std::max<int64_t>(mine.end() - start, 0)};
  }

  PivotedLu<T>& lu_;
  Crew& crew_;
  Candidate* candidates_;
};

template <class T>
bool factor_tall(PivotedLu<T>& lu, int threads) {
  using Candidate = typename TallLu<T>::Candidate;
  const Buffer<Candidate> candidates = allocate<Candidate>(threads);
  return candidates && Crew::run(threads, [&](Crew& crew) {
           TallLu<T> tall(lu, crew, candidates.get());
           const Range panel{0, lu.steps()};
           tall.factor(panel);
           if (lu.n > panel.length) tall.update(panel, {panel.length, lu.n - panel.length});
         });
}

// Whether the matrix is best taken as one panel: with so many bytes in a column, one thread would
// take too long for each panel.
template <class T>
bool is_tall(int64_t m, int64_t n) {
  return m * int64_t(sizeof(T)) >= 200 * n;
}

template <class T>
int threads_for_tall(int64_t m, int64_t n) {
  constexpr int64_t kWork = 2400000;  // from here on a column makes up for the crew's meeting
  return m * int64_t(sizeof(T)) * (n + 20) >= kWork ? dod_serv_get_max_threads() : 1;
}

template <class T>
int64_t getrf(const RoutineName& name, int64_t m, int64_t n, T* a, int64_t lda, int64_t* ipiv) {
  if (m == 0 || n == 0) return 0;
  const bool tall = is_tall<T>(m, n);
  const int64_t crossover = tuning(3, name, m, n);
  const int threads = tall                             ? threads_for_tall<T>(m, n)
                      : m * n >= crossover * crossover ? dod_serv_get_max_threads()
                                                       : 1;
  PivotedLu<T> lu{{m, n, a, lda}, ipiv};
  if (threads > 1 && (tall ? factor_tall(lu, threads) : factor_by_blocks(name, lu, threads))) {
    return lu.info;
  }
  return core::getrf(m, n, a, lda, ipiv);
}

template <class T>
int64_t getrf_tall(int64_t m, int64_t n, T* a, int64_t lda, int64_t* ipiv) {
  if (m == 0 || n == 0) return 0;
  const int threads = threads_for_tall<T>(m, n);
  PivotedLu<T> lu{{m, n, a, lda}, ipiv};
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
