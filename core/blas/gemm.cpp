// The sequential matrix product.
#include <dod/core/blas.h>

#include <algorithm>

#include "core/blas/dots.hpp"
#include "core/blas/gemm_kernels.hpp"
#include "core/blas/gemm_memory.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/profile.hpp"

namespace dod::core {
namespace {

// Packing reads and writes an operand once more; that pays only where the other one is large
// enough, and this one too large to stay in the second-level cache.
constexpr int64_t kPlainBytes = 1 << 20;
constexpr int64_t kFewColumns = 32, kFewRows = 48;

// What a thread packs of B for itself alone stays within its part of the third-level cache.
constexpr int64_t kWideBytes = 2 << 20;

constinit PanelMemory panel_memory(64);  // for as many threads at once

template <class T>
void scale(T beta, const Matrix<T>& c) {
  if (beta == T(1)) return;
  for (int64_t j = 0; j < c.columns; ++j) {
    for (int64_t i = 0; i < c.rows; ++i) c(i, j) = beta == T{} ? T{} : scaled(beta, c(i, j));
  }
}

// A small product would wait longer for the common memory than for its panels of A.
constexpr int64_t kNearBytes = 8 << 10;
template <class T>
[[gnu::noinline]] void multiply_near(const GemmKernel<T>& kernel, const Product<T>& p) {
  alignas(64) Real<T> memory[kNearBytes / sizeof(Real<T>)];
  const Matrix<T> panels{reinterpret_cast<T*>(memory), p.depth(), p.c.rows, p.depth()};
  kernel.pack_a(T(1), p.a, panels);
  kernel.multiply_plain_b({p.alpha, transposed(panels), p.b, p.beta, p.c});
}

// Says whether it has done the product: without memory for panels C is untouched.
template <class T>
bool multiply(const GemmKernel<T>& kernel, const Product<T>& p) {
  const int64_t m = p.c.rows, n = p.c.columns, k = p.depth();
  if (p.a.plain() &&
      (m * k * int64_t(sizeof(T)) <= kPlainBytes || n <= kFewColumns || m <= kFewRows)) {
    each_slab(p, kernel.depth, kernel.multiply_plain);
    return true;
  }
  if ((m + kernel.tile.rows) * k * int64_t(sizeof(T)) <= kNearBytes) {
    multiply_near(kernel, p);
    return true;
  }
  const int64_t depth = std::min(kernel.depth, k), block_rows = std::min(m, kernel.rows);
  const bool plain_b = m <= block_rows;
  const int64_t block_columns = plain_b ? n : std::min(n, kWideBytes / int64_t(depth * sizeof(T)));
  const int64_t room_a = round_up(block_rows, kernel.tile.rows) * depth;
  const int64_t room_b = plain_b ? 0 : round_up(block_columns, kernel.tile.columns) * depth;
  const Panels<T> panels(panel_memory, room_a + room_b);
  if (!panels.get()) return false;

  each_slab(p, depth, [&](const Product<T>& slab) {
    for (int64_t j = 0; j < n; j += block_columns) {
      const Range columns{j, std::min(block_columns, n - j)};
      const Matrix<T> panels_b{panels.get() + room_a, slab.depth(), columns.length, depth};
      if (!plain_b) kernel.pack_b(T(1), slab.b.columns_of(columns), panels_b);
      for (int64_t i = 0; i < m; i += block_rows) {
        Product<T> block = slab.block({i, std::min(block_rows, m - i)}, columns);
        const Matrix<T> panels_a{panels.get(), slab.depth(), block.c.rows, depth};
        kernel.pack_a(T(1), block.a, panels_a);
        block.a = transposed(panels_a);
        if (!plain_b) block.b = panels_b;
        (plain_b ? kernel.multiply_plain_b : kernel.multiply)(block);
      }
    }
  });
  return true;
}

// Where C has few real numbers, or a large A meets few columns, a transposed A would be turned for
// little use. A strictly reproducible sum must not depend on how large the caller's block of C is.
template <class T>
bool pays_by_dots(const Product<T>& p) {
  constexpr int64_t kMost = 512, kMostByDepth = 4, kMostColumns = 4, kNearestCache = 32 << 10;
  if (p.a.plain() || !p.b.plain() || processor_profile().mode & kStrict) return false;
  const int64_t numbers = p.c.rows * p.c.columns * kParts<T>;
  return (numbers <= kMost && numbers <= kMostByDepth * p.depth()) ||
         (p.c.columns <= kMostColumns && p.c.rows * p.depth() * int64_t(sizeof(T)) > kNearestCache);
}

// openblas serves when there is no memory for panels.
template <class T, class Routine>
void sequential_gemm(const Product<T>& p, Routine* openblas) {
  if (p.c.empty()) return;
  if (p.depth() <= 0 || p.alpha == T{}) return scale(p.beta, p.c);
  if (pays_by_dots(p)) return multiply_by_dots(p);
  if (!multiply(kernel_for<T>(processor_profile().code_path), p)) p.run(openblas);
}

}  // namespace
}  // namespace dod::core

#define EXPORT(p, routine, parameters, arguments)                         \
  extern "C" void p##routine##_ parameters;                               \
  void dod_blas_x##p##routine parameters {                                \
    dod::core::sequential_gemm(dod::product_of arguments, p##routine##_); \
  }
DOD_GEMM_KERNEL(EXPORT, s, float)
DOD_GEMM_KERNEL(EXPORT, d, double)
DOD_GEMM_KERNEL(EXPORT, c, dod_complex_float)
DOD_GEMM_KERNEL(EXPORT, z, dod_complex_double)
