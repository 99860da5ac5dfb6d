// Triangular solves and products: every side, triangle, letter and diagonal, multiplied back or
// held against the plain product, on as many threads as there is work for.
#include <dod/blas.h>
#include <dod/core/blas.h>
#include <gtest/gtest.h>

#include "tests/kit/combination.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;

// Picks both routines for an element type, so that the typed tests can name them by T alone.
template <class T>
struct Routines {
  static constexpr auto* solve = DOD_ROUTINE(T, dod_blas_, trsm);
  static constexpr auto* multiply = DOD_ROUTINE(T, dod_blas_, trmm);
};

// The order of A and the number of vectors in B: its columns when A stands on the left, its rows
// when on the right.
struct Shape {
  int64_t order, vectors;
};

struct Letters {
  char side, uplo, trans, diag;
};

std::vector<Letters> all_letters() {
  std::vector<Letters> all;
  // Upper and lower case are mixed so that the routines meet both. The helpers below compare with
  // exactly 'L', 'U', 'n', 'C' and 'u', so a new spelling, such as 'U' for a unit diagonal, would
  // be misread there. There are 2 * 2 * 3 * 2 = 24 combinations.
  for (char side : {'L', 'r'}) {
    for (char uplo : {'U', 'l'}) {
      for (char trans : {'n', 'T', 'C'}) {
        for (char diag : {'N', 'u'}) all.push_back({side, uplo, trans, diag});
      }
    }
  }
  return all;
}

std::ostream& operator<<(std::ostream& out, const Letters& l) {
  return out << l.side << l.uplo << l.trans << l.diag;
}

// A triangle whose unused part is NaN, the same written out as a full matrix, and B.
template <class T>
struct Problem {
  Letters letters;
  // Members are initialized in this order, and later ones use earlier ones: lda needs order, ldb
  // needs m, and the vectors need both. Keep the order when adding a field.
  int64_t order, m, n, lda, ldb;
  Vector<T> a, full, b;

  Problem(Letters letters, Shape shape)
      : letters(letters),
        order(shape.order),
        m(letters.side == 'L' ? shape.order : shape.vectors),
        n(letters.side == 'L' ? shape.vectors : shape.order),
        lda(order + 3),
        ldb(m + 2),
        a(repeating_vector<T>(lda * order, 3)),
        full(lda * order),
        b(repeating_vector<T>(ldb * n, 5)) {
    const T unused = std::numeric_limits<Real<T>>::quiet_NaN();
    for (int64_t j = 0; j < order; ++j) {
      for (int64_t i = 0; i < lda; ++i) {
        T& element = a[i + j * lda];
        // Small beside the diagonal, so that solutions stay around 1.
        element = i == j ? element + T(3) : element / Real<T>(order);
        const bool used = i < order && (letters.uplo == 'U' ? i <= j : i >= j);
        // A unit diagonal is implied and must not be read, so it becomes NaN like the unused
        // triangle and the rows below A.
        if (!used || (i == j && letters.diag == 'u')) element = unused;
        // The unit diagonal is asked for first, because its element is already NaN here. With
        // order 2, 'U' and 'u', the full matrix has 1 and a(0, 1) in its first row, 0 and 1 in its
        // second.
        full[i + j * lda] = i == j && letters.diag == 'u' ? T(1) : used ? element : T{};
      }
    }
  }

  template <class Routine>
  Vector<T> run(Routine routine, T alpha) const {
    // The routines overwrite B with their result, so each run starts from a copy and one problem
    // serves several runs.
    Vector<T> x = b;
    routine(&letters.side, &letters.uplo, &letters.trans, &letters.diag, &m, &n, &alpha, a.data(),
            &lda, x.data(), &ldb);
    return x;
  }

  // A combination of the vectors of alpha op(A) X or alpha X op(A), from that of X.
  std::vector<Wide<T>> multiply(const std::vector<Wide<T>>& x, T alpha) const {
    std::vector<Wide<T>> result(order);
    const bool conjugated = letters.trans == 'C',
               by_column = (letters.side == 'L') == (letters.trans == 'n');
    for (int64_t j = 0; j < order; ++j) {
      for (int64_t i = 0; i < order; ++i) {
        const auto element = Wide<T>(conj_if(conjugated, full[i + j * lda])) * Wide<T>(alpha);
        if (by_column) {
          result[i] += element * x[j];
        } else {
          result[j] += element * x[i];
        }
      }
    }
    return result;
  }
};

