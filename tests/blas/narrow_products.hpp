// Products of narrow elements with their data, the results in a wider type, and the processors to
// run them on.
#pragma once

#include <dod/blas.h>

#include <cstring>

#include "tests/kit/data.hpp"
#include "tests/kit/threaded.hpp"

namespace test {

// Supplies the operands, reference results and simulated processors for the tests of narrow
// products. A Shape gives letters and sizes, Stored lays out an operand for them, and a type such
// as Bfloat16 or Bytes names the library routine with its element types. RealProduct and
// WholeProduct combine these: the constructor fills everything from fixed seeds, run() calls the
// library on a copy of C, and error() or expected() works out the answer in a wider type.
// NarrowTest switches the processor profile between runs.
inline float value(dod_half bits) {
  _Float16 x;
  std::memcpy(&x, &bits, sizeof x);
  return float(x);
}
// The conversion to _Float16 does the rounding; the copy only moves the bits into the library's
// type.
inline dod_half half_of(float x) {
  const _Float16 narrow(x);
  dod_half bits;
  std::memcpy(&bits, &narrow, sizeof bits);
  return bits;
}

// The result is m x n, and k is the number of terms in each of its sums. With the letters applied,
// A is m x k and B is k x n.
struct Shape {
  char transa, transb;
  int64_t m, n, k;
};

// Edges of tiles and of packed words, single rows and columns, and what threads share in each way.
inline const std::vector<Shape> kShapes = {
    {'N', 'N', 1, 1, 1},      {'N', 'T', 5, 3, 0},       {'T', 'N', 48, 8, 64},
    {'n', 't', 49, 9, 3},     {'C', 'n', 7, 70, 129},    {'N', 'N', 1, 100, 37},
    {'T', 'T', 130, 1, 1031}, {'N', 'N', 201, 150, 258}, {'T', 'T', 97, 131, 2050},
    {'N', 'T', 20, 17, 9000}, {'T', 'N', 430, 390, 77},  {'N', 'N', 501, 1, 1100},
    {'T', 'N', 9, 1, 8201},   {'N', 'T', 1, 40, 9000},   {'T', 'N', 1, 8203, 5},
    {'N', 'N', 1, 17, 20000}};

// An operand with some room between its columns.
template <class T>
struct Stored {
  // Has to stay the first member, since plain() reads it while ld and x are being initialized.
  char letter;
  int64_t ld;
  Vector<T> x;

  // Takes the size after the letter is applied, so a transposed operand is stored with rows and
  // columns swapped. The one extra element keeps x from being empty: a 5 x 0 operand with 'N' has
  // ld 8 and 8 * 0 + 1 = 1 element.
  Stored(char letter, int64_t rows, int64_t columns)
      : letter(letter),
        ld((plain() ? rows : columns) + 3),
        x(ld * (plain() ? columns : rows) + 1) {}
  bool plain() const { return letter == 'N' || letter == 'n'; }
  // Indexes the operand as the product sees it. Letters other than N and n mean transposed, and
  // 'C' needs nothing more because the elements are real.
  T at(int64_t i, int64_t j) const { return plain() ? x[i + j * ld] : x[j + i * ld]; }
};

// ---- Real numbers

struct Bfloat16 {
  using Word = dod_bfloat16;
  using Factor = float;
  using Result = float;
  static constexpr auto* run = dod_blas_gemm_bf16bf16f32;
  static constexpr double kUnit = 0;  // of the last place, beside the error of the sum
  // A bfloat16 is the upper half of a float, so the lower 16 bits become zero and the value is
  // exact.
  static float widen(Word bits) {
    const uint32_t word = uint32_t(bits) << 16;
    float x;
    std::memcpy(&x, &word, sizeof x);
    return x;
  }
  // Cuts off the lower 16 bits without rounding: 1.0f, 0x3F800000, becomes 0x3F80. The error does
  // not matter, as the reference reads the narrowed number too.
  static Word narrow(float x) {
    uint32_t word;
    std::memcpy(&word, &x, sizeof x);
    return Word(word >> 16);
  }
  static float result(float x) { return x; }
  static float factor(float x) { return x; }
};
// Inherits the types and hides the functions that differ. They are static and are reached through
// the template argument, so the hiding ones are used.
struct Half : Bfloat16 {
  static constexpr auto* run = dod_blas_gemm_f16f16f32;
  static float widen(Word bits) { return value(bits); }
  static Word narrow(float x) { return half_of(x); }
};
struct HalfResult : Half {
  using Factor = dod_half;
  using Result = dod_half;
  static constexpr auto* run = dod_blas_hgemm;
  // Half the distance between neighbours, relative to the value, for the 11 significant bits of a
  // half: the price of rounding the result once more.
  static constexpr double kUnit = 0x1p-11;
  static float result(dod_half x) { return value(x); }
  static dod_half factor(float x) { return half_of(x); }
};

template <class Type>
struct RealProduct {
  using Word = typename Type::Word;
  using Result = typename Type::Result;
  Shape s;
  Stored<Word> a, b;
  float alpha, beta;
  std::vector<Result> before;

