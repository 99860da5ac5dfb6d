#include <gtest/gtest.h>

#include "tests/kit/process.hpp"

int main(int argc, char** argv) {
  test::run_requested_case();
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
