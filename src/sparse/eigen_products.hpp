// What the operators of the search for eigenvalues have in common.
#pragma once

#include <cmath>

#include "src/blas/dot.hpp"
#include "src/blas/threaded.hpp"
#include "src/sparse/dense_eigen.hpp"
#include "src/sparse/entries.hpp"
#include "src/sparse/lanczos.hpp"
#include "src/sparse/prepare.hpp"
#include "src/sparse/product.hpp"
#include "src/sparse/use.hpp"

namespace dod::sparse {

// Throws what the callers of all this turn into a status.
template <class T, class I>
Matrix<T, I> need(std::optional<Matrix<T, I>>&& made) {
  return made ? std::move(*made) : throw std::bad_alloc();
}

// y = alpha A x + beta y for a matrix that stands for itself.
template <class T, class I>
Status times_vector(const Matrix<T, I>& a, T alpha, const T* x, T beta, T* y) {
  return mv<T, I>(Operation::kPlain, alpha, a, {}, x, beta, y);
}

// What a call makes of the stored matrix, written out in rows.
template <class T, class I>
Matrix<T, I> rows_of_operand(const Matrix<T, I>& a, Operation operation, const Meaning& meaning) {
  if (a.format != Format::kCsr) {
    return rows_of_operand(need(to_csr(a, Operation::kPlain)), operation, meaning);
  }
  return need(
      written_out(a, unconjugated(use_of<T>(a.format, operation, meaning).variant).variant));
}

// The same for a symmetric matrix, of which one triangle counts.
template <class T, class I>
Matrix<T, I> symmetric_rows(const Matrix<T, I>& a, Part triangle,
                            Diagonal diagonal = Diagonal::kStored) {
  return rows_of_operand(a, Operation::kPlain, {Structure::kSymmetric, triangle, diagonal});
}

// Chooses the storage that is fastest for many products. They work without it, too.
template <class T, class I>
void prepare(Matrix<T, I>& a) {
  constexpr int64_t kMany = 1000;
  prepare_mv(a, {.call = Hint::kMv, .count = kMany}, true);
}

// The largest element of x - value y.
template <class T>
double largest_difference(int64_t n, const T* x, double value, const T* y) {
  double largest = 0;
  for (int64_t i = 0; i < n; ++i) {
    const double difference = std::abs(x[i] - value * y[i]);
    if (!(difference <= largest)) largest = difference;
  }
  return largest;
}

// x^T A x, and what it would be if nothing cancelled out, for a matrix with all its entries in
// rows.
struct Form {
  double value = 0, size = 0;
};
template <class T, class I>
Form form_of(const Matrix<T, I>& matrix, const T* x) {
  const Csr<T, I> a = matrix.csr();
  const int parts = threads_for_entries(double(a.entries()));
  roz::Array<Form> sums(parts);
  run_even_parts(parts, parts, [&](int part) {
    Form sum;
    const Range mine = rows_of(a, {part, parts});
    for (int64_t i = mine.start; i < mine.end(); ++i) {
      Form row;
      for (int64_t k = a.begin(i); k < a.end(i); ++k) {
        const double term = double(a.val[k]) * double(x[a.column(k)]);
        row.value += term;
        row.size += std::abs(term);
      }
      sum.value += double(x[i]) * row.value;
      sum.size += std::abs(double(x[i])) * row.size;
    }
    sums[part] = sum;
  });
  Form whole;
  for (const Form& sum : sums) whole = {whole.value + sum.value, whole.size + sum.size};
  return whole;
}

// What rounding errors in the elements of A may add to the eigenvalue of x.
template <class T, class I>
double blur_of(const Matrix<T, I>& a, const T* x) {
  // Those of single precision mostly cancel out. In double precision the sums add their own.
  constexpr double kTypical = sizeof(T) == 4 ? 0.05 : 1;
  return kTypical * std::numeric_limits<T>::epsilon() * form_of(a, x).size;
}

// For an approximate eigenvector of A x = value B x: gives it x^T B x = 1, and finds its value and
// the largest element of what is left over. Without B it is the identity. ax and bx are room.
template <class T, class I>
Status examine_pair(const Matrix<T, I>& a, const Matrix<T, I>* b, T* x, T* ax, T* bx, double& value,
                    double& residual) {
  const int64_t n = a.rows;
  Status status = b ? times_vector<T, I>(*b, 1, x, 0, bx) : kDone;
  if (!b) bx = x;
  const T factor = T(1 / std::sqrt(double(dot(n, x, bx))));
  Threaded<T>::scal(n, factor, x, 1);
  if (b) Threaded<T>::scal(n, factor, bx, 1);
  if (!status) status = times_vector<T, I>(a, 1, x, 0, ax);
  // A vector in single precision tells more digits of a small eigenvalue than its products have.
  value = sizeof(T) == 4 ? form_of(a, x).value : double(dot(n, x, ax));
  residual = largest_difference(n, ax, value, bx);
  // In other units x has another length. That must not decide what is exact.
  if (b) residual *= double(EigenRoutines<T>::norm(n, x));
  return status;
}

// A product of several matrices. To write it out would cost more than to take its steps.
template <class T>
class ProductOperator : public SymmetricOperator<T> {
 public:
  Status map(double shift, double scale) final {
    shift_ = shift;
    scale_ = scale;
    return kDone;
  }
  Status multiply(T alpha, const T* x, T beta, T* y) final {
    const Status status = apply(x, product_.data());
    const T of_product = T(alpha / scale_), of_x = T(-alpha * shift_ / scale_);
    const T* const product = product_.data();
    split(this->order(), threads_for<T>(this->order()), [=](Slice s) {
      for (int64_t i = s.start; i < s.start + s.length; ++i) {
        const T before = beta == T(0) ? T(0) : beta * y[i];
        y[i] = of_product * product[i] + of_x * x[i] + before;
      }
    });
    return status;
  }

 protected:
  explicit ProductOperator(int64_t order) : SymmetricOperator<T>(order), product_(order) {}
  virtual Status apply(const T* x, T* y) = 0;

  roz::Array<T> product_;

 private:
  double shift_ = 0, scale_ = 1;
};

}  // namespace dod::sparse
