// The kernels of the matrix product inside the core library.
#pragma once

#include <algorithm>

#include "core/blas/gemm.hpp"
#include "core/service/simd.hpp"

namespace dod::core {

// Those for a code path of the processor profile.
template <class T>
const GemmKernel<T>& kernel_for(int32_t code_path);

// Calls work(slab) for the product over one part of the inner dimension after the other, of which
// all but the first add to C.
template <class T, class Work>
DOD_INLINED inline void each_slab(const Product<T>& p, int64_t depth, const Work& work) {
  if (p.depth() <= depth) return work(p);
  for (int64_t l = 0; l < p.depth(); l += depth) {
    Product<T> slab = p.inner({l, std::min(depth, p.depth() - l)});
    if (l > 0) slab.beta = T(1);
    work(slab);
  }
}

}  // namespace dod::core
