// What a solution lacks without the full rows of its matrix.
#include "src/sparse/qr_full_rows.hpp"

#include <cmath>
#include <limits>

#include "core/lapack/kernels.hpp"
#include "src/lapack/qr_panels.hpp"
#include "src/lapack/reflectors.hpp"

namespace dod::sparse {

// Columns go into values_ one behind the other. A new one first passes through the reflectors so
// far, and what then lies from row columns_ down is its part independent of the earlier ones. A
// rejected column isn't counted, so the next call overwrites it.
template <class T>
bool GrowingQr<T>::add(const T* column, T tolerance) {
  if (columns_ == rows_) return false;
  T* const x = values_.data() + columns_ * rows_;
  std::copy_n(column, rows_, x);
  multiply_by_q(x);
  const int64_t left = rows_ - columns_;
  if (Lapack<T>::lange('F', left, 1, x + columns_, left, nullptr) <= tolerance) return false;
  Lapack<T>::larfg(left, x + columns_, x + columns_ + 1, 1, &tau_[columns_]);
  ++columns_;
  return true;
}

// Doesn't test for room or dependence: the caller must leave at least as many free columns as it
// adds.
template <class T>
void GrowingQr<T>::add(const dod::Matrix<const T>& columns) {
  const Matrix<T> to{values_.data() + columns_ * rows_, rows_, columns.columns, rows_};
  for (int64_t j = 0; j < to.columns; ++j) {
    std::copy_n(columns.at(0, j), rows_, to.at(0, j));
    multiply_by_q(to.at(0, j));
  }
  factor_panel(to.rows_of({columns_, rows_ - columns_}), &tau_[columns_]);
  columns_ += to.columns;
}

template <class T>
void GrowingQr<T>::multiply_by_q(T* y) const {
#pragma clang fp reassociate(on) contract(fast)
  // First reflector first gives Q^T. Each has an implied one at row i, where values_ holds the
  // diagonal of R instead, so y[i] is handled apart from the loops.
  for (int64_t i = 0; i < columns_; ++i) {
    const T* const v = values_.data() + i * rows_;
    T sum = y[i];
    for (int64_t k = i + 1; k < rows_; ++k) sum += v[k] * y[k];
    sum *= tau_[i];
    y[i] -= sum;
    for (int64_t k = i + 1; k < rows_; ++k) y[k] -= sum * v[k];
  }
}

// Changes only the first columns_ elements of y.
template <class T>
void GrowingQr<T>::solve(T* y) const {
  Kernels<T>::trsv('U', 'N', 'N', columns_, values_.data(), rows_, y, 1);
}

template <class T, class I>
FullRows<T, I>::FullRows(int64_t count, Array<T> w, const Array<I>& dependent, const T* tolerances)
    : count_(count), w_(std::move(w)), tau_(count), factor_(count * count), small_(2 * count) {
  const int64_t columns = int64_t(w_.size()) / count;
  const Matrix<T> all{w_.data(), columns, count, columns};
  Array<T> s(dependent.size() * count), column(2 * count, T(0));
  // S moves out of w_ and leaves zeros, so that the reflectors are made from W alone.
  for (size_t j = 0; j < dependent.size(); ++j) {
    for (int64_t i = 0; i < count; ++i) {
      s[j * count + i] = std::exchange(all(dependent[j], i), T(0));
    }
  }
  factor_panel(all, tau_.data(), factor_.data(), count);

  // The norm of the triangle is that of W, as reflectors keep lengths. It scales the tolerances
  // below.
  T norm = 0;
  for (int64_t i = 0; i < count; ++i) {
    for (int64_t k = i; k < count; ++k) norm = std::hypot(norm, all(i, k));
  }
  // Unknowns that only the full rows determine come first. Behind the others, their values would
  // get rounding errors times the weights of these rows.
  for (size_t j = 0; j < dependent.size() && rank() < count; ++j) {
    const T* const open = &s[j * count];
    // The lower half of column stays zero, as S has nothing in the rows of I. So no more than
    // count of these columns can be independent.
    std::copy_n(open, count, column.data());
    T largest = 0;
    for (int64_t i = 0; i < count; ++i) largest = std::max(largest, std::abs(open[i]));
    const T rounding = 100 * std::numeric_limits<T>::epsilon() * largest;
    if (small_.add(column.data(), tolerances[dependent[j]] * norm + rounding)) {
      determined_.push_back(dependent[j]);
    }
  }
  // Columns of [T^T; I]. With count = 2 they are (t00, t01, 1, 0) and (0, t11, 0, 1). The ones
  // make them independent of each other and of S, so they need no tolerance.
  Array<T> others(2 * count * count, T(0));
  for (int64_t i = 0; i < count; ++i) {
    T* const own = &others[2 * count * i];
    for (int64_t k = i; k < count; ++k) own[k] = all(i, k);
    own[count + i] = 1;
  }
  small_.add({others.data(), 2 * count, count, 2 * count});
}

template <class T, class I>
void FullRows<T, I>::multiply_by_q(T* y, T* full) const {
  // Q^T b comes out as rank() elements for S, count_ for the other unknowns, then the remainder.
  // The rotation puts the remainder second, so that full gets the first and last part and y the
  // middle: with count_ = 2 and rank 1, (d, u0, u1, r) becomes (d, r, u0, u1).
  change(y, full, [this](T* small) {
    small_.multiply_by_q(small);
    std::rotate(small + rank(), small + rank() + count_, small + 2 * count_);
  });
}

template <class T, class I>
void FullRows<T, I>::solve(T* y, T* full) const {
  change(y, full, [this](T* small) {
    // Undoes that rotation, as R needs its rank() + count_ elements together, and repeats it after
    // solving.
    std::rotate(small + rank(), small + count_, small + 2 * count_);
    small_.solve(small);
    std::rotate(small + rank(), small + rank() + count_, small + 2 * count_);
  });
  // Has to follow change(), whose last reflection still writes to y.
  for (size_t j = 0; j < determined_.size(); ++j) y[determined_[j]] = full[j];
}

// Does something to the elements that are not left alone.
template <class T, class I>
template <class Work>
void FullRows<T, I>::change(T* y, T* full, const Work& work) const {
  const int64_t columns = int64_t(w_.size()) / count_;
  // Both arrays belong to this call, and factor_ stays as the constructor made it.
  Array<T> factor = factor_, small(2 * count_);
  const auto reflect = [&](Operation operation) {
    Reflectors<T>{Direction::kForward, Storage::kByColumns,
                  Matrix<const T>{w_.data(), columns, count_, columns}, tau_.data()}
        .together(factor.data(), count_)
        .apply(Side::kLeft, operation, {y, count_, 1, columns},
               {y + count_, columns - count_, 1, columns}, small.data());
  };
  // After H^T, the full rows involve only the first count_ elements of y. These go behind full in
  // small, in the row order of [S T^T; 0 I], and H takes the result back.
  reflect(kAdjoint<T>);
  std::copy_n(full, count_, &small[0]);
  std::copy_n(y, count_, &small[count_]);
  work(small.data());
  std::copy_n(&small[0], count_, full);
  std::copy_n(&small[count_], count_, y);
  reflect(Operation::kPlain);
}

template class FullRows<float, int32_t>;
template class FullRows<double, int32_t>;
template class FullRows<float, int64_t>;
template class FullRows<double, int64_t>;

}  // namespace dod::sparse
