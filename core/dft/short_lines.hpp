// Lines of a few numbers, which stay in registers from the first step to the last.
#pragma once

#include <complex>

#include "core/dft/plan.hpp"
#include "core/dft/roots.hpp"
#include "core/service/simd.hpp"

namespace dod {

// ---- Real numbers, or registers of them: one for each of several lines

// Elements 0 to n / 2 of a line's transform.
template <int n, class V>
struct Spectrum {
  V re[n / 2 + 1], im[n / 2 + 1];
};

// The transforms of a line's even and of its odd elements make that of the line.
template <int n, class V>
DOD_INLINED inline void join(const Spectrum<n / 2, V>& even, const Spectrum<n / 2, V>& odd,
                             Spectrum<n, V>& to) {
  constexpr int kHalf = n / 2;
  to.re[0] = even.re[0] + odd.re[0];
  to.re[kHalf] = even.re[0] - odd.re[0];
  to.im[0] = to.im[kHalf] = V{};
#pragma clang loop unroll(full)
  for (int k = 1; 2 * k < kHalf; ++k) {
    const V cosine = V(kTurns<n>.cosine[k]), sine = V(kTurns<n>.sine[k]);
    const V re = odd.re[k] * cosine + odd.im[k] * sine, im = odd.im[k] * cosine - odd.re[k] * sine;
    to.re[k] = even.re[k] + re;
    to.im[k] = even.im[k] + im;
    to.re[kHalf - k] = even.re[k] - re;
    to.im[kHalf - k] = im - even.im[k];
  }
  if constexpr (kHalf % 2 == 0) {
    to.re[kHalf / 2] = even.re[kHalf / 2];
    to.im[kHalf / 2] = -odd.re[kHalf / 2];
  }
}

// The opposite, times 2.
template <int n, class V>
DOD_INLINED inline void part(const Spectrum<n, V>& from, Spectrum<n / 2, V>& even,
                             Spectrum<n / 2, V>& odd) {
  constexpr int kHalf = n / 2;
  even.re[0] = from.re[0] + from.re[kHalf];
  odd.re[0] = from.re[0] - from.re[kHalf];
#pragma clang loop unroll(full)
  for (int k = 1; 2 * k < kHalf; ++k) {
    const V cosine = V(kTurns<n>.cosine[k]), sine = V(kTurns<n>.sine[k]);
    const V re = from.re[k] - from.re[kHalf - k], im = from.im[k] + from.im[kHalf - k];
    even.re[k] = from.re[k] + from.re[kHalf - k];
    even.im[k] = from.im[k] - from.im[kHalf - k];
    odd.re[k] = re * cosine - im * sine;
    odd.im[k] = im * cosine + re * sine;
  }
  if constexpr (kHalf % 2 == 0) {
    even.re[kHalf / 2] = 2 * from.re[kHalf / 2];
    odd.re[kHalf / 2] = -2 * from.im[kHalf / 2];
  }
}

template <int n, class V>
DOD_INLINED inline void transform(const V (&x)[n], Spectrum<n, V>& to) {
  constexpr int kHalf = n / 2;
  if constexpr (n % 2 == 0) {
    V even[kHalf], odd[kHalf];
#pragma clang loop unroll(full)
    for (int j = 0; j < kHalf; ++j) {
      even[j] = x[2 * j];
      odd[j] = x[2 * j + 1];
    }
    Spectrum<kHalf, V> of_even, of_odd;
    transform(even, of_even);
    transform(odd, of_odd);
    join(of_even, of_odd, to);
  } else {
#pragma clang loop unroll(full)
    for (int k = 0; k <= kHalf; ++k) {
      to.re[k] = x[0];
      to.im[k] = V{};
    }
#pragma clang loop unroll(full)
    for (int j = 1; j <= kHalf; ++j) {
      const V sum = x[j] + x[n - j], difference = x[n - j] - x[j];
      to.re[0] += sum;
#pragma clang loop unroll(full)
      for (int k = 1; k <= kHalf; ++k) {
        to.re[k] += sum * V(kTurns<n>.cosine[j * k % n]);
        to.im[k] += difference * V(kTurns<n>.sine[j * k % n]);
      }
    }
  }
}

// The way back, times n.
template <int n, class V>
DOD_INLINED inline void transform(const Spectrum<n, V>& from, V (&x)[n]) {
  constexpr int kHalf = n / 2;
  if constexpr (n % 2 == 0) {
    Spectrum<kHalf, V> of_even, of_odd;
    part(from, of_even, of_odd);
    V even[kHalf], odd[kHalf];
    transform(of_even, even);
    transform(of_odd, odd);
#pragma clang loop unroll(full)
    for (int j = 0; j < kHalf; ++j) {
      x[2 * j] = even[j];
      x[2 * j + 1] = odd[j];
    }
  } else {
    V cosines[kHalf + 1], sines[kHalf + 1] = {};
#pragma clang loop unroll(full)
    for (int j = 0; j <= kHalf; ++j) cosines[j] = from.re[0];
#pragma clang loop unroll(full)
    for (int k = 1; k <= kHalf; ++k) {
      const V re = 2 * from.re[k], im = 2 * from.im[k];
      cosines[0] += re;
#pragma clang loop unroll(full)
      for (int j = 1; j <= kHalf; ++j) {
        cosines[j] += re * V(kTurns<n>.cosine[j * k % n]);
        sines[j] += im * V(kTurns<n>.sine[j * k % n]);
      }
    }
    x[0] = cosines[0];
#pragma clang loop unroll(full)
    for (int j = 1; j <= kHalf; ++j) {
      x[j] = cosines[j] - sines[j];
      x[n - j] = cosines[j] + sines[j];
    }
  }
}

// ---- Lines in memory, without gaps

// Two neighbours: an even element and an odd one, or the parts of a complex number.
template <class R>
using Pair = typename Lanes<R, 2 * sizeof(R)>::Vector;

// scale times the transform of n real numbers. The even ones and the odd ones go side by side.
template <int n, class R>
DOD_INLINED inline void from_short_real(R scale, const R* from, std::complex<R>* to) {
  constexpr int kHalf = n / 2;
  if constexpr (n % 2 == 0) {
    Pair<R> pairs[kHalf];
    __builtin_memcpy(pairs, from, sizeof(pairs));
#pragma clang loop unroll(full)
    for (int j = 0; j < kHalf; ++j) pairs[j] *= scale;
    Spectrum<kHalf, Pair<R>> both;
    transform(pairs, both);
    Spectrum<kHalf, R> even, odd;
#pragma clang loop unroll(full)
    for (int k = 0; k <= kHalf / 2; ++k) {
      even.re[k] = both.re[k][0];
      even.im[k] = both.im[k][0];
      odd.re[k] = both.re[k][1];
      odd.im[k] = both.im[k][1];
    }
    Spectrum<n, R> waves;
    join(even, odd, waves);
#pragma clang loop unroll(full)
    for (int k = 0; k <= kHalf; ++k) to[k] = {waves.re[k], waves.im[k]};
  } else {
    // Sums and differences of its pairs go side by side.
    Pair<R> waves[kHalf + 1];
#pragma clang loop unroll(full)
    for (int k = 0; k <= kHalf; ++k) waves[k] = {scale * from[0], 0};
#pragma clang loop unroll(full)
    for (int j = 1; j <= kHalf; ++j) {
      const Pair<R> pair = scale * Pair<R>{from[j] + from[n - j], from[n - j] - from[j]};
      waves[0][0] += pair[0];
#pragma clang loop unroll(full)
      for (int k = 1; k <= kHalf; ++k) {
        waves[k] += pair * Pair<R>{R(kTurns<n>.cosine[j * k % n]), R(kTurns<n>.sine[j * k % n])};
      }
    }
    __builtin_memcpy(to, waves, sizeof(waves));
  }
}

// The way back.
template <int n, class R>
DOD_INLINED inline void to_short_real(R scale, const std::complex<R>* from, R* to) {
  Spectrum<n, R> waves;
#pragma clang loop unroll(full)
  for (int k = 0; k <= n / 2; ++k) {
    waves.re[k] = scale * from[k].real();
    waves.im[k] = scale * from[k].imag();
  }
  if constexpr (n % 2 == 0) {
    constexpr int kHalf = n / 2;
    Spectrum<kHalf, R> even, odd;
    part(waves, even, odd);
    Spectrum<kHalf, Pair<R>> both;
#pragma clang loop unroll(full)
    for (int k = 0; k <= kHalf / 2; ++k) {
      both.re[k] = Pair<R>{even.re[k], odd.re[k]};
      both.im[k] = Pair<R>{even.im[k], odd.im[k]};
    }
    Pair<R> pairs[kHalf];
    transform(both, pairs);
    __builtin_memcpy(to, pairs, sizeof(pairs));
  } else {
    R x[n];
    transform(waves, x);
#pragma clang loop unroll(full)
    for (int j = 0; j < n; ++j) to[j] = x[j];
  }
}

// A complex line is two real ones, whose transforms are added up. Its elements may have gaps.
template <int n, class R>
DOD_INLINED inline void transform_short(Direction direction, R scale, const std::complex<R>* from,
                                        int64_t from_stride, std::complex<R>* to,
                                        int64_t to_stride) {
  Pair<R> x[n];
#pragma clang loop unroll(full)
  for (int j = 0; j < n; ++j) {
    __builtin_memcpy(&x[j], from + j * from_stride, sizeof(x[j]));
    x[j] *= scale;
  }
  Spectrum<n, Pair<R>> parts;
  transform(x, parts);
  const auto put = [=](int k, Pair<R> element) DOD_INLINED {
    __builtin_memcpy(to + k * to_stride, &element, sizeof(element));
  };
  put(0, parts.re[0]);
  if constexpr (n % 2 == 0) put(n / 2, parts.re[n / 2]);
  const Pair<R> signs = direction == kForward ? Pair<R>{-1, 1} : Pair<R>{1, -1};
#pragma clang loop unroll(full)
  for (int k = 1; 2 * k < n; ++k) {
    const Pair<R> odd = signs * __builtin_shufflevector(parts.im[k], parts.im[k], 1, 0);
    put(k, parts.re[k] + odd);
    put(n - k, parts.re[k] - odd);
  }
}

// ---- The choice of processor, which a plan makes once

// Most processors round a product and the sum it goes into together, which is sooner done and more
// exact.
DOD_TARGET_AVX2
template <auto kernel, class... Arguments>
void run_fused(Arguments... arguments) {
  kernel(arguments...);
}
DOD_TARGET_END

// One of the above for this processor.
template <auto kernel>
auto kernel_for_processor() {
  return []<class... Arguments>(void (*plain)(Arguments...)) {
    return processor_profile().code_path >= kAvx2 ? run_fused<kernel, Arguments...> : plain;
  }(kernel);
}

}  // namespace dod
