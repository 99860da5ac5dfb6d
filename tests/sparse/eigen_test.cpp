// Eigenvalues and singular values of sparse matrices whose spectra are known: none may be missing,
// however often it occurs.
#include <dod/serv.h>
#include <dod/sparse.h>
#include <unistd.h>

#include <cmath>
#include <functional>

#include "tests/kit/guarded.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/process.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/sparse/blocks.hpp"

namespace {

using namespace test;

// Ties each pair of value type and index type to the routines of the same kind, so that a typed
// test can write Routines<T, I>::ev, gv or svd once and run it for all kinds. Plain tests below
// call dod_sparse_d_..._i4 by name instead.
template <class T, class I>
struct Routines {
  static constexpr auto ev = DOD_REAL_SPARSE_ROUTINE(T, I, ev);
  static constexpr auto gv = DOD_REAL_SPARSE_ROUTINE(T, I, gv);
  static constexpr auto svd = DOD_REAL_SPARSE_ROUTINE(T, I, svd);
};

// The fields are type, triangle and diagonal. kAsUpper and kAsLower name the triangle that counts,
// so the other one may hold anything. kGeneralWithOnes claims a unit diagonal for a general
// matrix, and the tests expect the same spectrum as with kAsGeneral.
constexpr sparse_descr kAsGeneral{kGeneral, 0, 0}, kAsUpper{kSymmetric, kUpper, kStored},
    kAsLower{kSymmetric, kLower, kStored}, kGeneralWithOnes{kGeneral, 0, kUnit};

template <class K>
class SparseEigenTest : public TeamTest<2> {};
TYPED_TEST_SUITE(SparseEigenTest, RealKinds);

// ---- Matrices with known spectra

using Entries = Triplets<double>;

// Entries come row by row, with columns ascending. Zeros are stored like other values:
// tridiagonal(n, 1, 0) serves as the identity below, yet has explicit zeros beside its diagonal,
// and kronecker carries them along.
Entries tridiagonal(int64_t n, double diagonal, double beside) {
  Entries a{n, n, {}};
  for (int64_t i = 0; i < n; ++i) {
    if (i > 0) a.entries.push_back({i, i - 1, beside});
    a.entries.push_back({i, i, diagonal});
    if (i + 1 < n) a.entries.push_back({i, i + 1, beside});
  }
  return a;
}
// The closed form diagonal + 2 beside cos(i pi / (n + 1)). For n = 2 with 2 and -1 it gives 2 - 1
// = 1 and 2 + 1 = 3. The order follows i: ascending where beside is negative, descending where it
// is positive. elements() relies on that order, so don't sort here.
std::vector<double> tridiagonal_spectrum(int64_t n, double diagonal, double beside) {
  std::vector<double> values;
  for (int64_t i = 1; i <= n; ++i) {
    values.push_back(diagonal + 2 * beside * std::cos(double(i) * M_PI / double(n + 1)));
  }
  return values;
}

// Each entry of a is replaced by a copy of b scaled with it. With b of 3 by 3, an entry of a at
// (1, 0) and one of b at (2, 1) meet at row 1 * 3 + 2 = 5 and column 0 * 3 + 1 = 1.
Entries kronecker(const Entries& a, const Entries& b) {
  Entries made{a.rows * b.rows, a.columns * b.columns, {}};
  for (const auto& x : a.entries) {
    for (const auto& y : b.entries) {
      made.entries.push_back(
          {x.row * b.rows + y.row, x.column * b.columns + y.column, x.value * y.value});
    }
  }
  return made;
}
// Appends the entries without merging them. Places that both matrices fill occur twice afterwards,
// and the known spectra hold only if whoever reads the list adds these up, as times() does.
Entries sum(Entries a, const Entries& b) {
  a.entries.insert(a.entries.end(), b.entries.begin(), b.entries.end());
  return a;
}

// A pencil A x = value B x with every eigenvalue it has, repeated as often as it occurs. The
// functions that build problems leave the spectrum in the order of their formulas; it has to be
// sorted before expect_eigenpairs sees it.
struct Problem {
  std::string name;
  Entries a;
  Entries b;  // without rows: the identity
  std::vector<double> spectrum;
};

// Equal edges: most eigenvalues occur three or six times.
Problem poisson(int64_t side) {
  // The sum of three Kronecker products has the sums x + y + z of the line's eigenvalues as its
  // own. For side 2 the line has 1 and 3, so the cube has 3 once, 5 and 7 three times each, and 9
  // once.
  const Entries one = tridiagonal(side, 1, 0), line = tridiagonal(side, 2, -1);
  Problem made{"poisson",
               sum(sum(kronecker(kronecker(line, one), one), kronecker(kronecker(one, line), one)),
                   kronecker(kronecker(one, one), line)),
               {},
               {}};
  const auto values = tridiagonal_spectrum(side, 2, -1);
  for (const double x : values) {
    for (const double y : values) {
      for (const double z : values) made.spectrum.push_back(x + y + z);
    }
  }
  return made;
}

// Finite elements on a square: both matrices are more than a diagonal.
Problem elements(int64_t side) {
  // With K for stiffness and M for mass, A is K x M + M x K and B is M x M in Kronecker products.
  // Dividing by B leaves a sum of two one-dimensional problems, hence the eigenvalues k[i] / m[i]
  // + k[j] / m[j].
  const Entries stiffness = tridiagonal(side, 2, -1), mass = tridiagonal(side, 4, 1);
  Problem made{"elements",
               sum(kronecker(stiffness, mass), kronecker(mass, stiffness)),
               kronecker(mass, mass),
               {}};
  // k[i] and m[i] have to belong to the same eigenvector, which both matrices share. That holds
  // because both lists follow the same index: k ascends while m descends. Sorting either of them
  // here would pair the wrong values.
  const auto k = tridiagonal_spectrum(side, 2, -1), m = tridiagonal_spectrum(side, 4, 1);
  for (int64_t i = 0; i < side; ++i) {
    for (int64_t j = 0; j < side; ++j) made.spectrum.push_back(k[i] / m[i] + k[j] / m[j]);
  }
  return made;
}

// A - shift B, which isn't positive definite.
Problem shifted(Problem problem, double shift) {
  // Needs a problem whose b has rows. With the identity left implicit this loop would add nothing
  // to A, while the spectrum below would still move. The new entries lie at places that A fills
  // already, so they count by addition.
  for (const auto& e : problem.b.entries) {
    problem.a.entries.push_back({e.row, e.column, -shift * e.value});
  }
  for (double& value : problem.spectrum) value -= shift;
  problem.name = "shifted " + problem.name;
  return problem;
}

// A diagonal matrix is its own spectrum, in the order of the rows. value is called twice for each
// row and must give the same number both times. b stays without rows, so the problem is an
// ordinary one.
Problem diagonal(const char* name, int64_t n, const std::function<double(int64_t)>& value) {
  Problem made{name, {n, n, {}}, {}, {}};
  for (int64_t i = 0; i < n; ++i) {
    made.a.entries.push_back({i, i, value(i)});
    made.spectrum.push_back(value(i));
  }
  return made;
}

// Masses that lie in points.
Problem chain(int64_t n) {
  // The roots run 1, 2, 3, 1, ... and the masses are their squares 1, 4, 9. The masses are built
  // as the matrix of a diagonal problem first and moved to b below.
  const auto root = [](int64_t i) { return double(1 + i % 3); };
  Problem made = diagonal("chain", n, [&](int64_t i) { return root(i) * root(i); });
  made.b = std::exchange(made.a, tridiagonal(n, 3, -1));
  // Scales the tridiagonal matrix T to D T D, D being the diagonal of roots. As B is D D, setting
  // y = D x turns A x = value B x into T y = value y, so the pair has the spectrum of T. Between
  // rows 1 and 2 the entry becomes -1 * 2 * 3 = -6.
  for (auto& e : made.a.entries) e.value *= root(e.row) * root(e.column);
  made.spectrum = tridiagonal_spectrum(n, 3, -1);
  return made;
}

Entries ring_entries(int64_t count, int64_t length, double diagonal, double beside) {
  Entries made{count * length, count * length, {}};
  for (int64_t i = 0; i < made.rows; ++i) {
    // ring is the first node of the ring that i lies in, and next wraps round to it. With length
    // 8, node 15 has ring 8 and next 8 + 16 % 8 = 8. Each node adds the edge to its successor in
    // both directions, so the matrix is symmetric.
    const int64_t ring = i / length * length, next = ring + (i + 1) % length;
    made.entries.insert(made.entries.end(),
                        {{i, i, diagonal}, {i, next, beside}, {next, i, beside}});
  }
  return made;
}
// Graphs that nothing connects: each eigenvalue occurs once or twice as often as there are rings.
Problem rings(int64_t count, int64_t length) {
  // Every ring brings 2 - 2 cos(2 pi k / length) for k from 0 to length - 1, where k and length -
  // k give the same value. With length 8, 0 and 4 occur once per ring and the three values between
  // them twice.
  Problem made{"rings", ring_entries(count, length, 2, -1), {}, {}};
  for (int64_t i = 0; i < made.a.rows; ++i) {
    made.spectrum.push_back(2 - 2 * std::cos(2 * M_PI * double(i % length) / double(length)));
  }
  return made;
}
// The same with masses along the edges.
Problem heavy_rings(int64_t count, int64_t length) {
  Problem made = rings(count, length);
  made.name = "heavy rings";
  made.b = ring_entries(count, length, 4, 1);
  // Both matrices are built from the same edges: where A has the eigenvalue 2 - c, B has 4 + c,
  // which is 6 minus the first. The values lie between 0 and 4, so the divisor stays at 2 or more;
  // 4 becomes 4 / 2 = 2.
  for (double& value : made.spectrum) value /= 6 - value;
  return made;
}
// Springs of 0.1 and 0.7 in turn, in rings that nothing holds. Rounded, 0.8 isn't their sum: what
// should be 0 is then a small number.
Problem free_springs(int64_t count, int64_t length) {
  constexpr double kSoft = 0.1, kStiff = 0.7;
  // The edges start as zeros and get their stiffness in the loop below, since ring_entries knows
  // just one value for all of them. Each node touches one soft and one stiff spring, so the
  // diagonal is their sum throughout.
  Problem made{"free springs", ring_entries(count, length, kSoft + kStiff, 0), {}, {}};
  for (auto& e : made.a.entries) {
    if (e.row == e.column) continue;
    // Finds the node where the edge starts, whichever of its two entries this is, so that both get
    // the same value. With length 10, row 9 and column 0 give 10 % 10 == 0, so the edge starts at
    // 9 and is stiff. length must be even, or the springs wouldn't alternate where a ring closes.
    const int64_t first = (e.row + 1) % length == e.column % length ? e.row : e.column;
    e.value = first % 2 ? -kStiff : -kSoft;
  }
  // Two nodes make one cell, and i % length / 2 is the cell's number. Each cell gives a pair, the
  // diagonal minus and plus root. In cell 0 the cosine is 1 and root is 0.1 + 0.7, which makes the
  // pair 0 and 1.6.
  for (int64_t i = 0; i < made.a.rows; ++i) {
    const double turn = 4 * M_PI * double(i % length / 2) / double(length);
    const double root =
        std::sqrt(kSoft * kSoft + kStiff * kStiff + 2 * kSoft * kStiff * std::cos(turn));
    made.spectrum.push_back(kSoft + kStiff + (i % 2 ? root : -root));
  }
  return made;
}

// Built once and shared by the tests, each spectrum ascending. Several tests take front() and
// count on poisson(10): no mass matrix, positive eigenvalues, 1000 rows. "few values" has just -1,
// 0, 1 and 2, as i % 40 / 12 is an integer from 0 to 3. The last two problems have 8 rows and 1
// row, fewer than most cases ask for.
const std::vector<Problem>& problems() {
  static const std::vector<Problem> all = [] {
    std::vector<Problem> made{
        poisson(10),
        elements(12),
        shifted(elements(12), 3),
        chain(100),
        diagonal("identity", 300, [](int64_t) { return 1; }),
        diagonal("zero", 50, [](int64_t) { return 0; }),
        diagonal("few values", 900, [](int64_t i) { return double(i % 40 / 12) - 1; }),
        diagonal("large values and 0", 200, [](int64_t i) { return 1e15 * double(i % 7); }),
        rings(60, 8),
        heavy_rings(60, 8),
        free_springs(12, 10),
        diagonal("far apart", 700,
                 [](int64_t i) { return i % 100 == 7 ? 20 + i / 9 : 1 + double(i) / 700; }),
        poisson(2),
        diagonal("one row", 1, [](int64_t) { return -3; })};
    for (Problem& problem : made) std::sort(problem.spectrum.begin(), problem.spectrum.end());
    return made;
  }();
  return all;
}

// Rounds each value to T, so a test in single precision works with the rounded matrix while its
// spectrum stays that of the exact one. A matrix without rows stays without rows, which the tests
// use to tell that there is no mass matrix.
template <class T>
Triplets<T> narrowed(const Entries& a) {
  Triplets<T> made{a.rows, a.columns, {}};
  for (const auto& e : a.entries) made.entries.push_back({e.row, e.column, T(e.value)});
  return made;
}

// Of each pair of entries only one; what else the descriptor leaves out is there, and wrong.
template <class T>
Triplets<T> triangle(Triplets<T> a, bool lower) {
  // Entries outside the kept triangle become 77 and aren't removed, so a routine that reads them
  // gets another spectrum. The diagonal stays as it is in both cases.
  for (auto& e : a.entries) {
    if (lower ? e.column > e.row : e.column < e.row) e.value = T(77);
  }
  return a;
}

// ---- Calls and checks

template <class T>
constexpr int kExactness = sizeof(T) == 4 ? 5 : 11;

// The arguments that the routines write to, fresh for a call. Vectors lie one after another, n
// values each, so vector i starts at i * n. Values and residuals have room for count numbers even
// where the matrix has fewer rows and fewer are found.
template <class T, class I>
struct Result {
  // The tests below use these places: 1 is the number of digits wanted, 2 the method, 3 the size
  // of the basis, 4 the limit of steps, where 0 is replaced by a default, 6 whether vectors are
  // wanted, and 9 the code of how the search ended. The -77 in place 9 shows whether a call wrote
  // there.
  I params[10] = {0, kExactness<T>, 0, 0, 0, 0, 1, 0, 0, -77};
  // No valid count, so a call that succeeds without setting it is noticed.
  I found = -77;
  Guarded<T> values, vectors, residuals;

