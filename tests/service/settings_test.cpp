// How many threads each domain gets: environment, setters, nesting and MPI, each case in a fresh
// process, because the library reads its environment once.
#include <dod/serv.h>
#include <gtest/gtest.h>
#include <omp.h>
#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <set>
#include <thread>
#include <utility>

#include "tests/kit/process.hpp"

// A machine of our own: Linux knows nothing of these processors' cores, so each counts as one.
static int pretended_processors = 0, pretended_of_launcher = 0;
// Takes the place of the C library's function for the whole process. Without pretended processors
// it asks the kernel, whose raw call returns a number of bytes on success, hence the change to 0.
extern "C" DOD_EXPORT int sched_getaffinity(pid_t process, size_t bytes, cpu_set_t* mask) noexcept {
  if (!pretended_processors) {
    return syscall(SYS_sched_getaffinity, process, bytes, mask) < 0 ? -1 : 0;
  }
  // The parent process stands for the MPI launcher. When its mask is larger than ours, the process
  // counts as already bound to its share.
  const bool launcher = process == getppid() && pretended_of_launcher > 0;
  const int count = launcher ? pretended_of_launcher : pretended_processors;
  // Only sets bits and clears none, so callers must pass an empty mask. 16 processors become the
  // numbers 900 to 915, well within the 1024 of a cpu_set_t.
  for (int i = 0; i < count; ++i) CPU_SET_S(900 + i, bytes, mask);
  return 0;
}

