// The sequential products of narrow elements: both operands are packed into words, a kernel adds up
// the products of these, and C is written once from the sums.
#include "core/blas/low_precision.hpp"

#include <algorithm>

#include "core/blas/gemm_memory.hpp"
#include "core/blas/low_precision_pack.hpp"
#include "core/blas/low_precision_vector.hpp"
#include "core/service/profile.hpp"

namespace dod::core {
namespace {

// What a thread packs of B at once, and the least columns that are worth a pass over A.
constexpr int64_t kWideBytes = 2 << 20, kLeastColumns = 256;

// For as many threads at once. Only a very long inner dimension takes more.
constinit PanelMemory panel_memory(64, 8 << 20);

// ---- Packing

template <class Format, bool kIsA, class E, class X>
void pack(const Operand<X>& x, const NarrowPanels<E>& panels) {
  const int64_t count = kIsA ? x.rows() : x.columns(), depth = kIsA ? x.columns() : x.rows();
  const int64_t across = kIsA ? x.down() : x.right(), along = kIsA ? x.right() : x.down();
  const int64_t width = panels.width, words = panels.ld - panels.kSummary;
  run_on_processor<16>([=](auto bytes) DOD_INLINED {
    // Tiles have half as many columns as a register of AVX-512 has words.
    constexpr int kCount = kIsA || bytes == 16 ? bytes / 4 : bytes / 8;
    for (int64_t i = 0; i < count; i += width) {
      auto* const panel = panels.panel(i);
      pack_panel<Format, kCount>(x.stored.data + i * across, across, along,
                                 std::min(width, count - i), depth, panel, width);
      if constexpr (E::kWhole) {
        summarise<Format, kCount, X>(panel, words, width, panels.sums(i), &panels.largest(i));
      }
    }
  });
}

// ---- Products without memory, or with panels of another mode

// Words hold elements as they are or, where kernels have no use for them, wider ones.
template <class E, class X>
typename E::Sum packed_element(const NarrowPanels<E>& panels, int64_t i, int64_t l) {
  const int64_t run = panels.elements;
  const auto* word =
      panels.panel(i) + (panels.inner.start + l / run) * panels.width + i % panels.width;
  const auto read = [&](auto x) {
    std::memcpy(&x, reinterpret_cast<const char*>(word) + l % run * sizeof x, sizeof x);
    return typename E::Sum(x);
  };
  if (run * sizeof(X) == sizeof(*word)) return read(X());
  return read(std::conditional_t<E::kWhole, int16_t, float>());
}

template <class E>
void multiply_plainly(const NarrowProduct<E>& p, const Matrix<typename E::Sum>& sums) {
  using Sum = typename E::Sum;
  const auto a = [&](int64_t i, int64_t l) {
    return p.packed_a.words ? packed_element<E, typename E::A>(p.packed_a, i, l)
                            : Sum(*p.a.at(i, l));
  };
  const auto b = [&](int64_t l, int64_t j) {
    return p.packed_b.words ? packed_element<E, typename E::B>(p.packed_b, j, l)
                            : Sum(*p.b.at(l, j));
  };
  for (int64_t j = 0; j < p.c.columns; ++j) {
    for (int64_t i = 0; i < p.c.rows; ++i) {
      Sum sum{}, of_a{}, of_b{};
      for (int64_t l = 0; l < p.depth(); ++l) {
        const Sum x = a(i, l), y = b(l, j);
        sum += x * y;
        of_a += x;
        of_b += y;
      }
      if constexpr (E::kWhole) {
        // The other parts of the inner dimension may have had memory, and count on these sums.
        if (p.packed_a.words) of_a = p.packed_a.sum(i);
        if (p.packed_b.words) of_b = p.packed_b.sum(j);
        sum += p.offsets.b * of_a + p.offsets.a * (of_b + p.depth() * p.offsets.b);
      }
      store(p, sums, i, j, sum);
    }
  }
}

// ---- Products of panels

// What a block of C needs beside the panels: sums of words and, where these can leave 32 bits, wide
// sums and the high or the low bytes of some of A.
template <class E>
struct Room {
  typename E::Word* sums;
  int64_t* wide;
  int32_t* bytes;
};

// Every 16-bit number is 256 times its high byte, which has the sign, and its low byte.
void take_bytes(bool high, const int32_t* words, int64_t count, int32_t* bytes) {
  run_on_processor<16>([=](auto) DOD_INLINED {
    for (int64_t i = 0; i < count; ++i) {
      const uint32_t word = words[i];
      bytes[i] = high ? int32_t((uint32_t(int32_t(word) >> 8) & 0xffff0000u) |
                                (uint32_t(int32_t(word << 16) >> 24) & 0xffffu))
                      : int32_t(word & 0x00ff00ffu);
    }
  });
}

void add_wide(const int32_t* sums, int64_t factor, bool first, int64_t count, int64_t* wide) {
  run_on_processor<16>([=](auto) DOD_INLINED {
    for (int64_t i = 0; i < count; ++i) wide[i] = (first ? 0 : wide[i]) + factor * sums[i];
  });
}

// What offsets make of the sums of a block and of its elements, column by column. Real numbers have
// none.
template <class E, bool = E::kWhole>
struct Additions {
  explicit Additions(const NarrowProduct<E>&) {}
  void set_column(int64_t) {}
  float sum(float found, int64_t) const { return found; }
  float offset(int64_t) const { return 0; }
};
template <class E>
struct Additions<E, true> {
  static constexpr int64_t kMostRows = 256;  // no kernel takes more at once
  const NarrowProduct<E>& p;
  int64_t to_sums[kMostRows], to_column;
  double to_c[kMostRows], to_column_of_c;

