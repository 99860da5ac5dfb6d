// Solves with a triangle and products with one, on all cores. The vectors beside the triangle do not depend
// on one another, so every thread takes some of them through the whole triangle.
#include "core/blas/triangular.hpp"

#include <dod/blas.h>
#include <dod/core/blas.h>

#include "core/blas/kernels.hpp"
#include "src/blas/team.hpp"

namespace dod {
namespace {

// The sequential kernel on some of the vectors.
template <bool kSolve, class T>
void run_kernel(const Triangular<T>& t, T alpha) {
  const char side = t.left ? 'L' : 'R', uplo = t.upper == (t.trans == 'N') ? 'U' : 'L';
  const char diag = t.unit ? 'U' : 'N';
  const int64_t m = t.left ? t.order : t.vectors, n = t.left ? t.vectors : t.order;
  if constexpr (kSolve) {
    core::trsm(side, uplo, t.trans, diag, m, n, alpha, t.a, t.lda, t.b, t.ldb);
  } else {
    core::trmm(side, uplo, t.trans, diag, m, n, alpha, t.a, t.lda, t.b, t.ldb);
  }
}

// One team divides the vectors, in whole cache lines.
template <bool kSolve, class T>
void divide_vectors(const Triangular<T>& t, T alpha, int threads) {
  run_team(threads, [&](Member member) {
    const Range share = balanced_range(t.vectors, member.index, member.size, 64 / sizeof(T));
    if (share.length > 0) run_kernel<kSolve>(t.share(share), alpha);
  });
}

template <bool kSolve, class T>
void triangular(const Triangular<T>& t, T alpha) {
  if (t.order < 1 || t.vectors < 1) return;
  if (alpha == T{}) return clear(t);
  const int threads = t.order <= 16 && t.vectors <= 16
                          ? 1
                          : std::min<int64_t>(dod_serv_domain_get_max_threads(DOD_DOMAIN_BLAS),
                                              std::max<int64_t>(t.vectors / 2, 1));
  divide_vectors<kSolve>(t, alpha, threads);
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                                  \
  void dod_blas_##p##trsm(const char* side, const char* uplo, const char* transa, const char* diag,   \
                          const int64_t* m, const int64_t* n, const T* alpha, const T* a,             \
                          const int64_t* lda, T* b, const int64_t* ldb) {                             \
    dod::triangular<true>(dod::Triangular<T>(side, uplo, transa, diag, *m, *n, a, *lda, b, *ldb),     \
                          *alpha);                                                                    \
  }                                                                                                   \
  void dod_blas_##p##trsm_direct(const char* side, const char* uplo, const char* transa,              \
                                 const char* diag, const int64_t* m, const int64_t* n,                \
                                 const T* alpha, const T* a, const int64_t* lda, T* b,                \
                                 const int64_t* ldb) {                                                \
    dod_blas_x##p##trsm(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);                       \
  }                                                                                                   \
  void dod_blas_##p##trmm(const char* side, const char* uplo, const char* transa, const char* diag,   \
                          const int64_t* m, const int64_t* n, const T* alpha, const T* a,             \
                          const int64_t* lda, T* b, const int64_t* ldb) {                             \
    dod::triangular<false>(dod::Triangular<T>(side, uplo, transa, diag, *m, *n, a, *lda, b, *ldb),    \
                           *alpha);                                                                   \
  }
DOD_FOR_EACH_TYPE(EXPORT)
