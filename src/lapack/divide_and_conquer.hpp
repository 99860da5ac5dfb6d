// The divide and conquer method for real symmetric tridiagonal matrices. Each is torn into leaves;
// threads merge the lower levels side by side and share every merge of the upper ones. It works in
// the room that LAPACK's routines ask their callers for.
#pragma once

#include <algorithm>
#include <cmath>
#include <compare>
#include <cstdint>
#include <limits>
#include <numeric>

#include "core/blas/matrix.hpp"
#include "core/lapack/kernels.hpp"
#include "src/blas/threaded.hpp"
#include "src/lapack/first_failure.hpp"
#include "src/lapack/rank_one_update.hpp"
#include "src/service/team.hpp"

namespace dod {

// What a merge of n columns works with: n elements each, and n^2 + n for packed. Lists of columns
// count from 1, as LAPACK's do.
template <class R>
struct MergeSpace {
  R *z, *poles, *weights, *packed;
  int64_t* order;   // puts the eigenvalues of each half into ascending order
  int64_t* groups;  // columns by type
  int64_t* places;  // where these stand among the ascending poles
  int64_t *sequence, *types;

  MergeSpace of(Range columns, int64_t n) const {
    const int64_t i = columns.start;
    return {z + i,      poles + i,  weights + i,  packed + i * n, order + i,
            groups + i, places + i, sequence + i, types + i};
  }
};

// The vectors that a merge keeps, packed by halves: columns that are zero in the second half, dense
// ones, and those that are zero in the first. After them come all rows of the columns that are
// done.
template <class R>
struct PackedVectors {
  Matrix<R> first, second;
  R* rest;

