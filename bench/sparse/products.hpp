// What the benchmarks of sparse products multiply.
#pragma once

#include <dod/sparse.h>

#include "bench/sparse/graphblas.hpp"

namespace bench {

// Eight entries in each row, anywhere.
inline Matrix random_rows(int64_t entries) {
  Matrix a;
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
inline Matrix restriction(int64_t columns) {
  Matrix r;
  for (int64_t column = 0; column < columns; ++column) {
    r.add(column, 1);
    if (column % 8 == 7 || column == columns - 1) r.end_row();
  }
  return r;
}

// Keeps the arrays for as long as the process lives.
inline sparse_handle* handle_of(Matrix made, int64_t columns) {
  auto* const a = new Matrix(std::move(made));
  sparse_handle* handle;
  dod_sparse_d_create_csr_i8(&handle, 0, a->rows(), columns, a->pntr.data(), a->pntr.data() + 1,
                             a->indx.data(), a->val.data());
  return handle;
}

#ifdef HAS_GRAPHBLAS
// R A R^T for a restriction R, whose transpose is there before.
inline Subject graphblas_triple_product(Make make) {
  return {"graphblas", kGraphBlas, [=](int64_t entries) -> std::function<void()> {
            const Matrix made = make(entries), coarser = restriction(made.rows());
            const GrB_Matrix a = graphblas_matrix(made, made.rows());
            const GrB_Matrix r = graphblas_matrix(coarser, made.rows());
            const GrB_Matrix turned = graphblas_matrix(made.rows(), coarser.rows());
            PEER(GrB_transpose)(turned, nullptr, nullptr, r, nullptr);
            PEER(GrB_Matrix_wait)(turned, GrB_MATERIALIZE);
            return [=, m = GrB_Index(coarser.rows()), n = GrB_Index(made.rows())] {
              const auto semiring = graphblas_object<GrB_Semiring>("GrB_PLUS_TIMES_SEMIRING_FP64");
              GrB_Matrix once = graphblas_matrix(m, n), twice = graphblas_matrix(m, m);
              PEER(GrB_mxm)(once, nullptr, nullptr, semiring, r, a, nullptr);
              PEER(GrB_mxm)(twice, nullptr, nullptr, semiring, once, turned, nullptr);
              PEER(GrB_Matrix_wait)(twice, GrB_MATERIALIZE);
              PEER(GrB_Matrix_free)(&once);
              PEER(GrB_Matrix_free)(&twice);
            };
          }};
}
#endif

}  // namespace bench
