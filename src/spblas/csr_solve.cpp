// Solves with triangular and diagonal matrices stored by rows or by columns.
#include "src/spblas/csr_solve.hpp"

#include <dod/spblas.h>

#include "src/spblas/descriptor.hpp"
#include "src/spblas/solve_columns.hpp"

namespace dod {

template <class T, class I>
void solve(const Variant& variant, const Csr<T, I>& a, T alpha, const Dense<const T>& b,
           const Dense<T>& c) {
  // Callers need not have the arrays of an identity.
  solve_columns(
      is_identity(variant) ? 0 : a.entries(), alpha, b, c,
      [&](const Dense<T>& x) { core::csr_solve(a, variant, x); }, Layout::kByRows);
}

#define INSTANTIATE(w, I, p, T)                                                         \
  template void solve<T, I>(const Variant&, const Csr<T, I>&, T, const Dense<const T>&, \
                            const Dense<T>&);
DOD_FOR_EACH_TYPE_AND_WIDTH(INSTANTIATE)

namespace {

// C = alpha op(A)^-1 B with n columns for the matrix A of order m that is described. A vector is a
// matrix of one column with leading dimension 1.
template <class T, class I>
void solve_described(const Description& given, Storage storage, int64_t m, int64_t n, T alpha,
                     const T* val, const I* indx, const I* pntrb, const I* pntre, const T* b,
                     int64_t ldb, T* c, int64_t ldc) {
  if (m <= 0 || n <= 0) return;
  const int64_t base = given.zero_based ? 0 : 1;
  const Variant variant = resolve<T>(given, storage).variant;
  const bool by_rows = given.zero_based && (ldb != 1 || ldc != 1);
  const Dense<T> result{c, ldc, by_rows, m, n};
  if (alpha == T{}) return clear(result);
  // Positions count from the index base for real matrices, from the first row's for complex ones,
  // and callers need not have the arrays of an identity.
  const int64_t first = kParts<T> == 1 || is_identity(variant) ? base : int64_t{*pntrb};
  solve<T, I>(variant, {m, m, val, indx, pntrb, pntre, base, first}, alpha, {b, ldb, by_rows, m, n},
              result);
}

}  // namespace
}  // namespace dod

#define EXPORT(w, I, p, T, routine, storage)                                                       \
  void dod_spblas_##w##dod_##p##routine##sv(const char* transa, const I* m, const T* alpha,        \
                                            const char* matdescra, const T* val, const I* indx,    \
                                            const I* pntrb, const I* pntre, const T* x, T* y) {    \
    dod::solve_described(*dod::describe(*transa, matdescra, dod::kSolve), storage, *m, 1, *alpha,  \
                         val, indx, pntrb, pntre, x, 1, y, 1);                                     \
  }                                                                                                \
  void dod_spblas_##w##dod_##p##routine##sm(const char* transa, const I* m, const I* n,            \
                                            const T* alpha, const char* matdescra, const T* val,   \
                                            const I* indx, const I* pntrb, const I* pntre,         \
                                            const T* b, const I* ldb, T* c, const I* ldc) {        \
    dod::solve_described(*dod::describe(*transa, matdescra, dod::kSolve), storage, *m, *n, *alpha, \
                         val, indx, pntrb, pntre, b, *ldb, c, *ldc);                               \
  }
#define EXPORT_BOTH(w, I, p, T)                \
  EXPORT(w, I, p, T, csr, dod::Storage::kRows) \
  EXPORT(w, I, p, T, csc, dod::Storage::kColumns)
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT_BOTH)

// y = op(A)^-1 x on three arrays: pntrb and pntre are the same row pointers.
#define EXPORT_TRIANGLE(w, I, p, T, name, base)                                                    \
  void dod_spblas_##w##dod_##name##p##csrtrsv(const char* uplo, const char* transa,                \
                                              const char* diag, const I* m, const T* a,            \
                                              const I* ia, const I* ja, const T* x, T* y) {        \
    const char matdescra[] = {'T', *uplo, *diag, base};                                            \
    dod::solve_described(*dod::describe(*transa, matdescra, dod::kSolve), dod::Storage::kRows, *m, \
                         1, T{1}, a, ja, ia, ia + 1, x, 1, y, 1);                                  \
  }
#define EXPORT_BASES(w, I, p, T)     \
  EXPORT_TRIANGLE(w, I, p, T, , 'F') \
  EXPORT_TRIANGLE(w, I, p, T, cspblas_, 'C')
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT_BASES)
