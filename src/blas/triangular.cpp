// Solves with a triangle and products with one, on all cores. The vectors beside the triangle do
// not depend on one another, so every thread takes some of them through the whole triangle.
#include "core/blas/triangular.hpp"

#include <dod/blas.h>

#include "core/service/profile.hpp"
#include "src/blas/product.hpp"
#include "src/blas/threaded.hpp"
#include "src/blas/tiny.hpp"

namespace dod {
namespace {

// The sequential kernel.
template <bool kSolve, class T>
void run_kernel(const Triangular<T>& t, T alpha) {
  constexpr auto* run = kSolve ? OneThread::trsm<T> : OneThread::trmm<T>;
  run(t.side, t.triangle, t.diagonal, alpha, t.a, t.b);
}

// A thread takes whole cache lines of vectors: what the kernel solves at the price of one.
template <class T>
constexpr int64_t kGranule = 64 / sizeof(T);

// One team divides the vectors and takes them through the whole triangle.
template <bool kSolve, class T>
void divide_vectors(const Triangular<T>& t, T alpha, int threads) {
  const int64_t shares = (t.vectors() + kGranule<T> - 1) / kGranule<T>;
  run_team(std::min<int64_t>(threads, shares), [&](Member me) {
    const Range share = me.share(t.vectors(), kGranule<T>);
    if (share.length > 0) run_kernel<kSolve>(t.share(share), alpha);
  });
}

// Cut into halves, a triangle leaves most of the work to products that all threads share. That pays
// from this order on where the vectors are too few to occupy the threads, and from twice the order
// on, where the triangle no longer stays in a thread's cache, beside somewhat more.
template <class T>
constexpr int64_t kCutOrder = std::is_same_v<T, float> ? 1536 : 768;
constexpr int64_t kIdleVectors = 4, kFewVectors = 64;  // for each thread

template <class T>
bool pays_to_cut(const Triangular<T>& t, int threads) {
  const int64_t each = t.vectors() / threads;
  return each <= kIdleVectors || (each <= kFewVectors && t.order() >= 2 * kCutOrder<T>);
}

template <bool kSolve, class T>
void triangular(const Triangular<T>& t, T alpha) {
  if (t.b.empty()) return;
  // Strict results are those of the sequential kernel, whatever the number of threads.
  const bool strict = dod_serv_cbwr_get(-1) & kStrict;
  if (!strict && run_single_vector<kSolve, Threaded>(t, alpha)) return;
  if (alpha == T{}) return t.clear();
  const double order = double(t.order());
  const int threads = threads_for_products<T>(0.5 * order * order * double(t.vectors()));
  if (threads == 1) return run_kernel<kSolve>(t, alpha);

  const auto team = [=](const Triangular<T>& part, T scale) {
    divide_vectors<kSolve>(part, scale, threads);
  };
  if (strict || dod_blas_get_kernel_api_version() != 2) {
    team(t, alpha);
  } else if (dod_serv_cpu_detect() == kManyCore) {  // panels as wide as gemm packs them
    by_panels<kSolve, AllThreads>(t, alpha, gemm_kernel<T>().depth, team);
  } else {
    const bool pays = pays_to_cut(t, threads);
    const auto cut = [=](int64_t order) { return pays && order >= kCutOrder<T>; };
    by_halves<kSolve, AllThreads>(t, alpha, kGranule<T>, cut, team);
  }
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                            \
  void dod_blas_##p##trsm(const char* side, const char* uplo, const char* transa,               \
                          const char* diag, const int64_t* m, const int64_t* n, const T* alpha, \
                          const T* a, const int64_t* lda, T* b, const int64_t* ldb) {           \
    if (dod::is_tiny(*m, *n)) {                                                                 \
      return dod_blas_x##p##trsm(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);        \
    }                                                                                           \
    dod::triangular<true>(dod::triangular_of(side, uplo, transa, diag, m, n, a, lda, b, ldb),   \
                          *alpha);                                                              \
  }                                                                                             \
  void dod_blas_##p##trsm_direct(const char* side, const char* uplo, const char* transa,        \
                                 const char* diag, const int64_t* m, const int64_t* n,          \
                                 const T* alpha, const T* a, const int64_t* lda, T* b,          \
                                 const int64_t* ldb) {                                          \
    dod_blas_x##p##trsm(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);                 \
  }                                                                                             \
  void dod_blas_##p##trmm(const char* side, const char* uplo, const char* transa,               \
                          const char* diag, const int64_t* m, const int64_t* n, const T* alpha, \
                          const T* a, const int64_t* lda, T* b, const int64_t* ldb) {           \
    if (dod::is_tiny(*m, *n)) {                                                                 \
      return dod_blas_x##p##trmm(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);        \
    }                                                                                           \
    dod::triangular<false>(dod::triangular_of(side, uplo, transa, diag, m, n, a, lda, b, ldb),  \
                           *alpha);                                                             \
  }
DOD_FOR_EACH_TYPE(EXPORT)
