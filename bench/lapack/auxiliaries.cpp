// Norms, copies, row interchanges, band and tridiagonal systems, and the elimination without
// interchanges, against their sequential kernels and OpenBLAS on its own threads.
#include <dod/core/lapack.h>
#include <dod/lapack.h>

#include <random>

#include "bench/kit/compare.hpp"

namespace {

using bench::Comparison;
using Vector = std::vector<double>;
using Sizes = std::vector<int64_t>;

constexpr double kZero = 0, kOne = 1, kSmall = 1e-9;
constexpr int64_t kStep = 1;

// The seed is fixed, so calls of the same length give the same numbers and the subjects of a
// comparison work on equal data.
Vector random_vector(int64_t n) {
  std::mt19937_64 random(1);
  Vector x(n);
  for (double& value : x) value = std::uniform_real_distribution<double>(-1, 1)(random);
  return x;
}

// Our routine, its kernel, whose name bears a prefix, and OpenBLAS's.
// prepare(run, size) makes a problem and returns a function that calls run on it.
template <class Routine, class Prepare>
Comparison compare(const std::string& routine, const std::string& variant, const Sizes& sizes,
                   Prepare prepare, const std::string& prefix = "x") {
  // The symbol is looked up and the problem made when the inner function gets its size, not while
  // the globals are set up. Captures are by value because the subject outlives this call.
  const auto subject = [=](const char* name, const char* library, const std::string& symbol) {
    return bench::Subject{name, library, [=](int64_t size) {
                            return prepare(bench::function<Routine>(symbol.c_str()), size);
                          }};
  };
  // The variant goes into the title alone and the prefix into the kernel's symbol alone: "dlange"
  // with "_M" and "ps_x" is listed as dlange_M and looks up dod_lapack_dlange,
  // dod_lapack_ps_xdlange and dlange_.
  return {routine + variant,
          sizes,
          {subject("ours", "", "dod_lapack_" + routine),
           subject("kernel", "", "dod_lapack_" + prefix + routine),
           subject("openblas", bench::kOpenBlas, routine + "_")}};
}

// call(run, n, a, b, work, pivots) on matrices of order n.
template <class Routine, class Call>
Comparison square(const std::string& routine, const std::string& variant, const std::string& prefix,
                  Call call) {
  return compare<Routine>(
      routine, variant, {50, 100, 200, 400, 1000, 3200},
      [=](Routine* run, int64_t n) {
        std::vector<int64_t> pivots(n);
        std::mt19937_64 random(1);
        // Row numbers count from 1, and each row is exchanged with itself or a later one, as a
        // factorization would do. For n = 50 the first pivot lies in 1 to 50 and the last is 50.
        for (int64_t i = 0; i < n; ++i) pivots[i] = 1 + i + random() % (n - i);
        // The arrays belong to the returned function and carry over from run to run. That does no
        // harm here: the norms and dlacpy only read a, dlaset writes the same values each time,
        // and dlaswp just permutes rows, so the elements stay within their range.
        return [=, a = random_vector(n * n), b = Vector(n * n), work = Vector(n)]() mutable {
          call(run, &n, a.data(), b.data(), work.data(), pivots.data());
        };
      },
      prefix);
}

// The function keeps the pointer and not the text, so letter must outlive the benchmark, as a
// string literal does. The array work is there for the "I" norm, which sums along rows and needs n
// elements.
Comparison norm(const char* letter) {
  return square<decltype(dod_lapack_dlange)>("dlange", std::string("_") + letter, "ps_x",
                                             [=](auto* run, auto* n, auto* a, auto*, auto* work,
                                                 auto*) { run(letter, n, n, a, n, work); });
}
// Only the lower triangle is read. The "I" norm is left out below because it equals the "1" norm
// for a symmetric matrix.
Comparison symmetric_norm(const char* letter) {
  return square<decltype(dod_lapack_dlansy)>("dlansy", std::string("_") + letter, "ps_x",
                                             [=](auto* run, auto* n, auto* a, auto*, auto* work,
                                                 auto*) { run(letter, "L", n, a, n, work); });
}

const Comparison matrices[] = {
    norm("M"),
    norm("1"),
    norm("I"),
    norm("F"),
    symmetric_norm("M"),
    symmetric_norm("1"),
    symmetric_norm("F"),
    square<decltype(dod_lapack_dlacpy)>(
        "dlacpy", "", "x",
        [](auto* run, auto* n, auto* a, auto* b, auto*, auto*) { run("A", n, n, a, n, b, n); }),
    square<decltype(dod_lapack_dlaset)>("dlaset", "", "x",
                                        [](auto* run, auto* n, auto* a, auto*, auto*, auto*) {
                                          // Zero goes off the diagonal and one on it, so a becomes
                                          // the identity.
                                          run("A", n, n, &kZero, &kOne, a, n);
                                        }),
    square<decltype(dod_lapack_dlaswp)>(
        "dlaswp", "", "x", [](auto* run, auto* n, auto* a, auto*, auto*, auto* pivots) {
          // The first kStep is the first row to exchange and the last one the stride through
          // pivots; with n as the last row, all n interchanges are applied.
          run(n, a, n, &kStep, n, pivots, &kStep);
        })};

// A band matrix of order 4000 with that many diagonals on each side of the main one. Every run
// includes the copy of a fresh matrix.
const Comparison band = compare<decltype(dod_lapack_dgbtrf)>(
    "dgbtrf", "", {2, 8, 32, 64, 128, 256, 512}, [](auto* run, int64_t diagonals) {
      // Storage for dgbtrf takes 2 kl + ku + 1 rows, the first kl of them for the fill-in that
      // interchanges cause. With kl = ku = 8 that makes 25.
      const int64_t n = 4000, ldab = 3 * diagonals + 1;
      return [=, a = random_vector(ldab * n), ab = Vector(ldab * n),
              pivots = std::vector<int64_t>(n)]() mutable {
        int64_t info;
        std::copy(a.begin(), a.end(), ab.begin());
        run(&n, &n, &diagonals, &diagonals, ab.data(), &ldab, pivots.data(), &info);
      };
    });

// Factors of order 2000 close to the identity, so that repeated solves leave B as it is.
struct Factors {
  // Members are initialized in the order of their declaration, so n and ldab must stay ahead of
  // the vectors whose lengths they give.
  int64_t n = 2000, diagonals, ldab, nrhs, info;
  Vector band, one, small, b;
  std::vector<int64_t> pivots;

