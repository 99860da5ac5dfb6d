/* The direct sparse solver on many processes, which MPI connects. */
#ifndef DOD_CPDS_H
#define DOD_CPDS_H

#include <dod/roz.h>

DOD_BEGIN_C

/* As dod_roz_zazive, but all processes of a communicator call it together and get the same error.
   comm is the address of the communicator's 32-bit Fortran handle, as MPI_Comm_c2f gives it; -1
   stands for one process without MPI. n, mtype, phase, nrhs, maxfct, mnum and the settings must
   agree on all processes. The first process brings the matrix and the right-hand sides, and gets
   the solution.

   MPI is opened when the first communicator comes, through libdod_mpi.so, which is built for Open
   MPI. DOD_MPI_LIBRARY can name the same library for another MPI. */
#define DOD_DECLARE(p, I)                                                                         \
  DOD_EXPORT void dod_cpds_##p##zazive(                                                           \
      void** handle, const I* maxfct, const I* mnum, const I* mtype, const I* phase, const I* n,  \
      const void* a, const I* ia, const I* ja, I* perm, const I* nrhs, I* vazav, const I* msglvl, \
      void* b, void* x, I* error, const int32_t* comm);                                           \
  /* The threads that a parallel region opened here should have. */                               \
  DOD_EXPORT void dod_cpds_##p##cpds_get_num_threads(I* threads);
DOD_ROZ_FOR_EACH_WIDTH(DOD_DECLARE)
#undef DOD_DECLARE

/* ---- Steps on the context of such a solver, which all processes take together. They return 0 or
   an error as dod_cpds_zazive does. */

#define DOD_DECLARE(p, I, Context, kind, T, R)                                                  \
  /* Takes the values of the matrix that a_values shows on the first process: those of the last \
     call of dod_cpds_zazive or what the caller puts there. */                                  \
  DOD_EXPORT int32_t dod_cpds_##p##copy_a2l_value_##kind(Context* context);                     \
  /* Factorizes them. */                                                                        \
  DOD_EXPORT int32_t dod_cpds_##p##fct_omp_driver_##kind(Context* context);
DOD_ROZ_FOR_EACH(DOD_DECLARE)
#undef DOD_DECLARE

/* These have nothing to do: the analysis has prepared all that a factorization needs. */
#define DOD_DECLARE(p, I, Context)                                         \
  DOD_EXPORT int32_t dod_cpds_##p##create_vbsr_omp(Context* context);      \
  DOD_EXPORT int32_t dod_cpds_##p##for_parallel_fct_omp(Context* context); \
  DOD_EXPORT int32_t dod_cpds_##p##matrix2factor_omp(Context* context);    \
  DOD_EXPORT int32_t dod_cpds_##p##matrix2factor_nonsym_omp(Context* context);
DOD_ROZ_FOR_EACH_COPY(DOD_DECLARE)
#undef DOD_DECLARE

DOD_END_C

#endif
