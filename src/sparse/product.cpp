// The plain road of products with dense vectors and matrices: the classic products on the handle's
// arrays, or on a matrix that was written out for such calls.
#include "src/sparse/product.hpp"

#include "src/sparse/entries.hpp"
#include "src/spblas/bsr_product.hpp"
#include "src/spblas/coo.hpp"
#include "src/spblas/csr_product.hpp"

namespace dod::sparse {
namespace {

// With a general matrix whose diagonal consists of ones: each triangle brings them, one too many.
template <class T>
void multiply_with_ones(const auto& a, Variant variant, T alpha, const Dense<const T>& b, T beta,
                        const Dense<T>& c) {
  variant.structure = Structure::kTriangular;
  variant.part = Part::kLower;
  dod::multiply(variant, a, alpha, b, beta, c);
  variant.part = Part::kUpper;
  dod::multiply(variant, a, alpha, b, T{1}, c);
  const Variant identity{.structure = Structure::kDiagonal, .diagonal = OnDiagonal::kOnes};
  dod::multiply(identity, a, -alpha, b, T{1}, c);
}

// stored(matrix) gives the arrays as the classic products take them.
template <class T, class I, class Stored>
void multiply_stored(const Matrix<T, I>& a, const Variant& variant, T alpha,
                     const Dense<const T>& b, T beta, const Dense<T>& c, const Stored& stored) {
  if (const Rows<T, I> rows = find_rows(a, variant); rows.matrix) {
    dod::multiply(rows.variant(), stored(*rows.matrix), alpha, b, beta, c);
  } else if (variant.structure == Structure::kGeneral && variant.diagonal == OnDiagonal::kOnes) {
    multiply_with_ones(stored(a), variant, alpha, b, beta, c);
  } else {
    dod::multiply(variant, stored(a), alpha, b, beta, c);
  }
}

}  // namespace

template <class T, class I>
Status multiply(const Matrix<T, I>& a, const Use& use, T alpha, const Dense<const T>& b, T beta,
                const Dense<T>& c) {
  if (!a.has_values()) return kInvalid;
  const Variant& variant = use.variant;
  // The mirrored entries of a triangle would lie outside the matrix.
  if (mirrors(variant) && a.rows != a.columns) return kInvalid;
  if (a.format == Format::kCoo) {
    if (const Matrix<T, I>* const copy = csr_copy(a))
      return multiply(*copy, use, alpha, b, beta, c);
    multiply_stored(a, variant, alpha, b, beta, c, [](const auto& from) { return from.coo(); });
    return kDone;
  }
  if (a.format != Format::kBsr) {
    multiply_stored(a, variant, alpha, b, beta, c, [](const auto& from) { return from.csr(); });
    return kDone;
  }
  // Blocks on the diagonal are transposed where they stand, by reading their elements the other
  // way.
  const bool turns = variant.transposed && gathers(variant);
  Variant read = variant;
  if (turns) read.transposed = false;
  multiply_stored(a, read, alpha, b, beta, c, [&](const auto& from) {
    Bsr<T, I> blocks = from.bsr();
    blocks.by_rows = blocks.by_rows != turns;
    blocks.whole_diagonal = use.whole_diagonal;
    return blocks;
  });
  return kDone;
}

#define INSTANTIATE(w, I, p, T)                                                                \
  template Status multiply<T, I>(const Matrix<T, I>&, const Use&, T, const Dense<const T>&, T, \
                                 const Dense<T>&);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse
