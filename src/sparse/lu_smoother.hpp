// Solves with a strict triangle and a diagonal that the call brings: what all smoothers but
// Gauss-Seidel are made of.
#pragma once

#include "core/blas/gemm_memory.hpp"
#include "src/sparse/entries.hpp"
#include "src/sparse/solve.hpp"

namespace dod::sparse {

// Vectors for the length of a call; to touch fresh memory takes longer than to use it.
inline constinit PanelMemory correction_memory(1, 256 << 20);

// A triangle with ones on its diagonal, as prepare_correction announces its solves.
constexpr Meaning strict(Part triangle) {
  return {Structure::kTriangular, triangle, Diagonal::kUnit, true};
}

// v := E (v - L v) or the same with U, v being sums(row) at first, on all threads. E is given by
// its elements, or by rows of its blocks. False where natural order is as good, where only solves
// were prepared, so that the rest of the matrix may have other values by now, or without memory.
template <class T, class I, class Sums>
bool solve_together(const Matrix<T, I>& a, Part triangle, const T* inverses, T* v,
                    const Sums& sums) {
  if (!csr_copy(a)) return false;
  const int64_t order = a.rows * a.block_size;
  const Dense<T> all{v, 1, false, order, 1};
  try {
    return run_scheduled(a, solve_use<T>(a.format, Operation::kPlain, strict(triangle)), all,
                         [&](const Schedule<T, I>& schedule, int threads) {
                           split(a.rows, threads, [&](Slice mine) {
                             const int64_t end = mine.start + mine.length;
                             for (int64_t row = mine.start; row < end; ++row) sums(row);
                           });
                           schedule.solve(T(1), {v, 1, false, order, 1}, all, threads, inverses);
                         });
  } catch (const std::bad_alloc&) {
    return false;
  }
}

// What optimize does for solves with one triangle. Nothing speeds them up for matrices that aren't
// square.
template <class T, class I>
Status prepare_correction(Matrix<T, I>& a, Part triangle, int64_t count, bool keeps_copies);

}  // namespace dod::sparse
