// Products and solves with matrices of blocks, in both orders of their elements, against a plain
// loop over triplets.
#include "core/spblas/bsr.hpp"

#include <dlfcn.h>
#include <dod/serv.h>
#include <dod/spblas.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <mutex>
#include <set>

#include "tests/kit/guarded.hpp"
#include "tests/kit/memory.hpp"
#include "tests/spblas/blocks.hpp"

namespace {

// Checks products and triangular or diagonal solves with block matrices by multiplying expanded
// triplets in plain loops. For a solve, a known x is multiplied first and the routine has to find
// it again, scaled by alpha. Typed tests go through descriptor letters, block sizes, both index
// bases and one or four threads, and later tests fix the kind to look at unknown letters, the
// sharing of work and missing memory. The double kernels are defined here as forwarders that note
// the calling thread in workers under workers_lock, from which the sharing test counts its
// threads.
std::mutex workers_lock;
std::set<pid_t> workers;  // threads that have called the kernels below

// Notes the calling thread and returns the library's own kernel, which RTLD_NEXT finds behind the
// forwarder of the same name. The lock is released on return, before the caller runs the kernel,
// so threads do not wait for each other's work.
template <class Kernel>
Kernel* noted(const char* name) {
  std::lock_guard guard(workers_lock);
  workers.insert(gettid());
  return reinterpret_cast<Kernel*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

void dod::dod_spblas_dbsr_gather(const Bsr<double, int64_t>& a, const Variant& variant,
                                 const Range& block_rows, const double& alpha,
                                 const Dense<const double>& b, const double& beta,
                                 const Dense<double>& c) {
  noted<decltype(dod_spblas_dbsr_gather)>("dod_spblas_dbsr_gather")(a, variant, block_rows, alpha,
                                                                    b, beta, c);
}

bool dod::dod_spblas_dbsr_solve(const Bsr<double, int64_t>& a, const Variant& variant,
                                const Dense<double>& x, const BlockFactors<double>& factors) {
  return noted<decltype(dod_spblas_dbsr_solve)>("dod_spblas_dbsr_solve")(a, variant, x, factors);
}

namespace {

using namespace test;

template <class T, class I>
struct Routines {
  static constexpr auto bsrmv = DOD_SPBLAS_ROUTINE(T, I, bsrmv);
  static constexpr auto bsrmm = DOD_SPBLAS_ROUTINE(T, I, bsrmm);
  static constexpr auto bsrsv = DOD_SPBLAS_ROUTINE(T, I, bsrsv);
  static constexpr auto bsrsm = DOD_SPBLAS_ROUTINE(T, I, bsrsm);
  // These three are indexed by the base of the matrix, 0 or 1, where the routines above read it
  // from the descriptor.
  static constexpr auto gemv = DOD_SPBLAS_BY_BASE(T, I, bsrgemv);
  static constexpr auto symv = DOD_SPBLAS_BY_BASE(T, I, bsrsymv);
  static constexpr auto trsv = DOD_SPBLAS_BY_BASE(T, I, bsrtrsv);
};

// op(A): D means whole blocks, whatever the operation, and the other types that are no mirrors do
// not conjugate.
template <class T>
Triplets<Wide<T>> block_operand(const Triplets<T>& stored, int64_t size, Letters letters) {
  const char type = letters.matdescra[0];
  if (type == 'D') {
    const bool unit = letters.matdescra[2] == 'U';
    // Diagonal blocks count in full, with the elements on both sides of the diagonal. For blocks
    // of 2, (0, 1) is kept and (1, 2) is dropped, as it lies in block column 1 of block row 0.
    auto op = operand(diagonal_blocks(stored, size), Letters{'N', unit ? "DLU" : "GLN"});
    // Just the shape is transposed and the entries stay in place. A wide matrix of 84 by 168 still
    // needs operands of the transposed lengths.
    if (letters.transa != 'N') std::swap(op.rows, op.columns);
    return op;
  }
  // letters is a copy, so this change does not reach the caller. Type G keeps its C and is
  // conjugated.
  if (letters.transa == 'C' && (type == 'T' || type == 'A')) letters.transa = 'T';
  return operand(stored, letters);
}

template <class K>
class BsrTest : public testing::Test {
 protected:
  void SetUp() override { dod_serv_set_dynamic(0); }
};
TYPED_TEST_SUITE(BsrTest, Kinds);

struct Sizes {
  int64_t block;
  int columns;
};
// Every block size divides 84, the order of the test matrices. Pairs with one column also run the
// routines for single vectors.
constexpr Sizes kSizes[] = {{1, 3}, {2, 7}, {3, 1}, {3, 37}, {4, 1}, {6, 1}, {7, 1}, {7, 6}};

TYPED_TEST(BsrTest, MultipliesForAllLetters) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const T alpha = random_vector<T>(1, 5)[0], beta = random_vector<T>(1, 6)[0], untouched = 77;
  const auto square = random_triplets<T>(84, 84), wide = random_triplets<T>(84, 168, 2),
             tall = random_triplets<T>(168, 84, 3);
  for (const auto& [size, columns] : kSizes) {
    for (const Letters& letters : all_letters()) {
      const bool is_square = std::string("SHA").find(letters.matdescra[0]) != std::string::npos;
      // Types S, H and A need a square matrix. The others get more columns than rows for letter L
      // and more rows than columns otherwise, so shapes that are not square are covered too.
      const auto& stored = is_square ? square : letters.matdescra[1] == 'L' ? wide : tall;
      const bool by_rows = letters.base() == 0;
      // The block size also selects the layout. Size 7 gives one unused block after each row and
      // pointers that start one higher, size 2 no gaps but pointers two higher, and without gaps a
      // single pointer array serves for both ends.
      const Blocks<T, I> a(stored, size, letters.base(), by_rows, size % 2, size % 3);
      const I m = a.rows, k = a.columns, lb = size, n = columns;
      const auto op = block_operand(stored, size, letters);
      const auto b = random_vector<T>(op.columns * n, 3), c = random_vector<T>(op.rows * n, 4);
      const auto expected = plain_product(op, n, alpha, b, beta, c);
      // The leading dimension spans a row for base 0 and a column for base 1, in both cases with
      // some elements to spare. These hold untouched and are compared as well, so a write between
      // the lines is noticed.
      const I ldb = (by_rows ? int64_t{n} : op.columns) + 2,
              ldc = (by_rows ? int64_t{n} : op.rows) + 3;
      for (int threads : {1, 4}) {
        dod_serv_set_num_threads(threads);
        // Laid out again for each number of threads, because the routine reads c for the beta term
        // and then overwrites it.
        auto result = laid_out(c, op.rows, n, by_rows, ldc, untouched);
        Routines<T, I>::bsrmm(&letters.transa, &m, &n, &k, &lb, &alpha, letters.matdescra.data(),
                              a.val.data(), a.indx.data(), a.pntrb.data(), a.ends(),
                              laid_out(b, op.columns, n, by_rows, ldb, untouched).data(), &ldb,
                              &beta, result.data(), &ldc);
        ASSERT_LE(max_difference(result, laid_out(expected, op.rows, n, by_rows, ldc, untouched)),
                  tolerance<T>(168))
            << letters.transa << letters.matdescra << " blocks of " << size << " n " << n
            << " threads " << threads;
        if (n > 1) continue;
        auto y = c;
        Routines<T, I>::bsrmv(&letters.transa, &m, &k, &lb, &alpha, letters.matdescra.data(),
                              guarded(a.val).data(), a.indx.data(), a.pntrb.data(), a.ends(),
                              guarded(b).data(), &beta, y.data());
        ASSERT_LE(max_difference(y, expected), tolerance<T>(168))
            << letters.transa << letters.matdescra << " blocks of " << size;
      }
    }
  }
}

TYPED_TEST(BsrTest, SolvesForAllLetters) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const int64_t order = 84;
  const T alpha = random_vector<T>(1, 5)[0], untouched = 77;
  const auto stored = solvable_triplets<T>(order);
  for (const auto& [size, columns] : kSizes) {
    for (const Letters& letters : all_letters()) {
      if (letters.matdescra[0] != 'T' && letters.matdescra[0] != 'D') continue;
      const bool by_rows = letters.base() == 0;
      const Blocks<T, I> a(stored, size, letters.base(), by_rows, size % 2, size % 3);
      const I m = a.rows, lb = size, n = columns;
      const auto x = random_vector<T>(order * n, 3);
      // The right-hand side is op(A) times x without alpha. Solving with alpha must therefore give
      // alpha times x, which is what expected holds.
      const auto b = plain_product(block_operand(stored, size, letters), n, T(1), x, T(), x);
      auto expected = x;
      for (T& element : expected) element *= alpha;
      const I ld = (by_rows ? int64_t{n} : order) + 2;
      for (int threads : {1, 4}) {
        dod_serv_set_num_threads(threads);
        // Serves as right-hand side and as solution in the same call, so this also covers solving
        // in place.
        auto c = laid_out(b, order, n, by_rows, ld, untouched);
        Routines<T, I>::bsrsm(&letters.transa, &m, &n, &lb, &alpha, letters.matdescra.data(),
                              a.val.data(), a.indx.data(), a.pntrb.data(), a.ends(), c.data(), &ld,
                              c.data(), &ld);
        ASSERT_LE(max_difference(c, laid_out(expected, order, n, by_rows, ld, untouched)),
                  8 * tolerance<T>(order))
            << letters.transa << letters.matdescra << " blocks of " << size << " n " << n
            << " threads " << threads;
      }
      if (n > 1) continue;
      // NaN shows up in the comparison if the routine leaves an element unwritten or reads y
      // before writing it.
      Vector<T> y(order, T(NAN));
      Routines<T, I>::bsrsv(&letters.transa, &m, &lb, &alpha, letters.matdescra.data(),
                            a.val.data(), a.indx.data(), a.pntrb.data(), a.ends(), b.data(),
                            y.data());
      ASSERT_LE(max_difference(y, expected), 8 * tolerance<T>(order))
          << letters.transa << letters.matdescra << " blocks of " << size;
    }
  }
}

TYPED_TEST(BsrTest, TakesSquareMatricesWithoutDescriptor) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const I m = 30;
  // Base 0 goes with blocks stored by rows and base 1 with blocks stored by columns.
  for (const auto& [base, lb] : {std::pair<int, I>{0, 5}, {1, 3}}) {
    const auto stored = solvable_triplets<T>(lb * m);
    const auto x = random_vector<T>(lb * m);
    const Blocks<T, I> a(stored, lb, base, base == 0);
    const T* const val = a.val.data();
    const I *const ia = a.pntrb.data(), *const ja = a.indx.data();
    const auto product = [&](const Letters& meaning) {
      return plain_product(operand(stored, meaning), 1, T(1), x, T(), x);
    };
    Vector<T> y(lb * m, T(NAN));
    // The first letter is passed and the second is what it must mean. C transposes without
    // conjugating, and an unknown letter transposes as well.
    for (const char* letters : {"NN", "TT", "CT", "xT"}) {
      Routines<T, I>::gemv[base](&letters[0], &m, &lb, val, ia, ja, x.data(), y.data());
      EXPECT_LE(max_difference(y, product({letters[1], "GLN"})), tolerance<T>(lb * m)) << letters;
    }
    for (const char* letters : {"LL", "UU", "xL"}) {
      Routines<T, I>::symv[base](&letters[0], &m, &lb, val, ia, ja, x.data(), y.data());
      EXPECT_LE(max_difference(y, product({'N', {'S', letters[1], 'N'}})), tolerance<T>(lb * m))
          << letters;
    }
    // Operation, triangle and diagonal as given, and what they mean.
    for (const char* letters : {"NLNNLN", "CUNTUN", "TxxTUU"}) {
      Routines<T, I>::trsv[base](&letters[1], &letters[0], &letters[2], &m, &lb, val, ia, ja,
                                 product({letters[3], {'T', letters[4], letters[5]}}).data(),
                                 y.data());
      EXPECT_LE(max_difference(y, x), 8 * tolerance<T>(lb * m)) << letters;
    }
  }
}

