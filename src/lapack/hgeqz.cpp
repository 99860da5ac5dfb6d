// The QZ iteration for a pair in Hessenberg and triangular form: many shifts at a time pass through
// windows on the diagonal, and products bring what happened there to the rest of the matrices.
#include <dod/lapack.h>

#include <array>
#include <atomic>
#include <cmath>
#include <limits>

#include "core/lapack/deflate.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/rotations.hpp"
#include "src/lapack/work_space.hpp"
#include "src/service/crew.hpp"

namespace dod {
namespace {

int64_t deflate(const PairWindow<dod_complex_float>& window) {
  return dod_lapack_xcdeflate(&window);
}
int64_t deflate(const PairWindow<dod_complex_double>& window) {
  return dod_lapack_xzdeflate(&window);
}

// What follows leaves out what lies further than so many rows below the diagonal.

template <class T>
int64_t rows_of_column(const Matrix<T>& x, int64_t j, int64_t below) {
  return std::min(x.rows, j + 1 + below);
}

// The Frobenius norm.
template <class T>
Real<T> norm(const Matrix<T>& x, int64_t below) {
  Real<T> total = 0;
  for (int64_t j = 0; j < x.columns; ++j) {
    const int64_t rows = rows_of_column(x, j, below);
    total = std::hypot(total, Lapack<T>::lange('F', rows, 1, x.at(0, j), x.ld, nullptr));
  }
  return total;
}

// Calls visit with every real and imaginary part.
template <class T, class Visit>
void each_part(const Matrix<T>& x, int64_t below, Visit visit) {
  for (int64_t j = 0; j < x.columns; ++j) {
    auto* const parts = reinterpret_cast<Real<T>*>(x.at(0, j));
    std::for_each_n(parts, kParts<T> * rows_of_column(x, j, below), visit);
  }
}

// The power of two in the largest part; 0 where there is none or an infinite one.
template <class T>
int exponent_of(const Matrix<T>& x, int64_t below) {
  Real<T> largest = 0;
  each_part(x, below, [&](Real<T> part) { largest = std::max(largest, std::abs(part)); });
  return largest > 0 && std::isfinite(largest) ? std::ilogb(largest) : 0;
}

template <class T>
void multiply_by_power(int exponent, const Matrix<T>& x, int64_t below) {
  if (exponent == 0) return;
  each_part(x, below, [=](Real<T>& part) { part = std::scalbn(part, exponent); });
}

// Whether products of a few such numbers stay in range, and far from what counts as zero.
template <class R>
bool is_usual(R norm) {
  using Limits = std::numeric_limits<R>;
  return norm > std::scalbn(R(1), Limits::min_exponent / 4) &&
         norm < std::scalbn(R(1), Limits::max_exponent / 4);
}

template <class T>
class QzIteration {
 public:
  // Smaller pairs, or what is left of larger ones, are solved as a whole.
  static constexpr int64_t kSmall = 96;

  // schur: the whole triangles are wanted, not just their diagonals. Q and Z are null matrices
  // where they aren't wanted.
  QzIteration(bool schur, Range rows, const Matrix<T>& h, const Matrix<T>& t, const Matrix<T>& q,
              const Matrix<T>& z, int threads)
      : schur_(schur),
        rows_(rows),
        h_(h),
        t_(t),
        q_(q),
        z_(z),
        matrices_(allocate<T>(8 * kStride * kMostOrder)),
        rooms_(allocate<T>(threads * kMostOrder * kVectorsAtOnce)),
        rotations_(h.rows, 2) {}
  explicit operator bool() const { return matrices_ && rooms_ && rotations_; }

  // What doesn't converge is left to the sequential routine. From h_zero and t_zero down elements
  // of H and T count as zeros.
  void run(int threads, Real<T> h_zero, Real<T> t_zero) {
    const auto iterate = [=, this](auto&& crew) { this->iterate(crew, h_zero, t_zero); };
    if (!Crew::run(threads, iterate)) iterate(OneWorker());
  }

 private:
  // Shifts that pass through the pair together, rows by which they move on from window to window,
  // and rows at the end in which eigenvalues are looked for first.
  static constexpr int64_t kShifts = 32, kAdvance = 32, kEnd = 48;
  static constexpr int64_t kMostOrder = std::max(kShifts + kAdvance + 1, kSmall);
  // Rows of a window must not meet in one set of the cache.
  static constexpr int64_t kStride = kMostOrder + 5;

