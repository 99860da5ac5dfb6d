// Eigenvalues at one end of a symmetric operator's spectrum, with eigenvectors.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>

#include "core/roz/array.hpp"
#include "src/sparse/handle.hpp"

namespace dod::sparse {

// What residuals are relative to.
struct Sizes {
  double least = INFINITY;  // what is smaller is 0 up to rounding errors
  double of_zeros = 1;

  double operator()(double value) const {
    return std::abs(value) > least ? std::abs(value) : of_zeros;
  }
};

// What a search knows of the end of the spectrum that it works at.
struct End {
  double first;    // the outermost eigenvalue, or a little beyond it
  double next;     // about where the unwanted ones begin
  double largest;  // eigenvalue of all, by its size
  Sizes sizes;
  bool is_urgent;  // rounding errors leave residuals that are too large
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

  // A may stand for another operator, whose eigenvalues and eigenvectors are those that the caller
  // knows. This makes such a vector of one of A's own.
  virtual Status translate(T*) { return kDone; }
  // For an approximate one of these: its eigenvalue, and the largest element of what is left over.
  virtual Status examine(T* x, double& value, double& residual) = 0;
  // A's own eigenvalue for a known one.
  virtual double own(double value) const { return value; }
  // What rounding errors may add to A's own eigenvalue.
  virtual double rounding(double) const { return 0; }
  // A known eigenvalue of this size is 0 up to rounding errors, if the largest one is so large.
  virtual double negligible(double largest) const {
    return 100 * double(std::numeric_limits<T>::epsilon()) * largest;
  }

  // An operator in A's place, whose largest eigenvalues stand for the wanted ones and are easier to
  // find; or null to go on with A. It belongs to this one.
  virtual SymmetricOperator* closer(const End&) { return nullptr; }

  // How many eigenvalues of A lie above a value, or below it. Nothing where that can't be told.
  virtual std::optional<int64_t> count(double, bool) { return std::nullopt; }

 protected:
  explicit SymmetricOperator(int64_t order) : order_(order) {}

 private:
  int64_t order_;
};

struct Search {
  int64_t count;        // from 1 to the order
  bool largest;         // or smallest
  int64_t basis;        // how many vectors to work with; a few more than count
  int64_t cycles;       // how often the basis may be filled
  double tolerance;     // of a residual
  bool relative;        // to the eigenvalue
  bool counts;          // makes sure by counting that none is missing
  bool filters = true;  // works on polynomials of the operator
};

enum class Outcome {
  kConverged,
  kUnconverged,  // not all of them when the cycles were over
  kInexact,      // residuals were too large when the cycles were over
  kStagnant      // rounding errors don't let them become small enough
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
