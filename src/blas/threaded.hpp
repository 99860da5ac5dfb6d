// The threaded routines, for drivers that build on them. Called like the sequential kernels:
// Threaded<T>::gemm('N', 'T', m, n, k, 1, a, lda, b, ldb, 0, c, ldc), or with matrices:
// AllThreads::gemm(T(1), a, transposed(b), T(0), c).
#pragma once

#include <dod/blas.h>

#include "core/blas/operations.hpp"
#include "core/service/by_value.hpp"

namespace dod {

template <class T>
struct Threaded;

#define DOD_ROUTINE(p, routine) static constexpr ByValue routine{dod_blas_##p##routine};
#define DOD_ROUTINES(p) \
  DOD_ROUTINE(p, axpy)  \
  DOD_ROUTINE(p, axpby) \
  DOD_ROUTINE(p, copy)  \
  DOD_ROUTINE(p, scal)  \
  DOD_ROUTINE(p, swap)  \
  DOD_ROUTINE(p, rot)   \
  DOD_ROUTINE(p, gemv)  \
  DOD_ROUTINE(p, trmv)  \
  DOD_ROUTINE(p, trsv)  \
  DOD_ROUTINE(p, gemm)  \
  DOD_ROUTINE(p, gemmt) \
  DOD_ROUTINE(p, symm)  \
  DOD_ROUTINE(p, syrk)  \
  DOD_ROUTINE(p, syr2k) \
  DOD_ROUTINE(p, trmm)  \
  DOD_ROUTINE(p, trsm)

// What real numbers have in place of the Hermitian routines is the same under their names.
#define DOD_REAL_ROUTINES(p, T)                   \
  template <>                                     \
  struct Threaded<T> {                            \
    DOD_ROUTINES(p)                               \
    DOD_ROUTINE(p, rotm)                          \
    DOD_ROUTINE(p, ger)                           \
    DOD_ROUTINE(p, symv)                          \
    DOD_ROUTINE(p, syr)                           \
    DOD_ROUTINE(p, syr2)                          \
    static constexpr auto geru = ger, gerc = ger; \
    static constexpr auto hemm = symm;            \
    static constexpr auto herk = syrk;            \
    static constexpr auto her2k = syr2k;          \
  };
DOD_FOR_EACH_REAL(DOD_REAL_ROUTINES)

#define DOD_COMPLEX_ROUTINES(p, T) \
  template <>                      \
  struct Threaded<T> {             \
    DOD_ROUTINES(p)                \
    DOD_ROUTINE(p, geru)           \
    DOD_ROUTINE(p, gerc)           \
    DOD_ROUTINE(p, hemm)           \
    DOD_ROUTINE(p, herk)           \
    DOD_ROUTINE(p, her2k)          \
  };
DOD_FOR_EACH_COMPLEX(DOD_COMPLEX_ROUTINES)
#undef DOD_ROUTINE
#undef DOD_ROUTINES
#undef DOD_REAL_ROUTINES
#undef DOD_COMPLEX_ROUTINES

using AllThreads = Operations<Threaded>;

}  // namespace dod
