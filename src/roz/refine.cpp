// Residuals, refinement and GMRES with a factor.
#include "src/roz/refine.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "src/roz/context.hpp"
#include "src/service/team.hpp"

namespace dod::roz {
namespace {

// ---- Sums of a row

template <class T>
struct Sum {
  T value;
  Real<T> size;  // of all that it is made of

  Sum() = default;
  explicit Sum(T first) : value(first), size(size_of(first)) {}
  void subtract(T a, T x) {
    value -= times(a, x);
    size += size_of(a) * size_of(x);
  }
  T get() const { return value; }
};

// The sum of two numbers, the second of which keeps what the first one rounds off.
template <class T>
struct PreciseSum {
  T high, low = 0;
  T size;

  PreciseSum() = default;
  explicit PreciseSum(T first) : high(first), size(std::abs(first)) {}
  void subtract(T a, T x) {
    size += std::abs(a * x);
    const T product = -a * x, rounded_off = std::fma(-a, x, -product);
    const T sum = high + product, added = sum - high;
    low += (high - (sum - added)) + (product - added) + rounded_off;
    high = sum;
  }
  T get() const { return high + low; }
};
template <class R>
struct PreciseSum<std::complex<R>> {
  PreciseSum<R> real, imaginary;
  R size;

  PreciseSum() = default;
  explicit PreciseSum(std::complex<R> first)
      : real(first.real()), imaginary(first.imag()), size(size_of(first)) {}
  void subtract(std::complex<R> a, std::complex<R> x) {
    size += size_of(a) * size_of(x);
    real.subtract(a.real(), x.real());
    real.subtract(-a.imag(), x.imag());
    imaginary.subtract(a.real(), x.imag());
    imaginary.subtract(a.imag(), x.real());
  }
  std::complex<R> get() const { return {real.get(), imaginary.get()}; }
};

// b - op(A) x in some rows, for up to kTogether columns at a time.
template <class T, class I>
class RowSums {
 public:
  explicit RowSums(const SparseOperand<T, I>& a)
      : a_(a),
        by_rows_(a.pattern.triangle || a.operation == Operation::kPlain),
        by_columns_(a.pattern.triangle || a.operation != Operation::kPlain),
        in_row_(a.pattern.triangle &&
                a.operation == (a.hermitian ? Operation::kTransposed : Operation::kConjugated)),
        in_column_(a.operation == Operation::kPlain ? a.hermitian
                                                    : a.operation == Operation::kConjugated) {}

  // Calls take(row, column, sum). Without b, the sums begin with zero.
  template <template <class> class Kind, class Take>
  void run(const Matrix<const T>& b, const Matrix<const T>& x, Range rows, const Take& take) const {
    int64_t j = 0;
    for (; j + 4 <= x.columns; j += 4) run_some<Kind, 4>(b, x, j, rows, take);
    for (; j < x.columns; ++j) run_some<Kind, 1>(b, x, j, rows, take);
  }

 private:
  template <template <class> class Kind, int kCount, class Take>
  void run_some(const Matrix<const T>& b, const Matrix<const T>& x, int64_t first, Range rows,
                const Take& take) const {
    for (int64_t i = rows.start; i < rows.end(); ++i) {
      Kind<T> sums[kCount];
      for (int64_t j = 0; j < kCount; ++j) sums[j] = Kind<T>(b.data ? b(i, first + j) : T(0));
      each_element(i, [&](T value, int64_t column) {
        for (int64_t j = 0; j < kCount; ++j) sums[j].subtract(value, x(column, first + j));
      });
      for (int64_t j = 0; j < kCount; ++j) take(i, first + j, sums[j]);
    }
  }

  template <class Run>
  void each_element(int64_t i, const Run& run) const {
    const Pattern<I>& pattern = a_.pattern;
    if (by_rows_) {
      for (int64_t k = pattern.begin(i); k < pattern.end(i); ++k) {
        run(in_row_(a_.values[k]), pattern.column(k));
      }
    }
    if (by_columns_) {
      const Columns<I>& columns = *a_.columns;
      for (int64_t k = columns.start[i]; k < columns.start[i + 1]; ++k) {
        run(in_column_(a_.values[columns.number[k]]), columns.row[k]);
      }
    }
  }

