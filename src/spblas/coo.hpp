// C = alpha op(M) B + beta C and C = alpha M^-1 B for a stored COO matrix, on as many threads as
// the work deserves. What the COO routines end in, and the sparse handles may call.
#pragma once

#include "core/spblas/coo.hpp"

namespace dod {

template <class T, class I>
void multiply(const Variant& variant, const Coo<T, I>& a, T alpha, const Dense<const T>& b, T beta,
              const Dense<T>& c);

// False without memory; C then has NaN.
template <class T, class I>
bool solve(const Variant& variant, const Coo<T, I>& a, T alpha, const Dense<const T>& b,
           const Dense<T>& c);

}  // namespace dod
