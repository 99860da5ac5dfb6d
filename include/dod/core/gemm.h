/* The sequential relatives of the general matrix product, with the same arguments. */
#ifndef DOD_CORE_GEMM_H
#define DOD_CORE_GEMM_H

#include <dod/types.h>

/* K gets the name, the parameters and the arguments of each; T is the type of B and C, A that of A.
 */
#define DOD_PRODUCT_KERNEL(K, name, T, A)                                                          \
  K(name,                                                                                          \
    (const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k, \
     const T* alpha, const A* a, const int64_t* lda, const T* b, const int64_t* ldb,               \
     const T* beta, T* c, const int64_t* ldc),                                                     \
    (transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc))

/* A complex product from three real ones instead of four. */
#define DOD_GEMM3M_KERNELS(K)                                          \
  DOD_PRODUCT_KERNEL(K, cgemm3m, dod_complex_float, dod_complex_float) \
  DOD_PRODUCT_KERNEL(K, zgemm3m, dod_complex_double, dod_complex_double)

/* A is real, B and C are complex. */
#define DOD_MIXED_KERNELS(K)                              \
  DOD_PRODUCT_KERNEL(K, scgemm, dod_complex_float, float) \
  DOD_PRODUCT_KERNEL(K, dzgemm, dod_complex_double, double)

DOD_BEGIN_C
#define DOD_DECLARE(name, parameters, arguments) DOD_EXPORT void dod_blas_x##name parameters;
DOD_GEMM3M_KERNELS(DOD_DECLARE)
DOD_MIXED_KERNELS(DOD_DECLARE)
#undef DOD_DECLARE

/* packed = alpha op(X), a plain matrix of rows x columns. */
#define DOD_DECLARE(p, T)                                                                         \
  DOD_EXPORT void dod_blas_x##p##gemm_pack(                                                       \
      const char* trans, const int64_t* rows, const int64_t* columns, const T* alpha, const T* x, \
      const int64_t* ld, T* packed, const int64_t* packed_ld);
DOD_FOR_EACH_REAL(DOD_DECLARE)
#undef DOD_DECLARE
DOD_END_C

#endif
