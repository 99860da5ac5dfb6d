// General band matrices in full storage to real upper bidiagonal form, B = Q^H A P. Threads sweep
// down the band one behind the other and keep the reflectors in the places that they clear, from
// where these multiply other matrices afterwards.
#include <dod/lapack.h>

#include "core/lapack/reflect.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/reduction_panel.hpp"
#include "src/lapack/short_reflectors.hpp"
#include "src/lapack/sweeps.hpp"

namespace dod {
namespace {

// Chases the band of a matrix in full storage to upper bidiagonal form, one row and column per
// sweep. Step 0 of a sweep clears the column below the diagonal and the row right of the
// superdiagonal; each later step clears the fill that the step before has pushed out of the band,
// width() places further down. The places so freed in the sweep's own column and row take its
// reflectors, which left() and right() hand out in groups. clear_outside() must run before the
// first step, and the groups are complete once the sweeps are done.
template <class T>
class BidiagonalSweeps {
 public:
  // tauq and taup have an element for each row and column; they get the factors of a sweep's first
  // reflectors. The others are only kept where keep_q and keep_p say so.
  BidiagonalSweeps(const Matrix<T>& a, int64_t kl, int64_t ku, T* tauq, T* taup, bool keep_q,
                   bool keep_p)
      : a_(a),
        kl_(std::min(kl, a.rows - 1)),
        width_(kl_ + std::min(ku, a.columns - 1)),
        tauq_(tauq),
        taup_(taup),
        keep_q_(keep_q),
        keep_p_(keep_p) {}

  int64_t width() const { return width_; }
  int64_t stride() const { return std::max<int64_t>(1, width_); }
  int64_t count() const {
    const int64_t least = std::min(a_.rows, a_.columns);
    // In a square matrix the last column has nothing below its diagonal and the last row nothing
    // to its right. Where kShortest is 2 a reflector of that lone element isn't needed, so the
    // last sweep drops out.
    return a_.rows == a_.columns && kShortest<T> == 2 ? least - 1 : least;
  }
  // A sweep goes on while rows remain that the step before has filled.
  int64_t steps(int64_t sweep) const {
    // Step k > 0 needs two rows from sweep + 1 + (k - 1) * width_ + kl_ on, and two columns, as
    // one column alone has got no fill. With 10 x 10, kl = 1 and ku = 2, sweep 0 has left = 6 and
    // 2 + 6 / 3 = 4 steps; the last works on rows 8 and 9 of column 7.
    const int64_t left = std::min(a_.rows - kl_, a_.columns) - sweep - 3;
    return left < 0 || width_ <= 1 ? 1 : 2 + left / width_;
  }

  // What lies outside the band gets the fill, and keeps reflectors.
  void clear_outside(int64_t ku) const {
    // Kept reflectors spread over the whole length of their row or column, and places where none
    // is made must read as zero. Without them it's enough to clear what the fill can reach, which
    // stays less than two widths away from the diagonal.
    const bool all = keep_q_ || keep_p_;
    const int64_t reach = 2 * stride();  // a diagonal alone also gets its neighbour
    for (int64_t j = 0; j < a_.columns; ++j) {
      const int64_t top = all ? 0 : std::max<int64_t>(0, j - reach);
      // ku comes here as the caller gave it, so above can be negative. It is then not greater than
      // top, and nothing is filled.
      const int64_t above = std::min(a_.rows, j - ku), below = j + kl_ + 1;
      const int64_t bottom = all ? a_.rows : std::min(a_.rows, j + reach + 1);
      if (above > top) std::fill(a_.at(top, j), a_.at(above, j), T{});
      if (bottom > below) std::fill(a_.at(below, j), a_.at(bottom, j), T{});
    }
  }

  // One element is left of a column, on the diagonal in the first step, and one of a row. work has
  // 2 * width() elements.
  void step(int64_t sweep, int64_t k, T* work) const {
    const int64_t m = a_.rows, n = a_.columns;
    // From step 1 on, the element left of the column lies kl_ below the diagonal and that of the
    // row at the upper edge of the band, so both are inside it. With kl = 1 and ku = 2, step 1 of
    // sweep 0 leaves (2, 1) and (2, 4).
    const int64_t column = k == 0 ? sweep : sweep + 1 + (k - 1) * width_;
    const int64_t top = k == 0 ? sweep : column + kl_, left = sweep + 1 + k * width_;
    const Range rows{top, std::min(k == 0 ? kl_ + 1 : width_, m - top)};
    const Range columns{left, std::min(width_, n - left)};
    // A single element gets a reflector in step 0 at most, where it stays on the bidiagonal. Later
    // steps clear fill, and one element has none beside it.
    const int64_t least = k == 0 ? kShortest<T> : 2;
    if (rows.length >= least) reduce_column(sweep, k, rows, column, columns.end());
    if (columns.length >= least) {
      // The last of these columns reaches kl_ rows below the diagonal. This is also where the rows
      // of the next step end, so that the next column reflector finds the whole fill that this row
      // reflector makes.
      const int64_t bottom = std::min(m, left + width_ + kl_);
      reduce_row(sweep, k, columns, top, {top + 1, bottom - top - 1}, work);
    }
  }

