// A restarted Lanczos iteration. To orthogonalise its vectors takes longer than to multiply, so it
// works on a polynomial of the operator: each new vector then stands for many products.
//
// The search goes in rounds. Each starts from random vectors at right angles to the eigenvectors
// that have been found, and sets aside what it finds of the wanted ones. When the largest
// eigenvalue that is left isn't wanted, the search is over.
#include "src/sparse/lanczos.hpp"

#include "src/sparse/filter.hpp"
#include "src/sparse/krylov.hpp"

namespace dod::sparse {
namespace {

using roz::Array;

// A failure ends the whole search.
void check(Status status) {
  if (status) throw status;
}

template <class T>
class Lanczos {
 public:
  Lanczos(SymmetricOperator<T>& a, const Search& search)
      : a_(a),
        search_(search),
        n_(a.order()),
        sign_(search.largest ? 1 : -1),
        block_(width_of_blocks(search)),
        room_(std::min(std::max(search.basis, search.count + kSpare), n_ + 2 * block_)),
        filter_(a, sign_),
        space_(n_, room_, block_),
        x_(n_ * block_) {}

  // The same search for an operator that has been prepared, after so many cycles.
  static Search closer(Search search, int64_t cycles) {
    search.cycles -= cycles;
    search.largest = search.relative = true;
    search.basis = search.closer_basis;
    search.filters = false;
    return search;
  }

  Eigenpairs<T> run() {
    look_around();
    const double cut = estimated_cut();
    if (come_closer(std::max(cut, first_unwanted(search_.count)), Need::kSpeed))
      return go_on_closer();
    begin(cut);
    constexpr int64_t kMostMore = 10;
    std::optional<int64_t> missing;
    for (int64_t successes = 0;;) {
      switch (round()) {
        case RoundEnd::kSuccess:
          if (!missing) missing = count_missing();
          // Each round finds one at least that belongs to the result, if only by rounding errors.
          if (missing == 0 || ++successes > 2 * search_.count + kMostMore) {
            return deliver(Outcome::kConverged);
          }
          break;
        case RoundEnd::kNothingLeft:
          if (missing > 0) missing = count_missing();
          return deliver(missing > 0 ? Outcome::kUnconverged : Outcome::kConverged);
        case RoundEnd::kHidden:
          // The polynomial was meant for fewer eigenvalues.
          check(filter_.use(polynomial_above(2 * filter_.cut() - top_)));
          break;
        case RoundEnd::kCloser:
          return go_on_closer();
        case RoundEnd::kCyclesOver:
          take_rest();
          return deliver(strictness_ < kStrictness ? Outcome::kInexact : Outcome::kUnconverged);
      }
      space_.begin(block_);
    }
  }

 private:
  // Blocks read the basis less often, single vectors need fewer products. A solve for a block takes
  // little longer than for a vector.
  static constexpr int64_t kBlock = 8, kLargeBasis = 300;
  static int64_t width_of_blocks(const Search& search) {
    const int64_t spare = search.basis - search.count;
    if (!search.filters) return std::clamp<int64_t>(spare / kBlock, 1, kBlock);
    return search.basis < kLargeBasis || spare < kSpare * kBlock ? 1 : kBlock;
  }
  // With less room beyond the wanted ones, restarts hardly get anywhere.
  static constexpr int64_t kSpare = 12;
  static constexpr double kRounding = std::numeric_limits<T>::epsilon(), kStrictness = 0.5;

  // ---- The choice of the polynomial

  // A few vectors tell where the spectrum ends, and roughly where its unwanted part does.
  void look_around() {
    constexpr int64_t kFirstSteps = 50;
    check(filter_.use({}));
    space_.begin(search_.filters ? 1 : block_);
    grow(std::min(room_, search_.filters ? kFirstSteps : search_.count + 2 * block_));
    const int64_t last = space_.last();
    low_ = height(last) - error(last);
    top_ = height(0) + error(0);
    largest_ = std::max(std::abs(height(0)), std::abs(height(last)));
    if (search_.relative) sizes_ = {a_.negligible(largest_), largest_ > 0 ? largest_ : 1};
  }