  Result(int64_t n, int64_t count) : values(count), vectors(n * count), residuals(count) {}
};

// The matrix times x, straight from the entries and independent of the library's own product. Sums
// are kept in Wide<T> and turned into double at the end. Entries at the same place add up, and
// rows without entries give 0.
template <class T>
std::vector<double> times(const Triplets<T>& a, const T* x) {
  std::vector<Wide<T>> y(a.rows);
  for (const auto& e : a.entries) y[e.row] += widen(e.value) * widen(x[e.column]);
  return {y.begin(), y.end()};
}
// y can be a pointer to any type that converts to double, so raw result vectors can be passed
// without a copy. It must have at least as many elements as x, whose size sets the length.
double product(const std::vector<double>& x, const auto* y) {
  double sum = 0;
  for (size_t i = 0; i < x.size(); ++i) sum += x[i] * double(y[i]);
  return sum;
}

// Whether these are the eigenvalues from one end, with vectors of length 1 at right angles.
template <class T, class I>
void expect_eigenpairs(const Problem& problem, bool largest, int64_t count,
                       const Result<T, I>& result) {
  const auto& spectrum = problem.spectrum;
  const int64_t n = int64_t(spectrum.size());
  // Relies on the spectrum being sorted: the largest magnitude is then at one of the two ends. For
  // a matrix of zeros it is 0, so the tolerance is 0 as well and values and residuals have to be
  // exactly 0.
  const double size = std::max(std::abs(spectrum.front()), std::abs(spectrum.back()));
  // One digit less than what was asked for: 1e-4 in single precision and 1e-10 in double.
  // tolerance is that times the largest eigenvalue, so small eigenvalues are checked absolutely
  // and not by their own size.
  const double accuracy = std::pow(10, 1 - kExactness<T>), tolerance = accuracy * size;
  // Where more are wanted than the matrix has rows, all of them are expected: 20 wanted of 8 must
  // give found = 8.
  count = std::min(count, n);
  ASSERT_EQ(result.found, count);
  const auto a = narrowed<T>(problem.a);
  const auto b =
      narrowed<T>(problem.b.rows ? problem.b : diagonal("", n, [](int64_t) { return 1; }).a);
  for (int64_t i = 0; i < count; ++i) {
    // Results ascend at either end. For the largest, the last count values of the spectrum are
    // compared: with n = 100 and count = 20, result 0 belongs to spectrum[80] and result 19 to
    // spectrum[99].
    EXPECT_NEAR(double(result.values[i]), spectrum[largest ? n - count + i : i], tolerance) << i;
    const T* const x = &result.vectors[i * n];
    const auto ax = times(a, x), bx = times(b, x);
    double left = 0;
    // Takes the largest component of A x - value B x. This judges a vector even where an
    // eigenvalue occurs several times and its vectors aren't determined one by one.
    for (int64_t j = 0; j < n; ++j) {
      left = std::max(left, std::abs(ax[j] - double(result.values[i]) * bx[j]));
    }
    EXPECT_LE(left, 2 * tolerance) << i;
    // Lengths and angles are measured with B, the identity for ordinary problems. Together with
    // the residual this proves the multiplicity: one vector returned twice for a repeated
    // eigenvalue would pass every check above, but give 1 here instead of 0.
    for (int64_t j = 0; j <= i; ++j) {
      ASSERT_NEAR(product(bx, &result.vectors[j * n]), i == j, 50 * accuracy) << i << ' ' << j;
    }
  }
}

// ---- Tests

TYPED_TEST(SparseEigenTest, FindsEveryEigenvalueAsOftenAsItOccurs) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  for (const Problem& problem : problems()) {
    // For ordinary problems b has no rows, and mass is then made from a just to have a valid
    // matrix; the branch on b.rows below leaves it unused. lower and upper also differ in their
    // index base.
    const auto a = narrowed<T>(problem.a), b = narrowed<T>(problem.b);
    const Stored<T, I> whole(a, 'r', 0), mass(b.rows ? b : a, 'r', 0),
        lower(triangle(a, true), 'r', 1), upper(triangle(a, false), 'r', 0, 2);
    for (const bool largest : {false, true}) {
      const char* const which = largest ? "L" : "S";
      // The second method counts them besides, and with a large basis vectors come in blocks.
      const struct {
        I count, method, basis;
      } cases[] = {{1, 0, 0}, {20, 0, 0}, {45, 2, 0}, {30, 0, 300}};
      for (const auto& c : cases) {
        // The width of the integers makes no difference to the iteration.
        if (sizeof(I) == 8 && c.count > 1) continue;
        const I count = c.count, method = c.method;
        SCOPED_TRACE(testing::Message() << problem.name << ' ' << which << ' ' << count << ' '
                                        << method << ' ' << c.basis);
        Result<T, I> result(a.rows, count);
        result.params[2] = method;
        result.params[3] = c.basis;
        // Runs after each call. The 0 in place 4 must have turned into the method's default limit,
        // 10000 or 60, and the second method must leave place 9 alone. The assertion on status
        // returns from this lambda and not from the test.
        const auto check = [&](int32_t status) {
          ASSERT_EQ(status, 0);
          EXPECT_EQ(result.params[4], method == 0 ? 10000 : 60);
          EXPECT_EQ(result.params[9], method == 0 ? 0 : -77);
          expect_eigenpairs(problem, largest, count, result);
        };
        // All calls for one case share result, so a later one starts with the parameters and
        // vectors that the one before left.
        const auto find = [&](const Stored<T, I>& handle, const sparse_descr& descr) {
          check(Routines<T, I>::ev(which, result.params, handle, descr, count, &result.found,
                                   result.values.data(), result.vectors.data(),
                                   result.residuals.data()));
        };
        if (b.rows) {
          check(Routines<T, I>::gv(which, result.params, whole, kAsGeneral, mass, kAsGeneral, count,
                                   &result.found, result.values.data(), result.vectors.data(),
                                   result.residuals.data()));
        } else {
          find(whole, kAsGeneral);
          // The other ways to store and describe the matrix are tried with one eigenvalue only, to
          // save time. In upper the entries below the diagonal were set to 77, and still the same
          // spectrum is expected when it is described as general: the upper triangle has to
          // decide.
          if (count > 1) continue;
          find(upper, kAsGeneral);
          find(upper, kGeneralWithOnes);  // which say nothing of a general matrix
          find(upper, kAsUpper);
          find(lower, kAsLower);
        }
      }
    }
  }
}

