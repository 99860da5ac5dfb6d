// What the eigenvalues of sparse matrices are those of, as operators of the Lanczos iteration.
#pragma once

#include "src/sparse/eigen_inverse.hpp"
#include "src/sparse/rank_k.hpp"

namespace dod::sparse {

// ---- A x = value x

template <class T, class I>
class SymmetricMatrix final : public SymmetricOperator<T> {
 public:
  explicit SymmetricMatrix(Matrix<T, I>&& rows)
      : SymmetricOperator<T>(rows.rows), rows_(std::move(rows)), product_(this->order()) {}

  double cost() const override {
    return 3 + double(rows_.entries()) / double(std::max<int64_t>(this->order(), 1));
  }
  // Each product then needs no more than the matrix itself.
  Status map(double shift, double scale) override {
    mapped_ = {};
    const Csr<T, I> a = rows_.csr();
    const auto deliver = [&](Worker worker, const auto& put) {
      const Range lines = rows_of(a, worker);
      for (int64_t i = lines.start; i < lines.end(); ++i) {
        double diagonal = -shift;
        for (int64_t k = a.begin(i); k < a.end(i); ++k) {
          if (a.column(k) == i) diagonal += a.val[k];
        }
        bool is_put = false;
        const auto put_diagonal = [&] {
          if (!is_put) put(i, i, T(diagonal / scale));
          is_put = true;
        };
        for (int64_t k = a.begin(i); k < a.end(i); ++k) {
          if (a.column(k) >= i) put_diagonal();
          if (a.column(k) != i) put(i, a.column(k), T(a.val[k] / scale));
        }
        put_diagonal();
      }
    };
    const int64_t n = this->order(), entries = a.entries() + n;
    Arrays<T, I> made =
        collect<T, I>(n, entries, rows_.base, threads_for_entries(double(entries)), deliver);
    if (!made) return kNoMemory;
    mapped_ = owning(Format::kCsr, n, n, rows_.base, std::move(made));
    prepare(mapped_);
    return kDone;
  }
  Status multiply(T alpha, const T* x, T beta, T* y) override {
    inversion_.add_work(cost() * double(this->order()) * sizeof(T));
    return times_vector<T, I>(mapped_, alpha, x, beta, y);
  }
  Status examine(T* x, double& known, double& residual) override {
    return examine_pair<T, I>(rows_, nullptr, x, product_.data(), nullptr, known, residual);
  }
  bool come_closer(const End& end) override {
    return inversion_.prepare(*this, rows_, nullptr, end);
  }
  SymmetricOperator<T>& closer() override { return inversion_.inverse(); }
  double blur(const T* x) const override { return blur_of(rows_, x); }
  std::optional<int64_t> count(double own, bool above, double most) override {
    if (!inertia_) inertia_.emplace(rows_);
    return inertia_->count(own, above, most);
  }

 private:
  Matrix<T, I> rows_, mapped_;
  roz::Array<T> product_;
  Inversion<T, I> inversion_;
  std::optional<Inertia<I>> inertia_;
};

// ---- Singular values

// A^T A. Its eigenvectors are A's right singular vectors, its eigenvalues the squares of the
// singular values.
template <class T, class I>
class Squared final : public ProductOperator<T> {
 public:
  Squared(Matrix<T, I>&& a, Matrix<T, I>&& transposed)
      : ProductOperator<T>(a.columns),
        a_(std::move(a)),
        transposed_(std::move(transposed)),
        between_(a_.rows) {
    prepare(a_);
    prepare(transposed_);
  }

  double cost() const override {
    return 6 + 3 * double(a_.entries()) / double(std::max<int64_t>(this->order(), 1));
  }
  Status examine(T* x, double& known, double& residual) override {
    const int64_t n = this->order();
    Threaded<T>::scal(n, 1 / EigenRoutines<T>::norm(n, x), x, 1);
    const Status status = apply(x, this->product_.data());
    known = double(dot(a_.rows, between_.data(), between_.data()));
    residual = largest_difference(n, this->product_.data(), known, x);
    return status;
  }
  // The length of A x tells singular values whose squares drown in A^T A x. So what such a pair
  // leaves over is held against the square, and found to be too much. But rounding errors lengthen
  // A x for zeros, too, by the more the smaller other singular values are: by 1e-11 beside 1e-5.
  double negligible(double largest) const override {
    constexpr double kNegligible = sizeof(T) == 4 ? 2e-5 : 1e-10;
    return kNegligible * kNegligible * largest;
  }
  bool come_closer(const End& end) override {
    if (!inversion_.is_due(this->order(), end)) return false;
    if (!written_out_) {
      if (!is_worth_writing_out()) return false;
      Arrays<T, I> own;
      CsrResult<T, I> upper{nullptr, nullptr, nullptr, false, a_.base};
      if (!multiply_upper(Wanted::kValues, transposed_.bsr(), a_.bsr(), upper, own)) return false;
      written_out_ = symmetric_rows(
          owning(Format::kCsr, this->order(), this->order(), a_.base, std::move(own)),
          Part::kUpper);
    }
    return inversion_.prepare(*this, *written_out_, nullptr, end);
  }
  SymmetricOperator<T>& closer() override { return inversion_.inverse(); }

