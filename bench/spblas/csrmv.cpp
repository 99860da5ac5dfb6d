// Sparse matrix times vector against a plain loop whose rows are shared evenly, compiled for the
// processor, and against the memory.
#include <dod/spblas.h>

#include "bench/spblas/matrices.hpp"

namespace {

using bench::Matrix;

bench::Subject ours(const char* name, char transa, Matrix (*make)(int64_t)) {
  return {name, "", [=](int64_t entries) -> std::function<void()> {
            Matrix a = make(entries);
            const int64_t m = a.rows();
            // x and y both have m elements, which fits either value of transa because the matrix
            // is square.
            return [=, a = std::move(a), x = std::vector<double>(m, 1),
                    y = std::vector<double>(m)]() mutable {
              const double one = 1, zero = 0;
              dod_spblas_dod_dcsrmv(&transa, &m, &m, &one, "GLNC", a.val.data(), a.indx.data(),
                                    a.pntr.data(), a.pntr.data() + 1, x.data(), &zero, y.data());
            };
          }};
}

bench::Subject even_rows(Matrix (*make)(int64_t)) {
  return {"even_rows", "", [=](int64_t entries) -> std::function<void()> {
            Matrix a = make(entries);
            const int64_t m = a.rows();
            return [=, a = std::move(a), x = std::vector<double>(m, 1),
                    y = std::vector<double>(m)]() mutable {
#pragma omp parallel for
              // Threads share rows, not entries. In the power-law matrix the first rows are the
              // longest: of 20,000,000 entries row 0 has about 1.4 million, against about 10 in an
              // average row, so the thread that gets it has far more to do.
              for (int64_t i = 0; i < m; ++i) {
                double sum = 0;
                // The sum is kept in a local variable, so that y[i] is written once for each row
                // instead of once for each entry.
                for (int64_t k = a.pntr[i]; k < a.pntr[i + 1]; ++k) sum += a.val[k] * x[a.indx[k]];
                y[i] = sum;
              }
            };
          }};
}

// An entry is a value and an index. A row adds its pointer and one element each of x and y.
int64_t bytes(const Matrix& a) { return 16 * a.val.size() + 24 * a.rows(); }

// With the transposed product, which writes to the whole vector from every thread, for comparison.
bench::Comparison compare(const char* name, Matrix (*make)(int64_t)) {
  return {name,
          {10'000, 60'000, 500'000, 4'000'000, 20'000'000},
          {ours("ours", 'N', make), even_rows(make), bench::copy_of(bytes, make),
           ours("transposed", 'T', make)}};
}

const bench::Comparison comparisons[] = {compare("dcsrmv_poisson", bench::poisson),
                                         compare("dcsrmv_banded", bench::banded),
                                         compare("dcsrmv_power_law", bench::power_law)};

}  // namespace
