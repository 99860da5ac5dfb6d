// Products of sparse matrices, A A and R A R^T, against GraphBLAS.
#include <dod/sparse.h>

#include <memory>

#include "bench/sparse/graphblas.hpp"

namespace {

using Make = bench::Matrix (*)(int64_t);

// Eight entries in each row, anywhere.
bench::Matrix random_rows(int64_t entries) {
  bench::Matrix a;
  std::mt19937_64 random(1);
  const int64_t rows = entries / 8;
  for (int64_t row = 0; row < rows; ++row) {
    for (int i = 0; i < 8; ++i) a.add(random() % rows, 1);
    std::sort(a.indx.begin() + a.pntr.back(), a.indx.end());
    a.end_row();
  }
  return a;
}

// Adds up eight neighbours in each row: a coarser grid for A.
bench::Matrix restriction(int64_t columns) {
  bench::Matrix r;
  for (int64_t column = 0; column < columns; ++column) {
    r.add(column, 1);
    if (column % 8 == 7 || column == columns - 1) r.end_row();
  }
  return r;
}

// Keeps the arrays for as long as the process lives.
sparse_handle* handle_of(bench::Matrix made, int64_t columns) {
  auto* const a = new bench::Matrix(std::move(made));
  sparse_handle* handle;
  dod_sparse_d_create_csr_i8(&handle, 0, a->rows(), columns, a->pntr.data(), a->pntr.data() + 1,
                             a->indx.data(), a->val.data());
  return handle;
}

std::vector<bench::Subject> squares(Make make) {
  std::vector<bench::Subject> all = {{"ours", "", [=](int64_t entries) -> std::function<void()> {
                                        bench::Matrix a = make(entries);
                                        const int64_t n = a.rows();
                                        sparse_handle* const handle = handle_of(std::move(a), n);
                                        return [=] {
                                          sparse_handle* c = nullptr;
                                          dod_sparse_spmm_i8(10, handle, handle, &c);
                                          dod_sparse_destroy_i8(c);
                                        };
                                      }}};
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
                     PEER(GrB_Matrix_wait)(c, GrB_MATERIALIZE);
                     PEER(GrB_Matrix_free)(&c);
                   };
                 }});
#endif
  return all;
}

std::vector<bench::Subject> triple_products(Make make) {
  std::vector<bench::Subject> all = {{"ours", "", [=](int64_t entries) -> std::function<void()> {
                                        bench::Matrix made = make(entries);
                                        const int64_t n = made.rows();
                                        sparse_handle* const a = handle_of(std::move(made), n);
                                        sparse_handle* const r = handle_of(restriction(n), n);
                                        sparse_handle* turned = nullptr;
                                        dod_sparse_convert_csr_i8(r, 11, &turned);
                                        return [=] {
                                          sparse_handle *once = nullptr, *twice = nullptr;
                                          dod_sparse_spmm_i8(10, r, a, &once);
                                          dod_sparse_spmm_i8(10, once, turned, &twice);
                                          dod_sparse_destroy_i8(once);
                                          dod_sparse_destroy_i8(twice);
                                        };
                                      }}};
#ifdef HAS_GRAPHBLAS
  all.push_back({"graphblas", bench::kGraphBlas, [=](int64_t entries) -> std::function<void()> {
                   const bench::Matrix made = make(entries), coarser = restriction(made.rows());
                   const GrB_Matrix a = bench::graphblas_matrix(made, made.rows());
                   const GrB_Matrix r = bench::graphblas_matrix(coarser, made.rows());
                   const GrB_Matrix turned = bench::graphblas_matrix(made.rows(), coarser.rows());
                   PEER(GrB_transpose)(turned, nullptr, nullptr, r, nullptr);
                   PEER(GrB_Matrix_wait)(turned, GrB_MATERIALIZE);
                   return [=, m = GrB_Index(coarser.rows()), n = GrB_Index(made.rows())] {
                     const auto semiring =
                         bench::graphblas_object<GrB_Semiring>("GrB_PLUS_TIMES_SEMIRING_FP64");
                     GrB_Matrix once = bench::graphblas_matrix(m, n),
                                twice = bench::graphblas_matrix(m, m);
                     PEER(GrB_mxm)(once, nullptr, nullptr, semiring, r, a, nullptr);
                     PEER(GrB_mxm)(twice, nullptr, nullptr, semiring, once, turned, nullptr);
                     PEER(GrB_Matrix_wait)(twice, GrB_MATERIALIZE);
                     PEER(GrB_Matrix_free)(&once);
                     PEER(GrB_Matrix_free)(&twice);
                   };
                 }});
#endif
  return all;
}

const std::vector<int64_t> sizes = {10'000, 1'000'000, 10'000'000};
const bench::Comparison comparisons[] = {
    {"square_poisson", sizes, squares(bench::poisson)},
    {"square_banded", sizes, squares(bench::banded)},
    {"square_random", sizes, squares(random_rows)},
    {"triple_product_poisson", sizes, triple_products(bench::poisson)}};

}  // namespace
