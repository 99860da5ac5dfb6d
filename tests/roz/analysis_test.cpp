// The steps of the analysis: orders, neighbours, counts, and the way of values into the factor.
#include <dod/core/serv.h>
#include <dod/roz_blocks.h>
#include <omp.h>

#include <csignal>
#include <numeric>

#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/matrix.hpp"

namespace {

using namespace test;

// Exported names by the type of integers.
#define BY_WIDTH(alias, name)             \
  template <class... Values>              \
  void alias(int64_t, Values... values) { \
    dod_roz_##name(values...);            \
  }                                       \
  template <class... Values>              \
  void alias(int32_t, Values... values) { \
    dod_roz_lp64_##name(values...);       \
  }
// The first argument is a mere tag, I(), whose type picks the plain or the lp64 name. The others
// go on unchanged, so integers behind pointers must already have that width.
BY_WIDTH(metis_nodend, metis_nodend_zazive_zel)
BY_WIDTH(metis_mlevelnesteddissection, metis_mlevelnesteddissection_zazive)
BY_WIDTH(invs_perm_mod, invs_perm_mod_zazive)
BY_WIDTH(ladj_mod, ladj_mod_zazive)
BY_WIDTH(lnnt, lnnt_zazive)

class AnalysisTest : public ThreadedTest {};

// The neighbours of row i, which counts from 0, are of[start[i] - 1] up to but without of[start[i
// + 1] - 1]. With start = {1, 3, ...} row 0 has the first two entries.
template <class I>
struct Neighbours {
  std::vector<I> start, of;  // from 1

  // The starts have a closing entry behind the last row, so there is one more of them than rows.
  int64_t size() const { return int64_t(start.size()) - 1; }
  // Both arguments count from 0 while the lists count from 1, hence j + 1. The search is linear
  // and needs no sorted list.
  bool connects(int64_t i, int64_t j) const {
    return std::find(&of[start[i] - 1], &of[start[i + 1] - 1], I(j + 1)) != &of[start[i + 1] - 1];
  }
};

template <class I>
Neighbours<I> neighbours_of(const SparseMatrix<double, I>& m) {
  // A matrix that stores one triangle names an edge once, so the call has to be told to enter it
  // at both ends.
  const I n = I(m.n), threads = 3, serial = 0, triangle = m.shape != m.kWhole;
  // An entry of a triangle makes two neighbours at most, so twice the entries is room enough. The
  // list is not cut to its true length; its end is known from the last start, not from of.size().
  Neighbours<I> g{std::vector<I>(m.n + 1), std::vector<I>(2 * m.a.size())};
  std::vector<I> work(2 * m.n + 2);
  ladj_mod(I(), &n, nullptr, nullptr, &threads, &serial, m.ia.data(), m.ja.data(), nullptr,
           g.start.data(), g.of.data(), work.data(), &triangle);
  return g;
}

TEST_F(AnalysisTest, ListsNeighbours) {
  const auto check = []<class I>(I) {
    for (const auto shape :
         {SparseMatrix<double, I>::kSymmetric, SparseMatrix<double, I>::kWhole}) {
      const auto m = dominant<double, I>(400, shape);
      std::vector<std::vector<I>> expected(m.n);
      m.each([&](int64_t i, int64_t j, auto) {
        // The diagonal is left out, as a row is not its own neighbour.
        if (i != j) expected[i].push_back(I(j + 1));
      });
      const Neighbours<I> g = neighbours_of(m);
      ASSERT_EQ(g.start[0], 1);
      for (int64_t i = 0; i < m.n; ++i) {
        // The lists must come out in ascending order, because the comparison goes entry by entry.
        std::sort(expected[i].begin(), expected[i].end());
        ASSERT_EQ(std::vector<I>(&g.of[g.start[i] - 1], &g.of[g.start[i + 1] - 1]), expected[i]);
      }
    }
  };
  check(int64_t());
  check(int32_t());
}

// ---- Orders

template <class I>
struct Order {
  // The ranges are pairs of first and last position, both inclusive. With p parts, the leaves are
  // pairs 0 to p - 1 and the separators pairs p + 1 to 2p - 1.
  std::vector<I> perm, iperm, ranges;
  // The wish for a number of parts goes in here and the number made comes out: 3 becomes 4 below.
  I parts, error = 0;