template <class T>
void expect_right(Letters letters, Shape shape, T alpha) {
  const Problem<T> problem(letters, shape);
  const auto vectors = Vectors::beside(letters.side, shape.order, shape.vectors, problem.ldb);
  const auto input = vectors.combine(problem.b);
  auto scaled = input;
  for (auto& element : scaled) element *= Wide<T>(alpha);
  // Solutions and products grow with alpha, and so does the margin.
  const double limit = tolerance<T>(vectors) * std::abs(alpha);

  const auto solution = problem.run(Routines<T>::solve, alpha);
  const auto product = problem.run(Routines<T>::multiply, alpha);
  // The solution X fulfils op(A) X = alpha B, or X op(A) = alpha B, so it is multiplied back with
  // a factor of 1 and compared with the scaled B. As above, one combination of vectors stands for
  // all of them.
  EXPECT_LE(max_difference(problem.multiply(vectors.combine(solution), T(1)), scaled), limit)
      << "solve " << letters << " order " << shape.order << " vectors " << shape.vectors;
  EXPECT_LE(max_difference(vectors.combine(product), problem.multiply(input, alpha)), limit)
      << "product " << letters << " order " << shape.order << " vectors " << shape.vectors;
  // What lies below B stays.
  for (int64_t j = 0; j < problem.n; ++j) {
    // With m = 17 and ldb = 19, these are rows 17 and 18 of each column.
    for (int64_t at = problem.m + j * problem.ldb; at < (j + 1) * problem.ldb; ++at) {
      ASSERT_EQ(solution[at], problem.b[at]);
      ASSERT_EQ(product[at], problem.b[at]);
    }
  }
}

template <class T>
class TriangularTest : public ThreadedTest {};
TYPED_TEST_SUITE(TriangularTest, Precisions);

TYPED_TEST(TriangularTest, SolvesAndMultipliesInEveryForm) {
  using T = TypeParam;
  for (Letters letters : all_letters()) {
    for (Shape shape : {Shape{1, 1}, {16, 16}, {17, 5}, {150, 1}, {131, 100}, {12, 901}}) {
      expect_right<T>(letters, shape, T(2));
    }
  }
}

// What is done in pieces or squares leaves some rows or vectors over.
TYPED_TEST(TriangularTest, TakesFewRowsBesideManyVectors) {
  for (int32_t code_path : {dod::kBaseline, dod::kAvx2, dod::kAvx512}) {
    this->pretend(code_path);
    for (Letters letters : all_letters()) {
      for (int64_t order = 1; order <= 17; ++order) {
        // Divided by 8, 65 leaves 1 and 92 leaves 4; divided by 16, they leave 1 and 12.
        for (int64_t vectors : {65, 92}) expect_right<TypeParam>(letters, {order, vectors}, 1);
      }
    }
  }
}

// Each way through a large triangle, on either side of the sizes where it is cut: by halves, in
// panels, and whole where the core library has no kernel interface for more.
TYPED_TEST(TriangularTest, TakesLargeTrianglesOnEveryProcessor) {
  using T = TypeParam;
  const std::pair<int32_t, int32_t> roads[] = {
      {dod::kAvx512, 2}, {dod::kManyCore, 2}, {dod::kAvx2, 2}, {dod::kAvx512, 1}};
  const Shape shapes[] = {{767, 5},    {768, 100}, {2000, 1},  {16, 3000},
                          {2000, 100}, {513, 700}, {300, 3000}};
  // Runs on across the roads. Each road takes the 12 combinations with a stored diagonal, and 12
  // is no multiple of the 7 shapes, so the same letters meet another shape on the next road. A
  // reset for each road would repeat the same pairs.
  int turn = 0;
  for (auto [code_path, kernel_api] : roads) {
    this->pretend(code_path, kernel_api);
    for (Letters letters : all_letters()) {
      if (letters.diag == 'N') expect_right<T>(letters, shapes[turn++ % std::size(shapes)], T(2));
    }
  }
}

// The reciprocal of such a diagonal element is infinite, the solution is not.
TYPED_TEST(TriangularTest, DividesByTinyDiagonals) {
  using T = TypeParam;
  using R = Real<T>;
  // A subnormal number: for float about 1.2e-40, whose reciprocal, 8.5e39, lies beyond the largest
  // float, 3.4e38.
  const R tiny = std::numeric_limits<R>::min() / 100;
  for (int32_t code_path : {dod::kBaseline, dod::kAvx2, dod::kAvx512}) {
    this->pretend(code_path);
    for (char side : {'L', 'r'}) {
      Problem<T> problem({side, 'U', 'n', 'N'}, {30, 20});
      // Clears the NaN as well; with only a diagonal left, each unknown is simply b divided by its
      // own element.
      std::fill(problem.a.begin(), problem.a.end(), T{});
      std::fill(problem.b.begin(), problem.b.end(), T(tiny * R(1e5)));
      // Elements 0, 7, 14, 21 and 28 are tiny, the others 1, so ordinary and tiny divisors stand
      // side by side.
      for (int64_t i = 0; i < 30; ++i) problem.a[i * (problem.lda + 1)] = T(i % 7 ? R(1) : tiny);
      const auto x = problem.run(Routines<T>::solve, T(1));
      for (int64_t i = 0; i < 30; ++i) {
        // Follows the first vector: down a column for the left side, along a row, ldb apart, for
        // the right.
        const T solved = x[side == 'L' ? i : i * problem.ldb];
        // b is tiny * 1e5, so dividing by 1 leaves it as it is and dividing by tiny gives 1e5.
        const R expected = i % 7 ? tiny * R(1e5) : R(1e5);
        EXPECT_NEAR(std::abs(solved / expected - T(1)), 0, 1e-4) << side << i << solved;
      }
    }
  }
}

