// Factorizations of many small matrices in compact arrays, on all cores.
#include "core/lapack/compact.hpp"

#include <dod/lapack.h>

#include "src/blas/compact.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/first_failure.hpp"

namespace dod {
namespace {

// Runs one kind of factorization on all matrices and returns a single info for them.
// `multiplications` is the estimate for one matrix, from which the work is shared out.
template <class T>
int64_t factor(const CompactFactors<T>& all, double multiplications) {
  const int64_t rows = all.a.rows, columns = all.a.columns;
  // Matrices without elements cannot fail.
  if (rows <= 0 || columns <= 0) return 0;
  // Of several matrices that fail the first one counts.
  const int64_t infos = std::min(rows, columns) + 1;
  // Threads meet failures in any order, so each is noted as one number that sorts by matrix first.
  // For 4 x 4 matrices infos is 5: matrix 7 failing with info 3 gives 38, matrix 2 with info 4
  // gives 14. The smaller is 14, and 14 % 5 is 4 again. This needs every info to be below infos
  // and failure.matrix to count over the whole array, not within a block.
  FirstFailure first;
  share_blocks(all.a, all.count, product_cost<T>(multiplications, rows * columns), DOD_DOMAIN_ALL,
               [&](Range blocks) {
                 const CompactFailure failure = factor_blocks(all, blocks);
                 if (failure.info) first.note(failure.matrix * infos + failure.info);
               });
  return first.info() % infos;
}

// The leading dimension spans a column or a row, depending on the layout: a 3 x 5 matrix needs 3
// by columns and 5 by rows. Empty matrices still need 1.
int64_t least_ld(int32_t layout, int64_t m, int64_t n) {
  return std::max<int64_t>(layout == DOD_COMPACT_BY_COLUMNS ? m : n, 1);
}

template <class T>
int64_t getrfnp(int32_t layout, int64_t m, int64_t n, T* a, int64_t lda, int32_t format,
                int64_t count) {
  // The numbers are positions in the exported function, whose list also has info, which is not
  // passed on to here. That is why format is 7 and not 6.
  const int64_t info = first_invalid({{2, m >= 0},
                                      {3, n >= 0},
                                      {5, lda >= least_ld(layout, m, n)},
                                      {7, is_compact(format)},
                                      {8, count >= 0}});
  if (info) return info;
  const Compact<T> matrices = compact(layout, format, a, m, n, lda);
  const double steps = double(std::min(m, n)), longer = double(std::max(m, n));
  // For square matrices the estimate comes to n^3 / 3: with n = 6 it is 36 * (6 - 2) / 2 = 72.
  // Taking the shorter and the longer side makes it hold for tall and wide matrices alike.
  return factor<T>({CompactStep::kLu, matrices, count}, steps * steps * (longer - steps / 3) / 2);
}

template <class T>
int64_t getrinp(int32_t layout, int64_t n, T* a, int64_t lda, int32_t format, int64_t count) {
  // Here work, lwork and info stand between lda and format in the exported list, hence the jump
  // from 4 to 8.
  const int64_t info = first_invalid(
      {{2, n >= 0}, {4, lda >= least_ld(layout, n, n)}, {8, is_compact(format)}, {9, count >= 0}});
  if (info) return info;
  const Compact<T> matrices = compact(layout, format, a, n, n, lda);
  // With the n^3 / 3 of the LU this adds up to n^3; for n = 6, 144 and 72 make 216.
  return factor<T>({CompactStep::kInverse, matrices, count},
                   2. / 3 * double(n) * double(n) * double(n));
}

// The transposed A = U^H U is the product of a lower triangle and its conjugate, too.
template <class T>
int64_t potrf(int32_t layout, int32_t uplo, int64_t n, T* a, int64_t lda, int32_t format,
              int64_t count) {
  const int64_t info = first_invalid({{2, uplo == DOD_COMPACT_UPPER || uplo == DOD_COMPACT_LOWER},
                                      {3, n >= 0},
                                      {5, lda >= least_ld(layout, n, n)},
                                      {7, is_compact(format)},
                                      {8, count >= 0}});
  if (info) return info;
  Compact<T> matrices = compact(layout, format, a, n, n, lda);
  // With this the kernel has to know only the lower triangle. Nothing is copied back afterwards,
  // so the transposed matrices must refer to the caller's own elements.
  if (uplo == DOD_COMPACT_UPPER) matrices = matrices.transposed();
  // Half of what LU takes, as only one triangle is computed: 36 for n = 6.
  return factor<T>({CompactStep::kCholesky, matrices, count},
                   double(n) * double(n) * double(n) / 6);
}

template <class T>
int64_t geqrf(int32_t layout, int64_t m, int64_t n, T* a, int64_t lda, T* tau, int32_t format,
              int64_t count) {
  // The positions count tau, work, lwork and info of the exported function, so format is 10.
  const int64_t info = first_invalid({{2, m >= 0},
                                      {3, n >= 0},
                                      {5, lda >= least_ld(layout, m, n)},
                                      {10, is_compact(format)},
                                      {11, count >= 0}});
  if (info) return info;
  const int64_t steps = std::min(m, n);
  const Compact<T> matrices = compact(layout, format, a, m, n, lda);
  // Only this step hands over an array for tau. The estimate is twice that of LU for the same
  // shape, 144 for a 6 x 6 matrix.
  return factor<T>({CompactStep::kReflectors, matrices, count, tau},
                   double(steps) * double(steps) * (double(std::max(m, n)) - double(steps) / 3));
}

// Nothing here needs a work array, but callers ask how long it must be.
template <class T, class Run>
int64_t with_work(T* work, int64_t length, const Run& run) {
  // With a length of -1 run() is not called at all, so the matrices stay as they are and the info
  // is 0 whatever the other arguments are.
  const int64_t info = length == -1 ? 0 : run();
  // With a length of 0 the array may have no element to write to. Otherwise the answer is stored
  // even when run() reports an error.
  if (length != 0) *work = T(1);
  return info;
}

}  // namespace
}  // namespace dod

