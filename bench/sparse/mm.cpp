// Products of a handle with 64 columns by rows, after optimize, against Eigen and librsb; all with
// 32-bit integers.
#include "bench/sparse/problem.hpp"

namespace {

// Because the dense matrices lie by rows, this is also the distance between the starts of two
// rows, which is why it appears twice in the calls below.
constexpr int32_t kColumns = 64;

std::vector<bench::Subject> subjects(bench::Make make) {
  std::vector<bench::Subject> all;
  all.push_back(bench::subject("ours", "", make, kColumns, [](auto p) {
    const sparse_descr general{DOD_SPARSE_GENERAL, DOD_SPARSE_ALL, DOD_SPARSE_STORED};
    sparse_handle* const a = p->new_handle();
    // The hint announces 1000 such products and must come before optimize, which works from it.
    // Both stay outside the timed function.
    dod_sparse_set_mm_hint_i4(a, DOD_SPARSE_PLAIN, general, DOD_SPARSE_BY_ROWS, kColumns, 1000);
    dod_sparse_optimize_i4(a);
    return [=] {
      // Computes y = A x. The factor 0 for y discards its old contents, so each run does the same
      // work.
      dod_sparse_d_mm_i4(DOD_SPARSE_PLAIN, 1, a, general, DOD_SPARSE_BY_ROWS, p->x.data(), kColumns,
                         kColumns, 0, p->y.data(), kColumns);
    };
  }));
#ifdef HAS_EIGEN
  all.push_back(bench::subject("eigen", "", make, kColumns, [](auto p) {
    // With noalias Eigen writes straight into y instead of going through a temporary; x and y must
    // not overlap.
    return [=] { p->eigen_y().noalias() = bench::eigen_matrix(*p) * p->eigen_x(); };
  }));
#endif
#ifdef HAS_RSB
  all.push_back(bench::subject("librsb", "librsb.so.0", make, kColumns, [](auto p) {
    const auto* const a = bench::rsb_matrix(*p);
    const auto spmm = bench::function<decltype(rsb_spmm)>("rsb_spmm");
    return [=] {
      const double one = 1, zero = 0;
      // The flag tells librsb that x and y lie by rows.
      spmm(RSB_TRANSPOSITION_N, &one, a, kColumns, RSB_FLAG_WANT_ROW_MAJOR_ORDER, p->x.data(),
           kColumns, &zero, p->y.data(), kColumns);
    };
  }));
#endif
  return all;
}

const bench::Comparison comparisons[] = {
    {"sparse_d_mm_poisson", {100'000, 10'000'000}, subjects(bench::poisson)},
    {"sparse_d_mm_banded", {100'000, 10'000'000}, subjects(bench::banded)}};

}  // namespace
