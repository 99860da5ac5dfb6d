// All eigenvalues of a small dense matrix, and vectors for it.
#pragma once

#include <dod/core/lapack.h>
#include <dod/lapack_apply_q.h>
#include <dod/lapack_eigen.h>
#include <dod/lapack_reductions.h>

#include "core/roz/array.hpp"
#include "src/blas/threaded.hpp"

namespace dod::sparse {

template <class T>
struct EigenRoutines;
#define EIGEN_ROUTINES(p, T)                                                              \
  template <>                                                                             \
  struct EigenRoutines<T> {                                                               \
    static constexpr ByValue sytrd{dod_lapack_##p##sytrd};                                \
    static constexpr ByValue stedc{dod_lapack_##p##stedc};                                \
    static constexpr ByValue ormqr{dod_lapack_##p##ormqr};                                \
    static constexpr ByValue larnv{dod_lapack_x##p##larnv};                               \
    static T norm(int64_t n, const T* x) { return ByValue{dod_blas_##p##nrm2}(n, x, 1); } \
  };
DOD_FOR_EACH_REAL(EIGEN_ROUTINES)
#undef EIGEN_ROUTINES

// The eigenvalues of a symmetric matrix, ascending, and their vectors. a has its lower triangle and
// is overwritten. False when the method doesn't converge.
template <class T>
bool solve_densely(const dod::Matrix<T>& a, roz::Array<T>& values, roz::Array<T>& vectors) {
  using Routines = EigenRoutines<T>;
  const int64_t n = a.rows;
  values.resize(n);
  vectors.resize(n * n);
  roz::Array<T> off(n), tau(n), work(1);
  roz::Array<int64_t> places(3 + 5 * n);
  if (Routines::sytrd('L', n, a.data, a.ld, values.data(), off.data(), tau.data(), work.data(), -1))
    return false;
  work.resize(std::max<int64_t>(int64_t(work[0]), 1 + 4 * n + n * n));
  const int64_t length = int64_t(work.size());
  if (Routines::sytrd('L', n, a.data, a.ld, values.data(), off.data(), tau.data(), work.data(),
                      length) ||
      Routines::stedc('I', n, values.data(), off.data(), vectors.data(), n, work.data(), length,
                      places.data(), int64_t(places.size()))) {
    return false;
  }
  // Those of the tridiagonal matrix become those of a.
  return n < 2 || !Routines::ormqr('L', 'N', n - 1, n, n - 1, a.data + 1, a.ld, tau.data(),
                                   vectors.data() + 1, n, work.data(), length);
}

}  // namespace dod::sparse
