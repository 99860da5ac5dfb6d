// The Cholesky factorization on all cores, for other storage than the caller's own square.
#pragma once

#include "core/blas/matrix.hpp"
#include "src/lapack/arguments.hpp"

namespace dod {

// Progress is reported under the name. Returns info; whatever it is, the leading minors below it
// are factored.
template <class T>
int64_t potrf(const RoutineName& name, Triangle triangle, const Matrix<T>& a);

}  // namespace dod
