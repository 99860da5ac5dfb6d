// Reductions of band matrices: Q and P are unitary and take the matrix to the form that is
// returned. Products with short reflectors equal those of a plain loop.
#include <dlfcn.h>
#include <dod/lapack.h>

#include "core/lapack/reflect.hpp"
#include "tests/kit/data.hpp"
#include "tests/kit/guarded.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

// Each step of a sweep towards tridiagonal form calls it once.
DOD_COUNT_KERNEL(dod_lapack_xdreflect_both, "reflect_both",
                 (const dod::Reflector<double>* h, const dod::Matrix<double>* a, double* work),
                 (h, a, work))

namespace {

using namespace test;

template <class T>
struct Routines;
// The tridiagonal routines have sb in their names for real types and hb for complex ones, hence
// the third parameter; the other two are named alike for all four.
#define ROUTINES(p, T, sy)                                       \
  template <>                                                    \
  struct Routines<T> {                                           \
    static constexpr auto* with_q = dod_lapack_##p##sy##rdbm;    \
    static constexpr auto* without_q = dod_lapack_##p##sy##rdbn; \
    static constexpr auto* bidiagonal = dod_lapack_##p##gbbrdm;  \
    static constexpr auto* laeh2 = dod_lapack_##p##laeh2;        \
  };
ROUTINES(s, float, sb)
ROUTINES(d, double, sb)
ROUTINES(c, std::complex<float>, hb)
ROUTINES(z, std::complex<double>, hb)

constexpr double kFailed = std::numeric_limits<double>::infinity();

// Stored by columns without padding, so m is also the leading dimension to pass on. Dense<T>{m, n}
// starts as zeros, which the sums in the product and the forms built from a few diagonals rely on.
template <class T>
struct Dense {
  int64_t m, n;
  Vector<T> a = Vector<T>(m * n);

  T& operator()(int64_t i, int64_t j) { return a[i + j * m]; }
  T operator()(int64_t i, int64_t j) const { return a[i + j * m]; }
};

template <class T>
Dense<T> random_dense(int64_t m, int64_t n, uint64_t seed = 1) {
  return {m, n, random_vector<T>(m * n, seed)};
}

template <class T>
Dense<T> identity(int64_t n) {
  Dense<T> one{n, n};
  for (int64_t i = 0; i < n; ++i) one(i, i) = 1;
  return one;
}

template <class T>
Dense<T> adjoint(const Dense<T>& a) {
  Dense<T> result{a.n, a.m};
  for (int64_t j = 0; j < a.n; ++j) {
    for (int64_t i = 0; i < a.m; ++i) result(j, i) = conj_if(true, a(i, j));
  }
  return result;
}

template <class T>
Dense<T> operator*(const Dense<T>& a, const Dense<T>& b) {
  Dense<T> result{a.m, b.n};
  for (int64_t j = 0; j < b.n; ++j) {
    for (int64_t k = 0; k < a.n; ++k) {
      for (int64_t i = 0; i < a.m; ++i) result(i, j) += a(i, k) * b(k, j);
    }
  }
  return result;
}

// Compares in storage order and checks no more than the number of elements, so both matrices must
// have the same shape.
template <class T>
double difference(const Dense<T>& a, const Dense<T>& b) {
  return max_difference(a.a, b.a);
}

template <class T>
double allowed(int64_t n) {
  // For n = 100 this is 20 * 10 * 112 = 22400 times epsilon, about 5e-12 in double.
  return 20 * std::sqrt(double(n)) * tolerance<T>(n);
}

// A = A H or, from the left, A = H^H A, with H = I - tau v v^H from element `first` on.
template <class T>
void reflect(bool right, Dense<T>& a, int64_t first, const Vector<T>& v, T tau) {
  // The left side is led back to the right one, as (A^H H)^H = H^H A. Row i times v has to be
  // summed in full before that row changes; then tau * sum * v^H is taken off it. Columns outside
  // first to first + v.size() - 1 stay as they are.
  if (!right) a = adjoint(a);
  for (int64_t i = 0; i < a.m; ++i) {
    T sum{};
    for (size_t k = 0; k < v.size(); ++k) sum += a(i, first + k) * v[k];
    for (size_t k = 0; k < v.size(); ++k) a(i, first + k) -= tau * sum * conj_if(true, v[k]);
  }
  if (!right) a = adjoint(a);
}

// ---- To tridiagonal form

template <class T>
struct HermitianBand {
  char uplo;
  // With kd of 2 or more, this leaves kd - 1 rows more than the band's kd + 1 diagonals need. The
  // initializers here read n and kd, so those must be declared before them.
  int64_t n, kd, ldab = std::max<int64_t>(1, 2 * kd);
  Dense<T> full = {n, n};
  Vector<T> ab;

