// Refinement of solutions that a caller has, conjugate gradients squared, diagonal matrices, and
// products with the solver's matrix.
#include <dod/roz_refine.h>

#include <bit>
#include <cstddef>

#include "tests/kit/guarded.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/process.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/factorization.hpp"
#include "tests/roz/solver.hpp"

namespace {

using namespace test;

// Finds the functions for a pair of element and integer type. The template has no general
// definition, so a pair that the list below doesn't name fails to compile.
template <class T, class I>
struct Exports;
#define EXPORTS(p, I, Context_, kind, T, R)                                 \
  template <>                                                               \
  struct Exports<T, I> {                                                    \
    using Context = Context_;                                               \
    static constexpr auto* in_context = dod_roz_##p##roz_refinement_##kind; \
    static constexpr auto* with_handle = dod_roz_##p##iter_ref_##kind;      \
  };
DOD_ROZ_FOR_EACH(EXPORTS)

template <class T, class I>
struct VectorExports;
#define VECTOR_EXPORTS(p, I, R, T)                               \
  template <>                                                    \
  struct VectorExports<T, I> {                                   \
    static constexpr auto* multiply = dod_roz_##p##amuxy_zazive; \
    static constexpr auto* diagonal = dod_roz_##p##diag_zazive;  \
  };
DOD_ROZ_FOR_EACH_VECTOR(VECTOR_EXPORTS)

class RefinementTest : public ThreadedTest {};

// ---- Refinement

enum class Road { kContext, kHandle };
// The context road fills in the fields of the solver's own context and passes that alone; the
// handle road passes everything as arguments. Tests that loop over both expect the same
// corrections but, through size_of_residual, different norms.
constexpr Road kRoads[] = {Road::kContext, Road::kHandle};

// Refines x on a solver that has a factor.
template <class T, class I>
int refine(Road road, Solver<T, I>& solver, const SparseMatrix<T, I>& m, Vector<T>& b,
           Vector<T>& x) {
  if (road == Road::kHandle) {
    // No expected result is -77, so a function that returns without setting its error is noticed.
    I error = -77;
    Exports<T, I>::with_handle(&solver.mnum, nullptr, solver.vazav, nullptr, nullptr, m.a.data(),
                               nullptr, nullptr, x.data(), b.data(), solver.handle, nullptr,
                               &error);
    return int(error);
  }
  // The second word of the handle points to the context, which exists once a phase has run on this
  // solver.
  auto& context = *static_cast<typename Exports<T, I>::Context*>(solver.handle[1]);
  Vector<T> work(x.size());
  // The fields are set anew for each call, as they point to vectors of the caller and to work,
  // which lives no longer than this function. The number of right-hand sides follows from the
  // length of b: 3n elements make 3.
  context.vazav = solver.vazav;
  context.nrhs = I(b.size() / m.n);
  context.b = b.data();
  context.x = x.data();
  context.rhs = work.data();
  const int error = Exports<T, I>::in_context(&context);
  // The function may use what the pointers lead to, but has to leave the pointers themselves as
  // they were.
  EXPECT_EQ(context.b, b.data());
  EXPECT_EQ(context.x, x.data());
  EXPECT_EQ(context.rhs, work.data());
  return error;
}

// What vazav[25] has to say of a solution.
template <class T, class I>
double size_of_residual(Road road, const SparseMatrix<T, I>& m, const Vector<T>& b,
                        const Vector<T>& x) {
  // Both roads divide the root mean square of the residual, but by different sizes of b. Take n =
  // 2 and the sides (0, 0) and (3, 4) with squared residuals that add up to 1: the mean is sqrt(1
  // / 4) = 0.5. The context road divides by 5, the norm of the first side that isn't zero, and
  // gives 0.1; the handle road divides by 5 / 4 and gives 0.4. Some element of b must not be zero.
  double sum = 0, all = 0, first = 0;
  for (size_t at = 0; at < b.size(); at += m.n) {
    const auto product = m.times(&x[at]);
    for (int64_t i = 0; i < m.n; ++i) {
      sum += double(std::norm(product[i] - Wide<T>(b[at + i])));
      all += double(std::norm(b[at + i]));
    }
    if (first == 0) first = all;
  }
  const double count = double(b.size()), mean = std::sqrt(sum / count);
  return road == Road::kContext ? mean / std::sqrt(first) : mean / (std::sqrt(all) / count);
}

template <class I>
float norm_in(const I* vazav) {
  // The norm is kept as the bits of a float in the lower half of the word, so it has single
  // precision whatever the type of the matrix. The -1 that tests put there beforehand reads as a
  // NaN, which fails every comparison if it stays.
  return std::bit_cast<float>(uint32_t(vazav[25]));
}

TEST_F(RefinementTest, CorrectsSolutionsOfEveryType) {
  for_each_type(120, []<class T, class I>(int mtype, SparseMatrix<T, I> m) {
    // Rows of many sizes, which the factorization scales.
    for (int64_t i = 0; i < m.n && m.shape == m.kWhole; ++i) {
      // The factors run from 1 to 256 and are powers of two, so they add no rounding. Scaling rows
      // alone would destroy symmetry, hence the restriction to whole matrices.
      for (I k = m.ia[i] - 1; k < m.ia[i + 1] - 1; ++k) m.a[k] *= Real<T>(std::ldexp(1, i % 9));
    }
    for (const Road road : kRoads) {
      for (const int operation : {0, 1, 2}) {
        SCOPED_TRACE(testing::Message()
                     << "type " << mtype << " operation " << operation << " road " << int(road)
                     << " bytes " << sizeof(T) << sizeof(I));
        // The residual has to be taken with the matrix that the operation makes the solver use,
        // not with m itself.
        const auto solved = operated(m, operation);
        auto b = random_vector<T>(3 * m.n);
        std::fill_n(b.begin(), m.n, T(0));  // the first has no size
        Solver<T, I> solver(mtype);
        solver.vazav[11] = I(operation);
        auto x = b;
        ASSERT_EQ(solver.call(13, m, 3, b.data(), x.data()), 0);
        const auto expected = b;
        // Elements are off by 0, 1 and 2 percent in turn, so the error isn't a mere multiple of
        // the solution.
        for (size_t i = 0; i < x.size(); ++i) x[i] *= Real<T>(1 + 1e-2 * double(i % 3));
        const auto given = x;

        solver.vazav[25] = -1;
        ASSERT_EQ(refine(road, solver, m, b, x), 0);
        EXPECT_EQ(x, given);  // no step was asked for
        EXPECT_EQ(solver.vazav[6], 0);
        const double before = size_of_residual(road, solved, b, x);
        EXPECT_NEAR(norm_in(solver.vazav) / before, 1, 1e-3);

        for (const int steps : {1, -2}) {
          // Both counts start from the same spoilt vector; otherwise the second would find its
          // work done by the first. The sign isn't part of the count that is reported: -2 gives 2.
          x = given;
          solver.vazav[7] = I(steps);
          solver.vazav[25] = -1;
          ASSERT_EQ(refine(road, solver, m, b, x), 0);
          EXPECT_EQ(solver.vazav[6], std::abs(steps));
          EXPECT_LT(worst_residual(solved, x, b), 50);
          EXPECT_LT(norm_in(solver.vazav), 1e-4 * before);
        }
        EXPECT_EQ(b, expected);
      }
    }
  });
}

TEST_F(RefinementTest, StopsWhereItIsToldTo) {
  const auto m = dominant<double>(100, SparseMatrix<double>::kWhole);
  auto b = random_vector<double>(m.n);
  for (const Road road : kRoads) {
    Solver<double> solver(11);
    auto exact = solver.solve(13, m, b), x = exact;
    for (double& value : x) value *= 1.02;
    const auto given = x;
    const double norm = size_of_residual(road, m, b, x);
    solver.vazav[7] = 5;
    // The tolerance is given as a power of ten, and rounding up makes it no smaller than the norm.
    // A norm of 0.004 has the logarithm -2.4, which gives -2 and thus 0.01.
    const int64_t power = int64_t(std::ceil(std::log10(norm)));
    solver.vazav[8] = power == 0 ? 1 : power;  // it is small enough already; 0 is no tolerance
    solver.vazav[25] = -1;
    EXPECT_EQ(refine(road, solver, m, b, x), 0);
    // The look at the residual that ends the refinement is counted too: 1 here, though x stays as
    // it was, and 2 below, where one correction comes before it.
    EXPECT_EQ(solver.vazav[6], 1);
    EXPECT_EQ(x, given);
    EXPECT_NEAR(norm_in(solver.vazav) / norm, 1, 1e-5);

    // Six powers less than before is too strict for an error of 2 percent, but one correction with
    // an exact factor gets there.
    solver.vazav[8] -= 6;
    EXPECT_EQ(refine(road, solver, m, b, x), 0);
    EXPECT_EQ(solver.vazav[6], 2);
    EXPECT_LT(max_difference(x, exact), 1e-9);
    solver.vazav[8] = 0;  // rounding can't be corrected
    x = exact;
    EXPECT_EQ(refine(road, solver, m, b, x), 0);
    EXPECT_LE(solver.vazav[6], 5);
    EXPECT_LT(worst_residual(m, x, b), 50);
  }
}

TEST_F(RefinementTest, StopsWhenTheResidualDoes) {
  const auto m = dominant<double>(100, SparseMatrix<double>::kWhole);
  auto b = random_vector<double>(m.n);
  for (const Road road : kRoads) {
    for (const int steps : {100, -100}) {
      Solver<double> solver(11);
      auto x = solver.solve(13, m, b);
      for (double& value : x) value *= 1.02;
      // No tolerance is set, so the count alone would allow a hundred steps. The refinement has to
      // see for itself that the residual no longer falls, well before the tenth.
      solver.vazav[7] = steps;
      EXPECT_EQ(refine(road, solver, m, b, x), 0);
      EXPECT_LT(solver.vazav[6], 10);
      EXPECT_LT(worst_residual(m, x, b), 10);
    }
  }
}

// Squares of the smallest vanish. Where b is zero, nothing is relative to it.
TEST_F(RefinementTest, MeasuresResidualsOfEverySize) {
  const auto m = dominant<double>(100, SparseMatrix<double>::kWhole);
  for (const Road road : kRoads) {
    Solver<double> solver(11);
    ASSERT_EQ(solver.phase(12, m), 0);
    for (const double size : {1.0, 1e-200, 1e200}) {
      auto b = random_vector<double>(m.n, 3), x = random_vector<double>(m.n, 5);
      // The norm is relative, so scaling b and x by the same size leaves it alone and it can be
      // computed before. Computed afterwards, the squares would spoil it: those of 1e200 overflow
      // and those of 1e-200 become zero.
      const double expected = size_of_residual(road, m, b, x);
      for (double& value : b) value *= size;
      for (double& value : x) value *= size;
      solver.vazav[25] = -1;
      ASSERT_EQ(refine(road, solver, m, b, x), 0);
      EXPECT_NEAR(norm_in(solver.vazav) / expected, 1, 1e-5) << size;
    }
    // With b = 0 the residual is the product of the matrix and x, and both roads have to give its
    // plain root mean square. size_of_residual would divide by zero here.
    Vector<double> b(m.n), x = random_vector<double>(m.n, 5);
    double sum = 0;
    for (const auto value : m.times(x.data())) sum += double(value * value);
    solver.vazav[25] = -1;
    ASSERT_EQ(refine(road, solver, m, b, x), 0);
    EXPECT_NEAR(norm_in(solver.vazav) / std::sqrt(sum / double(m.n)), 1, 1e-5);
  }
}

// A factor of one matrix leads to the solution of another near it.
TEST_F(RefinementTest, TakesOtherValuesThanWereFactorized) {
  auto m = dominant<double>(300, SparseMatrix<double>::kWhole);
  auto b = random_vector<double>(m.n);
  Solver<double> solver(11);
  auto x = solver.solve(13, m, b);
  const auto changes = random_vector<double>(int64_t(m.a.size()), 5);
  for (size_t k = 0; k < m.a.size(); ++k) m.a[k] *= 1 + 1e-3 * changes[k];
  // Shows that the old solution is far off for the changed values, so that the success below is
  // owed to the refinement.
  EXPECT_GT(worst_residual(m, x, b), 1e6);
  solver.vazav[7] = 10;
  solver.vazav[8] = -13;
  // Only the handle road takes the values as an argument; refine passes none in the context.
  EXPECT_EQ(refine(Road::kHandle, solver, m, b, x), 0);
  EXPECT_LT(worst_residual(m, x, b), 1e4);
}

TEST_F(RefinementTest, ReportsWhatItCannotCorrect) {
  const auto m = dominant<double>(100, SparseMatrix<double>::kWhole);
  auto b = random_vector<double>(m.n);
  for (const Road road : kRoads) {
    Solver<double> solver(11);
    auto x = b;
    ASSERT_EQ(solver.phase(11, m), 0);
    EXPECT_EQ(refine(road, solver, m, b, x), -1);  // there is no factor
    ASSERT_EQ(solver.phase(22, m), 0);
    solver.vazav[7] = 2;
    bool failed = true;
    // Goes on until a refinement succeeds without meeting the failure. Each try works on a copy of
    // x, so none profits from an earlier one.
    for (int nth = 1; failed; ++nth) {
      auto y = x;
      const FailingAllocation failing(nth);
      const int error = refine(road, solver, m, b, y);
      failed = failing.failed();
      EXPECT_EQ(error, failed ? -2 : 0) << nth;
      // A refinement that runs out of memory may leave x as it was or better, but never worse.
      EXPECT_LE(worst_residual(m, y, b), worst_residual(m, x, b)) << nth;
      // Success at the first or second try would mean that fewer than two allocations had been put
      // to the test.
      EXPECT_TRUE(failed || nth > 2);
    }
  }
  Solver<double> solver(11);
  auto x = solver.solve(13, m, b);
  // Here the error starts at 0, so the -1 must have been written. As the other arrays are null,
  // the call has to refuse the handle before it reads them.
  int64_t error = 0;
  dod_roz_iter_ref_cmplx(&solver.mnum, nullptr, solver.vazav, nullptr, nullptr, nullptr, nullptr,
                         nullptr, nullptr, nullptr, solver.handle, nullptr, &error);
  EXPECT_EQ(error, -1);  // a function for other elements
}

// ---- Products

// Element (i, j) of op(A), of which the blocks of a triangle are stored for all types but 11
// and 13.
template <class T>
T element(const Vector<T>& dense, int64_t order, int mtype, int trans, int64_t i, int64_t j) {
  // Reduces op(A) to the upper triangle of dense, whose columns follow each other. For type 4 with
  // trans 2, element (0, 1) becomes (1, 0), is mirrored back to (0, 1) and is conjugated twice, so
  // it is the stored value: the conjugate transpose of a Hermitian matrix is the matrix itself.
  if (trans != 0) std::swap(i, j);
  const bool mirrored = mtype < 11 && i > j;
  T value = mirrored ? dense[j + i * order] : dense[i + j * order];
  if (std::abs(mtype) == 4) value = conj_if(mirrored, value);
  return conj_if(trans == 2, value);
}

template <class Types>
class RefinementTypesTest : public ThreadedTest {};
TYPED_TEST_SUITE(RefinementTypesTest, Pairs);

TYPED_TEST(RefinementTypesTest, MultipliesByTheMatrix) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Integer;
  const std::vector<int> mtypes =
      is_complex<T> ? std::vector{4, -4, 6, 13} : std::vector{2, -2, 11};
  for (const int mtype : mtypes) {
    for (const I bs : {1, 3}) {
      const I n = 7, order = n * bs, nrhs = 3, by_type = mtype;
      auto dense = random_vector<T>(order * order);
      // A Hermitian matrix has a real diagonal, which random complex numbers wouldn't give.
      for (I i = 0; i < order && std::abs(mtype) == 4; ++i) dense[i + i * order] = T(1 + i);
      for (const I by_rows : {0, 1}) {
        // Blocks on the diagonal, beside it and in the corners.
        std::vector<I> ia = {1}, ja;
        Vector<T> a;
        for (I row = 0; row < n; ++row) {
          for (I column = mtype > 10 ? 0 : row; column < n; ++column) {
            const bool stored = std::abs(row - column) <= 1 || std::abs(row - column) == n - 1;
            for (I k = 0; k < bs * bs; ++k) {
              // In blocks of 3, k = 5 is row 1 and column 2 if they are stored by rows, but row 2
              // and column 1 if by columns.
              const I i = row * bs + (by_rows ? k / bs : k % bs);
              const I j = column * bs + (by_rows ? k % bs : k / bs);
              if (stored) {
                // In the symmetric types a block on the diagonal is stored whole, and its lower
                // elements are random numbers unrelated to the upper ones. As element() reads the
                // upper ones alone, a product that used the lower ones would fail.
                a.push_back(dense[i + j * order]);
              } else {
                // What isn't stored has to be zero in dense as well, or the expected sums would
                // contain it. The second layout then finds the same matrix.
                dense[i + j * order] = 0;
              }
            }
            // Indices count blocks, not elements, and start from 1.
            if (stored) ja.push_back(column + 1);
          }
          ia.push_back(I(ja.size()) + 1);
        }
        const auto x = random_vector<T>(order * nrhs, 7);
        for (const I trans : {0, 1, 2}) {
          Guarded<T> y(order * nrhs);
          VectorExports<T, I>::multiply(&trans, &n, &nrhs, &by_type, &by_rows, nullptr, ia.data(),
                                        ja.data(), a.data(), x.data(), y.data(), &bs);
          for (int64_t k = 0; k < order * nrhs; ++k) {
            Wide<T> sum = 0;
            for (int64_t j = 0; j < order; ++j) {
              sum += Wide<T>(element(dense, order, mtype, int(trans), k % order, j)) *
                     Wide<T>(x[k / order * order + j]);
            }
            ASSERT_LT(double(std::abs(sum - Wide<T>(y[k]))), 10 * tolerance<T>(order))
                << mtype << " trans " << trans << " blocks of " << bs << " by rows " << by_rows;
          }
        }
      }
    }
  }
}

