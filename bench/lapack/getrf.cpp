// LU factorizations against OpenBLAS on its own threads, and beside our matrix product of the same
// order. Every run includes the copy of a fresh matrix, whose time stands beside: a third of gemm_s
// / (ours_s - copy_s) is the share of the product's rate that the factorization reaches.
#include <dod/blas.h>
#include <dod/lapack.h>

#include <random>

#include "bench/kit/compare.hpp"

namespace {

template <class T>
std::vector<T> random_matrix(int64_t elements) {
  std::mt19937_64 random(1);
  std::uniform_real_distribution<double> in(-1, 1);
  std::vector<T> a(elements);
  for (T& x : a) x = T(in(random));
  return a;
}

template <class T, class Factor, class Gemm>
struct Subjects {
  std::string routine, gemm;

  // Without rows or columns given, the matrix has as many as its size says.
  bench::Subject factor(const char* name, const char* library, const std::string& symbol,
                        int64_t rows, int64_t columns) const {
    return {name, library, [=](int64_t size) {
              auto* const run = bench::function<Factor>(symbol.c_str());
              const int64_t m = rows ? rows : size, n = columns ? columns : size;
              return [=, a = random_matrix<T>(m * n), work = std::vector<T>(m * n),
                      pivots = std::vector<int64_t>(std::min(m, n))]() mutable {
                int64_t info;
                std::copy(a.begin(), a.end(), work.begin());
                run(&m, &n, work.data(), &m, pivots.data(), &info);
              };
            }};
  }
  bench::Subject product() const {
    return {"gemm", "", [symbol = "dod_blas_" + gemm](int64_t n) {
              auto* const run = bench::function<Gemm>(symbol.c_str());
              return [=, a = random_matrix<T>(n * n), c = std::vector<T>(n * n)]() mutable {
                const T one(1), zero(0);
                run("N", "N", &n, &n, &n, &one, a.data(), &n, a.data(), &n, &zero, c.data(), &n);
              };
            }};
  }
  bench::Subject copy() const {
    return {"copy", "", [](int64_t n) {
              return [a = random_matrix<T>(n * n), work = std::vector<T>(n * n)]() mutable {
                std::copy(a.begin(), a.end(), work.begin());
              };
            }};
  }
  bench::Comparison square() const {
    return {routine,
            {500, 1000, 2000, 4000, 8000},
            {factor("ours", "", "dod_lapack_" + routine, 0, 0),
             factor("openblas", bench::kOpenBlas, routine + "_", 0, 0), product(), copy()}};
  }
  bench::Comparison tall() const {
    return {routine + "_200_columns",
            {1000, 20000},
            {factor("ours", "", "dod_lapack_" + routine, 0, 200),
             factor("openblas", bench::kOpenBlas, routine + "_", 0, 200)}};
  }
  bench::Comparison wide() const {
    return {routine + "_10_rows",
            {10000, 1000000},
            {factor("ours", "", "dod_lapack_" + routine, 10, 0),
             factor("openblas", bench::kOpenBlas, routine + "_", 10, 0)}};
  }
};

#define COMPARISONS(p, T)                                                                        \
  const Subjects<T, decltype(dod_lapack_##p##getrf), decltype(dod_blas_##p##gemm)> p##_subjects{ \
      #p "getrf", #p "gemm"};                                                                    \
  const bench::Comparison p##_comparisons[] = {p##_subjects.square(), p##_subjects.tall(),       \
                                               p##_subjects.wide()};
DOD_FOR_EACH_TYPE(COMPARISONS)

}  // namespace
