// Indefinite matrices: the factors and pivots are those of a factorization without panels up to
// rounding, multiply back to a singular matrix, too, and solutions satisfy the equations.
#include <dod/core/lapack.h>
#include <dod/core/serv.h>
#include <dod/lapack.h>
#include <gtest/gtest.h>

#include "tests/kit/data.hpp"
#include "tests/kit/gemm.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"

namespace {

using namespace test;

// The routines for one kind of matrix, with those of the core library beside them.
template <class T, bool kHermitian>
struct Routines;
// The names are pasted together from the prefix and the two storage names: c with he and hp gives
// dod_lapack_chetrf, dod_lapack_chptrf and dod_lapack_clahef. The flag is part of the
// specialization because each complex type occurs twice, once symmetric and once Hermitian.
#define ROUTINES(p, T, sy, sp, hermitian)                            \
  template <>                                                        \
  struct Routines<T, hermitian> {                                    \
    using Element = T;                                               \
    static constexpr bool kHermitian = hermitian;                    \
    static constexpr auto* factor = dod_lapack_##p##sy##trf;         \
    static constexpr auto* factor_packed = dod_lapack_##p##sp##trf;  \
    static constexpr auto* solve = dod_lapack_##p##sy##trs;          \
    static constexpr auto* solve_packed = dod_lapack_##p##sp##trs;   \
    static constexpr auto* panel = dod_lapack_##p##la##sy##f;        \
    static constexpr auto* panel_packed = dod_lapack_##p##la##sp##f; \
    static constexpr auto* kernel = dod_lapack_x##p##sy##trf;        \
    static constexpr const char* vector_product = #p "gemv";         \
  };
ROUTINES(s, float, sy, sp, false)
ROUTINES(d, double, sy, sp, false)
ROUTINES(c, dod_complex_float, sy, sp, false)
ROUTINES(z, dod_complex_double, sy, sp, false)
ROUTINES(c, dod_complex_float, he, hp, true)
ROUTINES(z, dod_complex_double, he, hp, true)

// What the diagonal of the matrix is like: a small one makes for blocks of two columns.
enum class Kind { kRandom, kSmallDiagonal, kZeroColumn };

// One triangle of a matrix; the other one holds 77, and so does what lies beside it. A Hermitian
// one has imaginary parts on its diagonal, which must not count.
template <class R>
struct Indefinite {
  using T = typename R::Element;
  char uplo;
  // Members are initialized in the order of their declaration, so n has to stand before lda, and
  // both before a, whose size depends on them.
  int64_t n, lda = n + 3;
  Vector<T> a = random_vector<T>(lda * n + 1, 8);

  Indefinite(char uplo, int64_t n, Kind kind) : uplo(uplo), n(n) {
    for (int64_t j = 0; j < n; ++j) {
      // Pivoting compares the diagonal with the elements beside it, so shrinking it a thousandfold
      // makes single pivots unattractive.
      if (kind == Kind::kSmallDiagonal) a[j + j * lda] *= Real<T>(1e-3);
      // Running to lda rather than n also marks the three rows below the matrix. Tests compare
      // whole arrays, so a stray write there or in the other triangle shows up as a difference.
      for (int64_t i = 0; i < lda; ++i) {
        if (!stored(i, j)) a[i + j * lda] = T(77);
        // Clearing row and column n / 2 of the stored triangle makes the matrix singular. For n =
        // 1 that is the whole matrix.
        if (stored(i, j) && kind == Kind::kZeroColumn && (i == n / 2 || j == n / 2))
          a[i + j * lda] = T{};
      }
    }
  }

