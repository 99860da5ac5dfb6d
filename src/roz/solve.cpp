// Solves with a whole factor on all threads.
//
// Forward, threads take whole subtrees of supernodes. What a subtree owes to later rows is kept
// apart until all are done. Then they take the large supernodes that are left, one by one: each
// fetches what earlier ones owe it as soon as these are done. Backward, these come first, the last
// one before the others. How the work is cut depends on the factor alone, and so do the solution's
// bits.
#include "src/roz/solve.hpp"

#include <algorithm>
#include <atomic>
#include <optional>

#include "core/blas/openblas.hpp"
#include "core/roz/narrow_solve.hpp"
#include "core/service/buffer.hpp"
#include "src/roz/errors.hpp"
#include "src/service/team.hpp"

namespace dod::roz {
namespace {

// A factor stays in the caches of each thread if it has at most so many values with some of the
// right-hand sides. So threads don't share it but these, and never wait for each other.
constexpr int64_t kSmallFactor = 1 << 18, kApart = 16;
// So few take less time one by one, for which narrow supernodes have kernels.
constexpr int64_t kSingly = 4;

bool contains(Range range, int64_t i) { return i >= range.start && i < range.end(); }

// What the steps need of a panel.
PanelPart forward_part(const System& system) {
  return system.transposed ? PanelPart::kUpper : PanelPart::kLower;
}
PanelPart backward_part(const System& system) {
  return system.kind.lu() && !system.transposed ? PanelPart::kUpper : PanelPart::kLower;
}

// The panels of a factor in a file on their way through memory. Each thread has a share of that for
// subtrees. In the top, whose panels all threads need when they go forward, it holds one window
// after another.
template <class T, class I>
class PanelPool {
 public:
  PanelPool(const SolveTask<T, I>& task, const Division& division, int threads, PanelPart forward,
            PanelPart backward, int64_t given)
      : stored_(task.factor, *task.store), places_(task.factor.nsuper) {
    const Range all{0, task.factor.nsuper};
    const int64_t largest = std::max(stored_.largest_room(forward), stored_.largest_room(backward));
    const int64_t whole = std::max(stored_.room(all, forward), stored_.room(all, backward));
    const int64_t bytes = std::max(std::min(given, whole), threads * largest);
    share_ = bytes / threads / kAligned * kAligned;
    memory_ = allocate<char>(bytes);
    if (!memory_) throw std::bad_alloc();
    int64_t used = 0;
    for (size_t i = 0; i < division.top.size(); ++i) {
      const int64_t s = division.top[i], room = stored_.room({s, 1}, forward);
      if (used + room > bytes) {
        ends_.push_back(int64_t(i));
        used = 0;
      }
      places_[s] = used;
      used += room;
    }
    ends_.push_back(int64_t(division.top.size()));
  }

  const StoredFactor<T, I>& stored() const { return stored_; }
  bool failed() const { return failed_.load(std::memory_order_relaxed); }

  // Reads panels into a thread's share: one end of a run, as long as it fits.
  Range load(int thread, int64_t s, Range run, PanelPart part) {
    const Range some = s == run.start ? stored_.run_from(s, run.end(), part, share_)
                                      : stored_.run_to(s, run.start, part, share_);
    read(some, part, share_of(thread));
    return some;
  }
  Panel<T, I> loaded(int thread, int64_t s, Range some, PanelPart part) const {
    return stored_.panel(s, share_of(thread), some, part);
  }

  // Where the windows of the top end.
  const Array<int64_t>& ends() const { return ends_; }
  void load_top(int64_t s, PanelPart part) { read({s, 1}, part, memory_.get() + places_[s]); }
  Panel<T, I> top(int64_t s, PanelPart part) const {
    return stored_.panel(s, memory_.get() + places_[s], {s, 1}, part);
  }

 private:
  char* share_of(int thread) const { return memory_.get() + thread * share_; }
  // After a failure the solve goes on with what there is.
  void read(Range some, PanelPart part, char* to) {
    if (!failed() && !stored_.read(some, part, to)) failed_ = true;
  }