// ---- Diagonal matrices

TYPED_TEST(RefinementTypesTest, SolvesWithDiagonalMatrices) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Integer;
  const I n = 20011, nrhs = 3, threads = 8;
  Vector<T> a = random_vector<T>(n, 3);
  const int far = sizeof(Real<T>) == 4 ? 80 : 600;  // whose square vanishes
  // Every fifth element is scaled, up where i is odd and down where it is even. For float the
  // squares would be near 2^160, which overflows, and 2^-160, which is zero; a complex division
  // through the squared modulus would lose the quotient.
  for (I i = 0; i < n; i += 5) a[i] *= Real<T>(std::ldexp(1, i % 2 ? far : -far));

  const auto b = guarded(random_vector<T>(n * nrhs));
  const auto solve = [&](Guarded<T>& sides, Guarded<T>& x, I copies, I solves, I conjugated) {
    I error = -77;
    // The real and complex functions differ in their last arguments: the complex ones are told
    // whether to conjugate, the real ones return how many elements are positive and how many
    // aren't. For real types conjugated is thus not passed on.
    if constexpr (is_complex<T>) {
      VectorExports<T, I>::diagonal(&n, &nrhs, nullptr, nullptr, a.data(), sides.data(), x.data(),
                                    &error, &copies, &solves, &threads, &conjugated);
    } else {
      I counted = -1, others = -1;
      VectorExports<T, I>::diagonal(&n, &nrhs, nullptr, nullptr, a.data(), sides.data(), x.data(),
                                    &error, &copies, &solves, &threads, &counted, &others);
      if (error == 0) {
        const I positive = I(std::ranges::count_if(a, [](T value) { return value > 0; }));
        EXPECT_EQ(counted, positive);
        EXPECT_EQ(others, n - positive);
      } else {
        // After an error the counts cover the elements before the zero. With error -20010 they add
        // up to 20009.
        EXPECT_EQ(counted + others, -error - 1);
      }
    }
    return error;
  };
  for (const I conjugated : {0, 1}) {
    auto sides = b;
    Guarded<T> x(b.size());
    // Without copies the right-hand sides must stay as they are; the call with copies below has to
    // put the solution in their place too.
    ASSERT_EQ(solve(sides, x, 0, 1, conjugated), 0);
    EXPECT_TRUE(sides == b);
    for (size_t i = 0; i < b.size(); ++i) {
      const T divisor = conj_if(conjugated == 1, a[i % n]);
      const double size = double(std::abs(b[i]));
      ASSERT_LE(double(std::abs(Wide<T>(x[i]) * Wide<T>(divisor) - Wide<T>(b[i]))),
                size * 8 * std::numeric_limits<Real<T>>::epsilon());
    }
    ASSERT_EQ(solve(sides, x, 1, 1, conjugated), 0);
    EXPECT_TRUE(sides == x);
  }
  // Negative zeros are zeros as well. Of the two the first has to be reported, by its position
  // counted from 1: index n - 2 is position n - 1, hence the error 1 - n.
  a[n - 2] = a[n - 1] = T(-Real<T>(0));
  auto sides = b;
  Guarded<T> x = b;
  EXPECT_EQ(solve(sides, x, 1, 1, 0), 1 - n);
  a[n - 2] = a[n - 1] = T(1);
  solve(sides, x, 1, 0, 0);  // only looks
  // Neither vector was reset after the call that failed, so this also shows that the failure left
  // both untouched.
  EXPECT_TRUE(sides == b && x == b);
}

