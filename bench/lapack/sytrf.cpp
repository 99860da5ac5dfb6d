// Factorizations of symmetric indefinite matrices, and solves with 100 right-hand sides, against
// OpenBLAS on its own threads. Every run includes the copy of a fresh matrix.
#include <dod/lapack.h>

#include "bench/lapack/fresh.hpp"

namespace {

using Vector = std::vector<double>;

// A factored matrix of order n; again() factors the same one once more.
struct Factors {
  // Comes first because the initializers of the arrays below use it. The struct is an aggregate,
  // so Factors{n, routine} fills these two fields in this order and the rest from their
  // initializers.
  int64_t n;
  decltype(dod_lapack_dsytrf)* factor;
  Vector a = test::random_vector<double>(n * n), l = Vector(n * n), work = Vector(n * 129);
  std::vector<int64_t> pivots = std::vector<int64_t>(n);

  // Restores l from a, which stays untouched, and factors it in place. l and pivots belong
  // together and are replaced together.
  void again() {
    // Stays below the n * 129 elements of work: 25600 of 25800 for n = 200.
    const int64_t lwork = n * 128;
    int64_t info;
    std::copy(a.begin(), a.end(), l.begin());
    factor("L", &n, l.data(), &n, pivots.data(), work.data(), &lwork, &info);
  }
};

bench::Subject factorization(const char* name, const char* library, const char* symbol) {
  return {name, library, [=](int64_t n) {
            auto* const run = bench::function<decltype(dod_lapack_dsytrf)>(symbol);
            return [factors = Factors{n, run}]() mutable { factors.again(); };
          }};
}
const bench::Comparison factorizations{"dsytrf",
                                       {200, 500, 1000, 2000, 4000, 8000},
                                       {factorization("ours", "", "dod_lapack_dsytrf"),
                                        factorization("openblas", bench::kOpenBlas, "dsytrf_")}};

bench::Subject solve(const char* name, const char* library, const char* prefix,
                     const char* suffix) {
  return {
      name, library, [=](int64_t n) {
        // Joins the parts of a name: "dod_lapack_" and "dsytrf" give dod_lapack_dsytrf, and a
        // suffix "_" gives dsytrf_.
        const auto symbol = [=](const char* routine) {
          return std::string(prefix) + routine + suffix;
        };
        // Factorization and solve come from the same library, so that the solve reads factors and
        // pivots in the form that its own library wrote.
        Factors factors{n, bench::function<decltype(dod_lapack_dsytrf)>(symbol("dsytrf").c_str())};
        factors.again();
        auto* const run = bench::function<decltype(dod_lapack_dsytrs)>(symbol("dsytrs").c_str());
        // The closure holds its own copy of the factors, made once before the runs. A solve
        // overwrites only b, so b alone has to be fresh. The 100 here must agree with kSides.
        return bench::on_fresh_copies(test::random_vector<double>(n * 100), [=](double* b) mutable {
          constexpr int64_t kSides = 100;
          int64_t info;
          run("L", &n, &kSides, factors.l.data(), &n, factors.pivots.data(), b, &n, &info);
        });
      }};
}
const bench::Comparison solves{
    "dsytrs, 100 right-hand sides",
    {200, 500, 1000, 2000, 4000},
    {solve("ours", "", "dod_lapack_", ""), solve("openblas", bench::kOpenBlas, "", "_")}};

}  // namespace
