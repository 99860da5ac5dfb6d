// Corrections of solutions that a factor has left wrong.
#pragma once

#include <algorithm>
#include <cmath>
#include <optional>

#include "src/roz/gmres.hpp"
#include "src/roz/quality.hpp"
#include "src/roz/separate_parts.hpp"

namespace dod::roz {

template <class T>
void copy_column(const Matrix<const T>& from, int64_t i, const Matrix<T>& to, int64_t j) {
  std::copy_n(from.at(0, i), from.rows, to.at(0, j));
}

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

// Some columns of a system, whose solutions are sums of two numbers. So their residuals go on
// shrinking, unless the matrix is singular: what no solution explains stays in them.
template <class T, class I>
class Corrections {
 public:
  using R = Real<T>;

  // With `units`, each of the matrix's parts gets a right-hand side of the same size.
  Corrections(const LinearSystem<T, I>& system, int64_t count, bool units)
      : system_(system),
        n_(system.a.size()),
        count_(count),
        memory_(allocate<T>(5 * n_ * count)),
        sums_(allocate<R>(n_ * count)),
        columns_(count),
        exponents_(count) {
    if (units) parts_.emplace(system.a);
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

  // Solves for what is left, as long as that makes the solutions better.
  int32_t refine(int& steps) {
    constexpr int kMost = 10;
    const Range all{0, count_};
    look(all);
    for (Column& column : columns_) {
      column.good = is_right(column);
      column.goes_on = !is_exact(column);
    }
    for (int step = 0; step < kMost && goes_on(); ++step) {
      if (const int32_t error = system_.solve(part(kR), part(kCorrection))) return error;
      ++steps;
      correct(all, R(0.25));
    }
    return kDone;
  }

  // GMRES for a column that is still wrong. A singular matrix can have a solution, too. In single
  // precision, what looks like one may also be regular, but in poor units: then GMRES goes on.
  int32_t iterate(int64_t j, Gmres<T, I>& gmres, int& steps) {
    int32_t error = iterate(j, gmres, true, steps);
    if (error != kNotSolved) return error;
    if (!gmres.is_singular()) {
      // Rounding errors of a right-hand side's large elements can be more than its small ones.
      look({j, 1}, Limits<R>::kEpsilon);
      columns_[j].good = is_right(columns_[j]);
      return good(j) ? kDone : kNotSolved;
    }
    const bool goes_on = sizeof(R) == sizeof(float);
    error = accept(j, goes_on);
    if (error != kNotSolved || !goes_on) return error;
    look({j, 1});
    error = iterate(j, gmres, false, steps);
    return error == kNotSolved ? accept(j, false) : error;
  }

  bool good(int64_t j) { return columns_[j].good && fits_balanced(j); }
  void give_solution(int64_t j, const Matrix<T>& x, int64_t to) const {
    copy_column<T>(part(kX), j, x, to);
    for (int64_t i = 0; parts_ && i < n_; ++i) {
      x(i, to) = times_power(x(i, to), -exponents_[j][n_ + i]);
    }
  }

 private:
  enum Part { kB, kX, kMore, kR, kCorrection };  // the solutions are kX + kMore
  struct Column {
    Quality<R> quality;
    Rest<R> rest;
    bool meaningless = false;  // rounding errors in the matrix alone could have made it
    bool settled = false;      // the last correction was small
    bool good = false, goes_on = true;
  };

  Matrix<T> part(Part which) const { return {memory_.get() + which * n_ * count_, n_, count_, n_}; }
  // The largest |b| + |A||x| that each row has had.
  Matrix<R> largest_sums() const { return {sums_.get(), n_, count_, n_}; }
  bool goes_on() const {
    return std::any_of(columns_.begin(), columns_.end(), [](const Column& c) { return c.goes_on; });
  }

  // Finds the residuals of some columns, and how good they are. What a row leaves is compared with
  // its own sums, or with this share of the largest one, if that is more.
  void look(Range columns, R share = 0) {
    const Matrix<T> b = part(kB).columns_of(columns), x = part(kX).columns_of(columns),
                    more = part(kMore).columns_of(columns), r = part(kR).columns_of(columns);
    const Matrix<R> largest = largest_sums().columns_of(columns);
    Column* const some = columns_.data() + columns.start;
    const RowSums<T, I> rows_of_a(system_.a);
    const R beyond_rounding = Limits<R>::beyond_rounding();
    const auto qualities =
        examine_rows<Quality<R>>(n_, x.columns, system_.threads, [&](Range rows, Quality<R>* own) {
          rows_of_a.template run<PreciseSum>(
              b, x, rows, [&](int64_t i, int64_t j, const PreciseSum<T>& sum) {
                r(i, j) = sum.get();
                Quality<R> row(size_of(b(i, j)), size_of(r(i, j)), sum.size);
                rows_of_a.forgive(i, Limits<R>::kNoise, row.residual, row.error);
                own[j].take(row);
                take_larger(largest(i, j), sum.size);
              });
        });
    const auto rests =
        examine_rows<Rest<R>>(n_, x.columns, system_.threads, [&](Range rows, Rest<R>* own) {
          rows_of_a.template run<Sum>(r, more, rows, [&](int64_t i, int64_t j, const Sum<T>& sum) {
            r(i, j) = sum.value;
            // Where nothing but zero is to come out, rounding errors of much larger sums do.
            const R own_share = b(i, j) == T(0) ? Limits<R>::half_the_digits() : share,
                    least = own_share * qualities[j].sum, size = size_of(sum.value);
            Rest<R> row{size, size == 0 ? 0 : size / std::max(largest(i, j), least)};
            rows_of_a.forgive(i, beyond_rounding, row.size, row.error);
            own[j].take(row);
          });
        });
    for (int64_t j = 0; j < x.columns; ++j) {
      some[j].quality = qualities[j];
      some[j].rest = rests[j];
      some[j].meaningless = qualities[j].is_meaningless() && !has_energy(columns.start + j);
    }
  }

  // Whether the energy x^H A x of a symmetric matrix, which is x^H b, is more than rounding errors
  // could have made. Where a singular one lets a solution grow, it has none. Rows can't tell that
  // as well: forces and moments, for example, have units of their own, but all energies have the
  // same. Each part answers for itself, as a soft one that is held has more than a stiff one that
  // floats.
  bool has_energy(int64_t j) const {
    if (!system_.a.pattern.triangle) return false;
    struct Energy {
      Precise<T> value = 0;
      double size = 0;
    };
    Array<Energy> energies(parts_ ? parts_->count() : 1, Energy());
    const Conjugation<T> conjugate(system_.a.hermitian);  // else the energy is x^T A x
    const R unit = columns_[j].quality.right_side;  // keeps the products in the range of numbers
    for (int64_t i = 0; i < n_; ++i) {
      const T x = part(kX)(i, j), b = part(kB)(i, j) / unit;
      Energy& energy = energies[parts_ ? parts_->of_row(i) : 0];
      energy.value += times(Precise<T>(conjugate(x)), Precise<T>(b));
      energy.size += double(size_of(x)) * (double(largest_sums()(i, j)) / double(unit));
    }
    return std::all_of(energies.begin(), energies.end(), [](const Energy& energy) {
      return std::abs(energy.value) >= Limits<R>::kNoEnergy * energy.size;
    });
  }

  // Either the solution is small enough for its sums to tell, if the factor can't be that of a
  // singular matrix, or it explains b to more digits than any solution of a singular matrix has
  // beyond those of b.
  bool is_right(const Column& column) const {
    const Quality<R>& q = column.quality;
    if (system_.trust != Trust::kNone && q.is_good()) return true;
    return !column.meaningless &&
           (column.rest.size == 0 ||
            (column.settled && column.rest.error < Limits<R>::beyond_rounding() &&
             column.rest.size <= Limits<R>::half_the_digits() * q.right_side));
  }

  // Right in rows with small sums, too. Where pivots were replaced, the substitutes have left
  // errors that corrections take away.
  bool is_exact(const Column& column) const {
    const R most = system_.trust == Trust::kNone ? Limits<R>::kNoise : Limits<R>::kRowError;
    return column.good && column.quality.error <= most;
  }

  int32_t iterate(int64_t j, Gmres<T, I>& gmres, bool tells_singular, int& steps) {
    constexpr int kMost = 10;
    Column& column = columns_[j];
    column.goes_on = std::isfinite(column.rest.size);
    for (int cycle = 0; cycle < kMost && column.goes_on; ++cycle) {
      const Range one{j, 1};
      const int32_t error =
          gmres.run(part(kR).at(0, j), part(kCorrection).columns_of(one).data, tells_singular);
      if (error == kNotSolved) break;
      if (error) return error;
      ++steps;
      correct(one, R(0.5));
    }
    return good(j) ? kDone : kNotSolved;
  }

  // What rows leave, and the sizes that this is compared with: the largest ones of each part, which
  // answers for itself. Where replaced pivots join parts, one that has no right-hand side gets
  // rounding errors of the others, which are compared with the largest of all.
  class PartSizes {
   public:
    explicit PartSizes(const Corrections& of)
        : parts_(of.parts_), sizes_(parts_ ? parts_->count() : 1, Sizes()) {}

    void take(int64_t row, long double left, long double whole, bool has_side = true) {
      Sizes& sizes = sizes_[parts_ ? parts_->of_row(row) : 0];
      take_larger(sizes.left, left);
      take_larger(sizes.whole, whole);
      take_larger(largest_, whole);
      sizes.has_side |= has_side;
    }
    bool leave_at_most(R share) const {
      return std::all_of(sizes_.begin(), sizes_.end(), [=, this](const Sizes& sizes) {
        return sizes.left <= share * (sizes.has_side ? sizes.whole : largest_);
      });
    }

   private:
    struct Sizes {
      long double left = 0, whole = 0;
      bool has_side = false;
    };
    const std::optional<SeparateParts<T, I>>& parts_;
    Array<Sizes> sizes_;
    long double largest_ = 0;
  };

  // Whether a solution also fits where rows and columns are only balanced. In units that grow from
  // row to row, sums can be so large that hardly any solution leaves much beside them. What fits
  // row by row does so in any units.
  bool fits_balanced(int64_t j) {
    if (!system_.row_exponents || columns_[j].quality.has_small_errors()) return true;
    const int32_t* const exponents = balanced_rows();
    const Range one{j, 1};
    const Matrix<T> b = part(kB).columns_of(one), x = part(kX).columns_of(one);
    const RowSums<T, I> rows_of_a(system_.a);
    PartSizes sizes(*this);
    rows_of_a.template run<Sum>(b, x, {0, n_}, [&](int64_t i, int64_t, const Sum<T>& sum) {
      const auto size = [=](R size) { return std::ldexp((long double)size, exponents[i]); };
      sizes.take(i, size(size_of(sum.value)), size(sum.size), b(i, 0) != T(0));
    });
    return sizes.leave_at_most(Limits<R>::half_the_digits());
  }
  // The exponents of the rows, which are balanced from the caller's units on.
  const int32_t* balanced_rows() {
    const SparseOperand<T, I>& a = system_.a;
    const bool plain = a.operation == Operation::kPlain;
    if (balanced_.columns.empty()) {
      const int32_t *of_rows = system_.row_exponents, *of_columns = system_.column_exponents;
      if (!plain) std::swap(of_rows, of_columns);
      balanced_ = neutral_scaling(a.pattern);
      for (int64_t i = 0; i < n_; ++i) {
        balanced_.columns[i] = -of_columns[i];
        if (!a.pattern.triangle) balanced_.rows[i] = -of_rows[i];
      }
      balance(a.pattern, *a.columns, a.values, system_.threads, balanced_);
    }
    return plain ? balanced_.of_rows() : balanced_.of_columns();
  }

  // Whether what is left is small beside the right-hand side in the caller's units, in which he
  // compares them.
  bool explains_given(int64_t j, R most) const {
    PartSizes sizes(*this);
    for (int64_t i = 0; i < n_; ++i) {
      const int exponent = system_.row_exponents ? -system_.row_exponents[i] : 0;
      const auto size = [=](T value) { return std::ldexp((long double)size_of(value), exponent); };
      sizes.take(i, size(part(kR)(i, j)), size(part(kB)(i, j)));
    }
    return sizes.leave_at_most(most);
  }

  // Accepts a solution of a singular matrix that fulfils the equations as well as the rounding
  // errors of the whole right-hand side let it. Such a matrix can make solutions as large as it
  // likes, and so the sums that errors are compared with: that part is taken away. An accepted
  // solution gets it back if it was much better with it and hardly larger; any other one if GMRES
  // `goes_on` with it, or if it was better so.
  int32_t accept(int64_t j, bool goes_on) {
    const Range one{j, 1};
    const Matrix<T> r = part(kR).columns_of(one), rest = part(kMore).columns_of(one),
                    open = part(kCorrection).columns_of(one), x = part(kX).columns_of(one);
    const int threads = system_.threads;
    const Array<T> given(x.data, x.data + n_), more(rest.data, rest.data + n_);
    const Quality<R> before = columns_[j].quality;
    // What a correction leaves comes from the singular pivots alone.
    if (const int32_t error = system_.solve(r, open)) return error;
    find_residual<T, I>(system_.a, r, open, rest, false, threads);
    if (const int32_t error = system_.solve(rest, open)) return error;
    const double size = std::real(dot(open.data, open.data, n_, threads));
    if (size > 0 && std::isfinite(size)) {
      add(T(-dot(open.data, x.data, n_, threads) / size), open.data, x.data, n_, threads);
    }
    std::fill_n(rest.data, n_, T(0));
    std::fill_n(largest_sums().at(0, j), n_, R(0));
    look(one);
    const Quality<R>& q = columns_[j].quality;
    const bool fulfils =
        !columns_[j].meaningless && explains_given(j, Limits<R>::half_the_digits()) &&
        q.error <= Limits<R>::half_the_digits() && q.residual <= Limits<R>::agreement() * q.sum;
    const auto length = [&](const T* v) { return std::sqrt(std::real(dot(v, v, n_, threads))); };
    const bool spoilt = !q.has_small_errors() && before.error < q.error / 2 &&
                        before.residual < q.residual && length(given.data()) <= 2 * length(x.data);
    if (fulfils ? spoilt : goes_on || !(q.residual <= before.residual)) {
      std::copy(given.begin(), given.end(), x.data);
      std::copy(more.begin(), more.end(), rest.data);
    }
    return fulfils ? kDone : kNotSolved;
  }

  // Adds the corrections of some columns, and takes back those that make them worse.
  void correct(Range columns, R gain) {
    const Array<Column> before(columns_.begin() + columns.start, columns_.begin() + columns.end());
    add_corrections(columns);
    look(columns);
    for (int64_t j = columns.start; j < columns.end(); ++j) {
      Column& column = columns_[j];
      if (!column.goes_on) continue;
      const Column& then = before[j - columns.start];
      column.good = is_right(column);
      if (column.meaningless && column.rest.size < column.quality.right_side / 10) {
        column.goes_on = false;  // any solution is as large
        continue;
      }
      column.goes_on = !is_exact(column) && (column.quality.error < gain * then.quality.error ||
                                             column.rest.error < gain * then.rest.error ||
                                             column.rest.size < gain * then.rest.size);
      if (column.goes_on || column.good > then.good || column.rest.size <= then.rest.size) continue;
      move(j, -1);
      look({j, 1});
      column.good = then.good;
    }
  }
  void add_corrections(Range columns) {
    struct Change {
      R correction = 0, solution = 0;
      void take(const Change& other) {
        take_larger(correction, other.correction);
        take_larger(solution, other.solution);
      }
    };
    const Matrix<T> correction = part(kCorrection).columns_of(columns),
                    x = part(kX).columns_of(columns);
    const auto changes =
        examine_rows<Change>(n_, x.columns, system_.threads, [&](Range rows, Change* own) {
          for (int64_t j = 0; j < x.columns; ++j) {
            for (int64_t i = rows.start; i < rows.end(); ++i) {
              own[j].take({size_of(correction(i, j)), size_of(x(i, j))});
            }
          }
        });
    for (int64_t j = columns.start; j < columns.end(); ++j) {
      Column& column = columns_[j];
      const Change& change = changes[j - columns.start];
      column.goes_on = column.goes_on && std::isfinite(change.correction);
      if (!column.goes_on) continue;
      column.settled = change.correction < change.solution / 10;
      // What was no solution at all says nothing about rounding errors.
      if (column.rest.size > Limits<R>::kResidual * column.quality.sum) {
        std::fill_n(largest_sums().at(0, j), n_, R(0));
      }
      move(j, 1);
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
  std::optional<SeparateParts<T, I>> parts_;  // where some of them could be singular
  Array<Array<int32_t>> exponents_;           // by which their columns are scaled
  Scaling balanced_;                          // once it is needed
};

}  // namespace dod::roz