  const SparseOperand<T, I>& a_;
  const bool by_rows_, by_columns_;
  const Conjugation<T> in_row_, in_column_;
};

// ---- Vectors

// Calls work(number, run) for runs of a fixed length, so that short vectors wake up no threads.
constexpr int64_t kRun = 4096;
template <class Work>
void each_run(int64_t n, int threads, const Work& work) {
  run_parts((n + kRun - 1) / kRun, threads, [&](int64_t i) {
    work(i, Range{i * kRun, std::min(kRun, n - i * kRun)});
  });
}

// The sum of part(run), whose order doesn't depend on the threads.
template <class Total, class Part>
Total sum_up(int64_t n, int threads, const Part& part) {
  Array<Total> sums((n + kRun - 1) / kRun);
  each_run(n, threads, [&](int64_t i, Range run) { sums[i] = part(run); });
  Total total = 0;
  for (const Total& sum : sums) total += sum;
  return total;
}

template <class T>
using Precise = std::conditional_t<kParts<T> == 2, std::complex<double>, double>;

// x^H y.
template <class T>
Precise<T> dot(const T* x, const T* y, int64_t n, int threads) {
  const Conjugation<Precise<T>> conjugate(true);
  return sum_up<Precise<T>>(n, threads, [&](Range run) {
    Precise<T> sum = 0;
    for (int64_t i = run.start; i < run.end(); ++i) {
      sum += times(conjugate(Precise<T>(x[i])), Precise<T>(y[i]));
    }
    return sum;
  });
}

// y += factor x.
template <class T>
void add(T factor, const T* x, T* y, int64_t n, int threads) {
  each_run(n, threads, [=](int64_t, Range run) {
    for (int64_t i = run.start; i < run.end(); ++i) y[i] += times(factor, x[i]);
  });
}

// The sum of squares as it would be without the scaling.
template <class T, class I>
double sum_of_squares(const LinearSystem<T, I>& system, const Matrix<const T>& x) {
  return sum_up<double>(x.rows, system.threads, [&](Range rows) {
    double sum = 0;
    for (int64_t j = 0; j < x.columns; ++j) {
      for (int64_t i = rows.start; i < rows.end(); ++i) {
        const int exponent = system.row_exponents ? -system.row_exponents[i] : 0;
        sum += std::norm(times_power(Precise<T>(x(i, j)), exponent));
      }
    }
    return sum;
  });
}

// What norms are relative to. The first right-hand side that isn't zero tells how large they are.
template <class T, class I>
double scale_of(const Refinement& refinement, const LinearSystem<T, I>& system,
                const Matrix<const T>& b) {
  if (refinement.over_all) {
    return std::sqrt(sum_of_squares(system, b)) / double(b.rows * b.columns);
  }
  double sum = 0;
  for (int64_t j = 0; j < b.columns && sum == 0; ++j) {
    sum = sum_of_squares<T, I>(system, b.columns_of({j, 1}));
  }
  return std::sqrt(sum);
}

template <class T, class I>
float norm_of(const LinearSystem<T, I>& system, const Matrix<T>& r, double scale) {
  const double mean = sum_of_squares<T, I>(system, r) / double(r.rows * r.columns);
  return mean > 0 ? float(std::sqrt(mean) / scale) : float(mean);
}

// ---- How good a column of a solution is

template <class R>
struct Quality {
  static constexpr R kEpsilon = std::numeric_limits<R>::epsilon();

  // The largest elements of b, of the residual r, and of s = |b| + |A||x|; and the largest |r| of a
  // row over its s, which doesn't depend on the units of rows and columns.
  R right_side = 0, residual = 0, sum = 0, error = 0;

  Quality() = default;
  // Of one row.
  Quality(R right_side, R residual, R sum)
      : right_side(right_side),
        residual(residual),
        sum(sum),
        error(residual == 0 ? 0 : residual / sum) {}

  void take(const Quality& other) {
    take_larger(right_side, other.right_side);
    take_larger(residual, other.residual);
    take_larger(sum, other.sum);
    take_larger(error, other.error);
  }

