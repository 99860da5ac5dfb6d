// The numerical factorization on all threads.
#include "src/roz/factorize.hpp"

#include <atomic>
#include <memory>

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

// One thread's part of a factorization, with its work space.
template <class T, class I>
class SupernodeFactorizer {
 public:
  SupernodeFactorizer(const FactorizationTask<T, I>& task, I* place, I* rows, T* product)
      : task_(task), f_(task.factor), place_(place), rows_(rows), product_(product) {}

  // Puts the matrix's values into a panel.
  void assemble(int64_t s, const Panel<T, I>& panel) const {
    const Entries<T, I>& e = task_.entries;
    std::fill_n(panel.l.data, panel.l.ld * panel.l.columns, T(0));
    const Range own = f_.columns(s);
    const Conjugation<T> mirrored(task_.kind.hermitian);
    for (int64_t k = e.ia[own.start] - 1; k < e.ia[own.end()] - 1; ++k) {
      const T value = e.a[e.avpos[k] - 1];
      f_.lnz[std::abs(e.apos[k]) - 1] = e.apos[k] > 0 ? value : mirrored(value);
    }
  }

  // Says where the panel of a supernode has each row, for its updates.
  void locate_rows(int64_t s) const {
    const I* const rows = f_.rows(s);
    const int64_t count = f_.row_count(s);
    for (int64_t k = 0; k < count; ++k) place_[rows[k] - 1] = I(f_.panel_row(s, k));
  }

  // Subtracts what an earlier supernode adds to a panel with the last `count` entries of its list.
  void update(const Panel<T, I>& panel, int64_t source, int64_t count) const {
    const Panel<T, I> from = f_.panel(source);
    const int64_t first = f_.row_count(source) - count, skipped = f_.panel_row(source, first);
    const int64_t length = from.l.rows - skipped;
    const I* const list = f_.rows(source) + first;
    int64_t inside = 0;  // its rows that are columns of the panel
    for (int64_t k = 0, r = 0; k < count; ++k) {
      const int64_t size = f_.size(list[k] - 1);
      const I place = place_[list[k] - 1];
      if (place < panel.l.columns) inside += size;
      for (int64_t i = 0; i < size; ++i) rows_[r++] = I(place + i);
    }

    const Matrix<T> l = from.l.rows_of({skipped, length});
    const Operand<T> columns(l.rows_of({0, inside}), task_.kind.mirror());
    if (rows_[length - 1] - rows_[0] == length - 1) {
      return OneThread::gemm(T(-1), l, columns, T(1),
                             panel.l.block({rows_[0], length}, {rows_[0], inside}));
    }
    const Matrix<T> product{product_, length, inside, length};
    OneThread::gemm(T(1), l, columns, T(0), product);
    for (int64_t j = 0; j < inside; ++j) {
      T* const column = panel.l.at(0, rows_[j]);
      for (int64_t i = j; i < length; ++i) column[rows_[i]] -= product(i, j);
    }
  }

 private:
  const FactorizationTask<T, I>& task_;
  const Supernodes<T, I>& f_;
  I *place_, *rows_;
  T* product_;
};

}  // namespace

template <class T, class I>
FactorizationResult factorize(const FactorizationTask<T, I>& task) {
  const Supernodes<T, I>& f = task.factor;
  int64_t highest = 1, largest = 1;
  for (int64_t s = 0; s < f.nsuper; ++s) {
    const Panel<T, I> panel = f.panel(s);
    highest = std::max(highest, panel.l.rows);
    largest = std::max(largest, panel.l.rows * panel.l.columns);
  }
  const auto places = allocate<I>(task.threads * f.n), rows = allocate<I>(task.threads * highest);
  const auto products = allocate<T>(task.threads * largest);
  const auto done = allocate<std::atomic<int32_t>>(f.nsuper);
  if (!places || !rows || !products || !done) return {-2, {}};
  std::uninitialized_value_construct_n(done.get(), f.nsuper);

  FirstError error;
  std::atomic<int64_t> positive{0};
  run_team(task.threads, [&](Member me) {
    const SupernodeFactorizer<T, I> worker(task, places.get() + me.index * f.n,
                                           rows.get() + me.index * highest,
                                           products.get() + me.index * largest);
    Pivots pivots;
    for (int64_t i; (i = me.next_part()) < task.schedule.count;) {
      const Range run = task.schedule[i];
      for (int64_t s = run.start; s < run.end(); ++s) {
        if (error.get() == 0) {
          const Panel<T, I> panel = f.panel(s);
          worker.assemble(s, panel);
          worker.locate_rows(s);
          for (int64_t u = task.updates.xupd[s]; u < task.updates.xupd[s + 1]; ++u) {
            const int64_t source = task.updates.updsn[u] - 1;
            spin_until([&] { return done[source].load(std::memory_order_acquire) != 0; });
            worker.update(panel, source, task.updates.updlen[u]);
          }
          const int64_t column = factor_panel(task.kind, panel, pivots);
          if (column != 0) error.set(panel.first + column);
        }
        // Also after an error, so that nobody waits for ever.
        done[s].store(1, std::memory_order_release);
      }
    }
    positive += pivots.positive;
  });
  return {error.get(), {0, positive, 0}};
}

#define INSTANTIATE(p, T)                                                            \
  template FactorizationResult factorize(const FactorizationTask<T, int32_t>& task); \
  template FactorizationResult factorize(const FactorizationTask<T, int64_t>& task);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::roz
