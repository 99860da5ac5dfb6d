// Matrix products of elements that are narrower than what their sums need: the element types, the
// packed operands, the product as one value, and the kernels.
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
  using Word = std::conditional_t<kWhole, int32_t, float>;  // of packed operands
};

using Bfloat16Elements = Elements<Bfloat16, Bfloat16, float>;
using HalfElements = Elements<Half, Half, float>;
using HalfResult = Elements<Half, Half, Half>;
using ShortElements = Elements<int16_t, int16_t, int32_t>;
using ByteElements = Elements<int8_t, uint8_t, int32_t>;

// With the name that each product has in the interface.
#define DOD_FOR_EACH_LOW_PRECISION(M)        \
  M(gemm_bf16bf16f32, dod::Bfloat16Elements) \
  M(gemm_f16f16f32, dod::HalfElements)       \
  M(hgemm, dod::HalfResult) M(gemm_s16s16s32, dod::ShortElements) M(gemm_s8u8s32, dod::ByteElements)

// ---- Packed operands

// An operand as the kernels read it. Each word holds one or more elements that follow each other
// along the inner dimension; the words lie in panels like the elements that GemmKernel packs. With
// whole numbers each panel ends with three words for each of its rows (columns, if it is B): their
// sums, and the panel's largest magnitude.
template <class E>
struct NarrowPanels {
  using Word = typename E::Word;
  static constexpr int64_t kSummary = E::kWhole ? 3 : 0;

  Word* words = nullptr;  // null where the operand is not packed
  int64_t width = 0;      // of a panel
  int64_t ld = 0;         // words for each row or column, with those of the summary
  Range inner = {0, 0};   // what of the inner dimension is meant, in words
  int64_t elements = 0;   // in a word, where a caller keeps the panels

  static int64_t ld_for(int64_t words) { return words + kSummary; }

  // From a row or column on, at which a panel starts.
  NarrowPanels from(int64_t i) const {
    return {words ? words + i * ld : nullptr, width, ld, inner, elements};
  }
  NarrowPanels part(Range of_inner) const {
    return {words, width, ld, {inner.start + of_inner.start, of_inner.length}, elements};
  }

  Word* panel(int64_t i) const { return words + i / width * width * ld; }
  int64_t* sums(int64_t i) const {
    return reinterpret_cast<int64_t*>(panel(i) + (ld - kSummary) * width);
  }
  Word& largest(int64_t i) const { return panel(i)[(ld - 1) * width]; }
  // The sum over a row of A or a column of B. Of the parts of the inner dimension only the first
  // one has it, so that the sums of all parts together are right.
  int64_t sum(int64_t i) const { return inner.start == 0 ? sums(i)[i % width] : 0; }
};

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
  // Where an operand was packed before, its elements are not read.
  NarrowPanels<E> packed_a = {}, packed_b = {};

  // Packed operands are cut between panels, and between words.
  NarrowProduct block(Range rows, Range columns) const {
    return {Whole::block(rows, columns), offsets.from(rows.start, columns.start),
            packed_a.from(rows.start), packed_b.from(columns.start)};
  }
  NarrowProduct inner(Range part, int64_t elements) const {
    const Range words{part.start / elements, pieces(part.length, elements)};
    return {Whole::inner(part), offsets, packed_a.part(words), packed_b.part(words)};
  }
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

// alpha sum + beta c + co, rounded once.
inline int32_t finished(int64_t sum, float alpha, float beta, int32_t c, double offset) {
  double x = double(alpha) * double(sum);
  const double before = double(beta) * c;
  x += before;
  return rounded(x + offset);
}
template <class C>
C finished(float sum, float alpha, float beta, C c, double) {
  return C(alpha * sum + beta * float(c));
}

// Writes an element of C. Without a beta real ones can hold anything and are not read: even to
// multiply them with zero is an invalid operation where they are infinite.
template <class E>
void write(const NarrowProduct<E>& p, int64_t i, int64_t j, typename E::Sum sum) {
  using C = typename E::C;
  const C before = E::kWhole || p.beta != 0 ? p.c(i, j) : C{};
  p.c(i, j) = finished(sum, p.alpha, p.beta, before, p.offsets.of_c(i, j));
}

// ---- Kernels

// What the core library offers for a family of elements on this processor.
template <class E>
struct NarrowKernel {
  Tile tile;
  int64_t elements;  // in a word

  // Fill panels, whose inner dimension is that of the operand, with their summaries.
  void (*pack_a)(const Operand<typename E::A>&, const NarrowPanels<E>&);
  void (*pack_b)(const Operand<typename E::B>&, const NarrowPanels<E>&);

  // The product on the calling thread. If sums has an address, only (A + ao) (B + bo) is formed,
  // and stored there.
  void (*multiply)(const NarrowProduct<E>&, const Matrix<typename E::Sum>& sums);
  // The same for a C of one column or one row, where no operand is packed. They add up in different
  // orders, so that a whole product takes one of them, also for blocks of one element.
  void (*multiply_column)(const NarrowProduct<E>&, const Matrix<typename E::Sum>& sums);
  void (*multiply_row)(const NarrowProduct<E>&, const Matrix<typename E::Sum>& sums);
  // The same, slowly, for operands that the kernels of any mode have packed.
  void (*multiply_any)(const NarrowProduct<E>&, const Matrix<typename E::Sum>& sums);
};

}  // namespace dod

#define DOD_DECLARE(name, E) \
  DOD_EXPORT void dod_blas_##name##_initialize_kernel_info(dod::NarrowKernel<E>* info);
DOD_BEGIN_C
DOD_FOR_EACH_LOW_PRECISION(DOD_DECLARE)
DOD_END_C
#undef DOD_DECLARE

namespace dod {

template <class E>
NarrowKernel<E> narrow_kernel();

#define DOD_KERNEL(name, E)                            \
  template <>                                          \
  inline NarrowKernel<E> narrow_kernel<E>() {          \
    NarrowKernel<E> kernel;                            \
    dod_blas_##name##_initialize_kernel_info(&kernel); \
    return kernel;                                     \
  }
DOD_FOR_EACH_LOW_PRECISION(DOD_KERNEL)
#undef DOD_KERNEL

}  // namespace dod
