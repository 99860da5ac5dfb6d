// Eigenvectors of a symmetric tridiagonal matrix that belong to given eigenvalues, by inverse
// iteration. Threads take clusters of close eigenvalues, whose vectors are made orthogonal to each
// other; in a cluster that would keep one thread busy after the others, all share these products.
#include <dod/lapack.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "core/blas/reductions.hpp"
#include "core/lapack/kernels.hpp"
#include "core/service/buffer.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/real_columns.hpp"
#include "src/service/crew.hpp"

namespace dod {
namespace {

// An independent block of the matrix. scale brings it to elements around 1, which have that norm.
template <class R>
struct Block {
  Range rows{0, 0};
  R scale = 1, norm = 0;
};

template <class T>
class InverseIteration {
  using R = Real<T>;

 public:
  // w, iblock and isplit are LAPACK's: the eigenvalues by blocks and within a block in ascending
  // order, the block of each, and the last row of each block.
  InverseIteration(const R* d, const R* e, const R* w, const int64_t* iblock, const int64_t* isplit,
                   const Matrix<T>& z, int64_t* failures)
      : d_(d), e_(e), w_(w), iblock_(iblock), isplit_(isplit), z_(z), failures_(failures) {}

  // work has 5 n elements, pivots n. Each failure is marked by its number, counted from 1.
  void run(R* work, int64_t* pivots) const {
    constexpr double kPrice = 400;  // multiplications in the time that an element takes
    const int64_t n = z_.rows, m = z_.columns;
    int threads = threads_for({.multiplications = kPrice * double(n) * double(m)});
    const Buffer<R> works = threads > 1 ? allocate<R>(5 * n * threads) : nullptr;
    const Buffer<int64_t> all_pivots = threads > 1 ? allocate<int64_t>(n * threads) : nullptr;
    if (!works || !all_pivots) threads = 1;

    const auto is_large = [=](Range vectors) { return vectors.length * threads > m; };
    each_cluster([&](const Block<R>& block, Range vectors) {
      if (!is_large(vectors)) return;
      const auto lead = [&](Crew& crew) {
        solve(block, vectors, {work, pivots, &crew, works.get()});
      };
      if (!Crew::run(threads, lead)) solve(block, vectors, {work, pivots});
    });
    run_team(threads, [&](Member me) {
      R* const own_work = threads > 1 ? works.get() + 5 * n * me.index : work;
      int64_t* const own_pivots = threads > 1 ? all_pivots.get() + n * me.index : pivots;
      int64_t cluster = 0, mine = me.index;
      each_cluster([&](const Block<R>& block, Range vectors) {
        if (is_large(vectors) || cluster++ != mine) return;
        solve(block, vectors, {own_work, own_pivots});
        mine = me.size + me.next_part();
      });
    });
  }

 private:
  // What a vector is computed with: 5 n and n elements and, where several threads share the
  // products with a cluster, as many as there are vectors for each of them.
  struct Room {
    R* work;
    int64_t* pivots;
    Crew* crew = nullptr;
    R* sums = nullptr;
  };

  Block<R> block(int64_t number) const {
    if (number < 1) return {};
    const int64_t start = number == 1 ? 0 : isplit_[number - 2], end = isplit_[number - 1];
    R largest = std::abs(d_[end - 1]);
    for (int64_t i = start; i < end - 1; ++i) {
      largest = std::max({largest, std::abs(d_[i]), std::abs(e_[i])});
    }
    Block<R> result{{start, end - start}};
    if (largest > 0 && std::isfinite(largest)) {
      constexpr int kMost = std::numeric_limits<R>::max_exponent - 1;
      result.scale = std::scalbn(R(1), std::min(kMost, -std::ilogb(largest)));
    }
    for (int64_t i = start; i < end; ++i) {
      const R above = i > start ? e_[i - 1] : 0, below = i < end - 1 ? e_[i] : 0;
      const R sum = std::abs(d_[i] * result.scale) + std::abs(above * result.scale) +
                    std::abs(below * result.scale);
      result.norm = std::max(result.norm, sum);
    }
    return result;
  }

  // Calls visit(block, vectors) for the eigenvalues of a block that follow each other closely.
  template <class Visit>
  void each_cluster(Visit visit) const {
    constexpr R kClose = R(0.001);
    Block<R> current;
    for (int64_t j = 0, end; j < z_.columns; j = end) {
      if (j == 0 || iblock_[j] != iblock_[j - 1]) current = block(iblock_[j]);
      for (end = j + 1; end < z_.columns && iblock_[end] == iblock_[j]; ++end) {
        if ((w_[end] - w_[end - 1]) * current.scale > kClose * current.norm) break;
      }
      visit(current, Range{j, end - j});
    }
  }

