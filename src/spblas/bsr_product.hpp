// C = alpha op(M) B + beta C for a stored BSR matrix on as many threads as the work deserves. What
// the BSR routines end in, and the sparse handles may call.
#pragma once

#include "core/spblas/bsr.hpp"

namespace dod {

template <class T, class I>
void multiply(const Variant& variant, const Bsr<T, I>& a, T alpha, const Dense<const T>& b, T beta,
              const Dense<T>& c);

}  // namespace dod
