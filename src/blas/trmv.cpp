// x = op(A) x for a triangular A on all cores: every thread takes columns of about the same area,
// and x is overwritten when all have read it. The solve of op(A) x = b goes from one element to the
// next, on one thread.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "core/blas/level3.hpp"
#include "src/blas/partials.hpp"
#include "src/blas/reproducibility.hpp"
#include "src/blas/team.hpp"
#include "src/blas/triangle.hpp"

namespace dod {
namespace {

// What one thread does as fast; beyond 8 threads, also the elements that each must have.
struct Limits {
  int64_t small_order, elements;
  const char* name;
};
template <class T>
constexpr Limits kLimits = {};
template <>
constexpr Limits kLimits<float>{199, 12, "STRMV"};
template <>
constexpr Limits kLimits<double>{127, 9, "DTRMV"};
template <>
constexpr Limits kLimits<dod_complex_float>{127, 7, "CTRMV"};
template <>
constexpr Limits kLimits<dod_complex_double>{95, 6, "ZTRMV"};

template <class T>
int threads_for_triangle(int64_t n) {
  if (n <= kLimits<T>.small_order) return 1;
  const int threads = level2_threads();
  return threads > 8 && n <= kLimits<T>.elements * threads ? 1 : threads;
}

template <class T>
void trmv(char uplo, char trans, char diag, int64_t n, const T* a, int64_t lda, T* x,
          int64_t incx) {
  if (n <= 0) return;
  const auto run_here = [=] { core::trmv(uplo, trans, diag, n, a, lda, x, incx); };
  const int threads = incx ? threads_for_triangle<T>(n) : 1;
  if (threads <= 1) return run_here();
  const PartialVectors<T> partials(threads, n);
  if (dod_serv_check_ptr_and_warn(partials.get(), kLimits<T>.name)) return run_here();

  const Triangle triangle{is_letter(uplo, 'U'), n};
  run_team(threads, [&](Member member) {
    const Range columns = triangle.part(member.index, member.size, 64 / sizeof(T));
    const Range rows = triangle.beside(columns);
    const T* const diagonal = a + columns.start * (lda + 1);
    const T* const beside = a + rows.start + columns.start * lda;
    const T* const x_columns = Slice{columns.start, columns.length, n}.of(x, incx);
    const T* const x_rows = Slice{rows.start, rows.length, n}.of(x, incx);
    T* const own = partials.start(member.index);

    core::copy(columns.length, x_columns, incx, own + columns.start, 1);
    core::trmv(uplo, trans, diag, columns.length, diagonal, lda, own + columns.start, 1);
    const bool plain = is_letter(trans, 'N');
    core::gemv(trans, rows.length, columns.length, 1, beside, lda, plain ? x_columns : x_rows, incx,
               1, own + (plain ? rows : columns).start, 1);
    partials.add_to(0, x, incx, member.size, true, member);
  });
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                               \
  void dod_blas_##p##trmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, \
                          const T* a, const int64_t* lda, T* x, const int64_t* incx) {             \
    dod::trmv(*uplo, *trans, *diag, *n, a, *lda, x, *incx);                                        \
  }                                                                                                \
  void dod_blas_##p##trsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, \
                          const T* a, const int64_t* lda, T* x, const int64_t* incx) {             \
    if (*n > 0) dod_blas_x##p##trsv(uplo, trans, diag, n, a, lda, x, incx);                        \
  }
DOD_FOR_EACH_TYPE(EXPORT)
