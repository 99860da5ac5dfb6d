// Products with entries in row order against a copy of as many bytes, and solves with shuffled
// entries against Eigen, which orders them first as well.
#include <dod/spblas.h>

#include <memory>
#include <numeric>

#include "bench/spblas/peers.hpp"

namespace {

using bench::Make;

struct Problem {
  std::vector<double> val;
  std::vector<int64_t> rowind, colind;  // counted from 0
  // Members are initialised in the order of their declaration, so rows has to stand before x and
  // y, which take their length from it.
  int64_t rows, nnz;
  std::vector<double> x, y;

  Problem(const bench::Matrix& a, bool shuffled)
      : rows(a.rows()), nnz(a.val.size()), x(rows, 1), y(rows) {
    // order says which entry goes to each place, and row_of holds the row of each entry. Row
    // pointers 0, 2, 5 give row_of = 0, 0, 1, 1, 1.
    std::vector<int64_t> order(nnz), row_of(nnz);
    std::iota(order.begin(), order.end(), 0);
    // The seed is fixed, so subjects that ask for shuffled entries of the same matrix get the same
    // order.
    if (shuffled) std::shuffle(order.begin(), order.end(), std::mt19937_64(1));
    for (int64_t row = 0; row < rows; ++row) {
      std::fill(&row_of[a.pntr[row]], row_of.data() + a.pntr[row + 1], row);
    }
    // One order serves all three arrays, which keeps each value with its row and column.
    for (int64_t entry : order) {
      val.push_back(a.val[entry]);
      rowind.push_back(row_of[entry]);
      colind.push_back(a.indx[entry]);
    }
  }
};

template <class Prepare>
bench::Subject subject(const char* name, Make make, bool shuffled, Prepare prepare) {
  // The matrix is built in this outer call. The function that comes back shares ownership of the
  // Problem, so the arrays outlive the preparation and copies of the function use the same ones.
  return {name, "", [=](int64_t entries) -> std::function<void()> {
            return prepare(std::make_shared<Problem>(make(entries), shuffled));
          }};
}

bench::Comparison products(const char* name, Make make) {
  // An entry counts as a value and two indices of 8 bytes each, a row as three more numbers. With
  // seven entries a row has 7 * 24 + 24 = 192 bytes, for which the copy moves 12 doubles.
  const auto bytes = [](const bench::Matrix& a) { return 24 * a.val.size() + 24 * a.rows(); };
  const auto ours = [](auto p) {
    return [=] {
      const double one = 1, zero = 0;
      dod_spblas_dod_dcoomv("N", &p->rows, &p->rows, &one, "GLNC", p->val.data(), p->rowind.data(),
                            p->colind.data(), &p->nnz, p->x.data(), &zero, p->y.data());
    };
  };
  return {name,
          {100'000, 10'000'000},
          {subject("ours", make, false, ours), bench::copy_of(bytes, make),
           subject("shuffled", make, true, ours)}};
}

bench::Comparison solves(const char* name, Make make) {
  std::vector<bench::Subject> all = {subject("ours", make, true, [](auto p) {
    return [=] {
      const double one = 1;
      // The arrays hold both triangles. The descriptor selects the lower one with its stored
      // diagonal, as triangularView does for Eigen below.
      dod_spblas_dod_dcoosv("N", &p->rows, &one, "TLNC", p->val.data(), p->rowind.data(),
                            p->colind.data(), &p->nnz, p->x.data(), p->y.data());
    };
  })};
#ifdef HAS_EIGEN
  all.push_back(subject("eigen", make, true, [](auto p) {
    // The triplets are made once, but the matrix is assembled again in each call, because ordering
    // the entries is part of the work that is compared.
    std::vector<Eigen::Triplet<double, int64_t>> triplets;
    for (int64_t i = 0; i < p->nnz; ++i)
      triplets.emplace_back(p->rowind[i], p->colind[i], p->val[i]);
    return [=] {
      Eigen::SparseMatrix<double, Eigen::RowMajor, int64_t> a(p->rows, p->rows);
      a.setFromTriplets(triplets.begin(), triplets.end());
      Eigen::Map<Eigen::VectorXd>(p->y.data(), p->rows) =
          a.template triangularView<Eigen::Lower>().solve(
              Eigen::Map<const Eigen::VectorXd>(p->x.data(), p->rows));
    };
  }));
#endif
  return {name, {100'000, 10'000'000}, std::move(all)};
}

const bench::Comparison comparisons[] = {products("dcoomv_poisson", bench::poisson),
                                         products("dcoomv_banded", bench::banded),
                                         solves("dcoosv_poisson", bench::poisson)};

}  // namespace
