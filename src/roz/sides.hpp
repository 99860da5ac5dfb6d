// What lies between a caller's vectors and those of the factor.
#pragma once

#include <cstdint>
#include <utility>

#include "core/blas/matrix.hpp"

namespace dod::roz {

// How a caller's vectors lie before the scaled matrix: in each place stands the row order[place],
// or each row in its own place without an order, and row i comes with a factor of 2^exponents[i],
// if there are any.
template <class I>
struct Placing {
  const I* order = nullptr;
  const int32_t* exponents = nullptr;
  bool outside = true;  // false for what goes from one step of a solve to the next
};

// The right-hand sides b belong to the matrix's rows and the solution x to its columns; with the
// transposed matrix it is the other way round. What goes from one step to the next is neither: it
// has the columns' order and no scaling. The steps are 1 forward, 2 diagonal and 3 backward, and 0
// all of them.
template <class I>
struct Sides {
  Placing<I> b, x;

  Sides(const Placing<I>& rows, const Placing<I>& columns, Operation operation, int64_t step)
      : b(rows), x(columns) {
    if (operation != Operation::kPlain) std::swap(b, x);
    const Placing<I> between{columns.order, nullptr, false};
    if (step == 2 || step == 3) b = between;
    if (step == 1 || step == 2) x = between;
  }
};

}  // namespace dod::roz
