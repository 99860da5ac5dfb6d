// Products of narrow elements on all cores.
#include "src/blas/low_precision.hpp"

#include "core/service/buffer.hpp"
#include "core/service/profile.hpp"
#include "src/blas/gemm_depth.hpp"
#include "src/blas/reproducibility.hpp"

namespace dod {
namespace {

// Whether a matrix meets a vector, and can be read where it lies.
template <class E>
bool multiplies_vector(const NarrowProduct<E>& p) {
  return (p.c.rows == 1 || p.c.columns == 1) && !p.packed_a.words && !p.packed_b.words;
}

// The threads that a product deserves. Half-precision numbers are multiplied as floats.
template <class E>
int threads_for_narrow(const NarrowProduct<E>& p) {
  using A = typename E::A;
  constexpr double kCost = (std::is_same_v<A, Half> ? sizeof(float) : sizeof(A)) / 8.0;
  // Without an inner dimension C is scaled.
  const double elements = double(p.c.rows) * double(p.c.columns);
  const double multiplications = std::max(p.multiplications(), elements);
  if (multiplies_vector(p)) {
    return threads_for({.bytes = kRead * multiplications * sizeof(A)}, DOD_DOMAIN_BLAS);
  }
  return threads_for({.multiplications = kCost * multiplications}, DOD_DOMAIN_BLAS);
}

// Into how many parts the inner dimension is cut. Beside a vector, whole columns of a matrix are
// read faster than pieces of them.
template <class E>
int depth_for(const NarrowProduct<E>& p, int threads, Tile tile) {
  constexpr int64_t kLeast = 256, kLeastColumns = 128;
  const bool lies_along_c = p.c.columns == 1 ? p.a.plain() : !p.b.plain();
  if (multiplies_vector(p) && lies_along_c && p.depth() >= kLeastColumns * threads) return threads;
  return best_depth(p, threads, tile, kLeast);
}

// Blocks of C with parts of the inner dimension each; C follows from the sums of all parts, which
// are added up in a fixed order. False, with nothing done, when there was no memory for sums.
template <class E>
bool share_depth(const NarrowKernel<E>& kernel, const NarrowProduct<E>& p, Grid grid, int depth) {
  using Sum = typename E::Sum;
  const int64_t m = p.c.rows, n = p.c.columns;
  const Buffer<Sum> sums = allocate<Sum>(depth * m * n);
  if (!sums) return false;
  const auto sums_of = [&](int part) { return Matrix<Sum>{sums.get() + part * m * n, m, n, m}; };
  const int places = grid.threads();
  run_team(places * depth, [&](Member me) {
    for (int i = me.index; i < places * depth; i += me.size) {
      const int part = i / places;
      const Block block = grid_block(m, n, grid, i % places, kernel.tile);
      if (block.empty()) continue;
      const Range inner = balanced_range(p.depth(), part, depth, kernel.elements);
      kernel.multiply(p.block(block.rows, block.columns).inner(inner, kernel.elements),
                      sums_of(part).block(block.rows, block.columns));
    }
    me.meet();
    const Block mine =
        grid_block(m, n, n < me.size ? Grid{me.size, 1} : Grid{1, me.size}, me.index);
    for (int64_t j = mine.columns.start; j < mine.columns.end(); ++j) {
      for (int64_t i = mine.rows.start; i < mine.rows.end(); ++i) {
        Sum sum = sums_of(0)(i, j);
        for (int part = 1; part < depth; ++part) sum += sums_of(part)(i, j);
        write(p, i, j, sum);
      }
    }
  });
  return true;
}

// Whether these kernels read an operand, which another mode can have packed.
template <class E>
bool reads(const NarrowKernel<E>& kernel, const NarrowPanels<E>& packed, int64_t width) {
  return !packed.words || (packed.elements == kernel.elements && packed.width == width);
}

}  // namespace

template <class E>
void multiply_narrow(NarrowProduct<E> p) {
  if (p.c.empty()) return;
  NarrowKernel<E> kernel = narrow_kernel<E>();
  if (multiplies_vector(p)) {
    kernel.multiply = p.c.columns == 1 ? kernel.multiply_column : kernel.multiply_row;
  }
  const bool fits =
      reads(kernel, p.packed_a, kernel.tile.rows) && reads(kernel, p.packed_b, kernel.tile.columns);
  if (!fits) {  // the wider panels are a multiple of the others
    kernel.multiply = kernel.multiply_any;
    kernel.tile = {std::max(kernel.tile.rows, p.packed_a.width),
                   std::max(kernel.tile.columns, p.packed_b.width)};
  }
  // Without a factor nothing of A and B may reach C, not even NaN.
  if (p.alpha == 0 || p.depth() < 0) p = p.inner({0, 0}, kernel.elements);
  const auto run_blocks = [&](Grid grid) {
    run_grid(
        p, grid, [&](const NarrowProduct<E>& block) { kernel.multiply(block, {}); }, kernel.tile);
  };
  if (const int stripes = dod_serv_get_num_stripes(); stripes > 0) {
    return run_blocks(striped_grid(stripes));
  }
  const int threads = threads_for_narrow(p);
  const Shape s = shape_of(p);
  // Strictly reproducible sums are added up in the same order for any number of threads. Those of
  // whole numbers always are the same.
  const bool may_cut = fits && (E::kWhole || !(dod_serv_cbwr_get(-1) & kStrict));
  const int depth = may_cut ? depth_for(p, threads, kernel.tile) : 1;
  const Grid grid = square_grid({s.m, s.n, s.k / depth}, threads / depth, kernel.tile);
  if (depth > 1 && share_depth(kernel, p, grid, depth)) return;
  run_blocks(square_grid(s, threads, kernel.tile));
}

#define INSTANCE(name, E) template void multiply_narrow<E>(NarrowProduct<E>);
DOD_FOR_EACH_LOW_PRECISION(INSTANCE)

}  // namespace dod

