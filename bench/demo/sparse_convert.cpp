/*
 * Brings the entries of a sparse matrix from random order into compressed rows. The constructor
 * shuffles a test matrix and makes a handle of it; each run converts that handle anew, and the
 * check multiplies both forms by one vector.
 */
#include <dod/sparse.h>

#include <algorithm>

#include "bench/kit/demo.hpp"
#include "bench/spblas/matrices.hpp"

namespace {

// Entries in random order, brought into rows.
struct CooToCsr : demo::Problem {
  int64_t rows;
  std::vector<int64_t> row_indices, column_indices;
  std::vector<double> values;
  sparse_handle *coo = nullptr, *csr = nullptr;

  CooToCsr() {
    const bench::Matrix a = bench::poisson(5'000'000);
    rows = a.rows();
    std::vector<int64_t> order(a.val.size()), row_of;
    // Gives each entry its row: pointers 0, 2, 3 become rows 0, 0, 1.
    for (int64_t row = 0; row < rows; ++row) row_of.resize(a.pntr[row + 1], row);
    for (size_t i = 0; i < order.size(); ++i) order[i] = i;
    // Shuffling positions keeps row, column and value of an entry together; the seed is fixed to
    // repeat the order.
    std::shuffle(order.begin(), order.end(), std::mt19937_64(1));
    for (const int64_t entry : order) {
      row_indices.push_back(row_of[entry]);
      column_indices.push_back(a.indx[entry]);
      values.push_back(a.val[entry]);
    }
    dod_sparse_d_create_coo_i8(&coo, 0, rows, rows, values.size(), row_indices.data(),
                               column_indices.data(), values.data());
  }
  ~CooToCsr() override {
    dod_sparse_destroy_i8(csr);
    dod_sparse_destroy_i8(coo);
  }

  void run() override {
    // A conversion makes a new matrix, so the last one is released first, or repeated runs would
    // pile them up.
    dod_sparse_destroy_i8(csr);
    csr = nullptr;
    dod_sparse_convert_csr_i8(coo, DOD_SPARSE_PLAIN, &csr);
  }

  // Of the products of both with a vector.
  double difference() override {
    run();
    std::vector<double> x(rows), expected(rows), y(rows);
    // Neighbours differ, so a nonzero entry put one column off changes the product.
    for (int64_t i = 0; i < rows; ++i) x[i] = 1 + i % 7;
    for (size_t i = 0; i < values.size(); ++i) {
      expected[row_indices[i]] += values[i] * x[column_indices[i]];
    }
    dod_sparse_d_mv_i8(DOD_SPARSE_PLAIN, 1, csr,
                       {DOD_SPARSE_GENERAL, DOD_SPARSE_ALL, DOD_SPARSE_STORED}, x.data(), 0,
                       y.data());
    double largest = 0;
    for (int64_t i = 0; i < rows; ++i) largest = std::max(largest, std::abs(y[i] - expected[i]));
    return largest;
  }
};

const demo::Row<CooToCsr> row("sparse convert_csr", "5,000,000 in no order");

}  // namespace
