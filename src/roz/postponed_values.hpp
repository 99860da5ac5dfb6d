// Where the factorization with postponed pivots has its values.
#pragma once

#include <algorithm>
#include <atomic>
#include <numeric>
#include <optional>

#include "core/roz/postpone.hpp"
#include "src/roz/factorize.hpp"

namespace dod::roz {

// The memory of a thread, which grows as needed.
template <class T, class I>
struct Memory {
  Array<I> place, rows;
  Array<T> product, scaled, diagonal, factor;
  Array<int64_t> pivots;
  Array<char> panel, l, u;  // what comes from a file
};
template <class T>
T* room(Array<T>& memory, int64_t count) {
  if (int64_t(memory.size()) < count) memory = Array<T>(count);
  return memory.data();
}

struct FileFailure {};

// The values of supernodes between their uses. For a factor in a file, those that are needed most
// often are in memory, as many as it has room for. The others are in the factor's file or, if they
// have changed, in another one.
template <class T, class I>
class Values {
 public:
  struct Some {
    Matrix<T> l, u;
  };

  // Nobody needs the old values of those that are to be repeated.
  Values(const FactorizationTask<T, I>& task, const Array<char>& repeated)
      : f_(task.factor), lu_(task.kind.lu()) {
    if (!task.store) return;
    stored_.emplace(f_, *task.store);
    file_ = &task.store->file();
    places_.resize(f_.nsuper);
    d_.resize(f_.nsuper);
    discard(repeated);
    hold_some(task.updates);
    if (!changed_.reserve(1)) throw FileFailure();
  }

  bool in_file() const { return bool(stored_); }

  // The factor with room for this supernode.
  Supernodes<T, I> open(int64_t s, Array<char>& memory) const {
    if (!in_file()) return f_;
    return stored_->in(room(memory, stored_->room({s, 1}, PanelPart::kAll)), {s, 1},
                       PanelPart::kAll);
  }

  // Leaves a supernode's values as they are.
  void keep(Kind kind, int64_t s, Elimination<T, I>& e) {
    if (!in_file()) return;
    if (kind.has_d()) {
      const Matrix<T> d = stored_->pivots(s);
      d_[s].assign(d.data, d.data + 2 * d.columns);
    }
    places_[s] = place_of(s);
    if (held_[s] && !stored_->read(s, hold(s, e))) throw FileFailure();
  }
  // Puts away what has changed.
  void put(Kind kind, int64_t s, Elimination<T, I>& e) {
    if (!in_file()) return;
    if (kind.has_d()) {
      d_[s].resize(2 * e.count);
      pack_d(e.factored(), e.pivots.data(), {d_[s].data(), e.count, e.count, 1});
    }
    const int64_t l_bytes = bytes(e.l), u_bytes = lu_ ? bytes(e.u) : 0;
    if (held_[s]) {
      if (!e.memory.empty()) return;
      const T *const l = e.l.data, *const u = e.u.data;
      hold(s, e);
      std::copy_n(l, l_bytes / sizeof(T), e.l.data);
      std::copy_n(u, u_bytes / sizeof(T), e.u.data);
      return;
    }
    const int64_t l_room = round_to_aligned(l_bytes),
                  start = end_.fetch_add(l_room + round_to_aligned(u_bytes));
    places_[s] = {&changed_, start, start + l_room};
    if (!changed_.write(start, e.l.data, l_bytes) ||
        !changed_.write(start + l_room, e.u.data, u_bytes)) {
      throw FileFailure();
    }
    e.memory = {};
  }

  // Some columns with their last rows; U has no more than are below the diagonal block.
  Some take(int64_t s, const Elimination<T, I>& e, Range columns, int64_t rows,
            Memory<T, I>& work) const {
    const auto some = [&](const Matrix<T>& x, int64_t Place::*place, Array<char>& memory) {
      const int64_t count = std::min(rows, x.rows);
      if (!in_file() || held_[s] || x.empty()) return x.block({x.rows - count, count}, columns);
      const int64_t start = places_[s].*place + columns.start * x.rows * int64_t(sizeof(T));
      const Strip<T> strip(start, x.rows, columns.length, count);
      char* const to = room(memory, strip.room());
      if (columns.length > 0 && !strip.read(*places_[s].file, to)) throw FileFailure();
      return strip.in(to);
    };
    return {some(e.l, &Place::l, work.l), lu_ ? some(e.u, &Place::u, work.u) : Matrix<T>{}};
  }
  Matrix<T> d(int64_t s, const Elimination<T, I>& e) {
    if (!in_file()) return e.factored();
    return {d_[s].data(), e.count, e.count, 1};
  }

 private:
  struct Place {
    const TemporaryFile* file;
    int64_t l, u;
  };

  void discard(const Array<char>& repeated) const {
    for (int64_t s = 0, end; s < f_.nsuper; s = end) {
      for (end = s + 1; end < f_.nsuper && repeated[end] == repeated[s]; ++end) continue;
      if (!repeated[s]) continue;
      const Place first = place_of(s), last = place_of(end - 1);
      const Panel<T, I> panel = f_.panel(end - 1);
      file_->discard(first.l, last.l - first.l + bytes(panel.l));
      if (lu_) file_->discard(first.u, last.u - first.u + bytes(panel.u));
    }
  }

  // Those of which later supernodes read the most for each element that they have.
  void hold_some(const Updates<I>& updates) {
    Array<double> reads(f_.nsuper, 0);
    for (int64_t s = 0; s < f_.nsuper; ++s) {
      for (int64_t u = updates.xupd[s]; u < updates.xupd[s + 1]; ++u) {
        const int64_t source = updates.updsn[u] - 1;
        reads[source] += double(updates.updlen[u]) / double(f_.row_count(source));
      }
    }
    Array<int64_t> order(f_.nsuper);
    std::iota(order.begin(), order.end(), 0);
    std::sort(order.begin(), order.end(),
              [&](int64_t s, int64_t t) { return reads[s] > reads[t]; });
    held_.assign(f_.nsuper, 0);
    int64_t left = memory_.emplace().bytes();
    for (const int64_t s : order) {
      left -= stored_->room({s, 1}, PanelPart::kAll);
      if (left < 0) break;
      held_[s] = 1;
    }
    memory_->keep(memory_->bytes() - std::max<int64_t>(left, 0));
  }

  // Gives a supernode a panel in memory of its own.
  Panel<T, I> hold(int64_t s, Elimination<T, I>& e) const {
    const Range one{s, 1};
    e.memory.resize(stored_->room(one, PanelPart::kAll) / sizeof(T));
    const Panel<T, I> panel =
        stored_->in(reinterpret_cast<char*>(e.memory.data()), one, PanelPart::kAll).panel(s);
    e.l = panel.l;
    e.u = panel.u;
    return panel;
  }

  static int64_t bytes(const Matrix<T>& x) { return x.rows * x.columns * int64_t(sizeof(T)); }
  Place place_of(int64_t s) const {
    const Panel<T, I> panel = f_.panel(s);
    return {file_, stored_->last_of_l(s, panel.l.rows).offset,
            stored_->last_of_u(s, panel.u.rows).offset};
  }

  const Supernodes<T, I>& f_;
  const bool lu_;
  std::optional<StoredFactor<T, I>> stored_;
  const TemporaryFile* file_ = nullptr;  // of the factor
  std::optional<PanelMemory> memory_;
  Array<char> held_;  // 1 for those that stay in memory
  Array<Place> places_;
  Array<Array<T>> d_;
  TemporaryFile changed_;
  std::atomic<int64_t> end_{0};
};

}  // namespace dod::roz
