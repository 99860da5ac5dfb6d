// Makes the library's allocations fail on demand.
#pragma once

namespace test {

// While one of these lives, the n-th allocation from now (counted from 1) and, if asked, all later
// ones give no memory.
class FailingAllocation {
 public:
  explicit FailingAllocation(int n, bool and_later = false);
  ~FailingAllocation();
  bool failed() const;  // whether one was refused
};

}  // namespace test
