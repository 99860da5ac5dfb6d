// Products of sparse matrices stored by rows or by columns with dense vectors and matrices.
#include <dod/spblas.h>

#include <utility>

#include "src/spblas/csr_product.hpp"
#include "src/spblas/descriptor.hpp"

namespace dod {
namespace {

// What is multiplied. The complex matrix products take some rows of a larger matrix with val and
// indx advanced to the first of them and the row pointers as they are; all others count these from
// the index base.
enum class Operands { kVector, kMatrix };

// C = alpha op(A) B + beta C with n columns, for the m by k matrix A that the letters describe. A
// vector is a matrix of one column with leading dimension 1.
template <class T, class I>
void product(Storage storage, Operands operands, char transa, int64_t m, int64_t n, int64_t k,
             T alpha, const char* matdescra, const T* val, const I* indx, const I* pntrb,
             const I* pntre, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  const auto given = describe(transa, matdescra, kProduct);
  if (!given || n <= 0) return;
  const auto [variant, negative] = resolve<T>(*given, storage);
  const int64_t base = given->zero_based ? 0 : 1;
  Csr<T, I> a{m, k, val, indx, pntrb, pntre, base, base};
  if (storage == Storage::kColumns) std::swap(a.rows, a.columns);
  if (operands == Operands::kMatrix && kParts<T> != 1 && a.rows > 0) a.first = pntrb[0];
  // Callers of the vector products may leave out the other size of a square matrix. Triangles and
  // diagonals need not be square: a size that is given counts.
  const Structure structure = given->structure;
  const bool may_be_wide = structure == Structure::kTriangular || structure == Structure::kDiagonal;
  const bool has_one_size = structure != Structure::kGeneral && !(may_be_wide && a.columns > 0);
  if (operands == Operands::kVector && has_one_size && is_letter(transa, 'N')) {
    a.columns = m = k = a.rows;
  }
  if (!is_letter(transa, 'N')) std::swap(m, k);
  // One column with leading dimension 1 lies the same either way; by columns is the faster kernel.
  const bool by_rows = given->zero_based && (ldb != 1 || ldc != 1);
  multiply<T, I>(variant, a, negative ? -alpha : alpha, {b, ldb, by_rows, k, n}, beta,
                 {c, ldc, by_rows, m, n});
}

}  // namespace
}  // namespace dod

#define EXPORT(w, I, p, T, routine, storage)                                                     \
  void dod_spblas_##w##dod_##p##routine##mv(const char* transa, const I* m, const I* k,          \
                                            const T* alpha, const char* matdescra, const T* val, \
                                            const I* indx, const I* pntrb, const I* pntre,       \
                                            const T* x, const T* beta, T* y) {                   \
    dod::product(storage, dod::Operands::kVector, *transa, *m, 1, *k, *alpha, matdescra, val,    \
                 indx, pntrb, pntre, x, 1, *beta, y, 1);                                         \
  }                                                                                              \
  void dod_spblas_##w##dod_##p##routine##mm(                                                     \
      const char* transa, const I* m, const I* n, const I* k, const T* alpha,                    \
      const char* matdescra, const T* val, const I* indx, const I* pntrb, const I* pntre,        \
      const T* b, const I* ldb, const T* beta, T* c, const I* ldc) {                             \
    dod::product(storage, dod::Operands::kMatrix, *transa, *m, *n, *k, *alpha, matdescra, val,   \
                 indx, pntrb, pntre, b, *ldb, *beta, c, *ldc);                                   \
  }
#define EXPORT_BOTH(w, I, p, T)                \
  EXPORT(w, I, p, T, csr, dod::Storage::kRows) \
  EXPORT(w, I, p, T, csc, dod::Storage::kColumns)
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT_BOTH)

// y = op(A) x on three arrays: pntrb and pntre are the same row pointers.
#define EXPORT_SQUARE(w, I, p, T, name, base)                                                      \
  void dod_spblas_##w##dod_##name##p##csrgemv(const char* transa, const I* m, const T* a,          \
                                              const I* ia, const I* ja, const T* x, T* y) {        \
    const char matdescra[] = {'G', 'U', 'N', base};                                                \
    dod::product(dod::Storage::kRows, dod::Operands::kVector, *transa, *m, 1, *m, T{1}, matdescra, \
                 a, ja, ia, ia + 1, x, 1, T{}, y, 1);                                              \
  }                                                                                                \
  void dod_spblas_##w##dod_##name##p##csrsymv(const char* uplo, const I* m, const T* a,            \
                                              const I* ia, const I* ja, const T* x, T* y) {        \
    const char matdescra[] = {'S', *uplo, 'N', base};                                              \
    dod::product(dod::Storage::kRows, dod::Operands::kVector, 'N', *m, 1, *m, T{1}, matdescra, a,  \
                 ja, ia, ia + 1, x, 1, T{}, y, 1);                                                 \
  }
#define EXPORT_BASES(w, I, p, T)   \
  EXPORT_SQUARE(w, I, p, T, , 'F') \
  EXPORT_SQUARE(w, I, p, T, cspblas_, 'C')
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT_BASES)
