// Factors in a file give what factors in memory give, and failing files are reported.
#include <dlfcn.h>
#include <dod/serv.h>
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdarg>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <thread>

#include "tests/kit/memory.hpp"
#include "tests/kit/process.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/hard_matrices.hpp"
#include "tests/roz/solver.hpp"

namespace {

using namespace test;

// What the system does when the library makes room, reads and writes: after some more calls it
// refuses; it may move half of what it is asked for, find files shorter than they were, and have
// none without a name.
constexpr int64_t kAllCalls = INT64_MAX;
// Atomic, because several threads of the library may read and write at once.
std::atomic<int64_t> calls_left{kAllCalls}, bytes_read{0};
std::atomic<bool> moves_half{false}, names_files{false}, files_end{false};
// Where the files lie that tell of control groups, or null for the system's.
const char* groups = nullptr;

// fetch_sub gives the value from before: with 2 left, two calls pass and the third finds 0. The
// counter then goes below zero, which is how a test learns that something was refused; exactly
// zero means that the calls just sufficed.
bool refuses() { return calls_left.fetch_sub(1) <= 0; }
// A single byte is still moved whole, so a caller that repeats short transfers comes to an end.
size_t part_of(size_t bytes) { return moves_half && bytes > 1 ? bytes / 2 : bytes; }

template <class Function>
Function* system_function(const char* name) {
  // RTLD_NEXT looks behind the object that asks. The name alone could lead back to the
  // replacement, which would then call itself.
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

// The dynamic linker prefers these to the C library's.
extern "C" DOD_EXPORT ssize_t pread(int file, void* to, size_t bytes, off_t offset) {
  static const auto real = system_function<ssize_t(int, void*, size_t, off_t)>("pread");
  if (refuses()) return errno = EIO, -1;
  // Zero bytes are how read calls report the end of a file, which is no error and sets no errno.
  if (files_end) return 0;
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
  // Mode 0 makes room and can find the disk full. Calls with another mode are passed on and not
  // counted.
  if (mode == 0 && refuses()) return errno = ENOSPC, -1;
  return real(file, mode, offset, bytes);
}

extern "C" DOD_EXPORT FILE* fopen64(const char* path, const char* mode) {
  static const auto real = system_function<FILE*(const char*, const char*)>("fopen64");
  // With groups at /tmp/x, the path /sys/fs/cgroup/memory.max becomes
  // /tmp/x/sys/fs/cgroup/memory.max, while other files are opened where they are. A control file
  // that the test hasn't written is missing for the library too.
  const bool tells = std::strstr(path, "cgroup") && groups;
  return real(tells ? (std::string(groups) + path).c_str() : path, mode);
}

extern "C" DOD_EXPORT int open(const char* path, int flags, ...) {
  static const auto real = system_function<int(const char*, int, ...)>("open");
  va_list more;
  va_start(more, flags);
  const mode_t mode = va_arg(more, mode_t);
  va_end(more);
  // O_TMPFILE consists of several bits, one of them O_DIRECTORY, so all have to be compared or
  // opening a folder would be refused as well. The error is that of a file system without such
  // files.
  if (names_files && (flags & O_TMPFILE) == O_TMPFILE) return errno = EOPNOTSUPP, -1;
  return real(path, flags, mode);
}

namespace {

class OutOfCoreTest : public TeamTest<3> {
 protected:
  // The switches are global and a failed ASSERT leaves a test early, so they are put back here and
  // not just where a test ends.
  ~OutOfCoreTest() override {
    dod_roz_set_panel_memory(0);
    calls_left = kAllCalls;
    moves_half = names_files = files_end = false;
    groups = nullptr;
  }
};

// The megabytes of a factor that has been analysed.
template <class T, class I>
double factor_size(const Solver<T, I>& solver) {
  using Context = std::conditional_t<sizeof(I) == 8, zazive_omp_ctx, zazive_omp_ctx_lp64>;
  // Valid after an analysis, which already knows how many values L and U will have; no
  // factorization is needed.
  const auto& c = *static_cast<const Context*>(solver.handle[1]);
  return double((c.l_ptr[c.n] + (c.store_u ? c.u_ptr[c.n] : 0)) * sizeof(T)) / (1 << 20);
}

template <class T>
bool same_bits(const Vector<T>& a, const Vector<T>& b) {
  // An empty vector may have a null pointer, which memcmp must not get even for zero bytes.
  // Vectors are empty here where there is no Schur complement or there are no inverses.
  return a.size() == b.size() &&
         (a.empty() || std::memcmp(a.data(), b.data(), a.size() * sizeof(T)) == 0);
}

// Two solvers with the same settings, one of which keeps its factor in a file and has a tenth of
// that as memory.
template <class T, class I = int64_t>
struct Pair {
  Solver<T, I> in_memory, from_file;

  // Setting 59 is what sends a factor to a file, and it is the one setting in which the two
  // solvers differ.
  explicit Pair(int mtype) : in_memory(mtype), from_file(mtype) { from_file.vazav[59] = 1; }

  void set(int setting, I value) { in_memory.vazav[setting] = from_file.vazav[setting] = value; }
  // Marked rows may ask for a Schur complement.
  void factorize(const SparseMatrix<T, I>& m) {
    // Each row marked 1 belongs to the complement, which is square: 134 marks give 134 * 134
    // values. Without marks both vectors are empty.
    const std::vector<I>& marks = in_memory.perm;
    const int64_t order = std::count(marks.begin(), marks.end(), I(1));
    Vector<T> schur(order * order), other = schur;
    // Only the first call analyses. Later ones factorize new values in the same structure, so a
    // test can check what a solver keeps from one to the next.
    if (!in_memory.handle[0]) {
      ASSERT_EQ(in_memory.phase(11, m), 0);
      ASSERT_EQ(from_file.phase(11, m), 0);
    }
    // The size is known only once the analysis is done, so the limit can't be set earlier.
    dod_roz_set_panel_memory(factor_size(from_file) / 10);
    ASSERT_EQ(in_memory.call(22, m, 1, nullptr, schur.data()), 0);
    ASSERT_EQ(from_file.call(22, m, 1, nullptr, other.data()), 0);
    EXPECT_TRUE(same_bits(other, schur));
    // Besides the values, the counts must agree: of replaced, positive and negative pivots.
    for (const int result : {13, 21, 22}) {
      EXPECT_EQ(from_file.vazav[result], in_memory.vazav[result]) << result;
    }
  }
  void expect_same_solutions(int phase, const SparseMatrix<T, I>& m, const Vector<T>& b) {
    EXPECT_TRUE(same_bits(from_file.solve(phase, m, b), in_memory.solve(phase, m, b))) << phase;
  }
};

TEST_F(OutOfCoreTest, GivesTheSameBitsForEveryType) {
  // The lambda is a template that is called for each type of matrix, value and integer. Seven
  // right-hand sides are made once, and the first of them also serves as the single one.
  for_each_type(600, []<class T, class I>(int mtype, const SparseMatrix<T, I>& m) {
    const auto b = random_vector<T>(7 * m.n);
    for (const I pivoting : {0, 1}) {
      Pair<T, I> pair(mtype);
      pair.set(20, pivoting);
      pair.factorize(m);
      for (const I operation : {0, 1, 2}) {
        SCOPED_TRACE(testing::Message()
                     << "type " << mtype << ", pivoting " << pivoting << ", operation " << operation
                     << ", " << sizeof(T) << " bytes, " << sizeof(I) * 8 << " bits");
        pair.set(11, operation);
        pair.expect_same_solutions(33, m, {b.begin(), b.begin() + m.n});
        for (const int phase : {33, 331, 332, 333}) pair.expect_same_solutions(phase, m, b);
      }
    }
  });
}

// A factor that doesn't fit is read again, and no panel is larger than the memory.
TEST_F(OutOfCoreTest, ReadsWhatMemoryHasNoRoomFor) {
  const auto m = laplacian<double>(20, 3);
  const auto b = random_vector<double>(100 * m.n);
  Pair<double> pair(2);
  bytes_read = 0;
  pair.factorize(m);
  const double size = factor_size(pair.from_file) * (1 << 20);
  EXPECT_GT(bytes_read, size / 2);
  EXPECT_LT(bytes_read, size * 10);
  bytes_read = 0;
  // The size is in bytes here and the limit in units of 2^20 bytes, so this is room for eight
  // factors. What is read twice is thus not for lack of room: the factor is read once on the way
  // forward and once on the way back.
  dod_roz_set_panel_memory(8 * size / (1 << 20));
  pair.expect_same_solutions(33, m, b);  // in two portions, which share what is read
  EXPECT_NEAR(bytes_read, 2 * size, size / 100);
  bytes_read = 0;
  // With 100 megabytes the whole factor fits, and the factorization reads back nothing that it has
  // written.
  dod_roz_set_panel_memory(100);
  EXPECT_EQ(pair.from_file.phase(22, m), 0);
  EXPECT_EQ(bytes_read, 0);
  dod_roz_set_panel_memory(1e-9);  // less than a panel
  EXPECT_EQ(pair.from_file.phase(22, m), 0);
  pair.expect_same_solutions(33, m, b);
}

// Where rows move to better pivots, what later supernodes read most often stays in memory.
TEST_F(OutOfCoreTest, HoldsThePanelsThatAreReadMostOften) {
  const auto m = matrix_of<double>(lattice(110, 110, 1, 1e-9), -2);
  Solver<double> solver(-2);
  solver.vazav[12] = -1;
  solver.vazav[59] = 1;
  ASSERT_EQ(solver.phase(11, m), 0);
  const double size = factor_size(solver);
  // Four fifths of the factor fit, so a part has to be read again, but all reads together have to
  // stay below twice its size.
  dod_roz_set_panel_memory(0.8 * size);
  bytes_read = 0;
  ASSERT_EQ(solver.phase(22, m), 0);
  EXPECT_LT(bytes_read, 2 * size * (1 << 20));
}

// Settings that need panels outside the factorization, or several factorizations.
TEST_F(OutOfCoreTest, KeepsAllSettings) {
  using Settings = std::vector<std::pair<int, int64_t>>;
  const auto check = [](int mtype, const SparseMatrix<double>& m, const Settings& settings) {
    SCOPED_TRACE(testing::Message() << "type " << mtype << ", setting " << settings[0].first);
    Pair<double> pair(mtype);
    for (const auto& [setting, value] : settings) pair.set(setting, value);
    for (auto* const solver : {&pair.in_memory, &pair.from_file}) {
      // Every third row is marked. The marks are there for each of the settings, though it is 35
      // that gives them a meaning as rows of a Schur complement.
      solver->perm.assign(m.n, 0);
      for (int64_t i = 0; i < m.n; i += 3) solver->perm[i] = 1;
    }
    const auto b = random_vector<double>(2 * m.n);
    const bool all = pair.in_memory.vazav[35] != 1;  // else the caller has a part of the solve
    // The second matrix differs from the first in the first stored entry of five rows. Some
    // settings may reuse work when little has changed, and the file must then give what memory
    // gives.
    SparseMatrix<double> matrices[] = {m, m};
    for (int64_t i = m.n / 2; i < m.n / 2 + 5; ++i) matrices[1].a[m.ia[i] - 1] *= 2;
    for (const SparseMatrix<double>& matrix : matrices) {
      pair.factorize(matrix);
      for (const int phase : {331, 333}) pair.expect_same_solutions(phase, matrix, b);
      for (const int phase : {332, 33}) {
        if (all) pair.expect_same_solutions(phase, matrix, b);
      }
    }
    const auto inverses = [](const Solver<double>& solver) {
      const auto& c = *static_cast<zazive_omp_ctx*>(solver.handle[1]);
      // The offset behind the last supernode is the length of the whole store. Without a store the
      // vector is empty, and both solvers have to agree on that too.
      const double* const first = static_cast<double*>(c.diag_store);
      return first ? std::vector(first, first + c.diag_offsets[c.nsuper]) : std::vector<double>();
    };
    EXPECT_TRUE(same_bits(inverses(pair.from_file), inverses(pair.in_memory)));
  };
  const auto symmetric = dominant<double>(400, SparseMatrix<double>::kSymmetric, 3);
  const auto whole = dominant<double>(400, SparseMatrix<double>::kWhole);
  for (const auto& [mtype, m] : {std::pair(-2, &symmetric), {11, &whole}}) {
    for (const Settings& settings :
         {Settings{{30, 1}}, {{35, 1}}, {{35, 2}}, {{38, 1}}, {{42, 1}}, {{12, 1}, {20, 1}}}) {
      check(mtype, *m, settings);
    }
  }
  check(-2, stokes<double>(12), {{20, 0}});  // without good pivots for all rows
  // i * 7 % 49 takes the values 0, 7 and so on to 42, so the units run from 2^-24 to 2^18 and
  // repeat after seven rows: row 1 has 2^-17, row 6 has 2^18.
  const auto unit = [](int64_t i) { return std::ldexp(1.0, int(i * 7 % 49) - 24); };
  check(-2, in_units(symmetric, unit), {{35, 2}});
  check(11, in_units(whole, unit), {{35, 2}});
}

// Where pivots are poor, a solution is corrected. In memory their rows may also move, in a file
// they stay where they are.
TEST_F(OutOfCoreTest, TreatsHardMatricesAlike) {
  for (const HardCase& one : kHardCases) {
    const HardMatrix hard = one.make(0x1p-52);
    for (const int mtype : {-2, 11}) {
      const auto m = matrix_of<double>(hard, mtype);
      // Not every case has a matrix of every type; those without rows are left out.
      if (m.n == 0) continue;
      SCOPED_TRACE(testing::Message() << one.name << ", type " << mtype);
      auto good = m;
      for (int64_t i = 0; i < m.n; ++i) {
        for (int64_t k = m.ia[i] - 1; k < m.ia[i + 1] - 1; ++k) {
          // The same structure with a large diagonal: nothing in these values tells the analysis
          // that the real ones, which come with phase 23, are hard.
          good.a[k] = m.ja[k] == i + 1 ? 100 : 1;
        }
      }
      std::vector<double> b = random_vector<double>(2 * m.n), x(b.size()), y(b.size());
      Pair<double> pair(mtype);
      pair.factorize(good);  // so the analysis prepares for nothing
      const int error = pair.in_memory.call(23, m, 2, b.data(), x.data());
      // Bits can't be compared, as the rows may take other places. The errors have to be equal,
      // and the solution from the file is held to its residual instead.
      EXPECT_EQ(pair.from_file.call(23, m, 2, b.data(), y.data()), error);
      if (error == 0) EXPECT_LT(worst_residual(m, y, b), 1e3);
    }
  }
}

// The handle still works after each of these, and the solution is as it was.
TEST_F(OutOfCoreTest, ReportsFailingFiles) {
  const auto whole = dominant<double>(150, SparseMatrix<double>::kWhole);
  const auto symmetric = dominant<double>(150, SparseMatrix<double>::kSymmetric, 3);
  const auto poor = stokes<double>(7);  // whose pivots need other rows
  for (const auto& [mtype, m] : {std::pair(-2, &symmetric), {11, &whole}, {-2, &poor}}) {
    auto b = random_vector<double>(m->n);
    Pair<double> pair(mtype);
    pair.set(12, -1);
    pair.factorize(*m);
    const auto expected = pair.in_memory.solve(33, *m, b);
    for (const int phase : {12, 22, 33}) {
      int64_t failures = 0;
      // The calls that pass are 0, 1, 2, 4, 7, 11, 17 and so on. The early failures are thus tried
      // densely and the late ones in growing strides, until the phase needs no more calls than it
      // has.
      for (int64_t calls = 0;; calls = calls * 3 / 2 + 1, ++failures) {
        std::vector<double> x(m->n, 7);
        // A factorization in memory gives up the file, so the next one has to begin with a new one
        // and meets failures there too.
        if (phase == 22) pair.from_file.vazav[59] = 0, pair.from_file.phase(22, *m);
        pair.from_file.vazav[59] = 1;
        calls_left = calls;
        const int error = pair.from_file.call(phase, *m, 1, b.data(), x.data());
        const bool refused = calls_left < 0;
        // Put back before the checks, since the solve below needs the files again.
        calls_left = kAllCalls;
        if (!refused) break;
        ASSERT_EQ(error, -11) << "phase " << phase << ", after " << calls;
        EXPECT_EQ(x, std::vector<double>(m->n, 7));
        // After a failed solve the factor is still there and phase 33 is enough. After a failed
        // factorization it has to be made again, with phase 23.
        EXPECT_EQ(pair.from_file.solve(phase == 33 ? 33 : 23, *m, b), expected);
      }
      EXPECT_GT(failures, 3);
    }
    for (const int phase : {22, 33}) {
      for (int nth = 1;; ++nth) {
        std::vector<double> x(m->n);
        const FailingAllocation failing(nth);
        const int error = pair.from_file.call(phase, *m, 1, b.data(), x.data());
        // A run in which nothing failed needed fewer than nth allocations, so every one of them
        // has had its turn.
        if (!failing.failed()) break;
        ASSERT_EQ(error, -2) << "phase " << phase << ", allocation " << nth;
      }
    }
    moves_half = true;
    // Reads and writes that move less than they were asked to have to be continued from where they
    // stopped.
    EXPECT_EQ(pair.from_file.solve(23, *m, b), expected);
    moves_half = false;
    // Reads now give zero bytes, so a loop that waits for the rest would never end. b is both
    // input and output of the refused solve, and the next one relies on finding it unchanged.
    files_end = true;  // somebody has cut them
    EXPECT_EQ(pair.from_file.call(33, *m, 1, b.data(), b.data()), -11);
    files_end = false;
    EXPECT_EQ(pair.from_file.solve(33, *m, b), expected);
  }
}

// What this process's open files without a name are called, with their rights.
std::vector<std::string> temporary_files() {
  std::vector<std::string> found;
  for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
    std::error_code error;
    const std::string path = std::filesystem::read_symlink(entry.path(), error).string();
    struct stat state;
    if (path.ends_with("(deleted)") && stat(entry.path().c_str(), &state) == 0) {
      char rights[8];
      std::snprintf(rights, sizeof rights, " %o", state.st_mode & 0777);
      // The name of the file is cut off and the folder stays: "/tmp/factorsAb/#12 (deleted)" with
      // the rights 0600 becomes "/tmp/factorsAb 600". The stat call follows the link to the open
      // file, though its name is gone.
      found.push_back(path.substr(0, path.rfind('/')) + rights);
    }
  }
  return found;
}

TEST_F(OutOfCoreTest, LeavesNoFiles) {
  char folder[] = "/tmp/factorsXXXXXX";
  ASSERT_TRUE(mkdtemp(folder));
  setenv("TMPDIR", folder, 1);
  const auto before = temporary_files();
  const auto m = laplacian<double>(9, 2);
  for (const bool named : {false, true}) {
    // In the second round the system refuses files without a name, so the library has to create
    // one with a name and remove that at once. The checks are the same for both.
    names_files = named;
    Solver<double> solver(2), other(2);
    solver.vazav[59] = other.vazav[59] = 1;
    EXPECT_EQ(solver.phase(12, m), 0);
    EXPECT_EQ(other.phase(12, m), 0);
    auto files = temporary_files();
    EXPECT_EQ(std::count(files.begin(), files.end(), std::string(folder) + " 600"), 2);
    EXPECT_TRUE(std::filesystem::is_empty(folder));
    solver.vazav[59] = 0;
    EXPECT_EQ(solver.phase(22, m), 0);
    // The solver that goes back to memory closes its file, and the other one still holds its own.
    EXPECT_EQ(temporary_files().size(), before.size() + 1);
  }
  EXPECT_EQ(temporary_files(), before);
  {
    Solver<double> solver(2);
    solver.vazav[59] = 1;
    EXPECT_EQ(solver.phase(11, m), 0);
    // One call passes and the next is refused, so the file exists when the factorization fails. It
    // must be closed then and not only when the solver is destroyed.
    calls_left = 1;  // the disk is full
    EXPECT_EQ(solver.phase(22, m), -11);
    calls_left = kAllCalls;
    EXPECT_EQ(temporary_files(), before);
  }
  setenv("TMPDIR", "/nowhere", 1);
  Solver<double> solver(2);
  solver.vazav[59] = 1;
  EXPECT_EQ(solver.phase(12, m), -11);
  unsetenv("TMPDIR");
  // The same solver works once the folder is a good one again, so the failure has not been
  // remembered.
  EXPECT_EQ(solver.phase(22, m), 0);
  rmdir(folder);
}

TEST_F(OutOfCoreTest, ServesSeveralSolversAtOnce) {
  const auto m = laplacian<double>(12, 3);
  const auto b = random_vector<double>(3 * m.n);
  Pair<double> pair(2);
  pair.factorize(m);
  const auto expected = pair.in_memory.solve(33, m, b);
  std::vector<double> shared[3], own[3];
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i) {
    // Each thread factorizes with a solver of its own and then solves with the one that all share,
    // so files are made and one is read at the same time. The index is captured by value, as the
    // loop goes on meanwhile.
    threads.emplace_back([&, i] {
      dod_serv_set_num_threads_local(2);
      Solver<double> solver(2);
      solver.vazav[59] = 1;
      own[i] = solver.solve(13, m, b);
      shared[i] = pair.from_file.solve(33, m, b);
    });
  }
  for (std::thread& thread : threads) thread.join();
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(own[i], expected);
    EXPECT_EQ(shared[i], expected);
  }
}

