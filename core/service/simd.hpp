// Vector registers, and the one choice of processor. A kernel is written once, over the bytes of a
// register:
//
//   run_on_processor([=](auto bytes) DOD_INLINED { scale<bytes>(n, alpha, x); });
//
// Functions between DOD_TARGET_AVX512 (or _AVX2) and DOD_TARGET_END are compiled for that
// instruction set, while the binary still runs on every x86-64 processor. Include headers before
// such a region, never inside.
#pragma once

#include <cstdint>
#include <type_traits>
#include <utility>

#include "core/service/profile.hpp"

// Every processor with AVX2 converts half-precision numbers too.
// clang-format off
#define DOD_TARGET_AVX512 \
  _Pragma("clang attribute push(__attribute__((target(\"avx512f,avx512dq,avx512bw,avx512vl,avx2,fma\"))), apply_to = function)")
#define DOD_TARGET_AVX2 \
  _Pragma("clang attribute push(__attribute__((target(\"avx2,fma,f16c\"))), apply_to = function)")
// clang-format on
#define DOD_TARGET_END _Pragma("clang attribute pop")

// For functions and, after their parameters, lambdas that take on the instruction set of their
// caller.
#define DOD_INLINED __attribute__((always_inline))

namespace dod {

// Calls step(count, i) for runs of kCount from i on, then of half as many for what is left, and so
// on down to kLeast. The count is a constant, std::integral_constant.
template <int kCount, int kLeast = 1, class Step>
DOD_INLINED inline void each_run(int64_t i, int64_t end, Step step) {
  for (; i + kCount <= end; i += kCount) step(std::integral_constant<int, kCount>(), i);
  if constexpr (kCount > kLeast) each_run<kCount / 2, kLeast>(i, end, step);
}

// Calls work with a constant, for which the compiler makes a loop of its own.
template <class Work>
DOD_INLINED inline void fixed(bool value, Work work) {
  if (value) return work(std::true_type());
  work(std::false_type());
}

// A register of real numbers; those that a short run does not fill are zero.
template <class R, int kBytes>
struct Lanes {
  static constexpr int kCount = kBytes / sizeof(R);
  using Vector = R __attribute__((ext_vector_type(kCount)));
  Vector lanes = {};

  template <int kRun>
  DOD_INLINED void load(const R* from) {
    __builtin_memcpy(&lanes, from, kRun * sizeof(R));
  }
  template <int kRun>
  DOD_INLINED void store(R* to) const {
    __builtin_memcpy(to, &lanes, kRun * sizeof(R));
  }

  // Of complex numbers: with the parts of each exchanged, and times i.
  DOD_INLINED Lanes swapped() const { return swapped(std::make_integer_sequence<int, kCount>()); }
  DOD_INLINED Lanes turned() const { return turned(std::make_integer_sequence<int, kCount>()); }

  // One stage of a transposition: exchanges the elements of this row whose index has the bit kStep
  // with those of the row kStep below whose index has not.
  template <int kUnit, int kStep>
  DOD_INLINED void exchange(Lanes& below) {
    exchange<kUnit, kStep>(below, std::make_integer_sequence<int, kCount>());
  }

  // Sums the lanes or, for complex numbers, the real and the imaginary parts.
  template <int kParts>
  DOD_INLINED void add_up(R (&sums)[kParts]) const {
    if constexpr (kCount == kParts) {
      for (int part = 0; part < kParts; ++part) sums[part] = lanes[part];
    } else {
      folded(std::make_integer_sequence<int, kCount / 2>()).add_up(sums);
    }
  }

 private:
  template <int... i>
  DOD_INLINED Lanes swapped(std::integer_sequence<int, i...>) const {
    return {__builtin_shufflevector(lanes, lanes, (i ^ 1)...)};
  }
  template <int... i>
  DOD_INLINED Lanes turned(std::integer_sequence<int, i...>) const {
    return {__builtin_shufflevector(lanes, -lanes, (i % 2 ? i - 1 : i + 1 + kCount)...)};
  }
  template <int kUnit, int kStep, int... i>
  DOD_INLINED void exchange(Lanes& below, std::integer_sequence<int, i...>) {
    constexpr int kFar = kStep * kUnit;
    const Vector row =
        __builtin_shufflevector(lanes, below.lanes, (i / kUnit & kStep ? kCount + i - kFar : i)...);
    below.lanes =
        __builtin_shufflevector(lanes, below.lanes, (i / kUnit & kStep ? kCount + i : i + kFar)...);
    lanes = row;
  }
  template <int... i>
  DOD_INLINED Lanes<R, kBytes / 2> folded(std::integer_sequence<int, i...>) const {
    return {__builtin_shufflevector(lanes, lanes, i...) +
            __builtin_shufflevector(lanes, lanes, (i + kCount / 2)...)};
  }
};

// Exchanges rows and columns of a square of elements that are kUnit lanes wide.
template <int kUnit = 1, int kStep = 1, int kRows, class R, int kBytes>
DOD_INLINED inline void transpose(Lanes<R, kBytes> (&row)[kRows]) {
  static_assert(kRows * kUnit == Lanes<R, kBytes>::kCount);
  if constexpr (kStep < kRows) {
#pragma unroll
    for (int i = 0; i < kRows; ++i) {
      if (!(i & kStep)) row[i].template exchange<kUnit, kStep>(row[i + kStep]);
    }
    transpose<kUnit, 2 * kStep>(row);
  }
}

// How what work captures is handed over. It is copied where it runs, from there into registers; a
// copy in the caller as well would take longer than the arithmetic of a short kernel. Two registers
// hold 16 bytes, and take the least time.
enum Captured { kInMemory, kInTwoRegisters };

DOD_TARGET_AVX512
template <class Handed>
auto run_avx512(Handed work) {
  return std::decay_t<Handed>(work)(std::integral_constant<int, 64>());
}
DOD_TARGET_END

DOD_TARGET_AVX2
template <class Handed>
auto run_avx2(Handed work) {
  return std::decay_t<Handed>(work)(std::integral_constant<int, 32>());
}
DOD_TARGET_END

// Apart as well: inlined, its stack would be taken on every processor.
template <int kBytes, class Handed>
[[gnu::noinline]] auto run_baseline(Handed work) {
  return std::decay_t<Handed>(work)(std::integral_constant<int, kBytes>());
}

// Returns work(bytes of a register), of a lambda marked DOD_INLINED that is compiled for the
// processor.
//
// Registers without AVX have 16 bytes. Most kernels do as well with pairs of them; one that fills
// all registers asks for the single ones.
template <int kBaselineBytes = 32, Captured kCaptured = kInMemory, class Work>
auto run_on_processor(const Work& work) {
  using Handed = std::conditional_t<kCaptured == kInMemory, const Work&, Work>;
  const int32_t path = processor_profile().code_path;
  if (path >= kAvx512) return run_avx512<Handed>(work);
  if (path >= kAvx2) return run_avx2<Handed>(work);
  return run_baseline<kBaselineBytes, Handed>(work);
}

}  // namespace dod
