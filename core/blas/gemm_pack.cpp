// The copy behind plain packed operands comes from OpenBLAS.
#include <dod/core/gemm.h>

// rows and columns are those of op(X), but omatcopy wants those of the stored matrix, hence the
// swap: a transposed op(X) of 3 x 5 is read as 5 x 3. Clearing bit 0x20 makes n and N equal, and
// any other letter transposes.
#define EXPORT(p, T)                                                                               \
  extern "C" void p##omatcopy_(const char* order, const char* trans, const int64_t* rows,          \
                               const int64_t* columns, const T* alpha, const T* a,                 \
                               const int64_t* lda, T* b, const int64_t* ldb);                      \
  void dod_blas_x##p##gemm_pack(const char* trans, const int64_t* rows, const int64_t* columns,    \
                                const T* alpha, const T* x, const int64_t* ld, T* packed,          \
                                const int64_t* packed_ld) {                                        \
    const bool plain = (*trans & ~0x20) == 'N';                                                    \
    p##omatcopy_("C", plain ? "N" : "T", plain ? rows : columns, plain ? columns : rows, alpha, x, \
                 ld, packed, packed_ld);                                                           \
  }
// Only for real types, where C means the same as T.
DOD_FOR_EACH_REAL(EXPORT)
