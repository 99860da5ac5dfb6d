/* Settings: how many threads each domain of the library may use, whether results may depend on the
   processor, and what is printed. Memory that callers and the library hand each other, and the
   progress of long computations. */
#ifndef DOD_SERV_H
#define DOD_SERV_H

#include <dod/types.h>

/* The domains that can have a thread count of their own; any other code means no domain. */
enum {
  DOD_DOMAIN_ALL = 0,
  DOD_DOMAIN_BLAS = 1,
  DOD_DOMAIN_FFT = 2,   /* dod/dft.h */
  DOD_DOMAIN_ELW = 3,   /* dod/vector_math.h and dod/statistics.h */
  DOD_DOMAIN_ZAZIVE = 4 /* dod/roz.h and dod/cpds.h */
};

/* How many threads a call may take: the count that is set here, or else by the environment, or else
   what OpenMP would take. The first call reads these variables:

     DOD_NUM_THREADS=4
     DOD_DOMAIN_NUM_THREADS="DOD_DOMAIN_BLAS=2, DOD_DOMAIN_FFT=4"
     DOD_DYNAMIC=false

   Usually the library is dynamic. Then a call takes no more threads than there are cores, than
   other programs leave free or than its work deserves, and one inside a parallel region. In a
   program that MPI has started it takes one, or with ZV_MPI_THREAD_LEVEL=1 or more its process's
   share of the cores, unless a count is set here or by OMP_NUM_THREADS. If the library isn't
   dynamic, all but tiny calls take as many threads as they may.

   Each function has two names. */
#define DOD_DECLARE_THREAD_SERVICES(prefix)                                                     \
  /* How many a call may take now, in a domain or outside of them. */                           \
  DOD_EXPORT int32_t prefix##domain_get_max_threads(int32_t domain);                            \
  DOD_EXPORT int32_t prefix##get_max_threads(void);                                             \
  /* For all domains without a count of their own. A count below 1 changes nothing. */          \
  DOD_EXPORT void prefix##set_num_threads(int32_t count);                                       \
  /* For one domain, until it gets 0. Returns 0 if the count is negative or the domain unknown, \
     else 1. */                                                                                 \
  DOD_EXPORT int32_t prefix##domain_set_num_threads(int32_t count, int32_t domain);             \
  /* For the calling thread alone, where it wins over all other counts, and over what cores,    \
     regions and MPI allow, until it gets 0. Returns the count that it had before, or 0. */     \
  DOD_EXPORT int32_t prefix##set_num_threads_local(int32_t count);                              \
  /* Whether the library is dynamic: 1 or 0. */                                                 \
  DOD_EXPORT int32_t prefix##get_dynamic(void);                                                 \
  DOD_EXPORT void prefix##set_dynamic(int32_t flag);

DOD_BEGIN_C
DOD_DECLARE_THREAD_SERVICES(dod_serv_)
DOD_DECLARE_THREAD_SERVICES(dod_serv_dod_)

/* Into how many stripes of rows matrix products cut C, as does DOD_NUM_STRIPES. With 0, or -1 as
   long as nobody has set it, the library chooses. */
DOD_EXPORT int32_t dod_serv_get_num_stripes(void);
DOD_EXPORT void dod_serv_set_num_stripes(int32_t count);

/* The part of the machine that the process may use. */
DOD_EXPORT int32_t dod_serv_get_ncpus(void);         /* NUMA nodes */
DOD_EXPORT int32_t dod_serv_get_ncorespercpu(void);  /* cores of each */
DOD_EXPORT int32_t dod_serv_get_nlogicalcores(void); /* logical processors */
DOD_EXPORT int32_t dod_serv_get_ht(void);            /* whether these are more than the cores */

DOD_EXPORT int32_t dod_serv_omp_in_parallel(void);  /* whether the caller is in a parallel region */
DOD_EXPORT int32_t dod_serv_get_thread_layer(void); /* always 0 */
DOD_EXPORT int32_t dod_serv_mpi_get_ppn(void);      /* processes of MPI on this machine, or -1 */

/* The reproducibility mode. A branch names the instructions that all computations use, so that
   processors that have them give the same results: "COMPATIBLE", "SSE2", "SSSE3", "SSE4_1",
   "SSE4_2", "AVX", "AVX2" or "AVX512". Before "AVX", vectors have to begin at a multiple of 16
   bytes for that. "AUTO" stands for the best branch of this processor; "OFF", the usual mode,
   promises nothing. With ",STRICT" after the name, products of dense matrices don't depend on the
   number of threads either. The environment variable DOD_CBWR takes the same texts.
   set returns 1, or 0 when it refuses a branch that is unknown or that the processor lacks; call it
   while no other routine runs. get returns the branch's number with selector 1, and with -1 the
   same with 0x10000 for STRICT. */
DOD_EXPORT int32_t dod_serv_cbwr_set(const char* branch);
DOD_EXPORT int32_t dod_serv_cbwr_get(int32_t selector);
DOD_EXPORT int32_t dod_serv_cbwr_get_auto_branch(void);

/* With DOD_VERBOSE=1 in its environment the library prints a line for every call of a routine of
   BLAS or LAPACK: letters and whole numbers by value, the rest by address, with the time that the
   call took and the settings it met. DOD_VERBOSE_OUTPUT_FILE names a file that takes the lines in
   place of standard output. These two print the banner that comes first, and a line of one's own:
   how wide integers are (1 for 32 bits, 2 for 64), a text and a time. */
DOD_EXPORT void dod_serv_print_verbose_header(int32_t interface_code);
DOD_EXPORT void dod_serv_print_verbose_info(int32_t interface_code, const char* description,
                                            double seconds);

/* Memory that begins at a multiple of the alignment, at least 64 bytes; null when there is none. */
DOD_EXPORT void* dod_serv_malloc(uint64_t bytes, int32_t alignment);
DOD_EXPORT void dod_serv_free(void* block);

/* potrf, pptrf, geqrf, gbtrf and the direct sparse solver report their progress to the callback, if
   there is one, and stop when it returns nonzero. Small matrices may be done without a report.
   stage is the routine's name or that of a phase, and step the columns that are done; from geqrf
   the first column of the panel that is done, from the second panel on, and from the solver the per
   cent. getsqr reports what geqrf does for it, as geqrf: all of a matrix that it doesn't cut into
   steps, else only the end, where it joins several blocks of rows; with a single one, nothing.
   stage_length counts the zero at the name's end from the solver alone. Any thread of a call may
   report, one at a time. */
typedef int32_t (*dod_progress_callback)(const int64_t* thread, const int64_t* step,
                                         const char* stage, int32_t stage_length);
DOD_EXPORT void dod_serv_set_progress(dod_progress_callback callback);
DOD_END_C

#endif
