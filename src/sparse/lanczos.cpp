// A restarted Lanczos iteration. To orthogonalise its vectors takes longer than to multiply, so it
// works on a polynomial of the operator: each new vector then stands for many products.
#include "src/sparse/lanczos.hpp"

#include <cmath>
#include <functional>
#include <limits>
#include <numeric>

#include "src/service/team.hpp"
#include "src/sparse/chebyshev.hpp"
#include "src/sparse/dense_eigen.hpp"

namespace dod::sparse {
namespace {

using roz::Array;
template <class T>
using Dense = dod::Matrix<T>;

// C = alpha op(A) B + beta C, where B may be a single vector.
template <class T>
void multiply(T alpha, const Operand<T>& a, const Dense<T>& b, T beta, const Dense<T>& c) {
  if (a.stored.empty()) return;
  if (b.columns > 1) return AllThreads::gemm(alpha, a, Operand<T>(b), beta, c);
  Threaded<T>::gemv(a.operation, a.stored.rows, a.stored.columns, alpha, a.stored.data, a.stored.ld,
                    b.data, 1, beta, c.data, 1);
}

// ---- The iteration

template <class T>
class Lanczos {
 public:
  Lanczos(SymmetricOperator<T>& a, const Search& search)
      : a_(a),
        search_(search),
        n_(a.order()),
        block_(search.basis < kLargeBasis ? 1 : kBlock),
        room_(std::min(std::max(search.basis, search.count + 4 * block_), n_)),
        basis_(n_ * (room_ + block_)),
        product_(n_),
        projected_(room_ * room_) {}

  Status run(Eigenpairs<T>& found) {
    if (const Status status = use({})) return status;
    if (const Status status = begin()) return status;
    if (closer_) return go_on_closer(search_.cycles, found);
    bool seemed_converged = false;
    for (int64_t cycle = 1;; ++cycle) {
      if (const Status status = fill_basis()) return status;
      if (!find_ritz_pairs()) return kFailed;
      if (cycle > search_.cycles) break;
      Next next = Next::kRestart;
      if (all_seem_converged()) {
        seemed_converged = true;
        if (const Status status = judge(next)) return status;
      }
      if (next == Next::kNothing || cycle == search_.cycles) break;
      if ((!has_result_ || is_stagnant_) && find_closer(value_of(first_unwanted()))) {
        return go_on_closer(search_.cycles - cycle, found);
      }
      if (next == Next::kOthers) {
        restart(search_.count);
        add_random_vectors();
      } else if (!keeps_polynomial_ && find_polynomial()) {
        if (const Status status = change_polynomial()) return status;
      } else {
        restart(search_.count + (size_ - search_.count) / 2);
      }
    }
    if (has_result_) {
      return deliver(lacks_some_ ? Outcome::kUnconverged : Outcome::kConverged, found);
    }
    if (const Status status = examine()) return status;
    return deliver(seemed_converged ? Outcome::kInexact : Outcome::kUnconverged, found);
  }

 private:
  // Blocks read the basis less often, single vectors need fewer products.
  static constexpr int64_t kBlock = 8, kLargeBasis = 300;
  static constexpr int64_t kFirstSteps = 50;
  static constexpr double kRounding = std::numeric_limits<T>::epsilon();

  Dense<T> columns(int64_t first, int64_t count) { return {&basis_[first * n_], n_, count, n_}; }
  Dense<T> projected(int64_t columns) { return {projected_.data(), room_, columns, room_}; }

  // ---- Products

  Status use(const Polynomial& p) {
    const double sign = search_.largest ? 1 : -1;
    polynomial_ = p;
    return a_.map(sign * p.center, sign * p.half);
  }

  // y = p(A) x.
  Status apply(const T* x, T* y) {
    Status status = a_.multiply(1, x, 0, y);
    if (polynomial_.degree == 1 || status) return status;
    T* const before = product_.data();
    Threaded<T>::copy(n_, x, 1, before, 1);
    for (int degree = 1; degree < polynomial_.degree && !status; degree += 2) {
      status = a_.multiply(2, y, -1, before);
      if (!status) status = a_.multiply(2, before, -1, y);
    }
    return status;
  }

