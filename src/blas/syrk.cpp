// Symmetric and Hermitian rank-k and rank-2k updates of one triangle of C on all cores.
#include <dod/blas.h>

#include "src/blas/rank_update.hpp"

namespace dod {
namespace {

// The same A serves as both factors, and outer_product decides by trans which of them is mirrored:
// A A^T for N, A^T A otherwise, with ^H for ^T when mirrored is kConjugated. The diagonal is
// treated as real in that case only.
template <class T>
void rank_k(Operation mirrored, char uplo, char trans, int64_t k, T alpha, const T* a, int64_t lda,
            T beta, const Matrix<T>& c) {
  // The empty braces leave out the second product, so the update consists of the first one alone,
  // which carries beta.
  update_triangle<T>({triangle_of(uplo),
                      outer_product(mirrored, trans, alpha, a, lda, a, lda, k, beta, c),
                      {},
                      mirrored == Operation::kConjugated});
}

// The second product is the mirror image of the first: A and B change places and, for the
// Hermitian routines, alpha is conjugated. With alpha = 2 + 3i the second factor is 2 - 3i, and
// only so do the two add up to a Hermitian matrix.
template <class T>
void rank_2k(Operation mirrored, char uplo, char trans, int64_t k, T alpha, const T* a, int64_t lda,
             const T* b, int64_t ldb, T beta, const Matrix<T>& c) {
  const bool hermitian = mirrored == Operation::kConjugated;
  // Beta belongs to the first product alone, and the second must come after it with a beta of 1.
  // With beta = 0.5, an element of 8 and products of 3 and 4, the result is 4 + 3 + 4 = 11; a
  // second 0.5 would halve the first product as well and give 7.5.
  update_triangle<T>(
      {triangle_of(uplo), outer_product(mirrored, trans, alpha, a, lda, b, ldb, k, beta, c),
       outer_product(mirrored, trans, Conjugation<T>(hermitian)(alpha), b, ldb, a, lda, k, T(1), c),
       hermitian});
}

}  // namespace
}  // namespace dod

// These are the symmetric routines, so complex types are transposed without conjugation too. The
// direct form passes by update_triangle and calls the kernel itself, which is why it prepares its
// arguments here: a letter other than N becomes T, and a negative k becomes 0, which leaves no
// products to add.
#define EXPORT(p, T)                                                                               \
  void dod_blas_##p##syrk(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, \
                          const T* alpha, const T* a, const int64_t* lda, const T* beta, T* c,     \
                          const int64_t* ldc) {                                                    \
    dod::rank_k(dod::Operation::kTransposed, *uplo, *trans, *k, *alpha, a, *lda, *beta,            \
                {c, *n, *n, *ldc});                                                                \
  }                                                                                                \
  void dod_blas_##p##syrk_direct(const char* uplo, const char* trans, const int64_t* n,            \
                                 const int64_t* k, const T* alpha, const T* a, const int64_t* lda, \
                                 const T* beta, T* c, const int64_t* ldc) {                        \
    dod::Kernels<T>::syrk(dod::triangle_of(*uplo), dod::is_letter(*trans, 'N') ? 'N' : 'T', *n,    \
                          std::max<int64_t>(*k, 0), *alpha, a, *lda, *beta, c, *ldc);              \
  }                                                                                                \
  void dod_blas_##p##syr2k(const char* uplo, const char* trans, const int64_t* n,                  \
                           const int64_t* k, const T* alpha, const T* a, const int64_t* lda,       \
                           const T* b, const int64_t* ldb, const T* beta, T* c,                    \
                           const int64_t* ldc) {                                                   \
    dod::rank_2k(dod::Operation::kTransposed, *uplo, *trans, *k, *alpha, a, *lda, b, *ldb, *beta,  \
                 {c, *n, *n, *ldc});                                                               \
  }
// The macro's name is released afterwards because the Hermitian exports need a third parameter,
// the real type R of alpha and beta in herk and of beta in her2k.
DOD_FOR_EACH_TYPE(EXPORT)
#undef EXPORT

#define EXPORT(p, T, R)                                                                            \
  void dod_blas_##p##herk(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, \
                          const R* alpha, const T* a, const int64_t* lda, const R* beta, T* c,     \
                          const int64_t* ldc) {                                                    \
    dod::rank_k(dod::Operation::kConjugated, *uplo, *trans, *k, T(*alpha), a, *lda, T(*beta),      \
                {c, *n, *n, *ldc});                                                                \
  }                                                                                                \
  void dod_blas_##p##her2k(const char* uplo, const char* trans, const int64_t* n,                  \
                           const int64_t* k, const T* alpha, const T* a, const int64_t* lda,       \
                           const T* b, const int64_t* ldb, const R* beta, T* c,                    \
                           const int64_t* ldc) {                                                   \
    dod::rank_2k(dod::Operation::kConjugated, *uplo, *trans, *k, *alpha, a, *lda, b, *ldb,         \
                 T(*beta), {c, *n, *n, *ldc});                                                     \
  }
DOD_FOR_EACH_HERMITIAN(EXPORT)
