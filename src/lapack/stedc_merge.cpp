// Divide and conquer level by level. The vectors of a level are never multiplied by those below it,
// so a merge finds its part of each lower level by products with a few of their rows.
#include <dod/lapack.h>

#include <limits>

#include "src/lapack/rank_one_update.hpp"

namespace dod {
namespace {

class LevelMerge {
 public:
  LevelMerge(int64_t n, int64_t leaf, double* d, double* e, double* q, double* work)
      : n_(n), leaf_(leaf), d_(d), e_(e), q_(q), work_(work) {}

  static constexpr int64_t work_length(int64_t level, int64_t n) {
    return level == 0 ? 2 * n : 12 * n + 4;
  }

  void run(int64_t level) {
    if (level == 0) return solve_leaves();
    int64_t half = leaf_;
    for (int64_t l = 1; l < level && half < n_; ++l) half *= 2;
    for (int64_t start = 0; start + half < n_; start += 2 * half) {
      merge(level, {start, std::min(2 * half, n_ - start)}, half);
    }
  }

 private:
  // The vectors of the block that starts in this row.
  Matrix<double> vectors(int64_t level, int64_t row) const {
    const int64_t size = leaf_ << level, order = std::min(size, n_ - row);
    return {q_ + n_ * (size - leaf_) + row * size, order, order,
            level == 0 ? size : std::min(size, n_)};
  }

  // There is no info: what fails leaves eigenvalues that are no numbers.
  void fail(Range rows) {
    std::fill_n(d_ + rows.start, rows.length, std::numeric_limits<double>::quiet_NaN());
  }

  void solve_leaves() {
    for (int64_t start = 0; start < n_; start += leaf_) {
      const Matrix<double> v = vectors(0, start);
      const int64_t end = start + v.rows;
      if (start > 0) d_[start] -= std::abs(e_[start - 1]);
      if (end < n_) d_[end - 1] -= std::abs(e_[end - 1]);
      if (Lapack<double>::steqr('I', v.rows, d_ + start, e_ + start, v.data, v.ld, work_)) {
        fail({start, v.rows});
      }
    }
  }

  // What joins the halves, seen from their eigenvectors: the last row of those of the first half
  // and the first row of those of the second one, in z.
  void join(int64_t level, Range rows, int64_t cut, bool negative, double* z, double* product) {
    const double part = std::sqrt(0.5);
    z[cut - 1] = part;
    z[cut] = negative ? -part : part;
    const int64_t after = rows.length - cut;
    const auto multiply = [=](const Matrix<double>& some, const double* from, double* to) {
      Kernels<double>::gemv('T', some.rows, some.columns, 1, some.data, some.ld, from, 1, 0,
                            product, 1);
      std::copy_n(product, some.columns, to);
    };
    for (int64_t l = 0; l < level; ++l) {
      const int64_t size = leaf_ << l, known = l == 0 ? 1 : size / 2;
      const Matrix<double> last = vectors(l, rows.start + cut - size);
      multiply(last.rows_of({size - known, known}), z + cut - known, z + cut - size);
      // A short second half may have had nothing to merge at this level.
      if (after > known) {
        multiply(vectors(l, rows.start + cut).rows_of({0, known}), z + cut, z + cut);
      }
    }
  }

  void merge(int64_t level, Range rows, int64_t cut) {
    const int64_t n = rows.length;
    double* const d = d_ + rows.start;
    double *const z = work_, *const poles = z + n, *const weights = poles + n;
    double *const cosines = weights + n, *const sines = cosines + n, *const values = sines + n;
    double* const column = values + n;
    int64_t* const ascending = reinterpret_cast<int64_t*>(column + n);
    int64_t *const sequence = ascending + n, *const chain = sequence + n;

    const double coupling = std::exchange(e_[rows.start + cut - 1], 0);
    join(level, rows, cut, coupling < 0, z, column);
    double rho = 2 * std::abs(coupling), largest = rho;
    for (int64_t i = 0; i < n; ++i) largest = std::max(largest, std::abs(d[i]));
    // Elements around 1 compare with those of z.
    const int exponent = largest > 0 && std::isfinite(largest) ? std::ilogb(largest) : 0;
    rho = std::scalbn(rho, -exponent);
    for (int64_t i = 0; i < n; ++i) d[i] = std::scalbn(d[i], -exponent);

    Lapack<double>::lamrg(cut, n - cut, d, 1, 1, ascending);
    Deflation<double> found{n, rho, d, z, poles, weights, sequence, chain, cosines, sines};
    if (!found.find(ascending, [](int64_t, int64_t) {})) {
      std::reverse_copy(ascending, ascending + n, sequence);
    }
    const int64_t k = found.kept;
    const Matrix<double> v = vectors(level, rows.start);
    if (k > 0 &&
        solve_rank_one(rho, poles, weights, values, v.block({0, k}, {0, k}), [](int64_t) {})) {
      return fail(rows);
    }
    for (int64_t j = 0; j < n; ++j) {
      double* const x = v.at(0, j);
      std::copy_n(x, j < k ? k : 0, column);
      std::fill_n(x, n, 0);
      if (j < k) {
        for (int64_t i = 0; i < k; ++i) x[sequence[i] - 1] = column[i];
      } else {
        x[sequence[j] - 1] = 1;
        values[j] = d[sequence[j] - 1];
      }
      for (int64_t i = found.links; i-- > 0;) {
        if (sines[i] == 0) continue;
        double &done = x[chain[i] - 1], &kept = x[chain[i + 1] - 1];
        const double before = done;
        done = cosines[i] * before - sines[i] * kept;
        kept = sines[i] * before + cosines[i] * kept;
      }
    }
    Lapack<double>::lamrg(k, n - k, values, 1, -1, ascending);
    for (int64_t i = 0; i < n; ++i) d[i] = std::scalbn(values[ascending[i] - 1], exponent);
    permute_columns(v, ascending, chain);
  }

  int64_t n_, leaf_;
  double *d_, *e_, *q_, *work_;
};

}  // namespace
}  // namespace dod

void dod_lapack_dstedc_merge(const void*, const int64_t* lev, const int64_t* n, const int64_t* nb,
                             double* d, double* e, double* q, double* work, const int64_t* lwork) {
  if (*lwork == -1) {
    *work = double(dod::LevelMerge::work_length(*lev, *n));
  } else if (*n > 0 && *nb > 0 && *lev >= 0) {
    dod::LevelMerge(*n, *nb, d, e, q, work).run(*lev);
  }
}
