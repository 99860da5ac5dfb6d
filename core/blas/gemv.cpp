// y = alpha op(A) x + beta y on one thread.
#include <dod/core/blas.h>

#include <algorithm>

#include "core/blas/columns.hpp"
#include "core/blas/vectors.hpp"

namespace dod::core {
namespace {

// Where y is fresh, here and below, its elements count as zero and aren't read.
template <int kBytes, class T>
DOD_INLINED inline void add_product(T alpha, const Matrix<const T>& a, const T* x, int64_t incx,
                                    T* y, int64_t incy, bool fresh, bool reproducible) {
  each_piece<T>(a.rows, [&](Range rows, T* piece) DOD_INLINED {
    T* const out = incy == 1 ? y + rows.start : piece;
    // A short piece has just been written, and sums that began with it would wait. Reproducible
    // ones always do, however many rows there are.
    const bool is_short = rows.length * int64_t(sizeof(T)) <= 2 * kBytes;
    const Place usual = is_short && !reproducible ? Place::kLast : Place::kFirst;
    Sums how{.y = fresh || out == piece ? Place::kNowhere : usual};
    each_run<8>(0, a.columns, [&](auto columns, int64_t j) DOD_INLINED {
      T factors[columns];
      for (int c = 0; c < columns; ++c) factors[c] = scaled(alpha, x[(j + c) * incx]);
      multiply_columns<kBytes, columns, true, false>(a.block(rows, {j, columns}), factors, out,
                                                     nullptr, nullptr, how);
      how.y = usual;
    });
    if (out != piece) return;
    for (int64_t i = 0; i < rows.length; ++i) {
      T& element = y[(rows.start + i) * incy];
      element = fresh ? piece[i] : element + piece[i];
    }
  });
}

template <int kBytes, class T>
DOD_INLINED inline void add_transposed_product(T alpha, const Matrix<const T>& a, const T* x,
                                               int64_t incx, T* y, int64_t incy, bool fresh,
                                               Sums how) {
  each_piece<T>(a.rows, [&](Range rows, T* piece) DOD_INLINED {
    const T* const in = contiguous(rows.length, x + rows.start * incx, incx, piece);
    const bool first = fresh && rows.start == 0;
    each_run<4>(0, a.columns, [&](auto columns, int64_t j) DOD_INLINED {
      T sums[columns];
      multiply_columns<kBytes, columns, false, true>(a.block(rows, {j, columns}), nullptr, nullptr,
                                                     in, sums, how);
      for (int c = 0; c < columns; ++c) {
        T& element = y[(j + c) * incy];
        const T term = scaled(alpha, sums[c]);
        element = first ? term : element + term;
      }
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
  const bool fresh = beta == T{} && alpha != T{} && incy != 0;
  if (!fresh) scale(plain ? a.rows : a.columns, beta, y, incy);
  if (alpha == T{}) return;
  const Sums how{may_align_sums(), operation == Operation::kConjugated};
  run_on_processor([=](auto bytes) DOD_INLINED {
    if (plain) return add_product<bytes>(alpha, a, x, incx, y, incy, fresh, !how.align);
    add_transposed_product<bytes>(alpha, a, x, incx, y, incy, fresh, how);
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
