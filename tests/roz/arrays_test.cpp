// What a program needs that knows the headers alone: the arrays of small factors, written down by
// hand, and a factor from elsewhere.
#include <dod/roz_dispatch.h>
#include <dod/roz_scheduled.h>
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace {

using Integers = std::vector<int64_t>;
using Values = std::vector<double>;

// The factor has the matrix with its first two rows interchanged, where both only change the
// supernode of the other two:
//    9  0  0  2      8  0  1  0
//    0  8  1  0      0  9  0  2
//    0  1  7  3      1  0  7  3
//    2  0  3  6      0  2  3  6
struct Arrays {
  // All fields start out as a valid description of the structure; arrays_for adds the values and
  // where they go.
  int64_t n = 4, nsuper = 3, bs = 1;
  Integers perm = {2, 1, 3, 4};
  // Supernode s has the columns from xsuper[s] up to the next start, here 1, 2 and 3 to 4. Its
  // rows are in lindx from xlindx[s] on: 1 and 3, 2 and 4, 3 and 4.
  Integers xsuper = {1, 2, 3, 5}, xlindx = {1, 3, 5, 7}, lindx = {1, 3, 2, 4, 3, 4};
  // Each column has two values in L. The first two columns have one each in U; the last supernode
  // has none, so the starts in xunz stay at 3.
  Integers xlnz = {1, 3, 5, 7, 9}, xunz = {1, 2, 3, 3, 3}, ipiv = Integers(4), jpiv = Integers(4);
  Values lnz = Values(8), unz = Values(2);
  // The third supernode is changed by two others, 1 and 2, with one row each. Unlike the other
  // starts, those in xupd count from 0.
  Integers nupd = {0, 0, 2}, xupd = {0, 0, 0, 2}, updsn = {1, 2}, updlen = {1, 1};

  // The values of the whole matrix by rows, for L U, or of its upper triangle.
  Values a;
  Integers ia, apos, avpos, iau, aposu;
};

// One way to factorize.
struct Kind {
  // Only unsym decides which arrays are filled; the other two go to the calls as they are.
  int64_t unsym, fact_type, fct_mode;
};

// Entry k of avpos names a value of a, and the same entry of apos its place in the factor. The
// factor's first value is 8, the third of a, so avpos starts with 3 in both cases.
Arrays arrays_for(const Kind& kind) {
  Arrays f;
  if (kind.unsym) {
    f.a = {9, 2, 8, 1, 1, 7, 3, 2, 3, 6};
    // These are starts by the factor's columns, two values of L in each, and not by the rows of a.
    f.ia = {1, 3, 5, 7, 9};
    f.apos = {1, 2, 3, 4, 5, 6, 7, 8};
    f.avpos = {3, 5, 1, 8, 6, 9, 7, 10, 4, 2};  // behind those of L, the two of U
    f.iau = {1, 2, 3, 3, 3};
    f.aposu = {1, 2};
  } else {
    f.a = {9, 2, 8, 1, 7, 3, 6};
    f.ia = {1, 3, 5, 7, 8};
    // A negative place takes a value of the upper triangle as its mirror image below the diagonal.
    // Place 7 is above the diagonal in the last supernode and gets no value.
    f.apos = {1, -2, 3, -4, 5, -6, 8};
    f.avpos = {3, 4, 1, 2, 5, 6, 7};
  }
  return f;
}

TEST(ArraysTest, AreAllThatIsNeeded) {
  const int64_t none = 0, one = 1, threads = 2;
  const double eps = 0;
  // A x in the factor's order, for x = 1, 2, 3, 4.
  const Values x = {1, 2, 3, 4},
               b = {8 * 1 + 1 * 3, 9 * 2 + 2 * 4, 1 + 7 * 3 + 3 * 4, 2 * 2 + 3 * 3 + 6 * 4};
  for (const Kind& kind : {Kind{0, 0, 0}, {0, 2, 0}, {0, 2, 1}, {1, 0, 0}}) {
    SCOPED_TRACE(testing::Message() << kind.unsym << kind.fact_type << kind.fct_mode);
    // Factorizing writes into the arrays, so each kind gets new ones.
    Arrays f = arrays_for(kind);
    int64_t error = -7, replaced, positive, negative, done[3] = {};
    // Both lambdas hold f by reference, so a later change of its fields reaches the calls.
    const auto factorize = [&] {
      return dod_roz_blkl_ll_real(
          nullptr, nullptr, f.a.data(), &threads, &f.n, &f.nsuper, &none, f.xlindx.data(),
          f.lindx.data(), f.xlnz.data(), f.lnz.data(), nullptr, nullptr, nullptr, nullptr,
          f.nupd.data(), f.xupd.data(), nullptr, f.xsuper.data(), f.ipiv.data(), f.ia.data(),
          f.apos.data(), f.avpos.data(), f.perm.data(), nullptr, &none, &error, nullptr,
          f.xunz.data(), f.unz.data(), f.iau.data(), f.aposu.data(), nullptr, &replaced, &eps,
          nullptr, &kind.fct_mode, &none, &negative, &positive, nullptr, done, f.updsn.data(),
          f.updlen.data(), &kind.unsym, &kind.fact_type, &one, &none, &none, nullptr, nullptr,
          nullptr, &none, &f.bs, nullptr);
    };
    ASSERT_EQ(factorize(), 0);
    // Each of the three supernodes is marked as done.
    EXPECT_EQ(Integers(done, done + 3), Integers(3, 1));
    if (!kind.unsym) EXPECT_EQ(positive, 4);

    const int64_t control[2] = {};
    // The right-hand side goes in and the solution comes out in the same array. It is already in
    // the factor's order, as this call gets no permutation.
    Values solution = b;
    const auto solve = [&] {
      return dod_roz_blkslv_ll_real(
          &f.bs, &f.n, &threads, &one, nullptr, &f.nsuper, &one, &f.nsuper, f.xsuper.data(),
          f.xlindx.data(), f.lindx.data(), f.xlnz.data(), f.lnz.data(), f.xunz.data(), f.unz.data(),
          f.ipiv.data(), nullptr, solution.data(), &kind.fct_mode, control, &kind.fact_type,
          &kind.unsym, &one, &none, &none, &none, &error);
    };
    ASSERT_EQ(solve(), 0);
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(solution[i], x[i], 1e-14);

    // This spoils f for further use, so it comes last. Both calls must refuse a negative number of
    // supernodes.
    f.nsuper = -1;
    EXPECT_EQ(factorize(), -1);
    EXPECT_EQ(solve(), -1);
  }
}

// An incomplete factor of a grid, with one column in each supernode.
TEST(ArraysTest, CanBeThoseOfAnIncompleteFactor) {
  constexpr int64_t kSide = 70, kVectors = 3;
  const int64_t n = kSide * kSide, one = 1, none = 0, vectors = kVectors, control[2] = {};
  Integers xsuper, lindx, xlnz{1}, row_supernode, perm;
  Values lnz;
  for (int64_t j = 1; j <= n; ++j) {
    for (Integers* const numbers : {&xsuper, &row_supernode, &perm}) numbers->push_back(j);
    // Column j has its diagonal, the next point in the line and the point one line on. At a line's
    // end the 0 is dropped by i < j, so column 70 has rows 70 and 140. The factor is incomplete
    // because column j + 1 lacks the row j + 70 that elimination would add.
    for (const int64_t i : {j, j % kSide ? j + 1 : 0, j + kSide}) {
      if (i < j || i > n) continue;
      lindx.push_back(i);
      // The diagonal is above 2 and the two others together at most 1.5 in size, which keeps the
      // solution accurate. Where i is a multiple of 7, a zero is stored as an entry.
      lnz.push_back(i == j ? 2 + 1 / double(j) : -double(i % 7) / 8);
    }
    // With one column to a supernode, the starts of the values are also those of the row lists, so
    // both calls get this array twice.
    xlnz.push_back(int64_t(lindx.size()) + 1);
  }
  xsuper.push_back(n + 1);

  // b = L L^T x.
  Values x(n * kVectors), b(n * kVectors);
  for (int64_t i = 0; i < n * kVectors; ++i) x[i] = std::sin(double(i));
  for (int64_t v = 0; v < n * kVectors; v += n) {
    // Column j of L times x is entry j of L^T x. Adding the column times that sum to b builds the
    // product without storing L^T x.
    for (int64_t j = 0; j < n; ++j) {
      double sum = 0;
      for (int64_t k = xlnz[j] - 1; k < xlnz[j + 1] - 1; ++k) sum += lnz[k] * x[v + lindx[k] - 1];
      for (int64_t k = xlnz[j] - 1; k < xlnz[j + 1] - 1; ++k) b[v + lindx[k] - 1] += lnz[k] * sum;
    }
  }
  const auto expect_solution = [&](const Values& found) {
    for (int64_t i = 0; i < n * kVectors; ++i) ASSERT_NEAR(found[i], x[i], 1e-11) << i;
  };
  for (const int64_t threads : {1, 4}) {
    Values solution = b;
    int64_t status = -7;
    EXPECT_EQ(
        dod_roz_blkslv_ll_real(&one, &n, &threads, &vectors, nullptr, &n, &one, &n, xsuper.data(),
                               xlnz.data(), lindx.data(), xlnz.data(), lnz.data(), nullptr, nullptr,
                               nullptr, nullptr, solution.data(), &none, control, &none, &none,
                               &one, &none, &none, &none, &status),
        0);
    expect_solution(solution);

    // Fields that are not set below stay zero.
    zazive_solve_params params{};
    params.n = params.nsuper = n;
    params.real_flag = params.block_size = params.scatter_mode = 1;
    params.mtype = 2;
    params.num_threads = threads;
    // The first solver has overwritten the right-hand side.
    solution = b;
    Values room(n * kVectors);
    int64_t flags[2];
    const Integers controls(61);
    dod_roz_sssslv_thr_zazive(&vectors, room.data(), solution.data(), perm.data(), nullptr,
                              xsuper.data(), xlnz.data(), lindx.data(), xlnz.data(), lnz.data(),
                              nullptr, nullptr, row_supernode.data(), nullptr, nullptr, &params,
                              controls.data(), nullptr, nullptr, nullptr, nullptr, flags, nullptr,
                              nullptr, nullptr, nullptr);
    // This solver's error is read from the parameters, not from a result.
    EXPECT_EQ(params.solve_error, 0);
    expect_solution(solution);
  }
}

}  // namespace
