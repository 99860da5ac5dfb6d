// Rows of sums and products of sparse matrices.
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdint>
#include <limits>

#include "core/spblas/bsr.hpp"

namespace dod {

// A sparse matrix under construction, stored by rows: row i takes the positions pntr[i] to
// pntr[i + 1] - 1.
template <class T, class I>
struct CsrResult {
  T* val;
  I *indx, *pntr;
  bool sorted;       // whether the columns of each row are to ascend
  int64_t base = 1;  // what positions and columns count from
  // Gets the number of a row, from 1, whose entries are not as many as pntr says. No more than that
  // are written.
  std::atomic<int64_t>* misfit = nullptr;
  // Whether each row is placed where the one before it ends. At first pntr then says how far all of
  // them may go, and in the end how far each went.
  bool appended = false;

  // The row has filled its places up to next, or has entries beyond the last of them.
  void end_row(int64_t row, int64_t next) const {
    const int64_t end = pntr[row + 1] - base;
    if (appended && next <= end) {
      pntr[row + 1] = I(next + base);
    } else if (misfit && next != end) {
      misfit->store(row + 1, std::memory_order_relaxed);
    }
  }
};

// A CSR matrix as the kernels take it.
template <class T, class I>
Bsr<T, I> of_elements(const Csr<T, I>& a) {
  return {a, 1, true, false};
}

// Where each column of a row under construction has its entry: a table with a mark for each column
// that the row has met so far. Marks only grow from row to row, so that it is never cleared between
// them.
template <class I>
class ColumnTable {
 public:
  static constexpr int64_t kAny = std::numeric_limits<int64_t>::max();  // number of columns

  // With a mark for every column.
  static ColumnTable for_all(int64_t columns) { return {columns, 0}; }
  // For rows of that many entries at most. Half of the places stay free; with fewer columns than
  // these, each has its own.
  static ColumnTable for_rows(int64_t entries, int64_t columns) {
    const int bits = std::bit_width(uint64_t(std::max<int64_t>(2 * entries - 1, 1)));
    if (columns >> bits == 0) return for_all(columns);
    return {int64_t{2} << bits, 64 - bits};
  }

  // How many integers it takes. They are 0 at first.
  int64_t size() const { return size_; }
  void use(I* room) { room_ = room; }

  // Calls work(mark). mark(column, least) is the mark of a column: less than the row's least where
  // the row meets it for the first time.
  template <class Work>
  void with_marks(const Work& work) const {
    if (shift_ == 0)
      return work([marks = room_](int64_t column, I) -> I& { return marks[column]; });
    // The complement of a column is less than any mark, so that a table for all columns can take
    // over the room.
    struct Place {
      I complement, mark;
    };
    work([places = reinterpret_cast<Place*>(room_), shift = shift_, last = uint64_t(size_ / 2 - 1)](
             int64_t column, I least) -> I& {
      const uint64_t product = uint64_t(column) * 0x9e3779b97f4a7c15;
      // Of columns that follow each other at one distance, most meet nobody at their places. But at
      // some distances they all share a few, and have to leave these by ways of their own.
      const uint64_t step = product >> 32 | 1;
      uint64_t place = product >> shift;
      for (; places[place].mark >= least; place = (place + step) & last) {
        if (places[place].complement == I(~column)) return places[place].mark;
      }
      places[place].complement = I(~column);
      return places[place].mark;
    });
  }

 private:
  ColumnTable(int64_t size, int shift) : size_(size), shift_(shift) {}

