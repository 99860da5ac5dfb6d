#include "core/roz/metis.h"

#include <setjmp.h>
#include <signal.h>
#include <stdarg.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

/* METIS's own: what it allocates between these two calls is released by the second, and its signal
   handlers are taken away. */
int gk_malloc_init(void);
void gk_malloc_cleanup(int shows_statistics);
int gk_siguntrap(void);

static dod_metis_memory used;
static _Thread_local uint64_t random_state;
static _Thread_local jmp_buf* way_out;

/* ---- What METIS finds here instead of in the C library */

void srand(unsigned seed) { random_state = seed; }

int rand(void) {
  uint64_t z = random_state += 0x9e3779b97f4a7c15;
  z = (z ^ (z >> 30)) * 0xbf58476d1ce4e5b9;
  z = (z ^ (z >> 27)) * 0x94d049bb133111eb;
  return (int)(z >> 33);
}

void* malloc(size_t bytes) { return used.allocate(bytes, 0); }
void* realloc(void* block, size_t bytes) { return used.reallocate(block, bytes, 0); }
void free(void* block) { used.release(block); }
void* calloc(size_t count, size_t bytes) {
  void* const block = malloc(count * bytes);
  return block ? memset(block, 0, count * bytes) : block;
}

void (*__sysv_signal(int signal, void (*handler)(int)))(int) {
  (void)signal, (void)handler;
  return SIG_DFL;
}
int raise(int signal) { longjmp(*way_out, signal); }

/* It explains its signals on the screen. */
int __fprintf_chk(FILE* file, int flag, const char* format, ...) {
  (void)file, (void)flag, (void)format;
  return 0;
}
int __vfprintf_chk(FILE* file, int flag, const char* format, va_list values) {
  (void)file, (void)flag, (void)format, (void)values;
  return 0;
}

/* ---- What the solver calls */

typedef enum { ORDER, SEPARATE, REFINE } Task;

/* more: the places of an order, or what a refinement leaves where it is. */
static int call(Task task, idx_t n, idx_t* start, idx_t* neighbour, idx_t* weight, idx_t* options,
                idx_t* result, idx_t* more) {
  const real_t imbalance = 1.2f; /* what METIS allows the other two */
  idx_t size;
  switch (task) {
    case ORDER:
      return METIS_NodeND(&n, start, neighbour, weight, options, result, more);
    case SEPARATE:
      return METIS_ComputeVertexSeparator(&n, start, neighbour, weight, options, &size, result);
    default:
      return METIS_NodeRefine(n, start, weight, neighbour, result, more, imbalance);
  }
}

/* METIS may end every call with a signal. */
static int run(Task task, idx_t n, idx_t* start, idx_t* neighbour, idx_t* weight, idx_t* options,
               idx_t* result, idx_t* more) {
  jmp_buf here;
  int status;
  way_out = &here;
  switch (setjmp(here)) {
    case 0:
      if (!gk_malloc_init()) return METIS_ERROR_MEMORY;
      status = call(task, n, start, neighbour, weight, options, result, more);
      gk_malloc_cleanup(0);
      return status;
    case SIGABRT:
      status = METIS_ERROR_MEMORY;
      break;
    default:
      status = METIS_ERROR;
  }
  gk_siguntrap();
  gk_malloc_cleanup(0); /* once for what METIS has begun by itself, */
  gk_malloc_cleanup(0); /* and once for what was begun here */
  return status;
}

int dod_metis_order(idx_t n, idx_t* start, idx_t* neighbour, idx_t* weight, idx_t* options,
                    idx_t* order, idx_t* place) {
  return run(ORDER, n, start, neighbour, weight, options, order, place);
}

int dod_metis_separate(idx_t n, idx_t* start, idx_t* neighbour, idx_t* weight, idx_t* options,
                       idx_t* side) {
  return run(SEPARATE, n, start, neighbour, weight, options, side, NULL);
}

int dod_metis_refine(idx_t n, idx_t* start, idx_t* neighbour, idx_t* weight, idx_t* fixed,
                     idx_t* side) {
  return run(REFINE, n, start, neighbour, weight, NULL, side, fixed);
}

static int asked;
static void* refuse(uint64_t bytes, int32_t alignment) {
  (void)bytes, (void)alignment;
  asked = 1;
  return NULL;
}

int dod_metis_start(const dod_metis_memory* memory) {
  idx_t start[] = {0, 1, 2}, neighbour[] = {1, 0}, order[2], place[2];
  used.allocate = refuse;
  dod_metis_order(2, start, neighbour, NULL, NULL, order, place);
  used = *memory;
  return asked;
}
