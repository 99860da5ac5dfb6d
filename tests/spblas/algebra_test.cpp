// Sums and products of sparse matrices, against plain loops over triplets.
#include "core/spblas/algebra.hpp"

#include <dlfcn.h>
#include <dod/serv.h>
#include <dod/spblas.h>
#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <map>
#include <numeric>

#include "tests/kit/guarded.hpp"
#include "tests/kit/meeting.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/spblas/matrix.hpp"

// Checks sums of sparse matrices, sparse products and products into a dense matrix against
// reference results kept in ordered maps. The typed tests build random triplets, work out the
// expected entries in plain loops and let check_requests drive the sparse routines through their
// request modes, with Result holding the output arrays and their guards. The later tests use
// double values with 64-bit indices and look at one property at a time, such as sorting, empty
// sizes, stale row pointers, threads or failing allocations. Kernels for that kind are defined
// here as forwarders that count in calls and attend meeting, which is how the tests of skipped
// work and of threading see inside a routine.
static test::Meeting meeting;
// Atomic because kernels may run in several threads at once. It grows over the whole program, so
// calls_for sets it to zero before the call it measures.
static std::atomic<int> calls;  // of the kernels below

// The program defines these kernels itself and forwards.
#define FORWARD(kernel, parameters, arguments)                                                \
  void dod::kernel parameters {                                                               \
    static const auto real = reinterpret_cast<void(*) parameters>(dlsym(RTLD_NEXT, #kernel)); \
    ++calls;                                                                                  \
    meeting.attend();                                                                         \
    real arguments;                                                                           \
  }
using Matrix = dod::Bsr<double, int64_t>;
using ResultMatrix = dod::CsrResult<double, int64_t>;
// RTLD_NEXT looks for the definition after this one in the search order, so a forwarder does not
// call itself. The pointer is looked up once, in a static whose initialisation is thread-safe.
// Both lists are passed in parentheses to keep their commas from splitting macro arguments, and
// the arguments must follow the order of the parameters.
FORWARD(dod_spblas_dbsr_add,
        (const Matrix& a, const double& beta, const Matrix& b, const Range& rows, Pass pass,
         const ResultMatrix& c, const dod::ColumnTable<int64_t>& table),
        (a, beta, b, rows, pass, c, table))
FORWARD(dod_spblas_dbsr_multiply,
        (const Matrix& a, const Matrix& b, const Range& rows, Pass pass, const ResultMatrix& c,
         const dod::ColumnTable<int64_t>& table),
        (a, b, rows, pass, c, table))
FORWARD(dod_spblas_dbsr_multiply_dense,
        (const Matrix& a, const Matrix& b, const Range& rows, const double& alpha,
         const double& beta, const Dense<double>& c),
        (a, b, rows, alpha, beta, c))

namespace {

using namespace test;

template <class T, class I>
struct Routines {
  static constexpr auto csradd = DOD_SPBLAS_ROUTINE(T, I, csradd);
  static constexpr auto csrmultcsr = DOD_SPBLAS_ROUTINE(T, I, csrmultcsr);
  static constexpr auto csrmultd = DOD_SPBLAS_ROUTINE(T, I, csrmultd);
};

// Keys are zero-based pairs of row and column, and the map orders them by row first.
// check_requests relies on that order to find the row in which the room runs out.
template <class T>
using Entries = std::map<std::pair<int64_t, int64_t>, Wide<T>>;

// An absent place starts at zero, so entries of both summands at one place meet there. A place
// whose values cancel stays in the map, because the routines are expected to report it as an entry
// too.
template <class T>
void add_to(Entries<T>& sum, const Triplets<Wide<T>>& a, Wide<T> factor) {
  for (const auto& e : a.entries) sum[{e.row, e.column}] += factor * e.value;
}

template <class T>
Triplets<Wide<T>> operand(const Triplets<T>& stored, char trans) {
  const auto a = described(stored, "GLN");
  return trans == 'N' ? a : transposed(a, trans == 'C');
}

// Groups b by rows, then lets each entry of a at (i, j) meet row j of b. With 3 at (0, 2) in a and
// 4 at (2, 5) in b, 12 is added at (0, 5). The size of the map is thus the number of entries by
// structure, whatever their values.
template <class T>
Entries<T> plain_product(const Triplets<Wide<T>>& a, const Triplets<Wide<T>>& b) {
  std::vector<std::vector<Triplet<Wide<T>>>> rows(b.rows);
  for (const auto& e : b.entries) rows[e.row].push_back(e);
  Entries<T> product;
  for (const auto& e : a.entries) {
    for (const auto& f : rows[e.column]) product[{e.row, f.column}] += e.value * f.value;
  }
  return product;
}

// The arrays of a result, with a guard behind nzmax entries.
template <class T, class I>
struct Result {
  Vector<T> c;
  std::vector<I> jc, ic;
  // Starts at a value no test expects, so a routine that leaves info unset is noticed.
  I nzmax, info = 99;

  // The sizes of c and jc come from the parameter nzmax, which hides the member of that name. The
  // member is initialised after the arrays, so it could not be used for them.
  Result(int64_t rows, int64_t nzmax)
      : c(nzmax + 1, T(77)), jc(nzmax + 1, -7), ic(rows + 1, -1), nzmax(I(nzmax)) {}

  // Expects the given entries in the first rows, each once.
  void expect(const Entries<T>& entries, int64_t rows, bool ascending) const {
    // A failed ASSERT leaves just this function, and the calling test goes on. Row pointers and
    // columns in the result are one-based, hence the subtractions of 1 below.
    ASSERT_EQ(ic[0], 1);
    EXPECT_EQ(c.back(), T(77));
    EXPECT_EQ(jc.back(), -7);
    // Entries are struck from a copy as they are found, so a column that occurs twice in a row
    // fails the second search.
    Entries<T> left = entries;
    for (int64_t row = 0; row < rows; ++row) {
      for (int64_t at = ic[row] - 1; at < ic[row + 1] - 1; ++at) {
        const auto found = left.find({row, jc[at] - 1});
        ASSERT_NE(found, left.end()) << "row " << row << " column " << jc[at];
        ASSERT_LE(std::abs(found->second - widen(c[at])), tolerance<T>(400));
        left.erase(found);
        // A row starts at the zero-based position ic[row] - 1, so this holds from its second entry
        // on. With ic[row] = 4 the row starts at 3 and the first comparison is made at 4, between
        // positions 3 and 4.
        if (ascending && at >= ic[row]) ASSERT_LT(jc[at - 1], jc[at]);
      }
    }
    // Entries from the row numbered rows on may remain, as after a call with too little room. The
    // message is evaluated on failure alone, when left.begin() is a real entry.
    const auto beyond = left.lower_bound({rows, 0});
    EXPECT_EQ(left.begin(), beyond)
        << "an entry of row " << left.begin()->first.first << " is missing";
  }
};

template <class K>
class SparseAlgebra : public TeamTest<4> {};
TYPED_TEST_SUITE(SparseAlgebra, Kinds);

// Runs a routine in one call, in a counting and a filling call, and with too little room.
// run(request, result) makes the call. One thread makes and places all rows in one pass.
template <class T, class I, class Run>
void check_requests(const Entries<T>& expected, int64_t rows, bool ascending, Run run) {
  // The expected map must not be empty: size - 1 is used as a room below, and the entry at index
  // room is dereferenced.
  const int64_t size = expected.size();
  Result<T, I> whole(rows, size), stepwise(rows, size);
  for (int threads : {1, 4}) {
    dod_serv_set_num_threads(threads);
    // New arrays bring back the guards and the initial info, so the run with four threads cannot
    // pass on what one thread left behind.
    whole = Result<T, I>(rows, size);
    run(0, whole);
    EXPECT_EQ(whole.info, 0);
    whole.expect(expected, rows, ascending);
  }

  // Counting has to work without room and leave jc alone. The filling call below still passes zero
  // and is expected to succeed, so zero sets no limit there, while the positive rooms further down
  // do.
  stepwise.nzmax = 0;
  run(1, stepwise);
  EXPECT_EQ(stepwise.info, 0);
  EXPECT_EQ(stepwise.ic, whole.ic);
  EXPECT_EQ(stepwise.jc[0], -7);
  run(2, stepwise);
  EXPECT_EQ(stepwise.info, 0);
  stepwise.expect(expected, rows, ascending);

  for (int threads : {1, 4}) {
    dod_serv_set_num_threads(threads);
    for (int request : {0, 2}) {
      for (const int64_t room : {size - 1, size / 2}) {
        Result<T, I> narrow(rows, room);
        // The filling call takes its row pointers from here, as if a counting call had gone
        // before.
        narrow.ic = whole.ic;
        run(request, narrow);
        // The entry at index room is the first that does not fit. With rows of 2, 3 and 1 entries
        // and room for 3, index 3 lies in row 1, so info must be 2, and just row 0 is compared.
        const int64_t first_without = std::next(expected.begin(), room)->first.first;
        EXPECT_EQ(narrow.info, first_without + 1) << "room " << room;
        EXPECT_EQ(narrow.ic, whole.ic);
        narrow.expect(expected, first_without, ascending);
      }
    }
  }
}

TYPED_TEST(SparseAlgebra, AddsInOneCallOrTwo) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const I m = 300, n = 170, sort = 0;
  const T beta = random_vector<T>(1, 9)[0];
  const auto a = random_triplets<T>(m, n);
  const Compressed<T, I> a_arrays(a, false, 1);
  for (char trans : {'N', 'T', 'C'}) {
    // The stored b is n by m when it is transposed, so that op(b) has the shape of a.
    const auto b = trans == 'N' ? random_triplets<T>(m, n, 2) : random_triplets<T>(n, m, 2);
    const Compressed<T, I> b_arrays(b, false, 1);
    Entries<T> sum;
    add_to<T>(sum, described(a, "GLN"), 1);
    add_to<T>(sum, operand(b, trans), widen(beta));
    check_requests<T, I>(sum, m, true, [&](I request, Result<T, I>& to) {
      Routines<T, I>::csradd(&trans, &request, &sort, &m, &n, a_arrays.val.data(),
                             a_arrays.indx.data(), a_arrays.pntrb.data(), &beta,
                             b_arrays.val.data(), b_arrays.indx.data(), b_arrays.pntrb.data(),
                             to.c.data(), to.jc.data(), to.ic.data(), &to.nzmax, &to.info);
    });
  }
}

TYPED_TEST(SparseAlgebra, MultipliesInOneCallOrTwo) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const I m = 200, n = 150, k = 90;
  const auto a = random_triplets<T>(m, n);
  for (char trans : {'N', 'T', 'C'}) {
    const auto b = random_triplets<T>(trans == 'N' ? n : m, k, 2);
    const auto product = plain_product<T>(operand(a, trans), described(b, "GLN"));
    for (I sort : {0, 3, 7}) {
      // Made anew for each value of sort, since the routine may reorder its operands in place and
      // a sorted one would carry over to the next value.
      Compressed<T, I> a_arrays(a, false, 1), b_arrays(b, false, 1);
      check_requests<T, I>(
          product, trans == 'N' ? m : n, sort != 7, [&](I request, Result<T, I>& to) {
            Routines<T, I>::csrmultcsr(&trans, &request, &sort, &m, &n, &k, a_arrays.val.data(),
                                       a_arrays.indx.data(), a_arrays.pntrb.data(),
                                       b_arrays.val.data(), b_arrays.indx.data(),
                                       b_arrays.pntrb.data(), to.c.data(), to.jc.data(),
                                       to.ic.data(), &to.nzmax, &to.info);
          });
    }
  }
}

TYPED_TEST(SparseAlgebra, MultipliesIntoDenseMatrix) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  // ldc exceeds the rows of the result for either operation, 200 or 150, so every column ends in
  // elements that must keep their 77.
  const I m = 200, n = 150, k = 90, ldc = 203;
  const auto a = random_triplets<T>(m, n);
  const Compressed<T, I> a_arrays(a, false, 1);
  for (char trans : {'N', 'T', 'C'}) {
    const auto b = random_triplets<T>(trans == 'N' ? n : m, k, 2);
    const Compressed<T, I> b_arrays(b, false, 1);
    const int64_t rows = trans == 'N' ? m : n;
    // result is copied before the zeros go in and stays 77 throughout. The routine therefore has
    // to write zeros itself where the product has no entry.
    Vector<T> expected(ldc * k, T(77)), result = expected;
    for (int64_t j = 0; j < k; ++j) std::fill_n(&expected[j * ldc], rows, T{});
    for (const auto& [place, value] : plain_product<T>(operand(a, trans), described(b, "GLN"))) {
      expected[place.first + place.second * ldc] = T(value);
    }
    for (int threads : {1, 4}) {
      dod_serv_set_num_threads(threads);
      Vector<T> c = result;
      Routines<T, I>::csrmultd(&trans, &m, &n, &k, a_arrays.val.data(), a_arrays.indx.data(),
                               a_arrays.pntrb.data(), b_arrays.val.data(), b_arrays.indx.data(),
                               b_arrays.pntrb.data(), c.data(), &ldc);
      EXPECT_LE(max_difference(c, expected), tolerance<T>(400)) << trans << " threads " << threads;
    }
  }
}

