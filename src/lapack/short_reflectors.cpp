// Products of a matrix with the short reflectors of a band reduction.
#include "src/lapack/short_reflectors.hpp"

#include <dod/lapack.h>

#include "core/service/letter.hpp"

namespace dod {
namespace {

// Both routines describe reflectors kept by successive sweeps as one group of ShortReflectors and
// leave the product to multiply_by_sweeps, which overwrites the target. The first applies them
// from the right with all factors in tau; the second picks the side from its flags and takes only
// first reflectors' factors from a separate array.
template <class T>
void laeh2(const Matrix<T>& a, int64_t nb, const T* tau, const T* v, int64_t ldv) {
  // nb is also the reflectors' length, by which steps() divides before an empty target is noticed.
  if (a.empty() || nb <= 0) return;
  const int64_t n = a.columns;
  // With real elements, n = 10 and nb = 4 give steps at 0, 4 and 8, the last with a single
  // reflector of length 2.
  multiply_by_sweeps(Side::kRight, a, 1, [=](int64_t) {
    return ShortReflectors<T>{0, n, nb, nb, nb, Matrix<const T>{v, n, nb, ldv}, tau, true};
  });
}

template <class T>
void lasinc(bool by_columns, bool forward, int64_t n, int64_t sweeps, int64_t first, int64_t length,
            const T* v, int64_t ldv, const T* s, int64_t m, T* b, int64_t ldb) {
  if (std::min({n, sweeps, first, length, m}) <= 0) return;
  // Vectors stored by rows are read through a transposed view, so that each sweep is a column
  // either way.
  const Operand<T> vectors(by_columns ? Operation::kPlain : Operation::kTransposed, v, n, sweeps,
                           ldv);
  // Equal flags give C Q with m rows, different ones Q^H C with m columns.
  const bool right = by_columns == forward;
  const Matrix<T> target{b, right ? m : n, right ? n : m, ldb};
  multiply_by_sweeps(right ? Side::kRight : Side::kLeft, target, 1, [=](int64_t) {
    return ShortReflectors<T>{0, n, sweeps, first, length, vectors, s};
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                              \
  void dod_lapack_##p##laeh2(const int64_t* m, const int64_t* n, const int64_t* nb, const T* tau, \
                             const T* v, const int64_t* ldv, T* a, const int64_t* lda, T*) {      \
    dod::laeh2<T>({a, *m, *n, *lda}, *nb, tau, v, *ldv);                                          \
  }
DOD_FOR_EACH_TYPE(EXPORT)
#undef EXPORT

#define EXPORT(p, T)                                                                              \
  void dod_lapack_##p##lasinc(const char* side, const int64_t* orient, const int64_t* n,          \
                              const int64_t* k, const int64_t* nb1, const int64_t* nbk,           \
                              const T* v, const int64_t* ldv, const T* s, const int64_t* m, T* b, \
                              const int64_t* ldb, const int64_t*, T*, const int64_t*, T*,         \
                              const int64_t*) {                                                   \
    dod::lasinc(dod::is_letter(*side, 'C'), *orient > 0, *n, *k, *nb1, *nbk, v, *ldv, s, *m, b,   \
                *ldb);                                                                            \
  }
DOD_FOR_EACH_REAL(EXPORT)