 protected:
  Status apply(const T* x, T* y) override {
    inversion_.add_work(cost() * double(this->order()) * sizeof(T));
    const Status status = times_vector<T, I>(a_, 1, x, 0, between_.data());
    return status ? status : times_vector<T, I>(transposed_, 1, between_.data(), 0, y);
  }

 private:
  // Long rows of A make the product full.
  bool is_worth_writing_out() const {
    constexpr double kMostGrowth = 30;
    const Csr<T, I> a = a_.csr();
    double entries = 0;
    for (int64_t row = 0; row < a.rows; ++row) {
      const double length = double(a.end(row) - a.begin(row));
      entries += length * length;
    }
    const double whole = double(this->order()) * double(this->order());
    return std::min(entries, whole) <= kMostGrowth * double(a_.entries() + this->order());
  }

  Matrix<T, I> a_, transposed_;
  roz::Array<T> between_;
  std::optional<Matrix<T, I>> written_out_;  // A^T A
  Inversion<T, I> inversion_;
};

// ---- A x = value B x

// B = L L^T, rows and columns in an order of its own.
template <class T, class I>
class CholeskyFactor {
 public:
  // Of B all entries are given.
  explicit CholeskyFactor(const Matrix<T, I>& b)
      : triangle_(b.rows, b.entries(), [&](int64_t i, const auto& put) { put_row(b, i, put); }),
        solver_(kPositiveDefinite, b.rows) {}

  // Tells bytes() and multiplications() beforehand, if B isn't diagonal.
  Status analyse() { return run(kAnalyze, nullptr, nullptr, kFailed); }
  // kUnsupported where B isn't positive definite.
  Status factorize() {
    if (!is_diagonal()) return run(kAnalyzeAndFactorize, nullptr, nullptr, kUnsupported);
    for (int64_t i = 0; i < triangle_.entries(); ++i) {
      const T value = triangle_.values()[i];
      if (!(value > 0 && std::isfinite(value))) return kUnsupported;
      roots_.push_back(std::sqrt(value));
    }
    return kDone;
  }
  // x = L^-1 x and x = L^-T x, with room for another vector.
  Status solve(T* x, T* room) { return run(kSolveForward, x, room, kFailed); }
  Status solve_transposed(T* x, T* room) { return run(kSolveBackward, x, room, kFailed); }

  // The square roots of a diagonal B, else nothing.
  const roz::Array<T>& roots() const { return roots_; }

  // As those of DirectSolver.
  double bytes() { return roots_.empty() ? solver_.bytes() : double(roots_.size()) * sizeof(T); }
  double multiplications() { return roots_.empty() ? solver_.multiplications() : 0; }

 private:
  // Masses often are: then a solve is a division.
  bool is_diagonal() const {
    const int64_t n = triangle_.order();
    for (int64_t i = 0; i < n; ++i) {
      if (triangle_.starts()[i + 1] != i + 2 || triangle_.indices()[i] != i + 1) return false;
    }
    return true;
  }

  Status run(Phase phase, T* x, T* room, Status failure) {
    if (!roots_.empty()) {
      const T* const roots = roots_.data();
      const int64_t n = int64_t(roots_.size());
      split(n, threads_for<T>(n), [=](Slice s) {
        for (int64_t i = s.start; i < s.start + s.length; ++i) x[i] /= roots[i];
      });
      return kDone;
    }
    return status_of(solver_.run(phase, triangle_, triangle_.values(), x, room), failure);
  }

  UpperTriangle<T, I> triangle_;
  DirectSolver<T, I> solver_;
  roz::Array<T> roots_;  // of a diagonal B
};

// Whether each element on the diagonal is larger than all others of its row together. Then the
// matrix is positive definite.
template <class T, class I>
bool has_dominant_diagonal(const Matrix<T, I>& matrix) {
  const Csr<T, I> a = matrix.csr();
  for (int64_t i = 0; i < a.rows; ++i) {
    double diagonal = 0, others = 0;
    for (int64_t k = a.begin(i); k < a.end(i); ++k) {
      if (a.column(k) == i) {
        diagonal += a.val[k];
      } else {
        others += std::abs(a.val[k]);
      }
    }
    if (!(diagonal > (1 + 1e-6) * others && std::isfinite(diagonal))) return false;
  }
  return true;
}

// L^-1 A L^-T, which has the eigenvalues of the pair. Its eigenvectors are L^T x.
template <class T, class I>
class Pencil final : public ProductOperator<T> {
 public:
  Pencil(Matrix<T, I>&& a, Matrix<T, I>&& b)
      : ProductOperator<T>(a.rows),
        a_(std::move(a)),
        b_(std::move(b)),
        between_(a_.rows),
        room_(a_.rows) {}

