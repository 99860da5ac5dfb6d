// Complex lines in double precision.
#include "core/dft/lines_kernels.hpp"

DOD_LINES(z, dod_complex_double, double)
