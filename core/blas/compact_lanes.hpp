// What the kernels on compact arrays are written with: numbers, matrices and tiles of matrices of
// which every lane of a register has its own.
#pragma once

#include <limits>
#include <type_traits>

#include "core/blas/compact.hpp"
#include "core/service/simd.hpp"

namespace dod::core {

// Calls work(bytes), a lambda marked DOD_INLINED, with the bytes of a register that the lanes of a
// block fill once or several times.
template <class T, class Work>
void run_on_lanes(int64_t lanes, Work work) {
  using R = Real<T>;
  const int64_t bytes = lanes * int64_t(sizeof(R));
  const int32_t path = processor_profile().code_path;
  if (bytes < 16) return run_baseline<sizeof(R)>(work);
  if (path < kAvx2) return run_baseline<16>(work);
  if (bytes == 16) {
    return run_avx2([=](auto) DOD_INLINED { work(std::integral_constant<int, 16>()); });
  }
  bytes == 64 && path >= kAvx512 ? run_avx512(work) : run_avx2(work);
}

// ---- Numbers

template <class T, int kBytes>
struct Numbers {
  using R = Real<T>;
  using Vector = typename Lanes<R, kBytes>::Vector;
  static constexpr int kCount = Lanes<R, kBytes>::kCount;
  static constexpr bool kComplex = kParts<T> == 2;

  Vector part[kParts<T>] = {};

  // Adds a b, or subtracts it where kSign is -1.
  template <int kSign = 1>
  DOD_INLINED void add_product(const Numbers& a, const Numbers& b) {
    add<kSign>(part[0], a.part[0], b.part[0]);
    if constexpr (kComplex) {
      add<-kSign>(part[0], a.part[1], b.part[1]);
      add<kSign>(part[1], a.part[0], b.part[1]);
      add<kSign>(part[1], a.part[1], b.part[0]);
    }
  }
  DOD_INLINED friend Numbers operator*(const Numbers& a, const Numbers& b) {
    Numbers product;
    product.add_product(a, b);
    return product;
  }

  DOD_INLINED Numbers scaled(const Vector& factor) const {
    Numbers x = *this;
    for (Vector& part : x.part) part *= factor;
    return x;
  }
  // Adds x times a factor. As in arithmetic.hpp, a real one leaves the parts of complex numbers
  // apart.
  DOD_INLINED void add_scaled(T factor, const Numbers& x) {
    if constexpr (kComplex) {
      const R real = factor.real(), imaginary = factor.imag();
      part[0] += real * x.part[0];
      part[1] += real * x.part[1];
      if (imaginary == 0) return;
      part[0] -= imaginary * x.part[1];
      part[1] += imaginary * x.part[0];
    } else {
      part[0] += factor * x.part[0];
    }
  }

  // With the imaginary parts times 1 or -1.
  DOD_INLINED Numbers conjugated(R sign = -1) const {
    Numbers x = *this;
    if constexpr (kComplex) x.part[1] *= sign;
    return x;
  }

  DOD_INLINED Lanes<R, kBytes> square() const {
    if constexpr (kComplex) return {part[0] * part[0] + part[1] * part[1]};
    return {part[0] * part[0]};
  }
  // The sum of the parts' magnitudes: zero for zero alone, and NaN where one of them is.
  DOD_INLINED Lanes<R, kBytes> size() const {
    Vector sum = __builtin_elementwise_abs(part[0]);
    if constexpr (kComplex) sum += __builtin_elementwise_abs(part[1]);
    return {sum};
  }

  DOD_INLINED Numbers reciprocal() const {
    if constexpr (!kComplex) {
      return {1 / part[0]};
    } else {
      // The squares of the parts themselves could overflow or vanish.
      const Vector inverse_size = 1 / size().lanes;
      const Numbers x = scaled(inverse_size);
      return x.conjugated().scaled(inverse_size / x.square().lanes);
    }
  }

 private:
  template <int kSign>
  DOD_INLINED static void add(Vector& sum, const Vector& a, const Vector& b) {
    if constexpr (kSign > 0) {
      sum += a * b;
    } else {
      sum -= a * b;
    }
  }
};

// What many numbers are divided by: they are multiplied with its reciprocal. That of a tiny number
// could be infinite, so such a one is scaled first, and they are too.
template <class T, int kBytes>
struct Divisor {
  using Number = Numbers<T, kBytes>;
  using Vector = typename Number::Vector;

  Vector scale = {};
  Number inverse;

  Divisor() = default;
  DOD_INLINED explicit Divisor(const Number& x)
      : scale(x.size().lanes < std::numeric_limits<Real<T>>::min()
                  ? Vector(1 / std::numeric_limits<Real<T>>::epsilon())
                  : Vector(1)),
        inverse(x.scaled(scale).reciprocal()) {}
  DOD_INLINED friend Number operator/(const Number& x, const Divisor& divisor) {
    return x.scaled(divisor.scale) * divisor.inverse;
  }
};

// ---- Matrices

// The steps count real numbers.
template <class T, int kBytes>
struct LaneMatrix {
  using Number = Numbers<T, kBytes>;
  using R = Real<T>;

  R* data;
  int64_t rows, columns, down, right, to_imaginary;
  R sign = 1;  // of the imaginary parts

