// Sequences of plane rotations give the matrix that a plain loop over them gives.
#include <dod/lapack.h>

#include "tests/kit/data.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;

// Left undefined on purpose of the types: real ones have the lasr3 pair and complex ones the
// stored rotations, so a test with the wrong precision does not compile.
template <class T>
struct Routines;
template <>
struct Routines<float> {
  static constexpr auto *lasr3 = dod_lapack_slasr3, *csd = dod_lapack_slasr3_csd;
};
template <>
struct Routines<double> {
  static constexpr auto *lasr3 = dod_lapack_dlasr3, *csd = dod_lapack_dlasr3_csd;
};
template <>
struct Routines<std::complex<float>> {
  static constexpr auto *from_gghrd = dod_lapack_cgghrd_applycr,
                        *from_hgeqz = dod_lapack_chgeqz_applycr;
};
template <>
struct Routines<std::complex<double>> {
  static constexpr auto *from_gghrd = dod_lapack_zgghrd_applycr,
                        *from_hgeqz = dod_lapack_zhgeqz_applycr;
};

// x = c x + s y, y = c y - conj(s) x.
template <class T>
void rotate(T& x, T& y, Real<T> c, T s) {
  // The second line needs x as it was. With c = 0 and s = 1, the pair (1, 2) becomes (2, -1);
  // without the copy it would be (2, -2).
  const T before = x;
  x = c * x + s * y;
  y = c * y - conj_if(true, s) * before;
}

// Cosines and sines that belong together; now and then the identity.
template <class T>
void random_rotations(std::vector<Real<T>>& c, Vector<T>& s, uint64_t seed) {
  const auto angles = random_vector<Real<T>>(c.size(), seed);
  const auto phases = random_vector<T>(c.size(), seed + 1);
  for (size_t i = 0; i < c.size(); ++i) {
    // The phase has magnitude 1, so c^2 + |s|^2 = 1 holds for complex s as well. Entries 3, 10, 17
    // and so on become the identity.
    c[i] = std::cos(4 * angles[i]);
    s[i] = phases[i] / std::abs(phases[i]) * std::sin(4 * angles[i]);
    if (i % 7 == 3) c[i] = 1, s[i] = 0;
  }
}

// ---- lasr3

struct Shape {
  // A sequence turns neighbouring or pivoted pairs within length elements, so it has length - 1
  // rotations, and none for length 1.
  int64_t length, vectors, sequences;  // elements of a vector
};

// The largest difference from the plain loop.
template <class T>
double lasr3_error(char side, char pivot, char direct, const Shape& shape, bool csd = false) {
  const auto [length, vectors, k] = shape;
  // From the left the rotations combine rows, so a vector is a column of the matrix; from the
  // right it is a row.
  const int64_t m = side == 'L' ? length : vectors, n = side == 'L' ? vectors : length;
  const int64_t lda = m + 3, ldcs = length + 2;
  Vector<T> cs(2 * k * ldcs), c(k * ldcs), s(k * ldcs), a = random_vector<T>(lda * n);
  random_rotations(c, s, 5);
  for (int64_t j = 0; j < k; ++j) {
    // The routine wants cosines and sines in alternating columns: sequence 1 has its cosines in
    // column 2 and its sines in column 3.
    std::copy_n(&c[j * ldcs], ldcs, &cs[2 * j * ldcs]);
    std::copy_n(&s[j * ldcs], ldcs, &cs[(2 * j + 1) * ldcs]);
  }
  std::vector<Wide<T>> expected(a.begin(), a.end());
  // The step from one element of a vector to the next, and from one vector to the next, so that
  // one loop serves both sides.
  const int64_t next = side == 'L' ? 1 : lda, other = side == 'L' ? lda : 1;
  for (int64_t j = 0; j < k; ++j) {
    for (int64_t turn = 0; turn < length - 1; ++turn) {
      const int64_t i = direct == 'F' ? turn : length - 2 - turn;
      // Pivot V pairs i with i + 1, T pairs the first element with i + 1, and B pairs i with the
      // last. For length 4, T gives (0, 1), (0, 2), (0, 3) and B gives (0, 3), (1, 3), (2, 3).
      const int64_t x = pivot == 'T' ? 0 : i, y = pivot == 'B' ? length - 1 : i + 1;
      for (int64_t v = 0; v < vectors; ++v) {
        rotate<Wide<T>>(expected[x * next + v * other], expected[y * next + v * other],
                        c[i + j * ldcs], s[i + j * ldcs]);
      }
    }
  }
  // Neither the work array nor the last argument is looked at.
  const int64_t lwork = 0;
  (csd ? Routines<T>::csd : Routines<T>::lasr3)(&side, &pivot, &direct, &m, &n, &k, cs.data(),
                                                &ldcs, a.data(), &lda, nullptr, &lwork, nullptr);
  // The spare rows between columns are part of both arrays, so a write there counts as an error.
  return max_difference(a, expected);
}

