// Factors in a file give what factors in memory give, and failing files are reported.
#include <dlfcn.h>
#include <dod/core/serv.h>

#include <atomic>
#include <thread>

#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/solver.hpp"

namespace {

using namespace test;

// What the system answers when the library reads, writes or makes room: the n-th call from now, and
// all later ones, fail. Others move half of what they are asked for.
std::atomic<int64_t> calls_left{-1}, bytes_read{0};
std::atomic<bool> moves_half{false};

bool refuses() {
  if (calls_left < 0) return false;
  return calls_left == 0 || calls_left.fetch_sub(1) <= 0;
}
size_t part_of(size_t bytes) { return moves_half && bytes > 1 ? bytes / 2 : bytes; }

template <class Function>
Function* system_function(const char* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

// The dynamic linker prefers these to the C library's.
extern "C" DOD_EXPORT ssize_t pread(int file, void* to, size_t bytes, off_t offset) {
  static const auto real = system_function<ssize_t(int, void*, size_t, off_t)>("pread");
  if (refuses()) return errno = EIO, -1;
  const ssize_t got = real(file, to, part_of(bytes), offset);
  bytes_read += got;
  return got;
}
extern "C" DOD_EXPORT ssize_t pwrite(int file, const void* from, size_t bytes, off_t offset) {
  static const auto real = system_function<ssize_t(int, const void*, size_t, off_t)>("pwrite");
  if (refuses()) return errno = ENOSPC, -1;
  return real(file, from, part_of(bytes), offset);
}
extern "C" DOD_EXPORT int fallocate(int file, int mode, off_t offset, off_t bytes) {
  static const auto real = system_function<int(int, int, off_t, off_t)>("fallocate");
  if (refuses()) return errno = ENOSPC, -1;
  return real(file, mode, offset, bytes);
}

namespace {

class OutOfCoreTest : public ThreadedTest {
 protected:
  ~OutOfCoreTest() override {
    dod_roz_set_panel_memory(0);
    calls_left = -1;
    moves_half = false;
  }
};

// The megabytes of a factor that has been analysed.
template <class T, class I>
double factor_size(const Solver<T, I>& solver) {
  using Context = std::conditional_t<sizeof(I) == 8, zazive_omp_ctx, zazive_omp_ctx_lp64>;
  const auto& c = *static_cast<const Context*>(solver.handle[1]);
  return double((c.l_ptr[c.n] + (c.store_u ? c.u_ptr[c.n] : 0)) * sizeof(T)) / (1 << 20);
}

// All that a caller can do has the same bits as in memory with a tenth of the factor as memory.
TEST_F(OutOfCoreTest, GivesTheSameBitsAsMemory) {
  for_each_type(1500, []<class T, class I>(int mtype, const SparseMatrix<T, I>& m) {
    const auto b = random_vector<T>(7 * m.n);
    const std::vector<T> one(b.begin(), b.begin() + m.n);
    for (const I pivoting : {0, 1}) {
      Solver<T, I> in_memory(mtype), from_file(mtype);
      from_file.vazav[59] = 1;
      in_memory.vazav[20] = from_file.vazav[20] = pivoting;
      ASSERT_EQ(in_memory.phase(12, m), 0);
      ASSERT_EQ(from_file.phase(11, m), 0);
      dod_roz_set_panel_memory(factor_size(from_file) / 10);
      ASSERT_EQ(from_file.phase(22, m), 0);
      EXPECT_EQ(from_file.vazav[21], in_memory.vazav[21]);
      for (const I operation : {0, 1, 2}) {
        SCOPED_TRACE(testing::Message()
                     << "type " << mtype << ", pivoting " << pivoting << ", operation " << operation
                     << ", " << sizeof(T) << " bytes, " << sizeof(I) * 8 << " bits");
        in_memory.vazav[11] = from_file.vazav[11] = operation;
        for (const int phase : {33, 331, 332, 333}) {
          EXPECT_EQ(from_file.solve(phase, m, b), in_memory.solve(phase, m, b)) << phase;
          EXPECT_EQ(from_file.solve(phase, m, one), in_memory.solve(phase, m, one)) << phase;
        }
      }
    }
  });
}

}  // namespace
