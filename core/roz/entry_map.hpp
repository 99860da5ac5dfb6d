// Where each value of the matrix goes in the factor.
#pragma once

#include "core/roz/symbolic.hpp"

namespace dod::roz {

template <class I>
struct EntryMap {
  Array<I> ia, iau, avpos;  // without iau for a triangle
  Array<int64_t> apos;      // those of U behind those of L

  template <class T>
  Entries<T, I> entries(const T* a) const {
    Entries<T, I> view;
    view.a = a;
    view.ia = ia.data();
    view.apos = apos.data();
    view.avpos = avpos.data();
    if (!iau.empty()) {
      view.iau = iau.data();
      view.aposu = apos.data() + ia.back() - 1;
    }
    return view;
  }
};

// In the order of the factor, an entry of a triangle may stand above the diagonal. It then supplies
// its mirror image, which a negative position tells. Of a whole matrix, the columns of L have the
// diagonal blocks, and the rows of U what is to the right of them.
template <class I>
EntryMap<I> map_entries(const Pattern<I>& a, const Structure<I>& f) {
  const int64_t n = a.n, count = a.end(n - 1);
  Array<I> supernode_of(n);
  for (int64_t s = 0; s < f.nsuper; ++s) {
    std::fill(supernode_of.begin() + f.xsuper[s] - 1, supernode_of.begin() + f.xsuper[s + 1] - 1,
              I(s));
  }
  // Calls entry(list, row from 1, number), where the lists of U follow those of L.
  const auto each = [&](auto&& entry) {
    for (int64_t row = 0; row < n; ++row) {
      const int64_t i = f.iperm[a.place(row)], end = a.end(row);
      for (int64_t k = a.begin(row); k < end; ++k) {
        const int64_t j = f.iperm[a.column(k)];
        if (i >= j || (!a.triangle && supernode_of[i] == supernode_of[j])) {
          entry(j, i + 1, k);
        } else if (a.triangle) {
          entry(i, -(j + 1), k);
        } else {
          entry(n + i, j + 1, k);
        }
      }
    }
  };
  const int64_t lists = a.triangle ? n : 2 * n;
  Array<I> start(lists + 1);
  EntryMap<I> map{{}, {}, Array<I>(count), Array<int64_t>(count)};
  find_lists(lists, I(1), start.data(), each);
  fill_lists(lists, start.data(), each, [&](int64_t place, int64_t row, int64_t number) {
    map.avpos[place] = I(number + 1);
    map.apos[place] = row;  // until the rows of its supernode are at hand
  });

  Array<int64_t> place_of(n);
  const auto locate = [&](int64_t list, int64_t first) {
    for (int64_t k = start[list] - 1; k < start[list + 1] - 1; ++k) {
      const int64_t row = map.apos[k], position = first + place_of[std::abs(row) - 1];
      map.apos[k] = row > 0 ? position : -position;
    }
  };
  for (int64_t s = 0; s < f.nsuper; ++s) {
    const int64_t list = f.xlindx[s] - 1, height = f.xlindx[s + 1] - f.xlindx[s];
    const int64_t width = f.xsuper[s + 1] - f.xsuper[s];
    for (int64_t k = 0; k < height; ++k) place_of[f.lindx[list + k] - 1] = k;
    for (int64_t j = f.xsuper[s] - 1; j < f.xsuper[s + 1] - 1; ++j) {
      locate(j, f.xlnz[j]);
      if (!a.triangle) locate(n + j, f.xunz[j] - width);
    }
  }

  map.ia.assign(start.begin(), start.begin() + n + 1);
  if (!a.triangle) {
    for (int64_t i = n; i <= 2 * n; ++i) map.iau.push_back(start[i] - start[n] + 1);
  }
  return map;
}

}  // namespace dod::roz
