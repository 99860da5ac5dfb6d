// Eigenvalues and vectors of symmetric tridiagonal matrices: small residuals and orthogonal
// vectors, also where eigenvalues are equal or nearly so, where the matrix falls apart and at the
// ends of the range of numbers.
#include <dlfcn.h>
#include <dod/core/lapack.h>
#include <dod/lapack.h>

#include <functional>
#include <numeric>

#include "tests/kit/data.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

// Solves generated tridiagonal matrices by divide and conquer and by inverse iteration and reduces
// a result to one number, the larger of residual and loss of orthogonality in units of epsilon.
// Wrappers prepare the arrays, call the routine and hand values and vectors to error(), whose
// number the tests hold against a bound that grows with the square root of n. A helper that sees a
// bad info or unsorted values returns infinity, which breaks any such bound. Further tests drive
// the merge phases one at a time, pass bad arguments and ask whether threads share the two kernels
// wrapped here.
DOD_COUNT_KERNEL(dod_lapack_xdlaed4, "laed4",
                 (const int64_t* n, const int64_t* i, const double* d, const double* z,
                  double* delta, const double* rho, double* dlam, int64_t* info),
                 (n, i, d, z, delta, rho, dlam, info))
DOD_COUNT_KERNEL(dod_lapack_xdlagtf, "lagtf",
                 (const int64_t* n, double* a, const double* lambda, double* b, double* c,
                  const double* tol, double* d, int64_t* in, int64_t* info),
                 (n, a, lambda, b, c, tol, d, in, info))

