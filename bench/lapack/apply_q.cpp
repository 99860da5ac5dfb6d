// Products with Q and Q itself against OpenBLAS on its own threads, beside our matrix product of
// the same order: gemm_s / ours_s is the share of its rate that a product with Q reaches, and two
// thirds of gemm_s / (ours_s - copy_s) that of Q's generation. Then the factorization of tall
// matrices, against the general ones.
#include <dod/lapack.h>

#include "bench/lapack/fresh.hpp"

namespace {

using Vector = std::vector<double>;

// As many reflectors of order m as a QR factorization of n columns leaves.
struct Reflectors {
  int64_t m, n;
  Vector a = test::random_vector<double>(m * n), tau = Vector(n);

  Reflectors(int64_t m, int64_t n) : m(m), n(n) {
    for (int64_t j = 0; j < n; ++j) {
      double norm = 1;
      for (int64_t i = j + 1; i < m; ++i) norm += a[i + j * m] * a[i + j * m];
      tau[j] = 2 / norm;
    }
  }
};

// Calls routine(work, &lwork) with the work array that it asks for.
template <class Routine>
void with_work(Vector& work, Routine routine) {
  int64_t lwork = -1;
  if (work.empty()) {
    double answer;
    routine(&answer, &lwork);
    work.resize(int64_t(answer));
  }
  lwork = int64_t(work.size());
  routine(work.data(), &lwork);
}

// C = Q^T C for a C with so many columns, or as many as rows.
bench::Subject multiply(const char* name, const char* library, const char* symbol,
                        int64_t columns = 0) {
  return {name, library, [=](int64_t m) {
            auto* const run = bench::function<decltype(dod_lapack_dormqr)>(symbol);
            const int64_t n = columns ? columns : m;
            return [=, q = Reflectors(m, m), c = test::random_vector<double>(m * n),
                    work = Vector()]() mutable {
              with_work(work, [&](double* room, const int64_t* lwork) {
                int64_t info;
                run("L", "T", &m, &n, &m, q.a.data(), &m, q.tau.data(), c.data(), &m, room, lwork,
                    &info);
              });
            };
          }};
}

// Without a symbol only the reflectors are copied.
bench::Subject generate(const char* name, const char* library, const char* symbol) {
  return {name, library, [=](int64_t n) {
            auto* const run =
                symbol ? bench::function<decltype(dod_lapack_dorgqr)>(symbol) : nullptr;
            return [=, q = Reflectors(n, n), a = Vector(n * n), work = Vector()]() mutable {
              std::copy(q.a.begin(), q.a.end(), a.begin());
              if (!run) return;
              with_work(work, [&](double* room, const int64_t* lwork) {
                int64_t info;
                run(&n, &n, &n, a.data(), &n, q.tau.data(), room, lwork, &info);
              });
            };
          }};
}

const bench::Subject product = bench::matrix_product();

const bench::Comparison products{"dormqr",
                                 {200, 500, 1000, 2000, 4000, 8000},
                                 {multiply("ours", "", "dod_lapack_dormqr"),
                                  multiply("openblas", bench::kOpenBlas, "dormqr_"), product}};
const bench::Comparison one_column{"dormqr, one column",
                                   {200, 1000, 4000},
                                   {multiply("ours", "", "dod_lapack_dormqr", 1),
                                    multiply("openblas", bench::kOpenBlas, "dormqr_", 1)}};
const bench::Comparison generated{
    "dorgqr",
    {200, 500, 1000, 2000, 4000, 8000},
    {generate("ours", "", "dod_lapack_dorgqr"), generate("openblas", bench::kOpenBlas, "dorgqr_"),
     product, generate("copy", "", nullptr)}};

constexpr int64_t kColumns = 100;

// factor(m, a, t) for a tall matrix; t has room for all scalar factors.
template <class Factor>
auto on_tall_copies(int64_t m, Factor factor) {
  return bench::on_fresh_copies(
      test::random_vector<double>(m * kColumns),
      [=, t = Vector(m * kColumns)](double* a) mutable { factor(m, a, t); });
}

bench::Subject factor(const char* name, const char* library, const char* symbol) {
  return {name, library, [=](int64_t rows) {
            auto* const run = bench::function<decltype(dod_lapack_dgeqrf)>(symbol);
            return on_tall_copies(rows,
                                  [=, work = Vector()](int64_t m, double* a, Vector& t) mutable {
                                    with_work(work, [&](double* room, const int64_t* lwork) {
                                      int64_t info;
                                      run(&m, &kColumns, a, &m, t.data(), room, lwork, &info);
                                    });
                                  });
          }};
}

const bench::Comparison tall{
    "dgetsqr, 100 columns",
    {1000, 10000, 100000, 1000000},
    {{"ours", "",
      [](int64_t rows) {
        return on_tall_copies(rows, [work = Vector()](int64_t m, double* a, Vector& t) mutable {
          const int64_t tsize = int64_t(t.size());
          with_work(work, [&](double* room, const int64_t* lwork) {
            int64_t info;
            dod_lapack_dgetsqr(&m, &kColumns, a, &m, t.data(), &tsize, room, lwork, &info);
          });
        });
      }},
     factor("geqrf", "", "dod_lapack_dgeqrf"),
     factor("openblas", bench::kOpenBlas, "dgeqrf_")}};

}  // namespace