// What letters mean that no product knows.
TEST(Bsr, TakesUnknownLettersForWhatItSays) {
  using T = std::complex<double>;
  const int64_t lb = 2, m = 5;
  const auto stored = random_triplets<T>(lb * m, lb * m);
  const Blocks<T, int64_t> a(stored, lb, 1, false);
  const auto x = random_vector<T>(lb * m);
  const T one = 1, zero = 0;
  // An unknown type counts as symmetric with the lower triangle and a stored diagonal, even though
  // the letters given say U and U. Elsewhere x as the operation means T for type G but N for type
  // H. The matrix is one-based throughout, so an x in the last place has to mean that base.
  for (const auto& [given, meaning] : {std::pair<Letters, Letters>{{'N', "XUUF"}, {'N', "SLN"}},
                                       {{'x', "Gxxx"}, {'T', "GLN"}},
                                       {{'x', "HUNF"}, {'N', "HUN"}},
                                       {{'n', "txxx"}, {'N', "TLN"}}}) {
    // With beta zero y must not be read, since zero times NaN is still NaN.
    Vector<T> y(lb * m, NAN);
    dod_spblas_dod_zbsrmv(&given.transa, &m, &m, &lb, &one, given.matdescra.data(), a.val.data(),
                          a.indx.data(), a.pntrb.data(), a.ends(), x.data(), &zero, y.data());
    EXPECT_LE(max_difference(y, plain_product(operand(stored, meaning), 1, one, x, zero, x)), 1e-13)
        << given.transa << given.matdescra;
  }
}

