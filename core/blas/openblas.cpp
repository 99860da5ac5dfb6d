// Makes OpenBLAS a set of sequential kernels: its own threads would spin beside ours.
#include <cstdio>
#include <cstdlib>

extern "C" {
void gotoblas_init();
int openblas_get_parallel();
void openblas_set_num_threads(int);
void blas_thread_shutdown_();

// OpenBLAS's destructor clears its table of kernels and its memory, which threads that are still in
// a call when main returns have need of. The linker puts this in its place; the system reclaims
// everything.
void __wrap_gotoblas_quit() {}
}

__attribute__((constructor)) static void keep_openblas_sequential() {
  gotoblas_init();  // a constructor too, which may come after this one; the second run does nothing
  if (openblas_get_parallel() != 1) {
    std::fputs(
        "dod_core was built with a variant of OpenBLAS that several threads cannot call at once; "
        "it needs the pthread variant.\n",
        stderr);
    std::abort();
  }
  openblas_set_num_threads(1);
  blas_thread_shutdown_();
}
