// Eigenvalues at one end of a spectrum by way of an inverse: where they lie so close together that
// products would take long to tell them apart.
#pragma once

#include <limits>

#include "src/sparse/eigen_products.hpp"
#include "src/sparse/inertia.hpp"

namespace dod::sparse {

// (A - shift B)^-1 B, or its negative, in a symmetric form: for a shift beyond all eigenvalues, the
// nearest ones become the largest, and lie far apart.
template <class T, class I>
class Inverse final : public ProductOperator<T> {
 public:
  // The first operator has the eigenvalues of the pair, and can tell how good they are.
  Inverse(SymmetricOperator<T>& first, const Matrix<T, I>& a, const Matrix<T, I>* b)
      : ProductOperator<T>(a.rows),
        first_(first),
        a_(a),
        b_(b),
        shifted_(a, b),
        solver_(kPositiveDefinite, a.rows),
        between_(a.rows),
        x_(a.rows),
        room_(a.rows) {}

  // False without memory.
  bool analyse() { return shifted_.run(solver_, kAnalyze) == 0; }
  double bytes() { return solver_.bytes(); }
  double multiplications() { return solver_.multiplications(); }

  bool begin(const End& end) {
    end_ = end;
    side_ = end.first < end.next ? -1 : 1;
    // What is known of the first eigenvalue may be wrong.
    double distance = good_distance(std::abs(end.next - end.first));
    for (int step = 0; step < 5; ++step) {
      if (factorize(end.first + side_ * distance) == kDone) return true;
      distance *= 10;
    }
    return false;
  }

  double cost() const override { return INFINITY; }
  Status translate(T* x) override { return solve(kSolveBackward, x, x); }
  Status examine(T* x, double& known, double& residual) override {
    const Status status = first_.examine(x, known, residual);
    residual *= own(known) / end_.sizes(known);
    return status;
  }
  double own(double known) const override { return 1 / std::abs(shift_ - known); }
  double rounding(double own) const override { return kRounding * end_.largest * own * own; }

  // The shift was chosen when less was known. One that is much nearer shortens the search.
  bool come_closer(const End& end) override {
    const double first = 1 / end.first, next = 1 / end.next;  // from the shift
    const double distance = good_distance(next - first);
    if (is_settled_ || !(first > 4 * distance)) return false;
    const double before = shift_;
    if (factorize(shift_ - side_ * (first - distance)) == kDone) return true;
    is_settled_ = true;
    factorize(before);
    return false;
  }
  std::optional<int64_t> count(double own, bool above) override {
    if (!inertia_) inertia_.emplace(a_, b_);
    return inertia_->count(shift_ - side_ / own, above == (side_ > 0));
  }

 protected:
  Status apply(const T* x, T* y) override {
    Status status = solve(kSolveBackward, x, y);
    if (b_ && !status) {
      Threaded<T>::copy(this->order(), y, 1, between_.data(), 1);
      status = times_vector<T, I>(*b_, 1, between_.data(), 0, y);
    }
    return status ? status : solve(kSolveForward, y, y);
  }

 private:
  static constexpr double kRounding = std::numeric_limits<T>::epsilon();

  // From the first eigenvalue, if the wanted ones take up so much room.
  double good_distance(double width) const {
    constexpr double kLeast = std::max(1e-13, 10 * kRounding);
    return std::max(width / 3, kLeast * end_.largest);
  }
  Status factorize(double shift) {
    shift_ = shift;
    shifted_.shift(shift, -side_);
    return factored_ = status_of(shifted_.run(solver_, kFactorize), kFailed);
  }
  Status solve(Phase phase, const T* x, T* y) {
    if (factored_) return factored_;
    std::copy_n(x, this->order(), x_.data());
    const Status status = status_of(shifted_.run(solver_, phase, x_.data(), room_.data()), kFailed);
    std::copy_n(x_.data(), this->order(), y);
    return status;
  }

  SymmetricOperator<T>& first_;
  const Matrix<T, I>& a_;
  const Matrix<T, I>* const b_;
  ShiftedMatrix<I> shifted_;
  DirectSolver<double, I> solver_;
  roz::Array<T> between_;
  roz::Array<double> x_, room_;
  End end_{};
  double shift_ = 0;
  int side_ = 1;  // of the eigenvalues where the shift is
  Status factored_ = kFailed;
  bool is_settled_ = false;
  std::optional<Inertia<I>> inertia_;
};

// Turns to the inverse when as much work has been done without it as it takes. Work is counted in
// bytes that pass through a processor.
template <class T, class I>
class Inversion {
 public:
  void add_work(double bytes) { work_ += bytes; }
  // A factorization like that of A - shift B is also good for as much work.
  void add_work(int64_t rows, double multiplications, double bytes) {
    work_ += kForEachRow * double(rows) + multiplications + kSolves * bytes;
  }

  // Whether it can be time for an inverse of a matrix with so many rows.
  bool is_due(int64_t rows, const End& end) const {
    return !is_refused_ && most(end) >= kForEachRow * double(rows);
  }

  // Makes the inverse for an operator with the eigenvalues of the pair. False if it isn't time for
  // it, or if there is none.
  bool prepare(SymmetricOperator<T>& first, const Matrix<T, I>& a, const Matrix<T, I>* b,
               const End& end) {
    constexpr double kMostBytes = 4e9;
    if (!is_due(a.rows, end)) return false;
    if (!inverse_) {
      inverse_.emplace(first, a, b);
      if (!inverse_->analyse() || inverse_->bytes() > kMostBytes) return refuse();
    }
    const double price =
        kForEachRow * double(a.rows) + inverse_->multiplications() + kSolves * inverse_->bytes();
    if (most(end) < price) return false;
    return inverse_->begin(end) || refuse();
  }
  SymmetricOperator<T>& inverse() { return *inverse_; }

 private:
  // To analyse the matrix, and to orthogonalise. Most searches take some 300 half solves.
  static constexpr double kForEachRow = 1e6, kSolves = 400;

  bool refuse() {
    is_refused_ = true;
    inverse_.reset();
    return false;
  }
  double most(const End& end) const {
    constexpr double kSmall = 1e9;
    return end.is_urgent ? 10 * work_ + kSmall : work_;
  }

  double work_ = 0;
  bool is_refused_ = false;
  std::optional<Inverse<T, I>> inverse_;
};

}  // namespace dod::sparse