// Double products of fixed matrices, for what does not depend on the kind.
struct SquareProduct {
  // Declared first, because the initialisers of the members below use it.
  const int64_t order = 120;
  Compressed<double, int64_t> a{random_triplets<double>(order, order), false, 1};
  Compressed<double, int64_t> b{random_triplets<double>(order, order, 2), false, 1};
  // Has room for a full matrix, 14400 entries, so nzmax never stops a sparse result and
  // multiply_dense can use the same array.
  Result<double, int64_t> c{order, order* order};

  // Depending on sort this reorders a and b, so a test that looks at their order needs a new
  // object for each run.
  void run(char trans, int64_t sort) {
    const int64_t request = 0;
    dod_spblas_dod_dcsrmultcsr(&trans, &request, &sort, &order, &order, &order, a.val.data(),
                               a.indx.data(), a.pntrb.data(), b.val.data(), b.indx.data(),
                               b.pntrb.data(), c.c.data(), c.jc.data(), c.ic.data(), &c.nzmax,
                               &c.info);
  }
  void add() {
    const int64_t request = 0, sort = 0;
    const double beta = 1;
    dod_spblas_dod_dcsradd("N", &request, &sort, &order, &order, a.val.data(), a.indx.data(),
                           a.pntrb.data(), &beta, b.val.data(), b.indx.data(), b.pntrb.data(),
                           c.c.data(), c.jc.data(), c.ic.data(), &c.nzmax, &c.info);
  }
  void multiply_dense() {
    dod_spblas_dod_dcsrmultd("T", &order, &order, &order, a.val.data(), a.indx.data(),
                             a.pntrb.data(), b.val.data(), b.indx.data(), b.pntrb.data(),
                             c.c.data(), &order);
  }
  // Looks at each row by itself, through one-based pointers. Equal neighbours pass as ascending.
  static bool ascend(const std::vector<int64_t>& columns, const std::vector<int64_t>& rows) {
    for (size_t row = 0; row + 1 < rows.size(); ++row) {
      if (!std::is_sorted(&columns[rows[row] - 1], &columns[rows[row + 1] - 1])) return false;
    }
    return true;
  }
};

