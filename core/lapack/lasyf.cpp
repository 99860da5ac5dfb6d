// The panels of LAPACK's factorizations of indefinite matrices. Its own leave a column of which
// nothing but zeros is left as it was, and can take a zero that rounding has made for a pivot; so
// the linker puts these in their place.
#include <cstddef>

#include "core/lapack/indefinite_panel.hpp"

namespace dod {
namespace {

template <bool kHermitian, class T>
int64_t factor_panel(const FullTriangle<T>& a, int64_t width, T* w, int64_t ldw, int64_t* ipiv,
                     int64_t& info) {
  IndefinitePanel<T, kHermitian, FullTriangle<T>> panel(a, width, w, ldw, ipiv);
  info = panel.factor([](int64_t rows, const auto& work) { work(Range{0, rows}); });
  return panel.finish([&](Range rest, Range before, const Matrix<T>& ld) {
    OneThread::gemmt(a.triangle, T(-1), a.block(rest, before), transposed(ld), T(1),
                     a.block(rest, rest));
  });
}

}  // namespace
}  // namespace dod

#define WRAP(p, T, routine, hermitian)                                                          \
  extern "C" void __wrap_##p##routine##_(const char* uplo, const int64_t* n, const int64_t* nb, \
                                         int64_t* kb, T* a, const int64_t* lda, int64_t* ipiv,  \
                                         T* w, const int64_t* ldw, int64_t* info, size_t) {     \
    const dod::FullTriangle<T> triangle{dod::triangle_of(*uplo), a, *n, *lda};                  \
    *kb = dod::factor_panel<hermitian>(triangle, *nb, w, *ldw, ipiv, *info);                    \
  }
WRAP(s, float, lasyf, false)
WRAP(d, double, lasyf, false)
WRAP(c, dod_complex_float, lasyf, false)
WRAP(z, dod_complex_double, lasyf, false)
WRAP(c, dod_complex_float, lahef, true)
WRAP(z, dod_complex_double, lahef, true)