  bool stored(int64_t i, int64_t j) const { return i < n && (uplo == 'U' ? i <= j : i >= j); }
  // Gives any element of the full matrix from the one stored triangle. An element of the other
  // triangle is read at its mirrored place and conjugated if the matrix is Hermitian; a Hermitian
  // diagonal loses its imaginary part, as the routines must ignore it.
  Wide<T> element(int64_t i, int64_t j) const {
    const bool here = stored(i, j);
    Wide<T> value = widen(here ? a[i + j * lda] : a[j + i * lda]);
    if (!here) value = conj_if(R::kHermitian, value);
    return R::kHermitian && i == j ? Wide<T>(std::real(value)) : value;
  }
  // Appends the stored triangle column by column, which is LAPACK's packed order. For n = 3, 'U'
  // gives the elements 00, 01, 11, 02, 12, 22 and 'L' gives 00, 10, 20, 11, 21, 22.
  Vector<T> packed() const {
    Vector<T> ap;
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < n; ++i) {
        if (stored(i, j)) ap.push_back(a[i + j * lda]);
      }
    }
    return ap;
  }
  // Walks the triangle in the same order as packed(), so the two loops must change together.
  // Elements outside the triangle keep their values.
  void unpack(const Vector<T>& ap) {
    auto next = ap.begin();
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < n; ++i) {
        if (stored(i, j)) a[i + j * lda] = *next++;
      }
    }
  }
};

// The factors and pivots that the kernel finds column by column, which it does with little memory.
// Returns info.
template <class R>
int64_t factor_by_columns(char uplo, int64_t n, typename R::Element* a, int64_t lda,
                          int64_t* pivots) {
  const int64_t least = 1;
  typename R::Element work;
  // No argument position is 77, so a routine that forgets to set info cannot pass for a successful
  // one.
  int64_t info = -77;
  R::kernel(&uplo, &n, a, &lda, pivots, &work, &least, &info);
  return info;
}

// The largest difference between a matrix and the product of its factors. Those of U are the
// factors of L for rows and columns in reverse.
template <class R>
double difference(const Indefinite<R>& matrix, const Indefinite<R>& factor,
                  const std::vector<int64_t>& pivots) {
  using W = Wide<typename R::Element>;
  const int64_t n = matrix.n;
  // Maps an index to its row in storage and is its own inverse. For U and n = 5, index 0 means row
  // 4, so the loop below can treat both triangles as a lower one.
  const auto place = [&](int64_t i) { return matrix.uplo == 'L' ? i : n - 1 - i; };
  const auto mirrored = [](W value) { return conj_if(R::kHermitian, value); };
  std::vector<W> product(n * n);
  const auto at = [&](int64_t i, int64_t j) -> W& { return product[i + j * n]; };
  // Rebuilds the matrix from the last step of the factorization to the first. Before each round,
  // the part of product past the current block holds what the later steps stand for; the round
  // adds the block's own columns and then undoes its interchange.
  for (int64_t k = n - 1; k >= 0; --k) {
    const int64_t pivot = pivots[place(k)], last = k;
    const auto f = [&](int64_t i, int64_t j) {
      return widen(factor.a[place(i) + place(j) * factor.lda]);
    };
    // A negative pivot marks a block of two columns. Stepping back once more makes k its first
    // column while last remains its second, and the loop's own decrement then skips both.
    if (pivot < 0) --k;
    const W d21 = pivot < 0 ? f(last, k) : W(0);
    // For a single column k equals last and only d[0][0] is used. For a pair, the element above
    // the diagonal is the mirrored d21, conjugated in the Hermitian case.
    const W d[2][2] = {{f(k, k), mirrored(d21)}, {d21, f(last, last)}};
    // The columns of L have an implied unit block on top. It must not be read from storage,
    // because the diagonal and d21 are kept there: for a pair, l(last, 0) is 0 although f(last, k)
    // holds d21.
    const auto l = [&](int64_t i, int64_t c) { return i <= last ? W(i == k + c) : f(i, k + c); };
    for (int64_t j = k; j < n; ++j) {
      for (int64_t c = 0; c <= last - k; ++c) {
        // Element j of row c of D times the transposed L, conjugated for Hermitian matrices.
        // Multiplying it by l(i, c) below adds this block's share to the product.
        W scaled = 0;
        for (int64_t e = 0; e <= last - k; ++e) {
          scaled = multiply_add(scaled, d[c][e], mirrored(l(j, e)));
        }
        for (int64_t i = k; i < n; ++i) at(i, j) = multiply_add(at(i, j), l(i, c), scaled);
      }
    }
    // Pivots count from one in storage order, so the sign and the offset go first and place() then
    // turns the row into an index of the loop. In a pair it is the second column, last, that was
    // exchanged.
    const int64_t other = place(std::abs(pivot) - 1);
    // The exchange comes after the block's columns were added and covers only rows and columns
    // from k on, since stored columns of L do not take part in the interchanges of later steps. A
    // pivot that stayed in place swaps with itself.
    for (int64_t i = k; i < n; ++i) std::swap(at(i, last), at(i, other));
    for (int64_t j = k; j < n; ++j) std::swap(at(last, j), at(other, j));
  }
  double largest = 0;
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < n; ++i) {
      const double error = std::abs(at(i, j) - matrix.element(place(i), place(j)));
      // A comparison with NaN is false, so a NaN gets past the first test and is turned into
      // infinity, which no limit admits. A plain maximum could drop it silently.
      largest = error <= largest ? largest : std::isnan(error) ? INFINITY : error;
    }
  }
  return largest;
}

