// What the roads of the general matrix product share.
#pragma once

#include <dod/blas.h>

#include "core/blas/level3.hpp"
#include "src/blas/product.hpp"

namespace dod {

#define DOD_OVERLOAD(p, T)                                                                        \
  inline void threaded_gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, \
                            const T* a, const int64_t* lda, const T* x, const int64_t* incx,      \
                            const T* beta, T* y, const int64_t* incy) {                           \
    dod_blas_##p##gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);                       \
  }
DOD_FOR_EACH_TYPE(DOD_OVERLOAD)
#undef DOD_OVERLOAD

// The product as the records of the kernel interface.
template <class T>
struct Operands {
  gemm_args<T> args;
  blas_matrix_desc a, b, c;
  explicit Operands(const Product<T>& p)
      : args(product_args<T>(&p.transa, &p.transb, p.alpha, p.beta)),
        a(describe(p.transa, p.a, p.m, p.k, p.lda)),
        b(describe(p.transb, p.b, p.k, p.n, p.ldb)),
        c(describe_result(p.c, p.m, p.n, p.ldc)) {}
};

// Runs the product on a team of at most that many threads.
template <class T>
void team_gemm(const Product<T>& p, int threads) {
  blas_kernel_record record{};
  record.code_path = dod_serv_cpu_detect();
  run_team(threads, [&](Member member) {
    const Product<T> part = grid_block(p, square_grid(p.m, p.n, member.size), member.index);
    const Operands<T> piece(part);
    blas_kernel_info<T> info;
    core::map_thread_to_kernel(record, info);
    core::initialize_kernel_info(piece.args, piece.a, piece.b, piece.c, info);
    info.kernel(&piece.args, &piece.a, &piece.b, &piece.c, nullptr, &info);
  });
}

}  // namespace dod
