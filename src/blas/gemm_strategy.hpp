// The general product on core libraries that offer no kernel records (kernel interfaces 0 and 1).
#pragma once

#include "src/blas/product.hpp"

namespace dod {

template <class T>
void strategy_gemm(const Product<T>& product);

}  // namespace dod
