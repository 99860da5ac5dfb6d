// Sums and products of sparse matrices, by rows.
#include "core/spblas/algebra.hpp"

#include <limits>

#include "core/blas/kernels.hpp"
#include "core/service/arithmetic.hpp"
#include "core/spblas/make_rows.hpp"

namespace dod {
namespace {

// ---- Blocks as entries of a result

// A block times a factor.
template <class T>
struct ScaledBlock {
  // Points at the block where it is stored, size * size elements without gaps; the size itself is
  // kept in Blocks. A sum needs by_rows for each term, since the blocks of A may lie by rows and
  // those of B by columns.
  const T* block;
  bool by_rows;
  T factor;
};

// Two blocks yet to be multiplied, left from A and right from B. The product is formed only in
// Blocks::add, which sums it straight into the block of C, so that a term costs two pointers and
// no temporary block. How the blocks lie is the same for all terms and stands in Blocks.
template <class T>
struct BlockProduct {
  const T *left, *right;
};

// From so many rows on the products of dense matrices are faster than loops over their elements.
constexpr int64_t kLargeBlock = 16;

// C := C + alpha A B for such blocks of n rows, which lie by rows or by columns.
template <class T>
void multiply_large(int64_t n, T alpha, const T* a, bool a_by_rows, const T* b, bool b_by_rows,
                    const Dense<T>& c) {
  // By columns lies the transpose of what lies by rows.
  if (c.by_rows) {
    // gemm takes its matrices by columns, so a C by rows is handed to it as its transpose, which
    // is B^T A^T: hence b comes first. A block that lies by rows already is that transpose and
    // gets 'N', one by columns gets 'T'. The factor T{1} keeps what C holds.
    Kernels<T>::gemm(b_by_rows ? 'N' : 'T', a_by_rows ? 'N' : 'T', n, n, n, alpha, b, n, a, n, T{1},
                     c.at, c.leading);
  } else {
    // Here C lies as gemm expects it, so the factors keep their order, and a block by rows has to
    // be turned back with 'T'.
    Kernels<T>::gemm(a_by_rows ? 'T' : 'N', b_by_rows ? 'T' : 'N', n, n, n, alpha, a, n, b, n, T{1},
                     c.at, c.leading);
  }
}

// C := C + A B for blocks of n rows that are stored by rows, except where the letters say
// otherwise.
template <bool kLeftByRows, bool kRightByRows, class T>
void multiply_blocks(const T* a, const T* b, int64_t n, T* c) {
  // The column loop is the innermost, so that it runs along a row of C, and along one of B where
  // that lies by rows. The block at c must not overlap a or b, as it is written while they are
  // still read.
  for (int64_t i = 0; i < n; ++i) {
    for (int64_t l = 0; l < n; ++l) {
      // For n = 2 the element (0, 1) is at 0 * 2 + 1 = 1 by rows and at 0 + 1 * 2 = 2 by columns.
      const T factor = a[kLeftByRows ? i * n + l : i + l * n];
      for (int64_t j = 0; j < n; ++j) {
        c[i * n + j] += times(factor, b[kRightByRows ? l * n + j : l + j * n]);
      }
    }
  }
}

// What make_rows takes for the values of a matrix of blocks.
template <class T>
struct Blocks {
  // The block of an entry starts at entry * elements: with size 3 there are 9 elements, and entry
  // 2 starts at 18.
  T* val;
  int64_t size, elements;
  bool left_by_rows, right_by_rows;  // how the blocks of A and B lie

  Blocks(T* val, const auto& a, const auto& b)
      : val(val),
        size(a.size),
        elements(a.size * a.size),
        left_by_rows(a.by_rows),
        right_by_rows(b.by_rows) {}