template <class R>
class IndefiniteTest : public ThreadedTest {
 protected:
  using T = typename R::Element;
  // Elements can grow, and so can the differences between two ways of summing.
  static double allowed(int64_t n) { return 100 * double(n) * tolerance<T>(); }
};
using Types =
    testing::Types<Routines<float, false>, Routines<double, false>,
                   Routines<dod_complex_float, false>, Routines<dod_complex_double, false>,
                   Routines<dod_complex_float, true>, Routines<dod_complex_double, true>>;
TYPED_TEST_SUITE(IndefiniteTest, Types);

// The solutions of A x = b for random b, as a residual relative to x.
template <class R, class Solve>
double residual(const Indefinite<R>& matrix, int64_t nrhs, Solve solve) {
  using T = typename R::Element;
  const int64_t n = matrix.n, ldb = n + 2;
  const auto b = random_vector<T>(ldb * nrhs, 4);
  auto x = b;
  int64_t info = -77;
  solve(&nrhs, x.data(), &ldb, &info);
  EXPECT_EQ(info, 0);
  // Starting at one keeps the divisor away from zero and leaves the error absolute when all of x
  // is small.
  double largest = 1, error = 0;
  for (const T& value : x) largest = std::max<double>(largest, std::abs(value));
  std::vector<Wide<T>> sums(ldb * nrhs);
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < n; ++i) {
      const Wide<T> e = matrix.element(i, j);
      for (int64_t c = 0; c < nrhs; ++c) {
        sums[i + c * ldb] = multiply_add(sums[i + c * ldb], e, widen(x[j + c * ldb]));
      }
    }
  }
  for (int64_t c = 0; c < nrhs; ++c) {
    for (int64_t i = 0; i < ldb; ++i) {
      // The two rows past n are not part of the system. For them x itself is compared with b, so a
      // solver that writes below the right-hand sides is caught.
      const Wide<T> expected = i < n ? sums[i + c * ldb] : widen(x[i + c * ldb]);
      error = std::max<double>(error, std::abs(expected - widen(b[i + c * ldb])));
    }
  }
  return error / largest;
}

