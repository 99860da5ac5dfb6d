// The plain road of products with dense vectors and matrices: the classic products on the handle's
// arrays, or on a matrix that was written out for such calls.
#include "src/sparse/product.hpp"

#include "src/sparse/entries.hpp"
#include "src/spblas/csr_product.hpp"

namespace dod::sparse {
namespace {

// With a general matrix whose diagonal consists of ones: each triangle brings them, one too many.
template <class T, class I>
void multiply_with_ones(const Csr<T, I>& a, char operation, T alpha, const Dense<const T>& b,
                        T beta, const Dense<T>& c) {
  dod::multiply<T, I>({operation, 't', 'l', 'u'}, a, alpha, b, beta, c);
  dod::multiply<T, I>({operation, 't', 'u', 'u'}, a, alpha, b, T{1}, c);
  dod::multiply<T, I>({'n', 'd', '_', 'u'}, a, -alpha, b, T{1}, c);
}

}  // namespace

template <class T, class I>
Status multiply(const Matrix<T, I>& a, const Use& use, T alpha, const Dense<const T>& b, T beta,
                const Dense<T>& c) {
  if (a.indices && !a.values) return kInvalid;
  const Variant& variant = use.variant;
  // The mirrored entries of a triangle would lie outside the matrix.
  if ((variant.type == 's' || variant.type == 'h') && a.rows != a.columns) return kInvalid;
  if (a.format == Format::kBsr) return kUnsupported;
  if (a.format == Format::kCoo) {
    const Matrix<T, I>* copy = csr_copy(a);
    return copy ? multiply(*copy, use, alpha, b, beta, c) : kNoMemory;
  }
  if (const Rows<T, I> rows = find_rows(a, variant); rows.matrix) {
    dod::multiply<T, I>(rows.variant(), rows.matrix->csr(), alpha, b, beta, c);
  } else if (is_indirect(variant) && variant.diagonal == 'u' && variant.type == 'g') {
    multiply_with_ones(a.csr(), variant.operation, alpha, b, beta, c);
  } else {
    dod::multiply<T, I>(variant, a.csr(), alpha, b, beta, c);
  }
  return kDone;
}

#define INSTANTIATE(w, I, p, T)                                                                \
  template Status multiply<T, I>(const Matrix<T, I>&, const Use&, T, const Dense<const T>&, T, \
                                 const Dense<T>&);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse
