// Copies, sums and transpositions of matrices on all cores.
#include <dod/trans.h>

#include <algorithm>
#include <atomic>

#include "core/trans/letters.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

// The core library's routines for one matrix, by element type.
template <class T>
struct OneMatrix;
// OneMatrix<T> is only declared above, so a type for which this macro is not expanded fails to
// compile rather than falling back to something else.
#define ROUTINES(p, T)                                              \
  template <>                                                       \
  struct OneMatrix<T> {                                             \
    static constexpr auto imatcopy = dod_trans_dod_##p##imatcopy;   \
    static constexpr auto omatcopy2 = dod_trans_dod_##p##omatcopy2; \
    static constexpr auto omatadd = dod_trans_dod_##p##omatadd;     \
  };
DOD_FOR_EACH_TYPE(ROUTINES)

// The threads for as many elements, each of which is read from some matrices and written to one.
template <class T>
int threads_for_elements(uint64_t elements, int matrices) {
  // The product is formed in double, so a huge matrix cannot wrap the byte count.
  return threads_for({.bytes = double(elements) * sizeof(T) * matrices});
}

// Threads should not write to the same cache lines.
template <class T>
constexpr int64_t kLine = 64 / sizeof(T);

// ---- One matrix

template <class T>
void omatcopy2(int32_t ordering, int32_t trans, uint64_t rows, uint64_t cols, T alpha, const T* a,
               uint64_t lda, uint64_t stridea, T* b, uint64_t ldb, uint64_t strideb) {
  // An unknown letter ends the call before any step is derived from it, and B stays untouched.
  if (!is_ordering(ordering) || !is_operation(trans)) return;
  // Steps from row to row and from column to column of A, in both matrices.
  const bool row_major = is_row_major(ordering), transposed = is_transposed(trans);
  // In row-major order lda leads from row to row and stridea along a row. In column-major order
  // they change places.
  const uint64_t a_row = row_major ? lda : stridea, a_column = row_major ? stridea : lda;
  // True where ldb is the step in B that belongs to a step from row to row of A. Column-major with
  // a transposition is such a case: row i of A becomes column i of B, which starts at i * ldb.
  const bool b_rows_outside = row_major != transposed;
  const uint64_t b_row = b_rows_outside ? ldb : strideb, b_column = b_rows_outside ? strideb : ldb;

  // A thread's part of B is contiguous, unless B has too few columns for that.
  const int threads = threads_for_elements<T>(rows * cols, 2);
  // Cuts the dimension over which ldb steps, unless it has fewer members than there are threads.
  // Column-major without transposition, with 1000 rows, 3 columns and 8 threads: b_rows_outside is
  // false and 3 < 8, so by_rows becomes true and the 1000 rows are shared instead.
  const bool by_rows =
      (b_rows_outside ? rows : cols) >= uint64_t(threads) ? b_rows_outside : !b_rows_outside;
  run_team(threads, [=](Member me) {
    // Where the cut runs along the contiguous direction of B, neighbouring threads write into the
    // same columns or rows. Shares in units of kLine, 8 elements for double, keep them from
    // meeting all along a cache line.
    const Range share = me.share(by_rows ? rows : cols, by_rows == b_rows_outside ? 1 : kLine<T>);
    // With few units some members get nothing: 20 doubles in units of 8 make at most three shares,
    // however large the team.
    if (share.length == 0) return;
    // Each member passes a smaller matrix with unchanged steps; only one count and the two
    // starting points differ. Column-major, transposed, with both strides 1, ldb 50 and a share
    // that starts at row 8: A starts at 8 and B at 8 * 50 = 400.
    OneMatrix<T>::omatcopy2(ordering, trans, by_rows ? share.length : rows,
                            by_rows ? cols : share.length, alpha,
                            a + share.start * (by_rows ? a_row : a_column), lda, stridea,
                            b + share.start * (by_rows ? b_row : b_column), ldb, strideb);
  });
}

