// Puts right what OpenBLAS's kernels do wrong. Some complex ones go one element beyond a vector,
// which is a whole column further on where the vector is a row of a matrix; others take a factor
// that is not a number for 0. Its BLAS and LAPACK routines call them in many places, so the linker
// puts these functions before them. Every processor has kernels of its own.
#include <cstdint>

#include "core/service/arithmetic.hpp"

namespace dod {
namespace {

// y + alpha x. Where x or y lies half an element off, the next one is read, or the first half of it
// written back; so the last one goes by itself, as one of several that lie apart.
template <class Kernel>
int add(Kernel* kernel, long n, float alpha, float alpha_i, float* x, long incx, float* y,
        long incy) {
  const uintptr_t places = reinterpret_cast<uintptr_t>(x) | reinterpret_cast<uintptr_t>(y);
  if (n > 0 && incx == 1 && incy == 1 && places % sizeof(std::complex<float>)) {
    --n;
    kernel(1, 0, 0, alpha, alpha_i, x + 2 * n, 2, y + 2 * n, 2, nullptr, 0);
  }
  return kernel(n, 0, 0, alpha, alpha_i, x, incx, y, incy, nullptr, 0);
}

// y + alpha A x. Where two rows are left over from groups of four, the next element of x is read;
// so the last column goes by itself, with an x that goes nowhere.
template <class R, class Kernel>
int multiply(Kernel* kernel, long m, long n, long unused, R alpha, R alpha_i, R* a, long lda, R* x,
             long incx, R* y, long incy, R* buffer) {
  if (m % 4 == 2 && n > 0) {
    --n;
    kernel(m, 1, unused, alpha, alpha_i, a + 2 * n * lda, lda, x + 2 * n * incx, 0, y, incy,
           buffer);
  }
  return n > 0 ? kernel(m, n, unused, alpha, alpha_i, a, lda, x, incx, y, incy, buffer) : 0;
}

// A dot product reads on where an increment isn't 1 or, on processors without AVX, x lies half an
// element off. So the last elements take part as copies.
template <class T, class Kernel>
T dot(Kernel* kernel, long n, T* x, long incx, T* y, long incy) {
  const bool is_off = reinterpret_cast<uintptr_t>(x) % sizeof(std::complex<float>);
  if (n <= 0 || (incx == 1 && incy == 1 && !is_off)) return kernel(n, x, incx, y, incy);
  --n;
  alignas(16) T last[] = {x[n * incx], y[n * incy]};
  return kernel(n, x, incx, y, incy) + kernel(1, last, 1, last + 1, 1);
}

// y + alpha A x, of which the upper triangle is stored, in its last `columns` columns. With an odd
// number of rows the next element of y is read; so the last column goes by itself.
template <class T, class Kernel>
int multiply_upper(bool hermitian, Kernel* kernel, long n, long columns, double alpha,
                   double alpha_i, T* a, long lda, T* x, long incx, T* y, long incy, T* buffer) {
  if (n % 2 && columns > 0) {
    --n, --columns;
    const Conjugation<T> mirrored(hermitian);
    const T factor(alpha, alpha_i), last = times(factor, x[n * incx]), *const column = a + n * lda;
    T sum = 0;
    for (long i = 0; i < n; ++i) {
      y[i * incy] += times(column[i], last);
      sum += times(mirrored(column[i]), x[i * incx]);
    }
    const T diagonal = hermitian ? column[n].real() : column[n];
    y[n * incy] += times(factor, sum) + times(diagonal, last);
  }
  return columns > 0 ? kernel(n, columns, alpha, alpha_i, a, lda, x, incx, y, incy, buffer) : 0;
}

// x = alpha x where alpha is not a number: the kernels could leave zeros, and a failure would look
// like a result.
template <class T>
[[gnu::noinline]] int scale_by_nan(long n, T alpha, T* x, long incx) {
  for (long i = 0; i < n; ++i) x[i * incx] = times(alpha, x[i * incx]);
  return 0;
}

}  // namespace
}  // namespace dod

