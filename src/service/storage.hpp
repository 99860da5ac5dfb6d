// What Linux has for data that memory has no room for.
#pragma once

#include <cstdint>

namespace dod {

// The bytes of memory that are left for this process.
int64_t free_memory();

// A file in TMPDIR that only the process's user can open and that has no name, so that nothing is
// left of it when the process ends. Functions return false when the system refuses.
class TemporaryFile {
 public:
  TemporaryFile() = default;
  TemporaryFile(const TemporaryFile&) = delete;
  ~TemporaryFile() { release(); }

  // Makes the file so large at least, with room for it on the disk. A file that can't grow loses
  // what it has, and so does a shared one, which the other process keeps.
  bool reserve(int64_t bytes);
  // Whether a fork has left it with two processes.
  bool is_shared() const;
  void release();

  // Threads may do these side by side.
  bool read(int64_t offset, void* to, int64_t bytes) const;
  bool write(int64_t offset, const void* from, int64_t bytes) const;
  // Gives the disk the room of what nobody will read again.
  void discard(int64_t offset, int64_t bytes) const;
  // Lets the system read ahead what will be asked for soon.
  void announce(int64_t offset, int64_t bytes) const;

 private:
  int file_ = -1;
  int64_t size_ = 0;
  int forks_ = 0;  // those of the process before the file was made
};

}  // namespace dod
