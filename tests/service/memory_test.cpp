// Memory that callers and the library hand each other.
#include <dod/core/serv.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace {

TEST(Memory, BeginsAtAMultipleOfTheAlignment) {
  using Get = void* (*)(uint64_t bytes, int32_t alignment);
  const Get getters[] = {
      dod_serv_malloc,
      [](uint64_t bytes, int32_t alignment) { return dod_serv_calloc(1, bytes, alignment); },
      [](uint64_t bytes, int32_t alignment) {
        return dod_serv_realloc(dod_serv_allocate(bytes, 16), bytes, alignment);
      }};
  for (const Get get : getters) {
    for (const int32_t alignment : {0, 16, 64, 4096}) {
      // Any block can begin at such a place by chance, but not many in a row.
      std::vector<void*> blocks;
      for (const uint64_t bytes : {0, 8, 24, 40, 1000, 5000, 200'000, 5'000'000}) {
        blocks.push_back(get(bytes, alignment));
        EXPECT_EQ(uintptr_t(blocks.back()) % std::max(alignment, 64), 0)
            << bytes << " bytes at " << alignment;
      }
      std::for_each(blocks.begin(), blocks.end(), dod_serv_free);
    }
  }
}

}  // namespace
