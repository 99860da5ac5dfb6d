// Sparse least squares against SuiteSparseQR with METIS, phase by phase; sizes are the nodes along
// each edge of a square grid of unknowns. The peer runs on threaded OpenBLAS; _1 is the same on one
// thread, which it often likes better.
#include <dod/sparse.h>

#include <memory>
#include <random>
#include <stdexcept>

#include "bench/kit/compare.hpp"

#if __has_include(<suitesparse/SuiteSparseQR_C.h>)
#include <suitesparse/SuiteSparseQR_C.h>
// Defined where the header is found. Without it the peer's class and its two subjects drop out,
// and ours is still measured alone.
#define HAS_SUITESPARSE 1
#endif

namespace {

// A matrix by compressed rows: the entries of row i lie from starts[i] up to, not including,
// starts[i + 1]. starts therefore begins with a 0 and holds rows + 1 numbers. The solvers take raw
// pointers into these vectors, so nothing may be added once a solver holds the problem.
struct LeastSquares {
  int64_t rows = 0, columns = 0;
  std::vector<int64_t> starts{0}, indices;
  std::vector<double> values, b, x;

  void add(int64_t column, double value) {
    indices.push_back(column);
    values.push_back(value);
  }
  // Closes the row made of the entries added since the last call. Entries without a call after
  // them would belong to no row.
  void end_row() {
    starts.push_back(int64_t(indices.size()));
    ++rows;
  }
  // By columns, with b and room for x.
  void finish() {
    // Reads rows and columns, so it has to come after the last row, and again whenever rows are
    // added later.
    b.assign(rows, 1);
    x.assign(columns, 0);
  }
};

// Four times as many measurements as unknowns: each sees a square of neighbours somewhere.
LeastSquares measurements(int64_t side) {
  // Gives 16 entries in a row. The side must be at least this width, or the remainders below would
  // have no valid divisor.
  constexpr int64_t kWidth = 4;
  LeastSquares made;
  made.columns = side * side;
  std::mt19937_64 random(1);
  while (made.rows < 4 * made.columns) {
    // The corner stays at least a width away from the far edges, so the square never wraps into
    // the next line of the grid. With a side of 50 it lies at 46 at most, and the last neighbour
    // at 49.
    const int64_t corner =
        int64_t(random() % (side - kWidth + 1)) * side + int64_t(random() % (side - kWidth + 1));
    for (int64_t k = 0; k < kWidth * kWidth; ++k) {
      // k counts through the square line by line: k = 6 is one line down and two to the right,
      // side + 2 from the corner. The columns of a row thus ascend, as the peer is told they do.
      // Values are whole numbers from -300 to 699.
      made.add(corner + k / kWidth * side + k % kWidth, double(random() % 1000) - 300);
    }
    made.end_row();
  }
  made.finish();
  return made;
}

// The differences between neighbours, and one of the unknowns itself.
LeastSquares gradients(int64_t side) {
  LeastSquares made;
  made.columns = side * side;
  for (int64_t node = 0; node < made.columns; ++node) {
    for (const int64_t step : {int64_t{1}, side}) {
      // The last node of a line has no right neighbour, and the last line has none below. With a
      // side of 100, node 99 skips the first step and nodes from 9900 on skip the second. That
      // leaves 2 * side * (side - 1) differences.
      if (step == 1 ? node % side + 1 == side : node + side >= made.columns) continue;
      made.add(node, -1);
      made.add(node + step, 1);
      made.end_row();
    }
  }
  // Differences stay the same when one constant is added to all unknowns, so on their own they
  // leave the columns dependent. This row pins node 0 and gives the matrix full column rank.
  made.add(0, 1);
  made.end_row();
  made.finish();
  return made;
}

// The same with sums over all unknowns, which differ in their weights.
LeastSquares gradients_and_sums(int64_t side) {
  LeastSquares made = gradients(side);
  std::mt19937_64 random(2);
  // These 200 rows are dense: with a side of 60 each has 3,600 entries, next to 7,081 rows with at
  // most two. The weights run from 0.5 to 1.499.
  for (int sum = 0; sum < 200; ++sum) {
    for (int64_t node = 0; node < made.columns; ++node) {
      made.add(node, double(random() % 1000 + 500) / 1000);
    }
    made.end_row();
  }
  // gradients() has already sized b for its own rows, so b must grow by the 200 sums.
  made.finish();
  return made;
}

// The order counts: subject() runs whatever comes before the measured phase by counting up from
// kAnalysis.
enum Phase { kAnalysis, kFactorization, kSolve };

// Keeps the problem and a handle made from its arrays. It must not be copied, since both copies
// would destroy the same handle; subject() shares it by pointer instead.
class Ours {
 public:
  // The unnamed number is the thread count of the other solver, taken here so that subject() can
  // construct both in the same way.
  Ours(LeastSquares problem, int) : p_(std::move(problem)) {
    check(dod_sparse_d_create_csr_i8(&a_, 0, p_.rows, p_.columns, p_.starts.data(),
                                     p_.starts.data() + 1, p_.indices.data(), p_.values.data()));
  }
  ~Ours() { dod_sparse_destroy_i8(a_); }
  void run(Phase phase) {
    const sparse_descr general{DOD_SPARSE_GENERAL, 0, 0};
    if (phase == kAnalysis) {
      check(dod_sparse_qr_reorder_i8(a_, &general));
    } else if (phase == kFactorization) {
      check(dod_sparse_d_qr_factorize_i8(a_, nullptr));
    } else {
      // One right-hand side by columns: b has a leading dimension of rows, x one of columns.
      check(dod_sparse_d_qr_solve_i8(DOD_SPARSE_PLAIN, a_, nullptr, DOD_SPARSE_BY_COLUMNS, 1,
                                     p_.x.data(), p_.columns, p_.b.data(), p_.rows));
    }
  }

