// Many small matrices in compact arrays: every element lies where the format says, and each matrix
// gets the result that it would get alone, on every processor and any team.
#include "core/blas/compact.hpp"

#include <dlfcn.h>
#include <dod/blas.h>
#include <gtest/gtest.h>

#include "tests/kit/compact.hpp"
#include "tests/kit/gemm.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

using Product = dod::CompactProduct<double>;
using Solve = dod::CompactSolve<double>;
using Pack = dod::CompactCopy<const double, double>;
using Unpack = dod::CompactCopy<double, const double>;
// The short name in quotes is the one under which ThreadsShareTheBlocks asks is_shared about a
// kernel, so the two must stay the same.
#define COUNTED(name, Record)                          \
  DOD_COUNT_KERNEL(dod_blas_xd##name##_compact, #name, \
                   (const Record* all, int64_t first, int64_t count), (all, first, count))
COUNTED(gemm, Product)
COUNTED(trsm, Solve)
COUNTED(gepack, Pack)
COUNTED(geunpack, Unpack)

namespace {

using namespace test;

// Complex factors go by address.
template <class T>
auto factor(const T& value) {
  // The address is that of the caller's own object. A temporary such as factor(T(1)) lives until
  // the end of the full expression, which covers the call it is an argument of; a pointer kept for
  // a later statement would dangle.
  if constexpr (is_complex<T>) {
    return &value;
  } else {
    return value;
  }
}

// Gives the typed tests one name for each routine, whatever the precision: for double, gemm is
// dod_blas_dgemm_compact.
template <class T>
struct Routines {
  static constexpr auto* gemm = DOD_ROUTINE(T, dod_blas_, gemm_compact);
  static constexpr auto* trsm = DOD_ROUTINE(T, dod_blas_, trsm_compact);
  static constexpr auto* pack = DOD_ROUTINE(T, dod_blas_, gepack_compact);
  static constexpr auto* unpack = DOD_ROUTINE(T, dod_blas_, geunpack_compact);
};

template <class T>
class CompactTest : public ThreadedTest {
 protected:
  // Every format on every processor, and counts that fill a block, several or none; the last one is
  // enough for a team.
  template <class Check>
  void everywhere(Check check) {
    for (int32_t format : kFormats) {
      for (int64_t count : {0, 1, 8, 21}) check(format, count);
      for (int32_t path : {dod::kBaseline, dod::kAvx2}) {
        pretend(path);
        check(format, 9);
      }
      pretend(dod::kAvx512);
      for (int threads : {1, 3, 8}) {
        dod_serv_set_num_threads(threads);
        // 1501 is odd, so with any even number of matrices to a block the last block is only
        // partly filled, and a team has to divide an uneven number of matrices.
        check(format, 1501);
      }
#pragma omp parallel num_threads(2)
#pragma omp single
      // One thread of the two makes the call while the other waits at the end of the single
      // construct, so the routine is entered from inside a parallel region that is already active.
      check(format, 1501);
    }
  }
};
TYPED_TEST_SUITE(CompactTest, Precisions);

// Seven matrices serve for any count, so a reference result is computed seven times and not 1501
// times.
constexpr int64_t kDistinct = 7;

TYPED_TEST(CompactTest, PackingFollowsTheOrder) {
  using T = TypeParam;
  this->everywhere([](int32_t format, int64_t count) {
    for (const CompactShape& shape : {CompactShape{kByColumns, format, 4, 4, count},
                                      {kByColumns, format, 19, 2, count, 1},
                                      {kByRows, format, 3, 5, count, 2},
                                      {kByRows, format, 2, 9, count}}) {
      const int64_t elements = shape.m * shape.n;
      const CompactArray<T> expected(shape, random_matrices<T>(kDistinct, elements, 1));
      // The separate matrices have the same layout, and other gaps.
      CompactShape alone = shape;
      alone.count = 1;
      alone.format = 7;
      // Padded shapes get different leading dimensions on the two sides: 19 by 2 by columns with a
      // gap of 1 has 20 in the compact array and 22 in the separate matrices. A routine that took
      // one for the other would misplace elements.
      alone.gap = shape.gap ? 3 : 0;
      const T marker = T(-77);
      // All unpacked matrices exist at full size before their addresses go into the list of
      // targets, and the outer vector must not change after that. The marker shows later which
      // elements were never written.
      Matrices<T> separate, unpacked(count, Vector<T>(alone.extent(), marker));
      std::vector<const T*> from;
      std::vector<T*> to;
      for (int64_t i = 0; i < count; ++i) {
        separate.push_back(CompactArray<T>(alone, {expected.matrix(i)}).data);
        to.push_back(unpacked[i].data());
      }
      for (const auto& each : separate) from.push_back(each.data());

      // An element that pack leaves out stays NaN and cannot hold the right value by chance.
      Vector<T> packed(expected.data.size(), T(std::numeric_limits<Real<T>>::quiet_NaN()));
      Routines<T>::pack(shape.layout, shape.m, shape.n, from.data(), alone.ld(), packed.data(),
                        shape.ld(), format, count);
      // Packing only moves elements and computes nothing, so no difference is allowed, not even a
      // rounding error.
      EXPECT_EQ(max_difference(packed, expected.data), 0) << shape.name();

      // Other matrices follow in the last block, of which nothing may arrive.
      CompactShape more = shape;
      more.count += 5;
      // The same seed gives the same matrices as before, so the separate ones still tell what
      // unpack has to deliver. The call below gets the smaller count, and there are targets for no
      // more than that.
      const CompactArray<T> given(more, random_matrices<T>(kDistinct, elements, 1));
      Routines<T>::unpack(shape.layout, shape.m, shape.n, to.data(), alone.ld(), given.data.data(),
                          shape.ld(), format, count);
      int64_t wrong = 0;
      for (int64_t i = 0; i < count; ++i) {
        for (int64_t e = 0; e < alone.extent(); ++e) {
          // Only NaN differs from itself, and in the separate matrices it stands where no element
          // of the matrix lies. There unpack must leave the marker -77 as it was.
          const T wanted = separate[i][e] == separate[i][e] ? separate[i][e] : marker;
          wrong += unpacked[i][e] != wanted;
        }
      }
      EXPECT_EQ(wrong, 0) << shape.name();
    }
  });
}

// The reference routine takes letters where the library takes numbers: 111 gives N, 112 gives T
// and 113 gives C. Any other number would read outside the string.
char letter(int32_t operation) { return "NTC"[operation - 111]; }

TYPED_TEST(CompactTest, Products) {
  using T = TypeParam;
  struct Case {
    int32_t layout, transa, transb;
    int64_t m, n, k;
    int alpha, beta;
  };
  const Case cases[] = {
      {kByColumns, 111, 111, 4, 4, 4, 1, 1},  {kByColumns, 112, 113, 7, 3, 5, 2, 0},
      {kByRows, 113, 111, 3, 6, 2, -1, 2},    {kByRows, 113, 113, 5, 5, 9, 1, 1},
      {kByColumns, 111, 113, 1, 9, 3, 0, 3},  {kByColumns, 111, 112, 8, 8, 0, 1, -1},
      {kByColumns, 111, 112, 8, 1, -1, 1, 2}, {kByColumns, 111, 111, 0, 3, 3, 1, 0}};
  for (const Case& c : cases) {
    // A negative inner size counts as 0 in the reference, while the routine itself gets the -1.
    // With beta 2 that case must return twice the old result.
    const int64_t k = std::max<int64_t>(c.k, 0);
    const auto shaped = [&](int32_t format, int64_t count, int32_t operation, int64_t m,
                            int64_t n) {
      // The sizes are those after the operation, so a transposed factor is stored the other way
      // round: in the second case the first factor acts as 7 by 5 and is stored as 5 by 7.
      return operation == 111 ? CompactShape{c.layout, format, m, n, count, 1}
                              : CompactShape{c.layout, format, n, m, count, 1};
    };
    const T nan = T(std::numeric_limits<Real<T>>::quiet_NaN());
    auto a = random_matrices<T>(kDistinct, c.m * k, 1);
    const auto b = random_matrices<T>(kDistinct, k * c.n, 20);
    auto before = random_matrices<T>(kDistinct, c.m * c.n, 40);
    // A factor with an imaginary part, where there is one; zero factors read nothing.
    T alpha = T(c.alpha), beta = T(c.beta);
    if constexpr (is_complex<T>) {
      // The third case thus has alpha -1 + 0.5i and beta 2 - 2i, so a kernel that drops the
      // imaginary part of a factor cannot pass.
      if (c.transa == 113) alpha += T(0, 0.5), beta -= T(0, 2);
    }
    // Any use of this element would carry NaN into the first result, which must be just three
    // times the old one in the case with alpha 0.
    if (alpha == T{}) a[0][0] = nan;
    Matrices<T> expected = before;
    // The reference has taken its copy above and so starts from finite numbers; only the library
    // gets NaN. Filling in the NaN before the copy would spoil the expected values too.
    if (beta == T{}) before.assign(kDistinct, Vector<T>(c.m * c.n, nan));
    // Only the row counts of these two are used. The plain matrices lie by columns without gaps
    // whatever the layout of the case, so the stored row count is their leading dimension.
    const auto shape_a = shaped(7, 1, c.transa, c.m, k), shape_b = shaped(7, 1, c.transb, k, c.n);
    for (int64_t i = 0; i < kDistinct; ++i) {
      plain_gemm(letter(c.transa), letter(c.transb), c.m, c.n, k, alpha, a[i], shape_a.m, b[i],
                 shape_b.m, beta, expected[i], c.m);
    }
    this->everywhere([&](int32_t format, int64_t count) {
      const CompactArray<T> in_a(shaped(format, count, c.transa, c.m, k), a);
      const CompactArray<T> in_b(shaped(format, count, c.transb, k, c.n), b);
      // Made anew for each check, because the product overwrites it and the next check needs the
      // old values again.
      CompactArray<T> result(shaped(format, count, 111, c.m, c.n), before);
      Routines<T>::gemm(c.layout, c.transa, c.transb, c.m, c.n, c.k, factor(alpha),
                        in_a.data.data(), in_a.shape.ld(), in_b.data.data(), in_b.shape.ld(),
                        factor(beta), result.data.data(), result.shape.ld(), format, count);
      EXPECT_LE(result.distance(expected), 4 * tolerance<T>(k))
          << result.shape.name() << " " << c.transa << " " << c.transb;
    });
  }
}

// The quotient fits where the reciprocal of the diagonal would not.
TYPED_TEST(CompactTest, SolvesWithTinyDiagonals) {
  using T = TypeParam;
  // In double this is about 4.9e-322, and its reciprocal overflows to infinity. The right side 5 *
  // tiny is still an exact multiple of the smallest number, so a division gives exactly 5 back.
  const Real<T> tiny = 100 * std::numeric_limits<Real<T>>::denorm_min();
  const int64_t n = 2;
  // The others stay as they are beside them.
  Matrices<T> a(kDistinct, {T(2), T(3), T(0), T(4)}), x = random_matrices<T>(kDistinct, n, 1),
                                                      b = x;
  a[1] = {T(tiny), T(0), T(0), T(tiny)};
  x[1] = {T(5), T(-7)};
  for (int64_t i = 0; i < kDistinct; ++i) {
    // The four elements go by columns, so this is a lower triangle times x: the first matrix gives
    // 2 * x0 and 3 * x0 + 4 * x1, the second gives 5 * tiny and -7 * tiny.
    b[i] = {a[i][0] * x[i][0], a[i][1] * x[i][0] + a[i][3] * x[i][1]};
  }
  this->everywhere([&](int32_t format, int64_t count) {
    const CompactArray<T> triangles({kByColumns, format, n, n, count}, a);
    CompactArray<T> result({kByColumns, format, n, 1, count}, b);
    Routines<T>::trsm(kByColumns, 141, 122, 111, 131, n, 1, factor(T(1)), triangles.data.data(), n,
                      result.data.data(), n, format, count);
    EXPECT_LE(result.distance(x), 4 * tolerance<T>(n)) << result.shape.name();
  });
}

// B is made from its solution.
TYPED_TEST(CompactTest, Solves) {
  using T = TypeParam;
  int turn = 0;
  for (int32_t side : {141, 142}) {
    for (int32_t uplo : {121, 122}) {
      for (int32_t operation : {111, 112, 113}) {
        // Diagonal kind and layout take turns instead of multiplying the cases: the kind changes
        // with every case, the layout after every three. Turn 4 gives 131 and 102. The increment
        // must stay in the last declarator, since the first one reads the same turn.
        const int32_t diag = 131 + turn % 2, layout = 101 + turn++ / 3 % 2;
        const int64_t m = 7, n = 5, order = side == 141 ? m : n;
        auto a = random_matrices<T>(kDistinct, order * order, 1), full = a;
        const auto x = random_matrices<T>(kDistinct, m * n, 20);
        auto b = x;
        // B is half the product and the solve multiplies it by 2, so the two cancel without
        // rounding and X comes back.
        const T alpha = T(2), inverse = T(Real<T>(0.5));
        for (int64_t i = 0; i < kDistinct; ++i) {
          for (int64_t e = 0; e < order * order; ++e) {
            const int64_t row = e % order, column = e / order;
            // A heavy diagonal and light elements beside it keep the solve from magnifying
            // rounding errors beyond the tolerance.
            a[i][e] = row == column ? a[i][e] + T(3) : a[i][e] / T(Real<T>(order));
            const bool used =
                (uplo == 121 ? row <= column : row >= column) && !(row == column && diag == 132);
            // The reference multiplies by a full matrix, so what the solve must take for granted
            // is written out here: 0 in the other triangle and 1 on a unit diagonal.
            full[i][e] = used ? a[i][e] : T(row == column);
            // The routine gets NaN in those places, so reading one of them spoils the solution.
            if (!used) a[i][e] = T(std::numeric_limits<Real<T>>::quiet_NaN());
          }
          if (side == 141) {
            plain_gemm(letter(operation), 'N', m, n, m, inverse, full[i], m, x[i], m, T(0), b[i],
                       m);
          } else {
            // From the right the triangle has the order n, and the operation belongs to the second
            // factor.
            plain_gemm('N', letter(operation), m, n, n, inverse, x[i], m, full[i], n, T(0), b[i],
                       m);
          }
        }
        this->everywhere([&](int32_t format, int64_t count) {
          const CompactArray<T> triangles({layout, format, order, order, count, 1}, a);
          CompactArray<T> result({layout, format, m, n, count, 2}, b);
          Routines<T>::trsm(layout, side, uplo, operation, diag, m, n, factor(alpha),
                            triangles.data.data(), order + 1, result.data.data(), result.shape.ld(),
                            format, count);
          EXPECT_LE(result.distance(x), 8 * tolerance<T>(order))
              << result.shape.name() << " " << side << " " << uplo << " " << operation;
        });
      }
    }
  }
}

TYPED_TEST(CompactTest, SolvesWithoutAFactorAreZero) {
  using T = TypeParam;
  const Vector<T> singular(16 * 9);
  for (int32_t format : kFormats) {
    Vector<T> b(16 * 9, T(std::numeric_limits<Real<T>>::quiet_NaN()));
    // Dividing by the zero diagonal, or scaling the old B by 0, would leave NaN. B must be set to
    // 0 outright, and the zero triangle doubles as the expected result.
    Routines<T>::trsm(102, 141, 121, 111, 131, 3, 3, factor(T{}), singular.data(), 3, b.data(), 3,
                      format, 16);
    EXPECT_EQ(b, singular);
  }
}

using CompactTeamTest = ThreadedTest;

TEST_F(CompactTeamTest, ThreadsShareTheBlocks) {
  const CompactShape shape{kByColumns, 182, 8, 8, 3000};
  CompactArray<double> a(shape, random_matrices<double>(1, 64, 1)), c = a;
  std::vector<double> matrix(64);
  std::vector<const double*> from(3000, matrix.data());
  // The threads only read the one source matrix, so all addresses in the source list may be equal.
  // Unpacking writes, so each result needs storage of its own.
  std::vector<std::vector<double>> results(3000, matrix);
  std::vector<double*> to;
  for (auto& each : results) to.push_back(each.data());
  EXPECT_TRUE(is_shared("gemm", [&] {
    dod_blas_dgemm_compact(102, 111, 111, 8, 8, 8, 1, a.data.data(), 8, a.data.data(), 8, 0,
                           c.data.data(), 8, 182, 3000);
  }));
  EXPECT_TRUE(is_shared("trsm", [&] {
    // The unit diagonal spares the solve a division by random numbers. Only the sharing of the
    // work is checked here, not the values.
    dod_blas_dtrsm_compact(102, 141, 121, 111, 132, 8, 8, 1, a.data.data(), 8, c.data.data(), 8,
                           182, 3000);
  }));
  EXPECT_TRUE(is_shared("geunpack", [&] {
    dod_blas_dgeunpack_compact(102, 8, 8, to.data(), 8, c.data.data(), 8, 182, 3000);
  }));
  EXPECT_TRUE(is_shared("gepack", [&] {
    dod_blas_dgepack_compact(102, 8, 8, from.data(), 8, c.data.data(), 8, 182, 3000);
  }));
}

TEST_F(CompactTeamTest, FormatFollowsTheProcessor) {
  for (auto [path, format] :
       {std::pair{0, 181}, {3, 181}, {4, 182}, {5, 182}, {6, 183}, {7, 183}}) {
    // Written straight into the profile, so each call has to look at the path anew. The format
    // changes at paths 4 and 6.
    dod::processor_profile().code_path = path;
    EXPECT_EQ(dod_blas_get_format_compact(), format) << path;
  }
}

}  // namespace
