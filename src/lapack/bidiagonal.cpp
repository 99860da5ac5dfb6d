// General matrices to real bidiagonal form, B = Q^H A P. Each step of a panel multiplies the rest
// of the matrix by a column's reflector and by a row's; the threads of a crew share both products,
// and the rest is brought up to date once for each panel.
#include <dod/lapack.h>

#include "src/blas/threaded.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/reduction_panel.hpp"
#include "src/service/crew.hpp"

namespace dod {
namespace {

// The info of gebrd when not even one column of x and one of y find room. It lies far below the
// negated argument positions, -1 to -10, so a caller can tell the two apart.
constexpr int64_t kNoMemory = -1002;

// The scalar factors of the reflectors: tauq[i] goes with the reflector of column i, taup[i] with
// that of row i.
template <class T>
struct Reflectors {
  T *tauq, *taup;
};

// The first columns and rows. Their reflectors stay in a with their ones; the rest is to become
// A - V Y^H - X U.
template <class T>
class BidiagonalPanel {
 public:
  // x and y need one column for each step, x with as many rows as a and y with as many as a has
  // columns. There may be no more steps than a has rows or columns.
  BidiagonalPanel(const Matrix<T>& a, Real<T>* d, Real<T>* e, Reflectors<T> tau, const Matrix<T>& x,
                  const Matrix<T>& y)
      : a_(a), d_(d), e_(e), tau_(tau), x_(x), y_(y) {}

  // False, with nothing done, when memory is short.
  bool reduce(int threads) {
    const int64_t width = x_.columns;
    // One allocation holds the conjugated row and both factors, which never get longer than width
    // because `top` and `left` reach i + 1 at most. It comes before the first write to a, so after
    // false the caller can still choose another way.
    const Buffer<T> room = allocate<T>(a_.columns + 2 * (width + 1));
    if (!room) return false;
    row_ = room.get();
    first_ = row_ + a_.columns;
    second_ = first_ + width + 1;
    return Crew::run(threads, [&](Crew& crew) {
      for (int64_t i = 0; i < width; ++i) {
        // A tall or square matrix becomes upper bidiagonal: column i first, then row i right of
        // the diagonal. A wide one becomes lower bidiagonal, row first. In a 5 x 3 matrix only
        // steps 0 and 1 set e, since the last column has nothing to its right.
        if (a_.rows >= a_.columns) {
          d_[i] = reduce_column(crew, i, i);
          if (i + 1 < a_.columns) e_[i] = reduce_row(crew, i, i + 1);
        } else {
          d_[i] = reduce_row(crew, i, i);
          if (i + 1 < a_.rows) e_[i] = reduce_column(crew, i, i + 1);
        }
      }
    });
  }

 private:
  // Column i from row `top` on, and column i of y. As many rows as lie above it are reduced.
  Real<T> reduce_column(Crew& crew, int64_t i, int64_t top) {
    const Range rows{top, a_.rows - top}, right{i + 1, a_.columns - i - 1};
    // Earlier steps are so far recorded only in V, Y, X and U, so column i has to catch up before
    // its reflector is made. In a wide matrix `top` is i + 1, because row i was reduced in this
    // same step and counts, too.
    const Matrix<T> v = a_.columns_of({0, i}), u = a_.rows_of({0, top});
    const Matrix<T> x = x_.columns_of({0, top}), y = y_.columns_of({0, i});
    T* const column = a_.at(top, i);

    copy_conjugated(i, y.at(i, 0), y.ld, first_);
    // The threads write separate rows. All must be done before make_reflector, which needs the
    // whole column.
    crew.each([&](Worker me) {
      const Range mine = me.share(rows.length, 16), own{top + mine.start, mine.length};
      multiply<T>(-1, v.rows_of(own), first_, 1, a_.at(own.start, i));
      multiply<T>(-1, x.rows_of(own), u.at(0, i), 1, a_.at(own.start, i));
    });
    const Real<T> beta = make_reflector(rows.length, column, 0, tau_.tauq + i);
    // Only the last column of a tall or square matrix gets here. No later product needs its
    // reflector, so beta takes the place of the one at once, and column i of y is not written.
    if (right.length == 0) {
      *column = beta;
      return beta;
    }

    // Both passes below use the same cut, so a thread corrects the part of y that it has written
    // itself.
    const auto own_columns = [&](Worker me) {
      const Range mine = me.share(right.length, 4);
      return Range{right.start + mine.start, mine.length};
    };
    // Column i of y is tau (A - V Y^H - X U)^H v, that is tau (A^H v - Y (V^H v) - U^H (X^H v)).
    // This pass forms the three products with v. first_ may be overwritten, as the row of y in it
    // has been used.
    crew.each([&](Worker me) {
      const Range own = own_columns(me), left = me.share(i), above = me.share(top);
      multiply<T>(1, conjugated(a_.block(rows, own)), column, 0, y_.at(own.start, i));
      multiply<T>(1, conjugated(v.block(rows, left)), column, 0, first_ + left.start);
      multiply<T>(1, conjugated(x.block(rows, above)), column, 0, second_ + above.start);
    });
    // Every thread needs all of first_ and second_, which the threads filled piece by piece, so
    // this cannot be merged with the pass before.
    crew.each([&](Worker me) {
      const Range own = own_columns(me);
      T* const out = y_.at(own.start, i);
      multiply<T>(-1, y.rows_of(own), first_, 1, out);
      multiply<T>(-1, conjugated(u.columns_of(own)), second_, 1, out);
      for (int64_t k = 0; k < own.length; ++k) out[k] = times(tau_.tauq[i], out[k]);
    });
    return beta;
  }

