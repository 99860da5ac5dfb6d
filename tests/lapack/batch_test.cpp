// Many matrices in one call: each is factored, solved or decomposed with its own parameters and has
// an info of its own, whatever the layout, the width of the integers and the number of threads.
#include <dlfcn.h>
#include <dod/core/lapack.h>
#include <dod/lapack_batch.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include <string>

#include "core/lapack/small_lu.hpp"
#include "tests/kit/data.hpp"
#include "tests/kit/gemv.hpp"
#include "tests/kit/guarded.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/reports.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

// The quoted name is the one that ShareTheMatrices hands to is_shared, so the two have to stay the
// same.
DOD_COUNT_KERNEL(dod_lapack_xdgetrf_small, "dgetrf_small",
                 (const dod::SmallFactors<double, int64_t>* all, int64_t first, int64_t count),
                 (all, first, count))

namespace {

using namespace test;

// Gives each element type the same names for its routines. gels_of_one works on a single matrix
// and supplies the solutions that the batched gels is compared with.
template <class T>
struct Routines {
  static constexpr auto* getrf = DOD_ROUTINE(T, dod_lapack_, getrf_batch);
  static constexpr auto* getrf_strided = DOD_ROUTINE(T, dod_lapack_, getrf_batch_strided);
  static constexpr auto* getrfnp = DOD_ROUTINE(T, dod_lapack_, getrfnp_batch);
  static constexpr auto* getrfnp_strided = DOD_ROUTINE(T, dod_lapack_, getrfnp_batch_strided);
  static constexpr auto* getrs = DOD_ROUTINE(T, dod_lapack_, getrs_batch_strided);
  static constexpr auto* getrsnp = DOD_ROUTINE(T, dod_lapack_, getrsnp_batch_strided);
  static constexpr auto* getri = DOD_ROUTINE(T, dod_lapack_, getri_oop_batch);
  static constexpr auto* getri_strided = DOD_ROUTINE(T, dod_lapack_, getri_oop_batch_strided);
  static constexpr auto* gels = DOD_ROUTINE(T, dod_lapack_, gels_batch_strided);
  static constexpr auto* gels_of_one = DOD_ROUTINE(T, dod_lapack_, gels);
  static constexpr auto* gesvda = DOD_ROUTINE(T, dod_lapack_, gesvda_batch_strided);
};

// A number by its address, as wide as the call wants it.
template <class Int>
struct At {
  Int number;
  explicit At(int64_t number) : number(Int(number)) {}
  // The address is that of the object's own number. A temporary At in an argument list lives until
  // the call returns, so it can be passed on the spot, but the pointer must not be kept longer.
  operator const void*() const { return &number; }
};
// The last argument of every batch call: 1 when the integers behind the untyped addresses have 32
// bits, 0 when they have 64.
template <class Int>
constexpr int32_t kNarrow = sizeof(Int) == 4;

// The zero that the test receives matters only for its type, which the test reads with decltype.
template <class Test>
void with_both_widths(const Test& test) {
  test(int64_t());
  test(int32_t());
}

template <class T>
class LapackBatchTest : public ThreadedTest {
 protected:
  // The list of reports outlives a test, so entries of an earlier one are dropped first.
  void SetUp() override {
    ThreadedTest::SetUp();
    reports.clear();
  }
};
TYPED_TEST_SUITE(LapackBatchTest, Precisions);

// ---- Factorizations

// The first matrix of each group has a column of zeros.
struct Group {
  // zero is the number of a column counted from 1, as info gives it, and 0 stands for none. It
  // must not exceed steps(), or no pivot would meet it.
  int64_t m, n, ld, count, zero;
  int64_t steps() const { return std::min(m, n); }
};
// Besides ordinary shapes there are a group without matrices and one whose matrices have no rows.
// Several groups have a leading dimension larger than m.
constexpr Group kGroups[] = {{4, 4, 6, 21, 3},    {3, 7, 3, 0, 0},      {0, 5, 1, 2, 0},
                             {16, 16, 16, 13, 7}, {5, 9, 5, 4, 1},      {23, 12, 25, 2, 9},
                             {70, 60, 71, 3, 50}, {300, 290, 300, 1, 0}};

template <class T>
struct Matrix {
  Group shape;
  Vector<T> a;
  int64_t zero;  // the number of its column of zeros, if any

  // place is the index within the group, so matrices of a group differ by their seed, and only the
  // one at place 0 gets the column of zeros.
  Matrix(const Group& shape, int64_t place, bool dominant)
      : shape(shape),
        a(random_vector<T>(shape.ld * shape.n, 7 * place + shape.m)),
        zero(place == 0 ? shape.zero : 0) {
    // A heavy diagonal keeps elimination stable when rows may not be interchanged.
    for (int64_t i = 0; dominant && i < shape.steps(); ++i) a[i * (shape.ld + 1)] += T(shape.m + 5);
    // This comes after the diagonal was raised; the other way round the column would get a pivot
    // again, and info would not name it.
    if (zero) std::fill_n(a.begin() + (zero - 1) * shape.ld, shape.m, T{});
  }

