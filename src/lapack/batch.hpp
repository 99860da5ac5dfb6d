// What the batched LAPACK routines have in common: the arguments that they check before they touch
// a matrix, and the info of each problem.
#pragma once

#include <algorithm>
#include <initializer_list>

#include "src/blas/batch.hpp"
#include "src/lapack/arguments.hpp"

namespace dod {

// A caller's integers, which come without a type.
template <class Int>
struct Width {
  int64_t value(const void* number) const { return *static_cast<const Int*>(number); }
  Int* array(void* first) const { return static_cast<Int*>(first); }
  const Int* array(const void* first) const { return static_cast<const Int*>(first); }
  Int* const* arrays(const void* addresses) const { return static_cast<Int* const*>(addresses); }
};

// Calls run(width) for integers of 64 bits or, where narrow is not 0, 32.
template <class Run>
void with_width(int32_t narrow, const Run& run) {
  narrow ? run(Width<int32_t>()) : run(Width<int64_t>());
}

inline int64_t least_ld(int64_t rows) { return std::max<int64_t>(1, rows); }
// Of matrices with so many columns, which must not overlap.
inline int64_t least_stride(int64_t ld, int64_t columns) {
  return std::max<int64_t>(1, ld * columns);
}

// Whether all groups are valid. code_of(g) is 0 or what the info of the problems in group g
// becomes; the first bad group is reported. The number of groups is the argument at `position`,
// followed by their sizes.
template <class Int, class Code>
bool check_groups(const RoutineName& name, int64_t position, const Groups& groups, Int* info,
                  const Code& code_of) {
  if (check_arguments(name, {{position, groups.count() >= 0}})) return false;
  for (int64_t g = 0; g < groups.count(); ++g) {
    if (check_arguments(name, {{position + 1, groups.given_size(g) >= 0}})) return false;
  }
  int64_t bad = 0;
  for (int64_t g = 0; g < groups.count(); info += groups.size(g++)) {
    const int64_t code = code_of(g);
    if (code) std::fill_n(info, groups.size(g), Int(code));
    if (!bad) bad = -code;
  }
  return !check_arguments(name, {{bad, bad == 0}});
}

// The same for `count` problems of one shape; their number is the argument at `position`.
template <class Int>
bool check_batch(const RoutineName& name, int64_t position, int64_t count, Int* info,
                 std::initializer_list<ArgumentTest> tests) {
  if (check_arguments(name, {{position, count >= 0}})) return false;
  const int64_t code = check_arguments(name, tests);
  if (code) std::fill_n(info, count, Int(code));
  return !code;
}

}  // namespace dod