  // The first round goes on from these vectors if nothing has changed.
  void begin(double cut) {
    if (!search_.filters) return;
    check(filter_.use(polynomial_above(cut)));
    if (!filter_.is_plain() || block_ > 1) space_.begin(block_);
  }

  // A random vector has about as much of every eigenvector. So the shares that the Ritz vectors
  // have of the first one tell how many eigenvalues each stands for.
  double estimated_cut() const {
    const double enough =
        block_ > 1 ? 1.5 * double(search_.count) : 4. * double(search_.count) + 20;
    double count = 0;
    for (int64_t i = 0; i < space_.size(); ++i) {
      const bool is_copy = height(i) + uncertainty(i) >= height(0) - uncertainty(0);
      if (count >= enough && !is_copy) return height(i);
      count += double(n_) * space_.share(i);
    }
    return -INFINITY;
  }

  Polynomial polynomial_above(double cut) const {
    // Where the polynomial grows much, rounding errors of the first eigenvectors show in the last
    // ones.
    constexpr double kLeast = sizeof(T) == 4 ? 30 : 1000, kMost = 1e6;
    const double spread = top_ - low_;
    const double tolerance = std::min({spread, tolerance_for(top_), tolerance_for(cut)});
    const double most = std::clamp(0.1 * tolerance / (kRounding * spread), kLeast, kMost);
    // The products may take twice as long as orthogonalising does: that saves restarts.
    // Even where they take much longer, many restarts would cost more products.
    constexpr double kEnough = 11;
    const double passes = 6. * double(room_) / (block_ > 1 ? 3 : 1);
    return Polynomial::above(cut, low_, top_, std::max(passes / a_.cost(), kEnough), most);
  }

  // ---- Another operator

  bool come_closer(double next, Need need) {
    const double first = found_.empty() ? height(0) + uncertainty(0) : found_.front().height;
    return a_.come_closer({own(first), own(next), largest_, sizes_, need, search_.closer_basis});
  }
  Eigenpairs<T> go_on_closer() {
    space_.release();
    return Lanczos<T>(a_.closer(), closer(search_, cycle_)).run();
  }

  // ---- Ritz pairs, as heights and their errors

  void grow(int64_t more) {
    space_.grow(more,
                [&](int64_t columns, const T* x, T* y) { check(filter_.multiply(columns, x, y)); });
    check(space_.solve() ? kDone : kFailed);
  }

  double height(int64_t i) const { return filter_.height(space_.value(i)); }
  double error(int64_t i) const { return filter_.height_error(space_.value(i), space_.error(i)); }
  // The error of a Ritz value is about the square of its vector's.
  double uncertainty(int64_t i) const {
    const double spread = top_ - low_;
    return error(i) * std::min(1., error(i) / spread) + 1e3 * kRounding * spread;
  }
  // A Ritz value that is well below the wanted ones.
  double first_unwanted(int64_t wanted) const {
    return height(std::min(wanted + std::max<int64_t>(4, wanted / 4), space_.last()));
  }

  bool is_visible(int64_t i) const { return filter_.shows(space_.value(i)); }
  // Whether what is left of the error is that of rounding. It can be more than that of one product,
  // and is where the operator can't tell eigenvalues apart: that shows when restarts change
  // nothing.
  bool is_at_limit(int64_t i) const {
    constexpr int64_t kPatience = 30;
    const double limit = space_.rounding();
    if (restarts_ < kPatience) return space_.error(i) <= limit;
    return space_.error(i) <= 100 * limit || error(i) <= 0.1 * a_.rounding(own(height(i)));
  }
  bool has_converged(int64_t i) const {
    return is_at_limit(i) ||
           error(i) <= strictness_ * std::min(tolerance_for(height(i)), loosest(height(i)));
  }

  double own(double height) const { return sign_ * height; }
  double tolerance_for(double height) const { return search_.tolerance * sizes_(height); }
  // Larger errors would save little, and mix eigenvectors whose values are close. An inverse mixes
  // them anew when it makes the caller's, by more where its own values are smaller.
  double loosest(double height) const {
    return (sizeof(T) == 4 ? 1e-5 : 1e-7) * (search_.filters ? top_ - low_ : std::abs(height));
  }
  // Up to which difference two heights may be those of one eigenvalue.
  double margin(double height) const {
    return std::min(tolerance_for(height), loosest(height)) +
           30 * (kRounding * largest_ + a_.rounding(own(height)));
  }

