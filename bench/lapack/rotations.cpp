// Rotations of a matrix and reductions of matrix pairs against the sequential kernels and OpenBLAS.
// Every run of a reduction includes copies of the fresh matrices.
#include <dod/core/lapack.h>
#include <dod/lapack.h>

#include "bench/kit/compare.hpp"
#include "tests/kit/data.hpp"

namespace {

using Complex = dod_complex_double;
using Vector = std::vector<Complex>;

// ---- lasr3: as many sequences as an iteration for singular values has at hand

constexpr int64_t kSequences = 64;

// turn(n, c and s, a) with the arrays of 64 sequences for a of order n.
template <class Turn>
auto on_matrix(int64_t n, Turn turn) {
  std::vector<double> cs(2 * kSequences * n);
  const auto angles = test::random_vector<double>(kSequences * n);
  for (int64_t i = 0; i < kSequences * n; ++i) {
    // Each sequence has a column of n cosines followed by a column of n sines. The division has to
    // come first, as it drops the remainder: for n = 300, i = 301 is element 1 of sequence 1, with
    // its cosine at 1 * 2 * 300 + 1 = 601 and its sine at 901.
    const int64_t at = i / n * 2 * n + i % n;
    cs[at] = std::cos(angles[i]);
    cs[at + n] = std::sin(angles[i]);
  }
  // Runs go on turning the same matrix without a fresh copy. Rotations keep its norm, so its
  // elements neither grow nor vanish however often it is turned.
  return [=, a = test::random_vector<double>(n * n)]() mutable { turn(n, cs.data(), a.data()); };
}

bench::Subject turned_by_us(char side) {
  return {"ours", "", [=](int64_t order) {
            return on_matrix(order, [=](int64_t n, const double* cs, double* a) {
              // No workspace is passed: the length is 0 and the pointer null.
              const int64_t lwork = 0;
              dod_lapack_dlasr3(&side, "V", "F", &n, &n, &kSequences, cs, &n, a, &n, nullptr,
                                &lwork, nullptr);
            });
          }};
}

bench::Subject turned_by_openblas(char side) {
  return {"openblas", bench::kOpenBlas, [=](int64_t order) {
            using Lasr =
                void(const char*, const char*, const char*, const int64_t*, const int64_t*,
                     const double*, const double*, double*, const int64_t*, size_t, size_t, size_t);
            auto* const run = bench::function<Lasr>("dlasr_");
            return on_matrix(order, [=](int64_t n, const double* cs, double* a) {
              // dlasr takes one sequence a call, so the 64 are applied one by one. Their order
              // matters, since rotations of shared rows or columns do not commute. For n = 300
              // sequence 1 has its cosines from 600 and its sines from 900.
              for (int64_t k = 0; k < kSequences; ++k) {
                // The three ones at the end are the lengths of the character arguments, which
                // Fortran passes by value after all others.
                run(&side, "V", "F", &n, &n, cs + 2 * k * n, cs + (2 * k + 1) * n, a, &n, 1, 1, 1);
              }
            });
          }};
}

// In storage by columns, rotations from the left mix neighbours within a column, and those from
// the right mix whole neighbouring columns.
const bench::Comparison left{
    "dlasr3 left", {300, 1000, 3000}, {turned_by_us('L'), turned_by_openblas('L')}};
const bench::Comparison right{
    "dlasr3 right", {300, 1000, 3000}, {turned_by_us('R'), turned_by_openblas('R')}};

// ---- Pairs

struct Pair {
  int64_t n;
  // a has to be declared first, as b, q and z are initialized from it. For q and z only the size
  // counts, because reduce() overwrites them.
  Vector a, b, q = a, z = a;

  explicit Pair(int64_t n) : n(n), a(test::random_vector<Complex, Vector>(n * n)), b(a) {
    for (int64_t j = 0; j < n; ++j) {
      b[j * (n + 1)] += 3;
      // Clears column j below the diagonal, since the reduction takes b as upper triangular. For n
      // = 3 and j = 1 that is element 5 alone; for the last column the range is empty.
      std::fill(&b[j * (n + 1)] + 1, b.data() + (j + 1) * n, Complex());
    }
  }
  // Works in place: a becomes Hessenberg and b stays triangular. With "I" q and z start as
  // identities and gather the rotations, so their old contents do not matter.
  void reduce(decltype(dod_lapack_zgghrd)* run) {
    const int64_t first = 1;
    int64_t info;
    run("I", "I", &n, &first, &n, a.data(), &n, b.data(), &n, q.data(), &n, z.data(), &n, &info);
  }
};

bench::Subject reduced(const char* name, const char* symbol) {
  return {name, "", [=](int64_t n) {
            auto* const run = bench::function<decltype(dod_lapack_zgghrd)>(symbol);
            return [=, fresh = Pair(n), pair = Pair(n)]() mutable {
              pair = fresh;
              pair.reduce(run);
            };
          }};
}

bench::Subject iterated(const char* name, const char* symbol) {
  return {name, "", [=](int64_t n) {
            auto* const run = bench::function<decltype(dod_lapack_zhgeqz)>(symbol);
            Pair fresh(n);
            // The iteration needs a Hessenberg and triangular pair. Our reduction prepares it for
            // either subject, outside the runs.
            fresh.reduce(dod_lapack_zgghrd);
            return [=, pair = fresh, alpha = Vector(n), beta = Vector(n), work = Vector(n),
                    real = std::vector<double>(n)]() mutable {
              // The iteration leaves Schur forms in a and b, and "V" multiplies into the q and z
              // of the reduction. Without the copy, the next run would start from a pair that has
              // already converged.
              pair = fresh;
              const int64_t first = 1;
              int64_t info;
              run("S", "V", "V", &n, &first, &n, pair.a.data(), &n, pair.b.data(), &n, alpha.data(),
                  beta.data(), pair.q.data(), &n, pair.z.data(), &n, work.data(), &n, real.data(),
                  &info);
            };
          }};
}

const bench::Comparison hessenberg{
    "zgghrd",
    {200, 450, 1000, 2000},
    {reduced("ours", "dod_lapack_zgghrd"), reduced("kernel", "dod_lapack_xzgghrd")}};
const bench::Comparison schur{
    "zhgeqz",
    {200, 450, 1000, 2000},
    {iterated("ours", "dod_lapack_zhgeqz"), iterated("kernel", "dod_lapack_xzhgeqz")}};

}  // namespace