  // The largest element of P A x - L U x in units of the rounding error to expect.
  template <class Int>
  double error(const T* factors, const Int* pivots) const {
    const auto [m, n, ld, count, zero] = shape;
    const int64_t steps = shape.steps();
    // Comparing the effect on one random vector takes far less work than multiplying L and U. left
    // becomes P A x, middle U x and right L U x.
    const auto x = random_vector<T>(n, 3);
    std::vector<Wide<T>> left(m), middle(m), right(m);
    double size = 1;
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < m; ++i) {
        const Wide<T> f = factors[i + j * ld], product = Wide<T>(a[i + j * ld]) * Wide<T>(x[j]);
        left[i] += product;
        size = std::max(size, double(std::abs(a[i + j * ld])));
        if (i <= j && i < steps) middle[i] += f * Wide<T>(x[j]);
        // Each pivot was the largest element of its column.
        if (pivots && i > j && !(std::abs(f) < 1.5)) return INFINITY;
      }
    }
    // The interchanges build on each other and must run in the order of the steps. Pivots 3, 3
    // swap rows 1 and 3 first, then rows 2 and 3. Without pivots the rows stay.
    for (int64_t i = 0; pivots && i < steps; ++i) std::swap(left[i], left[pivots[i] - 1]);
    for (int64_t j = 0; j < steps; ++j) {
      // L has ones on its diagonal that are not stored, so middle[j] enters its own row unscaled.
      right[j] += middle[j];
      for (int64_t i = j + 1; i < m; ++i) right[i] += Wide<T>(factors[i + j * ld]) * middle[j];
    }
    return max_difference(left, right) / (size * double(n + 8) * tolerance<T>());
  }
};

// All groups in one call.
template <class T, class Int>
void factor_groups(bool interchange) {
  std::vector<Matrix<T>> matrices;
  std::vector<Int> m, n, ld, sizes;
  // Shapes and counts are listed once for each group, but addresses, pivots and infos once for
  // each matrix, running on through all groups.
  for (const Group& g : kGroups) {
    m.push_back(Int(g.m)), n.push_back(Int(g.n)), ld.push_back(Int(g.ld));
    sizes.push_back(Int(g.count));
    // Without interchanges the matrices are made dominant.
    for (int64_t i = 0; i < g.count; ++i) matrices.emplace_back(g, i, !interchange);
  }
  std::vector<Vector<T>> factors;
  std::vector<std::vector<Int>> pivots;
  std::vector<T*> a;
  std::vector<Int*> ipiv;
  for (const Matrix<T>& matrix : matrices) {
    factors.push_back(matrix.a);
    // The extra place at the end must still hold -5 after the call. It also gives matrices without
    // any steps a vector that is not empty.
    pivots.emplace_back(matrix.shape.steps() + 1, -5);
  }
  // The addresses are taken only now that the outer vectors have stopped growing, so they stay
  // valid.
  for (auto& one : factors) a.push_back(one.data());
  for (auto& one : pivots) ipiv.push_back(one.data());
  // The last entry belongs to no matrix and must keep its -77.
  std::vector<Int> info(matrices.size() + 1, -77);
  const At<Int> count(std::size(kGroups));
  if (interchange) {
    Routines<T>::getrf(m.data(), n.data(), a.data(), ld.data(), ipiv.data(), count, sizes.data(),
                       info.data(), kNarrow<Int>);
  } else {
    Routines<T>::getrfnp(m.data(), n.data(), a.data(), ld.data(), count, sizes.data(), info.data(),
                         kNarrow<Int>);
  }
  for (size_t i = 0; i < matrices.size(); ++i) {
    const Matrix<T>& matrix = matrices[i];
    // Without pivots, error() neither swaps rows nor bounds the multipliers, which have no limit
    // when rows stay in place.
    const Int* const used = interchange ? ipiv[i] : nullptr;
    // A zero pivot is reported for its own matrix only; its neighbours in the group must show 0.
    EXPECT_EQ(info[i], matrix.zero) << i;
    EXPECT_EQ(pivots[i].back(), -5) << i;
    EXPECT_LT(matrix.error(a[i], used), 1)
        << i << ": " << matrix.shape.m << " x " << matrix.shape.n;
  }
  EXPECT_EQ(info.back(), -77);
}

TYPED_TEST(LapackBatchTest, FactorsEachMatrixOfEachGroup) {
  for (int threads : {1, 3, 8}) {
    dod_serv_set_num_threads(threads);
    for (bool interchange : {true, false}) {
      with_both_widths([=](auto zero) { factor_groups<TypeParam, decltype(zero)>(interchange); });
    }
  }
}

TYPED_TEST(LapackBatchTest, FactorsOnEveryProcessor) {
  for (int32_t path : {dod::kBaseline, dod::kAvx2}) {
    this->pretend(path);
    factor_groups<TypeParam, int64_t>(true);
  }
}

