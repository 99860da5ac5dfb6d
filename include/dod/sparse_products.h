/* Sums and products of sparse matrices. */
#ifndef DOD_SPARSE_PRODUCTS_H
#define DOD_SPARSE_PRODUCTS_H

#include <dod/sparse_handle.h>

DOD_BEGIN_C

DOD_END_C

#endif