  // counts are those of the three types.
  PackedVectors(R* packed, int64_t n, int64_t cut, const int64_t* counts)
      : first{packed, cut, counts[0] + counts[1], cut},
        second{packed + cut * first.columns, n - cut, counts[1] + counts[2], n - cut},
        rest{second.at(0, second.columns)} {}
};

template <class R>
void copy_matrix(const Matrix<const R>& from, const Matrix<R>& to) {
  const int threads = threads_for({.bytes = 2.0 * to.rows * to.columns * sizeof(R)});
  run_team(threads, [&](Member me) {
    const Range mine = me.share(to.columns);
    for (int64_t j = mine.start; j < mine.end(); ++j)
      std::copy_n(from.at(0, j), to.rows, to.at(0, j));
  });
}

// The first phase of a merge: returns how many columns need new eigenvalues and packs their halves.
// The others become the last ones of q and d. The first four types then count the columns of each.
template <class R>
int64_t deflate_merge(int64_t cut, R* d, const Matrix<R>& q, R& rho, const MergeSpace<R>& space) {
  enum : int64_t { kFirst = 1, kDense, kSecond, kDone };
  const int64_t n = q.columns;
  R *const z = space.z, *const poles = space.poles, *const packed = space.packed;
  int64_t *const order = space.order, *const groups = space.groups, *const places = space.places;
  int64_t *const sequence = space.sequence, *const types = space.types;

  // z comes with a length of 1 in each half.
  const R factor = std::sqrt(R(0.5));
  for (int64_t i = 0; i < n; ++i) z[i] *= i >= cut && rho < 0 ? -factor : factor;
  rho = std::abs(2 * rho);
  for (int64_t i = cut; i < n; ++i) order[i] += cut;
  for (int64_t i = 0; i < n; ++i) poles[i] = d[order[i] - 1];
  Lapack<R>::lamrg(cut, n - cut, poles, 1, 1, places);
  for (int64_t i = 0; i < n; ++i) groups[i] = order[places[i] - 1];

  for (int64_t i = 0; i < n; ++i) types[i] = i < cut ? kFirst : kSecond;
  Deflation<R> found{n, rho, d, z, poles, space.weights, sequence, places, packed, packed + n - 1};
  if (!found.find(groups, [&](int64_t done, int64_t kept) {
        if (types[done - 1] != types[kept - 1]) types[kept - 1] = kDense;
      })) {
    for (int64_t i = 0; i < n; ++i) poles[i] = d[groups[i] - 1];
    std::copy_n(poles, n, d);
    permute_columns(q, groups, places);
    return 0;
  }
  const int64_t k = found.kept;
  const int threads = threads_for({.bytes = 2.0 * n * n * sizeof(R)});
  if (std::any_of(found.sines, found.sines + found.links, [](R s) { return s != 0; })) {
    run_team(threads, [&](Member me) {
      const Range rows = me.share(n, 64 / sizeof(R));
      for (int64_t i = 0; i < found.links; ++i) {
        if (found.sines[i] == 0) continue;
        Kernels<R>::rot(rows.length, q.at(rows.start, found.chain[i] - 1), 1,
                        q.at(rows.start, found.chain[i + 1] - 1), 1, found.cosines[i],
                        found.sines[i]);
      }
    });
  }

  for (int64_t i = k; i < n; ++i) types[sequence[i] - 1] = kDone;
  int64_t counts[kDone] = {}, next[kDone] = {};
  for (int64_t i = 0; i < n; ++i) ++counts[types[i] - 1];
  std::exclusive_scan(counts, counts + kDone, next, int64_t{0});
  for (int64_t i = 0; i < n; ++i) {
    const int64_t place = next[types[sequence[i] - 1] - 1]++;
    groups[place] = sequence[i];
    places[place] = i + 1;
  }
  std::copy_n(counts, kDone, types);

  const PackedVectors<R> halves(packed, n, cut, counts);
  run_team(threads, [&](Member me) {
    const Range columns = me.share(n), done = me.share(n - k);
    for (int64_t i = columns.start; i < columns.end(); ++i) {
      const R* const column = q.at(0, groups[i] - 1);
      z[i] = d[groups[i] - 1];
      if (i < halves.first.columns) std::copy_n(column, cut, halves.first.at(0, i));
      if (i >= counts[0] && i < k) {
        std::copy_n(column + cut, n - cut, halves.second.at(0, i - counts[0]));
      }
      if (i >= k) std::copy_n(column, n, halves.rest + (i - k) * n);
    }
    me.meet();
    for (int64_t i = done.start; i < done.end(); ++i) {
      std::copy_n(halves.rest + i * n, n, q.at(0, k + i));
      d[k + i] = z[k + i];
    }
  });
  return k;
}

// The second phase: the k new eigenvalues and their vectors. room has an element for each column
// and each row that one of the halves keeps. Returns LAPACK's info.
template <class R>
int64_t finish_merge(int64_t k, int64_t cut, R* d, const Matrix<R>& q, R rho, const R* poles,
                     R* weights, const PackedVectors<R>& halves, const int64_t* places,
                     const int64_t* counts, R* room) {
  const auto room_for = [=](const Matrix<R>& half) {
    return Matrix<R>{room, half.columns, k, std::max<int64_t>(1, half.columns)};
  };
  const Matrix<R> below = room_for(halves.second), above = room_for(halves.first);
  const int64_t info =
      solve_rank_one(rho, poles, weights, d, q.block({0, k}, {0, k}), [&](int64_t j) {
        // Places ascend within a type, so those of the first type can move up where they are; the
        // dense ones are in both halves.
        R *const column = q.at(0, j), *const second = below.at(0, j);
        for (int64_t i = 0; i < below.rows; ++i) second[i] = column[places[counts[0] + i] - 1];
        for (int64_t i = 0; i < counts[0]; ++i) column[i] = column[places[i] - 1];
        std::copy_n(second, counts[1], column + counts[0]);
      });
  if (info) return info;
  AllThreads::gemm(R(1), halves.second, below, R(0), q.block({cut, q.rows - cut}, {0, k}));
  copy_matrix<R>(q.block({0, above.rows}, {0, k}), above);
  AllThreads::gemm(R(1), halves.first, above, R(0), q.block({0, cut}, {0, k}));
  return 0;
}

template <class R>
class DivideAndConquer {
 public:
  // d and e are the matrix's diagonals, e is destroyed; v, of its order n, gets the eigenvectors.
  // work has n^2 + 4 n elements, lists 5 n.
  DivideAndConquer(R* d, R* e, const Matrix<R>& v, R* work, int64_t* lists)
      : n_(v.columns),
        d_(d),
        e_(e),
        v_(v),
        space_{work,       work + n_,      work + 2 * n_,  work + 3 * n_, lists,
               lists + n_, lists + 2 * n_, lists + 3 * n_, lists + 4 * n_},
        ends_(work + (n_ + 4) * n_ - 1) {}