// A pivot whose reciprocal overflows divides its column; NaN and infinity come to an end.
TYPED_TEST(LapackBatchTest, FactorsExtremeMatrices) {
  using T = TypeParam;
  const int64_t n = 2, count = 20;
  const At<int64_t> two(n), four(4), problems(count);
  // The pivot is eight times the smallest denormal number, and 1 divided by that exceeds the
  // largest finite value. Multiplying by the reciprocal would give infinity, while dividing gives
  // exactly 0.5.
  const Real<T> tiny = std::numeric_limits<Real<T>>::denorm_min() * 4;
  Vector<T> a;
  for (int i = 0; i < count; ++i) a.insert(a.end(), {tiny * 2, tiny, 1, 1});
  // Element 5 is the lower left one of the second matrix, since each matrix takes four places.
  a[5] = std::numeric_limits<Real<T>>::quiet_NaN();
  std::vector<int64_t> pivots(n * count), info(count);
  Routines<T>::getrf_strided(two, two, a.data(), two, four, pivots.data(), two, problems,
                             info.data(), 0);
  // The multiplier is tiny / (2 * tiny) = 0.5, and the last element becomes 1 - 0.5 * 1 = 0.5.
  EXPECT_EQ(a[1], T(0.5));
  EXPECT_EQ(a[3], T(0.5));
  // Only NaN differs from itself, so the NaN must still be there.
  EXPECT_NE(a[5], a[5]);
  // The first element is the larger one in the ordinary matrices, so no rows move; the matrix with
  // NaN has to give the same pivots.
  EXPECT_EQ(pivots, [] {
    std::vector<int64_t> expected;
    for (int i = 0; i < count; ++i) expected.insert(expected.end(), {1, 2});
    return expected;
  }());
}

TEST(LapackBatchThreadsTest, ShareTheMatrices) {
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(4);
  // The test relies on sharing out the 2000 matrices, as each is too small to be worth dividing.
  const int64_t n = 8, count = 2000;
  std::vector<double> a = random_vector<double>(n * n * count);
  std::vector<int64_t> pivots(n * count), info(count);
  const At<int64_t> order(n), stride(n * n), problems(count);
  EXPECT_TRUE(is_shared("dgetrf_small", [&] {
    dod_lapack_dgetrf_batch_strided(order, order, a.data(), order, stride, pivots.data(), order,
                                    problems, info.data(), 0);
  }));
}

// ---- Solutions and inverses

// Matrices of one shape in one array, with room between them.
template <class T>
struct Strided {
  int64_t rows, columns, ld, stride, count;
  Guarded<T> values;

  // With 3 rows and 2 columns, ld is 5 and stride 13, and two matrices take 13 + 5 + 3 = 21
  // elements. The array ends with the last element of the last matrix, so nothing pads an access
  // that goes too far.
  Strided(int64_t rows, int64_t columns, int64_t count, uint64_t seed)
      : rows(rows),
        columns(columns),
        ld(rows + 2),
        stride(ld * columns + 3),
        count(count),
        values(guarded(random_vector<T>(stride * (count - 1) + ld * (columns - 1) + rows, seed))) {}

  T* data() { return values.data(); }
  // Returns a copy of matrix i that keeps the spacing ld between columns, but stops at its last
  // element.
  Vector<T> operator[](int64_t i) const {
    const T* const first = &values[i * stride];
    return {first, first + ld * (columns - 1) + rows};
  }
  // What lies between the matrices must stay as it is.
  bool keeps_room_of(const Strided& before) const {
    for (size_t i = 0; i < values.size(); ++i) {
      // Where the index falls within its own matrix and the room after it. For 3 rows, 2 columns,
      // ld 5 and stride 13, index 16 gives place 3, which is just below the first column of the
      // second matrix and so not inside.
      const int64_t place = int64_t(i) % stride;
      const bool inside = place < ld * columns && place % ld < rows;
      if (!inside && values[i] != before.values[i]) return false;
    }
    return true;
  }
};

// The largest element of op(A) X - B over all problems, in units of the rounding error to expect.
template <class T>
double solve_error(char trans, const Strided<T>& a, const Strided<T>& x, const Strided<T>& b) {
  double largest = 0;
  for (int64_t i = 0; i < a.count; ++i) {
    const auto matrix = a[i], all = x[i], right = b[i];
    for (int64_t j = 0; j < x.columns; ++j) {
      const Vector<T> vector(all.begin() + j * x.ld, all.begin() + j * x.ld + x.rows);
      // Starts as a column of B, from which plain_gemv makes op(A) x - b through its last factor
      // of -1.
      Vector<T> result(right.begin() + j * b.ld, right.begin() + j * b.ld + b.rows);
      plain_gemv<T>(trans, a.rows, a.columns, T(1), matrix, a.ld, vector, 1, T(-1), result, 1);
      for (const T& r : result) {
        const double size = std::abs(r);
        // A NaN fails the comparison and is turned into infinity, so later values cannot hide it.
        largest = size <= largest ? largest : std::isnan(size) ? INFINITY : size;
      }
    }
  }
  return largest / (double(a.rows) * tolerance<T>(a.rows));
}

