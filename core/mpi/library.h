/* What the distributed solver needs of MPI. Whose MPI that is, only the library
   behind this header knows: it is opened when a program brings a communicator,
   and the program must run the same MPI.

   A communicator is its Fortran handle. All calls for one come from one thread
   at a time, and MPI ends the program when one fails. */
#ifndef DOD_MPI_LIBRARY_H
#define DOD_MPI_LIBRARY_H

#include <stdint.h>

typedef struct {
  void* data;
  int64_t bytes; /* of any number; sender and receiver agree on it */
  int32_t peer;
  int32_t sends;    /* or receives */
  uint64_t request; /* MPI's own */
} dod_mpi_message;

typedef enum { DOD_MPI_INT32, DOD_MPI_INT64, DOD_MPI_FLOAT, DOD_MPI_DOUBLE } dod_mpi_type;
typedef enum { DOD_MPI_SUM, DOD_MPI_MIN } dod_mpi_operation;

typedef struct {
  /* Whether the program has started this MPI and not ended it. */
  int32_t (*running)(void);
  /* The library's own copy of a program's communicator, which lives as long as that; -1 if it is
     none. The lower half is its handle; as a whole, no two copies of a process are the same, though
     handles return. The processes must make the first call for a communicator together. */
  int64_t (*copy)(int32_t comm);
  /* Those of the same color, in the order of their places. */
  int32_t (*split)(int32_t comm, int32_t color, int32_t place);
  void (*release)(int32_t comm);
  int32_t (*rank)(int32_t comm);
  int32_t (*size)(int32_t comm);
  /* Begins to send and receive. The messages stay where they are until `finish` has returned. */
  void (*start)(int32_t comm, dod_mpi_message* messages, int64_t count);
  void (*finish)(dod_mpi_message* messages, int64_t count);
  void (*broadcast)(int32_t comm, void* data, int64_t bytes, int32_t root);
  /* The result replaces what `root` has, or everybody's if root is -1. */
  void (*reduce)(int32_t comm, void* data, int64_t count, dod_mpi_type type,
                 dod_mpi_operation operation, int32_t root);
} dod_mpi;

__attribute__((visibility("default"))) const dod_mpi* dod_mpi_functions(void);

#endif