  // So large that rounding errors in the matrix alone could have made it.
  bool is_meaningless() const {
    return !(30 * kEpsilon * sum <= right_side || residual <= right_side / 1000);
  }
  bool has_small_errors() const { return error <= 1000 * kEpsilon; }
  // Right for all that the sums say, and not so large that hardly anything of b is left in them.
  // Such a solution could be that of a singular matrix, too.
  bool is_good() const {
    return has_small_errors() && residual <= right_side / 1000 &&
           std::pow(kEpsilon, R(0.75)) * sum <= right_side;
  }
};

// What is left of a residual when the solution is a sum of two numbers: the largest element, and
// the largest of a row over the largest s that it has had.
template <class R>
struct Rest {
  R size = 0, error = 0;

  void take(const Rest& other) {
    take_larger(size, other.size);
    take_larger(error, other.error);
  }
};

// Calls examine(rows, findings) in a team, with something like the above for each column. Returns
// what has been found in all rows.
template <class Finding, class Examine>
Array<Finding> examine_rows(int64_t n, int64_t columns, int threads, const Examine& examine) {
  Array<Finding> found(threads * columns, Finding());
  run_team(threads, [&](Member me) { examine(me.share(n), found.data() + me.index * columns); });
  for (int64_t k = columns; k < threads * columns; ++k) found[k % columns].take(found[k]);
  found.resize(columns);
  return found;
}

template <class T, class I>
Array<Quality<Real<T>>> examine(const LinearSystem<T, I>& system, const Matrix<const T>& b,
                                const Matrix<const T>& x) {
  using R = Real<T>;
  const RowSums<T, I> sums(system.a);
  return examine_rows<Quality<R>>(
      system.a.size(), x.columns, system.threads, [&](Range rows, Quality<R>* own) {
        sums.template run<Sum>(b, x, rows, [&](int64_t i, int64_t j, const Sum<T>& sum) {
          own[j].take({size_of(b(i, j)), size_of(sum.value), sum.size});
        });
      });
}

// ---- GMRES

// One column of a system. Its factor only chooses directions, whose products are those with the
// matrix itself: so it may be as bad as it likes.
template <class T, class I>
class Gmres {
 public:
  Gmres(const LinearSystem<T, I>& system)
      : system_(system),
        n_(system.a.size()),
        basis_(allocate<T>((kSteps + 1) * n_)),
        directions_(allocate<T>((kSteps + 1) * n_)) {}

  explicit operator bool() const { return basis_ && directions_; }

  // correction = about op(A)^-1 r.
  int32_t run(const T* r, T* correction) {
    using Factor = Precise<T>;
    constexpr double kGain = 1e-8;  // a longer cycle would work on rounding errors
    const int threads = system_.threads;
    const double size = std::sqrt(std::real(dot(r, r, n_, threads)));
    Factor h[kSteps + 1][kSteps], right[kSteps + 1] = {size};
    Factor sine[kSteps];
    double cosine[kSteps];
    fill(0, r, 1 / size);
    int steps = 0;
    while (steps < kSteps && std::abs(right[steps]) > kGain * size) {
      const int k = steps++;
      // The product comes with the opposite sign, as does what is made orthogonal to it.
      if (const int32_t error = system_.solve(column(k), direction(k))) return error;
      find_residual<T, I>(system_.a, {nullptr, n_, 1, n_}, direction(k), direction(kSteps), false,
                          threads);
      T* const w = direction(kSteps).data;
      for (int i = 0; i <= k; ++i) {
        const Factor part = dot(column(i).data, w, n_, threads);
        h[i][k] = -part;
        add(T(-part), column(i).data, w, n_, threads);
      }
      const double rest = std::sqrt(std::real(dot(w, w, n_, threads)));
      if (!std::isfinite(rest)) return kNotSolved;
      for (int i = 0; i < k; ++i) rotate(cosine[i], sine[i], h[i][k], h[i + 1][k]);
      const double diagonal = std::abs(h[k][k]), length = std::hypot(diagonal, rest);
      if (length == 0) return kNotSolved;
      const Factor direction = diagonal > 0 ? h[k][k] / diagonal : Factor(1);
      cosine[k] = diagonal / length;
      sine[k] = direction * (rest / length);
      h[k][k] = direction * length;
      right[k + 1] = 0;
      rotate(cosine[k], sine[k], right[k], right[k + 1]);
      if (rest == 0) break;
      fill(k + 1, w, -1 / rest);
    }
    for (int k = steps; k-- > 0;) {
      for (int j = k + 1; j < steps; ++j) right[k] -= times(h[k][j], right[j]);
      right[k] /= h[k][k];
    }
    std::fill_n(correction, n_, T(0));
    for (int k = 0; k < steps; ++k) {
      add(T(right[k]), direction(k).data, correction, n_, threads);
    }
    return kDone;
  }

