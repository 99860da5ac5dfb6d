// Symmetric and Hermitian matrices to real tridiagonal form, T = Q^H A Q. The threads of a crew
// share the product with the rest of the matrix that each column of a panel needs; after the panel
// the rest is brought up to date by one product of rank 2k.
#include <dod/lapack.h>

#include "core/blas/triangle.hpp"
#include "src/blas/threaded.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/full_storage.hpp"
#include "src/lapack/reduction_panel.hpp"
#include "src/service/crew.hpp"

namespace dod {
namespace {

// Adds to y what some columns of the stored triangle contribute to A x, each entry serving both of
// its places.
template <class T>
void add_columns(Triangle uplo, const Matrix<const T>& a, Range columns, const T* x, T* y) {
  if constexpr (kParts<T> == 1) {
    Kernels<T>::symv_columns(uplo, a.rows, columns.start, columns.end(), 1, a.data, a.ld, x, y);
  } else {
    constexpr int64_t kWidth = 16, kHeight = 512;  // a tile stays in the cache for its second use
    const StoredTriangle triangle(uplo, a.rows);
    const Conjugation<T> conjugate(true);
    for (int64_t j = columns.start; j < columns.end(); j += kWidth) {
      const Range own{j, std::min(kWidth, columns.end() - j)}, beside = triangle.beside(own);
      for (int64_t c = 0; c < own.length; ++c) {
        const T* const column = a.at(j, j + c);
        const Range inside = triangle.inside(c, own.length);
        for (int64_t r = inside.start; r < inside.end(); ++r) {
          y[j + r] += times(column[r], x[j + c]);
          y[j + c] += times(conjugate(column[r]), x[j + r]);
        }
        y[j + c] += column[c].real() * x[j + c];
      }
      for (int64_t i = beside.start; i < beside.end(); i += kHeight) {
        const Matrix<const T> tile = a.block({i, std::min(kHeight, beside.end() - i)}, own);
        multiply<T>(1, tile, x + j, 1, y + i);
        multiply<T>(1, {tile, Operation::kConjugated}, x + i, 1, y + j);
      }
    }
  }
}

// Reduces the first columns of a lower triangle or the last ones of an upper triangle. The
// reflectors v stay in them with their ones; w gets the columns for the update of the rest,
// A - V W^H - W V^H.
template <class T>
class TridiagonalPanel {
 public:
  TridiagonalPanel(Triangle uplo, const Matrix<T>& a, Real<T>* e, T* tau, const Matrix<T>& w)
      : uplo_(uplo), a_(a), e_(e), tau_(tau), w_(w) {}

  // False, with nothing done, when memory is short.
  bool reduce(int threads) {
    const int64_t n = a_.rows, width = w_.columns;
    const Buffer<T> room = allocate<T>(threads * (n + 1) + 2 * width);
    if (!room) return false;
    partials_ = room.get();
    dots_ = partials_ + threads * n;
    factors_ = dots_ + threads;
    return Crew::run(threads, [&](Crew& crew) {
      for (int64_t k = 0; k < width; ++k) reduce_column(crew, lower() ? k : n - 1 - k);
    });
  }

 private:
  bool lower() const { return uplo_ == Triangle::kLower; }