// The lowest eigenvalues are so small beside the highest ones that products alone leave too large
// residuals.
TEST(SparseEigenInverseTest, FindsSmallEigenvaluesExactly) {
  // The least eigenvalue is about (pi / 3001)^2, or 1.1e-6, and the greatest nearly 4. With 11
  // digits the tolerance is about 4e-10, small enough to tell the lowest ones apart from 0 and
  // from each other.
  constexpr int64_t kRows = 3000, kCount = 5;
  Problem problem{"line", tridiagonal(kRows, 2, -1), {}, tridiagonal_spectrum(kRows, 2, -1)};
  std::sort(problem.spectrum.begin(), problem.spectrum.end());
  const Stored<double, int32_t> a(problem.a, 'r', 0);
  for (const bool largest : {false, true}) {
    SCOPED_TRACE(largest);
    Result<double, int32_t> result(kRows, kCount);
    ASSERT_EQ(
        dod_sparse_d_ev_i4(largest ? "L" : "S", result.params, a, kAsGeneral, kCount, &result.found,
                           result.values.data(), result.vectors.data(), result.residuals.data()),
        0);
    EXPECT_EQ(result.params[9], 0);
    expect_eigenpairs(problem, largest, kCount, result);
  }

  // The squares of singular values differ even more.
  constexpr int64_t kSide = 60;
  // A grid of 60 by 60 points. The matrix is symmetric and positive definite, so its singular
  // values are its eigenvalues. The least is about 0.0053 and the greatest nearly 8; squared, they
  // are more than two million times apart.
  const Entries one = tridiagonal(kSide, 1, 0), line = tridiagonal(kSide, 2, -1);
  const Stored<double, int32_t> grid(sum(kronecker(line, one), kronecker(one, line)), 'r', 0);
  Result<double, int32_t> result(kSide * kSide, kCount);
  result.params[1] = 10;
  ASSERT_EQ(dod_sparse_d_svd_i4("S", "R", result.params, grid, kAsGeneral, kCount, &result.found,
                                result.values.data(), nullptr, result.vectors.data(),
                                result.residuals.data()),
            0);
  EXPECT_EQ(result.params[9], 0);
  // front() is the least one because beside is negative. The grid's least value is twice that of
  // the line, and it is checked relative to itself, to nine digits.
  const double least = 2 * tridiagonal_spectrum(kSide, 2, -1).front();
  EXPECT_NEAR(result.values[0], least, 1e-9 * least);
}

