// Lines cut into parts that all have as much to read, kept for the products that repeat.
#pragma once

#include <algorithm>

#include "core/service/buffer.hpp"
#include "src/spblas/threads.hpp"

namespace dod::sparse {

struct Partition {
  int parts;
  bool is_even;  // whether no single line is more than one part should be
  Buffer<int64_t> starts;

  Range part(int index) const { return {starts[index], starts[index + 1] - starts[index]}; }
};

// length(line) is what there is to read, besides the line itself. Nothing without memory.
template <class Length>
std::optional<Partition> partition_of(int64_t lines, int parts, const Length& length) {
  Partition made{parts, true, allocate<int64_t>(parts + 1)};
  if (!made.starts) return std::nullopt;
  int64_t work = lines, longest = 0, before = 0;
  for (int64_t line = 0; line < lines; ++line) {
    work += length(line);
    longest = std::max<int64_t>(longest, length(line));
  }
  made.is_even = longest <= work / parts;
  int part = 0;
  for (int64_t line = 0; line < lines; ++line) {
    while (part < parts && before >= work * part / parts) made.starts[part++] = line;
    before += length(line) + 1;
  }
  std::fill(&made.starts[part], &made.starts[parts] + 1, lines);
  return made;
}

}  // namespace dod::sparse