 private:
  static constexpr int kSteps = 40;

  Matrix<T> column(int64_t k) const { return {basis_.get() + k * n_, n_, 1, n_}; }
  Matrix<T> direction(int64_t k) const { return {directions_.get() + k * n_, n_, 1, n_}; }
  void fill(int k, const T* from, double factor) const {
    T* const to = column(k).data;
    each_run(n_, system_.threads, [=](int64_t, Range run) {
      for (int64_t i = run.start; i < run.end(); ++i) to[i] = from[i] * Real<T>(factor);
    });
  }

  template <class Factor>
  static void rotate(double cosine, Factor sine, Factor& a, Factor& b) {
    const Conjugation<Factor> conjugate(true);
    const Factor before = a;
    a = cosine * before + times(sine, b);
    b = cosine * b - times(conjugate(sine), before);
  }

  const LinearSystem<T, I>& system_;
  const int64_t n_;
  const Buffer<T> basis_, directions_;  // of the latter, the last is for products
};

// ---- Columns that a solve has left wrong

template <class T>
void copy_column(const Matrix<const T>& from, int64_t i, const Matrix<T>& to, int64_t j) {
  std::copy_n(from.at(0, i), from.rows, to.at(0, j));
}

// The parts of a matrix that nothing connects. Each solves a system of its own, whose right-hand
// side can have any size.
template <class T, class I>
class Parts {
 public:
  explicit Parts(const SparseOperand<T, I>& a) : n_(a.size()), root_(2 * n_) {
    const bool by_rows = a.pattern.triangle || a.operation == Operation::kPlain;
    std::iota(root_.begin(), root_.end(), I(0));
    const auto join = [&](int64_t row, int64_t column) {
      if (!by_rows) std::swap(row, column);
      root_[find(row)] = find(n_ + column);
    };
    for (int64_t i = 0; i < n_; ++i) {
      for (int64_t k = a.pattern.begin(i); k < a.pattern.end(i); ++k) {
        if (a.values[k] == T(0)) continue;
        join(i, a.pattern.column(k));
        if (a.pattern.triangle) join(a.pattern.column(k), i);
      }
    }
    for (size_t i = 0; i < root_.size(); ++i) root_[i] = find(i);
  }

  // The exponents that give all parts of a right-hand side the same size: those of its rows, and
  // then those of the solution's.
  Array<int32_t> find_exponents(const T* b) const {
    Array<Real<T>> largest(root_.size(), 0);
    for (int64_t i = 0; i < n_; ++i) take_larger(largest[root_[i]], size_of(b[i]));
    Array<int32_t> exponents(root_.size(), 0);
    for (size_t i = 0; i < root_.size(); ++i) {
      const Real<T> size = largest[root_[i]];
      if (size > 0 && std::isfinite(size)) exponents[i] = -std::ilogb(size);
    }
    return exponents;
  }

 private:
  I find(int64_t i) {
    while (root_[i] != i) i = root_[i] = root_[root_[i]];
    return I(i);
  }

  int64_t n_;
  Array<I> root_;  // of each row, and then of each column
};

// Some columns of a system, whose solutions are sums of two numbers. So their residuals go on
// shrinking, unless the matrix is singular: what no solution explains stays in them.
template <class T, class I>
class Corrections {
 public:
  using R = Real<T>;

  Corrections(const LinearSystem<T, I>& system, int64_t count)
      : system_(system),
        n_(system.a.size()),
        count_(count),
        memory_(allocate<T>(5 * n_ * count)),
        sums_(allocate<R>(n_ * count)),
        columns_(count),
        exponents_(count) {
    if (system.nearly_singular) parts_.emplace(system.a);
  }

  explicit operator bool() const { return memory_ && sums_; }