  // The sequences of rotations_.
  static constexpr int64_t kLeft = 0, kRight = 1;

  // Some rows and columns that are transformed on their own.
  struct Window {
    Range copied, turned;  // all that are in h and t, and those that left and right turn
    Matrix<T> h, t, left, right;
  };

  Window take(int place, Range copied, Range turned) {
    const auto matrix = [&](int index, int64_t order) -> Matrix<T> {
      return {matrices_.get() + (4 * place + index) * kStride * kMostOrder, order, order, kStride};
    };
    const Window window{copied,
                        turned,
                        matrix(0, copied.length),
                        matrix(1, copied.length),
                        matrix(2, turned.length),
                        matrix(3, turned.length)};
    copy(h_.block(copied, copied), window.h);
    copy(t_.block(copied, copied), window.t);
    return window;
  }
  void put_back(const Window& window) {
    copy(window.h, h_.block(window.copied, window.copied));
    copy(window.t, t_.block(window.copied, window.copied));
  }
  static void copy(const Matrix<T>& from, const Matrix<T>& to) {
    for (int64_t j = 0; j < from.columns; ++j) std::copy_n(from.at(0, j), from.rows, to.at(0, j));
  }

  // Rows and columns of H and T that see what happens to a block.
  Range affected(Range block) const { return schur_ ? Range{0, h_.rows} : block; }

  // Brings a window to the columns behind it from `from` on, to the rows above, and to Q and Z.
  template <class Crew>
  void spread(Crew& crew, Range block, const Window& window, int64_t from) {
    next_.store(0, std::memory_order_relaxed);
    crew.each([&](Worker me) { spread_shared(me, block, window, from); });
  }
  void spread_shared(Worker me, Range block, const Window& window, int64_t from) {
    constexpr int64_t kVectors = kVectorsAtOnce / 2;
    int64_t index = 0, mine = next_.fetch_add(1, std::memory_order_relaxed);
    const auto share = [&](Side side, const Matrix<T>& unitary, const Matrix<T>& x) {
      each_few_vectors(side, x, kVectors, [&](const Matrix<T>& some) {
        if (index++ != mine) return;
        multiply_unitary(side, unitary, some, room(me));
        mine = next_.fetch_add(1, std::memory_order_relaxed);
      });
    };
    const Range all = affected(block), above{all.start, window.copied.start - all.start},
                behind{from, all.end() - from};
    for (const Matrix<T>& x : {h_, t_}) {
      share(Side::kLeft, window.left, x.block(window.turned, behind));
      share(Side::kRight, window.right, x.block(above, window.turned));
    }
    if (q_.data) share(Side::kRight, window.left, q_.columns_of(window.turned));
    if (z_.data) share(Side::kRight, window.right, z_.columns_of(window.turned));
  }
  T* room(Worker me) const { return rooms_.get() + me.index * kMostOrder * kVectorsAtOnce; }

  template <class Crew>
  void iterate(Crew& crew, Real<T> h_zero, Real<T> t_zero) {
    const auto splits_before = [&](int64_t i) {
      if (i == rows_.start) return true;
      const bool negligible = std::abs(h_(i, i - 1)) <= h_zero;
      if (negligible) h_(i, i - 1) = T{};
      return negligible;
    };
    int64_t end = rows_.end(), stalled = 0;
    for (int64_t turn = 0; end - rows_.start > 1 && turn < 4 * rows_.length; ++turn) {
      Range block{end - 1, 1};
      while (!splits_before(block.start)) --block.start, ++block.length;
      if (block.length == 1) {
        --end;
        continue;
      }
      if (deflate_infinite(crew, block, t_zero)) continue;
      if (block.length <= kSmall) {
        if (!solve(crew, block)) return;
        end = block.start;
        continue;
      }
      T alpha[kEnd], beta[kEnd];
      const int64_t found = find_early(crew, block, alpha, beta);
      if (found < 0) return;
      end -= found;
      block.length -= found;
      stalled = found > 0 ? 0 : stalled + 1;
      // Many at once: more may be found before shifts pass.
      if (found * 7 > kEnd || block.length <= kSmall) continue;
      int64_t shifts = std::min(kShifts, kEnd - found);
      if (stalled % 6 == 5) {
        // Shifts that keep coming back lead nowhere.
        alpha[0] = h_(end - 1, end - 2);
        beta[0] = t_(end - 2, end - 2);
        shifts = 1;
      }
      sweep(crew, block, shifts, alpha, beta);
    }
  }

