// The plan of a sparse QR factorization: in what order columns are eliminated, and the dense
// matrices, or fronts, in which that happens. It follows from the places of the entries alone.
#pragma once

#include <algorithm>
#include <cstdint>

#include "core/roz/array.hpp"
#include "core/service/share.hpp"
#include "core/spblas/csr.hpp"

namespace dod::sparse {

using roz::Array;

// Columns that are eliminated together. The front's rows are those of the matrix whose first column
// is one of these, and what the fronts below leave. What it leaves itself goes up. Where many rows
// have the same first columns, fronts without columns of their own make a few of them before.
struct Front {
  Range own;             // the columns that it eliminates, by their places in the order
  int64_t list, width;   // where its columns begin in FrontTree::columns, and how many it has
  Range given;           // the rows of the matrix that it gets, by their places in FrontTree::rows
  int64_t rows = 0;      // all of them, at most
  int64_t up = -1;       // the front above, or none
  int64_t child = -1;    // the last one below
  int64_t sibling = -1;  // the one before it below the same front
  double work = 0;       // multiplications, more or less
  double whole = 0;      // with all that is below

  int64_t left_columns() const { return width - own.length; }
  // At most. Where columns turn out to depend on others, their rows are left, too.
  int64_t left_rows() const { return std::min(rows, left_columns()); }
  // Reflectors are then applied one by one: several at once take more steps than they save.
  bool is_small() const { return rows * width < 2000; }
};

template <class I>
struct FrontTree {
  Array<Front> fronts;  // each one follows those below it
  Array<I> columns;     // each front's own ones and then the others, in their order
  Array<I> places;      // beside each of the others: its place in the front above
  Array<I> rows;        // of the matrix, in the order of their first columns
  Array<I> first_row;   // for each place in the order: the first of the rows that begin there
  // Rows with so many entries that they would fill the factor. They stay out of it.
  Array<I> full_rows;

  // Parts of the trees that don't concern each other, the largest first; and the fronts above them.
  Array<Range> subtrees;
  Array<int64_t> top;
  double work = 0;
  int64_t most_rows = 0, most_columns = 0;  // of a front

  const I* columns_of(const Front& front) const { return columns.data() + front.list; }
  const I* places_of(const Front& front) const {
    return places.data() + front.list + front.own.length;
  }
};

// Makes the plan; only the places of the entries count. leaves_out: full rows, if there are few.
// Returns a status of handle.hpp, and throws without memory.
template <class I>
int32_t plan_fronts(const Csr<char, I>& a, bool leaves_out, FrontTree<I>& tree);

}  // namespace dod::sparse
