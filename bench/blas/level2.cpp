// Matrix-vector routines against other BLAS libraries, for square matrices of 10^3 to 10^7 elements
// and for products with very few rows or columns.
#include <dod/blas.h>

#include "bench/kit/compare.hpp"

namespace {

// Runs matrix-vector routines on one m x n matrix and two vectors, all held in a Problem. compare
// chooses the sizes, and for each of them builds a Problem and returns a closure around it; the
// function given as call then puts its members in the order that the routine expects. A Problem
// lives on between runs and many routines write to their own input, so its constants are chosen to
// let the numbers drift only slowly.
struct Problem {
  int64_t m, n, one = 1;
  // Small enough for a result to stay as it is however often it is computed from itself.
  double alpha = 1e-9, beta = 1;
  // The operand and the result change places with the transposition. A matrix of 50 x 100000 takes
  // 100000 numbers from x and gives 50 to y, or the reverse, so both have the longer length.
  std::vector<double> a = std::vector<double>(m * n, 1e-9),
                      x = std::vector<double>(std::max(m, n), 1), y = x;
};

// A routine on matrices of size x size; of m x size or size x n where one of these is given.
template <class Routine>
bench::Comparison compare(const std::string& routine, const std::string& variant,
                          void (*call)(Routine*, Problem&), int64_t m = 0, int64_t n = 0) {
  // Zero stands for a dimension that is not given. With 50 rows, the sizes make matrices of 50,000
  // and 5,000,000 elements.
  const auto sizes = m || n ? std::vector<int64_t>{1000, 100000}
                            : std::vector<int64_t>{32, 100, 200, 320, 1000, 3200};
  return bench::compare_blas<Routine>(
      routine, sizes,
      [=](Routine* run, int64_t size) {
        return [=, p = Problem{m ? m : size, n ? n : size}]() mutable { call(run, p); };
      },
      variant);
}

using Gemv = decltype(dod_blas_dgemv);
// As a template argument the letter needs no capture, so gemv<'N'> is a plain function that
// compare can take and deduce Routine from. The local copy is there because the routine wants an
// address.
template <char kLetter>
void gemv(Gemv* run, Problem& p) {
  const char trans = kLetter;
  run(&trans, &p.m, &p.n, &p.alpha, p.a.data(), &p.m, p.x.data(), &p.one, &p.beta, p.y.data(),
      &p.one);
}
using Trmv = decltype(dod_blas_dtrmv);
template <char kLetter>
void trmv(Trmv* run, Problem& p) {
  const char trans = kLetter;
  // Works in place on x. With ones for the diagonal, an element gains at most about n * 1e-9 in a
  // run, or 3.2e-6 for n = 3200.
  run("U", &trans, "U", &p.n, p.a.data(), &p.m, p.x.data(), &p.one);
}

const bench::Comparison comparisons[] = {
    compare("dgemv", "_N", gemv<'N'>),
    compare("dgemv", "_T", gemv<'T'>),
    compare("dgemv", "_N_50_rows", gemv<'N'>, 50),
    compare("dgemv", "_N_50_columns", gemv<'N'>, 0, 50),
    compare("dgemv", "_T_50_rows", gemv<'T'>, 50),
    compare("dgemv", "_T_50_columns", gemv<'T'>, 0, 50),
    compare("dtrmv", "_N", trmv<'N'>),
    compare("dtrmv", "_T", trmv<'T'>),
    compare<decltype(dod_blas_dtrsv)>("dtrsv", "",
                                      [](auto* run, Problem& p) {
                                        // Routine is spelled out for the lambdas, since it cannot
                                        // be deduced from them. The unit diagonal keeps the solve
                                        // from dividing by 1e-9.
                                        run("L", "N", "U", &p.n, p.a.data(), &p.m, p.x.data(),
                                            &p.one);
                                      }),
    compare<decltype(dod_blas_dger)>("dger", "",
                                     [](auto* run, Problem& p) {
                                       // Here the matrix is the output: each element grows by 1e-9
                                       // per run, while x and y stay at 1.
                                       run(&p.m, &p.n, &p.alpha, p.x.data(), &p.one, p.y.data(),
                                           &p.one, p.a.data(), &p.m);
                                     }),
    compare<decltype(dod_blas_dsymv)>("dsymv", "",
                                      [](auto* run, Problem& p) {
                                        run("U", &p.n, &p.alpha, p.a.data(), &p.m, p.x.data(),
                                            &p.one, &p.beta, p.y.data(), &p.one);
                                      }),
    compare<decltype(dod_blas_dsyr)>("dsyr", "",
                                     [](auto* run, Problem& p) {
                                       run("L", &p.n, &p.alpha, p.x.data(), &p.one, p.a.data(),
                                           &p.m);
                                     }),
    compare<decltype(dod_blas_dsyr2)>("dsyr2", "", [](auto* run, Problem& p) {
      run("L", &p.n, &p.alpha, p.x.data(), &p.one, p.y.data(), &p.one, p.a.data(), &p.m);
    })};

}  // namespace
