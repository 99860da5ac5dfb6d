/* Loads the library by name, uses it on all cores and unloads it, again and again: nothing of it
   may stay, and its end must not disturb the process. Prints why when it fails. */
#include <dlfcn.h>
#include <limits.h>
#include <pthread.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#define CHECK(what) \
  if (!(what)) {    \
    puts(#what);    \
    return 1;       \
  }

enum { kLength = 100000 };
static double x[kLength], y[kLength];

/* How many thread-specific values the process can still have; fewer when somebody forgets one. */
static int free_keys(void) {
  pthread_key_t keys[PTHREAD_KEYS_MAX];
  int count = 0;
  while (count < PTHREAD_KEYS_MAX && pthread_key_create(&keys[count], NULL) == 0) ++count;
  for (int i = 0; i < count; ++i) pthread_key_delete(keys[i]);
  return count;
}

/* The MB of addresses that the process has. */
static long addresses(void) {
  long pages = 0;
  FILE* const file = fopen("/proc/self/statm", "r");
  if (!file || fscanf(file, "%ld", &pages) != 1) return -1;
  fclose(file);
  return pages * sysconf(_SC_PAGESIZE) >> 20;
}

/* Whether a child can end that doesn't call the library itself, and closes it or not. */
static int child_ends(void* library) {
  const pid_t child = fork();
  if (child == 0) {
    alarm(60);
    if (library) dlclose(library);
    exit(0);
  }
  int status = 1;
  return waitpid(child, &status, 0) == child && status == 0;
}

int main(int argc, char** argv) {
  int free_after_first = 0;
  long addresses_after_first = 0;
  CHECK(argc == 2);
  for (int round = 0; round < 3; ++round) {
    void* const library = dlopen(argv[1], RTLD_NOW);
    if (!library) puts(dlerror());
    CHECK(library);
    void (*daxpy)(const int64_t*, const double*, const double*, const int64_t*, double*,
                  const int64_t*);
    *(void**)&daxpy = dlsym(library, "dod_blas_daxpy");
    CHECK(daxpy);
    void (*dpotrf)(const char*, const int64_t*, double*, const int64_t*, int64_t*);
    *(void**)&dpotrf = dlsym(library, "dod_lapack_dpotrf");
    CHECK(dpotrf);

    const int64_t n = kLength, one = 1;
    const double alpha = 2;
    for (int i = 0; i < kLength; ++i) x[i] = i, y[i] = 1;
    daxpy(&n, &alpha, x, &one, y, &one);
    for (int i = 0; i < kLength; ++i) CHECK(y[i] == 1 + 2.0 * i);
    double square = 9;
    int64_t info = 1;
    dpotrf("L", &one, &square, &one, &info);
    CHECK(info == 0 && square == 3);
    CHECK(child_ends(NULL));
    CHECK(child_ends(library));

    CHECK(dlclose(library) == 0);
    CHECK(!dlopen(argv[1], RTLD_NOW | RTLD_NOLOAD));
    if (round == 0) free_after_first = free_keys();
    CHECK(free_keys() == free_after_first);
    CHECK(child_ends(NULL));
    if (round == 0) addresses_after_first = addresses();
    CHECK(addresses() <= addresses_after_first + 10);
  }
  return 0;
}
