// Products of narrow elements whose operands were packed before, against sums in a wider type.
#include <gtest/gtest.h>
#include <omp.h>

#include "tests/blas/narrow_products.hpp"
#include "tests/kit/memory.hpp"

namespace {

using namespace test;

// Tests the way through a packed operand: ask for the size, pack A or B into a buffer, then
// compute with one or both buffers. Routines ties a type to these three functions, product builds
// the data, pack and compute hide the differing argument lists, and expect_right judges the result
// by an error bound or by equality. The tests vary processors and threads, carry buffers from one
// processor mode to another, reuse them for other products, make allocations fail and try unusual
// depths, identifiers and factors.
template <class Type>
struct Routines;
#define ROUTINES(name, Type)                                       \
  template <>                                                      \
  struct Routines<Type> {                                          \
    static constexpr auto* size = dod_blas_##name##_pack_get_size; \
    static constexpr auto* pack = dod_blas_##name##_pack;          \
    static constexpr auto* compute = dod_blas_##name##_compute;    \
  };
ROUTINES(gemm_bf16bf16f32, Bfloat16)
ROUTINES(gemm_f16f16f32, Half)
ROUTINES(hgemm, HalfResult)
ROUTINES(gemm_s16s16s32, Shorts)
ROUTINES(gemm_s8u8s32, Bytes)

template <class Type>
constexpr bool kWhole = std::is_same_v<Type, Shorts> || std::is_same_v<Type, Bytes>;

// A product for each type. Whole numbers are extreme ones with offsets.
template <class Type>
auto product(const Shape& s, float alpha, float beta) {
  // The extra factor keeps the sums of extremes in range. For Shorts the smallest numbers with
  // these offsets give (-32768 + 100) * (-32768 - 7), about 1.07e9 a term; with alpha 0.75 that
  // shrinks to about 196000, so that even 9000 terms stay below 2^31.
  if constexpr (kWhole<Type>) {
    return WholeProduct<Type>(s, true, 'C', 100, -7, alpha * 0x1p-12f, beta);
  } else {
    return RealProduct<Type>(s, alpha, beta);
  }
}

template <class Type>
void expect_right(const RealProduct<Type>& p, const std::vector<typename Type::Result>& c) {
  // error() measures in units of the allowed error, so 1 is the limit.
  EXPECT_LE(p.error(c), 1);
}
template <class Type>
void expect_right(const WholeProduct<Type>& p, const std::vector<int32_t>& c) {
  // Integer results have one right value, so there is no tolerance.
  EXPECT_TRUE(c == p.expected());
}

// A buffer of exactly the promised size. hgemm takes alpha here.
template <class Type, class Product>
std::vector<char> pack(char identifier, const Product& p, float alpha = 1) {
  const Shape& s = p.s;
  // No slack is added, so the library may write just as many bytes as it announced.
  std::vector<char> buffer(Routines<Type>::size(&identifier, &s.m, &s.n, &s.k));
  // Generic because A and B may have different element types, as with Bytes.
  const auto pack = [&](const auto& x) {
    if constexpr (std::is_same_v<Type, HalfResult>) {
      const dod_half factor = half_of(alpha);
      Routines<Type>::pack(&identifier, &x.letter, &s.m, &s.n, &s.k, &factor, x.x.data(), &x.ld,
                           buffer.data());
    } else {
      Routines<Type>::pack(&identifier, &x.letter, &s.m, &s.n, &s.k, x.x.data(), &x.ld,
                           buffer.data());
    }
  };
  // The same rule as the library is expected to follow: only 'A' and 'a' choose A, other letters
  // choose B.
  identifier == 'A' || identifier == 'a' ? pack(p.a) : pack(p.b);
  return buffer;
}

// The product with what was packed; an empty buffer stands for the matrix itself.
template <class Type, class Product>
auto compute(const Product& p, const std::vector<char>& a, const std::vector<char>& b) {
  // A packed operand is announced by the letter P, once in upper and once in lower case, in place
  // of its transposition, which was settled when it was packed.
  const char transa = a.empty() ? p.s.transa : 'P', transb = b.empty() ? p.s.transb : 'p';
  const void* const from_a = a.empty() ? static_cast<const void*>(p.a.x.data()) : a.data();
  const void* const from_b = b.empty() ? static_cast<const void*>(p.b.x.data()) : b.data();
  // The leading dimension of a packed operand has no meaning, and -1 shows that it is not used.
  // That of C has to agree with the m + 2 rows for which before was allocated.
  const int64_t lda = a.empty() ? p.a.ld : -1, ldb = b.empty() ? p.b.ld : -1, ldc = p.s.m + 2;
  auto c = p.before;
  if constexpr (kWhole<Type>) {
    Routines<Type>::compute(&transa, &transb, &p.kind, &p.s.m, &p.s.n, &p.s.k, &p.alpha, from_a,
                            &lda, &p.ao, from_b, &ldb, &p.bo, &p.beta, c.data(), &ldc, p.co.data());
  } else if constexpr (std::is_same_v<Type, HalfResult>) {
    // No alpha is passed for hgemm, as it is already inside a packed operand. At least one of the
    // two must therefore have been packed with it.
    const dod_half beta = half_of(p.beta);
    Routines<Type>::compute(&transa, &transb, &p.s.m, &p.s.n, &p.s.k, from_a, &lda, from_b, &ldb,
                            &beta, c.data(), &ldc);
  } else {
    Routines<Type>::compute(&transa, &transb, &p.s.m, &p.s.n, &p.s.k, &p.alpha, from_a, &lda,
                            from_b, &ldb, &p.beta, c.data(), &ldc);
  }
  return c;
}

template <class Type>
class PackedProductTest : public NarrowTest {};
using AllTypes = testing::Types<Bfloat16, Half, HalfResult, Shorts, Bytes>;
TYPED_TEST_SUITE(PackedProductTest, AllTypes);

TYPED_TEST(PackedProductTest, IsThatOfTheOperands) {
  for (const Shape& s : {Shape{'N', 'T', 5, 3, 0}, Shape{'n', 'C', 49, 9, 3},
                         Shape{'N', 'N', 1, 100, 37}, Shape{'T', 'T', 130, 1, 1031},
                         Shape{'T', 'N', 211, 150, 77}, Shape{'N', 'T', 20, 17, 9000}}) {
    const auto p = product<TypeParam>(s, 0.75f, -0.5f);
    for (const Processor& processor : kProcessors) {
      this->imitate(processor);
      for (const int threads : {1, 3, 8}) {
        SCOPED_TRACE(describe(s) + ", " + processor.name + ", " + std::to_string(threads) +
                     " threads");
        dod_serv_set_num_threads(threads);
        // Packed after the mode and the thread count are set, so that both steps run under the
        // same conditions.
        const auto a = pack<TypeParam>('A', p, 0.75f), b = pack<TypeParam>('b', p, 0.75f);
        expect_right(p, compute<TypeParam>(p, a, {}));
        expect_right(p, compute<TypeParam>(p, {}, b));
        // B is packed again with the default factor 1. For hgemm two operands holding 0.75 would
        // give 0.5625 times the product.
        expect_right(p, compute<TypeParam>(p, a, pack<TypeParam>('B', p)));
      }
    }
  }
}

// Packs under one processor and computes under another, for every pair of kProcessors, so a buffer
// has to remain readable after the mode has changed. In the last product A comes from the first
// mode and B from the second.
TYPED_TEST(PackedProductTest, BuffersOutliveTheirMode) {
  const auto p = product<TypeParam>({'T', 'N', 101, 19, 77}, 0.75f, -0.5f);
  for (const Processor& first : kProcessors) {
    this->imitate(first);
    const auto a = pack<TypeParam>('A', p, 0.75f), b = pack<TypeParam>('B', p, 0.75f);
    for (const Processor& second : kProcessors) {
      this->imitate(second);
      SCOPED_TRACE(std::string(first.name) + ", then " + second.name);
      expect_right(p, compute<TypeParam>(p, a, {}));
      expect_right(p, compute<TypeParam>(p, {}, b));
      expect_right(p, compute<TypeParam>(p, a, pack<TypeParam>('B', p)));
    }
  }
}

// Equal shapes of an operand have equal elements here.
TYPED_TEST(PackedProductTest, TakesOneOperandForSeveralProducts) {
  // A depends only on its letter and on m and k, since both product types fill it before B from a
  // fixed seed. Alpha has to be equal too, because hgemm keeps it in the buffer.
  const auto first = product<TypeParam>({'T', 'N', 150, 40, 700}, 1, 1);
  const auto a = pack<TypeParam>('A', first), b = pack<TypeParam>('B', first);
  for (const int64_t other : {1, 7, 300}) {
    // The buffer was made for 40 columns of the result and serves 1, 7 and 300 here.
    const auto wide = product<TypeParam>({'T', 'T', 150, other, 700}, 1, 0.5f);
    expect_right(wide, compute<TypeParam>(wide, a, {}));
  }
  expect_right(first, compute<TypeParam>(first, a, b));
}

TYPED_TEST(PackedProductTest, WorksInsideParallelRegionsAndWithoutMemory) {
  for (const Shape& s : {Shape{'N', 'T', 20, 17, 9000}, Shape{'T', 'N', 60, 2, 40000}}) {
    const auto p = product<TypeParam>(s, 1, 1);
#pragma omp parallel num_threads(3)
    // Run once by each of the three threads, which share p and have buffers of their own.
    expect_right(p, compute<TypeParam>(p, pack<TypeParam>('A', p), {}));
    // Lets a later allocation fail in each round and stops after the first round in which none
    // did, so it needs no count of the allocations.
    for (int n = 1;; ++n) {
      const FailingAllocation failing(n, n % 2);
      SCOPED_TRACE("without allocation " + std::to_string(n));
      const auto a = pack<TypeParam>('A', p), b = pack<TypeParam>('B', p);
      expect_right(p, compute<TypeParam>(p, a, {}));
      expect_right(p, compute<TypeParam>(p, {}, b));
      expect_right(p, compute<TypeParam>(p, a, b));
      if (!failing.failed()) break;
    }
  }
}

TYPED_TEST(PackedProductTest, TakesNegativeDepthForNone) {
  auto p = product<TypeParam>({'N', 'T', 30, 20, 0}, 1, 0.5f);
  // The data is built for depth 0, and only the library sees the -3.
  p.s.k = -3;
  const auto c = compute<TypeParam>(p, pack<TypeParam>('A', p), pack<TypeParam>('B', p));
  // Put back before the check, which sizes its tables by m * k: 30 * -3 would become an enormous
  // unsigned length.
  p.s.k = 0;
  expect_right(p, c);
}

TYPED_TEST(PackedProductTest, PacksBForAnyLetterButA) {
  const auto p = product<TypeParam>({'N', 'N', 30, 20, 10}, 1, 1);
  // The letter C is no operand of its own; both the helper and the library have to take it for B.
  expect_right(p, compute<TypeParam>(p, {}, pack<TypeParam>('C', p)));
}

TEST(PackedHalfTest, AlphaOfZeroKeepsWhatWasPackedOutOfC) {
  RealProduct<HalfResult> p({'N', 'N', 30, 20, 10}, 0, 2);
  // A NaN taken into the product would reach C. With alpha zero the result has to be 2 times the
  // old C, which is what error() expects as it leaves out the sum.
  std::fill(p.a.x.begin(), p.a.x.end(), half_of(NAN));
  expect_right(p, compute<HalfResult>(p, pack<HalfResult>('A', p, 0), {}));
}

}  // namespace