  // ---- Rounds

  enum class RoundEnd {
    kSuccess,      // more of the wanted ones have been found
    kNothingLeft,  // of the wanted ones
    kHidden,       // they lie where the polynomial doesn't tell them from others
    kCloser,       // there is another operator to go on with
    kCyclesOver
  };

  RoundEnd round() {
    if (space_.aside() == n_) return RoundEnd::kNothingLeft;
    for (restarts_ = 0;;) {
      grow(std::max<int64_t>(8, space_.size() / 4));
      const int64_t wanted = count_wanted();
      if (wanted == 0 && is_certain()) return RoundEnd::kNothingLeft;
      int64_t visible = 0, good = 0;
      while (visible < std::min(wanted, space_.size()) && is_visible(visible)) ++visible;
      while (good < visible && has_converged(good)) ++good;

      const bool is_full = space_.is_full();
      // What isn't visible may be copies of what is, which come up when that is set aside. And it
      // takes some room to find more.
      const int64_t enough = is_full ? std::min(visible, space_.size() - 2 * block_) : wanted;
      if (good > 0 && good >= enough) {
        const bool are_copies_shown = shows_copies(good);
        const std::optional<RoundEnd> end = settle(good);
        if (!end) continue;
        const bool is_over = are_copies_shown && int64_t(found_.size()) == search_.count;
        return *end == RoundEnd::kSuccess && is_over ? RoundEnd::kNothingLeft : *end;
      }
      if (!is_full) continue;
      if (++cycle_ >= search_.cycles) return RoundEnd::kCyclesOver;
      // A closer operator begins from nothing. Where all have been found, the end is nearer.
      if (wanted > 0 && come_closer(first_unwanted(wanted), Need::kSpeed)) return RoundEnd::kCloser;
      if (wanted > 0 && visible == 0) return RoundEnd::kHidden;
      space_.keep(std::min((wanted + space_.size()) / 2, space_.size() - block_));
      ++restarts_;
    }
  }

  // How many of the first Ritz values belong to the wanted ones, beside what has been found.
  int64_t count_wanted() const {
    int64_t i = search_.count - int64_t(found_.size());
    for (; i < std::min(search_.count, space_.size()); ++i) {
      const double other = found_[search_.count - 1 - i].height;
      if (height(i) <= other + margin(other)) break;
    }
    return i;
  }

  // Whether all that belongs to the first eigenvalues has come up. Each vector of the first block
  // has another share of an eigenvalue's copies, and of others close to it: as long as these are
  // fewer than the vectors, all of them show.
  bool shows_copies(int64_t count) const {
    if (search_.filters || search_.counts || space_.aside() > 0) return false;
    constexpr double kClose = 0.01;
    const int64_t most = block_ - 2;
    for (int64_t i = most; i < count; ++i) {
      if (most < 1 || height(i - most) <= (1 + kClose) * height(i)) return false;
    }
    return most > 0;
  }

  // Whether the largest eigenvalue that is left can't be much above the largest Ritz value. After
  // so many steps from a random vector, it is known up to a share of the spectrum. [Kuczynski and
  // Wozniakowski: Estimating the largest eigenvalue by the power and Lanczos algorithms with a
  // random start, 1992]
  bool is_certain() const {
    if (space_.aside() + space_.size() == n_) return true;
    constexpr double kRisk = 1e-4;
    const double steps = double(space_.steps()) / double(block_);
    const double root = std::log(1.65 * std::sqrt(double(n_)) / kRisk) / (2 * steps - 1);
    const double share = root * root;
    if (share < 0.5 && is_visible(0) && has_converged(0)) return true;
    const double low = std::min(space_.value(space_.last()), filter_.image(low_));
    const double highest = low + (space_.value(0) - low) / (1 - share);
    return share < 1 && highest <= filter_.image(found_.back().height);
  }

  // ---- What has been found

  // An eigenpair, whose vector is one of those that the space has aside.
  struct Found {
    int64_t column;
    double known, height, residual;
    double blur;  // by rounding errors; only known where it can be 0
  };