  // ---- The basis: size_ vectors and, after them, the next_width_ ones that come next

  void add_random_vectors() { add_random_vectors(block_); }
  void add_random_vectors(int64_t width) {
    next_width_ = std::min(width, n_ - size_);
    for (int64_t i = 0; i < next_width_; ++i) {
      set_random(size_ + i);
    }
  }

  // Twice is enough against rounding errors, but what little a random vector may have left in a
  // small space needs another time.
  void set_random(int64_t column) {
    const Dense<T> x = columns(column, 1);
    constexpr int64_t kEven = 2;  // from -1 to 1
    EigenRoutines<T>::larnv(kEven, &seed_[0], n_, x.data);
    coefficients_.resize(std::max<int64_t>(column, 1));
    for (int pass = 0; pass < 3; ++pass) {
      remove(columns(0, column), x, {coefficients_.data(), column, 1, column});
      scale(x.data, 1 / EigenRoutines<T>::norm(n_, x.data));
    }
  }

  void scale(T* x, T factor) { Threaded<T>::scal(n_, factor, x, 1); }

  // x = x - V V^T x, which leaves V^T x in the coefficients.
  void remove(const Dense<T>& v, const Dense<T>& x, const Dense<T>& coefficients) {
    multiply(T(1), transposed(v), x, T(0), coefficients);
    multiply(T(-1), Operand<T>(v), coefficients, T(1), x);
  }

  Status fill_basis() { return fill_basis(room_); }
  Status fill_basis(int64_t most) {
    while (next_width_ > 0 && size_ + next_width_ <= most) {
      const int64_t first = size_, width = next_width_;
      size_ += width;
      for (int64_t i = 0; i < width; ++i) {
        const Status status = apply(columns(first + i, 1).data, columns(size_ + i, 1).data);
        if (status) return status;
      }
      project(first, width);
      next_width_ = std::min(width, n_ - size_);
      orthogonalize(width);
    }
    return kDone;
  }

  // Takes the basis out of the products that follow it, and keeps what these had of it.
  void project(int64_t first, int64_t width) {
    const Dense<T> v = columns(0, size_), x = columns(size_, width);
    sizes_.resize(width);
    for (int64_t i = 0; i < width; ++i) {
      sizes_[i] = EigenRoutines<T>::norm(n_, x.columns_of({i, 1}).data);
    }
    const Dense<T> h = projected(room_).block({0, size_}, {first, width});
    coefficients_.resize(size_ * width);
    const Dense<T> more{coefficients_.data(), size_, width, size_};
    remove(v, x, h);
    remove(v, x, more);
    for (int64_t j = 0; j < width; ++j) {
      for (int64_t i = 0; i < size_; ++i) h(i, j) += more(i, j);
    }
  }

  // Makes the next vectors of what is left of the products.
  void orthogonalize(int64_t width) {
    rest_.assign(next_width_ * width, T(0));
    last_width_ = width;
    const Dense<T> r{rest_.data(), next_width_, width, std::max<int64_t>(next_width_, 1)};
    for (int64_t i = 0; i < width; ++i) {
      const int64_t before = std::min(i, next_width_);
      const Dense<T> x = columns(size_ + i, 1), v = columns(size_, before);
      coefficients_.resize(size_ + before);
      const T whole = EigenRoutines<T>::norm(n_, x.data);
      for (int pass = 0; pass < 2 && before > 0; ++pass) {
        remove(v, x, {coefficients_.data(), before, 1, before});
        for (int64_t j = 0; j < before; ++j) r(j, i) += coefficients_[j];
      }
      if (i >= next_width_) continue;
      T norm = EigenRoutines<T>::norm(n_, x.data);
      // Where little is left, what rounding errors had left of the basis is no longer little.
      if (norm < T(0.1) * whole) {
        remove(columns(0, size_ + before), x,
               {coefficients_.data(), size_ + before, 1, size_ + before});
        norm = EigenRoutines<T>::norm(n_, x.data);
      }
      if (norm > 100 * kRounding * sizes_[i]) {
        r(i, i) = norm;
        scale(x.data, 1 / norm);
      } else {
        // The products lie in the basis: it is full of eigenvectors, and others are to be found.
        set_random(size_ + i);
      }
    }
  }

