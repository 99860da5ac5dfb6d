// The rank-1 updates: every column once, on as many threads as the columns deserve.
#include <dod/blas.h>

#include "tests/kit/data.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/threaded.hpp"

namespace {

using namespace test;

// Runs one rank-1 update routine over a table of shapes and increments and compares the whole
// matrix with a plain loop in a wider type. The first test below instantiates it through a macro
// for the listed routines on three code paths. The second leaves the values aside and counts
// kernel calls of dger, to see when the columns are shared among threads. For that it sets code
// path, mode and thread count before it resets the counters and makes the call.
template <class Routine, class T>
void expect_plain_update(Routine run, const char* name, bool conjugate, T alpha) {
  struct Case {
    int64_t m, n, incx, incy;
  };
  for (const Case& c : {Case{1, 5000, 1, 1},
                        {5000, 1, -2, 1},
                        {101, 107, 1, -1},
                        {101, 128, -3, -2},
                        {0, 200, 1, 1},
                        {50, 300, 1, 0},
                        {50, 300, 0, 3},
                        {20001, 3, -2, -1},
                        {1000, 700, 1, 1}}) {
    const int64_t lda = c.m + 3;
    auto a = random_vector<T>(lda * c.n),
         expected = a;  // also the padding has to come out as it was
    const auto x = random_vector<T>(span(c.m, c.incx), 2),
               y = random_vector<T>(span(c.n, c.incy), 3);
    for (int64_t j = 0; j < c.n; ++j) {
      // The factor is fixed for a column, and an increment of 0 in y gives every column the same
      // one. Conjugation applies to y alone.
      const auto factor = widen(alpha) * widen(conj_if(conjugate, y[position(j, c.n, c.incy)]));
      for (int64_t i = 0; i < c.m; ++i) {
        T& out = expected[i + j * lda];
        // Rounded to T once per element, after the product and the sum are formed in the wider
        // type.
        out = T(widen(out) + factor * widen(x[position(i, c.m, c.incx)]));
      }
    }
    run(&c.m, &c.n, &alpha, x.data(), &c.incx, y.data(), &c.incy, a.data(), &lda);
    EXPECT_LE(max_difference(a, expected), tolerance<T>())
        << name << " " << c.m << " x " << c.n << " increments " << c.incx << " " << c.incy;
  }
}

using Ger = ThreadedTest;

TEST_F(Ger, EqualsPlainLoop) {
// The fourth character of the routine's name decides about conjugation. In a name of three
// letters, such as ger, index 3 is the terminating zero, so that one does not conjugate.
#define CHECK(p, T, routine)                                                  \
  expect_plain_update(dod_blas_##p##routine, #p #routine, #routine[3] == 'c', \
                      random_vector<T>(1, 7)[0]);
  for (int32_t code_path : {dod::kSse4, dod::kAvx2, dod::kAvx512}) {
    pretend(code_path);
    DOD_FOR_EACH_GER(CHECK)
  }
}

TEST_F(Ger, ThreadsFollowSizeAndReproducibility) {
  struct Case {
    int64_t n;
    int threads, calls;
    // The automatic branch is written to the profile in each case, but is meant to matter where
    // mode is kBranchAuto.
    int32_t mode = dod::kBranchOff, automatic = dod::kBranchAvx512, code_path = dod::kAvx512;
  };
  for (const Case& c : {
           Case{0, 8, 0},
           Case{127, 8, 1},  // from 64 KB on
           Case{128, 8, 8},
           Case{1000, 8, 8},
           Case{1000, 1, 1},
           Case{1000, 8, 1, 3},
           Case{1000, 8, 1, 7},
           Case{1000, 8, 8, 8},  // a branch of one's own
           Case{1000, 8, 1, 7 | dod::kStrict},
           Case{1000, 8, 8, 10 | dod::kStrict},
           Case{1000, 8, 1, dod::kBranchAuto, 7},
           Case{1000, 8, 8, dod::kBranchAuto, 8},
           Case{1000, 8, 1, dod::kBranchOff, 12, 1},
           Case{1000, 8, 8, dod::kBranchOff, 12, 3},
       }) {
    pretend(c.code_path);
    dod::processor_profile().mode = c.mode;
    dod::processor_profile().auto_branch = c.automatic;
    dod_serv_set_num_threads(c.threads);
    const int64_t m = 64, one = 1;
    const double alpha = 1;
    // One column more than needed keeps the pointers valid for n = 0.
    const std::vector<double> x(m), y(c.n + 1);
    std::vector<double> a(m * (c.n + 1));
    reset_kernel_calls();
    dod_blas_dger(&m, &c.n, &alpha, x.data(), &one, y.data(), &one, a.data(), &m);
    // With 64 rows of doubles a column has 512 bytes, so 127 columns are 65024 bytes and make one
    // call, while 128 are 65536 and make eight.
    EXPECT_EQ(kernel_calls("dger").count, c.calls) << c.n << " columns, mode " << c.mode;
    EXPECT_EQ(kernel_calls("dger").threads, c.calls) << c.n << " columns, mode " << c.mode;
  }
}

}  // namespace
