/* Factorizations by Householder reflectors: QR and LQ. */
#ifndef DOD_LAPACK_QR_H
#define DOD_LAPACK_QR_H

#include <dod/types.h>

DOD_BEGIN_C
DOD_END_C

#endif
