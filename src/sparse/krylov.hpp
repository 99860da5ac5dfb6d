// An orthonormal basis in which a symmetric operator is projected. It begins with vectors that are
// set aside; the others span a Krylov space at right angles to them.
#pragma once

#include <cmath>
#include <limits>

#include "src/service/team.hpp"
#include "src/sparse/dense_eigen.hpp"
#include "src/sparse/handle.hpp"

namespace dod::sparse {

template <class T>
class KrylovSpace {
 public:
  using Dense = dod::Matrix<T>;

  // Has room for so many vectors, and for those that come next.
  KrylovSpace(int64_t order, int64_t room, int64_t width)
      : n_(order), room_(room), basis_(order * (room + width)), projected_(room * room) {
    // Each product meets another part of the basis, and a team has hardly time to share it.
    constexpr double kLeast = 16;  // portions
    threads_ = choose_for_long([=] {
      return threads_for({.bytes = double(order * room) * sizeof(T)}, DOD_DOMAIN_BLAS, kLeast);
    });
  }

  void release() { basis_ = {}; }

  // Vectors that are set aside, and those of the Krylov space.
  int64_t aside() const { return aside_; }
  int64_t size() const { return size_; }
  // How many products the space has been built from.
  int64_t steps() const { return steps_; }
  bool is_full() const { return aside_ + size_ + next_ > room_ || next_ == 0; }

  // Starts afresh with some random vectors.
  void begin(int64_t width) {
    size_ = steps_ = 0;
    next_ = std::min(width, n_ - aside_);
    for (int64_t i = 0; i < next_; ++i) set_random(aside_ + i);
    clear_projected();
  }

  // Adds vectors, at least `more` of them if there is room; apply(columns, X, Y) makes Y the
  // product.
  template <class Apply>
  void grow(int64_t more, const Apply& apply) {
    for (const int64_t wanted = size_ + more; size_ < wanted && !is_full();) {
      const int64_t first = size_, width = next_;
      size_ += width;
      steps_ += width;
      apply(width, krylov(first, width).data, krylov(size_, width).data);
      project(first, width);
      next_ = std::min(width, n_ - aside_ - size_);
      orthogonalize(width);
    }
  }

  // ---- Ritz pairs, the largest values first

  // False where products weren't finite.
  bool solve() {
    const Dense h = projected(size_);
    roz::Array<T> negative(size_ * size_);
    for (int64_t j = 0; j < size_; ++j) {
      for (int64_t i = j; i < size_; ++i) {
        const T value = h(j, i);
        if (!std::isfinite(value)) return false;
        negative[i + j * size_] = -value;
      }
    }
    if (!solve_densely<T>({negative.data(), size_, size_, size_}, ritz_, vectors_)) return false;
    for (T& value : ritz_) value = -value;
    errors_.resize(size_);
    for (int64_t i = 0; i < size_; ++i) errors_[i] = left_over(&vectors_[(i + 1) * size_]);
    return true;
  }
  // These hold until the next solution.
  double value(int64_t i) const { return ritz_[i]; }
  double error(int64_t i) const { return errors_[i]; }
  int64_t last() const { return int64_t(ritz_.size()) - 1; }
  // What the Ritz vector has of the first one of the basis, squared.
  double share(int64_t i) const {
    return double(vectors_[i * size_]) * double(vectors_[i * size_]);
  }
  // Below this, errors are those of rounding.
  double rounding() const {
    return 4 * kRounding * std::max(std::abs(value(0)), std::abs(value(last())));
  }

  // ---- Restarts

  // Goes on with the first Ritz vectors alone.
  void keep(int64_t count) {
    replace({vectors_.data(), size_, count, size_});
    clear_projected();
    for (int64_t i = 0; i < count; ++i) projected_[i + i * room_] = ritz_[i];
  }

  void copy(int64_t i, T* x) { Threaded<T>::copy(n_, columns(i, 1).data, 1, x, 1); }
  // Sets the Krylov space's vectors aside.
  void set_aside() {
    aside_ += size_;
    size_ = next_ = 0;
  }
  // Puts the last of the vectors that are set aside into the place of another one.
  void forget(int64_t i) {
    --aside_;
    if (i < aside_) Threaded<T>::copy(n_, columns(aside_, 1).data, 1, columns(i, 1).data, 1);
  }

 private:
  static constexpr double kRounding = std::numeric_limits<T>::epsilon();

  Dense columns(int64_t first, int64_t count) { return {&basis_[first * n_], n_, count, n_}; }
  Dense krylov(int64_t first, int64_t count) { return columns(aside_ + first, count); }
  void clear_projected() { std::fill(projected_.begin(), projected_.end(), T(0)); }
  Dense projected(int64_t columns) { return {projected_.data(), room_, columns, room_}; }

  // C = alpha op(A) B + beta C, where B may be a single vector.
  static void multiply(T alpha, const Operand<T>& a, const Dense& b, T beta, const Dense& c) {
    if (a.stored.empty()) return;
    if (b.columns > 1) return AllThreads::gemm(alpha, a, Operand<T>(b), beta, c);
    Threaded<T>::gemv(a.operation, a.stored.rows, a.stored.columns, alpha, a.stored.data,
                      a.stored.ld, b.data, 1, beta, c.data, 1);
  }
  // x = x - V V^T x. Returns V^T x.
  Dense remove(const Dense& v, const Dense& x) {
    const ThreadLimit limit(threads_);
    coefficients_.resize(std::max<int64_t>(v.columns * x.columns, 1));
    const Dense c{coefficients_.data(), v.columns, x.columns, std::max<int64_t>(v.columns, 1)};
    multiply(T(1), transposed(v), x, T(0), c);
    multiply(T(-1), Operand<T>(v), c, T(1), x);
    return c;
  }
  void scale(T* x, T factor) { Threaded<T>::scal(n_, factor, x, 1); }

