// The general matrix product: letters, scalars and shapes, the ways in which a team shares it,
// reproducibility, and callers that have threads of their own.
#include "tests/kit/gemm.hpp"

#include <dod/blas.h>
#include <dod/serv.h>
#include <gtest/gtest.h>
#include <omp.h>

#include <thread>

#include "core/service/profile.hpp"
#include "src/blas/gemm_depth.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/process.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;

// Tests the general matrix product in all precisions. Small and medium products are compared with
// a reference through error(), while very large ones are multiplied by a vector, which needs far
// less work. Kernel counters show how the work was divided, and two helpers of the library,
// square_grid and best_depth, are also asked directly. Tests change the global profile, thread
// count and stripe count, and the fixture sets or restores these around each of them. The last
// test runs in a process of its own because panels kept from earlier products would hide what it
// looks for.
struct Shape {
  int64_t m, n, k;
  friend std::ostream& operator<<(std::ostream& out, Shape s) {
    return out << s.m << " x " << s.n << " x " << s.k;
  }
};

// Selects by element type the ordinary entry point, the direct one and the name under which the
// block kernel is counted.
template <class T>
struct Routine {
  static constexpr auto* gemm = DOD_ROUTINE(T, dod_blas_, gemm);
  static constexpr auto* jit = DOD_ROUTINE(T, dod_blas_dod_, gemm_direct_jit);
  static constexpr const char* block = DOD_KERNEL_NAME(T, gemm);
};

// Multiplies into a copy of C, so the same data can be used for several runs and still be compared
// with its original C. Beta comes from the data, alpha from the caller.
template <class T>
Vector<T> run(const GemmData<T>& data, T alpha) {
  Vector<T> c = data.c;
  Routine<T>::gemm(&data.transa, &data.transb, &data.m, &data.n, &data.k, &alpha, data.a.data(),
                   &data.lda, data.b.data(), &data.ldb, &data.beta, c.data(), &data.ldc);
  return c;
}

// A complex sum has the rounding errors of two real ones; without fused operations they are larger
// still.
constexpr double kMostError = 3;

template <class T>
double error(char transa, char transb, Shape s, T alpha, T beta) {
  // Beta has to be known when the data is made, because run() and the comparison both take it from
  // there.
  const GemmData<T> data(transa, transb, s.m, s.n, s.k, beta);
  return data.error(alpha, run(data, alpha));
}

// For a C too large for a plain loop: how far C x is from alpha op(A) (op(B) x) + beta C0 x.
template <class T>
double error_seen_by_vector(Shape s, T alpha, T beta) {
  const GemmData<T> data('N', 'N', s.m, s.n, s.k, beta);
  const Vector<T> c = run(data, alpha), x = random_vector<T>(s.n, 4);
  // inner collects op(B) x and difference the remainder per row; both start at zero. For 2700 x
  // 300 x 300 this takes about 1.7 million multiplications of elements, where a plain loop would
  // take 243 million.
  std::vector<Wide<T>> inner(s.k), difference(s.m);
  for (int64_t j = 0; j < s.n; ++j) {
    for (int64_t l = 0; l < s.k; ++l) inner[l] += Wide<T>(data.b[l + j * data.ldb]) * Wide<T>(x[j]);
    for (int64_t i = 0; i < s.m; ++i) {
      const int64_t at = i + j * data.ldc;
      // The old C is taken off here, so after this loop difference holds (C - beta C0) x, which
      // should equal alpha A inner.
      difference[i] += (Wide<T>(c[at]) - Wide<T>(beta) * Wide<T>(data.c[at])) * Wide<T>(x[j]);
    }
  }
  for (int64_t l = 0; l < s.k; ++l) {
    for (int64_t i = 0; i < s.m; ++i) {
      difference[i] -= Wide<T>(alpha) * Wide<T>(data.a[i + l * data.lda]) * inner[l];
    }
  }
  double largest = 0;
  for (const Wide<T>& d : difference) largest = std::max(largest, double(std::abs(d)));
  // Each entry sums over n columns, and independent rounding errors grow about like the root of n.
  // For n = 2700 the largest difference is divided by about 52 times the tolerance for depth k.
  return largest / (std::sqrt(double(s.n)) * tolerance<T>(s.k));
}

template <class T>
class GemmTest : public testing::Test {
 protected:
  void SetUp() override {
    dod_serv_set_dynamic(0);
    dod_serv_set_num_threads(8);
  }
  // The stripe count is not part of the saved profile and needs its own reset;
  // FollowsStripeSetting would leave it at 20.
  void TearDown() override {
    dod::processor_profile() = profile;
    dod_serv_set_num_stripes(0);
  }
  const dod::ProcessorProfile profile = dod::processor_profile();
};
TYPED_TEST_SUITE(GemmTest, Precisions);

