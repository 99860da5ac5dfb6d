// The CSR kernels. Each element type has a source of its own that stamps them.
#pragma once

#include <algorithm>
#include <cstring>
#include <limits>
#include <type_traits>

#include "core/service/arithmetic.hpp"
#include "core/service/simd.hpp"
#include "core/spblas/csr.hpp"
#include "core/spblas/divisor.hpp"
#include "core/spblas/terms.hpp"

namespace dod {
namespace {

DOD_TARGET_AVX2
namespace avx2 {
#include "core/spblas/csr_kernels.inc"
}
DOD_TARGET_END

// What every x86-64 processor has.
namespace sse2 {
#include "core/spblas/csr_kernels.inc"
}

bool has_avx2() { return processor_profile().code_path >= kAvx2; }

}  // namespace

#define DOD_DEFINE(w, I, p, T)                                                                    \
  void dod_spblas_##w##p##csr_gather(const Csr<T, I>& a, const Variant& variant,                  \
                                     const Range& rows, const T& alpha, const Dense<const T>& b,  \
                                     const T& beta, const Dense<T>& c) {                          \
    const auto run = has_avx2() ? avx2::gather_variant<T, I> : sse2::gather_variant<T, I>;        \
    run(variant, a, rows, alpha, b, beta, c);                                                     \
  }                                                                                               \
  void dod_spblas_##w##p##csr_scatter(const Csr<T, I>& a, const Variant& variant,                 \
                                      const Range& rows, const T& alpha, const Dense<const T>& b, \
                                      const Dense<T>& c, Range& reach) {                          \
    const auto run = has_avx2() ? avx2::scatter_variant<T, I> : sse2::scatter_variant<T, I>;      \
    run(variant, a, rows, alpha, b, c, reach);                                                    \
  }                                                                                               \
  void dod_spblas_##w##p##csr_solve(const Csr<T, I>& a, const Variant& variant,                   \
                                    const Dense<T>& x) {                                          \
    const auto run = has_avx2() ? avx2::solve_variant<T, I> : sse2::solve_variant<T, I>;          \
    run(variant, a, x);                                                                           \
  }

}  // namespace dod

#define DOD_CSR_KERNELS(p, T)           \
  namespace dod {                       \
  DOD_FOR_BOTH_WIDTHS(DOD_DEFINE, p, T) \
  }
