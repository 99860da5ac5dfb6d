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

// The supernodes as threads take them.
struct Division {
  // A subtree has at most this part of the factor, so that every thread finds enough of them.
  static constexpr int64_t kSubtrees = 256;

  Array<Subtree> subtrees;
  int64_t debts = 0, highest = 0, values = 0;  // the latter two of the panels

  // Those that are left, the farthest from the root first: so there is most to do side by side.
  Array<int64_t> top;
  Array<Link> links;  // to them: from the subtrees' roots, then between them, both in their order
  // Where the links of each supernode of the top begin, and for all supernodes the numbers of those
  // that lead to them.
  Array<int64_t> first_link, first_source, source;

  template <class T, class I>
  explicit Division(const Supernodes<T, I>& f) {
    struct Tree {
      int64_t first, size, values, height, parent;
    };
    Array<Tree> trees(f.nsuper);
    // Nearly all of the time goes into finding the parents.
    split(f.nsuper, threads_for({.bytes = 256.0 * double(f.nsuper)}), [&](Slice some) {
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
    Array<int64_t> depth(f.nsuper);
    for (int64_t s = f.nsuper; s-- > 0;) {
      const Tree& tree = trees[s];
      const bool together = s + 1 - tree.first == tree.size;  // unless the order is another one
      if (!together || tree.values > values / kSubtrees) {
        depth[s] = tree.parent < 0 ? 0 : depth[tree.parent] + 1;
        top.push_back(s);
        continue;
      }
      subtrees.push_back({{tree.first, tree.size}, debts});
      debts += f.panel(s).below().rows;
      s = tree.first;
    }
    std::reverse(subtrees.begin(), subtrees.end());
    std::sort(top.begin(), top.end(), [&](int64_t a, int64_t b) {
      return depth[a] != depth[b] ? depth[a] > depth[b] : a < b;
    });
    link(f);
  }

 private:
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

  template <class T, class I>
  void link(const Supernodes<T, I>& f) {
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
  }
};

}  // namespace dod::roz