  void clear(int64_t entry, int64_t count) const {
    std::fill_n(val + entry * elements, count * elements, T{});
  }
  // The first term of an entry. The block is cleared before, because both forms of add only
  // accumulate and the place may hold anything until then.
  void set(int64_t entry, const auto& term) const {
    clear(entry, 1);
    add(entry, term);
  }
  void add(int64_t entry, const ScaledBlock<T>& term) const {
    T* const to = val + entry * elements;
    // The right side tells how the blocks of C lie. Where the term lies the same way, the order of
    // the elements doesn't matter and one plain loop does.
    if (term.by_rows == (left_by_rows || right_by_rows)) {
      for (int64_t i = 0; i < elements; ++i) to[i] += scaled(term.factor, term.block[i]);
      return;
    }
    // Here C lies by rows and the term by columns. The opposite can't occur: C lies by columns
    // only if A and B both do, and then the test above holds.
    for (int64_t i = 0; i < size; ++i) {
      for (int64_t j = 0; j < size; ++j) {
        to[i * size + j] += scaled(term.factor, term.block[i + j * size]);
      }
    }
  }
  void add(int64_t entry, const BlockProduct<T>& term) const {
    T* const to = val + entry * elements;
    const auto& [left, right] = term;
    if (size >= kLargeBlock) {
      // The block of C has no gaps, so its leading dimension is its size. By rows or columns is
      // decided as in the other add, or the two would disagree on where an element belongs.
      return multiply_large(size, T{1}, left, left_by_rows, right, right_by_rows,
                            Dense<T>{to, size, left_by_rows || right_by_rows, size, size});
    }
    // The layouts are template arguments, so that the inner loop is compiled for each case without
    // a test for every element. These three cases all give a block by rows.
    if (left_by_rows && right_by_rows) return multiply_blocks<true, true>(left, right, size, to);
    if (left_by_rows) return multiply_blocks<true, false>(left, right, size, to);
    if (right_by_rows) return multiply_blocks<false, true>(left, right, size, to);
    // By columns lies the transpose of a block, and that of A B is the product of those of B and A.
    multiply_blocks<true, true>(right, left, size, to);
  }
};

// ---- Sums

template <class T, class I>
bool columns_ascend(const Csr<T, I>& a, int64_t row) {
  // Compares neighbours, starting with the second entry, so that rows with no entry or one ascend.
  // Equal columns don't: a column that occurs twice has to be summed into one entry, which merging
  // can't do.
  for (int64_t entry = a.begin(row) + 1, end = a.end(row); entry < end; ++entry) {
    if (a.indx[entry - 1] >= a.indx[entry]) return false;
  }
  return true;
}

// Calls put(column, terms...) for each column of a row of a sum, with the entry of A, of B or of
// both. False where the columns don't ascend.
template <class T, class I, class Left, class Right, class Put>
bool merge_row(const Csr<T, I>& a, const Csr<T, I>& b, int64_t row, const Left& left_term,
               const Right& right_term, const Put& put) {
  // The lowest number as the last column lets the first real one pass the test in next.
  int64_t i = a.begin(row), j = b.begin(row), last = std::numeric_limits<int64_t>::min();
  const int64_t i_end = a.end(row), j_end = b.end(row);
  bool ascends = true;
  const auto next = [&](int64_t column, const auto&... terms) {
    // Entries of each matrix come out in their own order, so a disorder or a repeated column in
    // either one shows up here. With columns 1, 3, 3 in A and 3 in B, the calls are for 1, for 3
    // with both terms, and for 3 again, where 3 < 3 fails. The merge still goes on to the end of
    // the row.
    ascends &= last < column;
    last = column;
    put(column, terms...);
  };
  while (i < i_end && j < j_end) {
    const int64_t left = a.column(i), right = b.column(j);
    if (left < right) {
      next(left, left_term(i++));
    } else if (right < left) {
      next(right, right_term(j++));
    } else {
      // A column in both matrices makes one entry with two terms, and both sides move on.
      next(left, left_term(i++), right_term(j++));
    }
  }
  // At most one of these loops has something left to do.
  for (; i < i_end; ++i) next(a.column(i), left_term(i));
  for (; j < j_end; ++j) next(b.column(j), right_term(j));
  return ascends;
}

// The terms are those of an entry of A and of B.
template <class T, class I, class Left, class Right, class Values>
void add_rows(const Csr<T, I> a, const Csr<T, I> b, const Range& rows, Pass pass,
              const CsrResult<T, I> c, const ColumnTable<I>& table, Left left_term,
              Right right_term, const Values values) {
  // For rows that can't be merged: first the terms of A, then those of B, in whatever order they
  // are stored. The same column may come several times, and make_rows has to bring its terms
  // together.
  const auto for_terms = [=](int64_t row, auto add) {
    for (int64_t i = a.begin(row), end = a.end(row); i < end; ++i) add(a.column(i), left_term(i));
    for (int64_t i = b.begin(row), end = b.end(row); i < end; ++i) add(b.column(i), right_term(i));
  };
  for (int64_t row = rows.start; row < rows.end(); ++row) {
    bool ascends;
    if (pass == Pass::kCount) {
      I count = 0;
      ascends = merge_row(a, b, row, left_term, right_term, [&](auto&&...) { ++count; });
      // For columns 0, 2 in A and 2, 5 in B this is 3. It is stored even for a row that doesn't
      // ascend, which make_rows then counts anew.
      c.pntr[row + 1] = count;
    } else {
      // Positions in pntr count from c.base, those in the arrays from 0. Where rows are appended,
      // pntr[row] was set by end_row for the row before, so the rows of a range must be made in
      // order.
      int64_t next = c.pntr[row] - c.base;
      const int64_t end = c.pntr[row + 1] - c.base;
      ascends = merge_row(a, b, row, left_term, right_term,
                          [&](int64_t column, const auto& first, const auto&... other) {
                            // Nothing is written beyond the places of the row, but next counts on,
                            // so that end_row can tell that there were too many entries.
                            if (next < end) {
                              c.indx[next] = I(column + c.base);
                              // The first term overwrites whatever the place holds, and a second
                              // one, if there is any, is added to it.
                              values.set(next, first);
                              (values.add(next, other), ...);
                            }
                            ++next;
                          });
      // A row out of order is not ended here. A repeated column has moved next too far, which
      // could report a misfit for a row that fits once its terms are summed.
      if (ascends) c.end_row(row, next);
    }
    if (ascends) continue;
    // Rows in another order seldom come alone, and it takes long to merge them in vain.
    int64_t end = row + 1;
    while (end < rows.end() && !(columns_ascend(a, end) && columns_ascend(b, end))) ++end;
    // Makes the whole run from this row up to the next one that ascends in both matrices. If rows
    // 4 and 5 are out of order and 6 is not, end is 6 and the range is {4, 2}; row becomes 5, and
    // the loop goes on with 6.
    make_rows({row, end - row}, pass, c, table, for_terms, values);
    row = end - 1;
  }
}

// Both cases go through add_rows and differ only in what a term is: a number, or a block with its
// factor. Only the terms of B carry beta.
template <class T, class I>
void add(const Bsr<T, I>& a, T beta, const Bsr<T, I>& b, const Range& rows, Pass pass,
         const CsrResult<T, I>& c, const ColumnTable<I>& table) {
  if (a.size == 1) {
    return add_rows(
        a.blocks, b.blocks, rows, pass, c, table,
        [val = a.blocks.val](int64_t entry) { return val[entry]; },
        [=, val = b.blocks.val](int64_t entry) { return scaled(beta, val[entry]); },
        Numbers<T>{c.val});
  }
  add_rows(
      a.blocks, b.blocks, rows, pass, c, table,
      [a](int64_t entry) {
        // The factor 1 gives the terms of A the same type as those of B, so that one Blocks::add
        // serves both.
        return ScaledBlock<T>{a.block(entry), a.by_rows, T{1}};
      },
      [b, beta](int64_t entry) {
        return ScaledBlock<T>{b.block(entry), b.by_rows, beta};
      },
      Blocks<T>(c.val, a, b));
}

// ---- Products

// The terms of row i of alpha A B.
template <class Matrix, class T, class Add>
void for_product_row(const Matrix& a, const Matrix& b, int64_t row, T alpha, Add add) {
  // Each entry (row, inner) of A adds a multiple of row inner of B. Different inner may reach the
  // same column, so add must accumulate. Alpha is multiplied in once for each entry of A, not for
  // each product.
  for_row(a, row, [&](int64_t inner, T value) {
    const T factor = scaled(alpha, value);
    for_row(b, inner, [&](int64_t column, T value) { add(column, times(factor, value)); });
  });
}

// Calls visit(column, entry) for what row i of A B takes from a row of B: everything, or as Upper
// says.
struct Whole {
  template <class T, class I, class Visit>
  void operator()(const Csr<T, I>& b, int64_t inner, int64_t, Visit visit) const {
    for (int64_t entry = b.begin(inner), end = b.end(inner); entry < end; ++entry) {
      visit(b.column(entry), entry);
    }
  }
};

// Takes the entries whose last[column], or without last whose column, is at least i. It walks each
// row of B from its end, so that with ascending columns it can stop at the first one left of the
// diagonal: for i = 3 and columns 1, 2, 4, 6 it visits 6 and 4 and returns at 2.
template <class I>
struct FromDiagonal : Upper<I> {
  template <class T, class Visit>
  void operator()(const Csr<T, I>& b, int64_t inner, int64_t i, Visit visit) const {
    // The test comes before the decrement, so the body sees end - 1 down to begin, and nothing in
    // an empty row.
    for (int64_t entry = b.end(inner), begin = b.begin(inner); entry-- > begin;) {
      const int64_t column = b.column(entry);
      if ((this->last ? int64_t{this->last[column]} : column) >= i) {
        visit(column, entry);
      } else if (this->ascending) {
        // Stopping is right only without last, since the values of last need not ascend with the
        // columns.
        return;
      }
    }
  }
};

// The pattern of the product is decided by taken alone, which is Whole or FromDiagonal; the rest
// is the same for both.
template <class T, class I, class Taken>
void multiply(const Bsr<T, I>& a, const Bsr<T, I>& b, Taken taken, const Range& rows, Pass pass,
              const CsrResult<T, I>& c, const ColumnTable<I>& table) {
  if (a.size == 1) {
    const auto for_terms = [a = a.blocks, b = b.blocks, taken](int64_t row, auto add) {
      for_row(a, row, [&](int64_t inner, T factor) {
        taken(b, inner, row,
              [&](int64_t column, int64_t entry) { add(column, times(factor, b.val[entry])); });
      });
    };
    return make_rows(rows, pass, c, table, for_terms, Numbers<T>{c.val});
  }
  const auto for_terms = [a, b, taken](int64_t row, auto add) {
    for (int64_t i = a.blocks.begin(row), end = a.blocks.end(row); i < end; ++i) {
      taken(b.blocks, a.blocks.column(i), row, [&](int64_t column, int64_t entry) {
        // The block of A must stay on the left, as products of blocks don't commute.
        add(column, BlockProduct<T>{a.block(i), b.block(entry)});
      });
    }
  };
  make_rows(rows, pass, c, table, for_terms, Blocks<T>(c.val, a, b));
}

// With H as one triangle and half the diagonal, B is H plus its transpose or conjugate transpose.
// So A B A^H can be had from A H A^H and the conjugate transpose of that, with half the entries of
// B.
template <class T, class I>
void multiply_half(const Csr<T, I>& a, const Csr<T, I>& b, const Variant& variant,
                   const Range& rows, Pass pass, const CsrResult<T, I>& c,
                   const ColumnTable<I>& table) {
  const bool upper = variant.part == Part::kUpper, ones = variant.diagonal == OnDiagonal::kOnes;
  const auto for_terms = [=](int64_t row, auto add) {
    for_row(a, row, [&](int64_t inner, T factor) {
      const T half = factor / Real<T>(2);
      // A diagonal of ones is not read from B but added here, for each entry of A.
      if (ones) add(inner, half);
      for_row(b, inner, [&](int64_t column, T value) {
        // For the upper triangle and inner = 2, column 1 is left out, 2 is taken with half the
        // factor and 5 with all of it. With a diagonal of ones a stored column 2 is left out too,
        // as it has been added above.
        if (column == inner ? !ones : (column > inner) == upper) {
          add(column, times(column == inner ? half : factor, value));
        }
      });
    });
  };
  make_rows(rows, pass, c, table, for_terms, Numbers<T>{c.val});
}

// Calls work(rows) for so few rows of C at a time that they stay in the cache from when they are
// scaled.
template <class T, class Work>
void for_panels(const Range& rows, const Dense<T>& c, Work work) {
  constexpr int64_t kBytes = 256 << 10, kFewest = 16;
  const int64_t row_bytes = std::max<int64_t>(c.columns, 1) * int64_t(sizeof(T));
  // As many rows as fit into kBytes, rounded down to a multiple of 16, but at least 16. For 1000
  // columns of 8 bytes, 262144 / 8000 gives 32 and so 32 rows; for 10000 columns it gives 3, and
  // the step is 16. The least of one column in row_bytes avoids a division by zero.
  const int64_t step = std::max<int64_t>(kBytes / row_bytes / kFewest, 1) * kFewest;
  for (int64_t start = rows.start; start < rows.end(); start += step) {
    work(Range{start, std::min(step, rows.end() - start)});
  }
}

// The elements of a row, which need not ask each time how the matrix lies.
template <class T>
auto row_of(const Dense<T>& c, int64_t row) {
  // Holds the pointer and the step by value, so that it may outlive the reference to c, though not
  // the elements.
  return [first = &c(row, 0), step = c.by_rows ? 1 : c.leading](int64_t column) -> T& {
    return first[column * step];
  };
}

// Each panel is scaled before products are added to it; the other way round beta would apply to
// them as well. The matrices may be of elements or of small blocks, as for_row hands out single
// elements.
template <class Matrix, class T>
void multiply_dense(const Matrix& a, const Matrix& b, const Range& rows, T alpha, T beta,
                    const Dense<T>& c) {
  for_panels(rows, c, [&](const Range& some) {
    scale_rows(c, some, beta);
    for (int64_t row = some.start; row < some.end(); ++row) {
      for_product_row(a, b, row, alpha,
                      [sum = row_of(c, row)](int64_t column, T value) { sum(column) += value; });
    }
  });
}

// The same for large blocks, and rows that they fill.
template <class T, class I>
void multiply_dense_blocks(const Bsr<T, I>& a, const Bsr<T, I>& b, const Range& rows, T alpha,
                           T beta, const Dense<T>& c) {
  // The range counts rows of elements. Its start and length must be multiples of size, since each
  // step scales and fills a whole row of blocks.
  const int64_t size = a.size;
  for (int64_t start = rows.start; start < rows.end(); start += size) {
    scale_rows(c, {start, size}, beta);
    const int64_t row = start / size;
    for (int64_t i = a.blocks.begin(row); i < a.blocks.end(row); ++i) {
      const int64_t inner = a.blocks.column(i);
      for (int64_t j = b.blocks.begin(inner); j < b.blocks.end(inner); ++j) {
        // The first element of the block in C: with size 16, start 32 and block column 3 it is
        // c(32, 48).
        T* const to = &c(start, b.blocks.column(j) * size);
        multiply_large(size, alpha, a.block(i), a.by_rows, b.block(j), b.by_rows,
                       Dense<T>{to, c.leading, c.by_rows, size, size});
      }
    }
  }
}

// ---- Upper triangles of dense matrices

// Rows of the upper triangle of C := beta C.
template <class T>
void scale_upper(const Dense<T>& c, const Range& rows, T beta) {
  const auto scale = [&](int64_t row, int64_t column, int64_t height, int64_t width) {
    scale_rows(Dense<T>{&c(row, column), c.leading, c.by_rows, height, width}, {0, height}, beta);
  };
  // By rows, each row is scaled from its diagonal on. By columns, column i is scaled from the
  // first row of the range down to the diagonal, and what lies right of the square is left for the
  // end.
  for (int64_t i = rows.start; i < rows.end(); ++i) {
    if (c.by_rows) {
      scale(i, i, 1, c.columns - i);
    } else {
      scale(rows.start, i, i - rows.start + 1, 1);
    }
  }
  // For rows 2 to 4 of 8 columns, the loop has done heights 1, 2 and 3 in columns 2 to 4; this is
  // the 3 by 3 rectangle from (2, 5).
  if (!c.by_rows) scale(rows.start, rows.end(), rows.length, c.columns - rows.end());
}

// Works like multiply_dense, but scales only from the diagonal on. The row is also the bound for
// taken, so that without last the sums fall on just the scaled elements.
template <class T, class I>
void multiply_dense_upper(const Csr<T, I>& a, const Csr<T, I>& b, FromDiagonal<I> taken,
                          const Range& rows, T alpha, T beta, const Dense<T>& c) {
  for_panels(rows, c, [&](const Range& some) {
    scale_upper(c, some, beta);
    for (int64_t row = some.start; row < some.end(); ++row) {
      const auto sum = row_of(c, row);
      for_row(a, row, [&](int64_t inner, T value) {
        const T factor = scaled(alpha, value);
        taken(b, inner, row,
              [&](int64_t column, int64_t entry) { sum(column) += times(factor, b.val[entry]); });
      });
    }
  });
}

// Up to kTripleRows rows of A B, row i of which takes the elements i, i + kTripleRows and so on.
template <class T, class I>
void multiply_hermitian(const Csr<T, I>& a, const Dense<const T>& b, const Range& rows,
                        T* product) {
  constexpr int64_t kColumns = 64;  // of B at a time, so that close entries find its lines cached
  const Conjugation<T> conjugated(true);
  for (int64_t start = 0; start < b.columns; start += kColumns) {
    const int64_t end = std::min(start + kColumns, b.columns);
    for (int64_t i = 0; i < rows.length; ++i) {
      T sums[kColumns] = {};
      for_row(a, rows.start + i, [&](int64_t k, T value) {
        // Splits the columns where row k of B crosses the diagonal, so that only the upper
        // triangle is read: left of it b(j, k) is conjugated, from it on b(k, j) is taken. For
        // columns 64 to 127 and k = 70 the split is at 70; k = 10 gives 64 and k = 200 gives 128,
        // which leaves one of the loops empty.
        const int64_t diagonal = std::clamp(k, start, end);
        for (int64_t j = start; j < diagonal; ++j) {
          sums[j - start] += times(value, conjugated(b(j, k)));
        }
        for (int64_t j = diagonal; j < end; ++j) sums[j - start] += times(value, b(k, j));
      });
      // Assigns, so nothing of the rows made before stays in these places. With fewer than
      // kTripleRows rows the other places of each column keep what they held.
      for (int64_t j = start; j < end; ++j) product[j * kTripleRows + i] = sums[j - start];
    }
  }
}

// Takes up to kTripleRows rows of A B into room, then multiplies them with each row j of A
// conjugated, which gives column j of C for all of these rows at once.
template <class T, class I>
void triple_dense(const Csr<T, I>& a, const Dense<const T>& b, const Range& rows, T alpha, T beta,
                  const Dense<T>& c, T* room) {
  const Conjugation<T> conjugated(true);
  // The loop over k below reads all kTripleRows places of a column even if the range has fewer
  // rows, so they must hold numbers from the start.
  std::fill_n(room, kTripleRows * b.columns, T{});
  for (int64_t start = rows.start; start < rows.end(); start += kTripleRows) {
    const Range some{start, std::min(kTripleRows, rows.end() - start)};
    multiply_hermitian(a, b, some, room);
    scale_upper(c, some, beta);
    // Columns before start lie below the diagonal for all rows of this step.
    for (int64_t j = start; j < a.rows; ++j) {
      T sums[kTripleRows] = {};
      for_row(a, j, [&](int64_t k, T value) {
        for (int64_t i = 0; i < kTripleRows; ++i) {
          sums[i] += times(conjugated(value), room[k * kTripleRows + i]);
        }
      });
      // Drops the sums of rows that don't exist and those below the diagonal: for start = 8 and j
      // = 10 only rows 8, 9 and 10 get theirs.
      for (int64_t i = 0; i < some.length && start + i <= j; ++i) {
        c(start + i, j) += scaled(alpha, sums[i]);
      }
    }
  }
}

}  // namespace

// The functions that algebra.hpp declares. For a dense C the block size chooses the way: single
// numbers, gemm from kLargeBlock on, and loops over elements between them. In
// multiply_dense_transposed an entry (inner, row) of A adds row inner of B to row row of C. Any
// row of A may thus reach any row of C, which is why it takes no range and clears all of C first.
// The sort moves elements values along with each column.
#define EXPORT(w, I, p, T)                                                                         \
  void dod_spblas_##w##p##bsr_add(const Bsr<T, I>& a, const T& beta, const Bsr<T, I>& b,           \
                                  const Range& rows, Pass pass, const CsrResult<T, I>& c,          \
                                  const ColumnTable<I>& table) {                                   \
    add(a, beta, b, rows, pass, c, table);                                                         \
  }                                                                                                \
  void dod_spblas_##w##p##bsr_multiply(const Bsr<T, I>& a, const Bsr<T, I>& b, const Range& rows,  \
                                       Pass pass, const CsrResult<T, I>& c,                        \
                                       const ColumnTable<I>& table) {                              \
    multiply(a, b, Whole{}, rows, pass, c, table);                                                 \
  }                                                                                                \
  void dod_spblas_##w##p##bsr_multiply_upper(                                                      \
      const Bsr<T, I>& a, const Bsr<T, I>& b, const Upper<I>& upper, const Range& rows, Pass pass, \
      const CsrResult<T, I>& c, const ColumnTable<I>& table) {                                     \
    multiply(a, b, FromDiagonal<I>{upper}, rows, pass, c, table);                                  \
  }                                                                                                \
  void dod_spblas_##w##p##csr_multiply_half(                                                       \
      const Csr<T, I>& a, const Csr<T, I>& b, const Variant& variant, const Range& rows,           \
      Pass pass, const CsrResult<T, I>& c, const ColumnTable<I>& table) {                          \
    multiply_half(a, b, variant, rows, pass, c, table);                                            \
  }                                                                                                \
  void dod_spblas_##w##p##csr_multiply_dense_upper(                                                \
      const Csr<T, I>& a, const Csr<T, I>& b, const Upper<I>& upper, const Range& rows,            \
      const T& alpha, const T& beta, const Dense<T>& c) {                                          \
    multiply_dense_upper(a, b, FromDiagonal<I>{upper}, rows, alpha, beta, c);                      \
  }                                                                                                \
  void dod_spblas_##w##p##csr_triple_dense(const Csr<T, I>& a, const Dense<const T>& b,            \
                                           const Range& rows, const T& alpha, const T& beta,       \
                                           const Dense<T>& c, T* room) {                           \
    triple_dense(a, b, rows, alpha, beta, c, room);                                                \
  }                                                                                                \
  void dod_spblas_##w##p##bsr_multiply_dense(const Bsr<T, I>& a, const Bsr<T, I>& b,               \
                                             const Range& rows, const T& alpha, const T& beta,     \
                                             const Dense<T>& c) {                                  \
    if (a.size == 1) return multiply_dense(a.blocks, b.blocks, rows, alpha, beta, c);              \
    if (a.size >= kLargeBlock) return multiply_dense_blocks(a, b, rows, alpha, beta, c);           \
    multiply_dense(a, b, rows, alpha, beta, c);                                                    \
  }                                                                                                \
  void dod_spblas_##w##p##csr_multiply_dense_transposed(const Csr<T, I>& a, bool conjugate,        \
                                                        const Csr<T, I>& b, const Dense<T>& c) {   \
    c.clear({0, c.rows});                                                                          \
    const Conjugation<T> conjugated(conjugate);                                                    \
    for (int64_t inner = 0; inner < a.rows; ++inner) {                                             \
      for_row(a, inner, [&](int64_t row, T value) {                                                \
        const T factor = conjugated(value);                                                        \
        for_row(b, inner, [factor, sum = row_of(c, row)](int64_t column, T value) {                \
          sum(column) += times(factor, value);                                                     \
        });                                                                                        \
      });                                                                                          \
    }                                                                                              \
  }                                                                                                \
  void dod_spblas_##w##p##csr_sort(const Csr<T, I>& a, const Range& rows, I* indx, T* val,         \
                                   const int64_t& elements) {                                      \
    for (int64_t row = rows.start; row < rows.end(); ++row) {                                      \
      const int64_t begin = a.begin(row);                                                          \
      sort_entries(indx + begin, val + begin * elements, a.length(row), elements);                 \
    }                                                                                              \
  }
// The templates above get their instances only through these functions, so a new kernel needs both
// a declaration in algebra.hpp and a definition in EXPORT.
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT)

}  // namespace dod
