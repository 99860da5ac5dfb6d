// Products with a matrix of blocks of three against our product with its single elements, Eigen and
// librsb; all with 32-bit integers.
#include <dod/spblas.h>

#include <memory>

#include "bench/spblas/blocks.hpp"
#include "bench/spblas/peers.hpp"

namespace {

// The base is initialized before x and y, so rows() can already size them. They have one number
// per single row, three for a row of blocks.
struct Problem : bench::Blocks {
  std::vector<double> x, y;
  explicit Problem(const bench::Matrix& of) : Blocks(of), x(rows(), 1), y(rows()) {}
};
using bench::Make;

// prepare(problem) returns what is timed.
template <class Prepare>
bench::Subject subject(const char* name, const char* file, Make make, Prepare prepare) {
  return {name, file, [=](int64_t elements) -> std::function<void()> {
            // The sizes count single elements and a block has nine, so 100,000 elements ask for a
            // matrix of 11,111 entries.
            return prepare(std::make_shared<Problem>(make(elements / Problem::kElements)));
          }};
}

std::vector<bench::Subject> subjects(Make make) {
  std::vector<bench::Subject> all = {
      subject("ours", "", make,
              [](auto p) {
                return [=] {
                  const double one = 1, zero = 0;
                  // m counts rows of blocks and lb is the edge of a block, so x and y hold m * lb
                  // numbers.
                  const int32_t m = p->pntr.size() - 1, lb = p->kSize;
                  dod_spblas_lp64_dod_dbsrmv("N", &m, &m, &lb, &one, "GLNC", p->val.data(),
                                             p->indx.data(), p->pntr.data(), p->pntr.data() + 1,
                                             p->x.data(), &zero, p->y.data());
                };
              }),
      subject("csrmv", "", make, [](auto p) {
        // The single elements are written out once, during preparation, and belong to the lambda.
        // Here m counts single rows, three times as many as above.
        return [=, a = p->by_elements()] {
          const double one = 1, zero = 0;
          const int32_t m = p->rows();
          dod_spblas_lp64_dod_dcsrmv("N", &m, &m, &one, "GLNC", a.val.data(), a.indx.data(),
                                     a.pntr.data(), a.pntr.data() + 1, p->x.data(), &zero,
                                     p->y.data());
        };
      })};
#ifdef HAS_EIGEN
  all.push_back(subject("eigen", "", make, [](auto p) {
    return [=, a = p->by_elements()] {
      // noalias() lets Eigen write straight into y rather than through a temporary, which is right
      // because y is not part of the product.
      Eigen::Map<Eigen::VectorXd>(p->y.data(), p->rows()).noalias() =
          bench::eigen_matrix(a) * Eigen::Map<const Eigen::VectorXd>(p->x.data(), p->rows());
    };
  }));
#endif
#ifdef HAS_RSB
  all.push_back(subject("librsb", "librsb.so.0", make, [](auto p) {
    const auto arrays = p->by_elements();
    const auto* const a = bench::rsb_matrix(arrays);
    // Looked up once, outside the timed function.
    const auto spmv = bench::function<decltype(rsb_spmv)>("rsb_spmv");
    return [=] {
      const double one = 1, zero = 0;
      // Both vectors are dense, with a stride of 1, and the zero discards the old y.
      spmv(RSB_TRANSPOSITION_N, &one, a, p->x.data(), 1, &zero, p->y.data(), 1);
    };
  }));
#endif
  return all;
}

const bench::Comparison comparisons[] = {
    {"dbsrmv_poisson", {100'000, 10'000'000}, subjects(bench::poisson)},
    {"dbsrmv_banded", {100'000, 10'000'000}, subjects(bench::banded)}};

}  // namespace
