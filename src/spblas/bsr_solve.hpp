// C = alpha M^-1 B for a stored BSR matrix on as many threads as the columns allow, or for a
// diagonal one the rows. What the BSR solves end in, and the sparse handles may call. False without
// memory; C then has NaN.
#pragma once

#include "core/spblas/bsr.hpp"

namespace dod {

template <class T, class I>
bool solve(const Variant& variant, const Bsr<T, I>& a, T alpha, const Dense<const T>& b,
           const Dense<T>& c, const BlockFactors<T>& factors = {});

}  // namespace dod
