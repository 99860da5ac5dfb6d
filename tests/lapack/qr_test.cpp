// QR, LQ and QL factorizations multiply back to their matrix with unitary reflectors, and equal
// those of the sequential reference, also for columns near underflow and overflow.
#include <dlfcn.h>
#include <dod/core/lapack.h>
#include <dod/core/serv.h>
#include <dod/lapack.h>
#include <gtest/gtest.h>

#include "core/lapack/qr_panel.hpp"
#include "tests/kit/data.hpp"
#include "tests/kit/gemm.hpp"
#include "tests/kit/guarded.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

// Puts the column kernel of one precision under count. With p as d the name becomes
// "dgeqrf_column", which has to match the string in Routines::pass that SharesTheWork hands to
// is_shared.
#define COUNTED(p, T)                                                \
  DOD_COUNT_KERNEL(dod_lapack_x##p##geqrf_column, #p "geqrf_column", \
                   (const dod::PanelStep<T>* step), (step))
DOD_FOR_EACH_TYPE(COUNTED)

namespace {

using namespace test;

template <class T>
struct Routines {
  static constexpr auto* qr = DOD_ROUTINE(T, dod_lapack_, geqrf);
  static constexpr auto* lq = DOD_ROUTINE(T, dod_lapack_, gelqf);
  static constexpr auto* qr_panel = DOD_ROUTINE(T, dod_lapack_, geqrf_pf);
  static constexpr auto* qr_only = DOD_ROUTINE(T, dod_lapack_, geqrf_pfnr);
  static constexpr auto* lq_panel = DOD_ROUTINE(T, dod_lapack_, gelqf_pf);
  static constexpr auto* ql_panel = DOD_ROUTINE(T, dod_lapack_, geqlf_pf);
  // The reference routines supply expected factors only; residual() judges a result without them.
  static constexpr auto* reference_qr = DOD_ROUTINE(T, dod_lapack_x, geqrf);
  static constexpr auto* reference_lq = DOD_ROUTINE(T, dod_lapack_x, gelqf);
  static constexpr auto* reference_t = DOD_ROUTINE(T, dod_lapack_x, larft);
  static constexpr const char* pass = DOD_KERNEL_NAME(T, geqrf_column);
  static constexpr const char* product = DOD_KERNEL_NAME(T, trmm);
};

// The trace in PanelsComeWithTheirTriangularFactor prints these as numbers, so 0 there is QR, 1 is
// LQ and 2 is QL.
enum class Kind { kQr, kLq, kQl };

// A matrix and, after factor(), its factors.
template <class T>
struct Factors {
  // Members are initialized in this order, and count, lda, a and tau each need the ones before
  // them. Three spare rows follow each column but the last: for m = 2 and n = 3, lda is 5 and a
  // holds 5 * 2 + 2 = 12 elements. The spare rows hold random numbers too, so comparing whole
  // arrays also shows writes between the columns.
  int64_t m, n, count = std::min(m, n), lda = m + 3;
  Guarded<T> a = guarded(random_vector<T>(lda * (n - 1) + m)), tau = Guarded<T>(count);
  Vector<T> t;

  // Far from singular, so that rounding errors stay small in all factors.
  Factors(int64_t m, int64_t n) : m(m), n(n) {
    for (int64_t i = 0; i < count; ++i) at(i, i) += T(2 * std::sqrt(Real<T>(std::max(m, n))));
  }

  // Rows and columns count from zero. Elements of one column are adjacent, which the scaling in
  // ReachesUnderflowAndOverflow relies on.
  T& at(int64_t i, int64_t j) { return a[i + j * lda]; }

  // Overwrites a and tau, so a matrix that is needed later has to be copied first. The value -77
  // makes a routine that leaves info alone look like a failure, and work has at least one element
  // even when lwork is not positive.
  template <class Routine>
  int64_t factor(Routine* routine, int64_t lwork) {
    int64_t info = -77;
    Vector<T> work(std::max<int64_t>(1, lwork));
    routine(&m, &n, a.data(), &lda, tau.data(), work.data(), &lwork, &info);
    return info;
  }
  // LAPACK asks for n elements of work for QR and m for LQ; these two pass exactly that and no
  // more.
  int64_t qr() { return factor(Routines<T>::qr, n); }
  int64_t lq() { return factor(Routines<T>::lq, m); }

