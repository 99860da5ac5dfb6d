/* What all headers share: the export mark, the complex types and the lists from which the families
   of exports are stamped. */
#ifndef DOD_TYPES_H
#define DOD_TYPES_H

#include <stdint.h>

#define DOD_EXPORT __attribute__((visibility("default")))

#ifdef __cplusplus
#include <complex>
typedef std::complex<float> dod_complex_float;
typedef std::complex<double> dod_complex_double;
#define DOD_BEGIN_C extern "C" {
#define DOD_END_C }
#else
typedef float _Complex dod_complex_float;
typedef double _Complex dod_complex_double;
#define DOD_BEGIN_C
#define DOD_END_C
#endif

/* The 16-bit number of IEEE 754. */
typedef uint16_t dod_half;

/* What stands between these is a routine of BLAS or LAPACK, of whose calls DOD_VERBOSE prints a
   line. The library itself gives it a C++ name: the C name is that of a door before it, which
   src/service/routines.cpp makes for every such routine. */
#ifdef dod_corvane_thread_EXPORTS
#define DOD_BEGIN_ROUTINES
#define DOD_END_ROUTINES
#endif
#ifndef DOD_BEGIN_ROUTINES
#define DOD_BEGIN_ROUTINES DOD_BEGIN_C
#define DOD_END_ROUTINES DOD_END_C
#endif

/* Each list calls M with the precision letter and the element type. */
#define DOD_FOR_EACH_REAL(M) M(s, float) M(d, double)
#define DOD_FOR_EACH_COMPLEX(M) M(c, dod_complex_float) M(z, dod_complex_double)
#define DOD_FOR_EACH_TYPE(M) DOD_FOR_EACH_REAL(M) DOD_FOR_EACH_COMPLEX(M)

/* With the real type of each. */
#define DOD_FOR_EACH_COMPLEX_AND_REAL(M) \
  M(c, dod_complex_float, float) M(z, dod_complex_double, double)
#define DOD_FOR_EACH_TYPE_AND_REAL(M) \
  M(s, float, float) M(d, double, double) DOD_FOR_EACH_COMPLEX_AND_REAL(M)

/* Every type with the integer type and what a routine's name carries for it: nothing for 64 bits,
   lp64_ for 32 bits. */
/* clang-format off */
#define DOD_FOR_EACH_TYPE_AND_WIDTH(M)                                             \
  M(, int64_t, s, float) M(, int64_t, d, double)                                   \
  M(, int64_t, c, dod_complex_float) M(, int64_t, z, dod_complex_double)           \
  M(lp64_, int32_t, s, float) M(lp64_, int32_t, d, double)                         \
  M(lp64_, int32_t, c, dod_complex_float) M(lp64_, int32_t, z, dod_complex_double)
/* clang-format on */

/* The same for the routines on sparse handles, whose names end in i4 for 32 bits and in i8 for 64;
   the first list is for those that serve every element type. */
#define DOD_FOR_EACH_INDEX(M) M(i4, int32_t) M(i8, int64_t)
/* clang-format off */
#define DOD_FOR_EACH_TYPE_AND_INDEX(M)                                       \
  M(i4, int32_t, s, float) M(i4, int32_t, d, double)                         \
  M(i4, int32_t, c, dod_complex_float) M(i4, int32_t, z, dod_complex_double) \
  M(i8, int64_t, s, float) M(i8, int64_t, d, double)                         \
  M(i8, int64_t, c, dod_complex_float) M(i8, int64_t, z, dod_complex_double)
/* clang-format on */

#endif
