// How threads share the supernodes of a factor in its solves. This follows from the factor's
// structure alone, so whoever solves with one structure often can keep its division.
#pragma once

#include <algorithm>

#include "core/roz/array.hpp"
#include "core/roz/factor.hpp"
#include "core/roz/lists.hpp"
#include "src/service/team.hpp"

namespace dod::roz {

struct Subtree {
  Range supernodes;
  int64_t debt;  // where what it owes begins, counted in rows of all debts

  int64_t root() const { return supernodes.end() - 1; }
};

// The rows below a supernode's diagonal block that belong to a later one.
struct Link {
  int64_t from, to;
  Range places;  // in the list of rows of `from`
  int64_t debt;  // of a subtree's root: where what it owes begins; else -1
};

// The supernodes as threads take them. They can share those of a factor whose lists of rows nest:
// what a supernode has beyond its parent, which owns the first of its rows, the parent has, too. In
// other factors, such as incomplete ones, all supernodes form one subtree, whose thread takes them
// in their order; and also where most of them have one column or follow each other in a long chain,
// for which sharing doesn't pay.
struct Division {
  // A subtree has at most this part of the factor, so that every thread finds enough of them; but
  // in a small factor so many values, since to bring subtrees together takes time, too.
  static constexpr int64_t kSubtrees = 256, kLeastValues = 1 << 14;
  // To hand on from one thread to another takes as long as so many values.
  static constexpr int64_t kLeastStep = 1000;

  Array<Subtree> subtrees;
  int64_t debts = 0, highest = 0, values = 0;  // the latter two of the panels

  // Those that are left, the farthest from the root first: so there is most to do side by side.
  Array<int64_t> top;
  Array<Link> links;  // to them: from the subtrees' roots, then between them, both in their order
  // Where the links of each supernode of the top begin, and for all supernodes the numbers of those
  // that lead to them.
  Array<int64_t> first_link, first_source, source;

  template <class T, class I>
  Division(const Supernodes<T, I>& f, int threads) {
    int64_t lists = 0;
    for (int64_t s = 0; s < f.nsuper; ++s) lists += f.row_count(s);
    const bool narrow = f.nsuper > 0 && f.xlnz[f.n] - 1 < 2 * lists;
    if (!narrow && find_subtrees(f, threads) && link(f)) return;
    subtrees = {{{0, f.nsuper}, 0}};
    top.clear();
    highest = f.order();
    debts = 0;
    link(f);
  }
  // Whether a single thread takes them all.
  bool in_order() const { return top.empty() && subtrees.size() == 1; }

 private:
  // False if the root of a subtree doesn't cover it, or threads would mostly wait for each other.
  template <class T, class I>
  bool find_subtrees(const Supernodes<T, I>& f, int threads) {
    struct Tree {
      int64_t first, size, values, height, parent;
    };
    Array<Tree> trees(f.nsuper);
    // Nearly all of the time goes into finding the parents.
    threads = std::min(threads, threads_for({.bytes = 256.0 * double(f.nsuper)}));
    split(f.nsuper, threads, [&](Slice some) {
      for (int64_t s = some.start; s < some.start + some.length; ++s) {
        const Matrix<T> l = f.panel(s).l;
        const int64_t width = f.columns(s).length;
        trees[s] = {s, 1, l.rows * l.columns, l.rows,
                    f.row_count(s) == width ? -1 : owner(f, s, f.rows(s)[width])};
      }
    });
    for (const Tree& tree : trees) {
      values += tree.values;
      highest = std::max(highest, tree.height);
    }
    for (const Tree& tree : trees) {
      if (tree.parent < 0) continue;
      Tree& parent = trees[tree.parent];
      parent.first = std::min(parent.first, tree.first);
      parent.size += tree.size;
      parent.values += tree.values;
    }
    const int64_t most = std::max(values / kSubtrees, kLeastValues);
    Array<int64_t> depth(f.nsuper);
    Array<char> marks(f.n, 0);
    for (int64_t s = f.nsuper; s-- > 0;) {
      const Tree& tree = trees[s];
      const bool together = s + 1 - tree.first == tree.size;  // unless the order is another one
      if (!together || tree.values > most) {
        depth[s] = tree.parent < 0 ? 0 : depth[tree.parent] + 1;
        top.push_back(s);
        continue;
      }
      if (!covers(f, {tree.first, tree.size}, marks)) return false;
      subtrees.push_back({{tree.first, tree.size}, debts});
      debts += f.panel(s).below().rows;
      s = tree.first;
    }
    std::reverse(subtrees.begin(), subtrees.end());
    std::sort(top.begin(), top.end(), [&](int64_t a, int64_t b) {
      return depth[a] != depth[b] ? depth[a] > depth[b] : a < b;
    });
    return top.empty() || values >= kLeastStep * depth[top[0]];
  }