namespace {

using namespace test;

template <class T>
struct Routines {
  static constexpr auto* stedc = DOD_ROUTINE(T, dod_lapack_, stedc);
  static constexpr auto* stein = DOD_ROUTINE(T, dod_lapack_, stein);
};

// Stands for "failed" in the helpers that return an error: it is above every bound, so they need
// no assertion of their own.
constexpr double kInfinite = std::numeric_limits<double>::infinity();

// ---- Matrices

template <class R>
struct Tridiagonal {
  // Both have n elements, though a matrix of n rows has n - 1 beside the diagonal. The last of e
  // lies outside the matrix: error() does not read it, and the generators may put anything there.
  std::vector<R> d, e;
  int64_t n() const { return d.size(); }
};

template <class R>
Tridiagonal<R> random_matrix(int64_t n) {
  return {random_vector<R>(n), random_vector<R>(n, 2)};
}

// 2 on the diagonal, 1 beside it: hardly an eigenvalue that a merge need not compute.
template <class R>
Tridiagonal<R> even_matrix(int64_t n) {
  return {std::vector<R>(n, 2), std::vector<R>(n, 1)};
}

// Copies of a small matrix, weakly coupled, so that each eigenvalue comes in a cluster. With 21
// rows they have pairs of close eigenvalues, too.
template <class R>
Tridiagonal<R> glued_copies(int64_t n, int64_t rows) {
  Tridiagonal<R> a{std::vector<R>(n), std::vector<R>(n, 1)};
  for (int64_t i = 0; i < n; ++i) {
    // With 21 rows the diagonal runs 10, 9, ..., 0, ..., 9, 10, which is Wilkinson's matrix: its
    // large eigenvalues come in very close pairs. With 7 rows it is 3, 2, 1, 0, 1, 2, 3.
    a.d[i] = std::abs(i % rows - rows / 2);
    if (i % rows == rows - 1) a.e[i] = std::sqrt(std::numeric_limits<R>::epsilon());
  }
  return a;
}
template <class R>
Tridiagonal<R> glued_matrix(int64_t n) {
  return glued_copies<R>(n, 21);
}

// Copies of a matrix with whole numbers that hardly know of each other: every eigenvalue is there
// as many times, to the last digit.
template <class R>
Tridiagonal<R> tied_copies(int64_t n, int64_t rows, R coupling) {
  Tridiagonal<R> a{std::vector<R>(n), std::vector<R>(n, 1)};
  for (int64_t i = 0; i < n; ++i) {
    a.d[i] = rows > 2 ? i % 3 : 0;
    // With one row to a copy every e is the coupling. With two, each copy is 0 1 / 1 0 with the
    // eigenvalues -1 and 1, so 600 rows have about 300 of either.
    if (i % rows == rows - 1) a.e[i] = coupling;
  }
  return a;
}

// Blocks of different sizes and scales, among them single elements and equal blocks.
template <class R>
Tridiagonal<R> split_matrix(int64_t n) {
  Tridiagonal<R> a = random_matrix<R>(n);
  for (int64_t i = 0; i < n; ++i) {
    // Zeros at 48 and 49 cut off row 49 on both sides, which makes it a block of one element. The
    // cut at n / 2 falls elsewhere in a block.
    if (i % 50 == 49 || i % 50 == 48 || i == n / 2) a.e[i] = 0;
    // Has to come after the zeros are set: rows 50 to 99 repeat rows 0 to 49 together with their
    // cuts, so that whole blocks have equal eigenvalues.
    if (i >= 50 && i < 100) a.d[i] = a.d[i - 50], a.e[i] = a.e[i - 50];
    if (i >= 100 && i < 150) a.d[i] *= R(1e-6), a.e[i] *= R(1e-6);
  }
  return a;
}

// Every row is a block of its own and 3 is an n-fold eigenvalue, so there is nothing to merge or
// to iterate.
template <class R>
Tridiagonal<R> equal_matrix(int64_t n) {
  return {std::vector<R>(n, 3), std::vector<R>(n, 0)};
}

// A power of two changes the exponents but not the digits, as long as no element becomes
// subnormal. For double the two kinds below use 2^1021 and 2^-1018, whose squares overflow and
// underflow: a solver that does not rescale loses the result.
template <class R>
Tridiagonal<R> scaled_matrix(int64_t n, int exponent) {
  Tridiagonal<R> a = random_matrix<R>(n);
  for (R& x : a.d) x = std::scalbn(x, exponent);
  for (R& x : a.e) x = std::scalbn(x, exponent);
  return a;
}

// Three tests go through the list and call make with their own sizes, so a new kind takes part in
// all of them and must cope with n = 1. The name only serves the message of a failure.
template <class R>
struct Kind {
  const char* name;
  std::function<Tridiagonal<R>(int64_t)> make;
};
template <class R>
const std::vector<Kind<R>> kinds = {
    {"random", random_matrix<R>},
    {"even", even_matrix<R>},
    {"glued", glued_matrix<R>},
    {"split", split_matrix<R>},
    {"equal", equal_matrix<R>},
    {"large",
     [](int64_t n) { return scaled_matrix<R>(n, std::numeric_limits<R>::max_exponent - 3); }},
    {"small",
     [](int64_t n) { return scaled_matrix<R>(n, std::numeric_limits<R>::min_exponent + 3); }}};

// ---- Errors

// How far V's columns are from orthogonal eigenvectors with these eigenvalues, in units of epsilon
// and for the residual also of the largest element. V comes as real numbers.
template <class R>
double error(const Tridiagonal<R>& a, const std::vector<R>& values, const std::vector<R>& v) {
  const int64_t n = a.n(), m = values.size();
  using W = long double;
  // If the matrix were all zeros, the division by largest would give infinity or NaN and thus an
  // infinite error.
  W largest = 0, worst = 0;
  for (int64_t i = 0; i < n; ++i) {
    largest = std::max({largest, std::abs(W(a.d[i])), i + 1 < n ? std::abs(W(a.e[i])) : 0});
  }
  const auto note = [&](W x) {
    // The negated comparison is also true for NaN, which is then kept as infinity. From there on
    // worst can't go down again, so one NaN anywhere spoils the whole result.
    if (!(x <= worst)) worst = x == x ? x : W(kInfinite);
  };
  for (int64_t j = 0; j < m; ++j) {
    const R* const x = &v[j * n];
    for (int64_t i = 0; i < n; ++i) {
      // Row i of A x - lambda x. The difference of diagonal and eigenvalue is formed in long
      // double before it is multiplied, so that the check adds little rounding of its own to what
      // it measures.
      W sum = (W(a.d[i]) - values[j]) * x[i];
      if (i > 0) sum += W(a.e[i - 1]) * x[i - 1];
      if (i + 1 < n) sum += W(a.e[i]) * x[i + 1];
      note(std::abs(sum) / largest);
    }
  }
  // V^T V x = x for a random x.
  const auto x = random_vector<R>(m, 5);
  // Two products with a vector take about 2 n m steps, where V^T V itself would take n m^2. The
  // random weights let a column that is not orthogonal to the others show up in some element of
  // the result.
  std::vector<W> y(n);
  for (int64_t j = 0; j < m; ++j) {
    for (int64_t i = 0; i < n; ++i) y[i] += W(v[i + j * n]) * x[j];
  }
  for (int64_t j = 0; j < m; ++j) {
    W sum = 0;
    for (int64_t i = 0; i < n; ++i) sum += W(v[i + j * n]) * y[i];
    note(std::abs(sum - x[j]));
  }
  return double(worst / std::numeric_limits<R>::epsilon());
}

// In units of epsilon: 14 for n = 1, 90 for n = 400.
double allowed(int64_t n) { return 10 + 4 * std::sqrt(double(n)); }

// The reflection I - 2 u u^H, with |u| = 1, which is its own inverse.
template <class T>
class Reflection {
 public:
  // Divides by the norm because I - 2 u u^H is its own inverse only for |u| = 1; transformed_error
  // relies on this to undo the transformation.
  explicit Reflection(int64_t n) : u_(random_vector<T>(n, 7)) {
    Real<T> sum = 0;
    for (T x : u_) sum += std::norm(x);
    for (T& x : u_) x /= std::sqrt(sum);
  }
  // Works in place on as many elements as u has, without ever forming the matrix: x - 2 u (u^H x).
  // The sum is complete before x changes, and the wide type keeps the error of two applications
  // small.
  void apply(T* x) const {
    Wide<T> sum{};
    for (size_t i = 0; i < u_.size(); ++i) sum += Wide<T>(conj_if(true, u_[i])) * Wide<T>(x[i]);
    for (size_t i = 0; i < u_.size(); ++i) x[i] -= T(Wide<Real<T>>(2) * sum * Wide<T>(u_[i]));
  }

