// The product of a sparse matrix and its transpose: the upper triangle, sparse or dense.
#include "src/sparse/rank_k.hpp"

#include <dod/sparse_products.h>

#include "src/sparse/stages.hpp"
#include "src/sparse/use.hpp"

namespace dod::sparse {
namespace {

// The product for handles: a new sparse matrix with the upper triangle of op(A) times its
// transpose. factors_of provides both factors, and multiply_upper does the work once
// hand_over_product has given it a place for the result.
template <class T, class I>
Status syrk(Operation operation, const Matrix<T, I>& a, sparse_handle** handle) {
  if ((a.format != Format::kCsr && a.format != Format::kBsr) || !a.has_values()) {
    return kUnsupported;
  }
  const auto factors = factors_of(a, operation, true);
  if (!factors) return kNoMemory;
  // Counted in blocks, not in single rows. The product is square, so the same number serves for
  // its rows and its columns.
  const int64_t order = factors->left.blocks.rows;
  return hand_over_product(a, a, order, order, handle, [&](auto& c, auto& own) {
    return multiply_upper(Wanted::kValues, factors->left, factors->right, c, own);
  });
}

// All codes but these find the row pointers of an earlier call.
constexpr Stage own_stage_of(int32_t code) {
  // Counts alone begin anew and stop after the row pointers. The whole product and the pattern
  // begin anew, too, but want everything. Any other code wants everything as well and goes on from
  // the pointers that are there.
  if (code == DOD_SPARSE_COUNTS) return {true, Wanted::kCounts};
  return {code == DOD_SPARSE_WHOLE || code == DOD_SPARSE_PATTERN, Wanted::kAll};
}

// The product for plain arrays, which can be made in several calls. make_arrays decides from the
// stage what each multiplication has to find, and passes it on as `wanted`.
template <class T, class I>
Status syrk_arrays(const Stage& stage, const Bsr<T, I>& left, const Bsr<T, I>& right, int64_t base,
                   T** val, I** indx, I** pntr) {
  // The right factor is the left one turned, so its rows are the columns of the left one, and both
  // dimensions are checked here. Zero is allowed for them, but not for the size of a block.
  if (left.blocks.rows < 0 || right.blocks.rows < 0 || left.size < 1) return kInvalid;
  return make_arrays(stage, base, val, indx, pntr,
                     [&](Wanted wanted, CsrResult<T, I>& c, Arrays<T, I>& own) {
                       return multiply_upper(wanted, left, right, c, own);
                     });
}

// C = alpha op(A) op(A)^H + beta C.
template <class T, class I>
Status syrkd(Operation operation, const Matrix<T, I>& a, T alpha, T beta, T* c, bool by_rows,
             int64_t ldc) {
  // Unlike the sparse product, this one takes no blocks, so that each entry of the factors below
  // is a single element.
  if (a.format != Format::kCsr || !a.has_values()) return kUnsupported;
  const auto factors = factors_of(a, operation, true);
  if (!factors) return kNoMemory;
  // These only refer to the factors, which have to live until all rows are done.
  const Csr<T, I>&left = factors->left.blocks, &right = factors->right.blocks;
  const int64_t order = left.rows;
  const Dense<T> result{c, ldc, by_rows, order, order};
  const Upper<I> upper{nullptr, ascends(right)};
  // Besides the products of entries, every element of the result costs a step, and only half of
  // both falls into the upper triangle. With 3e6 for the products and an order of 1000, that makes
  // (3e6 + 1e6) / 2 = 2e6, which decides how many threads are worth it.
  const double work = (sampled_work(left, right) + double(order) * double(order)) / 2;
  // A function that makes the function for a range of rows. The inner one needs no room of its own
  // and refers to what is shared; each range writes its own rows of the result.
  const auto start = [&] {
    return [&](Range rows) {
      core::csr_multiply_dense_upper(left, right, upper, rows, alpha, beta, result);
    };
  };
  for_rows(left, threads_for_entries(work), start, rows_together(result));
  return kDone;
}

}  // namespace
}  // namespace dod::sparse