  // Row i from column `left` on, and column i of x. As many columns as lie before it are reduced.
  Real<T> reduce_row(Crew& crew, int64_t i, int64_t left) {
    const Range columns{left, a_.columns - left}, below{i + 1, a_.rows - i - 1};
    const Matrix<T> v = a_.columns_of({0, left}), u = a_.rows_of({0, i});
    const Matrix<T> x = x_.columns_of({0, i}), y = y_.columns_of({0, left});

    // The row is updated as a conjugated column: conj(a) - Y conj(V's row i) - U^H conj(X's row
    // i). In a tall matrix `left` is i + 1, and the last element copied from V is the one that
    // column i's reflector has just left on the diagonal.
    copy_conjugated(left, a_.at(i, 0), a_.ld, first_);
    copy_conjugated(i, x.at(i, 0), x.ld, second_);
    crew.each([&](Worker me) {
      const Range mine = me.share(columns.length, 16), own{left + mine.start, mine.length};
      T* const out = row_ + mine.start;
      copy_conjugated(own.length, a_.at(i, own.start), a_.ld, out);
      multiply<T>(-1, y.rows_of(own), first_, 1, out);
      multiply<T>(-1, conjugated(u.columns_of(own)), second_, 1, out);
    });
    const Real<T> beta = make_reflector(columns.length, row_, 0, tau_.taup + i);
    // Only the last row of a wide matrix has nothing below it. Beta must replace the one before
    // the row is copied back to a.
    if (below.length == 0) *row_ = beta;
    copy_conjugated(columns.length, row_, 1, a_.at(i, left), a_.ld);
    if (below.length == 0) return beta;

    const auto own_rows = [&](Worker me) {
      const Range mine = me.share(below.length, 16);
      return Range{below.start + mine.start, mine.length};
    };
    // Column i of x is tau (A w - V (Y^H w) - X (U w)), where w is row_. Reading w from there and
    // not from a gives contiguous elements that are already conjugated.
    crew.each([&](Worker me) {
      const Range own = own_rows(me), before = me.share(left), above = me.share(i, 8);
      multiply<T>(1, a_.block(own, columns), row_, 0, x_.at(own.start, i));
      multiply<T>(1, conjugated(y.block(columns, before)), row_, 0, first_ + before.start);
      multiply<T>(1, u.block(above, columns), row_, 0, second_ + above.start);
    });
    // The corrections again wait until both short products are complete.
    crew.each([&](Worker me) {
      const Range own = own_rows(me);
      T* const out = x_.at(own.start, i);
      multiply<T>(-1, v.rows_of(own), first_, 1, out);
      multiply<T>(-1, x.rows_of(own), second_, 1, out);
      for (int64_t k = 0; k < own.length; ++k) out[k] = times(tau_.taup[i], out[k]);
    });
    return beta;
  }

