// Symmetric and Hermitian rank-k and rank-2k updates of one triangle of C on all cores.
#include <dod/blas.h>

#include "src/blas/rank_update.hpp"

namespace dod {
namespace {

// The plain form is A A^T, or A A^H; any letter but N means A^T A, or A^H A.
template <class T>
Product<T> outer_product(char transposed, const char* trans, int64_t n, int64_t k, T alpha,
                         const T* a, int64_t lda, const T* b, int64_t ldb, T beta, T* c,
                         int64_t ldc) {
  const bool plain = is_letter(*trans, 'N');
  return {plain ? 'N' : transposed,
          plain ? transposed : 'N',
          n,
          n,
          k,
          alpha,
          a,
          lda,
          b,
          ldb,
          beta,
          c,
          ldc};
}

// transposed is T for the symmetric routines, C for the Hermitian ones.
template <class T>
void rank_k(char transposed, const char* uplo, const char* trans, int64_t n, int64_t k, T alpha,
            const T* a, int64_t lda, T beta, T* c, int64_t ldc) {
  update_triangle<T>({is_letter(*uplo, 'U'),
                      outer_product(transposed, trans, n, k, alpha, a, lda, a, lda, beta, c, ldc),
                      {},
                      transposed == 'C'});
}

template <class T>
void rank_2k(char transposed, const char* uplo, const char* trans, int64_t n, int64_t k, T alpha,
             const T* a, int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  T mirrored = alpha;
  if constexpr (!std::is_floating_point_v<T>) {
    if (transposed == 'C') mirrored = std::conj(alpha);
  }
  update_triangle<T>(
      {is_letter(*uplo, 'U'),
       outer_product(transposed, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc),
       outer_product(transposed, trans, n, k, mirrored, b, ldb, a, lda, T(1), c, ldc),
       transposed == 'C'});
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                               \
  void dod_blas_##p##syrk(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, \
                          const T* alpha, const T* a, const int64_t* lda, const T* beta, T* c,     \
                          const int64_t* ldc) {                                                    \
    dod::rank_k('T', uplo, trans, *n, *k, *alpha, a, *lda, *beta, c, *ldc);                        \
  }                                                                                                \
  void dod_blas_##p##syrk_direct(const char* uplo, const char* trans, const int64_t* n,            \
                                 const int64_t* k, const T* alpha, const T* a, const int64_t* lda, \
                                 const T* beta, T* c, const int64_t* ldc) {                        \
    dod_blas_x##p##syrk(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);                           \
  }                                                                                                \
  void dod_blas_##p##syr2k(const char* uplo, const char* trans, const int64_t* n,                  \
                           const int64_t* k, const T* alpha, const T* a, const int64_t* lda,       \
                           const T* b, const int64_t* ldb, const T* beta, T* c,                    \
                           const int64_t* ldc) {                                                   \
    dod::rank_2k('T', uplo, trans, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);              \
  }
DOD_FOR_EACH_TYPE(EXPORT)
#undef EXPORT

#define EXPORT(p, T, R)                                                                            \
  void dod_blas_##p##herk(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, \
                          const R* alpha, const T* a, const int64_t* lda, const R* beta, T* c,     \
                          const int64_t* ldc) {                                                    \
    dod::rank_k('C', uplo, trans, *n, *k, T(*alpha), a, *lda, T(*beta), c, *ldc);                  \
  }                                                                                                \
  void dod_blas_##p##her2k(const char* uplo, const char* trans, const int64_t* n,                  \
                           const int64_t* k, const T* alpha, const T* a, const int64_t* lda,       \
                           const T* b, const int64_t* ldb, const R* beta, T* c,                    \
                           const int64_t* ldc) {                                                   \
    dod::rank_2k('C', uplo, trans, *n, *k, *alpha, a, *lda, b, *ldb, T(*beta), c, *ldc);           \
  }
DOD_FOR_EACH_HERMITIAN(EXPORT)
