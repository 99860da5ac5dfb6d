// The numerical factorization on all threads.
#include "src/roz/factorize.hpp"

#include <atomic>
#include <cstdio>
#include <memory>

#include "core/blas/openblas.hpp"
#include "core/roz/assemble.hpp"
#include "core/service/buffer.hpp"
#include "src/service/team.hpp"

namespace dod::roz {
namespace {

// The first error of a team; later ones leave it as it is.
class FirstError {
 public:
  void set(int64_t error) {
    int64_t none = 0;
    if (error != 0) error_.compare_exchange_strong(none, error);
  }
  int64_t get() const { return error_.load(std::memory_order_relaxed); }

 private:
  std::atomic<int64_t> error_{0};
};

// Tells the progress callback how far all threads have come and, if asked, the user.
class Progress {
 public:
  Progress(int64_t total, bool prints) : total_(std::max<int64_t>(total, 1)), prints_(prints) {
    if (prints_) print();
  }

  void advance(int64_t work) { done_.fetch_add(work, std::memory_order_relaxed); }

  // False when the callback asks to stop. For one thread only.
  bool report() {
    constexpr char kStage[] = "Zazive: factorization phase";
    const int64_t thread = 0, percent = done_.load(std::memory_order_relaxed) * 100 / total_;
    const bool goes_on = dod_serv_progress(&thread, &percent, kStage, sizeof kStage) == 0;
    if (percent > percent_) {
      percent_ = percent;
      if (prints_) print();
    }
    return goes_on;
  }

  void finish(bool complete) {
    if (!prints_) return;
    if (complete && percent_ < 100) {
      percent_ = 100;
      print();
    }
    std::puts("");
  }

 private:
  void print() const {
    std::printf("\rFactorized: %3d %%", int(percent_));
    std::fflush(stdout);
  }

  const int64_t total_;
  const bool prints_;
  int64_t percent_ = 0;
  std::atomic<int64_t> done_{0};
};

// Columns of a panel that take an update at a time: the analysis leaves no wider ones, but callers
// may.
constexpr int64_t kColumns = 128;

// The most that a supernode asks of a thread's work space.
struct Sizes {
  int64_t height = 1, width = 1;

  template <class T, class I>
  explicit Sizes(const Supernodes<T, I>& f) {
    for (int64_t s = 0; s < f.nsuper; ++s) {
      const Panel<T, I> panel = f.panel(s);
      height = std::max(height, panel.l.rows);
      width = std::max(width, panel.l.columns);
    }
  }
};

// What a thread works with.
template <class T, class I>
struct Workspace {
  I *place, *rows;  // where the panel has each block of rows, and each row of an update
  T *product, *scaled;
  PanelScratch<T> scratch;
};

// The memory of all threads' work spaces; what one of them has doesn't depend on the others.
template <class T, class I>
class Workspaces {
 public:
  Workspaces(int threads, int64_t n, const Sizes& sizes)
      : n_(n),
        sizes_(sizes),
        indices_(allocate<I>(threads * (n + sizes.height))),
        values_(allocate<T>(threads * value_count())),
        pivots_(allocate<int64_t>(threads * sizes.width)) {}

  explicit operator bool() const { return indices_ && values_ && pivots_; }

  Workspace<T, I> of(int thread) const {
    I* const place = indices_.get() + thread * (n_ + sizes_.height);
    T* const product = values_.get() + thread * value_count();
    T* const scaled = product + sizes_.height * kColumns;
    return {place,
            place + n_,
            product,
            scaled,
            {scaled + sizes_.width * kColumns, pivots_.get() + thread * sizes_.width}};
  }

 private:
  int64_t value_count() const {
    return (sizes_.height + sizes_.width) * kColumns + PanelScratch<T>::size(sizes_.width);
  }

  int64_t n_;
  Sizes sizes_;
  Buffer<I> indices_;
  Buffer<T> values_;
  Buffer<int64_t> pivots_;
};

// Brings one panel up to date with earlier supernodes.
template <class T, class I>
class PanelUpdater {
 public:
  PanelUpdater(Kind kind, const Supernodes<T, I>& f, int64_t s, const Workspace<T, I>& work)
      : kind_(kind), f_(f), panel_(f.panel(s)), work_(work) {
    const I* const rows = f.rows(s);
    const int64_t count = f.row_count(s);
    for (int64_t k = 0; k < count; ++k) work.place[rows[k] - 1] = I(f.panel_row(s, k));
  }

