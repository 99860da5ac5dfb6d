// Solves with the factors of symmetric and Hermitian indefinite matrices in full and packed
// storage.
#include <dod/lapack.h>

#include "core/lapack/kernels.hpp"
#include "src/blas/threaded.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/indefinite_panel.hpp"
#include "src/lapack/right_hand_sides.hpp"

namespace dod {
namespace {

// The factors as a product P L D L^H P^T, or with U: each column of L with the interchanges that
// came after it, so that solves with triangles do the work.
template <class T, bool kHermitian, class Stored>
class OrderedFactors {
 public:
  // Without memory there is nothing in it.
  OrderedFactors(const Stored& a, const int64_t* ipiv)
      : a_(a),
        lower_(a.triangle == Triangle::kLower),
        l_(allocate<T>(a.n * a.n)),
        block_(allocate<int64_t>(a.n)),
        pivots_(allocate<int64_t>(a.n)) {
    // The loops below write to all three buffers, so a failed allocation ends here and the caller
    // has to test the object before it solves.
    if (!*this) return;
    // Goes upwards, because a negative entry is the second of a pair just when the one before it
    // was a first. Four negative entries in a row thus give 1, 2, 1, 2.
    for (int64_t j = 0; j < a.n; ++j) {
      const int64_t other = std::abs(ipiv[j]);
      const bool pair = ipiv[j] < 0;
      // For a lower triangle, ipiv = {1, -4, -4, 4} gives block_ = {0, 1, 2, 0} and pivots_ = {1,
      // 2, 4, 4}: the pair's second row was swapped with row 4, its first stays.
      block_[j] = !pair ? 0 : j > 0 && block_[j - 1] == 1 ? 2 : 1;
      // Of a pair only the column that was taken last has moved.
      pivots_[j] = pair && block_[j] == (lower_ ? 1 : 2) ? j + 1 : other;
    }
    constexpr int64_t kTogether = 16;
    const int threads = threads_for({.bytes = double(a.n) * double(a.n) * 2 * sizeof(T)});
    // Columns can be ordered at the same time, since each writes only to its own part of l_ and
    // reads block_ and pivots_, which are complete by now. For n = 100 there are 7 parts, the last
    // with 4 columns.
    run_parts((a.n + kTogether - 1) / kTogether, threads, [&](int64_t part) {
      const int64_t end = std::min((part + 1) * kTogether, a.n);
      for (int64_t j = part * kTogether; j < end; ++j) order_column(j);
    });
  }

  explicit operator bool() const { return l_ && block_ && pivots_; }

  // Undoes the product from left to right. Interchanges run in the order of the factorization,
  // first to last for L and last to first for U, and the closing ones run the other way. The
  // solves take the diagonal as ones, so the elements of D that were copied into l_ aren't read,
  // nor is the other triangle, which is left unset.
  void solve(const Matrix<T>& b) const {
    const Matrix<T> l{l_.get(), a_.n, a_.n, a_.n};
    interchange(b, lower_ ? 1 : -1);
    AllThreads::trsm(Side::kLeft, a_.triangle, Diagonal::kUnit, T(1), Operand<T>(l), b);
    divide(b);
    AllThreads::trsm(Side::kLeft, a_.triangle, Diagonal::kUnit, T(1),
                     Operand<T>(l, kHermitian ? kAdjoint<T> : Operation::kTransposed), b);
    interchange(b, lower_ ? -1 : 1);
  }

