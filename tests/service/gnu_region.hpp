// A parallel region as programs have it that gcc built: with a runtime of their own.
#pragma once

#include <dlfcn.h>

namespace test {

// The runtime is loaded here, as by a plugin or a package of Python when the library has long been
// in use.
template <class Body>
void run_gnu_region(unsigned threads, Body body) {
  using Run = void (*)(void (*)(void*), void*, unsigned threads, unsigned flags);
  const auto run = reinterpret_cast<Run>(dlsym(dlopen("libgomp.so.1", RTLD_NOW), "GOMP_parallel"));
  run([](void* body) { (*static_cast<Body*>(body))(); }, &body, threads, 0);
}

}  // namespace test