// Factors count matrices of order n, solves with them in all three forms and, with interchanges,
// inverts them twice: by strides and by lists of addresses. Each result is checked against the
// original matrices.
template <class T, class Int>
void solve_and_invert(int64_t n, int64_t nrhs, int64_t count, bool interchange) {
  using N = At<Int>;
  using R = Routines<T>;
  constexpr int32_t narrow = kNarrow<Int>;
  Strided<T> a(n, n, count, n);
  // Far from singular; with interchanges the large elements stand beside the diagonal.
  for (int64_t i = 0; i < count * n; ++i) {
    // i runs over all columns of all matrices. With n = 5, i = 7 is column 2 of matrix 1, and its
    // large element goes to row 3, so a row must move. Column 4 wraps round to row 0.
    const int64_t column = i % n, row = interchange ? (column + 1) % n : column;
    a.values[i / n * a.stride + row + column * a.ld] += T(Real<T>(n + 3));
  }
  Strided<T> factors = a, inverse(n, n, count, 5);
  // These copies are the reference for the room between the matrices, and b also for the
  // equations.
  const Strided<T> b(n, nrhs, count, 2), untouched = inverse;
  const N order(n), columns(nrhs), ld(a.ld), stride(a.stride), problems(count);
  // The pivots of each matrix take n + 1 places for n values, so a stride that is ignored would
  // show.
  std::vector<Int> pivots((n + 1) * count), info(count, -77);
  const std::vector<Int> fine(count, 0);
  if (interchange) {
    R::getrf_strided(order, order, factors.data(), ld, stride, pivots.data(), N(n + 1), problems,
                     info.data(), narrow);
  } else {
    R::getrfnp_strided(order, order, factors.data(), ld, stride, problems, info.data(), narrow);
  }
  EXPECT_EQ(info, fine);
  for (char trans : {'N', 't', 'C'}) {
    Strided<T> x = b;
    // Set back before each call, so that zeros left by the call before cannot pass as success.
    std::fill(info.begin(), info.end(), -77);
    if (interchange) {
      R::getrs(&trans, order, columns, factors.data(), ld, stride, pivots.data(), N(n + 1),
               x.data(), N(x.ld), N(x.stride), problems, info.data(), narrow);
    } else {
      R::getrsnp(&trans, order, columns, factors.data(), ld, stride, x.data(), N(x.ld), N(x.stride),
                 problems, info.data(), narrow);
    }
    EXPECT_EQ(info, fine);
    EXPECT_TRUE(x.keeps_room_of(b));
    EXPECT_LT(solve_error(trans, a, x, b), 1) << trans << n;
  }
  // The inverses need pivots, which only the factorization with interchanges has produced.
  if (!interchange) return;

  std::fill(info.begin(), info.end(), -77);
  // The result goes to an array of its own. The factors have to survive, because the call by
  // addresses below reads them again.
  R::getri_strided(order, factors.data(), ld, stride, pivots.data(), N(n + 1), inverse.data(),
                   N(inverse.ld), N(inverse.stride), problems, info.data(), narrow);
  EXPECT_EQ(info, fine);
  EXPECT_TRUE(inverse.keeps_room_of(untouched));
  // Built on a copy so that shape and spacing match the inverse, as solve_error expects.
  Strided<T> identity = untouched;
  for (int64_t i = 0; i < count * n * n; ++i) {
    const int64_t place = i % (n * n), row = place % n, column = place / n;
    identity.values[i / (n * n) * identity.stride + row + column * identity.ld] = row == column;
  }
  // The inverse is the solution of A X = I, so the same check serves.
  EXPECT_LT(solve_error('N', a, inverse, identity), 1) << n;

  // The same by addresses, in two groups and one without matrices.
  Strided<T> again = untouched;
  // For 12 matrices the groups have 4, 0 and 8. The empty one in the middle takes no addresses, so
  // the third group must go on right after the first.
  const Int third = Int(count / 3), orders[] = {Int(n), 1, Int(n)};
  const Int lds[] = {Int(a.ld), 1, Int(a.ld)}, sizes[] = {third, 0, Int(count - third)};
  std::vector<const T*> from;
  std::vector<const Int*> ipiv;
  std::vector<T*> to;
  for (int64_t i = 0; i < count; ++i) {
    from.push_back(factors.data() + i * a.stride);
    ipiv.push_back(pivots.data() + i * (n + 1));
    to.push_back(again.data() + i * again.stride);
  }
  std::fill(info.begin(), info.end(), -77);
  // lds serves the input and the output, because both arrays were laid out with n + 2.
  R::getri(orders, from.data(), lds, ipiv.data(), to.data(), lds, N(3), sizes, info.data(), narrow);
  EXPECT_EQ(info, fine);
  // Whole arrays are compared, room included: both started from the same values, so a write
  // between the matrices shows as well.
  EXPECT_LT(max_difference(again.values, inverse.values), tolerance<T>());
}

TYPED_TEST(LapackBatchTest, SolvesAndInverts) {
  struct Case {
    int64_t n, nrhs, count;
  };
  for (int threads : {1, 3, 8}) {
    dod_serv_set_num_threads(threads);
    for (const auto& [n, nrhs, count] : {Case{1, 3, 5}, {5, 1, 100}, {8, 9, 50}, {40, 7, 12}}) {
      for (bool interchange : {true, false}) {
        // n, nrhs and count are structured bindings, which lambdas cannot capture by themselves
        // before C++20; hence the copies.
        with_both_widths([&, n = n, nrhs = nrhs, count = count](auto zero) {
          solve_and_invert<TypeParam, decltype(zero)>(n, nrhs, count, interchange);
        });
      }
    }
  }
}

