// Repeated products of a handle with a vector, after optimize, against our product without a
// handle, a plain loop on all threads that is compiled for the processor, Eigen and librsb; all
// with 32-bit integers.
#include <dod/spblas.h>

#include "bench/sparse/problem.hpp"

namespace {

std::vector<bench::Subject> subjects(bench::Make make) {
  std::vector<bench::Subject> all;
  all.push_back(bench::subject("ours", "", make, 1, [](auto p) {
    const sparse_descr general{DOD_SPARSE_GENERAL, DOD_SPARSE_ALL, DOD_SPARSE_STORED};
    sparse_handle* const a = p->new_handle();
    // Tells the library to expect 1000 products of this kind, so that optimize, called next, can
    // weigh its effort against them. Neither is timed.
    dod_sparse_set_mv_hint_i4(a, DOD_SPARSE_PLAIN, general, 1000);
    dod_sparse_optimize_i4(a);
    return
        [=] { dod_sparse_d_mv_i4(DOD_SPARSE_PLAIN, 1, a, general, p->x.data(), 0, p->y.data()); };
  }));
  all.push_back(bench::subject("csrmv", "", make, 1, [](auto p) {
    return [=] {
      const double one = 1, zero = 0;
      // "G" stands for a general matrix and "C" for indices counted from 0; the letters between
      // them matter only for other kinds. The row count is passed twice as the matrix is square,
      // and the ends of the rows are their starts moved on by one.
      dod_spblas_lp64_dod_dcsrmv("N", &p->rows, &p->rows, &one, "GLNC", p->val.data(),
                                 p->indx.data(), p->pntr.data(), p->pntr.data() + 1, p->x.data(),
                                 &zero, p->y.data());
    };
  }));
  all.push_back(bench::subject("plain", "", make, 1, [](auto p) {
    return [=] {
      const double *const val = p->val.data(), *const x = p->x.data();
      const int32_t *const indx = p->indx.data(), *const pntr = p->pntr.data();
      double* const y = p->y.data();
#pragma omp parallel for
      for (int32_t i = 0; i < p->rows; ++i) {
        // The sum belongs to one iteration and each iteration writes only its own y[i], so the
        // threads need no locks.
        double sum = 0;
        for (int32_t k = pntr[i]; k < pntr[i + 1]; ++k) sum += val[k] * x[indx[k]];
        y[i] = sum;
      }
    };
  }));
#ifdef HAS_EIGEN
  all.push_back(bench::subject("eigen", "", make, 1, [](auto p) {
    return [=] {
      // Both maps use the arrays of the problem without copying them, and noalias lets Eigen write
      // the product directly into y.
      Eigen::Map<Eigen::VectorXd>(p->y.data(), p->rows).noalias() =
          bench::eigen_matrix(*p) * Eigen::Map<const Eigen::VectorXd>(p->x.data(), p->rows);
    };
  }));
#endif
#ifdef HAS_RSB
  all.push_back(bench::subject("librsb", "librsb.so.0", make, 1, [](auto p) {
    const auto* const a = bench::rsb_matrix(*p);
    const auto spmv = bench::function<decltype(rsb_spmv)>("rsb_spmv");
    return [=] {
      const double one = 1, zero = 0;
      // Both strides are 1 as the vectors are contiguous, and the zero makes librsb overwrite y
      // rather than add to it.
      spmv(RSB_TRANSPOSITION_N, &one, a, p->x.data(), 1, &zero, p->y.data(), 1);
    };
  }));
#endif
  return all;
}

bench::Comparison compare(const char* name, bench::Make make) {
  // Numbers of entries, from a matrix of a few hundred kilobytes at most to one of hundreds of
  // megabytes.
  return {name, {10'000, 60'000, 500'000, 4'000'000, 20'000'000}, subjects(make)};
}

const bench::Comparison comparisons[] = {compare("d_mv_poisson", bench::poisson),
                                         compare("d_mv_banded", bench::banded),
                                         compare("d_mv_power_law", bench::power_law)};

}  // namespace
