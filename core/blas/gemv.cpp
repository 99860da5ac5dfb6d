// y = alpha op(A) x + beta y on one thread.
#include <dod/core/blas.h>

#include <algorithm>

#include "core/blas/columns.hpp"
#include "core/blas/vectors.hpp"
#include "core/service/letter.hpp"

namespace dod::core {
namespace {

template <int kBytes, class T>
DOD_INLINED inline void add_product(int64_t m, int64_t n, T alpha, const T* a, int64_t lda,
                                    const T* x, int64_t incx, T* y, int64_t incy) {
  each_piece<T>(m, [&](int64_t first, int64_t rows, T* piece) DOD_INLINED {
    T* const out = incy == 1 ? y + first : piece;
    if (out == piece) std::fill_n(piece, rows, T{});
    each_run<8>(0, n, [&](auto columns, int64_t j) DOD_INLINED {
      T factors[columns];
      for (int c = 0; c < columns; ++c) factors[c] = scaled(alpha, x[(j + c) * incx]);
      multiply_columns<kBytes, columns, true, false>(rows, a + first + j * lda, lda, factors, out,
                                                     nullptr, nullptr);
    });
    if (out != piece) return;
    for (int64_t i = 0; i < rows; ++i) y[(first + i) * incy] += piece[i];
  });
}

template <int kBytes, class T>
DOD_INLINED inline void add_transposed_product(int64_t m, int64_t n, T alpha, const T* a,
                                               int64_t lda, const T* x, int64_t incx, T* y,
                                               int64_t incy, bool conjugate) {
  each_piece<T>(m, [&](int64_t first, int64_t rows, T* piece) DOD_INLINED {
    const T* const in = contiguous(rows, x + first * incx, incx, piece);
    each_run<4>(0, n, [&](auto columns, int64_t j) DOD_INLINED {
      T sums[columns];
      multiply_columns<kBytes, columns, false, true>(rows, a + first + j * lda, lda, nullptr,
                                                     nullptr, in, sums, conjugate);
      for (int c = 0; c < columns; ++c) y[(j + c) * incy] += scaled(alpha, sums[c]);
    });
  });
}

template <class T>
void gemv(char trans, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x,
          int64_t incx, T beta, T* y, int64_t incy) {
  if (m <= 0 || n <= 0) return;
  const bool plain = is_letter(trans, 'N');
  x = first_element(plain ? n : m, x, incx);
  y = first_element(plain ? m : n, y, incy);
  scale(plain ? m : n, beta, y, incy);
  if (alpha == T{}) return;
  run_on_processor([=](auto bytes) DOD_INLINED {
    if (plain) return add_product<bytes>(m, n, alpha, a, lda, x, incx, y, incy);
    add_transposed_product<bytes>(m, n, alpha, a, lda, x, incx, y, incy, is_letter(trans, 'C'));
  });
}

}  // namespace
}  // namespace dod::core

#define KERNEL(p, T)                                                                              \
  void dod_blas_x##p##gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, \
                           const T* a, const int64_t* lda, const T* x, const int64_t* incx,       \
                           const T* beta, T* y, const int64_t* incy) {                            \
    dod::core::gemv(*trans, *m, *n, *alpha, a, *lda, x, *incx, *beta, y, *incy);                  \
  }
DOD_FOR_EACH_TYPE(KERNEL)
