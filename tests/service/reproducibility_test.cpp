// The reproducibility mode as its users set it: which branches are taken, and that one branch gives
// the same bits where another processor would take other kernels.
#include <dod/blas.h>
#include <dod/core/serv.h>
#include <dod/dft.h>
#include <dod/lapack.h>
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "core/service/profile.hpp"
#include "tests/kit/process.hpp"

namespace {

// The code is what dod_serv_cbwr_get reports for the name, the code path what dod_serv_cpu_detect
// returns while the branch is set. Several names can share a path and still differ in code.
struct Branch {
  const char* name;
  int32_t code, code_path;
};
const Branch kBranches[] = {{"COMPATIBLE", 3, dod::kBaseline}, {"SSE2", 4, dod::kBaseline},
                            {"SSSE3", 6, dod::kBaseline},      {"SSE4_1", 7, dod::kSse4},
                            {"SSE4_2", 8, dod::kSse4},         {"AVX", 9, dod::kAvx},
                            {"AVX2", 10, dod::kAvx2},          {"AVX512", 12, dod::kAvx512}};

TEST(Reproducibility, TakesTheBranchesThatTheProcessorHas) {
  // Must be read before a branch is set, since afterwards the same call returns the path of that
  // branch.
  const int32_t machine = dod_serv_cpu_detect();
  for (const Branch& branch : kBranches) {
    for (int32_t strict : {0, 0x10000}) {
      // Back to AUTO each time, so that a refused branch is seen to leave code 2 and not the
      // branch of the round before.
      ASSERT_EQ(dod_serv_cbwr_set("AUTO"), 1);
      const bool present = branch.code_path <= machine;
      const std::string text = std::string(branch.name) + (strict ? ",STRICT" : "");
      EXPECT_EQ(dod_serv_cbwr_set(text.c_str()), present) << text;
      EXPECT_EQ(dod_serv_cbwr_get(1), present ? branch.code : 2) << text;
      // Asked with -1 the flag is included, with 1 it is not: AVX2,STRICT gives 0x1000a here and
      // 10 above.
      EXPECT_EQ(dod_serv_cbwr_get(-1), present ? branch.code | strict : 2) << text;
      EXPECT_EQ(dod_serv_cpu_detect(), present ? branch.code_path : machine) << text;
    }
  }
  ASSERT_EQ(dod_serv_cbwr_set("SSE2"), 1);
  // Names are matched exactly, with case and commas, and a refused one leaves the SSE2 set above
  // in force.
  for (const char* wrong : {"", "sse2", "SSE", "SSE2,", "SSE2,strict", ",STRICT", "OFF,STRICT"}) {
    EXPECT_EQ(dod_serv_cbwr_set(wrong), 0) << wrong;
  }
  EXPECT_EQ(dod_serv_cbwr_get(-1), 4);
  EXPECT_EQ(dod_serv_cbwr_set("OFF"), 1);
  EXPECT_EQ(dod_serv_cpu_detect(), machine);
}

// Every bit of some results, in which the order of additions shows.
FRESH_CASE(print_results) {
  const int64_t n = 150, one = 1, size = n * n;
  const double alpha = 1 / 3., beta = 0;
  std::vector<double> a(size), c(size, 0), x(size, 1);
  // The denominators run from 1 to 1013, so most quotients are rounded and sums of them depend on
  // the order. For i = 1 it is 1 + 828.
  for (int64_t i = 0; i < size; ++i) a[i] = 1. / (1 + i * 7919 % 1013);
  dod_blas_dsyrk("L", "N", &n, &n, &alpha, a.data(), &n, &beta, c.data(), &n);
  dod_blas_daxpy(&size, &alpha, a.data(), &one, x.data(), &one);
  // dsyrk has filled only the lower triangle. Adding 150 to the diagonal keeps it larger than all
  // else in its column, so no pivot comes near zero.
  for (int64_t i = 0; i < n; ++i) c[i * (n + 1)] += n;
  std::vector<int64_t> pivots(n);
  int64_t info = 0;
  dod_lapack_dgetrf(&n, &n, c.data(), &n, pivots.data(), &info);
  dod_dft_descriptor* transform;
  dod_dft_dfticreatedescriptor_d_1d(&transform, DOD_DFT_COMPLEX, 151);
  dod_dft_dfticommitdescriptor(transform);
  // Works in place on the first 302 numbers of x as 151 complex ones. The others keep what daxpy
  // gave them and are hashed too.
  dod_dft_dfticomputeforward(transform, x.data());
  dod_dft_dftifreedescriptor(&transform);
  uint64_t hash = dod_serv_cbwr_get(-1);
  for (const auto& values : {c, x}) {
    for (double value : values) {
      uint64_t bits;
      // Comparing bits rather than values also tells 0 from -0.
      std::memcpy(&bits, &value, sizeof bits);
      hash = (hash ^ bits) * 0x100000001b3;
    }
  }
  std::printf("%d %lx", dod_serv_cbwr_get(1), hash);
}

TEST(Reproducibility, OneBranchGivesTheSameBitsOnOtherProcessors) {
  // The C library is told not to use what an older processor lacks, either.
  const auto results = [](const char* branch, const char* processor, const char* lacks = "") {
    return test::run_fresh("print_results",
                           {{"DOD_CBWR", branch},
                            {"OPENBLAS_CORETYPE", processor},
                            {"GLIBC_TUNABLES", std::string("glibc.cpu.hwcaps=") + lacks}})
        .output;
  };
  const std::string results_here =
      results("SSE2", "Nehalem", "-FMA,-FMA4,-AVX2,-AVX2_Usable,-FMA_Usable");
  // Makes sure that the branch was really taken; otherwise two runs that failed alike would pass
  // as equal below.
  EXPECT_TRUE(results_here.starts_with("4 ")) << results_here;
  EXPECT_EQ(results("SSE2", "Haswell"), results_here);

  // An unknown name in the environment only warns, and the program goes on with code 1.
  EXPECT_TRUE(
      results("AVX3", "Nehalem")
          .starts_with("DOD WARNING: DOD_CBWR is AVX3, which is no branch of this processor.\n1 "));
}

}  // namespace