// Where each node has neighbours far away, a factor is nearly full, while a search soon ends.
TEST(SparseEigenInverseTest, LeavesNetworksUnfactored) {
  constexpr int64_t kRows = 12'000;
  // Starts from the identity, to which each link adds 1 on both diagonals and -1 on both sides. A
  // link contributes nothing to a row's sum, so A times a vector of ones is that vector again. If
  // a link ends where it starts, its four entries cancel.
  Entries network = tridiagonal(kRows, 1, 0);
  const auto link = [&](int64_t i, int64_t j) {
    network.entries.insert(network.entries.end(), {{i, i, 1}, {j, j, 1}, {i, j, -1}, {j, i, -1}});
  };
  for (int64_t i = 0; i < kRows; ++i) {
    // Multiplying by 59, 601 or 1777 modulo the number of rows scatters the neighbours over the
    // whole matrix, so no ordering keeps them close together. Node 1 is linked to 8, 66, 608 and
    // 1784.
    for (const int64_t factor : {1, 59, 601, 1777}) link(i, (factor * i + 7) % kRows);
  }
  const Stored<double, int32_t> a(network, 'r', 0), b(tridiagonal(kRows, 4, 1), 'r', 0);
  Result<double, int32_t> result(kRows, 3);
  result.params[1] = 6;
  // Has to come right before the call, so that the count of dtrsm below is that of this search
  // alone.
  reset_kernel_calls();
  ASSERT_EQ(
      dod_sparse_d_gv_i4("S", result.params, a, kAsGeneral, b, kAsGeneral, 3, &result.found,
                         result.values.data(), result.vectors.data(), result.residuals.data()),
      0);
  EXPECT_EQ(result.params[9], 0);
  // The vector of ones has A x = x, and rows of B sum to 4 + 1 + 1 = 6 except for the first and
  // last, so the lowest eigenvalue is close to 1 / 6.
  EXPECT_NEAR(result.values[0], 1. / 6, 1e-3);
  EXPECT_EQ(kernel_calls("dtrsm").count, 0);  // which wide panels take
}

