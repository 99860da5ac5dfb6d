// Another factorization of a matrix of which some values have changed: it repeats only what would
// come out differently, and leaves the same bits as a complete one.
#pragma once

#include "src/roz/context.hpp"
#include "src/roz/factorize.hpp"

namespace dod::roz {

// Marks with 1 the supernodes that take a value which differs. Both sets of values are scaled; one
// of them has `size` bytes.
template <class I>
Array<char> find_changes(const Layout<I>& layout, Pattern<I> pattern, const char* before,
                         const char* now, int64_t size, int threads);

// Factorizes the supernodes that are marked, those that another least pivot than before changes,
// and all that depend on them. Without marks it does them all. Afterwards none is marked. The
// pivots that it returns are those of the whole factor. `prints` shows the user how far it is.
template <class T, class I>
FactorizationResult factorize_changes(const FactorizationTask<T, I>& task, bool prints,
                                      Array<char>& changed, Outcome& outcome);

}  // namespace dod::roz