namespace {

using test::Environment;

void nothing() {}

// One row of the table below. The test passes only the row's number to the fresh process, which
// finds the same row in its own copy, so functions need not be handed over.
struct Case {
  const char* what;
  Environment environment;
  void (*before)();      // what the program does before it asks
  const char* expected;  // threads without a domain, then of each domain
};

// 16 cores; OpenMP itself would take 32 threads.
const Case kCases[] = {
    {"nothing set", {}, nothing, "16: 16 16 16 16 16"},
    {"not dynamic", {{"DOD_DYNAMIC", "FALSE"}}, nothing, "32: 32 32 32 32 32"},
    {"quoted flag", {{"DOD_DYNAMIC", " 'false'"}}, nothing, "32: 32 32 32 32 32"},
    {"words that do not switch off", {{"DOD_DYNAMIC", "False"}}, nothing, "16: 16 16 16 16 16"},
    {"one count", {{"DOD_NUM_THREADS", "08"}}, nothing, "8: 8 8 8 8 8"},
    {"too many for the machine",
     {{"DOD_NUM_THREADS", "99999999999"}},
     nothing,
     "16: 16 16 16 16 16"},
    {"zero is no count", {{"DOD_NUM_THREADS", "0"}}, nothing, "16: 16 16 16 16 16"},
    {"no number is one thread", {{"DOD_NUM_THREADS", "4 "}}, nothing, "1: 1 1 1 1 1"},
    {"domains",
     {{"DOD_DOMAIN_NUM_THREADS",
       "DOD_DOMAIN_ALL=4, DOD_DOMAIN_BLAS 2;'DOD_DOMAIN_FFT = 3':DOD_DOMAIN_FFT=5"}},
     nothing,
     "4: 4 2 3 4 4"},
    {"domains without a count or a name",
     {{"DOD_DOMAIN_NUM_THREADS",
       "dod_domain_fft=3,DOD_DOMAIN_ZAZIVE=x,DOD_DOMAIN_ELW=0,DOD_DOMAIN_BLAS"}},
     nothing,
     "16: 16 1 16 16 1"},
    {"the plain variable wins",
     {{"DOD_NUM_THREADS", "2"}, {"DOD_DOMAIN_NUM_THREADS", "DOD_DOMAIN_ALL=4"}},
     nothing,
     "2: 2 2 2 2 2"},
    {"setters win over the environment",
     {{"DOD_NUM_THREADS", "2"}, {"DOD_DOMAIN_NUM_THREADS", "DOD_DOMAIN_BLAS=3,DOD_DOMAIN_FFT=3"}},
     [] {
       // The general setter beats DOD_NUM_THREADS, and a count of 0 drops the one for BLAS, which
       // then follows the 6. FFT was not touched and keeps its 3 from the environment.
       dod_serv_set_num_threads(6);
       EXPECT_EQ(dod_serv_domain_set_num_threads(0, DOD_DOMAIN_BLAS), 1);
     },
     "6: 6 6 3 6 6"},
    {"setters after the first question",
     {{"DOD_NUM_THREADS", "2"}, {"DOD_DYNAMIC", "false"}},
     [] {
       // The question makes the library settle its settings from the environment first; the
       // setters must still work after that. 20 is more than the 16 cores and stands because
       // dynamic adjustment is off.
       dod_serv_get_max_threads();
       dod_serv_dod_set_num_threads(20);
       dod_serv_dod_domain_set_num_threads(5, DOD_DOMAIN_ELW);
     },
     "20: 20 20 20 5 20"},
    {"wrong counts change nothing",
     {},
     [] {
       dod_serv_set_num_threads(4);
       dod_serv_set_num_threads(0);
       // Setters of a domain return 1 when they accept a count and 0 when the count is negative or
       // the domain is unknown.
       EXPECT_EQ(dod_serv_domain_set_num_threads(-1, DOD_DOMAIN_BLAS), 0);
       EXPECT_EQ(dod_serv_domain_set_num_threads(2, 7), 0);
     },
     "4: 4 4 4 4 4"},
    {"the thread's own request",
     {{"DOD_NUM_THREADS", "2"}},
     [] {
       // Returns the thread's request before this one, 0 for none. Unlike a count from the
       // environment, the 40 is not cut to the 16 cores.
       EXPECT_EQ(dod_serv_set_num_threads_local(3), 0);
       EXPECT_EQ(dod_serv_set_num_threads_local(40), 3);
     },
     "40: 40 40 40 40 40"},
    {"the request cleared",
     {{"DOD_NUM_THREADS", "2"}},
     [] {
       dod_serv_set_num_threads_local(3);
       // Zero withdraws the request, so the 2 of the environment counts again.
       EXPECT_EQ(dod_serv_dod_set_num_threads_local(0), 3);
     },
     "2: 2 2 2 2 2"},
    {"MPI without threads", {{"DOD_MPI_PPN", "4"}}, nothing, "1: 1 1 1 1 1"},
    {"MPI with threads",
     {{"DOD_MPI_PPN", "0"},
      {"ZV_MPI_NUMBER_OF_MPI_PROCESSES_PER_NODE", " 4"},
      {"ZV_MPI_THREAD_LEVEL", "3"}},
     nothing,
     "4: 4 4 4 4 4"},
    {"MPI's mapping of processes",
     {{"ZV_MPI_PIN_MAPPING", "2:0 1"}, {"MPI_LOCALNRANKS", "4"}, {"ZV_MPI_THREAD_LEVEL", "1"}},
     nothing,
     "8: 8 8 8 8 8"},
    {"a process that MPI has bound to half of the cores",
     {{"DOD_MPI_PPN", "2"}, {"ZV_MPI_THREAD_LEVEL", "1"}},
     [] { pretended_of_launcher = 32; },
     "16: 16 16 16 16 16"},
    {"more MPI processes than cores",
     {{"OMPI_COMM_WORLD_LOCAL_SIZE", "32"}, {"ZV_MPI_THREAD_LEVEL", "2"}},
     nothing,
     "1: 1 1 1 1 1"},
    {"a count is not shared between processes",
     {{"DOD_MPI_PPN", "4"}, {"DOD_DOMAIN_NUM_THREADS", "DOD_DOMAIN_BLAS=9"}},
     nothing,
     "1: 1 9 1 1 1"},
    {"nor is OpenMP's",
     {{"DOD_MPI_PPN", "4"}, {"OMP_NUM_THREADS", "9"}},
     nothing,
     "16: 16 16 16 16 16"},
};

// Prints in the form of Case::expected, with domains 0 to 4 being all, BLAS, FFT, ELW and ZAZIVE.
// A question mark shows that the two names of the same query disagree, which fails the comparison.
void print_counts() {
  std::printf("%d:", dod_serv_get_max_threads());
  for (int domain = 0; domain <= 4; ++domain) {
    const int threads = dod_serv_domain_get_max_threads(domain);
    std::printf(" %d", threads);
    if (dod_serv_dod_domain_get_max_threads(domain) != threads) std::printf("?");
  }
}

FRESH_CASE(count_threads) {
  // Has to come before the first call of the library, which would otherwise see the real
  // processors.
  pretended_processors = 16;
  omp_set_num_threads(32);
  kCases[std::atoi(std::getenv("TEST_ROW"))].before();
  print_counts();
}

TEST(Settings, DecideThreadCounts) {
  for (size_t row = 0; row < std::size(kCases); ++row) {
    Environment environment = kCases[row].environment;
    environment["TEST_ROW"] = std::to_string(row);
    EXPECT_EQ(test::run_fresh("count_threads", environment).output, kCases[row].expected)
        << kCases[row].what;
  }
}

FRESH_CASE(count_in_region) {
  pretended_processors = 16;
  dod_serv_set_num_threads(8);
#pragma omp parallel num_threads(2)
#pragma omp critical
  {
    // A request belongs to the thread that made it: thread 1 gets its 3, while thread 0 is held to
    // one thread by the region. The critical section keeps each thread's output together but
    // leaves the order open.
    if (omp_get_thread_num() == 1) dod_serv_set_num_threads_local(3);
    std::printf("%s ", dod_serv_domain_get_max_threads(DOD_DOMAIN_BLAS) == 3 ? "own" : "one");
    if (!dod_serv_omp_in_parallel()) std::printf("outside?");
  }
  // With dynamic adjustment off, a region no longer reduces the count to one. The master thread
  // made no request of its own, so it reports the 8.
  dod_serv_set_dynamic(0);
#pragma omp parallel num_threads(2)
#pragma omp master
  std::printf("%d", dod_serv_get_max_threads());
}

TEST(Settings, OneThreadWithinSomebodysRegion) {
  const std::string output = test::run_fresh("count_in_region").output;
  EXPECT_TRUE(output == "own one 8" || output == "one own 8") << output;
}

FRESH_CASE(print_stripes) {
  std::printf("%d ", dod_serv_get_num_stripes());
  // A negative number is tried before the valid one and must not keep the 7 from being taken.
  dod_serv_set_num_stripes(-1);
  dod_serv_set_num_stripes(7);
  std::printf("%d", dod_serv_get_num_stripes());
}

TEST(Settings, Stripes) {
  // Text that is no number reads as -1, whereas 0 is kept as it is.
  for (auto [text, stripes] : {std::pair{"0", "0 7"}, {"x", "-1 7"}, {"3", "3 7"}}) {
    EXPECT_EQ(test::run_fresh("print_stripes", {{"DOD_NUM_STRIPES", text}}).output, stripes);
  }
}

// Linux names a core by its package and a number within it; the library counts siblings instead.
TEST(Settings, TopologyIsThatOfTheProcessorsAllowed) {
  cpu_set_t allowed;
  // Needed because the kernel may fill only part of the mask.
  CPU_ZERO(&allowed);
  ASSERT_EQ(sched_getaffinity(0, sizeof allowed, &allowed), 0);
  // Siblings share a package and a core number, so they fall together in the set: 8 processors in
  // 4 pairs leave 4 entries.
  std::set<std::pair<int, int>> cores;
  for (int i = 0; i < CPU_SETSIZE; ++i) {
    if (!CPU_ISSET(i, &allowed)) continue;
    const auto read = [&](const char* file) {
      int number = -1;
      const std::string path =
          "/sys/devices/system/cpu/cpu" + std::to_string(i) + "/topology/" + file;
      if (FILE* in = std::fopen(path.c_str(), "r")) {
        if (std::fscanf(in, "%d", &number) != 1) number = -1;
        std::fclose(in);
      }
      // Where the file is missing or unreadable, the processor's own number stands in, which makes
      // it a core by itself.
      return number < 0 ? i : number;
    };
    cores.insert({read("physical_package_id"), read("core_id")});
  }
  const int physical = cores.size();
  EXPECT_EQ(dod_serv_get_nlogicalcores(), CPU_COUNT(&allowed));
  // 4 cores in 2 packages give 2 each; the maximum covers a division that comes out as zero.
  EXPECT_EQ(dod_serv_get_ncorespercpu(), std::max(1, physical / dod_serv_get_ncpus()));
  EXPECT_EQ(dod_serv_get_ht(), physical != CPU_COUNT(&allowed));
}

// A program can bind a thread and let it ask first: the team still gets the process's processors,
// and the thread keeps its own.
FRESH_CASE(ask_from_bound_thread) {
  const auto mask = [] {
    cpu_set_t processors;
    CPU_ZERO(&processors);
    sched_getaffinity(0, sizeof processors, &processors);
    return processors;
  };
  // Taken before any thread is bound, as the reference for what the whole process may use.
  const cpu_set_t process = mask();
  cpu_set_t one;
  CPU_ZERO(&one);
  for (int i = 0; CPU_COUNT(&one) == 0; ++i) {
    if (CPU_ISSET(i, &process)) CPU_SET(i, &one);
  }
  // Runs in a thread of its own so that the main thread keeps the full mask. Each failed check
  // prints a line, so no output means success.
  std::thread([&] {
    sched_setaffinity(0, sizeof one, &one);
    if (dod_serv_get_nlogicalcores() != CPU_COUNT(&process)) std::puts("processors");
    if (omp_get_max_threads() != CPU_COUNT(&process)) std::puts("OpenMP's threads");
    // Finding the process's processors must not leave this thread with a wider mask than it chose.
    cpu_set_t now = mask();
    if (!CPU_EQUAL(&now, &one)) std::puts("the thread's own mask");
#pragma omp parallel num_threads(3)
    // Linux threads inherit the mask of their creator, so without the library's care the new
    // members would all share one processor. Thread 0 is the bound thread itself and is left out.
    if (omp_get_thread_num() > 0) {
      cpu_set_t member = mask();
      if (!CPU_EQUAL(&member, &process)) std::puts("a member's mask");
    }
  }).join();
}

TEST(Settings, BoundThreadAsksFirst) {
  // Binding by OpenMP is switched off, since it would give the members masks of its own.
  EXPECT_EQ(test::run_fresh("ask_from_bound_thread", {{"OMP_PROC_BIND", "false"}}).output, "");
}

}  // namespace
