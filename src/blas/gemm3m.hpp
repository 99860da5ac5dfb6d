// When a complex product is faster from three real ones than from four.
#pragma once

#include <algorithm>

#include "core/service/profile.hpp"
#include "src/blas/product.hpp"

namespace dod {

// Asked of a whole problem, not of a thread's part, as the results differ.
template <class T>
bool pays_from_three(const Product<T>& p) {
  // Below this in any dimension the sums of parts cost more than the fourth product.
  constexpr int64_t kLeast = 96;
  // With AVX-512 the ordinary product is always the faster one. Where results must not depend on
  // how threads share C, it is the only one: OpenBLAS adds up in another order at the edges of a
  // block.
  return dod_serv_cpu_detect() <= kAvx2 && !(dod_serv_cbwr_get(-1) & kStrict) && p.alpha != T{} &&
         std::min({p.c.rows, p.c.columns, p.depth()}) >= kLeast;
}

}  // namespace dod
