// Sparse matrix times eight columns, which lie by rows or by columns, against a loop over the
// columns and the memory.
#include <dod/spblas.h>

#include "bench/spblas/matrices.hpp"

namespace {

using bench::Matrix;
constexpr int64_t kColumns = 8;

enum class Way { kByRows, kByColumns, kOneByOne };

bench::Subject product(const char* name, Way way, char transa, Matrix (*make)(int64_t)) {
  return {name, "", [=](int64_t entries) -> std::function<void()> {
            Matrix a = make(entries);
            const int64_t m = a.rows();
            if (way != Way::kByRows) {
              for (int64_t& column : a.indx) ++column;
              for (int64_t& position : a.pntr) ++position;
            }
            return [=, a = std::move(a), b = std::vector<double>(m * kColumns, 1),
                    c = std::vector<double>(m * kColumns)]() mutable {
              const double one = 1, zero = 0;
              const int64_t* const pntr = a.pntr.data();
              if (way == Way::kOneByOne) {
                for (int64_t j = 0; j < kColumns; ++j) {
                  dod_spblas_dod_dcsrmv(&transa, &m, &m, &one, "GLNF", a.val.data(), a.indx.data(),
                                        pntr, pntr + 1, &b[j * m], &zero, &c[j * m]);
                }
                return;
              }
              const bool by_rows = way == Way::kByRows;
              const int64_t leading = by_rows ? kColumns : m;
              dod_spblas_dod_dcsrmm(&transa, &m, &kColumns, &m, &one, by_rows ? "GLNC" : "GLNF",
                                    a.val.data(), a.indx.data(), pntr, pntr + 1, b.data(), &leading,
                                    &zero, c.data(), &leading);
            };
          }};
}

// The least that a product can move: A, B and C once each.
int64_t bytes(const Matrix& a) { return 16 * a.val.size() + (8 + 16 * kColumns) * a.rows(); }

bench::Comparison compare(const char* name, char transa, Matrix (*make)(int64_t)) {
  return {name,
          {10'000'000},
          {product("by_rows", Way::kByRows, transa, make),
           product("by_columns", Way::kByColumns, transa, make),
           product("one_by_one", Way::kOneByOne, transa, make), bench::copy_of(bytes, make)}};
}

const bench::Comparison comparisons[] = {
    compare("dcsrmm_poisson", 'N', bench::poisson),
    compare("dcsrmm_banded", 'N', bench::banded),
    compare("dcsrmm_power_law", 'N', bench::power_law),
    compare("dcsrmm_transposed_poisson", 'T', bench::poisson),
    compare("dcsrmm_transposed_banded", 'T', bench::banded),
    compare("dcsrmm_transposed_power_law", 'T', bench::power_law)};

}  // namespace
