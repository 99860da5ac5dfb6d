// A process may end while one of its threads is still in a call.
#include <dod/blas.h>
#include <gtest/gtest.h>

#include <atomic>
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

}  // namespace
