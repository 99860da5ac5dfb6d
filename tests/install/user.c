/*
 * Uses the library from plain C: a complex axpy, a sparse solve, a matrix conversion and the
 * thread count. main installs watch before it calls solve, so that the solver's progress lands in
 * done, which is compared with 100 only after solve has returned. The exit code is 0 only if all
 * results fit.
 */
#include <complex.h>
#include <dod/blas.h>
#include <dod/roz.h>
#include <dod/serv.h>
#include <dod/sparse.h>

static int64_t done;
static int32_t watch(const int64_t* thread, const int64_t* step, const char* stage,
                     int32_t stage_length) {
  (void)thread, (void)stage, (void)stage_length;
  done = *step;
  return 0;
}

/* The sparse solver needs one more library, which it finds by itself. */
static int64_t solve(void) {
  /* The upper triangle by rows, counted from one: 4 on the diagonal, -1 beside it. This b belongs
     to the solution 1, 2, 3. */
  const int64_t n = 3, start[] = {1, 3, 5, 6}, column[] = {1, 2, 2, 3, 3};
  const int64_t one = 1, quiet = 0, positive_definite = 2, everything = 13, release = -1;
  const double a[] = {4, -1, 4, -1, 4};
  double b[] = {2, 4, 10}, x[3];
  void* handle[64] = {0};
  int64_t settings[64] = {0}, error, none;
  dod_roz_zazive(handle, &one, &one, &positive_definite, &everything, &n, a, start, column, 0, &one,
                 settings, &quiet, b, x, &error);
  /* The release reports into none, so that error keeps the status of the solve. */
  dod_roz_zazive(handle, &one, &one, &positive_definite, &release, &n, a, start, column, 0, &one,
                 settings, &quiet, b, x, &none);
  return error;
}

/* Arrays that the library makes are the caller's to release. */
static int64_t sort_by_rows(void) {
  int64_t rows[] = {1, 0}, columns[] = {0, 1}, *starts, *indices, sorted;
  double values[] = {3, 2}, *by_rows;
  sparse_handle* a;
  if (dod_sparse_d_create_coo_i8(&a, 0, 2, 2, 2, rows, columns, values)) return 1;
  if (dod_sparse_d_convert_coo_to_csr_i8(a, &starts, &indices, &by_rows, &sorted)) return 1;
  /* Row 0 holds just the 2 in column 1, so it must come first although it was given second. Read
     this before the arrays are freed. */
  const int wrong = starts[2] != 2 || indices[0] != 1 || by_rows[0] != 2;
  dod_serv_free(starts);
  dod_serv_free(indices);
  dod_serv_free(by_rows);
  return dod_sparse_destroy_i8(a) || wrong;
}

int main(void) {
  const int64_t n = 3, one = 1;
  const double _Complex alpha = 2 * I;
  double _Complex x[] = {1, 2, 3}, y[] = {1, 1, 1};
  dod_blas_zaxpy(&n, &alpha, x, &one, y, &one);
  dod_serv_set_progress(watch);
  return solve() == 0 && done == 100 && sort_by_rows() == 0 && y[2] == 1 + 6 * I &&
                 dod_serv_get_max_threads() >= 1
             ? 0
             : 1;
}
