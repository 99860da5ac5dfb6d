// Sequential products of a stored CSR matrix with dense columns; a single vector is one column.
#pragma once

#include <dod/types.h>

#include <algorithm>
#include <bitset>
#include <cstdint>

#include "core/service/share.hpp"

namespace dod {

// How the stored entries stand for the matrix M, and what is multiplied: one letter each, _ where
// the type has no such letter.
struct Variant {
  // n: M, t: its transpose, c: its conjugate transpose, s: its conjugate. The types s, a and d have
  // no transposed variants; with them c is the conjugate.
  char operation;
  char type;      // general, symmetric, hermitian, triangular, antisymmetric, diagonal
  char triangle;  // lower or upper: the entries outside it count for nothing
  char diagonal;  // nonunit: stored; unit: ones, whatever is stored
};

// The caller's arrays of a matrix stored by rows.
template <class T, class I>
struct Csr {
  int64_t rows, columns;
  const T* val;
  const I *indx, *pntrb, *pntre;
  int64_t base;   // what column numbers count from
  int64_t first;  // what the positions in pntrb and pntre count from

  // Where a row's entries lie in val and indx.
  int64_t begin(int64_t row) const { return pntrb[row] - first; }
  int64_t end(int64_t row) const { return pntre[row] - first; }
  int64_t column(int64_t entry) const { return indx[entry] - base; }
  // Whether each row starts where the one before it ends.
  bool contiguous() const { return pntre == pntrb + 1; }
  int64_t entries() const { return rows > 0 ? end(rows - 1) - begin(0) : 0; }
  // Whether every product has to read the matrix from memory again.
  bool outgrows_caches() const {
    constexpr int64_t kCacheBytes = 32 << 20;
    return contiguous() && entries() * int64_t(sizeof(T) + sizeof(I)) > kCacheBytes;
  }
  // A sample of entries tells how scattered they are: the places they name, of some columns each.
  static constexpr int64_t kSample = 256;
  int64_t places_from(int64_t entry) const {
    constexpr int64_t kNeighbours = 8;
    const int64_t end = std::min(entry + kSample, begin(0) + entries());
    std::bitset<1024> named;
    for (int64_t i = entry; i < end; ++i) named.set(column(i) / kNeighbours % named.size());
    return named.count();
  }
};

// A dense matrix.
template <class T>
struct Dense {
  T* at;
  int64_t leading;
  bool by_rows;
  int64_t rows, columns;

  T& operator()(int64_t row, int64_t column) const {
    return by_rows ? at[row * leading + column] : at[row + column * leading];
  }
  Dense columns_of(Range share) const {
    return {&(*this)(0, share.start), leading, by_rows, rows, share.length};
  }
  // Calls work(row, column, length) for each run of elements of the rows that lie side by side.
  template <class Work>
  void for_runs(Range of_rows, Work work) const {
    if (by_rows && columns == leading) {
      work(of_rows.start, int64_t{0}, of_rows.length * columns);
    } else if (by_rows) {
      for (int64_t i = 0; i < of_rows.length; ++i) work(of_rows.start + i, int64_t{0}, columns);
    } else {
      for (int64_t i = 0; i < columns; ++i) work(of_rows.start, i, of_rows.length);
    }
  }
  void clear(Range of_rows) const {
    for_runs(of_rows, [this](int64_t row, int64_t column, int64_t length) {
      std::fill_n(&(*this)(row, column), length, T{});
    });
  }
};

// A row of the stored matrix gathers into its own row of the result, scatters into others, or,
// where the other triangle mirrors the stored one, both.
constexpr bool gathers(const Variant& variant) {
  const bool transposes = variant.operation == 't' || variant.operation == 'c';
  return !transposes || (variant.type != 'g' && variant.type != 't');
}
constexpr bool scatters(const Variant& variant) {
  return !gathers(variant) || variant.type == 's' || variant.type == 'h' || variant.type == 'a';
}

// The kernels. gather: for variants that do not scatter; C = alpha M B + beta C in the rows of the
// range and nowhere else. scatter: adds alpha times what the stored rows of the range contribute to
// C. Only the rows of C in reach hold values when it begins; it clears those that it needs besides,
// and extends reach. Both matrices lie alike, but gather also takes a B by rows for a C by columns.
#define DOD_DECLARE(w, I, p, T)                                                      \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##csr_gather(                          \
      const Csr<T, I>& a, const Variant& variant, const Range& rows, const T& alpha, \
      const Dense<const T>& b, const T& beta, const Dense<T>& c);                    \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##csr_scatter(                         \
      const Csr<T, I>& a, const Variant& variant, const Range& rows, const T& alpha, \
      const Dense<const T>& b, const Dense<T>& c, Range& reach);                     \
  DOD_CSR_KERNEL(w, I, p, T, gather)                                                 \
  DOD_CSR_KERNEL(w, I, p, T, scatter)

// core::csr_<kernel>(a, ...) for every kind of matrix.
#define DOD_CSR_KERNEL(w, I, p, T, kernel)                \
  namespace core {                                        \
  void csr_##kernel(const Csr<T, I>& a, auto&&... rest) { \
    dod_spblas_##w##p##csr_##kernel(a, rest...);          \
  }                                                       \
  }
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

}  // namespace dod
