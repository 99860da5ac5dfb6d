// Eigenvalues at one end of a spectrum by way of an inverse: where they lie so close together that
// products would take long to tell them apart, or so close to 0 that rounding errors hide them.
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
        solver_(kPositiveDefinite, a.rows) {}

  // False without memory.
  bool analyse() { return shifted_.run(solver_, kAnalyze) == 0; }
  double bytes() { return solver_.bytes(); }
  double multiplications() { return solver_.multiplications(); }

  // Whether B is positive definite, or kNoMemory.
  Status check_b() {
    shifted_.combine(0, 1);
    return status_of(shifted_.run(solver_, kFactorize), kUnsupported);
  }

  bool begin(const End& end) {
    end_ = end;
    blur_ = kRounding * end.largest;
    side_ = end.first < end.next ? -1 : 1;
    double distance = good_distance(std::abs(end.next - end.first));
    // What is known of the first eigenvalue may be wrong. But few matrices have any below 0, if
    // they don't seem to.
    const bool is_near_zero = end.first > 0 && end.first < distance;
    if (side_ < 0 && (end.need != Need::kSpeed || is_near_zero) && begin_below_zero()) return true;
    for (int step = 0; step < 5; ++step) {
      if (factorize(end.first + side_ * distance) == kDone) return true;
      distance *= 10;
    }
    return false;
  }
  // The same for the smallest eigenvalues before anything is known of them. False if one is
  // negative, too.
  bool begin(bool is_relative) {
    const double largest = shifted_.diagonal_ratios().greatest;
    const Sizes sizes = is_relative ? Sizes{first_.negligible(largest), largest} : Sizes{};
    end_ = {0, largest, largest, sizes, Need::kSpeed, 0};
    return begin_below_zero();
  }

  double cost() const override { return INFINITY; }
  Status multiply_all(int64_t columns, const T* x, T* y) override {
    const int64_t n = this->order();
    Threaded<T>::copy(n * columns, x, 1, y, 1);
    Status status = solve(kSolveBackward, columns, y);
    if (b_ && !status) {
      if (int64_t(between_.size()) < n * columns) between_.resize(n * columns);
      Threaded<T>::copy(n * columns, y, 1, between_.data(), 1);
      status = multiply<T, I>(*b_, {}, T(1), {between_.data(), n, false, n, columns}, T(0),
                              {y, n, false, n, columns});
    }
    return status ? status : solve(kSolveForward, columns, y);
  }
  Status translate(int64_t columns, T* x) override { return solve(kSolveBackward, columns, x); }
  Status straighten(int64_t others, const T* done, T* x) override {
    if (others == 0) return kDone;
    const int64_t n = this->order();
    if (int64_t(between_.size()) < n) between_.resize(n);
    roz::Array<T> shares(others);
    const T* bx = x;
    if (b_) {
      const Status status = times_vector<T, I>(*b_, 1, x, 0, between_.data());
      if (status) return status;
      bx = between_.data();
    }
    Threaded<T>::gemv(Operation::kTransposed, n, others, 1, done, n, bx, 1, 0, shares.data(), 1);
    Threaded<T>::gemv(Operation::kPlain, n, others, -1, done, n, shares.data(), 1, 1, x, 1);
    return kDone;
  }
  Status examine(T* x, double& known, double& residual) override {
    const Status status = first_.examine(x, known, residual);
    residual *= own(known) / size_of(known, x);
    return status;
  }
  double own(double known) const override { return 1 / std::abs(shift_ - known); }
  double rounding(double own) const override { return blur_ * own * own; }

  // The shift was chosen when less was known. One that is much nearer shortens the search; one that
  // is much too near leaves few digits of all eigenvalues but the first.
  bool come_closer(const End& end) override {
    if (moves_ >= kMostMoves) return false;
    // From the shift. What is smaller than the first one's rounding errors lies at least so far
    // off.
    const double first = 1 / end.first, next = 1 / std::max(end.next, kRounding * end.first);
    const double too_near = sizeof(T) == 4 ? 0.03 : end.need == Need::kSpeed ? 1e-8 : 1e-4;
    const double before = shift_;
    double distance = good_distance(next - first);
    // The first eigenvalue may be nearer than it seems.
    for (int step = 0; step < 3; ++step) {
      if (first >= too_near * distance && first <= 4 * distance) break;
      ++moves_;
      if (factorize(before - side_ * (first - distance)) == kDone) return true;
      distance *= 10;
    }
    if (shift_ == before) return false;
    moves_ = kMostMoves;
    factorize(before);
    return false;
  }
  std::optional<int64_t> count(double own, bool above, double most) override {
    if (!inertia_) inertia_.emplace(a_, b_);
    return inertia_->count(shift_ - side_ / own, above == (side_ > 0), most);
  }

 protected:
  Status apply(const T* x, T* y) override { return multiply_all(1, x, y); }

 private:
  static constexpr double kRounding = std::numeric_limits<T>::epsilon();
  static constexpr int kMostMoves = 12;

  bool begin_below_zero() {
    const double size = shifted_.diagonal_ratios().least;
    if (!(size > 0 && std::isfinite(size))) return false;
    blur_ = kRounding * size;
    side_ = -1;
    // Few are far above 0. If the matrix is singular, that shows, and the shift changes.
    return factorize(-0.1 * std::sqrt(kRounding) * size) == kDone;
  }
  // From the first eigenvalue, if the wanted ones take up so much room.
  double good_distance(double width) const {
    constexpr double kLeast = sizeof(T) == 4 ? 10 : 500;
    return std::max(width / 3, kLeast * blur_);
  }
  // What the residual of an eigenvalue is relative to. The factor tells small ones from 0 that
  // products don't.
  double size_of(double known, const T* x) {
    if (std::abs(known) > end_.sizes.least || std::isinf(end_.sizes.least)) {
      return end_.sizes(known);
    }
    const double blur = first_.blur(x);
    if (std::isinf(blur)) return end_.sizes(known);
    blur_ = blur;
    const double zero = 100 * (blur + kRounding * std::abs(known - shift_));
    return Sizes{zero, end_.sizes.of_zeros}(known);
  }

  Status factorize(double shift) {
    shift_ = shift;
    shifted_.shift(shift, -side_);
    return factored_ = status_of(shifted_.run(solver_, kFactorize), kFailed);
  }
  // Replaces X by the solutions.
  Status solve(Phase phase, int64_t columns, T* x) {
    if (factored_) return factored_;
    const int64_t size = columns * this->order();
    if (int64_t(room_.size()) < size) room_.resize(size);
    if constexpr (sizeof(T) == sizeof(double)) {
      return status_of(shifted_.run(solver_, phase, x, room_.data(), columns), kFailed);
    } else {
      wide_.assign(x, x + size);
      const int64_t error = shifted_.run(solver_, phase, wide_.data(), room_.data(), columns);
      std::copy_n(wide_.data(), size, x);
      return status_of(error, kFailed);
    }
  }

  SymmetricOperator<T>& first_;
  const Matrix<T, I>& a_;
  const Matrix<T, I>* const b_;
  ShiftedMatrix<I> shifted_;
  DirectSolver<double, I> solver_;
  roz::Array<T> between_;
  roz::Array<double> wide_, room_;
  End end_{};
  double shift_ = 0;
  double blur_ = 0;  // what rounding errors may add to the eigenvalues that the caller knows
  int side_ = 1;     // of the eigenvalues where the shift is
  Status factored_ = kFailed;
  int moves_ = 0;  // of the shift
  std::optional<Inertia<I>> inertia_;
};

