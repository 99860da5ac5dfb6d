// The program that has started this process, such as MPI's.
#pragma once

namespace dod {

// The logical processors that it may use, 0 if Linux doesn't say. Of these it can have given this
// process some for itself.
int launcher_processors();

}  // namespace dod
