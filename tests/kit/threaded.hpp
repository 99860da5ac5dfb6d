// Fixtures for threaded routines.
#pragma once

#include <dod/serv.h>
#include <gtest/gtest.h>

#include "core/service/profile.hpp"

namespace test {

// So many threads, whatever the machine has.
template <int kThreads>
class TeamTest : public testing::Test {
 protected:
  void SetUp() override {
    dod_serv_set_dynamic(0);
    dod_serv_set_num_threads(kThreads);
  }
};

// Eight threads, and afterwards the processor that the machine has.
class ThreadedTest : public TeamTest<8> {
 protected:
  void TearDown() override { dod::processor_profile() = machine_; }

  // Takes the road of another processor, as far as this one can run its kernels.
  void pretend(int32_t code_path, int32_t kernel_api = 2) {
    dod::processor_profile().code_path = std::min(code_path, machine_.code_path);
    dod::processor_profile().kernel_api = kernel_api;
  }

 private:
  const dod::ProcessorProfile machine_ = dod::processor_profile();
};

}  // namespace test
