// Matrix products of elements that are narrower than what their sums need: the element types, the
// product as one value, and the same as plain loops.
#pragma once

#include <bit>
#include <cmath>
#include <type_traits>

#include "core/blas/gemm.hpp"

namespace dod {

// ---- Elements

struct Bfloat16 {
  uint16_t bits;
  operator float() const { return std::bit_cast<float>(uint32_t(bits) << 16); }
};
using Half = _Float16;

// What A, B and C hold. Sums of whole numbers are exact.
template <class OfA, class OfB, class OfC>
struct Elements {
  using A = OfA;
  using B = OfB;
  using C = OfC;
  static constexpr bool kWhole = std::is_integral_v<C>;
  using Sum = std::conditional_t<kWhole, int64_t, float>;
};

using Bfloat16Elements = Elements<Bfloat16, Bfloat16, float>;
using HalfElements = Elements<Half, Half, float>;
using HalfResult = Elements<Half, Half, Half>;
using ShortElements = Elements<int16_t, int16_t, int32_t>;
using ByteElements = Elements<int8_t, uint8_t, int32_t>;

// With the name that each product has in the interface.
#define DOD_FOR_EACH_LOW_PRECISION(M)                            \
  M(gemm_bf16bf16f32, dod::Bfloat16Elements)                     \
  M(gemm_f16f16f32, dod::HalfElements) M(hgemm, dod::HalfResult) \
      M(gemm_s16s16s32, dod::ShortElements) M(gemm_s8u8s32, dod::ByteElements)

// ---- Products

// What is added to every element of A and of B, and to those of C: element (i, j) gets
// c[i * down + j * right], or nothing.
struct Offsets {
  int32_t a = 0, b = 0;
  const int32_t* c = nullptr;
  int64_t down = 0, right = 0;

  // kind says whether C has one number for all elements, one for each column or one for each row.
  Offsets(char kind, int32_t a, int32_t b, const int32_t* c)
      : a(a),
        b(b),
        c(is_letter(kind, 'F') || is_letter(kind, 'R') || is_letter(kind, 'C') ? c : nullptr),
        down(is_letter(kind, 'C')),
        right(is_letter(kind, 'R')) {}
  Offsets() = default;

  int32_t of_c(int64_t i, int64_t j) const { return c ? c[i * down + j * right] : 0; }
  Offsets from(int64_t i, int64_t j) const {
    Offsets rest = *this;
    if (c) rest.c += i * down + j * right;
    return rest;
  }
};

// C = alpha (A + ao) (B + bo) + beta C + co.
template <class E>
struct NarrowProduct : Product<typename E::C, typename E::A, typename E::B, float> {
  using Whole = Product<typename E::C, typename E::A, typename E::B, float>;
  Offsets offsets = {};

  NarrowProduct block(Range rows, Range columns) const {
    return {Whole::block(rows, columns), offsets.from(rows.start, columns.start)};
  }
  NarrowProduct inner(Range part) const { return {Whole::inner(part), offsets}; }
};

// ---- Results

// Half away from zero, and saturated; what is no number becomes the least one.
inline int32_t rounded(double x) {
  constexpr double kLeast = INT32_MIN, kLargest = INT32_MAX;
  constexpr double kNearlyHalf = 0x1.fffffffffffffp-2;  // a half would round its predecessor up
  x += std::copysign(kNearlyHalf, x);
  x = x > kLeast ? x : kLeast;
  return int32_t(x < kLargest ? x : kLargest);
}

// alpha sum + beta c + co, rounded once. Without a beta C may hold anything.
inline int32_t finished(int64_t sum, float alpha, float beta, int32_t c, int32_t offset) {
  double x = double(alpha) * double(sum);
  const double before = double(beta) * c;
  x += before;
  return rounded(x + offset);
}
template <class C>
C finished(float sum, float alpha, float beta, C c, int32_t) {
  return C(beta == 0 ? alpha * sum : alpha * sum + beta * float(c));
}

// The whole product on the calling thread, without any memory.
template <class E>
void multiply_plainly(const NarrowProduct<E>& p) {
  using Sum = typename E::Sum;
  const int64_t depth =
      p.alpha == 0 ? 0 : p.depth();  // nothing of A and B may reach C, not even NaN
  for (int64_t j = 0; j < p.c.columns; ++j) {
    for (int64_t i = 0; i < p.c.rows; ++i) {
      Sum sum{};
      for (int64_t l = 0; l < depth; ++l) {
        sum += (Sum(*p.a.at(i, l)) + Sum(p.offsets.a)) * (Sum(*p.b.at(l, j)) + Sum(p.offsets.b));
      }
      p.c(i, j) = finished(sum, p.alpha, p.beta, p.c(i, j), p.offsets.of_c(i, j));
    }
  }
}

}  // namespace dod
