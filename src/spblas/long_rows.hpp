// Products with general matrices of which a few rows hold much of all entries: threads share such a
// row, each summing up some of its entries.
#pragma once

#include <atomic>

#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"
#include "src/spblas/threads.hpp"

namespace dod {

template <class T, class I>
class LongRows {
 public:
  LongRows(const Csr<T, I>& a, int64_t columns, int parts)
      : a_(a), columns_(columns), parts_(parts) {
    const int64_t count = 2 * parts * columns;
    if (!a.contiguous()) return;
    if (count > kFew) many_ = allocate<T>(count);
    sums_ = count > kFew ? many_.get() : few_;
  }
  LongRows(const LongRows&) = delete;

  // Whether the rows can be cut, and there is memory for the sums.
  explicit operator bool() const { return sums_ != nullptr; }

  void multiply(int threads, const Variant& variant, T alpha, const Dense<const T>& b, T beta,
                const Dense<T>& c) {
    run_even_parts(parts_, threads, [&](int part) { gather(part, variant, alpha, b, beta, c); });
    if (cuts_rows_.load(std::memory_order_relaxed)) join(beta, c);
  }

 private:
  // Where one part ends and the next begins: in front of a row or, within a long one, of an entry.
  struct Cut {
    int64_t row, entry;
  };

  Cut cut(int64_t index) const {
    const int64_t row = first_row(a_, index, parts_), work = a_.entries() + a_.rows;
    if (row == 0 || index == parts_) return {row, 0};
    const int64_t length = a_.end(row - 1) - a_.begin(row - 1);
    const int64_t entry = work * index / parts_ - (a_.begin(row - 1) - a_.begin(0) + row - 1);
    // A row that is short beside a part may as well belong to one thread.
    const bool is_long = length > work / parts_ / 8;
    return is_long && entry > 0 && entry < length ? Cut{row - 1, entry} : Cut{row, 0};
  }

  void gather(int part, const Variant& variant, T alpha, const Dense<const T>& b, T beta,
              const Dense<T>& c) {
    const auto sum = [&](int64_t row, int64_t first, int64_t end, T* to) {
      const I bounds[] = {0, I(end - first)};
      const int64_t at = a_.begin(row) + first;
      const Csr<T, I> entries{1,      a_.columns, a_.val + at, a_.indx + at,
                              bounds, bounds + 1, a_.base,     0};
      core::csr_gather(entries, variant, Range{0, 1}, alpha, b, T{},
                       Dense<T>{to, c.by_rows ? columns_ : 1, c.by_rows, 1, columns_});
    };
    const Cut from = cut(part), to = cut(part + 1);
    if (to.entry > 0) cuts_rows_.store(true, std::memory_order_relaxed);
    if (from.row == to.row) {
      // With more parts than entries this one may be empty, but join() still reads its sum.
      if (to.entry > 0) {
        sum(from.row, from.entry, to.entry, from.entry > 0 ? rest(part) : beginning(part));
      }
      return;
    }
    const int64_t first = from.row + (from.entry > 0);
    core::csr_gather(a_, variant, Range{first, to.row - first}, alpha, b, beta, c);
    if (from.entry > 0) {
      sum(from.row, from.entry, a_.end(from.row) - a_.begin(from.row), rest(part));
    }
    if (to.entry > 0) sum(to.row, 0, to.entry, beginning(part));
  }

  // Each long row's sums, in the order of the parts.
  void join(T beta, const Dense<T>& c) const {
    for (int part = 0; part < parts_; ++part) {
      const Cut from = cut(part), to = cut(part + 1);
      const bool begins = to.entry > 0 && (from.row != to.row || from.entry == 0);
      if (!begins) continue;
      for (int64_t j = 0; j < columns_; ++j) {
        T total = beginning(part)[j];
        for (int next = part + 1; next < parts_ && cut(next).row == to.row; ++next) {
          total += rest(next)[j];
        }
        T& out = c(to.row, j);
        out = beta == T{} ? total : total + times(beta, out);
      }
    }
  }

  // What a part adds to the row that it begins, and to the one that an earlier part began.
  T* beginning(int part) const { return sums_ + (2 * part + 1) * columns_; }
  T* rest(int part) const { return sums_ + 2 * part * columns_; }

  const Csr<T, I> a_;
  const int64_t columns_;
  const int parts_;
  // A small product would notice how long it takes to allocate memory.
  static constexpr int64_t kFew = 64;
  T few_[kFew];
  Buffer<T> many_;
  T* sums_ = nullptr;
  std::atomic<bool> cuts_rows_{false};
};

}  // namespace dod
