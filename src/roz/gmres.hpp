// GMRES with a factor that may be a bad one.
#pragma once

#include <cmath>

#include "core/service/buffer.hpp"
#include "src/roz/errors.hpp"
#include "src/roz/row_sums.hpp"
#include "src/roz/vectors.hpp"

namespace dod::roz {

// One column of a system. Its factor only chooses directions, whose products are those with the
// matrix itself: so it may be as bad as it likes.
template <class T, class I>
class Gmres {
 public:
  explicit Gmres(const LinearSystem<T, I>& system)
      : system_(system),
        n_(system.a.size()),
        basis_(allocate<T>((kSteps + 1) * n_)),
        directions_(allocate<T>((kSteps + 1) * n_)) {}

  explicit operator bool() const { return basis_ && directions_; }

  // correction = about op(A)^-1 r. Returns kNotSolved if there is none. With `tells_singular` it
  // goes no further than to a direction that the matrix takes to nothing but rounding errors.
  int32_t run(const T* r, T* correction, bool tells_singular) {
    using Factor = Precise<T>;
    constexpr double kGain = 1e-8;  // a longer cycle would work on rounding errors
    const int threads = system_.threads;
    const double size = std::sqrt(std::real(dot(r, r, n_, threads)));
    Factor h[kSteps + 1][kSteps], right[kSteps + 1] = {size};
    Factor sine[kSteps];
    double cosine[kSteps], noise = 0;
    fill(0, r, 1 / size);
    is_singular_ = false;
    int steps = 0;
    while (steps < kSteps && std::abs(right[steps]) > kGain * size) {
      const int k = steps++;
      // The product comes with the opposite sign, as does what is made orthogonal to it.
      if (const int32_t error = system_.solve(column(k), direction(k))) return error;
      T* const w = direction(kSteps).data;
      const double size_of_sums = multiply(direction(k), w);
      if (tells_singular) {
        noise = std::max(noise, Limits<Real<T>>::kEpsilon / kParts<T> * size_of_sums);
      }
      for (int i = 0; i <= k; ++i) {
        const Factor part = dot(column(i).data, w, n_, threads);
        h[i][k] = -part;
        add(T(-part), column(i).data, w, n_, threads);
      }
      const double rest = std::sqrt(std::real(dot(w, w, n_, threads)));
      if (!std::isfinite(rest)) return kNotSolved;
      for (int i = 0; i < k; ++i) rotate(cosine[i], sine[i], h[i][k], h[i + 1][k]);
      const double diagonal = std::abs(h[k][k]), length = std::hypot(diagonal, rest);
      if (length <= noise) {
        is_singular_ = true;
        if (--steps == 0) return kNotSolved;
        break;
      }
      const Factor direction = diagonal > 0 ? h[k][k] / diagonal : Factor(1);
      cosine[k] = diagonal / length;
      sine[k] = direction * (rest / length);
      h[k][k] = direction * length;
      right[k + 1] = 0;
      rotate(cosine[k], sine[k], right[k], right[k + 1]);
      if (rest == 0) break;
      fill(k + 1, w, -1 / rest);
    }
    for (int k = steps; k-- > 0;) {
      for (int j = k + 1; j < steps; ++j) right[k] -= times(h[k][j], right[j]);
      right[k] /= h[k][k];
    }
    std::fill_n(correction, n_, T(0));
    for (int k = 0; k < steps; ++k) {
      add(T(right[k]), direction(k).data, correction, n_, threads);
    }
    return kDone;
  }

  // Whether the last run has found such a direction.
  bool is_singular() const { return is_singular_; }

 private:
  static constexpr int kSteps = 40;

  Matrix<T> column(int64_t k) const { return {basis_.get() + k * n_, n_, 1, n_}; }
  Matrix<T> direction(int64_t k) const { return {directions_.get() + k * n_, n_, 1, n_}; }
  void fill(int k, const T* from, double factor) const {
    T* const to = column(k).data;
    each_run(n_, system_.threads, [=](int64_t, Range run) {
      for (int64_t i = run.start; i < run.end(); ++i) to[i] = from[i] * Real<T>(factor);
    });
  }

  // w = -op(A) x. Returns the length of the sums that this is made of.
  double multiply(const Matrix<const T>& x, T* w) const {
    const RowSums<T, I> rows_of_a(system_.a);
    return std::sqrt(sum_up<double>(n_, system_.threads, [&](Range run) {
      double squares = 0;
      rows_of_a.template run<Sum>({nullptr, n_, 1, n_}, x, run,
                                  [&](int64_t i, int64_t, const Sum<T>& sum) {
                                    w[i] = sum.value;
                                    squares += double(sum.size) * double(sum.size);
                                  });
      return squares;
    }));
  }

  template <class Factor>
  static void rotate(double cosine, Factor sine, Factor& a, Factor& b) {
    const Conjugation<Factor> conjugate(true);
    const Factor before = a;
    a = cosine * before + times(sine, b);
    b = cosine * b - times(conjugate(sine), before);
  }

  const LinearSystem<T, I>& system_;
  const int64_t n_;
  const Buffer<T> basis_, directions_;  // of the latter, the last is for products
  bool is_singular_ = false;
};

}  // namespace dod::roz
