// Products of CSR and CSC matrices with vectors and dense matrices, against a plain loop over
// triplets.
#include "core/spblas/csr.hpp"

#include <dlfcn.h>
#include <dod/serv.h>
#include <dod/spblas.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <map>
#include <mutex>
#include <numeric>
#include <thread>

#include "core/service/profile.hpp"
#include "tests/kit/guarded.hpp"
#include "tests/kit/memory.hpp"
#include "tests/spblas/matrix.hpp"

// The program defines the kernels itself, to note what each call has to read, and forwards.
namespace {

// Checks the library's compressed-row and compressed-column products by working out the same
// result with plain_product from the triplets and bounding the largest difference. Kernel
// definitions in this program stand in front of the library's gather and scatter kernels, add what
// a call covers to shares under shares_lock, and pass the call on. Tests about threads read shares
// afterwards, so use_threads has to run first: it clears the map and sets the thread count and the
// code path. let_work_decide builds on it and lets the routine pick a smaller team. Other tests
// cover odd row orders, empty sizes and allocations that fail.
std::mutex shares_lock;
// Keyed by thread id, so the size of the map is the number of threads that ran a kernel, including
// one that was only handed an empty range.
std::map<pid_t, int64_t> shares;  // entries and rows by thread since the last reset

// Takes the entries as one span from the begin of the first row to the end of the last: rows 2 to
// 4 at positions 10 to 25 add 15 + 3 = 18. Unused elements between rows count as well, and rows
// out of order can even give a negative span, so the amounts mean something only for rows stored
// one after another. An empty range has no last row to look up and adds 0.
template <class A>
void note_share(const A& a, const dod::Range& rows) {
  // Kernels get here from several threads at once, and operator[] may insert a node, so the map
  // can't be touched without the lock.
  std::lock_guard guard(shares_lock);
  shares[gettid()] += rows.length ? a.end(rows.end() - 1) - a.begin(rows.start) + rows.length : 0;
}

}  // namespace

