// The letters of the matrix copies. They come as 32-bit integers, of which the low byte counts.
#pragma once

#include <cstdint>

namespace dod {

constexpr char small_letter(int32_t letter) { return char(letter | 0x20); }

constexpr bool is_row_major(int32_t ordering) { return small_letter(ordering) == 'r'; }
constexpr bool is_ordering(int32_t ordering) {
  return is_row_major(ordering) || small_letter(ordering) == 'c';
}

// In a sum, a letter that is none of the four stands for a transposed matrix.
constexpr bool is_transposed(int32_t trans) {
  return small_letter(trans) != 'n' && small_letter(trans) != 'r';
}
constexpr bool is_conjugated(int32_t trans) {
  return small_letter(trans) == 'r' || small_letter(trans) == 'c';
}
constexpr bool is_operation(int32_t trans) {
  return !is_transposed(trans) || small_letter(trans) == 't' || small_letter(trans) == 'c';
}

}  // namespace dod
