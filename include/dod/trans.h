/* Copies, sums and transpositions of matrices.

   An ordering is 'R' for row-major matrices or 'C' for column-major ones. An operation is 'N' for a
   matrix as it is, 'T' for its transpose, 'R' for its conjugate or 'C' for both. Letters may be
   small, and another one makes a copy do nothing. The sizes are those of A; of omatadd, those of C.
 */
#ifndef DOD_TRANS_H
#define DOD_TRANS_H

#include <dod/types.h>

DOD_BEGIN_C

/* ---- One matrix, on the calling thread

   imatcopy:  AB = alpha op(AB), in place. ldb is the leading dimension of the result.
   omatcopy:  B = alpha op(A).
   omatcopy2: the same, with elements of a row or column that lie stride apart.
   omatadd:   C = alpha op(A) + beta op(B). */

#define DOD_DECLARE(p, T)                                                                       \
  DOD_EXPORT void dod_trans_dod_##p##imatcopy(int32_t ordering, int32_t trans, uint64_t rows,   \
                                              uint64_t cols, T alpha, T* AB, uint64_t lda,      \
                                              uint64_t ldb);                                    \
  DOD_EXPORT void dod_trans_dod_##p##omatcopy(int32_t ordering, int32_t trans, uint64_t rows,   \
                                              uint64_t cols, T alpha, const T* A, uint64_t lda, \
                                              T* B, uint64_t ldb);                              \
  DOD_EXPORT void dod_trans_dod_##p##omatcopy2(                                                 \
      int32_t ordering, int32_t trans, uint64_t rows, uint64_t cols, T alpha, const T* A,       \
      uint64_t lda, uint64_t stridea, T* B, uint64_t ldb, uint64_t strideb);                    \
  DOD_EXPORT void dod_trans_dod_##p##omatadd(                                                   \
      int32_t ordering, int32_t transa, int32_t transb, uint64_t rows, uint64_t cols, T alpha,  \
      const T* A, uint64_t lda, T beta, const T* B, uint64_t ldb, T* C, uint64_t ldc);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

/* ---- On all cores

   imatcopy_square_t_par transposes a square matrix with the caller's kernel, which gets the leading
   block of whole cache lines and its place in a team. It returns 0, and leaves the matrix alone,
   where the work does not deserve a team.

   A batch of groups has one letter, size, factor and leading dimension for each group, and one
   pointer for each matrix. Its integers have 32 bits if int_width is 1, else 64. The matrices of a
   strided batch lie that many elements apart. */

#define DOD_DECLARE(p, T)                                                                          \
  DOD_EXPORT void dod_trans_dod_##p##omatcopy2_par(                                                \
      int32_t ordering, int32_t trans, uint64_t rows, uint64_t cols, T alpha, const T* A,          \
      uint64_t lda, uint64_t stridea, T* B, uint64_t ldb, uint64_t strideb);                       \
  DOD_EXPORT void dod_trans_dod_##p##omatadd_par(                                                  \
      int32_t ordering, int32_t transa, int32_t transb, uint64_t rows, uint64_t cols, T alpha,     \
      const T* A, uint64_t lda, T beta, const T* B, uint64_t ldb, T* C, uint64_t ldc);             \
  DOD_EXPORT int32_t dod_trans_dod_##p##imatcopy_square_t_par(                                     \
      uint64_t n, T* A, uint64_t lda,                                                              \
      void (*kernel)(uint64_t n, T * A, uint64_t lda, int32_t thread, int32_t threads));           \
  DOD_EXPORT void dod_trans_dod_##p##imatcopy_batch_par(                                           \
      int32_t ordering, const char* trans_array, const void* rows_array, const void* cols_array,   \
      const T* alpha_array, T* const* AB_array, const void* lda_array, const void* ldb_array,      \
      uint64_t group_count, const void* group_size, int32_t int_width);                            \
  DOD_EXPORT void dod_trans_dod_##p##omatcopy_batch_par(                                           \
      int32_t ordering, const char* trans_array, const void* rows_array, const void* cols_array,   \
      const T* alpha_array, const T* const* A_array, const void* lda_array, T* const* B_array,     \
      const void* ldb_array, uint64_t group_count, const void* group_size, int32_t int_width);     \
  DOD_EXPORT void dod_trans_dod_##p##imatcopy_batch_strided_par(                                   \
      int32_t ordering, int32_t trans, uint64_t rows, uint64_t cols, T alpha, T* AB, uint64_t lda, \
      uint64_t ldb, uint64_t stride, uint64_t batch_size);                                         \
  DOD_EXPORT void dod_trans_dod_##p##omatcopy_batch_strided_par(                                   \
      int32_t ordering, int32_t trans, uint64_t rows, uint64_t cols, T alpha, const T* A,          \
      uint64_t lda, uint64_t stridea, T* B, uint64_t ldb, uint64_t strideb, uint64_t batch_size);  \
  DOD_EXPORT void dod_trans_dod_##p##omatadd_batch_strided_par(                                    \
      int32_t ordering, int32_t transa, int32_t transb, uint64_t rows, uint64_t cols, T alpha,     \
      const T* A, uint64_t lda, uint64_t stridea, T beta, const T* B, uint64_t ldb,                \
      uint64_t strideb, T* C, uint64_t ldc, uint64_t stridec, uint64_t batch_size);
DOD_FOR_EACH_TYPE(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
