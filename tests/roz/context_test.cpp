// The steps on a solver's context, each by itself and after all that can have happened before.
#include <dod/core/serv.h>
#include <dod/roz_blocks.h>
#include <dod/roz_refine.h>
#include <omp.h>

#include <atomic>
#include <thread>

#include "tests/kit/guarded.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/solver.hpp"

namespace {

using namespace test;

class ContextTest : public ThreadedTest {};

// Rows 3, 0, 4, 1, 2 are eliminated in this order; the last two may be all that is carried.
TEST_F(ContextTest, PermutesRightHandSidesAndSolutions) {
  using T = std::complex<float>;
  // Marks elements that nothing may write to.
  const T none(-1, -1);
  // iperm is the inverse of perm: row 3 comes first, so iperm[3] is 0.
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
        // With vazav[5] set the solution goes to b instead of x.
        vazav[5] = in_place;
        // 1 carries only the last rows both ways, 2 only for the right-hand side and 3 only for
        // the solution. 0 and 4 carry all.
        vazav[30] = partial;
        c.rhs = inside.data();
        c.b = sides.data();
        c.x = x.data();
        // With blocks the context has its row count and orders in other members. The plain ones
        // then stay zero, so a step that read them would be noticed.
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
          // Of each side's five places, only the last n_trailing = 2 are carried in the modes 1
          // and 2; the rest is cleared, so that old values don't enter the solve.
          const bool carried = i % 5 >= 3 || (partial != 1 && partial != 2);
          // The second side starts at 5: place 6 takes b[5 + perm[1]] = b[5].
          EXPECT_EQ(inside[i], carried ? b[i / 5 * 5 + perm[i % 5]] : T(0));
        }

        // Other values than those of b show that the solution really comes from here. They are
        // copied into the vector, as assigning a new one could move its storage away from c.rhs.
        std::ranges::copy(random_vector<T>(10, 2), inside.begin());
        EXPECT_EQ(dod_roz_sp_roz_bwd_perm_sol_cmplx(&c), 0);
        const auto& to = in_place ? sides : x;
        for (int64_t i = 0; i < 10; ++i) {
          // The way back uses perm for the target: place 3 goes to row 1.
          const int64_t place = i / 5 * 5 + perm[i % 5];
          const bool carried = i % 5 >= 3 || (partial != 1 && partial != 3);
          // A row that isn't carried keeps what was there before: the right-hand side in place,
          // the mark in x.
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
  // The right-hand side is zero outside the marked rows. Otherwise leaving out the others would
  // change the solution.
  for (const int64_t i : {3, 50, 700}) solver.perm[i] = 1, b[i] = double(i);
  // This has to be set for the analysis already, since the marks decide which rows come last.
  solver.vazav[30] = 1;
  ASSERT_EQ(solver.phase(12, m), 0);
  // A solver without any marks gives the solution to compare with.
  const auto expected = Solver<double>(2).solve(13, m, b);
  // The products with dgemv measure the work of a solve. Row 50 is marked, so its value must be
  // right in every mode.
  const auto calls = [&](int64_t partial) {
    solver.vazav[30] = partial;
    reset_kernel_calls();
    const auto x = solver.solve(33, m, b);
    EXPECT_NEAR(x[50], expected[50], 1e-10);
    return kernel_calls("dgemv").count;
  };
  const int64_t all = calls(0), both = calls(1), right = calls(2), solution = calls(3);
  // Makes sure that there is enough work for the comparisons below to mean anything.
  EXPECT_GT(all, 20);
  EXPECT_LT(both, all / 10);
  // Only one of the two triangular solves is shortened here, so about half of the work remains;
  // two thirds leave some room.
  EXPECT_LT(right, all * 2 / 3);
  EXPECT_LT(solution, all * 2 / 3);
}

// Blocks of 1, 2 and 2 rows; the block row 1 lists the blocks 1 and 2, the others only themselves.
TEST_F(ContextTest, CopiesValuesToBlocks) {
  // The blocks start at the rows 0, 1 and 3. Block row 1 has the entries 1 and 2 of number, which
  // are the blocks 1 and 2.
  int32_t start[] = {0, 1, 3, 5}, blocks[] = {0, 1, 3, 4}, number[] = {0, 1, 2, 2};
  // Block row 1 has two rows over two blocks of two columns, 8 values, and so reaches from 1 to 9.
  int32_t row_start[] = {0, 1, 9, 13};
  int32_t ia[] = {0, 2, 5, 6, 8, 9}, ja[] = {0, 4, 1, 2, 3, 2, 3, 4, 4};
  double a[] = {1, 2, 3, 4, 5, 6, 7, 8, 9};
  // A block row is stored row by row across all its blocks: 3 4 5 0, then 0 6 0 0. Places without
  // an element become 0. The value 2 in row 0, column 4 is dropped, as block row 0 lists only
  // itself.
  const std::vector<double> expected = {1, 3, 4, 5, 0, 0, 6, 0, 0, 7, 8, 0, 9};
  // The list of blocks is read from other members when store_u is 0. Only the pair in use is set.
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
    // The second round finds values from the first and has to replace them without adding to the
    // bytes in use.
    for (int round = 0; round < 2; ++round) {
      EXPECT_EQ(dod_roz_lp64_roz_copy_a2l_value_omp_real(&c), 0);
      const double* const values = static_cast<double*>(c.a2l_values);
      EXPECT_EQ(std::vector<double>(values, values + 13), expected);
      // One element more than the 13 values is allocated, 112 bytes. In the second round old and
      // new exist together for a while, so the peak is 224.
      EXPECT_EQ(c.bytes_now, 14 * 8);
      EXPECT_EQ(c.bytes_peak, 14 * 8 * (round + 1));  // the old values go last
    }
    dod_serv_free(c.a2l_values);
  }
}

