// Ten thousand small products, solves and rank-k updates in one call, against threads that share a
// loop over the sequential kernel; products also against Eigen's matrices of fixed size.
#include <dod/blas.h>
#include <dod/core/blas.h>

#if __has_include(<eigen3/Eigen/Core>)
#include <eigen3/Eigen/Core>
#endif

#include "bench/kit/compare.hpp"

namespace {

// Runs ten thousand n x n problems, stored one after another, through a single strided call and
// through an OpenMP loop over the sequential kernel. subject builds the Problems for an order and
// returns a closure that keeps them, so c carries over from run to run. Matrix i starts at i *
// square in each array, and as no two iterations write to the same matrix, the loops need no lock.
struct Problems {
  int64_t n;
  int64_t count = 10000, square = n * n;
  double alpha = 1e-9, beta = 1;
  std::vector<double> a = std::vector<double>(count * square, 1e-9), b = a, c = a;

  Problems(int64_t n) : n(n) {
    // i counts the diagonal elements of all matrices: for n = 4, i = 6 is matrix 1, row 2, at 16 +
    // 2 * 5 = 26. The solves divide by these elements, and with 1e-9 there c would grow a
    // billionfold in each run. b and c were copied before this and keep 1e-9 throughout.
    for (int64_t i = 0; i < count * n; ++i) a[i / n * square + i % n * (n + 1)] = 1;
  }
};

bench::Subject subject(const char* name, void (*run)(Problems&)) {
  return {name, "", [=](int64_t n) { return [=, p = Problems(n)]() mutable { run(p); }; }};
}

#ifdef EIGEN_CORE_H
// p.n must equal n, which sets the strides as well as the size of the matrices.
template <int n>
void multiply_fixed(Problems& p) {
  using Square = Eigen::Matrix<double, n, n>;
#pragma omp parallel for
  for (int64_t i = 0; i < p.count; ++i) {
    const Eigen::Map<const Square> a(&p.a[i * n * n]), b(&p.b[i * n * n]);
    // c overlaps neither operand, so noalias lets Eigen add the product directly, without a
    // temporary matrix. Adding matches beta = 1 in the other subjects.
    Eigen::Map<Square>(&p.c[i * n * n]).noalias() += p.alpha * a * b;
  }
}
#endif

// A new order also needs its own case in the Eigen subject, where everything but 4 and 16 is
// treated as 64. At 64 each of the three arrays takes 10000 * 4096 * 8 bytes, about 328 MB.
const std::vector<int64_t> orders = {4, 16, 64};
const bench::Comparison comparisons[] = {
    {"dgemm_batch",
     orders,
     {subject("ours",
              [](Problems& p) {
                dod_blas_dgemm_batch_strided("N", "N", &p.n, &p.n, &p.n, &p.alpha, p.a.data(), &p.n,
                                             &p.square, p.b.data(), &p.n, &p.square, &p.beta,
                                             p.c.data(), &p.n, &p.square, &p.count);
              }),
      subject("threads",
              [](Problems& p) {
#pragma omp parallel for
                for (int64_t i = 0; i < p.count; ++i) {
                  dod_blas_xdgemm("N", "N", &p.n, &p.n, &p.n, &p.alpha, &p.a[i * p.square], &p.n,
                                  &p.b[i * p.square], &p.n, &p.beta, &p.c[i * p.square], &p.n);
                }
              }),
#ifdef EIGEN_CORE_H
      subject("eigen",
              [](Problems& p) {
                p.n == 4    ? multiply_fixed<4>(p)
                : p.n == 16 ? multiply_fixed<16>(p)
                            : multiply_fixed<64>(p);
              })
#endif
     }},
    {"dtrsm_batch",
     orders,
     {subject("ours",
              [](Problems& p) {
                // Solves in place, with c as right-hand side and solution. a is close to the
                // identity, so c hardly changes.
                dod_blas_dtrsm_batch_strided("L", "L", "N", "N", &p.n, &p.n, &p.beta, p.a.data(),
                                             &p.n, &p.square, p.c.data(), &p.n, &p.square,
                                             &p.count);
              }),
      subject("threads",
              [](Problems& p) {
#pragma omp parallel for
                for (int64_t i = 0; i < p.count; ++i) {
                  dod_blas_xdtrsm("L", "L", "N", "N", &p.n, &p.n, &p.beta, &p.a[i * p.square], &p.n,
                                  &p.c[i * p.square], &p.n);
                }
              })}},
    {"dsyrk_batch",
     orders,
     {subject("ours",
              [](Problems& p) {
                // The inner dimension is n too, so a is square here as well. Only the lower
                // triangles of c are updated.
                dod_blas_dsyrk_batch_strided("L", "N", &p.n, &p.n, &p.alpha, p.a.data(), &p.n,
                                             &p.square, &p.beta, p.c.data(), &p.n, &p.square,
                                             &p.count);
              }),
      subject("threads", [](Problems& p) {
#pragma omp parallel for
        for (int64_t i = 0; i < p.count; ++i) {
          dod_blas_xdsyrk("L", "N", &p.n, &p.n, &p.alpha, &p.a[i * p.square], &p.n, &p.beta,
                          &p.c[i * p.square], &p.n);
        }
      })}}};

}  // namespace