  explicit Additions(const NarrowProduct<E>& p) : p(p) {
    for (int64_t i = 0; i < p.c.rows; ++i) {
      to_sums[i] = p.offsets.b ? p.offsets.b * p.packed_a.sum(i) : 0;
      to_c[i] = p.offsets.down ? p.offsets.of_c(i, 0) : 0;
    }
  }
  void set_column(int64_t j) {
    to_column = p.offsets.a ? p.offsets.a * (p.packed_b.sum(j) + p.depth() * p.offsets.b) : 0;
    to_column_of_c = p.offsets.down ? 0 : p.offsets.of_c(0, j);
  }
  int64_t sum(int64_t found, int64_t i) const { return found + to_sums[i] + to_column; }
  double offset(int64_t i) const { return to_c[i] + to_column_of_c; }
};

// A block of C whose panels are ready; b has all its columns.
template <class Format, class E>
class Block {
 public:
  using Word = typename E::Word;

  Block(const WordKernel<Word>& kernel, const NarrowProduct<E>& p, const Room<E>& room)
      : kernel_(kernel),
        p_(p),
        room_(room),
        rows_(round_up(p.c.rows, kernel.tile.rows)),
        words_(pieces(p.depth(), kElements<Format>)) {}

  void run(const Matrix<typename E::Sum>& sums) {
    if constexpr (E::kWhole) {
      const int64_t b = largest(p_.packed_b, p_.c.columns);
      const int64_t whole = safe_words(largest(p_.packed_a, p_.c.rows) * b);
      if (whole >= words_) {
        add_products({0, words_});
        return finish(room_.sums, sums);
      }
      // Adding up wide sums more often than this takes longer than to multiply twice.
      constexpr int64_t kLeastWords = 32;
      if (kElements<Format> == 4 || whole >= kLeastWords) {
        each_stretch(whole, [&](Range words) {
          add_products(words);
          add_up(1, words.start == 0);
        });
      } else {
        each_stretch(std::min(kernel_.depth, safe_words(255 * b)), [&](Range words) {
          multiply_bytes(false, words);
          add_up(1, words.start == 0);
          multiply_bytes(true, words);
          add_up(256, false);
        });
      }
      finish(room_.wide, sums);
    } else {
      add_products({0, words_});
      finish(room_.sums, sums);
    }
  }

