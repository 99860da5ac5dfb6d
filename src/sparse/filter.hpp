// An operator whose wanted eigenvalues stand out.
#pragma once

#include "src/blas/threaded.hpp"
#include "src/sparse/chebyshev.hpp"
#include "src/sparse/lanczos.hpp"

namespace dod::sparse {

// p(sign A), where the sign makes the wanted eigenvalues the largest ones. Without a polynomial it
// is sign A.
template <class T>
class Filter {
 public:
  Filter(SymmetricOperator<T>& a, double sign) : a_(a), sign_(sign), before_(a.order()) {}

  Status use(const Polynomial& p) {
    polynomial_ = p;
    return a_.map(sign_ * p.center, sign_ * p.half);
  }
  bool is_plain() const { return polynomial_.degree == 1; }
  // The height above which eigenvalues stand out.
  double cut() const { return polynomial_.high(); }

  Status multiply(int64_t columns, const T* x, T* y) {
    if (is_plain()) return a_.multiply_all(columns, x, y);
    Status status = kDone;
    for (int64_t i = 0; i < columns && !status; ++i) {
      status = multiply(x + i * a_.order(), y + i * a_.order());
    }
    return status;
  }

  double image(double height) const { return polynomial_(height); }
  double height(double image) const { return polynomial_.inverse(image); }
  // How far it may be off where the image is, by error.
  double height_error(double image, double error) const {
    return polynomial_.inverse_error(image, error);
  }
  // On the unwanted part of the spectrum, the polynomial takes the same values again and again:
  // they tell nothing there.
  bool shows(double image) const { return is_plain() || image > 1.1; }

 private:
  Status multiply(const T* x, T* y) {
    Status status = a_.multiply(1, x, 0, y);
    T* const before = before_.data();
    Threaded<T>::copy(a_.order(), x, 1, before, 1);
    for (int degree = 1; degree < polynomial_.degree && !status; degree += 2) {
      status = a_.multiply(2, y, -1, before);
      if (!status) status = a_.multiply(2, before, -1, y);
    }
    return status;
  }

  SymmetricOperator<T>& a_;
  const double sign_;
  Polynomial polynomial_;
  roz::Array<T> before_;
};

}  // namespace dod::sparse