  // The first of some ascending numbers that is not below this one. Mostly it is near.
  template <class I>
  static const I* first_from(const I* start, const I* end, I number) {
    int64_t reach = 1;
    while (reach < end - start && start[reach] < number) reach *= 2;
    return std::lower_bound(start + reach / 2, std::min(start + reach, end), number);
  }

  // The later supernode whose column this is, from 1.
  template <class T, class I>
  static int64_t owner(const Supernodes<T, I>& f, int64_t s, I column) {
    return first_from(f.xsuper + s + 1, f.xsuper + f.nsuper, I(column + 1)) - f.xsuper - 1;
  }

  // Whether the root of a subtree has all rows that its supernodes have beyond it. `marks` has a
  // zero for each row.
  template <class T, class I>
  static bool covers(const Supernodes<T, I>& f, Range subtree, Array<char>& marks) {
    const int64_t root = subtree.end() - 1;
    const auto each_row_beyond = [&](int64_t s, auto&& work) {
      for (const I* row = f.rows(s) + f.row_count(s); *--row >= f.xsuper[root + 1];) work(*row - 1);
    };
    bool all = true;
    each_row_beyond(root, [&](int64_t row) { marks[row] = 1; });
    for (int64_t s = subtree.start; s < root; ++s) {
      each_row_beyond(s, [&](int64_t row) { all &= marks[row] != 0; });
    }
    each_row_beyond(root, [&](int64_t row) { marks[row] = 0; });
    return all;
  }

  // False if a link doesn't lead to the top, or not to a later one there.
  template <class T, class I>
  bool link(const Supernodes<T, I>& f) {
    links.clear();
    first_link.clear();
    const auto add_links = [&](int64_t s, int64_t debt) {
      const I *const rows = f.rows(s), *const end = rows + f.row_count(s);
      int64_t to = s;
      for (const I* row = rows + f.columns(s).length; row < end;) {
        to = owner(f, to, *row);
        const I* const next = first_from(row, end, f.xsuper[to + 1]);
        links.push_back({s, to, {row - rows, next - row}, debt});
        row = next;
      }
    };
    for (const Subtree& tree : subtrees) add_links(tree.root(), tree.debt);
    for (const int64_t s : top) {
      first_link.push_back(int64_t(links.size()));
      add_links(s, -1);
    }
    first_link.push_back(int64_t(links.size()));
    const auto each = [&](auto&& item) {
      for (size_t k = 0; k < links.size(); ++k) item(links[k].to, int64_t(k));
    };
    first_source.resize(f.nsuper + 1);
    source.resize(links.size());
    find_lists(f.nsuper, int64_t(0), first_source.data(), each);
    fill_lists(f.nsuper, first_source.data(), each,
               [&](int64_t place, int64_t k) { source[place] = k; });

    Array<int64_t> turn(f.nsuper, -1);
    for (size_t i = 0; i < top.size(); ++i) turn[top[i]] = int64_t(i);
    return std::all_of(links.begin(), links.end(),
                       [&](const Link& link) { return turn[link.to] > turn[link.from]; });
  }
};

}  // namespace dod::roz
