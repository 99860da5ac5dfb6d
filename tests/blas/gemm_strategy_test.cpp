// The matrix product on core libraries without kernel records, for every processor class.
#include <dod/blas.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include "src/blas/gemm_strategy_plan.hpp"
#include "tests/blas/packed_calls.hpp"
#include "tests/kit/gemm.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;
using namespace dod::strategy;
using dod::processor_profile;
using dod::ProcessorProfile;
using dod::Shape;

// Runs the matrix product while the shared processor profile is rewritten to resemble one
// processor class after another. Results are compared with the reference of the random data, and
// kernel counters show how many threads took part. A second fixture withholds memory or threads
// from products that share packed panels and expects them to finish all the same. The last test
// multiplies nothing: it asks the planner for a thread grid and a way of sharing panels and
// compares both with a table.
template <class T>
struct Routines {
  static constexpr auto* gemm = DOD_ROUTINE(T, dod_blas_, gemm);
  static constexpr const char* plain = DOD_KERNEL_NAME(T, gemm);
  static constexpr const char* packed = DOD_KERNEL_NAME(T, packed);
};

// Makes the library believe in a processor of that class, as far as this one can run its kernels.
void pretend(Processor processor) {
  // Static, so the real machine's level is read once, on the first call. Read anew each time, it
  // could be a level lowered by an earlier call, and the minimum below could never rise again.
  static const int32_t machine = processor_profile().code_path;
  // Indexed by the Processor value, so the entries must stay in the order of its enumerators.
  constexpr int32_t kCodePaths[] = {0, 2, 2, dod::kSse4, 2, dod::kAvx, 0, dod::kAvx2, 0};
  ProcessorProfile& profile = processor_profile();
  // Capped at the machine's own level, because the kernels are really executed.
  profile.code_path = std::min(kCodePaths[processor], machine);
  profile.corvane = processor != kBarcelona && processor != kBulldozer;
  profile.barcelona = processor == kBarcelona;
  profile.zen = processor == kBulldozer;
  profile.quad_haswell = processor == kSsse3Quad || processor == kSsse3QuadSmallCache;
  // Both quad classes set the same flag above. The cache size sets them apart: 6 << 20 is 6291456
  // bytes, against 1048576.
  profile.cache_size[2] = processor == kSsse3Quad ? 6 << 20 : 1 << 20;
}

template <class T>
class GemmStrategyTest : public testing::Test {
 protected:
  void SetUp() override {
    dod_serv_set_dynamic(0);
    dod_serv_set_num_threads(8);
  }
  // Undoes what pretend() and the tests wrote into the global profile.
  void TearDown() override { processor_profile() = profile; }

  // Runs the routine on random data; gives its error.
  static double error(char transa, char transb, Shape s, T alpha = 1, T beta = 0) {
    const GemmData<T> data(transa, transb, s.m, s.n, s.k, beta);
    Vector<T> c = data.c;
    Routines<T>::gemm(&transa, &transb, &s.m, &s.n, &s.k, &alpha, data.a.data(), &data.lda,
                      data.b.data(), &data.ldb, &beta, c.data(), &data.ldc);
    return data.error(alpha, c);
  }

  const ProcessorProfile profile = processor_profile();
};
TYPED_TEST_SUITE(GemmStrategyTest, Precisions);

TYPED_TEST(GemmStrategyTest, EqualsPlainProductOnEveryProcessor) {
  using T = TypeParam;
  for (int32_t kernel_interface : {0, 1}) {
    // Counts through the enumerators, which works only while they are consecutive from kOther to
    // kBulldozer.
    for (int processor = kOther; processor <= kBulldozer; ++processor) {
      pretend(Processor(processor));
      // Separate from pretend(), which leaves this field alone.
      processor_profile().kernel_api = kernel_interface;
      for (const Shape& s : {Shape{10, 12, 14}, {300, 130, 60}, {1003, 130, 40}, {60, 500, 70}}) {
        reset_kernel_calls();
        EXPECT_LE(this->error('N', 'C', s, T(0.5), T(2)), 10)
            << "interface " << kernel_interface << " processor " << processor << " " << s.m;
        // The strategy may use either the plain or the packed kernel, so the larger of the two
        // thread counts is the one that matters.
        const int threads = std::max(kernel_calls(Routines<T>::plain).threads,
                                     kernel_calls(Routines<T>::packed).threads);
        EXPECT_EQ(threads, s.m == 10 ? 1 : 8) << kernel_interface << " " << processor << " " << s.m;
      }
      // With no inner dimension, and below with a zero alpha, nothing is left to do but scale C by
      // 3.
      EXPECT_LE(this->error('T', 'N', {1003, 130, 0}, T(1), T(3)), 10);
      EXPECT_LE(this->error('T', 'N', {200, 210, 90}, T(0), T(3)), 10);
    }
  }
}

