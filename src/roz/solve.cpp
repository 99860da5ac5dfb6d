// Solves with a whole factor on all threads.
//
// Forward, threads take whole subtrees of supernodes. What a subtree owes to later rows is kept
// apart until all are done. All threads then share the large supernodes that are left, one after
// the other. Backward, these come first. How the work is cut depends on the factor alone, and so
// do the solution's bits.
#include "src/roz/solve.hpp"

#include <algorithm>

#include "core/roz/array.hpp"
#include "core/service/buffer.hpp"
#include "src/service/team.hpp"

namespace dod::roz {
namespace {

// Right-hand sides that are solved at a time: enough for fast products, and a bound for the memory.
constexpr int64_t kTogether = 64;
// A subtree has at most this part of the factor, so that every thread finds enough of them.
constexpr int64_t kSubtrees = 256;
// Values below a diagonal block from which on all threads share a supernode: reading them takes
// several times as long as two meetings.
constexpr int64_t kShared = 1 << 15;
// What a thread takes of such a supernode at least: rows forward, columns backward.
constexpr int64_t kRows = 128, kColumns = 16;

struct Subtree {
  Range supernodes;
  int64_t debt;  // where what it owes begins, counted in rows of all debts

  int64_t root() const { return supernodes.end() - 1; }
};

// The supernodes as threads take them.
struct Division {
  Array<Subtree> subtrees;
  Array<int64_t> top;  // those that are left, from the first
  int64_t debts = 0, highest = 0;

  template <class T, class I>
  explicit Division(const Supernodes<T, I>& f) {
    struct Tree {
      int64_t first, size, values;
    };
    Array<Tree> trees(f.nsuper);
    int64_t total = 0;
    for (int64_t s = 0; s < f.nsuper; ++s) {
      const Matrix<T> l = f.panel(s).l;
      trees[s] = {s, 1, l.rows * l.columns};
      total += trees[s].values;
      highest = std::max(highest, l.rows);
    }
    for (int64_t s = 0; s < f.nsuper; ++s) {
      const int64_t width = f.columns(s).length;
      if (f.row_count(s) == width) continue;
      // The parent owns the first row below.
      const I row = f.rows(s)[width];
      const I* const next = std::upper_bound(f.xsuper + s + 1, f.xsuper + f.nsuper, row);
      Tree& parent = trees[next - f.xsuper - 1];
      parent.first = std::min(parent.first, trees[s].first);
      parent.size += trees[s].size;
      parent.values += trees[s].values;
    }
    for (int64_t s = f.nsuper; s-- > 0;) {
      const Tree& tree = trees[s];
      const bool together = s + 1 - tree.first == tree.size;  // unless the order is another one
      if (!together || tree.values > total / kSubtrees) {
        top.push_back(s);
        continue;
      }
      subtrees.push_back({{tree.first, tree.size}, debts});
      debts += f.panel(s).below().rows;
      s = tree.first;
    }
    std::reverse(top.begin(), top.end());
    std::reverse(subtrees.begin(), subtrees.end());
  }
};

Range common(Range a, Range b) {
  const int64_t start = std::max(a.start, b.start), end = std::min(a.end(), b.end());
  return {start, std::max<int64_t>(end - start, 0)};
}

bool contains(Range range, int64_t i) { return i >= range.start && i < range.end(); }

// The solve of some right-hand sides by a team. Each thread has an object of its own.
template <class T, class I>
class Sweep {
 public:
  // place has room for an integer for each row of the matrix, values for the highest panel's rows,
  // and debts for those of the division; the latter are shared.
  Sweep(const SolveTask<T, I>& task, const Division& division, const Matrix<T>& x, Member me,
        I* place, T* values, T* debts)
      : task_(task),
        f_(task.factor),
        system_(task.kind, task.operation),
        division_(division),
        x_(x),
        me_(me),
        place_(place),
        values_(values),
        debts_(debts) {}

  void run() const {
    const bool conjugated = kParts<T> == 2 && System::conjugated(task_.kind, task_.operation);
    if (conjugated) conjugate();
    me_.meet();
    if (task_.forward.length > 0) {
      for (int64_t i; (i = me_.next_part()) < count();) forward(division_.subtrees[i]);
      me_.meet();
      collect_debts();
      me_.meet();
      forward_top();
      me_.meet();
    }
    if (task_.kind.has_d()) {
      solve_between();
      me_.meet();
    }
    if (task_.backward.length > 0) {
      backward_top();
      me_.meet();
      for (int64_t i; (i = me_.next_part()) < count();) backward(division_.subtrees[i]);
      me_.meet();
    }
    if (conjugated) conjugate();
  }

