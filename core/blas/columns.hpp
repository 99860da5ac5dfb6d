// Passes over a few neighbouring columns of a matrix at once: the loops behind every routine that
// multiplies a matrix by a vector or updates it by vectors. To them a complex element is two rows.
#pragma once

#include <cstdint>
#include <type_traits>
#include <utility>

#include "core/service/arithmetic.hpp"
#include "core/service/isa.hpp"
#include "core/service/profile.hpp"

namespace dod::core {

// Calls step(count, i) for runs of kCount from i on, then of half as many for what is left, and so
// on down to kLeast. The count is a constant, std::integral_constant.
template <int kCount, int kLeast = 1, class Step>
DOD_INLINED inline void each_run(int64_t i, int64_t end, Step step) {
  for (; i + kCount <= end; i += kCount) step(std::integral_constant<int, kCount>(), i);
  if constexpr (kCount > kLeast) each_run<kCount / 2, kLeast>(i, end, step);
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
  template <int... i>
  DOD_INLINED Lanes<R, kBytes / 2> folded(std::integer_sequence<int, i...>) const {
    return {__builtin_shufflevector(lanes, lanes, i...) +
            __builtin_shufflevector(lanes, lanes, (i + kCount / 2)...)};
  }
};

// Calls step(count, i) for the rows of a pass over columns that begin at a.
template <int kBytes, class T, class Step>
DOD_INLINED inline void each_row(int64_t m, const T* a, Step step) {
  constexpr int kLanes = kBytes / sizeof(Real<T>);
  constexpr int64_t kWorthAligning = 1024 / sizeof(T);
  int64_t i = 0;
  if (m >= kWorthAligning) {
    i = -reinterpret_cast<uintptr_t>(a) % kBytes / sizeof(Real<T>);
    each_run<kLanes / 2, kParts<T>>(0, i, step);
  }
  each_run<kLanes, kParts<T>>(i, m * kParts<T>, step);
}

// y = A factors + y where kPlain, and sums = A^T x where kTransposed (conjugate: A^H x), in one
// pass over kColumns columns of m rows. What is not asked for needs no arguments.
template <int kBytes, int kColumns, bool kPlain, bool kTransposed, class T>
DOD_INLINED inline void multiply_columns(int64_t m, const T* a, int64_t lda,
                                         std::type_identity_t<const T*> factors,
                                         std::type_identity_t<T*> y,
                                         std::type_identity_t<const T*> x,
                                         std::type_identity_t<T*> sums, bool conjugate = false) {
  using R = Real<T>;
  constexpr int kParts = dod::kParts<T>;
  Lanes<R, kBytes> products[kColumns][kParts];
  each_row<kBytes>(m, a, [&](auto run, int64_t i) DOD_INLINED {
    Lanes<R, kBytes> total[kParts], in[kParts];
    if constexpr (kPlain) total[0].template load<run>(reinterpret_cast<R*>(y) + i);
    if constexpr (kTransposed) {
      in[0].template load<run>(reinterpret_cast<const R*>(x) + i);
      if constexpr (kParts == 2) in[1] = in[0].swapped();
    }
    for (int c = 0; c < kColumns; ++c) {
      Lanes<R, kBytes> entries;
      entries.template load<run>(reinterpret_cast<const R*>(a + c * lda) + i);
      for (int part = 0; part < kParts; ++part) {
        if constexpr (kPlain) {
          total[part].lanes += entries.lanes * reinterpret_cast<const R*>(factors + c)[part];
        }
        if constexpr (kTransposed) products[c][part].lanes += entries.lanes * in[part].lanes;
      }
    }
    if constexpr (kPlain) {
      if constexpr (kParts == 2) total[0].lanes += total[1].turned().lanes;
      total[0].template store<run>(reinterpret_cast<R*>(y) + i);
    }
  });
  if constexpr (kTransposed) {
    for (int c = 0; c < kColumns; ++c) {
      R same[kParts], crossed[kParts];
      products[c][0].add_up(same);
      if constexpr (kParts == 1) {
        sums[c] = same[0];
      } else {
        products[c][1].add_up(crossed);
        const R sign = conjugate ? -1 : 1;
        sums[c] = {same[0] - sign * same[1], crossed[0] + sign * crossed[1]};
      }
    }
  }
}

// A = vectors factors + A for kColumns columns of m rows: column c takes vectors[v] times
// factors[v][c] of every v.
template <int kBytes, int kColumns, int kVectors, class T>
DOD_INLINED inline void update_columns(int64_t m, const T* const (&vectors)[kVectors],
                                       const T (&factors)[kVectors][kColumns], T* a, int64_t lda) {
  using R = Real<T>;
  constexpr int kParts = dod::kParts<T>;
  each_row<kBytes>(m, a, [&](auto run, int64_t i) DOD_INLINED {
    Lanes<R, kBytes> in[kVectors][kParts];
    for (int v = 0; v < kVectors; ++v) {
      in[v][0].template load<run>(reinterpret_cast<const R*>(vectors[v]) + i);
      if constexpr (kParts == 2) in[v][1] = in[v][0].turned();
    }
    // All loads come before the stores: where columns lie a multiple of 4 KB apart, processors take
    // the next column's load for one that depends on this column's store.
    Lanes<R, kBytes> total[kColumns];
    for (int c = 0; c < kColumns; ++c) {
      total[c].template load<run>(reinterpret_cast<const R*>(a + c * lda) + i);
    }
    for (int c = 0; c < kColumns; ++c) {
      for (int v = 0; v < kVectors; ++v) {
        for (int part = 0; part < kParts; ++part) {
          total[c].lanes += in[v][part].lanes * reinterpret_cast<const R*>(&factors[v][c])[part];
        }
      }
    }
    for (int c = 0; c < kColumns; ++c) {
      total[c].template store<run>(reinterpret_cast<R*>(a + c * lda) + i);
    }
  });
}

// ---- The best instruction set

DOD_TARGET_AVX512
template <class Work>
void run_avx512(Work work) {
  work(std::integral_constant<int, 64>());
}
DOD_TARGET_END

DOD_TARGET_AVX2
template <class Work>
void run_avx2(Work work) {
  work(std::integral_constant<int, 32>());
}
DOD_TARGET_END

// Calls work(bytes of a register), a lambda marked DOD_INLINED, compiled for the processor.
template <class Work>
void run_on_processor(Work work) {
  const int32_t path = processor_profile().code_path;
  if (path >= kAvx512) return run_avx512(work);
  if (path >= kAvx2) return run_avx2(work);
  work(std::integral_constant<int, 32>());
}

}  // namespace dod::core
