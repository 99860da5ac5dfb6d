// A few neighbouring columns of dense matrices in vector registers, for the kernels of every sparse
// format. All of it takes on the instruction set of the kernel that it is used in.
#pragma once

#include <cstring>
#include <type_traits>

#include "core/service/arithmetic.hpp"
#include "core/service/simd.hpp"
#include "core/spblas/dense.hpp"
#include "core/spblas/divisor.hpp"

namespace dod {

// kWidth neighbouring elements of a row of a dense matrix: one vector of real numbers, which the
// compiler cuts into those that the processor has.
template <class T, int kWidth>
using Elements = Lanes<Real<T>, kWidth* int(sizeof(T))>;

// kWidth neighbouring elements of a vector, or its first ones.
template <int kWidth, int kRun = kWidth, class T>
DOD_INLINED inline Elements<T, kWidth> elements(const T* at) {
  Elements<T, kWidth> some;
  some.template load<kRun * kParts<T>>(reinterpret_cast<const Real<T>*>(at));
  return some;
}
template <int kWidth, int kRun = kWidth, class T>
DOD_INLINED inline void put(const Elements<T, kWidth>& some, T* at) {
  some.template store<kRun * kParts<T>>(reinterpret_cast<Real<T>*>(at));
}

// What the exchanged parts of complex elements are multiplied with to turn them by i, or by -i for
// conjugated factors. A sum takes this in the step that adds them.
template <class Some, class T>
DOD_INLINED inline Some turn(Conjugation<T> of_factors) {
  const auto signs = []<int... i>(std::integer_sequence<int, i...>) DOD_INLINED {
    return Some{{(i % 2 ? Real<T>(1) : Real<T>(-1))...}};
  };
  return {of_factors.sign * signs(std::make_integer_sequence<int, Some::kCount>()).lanes};
}

// A sum of multiples of elements. What the imaginary parts of the factors add is turned but once,
// and conjugates all of them.
template <class T, int kWidth>
struct Sum {
  using Some = Elements<T, kWidth>;
  Some by_real, by_imaginary;

  DOD_INLINED void add(T factor, const Some& x) {
    by_real.lanes += std::real(factor) * x.lanes;
    if constexpr (kParts<T> != 1) by_imaginary.lanes += std::imag(factor) * x.lanes;
  }
  // Element times element, of which the factor's may be conjugated. The sign is 1 or -1.
  DOD_INLINED void add(const Some& factor, const Some& x, Real<T> sign, bool conjugate) {
    if constexpr (kParts<T> == 1) {
      by_real.lanes += sign * factor.lanes * x.lanes;
    } else {
      const auto parts = std::make_integer_sequence<int, Some::kCount>();
      by_real.lanes += sign * part<0>(factor, parts).lanes * x.lanes;
      by_imaginary.lanes += (conjugate ? -sign : sign) * part<1>(factor, parts).lanes * x.lanes;
    }
  }
  DOD_INLINED void add(const Sum& other) {
    by_real.lanes += other.by_real.lanes;
    if constexpr (kParts<T> != 1) by_imaginary.lanes += other.by_imaginary.lanes;
  }
  DOD_INLINED Some total(Conjugation<T> of_factors = Conjugation<T>(false)) const {
    if constexpr (kParts<T> == 1) {
      return by_real;
    } else {
      return {by_real.lanes + turn<Some>(of_factors).lanes * by_imaginary.swapped().lanes};
    }
  }

 private:
  // The real or the imaginary part of every element, twice.
  template <int kPart, int... i>
  DOD_INLINED static Some part(const Some& some, std::integer_sequence<int, i...>) {
    return {__builtin_shufflevector(some.lanes, some.lanes, (i / 2 * 2 + kPart)...)};
  }
};

template <int kWidth, class T>
DOD_INLINED inline Elements<T, kWidth> quotient(const Elements<T, kWidth>& x,
                                                const Divisor<T>& divisor) {
  if constexpr (kParts<T> == 1) {
    return {x.lanes / divisor.by};
  } else {
    Sum<T, kWidth> sum;
    sum.add(divisor.inverse, {divisor.scale * x.lanes});
    return sum.total();
  }
}

// Elements of which many multiples are taken, with factors that may be conjugated.
template <class T, int kWidth>
struct Factor {
  using Some = Elements<T, kWidth>;
  Some plain, turned;

