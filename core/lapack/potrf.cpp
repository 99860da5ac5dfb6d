// Cholesky factorization on one thread. OpenBLAS does small blocks; the rest are products, in which
// our kernels are up to twice as fast as its own.
#include <cstddef>

#include "core/lapack/cholesky.hpp"

namespace dod {
namespace {

// The largest order that goes to potrf_ in one piece, and the block size handed to
// factor_by_halves: n = 64 is a single call, n = 65 is split.
constexpr int64_t kBlock = 64;

}  // namespace
}  // namespace dod

// OpenBLAS also sees to whatever is wrong with the arguments.
#define EXPORT(p, T)                                                                            \
  extern "C" void p##potrf_(const char*, const int64_t*, T*, const int64_t*, int64_t*, size_t); \
  void dod_lapack_x##p##potrf(const char* uplo, const int64_t* n, T* a, const int64_t* lda,     \
                              int64_t* info) {                                                  \
    const auto factor = [=](const dod::Matrix<T>& block) {                                      \
      p##potrf_(uplo, &block.columns, block.data, lda, info, 1);                                \
      return dod::first_failure(*info, block.columns, [&](int64_t j) { return block(j, j); });  \
    };                                                                                          \
    const dod::Matrix<T> matrix{a, *n, *n, *lda};                                               \
    const bool known = dod::is_letter(*uplo, 'U') || dod::is_letter(*uplo, 'L');                \
    if (!known || *n <= dod::kBlock || *lda < *n) {                                             \
      *info = factor(matrix);                                                                   \
      return;                                                                                   \
    }                                                                                           \
    const dod::Cholesky<T> cholesky(dod::triangle_of(*uplo), matrix);                           \
    *info = dod::factor_by_halves(cholesky, {0, *n}, dod::kBlock, [=](dod::Range columns) {     \
      const int64_t failed = factor(matrix.block(columns, columns));                            \
      return failed ? columns.start + failed : 0;                                               \
    });                                                                                         \
  }
// A block shares the matrix's lda, so potrf_ gets lda unchanged and only the order and the address
// differ. It counts a failure from the block's own first column, hence the shift: a 3 from a block
// that starts at column 64 becomes 67, while 0 must stay 0 to mean success. During the splitting
// *info is scratch space for each block, and the result of factor_by_halves replaces it at the
// end. A negative n is below kBlock, too, and so goes straight to potrf_.
DOD_FOR_EACH_TYPE(EXPORT)