TYPED_TEST(LapackBatchTest, SolvesLargeProblemsOnAllThreads) {
  // With a single matrix there is nothing to share out between matrices, so any sharing has to
  // happen within the problem.
  solve_and_invert<TypeParam, int64_t>(200, 40, 1, true);
}

// ---- Least squares

TYPED_TEST(LapackBatchTest, FitsEveryMatrix) {
  using T = TypeParam;
  // LAPACK's least squares routine takes only 'T' for real and only 'C' for complex matrices as
  // the transposed form.
  const char adjoint = is_complex<T> ? 'C' : 'T';
  struct Case {
    char trans;
    int64_t m, n;
  };
  // Both forms come with more equations than unknowns and with fewer.
  for (const Case& c : {Case{'N', 9, 4}, {'N', 4, 9}, {adjoint, 30, 20}, {adjoint, 5, 6}}) {
    // The right-hand sides and the solution share one array, so it needs as many rows as the
    // longer of the two.
    const int64_t most = std::max(c.m, c.n), nrhs = 2, count = 60;
    const Strided<T> a(c.m, c.n, count, 1), b(most, nrhs, count, 2);
    // The single calls overwrite both the matrices and the right-hand sides, so they work on
    // copies; lost is not looked at again.
    Strided<T> expected = b, lost = a;
    for (int64_t i = 0; i < count; ++i) {
      Vector<T> work(4000);
      const int64_t lwork = 4000;
      int64_t info;
      Routines<T>::gels_of_one(&c.trans, &c.m, &c.n, &nrhs, lost.data() + i * a.stride, &a.ld,
                               expected.data() + i * b.stride, &b.ld, work.data(), &lwork, &info);
    }
    for (int threads : {1, 3, 8}) {
      dod_serv_set_num_threads(threads);
      with_both_widths([&](auto zero) {
        using N = At<decltype(zero)>;
        Strided<T> factors = a, x = b;
        std::vector<decltype(zero)> info(count, -77);
        Routines<T>::gels(&c.trans, N(c.m), N(c.n), N(nrhs), factors.data(), N(a.ld), N(a.stride),
                          x.data(), N(b.ld), N(b.stride), N(count), info.data(),
                          kNarrow<decltype(zero)>);
        EXPECT_EQ(info, std::vector<decltype(zero)>(count, 0));
        // The arrays are compared as a whole, so what is left below a shorter solution has to
        // agree too, as does the room between matrices.
        EXPECT_LT(max_difference(x.values, expected.values), 100 * tolerance<T>());
      });
    }
  }
}

// ---- Singular values

// Reflects x, a run of elements so far apart, at the plane across v.
template <class T>
void reflect(const Vector<T>& v, T* x, int64_t step) {
  // Computes x - v (v^H x) 2 / (v^H v). For v = (1, 1) and x = (3, 0) the product is 3 and the
  // square 2, which gives (0, -3), as long as before. The sums must be complete before the second
  // loop changes x.
  Wide<T> product = 0;
  Wide<Real<T>> square = 0;
  const int64_t n = int64_t(v.size());
  for (int64_t i = 0; i < n; ++i) {
    product += Wide<T>(conj_if(true, v[i])) * Wide<T>(x[i * step]);
    square += std::norm(Wide<T>(v[i]));
  }
  for (int64_t i = 0; i < n; ++i) {
    x[i * step] = T(Wide<T>(x[i * step]) - Wide<T>(v[i]) * product * (2 / square));
  }
}

// In falling order, as a decomposition returns them. Powers of two are exact in every precision.
constexpr double kValues[] = {8, 2, 0.5, 0.125};

// Matrices with these singular values.
template <class T>
Strided<T> with_known_values(int64_t m, int64_t n, int64_t count) {
  // Starts from a diagonal matrix and reflects it from both sides. Reflections are unitary, so the
  // singular values stay as they are. All four appear only if m and n are both at least 4.
  Strided<T> a(m, n, count, 1);
  for (int64_t i = 0; i < count; ++i) {
    T* const matrix = a.data() + i * a.stride;
    const auto left = random_vector<T>(m, 2 * i + 2), right = random_vector<T>(n, 2 * i + 3);
    for (int64_t j = 0; j < n; ++j) {
      std::fill_n(matrix + j * a.ld, m, T{});
      if (j < 4) matrix[j + j * a.ld] = T(Real<T>(kValues[j]));
      reflect(left, matrix + j * a.ld, 1);
    }
    // Rows are reflected only after all columns are done, since each row needs its elements from
    // every column.
    for (int64_t row = 0; row < m; ++row) reflect(right, matrix + row, a.ld);
  }
  return a;
}

// Holds the arguments and results of one gesvda call on matrices with known singular values. m and
// n must stay the first members, because the initializers of the arrays use them. s has five
// places for each matrix but only four values, so the fifth must keep its 9.
template <class T, class Int>
struct Svd {
  using N = At<Int>;
  static constexpr int64_t kCount = 30;

