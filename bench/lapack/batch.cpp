// Ten thousand LU factorizations in one call against threads that share a loop of OpenBLAS's own.
// Every run includes the copy of fresh matrices, whose time stands beside.
#include <dod/lapack_batch.h>

#include <random>

#include "bench/kit/compare.hpp"

namespace {

struct Matrices {
  int64_t n, count = 10000, square = n * n;
  std::vector<double> a = std::vector<double>(count * square), factors = a;
  std::vector<int64_t> pivots = std::vector<int64_t>(count * n), info = pivots;

  explicit Matrices(int64_t n) : n(n) {
    std::mt19937_64 random(1);
    std::uniform_real_distribution<double> in(-1, 1);
    for (double& x : a) x = in(random);
  }
  void refresh() {
#pragma omp parallel for
    for (int64_t i = 0; i < count; ++i) {
      std::copy_n(&a[i * square], square, &factors[i * square]);
    }
  }
};

template <class Run>
bench::Subject subject(const char* name, const char* library, Run run) {
  return {name, library, [=](int64_t n) {
            return [=, all = Matrices(n)]() mutable {
              all.refresh();
              run(all);
            };
          }};
}

const bench::Comparison comparison{
    "dgetrf_batch",
    {4, 16, 64},
    {subject("ours", "",
             [](Matrices& all) {
               dod_lapack_dgetrf_batch_strided(&all.n, &all.n, all.factors.data(), &all.n,
                                               &all.square, all.pivots.data(), &all.n, &all.count,
                                               all.info.data(), 0);
             }),
     subject("openblas", bench::kOpenBlas,
             [](Matrices& all) {
               using Getrf = void(const int64_t*, const int64_t*, double*, const int64_t*, int64_t*,
                                  int64_t*);
               static auto* const getrf = bench::function<Getrf>("dgetrf_");
#pragma omp parallel for
               for (int64_t i = 0; i < all.count; ++i) {
                 getrf(&all.n, &all.n, &all.factors[i * all.square], &all.n, &all.pivots[i * all.n],
                       &all.info[i]);
               }
             }),
     subject("copy", "", [](Matrices&) {})}};

}  // namespace
