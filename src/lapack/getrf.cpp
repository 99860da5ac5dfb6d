// LU factorization with partial pivoting. A matrix with many columns is cut into blocks that the
// threads take one by one; a tall and narrow one is a single panel, whose rows the whole team
// shares.
#include <dod/lapack.h>

#include <algorithm>

#include "core/blas/magnitude.hpp"
#include "core/lapack/kernels.hpp"
#include "core/lapack/pivot.hpp"
#include "src/blas/product.hpp"
#include "src/blas/tiny.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/block_lu.hpp"
#include "src/service/crew.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

template <class T>
struct PivotedLu {
  Matrix<T> a;
  int64_t* ipiv;
  FirstZeroPivot zero = {};

  int64_t steps() const { return std::min(a.rows, a.columns); }

  // The interchanges of the factored columns, on others.
  void interchange(Range factored, Range others) const {
    Lapack<T>::laswp(others.length, a.at(0, others.start), a.ld, factored.start + 1, factored.end(),
                     ipiv, 1);
  }
};

template <class T>
bool factor_by_blocks(const RoutineName& name, PivotedLu<T>& lu, int threads) {
  const Matrix<T>& a = lu.a;
  const auto factor = [&](Range columns) {
    const int64_t start = columns.start;
    const int64_t zero =
        Lapack<T>::getrf(a.rows - start, columns.length, a.at(start, start), a.ld, lu.ipiv + start);
    for (int64_t i = start; i < columns.end(); ++i) lu.ipiv[i] += start;
    return zero;
  };
  const auto interchange = [&](Range factored, Range others) { lu.interchange(factored, others); };
  return factor_by_blocks(a, lu.steps(), tuning(2, name, a.rows, a.columns),
                          tuning(1, name, a.rows, a.columns), threads, lu.zero, factor,
                          interchange);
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
    Real<T> size = -1;
  };

  TallLu(PivotedLu<T>& lu, Crew& crew, Candidate* candidates)
      : lu_(lu), a_(lu.a), crew_(crew), candidates_(candidates) {}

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
      solve_rows(a_, factored, share(others, me));
    });
    crew_.each([&](Worker me) {
      const Range rows = rows_below(factored.end(), me);
      OneThread::gemm(T(-1), a_.block(rows, factored), a_.block(factored, others), T(1),
                      a_.block(rows, others));
    });
  }

 private:
  static Range share(Range columns, Worker me) {
    const Range mine = me.share(columns.length);
    return {columns.start + mine.start, mine.length};
  }

  // The crew meets once for each column.
  void factor_narrow(Range columns) {
    const int64_t j = columns.start;
    T pivot(1);
    for (int64_t c = 0; c < columns.length; ++c) {
      T* const column = a_.at(0, j + c);
      solve_rows(a_, {j, c}, {j + c, 1});
      crew_.each([&](Worker me) {
        const Range rows = rows_below(j + c, me);
        if (rows.length == 0) return void(candidates_[me.index] = {});
        const int64_t largest = Lapack<T>::getrf_column(rows.length, c, a_.at(rows.start, j), a_.ld,
                                                        column + j, pivot, column + rows.start);
        candidates_[me.index] = {rows.start + largest, magnitude(column[rows.start + largest])};
      });
      choose_pivot(columns, c);
      pivot = column[j + c];
      lu_.zero.note(j + c, pivot == T{});
    }
    crew_.each([&](Worker me) {
      const Range rows = rows_below(columns.end(), me);
      core::divide_by_pivot(rows.length, a_.at(rows.start, columns.end() - 1), pivot);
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
      Kernels<T>::swap(columns.length, a_.at(j, columns.start), a_.ld, a_.at(row, columns.start),
                       a_.ld);
    }
  }

  // A member's rows from the first one on. They stay the same from step to step, and so in its
  // caches.
  Range rows_below(int64_t first, Worker me) const {
    const Range mine = me.share(a_.rows, 64 / sizeof(T));
    const int64_t start = std::max(first, mine.start);
    return {start, std::max<int64_t>(mine.end() - start, 0)};
  }

  PivotedLu<T>& lu_;
  const Matrix<T>& a_;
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
           if (lu.a.columns > panel.length) {
             tall.update(panel, {panel.length, lu.a.columns - panel.length});
           }
         });
}

