// The reduction of a pair of matrices to Hessenberg and triangular form.
#include <dod/lapack.h>

#include <atomic>

#include "src/lapack/arguments.hpp"
#include "src/lapack/rotations.hpp"
#include "src/service/crew.hpp"

namespace dod {
namespace {

// Column by column, rotations from the left bring A to Hessenberg form, and rotations from the
// right make B a triangle again. A's next column needs all of those from the right. What the left
// does to later columns of A, and both to Q and Z, waits until a panel of columns is done.
template <class T>
class PairReduction {
 public:
  // rows: those to reduce. Null when memory is short.
  PairReduction(Range rows, const Matrix<T>& a, const Matrix<T>& b)
      : rows_(rows), a_(a), b_(b), n_(a.rows), rotations_(n_, 2 * kPanel) {}
  explicit operator bool() const { return bool(rotations_); }

  // q and z are null matrices where they aren't wanted.
  void run(int threads, const Matrix<T>& q, const Matrix<T>& z) {
    for (int64_t start = rows_.start, end = rows_.end() - 2; start < end; start += kPanel) {
      panel_ = {start, std::min(kPanel, end - start)};
      const auto reduce = [this](auto&& crew) {
        for (int64_t j = 0; j < panel_.length; ++j) reduce_column(crew, j);
      };
      if (!Crew::run(threads, reduce)) reduce(OneWorker());
      const auto left = [this](int64_t j) { return this->left(j); };
      const auto right = [this](int64_t j) { return this->right(j); };
      const Matrix<T> behind = a_.columns_of({panel_.end(), n_ - panel_.end()});
      turn_all(Side::kLeft, panel_.length, left, behind, threads);
      turn_all(Side::kRight, panel_.length, left, q, threads);
      turn_all(Side::kRight, panel_.length, right, z, threads);
    }
  }

 private:
  static constexpr int64_t kPanel = GatheredRotations<T>::kMost;
  // Columns that a thread turns together, rows that it takes at a time, planes after which it hears
  // of new rotations, and those after which all meet.
  static constexpr int64_t kColumns = 8, kRows = 64, kPlanes = 32, kPart = 256;

  // Those that clear column j of the panel, and those that clear B's subdiagonal again.
  RotationSequence<T> left(int64_t j) const { return rotations_.get(j, planes(j), false, false); }
  RotationSequence<T> right(int64_t j) const {
    return rotations_.get(kPanel + j, planes(j), false, true);
  }
  Range planes(int64_t j) const {
    const int64_t first = panel_.start + j + 1;
    return {first, rows_.end() - 1 - first};
  }

  template <class Crew>
  void reduce_column(Crew& crew, int64_t j) {
    const RotationSequence<T> left = this->left(j);
    const int64_t column = panel_.start + j;
    for (int64_t k = 0; k < j; ++k) turn_rows(this->left(k), a_.columns_of({column, 1}));
    for (int64_t turn = 0; turn < left.planes.length; ++turn) {
      const int64_t i = left.plane(turn);
      rotations_.make(j, i, a_(i, column), a_(i + 1, column));
    }
    crew.each([&](Worker me) {
      for (int64_t k = column + 1 + me.index * kColumns; k < n_; k += me.size * kColumns) {
        // Below the diagonal the rotations meet zeros only.
        const Range some{k, std::min(kColumns, n_ - k)};
        turn_rows(left.within({0, some.end()}), b_.columns_of(some));
      }
    });
    each_few_planes(left.planes, kPart, [&](Range part) { repair_triangle(crew, j, part); });
  }

  // Clears B's subdiagonal in a part of the planes. The leader makes the rotations, for which it
  // needs the rows beside the diagonal only; the others follow it through the rows above and A.
  template <class Crew>
  void repair_triangle(Crew& crew, int64_t j, Range part) {
    const RotationSequence<T> right = this->right(j);
    std::atomic<int64_t> made{part.end()}, next{0};
    const auto follow = [&](const Matrix<T>& x) {
      each_few_planes(part, kPlanes, [&](Range planes) {
        spin_until([&] { return made.load(std::memory_order_acquire) <= planes.start; });
        turn_columns(right.within(planes), x);
      });
    };
    crew.each([&](Worker me) {
      if (me.index == 0) make_right(j, part, made);
      int64_t index = 0, mine = next.fetch_add(1, std::memory_order_relaxed);
      const auto share = [&](const Matrix<T>& x) {
        each_few_vectors(Side::kRight, x, kRows, [&](const Matrix<T>& some) {
          if (index++ != mine) return;
          follow(some);
          mine = next.fetch_add(1, std::memory_order_relaxed);
        });
      };
      share(b_.rows_of({0, part.start + 1}));
      share(a_.rows_of({0, rows_.end()}));
    });
  }

