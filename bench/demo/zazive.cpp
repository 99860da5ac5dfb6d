/*
 * Solves a sparse Laplacian system with a solver whose phases share one handle, and checks the
 * solution with the matrix.
 */
#include <dod/roz.h>

#include "bench/kit/demo.hpp"
#include "tests/roz/matrix.hpp"

namespace {

// A solver with its analysis done; runs factorize and solve.
struct Zazive : demo::Problem {
  const test::SparseMatrix<double> a = test::laplacian<double>(50, 3);
  std::vector<double> b = test::random_vector<double>(a.n), x = std::vector<double>(a.n);
  void* handle[64] = {};
  int64_t vazav[64] = {};

  // Phase 11 has to come before any 23, and -1 comes last, while handle and vazav still exist: the
  // destructor's body runs before the members go.
  Zazive() { call(11); }
  ~Zazive() { call(-1); }

  void run() override { call(23); }
  void call(int64_t phase) {
    const int64_t one = 1, quiet = 0, positive_definite = 2;
    int64_t error;
    dod_roz_zazive(handle, &one, &one, &positive_definite, &phase, &a.n, a.a.data(), a.ia.data(),
                   a.ja.data(), nullptr, &one, vazav, &quiet, b.data(), x.data(), &error);
  }

  // A x against b.
  double difference() override {
    run();
    return test::max_difference(a.times(x.data()), b);
  }
};

const demo::Row<Zazive> row("zazive", "125,000 unknowns");

}  // namespace
