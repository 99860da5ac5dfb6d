// The kernels for a single right-hand side: what they solve with a supernode, multiplied back in a
// wider type, for each width and processor.
#include "core/roz/narrow_solve.hpp"

#include <numeric>

#include "tests/kit/data.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;
using dod::Matrix;
using dod::roz::NarrowRun;

template <class Types>
class NarrowSolveTest : public ThreadedTest {};
TYPED_TEST_SUITE(NarrowSolveTest, Precisions);

// A supernode behind some rows that it leaves alone. Of the rows below it every other one is in its
// list, and the last three are owed what comes to them.
template <class T, class I>
struct OneSupernode {
  static constexpr int64_t kBefore = 3, kOwed = 3;

  int64_t width, below, height = width + below, end = kBefore + width + 2 * (below - kOwed);
  std::vector<I> xsuper, rows, place;
  std::vector<int64_t> xlindx = {1, 1}, xlnz, xunz;
  Vector<T> l = random_vector<T>(height * width, 1), u = random_vector<T>(below * width, 2);

  OneSupernode(int64_t width, int64_t below) : width(width), below(below) {
    xsuper = {I(kBefore + 1), I(kBefore + width + 1)};
    for (int64_t j = -kBefore; j <= width; ++j) {
      xlnz.push_back(1 + j * height);
      xunz.push_back(1 + j * below);
    }
    for (int64_t i = 0; i < width; ++i) {
      rows.push_back(I(kBefore + i + 1));
      l[i * (height + 1)] += T(8);
    }
    for (int64_t i = 0; i < below; ++i) rows.push_back(I(kBefore + width + 2 * i + 1));
    place.resize(size());
    std::iota(place.rbegin(), place.rend(), I(0));
  }
  int64_t size() const { return kBefore + width + 2 * below + 1; }

  dod::roz::Supernodes<T, I> view() {
    dod::roz::Supernodes<T, I> f;
    f.n = size(), f.nsuper = 1;
    f.xsuper = xsuper.data(), f.xlindx = xlindx.data(), f.lindx = rows.data();
    f.xlnz = xlnz.data(), f.lnz = l.data(), f.xunz = xunz.data(), f.unz = u.data();
    return f;
  }
  // An element of the triangle that a step solves with, as it stands, and of the rows below it.
  Wide<T> element(bool upper, bool unit, int64_t i, int64_t j) const {
    if (i == j) return unit ? Wide<T>(1) : widen(l[i * (height + 1)]);
    return (i < j) == upper ? widen(l[i + j * height]) : Wide<T>(0);
  }
  Wide<T> rest(bool upper, int64_t i, int64_t j) const {
    return widen(upper ? u[i + j * below] : l[width + i + j * height]);
  }
};

template <class T, class I>
void check_steps(int64_t width, int64_t below) {
  OneSupernode<T, I> one(width, below);
  const int64_t n = one.size(), first = one.kBefore;
  std::vector<I> pivots(n);
  for (int64_t i = 0; i < width; ++i) pivots[first + i] = I(i + 1);
  for (const int way : {0, 1, 2, 4, 5, 6, 8, 12}) {
    const bool upper = way & 1, unit = way & 2, goes_forward = way & 4, swaps = way & 8;
    SCOPED_TRACE(testing::Message() << width << " columns, " << below << " rows, way " << way);
    pivots[first] = I(swaps ? width : 1);
    const auto b = random_vector<T>(n, 3), debts = random_vector<T>(n, 4);
    auto x = b, owed = debts, products = b;
    NarrowRun<T, I> run{one.view(), {0, 1}, upper, unit, pivots.data(), x.data()};
    run.products = products.data(), run.end = one.end, run.place = one.place.data(),
    run.owed = owed.data();
    const auto& kernels = dod::roz::narrow_solve<T, I>();
    ASSERT_EQ((goes_forward ? kernels.forward : kernels.backward)(run), goes_forward ? 1 : 0);

    // Rows are interchanged before the way forward, and after that backward.
    auto given = b, solution = x;
    if (swaps)
      std::swap((goes_forward ? given : solution)[first],
                (goes_forward ? given : solution)[first + width - 1]);
    double worst = 0;
    const auto compare = [&](Wide<T> a, T b) {
      worst = std::max(worst, double(std::abs(a - widen(b))));
    };
    // Forward it solves with L or U^T, backward with U or L^T.
    const bool transposed = upper == goes_forward;
    for (int64_t i = 0; i < width; ++i) {
      Wide<T> sum = 0;
      for (int64_t j = 0; j < width; ++j) {
        sum += (transposed ? one.element(upper, unit, j, i) : one.element(upper, unit, i, j)) *
               widen(solution[first + j]);
      }
      for (int64_t k = 0; k < below && !goes_forward; ++k) {
        sum += one.rest(upper, k, i) * widen(given[one.rows[width + k] - 1]);
      }
      compare(sum, given[first + i]);
    }
    for (int64_t k = 0; k < below && goes_forward; ++k) {
      const int64_t row = one.rows[width + k] - 1, place = one.place[row];
      Wide<T> sum = 0;
      for (int64_t j = 0; j < width; ++j) {
        sum += one.rest(upper, k, j) * widen(solution[first + j]);
      }
      compare(widen(row < one.end ? b[row] : debts[place]) + (row < one.end ? -sum : sum),
              row < one.end ? x[row] : owed[place]);
      x[row] = b[row], owed[place] = debts[place];
    }
    // Ones on the diagonal let a solution grow.
    EXPECT_LE(worst, tolerance<T>() * (unit ? 200 : 4));
    std::copy_n(b.begin() + first, width, x.begin() + first);
    EXPECT_TRUE(x == b && owed == debts);
  }
}

TYPED_TEST(NarrowSolveTest, SolvesWithASupernode) {
  for (const int32_t code_path : {dod::kBaseline, dod::kAvx2}) {
    this->pretend(code_path);
    for (int64_t width = 1; width <= 8; ++width) {
      for (const int64_t below : {3, 4, 11, 70}) {
        check_steps<TypeParam, int32_t>(width, below);
        check_steps<TypeParam, int64_t>(width, below);
      }
    }
  }
}

}  // namespace
