// The product with a packed triangle gives what the unpacked one gives, also without memory to
// unpack it.
#include <dod/blas.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include "tests/kit/gemm.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;

// Compares ptrmm with plain_gemm on the same triangle spread out into a full square. The first
// test goes through all sides, triangles, transpositions and diagonals, each with and without
// memory for the routine. The others look at how often it allocates, how many threads take part,
// and what alpha 0 does to NaN operands.
template <class T>
struct Packed {
  static constexpr auto* run = DOD_REAL_ROUTINE(T, dod_blas_, ptrmm);
};

template <class T>
class PackedTest : public testing::Test {};
TYPED_TEST_SUITE(PackedTest, RealPrecisions);

TYPED_TEST(PackedTest, EqualsPlainProduct) {
  using T = TypeParam;
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(4);
  const T alpha = T(-1.5);
  for (auto [order, vectors] : {std::pair<int64_t, int64_t>{20, 28}, {100, 120}}) {
    for (int letters = 0; letters < 16; ++letters) {
      // Each bit is one option, so 16 values cover all combinations: 5 is left, lower, plain and
      // not unit.
      const bool left = letters & 1, upper = letters & 2, plain = letters & 4, unit = letters & 8;
      const int64_t m = left ? order : vectors, n = left ? vectors : order, ldb = m + 1;
      const auto ap = random_vector<T>(order * (order + 1) / 2);
      Vector<T> full(order * order);
      auto next = ap.begin();
      for (int64_t j = 0; j < order; ++j) {
        // Packed columns follow each other without gaps, so next advances for every element of the
        // triangle, also for a unit diagonal whose stored value is ignored.
        for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : order); ++i, ++next) {
          full[i + j * order] = unit && i == j ? T(1) : *next;
        }
      }
      const auto b = random_vector<T>(ldb * n, 2);
      auto expected = b;
      if (left) {
        plain_gemm<T>(plain ? 'N' : 'T', 'N', m, n, m, alpha, full, m, b, ldb, T{}, expected, ldb);
      } else {
        plain_gemm<T>('N', plain ? 'N' : 'T', m, n, n, alpha, b, ldb, full, n, T{}, expected, ldb);
      }
      for (bool without_memory : {false, true}) {
        auto x = b;
        {
          const FailingAllocation failing(without_memory ? 1 : 0, without_memory);
          Packed<T>::run(left ? "L" : "R", upper ? "U" : "L", plain ? "N" : "T", unit ? "U" : "N",
                         &m, &n, &alpha, ap.data(), x.data(), &ldb);
          // Also proves that the routine does ask for memory, so that the run without it tests
          // something.
          EXPECT_EQ(failing.failed(), without_memory);
        }
        EXPECT_LE(max_difference(x, expected), 2 * tolerance<T>(order)) << letters << ' ' << order;
      }
    }
  }
}

TYPED_TEST(PackedTest, UnpacksOnceForAllThreads) {
  using T = TypeParam;
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(8);
  const int64_t order = 100, vectors = 1600;
  const T alpha(1);
  const Vector<T> ap(order * (order + 1) / 2);
  Vector<T> b(order * vectors, T(1));
  reset_kernel_calls();
  // Would fail a second allocation. That none is asked for shows that the threads share one
  // unpacked triangle.
  const FailingAllocation second(2);
  Packed<T>::run("L", "U", "N", "N", &order, &vectors, &alpha, ap.data(), b.data(), &order);
  EXPECT_FALSE(second.failed());
  EXPECT_EQ(kernel_calls(std::is_same_v<T, float> ? "strmm" : "dtrmm").threads, 8);
}

TYPED_TEST(PackedTest, ClearsBForZeroAlpha) {
  using T = TypeParam;
  const int64_t n = 10;
  const T alpha(0);
  // Neither the triangle nor the old B may enter the result: NaN times 0 is NaN, so B must be set
  // to zero and not scaled.
  const Vector<T> ap(n * (n + 1) / 2, T(NAN));
  for (bool without_memory : {false, true}) {
    Vector<T> b(n * n, T(NAN));
    const FailingAllocation failing(without_memory ? 1 : 0, without_memory);
    Packed<T>::run("L", "U", "N", "N", &n, &n, &alpha, ap.data(), b.data(), &n);
    EXPECT_EQ(b, Vector<T>(n * n));
  }
}

}  // namespace