  Factors(int64_t diagonals, int64_t nrhs)
      : diagonals(diagonals),
        ldab(3 * diagonals + 1),
        nrhs(nrhs),
        band(ldab * n, kSmall),
        one(n, 1),
        small(n, kSmall),
        b(n * nrhs, 1),
        pivots(n) {
    for (int64_t i = 0; i < n; ++i) {
      // The main diagonal of U lies below kl + ku superdiagonals, fill-in included, and above the
      // multipliers. With 2 diagonals a column has 7 rows: 0 to 3 above the diagonal, 4 for it, 5
      // and 6 for the multipliers.
      band[2 * diagonals + i * ldab] = 1;
      // Pivots count from 1, so each row stays where it is.
      pivots[i] = i + 1;
    }
  }
};

// The size is the number of right-hand sides.
template <class Routine>
Comparison solve(const std::string& routine, void (*call)(Routine*, Factors&),
                 int64_t diagonals = 1) {
  // The width tells the two dgbtrs comparisons apart, as "_2" and "_100". The tridiagonal solvers
  // leave it at 1 and get no suffix.
  return compare<Routine>(routine, diagonals > 1 ? "_" + std::to_string(diagonals) : "",
                          {1, 4, 16, 100, 1000}, [=](Routine* run, int64_t nrhs) {
                            return [=, f = Factors(diagonals, nrhs)]() mutable { call(run, f); };
                          });
}
void solve_band(decltype(dod_lapack_dgbtrs)* run, Factors& f) {
  run("N", &f.n, &f.diagonals, &f.diagonals, &f.nrhs, f.band.data(), &f.ldab, f.pivots.data(),
      f.b.data(), &f.n, &f.info);
}
void solve_tridiagonal(decltype(dod_lapack_dgttrs)* run, Factors& f) {
  // One array serves as the multipliers and as both superdiagonals of U, which works because the
  // solver only reads its factors. They need n - 1, n - 1 and n - 2 elements, so n is enough for
  // each.
  run("N", &f.n, &f.nrhs, f.small.data(), f.one.data(), f.small.data(), f.small.data(),
      f.pivots.data(), f.b.data(), &f.n, &f.info);
}
void solve_definite(decltype(dod_lapack_dpttrs)* run, Factors& f) {
  // Here the factors are L D L^T: the ones are the diagonal of D, the small values the subdiagonal
  // of L.
  run(&f.n, &f.nrhs, f.one.data(), f.small.data(), f.b.data(), &f.n, &f.info);
}
const Comparison solves[] = {solve("dgbtrs", solve_band, 2), solve("dgbtrs", solve_band, 100),
                             solve("dgttrs", solve_tridiagonal), solve("dpttrs", solve_definite)};

// The elimination without interchanges beside the factorization with them, on a matrix that needs
// none. Every run includes the copy of a fresh matrix.
template <class Routine, class Call>
bench::Subject elimination(const char* name, const char* symbol, Call call) {
  return {name, "", [=](int64_t n) {
            auto* const run = bench::function<Routine>(symbol);
            Vector a = random_vector(n * n);
            // Makes each column diagonally dominant: for n = 200 the other 199 elements add up to
            // at most 199 in absolute value, against 200 on the diagonal. Elimination keeps this
            // property, so no pivot comes near zero without interchanges.
            for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = n;
            return [=, work = Vector(n * n), pivots = std::vector<int64_t>(n)]() mutable {
              int64_t info;
              std::copy(a.begin(), a.end(), work.begin());
              call(run, &n, work.data(), pivots.data(), &info);
            };
          }};
}
// Takes the pivots without using them, so that elimination can call it just as it calls the
// function for dgetrf.
constexpr auto eliminate = [](auto* run, int64_t* n, double* a, int64_t*, int64_t* info) {
  run(n, n, n, a, n, info);
};
using Elimination = decltype(dod_lapack_dgetrfnpi);
const Comparison eliminations{
    "dgetrfnpi",
    {200, 500, 1000, 2000, 4000},
    {elimination<Elimination>("ours", "dod_lapack_dgetrfnpi", eliminate),
     elimination<Elimination>("kernel", "dod_lapack_xdgetrfnpi", eliminate),
     elimination<decltype(dod_lapack_dgetrf)>(
         "getrf", "dod_lapack_dgetrf",
         [](auto* run, int64_t* n, double* a, int64_t* pivots, int64_t* info) {
           // Still has to search each column for its pivot, though it finds it on the diagonal.
           run(n, n, a, n, pivots, info);
         })}};

}  // namespace
