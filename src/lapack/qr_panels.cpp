// Panels of QR, LQ and QL factorizations together with the triangular factor of their reflectors.
#include "src/lapack/qr_panels.hpp"

#include <dod/lapack.h>
#include <dod/trans.h>

#include "src/lapack/arguments.hpp"
#include "src/lapack/work_space.hpp"

namespace dod {
namespace {

// Factors panels by QR and reduces the other two kinds to it: LQ factors an adjoint copy, QL the
// panel with its rows and columns reversed. The exported routines at the end wrap the caller's
// pointers and call factor_panel directly or through gelqf_panel and geqlf_panel. There a very
// wide panel is cut down to its square first; then memory and a number of threads are chosen and
// QrPanel does the work. When memory is short, each path has a slower way that needs less.
constexpr int64_t kNoMemory = -1002;

// Plain overloads rather than a template, so that a Matrix<T> argument can convert to Matrix<const
// T>; template deduction would refuse that.
#define TRANSPOSE(p, T)                                                                         \
  void transpose(const Matrix<const T>& a, const Matrix<T>& b) {                                \
    dod_trans_dod_##p##omatcopy('C', 'C', a.rows, a.columns, T(1), a.data, a.ld, b.data, b.ld); \
  }
DOD_FOR_EACH_TYPE(TRANSPOSE)

// Threads for the rows of a panel. They meet for every column.
template <class T>
int threads_for_rows(const Matrix<T>& a) {
  constexpr double kLeast = 6;  // portions
  // Only the columns of one narrow step count, however wide the panel is: that is the most that
  // workers pass over between two meetings.
  const double narrow = double(a.rows) * std::min(a.columns, kNarrowPanel);
  return a.rows > a.columns ? threads_for({.bytes = narrow * sizeof(T)}, DOD_DOMAIN_ALL, kLeast)
                            : 1;
}

}  // namespace

template <class T>
void copy_adjoint(const Matrix<T>& a, const Matrix<T>& b) {
  constexpr int64_t kRows = 64;  // of b
  const double bytes = 2 * double(a.rows) * double(a.columns) * sizeof(T);
  run_parts(pieces(a.columns, kRows), threads_for({.bytes = bytes}), [&](int64_t part) {
    // 150 columns make parts of 64, 64 and 22. Each part writes its own rows of b, so the threads
    // need no order.
    const Range some{part * kRows, std::min(kRows, a.columns - part * kRows)};
    transpose(a.columns_of(some), b.rows_of(some));
  });
}

template <class T>
void factor_panel(const Matrix<T>& a, T* tau, T* t, int64_t ldt, const StopAt& stop) {
  const auto factor_square = [&](const Matrix<T>& square) {
    factor_panel(square, tau, t, ldt, stop);
  };
  // Of 100 rows and 250 columns, the first 100 columns are factored, then the other 150 updated.
  // The nested call gets a square, so it can't come back here. If memory is short nothing has
  // changed yet, and the whole panel is factored below.
  if (a.columns > 2 * a.rows && factor_wide(a, tau, factor_square)) return;
  const int64_t count = std::min(a.rows, a.columns);
  // Generic because Crew and OneWorker are unrelated types; QrPanel takes its Team from the
  // argument.
  const auto factor = [&](auto& team, const PanelMemory<T>& memory) {
    QrPanel panel(a, tau, team, memory, stop);
    t ? panel.factor({t, count, count, ldt}) : panel.factor();
  };
  OneWorker alone;
  const int threads = threads_for_rows(a);
  if (const PanelBuffer<T> buffer(count, a.columns, threads); buffer) {
    const auto lead = [&](Crew& crew) { factor(crew, buffer.get()); };
    if (threads == 1 || !Crew::run(threads, lead)) factor(alone, buffer.get());
  } else {
    // The stack suffices for a panel of any size: a width of kNarrowPanel keeps QrPanel from
    // bringing more reflectors than that to other columns at once. There is room for the products
    // of one worker only, hence no crew.
    constexpr int64_t n = kNarrowPanel;
    T narrow_t[n * n], products[n * n];
    factor(alone, {n, narrow_t, products, n * n});
  }
}

#define INSTANTIATE(p, T)                                         \
  template void copy_adjoint(const Matrix<T>&, const Matrix<T>&); \
  template void factor_panel(const Matrix<T>&, T*, T*, int64_t, const StopAt&);
DOD_FOR_EACH_TYPE(INSTANTIATE)

namespace {

template <class T>
int64_t gelqf_panel(const Matrix<T>& a, T* tau, T* t, int64_t ldt, T* work, int64_t lwork) {
  if (factor_adjoint(a, [&](const Matrix<T>& b) { factor_panel(b, tau, t, ldt); })) return 0;
  // The caller's work matters only here, after the copy could not be allocated; a short lwork is
  // no error before that.
  if (lwork < a.rows) return kNoMemory;
  Lapack<T>::gelqf(a.rows, a.columns, a.data, a.ld, tau, work, lwork);
  // gelqf leaves only the vectors and tau, so the triangular factor is made from them afterwards.
  Lapack<T>::larft('F', 'R', a.columns, std::min(a.rows, a.columns), a.data, a.ld, tau, t, ldt);
  return 0;
}

// Exchanges the first row with the last and so on, and the columns alike.
template <class T>
void reverse(const Matrix<T>& a) {
  for (int64_t j = 0; j < a.columns / 2; ++j) {
    // Swapping a column with the reversed opposite one exchanges rows and columns in one pass:
    // with 2 rows and 3 columns, (0, 0) trades places with (1, 2). An odd middle column is its own
    // opposite and is reversed in place below.
    std::swap_ranges(a.at(0, j), a.at(a.rows, j),
                     std::make_reverse_iterator(a.at(a.rows, a.columns - 1 - j)));
  }
  if (a.columns % 2) std::reverse(a.at(0, a.columns / 2), a.at(a.rows, a.columns / 2));
}

// From behind, a QL factorization is a QR factorization.
template <class T>
void geqlf_panel(const Matrix<T>& a, T* tau, T* t, int64_t ldt) {
  const int64_t count = std::min(a.rows, a.columns);
  reverse(a);
  factor_panel(a, tau, t, ldt);
  reverse(a);
  // The first reflector was made for the last column, so tau has to turn around with the columns.
  std::reverse(tau, tau + count);
  // The upper triangular factor becomes lower. The whole square moves, so what the caller had
  // below the diagonal ends up above it.
  reverse(Matrix<T>{t, count, count, ldt});
}

// info for a panel's arguments; work tells its best length when it is asked for. True when there is
// something to factor.
template <class T>
bool begin_panel(const Matrix<T>& a, T* work, int64_t lwork, int64_t length, int64_t* info) {
  *info = first_invalid(
      {{1, a.rows >= 0}, {2, a.columns >= 0}, {4, a.ld >= std::max<int64_t>(1, a.rows)}});
  if (*info || a.empty()) return false;
  if (lwork == -1) *work = as_work_size<T>(length);
  return lwork != -1;
}

}  // namespace
}  // namespace dod

