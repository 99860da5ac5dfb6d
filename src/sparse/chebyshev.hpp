// The polynomial of an operator that makes the wanted part of its spectrum stand out: it stays
// between -1 and 1 on the rest, and grows fast beyond it.
#pragma once

#include <algorithm>
#include <cmath>

namespace dod::sparse {

// p(height) = T_degree((height - center) / half). lanczos.hpp names the scales of an eigenvalue.
struct Polynomial {
  double center = 0, half = 1;
  int degree = 1;  // odd, so that the far end of the spectrum never looks wanted

  // For what lies above the cut in a spectrum from low to top: as high a degree as is allowed, and
  // as leaves the values at the top below `most`. The identity, if that's all that is left.
  static Polynomial above(double cut, double low, double top, double degree, double most) {
    if (!(low < cut && cut < top)) return {};
    Polynomial made{(low + cut) / 2, (cut - low) / 2, 1};
    const double growth = std::acosh((top - made.center) / made.half);
    degree = std::min({degree, std::acosh(most) / growth, 1000.});
    if (degree < 3) return {};
    made.degree = int(degree - 1) / 2 * 2 + 1;
    return made;
  }

  double operator()(double height) const {
    const double t = (height - center) / half;
    if (degree == 1) return t;
    if (std::abs(t) <= 1) return std::cos(degree * std::acos(t));
    return std::copysign(std::cosh(degree * std::acosh(std::abs(t))), t);
  }

  double low() const { return center - half; }
  double high() const { return center + half; }
  // The height for an image. Between low and high there are several.
  double inverse(double image) const {
    if (degree == 1) return center + half * image;
    if (std::abs(image) <= 1) return image > 0 ? high() : low();
    return center + half * std::copysign(std::cosh(std::acosh(std::abs(image)) / degree), image);
  }
  // How far that may be from an eigenvalue's where the image is off by error.
  double inverse_error(double image, double error) const {
    if (degree == 1) return half * error;
    return half * error * ((inverse(image) - center) / half + 1) / (std::abs(image) + 1);
  }
};

}  // namespace dod::sparse