  DOD_INLINED explicit Factor(const Some& x, Conjugation<T> of_factors = Conjugation<T>(false))
      : plain(x) {
    if constexpr (kParts<T> != 1) turned = {turn<Some>(of_factors).lanes * x.swapped().lanes};
  }
  DOD_INLINED void add_to(Some& sum, T factor) const {
    sum.lanes += std::real(factor) * plain.lanes;
    if constexpr (kParts<T> != 1) sum.lanes += std::imag(factor) * turned.lanes;
  }
};

// kWidth neighbouring columns of a dense matrix, held by the row or by the column. Where fewer are
// left, but more than half as many, the second half starts early and repeats some of the first.
template <class T, int kWidth, bool kByRows>
struct Block {
  using Some = Elements<std::remove_const_t<T>, kWidth>;
  static constexpr int kHalf = kWidth > 2 ? kWidth / 2 : kWidth;  // two are never cut
  static constexpr int kRun = kByRows ? kHalf : 1;                // elements side by side
  T* at;
  int64_t leading, repeated;

  DOD_INLINED Block(const Dense<T>& dense, int64_t column)
      : at(&dense(0, column)),
        leading(dense.leading),
        repeated(std::max<int64_t>(column + kWidth - dense.columns, 0)) {}
  DOD_INLINED T* run(int64_t row, int column) const {
    const int64_t from = column < kHalf ? column : column - repeated;
    return kByRows ? at + row * leading + from : at + row + from * leading;
  }
  DOD_INLINED Some operator[](int64_t row) const {
    Some some;
    for (int i = 0; i < kWidth; i += kRun) {
      if constexpr (kRun == 1 && Some::kCount == kWidth) {
        some.lanes[i] = *run(row, i);  // the compiler would copy two floats through integers
      } else {
        std::memcpy(element(some, i), run(row, i), kRun * sizeof(T));
      }
    }
    return some;
  }
  DOD_INLINED void put(int64_t row, Some some) const {
    for (int i = 0; i < kWidth; i += kRun) {
      std::memcpy(run(row, i), element(some, i), kRun * sizeof(T));
    }
  }
  DOD_INLINED static void* element(Some& some, int i) {
    return reinterpret_cast<char*>(&some.lanes) + i * sizeof(T);
  }
  // Rows that neighbouring entries name may lie far apart; one or two columns are dense enough
  // without.
  DOD_INLINED void fetch(int64_t row) const {
    if constexpr (kByRows && kWidth > 2) {
      __builtin_prefetch(run(row, 0));
      __builtin_prefetch(run(row, kWidth - 1));
    }
  }
};

// Calls work(rows, column, width) for panels of a few columns: each takes one walk through the
// entries, and the rows of a panel are few enough that the next one finds their entries in the
// cache.
template <int kWidth, class Work>
DOD_INLINED inline void for_widths(const Range& rows, int64_t column, int64_t columns, Work work) {
  for (; columns - column > kWidth / 2; column += kWidth) {
    work(rows, column, std::integral_constant<int, kWidth>());
  }
  if constexpr (kWidth > 1) for_widths<kWidth / 2>(rows, column, columns, work);
}

template <class T, bool kByRows, int kLines = 1, class Work>
DOD_INLINED inline void for_panels(const Range& rows, int64_t columns, Work work) {
  constexpr int64_t kRows = 512;
  // At least a cache line, or several; but each column that lies apart is a stream of its own to
  // fetch.
  constexpr int kWidth = kByRows ? kLines * std::max<int>(64 / sizeof(T), 8) : 4;
  for (int64_t start = rows.start; start < rows.end(); start += kRows) {
    for_widths<kWidth>({start, std::min(kRows, rows.end() - start)}, 0, columns, work);
  }
}

}  // namespace dod
