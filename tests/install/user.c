#include <complex.h>
#include <dod/blas.h>
#include <dod/roz.h>
#include <dod/serv.h>

/* The sparse solver needs one more library, which it finds by itself. */
static int64_t solve(void) {
  const int64_t n = 3, start[] = {1, 3, 5, 6}, column[] = {1, 2, 2, 3, 3};
  const int64_t one = 1, quiet = 0, positive_definite = 2, everything = 13, release = -1;
  const double a[] = {4, -1, 4, -1, 4};
  double b[] = {2, 4, 10}, x[3];
  void* handle[64] = {0};
  int64_t settings[64] = {0}, error, none;
  dod_roz_zazive(handle, &one, &one, &positive_definite, &everything, &n, a, start, column, 0, &one,
                 settings, &quiet, b, x, &error);
  dod_roz_zazive(handle, &one, &one, &positive_definite, &release, &n, a, start, column, 0, &one,
                 settings, &quiet, b, x, &none);
  return error;
}

int main(void) {
  const int64_t n = 3, one = 1;
  const double _Complex alpha = 2 * I;
  double _Complex x[] = {1, 2, 3}, y[] = {1, 1, 1};
  dod_blas_zaxpy(&n, &alpha, x, &one, y, &one);
  return solve() == 0 && y[2] == 1 + 6 * I && dod_serv_get_max_threads() >= 1 ? 0 : 1;
}
