// A matrix with 32-bit integers, and the dense ones on both sides of it: what the benchmarks of
// handles time our routines and their peers with.
#pragma once

#include <dod/sparse.h>

#include <memory>

#include "bench/spblas/peers.hpp"

namespace bench {

struct Problem {
  std::vector<double> val;
  std::vector<int32_t> indx, pntr;
  int32_t rows, columns;  // the columns of x and y, which lie by rows
  std::vector<double> x, y;

  Problem(Matrix a, int32_t columns)
      : val(std::move(a.val)),
        indx(a.indx.begin(), a.indx.end()),
        pntr(a.pntr.begin(), a.pntr.end()),
        rows(int32_t(pntr.size() - 1)),
        columns(columns),
        x(int64_t{rows} * columns, 1),
        y(x.size()) {}

  // Lives as long as the process.
  sparse_handle* new_handle() {
    sparse_handle* a;
    dod_sparse_d_create_csr_i4(&a, 0, rows, rows, pntr.data(), pntr.data() + 1, indx.data(),
                               val.data());
    return a;
  }

#ifdef HAS_EIGEN
  using Dense = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;
  auto eigen_x() const { return Eigen::Map<const Dense>(x.data(), rows, columns); }
  auto eigen_y() { return Eigen::Map<Dense>(y.data(), rows, columns); }
#endif
};

// prepare(problem) returns what is timed.
template <class Prepare>
Subject subject(const char* name, const char* file, Make make, int32_t columns, Prepare prepare) {
  return {name, file, [=](int64_t entries) -> std::function<void()> {
            return prepare(std::make_shared<Problem>(make(entries), columns));
          }};
}

}  // namespace bench
