// Many small matrices of one shape in compact arrays, on all cores.
#include "src/blas/compact.hpp"

#include <dod/blas.h>

#include "core/service/profile.hpp"

namespace dod {
namespace {

// op(X) of the compact array X; rows and columns are those of op(X).
template <class T>
Compact<const T> operand(int32_t layout, int32_t format, int32_t operation, const T* x,
                         int64_t rows, int64_t columns, int64_t ld) {
  // Here rows and columns already describe the stored matrix, so the view is taken as it is.
  if (operation == DOD_COMPACT_PLAIN) return compact(layout, format, x, rows, columns, ld);
  // The stored matrix has the two sizes the other way round: an op(A) of 2 by 3 is read from a
  // stored A of 3 by 2, and only the view is transposed, no element is moved.
  Compact<const T> turned = compact(layout, format, x, columns, rows, ld).transposed();
  // Any operation other than plain and conjugated thus counts as a mere transposition.
  turned.conjugated = operation == DOD_COMPACT_CONJUGATED;
  return turned;
}

template <class T>
void gemm(int32_t layout, int32_t transa, int32_t transb, int64_t m, int64_t n, int64_t k, T alpha,
          const T* a, int64_t lda, const T* b, int64_t ldb, T beta, T* c, int64_t ldc,
          int32_t format, int64_t count) {
  // A negative depth counts as zero, so the operands get no negative size and C is still scaled by
  // beta.
  k = std::max<int64_t>(k, 0);
  const CompactProduct<T> product{alpha, operand(layout, format, transa, a, m, k, lda),
                                  operand(layout, format, transb, b, k, n, ldb), beta,
                                  compact(layout, format, c, m, n, ldc)};
  // C stays as it is when it is empty, or when beta is 1 and there is no product to add. With any
  // other beta the work goes on even at depth 0, which trsm relies on to clear X.
  if (m <= 0 || n <= 0 || (beta == T(1) && (k <= 0 || alpha == T{}))) return;
  // The cost is that of one matrix: m n k multiplications, in double so that large sizes cannot
  // overflow, and the elements of all three matrices. For 2 by 3 with depth 4 that is 24
  // multiplications and 8 + 12 + 6 = 26 elements.
  share_blocks(product.c, count,
               product_cost<T>(double(m) * double(n) * double(k), m * k + k * n + m * n),
               DOD_DOMAIN_BLAS, [&](Range blocks) { run_blocks(product, blocks); });
}

// Right of X stands what transposed stands left of the transposed X.
template <class T>
void trsm(int32_t layout, int32_t side, int32_t uplo, int32_t transa, int32_t diag, int64_t m,
          int64_t n, T alpha, const T* a, int64_t lda, T* b, int64_t ldb, int32_t format,
          int64_t count) {
  if (m <= 0 || n <= 0) return;
  if (alpha == T{}) {  // whatever A is, X becomes zero
    // B is passed as C with depth 0 and beta = alpha = 0. A only fills the places of the operands,
    // as no element of a product of depth 0 is needed.
    return gemm(layout, DOD_COMPACT_PLAIN, DOD_COMPACT_PLAIN, m, n, 0, alpha, a, lda, a, lda, alpha,
                b, ldb, format, count);
  }
  // The triangle has as many rows as the side of X it touches. With m = 4 and n = 6, a solve from
  // the right has order 6 and 4 vectors.
  const int64_t order = side == DOD_COMPACT_LEFT ? m : n,
                vectors = side == DOD_COMPACT_LEFT ? n : m;
  Compact<const T> triangle = operand(layout, format, transa, a, order, order, lda);
  Compact<T> x = compact(layout, format, b, m, n, ldb);
  // This tells what op(A) is, not what is stored: transposing turns one triangle into the other.
  // An upper A taken plain and a lower A taken transposed both give true.
  bool upper = (uplo == DOD_COMPACT_UPPER) == (transa == DOD_COMPACT_PLAIN);
  // X op(A) = alpha B becomes a solve from the left once both sides are transposed, and the
  // triangle changes from upper to lower or back along with it.
  if (side != DOD_COMPACT_LEFT) {
    triangle = triangle.transposed();
    x = x.transposed();
    upper = !upper;
  }
  // CompactSolve is not told which triangle it gets, so each case has to arrive as a lower one.
  // Counting rows and columns from the far end does that: with order 3, element (0, 2) becomes (2,
  // 0). X has to be turned too, or its rows would no longer match those of the triangle.
  if (upper) {
    triangle = triangle.reversed();
    x = x.reversed();
  }
  const CompactSolve<T> solve{alpha, triangle,
                              diag == DOD_COMPACT_UNIT ? Diagonal::kUnit : Diagonal::kStored, x};
  // Half a square of multiplications falls to each vector, and the elements of X count twice, as
  // they are read and written. Order 4 with 6 vectors gives 48 multiplications and 8 + 48 = 56
  // elements.
  share_blocks(x, count,
               product_cost<T>(0.5 * double(order) * double(order) * double(vectors),
                               order * order / 2 + 2 * order * vectors),
               DOD_DOMAIN_BLAS, [&](Range blocks) { run_blocks(solve, blocks); });
}

// Rows of matrices that lie by rows are copied like columns.
template <class T, class Packed>
void copy(int32_t layout, int64_t m, int64_t n, T* const* matrices, int64_t ld, Packed* packed,
          int64_t ld_packed, int32_t format, int64_t count) {
  if (m <= 0 || n <= 0) return;
  const bool by_columns = layout == DOD_COMPACT_BY_COLUMNS;
  // The direction lies in the types: gepack comes with const matrices and geunpack with a const
  // packed array, so one description serves both. Swapping m and n for a layout by rows is enough,
  // because both sides of the copy share that layout.
  const CompactCopy<T, Packed> all{matrices, count, ld,
                                   compact(DOD_COMPACT_BY_COLUMNS, format, packed,
                                           by_columns ? m : n, by_columns ? n : m, ld_packed)};
  // Each element is read once and written once, hence 2 m n.
  share_blocks(all.packed, count, vector_cost<std::remove_const_t<T>>(2 * m * n), DOD_DOMAIN_BLAS,
               [&](Range blocks) { run_blocks(all, blocks); });
}

// Real factors come by value, complex ones by address.
template <class T>
T value(T factor) {
  return factor;
}
// A pointer fits both overloads, and the more specialized one wins, so the exported routines can
// call value() on either kind of factor.
template <class T>
T value(const T* factor) {
  return *factor;
}

}  // namespace
}  // namespace dod

