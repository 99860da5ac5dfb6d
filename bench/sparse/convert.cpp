// Entries in no order brought into rows, and the transpose, against GraphBLAS.
#include <dod/sparse.h>

#include <memory>

#include "bench/sparse/graphblas.hpp"

namespace {

using bench::Make;

// The entries of a matrix as three parallel arrays in a random order: position i of each describes
// the same entry.
struct Shuffled {
  int64_t n;
  std::vector<int64_t> rows, columns;
  std::vector<double> values;

  explicit Shuffled(const bench::Matrix& a) : n(a.rows()) {
    std::vector<int64_t> row_of, order(a.val.size());
    // Growing to the end of each row fills the new places with its number. Row ends 3, 3, 5 give
    // 0, 0, 0, 2, 2, so an empty row leaves no trace.
    for (int64_t row = 0; row < n; ++row) row_of.resize(a.pntr[row + 1], row);
    for (size_t i = 0; i < order.size(); ++i) order[i] = i;
    // The fixed seed gives the same order each time for a given number of entries, so both
    // libraries convert the same input.
    std::shuffle(order.begin(), order.end(), std::mt19937_64(1));
    for (const int64_t entry : order) {
      rows.push_back(row_of[entry]);
      columns.push_back(a.indx[entry]);
      values.push_back(a.val[entry]);
    }
  }
};

std::vector<bench::Subject> converting(Make make) {
  std::vector<bench::Subject> all = {{"ours", "", [=](int64_t entries) -> std::function<void()> {
                                        auto p = std::make_shared<Shuffled>(make(entries));
                                        // Made once, before the timing; the function below only
                                        // converts it.
                                        sparse_handle* coo;  // lives as long as the process
                                        dod_sparse_d_create_coo_i8(
                                            &coo, 0, p->n, p->n, p->values.size(), p->rows.data(),
                                            p->columns.data(), p->values.data());
                                        // The capture takes p only because the body names it. That
                                        // keeps the three arrays behind coo alive for as long as
                                        // the timed function exists.
                                        return [=] {
                                          sparse_handle* csr = nullptr;
                                          dod_sparse_convert_csr_i8(coo, DOD_SPARSE_PLAIN, &csr);
                                          dod_sparse_destroy_i8(csr);
                                          (void)p;
                                        };
                                      }}};
#ifdef HAS_GRAPHBLAS
  all.push_back(
      {"graphblas", bench::kGraphBlas, [=](int64_t entries) -> std::function<void()> {
         // Needed only until its arrays are copied into tuples with the index type of GraphBLAS;
         // the timed function keeps the tuples and n.
         const Shuffled p(make(entries));
         auto tuples = std::make_shared<bench::GrbEntries>(bench::GrbEntries{
             {p.rows.begin(), p.rows.end()}, {p.columns.begin(), p.columns.end()}, p.values});
         return [=, n = GrB_Index(p.n)] {
           // A new matrix each time, since GraphBLAS builds only into one without entries.
           GrB_Matrix made = bench::graphblas_matrix(n, n);
           bench::build(made, *tuples);
           PEER(GrB_Matrix_free)(&made);
         };
       }});
#endif
  return all;
}

std::vector<bench::Subject> transposing(Make make) {
  std::vector<bench::Subject> all = {
      {"ours", "", [=](int64_t entries) -> std::function<void()> {
         auto a = std::make_shared<bench::Matrix>(make(entries));
         sparse_handle* handle;  // lives as long as the process
         // Rows are given by separate starts and ends; here the ends are the same array moved on
         // by one, so row i runs from pntr[i] to pntr[i + 1]. The row count also serves as the
         // number of columns, so the matrix has to be square.
         dod_sparse_d_create_csr_i8(&handle, 0, a->rows(), a->rows(), a->pntr.data(),
                                    a->pntr.data() + 1, a->indx.data(), a->val.data());
         return [=] {
           // Each run creates its result and destroys it, so the time covers both and memory does
           // not grow over many runs.
           sparse_handle* made = nullptr;
           dod_sparse_convert_csr_i8(handle, DOD_SPARSE_TRANSPOSED, &made);
           dod_sparse_destroy_i8(made);
           (void)a;
         };
       }}};
#ifdef HAS_GRAPHBLAS
  all.push_back({"graphblas", bench::kGraphBlas, [=](int64_t entries) -> std::function<void()> {
                   const bench::Matrix a = make(entries);
                   const GrB_Matrix from = bench::graphblas_matrix(a, a.rows());
                   return [=, n = GrB_Index(a.rows())] {
                     GrB_Matrix made = bench::graphblas_matrix(n, n);
                     PEER(GrB_transpose)(made, nullptr, nullptr, from, nullptr);
                     // In nonblocking mode GraphBLAS may put work off. Waiting makes it finish the
                     // transpose inside the timed function.
                     PEER(GrB_Matrix_wait)(made, GrB_MATERIALIZE);
                     PEER(GrB_Matrix_free)(&made);
                   };
                 }});
#endif
  return all;
}

// These are numbers of entries asked of the generators, not numbers of rows.
const std::vector<int64_t> sizes = {10'000, 1'000'000, 10'000'000};
const bench::Comparison comparisons[] = {
    {"coo_to_csr_poisson", sizes, converting(bench::poisson)},
    {"coo_to_csr_power_law", sizes, converting(bench::power_law)},
    {"transpose_poisson", sizes, transposing(bench::poisson)},
    {"transpose_banded", sizes, transposing(bench::banded)},
    {"transpose_power_law", sizes, transposing(bench::power_law)}};

}  // namespace
