// Ten thousand LU factorizations, solves or inverses in one call against threads that share a loop
// of OpenBLAS's own. Every run includes the copy of fresh data, whose time stands beside.
#include <dod/lapack_batch.h>

#include <random>

#include "bench/kit/compare.hpp"

namespace {

using Size = const int64_t*;
using Getrf = void(Size m, Size n, double* a, Size lda, int64_t* ipiv, int64_t* info);
using Getrs = void(const char* trans, Size n, Size nrhs, const double* a, Size lda, Size ipiv,
                   double* b, Size ldb, int64_t* info);
using Getri = void(Size n, double* a, Size lda, Size ipiv, double* work, Size lwork, int64_t* info);

// Matrix i starts at i * square in the arrays of elements and its pivots at i * n. Members depend
// on those declared before them, so their order matters. For n = 64 each of the three arrays of
// elements holds 40,960,000 doubles, about 328 MB.
struct Matrices {
  int64_t n, count = 10000, square = n * n, one = 1;
  std::vector<double> fresh = std::vector<double>(count * square), a = fresh, result = fresh;
  std::vector<int64_t> pivots = std::vector<int64_t>(count * n), info = pivots;

  Matrices(int64_t n, bool factored) : n(n) {
    std::mt19937_64 random(1);
    std::uniform_real_distribution<double> in(-1, 1);
    for (double& x : fresh) x = in(random);
    a = fresh;
    if (!factored) return;
    // Solves and inverses start from factors: a is factored once, untimed, and then becomes the
    // fresh data that refresh restores. The pivots stay valid, since refresh leaves them alone.
    factor();
    fresh = a;
  }
  void factor() {
    dod_lapack_dgetrf_batch_strided(&n, &n, a.data(), &n, &square, pivots.data(), &n, &count,
                                    info.data(), 0);
  }
  void refresh() {
    each([this](int64_t i) { std::copy_n(&fresh[i * square], square, &a[i * square]); });
  }
  template <class Work>
  void each(const Work& work) {
#pragma omp parallel for
    for (int64_t i = 0; i < count; ++i) work(i);
  }
};

template <class Run>
bench::Subject subject(const char* name, const char* library, bool factored, Run run) {
  return {name, library, [=](int64_t n) {
            return [=, all = Matrices(n, factored)]() mutable {
              all.refresh();
              run(all);
            };
          }};
}

// Refreshes and does nothing else, so its time can be subtracted from that of the other subjects
// of the same size.
const bench::Subject copy = subject("copy", "", false, [](Matrices&) {});

const bench::Comparison comparisons[] = {
    {"dgetrf_batch",
     {4, 16, 64},
     {subject("ours", "", false, [](Matrices& all) { all.factor(); }),
      subject("openblas", bench::kOpenBlas, false,
              [](Matrices& all) {
                // Looked up once, in the first run and before the threads start, then kept for
                // later runs and sizes.
                static auto* const getrf = bench::function<Getrf>("dgetrf_");
                all.each([&](int64_t i) {
                  getrf(&all.n, &all.n, &all.a[i * all.square], &all.n, &all.pivots[i * all.n],
                        &all.info[i]);
                });
              }),
      copy}},
    {"dgetrs_batch",
     {4, 16, 64},
     {subject("ours", "", true,
              [](Matrices& all) {
                // Here result holds the right-hand sides, one per matrix and n apart, so just its
                // first count * n elements are used: 40,000 of 160,000 for n = 4.
                dod_lapack_dgetrs_batch_strided(
                    "N", &all.n, &all.one, all.a.data(), &all.n, &all.square, all.pivots.data(),
                    &all.n, all.result.data(), &all.n, &all.n, &all.count, all.info.data(), 0);
              }),
      subject("openblas", bench::kOpenBlas, true,
              [](Matrices& all) {
                static auto* const getrs = bench::function<Getrs>("dgetrs_");
                all.each([&](int64_t i) {
                  getrs("N", &all.n, &all.one, &all.a[i * all.square], &all.n,
                        &all.pivots[i * all.n], &all.result[i * all.n], &all.n, &all.info[i]);
                });
              }),
      copy}},
    {"dgetri_oop_batch",
     {4, 16, 64},
     {subject("ours", "", true,
              [](Matrices& all) {
                // Writes the inverses to result and takes the factors from a, whereas getri below
                // inverts in place.
                dod_lapack_dgetri_oop_batch_strided(
                    &all.n, all.a.data(), &all.n, &all.square, all.pivots.data(), &all.n,
                    all.result.data(), &all.n, &all.square, &all.count, all.info.data(), 0);
              }),
      subject("openblas", bench::kOpenBlas, true,
              [](Matrices& all) {
                static auto* const getri = bench::function<Getri>("dgetri_");
                all.each([&](int64_t i) {
                  // As getri leaves its inverse in a, result is free to serve as workspace. Each
                  // matrix has its own n * n elements of it, so threads never share any; for n =
                  // 64 that is 4096, or 64 per row.
                  double* const work = &all.result[i * all.square];
                  getri(&all.n, &all.a[i * all.square], &all.n, &all.pivots[i * all.n], work,
                        &all.square, &all.info[i]);
                });
              }),
      copy}}};

}  // namespace
