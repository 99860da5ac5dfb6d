// A symmetric matrix, of which one triangle is stored, times a vector: whole, or on some of its
// columns, which is a thread's part of it. A is read once, each entry serving both of its places.
#include "core/blas/columns.hpp"
#include "core/blas/kernels.hpp"
#include "core/blas/triangle.hpp"
#include "core/blas/vectors.hpp"

namespace dod::core {
namespace {

// Adds to y what some columns of the triangle in A contribute to alpha A x.
template <class T>
void symv_columns(Triangle uplo, T alpha, Matrix<const T> a, Range columns, const T* x, T* y) {
  const StoredTriangle triangle{uplo, a.columns};
  const Sums how{may_align_sums()};
  run_on_processor([=](auto bytes) DOD_INLINED {
    each_run<4>(columns.start, columns.end(), [&](auto count, int64_t j) DOD_INLINED {
      const Range rows = triangle.beside({j, count});
      T factors[count], sums[count];
      for (int c = 0; c < count; ++c) factors[c] = alpha * x[j + c];
      multiply_columns<bytes, count, true, true>(a.block(rows, {j, count}), factors, y + rows.start,
                                                 x + rows.start, sums, how);
      for (int c = 0; c < count; ++c) {
        const T* const column = a.at(j, j + c);
        const Range inside = triangle.inside(c, count);
        for (int64_t r = inside.start; r < inside.end(); ++r) {
          y[j + r] += column[r] * factors[c];
          sums[c] += column[r] * x[j + r];
        }
        y[j + c] += column[c] * factors[c] + alpha * sums[c];
      }
    });
  });
}

template <class T>
void symv(Triangle uplo, T alpha, Matrix<const T> a, const T* x, int64_t incx, T beta, T* y,
          int64_t incy) {
  const int64_t n = a.columns;
  scale(n, beta, first_element(n, y, incy), incy);
  if (alpha == 0) return;
  if (incx == 1 && incy == 1) return symv_columns(uplo, alpha, a, {0, n}, x, y);
  each_diagonal_block<T>({uplo, n}, true, [&](Slice own, Slice beside, T* in, T* out) {
    Kernels<T>::copy(own.length, own.of(x, incx), incx, in, 1);
    std::fill_n(out, own.length, T{});
    symv_columns(uplo, alpha, a.block(own, own), {0, own.length}, in, out);
    const Matrix<const T> panel = a.block(beside, own);
    Kernels<T>::gemv('T', panel.rows, panel.columns, alpha, panel.data, panel.ld,
                     beside.of(x, incx), incx, 1, out, 1);
    Kernels<T>::gemv('N', panel.rows, panel.columns, alpha, panel.data, panel.ld, in, 1, 1,
                     beside.of(y, incy), incy);
    Kernels<T>::axpy(own.length, 1, out, 1, own.of(y, incy), incy);
  });
}

}  // namespace
}  // namespace dod::core

#define VALUES_symv (dod::triangle_of(*uplo), *alpha, {a, *n, *n, *lda}, x, *incx, *beta, y, *incy)
#define VALUES_symv_columns \
  (dod::triangle_of(*uplo), *alpha, {a, *n, *n, *lda}, {*first, *last - *first}, x, y)
#define KERNEL(p, routine, parameters, arguments) \
  void dod_blas_x##p##routine parameters { dod::core::routine VALUES_##routine; }
#define KERNELS(p, T) DOD_SYMV_KERNELS(KERNEL, p, T)
DOD_FOR_EACH_REAL(KERNELS)

// LAPACK's routines call these under OpenBLAS's names, whose own kernels read beyond the vectors
// and the matrix on processors without AVX.
extern "C" {
decltype(dod_blas_xssymv) __wrap_ssymv_ [[gnu::alias("dod_blas_xssymv")]];
decltype(dod_blas_xdsymv) __wrap_dsymv_ [[gnu::alias("dod_blas_xdsymv")]];
}
