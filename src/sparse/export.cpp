// Plain CSR arrays of a handle: its own where it has them, else new ones.
#include <dod/sparse_convert.h>

#include "src/sparse/convert.hpp"
#include "src/sparse/transpose.hpp"

namespace dod::sparse {
namespace {

// op(A) as arrays that the handle keeps for the caller. Those that he has from an earlier call get
// the values of now.
template <class T, class I>
const Matrix<T, I>* lent(Handle<T, I>& handle, Operation operation) {
  const Matrix<T, I>& a = handle.matrix;
  // A CSC matrix already holds the rows of its transpose. So plain CSC and transposed CSR have to
  // turn, while plain CSR and transposed CSC don't: for the latter, true != true gives false.
  const bool turns = (operation != Operation::kPlain) != (a.format == Format::kCsc);
  const bool conjugates = operation == Operation::kConjugated;
  // Conjugating changes nothing in real values, so the handle's own arrays serve there.
  if (!turns && !(conjugates && kParts<T> == 2)) return &a;
  std::optional<Matrix<T, I>> made = turns ? transpose(a, conjugates) : to_csr(a, operation);
  if (!made) return nullptr;
  // Conjugated results have a slot of their own, so asking for one kind leaves the arrays lent for
  // the other alone.
  Matrix<T, I>& kept = handle.exported[conjugates];
  const int64_t entries = made->entries();
  // Arrays of another length can't take the new entries, so pointers from an earlier call don't
  // outlast a change in their number.
  if (!kept.own.starts || kept.entries() != entries) {
    kept = std::move(*made);
  } else {
    // Copying in place keeps the caller's earlier pointers good. Starts and indices are copied
    // too, as an equal count doesn't mean equal places.
    std::copy_n(made->starts, made->lines() + 1, kept.starts);
    std::copy_n(made->indices, entries, kept.indices);
    if (made->values) std::copy_n(made->values, entries, kept.values);
    kept.sorted = made->sorted;
  }
  return &kept;
}

// The outputs are written only on success; each failure returns before hand_out.
template <class T, class I>
Status export_csr(Handle<T, I>& handle, Operation operation, I& sorted, I& rows, I& columns,
                  I*& starts, I*& indices, T*& values, I& is_borrowed) {
  Matrix<T, I>& a = handle.matrix;
  const auto hand_out = [&](const Matrix<T, I>& from) {
    sorted = from.sorted;
    // Lines are the rows of the result: a 3 by 5 CSC matrix, lent for its transpose, gives 5 rows
    // and 3 columns.
    rows = I(from.lines());
    columns = I(from.line_length());
    starts = from.starts;
    indices = from.indices;
    values = from.values;
  };
  if (a.format == Format::kCsr || a.format == Format::kCsc) {
    // Only starts goes out, without ends, so each row has to end where the next one begins.
    if (const Status failure = close_up(a)) return failure;
    const Matrix<T, I>* const found = lent(handle, operation);
    if (!found) return kNoMemory;
    hand_out(*found);
    is_borrowed = 1;
    return kDone;
  }
  if (!a.has_values()) return kUnsupported;
  auto made = to_csr(a, operation);
  if (!made) return kNoMemory;
  hand_out(*made);
  // Giving up ownership lets the arrays outlive made. From here on they are the caller's, which
  // is_borrowed = 0 tells him.
  made->own.starts.release();
  made->own.indices.release();
  made->own.values.release();
  is_borrowed = 0;
  return kDone;
}

}  // namespace
}  // namespace dod::sparse

// The pointers become references in the call, so nulls have to be caught first.
#define EXPORT(w, I, p, T)                                                                        \
  int32_t dod_sparse_##p##_export_csr_data_##w(sparse_handle* a, int32_t operation, I* sorted,    \
                                               I* rows, I* columns, I** row_starts,               \
                                               I** column_indices, T** values, I* borrowed) {     \
    using namespace dod::sparse;                                                                  \
    if (!sorted || !rows || !columns || !row_starts || !column_indices || !values || !borrowed) { \
      return kMissing;                                                                            \
    }                                                                                             \
    return with_handle<T, I>(a, [&](auto& handle) {                                               \
      return export_csr<T, I>(handle, operation_of(operation), *sorted, *rows, *columns,          \
                              *row_starts, *column_indices, *values, *borrowed);                  \
    });                                                                                           \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)