  HermitianBand(char uplo, int64_t n, int64_t kd) : uplo(uplo), n(n), kd(kd) {
    const T nan(std::numeric_limits<Real<T>>::quiet_NaN());
    // Places that hold no element of the band stay NaN. A routine that computes with one before
    // setting it spoils its result, and max_difference then gives infinity.
    ab.assign(ldab * n, nan);
    // The seed leaves out uplo, so an upper and a lower band of the same n and kd describe the
    // same matrix. Tests that compare the two depend on it.
    std::mt19937_64 random(n + kd);
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = j; i <= std::min(n - 1, j + kd); ++i) {
        const T value = i == j ? std::real(random_value<T>(random)) : random_value<T>(random);
        full(i, j) = value;
        full(j, i) = conj_if(true, value);
        if (uplo == 'L') ab[i - j + j * ldab] = value;
        // A lower band has its diagonal in row 0, an upper one in the last row. With kd = 3 and so
        // 6 rows, element (4, 2) lies in row 2 of column 2, and its mirror (2, 4) in row 5 - 2 = 3
        // of column 4.
        if (uplo == 'U') ab[std::max<int64_t>(1, 2 * kd) - 1 + j - i + i * ldab] = full(j, i);
      }
    }
  }
};

template <class T>
struct Tridiagonal {
  // The size of the matrix is that of d. For n = 1, e still has one entry, which dense() leaves
  // out.
  std::vector<Real<T>> d, e;

  Dense<T> dense() const {
    Dense<T> t{int64_t(d.size()), int64_t(d.size())};
    for (int64_t i = 0; i < t.n; ++i) t(i, i) = d[i];
    for (int64_t i = 0; i + 1 < t.n; ++i) t(i, i + 1) = t(i + 1, i) = e[i];
    return t;
  }
};

// info != 0 leaves NaN in the result.
template <class T>
Tridiagonal<T> reduce(HermitianBand<T> band, char vect, Dense<T>* q, bool least_work = false) {
  const Real<T> nan = std::numeric_limits<Real<T>>::quiet_NaN();
  Tridiagonal<T> t{std::vector(band.n, nan), std::vector(std::max<int64_t>(1, band.n - 1), nan)};
  Vector<T> work(1);
  int64_t lwork = -1, info = -77;
  const int64_t ldq = q ? q->m : 1;
  // Runs twice: with lwork = -1 it asks for the size of the work array, which comes back in
  // work[0], and then it reduces. The captures are references, so the second run sees the resized
  // array and the new lwork.
  const auto call = [&] {
    Routines<T>::with_q(&vect, &band.uplo, &band.n, &band.kd, band.ab.data(), &band.ldab,
                        t.d.data(), t.e.data(), q ? q->a.data() : nullptr, &ldq, work.data(),
                        &lwork, &info);
  };
  call();
  // The least that is tried is kd elements without Q and n with it, but never 0.
  lwork = least_work ? std::max<int64_t>(1, vect == 'N' ? band.kd : band.n)
                     : int64_t(std::real(work[0]));
  work.resize(lwork);
  call();
  EXPECT_EQ(info, 0);
  return t;
}

template <class T>
Tridiagonal<T> reduce_without_q(HermitianBand<T> band) {
  Tridiagonal<T> t{std::vector<Real<T>>(band.n), std::vector<Real<T>>(band.n)};
  // Here the work array grows with the team, kd elements for each thread, so the number of threads
  // must be set before this function is called.
  Vector<T> work(std::max<int64_t>(1, band.kd * dod_serv_get_max_threads()));
  int64_t lwork = work.size(), info = -77;
  Routines<T>::without_q(&band.uplo, &band.n, &band.kd, band.ab.data(), &band.ldab, t.d.data(),
                         t.e.data(), work.data(), &lwork, &info);
  EXPECT_EQ(info, 0);
  // Cut to the length that reduce gives, because max_difference takes arrays of different lengths
  // as infinitely far apart.
  t.e.resize(std::max<int64_t>(1, band.n - 1));
  return t;
}

