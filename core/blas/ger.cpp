// The rank-1 updates of a general matrix.
#include <dod/core/blas.h>

#include "core/blas/columns.hpp"
#include "core/blas/vectors.hpp"

namespace dod::core {
namespace {

// A = alpha x y^T + A, or y^H where y is to be conjugated.
template <class T>
void ger(T alpha, const T* x, int64_t incx, const T* y, int64_t incy, bool conjugate, Matrix<T> a) {
  if (alpha == T{}) return;
  x = first_element(a.rows, x, incx);
  y = first_element(a.columns, y, incy);
  const Conjugation<T> conjugation(conjugate);
  run_on_processor([=](auto bytes) DOD_INLINED {
    each_piece<T>(a.rows, [&](Range rows, T* piece) DOD_INLINED {
      const T* const in = contiguous(rows.length, x + rows.start * incx, incx, piece);
      const auto update = [&](auto columns, int64_t j) DOD_INLINED {
        T factors[1][columns];
        for (int c = 0; c < columns; ++c) {
          factors[0][c] = scaled(alpha, conjugation(y[(j + c) * incy]));
        }
        update_columns<bytes>({in}, factors, a.block(rows, {j, columns}));
      };
      // Several columns at once take less time, except in the second-level cache, where eight
      // threads are slower with them.
      constexpr int64_t kNearestCache = 32 << 10, kOwnCache = 1 << 20;
      const int64_t bytes = a.rows * a.columns * int64_t(sizeof(T));
      const bool several = bytes <= kNearestCache || bytes > kOwnCache;
      several ? each_run<4>(0, a.columns, update) : each_run<1>(0, a.columns, update);
    });
  });
}

}  // namespace
}  // namespace dod::core

#define KERNEL(p, routine, parameters, arguments)                                      \
  void dod_blas_x##p##routine parameters {                                             \
    dod::core::ger(*alpha, x, *incx, y, *incy, #routine[3] == 'c', {a, *m, *n, *lda}); \
  }
DOD_GER_KERNELS(KERNEL)
