// y = alpha A x + beta y on all cores for a symmetric A, of which one triangle is stored. Every
// thread takes columns of about the same area; their entries serve both of their places, so that
// all threads add to all of y, in partial vectors.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "core/blas/triangle.hpp"
#include "core/service/letter.hpp"
#include "src/blas/contiguous.hpp"
#include "src/blas/partials.hpp"
#include "src/blas/reproducibility.hpp"

namespace dod {
namespace {

// What one thread does as fast; and the columns that a thread must have.
template <class T>
constexpr int64_t kSmallOrder = sizeof(T) == 4 ? 255 : 143;
constexpr int64_t kColumnsForThread = 32;

template <class T>
void symv(char uplo, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx, T beta,
          T* y, int64_t incy) {
  if (n <= 0) return;
  const auto run_here = [=] { core::symv(uplo, n, alpha, a, lda, x, incx, beta, y, incy); };
  if (n <= kSmallOrder<T> || alpha == T{} || !incx || !incy) return run_here();
  const int blocks = std::min<int64_t>(level2_threads(), n / kColumnsForThread);
  if (blocks <= 1) return run_here();
  const ContiguousVector<T> factors(n, x, incx);
  const PartialVectors<T> partials(blocks, n);
  if (!factors.get() || !partials.get()) return run_here();

  const StoredTriangle triangle{is_letter(uplo, 'U'), n};
  run_team(blocks, [&](Member member) {
    // The blocks, and with them the rounding, stay the same where fewer threads come.
    for (int block = member.index; block < blocks; block += member.size) {
      core::symv_columns(uplo, n, triangle.part(block, blocks, 64 / sizeof(T)), alpha, a, lda,
                         factors.get(), partials.start(block));
    }
    partials.add_to(beta, y, incy, blocks, true, member);
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                          \
  void dod_blas_##p##symv(const char* uplo, const int64_t* n, const T* alpha, const T* a,     \
                          const int64_t* lda, const T* x, const int64_t* incx, const T* beta, \
                          T* y, const int64_t* incy) {                                        \
    dod::symv(*uplo, *n, *alpha, a, *lda, x, *incx, *beta, y, *incy);                         \
  }
DOD_FOR_EACH_REAL(EXPORT)
