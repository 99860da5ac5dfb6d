// What the library says of others that it opens when a call needs them.
#include <dod/cpds.h>
#include <gtest/gtest.h>

#include "tests/kit/process.hpp"

namespace {

// Solves 2 x = 6 three times, at first without MPI, and prints the errors.
FRESH_CASE(solve_with_communicator) {
  for (const int32_t communicator : {-1, 0, 0}) {
    void* handle[64] = {};
    const int64_t n = 1, ones[] = {1, 2}, quiet = 0, positive_definite = 2;
    int64_t settings[64] = {};
    double a = 2, b = 6, x = 0;
    const auto run = [&](int64_t phase) {
      int64_t error = 0;
      dod_cpds_zazive(handle, &n, &n, &positive_definite, &phase, &n, &a, ones, ones, nullptr, &n,
                      settings, &quiet, &b, &x, &error, &communicator);
      return int(error);
    };
    std::printf("%d\n", run(13));
    std::fflush(stdout);
    run(-1);
  }
}

// The error's number can't tell what is wrong, so a line does, once.
TEST(Libraries, WhatCannotServeIsNamedOnce) {
  const auto output = [](const char* library) {
    return test::run_fresh("solve_with_communicator", {{"DOD_MPI_LIBRARY", library}}).output;
  };
  EXPECT_EQ(output("libnone.so"),
            "0\n"
            "DOD ERROR: libnone.so: cannot open shared object file: No such file or directory.\n"
            "-1\n-1\n");
  EXPECT_EQ(output("libm.so.6"),
            "0\nDOD ERROR: libm.so.6 is not for the MPI of this program.\n-1\n-1\n");
}

}  // namespace
