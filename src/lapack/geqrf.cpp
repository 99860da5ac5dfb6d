// QR and LQ factorizations. A matrix with many columns is cut into blocks that the threads take one
// by one; a tall and narrow one is a single panel, whose rows the whole team shares.
#include <dod/lapack.h>

#include "src/blas/product.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/packed_reflectors.hpp"
#include "src/lapack/qr_panels.hpp"
#include "src/lapack/work_space.hpp"

namespace dod {
namespace {

constexpr int64_t kStopped = -1002;

// So few elements are factored sooner than a panel is prepared.
template <class T>
bool is_tiny(const Matrix<T>& a) {
  return a.rows * a.columns <= 40 * 40;
}

// The most columns of a panel. While one thread factors it, the others need work that the panels
// before have left to them, and a small matrix has little.
int64_t panel_width(int64_t usual, int64_t n, int threads) {
  constexpr int64_t kNarrow = 32;
  return std::min(usual, std::max(kNarrow, round_up(n / (4 * threads), kNarrowPanel)));
}

// stop(thread, column) is asked after every panel but the first, with its first column. False, with
// nothing done, when memory is short.
template <class T, class Stop>
bool factor_by_blocks(const RoutineName& name, const Matrix<T>& a, T* tau, int threads, Stop stop) {
  const int64_t m = a.rows, n = a.columns, count = std::min(m, n);
  const int64_t widest = panel_width(tuning(1, name, m, n), n, threads);
  BlockColumns blocks(n, count, tuning(2, name, m, n), widest, threads);
  if (!blocks) return false;
  const PackedReflectors<T> packed(m, blocks, threads);
  if (!packed) return false;
  const PanelBuffer<T> memory(blocks.most_width(), blocks.most_width(), 1);
  if (!memory) return false;
  run_team(threads, [&](Member me) {
    const auto below = [&](int64_t panel, int64_t block) {
      const int64_t start = blocks.columns(panel).start;
      return a.block({start, m - start}, blocks.columns(block));
    };
    const auto apply = [&](int64_t panel, int64_t block) {
      packed.apply(panel, below(panel, block), me.index);
    };
    const auto factor = [&](int64_t block) {
      const int64_t start = blocks.columns(block).start;
      const Matrix<T> panel = below(block, block);
      const OneWorker alone;
      QrPanel(panel, tau + start, alone, memory.get()).factor(packed.factor(block));
      packed.pack(block, panel, me.index);
      if (block > 0 && stop(me.index, start + 1)) blocks.stop();
    };
    blocks.run(me, apply, factor, [](int64_t) {});
  });
  return true;
}

template <class T, class Stop>
void geqrf(const RoutineName& name, const Matrix<T>& a, T* tau, Stop stop) {
  const int64_t m = a.rows, n = a.columns, count = std::min(m, n);
  const auto factor_square = [&](const Matrix<T>& square) { geqrf(name, square, tau, stop); };
  if (n >= 32 * m && factor_wide(a, tau, factor_square)) return;
  // With so many bytes in a column, one thread would take too long for each panel.
  const bool tall = m * int64_t(sizeof(T)) >= 200 * n;
  constexpr double kLeast = 40;  // portions; before, threads wait for the panels most of the time
  const int threads =
      threads_for({.multiplications = kWeight<T> * double(m) * double(n) * double(count)},
                  DOD_DOMAIN_ALL, kLeast);
  if (tall || count < tuning(3, name, m, n) || !factor_by_blocks(name, a, tau, threads, stop)) {
    factor_panel<T>(a, tau, nullptr, 0, [&](int64_t column) { return stop(0, column); });
  }
}

template <class T>
int64_t geqrf(const RoutineName& name, const Matrix<T>& a, T* tau, T* work, int64_t lwork) {
  if (is_tiny(a)) return Lapack<T>::geqrf(a.rows, a.columns, a.data, a.ld, tau, work, lwork);
  bool stopped = false;  // panels come one after the other
  geqrf(name, a, tau, [&](int64_t thread, int64_t column) {
    return stopped = dod_serv_progress(&thread, &column, name.text, name.length) != 0;
  });
  return stopped ? kStopped : 0;
}

template <class T>
int64_t gelqf(const RoutineName& name, const Matrix<T>& a, T* tau, T* work, int64_t lwork) {
  const auto never = [](int64_t, int64_t) { return false; };
  const auto factor = [&](const Matrix<T>& b) { geqrf(name, b, tau, never); };
  if (!is_tiny(a) && factor_adjoint(a, factor)) return 0;
  return Lapack<T>::gelqf(a.rows, a.columns, a.data, a.ld, tau, work, lwork);
}

// info for the arguments; work tells the least length that LAPACK knows. True when there is
// something to factor.
template <class T>
bool begin(const RoutineName& name, const Matrix<T>& a, int64_t length, T* work, int64_t lwork,
           int64_t* info) {
  const int64_t least = a.empty() ? 1 : length;
  *info = check_arguments(name, {{1, a.rows >= 0},
                                 {2, a.columns >= 0},
                                 {4, a.ld >= std::max<int64_t>(1, a.rows)},
                                 {7, lwork == -1 || lwork >= least}});
  if (*info) return false;
  *work = as_work_size<T>(least);
  return lwork != -1 && !a.empty();
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                               \
  void dod_lapack_##p##geqrf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, \
                             T* work, const int64_t* lwork, int64_t* info) {                       \
    const dod::Matrix<T> matrix{a, *m, *n, *lda};                                                  \
    if (!dod::begin(#p "geqrf", matrix, *n, work, *lwork, info)) return;                           \
    *info = dod::geqrf(#p "geqrf", matrix, tau, work, *lwork);                                     \
  }                                                                                                \
  void dod_lapack_##p##gelqf(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* tau, \
                             T* work, const int64_t* lwork, int64_t* info) {                       \
    const dod::Matrix<T> matrix{a, *m, *n, *lda};                                                  \
    if (!dod::begin(#p "gelqf", matrix, *m, work, *lwork, info)) return;                           \
    *info = dod::gelqf(#p "geqrf", matrix, tau, work, *lwork);                                     \
  }
DOD_FOR_EACH_TYPE(EXPORT)
