// Where each value of the matrix goes in the factor.
#pragma once

#include "core/roz/symbolic.hpp"

namespace dod::roz {

template <class I>
struct EntryMap {
  Array<I> ia, avpos;
  Array<int64_t> apos;

  template <class T>
  Entries<T, I> entries(const T* a) const {
    Entries<T, I> view;
    view.a = a;
    view.ia = ia.data();
    view.apos = apos.data();
    view.avpos = avpos.data();
    return view;
  }
};

// For the triangle of a symmetric matrix. An entry that stands above the diagonal in the order of
// the factor supplies its mirror image, which a negative position tells.
template <class I>
EntryMap<I> map_entries(const Pattern<I>& a, const Structure<I>& f) {
  const int64_t count = a.end(a.n - 1);
  EntryMap<I> map{Array<I>(a.n + 1, I(0)), Array<I>(count), Array<int64_t>(count)};
  const auto each = [&](auto&& entry) {
    for (int64_t row = 0; row < a.n; ++row) {
      for (int64_t k = a.begin(row); k < a.end(row); ++k) {
        entry(f.iperm[row], f.iperm[a.column(k)], k);
      }
    }
  };
  each([&](I i, I j, int64_t) { ++map.ia[std::min(i, j)]; });
  I total = 1;
  for (I& start : map.ia) start = total += start;
  // Filled from the end of each column, which leaves its start where it belongs. The row stands in
  // apos until the rows of its supernode are at hand.
  each([&](I i, I j, int64_t k) {
    const I place = --map.ia[std::min(i, j)] - 1;
    map.avpos[place] = I(k + 1);
    map.apos[place] = i >= j ? i + 1 : -(j + 1);
  });

  Array<int64_t> place_of(a.n);
  for (int64_t s = 0; s < f.nsuper; ++s) {
    const int64_t list = f.xlindx[s] - 1, height = f.xlindx[s + 1] - f.xlindx[s];
    for (int64_t k = 0; k < height; ++k) place_of[f.lindx[list + k] - 1] = k;
    for (int64_t j = f.xsuper[s] - 1; j < f.xsuper[s + 1] - 1; ++j) {
      for (int64_t k = map.ia[j] - 1; k < map.ia[j + 1] - 1; ++k) {
        const int64_t row = map.apos[k];
        const int64_t position = f.xlnz[j] + place_of[std::abs(row) - 1];
        map.apos[k] = row > 0 ? position : -position;
      }
    }
  }
  return map;
}

}  // namespace dod::roz