// ---- A solver's context

template <class T, class I>
struct Steps;
// Ties a pair of element and index type to its context type and step functions, so that tests can
// be written once for all pairs. The prefix p and the suffix kind are pasted into the function
// names.
#define STEPS(p, I, Context_, kind, T, R)                                                \
  template <>                                                                            \
  struct Steps<T, I> {                                                                   \
    using Context = Context_;                                                            \
    static constexpr auto* factorize = dod_roz_##p##roz_fct_omp_driver_##kind;           \
    static constexpr auto* to_factor = dod_roz_##p##roz_fwd_perm_sol_##kind;             \
    static constexpr auto* solve = dod_roz_##p##roz_slv_omp_driver_##kind;               \
    static constexpr auto* from_factor = dod_roz_##p##roz_bwd_perm_sol_##kind;           \
    [[maybe_unused]] static constexpr auto* refine = dod_roz_##p##roz_refinement_##kind; \
  };
DOD_ROZ_FOR_EACH(STEPS)

template <class T, class I>
auto& context_of(const Solver<T, I>& solver) {
  return *static_cast<typename Steps<T, I>::Context*>(solver.handle[1]);
}

// A copy of a context for a solve, with arrays that have no more room than it needs.
template <class T, class I>
struct SolveContext {
  Guarded<T> b, inside, x;
  typename Steps<T, I>::Context context;

  // The copy is shallow: the factor and vazav remain those of the original, and only the three
  // vectors are its own. The context points into them, so it may not be used after this object is
  // gone.
  SolveContext(const typename Steps<T, I>::Context& from, const Vector<T>& right)
      : b(right.size()), inside(right.size()), x(right.size()), context(from) {
    std::ranges::copy(right, b.begin());
    // The number of right-hand sides follows from the length, which has to be a multiple of the
    // order.
    context.nrhs = I(int64_t(right.size()) / from.order);
    context.nthreads = 3;
    context.solve_part = 0;
    context.b = b.data();
    context.rhs = inside.data();
    context.x = x.data();
  }
};

// The solution for b by steps; the first error instead if they don't give one.
template <class T, class I>
Vector<T> solve_by_steps(const typename Steps<T, I>::Context& from, const Vector<T>& b,
                         int* error = nullptr) {
  using S = Steps<T, I>;
  SolveContext<T, I> solve(from, b);
  int result = 0;
  // The order is fixed: permute into rhs, solve there, permute back into x. After an error the
  // remaining steps are skipped, so the first status is the one reported.
  for (auto* const step : {S::to_factor, S::solve, S::from_factor}) {
    if (result == 0) result = step(&solve.context);
  }
  if (error) {
    *error = result;
  } else {
    EXPECT_EQ(result, 0);
  }
  // This is x, so vazav[5] must be 0. After an error it holds no solution.
  return {solve.x.begin(), solve.x.end()};
}