  // kUnsupported where B isn't positive definite.
  Status factorize() {
    prepare(a_);
    factor_.emplace(b_);
    const Status status = factor_->factorize();
    if (status) return status;
    if (!factor_->roots().empty()) write_out(factor_->roots());
    cost_ = cost_with(factor_->bytes());
    if (!has_few_entries()) {
      inversion_.add_factorization(factor_->multiplications(), factor_->bytes());
    }
    return kDone;
  }
  // The same for the smallest eigenvalues, which an inverse finds at once.
  Status factorize_closely(bool is_relative) {
    if (has_few_entries() || !inversion_.analyse(*this, a_, &b_)) return factorize();
    Inverse<T, I>& inverse = inversion_.inverse();
    if (!outweighs(inverse.multiplications())) return factorize();
    const Status status = has_dominant_diagonal(b_) ? kDone : inverse.check_b();
    if (status) return status;
    begins_closer_ = inverse.begin(is_relative);
    return begins_closer_ ? kDone : factorize();
  }

  double cost() const override { return cost_; }
  Status translate(int64_t columns, T* x) override {
    Status status = kDone;
    for (int64_t i = 0; i < columns && !status; ++i) {
      status = factor_->solve_transposed(x + i * this->order(), room_.data());
    }
    return status;
  }
  Status examine(T* x, double& known, double& residual) override {
    return examine_pair<T, I>(a_, &b_, x, this->product_.data(), between_.data(), known, residual);
  }
  bool begins_closer() const override { return begins_closer_; }
  bool come_closer(const End& end) override { return inversion_.prepare(*this, a_, &b_, end); }
  SymmetricOperator<T>& closer() override { return inversion_.inverse(); }
  double blur(const T* x) const override { return blur_of(a_, x); }
  std::optional<int64_t> count(double own, bool above, double most) override {
    if (!inertia_) inertia_.emplace(a_, &b_);
    return inertia_->count(own, above, most);
  }

 protected:
  Status apply(const T* x, T* y) override {
    inversion_.add_work(cost_ * double(this->order()) * sizeof(T));
    if (written_out_) return times_vector<T, I>(*written_out_, 1, x, 0, y);
    Threaded<T>::copy(this->order(), x, 1, between_.data(), 1);
    Status status = factor_->solve_transposed(between_.data(), room_.data());
    if (!status) status = times_vector<T, I>(a_, 1, between_.data(), 0, y);
    return status ? status : factor_->solve(y, room_.data());
  }

 private:
  bool has_few_entries() const { return b_.entries() <= b_.rows; }
  // What a product costs with a factor of B that has so many bytes.
  double cost_with(double bytes) const {
    return 10 + (double(a_.entries()) + 2 * bytes / sizeof(T)) / double(this->order());
  }
  // Whether a search by products may be as much work as so many multiplications. In networks it
  // soon ends, while A's factor is nearly full.
  bool outweighs(double multiplications) const {
    // A factor takes more than that in networks of 10,000 rows, but in grids only from a million
    // points on.
    constexpr double kProducts = 10000;
    const double products = kProducts * double(this->order()) * sizeof(T);
    // With as many entries as A, B's own factor is as large.
    if (b_.entries() >= a_.entries() || multiplications <= products * cost_with(0)) return true;
    CholeskyFactor<T, I> factor(b_);
    return factor.analyse() == kDone &&
           multiplications <= factor.multiplications() + products * cost_with(factor.bytes());
  }

  // With a diagonal B, the product has the entries of A.
  void write_out(const roz::Array<T>& roots) {
    written_out_ = need(copy_of_lines(a_));
    const Csr<T, I> a = written_out_->csr();
    for_rows(a, threads_for_entries(double(a.entries())), [&] {
      return [&](Range rows) {
        for (int64_t i = rows.start; i < rows.end(); ++i) {
          for (int64_t k = a.begin(i); k < a.end(i); ++k) {
            written_out_->values[k] /= roots[i] * roots[a.column(k)];
          }
        }
      };
    });
    prepare(*written_out_);
  }

  Matrix<T, I> a_, b_;
  std::optional<Matrix<T, I>> written_out_;
  std::optional<CholeskyFactor<T, I>> factor_;
  roz::Array<T> between_, room_;
  double cost_ = 0;
  Inversion<T, I> inversion_;
  bool begins_closer_ = false;
  std::optional<Inertia<I>> inertia_;
};

}  // namespace dod::sparse