  // Subtracts what a supernode changes with the last `count` entries of its list.
  void update(int64_t source, int64_t count) const {
    const Panel<T, I> from = f_.panel(source);
    const int64_t first = f_.row_count(source) - count, skipped = f_.panel_row(source, first);
    const int64_t inside = locate(f_.rows(source) + first, count);
    const int64_t length = from.l.rows - skipped;
    const Matrix<T> l = from.l.rows_of({skipped, length});
    const Matrix<T> u =
        kind_.lu() ? from.u.rows_of({skipped - from.l.columns, length}) : Matrix<T>{};

    for (int64_t start = 0; start < inside; start += kColumns) {
      const Range columns{start, std::min(kColumns, inside - start)};
      const Matrix<T> own = l.rows_of(columns);
      // Of a symmetric matrix, the rows above have been seen to.
      const Range below{start, length - start}, outside{inside, length - inside};
      if (kind_.lu()) {
        subtract(l, transposed(u.rows_of(columns)), panel_.l, 0, start, 0);
        subtract(u.rows_of(outside), transposed(own), panel_.u, inside, start, panel_.l.columns);
      } else if (kind_.has_d()) {
        const Matrix<T> scaled{work_.scaled, own.rows, own.columns, own.rows};
        multiply_by_d(kind_, from.diagonal(), from.ipiv, own, scaled);
        subtract(l.rows_of(below), Operand<T>(scaled, kind_.mirror()), panel_.l, start, start, 0);
      } else {
        subtract(l.rows_of(below), Operand<T>(own, kind_.mirror()), panel_.l, start, start, 0);
      }
    }
  }

 private:
  // Finds the panel's row for each row of an update. Returns how many are columns of the panel,
  // too.
  int64_t locate(const I* blocks, int64_t count) const {
    int64_t rows = 0, inside = 0;
    for (int64_t k = 0; k < count; ++k) {
      const int64_t block = blocks[k] - 1, size = f_.size(block), place = work_.place[block];
      if (place < panel_.l.columns) inside += size;
      for (int64_t i = 0; i < size; ++i) work_.rows[rows++] = I(place + i);
    }
    return inside;
  }

  // to -= x y, whose first element belongs to this row and this column of the update. `to` begins
  // with row `above` of the panel.
  void subtract(const Matrix<T>& x, const Operand<T>& y, const Matrix<T>& to, int64_t first_row,
                int64_t first_column, int64_t above) const {
    if (x.rows == 0) return;
    const I *const rows = work_.rows + first_row, *const columns = work_.rows + first_column;
    // The lower triangle is all that symmetric matrices need.
    const bool triangle = !kind_.lu();
    const auto together = [](const I* places, int64_t count) {
      return places[count - 1] - places[0] == count - 1;
    };
    if (together(rows, x.rows) && together(columns, y.columns())) {
      multiply(x, y, T(-1), T(1), triangle,
               to.block({rows[0] - above, x.rows}, {columns[0], y.columns()}));
      return;
    }
    const Matrix<T> product{work_.product, x.rows, y.columns(), x.rows};
    multiply(x, y, T(1), T(0), triangle, product);
    for (int64_t j = 0; j < product.columns; ++j) {
      T* const column = to.at(-above, columns[j]);
      const T* const values = product.at(0, j);
      for (int64_t i = triangle ? j : 0; i < x.rows; ++i) column[rows[i]] -= values[i];
    }
  }

  // z = alpha x y + beta z; for a triangle, with at least the part below z's diagonal.
  static void multiply(const Matrix<T>& x, const Operand<T>& y, T alpha, T beta, bool triangle,
                       const Matrix<T>& z) {
    constexpr int64_t kWorthwhile = 32;  // columns; fewer take longer in two calls
    if (!triangle || z.columns < kWorthwhile) return OneThread::gemm(alpha, x, y, beta, z);
    const Range top{0, z.columns}, rest{z.columns, z.rows - z.columns};
    OneThread::gemmt(Triangle::kLower, alpha, x.rows_of(top), y, beta, z.rows_of(top));
    if (rest.length > 0) OneThread::gemm(alpha, x.rows_of(rest), y, beta, z.rows_of(rest));
  }