// On the solver's own context or a copy; afterwards both show the new factor, as do older copies.
// Poor pivots bring it another layout.
TEST_F(ContextTest, FactorizesAsPhase22Does) {
  for_each_type(120, []<class T, class I>(int mtype, SparseMatrix<T, I> good) {
    auto poor = good;
    for (int64_t i = 0; i < good.n; ++i) {
      for (I k = good.ia[i] - 1; k < good.ia[i + 1] - 1; ++k) {
        // The types 2 and 4 have to stay positive definite, so their diagonal only grows. For the
        // others it shrinks until it makes poor pivots, less far in single precision.
        if (good.ja[k] == i + 1)
          poor.a[k] *= mtype == 2 || mtype == 4 ? 3 : Real<T>(sizeof(Real<T>) == 4 ? 1e-2 : 1e-6);
      }
    }
    const auto b = random_vector<T>(2 * good.n);
    for (const I changes : {0, 1}) {
      for (const bool copies : {false, true}) {
        SCOPED_TRACE(testing::Message()
                     << "type " << mtype << ", " << sizeof(T) << sizeof(I) << changes << copies);
        Solver<T, I> solver(mtype);
        solver.vazav[12] = -1;
        ASSERT_EQ(solver.phase(12, good), 0);
        auto& own = context_of(solver);
        // Taken before any new factorization, to show that a copy finds the current factor and not
        // the one from its own time.
        const auto older = own;
        solver.vazav[38] = changes;
        // The same values twice, then a change to good pivots and back, so that a layout is both
        // kept and replaced.
        for (const SparseMatrix<T, I>* const m : {&poor, &poor, &good, &poor}) {
          // Taken anew in each round, so it starts from the state that the last factorization has
          // left.
          auto copy = own;
          auto& used = copies ? copy : own;
          used.a_values = const_cast<T*>(m->a.data());
          ASSERT_EQ((Steps<T, I>::factorize(&used)), 0);
          // Even if a copy was factorized, the solver's own context must know the new values.
          EXPECT_EQ(own.a_values, m->a.data());
          for (const auto& context : {own, used, older}) {
            // The three steps run without the refinement step, hence the wider bound than for the
            // solver's phase 33 below.
            EXPECT_LT(worst_residual(*m, solve_by_steps<T, I>(context, b), b), 1000);
          }
          EXPECT_LT(worst_residual(*m, solver.solve(33, *m, b), b), 50);
        }
      }
    }
  });
}

// Other matrices of the handle keep their factors, also when one fails.
TEST_F(ContextTest, WorksWithTheFactorThatItNames) {
  const auto first = laplacian<double>(12, 2);
  auto second = first, bad = first;
  for (double& value : second.a) value *= 5;
  // The first entry of a row is its diagonal, so row 70, counted from zero, makes this matrix
  // indefinite.
  bad.a[bad.ia[70] - 1] = -1;
  const auto b = random_vector<double>(first.n);
  Solver<double> solver(2);
  // Gives the handle room for two factors, which matrix_index numbers 0 and 1.
  solver.maxfct = 2;
  ASSERT_EQ(solver.phase(12, first), 0);
  auto of_first = context_of(solver), of_second = of_first;
  of_second.matrix_index = 1;
  const auto error_of = [&](const zazive_omp_ctx& context) {
    // No step returns this value, so it would show that the status wasn't stored.
    int error = -77;
    solve_by_steps<double, int64_t>(context, b, &error);
    return error;
  };
  // The second place exists but has no factor yet.
  EXPECT_EQ(error_of(of_second), -1);
  of_second.a_values = second.a.data();
  ASSERT_EQ(dod_roz_roz_fct_omp_driver_real(&of_second), 0);
  // A factorization through a copy also moves the solver's own context to the matrix it was made
  // for.
  EXPECT_EQ(context_of(solver).matrix_index, 1);
  const auto expect_solutions = [&](const auto& context, const auto& m) {
    EXPECT_LT(worst_residual(m, solve_by_steps<double, int64_t>(context, b), b), 50);
  };
  expect_solutions(of_first, first);
  expect_solutions(of_second, second);
  of_second.a_values = bad.a.data();
  // The negative diagonal gives -4 and costs the second matrix its old factor; the first one still
  // solves.
  EXPECT_EQ(dod_roz_roz_fct_omp_driver_real(&of_second), -4);
  expect_solutions(of_first, first);
  EXPECT_EQ(error_of(of_second), -1);
  // The solver's own context still names the second matrix, so it has no factor either.
  EXPECT_EQ(error_of(context_of(solver)), -1);
  // One below and one above the valid numbers 0 and 1; both solving and factorizing must refuse
  // them.
  for (const int64_t number : {-1, 2}) {
    of_first.matrix_index = number;
    EXPECT_EQ(error_of(of_first), -1);
    EXPECT_EQ(dod_roz_roz_fct_omp_driver_real(&of_first), -1);
  }
}