// A child of the process begins with its files.
TEST_F(OutOfCoreTest, LeavesFactorsToTheProcessThatMadeThem) {
  const auto m = laplacian<double>(12, 2);
  const auto b = random_vector<double>(m.n);
  Solver<double> solver(2);
  solver.vazav[38] = solver.vazav[59] = 1;
  const auto x = solver.solve(13, m, b);
  const pid_t child = fork();
  // A fork shares open files, so a child that wrote its new factor to the inherited one would
  // change the parent's. The parent's solve at the end would show that.
  if (child == 0) {
    auto changed = m;
    changed.a[0] += 1;
    // _exit skips what the child has inherited from the test program, such as its exit handlers
    // and unwritten output.
    _exit(worst_residual(changed, solver.solve(23, changed, b), b) < 50 ? 0 : 1);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(solver.solve(33, m, b), x);
}

// A container's limit counts for it and for all groups inside, but not what the system can drop.
TEST_F(OutOfCoreTest, TakesNoMoreThanAContainerHas) {
  using Files = std::vector<std::pair<const char*, const char*>>;
  // Whether a case is short follows from limit minus usage plus what can be dropped: in the
  // second, 100,000 bytes are left and 100,000 more are inactive files. In the third nothing is
  // left, but 500,000,000 bytes can go. In the last the cache is large, yet none of it is
  // inactive.
  const struct {
    const char* name;
    Files files;
    bool is_short;
  } cases[] = {
      {"without a limit",
       {{"/proc/self/cgroup", "0::/\n"},
        {"/sys/fs/cgroup/memory.max", "max\n"},
        {"/sys/fs/cgroup/memory.current", "5000000\n"}},
       false},
      {"nearly full, in a group inside",
       {{"/proc/self/cgroup", "0::/outer/inner\n"},
        {"/sys/fs/cgroup/outer/memory.max", "8000000000\n"},
        {"/sys/fs/cgroup/outer/memory.current", "7999900000\n"},
        {"/sys/fs/cgroup/outer/memory.stat", "anon 7000000000\ninactive_file 100000\n"},
        {"/sys/fs/cgroup/outer/inner/memory.max", "max\n"}},
       true},
      {"full of files",
       {{"/proc/self/cgroup", "0::/\n"},
        {"/sys/fs/cgroup/memory.max", "8000000000\n"},
        {"/sys/fs/cgroup/memory.current", "8000000000\n"},
        {"/sys/fs/cgroup/memory.stat", "inactive_file 500000000\nactive_file 500000000\n"}},
       false},
      {"version 1, with the path of the machine",
       {{"/proc/self/cgroup", "5:cpu:/box\n4:memory:/box/7\n0::/\n"},
        {"/sys/fs/cgroup/memory/memory.limit_in_bytes", "8000000000\n"},
        {"/sys/fs/cgroup/memory/memory.usage_in_bytes", "7999900000\n"},
        {"/sys/fs/cgroup/memory/memory.stat", "cache 900000000\ntotal_inactive_file 0\n"}},
       true}};
  const auto m = laplacian<double>(12, 3);
  Solver<double> solver(2);
  solver.vazav[59] = 1;
  ASSERT_EQ(solver.phase(11, m), 0);
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    char folder[] = "/tmp/groupsXXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    for (const auto& [path, text] : one.files) {
      // The strings are joined because the paths are absolute: the / operator of std::filesystem
      // would drop the folder in front of them.
      const std::filesystem::path file = std::string(folder) + path;
      std::filesystem::create_directories(file.parent_path());
      // The stream is a temporary and closes at the end of the statement, so the text is in the
      // file before the library reads it.
      std::ofstream(file) << text;
    }
    groups = folder;
    bytes_read = 0;
    EXPECT_EQ(solver.phase(22, m), 0);
    // Reading back shows that the factor did not fit in what the library allowed itself. The same
    // analysis serves all cases, so the limit is looked up for each factorization.
    EXPECT_EQ(bytes_read > 0, one.is_short);
    groups = nullptr;
    std::filesystem::remove_all(folder);
  }
}

