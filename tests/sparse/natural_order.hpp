// Counts solves in natural order. Include it in one file of a program, which so defines the kernel
// itself and forwards.
#pragma once

#include <dlfcn.h>

#include <atomic>

#include "core/spblas/csr.hpp"

inline std::atomic<int> in_natural_order;

void dod::dod_spblas_lp64_dcsr_solve(const Csr<double, int32_t>& a, const Variant& variant,
                                     const Dense<double>& x) {
  ++in_natural_order;
  static const auto kernel = reinterpret_cast<decltype(&dod_spblas_lp64_dcsr_solve)>(
      dlsym(RTLD_NEXT, "dod_spblas_lp64_dcsr_solve"));
  kernel(a, variant, x);
}
