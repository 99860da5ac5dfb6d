// A triangle times a vector, whole or on some of its columns, which is a thread's part of it; and
// the solve with a triangle.
#include "core/blas/columns.hpp"
#include "core/blas/kernels.hpp"
#include "core/blas/triangle.hpp"

namespace dod::core {
namespace {

// Multiplies a vector by a triangular matrix or its transpose, or solves with one, in panels of a
// few columns. In each panel, multiply_columns takes the rectangle beside the diagonal block, and
// plain loops take the small triangle within it. The order of the panels is what lets a result
// overwrite its vector. Vectors with gaps go through copies of one diagonal block at a time, with
// gemv for what lies beside it. The macros at the end make the exported kernels from this.
constexpr int kColumns = 4;

template <class T>
struct Triangular {
  Triangle uplo;
  Operation operation;
  Diagonal diagonal;
  Matrix<const T> a;

  // Whoever creates one gives only the four members above. The rest follow from them in the order
  // of declaration, so `conjugate` has to stay ahead of `how`.
  StoredTriangle triangle{uplo, a.columns};
  bool plain = operation == Operation::kPlain, conjugate = operation == Operation::kConjugated;
  bool unit = diagonal == Diagonal::kUnit;
  Sums how{may_align_sums(), conjugate};

  // y = op(A) x + y for some of the columns of A. Where x is y, it is replaced by op(A) x.
  void multiply(Range columns, const T* x, T* y) const {
    // In place, an element is replaced when no other column needs it any more.
    const bool ascending = triangle.upper == plain;
    const Conjugation<T> conjugation(conjugate);
    run_on_processor([=, this](auto bytes) DOD_INLINED {
      each_panel(columns, ascending, [&](auto count, int64_t j) DOD_INLINED {
        T old[count], sums[count] = {};
        for (int c = 0; c < count; ++c) old[c] = x[j + c];
        // The old elements are saved by now. Clearing them in place lets the additions below serve
        // both cases, y += op(A) x and x = op(A) x.
        if (x == y) std::fill_n(y + j, int(count), T{});
        const Range rows = triangle.beside({j, count});
        const Matrix<const T> beside = a.block(rows, {j, count});
        if (plain) {
          multiply_columns<bytes, count, true, false>(beside, old, y + rows.start, nullptr,
                                                      nullptr);
        } else {
          multiply_columns<bytes, count, false, true>(beside, nullptr, nullptr, x + rows.start,
                                                      sums, how);
        }
        for (int c = 0; c < count; ++c) {
          // Starts at row j, so r and c count within the diagonal block and column[c] is the
          // diagonal element.
          const T* const column = a.at(j, j + c);
          const Range inside = triangle.inside(c, count);
          for (int64_t r = inside.start; r < inside.end(); ++r) {
            if (plain) {
              y[j + r] += times(column[r], old[c]);
            } else {
              sums[c] += times(conjugation(column[r]), old[r]);
            }
          }
          // For a plain product sums[c] is still zero, and only the diagonal's term is added. With
          // a unit diagonal, the stored one is never read.
          y[j + c] += sums[c] + (unit ? old[c] : times(conjugation(column[c]), old[c]));
        }
      });
    });
  }

  // Replaces x by the solution of op(A) x = b.
  void solve(T* x) const {
    // The reverse of a product's order: a plain lower triangle is solved from the first column on,
    // a plain upper one from the last.
    const bool ascending = triangle.upper != plain;
    const Conjugation<T> conjugation(conjugate);
    run_on_processor([=, this](auto bytes) DOD_INLINED {
      each_panel({0, triangle.n}, ascending, [&](auto count, int64_t j) DOD_INLINED {
        const Range rows = triangle.beside({j, count});
        const Matrix<const T> beside = a.block(rows, {j, count});
        T terms[count];
        if (!plain) {
          multiply_columns<bytes, count, false, true>(beside, nullptr, nullptr, x + rows.start,
                                                      terms, how);
          // The elements beside the panel are already solved, so their share leaves the right-hand
          // side before the block itself is solved.
          for (int c = 0; c < count; ++c) x[j + c] -= terms[c];
        }
        for (int i = 0; i < count; ++i) {
          // Within the block the order is that of the panels: with 4 columns, descending, c is 3,
          // 2, 1, 0.
          const int c = ascending ? i : count - 1 - i;
          const T* const column = a.at(j, j + c);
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
          // Negated because multiply_columns adds: the call below thus subtracts the solved
          // columns from the rows still to be solved.
          terms[c] = -value;
        }
        if (plain) {
          multiply_columns<bytes, count, true, false>(beside, terms, x + rows.start, nullptr,
                                                      nullptr);
        }
      });
    });
  }

  // x = op(A) x, or the solution of op(A) x = b where solving, for any increment.
  void replace(T* x, int64_t incx, bool solving) const {
    if (incx == 1) return solving ? solve(x) : multiply({0, triangle.n}, x, x);
    const bool ascending = (triangle.upper == plain) != solving;
    each_diagonal_block<T>(triangle, ascending, [&](Slice own, Slice beside, T* copy, T*) {
      const Matrix<const T> panel = a.block(beside, own);
      // Plain, the block's copy updates the elements beside it; otherwise those elements update
      // the copy.
      const auto pass_panel = [&] {
        Kernels<T>::gemv(operation, panel.rows, panel.columns, solving ? -1 : 1, panel.data,
                         panel.ld, plain ? copy : beside.of(x, incx), plain ? 1 : incx, 1,
                         plain ? beside.of(x, incx) : copy, plain ? incx : 1);
      };
      Kernels<T>::copy(own.length, own.of(x, incx), incx, copy, 1);
      // A product needs the old elements, a solve the new ones.
      if (plain != solving) pass_panel();
      // The copy has no gaps, so this call ends in `solve` or `multiply` and goes no deeper.
      Triangular{uplo, operation, diagonal, a.block(own, own)}.replace(copy, 1, solving);
      if (plain == solving) pass_panel();
      Kernels<T>::copy(own.length, copy, 1, own.of(x, incx), incx);
    });
  }

 private:
  template <class Step>
  DOD_INLINED static void each_panel(Range columns, bool ascending, Step step) {
    each_run<kColumns>(0, columns.length, [&](auto count, int64_t i) DOD_INLINED {
      // Descending, runs are taken from the far end: of columns 0 to 9, a first run of 4 starts at
      // 6, the next at 2.
      step(count, ascending ? columns.start + i : columns.end() - i - count);
    });
  }
};

}  // namespace
}  // namespace dod::core

#define CALL_trmv replace(x, *incx, false)
#define CALL_trsv replace(x, *incx, true)
// The columns run from *first up to but without *last. A plain product also writes to rows outside
// them, so threads working at once can't share one y.
#define CALL_trmv_columns multiply({*first, *last - *first}, x, y)
#define KERNEL(p, routine, parameters, arguments)                   \
  void dod_blas_x##p##routine parameters {                          \
    using T = std::remove_cv_t<std::remove_pointer_t<decltype(a)>>; \
    dod::core::Triangular<T>{dod::triangle_of(*uplo),               \
                             dod::operation_of(*trans),             \
                             dod::diagonal_of(*diag),               \
                             {a, *n, *n, *lda}}                     \
        .CALL_##routine;                                            \
  }
#define KERNELS(p, T) DOD_TRIANGULAR_VECTOR_KERNELS(KERNEL, p, T)
DOD_FOR_EACH_TYPE(KERNELS)
