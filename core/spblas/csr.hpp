// Sequential products of a stored CSR matrix with dense columns, and solves; a single vector is one
// column.
#pragma once

#include <algorithm>
#include <bitset>
#include <cstdint>

#include "core/spblas/dense.hpp"
#include "core/spblas/variant.hpp"

namespace dod {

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
  // How many there are: none where a row ends before it starts.
  int64_t length(int64_t row) const { return std::max<int64_t>(end(row) - begin(row), 0); }
  int64_t column(int64_t entry) const { return indx[entry] - base; }
  int64_t diagonal_rows() const { return std::min(rows, columns); }
  // Whether each row starts where the one before it ends. A matrix without rows may have no arrays.
  bool contiguous() const { return pntrb && pntre == pntrb + 1; }
  // An estimate where the rows don't follow each other.
  int64_t entries() const {
    if (rows <= 0) return 0;
    if (contiguous()) return end(rows - 1) - begin(0);
    const int64_t samples = std::min(rows, kSample);
    double sum = 0;
    for (int64_t i = 0; i < samples; ++i) {
      const int64_t row = i * rows / samples;
      sum += double(length(row));
    }
    return int64_t(sum / double(samples) * double(rows));
  }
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

// The kernels. gather: for variants that do not scatter; C = alpha M B + beta C in the rows of the
// range and nowhere else. scatter: adds alpha times what the stored rows of the range contribute to
// C. Only the rows of C in reach hold values when it begins; it clears those that it needs besides,
// and extends reach. Both matrices lie alike, but gather also takes a B by rows for a C by columns.
//
// solve: X = M^-1 X for the types t and d. Entries may come in any order, those for one place add
// up, and those outside the triangle don't count. A missing diagonal entry is 0 and gives infinity
// or NaN.
#define DOD_DECLARE(w, I, p, T)                                                      \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##csr_gather(                          \
      const Csr<T, I>& a, const Variant& variant, const Range& rows, const T& alpha, \
      const Dense<const T>& b, const T& beta, const Dense<T>& c);                    \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##csr_scatter(                         \
      const Csr<T, I>& a, const Variant& variant, const Range& rows, const T& alpha, \
      const Dense<const T>& b, const Dense<T>& c, Range& reach);                     \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##csr_solve(                           \
      const Csr<T, I>& a, const Variant& variant, const Dense<T>& x);                \
  DOD_CSR_KERNEL(w, I, p, T, gather)                                                 \
  DOD_CSR_KERNEL(w, I, p, T, scatter)                                                \
  DOD_CSR_KERNEL(w, I, p, T, solve)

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