  void reduce_column(Crew& crew, int64_t i) {
    const int64_t n = a_.rows, first = lower() ? 0 : n - w_.columns;
    const Range done = lower() ? Range{0, i} : Range{i + 1, n - i - 1};
    const Range rest = lower() ? Range{i + 1, n - i - 1} : Range{0, i};
    const Matrix<T> v = a_.columns_of(done), w = w_.columns_of({done.start - first, done.length});
    T* const second = factors_ + done.length;
    const auto subtract_products = [&](Range rows, T* y) {
      multiply<T>(-1, v.rows_of(rows), factors_, 1, y);
      multiply<T>(-1, w.rows_of(rows), second, 1, y);
    };

    // The column, up to date. The diagonal is real, whatever its imaginary parts hold.
    a_(i, i) = std::real(a_(i, i));
    if (done.length > 0) {
      copy_conjugated(done.length, w.at(i, 0), w.ld, factors_);
      copy_conjugated(done.length, v.at(i, 0), v.ld, second);
      const Range open{std::min(i, rest.start), rest.length + 1};
      crew.each([&](Worker me) {
        const Range mine = me.share(open.length, 16), rows{open.start + mine.start, mine.length};
        subtract_products(rows, a_.at(rows.start, i));
      });
      a_(i, i) = std::real(a_(i, i));
    }
    if (rest.length == 0) return;

    const int64_t place = lower() ? i : i - 1;
    T* const x = a_.at(rest.start, i);
    e_[place] = make_reflector(rest.length, x, lower() ? 0 : rest.length - 1, tau_ + place);

    crew.each([&](Worker me) {
      T* const partial = partials_ + me.index * n;
      std::fill_n(partial, rest.length, T{});
      const StoredTriangle triangle(uplo_, rest.length);
      add_columns<T>(uplo_, a_.block(rest, rest), triangle.part(me.index, me.size, 64 / sizeof(T)),
                     x, partial);
      const Range mine = me.share(done.length);
      multiply<T>(1, conjugated(w.block(rest, mine)), x, 0, factors_ + mine.start);
      multiply<T>(1, conjugated(v.block(rest, mine)), x, 0, second + mine.start);
    });

    T* const y = w_.at(rest.start, i - first);
    const T tau = tau_[place];
    crew.each([&](Worker me) {
      const Range mine = me.share(rest.length, 16);
      T* const own = y + mine.start;
      std::copy_n(partials_ + mine.start, mine.length, own);
      for (int k = 1; k < me.size; ++k) {
        const T* const partial = partials_ + k * n + mine.start;
        for (int64_t r = 0; r < mine.length; ++r) own[r] += partial[r];
      }
      subtract_products({rest.start + mine.start, mine.length}, own);
      for (int64_t r = 0; r < mine.length; ++r) own[r] = times(tau, own[r]);
      dots_[me.index] = T{};
      multiply<T>(1, conjugated(Matrix<T>{own, mine.length, 1, n}), x + mine.start, 0,
                  dots_ + me.index);
    });
    T dot{};
    for (int k = 0; k < crew.size(); ++k) dot += dots_[k];
    Kernels<T>::axpy(rest.length, Real<T>(-0.5) * times(tau, dot), x, 1, y, 1);
  }

  Triangle uplo_;
  Matrix<T> a_;
  Real<T>* e_;
  T* tau_;
  Matrix<T> w_;
  // Each worker's part of a product and of a dot product; the factors of v and then those of w.
  T *partials_ = nullptr, *dots_ = nullptr, *factors_ = nullptr;
};

// Each column of a panel reads the whole rest of the triangle, and threads meet several times.
template <class T>
int threads_for_column(int64_t n) {
  constexpr double kLeast = 5;  // portions
  return threads_for({.bytes = double(n) * double(n) / 2 * sizeof(T) * kParts<T>}, DOD_DOMAIN_ALL,
                     kLeast);
}

// Whether one thread alone reduces a matrix of that order.
template <class T>
bool is_small(int64_t n) {
  constexpr int64_t kLast = 128;
  return n <= kLast || choose_for_long([=] { return threads_for_column<T>(n); }) == 1;
}

template <class T>
void latrd(Triangle uplo, const Matrix<T>& a, Real<T>* e, T* tau, const Matrix<T>& w) {
  if (w.empty()) return;
  const int threads = threads_for_column<T>(a.rows);
  if (threads > 1 && TridiagonalPanel<T>(uplo, a, e, tau, w).reduce(threads)) return;
  Lapack<T>::latrd(uplo, a.rows, w.columns, a.data, a.ld, e, tau, w.data, w.ld);
}

// work has room for kPanel columns.
template <class T>
void hetrd(Triangle uplo, const Matrix<T>& a, Real<T>* d, Real<T>* e, T* tau, T* work) {
  const bool lower = uplo == Triangle::kLower;
  const int64_t n = a.rows;
  Range open{0, n};
  while (!is_small<T>(open.length)) {
    const int64_t order = open.length, left = order - kPanel;
    const Matrix<T> block = a.block(open, open), w{work, order, kPanel, n};
    latrd(uplo, block, e + open.start, tau + open.start, w);
    const Range panel{lower ? 0 : left, kPanel}, rest{lower ? kPanel : 0, left};
    const Matrix<T> v = block.block(rest, panel), c = block.block(rest, rest);
    Threaded<T>::her2k(uplo, 'N', left, kPanel, -1, v.data, v.ld, w.at(rest.start, 0), w.ld, 1,
                       c.data, c.ld);
    // The ones of the reflectors make room for the off-diagonal.
    for (int64_t k = panel.start; k < panel.end(); ++k) {
      const int64_t j = open.start + k;
      lower ? a(j + 1, j) = e[j] : a(j - 1, j) = e[j - 1];
      d[j] = std::real(a(j, j));
    }
    open = {open.start + rest.start, left};
  }
  const int64_t i = open.start;
  Lapack<T>::hetrd(uplo, open.length, a.at(i, i), a.ld, d + i, e + i, tau + i, work, n * kPanel);
}

template <class T>
int64_t hetrd(Triangle uplo, const Matrix<T>& a, Real<T>* d, Real<T>* e, T* tau, T* work,
              int64_t lwork) {
  const WorkSpace<T> room(work, lwork, a.rows * kPanel);
  if (!room.get()) {
    return Lapack<T>::hetrd(uplo, a.rows, a.data, a.ld, d, e, tau, work, lwork);
  }
  hetrd(uplo, a, d, e, tau, room.get());
  return 0;
}

template <class T>
int64_t hptrd(const PackedTriangle<T>& a, Real<T>* d, Real<T>* e, T* tau) {
  constexpr int64_t kFullPays = 48;  // the order from which products make up for the copies
  if (a.n >= kFullPays) {
    const Buffer<T> work = allocate<T>(a.n * kPanel);
    if (work) {
      if (const FullStorage<T> full(a); full) {
        hetrd(a.triangle, full.matrix(), d, e, tau, work.get());
        full.pack(a.n, a);
        return 0;
      }
    }
  }
  return Lapack<T>::hptrd(a.triangle, a.n, a.data, d, e, tau);
}

}  // namespace
}  // namespace dod

