// x = op(A) x for a triangular A on all cores: every thread takes columns of about the same area,
// and x is overwritten when all have read it. The solve of op(A) x = b goes from one element to the
// next, on one thread.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "core/blas/triangle.hpp"
#include "src/blas/contiguous.hpp"
#include "src/blas/partials.hpp"
#include "src/blas/reproducibility.hpp"
#include "src/blas/tiny.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

template <class T>
void trmv(const char* name, Triangle uplo, Operation operation, Diagonal diagonal,
          Matrix<const T> a, T* x, int64_t incx) {
  const int64_t n = a.columns;
  if (n <= 0) return;
  const auto run_here = [=] {
    Kernels<T>::trmv(uplo, operation, diagonal, n, a.data, a.ld, x, incx);
  };
  const int threads = incx ? level2_threads<T>(n * n / 2, kGathered) : 1;
  if (threads <= 1) return run_here();
  const ContiguousVector<T> old(n, x, incx);
  // Columns add to rows that others add to as well, but each gives one element where it is a row.
  const bool plain = operation == Operation::kPlain;
  const PartialVectors<T> partials(plain ? threads : 1, n);
  const void* const memory = old.get() ? partials.get() : nullptr;
  if (dod_serv_check_ptr_and_warn(memory, name)) return run_here();

  const StoredTriangle triangle{uplo, n};
  run_team(threads, [&](Member me) {
    const Range columns = triangle.part(me.index, me.size, 64 / sizeof(T));
    Kernels<T>::trmv_columns(uplo, operation, diagonal, n, columns.start, columns.end(), a.data,
                             a.ld, old.get(),
                             plain ? partials.start(me.index) : partials.start(0, columns));
    partials.add_to(0, x, incx, plain ? me.size : 1, true, me);
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T, name)                                                                         \
  void dod_blas_##p##trmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, \
                          const T* a, const int64_t* lda, T* x, const int64_t* incx) {             \
    if (dod::is_tiny_beside_vectors(*n))                                                           \
      return dod_blas_x##p##trmv(uplo, trans, diag, n, a, lda, x, incx);                           \
    dod::trmv(name, dod::triangle_of(*uplo), dod::operation_of(*trans), dod::diagonal_of(*diag),   \
              {a, *n, *n, *lda}, x, *incx);                                                        \
  }                                                                                                \
  void dod_blas_##p##trsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, \
                          const T* a, const int64_t* lda, T* x, const int64_t* incx) {             \
    if (*n > 0) dod_blas_x##p##trsv(uplo, trans, diag, n, a, lda, x, incx);                        \
  }
EXPORT(s, float, "STRMV")
EXPORT(d, double, "DTRMV")
EXPORT(c, dod_complex_float, "CTRMV")
EXPORT(z, dod_complex_double, "ZTRMV")