  const StoredFactor<T, I> stored_;
  Buffer<char> memory_;
  int64_t share_;
  Array<int64_t> ends_, places_;
  std::atomic<bool> failed_{false};
};

// The solve of some right-hand sides by a team. Each thread has an object of its own.
//
// The right-hand sides are the rows of x. So what a supernode has of them lies in one piece, and so
// does what it changes in rows that follow each other.
template <class T, class I>
class Sweep {
 public:
  // place has room for an integer for each row of the matrix, values for the highest panel's rows,
  // and debts for those of the division. The latter are shared, as is `steps`: how many steps each
  // supernode of the top has gone through; all have gone through `before`.
  Sweep(const SolveTask<T, I>& task, const System& system, const Division& division,
        PanelPool<T, I>* pool, const Matrix<T>& x, Member me, I* place, T* values, T* debts,
        int32_t* steps, int32_t before)
      : task_(task),
        f_(task.factor),
        system_(system),
        division_(division),
        pool_(pool),
        x_(x),
        me_(me),
        place_(place),
        values_(values),
        debts_(debts),
        steps_(steps),
        before_(before) {}

  // Solves for some of the caller's columns.
  void run(Range columns) const {
    const bool conjugated = kParts<T> == 2 && System::conjugated(task_.kind, task_.operation),
               turns = kParts<T> == 2 && task_.backward.length > 0 && system_.conjugates_backward();
    const Matrix<T> solution = task_.x.columns_of(columns);
    each_element(task_.b_rows ? task_.b.columns_of(columns) : Matrix<const T>(solution),
                 task_.b_rows, [](const T& outside, T& inside) { inside = outside; });
    if (conjugated) conjugate();
    me_.meet();
    if (task_.forward.length > 0) {
      each_subtree(forward_part(system_), [&](const Subtree& tree) { forward(tree); });
      me_.meet();
      forward_top();
      me_.meet();
    }
    if (task_.kind.has_d()) {
      solve_between();
      me_.meet();
    }
    if (turns) {
      conjugate();
      me_.meet();
    }
    if (task_.backward.length > 0) {
      backward_top();
      me_.meet();
      each_subtree(backward_part(system_), [&](const Subtree& tree) { backward(tree); });
      me_.meet();
    }
    if (conjugated != turns) conjugate();
    each_element(solution, task_.x_rows, [](T& outside, const T& inside) { outside = inside; });
  }

 private:
  template <class Work>
  void each_subtree(PanelPart part, const Work& work) const {
    const Array<Subtree>& all = division_.subtrees;
    for (size_t i; (i = me_.next_part()) < all.size();) {
      const size_t later = i + me_.size;
      if (pool_ && later < all.size()) pool_->stored().announce(all[later].supernodes, part);
      work(all[i]);
    }
  }

  // A panel with what a step needs of it. From a file it comes with others of a run that begins or
  // ends with it; `held` are those that the thread has.
  Panel<T, I> panel(int64_t s, PanelPart part, Range run, Range& held) const {
    if (!pool_) return f_.panel(s);
    if (!contains(held, s)) held = pool_->load(me_.index, s, run, part);
    return pool_->loaded(me_.index, s, held, part);
  }
  // The same in the top on the way forward.
  Panel<T, I> top_panel(int64_t s) const {
    return pool_ ? pool_->top(s, forward_part(system_)) : f_.panel(s);
  }

  Matrix<T> own_rows(const Panel<T, I>& panel) const {
    return x_.columns_of({panel.first, panel.l.columns});
  }
  Matrix<T> scratch(int64_t rows) const { return {values_, x_.rows, rows, x_.rows}; }
  Matrix<T> debt(int64_t start, int64_t rows) const {
    return {debts_ + start * x_.rows, x_.rows, rows, x_.rows};
  }

  // Calls run(row below the diagonal block, row of the matrix, length).
  template <class Run>
  void each_run_below(int64_t s, const Run& run) const {
    const int64_t width = f_.panel(s).l.columns;
    f_.each_run(s, f_.columns(s).length,
                [&](int64_t from, int64_t to, int64_t length) { run(from - width, to, length); });
  }

