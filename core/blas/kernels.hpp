// The sequential kernels, called with plain values: Kernels<T>::axpy(n, alpha, x, incx, y, incy).
#pragma once

#include <dod/core/blas.h>

#include <type_traits>

#include "core/service/by_value.hpp"
#include "core/service/share.hpp"

namespace dod {

// A scalar's type, where what T is follows from the vectors or the matrices.
template <class T>
using Plain = std::type_identity_t<T>;

// Left undefined, so that an element type without a specialization below fails to compile.
template <class T>
struct Kernels;

// Makes a member named after the routine that wraps the exported function: with p = c, gemmt wraps
// dod_blas_xcgemmt. The parameters and arguments go unused, and are taken only because the lists
// of routines pass four things to their macro.
#define DOD_KERNEL(p, routine, parameters, arguments) \
  static constexpr ByValue routine{dod_blas_x##p##routine};
// The routines that real and complex types share. gemmt is added by hand with two empty arguments,
// which works because DOD_KERNEL ignores them.
#define DOD_KERNELS(p, T)                         \
  DOD_VECTOR_KERNELS(DOD_KERNEL, p, T)            \
  DOD_GEMV_KERNEL(DOD_KERNEL, p, T)               \
  DOD_TRIANGULAR_VECTOR_KERNELS(DOD_KERNEL, p, T) \
  DOD_GEMM_KERNEL(DOD_KERNEL, p, T)               \
  DOD_MATRIX_KERNELS(DOD_KERNEL, p, T)            \
  DOD_TRIANGULAR_KERNELS(DOD_KERNEL, p, T)        \
  DOD_SYMMETRIC_KERNEL(DOD_KERNEL, p, T, symm)    \
  DOD_KERNEL(p, gemmt, , )

// What real numbers have in place of the Hermitian routines is the same under their names.
#define DOD_REAL_KERNELS(p, T)                    \
  template <>                                     \
  struct Kernels<T> {                             \
    DOD_KERNELS(p, T)                             \
    DOD_SCAL_KERNEL(DOD_KERNEL, p, T, T)          \
    DOD_ROT_KERNEL(DOD_KERNEL, p, T, T, T)        \
    DOD_ROTM_KERNEL(DOD_KERNEL, p, T)             \
    DOD_SYMV_KERNELS(DOD_KERNEL, p, T)            \
    DOD_SYR_KERNELS(DOD_KERNEL, p, T)             \
    DOD_GER_KERNEL(DOD_KERNEL, p, T, ger)         \
    static constexpr auto geru = ger, gerc = ger; \
    static constexpr auto hemm = symm;            \
    static constexpr auto herk = syrk;            \
    static constexpr auto her2k = syr2k;          \
  };
// Thanks to the aliases, a template can call gerc, hemm or herk for any of the four types without
// asking whether it is complex. They copy members of the same struct, so ger, symm, syrk and syr2k
// must be declared above them. The complex types have real routines of their own under these
// names, and no plain ger.
DOD_FOR_EACH_REAL(DOD_REAL_KERNELS)

#define DOD_COMPLEX_KERNELS(p, T, R)             \
  template <>                                    \
  struct Kernels<T> {                            \
    DOD_KERNELS(p, T)                            \
    DOD_SCAL_KERNEL(DOD_KERNEL, p, T, T)         \
    DOD_ROT_KERNEL(DOD_KERNEL, p, T, R, T)       \
    DOD_GER_KERNEL(DOD_KERNEL, p, T, geru)       \
    DOD_GER_KERNEL(DOD_KERNEL, p, T, gerc)       \
    DOD_SYMMETRIC_KERNEL(DOD_KERNEL, p, T, hemm) \
    DOD_HERMITIAN_KERNELS(DOD_KERNEL, p, T, R)   \
  };
DOD_COMPLEX_KERNELS(c, dod_complex_float, float)
DOD_COMPLEX_KERNELS(z, dod_complex_double, double)
#undef DOD_KERNEL
#undef DOD_KERNELS
#undef DOD_REAL_KERNELS
#undef DOD_COMPLEX_KERNELS

}  // namespace dod