// Of Q^H Q = I and A = Q T Q^H.
template <class T>
double tridiagonal_error(const HermitianBand<T>& band, bool least_work = false) {
  // Q starts with random values, so the check fails if 'V' lets anything of the old content into
  // its result.
  Dense<T> q = random_dense<T>(band.n, band.n);
  const Dense<T> t = reduce(band, 'V', &q, least_work).dense();
  return std::max(difference(adjoint(q) * q, identity<T>(band.n)),
                  difference(q * t * adjoint(q), band.full));
}

template <class T>
class BandReductionsTest : public ThreadedTest {};
TYPED_TEST_SUITE(BandReductionsTest, Precisions);

TYPED_TEST(BandReductionsTest, TridiagonalFormIsSimilar) {
  using T = TypeParam;
  const int64_t sizes[][2] = {{1, 0},  {1, 3},  {2, 1},  {2, 2},   {3, 2},   {40, 0},  {40, 1},
                              {40, 2}, {40, 3}, {41, 8}, {40, 39}, {40, 40}, {150, 5}, {200, 33}};
  for (const auto [n, kd] : sizes) {
    for (const char uplo : {'U', 'L'}) {
      const HermitianBand<T> band(uplo, n, kd);
      for (const int threads : {1, 3, 8}) {
        dod_serv_set_num_threads(threads);
        EXPECT_LE(tridiagonal_error(band), allowed<T>(n))
            << uplo << n << " width " << kd << " threads " << threads;
      }
    }
  }
}

TYPED_TEST(BandReductionsTest, TridiagonalFormIsTheSameWithoutQ) {
  using T = TypeParam;
  const int64_t sizes[][2] = {{1, 2}, {2, 2}, {50, 0}, {50, 1}, {160, 9}};
  for (const auto [n, kd] : sizes) {
    const HermitianBand<T> lower('L', n, kd), upper('U', n, kd);
    const Dense<T> given = random_dense<T>(n, n, 3);
    Dense<T> q = identity<T>(n), product = given;
    const Tridiagonal<T> expected = reduce(lower, 'V', &q);
    // All five runs get the same matrix, from either triangle, with ample or least work space,
    // with and without Q, and must agree with the first in d and e.
    const Tridiagonal<T> results[] = {reduce(lower, 'U', &product), reduce<T>(upper, 'N', nullptr),
                                      reduce<T>(lower, 'N', nullptr, true), reduce_without_q(lower),
                                      reduce_without_q(upper)};
    for (const Tridiagonal<T>& t : results) {
      EXPECT_LE(max_difference(t.d, expected.d), allowed<T>(n)) << n << " width " << kd;
      // With n = 1 there is no such element, and the entry may stay as it began: NaN from reduce,
      // 0 from reduce_without_q.
      if (n > 1) EXPECT_LE(max_difference(t.e, expected.e), allowed<T>(n)) << n << " width " << kd;
    }
    // 'U' multiplies into the matrix it is given, so starting from given it must end as given * Q,
    // with the Q of the first run.
    EXPECT_LE(difference(product, given * q), allowed<T>(n)) << n << " width " << kd;
  }
}

// ---- To bidiagonal form

struct Shape {
  int64_t m, n, kl, ku;
};