  // For a single column, a kernel and the copies that it needs take longer than the work itself.
  bool is_column(const Panel<T, I>& panel) const { return panel.l.columns == 1 && !has_blocks_; }
  // Calls work(row below the diagonal, row of the matrix).
  template <class Work>
  void each_row_below(int64_t s, const Work& work) const {
    const I* const rows = f_.rows(s) + 1;
    for (int64_t k = 0; k < f_.row_count(s) - 1; ++k) work(k, rows[k] - 1);
  }

  // Calls move(element outside, element of x) for a thread's share of the rows, some at a time: in
  // x several columns meet in a line of memory, which then stays in the first cache.
  template <class Outside, class Move>
  void each_element(const Matrix<Outside>& columns, const I* rows, const Move& move) const {
    constexpr int64_t kTogether = 256;
    const Range share = me_.share(x_.columns);
    const auto run = [&](const auto& row) {
      if (x_.rows == 1) {
        Outside* const column = columns.data;
        T* const x = x_.data;
#pragma clang loop unroll_count(4)
        for (int64_t i = share.start; i < share.end(); ++i) move(column[row(i)], x[i]);
        return;
      }
      for (int64_t start = share.start; start < share.end(); start += kTogether) {
        const int64_t end = std::min(start + kTogether, share.end());
        for (int64_t j = 0; j < x_.rows; ++j) {
          for (int64_t i = start; i < end; ++i) move(columns(row(i), j), x_(j, i));
        }
      }
    };
    rows ? run([=](int64_t i) { return rows[i]; }) : run([](int64_t i) { return i; });
  }
  void conjugate() const {
    const Conjugation<T> conjugated(true);
    const Range share = me_.share(x_.columns);
    for (T* x = x_.at(0, share.start); x < x_.at(0, share.end()); ++x) *x = conjugated(*x);
  }

  // to += factor * from, for so many rows of the matrix.
  void add(T factor, const T* from, int64_t rows, T* to) const {
    constexpr int64_t kWorthACall = 32;
    const int64_t count = rows * x_.rows;
    if (count >= kWorthACall) return Kernels<T>::axpy(count, factor, from, 1, to, 1);
    for (int64_t i = 0; i < count; ++i) to[i] += times(factor, from[i]);
  }

  // ---- Narrow supernodes with a single right-hand side

  // What a step needs of some supernodes, the next of which has this panel.
  NarrowRun<T, I> narrow_run(const Panel<T, I>& panel, const DiagonalStep<T, I>& step,
                             Matrix<const T> below, Range supernodes) const {
    NarrowRun<T, I> run{.factor = f_,
                        .supernodes = supernodes,
                        .upper = step.triangle == Triangle::kUpper,
                        .unit = step.diagonal == Diagonal::kUnit,
                        .pivots = step.pivots ? step.pivots - panel.first : nullptr,
                        .x = x_.data};
    if (pool_) run.diagonal = panel.diagonal(), run.below = below;
    return run;
  }

  // ---- Forward

  void forward(const Subtree& tree) const {
    const int64_t root = tree.root();
    const int64_t end = f_.first_row(f_.columns(root).end());
    const Matrix<T> owed = debt(tree.debt, f_.panel(root).below().rows);
    std::fill_n(owed.data, owed.rows * owed.columns, T(0));
    // All rows beyond the subtree are among those of its root.
    each_run_below(root, [&](int64_t from, int64_t to, int64_t length) {
      for (int64_t i = 0; i < length; ++i) place_[to + i] = I(from + i);
    });
    const Range run = common(tree.supernodes, task_.forward);
    Range held = kNoSupernodes;
    for (int64_t s = run.start; s < run.end(); ++s) {
      const Range rest{s, run.end() - s};
      const Panel<T, I> panel = this->panel(s, forward_part(system_), rest, held);
      if (is_single_) {
        NarrowRun<T, I> narrow =
            narrow_run(panel, forward_step(system_, panel), forward_rows(system_, panel),
                       pool_ ? Range{s, 1} : rest);
        narrow.products = values_, narrow.end = end, narrow.place = place_, narrow.owed = owed.data;
        const int64_t next = narrow_.forward(narrow);
        if (next > s) {
          s = next - 1;
          continue;
        }
      }
      const Matrix<T> own = own_rows(panel), product = scratch(forward_rows(system_, panel).rows);
      solve_diagonal_forward(system_, panel, own);
      if (is_column(panel)) {
        const T* const column = forward_rows(system_, panel).data;
        each_row_below(s, [&](int64_t k, int64_t row) {
          const bool inside = row < end;
          T* const to = inside ? x_.at(0, row) : owed.at(0, place_[row]);
          const T factor = inside ? -column[k] : column[k];
          for (int64_t j = 0; j < x_.rows; ++j) to[j] += times(factor, own(j, 0));
        });
        continue;
      }
      multiply(T(1), forward_rows(system_, panel), own, T(0), product, system_.side);
      each_run_below(s, [&](int64_t from, int64_t to, int64_t length) {
        const int64_t inside = std::clamp<int64_t>(end - to, 0, length);
        add(T(-1), product.at(0, from), inside, x_.at(0, to));
        if (inside == length) return;
        // The root has the run's rows side by side, too.
        add(T(1), product.at(0, from + inside), length - inside, owed.at(0, place_[to + inside]));
      });
    }
  }

