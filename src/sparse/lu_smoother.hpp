// Corrections of x with a diagonal that the call brings: what the smoothers but Gauss-Seidel are
// made of.
#pragma once

#include "core/blas/gemm_memory.hpp"
#include "src/sparse/handle.hpp"

namespace dod::sparse {

// D, which counts in place of what a CSR or BSR matrix has on its diagonal, and E, which stands for
// its inverse: an element for each row, or a block by rows for each row of blocks.
template <class T>
struct GivenDiagonal {
  const T *values, *inverses;
};

// Vectors for the length of a call; to touch fresh memory takes longer than to use it.
inline constinit PanelMemory correction_memory(1, 256 << 20);

// Elements of the correction t below, with some room at its end.
template <class T, class I>
int64_t correction_size(const Matrix<T, I>& a) {
  return (a.rows + 1) * a.block_size;
}

// Adds t = E (b - A x - L t) to x, L being what A has below its diagonal.
template <class T, class I>
void correct_with_lower(const Matrix<T, I>& a, const GivenDiagonal<T>& d, const T* b, T* x, T* t);

// inverses := factor / D, element by element; false where one of D is zero.
template <class T>
bool invert(int64_t n, T factor, const T* diagonal, T* inverses);

// What optimize does for corrections with one triangle, which fill names. Nothing speeds them up
// for matrices that aren't square.
template <class T, class I>
Status prepare_correction(const Matrix<T, I>& a, uint32_t fill, int64_t hint_count,
                          bool keeps_copies);

}  // namespace dod::sparse
