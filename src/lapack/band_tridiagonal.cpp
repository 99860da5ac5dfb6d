// Symmetric and Hermitian band matrices to real tridiagonal form, T = Q^H A Q. Threads sweep down
// the band one behind the other; the reflectors are kept, and multiply Q afterwards.
#include <dod/lapack.h>

#include "core/lapack/reflect.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/reduction_panel.hpp"
#include "src/lapack/short_reflectors.hpp"
#include "src/lapack/sweeps.hpp"

namespace dod {
namespace {

// A lower triangle stored as a band, where each column begins with its diagonal. Along a row and
// along a column of the matrix elements lie equally far apart, as in full storage.
template <class T>
struct Band {
  // Cut to n - 1, so a matrix of order 1 has width 0. steps() divides by it, which works because
  // sweeps() is 0 in that case.
  int64_t n, width;  // fewer off-diagonals than n
  // A leading dimension of ldab - 1 moves each column up by one more row, so that (i, j) lies i -
  // j below the top of column j. With ldab = 6, (3, 1) is at 3 + 5 = 8, two below the diagonal at
  // 6. A place with i < j belongs to the column before, so nothing may be written above the
  // diagonal.
  Matrix<T> a;       // element (i, j) for i >= j; there is room for 2 * width - 1 of them below

  Band(T* ab, int64_t n, int64_t off_diagonals, int64_t ldab)
      : n(n), width(std::min(off_diagonals, n - 1)), a{ab, n, n, ldab - 1} {}

  // One complex off-diagonal becomes real in a single sweep.
  int64_t sweeps() const {
    // With kShortest 2 a width of 1 is tridiagonal already. With kShortest 1 its single sweep
    // takes the elements one by one down the whole matrix.
    return width < kShortest<T> ? 0 : width == 1 ? 1 : std::max<int64_t>(0, n - kShortest<T>);
  }
  // Step k starts at row sweep + 1 + k * width and needs kShortest rows. For n = 10, width 3 and
  // kShortest 2, sweep 0 has 7 / 3 + 1 = 3 steps, from rows 1, 4 and 7.
  int64_t steps(int64_t sweep) const { return (n - kShortest<T> - sweep - 1) / width + 1; }

  void clear_outside() const {
    // The steps fill up to width - 1 elements below the band in a column and count on zeros there.
    // Near the end fewer rows are left.
    for (int64_t j = 0; j + width + 1 < n; ++j) {
      std::fill_n(a.at(j + width + 1, j), std::min(width - 1, n - j - width - 1), T{});
    }
  }

  // Leaves one element below the diagonal in a column: the first step in the sweep's own, the
  // others in those that the step before has filled. keep(rows, h) gets the reflector of the rows.
  template <class Keep>
  void step(int64_t sweep, int64_t k, T* work, const Keep& keep) const {
    // The column to clear is the first that the previous step has filled. Its other columns keep
    // their fill until later sweeps get to them.
    const int64_t top = sweep + 1 + k * width, column = k == 0 ? sweep : top - width;
    const Range rows{top, std::min(width, n - top)};
    const Range below{rows.end(), std::min(width, n - rows.end())};
    T* const v = a.at(top, column);
    T tau;
    const Real<T> beta = make_reflector(rows.length, v, 0, &tau);
    const Reflector<T> h{tau, v};
    // v lies in the band itself. keep() and the three products have to read it before it gives way
    // to beta and zeros.
    keep(rows, h);
    // In step 0 there are no columns between the cleared one and the diagonal block, so this block
    // is empty; in later steps it has width - 1 columns.
    reflect_left(h, a.block(rows, {column + 1, top - column - 1}));
    reflect_both(h, a.block(rows, rows), work);
    // Here the fill arises: the block below was a triangle and becomes full, down to 2 * width - 1
    // below the diagonal. The next step clears its first column.
    reflect_right(h, a.block(below, rows), work);
    std::fill_n(v, rows.length, T{});
    *v = beta;
  }
};

// An upper triangle, whose diagonal ends the columns of the band, as a lower one in the same place.
template <class T>
void turn_upper(T* ab, int64_t n, int64_t off_diagonals, int64_t ldab) {
  const Conjugation<T> conjugate(true);
  // The diagonal is row 2 * off_diagonals - 1 of the band, the last one that the reduction needs;
  // with no off-diagonals it is row 0.
  T* const diagonal = ab + std::max<int64_t>(0, 2 * off_diagonals - 1);
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t k = 0; k <= std::min(off_diagonals, n - 1 - j); ++k) {
      // Element (j, j + k) goes to (j + k, j). Doing it in place relies on both loops going up:
      // the off-diagonals in column j were read for earlier columns, and its diagonal is read at k
      // = 0, before a write can reach it. With 2 off-diagonals and ldab = 4, ab[6] goes to ab[1]
      // for j = 0 and k = 1.
      ab[k + j * ldab] = conjugate(diagonal[(j + k) * ldab - k]);
    }
  }
}

