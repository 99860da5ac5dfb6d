// What the eigenvalues of sparse matrices are those of, as operators of the Lanczos iteration.
#pragma once

#include <dod/roz.h>

#include <cmath>

#include "src/blas/threaded.hpp"
#include "src/roz/solver.hpp"
#include "src/sparse/dot.hpp"
#include "src/sparse/entries.hpp"
#include "src/sparse/inertia.hpp"
#include "src/sparse/lanczos.hpp"
#include "src/sparse/prepare.hpp"
#include "src/sparse/product.hpp"
#include "src/sparse/use.hpp"

namespace dod::sparse {

constexpr sparse_descr kWhole{20, 0, 50};

// Throws what the callers of all this turn into a status.
template <class T, class I>
Matrix<T, I> need(std::optional<Matrix<T, I>>&& made) {
  return made ? std::move(*made) : throw std::bad_alloc();
}

// y = alpha A x + beta y for a matrix that stands for itself.
template <class T, class I>
Status times_vector(const Matrix<T, I>& a, T alpha, const T* x, T beta, T* y) {
  return mv<T, I>(10, alpha, a, kWhole, x, beta, y);
}

// What a call makes of the stored matrix, written out in rows.
template <class T, class I>
Matrix<T, I> rows_of_operand(const Matrix<T, I>& a, int32_t operation, const sparse_descr& descr) {
  if (a.format != Format::kCsr) {
    return rows_of_operand(need(to_csr(a, 10)), operation, descr);
  }
  return need(written_out(a, unconjugated(use_of<T>(a.format, operation, descr).variant).variant));
}

// The same for a symmetric matrix, of which one triangle counts: the upper one, if descr doesn't
// say the lower one.
template <class T, class I>
Matrix<T, I> symmetric_rows(const Matrix<T, I>& a, const sparse_descr& descr) {
  const bool lower = descr.type != 20 && descr.fill == 40;
  return rows_of_operand(a, 10, {21, lower ? 40u : 41u, descr.diag == 51 ? 51u : 50u});
}

// Chooses the storage that is fastest for many products. They work without it, too.
template <class T, class I>
void prepare(const Matrix<T, I>& a) {
  constexpr int64_t kMany = 1000;
  prepare_mv(a, {10, kWhole, kMany, 102, 1}, true);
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

// ---- A x = value x

template <class T, class I>
class SymmetricMatrix final : public SymmetricOperator<T> {
 public:
  explicit SymmetricMatrix(Matrix<T, I>&& rows)
      : SymmetricOperator<T>(rows.rows), rows_(std::move(rows)), product_(this->order()) {}

  double cost() const override {
    return 3 + double(rows_.entries()) / double(std::max<int64_t>(this->order(), 1));
  }
  // Each product then needs no more than the matrix itself.
  Status map(double shift, double scale) override {
    mapped_ = {};
    const Csr<T, I> a = rows_.csr();
    const auto deliver = [&](Worker worker, const auto& put) {
      const Range lines = rows_of(a, worker);
      for (int64_t i = lines.start; i < lines.end(); ++i) {
        double diagonal = -shift;
        for (int64_t k = a.begin(i); k < a.end(i); ++k) {
          if (a.column(k) == i) diagonal += a.val[k];
        }
        bool is_put = false;
        const auto put_diagonal = [&] {
          if (!is_put) put(i, i, T(diagonal / scale));
          is_put = true;
        };
        for (int64_t k = a.begin(i); k < a.end(i); ++k) {
          if (a.column(k) >= i) put_diagonal();
          if (a.column(k) != i) put(i, a.column(k), T(a.val[k] / scale));
        }
        put_diagonal();
      }
    };
    const int64_t n = this->order(), entries = a.entries() + n;
    Arrays<T, I> made =
        collect<T, I>(n, entries, rows_.base, threads_for_entries(double(entries)), deliver);
    if (!made) return kNoMemory;
    mapped_ = owning(Format::kCsr, n, n, rows_.base, std::move(made));
    prepare(mapped_);
    return kDone;
  }
  Status multiply(T alpha, const T* x, T beta, T* y) override {
    return times_vector<T, I>(mapped_, alpha, x, beta, y);
  }
  Status examine(T* x, double& value, double& residual) override {
    const int64_t n = this->order();
    const Status status = times_vector<T, I>(rows_, 1, x, 0, product_.data());
    value = double(dot(n, x, product_.data())) / double(dot(n, x, x));
    residual = largest_difference(n, product_.data(), value, x);
    return status;
  }
  std::optional<int64_t> count(double value, bool above) override {
    if (!inertia_) inertia_.emplace(rows_);
    return inertia_->count(value, above);
  }

 private:
  Matrix<T, I> rows_, mapped_;
  roz::Array<T> product_;
  std::optional<Inertia<I>> inertia_;
};

// ---- Products of several matrices. To write them out would cost more than to take their steps.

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

// A^T A. Its eigenvectors are A's right singular vectors, its eigenvalues the squares of the
// singular values.
template <class T, class I>
class Squared final : public ProductOperator<T> {
 public:
  Squared(Matrix<T, I>&& a, Matrix<T, I>&& transposed)
      : ProductOperator<T>(a.columns),
        a_(std::move(a)),
        transposed_(std::move(transposed)),
        between_(a_.rows) {
    prepare(a_);
    prepare(transposed_);
  }

  double cost() const override {
    return 6 + 3 * double(a_.entries()) / double(std::max<int64_t>(this->order(), 1));
  }
  Status examine(T* x, double& value, double& residual) override {
    const int64_t n = this->order();
    const Status status = apply(x, this->product_.data());
    value = double(dot(a_.rows, between_.data(), between_.data())) / double(dot(n, x, x));
    residual = largest_difference(n, this->product_.data(), value, x);
    return status;
  }

 protected:
  Status apply(const T* x, T* y) override {
    const Status status = times_vector<T, I>(a_, 1, x, 0, between_.data());
    return status ? status : times_vector<T, I>(transposed_, 1, between_.data(), 0, y);
  }

 private:
  Matrix<T, I> a_, transposed_;
  roz::Array<T> between_;
};

// ---- A x = value B x

// B = L L^T, rows and columns in an order of its own.
template <class T, class I>
class CholeskyFactor {
 public:
  // Of B all entries are given.
  explicit CholeskyFactor(const Matrix<T, I>& b)
      : triangle_(b.rows, b.entries(), [&](int64_t i, const auto& put) { put_row(b, i, put); }),
        solver_(kPositiveDefinite, b.rows) {}

  // kUnsupported where B isn't positive definite.
  Status factorize() { return run(kAnalyzeAndFactorize, nullptr, nullptr, kUnsupported); }
  // x = L^-1 x and x = L^-T x, with room for another vector.
  Status solve(T* x, T* room) { return run(kSolveForward, x, room, kFailed); }
  Status solve_transposed(T* x, T* room) { return run(kSolveBackward, x, room, kFailed); }

  double bytes() { return solver_.bytes(); }

 private:
  Status run(Phase phase, T* x, T* room, Status failure) {
    const int64_t error = solver_.run(phase, triangle_, triangle_.values(), x, room);
    return error == 0 ? kDone : error == roz::kNoMemory ? kNoMemory : failure;
  }

  UpperTriangle<T, I> triangle_;
  DirectSolver<T, I> solver_;
};

// L^-1 A L^-T, which has the eigenvalues of the pair. Its eigenvectors are L^T x.
template <class T, class I>
class Pencil final : public ProductOperator<T> {
 public:
  Pencil(Matrix<T, I>&& a, Matrix<T, I>&& b)
      : ProductOperator<T>(a.rows),
        a_(std::move(a)),
        b_(std::move(b)),
        factor_(b_),
        between_(a_.rows),
        room_(a_.rows) {
    prepare(a_);
  }
  Status factorize() {
    const Status status = factor_.factorize();
    if (status) return status;
    const double elements = double(a_.entries()) + 2 * factor_.bytes() / sizeof(T);
    cost_ = 10 + elements / double(this->order());
    return kDone;
  }

  double cost() const override { return cost_; }
  // x becomes an eigenvector of the pair, with x^T B x = 1.
  Status examine(T* x, double& value, double& residual) override {
    const int64_t n = this->order();
    T* const ax = this->product_.data();
    T* const bx = between_.data();
    if (const Status status = factor_.solve_transposed(x, room_.data())) return status;
    Status status = times_vector<T, I>(b_, 1, x, 0, bx);
    Threaded<T>::scal(n, T(1 / std::sqrt(double(dot(n, x, bx)))), x, 1);
    if (!status) status = times_vector<T, I>(b_, 1, x, 0, bx);
    if (!status) status = times_vector<T, I>(a_, 1, x, 0, ax);
    value = double(dot(n, x, ax));
    residual = largest_difference(n, ax, value, bx);
    return status;
  }
  std::optional<int64_t> count(double value, bool above) override {
    if (!inertia_) inertia_.emplace(a_, &b_);
    return inertia_->count(value, above);
  }

 protected:
  Status apply(const T* x, T* y) override {
    Threaded<T>::copy(this->order(), x, 1, between_.data(), 1);
    Status status = factor_.solve_transposed(between_.data(), room_.data());
    if (!status) status = times_vector<T, I>(a_, 1, between_.data(), 0, y);
    return status ? status : factor_.solve(y, room_.data());
  }

 private:
  Matrix<T, I> a_, b_;
  CholeskyFactor<T, I> factor_;
  roz::Array<T> between_, room_;
  double cost_ = 0;
  std::optional<Inertia<I>> inertia_;
};

}  // namespace dod::sparse