#define EXPORT(name, S, T, R, E)                                                                   \
  void dod_blas_##name(const char* transa, const char* transb, const int64_t* m, const int64_t* n, \
                       const int64_t* k, const S* alpha, const T* a, const int64_t* lda,           \
                       const T* b, const int64_t* ldb, const S* beta, R* c, const int64_t* ldc) {  \
    dod::multiply_narrow<dod::E>({{dod::factor_of(alpha),                                          \
                                   dod::operand_of<dod::E::A>(transa, a, *m, *k, *lda),            \
                                   dod::operand_of<dod::E::B>(transb, b, *k, *n, *ldb),            \
                                   dod::factor_of(beta),                                           \
                                   {reinterpret_cast<dod::E::C*>(c), *m, *n, *ldc}}});             \
  }
EXPORT(gemm_bf16bf16f32, float, dod_bfloat16, float, Bfloat16Elements)
EXPORT(gemm_f16f16f32, float, dod_half, float, HalfElements)
EXPORT(hgemm, dod_half, dod_half, dod_half, HalfResult)
#undef EXPORT

#define EXPORT(name, A, B, E)                                                                    \
  void dod_blas_##name(const char* transa, const char* transb, const char* offsetc,              \
                       const int64_t* m, const int64_t* n, const int64_t* k, const float* alpha, \
                       const A* a, const int64_t* lda, const A* ao, const B* b,                  \
                       const int64_t* ldb, const A* bo, const float* beta, int32_t* c,           \
                       const int64_t* ldc, const int32_t* co) {                                  \
    dod::multiply_narrow<dod::E>(                                                                \
        {dod::product_of(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc),          \
         {*offsetc, *ao, *bo, co}});                                                             \
  }
EXPORT(gemm_s16s16s32, int16_t, int16_t, ShortElements)
EXPORT(gemm_s8u8s32, int8_t, uint8_t, ByteElements)
