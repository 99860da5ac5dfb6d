// The direct sparse solver against CHOLMOD and UMFPACK with METIS and MUMPS with Scotch, phase by
// phase, on grids with the given nodes in each direction, and on a chain of nodes, whose time
// should grow as its length. The peers run on threaded OpenBLAS; _1 is the same on one thread,
// which some of them like best.
//
// The tables of factorizations have a product of dense matrices beside them with as many
// multiplications as nested dissection of the grid itself leaves.
#include <dod/blas.h>
#include <dod/roz.h>

#include <cmath>
#include <memory>
#include <numeric>

#include "bench/kit/compare.hpp"
#include "bench/roz/solvers.hpp"
#include "core/roz/symbolic.hpp"

namespace {

using namespace bench;

// ---- The dense product.

// The nodes of a box in the order of nested dissection: its halves, then the plane between them.
void dissect(int64_t nodes, std::array<int64_t, 3> from, std::array<int64_t, 3> to,
             dod::roz::Array<int64_t>& order) {
  int widest = 0;
  for (int d = 0; d < 3; ++d) {
    if (to[d] <= from[d]) return;
    if (to[d] - from[d] > to[widest] - from[widest]) widest = d;
  }
  const int64_t middle = (from[widest] + to[widest]) / 2;
  auto left = to, right = from;
  left[widest] = middle;
  right[widest] = middle + 1;
  dissect(nodes, from, left, order);
  dissect(nodes, right, to, order);
  from[widest] = middle;
  to[widest] = middle + 1;
  for (int64_t z = from[2]; z < to[2]; ++z) {
    for (int64_t y = from[1]; y < to[1]; ++y) {
      for (int64_t x = from[0]; x < to[0]; ++x) order.push_back(x + nodes * (y + nodes * z));
    }
  }
}

std::function<void()> prepare_gemm(int64_t nodes) {
  const SparseMatrix m = bench::laplacian(nodes);
  const auto graph =
      dod::roz::graph_of(dod::roz::Pattern<int64_t>{m.n, m.ia.data(), m.ja.data(), 0, true});
  dod::roz::Array<int64_t> order;
  dissect(nodes, {0, 0, 0}, {nodes, nodes, nodes}, order);
  const double count = dod::roz::find_structure(graph, std::move(order)).multiplications;
  const auto n = int64_t(std::cbrt(count));
  return [=, a = std::vector<double>(n * n, 1), c = std::vector<double>(n * n)]() mutable {
    const double one = 1, zero = 0;
    dod_blas_dgemm("N", "N", &n, &n, &n, &one, a.data(), &n, a.data(), &n, &zero, c.data(), &n);
  };
}

// ---- Tables

std::vector<bench::Subject> subjects(SparseMatrix (*make)(int64_t), Phase phase) {
  std::vector<bench::Subject> all{subject<Ours>("ours", "", make, phase)};
  add_peers(all, make, phase);
  if (make == bench::laplacian && phase == kFactorization) {
    all.push_back({"gemm", "", prepare_gemm});
  }
  return all;
}

struct Matrix {
  const char* name;
  SparseMatrix (*make)(int64_t);
  std::vector<int64_t> nodes;

  bench::Comparison compare(const char* phase_name, Phase phase) const {
    return {std::string(name) + phase_name, nodes, subjects(make, phase)};
  }
};

const Matrix kMatrices[] = {{"laplacian", bench::laplacian, {30, 50, 80}},
                            {"three_in_a_node", bench::three_in_a_node, {20, 35}},
                            {"convection", bench::convection, {30, 50}},
                            {"stokes", bench::stokes, {14, 25}},
                            {"boundary_values", bench::boundary_values, {1000, 4000, 16000}}};

const std::vector<bench::Comparison> kComparisons = [] {
  std::vector<bench::Comparison> all;
  for (const Matrix& m : kMatrices) {
    all.push_back(m.compare("_analysis", kAnalysis));
    all.push_back(m.compare("_factorization", kFactorization));
    all.push_back(m.compare("_solve", kSolve));
  }
  return all;
}();

}  // namespace
