// Symmetric rank-k and rank-2k updates against other BLAS libraries, beside the general product,
// which does twice the work of the first and as much as the second.
#include <dod/blas.h>

#include "bench/kit/compare.hpp"

namespace {

struct Problem {
  int64_t n, k;
  double alpha = 1, beta = 0;
  std::vector<double> a = std::vector<double>(n * k, 0.5), b = std::vector<double>(n * k, 0.25),
                      c = std::vector<double>(n * n);
};

void rank_k(decltype(dod_blas_dsyrk)* run, Problem& p) {
  run("L", "N", &p.n, &p.k, &p.alpha, p.a.data(), &p.n, &p.beta, p.c.data(), &p.n);
}
void rank_k_upper(decltype(dod_blas_dsyrk)* run, Problem& p) {
  run("U", "T", &p.n, &p.k, &p.alpha, p.a.data(), &p.k, &p.beta, p.c.data(), &p.n);
}
void rank_2k(decltype(dod_blas_dsyr2k)* run, Problem& p) {
  run("L", "N", &p.n, &p.k, &p.alpha, p.a.data(), &p.n, p.b.data(), &p.n, &p.beta, p.c.data(),
      &p.n);
}
void general(decltype(dod_blas_dgemm)* run, Problem& p) {
  run("N", "T", &p.n, &p.n, &p.k, &p.alpha, p.a.data(), &p.n, p.b.data(), &p.n, &p.beta, p.c.data(),
      &p.n);
}

// With the given inner dimension, or one that is the order.
template <class Routine>
bench::Comparison compare(const std::string& routine, void (*call)(Routine*, Problem&),
                          const std::string& variant = "",
                          std::vector<int64_t> orders = {64, 200, 500, 1000, 2000, 4000},
                          int64_t depth = 0) {
  return bench::compare_blas<Routine>(
      routine, orders,
      [=](Routine* run, int64_t n) {
        return [=, p = Problem{n, depth ? depth : n}]() mutable { call(run, p); };
      },
      variant);
}

const bench::Comparison comparisons[] = {compare("dgemm", general),
                                         compare("dsyrk", rank_k),
                                         compare("dsyrk", rank_k_upper, "_upper"),
                                         compare("dsyr2k", rank_2k),
                                         compare("dsyrk", rank_k, "_deep", {60, 200}, 100000),
                                         compare("dsyrk", rank_k, "_flat", {2000, 4000}, 300)};

}  // namespace
