// Sums of sparse matrices.
#include <dod/sparse_products.h>

#include "src/sparse/transpose.hpp"
#include "src/sparse/use.hpp"
#include "src/spblas/result.hpp"

namespace dod::sparse {
namespace {

// C = alpha op(A) + B.
template <class T, class I>
Status add(Operation operation, const Handle<T, I>& a_handle, T alpha, const Matrix<T, I>& b,
           sparse_handle** handle) {
  const Matrix<T, I>& a = a_handle.matrix;
  // Both matrices must already have the same format and block size, since nothing is converted
  // here. The order of elements within the blocks may differ.
  if (a.format != b.format || (a.format != Format::kCsr && a.format != Format::kBsr) ||
      !a.has_values() || !b.has_values() || a.block_size != b.block_size) {
    return kUnsupported;
  }
  const bool turned = operation != Operation::kPlain;
  // Transposing swaps the sides: a 3 x 5 matrix A can be added to a 5 x 3 matrix B, as its 3 rows
  // match the columns and its 5 columns the rows.
  if ((turned ? a.rows : a.columns) != b.columns || (turned ? a.columns : a.rows) != b.rows) {
    return kInvalid;
  }
  const auto op = lines_of(a, operation);
  if (!op) return kNoMemory;

  const Csr<T, I> left = b.csr(), right = op->lines.blocks;
  // Finding an entry's place takes a few times as long as multiplying it.
  const double entries = double(a.entries() + b.entries());
  // An estimate of the work, in floating point so that the product cannot overflow. 1000 entries,
  // 4 elements each and 100 rows give 4 * 1000 * 5 + 100 = 20100.
  const int threads = threads_for_entries(4 * entries * double(b.elements() + 1) + double(b.rows));
  // The most entries a row of C can have, reached when no column occurs in both: rows of 3 and 4
  // entries give at most 7.
  const auto bound = [=](int64_t row) { return left.length(row) + right.length(row); };
  Arrays<T, I> arrays;
  // The bases are combined bitwise, so C counts from one only if both matrices do.
  CsrResult<T, I> c{nullptr, nullptr, nullptr, true, a.base & b.base};
  const auto kernel = [&](Range rows, Pass pass, const CsrResult<T, I>& c,
                          const ColumnTable<I>& table) {
    core::bsr_add(b.bsr(), alpha, op->lines, rows, pass, c, table);
  };
  // The caller's handle is still untouched if this fails.
  if (!complete_rows(Wanted::kValues, left, ColumnTable<I>::kAny, b.elements(), threads, c, arrays,
                     bound, kernel)) {
    return kNoMemory;
  }
  Matrix<T, I> made = owning(b.format, b.rows, b.columns, c.base, std::move(arrays));
  made.block_size = b.block_size;
  // If one matrix stores its blocks by rows and the other by columns, C stores them by rows.
  made.blocks_by_columns = a.blocks_by_columns && b.blocks_by_columns;
  made.sorted = true;
  const Status status = hand_over(std::move(made), handle);
  (*handle)->keeps_copies = a_handle.keeps_copies;
  return status;
}

}  // namespace
}  // namespace dod::sparse

// Missing pointers are reported before a bad operation. The nested calls resolve A first and then
// B, both for the same value and index type, and the inner status is what the caller gets.
#define EXPORT(w, I, p, T)                                                             \
  int32_t dod_sparse_##p##_add_##w(int32_t operation, const sparse_handle* a, T alpha, \
                                   const sparse_handle* b, sparse_handle** c) {        \
    using namespace dod::sparse;                                                       \
    if (!a || !b || !c) return kMissing;                                               \
    if (!is_operation(operation)) return kInvalid;                                     \
    return with_handle<T, I>(a, [&](auto& left) {                                      \
      return with_handle<T, I>(b, [&](auto& right) {                                   \
        return add<T, I>(operation_of(operation), left, alpha, right.matrix, c);       \
      });                                                                              \
    });                                                                                \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)