// The functions for arrays get the matrix and its transpose from the caller, each with its own
// base, and the operation only decides which stands on the left. For 3 rows and 5 columns, the
// plain product has order 3 and the other has order 5. CSR is passed on as BSR with blocks of size
// 1, where the order of elements within a block makes no difference. In the dense product, missing
// pointers are reported before invalid numbers, and any layout but DOD_SPARSE_BY_COLUMNS counts as
// by rows.
#define EXPORT(w, I, p, T)                                                                         \
  int32_t dod_sparse_##p##_csr__g_n_syrk_##w(                                                      \
      int32_t stage, int32_t operation, I rows, I columns, int32_t a_base, const T* a_values,      \
      const I* a_columns, const I* a_starts, const I* a_ends, int32_t at_base, const T* at_values, \
      const I* at_columns, const I* at_starts, const I* at_ends, int32_t c_base, T** c_values,     \
      I** c_columns, I** c_starts) {                                                               \
    return dod_sparse_##p##_bsr__g_n_syrk_##w(                                                     \
        stage, operation, rows, columns, a_base, a_values, a_columns, a_starts, a_ends, at_base,   \
        at_values, at_columns, at_starts, at_ends, c_base, c_values, c_columns, c_starts, 0, 1);   \
  }                                                                                                \
  int32_t dod_sparse_##p##_bsr__g_n_syrk_##w(                                                      \
      int32_t stage, int32_t operation, I rows, I columns, int32_t a_base, const T* a_values,      \
      const I* a_columns, const I* a_starts, const I* a_ends, int32_t at_base, const T* at_values, \
      const I* at_columns, const I* at_starts, const I* at_ends, int32_t c_base, T** c_values,     \
      I** c_columns, I** c_starts, I by_columns, I block_size) {                                   \
    using namespace dod::sparse;                                                                   \
    const auto a = factor(rows, columns, a_base != 0, a_values, a_columns, a_starts, a_ends,       \
                          block_size, by_columns);                                                 \
    const auto turned = factor(columns, rows, at_base != 0, at_values, at_columns, at_starts,      \
                               at_ends, block_size, by_columns);                                   \
    return guarded([&] {                                                                           \
      const bool plain = operation == DOD_SPARSE_PLAIN;                                            \
      return syrk_arrays(own_stage_of(stage), plain ? a : turned, plain ? turned : a, c_base != 0, \
                         c_values, c_columns, c_starts);                                           \
    });                                                                                            \
  }                                                                                                \
  int32_t dod_sparse_##p##_syrkd_##w(int32_t operation, const sparse_handle* a, T alpha, T beta,   \
                                     T* c, int32_t layout, I ldc) {                                \
    using namespace dod::sparse;                                                                   \
    if (!a || !c) return kMissing;                                                                 \
    if (!is_operation(operation) || ldc < 0) return kInvalid;                                      \
    return with_handle<T, I>(a, [&](auto& handle) {                                                \
      return syrkd<T, I>(operation_of(operation), handle.matrix, alpha, beta, c,                   \
                         layout != DOD_SPARSE_BY_COLUMNS, ldc);                                    \
    });                                                                                            \
  }
// Each combination of value type and index type gets its own three functions. The sparse product
// of handles comes after this, once for each index type only, since the value type is found from
// the handle.
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)

#define EXPORT_HANDLES(w, I)                                                                  \
  int32_t dod_sparse_syrk_##w(int32_t operation, const sparse_handle* a, sparse_handle** c) { \
    using namespace dod::sparse;                                                              \
    if (!a || !c) return kMissing;                                                            \
    if (!is_operation(operation)) return kInvalid;                                            \
    return with_handle<I>(                                                                    \
        a, [&](auto& handle) { return syrk(operation_of(operation), handle.matrix, c); });    \
  }
DOD_FOR_EACH_INDEX(EXPORT_HANDLES)
