// A symmetric matrix times a vector on some of its columns: what a thread does of the threaded
// product. A is read once, each entry serving both of its places.
#include <dod/core/blas.h>

#include "core/blas/level3.hpp"
#include "core/service/isa.hpp"
#include "core/service/profile.hpp"

namespace dod::core {
namespace {

template <class T>
using Lanes = T __attribute__((ext_vector_type(64 / sizeof(T))));
// The same at any address.
template <class T>
struct [[gnu::packed]] Unaligned {
  Lanes<T> lanes;
};

// Adds what kColumns columns from j on contribute to y = alpha A x.
template <int kColumns, class T>
[[gnu::always_inline]] inline void add_columns(bool upper, int64_t n, int64_t j, T alpha,
                                               const T* a, int64_t lda, const T* x, T* y) {
  constexpr int64_t kLanes = 64 / sizeof(T);
  a += j * lda;
  T scaled[kColumns], sums[kColumns] = {};
  for (int c = 0; c < kColumns; ++c) scaled[c] = alpha * x[j + c];

  // The rows that all of the columns have.
  const int64_t end = upper ? j : n;
  int64_t i = upper ? 0 : j + kColumns;
  Lanes<T> wide_sums[kColumns] = {};
  for (; i + kLanes <= end; i += kLanes) {
    const Lanes<T> factors = reinterpret_cast<const Unaligned<T>*>(x + i)->lanes;
    auto* const out = reinterpret_cast<Unaligned<T>*>(y + i);
    Lanes<T> total = out->lanes;
    for (int c = 0; c < kColumns; ++c) {
      const Lanes<T> entries = reinterpret_cast<const Unaligned<T>*>(a + i + c * lda)->lanes;
      total += entries * scaled[c];
      wide_sums[c] += entries * factors;
    }
    out->lanes = total;
  }
  for (; i < end; ++i) {
    for (int c = 0; c < kColumns; ++c) {
      y[i] += a[i + c * lda] * scaled[c];
      sums[c] += a[i + c * lda] * x[i];
    }
  }

  // The triangle on the diagonal.
  for (int c = 0; c < kColumns; ++c) {
    for (int r = upper ? 0 : c + 1; r < (upper ? c : kColumns); ++r) {
      y[j + r] += a[j + r + c * lda] * scaled[c];
      sums[c] += a[j + r + c * lda] * x[j + r];
    }
    for (int lane = 0; lane < kLanes; ++lane) sums[c] += wide_sums[c][lane];
    y[j + c] += alpha * sums[c] + a[j + c + c * lda] * scaled[c];
  }
}

template <class T>
[[gnu::always_inline]] inline void add_block(bool upper, int64_t n, int64_t first, int64_t last,
                                             T alpha, const T* a, int64_t lda, const T* x, T* y) {
  constexpr int kColumns = 4;
  int64_t j = first;
  for (; j + kColumns <= last; j += kColumns)
    add_columns<kColumns>(upper, n, j, alpha, a, lda, x, y);
  for (; j < last; ++j) add_columns<1>(upper, n, j, alpha, a, lda, x, y);
}

DOD_TARGET_AVX512
template <class T>
void add_block_avx512(bool upper, int64_t n, int64_t first, int64_t last, T alpha, const T* a,
                      int64_t lda, const T* x, T* y) {
  add_block(upper, n, first, last, alpha, a, lda, x, y);
}
DOD_TARGET_END

DOD_TARGET_AVX2
template <class T>
void add_block_avx2(bool upper, int64_t n, int64_t first, int64_t last, T alpha, const T* a,
                    int64_t lda, const T* x, T* y) {
  add_block(upper, n, first, last, alpha, a, lda, x, y);
}
DOD_TARGET_END

}  // namespace
}  // namespace dod::core

#define KERNEL(p, T)                                                                         \
  void dod_blas_x##p##symv_columns(const char* uplo, const int64_t* n, const int64_t* first, \
                                   const int64_t* last, const T* alpha, const T* a,          \
                                   const int64_t* lda, const T* x, T* y) {                   \
    const int32_t path = dod::processor_profile().code_path;                                 \
    const auto add = path >= dod::kAvx512 ? dod::core::add_block_avx512<T>                   \
                     : path >= dod::kAvx2 ? dod::core::add_block_avx2<T>                     \
                                          : dod::core::add_block<T>;                         \
    add(dod::is_letter(*uplo, 'U'), *n, *first, *last, *alpha, a, *lda, x, y);               \
  }
DOD_FOR_EACH_REAL(KERNEL)