  // ---- Ritz pairs, the wanted ones first

  bool find_ritz_pairs() {
    const Dense<T> h = projected(size_);
    Array<T> negative(size_ * size_);
    for (int64_t j = 0; j < size_; ++j) {
      for (int64_t i = j; i < size_; ++i) {
        const T value = h(j, i);
        if (!std::isfinite(value)) return false;
        negative[i + j * size_] = -value;
      }
    }
    if (!solve_densely<T>({negative.data(), size_, size_, size_}, ritz_, vectors_)) return false;
    for (T& value : ritz_) value = -value;
    largest_ = std::max({largest_, std::abs(value_of(0)), std::abs(value_of(size_ - 1))});
    return true;
  }
  Dense<T> ritz_vectors(int64_t count) { return {vectors_.data(), size_, count, size_}; }

  // What is left of p(A) x - ritz x.
  double error_of(int64_t i) {
    const T* const last = &vectors_[i * size_ + size_ - last_width_];
    double sum = 0;
    for (int64_t row = 0; row < next_width_; ++row) {
      double element = 0;
      for (int64_t j = 0; j < last_width_; ++j) element += rest_[row + j * next_width_] * last[j];
      sum += element * element;
    }
    return std::sqrt(sum);
  }
  double value_of(int64_t i) const { return polynomial_.inverse(ritz_[i]); }

  // An eigenvalue that is 0 up to rounding errors has no size.
  double least_size() const { return search_.relative ? 100 * kRounding * largest_ : INFINITY; }
  double size_of(double value) const { return sparse::size_of(value, least_size()); }
  double tolerance_for(double value) const { return search_.tolerance * size_of(value); }
  // Below this, errors are those of rounding.
  double rounding() const {
    return 4 * kRounding * std::max(std::abs(ritz_.front()), std::abs(ritz_.back()));
  }
  bool seems_converged(int64_t i) {
    const double error = error_of(i);
    return error <= rounding() ||
           polynomial_.inverse_error(ritz_[i], error) <= strictness_ * tolerance_for(value_of(i));
  }
  bool all_seem_converged() {
    // In the unwanted part, the polynomial takes the same values again and again.
    if (polynomial_.degree > 1 && ritz_[search_.count - 1] <= 1) return false;
    for (int64_t i = 0; i < search_.count; ++i) {
      if (!seems_converged(i)) return false;
    }
    return true;
  }

  // ---- The result

  enum class Next { kNothing, kRestart, kOthers };

  // Once all seem to have converged. Eigenvalues come once for each vector that the iteration
  // started with, however often they occur. So it goes on with others until nothing turns up, or
  // until counting tells that there is nothing.
  Status judge(Next& next) {
    if (has_result_ && !has_better()) {
      constexpr int kMostInVain = 10;
      if (knows_the_rest()) {
        next = lacks_some_ && ++turns_in_vain_ < kMostInVain ? Next::kOthers : Next::kNothing;
      }
      return kDone;
    }
    if (const Status status = examine()) return status;
    has_result_ = is_exact() || is_stagnant();
    lacks_some_ = false;
    turns_in_vain_ = 0;
    if (!has_result_) return kDone;
    keeps_polynomial_ = true;
    next = size_ == n_ ? Next::kNothing : Next::kOthers;
    if (search_.counts && size_ < n_) {
      const std::optional<int64_t> missing = count_missing();
      if (missing == 0) next = Next::kNothing;
      lacks_some_ = missing > 0;
    }
    return kDone;
  }

