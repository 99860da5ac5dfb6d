// b - op(A) x, row by row, in the working precision or in twice that.
#pragma once

#include <cmath>

#include "core/service/simd.hpp"
#include "src/roz/linear_system.hpp"
#include "src/roz/scaling.hpp"
#include "src/service/team.hpp"

namespace dod::roz {

template <class T>
struct Sum {
  T value;
  Real<T> size;  // of all that it is made of

  Sum() = default;
  explicit Sum(T first) : value(first), size(size_of(first)) {}
  void subtract(T a, T x) {
    const T product = times(a, x);
    value -= product;
    size += kParts<T> == 1 ? size_of(product) : size_of(a) * size_of(x);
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

// b - op(A) x in some rows, for four columns at a time.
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
    each_run<4>(0, x.columns,
                [&](auto count, int64_t first) { run_some<Kind, count>(b, x, first, rows, take); });
  }
  // Calls take(finding, row, column, sum) with what has been found in the column. That stays in
  // registers from row to row, if take is inlined.
  template <template <class> class Kind, class Finding, class Take>
  void find(const Matrix<const T>& b, const Matrix<const T>& x, Range rows, Finding* findings,
            const Take& take) const {
    run_on_processor([&](auto) DOD_INLINED {
      each_run<4>(0, x.columns, [&](auto count, int64_t first) DOD_INLINED {
        Finding own[count];
        for (int j = 0; j < count; ++j) own[j] = findings[first + j];
        run_some<Kind, count>(b, x, first, rows,
                              [&](int64_t i, int64_t j, const Kind<T>& sum)
                                  DOD_INLINED { take(own[j - first], i, j, sum); });
        for (int j = 0; j < count; ++j) findings[first + j] = own[j];
      });
    });
  }

  // Takes away a row's residual and its error, if that is above `usual` only because numbers have
  // vanished below their range.
  void forgive(int64_t i, Real<T> usual, Real<T>& residual, Real<T>& error) const {
    if (!(error > usual)) return;
    constexpr Real<T> kVanishing = Limits<Real<T>>::kVanishing;
    Real<T> vanishing = kVanishing;
    fixed(by_columns_, [&](auto by_columns) DOD_INLINED {
      each_element<by_columns>(i,
                               [&](T value, int64_t) { vanishing += kVanishing * size_of(value); });
    });
    if (residual <= vanishing) residual = error = 0;
  }

 private:
  template <template <class> class Kind, int kCount, class Take>
  [[gnu::always_inline]] void run_some(const Matrix<const T>& b, const Matrix<const T>& x,
                                       int64_t first, Range rows, const Take& take) const {
    const RowSums all = *this;  // a copy, which nothing else can change
    const T* const from_base = x.at(0, first) - a_.pattern.base;
    fixed(by_columns_, [&](auto by_columns) DOD_INLINED {
      for (int64_t i = rows.start; i < rows.end(); ++i) {
        Kind<T> sums[kCount];
        for (int64_t j = 0; j < kCount; ++j) sums[j] = Kind<T>(b.data ? b(i, first + j) : T(0));
        all.template each_element<by_columns>(i, [&](T value, int64_t column) DOD_INLINED {
          for (int64_t j = 0; j < kCount; ++j) {
            sums[j].subtract(value, from_base[column + j * x.ld]);
          }
        });
        for (int64_t j = 0; j < kCount; ++j) take(i, first + j, sums[j]);
      }
    });
  }

  // Calls run(value, column), where columns count as in the pattern. Inlined, so that the sums stay
  // in registers.
  template <bool kByColumns, class Run>
  [[gnu::always_inline]] void each_element(int64_t i, const Run& run) const {
    const Pattern<I>& pattern = a_.pattern;
    if (!kByColumns || by_rows_) {
      const T* const values = a_.values - pattern.base;
      const I* const columns = pattern.ja - pattern.base;
      for (int64_t k = pattern.ia[i]; k < pattern.ia[i + 1]; ++k) {
        run(in_row_(values[k]), columns[k]);
      }
    }
    if (kByColumns) {
      const Columns<I>& columns = *a_.columns;
      for (int64_t k = columns.start[i]; k < columns.start[i + 1]; ++k) {
        run(in_column_(a_.values[columns.number[k]]), columns.row[k] + pattern.base);
      }
    }
  }

  const SparseOperand<T, I> a_;
  const bool by_rows_, by_columns_;
  const Conjugation<T> in_row_, in_column_;
};

// Calls examine(rows, findings) in a team, with a finding for each column. Returns what has been
// found in all rows.
template <class Finding, class Examine>
Array<Finding> examine_rows(int64_t n, int64_t columns, int threads, const Examine& examine) {
  Array<Finding> found(threads * columns, Finding());
  run_team(threads, [&](Member me) { examine(me.share(n), found.data() + me.index * columns); });
  for (int64_t k = columns; k < threads * columns; ++k) found[k % columns].take(found[k]);
  found.resize(columns);
  return found;
}

// r = b - op(A) x, summed up in twice the working precision if `precise`.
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

}  // namespace dod::roz
