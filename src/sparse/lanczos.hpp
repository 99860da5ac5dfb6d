// Eigenvalues at one end of a symmetric operator's spectrum, with eigenvectors.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>

#include "core/roz/array.hpp"
#include "src/sparse/handle.hpp"

namespace dod::sparse {

// An eigenvalue has four scales, and what leads to one of them is called by its name:
//
//   known   as the caller knows it
//   own     that of the operator at work: the same, or 1 / |shift - known| for an inverse
//   height  own, or -own where the smallest ones are wanted: what is wanted lies above the rest
//   image   what a filter's polynomial makes of the height; Ritz values are images

// What residuals are relative to, for own eigenvalues and for heights.
struct Sizes {
  double least = INFINITY;  // what is smaller is 0 up to rounding errors
  double of_zeros = 1;

  double operator()(double value) const {
    return std::abs(value) > least ? std::abs(value) : of_zeros;
  }
};

// What products lack.
enum class Need {
  kSpeed,
  kDigits,  // as many as are wanted
  kSense    // rounding errors may have spoilt all digits
};

// What a search knows of the end of the spectrum that it works at, in own eigenvalues.
struct End {
  double first;    // the outermost eigenvalue, or a little beyond it
  double next;     // about where the unwanted ones begin
  double largest;  // eigenvalue of all, by its size
  Sizes sizes;
  Need need;
  int64_t basis;  // how many vectors a search with a closer operator takes
};

// A, known by its products.
template <class T>
class SymmetricOperator {
 public:
  virtual ~SymmetricOperator() = default;

  int64_t order() const { return order_; }
  // What a product reads and writes, in vectors.
  virtual double cost() const = 0;

  // From now on multiply takes (A - shift) / scale in A's place.
  virtual Status map(double shift, double scale) = 0;
  // y = alpha A x + beta y.
  virtual Status multiply(T alpha, const T* x, T beta, T* y) = 0;
  // Y = A X for some columns.
  virtual Status multiply_all(int64_t columns, const T* x, T* y) {
    Status status = kDone;
    for (int64_t i = 0; i < columns && !status; ++i) {
      status = multiply(1, x + i * order_, 0, y + i * order_);
    }
    return status;
  }

  // A may stand for another operator, whose eigenvalues and eigenvectors are those that the caller
  // knows. This makes such vectors of some of A's own.
  virtual Status translate(int64_t /*columns*/, T* /*x*/) { return kDone; }
  // Takes out of such a vector what rounding errors have left in it of others, which have larger
  // own eigenvalues and are done.
  virtual Status straighten(int64_t /*others*/, const T* /*done*/, T* /*x*/) { return kDone; }
  // For an approximate one of these: its eigenvalue, and the largest element of what is left over.
  virtual Status examine(T* x, double& known, double& residual) = 0;
  virtual double own(double known) const { return known; }
  // What rounding errors may add to an own eigenvalue.
  virtual double rounding(double) const { return 0; }
  // What rounding errors in the elements of A may add to the eigenvalue of this vector. Where these
  // differ by many powers of ten, that can be far less than they may add to the largest one.
  virtual double blur(const T*) const { return INFINITY; }
  // An own eigenvalue of this size is 0 up to rounding errors, if the largest one is so large.
  virtual double negligible(double largest) const {
    return 100 * double(std::numeric_limits<T>::epsilon()) * largest;
  }

  // Prepares an operator whose largest eigenvalues stand for the wanted ones and are easier to
  // find. False where A is as good, which then stays as it is.
  virtual bool come_closer(const End&) { return false; }
  // The operator that this has prepared. It belongs to A, or is A with other eigenvalues.
  virtual SymmetricOperator& closer() { return *this; }
  // Whether it has been prepared before the search, as products of A would take long.
  virtual bool begins_closer() const { return false; }

  // How many own eigenvalues lie above one, or below it. Nothing where that can't be told, or would
  // take more than so many multiplications.
  virtual std::optional<int64_t> count(double, bool, double) { return std::nullopt; }

 protected:
  explicit SymmetricOperator(int64_t order) : order_(order) {}

 private:
  int64_t order_;
};

struct Search {
  int64_t count;         // from 1 to the order
  bool largest;          // or smallest
  int64_t basis;         // how many vectors to work with; a few more than count
  int64_t closer_basis;  // the same for an operator that is closer
  int64_t cycles;        // how often the basis may be filled
  double tolerance;      // of a residual
  bool relative;         // to the eigenvalue
  bool counts;           // makes sure by counting that none is missing
  bool counts_always;    // also where that takes longer than the search
  bool filters = true;   // works on polynomials of the operator
};

enum class Outcome {
  kConverged,
  kUnconverged,  // not all of them when the cycles were over
  kInexact,      // residuals were too large when the cycles were over
  kStagnant,     // rounding errors don't let them become small enough
  kBlurred       // and may have taken small eigenvalues for 0 or for one another
};

// In ascending order.
template <class T>
struct Eigenpairs {
  Outcome outcome;
  roz::Array<double> values;
  roz::Array<double> residuals;  // relative where the search says so
  roz::Array<T> vectors;         // each as long as the operator's order
};

// kFailed where products are not finite. Throws std::bad_alloc.
template <class T>
Status find_eigenpairs(SymmetricOperator<T>& a, const Search& search, Eigenpairs<T>& found);

}  // namespace dod::sparse