  // The constructor makes the call at once and leaves the error to the caller. The graph must
  // count from the same number as given in from. The -7 is no valid entry in any of the arrays, so
  // what the call leaves unwritten can be told.
  Order(Neighbours<I>& g, int threads, int parts, std::vector<I> options = std::vector<I>(8),
        int from = 1)
      : perm(g.size(), -7), iperm(g.size(), -7), ranges(64, -7), parts(I(parts)) {
    const I n = I(g.size()), numflag = I(from), team = I(threads);
    metis_nodend(I(), &n, g.start.data(), g.of.data(), &numflag, options.data(), perm.data(),
                 iperm.data(), &team, ranges.data(), &this->parts, &error);
  }
  // This compares the error, the parts and the whole arrays, with any -7 that was left in them.
  bool operator==(const Order&) const = default;
};

// A part's rows have neighbours in itself and in the separators above it only.
template <class I>
void expect_separated(const Neighbours<I>& g, const Order<I>& order) {
  // Rows that no leaf claims keep -1 and count as separating.
  std::vector<int64_t> leaf_of(g.size(), -1);
  for (int64_t leaf = 0; leaf < order.parts; ++leaf) {
    for (I k = order.ranges[2 * leaf]; k <= order.ranges[2 * leaf + 1]; ++k) {
      // Ranges hold positions in the new order, and perm leads from a position to the row, both
      // from 1. An order made with from = 0 would not fit here.
      leaf_of[order.perm[k - 1] - 1] = leaf;
    }
  }
  int64_t separating = 0;
  for (int64_t i = 0; i < g.size(); ++i) {
    separating += leaf_of[i] < 0;
    for (I e = g.start[i] - 1; e < g.start[i + 1] - 1; ++e) {
      const int64_t other = leaf_of[g.of[e] - 1];
      // An edge passes if one of its ends is separating or both are in the same leaf.
      EXPECT_TRUE(leaf_of[i] < 0 || other < 0 || leaf_of[i] == other) << i;
    }
  }
  // The sizes of the separators must add up to the rows outside the leaves. With 4 parts these are
  // pairs 5, 6 and 7; an empty one, whose last is its first less one, takes away nothing.
  for (int64_t node = order.parts + 1; node < 2 * order.parts; ++node) {
    separating -= order.ranges[2 * node + 1] - order.ranges[2 * node] + 1;
  }
  EXPECT_EQ(separating, 0);
}

TEST_F(AnalysisTest, OrdersTheSameWayWithAnyThreads) {
  const auto check = []<class I>(I) {
    // Large enough to be separated by way of a smaller graph.
    Neighbours<I> g = neighbours_of(laplacian<double, I>(150, 2));
    // The call gets pointers to arrays that it could change, so a copy shows whether it left them
    // alone.
    const Neighbours<I> before = g;
    // One thread gives the order that all other runs are measured against.
    const Order<I> order(g, 1, 3);
    ASSERT_EQ(order.error, 0);
    EXPECT_EQ(order.parts, 4);
    // Going from a row to its position and back must end at the same row, which makes the two
    // arrays inverses.
    for (int64_t v = 0; v < g.size(); ++v) ASSERT_EQ(order.perm[order.iperm[v] - 1], v + 1);
    expect_separated(g, order);
    for (const int threads : {3, 8}) EXPECT_TRUE(order == Order<I>(g, threads, 3)) << threads;
    bool same[4];
#pragma omp parallel num_threads(4)
    // Here the calls themselves run at the same time, on one shared graph and from inside a
    // parallel region. Every thread writes its own element.
    same[omp_get_thread_num()] = order == Order<I>(g, 2, 3);
    EXPECT_EQ(std::count(same, same + 4, true), 4);
    EXPECT_EQ(g.start, before.start);
    EXPECT_EQ(g.of, before.of);

    // This changes the graph in place, so it has to follow the comparisons with the copy.
    for (I& i : g.start) --i;
    for (I& i : g.of) --i;
    const Order<I> from_zero(g, 3, 3, std::vector<I>(8), 0);
    for (int64_t k = 0; k < g.size(); ++k) ASSERT_EQ(from_zero.perm[k], order.perm[k] - 1);
    // With 4 parts there are 8 pairs, thus 16 numbers. Pair 4 belongs to no leaf or separator, yet
    // it must shift by one as well.
    for (int64_t k = 0; k < 16; ++k) EXPECT_EQ(from_zero.ranges[k], order.ranges[k] - 1);
  };
  check(int64_t());
  check(int32_t());
}

// A row that is connected with all others goes last if the options say so.
TEST_F(AnalysisTest, OrdersDenseRowsLast) {
  SparseMatrix<double> m{400, SparseMatrix<double>::kSymmetric, {1}, {}, {}};
  for (int64_t i = 0; i < m.n; ++i) {
    // Row 0 has an entry in every column, any other just its diagonal and the next column. The
    // minimum keeps the last row within the matrix.
    for (int64_t j = i; j < (i == 0 ? m.n : std::min(i + 2, m.n)); ++j) m.ja.push_back(j + 1);
    m.ia.push_back(int64_t(m.ja.size()) + 1);
  }
  // Only the pattern matters for the neighbours, so any value will do.
  m.a.assign(m.ja.size(), 1);
  Neighbours<int64_t> g = neighbours_of(m);
  const Order<int64_t> order(g, 2, 2, {1, 3, 1, 2, 0, 1, 200, 1});
  ASSERT_EQ(order.error, 0);
  EXPECT_EQ(order.perm.back(), 1);
  // With two parts the separator is pair 3. Its last position is the end of the order, so the
  // dense row falls into it.
  EXPECT_EQ(order.ranges[2 * 3 + 1], m.n);
}

// The program's random numbers and signals are its own.
TEST_F(AnalysisTest, LeavesTheProcessAlone) {
  Neighbours<int64_t> g = neighbours_of(laplacian<double>(12, 3));
  std::srand(5);
  const int first = std::rand(), second = std::rand();
  // The same seed gives the same sequence again. One number is drawn before the call and one after
  // it; the second is right only if the call neither drew from the generator nor seeded it.
  std::srand(5);
  EXPECT_EQ(std::rand(), first);
  // The plus turns the lambda into a plain function pointer, which can be compared later.
  const auto handler = +[](int) {};
  std::signal(SIGTERM, handler);
  EXPECT_EQ(Order<int64_t>(g, 3, 1).error, 0);
  // Setting a handler returns the one before it, which must still be ours. This also gives the
  // signal its default back.
  EXPECT_EQ(std::signal(SIGTERM, SIG_DFL), handler);
  EXPECT_EQ(std::rand(), second);
}

TEST_F(AnalysisTest, ReportsWhatItCannotOrder) {
  // Nobody has the memory for such a graph; it is refused before it is read.
  const int64_t many = int64_t(1) << 31, one = 1;
  int64_t parts = 1, error = 0, options[8] = {};
  dod_roz_metis_nodend_zazive_zel(&many, nullptr, nullptr, &one, options, nullptr, nullptr, &one,
                                  nullptr, &parts, &error);
  EXPECT_NE(error, 0);
  // The loop below expects -1 for a failed allocation, so this refusal must have another code.
  EXPECT_NE(error, -1);

  Neighbours<int64_t> g = neighbours_of(laplacian<double>(150, 2));
  const Neighbours<int64_t> before = g;
  int refused = 0;
  // Early allocations fail one by one, later ones in growing steps: up to 16 by 1, then 18, 20 and
  // so on to 32, then 35. This keeps the number of runs small where there are many allocations.
  for (int nth = 1;; nth += 1 + nth / 16) {
    const FailingAllocation failing(nth);
    const Order<int64_t> order(g, 2, 2);
    // The run made fewer allocations than nth, so nothing failed and there is no error to expect.
    if (!failing.failed()) break;
    ++refused;
    ASSERT_EQ(order.error, -1) << nth;
  }
  // With the steps above, the 51st refusal is at nth = 202, so a run must get at least that far.
  EXPECT_GT(refused, 50);  // METIS's own among them
  EXPECT_EQ(g.start, before.start);
  EXPECT_EQ(g.of, before.of);
  // Failures must leave nothing behind that spoils a later call.
  EXPECT_EQ(Order<int64_t>(g, 2, 2).error, 0);
}

// A row among its own neighbours, an edge that only one end knows or has twice, and others that
// lead nowhere.
TEST_F(AnalysisTest, RefusesWhatIsNoGraph) {
  const Neighbours<int32_t> good = neighbours_of(laplacian<double, int32_t>(30, 2));
  const auto error = [&](size_t place, int32_t neighbour) {
    Neighbours<int32_t> g = good;
    // Place 0 is the first neighbour of row 1, so each wrong number below becomes a neighbour of
    // that row.
    g.of[place] = neighbour;
    return Order<int32_t>(g, 2, 2).error;
  };
  // Putting back the same number shows that the graph is accepted without a change.
  EXPECT_EQ(error(0, good.of[0]), 0);
  for (const int32_t wrong : {1, 500, 901, 0, good.of[1]}) EXPECT_LT(error(0, wrong), -1) << wrong;
  Neighbours<int32_t> g = good;
  // Row 10, from 0, now starts behind its end.
  std::swap(g.start[10], g.start[11]);
  EXPECT_LT((Order<int32_t>(g, 2, 2).error), -1);
}

// A part of a graph in METIS's own record, whose memory the call takes over.
template <class I>
void order_a_part() {
  struct {
    void *gdata, *rdata;
    I nvtxs, nedges;
    I *xadj, *vwgt, *vsize, *adjncy, *adjwgt, *adjwgtsum, *label;
    void* others[20];
  } part = {};
  Neighbours<I> g = neighbours_of(laplacian<double, I>(24, 2));
  for (I& i : g.start) --i;
  for (I& i : g.of) --i;
  const I n = I(g.size()), lastvtx = 2 * n;
  part.nvtxs = n;
  part.xadj = g.start.data();
  part.adjncy = g.of.data();
  // This block and the labels come from the library's allocator because the call releases them.
  // The other arrays belong to vectors and stay theirs.
  part.gdata = dod_serv_malloc(8, 64);
  part.label = static_cast<I*>(dod_serv_malloc(n * sizeof(I), 64));
  // Results are stored by label, not by number within the part. Even labels leave gaps, which must
  // stay untouched.
  for (I i = 0; i < n; ++i) part.label[i] = 2 * i;
  // The rows of one corner outweigh all others.
  std::vector<I> weights(n, 1);
  // The grid is 24 wide, so these are 8 by 8 rows of weight 30, 1920 together, against 512 for the
  // rest. Halves of equal count could be far from equal weight.
  for (I i = 0; i < n / 3; ++i) weights[i] = i % 24 < 8 ? 30 : 1;
  part.vwgt = weights.data();
  std::vector<I> order(2 * n, -7), ranges(8, -1);
  I error = 0;
  char control[280] = {};
  metis_mlevelnesteddissection(I(), control, &part, order.data(), 1.1f, lastvtx, ranges.data(),
                               I(0), I(2), I(1), I(3), I(2), &error);
  ASSERT_EQ(error, 0);
  EXPECT_FALSE(part.gdata || part.label);
  std::vector<char> taken(n);
  for (I i = 0; i < n; ++i) {
    EXPECT_EQ(order[2 * i + 1], -7);
    // Positions are given out downwards from lastvtx, so n rows fill n to 2n - 1.
    ASSERT_TRUE(order[2 * i] >= n && order[2 * i] < lastvtx);
    taken[order[2 * i] - n] = 1;
  }
  // As many different positions as rows means that none was given twice.
  EXPECT_EQ(std::count(taken.begin(), taken.end(), 1), n);
  // Two leaves and, in the last place, their separator.
  EXPECT_EQ(ranges[0], n);
  EXPECT_EQ(ranges[2], ranges[1] + 1);
  EXPECT_EQ(ranges[6], ranges[3] + 1);
  EXPECT_EQ(ranges[7], lastvtx - 1);
  // Pair 2 belongs to neither leaf nor separator and keeps its first value.
  EXPECT_EQ(ranges[4], -1);
  // They have as much weight as each other.
  I weight[2] = {};
  for (I i = 0; i < n; ++i) {
    // Rows of the separator are left out; the comparison gives 0 for the first leaf and 1 for the
    // second.
    if (order[2 * i] < ranges[6]) weight[order[2 * i] >= ranges[2]] += weights[i];
  }
  EXPECT_LT(std::max(weight[0], weight[1]), 2 * std::min(weight[0], weight[1]));
}
TEST_F(AnalysisTest, OrdersPartsOfGraphs) {
  order_a_part<int64_t>();
  order_a_part<int32_t>();
}

// ---- The factor

// What a factor's columns have below the diagonal, by plain elimination.
template <class I>
std::vector<std::vector<char>> eliminate(const Neighbours<I>& g, const std::vector<I>& perm) {
  const int64_t n = g.size();
  std::vector<std::vector<char>> l(n, std::vector<char>(n));
  for (int64_t j = 0; j < n; ++j) {
    // Columns and rows of l are positions in the new order, so perm leads back to the rows of the
    // graph.
    for (int64_t i = j + 1; i < n; ++i) l[j][i] = g.connects(perm[j] - 1, perm[i] - 1);
  }
  // The first entry below the diagonal is the column's parent. Passing the pattern to it alone is
  // enough, since the parent passes it on in turn: rows 2 and 5 in column 0 put row 5 into column
  // 2. Ascending order makes a column complete before it is passed on. Without a parent, up is n
  // and the inner loop does not run.
  for (int64_t j = 0; j < n; ++j) {
    const int64_t up = std::find(l[j].begin(), l[j].end(), 1) - l[j].begin();
    for (int64_t i = up + 1; i < n; ++i) l[up][i] |= l[j][i];
  }
  return l;
}

template <class I>
std::vector<I> shuffled(int64_t n) {
  std::vector<I> perm(n);
  std::iota(perm.begin(), perm.end(), I(1));
  // The fixed seed gives the same order in every run.
  std::shuffle(perm.begin(), perm.end(), std::mt19937(7));
  return perm;
}
template <class I>
std::vector<I> inverse_of(const std::vector<I>& perm) {
  std::vector<I> iperm(perm.size());
  // For perm = {2, 3, 1} this gives {3, 1, 2}.
  for (size_t k = 0; k < perm.size(); ++k) iperm[perm[k] - 1] = I(k + 1);
  return iperm;
}

template <class I, class Context>
void count_entries(int32_t (*count)(Context*)) {
  const Neighbours<I> g =
      neighbours_of(dominant<double, I>(150, SparseMatrix<double, I>::kSymmetric));
  const I n = I(g.size());
  const std::vector<I> perm = shuffled<I>(n), iperm = inverse_of(perm);
  const auto l = eliminate(g, perm);
  std::vector<I> parent(n), rows(n, -7), columns(n, 0), expected_rows(n), expected_columns(n);
  int64_t total = -7, expected = 0;
  I error = -7;
  for (I j = 0; j < n; ++j) {
    const I up = I(std::find(l[j].begin(), l[j].end(), 1) - l[j].begin());
    // Parents count from 1, and 0 marks a column without one.
    parent[j] = up < n ? up + 1 : 0;
    // Column counts include the diagonal, row counts do not.
    expected_columns[j] = I(1 + std::count(l[j].begin(), l[j].end(), 1));
    expected += expected_columns[j];
    for (I i = 0; i < n; ++i) expected_rows[i] += l[j][i];
  }
  const auto run = [&] {
    lnnt(I(), &n, g.start.data(), g.of.data(), perm.data(), iperm.data(), parent.data(), &total,
         rows.data(), columns.data(), nullptr, &error);
  };
  {
    // The third allocation fails within this block alone; the same arguments must then succeed.
    const FailingAllocation failing(3);
    run();
    EXPECT_EQ(error, 1);
  }
  run();
  EXPECT_EQ(error, 0);
  EXPECT_EQ(total, expected);
  EXPECT_EQ(rows, expected_rows);
  EXPECT_EQ(columns, expected_columns);

  // The same from a context, whose arrays count from 0.
  std::vector<I> start = g.start, of = g.of, order = perm, place = iperm, up = parent,
                 counted(n, -7);
  // A column without a parent goes from 0 to -1 by this.
  for (auto* const numbers : {&start, &of, &order, &place, &up}) {
    for (I& i : *numbers) --i;
  }
  Context c{};
  c.n = n;
  c.xadj = start.data();
  c.adjncy = of.data();
  c.perm = order.data();
  c.iperm = place.data();
  c.parent = up.data();
  c.col_count = counted.data();
  {
    const FailingAllocation failing(3);
    EXPECT_EQ(count(&c), -2);
  }
  EXPECT_EQ(count(&c), 0);
  EXPECT_EQ(counted, expected_columns);
}
TEST_F(AnalysisTest, CountsTheFactorsEntries) {
#define COUNT(p, I, Context) count_entries<I, Context>(dod_roz_##p##roz_nnz_count_omp);
  DOD_ROZ_FOR_EACH_COPY(COUNT)
}

// Every value must find the place of its row and column, or of its mirror image, in supernodes of
// three columns.
template <class I>
void map_values() {
  const auto m = dominant<double, I>(90, SparseMatrix<double, I>::kSymmetric);
  const I n = I(m.n), supernodes = n / 3, wants_rows = 1, entries = m.ia[n] - 1;
  const std::vector<I> perm = shuffled<I>(n), iperm = inverse_of(perm);
  const auto l = eliminate(neighbours_of(m), perm);
  std::vector<I> first_column{1}, rows;
  std::vector<int64_t> list{1}, position{1};
  // The pair at index 0 is a filler, so that positions from 1 can be used as they are.
  std::vector<std::pair<I, I>> place(1);  // the row and column at each position of the factor
  for (I s = 0; s < supernodes; ++s) {
    const size_t start = rows.size();
    for (I i = 3 * s; i < n; ++i) {
      // The supernode's own three rows always belong to it, and a row below does if any of the
      // three columns has an entry there.
      if (i < 3 * s + 3 || l[3 * s][i] || l[3 * s + 1][i] || l[3 * s + 2][i]) rows.push_back(i + 1);
    }
    for (I j = 3 * s + 1; j <= 3 * s + 3; ++j) {
      // Each column holds all rows of its supernode, even those above the diagonal. With 5 rows in
      // the first supernode, its columns start at 1, 6 and 11, and the next one at 16.
      for (size_t k = start; k < rows.size(); ++k) place.push_back({rows[k], j});
      position.push_back(int64_t(place.size()));
    }
    first_column.push_back(3 * s + 4);
    list.push_back(int64_t(rows.size()) + 1);
  }
  std::vector<I> number(entries), comb_ptr(n + 1), comb_col(2 * entries), comb_src(2 * entries),
      work_a(n), start(n + 1), matrix_row(entries);
  std::vector<int64_t> work_b(n), where(entries);
  invs_perm_mod(I(), &n, m.ia.data(), m.ja.data(), perm.data(), iperm.data(), &supernodes,
                first_column.data(), nullptr, list.data(), rows.data(), position.data(),
                number.data(), comb_ptr.data(), comb_col.data(), comb_src.data(), work_a.data(),
                work_b.data(), nullptr, start.data(), where.data(), matrix_row.data(), &wants_rows);
  std::vector<I> owner(entries);
  // The row of each value, which the matrix itself only gives through its starts.
  for (I i = 0; i < n; ++i) std::fill(&owner[m.ia[i] - 1], &owner[m.ia[i + 1] - 1], i + 1);
  std::vector<char> used(entries);
  ASSERT_EQ(start[0], 1);
  // Together with the check that no value is used twice, this means that all are used.
  ASSERT_EQ(start[n], entries + 1);
  for (I j = 0; j < n; ++j) {
    for (I k = start[j] - 1; k < start[j + 1] - 1; ++k) {
      // The size of the number is the position in the factor; its sign tells whether the value
      // goes there itself or as its mirror image.
      const auto [row, column] = place[std::abs(where[k])];
      const I value = number[k] - 1;
      ASSERT_FALSE(used[value]++);
      EXPECT_EQ(column, j + 1);
      EXPECT_EQ(matrix_row[k], perm[row - 1]);
      // A mirrored value has its matrix column where the factor has the row, so the two change
      // roles.
      EXPECT_EQ(where[k] > 0 ? owner[value] : m.ja[value], perm[row - 1]);
      EXPECT_EQ(where[k] > 0 ? m.ja[value] : owner[value], perm[column - 1]);
      // Within a column the positions must ascend. As k counts from 0 and start from 1, the
      // condition leaves out the column's first entry.
      if (k >= start[j]) EXPECT_GT(std::abs(where[k]), std::abs(where[k - 1]));
    }
  }
}
TEST_F(AnalysisTest, MapsValuesIntoTheFactor) {
  map_values<int64_t>();
  map_values<int32_t>();
}

}  // namespace