  // Factors in place like factor(), but also fills t, a square of order count without padding. The
  // work array is generous: for 10 x 1000 it has 16 * 1010 = 16160 elements, where the queries in
  // AreCheckedAndAnswered answer at most 1080 on eight threads.
  int64_t panel(Kind kind) {
    int64_t info = -77;
    const int64_t lwork = 16 * (m + n);
    Vector<T> work(lwork);
    t.assign(count * count, T{});
    const Real<T> smlnum = std::numeric_limits<Real<T>>::min();
    // The QR panel takes the smallest normal number where the other two take the length of the
    // work array, so it needs a call of its own.
    if (kind == Kind::kQr) {
      Routines<T>::qr_panel(&m, &n, a.data(), &lda, tau.data(), t.data(), &count, work.data(),
                            &smlnum, &info);
    } else {
      (kind == Kind::kLq ? Routines<T>::lq_panel : Routines<T>::ql_panel)(
          &m, &n, a.data(), &lda, tau.data(), t.data(), &count, work.data(), &lwork, &info);
    }
    return info;
  }

  // What the reflectors' triangular factor has to be; nothing on the other side of the diagonal.
  Vector<T> expected_t(Kind kind) {
    // Needs a and tau as panel() left them, because the reference builds its factor from the
    // reflectors found there.
    Vector<T> expected(count * count);
    const bool ql = kind == Kind::kQl, lq = kind == Kind::kLq;
    const int64_t order = lq ? n : m;
    // Reflectors lie in rows for LQ and in columns otherwise. For QL they fill the last count
    // columns: with m = 5 and n = 9 they start at column 4.
    Routines<T>::reference_t(ql ? "B" : "F", lq ? "R" : "C", &order, &count,
                             &at(0, ql ? n - count : 0), &lda, tau.data(), expected.data(), &count);
    for (int64_t j = 0; j < count; ++j) {
      for (int64_t i = 0; i < count; ++i) {
        // The reference defines a lower triangle for QL and an upper one otherwise. The opposite
        // side is copied from t itself, so its difference is zero and its contents are not judged.
        if (ql ? i < j : i > j) expected[i + j * count] = t[i + j * count];
      }
    }
    return expected;
  }
};

// The matrix whose QR factorization this is: the adjoint for LQ, all in reverse for QL.
template <class T>
struct AsQr {
  // Only a reference is kept, so the factors have to outlive this view.
  Factors<T>& of;
  Kind kind;

