// Products of sparse matrices into a dense one.
#include <dod/sparse_products.h>

#include "src/sparse/stages.hpp"
#include "src/sparse/transpose.hpp"
#include "src/sparse/use.hpp"
#include "src/spblas/result.hpp"

namespace dod::sparse {
namespace {

// C = alpha A B + beta C.
template <class T, class I>
void multiply_dense(T alpha, const Bsr<T, I>& a, const Bsr<T, I>& b, T beta, const Dense<T>& c) {
  // An empty result ends here, before anything is sampled and without touching C. The exported
  // block and CSR products have no size check of their own, so this is where they stop.
  if (c.rows <= 0 || c.columns <= 0) return;
  // Multiplying two blocks takes size cubed multiplications, so the figure for the block patterns
  // is scaled by that: with blocks of 3 it counts 27 times.
  const double products = sampled_work(a.blocks, b.blocks) * double(a.size * a.size * a.size);
  // The elements of C count towards the threads too, since beta applies to them even where few
  // products fall. add_products still gets the products alone.
  const int threads = threads_for_entries(products + double(c.rows) * double(c.columns));
  add_products(products, threads, alpha, a, b, beta, c);
}

// One factor with its operation still to be applied. It only refers to the matrix, which must
// outlive it. For BSR both counts are in blocks, not elements. Anything but kPlain swaps them: a
// stored 4 by 7 matrix has 7 rows and 4 columns here.
template <class T, class I>
struct Operand {
  const Matrix<T, I>& matrix;
  Operation operation;
  int64_t rows() const { return operation == Operation::kPlain ? matrix.rows : matrix.columns; }
  int64_t columns() const { return operation == Operation::kPlain ? matrix.columns : matrix.rows; }
};

// C = alpha op(A) op(B) + beta C.
template <class T, class I>
Status multiply_dense(T alpha, const Operand<T, I>& a, const Operand<T, I>& b, T beta, T* c,
                      bool by_rows, int64_t ldc) {
  const Format format = a.matrix.format;
  // Both factors must have the same format because one branch below takes the lines of both as
  // rows, or those of both as columns.
  if (format != b.matrix.format || format == Format::kCoo || !a.matrix.has_values() ||
      !b.matrix.has_values()) {
    return kUnsupported;
  }
  // Blocks lie by rows where all counts from 0, and by columns where it counts from 1.
  const auto is_usual = [](const Matrix<T, I>& m) {
    // With base 0 blocks_by_columns must be false, with base 1 true; the other two pairs are
    // refused. Other formats pass whatever the flag says.
    return m.format != Format::kBsr || m.blocks_by_columns == (m.base == 1);
  };
  if (!is_usual(a.matrix) || !is_usual(b.matrix)) return kUnsupported;
  // This compares counts of blocks and comes before the block sizes are compared. So 4 block
  // columns of size 2 against 2 block rows of size 4 give kInvalid, not kUnsupported, though both
  // span 8 elements.
  if (a.columns() != b.rows()) return kInvalid;
  const int64_t size = a.matrix.block_size;
  if (size != b.matrix.block_size) return kUnsupported;
  // The operations are dealt with here, so that only a plain product of lines remains. Both
  // results have to live until the multiplication is done.
  const auto left = lines_of(a.matrix, a.operation), right = lines_of(b.matrix, b.operation);
  if (!left || !right) return kNoMemory;
  const Dense<T> result{c, ldc, by_rows, a.rows() * size, b.columns() * size};
  // Swapping the dimensions and flipping the order describes the same memory as the transpose.
  // With ldc 10, element (1, 2) by rows lies at 12, and so does (2, 1) by columns.
  if (format == Format::kCsc) {
    // The columns of a matrix are the rows of its transpose, and that of C is op(B)^T op(A)^T.
    const Dense<T> turned{c, ldc, !by_rows, result.columns, result.rows};
    multiply_dense(alpha, right->lines, left->lines, beta, turned);
  } else {
    multiply_dense(alpha, left->lines, right->lines, beta, result);
  }
  return kDone;
}

// Triangular, symmetric and other special readings of a matrix are refused, and so is a diagonal
// that isn't taken as stored.
bool is_general(const sparse_descr& descr) {
  return descr.type == DOD_SPARSE_GENERAL && descr.diag == DOD_SPARSE_STORED;
}

}  // namespace
}  // namespace dod::sparse