// Of Q^H A P = B, also when only B is wanted, of C = Q^H C, and of how unitary both are.
template <class T>
double bidiagonal_error(Shape s, int64_t orient, bool least_work = false) {
  const int64_t lda = s.m + 1, ncc = 3;
  Dense<T> a{s.m, s.n}, q = identity<T>(s.m), pt = identity<T>(s.n);
  Dense<T> c = random_dense<T>(s.m, ncc);
  const Dense<T> given = c;
  // Random numbers fill the whole array, also outside the band, while a receives the band alone. A
  // routine that took in anything beyond kl and ku would miss a. With kl = 2 and ku = 1, column 5
  // has its band in rows 4 to 7.
  Vector<T> stored = random_vector<T>(lda * s.n, 5);
  for (int64_t j = 0; j < s.n; ++j) {
    for (int64_t i = std::max<int64_t>(0, j - s.ku); i < std::min(s.m, j + s.kl + 1); ++i) {
      a(i, j) = stored[i + j * lda];
    }
  }
  Vector<T> work(1), stored_again = stored;
  int64_t lwork = -1, info = -77;
  const auto call = [&](const char* vect, int64_t columns, Vector<T>& band, Vector<T>& b) {
    Routines<T>::bidiagonal(vect, &orient, &s.m, &s.n, &columns, &s.kl, &s.ku, band.data(), &lda,
                            q.a.data(), &s.m, pt.a.data(), &s.n, c.a.data(), &s.m, b.data(), &lwork,
                            &info);
  };
  call("B", ncc, stored, work);
  lwork = least_work ? 2 * (s.kl + s.ku + std::max(s.m, s.n)) : int64_t(std::real(work[0]));
  work.resize(lwork);
  Vector<T> alone(lwork);
  call("B", ncc, stored, work);
  if (info != 0) return kFailed;
  // Wants only the two diagonals, from a copy of the band made before the first run. Q, P and C
  // are passed again but must keep what that run left in them, as they are checked below.
  call("N", 0, stored_again, alone);
  if (info != 0) return kFailed;
  // B comes back at the front of the work array: n diagonal elements, then n - 1 beside them. The
  // rest is scratch and would disturb the comparison of the two runs.
  work.resize(2 * s.n - 1);
  alone.resize(2 * s.n - 1);
  Dense<T> b{s.m, s.n};
  for (int64_t j = 0; j < s.n; ++j) {
    // The diagonal must be real, and zero beyond the last row: for 70 x 120, entries 70 to 119.
    // The element right of the last diagonal one, (69, 70), still belongs to B.
    if (std::imag(work[j]) != 0 || (j >= s.m && work[j] != T{})) return kFailed;
    if (j < s.m) b(j, j) = work[j];
    if (j < s.m && j + 1 < s.n) b(j, j + 1) = work[s.n + j];
  }
  // With orient 0 both matrices come back as adjoints. Turned round here, they fit the same
  // formulas as with orient 1.
  if (orient <= 0) q = adjoint(q), pt = adjoint(pt);
  return std::max({difference(adjoint(q) * q, identity<T>(s.m)),
                   difference(pt * adjoint(pt), identity<T>(s.n)), difference(q * b * pt, a),
                   difference(adjoint(q) * given, c), max_difference(work, alone)});
}

TYPED_TEST(BandReductionsTest, BidiagonalFormIsEquivalent) {
  const Shape shapes[] = {{1, 1, 0, 0},    {1, 4, 0, 3},     {4, 1, 3, 0},     {30, 30, 0, 0},
                          {30, 30, 0, 1},  {30, 30, 1, 0},   {30, 30, 0, 5},   {30, 30, 5, 0},
                          {31, 30, 30, 2}, {30, 31, 2, 40},  {100, 100, 4, 3}, {120, 70, 6, 5},
                          {70, 120, 5, 6}, {150, 150, 0, 20}};
  for (const int threads : {1, 3, 8}) {
    dod_serv_set_num_threads(threads);
    for (const Shape& s : shapes) {
      for (const int64_t orient : {0, 1}) {
        EXPECT_LE(bidiagonal_error<TypeParam>(s, orient), allowed<TypeParam>(s.m + s.n))
            << s.m << " x " << s.n << " with " << s.kl << " and " << s.ku << " orient " << orient
            << " threads " << threads;
      }
    }
  }
}

// ---- In other surroundings

TYPED_TEST(BandReductionsTest, WorkInsideAParallelRegion) {
  using T = TypeParam;
  // Each iteration writes its own two elements, so the threads need no lock, and the results are
  // judged after the region.
  double errors[2][3];
#pragma omp parallel for num_threads(3)
  for (int i = 0; i < 3; ++i) {
    errors[0][i] = tridiagonal_error(HermitianBand<T>('L', 100, 6));
    errors[1][i] = bidiagonal_error<T>({90, 80, 3, 4}, 1);
  }
  for (const auto& kind : errors) {
    // 170 is m + n of the 90 x 80 matrix; the tridiagonal errors, with n = 100, share this wider
    // bound.
    for (const double error : kind) EXPECT_LE(error, allowed<T>(170));
  }
}

