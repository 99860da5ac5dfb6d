// Products with the matrix, for residuals.
#include "src/cpds/solver.hpp"

namespace dod::cpds {

template <class T, class I>
void find_residual(const Solver<I>& solver, const T* a, const Matrix<const T>& b,
                   const Matrix<const T>& x, const Matrix<T>& r) {
  const Conjugation<T> mirror(solver.type->hermitian);
  const Array<I>&ia = solver.ia, &ja = solver.ja;
  for (int64_t c = 0; c < b.columns; ++c) {
    std::copy_n(b.at(0, c), b.rows, r.at(0, c));
    for (int64_t i = 0; i < b.rows; ++i) {
      for (int64_t k = ia[i]; k < ia[i + 1]; ++k) {
        const int64_t j = ja[k];
        r(i, c) -= times(a[k], x(j, c));
        if (solver.type->triangle && i != j) r(j, c) -= times(mirror(a[k]), x(i, c));
      }
    }
  }
}

#define INSTANTIATE(p, T)                                                               \
  template void find_residual(const Solver<int32_t>&, const T*, const Matrix<const T>&, \
                              const Matrix<const T>&, const Matrix<T>&);                \
  template void find_residual(const Solver<int64_t>&, const T*, const Matrix<const T>&, \
                              const Matrix<const T>&, const Matrix<T>&);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::cpds
