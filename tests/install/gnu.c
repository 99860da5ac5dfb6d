/* A program with GNU's OpenMP runtime, as gcc builds them: prints how many threads the library
   would take, after asking that runtime for the number given, if any. */
#include <dod/serv.h>
#include <stdio.h>
#include <stdlib.h>

void omp_set_num_threads(int threads);

int main(int argc, char** argv) {
  if (argc > 1) omp_set_num_threads(atoi(argv[1]));
  printf("%d\n", dod_serv_get_max_threads());
  return 0;
}
