// Products of matrices stored by rows of square blocks with dense vectors and matrices.
#include <dod/spblas.h>

#include <utility>

#include "src/spblas/bsr_product.hpp"
#include "src/spblas/descriptor.hpp"

namespace dod {
namespace {

// Turns the letters and arrays of the BSR product routines into one call of multiply. The letters
// become a Description, which resolve turns into a variant and a sign; product then wraps the
// arrays as Csr, Bsr and Dense and hands them on. The vector routines pass one column with leading
// dimension 1. Those on three arrays write the four descriptor letters themselves, pass ia and ia
// + 1 as the two row pointers, and fix alpha at 1 and beta at 0.
Description describe_blocks(char transa, const char* matdescra) {
  // An unknown operation leaves a Hermitian matrix what it is.
  Defaults defaults = kBlockProduct;
  // The conjugate transpose of a Hermitian matrix is the matrix itself, whereas its plain
  // transpose is its conjugate.
  if (is_letter(matdescra[0], 'H')) defaults.operation = Operation::kConjugated;
  Description given = *describe(transa, matdescra, defaults);
  const bool conjugates = given.structure == Structure::kGeneral ||
                          given.structure == Structure::kSymmetric ||
                          given.structure == Structure::kHermitian;
  // For the remaining structures, such as triangular and diagonal, the conjugate transpose is
  // taken as the plain one, so 'C' gives what 'T' does even for complex values.
  if (given.operation == Operation::kConjugated && !conjugates) {
    given.operation = Operation::kTransposed;
  }
  return given;
}

// C = alpha op(A) B + beta C with n columns, for the matrix A of m by k blocks that the letters
// describe. A vector is a matrix of one column with leading dimension 1.
template <class T, class I>
void product(char transa, int64_t m, int64_t n, int64_t k, int64_t size, T alpha,
             const char* matdescra, const T* val, const I* indx, const I* pntrb, const I* pntre,
             const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  // C stays as it is here, not even scaled by beta. Past this line there is at least one block
  // row, so pntrb[0] can be read.
  if (m <= 0 || n <= 0 || k <= 0 || size <= 0) return;
  const Description given = describe_blocks(transa, matdescra);
  // A sign that resolve splits off isn't part of the variant; it goes into alpha below.
  const auto [variant, negative] = resolve<T>(given);
  const int64_t base = given.zero_based ? 0 : 1;
  const Csr<T, I> blocks{m, k, val, indx, pntrb, pntre, base, pntrb[0]};
  // The stored matrix keeps its m by k blocks, so this must follow the making of blocks. From here
  // on m and k are those of op(A): with 2 by 3 blocks of size 2, transposed, B has 4 rows and C
  // has 6.
  if (!is_letter(transa, 'N')) std::swap(m, k);
  // Counting from 0 goes with dense matrices stored by rows. Stored so with leading dimension 1 a
  // matrix can have but one column, which lies the same way by columns; that is how vectors come
  // in.
  const bool by_rows = given.zero_based && (ldb != 1 || ldc != 1);
  const bool whole_diagonal = given.structure == Structure::kDiagonal;
  // The row counts of B and C are in elements, those of the matrix in blocks, hence the factors of
  // size.
  multiply<T, I>(variant, {blocks, size, given.zero_based, whole_diagonal},
                 negative ? -alpha : alpha, {b, ldb, by_rows, k * size, n}, beta,
                 {c, ldc, by_rows, m * size, n});
}

}  // namespace
}  // namespace dod

// Arguments come by pointer and are read here once, except for the arrays and the descriptor
// letters.
#define EXPORT(w, I, p, T)                                                                         \
  void dod_spblas_##w##dod_##p##bsrmv(const char* transa, const I* m, const I* k, const I* lb,     \
                                      const T* alpha, const char* matdescra, const T* val,         \
                                      const I* indx, const I* pntrb, const I* pntre, const T* x,   \
                                      const T* beta, T* y) {                                       \
    dod::product(*transa, *m, 1, *k, *lb, *alpha, matdescra, val, indx, pntrb, pntre, x, 1, *beta, \
                 y, 1);                                                                            \
  }                                                                                                \
  void dod_spblas_##w##dod_##p##bsrmm(                                                             \
      const char* transa, const I* m, const I* n, const I* k, const I* lb, const T* alpha,         \
      const char* matdescra, const T* val, const I* indx, const I* pntrb, const I* pntre,          \
      const T* b, const I* ldb, const T* beta, T* c, const I* ldc) {                               \
    dod::product(*transa, *m, *n, *k, *lb, *alpha, matdescra, val, indx, pntrb, pntre, b, *ldb,    \
                 *beta, c, *ldc);                                                                  \
  }
// Defines both routines for each pair of value type and index width, which also instantiates
// product for them.
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT)

// y = op(A) x on three arrays: pntrb and pntre are the same pointers to the block rows.
#define EXPORT_SQUARE(w, I, p, T, name, base)                                                      \
  void dod_spblas_##w##dod_##name##p##bsrgemv(const char* transa, const I* m, const I* lb,         \
                                              const T* a, const I* ia, const I* ja, const T* x,    \
                                              T* y) {                                              \
    const char matdescra[] = {'G', 'L', 'N', base};                                                \
    dod::product(dod::is_letter(*transa, 'N') ? 'N' : 'T', *m, 1, *m, *lb, T{1}, matdescra, a, ja, \
                 ia, ia + 1, x, 1, T{}, y, 1);                                                     \
  }                                                                                                \
  void dod_spblas_##w##dod_##name##p##bsrsymv(const char* uplo, const I* m, const I* lb,           \
                                              const T* a, const I* ia, const I* ja, const T* x,    \
                                              T* y) {                                              \
    const char matdescra[] = {'S', *uplo, 'N', base};                                              \
    dod::product('N', *m, 1, *m, *lb, T{1}, matdescra, a, ja, ia, ia + 1, x, 1, T{}, y, 1);        \
  }
#define EXPORT_BASES(w, I, p, T)   \
  EXPORT_SQUARE(w, I, p, T, , 'F') \
  EXPORT_SQUARE(w, I, p, T, cspblas_, 'C')
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT_BASES)