  // From the last planes to the first.
  template <class Work>
  static void each_few_planes(Range planes, int64_t few, Work work) {
    for (int64_t end = planes.end(); end > planes.start; end -= few) {
      const int64_t start = std::max(planes.start, end - few);
      work(Range{start, end - start});
    }
  }

  // Tells of the first plane whose rotation is made.
  void make_right(int64_t j, Range part, std::atomic<int64_t>& made) {
    const RotationSequence<T> right = this->right(j);
    each_few_planes(part, kPlanes, [&](Range planes) {
      // What is next to the diagonal has to be up to date for every rotation, the rows above only
      // for the next planes.
      const Range beside{planes.start + 1, planes.length};
      for (int64_t i = planes.end() - 1; i >= planes.start; --i) {
        rotations_.make(kPanel + j, i, b_(i + 1, i + 1), b_(i + 1, i));
        turn_columns(right.within({i, 1}), b_.rows_of(common_part(beside, {0, i + 1})));
      }
      made.store(planes.start, std::memory_order_release);
      turn_columns(right.within(planes), b_.rows_of({part.start + 1, planes.start - part.start}));
    });
  }

  Range rows_, panel_{};
  Matrix<T> a_, b_;
  int64_t n_;
  RotationStore<T> rotations_;
};

template <class T>
int64_t gghrd(const RoutineName& name, char compq, char compz, int64_t ilo, int64_t ihi,
              const Matrix<T>& a, const Matrix<T>& b, const Matrix<T>& q, const Matrix<T>& z) {
  const int64_t n = a.rows, least = std::max<int64_t>(1, n);
  const bool wantq = !is_letter(compq, 'N'), wantz = !is_letter(compz, 'N');
  if (const int64_t info = check_arguments(name, {{1, is_one_of("NVI", compq)},
                                                  {2, is_one_of("NVI", compz)},
                                                  {3, n >= 0},
                                                  {4, ilo >= 1},
                                                  {5, ihi <= n && ihi >= ilo - 1},
                                                  {7, a.ld >= least},
                                                  {9, b.ld >= least},
                                                  {11, q.ld >= (wantq ? least : 1)},
                                                  {13, z.ld >= (wantz ? least : 1)}})) {
    return info;
  }
  constexpr int64_t kLeast = 16;
  const int64_t reduced = ihi - ilo + 1;
  if (reduced >= kLeast) {
    // They meet a few times for each column.
    const int threads = choose_for_long(
        [=] { return threads_for({.multiplications = double(reduced) * double(reduced)}); });
    PairReduction<T> reduction({ilo - 1, reduced}, a, b);
    if (reduction) {
      if (is_letter(compq, 'I')) set_identity(q);
      if (is_letter(compz, 'I')) set_identity(z);
      Lapack<T>::laset('L', n - 1, n - 1, T{}, T{}, b.data + 1, b.ld);
      reduction.run(threads, wantq ? q : Matrix<T>{}, wantz ? z : Matrix<T>{});
      return 0;
    }
  }
  return Lapack<T>::gghrd(compq, compz, n, ilo, ihi, a.data, a.ld, b.data, b.ld, q.data, q.ld,
                          z.data, z.ld);
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T, R)                                                                        \
  void dod_lapack_##p##gghrd(const char* compq, const char* compz, const int64_t* n,           \
                             const int64_t* ilo, const int64_t* ihi, T* a, const int64_t* lda, \
                             T* b, const int64_t* ldb, T* q, const int64_t* ldq, T* z,         \
                             const int64_t* ldz, int64_t* info) {                              \
    *info = dod::gghrd<T>(#p "gghrd", *compq, *compz, *ilo, *ihi, {a, *n, *n, *lda},           \
                          {b, *n, *n, *ldb}, {q, *n, *n, *ldq}, {z, *n, *n, *ldz});            \
  }                                                                                            \
  void dod_lapack_##p##gghrd_applycr(                                                          \
      int64_t* count, const int64_t* n, const int64_t* ilq, T* q, const int64_t* ldq,          \
      const int64_t* ilz, T* z, const int64_t* ldz, const int64_t* first, const int64_t* last, \
      const R* left_c, const R* right_c, const T* left_s, const T* right_s, T* z_scale) {      \
    /* Row j has the rotation of the column before and column j. */                            \
    const dod::StoredRotations<T> stored{                                                      \
        *n, first, last, left_c + 1, right_c + 1, left_s + 1, right_s + 1, z_scale, false};    \
    dod::apply_stored(*count, stored, *ilq, {q, *n, *n, *ldq}, *ilz, {z, *n, *n, *ldz});       \
  }
DOD_FOR_EACH_COMPLEX_AND_REAL(EXPORT)