 private:
  Vector<T> u_;
};

template <class T>
class EigenTest : public ThreadedTest {};
TYPED_TEST_SUITE(EigenTest, Precisions);

// ---- Divide and conquer

template <class T>
struct Solution {
  std::vector<Real<T>> values;
  Vector<T> z;
  // No result that a routine would give, so that one that forgets to set info is not taken for a
  // success.
  int64_t info = -77;
};

// With the least work arrays that the routine asks for.
template <class T>
Solution<T> stedc(char compz, const Tridiagonal<Real<T>>& a, Vector<T> z, int64_t ldz) {
  using R = Real<T>;
  const int64_t n = a.n();
  std::vector<R> e = a.e;
  // The routine overwrites the diagonal with the eigenvalues and destroys e, hence the copies; the
  // caller still needs the matrix to compute the error.
  Solution<T> s{a.d, std::move(z)};
  Vector<T> work(1);
  std::vector<R> rwork(1);
  std::vector<int64_t> iwork(1);
  int64_t lwork = -1, lrwork = -1, liwork = -1;
  const auto call = [&] {
    if constexpr (is_complex<T>) {
      Routines<T>::stedc(&compz, &n, s.values.data(), e.data(), s.z.data(), &ldz, work.data(),
                         &lwork, rwork.data(), &lrwork, iwork.data(), &liwork, &s.info);
    } else {
      Routines<T>::stedc(&compz, &n, s.values.data(), e.data(), s.z.data(), &ldz, work.data(),
                         &lwork, iwork.data(), &liwork, &s.info);
    }
  };
  // With all lengths at -1 this call only asks: it leaves the sizes in the first elements of the
  // work arrays and solves nothing.
  call();
  const R nan = std::numeric_limits<R>::quiet_NaN();
  // Sizes the arrays to exactly what was asked for and fills them with NaN and -1, so that a
  // result that depends on work space nobody has written gives itself away. For real types the
  // routine has no rwork, whose length becomes 0.
  work.assign(lwork = int64_t(std::real(work[0])), T(nan));
  rwork.assign(lrwork = int64_t(rwork[0]), nan);
  iwork.assign(liwork = iwork[0], -1);
  call();
  return s;
}

// The vectors without the rows below them; infinite where they are not real.
template <class T>
std::vector<Real<T>> real_vectors(const Vector<T>& z, int64_t ldz, int64_t n, int64_t m) {
  std::vector<Real<T>> v;
  for (int64_t j = 0; j < m; ++j) {
    for (int64_t i = 0; i < n; ++i) {
      const T x = z[i + j * ldz];
      // A real matrix solved from the identity has real vectors, so an imaginary part, even a tiny
      // one, counts as a failure and makes error() infinite.
      v.push_back(std::imag(x) == 0 ? std::real(x) : Real<T>(kInfinite));
    }
  }
  return v;
}

template <class T>
double stedc_error(const Tridiagonal<Real<T>>& a) {
  // Three rows more than needed, and NaN everywhere: the routine has to set up the identity
  // itself, and reading below the vectors or mixing up n and ldz brings NaN into the result.
  const int64_t n = a.n(), ldz = n + 3;
  const T nan(std::numeric_limits<Real<T>>::quiet_NaN());
  const auto s = stedc<T>('I', a, Vector<T>(ldz * n, nan), ldz);
  if (s.info != 0 || !std::is_sorted(s.values.begin(), s.values.end())) return kInfinite;
  return error(a, s.values, real_vectors(s.z, ldz, n, n));
}

// Q times the vectors, for a reflection Q.
template <class T>
double transformed_error(const Tridiagonal<Real<T>>& a) {
  const int64_t n = a.n();
  const Reflection<T> q(n);
  Vector<T> z(n * n);
  // Column j of the identity, reflected, is column j of Q.
  for (int64_t j = 0; j < n; ++j) z[j * (n + 1)] = 1, q.apply(&z[j * n]);
  // With 'V' the routine multiplies the given Q by the eigenvectors V of the tridiagonal matrix
  // and returns Q V.
  auto s = stedc<T>('V', a, std::move(z), n);
  if (s.info != 0 || !std::is_sorted(s.values.begin(), s.values.end())) return kInfinite;
  std::vector<Real<T>> v;
  double imaginary = 0;
  for (int64_t j = 0; j < n; ++j) {
    // Q Q V = V, so that the vectors can be checked against the tridiagonal matrix itself.
    // Rounding in the reflections leaves small imaginary parts; they are measured here and not
    // forbidden as in real_vectors.
    q.apply(&s.z[j * n]);
    for (int64_t i = 0; i < n; ++i) {
      v.push_back(std::real(s.z[i + j * n]));
      imaginary = std::max(imaginary, double(std::abs(std::imag(s.z[i + j * n]))));
    }
  }
  return std::max(error(a, s.values, v), imaginary / std::numeric_limits<Real<T>>::epsilon());
}

TYPED_TEST(EigenTest, DividesAndConquers) {
  using R = Real<TypeParam>;
  for (const int threads : {1, 3, 8}) {
    dod_serv_set_num_threads(threads);
    for (const auto& kind : kinds<R>) {
      for (const int64_t n : {1, 2, 26, 33, 67, 400}) {
        const auto a = kind.make(n);
        EXPECT_LE(stedc_error<TypeParam>(a), allowed(n)) << kind.name << n << ' ' << threads;
        // Twice the bound, since the two reflections and the product with Q add errors of their
        // own.
        EXPECT_LE(transformed_error<TypeParam>(a), 2 * allowed(n))
            << "transformed " << kind.name << n << ' ' << threads;
        // Without vectors the routine may take another way to the values, so they are compared
        // with those that come with vectors, relative to the largest of them.
        const auto alone = stedc<TypeParam>('N', a, {}, 1),
                   whole = stedc<TypeParam>('I', a, Vector<TypeParam>(n * n), n);
        R largest = 0;
        for (const R x : whole.values) largest = std::max(largest, std::abs(x));
        EXPECT_LE(max_difference(alone.values, whole.values) / largest /
                      std::numeric_limits<R>::epsilon(),
                  allowed(n))
            << "values " << kind.name << n;
      }
    }
  }
}

TYPED_TEST(EigenTest, WorksInsideAParallelRegionAndWithoutMemory) {
  using R = Real<TypeParam>;
  const auto a = glued_matrix<R>(300);
  double errors[3];
#pragma omp parallel for num_threads(3)
  // Each iteration writes its own element of errors, and the bounds are checked after the region
  // has ended.
  for (int i = 0; i < 3; ++i) errors[i] = transformed_error<TypeParam>(a);
  for (const double error : errors) EXPECT_LE(error, 2 * allowed(300));
  // In force until the end of the test, so the call below runs under it. The result has to be as
  // good as before.
  const FailingAllocation failing(1, true);
  EXPECT_LE(transformed_error<TypeParam>(a), 2 * allowed(300));
}

// Blocks that hold something else than numbers fail; the first one counts.
TYPED_TEST(EigenTest, ReportsTheFirstFailure) {
  using R = Real<TypeParam>;
  const int64_t n = 300;
  auto a = random_matrix<R>(n);
  // The zeros cut the rows, counted from 1, into 1-100, 101-150, 151-200 and 201-300. The NaN lies
  // in the second block and the infinity in the fourth.
  for (const int64_t i : {99, 149, 199}) a.e[i] = 0;
  a.d[120] = std::numeric_limits<R>::quiet_NaN();
  a.e[220] = std::numeric_limits<R>::infinity();
  const auto s = stedc<TypeParam>('I', a, Vector<TypeParam>(n * n), n);
  // LAPACK packs the first and last row of the failed block into one number, first * (n + 1) +
  // last. Here this is 101 * 301 + 150 = 30551; the fourth block would give 201 and 300.
  EXPECT_EQ(s.info / (n + 1), 101);
  EXPECT_EQ(s.info % (n + 1), 150);
}

TEST_F(ThreadedTest, StedcChecksItsArguments) {
  double x[100];
  int64_t integers[100], info;
  const auto call = [&](char compz, int64_t n, int64_t ldz, int64_t lwork, int64_t liwork) {
    // One array serves for all of them, which will do because no call gets as far as computing:
    // each has a bad argument or n = 0. A negative info is the position of the bad argument.
    dod_lapack_dstedc(&compz, &n, x, x, x, &ldz, x, &lwork, integers, &liwork, &info);
    return info;
  };
  EXPECT_EQ(call('X', 1, 1, 1, 1), -1);
  EXPECT_EQ(call('I', -1, 1, 1, 1), -2);
  EXPECT_EQ(call('V', 3, 2, 100, 100), -6);
  EXPECT_EQ(call('I', 3, 3, 3, 100), -8);
  // The length of work, 1 + 4 n + n^2 = 1021, is just enough, so that the check reaches the
  // integers: 152 is one short of 3 + 5 n = 153.
  EXPECT_EQ(call('I', 30, 30, 1 + 4 * 30 + 900, 152), -10);
  EXPECT_EQ(call('N', 0, 1, 1, 1), 0);
}

TEST_F(ThreadedTest, Laed0TransformsMoreRowsThanColumns) {
  // The real routine with the vectors of a larger matrix, the complex one with its own.
  const int64_t n = 130, rows = 2 * n + 5, mode = 1, lgn = 8;
  const auto a = even_matrix<double>(n);
  // The value zero only carries the type, and call hides that the complex routine has no mode
  // argument.
  const auto check = [&](auto zero, auto call) {
    using T = decltype(zero);
    Vector<T> q(rows * n), store(rows * n);
    // Column j has sqrt(0.5) in rows j + 1 and j + 134, so it has length 1 and shares no row with
    // another column. The other rows hold zeros, and the columns of Q are orthonormal though Q is
    // not square.
    for (int64_t j = 0; j < n; ++j) q[j + 1 + j * rows] = q[j + n + 4 + j * rows] = std::sqrt(0.5);
    auto d = a.d, e = a.e;
    std::vector<double> work(1 + 3 * n + 2 * n * lgn + 3 * n * n);
    std::vector<int64_t> iwork(6 + 6 * n + 5 * n * lgn);
    int64_t info = -77;
    call(d.data(), e.data(), q.data(), store.data(), work.data(), iwork.data(), &info);
    EXPECT_EQ(info, 0);
    std::vector<double> v;
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < n; ++i) {
        // Both rows hold sqrt(0.5) times element i of the vector, so their sum times sqrt(0.5)
        // gives the element back: 0.5 + 0.5 = 1.
        v.push_back(std::real(q[i + 1 + j * rows] + q[i + n + 4 + j * rows]) * std::sqrt(0.5));
      }
    }
    EXPECT_LE(error(a, d, v), allowed(n));
  };
  check(0.0, [&](double* d, double* e, double* q, double* store, double* work, int64_t* iwork,
                 int64_t* info) {
    dod_lapack_dlaed0(&mode, &rows, &n, d, e, q, &rows, store, &rows, work, iwork, info);
  });
  check(std::complex<double>(),
        [&](double* d, double* e, std::complex<double>* q, std::complex<double>* store,
            double* work, int64_t* iwork, int64_t* info) {
          dod_lapack_zlaed0(&rows, &n, d, e, q, &rows, store, &rows, work, iwork, info);
        });
}