// The crew meets for every column, so that the work on one has to make up for it.
template <class T>
int threads_for_tall(const Matrix<T>& a) {
  constexpr double kLeast = 8;  // portions
  return threads_for(
      {.multiplications = double(a.rows) * a.columns, .bytes = 2.0 * a.rows * sizeof(T)},
      DOD_DOMAIN_ALL, kLeast);
}

template <class T>
int64_t factor_alone(const PivotedLu<T>& lu) {
  return Lapack<T>::getrf(lu.a.rows, lu.a.columns, lu.a.data, lu.a.ld, lu.ipiv);
}

template <class T>
int64_t getrf_tall(PivotedLu<T> lu) {
  const int threads = threads_for_tall(lu.a);
  return threads > 1 && factor_tall(lu, threads) ? lu.zero.column : factor_alone(lu);
}

template <class T>
int64_t getrf_by_blocks(const RoutineName& name, PivotedLu<T> lu) {
  constexpr double kLeast = 120;  // portions; before, threads wait for the panels most of the time
  const double elements = double(lu.a.rows) * lu.a.columns;
  const double crossover = tuning(3, name, lu.a.rows, lu.a.columns);
  const int threads = elements >= crossover * crossover
                          ? threads_for({.multiplications = kWeight<T> * elements * lu.steps() / 2},
                                        DOD_DOMAIN_ALL, kLeast)
                          : 1;
  return threads > 1 && factor_by_blocks(name, lu, threads) ? lu.zero.column : factor_alone(lu);
}

// A square, and many columns beside it that only wait for its factors: some at a time, so that they
// stay in a cache between the steps.
template <class T>
int64_t getrf_wide(const RoutineName& name, const PivotedLu<T>& lu) {
  const Range square{0, lu.a.rows};
  const int64_t info = getrf_by_blocks<T>(name, {lu.a.columns_of(square), lu.ipiv});
  const int64_t others = lu.a.columns - lu.a.rows;
  const int64_t width = std::max<int64_t>(128, (256 << 10) / (lu.a.rows * sizeof(T)));
  const double elements = double(lu.a.rows) * others;
  const int threads =
      threads_for({.multiplications = elements * lu.a.rows / 2, .bytes = elements * sizeof(T)});
  run_parts((others + width - 1) / width, threads, [&](int64_t part) {
    const int64_t start = part * width;
    const Range columns{lu.a.rows + start, std::min(width, others - start)};
    lu.interchange(square, columns);
    solve_rows(lu.a, square, columns);
  });
  return info;
}

template <class T>
int64_t getrf(const RoutineName& name, int64_t m, int64_t n, T* a, int64_t lda, int64_t* ipiv) {
  if (m == 0 || n == 0) return 0;
  const PivotedLu<T> lu{{a, m, n, lda}, ipiv};
  if (is_tiny(m, n)) return factor_alone(lu);
  // With so many bytes in a column, one thread would take too long for each panel.
  if (m * int64_t(sizeof(T)) >= 200 * n) return getrf_tall(lu);
  return n >= 32 * m ? getrf_wide(name, lu) : getrf_by_blocks(name, lu);
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                             \
  void dod_lapack_##p##getrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,       \
                             int64_t* ipiv, int64_t* info) {                                     \
    *info = dod::check_arguments(                                                                \
        #p "getrf", {{1, *m >= 0}, {2, *n >= 0}, {4, *lda >= std::max<int64_t>(1, *m)}});        \
    if (*info == 0) *info = dod::getrf(#p "getrf", *m, *n, a, *lda, ipiv);                       \
  }                                                                                              \
  int64_t dod_lapack_##p##getrf_ts(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, \
                                   int64_t* ipiv, int64_t* info) {                               \
    *info = dod::check_arguments(                                                                \
        #p "getrf_ts", {{1, *m >= 0}, {2, *n >= 0}, {4, *lda >= std::max<int64_t>(1, *m)}});     \
    if (*info == 0 && *m > 0 && *n > 0) {                                                        \
      *info = dod::getrf_tall<T>({{a, *m, *n, *lda}, ipiv});                                     \
    }                                                                                            \
    return 0;                                                                                    \
  }
DOD_FOR_EACH_TYPE(EXPORT)
