// Solves and products with triangular and symmetric matrices against other BLAS libraries, beside the general
// product of the same size: square problems, and large matrices beside few vectors.
#include <dod/blas.h>

#include "bench/kit/compare.hpp"

namespace {

struct Problem {
  int64_t order, vectors;
  // Repeated solves and products leave B about as it is.
  double alpha = 1, beta = 0;
  std::vector<double> a = std::vector<double>(order * order, 1e-9), b = std::vector<double>(order * vectors, 1), c = b;

  Problem(int64_t order, int64_t vectors) : order(order), vectors(vectors) {
    for (int64_t i = 0; i < order; ++i) a[i * (order + 1)] = 1;
  }
};

using Triangular = decltype(dod_blas_dtrsm);
void triangle_left(Triangular* run, Problem& p) {
  run("L", "L", "N", "N", &p.order, &p.vectors, &p.alpha, p.a.data(), &p.order, p.b.data(), &p.order);
}
void triangle_right(Triangular* run, Problem& p) {
  run("R", "U", "N", "N", &p.vectors, &p.order, &p.alpha, p.a.data(), &p.order, p.b.data(), &p.vectors);
}
void symmetric(decltype(dod_blas_dsymm)* run, Problem& p) {
  run("L", "L", &p.order, &p.vectors, &p.alpha, p.a.data(), &p.order, p.b.data(), &p.order, &p.beta,
      p.c.data(), &p.order);
}
void general(decltype(dod_blas_dgemm)* run, Problem& p) {
  run("N", "N", &p.order, &p.vectors, &p.order, &p.alpha, p.a.data(), &p.order, p.b.data(), &p.order,
      &p.beta, p.c.data(), &p.order);
}

const std::vector<int64_t> kOrders{64, 250, 500, 1000, 2000, 4000};
const std::vector<int64_t> kLarge{1000, 4000};

// With vectors = 0 there are as many as the order.
template <class Routine>
bench::Comparison compare(const std::string& title, const std::string& routine,
                          const std::vector<int64_t>& orders, int64_t vectors,
                          void (*call)(Routine*, Problem&)) {
  const auto subject = [&](const char* name, const char* library, const std::string& symbol) {
    return bench::Subject{name, library, [=](int64_t order) {
                            auto* const run = bench::function<Routine>(symbol.c_str());
                            return [=, p = Problem(order, vectors ? vectors : order)]() mutable { call(run, p); };
                          }};
  };
  return {title, orders,
          {subject("ours", "", "dod_blas_" + routine), subject("kernel", "", "dod_blas_x" + routine),
           subject("openblas", bench::kOpenBlas, routine + "_"),
           subject("openblas_omp", bench::kOpenBlasOpenMp, routine + "_"),
           subject("blis", bench::kBlis, routine + "_")}};
}

const bench::Comparison comparisons[] = {
    compare("dgemm", "dgemm", kOrders, 0, general),
    compare("dtrsm_left", "dtrsm", kOrders, 0, triangle_left),
    compare("dtrsm_right", "dtrsm", kOrders, 0, triangle_right),
    compare("dtrmm_left", "dtrmm", kOrders, 0, triangle_left),
    compare("dtrmm_right", "dtrmm", kOrders, 0, triangle_right),
    compare("dsymm", "dsymm", kOrders, 0, symmetric),
    compare("dtrsm_left_5_vectors", "dtrsm", kLarge, 5, triangle_left),
    compare("dtrsm_left_100_vectors", "dtrsm", kLarge, 100, triangle_left),
    compare("dtrmm_left_100_vectors", "dtrmm", kLarge, 100, triangle_left),
    compare("dsymm_100_vectors", "dsymm", kLarge, 100, symmetric)};

}  // namespace