  int64_t m, n;
  Strided<T> a = with_known_values<T>(m, n, kCount);
  Strided<T> u{m, m, kCount, 2}, vt{n, n, kCount, 3};
  std::vector<Real<T>> s = std::vector<Real<T>>(5 * kCount, 9);
  std::vector<Real<T>> norms = std::vector<Real<T>>(kCount, 9);
  std::vector<Int> rank = std::vector<Int>(kCount), info = std::vector<Int>(kCount, -77);
  Vector<T> work = {T(0)};

  // A zero in options[1] asks for the vectors; otherwise both arrays are passed as null. By
  // default lwork is 0, which offers the routine none of work.
  void run(const Int (&options)[4], int64_t asked, const Real<T>* tol, int64_t lwork = 0) {
    const bool vectors = options[1] == 0;
    // The ranks go in as a request and come back as the number of values kept, so they are set
    // again for each run.
    rank.assign(kCount, Int(asked));
    Routines<T>::gesvda(options, rank.data(), N(m), N(n), a.data(), N(a.ld), N(a.stride), s.data(),
                        N(5), vectors ? u.data() : nullptr, N(u.ld), N(u.stride),
                        vectors ? vt.data() : nullptr, N(vt.ld), N(vt.stride), tol, norms.data(),
                        work.data(), N(lwork), N(kCount), info.data(), kNarrow<Int>);
  }

  // The Frobenius norm of A - U S V^H.
  double distance(int64_t i) const {
    // Rebuilds the matrix from what was kept. It needs a run that computed the vectors and left A
    // alone. Values that were dropped come back as zero and add nothing, so with three kept the
    // distance is the missing 0.125.
    const auto matrix = a[i], left = u[i], right = vt[i];
    double sum = 0;
    for (int64_t row = 0; row < m; ++row) {
      for (int64_t column = 0; column < n; ++column) {
        Wide<T> rest = matrix[row + column * a.ld];
        for (int64_t k = 0; k < 4; ++k) {
          rest -= Wide<T>(left[row + k * u.ld]) * Wide<T>(right[k + column * vt.ld]) *
                  Wide<T>(s[5 * i + k]);
        }
        sum += double(std::norm(rest));
      }
    }
    return std::sqrt(sum);
  }
};

TYPED_TEST(LapackBatchTest, KeepsTheSingularValuesThatCount) {
  using T = TypeParam;
  struct Case {
    int mode, asked;
    double tol;  // 0: none given
    int kept;
  };
  for (int threads : {1, 3, 8}) {
    dod_serv_set_num_threads(threads);
    // Mode 0 keeps as many as asked, with -1 and 5 both giving all 4. Mode 1 compares with tol
    // itself: above 1 lie 8 and 2. Mode 2 takes tol relative to the largest value: 0.05 * 8 = 0.4
    // drops only 0.125, and 2 * 8 = 16 drops all. Mode 9 has to act like mode 0.
    for (const Case& c : {Case{0, 2, 0, 2},
                          {0, -1, 0, 4},
                          {0, 5, 0, 4},
                          {0, 0, 0, 0},
                          {1, 1, 1, 2},
                          {1, 0, 0, 4},
                          {2, 0, 0.05, 3},
                          {2, 7, 2, 0},
                          {9, 3, 0, 3}}) {
      with_both_widths([&](auto zero) {
        using Int = decltype(zero);
        for (auto [m, n] : {std::pair{6, 4}, {4, 7}}) {
          Svd<T, Int> svd{m, n};
          const auto before = svd.a.values;
          const Real<T> tol = Real<T>(c.tol);
          // The last option is 1, and A must then come back unchanged, which distance() also
          // relies on.
          svd.run({Int(c.mode), 0, 0, 1}, c.asked, c.tol ? &tol : nullptr);
          EXPECT_EQ(svd.info, std::vector<Int>(svd.kCount, 0));
          EXPECT_EQ(svd.rank, std::vector<Int>(svd.kCount, Int(c.kept))) << c.mode << c.asked;
          EXPECT_EQ(svd.a.values, before);
          for (int64_t i = 0; i < svd.kCount; ++i) {
            for (int k = 0; k < 4; ++k) {
              EXPECT_NEAR(svd.s[5 * i + k], k < c.kept ? kValues[k] : 0, 20 * tolerance<T>());
            }
            EXPECT_EQ(svd.s[5 * i + 4], 9);
            // The reported norm must be that of the part left out.
            EXPECT_NEAR(svd.norms[i], svd.distance(i), 20 * tolerance<T>());
          }
          const auto values = svd.s;
          // Now without vectors, and with a last option of 0. A is not read again after this run,
          // so it need not survive. The values must agree with those of the full run, and mode 9
          // becomes 0.
          svd.run({Int(c.mode % 3), 1, 0, 0}, c.asked, c.tol ? &tol : nullptr);
          EXPECT_LT(max_difference(svd.s, values), 20 * tolerance<T>());
        }
      });
    }
  }
}