 private:
  // Turns a failed call into an exception, so that a phase which did not work is not timed as if
  // it had.
  static void check(int32_t status) {
    if (status != 0) throw std::runtime_error("status " + std::to_string(status));
  }

  LeastSquares p_;
  sparse_handle* a_ = nullptr;
};

#ifdef HAS_SUITESPARSE
// The library's name in front of a routine's, for what only the peer's own headers declare.
#define PEER(routine) bench::function<decltype(routine)>(#routine)

class SuiteSparseQr {
 public:
  SuiteSparseQr(LeastSquares problem, int threads) : p_(std::move(problem)) {
    // Looked up by name, so the routine may be absent and is tested first. Zero threads leaves the
    // setting as it is.
    if (auto* const set = bench::function<void(int)>("openblas_set_num_threads"); set && threads) {
      set(threads);
    }
    // Has to precede all other calls that take common_.
    PEER(cholmod_l_start)(&common_);
    // Its matrices lie by columns.
    cholmod_sparse rows{.nrow = size_t(p_.columns),
                        .ncol = size_t(p_.rows),
                        .nzmax = p_.values.size(),
                        .p = p_.starts.data(),
                        .i = p_.indices.data(),
                        .nz = nullptr,
                        .x = p_.values.data(),
                        .z = nullptr,
                        .stype = 0,
                        .itype = CHOLMOD_LONG,
                        .xtype = CHOLMOD_REAL,
                        .dtype = CHOLMOD_DOUBLE,
                        .sorted = 1,
                        .packed = 1};
    // The rows of A, read as columns, describe its transpose, hence the swapped nrow and ncol
    // above. Transposing that gives A itself by columns, in storage of the library's own. The 1
    // takes the values along with the pattern.
    a_ = PEER(cholmod_l_transpose)(&rows, 1, &common_);
  }
  // The factorization and the matrix are freed through common_, so it is finished last.
  ~SuiteSparseQr() {
    PEER(SuiteSparseQR_C_free)(&factor_, &common_);
    PEER(cholmod_l_free_sparse)(&a_, &common_);
    PEER(cholmod_l_finish)(&common_);
  }
  void run(Phase phase) {
    if (phase == kAnalysis) {
      // Drops the analysis of an earlier run, which would leak when factor_ is overwritten. On the
      // first run factor_ is still null.
      PEER(SuiteSparseQR_C_free)(&factor_, &common_);
      // Analyses the pattern alone. The 1 lets the numeric phase apply its tolerance for the rank.
      factor_ = PEER(SuiteSparseQR_C_symbolic)(SPQR_ORDERING_METIS, 1, a_, &common_);
    } else if (phase == kFactorization) {
      // Fills in the factorization that the analysis left in factor_, so it can be repeated
      // without a new analysis.
      PEER(SuiteSparseQR_C_numeric)(SPQR_DEFAULT_TOL, a_, factor_, &common_);
    } else {
      // A view of p_.b as one dense column, without a copy.
      cholmod_dense b{size_t(p_.rows), 1,       size_t(p_.rows), size_t(p_.rows),
                      p_.b.data(),     nullptr, CHOLMOD_REAL,    CHOLMOD_DOUBLE};
      cholmod_dense* y = PEER(SuiteSparseQR_C_qmult)(SPQR_QTX, factor_, &b, &common_);
      cholmod_dense* x = PEER(SuiteSparseQR_C_solve)(SPQR_RETX_EQUALS_B, factor_, y, &common_);
      PEER(cholmod_l_free_dense)(&y, &common_);
      PEER(cholmod_l_free_dense)(&x, &common_);
    }
  }