TEST_F(ContextTest, RefusesStepsThatLackSomething) {
  using S = Steps<double, int64_t>;
  const auto m = laplacian<double>(9, 2);
  const auto b = random_vector<double>(m.n);
  Solver<double> solver(2);
  ASSERT_EQ(solver.phase(11, m), 0);
  // After phase 11 there is an analysis but no factor, so only the permutation of the right-hand
  // side can work.
  SolveContext<double, int64_t> before(context_of(solver), b);
  EXPECT_EQ(S::to_factor(&before.context), 0);  // for a factorization in a file
  EXPECT_EQ(S::solve(&before.context), -1);
  EXPECT_EQ(S::from_factor(&before.context), -1);
  EXPECT_EQ(S::refine(&before.context), -1);
  ASSERT_EQ(S::factorize(&context_of(solver)), 0);  // with the values that the analysis has seen

  const auto expect = [&](int expected, const auto& change) {
    // Every step gets a new context with just this change, so that nothing an earlier step did can
    // help or harm it.
    for (auto* const step : {S::to_factor, S::solve, S::from_factor, S::refine}) {
      SolveContext<double, int64_t> solve(context_of(solver), b);
      change(solve.context);
      EXPECT_EQ(step(&solve.context), expected);
    }
  };
  expect(0, [](auto&) {});
  // A thread count of 0 is accepted and no error.
  expect(0, [](auto& c) { c.nthreads = 0; });
  // Without right-hand sides nothing is read, so the missing array doesn't matter.
  expect(0, [](auto& c) { c.nrhs = 0, c.rhs = nullptr; });
  expect(-1, [](auto& c) { c.rhs = nullptr; });
  expect(-1, [](auto& c) { c.vazav = nullptr; });
  for (const int64_t part : {1, 2, 3}) {
    // The copies share vazav with the solver, so setting it here reaches all of them.
    solver.vazav[30] = part;
    expect(-1, [](auto&) {});  // no rows are marked
  }
  solver.vazav[30] = 0;
  EXPECT_EQ(dod_roz_sp_roz_fct_omp_driver_real(&context_of(solver)), -1);  // has other elements
  EXPECT_EQ(dod_roz_roz_slv_omp_driver_cmplx(&context_of(solver)), -1);
  // Without values there is nothing to factorize, but the refusal must leave the present factor as
  // it was.
  context_of(solver).a_values = nullptr;
  EXPECT_EQ(S::factorize(&context_of(solver)), -1);
  EXPECT_LT(worst_residual(m, solver.solve(33, m, b), b), 50);  // the factor of before
}

