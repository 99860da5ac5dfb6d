// y = alpha op(A) x + beta y on one thread.
#include <dod/core/blas.h>

#include <algorithm>

#include "core/blas/columns.hpp"
#include "core/blas/vectors.hpp"

namespace dod::core {
namespace {

template <int kBytes, class T>
DOD_INLINED inline void add_product(T alpha, const Matrix<const T>& a, const T* x, int64_t incx,
                                    T* y, int64_t incy) {
  each_piece<T>(a.rows, [&](Range rows, T* piece) DOD_INLINED {
    T* const out = incy == 1 ? y + rows.start : piece;
    if (out == piece) std::fill_n(piece, rows.length, T{});
    each_run<8>(0, a.columns, [&](auto columns, int64_t j) DOD_INLINED {
      T factors[columns];
      for (int c = 0; c < columns; ++c) factors[c] = scaled(alpha, x[(j + c) * incx]);
      multiply_columns<kBytes, columns, true, false>(a.block(rows, {j, columns}), factors, out,
                                                     nullptr, nullptr);
    });
    if (out != piece) return;
    for (int64_t i = 0; i < rows.length; ++i) y[(rows.start + i) * incy] += piece[i];
  });
}

template <int kBytes, class T>
DOD_INLINED inline void add_transposed_product(T alpha, const Matrix<const T>& a, const T* x,
                                               int64_t incx, T* y, int64_t incy, Sums how) {
  each_piece<T>(a.rows, [&](Range rows, T* piece) DOD_INLINED {
    const T* const in = contiguous(rows.length, x + rows.start * incx, incx, piece);
    each_run<4>(0, a.columns, [&](auto columns, int64_t j) DOD_INLINED {
      T sums[columns];
      multiply_columns<kBytes, columns, false, true>(a.block(rows, {j, columns}), nullptr, nullptr,
                                                     in, sums, how);
      for (int c = 0; c < columns; ++c) y[(j + c) * incy] += scaled(alpha, sums[c]);
    });
  });
}

template <class T>
void gemv(Operation operation, T alpha, Matrix<const T> a, const T* x, int64_t incx, T beta, T* y,
          int64_t incy) {
  if (a.empty()) return;
  const bool plain = operation == Operation::kPlain;
  x = first_element(plain ? a.columns : a.rows, x, incx);
  y = first_element(plain ? a.rows : a.columns, y, incy);
  scale(plain ? a.rows : a.columns, beta, y, incy);
  if (alpha == T{}) return;
  const Sums how{may_align_sums(), operation == Operation::kConjugated};
  run_on_processor([=](auto bytes) DOD_INLINED {
    if (plain) return add_product<bytes>(alpha, a, x, incx, y, incy);
    add_transposed_product<bytes>(alpha, a, x, incx, y, incy, how);
  });
}

}  // namespace
}  // namespace dod::core

#define KERNEL(p, routine, parameters, arguments)                                             \
  void dod_blas_x##p##routine parameters {                                                    \
    dod::core::gemv(dod::operation_of(*trans), *alpha, {a, *m, *n, *lda}, x, *incx, *beta, y, \
                    *incy);                                                                   \
  }
#define KERNEL_OF(p, T) DOD_GEMV_KERNEL(KERNEL, p, T)
DOD_FOR_EACH_TYPE(KERNEL_OF)
