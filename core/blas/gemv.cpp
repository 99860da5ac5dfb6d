// y = alpha op(A) x + beta y on one thread.
#include <dod/core/blas.h>

#include "core/blas/columns.hpp"
#include "core/blas/vectors.hpp"

namespace dod::core {
namespace {

// y = term + beta y, which isn't read where beta is 0.
template <class T>
DOD_INLINED inline void add(T term, Real<T> beta, T& y) {
  y = beta == 0 ? term : term + beta * y;
}

// With kLast, y comes last into each sum.
template <int kBytes, bool kLast, class T>
DOD_INLINED inline void multiply(T alpha, const Matrix<const T>& a, const T* x, int64_t incx,
                                 Real<T> beta, T* y, int64_t incy) {
  each_piece<T>(a.rows, [&](Range rows, T* piece) DOD_INLINED {
    const bool aside = incy != 1;
    T* const out = aside ? piece : y + rows.start;
    Real<T> before = aside ? 0 : beta;
    each_run<8>(0, a.columns, [&](auto columns, int64_t j) DOD_INLINED {
      T factors[columns];
      for (int c = 0; c < columns; ++c) factors[c] = scaled(alpha, x[(j + c) * incx]);
      multiply_columns<kBytes, columns, true, false>(a.block(rows, {j, columns}), factors, out,
                                                     nullptr, nullptr, {}, before, kLast);
      before = 1;
    });
    if (!aside) return;
    for (int64_t i = 0; i < rows.length; ++i) add(piece[i], beta, y[(rows.start + i) * incy]);
  });
}

template <int kBytes, class T>
DOD_INLINED inline void multiply_transposed(T alpha, const Matrix<const T>& a, const T* x,
                                            int64_t incx, Real<T> beta, T* y, int64_t incy,
                                            Sums how) {
  each_piece<T>(a.rows, [&](Range rows, T* piece) DOD_INLINED {
    const T* const in = contiguous(rows.length, x + rows.start * incx, incx, piece);
    const Real<T> before = rows.start == 0 ? beta : 1;
    each_run<4>(0, a.columns, [&](auto columns, int64_t j) DOD_INLINED {
      T sums[columns];
      multiply_columns<kBytes, columns, false, true>(a.block(rows, {j, columns}), nullptr, nullptr,
                                                     in, sums, how);
      for (int c = 0; c < columns; ++c) add(scaled(alpha, sums[c]), before, y[(j + c) * incy]);
    });
  });
}

template <class T>
void gemv(Operation operation, T alpha, Matrix<const T> a, const T* x, int64_t incx, T beta, T* y,
          int64_t incy) {
  if (a.empty()) return;
  const bool plain = operation == Operation::kPlain;
  const int64_t length = plain ? a.rows : a.columns;  // of y
  x = first_element(plain ? a.columns : a.rows, x, incx);
  y = first_element(length, y, incy);
  if (alpha == T{}) return scale(length, beta, y, incy);
  // The loops below scale y on their way, but only by a real factor and where it has an increment.
  if (std::imag(beta) != 0 || incy == 0) {
    scale(length, beta, y, incy);
    beta = T(1);
  }
  const Real<T> factor = std::real(beta);
  const Sums how{may_align_sums(), operation == Operation::kConjugated};
  if (plain) {
    // From one group of many columns to the next, the sums would wait for a y of few rows.
    // Reproducible ones must not depend on how many there are.
    constexpr int64_t kManyColumns = 64, kFewRows = 128 / sizeof(T);
    return fixed(a.columns > kManyColumns && a.rows <= kFewRows && how.align, [&](auto last) {
      run_on_processor([=](auto bytes) DOD_INLINED {
        multiply<bytes, last>(alpha, a, x, incx, factor, y, incy);
      });
    });
  }
  run_on_processor([=](auto bytes) DOD_INLINED {
    multiply_transposed<bytes>(alpha, a, x, incx, factor, y, incy, how);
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
