/* Eigenvalues and eigenvectors of symmetric tridiagonal matrices. */
#ifndef DOD_LAPACK_EIGEN_H
#define DOD_LAPACK_EIGEN_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
DOD_END_ROUTINES

#endif