#define AXPY(kernel)                                                                         \
  extern "C" int __real_##kernel(long, long, long, float, float, float*, long, float*, long, \
                                 float*, long);                                              \
  extern "C" int __wrap_##kernel(long n, long, long, float alpha, float alpha_i, float* x,   \
                                 long incx, float* y, long incy, float*, long) {             \
    return dod::add(__real_##kernel, n, alpha, alpha_i, x, incx, y, incy);                   \
  }
#define GEMV(R, kernel)                                                                           \
  extern "C" int __real_##kernel(long, long, long, R, R, R*, long, R*, long, R*, long, R*);       \
  extern "C" int __wrap_##kernel(long m, long n, long unused, R alpha, R alpha_i, R* a, long lda, \
                                 R* x, long incx, R* y, long incy, R* buffer) {                   \
    return dod::multiply(__real_##kernel, m, n, unused, alpha, alpha_i, a, lda, x, incx, y, incy, \
                         buffer);                                                                 \
  }
#define DOT(T, kernel)                                                     \
  extern "C" T __real_##kernel(long, T*, long, T*, long);                  \
  extern "C" T __wrap_##kernel(long n, T* x, long incx, T* y, long incy) { \
    return dod::dot(__real_##kernel, n, x, incx, y, incy);                 \
  }
#define UPPER(hermitian, kernel)                                                                  \
  extern "C" int __real_##kernel(long, long, double, double, std::complex<double>*, long,         \
                                 std::complex<double>*, long, std::complex<double>*, long,        \
                                 std::complex<double>*);                                          \
  extern "C" int __wrap_##kernel(long n, long columns, double alpha, double alpha_i,              \
                                 std::complex<double>* a, long lda, std::complex<double>* x,      \
                                 long incx, std::complex<double>* y, long incy,                   \
                                 std::complex<double>* buffer) {                                  \
    return dod::multiply_upper(hermitian, __real_##kernel, n, columns, alpha, alpha_i, a, lda, x, \
                               incx, y, incy, buffer);                                            \
  }
// What isn't used is passed on, so that nothing but a comparison stands before the kernel.
#define SCAL(R, kernel)                                                                           \
  extern "C" int __real_##kernel(long, long, long, R, R*, long, R*, long, R*, long);              \
  extern "C" int __wrap_##kernel(long n, long i, long j, R alpha, R* x, long incx, R* y, long ly, \
                                 R* z, long lz) {                                                 \
    if (alpha != alpha) return dod::scale_by_nan(n, alpha, x, incx);                              \
    return __real_##kernel(n, i, j, alpha, x, incx, y, ly, z, lz);                                \
  }
#define COMPLEX_SCAL(R, kernel)                                                                  \
  extern "C" int __real_##kernel(long, long, long, R, R, std::complex<R>*, long, R*, long, R*,   \
                                 long);                                                          \
  extern "C" int __wrap_##kernel(long n, long i, long j, R alpha, R alpha_i, std::complex<R>* x, \
                                 long incx, R* y, long ly, R* z, long lz) {                      \
    if (alpha != alpha || alpha_i != alpha_i) {                                                  \
      return dod::scale_by_nan(n, {alpha, alpha_i}, x, incx);                                    \
    }                                                                                            \
    return __real_##kernel(n, i, j, alpha, alpha_i, x, incx, y, ly, z, lz);                      \
  }

// A line for each kernel that the archive has, for example cgemv(cgemv_n_HASWELL).
#define caxpy(kernel) AXPY(kernel)
#define cgemv(kernel) GEMV(float, kernel)
#define zgemv(kernel) GEMV(double, kernel)
#define cdot(kernel) DOT(std::complex<float>, kernel)
#define zdot(kernel) DOT(std::complex<double>, kernel)
#define zhemv(kernel) UPPER(true, kernel)
#define zsymv(kernel) UPPER(false, kernel)
#define sscal(kernel) SCAL(float, kernel)
#define dscal(kernel) SCAL(double, kernel)
#define cscal(kernel) COMPLEX_SCAL(float, kernel)
#define zscal(kernel) COMPLEX_SCAL(double, kernel)
#include "openblas_repairs.inc"