  // A, B and C have seeds of their own, so A stays the same when only n changes.
  RealProduct(Shape s, float alpha, float beta)
      : s(s), a(s.transa, s.m, s.k), b(s.transb, s.k, s.n), alpha(alpha), beta(beta) {
    const auto fill = [](auto& words, uint64_t seed, auto narrow) {
      const auto values = random_vector<float>(words.size(), seed);
      std::transform(values.begin(), values.end(), words.begin(), narrow);
    };
    // Resized before fill, which takes the number of values from the length.
    before.resize((s.m + 2) * s.n);
    fill(a.x, 1, Type::narrow);
    fill(b.x, 2, Type::narrow);
    fill(before, 3, Type::factor);
    // If C were read despite beta being zero, infinity times zero would leave a NaN in the result.
    if (beta == 0) std::fill(before.begin(), before.end(), Type::factor(INFINITY));
  }

  std::vector<Result> run() const {
    std::vector<Result> c = before;
    // The library takes its factors by address and, for hgemm, as halves, hence converted copies.
    const typename Type::Factor alpha = Type::factor(this->alpha), beta = Type::factor(this->beta);
    const int64_t ldc = s.m + 2;
    Type::run(&s.transa, &s.transb, &s.m, &s.n, &s.k, &alpha, a.x.data(), &a.ld, b.x.data(), &b.ld,
              &beta, c.data(), &ldc);
    return c;
  }

  // The largest error, where 1 is what the sums may have.
  double error(const std::vector<Result>& c) const {
    // The operand is widened once, row after row, so that the innermost loop runs over
    // neighbouring elements.
    std::vector<double> rows(s.m * s.k), column(s.k);
    for (int64_t i = 0; i < s.m; ++i) {
      for (int64_t l = 0; l < s.k; ++l) rows[i * s.k + l] = Type::widen(a.at(i, l));
    }
    double largest = 0;
    for (int64_t j = 0; j < s.n; ++j) {
      for (int64_t l = 0; l < s.k; ++l) column[l] = Type::widen(b.at(l, j));
      for (int64_t i = 0; i < s.m; ++i) {
        double sum = 0, size = 0;
        // With alpha zero the operands are left out altogether, so that NaNs in them do not reach
        // the expected value.
        for (int64_t l = 0; alpha != 0 && l < s.k; ++l) {
          const double product = rows[i * s.k + l] * column[l];
          sum += product;
          size += std::abs(product);
        }
        const int64_t at = i + j * (s.m + 2);
        // Beta zero is handled apart because the old C is infinite then.
        const double old = beta == 0 ? 0 : beta * double(Type::result(before[at]));
        const double expected = alpha * sum + old;
        // The first part grows with the number of terms and with the sum of magnitudes, not with
        // the result, which may be small through cancellation. The second allows for rounding to a
        // half; 2^-14 is its smallest normal number, below which the spacing no longer shrinks.
        const double allowed =
            double(s.k + 3) * 0x1p-24 * (std::abs(alpha) * size + std::abs(old)) +
            Type::kUnit * std::max(std::abs(expected), 0x1p-14);
        const double error = std::abs(double(Type::result(c[at])) - expected);
        // Written as a negation so that a NaN gets in as well. Errors within the bound are not
        // recorded, so a good result returns 0. Where nothing is allowed, as for float results
        // with k = 0 and beta = 0, any difference counts as infinite.
        if (!(error <= allowed))
          largest = std::max(largest, allowed > 0 ? error / allowed : INFINITY);
        // Needed on its own, since std::max keeps largest when the other value is a NaN.
        if (std::isnan(error)) return INFINITY;
      }
    }
    return largest;
  }
};

// ---- Whole numbers

struct Shorts {
  using A = int16_t;
  using B = int16_t;
  static constexpr auto* run = dod_blas_gemm_s16s16s32;
};
// A is signed and B unsigned, but the offsets of both have the type of A.
struct Bytes {
  using A = int8_t;
  using B = uint8_t;
  static constexpr auto* run = dod_blas_gemm_s8u8s32;
};

// Any number of a type, or mostly its extreme ones.
template <class T>
void fill(Vector<T>& x, bool extreme, std::mt19937_64& random) {
  constexpr T kEnds[] = {std::numeric_limits<T>::min(), std::numeric_limits<T>::max()};
  // With extreme set, 63 of 64 numbers on average are an end of the range, and 15 of 16 of those
  // the smallest. Sums therefore grow in one direction instead of cancelling out.
  for (T& number : x) number = extreme && random() % 64 ? kEnds[random() % 16 == 0] : T(random());
}

template <class Type>
struct WholeProduct {
  using A = typename Type::A;
  using B = typename Type::B;
  Shape s;
  Stored<A> a;
  Stored<B> b;
  char kind;  // of co
  A ao, bo;
  float alpha, beta;
  // co has max(m, n) elements, enough for one offset per row, per column or for the whole result.
  std::vector<int32_t> before, co;