  void forward_top() const {
    if (!pool_) return forward_top({0, int64_t(division_.top.size())});
    int64_t start = 0;
    for (const int64_t end : pool_->ends()) {
      const Range window{start, end - start};
      for (int64_t i; (i = me_.next_part()) < window.length;) {
        pool_->load_top(division_.top[start + i], forward_part(system_));
      }
      me_.meet();
      // The next window, as far as it is known to fit.
      const Range next = me_.share(std::min<int64_t>(window.length, division_.top.size() - end));
      for (int64_t i = end + next.start; i < end + next.end(); ++i) {
        pool_->stored().announce({division_.top[i], 1}, forward_part(system_));
      }
      forward_top(window);
      me_.meet();
      start = end;
    }
  }

  // Finishes a window of the top. All later supernodes fetch what it owes them, and at first what
  // the subtrees do.
  void forward_top(Range window) const {
    const int64_t first_link = window.start == 0 ? 0 : division_.first_link[window.start];
    const Range links{first_link, division_.first_link[window.end()] - first_link};
    for (size_t i; (i = window.start + me_.next_part()) < division_.top.size();) {
      const int64_t s = division_.top[i];
      const Matrix<T> own = own_rows(f_.panel(s));
      for (int64_t k = division_.first_source[s]; k < division_.first_source[s + 1]; ++k) {
        if (!contains(links, division_.source[k])) continue;
        const Link& link = division_.links[division_.source[k]];
        if (link.debt < 0 && !contains(task_.forward, link.from)) continue;
        const Range rows = rows_of(link);
        const Matrix<T> owed = owed_by(link, rows);
        each_run_of(link, rows, [&](int64_t place, int64_t to, int64_t length) {
          add(T(-1), owed.at(0, place), length, x_.at(0, to));
        });
      }
      if (int64_t(i) >= window.end()) continue;
      if (contains(task_.forward, s)) solve_diagonal_forward(system_, top_panel(s), own);
      finish(s, before_ + 1);
    }
  }

  // A subtree has found it before, a supernode of the top must be done.
  Matrix<T> owed_by(const Link& link, Range rows) const {
    if (link.debt >= 0) return debt(link.debt + rows.start, rows.length);
    await(link.from, before_ + 1);
    const Panel<T, I> from = top_panel(link.from);
    const Matrix<T> product = scratch(rows.length);
    multiply(T(1), forward_rows(system_, from).rows_of(rows), own_rows(from), T(0), product,
             system_.side);
    return product;
  }

  // ---- The top

  // The rows that a link stands for, from the first below the diagonal block.
  Range rows_of(const Link& link) const {
    const Panel<T, I> from = f_.panel(link.from);
    const int64_t width = from.l.columns, start = f_.panel_row(link.from, link.places.start);
    const bool last = link.places.end() == f_.row_count(link.from);
    const int64_t end = last ? from.l.rows : f_.panel_row(link.from, link.places.end());
    return {start - width, end - start};
  }
  // Calls run(row among these, row of the matrix, length).
  template <class Run>
  void each_run_of(const Link& link, Range rows, const Run& run) const {
    const int64_t first = rows.start + f_.panel(link.from).l.columns;
    f_.each_run(link.from, link.places, [&](int64_t place, int64_t row, int64_t length) {
      run(place - first, row, length);
    });
  }