// Two solved halves, joined by an element of either sign, by none, and by one that leaves most of
// the eigenvalues as they are.
TEST_F(ThreadedTest, TwoPhasesMakeAMerge) {
  const int64_t n = 221, cut = 110;
  for (const double joint : {1.0, -0.7, 1e-14, 0.0}) {
    auto a = glued_matrix<double>(n);
    a.e[cut - 1] = joint;
    Tridiagonal<double> halves[] = {
        {{a.d.begin(), a.d.begin() + cut}, a.e},
        {{a.d.begin() + cut, a.d.end()}, {a.e.begin() + cut, a.e.end()}}};
    // Takes |joint| from both diagonal elements beside the cut. The matrix is then the two halves
    // plus |joint| v v^T, where v has a 1 on one side of the cut and the sign of joint on the
    // other: the rank-one change that a merge solves.
    halves[0].d.back() -= std::abs(joint);
    halves[1].d.front() -= std::abs(joint);
    std::vector<double> d, q(n * n), z;
    std::vector<int64_t> order;
    for (const auto& half : halves) {
      const int64_t m = half.n(), start = d.size();
      const auto s = stedc<double>('I', half, std::vector<double>(m * m), m);
      for (int64_t j = 0; j < m; ++j) {
        // Puts the half's vectors on the diagonal of q, which has n rows: the first at row and
        // column 0, the second at 110.
        std::copy_n(&s.z[j * m], m, &q[start + (start + j) * n]);
        // The vector of the change in terms of the halves' vectors: the last row of the first
        // half's, then the first row of the second half's.
        z.push_back(s.z[(start ? 0 : m - 1) + j * m]);
        // Sorts each half on its own and therefore starts again at 1 for the second. The values
        // already ascend, so it is 1, 2, 3 and so on.
        order.push_back(j + 1);
      }
      d.insert(d.end(), s.values.begin(), s.values.end());
    }
    std::vector<double> poles(n), w(n), q2(n * n + n);
    std::vector<int64_t> indx(n), indxc(n), indxp(n), types(n);
    int64_t k = -1, info = -77;
    // A copy, because the first phase replaces it by the value that the second one needs.
    double rho = joint;
    dod_lapack_dlaed2(&k, &n, &cut, d.data(), q.data(), &n, order.data(), &rho, z.data(),
                      poles.data(), w.data(), q2.data(), indx.data(), indxc.data(), indxp.data(),
                      types.data(), &info);
    EXPECT_EQ(info, 0);
    // Without a joint nothing is left to compute: all values are final after the first phase,
    // sorted and with their vectors in q, and the second phase is not called.
    if (joint == 0) {
      EXPECT_EQ(k, 0);
      EXPECT_TRUE(std::is_sorted(d.begin(), d.end()));
    } else {
      // On return types holds four counts of columns: nonzero in the upper half only, in both, in
      // the lower half only, and finished. The first three make up the k values still to be
      // computed.
      EXPECT_EQ(k, types[0] + types[1] + types[2]);
      EXPECT_EQ(n - k, types[3]);
      // q2 starts with the packed columns: cut rows for each of the first two types, then n - cut
      // rows for each of the second and third. The second phase gets the space behind them to work
      // in.
      double* const room = &q2[(types[0] + types[1]) * cut + (types[1] + types[2]) * (n - cut)];
      dod_lapack_dlaed3(&k, &n, &cut, d.data(), q.data(), &n, &rho, poles.data(), q2.data(),
                        indxc.data(), types.data(), w.data(), room, &info);
      EXPECT_EQ(info, 0);
      EXPECT_TRUE(std::is_sorted(d.begin(), d.begin() + k));
      // Read from the back, the n - k finished values ascend, so they stand in descending order
      // behind the k new ones. error() pairs value j with column j and needs no overall order.
      EXPECT_TRUE(std::is_sorted(d.rbegin(), d.rend() - k));
    }
    EXPECT_LE(error(a, d, q), allowed(n)) << joint;
  }
}

