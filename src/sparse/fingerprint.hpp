// A number that tells the values of a matrix from those that it had before.
#pragma once

#include <atomic>
#include <bit>

#include "core/service/simd.hpp"
#include "src/sparse/handle.hpp"
#include "src/spblas/threads.hpp"

namespace dod::sparse {

// What a value adds to the number, with a key for its place. When one value has changed, the sum
// differs for certain, and when several have, but for one case in 2^64. Products only move bits up:
// signs and exponents, which are at the top, have to come down before each.
DOD_INLINED inline uint64_t mixed(uint64_t value, uint64_t key) {
  value ^= key;
  value = (value ^ (value >> 30)) * 0xbf58476d1ce4e5b9;
  value = (value ^ (value >> 27)) * 0x94d049bb133111eb;
  return value ^ (value >> 31);
}

template <class T, class I>
uint64_t fingerprint(const Matrix<T, I>& a) {
  if (!a.values) return 0;
  using Word = std::conditional_t<sizeof(Real<T>) == 4, uint32_t, uint64_t>;
  const auto* const reals = reinterpret_cast<const Real<T>*>(a.values);
  const int64_t in_entry = a.elements() * kParts<T>, entries = a.entries();
  std::atomic<uint64_t> all = 0;
  run_team(threads_for_entries(double(entries) * double(a.elements())), [&](Member me) {
    uint64_t sum = 0;
    const auto add = [&](int64_t first, int64_t count) {
      sum += run_on_processor([=](auto) DOD_INLINED {
        constexpr uint64_t kNextKey = 0x9e3779b97f4a7c15;
        uint64_t some = 0, key = uint64_t(first * in_entry) * kNextKey;
        for (int64_t i = first * in_entry; i < (first + count) * in_entry; ++i, key += kNextKey) {
          some += mixed(std::bit_cast<Word>(reals[i]), key);
        }
        return some;
      });
    };
    if (a.format == Format::kCoo) {
      const Range mine = me.share(entries);
      add(mine.start, mine.length);
    } else {
      const Csr<T, I> lines = a.csr();
      const Range mine = rows_of(lines, me);
      const bool together = lines.contiguous() && mine.length > 0;
      if (together)
        add(lines.begin(mine.start), lines.end(mine.end() - 1) - lines.begin(mine.start));
      for (int64_t i = mine.start; !together && i < mine.end(); ++i) {
        add(lines.begin(i), lines.length(i));
      }
    }
    all.fetch_add(sum, std::memory_order_relaxed);
  });
  return all;
}

}  // namespace dod::sparse
