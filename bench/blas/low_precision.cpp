// Products of narrow elements against our own in single precision, and those of bytes against
// gemmlowp.
#define GEMMLOWP_ENABLE_AVX2
#include <dod/blas.h>
#include <gemmlowp/public/gemmlowp.h>

#include <memory>
#include <tuple>

#include "bench/blas/product.hpp"
#include "bench/kit/compare.hpp"

namespace {

// Compares products of 16-bit and 8-bit elements with sgemm at the same order, and products with
// one or a few vectors with sgemv or with unpacked operands. Every subject prepares its operands
// for a size and returns a closure that owns them and makes the call. The two forms of ours differ
// in their arguments: floating-point routines need the number 1 in the type of alpha, while
// integer routines take offsets and need only an element. The result is overwritten each time, so
// nothing builds up between runs.
bench::Subject single_precision() {
  return {"sgemm", "", [](int64_t n) {
            return [p = bench::Product<float>({n, n, n})]() mutable { p.run(dod_blas_sgemm); };
          }};
}

// Factor is the type of alpha and beta, and one the number 1 of it.
template <class C, class T, class Factor>
bench::Subject ours(void (*gemm)(const char*, const char*, const int64_t*, const int64_t*,
                                 const int64_t*, const Factor*, const T*, const int64_t*, const T*,
                                 const int64_t*, const Factor*, C*, const int64_t*),
                    Factor one, T element) {
  // a serves as both operands, which is possible because they have the same type. For hgemm one
  // must be the bits of a half, 0x3c00, since Factor is then no float.
  return {"ours", "", [=](int64_t n) {
            return [=, a = std::vector<T>(n * n, element), c = std::vector<C>(n * n)]() mutable {
              const Factor zero = 0;
              gemm("N", "N", &n, &n, &n, &one, a.data(), &n, a.data(), &n, &zero, c.data(), &n);
            };
          }};
}

template <class A, class B>
bench::Subject ours(void (*gemm)(const char*, const char*, const char*, const int64_t*,
                                 const int64_t*, const int64_t*, const float*, const A*,
                                 const int64_t*, const A*, const B*, const int64_t*, const A*,
                                 const float*, int32_t*, const int64_t*, const int32_t*),
                    A element) {
  // The operands may differ in type here, so b is an array of its own, but both offsets have type
  // A. With zero offsets the result is the plain sum of products.
  return {"ours", "", [=](int64_t n) {
            return [=, a = std::vector<A>(n * n, element), b = std::vector<B>(n * n, 3),
                    c = std::vector<int32_t>(n * n)]() mutable {
              const float one = 1, zero = 0;
              const A no_offset = 0;
              const int32_t none = 0;
              gemm("N", "N", "F", &n, &n, &n, &one, a.data(), &n, &no_offset, b.data(), &n,
                   &no_offset, &zero, c.data(), &n, &none);
            };
          }};
}

bench::Subject gemmlowp_product() {
  return {
      "gemmlowp", "", [](int64_t n) {
        using Bytes = std::vector<uint8_t>;
        // Shared because a context cannot be copied, while the closure around it may be. It also
        // keeps its worker threads and buffers from one run to the next.
        auto context = std::make_shared<gemmlowp::GemmContext>();
        context->set_max_num_threads(0);  // as many as there are processors
        // Each element of the result is 2 * 3 * n, at most 24,000 for n = 4000, far inside 32
        // bits.
        return [=, a = Bytes(n * n, 2), b = Bytes(n * n, 3),
                c = std::vector<int32_t>(n * n)]() mutable {
          using gemmlowp::MapOrder;
          // The maps only point into the vectors. They are made anew in each run because the
          // vectors belong to the closure, and a copy of it has them at other addresses.
          const gemmlowp::MatrixMap<const uint8_t, MapOrder::ColMajor> lhs(a.data(), n, n, n),
              rhs(b.data(), n, n, n);
          gemmlowp::MatrixMap<int32_t, MapOrder::ColMajor> result(c.data(), n, n, n);
          // The offsets are 0 and the output pipeline is empty, so the result is the raw 32-bit
          // sums, as in the other integer product, and not bytes scaled down from them.
          gemmlowp::GemmWithOutputPipeline<uint8_t, int32_t, gemmlowp::DefaultL8R8BitDepthParams>(
              context.get(), lhs, rhs, &result, 0, 0, std::make_tuple());
        };
      }};
}

// A matrix times a vector, whose elements are all 1.
template <class T>
bench::Subject ours_with_vector(decltype(dod_blas_gemm_bf16bf16f32)* gemm, T one,
                                const char* trans) {
  return {"ours", "", [=](int64_t n) {
            return [=, a = std::vector<T>(n * n, one), c = std::vector<float>(n)]() mutable {
              const int64_t columns = 1;
              const float alpha = 1, beta = 0;
              // The second operand is the first column of a, read as an n x 1 matrix. All its
              // elements are 1, so each element of c becomes n whether a is transposed or not.
              gemm(trans, "N", &n, &columns, &n, &alpha, a.data(), &n, a.data(), &n, &beta,
                   c.data(), &n);
            };
          }};
}
bench::Subject sgemv(const char* trans) {
  return {"sgemv", "", [=](int64_t n) {
            return [=, a = std::vector<float>(n * n, 1), y = std::vector<float>(n)]() mutable {
              const int64_t one = 1;
              const float alpha = 1, beta = 0;
              // Takes the vector from the first column of a as well, so both subjects read the
              // same amount of memory apart from the width of an element.
              dod_blas_sgemv(trans, &n, &n, &alpha, a.data(), &n, a.data(), &one, &beta, y.data(),
                             &one);
            };
          }};
}

// A matrix times a few vectors, with the matrix packed before or not.
constexpr int64_t kFewVectors = 16;
bench::Subject times_few_vectors(const char* name, bool packed) {
  return {
      name, "", [=](int64_t n) {
        // Both operands hold the bits of 1 in bfloat16, the same as kBfloatOne.
        std::vector<uint16_t> a(n * n, 0x3f80), b(n * kFewVectors, 0x3f80);
        if (packed) {
          // The size is in bytes and the vector counts elements of two bytes. Size, packing and
          // product must all get the same dimensions.
          std::vector<uint16_t> buffer(
              dod_blas_gemm_bf16bf16f32_pack_get_size("A", &n, &kFewVectors, &n) / sizeof(a[0]));
          dod_blas_gemm_bf16bf16f32_pack("A", "N", &n, &kFewVectors, &n, a.data(), &n,
                                         buffer.data());
          // From here a is the packed matrix, and the plain one is freed with buffer at the end of
          // this block.
          a.swap(buffer);
        }
        // Moved, not copied: for n = 10000 the plain matrix alone takes 200 MB.
        return [=, a = std::move(a), c = std::vector<float>(n * kFewVectors)]() mutable {
          const float alpha = 1, beta = 0;
          // Both variants use the same routine, and the first letter tells it how to read a, so
          // the difference in time is due to the packing.
          dod_blas_gemm_bf16bf16f32_compute(packed ? "P" : "N", "N", &n, &kFewVectors, &n, &alpha,
                                            a.data(), &n, b.data(), &n, &beta, c.data(), &n);
        };
      }};
}

// These are bit patterns, not numbers to convert: the integer 1 in their place would be the
// tiniest positive value of the format.
constexpr dod_bfloat16 kBfloatOne = 0x3f80;
constexpr dod_half kHalfOne = 0x3c00;
// 32767 squared is 1,073,676,289. Twice that still fits below 2,147,483,647, three times does not.
// The table with elements of 100 stays far from this: 4000 products of 10,000 make 40,000,000.
constexpr int16_t kLargest = INT16_MAX;  // the sum of three products leaves 32 bits

const std::vector<int64_t> kSizes{64, 500, 1000, 2000, 4000}, kVectors{100, 500, 2000, 10000};
const bench::Comparison comparisons[] = {
    {"gemm_bf16bf16f32",
     kSizes,
     {ours(dod_blas_gemm_bf16bf16f32, 1.0f, kBfloatOne), single_precision()}},
    {"gemm_f16f16f32", kSizes, {ours(dod_blas_gemm_f16f16f32, 1.0f, kHalfOne), single_precision()}},
    {"hgemm", kSizes, {ours(dod_blas_hgemm, kHalfOne, kHalfOne), single_precision()}},
    {"gemm_s16s16s32", kSizes, {ours(dod_blas_gemm_s16s16s32, int16_t(100)), single_precision()}},
    {"gemm_s16s16s32_large", kSizes, {ours(dod_blas_gemm_s16s16s32, kLargest), single_precision()}},
    {"gemm_bf16bf16f32_packed",
     kVectors,
     {times_few_vectors("ours", true), times_few_vectors("not_packed", false)}},
    {"gemm_bf16bf16f32_vector",
     kVectors,
     {ours_with_vector(dod_blas_gemm_bf16bf16f32, kBfloatOne, "N"), sgemv("N")}},
    {"gemm_bf16bf16f32_transposed_vector",
     kVectors,
     {ours_with_vector(dod_blas_gemm_bf16bf16f32, kBfloatOne, "T"), sgemv("T")}},
    {"gemm_s8u8s32",
     kSizes,
     {ours(dod_blas_gemm_s8u8s32, int8_t(2)), single_precision(), gemmlowp_product()}}};

}  // namespace