// ---- Conjugate gradients squared

template <class T, class I>
struct Gradients {
  // Holds what the three functions of the iteration share between calls. They never see the
  // matrix: the caller multiplies by it between the calls. q, p and v start as NAN, so reading one
  // before it is set spoils the result. shadow keeps the first residual, and each right-hand side
  // has seven scalars.
  Vector<T> r, x, q, p, v, shadow, scalars;
  I nrhs, n, status = -7, iteration = -7;

  // In the initializers r and nrhs mean the parameters, which hide the members. Members are set in
  // the order of their declaration, so q is ready when p and v copy it.
  Gradients(const Vector<T>& r, I nrhs)
      : r(r),
        x(r.size()),
        q(r.size(), T(NAN)),
        p(q),
        v(q),
        shadow(r),
        scalars(7 * nrhs, T(5)),
        nrhs(nrhs),
        n(I(r.size()) / nrhs) {}
  I call(void (*step)(DOD_ROZ_CGS_PARAMETERS(I, T))) {
    const I threads = 8;
    step(&nrhs, &n, r.data(), x.data(), q.data(), p.data(), v.data(), shadow.data(), &status,
         &iteration, scalars.data(), nullptr, nullptr, nullptr, &threads);
    return status;
  }
};

template <class T, class I>
void expect_convergence(void (*begin)(DOD_ROZ_CGS_PARAMETERS(I, T)),
                        void (*turn)(DOD_ROZ_CGS_PARAMETERS(I, T)),
                        void (*step)(DOD_ROZ_CGS_PARAMETERS(I, T))) {
  const auto m = dominant<T, I>(5000, SparseMatrix<T, I>::kWhole);
  Vector<T> diagonal(m.n);
  m.each([&](int64_t i, int64_t j, Wide<T> value) {
    if (i == j) diagonal[i] = T(value);
  });
  // Applies the matrix and then divides by its diagonal. The iteration thus solves the scaled
  // system, and r has to start as b divided by the diagonal too.
  const auto apply = [&](const Vector<T>& from, Vector<T>& to) {
    for (size_t at = 0; at < from.size(); at += m.n) {
      const auto product = m.times(&from[at]);
      for (int64_t i = 0; i < m.n; ++i) to[at + i] = T(product[i] / Wide<T>(diagonal[i]));
    }
  };
  auto b = random_vector<T>(3 * m.n), r = b;
  std::fill_n(b.begin() + m.n, m.n, T(0));
  for (size_t i = 0; i < b.size(); ++i) r[i] = b[i] / diagonal[i % m.n];
  Gradients<T, I> gradients(r, 3);
  ASSERT_EQ(gradients.call(begin), 0);
  EXPECT_EQ(gradients.iteration, 0);
  // One turn sets p, the caller puts its product into v, and step updates x and leaves in v what x
  // has gained. The residual must then fall by the product of that gain, which is the caller's
  // part as well; without it the next turn would start from an old residual.
  for (int count = 1; count <= 12; ++count) {
    ASSERT_EQ(gradients.call(turn), 0) << count;
    EXPECT_EQ(gradients.iteration, count);
    apply(gradients.p, gradients.v);
    ASSERT_EQ(gradients.call(step), 0) << count;
    Vector<T> change(r.size());
    apply(gradients.v, change);
    for (size_t i = 0; i < r.size(); ++i) gradients.r[i] -= change[i];
  }
  EXPECT_LT(worst_residual(m, gradients.x, b), sizeof(T) == 4 ? 100 : 1e7);
  // The side of zeros must come out as exact zeros. Its scalar products are all zero, but that
  // isn't a breakdown, as nothing is left to solve.
  EXPECT_EQ(Vector<T>(gradients.x.begin() + m.n, gradients.x.begin() + 2 * m.n), Vector<T>(m.n));
}