// The vectors of a block in terms of the matrix's rows.
std::vector<double> multiply_out(const std::vector<double>& q, int64_t n, int64_t nb, int level,
                                 int64_t start, int64_t rows) {
  const int64_t size = nb << level, half = size / 2;
  // Level l takes n * (nb << l) elements, so the levels below this one fill n * (size - nb), and
  // within a level the block that starts at a given row lies at that row times size.
  const double* const b = &q[n * (size - nb) + start * size];
  const int64_t ld = level == 0 ? nb : std::min(size, n);
  // The block has no second half at this level, so nothing was merged and its vectors are still
  // those of the level below. With n = 77 and nb = 4 the last 13 rows start at 64; levels 4 and 3
  // pass them on, and level 2 joins 8 and 5 of them.
  if (level > 0 && rows <= half) return multiply_out(q, n, nb, level - 1, start, rows);
  std::vector<double> v(rows * rows);
  if (level == 0) {
    for (int64_t j = 0; j < rows; ++j) std::copy_n(b + j * ld, rows, &v[j * rows]);
    return v;
  }
  const Tridiagonal<double> none;
  for (const bool second : {false, true}) {
    const int64_t first = second ? half : 0, m = second ? rows - half : half;
    const auto part = multiply_out(q, n, nb, level - 1, start + first, m);
    for (int64_t j = 0; j < rows; ++j) {
      for (int64_t l = 0; l < m; ++l) {
        for (int64_t i = 0; i < m; ++i) {
          // Adds the product of the half's own vectors with its rows of b, since a merge stores
          // its vectors in terms of those of the two halves.
          v[first + i + j * rows] += part[i + l * m] * b[first + l + j * ld];
        }
      }
    }
  }
  return v;
}

