// The banner and the lines of verbose mode, to the letter.
#include <dod/blas.h>
#include <dod/core/serv.h>
#include <dod/lapack.h>
#include <dod/serv.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <set>
#include <sstream>
#include <vector>

#include "core/service/profile.hpp"
#include "tests/kit/process.hpp"
#include "tests/service/gnu_region.hpp"

// A version and a processor that stay.
static int32_t update = 0;
dod_version dod_serv_get_version() {
  return {3, 1, update, "Product", "20260102", "processors", "x86-64"};
}
// Chosen so that the banner has to round: 2.599 is printed as 2.60GHz.
double dod_serv_get_max_cpu_frequency() { return 2.599; }

namespace {

// The interface code decides a word of the banner: 2 gives ilp64, 7 gives iface7, and 0 leaves the
// word out.
void call(const char* description, double seconds, int32_t interface_code = 2) {
  dod_serv_print_verbose_info(interface_code, description, seconds);
}

void eight_threads() {
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(8);
}

FRESH_CASE(lines) {
  eight_threads();
  // A negative time is printed as zero. Exactly 1 second and exactly 1 millisecond stay in the
  // smaller unit, as 1000.00ms and 1000.00us, so a larger unit begins only above its own value.
  for (double seconds : {0., -1., 3., 1., 2.5e-3, 1e-3, 3.25e-5, 4e-7}) call("DAXPY(5)", seconds);
}
FRESH_CASE(other_settings) {
  eight_threads();
  // Has to be set before the first call, since that call prints the banner. With 0 the banner has
  // no Update part.
  update = 4;
  dod_serv_domain_set_num_threads(2, DOD_DOMAIN_BLAS);
  dod_serv_domain_set_num_threads(3, DOD_DOMAIN_ZAZIVE);
  dod::processor_profile().fast_memory = 1 << 30;
  // The bit 0x10000 adds STRICT to the name of the branch in the lower bits. 5 and 13 have no name
  // here and appear as a question mark and the number in hexadecimal, ?5 and ?d.
  for (int32_t mode : {12 | 0x10000, 5, 3, 13}) {
    dod::processor_profile().mode = mode;
    call("f", 2, 7);
  }
}
FRESH_CASE(first_calls_at_once) {
  eight_threads();
#pragma omp parallel num_threads(4)
  call("f", 2, 0);
}
FRESH_CASE(first_calls_in_gnu_region) {
  eight_threads();
  test::run_gnu_region(4, [] { call("f", 2, 0); });
}

std::string state(const std::string& time,
                  const std::string& rest = "CNR:OFF Dyn:0 FastMM:0 TID:0  NThr:8\n") {
  return time + " " + rest;
}

TEST(Verbose, PrintsABannerAndALineForEachCall) {
  std::string expected =
      "DOD_VERBOSE Telvar 3.1 Patch 2 Product build 20260102 for x86-64 processors, Linux 2.60GHz "
      "ilp64 corvane_thread\n";
  for (const char* time :
       {"0.00s", "0.00s", "3.00s", "1000.00ms", "2.50ms", "1000.00us", "32.50us", "400ns"}) {
    expected += "DOD_VERBOSE DAXPY(5) " + state(time);
  }
  EXPECT_EQ(test::run_fresh("lines").output, expected);
}

TEST(Verbose, ShowsWhatDiffersFromTheUsual) {
  std::string expected =
      "DOD_VERBOSE Telvar 3.1 Update 4 Patch 2 Product build 20260102 for x86-64 processors, Linux "
      "2.60GHz iface7 corvane_thread\n";
  for (const char* branch : {"AVX512,STRICT", "?5", "COMPATIBLE", "?d"}) {
    expected += "DOD_VERBOSE f 2.00s CNR:" + std::string(branch) +
                " Dyn:0 FastMM:1 TID:0  NThr:8,BLAS:2,ZAZIVE:3\n";
  }
  EXPECT_EQ(test::run_fresh("other_settings").output, expected);
}

TEST(Verbose, OneBannerForManyFirstCalls) {
  for (const char* team : {"first_calls_at_once", "first_calls_in_gnu_region"}) {
    std::istringstream output(test::run_fresh(team).output);
    std::string line;
    std::getline(output, line);
    EXPECT_EQ(line,
              "DOD_VERBOSE Telvar 3.1 Patch 2 Product build 20260102 for x86-64 processors, Linux "
              "2.60GHz corvane_thread");
    // Threads print in any order, so the lines are compared as a collection without order. A
    // multiset also counts repeats, so a line printed twice would be noticed.
    std::multiset<std::string> lines;
    while (std::getline(output, line)) lines.insert(line);
    std::multiset<std::string> expected;
    for (char thread : {'0', '1', '2', '3'}) {
      // Each thread reports its own number within the team, but all report the 8 threads that were
      // set, not the 4 that are running.
      expected.insert(std::string("DOD_VERBOSE f 2.00s CNR:OFF Dyn:0 FastMM:0 TID:") + thread +
                      "  NThr:8");
    }
    EXPECT_EQ(lines, expected) << team;
  }
}

TEST(Verbose, AppendsToTheFileNamedOrSaysThatItCannot) {
  // The process number keeps test runs that go on at the same time out of each other's file.
  const std::string folder = testing::TempDir(),
                    name = folder + "verbose" + std::to_string(getpid());
  const std::string plain = test::run_fresh("lines").output;
  // The second run must add its banner and lines after those of the first; a file opened anew
  // would hold only one copy. Nothing may go to the standard output meanwhile.
  for (int runs = 1; runs <= 2; ++runs) {
    EXPECT_EQ(test::run_fresh("lines", {{"DOD_VERBOSE_OUTPUT_FILE", name}}).output, "");
  }
  std::ostringstream written;
  written << std::ifstream(name).rdbuf();
  EXPECT_EQ(written.str(), plain + plain);
  std::remove(name.c_str());

  // A folder cannot be opened for writing, so this run falls back to the standard output, with the
  // warning ahead of the banner.
  const std::string warned = test::run_fresh("lines", {{"DOD_VERBOSE_OUTPUT_FILE", folder}}).output;
  EXPECT_TRUE(warned.starts_with(
      "DOD_VERBOSE WARNING: unable to open output file. Print to STDOUT\nDOD_VERBOSE Telvar"))
      << warned;
}

// Each call is followed by what its line is to say.
FRESH_CASE(calls) {
  const int64_t n = 300, none = 0, one = 1;
  std::vector<double> a(n * n), x(n, 1);
  // Steps of n + 1 walk down the diagonal, so the matrix is zero except for 1, 2, up to 300 there.
  for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = i + 1;
  std::vector<int64_t> pivots(n);
  const double alpha = 2;
  const auto address = [](const void* data) { return data; };

  // Only the first 300 elements of the matrix are read, a one followed by zeros. Adding them twice
  // to a vector of ones makes its first element 3, and the sum below is 3 + 299 = 302.
  dod_blas_daxpy(&n, &alpha, a.data(), &one, x.data(), &one);
  std::printf("DAXPY(300,%p,%p,1,%p,1)\n", address(&alpha), address(a.data()), address(x.data()));
  const double sum = dod_blas_dasum(&n, x.data(), &one);
  std::printf("DASUM(300,%p,1)\n", address(x.data()));
  // An extra line here would shift the pairs that the test reads, so a wrong sum makes it fail.
  if (sum != 302) std::puts("a wrong sum");
  // Many calls of the library's own follow from this one.
  int64_t info = -5;
  // The expected line ends in 0, not in the -5 set above, so the arguments must be printed after
  // the work is done.
  dod_lapack_dgetrf(&n, &n, a.data(), &n, pivots.data(), &info);
  std::printf("DGETRF(300,300,%p,300,%p,0)\n", address(a.data()), address(pivots.data()));
  // Without columns nobody may read the pivots.
  dod_lapack_dlaswp(&none, a.data(), &n, &one, &one, reinterpret_cast<int64_t*>(16), &one);
  std::printf("DLASWP(0,%p,300,1,1,0x10,1)\n", address(a.data()));
  // Letters appear as the caller wrote them, so the lower-case n stays, and null pointers are
  // printed as (nil).
  dod_blas_dtrsv("U", "N", "n", &none, nullptr, &one, nullptr, &one);
  std::printf("DTRSV(U,N,n,0,(nil),1,(nil),1)\n");
  dod_blas_daxpy_batch(&n, &alpha, nullptr, &one, nullptr, &one, &none, nullptr, 0);
  std::printf("DAXPY_BATCH(%p,%p,(nil),%p,(nil),%p,%p,(nil),0)\n", address(&n), address(&alpha),
              address(&one), address(&one), address(&none));
  // An empty product has no offsets for its columns: nobody may read there.
  const auto* const beyond = reinterpret_cast<const int32_t*>(16);
  const float factor = 1;
  const int8_t offset = 0;
  dod_blas_gemm_s8u8s32("N", "N", "R", &one, &none, &one, &factor, nullptr, &one, &offset, nullptr,
                        &one, &offset, &factor, nullptr, &one, beyond);
  std::printf("GEMM_S8U8S32(N,N,R,1,0,1,%p,(nil),1,%p,(nil),1,%p,%p,(nil),1,0x10)\n",
              address(&factor), address(&offset), address(&offset), address(&factor));
  dod_blas_dtrsm_compact(102, 141, 121, 111, 131, 0, 1, 2.5, nullptr, 1, nullptr, 1, 183, 8);
  std::printf("DTRSM_COMPACT(102,141,121,111,131,0,1,2.5,(nil),1,(nil),1,183,8)\n");
}

TEST(Verbose, PrintsTheCallsOfTheUserAlone) {
  std::istringstream output(test::run_fresh("calls", {{"DOD_VERBOSE", "1"}}).output);
  std::string banner, line, expected;
  std::getline(output, banner);
  int calls = 0;
  // The output alternates between the library's line and the expected one. A line for any inner
  // call of DGETRF would break the pairs from there on.
  for (; std::getline(output, line) && std::getline(output, expected); ++calls) {
    // The space after the expected text makes sure that the argument list ends there and is not
    // merely a beginning of a longer one.
    EXPECT_TRUE(line.starts_with("DOD_VERBOSE " + expected + " ")) << line << "\n" << expected;
  }
  EXPECT_EQ(calls, 8);
  for (const char* off : {"", "0"}) {
    EXPECT_EQ(test::run_fresh("calls", {{"DOD_VERBOSE", off}}).output.find("DOD_VERBOSE"),
              std::string::npos);
  }
}

}  // namespace
