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

// Declared without a body, so using a type that has no specialization below fails at compile time.
// The members are constant objects that wrap the exported functions, which lets templates pick the
// routine by element type alone.
template <class T>
struct Lapack;

// Joins the pieces into a symbol: x, c and gghrd make a member gghrd that wraps
// dod_lapack_xcgghrd. The last three parameters are ignored; they are there because the shared
// lists pass six, which the forwarding macro in kernels.cpp uses.
#define DOD_KERNEL(prefix, p, routine, parameters, arguments, texts) \
  static constexpr ByValue routine{dod_lapack_##prefix##p##routine};
// Routines listed here must be exported for real and complex types alike, under the given prefix.
// Their signatures stay empty as DOD_KERNEL drops them.
#define DOD_OWN_KERNELS(p)             \
  DOD_KERNEL(x, p, getrf, , , )        \
  DOD_KERNEL(x, p, getrf_column, , , ) \
  DOD_KERNEL(x, p, getrfnpi, , , )     \
  DOD_KERNEL(x, p, potrf, , , )        \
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
    static constexpr auto hptrf = sptrf;                                              \
    static constexpr auto hptrs = sptrs;                                              \
    static constexpr auto lahef = lasyf;                                              \
    static constexpr auto hetrd = sytrd;                                              \
    static constexpr auto hptrd = sptrd;                                              \
    static constexpr auto lanhe = lansy;                                              \
  };
// The aliases work because for real numbers the adjoint is the transpose, so Hermitian and
// symmetric routines coincide. They must follow both lists, whose members they copy. Operation
// letters aren't translated: generic code that calls unmqr should pass kAdjoint<T>, not a fixed C.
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