// Sweeps that several threads hand on need a long band.
TYPED_TEST(BandReductionsTest, ThreadsChangeNothing) {
  using T = TypeParam;
  const int64_t n = 740, kd = 30, kl = 13, ku = 17, ncc = 0, one = 1, lwork = 4 * n;
  const HermitianBand<T> band('L', n, kd);
  struct Results {
    // The fixed seed gives each run the same matrix for the bidiagonal form, of which kl and ku
    // select the band.
    Dense<T> q{n, n}, a = random_dense<T>(n, n, 4);
    Tridiagonal<T> t;
    Vector<T> bidiagonal = Vector<T>(lwork);
  };
  const auto reduce_both = [&](int threads) {
    dod_serv_set_num_threads(threads);
    Results r;
    r.t = reduce(band, 'V', &r.q);
    int64_t info = -77;
    Routines<T>::bidiagonal("N", &one, &n, &n, &ncc, &kl, &ku, r.a.a.data(), &n, nullptr, &one,
                            nullptr, &one, nullptr, &one, r.bidiagonal.data(), &lwork, &info);
    EXPECT_EQ(info, 0);
    r.bidiagonal.resize(2 * n - 1);
    return r;
  };
  const Results alone = reduce_both(1);
  for (const int threads : {3, 8}) {
    const Results together = reduce_both(threads);
    // Within rounding, not bit for bit: the order in which sums are formed may depend on the team.
    EXPECT_LE(max_difference(together.t.d, alone.t.d), allowed<T>(n)) << threads;
    EXPECT_LE(max_difference(together.t.e, alone.t.e), allowed<T>(n)) << threads;
    EXPECT_LE(difference(together.q, alone.q), allowed<T>(n)) << threads;
    EXPECT_LE(max_difference(together.bidiagonal, alone.bidiagonal), allowed<T>(n)) << threads;
  }
  // Runs with the eight threads of the last round above. The result must hold although the first
  // or second allocation is refused, and failed() makes sure that one really was, so that the
  // check can't pass for nothing.
  for (const int k : {1, 2}) {
    const FailingAllocation failing(k);
    EXPECT_LE(max_difference(reduce_without_q(band).d, alone.t.d), allowed<T>(n)) << k;
    EXPECT_TRUE(failing.failed());
  }
}

TYPED_TEST(BandReductionsTest, DoWithoutMemory) {
  using T = TypeParam;
  for (const bool and_later : {false, true}) {
    bool failed = true;
    // Refuses a later allocation in each round and stops after the first round in which none was
    // refused, so the failure has then struck at every count up to there. The bound of 40 ends a
    // loop that would otherwise go on.
    for (int k = 1; failed; ++k) {
      ASSERT_LT(k, 40);
      const FailingAllocation failing(k, and_later);
      for (const int64_t orient : {0, 1}) {
        EXPECT_LE(bidiagonal_error<T>({60, 50, 3, 4}, orient, true), allowed<T>(110)) << k;
      }
      EXPECT_LE(tridiagonal_error(HermitianBand<T>('U', 60, 6), true), allowed<T>(60)) << k;
      failed = failing.failed();
    }
  }
}

TEST(SweepsTest, AreShared) {
  dod_serv_set_num_threads(4);
  const HermitianBand<double> band('L', 740, 30);
  // The reduction's result is dropped; what counts is that a second thread calls the kernel. The
  // band is of double because that is the kernel counted above.
  EXPECT_TRUE(is_shared("reflect_both", [&] { reduce_without_q(band); }));
}

// ---- Products with short reflectors

