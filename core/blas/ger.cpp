// The rank-1 updates of a general matrix.
#include <dod/core/blas.h>

#include "core/blas/columns.hpp"
#include "core/blas/vectors.hpp"

namespace dod::core {
namespace {

// A = alpha x y^T + A, or y^H where y is to be conjugated.
template <class T>
void ger(int64_t m, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy,
         bool conjugate, T* a, int64_t lda) {
  if (alpha == T{}) return;
  x = first_element(m, x, incx);
  y = first_element(n, y, incy);
  const Conjugation<T> conjugation(conjugate);
  run_on_processor([=](auto bytes) DOD_INLINED {
    each_piece<T>(m, [&](int64_t first, int64_t rows, T* piece) DOD_INLINED {
      const T* const in = contiguous(rows, x + first * incx, incx, piece);
      const auto update = [&](auto columns, int64_t j) DOD_INLINED {
        T factors[1][columns];
        for (int c = 0; c < columns; ++c) {
          factors[0][c] = scaled(alpha, conjugation(y[(j + c) * incy]));
        }
        update_columns<bytes>(rows, {in}, factors, a + first + j * lda, lda);
      };
      // Memory is faster when read in several places; in their own caches, eight threads are
      // slower.
      constexpr int64_t kOwnCache = 1 << 20;
      if (m * n * int64_t(sizeof(T)) > kOwnCache) return each_run<4>(0, n, update);
      each_run<1>(0, n, update);
    });
  });
}

}  // namespace
}  // namespace dod::core

#define KERNEL(p, T, routine)                                                                 \
  void dod_blas_x##p##routine(const int64_t* m, const int64_t* n, const T* alpha, const T* x, \
                              const int64_t* incx, const T* y, const int64_t* incy, T* a,     \
                              const int64_t* lda) {                                           \
    dod::core::ger(*m, *n, *alpha, x, *incx, y, *incy, #routine[3] == 'c', a, *lda);          \
  }
KERNEL(s, float, ger)
KERNEL(d, double, ger)
KERNEL(c, dod_complex_float, geru)
KERNEL(c, dod_complex_float, gerc)
KERNEL(z, dod_complex_double, geru)
KERNEL(z, dod_complex_double, gerc)
