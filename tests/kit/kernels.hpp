// Counts the calls of the core library's sequential kernels. A program that uses this defines them
// all itself; the dynamic linker prefers its definitions, which count and forward.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "tests/kit/data.hpp"

namespace test {

struct KernelCalls {
  int64_t count = 0;
  int threads = 0;  // that made at least one of the calls
};

// What routine, for example "daxpy", was called since the last reset.
KernelCalls kernel_calls(const std::string& routine);
void reset_kernel_calls();

// Whether several threads call the routine during work. Until a second one does, each call is held
// up for a moment, so that a busy machine, which wakes the others late, makes no difference.
bool is_shared(const std::string& routine, const std::function<void()>& work);

// The same for the kernel of one element type: kernel_calls<double>("axpy").
template <class T>
KernelCalls kernel_calls(const char* routine) {
  constexpr bool kSingle = std::is_same_v<Real<T>, float>;
  return kernel_calls((is_complex<T> ? kSingle ? "c" : "z"
                       : kSingle     ? "s"
                                     : "d") +
                      std::string(routine));
}

// Called by every counted kernel.
void count_kernel_call(const char* routine);

// Defines a kernel that counts and forwards; for kernels that the kit does not define itself.
#define DOD_COUNT_KERNEL(name, routine, parameters, arguments) \
  DOD_COUNT_FUNCTION(void, name, routine, parameters, arguments)

// The same for one that returns an R.
#define DOD_COUNT_FUNCTION(R, name, routine, parameters, arguments)                      \
  extern "C" DOD_EXPORT R name parameters {                                              \
    static const auto real = reinterpret_cast<R(*) parameters>(dlsym(RTLD_NEXT, #name)); \
    test::count_kernel_call(routine);                                                    \
    return real arguments;                                                               \
  }

}  // namespace test
