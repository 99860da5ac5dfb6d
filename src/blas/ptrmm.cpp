// B = alpha op(A) B or alpha B op(A) with a packed triangle, on all cores: every thread takes some
// of the vectors beside the triangle.
#include <dod/blas.h>
#include <dod/core/blas.h>

#include "core/blas/level3.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

// The additions of one thread's vectors that make up for a fork, with the triangle on the left and
// on the right.
constexpr double kLeastWork[] = {12000, 200000};

template <class T, class Kernel>
void ptrmm(const char* side, int64_t m, int64_t n, T* b, int64_t ldb, Kernel kernel) {
  if (m <= 0 || n <= 0) return;
  const bool left = is_letter(*side, 'L');
  const int64_t order = left ? m : n, vectors = left ? n : m;
  const int threads = dod_serv_domain_get_max_threads(DOD_DOMAIN_BLAS);
  const double work = double(vectors / threads) * double(order + 1) * double(order);
  run_team(work < kLeastWork[!left] ? 1 : threads, [&](Member member) {
    const Range share = balanced_range(vectors, member.index, member.size);
    if (left) {
      kernel(m, share.length, b + share.start * ldb);
    } else {
      kernel(share.length, n, b + share.start);
    }
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                             \
  void dod_blas_##p##ptrmm(const char* side, const char* uplo, const char* transa,               \
                           const char* diag, const int64_t* m, const int64_t* n, const T* alpha, \
                           const T* ap, T* b, const int64_t* ldb) {                              \
    dod::ptrmm(side, *m, *n, b, *ldb, [=](int64_t rows, int64_t columns, T* part) {              \
      dod_blas_x##p##ptrmm(side, uplo, transa, diag, &rows, &columns, alpha, ap, part, ldb);     \
    });                                                                                          \
  }
DOD_FOR_EACH_REAL(EXPORT)
