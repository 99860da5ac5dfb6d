// Counts the products of packed panels, as "dpacked" and so on. Include it in one file of a
// program.
#pragma once

#include <dlfcn.h>

#include "core/blas/level3.hpp"
#include "tests/kit/kernels.hpp"

template <class T>
decltype(dod::blas_kernel_info<T>::compute_packed) uncounted;

#define COUNTED(p, T)                                                                    \
  extern "C" DOD_EXPORT void dod_blas_##p##gemm_initialize_kernel_info(                  \
      const dod::gemm_args<T>* args, const dod::blas_matrix_desc* a,                     \
      const dod::blas_matrix_desc* b, const dod::blas_matrix_desc* c,                    \
      const dod::blas_thread_kernel* kernel, dod::blas_kernel_info<T>* info) {           \
    static const auto real =                                                             \
        reinterpret_cast<decltype(&dod_blas_##p##gemm_initialize_kernel_info)>(          \
            dlsym(RTLD_NEXT, "dod_blas_" #p "gemm_initialize_kernel_info"));             \
    real(args, a, b, c, kernel, info);                                                   \
    uncounted<T> = info->compute_packed;                                                 \
    info->compute_packed = [](const T* alpha, const dod::blas_matrix_desc* a,            \
                              const dod::blas_matrix_desc* b, const T* beta,             \
                              const dod::blas_matrix_desc* c, const int64_t* diagonal) { \
      test::count_kernel_call(#p "packed");                                              \
      uncounted<T>(alpha, a, b, beta, c, diagonal);                                      \
    };                                                                                   \
  }
DOD_FOR_EACH_TYPE(COUNTED)
#undef COUNTED
