/* The functions of library.h on the MPI with whose mpicc this file is compiled:
   mpicc -shared -fPIC -O2 library.c -o libdod_mpi.so */
#include "library.h"

#include <mpi.h>
#include <pthread.h>
#include <sched.h>
#include <string.h>

/* MPI counts with 32 bits: what is longer goes in parts of this size. */
#ifndef DOD_MPI_LONGEST
#define DOD_MPI_LONGEST (1 << 30)
#endif

static int32_t running(void) {
  int begun, ended;
  MPI_Initialized(&begun);
  if (!begun) return 0;
  MPI_Finalized(&ended);
  return !ended;
}

/* ---- Communicators */

static int release_copy(MPI_Comm comm, int key, void* copy, void* unused) {
  (void)comm, (void)key, (void)unused;
  MPI_Comm own = MPI_Comm_f2c((MPI_Fint)(intptr_t)copy);
  return MPI_Comm_free(&own);
}

/* Whether processes can talk to each other with it. MPI would end the program at a handle of
   nothing, such as one that has been freed. */
static int serves(MPI_Comm comm) {
  int has_others = 1; /* beside its own group */
  MPI_Errhandler usual;
  MPI_Comm_get_errhandler(MPI_COMM_WORLD, &usual);
  MPI_Comm_set_errhandler(MPI_COMM_WORLD, MPI_ERRORS_RETURN);
  const int error = MPI_Comm_test_inter(comm, &has_others);
  MPI_Comm_set_errhandler(MPI_COMM_WORLD, usual);
  MPI_Errhandler_free(&usual);
  return error == MPI_SUCCESS && !has_others;
}

static int64_t copy(int32_t comm) {
  static int key = MPI_KEYVAL_INVALID;
  static _Atomic int64_t count = 0;
  static pthread_mutex_t lock = PTHREAD_MUTEX_INITIALIZER;
  const MPI_Comm given = MPI_Comm_f2c(comm);
  MPI_Comm own;
  void* known;
  int found;
  if (given == MPI_COMM_NULL) return -1;
  /* Threads may come at the same time, each with a communicator of its own. While one has the lock
     it must not wait for other processes: there the threads may come in another order. */
  pthread_mutex_lock(&lock);
  const int valid = serves(given);
  if (key == MPI_KEYVAL_INVALID) {
    MPI_Comm_create_keyval(MPI_COMM_NULL_COPY_FN, release_copy, &key, NULL);
  }
  pthread_mutex_unlock(&lock);
  if (!valid) return -1;
  MPI_Comm_get_attr(given, key, &known, &found);
  if (found) return (intptr_t)known;
  MPI_Comm_dup(given, &own);
  MPI_Comm_set_errhandler(own, MPI_ERRORS_ARE_FATAL);
  known = (void*)(++count << 32 | (uint32_t)MPI_Comm_c2f(own));
  MPI_Comm_set_attr(given, key, known);
  return (intptr_t)known;
}

static int32_t split(int32_t comm, int32_t color, int32_t place) {
  MPI_Comm part;
  MPI_Comm_split(MPI_Comm_f2c(comm), color, place, &part);
  return MPI_Comm_c2f(part);
}

static void release(int32_t comm) {
  MPI_Comm own = MPI_Comm_f2c(comm);
  MPI_Comm_free(&own);
}

static int32_t rank_in(int32_t comm) {
  int rank;
  MPI_Comm_rank(MPI_Comm_f2c(comm), &rank);
  return rank;
}

static int32_t size_of(int32_t comm) {
  int size;
  MPI_Comm_size(MPI_Comm_f2c(comm), &size);
  return size;
}

/* ---- Messages */

/* Waits until something has come about. MPI's own waiting keeps a core from the thread that others
   wait for, if there are more threads than cores. */
static void await(MPI_Request request) {
  enum { kTurns = 200 };
  int done = 0;
  for (int turn = 0; !done; ++turn) {
    if (turn > kTurns) sched_yield();
    MPI_Test(&request, &done, MPI_STATUS_IGNORE);
  }
}