TYPED_TEST(IndefiniteTest, FactorsLikeTheReferenceAndSolves) {
  using R = TypeParam;
  using T = typename R::Element;
  for (const int64_t n : {1, 2, 63, 65, 200, 430}) {
    for (const char uplo : {'U', 'L'}) {
      for (const Kind kind : {Kind::kRandom, Kind::kSmallDiagonal, Kind::kZeroColumn}) {
        const Indefinite<R> matrix(uplo, n, kind);
        Vector<T> work(1);
        std::vector<int64_t> expected_pivots(n);
        Indefinite<R> expected = matrix;
        // The reference is computed once for each matrix, outside the loop over threads, so every
        // number of threads has to arrive at the same pivots and info.
        const int64_t expected_info =
            factor_by_columns<R>(uplo, n, expected.a.data(), matrix.lda, expected_pivots.data());
        if (kind == Kind::kZeroColumn) EXPECT_GT(expected_info, 0);
        for (int threads : {1, 3, 8}) {
          dod_serv_set_num_threads(threads);
          const std::string where = uplo + std::to_string(n) + " on " + std::to_string(threads);
          const int64_t least = 1;
          std::vector<int64_t> pivots(n), packed_pivots(n);
          int64_t info = -77, packed_info = -77;
          Indefinite<R> factor = matrix;
          R::factor(&uplo, &n, factor.a.data(), &matrix.lda, pivots.data(), work.data(), &least,
                    &info);
          EXPECT_EQ(info, expected_info) << where;
          EXPECT_EQ(pivots, expected_pivots) << where;
          EXPECT_LT(max_difference(factor.a, expected.a), this->allowed(n)) << where;
          auto ap = matrix.packed();
          R::factor_packed(&uplo, &n, ap.data(), packed_pivots.data(), &packed_info);
          EXPECT_EQ(packed_info, expected_info) << where;
          EXPECT_EQ(packed_pivots, expected_pivots) << where;
          EXPECT_LT(max_difference(ap, expected.packed()), this->allowed(n)) << where;
          // A positive info means that a diagonal block is exactly zero, so there is no unique
          // solution to check.
          if (info) continue;
          for (const int64_t nrhs : {3, 20}) {
            const auto solve = [&](const int64_t* sides, T* b, const int64_t* ldb,
                                   int64_t* result) {
              R::solve(&uplo, &n, sides, factor.a.data(), &matrix.lda, pivots.data(), b, ldb,
                       result);
            };
            const auto solve_packed = [&](const int64_t* sides, T* b, const int64_t* ldb,
                                          int64_t* result) {
              // Uses the pivots of the full storage for the packed factors, which the comparison
              // above expects to be the same.
              R::solve_packed(&uplo, &n, sides, ap.data(), pivots.data(), b, ldb, result);
            };
            EXPECT_LT(residual(matrix, nrhs, solve), this->allowed(n)) << where << nrhs;
            EXPECT_LT(residual(matrix, nrhs, solve_packed), this->allowed(n)) << where << nrhs;
          }
        }
      }
    }
  }
}