  void await(int64_t s, int32_t step) const {
    const std::atomic_ref<int32_t> steps(steps_[s]);
    spin_until([&] { return steps.load(std::memory_order_acquire) >= step; });
  }
  void finish(int64_t s, int32_t step) const {
    std::atomic_ref<int32_t>(steps_[s]).store(step, std::memory_order_release);
  }

  // ---- Between the triangles: D, and interchanges where a step beside it doesn't run

  void solve_between() const {
    const Range share = me_.share(f_.nsuper);
    for (int64_t s = share.start; s < share.end(); ++s) {
      const bool divides = contains(task_.diagonal, s), goes_on = contains(task_.backward, s);
      const bool interchanged = contains(task_.forward, s);
      if (interchanged == goes_on && !divides) continue;
      Panel<T, I> panel = f_.panel(s);
      if (pool_) panel.l = pool_->stored().pivots(s);
      const Matrix<T> own = own_rows(panel);
      if (!interchanged) interchange(panel.ipiv, own, system_.side);
      if (divides && is_single_ && moves_nothing(panel.ipiv, own.columns)) {
        const Matrix<T> d = panel.diagonal();
        for (int64_t k = 0; k < own.columns; ++k) {
          own.data[k] = times(own.data[k], T(1) / d(k, k));
        }
      } else if (divides) {
        solve_with_d(task_.kind, panel, own, system_.side);
      }
      if (!goes_on) undo_interchange(panel.ipiv, own, system_.side);
    }
  }

  // ---- Backward

  Matrix<T> rows_below(int64_t s) const {
    const Matrix<T> rest = scratch(f_.panel(s).below().rows);
    each_run_below(s, [&](int64_t to, int64_t from, int64_t length) {
      std::copy_n(x_.at(0, from), length * x_.rows, rest.at(0, to));
    });
    return rest;
  }

  void backward_top() const {
    for (int64_t i; (i = int64_t(division_.top.size()) - 1 - me_.next_part()) >= 0;) {
      const int64_t s = division_.top[i];
      if (contains(task_.backward, s)) {
        if (pool_ && i >= me_.size) {
          pool_->stored().announce({division_.top[i - me_.size], 1}, backward_part(system_));
        }
        Range held = kNoSupernodes;
        const Panel<T, I> panel = this->panel(s, backward_part(system_), {s, 1}, held);
        const Matrix<T> own = own_rows(panel);
        const Operand<T> rows_below = backward_rows(system_, panel);
        for (int64_t k = division_.first_link[i + 1]; k-- > division_.first_link[i];) {
          const Link& link = division_.links[k];
          await(link.to, before_ + 2);
          const Range rows = rows_of(link);
          const Matrix<T> rest = scratch(rows.length);
          each_run_of(link, rows, [&](int64_t place, int64_t from, int64_t length) {
            std::copy_n(x_.at(0, from), length * x_.rows, rest.at(0, place));
          });
          multiply(T(-1), rows_below.columns_of(rows), rest, T(1), own, system_.side);
        }
        solve_diagonal_backward(system_, panel, own);
      }
      finish(s, before_ + 2);
    }
  }

  void backward(const Subtree& tree) const {
    const Range run = common(tree.supernodes, task_.backward);
    Range held = kNoSupernodes;
    for (int64_t s = run.end(); s-- > run.start;) {
      const Range rest{run.start, s + 1 - run.start};
      const Panel<T, I> panel = this->panel(s, backward_part(system_), rest, held);
      if (is_single_) {
        const int64_t left = narrow_.backward(narrow_run(panel, backward_step(system_, panel),
                                                         backward_rows(system_, panel).stored,
                                                         pool_ ? Range{s, 1} : rest));
        if (left <= s) {
          s = left;
          continue;
        }
      }
      const Matrix<T> own = own_rows(panel);
      if (is_column(panel)) {
        const T* const column = backward_rows(system_, panel).stored.data;
        each_row_below(s, [&](int64_t k, int64_t row) {
          for (int64_t j = 0; j < x_.rows; ++j) own(j, 0) -= times(column[k], x_(j, row));
        });
      } else if (const Matrix<T> rest = rows_below(s); rest.columns > 0) {
        multiply(T(-1), backward_rows(system_, panel), rest, T(1), own, system_.side);
      }
      solve_diagonal_backward(system_, panel, own);
    }
  }