 private:
  int64_t count() const { return int64_t(division_.subtrees.size()); }

  Matrix<T> own_rows(const Panel<T, I>& panel) const {
    return x_.rows_of({panel.first, panel.l.columns});
  }
  Matrix<T> scratch(int64_t rows) const { return {values_, rows, x_.columns, rows}; }
  Matrix<T> debt(const Subtree& tree) const {
    const int64_t rows = f_.panel(tree.root()).below().rows;
    return {debts_ + tree.debt * x_.columns, rows, x_.columns, rows};
  }

  // Calls run(row below the diagonal block, row of the matrix, length).
  template <class Run>
  void each_run_below(int64_t s, const Run& run) const {
    const int64_t width = f_.panel(s).l.columns;
    f_.each_run(s, f_.columns(s).length,
                [&](int64_t from, int64_t to, int64_t length) { run(from - width, to, length); });
  }

  void conjugate() const {
    const Conjugation<T> conjugated(true);
    const Range share = me_.share(x_.rows);
    for (int64_t j = 0; j < x_.columns; ++j) {
      for (int64_t i = share.start; i < share.end(); ++i) x_(i, j) = conjugated(x_(i, j));
    }
  }

  // ---- Forward

  void forward(const Subtree& tree) const {
    const int64_t root = tree.root();
    const int64_t end = f_.first_row(f_.columns(root).end());
    const Matrix<T> owed = debt(tree);
    std::fill_n(owed.data, owed.rows * owed.columns, T(0));
    // All rows beyond the subtree are among those of its root.
    each_run_below(root, [&](int64_t from, int64_t to, int64_t length) {
      for (int64_t i = 0; i < length; ++i) place_[to + i] = I(from + i);
    });
    const Range run = common(tree.supernodes, task_.forward);
    for (int64_t s = run.start; s < run.end(); ++s) {
      const Panel<T, I> panel = f_.panel(s);
      const Matrix<T> own = own_rows(panel), product = scratch(panel.below().rows);
      solve_diagonal_forward(system_, panel, own);
      multiply(T(1), forward_rows(system_, panel), own, T(0), product);
      each_run_below(s, [&](int64_t from, int64_t to, int64_t length) {
        const int64_t inside = std::clamp<int64_t>(end - to, 0, length);
        for (int64_t j = 0; j < x_.columns; ++j) {
          for (int64_t i = 0; i < inside; ++i) x_(to + i, j) -= product(from + i, j);
          for (int64_t i = inside; i < length; ++i) owed(place_[to + i], j) += product(from + i, j);
        }
      });
    }
  }

  void collect_debts() const {
    const Range columns = me_.share(x_.columns);
    if (columns.length == 0) return;
    for (const Subtree& tree : division_.subtrees) {
      if (common(tree.supernodes, task_.forward).length == 0) continue;
      const Matrix<T> owed = debt(tree);
      each_run_below(tree.root(), [&](int64_t from, int64_t to, int64_t length) {
        for (int64_t j = columns.start; j < columns.end(); ++j) {
          for (int64_t i = 0; i < length; ++i) x_(to + i, j) -= owed(from + i, j);
        }
      });
    }
  }

  // Small supernodes are the leader's; the others come when there is something to share.
  void forward_top() const {
    for (const int64_t s : division_.top) {
      if (!contains(task_.forward, s)) continue;
      const Panel<T, I> panel = f_.panel(s);
      const bool shared = is_shared(panel);
      const Matrix<T> own = own_rows(panel);
      if (me_.index == 0) solve_diagonal_forward(system_, panel, own);
      if (shared) me_.meet();
      if (shared || me_.index == 0) {
        const Matrix<T> rows = forward_rows(system_, panel);
        const Range some = shared ? me_.share(rows.rows, kRows) : Range{0, rows.rows};
        subtract_product(s, rows, own, some);
      }
      if (shared) me_.meet();
    }
  }

  // Always in the same pieces, whoever takes them.
  void subtract_product(int64_t s, const Matrix<T>& rows, const Matrix<T>& own, Range some) const {
    const Matrix<T> product = scratch(some.length);
    for (int64_t start = 0; start < some.length; start += kRows) {
      const int64_t length = std::min(kRows, some.length - start);
      multiply(T(1), rows.rows_of({some.start + start, length}), own, T(0),
               product.rows_of({start, length}));
    }
    each_run_below(s, [&](int64_t from, int64_t to, int64_t length) {
      const Range mine = common({from, length}, some);
      for (int64_t j = 0; j < x_.columns; ++j) {
        for (int64_t i = mine.start; i < mine.end(); ++i) {
          x_(to + i - from, j) -= product(i - some.start, j);
        }
      }
    });
  }

