// Products that are symmetric or Hermitian, of which the upper triangle is made.
#pragma once

#include "src/sparse/transpose.hpp"
#include "src/spblas/result.hpp"

namespace dod::sparse {

// op(A) and its transpose, or its conjugate transpose. Both transposed operations mean the same.
template <class T, class I>
struct Factors {
  LinesOf<T, I> turned;
  Bsr<T, I> left, right;
};

// Nothing without memory.
template <class T, class I>
std::optional<Factors<T, I>> factors_of(const Matrix<T, I>& a, Operation operation,
                                        bool conjugated) {
  auto turned = lines_of(a, conjugated ? Operation::kConjugated : Operation::kTransposed);
  if (!turned) return std::nullopt;
  Bsr<T, I> left = a.bsr(), right = turned->lines;
  if (operation != Operation::kPlain) std::swap(left, right);
  return Factors<T, I>{std::move(*turned), left, right};
}

// Whether the columns of each row ascend.
template <class T, class I>
bool ascends(const Csr<T, I>& a) {
  std::atomic<bool> yes = true;
  run_team(threads_for_entries(double(a.entries() + a.rows)), [&](Member member) {
    const Range mine = rows_of(a, member);
    for (int64_t row = mine.start; row < mine.end(); ++row) {
      const I* const columns = a.indx + a.begin(row);
      if (std::is_sorted(columns, columns + a.length(row))) continue;
      return yes.store(false, std::memory_order_relaxed);
    }
  });
  return yes.load(std::memory_order_relaxed);
}

// Completes c, the upper triangle of A B with the diagonal, as far as wanted. False without memory.
template <class T, class I>
bool multiply_upper(Wanted wanted, const Bsr<T, I>& a, const Bsr<T, I>& b, CsrResult<T, I>& c,
                    Arrays<T, I>& own) {
  const Upper<I> upper{nullptr, ascends(b.blocks)};
  return complete_product(
      wanted, a, b, a.blocks.rows, c, own,
      [&](Range rows, Pass pass, const CsrResult<T, I>& c, const ColumnTable<I>& table) {
        core::bsr_multiply_upper(a, b, upper, rows, pass, c, table);
      });
}

}  // namespace dod::sparse
