// Products of narrow elements, against sums in a wider type: integers must be equal, real numbers
// as near as single precision allows.
#include <gtest/gtest.h>
#include <omp.h>

#include <cfenv>

#include "tests/blas/narrow_products.hpp"
#include "tests/kit/memory.hpp"

namespace {

using namespace test;

// Tests the products that take their operands unpacked, in two fixtures for real and for whole
// numbers. RealProduct and WholeProduct hold the data, run the library and know the right answer;
// the tests choose shapes, factors, processors and thread counts. Real results are held to an
// error bound, or to exact equality where strict mode or a branch promises the same bits. Whole
// results must be equal to the reference, including rounding and saturation.
template <class Type>
class RealProductTest : public NarrowTest {};
using RealTypes = testing::Types<Bfloat16, Half, HalfResult>;
TYPED_TEST_SUITE(RealProductTest, RealTypes);

template <class Type>
class WholeProductTest : public NarrowTest {};
using WholeTypes = testing::Types<Shorts, Bytes>;
TYPED_TEST_SUITE(WholeProductTest, WholeTypes);

// Threads that add up sums of each other, and one whose panels are larger than what is kept for the
// next product.
struct MemoryCase {
  int threads;
  Shape shape;
};
constexpr MemoryCase kMemoryCases[] = {{8, {'N', 'T', 20, 17, 9000}},
                                       {1, {'T', 'N', 97, 9, 70000}}};

TYPED_TEST(RealProductTest, IsAsNearAsItsSums) {
  for (const Shape& s : kShapes) {
    for (const float beta : {0.0f, -0.5f}) {
      // Built outside the loops below, as the data depends on neither processor nor threads. run()
      // works on a copy of C, so one product can be run many times.
      const RealProduct<TypeParam> p(s, 0.75f, beta);
      for (const Processor& processor : kProcessors) {
        this->imitate(processor);
        for (const int threads : {1, 3, 8}) {
          dod_serv_set_num_threads(threads);
          EXPECT_LE(p.error(p.run()), 1)
              << describe(s) << ", " << processor.name << ", " << threads << " threads";
        }
      }
    }
  }
}

// Zero times infinity is an invalid operation, which some programs let trap.
TYPED_TEST(RealProductTest, DoesNotTouchCWithoutBeta) {
  for (const int threads : {1, 8}) {
    dod_serv_set_num_threads(threads);
    for (const Shape& s : kShapes) {
      // With beta zero the constructor fills C with infinity, so multiplying it by beta would
      // raise the flag tested below.
      const RealProduct<TypeParam> p(s, 0.75f, 0);
      // Cleared after the construction, so that only the product can set a flag. The flags belong
      // to the calling thread; with one thread they cover the whole product.
      std::feclearexcept(FE_ALL_EXCEPT);
      p.run();
      EXPECT_FALSE(std::fetestexcept(FE_INVALID)) << describe(s) << " on " << threads;
    }
  }
}

TYPED_TEST(RealProductTest, TakesNothingOfOperandsWithoutAlpha) {
  RealProduct<TypeParam> p({'N', 'N', 60, 50, 40}, 0, 2);
  // Alpha is zero, so a NaN in the result shows that A was used all the same. What should be left
  // is 2 times the old C.
  std::fill(p.a.x.begin(), p.a.x.end(), TypeParam::narrow(NAN));
  EXPECT_LE(p.error(p.run()), 1);
}

TYPED_TEST(RealProductTest, StrictResultsDoNotDependOnThreads) {
  // Adds the flag to the mode in force and leaves its other bits as they are.
  dod::processor_profile().mode |= dod::kStrict;
  for (const Shape& s : kShapes) {
    const RealProduct<TypeParam> p(s, 0.75f, 1);
    dod_serv_set_num_threads(1);
    // The result on one thread is the reference, and the others must match it bit for bit, not
    // just within the error bound.
    const auto alone = p.run();
    for (const int threads : {3, 8}) {
      dod_serv_set_num_threads(threads);
      EXPECT_EQ(p.run(), alone) << describe(s) << ", " << threads << " threads";
    }
  }
}

// A branch promises the same everywhere, whatever else a processor has.
TYPED_TEST(RealProductTest, BranchesDoWithoutSpecialInstructions) {
  const RealProduct<TypeParam> p({'N', 'T', 97, 31, 205}, 0.75f, 1);
  std::vector<typename TypeParam::Result> results[2];
  for (const bool special : {false, true}) {
    this->imitate({"AVX-512", dod::kAvx512, special});
    // Set after imitate, which runs TearDown and pretend, so that nothing these calls change can
    // undo it.
    dod::processor_profile().mode = dod::kBranchAvx512;
    results[special] = p.run();
  }
  EXPECT_EQ(results[0], results[1]);
}

TYPED_TEST(WholeProductTest, IsExact) {
  using A = typename TypeParam::A;
  constexpr A kLeast = std::numeric_limits<A>::min(), kMost = std::numeric_limits<A>::max();
  struct Case {
    bool extreme;
    char kind;
    A ao, bo;
    // In the third case Shorts reach (-65536) * (-65536) = 2^32 a term. Alpha turns that into
    // 8192, and 70000 such terms into 573440000, which an int32_t can hold.
    float alpha, beta;
  };
  // Sums of extreme numbers are scaled so that not all results saturate.
  const std::vector<Case> cases = {{false, 'F', 0, 0, 1, 0},
                                   {true, 'r', kLeast, kMost, 1, 1},
                                   {true, 'C', kLeast, kLeast, 0x1p-19f, -0.5f},
                                   {true, 'x', 0, 3, 0.001f, 0},
                                   {false, 'F', 1, -1, 0.3f, 1.5f}};
  auto shapes = kShapes;
  // Deep enough to overflow sums of 32 bits even for Bytes: with both offsets at -128 a term can
  // be (-256) * (-128) = 32768, and 65536 of these make 2^31.
  shapes.push_back({'N', 'N', 60, 9, 70000});
  shapes.push_back({'T', 'T', 3, 5, 70001});
  for (const Shape& s : shapes) {
    for (const Case& c : cases) {
      const WholeProduct<TypeParam> p(s, c.extreme, c.kind, c.ao, c.bo, c.alpha, c.beta);
      // Independent of processor and threads, so the slow reference is computed once per case.
      const auto expected = p.expected();
      for (const Processor& processor : kProcessors) {
        this->imitate(processor);
        for (const int threads : {1, 3, 8}) {
          dod_serv_set_num_threads(threads);
          // The loop variable is a reference into the vector, so the difference of addresses is
          // the number of the case.
          EXPECT_TRUE(p.run() == expected) << describe(s) << ", case " << &c - cases.data() << ", "
                                           << processor.name << ", " << threads << " threads";
        }
      }
    }
  }
}

TYPED_TEST(WholeProductTest, RoundsOnceHalfAwayFromZeroAndSaturates) {
  struct Case {
    typename TypeParam::A a;
    float alpha, beta;
    int32_t c, co, result;
  };
  // 2.5 becomes 3 and -2.5 becomes -3. In the fourth case 0.5 + 0.5 is 1, while rounding each part
  // first would give 2. The fifth passes INT32_MAX by one and is held there. The sixth falls below
  // INT32_MIN only until the offset is added, so clamping before that would give INT32_MIN + 2. An
  // alpha of NaN has to give INT32_MIN.
  for (const Case& t : {Case{5, 0.5f, 0, 0, 0, 3},
                        {-5, 0.5f, 0, 0, 0, -3},
                        {1, 0.4999999f, 0, 0, 0, 0},
                        {1, 0.5f, 0.5f, 1, 0, 1},
                        {1, 1, 1, INT32_MAX - 1, 1, INT32_MAX},
                        {-1, 1, 1, INT32_MIN, 2, INT32_MIN + 1},
                        {1, NAN, 0, 0, 0, INT32_MIN}}) {
    WholeProduct<TypeParam> p({'N', 'N', 1, 1, 1}, false, 'F', 0, 0, t.alpha, t.beta);
    // A 1 x 1 x 1 product uses just the first element of each array, and kind 'F' takes co[0].
    p.a.x[0] = t.a;
    p.b.x[0] = 1;
    p.before[0] = t.c;
    p.co[0] = t.co;
    EXPECT_EQ(p.run()[0], t.result)
        << int(t.a) << " * " << t.alpha << " + " << t.beta << " * " << t.c;
  }
}

TYPED_TEST(WholeProductTest, WorksInsideParallelRegionsAndWithoutMemory) {
  for (const auto& [threads, s] : kMemoryCases) {
    dod_serv_set_num_threads(threads);
    const WholeProduct<TypeParam> p(s, false, 'C', 7, -9, 0.01f, 1);
    const auto expected = p.expected();
#pragma omp parallel num_threads(3)
    // Three threads call the library at once on the same constant operands, each writing to its
    // own copy of C.
    EXPECT_TRUE(p.run() == expected);
    // Goes through the allocations one by one until a round passes in which none failed. The
    // result must be exact in all these rounds.
    for (int n = 1;; ++n) {
      const FailingAllocation failing(n, n % 2);
      EXPECT_TRUE(p.run() == expected) << "without allocation " << n;
      if (!failing.failed()) break;
    }
  }
}

TYPED_TEST(RealProductTest, WorksInsideParallelRegionsAndWithoutMemory) {
  for (const auto& [threads, s] : kMemoryCases) {
    dod_serv_set_num_threads(threads);
    const RealProduct<TypeParam> p(s, 0.75f, 1);
#pragma omp parallel num_threads(3)
    // The same check as for whole numbers, but within the error bound, because the order of the
    // sums may differ between runs.
    EXPECT_LE(p.error(p.run()), 1);
    for (int n = 1;; ++n) {
      // Lives for one round, so the next one starts with a fresh count.
      const FailingAllocation failing(n, n % 2);
      EXPECT_LE(p.error(p.run()), 1) << "without allocation " << n;
      if (!failing.failed()) break;
    }
  }
}

}  // namespace
