#include "src/service/storage.hpp"

#include <fcntl.h>
#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>
#include <string_view>
#include <utility>

namespace dod {
namespace {

std::atomic<int> forks{0};
__attribute__((constructor)) void count_forks() {
  const auto count = [] { ++forks; };
  pthread_atfork(nullptr, count, count);
}

// Where the program has closed a standard stream, the next file takes its number, and all that the
// program prints would go there.
int beyond_standard_streams(int file) {
  if (file < 0 || file > STDERR_FILENO) return file;
  const int moved = fcntl(file, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  close(file);
  return moved;
}

int open_unnamed() {
  const char* const folder = std::getenv("TMPDIR");
  std::string path = folder && *folder ? folder : "/tmp";
  const int file = open(path.c_str(), O_TMPFILE | O_EXCL | O_RDWR | O_CLOEXEC, 0600);
  if (file >= 0) return beyond_standard_streams(file);
  // Not every file system has files without a name.
  path += "/dodXXXXXX";
  const int named = mkostemp(path.data(), O_CLOEXEC);
  if (named >= 0) unlink(path.c_str());
  return beyond_standard_streams(named);
}

// Calls move(done) until it has moved all bytes; it returns what the system says.
template <class Move>
bool move_all(int64_t bytes, const Move& move) {
  for (int64_t done = 0; done < bytes;) {
    const ssize_t moved = move(done);
    if (moved > 0) {
      done += moved;
    } else if (moved == 0 || errno != EINTR) {
      return false;
    }
  }
  return true;
}

// The signal for a file beyond its limit would end the process.
bool is_allowed(int64_t bytes) {
  rlimit limit;
  return getrlimit(RLIMIT_FSIZE, &limit) != 0 || uint64_t(bytes) <= limit.rlim_cur;
}

// What is left of the addresses that the process may use, as `ulimit -v` sets them.
int64_t free_addresses() {
  rlimit limit;
  if (getrlimit(RLIMIT_AS, &limit) != 0 || limit.rlim_cur == RLIM_INFINITY) return INT64_MAX;
  int64_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  return std::max<int64_t>(int64_t(limit.rlim_cur) - pages * sysconf(_SC_PAGESIZE), 0);
}

// The number behind a name at the beginning of a line, or -1.
int64_t number_in(const std::string& file, std::string_view name) {
  std::ifstream lines(file);
  std::string word;
  for (int64_t number; lines >> word >> number; lines.ignore(80, '\n')) {
    if (word == name) return number;
  }
  return -1;
}

// How both versions of control groups tell what memory a group has.
struct MemoryGroup {
  const char *controller, *folder, *limit, *used, *cached[2];
};
constexpr MemoryGroup kMemoryGroups[] = {
    {"0::", "/sys/fs/cgroup", "/memory.max", "/memory.current", {"inactive_file", "active_file"}},
    {":memory:",
     "/sys/fs/cgroup/memory",
     "/memory.limit_in_bytes",
     "/memory.usage_in_bytes",
     {"total_inactive_file", "total_active_file"}}};

// What is left to a group, which can drop the files that the system keeps in memory for it.
int64_t left_in(const MemoryGroup& names, const std::string& path) {
  const std::string folder = names.folder + path;
  int64_t limit, used;
  if (!(std::ifstream(folder + names.limit) >> limit)) return INT64_MAX;
  if (!(std::ifstream(folder + names.used) >> used)) return limit;
  for (const char* const files : names.cached) {
    used -= std::max<int64_t>(number_in(folder + "/memory.stat", files), 0);
  }
  return std::max<int64_t>(limit - std::max<int64_t>(used, 0), 0);
}

}  // namespace

int64_t free_memory() {
  int64_t free = number_in("/proc/meminfo", "MemAvailable:") << 10;
  if (free < 0) free = int64_t(sysconf(_SC_AVPHYS_PAGES)) * sysconf(_SC_PAGESIZE);
  free = std::min(free, free_addresses());
  std::ifstream groups("/proc/self/cgroup");
  for (std::string line; std::getline(groups, line);) {
    for (const MemoryGroup& names : kMemoryGroups) {
      const size_t found = line.find(names.controller);
      if (found == std::string::npos) continue;
      // All groups around one limit it, too. In a container the path can be that of the machine, of
      // which only the outermost folder is to be seen.
      const std::string path = line.substr(found + std::strlen(names.controller));
      for (size_t end = path.size(); end != std::string::npos;
           end = end == 0 ? std::string::npos : path.rfind('/', end - 1)) {
        free = std::min(free, left_in(names, path.substr(0, end)));
      }
    }
  }
  return free;
}

bool TemporaryFile::reserve(int64_t bytes) {
  if (is_shared()) release();
  if (file_ >= 0 && bytes <= size_) return true;
  const bool allowed = is_allowed(bytes);
  if (allowed && file_ < 0) {
    file_ = open_unnamed();
    forks_ = forks;
  }
  int error = allowed && file_ >= 0 ? EINTR : EFBIG;
  while (error == EINTR) error = fallocate(file_, 0, 0, bytes) == 0 ? 0 : errno;
  // Where room can't be kept, a full disk shows in the writes.
  if (error == EOPNOTSUPP && ftruncate(file_, bytes) == 0) error = 0;
  if (error != 0) {
    release();
    return false;
  }
  size_ = bytes;
  return true;
}

bool TemporaryFile::is_shared() const { return file_ >= 0 && forks_ != forks; }

void TemporaryFile::release() {
  if (file_ >= 0) close(std::exchange(file_, -1));
  size_ = 0;
}

bool TemporaryFile::read(int64_t offset, void* to, int64_t bytes) const {
  return move_all(bytes, [&](int64_t done) {
    return pread(file_, static_cast<char*>(to) + done, size_t(bytes - done), offset + done);
  });
}

bool TemporaryFile::write(int64_t offset, const void* from, int64_t bytes) const {
  return is_allowed(offset + bytes) && move_all(bytes, [&](int64_t done) {
           return pwrite(file_, static_cast<const char*>(from) + done, size_t(bytes - done),
                         offset + done);
         });
}

void TemporaryFile::discard(int64_t offset, int64_t bytes) const {
  if (bytes > 0) fallocate(file_, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, offset, bytes);
}

void TemporaryFile::announce(int64_t offset, int64_t bytes) const {
  if (bytes > 0) posix_fadvise(file_, offset, bytes, POSIX_FADV_WILLNEED);
}

}  // namespace dod