// What is tiny beside the largest eigenvalue isn't 0, and has digits. Where vectors haven't enough
// of them, that is said.
TYPED_TEST(SparseEigenTest, TellsSmallEigenvaluesFromZero) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  constexpr int64_t kSide = 12;
  // A penalty on the diagonal holds the points at the border.
  const auto grid = [](double penalty) {
    const Entries one = tridiagonal(kSide + 2, 1, 0), line = tridiagonal(kSide + 2, 2, -1);
    Problem made{"grid", sum(kronecker(line, one), kronecker(one, line)), {}, {}};
    for (auto& e : made.a.entries) {
      // Recovers the two coordinates from the row, as kronecker numbers them. Both terms of the
      // sum have an entry on each diagonal place, so a border point ends up with twice the
      // penalty, which does no harm as it need only be large.
      const int64_t i = e.row / (kSide + 2), j = e.row % (kSide + 2);
      const bool at_border = i == 0 || j == 0 || i > kSide || j > kSide;
      if (at_border && e.row == e.column) e.value = penalty;
    }
    const auto values = tridiagonal_spectrum(kSide, 2, -1);
    for (const double x : values) {
      for (const double y : values) made.spectrum.push_back(x + y);
    }
    return made;
  };
  // The reciprocal of the rounding unit. Penalties range from a hundredth of it to ten thousand
  // times as much, so the wanted eigenvalues lie above, near and far below the rounding errors of
  // the largest one.
  constexpr double kUnit = 1 / std::numeric_limits<T>::epsilon();
  Problem cases[] = {rings(1, 2000), grid(kUnit / 100), grid(10 * kUnit), grid(1e4 * kUnit)};
  for (Problem& problem : cases) {
    std::sort(problem.spectrum.begin(), problem.spectrum.end());
    const Stored<T, I> a(narrowed<T>(problem.a), 'r', 0);
    for (const I method : {1, 2}) {
      SCOPED_TRACE(testing::Message() << problem.name << ' ' << &problem - cases << ' ' << method);
      Result<T, I> result(problem.a.rows, 3);
      result.params[1] = 4;
      result.params[2] = method;
      // No vectors are asked for, and just the values are compared below.
      result.params[6] = 0;
      ASSERT_EQ((Routines<T, I>::ev("S", result.params, a, kAsGeneral, 3, &result.found,
                                    result.values.data(), result.vectors.data(),
                                    result.residuals.data())),
                0);
      EXPECT_EQ(result.params[9], method == 1 ? 0 : -77);
      for (int i = 0; i < 3; ++i) {
        const double expected = problem.spectrum[i];
        // The absolute part is for the ring, whose least eigenvalue is 0. Its next one is about
        // 9.9e-6 and occurs twice, so 1e-8 still tells it from 0.
        EXPECT_NEAR(double(result.values[i]), expected, 1e-3 * expected + 1e-8) << i;
      }
    }
  }
}

// Kilograms or tons: the eigenvalues are the same, and as exact.
TYPED_TEST(SparseEigenTest, TakesPairsInAnyUnits) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  for (const Problem& problem : {elements(12), chain(100)}) {
    for (const double unit : {1e-6, 1., 1e6}) {
      SCOPED_TRACE(testing::Message() << problem.name << ' ' << unit);
      Entries a = problem.a, b = problem.b;
      // Both matrices get the same factor, which cancels in A x = value B x. A threshold that is
      // fixed inside the solver, and not relative to the matrices, would show up for 1e-6 or 1e6.
      for (auto* const entries : {&a.entries, &b.entries}) {
        for (auto& e : *entries) e.value *= unit;
      }
      const Stored<T, I> stiffness(narrowed<T>(a), 'r', 0), mass(narrowed<T>(b), 'r', 0);
      Result<T, I> result(a.rows, 3);
      ASSERT_EQ((Routines<T, I>::gv("S", result.params, stiffness, kAsGeneral, mass, kAsGeneral, 3,
                                    &result.found, result.values.data(), result.vectors.data(),
                                    result.residuals.data())),
                0);
      EXPECT_EQ(result.params[9], 0);
      // These problems are built afresh and not taken from problems(), so their spectra aren't
      // sorted and the least has to be searched for.
      const double least = *std::min_element(problem.spectrum.begin(), problem.spectrum.end());
      EXPECT_NEAR(double(result.values[0]), least, 1e-3 * least);
      // The bound is the same for each unit, so the residuals must be relative to the size of the
      // matrices.
      EXPECT_LE(double(result.residuals[0]), std::pow(10, 1 - kExactness<T>));
    }
  }
}

// The differences between neighbours in a row of points: n squared singular values are those of a
// tridiagonal matrix, and the left side has zeros besides.
TYPED_TEST(SparseEigenTest, FindsSingularValuesOfEitherSide) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  constexpr int64_t kPoints = 60, kCount = 7;
  // Column i has 1 in row i and -1 in row i + 1. The transpose times the matrix therefore has 2 on
  // the diagonal and -1 beside it, and its eigenvalues are the squares used below.
  Triplets<T> a{kPoints + 1, kPoints, {}};
  for (int64_t i = 0; i < kPoints; ++i) {
    a.entries.push_back({i, i, T(1)});
    a.entries.push_back({i + 1, i, T(-1)});
  }
  auto squares = tridiagonal_spectrum(kPoints, 2, -1);
  std::sort(squares.begin(), squares.end());
  const Stored<T, I> rows(a, 'r', 1);
  // Blocks of 2 need an even number of rows, so 61 becomes 62 with a last row that is empty. This
  // adds one more singular value of 0 on the left side.
  Blocks<T, I> blocks({kPoints + 2, kPoints, a.entries}, 2, 0, true);
  const auto in_blocks = with_blocks(blocks, 0, true);
  for (sparse_handle* const handle : {static_cast<sparse_handle*>(rows), in_blocks.get()}) {
    for (const bool left : {false, true}) {
      for (const bool largest : {false, true}) {
        SCOPED_TRACE(testing::Message() << (handle == rows) << left << largest);
        const int64_t m = handle == rows ? a.rows : a.rows + 1, n = left ? m : a.columns;
        Result<T, I> result(n, kCount);
        T* const x = result.vectors.data();
        ASSERT_EQ(
            (Routines<T, I>::svd(largest ? "L" : "S", left ? "L" : "R", result.params, handle,
                                 kAsGeneral, kCount, &result.found, result.values.data(),
                                 left ? x : nullptr, left ? nullptr : x, result.residuals.data())),
            0);
        ASSERT_EQ(result.found, kCount);
        EXPECT_EQ(result.params[9], 0);
        // The left side has 61 or 62 values but just 60 that aren't 0. With 62, the smallest
        // results 0 and 1 are zeros and result 2 belongs to squares[0]; for the largest, the
        // places 53 to 59 are meant.
        const int64_t zeros = n - kPoints;
        for (int64_t i = 0; i < kCount; ++i) {
          const int64_t place = largest ? kPoints - kCount + i : i - zeros;
          const double square = place < 0 ? 0 : squares[place];
          // Compares squares, since the error of a singular value near 0 can be about the root of
          // the error in its square.
          EXPECT_NEAR(double(result.values[i]) * double(result.values[i]), square,
                      10 * std::pow(10, 1 - kExactness<T>));
          // The product with the other side is as long as the singular value.
          std::vector<double> y(left ? a.columns : a.rows);
          for (const auto& e : a.entries) {
            y[left ? e.column : e.row] +=
                double(e.value) * double(x[i * n + (left ? e.row : e.column)]);
          }
          EXPECT_NEAR(product(y, y.data()), square, 10 * std::pow(10, 1 - kExactness<T>));
        }
      }
    }
  }
}