  int64_t size_;
  int shift_;
  I* room_ = nullptr;
};

enum class Pass {
  kCount,    // stores the number of entries of row i in pntr[i + 1]
  kFill,     // stores the entries where the complete pntr places them
  kPattern,  // the same without values
  kValues    // stores the values of the entries that indx names; others are left out
};

// Which entries a product of half the work makes: those from the diagonal on, or, where the product
// is a factor of another one, (i, j) for i up to last[j].
template <class I>
struct Upper {
  const I* last = nullptr;
  bool ascending = false;  // the columns of each row of B ascend, and there is no last
};

// The kernels make the rows of the range. add: C = A + beta B. multiply: C = A B. Both take a table
// for the longest of the rows. Its places are 0 at first; earlier calls for earlier rows in the
// same pass may have used them. multiply_dense: C = alpha A B + beta C for a dense C.
//
// All take matrices of the same block size; a CSR matrix has blocks of one element. Rows count
// blocks, those of a dense matrix single rows. The blocks of C lie by columns where those of A and
// B both do.
//
// multiply_upper and multiply_dense_upper do the same for some entries only; a dense C keeps the
// rest. multiply_half: C = A H for the half H of a symmetric or Hermitian matrix, of which the
// variant says what triangle B stores: that, with half the diagonal. triple_dense: C = alpha A B
// A^H + beta C from the diagonal on, for a Hermitian B of which it reads as much; it needs room for
// kTripleRows rows of B.
//
// multiply_dense_transposed makes all of C = op(A) B, op being the transpose or its conjugate. sort
// sorts each row's entries by their columns, with so many elements in val for each.
constexpr int64_t kTripleRows = 8;
#define DOD_DECLARE(w, I, p, T)                                                                    \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##bsr_add(                                           \
      const Bsr<T, I>& a, const T& beta, const Bsr<T, I>& b, const Range& rows, Pass pass,         \
      const CsrResult<T, I>& c, const ColumnTable<I>& table);                                      \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##bsr_multiply(                                      \
      const Bsr<T, I>& a, const Bsr<T, I>& b, const Range& rows, Pass pass,                        \
      const CsrResult<T, I>& c, const ColumnTable<I>& table);                                      \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##bsr_multiply_dense(                                \
      const Bsr<T, I>& a, const Bsr<T, I>& b, const Range& rows, const T& alpha, const T& beta,    \
      const Dense<T>& c);                                                                          \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##bsr_multiply_upper(                                \
      const Bsr<T, I>& a, const Bsr<T, I>& b, const Upper<I>& upper, const Range& rows, Pass pass, \
      const CsrResult<T, I>& c, const ColumnTable<I>& table);                                      \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##csr_multiply_half(                                 \
      const Csr<T, I>& a, const Csr<T, I>& b, const Variant& variant, const Range& rows,           \
      Pass pass, const CsrResult<T, I>& c, const ColumnTable<I>& table);                           \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##csr_multiply_dense_upper(                          \
      const Csr<T, I>& a, const Csr<T, I>& b, const Upper<I>& upper, const Range& rows,            \
      const T& alpha, const T& beta, const Dense<T>& c);                                           \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##csr_triple_dense(                                  \
      const Csr<T, I>& a, const Dense<const T>& b, const Range& rows, const T& alpha,              \
      const T& beta, const Dense<T>& c, T* room);                                                  \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##csr_multiply_dense_transposed(                     \
      const Csr<T, I>& a, bool conjugate, const Csr<T, I>& b, const Dense<T>& c);                  \
  extern "C" DOD_EXPORT void dod_spblas_##w##p##csr_sort(                                          \
      const Csr<T, I>& a, const Range& rows, I* indx, T* val, const int64_t& elements);            \
  DOD_KERNEL(Bsr, w, I, p, T, bsr_add)                                                             \
  DOD_KERNEL(Bsr, w, I, p, T, bsr_multiply)                                                        \
  DOD_KERNEL(Bsr, w, I, p, T, bsr_multiply_dense)                                                  \
  DOD_KERNEL(Bsr, w, I, p, T, bsr_multiply_upper)                                                  \
  DOD_KERNEL(Csr, w, I, p, T, csr_multiply_half)                                                   \
  DOD_KERNEL(Csr, w, I, p, T, csr_multiply_dense_upper)                                            \
  DOD_KERNEL(Csr, w, I, p, T, csr_triple_dense)                                                    \
  DOD_KERNEL(Csr, w, I, p, T, csr_multiply_dense_transposed)                                       \
  DOD_KERNEL(Csr, w, I, p, T, csr_sort)
#define DOD_KERNEL(Matrix, w, I, p, T, kernel)                                                  \
  namespace core {                                                                              \
  void kernel(const Matrix<T, I>& a, auto&&... rest) { dod_spblas_##w##p##kernel(a, rest...); } \
  }
DOD_FOR_EACH_TYPE_AND_WIDTH(DOD_DECLARE)
#undef DOD_KERNEL
#undef DOD_DECLARE

}  // namespace dod
