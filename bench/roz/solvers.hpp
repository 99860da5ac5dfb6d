// Solvers that benchmarks run phase by phase, again and again if need be.
#pragma once

#include <dod/roz.h>

#include <memory>
#include <stdexcept>

#include "bench/kit/compare.hpp"
#include "bench/roz/matrices.hpp"

#if __has_include(<dmumps_c.h>)
#include <dmumps_c.h>
#define HAS_MUMPS 1
#endif

namespace bench {

enum Phase { kAnalysis = 1, kFactorization, kSolve };

// The library's name in front of a routine's, for what only the peer's own headers declare.
#define PEER(routine) function<decltype(routine)>(#routine)

inline void run_on(int threads) {
  if (auto* const set = function<void(int)>("openblas_set_num_threads"); set && threads) {
    set(threads);
  }
}

class Ours {
 public:
  Ours(SparseMatrix matrix, int) : m_(std::move(matrix)), b_(m_.n, 1), x_(m_.n) {
    vazav_[34] = 1;  // rows count from 0
    // The peers look after zeros on the diagonal by themselves.
    if (m_.mtype == -2) vazav_[12] = vazav_[20] = 1;
  }
  ~Ours() { call(-1); }
  void run(Phase phase) { call(11 * phase); }

 protected:
  void* handle_[64] = {};
  int64_t vazav_[64] = {};

 private:
  void call(int64_t phase) {
    const int64_t one = 1, quiet = 0;
    int64_t error = 0;
    zazive_(handle_, &one, &one, &m_.mtype, &phase, &m_.n, m_.a.data(), m_.ia.data(), m_.ja.data(),
            nullptr, &one, vazav_, &quiet, b_.data(), x_.data(), &error);
    if (error != 0) throw std::runtime_error("error " + std::to_string(error));
  }

  decltype(&dod_roz_zazive) zazive_ = function<decltype(dod_roz_zazive)>("dod_roz_zazive");
  SparseMatrix m_;
  std::vector<double> b_, x_;
};

#ifdef HAS_MUMPS
class Mumps {
 public:
  Mumps(SparseMatrix matrix, int threads)
      : m_(std::move(matrix)), columns_(m_.ja.begin(), m_.ja.end()), x_(m_.n, 1) {
    run_on(threads);
    for (int64_t i = 0; i < m_.n; ++i) rows_.insert(rows_.end(), m_.ia[i + 1] - m_.ia[i], i + 1);
    for (MUMPS_INT& column : columns_) ++column;
    id_.par = 1;
    id_.sym = m_.mtype == 2 ? 1 : m_.mtype == -2 ? 2 : 0;
    id_.comm_fortran = -987654;
    job(-1);
    for (int i = 0; i < 4; ++i) id_.icntl[i] = 0;  // says nothing
    id_.icntl[6] = 3;                              // Scotch
    id_.n = MUMPS_INT(m_.n);
    id_.nnz = int64_t(m_.a.size());
    id_.irn = rows_.data();
    id_.jcn = columns_.data();
    id_.a = m_.a.data();
    id_.rhs = x_.data();
  }
  ~Mumps() { job(-2); }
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
                int threads = 0) {
  return {name, library, [=](int64_t nodes) -> std::function<void()> {
            const auto solver = std::make_shared<Solver>(make(nodes), threads);
            for (int earlier = kAnalysis; earlier < phase; ++earlier) solver->run(Phase(earlier));
            return [=] { solver->run(phase); };
          }};
}

}  // namespace bench