  template <class Crew>
  bool solve(Crew& crew, Range block) {
    const Window window = take(0, block, block);
    const int64_t n = block.length;
    std::array<T, kSmall> alpha, beta, work;
    std::array<Real<T>, kSmall> real;
    if (Lapack<T>::hgeqz('S', 'I', 'I', n, 1, n, window.h.data, kStride, window.t.data, kStride,
                         alpha.data(), beta.data(), window.left.data, kStride, window.right.data,
                         kStride, work.data(), n, real.data())) {
      return false;
    }
    put_back(window);
    spread(crew, block, window, block.end());
    return true;
  }

  // The number of eigenvalues that the last rows have already; -1 for a failure.
  template <class Crew>
  int64_t find_early(Crew& crew, Range block, T* alpha, T* beta) {
    const int64_t start = block.end() - kEnd;
    const Window window = take(0, {start - 1, kEnd + 1}, {start, kEnd});
    const int64_t found = deflate({window.h, window.t, window.left, window.right, alpha, beta});
    if (found < 0) return found;
    put_back(window);
    spread(crew, block, window, block.end());
    return found;
  }

  // ---- Shifts on their way through a block

  template <class Crew>
  void sweep(Crew& crew, Range block, int64_t shifts, const T* alpha, const T* beta) {
    // A shift takes one step in each row, and follows one row behind the shift before. In a window
    // row and shift add up to one of kAdvance numbers.
    const int64_t windows = (block.length + shifts - 2) / kAdvance + 1;
    const auto chase = [&](int64_t index) {
      const int64_t start = std::max<int64_t>(0, index * kAdvance - shifts),
                    end = std::min(block.length, (index + 1) * kAdvance + 1);
      const Range rows{block.start + start, end - start};
      const Window window = take(index % 2, rows, rows);
      set_identity(window.left);
      set_identity(window.right);
      for (int64_t k = 0; k < shifts; ++k) {
        const int64_t first = std::max<int64_t>(0, index * kAdvance - k),
                      last = std::min(block.length, (index + 1) * kAdvance - k);
        if (first < last) {
          pass(window, {first - start, last - first}, first == 0, last == block.length, alpha[k],
               beta[k]);
        }
      }
      put_back(window);
      return window;
    };
    Window window = chase(0);
    for (int64_t index = 1; index <= windows; ++index) {
      const Window before = window;
      int64_t from = before.copied.end();
      if (index < windows) from = std::min(block.length, (index + 1) * kAdvance + 1) + block.start;
      next_.store(0, std::memory_order_relaxed);
      crew.each([&](Worker me) {
        // The leader goes ahead to the next window, which needs a few columns of this one's.
        if (me.index == 0 && index < windows) {
          const Range columns{before.copied.end(), from - before.copied.end()};
          for (const Matrix<T>& x : {h_, t_}) {
            multiply_unitary(Side::kLeft, before.left, x.block(before.copied, columns), room(me));
          }
          window = chase(index);
        }
        spread_shared(me, block, before, from);
      });
    }
  }

  // One shift's steps in some rows of a window. A step clears what the one before left below T's
  // diagonal, from the right, and then what this leaves below H's subdiagonal, from the left.
  void pass(const Window& window, Range rows, bool enters, bool leaves, T alpha, T beta) {
    const auto& [copied, turned, h, t, left, right] = window;
    const int64_t order = copied.length;
    const auto from_left = rotations_.get(kLeft, {rows.start, rows.length - leaves}, true, false);
    const auto from_right =
        rotations_.get(kRight, {rows.start - !enters, rows.length - enters}, true, true);
    for (int64_t i = rows.start; i < rows.end(); ++i) {
      if (i > rows.start || !enters) {
        rotations_.make(kRight, i - 1, t(i, i), t(i, i - 1));
        turn_columns(from_right.within({i - 1, 1}), t.rows_of({0, i}));
        turn_columns(from_right.within({i - 1, 1}), h.rows_of({0, std::min(i + 2, order)}));
      }
      if (i == rows.end() - 1 && leaves) break;
      if (i == rows.start && enters) {
        T first = times(beta, h(i, i)) - times(alpha, t(i, i)), second = times(beta, h(i + 1, i));
        rotations_.make(kLeft, i, first, second);
      } else {
        rotations_.make(kLeft, i, h(i, i - 1), h(i + 1, i - 1));
      }
      turn_rows(from_left.within({i, 1}), h.columns_of({i, order - i}));
      turn_rows(from_left.within({i, 1}), t.columns_of({i, order - i}));
    }
    turn_columns(from_left, left);
    turn_columns(from_right, right);
  }