  Status examine() {
    found_.resize(n_ * search_.count);
    values_.resize(search_.count);
    residuals_.resize(search_.count);
    multiply(T(1), Operand<T>(columns(0, size_)), ritz_vectors(search_.count), T(0),
             {found_.data(), n_, search_.count, n_});
    for (int64_t i = 0; i < search_.count; ++i) {
      const Status status = a_.examine(&found_[i * n_], values_[i], residuals_[i]);
      if (status) return status;
      if (!std::isfinite(residuals_[i])) return kFailed;
    }
    result_ritz_.resize(search_.count);
    for (int64_t i = 0; i < search_.count; ++i) result_ritz_[i] = value_of(i);
    return kDone;
  }

  // Whether the residuals are as small as wanted. If not, the next ones are judged more strictly.
  bool is_exact() {
    excess_ = 0;
    for (int64_t i = 0; i < search_.count; ++i) {
      excess_ = std::max(excess_, residuals_[i] / tolerance_for(values_[i]));
    }
    is_stagnant_ = false;
    if (excess_ <= 1) return true;
    strictness_ *= std::max(0.5 / excess_, 1e-3);
    return false;
  }
  bool is_stagnant() {
    constexpr int kPatience = 4;
    turns_without_gain_ = excess_ < 0.7 * least_excess_ ? 0 : turns_without_gain_ + 1;
    least_excess_ = std::min(least_excess_, excess_);
    is_stagnant_ = turns_without_gain_ >= kPatience;
    return is_stagnant_;
  }

  // Whether there are eigenvalues that belong to the wanted ones and are not in the result.
  bool has_better() const {
    const double spread = std::abs(value_of(0)) + std::abs(polynomial_.low());
    for (int64_t i = 0; i < search_.count; ++i) {
      const double more = value_of(i) - result_ritz_[i];
      if (more > std::min(tolerance_for(values_[i]), 1e-3 * spread) + 1e3 * kRounding * spread) {
        return true;
      }
    }
    return false;
  }
  // Whether the best of the others is known well enough to be none of the wanted ones.
  bool knows_the_rest() {
    const int64_t next = search_.count;
    return next >= size_ || ritz_[next] + error_of(next) < ritz_[next - 1] || seems_converged(next);
  }

  Status deliver(Outcome outcome, Eigenpairs<T>& found) {
    found.outcome = outcome == Outcome::kConverged && is_stagnant_ ? Outcome::kStagnant : outcome;
    found.vectors = std::move(found_);
    for (int64_t i = 0; i < search_.count; ++i) {
      residuals_[i] /= size_of(values_[i]);
      values_[i] = a_.original(values_[i]);
    }
    found.places.resize(search_.count);
    std::iota(found.places.begin(), found.places.end(), 0);
    std::sort(found.places.begin(), found.places.end(),
              [&](int64_t i, int64_t j) { return values_[i] < values_[j]; });
    for (const int64_t i : found.places) {
      found.values.push_back(values_[i]);
      found.residuals.push_back(residuals_[i]);
    }
    return kDone;
  }

  // ---- Restarts

  // The first vectors become V times the coefficients, and the next ones follow them.
  void replace_basis(const Dense<T>& coefficients) {
    constexpr int64_t kRows = 256;
    const int64_t width = size_ + next_width_, parts = (n_ + kRows - 1) / kRows;
    const int threads = threads_for({.multiplications = double(n_) * size_ * coefficients.columns});
    Array<T> copies(threads * kRows * width);
    const Dense<T> all = columns(0, width);
    run_team(int(std::min<int64_t>(threads, parts)), [&](Member me) {
      const Dense<T> copy{&copies[me.index * kRows * width], kRows, width, kRows};
      for (int64_t part = me.index; part < parts; part = me.size + me.next_part()) {
        const Range rows{part * kRows, std::min(kRows, n_ - part * kRows)};
        for (int64_t j = 0; j < width; ++j)
          std::copy_n(all.at(rows.start, j), rows.length, copy.at(0, j));
        const Dense<T> old = copy.rows_of({0, rows.length});
        OneThread::gemm(T(1), Operand<T>(old.columns_of({0, size_})), Operand<T>(coefficients),
                        T(0), all.block(rows, {0, coefficients.columns}));
        for (int64_t j = 0; j < next_width_; ++j) {
          std::copy_n(old.at(0, size_ + j), rows.length,
                      all.at(rows.start, coefficients.columns + j));
        }
      }
    });
    size_ = coefficients.columns;
  }

