// Solves with a triangle in band storage, and with two of them for a Cholesky factor. Many
// right-hand sides go through panels of the band, so that products do the work; a few are left to
// OpenBLAS.
#include <dod/lapack.h>

#include <algorithm>

#include "core/blas/operations.hpp"
#include "core/lapack/kernels.hpp"
#include "core/service/buffer.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/full_storage.hpp"
#include "src/lapack/right_hand_sides.hpp"

namespace dod {
namespace {

// A triangle with kd diagonals beside the main one.
template <class T>
struct BandTriangle {
  Triangle triangle;
  Diagonal diagonal;
  int64_t n, kd;
  // Column j of the band begins at data + j * ld. A lower triangle has its diagonal there, an
  // upper one kd elements further on, with the elements above it before that.
  const T* data;
  int64_t ld;

  bool lower() const { return triangle == Triangle::kLower; }
  // Where column j lies: element (i, j) is column(j)[i].
  const T* column(int64_t j) const { return data + j * ld - j + (lower() ? 0 : kd); }
  // The rows stored in column j, diagonal included, cut off at the matrix's edge. With n = 10 and
  // kd = 3, column 8 of a lower triangle has rows 8 and 9, and column 1 of an upper one rows 0 and
  // 1.
  Range rows(int64_t j) const {
    const int64_t beside = std::min(kd, lower() ? n - j - 1 : j);
    return {lower() ? j : j - beside, beside + 1};
  }
};

// Solves op(A) X = B for some right-hand sides on one thread, by panels of A's columns.
template <class T>
class BandSolve {
 public:
  // Room for the tallest panel, its own block and the rows beside it: kd = 100 and n = 1000 take
  // 32 * 132 elements. The allocation may fail, which operator bool tells; the object must not be
  // called then.
  explicit BandSolve(const BandTriangle<T>& a)
      : a_(a), room_(allocate<T>(kWidth * (kWidth + std::min(a.kd, a.n)))) {}

  explicit operator bool() const { return room_ != nullptr; }

  // Although const, this overwrites room_ with each panel, so threads can't share an object. A
  // plain lower and a transposed upper triangle are solved from the first row on, the other two
  // from the last.
  void operator()(Operation operation, const Matrix<T>& b) const {
    const bool plain = operation == Operation::kPlain, forward = plain == a_.lower();
    const int64_t panels = (a_.n + kWidth - 1) / kWidth;
    for (int64_t panel = 0; panel < panels; ++panel) {
      // Panels start at multiples of kWidth in both directions, so the short one is at the
      // matrix's end: n = 70 gives 0, 32 and 64, the last with 6 columns. Going backward, that one
      // comes first.
      const int64_t start = (forward ? panel : panels - 1 - panel) * kWidth;
      const Range columns{start, std::min(kWidth, a_.n - start)};
      const Range beside = rows_beside(columns);
      // The smaller start is the first row of the copy: the panel's own for a lower triangle, that
      // of the rows beside it for an upper one. The two views below split the copy accordingly.
      const Matrix<T> a = load(columns, std::min(start, beside.start));
      const Matrix<T> on_diagonal = a.rows_of({a_.lower() ? 0 : beside.length, columns.length});
      const Matrix<T> coupling = a.rows_of({a_.lower() ? columns.length : 0, beside.length});
      const Matrix<T> x = b.rows_of(columns), others = b.rows_of(beside);
      // The panel holds columns of A, which are rows of op(A) when it is transposed. The rows
      // beside are then solved already, and their share is taken from x before x is solved. A
      // plain triangle works the other way round: x is solved first and then taken out of the rows
      // still to come.
      if (!plain) OneThread::gemm(T(-1), Operand<T>(coupling, operation), others, T(1), x);
      OneThread::trsm(Side::kLeft, a_.triangle, a_.diagonal, T(1),
                      Operand<T>(on_diagonal, operation), x);
      if (plain) OneThread::gemm(T(-1), coupling, x, T(1), others);
    }
  }

 private:
  static constexpr int64_t kWidth = 32;

  // The rows off the panel's own block that the band reaches.
  Range rows_beside(Range columns) const {
    // The panel's column next to the edge reaches kd rows beyond it, unless the matrix ends
    // before. With kd = 5 and columns 32 to 63 these are rows 64 to 68 of a lower triangle and 27
    // to 31 of an upper one.
    const int64_t length = std::min(a_.kd, a_.lower() ? a_.n - columns.end() : columns.start);
    return {a_.lower() ? columns.end() : columns.start - length, length};
  }

  // Copies the panel to full storage, with row top of the matrix as its row 0. For an upper
  // triangle with kd = 5 and columns 32 to 63, top is 27 and the height 37; column 32 has rows 27
  // to 32, which go to rows 0 to 5.
  Matrix<T> load(Range columns, int64_t top) const {
    const int64_t height = columns.length + rows_beside(columns).length;
    const Matrix<T> panel{room_.get(), height, columns.length, height};
    // The products read the coupling block as a full rectangle, though the band fills just a part
    // of it. Without the zeros they would use what the panel before has left there.
    std::fill_n(panel.data, height * columns.length, T{});
    for (int64_t j = columns.start; j < columns.end(); ++j) {
      const Range rows = a_.rows(j);
      std::copy_n(a_.column(j) + rows.start, rows.length,
                  panel.at(rows.start - top, j - columns.start));
    }
    return panel;
  }

