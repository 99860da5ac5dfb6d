// The matrix product against the threads of other BLAS libraries, and against the machine's limit:
// as many sequential kernels as there are processors, each on matrices of its own.
#include <dod/blas.h>
#include <omp.h>

#include "bench/blas/product.hpp"
#include "bench/kit/compare.hpp"

namespace {

using bench::Product;
using bench::Shape;

// shape gives the product for a size of the table.
template <class T, class Routine>
bench::Comparison against_threads(std::string letter, std::string title, Routine*,
                                  std::vector<int64_t> sizes, Shape (*shape)(int64_t size)) {
  // This lambda may refer to the parameters, as it is used only before the function returns. The
  // one stored in the Subject outlives them and therefore copies symbol and shape.
  const auto subject = [&](const char* name, const char* library, const std::string& symbol) {
    return bench::Subject{name, library, [=](int64_t size) {
                            auto* const gemm = bench::function<Routine>(symbol.c_str());
                            return [=, p = Product<T>(shape(size))]() mutable { p.run(gemm); };
                          }};
  };
  // The unnamed pointer parameter only lets Routine be deduced; our own routine is found by name
  // like the others. For "d" and "_tall" the table is dgemm_tall and our symbol dod_blas_dgemm.
  return {letter + "gemm" + title,
          sizes,
          {subject("ours", "", "dod_blas_" + letter + "gemm"),
           subject("openblas", bench::kOpenBlasOpenMp, letter + "gemm_"),
           subject("blis", bench::kBlis, letter + "gemm_")}};
}

// One product after another by the team, and all of them at once, each by one thread.
template <class T, class Routine>
bench::Comparison against_limit(std::string letter, Routine* gemm, std::vector<int64_t> sizes) {
  return {letter + "gemm_limit",
          sizes,
          {{"ours", "",
            [=](int64_t n) {
              return [=, p = Product<T>({n, n, n})]() mutable {
                // Does as many products as the other subject, so the two times compare directly:
                // with 8 processors, 8 products each.
                for (int i = 0; i < omp_get_num_procs(); ++i) p.run(gemm);
              };
            }},
           {"limit", bench::kOpenBlas, [=](int64_t n) {
              // Comes before the parallel loop, where each thread calls the library; calls that
              // started threads of their own would compete for the processors.
              bench::function<void(int)>("openblas_set_num_threads")(1);
              auto* const kernel = bench::function<Routine>((letter + "gemm_").c_str());
              // Every processor gets its own operands and result. For doubles at n = 4000 that is
              // 3 * 128 MB each.
              return [=, p = std::vector(omp_get_num_procs(), Product<T>({n, n, n}))]() mutable {
#pragma omp parallel for schedule(static, 1)
                // Chunks of one deal the products out in turn, so a team as large as p has one
                // product per thread.
                for (size_t i = 0; i < p.size(); ++i) p[i].run(kernel);
              };
            }}}};
}

// comparisons copies these lists during initialisation, which follows the order of definition, so
// they must stay above it.
const std::vector<int64_t> kSquares{64, 100, 200, 500, 1000, 2000, 4000}, kLimits{1000, 2000, 4000},
    kThin{16, 128};

Shape square(int64_t n) { return {n, n, n}; }
Shape tall(int64_t n) { return {10000, n, 500}; }
Shape wide(int64_t n) { return {n, 10000, 500}; }
// A small result from long sums: at n = 128 each operand has 2,560,000 elements and the result
// 16,384.
Shape deep(int64_t n) { return {n, n, 20000}; }
Shape shallow(int64_t n) { return {n, n, 16}; }

// Each expansion ends in a comma, which separates the types and is allowed after the last one.
#define COMPARISONS(p, T)                                                                  \
  against_threads<T>(#p, "", dod_blas_##p##gemm, kSquares, square),                        \
      against_threads<T>(#p, "_tall", dod_blas_##p##gemm, kThin, tall),                    \
      against_threads<T>(#p, "_wide", dod_blas_##p##gemm, kThin, wide),                    \
      against_threads<T>(#p, "_deep", dod_blas_##p##gemm, {16, 128, 512}, deep),           \
      against_threads<T>(#p, "_shallow", dod_blas_##p##gemm, {1000, 2000, 4000}, shallow), \
      against_limit<T>(#p, dod_blas_##p##gemm, kLimits),
const bench::Comparison comparisons[] = {DOD_FOR_EACH_TYPE(COMPARISONS)};

}  // namespace
