// x = op(A) x for a triangular A on all cores: every thread computes some elements of the result
// from a copy of x. The solve of op(A) x = b runs from one element to the next, on one thread.
#include <dod/blas.h>

#include "core/blas/kernels.hpp"
#include "core/blas/level3.hpp"
#include "core/service/buffer.hpp"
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
  const int threads = incx ? threads_for_triangle<T>(n) : 1;
  Buffer<T> old;
  if (threads > 1) {
    old = allocate<T>(n);
    dod_serv_check_ptr_and_warn(old.get(), kLimits<T>.name);
  }
  if (!old) return core::trmv(uplo, trans, diag, n, a, lda, x, incx);
  core::copy(n, x, incx, old.get(), 1);

  const bool plain = is_letter(trans, 'N');
  // Element i of the result takes as many terms as column i of this triangle has rows.
  const Triangle terms{is_letter(uplo, 'U') != plain, n};
  run_team(threads, [&](Member member) {
    const Range block = terms.part(member.index, member.size, 64 / sizeof(T));
    if (block.length <= 0) return;
    T* const out = Slice{block.start, block.length, n}.of(x, incx);
    core::copy(block.length, &old[block.start], 1, out, incx);
    core::trmv(uplo, trans, diag, block.length, a + block.start * (lda + 1), lda, out, incx);

    const Range rest = terms.beside(block), rows = plain ? block : rest,
                columns = plain ? rest : block;
    core::gemv(trans, rows.length, columns.length, 1, a + rows.start + columns.start * lda, lda,
               &old[rest.start], 1, 1, out, incx);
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
