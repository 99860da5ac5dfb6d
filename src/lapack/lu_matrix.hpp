// A matrix under LU factorization, and what its factored columns do to others.
#pragma once

#include "core/lapack/kernels.hpp"
#include "core/service/share.hpp"

namespace dod {

template <class T>
struct LuMatrix {
  int64_t m;
  T* a;
  int64_t lda;
  int64_t info = 0;  // the first column whose pivot is zero

  T* at(int64_t i, int64_t j) const { return a + i + j * lda; }

  // Zero pivots are noted in the order of their columns.
  void note_zero_pivot(int64_t column) {
    if (!info) info = column;
  }
  // The rows of U that the factored columns give to others.
  void solve(Range factored, Range others) const {
    core::trsm('L', 'L', 'N', 'U', factored.length, others.length, 1,
               at(factored.start, factored.start), lda, at(factored.start, others.start), lda);
  }
  // Those rows of the others that lie below the factored square.
  void subtract_product(Range factored, Range others, Range rows) const {
    const int64_t first = factored.end() + rows.start;
    core::gemm('N', 'N', rows.length, others.length, factored.length, -1, at(first, factored.start),
               lda, at(factored.start, others.start), lda, 1, at(first, others.start), lda);
  }
  Range rows_below(Range factored) const { return {0, m - factored.end()}; }
};

}  // namespace dod
