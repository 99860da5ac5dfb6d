// Solvers that benchmarks run phase by phase, again and again if need be.
#pragma once

#include <dod/roz.h>

#include <memory>
#include <stdexcept>

#include "bench/kit/compare.hpp"
#include "bench/roz/matrices.hpp"

#if __has_include(<suitesparse/cholmod.h>)
#include <suitesparse/cholmod.h>
#include <suitesparse/umfpack.h>
#define HAS_SUITESPARSE 1
#endif
#if __has_include(<dmumps_c.h>)
#include <dmumps_c.h>
#define HAS_MUMPS 1
#endif

namespace bench {

// The values matter as numbers: Ours multiplies them by 11, Mumps passes them on as its job, and
// subject() counts up through them to reach the timed phase.
enum Phase { kAnalysis = 1, kFactorization, kSolve };

// The library's name in front of a routine's, for what only the peer's own headers declare.
#define PEER(routine) function<decltype(routine)>(#routine)

inline void run_on(int threads) {
  // Zero threads leaves the setting of the library as it is, and so does a lookup that gives null.
  if (auto* const set = function<void(int)>("openblas_set_num_threads"); set && threads) {
    set(threads);
  }
}

class Ours {
 public:
  // The thread count has no name because it is not used here. The right-hand sides are all ones,
  // m_.n numbers for each side, one side after the other.
  Ours(SparseMatrix matrix, int, int64_t sides)
      : sides_(sides), m_(std::move(matrix)), b_(m_.n * sides, 1), x_(b_.size()) {
    vazav_[34] = 1;  // rows count from 0
    // The peers look after zeros on the diagonal by themselves.
    if (m_.mtype == -2) vazav_[12] = vazav_[20] = 1;
  }
  ~Ours() { call(-1); }
  // A copy would hold the same pointers in handle_, and both destructors would then release them.
  Ours(const Ours&) = delete;
  // Gives 11, 22 and 33 for analysis, factorization and solve.
  void run(Phase phase) { call(11 * phase); }
  void call(int64_t phase) {
    // The routine takes its scalars by address, so even constants need a variable.
    const int64_t one = 1, quiet = 0;
    int64_t error = 0;
    zazive_(handle_, &one, &one, &m_.mtype, &phase, &m_.n, m_.a.data(), m_.ia.data(), m_.ja.data(),
            nullptr, &sides_, vazav_, &quiet, b_.data(), x_.data(), &error);
    check(error);
  }

 protected:
  // A derived class can point this at another routine with the same signature; every call, the one
  // in the destructor included, goes through it.
  decltype(&dod_roz_zazive) zazive_ = dod_roz_zazive;
  // Starts as zeros and is handed to each call, which is how a factorization finds the analysis
  // before it.
  void* handle_[64] = {};
  int64_t vazav_[64] = {};
  int64_t sides_;
  // Must stay declared before b_ and x_: members are initialized in the order of their
  // declaration, and the size of b_ is read from m_.n.
  SparseMatrix m_;
  std::vector<double> b_, x_;

  static void check(int64_t error) {
    if (error != 0) throw std::runtime_error("error " + std::to_string(error));
  }
};

#ifdef HAS_SUITESPARSE
class Cholmod {
 public:
  Cholmod(SparseMatrix matrix, int threads, int64_t sides)
      : m_(std::move(matrix)), sides_(sides), x_(m_.n * sides, 1) {
    run_on(threads);
    // Fills common_ with defaults, so it has to come before the settings below.
    PEER(cholmod_l_start)(&common_);
    // With one method CHOLMOD tries only method[0], here METIS, and does not compare orderings.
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
    // The factor goes first because freeing it still needs common_, which the next call closes.
    PEER(cholmod_l_free_factor)(&factor_, &common_);
    PEER(cholmod_l_finish)(&common_);
  }
  void run(Phase phase) {
    if (phase == kAnalysis) {
      // Analysis runs again and again, and each run allocates a new factor. The first time the
      // pointer is null, which CHOLMOD accepts.
      PEER(cholmod_l_free_factor)(&factor_, &common_);
      factor_ = PEER(cholmod_l_analyze)(&a_, &common_);
    } else if (phase == kFactorization) {
      // Fills factor_ in place, so it can be repeated after a single analysis.
      PEER(cholmod_l_factorize)(&a_, factor_, &common_);
    } else {
      // Only a header around x_, which holds the ones of the right-hand sides in spite of its
      // name. The solution comes back in a new matrix that is freed at once, so each solve starts
      // from the same numbers.
      cholmod_dense b{size_t(m_.n), size_t(sides_), x_.size(),    size_t(m_.n),
                      x_.data(),    nullptr,        CHOLMOD_REAL, CHOLMOD_DOUBLE};
      cholmod_dense* x = PEER(cholmod_l_solve)(CHOLMOD_A, factor_, &b, &common_);
      PEER(cholmod_l_free_dense)(&x, &common_);
    }
  }

