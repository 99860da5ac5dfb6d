// Makes handles of the caller's arrays, and destroys them.
#include "src/sparse/handle.hpp"

#include "src/spblas/threads.hpp"

namespace dod::sparse {
namespace {

// Whether all entries of a COO matrix lie in it: who brings them into rows writes where they say.
template <class T, class I>
bool lies_inside(const Matrix<T, I>& coo) {
  // The threads share this flag. It only ever changes from true to false, so it doesn't matter
  // which thread stores first, and relaxed order is enough. A matrix without entries leaves it
  // true and passes.
  std::atomic<bool> yes = true;
  split(coo.coo_entries, threads_for_entries(double(coo.coo_entries)), [&](Slice mine) {
    // Each slice gathers its result in a local and touches the shared flag only when it has found
    // an entry outside, so threads don't contend for the flag in the usual case.
    bool all = true;
    for (int64_t i = mine.start; i < mine.start + mine.length; ++i) {
      // The base is 64 bits wide, so the subtraction can't overflow for narrower indices. With
      // base 1 and 3 rows, a stored row 3 becomes 2 and passes, while a stored 0 becomes -1 and
      // fails.
      const int64_t row = coo.starts[i] - coo.base, column = coo.indices[i] - coo.base;
      all &= row >= 0 && row < coo.rows && column >= 0 && column < coo.columns;
    }
    if (!all) yes.store(false, std::memory_order_relaxed);
  });
  return yes.load(std::memory_order_relaxed);
}

// The four exported creators end here. The checks go from arguments to pointers to the contents of
// the arrays, as each step relies on the one before. *handle is written only on success; after a
// failure it still holds what the caller had in it.
template <class T, class I>
Status create(sparse_handle** handle, Matrix<T, I>&& made) {
  if (!handle) return kMissing;
  // Formats other than COO leave coo_entries at 0, and those other than BSR leave block_size at 1,
  // so one test serves them all.
  if (made.base < 0 || made.base > 1 || made.rows < 0 || made.columns < 0 || made.block_size < 1 ||
      made.coo_entries < 0) {
    return kInvalid;
  }
  const bool is_coo = made.format == Format::kCoo;
  // This is how many elements starts must have. A CSC matrix of 5 rows and 3 columns needs 3, but
  // a COO matrix with 7 entries needs 7, one row index for each.
  const int64_t lines = is_coo ? made.coo_entries : made.lines();
  // This has to come before entries() below, which may read both arrays to count.
  if (lines > 0 && (!made.starts || !made.ends)) return kMissing;
  // For pointers that are compared, but never followed.
  static I nowhere = 0;
  // Both placeholders are static because handles keep their addresses long after this call. All
  // matrices of the same element and index type share them, so nothing may be written there.
  static T nothing = {};
  if (lines == 0) made.starts = made.ends = &nowhere;
  // Without entries a matrix has values, too, whatever its arrays are.
  if ((!made.indices || !made.values) && made.entries() == 0) {
    // Both pointers are replaced even if just one is null. A null values would otherwise make
    // has_values() false, as if only the places were known.
    made.indices = &nowhere;
    made.values = &nothing;
  }
  // From here on a null indices means that there are entries without places. Null values are let
  // through: such a matrix has places only, and has_values() tells so.
  if (!made.indices) return kMissing;
  // This reads every entry, so it comes after the checks for null, and its time grows with the
  // number of entries.
  if (is_coo && !lies_inside(made)) return kInvalid;
  // No array is copied here: own stays empty and the handle points into the caller's memory, which
  // has to remain while the handle uses it. If the allocation throws, guarded() in the exports
  // turns that into kNoMemory.
  return hand_over(std::move(made), handle);
}

}  // namespace
}  // namespace dod::sparse

// The braces fill the fields of Matrix by position, so their order must follow the struct. COO
// spells out block size 1 and false just to reach coo_entries, and gives its row indices as both
// starts and ends, which satisfies the check for null. BSR tests the layout first, because only a
// bool of it is passed on and an unknown value would then look like blocks by rows.
#define EXPORT(w, I, p, T)                                                                         \
  int32_t dod_sparse_##p##_create_csr_##w(sparse_handle** handle, int32_t base, I rows, I columns, \
                                          I* row_starts, I* row_ends, I* column_indices,           \
                                          T* values) {                                             \
    using namespace dod::sparse;                                                                   \
    return guarded([&] {                                                                           \
      return create<T, I>(handle, {Format::kCsr, rows, columns, base, row_starts, row_ends,        \
                                   column_indices, values});                                       \
    });                                                                                            \
  }                                                                                                \
  int32_t dod_sparse_##p##_create_csc_##w(sparse_handle** handle, int32_t base, I rows, I columns, \
                                          I* column_starts, I* column_ends, I* row_indices,        \
                                          T* values) {                                             \
    using namespace dod::sparse;                                                                   \
    return guarded([&] {                                                                           \
      return create<T, I>(handle, {Format::kCsc, rows, columns, base, column_starts, column_ends,  \
                                   row_indices, values});                                          \
    });                                                                                            \
  }                                                                                                \
  int32_t dod_sparse_##p##_create_coo_##w(sparse_handle** handle, int32_t base, I rows, I columns, \
                                          I entries, I* row_indices, I* column_indices,            \
                                          T* values) {                                             \
    using namespace dod::sparse;                                                                   \
    return guarded([&] {                                                                           \
      return create<T, I>(handle, {Format::kCoo, rows, columns, base, row_indices, row_indices,    \
                                   column_indices, values, 1, false, entries});                    \
    });                                                                                            \
  }                                                                                                \
  int32_t dod_sparse_##p##_create_bsr_##w(                                                         \
      sparse_handle** handle, int32_t base, int32_t block_layout, I rows, I columns, I block_size, \
      I* row_starts, I* row_ends, I* column_indices, T* values) {                                  \
    using namespace dod::sparse;                                                                   \
    if (!is_layout(block_layout)) return kInvalid;                                                 \
    return guarded([&] {                                                                           \
      return create<T, I>(                                                                         \
          handle, {Format::kBsr, rows, columns, base, row_starts, row_ends, column_indices,        \
                   values, block_size, block_layout == DOD_SPARSE_BY_COLUMNS});                    \
    });                                                                                            \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)

#define EXPORT_DESTROY(w, I)                                            \
  int32_t dod_sparse_destroy_##w(sparse_handle* handle) {               \
    if (!handle) return dod::sparse::kDone;                             \
    if (handle->index_bytes != sizeof(I)) return dod::sparse::kInvalid; \
    delete handle;                                                      \
    return dod::sparse::kDone;                                          \
  }
DOD_FOR_EACH_INDEX(EXPORT_DESTROY)
