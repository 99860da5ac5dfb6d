// Code between DOD_TARGET_AVX512 (or _AVX2) and DOD_TARGET_END is compiled for that instruction set, while
// the binary still runs on every x86-64 processor: a caller chooses by processor_profile().code_path.
// Include headers before the region, never inside it.
#pragma once

#define DOD_TARGET_AVX512                                                                          \
  _Pragma(                                                                                         \
      "clang attribute push(__attribute__((target(\"avx512f,avx512dq,avx512bw,avx512vl,avx2,fma\"))), apply_to = function)")
#define DOD_TARGET_AVX2 \
  _Pragma("clang attribute push(__attribute__((target(\"avx2,fma\"))), apply_to = function)")
#define DOD_TARGET_END _Pragma("clang attribute pop")

// For functions and, after their parameters, lambdas that take on the instruction set of their caller.
#define DOD_INLINED __attribute__((always_inline))
