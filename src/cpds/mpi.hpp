// The MPI that a program runs.
#pragma once

#include "core/cpds/communicator.hpp"

namespace dod::cpds {

// Takes a communicator that a program brings: its Fortran handle, or -1 for this process alone.
// False when it is none, or when the program doesn't run the MPI for which our library was built.
bool connect(int32_t handle, Communicator& all);

}  // namespace dod::cpds