  // Those of a compact array that begin in this block and lane.
  template <class U>
  DOD_INLINED LaneMatrix(const Compact<U>& all, int64_t block, int64_t lane)
      : data(reinterpret_cast<R*>(const_cast<T*>(all.block(block))) + lane),
        rows(all.rows),
        columns(all.columns),
        down(all.down * all.lanes * kParts<T>),
        right(all.right * all.lanes * kParts<T>),
        to_imaginary(all.lanes),
        sign(all.conjugated ? -1 : 1) {}

  DOD_INLINED R* at(int64_t i, int64_t j) const { return data + i * down + j * right; }

  DOD_INLINED Number operator()(int64_t i, int64_t j) const {
    Number x;
    for (int part = 0; part < kParts<T>; ++part) {
      __builtin_memcpy(&x.part[part], at(i, j) + part * to_imaginary, kBytes);
    }
    return x.conjugated(sign);
  }
  // Of a matrix that isn't conjugated.
  DOD_INLINED void set(int64_t i, int64_t j, const Number& x) const {
    for (int part = 0; part < kParts<T>; ++part) {
      __builtin_memcpy(at(i, j) + part * to_imaginary, &x.part[part], kBytes);
    }
  }

  // What lies from this element on.
  DOD_INLINED LaneMatrix from(int64_t i, int64_t j) const {
    LaneMatrix rest = *this;
    rest.data = at(i, j);
    rest.rows -= i;
    rest.columns -= j;
    return rest;
  }
  DOD_INLINED LaneMatrix transposed() const {
    LaneMatrix turned = *this;
    std::swap(turned.rows, turned.columns);
    std::swap(turned.down, turned.right);
    return turned;
  }
  DOD_INLINED LaneMatrix conjugated() const {
    LaneMatrix x = *this;
    x.sign = -sign;
    return x;
  }
};

// Calls step(block, lane) for every register of lanes in these blocks.
template <class T, int kBytes, class Step>
DOD_INLINED inline void each_register(int64_t lanes, Range blocks, Step step) {
  for (int64_t block = blocks.start; block < blocks.end(); ++block) {
    for (int64_t lane = 0; lane < lanes; lane += Numbers<T, kBytes>::kCount) step(block, lane);
  }
}

// ---- Tiles

// A tile is kTall numbers long and kWide wide, or the other way round: as many as the registers
// hold, and enough to keep the processor busy while each product waits for the one before it.
constexpr int kTall = 4;
template <class T, int kBytes>
constexpr int kWide = (kBytes == 64 ? 4 : 2) / kParts<T>;

template <class T, int kBytes, int kRows, int kColumns>
struct Tile {
  using Matrix = LaneMatrix<T, kBytes>;
  using Number = Numbers<T, kBytes>;

  Number numbers[kRows][kColumns];

  template <class Step>
  DOD_INLINED void each(Step step) {
#pragma unroll
    for (int i = 0; i < kRows; ++i) {
#pragma unroll
      for (int j = 0; j < kColumns; ++j) step(i, j, numbers[i][j]);
    }
  }

  DOD_INLINED void load(const Matrix& from) {
    each([&](int i, int j, Number& x) DOD_INLINED { x = from(i, j); });
  }
  DOD_INLINED void store(const Matrix& to) {
    each([&](int i, int j, Number& x) DOD_INLINED { to.set(i, j, x); });
  }

  // Adds or subtracts the product of the first rows of a and the first columns of b.
  template <int kSign>
  DOD_INLINED void add_product(const Matrix& a, const Matrix& b, int64_t depth) {
    for (int64_t l = 0; l < depth; ++l) {
      Number y[kColumns];
#pragma unroll
      for (int j = 0; j < kColumns; ++j) y[j] = b(l, j);
#pragma unroll
      for (int i = 0; i < kRows; ++i) {
        const Number x = a(i, l);
#pragma unroll
        for (int j = 0; j < kColumns; ++j) numbers[i][j].template add_product<kSign>(x, y[j]);
      }
    }
  }
};

// Solves rows k to k + kOrder of L X = alpha B for kVectors columns, of which X replaces B: the
// rows above are solved. diagonal is that of L there, or null where it has ones.
template <int kOrder, int kVectors, class T, int kBytes, class Scale>
DOD_INLINED inline void solve_tile(const LaneMatrix<T, kBytes>& l, int64_t k,
                                   const Divisor<T, kBytes>* diagonal,
                                   const LaneMatrix<T, kBytes>& x, Scale scale) {
  Tile<T, kBytes, kOrder, kVectors> tile;
  tile.load(x.from(k, 0));
  tile.each([&](int, int, Numbers<T, kBytes>& number) DOD_INLINED { scale(number); });
  tile.template add_product<-1>(l.from(k, 0), x, k);
#pragma unroll
  for (int i = 0; i < kOrder; ++i) {
#pragma unroll
    for (int above = 0; above < i; ++above) {
      const Numbers<T, kBytes> factor = l(k + i, k + above);
#pragma unroll
      for (int j = 0; j < kVectors; ++j) {
        tile.numbers[i][j].template add_product<-1>(factor, tile.numbers[above][j]);
      }
    }
    if (diagonal) {
#pragma unroll
      for (int j = 0; j < kVectors; ++j) tile.numbers[i][j] = tile.numbers[i][j] / diagonal[i];
    }
  }
  tile.store(x.from(k, 0));
}

}  // namespace dod::core