  int64_t groups() const { return (count() + together_ - 1) / together_; }
  // The reflectors of a sweep lie end to end in its column: the first has kl_ + 1 rows from the
  // diagonal on, the others have width_. With kl = 1 and ku = 2 those of sweep 0 take rows 0 to 1,
  // 2 to 4, 5 to 7 and so on.
  ShortReflectors<T> left(int64_t group) const {
    const int64_t first = group * together_, order = a_.rows - first, sweeps = sweeps_of(group);
    return {first,        order,    sweeps,
            kl_ + 1,      stride(), Operand<T>(a_.block({first, order}, {first, sweeps})),
            tauq_ + first};
  }
  // Row reflectors begin one column right of the diagonal, hence first is one more than the
  // group's first sweep. They lie along rows, and transposing the block turns them into columns as
  // left() has them.
  ShortReflectors<T> right(int64_t group) const {
    const int64_t first = group * together_ + 1, order = a_.columns - first;
    return {
        first,        order,    sweeps_of(group),
        stride(),     stride(), transposed(a_.block({first - 1, sweeps_of(group)}, {first, order})),
        taup_ + first};
  }

 private:
  // The last group takes the sweeps that remain: 10 sweeps in groups of 4 give 4, 4 and 2.
  int64_t sweeps_of(int64_t group) const {
    return std::min(together_, count() - group * together_);
  }

  void reduce_column(int64_t sweep, int64_t k, Range rows, int64_t column, int64_t end) const {
    T* const v = a_.at(rows.start, column);
    T tau;
    const Real<T> beta = make_reflector(rows.length, v, 0, &tau);
    reflect_left({tau, v}, a_.block(rows, {column + 1, end - column - 1}));
    if (k == 0) {
      // The diagonal element is needed for beta, so the first factor has to go elsewhere. The rest
      // of v stays where it is, below the diagonal.
      tauq_[rows.start] = tau;
    } else {
      // The copy must be taken before v is cleared. The factor replaces the first element of the
      // vector, since tauq_ has room for first reflectors alone.
      if (keep_q_) {
        T* const kept = a_.at(rows.start, sweep);
        std::copy_n(v, rows.length, kept);
        *kept = tau;
      }
      // The next sweep works on this column again and has to find zeros below the one element that
      // is left.
      std::fill_n(v, rows.length, T{});
    }
    *v = beta;
  }

  void reduce_row(int64_t sweep, int64_t k, Range columns, int64_t row, Range below,
                  T* work) const {
    // A row's elements lie a_.ld apart, so the reflector is made from a contiguous conjugated
    // copy. The two halves of work are the vector and the products with it.
    T *const v = work, *const product = work + width_, *const place = a_.at(row, columns.start);
    copy_conjugated(columns.length, place, a_.ld, v);
    T tau;
    const Real<T> beta = make_reflector(columns.length, v, 0, &tau);
    // product holds width_ elements, but up to 2 * width_ rows lie below, so they are done in
    // pieces. A width_ of 0 would never end this loop; step() doesn't come here then, as the row
    // has no columns.
    for (int64_t done = 0; done < below.length; done += width_) {
      const Range some{below.start + done, std::min(width_, below.length - done)};
      reflect_right({tau, v}, a_.block(some, columns), product);
    }
    if (k == 0) {
      taup_[columns.start] = tau;
    } else {
      for (int64_t j = 0; j < columns.length; ++j) place[j * a_.ld] = T{};
      if (keep_p_) *a_.at(sweep, columns.start) = tau;
    }
    // In step 0 kept and place are the same, and element 0 is left for beta. In later steps
    // element 0 of kept already has the factor. Both cases therefore begin with element 1.
    if (k == 0 || keep_p_) {
      T* const kept = a_.at(sweep, columns.start);
      for (int64_t j = 1; j < columns.length; ++j) kept[j * a_.ld] = v[j];
    }
    *place = beta;
  }

