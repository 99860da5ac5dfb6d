/* Products and solves of many small matrices of one shape, one in each lane of a vector. All
   arguments but complex factors go by value.

   A compact array has blocks of as many matrices as lanes. In a block the same element of all its
   matrices lies side by side; of complex ones first the real parts, then the imaginary ones. The
   blocks are whole: nm matrices that take ld x columns (or, by rows, ld x rows) elements each need
   room for nm of them, rounded up to a multiple of the lanes. Arrays that begin at a multiple of 64
   bytes, as those of dod_serv_malloc can, are up to 1.5 times as fast as others. */
#ifndef DOD_BLAS_COMPACT_H
#define DOD_BLAS_COMPACT_H

#include <dod/types.h>

/* layout: how the elements of each matrix lie. */
enum { DOD_COMPACT_BY_ROWS = 101, DOD_COMPACT_BY_COLUMNS = 102 };

/* trans: the matrix itself, its transpose, its conjugate transpose. */
enum { DOD_COMPACT_PLAIN = 111, DOD_COMPACT_TRANSPOSED = 112, DOD_COMPACT_CONJUGATED = 113 };

/* uplo, diag and side of a triangular matrix. Its diagonal is stored or consists of ones. */
enum { DOD_COMPACT_UPPER = 121, DOD_COMPACT_LOWER = 122 };
enum { DOD_COMPACT_STORED = 131, DOD_COMPACT_UNIT = 132 };
enum { DOD_COMPACT_LEFT = 141, DOD_COMPACT_RIGHT = 142 };

/* format: the lanes of a block for s and c, and for d and z. With any other number it has one. */
enum {
  DOD_COMPACT_128 = 181, /* 4 and 2 */
  DOD_COMPACT_256 = 182, /* 8 and 4 */
  DOD_COMPACT_512 = 183  /* 16 and 8 */
};

/* The format that suits the processor best. Every processor can use all of them. */
DOD_BEGIN_C
DOD_EXPORT int32_t dod_blas_get_format_compact(void);
DOD_END_C

DOD_BEGIN_ROUTINES

/* gepack copies the m x n matrices to which a points into the compact array ap, and fills the last
   block with copies of the last matrix. geunpack copies them back. */
#define DOD_DECLARE(p, T)                                                                 \
  DOD_EXPORT void dod_blas_##p##gepack_compact(int32_t layout, int64_t m, int64_t n,      \
                                               const T* const* a, int64_t lda, T* ap,     \
                                               int64_t ldap, int32_t format, int64_t nm); \
  DOD_EXPORT void dod_blas_##p##geunpack_compact(int32_t layout, int64_t m, int64_t n,    \
                                                 T* const* a, int64_t lda, const T* ap,   \
                                                 int64_t ldap, int32_t format, int64_t nm);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* C = alpha op(A) op(B) + beta C; op(A) X = alpha B or X op(A) = alpha B, where X replaces B. */
#define DOD_DECLARE(p, T, Factor)                                                                \
  DOD_EXPORT void dod_blas_##p##gemm_compact(                                                    \
      int32_t layout, int32_t transa, int32_t transb, int64_t m, int64_t n, int64_t k,           \
      Factor alpha, const T* a, int64_t lda, const T* b, int64_t ldb, Factor beta, T* c,         \
      int64_t ldc, int32_t format, int64_t nm);                                                  \
  DOD_EXPORT void dod_blas_##p##trsm_compact(int32_t layout, int32_t side, int32_t uplo,         \
                                             int32_t transa, int32_t diag, int64_t m, int64_t n, \
                                             Factor alpha, const T* a, int64_t lda, T* b,        \
                                             int64_t ldb, int32_t format, int64_t nm);
DOD_DECLARE(s, float, float)
DOD_DECLARE(d, double, double)
DOD_DECLARE(c, dod_complex_float, const dod_complex_float*)
DOD_DECLARE(z, dod_complex_double, const dod_complex_double*)
#undef DOD_DECLARE

DOD_END_ROUTINES

#endif