 private:
  LeastSquares p_;
  cholmod_common common_ = {};
  cholmod_sparse* a_ = nullptr;
  SuiteSparseQR_C_factorization* factor_ = nullptr;
};
#endif

using Make = LeastSquares (*)(int64_t side);

// Builds the problem and the solver and runs the earlier phases before the clock matters: for
// kSolve these are analysis and factorization, for kAnalysis none. The returned function shares
// ownership of the solver and so keeps it alive.
template <class Solver>
bench::Subject subject(const char* name, const char* library, Make make, Phase phase,
                       int threads = 0) {
  return {name, library, [=](int64_t side) -> std::function<void()> {
            const auto solver = std::make_shared<Solver>(make(side), threads);
            for (int earlier = kAnalysis; earlier < phase; ++earlier) solver->run(Phase(earlier));
            return [=] { solver->run(phase); };
          }};
}

bench::Comparison compare(const char* name, std::vector<int64_t> sides, Make make, Phase phase) {
  std::vector<bench::Subject> all{subject<Ours>("ours", "", make, phase)};
#ifdef HAS_SUITESPARSE
  constexpr char kLibrary[] = "libspqr.so.2";
  all.push_back(subject<SuiteSparseQr>("spqr", kLibrary, make, phase));
  all.push_back(subject<SuiteSparseQr>("spqr_1", kLibrary, make, phase, 1));
#endif
  return {name, std::move(sides), std::move(all)};
}

// The larger ones have 200,000 rows and 50,000 columns, and 2,000,000 rows and 1,000,000 columns.
const std::vector<int64_t> kMeasured{50, 224}, kGrid{100, 1000};
// The sums are measured in one phase and at one size, 3,600 unknowns, as their dense rows make up
// nearly all entries.
const bench::Comparison kComparisons[] = {
    compare("measurements_analysis", kMeasured, measurements, kAnalysis),
    compare("measurements_factorization", kMeasured, measurements, kFactorization),
    compare("measurements_solve", kMeasured, measurements, kSolve),
    compare("gradients_analysis", kGrid, gradients, kAnalysis),
    compare("gradients_factorization", kGrid, gradients, kFactorization),
    compare("gradients_solve", kGrid, gradients, kSolve),
    compare("sums_factorization", {60}, gradients_and_sums, kFactorization)};

}  // namespace