  void set(int64_t j, const Matrix<const T>& b, const Matrix<const T>& x, int64_t from) {
    copy_column<T>(b, from, part(kB), j);
    copy_column<T>(x, from, part(kX), j);
    if (parts_) {
      exponents_[j] = parts_->find_exponents(b.at(0, from));
      for (int64_t i = 0; i < n_; ++i) {
        T &right_side = part(kB)(i, j), &solution = part(kX)(i, j);
        right_side = times_power(right_side, exponents_[j][i]);
        solution = times_power(solution, exponents_[j][n_ + i]);
      }
    }
    std::fill_n(part(kMore).at(0, j), n_, T(0));
    std::fill_n(largest_sums().at(0, j), n_, R(0));
  }

  // Solves for what is left, as long as that gains some digits.
  int32_t refine(int& steps) {
    constexpr int kMost = 10;
    const Range all{0, count_};
    look(all);
    for (int64_t j = 0; j < count_; ++j) {
      columns_[j].good = is_right(columns_[j]);
      columns_[j].goes_on = !columns_[j].good;
    }
    for (int step = 0; step < kMost && goes_on(); ++step) {
      if (const int32_t error = system_.solve(part(kR), part(kCorrection))) return error;
      ++steps;
      correct(all, R(0.25));
    }
    return kDone;
  }

  // GMRES for a column that is still wrong.
  int32_t iterate(int64_t j, Gmres<T, I>& gmres, int& steps) {
    constexpr int kMost = 10;
    Column& column = columns_[j];
    column.goes_on = std::isfinite(column.rest.size);
    for (int cycle = 0; cycle < kMost && column.goes_on; ++cycle) {
      const Range one{j, 1};
      const int32_t error = gmres.run(part(kR).at(0, j), part(kCorrection).columns_of(one).data);
      if (error) return error;
      ++steps;
      correct(one, R(0.5));
    }
    return column.good ? kDone : kNotSolved;
  }

  bool good(int64_t j) const { return columns_[j].good; }
  void give_solution(int64_t j, const Matrix<T>& x, int64_t to) const {
    copy_column<T>(part(kX), j, x, to);
    for (int64_t i = 0; parts_ && i < n_; ++i) {
      x(i, to) = times_power(x(i, to), -exponents_[j][n_ + i]);
    }
  }

 private:
  enum Part { kB, kX, kMore, kR, kCorrection };  // the solutions are kX + kMore
  static constexpr R kEpsilon = Quality<R>::kEpsilon;
  struct Column {
    Quality<R> quality;
    Rest<R> rest;
    bool settled = false;  // the last correction was small
    bool good = false, goes_on = true;
  };

  Matrix<T> part(Part which) const { return {memory_.get() + which * n_ * count_, n_, count_, n_}; }
  // The largest |b| + |A||x| that each row has had.
  Matrix<R> largest_sums() const { return {sums_.get(), n_, count_, n_}; }
  bool goes_on() const {
    return std::any_of(columns_.begin(), columns_.end(), [](const Column& c) { return c.goes_on; });
  }

  // Finds the residuals of some columns, and how good they are.
  void look(Range columns) {
    const Matrix<T> b = part(kB).columns_of(columns), x = part(kX).columns_of(columns),
                    more = part(kMore).columns_of(columns), r = part(kR).columns_of(columns);
    const Matrix<R> largest = largest_sums().columns_of(columns);
    Column* const some = columns_.data() + columns.start;
    const RowSums<T, I> rows_of_a(system_.a);
    const auto qualities =
        examine_rows<Quality<R>>(n_, x.columns, system_.threads, [&](Range rows, Quality<R>* own) {
          rows_of_a.template run<PreciseSum>(
              b, x, rows, [&](int64_t i, int64_t j, const PreciseSum<T>& sum) {
                r(i, j) = sum.get();
                own[j].take({size_of(b(i, j)), size_of(r(i, j)), sum.size});
                take_larger(largest(i, j), sum.size);
              });
        });
    const auto rests =
        examine_rows<Rest<R>>(n_, x.columns, system_.threads, [&](Range rows, Rest<R>* own) {
          rows_of_a.template run<Sum>(r, more, rows, [&](int64_t i, int64_t j, const Sum<T>& sum) {
            r(i, j) = sum.value;
            const R size = size_of(sum.value);
            // Where nothing but zero is to come out, rounding errors of much larger sums do.
            const R least = b(i, j) == T(0) ? std::sqrt(kEpsilon) * qualities[j].sum : 0;
            own[j].take({size, size == 0 ? 0 : size / std::max(largest(i, j), least)});
          });
        });
    for (int64_t j = 0; j < x.columns; ++j) {
      some[j].quality = qualities[j];
      some[j].rest = rests[j];
    }
  }