TYPED_TEST(GemmTest, AgreesWithPlainLoop) {
  using T = TypeParam;
  for (char transa : {'N', 'T', 'C'}) {
    for (char transb : {'N', 'T', 'C'}) {
      for (int64_t m : {1, 2, 17, 130}) {
        for (int64_t n : {1, 2, 17, 130}) {
          for (int64_t k : {1, 2, 17, 300}) {
            // The first call replaces C, the second also uses the old C with a negative factor.
            const double worst = std::max(error<T>(transa, transb, {m, n, k}, T(1), T(0)),
                                          error<T>(transa, transb, {m, n, k}, T(0.75), T(-0.5)));
            EXPECT_LT(worst, kMostError) << transa << transb << ' ' << Shape{m, n, k};
          }
        }
      }
    }
  }
}

TYPED_TEST(GemmTest, AgreesWithPlainLoopOnEveryInstructionSet) {
  using T = TypeParam;
  for (int32_t code_path : {dod::kBaseline, dod::kAvx2}) {
    // Takes the minimum with the saved profile, not the live one. The live one is already at
    // baseline after the first round and would keep the second there too.
    dod::processor_profile().code_path = std::min(code_path, this->profile.code_path);
    for (const Shape s :
         {Shape{7, 9, 11}, Shape{11, 9, 2300}, Shape{100, 90, 300}, Shape{310, 400, 270}}) {
      EXPECT_LT((error<T>('N', 'T', s, T(2), T(1))), kMostError) << code_path << ' ' << s;
      EXPECT_LT((error<T>('C', 'N', s, T(2), T(3))), kMostError) << code_path << ' ' << s;
    }
  }
}

// As many rows and columns as a register tile can have, and one more.
TYPED_TEST(GemmTest, AgreesWithPlainLoopForEveryTile) {
  using T = TypeParam;
  for (int32_t code_path : {dod::kBaseline, dod::kAvx2, dod::kAvx512}) {
    dod::processor_profile().code_path = std::min(code_path, this->profile.code_path);
    for (int64_t m = 1; m <= 49; ++m) {
      for (int64_t n = 1; n <= 9; ++n) {
        for (const char* trans : {"NN", "NT", "TN", "CC"}) {
          // Beta alternates with n: 1 for odd and 0 for even column counts.
          EXPECT_LT((error<T>(trans[0], trans[1], {m, n, 6}, T(2), T(n % 2))), kMostError)
              << code_path << trans << ' ' << Shape{m, n, 6};
        }
      }
    }
  }
}

TYPED_TEST(GemmTest, ReadsNothingThatMustNotCount) {
  using T = TypeParam;
  const T nan(std::numeric_limits<Real<T>>::quiet_NaN());
  for (const Shape s :
       {Shape{5, 6, 7}, Shape{1, 40, 40}, Shape{200, 300, 0}, Shape{400, 400, 400}}) {
    GemmData<T> data('N', 'N', s.m, s.n, s.k, T(2));
    std::fill(data.a.begin(), data.a.end(), nan);
    std::fill(data.b.begin(), data.b.end(), nan);
    Vector<T> doubled = data.c;
    for (int64_t j = 0; j < s.n; ++j) {
      // Only the first m rows change. Rows that ldc may leave below them keep their values, so the
      // comparison also notices writes outside C.
      for (int64_t i = 0; i < s.m; ++i) doubled[i + j * data.ldc] *= T(2);
    }
    // Exact equality is fair, since doubling a floating-point number does not round.
    EXPECT_EQ(run(data, T(0)), doubled) << s;
    const GemmData<T> cleared('N', 'N', s.m, s.n, s.k, T(0));
    EXPECT_EQ(cleared.error(T(0), run(cleared, T(0))), 0) << s;
  }
  GemmData<T> empty('N', 'N', 0, 5, 5, T(0));
  // With no rows there is nothing to write, so even beta = 0 must not clear the first element of
  // the buffer.
  EXPECT_TRUE(run(empty, T(1))[0] != T(0));
}

TYPED_TEST(GemmTest, KeepsInfinitePartsApart) {
  using T = TypeParam;
  if constexpr (is_complex<T>) {
    for (int64_t size : {5, 200}) {
      for (int64_t depth : {int64_t(0), size}) {
        GemmData<T> data('N', 'N', size, size, depth, T(0.5));
        // Beta is real, and its zero imaginary part must not be multiplied in. The full complex
        // formula would give INFINITY * 0 + 1 * 0.5 for the imaginary part, which is NaN instead
        // of 0.5.
        data.c[0] = {INFINITY, 1};
        const T result = run(data, T(1))[0];
        EXPECT_EQ(result.real(), INFINITY) << size << ' ' << depth;
        EXPECT_TRUE(std::isfinite(result.imag())) << size << ' ' << depth;
      }
    }
  }
}

