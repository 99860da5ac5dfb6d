#include "src/service/storage.hpp"

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <fstream>
#include <string>
#include <utility>

namespace dod {
namespace {

int open_unnamed() {
  const char* const folder = std::getenv("TMPDIR");
  std::string path = folder && *folder ? folder : "/tmp";
  const int file = open(path.c_str(), O_TMPFILE | O_EXCL | O_RDWR | O_CLOEXEC, 0600);
  if (file >= 0) return file;
  // Not every file system has files without a name.
  path += "/dodXXXXXX";
  const int named = mkostemp(path.data(), O_CLOEXEC);
  if (named >= 0) unlink(path.c_str());
  return named;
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

}  // namespace

int64_t free_memory() {
  std::ifstream lines("/proc/meminfo");
  std::string name;
  for (int64_t kilobytes; lines >> name >> kilobytes; lines.ignore(80, '\n')) {
    if (name == "MemAvailable:") return kilobytes << 10;
  }
  return int64_t(sysconf(_SC_AVPHYS_PAGES)) * sysconf(_SC_PAGESIZE);
}

bool TemporaryFile::reserve(int64_t bytes) {
  if (file_ >= 0 && bytes <= size_) return true;
  const bool allowed = is_allowed(bytes);
  if (allowed && file_ < 0) file_ = open_unnamed();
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

void TemporaryFile::announce(int64_t offset, int64_t bytes) const {
  if (bytes > 0) posix_fadvise(file_, offset, bytes, POSIX_FADV_WILLNEED);
}

}  // namespace dod
