// The sequential LAPACK kernels as overloads for every element type; info is what they return.
#pragma once

#include <dod/core/lapack.h>

#include "core/blas/kernels.hpp"

namespace dod {

// Lapack<T>::getrf(m, n, a, lda, ipiv), and so on; info is what they return.
template <class T>
struct Lapack;

#define DOD_KERNEL(prefix, p, routine, parameters, arguments, texts) \
  static constexpr ByValue routine{dod_lapack_##prefix##p##routine};
#define DOD_KERNELS(p, T, R, HETRF)            \
  template <>                                  \
  struct Lapack<T> {                           \
    DOD_LAPACK_KERNELS_OF(DOD_KERNEL, p, T, R) \
    DOD_KERNEL(x, p, getrf, , , )              \
    DOD_KERNEL(x, p, getrf_column, , , )       \
    DOD_KERNEL(x, p, getrfnpi, , , )           \
    DOD_KERNEL(x, p, lacpy, , , )              \
    DOD_KERNEL(x, p, laset, , , )              \
    DOD_KERNEL(x, p, laswp, , , )              \
    DOD_KERNEL(x, p, gbtrs, , , )              \
    DOD_KERNEL(x, p, gttrs, , , )              \
    DOD_KERNEL(x, p, pttrs, , , )              \
    static constexpr auto hetrf = HETRF;       \
  };
DOD_KERNELS(s, float, float, sytrf)
DOD_KERNELS(d, double, double, sytrf)
DOD_KERNELS(c, dod_complex_float, float, ByValue{dod_lapack_xchetrf})
DOD_KERNELS(z, dod_complex_double, double, ByValue{dod_lapack_xzhetrf})
#undef DOD_KERNEL
#undef DOD_KERNELS

}  // namespace dod

namespace dod::core {

#define DOD_OVERLOADS(p, T)                                                                        \
  inline int64_t getrf(int64_t m, int64_t n, T* a, int64_t lda, int64_t* ipiv) {                   \
    int64_t info = 0;                                                                              \
    dod_lapack_x##p##getrf(&m, &n, a, &lda, ipiv, &info);                                          \
    return info;                                                                                   \
  }                                                                                                \
  inline int64_t getrf_column(int64_t m, int64_t count, T* l, int64_t lda, const T* u,             \
                              Plain<T> pivot, T* x) {                                              \
    return dod_lapack_x##p##getrf_column(&m, &count, l, &lda, u, &pivot, x);                       \
  }                                                                                                \
  inline int64_t getrfnpi(int64_t m, int64_t n, int64_t nfact, T* a, int64_t lda) {                \
    int64_t info = 0;                                                                              \
    dod_lapack_x##p##getrfnpi(&m, &n, &nfact, a, &lda, &info);                                     \
    return info;                                                                                   \
  }                                                                                                \
  inline void laswp(int64_t n, T* a, int64_t lda, int64_t k1, int64_t k2, const int64_t* ipiv,     \
                    int64_t incx) {                                                                \
    dod_lapack_x##p##laswp(&n, a, &lda, &k1, &k2, ipiv, &incx);                                    \
  }                                                                                                \
  inline void lacpy(char uplo, int64_t m, int64_t n, const T* a, int64_t lda, T* b, int64_t ldb) { \
    dod_lapack_x##p##lacpy(&uplo, &m, &n, a, &lda, b, &ldb);                                       \
  }                                                                                                \
  inline void laset(char uplo, int64_t m, int64_t n, Plain<T> alpha, Plain<T> beta, T* a,          \
                    int64_t lda) {                                                                 \
    dod_lapack_x##p##laset(&uplo, &m, &n, &alpha, &beta, a, &lda);                                 \
  }                                                                                                \
  inline int64_t gbtrf(int64_t m, int64_t n, int64_t kl, int64_t ku, T* ab, int64_t ldab,          \
                       int64_t* ipiv) {                                                            \
    int64_t info = 0;                                                                              \
    dod_lapack_x##p##gbtrf(&m, &n, &kl, &ku, ab, &ldab, ipiv, &info);                              \
    return info;                                                                                   \
  }                                                                                                \
  inline auto lange(char norm, int64_t m, int64_t n, const T* a, int64_t lda, auto* work) {        \
    return dod_lapack_ps_x##p##lange(&norm, &m, &n, a, &lda, work);                                \
  }                                                                                                \
  inline auto lansy(char norm, char uplo, int64_t n, const T* a, int64_t lda, auto* work) {        \
    return dod_lapack_ps_x##p##lansy(&norm, &uplo, &n, a, &lda, work);                             \
  }
DOD_FOR_EACH_TYPE(DOD_OVERLOADS)
#undef DOD_OVERLOADS

#define DOD_OVERLOADS(p, T)                                                                 \
  inline auto lanhe(char norm, char uplo, int64_t n, const T* a, int64_t lda, auto* work) { \
    return dod_lapack_ps_x##p##lanhe(&norm, &uplo, &n, a, &lda, work);                      \
  }
DOD_FOR_EACH_COMPLEX(DOD_OVERLOADS)
#undef DOD_OVERLOADS

}  // namespace dod::core