// Of a rectangular matrix, too, the diagonal may count alone; but it can't be symmetric.
TYPED_TEST(SparseEigenTest, TakesRectangularMatricesAsDescribed) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  // tall is the transpose of wide. Their diagonals are 3, 2 and a place without entry, while 8 and
  // 7 lie beside it and would change the singular values if they counted.
  const Triplets<T> wide{3, 5, {{0, 0, T(3)}, {0, 3, T(8)}, {1, 1, T(2)}, {2, 0, T(7)}}},
      tall{5, 3, {{0, 0, T(3)}, {3, 0, T(8)}, {1, 1, T(2)}, {0, 2, T(7)}}};
  for (const Triplets<T>* const a : {&wide, &tall}) {
    const Stored<T, I> handle(*a, 'r', 0);
    for (const bool left : {false, true}) {
      const int64_t n = left ? a->rows : a->columns;
      Result<T, I> result(n, 2);
      const auto find = [&](uint32_t type) {
        T* const x = result.vectors.data();
        return Routines<T, I>::svd("L", left ? "L" : "R", result.params, handle,
                                   {type, kUpper, kStored}, 2, &result.found, result.values.data(),
                                   left ? x : nullptr, left ? nullptr : x, result.residuals.data());
      };
      EXPECT_EQ(find(DOD_SPARSE_SYMMETRIC), 3);
      EXPECT_EQ(find(DOD_SPARSE_HERMITIAN), 3);
      ASSERT_EQ(find(DOD_SPARSE_DIAGONAL), 0);
      for (int i = 0; i < 2; ++i) {
        EXPECT_NEAR(double(result.values[i]), 2 + i, 1e-4);
        // Of a diagonal matrix the vectors are unit vectors. Values ascend, so 2 comes first and
        // has its 1 at place 1, and 3 has it at place 0. The sign is free.
        EXPECT_NEAR(std::abs(double(result.vectors[i * n + 1 - i])), 1, 1e-4);
      }
    }
  }
}

// The search meets the squares of singular values. What is left of these has to be right, or to be
// reported.
TYPED_TEST(SparseEigenTest, KnowsWhenSquaresDrown) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  constexpr int64_t kRows = 50;
  // The square of far overflows in T and that of 1 / far vanishes, so the matrix has to be scaled
  // before it is squared. The square of small is a ninth of the rounding unit and is lost beside
  // squares of up to 3.9.
  const double far = std::pow(double(std::numeric_limits<T>::max()), 0.6),
               small = std::sqrt(double(std::numeric_limits<T>::epsilon())) / 3;
  // An exact 0 or a moderate value must come out with code 0. For small, the first method succeeds
  // but reports -4, and the second one fails with status 5 and leaves place 9 untouched.
  const struct {
    double first, unit;  // the smallest singular value beside the others, and what all are times
    I method;
    int32_t status, code;
  } cases[] = {{0.5, far, 1, 0, 0},  {0.5, 1 / far, 1, 0, 0},    {0, 1, 1, 0, 0},
               {small, 1, 1, 0, -4}, {small, 1 / far, 1, 0, -4}, {small, 1, 2, 5, -77}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const auto value = [&](int64_t i) { return i ? 1 + double(i) / kRows : c.first; };
    Triplets<T> a{kRows, kRows, {}};
    for (int64_t i = 0; i < kRows; ++i) a.entries.push_back({i, i, T(value(i) * c.unit)});
    const Stored<T, I> handle(a, 'r', 0);
    Result<T, I> result(kRows, 2);
    result.params[2] = c.method;
    EXPECT_EQ((Routines<T, I>::svd("S", "R", result.params, handle, kAsGeneral, 2, &result.found,
                                   result.values.data(), nullptr, result.vectors.data(),
                                   result.residuals.data())),
              c.status);
    EXPECT_EQ(result.params[9], c.code);
    if (c.status) continue;
    for (int64_t i = 0; i < 2; ++i) {
      // Divides by the unit before comparing, so one tolerance serves all scales. Where -4 was
      // reported the value may be off by ten times small, which is all that the squares can tell.
      EXPECT_NEAR(double(result.values[i]) / c.unit, value(i), c.code ? 10 * small : 1e-4) << i;
    }
  }
}

// Some tables have equal columns, and others in units of their own. Rounding errors then lengthen
// what belongs to a singular value of 0.
TYPED_TEST(SparseEigenTest, FindsSingularValuesOfDependentColumns) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  constexpr int64_t kRows = 50, kColumns = 8;
  // The smallest unit among the columns. Its square, 1e-4 or 1e-10, is still well above the
  // rounding unit of T, so the columns in small units can be told from a true 0.
  const double least = sizeof(T) == 4 ? 1e-2 : 1e-5;
  Triplets<T> a{kRows, kColumns, {}};
  for (int64_t i = 0; i < kRows; ++i) {
    for (int64_t j = 0; j < kColumns; ++j) {
      // Columns 6 and 7 both get k = 6 and are equal, so exactly one singular value has to be 0.
      // The units fall from 1 in column 0 to least in column 6.
      const int64_t k = std::min(j, kColumns - 2);
      const double unit = std::pow(least, double(k) / double(kColumns - 2));
      a.entries.push_back({i, j, T(unit * double(i * (i + k + 1) % 7 - 3))});
    }
  }
  const Stored<T, I> handle(a, 'r', 0);
  for (const char* const which : {"S", "L"}) {
    for (const I method : {1, 2}) {
      SCOPED_TRACE(testing::Message() << which << ' ' << method);
      // All eight values are wanted, so "S" and "L" must both give the whole set in ascending
      // order: first the one that stands for 0, then the least true one.
      Result<T, I> result(kColumns, kColumns);
      result.params[1] = sizeof(T) == 4 ? 3 : 4;
      result.params[2] = method;
      ASSERT_EQ((Routines<T, I>::svd(which, "R", result.params, handle, kAsGeneral, kColumns,
                                     &result.found, result.values.data(), nullptr,
                                     result.vectors.data(), result.residuals.data())),
                0);
      EXPECT_EQ(result.params[9], method == 1 ? 0 : -77);
      EXPECT_LE(double(result.values[0]), 0.1 * least);
      EXPECT_GE(double(result.values[1]), least);
    }
  }
}

