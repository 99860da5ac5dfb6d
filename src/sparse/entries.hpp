// General matrices that stand for what calls make of others: the transpose, a symmetric matrix with
// both triangles.
#pragma once

#include "core/spblas/terms.hpp"
#include "src/sparse/bsr_product.hpp"
#include "src/sparse/convert.hpp"
#include "src/sparse/transpose.hpp"

namespace dod::sparse {

// Rows of a general matrix that stand for what a call makes of another one, or for its conjugate.
template <class T, class I>
struct Rows {
  const Matrix<T, I>* matrix;  // null when there are none
  bool conjugated;

  Variant variant() const { return {.conjugated = conjugated}; }
};

// Products of these uses have to scatter, or to walk through the entries more than once.
constexpr bool is_indirect(const Variant& v) {
  return scatters(v) || (v.structure == Structure::kGeneral && v.diagonal == OnDiagonal::kOnes);
}

// The matrix itself, as its rows stand.
constexpr bool is_plain(const Variant& v) {
  return v.structure == Structure::kGeneral && !is_indirect(v);
}

// One matrix serves a use and its conjugate.
constexpr Use unconjugated(Variant v) {
  v.transposed = !gathers(v);
  v.conjugated = false;
  return {v};
}

// What a matrix stands for under an unconjugated use, in any format but COO.
template <class T, class I>
std::optional<Matrix<T, I>> written_out(const Matrix<T, I>& from, const Variant& variant) {
  const bool turned = variant.transposed;
  if (variant.structure == Structure::kGeneral && variant.diagonal != OnDiagonal::kOnes) {
    return turned ? transpose(from) : copy_of_lines(from);
  }
  if (from.format == Format::kBsr) return both_triangles(from, variant);
  const Csr<T, I> a = from.csr();
  const Terms terms(variant, a.diagonal_rows());
  const bool mirrored = mirrors(variant);
  const Conjugation<T> mirror(variant.structure == Structure::kHermitian);
  const auto deliver = [&](Worker worker, const auto& put) {
    const Range lines = rows_of(a, worker);
    for (int64_t i = lines.start; i < lines.end(); ++i) {
      const Range counted = terms.columns(i);
      const bool has_one = i < terms.unit_diagonal;
      if (has_one) put(i, i, T{1});
      for (int64_t entry = a.begin(i); entry < a.end(i); ++entry) {
        const int64_t j = a.column(entry);
        if (!within(counted, j) || (has_one && i == j)) continue;
        const T value = a.val[entry];
        put(turned ? j : i, turned ? i : j, value);
        if (mirrored && i != j) put(j, i, mirror(value));
      }
    }
  };
  const int64_t rows = turned ? a.columns : a.rows, columns = turned ? a.rows : a.columns;
  const int64_t entries = from.entries() * (mirrored ? 2 : 1) + terms.unit_diagonal;
  Arrays<T, I> made =
      collect<T, I>(rows, entries, from.base, threads_for_entries(double(entries)), deliver);
  if (!made) return std::nullopt;
  return owning(Format::kCsr, rows, columns, from.base, std::move(made));
}

// The rows for a use of a CSR or CSC matrix: itself where they are, else those that optimize has
// written out.
template <class T, class I>
Rows<T, I> find_rows(const Matrix<T, I>& a, const Variant& v) {
  if (is_plain(v)) return {&a, v.conjugated};
  Use use = unconjugated(v);
  const Matrix<T, I>* const rows = a.derived.template find<Matrix<T, I>>(use);
  if (rows || kParts<T> == 1) return {rows, v.conjugated};
  // transposeMatrix makes the conjugate, too.
  use.variant.conjugated = true;
  return {a.derived.template find<Matrix<T, I>>(use), !v.conjugated};
}

// The same for those who prepare calls: where rows are missing, they are written out. Null without
// memory.
template <class T, class I>
Matrix<T, I>* get_rows(Matrix<T, I>& a, const Variant& v) {
  if (is_plain(v)) return &a;
  const Use use = unconjugated(v);
  return a.derived.template get<Matrix<T, I>>(use, [&] { return written_out(a, use.variant); });
}

// A copy of the matrix by rows. Of a COO matrix optimize makes one, which then does all the work.
inline constexpr Use kCopy = {};

template <class T, class I>
const Matrix<T, I>* csr_copy(const Matrix<T, I>& a) {
  return a.derived.template find<Matrix<T, I>>(kCopy);
}
template <class T, class I>
Matrix<T, I>* get_csr_copy(Matrix<T, I>& a) {
  return a.derived.template get<Matrix<T, I>>(kCopy, [&] { return to_csr(a, Operation::kPlain); });
}

// The same of a CSR or BSR matrix, for calls that read it beside records with a part of its values:
// all must be of one age. kNoMemory when it could not be made.
template <class T, class I>
Status keep_copy(Matrix<T, I>& a) {
  const auto make = [&] { return copy_of_lines(a); };
  return a.derived.template get<Matrix<T, I>>(kCopy, make) ? kDone : kNoMemory;
}
template <class T, class I>
const Matrix<T, I>& as_prepared(const Matrix<T, I>& a) {
  const Matrix<T, I>* const copy = csr_copy(a);
  return copy ? *copy : a;
}

}  // namespace dod::sparse
