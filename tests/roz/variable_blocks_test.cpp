// Blocks of rows with alike patterns: the steps that find them, a matrix in blocks, and the solver
// that takes them as one row.
#include <dod/core/serv.h>
#include <dod/roz_blocks.h>

#include <numeric>

#include "tests/kit/guarded.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/factorization.hpp"
#include "tests/roz/solver.hpp"

namespace {

using namespace test;

// Checks how neighbouring rows of a sparse matrix with similar patterns are joined into blocks,
// and what the solver makes of such blocks. The input mostly comes from with_nodes, which widens
// each row of a small matrix to a few rows that nearly match. One group of checks runs three steps
// on a context filled by hand, in the order pattern, blocks, full column lists, and compares each
// result with a slow, plain recomputation. Another converts matrices to block storage through
// BlockMatrix, which owns the arrays it is given. The rest drive the whole solver with a negative
// percentage in vazav[36], and look at its solutions or at the context behind its handle.
class VariableBlocksTest : public ThreadedTest {};

// A matrix with several unknowns in each row of another: their numbers take turns. Some entries
// between two such nodes are missing, so that the patterns of a node's rows differ a little.
template <class T, class I>
SparseMatrix<T, I> with_nodes(const SparseMatrix<T, I>& m, const std::vector<int64_t>& unknowns) {
  // A running sum: first[node] is the zero-based first row of a node, and one more element closes
  // the last node. Unknowns {3, 1, 2} give 0, 3, 4, 6, 9 and so on.
  std::vector<int64_t> first{0};
  for (int64_t i = 0; i < m.n; ++i) first.push_back(first[i] + unknowns[i % unknowns.size()]);
  SparseMatrix<T, I> wide;
  wide.n = first[m.n];
  wide.shape = m.shape;
  wide.ia = {1};
  for (int64_t node = 0; node < m.n; ++node) {
    for (int64_t i = first[node]; i < first[node + 1]; ++i) {
      for (int64_t k = m.ia[node] - 1; k < m.ia[node + 1] - 1; ++k) {
        const int64_t other = m.ja[k] - 1;
        for (int64_t j = first[other]; j < first[other + 1]; ++j) {
          // True for the same position within both nodes, as for the second row of one and the
          // second column of the other. Such entries are never dropped by the rule on missing
          // entries below, so every link between two nodes survives.
          const bool same = i - first[node] == j - first[other];
          // Nodes on the diagonal are expanded to full squares, so a matrix stored as a triangle
          // must lose the part below the diagonal here.
          if (m.shape != m.kWhole && j < i) continue;
          // The rule isn't symmetric in i and j: (1, 3) gives 14 and is dropped, while (3, 1)
          // gives 18 and stays. A whole matrix therefore gets an unsymmetric pattern, which makes
          // A + A^T differ from A.
          if (other != node && !same && (5 * i + 3 * j) % 7 == 0) continue;
          wide.ja.push_back(I(j + 1));
          // The diagonal takes four times the old value and links between different unknowns a
          // tenth, so the added entries stay small beside the old ones.
          wide.a.push_back(m.a[k] * Real<T>(!same ? 0.1 : node == other ? 4 : 1));
        }
      }
      // Pointers are one-based and there is one per widened row, not per node, so this stands
      // inside the loop over i.
      wide.ia.push_back(I(wide.a.size()) + 1);
    }
  }
  return wide;
}

// ---- Steps on a context

// For each row of A + A^T, its columns without the diagonal.
template <class T, class I>
std::vector<std::vector<I>> neighbours_of(const SparseMatrix<T, I>& m) {
  std::vector<std::vector<char>> found(m.n, std::vector<char>(m.n));
  // Both directions are set at once, which yields the pattern of A + A^T even if only one of the
  // two entries exists. An entry on the diagonal writes false and so never shows up in a list.
  m.each([&](int64_t i, int64_t j, auto) { found[i][j] = found[j][i] = i != j; });
  std::vector<std::vector<I>> lists(m.n);
  for (int64_t i = 0; i < m.n; ++i) {
    for (int64_t j = 0; j < m.n; ++j) {
      if (found[i][j]) lists[i].push_back(I(j));
    }
  }
  return lists;
}

// Compares zero-based compressed lists with the expected ones. A failed assertion leaves only this
// helper, and the caller goes on.
template <class I>
void expect_lists(const I* start, const I* item, const std::vector<std::vector<I>>& expected) {
  ASSERT_EQ(start[0], 0);
  for (size_t i = 0; i < expected.size(); ++i) {
    ASSERT_EQ(std::vector<I>(item + start[i], item + start[i + 1]), expected[i]) << i;
  }
}

// The blocks that lists of rows reach.
template <class I>
std::vector<std::vector<I>> reached(const std::vector<std::vector<I>>& rows,
                                    const std::vector<I>& start, bool with_itself) {
  // The last element of start is the end of the last block, so there is one block fewer than
  // elements.
  std::vector<std::vector<I>> blocks(start.size() - 1);
  for (size_t b = 0; b < blocks.size(); ++b) {
    for (size_t other = 0; other < blocks.size(); ++other) {
      bool found = false;
      // One entry in any row of block b that falls within the borders of the other block is enough
      // to link the two.
      for (I i = start[b]; i < start[b + 1]; ++i) {
        for (const I j : rows[i]) found |= j >= start[other] && j < start[other + 1];
      }
      // A graph for ordering has no loops and leaves the block itself out, while the pattern of a
      // matrix needs its diagonal blocks.
      if (found && (with_itself || other != b)) blocks[b].push_back(I(other));
    }
  }
  return blocks;
}

template <class I, class Context>
void analyse_by_steps(int32_t (*create_pattern)(Context*), int32_t (*create_vbsr)(Context*),
                      int32_t (*create_full_ja)(Context*)) {
  using M = SparseMatrix<double, I>;
  for (const auto shape : {M::kSymmetric, M::kWhole}) {
    for (const bool marked : {false, true}) {
      auto m = with_nodes(dominant<double, I>(120, shape), {3, 1, 2});
      const auto neighbours = neighbours_of(m);
      // Here whole is compared with the full lists of columns, and given keeps just the entries
      // that the matrix stores.
      std::vector<std::vector<I>> whole(m.n), given(m.n);
      m.each([&](int64_t i, int64_t j, auto) { whole[i].push_back(I(j)); });
      for (auto& row : whole) std::sort(row.begin(), row.end());
      // The steps take zero-based arrays. The shift must wait until neighbours and whole are
      // filled, because they are read from the one-based matrix.
      for (I& i : m.ia) --i;
      for (I& j : m.ja) --j;
      for (I i = 0; i < m.n; ++i) given[i].assign(&m.ja[m.ia[i]], &m.ja[m.ia[i + 1]]);

      I vazav[64] = {};
      // Minus 60 asks for blocks of rows that are 60 per cent alike. The expected borders further
      // down use the same share as 6 in 10.
      vazav[36] = -60;
      vazav[35] = marked;
      Guarded<I> xadj_copy(m.n + 1), full_ia(m.n + 1), tr_colptr(m.n + 1), tr_rowind(m.ja.size());
      std::vector<I> marks(m.n), order(m.n);
      // Rows 7, 37, 67 and so on are marked. The marks are set in both runs, but count only if
      // vazav[35] is 1.
      for (I i = 7; i < m.n; i += 30) marks[i] = 1;
      // Filling from the back gives the reverse order, so three rows would get 2, 1, 0. An order
      // other than the natural one shows whether the last step follows it.
      std::iota(order.rbegin(), order.rend(), I(0));
      Context c{};
      c.n = I(m.n);
      c.store_u = shape == M::kWhole;
      c.a_row_ptr = m.ia.data();
      c.a_col_index = m.ja.data();
      c.vazav = vazav;
      // This array comes from the library's allocator, since the context's xadj is released with
      // dod_serv_free in the end. Its size opens the account in bytes_now, which has to return to
      // zero.
      c.xadj = static_cast<I*>(dod_serv_malloc((m.n + 1) * sizeof(I), 64));
      c.bytes_now = int64_t(dod_serv_block_size(c.xadj));
      c.xadj_copy = xadj_copy.data();
      c.full_ia = full_ia.data();
      c.tr_colptr = tr_colptr.data();
      c.tr_rowind = tr_rowind.data();
      c.row_mark = marks.data();
      c.vbsr_perm = order.data();
      // Repeats a step with its first allocation failing, then its second, until an attempt gets
      // through without a failure. Each failed attempt must return -2 and leave the context fit
      // for another try, because all attempts share it.
      const auto run = [&](auto* step) {
        for (int nth = 1;; ++nth) {
          const FailingAllocation failing(nth);
          const int32_t error = step(&c);
          ASSERT_EQ(error, failing.failed() ? -2 : 0);
          if (error == 0) break;
        }
      };

      run(create_pattern);
      expect_lists(c.xadj, c.adjncy, neighbours);
      EXPECT_TRUE(std::equal(xadj_copy.begin(), xadj_copy.end(), c.xadj));
      int64_t entries = 0;
      for (int64_t i = 0; i < m.n; ++i) {
        EXPECT_EQ(full_ia[i], entries);
        entries += int64_t(whole[i].size());
      }
      // Each row holds its diagonal element, so taking away one entry per row leaves those off the
      // diagonal.
      EXPECT_EQ(c.offdiag_count, entries - m.n);

      // Two rows follow each other in a block if one has 60 per cent of the other's neighbours, and
      // the larger of their patterns, diagonals included, has 60 per cent in common with the other.
      std::vector<I> start{0}, block(m.n);
      for (I i = 1; i < m.n; ++i) {
        std::vector<I> a = neighbours[i - 1], b = neighbours[i], common;
        const auto [fewest, most] = std::minmax({a.size(), b.size()});
        // Each row's own number goes into its list, in order as set_intersection needs. Otherwise
        // two linked rows with the same pattern would seem to differ, since each list names the
        // other row but not its own.
        a.insert(std::lower_bound(a.begin(), a.end(), i - 1), i - 1);
        b.insert(std::lower_bound(b.begin(), b.end(), i), i);
        std::set_intersection(a.begin(), a.end(), b.begin(), b.end(), std::back_inserter(common));
        // A border before and after each marked row keeps it in a block of its own.
        const bool alone = marked && (marks[i - 1] || marks[i]);
        // Whole numbers avoid rounding. With 5 and 8 neighbours, 50 is not below 48, so the
        // lengths pass; the larger pattern then has 9 entries, and 6 must be common, as 60 reaches
        // 54 but 50 does not.
        if (alone || 10 * fewest < 6 * most || 10 * common.size() < 6 * (most + 1)) {
          start.push_back(i);
        }
        block[i] = I(start.size() - 1);
      }
      start.push_back(I(m.n));
      const I blocks = I(start.size() - 1);
      // Makes sure that many rows really were joined, or the checks below would say little. Each
      // marked row can add two borders, hence the higher limit.
      ASSERT_LT(blocks, marked ? 150 : 130);
      run(create_vbsr);
      // From here on c.n counts blocks, and n_expanded keeps the number of rows.
      ASSERT_EQ(c.n, blocks);
      EXPECT_EQ(c.n_expanded, m.n);
      EXPECT_EQ(std::vector<I>(c.vbsr_blk_start, c.vbsr_blk_start + blocks + 1), start);
      EXPECT_EQ(std::vector<I>(c.row_block, c.row_block + m.n), block);
      expect_lists(c.xadj, c.adjncy, reached(neighbours, start, false));
      // Only a whole matrix gets a block pattern of its own entries; for a triangle both pointers
      // stay null.
      if (c.store_u) {
        expect_lists(c.vbsr_blk_ptr, c.vbsr_blk_index, reached(given, start, true));
      } else {
        EXPECT_FALSE(c.vbsr_blk_ptr || c.vbsr_blk_index);
      }
      for (I b = 0; b <= blocks; ++b) {
        EXPECT_EQ(c.xadj_copy[b], c.xadj[b]);
        // Without a separate pattern, each block has its neighbours and itself. If the first two
        // blocks have 4 and 2 neighbours, full_ia[2] is 6 + 2 = 8.
        EXPECT_EQ(c.full_ia[b], c.store_u ? c.vbsr_blk_ptr[b] : c.xadj[b] + b);
      }
      // The arrays by rows aren't lost: they move to the scalar fields, while xadj_copy and
      // full_ia now point to new arrays by blocks.
      EXPECT_EQ(c.scalar_xadj_copy, xadj_copy.data());
      EXPECT_EQ(c.scalar_full_ia, full_ia.data());

      run(create_full_ja);
      const I* next = c.full_ja;
      // The lists follow one another in the order of vbsr_perm, here from the last row to the
      // first, with the columns of each row ascending.
      for (const I row : order) {
        ASSERT_EQ(std::vector<I>(next, next + whole[row].size()), whole[row]) << row;
        next += whole[row].size();
      }

      // Whatever the steps left allocated is taken off the account, so a block they forgot to
      // count, or counted twice, shows as a remainder.
      for (I* const block : {c.xadj, c.adjncy, c.xadj_copy, c.full_ia, c.vbsr_blk_start,
                             c.row_block, c.vbsr_blk_ptr, c.vbsr_blk_index, c.full_ja}) {
        c.bytes_now -= int64_t(dod_serv_block_size(block));
        dod_serv_free(block);
      }
      EXPECT_EQ(c.bytes_now, 0);
    }
  }
}
TEST_F(VariableBlocksTest, FindsBlocksByItsSteps) {
#define STEPS(p, I, Context)                                                  \
  analyse_by_steps<I, Context>(dod_roz_##p##roz_create_pattern_for_metis_omp, \
                               dod_roz_##p##roz_create_vbsr_omp,              \
                               dod_roz_##p##roz_create_full_ja_omp);
  DOD_ROZ_FOR_EACH_COPY(STEPS)
}

// ---- A matrix in blocks

template <class R, class I>
struct BlockMatrix {
  // Null pointers ask the conversion to allocate the arrays, and others are taken as the caller's
  // own memory.
  R* values = nullptr;
  I *start = nullptr, *column = nullptr, *first_row = nullptr;
  // The conversion wouldn't deliver -7, so the value still standing after a failed call proves
  // that nothing was written.
  I blocks = -7, largest = -7, positions = -7;

  BlockMatrix() = default;
  // A copy would release the same arrays a second time.
  BlockMatrix(const BlockMatrix&) = delete;
  ~BlockMatrix() {
    dod_serv_free(values);
    for (I* const array : {start, column, first_row}) dod_serv_free(array);
  }
  // Complex values are passed as pairs of real ones, and the last argument tells how many reals
  // make up a value: 1 or 2.
  template <class T, class Convert>
  void fill(Convert* convert, const SparseMatrix<T, I>& m, int similarity) {
    const I n = I(m.n);
    convert(&n, reinterpret_cast<const R*>(m.a.data()), m.ia.data(), m.ja.data(), &blocks, &values,
            &start, &column, &first_row, &largest, I(similarity), &positions,
            I(sizeof(T) / sizeof(R)));
  }
  // One-based first rows of the blocks, closed by the number of rows plus one. Valid only after a
  // successful fill.
  std::vector<I> borders() const { return {first_row, first_row + blocks + 1}; }
};

// The blocks must hold the matrix and zeros, and each of them a value.
template <class T, class I, class Convert>
void convert_to_blocks(Convert* convert) {
  using R = Real<T>;
  using M = SparseMatrix<T, I>;
  for (const auto shape : {M::kSymmetric, M::kWhole}) {
    const auto m = with_nodes(dominant<T, I>(200, shape), {3, 1, 2});
    BlockMatrix<R, I> blocked;
    // Each allocation fails once in turn. After such a call no array may have been handed out, so
    // the next try starts from null pointers again.
    for (int nth = 1;; ++nth) {
      const FailingAllocation failing(nth);
      blocked.fill(convert, m, 60);
      if (!failing.failed()) break;
      ASSERT_FALSE(blocked.values || blocked.start || blocked.column || blocked.first_row);
      ASSERT_EQ(blocked.blocks, -7);
    }
    const std::vector<I> first = blocked.borders();
    ASSERT_LT(blocked.blocks, 250);
    EXPECT_EQ(first.front(), 1);
    EXPECT_EQ(first.back(), m.n + 1);
    Vector<T> dense(m.n * m.n), expected(m.n * m.n);
    for (int64_t i = 0; i < m.n; ++i) {
      for (int64_t k = m.ia[i] - 1; k < m.ia[i + 1] - 1; ++k) {
        expected[i * m.n + m.ja[k] - 1] = m.a[k];
      }
    }
    // A single pointer runs through all blocks, which thus have to lie one after another without
    // gaps, in the order of the lists.
    const T* value = reinterpret_cast<const T*>(blocked.values);
    I largest = 0;
    for (I b = 0; b < blocked.blocks; ++b) {
      largest = std::max(largest, first[b + 1] - first[b]);
      for (I k = blocked.start[b] - 1; k < blocked.start[b + 1] - 1; ++k) {
        const I other = blocked.column[k] - 1;
        if (k >= blocked.start[b]) EXPECT_GT(blocked.column[k], blocked.column[k - 1]);
        bool used = false;
        // Columns form the outer loop, as a block is stored column by column. In a block of three
        // rows and two columns, the fourth value is the first row's second column.
        for (I j = first[other]; j < first[other + 1]; ++j) {
          for (I i = first[b]; i < first[b + 1]; ++i) {
            used |= *value != T();
            dense[(i - 1) * m.n + j - 1] = *value++;
          }
        }
        // A block of nothing but zeros would mean that the pattern lists a block the matrix
        // doesn't have.
        EXPECT_TRUE(used);
      }
    }
    EXPECT_EQ(dense, expected);
    EXPECT_EQ(value - reinterpret_cast<const T*>(blocked.values), blocked.positions);
    EXPECT_EQ(largest, blocked.largest);

    // The caller's own arrays are used as they are.
    Guarded<R> values(blocked.positions * sizeof(T) / sizeof(R));
    Guarded<I> start(blocked.blocks + 1), column(blocked.start[blocked.blocks] - 1),
        first_row(blocked.blocks + 1);
    // The first result is set aside, to be compared with the second and put back. The destructor
    // must find these arrays again, because the guarded ones don't belong to dod_serv_free.
    R* const own = std::exchange(blocked.values, values.data());
    I* const lists[] = {std::exchange(blocked.start, start.data()),
                        std::exchange(blocked.column, column.data()),
                        std::exchange(blocked.first_row, first_row.data())};
    blocked.fill(convert, m, 60);
    EXPECT_EQ(std::exchange(blocked.values, own), values.data());
    EXPECT_EQ(std::exchange(blocked.start, lists[0]), start.data());
    EXPECT_EQ(std::exchange(blocked.column, lists[1]), column.data());
    EXPECT_EQ(std::exchange(blocked.first_row, lists[2]), first_row.data());
    EXPECT_TRUE(std::equal(values.begin(), values.end(), own));
    EXPECT_TRUE(std::equal(column.begin(), column.end(), lists[1]));
    EXPECT_EQ(blocked.borders(), first);
  }
}
TEST_F(VariableBlocksTest, CopiesMatricesToBlocks) {
#define CONVERT(p, I, R)                                 \
  convert_to_blocks<R, I>(dod_roz_##p##convert_to_vbsr); \
  convert_to_blocks<std::complex<R>, I>(dod_roz_##p##convert_to_vbsr);
  DOD_ROZ_FOR_EACH_PRECISION(CONVERT)
}

TEST_F(VariableBlocksTest, ComparesRows) {
  // Rows and borders are one-based, and the last border lies one past the last row. Rows {1, 2, 3}
  // and {1, 2} share two of three columns, or 67 per cent: enough at 60, where the borders are 1,
  // 3, 4, but not at 100.
  const struct {
    int similarity;
    std::vector<std::vector<int32_t>> rows;
    std::vector<int32_t> borders;
  } kCases[] = {
      {100, {{1, 2}, {1, 2}, {3, 4}, {3, 4}}, {1, 3, 5}},
      {100, {{1, 2}, {2}, {3, 4}, {4}}, {1, 3, 5}},  // a triangle stands for the whole matrix
      {100, {{1, 2, 3}, {1, 2}, {3}}, {1, 2, 3, 4}},
      {60, {{1, 2, 3}, {1, 2}, {3}}, {1, 3, 4}},
      {0, {{1}, {2}, {3, 4, 5}, {4, 5}, {5}}, {1, 3, 6}},  // the third is thrice as long
      {0, {{1}, {}, {}, {4}}, {1, 2, 3, 4, 5}},            // rows without entries stay alone
      {80, {{2}, {1}}, {1, 2, 3}},
      {80, {{1, 2}, {1, 2}}, {1, 3}},
      {80, {{1}}, {1, 2}},
  };
  for (const auto& one : kCases) {
    SparseMatrix<double, int32_t> m{int64_t(one.rows.size()), {}, {1}, {}, {}};
    for (const auto& row : one.rows) {
      m.ja.insert(m.ja.end(), row.begin(), row.end());
      m.ia.push_back(int32_t(m.ja.size()) + 1);
    }
    m.a.assign(m.ja.size(), 1);
    BlockMatrix<double, int32_t> blocked;
    blocked.fill(dod_roz_lp64_convert_to_vbsr, m, one.similarity);
    EXPECT_EQ(blocked.borders(), one.borders) << &one - kCases;
  }

  BlockMatrix<double, int32_t> nodes;
  nodes.fill(dod_roz_lp64_convert_to_vbsr, with_nodes(laplacian<double, int32_t>(9, 2), {3}), 70);
  ASSERT_EQ(nodes.blocks, 81);
  // Despite the missing entries, each node of three rows has to come out as one block: block 0
  // starts at row 1, block 1 at row 4, and the end is 244.
  for (int32_t b = 0; b <= 81; ++b) EXPECT_EQ(nodes.first_row[b], 3 * b + 1);
}

// ---- A factor by its arrays

TEST_F(VariableBlocksTest, TellsTheWholeDiagonalOfTheMatrix) {
  // The arguments only carry the types; their values are not used.
  const auto check = []<class T, class I>(T, I) {
    const Shape one = is_complex<T> ? Shape::kHermitian : Shape::kSymmetric;
    for (const auto& [method, shape] : {std::pair(Method::kCholesky, one),
                                        {Method::kBunchKaufman, one},
                                        {Method::kLu, Shape::kUnsymmetric}}) {
      FactorArrays<T, I> f(laplacian<double>(5, 2), {shape, Layout::kVariable});
      Factorization<T, I> factorization{f, method};
      ASSERT_EQ(factorization.run(), 0);
      for (int64_t i = 0; i < f.order; ++i) {
        // The comparison is exact, so the diagonal must arrive without rounding.
        ASSERT_EQ(factorization.matrix_diagonal[i], f.at(i, i)) << "method " << int(method);
      }
    }
  };
  check(double(), int64_t());
  check(float(), int32_t());
  check(dod_complex_double(), int32_t());
  check(dod_complex_float(), int64_t());
}

// ---- The solver

template <class T, class I>
const auto& context_of(const Solver<T, I>& solver) {
  using Context = std::conditional_t<sizeof(I) == 8, zazive_omp_ctx, zazive_omp_ctx_lp64>;
  return *static_cast<const Context*>(solver.handle[1]);
}

TEST_F(VariableBlocksTest, SolvesAsWithSingleRows) {
  for_each_type(70, []<class T, class I>(int mtype, const SparseMatrix<T, I>& in_nodes) {
    SCOPED_TRACE(testing::Message() << "type " << mtype << ", " << sizeof(T) << " bytes, "
                                    << sizeof(I) * 8 << " bits");
    const auto m = with_nodes(in_nodes, {3, 1, 2});
    Solver<T, I> by_rows(mtype), by_blocks(mtype);
    by_blocks.vazav[36] = -60;
    // Twice as many values as rows make two right-hand sides, and both solvers get the same ones.
    const auto b = random_vector<T>(2 * m.n), x = by_rows.solve(13, m, b),
               y = by_blocks.solve(13, m, b);
    EXPECT_LT(worst_residual(m, y, b), 50);
    EXPECT_LT(max_difference(x, y), tolerance<T>(m.n));
    EXPECT_EQ(by_blocks.vazav[21], by_rows.vazav[21]);
    EXPECT_EQ(by_blocks.vazav[22], by_rows.vazav[22]);

    // Marked rows come last, one by one, though they are like others.
    Vector<T> schur[2];
    for (auto* const one : {&by_rows, &by_blocks}) {
      one->vazav[35] = 1;
      one->perm.assign(m.n, 0);
      // Rows 1 and 2, 13 and 14 and so on are marked. The unknowns repeat every six rows, so each
      // pair lies within a node of three and would otherwise tend to share a block.
      for (int64_t i = 1; i < m.n; i += 12) one->perm[i] = one->perm[i + 1] = 1;
      const int64_t order = std::count(one->perm.begin(), one->perm.end(), I(1));
      auto& complement = schur[one == &by_blocks];
      // Starting from NAN keeps an element that was never written from passing as a zero.
      complement.assign(order * order, T(NAN));
      ASSERT_EQ(one->call(12, m, 1, nullptr, complement.data()), 0);
    }
    EXPECT_LT(max_difference(schur[0], schur[1]), 30 * tolerance<T>(m.n));
  });
}

// Velocities and pressure of a cell, where rows without a good diagonal element find mates.
TEST_F(VariableBlocksTest, PairsRowsBesideBlocks) {
  const auto m = stokes<double>(12);
  const auto b = random_vector<double>(m.n);
  Solver<double> solver(-2);
  solver.vazav[12] = 1;
  solver.vazav[36] = -30;
  EXPECT_LT(worst_residual(m, solver.solve(13, m, b), b), 50);
  // One row in three is expected here, which is one for each cell.
  EXPECT_EQ(solver.vazav[22], m.n / 3);
}

// With other patterns than their neighbours', a node's rows would go their own ways.
TEST_F(VariableBlocksTest, EliminatesRowsOfANodeTogether) {
  const auto m = with_nodes(laplacian<double>(20, 2), {3});
  for (const bool in_blocks : {false, true}) {
    Solver<double> solver(2);
    solver.vazav[36] = in_blocks ? -60 : 0;
    ASSERT_EQ(solver.phase(11, m), 0);
    // Gives the place of each row in the order of elimination. Only differences between places are
    // used below, so the base of the numbers doesn't matter.
    const int64_t* const place = context_of(solver).iperm;
    int64_t together = 0;
    for (int64_t i = 0; i < m.n; i += 3) {
      together += place[i + 1] == place[i] + 1 && place[i + 2] == place[i] + 2;
    }
    // With blocks all 400 nodes must keep their three rows in sequence; without them at least one
    // must not, or the comparison would prove nothing.
    EXPECT_EQ(together == m.n / 3, in_blocks) << together;
  }
}

// Each row of a band is like the next one, but they aren't all alike.
TEST_F(VariableBlocksTest, DoesNotTakeABandForABlock) {
  SparseMatrix<double> m{3000, SparseMatrix<double>::kSymmetric, {1}, {}, {}};
  for (int64_t i = 0; i < m.n; ++i) {
    // Away from the ends, a full row has 11 entries. Neighbours share 10 of them, or 91 per cent,
    // but rows three apart only 8, or 73 per cent, which is less than the 80 asked for.
    for (int64_t j = i; j < std::min(i + 6, m.n); ++j) {
      m.ja.push_back(j + 1);
      m.a.push_back(i == j ? 12 : -1);
    }
    m.ia.push_back(int64_t(m.ja.size()) + 1);
  }
  Solver<double> solver(2);
  solver.vazav[36] = -80;
  ASSERT_EQ(solver.phase(11, m), 0);
  // If likeness were passed on from row to row, the band would become one dense block of about 4.5
  // million entries. The limit is 120000, and the matrix itself has nearly 18000.
  EXPECT_LT(context_of(solver).l_ptr[m.n], 40 * m.n);
}

// Rows that have only a diagonal are alike, but share nothing.
TEST_F(VariableBlocksTest, LeavesRowsWithoutNeighboursAlone) {
  SparseMatrix<double> m{3000, SparseMatrix<double>::kSymmetric, {1}, {}, {}};
  for (int64_t i = 1; i <= m.n; ++i) {
    m.ja.push_back(i);
    m.a.push_back(double(i));
    m.ia.push_back(i + 1);
  }
  Solver<double> solver(2);
  solver.vazav[36] = -80;
  ASSERT_EQ(solver.phase(11, m), 0);
  // The pointers are one-based, so n + 1 means one entry per row: the diagonal alone. Joining just
  // two rows would add an entry.
  EXPECT_EQ(context_of(solver).l_ptr[m.n], m.n + 1);
}

// Rows 0 and 1 of a triangle have nothing on the diagonal.
TEST_F(VariableBlocksTest, ListsRowsWithoutADiagonal) {
  // Column 2 holds rows 0 and 2, which tr_colptr and tr_rowind tell. Taken in the order 2, 1, 0,
  // row 2 lists 0 and 2, row 1 nothing and row 0 lists 2, which together make 0, 2, 2.
  int32_t ia[] = {0, 1, 1, 2}, ja[] = {2, 2}, tr_colptr[] = {0, 0, 0, 2}, tr_rowind[] = {0, 2},
          order[] = {2, 1, 0};
  zazive_omp_ctx_lp64 c{};
  c.n_expanded = 3;
  c.a_row_ptr = ia;
  c.a_col_index = ja;
  c.tr_colptr = tr_colptr;
  c.tr_rowind = tr_rowind;
  c.vbsr_perm = order;
  ASSERT_EQ(dod_roz_lp64_roz_create_full_ja_omp(&c), 0);
  EXPECT_EQ(std::vector<int32_t>(c.full_ja, c.full_ja + 3), (std::vector<int32_t>{0, 2, 2}));
  dod_serv_free(c.full_ja);
}

TEST_F(VariableBlocksTest, RefusesBlocksOfValues) {
  const auto m = laplacian<double>(5, 2);
  Solver<double> solver(2);
  // Unlike the negative percentages above, this positive value has to be turned down in the first
  // phase.
  solver.vazav[36] = 3;
  EXPECT_EQ(solver.phase(11, m), -1);
}

}  // namespace