// C = alpha op(A) + beta op(B). Here rows and cols are those of C, whereas in omatcopy2 they are
// those of A; a transposed operand therefore has them exchanged.
template <class T>
void omatadd(int32_t ordering, int32_t transa, int32_t transb, uint64_t rows, uint64_t cols,
             T alpha, const T* a, uint64_t lda, T beta, const T* b, uint64_t ldb, T* c,
             uint64_t ldc) {
  const bool row_major = is_row_major(ordering);
  // outer counts the vectors of C that lie ldc apart, inner the elements within one of them.
  const uint64_t outer = row_major ? rows : cols, inner = row_major ? cols : rows;
  const int threads = threads_for_elements<T>(rows * cols, 3);
  // Whole vectors of C are shared if each thread can have at least one; otherwise each vector is
  // cut, in units of a cache line.
  const bool by_outer = outer >= uint64_t(threads);
  run_team(threads, [=](Member me) {
    const Range share = by_outer ? me.share(outer) : me.share(inner, kLine<T>);
    if (share.length == 0) return;
    // Where a share starts in a matrix. A step along the outer dimension of C is ld in a matrix
    // that lies like C but 1 in a transposed one, and the reverse when the inner dimension is cut.
    // For a share from column 10 in column-major order with ld 100, that is 1000 or 10.
    const auto offset = [=](bool transposed, uint64_t ld) {
      return share.start * (by_outer != transposed ? ld : 1);
    };
    // The outer dimension is the rows in row-major order and the columns otherwise, so this tells
    // which of the two counts the share replaces.
    const bool by_rows = by_outer == row_major;
    OneMatrix<T>::omatadd(ordering, transa, transb, by_rows ? share.length : rows,
                          by_rows ? cols : share.length, alpha,
                          a + offset(is_transposed(transa), lda), lda, beta,
                          b + offset(is_transposed(transb), ldb), ldb, c + offset(false, ldc), ldc);
  });
}

// Transposes in place with a kernel that gets the thread's index and the team's size. Returns 1
// when the whole matrix is done and 0 when nothing has been touched, so that the caller still has
// the work to do.
template <class T>
int32_t transpose_square(uint64_t n, T* a, uint64_t lda,
                         void (*kernel)(uint64_t, T*, uint64_t, int32_t, int32_t)) {
  const int threads = threads_for_elements<T>(n * n, 2);
  if (threads < 2) return 0;
  // The kernel gets the leading square whose order is a multiple of kLine. For n = 21 doubles,
  // whole is 16 and the last five rows and columns are left for the loop below.
  const uint64_t whole = n / kLine<T> * kLine<T>;
  // The team may turn out smaller than requested, which only its members can see. Member 0 reports
  // through this variable whether the kernel ran.
  std::atomic<int32_t> done = 0;
  run_team(threads, [&](Member me) {
    // A member on its own leaves before the kernel is called, so the matrix is unchanged when 0 is
    // returned.
    if (me.size < 2) return;
    kernel(whole, a, lda, me.index, me.size);
    if (me.index == 0) done = 1;
  });
  if (!done) return 0;
  // Swaps each pair with at least one index in the remainder exactly once, because j stays below
  // i. None of these elements lies in the square that the kernel had.
  for (uint64_t i = whole; i < n; ++i) {
    for (uint64_t j = 0; j < i; ++j) std::swap(a[i + j * lda], a[j + i * lda]);
  }
  return 1;
}

// ---- Batches

// Whether a matrix is one thread's own, or all share it.
enum class Part { kWhole, kShared };

// Calls each(matrices, part) for ranges that make up a batch: on a team with whole matrices for
// each thread or, where these are too few and can be shared, one after the other.
template <class T, class Each>
void run_batch(uint64_t matrices, uint64_t elements, int arrays, bool shareable, Each each) {
  const int threads = threads_for_elements<T>(elements, arrays);
  // With 5 matrices and 8 threads, a batch that cannot be shared gets a team of 5, one matrix for
  // each. A shareable one takes the other branch.
  if (matrices >= uint64_t(threads) || !shareable) {
    run_team(int(std::min<uint64_t>(threads, matrices)),
             [=](Member me) { each(me.share(matrices), Part::kWhole); });
  } else {
    // This runs on the calling thread and outside a team, so that each matrix can open a team of
    // its own. An empty shareable batch also comes here, with a range of length 0.
    each(Range{0, int64_t(matrices)}, Part::kShared);
  }
}

// The groups of a batch, whose integers come in two widths.
struct Groups {
  uint64_t count;
  // The number of matrices in each group, in the same integer width as the other arrays of the
  // call.
  const void* sizes;
  // True for int32_t elements, false for int64_t.
  bool narrow;

  // Every integer array of a batch has to be read through this, since its void pointer does not
  // reveal the width.
  uint64_t number(const void* array, uint64_t group) const {
    return narrow ? int64_t(static_cast<const int32_t*>(array)[group])
                  : static_cast<const int64_t*>(array)[group];
  }

