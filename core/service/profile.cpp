// Detects the processor once and answers every question about it from the profile.
#include "core/service/profile.hpp"

#include <dod/core/serv.h>
#include <unistd.h>

#include <cstdio>

namespace dod {
namespace {

// sysconf gives -1 for a name it does not know and may give 0 for a size it cannot tell; both lead
// to the fallback.
int64_t cache_bytes(int name, int64_t fallback) {
  const long bytes = sysconf(name);
  return bytes > 0 ? bytes : fallback;
}

// A path without a case of its own, such as kBaseline, ends at the SSE2 branch.
int32_t best_branch(CodePath path) {
  return path == kAvx512 ? kBranchAvx512
         : path == kAvx2 ? kBranchAvx2
         : path == kAvx  ? kBranchAvx
         : path == kSse4 ? kBranchSse42
                         : kBranchSse2;
}

ProcessorProfile detect() {
  // The empty braces keep the defaults of the header, such as mode kBranchOff, and zero the fields
  // that have none.
  ProcessorProfile profile{};
  profile.code_path = detected_code_path();
  profile.auto_branch = best_branch(detected_code_path());
  profile.vnni = __builtin_cpu_supports("avx512vnni");
  profile.bf16 = __builtin_cpu_supports("avx512bf16");
  const int64_t l1 = cache_bytes(_SC_LEVEL1_DCACHE_SIZE, 32 << 10);
  const int64_t l2 = cache_bytes(_SC_LEVEL2_CACHE_SIZE, 256 << 10);
  // Without a third level the second is the outermost, so it stands in. If nothing is reported,
  // levels 0 to 3 hold 256K, 32K, 256K and 256K.
  const int64_t l3 = cache_bytes(_SC_LEVEL3_CACHE_SIZE, l2);
  profile.cache_size[0] = l3;
  profile.cache_size[1] = l1;
  profile.cache_size[2] = l2;
  profile.cache_size[3] = l3;
  return profile;
}

}  // namespace

// Goes from the widest set to the narrowest, and a path counts only if all that its kernels are
// compiled for is there. With avx512f but no avx512vl, for example, the answer is kAvx2, provided
// that fma is present.
CodePath detected_code_path() {
  __builtin_cpu_init();
  const bool avx512 = __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512dq") &&
                      __builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512vl");
  if (avx512) return kAvx512;
  if (__builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma")) return kAvx2;
  if (__builtin_cpu_supports("avx")) return kAvx;
  return __builtin_cpu_supports("sse4.2") ? kSse4 : kBaseline;
}

ProcessorProfile& processor_profile() {
  // Detection runs at the first call, once even if several threads arrive together. Later calls
  // return the same object, so a change made through the reference stays in force.
  static ProcessorProfile profile = detect();
  return profile;
}

}  // namespace dod

using dod::processor_profile;

int32_t dod_serv_cpu_detect() { return processor_profile().code_path; }
int32_t dod_serv_corvane_cpu() { return processor_profile().corvane; }
int32_t dod_serv_cpuiszen() { return processor_profile().zen; }
int32_t dod_serv_cpuisbulldozer() { return processor_profile().bulldozer; }
int32_t dod_serv_cpuisitbarcelona() { return processor_profile().barcelona; }
int32_t dod_serv_cpuisvxr() { return processor_profile().vxr; }
int32_t dod_serv_cpuhaswqt() { return processor_profile().quad_haswell; }

int32_t dod_serv_cbwr_get(int32_t selector) {
  const int32_t mode = processor_profile().mode;
  // Only selector -1 shows the STRICT bit: a mode of 0x1000A comes back whole for -1, and as 10
  // for other selectors.
  return selector == -1 ? mode : mode & ~dod::kStrict;
}

int32_t dod_serv_cbwr_get_auto_branch() { return processor_profile().auto_branch; }

int64_t dod_serv_get_cache_size(int32_t level) {
  return level >= 0 && level < 4 ? processor_profile().cache_size[level] : 0;
}

uint64_t dod_serv_check_fast_memory_size() { return processor_profile().fast_memory; }
int32_t dod_serv_get_fast_mm_status() { return processor_profile().fast_memory == 0; }
int32_t dod_blas_get_kernel_api_version() { return processor_profile().kernel_api; }

double dod_serv_get_max_cpu_frequency() {
  // The files are read at the first call only, and later calls return the stored number.
  static const double gigahertz = [] {
    double khz = 0, mhz = 0;
    if (FILE* file = std::fopen("/sys/devices/system/cpu/cpu0/cpufreq/cpuinfo_max_freq", "r")) {
      if (std::fscanf(file, "%lf", &khz) != 1) khz = 0;
      std::fclose(file);
    }
    // The kernel gives this file in kHz, so 3600000 becomes 3.6.
    if (khz > 0) return khz / 1e6;
    // The second source is the first "cpu MHz" line, which tells a current speed. If that fails
    // too, the result is 0.
    if (FILE* file = std::fopen("/proc/cpuinfo", "r")) {
      char line[256];
      while (!mhz && std::fgets(line, sizeof line, file)) std::sscanf(line, "cpu MHz : %lf", &mhz);
      std::fclose(file);
    }
    return mhz / 1e3;
  }();
  return gigahertz;
}
