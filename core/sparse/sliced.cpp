/*
 * Computes alpha times A times x plus beta times y for a range of slices, writing only the rows of
 * those slices. Each slice is a list of groups with one entry for each of its rows, and the
 * products of the groups add up lane by lane. A group either follows a diagonal, with one starting
 * column for all, or names a column for each entry; this is settled once per call, outside the
 * loops. Complex numbers are split into real and imaginary vectors for the arithmetic and joined
 * again when y is written.
 */
#include "core/sparse/sliced.hpp"

#include <algorithm>

#include "core/service/simd.hpp"
#include "core/spblas/dense.hpp"

namespace dod {
namespace {

// Eight elements, each part in a vector of its own, which the compiler cuts into registers.
template <class R>
using Eight = R __attribute__((ext_vector_type(8)));

// For real types the imaginary vector stays zero and takes no part.
template <class T>
struct Octet {
  Eight<Real<T>> real = {}, imaginary = {};

  // Fills one lane. Lanes that are never set keep their zero, which the caller relies on at the
  // edges of the matrix.
  DOD_INLINED void set(int i, const Real<T>* x) {
    real[i] = x[0];
    if constexpr (kParts<T> == 2) imaginary[i] = x[1];
  }
  DOD_INLINED T operator[](int i) const {
    if constexpr (kParts<T> == 1) {
      return real[i];
    } else {
      return {real[i], imaginary[i]};
    }
  }

  // Neighbouring elements of a vector.
  DOD_INLINED void load_run(const Real<T>* x) {
    __builtin_memcpy(&real, x, sizeof real);
    if constexpr (kParts<T> == 2) {
      // In memory the parts alternate, so the first vector holds numbers 0 to 3 and the second 4
      // to 7. Even positions of the two together are the real parts, odd ones the imaginary parts.
      const Eight<Real<T>> first = real;
      Eight<Real<T>> second;
      __builtin_memcpy(&second, x + 8, sizeof second);
      real = __builtin_shufflevector(first, second, 0, 2, 4, 6, 8, 10, 12, 14);
      imaginary = __builtin_shufflevector(first, second, 1, 3, 5, 7, 9, 11, 13, 15);
    }
  }
  // A group of a slice.
  DOD_INLINED void load_group(const Real<T>* values) {
    // Unlike x, a group keeps its eight real parts together and then its eight imaginary parts, so
    // no shuffle is needed.
    __builtin_memcpy(&real, values, sizeof real);
    if constexpr (kParts<T> == 2) __builtin_memcpy(&imaginary, values + 8, sizeof imaginary);
  }
  // Adds value times x, but nothing where the value is 0.
  DOD_INLINED void add(const Octet& value, const Octet& x) {
    // Zero times infinity or NaN would be NaN. So x is replaced by 0 in the lanes where the value
    // is 0, and an entry that only fills up a group leaves the sum alone.
    const Eight<Real<T>> none = {};
    if constexpr (kParts<T> == 1) {
      real += value.real * (value.real != none ? x.real : none);
    } else {
      // A complex entry counts if either part is not 0; with both parts 0, neither part of x gets
      // through.
      const auto counts = (value.real != none) | (value.imaginary != none);
      const Eight<Real<T>> re = counts ? x.real : none, im = counts ? x.imaginary : none;
      real += value.real * re - value.imaginary * im;
      imaginary += value.real * im + value.imaginary * re;
    }
  }
};

template <bool kByDiagonals, class T, class I>
DOD_INLINED inline void multiply(const Slices<T, I> a, const Range slices, bool conjugated, T alpha,
                                 const T* x, T beta, T* y) {
  constexpr int kRows = Slices<T, I>::kRows;
  // The starting columns from which a full run stays inside x. With 10 columns these are 0, 1 and
  // 2; with fewer columns than a run is long there are none.
  const Range whole_runs{0, std::max<int64_t>(a.columns - kRows + 1, 0)};
  const auto* const parts = reinterpret_cast<const Real<T>*>(x);
  // The conjugate of A times x is the conjugate of A times the conjugate of x.
  const Real<T> sign = conjugated ? -1 : 1;
  for (int64_t slice = slices.start; slice < slices.end(); ++slice) {
    Octet<T> sum;
    for (int64_t group = a.starts[slice]; group < a.starts[slice + 1]; ++group) {
      Octet<T> value, factor;
      value.load_group(a.values + group * kRows * kParts<T>);
      if constexpr (kByDiagonals) {
        // A diagonal may begin before column 0 or run past the last one.
        const int64_t first = a.places[group];
        if (within(whole_runs, first)) {
          factor.load_run(parts + first * kParts<T>);
        } else {
          for (int i = 0; i < kRows; ++i) {
            const int64_t column = first + i;
            // Reads only columns that exist. From a start of -2, lanes 2 to 7 take columns 0 to 5
            // and lanes 0 and 1 stay zero, provided the matrix has that many columns.
            if (column >= 0 && column < a.columns) factor.set(i, parts + column * kParts<T>);
          }
        }
      } else {
        const I* const columns = a.places + group * kRows;
        // The parts of complex numbers come together, which takes half as long as one by one.
        T run[kRows];
        // x is read for every lane, even where the value is 0, so entries that only fill up a
        // group need a valid column too.
        for (int i = 0; i < kRows; ++i) run[i] = x[columns[i]];
        factor.load_run(reinterpret_cast<const Real<T>*>(run));
      }
      if constexpr (kParts<T> == 2) factor.imaginary *= sign;
      sum.add(value, factor);
    }
    // The second half of the conjugation. For A = i and x = 2 the sum is 2i, and turning its sign
    // gives -2i, which is the conjugate of A times x.
    if constexpr (kParts<T> == 2) sum.imaginary *= sign;
    T* const out = y + slice * kRows;
    // The last slice may have fewer rows: with 20 rows in slices of 8, slice 2 has 4.
    const int rows = int(std::min<int64_t>(kRows, a.rows - slice * kRows));
    // With beta 0 the old values take no part: they may be NaN.
    if (kParts<T> == 1 && rows == kRows) {
      // A full slice of real numbers is written with one store. Short slices go row by row below,
      // so that nothing past the end of y is touched.
      Octet<T> result;
      if (beta != T{}) {
        result.load_run(reinterpret_cast<const Real<T>*>(out));
        result.real *= std::real(beta);
      }
      result.real += std::real(alpha) * sum.real;
      __builtin_memcpy(out, &result.real, sizeof result.real);
    } else {
      for (int i = 0; i < rows; ++i) {
        const T product = times(alpha, sum[i]);
        out[i] = beta == T{} ? product : product + times(beta, out[i]);
      }
    }
  }
}

}  // namespace

// The register size passed in is ignored, since the vectors have a fixed length of eight. What
// matters is that the loops are compiled for the instruction set of the processor.
#define DOD_DEFINE(w, I, p, T)                                                                     \
  void dod_sparse_##p##_sliced_mv_##w(const Slices<T, I>& a, const Range& slices, bool conjugated, \
                                      const T& alpha, const T* x, const T& beta, T* y) {           \
    run_on_processor([&](auto) DOD_INLINED {                                                       \
      if (a.by_diagonals) {                                                                        \
        multiply<true>(a, slices, conjugated, alpha, x, beta, y);                                  \
      } else {                                                                                     \
        multiply<false>(a, slices, conjugated, alpha, x, beta, y);                                 \
      }                                                                                            \
    });                                                                                            \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(DOD_DEFINE)

}  // namespace dod
