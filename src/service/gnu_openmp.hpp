// GNU's OpenMP runtime, which programs built with gcc bring along: our own runtime knows nothing of
// its regions and settings.
#pragma once

#include <optional>
#include <vector>

namespace dod {

// The calling thread's number in one of its parallel regions; none outside of them.
std::optional<int> gnu_thread_number();

// The copies of it that are loaded, for dlsym.
std::vector<void*> gnu_runtimes();

}  // namespace dod
