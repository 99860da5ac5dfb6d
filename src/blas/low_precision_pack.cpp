// Packs operands of narrow products into callers' buffers, for many products with the same matrix,
// and multiplies with them.
#include "src/blas/low_precision.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

// What a buffer begins with; the panels follow it.
struct alignas(64) PackedHead {
  // Kept beside the panels instead of being multiplied into them; compute multiplies it into the
  // factor of the product.
  float alpha;
  // Recorded so that a later product finds the panels as they were laid out, even if its own
  // kernels want another layout. multiply_narrow compares both numbers with its kernel's and falls
  // back to multiply_any where they differ.
  int32_t width, elements;  // of a panel, and in a word
};

// A whole operand, as a buffer holds it. "Across" runs over the rows of A or the columns of B.
template <class E>
struct Packed {
  // Points into the caller's buffer, as the panels do; nothing here is owned or freed.
  PackedHead* head;
  NarrowPanels<E> panels;

  // As these kernels want it, and as a buffer's head tells.
  Packed(const NarrowKernel<E>& kernel, bool is_a, int64_t k, const void* buffer)
      : Packed(buffer, k, is_a ? kernel.tile.rows : kernel.tile.columns, kernel.elements) {}
  // Reads the head, so the buffer must have been packed before. The inner dimension is not
  // recorded there: k has to be the one used for packing, as the length of the panels is derived
  // from it.
  Packed(int64_t k, const void* buffer)
      : Packed(buffer, k, head_of(buffer)->width, head_of(buffer)->elements) {}

  // One head's size is for the head itself, the other for the bytes skipped to align it. The last
  // panel takes its full width: 20 rows in panels of 8 need room for 24.
  int64_t bytes(int64_t across) const {
    return 2 * sizeof(PackedHead) +
           round_up(std::max<int64_t>(across, 0), panels.width) * panels.ld * sizeof(*panels.words);
  }

 private:
  // The head lies at the first multiple of 64 from the buffer's address on, for example at 128 for
  // a buffer at 100. A packed buffer that is copied to an address with another remainder would
  // have its head looked for in the wrong place.
  static PackedHead* head_of(const void* buffer) {
    return reinterpret_cast<PackedHead*>(
        round_up(reinterpret_cast<intptr_t>(buffer), sizeof(PackedHead)));
  }
  // Only computes addresses and sizes and touches no memory of the buffer, so packed_size can pass
  // null.
  Packed(const void* buffer, int64_t k, int64_t width, int64_t elements) : head(head_of(buffer)) {
    // A last word that is only partly filled counts as a whole one: 5 elements at 2 in a word take
    // 3 words. A negative k counts as 0.
    const int64_t words = pieces(std::max<int64_t>(k, 0), elements);
    panels = {reinterpret_cast<typename E::Word*>(head + 1),
              width,
              NarrowPanels<E>::ld_for(words),
              {0, words},
              elements};
  }
};

// Any identifier other than A means B. Only m matters for A and only n for B, beside k.
template <class E>
uint64_t packed_size(char identifier, int64_t m, int64_t n, int64_t k) {
  const bool is_a = is_letter(identifier, 'A');
  return Packed<E>(narrow_kernel<E>(), is_a, k, nullptr).bytes(is_a ? m : n);
}

// x has the inner dimension across its rows if it is A, and down its columns if it is B.
template <class E, class X>
void pack(bool is_a, void (*pack_panels)(const Operand<X>&, const NarrowPanels<E>&),
          const Packed<E>& to, float alpha, const Operand<X>& x) {
  *to.head = {alpha, int32_t(to.panels.width), int32_t(to.panels.elements)};
  const int64_t across = is_a ? x.rows() : x.columns(), width = to.panels.width;
  const double read = double(x.rows()) * double(x.columns()) * sizeof(X);
  // A panel is the smallest part of the work, so no two threads write to the same one.
  run_parts(pieces(across, width), threads_for({.bytes = 2 * read}, DOD_DOMAIN_BLAS),
            [&](int64_t panel) {
              const int64_t i = panel * width;
              // The last panel may get fewer rows or columns: 20 in panels of 8 are cut into 8, 8
              // and 4.
              const Range some{i, std::min(width, across - i)};
              // The target is found by the row or column i, not by the number of the panel.
              pack_panels(is_a ? x.rows_of(some) : x.columns_of(some), to.panels.from(i));
            });
}

// The operand as it is stored when there is no letter.
template <class E>
void pack(char identifier, const char* trans, int64_t m, int64_t n, int64_t k, float alpha,
          const void* x, int64_t ld, void* buffer) {
  // Has to be the same choice as in packed_size, since width and elements determine how much room
  // the panels take.
  const NarrowKernel<E> kernel = narrow_kernel<E>();
  const Operation operation = trans ? operation_of(*trans) : Operation::kPlain;
  // Clipped before the operand is made, so that its inner dimension agrees with that of the
  // panels.
  k = std::max<int64_t>(k, 0);
  if (is_letter(identifier, 'A')) {
    // The operation is applied while packing: the panels hold op(A), m by k, and a product that
    // uses them needs no transposition letter.
    pack<E>(true, kernel.pack_a, {kernel, true, k, buffer}, alpha,
            Operand<typename E::A>(operation, static_cast<const typename E::A*>(x), m, k, ld));
  } else {
    pack<E>(false, kernel.pack_b, {kernel, false, k, buffer}, alpha,
            Operand<typename E::B>(operation, static_cast<const typename E::B*>(x), k, n, ld));
  }
}

