// Repeats a factorization on all threads where small pivots let values grow, and lets rows without
// a good pivot wait for a later supernode.
#pragma once

#include "core/roz/layout.hpp"
#include "core/service/buffer.hpp"
#include "src/roz/factorize.hpp"
#include "src/roz/quality.hpp"

namespace dod::roz {

// A factor whose rows stand elsewhere than the analysis thought.
template <class I>
struct PostponedFactor {
  Layout<I> layout;
  Buffer<char> l, u;                  // null where the task's factor lies in a file
  std::unique_ptr<PanelStore> store;  // null where it doesn't
  Buffer<I> ipiv;
  Pivots pivots;  // of all supernodes
};

// Whether pivots say that refinement could fail: some had to be replaced, or have grown too far
// from the largest value of the matrix.
template <class R>
bool have_spoiled(const Pivots& pivots, R largest) {
  return pivots.replaced > 0 || pivots.largest > Limits<R>::kGrowth * double(largest);
}
// Whether they have grown so far that hardly a digit is left.
template <class R>
bool have_lost_digits(const Pivots& pivots, R largest) {
  return Limits<R>::half_the_digits() * pivots.largest > double(largest);
}
// Whether such a factor should have left a pivot for later.
inline bool should_wait(double pivot, double largest) { return pivot < 0.01 * largest; }

// Looks at what became of each supernode's pivots in a task that has run. If values have grown too
// far, it spoils the task's factor and makes another one; otherwise the result stays empty. The
// layout is that of the task's factor for this pattern, and `largest` the largest value. Supernodes
// that take in postponed rows have room for `most` values in all. Returns kNotSolved if they need
// more, and an error if memory is short or a file could not be written or read. Compiled in
// postpone.cpp for every element and integer type.
template <class T, class I>
int64_t postpone(const FactorizationTask<T, I>& task, const Array<Pivots>& outcomes,
                 const Pattern<I>& pattern, const Layout<I>& layout, Real<T> largest, int64_t most,
                 PostponedFactor<I>& result);

}  // namespace dod::roz