TEST(SparseProduct, SortsTheMatricesAskedFor) {
  // Indexed by sort, and naming the matrices whose rows ascend after the call. For 3 these are
  // both operands and the result, for 7 none, and 8, which is out of range, acts like 0.
  const std::string sorted[] = {"C", "AC", "BC", "ABC", "A", "B", "AB", "", "C"};
  for (int64_t sort = 0; sort < 9; ++sort) {
    SquareProduct product;
    product.run('N', sort);
    std::string found;
    if (product.ascend(product.a.indx, product.a.pntrb)) found += 'A';
    if (product.ascend(product.b.indx, product.b.pntrb)) found += 'B';
    if (product.ascend(product.c.jc, product.c.ic)) found += 'C';
    EXPECT_EQ(found, sorted[sort]) << sort;
  }
}

// A transposed matrix without rows has a result all the same: one without entries.
TEST(SparseProduct, TakesSizesBelowOneAsZero) {
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(4);
  const int64_t n = 3, k = 2, request = 0, sort = 3, beyond = int64_t{1} << 40;
  for (int64_t m : {0, -3}) {
    // Just the element none points to holds a usable pointer. Reading one further, or at none + m
    // for m = -3, which is pointers[1], gives 2^40 and would lead far outside any array.
    const int64_t pointers[] = {beyond, beyond, beyond, beyond, 1, beyond}, *none = &pointers[4];
    Result<double, int64_t> sparse(n, 1), dense(n, n * k);
    dod_spblas_dod_dcsrmultcsr("T", &request, &sort, &m, &n, &k, nullptr, nullptr, none, nullptr,
                               nullptr, none, sparse.c.data(), sparse.jc.data(), sparse.ic.data(),
                               &sparse.nzmax, &sparse.info);
    EXPECT_EQ(sparse.info, 0);
    EXPECT_EQ(sparse.ic, (std::vector<int64_t>{1, 1, 1, 1}));
    dod_spblas_dod_dcsrmultd("T", &m, &n, &k, nullptr, nullptr, none, nullptr, nullptr, none,
                             dense.c.data(), &n);
    EXPECT_EQ(dense.c, (std::vector<double>{0, 0, 0, 0, 0, 0, 77}));
  }
}

