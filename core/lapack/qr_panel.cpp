/*
 * Takes one step of a column-by-column QR panel in a single pass over the rows. run_step picks the
 * register width and whether a reflector is still to be applied, and a Pass then walks down the
 * rows in groups. For each group it finishes the previous reflector's column, updates the current
 * column and those on its right, and multiplies every column by the current one. The products
 * gather in registers, move to double precision totals from time to time, and reach step.products
 * at the end.
 */
#include "core/lapack/qr_panel.hpp"

#include <algorithm>

#include "core/blas/columns.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/simd.hpp"

namespace dod::core {
namespace {

#define UNROLL _Pragma("unroll")

// Good for one run: the totals start at zero only when it is made. With kUpdate the step needs a
// column before the current one.
template <class T, int kBytes, bool kUpdate>
class Pass {
 public:
  DOD_INLINED explicit Pass(const PanelStep<T>& step) : s_(step) {}

  DOD_INLINED void run() {
    // Complex elements keep a turned or swapped copy beside the reflector and x, so fewer
    // registers are left for rows.
    constexpr int kVectors = kComplex ? 2 : 4;
    constexpr int64_t kTogether = kVectors * kRows;
    const int64_t m = s_.rows.rows;
    const auto do_few = [&](auto rows, int64_t first) DOD_INLINED { do_rows<1, rows>(first); };
    int64_t i = rows_before_alignment();
    each_run<kRows / 2>(0, i, do_few);
    while (i + kTogether <= m) {
      const int64_t end = std::min(m, i + kPiece);
      for (; i + kTogether <= end; i += kTogether) do_rows<kVectors, kRows>(i);
      // If no full group is left, the last few rows join the sums of this piece and are emptied
      // with them below. For doubles in 64-byte registers a group has 32 rows: 10000 rows from an
      // aligned start give pieces of 4096, 4096 and 1808.
      if (i + kTogether <= m) empty_sums();
    }
    each_run<kRows>(i, m, do_few);
    empty_sums();
    for (int64_t c = 0; c < s_.rows.columns; ++c) s_.products[c] = T(totals_[c]);
  }

 private:
  using Vector = Lanes<Real<T>, kBytes>;
  static constexpr bool kComplex = kParts<T> == 2;
  using Total = std::conditional_t<kComplex, std::complex<double>, double>;
  static constexpr int kRows = kBytes / sizeof(T);
  // Products of so many rows are added up in registers. Equal ones round the same way each time.
  static constexpr int64_t kPiece = 4096;

  // Aligned registers take two thirds of the time, if they are so in all columns.
  DOD_INLINED int64_t rows_before_alignment() const {
    constexpr int64_t kWorthAligning = 8 * kRows;
    const Matrix<T>& a = s_.rows;
    // All columns have the same offset only if ld is a multiple of a register's rows. Starting
    // elsewhere also changes which rows are added together, and with that the rounding.
    if (a.rows < kWorthAligning || a.ld % kRows != 0 || !may_align_sums()) return 0;
    // The negation wraps, which gives the distance to the next boundary: doubles 16 bytes past a
    // multiple of 64 need 48 bytes, or 6 rows.
    return -reinterpret_cast<uintptr_t>(a.data) % kBytes / sizeof(T);
  }

