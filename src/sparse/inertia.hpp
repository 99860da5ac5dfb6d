// How many eigenvalues of a sparse symmetric matrix, or of a pair, lie beyond some value.
#pragma once

#include "src/sparse/direct.hpp"

namespace dod::sparse {

// For A x = value B x with a positive definite B. The matrices have all their entries in rows;
// without B it is the identity.
template <class I>
class Inertia {
 public:
  template <class T>
  Inertia(const Matrix<T, I>& a, const Matrix<T, I>* b = nullptr)
      : triangle_(a.rows, a.entries() + (b ? b->entries() : a.rows),
                  [&](int64_t i, const auto& put) {
                    put_row(a, i, [&](int64_t j, T value) { put(j, Terms{value, 0}); });
                    if (!b) return put(i, Terms{0, 1});
                    put_row(*b, i, [&](int64_t j, T value) { put(j, Terms{0, value}); });
                  }),
        solver_(kIndefinite, a.rows) {
    values_.resize(triangle_.entries());
  }

  // Nothing where memory is short, or when the value is an eigenvalue or very close to one.
  std::optional<int64_t> count(double value, bool above) {
    for (size_t i = 0; i < values_.size(); ++i) {
      const Terms& terms = triangle_.values()[i];
      values_[i] = terms.a - value * terms.b;
    }
    // An order that was good for another value can leave pivots that are too small for this one.
    for (const Phase phase : {kFactorize, kAnalyzeAndFactorize}) {
      if (phase == kFactorize && !is_analyzed_) continue;
      if (solver_.run(phase, triangle_, values_.data())) continue;
      is_analyzed_ = true;
      if (solver_.setting(roz::kReplaced) > 0) continue;
      return solver_.setting(above ? roz::kPositive : roz::kNegative);
    }
    return std::nullopt;
  }

 private:
  struct Terms {
    double a, b;
    Terms& operator+=(const Terms& more) {
      a += more.a;
      b += more.b;
      return *this;
    }
  };

  UpperTriangle<Terms, I> triangle_;
  DirectSolver<double, I> solver_;
  roz::Array<double> values_;
  bool is_analyzed_ = false;
};

}  // namespace dod::sparse
