// The step of which the kernels for narrow supernodes are made.
#pragma once

#include <complex>

#include "core/service/simd.hpp"

namespace dod::roz {

// sum += a b, in one step where the processor has that. Sums of these may come in any order.
template <class R>
DOD_INLINED inline void add_product(R& sum, R a, R b) {
#pragma clang fp reassociate(on) contract(fast)
  sum += a * b;
}
template <class R>
DOD_INLINED inline void add_product(std::complex<R>& sum, std::complex<R> a, std::complex<R> b) {
#pragma clang fp reassociate(on) contract(fast)
  sum = {sum.real() + a.real() * b.real() - a.imag() * b.imag(),
         sum.imag() + a.real() * b.imag() + a.imag() * b.real()};
}

}  // namespace dod::roz