  // Goes on with the best Ritz vectors alone.
  void restart(int64_t kept) {
    kept = std::min(kept, size_ - std::min(size_, block_));
    kept = std::max(kept, search_.count);
    replace_basis(ritz_vectors(kept));
    begin_with({ritz_.begin(), ritz_.begin() + kept});
  }

  // Goes on with another polynomial: with the eigenvectors that have been found, which are its own,
  // too, and sums of what is known of the others.
  Status change_polynomial() {
    Array<int64_t> found, others;
    for (int64_t i = 0; i < size_; ++i) {
      if (i < search_.count && seems_converged(i)) {
        found.push_back(i);
      } else if (i <= search_.count || others.empty()) {
        others.push_back(i);
      }
    }
    const int64_t kept = int64_t(found.size()), width = std::min(block_, size_ - kept);
    Array<T> sums(size_ * (kept + width), T(0)), values(kept);
    const Dense<T> coefficients{sums.data(), size_, kept + width, size_};
    const auto add = [&](int64_t i, int64_t column) {
      Threaded<T>::axpy(size_, 1, &vectors_[i * size_], 1, coefficients.at(0, column), 1);
    };
    for (int64_t i = 0; i < kept; ++i) {
      add(found[i], i);
      values[i] = T(next_(value_of(found[i])));
    }
    for (size_t i = 0; i < others.size(); ++i) add(others[i], kept + int64_t(i) % width);
    next_width_ = 0;
    replace_basis(coefficients);
    begin_with(values);
    next_width_ = width;
    sizes_.assign(width, T(1));
    orthogonalize(width);
    return use(next_);
  }

  // The basis consists of eigenvectors of p(A) with these values.
  void begin_with(const Array<T>& values) {
    size_ = int64_t(values.size());
    const Dense<T> h = projected(size_);
    for (int64_t j = 0; j < size_; ++j) {
      std::fill_n(h.at(0, j), size_, T(0));
      h(j, j) = values[j];
    }
  }

  // ---- Another operator

  // Whether the operator has a better one, if the unwanted part of the spectrum begins there.
  bool find_closer(double next) {
    const double sign = search_.largest ? 1 : -1;
    closer_ = a_.closer(
        {sign * (value_of(0) + uncertainty(0)), sign * next, largest_, least_size(), is_stagnant_});
    return closer_ != nullptr;
  }
  Status go_on_closer(int64_t cycles, Eigenpairs<T>& found) {
    basis_ = {};
    Search search = search_;
    search.cycles = cycles;
    search.largest = search.relative = true;
    search.filters = false;
    search.counts = true;
    return Lanczos<T>(*closer_, search).run(found);
  }

  // ---- The choice of the polynomial

  // A few vectors tell where the spectrum ends, and roughly where its unwanted part does.
  Status begin() {
    add_random_vectors(1);
    if (const Status status = fill_basis(std::min(room_, kFirstSteps))) return status;
    if (size_ == n_) return kDone;
    if (!find_ritz_pairs()) return kFailed;
    const double top = value_of(0) + error_of(0);
    const double low = value_of(size_ - 1) - error_of(size_ - 1);
    double cut = estimated_cut();
    if (find_closer(std::max(cut, value_of(first_unwanted())))) return kDone;
    if (search_.filters && search_.counts) {
      const std::optional<double> counted = cut_by_counting(low, top);
      is_estimated_ = !counted;
      if (counted) cut = *counted;
    }
    if (search_.filters && low < cut && cut < top) {
      next_ = polynomial_between(low, cut, top);
      if (next_.degree > 1) return change_polynomial();
    }
    if (block_ > 1) {
      size_ = 0;
      add_random_vectors();
    }
    return kDone;
  }