TYPED_TEST(BandReductionsTest, ShortReflectorsMultiplyInOrder) {
  using T = TypeParam;
  // A reflector of length 1 counts for complex types only, where it can turn a phase; for real
  // ones the expected product leaves it out.
  const int64_t least = is_complex<T> ? 1 : 2;
  const int64_t sizes[][3] = {{5, 1, 1},   {5, 1, 3},   {5, 2, 3},
                              {50, 40, 1}, {70, 61, 6}, {9, 7, 20}};
  for (const auto [m, n, nb] : sizes) {
    const int64_t ldv = n + 2;
    const Vector<T> v = random_vector<T>(ldv * nb, 7), tau = random_vector<T>(n, 8);
    Dense<T> a = random_dense<T>(m, n), expected = a;
    // Blocks go from the last to the first, but reflectors within a block go upwards. For n = 61
    // and nb = 6 the blocks start at 60, 54 and so on down to 0.
    for (int64_t block = (n - 1) / nb * nb; block >= 0; block -= nb) {
      for (int64_t g = block; g < std::min(n, block + nb); ++g) {
        // Each block begins again at column 0 of v, and each vector starts one row lower than the
        // one before. In the block at 54, reflector 56 takes column 2 from row 56 on, with min(6,
        // 61 - 56) = 5 elements.
        const T* const first = &v[g + (g - block) * ldv];
        const Vector<T> one(first, first + std::min(nb, n - g));
        if (int64_t(one.size()) >= least) reflect(true, expected, g, one, tau[g]);
      }
    }
    Vector<T> work(std::max(m, n));
    Routines<T>::laeh2(&m, &n, &nb, tau.data(), v.data(), &ldv, a.a.data(), &m, work.data());
    // Random v and tau don't make unitary factors, so the product can grow. The bound grows with
    // its largest element, but not below 1.
    double size = 1;
    for (const T x : expected.a) size = std::max(size, double(std::abs(x)));
    EXPECT_LE(difference(a, expected), size * allowed<T>(n)) << m << " x " << n << " width " << nb;
  }
}

// The sweeps' first reflectors have another length; vectors stand in columns or in rows.
TEST(LasincTest, MultipliesFromEitherSide) {
  const int64_t n = 45, k = 4, first = 3, length = 5, m = 20, ld = 50, slot = 8;
  for (const char side : {'C', 'R'}) {
    for (const int64_t orient : {0, 1}) {
      // Vectors in columns act from the right with orient 1 and from the left with 0; for vectors
      // in rows it is the other way round. The side decides whether b is m x n or n x m.
      const bool columns = side == 'C', right = columns == (orient > 0);
      const std::vector<double> v = random_vector<double>(ld * ld, 2),
                                s = random_vector<double>(n, 3);
      const auto stored = [&](int64_t i, int64_t sweep) {
        return columns ? v[i + sweep * ld] : v[sweep + i * ld];
      };
      Dense<double> b = random_dense<double>(right ? m : n, right ? n : m), expected = b;
      for (int64_t sweep = 0; sweep < k; ++sweep) {
        // Sweep 0 covers elements 0 to 2, then 3 to 7, 8 to 12 and so on, with a short last piece
        // of 43 and 44. Sweep 1 starts one further on and ends at 43, as a single element left
        // over gets no reflector.
        for (int64_t begin = sweep, step = 0; begin < n - 1; ++step) {
          // The leading element is an implied 1. Its place in v holds the reflector's tau instead,
          // except for the first of a sweep, whose tau comes from s.
          std::vector<double> one(std::min(step ? length : first, n - begin), 1);
          for (size_t i = 1; i < one.size(); ++i) one[i] = stored(begin + i, sweep);
          reflect(right, expected, begin, one, step ? stored(begin, sweep) : s[begin]);
          begin += one.size();
        }
      }
      std::vector<double> f(ld * ld), w(ld * ld);
      dod_lapack_dlasinc(&side, &orient, &n, &k, &first, &length, v.data(), &ld, s.data(), &m,
                         b.a.data(), &b.m, &slot, f.data(), &ld, w.data(), &ld);
      double size = 1;
      for (const double x : expected.a) size = std::max(size, std::abs(x));
      EXPECT_LE(difference(b, expected), size * allowed<double>(n)) << side << orient;
    }
  }
}

// ---- The first sweeps alone

