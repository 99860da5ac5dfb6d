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
  DOD_DOMAIN_FFT = 2,
  DOD_DOMAIN_ELW = 3,
  DOD_DOMAIN_ZAZIVE = 4
};

/* These services have two names that behave alike. */
#define DOD_DECLARE_THREAD_SERVICES(prefix)                                         \
  DOD_EXPORT int32_t prefix##domain_get_max_threads(int32_t domain);                \
  DOD_EXPORT int32_t prefix##get_max_threads(void);                                 \
  DOD_EXPORT void prefix##set_num_threads(int32_t count);                           \
  DOD_EXPORT int32_t prefix##domain_set_num_threads(int32_t count, int32_t domain); \
  DOD_EXPORT int32_t prefix##set_num_threads_local(int32_t count);                  \
  DOD_EXPORT int32_t prefix##get_dynamic(void);                                     \
  DOD_EXPORT void prefix##set_dynamic(int32_t flag);

DOD_BEGIN_C
DOD_DECLARE_THREAD_SERVICES(dod_serv_)
DOD_DECLARE_THREAD_SERVICES(dod_serv_dod_)

DOD_EXPORT int32_t dod_serv_get_num_stripes(void);
DOD_EXPORT void dod_serv_set_num_stripes(int32_t count);
DOD_EXPORT int32_t dod_serv_get_ncpus(void);
DOD_EXPORT int32_t dod_serv_get_ncorespercpu(void);
DOD_EXPORT int32_t dod_serv_get_ht(void);
DOD_EXPORT int32_t dod_serv_get_nlogicalcores(void);
DOD_EXPORT int32_t dod_serv_omp_in_parallel(void);
DOD_EXPORT int32_t dod_serv_get_thread_layer(void);
DOD_EXPORT int32_t dod_serv_mpi_get_ppn(void);

/* The reproducibility mode. A branch names the instructions that all computations use, so that
   processors that have them give the same results: "COMPATIBLE", "SSE2", "SSSE3", "SSE4_1",
   "SSE4_2", "AVX", "AVX2" or "AVX512". "AUTO" stands for the best branch of this processor; "OFF",
   the usual mode, promises nothing. With ",STRICT" after the name, matrix products don't depend on
   the number of threads either. The environment variable DOD_CBWR takes the same texts.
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

/* Factorizations report their progress to the callback, if there is one, and stop when it returns
   nonzero. stage is the routine's name or that of a phase, and step the columns that are done or,
   from the direct sparse solver, the per cent. Any thread of a call may report, one at a time. */
typedef int32_t (*dod_progress_callback)(const int64_t* thread, const int64_t* step,
                                         const char* stage, int32_t stage_length);
DOD_EXPORT void dod_serv_set_progress(dod_progress_callback callback);
DOD_END_C

#endif