TEST_F(RefinementTest, ConvergesStepByStep) {
#define EXPECT_CONVERGENCE(p, I, R) \
  expect_convergence<R, I>(dod_roz_##p##cgs_i, dod_roz_##p##cgs_a, dod_roz_##p##cgs_b);
  DOD_ROZ_FOR_EACH_PRECISION(EXPECT_CONVERGENCE)
}

// The second of three right-hand sides breaks down: the first has been dealt with, the third not.
TEST_F(RefinementTest, TellsWhyItBreaksDown) {
  struct Case {
    // shadow picks the first element, so r is the new rho and v the divisor of alpha. A last rho
    // of 1e-16 or 0 gives 1, a new rho of 0 gives 2, a divisor of 0 gives 3, and alpha = 1 / 1e11,
    // which is too small, gives 4.
    double last_rho, r, v;  // of the second; shadow is 1 in its first element alone
    int turn, step;
  };
  for (const Case& c : {Case{1, 1, 1, 0, 0},
                        {1e-16, 1, 1, 1, 0},
                        {0, 1, 1, 1, 0},
                        {1, 0, 1, 2, 0},
                        {1, 1, 0, 0, 3},
                        {1, 1, 1e11, 0, 4}}) {
    SCOPED_TRACE(testing::Message() << c.last_rho << " " << c.r << " " << c.v);
    Gradients<double, int32_t> g({1, 2, c.r, 2, 1, 2}, 3);
    g.shadow = {1, 0, 1, 0, 1, 0};
    g.call(dod_roz_lp64_cgs_i);
    EXPECT_EQ(g.scalars[0], 5);
    EXPECT_EQ(g.scalars[7 + 1], 1);
    // Makes the next turn the second one, and the line below puts the tested value where begin
    // left 1 as the last rho.
    g.iteration = 1;
    g.scalars[7 + 1] = c.last_rho;
    EXPECT_EQ(g.call(dod_roz_lp64_cgs_a), c.turn);
    EXPECT_EQ(g.iteration, 2);
    EXPECT_EQ(g.p[1], 2);
    // p started as NAN, so the 0 shows that begin cleared it and that turn stopped before the
    // third side.
    EXPECT_EQ(g.p[5], c.turn ? 0 : 2);
    if (c.turn) continue;
    g.v = {1, 1, c.v, 1, 1, 1};
    EXPECT_EQ(g.call(dod_roz_lp64_cgs_b), c.step);
    // The second element of the first side has u = 2 and v = 1, hence 2 * 2 - 1 = 3.
    EXPECT_EQ(g.x[1], 3);  // alpha (2 u - alpha v) with alpha = 1 and u = r
    EXPECT_EQ(g.x[5], c.step ? 0 : 3);
    // The third side's scalar is still the 5 of the constructor if step stopped before it, and
    // alpha = 1 if not.
    EXPECT_EQ(g.scalars[2 * 7 + 5], c.step ? 5 : 1);
  }
}

template <class T, class I>
struct CgsExports;
#define CGS_EXPORTS(p, I, R, T)                                 \
  template <>                                                   \
  struct CgsExports<T, I> {                                     \
    static constexpr auto* solve = dod_roz_##p##pre_cgs_zazive; \
  };
DOD_ROZ_FOR_EACH_COMPLEX_VECTOR(CGS_EXPORTS)

// A complex matrix, and the factor of another that differs from it by up to `distance`.
template <class T, class I>
struct NearFactor {
  FactorArrays<T, I> f;
  SparseMatrix<T, I> m;
  zazive_solve_params params{};
  double real_params[13] = {};
  Vector<T> shadow;
  std::vector<Real<T>> work;
  I status = -7, iterations = -7, copies = 0, extra_length = 0;

  NearFactor(int mtype, double distance)
      : f(laplacian<double>(12, 2), {mtype == 13  ? Shape::kUnsymmetric
                                     : mtype == 6 ? Shape::kSymmetric
                                                  : Shape::kHermitian}) {
    // Type 4 is positive definite and takes Cholesky; -4 and 6 share Bunch-Kaufman and differ in
    // their shape.
    const Method method = mtype == 13  ? Method::kLu
                          : mtype == 4 ? Method::kCholesky
                                       : Method::kBunchKaufman;
    EXPECT_EQ((Factorization<T, I>{f, method}.run()), 0);
    m.n = f.order;
    m.shape = mtype == 13 ? m.kWhole : mtype == 6 ? m.kSymmetric : m.kHermitian;
    Vector<T> dense(m.n * m.n);
    std::mt19937_64 random(5);
    for (int64_t j = 0; j < m.n; ++j) {
      for (int64_t i = 0; i < m.n; ++i) {
        // The factor has its rows in an order of its own, and perm, counted from 1, leads back: if
        // perm[0] is 5, its row 0 is row 4 of m.
        dense[f.perm[i] - 1 + (f.perm[j] - 1) * m.n] = f.at(i, j);
      }
    }
    for (int64_t i = 0; i < m.n; ++i) {
      m.ia.push_back(I(m.a.size()) + 1);
      for (int64_t j = mtype == 13 ? 0 : i; j < m.n; ++j) {
        const T value = dense[i + j * m.n];
        if (value == T(0)) continue;
        m.ja.push_back(I(j + 1));
        // The random factor is real, so the diagonal of a Hermitian matrix stays real.
        m.a.push_back(value * Real<T>(1 + distance * random_value<double>(random)));
      }
    }
    m.ia.push_back(I(m.a.size()) + 1);
    params.n = m.n;
    params.real_flag = 2;
    params.scatter_mode = 1;
    params.mtype = mtype;
    params.num_threads = 3;
    params.nsuper = f.structure.nsuper;
    params.pivot_variant = 1;
    params.cgs_bound = 1000000;
    params.cgs_limit = 50;
    params.cgs_patience = 40;
    // The two results start at values that no outcome sets. After success cgs_failed must still be
    // 3, while solve_error must have become 0.
    params.cgs_failed = 3;
    params.solve_error = 5;
    if constexpr (sizeof(I) == 4) {  // the upper half of a word may hold anything
      for (int64_t* const word : {&params.num_threads, &params.cgs_limit}) *word |= 7LL << 32;
    }
    real_params[12] = sizeof(Real<T>) == 4 ? 1e-6 : 1e-13;
  }

  // x has M^-1 b, and gets the solution.
  void run(Vector<T>& x) {
    const I n = I(m.n), nrhs = I(x.size()) / n;
    // The length is counted in real numbers and has to be exact: for n = 100 and 3 right-hand
    // sides it is 3000 + 54 + 36 = 3090. One more, through extra_length, is refused.
    const I length = 10 * n * nrhs + 18 * nrhs + 4 * nrhs * 3 + extra_length;
    const auto view = f.view();
    shadow = x;
    // NAN in the work array shows up in x if anything is read there before it is written.
    work.assign(length, Real<T>(NAN));
    Vector<T> column(n);
    CgsExports<T, I>::solve(&n, &nrhs, m.a.data(), m.ia.data(), m.ja.data(), shadow.data(),
                            x.data(), f.perm.data(), nullptr, view.xsuper, view.xlindx, view.lindx,
                            view.xlnz, view.lnz, view.xunz, view.unz, f.snode.data(), view.ipiv,
                            view.jpiv, &status, &params, real_params, column.data(), work.data(),
                            &length, &iterations, &copies, nullptr, nullptr, nullptr, nullptr,
                            nullptr, nullptr, nullptr);
  }

  // M^-1 b: one iteration with the factor's own matrix would give the same.
  Vector<T> precondition(const Vector<T>& b) {
    Vector<T> x(b.size());
    const I nrhs = I(b.size() / m.n);
    // Works on a copy, so that the changed scatter_mode and the written solve_error don't reach
    // the later run.
    zazive_solve_params request = params;
    request.scatter_mode = 0;
    const int64_t controls[61] = {};
    I flags[2];
    const auto view = f.view();
    Vector<T> column(m.n), sides = b;
    const auto call = [&](auto* solve) {
      solve(&nrhs, x.data(), sides.data(), f.perm.data(), nullptr, view.xsuper, view.xlindx,
            view.lindx, view.xlnz, view.lnz, view.xunz, view.unz, f.snode.data(), view.ipiv,
            view.jpiv, &request, controls, column.data(), nullptr, nullptr, nullptr, flags, nullptr,
            nullptr, nullptr, nullptr);
    };
#define CALL(p, I_, R)                                               \
  if constexpr (std::is_same_v<R, Real<T>> && std::is_same_v<I_, I>) \
    call(dod_roz_##p##sssslv_thr_zazive);
    DOD_ROZ_FOR_EACH_PRECISION(CALL)
    EXPECT_EQ(request.solve_error, 0);
    return x;
  }
};

template <class T, class I>
void expect_iteration_to_solve() {
  for (const int mtype : {4, -4, 6, 13}) {
    for (const int trans : {0, 1, 2}) {
      SCOPED_TRACE(testing::Message() << mtype << " " << trans << " " << sizeof(T) << sizeof(I));
      NearFactor<T, I> near(mtype, 0.05);
      near.params.transpose = trans;
      // With copies set, the solution has to appear in shadow too; otherwise shadow must keep what
      // it was given. One of the three transposes covers the first case.
      near.copies = trans == 1;
      auto b = random_vector<T>(3 * near.m.n);
      std::fill_n(b.begin() + near.m.n, near.m.n, T(0));
      auto x = near.precondition(b);
      const auto shadow = x;
      near.run(x);
      ASSERT_EQ(near.status, 0);
      EXPECT_EQ(near.params.solve_error, 0);
      EXPECT_EQ(near.params.cgs_failed, 3);
      // More than two iterations show that the factor of the near matrix wasn't enough by itself,
      // fewer than 15 that it helped.
      EXPECT_GT(near.iterations, 2);
      EXPECT_LT(near.iterations, 15);
      // The two numberings of transposes are crossed: trans 1 is operation 2 and trans 2 is
      // operation 1.
      EXPECT_LT(worst_residual(operated(near.m, trans == 0 ? 0 : 3 - trans), x, b), 500);
      EXPECT_EQ(near.shadow, near.copies ? x : shadow);
    }
  }
}

TEST_F(RefinementTest, SolvesComplexSystemsWithAFactorNearby) {
  expect_iteration_to_solve<std::complex<double>, int64_t>();
  expect_iteration_to_solve<std::complex<double>, int32_t>();
  expect_iteration_to_solve<std::complex<float>, int64_t>();
  expect_iteration_to_solve<std::complex<float>, int32_t>();
}

TEST_F(RefinementTest, TellsWhyAnIterationEnds) {
  // Callers know these words by their numbers.
  EXPECT_EQ(offsetof(zazive_solve_params, cgs_messages), 10 * 8);
  EXPECT_EQ(offsetof(zazive_solve_params, cgs_bound), 39 * 8);
  EXPECT_EQ(offsetof(zazive_solve_params, cgs_failed), 42 * 8);
  struct Case {
    int status;
    int64_t bound, limit, patience, extra, error;
  };
  // A bound of 0 ends with -1, a patience of 2 with -2, a limit of 3 iterations with -3, and a
  // work array of the wrong length with -4. Only the last is also an error of the solve.
  for (const Case& c : {Case{-1, 0, 50, 40, 0, 0},
                        {-2, 1000, 50, 2, 0, 0},
                        {-3, 1000, 3, 40, 0, 0},
                        {-4, 1000, 50, 40, 1, -2}}) {
    SCOPED_TRACE(c.status);
    NearFactor<std::complex<double>, int64_t> near(13, 0.05);
    near.params.cgs_bound = c.bound;
    near.params.cgs_limit = c.limit;
    near.params.cgs_patience = c.patience;
    near.extra_length = c.extra;
    auto x = random_vector<std::complex<double>>(near.m.n);
    near.run(x);
    EXPECT_EQ(near.status, c.status);
    EXPECT_EQ(near.params.cgs_failed, 1);
    EXPECT_EQ(near.params.solve_error, c.error);
  }
  NearFactor<std::complex<double>, int64_t> near(13, 0.05);
  auto x = random_vector<std::complex<double>>(near.m.n);
  // Made after near and x, so that the failure can't hit their construction. A lack of memory is
  // -3 in this word, not the -2 that the solver returns elsewhere.
  const FailingAllocation failing(1, true);
  near.run(x);
  EXPECT_EQ(near.params.solve_error, -3);
  EXPECT_EQ(near.params.cgs_failed, 1);
}

// Runs in a process of its own, whose output PrintsItsIterations reads. The limit of 2 makes it
// two lines long.
FRESH_CASE(prints_iterations) {
  NearFactor<std::complex<double>, int64_t> near(13, 0.05);
  near.params.cgs_messages = 1;
  near.params.cgs_limit = 2;
  auto x = random_vector<std::complex<double>>(near.m.n);
  near.run(x);
}

TEST_F(RefinementTest, PrintsItsIterations) {
  const std::string shown = run_fresh("prints_iterations").output;
  int count = 0;
  double first = 0;
  ASSERT_EQ(std::sscanf(shown.c_str(), " cgs-iteration: %d. %lf", &count, &first), 2) << shown;
  EXPECT_EQ(count, 1);
  EXPECT_NEAR(first, 1, 0.2);  // the first step is nearly the solution
  // The second line must follow the first newline directly, and its value must have fallen below
  // 1.
  EXPECT_EQ(shown.find(" cgs-iteration: 2.   0."), shown.find('\n') + 1) << shown;
  // Two lines of 31 characters, newlines included, and nothing else.
  EXPECT_EQ(shown.size(), 2 * 31u);
}

}  // namespace