// The answer is only advice for the caller. The other routines take the format as an argument, so
// an array has to be used with the format it was packed in.
int32_t dod_blas_get_format_compact() {
  const int32_t path = dod::processor_profile().code_path;
  // Code paths are compared by rank, so the higher threshold has to be tested first.
  return path >= dod::kManyCore ? DOD_COMPACT_512
         : path >= dod::kAvx    ? DOD_COMPACT_256
                                : DOD_COMPACT_128;
}

// Defines the four routines of one type. Factor is how alpha and beta arrive, and value() evens
// out the difference before the templates are called.
#define EXPORT(p, T, Factor)                                                                     \
  void dod_blas_##p##gemm_compact(int32_t layout, int32_t transa, int32_t transb, int64_t m,     \
                                  int64_t n, int64_t k, Factor alpha, const T* a, int64_t lda,   \
                                  const T* b, int64_t ldb, Factor beta, T* c, int64_t ldc,       \
                                  int32_t format, int64_t nm) {                                  \
    dod::gemm(layout, transa, transb, m, n, k, dod::value(alpha), a, lda, b, ldb,                \
              dod::value(beta), c, ldc, format, nm);                                             \
  }                                                                                              \
  void dod_blas_##p##trsm_compact(int32_t layout, int32_t side, int32_t uplo, int32_t transa,    \
                                  int32_t diag, int64_t m, int64_t n, Factor alpha, const T* a,  \
                                  int64_t lda, T* b, int64_t ldb, int32_t format, int64_t nm) {  \
    dod::trsm(layout, side, uplo, transa, diag, m, n, dod::value(alpha), a, lda, b, ldb, format, \
              nm);                                                                               \
  }                                                                                              \
  void dod_blas_##p##gepack_compact(int32_t layout, int64_t m, int64_t n, const T* const* a,     \
                                    int64_t lda, T* ap, int64_t ldap, int32_t format,            \
                                    int64_t nm) {                                                \
    dod::copy(layout, m, n, a, lda, ap, ldap, format, nm);                                       \
  }                                                                                              \
  void dod_blas_##p##geunpack_compact(int32_t layout, int64_t m, int64_t n, T* const* a,         \
                                      int64_t lda, const T* ap, int64_t ldap, int32_t format,    \
                                      int64_t nm) {                                              \
    dod::copy(layout, m, n, a, lda, ap, ldap, format, nm);                                       \
  }
EXPORT(s, float, float)
EXPORT(d, double, double)
EXPORT(c, dod_complex_float, const dod_complex_float*)
EXPORT(z, dod_complex_double, const dod_complex_double*)
