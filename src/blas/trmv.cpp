// x = op(A) x for a triangular A on all cores: every thread takes columns of about the same area,
// and x is overwritten when all have read it. The solve of op(A) x = b goes from one element to the
// next, on one thread.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "core/blas/triangle.hpp"
#include "core/service/letter.hpp"
#include "src/blas/contiguous.hpp"
#include "src/blas/partials.hpp"
#include "src/blas/reproducibility.hpp"
#include "src/service/team.hpp"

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
  const ContiguousVector<T> old(n, x, incx);
  // Columns add to rows that others add to as well, but each gives one element where it is a row.
  const bool plain = is_letter(trans, 'N');
  const PartialVectors<T> partials(plain ? threads : 1, n);
  const void* const memory = old.get() ? partials.get() : nullptr;
  if (dod_serv_check_ptr_and_warn(memory, kLimits<T>.name)) return run_here();

  const StoredTriangle triangle{is_letter(uplo, 'U'), n};
  run_team(threads, [&](Member member) {
    const Range columns = triangle.part(member.index, member.size, 64 / sizeof(T));
    core::trmv_columns(uplo, trans, diag, n, columns, a, lda, old.get(),
                       plain ? partials.start(member.index) : partials.start(0, columns));
    partials.add_to(0, x, incx, plain ? member.size : 1, true, member);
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
