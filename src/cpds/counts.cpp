// How many entries the factor of a matrix has.
#include <dod/cpds.h>

#include "core/roz/tree.hpp"
#include "src/roz/errors.hpp"

namespace dod::cpds {
namespace {

// Callers may leave out each row's entries above the diagonal.
template <class I>
int64_t count_entries(int64_t n, const I* ia, const I* ja, const I* perm, const I* invp,
                      const I* parent, I* row_counts, I* col_counts) {
  // The lists take two passes: the first one finds where each column's list begins, the second one
  // fills it. Only after the first one is it known how many neighbours there are, so these get
  // their room in between.
  roz::Graph<I> graph{roz::Array<int64_t>(n + 1), {}};
  const auto each = [&](auto&& entry) {
    for (int64_t row = 0; row < n; ++row) {
      // ia and ja count from 1, row and column from 0. With ia = {1, 3, 4}, row 0 has ja[0] and
      // ja[1], row 1 has ja[2].
      for (int64_t k = ia[row] - 1; k < ia[row + 1] - 1; ++k) {
        const int64_t column = ja[k] - 1;
        // Keeps an entry if its column is eliminated before its row. That drops the diagonal, and
        // one of two entries that mirror each other, so a pair is not counted twice.
        if (invp[column] < invp[row]) entry(column, row);
      }
    }
  };
  roz::find_lists(n, int64_t(0), graph.start.data(), each);
  graph.neighbour.resize(graph.start[n]);
  roz::fill_lists(n, graph.start.data(), each,
                  [&](int64_t place, int64_t row) { graph.neighbour[place] = I(row); });
  // The caller's array may hold anything, so the counts of the columns begin at zero.
  std::fill_n(col_counts, n, I(0));
  return roz::count_entries(graph, 1, perm, invp, parent, row_counts, col_counts);
}

}  // namespace
}  // namespace dod::cpds

// Next to finding the order, this takes one process so little time that the others have nothing to
// do.
#define EXPORT(p, I)                                                                             \
  void dod_roz_##p##lnnt_czazive(                                                                \
      const I* n, const I* ia, const I* ja, const I* perm, const I* invp, const I* parent,       \
      int64_t* total_nnz, I* row_counts, I* col_counts, const void*, I* error, const int32_t*) { \
    try {                                                                                        \
      *total_nnz = 0;                                                                            \
      if (*n < 1) return;                                                                        \
      *total_nnz =                                                                               \
          dod::cpds::count_entries(*n, ia, ja, perm, invp, parent, row_counts, col_counts);      \
    } catch (const std::bad_alloc&) {                                                            \
      *error = dod::roz::kNoMemory;                                                              \
    }                                                                                            \
  }                                                                                              \
  void dod_roz_##p##lnnt_czazive_slave(const I*, const int32_t*) {}
// The total is zero before anything can fail, so an empty matrix and a lack of memory both leave
// zero there. The error is written only if memory runs out.
DOD_ROZ_FOR_EACH_WIDTH(EXPORT)
