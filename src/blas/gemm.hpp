// What the roads of the general matrix product share.
#pragma once

#include "src/blas/product.hpp"

namespace dod {

// What a lack of memory is reported under.
template <class T>
constexpr const char* kGemmName = "SGEMM";
template <>
inline constexpr const char* kGemmName<double> = "DGEMM";
template <>
inline constexpr const char* kGemmName<dod_complex_float> = "CGEMM";
template <>
inline constexpr const char* kGemmName<dod_complex_double> = "ZGEMM";

// A single row or column of C is a matrix-vector product with the other operand. There a vector has
// no conjugate, nor has a matrix that is not transposed.
template <class T>
bool has_vector(const Product<T>& p) {
  const bool conjugates = kParts<T> == 2 && (p.a.operation == Operation::kConjugated ||
                                             p.b.operation == Operation::kConjugated);
  return p.depth() > 0 && (p.c.rows == 1 || p.c.columns == 1) && !conjugates;
}
template <template <class> class Routines, class T>
void multiply_vector(const Product<T>& p) {
  if (p.c.rows == 1) {
    const Matrix<const T>& b = p.b.stored;
    Routines<T>::gemv(p.b.plain() ? 'T' : 'N', b.rows, b.columns, p.alpha, b.data, b.ld,
                      p.a.stored.data, p.a.right(), p.beta, p.c.data, p.c.ld);
  } else {
    const Matrix<const T>& a = p.a.stored;
    Routines<T>::gemv(p.a.plain() ? 'N' : 'T', a.rows, a.columns, p.alpha, a.data, a.ld,
                      p.b.stored.data, p.b.down(), p.beta, p.c.data, 1);
  }
}

// The product on core libraries that offer no kernel records (kernel interfaces 0 and 1).
template <class T>
void strategy_gemm(const Product<T>& product);

}  // namespace dod
