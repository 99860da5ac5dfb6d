#include "core/blas/low_precision_vector.hpp"

#include <algorithm>

#include "core/blas/low_precision_pack.hpp"

namespace dod::core {
namespace {

// Elements of C, and of the vector, that are at hand at once: few enough for the stack, also for a
// caller's thread that has little of it.
constexpr int64_t kResults = 2048, kStretch = 2048;

// What the processor multiplies: single precision, or numbers in which the products of a stretch
// and their sums are exact.
template <class E>
using Number =
    std::conditional_t<E::kWhole, std::conditional_t<sizeof(typename E::A) == 1, int32_t, double>,
                       float>;
template <class T>
struct Numbers {
  using Element = T;
};

// The matrix, with a row for each element of C: element (i, l) is x[i * across + l * along].
template <class X>
struct Rows {
  const X* x;
  int64_t across, along;

  Rows from(int64_t i, int64_t l) const { return {x + i * across + l * along, across, along}; }
};

// Adds the products of rows with the vector, where each row lies in one piece.
template <int kRows, int kCount, class T, class X, class Sum>
DOD_INLINED inline void add_rows(const Rows<X>& a, int64_t depth, const T* vector, Sum* sums) {
  Lanes<T, kCount * sizeof(T)> part[kRows], elements, factors;
  int64_t l = 0;
  for (; l + kCount <= depth; l += kCount) {
    factors.template load<kCount>(vector + l);
#pragma unroll
    for (int i = 0; i < kRows; ++i) {
      load_elements<Numbers<T>, kCount>(a.x + i * a.across + l, elements.lanes);
      part[i].lanes += elements.lanes * factors.lanes;
    }
  }
  for (int i = 0; i < kRows; ++i) {
    T sum[1];
    part[i].add_up(sum);
    for (int64_t rest = l; rest < depth; ++rest) {
      sum[0] += T(a.x[i * a.across + rest]) * vector[rest];
    }
    sums[i] += Sum(sum[0]);
  }
}

// The same where each column lies in one piece.
template <int kColumns, int kCount, class T, class X>
DOD_INLINED inline void add_columns(const Rows<X>& a, int64_t rows, const T* vector, T* sums) {
  each_run<kCount>(0, rows, [=](auto count, int64_t i) DOD_INLINED {
    Vector<T, count> sum, elements;
    __builtin_memcpy(&sum, sums + i, sizeof(T) * count);
#pragma unroll
    for (int l = 0; l < kColumns; ++l) {
      load_elements<Numbers<T>, count>(a.x + l * a.along + i, elements);
      sum += elements * vector[l];
    }
    __builtin_memcpy(sums + i, &sum, sizeof(T) * count);
  });
}

template <int kCount, class T, class X, class Sum>
DOD_INLINED inline void add_products(const Rows<X>& a, int64_t rows, int64_t depth, const T* vector,
                                     Sum* sums) {
  constexpr int kTogether = 8;  // rows or columns
  if (a.along == 1) {
    each_run<kTogether>(0, rows, [=](auto count, int64_t i) DOD_INLINED {
      add_rows<count, kCount>(a.from(i, 0), depth, vector, sums + i);
    });
  } else {
    alignas(64) T part[kResults];
    std::fill_n(part, rows, T{});
    each_run<kTogether>(0, depth, [=, to = &part[0]](auto count, int64_t l) DOD_INLINED {
      add_columns<count, kCount>(a.from(0, l), rows, vector + l, to);
    });
    for (int64_t i = 0; i < rows; ++i) sums[i] += Sum(part[i]);
  }
}

// The offsets are those of the matrix and of the vector, whose elements lie `step` apart.
template <class E, class X, class Y>
void multiply(const NarrowProduct<E>& p, const Matrix<typename E::Sum>& out, const Rows<X>& a,
              int32_t a_offset, const Y* y, int64_t step, int32_t y_offset) {
  using Sum = typename E::Sum;
  using T = Number<E>;
  const int64_t count = std::max(p.c.rows, p.c.columns), depth = p.depth();
  run_on_processor<16>([=, &p](auto bytes) DOD_INLINED {
    for (int64_t i = 0; i < count; i += kResults) {
      const int64_t rows = std::min(kResults, count - i);
      Sum sums[kResults];
      std::fill_n(&sums[0], rows, Sum{});
      for (int64_t l = 0; l < depth; l += kStretch) {
        const int64_t length = std::min(kStretch, depth - l);
        alignas(64) T vector[kStretch];
        Sum total = 0;
        for (int64_t j = 0; j < length; ++j) {
          vector[j] = T(y[(l + j) * step]) + T(y_offset);
          total += Sum(vector[j]);
        }
        add_products<bytes / sizeof(T)>(a.from(i, l), rows, length, &vector[0], &sums[0]);
        if constexpr (E::kWhole) {
          for (int64_t j = 0; j < rows; ++j) sums[j] += a_offset * total;
        }
      }
      for (int64_t j = 0; j < rows; ++j) {
        p.c.columns == 1 ? store(p, out, i + j, 0, sums[j]) : store(p, out, 0, i + j, sums[j]);
      }
    }
  });
}

}  // namespace

template <class E>
void multiply_column(const NarrowProduct<E>& p, const Matrix<typename E::Sum>& sums) {
  multiply(p, sums, Rows<typename E::A>{p.a.stored.data, p.a.down(), p.a.right()}, p.offsets.a,
           p.b.stored.data, p.b.down(), p.offsets.b);
}

template <class E>
void multiply_row(const NarrowProduct<E>& p, const Matrix<typename E::Sum>& sums) {
  multiply(p, sums, Rows<typename E::B>{p.b.stored.data, p.b.right(), p.b.down()}, p.offsets.b,
           p.a.stored.data, p.a.right(), p.offsets.a);
}

#define INSTANCE(name, E)                                                                    \
  template void multiply_column<E>(const NarrowProduct<E>&, const Matrix<typename E::Sum>&); \
  template void multiply_row<E>(const NarrowProduct<E>&, const Matrix<typename E::Sum>&);
DOD_FOR_EACH_LOW_PRECISION(INSTANCE)

}  // namespace dod::core