  // x becomes the vector that the caller knows, after it has been translated.
  Found examine(int64_t column, T* x) {
    Found pair{column, 0, 0, 0, 0};
    check(a_.examine(x, pair.known, pair.residual));
    check(std::isfinite(pair.residual) ? kDone : kFailed);
    pair.height = sign_ * a_.own(pair.known);
    if (counts_as_zero(pair)) pair.blur = 10 * a_.blur(x);
    return pair;
  }

  // Goes on with the first Ritz vectors alone. They are set aside if the operator itself finds them
  // as exact as wanted, or if rounding errors don't let them be.
  std::optional<RoundEnd> settle(int64_t count) {
    // There has to be room for more if they aren't.
    count = std::min(count, room_ - space_.aside() - 2 * block_);
    const Array<Found> pairs = examine_first(count);
    double excess = 0;
    for (const Found& pair : pairs) {
      excess = std::max(excess, pair.residual / tolerance_for(pair.height));
    }
    if (excess > 1) {
      strictness_ *= 0.1 / excess;
      // An inverse gains some digits with each block, if there are any left.
      const bool is_stuck = !search_.filters && excess > 0.5 * std::exchange(excess_, excess);
      for (int64_t i = 0; i < count && !is_stuck; ++i) {
        if (!is_at_limit(i)) return std::nullopt;
      }
      // A few blocks after a restart, an inverse knows little beyond the wanted ones.
      const double next = search_.filters ? first_unwanted(count) : height(count - 1);
      if (come_closer(next, Need::kDigits)) return RoundEnd::kCloser;
    }
    if (search_.filters && !is_blurred_ && are_blurred(pairs)) {
      if (come_closer(first_unwanted(count), Need::kSense)) return RoundEnd::kCloser;
      is_blurred_ = true;
    }
    set_aside(pairs);
    return RoundEnd::kSuccess;
  }

  bool counts_as_zero(const Found& pair) const {
    return search_.relative && std::abs(pair.height) <= sizes_.least;
  }
  // Whether small eigenvalues may have been taken for 0, or for one another: beside the largest one
  // products don't tell them. It takes more than zeros with a gap behind them.
  bool are_blurred(const Array<Found>& pairs) const {
    if (std::none_of(pairs.begin(), pairs.end(), [&](auto& pair) { return counts_as_zero(pair); }))
      return false;
    double gap = largest_;
    for (int64_t i = 0; i <= std::min(int64_t(pairs.size()), space_.last()); ++i) {
      const double size = std::abs(height(i));
      if (size > 0.05 * sizes_.least && size < 10 * sizes_.least) return true;
      if (size > sizes_.least) gap = std::min(gap, size);
    }
    return std::any_of(pairs.begin(), pairs.end(), [&](const Found& pair) {
      // What the vector has of those behind the gap adds to a zero, too.
      const double error = double(n_) * pair.residual * pair.residual / gap;
      return counts_as_zero(pair) && std::abs(pair.known) > pair.blur + error;
    });
  }

  Array<Found> examine_first(int64_t count) {
    space_.keep(count);
    Array<Found> pairs;
    for (int64_t first = 0; first < count; first += block_) {
      const int64_t columns = std::min(block_, count - first), place = space_.aside() + first;
      for (int64_t i = 0; i < columns; ++i) space_.copy(place + i, &x_[i * n_]);
      check(a_.translate(columns, x_.data()));
      for (int64_t i = 0; i < columns; ++i) pairs.push_back(examine(place + i, &x_[i * n_]));
    }
    return pairs;
  }

  // The space consists of these. What is beyond the wanted number is forgotten.
  void set_aside(const Array<Found>& pairs) {
    space_.set_aside();
    found_.insert(found_.end(), pairs.begin(), pairs.end());
    // What these lack, zeros that are found at right angles to them have instead.
    for (const Found& pair : pairs) {
      const double error = std::min(pair.residual / sizes_(pair.height), search_.tolerance);
      sizes_.least = std::max(sizes_.least, double(n_) * error * error * std::abs(pair.height));
    }
    std::sort(found_.begin(), found_.end(),
              [](const Found& a, const Found& b) { return a.height > b.height; });
    while (int64_t(found_.size()) > search_.count) {
      const int64_t free = found_.back().column;
      found_.pop_back();
      space_.forget(free);
      for (Found& pair : found_) {
        if (pair.column == space_.aside()) pair.column = free;
      }
    }
  }

