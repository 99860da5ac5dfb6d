// Products of sparse matrices that are sparse again.
#include <dod/sparse_products.h>

#include "src/sparse/stages.hpp"
#include "src/sparse/transpose.hpp"
#include "src/sparse/use.hpp"

namespace dod::sparse {
namespace {

// Completes c, the product of A and B with so many columns, as far as wanted.
template <class T, class I>
bool multiply(Wanted wanted, const Bsr<T, I>& a, const Bsr<T, I>& b, int64_t columns,
              CsrResult<T, I>& c, Arrays<T, I>& own) {
  // The callback's own c hides the outer one, so the kernel fills whatever complete_product hands
  // it for those rows and that pass. The captured a and b are only read.
  return complete_product(
      wanted, a, b, columns, c, own,
      [&](Range rows, Pass pass, const CsrResult<T, I>& c, const ColumnTable<I>& table) {
        core::bsr_multiply(a, b, rows, pass, c, table);
      });
}

// ---- Handles

template <class T, class I>
Status multiply(Operation operation, const Matrix<T, I>& a, const Matrix<T, I>& b,
                sparse_handle** handle) {
  // Both factors need one format and block size, because the format of A alone decides below how
  // the two are ordered, and the result takes its format and block size from A. COO has no lines
  // to multiply. Values are needed on both sides since a handle's product is made with kValues.
  if (a.format != b.format || a.format == Format::kCoo || !a.has_values() || !b.has_values() ||
      a.block_size != b.block_size) {
    return kUnsupported;
  }
  const bool plain = operation == Operation::kPlain;
  // With a 3 x 5 matrix A, the plain product has 3 rows and B needs 5; with A transposed it has 5
  // rows and B needs 3. A misfit is found here, before any work goes into a transpose.
  const int64_t rows = plain ? a.rows : a.columns;
  if ((plain ? a.columns : a.rows) != b.rows) return kInvalid;
  // When a transpose is made for this call, op owns its memory, and left or right below only point
  // into it. So op must outlive the product.
  const auto op = lines_of(a, operation);
  if (!op) return kNoMemory;
  // The columns of a product are the rows of its transpose, B^T op(A)^T.
  const bool by_columns = a.format == Format::kCsc;
  // With A of 2 x 3 and B of 3 x 4, both CSC, the lines of B form a 4 x 3 matrix and those of
  // op(A) a 3 x 2 one. Their product is 4 x 2, which is why the width passed below is rows, here
  // 2, and not b.columns.
  const Bsr<T, I> left = by_columns ? b.bsr() : op->lines, right = by_columns ? op->lines : b.bsr();
  // The shape given here is that of the product itself, even where its transpose is computed: the
  // result has the format of A, so the lines made are read as columns for CSC.
  return hand_over_product(a, b, rows, b.columns, handle, [&](auto& c, auto& own) {
    return multiply(Wanted::kValues, left, right, by_columns ? rows : b.columns, c, own);
  });
}

// ---- The caller's arrays

template <class T, class I>
Status multiply_arrays(const std::optional<Stage>& stage, const Bsr<T, I>& a, const Bsr<T, I>& b,
                       int64_t columns, int64_t base, T** val, I** indx, I** pntr) {
  // An unknown stage code arrives as an empty optional, so this test must come before stage is
  // dereferenced. Zero rows or columns pass; a block size below 1 doesn't.
  if (!stage || a.blocks.rows < 0 || columns < 0 || a.size < 1) return kInvalid;
  // A call with DOD_SPARSE_COUNTS needs only pntr. One with DOD_SPARSE_REST then requires that
  // *pntr is set, and makes columns and values for those row pointers.
  return make_arrays(*stage, base, val, indx, pntr,
                     [&](Wanted wanted, CsrResult<T, I>& c, Arrays<T, I>& own) {
                       return multiply(wanted, a, b, columns, c, own);
                     });
}

}  // namespace
}  // namespace dod::sparse

// The CSR function is the BSR one with blocks of size 1, where the order within a block doesn't
// matter. The interface gives only the rows of A and the columns of B, so factor() gets 0 for the
// inner sizes, and nothing further down may take those for real dimensions.
#define EXPORT(w, I, p, T)                                                                         \
  int32_t dod_sparse_##p##_csr__g_n_spmm_##w(                                                      \
      I rows, I columns, I a_base, const T* a_values, const I* a_columns, const I* a_starts,       \
      const I* a_ends, I b_base, const T* b_values, const I* b_columns, const I* b_starts,         \
      const I* b_ends, I c_base, T** c_values, I** c_columns, I** c_starts, int32_t stage) {       \
    return dod_sparse_##p##_bsr__g_n_spmm_##w(                                                     \
        rows, columns, a_base, a_values, a_columns, a_starts, a_ends, b_base, b_values, b_columns, \
        b_starts, b_ends, c_base, c_values, c_columns, c_starts, stage, 0, 0, 1);                  \
  }                                                                                                \
  int32_t dod_sparse_##p##_bsr__g_n_spmm_##w(                                                      \
      I rows, I columns, I a_base, const T* a_values, const I* a_columns, const I* a_starts,       \
      const I* a_ends, I b_base, const T* b_values, const I* b_columns, const I* b_starts,         \
      const I* b_ends, I c_base, T** c_values, I** c_columns, I** c_starts, int32_t stage,         \
      I a_by_columns, I b_by_columns, I block_size) {                                              \
    using namespace dod::sparse;                                                                   \
    const auto a =                                                                                 \
        factor(rows, 0, a_base, a_values, a_columns, a_starts, a_ends, block_size, a_by_columns);  \
    const auto b = factor(0, columns, b_base, b_values, b_columns, b_starts, b_ends, block_size,   \
                          b_by_columns);                                                           \
    return guarded([&] {                                                                           \
      return multiply_arrays(stage_of(stage), a, b, columns, c_base, c_values, c_columns,          \
                             c_starts);                                                            \
    });                                                                                            \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)

#define EXPORT_HANDLES(w, I)                                                                     \
  int32_t dod_sparse_spmm_##w(int32_t operation, const sparse_handle* a, const sparse_handle* b, \
                              sparse_handle** c) {                                               \
    using namespace dod::sparse;                                                                 \
    if (!a || !b || !c) return kMissing;                                                         \
    if (!is_operation(operation)) return kInvalid;                                               \
    return with_handle<I>(a, [&]<class T>(const Handle<T, I>& left) {                            \
      return with_handle<T, I>(b, [&](auto& right) {                                             \
        return multiply(operation_of(operation), left.matrix, right.matrix, c);                  \
      });                                                                                        \
    });                                                                                          \
  }
DOD_FOR_EACH_INDEX(EXPORT_HANDLES)
