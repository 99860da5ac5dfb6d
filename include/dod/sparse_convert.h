/* Other forms of a sparse matrix: conversions between the formats, the transpose, sorted rows and copies. */
#ifndef DOD_SPARSE_CONVERT_H
#define DOD_SPARSE_CONVERT_H

#include <dod/sparse_handle.h>

DOD_BEGIN_C

DOD_END_C

#endif
