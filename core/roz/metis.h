/* A small library in front of METIS, which is opened for the solver alone. METIS then finds here
   what it would take from the C library: random numbers, for which threads would queue up and which
   would differ from run to run; signals, with which it leaves when memory is short; and memory. */
#ifndef DOD_CORE_ROZ_METIS_H
#define DOD_CORE_ROZ_METIS_H

#include <metis.h>
#include <stdint.h>

typedef struct {
  void* (*allocate)(uint64_t bytes, int32_t alignment);
  void* (*reallocate)(void* block, uint64_t bytes, int32_t alignment);
  void (*release)(void* block);
} dod_metis_memory;

/* Must be called first. Zero if METIS was already in use by somebody else, and so doesn't find what
   stands here; the separation of graphs may then end the process when memory is short. */
int dod_metis_start(const dod_metis_memory* memory);

/* The vertices in the order of their elimination, and each one's place there. Returns METIS's own
   codes, as do the other functions. */
int dod_metis_order(idx_t n, idx_t* start, idx_t* neighbour, idx_t* weight, idx_t* options,
                    idx_t* order, idx_t* place);
/* The side of each vertex, 0 or 1, or 2 for the separator between them. */
int dod_metis_separate(idx_t n, idx_t* start, idx_t* neighbour, idx_t* weight, idx_t* options,
                       idx_t* side);
/* Makes a separator smaller, from the sides that it is given. Vertices may change theirs where
   `fixed` is -1. */
int dod_metis_refine(idx_t n, idx_t* start, idx_t* neighbour, idx_t* weight, idx_t* fixed,
                     idx_t* side);

#endif