template <class T>
class SequencesTest : public ThreadedTest {};
TYPED_TEST_SUITE(SequencesTest, RealPrecisions);

TYPED_TEST(SequencesTest, TurnMatricesLikeAPlainLoop) {
  // The first shape has no rotation and the last no sequence; both have to leave the matrix as it
  // is.
  const Shape shapes[] = {{1, 5, 3},    {2, 40, 9},    {40, 3, 20},    {33, 100, 7},   {33, 100, 8},
                          {64, 70, 32}, {65, 290, 33}, {150, 131, 70}, {300, 203, 12}, {40, 50, 0}};
  for (const int threads : {1, 3, 8}) {
    dod_serv_set_num_threads(threads);
    for (const char side : {'L', 'R'}) {
      for (const char direct : {'F', 'B'}) {
        for (const Shape& shape : shapes) {
          const double allowed = 3 * tolerance<TypeParam>(shape.length + shape.sequences);
          EXPECT_LE(lasr3_error<TypeParam>(side, 'V', direct, shape), allowed)
              << side << direct << shape.length << " x " << shape.vectors << ", " << shape.sequences
              << " sequences, threads " << threads;
        }
        // The pivots T and B are run through the csd routine only.
        for (const char pivot : {'T', 'B'}) {
          EXPECT_LE(lasr3_error<TypeParam>(side, pivot, direct, {70, 90, 9}, true),
                    3 * tolerance<TypeParam>(80))
              << side << pivot << direct;
        }
      }
    }
  }
}

TEST(SequencesThreadsTest, ShareTheProducts) {
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(8);
  for (const char side : {'L', 'R'}) {
    // Applying 32 sequences to vectors this long is expected to go through matrix products, so the
    // dgemm kernel is the one asked about.
    EXPECT_TRUE(is_shared("dgemm", [&] { lasr3_error<double>(side, 'V', 'F', {300, 400, 32}); }));
  }
}

TYPED_TEST(SequencesTest, NeedNoMemoryAndWorkInsideAParallelRegion) {
  const double allowed = 3 * tolerance<TypeParam>(170);
  // Moves the failing allocation one further each time, until a run gets by without meeting it.
  for (int n = 1;; ++n) {
    const FailingAllocation failing(n);
    EXPECT_LE(lasr3_error<TypeParam>('L', 'V', 'B', {150, 131, 20}), allowed) << n;
    if (!failing.failed()) break;
  }
  // Each thread writes its own element, and the comparison waits until the region is over.
  double errors[3];
#pragma omp parallel for num_threads(3)
  for (int i = 0; i < 3; ++i) {
    errors[i] = lasr3_error<TypeParam>('R', 'V', 'F', {150, 131, 20}, true);
  }
  for (const double error : errors) EXPECT_LE(error, allowed);
}

// ---- What reductions of matrix pairs store

template <class T>
class StoredRotationsTest : public ThreadedTest {};
TYPED_TEST_SUITE(StoredRotationsTest, ComplexPrecisions);