  Matrix<T> a_;
  Real<T>*d_, *e_;
  Reflectors<T> tau_;
  Matrix<T> x_, y_;
  // The row as a column, conjugated; the factors of two products.
  T *row_ = nullptr, *first_ = nullptr, *second_ = nullptr;
};

template <class T>
void labrd(const Matrix<T>& a, Real<T>* d, Real<T>* e, Reflectors<T> tau, const Matrix<T>& x,
           const Matrix<T>& y) {
  // An nb of 0 or less arrives here as x.columns.
  if (a.empty() || x.columns <= 0) return;
  // Each step reads all that is left, and threads meet several times.
  constexpr double kLeast = 10;  // portions
  const int threads =
      threads_for({.bytes = double(a.rows) * double(a.columns) * sizeof(T) * kParts<T>},
                  DOD_DOMAIN_ALL, kLeast);
  // reduce() can fail only before its first write, so Lapack<T>::labrd then starts from an
  // unchanged matrix. It also does the work when one thread is enough.
  if (threads > 1 && BidiagonalPanel<T>(a, d, e, tau, x, y).reduce(threads)) return;
  Lapack<T>::labrd(a.rows, a.columns, x.columns, a.data, a.ld, d, e, tau.tauq, tau.taup, x.data,
                   x.ld, y.data, y.ld);
}

// m and n must be positive: the code divides by m + n and at the end writes the factor of step
// steps - 1.
template <class T>
int64_t gebrd(const Matrix<T>& a, Real<T>* d, Real<T>* e, Reflectors<T> tau, T* work,
              int64_t lwork) {
  const int64_t m = a.rows, n = a.columns, steps = std::min(m, n);
  const WorkSpace<T> room(work, lwork, (m + n) * kPanel);
  // Without room of its own the panel gets as wide as the caller's array permits. For m = 300 and
  // n = 200, an lwork of 5000 allows 10 columns, while 300, the least that is accepted, gives 0
  // and ends with a unchanged.
  const int64_t width = room.get() ? kPanel : std::min(kPanel, lwork / (m + n));
  if (width == 0) return kNoMemory;
  T* const data = room.get() ? room.get() : work;
  for (int64_t i = 0; i < steps; i += width) {
    const int64_t count = std::min(width, steps - i);
    const Matrix<T> open = a.block({i, m - i}, {i, n - i});
    // x takes the first m * width elements and y the n * width after them. Their leading
    // dimensions stay m and n while the open part shrinks.
    const Matrix<T> x{data, m - i, count, m}, y{data + m * width, n - i, count, n};
    labrd(open, d + i, e + i, {tau.tauq + i, tau.taup + i}, x, y);
    const Range panel{0, count}, below{count, m - i - count}, right{count, n - i - count};
    // These products read the reflectors with their ones; in a tall matrix the one of the panel's
    // last row lies in the first column of `right`. So they must come before d and e are written
    // into a. After the last panel one of the two ranges is empty.
    if (below.length > 0 && right.length > 0) {
      const Matrix<T> rest = open.block(below, right);
      AllThreads::gemm(T(-1), open.block(below, panel), conjugated(y.rows_of(right)), T(1), rest);
      AllThreads::gemm(T(-1), x.rows_of(below), open.block(panel, right), T(1), rest);
    }
    // The ones of the reflectors make room for the two diagonals.
    for (int64_t j = i; j < i + count; ++j) {
      // e has one element less than d, so the last step sets only the diagonal.
      a(j, j) = d[j];
      if (j + 1 < steps) (m >= n ? a(j, j + 1) : a(j + 1, j)) = e[j];
    }
  }
  // Beside the last element of the diagonal nothing is left to reflect.
  (m >= n ? tau.taup : tau.tauq)[steps - 1] = T{};
  return 0;
}

}  // namespace
}  // namespace dod

// An lwork of -1 only asks for the size, which is that of full panels. It is stored last because
// gebrd may use work for x and y. labrd checks no arguments, but cuts nb down to the smaller
// dimension.
#define EXPORT(p, T, R)                                                                          \
  void dod_lapack_##p##labrd(const int64_t* m, const int64_t* n, const int64_t* nb, T* a,        \
                             const int64_t* lda, R* d, R* e, T* tauq, T* taup, T* x,             \
                             const int64_t* ldx, T* y, const int64_t* ldy) {                     \
    const int64_t steps = std::min({*nb, *m, *n});                                               \
    dod::labrd<T>({a, *m, *n, *lda}, d, e, {tauq, taup}, {x, *m, steps, *ldx},                   \
                  {y, *n, steps, *ldy});                                                         \
  }                                                                                              \
  void dod_lapack_##p##gebrd(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, R* d, \
                             R* e, T* tauq, T* taup, T* work, const int64_t* lwork,              \
                             int64_t* info) {                                                    \
    const bool empty = *m == 0 || *n == 0;                                                       \
    const int64_t least = empty ? 1 : std::max(*m, *n);                                          \
    *info = dod::check_arguments(#p "gebrd", {{1, *m >= 0},                                      \
                                              {2, *n >= 0},                                      \
                                              {4, *lda >= std::max<int64_t>(1, *m)},             \
                                              {10, *lwork >= least || *lwork == -1}});           \
    if (*info) return;                                                                           \
    const T size = dod::as_work_size<T>(empty ? 1 : (*m + *n) * dod::kPanel);                    \
    if (*lwork != -1 && !empty) {                                                                \
      *info = dod::gebrd<T>({a, *m, *n, *lda}, d, e, {tauq, taup}, work, *lwork);                \
    }                                                                                            \
    *work = size;                                                                                \
  }
DOD_FOR_EACH_TYPE_AND_REAL(EXPORT)
