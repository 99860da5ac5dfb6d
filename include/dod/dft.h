/* Discrete Fourier transforms of any rank and length, in batches, on all cores.

     dod_dft_descriptor* d = NULL;
     dod_dft_dfticreatedescriptor_d_1d(&d, DOD_DFT_COMPLEX, 256);
     dod_dft_configure(d, &(dod_dft_settings){.transforms = 1000, .backward_scale = 1.0 / 256});
     dod_dft_dfticommitdescriptor(d);
     dod_dft_dfticomputeforward(d, x);
     dod_dft_dftifreedescriptor(&d);

   Element k of a forward transform is the sum of x[j] e^(-2 pi i j k / n), of a backward one the
   sum of x[j] e^(2 pi i j k / n). Threads may share a committed descriptor. */
#ifndef DOD_DFT_H
#define DOD_DFT_H

#include <dod/types.h>

DOD_BEGIN_C

/* What the routines return. */
enum {
  DOD_DFT_OK = 0,
  DOD_DFT_NO_MEMORY = 1,
  DOD_DFT_BAD_SETTINGS = 2, /* also for a descriptor that is not committed, or a call that its
                               placement does not allow */
  DOD_DFT_NULL_DATA = 3
};

/* What a forward transform reads. It makes complex numbers of real ones: along the first dimension
   the n / 2 + 1 that determine all, or, packed into real numbers, those of the formats below. */
enum { DOD_DFT_COMPLEX = 32, DOD_DFT_REAL = 33 };
enum { DOD_DFT_SINGLE = 35, DOD_DFT_DOUBLE = 36 };
enum { DOD_DFT_IN_PLACE = 43, DOD_DFT_OUT_OF_PLACE = 44 };

/* How a line of n real numbers holds its transform; "r" and "i" stand for real and imaginary parts,
   and r(n/2) is there only for even n. With rank 2, element k = (kx, ky) stands in row ky, in the
   columns that a line has for kx; where kx is 0 or n/2, column r is itself packed like a line. */
enum {
  DOD_DFT_PADDED = 54,  /* r0 0 r1 i1 r2 i2 ... r(n/2) 0: n + 2 numbers, or n + 1 */
  DOD_DFT_PACKED = 55,  /* r0 r1 i1 r2 i2 ... r(n/2) */
  DOD_DFT_PERMUTED = 56 /* r0 r(n/2) r1 i1 r2 i2 ... */
};

/* Everything that is 0 or null stands for its default. */
typedef struct {
  int64_t transforms;                   /* 1 */
  int32_t placement;                    /* DOD_DFT_IN_PLACE */
  int32_t storage_code;                 /* of real data; complex numbers */
  double forward_scale, backward_scale; /* 1 */
  /* Input is what a call reads and output what it writes, whichever way the transform goes; in
     place only input counts, or for real data with complex results both. One stride for each
     dimension, and the distance from one transform to the next, in elements. Without them the first
     dimension is contiguous and nothing has gaps; only real lines in place leave room for their
     complex results. */
  const int64_t *input_strides, *output_strides;
  int64_t input_distance, output_distance;
  int32_t user_threads; /* how many threads of the caller's use the descriptor at a time; with 2 or
                           more each call stays on its own */
  int32_t thread_limit; /* the most threads for a call; as many as the library may use */
} dod_dft_settings;

/* ---- Descriptors */

typedef struct dod_dft_descriptor dod_dft_descriptor;

#define DOD_DECLARE(p, R)                                                                   \
  DOD_EXPORT int32_t dod_dft_dfticreatedescriptor_##p##_1d(dod_dft_descriptor** descriptor, \
                                                           int32_t domain, int64_t length); \
  DOD_EXPORT int32_t dod_dft_dfticreatedescriptor_##p##_md(                                 \
      dod_dft_descriptor** descriptor, int32_t domain, int32_t rank, const int64_t* lengths);
DOD_FOR_EACH_REAL(DOD_DECLARE)
#undef DOD_DECLARE

/* Replaces all settings; the descriptor then has to be committed again. */
DOD_EXPORT int32_t dod_dft_configure(dod_dft_descriptor* descriptor,
                                     const dod_dft_settings* settings);
DOD_EXPORT int32_t dod_dft_dfticommitdescriptor(dod_dft_descriptor* descriptor);
DOD_EXPORT int32_t dod_dft_dfticomputeforward(const dod_dft_descriptor* descriptor, void* data);
DOD_EXPORT int32_t dod_dft_dfticomputeforward_out(const dod_dft_descriptor* descriptor,
                                                  const void* input, void* output);
DOD_EXPORT int32_t dod_dft_dfticomputebackward(const dod_dft_descriptor* descriptor, void* data);
DOD_EXPORT int32_t dod_dft_dfticomputebackward_out(const dod_dft_descriptor* descriptor,
                                                   const void* input, void* output);
/* Frees it and makes the pointer null. */
DOD_EXPORT int32_t dod_dft_dftifreedescriptor(dod_dft_descriptor** descriptor);

