// The sequential matrix product.
#include <algorithm>

#include "core/blas/gemm_kernels.hpp"
#include "core/blas/gemm_memory.hpp"
#include "core/blas/kernels.hpp"
#include "core/blas/level3.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/profile.hpp"

// What serves when there is no memory for panels.
#define OPENBLAS(p, routine, parameters, arguments) \
  extern "C" void p##routine##_ parameters;         \
  static void openblas parameters { p##routine##_ arguments; }
DOD_GEMM_KERNEL(OPENBLAS, s, float)
DOD_GEMM_KERNEL(OPENBLAS, d, double)
DOD_GEMM_KERNEL(OPENBLAS, c, dod_complex_float)
DOD_GEMM_KERNEL(OPENBLAS, z, dod_complex_double)

namespace dod::core {
namespace {

// Packing reads and writes an operand once more; that pays only where the other one is large
// enough, and this one too large to stay in the second-level cache.
constexpr int64_t kPlainBytes = 1 << 20;
constexpr int64_t kFewColumns = 32, kFewRows = 48;

// What a thread packs of B for itself alone stays within its part of the third-level cache.
constexpr int64_t kWideBytes = 2 << 20;

constinit PanelMemory panel_memory(64);  // for as many threads at once

// op(X) of a matrix stored by columns: element (i, j) is x[i * down + j * right].
template <class T>
struct Operand {
  const T* x;
  int64_t down, right;
  bool conjugate;

  Operand(char trans, const T* x, int64_t ld)
      : x(x),
        down(is_letter(trans, 'N') ? 1 : ld),
        right(is_letter(trans, 'N') ? ld : 1),
        conjugate(is_letter(trans, 'C')) {}
  const T* at(int64_t i, int64_t j) const { return x + i * down + j * right; }
};

template <class T>
void scale(int64_t m, int64_t n, T beta, T* c, int64_t ldc) {
  if (beta == T(1)) return;
  for (int64_t j = 0; j < n; ++j, c += ldc) {
    for (int64_t i = 0; i < m; ++i) c[i] = beta == T{} ? T{} : scaled(beta, c[i]);
  }
}

// Says whether it has done the product: without memory for panels C is untouched.
template <class T>
bool multiply(const GemmKernel<T>& kernel, int64_t m, int64_t n, int64_t k, T alpha, Operand<T> a,
              Operand<T> b, T beta, T* c, int64_t ldc) {
  const int64_t depth = std::min(kDepth<T>, k), block_m = std::min(m, block_rows<T>(kernel.rows));
  // Only packing conjugates A.
  const bool plain_a =
      a.down == 1 && !a.conjugate &&
      (m * k * int64_t(sizeof(T)) <= kPlainBytes || n <= kFewColumns || m <= kFewRows);
  const bool plain_b = plain_a || m <= block_m;
  const int64_t block_cols = plain_b ? n : std::min(n, kWideBytes / int64_t(depth * sizeof(T)));
  const int64_t room_a = plain_a ? 0 : round_up(block_m, kernel.rows) * depth;
  const int64_t room_b = plain_b ? 0 : round_up(block_cols, kernel.cols) * depth;
  const Panels<T> panels(panel_memory, plain_a ? 0 : room_a + room_b);
  if (!plain_a && !panels.get()) return false;
  T *const panel_a = panels.get(), *const panel_b = panel_a + room_a;

  for (int64_t l = 0; l < k; l += depth) {
    const int64_t deep = std::min(depth, k - l);
    // What all blocks of C have in common; plain operands first.
    Product<T> block{m,          n,       deep,   alpha,       a.at(0, l),           a.right,
                     b.at(l, 0), b.right, b.down, b.conjugate, l == 0 ? beta : T(1), c,
                     ldc};
    if (plain_a) {
      kernel.multiply_plain(block);
      continue;
    }
    block.a = panel_a;
    block.a_pitch = depth;
    if (!plain_b) {
      block.b = panel_b;
      block.b_pitch = depth;
      block.conjugate_b = false;  // done by packing
    }
    for (int64_t j = 0; j < n; j += block_cols) {
      const int64_t cols = std::min(block_cols, n - j);
      if (!plain_b) {
        kernel.pack_b({cols, deep, b.at(l, j), b.right, b.down, T(1), b.conjugate, panel_b, depth});
      }
      for (int64_t i = 0; i < m; i += block_m) {
        const int64_t rows = std::min(block_m, m - i);
        kernel.pack_a({rows, deep, a.at(i, l), a.down, a.right, T(1), a.conjugate, panel_a, depth});
        block.m = rows;
        block.n = cols;
        block.c = c + i + j * ldc;
        (plain_b ? kernel.multiply_plain_b : kernel.multiply)(block);
      }
    }
  }
  return true;
}

template <class T>
void sequential_gemm(const char* transa, const char* transb, const int64_t* m, const int64_t* n,
                     const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* b,
                     const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {
  if (*m <= 0 || *n <= 0) return;
  if (*k <= 0 || *alpha == T{}) return scale(*m, *n, *beta, c, *ldc);
  if (multiply(gemm_kernel<T>(processor_profile().code_path), *m, *n, *k, *alpha,
               Operand<T>(*transa, a, *lda), Operand<T>(*transb, b, *ldb), *beta, c, *ldc)) {
    return;
  }
  openblas(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

}  // namespace
}  // namespace dod::core

#define EXPORT(p, routine, parameters, arguments) \
  void dod_blas_x##p##routine parameters { dod::core::sequential_gemm arguments; }
DOD_GEMM_KERNEL(EXPORT, s, float)
DOD_GEMM_KERNEL(EXPORT, d, double)
DOD_GEMM_KERNEL(EXPORT, c, dod_complex_float)
DOD_GEMM_KERNEL(EXPORT, z, dod_complex_double)
