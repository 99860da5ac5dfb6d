// Solves with factored tridiagonal matrices. A right-hand side is a chain of steps that wait for
// each other, so that several side by side take hardly longer than one.
#include <utility>

#include "core/lapack/kernels.hpp"
#include "core/lapack/pivot.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/letter.hpp"

namespace dod::core {
namespace {

// One row of several right-hand sides, which lie ldb apart.
template <class T, int kCount>
struct Row {
  T x[kCount];

  void load(const T* b, int64_t ldb) {
    for (int c = 0; c < kCount; ++c) x[c] = b[c * ldb];
  }
  void store(T* b, int64_t ldb) const {
    for (int c = 0; c < kCount; ++c) b[c * ldb] = x[c];
  }
  void subtract(T factor, const Row& other) {
    for (int c = 0; c < kCount; ++c) x[c] -= times(factor, other.x[c]);
  }
  void divide(T pivot) {
    const bool multiply = has_reciprocal(pivot);
    // Dropped where has_reciprocal says no: the elements are then divided by the pivot one by one.
    const T reciprocal = T(1) / pivot;
    for (int c = 0; c < kCount; ++c) x[c] = multiply ? times(reciprocal, x[c]) : x[c] / pivot;
  }
};

// A = L U: dl lies below L's unit diagonal; d, du and du2 are the diagonals of U. Without
// interchanges there are neither du2 nor ipiv.
template <class T>
struct LuFactors {
  int64_t n;
  // dl and du have n - 1 elements, d has n and du2, if there is one, n - 2.
  const T *dl, *d, *du, *du2;
  const int64_t* ipiv;

  // ipiv counts from 1: i + 1 keeps row i in place, and any other value is taken as an exchange
  // with the row below.
  bool interchanges(int64_t i) const { return ipiv && ipiv[i] != i + 1; }

  // Forward through L, then back through U. In the first loop x is the row that earlier steps have
  // updated but not stored, for it may still change places with the next one.
  template <class B>
  void solve(T* b, int64_t ldb) const {
    B x, next, before{}, second{};
    x.load(b, ldb);
    for (int64_t i = 0; i < n - 1; ++i) {
      next.load(b + i + 1, ldb);
      // Exchanged before the subtraction, as the row that comes up is the one to eliminate with.
      // For b = (2, 4), dl = 0.5 and an exchange, 4 is stored in row 0 and 2 - 0.5 * 4 = 0 goes
      // on.
      if (interchanges(i)) std::swap(x, next);
      x.store(b + i, ldb);
      next.subtract(dl[i], x);
      x = next;
    }
    x.store(b + n - 1, ldb);
    for (int64_t i = n - 1; i >= 0; --i) {
      x.load(b + i, ldb);
      if (i < n - 1) x.subtract(du[i], before);
      // Row i of U reaches columns i + 1 and i + 2, of which the last two rows lack the second.
      if (i < n - 2 && du2) x.subtract(du2[i], second);
      x.divide(d[i]);
      x.store(b + i, ldb);
      // Ahead of the next line, or second would get row i instead of row i + 1.
      second = before;
      before = x;
    }
  }

  // With the transpose, or the conjugate one.
  template <class B>
  void solve_transposed(Conjugation<T> op, T* b, int64_t ldb) const {
    // The factors change sides: the transposed U comes first and runs forward, the transposed L
    // follows and runs backward.
    B x, next, before{}, second{};
    for (int64_t i = 0; i < n; ++i) {
      x.load(b + i, ldb);
      // Row i of the transposed U is column i of U, hence du[i - 1] and du2[i - 2].
      if (i > 0) x.subtract(op(du[i - 1]), before);
      if (i > 1 && du2) x.subtract(op(du2[i - 2]), second);
      x.divide(op(d[i]));
      x.store(b + i, ldb);
      second = before;
      before = x;
    }
    for (int64_t i = n - 2; i >= 0; --i) {
      next.load(b + i, ldb);
      next.subtract(op(dl[i]), x);
      // Here the exchange follows the subtraction, the reverse of solve. Only then is row i + 1
      // settled and stored; the other row goes on as x.
      if (interchanges(i)) std::swap(x, next);
      x.store(b + i + 1, ldb);
      x = next;
    }
    x.store(b, ldb);
  }
};

// A = L D L^H, with e below L's unit diagonal or, conjugated, above that of L^H.
template <class T, class R>
struct DefiniteFactors {
  int64_t n;
  const R* d;
  const T* e;
  // One of the two conjugates and the other doesn't, so that upper(e[i]) is the conjugate of
  // lower(e[i]).
  Conjugation<T> lower, upper;

