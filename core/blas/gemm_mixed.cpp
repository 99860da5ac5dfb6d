// The product of a real and a complex matrix. The real and the imaginary part of op(B), side by
// side, make one real matrix, so that A goes through the real kernel once.
#include <dod/core/gemm.h>

#include <algorithm>

#include "core/blas/gemm.hpp"
#include "core/blas/operations.hpp"
#include "core/service/arithmetic.hpp"

namespace dod::core {
namespace {

// Blocks small enough for the stack, also for a caller's thread that has little of it: a failed
// allocation cannot happen.
constexpr int64_t kRows = 256, kDepth = 256;
template <class R>
constexpr int64_t kColumns = 128 / sizeof(R);

// The real parts of a block of op(B), then the imaginary ones.
template <class R>
void take_apart(const Operand<std::complex<R>>& b, const Matrix<R>& parts) {
  const Conjugation<std::complex<R>> value(b.operation == Operation::kConjugated);
  for (int64_t j = 0; j < b.columns(); ++j) {
    for (int64_t l = 0; l < b.rows(); ++l) {
      const std::complex<R> element = value(*b.at(l, j));
      parts(l, j) = element.real();
      parts(l, j + b.columns()) = element.imag();
    }
  }
}

// C += alpha times a product of such parts.
template <class R>
void put_together(std::complex<R> alpha, const Matrix<R>& parts, const Matrix<std::complex<R>>& c) {
  for (int64_t j = 0; j < c.columns; ++j) {
    for (int64_t i = 0; i < c.rows; ++i) {
      c(i, j) += scaled(alpha, std::complex<R>(parts(i, j), parts(i, j + c.columns)));
    }
  }
}

template <class R>
void mixed_gemm(const Product<std::complex<R>, R>& p) {
  if (p.c.empty()) return;
  const Operand<std::complex<R>> none(p.c.columns_of({0, 0}));
  OneThread::gemm(0, none, none, p.beta, p.c);
  if (p.alpha == std::complex<R>{}) return;
  alignas(64) R parts_of_b[2 * kColumns<R> * kDepth], parts_of_c[2 * kColumns<R> * kRows];
  for (int64_t j = 0; j < p.c.columns; j += kColumns<R>) {
    const Range columns{j, std::min(p.c.columns - j, kColumns<R>)};
    for (int64_t l = 0; l < p.depth(); l += kDepth) {
      const Range depth{l, std::min(p.depth() - l, kDepth)};
      const Matrix<R> b{parts_of_b, depth.length, 2 * columns.length, kDepth};
      take_apart(p.b.block(depth, columns), b);
      for (int64_t i = 0; i < p.c.rows; i += kRows) {
        const Range rows{i, std::min(p.c.rows - i, kRows)};
        const Matrix<R> c{parts_of_c, rows.length, 2 * columns.length, kRows};
        OneThread::gemm(1, p.a.block(rows, depth), b, 0, c);
        put_together(p.alpha, c, p.c.block(rows, columns));
      }
    }
  }
}

}  // namespace
}  // namespace dod::core

#define EXPORT(name, parameters, arguments) \
  void dod_blas_x##name parameters { dod::core::mixed_gemm(dod::product_of arguments); }
DOD_MIXED_KERNELS(EXPORT)