// Matrices of low rank leave nothing but zeros and rounding errors, of which pivots have to be
// found.
TYPED_TEST(IndefiniteTest, FactorsOfSingularMatricesMultiplyBack) {
  using R = TypeParam;
  using T = typename R::Element;
  std::mt19937_64 random(1);
  for (int64_t turn = 0; turn < 120; ++turn) {
    const char uplo = turn % 2 ? 'U' : 'L';
    // The first hundred turns use n from 2 to 26, four turns for each size, and the last twenty
    // use n from 100 to 119. The rank goes round 1, 2, 3, so only the smallest matrices can have
    // full rank.
    const int64_t n = turn < 100 ? 2 + turn / 4 : turn, rank = 1 + turn % 3;
    Indefinite<R> matrix(uplo, n, Kind::kRandom);
    // Clears both triangles, since the sum of products below is added to all n x n elements. The
    // marks under the matrix stay.
    for (int64_t j = 0; j < n; ++j) std::fill_n(&matrix.a[j * matrix.lda], n, T{});
    for (int64_t r = 0; r < rank; ++r) {
      Vector<T> v(n);  // ones at first
      // The cast comes before the subtraction because the generator's numbers are unsigned: 0 to 6
      // must become -3 to 3 rather than wrap around. Small integers keep the matrix itself free of
      // rounding errors.
      for (T& value : v) value = turn < 2 ? T(1) : T(Real<T>(int64_t(random() % 7) - 3));
      if constexpr (is_complex<T>) {
        for (T& value : v) value.imag(turn < 2 ? 0 : Real<T>(random() % 3));
      }
      for (int64_t j = 0; j < n; ++j) {
        for (int64_t i = 0; i < n; ++i) {
          // Products are added and subtracted in turn, so that from rank 2 on the matrix can have
          // eigenvalues of both signs.
          matrix.a[i + j * matrix.lda] +=
              (r % 2 ? T(-1) : T(1)) * v[i] * conj_if(R::kHermitian, v[j]);
        }
      }
    }
    const double allowed = 20 * this->allowed(n);
    Indefinite<R> factor = matrix, of_kernel = matrix, of_packed = matrix;
    std::vector<int64_t> pivots(n);
    const int64_t lwork = 32 * n;
    Vector<T> work(lwork), ap = matrix.packed();
    int64_t info = -77;
    const std::string where = uplo + std::to_string(n) + " rank " + std::to_string(rank);
    R::factor(&uplo, &n, factor.a.data(), &matrix.lda, pivots.data(), work.data(), &lwork, &info);
    // The three factorizations write to the same pivots, so each product has to be checked before
    // the next routine runs.
    EXPECT_LT(difference(matrix, factor, pivots), allowed) << where;
    // Info counts from one: 3 points to the diagonal element at 2 * (lda + 1), which must be
    // exactly zero and not merely small.
    if (info) EXPECT_EQ(factor.a[(info - 1) * (matrix.lda + 1)], T{}) << where;
    R::kernel(&uplo, &n, of_kernel.a.data(), &matrix.lda, pivots.data(), work.data(), &lwork,
              &info);
    EXPECT_LT(difference(matrix, of_kernel, pivots), allowed) << where;
    R::factor_packed(&uplo, &n, ap.data(), pivots.data(), &info);
    of_packed.unpack(ap);
    EXPECT_LT(difference(matrix, of_packed, pivots), allowed) << where;
  }
}

// Where many rows are equal, every step leaves rounding errors of the last ones, down to the
// smallest numbers that there are. No factor may become infinite there.
TYPED_TEST(IndefiniteTest, FactorsOfEqualRowsAreFinite) {
  using R = TypeParam;
  using T = typename R::Element;
  constexpr int64_t kMost = 20, kLwork = 32 * kMost;
  std::mt19937_64 random(1);
  Vector<T> work(kLwork);
  int infinite = 0;
  for (int turn = 0; turn < 40000; ++turn) {
    // Sizes run from 8 to 20, which is kMost, and kinds from 2 to 5, which is the size of entries.
    // Both bounds have to be kept when these numbers change.
    const int64_t n = 8 + turn % 13, kinds = 2 + turn % 4;
    T entries[5][5], a[kMost * kMost];
    for (int64_t j = 0; j < kinds; ++j) {
      for (int64_t i = 0; i <= j; ++i) {
        entries[i][j] = entries[j][i] = T(Real<T>(int64_t(random() % 5) - 2));
      }
    }
    int64_t kind[kMost], pivots[kMost], info = -77;
    // The first rows take each kind once, so that all occur; the others repeat a random one. As n
    // is at least 8 and kinds at most 5, some rows are always equal.
    for (int64_t i = 0; i < n; ++i) kind[i] = i < kinds ? i : random() % kinds;
    // Fills both triangles with real symmetric values, so the same array serves for U and L, and
    // for Hermitian routines as well.
    for (int64_t k = 0; k < n * n; ++k) a[k] = entries[kind[k % n]][kind[k / n]];
    R::factor(turn % 2 ? "U" : "L", &n, a, &n, pivots, work.data(), &kLwork, &info);
    // Adds one for each matrix with an infinite element or a NaN, which gives a single message at
    // the end instead of one in each of 40000 turns.
    infinite += !std::all_of(a, a + n * n, [](T x) { return std::isfinite(std::abs(x)); });
  }
  EXPECT_EQ(infinite, 0);
}