// Unnamed parameters are ignored, since factor_panel gets its own memory. The length told for
// gelqf_pf is at least m, which its fallback requires: 200 rows, 1000 columns and 8 threads give
// 1600 for real elements and 2600 for complex ones.
#define EXPORT(p, T, R)                                                                          \
  void dod_lapack_##p##geqrf_pf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,    \
                                T* tau, T* t, const int64_t* ldt, T*, const R*, int64_t* info) { \
    if (*m <= 0 || *n <= 0) return;                                                              \
    dod::factor_panel({a, *m, *n, *lda}, tau, t, *ldt);                                          \
    *info = 0;                                                                                   \
  }                                                                                              \
  void dod_lapack_##p##geqrf_pfnr(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,  \
                                  T* tau, T*, const int64_t*) {                                  \
    if (*m > 0 && *n > 0) dod::factor_panel<T>({a, *m, *n, *lda}, tau);                          \
  }                                                                                              \
  void dod_lapack_##p##gelqf_pf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,    \
                                T* tau, T* t, const int64_t* ldt, T* work, const int64_t* lwork, \
                                int64_t* info) {                                                 \
    const int64_t length = (dod::kParts<T> - 1) * *n + *m * dod_serv_get_max_threads();          \
    const dod::Matrix<T> panel{a, *m, *n, *lda};                                                 \
    if (!dod::begin_panel(panel, work, *lwork, length, info)) return;                            \
    *info = dod::gelqf_panel(panel, tau, t, *ldt, work, *lwork);                                 \
  }                                                                                              \
  void dod_lapack_##p##geqlf_pf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda,    \
                                T* tau, T* t, const int64_t* ldt, T* work, const int64_t* lwork, \
                                int64_t* info) {                                                 \
    const dod::Matrix<T> panel{a, *m, *n, *lda};                                                 \
    if (!dod::begin_panel(panel, work, *lwork, *n * dod_serv_get_max_threads(), info)) return;   \
    dod::geqlf_panel(panel, tau, t, *ldt);                                                       \
  }
DOD_FOR_EACH_TYPE_AND_REAL(EXPORT)
