/* Matrix products of elements that are narrower than what their sums need. */
#ifndef DOD_BLAS_LOW_PRECISION_H
#define DOD_BLAS_LOW_PRECISION_H

#include <dod/types.h>

/* The upper half of a float. */
typedef uint16_t dod_bfloat16;

DOD_BEGIN_ROUTINES

/* C = alpha op(A) op(B) + beta C, summed in single precision. Where the processor multiplies
   numbers of type dod_bfloat16 by itself, subnormal ones and subnormal sums count as 0. */
#define DOD_DECLARE(name, S, T, C)                                                                \
  DOD_EXPORT void dod_blas_##name(const char* transa, const char* transb, const int64_t* m,       \
                                  const int64_t* n, const int64_t* k, const S* alpha, const T* a, \
                                  const int64_t* lda, const T* b, const int64_t* ldb,             \
                                  const S* beta, C* c, const int64_t* ldc);
DOD_DECLARE(gemm_bf16bf16f32, float, dod_bfloat16, float)
DOD_DECLARE(gemm_f16f16f32, float, dod_half, float)
DOD_DECLARE(hgemm, dod_half, dod_half, dod_half)
#undef DOD_DECLARE

/* C = alpha (op(A) + ao) (op(B) + bo) + beta C + co, where ao and bo are added to every element. co
   is one number (offsetc F), one for each column of C (R) or one for each row (C). The sum of
   products is exact, and the result is rounded once, half away from zero, and saturated. */
#define DOD_DECLARE(name, A, B)                                                                    \
  DOD_EXPORT void dod_blas_##name(const char* transa, const char* transb, const char* offsetc,     \
                                  const int64_t* m, const int64_t* n, const int64_t* k,            \
                                  const float* alpha, const A* a, const int64_t* lda, const A* ao, \
                                  const B* b, const int64_t* ldb, const A* bo, const float* beta,  \
                                  int32_t* c, const int64_t* ldc, const int32_t* co);
DOD_DECLARE(gemm_s16s16s32, int16_t, int16_t)
DOD_DECLARE(gemm_s8u8s32, int8_t, uint8_t)
#undef DOD_DECLARE

/* The same products where either or both operands were packed before: for many products with the
   same matrix. pack stores op(A) (identifier A) or op(B) (B), for hgemm times alpha, in a buffer of
   at least pack_get_size bytes; compute takes such a buffer, which must not have moved, in place of
   a matrix where the letter is P. m, n and k are those of the product; a packed A serves products
   with any n, a packed B with any m. */
#define DOD_DECLARE(name)                                                                       \
  DOD_EXPORT uint64_t dod_blas_##name##_pack_get_size(const char* identifier, const int64_t* m, \
                                                      const int64_t* n, const int64_t* k);
DOD_DECLARE(gemm_bf16bf16f32)
DOD_DECLARE(gemm_f16f16f32)
DOD_DECLARE(hgemm)
DOD_DECLARE(gemm_s16s16s32)
DOD_DECLARE(gemm_s8u8s32)
#undef DOD_DECLARE

#define DOD_DECLARE(name)                                                                      \
  DOD_EXPORT void dod_blas_##name##_pack(const char* identifier, const char* trans,            \
                                         const int64_t* m, const int64_t* n, const int64_t* k, \
                                         const void* src, const int64_t* ld, void* dest);
DOD_DECLARE(gemm_bf16bf16f32)
DOD_DECLARE(gemm_f16f16f32)
DOD_DECLARE(gemm_s16s16s32)
DOD_DECLARE(gemm_s8u8s32)
#undef DOD_DECLARE
DOD_EXPORT void dod_blas_hgemm_pack(const char* identifier, const char* trans, const int64_t* m,
                                    const int64_t* n, const int64_t* k, const dod_half* alpha,
                                    const void* src, const int64_t* ld, void* dest);

#define DOD_DECLARE(name)                                                                     \
  DOD_EXPORT void dod_blas_##name##_compute(                                                  \
      const char* transa, const char* transb, const int64_t* m, const int64_t* n,             \
      const int64_t* k, const float* alpha, const void* a, const int64_t* lda, const void* b, \
      const int64_t* ldb, const float* beta, float* c, const int64_t* ldc);
DOD_DECLARE(gemm_bf16bf16f32)
DOD_DECLARE(gemm_f16f16f32)
#undef DOD_DECLARE
DOD_EXPORT void dod_blas_hgemm_compute(const char* transa, const char* transb, const int64_t* m,
                                       const int64_t* n, const int64_t* k, const void* a,
                                       const int64_t* lda, const void* b, const int64_t* ldb,
                                       const dod_half* beta, dod_half* c, const int64_t* ldc);

#define DOD_DECLARE(name, A)                                                                      \
  DOD_EXPORT void dod_blas_##name##_compute(                                                      \
      const char* transa, const char* transb, const char* offsetc, const int64_t* m,              \
      const int64_t* n, const int64_t* k, const float* alpha, const void* a, const int64_t* lda,  \
      const A* ao, const void* b, const int64_t* ldb, const A* bo, const float* beta, int32_t* c, \
      const int64_t* ldc, const int32_t* co);
DOD_DECLARE(gemm_s16s16s32, int16_t)
DOD_DECLARE(gemm_s8u8s32, int8_t)
#undef DOD_DECLARE

DOD_END_ROUTINES

#endif
