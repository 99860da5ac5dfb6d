// Sparse results in the caller's arrays, made at once or in stages.
#pragma once

#include "src/sparse/handle.hpp"
#include "src/spblas/result.hpp"

namespace dod::sparse {

struct Stage {
  bool counts;  // unless the caller gives the row pointers
  Wanted wanted;
};

// By their codes, from 90 on.
constexpr Stage kStages[] = {{true, Wanted::kValues},
                             {true, Wanted::kCounts},
                             {false, Wanted::kValues},
                             {true, Wanted::kPattern},
                             {false, Wanted::kPattern}};

// make(wanted, c, own) does what complete() does. The arrays that the caller gives stay its own,
// whatever happens, and after a failure it has no others.
template <class T, class I, class Make>
Status make_arrays(const Stage& stage, int64_t base, T*& val, I*& indx, I*& pntr,
                   const Make& make) {
  const Wanted wanted = stage.wanted;
  if (!stage.counts && !pntr) return kInvalid;
  const bool has_columns = wanted != Wanted::kCounts;
  const bool has_values = has_columns && wanted != Wanted::kPattern;
  CsrResult<T, I> c{has_values ? val : nullptr, has_columns ? indx : nullptr, pntr, false, base};
  Arrays<T, I> own;
  if (!make(wanted, c, own)) return kNoMemory;
  own.starts.release();
  own.indices.release();
  own.values.release();
  pntr = c.pntr;
  indx = c.indx;
  val = c.val;
  return kDone;
}

}  // namespace dod::sparse