// Threads that share panels need memory and a full team; else they multiply unpacked.
template <class T>
class GemmStrategyPackedTest : public GemmStrategyTest<T> {};
using PackedTypes = testing::Types<double, dod_complex_float, dod_complex_double>;
TYPED_TEST_SUITE(GemmStrategyPackedTest, PackedTypes);

TYPED_TEST(GemmStrategyPackedTest, FallsBackToUnpackedOperands) {
  using T = TypeParam;
  // Double and the complex types get different processors and shapes, since the sharing of panels
  // being tested depends on both.
  constexpr bool kSharesA = std::is_same_v<T, double>;
  pretend(kSharesA ? kAvxOnly : kSse42);
  processor_profile().kernel_api = 1;
  const Shape s = kSharesA ? Shape{1003, 130, 300} : Shape{250, 240, 600};
  reset_kernel_calls();
  EXPECT_LE(this->error('C', 'N', s), 10);
  // Confirms that this setup really takes the packed way; the fallback below would prove nothing
  // otherwise.
  EXPECT_EQ(kernel_calls(Routines<T>::packed).threads, 8);
  // Hits a different allocation on each round, so giving up after a first success is covered too.
  for (int nth : {1, 2}) {
    reset_kernel_calls();
    const FailingAllocation failing(nth);
    EXPECT_LE(this->error('C', 'N', s), 10);
    // Makes sure the product did ask for the memory it was refused.
    EXPECT_TRUE(failing.failed());
    EXPECT_EQ(kernel_calls(Routines<T>::plain).threads, 8);
  }
  // Inside another region OpenMP grants one thread instead of the eight planned.
  double errors[2];
#pragma omp parallel for num_threads(2)
  // Each iteration writes its own element, and the check waits until the region has ended.
  for (int i = 0; i < 2; ++i) errors[i] = this->error('N', 'N', s);
  EXPECT_LE(std::max(errors[0], errors[1]), 10);
}

// One row of the table: the precision as a BLAS letter, the inputs of the planner and the plan it
// should give. Rows that name no panel sharing expect the default of Plan.
struct PlanCase {
  const char* type;
  int kernel_interface;
  Processor processor;
  int threads;
  Shape shape;
  Plan expected;
};

TEST(GemmStrategyPlanTest, FollowsProcessorAndShape) {
  for (const PlanCase& c : {
           // A grid need not use every thread: in the rows below 7 become 2 by 3 for single
           // precision, 25 become 24 by 1, and 13 become 12 by 1.
           PlanCase{"d", 1, kSsse3Quad, 7, {900, 800, 100}, {{7, 1}}},
           {"s", 1, kSsse3Quad, 7, {900, 800, 100}, {{2, 3}}},
           {"d", 1, kSsse3QuadSmallCache, 25, {10000, 10000, 1000}, {{24, 1}, Panels::kSharedA}},
           {"d", 1, kSsse3QuadSmallCache, 24, {4000, 4000, 1000}, {{2, 12}}},
           {"d", 1, kSsse3, 8, {8000, 3000, 512}, {{8, 1}, Panels::kSharedB}},
           {"d", 1, kAvxOnly, 8, {2000, 2000, 500}, {{2, 4}, Panels::kSharedA}},
           {"d", 1, kSse42, 8, {2000, 2000, 500}, {{4, 2}, Panels::kSharedA}},
           {"c", 1, kSse42, 13, {1000, 100, 100}, {{12, 1}}},
           {"z", 1, kSse42, 8, {500, 500, 500}, {{2, 4}, Panels::kSharedB}},
           {"s", 1, kAvx2Fma, 12, {4000, 1000, 300}, {{6, 2}}},
           {"s", 1, kAvx2Fma, 7, {4000, 1000, 300}, {{7, 1}}},
           {"d", 0, kBulldozer, 12, {1000, 900, 300}, {{4, 3}}},
           {"d", 0, kAvx2Fma, 12, {1000, 900, 300}, {{12, 1}}},
       }) {
    // The four instances have one function type, so the letter can select among them at run time.
    // Any letter other than s, d or c means z.
    const auto make = *c.type == 's'   ? make_plan<float>
                      : *c.type == 'd' ? make_plan<double>
                      : *c.type == 'c' ? make_plan<dod_complex_float>
                                       : make_plan<dod_complex_double>;
    const Plan plan = make(c.kernel_interface, c.processor, c.shape, c.threads);
    // Compared as one tuple, so a mismatch reports rows, columns and panel sharing together.
    EXPECT_EQ(std::tuple(plan.grid.rows, plan.grid.columns, plan.panels),
              std::tuple(c.expected.grid.rows, c.expected.grid.columns, c.expected.panels))
        << c.type << c.kernel_interface << " processor " << c.processor << " threads " << c.threads;
  }
}

}  // namespace