  int64_t rows() const { return kind == Kind::kLq ? of.n : of.m; }
  int64_t columns() const { return kind == Kind::kLq ? of.m : of.n; }
  Wide<T> operator()(int64_t i, int64_t j) const {
    // From A = L Q follows A^H = Q^H L^H, a unitary matrix times an upper triangle. Conjugating
    // the stored row gives the reflector's vector, while tau is used as it stands.
    if (kind == Kind::kLq) return widen(conj_if(true, of.at(j, i)));
    // Reversing rows and columns turns the lower triangle of QL into an upper one. With m = 5 and
    // n = 9, element (0, 0) is read from (4, 8), and tau(0) below is then tau[4].
    return widen(kind == Kind::kQr ? of.at(i, j) : of.at(of.m - 1 - i, of.n - 1 - j));
  }
  Wide<T> tau(int64_t k) const { return widen(of.tau[kind == Kind::kQl ? of.count - 1 - k : k]); }
};

// Q R x - A x for a random x, and how far the reflectors are from unitary ones, in units of the
// rounding errors to expect.
template <class T>
double residual(Factors<T> matrix, Factors<T> factors, Kind kind) {
  // Both arguments are taken by value because the views need matrices that are not const, while
  // callers pass const ones.
  const AsQr<T> a{matrix, kind}, qr{factors, kind};
  const auto x = random_vector<T>(a.columns(), 5);
  std::vector<Wide<T>> sum(a.rows()), expected(a.rows());
  for (int64_t j = 0; j < a.columns(); ++j) {
    for (int64_t i = 0; i < a.rows(); ++i) {
      expected[i] = multiply_add(expected[i], a(i, j), widen(x[j]));
      // Above and on the diagonal stands R, below it the reflectors, so only i <= j takes part in
      // R x. Rows below the last column of R stay zero until the reflectors are applied.
      if (i <= j) sum[i] = multiply_add(sum[i], qr(i, j), widen(x[j]));
    }
  }
  double largest = 0;
  // Q is H0 H1 H2 and so on, so the last reflector has to meet R x first.
  for (int64_t k = matrix.count - 1; k >= 0; --k) {
    // The leading 1 of a reflector is not stored, since the diagonal of R takes its place.
    const auto v = [&](int64_t i) { return i == k ? Wide<T>(1) : qr(i, k); };
    Wide<T> product{};
    double norm = 0;
    for (int64_t i = k; i < a.rows(); ++i) {
      product = multiply_add(product, conj_if(true, v(i)), sum[i]);
      norm += double(std::norm(v(i)));
    }
    // Applies H = I - tau v v^H: product is v^H sum, completed in the loop above before any
    // element of sum changes.
    const Wide<T> tau = qr.tau(k);
    for (int64_t i = k; i < a.rows(); ++i) sum[i] = multiply_add(sum[i], -tau * v(i), product);
    largest =
        std::max(largest, std::abs(2 * double(std::real(tau)) - double(std::norm(tau)) * norm));
  }
  // The result is a multiple of the tolerance, so callers compare it with 1.
  const double size = std::sqrt(double(a.rows() + a.columns()));
  return std::max(largest, max_difference(sum, expected) / size) / tolerance<T>(a.rows());
}

template <class T>
class QrTest : public ThreadedTest {};
TYPED_TEST_SUITE(QrTest, Precisions);

TYPED_TEST(QrTest, EqualsTheReference) {
  using R = Routines<TypeParam>;
  constexpr std::pair<int64_t, int64_t> kShapes[] = {{1, 1},    {2, 1},     {1, 5},     {16, 17},
                                                     {40, 40},  {300, 301}, {40, 500},  {500, 40},
                                                     {9, 6000}, {6000, 9},  {4000, 70}, {350, 260}};
  for (const auto& [m, n] : kShapes) {
    const Factors<TypeParam> matrix(m, n);
    // Elements can be compared one by one only as long as both sides choose the same signs for
    // their reflectors. The bound grows with the larger dimension: for 6000 rows the tolerance is
    // multiplied by about 77.
    const double bound = tolerance<TypeParam>(std::max(m, n)) * std::sqrt(double(std::max(m, n)));
    auto qr = matrix, lq = matrix;
    qr.factor(R::reference_qr, n);
    lq.factor(R::reference_lq, m);
    for (int threads : {1, 3, 8}) {
      SCOPED_TRACE(testing::Message() << m << " x " << n << " on " << threads);
      dod_serv_set_num_threads(threads);
      // Factoring works in place, so each run starts from a fresh copy.
      auto ours = matrix;
      EXPECT_EQ(ours.qr(), 0);
      EXPECT_LT(max_difference(ours.a, qr.a), bound);
      EXPECT_LT(max_difference(ours.tau, qr.tau), bound);
      EXPECT_LT(residual(matrix, ours, Kind::kQr), 1);
      ours = matrix;
      EXPECT_EQ(ours.lq(), 0);
      EXPECT_LT(max_difference(ours.a, lq.a), bound);
      EXPECT_LT(max_difference(ours.tau, lq.tau), bound);
      EXPECT_LT(residual(matrix, ours, Kind::kLq), 1);
    }
  }
}

// A column's scale reaches R alone.
TYPED_TEST(QrTest, ReachesUnderflowAndOverflow) {
  using Limits = std::numeric_limits<Real<TypeParam>>;
  // Column j is multiplied by 2 to the power exponents[j % 5]. For double these are 0, -1029,
  // 1008, 40 and -40: the second leaves numbers near 1 below the normal range, and the squares of
  // the third overflow.
  const int exponents[] = {0, Limits::min_exponent - 8, Limits::max_exponent - 16, 40, -40};
  for (const auto& [m, n] : {std::pair<int64_t, int64_t>{60, 20}, {3000, 20}, {300, 200}}) {
    Factors<TypeParam> matrix(m, n);
    // Complex numbers are scaled as pairs of reals, as ldexp takes no complex argument. A sign of
    // -1 undoes the scaling.
    const auto scale = [&](Factors<TypeParam>& of, int64_t j, int64_t rows, int sign) {
      auto* const x = reinterpret_cast<Real<TypeParam>*>(&of.at(0, j));
      constexpr int kParts = is_complex<TypeParam> ? 2 : 1;
      for (int64_t i = 0; i < rows * kParts; ++i) x[i] = std::ldexp(x[i], sign * exponents[j % 5]);
    };
    auto expected = matrix;
    expected.factor(Routines<TypeParam>::reference_qr, n);
    for (int64_t j = 0; j < n; ++j) scale(matrix, j, m, 1);
    EXPECT_EQ(matrix.qr(), 0);
    // With D the column scales, A D = Q (R D). Only rows 0 to j of column j belong to R and are
    // scaled back; the reflectors below and tau have to match the unscaled matrix as they are. In
    // double, a number near 1 times 2^-1029 keeps 45 of 52 binary places, which costs a factor of
    // 128 in accuracy.
    for (int64_t j = 0; j < n; ++j) scale(matrix, j, j + 1, -1);
    // Numbers below the normal ones have fewer digits.
    const double bound = 1024 * tolerance<TypeParam>(m) * std::sqrt(double(m));
    EXPECT_LT(max_difference(matrix.a, expected.a), bound) << m << " x " << n;
    EXPECT_LT(max_difference(matrix.tau, expected.tau), bound) << m << " x " << n;
  }
}

// Below the diagonal, and in the fifth column also on it, stands nothing or something whose square
// is nothing.
TYPED_TEST(QrTest, TellsTinyColumnsFromZeros) {
  // For double this is 2^-1012, a normal number whose square, 2^-2024, rounds to zero.
  const Real<TypeParam> tiny = std::numeric_limits<Real<TypeParam>>::min() * 1024;
  // Zeros and tiny numbers need different answers. By LAPACK's rule for real types, a diagonal
  // element x with zeros below gets tau = 0, but with anything else below, however small, the new
  // diagonal is -x and tau is 2.
  const Real<TypeParam> factors[] = {0, tiny, 0, tiny, tiny, 1};
  for (int64_t m : {50, 5000}) {
    Factors<TypeParam> matrix(m, 6);
    for (int64_t j = 0; j < 6; ++j) {
      for (int64_t i = j == 4 ? 4 : j + 1; i < m; ++i) matrix.at(i, j) *= factors[j];
    }
    auto ours = matrix, expected = matrix;
    expected.factor(Routines<TypeParam>::reference_qr, 6);
    EXPECT_EQ(ours.qr(), 0);
    const double bound = tolerance<TypeParam>(m) * std::sqrt(double(m));
    EXPECT_LT(max_difference(ours.a, expected.a), bound);
    EXPECT_LT(max_difference(ours.tau, expected.tau), bound);
  }
}

// As every fit of a line has them. Added one by one, they would all be rounded the same way.
TYPED_TEST(QrTest, KeepsTheDigitsOfManyEqualNumbers) {
  using R = Real<TypeParam>;
  const int64_t m = 1'000'000, n = 2;
  // This has no finite binary form, so its square is rounded. In float the sum of a million
  // squares near 11.11 passes 8388608, where neighbouring numbers are 1 apart, and from there a
  // plain loop would add 11 each time.
  const R x = 1 / R(0.3);
  // One thread, so that no division among a team shortens the sums.
  dod_serv_set_num_threads(1);
  Factors<TypeParam> qr(m, n), lq(n, m);
  for (int64_t i = 0; i < m; ++i) {
    qr.at(i, 0) = lq.at(0, i) = x;
    qr.at(i, 1) = lq.at(1, i) = R(i) / R(m);
  }
  ASSERT_EQ(qr.qr(), 0);
  ASSERT_EQ(lq.lq(), 0);
  // The first diagonal element of R or L has the norm of the first column or row as its magnitude,
  // here about 1000 * 3.33. Its sign is free, hence the absolute values.
  const double norm = std::sqrt(double(m)) * x;
  for (const double ratio : {std::abs(qr.at(0, 0)) / norm, std::abs(lq.at(0, 0)) / norm}) {
    EXPECT_NEAR(ratio, 1, 64 * std::numeric_limits<R>::epsilon());
  }
}

TYPED_TEST(QrTest, PanelsComeWithTheirTriangularFactor) {
  for (const auto& [m, n] : {std::pair<int64_t, int64_t>{1, 1},
                             {5, 9},
                             {9, 5},
                             {200, 200},
                             {40, 700},
                             {900, 33},
                             {6000, 20},
                             {20, 6000}}) {
    const Factors<TypeParam> matrix(m, n);
    for (Kind kind : {Kind::kQr, Kind::kLq, Kind::kQl}) {
      for (int threads : {1, 3, 8}) {
        SCOPED_TRACE(testing::Message()
                     << int(kind) << ": " << m << " x " << n << " on " << threads);
        dod_serv_set_num_threads(threads);
        auto ours = matrix;
        EXPECT_EQ(ours.panel(kind), 0);
        EXPECT_LT(residual(matrix, ours, kind), 1);
        EXPECT_LT(max_difference(ours.t, ours.expected_t(kind)), 4 * tolerance<TypeParam>(m + n));
      }
    }
    auto ours = matrix;
    // This routine gets a null pointer where qr_panel gets t, and it reports no info, so the
    // residual alone decides.
    Routines<TypeParam>::qr_only(&m, &n, ours.a.data(), &ours.lda, ours.tau.data(), nullptr, &n);
    EXPECT_LT(residual(matrix, ours, Kind::kQr), 1);
  }
}

TYPED_TEST(QrTest, SharesTheWork) {
  // The tall matrix leaves nearly all work to passes over its columns, the square one is wide
  // enough for matrix products, so each shape is asked about its own kernel.
  Factors<TypeParam> tall(20000, 20), square(700, 700);
  EXPECT_TRUE(is_shared(Routines<TypeParam>::pass, [&] { tall.qr(); }));
  EXPECT_TRUE(is_shared(Routines<TypeParam>::product, [&] { square.qr(); }));
}

TYPED_TEST(QrTest, WorksInsideAParallelRegion) {
  const Factors<TypeParam> matrix(300, 250);
  std::vector<Factors<TypeParam>> factors(3, matrix);
#pragma omp parallel for num_threads(3)
  // Each iteration touches its own copy only. The checks follow after the region, back on one
  // thread.
  for (int i = 0; i < 3; ++i) i == 1 ? factors[i].lq() : factors[i].qr();
  for (int i = 0; i < 3; ++i) {
    EXPECT_LT(residual(matrix, factors[i], i == 1 ? Kind::kLq : Kind::kQr), 1);
  }
}

TYPED_TEST(QrTest, WorksWithoutMemory) {
  for (const auto& [m, n] : {std::pair<int64_t, int64_t>{250, 200}, {3000, 20}, {20, 3000}}) {
    const Factors<TypeParam> matrix(m, n);
    for (bool and_later : {false, true}) {
      bool failed = true;
      // Lets the first allocation fail, then the second and so on, and ends with the first pass in
      // which none of the three runs met a failure. With and_later set, the allocations after the
      // chosen one fail too.
      for (int allocation = 1; failed; ++allocation) {
        // Copies are made before a failure is armed and residuals are taken after the last scope
        // has closed, so neither is disturbed.
        auto qr = matrix, lq = matrix, ql = matrix;
        {
          FailingAllocation failing(allocation, and_later);
          EXPECT_EQ(qr.qr(), 0);
          failed = failing.failed();
        }
        {
          FailingAllocation failing(allocation, and_later);
          EXPECT_EQ(lq.panel(Kind::kLq), 0);
          failed |= failing.failed();
        }
        {
          FailingAllocation failing(allocation, and_later);
          EXPECT_EQ(ql.panel(Kind::kQl), 0);
          failed |= failing.failed();
        }
        EXPECT_LT(residual(matrix, qr, Kind::kQr), 1) << allocation;
        EXPECT_LT(residual(matrix, lq, Kind::kLq), 1) << allocation;
        EXPECT_LT(residual(matrix, ql, Kind::kQl), 1) << allocation;
      }
    }
  }
}

// The callback takes no argument for the caller's own data, so it shares its state with the test
// through these two globals. The test has to set both before it factors.
std::vector<int64_t> reports;
int64_t stop_at;
int32_t progress(const int64_t*, const int64_t* step, const char* stage, int32_t length) {
  EXPECT_EQ(std::string(stage, length), "DGEQRF");
  reports.push_back(*step);
  // A result other than zero asks the factorization to stop.
  return *step >= stop_at;
}

// Each panel but the first is reported with its first column.
TEST(QrProgressTest, ReportsAndStops) {
  dod_serv_set_num_threads(4);
  dod_serv_set_progress(progress);
  for (const auto& [m, n] : {std::pair<int64_t, int64_t>{700, 700}, {20000, 100}, {100, 20000}}) {
    // No shape has more than 700 columns to factor, so 100000 lets it run to the end, while 1
    // stops it at the first report; then info is -1002 and no second report may come.
    for (int64_t stop : {100000, 1}) {
      reports.clear();
      stop_at = stop;
      EXPECT_EQ(Factors<double>(m, n).qr(), stop == 1 ? -1002 : 0);
      ASSERT_FALSE(reports.empty()) << m << " x " << n;
      EXPECT_GT(reports.front(), 1);
      EXPECT_TRUE(std::is_sorted(reports.begin(), reports.end()));
      if (stop == 1) EXPECT_EQ(reports.size(), 1u);
    }
  }
  // The callback would otherwise stay registered for later tests and hold their stages against its
  // own name.
  dod_serv_set_progress(nullptr);
}

TEST(QrArgumentsTest, AreCheckedAndAnswered) {
  // A negative info names the wrong argument by position: m is 1, n is 2, lda is 4 and lwork is 7.
  // An lwork of -1 is a query. Empty matrices still need one element of work, so there 1 passes
  // and 0 gives -7. The last column is a lower bound for work[0], and 0 there demands nothing.
  const struct {
    int64_t m, n, lda, lwork, info;
    double work;
  } cases[] = {{-1, 5, 5, 5, -1, 0}, {5, -1, 5, 5, -2, 0}, {5, 5, 4, 5, -4, 0},
               {5, 5, 5, 4, -7, 0},  {0, 5, 5, -1, 0, 1},  {5, 0, 5, 1, 0, 1},
               {0, 5, 5, 1, 0, 1},   {0, 5, 5, 0, -7, 0},  {90, 80, 90, -1, 0, 80}};
  for (const auto& c : cases) {
    for (const auto factor : {dod_lapack_dgeqrf, dod_lapack_dgelqf}) {
      int64_t info = -77;
      double work = 0;
      // The null matrix and tau are fine here because each case is a query, an error or an empty
      // matrix.
      factor(&c.m, &c.n, nullptr, &c.lda, nullptr, &work, &c.lwork, &info);
      EXPECT_EQ(info, c.info);
      EXPECT_GE(work, c.work);
    }
  }
  // Panels answer in any case with room for all threads.
  dod_serv_set_num_threads(8);
  const int64_t m = 10, n = 1000, query = -1, five = 5;
  int64_t info;
  double real;
  dod_complex_double complex;
  // The real answer is 8 threads * 10 = 80, compared exactly and not as a lower bound.
  dod_lapack_dgelqf_pf(&m, &n, nullptr, &m, nullptr, nullptr, &m, &real, &query, &info);
  EXPECT_EQ(real, 80);
  dod_lapack_zgelqf_pf(&m, &n, nullptr, &m, nullptr, nullptr, &m, &complex, &query, &info);
  EXPECT_EQ(complex, 1080.);
  dod_lapack_dgeqlf_pf(&n, &m, nullptr, &n, nullptr, nullptr, &m, &real, &query, &info);
  EXPECT_EQ(real, 80);
  // A leading dimension of 5 for 1000 rows is reported even though this is a query.
  dod_lapack_dgeqlf_pf(&n, &m, nullptr, &five, nullptr, nullptr, &m, &real, &query, &info);
  EXPECT_EQ(info, -4);
}

}  // namespace
