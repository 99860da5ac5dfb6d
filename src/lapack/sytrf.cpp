// Factorizations of symmetric and Hermitian indefinite matrices. Packed ones are factored in full
// storage.
#include <dod/lapack.h>

#include "core/lapack/kernels.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/indefinite_panel.hpp"

namespace dod {
namespace {

// Of a panel. Twice as many columns took 13 to 16 % longer up to order 2000, and saved 3 % at 4000.
constexpr int64_t kWidth = 32;

// Null when memory is short.
template <class T>
Buffer<T> panel_room(int64_t n) {
  // Room for n rows of kWidth columns does for each panel of a matrix, because what is left to
  // factor has at most n rows.
  return allocate<T>(n * kWidth);
}

// With the lower triangle the panels go from the first column on and the trailing part is left;
// with the upper one they go from the last column back and the leading part is left. A zero that a
// panel reports doesn't stop the work.
template <bool kHermitian, class T>
int64_t factor(const FullTriangle<T>& a, int64_t* ipiv, T* w) {
  const bool lower = a.triangle == Triangle::kLower;
  int64_t info = 0;
  // The panel says how many columns it took, and the next one starts right behind them, so each
  // has to take at least one for the loop to end.
  for (int64_t done = 0; done < a.n;) {
    const int64_t corner = lower ? done : 0;
    // A step of ld + 1 elements goes down the diagonal: with ld = 100 and done = 32 a lower rest
    // starts 3232 elements in, at row and column 32.
    const FullTriangle<T> rest{a.triangle, a.data + corner * (a.ld + 1), a.n - done, a.ld};
    int64_t zero = 0;
    const int64_t columns = factor_panel<kHermitian>(rest, kWidth, w, rest.n, ipiv + corner, zero);
    // Only the first zero met is kept. Its index counts from the panel's corner, which is added to
    // make it one of the whole matrix.
    if (zero && !info) info = corner + zero;
    if (lower) {
      // The panel counts rows from its own corner. Negative entries mark pairs and have to grow
      // away from zero: with done = 32, 5 becomes 37 and -5 becomes -37. Upper panels start at row
      // 0 and need no shift.
      for (int64_t j = done; j < done + columns; ++j) ipiv[j] += ipiv[j] > 0 ? done : -done;
    }
    done += columns;
  }
  return info;
}

template <bool kHermitian, class T>
int64_t sytrf(const FullTriangle<T>& a, int64_t* ipiv) {
  if (const Buffer<T> w = panel_room<T>(a.n); w) return factor<kHermitian>(a, ipiv, w.get());
  T least;  // with so little room the kernel takes one column at a time
  if constexpr (kHermitian) {
    return Lapack<T>::hetrf(a.triangle, a.n, a.data, a.ld, ipiv, &least, 1);
  } else {
    return Lapack<T>::sytrf(a.triangle, a.n, a.data, a.ld, ipiv, &least, 1);
  }
}

template <bool kHermitian, class T>
int64_t sptrf(const PackedTriangle<T>& a, int64_t* ipiv) {
  // Both the panel's room and the full copy are needed. If either is missing, the kernel below
  // factors the packed matrix in place.
  if (const Buffer<T> w = panel_room<T>(a.n); w) {
    if (const FullStorage<T> full(a); full) {
      const Matrix<T> square = full.matrix();
      const int64_t info =
          factor<kHermitian>(FullTriangle<T>{a.triangle, square.data, a.n, a.n}, ipiv, w.get());
      // The factors go back whatever info says, as a zero in D doesn't keep the rest from being
      // complete.
      full.pack(a.n, a);
      return info;
    }
  }
  if constexpr (kHermitian) {
    return Lapack<T>::hptrf(a.triangle, a.n, a.data, ipiv);
  } else {
    return Lapack<T>::sptrf(a.triangle, a.n, a.data, ipiv);
  }
}

}  // namespace
}  // namespace dod

// The panels get memory of their own, so work takes nothing but the size, 3200 for n = 100, and an
// lwork of 1 is enough. The size is written before the return for a query or an empty matrix.
#define EXPORT(p, T, sy, sp, hermitian)                                                           \
  void dod_lapack_##p##sy##trf(const char* uplo, const int64_t* n, T* a, const int64_t* lda,      \
                               int64_t* ipiv, T* work, const int64_t* lwork, int64_t* info) {     \
    *info = dod::check_arguments(#p #sy "trf", {{1, dod::is_one_of("UL", *uplo)},                 \
                                                {2, *n >= 0},                                     \
                                                {4, *lda >= std::max<int64_t>(1, *n)},            \
                                                {7, *lwork >= 1 || *lwork == -1}});               \
    if (*info) return;                                                                            \
    *work = T(dod::Real<T>(std::max<int64_t>(1, *n * dod::kWidth)));                              \
    if (*lwork == -1 || *n == 0) return;                                                          \
    *info = dod::sytrf<hermitian, T>({dod::triangle_of(*uplo), a, *n, *lda}, ipiv);               \
  }                                                                                               \
  void dod_lapack_##p##sp##trf(const char* uplo, const int64_t* n, T* ap, int64_t* ipiv,          \
                               int64_t* info) {                                                   \
    *info = dod::check_arguments(#p #sp "trf", {{1, dod::is_one_of("UL", *uplo)}, {2, *n >= 0}}); \
    if (*info || *n == 0) return;                                                                 \
    *info = dod::sptrf<hermitian, T>({dod::triangle_of(*uplo), ap, *n}, ipiv);                    \
  }
// Complex matrices come in both kinds, and the last argument tells them apart: true makes the
// second factor the adjoint, false the plain transpose.
EXPORT(s, float, sy, sp, false)
EXPORT(d, double, sy, sp, false)
EXPORT(c, dod_complex_float, sy, sp, false)
EXPORT(z, dod_complex_double, sy, sp, false)
EXPORT(c, dod_complex_float, he, hp, true)
EXPORT(z, dod_complex_double, he, hp, true)