// The routines with a work array pass their call as a lambda, so that with_work can leave it out
// when only the length is asked for.
#define EXPORT(p, T)                                                                               \
  void dod_lapack_##p##getrfnp_compact(int32_t layout, int64_t m, int64_t n, T* ap, int64_t ldap,  \
                                       int64_t* info, int32_t format, int64_t nm) {                \
    *info = dod::getrfnp(layout, m, n, ap, ldap, format, nm);                                      \
  }                                                                                                \
  void dod_lapack_##p##getrinp_compact(int32_t layout, int64_t n, T* ap, int64_t ldap, T* work,    \
                                       int64_t lwork, int64_t* info, int32_t format, int64_t nm) { \
    *info = dod::with_work(work, lwork,                                                            \
                           [&] { return dod::getrinp(layout, n, ap, ldap, format, nm); });         \
  }                                                                                                \
  void dod_lapack_##p##potrf_compact(int32_t layout, int32_t uplo, int64_t n, T* ap, int64_t ldap, \
                                     int64_t* info, int32_t format, int64_t nm) {                  \
    *info = dod::potrf(layout, uplo, n, ap, ldap, format, nm);                                     \
  }                                                                                                \
  void dod_lapack_##p##geqrf_compact(int32_t layout, int64_t m, int64_t n, T* ap, int64_t ldap,    \
                                     T* tau, T* work, int64_t lwork, int64_t* info,                \
                                     int32_t format, int64_t nm) {                                 \
    *info = dod::with_work(work, lwork,                                                            \
                           [&] { return dod::geqrf(layout, m, n, ap, ldap, tau, format, nm); });   \
  }
DOD_FOR_EACH_TYPE(EXPORT)