  // A random vector has about as much of every eigenvector. So the shares that the Ritz vectors
  // have of the first one tell how many eigenvalues each stands for.
  double estimated_cut() {
    const double enough =
        block_ > 1 ? 1.5 * double(search_.count) : 4. * double(search_.count) + 20;
    double count = 0;
    for (int64_t i = 0; i < size_; ++i) {
      const bool is_copy = value_of(i) + uncertainty(i) >= value_of(0) - uncertainty(0);
      if (count >= enough && !is_copy) return value_of(i);
      count += double(n_) * vectors_[i * size_] * vectors_[i * size_];
    }
    return -INFINITY;
  }

  // The error of a Ritz value is about the square of its vector's.
  double uncertainty(int64_t i) {
    const double spread = value_of(0) - value_of(size_ - 1);
    const double error = error_of(i) / polynomial_.slope(ritz_[i]);
    return error * std::min(1., error / spread) + 1e3 * kRounding * spread;
  }

  // A Ritz value that is well below the wanted ones.
  int64_t first_unwanted() const {
    return std::min(search_.count + std::max<int64_t>(4, search_.count / 4), size_ - 1);
  }

  // Whether another polynomial than the present one is better, and which.
  bool find_polynomial() {
    if (!search_.filters) return false;
    // The farther above the unwanted part the last wanted eigenvalue lies, the easier it is to
    // find. Ritz values never lie above the eigenvalue of the same number, so what is wanted stays
    // clear of it.
    const double top = value_of(0), bottom = value_of(size_ - 1);
    const int64_t last = search_.count - 1;
    const double least = value_of(last) - uncertainty(last);
    double cut = polynomial_.degree == 1 ? -INFINITY : polynomial_.high();
    if (is_estimated_ && polynomial_.degree > 1 && ritz_[last] <= 1) {
      // The estimate may have been too high.
      const double low = polynomial_.low(), lower = top - 2 * (top - cut);
      next_ = lower > low ? polynomial_between(low, lower, top) : Polynomial{};
      return true;
    }
    is_estimated_ = false;
    for (int64_t i = first_unwanted(); i < size_; ++i) {
      // Another copy of the last one would leave nothing between.
      if (value_of(i) + uncertainty(i) >= least) continue;
      cut = std::max(cut, value_of(i));
      break;
    }
    double low = polynomial_.low();
    if (polynomial_.degree == 1 || ritz_.back() < -1.01) {
      low = bottom - polynomial_.inverse_error(ritz_.back(), error_of(size_ - 1));
    }
    if (!(low < cut && cut < top)) return false;
    // It has to be worth a new start.
    if (polynomial_.degree > 1 && top - cut > 0.5 * (top - polynomial_.high())) return false;

    next_ = polynomial_between(low, cut, top);
    return next_.degree > 1;
  }

  Polynomial polynomial_between(double low, double cut, double top) const {
    Polynomial made{(low + cut) / 2, (cut - low) / 2, 1};
    // Where the polynomial grows much, rounding errors of the first eigenvectors show in the last
    // ones.
    constexpr double kLeast = sizeof(T) == 4 ? 30 : 1000, kMost = 1e6;
    const double spread = top - low;
    double tolerance = spread;
    for (int64_t i = 0; i < search_.count && i < size_; ++i) {
      tolerance = std::min(tolerance, tolerance_for(value_of(i)));
    }
    const double most = std::clamp(0.1 * tolerance / (kRounding * spread), kLeast, kMost);
    // The products may take twice as long as orthogonalising does: that saves restarts.
    // Even where they take much longer, many restarts would cost more products.
    constexpr double kEnough = 11;
    const double passes = 6. * room_ / (block_ > 1 ? 3 : 1);
    const double growth = std::acosh((top - made.center) / made.half);
    const double degree =
        std::min(std::max(passes / a_.cost(), kEnough), std::acosh(most) / growth);
    made.degree = std::max(1, int(std::min(degree, 1000.) - 1) / 2 * 2 + 1);
    return made;
  }