 private:
  SparseMatrix m_;
  int64_t sides_;
  std::vector<double> x_;
  cholmod_common common_ = {};
  cholmod_sparse a_ = {};
  cholmod_factor* factor_ = nullptr;
};

class Umfpack {
 public:
  Umfpack(SparseMatrix matrix, int threads, int64_t sides)
      : m_(std::move(matrix)), b_(m_.n * sides, 1), x_(b_.size()) {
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
      // Frees the result of the run before; UMFPACK sets the pointer to null and ignores one that
      // is null already.
      PEER(umfpack_dl_free_symbolic)(&symbolic_);
      PEER(umfpack_dl_symbolic)(m_.n, m_.n, ia, ja, m_.a.data(), &symbolic_, control_, info);
    } else if (phase == kFactorization) {
      PEER(umfpack_dl_free_numeric)(&numeric_);
      PEER(umfpack_dl_numeric)(ia, ja, m_.a.data(), symbolic_, &numeric_, control_, info);
    } else {
      // It knows only one right-hand side.
      for (size_t at = 0; at < b_.size(); at += m_.n) {
        // UMFPACK reads the arrays as columns, but they hold rows, so what it factorized is the
        // transpose. Solving with the transpose of that gives the solution for the matrix itself.
        PEER(umfpack_dl_solve)
        (UMFPACK_At, ia, ja, m_.a.data(), &x_[at], &b_[at], numeric_, control_, info);
      }
    }
  }

 private:
  SparseMatrix m_;
  std::vector<double> b_, x_;
  double control_[UMFPACK_CONTROL];
  void *symbolic_ = nullptr, *numeric_ = nullptr;
};
#endif

#ifdef HAS_MUMPS
class Mumps {
 public:
  Mumps(SparseMatrix matrix, int threads, int64_t sides)
      : m_(std::move(matrix)), columns_(m_.ja.begin(), m_.ja.end()), x_(m_.n * sides, 1) {
    run_on(threads);
    // MUMPS wants a row number for each entry, counted from 1. Row starts 0, 3, 5 become 1, 1, 1,
    // 2, 2.
    for (int64_t i = 0; i < m_.n; ++i) rows_.insert(rows_.end(), m_.ia[i + 1] - m_.ia[i], i + 1);
    for (MUMPS_INT& column : columns_) ++column;
    id_.par = 1;
    // For MUMPS 1 is symmetric positive definite, 2 is general symmetric and 0 is unsymmetric.
    id_.sym = m_.mtype == 2 ? 1 : m_.mtype == -2 ? 2 : 0;
    id_.comm_fortran = -987654;
    // Creates the instance from par, sym and the communicator, which must be set by now, and
    // writes the default controls, so those below have to come after it.
    job(-1);
    for (int i = 0; i < 4; ++i) id_.icntl[i] = 0;  // says nothing
    // This is ICNTL(7) in the numbering of MUMPS, which counts from 1.
    id_.icntl[6] = 3;                              // Scotch
    id_.n = MUMPS_INT(m_.n);
    id_.nnz = int64_t(m_.a.size());
    id_.irn = rows_.data();
    id_.jcn = columns_.data();
    id_.a = m_.a.data();
    // MUMPS writes the solution over the right-hand side, so x_ serves as both.
    id_.rhs = x_.data();
    id_.nrhs = MUMPS_INT(sides);
    id_.lrhs = id_.n;
  }
  ~Mumps() { job(-2); }
  // Jobs 1, 2 and 3 of MUMPS are analysis, factorization and solve, the same numbers as in Phase.
  void run(Phase phase) { job(phase); }

 protected:
  DMUMPS_STRUC_C id_ = {};

 private:
  void job(int job) {
    id_.job = job;
    PEER(dmumps_c)(&id_);
  }

  SparseMatrix m_;
  std::vector<MUMPS_INT> rows_, columns_;
  std::vector<double> x_;
};
#endif

template <class Solver>
Subject subject(const char* name, const char* library, SparseMatrix (*make)(int64_t), Phase phase,
                int threads = 0, int64_t sides = 1) {
  return {name, library, [=](int64_t nodes) -> std::function<void()> {
            // Shared because std::function must be copyable and a solver such as Ours is not.
            const auto solver = std::make_shared<Solver>(make(nodes), threads, sides);
            // Runs what the timed phase builds on, outside the timing. For kSolve that is
            // kAnalysis and then kFactorization; for kAnalysis it is nothing.
            for (int earlier = kAnalysis; earlier < phase; ++earlier) solver->run(Phase(earlier));
            return [=] { solver->run(phase); };
          }};
}

// Those that solve such a matrix, on all threads and, with _1, on one.
inline void add_peers(std::vector<Subject>& all, SparseMatrix (*make)(int64_t), Phase phase,
                      int64_t sides = 1) {
  // The last parameter only carries the type of the solver; the null pointers passed for it are
  // never followed.
  const auto add = [&]<class Solver>(const char* name, const char* library, const Solver*) {
    all.push_back(subject<Solver>(name, library, make, phase, 0, sides));
    all.push_back(
        subject<Solver>((std::string(name) + "_1").c_str(), library, make, phase, 1, sides));
  };
#ifdef HAS_SUITESPARSE
  // A tiny matrix is made just to read its type. Type 2 gets CHOLMOD and type 11 UMFPACK, while
  // any other, such as -2, is left to MUMPS.
  const int64_t mtype = make(2).mtype;
  if (mtype == 2) add("cholmod", "libcholmod.so.3", static_cast<Cholmod*>(nullptr));
  if (mtype == 11) add("umfpack", "libumfpack.so.5", static_cast<Umfpack*>(nullptr));
#endif
#ifdef HAS_MUMPS
  add("mumps", "libdmumps_seq.so", static_cast<Mumps*>(nullptr));
#endif
}

}  // namespace bench