  WholeProduct(Shape s, bool extreme, char kind, A ao, A bo, float alpha, float beta)
      : s(s),
        a(s.transa, s.m, s.k),
        b(s.transb, s.k, s.n),
        kind(kind),
        ao(ao),
        bo(bo),
        alpha(alpha),
        beta(beta),
        before((s.m + 2) * s.n),
        co(std::max(s.m, s.n)) {
    // One generator runs through all four arrays, so their order matters: with A first, its
    // numbers do not depend on the size of B, which the test of reused packed operands relies on.
    std::mt19937_64 random(5);
    fill(a.x, extreme, random);
    fill(b.x, extreme, random);
    fill(before, false, random);
    fill(co, extreme, random);
  }

  std::vector<int32_t> run() const {
    std::vector<int32_t> c = before;
    const int64_t ldc = s.m + 2;
    Type::run(&s.transa, &s.transb, &kind, &s.m, &s.n, &s.k, &alpha, a.x.data(), &a.ld, &ao,
              b.x.data(), &b.ld, &bo, &beta, c.data(), &ldc, co.data());
    return c;
  }

  std::vector<int32_t> expected() const {
    std::vector<int32_t> c = before;
    std::vector<int32_t> rows(s.m * s.k), column(s.k);
    for (int64_t i = 0; i < s.m; ++i) {
      // Added as int: -32768 + -32768 = -65536 would not fit the element type.
      for (int64_t l = 0; l < s.k; ++l) rows[i * s.k + l] = a.at(i, l) + ao;
    }
    for (int64_t j = 0; j < s.n; ++j) {
      for (int64_t l = 0; l < s.k; ++l) column[l] = b.at(l, j) + bo;
      for (int64_t i = 0; i < s.m; ++i) {
        int64_t sum = 0;
        // Widened before multiplying, as two such numbers give 2^32. Even 70001 of these terms
        // stay far below 2^53, so the sum converts to double exactly.
        for (int64_t l = 0; l < s.k; ++l) sum += int64_t(rows[i * s.k + l]) * column[l];
        int32_t& out = c[i + j * (s.m + 2)];
        double x = double(alpha) * double(sum);
        x += double(beta) * out;
        // 'F' adds one offset to everything, 'r' one per column and 'C' one per row; other letters
        // add none. The letters are compared as the tests write them, in this case only.
        x += kind == 'F' ? co[0] : kind == 'r' ? co[j] : kind == 'C' ? co[i] : 0;
        // std::round takes halves away from zero. Clamping comes before the conversion, which is
        // undefined for a double outside the range of int32_t.
        out = int32_t(std::clamp<double>(std::round(x), INT32_MIN, INT32_MAX));
      }
    }
    return c;
  }
};

// ---- Where the products run

// What a processor of another kind would do.
struct Processor {
  const char* name;
  int32_t code_path;
  bool special;  // instructions
};
inline constexpr Processor kProcessors[] = {{"special instructions", dod::kAvx512, true},
                                            {"AVX-512", dod::kAvx512, false},
                                            {"AVX2", dod::kAvx2, false},
                                            {"baseline", dod::kBaseline, false}};

class NarrowTest : public ThreadedTest {
 protected:
  // Masking can only clear the two flags, never claim instructions that the machine lacks. It
  // comes last so that it acts on what TearDown and pretend leave in the profile.
  void imitate(const Processor& processor) {
    TearDown();
    pretend(processor.code_path);
    dod::processor_profile().vnni &= processor.special;
    dod::processor_profile().bf16 &= processor.special;
  }
};

// Gives, for instance, "NT 20 x 17 x 9000", in the order m, n, k.
inline std::string describe(const Shape& s) {
  return std::string{s.transa, s.transb} + " " + std::to_string(s.m) + " x " + std::to_string(s.n) +
         " x " + std::to_string(s.k);
}

}  // namespace test
