// The steps of the analysis for callers who keep its arrays themselves.
#include <dod/core/serv.h>
#include <dod/roz_blocks.h>

#include <bit>
#include <cmath>

#include "core/roz/symbolic.hpp"
#include "src/roz/dissect.hpp"
#include "src/roz/needs.hpp"
#include "src/service/team.hpp"

// Callers bring work space and settings, too, which these steps do without.
#pragma clang diagnostic ignored "-Wunused-parameter"

namespace dod::roz {
namespace {

// ---- Orders

// The graph record of METIS 4, in which callers pass parts of a graph.
template <class I>
struct GraphRecord {
  void *gdata, *rdata;  // the memory of its arrays
  I nvtxs, nedges;
  I *xadj, *vwgt, *vsize, *adjncy, *adjwgt, *adjwgtsum;
  I *label, *cmap;  // label: each vertex's number in the whole graph
};
// Its record of how to separate them.
template <class I>
struct ControlRecord {
  I coarsen_to, dbglvl, ctype, itype, rtype, maxvwgt;
  alignas(I) float nmaxvwgt;
  I optype, pfactor, nseps;
};

template <class I>
Graph<I> copy_graph(int64_t n, const I* start, const I* neighbour, int64_t base) {
  Graph<I> graph{Array<int64_t>(n + 1), Array<I>(start[n] - base)};
  for (int64_t i = 0; i <= n; ++i) graph.start[i] = start[i] - base;
  for (size_t k = 0; k < graph.neighbour.size(); ++k) graph.neighbour[k] = neighbour[k] - I(base);
  return graph;
}

// The same for METIS, which ends the process or never comes back if an edge doesn't stand once in
// the lists of both its ends, or a vertex stands in its own one. What the two ends of an edge add
// to a sum makes zero.
template <class I>
bool take_graph(int64_t n, const I* start, const I* neighbour, int64_t base, Graph<I>& graph) {
  if (start[0] != base || !std::is_sorted(start, start + n + 1)) return false;
  graph = copy_graph(n, start, neighbour, base);
  Array<I> seen(n, I(-1));
  uint64_t sum = 0;
  for (int64_t i = 0; i < n; ++i) {
    for (int64_t e = graph.start[i]; e < graph.start[i + 1]; ++e) {
      const int64_t j = graph.neighbour[e];
      if (j < 0 || j >= n || j == i || std::exchange(seen[j], I(i)) == i) return false;
      const uint64_t edge = scatter(scatter(std::min(i, j)) + std::max(i, j));
      sum += i < j ? edge : -edge;
    }
  }
  return sum == 0;
}

// Tells callers the top of the separator tree as pairs of a first and a last place: first its
// leaves, behind them the separators, each before those of its two parts. Where a part was not cut,
// the whole of it stands in its separator's place.
template <class I>
struct RangeTable {
  const Array<TreeNode>& tree;
  int64_t first;  // place of the whole
  I* pairs;

