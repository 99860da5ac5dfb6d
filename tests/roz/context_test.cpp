// The steps on a solver's context, each by itself.
#include <dod/core/serv.h>
#include <dod/roz.h>
#include <omp.h>

#include <atomic>
#include <thread>

#include "tests/kit/kernels.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/solver.hpp"

namespace {

using namespace test;

class ContextTest : public ThreadedTest {};

// Rows 3, 0, 4, 1, 2 are eliminated in this order; the last two may be all that is carried.
TEST_F(ContextTest, PermutesRightHandSidesAndSolutions) {
  using T = std::complex<float>;
  const T none(-1, -1);
  int64_t perm[] = {3, 0, 4, 1, 2}, iperm[] = {1, 3, 4, 0, 2}, vazav[64] = {};
  const auto b = random_vector<T>(10);
  for (const int64_t partial : {0, 1, 2, 3, 4}) {
    for (const bool blocks : {false, true}) {
      for (const bool in_place : {false, true}) {
        SCOPED_TRACE(testing::Message() << partial << blocks << in_place);
        Vector<T> sides = b, inside(10, none), x(10, none);
        zazive_omp_ctx c{};
        c.nthreads = 3;
        c.nrhs = 2;
        c.n_trailing = 2;
        c.vazav = vazav;
        vazav[5] = in_place;
        vazav[30] = partial;
        c.rhs = inside.data();
        c.b = sides.data();
        c.x = x.data();
        c.is_vbsr = blocks;
        (blocks ? c.n_expanded : c.n) = 5;
        (blocks ? c.vbsr_perm : c.perm) = perm;
        (blocks ? c.vbsr_iperm : c.iperm) = iperm;

        c.rank = 1;  // another process has them
        EXPECT_EQ(dod_roz_sp_roz_fwd_perm_sol_cmplx(&c), 0);
        EXPECT_EQ(inside, Vector<T>(10, none));
        c.rank = 0;
        EXPECT_EQ(dod_roz_sp_roz_fwd_perm_sol_cmplx(&c), 0);
        for (int64_t i = 0; i < 10; ++i) {
          const bool carried = i % 5 >= 3 || (partial != 1 && partial != 2);
          EXPECT_EQ(inside[i], carried ? b[i / 5 * 5 + perm[i % 5]] : T(0));
        }

        std::ranges::copy(random_vector<T>(10, 2), inside.begin());
        EXPECT_EQ(dod_roz_sp_roz_bwd_perm_sol_cmplx(&c), 0);
        const auto& to = in_place ? sides : x;
        for (int64_t i = 0; i < 10; ++i) {
          const int64_t place = i / 5 * 5 + perm[i % 5];
          const bool carried = i % 5 >= 3 || (partial != 1 && partial != 3);
          EXPECT_EQ(to[place], carried ? inside[i] : in_place ? b[place] : none);
        }
        if (in_place) {
          EXPECT_EQ(x, Vector<T>(10, none));
        }
      }
    }
  }
}

// Where only the marked rows count, the others' part of the factor isn't needed.
TEST_F(ContextTest, LeavesOutRowsThatDontCount) {
  const auto m = laplacian<double>(40, 2);
  Solver<double> solver(2);
  solver.perm.assign(m.n, 0);
  std::vector<double> b(m.n);
  for (const int64_t i : {3, 50, 700}) solver.perm[i] = 1, b[i] = double(i);
  solver.vazav[30] = 1;
  ASSERT_EQ(solver.phase(12, m), 0);
  const auto expected = Solver<double>(2).solve(13, m, b);
  const auto calls = [&](int64_t partial) {
    solver.vazav[30] = partial;
    reset_kernel_calls();
    const auto x = solver.solve(33, m, b);
    EXPECT_NEAR(x[50], expected[50], 1e-10);
    return kernel_calls("dgemv").count;
  };
  const int64_t all = calls(0), both = calls(1), right = calls(2), solution = calls(3);
  EXPECT_GT(all, 20);
  EXPECT_LT(both, all / 10);
  EXPECT_LT(right, all * 2 / 3);
  EXPECT_LT(solution, all * 2 / 3);
}

// Blocks of 1, 2 and 2 rows; the block row 1 lists the blocks 1 and 2, the others only themselves.
TEST_F(ContextTest, CopiesValuesToBlocks) {
  int32_t start[] = {0, 1, 3, 5}, blocks[] = {0, 1, 3, 4}, number[] = {0, 1, 2, 2};
  int32_t row_start[] = {0, 1, 9, 13};
  int32_t ia[] = {0, 2, 5, 6, 8, 9}, ja[] = {0, 4, 1, 2, 3, 2, 3, 4, 4};
  double a[] = {1, 2, 3, 4, 5, 6, 7, 8, 9};
  const std::vector<double> expected = {1, 3, 4, 5, 0, 0, 6, 0, 0, 7, 8, 0, 9};
  for (const int32_t store_u : {0, 1}) {
    zazive_omp_ctx_lp64 c{};
    c.n = 3;
    c.a2l_count = 13;
    c.store_u = store_u;
    (store_u ? c.vbsr_blk_ptr : c.alt_blk_ptr) = blocks;
    (store_u ? c.vbsr_blk_index : c.alt_blk_index) = number;
    c.vbsr_blk_start = start;
    c.a2l_row_start = row_start;
    c.a_row_ptr = ia;
    c.a_col_index = ja;
    c.a_values = a;
    EXPECT_EQ(dod_roz_lp64_roz_copy_a2l_value_omp_real(&c), 0);
    EXPECT_EQ(c.a2l_values, nullptr);  // nothing to do without blocks
    c.is_vbsr = 1;
    for (int round = 0; round < 2; ++round) {
      EXPECT_EQ(dod_roz_lp64_roz_copy_a2l_value_omp_real(&c), 0);
      const double* const values = static_cast<double*>(c.a2l_values);
      EXPECT_EQ(std::vector<double>(values, values + 13), expected);
      EXPECT_EQ(c.bytes_now, 14 * 8);
      EXPECT_EQ(c.bytes_peak, 14 * 8 * (round + 1));  // the old values go last
    }
    dod_serv_free(c.a2l_values);
  }
}

TEST_F(ContextTest, HandsOutEveryPanelOnce) {
  int64_t counter = 5;
  std::vector<std::atomic<int>> taken(4005);
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&] {
      for (int i = 0; i < 1000; ++i) {
        int64_t panel;
        dod_roz_lp64_sp_get_panel(&panel, &counter, 1);
        ++taken[panel];
      }
    });
  }
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(counter, 4005);
  for (int64_t i = 5; i < 4005; ++i) ASSERT_EQ(taken[i], 1);

  int64_t panel = 77, low = 0;
  dod_roz_get_inv_panel(&panel, &low, 0);
  EXPECT_EQ(panel, 0);
  EXPECT_EQ(low, -1);
  dod_roz_get_panel(&panel, &low, 2);
  EXPECT_EQ(panel, 0);
  EXPECT_EQ(low, -1);
}

TEST_F(ContextTest, TellsThreads) {
  struct {
    int64_t count = -1;
  } wide;
  int32_t narrow[2] = {-1, -1};
  dod_roz_roz_get_num_threads(&wide.count);
  dod_roz_lp64_roz_get_omp_num_threads(narrow);
  EXPECT_EQ(wide.count, 8);
  EXPECT_EQ(narrow[0], 8);
  EXPECT_EQ(narrow[1], -1);
  const int levels = omp_get_max_active_levels();
  for (const int allowed : {1, 2}) {
    omp_set_max_active_levels(allowed);
    int64_t inside[2] = {-1, -1};
#pragma omp parallel num_threads(2)
    dod_roz_roz_get_num_threads(&inside[omp_get_thread_num()]);
    EXPECT_EQ(inside[1], allowed == 1 ? 1 : 8);
  }
  omp_set_max_active_levels(levels);
  EXPECT_EQ(dod_roz_get_dynamic_zazive(), 0);
  dod_serv_set_dynamic(1);
  EXPECT_EQ(dod_roz_lp64_get_dynamic_zazive(), 1);
  EXPECT_EQ(dod_roz_zazive_max_threads(), dod_serv_get_ncorespercpu() * dod_serv_get_ncpus());
}

}  // namespace