  // ---- Infinite eigenvalues

  // Takes a zero from T's diagonal to the start of the block and splits it off there.
  template <class Crew>
  bool deflate_infinite(Crew& crew, Range block, Real<T> t_zero) {
    int64_t zero = block.start;
    while (zero < block.end() && !(std::abs(t_(zero, zero)) <= t_zero)) ++zero;
    if (zero == block.end()) return false;
    t_(zero, zero) = T{};
    const Range all = affected(block);
    const int64_t last = std::min(zero + 1, block.end() - 1);
    const auto from_left = rotations_.get(kLeft, {block.start, last - block.start}, false, false);
    const auto from_right = rotations_.get(kRight, {block.start, zero - block.start}, false, true);
    // Clears H's element below row i of a column.
    const auto clear_from_left = [&](int64_t i, int64_t column) {
      rotations_.make(kLeft, i, h_(i, column), h_(i + 1, column));
      const RotationSequence<T> one = from_left.within({i, 1});
      turn_rows(one, h_.columns_of({column + 1, all.end() - column - 1}));
      turn_rows(one, t_.columns_of({i + 1, all.end() - i - 1}));
    };
    for (int64_t i = zero; i > block.start; --i) {
      rotations_.make(kRight, i - 1, t_(i - 1, i), t_(i - 1, i - 1));
      const RotationSequence<T> one = from_right.within({i - 1, 1});
      turn_columns(one, t_.rows_of({all.start, i - 1 - all.start}));
      turn_columns(one, h_.rows_of({all.start, std::min(i + 2, block.end()) - all.start}));
      if (i + 1 < block.end()) clear_from_left(i, i - 1);
    }
    clear_from_left(block.start, block.start);
    crew.each([&](Worker me) {
      if (q_.data) turn_columns(from_left, q_.rows_of(me.share(q_.rows, 8)));
      if (z_.data) turn_columns(from_right, z_.rows_of(me.share(z_.rows, 8)));
    });
    return true;
  }

