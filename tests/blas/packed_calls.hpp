// Counts the products of packed panels, as "dpacked" and so on. Include it in one file of a
// program.
#pragma once

#include <dlfcn.h>

#include <atomic>

#include "core/blas/gemm.hpp"
#include "tests/kit/kernels.hpp"

// Puts a counting function before the packed product kernels: the exported initializer finds the
// next definition of its own name with dlsym, lets that fill in the kernel info, keeps the
// kernel's pointer in uncounted and replaces it with a lambda that counts and then runs the
// kernel.
template <class T>
std::atomic<void (*)(const dod::Product<T>&)> uncounted;

// The lambda captures nothing, because multiply is a plain function pointer, so it has to find the
// real kernel in uncounted<T>. There is one such slot for a type, and the latest initialization
// fills it.
#define COUNTED(p, T)                                                                              \
  extern "C" DOD_EXPORT void dod_blas_##p##gemm_initialize_kernel_info(int32_t code_path,          \
                                                                       dod::GemmKernel<T>* info) { \
    static const auto real =                                                                       \
        reinterpret_cast<decltype(&dod_blas_##p##gemm_initialize_kernel_info)>(                    \
            dlsym(RTLD_NEXT, "dod_blas_" #p "gemm_initialize_kernel_info"));                       \
    real(code_path, info);                                                                         \
    uncounted<T> = info->multiply;                                                                 \
    info->multiply = [](const dod::Product<T>& product) {                                          \
      test::count_kernel_call(#p "packed");                                                        \
      uncounted<T>.load()(product);                                                                \
    };                                                                                             \
  }
DOD_FOR_EACH_TYPE(COUNTED)
#undef COUNTED