// Turns to the inverse when as much work has been done without it as it takes. Work is counted in
// bytes that pass through a processor.
template <class T, class I>
class Inversion {
 public:
  void add_work(double bytes) { work_ += bytes; }
  // A factorization like that of A - shift B is also good for as much work. Products then take as
  // long as the inverse's, and more of them are needed.
  void add_factorization(double multiplications, double bytes) {
    work_ += multiplications + kSolves * bytes;
    has_factor_ = true;
  }

  // Whether it can be time for an inverse of a matrix with so many rows.
  bool is_due(int64_t rows, const End& end) const {
    return !is_refused_ && most(end) >= work_on_basis(rows, end);
  }

  // Makes the inverse for an operator with the eigenvalues of the pair. False if it isn't time for
  // it, or if there is none.
  bool prepare(SymmetricOperator<T>& first, const Matrix<T, I>& a, const Matrix<T, I>* b,
               const End& end) {
    if (!is_due(a.rows, end) || !analyse(first, a, b)) return false;
    const double price =
        work_on_basis(a.rows, end) + inverse_->multiplications() + kSolves * inverse_->bytes();
    if (most(end) < price) return false;
    return inverse_->begin(end) || refuse();
  }
  Inverse<T, I>& inverse() { return *inverse_; }

  // False if there is none, for lack of memory.
  bool analyse(SymmetricOperator<T>& first, const Matrix<T, I>& a, const Matrix<T, I>* b) {
    constexpr double kMostBytes = 4e9;
    if (is_refused_ || inverse_) return !is_refused_;
    inverse_.emplace(first, a, b);
    return (inverse_->analyse() && inverse_->bytes() <= kMostBytes) || refuse();
  }

 private:
  // To analyse the matrix, and to orthogonalise some 80 vectors. Most searches take some 20 half
  // solves of blocks.
  static constexpr double kForEachRow = 4e5, kVectors = 80, kSolves = 60;
  double work_on_basis(int64_t rows, const End& end) const {
    return has_factor_ ? 0 : kForEachRow * double(end.basis) / kVectors * double(rows);
  }

  bool refuse() {
    is_refused_ = true;
    inverse_.reset();
    return false;
  }
  double most(const End& end) const {
    constexpr double kSmall = 1e9, kLarge = 1e12;
    if (end.need == Need::kSpeed) return work_;
    return 10 * work_ + (end.need == Need::kDigits ? kSmall : kLarge);
  }

  double work_ = 0;
  bool has_factor_ = false;
  bool is_refused_ = false;
  std::optional<Inverse<T, I>> inverse_;
};

}  // namespace dod::sparse