  // kVectors registers, each with kRun rows.
  template <int kVectors, int kRun>
  DOD_INLINED void do_rows(int64_t first) {
    constexpr int kLanes = kRun * kParts<T>;
    using Rows = Vector[kVectors];
    const PanelStep<T> step = s_;  // what is stored to the matrix can't change a copy
    const auto place = [&](int64_t column, int v) DOD_INLINED {
      return reinterpret_cast<Real<T>*>(step.rows.at(first + v * kRun, column));
    };
    const auto load = [&](int64_t column, Rows& to) DOD_INLINED {
      UNROLL for (int v = 0; v < kVectors; ++v) to[v].template load<kLanes>(place(column, v));
    };
    const auto store = [&](int64_t column, const Rows& from) DOD_INLINED {
      UNROLL for (int v = 0; v < kVectors; ++v) from[v].template store<kLanes>(place(column, v));
    };

    Rows reflector, turned, x, swapped;
    // Subtracts taken times the reflector. For complex elements, turned is the reflector times i,
    // so two real factors do the work of a complex one.
    const auto update = [&](int64_t column, Rows& a) DOD_INLINED {
      const T taken = step.taken[column];
      UNROLL for (int v = 0; v < kVectors; ++v) {
        if constexpr (kComplex) {
          a[v].lanes -= taken.real() * reflector[v].lanes + taken.imag() * turned[v].lanes;
        } else {
          a[v].lanes -= taken * reflector[v].lanes;
        }
      }
      store(column, a);
    };
    const auto multiply = [&](int64_t column, const Rows& a) DOD_INLINED {
      Vector sum = sums_[column], swapped_sum = swapped_sums_[column];
      UNROLL for (int v = 0; v < kVectors; ++v) {
        sum.lanes += a[v].lanes * x[v].lanes;
        if constexpr (kComplex) swapped_sum.lanes += a[v].lanes * swapped[v].lanes;
      }
      sums_[column] = sum;
      if constexpr (kComplex) swapped_sums_[column] = swapped_sum;
    };

    // The column becomes the reflector's vector before anything is updated with it, and is stored
    // because the loop over the earlier columns loads it again.
    if constexpr (kUpdate) {
      load(step.column - 1, reflector);
      UNROLL for (int v = 0; v < kVectors; ++v) {
        Vector& of = reflector[v];
        if constexpr (kComplex) {
          of.lanes = step.scale.real() * of.lanes + step.scale.imag() * of.turned().lanes;
          turned[v] = of.turned();
        } else {
          of.lanes *= step.scale;
        }
      }
      store(step.column - 1, reflector);
    }
    load(step.column, x);
    // This has to come before x is swapped or multiplied: the products are those of the updated
    // column.
    if constexpr (kUpdate) update(step.column, x);
    if constexpr (kComplex) {
      UNROLL for (int v = 0; v < kVectors; ++v) swapped[v] = x[v].swapped();
    }
    // Columns on the left are finished and only multiplied.
    for (int64_t c = 0; c < step.column; ++c) {
      Rows a;
      load(c, a);
      multiply(c, a);
    }
    multiply(step.column, x);
    // Here the update comes first, so that the product already belongs to the new values.
    for (int64_t c = step.column + 1; c < step.rows.columns; ++c) {
      Rows a;
      load(c, a);
      if constexpr (kUpdate) update(c, a);
      multiply(c, a);
    }
  }

  DOD_INLINED void empty_sums() {
    for (int64_t c = 0; c < s_.rows.columns; ++c) {
      Real<T> sums[kParts<T>];
      sums_[c].add_up(sums);
      sums_[c] = {};
      if constexpr (kComplex) {
        Real<T> swapped[2];
        swapped_sums_[c].add_up(swapped);
        swapped_sums_[c] = {};
        // conj(a) x from real products: for a = 1 + 2i and x = 3 + 4i the sums are 3 + 8 = 11 and
        // 4 - 6 = -2, which is 11 - 2i.
        totals_[c] += Total(sums[0] + sums[1], swapped[0] - swapped[1]);
      } else {
        totals_[c] += sums[0];
      }
    }
  }

  const PanelStep<T>& s_;
  // Of products with the column, and with its real and imaginary parts exchanged.
  Vector sums_[kNarrowPanel], swapped_sums_[kComplex ? kNarrowPanel : 1];
  Total totals_[kNarrowPanel] = {};
};

template <class T>
void run_step(const PanelStep<T>& step) {
  // The width arrives as a compile-time constant, and the test for null is made once here instead
  // of in every group of rows.
  run_on_processor([&](auto bytes) DOD_INLINED {
    if (step.taken) {
      Pass<T, bytes, true>(step).run();
    } else {
      Pass<T, bytes, false>(step).run();
    }
  });
}

}  // namespace
}  // namespace dod::core

#define EXPORT(p, T) \
  void dod_lapack_x##p##geqrf_column(const dod::PanelStep<T>* step) { dod::core::run_step(*step); }
DOD_FOR_EACH_TYPE(EXPORT)