 private:
  // The factorization leaves earlier columns as they were when later rows are swapped. Here those
  // swaps are made up for, in the order in which they happened.
  void order_column(int64_t j) const {
    const Range rows = a_.rows(j);
    T* const column = l_.get() + j * a_.n;
    std::copy_n(a_.column(j) + rows.start, rows.length, column + rows.start);
    if (lower_) {
      // This element belongs to D, not to L. The swap of the pair's second row came before its
      // columns were computed, so the swaps start behind the pair.
      if (block_[j] == 1) column[j + 1] = T{};
      for (int64_t i = j + (block_[j] == 1 ? 2 : 1); i < a_.n; ++i) {
        std::swap(column[i], column[pivots_[i] - 1]);
      }
    } else {
      // The mirror image: columns were taken from the last to the first, so the later swaps are
      // those of smaller indices, and the pair's partner is the column before.
      if (block_[j] == 2) column[j - 1] = T{};
      for (int64_t i = j - (block_[j] == 2 ? 2 : 1); i >= 0; --i) {
        std::swap(column[i], column[pivots_[i] - 1]);
      }
    }
  }

  // Shares the right-hand sides.
  template <class Work>
  void each_side(const Matrix<T>& b, Work work) const {
    // Each thread gets whole columns of b, which don't depend on each other, so the work needs no
    // order between threads.
    split(b.columns, threads_for({.bytes = double(b.rows) * double(b.columns) * 2 * sizeof(T)}),
          [&](Slice some) { work(b.columns_of(some)); });
  }

  // pivots_ counts rows from 1, as laswp expects, and a row that stays names itself. A direction
  // of -1 takes the interchanges from the last to the first.
  void interchange(const Matrix<T>& b, int64_t direction) const {
    each_side(b, [&](const Matrix<T>& mine) {
      Lapack<T>::laswp(mine.columns, mine.data, mine.ld, 1, a_.n, pivots_.get(), direction);
    });
  }

  // Solves with D.
  void divide(const Matrix<T>& b) const {
    // The two elements off the diagonal of a pair are conjugates in a Hermitian matrix and equal
    // in a symmetric one.
    const Conjugation<T> adjoint(kHermitian);
    each_side(b, [&](const Matrix<T>& mine) {
      for (int64_t i = 0; i < a_.n; ++i) {
        // D is read from the caller's factors, as l_ has zeros in place of the pairs' elements off
        // the diagonal.
        const T first = a_.column(i)[i];
        if (block_[i] == 0) {
          for (int64_t j = 0; j < mine.columns; ++j) mine(i, j) /= first;
          continue;
        }
        // The element above the diagonal is what both rows are divided by: it is the largest.
        const T above = lower_ ? adjoint(a_.column(i)[i + 1]) : a_.column(i + 1)[i];
        // Dividing the rows by above and its adjoint leaves p x + y = r and x + q y = s. With the
        // diagonal 1 and 2, above = 2 and the right-hand side 5 and 6, p = 0.5, q = 1, scale = -2,
        // r = 2.5 and s = 3, which gives x = 1 and y = 2.
        const T p = first / above, q = a_.column(i + 1)[i + 1] / adjoint(above);
        const T scale = T(1) / (p * q - T(1));
        for (int64_t j = 0; j < mine.columns; ++j) {
          // Both rows are read before either is written, since each result needs both.
          const T r = mine(i, j) / above, s = mine(i + 1, j) / adjoint(above);
          mine(i, j) = scale * (q * r - s);
          mine(i + 1, j) = scale * (p * s - r);
        }
        // The pair's second row is done too, so the loop must step over it.
        ++i;
      }
    });
  }