  // ---- Between the triangles: D, and interchanges where a step beside it doesn't run

  void solve_between() const {
    const Range share = me_.share(f_.nsuper);
    for (int64_t s = share.start; s < share.end(); ++s) {
      const bool divides = contains(task_.diagonal, s), goes_on = contains(task_.backward, s);
      const bool interchanged = contains(task_.forward, s);
      if (interchanged == goes_on && !divides) continue;
      const Panel<T, I> panel = f_.panel(s);
      const Matrix<T> own = own_rows(panel);
      if (!interchanged) interchange(panel.ipiv, own);
      if (divides) solve_with_d(task_.kind, panel, own);
      if (!goes_on) undo_interchange(panel.ipiv, own);
    }
  }

  // ---- Backward

  Matrix<T> rows_below(int64_t s) const {
    const Matrix<T> rest = scratch(f_.panel(s).below().rows);
    each_run_below(s, [&](int64_t to, int64_t from, int64_t length) {
      for (int64_t j = 0; j < x_.columns; ++j) std::copy_n(x_.at(from, j), length, rest.at(to, j));
    });
    return rest;
  }

  void backward_top() const {
    for (auto place = division_.top.rbegin(); place != division_.top.rend(); ++place) {
      const int64_t s = *place;
      if (!contains(task_.backward, s)) continue;
      const Panel<T, I> panel = f_.panel(s);
      const bool shared = is_shared(panel);
      const Matrix<T> own = own_rows(panel);
      if (shared) me_.meet();
      if (shared || me_.index == 0) {
        const Operand<T> rows = backward_rows(system_, panel);
        const Range some = shared ? me_.share(own.rows, kColumns) : Range{0, own.rows};
        const Matrix<T> rest = some.length > 0 ? rows_below(s) : Matrix<T>{};
        for (int64_t start = some.start; start < some.end() && rest.rows > 0; start += kColumns) {
          const Range piece{start, std::min(kColumns, some.end() - start)};
          multiply(T(-1), rows.rows_of(piece), rest, T(1), own.rows_of(piece));
        }
      }
      if (shared) me_.meet();
      if (me_.index == 0) solve_diagonal_backward(system_, panel, own);
    }
  }

  void backward(const Subtree& tree) const {
    const Range run = common(tree.supernodes, task_.backward);
    for (int64_t s = run.end(); s-- > run.start;) {
      const Panel<T, I> panel = f_.panel(s);
      const Matrix<T> own = own_rows(panel), rest = rows_below(s);
      if (rest.rows > 0) multiply(T(-1), backward_rows(system_, panel), rest, T(1), own);
      solve_diagonal_backward(system_, panel, own);
    }
  }

  bool is_shared(const Panel<T, I>& panel) const {
    return me_.size > 1 && panel.below().rows * panel.l.columns >= kShared;
  }

  const SolveTask<T, I>& task_;
  const Supernodes<T, I>& f_;
  const System system_;
  const Division& division_;
  const Matrix<T> x_;
  const Member me_;
  I* const place_;
  T *const values_, *const debts_;
};

}  // namespace

template <class T, class I>
int64_t solve(const SolveTask<T, I>& task) try {
  const Matrix<T>& x = task.x;
  if (x.empty()) return 0;
  const Division division(task.factor);
  const int64_t together = std::min(x.columns, kTogether), values = division.highest * together;
  const int threads = std::max(task.threads, 1);
  Array<I> places(threads * x.rows);
  Array<T> work(threads * values + 1), debts(division.debts * together + 1);

  run_team(threads, [&](Member me) {
    for (int64_t start = 0; start < x.columns; start += together) {
      const Matrix<T> some = x.columns_of({start, std::min(together, x.columns - start)});
      Sweep<T, I>(task, division, some, me, places.data() + me.index * x.rows,
                  work.data() + me.index * values, debts.data())
          .run();
    }
  });
  return 0;
} catch (const std::bad_alloc&) {
  return -2;
}

#define INSTANTIATE(p, T)                                    \
  template int64_t solve(const SolveTask<T, int32_t>& task); \
  template int64_t solve(const SolveTask<T, int64_t>& task);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::roz
