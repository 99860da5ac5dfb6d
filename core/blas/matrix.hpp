// Matrices as values, and the letters of the interfaces as small types. Algorithms cut a matrix by
// blocks and read like their formulas; addresses and letters appear only where an export or a
// kernel is called.
#pragma once

#include <cstdint>
#include <type_traits>

#include "core/service/letter.hpp"
#include "core/service/share.hpp"

namespace dod {

// ---- Letters. Each value is the letter that the kernels take.

enum class Operation : char {
  kPlain = 'N',
  kTransposed = 'T',
  kConjugated = 'C'
};  // C: and transposed
enum class Triangle : char { kUpper = 'U', kLower = 'L' };
enum class Side : char { kLeft = 'L', kRight = 'R' };
enum class Diagonal : char { kStored = 'N', kUnit = 'U' };

// What a caller's letter says. One that no routine knows means the second choice; an operation that
// none knows is a transposition.
constexpr Operation operation_of(char letter) {
  return is_letter(letter, 'N')   ? Operation::kPlain
         : is_letter(letter, 'C') ? Operation::kConjugated
                                  : Operation::kTransposed;
}
// The same for the product of one triangle, where such a letter means a plain operand.
constexpr Operation known_operation_of(char letter) {
  return is_letter(letter, 'T')   ? Operation::kTransposed
         : is_letter(letter, 'C') ? Operation::kConjugated
                                  : Operation::kPlain;
}
constexpr Triangle triangle_of(char letter) {
  return is_letter(letter, 'U') ? Triangle::kUpper : Triangle::kLower;
}
constexpr Side side_of(char letter) { return is_letter(letter, 'L') ? Side::kLeft : Side::kRight; }
constexpr Diagonal diagonal_of(char letter) {
  return is_letter(letter, 'U') ? Diagonal::kUnit : Diagonal::kStored;
}

constexpr Triangle other(Triangle t) {
  return t == Triangle::kUpper ? Triangle::kLower : Triangle::kUpper;
}
constexpr Side other(Side s) { return s == Side::kLeft ? Side::kRight : Side::kLeft; }

// ---- Matrices

// A matrix stored by columns, which lie ld elements apart. It owns nothing; a copy is another view.
template <class T>
struct Matrix {
  T* data;
  int64_t rows, columns, ld;

  T* at(int64_t i, int64_t j) const { return data + i + j * ld; }
  T& operator()(int64_t i, int64_t j) const { return *at(i, j); }

  Matrix block(Range of_rows, Range of_columns) const {
    return {at(of_rows.start, of_columns.start), of_rows.length, of_columns.length, ld};
  }
  Matrix rows_of(Range some) const { return block(some, {0, columns}); }
  Matrix columns_of(Range some) const { return block({0, rows}, some); }

  bool empty() const { return rows <= 0 || columns <= 0; }
  operator Matrix<const T>() const { return {data, rows, columns, ld}; }
};

// op(X) for a stored X: as it is, transposed, or transposed and conjugated. Sizes and places are
// those of op(X).
template <class T>
struct Operand {
  Matrix<const T> stored;
  Operation operation = Operation::kPlain;

  // rows and columns are those of op(X).
  Operand(Operation operation, const T* x, int64_t rows, int64_t columns, int64_t ld)
      : stored{x, operation == Operation::kPlain ? rows : columns,
               operation == Operation::kPlain ? columns : rows, ld},
        operation(operation) {}
  Operand(Matrix<const T> plain, Operation operation = Operation::kPlain)
      : stored(plain), operation(operation) {}
  Operand(Matrix<T> plain, Operation operation = Operation::kPlain) requires(!std::is_const_v<T>)
      : stored(plain), operation(operation) {}

  bool plain() const { return operation == Operation::kPlain; }
  int64_t rows() const { return plain() ? stored.rows : stored.columns; }
  int64_t columns() const { return plain() ? stored.columns : stored.rows; }
  // The steps from an element to the next one below and beside it.
  int64_t down() const { return plain() ? 1 : stored.ld; }
  int64_t right() const { return plain() ? stored.ld : 1; }
  // Element (i, j) before it is conjugated.
  const T* at(int64_t i, int64_t j) const { return plain() ? stored.at(i, j) : stored.at(j, i); }

  Operand block(Range of_rows, Range of_columns) const {
    return {plain() ? stored.block(of_rows, of_columns) : stored.block(of_columns, of_rows),
            operation};
  }
  Operand rows_of(Range some) const { return block(some, {0, columns()}); }
  Operand columns_of(Range some) const { return block({0, rows()}, some); }
};

template <class T>
Operand<std::remove_const_t<T>> transposed(const Matrix<T>& a) {
  return {a, Operation::kTransposed};
}
template <class T>
Operand<std::remove_const_t<T>> conjugated(const Matrix<T>& a) {
  return {a, Operation::kConjugated};
}

// ---- Vectors beside a square matrix: the columns of what it multiplies from the left, the rows of
// what it multiplies from the right.

// Some elements of all vectors, and all elements of some vectors.
template <class T>
Matrix<T> elements_of(Side side, const Matrix<T>& x, Range some) {
  return side == Side::kLeft ? x.rows_of(some) : x.columns_of(some);
}
template <class T>
Matrix<T> vectors_of(Side side, const Matrix<T>& x, Range some) {
  return elements_of(other(side), x, some);
}
template <class T>
int64_t count_vectors(Side side, const Matrix<T>& x) {
  return side == Side::kLeft ? x.columns : x.rows;
}

}  // namespace dod