// What is left of the band and the reflectors give the matrix back.
template <class T, class Routine>
void expect_similar(const Routine& routine, char uplo, int64_t n, int64_t nb) {
  const bool upper = uplo == 'U';
  const int64_t lda = 2 * nb + 2, ldv = nb + 1, lwork = nb;
  const HermitianBand<T> band('L', n, nb);
  Vector<T> a(lda * n), work(nb);
  // These begin as NaN and end at a page that can't be read, so a reflector that the routine never
  // set spoils the product below, and an access past the end stops the program.
  Guarded<T> v(ldv * n), tau(n);
  const auto element = [&](int64_t i, int64_t j) -> T& {  // of the stored triangle
    // The diagonal lies in row 0 for the lower triangle and in row 2 nb for the upper, which has
    // its elements above it.
    return a[(upper ? 2 * nb : 0) + i - j + j * lda];
  };
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = j; i <= std::min(n - 1, j + nb); ++i) {
      (upper ? element(j, i) : element(i, j)) = upper ? band.full(j, i) : band.full(i, j);
    }
  }
  routine(&uplo, &n, &nb, a.data(), &lda, v.data(), &ldv, tau.data(), work.data(), &lwork);

  Dense<T> expected = band.full, left{n, n};
  for (int64_t sweep = 0; sweep < nb; ++sweep) {
    // Sweep s leaves its reflectors in columns s, s + nb, s + 2 nb and so on, so no two sweeps
    // share a column of v.
    for (int64_t column = sweep; column < n - 1; column += nb) {
      const int64_t length = std::min(nb, n - 1 - column);
      // The upper case is mirrored: it works from the end of the matrix, and short vectors stand
      // at the end of their nb places. For n = 30, nb = 4 and column 27 the length is 2; lower
      // acts on rows 28 and 29, upper on rows 0 and 1, with the vector from place 2 on.
      const T* const first = &v[column * ldv + (upper ? nb - length : 0)];
      const Vector<T> one(first, first + length);
      const int64_t top = upper ? n - 1 - column - length : column + 1;
      reflect(true, expected, top, one, tau[column]);
      reflect(false, expected, top, one, tau[column]);
    }
  }
  for (int64_t j = 0; j < n; ++j) {
    // Sweeps push elements out beyond the nb diagonals of the band, so up to 2 nb - 1 are read
    // back. Otherwise left would not be the whole matrix and could not equal expected.
    for (int64_t i = j; i < std::min(n, j + 2 * nb); ++i) {
      left(i, j) = upper ? conj_if(true, element(j, i)) : element(i, j);
      left(j, i) = conj_if(true, left(i, j));
    }
  }
  EXPECT_LE(difference(left, expected), allowed<T>(n)) << uplo << n << " width " << nb;
  for (int64_t k = 0; k < std::min(nb, n - 2); ++k) {  // their columns are done
    const int64_t i = upper ? n - 1 - k : k;
    for (int64_t j = 0; j < n; ++j) {
      // Exactly zero, not merely small: the routine must clear what its reflectors eliminate. The
      // upper case has its finished rows at the end, from n - 1 upwards.
      if (std::abs(i - j) > 1) EXPECT_EQ(left(i, j), T{}) << uplo << i << "," << j;
    }
  }
}

TEST(FirstSweepsTest, AreASimilarity) {
  const int64_t sizes[][2] = {{2, 1}, {6, 1}, {3, 2}, {4, 6}, {30, 4}, {33, 4}};
  for (const auto [n, nb] : sizes) {
    for (const char uplo : {'U', 'L'}) {
      expect_similar<double>(dod_lapack_dsytrd_sb2st_block_rfg, uplo, n, nb);
      expect_similar<std::complex<double>>(dod_lapack_zhetrd_hb2st_block_rfg, uplo, n, nb);
    }
  }
}

TEST(BandReductionsArgumentsTest, AreChecked) {
  const int64_t n = 5, kd = 2, ld = 3, lwork = 100, good = 5;
  std::vector<double> ab(100), d(n), e(n), q(25), work(lwork);
  int64_t info = 0;
  dod_lapack_dsbrdbm("V", "L", &n, &kd, ab.data(), &ld, d.data(), e.data(), q.data(), &good,
                     work.data(), &lwork, &info);
  // The leading dimension is the sixth argument. 3 has room for kd + 1 diagonals but falls short
  // of 2 kd = 4.
  EXPECT_EQ(info, -6);
  dod_lapack_dsbrdbn("X", &n, &kd, ab.data(), &good, d.data(), e.data(), work.data(), &lwork,
                     &info);
  EXPECT_EQ(info, -1);
  dod_lapack_dsbrdbn("L", &n, &kd, ab.data(), &good, d.data(), e.data(), work.data(), &kd, &info);
  // kd elements of work are enough for one thread; a larger team needs more, and the ninth
  // argument is reported.
  EXPECT_EQ(info, dod_serv_get_max_threads() > 1 ? -9 : 0);
}

}  // namespace
