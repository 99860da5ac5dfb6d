// What a test lets happen at the library's allocations: they fail, or the settings change.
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

// While one of these lives, each allocation changes the number of threads, as any other thread may
// during a call: from 2 to 8, and back.
class ChangingThreads {
 public:
  ChangingThreads();
  ~ChangingThreads();
};

}  // namespace test
