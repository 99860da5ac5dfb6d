/* Sequences of plane rotations, and what they reduce pairs of matrices to. */
#ifndef DOD_LAPACK_ROTATIONS_H
#define DOD_LAPACK_ROTATIONS_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
DOD_END_ROUTINES

#endif
