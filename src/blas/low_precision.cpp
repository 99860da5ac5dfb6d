// Products of narrow elements on all cores.
#include "core/blas/low_precision.hpp"

#include <dod/blas_low_precision.h>

#include "src/blas/product.hpp"

namespace dod {
namespace {

template <class E>
void multiply(const NarrowProduct<E>& p) {
  if (p.c.empty()) return;
  const int threads = threads_for({.multiplications = p.multiplications()}, DOD_DOMAIN_BLAS);
  run_grid(p, square_grid(shape_of(p), threads), multiply_plainly<E>);
}

float factor_of(const float* factor) { return *factor; }
float factor_of(const dod_half* factor) { return std::bit_cast<Half>(*factor); }

// The elements of a caller's matrix, which the C interface knows as words.
template <class Element, class Word>
Operand<Element> operand_of(const char* letter, const Word* x, int64_t rows, int64_t columns,
                            int64_t ld) {
  static_assert(sizeof(Element) == sizeof(Word));
  return {operation_of(*letter), reinterpret_cast<const Element*>(x), rows, columns, ld};
}

}  // namespace
}  // namespace dod

#define EXPORT(name, S, T, R, E)                                                                   \
  void dod_blas_##name(const char* transa, const char* transb, const int64_t* m, const int64_t* n, \
                       const int64_t* k, const S* alpha, const T* a, const int64_t* lda,           \
                       const T* b, const int64_t* ldb, const S* beta, R* c, const int64_t* ldc) {  \
    dod::multiply<dod::E>({{dod::factor_of(alpha),                                                 \
                            dod::operand_of<dod::E::A>(transa, a, *m, *k, *lda),                   \
                            dod::operand_of<dod::E::B>(transb, b, *k, *n, *ldb),                   \
                            dod::factor_of(beta),                                                  \
                            {reinterpret_cast<dod::E::C*>(c), *m, *n, *ldc}}});                    \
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
    dod::multiply<dod::E>(                                                                       \
        {dod::product_of(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc),          \
         {*offsetc, *ao, *bo, co}});                                                             \
  }
EXPORT(gemm_s16s16s32, int16_t, int16_t, ShortElements)
EXPORT(gemm_s8u8s32, int8_t, uint8_t, ByteElements)