// More columns than any memory holds elements.
TEST(SparseProduct, NeedsNoMemoryForColumnsWithoutEntries) {
  const int64_t n = 3, width = int64_t{1} << 60, request = 0, sort = 0;
  const double one = 1;
  const std::vector<double> values{1, 2, 3};
  const std::vector<int64_t> pntr{1, 2, 3, 4}, diagonal{1, 2, 3}, columns{width, 7, width - 1};
  // The diagonal and the other columns share no place, so the sum takes exactly 3 + 3 entries and
  // the product 3.
  Result<double, int64_t> sum(n, 6), product(n, 3);
  dod_spblas_dod_dcsradd("N", &request, &sort, &n, &width, values.data(), diagonal.data(),
                         pntr.data(), &one, values.data(), columns.data(), pntr.data(),
                         sum.c.data(), sum.jc.data(), sum.ic.data(), &sum.nzmax, &sum.info);
  EXPECT_EQ(sum.info, 0);
  EXPECT_EQ(sum.jc, (std::vector<int64_t>{1, width, 2, 7, 3, width - 1, -7}));
  auto a = values, b = values;
  auto ja = diagonal, jb = columns;
  dod_spblas_dod_dcsrmultcsr("N", &request, &sort, &n, &n, &width, a.data(), ja.data(), pntr.data(),
                             b.data(), jb.data(), pntr.data(), product.c.data(), product.jc.data(),
                             product.ic.data(), &product.nzmax, &product.info);
  EXPECT_EQ(product.info, 0);
  EXPECT_EQ(product.jc, (std::vector<int64_t>{width, 7, width - 1, -7}));
  EXPECT_EQ(product.c, (std::vector<double>{1, 4, 9, 77}));
}

