// Sparse matrix times a few columns, which lie by rows or by columns, against a loop over the
// columns and the memory.
#include <dod/spblas.h>

#include "bench/spblas/matrices.hpp"

namespace {

using bench::Matrix;

// The way decides the base of the indices, too: kByRows counts from 0, the other two from 1.
enum class Way { kByRows, kByColumns, kOneByOne };

bench::Subject product(const char* name, Way way, char transa, Matrix (*make)(int64_t),
                       int64_t columns) {
  return {name, "", [=](int64_t entries) -> std::function<void()> {
            Matrix a = make(entries);
            const int64_t m = a.rows();
            // The last letter of the descriptor sets the base of the indices and the layout of the
            // dense matrices together: C means from 0 and by rows, F from 1 and by columns. The
            // indices must therefore be shifted before dense matrices can lie by columns.
            if (way != Way::kByRows) {
              for (int64_t& column : a.indx) ++column;
              for (int64_t& position : a.pntr) ++position;
            }
            // The function owns its arrays and is mutable because it writes to c. Pointers into
            // them are taken inside the call, since a copy of the function has arrays at other
            // addresses.
            return [=, a = std::move(a), b = std::vector<double>(m * columns, 1),
                    c = std::vector<double>(m * columns)]() mutable {
              const double one = 1, zero = 0;
              const int64_t* const pntr = a.pntr.data();
              if (way == Way::kOneByOne) {
                // Column j begins at j * m in both b and c. The matrix is square, so this also
                // holds for the transposed product.
                for (int64_t j = 0; j < columns; ++j) {
                  dod_spblas_dod_dcsrmv(&transa, &m, &m, &one, "GLNF", a.val.data(), a.indx.data(),
                                        pntr, pntr + 1, &b[j * m], &zero, &c[j * m]);
                }
                return;
              }
              const bool by_rows = way == Way::kByRows;
              // Element (i, j) lies at i * columns + j by rows and at i + j * m by columns, so the
              // step between neighbouring rows or columns is the length of the other dimension.
              const int64_t leading = by_rows ? columns : m;
              dod_spblas_dod_dcsrmm(&transa, &m, &columns, &m, &one, by_rows ? "GLNC" : "GLNF",
                                    a.val.data(), a.indx.data(), pntr, pntr + 1, b.data(), &leading,
                                    &zero, c.data(), &leading);
            };
          }};
}

// The least that a product can move: A, B and C once each.
int64_t bytes(const Matrix& a, int64_t columns) {
  // An entry has a value and an index, a row one pointer and a number of B and of C for each
  // column. With seven entries and 8 columns that is 7 * 16 + 8 + 128 = 248 bytes a row.
  return 16 * a.val.size() + (8 + 16 * columns) * a.rows();
}

bench::Comparison compare(const char* name, char transa, Matrix (*make)(int64_t),
                          int64_t columns = 8, int64_t entries = 10'000'000) {
  return {name,
          {entries},
          {product("by_rows", Way::kByRows, transa, make, columns),
           product("by_columns", Way::kByColumns, transa, make, columns),
           product("one_by_one", Way::kOneByOne, transa, make, columns),
           bench::copy_of([=](const Matrix& a) { return bytes(a, columns); }, make)}};
}

const bench::Comparison comparisons[] = {
    compare("dcsrmm_poisson", 'N', bench::poisson), compare("dcsrmm_banded", 'N', bench::banded),
    compare("dcsrmm_power_law", 'N', bench::power_law),
    compare("dcsrmm_transposed_poisson", 'T', bench::poisson),
    compare("dcsrmm_transposed_banded", 'T', bench::banded),
    compare("dcsrmm_transposed_power_law", 'T', bench::power_law),
    // Fewer columns than the registers hold, and a matrix that the caches do.
    compare("dcsrmm_2_columns", 'N', bench::banded, 2, 1'000'000),
    compare("dcsrmm_3_columns", 'N', bench::banded, 3, 1'000'000),
    compare("dcsrmm_7_columns", 'N', bench::banded, 7, 1'000'000)};

}  // namespace
