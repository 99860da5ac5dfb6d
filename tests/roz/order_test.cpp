// Which rows are eliminated first, and which entries they have on the diagonal.
#include <dlfcn.h>
#include <dod/serv.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <numeric>
#include <random>
#include <set>
#include <thread>

#include "core/roz/degree.hpp"
#include "core/roz/matching.hpp"
#include "tests/kit/process.hpp"
#include "tests/roz/hard_matrices.hpp"
#include "tests/roz/solver.hpp"

namespace {

using namespace dod::roz;
using test::run_fresh;

Costs<int64_t> costs_of(const test::SparseMatrix<double>& m) {
  const Array<int32_t> unscaled(m.n, 0);
  const Pattern<int64_t> pattern{m.n, m.ia.data(), m.ja.data(), 1, m.shape != m.kWhole};
  return costs_of(pattern, m.a.data(), unscaled.data(), unscaled.data());
}

// Networks have thousands of entries with one size. Row 0 can go to the last column but one, whose
// own row can make room, or along a chain through all others: a search that does that for each row
// takes for ever.
TEST(MatcherTest, TakesTheFewestRowsAmongEqualEntries) {
  const int64_t n = 100, near = n - 2;
  test::SparseMatrix<double> m{.n = n, .ia = {1}};
  const auto row = [&](std::initializer_list<std::pair<int64_t, double>> entries) {
    for (const auto& [column, value] : entries) m.ja.push_back(column + 1), m.a.push_back(value);
    m.ia.push_back(int64_t(m.ja.size()) + 1);
  };
  row({{2, 1}, {near, 1}});
  row({{0, 0.5}, {1, 0.5}, {n - 1, 1}});
  for (int64_t i = 2; i < near - 1; ++i) row({{i, 1}, {i + 1, 1}});
  row({{1, 1}, {near - 1, 1}});
  row({{0, 1}, {near, 1}});
  row({{n - 1, 1}});
  const Costs<int64_t> costs = costs_of(m);
  Matcher<int64_t> matcher(costs);
  ASSERT_TRUE(matcher.run());
  Array<int64_t> expected(n);
  std::iota(expected.begin(), expected.end(), 0);
  expected[0] = near;
  expected[near] = 0;
  EXPECT_EQ(matcher.columns(), expected);
}

// Prices prove that no matching is cheaper: no entry costs less than its row's and column's
// together, and matched ones cost just that. Along the chain, most rows have to give way to others.
TEST(MatcherTest, FindsTheCheapestMatching) {
  std::mt19937_64 random(1);
  for (const bool is_chain : {true, false}) {
    const int64_t n = is_chain ? 10'000 : 1000;
    Costs<int64_t> costs{{0}, {}, {}, Array<double>(n, 0)};
    for (int64_t row = 0; row < n; ++row) {
      int64_t column = is_chain ? row - 5 : row;
      for (int i = 0; i < 8; ++i, column += is_chain ? 1 : 1 + random() % 100) {
        if (is_chain && (column < 0 || column >= n)) continue;
        costs.column.push_back(column % n);
        costs.cost.push_back(double(random() % 5));
      }
      costs.start.push_back(int64_t(costs.column.size()));
    }
    Matcher<int64_t> matcher(costs);
    ASSERT_TRUE(matcher.run());
    std::vector<char> taken(n);
    for (int64_t row = 0; row < n; ++row) {
      const int64_t own = matcher.columns()[row];
      ASSERT_FALSE(std::exchange(taken[own], 1));
      for (int64_t k = costs.start[row]; k < costs.start[row + 1]; ++k) {
        const int64_t column = costs.column[k];
        const double prices = matcher.row_scale(row) + matcher.column_scale(column);
        ASSERT_LE(prices, costs.cost[k]);
        if (column == own) ASSERT_EQ(prices, costs.cost[k]);
      }
    }
  }
}

// The flows through a square of pipes and the heads between them. No factor has to exceed the
// reciprocal of the least resistance; larger ones make rows wait in the factorization.
TEST(MatcherTest, FindsSmallFactorsForNetworks) {
  constexpr int64_t kWidth = 60, kPipes = 2 * kWidth * (kWidth - 1);
  constexpr double kMost = 16;  // base-2 logarithms
  test::HardMatrix network{kPipes + kWidth * kWidth};
  network.add(kPipes, kPipes, 1);
  std::mt19937_64 random(1);
  int64_t pipe = 0;
  test::each_edge(kWidth, kWidth, [&](int64_t from, int64_t to) {
    network.add(pipe, pipe, -std::exp2(double(random() % 1000) / 100 - kMost));
    network.add(pipe, kPipes + from, 1);
    network.add(pipe, kPipes + to, -1);
    ++pipe;
  });
  const Costs<int64_t> costs = costs_of(test::matrix_of<double>(network, -2));
  Matcher<int64_t> matcher(costs);
  ASSERT_TRUE(matcher.run());
  for (int64_t i = 0; i < costs.size(); ++i) {
    ASSERT_LE(std::abs(matcher.row_scale(i)), kMost) << i;
    ASSERT_LE(std::abs(matcher.column_scale(i)), kMost) << i;
  }
}

using Edges = std::vector<std::pair<int64_t, int64_t>>;

Graph<int64_t> graph_with(int64_t n, const Edges& edges) {
  std::vector<std::set<int64_t>> neighbours(n);
  for (const auto& [i, j] : edges) neighbours[i].insert(j), neighbours[j].insert(i);
  Graph<int64_t> graph{{0}, {}};
  for (const auto& of : neighbours) {
    graph.neighbour.insert(graph.neighbour.end(), of.begin(), of.end());
    graph.start.push_back(int64_t(graph.neighbour.size()));
  }
  return graph;
}

// Eliminates the rows, and returns how many others each one joins.
Array<int64_t> eliminate(const Graph<int64_t>& graph, const Array<int64_t>& perm) {
  std::vector<std::set<int64_t>> left(graph.size());
  for (int64_t i = 0; i < graph.size(); ++i) {
    left[i].insert(&graph.neighbour[graph.start[i]], &graph.neighbour[graph.start[i + 1]]);
  }
  Array<int64_t> joined;
  for (const int64_t pivot : perm) {
    const std::set<int64_t> others = std::exchange(left.at(pivot), {});
    joined.push_back(int64_t(others.size()));
    for (const int64_t i : others) {
      left[i].insert(others.begin(), others.end());
      left[i].erase(i);
      left[i].erase(pivot);
    }
  }
  return joined;
}

TEST(MinimumDegreeTest, JoinsFewRows) {
  const int64_t width = 20, n = width * width;
  Edges grid, tree, star, twins;
  for (int64_t i = 0; i < n; ++i) {
    if (i % width > 0) grid.push_back({i, i - 1});
    if (i >= width) grid.push_back({i, i - width});
    if (i > 0) tree.push_back({i, (i * i) % 97 % i}), star.push_back({i, 0});
    if (i >= 4) twins.push_back({i, i - 4});
    for (int64_t j = i / 4 * 4; j < i; ++j) twins.push_back({i, j});
    for (int64_t j = i / 4 * 4 - 4; j >= 0 && j < i / 4 * 4; ++j) twins.push_back({i, j});
  }
  const struct {
    const char* name;
    const Edges& edges;
    double most;  // that one row joins on average
  } cases[] = {
      {"a grid", grid, 9}, {"a tree", tree, 1}, {"a star", star, 1}, {"twins", twins, 5.5}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    const Graph<int64_t> graph = graph_with(n, one.edges);
    MinimumDegree<int64_t> by_degree(graph);
    // Whoever stops on the way finds the same order.
    int left = 5;
    EXPECT_FALSE(by_degree.run([&] { return left-- == 0; }));
    const Array<int64_t> perm = by_degree.order();
    EXPECT_EQ(perm, MinimumDegree<int64_t>(graph).order());
    ASSERT_EQ(std::set<int64_t>(perm.begin(), perm.end()).size(), n);
    ASSERT_EQ(perm.size(), n);
    const Array<int64_t> joined = eliminate(graph, perm);
    double sum = 0, multiplications = 0;
    for (const int64_t others : joined) {
      sum += double(others);
      multiplications += double(others * (others + 1)) / 2;
    }
    EXPECT_LE(sum, one.most * double(n));
    if (one.edges.size() != star.size()) {
      EXPECT_NEAR(by_degree.multiplications() / multiplications, 1, 0.3);
    }
  }
}

// Each row that one of them loses has the lists of others looked through.
TEST(MinimumDegreeTest, SeesThatManyLongListsTakeLong) {
  const int64_t width = 100, n = width * width, hubs = 300, links = 250;
  Edges grid, net, leaves;
  for (int64_t i = 0; i < n; ++i) {
    if (i % width > 0) grid.push_back({i, i - 1});
    if (i >= width) grid.push_back({i, i - width});
  }
  net = leaves = grid;
  for (int64_t k = 0; k < hubs * links; ++k) {
    const int64_t hub = k / links * (n / hubs), other = k * 7919 % n;
    if (hub != other) net.push_back({hub, other});
    leaves.push_back({hub, n + k});
  }
  const auto is_slow = [](int64_t size, const Edges& edges) {
    const Graph<int64_t> graph = graph_with(size, edges);
    MinimumDegree<int64_t> by_degree(graph);
    return !by_degree.run([&] { return by_degree.is_slow(); });
  };
  EXPECT_FALSE(is_slow(n, grid));
  EXPECT_TRUE(is_slow(n, net));
  // What is left without the leaves takes no time.
  EXPECT_FALSE(is_slow(n + hubs * links, leaves));
}

// Wherever another thread is when a process is forked, the child can solve: from the first time on,
// with a factor in a file, and where the program has METIS itself.
FRESH_CASE(forks_beside_a_solver) {
  if (std::getenv("TEST_METIS")) dlopen("libmetis.so.5", RTLD_NOW | RTLD_GLOBAL);
  dod_serv_set_num_threads(2);
  dod_serv_get_max_threads();  // while this very first call runs, nobody may fork
  const auto m = test::laplacian<double>(15, 3);
  const auto works = [&] {
    test::Solver<double> solver(2);
    solver.vazav[59] = 1;
    return solver.phase(12, m) == 0;
  };
  std::atomic<bool> enough{false};
  std::thread other([&] {
    while (!enough) works();
  });
  int right = 0;
  for (int round = 0; round < 30; ++round) {
    const pid_t child = fork();
    if (child == 0) {
      alarm(60);
      _exit(works() ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    right += status == 0;
    if (status != 0) break;
  }
  enough = true;
  other.join();
  std::exit(right == 30 ? 0 : 1);
}
TEST(OrderTest, IsFoundInForkedChildren) {
  EXPECT_EQ(run_fresh("forks_beside_a_solver").status, 0);
  EXPECT_EQ(run_fresh("forks_beside_a_solver", {{"TEST_METIS", "1"}}).status, 0);
}

}  // namespace