/* A message of any length as `count` elements of a type. */
typedef struct {
  MPI_Datatype type;
  int count;
} Elements;

static Elements elements_for(int64_t bytes) {
  Elements all = {MPI_BYTE, (int)bytes};
  if (bytes > DOD_MPI_LONGEST) {
    const int64_t parts = bytes / DOD_MPI_LONGEST;
    MPI_Datatype part, types[2];
    int lengths[] = {(int)parts, (int)(bytes % DOD_MPI_LONGEST)};
    MPI_Aint places[] = {0, parts * DOD_MPI_LONGEST};
    MPI_Type_contiguous(DOD_MPI_LONGEST, MPI_BYTE, &part);
    types[0] = part;
    types[1] = MPI_BYTE;
    MPI_Type_create_struct(2, lengths, places, types, &all.type);
    MPI_Type_commit(&all.type);
    MPI_Type_free(&part);
    all.count = 1;
  }
  return all;
}

/* What has begun goes on without it. */
static void forget(Elements* elements) {
  if (elements->type != MPI_BYTE) MPI_Type_free(&elements->type);
}

_Static_assert(sizeof(MPI_Request) <= sizeof(uint64_t), "a message has room for a request");

static void start(int32_t comm, dod_mpi_message* messages, int64_t count) {
  const MPI_Comm with = MPI_Comm_f2c(comm);
  for (dod_mpi_message* m = messages; m < messages + count; ++m) {
    Elements all = elements_for(m->bytes);
    MPI_Request request;
    if (m->sends) {
      MPI_Isend(m->data, all.count, all.type, m->peer, 0, with, &request);
    } else {
      MPI_Irecv(m->data, all.count, all.type, m->peer, 0, with, &request);
    }
    memcpy(&m->request, &request, sizeof request);
    forget(&all);
  }
}

static void finish(dod_mpi_message* messages, int64_t count) {
  for (dod_mpi_message* m = messages; m < messages + count; ++m) {
    MPI_Request request;
    memcpy(&request, &m->request, sizeof request);
    await(request);
  }
}

static void broadcast(int32_t comm, void* data, int64_t bytes, int32_t root) {
  Elements all = elements_for(bytes);
  MPI_Request request;
  MPI_Ibcast(data, all.count, all.type, root, MPI_Comm_f2c(comm), &request);
  await(request);
  forget(&all);
}

static void reduce(int32_t comm, void* data, int64_t count, dod_mpi_type type,
                   dod_mpi_operation operation, int32_t root) {
  const MPI_Datatype types[] = {MPI_INT32_T, MPI_INT64_T, MPI_FLOAT, MPI_DOUBLE};
  const MPI_Op operations[] = {MPI_SUM, MPI_MIN};
  const int64_t sizes[] = {4, 8, 4, 8}, longest = DOD_MPI_LONGEST / sizes[type];
  const MPI_Comm with = MPI_Comm_f2c(comm);
  for (int64_t at = 0; at < count; at += longest) {
    const int length = (int)(count - at < longest ? count - at : longest);
    char* const part = (char*)data + at * sizes[type];
    const MPI_Datatype number = types[type];
    const MPI_Op how = operations[operation];
    MPI_Request request;
    if (root < 0) {
      MPI_Iallreduce(MPI_IN_PLACE, part, length, number, how, with, &request);
    } else if (rank_in(comm) == root) {
      MPI_Ireduce(MPI_IN_PLACE, part, length, number, how, root, with, &request);
    } else {
      MPI_Ireduce(part, NULL, length, number, how, root, with, &request);
    }
    await(request);
  }
}

const dod_mpi* dod_mpi_functions(void) {
  static const dod_mpi functions = {running, copy,  split,  release,   rank_in,
                                    size_of, start, finish, broadcast, reduce};
  return &functions;
}