  // Either the solution is small enough for its sums to tell, or it explains b to more digits than
  // any solution of a singular matrix has beyond those of b.
  bool is_right(const Column& column) const {
    const Quality<R>& q = column.quality;
    if (q.is_good()) return true;
    const R least = std::pow(kEpsilon, R(4) / 3);
    return !q.is_meaningless() &&
           (column.rest.size == 0 || (column.settled && column.rest.error < least));
  }

  // Adds the corrections of some columns, and takes back those that make them worse.
  void correct(Range columns, R gain) {
    struct Change {
      R correction = 0, solution = 0;
      void take(const Change& other) {
        take_larger(correction, other.correction);
        take_larger(solution, other.solution);
      }
    };
    const auto changes =
        examine_rows<Change>(n_, columns.length, system_.threads, [&](Range rows, Change* own) {
          for (int64_t j = 0; j < columns.length; ++j) {
            const T *const correction = part(kCorrection).at(0, columns.start + j),
                           *const x = part(kX).at(0, columns.start + j);
            for (int64_t i = rows.start; i < rows.end(); ++i) {
              own[j].take({size_of(correction[i]), size_of(x[i])});
            }
          }
        });
    const Array<Column> before(columns_.begin() + columns.start, columns_.begin() + columns.end());
    for (int64_t j = columns.start; j < columns.end(); ++j) {
      Column& column = columns_[j];
      const Change& change = changes[j - columns.start];
      if (!std::isfinite(change.correction)) column.goes_on = false;
      if (!column.goes_on) continue;
      column.settled = change.correction < change.solution / 10;
      // What was no solution at all says nothing about rounding errors.
      if (column.rest.size > column.quality.sum / 1000) {
        std::fill_n(largest_sums().at(0, j), n_, R(0));
      }
      move(j, 1);
    }
    look(columns);
    for (int64_t j = columns.start; j < columns.end(); ++j) {
      Column& column = columns_[j];
      if (!column.goes_on) continue;
      const Column& then = before[j - columns.start];
      column.good = is_right(column);
      if (column.quality.is_meaningless() && column.rest.size < column.quality.right_side / 10) {
        column.goes_on = false;  // any solution is as large
        continue;
      }
      // Also a solution that is right as a whole can gain, in rows with small sums.
      column.goes_on = column.good ? !column.quality.has_small_errors() &&
                                         column.quality.error < gain * then.quality.error
                                   : column.rest.error < gain * then.rest.error ||
                                         column.rest.size < gain * then.rest.size;
      if (column.goes_on || column.good > then.good || column.rest.size <= then.rest.size) continue;
      move(j, -1);
      look({j, 1});
      column.good = then.good;
    }
  }
  void move(int64_t j, R sign) {
    T *const x = part(kX).at(0, j), *const more = part(kMore).at(0, j);
    const T* const correction = part(kCorrection).at(0, j);
    each_run(n_, system_.threads, [=](int64_t, Range run) {
      for (int64_t i = run.start; i < run.end(); ++i) {
        const T change = sign * correction[i] + more[i], sum = x[i] + change, added = sum - x[i];
        more[i] = (x[i] - (sum - added)) + (change - added);
        x[i] = sum;
      }
    });
  }

