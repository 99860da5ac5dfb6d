// Solves with a tridiagonal matrix that was factored without interchanges.
#include <dod/core/lapack.h>

namespace dod {
namespace {

// Solves in place for one right-hand side after the other, given the factors L and U of a
// tridiagonal matrix. dttrsb chooses by trans: solve goes through L and then U, while
// solve_transposed takes U first, since transposing reverses the product. Its op is the identity
// or conjugate, which leaves real numbers as they are.
template <class T>
T conjugate(T x) {
  if constexpr (requires { x.imag(); }) {
    return std::conj(x);
  } else {
    return x;
  }
}

// L has the diagonal 1 and dl below it, U the diagonal d and du above it.
template <class T>
void solve(int64_t n, const T* dl, const T* d, const T* du, T* x) {
  // For dl = 0.5, d = (2, 4), du = 1 and x = (4, 10), this gives x[1] = 8, then 8 / 4 = 2, and
  // x[0] = (4 - 1 * 2) / 2 = 1.
  for (int64_t i = 1; i < n; ++i) x[i] -= dl[i - 1] * x[i - 1];
  x[n - 1] /= d[n - 1];
  for (int64_t i = n - 2; i >= 0; --i) x[i] = (x[i] - du[i] * x[i + 1]) / d[i];
}

template <class T, class Op>
void solve_transposed(int64_t n, const T* dl, const T* d, const T* du, T* x, Op op) {
  // U transposed is a lower triangle, so it is solved downwards, and L transposed upwards.
  x[0] /= op(d[0]);
  for (int64_t i = 1; i < n; ++i) x[i] = (x[i] - op(du[i - 1]) * x[i - 1]) / op(d[i]);
  for (int64_t i = n - 2; i >= 0; --i) x[i] -= op(dl[i]) * x[i + 1];
}

template <class T>
void dttrsb(char trans, int64_t n, int64_t nrhs, const T* dl, const T* d, const T* du, T* b,
            int64_t ldb) {
  // Both solves touch the first or last element without a check and rely on this.
  if (n <= 0) return;
  for (T* x = b; x != b + nrhs * ldb; x += ldb) {
    switch (trans) {
      case 'N':
      case 'n':
        solve(n, dl, d, du, x);
        break;
      case 'T':
      case 't':
        solve_transposed(n, dl, d, du, x, [](T v) { return v; });
        break;
      default:
        solve_transposed(n, dl, d, du, x, conjugate<T>);
    }
  }
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                              \
  void dod_lapack_ps_x##p##dttrsb(const char* trans, const int64_t* n, const int64_t* nrhs,       \
                                  const T* dl, const T* d, const T* du, T* b, const int64_t* ldb, \
                                  int64_t* info) {                                                \
    *info = 0;                                                                                    \
    dod::dttrsb(*trans, *n, *nrhs, dl, d, du, b, *ldb);                                           \
  }
DOD_FOR_EACH_TYPE(EXPORT)