  Matrix<T> a_;
  // The order of these members matters: width_ is computed from kl_, and together_ from width_.
  int64_t kl_, width_, together_ = sweeps_together(width_);
  T *tauq_, *taup_;
  bool keep_q_, keep_p_;
};

// What the caller wants of Q and P^H, and how.
template <class T>
struct Targets {
  bool q, pt;
  bool forward;  // Q from the right and P^H from the left
  Matrix<T> of_q, of_pt, of_c;
};

// Two arrays of factors as long as the longer side, then a vector and a product for one thread: 6
// x 4 with kl + ku = 3 takes 2 * (6 + 3) = 18 elements.
int64_t least_room(int64_t m, int64_t n, int64_t width) { return 2 * (std::max(m, n) + width); }

template <class T>
void gbbrdm(const Matrix<T>& a, int64_t kl, int64_t ku, const Targets<T>& targets, T* work) {
  const int64_t m = a.rows, n = a.columns, longest = std::max(m, n);
  const bool with_c = !targets.of_c.empty();
  // A row or column too short for a reflector leaves its factor untouched, and zero makes it the
  // identity when the sweeps are multiplied.
  std::fill_n(work, 2 * longest, T{});
  const BidiagonalSweeps<T> band(a, kl, ku, work, work + longest, targets.q || with_c, targets.pt);
  band.clear_outside(ku);
  const int threads =
      Sweeps::threads_for_each(8 * double(std::min(m, n)) * double(band.width()) * kParts<T>);
  Sweeps(band.count())
      .run(
          threads, 2 * band.width(), work + 2 * longest,
          [&](int64_t sweep) { return band.steps(sweep); },
          [&](int64_t sweep, int64_t k, T* own) { band.step(sweep, k, own); });

  const auto left = [&](int64_t group) { return band.left(group); };
  const auto right = [&](int64_t group) { return band.right(group); };
  const Side side = targets.forward ? Side::kRight : Side::kLeft;
  // These products read the factors from work and the vectors from a, so they have to come before
  // the diagonals are written to work.
  if (targets.q) multiply_by_sweeps(side, targets.of_q, band.groups(), left);
  if (targets.pt) multiply_by_sweeps(other(side), targets.of_pt, band.groups(), right);
  if (with_c) multiply_by_sweeps(Side::kLeft, targets.of_c, band.groups(), left);

  // The result takes the place of the factors: n diagonal elements, then n - 1 above the diagonal.
  // For m < n the rows that don't exist give zeros.
  for (int64_t j = 0; j < n; ++j) work[j] = j < m ? a(j, j) : T{};
  for (int64_t j = 0; j + 1 < n; ++j) work[n + j] = j < m ? a(j, j + 1) : T{};
}

}  // namespace
}  // namespace dod

// The positions reported don't count orient, so an invalid m gives -2. C takes part only if ldc is
// at least m; with a smaller one it is passed with no columns and gbbrdm() skips it.
#define EXPORT(p, T)                                                                              \
  void dod_lapack_##p##gbbrdm(const char* vect, const int64_t* orient, const int64_t* m,          \
                              const int64_t* n, const int64_t* ncc, const int64_t* kl,            \
                              const int64_t* ku, T* a, const int64_t* lda, T* q,                  \
                              const int64_t* ldq, T* pt, const int64_t* ldpt, T* c,               \
                              const int64_t* ldc, T* work, const int64_t* lwork, int64_t* info) { \
    const bool with_q = dod::is_one_of("BQ", *vect), with_pt = dod::is_one_of("BP", *vect);       \
    *info = dod::check_arguments(                                                                 \
        #p "gbbrdm", {{1, dod::is_one_of("BQPN", *vect)},                                         \
                      {2, *m >= 0},                                                               \
                      {3, *n >= 0},                                                               \
                      {4, *ncc >= 0},                                                             \
                      {5, *kl >= 0},                                                              \
                      {6, *ku >= 0},                                                              \
                      {8, *lda >= *m},                                                            \
                      {10, *ldq >= (with_q ? std::max<int64_t>(1, *m) : 1)},                      \
                      {12, *ldpt >= (with_pt ? std::max<int64_t>(1, *n) : 1)},                    \
                      {14, *ldc >= 1},                                                            \
                      {16, *lwork >= dod::least_room(*m, *n, *kl + *ku) || *lwork == -1}});       \
    if (*info || *m == 0 || *n == 0) return;                                                      \
    if (*lwork == -1) {                                                                           \
      *work = dod::as_work_size<T>(dod::least_room(*m, *n, *kl + *ku));                           \
      return;                                                                                     \
    }                                                                                             \
    dod::gbbrdm<T>({a, *m, *n, *lda}, *kl, *ku,                                                   \
                   {with_q,                                                                       \
                    with_pt,                                                                      \
                    *orient > 0,                                                                  \
                    {q, *m, *m, *ldq},                                                            \
                    {pt, *n, *n, *ldpt},                                                          \
                    {c, *m, *ldc >= *m ? *ncc : 0, *ldc}},                                        \
                   work);                                                                         \
  }
DOD_FOR_EACH_TYPE(EXPORT)