// With one row and no padding, an operand looks the same transposed.
TYPED_TEST(GemmTest, TellsLettersOfSingleRowsApart) {
  using T = TypeParam;
  for (char transa : {'T', 'C'}) {
    GemmData<T> data(transa, 'N', 17, 34, 1, T(1));
    // With k = 1 both stored operands have a single row, so 1 is a valid leading dimension and the
    // elements lie side by side. The reference uses the same values.
    data.lda = data.ldb = 1;
    EXPECT_LT(data.error(T(2), run(data, T(2))), kMostError) << transa;
  }
}

// Few columns, few rows, a small and deep product, and large ones.
TYPED_TEST(GemmTest, SharesEveryShapeAmongAnyNumberOfThreads) {
  using T = TypeParam;
  for (int threads : {2, 6, 8}) {
    dod_serv_set_num_threads(threads);
    for (const Shape s : {Shape{3000, 5, 700}, Shape{5, 3000, 700}, Shape{100, 100, 9000},
                          Shape{2700, 300, 300}, Shape{333, 2700, 513}}) {
      // These results have up to 900000 elements and depths up to 9000, hence the check by vector.
      EXPECT_LT((error_seen_by_vector<T>(s, T(2), T(-1))), kMostError) << threads << ' ' << s;
    }
  }
}

TYPED_TEST(GemmTest, RunsOnSeveralThreads) {
  using T = TypeParam;
  for (const Shape s : {Shape{100, 100, 100}, Shape{60, 60, 20000}, Shape{1500, 1500, 600}}) {
    const GemmData<T> data('N', 'N', s.m, s.n, s.k, T(0));
    reset_kernel_calls();
    run(data, T(1));
    // Asks only for more than one thread, as the exact number depends on how the shape is cut.
    EXPECT_GT(kernel_calls(Routine<T>::block).threads, 1) << s;
  }
}

// A shallow product is cut into columns alone, any other into nearly square blocks.
TEST(Gemm, CutsShallowProductsIntoColumns) {
  struct Case {
    dod::Shape shape;
    int rows;
  };
  // The third case is as shallow as the first, yet 100 columns are too few to cut and it gets
  // eight rows. In the last, two rows and four columns would make blocks of 1000 x 1000.
  for (const auto& [s, rows] : {Case{{2000, 2000, 16}, 1},
                                {{4000, 4000, 64}, 1},
                                {{4000, 100, 16}, 8},
                                {{2000, 4000, 2000}, 2}}) {
    EXPECT_EQ(dod::square_grid(s, 8).rows, rows) << s.m << ' ' << s.n << ' ' << s.k;
  }
}

// Where threads share the inner dimension too, their partial results stay small.
TEST(Gemm, SharesDeepProductsWithLittleMemory) {
  const auto depth = [](int64_t size, int64_t k, int threads) {
    // The pointers are null because the choice must follow from the sizes alone; no element may be
    // read.
    const dod::Matrix<const double> a{nullptr, size, k, size}, b{nullptr, k, size, k};
    return dod::best_depth<double>({1, a, b, 0, {nullptr, size, size, size}}, threads, dod::kTile,
                                   96);
  };
  // A result of 60 x 60 doubles takes 28800 bytes, so eight partial ones cost little. One of 4000
  // x 4000 takes 128 million, and there the depth must stay whole.
  EXPECT_EQ(depth(60, 20000, 8), 8);
  EXPECT_GT(depth(512, 6200, 64), 1);
  EXPECT_LE(depth(512, 6200, 64), 8);
  EXPECT_EQ(depth(4000, 20000, 64), 1);
}

TYPED_TEST(GemmTest, KeepsSmallProductsOnOneThread) {
  const GemmData<TypeParam> data('N', 'N', 10, 10, 10, TypeParam(0));
  reset_kernel_calls();
  run(data, TypeParam(1));
  EXPECT_EQ(kernel_calls(Routine<TypeParam>::block).count, 1);
}

// The limits are the same number of bytes in all precisions.
TYPED_TEST(GemmTest, JitEntryThreadsLargeProductsOnly) {
  using T = TypeParam;
  // Scales the row count so that a column has 512 bytes in every precision: 128 floats or 32
  // double complex numbers. With that, 64 columns stay on one thread and 65 do not.
  const int64_t unit = 32 / sizeof(T);
  for (const auto& [s, sequential] :
       {std::pair{Shape{16 * unit, 64, 32}, true}, std::pair{Shape{16 * unit, 65, 32}, false},
        std::pair{Shape{8, 8, 4000}, false}}) {
    const GemmData<T> data('N', 'T', s.m, s.n, s.k, T(0));
    Vector<T> c = data.c;
    const T alpha(1);
    reset_kernel_calls();
    Routine<T>::jit(&data.transa, &data.transb, &data.m, &data.n, &data.k, &alpha, data.a.data(),
                    &data.lda, data.b.data(), &data.ldb, &data.beta, c.data(), &data.ldc);
    // Exactly one kernel call stands for the sequential way, and any other count for a divided
    // product.
    EXPECT_EQ(kernel_calls(Routine<T>::block).count == 1, sequential) << s;
    EXPECT_LT(data.error(alpha, c), kMostError) << s;
  }
}