  // Refers to the caller's elements, which have to stay in place until the solve is over.
  Stored a_;
  bool lower_;
  // Full storage of order n even for packed factors, so that trsm can work on it.
  Buffer<T> l_;
  Buffer<int64_t> block_;  // 0: a block of one column, 1 and 2: the columns of a pair
  // The row, counted from 1, that each row was swapped with.
  Buffer<int64_t> pivots_;
};

template <bool kHermitian, class T, class Stored, class Kernel>
void solve(const Stored& a, const int64_t* ipiv, const Matrix<T>& b, Kernel kernel) {
  // From so many right-hand sides on the solves with triangles make up for the copy: few, once a
  // thread's cache can't hold the matrix for the kernel.
  constexpr int64_t kCache = 1 << 19, kOrderPays = 8, kOrderPaysInCache = 64;
  // In double precision order 256 takes just 1 << 19 bytes and still counts as in cache, so it
  // needs 64 right-hand sides to be ordered; order 257 needs 8.
  const bool in_cache = a.n * a.n * int64_t(sizeof(T)) <= kCache;
  if (b.columns >= (in_cache ? kOrderPaysInCache : kOrderPays)) {
    if (const OrderedFactors<T, kHermitian, Stored> factors(a, ipiv); factors) {
      return factors.solve(b);
    }
  }
  // Taken for few right-hand sides and also when the ordered copy finds no memory. The kernel
  // reads the factors as they are stored.
  share_right_hand_sides(b.columns, a.n * a.n, kernel);
}

}  // namespace
}  // namespace dod

// The numbers are the places of the arguments: packed storage has no lda, so ldb is the 7th there
// and the 8th in full storage. The kernel's lambda gets a range of right-hand sides and moves b on
// by first columns.
#define EXPORT(p, T, sy, sp, hermitian)                                                           \
  void dod_lapack_##p##sy##trs(const char* uplo, const int64_t* n, const int64_t* nrhs,           \
                               const T* a, const int64_t* lda, const int64_t* ipiv, T* b,         \
                               const int64_t* ldb, int64_t* info) {                               \
    *info = dod::check_arguments(#p #sy "trs", {{1, dod::is_one_of("UL", *uplo)},                 \
                                                {2, *n >= 0},                                     \
                                                {3, *nrhs >= 0},                                  \
                                                {5, *lda >= std::max<int64_t>(1, *n)},            \
                                                {8, *ldb >= std::max<int64_t>(1, *n)}});          \
    if (*info || *n == 0 || *nrhs == 0) return;                                                   \
    using Stored = dod::FullTriangle<const T>;                                                    \
    dod::solve<hermitian, T>(Stored{dod::triangle_of(*uplo), a, *n, *lda}, ipiv,                  \
                             {b, *n, *nrhs, *ldb}, [=](int64_t first, int64_t count) {            \
                               dod::Lapack<T>::sy##trs(*uplo, *n, count, a, *lda, ipiv,           \
                                                       b + first * *ldb, *ldb);                   \
                             });                                                                  \
  }                                                                                               \
  void dod_lapack_##p##sp##trs(const char* uplo, const int64_t* n, const int64_t* nrhs,           \
                               const T* ap, const int64_t* ipiv, T* b, const int64_t* ldb,        \
                               int64_t* info) {                                                   \
    *info = dod::check_arguments(#p #sp "trs", {{1, dod::is_one_of("UL", *uplo)},                 \
                                                {2, *n >= 0},                                     \
                                                {3, *nrhs >= 0},                                  \
                                                {7, *ldb >= std::max<int64_t>(1, *n)}});          \
    if (*info || *n == 0 || *nrhs == 0) return;                                                   \
    using Stored = dod::PackedTriangle<const T>;                                                  \
    dod::solve<hermitian, T>(Stored{dod::triangle_of(*uplo), ap, *n}, ipiv, {b, *n, *nrhs, *ldb}, \
                             [=](int64_t first, int64_t count) {                                  \
                               dod::Lapack<T>::sp##trs(*uplo, *n, count, ap, ipiv,                \
                                                       b + first * *ldb, *ldb);                   \
                             });                                                                  \
  }
// The last argument has to agree with the routine that made the factors: it decides whether the
// second triangle and the pairs of D are conjugated.
EXPORT(s, float, sy, sp, false)
EXPORT(d, double, sy, sp, false)
EXPORT(c, dod_complex_float, sy, sp, false)
EXPORT(z, dod_complex_double, sy, sp, false)
EXPORT(c, dod_complex_float, he, hp, true)
EXPORT(z, dod_complex_double, he, hp, true)