  const LinearSystem<T, I>& system_;
  const int64_t n_, count_;
  const Buffer<T> memory_;
  const Buffer<R> sums_;
  Array<Column> columns_;
  std::optional<Parts<T, I>> parts_;  // where some of them could be singular
  Array<Array<int32_t>> exponents_;   // by which their columns are scaled
};

}  // namespace

template <class T, class I>
void find_residual(const SparseOperand<T, I>& a, const Matrix<const T>& b, const Matrix<const T>& x,
                   const Matrix<T>& r, bool precise, int threads) {
  const RowSums<T, I> sums(a);
  split(a.size(), threads, [&](Slice rows) {
    const auto store = [&](int64_t i, int64_t j, const auto& sum) { r(i, j) = sum.get(); };
    if (precise) {
      sums.template run<PreciseSum>(b, x, rows, store);
    } else {
      sums.template run<Sum>(b, x, rows, store);
    }
  });
}

template <class T, class I>
int32_t make_right(const LinearSystem<T, I>& system, const Matrix<const T>& b, const Matrix<T>& x,
                   int& steps) {
  const auto qualities = examine<T, I>(system, b, x);
  Array<int64_t> doubtful;
  for (int64_t j = 0; j < x.columns; ++j) {
    const auto& q = qualities[j];
    if (!std::isfinite(q.right_side)) continue;
    if (system.nearly_singular || !q.is_good()) doubtful.push_back(j);
  }
  if (doubtful.empty()) return kDone;

  const int64_t count = int64_t(doubtful.size());
  Corrections<T, I> some(system, count);
  if (!some) return kNoMemory;
  for (int64_t k = 0; k < count; ++k) some.set(k, b, x, doubtful[k]);
  if (const int32_t error = some.refine(steps)) return error;
  std::optional<Gmres<T, I>> gmres;
  for (int64_t k = 0; k < count; ++k) {
    if (!some.good(k)) {
      if (!gmres && !gmres.emplace(system)) return kNoMemory;
      if (const int32_t error = some.iterate(k, *gmres, steps)) return error;
    }
    some.give_solution(k, x, doubtful[k]);
  }
  return kDone;
}

template <class T, class I>
int32_t refine(const LinearSystem<T, I>& system, const Matrix<const T>& b, const Matrix<T>& x,
               Refinement& refinement) {
  const int64_t n = system.a.size();
  const double scale = scale_of(refinement, system, b);
  const Buffer<T> memory = allocate<T>(2 * n * x.columns);
  if (!memory) return kNoMemory;
  const Matrix<T> r{memory.get(), n, x.columns, n},
      correction{memory.get() + n * x.columns, n, x.columns, n};
  float first = 0;
  refinement.residuals = refinement.steps;
  for (int step = 0; step < refinement.steps; ++step) {
    find_residual<T, I>(system.a, b, x, r, refinement.precise, system.threads);
    const float norm = norm_of(system, r, scale);
    if (step == 0) first = norm;
    if ((step > 0 && norm > 0.9 * first) || refinement.tolerance > norm) {
      refinement.residuals = step + 1;
      break;
    }
    if (const int32_t error = system.solve(r, correction)) return error;
    add(T(1), correction.data, x.data, n * x.columns, system.threads);
  }
  return kDone;
}

template <class T, class I>
int32_t find_norm(const LinearSystem<T, I>& system, const Matrix<const T>& b,
                  const Matrix<const T>& x, const Refinement& refinement, float& norm) {
  const int64_t n = system.a.size();
  const Buffer<T> memory = allocate<T>(n * x.columns);
  if (!memory) return kNoMemory;
  const Matrix<T> r{memory.get(), n, x.columns, n};
  find_residual<T, I>(system.a, b, x, r, refinement.precise, system.threads);
  norm = norm_of(system, r, scale_of(refinement, system, b));
  return kDone;
}

#define INSTANTIATE_FOR(T, I)                                                                      \
  template void find_residual(const SparseOperand<T, I>&, const Matrix<const T>&,                  \
                              const Matrix<const T>&, const Matrix<T>&, bool, int);                \
  template int32_t make_right(const LinearSystem<T, I>&, const Matrix<const T>&, const Matrix<T>&, \
                              int&);                                                               \
  template int32_t refine(const LinearSystem<T, I>&, const Matrix<const T>&, const Matrix<T>&,     \
                          Refinement&);                                                            \
  template int32_t find_norm(const LinearSystem<T, I>&, const Matrix<const T>&,                    \
                             const Matrix<const T>&, const Refinement&, float&);
#define INSTANTIATE(p, T) INSTANTIATE_FOR(T, int32_t) INSTANTIATE_FOR(T, int64_t)
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::roz
