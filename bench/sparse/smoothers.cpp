// Repeated steps of the smoothers after optimize, against one of our products with the same matrix
// and a plain loop in natural order; all with 32-bit integers.
#include "bench/sparse/problem.hpp"

namespace {

constexpr sparse_descr kSymmetric{DOD_SPARSE_SYMMETRIC, DOD_SPARSE_ALL, DOD_SPARSE_STORED},
    kGeneral{DOD_SPARSE_GENERAL, 0, 0};

// A X = B, where x holds B and y becomes X.
struct System : bench::Problem {
  std::vector<double> diagonal = std::vector<double>(rows, 6);
  sparse_handle* const a = new_handle();

  explicit System(int64_t entries) : Problem(bench::poisson(entries), 1) {}

  void relax(int32_t row) {
    double left = x[row], own = 0;
    for (int32_t i = pntr[row]; i < pntr[row + 1]; ++i) {
      if (indx[i] == row) {
        own = val[i];
      } else {
        left -= val[i] * y[indx[i]];
      }
    }
    y[row] = left / own;
  }
};

// prepare(system) returns what is timed.
template <class Prepare>
bench::Subject subject(const char* name, Prepare prepare) {
  return {name, "", [=](int64_t entries) -> std::function<void()> {
            return prepare(std::make_shared<System>(entries));
          }};
}

const bench::Subject product = subject("a product", [](auto p) {
  dod_sparse_set_mv_hint_i4(p->a, DOD_SPARSE_PLAIN, kGeneral, 1000);
  dod_sparse_optimize_i4(p->a);
  return
      [=] { dod_sparse_d_mv_i4(DOD_SPARSE_PLAIN, 1, p->a, kGeneral, p->x.data(), 0, p->y.data()); };
});

const bench::Subject there = subject("plain loop", [](auto p) {
  return [=] {
    for (int32_t row = 0; row < p->rows; ++row) p->relax(row);
  };
});

const bench::Subject there_and_back = subject("plain loop", [](auto p) {
  return [=] {
    for (int32_t row = 0; row < p->rows; ++row) p->relax(row);
    for (int32_t row = p->rows; row-- > 0;) p->relax(row);
  };
});

const bench::Subject symgs = subject("ours", [](auto p) {
  dod_sparse_set_symgs_hint_i4(p->a, DOD_SPARSE_PLAIN, kSymmetric, 1000);
  dod_sparse_optimize_i4(p->a);
  return [=] {
    dod_sparse_d_symgs_i4(DOD_SPARSE_PLAIN, p->a, kSymmetric, 1, p->x.data(), p->y.data());
  };
});

const bench::Subject sorv = subject("ours", [](auto p) {
  dod_sparse_set_sorv_hint_i4(p->a, DOD_SPARSE_FORWARD, kGeneral, 1000);
  dod_sparse_optimize_i4(p->a);
  return [=] {
    dod_sparse_d_sorv_i4(DOD_SPARSE_FORWARD, kGeneral, p->a, 1.2, 1, p->y.data(), p->x.data());
  };
});

const bench::Subject lu_smoother = subject("ours", [](auto p) {
  dod_sparse_set_lu_smoother_hint_i4(p->a, DOD_SPARSE_PLAIN, kGeneral, 1000);
  dod_sparse_optimize_i4(p->a);
  return [=] {
    dod_sparse_d_lu_smoother_i4(DOD_SPARSE_PLAIN, p->a, kGeneral, p->diagonal.data(), nullptr,
                                p->y.data(), p->x.data());
  };
});

// The larger ones have 80 and 200 rows along each edge of the cube.
const std::vector<int64_t> sizes = {10'000, 7 * 80 * 80 * 80, 7 * 200 * 200 * 200};
const bench::Comparison sweeps{"d_symgs_poisson", sizes, {symgs, product, there_and_back}};
const bench::Comparison relaxations{"d_sorv_poisson", sizes, {sorv, product, there}};
const bench::Comparison steps{
    "d_lu_smoother_poisson", sizes, {lu_smoother, product, there_and_back}};

}  // namespace