TEST(Bsr, SharesBlockRowsAndRightHandSides) {
  const int64_t lb = 3, m = 1000, n = 8, order = lb * m;
  const double one = 1, zero = 0;
  const auto stored = solvable_triplets<double>(order);
  const Blocks<double, int64_t> a(stored, lb, 1, false);
  const auto b = random_vector<double>(order * n);
  std::vector<double> c(order * n);
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(4);
  // Returns how many different threads entered a kernel during the call. Clearing and reading take
  // no lock, as they happen while no routine is running.
  const auto count = [&](const auto& call) {
    workers.clear();
    call();
    return workers.size();
  };
  // Parts of the work are drawn, so that a quick thread may do those of others.
  EXPECT_GT(count([&] {
              for (int i = 0; i < 100 && workers.size() < 2; ++i) {
                dod_spblas_dod_dbsrmv("N", &m, &m, &lb, &one, "GLNF", a.val.data(), a.indx.data(),
                                      a.pntrb.data(), a.ends(), b.data(), &zero, c.data());
              }
            }),
            1);
  // With a diagonal matrix also one right-hand side.
  for (const char* letters : {"TLNF", "DLNF"}) {
    // For the triangular matrix it takes several right-hand sides to occupy all four threads.
    const int64_t columns = letters[0] == 'T' ? n : 1;
    EXPECT_EQ(count([&] {
                dod_spblas_dod_dbsrsm("N", &m, &columns, &lb, &one, letters, a.val.data(),
                                      a.indx.data(), a.pntrb.data(), a.ends(), b.data(), &order,
                                      c.data(), &order);
              }),
              4)
        << letters;
  }
}