// A panel leaves the rest of the triangle up to date, in both kinds of storage: factored by
// columns, it gives what the whole matrix does. Every width makes pairs of columns meet the panel's
// edge.
TYPED_TEST(IndefiniteTest, PanelsEqualColumns) {
  using R = TypeParam;
  using T = typename R::Element;
  const int64_t n = 260;
  for (const char uplo : {'U', 'L'}) {
    for (const int64_t nb : {2, 3, 20, 21, 48, 300}) {
      const Indefinite<R> matrix(uplo, n, nb % 2 ? Kind::kSmallDiagonal : Kind::kRandom);
      Vector<T> w(n * nb + n);
      std::vector<int64_t> expected_pivots(n), pivots(n), packed_pivots(n);
      int64_t kb = -1, packed_kb = -1, info = -77;
      Indefinite<R> expected = matrix, factor = matrix;
      factor_by_columns<R>(uplo, n, expected.a.data(), matrix.lda, expected_pivots.data());
      R::panel(&uplo, &n, &nb, &kb, factor.a.data(), &matrix.lda, pivots.data(), w.data(), &n,
               &info);
      EXPECT_EQ(info, 0);
      // A block of two columns cannot be split at the panel's edge, so the panel may stop one
      // column early. With nb = 20 it finishes 20 or 19 columns; with nb = 300 it takes all 260.
      EXPECT_TRUE(nb > n ? kb == n : kb == nb || kb == nb - 1) << uplo << nb << ' ' << kb;
      for (const bool memory : {true, false}) {
        // Both rounds are held to the results of the full storage, so the packed panel may not
        // depend on getting memory.
        const FailingAllocation failing(memory ? 1 << 30 : 1, true);
        auto ap = matrix.packed();
        R::panel_packed(&uplo, &n, &nb, &packed_kb, ap.data(), packed_pivots.data(), w.data(), &n,
                        &info);
        EXPECT_EQ(info, 0);
        EXPECT_EQ(packed_kb, kb) << uplo << nb;
        EXPECT_EQ(packed_pivots, pivots) << uplo << nb;
        EXPECT_LT(max_difference(ap, factor.packed()), this->allowed(n)) << uplo << nb << memory;
      }
      // A panel of L finishes the first kb columns and leaves the rest starting at row and column
      // kb. One of U finishes the last kb, so the rest starts at 0.
      const int64_t corner = uplo == 'L' ? kb : 0;
      factor_by_columns<R>(uplo, n - kb, &factor.a[corner * (matrix.lda + 1)], matrix.lda,
                           &pivots[corner]);
      // The kernel counted rows from the corner of the rest. The shift must keep the sign, which
      // marks blocks of two: with corner 20, pivot 3 becomes 23 and -3 becomes -23.
      for (int64_t j = corner; j < corner + n - kb; ++j)
        pivots[j] += pivots[j] > 0 ? corner : -corner;
      EXPECT_EQ(pivots, expected_pivots) << uplo << nb;
      EXPECT_LT(max_difference(factor.a, expected.a), this->allowed(n)) << uplo << nb;
    }
  }
  int64_t info = 0;
  // The first argument is neither U nor L and all the others but info are null, so the answer must
  // come before any of them is read.
  R::panel_packed("t", nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &info);
  EXPECT_EQ(info, 8);
}

