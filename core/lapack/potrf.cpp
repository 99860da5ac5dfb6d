// Cholesky factorization on one thread. OpenBLAS does small blocks; the rest are products, in which
// our kernels are up to twice as fast as its own.
#include <cstddef>

#include "core/lapack/cholesky.hpp"

namespace dod {
namespace {

constexpr int64_t kBlock = 64;

// factor_block(place, n) returns the first minor that fails, or 0.
template <class T, class FactorBlock>
int64_t factor(const Cholesky<T>& cholesky, Range columns, FactorBlock factor_block) {
  if (columns.length <= kBlock) return factor_block(columns.start, columns.length);
  const Range left{columns.start, (columns.length / 2 + 15) / 16 * 16};
  const Range right{left.end(), columns.length - left.length};
  if (const int64_t failed = factor(cholesky, left, factor_block)) return failed;
  cholesky.solve(right, left);
  cholesky.update(right, right, left);
  const int64_t failed = factor(cholesky, right, factor_block);
  return failed ? left.length + failed : 0;
}

}  // namespace
}  // namespace dod

// OpenBLAS also sees to whatever is wrong with the arguments.
#define EXPORT(p, T)                                                                            \
  extern "C" void p##potrf_(const char*, const int64_t*, T*, const int64_t*, int64_t*, size_t); \
  void dod_lapack_x##p##potrf(const char* uplo, const int64_t* n, T* a, const int64_t* lda,     \
                              int64_t* info) {                                                  \
    const bool known = dod::is_letter(*uplo, 'U') || dod::is_letter(*uplo, 'L');                \
    if (!known || *n <= dod::kBlock || *lda < *n) return p##potrf_(uplo, n, a, lda, info, 1);   \
    const dod::Cholesky<T> cholesky(dod::triangle_of(*uplo), {a, *n, *n, *lda});                \
    *info = dod::factor(cholesky, {0, *n}, [=](int64_t start, int64_t count) {                  \
      int64_t failed = 0;                                                                       \
      p##potrf_(uplo, &count, a + start * (*lda + 1), lda, &failed, 1);                         \
      return failed;                                                                            \
    });                                                                                         \
  }
DOD_FOR_EACH_TYPE(EXPORT)