  bool schur_;
  Range rows_;
  Matrix<T> h_, t_, q_, z_;
  Buffer<T> matrices_, rooms_;
  RotationStore<T> rotations_;
  std::atomic<int64_t> next_{0};
};

template <class T>
int64_t hgeqz(const RoutineName& name, char job, char compq, char compz, int64_t ilo, int64_t ihi,
              const Matrix<T>& h, const Matrix<T>& t, T* alpha, T* beta, const Matrix<T>& q,
              const Matrix<T>& z, T* work, int64_t lwork, Real<T>* rwork) {
  const int64_t n = h.rows, least = std::max<int64_t>(1, n);
  const bool wantq = !is_letter(compq, 'N'), wantz = !is_letter(compz, 'N');
  *work = as_work_size<T>(least);
  const int64_t info = check_arguments(name, {{1, is_one_of("ES", job)},
                                              {2, is_one_of("NVI", compq)},
                                              {3, is_one_of("NVI", compz)},
                                              {4, n >= 0},
                                              {5, ilo >= 1},
                                              {6, ihi <= n && ihi >= ilo - 1},
                                              {8, h.ld >= least},
                                              {10, t.ld >= least},
                                              {14, q.ld >= (wantq ? least : 1)},
                                              {16, z.ld >= (wantz ? least : 1)},
                                              {18, lwork >= least || lwork == -1}});
  if (info || lwork == -1) return info;
  const Range rows{ilo - 1, ihi - ilo + 1};
  const Matrix<T> active = t.block(rows, rows);
  const Real<T> h_norm = norm(h.block(rows, rows), 1), t_norm = norm(active, 0);
  // All that follows multiplies elements of both matrices, and compares with absolute numbers.
  if (!is_usual(h_norm) || !is_usual(t_norm)) {
    const int in_h = exponent_of(h, 1), in_t = exponent_of(t, 0);
    if (in_h != 0 || in_t != 0) {
      multiply_by_power(-in_h, h, 1);
      multiply_by_power(-in_t, t, 0);
      const int64_t failed =
          hgeqz(name, job, compq, compz, ilo, ihi, h, t, alpha, beta, q, z, work, lwork, rwork);
      multiply_by_power(in_h, h, 1);
      multiply_by_power(in_t, t, 0);
      multiply_by_power(in_h, Matrix<T>{alpha, 1, n, 1}, 0);
      multiply_by_power(in_t, Matrix<T>{beta, 1, n, 1}, 0);
      return failed;
    }
  }
  const auto finish = [&](char with_q, char with_z) {
    const int64_t failed =
        Lapack<T>::hgeqz(job, with_q, with_z, n, ilo, ihi, h.data, h.ld, t.data, t.ld, alpha, beta,
                         q.data, q.ld, z.data, z.ld, work, lwork, rwork);
    // It can leave rounding errors below T's diagonal.
    for (int64_t j = 0; j < active.columns; ++j) {
      std::fill(active.at(j + 1, j), active.at(active.rows, j), T{});
    }
    *work = as_work_size<T>(least);
    return failed;
  };
  // Numbers that aren't finite would keep the iteration busy for minutes, and never converge.
  if (!std::isfinite(h_norm) || !std::isfinite(t_norm)) return n;
  // Below, the windows would be a large part of the whole.
  constexpr int64_t kLeast = 250;
  if (rows.length < kLeast) return finish(compq, compz);
  const int threads = dod_serv_get_max_threads();
  QzIteration<T> iteration(is_letter(job, 'S'), rows, h, t, wantq ? q : Matrix<T>{},
                           wantz ? z : Matrix<T>{}, threads);
  if (!iteration) return finish(compq, compz);
  if (is_letter(compq, 'I')) set_identity(q);
  if (is_letter(compz, 'I')) set_identity(z);
  constexpr Real<T> kLeastNumber = std::numeric_limits<Real<T>>::min(),
                    kUnit = std::numeric_limits<Real<T>>::epsilon();
  iteration.run(threads, std::max(kLeastNumber, kUnit * h_norm),
                std::max(kLeastNumber, kUnit * t_norm));
  // Makes T's diagonal real, and returns the eigenvalues.
  return finish(wantq ? 'V' : 'N', wantz ? 'V' : 'N');
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T, R)                                                                         \
  void dod_lapack_##p##hgeqz(const char* job, const char* compq, const char* compz,             \
                             const int64_t* n, const int64_t* ilo, const int64_t* ihi, T* h,    \
                             const int64_t* ldh, T* t, const int64_t* ldt, T* alpha, T* beta,   \
                             T* q, const int64_t* ldq, T* z, const int64_t* ldz, T* work,       \
                             const int64_t* lwork, R* rwork, int64_t* info) {                   \
    *info = dod::hgeqz<T>(#p "hgeqz", *job, *compq, *compz, *ilo, *ihi, {h, *n, *n, *ldh},      \
                          {t, *n, *n, *ldt}, alpha, beta, {q, *n, *n, *ldq}, {z, *n, *n, *ldz}, \
                          work, *lwork, rwork);                                                 \
  }                                                                                             \
  void dod_lapack_##p##hgeqz_applycr(                                                           \
      int64_t* count, const int64_t* n, const int64_t* ilq, T* q, const int64_t* ldq,           \
      const int64_t* ilz, T* z, const int64_t* ldz, const int64_t* first, const int64_t* last,  \
      const R* left_c, const R* right_c, const T* left_s, const T* right_s, T* z_scale) {       \
    const dod::StoredRotations<T> stored{*n,     first,   last,    left_c, right_c,             \
                                         left_s, right_s, z_scale, true};                       \
    dod::apply_stored(*count, stored, *ilq, {q, *n, *n, *ldq}, *ilz, {z, *n, *n, *ldz});        \
  }
DOD_FOR_EACH_COMPLEX_AND_REAL(EXPORT)
