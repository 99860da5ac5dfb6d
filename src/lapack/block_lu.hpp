// LU factorization by block columns, with or without interchanges.
#pragma once

#include "core/blas/operations.hpp"
#include "src/lapack/block_columns.hpp"
#include "src/lapack/packed_panels.hpp"
#include "src/service/team.hpp"

namespace dod {

// The rows of U that the factored columns of a matrix give to others.
template <class T>
void solve_rows(const Matrix<T>& a, Range factored, Range others) {
  OneThread::trsm(Side::kLeft, Triangle::kLower, Diagonal::kUnit, T(1), a.block(factored, factored),
                  a.block(factored, others));
}

// The first column whose pivot is zero. They are noted in the order of the columns.
struct FirstZeroPivot {
  int64_t column = 0;

  // zero counts from 1 in the columns from start on; 0 means none.
  void note(int64_t start, int64_t zero) {
    if (!column && zero) column = start + zero;
  }
};

// Factors the first columns of a matrix and brings them to all others. factor(columns) makes them a
// panel and returns the first of them, from 1, whose pivot is zero, or 0; interchange(factored,
// others) brings the interchanges of factored columns to others. False, with nothing done, when
// memory is short.
template <class T, class Factor, class Interchange>
bool factor_by_blocks(const Matrix<T>& a, int64_t factored, int64_t least_width, int64_t most_width,
                      int threads, FirstZeroPivot& zero, Factor factor, Interchange interchange) {
  BlockColumns blocks(a.columns, factored, least_width, most_width, threads);
  if (!blocks) return false;
  const PackedPanels<T> packed(a.rows, blocks, threads);
  if (!packed) return false;
  const auto below = [&](Range columns) { return Range{columns.end(), a.rows - columns.end()}; };
  run_team(threads, [&](Member me) {
    const auto apply = [&](int64_t panel, int64_t block) {
      const Range columns = blocks.columns(panel), others = blocks.columns(block);
      interchange(columns, others);
      solve_rows(a, columns, others);
      packed.subtract_product(panel, a.block(columns, others), a.block(below(columns), others),
                              me.index);
    };
    const auto make_panel = [&](int64_t block) {
      const Range columns = blocks.columns(block);
      zero.note(columns.start, factor(columns));
      packed.pack(block, a.block(below(columns), columns), me.index);
    };
    const auto settle = [&](int64_t panel) {
      interchange(blocks.columns_after(panel), blocks.columns(panel));
    };
    blocks.run(me, apply, make_panel, settle);
  });
  return true;
}

}  // namespace dod