// The CSR product is the BSR one with blocks of size 1. Callers of these two don't pass the inner
// dimension, so A gets 0 columns and B 0 rows; the size of C comes from the outer ones times
// block_size. The product of handles checks pointers first, then layout and operations, then
// descriptors, and only then opens the handles. The operands refer to matrices in them, so the
// product runs inside both callbacks.
#define EXPORT(w, I, p, T)                                                                         \
  int32_t dod_sparse_##p##_csr_ng_n_spmmd_##w(                                                     \
      I rows, I columns, I a_base, const T* a_values, const I* a_columns, const I* a_starts,       \
      const I* a_ends, I b_base, const T* b_values, const I* b_columns, const I* b_starts,         \
      const I* b_ends, T* c, int32_t layout, I ldc, T alpha, T beta) {                             \
    return dod_sparse_##p##_bsr_ng_n_spmmd_##w(                                                    \
        rows, columns, a_base, a_values, a_columns, a_starts, a_ends, b_base, b_values, b_columns, \
        b_starts, b_ends, c, layout, ldc, alpha, beta, 0, 0, 1);                                   \
  }                                                                                                \
  int32_t dod_sparse_##p##_bsr_ng_n_spmmd_##w(                                                     \
      I rows, I columns, I a_base, const T* a_values, const I* a_columns, const I* a_starts,       \
      const I* a_ends, I b_base, const T* b_values, const I* b_columns, const I* b_starts,         \
      const I* b_ends, T* c, int32_t layout, I ldc, T alpha, T beta, I a_by_columns,               \
      I b_by_columns, I block_size) {                                                              \
    using namespace dod::sparse;                                                                   \
    const int64_t size = block_size;                                                               \
    const auto a =                                                                                 \
        factor(rows, 0, a_base, a_values, a_columns, a_starts, a_ends, size, a_by_columns);        \
    const auto b =                                                                                 \
        factor(0, columns, b_base, b_values, b_columns, b_starts, b_ends, size, b_by_columns);     \
    multiply_dense<T, I>(alpha, a, b, beta,                                                        \
                         {c, ldc, layout == DOD_SPARSE_BY_ROWS, rows * size, columns * size});     \
    return kDone;                                                                                  \
  }                                                                                                \
  int32_t dod_sparse_##p##_sp2md_##w(int32_t a_operation, sparse_descr a_descr,                    \
                                     const sparse_handle* a, int32_t b_operation,                  \
                                     sparse_descr b_descr, const sparse_handle* b, T alpha,        \
                                     T beta, T* c, int32_t layout, I ldc) {                        \
    using namespace dod::sparse;                                                                   \
    if (!a || !b || !c) return kMissing;                                                           \
    if (!is_layout(layout) || ldc < 0) return kInvalid;                                            \
    if (!is_operation(a_operation) || !is_operation(b_operation)) return kInvalid;                 \
    if (!is_general(a_descr) || !is_general(b_descr)) return kUnsupported;                         \
    return with_handle<T, I>(a, [&](auto& left) {                                                  \
      return with_handle<T, I>(b, [&](auto& right) {                                               \
        return multiply_dense<T, I>(alpha, {left.matrix, operation_of(a_operation)},               \
                                    {right.matrix, operation_of(b_operation)}, beta, c,            \
                                    layout == DOD_SPARSE_BY_ROWS, ldc);                            \
      });                                                                                          \
    });                                                                                            \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)