// The steps of the analysis leave the number of blocks in the context, and arrays that a copy has
// in common with it.
TEST_F(ContextTest, SolvesAfterStepsOfTheAnalysis) {
  const auto m = laplacian<double>(9, 2);
  const auto b = random_vector<double>(m.n);
  Solver<double> solver(2);
  ASSERT_EQ(solver.phase(12, m), 0);
  auto& own = context_of(solver);
  EXPECT_EQ(dod_roz_roz_create_pattern_for_metis_omp(&own), -1);  // has no room for it
  EXPECT_EQ(dod_roz_roz_create_vbsr_omp(&own), -1);
  EXPECT_EQ(dod_roz_roz_create_full_ja_omp(&own), -1);
  EXPECT_EQ(dod_roz_roz_nnz_count_omp(&own), -1);
  // From dod_serv_malloc, because xadj is released with dod_serv_free below, which a vector's
  // storage could not be.
  const auto room = [&] { return static_cast<int64_t*>(dod_serv_malloc(8 * (m.n + 1), 64)); };
  std::vector<int64_t> copy(m.n + 1), whole(m.n + 1), columns(m.n + 1), rows(m.a.size());
  own.xadj = room();
  own.xadj_copy = copy.data();
  own.full_ia = whole.data();
  own.tr_colptr = columns.data();
  own.tr_rowind = rows.data();
  ASSERT_EQ(dod_roz_roz_create_pattern_for_metis_omp(&own), 0);
  solver.vazav[36] = -10;
  // Both contexts now point to the same arrays. The step on the copy comes first and must leave
  // the original usable.
  auto other = own;
  for (auto* const context : {&other, &own}) {
    ASSERT_EQ(dod_roz_roz_create_vbsr_omp(context), 0);
    // n now counts blocks, fewer than the rows. The solve after it has to go by order, which still
    // counts rows.
    ASSERT_LT(context->n, m.n);
    EXPECT_EQ(dod_roz_roz_create_vbsr_omp(context), -1);  // these are blocks already
    EXPECT_LT(worst_residual(m, solve_by_steps<double, int64_t>(*context, b), b), 50);
    std::vector<int64_t> parent(m.n, -1), counts(m.n);
    context->parent = parent.data();
    context->col_count = counts.data();
    EXPECT_EQ(dod_roz_roz_nnz_count_omp(context), -1);  // the order is that of the rows
    // xadj_copy and full_ia pointed into vectors before. Releasing them here counts on the step
    // having put arrays of its own in their place.
    for (auto* const array : {context->xadj, context->adjncy, context->xadj_copy, context->full_ia,
                              context->vbsr_blk_start, context->row_block}) {
      dod_serv_free(array);
    }
  }
  // Back to the plain layout, after which the solver must work both with its old factor and with a
  // new one from phase 23.
  solver.vazav[36] = 0;
  EXPECT_LT(worst_residual(m, solver.solve(33, m, b), b), 50);
  EXPECT_LT(worst_residual(m, solver.solve(23, m, b), b), 50);
}

// ---- Threads

TEST_F(ContextTest, HandsOutEveryPanelOnce) {
  int64_t counter = 5;
  // Atomic, since two threads that wrongly got the same panel would count it at the same time.
  std::vector<std::atomic<int>> taken(4005);
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&] {
      for (int i = 0; i < 1000; ++i) {
        int64_t panel;
        // Hands out the old value and adds one in a single step. Four threads with 1000 calls each
        // take 5 to 4004 and leave 4005.
        dod_roz_lp64_sp_get_panel(&panel, &counter, 1);
        ++taken[panel];
      }
    });
  }
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(counter, 4005);
  for (int64_t i = 5; i < 4005; ++i) ASSERT_EQ(taken[i], 1);

  int64_t panel = 77, low = 0;
  // This one counts down: it gives 0 and leaves -1.
  dod_roz_get_inv_panel(&panel, &low, 0);
  EXPECT_EQ(panel, 0);
  EXPECT_EQ(low, -1);
  // With 2 as the last argument nothing is taken: panel and low keep the values of the call
  // before.
  dod_roz_get_panel(&panel, &low, 2);
  EXPECT_EQ(panel, 0);
  EXPECT_EQ(low, -1);
}

TEST_F(ContextTest, TellsThreads) {
  struct {
    int64_t count = -1;
  } wide;
  // The second element shows that the function for 32-bit integers writes no more than one of
  // them.
  int32_t narrow[2] = {-1, -1};
  dod_roz_roz_get_num_threads(&wide.count);
  dod_roz_lp64_roz_get_omp_num_threads(narrow);
  EXPECT_EQ(wide.count, 8);
  EXPECT_EQ(narrow[0], 8);
  EXPECT_EQ(narrow[1], -1);
  const int levels = omp_get_max_active_levels();
  // With one active level a call inside a region can't open another team and is told 1; with two
  // it gets the full 8.
  for (const int allowed : {1, 2}) {
    omp_set_max_active_levels(allowed);
    int64_t inside[2] = {-1, -1};
#pragma omp parallel num_threads(2)
    // Each thread writes to its own element, so the two calls don't disturb each other.
    dod_roz_roz_get_num_threads(&inside[omp_get_thread_num()]);
    EXPECT_EQ(inside[1], allowed == 1 ? 1 : 8);
  }
  // The limit is global, so the former one is put back for later tests.
  omp_set_max_active_levels(levels);
  EXPECT_EQ(dod_roz_get_dynamic_zazive(), 0);
  dod_serv_set_dynamic(1);
  // The other integer interface reads the same setting, so the change must show here too.
  EXPECT_EQ(dod_roz_lp64_get_dynamic_zazive(), 1);
  EXPECT_EQ(dod_roz_zazive_max_threads(), dod_serv_get_ncorespercpu() * dod_serv_get_ncpus());
}

}  // namespace
