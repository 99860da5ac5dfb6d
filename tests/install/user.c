#include <complex.h>
#include <dod/blas.h>
#include <dod/serv.h>

int main(void) {
  const int64_t n = 3, one = 1;
  const double _Complex alpha = 2 * I;
  double _Complex x[] = {1, 2, 3}, y[] = {1, 1, 1};
  dod_blas_zaxpy(&n, &alpha, x, &one, y, &one);
  return y[2] == 1 + 6 * I && dod_serv_get_max_threads() >= 1 ? 0 : 1;
}
