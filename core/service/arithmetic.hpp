// Elements as the kernels need them: by their real parts, and multiplied without the checks for
// infinite parts that std::complex makes on every product.
#pragma once

#include <complex>

namespace dod {

template <class T>
struct Parts {
  using Real = T;
  static constexpr int count = 1;
};
template <class R>
struct Parts<std::complex<R>> {
  using Real = R;
  static constexpr int count = 2;
};
template <class T>
using Real = typename Parts<T>::Real;
template <class T>
constexpr int kParts = Parts<T>::count;

template <class R>
R times(R a, R b) {
  return a * b;
}

template <class R>
std::complex<R> times(std::complex<R> a, std::complex<R> b) {
  return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
}

// An element of a matrix that alpha or beta scales. A real factor leaves the parts of a complex one
// apart: an infinite part must not make the other NaN.
template <class R>
R scaled(R factor, R element) {
  return factor * element;
}

template <class R>
std::complex<R> scaled(std::complex<R> factor, std::complex<R> element) {
  return factor.imag() == 0 ? factor.real() * element : times(factor, element);
}

// Leaves a value as it is or conjugates it, without a branch.
template <class T>
struct Conjugation {
  explicit Conjugation(bool) {}
  T operator()(T value) const { return value; }
};

template <class R>
struct Conjugation<std::complex<R>> {
  R sign;
  explicit Conjugation(bool yes) : sign(yes ? -1 : 1) {}
  std::complex<R> operator()(std::complex<R> value) const {
    return {value.real(), sign * value.imag()};
  }
};

}  // namespace dod