TEST_F(ThreadedTest, MergesLevelByLevel) {
  for (const auto& kind : kinds<double>) {
    for (const int64_t n : {1, 4, 5, 64, 77}) {
      const int64_t nb = 4;
      auto a = kind.make(n);
      // Rows 31 and 32 meet when two blocks of 32 are joined at level 4, so one merge has a
      // negative joint.
      if (n == 77) a.e[31] = -a.e[31];
      auto d = a.d, e = a.e;
      int64_t top = 0;
      while (nb << top < n) ++top;
      // Room for all levels from 0 to top: nb * (1 + 2 + ... + 2^top) = nb * ((2 << top) - 1)
      // columns of n. For n = 77 top is 5, as 4 << 4 = 64 is too small, which makes 252 columns.
      std::vector<double> q(n * nb * ((2 << top) - 1)), work(1);
      // The order matters: a level joins the blocks that the one before has left in d and q.
      for (int64_t level = 0; level <= top; ++level) {
        int64_t lwork = -1;
        const auto call = [&] {
          dod_lapack_dstedc_merge(nullptr, &level, &n, &nb, d.data(), e.data(), q.data(),
                                  work.data(), &lwork);
        };
        call();
        lwork = int64_t(work[0]);
        EXPECT_EQ(lwork, level == 0 ? 2 * n : 12 * n + 4);
        work.resize(lwork);
        call();
      }
      EXPECT_TRUE(std::is_sorted(d.begin(), d.end())) << kind.name << n;
      EXPECT_LE(error(a, d, multiply_out(q, n, nb, top, 0, n)), allowed(n)) << kind.name << n;
    }
  }
}