// Defines both kernels under the library's own names. dlsym with RTLD_NEXT searches the objects
// loaded after this one, which finds the real kernel; a lookup from the start could find this
// definition again and recurse. The static pointer is looked up once per function, and C++ makes
// other threads wait while it is being set. The share is noted on the thread that runs the kernel,
// before its work starts.
#define NOTED(w, I, p, T)                                                                 \
  void dod::dod_spblas_##w##p##csr_gather(                                                \
      const Csr<T, I>& a, const Variant& variant, const Range& rows, const T& alpha,      \
      const Dense<const T>& b, const T& beta, const Dense<T>& c) {                        \
    static const auto real = reinterpret_cast<decltype(&dod_spblas_##w##p##csr_gather)>(  \
        dlsym(RTLD_NEXT, "dod_spblas_" #w #p "csr_gather"));                              \
    note_share(a, rows);                                                                  \
    real(a, variant, rows, alpha, b, beta, c);                                            \
  }                                                                                       \
  void dod::dod_spblas_##w##p##csr_scatter(                                               \
      const Csr<T, I>& a, const Variant& variant, const Range& rows, const T& alpha,      \
      const Dense<const T>& b, const Dense<T>& c, Range& reach) {                         \
    static const auto real = reinterpret_cast<decltype(&dod_spblas_##w##p##csr_scatter)>( \
        dlsym(RTLD_NEXT, "dod_spblas_" #w #p "csr_scatter"));                             \
    note_share(a, rows);                                                                  \
    real(a, variant, rows, alpha, b, c, reach);                                           \
  }
// One gather and one scatter for every combination that the list passes in. A kernel left out
// would still run, but its threads would be missing from shares.
DOD_FOR_EACH_TYPE_AND_WIDTH(NOTED)

namespace {

using namespace test;

template <class T, class I>
struct Routines {
  static constexpr auto csrmv = DOD_SPBLAS_ROUTINE(T, I, csrmv);
  static constexpr auto cscmv = DOD_SPBLAS_ROUTINE(T, I, cscmv);
  static constexpr auto csrmm = DOD_SPBLAS_ROUTINE(T, I, csrmm);
  static constexpr auto cscmm = DOD_SPBLAS_ROUTINE(T, I, cscmm);
  // This and symv hold two routines each, indexed by the base: [0] counts from 0 and [1] from 1.
  // The four above learn the base from the fourth letter of matdescra.
  static constexpr auto gemv = DOD_SPBLAS_BY_BASE(T, I, csrgemv);
  static constexpr auto symv = DOD_SPBLAS_BY_BASE(T, I, csrsymv);
};

// One thread also stands for a processor without new instructions.
void use_threads(int count) {
  // Read once, at the first call, before the assignment below can change it. Later calls with more
  // than one thread use it to undo the kBaseline that a call with one thread has left behind.
  static const int32_t machine = dod::processor_profile().code_path;
  dod::processor_profile().code_path = count == 1 ? dod::kBaseline : machine;
  dod_serv_set_num_threads(count);
  // With 0 the team keeps the size asked for, on which the test that expects exactly 8 shares
  // relies.
  dod_serv_set_dynamic(0);
  // Done without the lock, so no kernel may be running when this is called.
  shares.clear();
}

// On up to eight threads. The caller is a new one: others may have found the machine busy.
template <class Work>
void let_work_decide(const Work& work) {
  use_threads(8);
  // Has to follow use_threads, which switches this off. The join below makes sure that the work is
  // done before the caller reads the shares.
  dod_serv_set_dynamic(1);
  std::thread(work).join();
}

template <class K>
class CsrTest : public testing::Test {};
// Kinds pairs four element types with 32-bit and 64-bit indices, so a typed test runs eight times.
TYPED_TEST_SUITE(CsrTest, Kinds);

TYPED_TEST(CsrTest, MultipliesVectorsForAllLetters) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const T alpha = random_vector<T>(1, 5)[0];
  const auto square = random_triplets<T>(300, 300), wide = random_triplets<T>(250, 700, 2),
             tall = random_triplets<T>(400, 150, 3);
  // Compares CSR and CSC for one set of letters. A failed ASSERT leaves only this lambda, so the
  // loop over the letters goes on with the next case.
  const auto check = [&](const Letters& letters, const Triplets<T>& stored, bool gives_both_sizes) {
    const auto op = operand(stored, letters);
    const auto x = random_vector<T>(op.columns, 3);
    for (const T beta : {T{}, T(0.7)}) {
      // With beta zero the old y must not be read: NaN would survive even a multiplication by zero
      // and show up in the result.
      auto y = beta == T{} ? Vector<T>(op.rows, T(NAN)) : random_vector<T>(op.rows, 4);
      auto expected = plain_product(op, 1, alpha, x, beta, y);
      for (auto* vector : {&y, &expected})
        vector->resize(op.rows + 300, T(77));  // not to be touched
      for (bool by_columns : {false, true}) {
        const auto run = by_columns ? Routines<T, I>::cscmv : Routines<T, I>::csrmv;
        // CSC runs get the letters in lower case, so both spellings are covered. The forms below
        // still take the base from the original letters, because base() compares with a capital F.
        const Letters given = by_columns ? letters.lower_case() : letters;
        // Three arrays; the last rows of a larger matrix; rows with gaps between them.
        const Compressed<T, I> forms[] = {{stored, by_columns, letters.base()},
                                          {stored, by_columns, letters.base(), 17},
                                          {stored, by_columns, letters.base(), 0, 2}};
        // Pairs of thread count and form. The plain arrays run on one thread, and so with
        // kBaseline; those with 17 unused elements in front run on four, and those with gaps on
        // three.
        for (auto [threads, form] : {std::pair{1, 0}, {4, 1}, {3, 2}}) {
          use_threads(threads);
          const auto& a = forms[form];
          auto result = y;
          // Without both sizes only the number of compressed lines is filled in: for the 300 by
          // 300 matrix CSR gets m = 300 and k = 0, CSC gets m = 0 and k = 300.
          const I m = gives_both_sizes || !by_columns ? stored.rows : 0;
          const I k = gives_both_sizes || by_columns ? stored.columns : 0;
          run(&given.transa, &m, &k, &alpha, given.matdescra.data(), a.val.data(), a.indx.data(),
              a.pntrb.data(), a.ends(), x.data(), &beta, result.data());
          // 700 comes from the longest row, the one of wide that fills all its columns.
          ASSERT_LE(max_difference(result, expected), tolerance<T>(700))
              << given.transa << given.matdescra << " m " << m << " k " << k << " form " << form
              << " beta " << beta;
        }
      }
    }
  };
  // 3 * 6 * 2 * 2 * 2 = 144 sets of letters. G takes only the rectangular matrices, S, H and A
  // only the square one, T and D both kinds. In the lower triangle of the 250 by 700 matrix
  // columns from 250 on are empty, in the upper one of the 400 by 150 matrix rows from 150 on.
  for (const Letters& letters : all_letters()) {
    const char type = letters.matdescra[0];
    const bool is_symmetric = std::string("SHA").find(type) != std::string::npos;
    // Diagonals may end before the rows or the columns do.
    if (!is_symmetric) check(letters, letters.matdescra[1] == 'L' ? wide : tall, true);
    // A square matrix that isn't turned has one size, and nobody needs to give the other.
    if (type != 'G') check(letters, square, letters.transa != 'N');
  }
}

TYPED_TEST(CsrTest, MultipliesMatricesForAllLetters) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const T alpha = random_vector<T>(1, 5)[0], beta = random_vector<T>(1, 6)[0], untouched = 77;
  const auto square = random_triplets<T>(90, 90), wide = random_triplets<T>(70, 130, 2);
  for (const Letters& letters : all_letters()) {
    const bool is_symmetric = std::string("SHA").find(letters.matdescra[0]) != std::string::npos;
    const auto& stored = is_symmetric ? square : wide;
    const I m = stored.rows, k = stored.columns;
    const auto op = operand(stored, letters);
    // Indices from 0 go with B and C stored by rows, indices from 1 with both stored by columns.
    const bool by_rows = letters.base() == 0;
    std::vector<I> widths{3, 37};
    // Six of the 144 sets start like this, three operations with two bases. The others run with
    // widths 3 and 37 only.
    if (letters.matdescra.starts_with("GLN")) {
      widths.resize(17);  // up to more than the widest kernel takes at once
      std::iota(widths.begin(), widths.end(), 1);
    }
    for (const I n : widths) {
      const auto b = random_vector<T>(op.columns * n, 3), c = random_vector<T>(op.rows * n, 4);
      const auto expected = plain_product(op, n, alpha, b, beta, c);
      // Puts 77 in the places between the end of a line and the leading dimension. Expected and
      // actual arrays are both padded, so a write into the padding shows as a difference.
      const auto padded = [&](const Vector<T>& from, int64_t rows, int64_t leading) {
        return laid_out(from, rows, n, by_rows, leading, untouched);
      };
      // For n = 3 by rows ldb is 5 and ldc 6. The margins differ, so that a mix-up of the two
      // matters even where B and C have the same shape.
      const I ldb = (by_rows ? int64_t{n} : op.columns) + 2,
              ldc = (by_rows ? int64_t{n} : op.rows) + 3;
      const auto b_given = padded(b, op.columns, ldb), c_expected = padded(expected, op.rows, ldc);
      for (bool by_columns : {false, true}) {
        const auto run = by_columns ? Routines<T, I>::cscmm : Routines<T, I>::csrmm;
        // Some rows of a larger matrix. Complex products take values and columns from the first of
        // them on, whatever the row pointers begin with.
        const int64_t before = 5, skipped = dod::kParts<T> == 1 ? 0 : before;
        // pntrb starts with 5 + base for real and complex types alike. Real calls pass val from
        // its very first element, complex ones pass val + 5 together with the same pointers.
        const Compressed<T, I> a(stored, by_columns, letters.base(), before);
        for (int threads : {1, 4}) {
          use_threads(threads);
          auto result = padded(c, op.rows, ldc);
          run(&letters.transa, &m, &n, &k, &alpha, letters.matdescra.data(), a.val.data() + skipped,
              a.indx.data() + skipped, a.pntrb.data(), a.ends(), b_given.data(), &ldb, &beta,
              result.data(), &ldc);
          ASSERT_LE(max_difference(result, c_expected), tolerance<T>(130))
              << letters.transa << letters.matdescra << (by_columns ? " csc" : " csr") << " n " << n
              << " threads " << threads;
        }
      }
    }
  }
}

TYPED_TEST(CsrTest, MultipliesSquareMatricesWithoutDescriptor) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const auto stored = random_triplets<T>(200, 200);
  const I m = stored.rows;
  const auto x = random_vector<T>(m);
  // These routines take no beta: y is output only, and starting it as NaN shows whether it is
  // read.
  const Vector<T> old(m, T(NAN));
  use_threads(4);
  for (int base : {0, 1}) {
    const Compressed<T, I> a(stored, false, base);
    // letter is transa for gemv and uplo for symv. meaning spells out the same request for
    // operand, which looks at the first three letters of the descriptor only, so its F does no
    // harm with base 0.
    const auto check = [&](auto run, char letter, const Letters& meaning) {
      auto y = old;
      // The row pointers come before the column indices here, the reverse of the order in csrmv.
      run(&letter, &m, a.val.data(), a.pntrb.data(), a.indx.data(), x.data(), y.data());
      const auto expected = plain_product(operand(stored, meaning), 1, T(1), x, T(), old);
      EXPECT_LE(max_difference(y, expected), tolerance<T>(200)) << letter << " base " << base;
    };
    for (char transa : {'N', 'T', 'C'}) check(Routines<T, I>::gemv[base], transa, {transa, "GLNF"});
    for (char uplo : {'L', 'U'})
      check(Routines<T, I>::symv[base], uplo, {'N', {'S', uplo, 'N', 'F'}});
  }
}

// beta is 0, so a routine that still scaled y would leave 0 in it. The 3 shows that y is left
// alone altogether, not just that the product is skipped.
TEST(Csr, IgnoresUnknownType) {
  const int64_t m = 1, one = 1, two = 2;
  const double value = 5, x = 1, beta = 0;
  double y = 3;
  dod_spblas_dod_dcsrmv("N", &m, &m, &value, "XLNF", &value, &one, &one, &two, &x, &beta, &y);
  EXPECT_EQ(y, 3);
}

// Four arrays may hold the rows in any order, also before the first one. B is so large that its
// rows are fetched ahead.
TEST(Csr, ReadsNothingBeyondRowsInAnyOrder) {
  // Row 0 is the element at position 1 and row 1 the one at position 0, so with B full of ones the
  // rows of C become 3 and 2. The rows of B lie 65536 doubles, or 512 KiB, apart.
  const int64_t m = 2, n = 4, ldb = 1 << 16, pntrb[] = {1, 0}, pntre[] = {2, 1};
  const double one = 1, zero = 0;
  // The arrays hold just the two entries, so looking ahead from row 0 to position 2 would already
  // leave them.
  const auto val = guarded(std::vector<double>{2, 3});
  const auto indx = guarded(std::vector<int64_t>{0, 1});
  const std::vector<double> b(m * ldb, 1);
  std::vector<double> c(m * n);
  dod_spblas_dod_dcsrmm("N", &m, &n, &m, &one, "GLNC", val.data(), indx.data(), pntrb, pntre,
                        b.data(), &ldb, &zero, c.data(), &n);
  EXPECT_EQ(c, (std::vector<double>{3, 3, 3, 3, 2, 2, 2, 2}));
}

// Large enough that B by columns is copied where its entries lie anywhere.
TEST(Csr, MultipliesScatteredMatrices) {
  const int64_t order = 20000, n = 13;
  const double alpha = 2, beta = 3;
  const auto stored = random_triplets<double>(order, order);
  const Compressed<double, int64_t> a(stored, false, 1);
  const auto b = random_vector<double>(order * n, 2), c = random_vector<double>(order * n, 3);
  use_threads(16);
  for (const Letters& letters : {Letters{'N', "GLNF"}, {'T', "GLNF"}, {'N', "SLNF"}}) {
    const auto expected = plain_product(operand(stored, letters), n, alpha, b, beta, c);
    for (bool memory : {true, false}) {
      // Both runs must give the same product. Where memory is false an allocation is made to fail,
      // and failed() has to confirm that one was tried; otherwise the run would say nothing about
      // the path without memory.
      const FailingAllocation failing(memory ? 0 : 1, !memory);
      auto result = c;
      dod_spblas_dod_dcsrmm(&letters.transa, &order, &n, &order, &alpha, letters.matdescra.data(),
                            a.val.data(), a.indx.data(), a.pntrb.data(), a.ends(), b.data(), &order,
                            &beta, result.data(), &order);
      EXPECT_LE(max_difference(result, expected), tolerance<double>(16 * order))
          << letters.transa << letters.matdescra << " memory " << memory;
      EXPECT_EQ(failing.failed(), !memory);
    }
  }
}

// Rows so long that threads take small parts of the matrix, and columns in no order. Two threads of
// the caller's each make a product of their own.
TEST(Csr, MultipliesInsideTheCallersRegion) {
  const int64_t order = 300000, n = 2, in_row = 8;
  const double one = 1, zero = 0;
  std::mt19937_64 random(1);
  std::vector<int64_t> indx(order * in_row), pntr(order + 1);
  for (int64_t& column : indx) column = int64_t(random() % order) + 1;
  // Row 2 begins at position 17 and row 3 at 25. The 300001 pointers serve as pntrb and, from the
  // second one on, as pntre.
  for (int64_t row = 0; row <= order; ++row) pntr[row] = row * in_row + 1;
  const auto val = random_vector<double>(order * in_row), b = random_vector<double>(order * n, 2);
  // The results are copied while expected still holds zeros, so they take nothing but its size.
  std::vector<double> expected(order * n), results[2] = {expected, expected};
  for (int64_t i = 0; i < order * n; ++i) {
    const int64_t row = i % order, column = i / order;
    for (int64_t at = row * in_row; at < (row + 1) * in_row; ++at) {
      expected[i] += val[at] * b[indx[at] - 1 + column * order];
    }
  }
  use_threads(8);
#pragma omp parallel for num_threads(2)
  // Both calls only read the matrix and b, and each writes a result of its own, so they may
  // overlap in time.
  for (int i = 0; i < 2; ++i) {
    dod_spblas_dod_dcsrmm("N", &order, &n, &order, &one, "GLNF", val.data(), indx.data(),
                          pntr.data(), pntr.data() + 1, b.data(), &order, &zero, results[i].data(),
                          &order);
  }
  for (const auto& result : results) {
    EXPECT_LE(max_difference(result, expected), tolerance<double>(in_row));
  }
}

// With fewer entries than the result has rows, sums for each thread would be most of the work.
TEST(Csr, TakesNoMemoryForFewScatteredEntries) {
  const int64_t m = 100, k = 100000;
  const double alpha = 2, beta = 3;
  auto stored = random_triplets<double>(m, m);
  // Spreads 100 columns over 100000 without letting two of them meet: column 99 becomes 98708.
  // There are at most 982 entries, from 98 rows of up to 9, an empty row and one of 100, against
  // 100000 rows in the result.
  for (auto& e : stored.entries) e.column = e.column * 997 + 5;
  stored.columns = k;
  const Compressed<double, int64_t> a(stored, false, 1);
  const auto x = random_vector<double>(m), y = random_vector<double>(k, 2);
  auto result = y;
  use_threads(8);
  const FailingAllocation failing(1, true);
  dod_spblas_dod_dcsrmv("T", &m, &k, &alpha, "GLNF", a.val.data(), a.indx.data(), a.pntrb.data(),
                        a.ends(), x.data(), &beta, result.data());
  EXPECT_FALSE(failing.failed());
  const auto expected = plain_product(operand(stored, {'T', "GLNF"}), 1, alpha, x, beta, y);
  EXPECT_LE(max_difference(result, expected), tolerance<double>(m));
}

TEST(Csr, TakesNegativeSizesForNone) {
  // Equal pointers make three empty rows, so only beta acts and 1, 2, 3 become 2, 4, 6. The 7s in
  // front of &y[3] catch a write at a negative offset.
  const int64_t m = 3, k = -2, pntr[] = {1, 1, 1, 1};
  const double alpha = 5, beta = 2, none = 0;
  std::vector<double> y{7, 7, 7, 1, 2, 3};
  dod_spblas_dod_dcsrmv("N", &m, &k, &alpha, "DLNF", &none, pntr, pntr, pntr + 1, &none, &beta,
                        &y[3]);
  EXPECT_EQ(y, (std::vector<double>{7, 7, 7, 2, 4, 6}));
}

TEST(Csr, ScalesResultOfMatrixWithoutRows) {
  // Transposed, the result has k = 3 elements that still have to be scaled. Not transposed it has
  // none, so y may be null and must not be touched.
  const int64_t m = 0, k = 3, position = 1;
  const double alpha = 5, beta = 2, none = 0;
  for (int threads : {1, 4}) {
    use_threads(threads);
    std::vector<double> y{1, 2, 3};
    dod_spblas_dod_dcsrmv("T", &m, &k, &alpha, "GLNF", &none, &position, &position, &position,
                          &none, &beta, y.data());
    EXPECT_EQ(y, (std::vector<double>{2, 4, 6}));
    dod_spblas_dod_dcsrmv("N", &m, &k, &alpha, "GLNF", &none, &position, &position, &position,
                          y.data(), &beta, nullptr);
  }
}

// y = op(A) x on a general matrix in which one row holds a sixth of all entries.
class CsrThreads : public testing::TestWithParam<char> {
 protected:
  // Makes one product and checks it, and leaves what the kernels noted in shares for the test to
  // judge. The thread settings have to be made before.
  void run(int64_t order) {
    const auto stored = random_triplets<double>(order, order);
    const Compressed<double, int64_t> a(stored, false, 0);
    entries = a.val.size();
    const auto x = random_vector<double>(order);
    std::vector<double> y(order);
    const char transa = GetParam();
    dod_spblas_dod_cspblas_dcsrgemv(&transa, &order, a.val.data(), a.pntrb.data(), a.indx.data(),
                                    x.data(), y.data());
    // beta is 0, so plain_product ignores the y it gets as its last argument, which by now holds
    // the result.
    const auto expected = plain_product(operand(stored, {transa, "GLNC"}), 1, 1.0, x, 0.0, y);
    EXPECT_LE(max_difference(y, expected), tolerance<double>(4 * order));
  }
  // Stored entries of the latest run, not set before the first one.
  int64_t entries;
};
// N makes the kernels gather and T makes them scatter.
INSTANTIATE_TEST_SUITE_P(, CsrThreads, testing::Values('N', 'T'));

TEST_P(CsrThreads, ShareEntriesRatherThanRows) {
  use_threads(8);
  run(20000);
  ASSERT_EQ(shares.size(), 8);
  // A share counts entries and rows, hence the sum. When scattering, the long row stays with one
  // thread and weighs 20000 entries plus 1 for the row itself, which gives the 20001 below.
  const int64_t fair = (entries + 20000) / 8;
  // Threads that gather share the long row too.
  const int64_t uneven = GetParam() == 'N' ? 100 : 20001;
  for (const auto& [thread, share] : shares) EXPECT_NEAR(share, fair, uneven);
}

// The last row begins before the first one, so that nothing lies between them.
TEST(Csr, SharesRowsInAnyOrder) {
  const int64_t order = 20000;
  const double one = 1, zero = 0;
  const auto stored = random_triplets<double>(order, order);
  const Compressed<double, int64_t> a(stored, false, 1);
  const auto x = random_vector<double>(order);
  auto expected = plain_product(operand(stored, {'N', "GLNF"}), 1, 1.0, x, 0.0, x);
  // With three rows and pointers {1, 3, 4, 8}, starts becomes {4, 3, 1, 8} and ends {1, 8, 4, 3}.
  // Read from ends + 1 on, row 0 is 4 to 8, row 1 is 3 to 4 and row 2 is 1 to 3: the old rows in
  // reverse, which expected is turned to match.
  std::vector<int64_t> starts(a.pntrb), ends(a.pntrb);
  std::reverse(starts.begin(), starts.end() - 1);
  std::reverse(ends.begin() + 1, ends.end());
  std::reverse(expected.begin(), expected.end());
  std::vector<double> y(order);
  let_work_decide([&] {
    dod_spblas_dod_dcsrmv("N", &order, &order, &one, "GLNF", a.val.data(), a.indx.data(),
                          starts.data(), ends.data() + 1, x.data(), &zero, y.data());
  });
  EXPECT_LE(max_difference(y, expected), tolerance<double>(4 * order));
  // From the first start to the last end the matrix would seem to hold fewer than no entries, 3 -
  // 4 = -1 in the example above. A team of more than one shows that the work isn't judged by that
  // span.
  EXPECT_EQ(shares.size() > 1, dod_serv_get_max_threads() > 1);  // not on a single core
}

TEST_P(CsrThreads, HelpEachOtherWithMatricesThatNoCacheHolds) {
  // Only the product is checked here, by run; the shares are not looked at. Row 250000 alone holds
  // 500000 entries.
  use_threads(8);
  run(500000);
}

TEST_P(CsrThreads, AreAsManyAsTheWorkDeserves) {
  // 60 rows are too little work for a second thread. let_work_decide clears the shares each time,
  // so the sizes checked belong to the latest run.
  let_work_decide([&] { run(60); });
  EXPECT_EQ(shares.size(), 1);
  // To scatter saves a team less.
  let_work_decide([&] { run(GetParam() == 'N' ? 4000 : 5300); });
  EXPECT_EQ(shares.size() > 1, dod_serv_get_max_threads() > 1);  // not on a single core
  // This much work is worth a team, but not all of the eight threads allowed.
  EXPECT_LT(shares.size(), 8);
}

TEST_P(CsrThreads, MayOutnumberTheEntries) {
  use_threads(8);
  // For order 2 row 0 is the empty one and row 1 holds both entries, so at least six of the eight
  // threads are left without one. For order 3 no row is full, since 3 / 3 and 3 / 2 both pick row
  // 1 and the empty row wins.
  for (int64_t order : {2, 3, 4}) run(order);
}

TEST_P(CsrThreads, DoWithoutMemory) {
  use_threads(40);  // whose sums no longer lie on the stack
  // Alive through run, whose comparison has to pass although the allocation fails. failed() then
  // makes sure that memory was asked for at all.
  const FailingAllocation failing(1, true);
  run(1000);
  EXPECT_TRUE(failing.failed());
}

}  // namespace
