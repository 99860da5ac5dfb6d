// What the library believes of its processor. Every processor question is answered from this
// record, and a test can replace it to take each road of a driver on one machine.
#pragma once

#include <dod/types.h>

#include <cstdint>

namespace dod {

// Code paths of the kernels.
enum CodePath : int32_t {
  kBaseline = 0,
  kSse4 = 3,
  kAvx = 4,
  kAvx2 = 5,
  kManyCore = 6,
  kAvx512 = 7
};

// The reproducibility mode word: a branch code, and the STRICT bit.
enum : int32_t {
  kBranchOff = 1,
  kBranchAuto = 2,
  kBranchSse2 = 4,
  kBranchSse41 = 7,
  kBranchSse42 = 8,
  kBranchAvx = 9,
  kBranchAvx2 = 10,
  kBranchAvx512 = 12,
  kBranches,
  kStrict = 0x10000
};

// The branches as users meet them, by code.
inline constexpr const char* kBranchNames[kBranches] = {
    nullptr,  "OFF",    "AUTO", "COMPATIBLE", "SSE2",  nullptr, "SSSE3",
    "SSE4_1", "SSE4_2", "AVX",  "AVX2",       nullptr, "AVX512"};

struct ProcessorProfile {
  int32_t code_path;
  int32_t corvane = 1;  // the threaded roads of level 2 are taken only where this is not 0
  int32_t zen = 0, bulldozer = 0, barcelona = 0, vxr = 0, quad_haswell = 0;
  int32_t mode = kBranchOff;
  int32_t auto_branch;
  int64_t cache_size[4];  // by level; 0 stands for the outermost
  uint64_t fast_memory = 0;
  int32_t kernel_api = 2;
  // Beside kAvx512: instructions that multiply and add several narrow numbers at once.
  bool vnni = false, bf16 = false;
};

// The record in force. Change it only while no routine of the library runs.
DOD_EXPORT ProcessorProfile& processor_profile();

// What the processor itself has, whichever branch is chosen.
CodePath detected_code_path();

}  // namespace dod
