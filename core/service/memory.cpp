// Aligned memory for the whole library.
#include <dod/core/serv.h>
#include <malloc.h>
#include <sys/mman.h>

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <cstring>

namespace {

// A cache line, so that two threads' blocks never share one; also what AVX-512 loads like best.
constexpr size_t kLeastAlignment = 64;

// Large blocks ask for large pages: most work arrays live for one call, and the first touch of
// small pages can cost more than the call's own work on them, most of all when several threads meet
// there. They take whole pages, because the system would cut a rest into hundreds of small ones.
constexpr size_t kLargePage = 2 << 20, kLargeBlock = 2 * kLargePage;

// The system's allocator keeps the memory of a freed block for the next one, if a block of that
// size with its alignment has been freed before. Ours would stay just below that for ever, and each
// call would clear its work arrays anew. So one that is never touched shows it the largest size at
// first.
bool keeps_freed_blocks() {
  void* volatile largest = std::malloc((32 << 20) - (64 << 10));
  std::free(largest);
  return true;
}

constexpr size_t kMapped = 128 << 10;  // blocks that the system's allocator would map at first

void* aligned_block(uint64_t bytes, int32_t alignment) {
  if (bytes >= kMapped) {
    [[maybe_unused]] static const bool kept_from_now_on = keeps_freed_blocks();
  }
  size_t kept = std::max<int64_t>(alignment, kLeastAlignment);
  const bool large = bytes >= kLargeBlock;
  if (large) {
    kept = std::max(kept, kLargePage);
    if (__builtin_add_overflow(bytes, -bytes % kLargePage, &bytes)) return nullptr;
  }
  void* block = nullptr;
  if (posix_memalign(&block, kept, std::max<uint64_t>(bytes, 1)) != 0) return nullptr;
  if (large) madvise(block, bytes, MADV_HUGEPAGE);
  return block;
}

}  // namespace

void* dod_serv_malloc(uint64_t bytes, int32_t alignment) { return aligned_block(bytes, alignment); }

void* dod_serv_calloc(uint64_t count, uint64_t bytes, int32_t alignment) {
  uint64_t total;
  if (__builtin_mul_overflow(count, bytes, &total)) return nullptr;
  void* block = aligned_block(total, alignment);
  return block ? std::memset(block, 0, total) : nullptr;
}

void* dod_serv_realloc(void* block, uint64_t bytes, int32_t alignment) {
  // What gets smaller stays where it is. Only other allocators than the system's may move it, and
  // then the old place is gone.
  void* smaller = nullptr;
  if (block && bytes <= dod_serv_block_size(block)) {
    smaller = std::realloc(block, std::max<uint64_t>(bytes, 1));
    if (smaller) block = smaller;
    if (uintptr_t(block) % std::max<int64_t>(alignment, kLeastAlignment) == 0) return block;
  }
  void* larger = aligned_block(bytes, alignment);
  if (block && larger) {
    std::memcpy(larger, block, std::min(bytes, dod_serv_block_size(block)));
    dod_serv_free(block);
  }
  return larger ? larger : smaller;
}

void dod_serv_free(void* block) { std::free(block); }

void* dod_serv_allocate(uint64_t bytes, int32_t alignment) {
  // Who asks for what every block has gets it several times as fast.
  constexpr int32_t kAnyAlignment = alignof(std::max_align_t);
  if (alignment == kAnyAlignment && bytes < kMapped) {
    return std::malloc(std::max<uint64_t>(bytes, 1));
  }
  return aligned_block(bytes, alignment);
}

void dod_serv_deallocate(void* block) { dod_serv_free(block); }

uint64_t dod_serv_block_size(const void* block) {
  return malloc_usable_size(const_cast<void*>(block));
}
