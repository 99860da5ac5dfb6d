// The matrix product as one value, and the kernels that compute it from packed panels: what the
// threaded drivers and the core library exchange.
#pragma once

#include <dod/core/serv.h>

#include "core/blas/matrix.hpp"
#include "core/service/by_value.hpp"

namespace dod {

// C = alpha A B + beta C. A can be real where the others are complex, and both can be narrower.
template <class T, class A = T, class B = T, class Factor = T>
struct Product {
  Factor alpha;
  Operand<A> a;
  Operand<B> b;
  Factor beta;
  Matrix<T> c;

  int64_t depth() const { return a.columns(); }
  double multiplications() const { return double(c.rows) * double(c.columns) * double(depth()); }

  // The same for a block of C alone, and with a part of the inner dimension alone.
  Product block(Range rows, Range columns) const {
    return {alpha, a.rows_of(rows), b.columns_of(columns), beta, c.block(rows, columns)};
  }
  Product inner(Range part) const { return {alpha, a.columns_of(part), b.rows_of(part), beta, c}; }

  // Hands the product to a routine with the arguments of gemm.
  template <class Routine>
  void run(Routine* gemm) const {
    ByValue{gemm}(a.operation, b.operation, c.rows, c.columns, depth(), alpha, a.stored.data,
                  a.stored.ld, b.stored.data, b.stored.ld, beta, c.data, c.ld);
  }
};

// The product that the arguments of a BLAS call name.
template <class T, class A, class B, class Factor>
Product<T, A, B, Factor> product_of(const char* transa, const char* transb, const int64_t* m,
                                    const int64_t* n, const int64_t* k, const Factor* alpha,
                                    const A* a, const int64_t* lda, const B* b, const int64_t* ldb,
                                    const Factor* beta, T* c, const int64_t* ldc) {
  return {*alpha,
          {operation_of(*transa), a, *m, *k, *lda},
          {operation_of(*transb), b, *k, *n, *ldb},
          *beta,
          {c, *m, *n, *ldc}};
}

// The same where only one triangle of a square C is wanted. There a letter that no routine knows
// means a plain operand.
template <class T>
Product<T> triangle_product_of(const char* transa, const char* transb, const int64_t* n,
                               const int64_t* k, const T* alpha, const T* a, const int64_t* lda,
                               const T* b, const int64_t* ldb, const T* beta, T* c,
                               const int64_t* ldc) {
  return {*alpha,
          {known_operation_of(*transa), a, *n, *k, *lda},
          {known_operation_of(*transb), b, *k, *n, *ldb},
          *beta,
          {c, *n, *n, *ldc}};
}

// ---- Kernels

constexpr int64_t pieces(int64_t n, int64_t size) { return (n + size - 1) / size; }
constexpr int64_t round_up(int64_t n, int64_t unit) { return pieces(n, unit) * unit; }

// Rows and columns of C that are computed together.
struct Tile {
  int64_t rows, columns;
};

// The kernels for one element type and instruction set.
//
// Packed, the rows of A and the columns of B lie in panels as wide as a tile: all of a panel for
// one inner index, then for the next; what is missing in a narrow last panel is zero. Seen as a
// matrix, panels have the inner dimension down, and column i starts at i * ld where i is the first
// of a panel. So ld is the depth that a panel has room for, and a packed A is a transposed operand.
template <class T>
struct GemmKernel {
  Tile tile;
  int64_t rows, columns, depth;  // the blocks of A and B whose panels suit the caches

  // Packs alpha op(X).
  void (*pack_a)(T alpha, const Operand<T>& a, const Matrix<T>& panels);
  void (*pack_b)(T alpha, const Operand<T>& b, const Matrix<T>& panels);

  void (*multiply)(const Product<T>&);          // packed operands
  void (*multiply_plain_b)(const Product<T>&);  // B where it lies: for a C with few rows
  void (*multiply_plain)(const Product<T>&);    // both, A not transposed: for small products
};

}  // namespace dod

// What the core library answers for a code path of the processor profile.
#define DOD_DECLARE(p, T)                                                      \
  DOD_EXPORT void dod_blas_##p##gemm_initialize_kernel_info(int32_t code_path, \
                                                            dod::GemmKernel<T>* info);
DOD_BEGIN_C
DOD_FOR_EACH_TYPE(DOD_DECLARE)
DOD_END_C
#undef DOD_DECLARE

namespace dod {

// The kernels for a code path: by default the one that the processor and the mode give.
template <class T>
GemmKernel<T> gemm_kernel(int32_t code_path = dod_serv_cpu_detect());

#define DOD_KERNEL(p, T)                                           \
  template <>                                                      \
  inline GemmKernel<T> gemm_kernel<T>(int32_t code_path) {         \
    GemmKernel<T> kernel;                                          \
    dod_blas_##p##gemm_initialize_kernel_info(code_path, &kernel); \
    return kernel;                                                 \
  }
DOD_FOR_EACH_TYPE(DOD_KERNEL)
#undef DOD_KERNEL

}  // namespace dod