template <class T>
double stored_error(bool from_hgeqz, int64_t n, int64_t steps, bool wantq, bool wantz) {
  // Step k keeps its rotations in n consecutive entries from k * n on. The first set turns columns
  // of Q, the second those of Z.
  const int64_t ld = n + 1;
  std::vector<Real<T>> c1(n * steps), c2(n * steps);
  Vector<T> s1(n * steps), s2(n * steps), factors(steps, T(1));
  random_rotations(c1, s1, 3);
  random_rotations(c2, s2, 9);
  std::vector<int64_t> first(steps), last(steps);
  for (int64_t k = 0; k < steps; ++k) {
    // First and last columns count from 1, as the routines take them.
    first[k] = 1 + k % 5;
    last[k] = n - k % 3;
    // With first one past last the step has no rotations, only a factor of magnitude 1 for column
    // last. For n = 50 and k = 5 that is column 45. Callers keep steps below n, so last stays
    // positive.
    if (from_hgeqz && k % 4 == 1) {  // only a column is scaled
      last[k] = n - k;
      first[k] = last[k] + 1;
      factors[k] = std::polar<Real<T>>(1, k);
    }
  }
  auto q = random_vector<T>(ld * n), z = random_vector<T>(ld * n, 2);
  std::vector<Wide<T>> expected_q(q.begin(), q.end()), expected_z(z.begin(), z.end());
  for (int64_t k = 0; k < steps; ++k) {
    for (int64_t i = 0; i < n; ++i) expected_z[i + (last[k] - 1) * ld] *= Wide<T>(factors[k]);
    for (int64_t turn = 0; turn < last[k] - first[k]; ++turn) {
      // For columns 1 to 9, hgeqz goes up from j = 0 to 7 and gghrd down from 7 to 0. The latter
      // stores a rotation one entry further on, with the higher of its two columns.
      const int64_t j = (from_hgeqz ? first[k] + turn : last[k] - 1 - turn) - 1;
      const int64_t at = k * n + j + (from_hgeqz ? 0 : 1);
      for (int64_t i = 0; i < n; ++i) {
        // Q takes the conjugate sine and the pair (j, j + 1), Z the sine itself and the pair in
        // reverse order.
        rotate<Wide<T>>(expected_q[i + j * ld], expected_q[i + (j + 1) * ld], c1[at],
                        std::conj(Wide<T>(s1[at])));
        rotate<Wide<T>>(expected_z[i + (j + 1) * ld], expected_z[i + j * ld], c2[at],
                        Wide<T>(s2[at]));
      }
    }
  }
  const Vector<T> old_q = q, old_z = z;
  const int64_t ilq = wantq, ilz = wantz;
  // Both an input and an output: it goes in as the number of stored steps and has to come back as
  // zero. Likewise the factors have to be back at 1 once Z has taken them.
  int64_t count = steps;
  (from_hgeqz ? Routines<T>::from_hgeqz : Routines<T>::from_gghrd)(
      &count, &n, &ilq, q.data(), &ld, &ilz, z.data(), &ld, first.data(), last.data(), c1.data(),
      c2.data(), s1.data(), s2.data(), factors.data());
  EXPECT_EQ(count, 0);
  if (wantz) EXPECT_EQ(factors, Vector<T>(steps, T(1)));
  // A matrix that is not wanted has to come back exactly as it was passed.
  return std::max(wantq ? max_difference(q, expected_q) : max_difference(q, old_q),
                  wantz ? max_difference(z, expected_z) : max_difference(z, old_z));
}

TYPED_TEST(StoredRotationsTest, TurnTheColumnsOfQAndZ) {
  for (const int threads : {1, 3, 8}) {
    dod_serv_set_num_threads(threads);
    for (const bool from_hgeqz : {false, true}) {
      for (const auto& [n, steps] : {std::pair<int64_t, int64_t>(9, 3), {50, 40}, {130, 33}}) {
        const double allowed = 3 * tolerance<TypeParam>(n + steps);
        // Q and Z are left out in turn, but not both at once.
        for (const bool wantq : {true, false}) {
          EXPECT_LE(stored_error<TypeParam>(from_hgeqz, n, steps, wantq, true), allowed)
              << from_hgeqz << " order " << n << " threads " << threads;
        }
        EXPECT_LE(stored_error<TypeParam>(from_hgeqz, n, steps, true, false), allowed);
      }
    }
  }
}

}  // namespace
