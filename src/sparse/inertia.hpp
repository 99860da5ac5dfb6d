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
  explicit Inertia(const Matrix<T, I>& a, const Matrix<T, I>* b = nullptr)
      : matrix_(a, b), solver_(kIndefinite, a.rows) {}

  // Nothing where memory is short, when it would take more than so many multiplications, or when
  // the value is an eigenvalue or very close to one.
  std::optional<int64_t> count(double value, bool above, double most) {
    matrix_.shift(value);
    if (!is_analyzed_ && std::isfinite(most)) {
      if (matrix_.run(solver_, kAnalyze)) return std::nullopt;
      is_analyzed_ = true;
    }
    if (is_analyzed_ && solver_.multiplications() > most) return std::nullopt;
    // An order that was good for another value can leave pivots that are too small for this one.
    for (const Phase phase : {kFactorize, kAnalyzeAndFactorize}) {
      if (phase == kFactorize && !is_analyzed_) continue;
      if (matrix_.run(solver_, phase)) continue;
      is_analyzed_ = true;
      if (solver_.setting(roz::kReplaced) > 0) continue;
      return solver_.setting(above ? roz::kPositive : roz::kNegative);
    }
    return std::nullopt;
  }

 private:
  ShiftedMatrix<I> matrix_;
  DirectSolver<double, I> solver_;
  bool is_analyzed_ = false;
};

}  // namespace dod::sparse