TYPED_TEST(LapackBatchTest, DecomposesNoMatrixWithEntriesThatAreNotFinite) {
  using T = TypeParam;
  for (auto [m, n] : {std::pair{6, 4}, {4, 7}}) {
    Svd<T, int64_t> svd{m, n};
    std::vector<int64_t> expected(svd.kCount, 0);
    // The bad element goes into the first column, in row matrix % 4, which exists in both shapes.
    // Only these three matrices may fail; the others must still give 0.
    for (auto [matrix, wrong] : {std::pair{3, NAN}, {8, INFINITY}, {20, -INFINITY}}) {
      svd.a.values[matrix * svd.a.stride + matrix % 4] = T(wrong);
      expected[matrix] = -4;
    }
    // The last option keeps A as it is, so the second round meets the same bad entries.
    for (const int64_t values_only : {0, 1}) {
      svd.run({0, values_only, 0, 1}, 4, nullptr);
      EXPECT_EQ(svd.info, expected);
    }
  }
}

TYPED_TEST(LapackBatchTest, WorksInTheCallersMemoryWhereItIsLongEnough) {
  using T = TypeParam;
  Svd<T, int64_t> svd{6, 4};
  // A length of -1 only asks how much memory is needed. The answer comes in work[0], and the 9
  // still in s shows that nothing was decomposed.
  svd.run({0, 0, 0, 1}, 4, nullptr, -1);
  const int64_t length = int64_t(std::real(svd.work[0]));
  EXPECT_EQ(svd.info[0], 0);
  EXPECT_EQ(svd.s[0], 9);
  svd.work.assign(length, T(0));
  svd.run({0, 0, 0, 1}, 4, nullptr, length);
  // The memory was all zeros before the call, so any change proves that the routine worked in it.
  EXPECT_NE(svd.work, Vector<T>(length, T(0)));
  EXPECT_LT(svd.distance(29), 20 * tolerance<T>());
}

TYPED_TEST(LapackBatchTest, WorksInsideAParallelRegion) {
#pragma omp parallel for num_threads(3)
  // Every round has matrices of its own, so the calls on different threads share no data of the
  // test. With three values kept, the last one, 0.125, is the distance that remains.
  for (int i = 0; i < 4; ++i) {
    factor_groups<TypeParam, int32_t>(i % 2);
    solve_and_invert<TypeParam, int64_t>(12, 3, 30, true);
    Svd<TypeParam, int64_t> svd{6, 4};
    svd.run({0, 0, 0, 1}, 3, nullptr);
    EXPECT_NEAR(svd.distance(svd.kCount - 1), kValues[3], 20 * tolerance<TypeParam>());
  }
}

// ---- What can go wrong

TYPED_TEST(LapackBatchTest, SaysWhenThereIsNoMemory) {
  using T = TypeParam;
  with_both_widths([](auto zero) {
    using Int = decltype(zero);
    using N = At<Int>;
    constexpr int64_t m = 8, n = 4, count = 40;
    bool failed = true;
    // Lets the first allocation of each call fail, then the second and so on, until a round passes
    // in which none of the three calls reaches the failing one.
    for (int allocation = 1; failed; ++allocation) {
      Svd<T, Int> svd{m, n};
      const Strided<T> b(m, 1, count, 2);
      Strided<T> a(m, n, count, 1), x = b;
      std::vector<Int> info(count, -77);
      {
        FailingAllocation failing(allocation);
        // The expectations inside factor_groups stay the same, so the factorization must succeed
        // even when it gets no memory.
        factor_groups<T, Int>(true);
        failed = failing.failed();
      }
      // Only what gels reports may count below.
      reports.clear();
      {
        FailingAllocation failing(allocation);
        Routines<T>::gels("N", N(m), N(n), N(1), a.data(), N(a.ld), N(a.stride), x.data(), N(b.ld),
                          N(b.stride), N(count), info.data(), kNarrow<Int>);
        // Without memory every matrix gets the same code, the right-hand sides stay untouched and
        // there is a single report for the whole batch.
        EXPECT_EQ(info, std::vector<Int>(count, failing.failed() ? 1000 : 0));
        EXPECT_EQ(x.values == b.values, failing.failed());
        EXPECT_EQ(reports.size(), failing.failed());
        failed |= failing.failed();
      }
      {
        FailingAllocation failing(allocation);
        svd.run({0, 0, 0, 1}, 4, nullptr);
        EXPECT_EQ(svd.info[0], failing.failed() ? 1 : 0);
        failed |= failing.failed();
      }
    }
  });
}