TYPED_TEST(TriangularTest, ClearsBForZeroAlphaWithoutReadingA) {
  using T = TypeParam;
  Problem<T> problem({'L', 'U', 'n', 'N'}, {40, 30});
  std::fill(problem.a.begin(), problem.a.end(), std::numeric_limits<Real<T>>::quiet_NaN());
  // B has a NaN too, so it has to be set to zero: multiplying by alpha would keep the NaN.
  problem.b[0] = problem.a[0];
  for (auto* routine : {Routines<T>::solve, Routines<T>::multiply}) {
    // Negative zero compares equal to zero and must take the same way.
    const auto x = problem.run(routine, T(-0.0));
    for (int64_t j = 0; j < problem.n; ++j) {
      for (int64_t i = 0; i < problem.ldb; ++i) {
        const int64_t at = i + j * problem.ldb;
        // The 2 rows below B keep their old values.
        ASSERT_EQ(x[at], i < problem.m ? T{} : problem.b[at]);
      }
    }
  }
}

class TriangularThreadsTest : public ThreadedTest {};

// How often the sequential solve runs and on how many threads: alone for small problems, on each
// thread's vectors, and once for each half of a large triangle beside few vectors.
TEST_F(TriangularThreadsTest, SharesVectorsAndCutsLargeTriangles) {
  struct Case {
    Shape shape;
    int calls, threads;
  };
  // 768 is cut into two halves, each solved by 2 threads, which makes 4 calls. 1536 is cut twice,
  // into four triangles of 384, each on 8 threads: 32 calls. 767 is not cut, so its 2 calls are
  // one for each thread.
  for (const Case& c : {Case{{16, 16}, 1, 1},
                        {{300, 300}, 8, 8},
                        {{767, 16}, 2, 2},
                        {{768, 16}, 4, 2},
                        {{1536, 200}, 32, 8}}) {
    for (char side : {'L', 'R'}) {
      reset_kernel_calls();
      Problem<double>({side, 'U', 'n', 'N'}, c.shape).run(dod_blas_dtrsm, 1);
      EXPECT_EQ(kernel_calls("dtrsm").count, c.calls) << side << c.shape.order;
      EXPECT_EQ(kernel_calls("dtrsm").threads, c.threads) << side << c.shape.order;
    }
  }
}

TEST_F(TriangularThreadsTest, LeavesSingleVectorsToTheVectorRoutines) {
  for (char side : {'L', 'R'}) {
    for (char trans : {'n', 'T'}) {
      for (bool strict : {false, true}) {
        // Assigned and not added, so that the strict bit of one round does not stay for the next.
        dod::processor_profile().mode = strict ? dod::kBranchOff | dod::kStrict : dod::kBranchOff;
        reset_kernel_calls();
        expect_right<double>({side, 'U', trans, 'N'}, {40, 1}, 1);
        // expect_right solves once and multiplies once, so each vector kernel is due one call; in
        // strict mode neither may run.
        EXPECT_EQ(kernel_calls("dtrsv").count, strict ? 0 : 1);
        EXPECT_EQ(kernel_calls("dtrmv").count, strict ? 0 : 1);
      }
    }
  }
}

TEST_F(TriangularThreadsTest, GivesStrictlyTheSameOnAnyTeam) {
  dod::processor_profile().mode |= dod::kStrict;
  const Problem<double> problem({'L', 'l', 'n', 'N'}, {800, 80});
  for (auto* routine : {dod_blas_dtrsm, dod_blas_dtrmm}) {
    const auto on_eight = problem.run(routine, 1);
    dod_serv_set_num_threads(1);
    EXPECT_EQ(problem.run(routine, 1), on_eight);
    // The first run of the next routine has to be on eight threads again, or both runs would use
    // one and prove nothing.
    dod_serv_set_num_threads(8);
  }
}

}  // namespace
