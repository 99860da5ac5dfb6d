// The direct sparse solver against CHOLMOD and UMFPACK with METIS and MUMPS with Scotch, phase by
// phase, on grids with the given nodes in each direction. The peers run on threaded OpenBLAS; _1 is
// the same on one thread, which some of them like best.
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

#if __has_include(<suitesparse/cholmod.h>)
#include <suitesparse/cholmod.h>
#include <suitesparse/umfpack.h>
#define HAS_SUITESPARSE 1
#endif

namespace {

using namespace bench;

#ifdef HAS_SUITESPARSE
class Cholmod {
 public:
  Cholmod(SparseMatrix matrix, int threads) : m_(std::move(matrix)), x_(m_.n, 1) {
    run_on(threads);
    PEER(cholmod_l_start)(&common_);
    common_.nmethods = 1;
    common_.method[0].ordering = CHOLMOD_METIS;
    common_.supernodal = CHOLMOD_SUPERNODAL;
    // The rows of the upper triangle are the columns of the lower one.
    a_ = {.nrow = size_t(m_.n),
          .ncol = size_t(m_.n),
          .nzmax = m_.a.size(),
          .p = m_.ia.data(),
          .i = m_.ja.data(),
          .nz = nullptr,
          .x = m_.a.data(),
          .z = nullptr,
          .stype = -1,
          .itype = CHOLMOD_LONG,
          .xtype = CHOLMOD_REAL,
          .dtype = CHOLMOD_DOUBLE,
          .sorted = 1,
          .packed = 1};
  }
  ~Cholmod() {
    PEER(cholmod_l_free_factor)(&factor_, &common_);
    PEER(cholmod_l_finish)(&common_);
  }
  void run(Phase phase) {
    if (phase == kAnalysis) {
      PEER(cholmod_l_free_factor)(&factor_, &common_);
      factor_ = PEER(cholmod_l_analyze)(&a_, &common_);
    } else if (phase == kFactorization) {
      PEER(cholmod_l_factorize)(&a_, factor_, &common_);
    } else {
      cholmod_dense b{size_t(m_.n), 1,       size_t(m_.n), size_t(m_.n),
                      x_.data(),    nullptr, CHOLMOD_REAL, CHOLMOD_DOUBLE};
      cholmod_dense* x = PEER(cholmod_l_solve)(CHOLMOD_A, factor_, &b, &common_);
      PEER(cholmod_l_free_dense)(&x, &common_);
    }
  }

 private:
  SparseMatrix m_;
  std::vector<double> x_;
  cholmod_common common_ = {};
  cholmod_sparse a_ = {};
  cholmod_factor* factor_ = nullptr;
};

class Umfpack {
 public:
  Umfpack(SparseMatrix matrix, int threads) : m_(std::move(matrix)), b_(m_.n, 1), x_(m_.n) {
    run_on(threads);
    PEER(umfpack_dl_defaults)(control_);
    control_[UMFPACK_ORDERING] = UMFPACK_ORDERING_METIS;
  }
  ~Umfpack() {
    PEER(umfpack_dl_free_numeric)(&numeric_);
    PEER(umfpack_dl_free_symbolic)(&symbolic_);
  }
  void run(Phase phase) {
    double info[UMFPACK_INFO];
    const SuiteSparse_long *const ia = m_.ia.data(), *const ja = m_.ja.data();
    if (phase == kAnalysis) {
      PEER(umfpack_dl_free_symbolic)(&symbolic_);
      PEER(umfpack_dl_symbolic)(m_.n, m_.n, ia, ja, m_.a.data(), &symbolic_, control_, info);
    } else if (phase == kFactorization) {
      PEER(umfpack_dl_free_numeric)(&numeric_);
      PEER(umfpack_dl_numeric)(ia, ja, m_.a.data(), symbolic_, &numeric_, control_, info);
    } else {
      PEER(umfpack_dl_solve)
      (UMFPACK_At, ia, ja, m_.a.data(), x_.data(), b_.data(), numeric_, control_, info);
    }
  }

 private:
  SparseMatrix m_;
  std::vector<double> b_, x_;
  double control_[UMFPACK_CONTROL];
  void *symbolic_ = nullptr, *numeric_ = nullptr;
};
#endif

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
  const int64_t mtype = make(2).mtype;
  std::vector<bench::Subject> all{subject<Ours>("ours", "", make, phase)};
#ifdef HAS_SUITESPARSE
  if (mtype == 2) {
    all.push_back(subject<Cholmod>("cholmod", "libcholmod.so.3", make, phase));
    all.push_back(subject<Cholmod>("cholmod_1", "libcholmod.so.3", make, phase, 1));
  } else if (mtype == 11) {
    all.push_back(subject<Umfpack>("umfpack", "libumfpack.so.5", make, phase));
    all.push_back(subject<Umfpack>("umfpack_1", "libumfpack.so.5", make, phase, 1));
  }
#endif
#ifdef HAS_MUMPS
  all.push_back(subject<Mumps>("mumps", "libdmumps_seq.so", make, phase));
  all.push_back(subject<Mumps>("mumps_1", "libdmumps_seq.so", make, phase, 1));
#endif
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
                            {"stokes", bench::stokes, {14, 25}}};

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