  // The info of a failure in these rows, as LAPACK puts it.
  static int64_t failure(int64_t n, Range rows) { return (rows.start + 1) * (n + 1) + rows.end(); }

  // Each independent block has its own scale and its own vectors. Returns LAPACK's info.
  int64_t solve() {
    FirstFailure failure;
    find_blocks();
    const int threads = threads_for(n_);
    const auto is_large = [&](Range block) { return block.length * threads > n_; };
    run_parts(blocks_, threads, [&](int64_t i) {
      if (!is_large(block(i))) failure.note(solve_block(block(i)));
    });
    for (int64_t i = 0; i < blocks_; ++i) {
      if (is_large(block(i))) failure.note(solve_block(block(i)));
    }
    return failure.info();
  }

  // X = X V. X may have more rows than V.
  void apply_to(const Matrix<R>& x) const {
    for (int64_t i = 0; i < blocks_; ++i) {
      const Range columns = block(i);
      if (columns.length == 1) continue;  // its vector is 1
      const Matrix<R> v = v_.block(columns, columns);
      const int64_t height = n_ * n_ / columns.length;
      for (int64_t start = 0; start < x.rows; start += height) {
        const Matrix<R> rows = x.block({start, std::min(height, x.rows - start)}, columns);
        const Matrix<R> copy{space_.packed, rows.rows, rows.columns, rows.rows};
        copy_matrix<R>(rows, copy);
        AllThreads::gemm(R(1), copy, v, R(0), rows);
      }
    }
  }

  // Puts the eigenvalues into ascending order, and the columns of x with them.
  void sort(const Matrix<R>& x) {
    R* const values = space_.z;
    int64_t* const order = space_.order;
    std::iota(order, order + n_, 1);
    std::copy_n(d_, n_, values);
    // A total order: a value that is no number must not confuse the sort.
    std::sort(order, order + n_, [=](int64_t i, int64_t j) {
      return std::strong_order(values[i - 1], values[j - 1]) < 0;
    });
    for (int64_t i = 0; i < n_; ++i) d_[i] = values[order[i] - 1];
    permute_columns(x, order, space_.places);
  }

 private:
  static constexpr int64_t kLeaf = 32;  // the most rows that are not divided

  static int threads_for(int64_t n) {
    return dod::threads_for({.multiplications = double(n) * double(n) * double(n) * 2 / 3});
  }

  // Where an off-diagonal element is small beside its neighbours on the diagonal the matrix falls
  // apart. Only blocks of their own scale keep the accuracy of small ones.
  void find_blocks() {
    for (int64_t i = 0; i < n_; ++i) {
      if (i + 1 < n_ &&
          !(std::abs(e_[i]) <= std::numeric_limits<R>::epsilon() / 2 * std::sqrt(std::abs(d_[i])) *
                                   std::sqrt(std::abs(d_[i + 1])))) {
        continue;
      }
      ends_[-blocks_++] = R(i + 1);
    }
  }
  Range block(int64_t i) const {
    const int64_t start = i ? int64_t(ends_[1 - i]) : 0;
    return {start, int64_t(ends_[-i]) - start};
  }

