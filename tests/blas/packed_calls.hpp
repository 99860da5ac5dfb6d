// Counts the products of packed panels, as "dpacked" and so on. Include it in one file of a
// program.
#pragma once

#include <dlfcn.h>

#include <atomic>

#include "core/blas/level3.hpp"
#include "tests/kit/kernels.hpp"

template <class T>
std::atomic<decltype(dod::blas_kernel_info<T>::compute_packed)> uncounted;

#define COUNTED(p, T)                                                           \
  extern "C" DOD_EXPORT void dod_blas_##p##gemm_initialize_kernel_info(         \
      int32_t code_path, dod::blas_kernel_info<T>* info) {                      \
    static const auto real =                                                    \
        reinterpret_cast<decltype(&dod_blas_##p##gemm_initialize_kernel_info)>( \
            dlsym(RTLD_NEXT, "dod_blas_" #p "gemm_initialize_kernel_info"));    \
    real(code_path, info);                                                      \
    uncounted<T> = info->compute_packed;                                        \
    info->compute_packed = [](const T* alpha, const dod::blas_matrix_desc* a,   \
                              const dod::blas_matrix_desc* b, const T* beta,    \
                              const dod::blas_matrix_desc* c) {                 \
      test::count_kernel_call(#p "packed");                                     \
      uncounted<T>.load()(alpha, a, b, beta, c);                                \
    };                                                                          \
  }
DOD_FOR_EACH_TYPE(COUNTED)
#undef COUNTED