// In full storage whatever is not U means the lower triangle of a large matrix. With small ones it
// is a mistake, as it is for LAPACK.
#define EXPORT(p, T, R, sy, sp)                                                                    \
  void dod_lapack_##p##latrd(const char* uplo, const int64_t* n, const int64_t* nb, T* a,          \
                             const int64_t* lda, R* e, T* tau, T* w, const int64_t* ldw) {         \
    dod::latrd<T>(dod::triangle_of(*uplo), {a, *n, *n, *lda}, e, tau,                              \
                  {w, *n, std::min(*nb, *n), *ldw});                                               \
  }                                                                                                \
  void dod_lapack_##p##sy##trd(const char* uplo, const int64_t* n, T* a, const int64_t* lda, R* d, \
                               R* e, T* tau, T* work, const int64_t* lwork, int64_t* info) {       \
    *info = dod::check_arguments(#p #sy "trd",                                                     \
                                 {{1, dod::is_one_of("UL", *uplo) || !dod::is_small<T>(*n)},       \
                                  {2, *n >= 0},                                                    \
                                  {4, *lda >= std::max<int64_t>(1, *n)},                           \
                                  {9, *lwork >= 1 || *lwork == -1}});                              \
    if (*info) return;                                                                             \
    const T size = dod::as_work_size<T>(std::max<int64_t>(1, *n * dod::kPanel));                   \
    if (*lwork != -1 && *n > 0) {                                                                  \
      *info = dod::hetrd<T>(dod::triangle_of(*uplo), {a, *n, *n, *lda}, d, e, tau, work, *lwork);  \
    }                                                                                              \
    *work = size;                                                                                  \
  }                                                                                                \
  void dod_lapack_##p##sp##trd(const char* uplo, const int64_t* n, T* ap, R* d, R* e, T* tau,      \
                               int64_t* info) {                                                    \
    *info = dod::check_arguments(#p #sp "trd", {{1, dod::is_one_of("UL", *uplo)}, {2, *n >= 0}});  \
    if (*info || *n == 0) return;                                                                  \
    *info = dod::hptrd<T>({dod::triangle_of(*uplo), ap, *n}, d, e, tau);                           \
  }
EXPORT(s, float, float, sy, sp)
EXPORT(d, double, double, sy, sp)
EXPORT(c, dod_complex_float, float, he, hp)
EXPORT(z, dod_complex_double, double, he, hp)
