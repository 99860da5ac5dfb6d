// Keeps threaded routines on the thread that calls them inside a parallel body.
#include <dod/lapack.h>
#include <dod/serv.h>

namespace {

thread_local int depth = 0;
thread_local int32_t saved_count = 0;

}  // namespace

void dod_lapack_omp_parallel_enter() {
  if (depth++ == 0) saved_count = dod_serv_set_num_threads_local(1);
}

void dod_lapack_omp_parallel_exit() {
  if (--depth == 0) dod_serv_set_num_threads_local(saved_count);
}
