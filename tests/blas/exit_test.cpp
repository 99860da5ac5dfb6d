// A process may end while one of its threads is still in a call, and so may its children. Without
// room for a kernel's memory it ends, too.
#include <dod/blas.h>
#include <dod/lapack.h>
#include <dod/pdepl_drivers.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <thread>
#include <vector>

#include "core/service/spin.hpp"
#include "tests/kit/process.hpp"

namespace {

std::atomic<int64_t> calls{0};

void call_for_ever() {
  const int64_t n = 100, one = 1;
  const double scalar = 0.5;
  std::vector<double> x(n), y(n);
  for (;; ++calls) {
    dod_blas_daxpy(&n, &scalar, x.data(), &one, y.data(), &one);
    dod_blas_ddot(&n, x.data(), &one, y.data(), &one);
    // These two keep memory for the next calls; the second drops what it has kept longest.
    double a = 4;
    int64_t info;
    dod_lapack_dpotrf("L", &one, &a, &one, &info);
    dod_pdepl_block grid = {.grid_d = x.data(), .nx = 4 + calls % 5, .ny = 9};
    dod_pdepl_d_ft_2d_pp(&grid);
  }
}

// The C library writes out open streams when all destructors have run.
ssize_t write_last(void*, const char*, size_t size) {
  const int64_t before = calls;
  dod::spin_until([=] { return calls > before + 100; });
  return ssize_t(size);
}

FRESH_CASE(returns_from_main_during_calls) {
  std::thread(call_for_ever).detach();
  dod::spin_until([] { return calls > 0; });
  std::fputc(
      '.', fopencookie(nullptr, "w",
                       {.read = nullptr, .write = write_last, .seek = nullptr, .close = nullptr}));
  std::exit(0);
}

TEST(Exit, LetsOtherThreadsGoOn) {
  const test::Outcome outcome = test::run_fresh("returns_from_main_during_calls");
  EXPECT_EQ(outcome.status, 0) << outcome.output;
}

bool call_on_all_cores() {
  const int64_t n = 100'000, one = 1;
  const double alpha = 2;
  std::vector<double> x(n, 3), y(n, 1);
  dod_blas_daxpy(&n, &alpha, x.data(), &one, y.data(), &one);
  return y == std::vector<double>(n, 7);
}

// Whether a child that does this can end by exit().
template <class Work>
bool child_ends(const Work& work) {
  const pid_t child = fork();
  if (child == 0) {
    alarm(60);  // a deadlock must not outlive the test
    std::exit(work() ? 0 : 1);
  }
  int status = -1;
  return waitpid(child, &status, 0) == child && status == 0;
}

FRESH_CASE(has_children) {
  const auto nothing = [] { return true; };
  std::atomic<int> right = call_on_all_cores() + child_ends(nothing) +
                           child_ends(call_on_all_cores) +
                           child_ends([=] { return child_ends(nothing); });
#pragma omp parallel num_threads(3)
  right += child_ends(nothing);
  std::exit(right == 7 ? 0 : 1);
}

TEST(Exit, LetsChildrenEnd) {
#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
  GTEST_SKIP() << "sanitizers miss the parent's other threads";
#endif
  const test::Outcome outcome = test::run_fresh("has_children");
  EXPECT_EQ(outcome.status, 0);
  EXPECT_EQ(outcome.output, "");
}

FRESH_CASE(factors_without_addresses) {
  test::limit_addresses(100 << 20);
  alarm(60);
  const int64_t one = 1;
  double a = 4;
  int64_t info;
  dod_lapack_dpotrf("L", &one, &a, &one, &info);
}

TEST(Exit, ComesWhereNoKernelCanWork) {
#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
  GTEST_SKIP() << "sanitizers need address space";
#endif
  const test::Outcome outcome = test::run_fresh("factors_without_addresses");
  EXPECT_EQ(outcome.status, -SIGABRT);
  EXPECT_TRUE(outcome.output.starts_with("DOD FATAL ERROR: ")) << outcome.output;
}

}  // namespace