// The reflectors of all sweeps.
template <class T>
class KeptReflectors {
 public:
  explicit KeptReflectors(const Band<T>& band) : band_(band) {}

  int64_t size() const { return start(groups()); }
  // Rounded up, so the last group may have fewer sweeps; size() still counts whole columns for it.
  int64_t groups() const { return (band_.sweeps() + together_ - 1) / together_; }

  void keep(T* room, int64_t sweep, Range rows, const Reflector<T>& h) const {
    const int64_t group = sweep / together_, first = group * together_ + 1;
    // A sweep has one column in its group, and its reflectors lie there at the rows they act on.
    // Steps of a sweep have different rows, so threads write to different places and need no lock.
    T* const to = room + start(group) + sweep % together_ * (band_.n - first) + rows.start - first;
    std::copy_n(h.v, rows.length, to);
    *to = h.tau;
  }

  ShortReflectors<T> group(const T* room, int64_t group) const {
    // Row 0 isn't touched by a reflector, so group 0 starts at row 1. No separate factors are
    // passed, because keep() has put them in the first element of the vectors, even for the first
    // step.
    const int64_t first = group * together_ + 1, order = band_.n - first;
    const int64_t sweeps = std::min(together_, band_.sweeps() - first + 1);
    return {first,       order,       sweeps,
            band_.width, band_.width, Matrix<const T>{room + start(group), order, sweeps, order},
            nullptr};
  }

 private:
  Band<T> band_;
  // Computed from band_, which therefore has to be declared before it.
  int64_t together_ = sweeps_together(band_.width);

  // Each group has one column for a sweep, as long as what is left of the matrix.
  int64_t start(int64_t group) const {
    // The sum of together_ * (n - 1 - g * together_) over the groups g before this one. With n =
    // 10 and together_ = 4 the groups start at 0 and 36, and two of them take 36 + 20 = 56
    // elements.
    return together_ * (group * (band_.n - 1) - together_ * group * (group - 1) / 2);
  }
};

// work has band.width elements.
template <class T, class Keep>
void run_sweeps(const Band<T>& band, int threads, T* work, const Keep& keep) {
  // Besides saving work this keeps a width of 0 away from steps().
  if (band.sweeps() == 0) return;
  // What lies below the band may be anything, such as the remains of an upper triangle after
  // turn_upper().
  band.clear_outside();
  Sweeps(band.sweeps())
      .run(
          threads, band.width, work, [&](int64_t sweep) { return band.steps(sweep); },
          [&](int64_t sweep, int64_t k, T* own) {
            band.step(sweep, k, own,
                      [&](Range rows, const Reflector<T>& h) { keep(sweep, rows, h); });
          });
}

template <class T>
int threads_for_sweeps(const Band<T>& band) {
  return Sweeps::threads_for_each(6 * double(band.n) * double(band.width) * kParts<T>);
}

template <class T>
void reduce(const Band<T>& band, T* work) {
  run_sweeps(band, threads_for_sweeps(band), work, [](int64_t, Range, const Reflector<T>&) {});
}

// The same with Q. Without memory for the reflectors, each one multiplies Q at once.
template <class T>
void reduce(const Band<T>& band, const Matrix<T>& q, bool identity, T* work, int64_t lwork) {
  // Q begins as the identity if the caller wants Q itself; otherwise the reflectors multiply the
  // matrix that q already has.
  if (identity) {
    const double bytes = double(q.rows) * double(q.columns) * sizeof(T);
    split(q.columns, threads_for({.bytes = bytes}), [&](Slice columns) {
      set_columns(Part::kAll, q.rows, columns, T(0), T(1), q.data, q.ld);
    });
  }
  const KeptReflectors<T> kept(band);
  // The reflectors come first in the room, the sweeps' own scratch space follows them.
  const WorkSpace<T> room(work, lwork, kept.size() + band.width);
  T* const reflectors = room.get();
  if (!reflectors) {
    // One thread, since the reflectors now change Q in the order in which they are made and share
    // work. That work also serves the band is no conflict: keep() runs within a step before the
    // band's products use it.
    return run_sweeps(band, 1, work, [&](int64_t, Range rows, const Reflector<T>& h) {
      reflect_right(h, q.columns_of(rows), work);
    });
  }
  run_sweeps(band, threads_for_sweeps(band), reflectors + kept.size(),
             [&](int64_t sweep, Range rows, const Reflector<T>& h) {
               kept.keep(reflectors, sweep, rows, h);
             });
  // This has to wait for the last sweep, since a group takes in the reflectors of several whole
  // sweeps.
  multiply_by_sweeps(
      Side::kRight, q, kept.groups(), [&](int64_t group) { return kept.group(reflectors, group); },
      identity);
}

