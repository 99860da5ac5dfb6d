// The order in which rows are eliminated, so that the factor has few entries: by minimum degree or,
// where that makes an expensive factor cheaper, by nested dissection. The top of the separator tree
// is cut on all threads, always in the same way.
#pragma once

#include <functional>
#include <limits>

#include "core/roz/order.hpp"

namespace dod::roz {

constexpr int64_t kMostRows = std::numeric_limits<idx_t>::max();  // METIS counts them

// Multiplications of a factorization that others would hardly make faster: then it doesn't matter
// that minimum degree leaves them less to do side by side.
constexpr double kForOneThread = 6e6;

struct DissectionOptions {
  int levels = 3;              // of separators that are found side by side
  int64_t trials = 1;          // for each separator
  bool by_components = false;  // orders the graph's components one by one instead
  bool by_degree = false;      // orders what isn't cut by minimum degree
  double dense = 0;  // rows with more than so many times the average neighbours come last; 0: none
};

// A run of the order. Its last rows separate those before them, unless it was not cut.
struct TreeNode {
  int64_t first = 0, size = 0, separator = 0;
  bool cut = false;
};

template <class I>
struct Dissection {
  Array<I> perm;  // perm[k] is the row that is eliminated k-th
  // Node 1 is the whole; node t has the parts 2 t and 2 t + 1. Node 0 is none.
  Array<TreeNode> tree;
};

// What one thread does while the others dissect a graph. True if nobody needs the result any more,
// which then is empty.
using Beside = std::function<bool()>;

// For at most kMostRows. A row of the graph stands for one of the matrix, or for `rows` of them.
// Returns an error of context.hpp.
template <class I>
int32_t dissect(const Graph<I>& graph, const DissectionOptions& options, int threads,
                Dissection<I>& result, const Array<I>& rows = {}, const Beside& beside = {});

// The better order for a definite matrix whose factor is made `once`, or again and again. perm[k]
// is the row that is eliminated k-th. Else as above.
template <class I>
int32_t order(const Graph<I>& graph, bool once, int threads, Array<I>& perm,
              const Array<I>& rows = {});

// For processes that share this work: takes two parts out of a condensed graph and leaves there
// what separates them; a small one is left alone. And orders such a part.
int32_t cut_part(Part& whole, Part& left, Part& right);
int32_t dissect_part(Part part, DissectionOptions options, int threads, Array<idx_t>& order);

}  // namespace dod::roz
