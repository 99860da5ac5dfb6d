// Products of sparse matrices, A A and R A R^T, against GraphBLAS and the two passes of textbooks.
#include "bench/sparse/products.hpp"

namespace {

using bench::Make;

// On one thread: first the number of entries of each row, then the entries.
bench::Matrix two_passes(const bench::Matrix& a) {
  // The matrix must be square, since its column indices are used as row numbers in each_term and
  // as places in last.
  const int64_t n = a.rows();
  bench::Matrix c;
  c.pntr.resize(n + 1);
  // In the first pass this is the last row that counted a column. Comparing with the current row
  // spares clearing the array after each one.
  std::vector<int64_t> last(n, -1);
  // Visits each product of an entry (row, k) with an entry (k, column). A column comes up once for
  // every k that leads to it, so callers have to merge repeats.
  const auto each_term = [&](int64_t row, const auto& visit) {
    for (int64_t i = a.pntr[row]; i < a.pntr[row + 1]; ++i) {
      for (int64_t j = a.pntr[a.indx[i]]; j < a.pntr[a.indx[i] + 1]; ++j) {
        visit(a.indx[j], a.val[i] * a.val[j]);
      }
    }
  };
  for (int64_t row = 0; row < n; ++row) {
    int64_t count = 0;
    each_term(row, [&](int64_t column, double) {
      // Counts a column only at its first term in this row: terms in columns 4, 1, 4 bring the
      // count to 1, 2, 2.
      count += last[column] != row;
      last[column] = row;
    });
    c.pntr[row + 1] = c.pntr[row] + count;
  }
  c.indx.resize(c.pntr[n]);
  c.val.resize(c.pntr[n]);
  // From here on last holds positions in c instead of row numbers, and leftovers of the first pass
  // could be taken for positions.
  std::fill(last.begin(), last.end(), -1);
  for (int64_t row = 0; row < n; ++row) {
    int64_t next = c.pntr[row];
    each_term(row, [&](int64_t column, double value) {
      // A position before the start of this row is from an earlier one, or is -1, so the column is
      // new here. If the row starts at 10 and last[4] is 7, the first term in column 4 opens entry
      // 10 and later ones are added to it. Columns thus stay in the order of their first terms,
      // not sorted.
      if (last[column] < c.pntr[row]) {
        last[column] = next;
        c.indx[next] = column;
        c.val[next++] = value;
      } else {
        c.val[last[column]] += value;
      }
    });
  }
  return c;
}

std::vector<bench::Subject> squares(Make make) {
  std::vector<bench::Subject> all = {{"ours", "", [=](int64_t entries) -> std::function<void()> {
                                        bench::Matrix a = make(entries);
                                        // Read before the matrix is moved away below.
                                        const int64_t n = a.rows();
                                        sparse_handle* const handle =
                                            bench::handle_of(std::move(a), n);
                                        return [=] {
                                          sparse_handle* c = nullptr;
                                          dod_sparse_spmm_i8(DOD_SPARSE_PLAIN, handle, handle, &c);
                                          dod_sparse_destroy_i8(c);
                                        };
                                      }}};
  all.push_back({"two_passes", "", [=](int64_t entries) -> std::function<void()> {
                   // The matrix is made while preparing and kept inside the function, so only the
                   // product is timed.
                   return [a = make(entries)] { two_passes(a); };
                 }});
#ifdef HAS_GRAPHBLAS
  all.push_back({"graphblas", bench::kGraphBlas, [=](int64_t entries) -> std::function<void()> {
                   const bench::Matrix made = make(entries);
                   const GrB_Matrix a = bench::graphblas_matrix(made, made.rows());
                   return [=, n = GrB_Index(made.rows())] {
                     GrB_Matrix c = bench::graphblas_matrix(n, n);
                     PEER(GrB_mxm)
                     (c, nullptr, nullptr,
                      bench::graphblas_object<GrB_Semiring>("GrB_PLUS_TIMES_SEMIRING_FP64"), a, a,
                      nullptr);
                     // Without the wait GraphBLAS could leave the product undone, and the time
                     // would not include it.
                     PEER(GrB_Matrix_wait)(c, GrB_MATERIALIZE);
                     PEER(GrB_Matrix_free)(&c);
                   };
                 }});
#endif
  return all;
}

std::vector<bench::Subject> triple_products(Make make) {
  std::vector<bench::Subject> all = {
      {"ours", "", [=](int64_t entries) -> std::function<void()> {
         bench::Matrix made = make(entries);
         const int64_t n = made.rows();
         sparse_handle* const a = bench::handle_of(std::move(made), n);
         sparse_handle* const r = bench::handle_of(bench::restriction(n), n);
         sparse_handle* turned = nullptr;
         // R is transposed once while preparing, so the time covers the two products alone.
         dod_sparse_convert_csr_i8(r, DOD_SPARSE_TRANSPOSED, &turned);
         return [=] {
           sparse_handle *once = nullptr, *twice = nullptr;
           // First R A, then that times the transpose of R. The intermediate result is needed
           // until the second product is done.
           dod_sparse_spmm_i8(DOD_SPARSE_PLAIN, r, a, &once);
           dod_sparse_spmm_i8(DOD_SPARSE_PLAIN, once, turned, &twice);
           dod_sparse_destroy_i8(once);
           dod_sparse_destroy_i8(twice);
         };
       }}};
#ifdef HAS_GRAPHBLAS
  all.push_back(bench::graphblas_triple_product(make));
#endif
  return all;
}

// Each pixel of a picture with those above and below it, at a distance that hashes badly.
bench::Matrix pixel_columns(int64_t entries) {
  constexpr int64_t kWidth = 987, kHalf = 30;
  bench::Matrix a;
  // A full row has 61 entries, and the rows are rounded to whole multiples of the width, at least
  // one: 10,000,000 entries give 167 · 987 = 164,829 rows, and 300 give 987, where each row holds
  // only its diagonal.
  const int64_t rows = (entries / (2 * kHalf + 1) / kWidth + 1) * kWidth;
  for (int64_t row = 0; row < rows; ++row) {
    // Goes through the columns in rising order, up to 30 · 987 = 29,610 away on either side; rows
    // near the edges lose those that fall outside.
    for (int64_t column = row - kHalf * kWidth; column <= row + kHalf * kWidth; column += kWidth) {
      if (column >= 0 && column < rows) a.add(column, 1);
    }
    a.end_row();
  }
  return a;
}

const std::vector<int64_t> sizes = {300, 17'000, 1'000'000, 10'000'000};
const bench::Comparison comparisons[] = {
    {"square_poisson", sizes, squares(bench::poisson)},
    {"square_banded", sizes, squares(bench::banded)},
    {"square_random", sizes, squares(bench::random_rows)},
    {"square_pixel_columns", sizes, squares(pixel_columns)},
    {"triple_product_poisson", sizes, triple_products(bench::poisson)}};

}  // namespace
