// The largest eigenvalues of Poisson matrices, with eigenvectors, against ARPACK and Spectra. These
// miss copies of some eigenvalues. Their products are Eigen's, on all cores.
#include <dod/sparse.h>

#include <stdexcept>

#include "bench/sparse/problem.hpp"

#if defined(HAS_EIGEN) && __has_include(<arpack/arpack.h>)
#include <arpack/arpack.h>
#define HAS_ARPACK
#endif
#if defined(HAS_EIGEN) && __has_include(<Spectra/SymEigsSolver.h>) && __has_include(<Eigen/Core>)
#include <Spectra/MatOp/SparseGenMatProd.h>
#include <Spectra/SymEigsSolver.h>
#define HAS_SPECTRA
#endif

namespace {

constexpr double kResidual = 1e-9;  // relative to the eigenvalue

// Turns a failed search into an exception, so that it does not pass for a fast one.
void check(bool holds, const char* what) {
  if (!holds) throw std::runtime_error(what);
}

bench::Subject ours(int32_t wanted) {
  return bench::subject("ours", "", bench::poisson, wanted, [](auto p) {
    // The columns of the problem are the wanted eigenvalues, so p->x has room for exactly that
    // many vectors with p->rows numbers each.
    sparse_handle* const a = p->new_handle();
    return [=] {
      // Declared inside the timed function because params[9] is read back after the call; each run
      // starts from fresh values.
      int32_t params[10] = {0, 10, 0, 0, 0, 0, 1}, found = 0;
      std::vector<double> values(p->columns), residuals(p->columns);
      const int32_t status =
          dod_sparse_d_ev_i4("L", params, a, {DOD_SPARSE_GENERAL, 0, DOD_SPARSE_STORED}, p->columns,
                             &found, values.data(), p->x.data(), residuals.data());
      check(status == 0 && params[9] == 0, "not found");
    };
  });
}

#ifdef HAS_ARPACK
// The library's name in front of a routine's, for what only the peer's own header declares.
#define PEER(routine) bench::function<decltype(routine)>(#routine)

bench::Subject arpack(int32_t wanted) {
  return bench::subject("arpack", "libarpack.so.2", bench::poisson, wanted, [](auto p) {
    // Both routines are looked up here, so that the search for them is not timed.
    auto* const advance = PEER(dsaupd_c);
    auto* const finish = PEER(dseupd_c);
    return [=] {
      // The basis must be larger than the number of wanted values: 20 need 50 vectors, and 200
      // need 410.
      const int n = p->rows, wanted = p->columns, basis = 2 * wanted + 10;
      // The least workspace dsaupd accepts is basis² + 8 · basis, which for 50 vectors is 2,900
      // numbers.
      const int length = basis * (basis + 8);
      std::vector<double> start(n), vectors(int64_t{n} * basis), room(3 * int64_t{n}), work(length),
          values(wanted);
      // In params are exact shifts, at most 10,000 iterations, blocks of one and the standard
      // problem. Zero in step starts a new search, and zero in info lets ARPACK choose the
      // starting vector.
      int params[11] = {1, 0, 10000, 1, 0, 0, 1}, places[14], step = 0, info = 0;
      const auto a = bench::eigen_matrix(*p);
      // ARPACK never sees the matrix. It returns whenever it needs a product, with step at 1 or
      // -1, and continues when called again with all its arrays untouched. Any other step ends the
      // loop.
      for (;;) {
        advance(&step, "I", n, "LA", wanted, kResidual, start.data(), basis, vectors.data(), n,
                params, places, room.data(), work.data(), length, &info);
        if (step != 1 && step != -1) break;
        // The offsets in places count from 1, as in Fortran: places[0] is where the input of the
        // product starts in room and places[1] where its result belongs.
        Eigen::Map<Eigen::VectorXd> y(&room[places[1] - 1], n);
        y.noalias() = a * Eigen::Map<const Eigen::VectorXd>(&room[places[0] - 1], n);
      }
      check(info == 0, "not found");
      const std::vector<int> all(basis, 1);
      // The arguments from "I" on must be those of the last call of advance. The eigenvectors are
      // written over the basis in vectors, which is passed for both.
      finish(1, "A", all.data(), values.data(), vectors.data(), n, 0, "I", n, "LA", wanted,
             kResidual, start.data(), basis, vectors.data(), n, params, places, room.data(),
             work.data(), length, &info);
      check(info == 0, "no vectors");
    };
  });
}
#endif

#ifdef HAS_SPECTRA
bench::Subject spectra(int32_t wanted) {
  return bench::subject("spectra", "", bench::poisson, wanted, [](auto p) {
    return [=] {
      Spectra::SparseGenMatProd<double, Eigen::RowMajor> a(bench::eigen_matrix(*p));
      // The same size of basis as for ARPACK, and below the same limits on iterations and
      // residuals.
      Spectra::SymEigsSolver<decltype(a)> solver(a, p->columns, 2 * p->columns + 10);
      solver.init();
      solver.compute(Spectra::SortRule::LargestAlge, 10000, kResidual);
      check(solver.info() == Spectra::CompInfo::Successful, "not found");
      // Spectra puts the eigenvectors together only when asked, so this line is part of the work
      // to be timed and not just a check.
      check(solver.eigenvectors().cols() == p->columns, "no vectors");
    };
  });
}
#endif

std::vector<bench::Subject> subjects(int32_t wanted) {
  std::vector<bench::Subject> all{ours(wanted)};
#ifdef HAS_ARPACK
  all.push_back(arpack(wanted));
#endif
#ifdef HAS_SPECTRA
  all.push_back(spectra(wanted));
#endif
  return all;
}

// The matrices have 40 and 100 rows along each edge of the cube.
const std::vector<int64_t> kSizes{7 * 40 * 40 * 40, 7 * 100 * 100 * 100};
// Sizes count entries, taken as seven to a row: 448,000 and 7,000,000.
const bench::Comparison few{"d_ev_20_highest", kSizes, subjects(20)};
const bench::Comparison many{"d_ev_200_highest", kSizes, subjects(200)};

}  // namespace
