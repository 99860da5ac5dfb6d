// Entries of the matrix product past the driver: always one thread, or one thread for small
// products.
#include <dod/blas.h>
#include <dod/core/blas.h>
#include <dod/core/gemm.h>

#include <algorithm>
#include <type_traits>

namespace {

// Whether a product is left to the sequential kernel. Limits are in bytes, so that all types share
// them.
template <class T>
bool is_small(int64_t m, int64_t n, int64_t k) {
  constexpr int64_t kElements = (32 << 10) / sizeof(T), kWork = (1 << 20) / sizeof(T), kVector = 32;
  if (!std::is_floating_point_v<T> && (m == 1 || n == 1) && (n > kVector || k > kVector))
    return false;
  return std::max(n, k) * m <= kElements && m * n * k <= kWork;
}

}  // namespace

#define EXPORT(p, routine, parameters, arguments)                               \
  void dod_blas_##p##gemm_direct parameters { dod_blas_x##p##gemm arguments; }  \
  void dod_blas_dod_##p##gemm_direct_jit parameters {                           \
    const bool small = is_small<std::remove_cvref_t<decltype(*c)>>(*m, *n, *k); \
    (small ? dod_blas_x##p##gemm : dod_blas_##p##gemm) arguments;               \
  }
DOD_GEMM_KERNEL(EXPORT, s, float)
DOD_GEMM_KERNEL(EXPORT, d, double)
DOD_GEMM_KERNEL(EXPORT, c, dod_complex_float)
DOD_GEMM_KERNEL(EXPORT, z, dod_complex_double)

#define EXPORT_3M(name, parameters, arguments) \
  void dod_blas_##name##_direct parameters { dod_blas_x##name arguments; }
DOD_GEMM3M_KERNELS(EXPORT_3M)