  // What to subtract from the diagonal for an eigenvalue: itself, or a little less.
  //
  // Exactly at several equal eigenvalues rounding errors decide which of their vectors grows, and
  // it is always the same one. A little below them all grow alike, and those of smaller eigenvalues
  // have been found already.
  struct Shift {
    R exact, less;
    bool is_tied;
  };

  Shift shift(const Block<R>& block, Range cluster, int64_t j) const {
    constexpr R kEqual = 8, kAway = 100;  // rounding errors
    const R rounding = std::numeric_limits<R>::epsilon() * block.norm;
    const auto gap_before = [&](int64_t i) {
      const bool inside = i > cluster.start && i < cluster.end();
      return inside ? (w_[i] - w_[i - 1]) * block.scale : std::numeric_limits<R>::infinity();
    };
    // With an infinite norm every gap is small, also those at the ends.
    int64_t first = j, end = j + 1;
    while (first > cluster.start && gap_before(first) <= kEqual * rounding) --first;
    while (end < cluster.end() && gap_before(end) <= kEqual * rounding) ++end;
    const R exact = w_[j] * block.scale;
    const R away = std::min({kAway * rounding, gap_before(first) / 10, gap_before(end) / 10});
    return {exact, exact - away, end - first > 1};
  }

  // The vectors of a cluster, one after the other.
  void solve(const Block<R>& block, Range vectors, const Room& room) const {
    const int64_t n = block.rows.length;
    R* const work = room.work;
    // The same for each cluster, so that the result doesn't depend on the threads.
    std::array<int64_t, 4> seed = {1, 1, 1, 1};
    for (int64_t j = vectors.start; j < vectors.end(); ++j) {
      std::fill_n(z_.at(0, j), z_.rows, T(0));
      failures_[j] = 0;
      if (n == 0) continue;
      if (n == 1) {
        z_(block.rows.start, j) = T(1);
        continue;
      }
      Lapack<R>::larnv(2, seed.data(), n, work);
      const Range earlier{vectors.start, j - vectors.start};
      if (!iterate(block, shift(block, vectors, j), earlier, room)) {
        failures_[j] = j + 1;
      }
      const R largest = work[Reductions<R>::iamax(n, work, 1) - 1];
      const R factor = std::copysign(1 / Reductions<R>::nrm2(n, work, 1), largest);
      R* const vector = real_columns(z_).at(0, j) + kParts<T> * block.rows.start;
      for (int64_t i = 0; i < n; ++i) vector[i] = factor * work[i];
    }
    if (n < 2) return;
    for (int64_t j = vectors.start; j < vectors.end(); ++j) {
      spread_column(n, z_.at(block.rows.start, j));
    }
  }

  // Improves the vector x at the start of work until it has grown enough for two steps more than
  // needed. False when it doesn't.
  bool iterate(const Block<R>& block, const Shift& shift, Range earlier, const Room& room) const {
    constexpr int kSteps = 5, kGoodSteps = 3;
    constexpr R kRounding = std::numeric_limits<R>::epsilon();
    const int64_t n = block.rows.length;
    R *const x = room.work, *const above = x + n, *const below = above + n,
             *const diagonal = below + n;
    R* const second = diagonal + n;
    const auto factor = [&](R subtracted) {
      for (int64_t i = 0; i < n; ++i) diagonal[i] = d_[block.rows.start + i] * block.scale;
      for (int64_t i = 0; i < n - 1; ++i) {
        above[i] = below[i] = e_[block.rows.start + i] * block.scale;
      }
      Lapack<R>::lagtf(n, diagonal, subtracted, above, below, 0, second, room.pivots);
    };
    factor(shift.is_tied ? shift.less : shift.exact);
    // With such a pivot the solution could outgrow all numbers.
    const auto vanishes = [](R pivot) { return std::abs(pivot) < kRounding * kRounding; };
    if (!shift.is_tied && std::any_of(diagonal, diagonal + n, vanishes)) factor(shift.less);
    const R pivot = std::max(kRounding, std::abs(diagonal[n - 1]));
    const R enough = std::sqrt(R(0.1) / R(n));
    const auto largest = [=] { return std::abs(x[Reductions<R>::iamax(n, x, 1) - 1]); };
    R tolerance = 0;
    int good = 0;
    for (int step = 0; step < kSteps; ++step) {
      Kernels<R>::scal(n, R(n) * block.norm * pivot / largest(), x, 1);
      Lapack<R>::lagts(-1, n, diagonal, above, below, second, room.pivots, x, &tolerance);
      // A step that has mostly brought back earlier vectors leaves rounding errors: one more helps.
      const bool clean = remove_earlier(block, earlier, room);
      good += largest() >= enough;
      if (clean && good >= kGoodSteps) break;
    }
    return good >= kGoodSteps;
  }