// Without memory for the factors of a large block. Small ones and triangles need none.
TEST(Bsr, DoesNotTakeARightHandSideForItsSolution) {
  const int64_t m = 2;
  const double one = 1;
  dod_serv_set_num_threads(1);
  for (const int64_t lb : {3, 40}) {
    const auto stored = solvable_triplets<double>(lb * m);
    const Blocks<double, int64_t> a(stored, lb, 1, false);
    const auto x = random_vector<double>(lb * m);
    for (const Letters& letters : {Letters{'N', "DLNF"}, {'N', "TLNF"}, {'T', "TLNF"}}) {
      const bool is_diagonal = letters.matdescra[0] == 'D';
      const auto op = is_diagonal ? block_operand(stored, lb, letters) : operand(stored, letters);
      const auto b = plain_product(op, 1, one, x, 0.0, x);
      std::vector<double> y(lb * m);
      // Set up after the matrices and vectors, so that the allocation that fails is one made by
      // the routine.
      const FailingAllocation failing(1, true);
      dod_spblas_dod_dbsrsv(&letters.transa, &m, &lb, &one, letters.matdescra.data(), a.val.data(),
                            a.indx.data(), a.pntrb.data(), a.ends(), b.data(), y.data());
      EXPECT_EQ(failing.failed(), is_diagonal && lb == 40);
      if (failing.failed()) {
        // Without its factors the routine has to fill y with NaN, so that neither the zeros it
        // held nor values of b can pass for a solution.
        for (double element : y) EXPECT_TRUE(std::isnan(element));
      } else {
        EXPECT_LE(max_difference(y, x), 1e-12) << letters.transa << letters.matdescra << lb;
      }
    }
  }
}

}  // namespace
