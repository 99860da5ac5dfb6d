// What a distributed analysis finds, against the plain definitions.
#include <dlfcn.h>
#include <dod/core/serv.h>

#include <algorithm>
#include <atomic>
#include <set>

#include "tests/cpds/solver.hpp"
#include "tests/kit/threaded.hpp"

namespace {

std::atomic<int> allocations_for_metis{0};

}  // namespace

// The dynamic linker prefers this to the core library's. Only METIS wants no alignment.
extern "C" DOD_EXPORT void* dod_serv_allocate(uint64_t bytes, int32_t alignment) {
  static const auto real =
      reinterpret_cast<decltype(&dod_serv_allocate)>(dlsym(RTLD_NEXT, "dod_serv_allocate"));
  allocations_for_metis += alignment == 0;
  return real(bytes, alignment);
}

namespace {

using namespace test;

// The steps by the names of their integers.
template <class I>
struct Steps;
#define DEFINE(p, I, Context_)                                                \
  template <>                                                                 \
  struct Steps<I> {                                                           \
    using Context = Context_;                                                 \
    static constexpr auto graph = dod_cpds_##p##create_pattern_for_metis_omp; \
    static constexpr auto order = dod_cpds_##p##my_metis_omp;                 \
    static constexpr auto tree = dod_cpds_##p##parent_omp;                    \
    static constexpr auto counts = dod_cpds_##p##nnz_count_omp;               \
    static constexpr auto rows = dod_cpds_##p##create_full_ja_omp;            \
    static constexpr auto structure = dod_cpds_##p##symfct_omp;               \
    static constexpr auto updates = dod_cpds_##p##nmod_omp;                   \
  };
DEFINE(, int64_t, zazive_omp_ctx)
DEFINE(lp64_, int32_t, zazive_omp_ctx_lp64)
#undef DEFINE

// The rows in another order, from which the analysis brings them back.
template <class I>
SparseMatrix<double, I> rotated(const SparseMatrix<double, I>& m) {
  SparseMatrix<double, I> result{m.n, m.shape, {1}, {}, {}};
  for (int64_t i = 0; i < m.n; ++i) {
    const int64_t from = (i + 7) % m.n, begin = m.ia[from] - 1, end = m.ia[from + 1] - 1;
    result.ja.insert(result.ja.end(), m.ja.begin() + begin, m.ja.begin() + end);
    result.a.insert(result.a.end(), m.a.begin() + begin, m.a.begin() + end);
    result.ia.push_back(I(result.ja.size()) + 1);
  }
  return result;
}

template <class I>
void expect_plain_definitions(const SparseMatrix<double, I>& m, int mtype) {
  using S = Steps<I>;
  Solver<double, I> solver(mtype);
  ASSERT_EQ(solver.phase(11, m.shape == m.kWhole ? rotated(m) : m), 0);
  auto* const c = static_cast<typename S::Context*>(solver.handle[1]);
  EXPECT_EQ(S::tree(c), -1);  // the steps before it are missing
  const int64_t n = m.n, me = process(), processes = process_count();

  // The columns of each row of the whole matrix, and its neighbours.
  std::vector<std::set<I>> whole(n), graph(n);
  for (int64_t i = 0; i < n; ++i) {
    for (int64_t k = m.ia[i] - 1; k < m.ia[i + 1] - 1; ++k) {
      const I j = m.ja[k] - 1;
      whole[i].insert(j);
      if (mtype < 10) whole[j].insert(I(i));
      if (j == i) continue;
      graph[i].insert(j);
      graph[j].insert(I(i));
    }
  }
  ASSERT_EQ(S::graph(c), 0);
  EXPECT_EQ(c->row_dist[0], 0);
  EXPECT_EQ(c->row_dist[processes], n);
  for (int64_t i = 0; i < n; ++i) {
    EXPECT_EQ(c->xadj_copy[i + 1] - c->xadj_copy[i], I(graph[i].size()));
    EXPECT_EQ(c->full_ia[i + 1] - c->full_ia[i], I(whole[i].size()));
  }
  for (I i = c->row_dist[me], k = 0; i < c->row_dist[me + 1]; ++i, ++k) {
    EXPECT_TRUE(std::equal(c->adjncy + c->xadj[k], c->adjncy + c->xadj[k + 1], graph[i].begin(),
                           graph[i].end()));
  }

  std::vector<I> sizes(2 * processes, I(-1));
  ASSERT_EQ(S::order(c, sizes.data()), 0);
  EXPECT_EQ(std::accumulate(sizes.begin(), sizes.end(), I(0)), n);
  std::vector<I> place(n, I(-1));
  for (int64_t k = 0; k < n; ++k) place[c->perm[k]] = I(k);
  EXPECT_TRUE(std::equal(place.begin(), place.end(), c->iperm));  // so perm has every row
  const auto columns = [&](int64_t of) {
    return c->sn_ranges[2 * of + 1] + 1 - c->sn_ranges[2 * of];
  };
  for (int64_t p = 0; p < processes; ++p) EXPECT_EQ(columns(p), sizes[p]);

  // Elimination connects all later neighbours of a row.
  std::vector<std::set<I>> factor(n);
  for (int64_t k = 0; k < n; ++k) {
    for (const I j : graph[c->perm[k]]) {
      if (place[j] > k) factor[k].insert(place[j]);
    }
  }
  for (int64_t k = 0; k < n; ++k) {
    if (factor[k].empty()) continue;
    const I next = *factor[k].begin();
    factor[next].insert(std::next(factor[k].begin()), factor[k].end());
  }
  ASSERT_EQ(S::tree(c), 0);
  ASSERT_EQ(S::counts(c), 0);
  ASSERT_EQ(S::structure(c), 0);
  ASSERT_EQ(S::updates(c), 0);
  std::vector<I> updates(c->nsuper);
  for (I s = 0; s < c->nsuper; ++s) {
    const I first = c->sn_start[s] - 1, end = c->sn_start[s + 1] - 1;
    std::vector<I> rows{I(first + 1)};
    for (const I row : factor[first]) rows.push_back(row + 1);
    EXPECT_TRUE(std::equal(rows.begin(), rows.end(), c->row_index + c->row_index_start[s] - 1,
                           c->row_index + c->row_index_start[s + 1] - 1));
    std::set<I> changed;
    for (const I row : factor[end - 1]) changed.insert(c->sn_of_col[row] - 1);
    for (const I other : changed) ++updates[other];
    for (I k = first; k < end; ++k) {
      EXPECT_EQ(c->parent[k], factor[k].empty() ? -1 : *factor[k].begin());
      EXPECT_EQ(c->col_count[k], I(factor[k].size()) + 1);
      EXPECT_EQ(c->l_ptr[k + 1] - c->l_ptr[k], int64_t(rows.size()));
      // No row that a process eliminates by itself changes one of another's.
      for (int64_t p = 0; p < processes; ++p) {
        if (k < c->sn_ranges[2 * p] || k > c->sn_ranges[2 * p + 1]) continue;
        for (const I row : factor[k]) {
          EXPECT_TRUE(row <= c->sn_ranges[2 * p + 1] || row >= c->sn_ranges[2 * processes]);
        }
      }
    }
  }
  EXPECT_TRUE(std::equal(updates.begin(), updates.end(), c->nmod));

  ASSERT_EQ(S::rows(c), 0);
  const I* next = c->full_ja;
  for (const int64_t range : {me, processes}) {
    for (I k = c->sn_ranges[2 * range]; k <= c->sn_ranges[2 * range + 1]; ++k) {
      const std::set<I>& row = whole[c->perm[k]];
      EXPECT_TRUE(std::equal(row.begin(), row.end(), next));
      next += row.size();
    }
  }
}

class DistributedAnalysisTest : public TeamTest<2> {};

TEST_F(DistributedAnalysisTest, AgreesWithPlainDefinitions) {
  expect_plain_definitions<int64_t>(laplacian<double>(12, 3), 2);
  expect_plain_definitions<int32_t>(laplacian<double, int32_t>(40, 2), -2);
  expect_plain_definitions<int64_t>(dominant<double>(300, SparseMatrix<double>::kWhole), 11);
  expect_plain_definitions<int64_t>(laplacian<double>(1, 1), 2);
}

// Several contexts can show what a step has found.
TEST_F(DistributedAnalysisTest, ShowsItInCopiesOfTheContext) {
  const auto m = laplacian<double>(6, 3);
  Solver<double> solver;
  ASSERT_EQ(solver.phase(11, m), 0);
  auto& own = *static_cast<zazive_omp_ctx*>(solver.handle[1]);
  auto copy = own;
  std::vector<int64_t> sizes(2 * process_count());
  for (auto* const context : {&copy, &own}) {
    ASSERT_EQ(dod_cpds_create_pattern_for_metis_omp(context), 0);
    ASSERT_EQ(dod_cpds_my_metis_omp(context, sizes.data()), 0);
  }
  EXPECT_EQ(copy.adjncy, own.adjncy);
  EXPECT_EQ(copy.perm, own.perm);
  ASSERT_EQ(dod_cpds_parent_omp(&copy), 0);
  EXPECT_EQ(own.parent, nullptr);
  ASSERT_EQ(dod_cpds_nnz_count_omp(&own), 0);  // the solver has the tree
  expect_solution(solver, 23, m, 1);
}

// The processes find the order that one of them would.
TEST_F(DistributedAnalysisTest, SharesTheOrdering) {
  const auto m = laplacian<double>(24, 3);
  const auto entries = [&](int32_t comm) {
    Solver<double> solver;
    solver.comm = comm;
    EXPECT_EQ(solver.phase(11, m), 0);
    auto* const c = static_cast<zazive_omp_ctx*>(solver.handle[1]);
    std::vector<int64_t> sizes(2 * process_count());
    for (const int error :
         {dod_cpds_create_pattern_for_metis_omp(c), dod_cpds_my_metis_omp(c, sizes.data()),
          dod_cpds_parent_omp(c), dod_cpds_nnz_count_omp(c)}) {
      EXPECT_EQ(error, 0);
    }
    return std::accumulate(c->col_count, c->col_count + m.n, int64_t(0));
  };
  allocations_for_metis = 0;
  const int64_t alone = entries(-1);
  const int for_all = allocations_for_metis.exchange(0);
  EXPECT_EQ(entries(Solver<double>().comm), alone);
  EXPECT_GT(allocations_for_metis, for_all / (2 * process_count()));
}

}  // namespace