  void fill(int64_t node, int64_t leaf, int64_t leaves, int64_t separator) const {
    const TreeNode& part = tree[node];
    const int64_t size = part.cut && leaves > 1 ? part.separator : part.size;
    const int64_t end = first + part.first + part.size;
    // The first separator's pair is number 2 or more; without one, it isn't wanted.
    if (part.size > 0 && (leaves == 1 || separator > 1)) {
      I* const pair = pairs + 2 * (leaves > 1 ? separator : leaf);
      pair[0] = I(end - size);
      pair[1] = I(end - 1);
    }
    const int64_t half = leaves / 2;
    if (half == 0 || !part.cut) return;
    fill(2 * node, leaf, half, separator + 1);
    fill(2 * node + 1, leaf + half, half, separator + half);
  }
};

int levels_for(int64_t leaves) {
  return std::max(DissectionOptions().levels, int(std::bit_width(uint64_t(leaves))) - 1);
}

template <class I>
int32_t order_graph(int64_t n, const I* xadj, const I* adjncy, int64_t base, const I* options,
                    I* perm, I* iperm, int threads, I* tree_ranges, I* nparts) {
  if (n < 0 || n > kMostRows) return kNotOrdered;
  const int64_t leaves = std::bit_ceil(uint64_t(std::max<int64_t>(*nparts, 1)));
  DissectionOptions wanted;
  wanted.levels = levels_for(leaves);
  if (options[0] != 0) {
    wanted.by_components = (options[5] & 2) != 0;
    wanted.dense = 0.1 * double(std::max<int64_t>(options[6], 0));
    wanted.trials = std::max<int64_t>(options[7], 1);
  }
  Graph<I> graph;
  Dissection<I> order;
  if (!take_graph(n, xadj, adjncy, base, graph)) return kNotOrdered;
  if (const int32_t error = dissect(graph, wanted, threads, order)) return error;
  for (int64_t k = 0; k < n; ++k) {
    perm[k] = order.perm[k] + I(base);
    iperm[order.perm[k]] = I(k + base);
  }

  std::fill_n(tree_ranges, 4 * leaves, I(-1));
  if (wanted.by_components) {
    tree_ranges[0] = 0;
    tree_ranges[1] = I(n - 1);
  } else {
    RangeTable<I>{order.tree, 0, tree_ranges}.fill(1, 0, leaves, leaves + 1);
  }
  // What has no rows ends before it begins: leaves behind the one before them, but nothing begins
  // beyond the last row.
  I last = 0;
  for (int64_t leaf = 0; leaf < 2 * leaves; ++leaf) {
    I *const pair = tree_ranges + 2 * leaf, &begin = pair[0], &end = pair[1];
    if (leaf < leaves && begin < 0) begin = last + 1, end = last;
    last = std::max(last, end);
    if (begin >= n) --begin, --end;
    begin += I(base);
    end += I(base);
  }
  *nparts = I(leaves);
  return kDone;
}

template <class I>
int32_t order_part(const ControlRecord<I>& control, GraphRecord<I>& part, I* order, int64_t lastvtx,
                   I* tree_ranges, int64_t leaf, int64_t leaves, int threads, int64_t node_base) {
  const int64_t n = part.nvtxs;
  if (n < 0 || n > kMostRows) return kNotOrdered;
  Array<I> weights;
  if (part.vwgt) weights.assign(part.vwgt, part.vwgt + n);
  double sum = 0;
  for (const I weight : weights) sum += weight < 0 ? INFINITY : double(weight);
  Graph<I> graph;
  Dissection<I> found;
  if (sum > kMostRows || !take_graph(n, part.xadj, part.adjncy, 0, graph)) return kNotOrdered;
  const DissectionOptions wanted{.levels = levels_for(leaves),
                                 .trials = std::max<int64_t>(control.nseps, 1)};
  if (const int32_t error = dissect(graph, wanted, threads, found, weights)) return error;
  for (int64_t k = 0; k < n; ++k) order[part.label[found.perm[k]]] = I(lastvtx - n + k);
  if (leaves > 0) {
    RangeTable<I>{found.tree, lastvtx - n, tree_ranges}.fill(1, leaf, leaves, node_base + 1);
  }
  const auto release = [](auto*& block) {
    dod_serv_free(block);
    block = nullptr;
  };
  release(part.gdata);
  release(part.rdata);
  release(part.label);
  return kDone;
}

// Runs a step that returns an error or lacks memory, which callers know as -1.
template <class I, class Step>
void report(I* err, const Step& step) {
  int32_t error = kNoMemory;
  try {
    error = step();
  } catch (const std::bad_alloc&) {
  }
  if (error != kDone) *err = error == kNoMemory ? -1 : error;
}

// ---- Counts and places

template <class I>
void list_neighbours(const Pattern<I>& a, int threads, I* adj_ptr, I* adj_ind) {
  if (a.triangle) {
    find_lists(a.n, I(1), adj_ptr, neighbours_of(a));
    fill_lists(a.n, adj_ptr, neighbours_of(a),
               [&](int64_t place, int64_t j) { adj_ind[place] = I(j + 1); });
    return;
  }
  // Every row has its diagonal, so its list begins as many places earlier as rows stand before it.
  split(a.n, threads, [&](Slice rows) {
    for (int64_t i = rows.start; i < rows.start + rows.length; ++i) {
      adj_ptr[i] = a.ia[i] - I(i);
      I* next = adj_ind + adj_ptr[i] - 1;
      for (int64_t k = a.begin(i); k < a.end(i); ++k) {
        if (a.column(k) != i) *next++ = a.ja[k];
      }
    }
  });
  adj_ptr[a.n] = a.ia[a.n] - I(a.n);
}

template <class I>
int32_t count_columns(const Context<I>& c) try {
  if (!has_arrays<I>(c, c.xadj, c.adjncy, c.perm, c.iperm, c.parent, c.col_count)) return kBadInput;
  // The order may be that of the rows, and the graph one of blocks.
  for (int64_t k = 0; k < c.n; ++k) {
    if (c.perm[k] < 0 || c.perm[k] >= c.n || c.iperm[c.perm[k]] != k) return kBadInput;
  }
  Array<I> in_row(c.n), in_column(c.n, I(0));
  count_entries(copy_graph(c.n, c.xadj, c.adjncy, 0), 0, c.perm, c.iperm, c.parent, in_row.data(),
                in_column.data());
  std::copy(in_column.begin(), in_column.end(), c.col_count);
  return kDone;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

// What a caller's entry map consists of: for each column of the factor, its entries by ascending
// rows.
template <class I>
struct CallersMap {
  I* map_ptr;
  int64_t* map_lpos;      // the entry's place in the factor, negative if it is mirrored
  I *map_apos, *map_row;  // its number and its row in the matrix; no map_row if that isn't wanted
};

template <class I>
void map_triangle(const Pattern<I>& a, const I* perm, const I* iperm, const Supernodes<char, I>& f,
                  I* comb_ptr, I* comb_col, I* comb_src, I* place_of, const CallersMap<I>& map) {
  // First by rows of the factor, each with its columns and the numbers of the entries.
  const auto by_rows = [&](auto&& entry) {
    for (int64_t row = 0; row < a.n; ++row) {
      for (int64_t k = a.begin(row); k < a.end(row); ++k) {
        const I i = iperm[row], j = iperm[a.column(k)], number = I(k + 1);
        entry(std::max(i, j) - 1, std::min(i, j), i >= j ? number : -number);
      }
    }
  };
  find_lists(a.n, I(1), comb_ptr, by_rows);
  fill_lists(a.n, comb_ptr, by_rows, [&](int64_t place, I column, I number) {
    comb_col[place] = column;
    comb_src[place] = number;
  });
  // Then by columns, where the rows now arrive in ascending order.
  const auto by_columns = [&](auto&& entry) {
    for (int64_t row = 0; row < a.n; ++row) {
      for (int64_t k = comb_ptr[row] - 1; k < comb_ptr[row + 1] - 1; ++k) {
        entry(comb_col[k] - 1, row, comb_src[k]);
      }
    }
  };
  find_lists(a.n, I(1), map.map_ptr, by_columns);
  fill_lists(a.n, map.map_ptr, by_columns, [&](int64_t place, int64_t row, I number) {
    map.map_apos[place] = number;
    map.map_lpos[place] = row;
    if (map.map_row) map.map_row[place] = perm[row];
  });
  for (int64_t s = 0; s < f.nsuper; ++s) {
    const int64_t height = f.xlindx[s + 1] - f.xlindx[s];
    const Range columns = f.columns(s);
    for (int64_t k = 0; k < height; ++k) place_of[f.rows(s)[k] - 1] = I(k);
    for (int64_t j = 0; j < columns.length; ++j) {
      const int64_t first = f.xlnz[columns.start] + j * height, column = columns.start + j;
      for (int64_t k = map.map_ptr[column] - 1; k < map.map_ptr[column + 1] - 1; ++k) {
        const int64_t position = first + place_of[map.map_lpos[k]];
        map.map_lpos[k] = map.map_apos[k] > 0 ? position : -position;
        map.map_apos[k] = std::abs(map.map_apos[k]);
      }
    }
  }
}

}  // namespace
}  // namespace dod::roz

#define EXPORT(p, I)                                                                               \
  void dod_roz_##p##metis_nodend_zazive_zel(                                                       \
      const I* nvtxs, I* xadj, I* adjncy, const I* numflag, const I* options, I* perm, I* iperm,   \
      const I* nthreads, I* tree_ranges, I* nparts, I* err) {                                      \
    dod::roz::report(err, [&] {                                                                    \
      return dod::roz::order_graph(*nvtxs, xadj, adjncy, *numflag == 1, options, perm, iperm,      \
                                   int(*nthreads), tree_ranges, nparts);                           \
    });                                                                                            \
  }                                                                                                \
  void dod_roz_##p##metis_mlevelnesteddissection_zazive(                                           \
      void* ctrl, void* graph, I* order, float ubfactor, I lastvtx, I* tree_ranges, I leaf,        \
      I nleaves, I width, I nthreads, I node_base, I* err) {                                       \
    dod::roz::report(err, [&] {                                                                    \
      return dod::roz::order_part(*static_cast<const dod::roz::ControlRecord<I>*>(ctrl),           \
                                  *static_cast<dod::roz::GraphRecord<I>*>(graph), order, lastvtx,  \
                                  tree_ranges, leaf, nleaves, int(nthreads), node_base);           \
    });                                                                                            \
  }                                                                                                \
  void dod_roz_##p##invs_perm_mod_zazive(                                                          \
      const I* n, const I* ia, const I* ja, const I* perm, const I* iperm, const I* nsuper,        \
      const I* super_col, const void*, const int64_t* struct_ptr, const I* struct_row,             \
      const int64_t* col_lpos, I* map_apos, I* comb_ptr, I* comb_col, I* comb_src, I* work_a,      \
      int64_t* work_b, void*, I* map_ptr, int64_t* map_lpos, I* map_row, const I* want_row) {      \
    dod::roz::Supernodes<char, I> f;                                                               \
    f.n = *n;                                                                                      \
    f.nsuper = *nsuper;                                                                            \
    f.xsuper = super_col;                                                                          \
    f.xlindx = struct_ptr;                                                                         \
    f.lindx = struct_row;                                                                          \
    f.xlnz = col_lpos;                                                                             \
    dod::roz::map_triangle<I>({*n, ia, ja, 1, true}, perm, iperm, f, comb_ptr, comb_col, comb_src, \
                              work_a,                                                              \
                              {map_ptr, map_lpos, map_apos, *want_row ? map_row : nullptr});       \
  }                                                                                                \
  void dod_roz_##p##ladj_mod_zazive(const I* n, const void*, const void*, const I* nthreads,       \
                                    const I* serial_flag, const I* ia, const I* ja, const void*,   \
                                    I* adj_ptr, I* adj_ind, I* fill_work, const I* mode) {         \
    dod::roz::list_neighbours<I>({*n, ia, ja, 1, *mode == 1}, int(*nthreads), adj_ptr, adj_ind);   \
  }                                                                                                \
  void dod_roz_##p##lnnt_zazive(const I* n, const I* adj_ptr, const I* adj_ind, const I* perm,     \
                                const I* iperm, const I* parent, int64_t* lnnz, I* rowcount,       \
                                I* colcount, const void*, I* err) {                                \
    if (*n < 1) return;                                                                            \
    *err = 1;                                                                                      \
    try {                                                                                          \
      *lnnz = dod::roz::count_entries(dod::roz::copy_graph(*n, adj_ptr, adj_ind, 1), 1, perm,      \
                                      iperm, parent, rowcount, colcount);                          \
      *err = 0;                                                                                    \
    } catch (const std::bad_alloc&) {                                                              \
    }                                                                                              \
  }
DOD_ROZ_FOR_EACH_WIDTH(EXPORT)
#undef EXPORT

#define EXPORT(p, I, Context) \
  int32_t dod_roz_##p##roz_nnz_count_omp(Context* c) { return dod::roz::count_columns<I>(*c); }
DOD_ROZ_FOR_EACH_COPY(EXPORT)
