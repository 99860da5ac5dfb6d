// The structure of the factor: its supernodes with their rows, which of them change which, and in
// what runs threads take them.
#pragma once

#include <algorithm>
#include <limits>
#include <numeric>

#include "core/roz/factor.hpp"
#include "core/roz/tree.hpp"

namespace dod::roz {

// All that the analysis finds. Its arrays are what the views of factor.hpp show.
template <class I>
struct Structure {
  int64_t n = 0, nsuper = 0;
  Array<I> perm, iperm;  // perm[k] is the row that is eliminated k-th; both count from 0
  Array<I> xsuper, lindx;
  Array<int64_t> xlindx, xlnz, xunz;
  Array<I> nupd, updsn, updlen;
  Array<int64_t> xupd;
  Array<Range> runs;
  int most_threads = 1;        // that would not mostly wait for each other
  double multiplications = 0;  // of a Cholesky factorization

  int64_t l_values() const { return xlnz[n] - 1; }
  int64_t u_values() const { return xunz[n] - 1; }

  // Adds a supernode behind the others: its columns, as many `following` ones that it has as rows,
  // and `rows`, which stand further below and count from 0.
  void add_supernode(int64_t columns, int64_t following, const Array<I>& rows) {
    if (xsuper.empty()) {
      xsuper.push_back(1);
      for (Array<int64_t>* const begin : {&xlindx, &xlnz, &xunz}) begin->push_back(1);
    }
    const int64_t below = following + int64_t(rows.size());
    const double height = double(columns + below);
    for (int64_t j = 0; j < columns + following; ++j) lindx.push_back(xsuper.back() + I(j));
    for (const I row : rows) lindx.push_back(row + 1);
    for (int64_t j = 0; j < columns; ++j) {
      xlnz.push_back(xlnz.back() + columns + below);
      xunz.push_back(xunz.back() + below);
      multiplications += (height - double(j)) * (height - double(j)) / 2;
    }
    xsuper.push_back(xsuper.back() + I(columns));
    xlindx.push_back(int64_t(lindx.size()) + 1);
    ++nsuper;
  }