  // When the cycles are over: the best that is known.
  void take_rest() {
    const int64_t lacking = search_.count - int64_t(found_.size());
    if (lacking > 0) set_aside(examine_first(lacking));
  }

  // How many of the wanted eigenvalues haven't been found. Nothing where that can't be told.
  std::optional<int64_t> count_missing() {
    if (!search_.counts || int64_t(found_.size()) < search_.count) return std::nullopt;
    // The last ones can be copies of one eigenvalue, which may have more. So the line is drawn just
    // above them.
    const auto& f = found_;
    int64_t last = search_.count - 1;
    while (last > 0 && f[last - 1].height - f[last].height <= 4 * margin(f[last].height)) --last;
    const double line = f[last].height + 2 * margin(f[last].height);
    // As many as the basis takes to become orthogonal.
    const double most = 4 * double(n_) * double(room_) * double(room_);
    const std::optional<int64_t> count =
        a_.count(own(line), search_.largest, search_.counts_always ? INFINITY : most);
    if (!count) return std::nullopt;
    return *count - last;
  }

  Eigenpairs<T> deliver(Outcome outcome) {
    Eigenpairs<T> result;
    result.outcome = outcome;
    std::sort(found_.begin(), found_.end(),
              [](const Found& a, const Found& b) { return a.known < b.known; });
    result.vectors.resize(n_ * search_.count);
    for (int64_t first = 0; first < search_.count; first += block_) {
      const int64_t columns = std::min(block_, search_.count - first);
      T* const x = &result.vectors[first * n_];
      for (int64_t i = 0; i < columns; ++i) space_.copy(found_[first + i].column, x + i * n_);
      check(a_.translate(columns, x));
    }
    const bool descend = found_.front().height >= found_.back().height;
    for (int64_t done = 0; done < search_.count; ++done) {
      const int64_t i = descend ? done : search_.count - 1 - done;
      T* const x = &result.vectors[i * n_];
      check(a_.straighten(done, descend ? result.vectors.data() : x + n_, x));
      // For the vector alone: another team may round the value otherwise, and out of order.
      examine(found_[i].column, x);
    }
    for (const Found& pair : found_) {
      result.values.push_back(pair.known);
      result.residuals.push_back(pair.residual / sizes_(pair.height));
      if (outcome == Outcome::kConverged && result.residuals.back() > search_.tolerance) {
        result.outcome = Outcome::kStagnant;
      }
    }
    if (is_blurred_ && outcome == Outcome::kConverged) result.outcome = Outcome::kBlurred;
    return result;
  }

  SymmetricOperator<T>& a_;
  const Search search_;
  const int64_t n_;
  const double sign_;  // makes the wanted eigenvalues the largest ones
  const int64_t block_, room_;

  Filter<T> filter_;
  KrylovSpace<T> space_;
  Array<T> x_;
  int64_t cycle_ = 0;     // how often the space has been full
  int64_t restarts_ = 0;  // in this round

  double low_ = 0, top_ = 0;  // where the spectrum ends
  double largest_ = 0;        // eigenvalue of all, by its size
  Sizes sizes_;

  Array<Found> found_;               // the largest first
  double strictness_ = kStrictness;  // how much smaller than a tolerance estimates have to be
  double excess_ = INFINITY;         // of the last residuals that were too large
  bool is_blurred_ = false;          // whether some may have been taken for 0 that aren't
};

}  // namespace

template <class T>
Status find_eigenpairs(SymmetricOperator<T>& a, const Search& search, Eigenpairs<T>& found) try {
  found = a.begins_closer() ? Lanczos<T>(a.closer(), Lanczos<T>::closer(search, 0)).run()
                            : Lanczos<T>(a, search).run();
  return kDone;
} catch (Status failure) {
  return failure;
}

#define INSTANTIATE(p, T) \
  template Status find_eigenpairs(SymmetricOperator<T>&, const Search&, Eigenpairs<T>&);
DOD_FOR_EACH_REAL(INSTANTIATE)

}  // namespace dod::sparse