  template <class B>
  void solve(T* b, int64_t ldb) const {
    B x, before;
    before.load(b, ldb);
    for (int64_t i = 1; i < n; ++i) {
      x.load(b + i, ldb);
      x.subtract(lower(e[i - 1]), before);
      x.store(b + i, ldb);
      before = x;
    }
    before.divide(d[n - 1]);
    before.store(b + n - 1, ldb);
    for (int64_t i = n - 2; i >= 0; --i) {
      x.load(b + i, ldb);
      // Divided first, since D stands left of L^H, whose diagonal is 1. With 8 in this row, d = 4,
      // e = 0.5 and 2 in the row below: 8 / 4 - 0.5 * 2 = 1.
      x.divide(d[i]);
      x.subtract(upper(e[i]), before);
      x.store(b + i, ldb);
      before = x;
    }
  }
};

// Calls solve with the type of a row and its first column, for many right-hand sides at a time and
// then for fewer.
template <int kCount = 8, class T, class Solve>
void solve_columns(int64_t n, int64_t nrhs, T* b, int64_t ldb, Solve solve) {
  // The solves touch row n - 1, which an empty system lacks.
  if (n <= 0) return;
  // 13 right-hand sides go as 8, 4 and 1. The Row is passed for its type alone.
  for (; nrhs >= kCount; nrhs -= kCount, b += kCount * ldb) solve(Row<T, kCount>(), b);
  if constexpr (kCount > 1) solve_columns<kCount / 2>(n, nrhs, b, ldb, solve);
}

template <class T>
void solve_lu(char trans, const LuFactors<T>& factors, int64_t nrhs, T* b, int64_t ldb) {
  solve_columns(factors.n, nrhs, b, ldb, [&](auto row, T* column) {
    using B = decltype(row);
    if (is_letter(trans, 'N')) return factors.template solve<B>(column, ldb);
    // A letter other than N and C means the plain transpose.
    factors.template solve_transposed<B>(Conjugation<T>(is_letter(trans, 'C')), column, ldb);
  });
}

template <class T, class R>
void solve_definite(bool upper, int64_t n, int64_t nrhs, const R* d, const T* e, T* b,
                    int64_t ldb) {
  // With upper, e is the diagonal above, so L takes its conjugates; otherwise L takes e as it is.
  const DefiniteFactors<T, R> factors{n, d, e, Conjugation<T>(upper), Conjugation<T>(!upper)};
  solve_columns(n, nrhs, b, ldb,
                [&](auto row, T* column) { factors.template solve<decltype(row)>(column, ldb); });
}

}  // namespace
}  // namespace dod::core

// The second routine passes null for du2 and ipiv, with which the same solver leaves out the
// second diagonal and the exchanges.
#define EXPORT(p, T)                                                                              \
  void dod_lapack_x##p##gttrs(const char* trans, const int64_t* n, const int64_t* nrhs,           \
                              const T* dl, const T* d, const T* du, const T* du2,                 \
                              const int64_t* ipiv, T* b, const int64_t* ldb, int64_t* info) {     \
    *info = 0;                                                                                    \
    dod::core::solve_lu<T>(*trans, {*n, dl, d, du, du2, ipiv}, *nrhs, b, *ldb);                   \
  }                                                                                               \
  void dod_lapack_ps_x##p##dttrsb(const char* trans, const int64_t* n, const int64_t* nrhs,       \
                                  const T* dl, const T* d, const T* du, T* b, const int64_t* ldb, \
                                  int64_t* info) {                                                \
    *info = 0;                                                                                    \
    dod::core::solve_lu<T>(*trans, {*n, dl, d, du, nullptr, nullptr}, *nrhs, b, *ldb);            \
  }
DOD_FOR_EACH_TYPE(EXPORT)
#undef EXPORT

#define EXPORT(p, T)                                                                               \
  void dod_lapack_x##p##pttrs(const int64_t* n, const int64_t* nrhs, const T* d, const T* e, T* b, \
                              const int64_t* ldb, int64_t* info) {                                 \
    *info = 0;                                                                                     \
    dod::core::solve_definite(false, *n, *nrhs, d, e, b, *ldb);                                    \
  }
DOD_FOR_EACH_REAL(EXPORT)
#undef EXPORT

#define EXPORT(p, T, R)                                                                            \
  void dod_lapack_x##p##pttrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const R* d, \
                              const T* e, T* b, const int64_t* ldb, int64_t* info) {               \
    *info = 0;                                                                                     \
    dod::core::solve_definite(dod::is_letter(*uplo, 'U'), *n, *nrhs, d, e, b, *ldb);               \
  }
DOD_FOR_EACH_COMPLEX_AND_REAL(EXPORT)