  template <class T>
  Supernodes<T, I> supernodes(T* lnz, T* unz, I* ipiv) const {
    Supernodes<T, I> view;
    view.n = n;
    view.nsuper = nsuper;
    view.xsuper = xsuper.data();
    view.xlindx = xlindx.data();
    view.lindx = lindx.data();
    view.xlnz = xlnz.data();
    view.lnz = lnz;
    view.xunz = xunz.data();
    view.unz = unz;
    view.ipiv = ipiv;
    return view;
  }
  Updates<I> updates() const { return {nupd.data(), xupd.data(), updsn.data(), updlen.data()}; }
  Schedule<I> schedule() const { return {runs.data(), nullptr, int64_t(runs.size())}; }
};

// Wider supernodes are cut, so that several threads can share them.
constexpr int64_t kWidestSupernode = 128;

// Whether a supernode of this width may hold that share of zeros: narrow ones gain the most from
// being joined.
inline bool worth_joining(int64_t width, double zeros, double values) {
  constexpr struct {
    int64_t width;
    double share;
  } kLimits[] = {{8, 0.8}, {32, 0.2}, {INT64_MAX, 0.05}};
  const auto* limit = kLimits;
  while (width > limit->width) ++limit;
  return zeros <= limit->share * values;
}

// Joins columns with the same rows, and children with parents where that adds few zeros. Reorders
// the tree so that the columns of a supernode lie together, and returns where each one begins. A
// supernode begins with the first of the trailing columns. Each column stands for about
// `block_size` ones of the matrix.
template <class I>
Array<I> find_supernodes(Array<I>& perm, Array<I>& iperm, Array<I>& parent, const Array<I>& count,
                         int64_t trailing, double block_size = 1) {
  const int64_t n = int64_t(perm.size());
  Array<I> begin;
  begin.reserve(n + 1);
  for (int64_t j = 0; j < n; ++j) {
    if (j == 0 || parent[j - 1] != j || count[j - 1] != count[j] + 1 || j == n - trailing) {
      begin.push_back(I(j));
    }
  }
  const int64_t size = int64_t(begin.size());
  begin.push_back(I(n));

  struct Node {
    int64_t width, height;
    double zeros = 0;
    I up;      // its parent, -1 for none
    I joined;  // the supernode that it has become a part of, itself at first
  };
  Array<Node> nodes(size);
  Array<I> of_column(n);
  for (int64_t s = 0; s < size; ++s) {
    nodes[s] = {begin[s + 1] - begin[s], count[begin[s]], 0, I(-1), I(s)};
    for (int64_t j = begin[s]; j < begin[s + 1]; ++j) of_column[j] = I(s);
  }
  for (int64_t s = 0; s < size; ++s) {
    const I up = parent[begin[s + 1] - 1];
    if (up >= 0) nodes[s].up = of_column[up];
  }
  // A child has been joined with its own children when its turn comes, its parent has not.
  for (int64_t s = 0; s < size; ++s) {
    const Node& child = nodes[s];
    if (child.up < 0 || (begin[s] < n - trailing && begin[child.up] >= n - trailing)) continue;
    Node& up = nodes[child.up];
    const int64_t width = child.width + up.width, height = child.width + up.height;
    const double zeros =
        child.zeros + up.zeros + double(child.width) * double(height - child.height);
    const double values = double(width) * (double(height) - double(width - 1) / 2);
    if (!worth_joining(int64_t(double(width) * block_size), zeros, values)) continue;
    up = {width, height, zeros, up.up, up.joined};
    nodes[s].joined = child.up;
  }
  for (int64_t s = size; s-- > 0;) nodes[s].joined = nodes[nodes[s].joined].joined;

  // The tree of what is left, in postorder, gives the new order of the columns.
  Array<I> kept, number(size, I(-1));
  kept.reserve(size);
  for (int64_t s = 0; s < size; ++s) {
    if (nodes[s].joined == s) {
      number[s] = I(kept.size());
      kept.push_back(I(s));
    }
  }
  Array<I> up(kept.size());
  for (size_t k = 0; k < kept.size(); ++k) {
    const I above = nodes[kept[k]].up;
    up[k] = above < 0 ? I(-1) : number[nodes[above].joined];
  }
  const Array<I> turns = postorder(up);
  Array<I> start(kept.size() + 1), next(kept.size());
  int64_t placed = 0;
  for (size_t t = 0; t < turns.size(); ++t) {
    start[t] = next[turns[t]] = I(placed);
    placed += nodes[kept[turns[t]]].width;
  }
  start.back() = I(n);
  Array<I> order(n);
  for (int64_t j = 0; j < n; ++j) order[next[number[nodes[of_column[j]].joined]]++] = I(j);
  reorder(order, perm, iperm, parent);
  return start;
}

// Lets mates come first among the columns of a supernode that will be cut: then no cut behind an
// even number of them parts any.
template <class I>
void bring_mates_first(const Array<I>& begin, const Array<I>& mate, Array<I>& perm,
                       Array<I>& iperm) {
  for (size_t s = 0; s + 1 < begin.size(); ++s) {
    if (begin[s + 1] - begin[s] <= kWidestSupernode) continue;
    std::stable_partition(perm.begin() + begin[s], perm.begin() + begin[s + 1],
                          [&](I row) { return mate[row] != row; });
    for (I j = begin[s]; j < begin[s + 1]; ++j) iperm[perm[j]] = j;
  }
}

// Adds a supernode with these columns and rows further below, and cuts a wide one; not between
// mates, which need each other's diagonal block.
template <class I>
void add_supernodes(Range columns, const Array<I>& rows, const Array<I>& mate, Structure<I>& f) {
  const int64_t width = columns.length;
  const int64_t pieces = (width + kWidestSupernode - 1) / kWidestSupernode;
  for (int64_t piece = 0, cut = 0; piece < pieces; ++piece) {
    Range own{cut, balanced_range(width, piece, pieces).end() - cut};
    if (!mate.empty() && piece + 1 < pieces) {
      const int64_t next = columns.start + own.end();
      own.length += mate[f.perm[next]] == f.perm[next - 1];
    }
    cut = own.end();
    f.add_supernode(own.length, width - cut, rows);
  }
}

// Finds the rows of each supernode. Some may stand behind the last one.
template <class I>
void find_rows(const Graph<I>& graph, const Array<I>& begin, const Array<I>& mate,
               Structure<I>& f) {
  const int64_t n = f.n, size = int64_t(begin.size()) - 1;
  Array<I> of_column(n), child(size, I(-1)), sibling(size), seen(n, I(-1)), rows;
  Array<int64_t> list(size), length(size);  // each supernode's rows in lindx, before it is cut
  for (Array<int64_t>* const column : {&f.xlnz, &f.xunz}) column->reserve(begin.back() + 1);
  for (int64_t s = 0; s < size; ++s) {
    for (int64_t j = begin[s]; j < begin[s + 1]; ++j) of_column[j] = I(s);
  }
  for (int64_t s = 0; s < size; ++s) {
    const I end = begin[s + 1];
    rows.clear();
    const auto take = [&](I row) {
      if (row < end || seen[row] == s) return;
      seen[row] = I(s);
      rows.push_back(row);
    };
    for (int64_t j = begin[s]; j < end; ++j) {
      const int64_t row = f.perm[j];
      for (int64_t e = graph.start[row]; e < graph.start[row + 1]; ++e) {
        take(f.iperm[graph.neighbour[e]]);
      }
    }
    for (I c = child[s]; c >= 0; c = sibling[c]) {
      for (int64_t k = 0; k < length[c]; ++k) take(f.lindx[list[c] + k] - 1);
    }
    std::sort(rows.begin(), rows.end());
    if (!rows.empty() && rows[0] < begin.back()) {
      const I up = of_column[rows[0]];
      sibling[s] = child[up];
      child[up] = I(s);
    }

    add_supernodes({begin[s], end - begin[s]}, rows, mate, f);
    length[s] = int64_t(rows.size());
    list[s] = int64_t(f.lindx.size()) - length[s];
  }
}

// Lists for each supernode the earlier ones with rows among its columns.
template <class I>
void find_updates(Structure<I>& f) {
  Array<I> of_column(f.n);
  for (int64_t s = 0; s < f.nsuper; ++s) {
    for (int64_t j = f.xsuper[s]; j < f.xsuper[s + 1]; ++j) of_column[j - 1] = I(s);
  }
  const auto each = [&](auto&& update) {
    for (int64_t t = 0; t < f.nsuper; ++t) {
      const int64_t end = f.xlindx[t + 1] - 1;
      int64_t k = f.xlindx[t] - 1 + f.xsuper[t + 1] - f.xsuper[t];
      while (k < end) {
        const int64_t s = of_column[f.lindx[k] - 1];
        update(t, s, end - k);
        while (k < end && f.lindx[k] < f.xsuper[s + 1]) ++k;
      }
    }
  };
  f.nupd.assign(f.nsuper, I(0));
  each([&](int64_t, int64_t s, int64_t) { ++f.nupd[s]; });
  f.xupd.assign(f.nsuper + 1, 0);
  std::partial_sum(f.nupd.begin(), f.nupd.end(), f.xupd.begin() + 1,
                   [](int64_t sum, int64_t count) { return sum + count; });
  f.updsn.resize(f.xupd.back());
  f.updlen.resize(f.xupd.back());
  Array<int64_t> next(f.xupd.begin(), f.xupd.end() - 1);
  each([&](int64_t t, int64_t s, int64_t length) {
    f.updsn[next[s]] = I(t + 1);
    f.updlen[next[s]++] = I(length);
  });
}

// Whole subtrees with a small share of the work, the largest first; then single supernodes, or a
// few that wait for each other. Those from `schur` on are Schur complements, one behind the other,
// which belong to no subtree.
template <class I>
void find_runs(Structure<I>& f, int64_t schur = std::numeric_limits<int64_t>::max()) {
  constexpr double kShare = 1.0 / 400;
  constexpr double kWorthSharing = 1e5;  // some 10 us, in which threads don't wait for each other
  const int64_t size = std::min(f.nsuper, schur);
  const auto own_work = [&](int64_t s) {
    const double height = double(f.xlindx[s + 1] - f.xlindx[s]);
    return double(f.xsuper[s + 1] - f.xsuper[s]) * height * height;
  };
  Array<double> work(f.nsuper, 0), longest(f.nsuper, 0);  // that of a subtree, and of a way up it
  Array<int64_t> first(f.nsuper), parent(f.nsuper, -1);
  Array<I> of_column(f.n);
  for (int64_t s = 0; s < f.nsuper; ++s) {
    first[s] = s;
    for (int64_t j = f.xsuper[s]; j < f.xsuper[s + 1]; ++j) of_column[j - 1] = I(s);
  }
  for (int64_t s = 0; s < size; ++s) {
    const int64_t width = f.xsuper[s + 1] - f.xsuper[s], height = f.xlindx[s + 1] - f.xlindx[s];
    work[s] += own_work(s);
    longest[s] += std::min(own_work(s), kWorthSharing);  // threads share what takes longer
    if (height == width) continue;
    const int64_t up = of_column[f.lindx[f.xlindx[s] - 1 + width] - 1];
    if (up >= size) continue;
    parent[s] = up;
    work[up] += work[s];
    longest[up] = std::max(longest[up], longest[s]);
    first[up] = std::min(first[up], first[s]);
  }
  double total = 0;
  for (int64_t s = 0; s < size; ++s) total += parent[s] < 0 ? work[s] : 0;
  // Two chains take two threads as long as one, which has all in its cache.
  constexpr double kWorthwhile = 3;
  const double ways = size == 0 ? 0 : total / *std::max_element(longest.begin(), longest.end());
  f.most_threads = ways < kWorthwhile ? 1 : int(std::min(ways, 1e6));

  const double most = std::max(kShare * total, kWorthSharing);
  const auto small = [&](int64_t s) { return s >= 0 && work[s] <= most; };
  for (int64_t s = 0; s < size; ++s) {
    if (small(s) && !small(parent[s])) f.runs.push_back({first[s], s + 1 - first[s]});
  }
  std::sort(f.runs.begin(), f.runs.end(), [&](const Range& a, const Range& b) {
    const double of_a = work[a.end() - 1], of_b = work[b.end() - 1];
    return of_a != of_b ? of_a > of_b : a.start < b.start;
  });
  double in_run = 0;  // the last one, if it is none of the subtrees
  for (int64_t s = 0; s < f.nsuper; ++s) {
    if (s < size && small(s)) continue;
    const bool waits = in_run > 0 && f.runs.back().end() == s && parent[s - 1] == s;
    if (waits && in_run + own_work(s) <= kWorthSharing) {
      ++f.runs.back().length;
    } else {
      f.runs.push_back({s, 1});
      in_run = 0;
    }
    in_run += own_work(s);
  }
}

// The columns of a factor in supernodes.
template <class I>
struct Partition {
  Array<I> perm, iperm;  // in which they follow each other
  Array<I> begin;        // where each one does, and the end
  Array<I> parent;       // the supernode of its first row further below, -1 for none
  Array<I> below;        // how many rows it has there
};

// Refines the order of perm, in which the last `trailing` rows stay the last ones; these must form
// a path in the graph. Mates are rows that must come into the same supernode: they follow each
// other and have the same neighbours. Each row stands for about `block_size` ones of the matrix.
template <class I>
Partition<I> find_partition(const Graph<I>& graph, Array<I> perm, int64_t trailing,
                            const Array<I>& mate, double block_size = 1) {
  Partition<I> p;
  p.iperm = inverse(perm);
  Array<I> parent = elimination_tree(graph, perm, p.iperm);
  reorder(postorder(parent), perm, p.iperm, parent);
  const Array<I> count = column_counts(graph, perm, p.iperm, parent), before = p.iperm;
  p.begin = find_supernodes(perm, p.iperm, parent, count, trailing, block_size);
  const int64_t size = int64_t(p.begin.size()) - 1;
  Array<I> of_column(perm.size());
  for (int64_t s = 0; s < size; ++s) {
    std::fill(of_column.begin() + p.begin[s], of_column.begin() + p.begin[s + 1], I(s));
  }
  p.parent.resize(size);
  p.below.resize(size);
  for (int64_t s = 0; s < size; ++s) {
    const int64_t last = p.begin[s + 1] - 1;
    p.parent[s] = parent[last] < 0 ? I(-1) : of_column[parent[last]];
    p.below[s] = count[before[perm[last]]] - 1;
  }
  if (!mate.empty()) bring_mates_first(p.begin, mate, perm, p.iperm);
  p.perm = std::move(perm);
  return p;
}

// The whole structure for rows that are eliminated in the order of perm, with the same arguments.
template <class I>
Structure<I> find_structure(const Graph<I>& graph, Array<I> perm, int64_t trailing = 0,
                            const Array<I>& mate = {}, double block_size = 1) {
  Partition<I> partition = find_partition(graph, std::move(perm), trailing, mate, block_size);
  Structure<I> f;
  f.n = graph.size();
  f.perm = std::move(partition.perm);
  f.iperm = std::move(partition.iperm);
  find_rows(graph, partition.begin, mate, f);
  find_updates(f);
  find_runs(f);
  return f;
}

}  // namespace dod::roz