  // Makes the vector at the start of work orthogonal to those of the cluster that are done. Some of
  // these at a time, which the caches hold for the second product. Where little is left of the
  // vector, the rounding errors of the first pass count; false then.
  bool remove_earlier(const Block<R>& block, Range earlier, const Room& room) const {
    constexpr int64_t kWorthSharing = 32 << 10, kCached = 256 << 10;  // bytes
    if (earlier.length == 0) return true;
    const Matrix<R> v = real_columns(z_.block(block.rows, earlier));
    const int64_t bytes = v.rows * int64_t(sizeof(R));
    const int threads = room.crew && bytes * v.columns >= kWorthSharing ? room.crew->size() : 1;
    const int64_t width = std::clamp<int64_t>(kCached * threads / bytes, 1, v.columns);
    // The column that x will get is free until then.
    R *const x = room.work, *const column = real_columns(z_).at(0, earlier.end());
    R* const sums = threads > 1 ? room.sums : column;
    const auto share = [&](const auto& work) {
      threads > 1 ? room.crew->each(work) : work(Worker{0, 1});
    };
    const auto remove = [&] {
      R removed = 0;
      for (int64_t start = 0; start < v.columns; start += width) {
        const Matrix<R> some = v.columns_of({start, std::min(width, v.columns - start)});
        const int64_t count = some.columns;
        share([&](Worker me) {
          const Range rows = me.share(v.rows, 64 / sizeof(R));
          R* const own = sums + me.index * count;
          std::fill_n(own, count, R(0));
          Kernels<R>::gemv('T', rows.length, count, 1, some.at(rows.start, 0), v.ld, x + rows.start,
                           1, 1, own, 1);
        });
        for (int k = 1; k < threads; ++k) Kernels<R>::axpy(count, 1, sums + k * count, 1, sums, 1);
        share([&](Worker me) {
          const Range rows = me.share(v.rows, 64 / sizeof(R));
          Kernels<R>::gemv('N', rows.length, count, -1, some.at(rows.start, 0), v.ld, sums, 1, 1,
                           x + rows.start, 1);
        });
        removed = std::hypot(removed, Reductions<R>::nrm2(count, sums, 1));
      }
      return removed < Reductions<R>::nrm2(v.rows, x, 1);
    };
    const bool clean = remove();
    if (!clean) remove();
    std::fill_n(column, earlier.length, R(0));
    return clean;
  }

  const R *d_, *e_, *w_;
  const int64_t *iblock_, *isplit_;
  Matrix<T> z_;
  int64_t* failures_;
};

// The info for the first eigenvalue that is out of order.
template <class R>
int64_t check_order(const RoutineName& name, int64_t n, int64_t m, const R* w,
                    const int64_t* iblock) {
  for (int64_t j = 0; j < m; ++j) {
    const bool follows = j == 0 || iblock[j] >= iblock[j - 1];
    const bool ascends = j == 0 || iblock[j] > iblock[j - 1] || !(w[j] < w[j - 1]);
    const int64_t info = check_arguments(name, {{6, follows && iblock[j] <= n}, {5, ascends}});
    if (info) return info;
  }
  return 0;
}

template <class T>
int64_t stein(const Real<T>* d, const Real<T>* e, const Real<T>* w, const int64_t* iblock,
              const int64_t* isplit, const Matrix<T>& z, Real<T>* work, int64_t* iwork,
              int64_t* ifail) {
  if (z.empty()) return 0;
  if (z.rows == 1) {
    z(0, 0) = T(1);
    return 0;
  }
  InverseIteration<T>(d, e, w, iblock, isplit, z, ifail).run(work, iwork);
  int64_t* const end = std::remove(ifail, ifail + z.columns, 0);
  std::fill(end, ifail + z.columns, 0);
  return end - ifail;
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T, R)                                                                      \
  void dod_lapack_##p##stein(const int64_t* n, const R* d, const R* e, const int64_t* m,     \
                             const R* w, const int64_t* iblock, const int64_t* isplit, T* z, \
                             const int64_t* ldz, R* work, int64_t* iwork, int64_t* ifail,    \
                             int64_t* info) {                                                \
    std::fill_n(ifail, std::max<int64_t>(0, *m), 0);                                         \
    *info = dod::check_arguments(                                                            \
        #p "stein",                                                                          \
        {{1, *n >= 0}, {4, *m >= 0 && *m <= *n}, {9, *ldz >= std::max<int64_t>(1, *n)}});    \
    if (!*info) *info = dod::check_order(#p "stein", *n, *m, w, iblock);                     \
    if (!*info) {                                                                            \
      *info = dod::stein<T>(d, e, w, iblock, isplit, {z, *n, *m, *ldz}, work, iwork, ifail); \
    }                                                                                        \
  }
DOD_FOR_EACH_TYPE_AND_REAL(EXPORT)