TYPED_TEST(IndefiniteTest, WorksWithoutMemoryAndInsideAParallelRegion) {
  using R = TypeParam;
  using T = typename R::Element;
  const int64_t n = 150, nrhs = 20;
  const Indefinite<R> matrix('L', n, Kind::kRandom);
  // Factors its own copies and only reads the shared matrix, so the two threads at the end can run
  // it at the same time.
  const auto check = [&] {
    Indefinite<R> factor = matrix;
    auto ap = matrix.packed();
    std::vector<int64_t> pivots(n), packed_pivots(n);
    Vector<T> work(1);
    const int64_t least = 1;
    int64_t info = -77;
    R::factor("L", &n, factor.a.data(), &matrix.lda, pivots.data(), work.data(), &least, &info);
    EXPECT_EQ(info, 0);
    R::factor_packed("L", &n, ap.data(), packed_pivots.data(), &info);
    EXPECT_EQ(info, 0);
    const auto solve = [&](const int64_t* sides, T* b, const int64_t* ldb, int64_t* result) {
      R::solve("L", &n, sides, factor.a.data(), &matrix.lda, pivots.data(), b, ldb, result);
    };
    const auto solve_packed = [&](const int64_t* sides, T* b, const int64_t* ldb, int64_t* result) {
      R::solve_packed("L", &n, sides, ap.data(), packed_pivots.data(), b, ldb, result);
    };
    EXPECT_LT(residual(matrix, nrhs, solve), this->allowed(n));
    EXPECT_LT(residual(matrix, nrhs, solve_packed), this->allowed(n));
  };
  for (int failing = 1; failing < 8; ++failing) {
    for (const bool later : {false, true}) {
      // The object lives until the end of the loop body, so the factorizations and the solves in
      // check() all run under it.
      const FailingAllocation refused(failing, later);
      check();
    }
  }
#pragma omp parallel for num_threads(2)
  for (int i = 0; i < 2; ++i) check();
}

TYPED_TEST(IndefiniteTest, SharesTheColumnsOfAPanel) {
  using R = TypeParam;
  using T = typename R::Element;
  const int64_t n = 2200, least = 1;
  Indefinite<R> matrix('L', n, Kind::kRandom);
  std::vector<int64_t> pivots(n);
  T work;
  int64_t info;
  // Factors and info are not looked at here; what counts is whether the matrix-vector products
  // within the panels are shared.
  EXPECT_TRUE(is_shared(R::vector_product, [&] {
    R::factor("L", &n, matrix.a.data(), &matrix.lda, pivots.data(), &work, &least, &info);
  }));
}

TEST(IndefiniteArgumentsTest, AreChecked) {
  const int64_t minus = -1, none = 0, one = 1, four = 4, five = 5;
  int64_t info, ipiv[5];
  double a[25] = {}, work = 0;
  // The comma after each call below runs this check once info is set. A bad argument is reported
  // as minus its position, counted from one.
  const auto expect = [&](int64_t expected) { EXPECT_EQ(info, expected); };
  dod_lapack_dsytrf("U", &five, a, &four, ipiv, &work, &one, &info), expect(-4);
  dod_lapack_dsytrf("U", &five, a, &five, ipiv, &work, &none, &info), expect(-7);
  // A workspace of -1 only asks for the best size, which comes back in work and is at least n.
  dod_lapack_dsytrf("U", &five, a, &five, ipiv, &work, &minus, &info), expect(0);
  EXPECT_GE(work, 5);
  dod_lapack_dsptrf("X", &five, a, ipiv, &info), expect(-1);
  // Even an empty matrix needs a leading dimension of at least one.
  dod_lapack_dsytrs("U", &none, &one, a, &none, ipiv, a, &one, &info), expect(-5);
  // Both the number of right-hand sides and ldb are bad here, and the first one in the list has to
  // be reported.
  dod_lapack_dsytrs("U", &five, &minus, a, &five, ipiv, a, &four, &info), expect(-3);
  dod_lapack_dsptrs("U", &five, &one, a, ipiv, a, &four, &info), expect(-7);
  info = -77;
  int64_t kb = -77;
  // A panel of width one has no room for a block of two columns. The call is expected to succeed
  // without writing kb.
  dod_lapack_dlasyf("U", &five, &one, &kb, a, &five, ipiv, a, &five, &info), expect(0);
  EXPECT_EQ(kb, -77);
}

}  // namespace
