// What the core library adds to its LAPACK kernels, and the guard of parallel bodies.
#include <dod/core/lapack.h>
#include <dod/lapack.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include <array>

#include "tests/kit/data.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;

// The same two routines with 64-bit and with 32-bit integers, the latter under the lp64 prefix.
// All arguments go by address, so the width of each variable must match the routine that gets it.
template <class T>
struct Routines {
  static constexpr auto* factor = DOD_ROUTINE(T, dod_lapack_x, getrf);
  static constexpr auto* factor_narrow = DOD_ROUTINE(T, dod_lapack_lp64_, getrf);
  static constexpr auto* interchange = DOD_ROUTINE(T, dod_lapack_x, laswp);
  static constexpr auto* interchange_narrow = DOD_ROUTINE(T, dod_lapack_lp64_, laswp);
};

template <class T>
class NarrowIntegersTest : public testing::Test {};
TYPED_TEST_SUITE(NarrowIntegersTest, Precisions);

TYPED_TEST(NarrowIntegersTest, GiveWhatWideOnesGive) {
  using T = TypeParam;
  const int64_t m = 40, n = 30, lda = 41;
  const int32_t m4 = m, n4 = n, lda4 = lda;
  auto a = random_vector<T>(lda * n), b = a;
  std::vector<int64_t> pivots(n);
  std::vector<int32_t> pivots4(n);
  int64_t info = -1;
  int32_t info4 = -1;
  Routines<T>::factor(&m, &n, a.data(), &lda, pivots.data(), &info);
  Routines<T>::factor_narrow(&m4, &n4, b.data(), &lda4, pivots4.data(), &info4);
  EXPECT_EQ(a, b);
  EXPECT_EQ(info4, info);
  // The narrow pivots are widened before they are compared, since vectors of different element
  // types have no equality.
  EXPECT_EQ(std::vector<int64_t>(pivots4.begin(), pivots4.end()), pivots);

  const int64_t k1 = 2, k2 = 11;
  const int32_t k14 = k1, k24 = k2;
  // The increment steps through the pivots, and a negative one applies them in reverse. The
  // farthest one read is number 2 + 9 * 2 = 20, within the 30 there are. Each round works on what
  // the last one left in a and b.
  for (int64_t incx : {1, 2, 0, -1, -2}) {
    const int32_t incx4 = incx;
    Routines<T>::interchange(&n, a.data(), &lda, &k1, &k2, pivots.data(), &incx);
    Routines<T>::interchange_narrow(&n4, b.data(), &lda4, &k14, &k24, pivots4.data(), &incx4);
    EXPECT_EQ(a, b) << "increment " << incx;
  }
}

TEST(ParallelBodyTest, KeepsThreadedRoutinesOnTheirThread) {
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(6);
  dod_serv_set_num_threads_local(3);
  dod_lapack_omp_parallel_enter();
  EXPECT_EQ(dod_serv_get_max_threads(), 1);
  // The guard nests: the inner exit must leave the limit at 1, and only the outer one brings back
  // the thread's own setting of 3. Setting that to 0 later uncovers the global 6.
  dod_lapack_omp_parallel_enter();
  dod_lapack_omp_parallel_exit();
  EXPECT_EQ(dod_serv_get_max_threads(), 1);
  dod_lapack_omp_parallel_exit();
  EXPECT_EQ(dod_serv_get_max_threads(), 3);
  dod_serv_set_num_threads_local(0);
  EXPECT_EQ(dod_serv_get_max_threads(), 6);
}

TEST(TuningTest, NamesAndNumbersGiveTheSameBlocks) {
  const int64_t m = 3000, n = 2000, none = -1, block = 1, least = 2, most_threads = 7;
  // The number is taken by reference because the routine wants its address.
  const auto by_name = [&](const int64_t& ispec) {
    return dod_lapack_ilaenv(&ispec, "DGETRF", " ", &m, &n, &none, &none);
  };
  EXPECT_EQ(dod_lapack_ilaenv_dt(1, 3, 4, m, n), by_name(block));
  EXPECT_EQ(dod_lapack_ilaenv_dt(1, 3, 5, m, n), by_name(least));
  EXPECT_GT(dod_lapack_ilaenv_dt(1, 99, 4, m, n), 0);  // a routine that has no line
  EXPECT_GT(by_name(block), 1);
  EXPECT_GE(by_name(most_threads), 1000);
}

TEST(TuningTest, GroupsDivideEveryTeam) {
  // In the rows with sizes the answer is their greatest common divisor, such as 4 for 32, 4, 4, 8
  // and 8. When all are zero it is 32.
  for (const auto& [sizes, group] :
       {std::pair<std::array<int64_t, 5>, int64_t>{{48, 24, 24, 24, 24}, 24},
        {{36, 18, 18, 18, 18}, 18},
        {{32, 4, 4, 8, 8}, 4},
        {{8, 2, 2, 4, 4}, 2},
        {{8, 1, 1, 1, 1}, 1},
        {{0, 0, 0, 0, 0}, 32}}) {
    EXPECT_EQ(dod_lapack_common_block_factor(sizes[0], sizes[1], sizes[2], sizes[3], sizes[4]),
              group);
  }
}

}  // namespace