TYPED_TEST(GemmTest, StrictResultsDoNotDependOnThreads) {
  using T = TypeParam;
  dod::processor_profile().mode |= dod::kStrict;
  for (const Shape s : {Shape{1, 500, 700}, Shape{64, 65, 66}, Shape{90, 100, 5000},
                        Shape{800, 700, 900}, Shape{2000, 30, 600}}) {
    for (const char transa : {'N', 'T'}) {
      // Neither 0.3 nor 0.7 is exact in binary, so scaling at a different point of the computation
      // is likely to show in the last bits.
      const GemmData<T> data(transa, 'T', s.m, s.n, s.k, T(0.3));
      dod_serv_set_num_threads(1);
      const Vector<T> alone = run(data, T(0.7));
      for (int threads : {3, 8}) {
        dod_serv_set_num_threads(threads);
        EXPECT_EQ(run(data, T(0.7)), alone) << threads << ' ' << transa << ' ' << s;
      }
    }
  }
}

TYPED_TEST(GemmTest, FollowsStripeSetting) {
  using T = TypeParam;
  for (int stripes : {1, 3, 8, 20}) {
    dod_serv_set_num_stripes(stripes);
    reset_kernel_calls();
    EXPECT_LT((error<T>('T', 'N', {300, 90, 40}, T(1), T(2))), kMostError) << stripes;
    // Three stripes leave room for two threads each, so six of the eight work. One and eight
    // stripes divide eight evenly, and asking for 20 still gives eight calls.
    EXPECT_EQ(kernel_calls(Routine<T>::block).count, stripes == 3 ? 6 : 8) << stripes;
  }
}

TYPED_TEST(GemmTest, ServesManyCallersAtOnce) {
  using T = TypeParam;
  std::vector<std::thread> callers;
  // One element per caller, so the threads write without a lock; the values are read only after
  // all have been joined.
  std::vector<double> worst(6);
  for (int caller = 0; caller < 6; ++caller) {
    callers.emplace_back([&worst, caller] {
      for (int turn = 0; turn < 3; ++turn) {
        // Each caller has its own row count, from 300 to 550, so products of different sizes
        // overlap in time.
        const Shape s{300 + 50 * caller, 350, 280};
        worst[caller] = std::max(worst[caller], error<T>('N', 'C', s, T(1), T(1)));
      }
    });
  }
  for (std::thread& caller : callers) caller.join();
  EXPECT_LT(*std::max_element(worst.begin(), worst.end()), kMostError);
}

TYPED_TEST(GemmTest, WorksInsideParallelRegion) {
  using T = TypeParam;
  // In the region each thread works on a private copy, and the reduction brings the largest error
  // back here.
  double worst = 0;
#pragma omp parallel for num_threads(4) reduction(max : worst)
  for (int i = 0; i < 4; ++i) worst = error<T>('T', 'T', {310, 320 + i, 330}, T(1), T(1));
  EXPECT_LT(worst, kMostError);
}

TYPED_TEST(GemmTest, SplitsNoDepthWithoutMemory) {
  using T = TypeParam;
  const GemmData<T> data('N', 'N', 100, 120, 9000, T(1));
  // Must come before the failing allocations, as this is the run that has its memory.
  const Vector<T> expected = run(data, T(1));
  const FailingAllocation none(1, true);
  // Compared within a tolerance, because dividing the depth changes the order in which terms are
  // added.
  EXPECT_LT(max_difference(run(data, T(1)), expected), 4 * tolerance<T>(9000));
  EXPECT_TRUE(none.failed());
}

// In a process that has no panels left from earlier products.
FRESH_CASE(product_without_panels) {
  const GemmData<double> data('N', 'N', 2900, 3000, 300, 1.0);
  std::vector<double> result;
  {
    // The inner block limits the failures to the first product; the second one, used for
    // comparison, can allocate again. Reversing the two would leave panels behind for the run that
    // should have none.
    const FailingAllocation none(1, true);
    result = run(data, 1.0);
    // The exit status tells the cases apart: 1 when no allocation was refused, 2 when the results
    // differ.
    if (!none.failed()) std::exit(1);
  }
  if (max_difference(result, run(data, 1.0)) > 4 * tolerance<double>(300)) std::exit(2);
}
TEST(Gemm, DoesWithoutPanels) { EXPECT_EQ(run_fresh("product_without_panels").status, 0); }

}  // namespace