  const SolveTask<T, I>& task_;
  const Supernodes<T, I>& f_;
  const System system_;
  const Division& division_;
  PanelPool<T, I>* const pool_;  // null for a factor in memory
  const Matrix<T> x_;
  const Member me_;
  I* const place_;
  T *const values_, *const debts_;
  int32_t* const steps_;
  const int32_t before_;
  const bool has_blocks_ = f_.bs > 1 || f_.xblk, is_single_ = x_.rows == 1 && !has_blocks_;
  const NarrowSolve<T, I>& narrow_ = narrow_solve<T, I>();
};

}  // namespace

// The right-hand sides that go through the factor together: enough for fast products. From a file
// the factor comes once for all of them, if their work has room in half of the memory for panels.
template <class T, class I>
int64_t most_together(const SolveTask<T, I>& task, const Division& division, int threads,
                      int64_t given) {
  const int64_t rows = task.x.rows + threads * division.highest + division.debts;
  return std::max<int64_t>(kTogether, given / 2 / (rows * int64_t(sizeof(T)) + 1));
}

template <class T, class I>
int64_t solve(const SolveTask<T, I>& task) try {
  const Matrix<T>& x = task.x;
  if (x.empty()) return 0;
  if (!dod_blas_provide_memory()) return kNoMemory;
  std::optional<Division> own;
  const Division& division =
      task.division ? *task.division : own.emplace(task.factor, task.threads);
  const bool is_small = x.columns > kApart && division.values + kApart * x.rows <= kSmallFactor,
             apart = !task.store && (is_small || division.in_order());
  std::optional<PanelMemory> memory;
  const int64_t given = task.store ? memory.emplace().bytes() : 0;
  const int wanted = std::max(task.threads, 1);
  const int64_t most = division.in_order() && x.columns <= kSingly ? 1
                       : apart                                     ? kApart
                               : most_together(task, division, wanted, given),
                groups = (x.columns + most - 1) / most,
                together = (x.columns + groups - 1) / groups;
  const int threads = apart ? int(std::min<int64_t>(wanted, groups)) : wanted;
  const int64_t teams = apart ? threads : 1, values = division.highest * together,
                owed = division.debts * together;
  // A small system, which is one subtree, needs nothing to bring them together.
  const int64_t places_each = owed > 0 ? x.rows : 0,
                steps_each = division.top.empty() ? 0 : task.factor.nsuper;
  Array<I> places(threads * places_each);
  Array<T> numbers(threads * values + teams * (owed + together * x.rows));
  T *const work = numbers.data(), *const debts = work + threads * values,
           *const rows = debts + teams * owed;
  Array<int32_t> steps(teams * steps_each, 0);
  const System system(task.kind, task.operation, Side::kRight);
  std::optional<PanelPool<T, I>> from_file;
  PanelPool<T, I>* const pool =
      task.store ? &from_file.emplace(task, division, threads, forward_part(system),
                                      backward_part(system), given / 2)
                 : nullptr;

  run_team(threads, [&](Member all) {
    Meeting alone;
    const Member me = apart ? Member(0, 1, alone) : all;
    const int64_t team = apart ? all.index : 0, step = apart ? all.size : 1;
    int32_t before = 0;
    for (int64_t i = team; i < groups; i += step, before += 2) {
      const Range some = balanced_range(x.columns, i, groups);
      const Matrix<T> in_rows{rows + team * together * x.rows, some.length, x.rows, some.length};
      Sweep<T, I>(task, system, division, pool, in_rows, me,
                  places.data() + all.index * places_each, work + all.index * values,
                  debts + team * owed, steps.data() + team * steps_each, before)
          .run(some);
      me.meet();  // the next ones may lie where another thread still has a part of these
    }
  });
  return pool && pool->failed() ? kNotStored : kDone;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

#define INSTANTIATE(p, T)                                    \
  template int64_t solve(const SolveTask<T, int32_t>& task); \
  template int64_t solve(const SolveTask<T, int64_t>& task);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::roz