  // Calls one(group, matrix, part) for all matrices.
  template <class T, class One>
  void run(const void* rows, const void* cols, bool shareable, One one) const {
    // Totals over all groups: the thread count depends on the work of the whole batch, not on that
    // of one group.
    uint64_t matrices = 0, elements = 0;
    for (uint64_t g = 0; g < count; ++g) {
      matrices += number(sizes, g);
      elements += number(sizes, g) * number(rows, g) * number(cols, g);
    }
    // Matrices are numbered through the whole batch, so a member's range may begin in one group
    // and end in another.
    run_batch<T>(matrices, elements, 2, shareable, [=, this](Range mine, Part part) {
      int64_t first = 0;
      // Each member walks the groups from the start, with first as the number of the group's first
      // matrix, and takes where the group overlaps its range. For sizes 3 and 4 and the matrices 2
      // to 4, group 0 gives k = 2 and group 1 gives k = 3 and 4.
      for (uint64_t g = 0; g < count && first < mine.end(); ++g) {
        const int64_t end = first + number(sizes, g);
        for (int64_t k = std::max(first, mine.start); k < std::min(end, mine.end()); ++k) {
          one(g, k, part);
        }
        first = end;
      }
    });
  }
};

// Parameters are looked up by group g, matrices by their number k in the batch. Not shareable:
// source and result occupy the same memory, so one thread must handle a matrix from start to end.
template <class T>
void imatcopy_groups(const Groups& groups, int32_t ordering, const char* trans, const void* rows,
                     const void* cols, const T* alpha, T* const* ab, const void* lda,
                     const void* ldb) {
  groups.run<T>(rows, cols, false, [=, &groups](uint64_t g, int64_t k, Part) {
    OneMatrix<T>::imatcopy(ordering, trans[g], groups.number(rows, g), groups.number(cols, g),
                           alpha[g], ab[k], groups.number(lda, g), groups.number(ldb, g));
  });
}

// Source and result are separate here, so a few large matrices may be shared by a team.
template <class T>
void omatcopy_groups(const Groups& groups, int32_t ordering, const char* trans, const void* rows,
                     const void* cols, const T* alpha, const T* const* a, const void* lda,
                     T* const* b, const void* ldb) {
  groups.run<T>(rows, cols, true, [=, &groups](uint64_t g, int64_t k, Part part) {
    // A whole matrix goes to the core routine, as the team is already busy with others. A shared
    // one goes to the threaded omatcopy2 above, which takes the same arguments.
    const auto copy = part == Part::kWhole ? OneMatrix<T>::omatcopy2 : omatcopy2<T>;
    copy(ordering, trans[g], groups.number(rows, g), groups.number(cols, g), alpha[g], a[k],
         groups.number(lda, g), 1, b[k], groups.number(ldb, g), 1);
  });
}

// Matrix k starts k * stride elements after ab. Several are rewritten at the same time, so they
// must not overlap.
template <class T>
void imatcopy_strided(int32_t ordering, int32_t trans, uint64_t rows, uint64_t cols, T alpha, T* ab,
                      uint64_t lda, uint64_t ldb, uint64_t stride, uint64_t count) {
  run_batch<T>(count, rows * cols * count, 2, false, [=](Range mine, Part) {
    for (int64_t k = mine.start; k < mine.end(); ++k) {
      OneMatrix<T>::imatcopy(ordering, trans, rows, cols, alpha, ab + k * stride, lda, ldb);
    }
  });
}

// One set of parameters serves all matrices. stridea and strideb lead from matrix to matrix here,
// while the steps within a matrix are passed on as 1.
template <class T>
void omatcopy_strided(int32_t ordering, int32_t trans, uint64_t rows, uint64_t cols, T alpha,
                      const T* a, uint64_t lda, uint64_t stridea, T* b, uint64_t ldb,
                      uint64_t strideb, uint64_t count) {
  run_batch<T>(count, rows * cols * count, 2, true, [=](Range mine, Part part) {
    const auto copy = part == Part::kWhole ? OneMatrix<T>::omatcopy2 : omatcopy2<T>;
    for (int64_t k = mine.start; k < mine.end(); ++k) {
      copy(ordering, trans, rows, cols, alpha, a + k * stridea, lda, 1, b + k * strideb, ldb, 1);
    }
  });
}

// The work is counted for three arrays, as in omatadd: two are read and one is written.
template <class T>
void omatadd_strided(int32_t ordering, int32_t transa, int32_t transb, uint64_t rows, uint64_t cols,
                     T alpha, const T* a, uint64_t lda, uint64_t stridea, T beta, const T* b,
                     uint64_t ldb, uint64_t strideb, T* c, uint64_t ldc, uint64_t stridec,
                     uint64_t count) {
  run_batch<T>(count, rows * cols * count, 3, true, [=](Range mine, Part part) {
    // As for copies: the core routine within a team, or the threaded omatadd for one matrix after
    // the other.
    const auto add = part == Part::kWhole ? OneMatrix<T>::omatadd : omatadd<T>;
    for (int64_t k = mine.start; k < mine.end(); ++k) {
      add(ordering, transa, transb, rows, cols, alpha, a + k * stridea, lda, beta, b + k * strideb,
          ldb, c + k * stridec, ldc);
    }
  });
}

}  // namespace
}  // namespace dod