// An operand as the caller gives it: a matrix, or a buffer that holds a packed one.
template <class E, class X>
struct Given {
  Operand<X> x;
  // Filled only for a packed operand; multiply_narrow tells the two cases apart by whether there
  // are words.
  NarrowPanels<E> panels;
  // Stays 1 for a plain matrix, which leaves the product's factor as it is.
  float alpha = 1;

  Given(bool is_a, char letter, const void* data, int64_t rows, int64_t columns, int64_t ld)
      : x(operation_of(letter), static_cast<const X*>(data), rows, columns, ld) {
    if (!is_letter(letter, 'P')) return;
    // The inner dimension runs along the columns of A but the rows of B.
    const Packed<E> packed(is_a ? columns : rows, data);
    x.stored.ld = 0;  // only its sizes are used
    panels = packed.panels;
    alpha = packed.head->alpha;
  }
};

// The factors of the call and of both operands are multiplied: 3 here and an A packed with 2 give
// 6.
template <class E>
void compute(char transa, char transb, int64_t m, int64_t n, int64_t k, float alpha, const void* a,
             int64_t lda, const void* b, int64_t ldb, float beta, const Matrix<typename E::C>& c,
             const Offsets& offsets = {}) {
  const Given<E, typename E::A> given_a(true, transa, a, m, k, lda);
  const Given<E, typename E::B> given_b(false, transb, b, k, n, ldb);
  multiply_narrow<E>({{alpha * given_a.alpha * given_b.alpha, given_a.x, given_b.x, beta, c},
                      offsets,
                      given_a.panels,
                      given_b.panels});
}

}  // namespace
}  // namespace dod

#define EXPORT(name, E)                                                              \
  uint64_t dod_blas_##name##_pack_get_size(const char* identifier, const int64_t* m, \
                                           const int64_t* n, const int64_t* k) {     \
    return dod::packed_size<E>(*identifier, *m, *n, *k);                             \
  }
DOD_FOR_EACH_LOW_PRECISION(EXPORT)
#undef EXPORT

#define EXPORT(name, E)                                                                    \
  void dod_blas_##name##_pack(const char* identifier, const char* trans, const int64_t* m, \
                              const int64_t* n, const int64_t* k, const void* src,         \
                              const int64_t* ld, void* dest) {                             \
    dod::pack<dod::E>(*identifier, trans, *m, *n, *k, 1, src, *ld, dest);                  \
  }
EXPORT(gemm_bf16bf16f32, Bfloat16Elements)
EXPORT(gemm_f16f16f32, HalfElements)
EXPORT(gemm_s16s16s32, ShortElements)
EXPORT(gemm_s8u8s32, ByteElements)
#undef EXPORT
void dod_blas_hgemm_pack(const char* identifier, const char* trans, const int64_t* m,
                         const int64_t* n, const int64_t* k, const dod_half* alpha, const void* src,
                         const int64_t* ld, void* dest) {
  // This routine takes its factor when packing, and the head carries it to the product; the other
  // pack routines store 1.
  dod::pack<dod::HalfResult>(*identifier, trans, *m, *n, *k, dod::factor_of(alpha), src, *ld, dest);
}

#define EXPORT(name, E)                                                                       \
  void dod_blas_##name##_compute(                                                             \
      const char* transa, const char* transb, const int64_t* m, const int64_t* n,             \
      const int64_t* k, const float* alpha, const void* a, const int64_t* lda, const void* b, \
      const int64_t* ldb, const float* beta, float* c, const int64_t* ldc) {                  \
    dod::compute<dod::E>(*transa, *transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta,       \
                         {c, *m, *n, *ldc});                                                  \
  }
EXPORT(gemm_bf16bf16f32, Bfloat16Elements)
EXPORT(gemm_f16f16f32, HalfElements)
#undef EXPORT
void dod_blas_hgemm_compute(const char* transa, const char* transb, const int64_t* m,
                            const int64_t* n, const int64_t* k, const void* a, const int64_t* lda,
                            const void* b, const int64_t* ldb, const dod_half* beta, dod_half* c,
                            const int64_t* ldc) {
  // The call has no factor of its own, so 1 leaves those from the heads of packed operands in
  // effect.
  dod::compute<dod::HalfResult>(*transa, *transb, *m, *n, *k, 1, a, *lda, b, *ldb,
                                dod::factor_of(beta),
                                {reinterpret_cast<dod::Half*>(c), *m, *n, *ldc});
}

// offsetc may be null, which is passed on as a dash, but ao and bo are read in every call and must
// point to a value.
#define EXPORT(name, A, E)                                                                        \
  void dod_blas_##name##_compute(                                                                 \
      const char* transa, const char* transb, const char* offsetc, const int64_t* m,              \
      const int64_t* n, const int64_t* k, const float* alpha, const void* a, const int64_t* lda,  \
      const A* ao, const void* b, const int64_t* ldb, const A* bo, const float* beta, int32_t* c, \
      const int64_t* ldc, const int32_t* co) {                                                    \
    dod::compute<dod::E>(*transa, *transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta,           \
                         {c, *m, *n, *ldc}, {offsetc ? *offsetc : '-', *ao, *bo, co});            \
  }
EXPORT(gemm_s16s16s32, int16_t, ShortElements)
EXPORT(gemm_s8u8s32, int8_t, ByteElements)
