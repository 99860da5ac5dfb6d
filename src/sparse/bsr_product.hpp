// Both triangles of a symmetric or Hermitian matrix of blocks, written out for repeated products.
#pragma once

#include "src/sparse/handle.hpp"

namespace dod::sparse {

// A general matrix of the same blocks. Nothing without memory, or when I can't count the blocks.
template <class T, class I>
std::optional<Matrix<T, I>> both_triangles(const Matrix<T, I>& a, const Variant& variant);

}  // namespace dod::sparse