// ---- Inverse iteration

template <class T>
struct Vectors {
  std::vector<Real<T>> w, v;
  std::vector<int64_t> failed;
  int64_t info = -77;
};

// The vectors of all eigenvalues. Those listed, counted from 1, are replaced by the one before.
template <class T>
Vectors<T> stein(const Tridiagonal<Real<T>>& a, const std::vector<int64_t>& repeated = {}) {
  using R = Real<T>;
  const int64_t n = a.n(), ldz = n + 2;
  std::vector<int64_t> iblock, isplit;
  Vectors<T> s;
  for (int64_t start = 0, end; start < n; start = end) {
    // Goes on to the next zero in e. As end is one past the block counted from 0, it is also the
    // block's last row counted from 1, which is what isplit wants.
    for (end = start + 1; end < n && a.e[end - 1] != 0; ++end) {
    }
    isplit.push_back(end);
    const Tridiagonal<R> block{{a.d.begin() + start, a.d.begin() + end},
                               {a.e.begin() + start, a.e.begin() + end}};
    const auto values = stedc<R>('N', block, {}, 1).values;
    s.w.insert(s.w.end(), values.begin(), values.end());
    // Gives the rows just added the number of their block, counted from 1. For n = 5 with e[1] = 0
    // isplit becomes 2, 5 and iblock 1, 1, 2, 2, 2.
    iblock.resize(end, isplit.size());
  }
  isplit.resize(n);
  // The list has to ascend, start at 2 or later and avoid the first value of a block, whose
  // predecessor belongs to another one. With 36 and 37 listed, values 35, 36 and 37 become equal.
  for (const int64_t j : repeated) s.w[j - 1] = s.w[j - 2];
  Vector<T> z(ldz * n, T(std::numeric_limits<R>::quiet_NaN()));
  std::vector<R> work(5 * n);
  std::vector<int64_t> iwork(n);
  s.failed.resize(n, -1);
  Routines<T>::stein(&n, a.d.data(), a.e.data(), &n, s.w.data(), iblock.data(), isplit.data(),
                     z.data(), &ldz, work.data(), iwork.data(), s.failed.data(), &s.info);
  s.v = real_vectors(z, ldz, n, n);
  return s;
}

template <class T>
double stein_error(const Tridiagonal<Real<T>>& a) {
  const auto s = stein<T>(a);
  if (s.info != 0) return kInfinite;
  for (int64_t j = 0; j < a.n(); ++j) {
    const auto [least, most] = std::minmax_element(&s.v[j * a.n()], &s.v[j * a.n()] + a.n());
    // The element of largest magnitude has to be positive. If the largest positive and negative
    // ones differ by less than a millionth, rounding decides between them and either sign will do.
    if (!(*most > -*least || *most >= -*least * (1 - 1e-6))) return kInfinite;
  }
  return error(a, s.w, s.v);
}

// Vectors of different clusters are as orthogonal as the distance between these allows.
double allowed_apart(int64_t n) { return 10 * allowed(n); }

