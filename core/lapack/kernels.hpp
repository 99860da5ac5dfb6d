// The sequential LAPACK kernels, called with plain values: Lapack<T>::potrf('L', n, a, lda). info
// is what they return.
#pragma once

#include <dod/core/lapack.h>

#include "core/blas/kernels.hpp"
#include "core/blas/matrix.hpp"
#include "core/service/arithmetic.hpp"

namespace dod {

// What takes a matrix to its adjoint. LAPACK's routines for real matrices refuse the letter C.
template <class T>
constexpr Operation kAdjoint = kParts<T> == 2 ? Operation::kConjugated : Operation::kTransposed;

template <class T>
struct Lapack;

#define DOD_KERNEL(prefix, p, routine, parameters, arguments, texts) \
  static constexpr ByValue routine{dod_lapack_##prefix##p##routine};
#define DOD_OWN_KERNELS(p)             \
  DOD_KERNEL(x, p, getrf, , , )        \
  DOD_KERNEL(x, p, getrf_column, , , ) \
  DOD_KERNEL(x, p, getrfnpi, , , )     \
  DOD_KERNEL(x, p, lacpy, , , )        \
  DOD_KERNEL(x, p, laset, , , )        \
  DOD_KERNEL(x, p, laswp, , , )        \
  DOD_KERNEL(x, p, gbtrs, , , )        \
  DOD_KERNEL(x, p, gttrs, , , )        \
  DOD_KERNEL(ps_x, p, dttrsb, , , )    \
  DOD_KERNEL(x, p, pttrs, , , )        \
  DOD_KERNEL(ps_x, p, lange, , , )     \
  DOD_KERNEL(ps_x, p, lansy, , , )

// Real numbers have their routines under the names of the complex ones, too.
#define DOD_KERNELS(p, T)                                                             \
  template <>                                                                         \
  struct Lapack<T> {                                                                  \
    DOD_LAPACK_REAL_KERNELS(DOD_KERNEL, p, T)                                         \
    DOD_OWN_KERNELS(p)                                                                \
    static constexpr auto ungqr = orgqr, unglq = orglq, ungql = orgql, ungrq = orgrq; \
    static constexpr auto unmqr = ormqr, unmlq = ormlq, unmql = ormql, unmrq = ormrq; \
    static constexpr auto hetrf = sytrf;                                              \
    static constexpr auto hetrs = sytrs;                                              \
    static constexpr auto hptrs = sptrs;                                              \
    static constexpr auto lahef = lasyf;                                              \
    static constexpr auto hetrd = sytrd;                                              \
    static constexpr auto hptrd = sptrd;                                              \
    static constexpr auto lanhe = lansy;                                              \
  };
DOD_FOR_EACH_REAL(DOD_KERNELS)
#undef DOD_KERNELS

#define DOD_KERNELS(p, T, R)                        \
  template <>                                       \
  struct Lapack<T> {                                \
    DOD_LAPACK_COMPLEX_KERNELS(DOD_KERNEL, p, T, R) \
    DOD_OWN_KERNELS(p)                              \
    DOD_KERNEL(ps_x, p, lanhe, , , )                \
    DOD_KERNEL(x, p, gghrd, , , )                   \
    DOD_KERNEL(x, p, hgeqz, , , )                   \
  };
DOD_KERNELS(c, dod_complex_float, float)
DOD_KERNELS(z, dod_complex_double, double)
#undef DOD_KERNELS
#undef DOD_KERNEL
#undef DOD_OWN_KERNELS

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
