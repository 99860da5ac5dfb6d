/*
 * Solves with narrow triangles and multiplies narrow blocks, with the width as a template
 * parameter so that the inner loops have a fixed length. The two templates at the top go through
 * complex rows one by one. The kernels are then built in three namespaces, one per instruction
 * set, and gathered in constant tables by width. The exported functions at the end pick a table by
 * the processor's code path.
 */
#include "core/roz/narrow.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "core/roz/add_product.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/part_registers.hpp"

namespace dod::roz {
namespace {

#pragma clang fp reassociate(on) contract(fast)

// ---- Complex rows in the factorization, which take less time one by one; narrow.inc has the real
// ones

template <int kWidth, bool kTransposed, class T>
DOD_INLINED inline void finish_rows(const NarrowTriangle<T>& triangle, const Matrix<T>& given) {
  const Matrix<const T> a = triangle.a;
  const Matrix<T> rows = given;
  const Conjugation<T> conjugate(triangle.conjugated);
  T u[kWidth][kWidth], inverse[kWidth];
#pragma unroll
  for (int j = 0; j < kWidth; ++j) {
#pragma unroll
    // Negated, so that adding products below subtracts them. Only one side of the diagonal is
    // read.
    for (int k = 0; k < j; ++k) u[k][j] = -conjugate(kTransposed ? a(j, k) : a(k, j));
    // With a unit triangle the stored diagonal isn't read, so it may hold something else.
    inverse[j] = triangle.unit ? T(1) : T(1) / conjugate(a(j, j));
  }
#pragma clang loop vectorize(disable) interleave(disable)
  for (int64_t i = 0; i < rows.rows; ++i) {
    T x[kWidth];
#pragma unroll
    for (int j = 0; j < kWidth; ++j) {
      x[j] = rows(i, j);
#pragma unroll
      // Columns go from left to right, as each needs the finished ones before it: for width 2, x0
      // = r0 / u00, then x1 = (r1 - x0 u01) / u11.
      for (int k = 0; k < j; ++k) add_product(x[j], x[k], u[k][j]);
      rows(i, j) = x[j] = times(x[j], inverse[j]);
    }
  }
}

template <int kWidth, class T>
DOD_INLINED inline void multiply(const Matrix<const T>& x, const Matrix<const T>& y,
                                 bool conjugated, bool subtracts, const Matrix<T>& z) {
  const Conjugation<T> conjugate(conjugated);
  const Real<T> sign = subtracts ? -1 : 1;
  const Matrix<const T> a = x;
  for (int64_t j = 0; j < y.rows; ++j) {
    T row[kWidth], *const column = z.at(0, j);
    // The sign goes in here, so the inner loop adds in both cases.
    for (int k = 0; k < kWidth; ++k) row[k] = sign * conjugate(y(j, k));
#pragma clang loop vectorize(disable) interleave(disable)
    for (int64_t i = 0; i < a.rows; ++i) {
      // Without subtraction the old z isn't read. For x = (2, 3), y = (4, 5) and z = 30, the
      // result is 23, or 7 with it.
      T sum = subtracts ? column[i] : T{};
#pragma unroll
      for (int k = 0; k < kWidth; ++k) add_product(sum, a(i, k), row[k]);
      column[i] = sum;
    }
  }
}

// ---- The kernels for each instruction set

DOD_TARGET_AVX512
namespace avx512 {
constexpr int kBytes = 64;
#include "core/roz/narrow.inc"
}  // namespace avx512
DOD_TARGET_END

DOD_TARGET_AVX2
namespace avx2 {
constexpr int kBytes = 32;
#include "core/roz/narrow.inc"
}  // namespace avx2
DOD_TARGET_END

// What every x86-64 processor has.
namespace sse2 {
constexpr int kBytes = 16;
#include "core/roz/narrow.inc"
}  // namespace sse2

// Indices count from 0 and widths from 1, so width w is at w - 1.
template <template <int, class> class Set, class T, int... i>
constexpr NarrowKernels<T> list(std::integer_sequence<int, i...>) {
  return {.finish_rows = {{Set<i + 1, T>::template finish_rows<false>...},
                          {Set<i + 1, T>::template finish_rows<true>...}},
          .multiply = {Set<i + 1, T>::multiply...},
          .factor = {Set<i + 1, T>::factor...},
          .factor_symmetric = {Set<i + 1, T>::factor_symmetric...}};
}
template <template <int, class> class Set, class T>
constexpr NarrowKernels<T> kKernels = list<Set, T>(std::make_integer_sequence<int, kNarrow>());

}  // namespace
}  // namespace dod::roz

// The widest set is tested first, since its path would also pass the later test.
#define EXPORT(p, T)                                            \
  const dod::roz::NarrowKernels<T>* dod_roz_x##p##narrow() {    \
    using namespace dod::roz;                                   \
    const int path = dod::processor_profile().code_path;        \
    return path >= dod::kAvx512 ? &kKernels<avx512::Kernels, T> \
           : path >= dod::kAvx2 ? &kKernels<avx2::Kernels, T>   \
                                : &kKernels<sse2::Kernels, T>;  \
  }
DOD_FOR_EACH_TYPE(EXPORT)
