// Supernodes without columns, which callers' arrays may have. They do nothing, so that the engine
// gets the others alone.
#pragma once

#include <cstdlib>

#include "core/roz/array.hpp"
#include "core/roz/factor.hpp"

namespace dod::roz {

template <class I>
class Gaps {
 public:
  // Takes them out of a factor. The caller's arrays are read; what replaces them lies here.
  template <class T>
  explicit Gaps(Supernodes<T, I>& f) {
    int64_t s = 0;
    while (s < f.nsuper && f.columns(s).length > 0) ++s;
    if (s == f.nsuper) return;
    for (s = 0; s < f.nsuper; ++s) {
      number_.push_back(int64_t(kept_.size()));
      if (f.columns(s).length > 0) kept_.push_back(s);
    }
    number_.push_back(int64_t(kept_.size()));
    kept_.push_back(f.nsuper);  // where the last one ends
    f.xsuper = keep(f.xsuper, xsuper_);
    f.xlindx = keep(f.xlindx, xlindx_);
    f.nsuper = int64_t(kept_.size()) - 1;
  }

  // The number, from 0, that a caller's supernode has now, or the next one with columns.
  int64_t operator[](int64_t s) const { return number_.empty() ? s : number_[s]; }

  Updates<I> keep(const Updates<I>& updates) {
    if (number_.empty()) return updates;
    const int64_t* const xupd = keep(updates.xupd, xupd_);
    for (int64_t u = 0; u < xupd_.back(); ++u) {
      updsn_.push_back(I(number_[updates.updsn[u] - 1] + 1));
    }
    return {keep(updates.nupd, nupd_, 1), xupd, updsn_.data(), updates.updlen};
  }
  // A list of supernodes, from 1, whose signs don't count.
  const I* keep_order(const I* order) {
    if (number_.empty() || !order) return order;
    for (int64_t k = 0; k + 1 < int64_t(number_.size()); ++k) {
      const int64_t s = std::abs(int64_t(order[k])) - 1;
      if (number_[s] < number_[s + 1]) order_.push_back(I(number_[s] + 1));
    }
    return order_.data();
  }
  // Words for the supernodes that there are, from which callers get theirs in the end.
  I* marks(I* callers) {
    if (number_.empty()) return callers;
    marks_.assign(kept_.size(), I(1));
    return marks_.data();
  }
  void give_marks(I* callers) const {
    for (int64_t k = 0; k + 1 < int64_t(number_.size()); ++k) {
      callers[k] = number_[k] < number_[k + 1] ? marks_[number_[k]] : I(1);
    }
  }

 private:
  // The array has `less` fewer elements than those that tell where something begins.
  template <class J>
  const J* keep(const J* all, Array<J>& some, int64_t less = 0) const {
    for (size_t k = 0; k < kept_.size() - less; ++k) some.push_back(all[kept_[k]]);
    return some.data();
  }

  Array<int64_t> kept_, number_;
  Array<I> xsuper_, nupd_, updsn_, order_, marks_;
  Array<int64_t> xlindx_, xupd_;
};

}  // namespace dod::roz
