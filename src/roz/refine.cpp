// Residuals, refinement and GMRES with a factor.
#include "src/roz/refine.hpp"

#include <algorithm>
#include <cmath>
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

  PreciseSum() = default;
  explicit PreciseSum(T first) : high(first) {}
  void subtract(T a, T x) {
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

  PreciseSum() = default;
  explicit PreciseSum(std::complex<R> first) : real(first.real()), imaginary(first.imag()) {}
  void subtract(std::complex<R> a, std::complex<R> x) {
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

  // The size of the largest element of op(A)'s row.
  Real<T> largest_in(int64_t i) const {
    Real<T> largest = 0;
    each_element(i, [&](T value, int64_t) { take_larger(largest, size_of(value)); });
    return largest;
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
  R right_side = 0, residual = 0, sum = 0;  // the largest elements of b, r and |b| + |A||x|
  R error = 0;  // the largest residual of a row over the size of what it comes from
  // Binary digits that small parts of the solution lack, whose rows count as right. They may be
  // lost in rounding errors of the large parts, or worth another correction.
  int64_t missing = 0;

  // At most 1 if nothing but rounding is wrong, and the residual small as a whole: a thousandth of
  // b or, unless `strictly`, up to a tenth where rounding errors leave as much in any solution.
  R distance(bool strictly = false) const {
    constexpr R kEpsilon = std::numeric_limits<R>::epsilon();
    const R rounding = strictly ? 0 : kEpsilon * sum,
            allowed = std::clamp(rounding, right_side / 1000, right_side / 10);
    return residual > 0 ? std::max(error / (1000 * kEpsilon), residual / allowed)
                        : error;  // 0, or not a number
  }
  // A singular matrix can have solutions so large that nothing of b is left in their sums.
  bool good(bool strictly = false) const {
    return distance(strictly) <= 1 && std::numeric_limits<R>::epsilon() * sum <= right_side;
  }
  bool complete() const { return good() && missing == 0; }
  bool better_than(const Quality& other) const {
    return other.good() ? good() && missing < other.missing : distance() < other.distance();
  }
  // Whether it is worth to go on after a correction.
  bool gains_on(const Quality& before) const {
    if (before.good()) return good() && 4 * missing < 3 * before.missing;
    return good() || distance() < before.distance() / 4;
  }

  void take(const Quality& other) {
    take_larger(right_side, other.right_side);
    take_larger(residual, other.residual);
    take_larger(sum, other.sum);
    take_larger(error, other.error);
    missing += other.missing;
  }
};

// Stores the residuals and tells for each column how good it is.
template <class T, class I>
Array<Quality<Real<T>>> examine(const SparseOperand<T, I>& a, const Matrix<const T>& b,
                                const Matrix<const T>& x, const Matrix<T>& r, int threads) {
  using R = Real<T>;
  constexpr R kRounding = 1000 * std::numeric_limits<R>::epsilon();
  // Of the solution: what each thread finds, and then what it knows of all.
  Array<R> found(threads * x.columns, R(0)), largest(threads * x.columns, R(0));
  Array<Quality<R>> qualities(threads * x.columns, Quality<R>());
  const RowSums<T, I> sums(a);
  run_team(threads, [&](Member me) {
    const Range rows = me.share(a.size());
    for (int64_t j = 0; j < x.columns; ++j) {
      R& own = found[me.index * x.columns + j];
      for (int64_t i = rows.start; i < rows.end(); ++i) take_larger(own, size_of(x(i, j)));
    }
    me.meet();
    R* const size = largest.data() + me.index * x.columns;
    for (int64_t k = 0; k < me.size * x.columns; ++k) take_larger(size[k % x.columns], found[k]);
    sums.template run<Sum>(b, x, rows, [&](int64_t i, int64_t j, const Sum<T>& sum) {
      const R residual = size_of(sum.value);
      r(i, j) = sum.value;
      Quality<R>& own = qualities[me.index * x.columns + j];
      take_larger(own.right_side, size_of(b(i, j)));
      take_larger(own.residual, residual);
      take_larger(own.sum, sum.size);
      if (residual == 0) return;
      R scale = sum.size;
      if (residual > kRounding * scale) {
        own.missing += 1 + std::ilogb(residual / scale) - std::ilogb(kRounding);
        // The large parts of the solution leave rounding errors in rows that have hardly more.
        scale += sums.largest_in(i) * size[j] / 100;
      }
      take_larger(own.error, residual / scale);
    });
  });
  for (int64_t k = x.columns; k < threads * x.columns; ++k) {
    qualities[k % x.columns].take(qualities[k]);
  }
  qualities.resize(x.columns);
  return qualities;
}

// ---- GMRES

// One column of a system. Its factor stands on the right side, so that the residuals are those of
// the system itself.
template <class T, class I>
class Gmres {
 public:
  Gmres(const LinearSystem<T, I>& system)
      : system_(system),
        n_(system.a.size()),
        basis_(allocate<T>((kSteps + 1) * n_)),
        work_(allocate<T>(2 * n_)) {}

  explicit operator bool() const { return basis_ && work_; }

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
      if (const int32_t error = system_.solve(column(k), work(0))) return error;
      find_residual<T, I>(system_.a, {nullptr, n_, 1, n_}, work(0), work(1), false, threads);
      T* const w = work(1).data;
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
    std::fill_n(work(1).data, n_, T(0));
    for (int k = 0; k < steps; ++k) {
      add(T(right[k]), column(k).data, work(1).data, n_, threads);
    }
    return system_.solve(work(1), {correction, n_, 1, n_});
  }

 private:
  static constexpr int kSteps = 40;

  Matrix<T> column(int64_t k) const { return {basis_.get() + k * n_, n_, 1, n_}; }
  Matrix<T> work(int64_t k) const { return {work_.get() + k * n_, n_, 1, n_}; }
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
  const Buffer<T> basis_, work_;
};

// ---- Columns that a solve has left wrong

template <class T>
void copy_column(const Matrix<const T>& from, int64_t i, const Matrix<T>& to, int64_t j) {
  std::copy_n(from.at(0, i), from.rows, to.at(0, j));
}

// Some columns of a system, with what is known of each.
template <class T, class I>
class Corrections {
 public:
  using R = Real<T>;

  Corrections(const LinearSystem<T, I>& system, int64_t count)
      : system_(system),
        n_(system.a.size()),
        count_(count),
        memory_(allocate<T>(6 * n_ * count)),
        qualities_(count) {}

  explicit operator bool() const { return memory_ != nullptr; }

  void set(int64_t j, const Matrix<const T>& b, const Matrix<const T>& x, const Matrix<const T>& r,
           int64_t from, const Quality<R>& quality) {
    copy_column<T>(b, from, part(kB), j);
    copy_column<T>(x, from, part(kX), j);
    copy_column<T>(r, from, part(kR), j);
    qualities_[j] = quality;
  }

  // Solves for what is left, as long as that gains some digits.
  int32_t refine(int& steps) {
    constexpr int kMost = 10;
    Array<char> stands(count_, 0);
    for (int step = 0; step < kMost; ++step) {
      if (std::count(stands.begin(), stands.end(), 0) == 0) break;
      if (const int32_t error = system_.solve(part(kR), part(kCorrection))) return error;
      ++steps;
      const Array<Quality<R>> better = improve({0, count_});
      for (int64_t j = 0; j < count_; ++j) {
        if (stands[j]) continue;
        const bool goes_on = better[j].gains_on(qualities_[j]);
        accept(j, j, better[j]);
        stands[j] = qualities_[j].complete() || !goes_on;
      }
    }
    return kDone;
  }

  // GMRES for a column that is still wrong. With a singular matrix it can find solutions that are
  // large enough for any residual.
  int32_t iterate(int64_t j, Gmres<T, I>& gmres, int& steps) {
    constexpr int kMost = 10;
    for (int cycle = 0; cycle < kMost && !qualities_[j].good(true); ++cycle) {
      const Range one{j, 1};
      const int32_t error = gmres.run(part(kR).at(0, j), part(kCorrection).columns_of(one).data);
      if (error) return error;
      ++steps;
      const R before = qualities_[j].distance();
      const Quality<R> better = improve(one)[0];
      accept(j, j, better);
      if (!(better.distance() < Real<T>(0.9) * before)) break;  // as with a singular matrix
    }
    return qualities_[j].good(true) ? kDone : kNotSolved;
  }

  bool good(int64_t j) const { return qualities_[j].good(); }
  Matrix<const T> solution() const { return part(kX); }

 private:
  enum Part { kB, kX, kR, kCorrection, kNewX, kNewR };

  Matrix<T> part(Part which) const { return {memory_.get() + which * n_ * count_, n_, count_, n_}; }
  // Tries the corrections of some columns.
  Array<Quality<R>> improve(Range columns) {
    const Matrix<T> x = part(kNewX).columns_of(columns), old = part(kX).columns_of(columns),
                    correction = part(kCorrection).columns_of(columns);
    each_run(n_ * columns.length, system_.threads, [=](int64_t, Range run) {
      for (int64_t i = run.start; i < run.end(); ++i) x.data[i] = old.data[i] + correction.data[i];
    });
    return examine<T, I>(system_.a, part(kB).columns_of(columns), x,
                         part(kNewR).columns_of(columns), system_.threads);
  }
  void accept(int64_t j, int64_t from, const Quality<R>& better) {
    if (!better.better_than(qualities_[j])) return;
    copy_column<T>(part(kNewX), from, part(kX), j);
    copy_column<T>(part(kNewR), from, part(kR), j);
    qualities_[j] = better;
  }

  const LinearSystem<T, I>& system_;
  const int64_t n_, count_;
  const Buffer<T> memory_;
  Array<Quality<R>> qualities_;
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
  const int64_t n = system.a.size();
  const Buffer<T> memory = allocate<T>(n * x.columns);
  if (!memory) return kNoMemory;
  const Matrix<T> r{memory.get(), n, x.columns, n};
  const auto qualities = examine<T, I>(system.a, b, x, r, system.threads);
  Array<int64_t> wrong;
  for (int64_t j = 0; j < x.columns; ++j) {
    if (!qualities[j].complete() && std::isfinite(qualities[j].right_side)) wrong.push_back(j);
  }
  if (wrong.empty()) return kDone;

  const int64_t count = int64_t(wrong.size());
  Corrections<T, I> some(system, count);
  if (!some) return kNoMemory;
  for (int64_t k = 0; k < count; ++k) some.set(k, b, x, r, wrong[k], qualities[wrong[k]]);
  if (const int32_t error = some.refine(steps)) return error;
  std::optional<Gmres<T, I>> gmres;
  for (int64_t k = 0; k < count; ++k) {
    if (!some.good(k)) {
      if (!gmres && !gmres.emplace(system)) return kNoMemory;
      if (const int32_t error = some.iterate(k, *gmres, steps)) return error;
    }
    copy_column<T>(some.solution(), k, x, wrong[k]);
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
