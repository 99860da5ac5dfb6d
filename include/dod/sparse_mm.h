/* Products of sparse matrices with dense ones. */
#ifndef DOD_SPARSE_MM_H
#define DOD_SPARSE_MM_H

#include <dod/sparse_handle.h>

DOD_BEGIN_C

DOD_END_C

#endif