 private:
  int64_t largest(const NarrowPanels<E>& panels, int64_t count) const {
    int64_t most = 1;
    for (int64_t i = 0; i < count; i += panels.width) {
      most = std::max<int64_t>(most, panels.largest(i));
    }
    return most;
  }
  // Words whose products, of at most that magnitude, stay within 32 bits.
  static int64_t safe_words(int64_t product) { return INT32_MAX / product / kElements<Format>; }

  template <class Work>
  void each_stretch(int64_t length, const Work& work) const {
    for (int64_t l = 0; l < words_; l += length) work(Range{l, std::min(length, words_ - l)});
  }

  void add_products(Range words) const {
    const NarrowPanels<E>& a = p_.packed_a;
    add_products(words, a.words + (a.inner.start + words.start) * a.width, a.ld);
  }

  // The same with the high or the low bytes of A.
  void multiply_bytes(bool high, Range words) const {
    const NarrowPanels<E>& a = p_.packed_a;
    for (int64_t i = 0; i < p_.c.rows; i += a.width) {
      take_bytes(high, a.panel(i) + (a.inner.start + words.start) * a.width, words.length * a.width,
                 room_.bytes + i * words.length);
    }
    add_products(words, room_.bytes, words.length);
  }

  // Adds up products of words, as many at a time as suit the caches. a is where the first panel of
  // A has the first of them. Without any the sums are 0.
  void add_products(Range words, const Word* a, int64_t lda) const {
    const NarrowPanels<E>& b = p_.packed_b;
    int64_t l = 0;
    do {
      const int64_t length = std::min(kernel_.depth, words.length - l);
      const Word* const from_b = b.words + (b.inner.start + words.start + l) * b.width;
      kernel_.multiply(
          {Word(1),
           transposed(Matrix<const Word>{a + l * kernel_.tile.rows, length, p_.c.rows, lda}),
           Matrix<const Word>{from_b, length, p_.c.columns, b.ld},
           Word(l > 0),
           {room_.sums, p_.c.rows, p_.c.columns, rows_}});
      l += length;
    } while (l < words.length);
  }

  void add_up(int64_t factor, bool first) const {
    add_wide(room_.sums, factor, first, rows_ * p_.c.columns, room_.wide);
  }

  // Writes C, or only the sums.
  template <class Found>
  void finish(const Found* found, const Matrix<typename E::Sum>& sums) const {
    const int64_t rows = p_.c.rows;
    const float alpha = p_.alpha, beta = p_.beta;
    Additions<E> add(p_);
    for (int64_t j = 0; j < p_.c.columns; ++j, found += rows_) {
      add.set_column(j);
      if (sums.data) {
        for (int64_t i = 0; i < rows; ++i) sums(i, j) = add.sum(found[i], i);
        continue;
      }
      run_on_processor<16>([=, &add, c = p_.c.at(0, j)](auto) DOD_INLINED {
        const auto write = [&](auto reads) DOD_INLINED {
          for (int64_t i = 0; i < rows; ++i) {
            const auto before = reads ? c[i] : typename E::C{};
            c[i] = finished(add.sum(found[i], i), alpha, beta, before, add.offset(i));
          }
        };
        E::kWhole || beta != 0 ? write(std::true_type()) : write(std::false_type());
      });
    }
  }

