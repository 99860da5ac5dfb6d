// The rank-1 and rank-2 updates of the stored triangle of a symmetric matrix: whole, or on some of
// its columns, which is a thread's part of them.
#include "core/blas/columns.hpp"
#include "core/blas/kernels.hpp"
#include "core/blas/triangle.hpp"

namespace dod::core {
namespace {

// Adds alpha (x[0] y[0]^T + x[1] y[1]^T + ...) to what some columns store.
template <int kRank, class T>
void update(Triangle uplo, T alpha, const T* const (&x)[kRank], const T* const (&y)[kRank],
            Matrix<T> a, Range columns) {
  // A zero alpha returns before x, y or A is read, so NaN or infinity in the vectors can't reach
  // the triangle.
  if (alpha == 0) return;
  const StoredTriangle triangle{uplo, a.columns};
  run_on_processor([&](auto bytes) DOD_INLINED {
    each_run<4>(columns.start, columns.end(), [&](auto count, int64_t j) DOD_INLINED {
      // With n = 10 and columns 4 to 7, these are rows 8 and 9 of a lower triangle, or rows 0 to 3
      // of an upper one.
      const Range rows = triangle.beside({j, count});
      const T* beside[kRank];
      T factors[kRank][count];
      for (int k = 0; k < kRank; ++k) {
        beside[k] = x[k] + rows.start;
        for (int c = 0; c < count; ++c) factors[k][c] = alpha * y[k][j + c];
      }
      update_columns<bytes>(beside, factors, a.block(rows, {j, count}));
      for (int c = 0; c < count; ++c) {
        // Points at row j, the first of the diagonal block, so c and r below count from there.
        T* const column = a.at(j, j + c);
        const Range inside = triangle.inside(c, count);
        for (int k = 0; k < kRank; ++k) {
          // The diagonal has its own line because `inside` leaves it out: column 1 of 4 gets row 0
          // in an upper triangle, rows 2 and 3 in a lower one.
          column[c] += x[k][j + c] * factors[k][c];
          for (int64_t r = inside.start; r < inside.end(); ++r) {
            column[r] += x[k][j + r] * factors[k][c];
          }
        }
      }
    });
  });
}

// Updates the full rectangle beside a diagonal block. y must be contiguous, hence the packed copy;
// x keeps its increment.
template <class T>
void add_panel(T alpha, const T* x, int64_t incx, const T* y, Matrix<T> a) {
  Kernels<T>::ger(a.rows, a.columns, alpha, x, incx, y, 1, a.data, a.ld);
}

template <class T>
void syr(Triangle uplo, T alpha, const T* x, int64_t incx, Matrix<T> a) {
  if (incx == 1) return update<1>(uplo, alpha, {x}, {x}, a, {0, a.columns});
  // Blocks take 8 KB of elements: 2500 doubles go as 1024, 1024 and 452.
  each_diagonal_block<T>({uplo, a.columns}, true, [&](Slice own, Slice beside, T* copy, T*) {
    Kernels<T>::copy(own.length, own.of(x, incx), incx, copy, 1);
    update<1>(uplo, alpha, {copy}, {copy}, a.block(own, own), {0, own.length});
    add_panel(alpha, beside.of(x, incx), incx, copy, a.block(beside, own));
  });
}

template <class T>
void syr2(Triangle uplo, T alpha, const T* x, int64_t incx, const T* y, int64_t incy, Matrix<T> a) {
  // Swapping the second pair gives alpha (x y^T + y x^T), which is symmetric, so one triangle is
  // enough. One increment other than 1 sends both vectors through the copies.
  if (incx == 1 && incy == 1) return update<2>(uplo, alpha, {x, y}, {y, x}, a, {0, a.columns});
  each_diagonal_block<T>({uplo, a.columns}, true, [&](Slice own, Slice beside, T* in_x, T* in_y) {
    Kernels<T>::copy(own.length, own.of(x, incx), incx, in_x, 1);
    Kernels<T>::copy(own.length, own.of(y, incy), incy, in_y, 1);
    update<2>(uplo, alpha, {in_x, in_y}, {in_y, in_x}, a.block(own, own), {0, own.length});
    // Both products are needed here too, each pairing the rows beside the block with the other
    // vector's copy.
    add_panel(alpha, beside.of(x, incx), incx, in_y, a.block(beside, own));
    add_panel(alpha, beside.of(y, incy), incy, in_x, a.block(beside, own));
  });
}

}  // namespace
}  // namespace dod::core

#define TRIANGLE dod::triangle_of(*uplo), *alpha
#define MATRIX \
  { a, *n, *n, *lda }
// `last` is exclusive.
#define COLUMNS \
  { *first, *last - *first }
#define CALL_syr syr(TRIANGLE, x, *incx, MATRIX)
#define CALL_syr2 syr2(TRIANGLE, x, *incx, y, *incy, MATRIX)
// No increment is passed: x is read as contiguous and indexed from element 0 of the whole vector,
// not from `first`.
#define CALL_syr_columns update<1>(TRIANGLE, {x}, {x}, MATRIX, COLUMNS)
#define CALL_syr2_columns update<2>(TRIANGLE, {x, y}, {y, x}, MATRIX, COLUMNS)
#define KERNEL(p, routine, parameters, arguments) \
  void dod_blas_x##p##routine parameters { dod::core::CALL_##routine; }
#define KERNELS(p, T) DOD_SYR_KERNELS(KERNEL, p, T)
DOD_FOR_EACH_REAL(KERNELS)