  const Kind kind_;
  const Supernodes<T, I>& f_;
  const Panel<T, I> panel_;
  const Workspace<T, I>& work_;
};

template <class I>
std::atomic_ref<I> flag(I* done, int64_t s) {
  return std::atomic_ref<I>(done[s]);
}

// What a thread does with one supernode. Returns an error as factorize does.
template <class T, class I>
int64_t finish_supernode(const FactorizationTask<T, I>& task, int64_t s, I* done,
                         const Workspace<T, I>& work, Pivots& pivots) {
  const Supernodes<T, I>& f = task.factor;
  const Panel<T, I> panel = f.panel(s);
  const bool in_schur = task.schur >= 0 && s >= task.schur;
  if (task.entries.ia && !task.trailing) {
    assemble(task.kind, f, task.entries, s, task.matrix_diagonal);
  }
  if (task.updates.nupd[s] != 0) {
    const PanelUpdater<T, I> updater(task.kind, f, s, work);
    for (int64_t u = task.updates.xupd[s]; u < task.updates.xupd[s + 1]; ++u) {
      const int64_t source = task.updates.updsn[u] - 1;
      if (in_schur && (source >= task.schur) != task.trailing) continue;
      spin_until([&] { return flag(done, source).load(std::memory_order_acquire) != 0; });
      updater.update(source, task.updates.updlen[u]);
    }
  }
  if (in_schur && !task.trailing) return 0;

  const int64_t info = factor_panel(task.kind, panel, task.least_pivot, work.scratch, pivots);
  if (task.pivots) {
    const bool squares = task.kind.factorization == Factorization::kCholesky;
    for (int64_t j = 0; j < panel.l.columns; ++j) {
      const T pivot = panel.l(j, j);
      task.pivots[panel.first + j] = squares ? times(pivot, pivot) : pivot;
    }
  }
  return info > 0 ? panel.first + info : info;
}

}  // namespace

template <class T, class I>
FactorizationResult factorize(const FactorizationTask<T, I>& task) {
  const Supernodes<T, I>& f = task.factor;
  const Workspaces<T, I> workspaces(task.threads, f.n, Sizes(f));
  const Buffer<I> own_flags = task.done ? nullptr : allocate<I>(f.nsuper);
  I* const done = task.done ? task.done : own_flags.get();
  if (!workspaces || !done || !dod_blas_provide_memory()) return {-2, {}};
  const int64_t begin = task.trailing ? task.schur : 0;
  const auto wants = [&](int64_t s) { return !task.wanted || task.wanted[s] == 1; };
  for (int64_t s = begin; s < f.nsuper; ++s) done[s] = wants(s) ? 0 : 1;

  const auto work_of = [&](int64_t s) {
    return wants(s) ? f.columns(s).length * f.row_count(s) : 0;
  };
  int64_t total = task.total;
  for (int64_t s = 0; s < f.nsuper && task.total == 0; ++s) total += work_of(s);
  Progress progress(total, task.prints_progress && !task.trailing);
  FirstError error;
  Pivots all;
  int32_t adding = 0;

  run_team(task.threads, [&](Member me) {
    const Workspace<T, I> work = workspaces.of(me.index);
    Pivots own;
    for (int64_t i; (i = me.next_part()) < task.schedule.count;) {
      const Range run = task.schedule[i];
      for (int64_t s = std::max(run.start, begin); s < run.end(); ++s) {
        if (!wants(s)) continue;
        if (error.get() == 0) {
          Pivots pivots;
          error.set(finish_supernode(task, s, done, work, pivots));
          if (task.outcomes) task.outcomes[s] = pivots;
          own += pivots;
          progress.advance(work_of(s));
          if (me.index == 0 && !task.trailing && !progress.report()) error.set(-13);
        }
        // Also after an error, so that nobody waits for ever.
        if (error.get() != 0 || task.trailing || task.schur < 0 || s < task.schur) {
          flag(done, s).store(1, std::memory_order_release);
        }
      }
    }
    const LockGuard guard(adding);
    all += own;
  });
  progress.finish(error.get() == 0);
  return {error.get(), all};
}

#define INSTANTIATE(p, T)                                                            \
  template FactorizationResult factorize(const FactorizationTask<T, int32_t>& task); \
  template FactorizationResult factorize(const FactorizationTask<T, int64_t>& task);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::roz
