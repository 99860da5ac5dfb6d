// Sparse matrix times eight columns, which lie by rows or by columns, against the memory.
#include <dod/spblas.h>

#include "bench/spblas/matrices.hpp"

namespace {

using bench::Matrix;
constexpr int64_t kColumns = 8;

bench::Subject product(const char* name, bool by_rows, Matrix (*make)(int64_t)) {
  return {name, "", [=](int64_t entries) -> std::function<void()> {
            Matrix a = make(entries);
            const int64_t m = a.rows();
            if (!by_rows) {
              for (int64_t& column : a.indx) ++column;
              for (int64_t& position : a.pntr) ++position;
            }
            return [=, a = std::move(a), b = std::vector<double>(m * kColumns, 1),
                    c = std::vector<double>(m * kColumns)]() mutable {
              const int64_t leading = by_rows ? kColumns : m;
              const double one = 1, zero = 0;
              dod_spblas_dod_dcsrmm("N", &m, &kColumns, &m, &one, by_rows ? "GLNC" : "GLNF",
                                    a.val.data(), a.indx.data(), a.pntr.data(), a.pntr.data() + 1,
                                    b.data(), &leading, &zero, c.data(), &leading);
            };
          }};
}

int64_t bytes(const Matrix& a) { return 16 * a.val.size() + (8 + 16 * kColumns) * a.rows(); }

bench::Comparison compare(const char* name, Matrix (*make)(int64_t)) {
  return {name,
          {10'000'000},
          {product("by_rows", true, make), product("by_columns", false, make),
           bench::copy_of(bytes, make)}};
}

const bench::Comparison comparisons[] = {compare("dcsrmm_poisson", bench::poisson),
                                         compare("dcsrmm_banded", bench::banded),
                                         compare("dcsrmm_power_law", bench::power_law)};

}  // namespace
