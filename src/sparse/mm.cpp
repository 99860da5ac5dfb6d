// C = alpha op(A) B + beta C for a handle, and the preparation for such calls.
#include <dod/sparse_mm.h>

#include "src/sparse/bsr_product.hpp"
#include "src/sparse/entries.hpp"
#include "src/sparse/prepare.hpp"
#include "src/sparse/product.hpp"
#include "src/sparse/use.hpp"

namespace dod::sparse {
namespace {

// Here a symmetric matrix is always read from a triangle.
Meaning with_triangle(Meaning meaning) {
  // One triangle has to be named, so kAll becomes the upper one. The meaning came by value, and
  // the caller's own stays as it was. Calls and their preparation both pass through here, so they
  // agree on the triangle.
  if (meaning.part == Part::kAll) meaning.part = Part::kUpper;
  return meaning;
}

// Sizes are in elements, not blocks: op(A) is rows by inner, b holds inner by columns and c rows
// by columns.
template <class T, class I>
Status mm(Operation operation, T alpha, const Matrix<T, I>& a, const Meaning& meaning, bool by_rows,
          const T* b, int64_t columns, int64_t ldb, T beta, T* c, int64_t ldc) {
  int64_t rows = a.rows * a.block_size, inner = a.columns * a.block_size;
  // For example, 3 by 5 blocks of size 2 give rows = 6 and inner = 10, and a transposed call swaps
  // them to 10 and 6. A symmetric or Hermitian matrix is square, so its shape is the same either
  // way.
  if (operation != Operation::kPlain && !is_symmetric(meaning)) std::swap(rows, inner);
  // A vector lies the same either way; by columns is the faster kernel.
  by_rows &= columns > 1 || ldb > 1 || ldc > 1;
  return multiply<T, I>(a, use_of<T>(a.format, operation, with_triangle(meaning)), alpha,
                        {b, ldb, by_rows, inner, columns}, beta, {c, ldc, by_rows, rows, columns});
}

}  // namespace

// Rows gather faster than they scatter, so that what scatters is written out.
template <class T, class I>
Status prepare_product(Matrix<T, I>& a, const Hint& hint, bool keeps_copies) {
  if (!a.has_values()) return kInvalid;
  if (a.format == Format::kCoo) {
    // The copy goes through the same steps as a matrix that came as CSR. It is asked for before
    // keeps_copies is looked at.
    Matrix<T, I>* const copy = get_csr_copy(a);
    return copy ? prepare_product(*copy, hint, keeps_copies) : kNoMemory;
  }
  const Variant variant = use_of<T>(a.format, hint.operation, hint.meaning).variant;
  // Entries mirrored across the diagonal need a square matrix. This is tested even where nothing
  // is to be kept.
  if (mirrors(variant) && a.rows != a.columns) return kInvalid;
  if (!keeps_copies || !is_indirect(variant)) return kDone;
  // Of blocks, triangles and unit diagonals are walked through as they stand.
  const bool serves =
      a.format != Format::kBsr || (variant.diagonal != OnDiagonal::kOnes &&
                                   (mirrors(variant) || variant.structure == Structure::kGeneral));
  // Of what passed the tests above, a BSR matrix with a unit diagonal ends here as done with
  // nothing made, while a CSR one with the same variant asks for its rows. Only a failure to get
  // them is an error.
  return !serves || get_rows(a, variant) ? kDone : kNoMemory;
}

template <class T, class I>
Status prepare_mm(Matrix<T, I>& a, const Hint& hint, bool keeps_copies) {
  Hint read = hint;
  read.meaning = with_triangle(hint.meaning);
  return prepare_product(a, read, keeps_copies);
}

#define INSTANTIATE(w, I, p, T)                                            \
  template Status prepare_product<T, I>(Matrix<T, I>&, const Hint&, bool); \
  template Status prepare_mm<T, I>(Matrix<T, I>&, const Hint&, bool);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse

// The codes must be tested before they are translated: operation_of would take an unknown one for
// transposed, and meaning_of an unknown type for general. Zero columns are invalid here, not an
// empty product.
#define EXPORT(w, I, p, T)                                                                   \
  int32_t dod_sparse_##p##_mm_##w(int32_t operation, T alpha, const sparse_handle* a,        \
                                  sparse_descr descr, int32_t layout, const T* b, I columns, \
                                  I ldb, T beta, T* c, I ldc) {                              \
    using namespace dod::sparse;                                                             \
    if (!a || !b || !c) return kMissing;                                                     \
    if (!is_operation(operation) || !is_valid(descr)) return kInvalid;                       \
    if (!is_layout(layout) || ldb < 0 || ldc < 0 || columns <= 0) return kInvalid;           \
    return with_handle<T, I>(a, [&](auto& handle) {                                          \
      return mm<T, I>(operation_of(operation), alpha, handle.matrix, meaning_of(descr),      \
                      layout == DOD_SPARSE_BY_ROWS, b, columns, ldb, beta, c, ldc);          \
    });                                                                                      \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)
