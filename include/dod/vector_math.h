/* The threaders of the vector-math routines: each takes a kernel that computes a run of elements,
   and calls it on every thread's share. */
#ifndef DOD_VECTOR_MATH_H
#define DOD_VECTOR_MATH_H

#include <dod/types.h>

/* Each list calls M with a threader's name, the kernel's parameters after the element count, and
   what they are for a share that begins at element start. First vectors of adjacent elements, then
   vectors with increments. Numbers of half precision go through unread. */
#define DOD_VECTOR_MATH_SHAPES(M, p, T)                                                    \
  M(p##_1i_1o, (const T* a, T* y), (a + start, y + start))                                 \
  M(p##_2i_1o, (const T* a, const T* b, T* y), (a + start, b + start, y + start))          \
  M(p##_1i_2o, (const T* a, T* y, T* z), (a + start, y + start, z + start))                \
  M(p##_c##p##_2i_##p##_1o, (const T* a, T b, T* y), (a + start, b, y + start))            \
  M(p##_1iI_1oI, (const T* a, int32_t inca, T* y, int32_t incy),                           \
    (a + start * inca, inca, y + start * incy, incy))                                      \
  M(p##_2iI_1oI, (const T* a, int32_t inca, const T* b, int32_t incb, T* y, int32_t incy), \
    (a + start * inca, inca, b + start * incb, incb, y + start * incy, incy))              \
  M(p##_1iI_2oI, (const T* a, int32_t inca, T* y, int32_t incy, T* z, int32_t incz),       \
    (a + start * inca, inca, y + start * incy, incy, z + start * incz, incz))              \
  M(p##_c##p##_2iI_##p##_1oI, (const T* a, int32_t inca, T b, T* y, int32_t incy),         \
    (a + start * inca, inca, b, y + start * incy, incy))

/* Two vectors and four numbers. */
#define DOD_VECTOR_MATH_SIX(M, p, T)                                                   \
  M(p##_6i_1o, (const T* a, const T* b, T k1, T k2, T k3, T k4, T* y),                 \
    (a + start, b + start, k1, k2, k3, k4, y + start))                                 \
  M(p##_6iI_1oI,                                                                       \
    (const T* a, int32_t inca, const T* b, int32_t incb, T k1, T k2, T k3, T k4, T* y, \
     int32_t incy),                                                                    \
    (a + start * inca, inca, b + start * incb, incb, k1, k2, k3, k4, y + start * incy, incy))

/* Complex to real or real to complex. */
#define DOD_VECTOR_MATH_MIXED(M, p, T, q, U)                           \
  M(p##_1i_##q##_1o, (const T* a, U* y), (a + start, y + start))       \
  M(p##_1iI_##q##_1oI, (const T* a, int32_t inca, U* y, int32_t incy), \
    (a + start * inca, inca, y + start * incy, incy))

/* clang-format off */
#define DOD_FOR_EACH_VECTOR_MATH_THREADER(M)                               \
  DOD_VECTOR_MATH_SHAPES(M, s, float) DOD_VECTOR_MATH_SHAPES(M, d, double) \
  DOD_VECTOR_MATH_SHAPES(M, c, dod_complex_float)                          \
  DOD_VECTOR_MATH_SHAPES(M, z, dod_complex_double)                         \
  DOD_VECTOR_MATH_SHAPES(M, h, dod_half)                                   \
  DOD_VECTOR_MATH_SIX(M, s, float) DOD_VECTOR_MATH_SIX(M, d, double)       \
  DOD_VECTOR_MATH_SIX(M, h, dod_half)                                      \
  DOD_VECTOR_MATH_MIXED(M, c, dod_complex_float, s, float)                 \
  DOD_VECTOR_MATH_MIXED(M, z, dod_complex_double, d, double)               \
  DOD_VECTOR_MATH_MIXED(M, s, float, c, dod_complex_float)                 \
  DOD_VECTOR_MATH_MIXED(M, d, double, z, dod_complex_double)
/* clang-format on */

#define DOD_LIST(...) __VA_ARGS__

DOD_BEGIN_C

/* cost weighs the work of one element. module is what dlopen gave for the kernel module: the
   library in which the kernels lie and which keeps an error callback, a mode, the call's first
   vector and a status for each thread. The threads take over the caller's and return their status.
   With null they use what an earlier call has brought, if any did. */
#define DOD_DECLARE(name, parameters, share)                                                   \
  DOD_EXPORT void dod_elw_serv_threader_##name(void (*kernel)(int32_t n, DOD_LIST parameters), \
                                               int32_t n, DOD_LIST parameters, float cost,     \
                                               void* module);
DOD_FOR_EACH_VECTOR_MATH_THREADER(DOD_DECLARE)
#undef DOD_DECLARE

/* Lowers *threads to what n elements of the given cost deserve, and returns it. */
DOD_EXPORT int32_t dod_elw_serv_GetMinN(int32_t* threads, int32_t n, float cost);

/* Finds the functions of the kernel module that carry a thread's state: in the arguments' order
   dod_elw_kernel_GetErrorCallBack, SetErrorCallBack, GetMode, SetMode, SetInterfInputVectorPointer,
   GetErrStatus and SetErrStatus. Ends the process without them. */
DOD_EXPORT void dod_elw_serv_LoadFunctions(void* module, void** get_error_callback,
                                           void** set_error_callback, void** get_mode,
                                           void** set_mode, void** set_input_vector,
                                           void** get_status, void** set_status, int32_t* loaded);

DOD_EXPORT int32_t dod_elw_serv_openmp_get_num_procs(void);

DOD_END_C

#endif
