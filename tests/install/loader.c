/* Loads the library by name, uses it on all cores and unloads it, again and again: nothing of it may stay, and
   its end must not disturb the process. Prints why when it fails. */
#include <dlfcn.h>
#include <pthread.h>
#include <stdint.h>
#include <stdio.h>
#include <sys/wait.h>
#include <unistd.h>

#define CHECK(what)  \
  if (!(what)) {     \
    puts(#what);     \
    return 1;        \
  }

enum { kLength = 100000 };
static double x[kLength], y[kLength];

/* The number that the next thread-specific value gets; it grows when somebody forgets one. */
static unsigned next_key(void) {
  pthread_key_t key = -1;
  if (pthread_key_create(&key, NULL) == 0) pthread_key_delete(key);
  return key;
}

int main(int argc, char** argv) {
  unsigned key = 0;
  CHECK(argc == 2);
  for (int round = 0; round < 3; ++round) {
    void* const library = dlopen(argv[1], RTLD_NOW);
    if (!library) puts(dlerror());
    CHECK(library);
    void (*daxpy)(const int64_t*, const double*, const double*, const int64_t*, double*, const int64_t*);
    *(void**)&daxpy = dlsym(library, "dod_blas_daxpy");
    CHECK(daxpy);

    const int64_t n = kLength, one = 1;
    const double alpha = 2;
    for (int i = 0; i < kLength; ++i) x[i] = i, y[i] = 1;
    daxpy(&n, &alpha, x, &one, y, &one);
    for (int i = 0; i < kLength; ++i) CHECK(y[i] == 1 + 2.0 * i);

    CHECK(dlclose(library) == 0);
    CHECK(!dlopen(argv[1], RTLD_NOW | RTLD_NOLOAD));
    if (round == 0) key = next_key();
    CHECK(next_key() == key);
    const pid_t child = fork();
    if (child == 0) _exit(0);
    int status = 1;
    CHECK(waitpid(child, &status, 0) == child && status == 0);
  }
  return 0;
}
