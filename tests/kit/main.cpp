#include <dod/serv.h>
#include <gtest/gtest.h>

#include "tests/kit/process.hpp"

int main(int argc, char** argv) {
  test::run_requested_case();
  // Small problems have the threads that a test asks for.
  dod_serv_set_dynamic(0);
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
