// Full rows would fill the factor of a sparse matrix. They stay out of it, and solutions are
// corrected for them.
#pragma once

#include "core/blas/matrix.hpp"
#include "src/sparse/qr_order.hpp"

namespace dod::sparse {

// The QR factorization of a small matrix that grows by columns.
template <class T>
class GrowingQr {
 public:
  explicit GrowingQr(int64_t rows = 0) : rows_(rows), values_(rows * rows), tau_(rows) {}

  // Copies a column and adds it if more than the tolerance is left of it.
  bool add(const T* column, T tolerance);
  // The same with several columns of which none depends on others.
  void add(const dod::Matrix<const T>& columns);
  void multiply_by_q(T* y) const;  // y = Q^T y
  void solve(T* y) const;          // y = R^-1 y

 private:
  int64_t rows_, columns_ = 0;
  Array<T> values_, tau_;
};

// With A = Q R for the other rows, D for the full ones and W = D R^-1, the whole matrix is
// [Q 0; 0 I] [I; W] R. What is missing is a factorization of [I; W]. Reflectors H take W^T to a
// triangle T, and so leave alone all but as many unknowns as there are full rows. The rest is
// small: [S T^T; 0 I], where S has a column for each unknown that the other rows leave open.
template <class T, class I>
class FullRows {
 public:
  FullRows() = default;

  // w has a column for each full row and an element for each column of the matrix: W, and S in the
  // places of dependent columns. Where no more than its tolerance is left of a column of S, its
  // unknown stays open. Throws without memory.
  FullRows(int64_t count, Array<T> w, const Array<I>& dependent, const T* tolerances);

  // How many elements of the whole Q^T b belong to R, in the places of full rows.
  int64_t rank() const { return int64_t(determined_.size()); }

  // y has an element for each column of the matrix, full one for each full row. They hold Q^T b
  // without the full rows, and b for these, and become the whole Q^T b.
  void multiply_by_q(T* y, T* full) const;
  // Takes the whole Q^T b to what is left to solve with R. The unknowns that only the full rows
  // determine have got their values then.
  void solve(T* y, T* full) const;

 private:
  template <class Work>
  void change(T* y, T* full, const Work& work) const;

  int64_t count_ = 0;
  Array<T> w_, tau_, factor_;  // H
  GrowingQr<T> small_;
  Array<I> determined_;  // columns of the matrix behind those of S that count
};

}  // namespace dod::sparse
