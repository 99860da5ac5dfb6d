// A second storage of a general matrix for products with a vector: slices of eight rows.
#pragma once

#include "core/sparse/sliced.hpp"
#include "src/sparse/handle.hpp"

namespace dod::sparse {

enum class Slicing { kNone, kByRows, kByDiagonals };

// The storage that optimize has chosen for the products of a matrix with vectors, and whether the
// caller has named it.
struct ChosenSlicing {
  Slicing slicing;
  bool is_named;
};

// Where the entries of each slice lie on few diagonals, kByDiagonals spares their columns.
template <class T, class I, bool kByDiagonals>
struct Sliced {
  int64_t rows, columns;
  Buffer<I> starts, places;
  Buffer<Real<T>> values;

  Slices<T, I> slices() const {
    return {rows, columns, kByDiagonals, starts.get(), places.get(), values.get()};
  }
  // The slices as rows, with their groups for entries.
  Csr<T, I> groups() const {
    return {slices().count(), 0, nullptr, nullptr, starts.get(), starts.get() + 1, 0, 0};
  }
};

// That from which a product is likely the fastest.
template <class T, class I>
Slicing best_slicing(const Csr<T, I>& a);

// Nothing without memory, or when I can't count the groups.
template <class T, class I, bool kByDiagonals>
std::optional<Sliced<T, I, kByDiagonals>> sliced(const Csr<T, I>& a);

}  // namespace dod::sparse