// Calls reduce(band) on the lower band and returns the two diagonals that it leaves.
template <class T, class Reduce>
void to_tridiagonal(char uplo, int64_t n, int64_t off_diagonals, T* ab, int64_t ldab, Real<T>* d,
                    Real<T>* e, const Reduce& reduce) {
  if (triangle_of(uplo) == Triangle::kUpper) turn_upper(ab, n, off_diagonals, ldab);
  const Band<T> band(ab, n, off_diagonals, ldab);
  reduce(band);
  for (int64_t j = 0; j < n; ++j) d[j] = std::real(band.a(j, j));
  // Without off-diagonals the place below a diagonal element needn't be part of its column: with
  // ldab = 1 it is the next diagonal element. So e is set to 0 instead of being read.
  for (int64_t j = 0; j + 1 < n; ++j) e[j] = band.width ? std::real(band.a(j + 1, j)) : 0;
}

// The result follows the current number of threads. If that grows between a query and the call,
// the room asked for before can be too small, and info becomes -9.
int64_t room_for_threads(int64_t off_diagonals) {
  return std::max(1, dod_serv_get_max_threads()) * off_diagonals;
}

template <class T>
void brdbm(char vect, char uplo, int64_t n, int64_t kd, T* ab, int64_t ldab, Real<T>* d, Real<T>* e,
           T* q, int64_t ldq, T* work, int64_t lwork) {
  const bool with_q = !is_letter(vect, 'N');
  // The band is set up here just for its sizes, and its elements aren't read. n = 0 is kept out
  // because it would give a negative width.
  const int64_t kept = with_q && n > 0 ? KeptReflectors<T>(Band<T>(ab, n, kd, ldab)).size() : 0;
  // This is the room with which the reflectors fit into work. The routine accepts less, n elements
  // with Q, and reduce() then has to find room elsewhere or go without.
  const T size = as_work_size<T>(std::max<int64_t>({1, with_q ? n : 0, kd + kept}));
  if (lwork != -1 && n > 0) {
    to_tridiagonal(uplo, n, kd, ab, ldab, d, e, [&](const Band<T>& band) {
      if (with_q) {
        reduce(band, {q, n, n, ldq}, is_letter(vect, 'V'), work, lwork);
      } else {
        reduce(band, work);
      }
    });
  }
  *work = size;
}

template <class T>
void brdbn(char uplo, int64_t n, int64_t kd, T* ab, int64_t ldab, Real<T>* d, Real<T>* e, T* work,
           int64_t lwork) {
  if (lwork != -1 && n > 0) {
    to_tridiagonal(uplo, n, kd, ab, ldab, d, e, [&](const Band<T>& band) { reduce(band, work); });
  }
  *work = as_work_size<T>(room_for_threads(kd));
}

// The first sweeps of a reduction. An upper triangle read backwards is a lower one.
template <class T>
void block_rfg(bool upper, int64_t n, int64_t nb, T* a, int64_t lda, const Matrix<T>& v, T* tau,
               T* work) {
  // So many columns at the end have no reflector. They get zero vectors and factors, so the output
  // is defined for n columns.
  const int64_t last = std::min(n, kParts<T> == 2 ? int64_t{1} : int64_t{2});
  const Range unused{n - last, last};
  set_columns(Part::kAll, v.rows, {0, last}, T{}, T{}, v.at(0, unused.start), v.ld);
  std::fill_n(tau + unused.start, last, T{});
  // Here the columns have 2 * nb + 1 rows, with an upper diagonal in the last. Reversing the whole
  // array takes (i, j) to (n - 1 - i, n - 1 - j), which is in the lower triangle. With n = 4, nb =
  // 2 and lda = 5, (0, 1) moves from 8 to 19 - 8 = 11, which is (3, 2).
  T* const end = a + 2 * nb + 1 + (n - 1) * lda;
  if (upper) std::reverse(a, end);
  const Band<T> band(a, n, nb, lda);
  if (nb == 1 && band.sweeps() == 0) {  // all reflectors are of one real element
    for (int64_t j = 0; j < unused.start; ++j) *v.at(0, j) = T(1), tau[j] = T{};
  }
  // The first nb sweeps are enough to give the columns of v before the unused ones a reflector:
  // sweep + k * nb takes each of those values once. It is also the reflector's first row less one,
  // so with nb = 3 step 2 of sweep 1 starts at row 8 and goes to column 7.
  for (int64_t sweep = 0; sweep < std::min(nb, band.sweeps()); ++sweep) {
    for (int64_t k = 0; k < band.steps(sweep); ++k) {
      band.step(sweep, k, work, [&](Range rows, const Reflector<T>& h) {
        T* const column = v.at(0, sweep + k * nb);
        // At the matrix's end a reflector is shorter than nb. The zeros fill up its column before
        // the reversal, so for an upper triangle they end up at the top.
        std::fill_n(std::copy_n(h.v, rows.length, column), nb - rows.length, T{});
        if (upper) std::reverse(column, column + nb);
        tau[sweep + k * nb] = h.tau;
      });
    }
  }
  // Puts the band back in the caller's order, now with the results of these sweeps.
  if (upper) std::reverse(a, end);
}

}  // namespace
}  // namespace dod

