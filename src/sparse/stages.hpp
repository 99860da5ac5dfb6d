// What sparse products take and give: factors in the caller's arrays, and results in new handles or
// again in arrays, made at once or in stages.
#pragma once

#include <dod/sparse_products.h>

#include <optional>

#include "core/spblas/bsr.hpp"
#include "src/sparse/handle.hpp"
#include "src/spblas/result.hpp"

namespace dod::sparse {

// Rows, columns and arrays count blocks, which have `size` rows.
template <class T, class I>
Bsr<T, I> factor(int64_t rows, int64_t columns, int64_t base, const T* val, const I* indx,
                 const I* starts, const I* ends, int64_t size, bool by_columns) {
  return {{rows, columns, val, indx, starts, ends, base, base}, size, !by_columns, false};
}

// Hands over the product of matrices like a and b that multiply(c, own) completes. It is false
// without memory.
template <class T, class I, class Multiply>
Status hand_over_product(const Matrix<T, I>& a, const Matrix<T, I>& b, int64_t rows,
                         int64_t columns, sparse_handle** handle, const Multiply& multiply) {
  Arrays<T, I> arrays;
  CsrResult<T, I> c{nullptr, nullptr, nullptr, false, a.base & b.base};
  if (!multiply(c, arrays)) return kNoMemory;
  Matrix<T, I> made = owning(a.format, rows, columns, c.base, std::move(arrays));
  made.block_size = a.block_size;
  made.blocks_by_columns = a.blocks_by_columns && b.blocks_by_columns;
  return hand_over(std::move(made), handle);
}

struct Stage {
  bool counts;  // unless the caller gives the row pointers
  Wanted wanted;
};

constexpr std::optional<Stage> stage_of(int32_t code) {
  switch (code) {
    case DOD_SPARSE_WHOLE:
      return Stage{true, Wanted::kValues};
    case DOD_SPARSE_COUNTS:
      return Stage{true, Wanted::kCounts};
    case DOD_SPARSE_REST:
      return Stage{false, Wanted::kValues};
    case DOD_SPARSE_PATTERN:
      return Stage{true, Wanted::kPattern};
    case DOD_SPARSE_REST_OF_PATTERN:
      return Stage{false, Wanted::kPattern};
    default:
      return std::nullopt;
  }
}

// make(wanted, c, own) does what complete() does. The arrays that the caller gives stay its own,
// whatever happens, and after a failure it has no others. It need not ask for those that a stage
// doesn't make. kInvalid where its row pointers are not those of the result.
template <class T, class I, class Make>
Status make_arrays(const Stage& stage, int64_t base, T** val, I** indx, I** pntr,
                   const Make& make) {
  const Wanted wanted = stage.wanted;
  const bool has_columns = wanted != Wanted::kCounts;
  const bool has_values = has_columns && wanted != Wanted::kPattern;
  if (!pntr || (has_columns && !indx) || (has_values && !val)) return kMissing;
  if (!stage.counts && !*pntr) return kInvalid;
  std::atomic<int64_t> misfit = 0;
  CsrResult<T, I> c{
      has_values ? *val : nullptr, has_columns ? *indx : nullptr, *pntr, false, base, &misfit};
  Arrays<T, I> own;
  if (!make(wanted, c, own)) return kNoMemory;
  if (misfit) return kInvalid;
  own.starts.release();
  own.indices.release();
  own.values.release();
  *pntr = c.pntr;
  if (indx) *indx = c.indx;
  if (val) *val = c.val;
  return kDone;
}

}  // namespace dod::sparse