  // Twice is enough against rounding errors, but what little a random vector may have left in a
  // small space needs another time.
  void set_random(int64_t column) {
    const Dense x = columns(column, 1);
    constexpr int64_t kEven = 2;  // from -1 to 1
    EigenRoutines<T>::larnv(kEven, &seed_[0], n_, x.data);
    for (int pass = 0; pass < 3; ++pass) {
      remove(columns(0, column), x);
      scale(x.data, 1 / EigenRoutines<T>::norm(n_, x.data));
    }
  }

  // Takes the basis out of the products that follow it, and keeps what these had of it.
  void project(int64_t first, int64_t width) {
    const Dense x = krylov(size_, width), h = projected(room_);
    sizes_.resize(width);
    for (int64_t i = 0; i < width; ++i) {
      sizes_[i] = EigenRoutines<T>::norm(n_, x.columns_of({i, 1}).data);
    }
    for (int pass = 0; pass < 2; ++pass) {
      const Dense c = remove(columns(0, aside_ + size_), x);
      for (int64_t j = 0; j < width; ++j) {
        for (int64_t i = 0; i < size_; ++i) h(i, first + j) += c(aside_ + i, j);
      }
    }
  }

  // Makes the next vectors of what is left of the products.
  void orthogonalize(int64_t width) {
    rest_.assign(next_ * width, T(0));
    last_width_ = width;
    const Dense r{rest_.data(), next_, width, std::max<int64_t>(next_, 1)};
    for (int64_t i = 0; i < width; ++i) {
      const int64_t before = std::min(i, next_);
      const Dense x = krylov(size_ + i, 1);
      const T whole = EigenRoutines<T>::norm(n_, x.data);
      for (int pass = 0; pass < 2 && before > 0; ++pass) {
        const Dense c = remove(krylov(size_, before), x);
        for (int64_t j = 0; j < before; ++j) r(j, i) += c(j, 0);
      }
      if (i >= next_) continue;
      T norm = EigenRoutines<T>::norm(n_, x.data);
      // Where little is left, what rounding errors had left of the basis is no longer little.
      if (norm < T(0.1) * whole) {
        remove(columns(0, aside_ + size_ + before), x);
        norm = EigenRoutines<T>::norm(n_, x.data);
      }
      if (norm > 100 * kRounding * sizes_[i]) {
        r(i, i) = norm;
        scale(x.data, 1 / norm);
      } else {
        // The products lie in the basis: it is full of eigenvectors, and others are to be found.
        set_random(aside_ + size_ + i);
      }
    }
  }

  // The length of what the products have beside the basis, for a combination of its vectors that
  // ends there.
  double left_over(const T* end) const {
    double norm = 0;
    for (int64_t row = 0; row < next_; ++row) {
      double element = 0;
      for (int64_t j = 0; j < last_width_; ++j) {
        element += double(rest_[row + j * next_]) * double(end[j - last_width_]);
      }
      norm = std::hypot(norm, element);
    }
    return norm;
  }

  // The Krylov space's first vectors become V times the coefficients; the next ones follow them.
  void replace(const Dense& coefficients) {
    constexpr int64_t kRows = 256;
    const int64_t width = size_ + next_, parts = (n_ + kRows - 1) / kRows;
    const int threads = threads_for({.multiplications = double(n_) * size_ * coefficients.columns});
    roz::Array<T> copies(threads * kRows * width);
    const Dense all = krylov(0, width);
    run_team(int(std::min<int64_t>(threads, parts)), [&](Member me) {
      const Dense copy{&copies[me.index * kRows * width], kRows, width, kRows};
      for (int64_t part = me.index; part < parts; part = me.size + me.next_part()) {
        const Range rows{part * kRows, std::min(kRows, n_ - part * kRows)};
        for (int64_t j = 0; j < width; ++j)
          std::copy_n(all.at(rows.start, j), rows.length, copy.at(0, j));
        const Dense old = copy.rows_of({0, rows.length});
        OneThread::gemm(T(1), Operand<T>(old.columns_of({0, size_})), Operand<T>(coefficients),
                        T(0), all.block(rows, {0, coefficients.columns}));
        for (int64_t j = 0; j < next_; ++j) {
          std::copy_n(old.at(0, size_ + j), rows.length,
                      all.at(rows.start, coefficients.columns + j));
        }
      }
    });
    size_ = coefficients.columns;
  }

  const int64_t n_, room_;
  int threads_;  // that take the basis out of other vectors
  roz::Array<T> basis_;
  int64_t aside_ = 0, size_ = 0, next_ = 0, steps_ = 0;

  roz::Array<T> projected_;  // V^T A V of the Krylov space, its upper triangle
  roz::Array<T> rest_;       // what the last products have of the next vectors
  int64_t last_width_ = 0;   // how many products these were
  roz::Array<T> sizes_;      // of those products
  roz::Array<T> coefficients_;
  int64_t seed_[4] = {1254, 234, 154, 2001};

  roz::Array<T> ritz_, vectors_;
  roz::Array<double> errors_;
};

}  // namespace dod::sparse