// ldab has to be at least 2 * kd, since the fill below the band needs as many rows again as the
// band, less one. rdbm reports an invalid argument through check_arguments(), while rdbn just
// returns its info.
#define EXPORT(p, T, R, sy)                                                                       \
  void dod_lapack_##p##sy##rdbm(const char* vect, const char* uplo, const int64_t* n,             \
                                const int64_t* kd, T* ab, const int64_t* ldab, R* d, R* e, T* q,  \
                                const int64_t* ldq, T* work, const int64_t* lwork,                \
                                int64_t* info) {                                                  \
    const bool with_q = dod::is_one_of("VU", *vect);                                              \
    *info = dod::check_arguments(                                                                 \
        #p #sy "rdb", {{1, dod::is_one_of("VUN", *vect)},                                         \
                       {2, dod::is_one_of("UL", *uplo)},                                          \
                       {3, *n >= 0},                                                              \
                       {4, *kd >= 0},                                                             \
                       {6, *ldab >= std::max<int64_t>(1, 2 * *kd)},                               \
                       {10, !with_q || *ldq >= std::max<int64_t>(1, *n)},                         \
                       {12, *lwork >= std::max<int64_t>(1, with_q ? *n : *kd) || *lwork == -1}}); \
    if (*info) return;                                                                            \
    dod::brdbm(*vect, *uplo, *n, *kd, ab, *ldab, d, e, q, *ldq, work, *lwork);                    \
  }                                                                                               \
  void dod_lapack_##p##sy##rdbn(const char* uplo, const int64_t* n, const int64_t* kd, T* ab,     \
                                const int64_t* ldab, R* d, R* e, T* work, const int64_t* lwork,   \
                                int64_t* info) {                                                  \
    *info = dod::first_invalid(                                                                   \
        {{1, dod::is_one_of("UL", *uplo)},                                                        \
         {2, *n >= 0},                                                                            \
         {3, *kd >= 0},                                                                           \
         {5, *ldab >= std::max<int64_t>(1, 2 * *kd)},                                             \
         {9, *lwork >= std::max<int64_t>(1, dod::room_for_threads(*kd)) || *lwork == -1}});       \
    if (*info) return;                                                                            \
    dod::brdbn(*uplo, *n, *kd, ab, *ldab, d, e, work, *lwork);                                    \
  }
EXPORT(s, float, float, sb)
EXPORT(d, double, double, sb)
EXPORT(c, dod_complex_float, float, hb)
EXPORT(z, dod_complex_double, double, hb)
#undef EXPORT

#define EXPORT(name, T)                                                                           \
  void dod_lapack_##name##_block_rfg(const char* uplo, const int64_t* n, const int64_t* nb, T* a, \
                                     const int64_t* lda, T* v, const int64_t* ldv, T* tau,        \
                                     T* work, const int64_t* lwork) {                             \
    if (*lwork == -1) {                                                                           \
      *work = dod::as_work_size<T>(*n);                                                           \
    } else if (*n > 0) {                                                                          \
      dod::block_rfg<T>(dod::is_letter(*uplo, 'U'), *n, *nb, a, *lda, {v, *nb, *n, *ldv}, tau,    \
                        work);                                                                    \
    }                                                                                             \
  }
EXPORT(dsytrd_sb2st, double)
EXPORT(zhetrd_hb2st, dod_complex_double)
