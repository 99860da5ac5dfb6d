// GNU's OpenMP runtime, which programs built with gcc bring along: our own runtime knows nothing of
// its regions and settings.
#pragma once

#include <vector>

namespace dod {

// Whether the calling thread is in one of its parallel regions.
bool in_gnu_region();

// The copies of it that are loaded, for dlsym.
std::vector<void*> gnu_runtimes();

}  // namespace dod