  // Scales by a power of two, which is exact.
  int64_t solve_block(Range rows) {
    const int64_t last = rows.end() - 1;
    R largest = std::abs(d_[last]);
    bool finite = std::isfinite(largest);
    for (int64_t i = rows.start; i < last; ++i) {
      largest = std::max({largest, std::abs(d_[i]), std::abs(e_[i])});
      finite = finite && std::isfinite(d_[i]) && std::isfinite(e_[i]);
    }
    if (!finite) return failure(n_, rows);
    const int exponent = largest > 0 ? std::ilogb(largest) : 0;
    for (int64_t i = rows.start; i < last; ++i) e_[i] = std::scalbn(e_[i], -exponent);
    for (int64_t i = rows.start; i <= last; ++i) d_[i] = std::scalbn(d_[i], -exponent);
    const int64_t info = divide_and_merge(rows);
    for (int64_t i = rows.start; i <= last; ++i) d_[i] = std::scalbn(d_[i], exponent);
    return info;
  }

  int64_t divide_and_merge(Range rows) {
    tear(rows);
    const int threads = threads_for(rows.length);
    int levels = 0;  // that all threads share
    while ((1 << levels) < threads && rows.length >> levels > 2 * kLeaf) ++levels;
    FirstFailure failure;
    run_parts(int64_t{1} << levels, threads, [&](int64_t part) {
      Range own = rows;
      for (int level = levels; level-- > 0;) own = half(own, part >> level & 1);
      failure.note(merge_all(own));
    });
    return failure.info() ? failure.info() : merge_all(rows, levels);
  }

  static Range half(Range rows, bool second) {
    const int64_t cut = rows.length / 2;
    return second ? Range{rows.start + cut, rows.length - cut} : Range{rows.start, cut};
  }

  // Takes a rank-one matrix off at each cut, so that the leaves stand alone.
  void tear(Range rows) {
    if (rows.length <= kLeaf) return;
    const int64_t below = half(rows, true).start;
    d_[below - 1] -= std::abs(e_[below - 1]);
    d_[below] -= std::abs(e_[below - 1]);
    tear(half(rows, false));
    tear(half(rows, true));
  }

  // Solves the leaves of some rows and merges them. What lies `levels` halvings below is merged
  // already.
  int64_t merge_all(Range rows, int levels = std::numeric_limits<int>::max()) {
    if (levels == 0) return 0;
    if (rows.length <= kLeaf) return solve_leaf(rows);
    for (const bool second : {false, true}) {
      if (const int64_t info = merge_all(half(rows, second), levels - 1)) return info;
    }
    return merge(rows);
  }

  int64_t solve_leaf(Range rows) {
    const MergeSpace<R> space = space_.of(rows, n_);
    for (int64_t j = rows.start; j < rows.end(); ++j) std::fill_n(v_.at(0, j), n_, R(0));
    std::iota(space.order, space.order + rows.length, 1);
    const Matrix<R> v = v_.block(rows, rows);
    const int64_t info = Lapack<R>::steqr('I', rows.length, d_ + rows.start, e_ + rows.start,
                                          v.data, v.ld, space.packed);
    return info ? failure(n_, rows) : 0;
  }

  int64_t merge(Range rows) {
    const MergeSpace<R> space = space_.of(rows, n_);
    const Matrix<R> q = v_.block(rows, rows);
    R* const d = d_ + rows.start;
    const int64_t n = rows.length, cut = n / 2;
    for (int64_t j = 0; j < n; ++j) space.z[j] = q(j < cut ? cut - 1 : cut, j);
    R rho = e_[rows.start + cut - 1];
    const int64_t k = deflate_merge(cut, d, q, rho, space);
    if (k == 0) {
      std::iota(space.order, space.order + n, 1);
      return 0;
    }
    const PackedVectors<R> halves(space.packed, n, cut, space.types);
    if (finish_merge(k, cut, d, q, rho, space.poles, space.weights, halves, space.places,
                     space.types, halves.rest)) {
      return failure(n_, rows);
    }
    Lapack<R>::lamrg(k, n - k, d, 1, -1, space.order);
    return 0;
  }

  int64_t n_;
  R *d_, *e_;
  Matrix<R> v_;
  // A merge of all n columns has the room of one column more, as long as there is one block only.
  MergeSpace<R> space_;
  // Where the independent blocks end, from the last element of the room backward. Orders are small
  // enough for a float.
  R* ends_;
  int64_t blocks_ = 0;
};

}  // namespace dod
