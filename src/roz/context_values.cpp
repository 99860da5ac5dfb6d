// The matrix's values where variable blocks take them from: every block in full, by rows.
#include <algorithm>

#include "src/roz/needs.hpp"
#include "src/service/team.hpp"

namespace dod::roz {
namespace {

// Spreads the sparse rows of a matrix with variable blocks into dense storage, with zeros where a
// block has no entry. Each block row becomes one dense matrix by rows, in which a row runs through
// all its blocks before the next row starts. Threads share the block rows and write separate
// ranges, which a2l_row_start bounds. The finished array then takes the place of the context's
// a2l_values.
template <class T, class I>
void copy_block_row(const Context<I>& c, int64_t s, T* to) {
  const I *const blocks = c.store_u ? c.vbsr_blk_ptr : c.alt_blk_ptr,
                 *const number = c.store_u ? c.vbsr_blk_index : c.alt_blk_index,
                 *const start = c.vbsr_blk_start;
  const T* const values = static_cast<const T*>(c.a_values);
  std::fill(to + c.a2l_row_start[s], to + c.a2l_row_start[s + 1], T(0));
  to += c.a2l_row_start[s];
  for (int64_t row = start[s]; row < start[s + 1]; ++row) {
    // Runs on from block to block, so columns and blocks must both ascend within a row.
    int64_t k = c.a_row_ptr[row];
    const int64_t end = c.a_row_ptr[row + 1];
    for (int64_t q = blocks[s]; q < blocks[s + 1]; ++q) {
      const int64_t first = start[number[q]], behind = start[number[q] + 1];
      for (; k < end && c.a_col_index[k] < behind; ++k) {
        // For a block of columns 4 to 6, column 5 goes to position 1. An entry in front of the
        // block, such as column 2, is passed over.
        if (c.a_col_index[k] >= first) to[c.a_col_index[k] - first] = values[k];
      }
      to += behind - first;
    }
  }
}

template <class T, class I>
int32_t copy_values(Context<I>& c) {
  if (!c.is_vbsr) return kDone;
  const I *const blocks = c.store_u ? c.vbsr_blk_ptr : c.alt_blk_ptr, *const number =
                                                                          c.store_u
                                                                              ? c.vbsr_blk_index
                                                                              : c.alt_blk_index;
  const bool possible =
      has_arrays<I>(c, blocks, number, c.vbsr_blk_start, c.a2l_row_start, c.a_row_ptr,
                    c.a_col_index, static_cast<const T*>(c.a_values));
  if (!possible) return kBadInput;
  const int64_t bytes = (c.a2l_count + 1) * int64_t(sizeof(T));
  // One element more than needed, so that the size isn't zero for an empty matrix.
  Buffer<T> values = allocate<T>(c.a2l_count + 1);
  if (!values) return kNoMemory;
  // Counted before the old array is taken off, as both exist for a while and the peak has to
  // include them.
  c.bytes_now += bytes;
  c.bytes_peak = std::max(c.bytes_peak, c.bytes_now);
  const int threads = threads_for({.bytes = double(bytes)}, DOD_DOMAIN_ZAZIVE);
  split(c.n, threads, [&](Slice some) {
    for (int64_t s = some.start; s < some.start + some.length; ++s) {
      copy_block_row<T, I>(c, s, values.get());
    }
  });
  if (c.a2l_values) c.bytes_now -= bytes;  // the one before was as large
  // The context owns the array from here on.
  replace<I>(c, &Context<I>::a2l_values, static_cast<void*>(values.release()));
  return kDone;
}

}  // namespace
}  // namespace dod::roz

#define EXPORT(p, I, Context, kind, T, R)                          \
  int32_t dod_roz_##p##roz_copy_a2l_value_omp_##kind(Context* c) { \
    return dod::roz::copy_values<T, I>(*c);                        \
  }
DOD_ROZ_FOR_EACH(EXPORT)
