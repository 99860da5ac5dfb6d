// The sequential product restricted to one triangle, which OpenBLAS lacks: recursion leaves nearly
// all the work to gemm.
#include <algorithm>

#include "core/blas/gemm.hpp"
#include "core/blas/operations.hpp"

namespace dod::core {
namespace {

// Small enough to compute the whole square and keep half of it.
constexpr int64_t kSquare = 32;

// The other half of the square may belong to another thread, and starts as zero. C takes part from
// the start, so that each element is added up in the same order here as beside the diagonal.
template <class T>
void multiply_square(Triangle triangle, const Product<T>& p) {
  const int64_t n = p.c.rows;
  Real<T> storage[kSquare * kSquare * kParts<T>];  // as real numbers it needs no initialization
  const Matrix<T> square{reinterpret_cast<T*>(storage), n, n, n};
  const auto copy_triangle = [&](const Matrix<T>& from, const Matrix<T>& to) {
    for (int64_t j = 0; j < n; ++j) {
      const int64_t first = triangle == Triangle::kUpper ? 0 : j;
      const int64_t last = triangle == Triangle::kUpper ? j + 1 : n;
      std::copy(from.at(first, j), from.at(last, j), to.at(first, j));
    }
  };
  if (p.beta != T{}) {
    std::fill_n(square.data, n * n, T{});
    copy_triangle(p.c, square);
  }
  OneThread::gemm(p.alpha, p.a, p.b, p.beta, square);
  copy_triangle(square, p.c);
}

template <class T>
void multiply_triangle(Triangle triangle, const Product<T>& p) {
  const int64_t n = p.c.rows;
  if (n <= kSquare) return multiply_square(triangle, p);
  const int64_t half = (n / 2 + kSquare - 1) / kSquare * kSquare;
  const Range low{0, half}, high{half, n - half};
  multiply_triangle(triangle, p.block(low, low));
  const Product<T> beside = triangle == Triangle::kUpper ? p.block(low, high) : p.block(high, low);
  OneThread::gemm(beside.alpha, beside.a, beside.b, beside.beta, beside.c);
  multiply_triangle(triangle, p.block(high, high));
}

}  // namespace
}  // namespace dod::core

#define EXPORT(p, T)                                                                           \
  void dod_blas_x##p##gemmt(const char* uplo, const char* transa, const char* transb,          \
                            const int64_t* n, const int64_t* k, const T* alpha, const T* a,    \
                            const int64_t* lda, const T* b, const int64_t* ldb, const T* beta, \
                            T* c, const int64_t* ldc) {                                        \
    if (*n <= 0) return;                                                                       \
    dod::core::multiply_triangle(                                                              \
        dod::triangle_of(*uplo),                                                               \
        dod::triangle_product_of(transa, transb, n, k, alpha, a, lda, b, ldb, beta, c, ldc));  \
  }
DOD_FOR_EACH_TYPE(EXPORT)
