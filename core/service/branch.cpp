// The reproducibility mode: whoever chooses a branch gets the same instructions, and so the same
// order of additions, on every processor that has them.
#include <dod/serv.h>

#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>

#include "core/service/profile.hpp"

extern "C" {
extern void* gotoblas;  // OpenBLAS's table of kernels
void gotoblas_dynamic_init();
}

namespace dod {
namespace {

// What a branch's kernels may use: ours, and OpenBLAS's under its name for a processor.
struct Kernels {
  int32_t code_path;
  const char* openblas;
};

Kernels kernels_of(int32_t branch) {
  if (branch >= kBranchAvx512) return {kAvx512, "SkylakeX"};
  if (branch >= kBranchAvx2) return {kAvx2, "Haswell"};
  if (branch >= kBranchAvx) return {kAvx, "Sandybridge"};
  if (branch >= kBranchSse41) return {kSse4, "Nehalem"};
  return {kBaseline, "Prescott"};
}

// OpenBLAS takes its choice from the environment alone. Without a name it takes that of the user or
// the processor.
void choose_openblas_kernels(const char* name) {
  constexpr char kVariable[] = "OPENBLAS_CORETYPE";
  const char* const set = std::getenv(kVariable);
  const std::string previous = set ? set : "";
  if (name) setenv(kVariable, name, 1);
  gotoblas = nullptr;
  gotoblas_dynamic_init();
  if (set) {
    setenv(kVariable, previous.c_str(), 1);
  } else {
    unsetenv(kVariable);
  }
}

bool choose_branch(std::string_view text) {
  constexpr std::string_view kSuffix = ",STRICT";
  const bool strict = text.ends_with(kSuffix);
  if (strict) text.remove_suffix(kSuffix.size());
  int32_t branch = 0;
  while (branch < kBranches && (!kBranchNames[branch] || text != kBranchNames[branch])) ++branch;
  if (branch == kBranches || (strict && branch == kBranchOff)) return false;

  const int32_t machine = detected_code_path();
  const bool fixed = branch > kBranchAuto;
  const Kernels kernels = fixed ? kernels_of(branch) : Kernels{machine, nullptr};
  if (kernels.code_path > machine) return false;
  choose_openblas_kernels(kernels.openblas);
  processor_profile().code_path = kernels.code_path;
  processor_profile().mode = branch | (strict ? kStrict : 0);
  return true;
}

__attribute__((constructor)) void read_environment() {
  const char* const text = std::getenv("DOD_CBWR");
  if (text && *text && !choose_branch(text)) {
    std::fprintf(stderr, "DOD WARNING: DOD_CBWR is %s, which is no branch of this processor.\n",
                 text);
  }
}

}  // namespace
}  // namespace dod

int32_t dod_serv_cbwr_set(const char* branch) { return dod::choose_branch(branch); }