TYPED_TEST(SparseEigenTest, TellsHowItEnded) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const Problem& problem = problems().front();
  const Stored<T, I> a(narrowed<T>(problem.a), 'r', 0);
  constexpr I kMost = std::numeric_limits<I>::max();
  // Each case gives the parameters, then the code and limit expected after the call. Code -1 means
  // that the limit came first, and -4 that 30 digits can't be reached; the latter is reported with
  // vectors or with places 7 and 8 set, and not without them. A limit of 0 becomes the default and
  // others stay as given. The call returns 0 in all cases.
  const struct {
    const char* name;
    I params[10];
    I code, limit;
    bool has_vectors;
  } cases[] = {{"converges", {0, 4, 0, 0, 0, 0, 1, 0, 0}, 0, 10000, true},
               {"without vectors", {0, 4, 1, 0, 500, 0, 0, 0, 0}, 0, 500, false},
               {"without a cycle", {0, 4, 0, 0, -1, 0, 1, 0, 0}, -1, -1, true},
               {"without restarts", {0, 4, 0, 22, 1, 0, 1, 0, 0}, -1, 1, true},
               {"with a small basis", {0, 4, 0, 3, 0, 0, 1, 0, 0}, 0, 10000, true},
               {"beyond rounding", {0, 30, 0, 0, 0, 0, 1, 0, 0}, -4, 10000, true},
               {"beyond rounding, checked", {0, 30, 0, 0, 0, 0, 0, 1, 1}, -4, 10000, false},
               {"beyond rounding, unchecked", {0, 30, 0, 0, 0, 0, 0, 0, 0}, 0, 10000, false},
               {"second method", {0, 4, 2, 0, 0, 0, 0, 0, 0, -77}, -77, 60, true},
               {"as long as it takes", {0, 4, 2, 0, kMost, 0, 0, 0, 0, -77}, -77, kMost, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Result<T, I> result(problem.a.rows, 10);
    std::copy_n(c.params, 10, result.params);
    // A mark that no vector of length 1 can contain, so a changed value shows that vectors were
    // written.
    result.vectors[0] = T(5);
    ASSERT_EQ(
        (Routines<T, I>::ev("S", result.params, a, kAsGeneral, 10, &result.found,
                            result.values.data(), result.vectors.data(), result.residuals.data())),
        0);
    EXPECT_EQ(result.found, 10);
    EXPECT_EQ(result.params[9], c.code);
    EXPECT_EQ(result.params[4], c.limit);
    EXPECT_EQ(result.vectors[0] != T(5), c.has_vectors);
    // A search that was stopped by its limit returns values that needn't be right yet, so these
    // aren't compared.
    if (c.code != -1) {
      for (int i = 0; i < 10; ++i) {
        EXPECT_NEAR(double(result.values[i]), problem.spectrum[i], 1e-3 * problem.spectrum[i]);
      }
    }
  }
}

TYPED_TEST(SparseEigenTest, ChecksItsArguments) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Eigen = Routines<T, I>;
  // Six rows, so that blocks of 2 and of 3 both fit.
  const auto a = narrowed<T>(tridiagonal(6, 2, -1));
  // indefinite has the eigenvalue 1 - 2 cos(pi / 7), about -0.8, and so can't serve as B. wide has
  // the singular values 1 and 2, which the last part of the test uses.
  const Stored<T, I> rows(a, 'r', 0), from_1(a, 'r', 1), columns(a, 'c', 0), listed(a, 'o', 0),
      smaller(narrowed<T>(tridiagonal(5, 2, -1)), 'r', 0),
      indefinite(narrowed<T>(tridiagonal(6, 1, -1)), 'r', 0),
      wide(Triplets<T>{2, 3, {{0, 0, T(1)}, {1, 2, T(2)}}}, 'r', 0);
  Blocks<T, I> by_two(a, 2, 0, true), by_three(a, 3, 0, true), turned(a, 2, 0, false);
  const auto two = with_blocks(by_two, 0, true), three = with_blocks(by_three, 0, true),
             other = with_blocks(turned, 0, false);
  const Stored<std::complex<T>, I> complex({1, 1, {{0, 0, T(1)}}}, 'r', 0);
  std::vector<Triplet<T>> nothing;
  sparse_handle* places = nullptr;
  Compressed<T, I> arrays(a, false, 0);
  // Makes a handle that knows the places of its entries but has no values. The ends of the rows
  // are the starts shifted by one, so a single array serves for both.
  ASSERT_EQ((Create<T, I>::csr(&places, 0, 6, 6, arrays.pntrb.data(), arrays.pntrb.data() + 1,
                               arrays.indx.data(), nullptr)),
            0);
  const OwnedHandle<I> without_values(places);

  const sparse_descr triangular{kTriangular, kLower, kStored}, unknown{21, 39, 50};
  const struct {
    const char* which;
    const sparse_handle* a;
    sparse_descr descr;
    I wanted;
    int32_t status;
  } cases[] = {{"s", rows, kAsGeneral, 2, 3},      {"X", rows, kAsGeneral, 2, 3},
               {"S", nullptr, kAsGeneral, 2, 1},   {"S", columns, kAsGeneral, 2, 6},
               {"S", listed, kAsGeneral, 2, 6},    {"S", wide, kAsGeneral, 2, 3},
               {"S", rows, triangular, 2, 6},      {"S", rows, unknown, 2, 3},
               {"S", rows, kAsGeneral, 0, 3},      {"S", rows, kAsGeneral, -1, 3},
               {"S", complex, kAsGeneral, 1, 3},   {"S", without_values.get(), kAsGeneral, 2, 5},
               {"S", two.get(), kAsGeneral, 2, 0}, {"S", other.get(), kAsGeneral, 2, 6}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Result<T, I> result(6, 2);
    EXPECT_EQ(Eigen::ev(c.which, result.params, c.a, c.descr, c.wanted, &result.found,
                        result.values.data(), result.vectors.data(), result.residuals.data()),
              c.status);
    // A refused call must leave the parameters alone: the 0 isn't replaced by the default limit.
    if (c.status) EXPECT_EQ(result.params[4], 0);
  }

  // The two matrices must agree in size, index base, storage and descriptor. A mismatch of size or
  // of block size gives 3, the others give 6, as does a B that isn't positive definite.
  const struct {
    const sparse_handle *a, *b;
    sparse_descr descr_a, descr_b;
    int32_t status;
  } pairs[] = {{rows, rows, kAsGeneral, kAsGeneral, 0},
               {rows, rows, kAsUpper, kAsLower, 6},
               {rows, rows, kAsUpper, kAsGeneral, 6},
               {rows, from_1, kAsGeneral, kAsGeneral, 6},
               {rows, smaller, kAsGeneral, kAsGeneral, 3},
               {rows, two.get(), kAsGeneral, kAsGeneral, 6},
               {two.get(), three.get(), kAsGeneral, kAsGeneral, 3},
               {two.get(), two.get(), kAsUpper, kAsUpper, 0},
               {rows, indefinite, kAsGeneral, kAsGeneral, 6},
               {rows, nullptr, kAsGeneral, kAsGeneral, 1}};
  for (const auto& c : pairs) {
    SCOPED_TRACE(&c - pairs);
    Result<T, I> result(6, 2);
    EXPECT_EQ(Eigen::gv("S", result.params, c.a, c.descr_a, c.b, c.descr_b, 2, &result.found,
                        result.values.data(), result.vectors.data(), result.residuals.data()),
              c.status);
    // Every eigenvalue of a matrix beside itself is 1.
    if (!c.status) EXPECT_NEAR(double(result.values[1]), 1, 1e-4);
  }

  // The smallest is what a letter that isn't known means, but not to the second method.
  for (const I method : {1, 2}) {
    Result<T, I> result(2, 1);
    result.params[2] = method;
    EXPECT_EQ(
        Eigen::svd("X", "L", result.params, wide, kAsGeneral, 1, &result.found,
                   result.values.data(), result.vectors.data(), nullptr, result.residuals.data()),
        method == 1 ? 0 : 5);
    if (method == 1) EXPECT_NEAR(double(result.values[0]), 1, 1e-4);
    EXPECT_EQ(Eigen::svd("L", "l", result.params, wide, kAsGeneral, 1, &result.found,
                         result.values.data(), nullptr, nullptr, result.residuals.data()),
              3);
  }
}