/* ---- What a descriptor's first word leads to */

/* One dimension. Of the pairs the first number is for forward transforms, the second for backward
   ones. */
typedef struct {
  int64_t length;
  int64_t input_stride[2], output_stride[2];
  const void* plan;      /* of complex lines of that length; null where none occur */
  const void* real_plan; /* of lines between real numbers and their transforms */
} dod_dft_dimension;

typedef struct dod_dft_services dod_dft_services;

typedef struct {
  int32_t rank;
  int32_t forward_domain, precision, placement, storage_code;
  int32_t user_threads, thread_limit; /* 0: no limit */
  int64_t number_of_transforms;
  int64_t input_distance[2], output_distance[2];
  double forward_scale, backward_scale;
  int64_t running_size;    /* elements of one transform, as real or as complex numbers */
  double multiplications;  /* what all transforms cost, compared with a matrix product */
  dod_dft_dimension* dims; /* the first is the contiguous one */
  dod_dft_services* services;
  const void* fourstep_plan; /* of a single long line, or null */
  int32_t committed;
} dod_dft_node;

/* Commits a node for one precision (s, d) and domain; what dod_dft_dfticommitdescriptor calls. */
#define DOD_DECLARE(p, R)                                                      \
  DOD_EXPORT int32_t dod_dft_commit_node_##p##_c2c_1d_omp(dod_dft_node* node); \
  DOD_EXPORT int32_t dod_dft_commit_node_##p##_c2c_md_omp(dod_dft_node* node); \
  DOD_EXPORT int32_t dod_dft_commit_node_##p##_r2c_1d_omp(dod_dft_node* node); \
  DOD_EXPORT int32_t dod_dft_commit_node_##p##_r2c_md_omp(dod_dft_node* node);
DOD_FOR_EACH_REAL(DOD_DECLARE)
#undef DOD_DECLARE

/* ---- Drivers: all transforms of a committed descriptor. The scratch may be null. */

#define DOD_DECLARE(way, p, T)                                                               \
  DOD_EXPORT int32_t dod_dft_compute_##way##_##p##_par(const dod_dft_descriptor* descriptor, \
                                                       T* data, void* scratch);              \
  DOD_EXPORT int32_t dod_dft_compute_##way##_##p##_out_par(                                  \
      const dod_dft_descriptor* descriptor, const T* input, T* output, void* scratch);

/* Complex numbers; real ones with packed results. */
#define DOD_DECLARE_BOTH(p, T) DOD_DECLARE(forward, p, T) DOD_DECLARE(backward, p, T)
DOD_FOR_EACH_TYPE(DOD_DECLARE_BOTH)
#undef DOD_DECLARE_BOTH
#undef DOD_DECLARE

/* Between real numbers and complex ones; in place both pointers are the same. */
#define DOD_DECLARE(way, p, X, Y)                                                                 \
  DOD_EXPORT int32_t dod_dft_compute_##way##_##p##_par(const dod_dft_descriptor* descriptor,      \
                                                       const X* input, Y* output, void* scratch); \
  DOD_EXPORT int32_t dod_dft_compute_##way##_##p##_out_par(                                       \
      const dod_dft_descriptor* descriptor, const X* input, Y* output, void* scratch);
DOD_DECLARE(forward, sc, float, dod_complex_float)
DOD_DECLARE(forward, dz, double, dod_complex_double)
DOD_DECLARE(backward, cs, dod_complex_float, float)
DOD_DECLARE(backward, zd, dod_complex_double, double)
#undef DOD_DECLARE

/* One long line of complex numbers on all cores, for nodes that have a plan for it. */
#define DOD_DECLARE(p, T)                                                \
  DOD_EXPORT int32_t dod_dft_##p##1d_via_2d_f(const T* input, T* output, \
                                              const dod_dft_node* node); \
  DOD_EXPORT int32_t dod_dft_##p##1d_via_2d_b(const T* input, T* output, const dod_dft_node* node);
DOD_FOR_EACH_COMPLEX(DOD_DECLARE)
#undef DOD_DECLARE

/* ---- Threads for callbacks */

/* Each returns a status, 0 for success. Threads of a team get their index and its size. */
typedef int64_t (*dod_dft_task)(int64_t thread, int64_t threads, void* argument);
typedef int64_t (*dod_dft_shared_task)(void* shared, int64_t thread, int64_t threads,
                                       void* argument);
typedef int64_t (*dod_dft_group_task)(void* shared, int64_t groups, int64_t group, int64_t threads,
                                      int64_t thread, void* argument);

/* The parallel_for forms run a task on a team for n items and return the status of a thread that
   failed, or 0. A team has as many threads as the library may use for transforms; where the number
   of threads is dynamic, in the capped forms always, it has no more than n. One item or none needs
   no team. */