// The exported functions, which only forward to the templates. In the group calls an int_width of
// 1 selects 32-bit integers for all arrays, and other values select 64-bit ones.
#define EXPORT(p, T)                                                                               \
  void dod_trans_dod_##p##omatcopy2_par(int32_t ordering, int32_t trans, uint64_t rows,            \
                                        uint64_t cols, T alpha, const T* A, uint64_t lda,          \
                                        uint64_t stridea, T* B, uint64_t ldb, uint64_t strideb) {  \
    dod::omatcopy2(ordering, trans, rows, cols, alpha, A, lda, stridea, B, ldb, strideb);          \
  }                                                                                                \
  void dod_trans_dod_##p##omatadd_par(                                                             \
      int32_t ordering, int32_t transa, int32_t transb, uint64_t rows, uint64_t cols, T alpha,     \
      const T* A, uint64_t lda, T beta, const T* B, uint64_t ldb, T* C, uint64_t ldc) {            \
    dod::omatadd(ordering, transa, transb, rows, cols, alpha, A, lda, beta, B, ldb, C, ldc);       \
  }                                                                                                \
  int32_t dod_trans_dod_##p##imatcopy_square_t_par(                                                \
      uint64_t n, T* A, uint64_t lda,                                                              \
      void (*kernel)(uint64_t n, T * A, uint64_t lda, int32_t thread, int32_t threads)) {          \
    return dod::transpose_square(n, A, lda, kernel);                                               \
  }                                                                                                \
  void dod_trans_dod_##p##imatcopy_batch_par(                                                      \
      int32_t ordering, const char* trans_array, const void* rows_array, const void* cols_array,   \
      const T* alpha_array, T* const* AB_array, const void* lda_array, const void* ldb_array,      \
      uint64_t group_count, const void* group_size, int32_t int_width) {                           \
    dod::imatcopy_groups({group_count, group_size, int_width == 1}, ordering, trans_array,         \
                         rows_array, cols_array, alpha_array, AB_array, lda_array, ldb_array);     \
  }                                                                                                \
  void dod_trans_dod_##p##omatcopy_batch_par(                                                      \
      int32_t ordering, const char* trans_array, const void* rows_array, const void* cols_array,   \
      const T* alpha_array, const T* const* A_array, const void* lda_array, T* const* B_array,     \
      const void* ldb_array, uint64_t group_count, const void* group_size, int32_t int_width) {    \
    dod::omatcopy_groups({group_count, group_size, int_width == 1}, ordering, trans_array,         \
                         rows_array, cols_array, alpha_array, A_array, lda_array, B_array,         \
                         ldb_array);                                                               \
  }                                                                                                \
  void dod_trans_dod_##p##imatcopy_batch_strided_par(                                              \
      int32_t ordering, int32_t trans, uint64_t rows, uint64_t cols, T alpha, T* AB, uint64_t lda, \
      uint64_t ldb, uint64_t stride, uint64_t batch_size) {                                        \
    dod::imatcopy_strided(ordering, trans, rows, cols, alpha, AB, lda, ldb, stride, batch_size);   \
  }                                                                                                \
  void dod_trans_dod_##p##omatcopy_batch_strided_par(                                              \
      int32_t ordering, int32_t trans, uint64_t rows, uint64_t cols, T alpha, const T* A,          \
      uint64_t lda, uint64_t stridea, T* B, uint64_t ldb, uint64_t strideb, uint64_t batch_size) { \
    dod::omatcopy_strided(ordering, trans, rows, cols, alpha, A, lda, stridea, B, ldb, strideb,    \
                          batch_size);                                                             \
  }                                                                                                \
  void dod_trans_dod_##p##omatadd_batch_strided_par(                                               \
      int32_t ordering, int32_t transa, int32_t transb, uint64_t rows, uint64_t cols, T alpha,     \
      const T* A, uint64_t lda, uint64_t stridea, T beta, const T* B, uint64_t ldb,                \
      uint64_t strideb, T* C, uint64_t ldc, uint64_t stridec, uint64_t batch_size) {               \
    dod::omatadd_strided(ordering, transa, transb, rows, cols, alpha, A, lda, stridea, beta, B,    \
                         ldb, strideb, C, ldc, stridec, batch_size);                               \
  }
// Expanded at global scope, which is why the bodies name dod:: explicitly.
DOD_FOR_EACH_TYPE(EXPORT)
