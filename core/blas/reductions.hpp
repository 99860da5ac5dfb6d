// The sequential reductions of vectors, called with plain values: Reductions<R>::nrm2(n, x, 1).
// Those that give a real number are there for real vectors only.
#pragma once

#include <dod/blas_reductions.h>

#include "core/service/by_value.hpp"

namespace dod {

template <class R>
struct Reductions;

#define DOD_REDUCTIONS_OF(p, R)                                 \
  template <>                                                   \
  struct Reductions<R> {                                        \
    static constexpr ByValue nrm2{dod_blas_x##p##nrm2};         \
    /* Where the first largest magnitude is, counted from 1. */ \
    static constexpr ByValue iamax{dod_blas_xi##p##amax};       \
  };
DOD_FOR_EACH_REAL(DOD_REDUCTIONS_OF)
#undef DOD_REDUCTIONS_OF

#define DOD_REDUCTIONS_OF(p, T)                           \
  template <>                                             \
  struct Reductions<T> {                                  \
    static constexpr ByValue iamax{dod_blas_xi##p##amax}; \
  };
DOD_FOR_EACH_COMPLEX(DOD_REDUCTIONS_OF)
#undef DOD_REDUCTIONS_OF

}  // namespace dod