  const WordKernel<Word>& kernel_;
  const NarrowProduct<E>& p_;
  const Room<E>& room_;
  const int64_t rows_, words_;
};

template <class Format, class E>
void multiply(const NarrowProduct<E>& p, const Matrix<typename E::Sum>& sums) {
  using Word = typename E::Word;
  const WordKernel<Word> kernel = word_kernel<Format>();
  const int64_t ld = NarrowPanels<E>::ld_for(pieces(p.depth(), kElements<Format>));
  const int64_t most_rows = std::min(kernel.rows, round_up(p.c.rows, kernel.tile.rows));
  const int64_t wide = std::max<int64_t>(kLeastColumns, kWideBytes / (ld * sizeof(Word) + 1));
  const int64_t most_columns =
      std::min(round_up(wide, kernel.tile.columns), round_up(p.c.columns, kernel.tile.columns));

  int64_t words = 0;
  const auto reserve = [&](int64_t count) {
    const int64_t start = words;
    words += round_up(count, 64 / sizeof(Word));
    return start;
  };
  const int64_t of_a = reserve(p.packed_a.words ? 0 : most_rows * ld);
  const int64_t of_b = reserve(p.packed_b.words ? 0 : most_columns * ld);
  const int64_t of_sums = reserve(most_rows * most_columns);
  const int64_t of_wide = reserve(E::kWhole ? 2 * most_rows * most_columns : 0);
  const int64_t of_bytes = reserve(E::kWhole ? most_rows * kernel.depth : 0);
  const Panels<Word> memory(panel_memory, words);
  if (!memory.get()) return multiply_plainly<E>(p, sums);
  const Room<E> room{memory.get() + of_sums, reinterpret_cast<int64_t*>(memory.get() + of_wide),
                     reinterpret_cast<int32_t*>(memory.get() + of_bytes)};

  for (int64_t j = 0; j < p.c.columns; j += most_columns) {
    const Range columns{j, std::min(most_columns, p.c.columns - j)};
    NarrowPanels<E> b{memory.get() + of_b, kernel.tile.columns, ld, {0, ld}};
    if (!p.packed_b.words) pack<Format, false>(p.b.columns_of(columns), b);
    for (int64_t i = 0; i < p.c.rows; i += most_rows) {
      const Range rows{i, std::min(most_rows, p.c.rows - i)};
      NarrowProduct<E> block = p.block(rows, columns);
      if (!p.packed_b.words) block.packed_b = b;
      if (!p.packed_a.words) {
        block.packed_a = {memory.get() + of_a, kernel.tile.rows, ld, {0, ld}};
        pack<Format, true>(block.a, block.packed_a);
      }
      Block<Format, E>(kernel, block, room).run(sums.data ? sums.block(rows, columns) : sums);
    }
  }
}

template <class Format, class E>
NarrowKernel<E> kernel_of() {
  return {word_kernel<Format>().tile, kElements<Format>,  pack<Format, true>, pack<Format, false>,
          multiply<Format, E>,        multiply_column<E>, multiply_row<E>,    multiply_plainly<E>};
}

// The format in which this processor multiplies fastest.
template <class E>
NarrowKernel<E> fastest_kernel() {
  const ProcessorProfile& profile = processor_profile();
  const bool avx512 = profile.code_path >= kAvx512;
  // Not all processors of a branch have these, and they round in another way.
  const bool bf16 = profile.bf16 && (profile.mode & ~kStrict) <= kBranchAuto;
  if constexpr (std::is_same_v<E, ByteElements>) {
    return avx512 && profile.vnni ? kernel_of<FourBytes, E>() : kernel_of<PairsOfShorts, E>();
  } else if constexpr (E::kWhole) {
    return kernel_of<PairsOfShorts, E>();
  } else if constexpr (std::is_same_v<E, Bfloat16Elements>) {
    return avx512 && bf16 ? kernel_of<PairsOfBfloats, E>() : kernel_of<Floats, E>();
  } else {
    return kernel_of<Floats, E>();
  }
}

}  // namespace
}  // namespace dod::core

#define EXPORT(name, E)                                                       \
  void dod_blas_##name##_initialize_kernel_info(dod::NarrowKernel<E>* info) { \
    *info = dod::core::fastest_kernel<E>();                                   \
  }
DOD_FOR_EACH_LOW_PRECISION(EXPORT)