// With the environment's memory; and a file beyond its limit is an error, not the process's end.
FRESH_CASE(factor_in_a_limited_file) {
  const auto m = laplacian<double>(12, 3);
  Solver<double> solver(2);
  solver.vazav[59] = 1;
  std::printf("%d ", solver.phase(12, m));
  std::printf("%d ", bytes_read > 0);
  // 65,536 bytes. Beyond that the system sends SIGXFSZ, which ends a process unless it is ignored,
  // blocked or handled.
  const rlimit limit{1 << 16, 1 << 16};
  setrlimit(RLIMIT_FSIZE, &limit);
  Solver<double> other(2);
  other.vazav[59] = 1;
  std::printf("%d", other.phase(12, m));
}
// No more than half of the addresses that are left, and fewer than the factor needs.
FRESH_CASE(factor_with_few_addresses) {
  const auto m = laplacian<double>(30, 3);
  Solver<double> solver(2);
  solver.vazav[59] = 1;
  std::printf("%d ", solver.phase(12, m));
  std::printf("%d ", bytes_read > 0);
  // Half of one and a half factors is three quarters of one, so some of it has to be read again.
  // The first factorization read nothing, so a count above zero comes from the second.
  limit_addresses(uint64_t(1.5 * factor_size(solver) * 0x1p20));
  std::printf("%d ", solver.phase(22, m));
  std::printf("%d", bytes_read > 0);
}
TEST_F(OutOfCoreTest, TakesLimitsFromTheProcess) {
  EXPECT_EQ(run_fresh("factor_in_a_limited_file").output, "0 0 -11");
  EXPECT_EQ(run_fresh("factor_in_a_limited_file", {{"DOD_ZAZIVE_MEMORY", "0.1"}}).output,
            "0 1 -11");
  EXPECT_EQ(run_fresh("factor_with_few_addresses").output, "0 0 0 1");
}

// Daemons close them, and what they print would go to the next file that is opened.
FRESH_CASE(factor_without_standard_streams) {
  const int output = dup(STDOUT_FILENO);
  // New files get the lowest free numbers, which are now 0, 1 and 2. The real output was
  // duplicated before and is put back for the last line.
  for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) close(stream);
  const auto m = laplacian<double>(12, 3);
  const auto b = random_vector<double>(m.n);
  Solver<double> solver(2);
  solver.vazav[59] = 1;
  const auto x = solver.solve(13, m, b);
  const std::string text(100000, 'x');
  // The write has to fail, since nothing may be open under that number. If the factor's file were
  // there, the text would land in it and the second solve would differ.
  const ssize_t printed = write(STDOUT_FILENO, text.data(), text.size());
  const bool same = solver.solve(33, m, b) == x;
  dup2(output, STDOUT_FILENO);
  std::printf("%zd %d", printed, same);
}
TEST_F(OutOfCoreTest, KeepsFilesFromWhatTheProgramPrints) {
  EXPECT_EQ(run_fresh("factor_without_standard_streams").output, "-1 1");
}

}  // namespace