  BandTriangle<T> a_;
  Buffer<T> room_;
};

// Every thread runs by_panels(solve, b) on its right-hand sides, or by_kernel(b).
template <class T, class ByPanels, class ByKernel>
void solve(const BandTriangle<T>& a, int64_t passes, const Matrix<T>& b, ByPanels by_panels,
           ByKernel by_kernel) {
  // From so many diagonals and right-hand sides on the panels make up for their copies.
  constexpr int64_t kLeastBand = 1, kLeastSides = 4;
  // passes is the number of triangular solves that a right-hand side goes through, and n * (kd +
  // 1) bounds the elements that one of them reads.
  share_right_hand_sides(b.columns, passes * a.n * (a.kd + 1), [&](int64_t first, int64_t count) {
    const Matrix<T> mine = b.columns_of({first, count});
    // count is this thread's share and not b.columns, so many threads with few sides each end up
    // in the kernel. So does a thread that gets no memory for its panels; b is still untouched
    // then.
    if (a.kd >= kLeastBand && count >= kLeastSides) {
      if (const BandSolve<T> by(a); by) return by_panels(by, mine);
    }
    by_kernel(mine);
  });
}

template <class T>
void pbtrs(const BandTriangle<T>& a, const Matrix<T>& b) {
  // The factor is L L^H or U^H U, so the lower triangle is solved plain first and the upper one
  // adjoint first. Swapping the two calls would solve with another matrix.
  solve(
      a, 2, b,
      [&](const BandSolve<T>& by, const Matrix<T>& mine) {
        by(a.lower() ? Operation::kPlain : kAdjoint<T>, mine);
        by(a.lower() ? kAdjoint<T> : Operation::kPlain, mine);
      },
      [&](const Matrix<T>& mine) {
        // The kernel does both solves in one call, whereas a BandSolve has to be called twice.
        Lapack<T>::pbtrs(a.triangle, a.n, a.kd, mine.columns, a.data, a.ld, mine.data, mine.ld);
      });
}

template <class T>
void tbtrs(const BandTriangle<T>& a, Operation operation, const Matrix<T>& b) {
  solve(
      a, 1, b, [&](const BandSolve<T>& by, const Matrix<T>& mine) { by(operation, mine); },
      [&](const Matrix<T>& mine) {
        Lapack<T>::tbtrs(a.triangle, operation, a.diagonal, a.n, a.kd, mine.columns, a.data, a.ld,
                         mine.data, mine.ld);
      });
}

}  // namespace
}  // namespace dod

// tbtrs looks for a zero on a stored diagonal before it touches B, and does so even with no
// right-hand sides; info then tells of it and B stays as it was. With diag = U the diagonal isn't
// read. pbtrs makes no such test.
#define EXPORT(p, T)                                                                      \
  void dod_lapack_##p##pbtrs(const char* uplo, const int64_t* n, const int64_t* kd,       \
                             const int64_t* nrhs, const T* ab, const int64_t* ldab, T* b, \
                             const int64_t* ldb, int64_t* info) {                         \
    *info = dod::check_arguments(#p "pbtrs", {{1, dod::is_one_of("UL", *uplo)},           \
                                              {2, *n >= 0},                               \
                                              {3, *kd >= 0},                              \
                                              {4, *nrhs >= 0},                            \
                                              {6, *ldab >= *kd + 1},                      \
                                              {8, *ldb >= std::max<int64_t>(1, *n)}});    \
    if (*info || *n == 0 || *nrhs == 0) return;                                           \
    dod::pbtrs<T>({dod::triangle_of(*uplo), dod::Diagonal::kStored, *n, *kd, ab, *ldab},  \
                  {b, *n, *nrhs, *ldb});                                                  \
  }                                                                                       \
  void dod_lapack_##p##tbtrs(const char* uplo, const char* trans, const char* diag,       \
                             const int64_t* n, const int64_t* kd, const int64_t* nrhs,    \
                             const T* ab, const int64_t* ldab, T* b, const int64_t* ldb,  \
                             int64_t* info) {                                             \
    *info = dod::check_arguments(#p "tbtrs", {{1, dod::is_one_of("UL", *uplo)},           \
                                              {2, dod::is_one_of("NTC", *trans)},         \
                                              {3, dod::is_one_of("NU", *diag)},           \
                                              {4, *n >= 0},                               \
                                              {5, *kd >= 0},                              \
                                              {6, *nrhs >= 0},                            \
                                              {8, *ldab >= *kd + 1},                      \
                                              {10, *ldb >= std::max<int64_t>(1, *n)}});   \
    if (*info || *n == 0) return;                                                         \
    const dod::BandTriangle<T> a{                                                         \
        dod::triangle_of(*uplo), dod::diagonal_of(*diag), *n, *kd, ab, *ldab};            \
    if (dod::is_letter(*diag, 'N'))                                                       \
      *info = dod::first_zero(*n, [&](int64_t j) { return a.column(j)[j]; });             \
    if (*info || *nrhs == 0) return;                                                      \
    dod::tbtrs<T>(a, dod::operation_of(*trans), {b, *n, *nrhs, *ldb});                    \
  }
DOD_FOR_EACH_TYPE(EXPORT)
