// A handle of dod_roz_zazive with its settings, as a caller has them.
#pragma once

#include <dod/roz.h>
#include <gtest/gtest.h>

#include "tests/roz/matrix.hpp"

namespace test {

// Lets tests drive the solver's C interface by phases with either width of integers. The zazive
// overloads pick the function by the integer type, and Solver keeps the handle, settings and marks
// that have to last from one phase to the next. Its phases all go through call, to which solve
// adds the vectors and a check of the error; worst_residual then judges the solution. A handle
// needs an analysis, a factorization and a solve in this order, though one call may cover several
// of them, as phase 13 does. matrix_of_type and for_each_type supply matrices that suit the type
// numbers.
inline void zazive(void** handle, const int64_t* maxfct, const int64_t* mnum, const int64_t* mtype,
                   const int64_t* phase, const int64_t* n, const void* a, const int64_t* ia,
                   const int64_t* ja, int64_t* perm, const int64_t* nrhs, int64_t* vazav,
                   const int64_t* msglvl, void* b, void* x, int64_t* error) {
  dod_roz_zazive(handle, maxfct, mnum, mtype, phase, n, a, ia, ja, perm, nrhs, vazav, msglvl, b, x,
                 error);
}
inline void zazive(void** handle, const int32_t* maxfct, const int32_t* mnum, const int32_t* mtype,
                   const int32_t* phase, const int32_t* n, const void* a, const int32_t* ia,
                   const int32_t* ja, int32_t* perm, const int32_t* nrhs, int32_t* vazav,
                   const int32_t* msglvl, void* b, void* x, int32_t* error) {
  dod_roz_lp64_zazive(handle, maxfct, mnum, mtype, phase, n, a, ia, ja, perm, nrhs, vazav, msglvl,
                      b, x, error);
}

template <class T, class I = int64_t>
struct Solver {
  using Matrix = SparseMatrix<T, I>;

  void* handle[64] = {};
  I vazav[64] = {};
  I mtype, maxfct = 1, mnum = 1;
  // Stays empty unless a test marks rows. Then it has one number for each row, 1 where the row is
  // marked.
  std::vector<I> perm;

  // Values and vectors are passed as void pointers, so this setting has to tell single precision
  // (1) from double (0). It measures the real type, as complex numbers don't change it.
  explicit Solver(int mtype) : mtype(I(mtype)) { vazav[27] = sizeof(Real<T>) == 4; }
  ~Solver() { call(-1, {}, 0, nullptr, nullptr); }
  // A copy would release the same handle a second time.
  Solver(const Solver&) = delete;

  int call(int phase, const Matrix& m, int nrhs, T* b, T* x) {
    const I quiet = 0, n = I(m.n), of_phase = I(phase), sides = I(nrhs);
    I error = -77;
    zazive(handle, &maxfct, &mnum, &mtype, &of_phase, &n, m.a.data(), m.ia.data(), m.ja.data(),
           perm.data(), &sides, vazav, &quiet, b, x, &error);
    return int(error);
  }
  int phase(int phase, const Matrix& m) { return call(phase, m, 1, nullptr, nullptr); }
  // The solution for some right-hand sides, or nothing after an error.
  Vector<T> solve(int phase, const Matrix& m, Vector<T> b) {
    // NaN shows which elements the solver has left unwritten.
    Vector<T> x(b.size(), T(NAN));
    const int error = call(phase, m, int(int64_t(b.size()) / m.n), b.data(), x.data());
    EXPECT_EQ(error, 0) << "phase " << phase;
    return error ? Vector<T>() : x;
  }
};

template <class T, class I>
double worst_residual(const SparseMatrix<T, I>& m, const Vector<T>& x, const Vector<T>& b) {
  // solve returns an empty vector after an error; that counts as infinitely bad and isn't indexed.
  if (x.size() != b.size()) return INFINITY;
  double worst = 0;
  for (size_t at = 0; at < b.size(); at += m.n) {
    const double residual = m.residual(&x[at], &b[at]);
    if (!(residual <= worst)) worst = residual;
  }
  return worst;
}

// A matrix with good pivots.
template <class T, class I>
SparseMatrix<T, I> matrix_of_type(int64_t n, int mtype) {
  using M = SparseMatrix<T, I>;
  const auto shape = mtype > 6                    ? M::kWhole
                     : is_complex<T> && mtype < 6 ? M::kHermitian
                                                  : M::kSymmetric;
  return dominant<T, I>(n, shape, mtype < 0 ? 3 : 0);
}

// Calls check(mtype, matrix) for matrices of every type, with both widths.
template <class Check>
void for_each_type(int64_t n, const Check& check) {
  // The two values only carry their types.
  const auto with = [&](auto value, auto index) {
    using T = decltype(value);
    using M = SparseMatrix<T, decltype(index)>;
    const auto make = [&](auto shape, int64_t negative) {
      return dominant<T, decltype(index)>(n, shape, negative);
    };
    if constexpr (is_complex<T>) {
      check(4, make(M::kHermitian, 0));
      check(-4, make(M::kHermitian, 3));
      check(6, make(M::kSymmetric, 0));
      check(13, make(M::kWhole, 0));
    } else {
      check(2, make(M::kSymmetric, 0));
      check(-2, make(M::kSymmetric, 3));
      check(11, make(M::kWhole, 0));
    }
  };
  const auto with_index = [&](auto index) {
    with(float(), index);
    with(double(), index);
    with(std::complex<float>(), index);
    with(std::complex<double>(), index);
  };
  // Real types get three matrices and complex ones four, so check runs 14 times for each width, 28
  // times in all.
  with_index(int64_t());
  with_index(int32_t());
}

}  // namespace test
