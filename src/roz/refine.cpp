/*
 * Scales right-hand sides by powers of two, solves with a factor, and improves and judges what
 * comes out. solve_scaled drives this in batches of columns: it scales the rows, solves or takes
 * over given solutions, refines, lets make_right correct doubtful columns, and measures the
 * residual if asked. Until then, solutions are in the units of the scaled matrix; the column
 * exponents turn them back once, at the end. Norms take the scaling of the rows out again. try_out
 * stands apart: it tests a factor on a solution that it makes up itself.
 */
#include "src/roz/refine.hpp"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <optional>

#include "src/roz/corrections.hpp"
#include "src/roz/first_look.hpp"

namespace dod::roz {
namespace {

// ---- Norms

// The sum of squares as it would be without the scaling. The squares of all numbers fit into it.
template <class T, class I>
long double sum_of_squares(const LinearSystem<T, I>& system, const Matrix<const T>& x) {
  return sum_up<long double>(x.rows, system.threads, [&](Range rows) {
    long double sum = 0;
    for (int64_t j = 0; j < x.columns; ++j) {
      for (int64_t i = rows.start; i < rows.end(); ++i) {
        // The rows were multiplied by 2^exponent, so the opposite sign takes that back: with an
        // exponent of 3, a stored 8 counts as 1.
        const int exponent = system.row_exponents ? -system.row_exponents[i] : 0;
        const Precise<T> value = times_power(Precise<T>(x(i, j)), exponent);
        const long double real = std::real(value), imaginary = std::imag(value);
        sum += real * real + imaginary * imaginary;
      }
    }
    return sum;
  });
}

// What norms are relative to. The first right-hand side that isn't zero tells how large they are.
template <class T, class I>
long double scale_of(const Refinement& refinement, const LinearSystem<T, I>& system,
                     const Matrix<const T>& b) {
  if (refinement.over_all) {
    return std::sqrt(sum_of_squares(system, b)) / (long double)(b.rows * b.columns);
  }
  // Stops at the first column whose sum isn't zero: columns (0, 0), (3, 4) and (6, 8) give a scale
  // of 5. If all are zero, so is the scale, which norm_of has to expect.
  long double sum = 0;
  for (int64_t j = 0; j < b.columns && sum == 0; ++j) {
    sum = sum_of_squares<T, I>(system, b.columns_of({j, 1}));
  }
  return std::sqrt(sum);
}

// Where all right-hand sides are zero, nothing is relative to them.
template <class T, class I>
float norm_of(const LinearSystem<T, I>& system, const Matrix<T>& r, long double scale) {
  // The root of the mean square: without scaling, residuals 3 and 4 in one column give sqrt(25 /
  // 2), about 3.54, and beside a scale of 5 about 0.71.
  const long double mean = sum_of_squares<T, I>(system, r) / (long double)(r.rows * r.columns);
  return float(std::sqrt(mean) / (scale > 0 ? scale : 1));
}

// ---- Single columns

// Looking at what has vanished below the range of numbers takes longer, and is hardly ever needed.
template <bool kForgives, class T, class I>
Array<Quality<Real<T>>> examine(const LinearSystem<T, I>& system, const Matrix<const T>& b,
                                const Matrix<const T>& x) {
  using R = Real<T>;
  const RowSums<T, I> sums(system.a);
  return examine_rows<Quality<R>>(
      system.a.size(), x.columns, system.threads, [&](Range rows, Quality<R>* own) {
        sums.template run<Sum>(b, x, rows, [&](int64_t i, int64_t j, const Sum<T>& sum) {
          Quality<R> row(size_of(b(i, j)), size_of(sum.value), sum.size);
          if constexpr (kForgives) {
            sums.forgive(i, Limits<R>::kRowError, row.residual, row.error);
          }
          // The error of a row is its own residual over its own sum. Since take keeps the largest
          // of each number separately, those of a column may come from different rows, and its
          // error can't be computed from its residual and sum.
          own[j].take(row);
        });
      });
}

// Whether a solution has left the range of numbers, in which its right-hand side lies.
template <class T>
bool overflows(const Matrix<const T>& b, const Matrix<const T>& x) {
  const int threads = threads_for({.bytes = sizeof(T) * double(x.rows)}, DOD_DOMAIN_ZAZIVE);
  const auto is_finite = [=](const Matrix<const T>& column) {
    return 0 == sum_up<int64_t>(column.rows, threads, [&](Range rows) {
             const T* const some = column.at(rows.start, 0);
             return std::count_if(some, some + rows.length,
                                  [](T value) { return !std::isfinite(size_of(value)); });
           });
  };
  for (int64_t j = 0; j < x.columns; ++j) {
    // A right-hand side that isn't finite itself excuses its solution. It is read only after the
    // solution has failed, so usually one pass over x is enough.
    if (!is_finite(x.columns_of({j, 1})) && is_finite(b.columns_of({j, 1}))) return true;
  }
  return false;
}

// ---- Units

// to = from, whose rows are multiplied by 2^(sign exponent) if there are any exponents. False if a
// number leaves its range.
template <class T, class I>
bool scale_rows(const LinearSystem<T, I>& system, const Matrix<const T>& from,
                const int32_t* exponents, int sign, const Matrix<T>& to) {
  constexpr int64_t kTogether = 256;  // whose factors stay in the first cache
  if (!exponents && from.data == to.data) return true;
  const double bytes = 2.0 * sizeof(T) * double(from.rows) * double(from.columns);
  const int threads = threads_for({.bytes = bytes}, DOD_DOMAIN_ZAZIVE);
  // Threads only ever set this to false, so it doesn't matter which of them comes last.
  std::atomic<bool> fits = true;
  split(from.rows, std::min(threads, system.most_threads), [&](Slice rows) {
    for (int64_t j = 0; j < from.columns && !exponents; ++j) {
      std::copy_n(from.at(rows.start, j), rows.length, to.at(rows.start, j));
    }
    for (int64_t done = 0; done < rows.length && exponents; done += kTogether) {
      const int64_t start = rows.start + done, count = std::min(kTogether, rows.length - done);
      Real<T> factors[kTogether];
      bool are_numbers = true;
      for (int64_t i = 0; i < count; ++i) {
        // The factor alone can leave the range where the product doesn't. In float, 2^200 is
        // infinite, but 2^-100 times 2^200 is 2^100, which fits. Blocks with such a factor take
        // the slower way below, which applies the exponent to the value itself.
        factors[i] = times_power(Real<T>(1), sign * exponents[start + i]);
        are_numbers &= std::isnormal(factors[i]);
      }
      for (int64_t j = 0; j < from.columns; ++j) {
        const T* const before = from.at(start, j);
        T* const after = to.at(start, j);
        // This pass only looks and writes nothing. `from` and `to` may be the same memory, and the
        // slower loop must still find the old values if one product turns out not to be finite.
        bool is_usual = are_numbers;
        for (int64_t i = 0; i < count; ++i) {
          is_usual &= std::isfinite(size_of(before[i] * factors[i]));
        }
        for (int64_t i = 0; i < count && is_usual; ++i) after[i] = before[i] * factors[i];
        for (int64_t i = 0; i < count && !is_usual; ++i) {
          // Must be known before the next line, which may overwrite the value in place. Only a
          // finite number that becomes infinite counts as a failure; one that was infinite or NaN
          // before, or that vanishes to zero, doesn't.
          const bool was_finite = std::isfinite(size_of(before[i]));
          after[i] = times_power(before[i], sign * exponents[start + i]);
          if (was_finite && !std::isfinite(size_of(after[i]))) fits = false;
        }
      }
    }
  });
  return fits;
}

}  // namespace

// Accepts the solutions x or corrects them in place, with as little work as the trust in the
// factor allows: a check for overflow, then a quick look, then an examination of all rows, and
// corrections only for columns that failed it. Returns kNotSolved if at least one column stays
// without a good solution.
template <class T, class I>
int32_t make_right(const LinearSystem<T, I>& system, const Matrix<const T>& b, const Matrix<T>& x,
                   int& steps) {
  if (system.trust == Trust::kFull) {
    return overflows<T>(b, x) ? kNotSolved : kDone;
  }
  if (system.trust == Trust::kUsual && look_good<T, I>(system, b, x)) return kDone;
  const auto qualities = examine<false, T, I>(system, b, x);
  const auto is_good = [&](int64_t j) {
    const Range one{j, 1};
    // The examination that forgives what has vanished is repeated for this column alone, and only
    // if the cheaper one wasn't content.
    return qualities[j].is_good() ||
           examine<true, T, I>(system, b.columns_of(one), x.columns_of(one))[0].is_good();
  };
  Array<int64_t> doubtful;
  bool units = system.trust == Trust::kNone;
  for (int64_t j = 0; j < x.columns; ++j) {
    const auto& q = qualities[j];
    // No correction can help a right-hand side that isn't finite, so its solution stays as it
    // came.
    if (!std::isfinite(q.right_side)) continue;
    const bool vanishes = q.right_side > 0 && q.right_side < Limits<Real<T>>::kLeastSide;
    units |= vanishes;
    // Without trust in the factor every finite column is corrected, however good it looks, since a
    // singular matrix can leave such pivots, too. The order of the conditions spares the
    // examination where the answer is already known.
    if (system.trust == Trust::kNone || vanishes || !is_good(j)) doubtful.push_back(j);
  }
  if (doubtful.empty()) return kDone;

  const int64_t count = int64_t(doubtful.size());
  Corrections<T, I> some(system, count, units);
  if (!some) return kNoMemory;
  for (int64_t k = 0; k < count; ++k) some.set(k, b, x, doubtful[k]);
  if (const int32_t error = some.refine(steps)) return error;
  std::optional<Gmres<T, I>> gmres;
  int32_t result = kDone;
  for (int64_t k = 0; k < count; ++k) {
    if (!some.good(k)) {
      // Made for the first column that needs it and then shared by the later ones, so that usual
      // calls don't pay for its memory.
      if (!gmres && !gmres.emplace(system)) return kNoMemory;
      const int32_t error = some.iterate(k, *gmres, steps);
      if (error != kDone && error != kNotSolved) return error;
      // A column without a solution doesn't end the loop, as the others may still get theirs;
      // other errors do. The minimum remembers the failure over later successes, which relies on
      // kNotSolved being less than kDone.
      result = std::min(result, error);
    }
    some.give_solution(k, x, doubtful[k]);
  }
  return result;
}

// Adds to x what the factor makes of the residual b - A x, for at most `steps` rounds. The columns
// of x must follow each other without gaps, because the correction is added as one run of n *
// x.columns values.
template <class T, class I>
int32_t refine(const LinearSystem<T, I>& system, const Matrix<const T>& b, const Matrix<T>& x,
               Refinement& refinement) {
  const int64_t n = system.a.size();
  const long double scale = scale_of(refinement, system, b);
  const Buffer<T> memory = allocate<T>(2 * n * x.columns);
  if (!memory) return kNoMemory;
  const Matrix<T> r{memory.get(), n, x.columns, n},
      correction{memory.get() + n * x.columns, n, x.columns, n};
  float last = 0;
  // Holds if no round ends early, as each computes one residual. Otherwise the break below sets
  // the true count.
  refinement.residuals = refinement.steps;
  for (int step = 0; step < refinement.steps; ++step) {
    find_residual<T, I>(system.a, b, x, r, refinement.precise, system.threads);
    const float norm = norm_of(system, r, scale);
    // Stops when a step has gained less than a tenth, or the tolerance is met. Norms of 1e-6,
    // 1e-10 and 0.95e-10 end it in the third round, with three residuals and two corrections; the
    // last correction stays in x. In the first round `last` is still 0, so comparing with it would
    // stop at once.
    if ((step > 0 && norm >= 0.9 * last) || refinement.tolerance > norm) {
      refinement.residuals = step + 1;
      break;
    }
    last = norm;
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

// Tests whether the factor gives back a known solution. Unknowns marked in `zeros` are set to zero
// and left out of the comparison.
template <class T, class I>
int32_t try_out(const LinearSystem<T, I>& system, const char* zeros) {
  using R = Real<T>;
  // Corrections bring back the other digits. In wrong units, hardly one of them is right.
  constexpr R kMost = R(0.005);
  const int64_t n = system.a.size();
  const Buffer<T> memory = allocate<T>(3 * n);
  if (!memory) return kNoMemory;
  const auto vector = [&](int64_t k) { return Matrix<T>{memory.get() + k * n, n, 1, n}; };
  const Matrix<T> x = vector(0), b = vector(1), opposite = vector(2);
  for (int64_t i = 0; i < n; ++i) {
    // With 1, a chain that doubles has no rounding errors, and any units would pass.
    const R size = zeros && zeros[i] ? 0 : R(0.9);
    x(i, 0) = T(i * 7 % 13 < 6 ? -size : size);
  }
  // Without a right-hand side the residual is -A x, so solving gives about -x, and the sum of both
  // shows the error. For 0.9, an answer of -0.897 is off by 0.003 and passes, while -0.89 is off
  // by 0.01 and doesn't.
  find_residual<T, I>(system.a, {nullptr, n, 1, n}, x, b, true, system.threads);
  if (const int32_t error = system.solve(b, opposite)) return error;
  R off = 0;
  for (int64_t i = 0; i < n; ++i) {
    if (!zeros || !zeros[i]) take_larger(off, size_of(x(i, 0) + opposite(i, 0)));
  }
  return off <= kMost ? kDone : kNotSolved;
}

// Where rows are scaled, `room` must hold b.rows values for each column of a batch. With 10
// columns and 4 together, the batches have 4, 4 and 2.
template <class T, class I>
int32_t solve_scaled(const LinearSystem<T, I>& system, const Matrix<const T>& b, const Matrix<T>& x,
                     const Matrix<T>& result, T* room, Request& request) {
  Refinement& refinement = request.refinement;
  const int32_t *const of_rows = system.row_exponents, *const of_columns = system.column_exponents;
  const int64_t together = request.together(b.columns);
  bool solved = true;
  for (int64_t start = 0; start < b.columns; start += together) {
    const Range some{start, std::min(together, b.columns - start)};
    const Matrix<T> solution = x.columns_of(some);
    Matrix<const T> right_side = b.columns_of(some);
    if (of_rows) {
      const Matrix<T> scaled{room, b.rows, some.length, b.rows};
      solved &= scale_rows(system, right_side, of_rows, 1, scaled);
      right_side = scaled;
    }
    int32_t error = kDone;
    if (!request.has_solutions) {
      error = system.solve(right_side, solution);
    } else {
      // Given solutions are in the caller's units. Dividing by the columns' factors brings them
      // into those of the scaled matrix, the reverse of the last step below.
      scale_rows<T>(system, solution, of_columns, -1, solution);
    }
    if (!error && refinement.steps != 0) error = refine(system, right_side, solution, refinement);
    if (!error && !request.has_solutions) {
      error = make_right(system, right_side, solution, request.corrections);
      if (error == kNotSolved) solved = false, error = kDone;  // the others may be right
    }
    if (!error && request.wants_norm) {
      error = find_norm<T, I>(system, right_side, solution, refinement, request.norm);
    }
    // Leaves before the columns are scaled back, so `result` isn't written by that step, and x may
    // still be in scaled units.
    if (error) return error;
  }
  request.corrections += refinement.residuals;
  solved &= scale_rows<T>(system, x, of_columns, 1, result);
  return solved ? kDone : kNotSolved;
}

// The templates are defined here, so other files can link only to the instances listed: each
// element type with both integer types. A changed signature has to be changed here, too.
#define INSTANTIATE_FOR(T, I)                                                                      \
  template int32_t make_right(const LinearSystem<T, I>&, const Matrix<const T>&, const Matrix<T>&, \
                              int&);                                                               \
  template int32_t refine(const LinearSystem<T, I>&, const Matrix<const T>&, const Matrix<T>&,     \
                          Refinement&);                                                            \
  template int32_t find_norm(const LinearSystem<T, I>&, const Matrix<const T>&,                    \
                             const Matrix<const T>&, const Refinement&, float&);                   \
  template int32_t try_out(const LinearSystem<T, I>&, const char*);                                \
  template int32_t solve_scaled(const LinearSystem<T, I>&, const Matrix<const T>&,                 \
                                const Matrix<T>&, const Matrix<T>&, T*, Request&);
#define INSTANTIATE(p, T) INSTANTIATE_FOR(T, int32_t) INSTANTIATE_FOR(T, int64_t)
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::roz
