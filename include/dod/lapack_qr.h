/* Factorizations by Householder reflectors: QR and LQ. */
#ifndef DOD_LAPACK_QR_H
#define DOD_LAPACK_QR_H

#include <dod/types.h>

DOD_BEGIN_ROUTINES
DOD_END_ROUTINES

#endif
