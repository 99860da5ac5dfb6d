/* Sparse matrix handles: dod/sparse_handle.h tells what a handle is; each header below has the
   operations of one kind. */
#ifndef DOD_SPARSE_H
#define DOD_SPARSE_H

#include <dod/sparse_convert.h>
#include <dod/sparse_eigen.h>
#include <dod/sparse_handle.h>
#include <dod/sparse_mm.h>
#include <dod/sparse_mv.h>
#include <dod/sparse_products.h>
#include <dod/sparse_qr.h>
#include <dod/sparse_smooth.h>
#include <dod/sparse_solve.h>

#endif