TYPED_TEST(SparseEigenTest, FailsWithValuesThatAreNoNumbers) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  // A copy, so the shared problems stay as they are for other tests.
  auto a = narrowed<T>(problems().front().a);
  a.entries[100].value = T(NAN);
  const Stored<T, I> handle(a, 'r', 0);
  Result<T, I> result(a.rows, 2);
  EXPECT_EQ(
      (Routines<T, I>::ev("S", result.params, handle, kAsGeneral, 2, &result.found,
                          result.values.data(), result.vectors.data(), result.residuals.data())),
      5);
}

// Wherever memory runs out, the call says so or does its work all the same.
TYPED_TEST(SparseEigenTest, SaysWhenMemoryIsShort) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const Problem problem = elements(12);
  const Stored<T, I> a(narrowed<T>(problem.a), 'r', 0), b(narrowed<T>(problem.b), 'r', 0);
  using Eigen = Routines<T, I>;
  Result<T, I> result(problem.a.rows, 3);
  T *const values = result.values.data(), *const x = result.vectors.data(),
           *const residuals = result.residuals.data();
  // The three calls write to the same buffers, which fit all of them: the matrix is square, so
  // singular vectors are as long as eigenvectors. The lambdas hold references, so the matrices and
  // result must outlive them.
  const std::function<int32_t()> calls[] = {
      [&] {
        return Eigen::ev("L", result.params, a, kAsGeneral, 3, &result.found, values, x, residuals);
      },
      [&] {
        return Eigen::gv("L", result.params, a, kAsGeneral, b, kAsGeneral, 3, &result.found, values,
                         x, residuals);
      },
      [&] {
        return Eigen::svd("L", "R", result.params, a, kAsGeneral, 3, &result.found, values, nullptr,
                          x, residuals);
      }};
  for (const auto& call : calls) {
    SCOPED_TRACE(&call - calls);
    expect_refusals(call);
  }
}

FRESH_CASE(search_without_addresses) {
  // The matrix and the buffers are made before the limit is set, so that what runs short is the
  // search itself. The status is all that this case prints, since the test compares the whole
  // output.
  const Stored<double, int32_t> a(tridiagonal(50, 4, -1), 'r', 0);
  Result<double, int32_t> result(50, 3);
  limit_addresses(100 << 20);
  alarm(60);  // in case it waits for ever
  std::printf("%d", dod_sparse_d_ev_i4("S", result.params, a, kAsGeneral, 3, &result.found,
                                       result.values.data(), result.vectors.data(),
                                       result.residuals.data()));
}
TEST(SparseEigenMemoryTest, NeedsRoomForTheKernels) {
#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
  GTEST_SKIP() << "sanitizers need address space";
#endif
  // The name must be that of the case above. 2 is the status expected when there are too few
  // addresses.
  EXPECT_EQ(run_fresh("search_without_addresses").output, "2");
}

TEST(SparseEigenThreadsTest, SharesTheBasis) {
  // Asks for a fixed team of four before the search, so that there is a team among which dgemv can
  // be shared.
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(4);
  const Problem& problem = problems().front();
  const Stored<double, int32_t> a(problem.a, 'r', 0);
  Result<double, int32_t> result(problem.a.rows, 2);
  EXPECT_TRUE(is_shared("dgemv", [&] {
    dod_sparse_d_ev_i4("L", result.params, a, kAsGeneral, 2, &result.found, result.values.data(),
                       result.vectors.data(), result.residuals.data());
  }));
}

// All wanted ones are 4, up to rounding errors that are others for each team.
TEST(SparseEigenThreadsTest, KeepsTheOrderWhenTheSettingsChange) {
  // A ring of 8 has the eigenvalue 4 once, so 600 rings have it 600 times, far more than the 20
  // that are wanted.
  Problem problem = rings(600, 8);
  std::sort(problem.spectrum.begin(), problem.spectrum.end());
  const Stored<double, int32_t> a(problem.a, 'r', 0);
  Result<double, int32_t> result(problem.a.rows, 20);
  // Must live until the search has returned, so that it overlaps with the whole call.
  const ChangingThreads changing;
  ASSERT_EQ(
      dod_sparse_d_ev_i4("L", result.params, a, kAsGeneral, 20, &result.found, result.values.data(),
                         result.vectors.data(), result.residuals.data()),
      0);
  expect_eigenpairs(problem, true, 20, result);
  // expect_eigenpairs allows each value a tolerance, so values that differ by rounding could pass
  // in any order. The order is therefore checked here without one.
  EXPECT_TRUE(std::is_sorted(result.values.begin(), result.values.end()));
}

}  // namespace
