/*
 * Runs a complex axpy on 100000 elements and expects exactly 1 + 6i in each.
 */
#include <dod/blas.h>

#include <vector>

int main() {
  const int64_t n = 100000, one = 1;
  const std::complex<double> alpha(0, 2);
  std::vector<std::complex<double>> x(n, 3), y(n, 1);
  dod_blas_zaxpy(&n, &alpha, x.data(), &one, y.data(), &one);
  return y == std::vector<std::complex<double>>(n, {1, 6}) ? 0 : 1;
}
