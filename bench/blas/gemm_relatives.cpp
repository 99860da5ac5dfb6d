// The complex product by three real ones, and products with packed operands, against the ordinary
// product and against another library.
#include <dod/blas.h>

#include <memory>

#include "bench/blas/product.hpp"
#include "bench/kit/compare.hpp"

namespace {

using bench::Product;

// Must be defined before the tables below, which copy it while they are initialised.
const std::vector<int64_t> kSizes{100, 200, 500, 1000, 2000};

// The closure owns its operands, and beta is 0 in Product, so every run computes the same result
// afresh. by_three passes this function itself as the setup, with Routine spelled out because
// there is no argument to deduce it from.
template <class T, class Routine>
std::function<void()> multiplication(Routine* gemm, int64_t n) {
  return [=, p = Product<T>({n, n, n})]() mutable { p.run(gemm); };
}

#define COMPARISON(p, T)                               \
  bench::compare_blas<decltype(dod_blas_##p##gemm3m)>( \
      #p "gemm3m", kSizes, multiplication<T, decltype(dod_blas_##p##gemm3m)>),
const bench::Comparison by_three[] = {DOD_FOR_EACH_COMPLEX(COMPARISON)};
#undef COMPARISON

// Both operands are packed before the clock starts.
template <class T, class Size, class Pack, class Compute>
bench::Subject packed(Size* size, Pack* pack, Compute* compute) {
  // The sizes come in bytes, hence the division by sizeof(T). Copies of the returned closure share
  // the two buffers instead of duplicating them.
  return {"packed", "", [=](int64_t n) {
            const Product<T> p({n, n, n});
            // Packed buffers must not move.
            const std::shared_ptr<T[]> a(new T[size("A", &n, &n, &n) / sizeof(T)]),
                b(new T[size("B", &n, &n, &n) / sizeof(T)]);
            // compute takes no alpha, so it is given here. It is 1, so passing it for both
            // operands leaves the product unscaled.
            pack("A", "N", &n, &n, &n, &p.alpha, p.a.data(), &n, a.get());
            pack("B", "N", &n, &n, &n, &p.alpha, p.b.data(), &n, b.get());
            // Only the result is taken from p, as the packed buffers replace its operands. beta is
            // zero, so c is overwritten in each run.
            return [=, c = p.c, beta = T{}]() mutable {
              compute("P", "P", &n, &n, &n, a.get(), &n, b.get(), &n, &beta, c.data(), &n);
            };
          }};
}

#define COMPARISON(p, T)                                                    \
  bench::Comparison{                                                        \
      #p "gemm_compute",                                                    \
      kSizes,                                                               \
      {packed<T>(dod_blas_##p##gemm_pack_get_size, dod_blas_##p##gemm_pack, \
                 dod_blas_##p##gemm_compute),                               \
       {"ordinary", "", [](int64_t n) { return multiplication<T>(dod_blas_##p##gemm, n); }}}},
const bench::Comparison with_packed[] = {DOD_FOR_EACH_REAL(COMPARISON)};

}  // namespace
