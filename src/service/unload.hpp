// What must be released when the library is unloaded while the process goes on.
#pragma once

namespace dod {

using UnloadCallback = void (*)(void* argument);

// At most 8; they run last registered first. At process exit they do not run.
void register_unload_callback(UnloadCallback callback, void* argument);

}  // namespace dod
