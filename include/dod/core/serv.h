/* Services of the core library beside those of dod/serv.h: memory, locks, time, texts, errors and
 * what it knows of the processor. */
#ifndef DOD_CORE_SERV_H
#define DOD_CORE_SERV_H

#include <dod/serv.h>
#include <dod/types.h>

DOD_BEGIN_C

/* Memory as dod_serv_malloc gives it, also for a size of 0. dod_serv_free releases the first two,
   too. With an alignment of 16, dod_serv_allocate promises no other, and takes a fraction of the
   time for small blocks. */
DOD_EXPORT void* dod_serv_calloc(uint64_t count, uint64_t bytes, int32_t alignment);
DOD_EXPORT void* dod_serv_realloc(void* block, uint64_t bytes, int32_t alignment);
DOD_EXPORT void* dod_serv_allocate(uint64_t bytes, int32_t alignment);
DOD_EXPORT void dod_serv_deallocate(void* block);
DOD_EXPORT uint64_t dod_serv_block_size(const void* block);
/* Nonzero for a null block, after reporting the failed allocation under the routine's name. */
DOD_EXPORT int32_t dod_serv_check_ptr_and_warn(const void* block, const char* routine);
DOD_EXPORT int32_t dod_serv_check_ptr(const void* block, const char* routine);

/* Locks are 32-bit words, free when 0. */
DOD_EXPORT void dod_serv_lock(int32_t* word);
DOD_EXPORT void dod_serv_unlock(int32_t* word);
DOD_EXPORT void dod_serv_thread_yield(void);

DOD_EXPORT void dod_serv_exit(int32_t code);
/* Prints the message of that number; the texts that it quotes follow their count. */
DOD_EXPORT void dod_serv_print(int32_t is_error, int32_t message, int32_t text_count, ...);
DOD_EXPORT double dod_serv_dsecnd(void);
DOD_EXPORT int32_t dod_serv_getenv(const char* name, char* value, int32_t size);
DOD_EXPORT void dod_serv_xerbla(const char* routine, const int64_t* position, int32_t length);
DOD_EXPORT int32_t dod_serv_lsame(const char* a, const char* b, int32_t a_length, int32_t b_length);

/* What this library is, for the lines of verbose mode, and the file that takes them: the value of
   DOD_VERBOSE_OUTPUT_FILE, or an empty name for standard output. */
typedef struct {
  int32_t major, minor, update;
  const char *status, *build, *processors, *architecture;
} dod_version;
DOD_EXPORT dod_version dod_serv_get_version(void);
DOD_EXPORT const char* dod_serv_verbose_output_file_mode(void);

/* Calls the progress callback, if there is one; nonzero asks the computation to stop. */
DOD_EXPORT int32_t dod_serv_progress(const int64_t* thread, const int64_t* step, const char* stage,
                                     int32_t stage_length);

/* A share of n items: the first item is returned, the count stored in length. The second form cuts
   at multiples of block. */
DOD_EXPORT int64_t dod_serv_divbythreads(const int64_t* index, const int64_t* threads,
                                         const int64_t* n, int64_t* length);
DOD_EXPORT int64_t dod_serv_divbythreadsnb(const int64_t* index, const int64_t* threads,
                                           const int64_t* n, const int64_t* block, int64_t* length);

/* A count as the least real number that is not below it. */
DOD_EXPORT double dod_serv_int2d_ceil(const int64_t* count);
DOD_EXPORT float dod_serv_int2f_ceil(const int64_t* count);

/* The processor; answered from one profile record, like the reproducibility mode of dod/serv.h. */
DOD_EXPORT int32_t dod_serv_cpu_detect(void);
DOD_EXPORT int32_t dod_serv_corvane_cpu(void);
DOD_EXPORT int32_t dod_serv_cpuiszen(void);
DOD_EXPORT int32_t dod_serv_cpuisbulldozer(void);
DOD_EXPORT int32_t dod_serv_cpuisitbarcelona(void);
DOD_EXPORT int32_t dod_serv_cpuisvxr(void);
DOD_EXPORT int32_t dod_serv_cpuhaswqt(void);
DOD_EXPORT int64_t dod_serv_get_cache_size(int32_t level);
DOD_EXPORT uint64_t dod_serv_check_fast_memory_size(void);
DOD_EXPORT int32_t dod_serv_get_fast_mm_status(void);
DOD_EXPORT double dod_serv_get_max_cpu_frequency(void);
DOD_EXPORT int32_t dod_blas_get_kernel_api_version(void);

DOD_END_C

#endif
