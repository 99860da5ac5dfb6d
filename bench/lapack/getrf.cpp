// LU factorizations against OpenBLAS on its own threads, and beside our matrix product of the same
// order: a third of vs_gemm is the share of the product's rate that the factorization reaches.
#include <dod/lapack.h>

#include "bench/lapack/fresh.hpp"

namespace {

template <class T, class Factor, class Gemm>
struct Subjects {
  std::string routine;
  Gemm* gemm;

  // Without rows or columns given, the matrix has as many as its size says.
  bench::Subject factor(const char* name, const char* library, const std::string& symbol,
                        int64_t rows, int64_t columns) const {
    return {name, library, [=](int64_t size) {
              auto* const run = bench::function<Factor>(symbol.c_str());
              const int64_t m = rows ? rows : size, n = columns ? columns : size;
              return bench::on_fresh_copies(
                  test::random_vector<T, std::vector<T>>(m * n),
                  [=, pivots = std::vector<int64_t>(std::min(m, n))](T* a) mutable {
                    int64_t info;
                    run(&m, &n, a, &m, pivots.data(), &info);
                  });
            }};
  }
  bench::Comparison square() const {
    return {routine,
            {500, 1000, 2000, 4000, 8000},
            {factor("ours", "", "dod_lapack_" + routine, 0, 0),
             factor("openblas", bench::kOpenBlas, routine + "_", 0, 0),
             bench::matrix_product<T>(gemm)}};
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
      #p "getrf", dod_blas_##p##gemm};                                                           \
  const bench::Comparison p##_comparisons[] = {p##_subjects.square(), p##_subjects.tall(),       \
                                               p##_subjects.wide()};
DOD_FOR_EACH_TYPE(COMPARISONS)

}  // namespace
