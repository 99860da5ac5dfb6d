// Factorizations of many small matrices in compact arrays.
#pragma once

#include <limits>

#include "core/blas/compact.hpp"

namespace dod {

// The first matrix that failed, and its info.
struct CompactFailure {
  int64_t matrix = std::numeric_limits<int64_t>::max(), info = 0;
};

enum class CompactStep {
  kLu,          // A = L U without interchanges
  kInverse,     // of A, from these factors
  kCholesky,    // A = L L^H with the lower triangle
  kReflectors,  // A = Q R
};

template <class T>
struct CompactFactors {
  CompactStep step;
  Compact<T> a;
  int64_t count;     // of matrices; the last block may have more lanes
  T* tau = nullptr;  // of the reflectors: a compact array like a, of min(m, n) x 1
};

}  // namespace dod

// Does some of the blocks.
#define DOD_DECLARE(p, T)                                                            \
  DOD_EXPORT void dod_lapack_x##p##factor_compact(const dod::CompactFactors<T>* all, \
                                                  int64_t first, int64_t count,      \
                                                  dod::CompactFailure* failure);
DOD_BEGIN_C
DOD_FOR_EACH_TYPE(DOD_DECLARE)
DOD_END_C
#undef DOD_DECLARE

namespace dod {

#define DOD_KERNEL(p, T)                                                            \
  inline CompactFailure factor_blocks(const CompactFactors<T>& all, Range blocks) { \
    CompactFailure failure;                                                         \
    dod_lapack_x##p##factor_compact(&all, blocks.start, blocks.length, &failure);   \
    return failure;                                                                 \
  }
DOD_FOR_EACH_TYPE(DOD_KERNEL)
#undef DOD_KERNEL

}  // namespace dod