struct dod_dft_services {
  int32_t (*get_dynamic)(void);
  void (*set_dynamic)(int32_t flag);
  int32_t (*get_max_threads)(void);
  int32_t (*get_ncorespercpu)(void);
  int32_t (*get_ncpus)(void);
  int64_t (*cache_size)(int32_t level);
  int64_t (*parallel_for)(int64_t n, dod_dft_task task, void* argument);
  int64_t (*parallel_for_capped)(int64_t n, dod_dft_task task, void* argument);
  /* The threads share 128 bytes, zero at first; without a team there are none. */
  int64_t (*parallel_for_shared)(int64_t n, dod_dft_shared_task task, void* argument);
  int64_t (*parallel_for_shared_capped)(int64_t n, dod_dft_shared_task task, void* argument);
  /* Cuts the team into groups, each of which shares 128 bytes. Threads that are left over get a
     group number past the last, and must not touch what they are given. */
  int64_t (*parallel_for_grouped)(int32_t capped, int64_t n, int64_t groups,
                                  dod_dft_group_task task, void* argument);
  /* Waits for all threads of the team, unless x is negative. */
  void (*barrier)(int64_t x);
  int64_t (*always_zero)(void);
  int64_t (*parallel_for_flagged)(int32_t capped, int64_t n, dod_dft_task task, void* argument);
};

/* Fills the node's services, all but cache_size, unless get_dynamic is there already. */
DOD_EXPORT void dod_dft_bless_node_thr(dod_dft_node* node);

/* ---- Transforms of several processes */

/* Run task(thread, threads, argument) on a team. */
typedef void (*dod_parallel_task)(int32_t thread, int32_t threads, void* argument);
DOD_EXPORT void dod_conv_do_parallel(dod_parallel_task task, void* argument);
DOD_EXPORT void dod_cfft_do_parallel(dod_parallel_task task, void* argument);

/* One long line of size_b * size_a * size_n elements that several processes share: element
   (b * size_a + a) * size_n + n of the input becomes b' + size_b * (a' + size_a * n') of the
   output. Each has its share of all b in x, and of all n' in y. Who makes a descriptor brings the
   routines that know the processes and the factors between the transforms. */
typedef struct dod_cfft_descriptor dod_cfft_descriptor;
typedef void (*dod_cfft_transform)(void* handle, void* data);

typedef struct {
  void (*others[3])(void);
  /* Sends count real numbers to each process and receives as many from each. */
  void (*exchange)(const void* send, int64_t count, int32_t precision, void* receive,
                   int64_t receive_count, int32_t receive_precision, void* communicator);
  /* Does it all, where size_n is no multiple of the number of processes. */
  int32_t (*whole)(dod_cfft_descriptor* descriptor, void* x, void* y, int32_t direction);
  /* Sorts rows of x by the process that gets each piece. The blocks for two processes begin
     block_bytes apart, and each row of a block ends in pad_bytes. */
  void (*distribute)(void* to, const void* x, int64_t pieces, int64_t block_bytes,
                     int64_t piece_bytes, int32_t processes, int32_t size_a, int32_t pad_bytes);
  /* Multiplies rows by their factors, transforms them along a, and multiplies them again. */
  void (*along_a)(void* handle, dod_cfft_transform transform, void* rows, void* buffer,
                  int64_t stage_arg_1, int64_t stage_arg_2, int64_t first, int64_t count,
                  int64_t own_n, int64_t pitch, int64_t size_a, int32_t direction);
  /* Transforms rows along n, whose pieces come from all processes and go to all. */
  void (*along_n)(void* handle, dod_cfft_transform transform, void* to, const void* from,
                  void* buffer, int64_t first, int64_t count, int64_t own_n, int64_t pitch,
                  int64_t size_a, int64_t own_b, int64_t processes);
  dod_cfft_transform forward, backward; /* along b */
} dod_cfft_routines;

typedef struct {
  int32_t process_count;
  void* communicator;
  int32_t precision;
  void* work_array; /* as large as y: local_count elements */
  void *step7_handle, *step6_handle;
  int64_t local_count; /* size_b rows of pitch elements */
} dod_cfft_comm_info;

struct dod_cfft_descriptor {
  void* local_handle;
  int32_t pad_bytes; /* at the end of each row */
  int64_t stage_arg_1, stage_arg_2;
  int64_t size_n, size_a, size_b;
  const dod_cfft_routines* routines;
  const dod_cfft_comm_info* comm_info;
};

/* A process's part: x becomes y. Direction 1 is forward. A process that runs out of memory still
   takes part in all exchanges, and then returns DOD_DFT_NO_MEMORY. */
DOD_EXPORT int32_t dod_cfft_compute_1d_c2c_9step_double(dod_cfft_descriptor* descriptor, void* x,
                                                        void* y, int32_t direction);
DOD_EXPORT int32_t dod_cfft_compute_1d_c2c_9step_single(dod_cfft_descriptor* descriptor, void* x,
                                                        void* y, int32_t direction);
/* Not offered: the first two return 1001, the last does nothing. */
DOD_EXPORT int32_t dod_cfft_dsoi_create_par(void);
DOD_EXPORT int32_t dod_cfft_dsoi_compute_par(void);
DOD_EXPORT void dod_cfft_dsoi_free_par(void);

DOD_END_C

#endif
