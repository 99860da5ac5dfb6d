// What a handle holds, place by place.
#pragma once

#include <dod/core/serv.h>

#include <map>

#include "tests/sparse/handle.hpp"

namespace test {

template <class T, class I>
struct Export {
  static constexpr auto csr = DOD_SPARSE_ROUTINE(T, I, export_csr_data);
};
#undef DOD_EXPORT_CSR

// What stands at each place; entries for one place add up.
template <class T>
using Places = std::map<std::pair<int64_t, int64_t>, Wide<T>>;

template <class T>
Places<T> places_of(const Triplets<T>& a, int32_t operation) {
  Places<T> places;
  for (const auto& e : operand(a, operation, {kGeneral, 0, 0}).entries)
    places[{e.row, e.column}] += e.value;
  return places;
}

// Exported arrays, released where they are the caller's.
template <class T, class I>
struct Exported {
  I sorted = -1, rows = -1, columns = -1, borrowed = -1, *starts = nullptr, *indices = nullptr;
  T* values = nullptr;
  int32_t status;

  Exported(sparse_handle* a, int32_t operation)
      : status(Export<T, I>::csr(a, operation, &sorted, &rows, &columns, &starts, &indices, &values,
                                 &borrowed)) {}
  ~Exported() {
    if (borrowed != 0) return;
    dod_serv_free(starts);
    dod_serv_free(indices);
    dod_serv_free(values);
  }
  Exported(const Exported&) = delete;

  // Expects the places, each at most once if they are sorted, and zeros elsewhere. Each is the sum
  // of about so many terms.
  void expect(const Places<T>& places, int64_t base, int64_t terms = 20) const {
    ASSERT_EQ(status, 0);
    ASSERT_EQ(starts[0], base);
    Places<T> left = places;
    for (int64_t row = 0; row < rows; ++row) {
      for (int64_t i = starts[row] - base; i < starts[row + 1] - base; ++i) {
        ASSERT_TRUE(indices[i] >= base && indices[i] < columns + base) << indices[i];
        if (sorted && i > starts[row] - base) ASSERT_LE(indices[i - 1], indices[i]);
        left[{row, indices[i] - base}] -= widen(values[i]);
      }
    }
    for (const auto& [place, difference] : left) {
      ASSERT_LE(std::abs(difference), tolerance<T>(terms)) << place.first << ' ' << place.second;
    }
  }
};

// The handle that a routine makes of another one.
template <class I, class... Arguments>
OwnedHandle<I> made(int32_t (*routine)(const sparse_handle*, Arguments..., sparse_handle**),
                    const sparse_handle* a, std::common_type_t<Arguments>... arguments) {
  sparse_handle* handle = nullptr;
  EXPECT_EQ(routine(a, arguments..., &handle), 0);
  return OwnedHandle<I>(handle);
}

// The product of two matrices.
template <class T>
Places<T> product(const Places<T>& a, const Places<T>& b) {
  Places<T> made;
  for (const auto& [left, value] : a) {
    for (auto right = b.lower_bound({left.second, 0});
         right != b.end() && right->first.first == left.second; ++right) {
      made[{left.first, right->first.second}] += value * right->second;
    }
  }
  return made;
}

template <class I>
constexpr auto to_bsr = dod_sparse_convert_bsr_i8;
template <>
inline constexpr auto to_bsr<int32_t> = dod_sparse_convert_bsr_i4;

// A handle in any format: r and c by rows and columns, in blocks of 3 that lie by rows (b) or by
// columns (d).
template <class T, class I>
struct Formatted {
  Stored<T, I> plain;
  OwnedHandle<I> blocks;

  Formatted(const Triplets<T>& a, char format, int32_t base)
      : plain(a, format == 'c' ? 'c' : 'r', base, 1) {
    if (format != 'b' && format != 'd') return;
    blocks = made<I, I, int32_t, int32_t>(to_bsr<I>, plain, 3, format == 'b' ? kByRows : kByColumns,
                                          kPlain);
  }
  operator sparse_handle*() const { return blocks ? blocks.get() : plain; }
};

}  // namespace test
