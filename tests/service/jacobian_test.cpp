// Jacobian matrices of a function whose derivatives are known.
#include <dod/trs.h>

#include <atomic>

#include "tests/kit/data.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

// One row for each function and one column for each variable. The matrices are stored by columns,
// so element (i, j) is at i + j * m.
constexpr int64_t kRows = 5, kColumns = 40;

// f[i] = sum over j of (i + 1) x[j]^2 + j x[j].
template <class R>
void squares(const int64_t* m, const int64_t* n, const R* x, R* f) {
  for (int64_t i = 0; i < *m; ++i) {
    f[i] = 0;
    for (int64_t j = 0; j < *n; ++j) f[i] += R(i + 1) * x[j] * x[j] + R(j) * x[j];
  }
}

// The last argument is the pointer that the caller gives to jacobix, here a counter. It is atomic
// so that the count holds even when evaluations come from several threads at once.
template <class R>
void counted_squares(const int64_t* m, const int64_t* n, const R* x, R* f, void* calls) {
  ++*static_cast<std::atomic<int>*>(calls);
  squares(m, n, x, f);
}

template <class R>
class Jacobian : public test::ThreadedTest {};
TYPED_TEST_SUITE(Jacobian, test::RealPrecisions);

TYPED_TEST(Jacobian, HoldsTheDerivatives) {
  using R = TypeParam;
  constexpr bool kSingle = sizeof(R) == 4;
  const auto jacobi = [] {
    if constexpr (kSingle)
      return dod_trs_sjacobi;
    else
      return dod_trs_djacobi;
  }();
  const auto jacobix = [] {
    if constexpr (kSingle)
      return dod_trs_sjacobix;
    else
      return dod_trs_djacobix;
  }();
  const int64_t m = kRows, n = kColumns, none = 0;
  // A central difference of a quadratic function has no truncation error, so these steps can be
  // large and only rounding is left to tolerate.
  const R eps = kSingle ? R(0.03) : R(1e-5), zero = 0;
  std::vector<R> x = test::random_vector<R>(n), a(m * n), b(m * n);
  // Three points at or below eps, where a step relative to x would be zero or tiny. The step there
  // is eps itself.
  x[0] = 0;
  x[1] = eps;
  x[2] = -eps / 2;
  const std::vector<R> point = x;
  std::atomic<int> calls = 0;
  EXPECT_EQ(jacobi(squares<R>, &n, &m, a.data(), x.data(), &eps), DOD_TRS_SUCCESS);
  EXPECT_EQ(jacobix(counted_squares<R>, &n, &m, b.data(), x.data(), &eps, &calls), DOD_TRS_SUCCESS);
  // Two evaluations for each column, 80 in all.
  EXPECT_EQ(calls, 2 * n);
  EXPECT_EQ(x, point);
  EXPECT_EQ(a, b);
  // The values are some hundreds, so that a difference over 2 eps x loses as many digits.
  for (int64_t j = 0; j < n; ++j) {
    const double step = std::abs(x[j]) <= eps ? eps : eps * std::abs(double(x[j]));
    const double tolerance = 2000 * std::numeric_limits<R>::epsilon() / step;
    for (int64_t i = 0; i < m; ++i) {
      // With x[3] = 0.5, element (1, 3) is 2 * 2 * 0.5 + 3 = 5.
      EXPECT_NEAR(a[i + j * m], 2.0 * (i + 1) * x[j] + double(j), tolerance) << i << ' ' << j;
    }
  }

  // Starts from zero again, because neither a refused call nor one that runs out of memory may
  // evaluate the function.
  calls = 0;
  EXPECT_EQ(jacobi(nullptr, &n, &m, a.data(), x.data(), &eps), DOD_TRS_INVALID_OPTION);
  EXPECT_EQ(jacobi(squares<R>, &none, &m, a.data(), x.data(), &eps), DOD_TRS_INVALID_OPTION);
  EXPECT_EQ(jacobi(squares<R>, &n, &m, a.data(), x.data(), &zero), DOD_TRS_INVALID_OPTION);
  EXPECT_EQ(jacobix(counted_squares<R>, &n, &m, a.data(), x.data(), &eps, nullptr),
            DOD_TRS_INVALID_OPTION);
  for (const int nth : {1, 2}) {
    const test::FailingAllocation failing(nth);
    EXPECT_EQ(jacobix(counted_squares<R>, &n, &m, a.data(), x.data(), &eps, &calls),
              DOD_TRS_OUT_OF_MEMORY);
  }
  EXPECT_EQ(calls, 0);
}

}  // namespace
