// Products of a handle with 64 columns by rows, after optimize, against Eigen and librsb; all with
// 32-bit integers.
#include <dod/sparse.h>

#include <memory>

#include "bench/spblas/matrices.hpp"

#if __has_include(<eigen3/Eigen/SparseCore>)
#include <eigen3/Eigen/SparseCore>
#define HAS_EIGEN
#endif
#if __has_include(<rsb.h>)
#include <rsb.h>
#define HAS_RSB
#endif

namespace {

constexpr int32_t kColumns = 64;

struct Problem {
  std::vector<double> val;
  std::vector<int32_t> indx, pntr;
  int32_t rows;
  std::vector<double> b, c;

  explicit Problem(bench::Matrix a)
      : val(std::move(a.val)),
        indx(a.indx.begin(), a.indx.end()),
        pntr(a.pntr.begin(), a.pntr.end()),
        rows(int32_t(pntr.size() - 1)),
        b(int64_t{rows} * kColumns, 1),
        c(b.size()) {}
};
using Make = bench::Matrix (*)(int64_t);

// prepare(problem) returns what is timed.
template <class Prepare>
bench::Subject subject(const char* name, const char* file, Make make, Prepare prepare) {
  return {name, file, [=](int64_t entries) -> std::function<void()> {
            return prepare(std::make_shared<Problem>(make(entries)));
          }};
}

std::vector<bench::Subject> subjects(Make make) {
  std::vector<bench::Subject> all = {subject("ours", "", make, [](auto p) {
    const sparse_descr general{20, 40, 50};
    sparse_handle* a;  // lives as long as the process
    dod_sparse_d_create_csr_i4(&a, 0, p->rows, p->rows, p->pntr.data(), p->pntr.data() + 1,
                               p->indx.data(), p->val.data());
    dod_sparse_set_mm_hint_i4(a, 10, general, 101, kColumns, 1000);
    dod_sparse_optimize_i4(a);
    return [=] {
      dod_sparse_d_mm_i4(10, 1, a, general, 101, p->b.data(), kColumns, kColumns, 0, p->c.data(),
                         kColumns);
    };
  })};
#ifdef HAS_EIGEN
  all.push_back(subject("eigen", "", make, [](auto p) {
    using Matrix = Eigen::SparseMatrix<double, Eigen::RowMajor, int32_t>;
    using Dense = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;
    return [=] {
      const Eigen::Map<const Matrix> a(p->rows, p->rows, p->val.size(), p->pntr.data(),
                                       p->indx.data(), p->val.data());
      Eigen::Map<Dense>(p->c.data(), p->rows, kColumns).noalias() =
          a * Eigen::Map<const Dense>(p->b.data(), p->rows, kColumns);
    };
  }));
#endif
#ifdef HAS_RSB
  all.push_back(subject("librsb", "librsb.so.0", make, [](auto p) {
    bench::function<decltype(rsb_lib_init)>("rsb_lib_init")(RSB_NULL_INIT_OPTIONS);
    const auto* const a = bench::function<decltype(rsb_mtx_alloc_from_csr_const)>(
        "rsb_mtx_alloc_from_csr_const")(p->val.data(), p->pntr.data(), p->indx.data(),
                                        int32_t(p->val.size()), RSB_NUMERICAL_TYPE_DOUBLE, p->rows,
                                        p->rows, 1, 1, RSB_FLAG_DEFAULT_RSB_MATRIX_FLAGS, nullptr);
    const auto spmm = bench::function<decltype(rsb_spmm)>("rsb_spmm");
    return [=] {
      const double one = 1, zero = 0;
      spmm(RSB_TRANSPOSITION_N, &one, a, kColumns, RSB_FLAG_WANT_ROW_MAJOR_ORDER, p->b.data(),
           kColumns, &zero, p->c.data(), kColumns);
    };
  }));
#endif
  return all;
}

const bench::Comparison comparisons[] = {
    {"sparse_d_mm_poisson", {100'000, 10'000'000}, subjects(bench::poisson)},
    {"sparse_d_mm_banded", {100'000, 10'000'000}, subjects(bench::banded)}};

}  // namespace
