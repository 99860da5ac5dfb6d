// Banded matrices stored by diagonals and as skylines, against rows of entries and the routines for
// dense bands.
#include <dod/spblas.h>

#include <memory>

#include "bench/spblas/bands.hpp"
#include "bench/spblas/matrices.hpp"

namespace {

// One matrix in two forms with its vectors. The scalars are members because the routines take them
// by address.
struct Problem {
  const bench::Bands a;
  // Built from a, and members are initialized in the order of their declaration, so it has to stay
  // below a. The same holds for half, x and y.
  const bench::Skyline lower{a};
  const int64_t one = 1, half = a.kHalf;
  const double unity = 1, zero = 0;
  std::vector<double> x, y;

  // The rows are the entries divided by the 25 diagonals: 100,000 entries give 4,000 rows.
  explicit Problem(int64_t entries) : a(entries), x(a.rows, 1), y(a.rows) {}
};

// The problem is built once per size, outside the timing. It sits behind a shared pointer, so that
// run can write y although the function holding it is constant.
template <class Run>
bench::Subject subject(const char* name, const char* library, Run run) {
  return {name, library, [=](int64_t entries) -> std::function<void()> {
            return [=, p = std::make_shared<Problem>(entries)] { run(*p); };
          }};
}

// All 25 diagonals as a general matrix. The factor zero for y means that its old contents do not
// count, so runs can repeat.
const auto diamv = subject("ours", "", [](Problem& p) {
  dod_spblas_dod_ddiamv("N", &p.a.rows, &p.a.rows, &p.unity, "GLNF", p.a.val.data(), &p.a.rows,
                        p.a.idiag.data(), &p.a.ndiag, p.x.data(), &p.zero, p.y.data());
});
// Solves with the lower triangle, although the same 25 diagonals are passed; the letters of the
// description select it. x is the right-hand side and y receives the solution.
const auto diasv = subject("ours", "", [](Problem& p) {
  dod_spblas_dod_ddiasv("N", &p.a.rows, &p.unity, "TLNF", p.a.val.data(), &p.a.rows,
                        p.a.idiag.data(), &p.a.ndiag, p.x.data(), p.y.data());
});
// The skyline holds the lower triangle alone, and the S makes it stand for the whole symmetric
// matrix. This is the product of diamv from about half the numbers: 51,922 instead of 100,000 for
// 4,000 rows.
const auto skymv = subject("ours", "", [](Problem& p) {
  dod_spblas_dod_dskymv("N", &p.a.rows, &p.a.rows, &p.unity, "SLNF", p.lower.val.data(),
                        p.lower.pntr.data(), p.x.data(), &p.zero, p.y.data());
});
// The same skyline, now taken as a triangular matrix to solve with.
const auto skysv = subject("ours", "", [](Problem& p) {
  dod_spblas_dod_dskysv("N", &p.a.rows, &p.unity, "TLNF", p.lower.val.data(), p.lower.pntr.data(),
                        p.x.data(), p.y.data());
});

// Uses the banded matrix by rows of entries from matrices.hpp instead of a Problem.
const bench::Subject csrmv = {
    "csrmv", "", [](int64_t entries) -> std::function<void()> {
      const auto a = std::make_shared<bench::Matrix>(bench::banded(entries));
      // It must be mutable, since y is a member of the lambda and is written. The pointers are
      // taken anew in each run, so they stay right when the function is copied or moved.
      return
          [a, x = std::vector<double>(a->rows(), 1), y = std::vector<double>(a->rows())]() mutable {
            const int64_t rows = a->rows();
            const double one = 1, zero = 0;
            dod_spblas_dod_dcsrmv("N", &rows, &rows, &one, "GLNC", a->val.data(), a->indx.data(),
                                  a->pntr.data(), a->pntr.data() + 1, x.data(), &zero, y.data());
          };
    }};

using Gbmv = void(const char*, const int64_t*, const int64_t*, const int64_t*, const int64_t*,
                  const double*, const double*, const int64_t*, const double*, const int64_t*,
                  const double*, double*, const int64_t*);
using Sbmv = void(const char*, const int64_t*, const int64_t*, const double*, const double*,
                  const int64_t*, const double*, const int64_t*, const double*, double*,
                  const int64_t*);
using Tbsv = void(const char*, const char*, const char*, const int64_t*, const int64_t*,
                  const double*, const int64_t*, double*, const int64_t*);

// Every column of the band holds the same numbers: those of the diagonals from `first` on.
std::vector<double> dense_band(const bench::Bands& a, int64_t first) {
  // The layout of dense bands, column by column: 25 numbers for first = -12 and 13 for first = 0.
  // The places that stick out of the matrix at its corners are filled as well; the routines do not
  // read them.
  std::vector<double> band;
  for (int64_t column = 0; column < a.rows; ++column) {
    for (int64_t distance = first; distance <= a.kHalf; ++distance)
      band.push_back(a.value(distance));
  }
  return band;
}

// The name serves both as the label and as the symbol to look up. The leading dimension is the
// length of a band column, kHalf - first + 1, and must match what dense_band stores: 25 for
// dgbmv_, 13 for the others.
template <class Routine, class Run>
bench::Subject dense(const char* name, int64_t first, Run run) {
  return {name, bench::kOpenBlas, [=](int64_t entries) -> std::function<void()> {
            const auto p = std::make_shared<Problem>(entries);
            const auto routine = bench::function<Routine>(name);
            return [=, band = dense_band(p->a, first), leading = p->a.kHalf - first + 1] {
              run(routine, *p, band.data(), &leading);
            };
          }};
}

// half is passed twice, for the diagonals below and above the main one.
const auto gbmv =
    dense<Gbmv>("dgbmv_", -bench::Bands::kHalf,
                [](Gbmv* gbmv, Problem& p, const double* band, const int64_t* leading) {
                  gbmv("N", &p.a.rows, &p.a.rows, &p.half, &p.half, &p.unity, band, leading,
                       p.x.data(), &p.one, &p.zero, p.y.data(), &p.one);
                });
// Starting at distance 0 puts the main diagonal first in each column, as the lower form ("L")
// expects.
const auto sbmv = dense<Sbmv>(
    "dsbmv_", 0, [](Sbmv* sbmv, Problem& p, const double* band, const int64_t* leading) {
      sbmv("L", &p.a.rows, &p.half, &p.unity, band, leading, p.x.data(), &p.one, &p.zero,
           p.y.data(), &p.one);
    });
const auto tbsv = dense<Tbsv>(
    "dtbsv_", 0, [](Tbsv* tbsv, Problem& p, const double* band, const int64_t* leading) {
      // dtbsv solves in place, so the right-hand side is copied first; otherwise a second run
      // would start from the solution of the first. The copy is part of the time.
      p.y = p.x;
      tbsv("L", "N", "N", &p.a.rows, &p.half, band, leading, p.y.data(), &p.one);
    });

// The subjects are copied into this table, so they have to be defined above it. The dense
// triangular solve serves as the peer of both solves, since diagonals and skyline describe the
// same triangle.
const bench::Comparison comparisons[] = {{"ddiamv", {100'000, 10'000'000}, {diamv, csrmv, gbmv}},
                                         {"ddiasv", {100'000, 10'000'000}, {diasv, tbsv}},
                                         {"dskymv", {100'000, 10'000'000}, {skymv, sbmv}},
                                         {"dskysv", {100'000, 10'000'000}, {skysv, tbsv}}};

}  // namespace