// The row pointers of an earlier call leave less room, or more, than the rows take now.
TEST(SparseProduct, ReportsRowsThatHaveChangedSinceTheyWereCounted) {
  const int64_t m = 1, n = 9, request = 2, sort = 7, nzmax = 0, one_row[] = {1, 2};
  const double factor = 1;
  // The earlier count is 2 for a row that now has four entries, or 4 for a row that now has two.
  // The output arrays hold just the counted number, and both cases must be reported for row 1.
  for (const int64_t entries : {2, 4}) {
    for (const bool ascending : {false, true}) {
      // A row of four, as a sum with nothing and as a product with 1.
      std::vector<int64_t> columns{2, 3, 5, 9}, first{1}, pntr{1, 5}, none{1, 1};
      if (!ascending) std::swap(columns[0], columns[3]);
      std::vector<double> values{1, 2, 3, 4}, one{1};
      columns.resize(entries == 2 ? 4 : 2);
      pntr[1] = int64_t(columns.size()) + 1;
      int64_t info = 0, counted[] = {1, entries + 1};
      auto c = guarded(std::vector<double>(entries));
      auto jc = guarded(std::vector<int64_t>(entries));
      dod_spblas_dod_dcsradd("N", &request, &sort, &m, &n, values.data(), columns.data(),
                             pntr.data(), &factor, nullptr, nullptr, none.data(), c.data(),
                             jc.data(), counted, &nzmax, &info);
      EXPECT_EQ(info, 1) << entries << ascending;
      info = 0;
      dod_spblas_dod_dcsrmultcsr("N", &request, &sort, &m, &m, &n, one.data(), first.data(),
                                 one_row, values.data(), columns.data(), pntr.data(), c.data(),
                                 jc.data(), counted, &nzmax, &info);
      EXPECT_EQ(info, 1) << entries << ascending;
    }
  }
}

