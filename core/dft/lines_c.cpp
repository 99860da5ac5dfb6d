// Complex lines in single precision.
#include "core/dft/lines_kernels.hpp"

DOD_LINES(c, dod_complex_float, float)
