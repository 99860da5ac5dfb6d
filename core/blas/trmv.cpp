// A triangle times a vector, whole or on some of its columns, which is a thread's part of it; and
// the solve with a triangle. OpenBLAS serves the vectors whose elements don't lie side by side.
#include <dod/core/blas.h>

#include "core/blas/columns.hpp"
#include "core/blas/triangle.hpp"
#include "core/service/letter.hpp"

namespace dod::core {
namespace {

constexpr int kColumns = 4;

template <class T>
struct Triangular {
  StoredTriangle triangle;
  bool plain, conjugate, unit;
  const T* a;
  int64_t lda;

  Triangular(char uplo, char trans, char diag, int64_t n, const T* a, int64_t lda)
      : triangle{is_letter(uplo, 'U'), n},
        plain(is_letter(trans, 'N')),
        conjugate(is_letter(trans, 'C')),
        unit(is_letter(diag, 'U')),
        a(a),
        lda(lda) {}

  // y = op(A) x + y for some of the columns of A. Where x is y, it is replaced by op(A) x.
  void multiply(Range columns, const T* x, T* y) const {
    // In place, an element is replaced when no other column needs it any more.
    const bool ascending = triangle.upper == plain;
    const Conjugation<T> conjugation(conjugate);
    run_on_processor([=, this](auto bytes) DOD_INLINED {
      each_panel(columns, ascending, [&](auto count, int64_t j) DOD_INLINED {
        T old[count], sums[count] = {};
        for (int c = 0; c < count; ++c) old[c] = x[j + c];
        if (x == y) std::fill_n(y + j, int(count), T{});
        const Range rows = triangle.beside({j, count});
        const T* const beside = a + rows.start + j * lda;
        if (plain) {
          multiply_columns<bytes, count, true, false>(rows.length, beside, lda, old, y + rows.start,
                                                      nullptr, nullptr);
        } else {
          multiply_columns<bytes, count, false, true>(rows.length, beside, lda, nullptr, nullptr,
                                                      x + rows.start, sums, conjugate);
        }
        for (int c = 0; c < count; ++c) {
          const T* const column = a + j + (j + c) * lda;
          const Range inside = triangle.inside(c, count);
          for (int64_t r = inside.start; r < inside.end(); ++r) {
            if (plain) {
              y[j + r] += times(column[r], old[c]);
            } else {
              sums[c] += times(conjugation(column[r]), old[r]);
            }
          }
          y[j + c] += sums[c] + (unit ? old[c] : times(conjugation(column[c]), old[c]));
        }
      });
    });
  }

  // Replaces x by the solution of op(A) x = b.
  void solve(T* x) const {
    const bool ascending = triangle.upper != plain;
    const Conjugation<T> conjugation(conjugate);
    run_on_processor([=, this](auto bytes) DOD_INLINED {
      each_panel({0, triangle.n}, ascending, [&](auto count, int64_t j) DOD_INLINED {
        const Range rows = triangle.beside({j, count});
        const T* const beside = a + rows.start + j * lda;
        T terms[count];
        if (!plain) {
          multiply_columns<bytes, count, false, true>(rows.length, beside, lda, nullptr, nullptr,
                                                      x + rows.start, terms, conjugate);
          for (int c = 0; c < count; ++c) x[j + c] -= terms[c];
        }
        for (int i = 0; i < count; ++i) {
          const int c = ascending ? i : count - 1 - i;
          const T* const column = a + j + (j + c) * lda;
          const Range inside = triangle.inside(c, count);
          T value = x[j + c];
          if (!plain) {
            for (int64_t r = inside.start; r < inside.end(); ++r) {
              value -= times(conjugation(column[r]), x[j + r]);
            }
          }
          if (!unit) value /= conjugation(column[c]);
          if (plain) {
            for (int64_t r = inside.start; r < inside.end(); ++r) {
              x[j + r] -= times(column[r], value);
            }
          }
          x[j + c] = value;
          terms[c] = -value;
        }
        if (plain) {
          multiply_columns<bytes, count, true, false>(rows.length, beside, lda, terms,
                                                      x + rows.start, nullptr, nullptr);
        }
      });
    });
  }

 private:
  template <class Step>
  DOD_INLINED static void each_panel(Range columns, bool ascending, Step step) {
    each_run<kColumns>(0, columns.length, [&](auto count, int64_t i) DOD_INLINED {
      step(count, ascending ? columns.start + i : columns.end() - i - count);
    });
  }
};

}  // namespace
}  // namespace dod::core

#define KERNELS(p, T)                                                                           \
  extern "C" void p##trmv_(const char*, const char*, const char*, const int64_t*, const T*,     \
                           const int64_t*, T*, const int64_t*);                                 \
  extern "C" void p##trsv_(const char*, const char*, const char*, const int64_t*, const T*,     \
                           const int64_t*, T*, const int64_t*);                                 \
  void dod_blas_x##p##trmv(const char* uplo, const char* trans, const char* diag,               \
                           const int64_t* n, const T* a, const int64_t* lda, T* x,              \
                           const int64_t* incx) {                                               \
    if (*incx != 1) return p##trmv_(uplo, trans, diag, n, a, lda, x, incx);                     \
    dod::core::Triangular(*uplo, *trans, *diag, *n, a, *lda).multiply({0, *n}, x, x);           \
  }                                                                                             \
  void dod_blas_x##p##trmv_columns(const char* uplo, const char* trans, const char* diag,       \
                                   const int64_t* n, const int64_t* first, const int64_t* last, \
                                   const T* a, const int64_t* lda, const T* x, T* y) {          \
    dod::core::Triangular(*uplo, *trans, *diag, *n, a, *lda)                                    \
        .multiply({*first, *last - *first}, x, y);                                              \
  }                                                                                             \
  void dod_blas_x##p##trsv(const char* uplo, const char* trans, const char* diag,               \
                           const int64_t* n, const T* a, const int64_t* lda, T* x,              \
                           const int64_t* incx) {                                               \
    if (*incx != 1) return p##trsv_(uplo, trans, diag, n, a, lda, x, incx);                     \
    dod::core::Triangular(*uplo, *trans, *diag, *n, a, *lda).solve(x);                          \
  }
DOD_FOR_EACH_TYPE(KERNELS)