TEST(LapackBatchArgumentsTest, AreCheckedAllAndReportedOnce) {
  using N = At<int32_t>;
  const N no(-1), one(1), two(2), three(3), four(4), nine(9);
  double a[40] = {}, b[40] = {};
  float s[9] = {};
  int32_t pivots[9] = {}, info[4];
  double* addresses[] = {a, a, a, a};
  int32_t* vectors[] = {pivots, pivots, pivots, pivots};
  // Three groups of 1, 2 and 1 matrices make four infos, and the second group owns the middle two.
  // bad is negative for the second group and, used as a leading dimension, too small for the
  // third.
  const int32_t sizes[] = {1, 2, 1}, fine[] = {3, 3, 3}, bad[] = {3, -3, 2};
  const int32_t negative[] = {1, -1, 1}, options[] = {0, 0, 0, 0};
  struct Case {
    std::string report;
    std::vector<int32_t> info;
    std::function<void()> call;
  };
  const std::vector<int32_t> untouched(4, 7);
  // The strided calls have three problems, so the fourth info must keep its 7.
  const auto all = [](int32_t code) { return std::vector<int32_t>{code, code, code, 7}; };
  const auto getrf = [&](const void* m, const void* n, const void* ld, const void* count,
                         const void* group_sizes) {
    dod_lapack_dgetrf_batch(m, n, addresses, ld, vectors, count, group_sizes, info, 1);
  };
  // Each report is the routine and the number of the argument. A bad count or group size comes
  // before bad shapes and leaves info alone, since it is then unclear how many there are. When
  // several groups are wrong, each matrix gets its own code, but only the first is reported.
  const Case cases[] = {
      {"dgetrf_batch 6", untouched, [&] { getrf(fine, fine, fine, no, nullptr); }},
      {"", untouched, [&] { getrf(nullptr, nullptr, nullptr, N(0), nullptr); }},
      {"dgetrf_batch 7", untouched, [&] { getrf(bad, fine, fine, three, negative); }},
      {"dgetrf_batch 1", {7, -1, -1, 7}, [&] { getrf(bad, fine, fine, three, sizes); }},
      {"dgetrf_batch 2", {7, -2, -2, -4}, [&] { getrf(fine, bad, bad, three, sizes); }},
      {"dgetrfnp_batch 5", untouched,
       [&] { dod_lapack_dgetrfnp_batch(fine, fine, addresses, fine, no, sizes, info, 1); }},
      {"dgetrf_batch_strided 5", all(-5),
       [&] {
         // Three columns with a leading dimension of 3 take 9 places, so a stride of 8 would make
         // the matrices overlap.
         dod_lapack_dgetrf_batch_strided(three, three, a, three, N(8), pivots, three, three, info,
                                         1);
       }},
      {"dgetrf_batch_strided 7", all(-7),
       [&] {
         dod_lapack_dgetrf_batch_strided(three, three, a, three, nine, pivots, two, three, info, 1);
       }},
      {"dgetrf_batch_strided 5", all(-5),  // the product needs more than 32 bits
       [&] {
         // 8 * 2^30 is 2^33, whose lower 32 bits are all zero; computed in 32 bits it would let
         // the stride of 9 pass.
         dod_lapack_dgetrf_batch_strided(three, N(1 << 30), a, N(8), nine, pivots, three, three,
                                         info, 1);
       }},
      {"dgetrfnp_batch_strided 6", untouched,
       [&] { dod_lapack_dgetrfnp_batch_strided(three, three, a, three, nine, no, info, 1); }},
      {"dgetrs_batch_strided 1", all(-1),
       [&] {
         dod_lapack_dgetrs_batch_strided("x", three, one, a, three, nine, pivots, three, b, three,
                                         three, three, info, 1);
       }},
      {"dgetrsnp_batch_strided 9", all(-9),
       [&] {
         dod_lapack_dgetrsnp_batch_strided("N", three, one, a, three, nine, b, three, two, three,
                                           info, 1);
       }},
      {"dgetri_oop_batch 8", untouched,
       [&] {
         dod_lapack_dgetri_oop_batch(fine, addresses, fine, vectors, addresses, fine, three,
                                     negative, info, 1);
       }},
      {"dgetri_oop_batch_strided 9", all(-9),
       [&] {
         dod_lapack_dgetri_oop_batch_strided(three, a, three, nine, pivots, three, b, three, N(8),
                                             three, info, 1);
       }},
      {"dgels_batch_strided 11", untouched,
       [&] {
         dod_lapack_dgels_batch_strided("N", four, two, one, a, four, nine, b, four, four, no, info,
                                        1);
       }},
      // What the kernel refuses for every matrix is reported once, too.
      {"DGELS 8", all(-8),
       [&] {
         // The 8 is the place of ldb in the routine for one matrix; in the batched call it is the
         // ninth argument.
         dod_lapack_dgels_batch_strided("N", four, two, one, a, four, nine, b, two, four, three,
                                        info, 1);
       }},
      {"sgesvda_batch_strided 11", {-11, 7, 7, 7}, [&] {
         // The doubles merely lend their memory; the call is refused for the leading dimension of
         // 2 before it decomposes anything.
         float* const matrix = reinterpret_cast<float*>(a);
         dod_lapack_sgesvda_batch_strided(options, pivots, three, two, matrix, three, nine, s,
                                          three, matrix, two, nine, matrix, two, four, nullptr, s,
                                          matrix, one, three, info, 1);
       }}};
  for (const Case& c : cases) {
    // Any value other than 7 after the call was written by it.
    std::fill_n(info, 4, 7);
    reports.clear();
    c.call();
    EXPECT_EQ(std::vector<int32_t>(info, info + 4), c.info) << c.report;
    EXPECT_EQ(reports, c.report.empty() ? std::vector<std::string>() : std::vector{c.report});
  }
}

}  // namespace