  // ---- Counting

  std::optional<int64_t> count_above(double s) {
    return search_.largest ? a_.count(s, true) : a_.count(-s, false);
  }

  // The s above which there are some more eigenvalues than wanted, or nothing.
  std::optional<double> cut_by_counting(double low, double top) {
    const int64_t least = search_.count + std::max<int64_t>(4, search_.count / 20);
    const int64_t most = search_.count + std::max<int64_t>(8, search_.count / 5);
    for (int step = 0; step < 30; ++step) {
      const double middle = (low + top) / 2;
      const std::optional<int64_t> count = count_above(middle);
      if (!count) break;
      if (*count >= least && *count <= most) return middle;
      (*count < least ? top : low) = middle;
    }
    return std::nullopt;
  }

  // How many eigenvalues lie where the result has its own and are not in it. Nothing where that
  // can't be told.
  std::optional<int64_t> count_missing() {
    const double sign = search_.largest ? 1 : -1;
    Array<double> values(search_.count);
    double error = 0;
    for (int64_t i = 0; i < search_.count; ++i) {
      values[i] = sign * values_[i];
      error = std::max(error, residuals_[i]);
    }
    std::sort(values.begin(), values.end(), std::greater<>());
    // The last ones can be copies of one eigenvalue, which may have more. So the line is drawn just
    // above them.
    const double spread = std::max(std::abs(values.front()), std::abs(polynomial_.low()));
    const auto gap = [&](double value) {
      return 4 * std::sqrt(double(n_)) * error + 1e4 * (kRounding * spread + a_.rounding(value));
    };
    int64_t last = search_.count - 1;
    while (last > 0 && values[last - 1] - values[last] <= gap(values[last])) --last;
    const std::optional<int64_t> count = count_above(values[last] + gap(values[last]) / 2);
    if (!count) return std::nullopt;
    return *count - last;
  }

  SymmetricOperator<T>& a_;
  const Search search_;
  const int64_t n_, block_, room_;

  Polynomial polynomial_, next_;
  Array<T> basis_, product_;
  int64_t size_ = 0, next_width_ = 0;
  Array<T> projected_;      // V^T p(A) V, its upper triangle
  Array<T> rest_;           // what the last products have of the next vectors
  int64_t last_width_ = 0;  // how many products these were
  Array<T> sizes_;          // of those products
  Array<T> coefficients_;
  int64_t seed_[4] = {1254, 234, 154, 2001};

  Array<T> ritz_, vectors_;
  double largest_ = 0;  // eigenvalue of all, by its size

  SymmetricOperator<T>* closer_ = nullptr;

  Array<T> found_;
  Array<double> values_, residuals_, result_ritz_;
  bool has_result_ = false, is_stagnant_ = false, lacks_some_ = false;
  bool keeps_polynomial_ = false, is_estimated_ = true;
  double strictness_ = 0.5, excess_ = 0, least_excess_ = INFINITY;
  int turns_without_gain_ = 0, turns_in_vain_ = 0;
};

}  // namespace

template <class T>
Status find_eigenpairs(SymmetricOperator<T>& a, const Search& search, Eigenpairs<T>& found) {
  return Lanczos<T>(a, search).run(found);
}

#define INSTANTIATE(p, T) \
  template Status find_eigenpairs(SymmetricOperator<T>&, const Search&, Eigenpairs<T>&);
DOD_FOR_EACH_REAL(INSTANTIATE)

}  // namespace dod::sparse
