// Matrices for Eigen and librsb: any arrays val, indx and pntr that count from 0 with 32-bit
// integers.
#pragma once

#include "bench/spblas/matrices.hpp"

#if __has_include(<eigen3/Eigen/SparseCore>)
#include <eigen3/Eigen/SparseCore>
#define HAS_EIGEN
#endif
#if __has_include(<rsb.h>)
#include <rsb.h>
#define HAS_RSB
#endif

namespace bench {

#ifdef HAS_EIGEN
template <class Arrays>
auto eigen_matrix(const Arrays& a) {
  const int32_t rows = a.pntr.size() - 1;
  return Eigen::Map<const Eigen::SparseMatrix<double, Eigen::RowMajor, int32_t>>(
      rows, rows, a.val.size(), a.pntr.data(), a.indx.data(), a.val.data());
}
#endif

#ifdef HAS_RSB
// Lives as long as the process.
template <class Arrays>
const rsb_mtx_t* rsb_matrix(const Arrays& a, rsb_flags_t flags = RSB_FLAG_NOFLAGS) {
  const int32_t rows = a.pntr.size() - 1;
  function<decltype(rsb_lib_init)>("rsb_lib_init")(RSB_NULL_INIT_OPTIONS);
  return function<decltype(rsb_mtx_alloc_from_csr_const)>("rsb_mtx_alloc_from_csr_const")(
      a.val.data(), a.pntr.data(), a.indx.data(), int32_t(a.val.size()), RSB_NUMERICAL_TYPE_DOUBLE,
      rows, rows, 1, 1, RSB_FLAG_DEFAULT_RSB_MATRIX_FLAGS | flags, nullptr);
}
#endif

}  // namespace bench