// What is left is to count the rows, as when all fit.
TEST(SparseProduct, FillsNoRowsAfterOneThatDoesNotFit) {
  // With one thread, the numbers of kernel calls from separate runs can be compared.
  dod_serv_set_num_threads(1);
  const int64_t n = 2000, sort = 0;
  std::vector<double> a(n, 1);
  std::vector<int64_t> ja(n), ia(n + 1);
  std::iota(ja.begin(), ja.end(), 1);
  std::iota(ia.begin(), ia.end(), 1);
  const auto calls_for = [&](bool adds, int64_t request, int64_t nzmax) {
    Result<double, int64_t> c(n, nzmax);
    calls = 0;
    if (adds) {
      dod_spblas_dod_dcsradd("N", &request, &sort, &n, &n, a.data(), ja.data(), ia.data(), a.data(),
                             a.data(), ja.data(), ia.data(), c.c.data(), c.jc.data(), c.ic.data(),
                             &nzmax, &c.info);
    } else {
      dod_spblas_dod_dcsrmultcsr("N", &request, &sort, &n, &n, &n, a.data(), ja.data(), ia.data(),
                                 a.data(), ja.data(), ia.data(), c.c.data(), c.jc.data(),
                                 c.ic.data(), &nzmax, &c.info);
    }
    // Sum and product both have one entry per row here, so room for nzmax entries fills as many
    // rows, and the next one is reported.
    EXPECT_EQ(c.info, request == 1 || nzmax == n ? 0 : nzmax + 1);
    return calls.load();
  };
  for (const bool adds : {false, true}) {
    EXPECT_GT(calls_for(adds, 0, n), 2);
    // The single extra call is the one that meets the row without room. The other calls must be as
    // many as in a pure counting run.
    EXPECT_EQ(calls_for(adds, 0, 1), 1 + calls_for(adds, 1, 1));
  }
}

TEST(SparseProduct, TakesSeveralThreads) {
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(4);
  SquareProduct product;
  // Sort 0 leaves the order of the operands alone, so the three runs can share one product.
  const std::function<void()> runs[] = {[&] { product.run('N', 0); }, [&] { product.add(); },
                                        [&] { product.multiply_dense(); }};
  for (const auto& run : runs) {
    EXPECT_TRUE(meeting.takes_place(run)) << "run " << &run - runs;
  }
}

TEST(SparseProduct, ReportsMissingMemory) {
  for (char trans : {'N', 'T'}) {
    SquareProduct product;
    // Created after product, whose own arrays must still be allocated, and destroyed before it.
    const FailingAllocation failing(1, true);
    product.run(trans, 7);
    EXPECT_EQ(product.c.info, -1);
  }
}

}  // namespace