TYPED_TEST(EigenTest, IteratesInversely) {
  for (const int threads : {1, 3, 8}) {
    dod_serv_set_num_threads(threads);
    for (const auto& kind : kinds<Real<TypeParam>>) {
      for (const int64_t n : {1, 2, 300}) {
        EXPECT_LE(stein_error<TypeParam>(kind.make(n)), allowed_apart(n))
            << kind.name << n << ' ' << threads;
      }
    }
  }
  // Many vectors for one eigenvalue.
  EXPECT_LE(stein_error<TypeParam>(glued_copies<Real<TypeParam>>(600, 7)), allowed_apart(600));
  using Limits = std::numeric_limits<Real<TypeParam>>;
  // The first is lost when added to an element of size 1, the second is close to the smallest
  // normal number. Neither is zero, so stein() does not split the matrix there and the whole of it
  // is one block.
  for (const auto coupling : {Limits::epsilon() / 16, 64 * Limits::min()}) {
    for (const int64_t rows : {1, 2, 5}) {
      for (const int64_t n : {6, 20, 600}) {
        EXPECT_LE(stein_error<TypeParam>(tied_copies(n, rows, coupling)), allowed_apart(n))
            << rows << " of " << n << " rows, coupled by " << coupling;
      }
    }
  }
  double errors[3];
#pragma omp parallel for num_threads(3)
  for (int i = 0; i < 3; ++i)
    errors[i] = stein_error<TypeParam>(glued_matrix<Real<TypeParam>>(200));
  for (const double error : errors) EXPECT_LE(error, allowed_apart(200));
  for (const int k : {1, 2}) {
    const FailingAllocation failing(k);
    EXPECT_LE(stein_error<TypeParam>(glued_matrix<Real<TypeParam>>(200)), allowed_apart(200));
    // Makes sure that an allocation did fail; otherwise the bound above would say nothing about a
    // lack of memory.
    EXPECT_TRUE(failing.failed());
  }
}

// An eigenvalue has one vector only, and a block with an infinite element none.
TYPED_TEST(EigenTest, ListsWhatDoesNotConvergeInOrder) {
  const int64_t n = 100;
  auto a = even_matrix<Real<TypeParam>>(n);
  // Ten equal blocks of ten rows. Within a block the eigenvalues are distinct, so a value that
  // repeats the one before finds no second vector.
  for (int64_t i = 9; i < n; i += 10) a.e[i] = 0;
  std::vector<int64_t> failures = {3, 36, 37, 75, 99};
  const auto s = stein<TypeParam>(a, failures);
  EXPECT_EQ(s.info, int64_t(failures.size()));
  // Fills up with zeros, which the routine has to write behind the failures; stein() has put -1
  // there.
  failures.resize(n);
  EXPECT_EQ(s.failed, failures);

  // One infinity lies in the first block and one in the last, between rows 99 and 100. All ten
  // vectors of both are expected to fail, and the eight blocks between them to succeed.
  a.d[0] = a.e[n - 2] = std::numeric_limits<Real<TypeParam>>::infinity();
  failures = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 91, 92, 93, 94, 95, 96, 97, 98, 99, 100};
  failures.resize(n);
  EXPECT_EQ(stein<TypeParam>(a).failed, failures);
}

TEST_F(ThreadedTest, SteinChecksItsArguments) {
  double d[3] = {1, 2, 3}, e[3] = {}, z[9], work[15];
  const auto call = [&](int64_t n, int64_t m, int64_t ldz, std::array<double, 3> w,
                        std::array<int64_t, 3> iblock) {
    const int64_t isplit[] = {1, 2, 3};
    int64_t iwork[3], ifail[4] = {-1, -1, -1, -1}, info;
    dod_lapack_dstein(&n, d, e, &m, w.data(), iblock.data(), isplit, z, &ldz, work, iwork, ifail,
                      &info);
    return info;
  };
  EXPECT_EQ(call(-1, 0, 1, {}, {}), -1);
  EXPECT_EQ(call(2, 3, 2, {}, {}), -4);
  EXPECT_EQ(call(3, 3, 2, {}, {}), -9);
  // The values must ascend within a block, and here the second block has 2 before 1. The next two
  // calls have block numbers that descend and one beyond the number of rows.
  EXPECT_EQ(call(3, 3, 3, {1, 2, 1}, {1, 2, 2}), -5);
  EXPECT_EQ(call(3, 3, 3, {1, 2, 3}, {2, 1, 3}), -6);
  EXPECT_EQ(call(3, 3, 3, {1, 2, 3}, {1, 2, 4}), -6);
  // Values with block number 0 belong to no block. That is no error, and the sum below expects
  // zeros for their vectors.
  EXPECT_EQ(call(3, 3, 3, {1, 2, 3}, {0, 0, 0}), 0);
  EXPECT_EQ(std::accumulate(z, z + 9, 0.0), 0);
}

TEST_F(ThreadedTest, SeveralThreadsShareTheWork) {
  // The names are those given to the two counted kernels at the top. The even matrix leaves nearly
  // every eigenvalue to be computed, so there is enough work to share.
  EXPECT_TRUE(is_shared("laed4", [] { stedc_error<double>(even_matrix<double>(400)); }));
  EXPECT_TRUE(is_shared("lagtf", [] { stein_error<double>(even_matrix<double>(400)); }));
}

}  // namespace
