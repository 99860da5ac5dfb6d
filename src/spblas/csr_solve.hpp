// C = alpha M^-1 B for a stored CSR matrix on as many threads as the columns allow. What the CSR
// and CSC solves end in, and the sparse handles may call.
#pragma once

#include "core/spblas/csr.hpp"

namespace dod {

template <class T, class I>
void solve(const Variant& variant, const Csr<T, I>& a, T alpha, const Dense<const T>& b,
           const Dense<T>& c);

}  // namespace dod
