// Packs operands of narrow elements into words.
#pragma once

#include <algorithm>
#include <cstring>

#include "core/blas/low_precision_kernels.hpp"
#include "core/service/simd.hpp"

namespace dod::core {

template <class T, int kCount>
using Vector = T __attribute__((ext_vector_type(kCount)));

// What vectors hold in place of a number that the compiler does not know.
template <class X>
using Raw = std::conditional_t<std::is_same_v<X, Bfloat16>, uint16_t, X>;

// Elements that follow each other in memory, as a format has them.
template <class Format, int kCount, class X>
DOD_INLINED inline void load_elements(const X* from,
                                      Vector<Raw<typename Format::Element>, kCount>& to) {
  using Element = typename Format::Element;
  Vector<Raw<X>, kCount> x;
  __builtin_memcpy(&x, from, sizeof(X) * kCount);
  if constexpr (sizeof(X) == sizeof(Element)) {
    __builtin_memcpy(&to, &x, sizeof x);
  } else if constexpr (std::is_same_v<X, Bfloat16>) {
    const auto bits = __builtin_convertvector(x, Vector<uint32_t, kCount>) << 16;
    __builtin_memcpy(&to, &bits, sizeof bits);
  } else {
    to = __builtin_convertvector(x, Vector<Element, kCount>);
  }
}

// One word each for kCount neighbours, whose next elements lie `along` apart.
template <class Format, int kCount, class X>
DOD_INLINED inline void pack_beside(const X* from, int64_t along, typename Format::Word* to) {
  constexpr int kRun = kElements<Format>, kBits = 32 / kRun;
  Vector<Raw<typename Format::Element>, kCount> elements;
  if constexpr (kRun == 1) {
    load_elements<Format, kCount>(from, elements);
    __builtin_memcpy(to, &elements, sizeof elements);
  } else {
    using Bits = std::conditional_t<kBits == 16, uint16_t, uint8_t>;
    Vector<uint32_t, kCount> words = {};
#pragma unroll
    for (int e = 0; e < kRun; ++e) {
      load_elements<Format, kCount>(from + e * along, elements);
      const auto bits = (Vector<Bits, kCount>)elements;
      words |= __builtin_convertvector(bits, Vector<uint32_t, kCount>) << (e * kBits);
    }
    __builtin_memcpy(to, &words, sizeof words);
  }
}

// A square of words whose elements lie along the inner dimension.
template <class Format, int kCount, class X>
DOD_INLINED inline void pack_square(const X* from, int64_t across, typename Format::Word* to,
                                    int64_t width) {
  using Word = typename Format::Word;
  constexpr int kRun = kElements<Format>;
  Lanes<Word, kCount * sizeof(Word)> row[kCount];
#pragma unroll
  for (int i = 0; i < kCount; ++i) {
    Vector<Raw<typename Format::Element>, kCount * kRun> elements;
    load_elements<Format, kCount * kRun>(from + i * across, elements);
    __builtin_memcpy(&row[i].lanes, &elements, sizeof elements);
  }
  transpose(row);
#pragma unroll
  for (int i = 0; i < kCount; ++i) row[i].template store<kCount>(to + i * width);
}

// Rows of A or columns of B: element l of the i-th is x[i * across + l * along]. Panels are a
// multiple of kCount wide.
template <class Format, int kCount, class X>
DOD_INLINED inline void pack_panel(const X* x, int64_t across, int64_t along, int64_t count,
                                   int64_t depth, typename Format::Word* panel, int64_t width) {
  constexpr int64_t kRun = kElements<Format>;
  int64_t l = 0;  // elements done
  if (count == width && across == 1) {
    for (; l + kRun <= depth; l += kRun) {
      for (int64_t i = 0; i < width; i += kCount) {
        pack_beside<Format, kCount>(x + i + l * along, along, panel + l / kRun * width + i);
      }
    }
  } else if (count == width && along == 1) {
    for (; l + kRun * kCount <= depth; l += kRun * kCount) {
      for (int64_t i = 0; i < width; i += kCount) {
        pack_square<Format, kCount>(x + i * across + l, across, panel + l / kRun * width + i,
                                    width);
      }
    }
  }
  std::fill(panel + l / kRun * width, panel + pieces(depth, kRun) * width, 0);
  for (; l < depth; ++l) {
    for (int64_t i = 0; i < count; ++i) {
      const auto element = typename Format::Element(x[i * across + l * along]);
      auto* word = reinterpret_cast<char*>(panel + l / kRun * width + i);
      std::memcpy(word + l % kRun * sizeof element, &element, sizeof element);
    }
  }
}

// Adds up the elements of each row or column of a panel, and finds the largest magnitude. Bytes
// need no search.
template <class Format, int kCount, class X>
DOD_INLINED inline void summarise(const int32_t* panel, int64_t words, int64_t width, int64_t* sums,
                                  int32_t* largest) {
  constexpr int kRun = kElements<Format>, kBits = 32 / kRun;
  constexpr int64_t kSafe = 1 << 14;  // words whose elements 32 bits can add up
  // In a word of bytes those of B fill their places; everything else has a sign.
  using Top = std::conditional_t<kRun == 4 && !std::is_signed_v<X>, uint32_t, int32_t>;
  Vector<int32_t, kCount> least = {}, most = {};
  for (int64_t i = 0; i < width; i += kCount) {
    std::fill(sums + i, sums + i + kCount, 0);
    for (int64_t start = 0; start < words; start += kSafe) {
      Vector<int32_t, kCount> part = {};
      for (int64_t l = start; l < std::min(words, start + kSafe); ++l) {
        Vector<uint32_t, kCount> word;
        __builtin_memcpy(&word, panel + l * width + i, sizeof word);
#pragma unroll
        for (int e = 0; e < kRun; ++e) {
          const auto top = (Vector<Top, kCount>)(word << ((kRun - 1 - e) * kBits));
          const auto x = (Vector<int32_t, kCount>)(top >> (32 - kBits));
          part += x;
          if constexpr (sizeof(X) > 1) {
            least = __builtin_elementwise_min(least, x);
            most = __builtin_elementwise_max(most, x);
          }
        }
      }
      for (int r = 0; r < kCount; ++r) sums[i + r] += part[r];
    }
  }
  *largest = sizeof(X) > 1 ? 1 : std::is_signed_v<X> ? 128 : 255;
  if constexpr (sizeof(X) > 1) {
    for (int r = 0; r < kCount; ++r) *largest = std::max({*largest, most[r], -least[r]});
  }
}

}  // namespace dod::core
