// A symmetric band matrix with 64 off-diagonals to tridiagonal form, with Q and without, against
// OpenBLAS. Every run includes the copy of a fresh band.
#include <dod/lapack.h>

#include "bench/kit/compare.hpp"
#include "tests/kit/data.hpp"

namespace {

using Vector = std::vector<double>;

constexpr int64_t kWidth = 64;

using Reference = void(const char* vect, const char* uplo, const int64_t* n, const int64_t* kd,
                       double* ab, const int64_t* ldab, double* d, double* e, double* q,
                       const int64_t* ldq, double* work, int64_t* info, size_t, size_t);

// Set up from n and ld alone; the other members follow in order of declaration, so band must come
// before copy. The caller sizes q and work, whose needs differ between the two libraries.
struct Problem {
  int64_t n, ld;
  Vector band = test::random_vector<double>(ld * n), copy = band;
  Vector d = Vector(n), e = d, q, work;

  double* fresh() {
    std::copy(band.begin(), band.end(), copy.begin());
    return copy.data();
  }
};

bench::Subject ours(const char* vect) {
  return {"ours", "", [=](int64_t n) {
            Problem p{n, 2 * kWidth};
            if (*vect == 'V') p.q.resize(n * n);
            // The length of work is passed along as lwork, while dsbtrd below takes no length and
            // expects n elements.
            p.work.resize(n * 64);
            return [=]() mutable {
              const int64_t lwork = p.work.size();
              int64_t info;
              dod_lapack_dsbrdbm(vect, "L", &n, &kWidth, p.fresh(), &p.ld, p.d.data(), p.e.data(),
                                 p.q.data(), &n, p.work.data(), &lwork, &info);
            };
          }};
}

bench::Subject openblas(const char* vect) {
  return {"openblas", bench::kOpenBlas, [=](int64_t n) {
            auto* const sbtrd = bench::function<Reference>("dsbtrd_");
            // The lower triangle of the band needs the main diagonal and 64 below it, so 65 rows
            // are the least that ld may be.
            Problem p{n, kWidth + 1};
            // Without "V" dsbtrd doesn't reference q, so it stays empty; with it, n = 4000 takes
            // 128 MB.
            if (*vect == 'V') p.q.resize(n * n);
            p.work.resize(n);
            return [=]() mutable {
              int64_t info;
              // The two ones are the lengths of vect and uplo, which Fortran compilers expect
              // after the declared arguments.
              sbtrd(vect, "L", &n, &kWidth, p.fresh(), &p.ld, p.d.data(), p.e.data(), p.q.data(),
                    &n, p.work.data(), &info, 1, 1);
            };
          }};
}

const bench::Comparison with_q{"dsbrdbm", {1000, 2000, 4000}, {ours("V"), openblas("V")}};
const bench::Comparison without_q{"dsbrdbm_without_q", {1000, 4000}, {ours("N"), openblas("N")}};

}  // namespace
