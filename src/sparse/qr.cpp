// Least squares and square systems with a sparse matrix: the phases of its QR factorization, which
// a handle keeps.
#include <dod/sparse_qr.h>

#include <cmath>
#include <limits>

#include "core/spblas/algebra.hpp"
#include "src/sparse/handle.hpp"
#include "src/sparse/qr_full_rows.hpp"
#include "src/sparse/qr_order.hpp"
#include "src/sparse/qr_solve.hpp"

namespace dod::sparse {

// Solves for the x that leaves the least of b - A x, in phases that need their order: reorder
// plans fronts from the pattern and puts a new factorization into the handle, factorize fills it
// with values, and the solves and products with Q read it. Rows that the plan sets aside as full
// are factored apart, and corrections bring them into the solution. A trial solve then tells
// whether that is exact enough; if not, all rows are planned and factored together. New values in
// the same pattern need factorize again, but not reorder. A phase that misses an earlier one
// returns kMissing.
template <class T, class I>
class QrFactorization {
 public:
  // Read only in factor(), so a new value counts from the next factorize on. Each reorder puts a
  // new object into the handle, where this is false again, so the hint has to come after it.
  bool reveals_rank = false;

  // The first phase. Throws without memory, like the others.
  Status plan(const Csr<T, I>& a) { return plan(a, true); }

  Status factorize(const Csr<T, I>& a) {
    // The fronts are overwritten from here on, so solves have to be refused until factor() has
    // come through.
    is_factored_ = false;
    Status status = factor(a);
    if (status || tree_.full_rows.empty()) return status;
    if (const Status status = try_out(a); status != kFailed) return status;
    // The other rows alone say too little: all have to be factored together, if R may be full.
    constexpr double kMostBytes = 2e9;
    // factor() had set this, but the trial has just refused its result.
    is_factored_ = false;
    // A full R of n columns has about n * n / 2 elements. That passes the limit from 22361 columns
    // on with double, and from 31623 on with float.
    if (double(columns_) * double(columns_) / 2 * sizeof(T) > kMostBytes) return kFailed;
    // This tree replaces the one from reorder, so later calls with new values start from it too.
    status = plan(a, false);
    return status ? status : factor(a);
  }

  bool is_factored() const { return is_factored_; }

  // x is the whole Q^T b, each element of R's rows in the place of one of the matrix's rows.
  Status multiply_by_q(const T* b, T* x) const {
    Array<T> y(columns_), full = full_elements(b);
    if (!make_qtb(b, y.data(), full.data())) return kNoMemory;
    // b has been read to its end by now, so x may be the same array. Rows of the matrix that carry
    // no row of R keep this zero.
    std::fill_n(x, rows_, T(0));
    solver_.each_row([&](int64_t row, int64_t column) { x[row] = y[column]; });
    // The full rows that count carry their elements in their own places, where solve_with_r finds
    // them again through full_elements.
    for (int64_t i = 0; i < full_rows_.rank(); ++i) x[tree_.full_rows[i]] = full[i];
    return kDone;
  }

  // From such a vector to the solution.
  Status solve_with_r(const T* b, T* x) const {
    Array<T> y(columns_, T(0)), full = full_elements(b);
    // The opposite way of multiply_by_q, from rows to columns. Columns without a row of R keep the
    // zero they began with.
    solver_.each_row([&](int64_t row, int64_t column) { y[column] = b[row]; });
    return finish(y.data(), full.data(), x);
  }

  Status solve(const T* b, T* x) const {
    Array<T> y(columns_), full = full_elements(b);
    if (!make_qtb(b, y.data(), full.data())) return kNoMemory;
    return finish(y.data(), full.data(), x);
  }

 private:
  // Leaves is_factored_ alone: reorder plans a new object, and factorize clears the flag before it
  // plans again.
  Status plan(const Csr<T, I>& a, bool leaves_out) {
    rows_ = a.rows;
    columns_ = a.columns;
    tree_ = {};
    full_rows_ = {};
    // The null stands in the place of the values. The plan rests on the pattern alone, which is
    // why it can serve one set of values after the other.
    return Status(
        plan_fronts<I>({a.rows, a.columns, nullptr, a.indx, a.pntrb, a.pntre, a.base, a.first},
                       leaves_out, tree_));
  }

  Status factor(const Csr<T, I>& a) {
    const T largest = largest_element(a);
    // A NaN would spread through the fronts, and comparisons with a tolerance would no longer find
    // the dependent columns.
    if (!std::isfinite(largest)) return kFailed;
    Array<T> tolerances = find_errors(a, largest);
    // With the hint, the largest tolerance of all columns is the least for each. If two columns
    // have 1e-13 and 1e-10, a diagonal element of 5e-11 makes the first one dependent too, which
    // it wouldn't be by its own tolerance. The check of columns_ keeps max_element from giving the
    // end of an empty array.
    const T least = reveals_rank && columns_ > 0
                        ? *std::max_element(tolerances.begin(), tolerances.end())
                        : T(0);
    // This also writes to the tolerances: those of dependent columns grow by the errors that came
    // from other columns. factor_full_rows needs the grown ones, and R, so it has to come second.
    if (!factor_fronts(tree_, a, least, tolerances.data(), factor_)) return kNoMemory;
    if (!tree_.full_rows.empty() && !factor_full_rows(a, tolerances)) return kNoMemory;
    is_factored_ = true;
    return kDone;
  }

  // Solves for some b. kFailed when what is left isn't orthogonal to the columns: corrections for
  // full rows can't make up for much that the other rows don't tell.
  Status try_out(const Csr<T, I>& a) const {
    // Errors can be small for one b by chance. So where a full factor takes little time, they have
    // to be as small as usual.
    constexpr int64_t kFew = 1000;  // columns
    // With double this is about 5e-14 below 1000 columns and 1.1e-11 from there on; with float,
    // 1.3e-6 and 1.4e-5.
    const T most = std::pow(std::numeric_limits<T>::epsilon(), columns_ < kFew ? T(0.85) : T(0.7));
    Array<T> b(rows_), x(columns_, T(0)), products(columns_, T(0)), norms(columns_, T(0));
    // Numbers from -1 to just below 1 that look random but are the same in each run: -1, 0.467,
    // -0.066 and so on. As 7919 is odd, 1024 rows in sequence get 1024 different ones.
    for (int64_t row = 0; row < rows_; ++row) b[row] = T(row * 7919 % 1024) / 512 - 1;
    if (const Status status = solve(b.data(), x.data())) return status;
    T size = 0;
    for (int64_t row = 0; row < rows_; ++row) {
      T left = b[row], sum = std::abs(left);
      for (int64_t k = a.begin(row); k < a.end(row); ++k) {
        const T term = a.val[k] * x[a.column(k)];
        left -= term;
        sum += std::abs(term);
      }
      // The size adds up magnitudes, not what is left after they cancel, because rounding errors
      // grow with the terms themselves.
      size = std::hypot(size, sum);
      for (int64_t k = a.begin(row); k < a.end(row); ++k) {
        // Sums up A^T (b - A x), which is zero for an exact least squares solution even where b -
        // A x isn't.
        products[a.column(k)] += a.val[k] * left;
        norms[a.column(k)] = std::hypot(norms[a.column(k)], a.val[k]);
      }
    }
    for (int64_t j = 0; j < columns_; ++j) {
      // Written as a negation so that a NaN fails too. An empty column passes, with 0 <= 0, as
      // long as the size is finite.
      if (!(std::abs(products[j]) <= most * norms[j] * size)) return kFailed;
    }
    return kDone;
  }

  // Infinite where any element isn't finite.
  static T largest_element(const Csr<T, I>& a) {
    T largest = 0;
    for (int64_t row = 0; row < a.rows; ++row) {
      for (int64_t k = a.begin(row); k < a.end(row); ++k) {
        if (!std::isfinite(a.val[k])) return INFINITY;
        largest = std::max(largest, std::abs(a.val[k]));
      }
    }
    return largest;
  }

  // The worst rounding errors of each column grow with its length, and with the columns that are
  // eliminated before it. Most regressions make less than a tenth of them, those with many rows up
  // to 0.8.
  Array<T> find_errors(const Csr<T, I>& a, T largest) const {
    // The factor is twice the most columns, within limits: 5 columns give 24, 30 give 60, and 80
    // give 100.
    const double rounding = double(std::numeric_limits<T>::epsilon()) *
                            std::clamp(2 * double(tree_.most_columns), 24., 100.);
    // The lower limit keeps a matrix of zeros from a division by zero. Scaled elements are at most
    // about 1, and the unit is multiplied back in the end: a column of 3 and 4 with 4 as the
    // largest gives 0.75 and 1, whose length 1.25 times 4 is 5.
    const double unit = std::max(largest, std::numeric_limits<T>::min()), scale = 1 / unit;
    Array<double> squares(columns_, 0);
    // Only rows that go into the fronts count, since the tolerances are compared with what the
    // fronts leave of a column.
    for (const I row : tree_.rows) {
      for (int64_t k = a.begin(row); k < a.end(row); ++k) {
        const double element = scale * a.val[k];  // whose square is no overflow
        squares[a.column(k)] += element * element;
      }
    }
    Array<T> errors(columns_);
    std::transform(squares.begin(), squares.end(), errors.begin(),
                   [=](double square) { return T(rounding * unit * std::sqrt(square)); });
    return errors;
  }

  // Writes each full row as a dense column of w and solves with the transposed R in place, which
  // gives the row in terms of R's rows. Needs a finished factor_, and returns false without
  // memory.
  bool factor_full_rows(const Csr<T, I>& a, const Array<T>& tolerances) {
    const int64_t count = int64_t(tree_.full_rows.size());
    Array<T> w(columns_ * count, T(0));
    for (int64_t i = 0; i < count; ++i) {
      const int64_t row = tree_.full_rows[i];
      // Added rather than assigned, so that entries stored twice count with their sum, as they do
      // in the fronts.
      for (int64_t k = a.begin(row); k < a.end(row); ++k) w[i * columns_ + a.column(k)] += a.val[k];
    }
    if (!solver_.solve_transposed({w.data(), columns_, count, columns_})) return false;
    Array<I> dependent;
    for (const FactoredFront<T, I>& front : factor_.fronts) {
      // A front has its dependent columns behind the first `rank` ones. With 3 columns of its own
      // and rank 2, the one in place 2 is added. R has no row for these, so only the full rows can
      // still tell something about them.
      dependent.insert(dependent.end(), front.columns + front.rank, front.columns + front.own);
    }
    full_rows_ = FullRows<T, I>(count, std::move(w), dependent, tolerances.data());
    return true;
  }

  // In the order of tree_.full_rows, which is also that of the columns of w. Empty without full
  // rows.
  Array<T> full_elements(const T* b) const {
    Array<T> full;
    for (const I row : tree_.full_rows) full.push_back(b[row]);
    return full;
  }

  // y gets Q^T b in the order of the columns.
  bool make_qtb(const T* b, T* y, T* full) const {
    // The product with Q works in place, and b belongs to the caller.
    Array<T> rows(b, b + rows_);
    if (!solver_.multiply_by_q(rows.data())) return false;
    // Dependent columns get no element from each_row, and must not hold chance values when the
    // full rows are applied.
    std::fill_n(y, columns_, T(0));
    solver_.each_row([&](int64_t row, int64_t column) { y[column] = rows[row]; });
    if (!tree_.full_rows.empty()) full_rows_.multiply_by_q(y, full);
    return true;
  }

  // Overwrites y and full. The corrections for full rows change the right side, so they have to
  // come before the solve with R.
  Status finish(T* y, T* full, T* x) const {
    if (!tree_.full_rows.empty()) full_rows_.solve(y, full);
    if (!solver_.solve(y)) return kNoMemory;
    // x is written only here, behind the last step that can fail, so it keeps its contents without
    // memory.
    for (const FactoredFront<T, I>& front : factor_.fronts) {
      for (int64_t i = 0; i < front.own; ++i) x[front.columns[i]] = y[front.columns[i]];
    }
    return kDone;
  }

  int64_t rows_ = 0, columns_ = 0;
  FrontTree<I> tree_;
  QrFactor<T, I> factor_;
  FullRows<T, I> full_rows_;
  // Made once, while tree_ and factor_ are still empty, and not set again, so it has to read both
  // where they stand. They must be declared before it.
  const QrSolver<T, I> solver_{tree_, factor_};
  bool is_factored_ = false;
};

namespace {

// The old factorization goes first, so that a failure leaves none that belongs to an earlier
// pattern. The new one enters the handle only when its plan is complete. Numbers with two parts
// are refused before QrFactorization is instantiated for them.
template <class T, class I>
Status reorder(Handle<T, I>& handle) {
  if constexpr (kParts<T> == 2) {
    return kFailed;
  } else {
    const Matrix<T, I>& a = handle.matrix;
    handle.qr = nullptr;
    if (!a.has_values()) return kFailed;
    // With fewer rows than columns, R could not have a row for each column.
    if (a.format != Format::kCsr || a.rows < a.columns) return kUnsupported;
    const auto made = std::make_shared<QrFactorization<T, I>>();
    const Status status = made->plan(a.csr());
    if (status == kDone) handle.qr = made;
    return status;
  }
}

// Values that lie as the caller's arrays do, in the places of the handle's own. Null without
// memory.
template <class T, class I>
Buffer<T> moved(const Matrix<T, I>& to, const T* values) {
  const Csr<T, I> a = to.csr();
  const int64_t entries = a.entries();
  Buffer<T> made = allocate<T>(entries);
  if (!made) return made;
  for (int64_t row = 0; row < a.rows; ++row) {
    // given_lines has the row starts of the caller's arrays, counted from the base: with base 1, a
    // start of 3 means element 2.
    const int64_t from = to.given_lines ? to.given_lines[row] - a.base : a.begin(row);
    std::copy_n(values + from, a.length(row), &made[a.begin(row)]);
  }
  if (to.given_indices) {
    // The values have to move as the handle's did when its rows were sorted. Sorting the given
    // indices again takes them along: columns 3, 1 with values 30, 10 become 1, 3 with 10, 30. The
    // copy keeps given_indices as they are for the next call.
    const Buffer<I> indices = allocate<I>(entries);
    if (!indices) return nullptr;
    std::copy_n(to.given_indices.get(), entries, indices.get());
    core::csr_sort(a, Range{0, a.rows}, indices.get(), made.get(), int64_t{1});
  }
  return made;
}

// The handle is const, but the factorization that it points to changes. Null values stand for the
// handle's own.
template <class T, class I>
Status factorize(const Handle<T, I>& handle, const T* values) {
  if (!handle.qr) return kMissing;
  const Matrix<T, I>& matrix = handle.matrix;
  Csr<T, I> a = matrix.csr();
  // The handle's own, which may have been lent out, lie as they should.
  if (!values || values == matrix.values) return handle.qr->factorize(a);
  a.val = values;
  // Without either of these, the caller's arrays have the same order as the handle's, and no copy
  // is needed.
  if (!matrix.given_lines && !matrix.given_indices) return handle.qr->factorize(a);
  const Buffer<T> own = moved(matrix, values);
  if (!own) return kNoMemory;
  // `own` has to live until factorize returns, since a only points to it.
  a.val = own.get();
  return handle.qr->factorize(a);
}

// What the caller says of b and x. They are single vectors all the same.
template <class I>
struct Vectors {
  int32_t operation, layout;
  I columns, ldx, ldb;

  // Negative distances or no columns are invalid, and that is told first. What is valid but not a
  // single plain vector is unsupported: 2 columns when stored by columns, or an ldx of 3 when
  // stored by rows.
  Status check() const {
    if (ldx < 0 || ldb < 0 || columns < 1) return kInvalid;
    const bool apart = (layout == DOD_SPARSE_BY_ROWS && ldx > 1) ||
                       (layout == DOD_SPARSE_BY_COLUMNS && columns > 1);
    return operation != DOD_SPARSE_PLAIN || apart ? kUnsupported : kDone;
  }
};

// Calls work(factorization) with what the handle has kept.
template <class T, class I, class Work>
int32_t with_factor(const sparse_handle* a, const Vectors<I>& vectors, const T* b, const T* x,
                    const Work& work) {
  if (!a || !x || !b) return kMissing;
  if (const Status status = vectors.check()) return status;
  return with_handle<T, I>(a, [&](const Handle<T, I>& handle) {
    // A plan alone isn't enough: after reorder, qr is set but has no factor yet.
    return handle.qr && handle.qr->is_factored() ? work(*handle.qr) : kMissing;
  });
}

}  // namespace
}  // namespace dod::sparse

// The hint goes to the object that reorder made, so it returns kMissing before that. For types
// with two parts the constexpr branch falls away and kFailed is left.
#define EXPORT(w, I)                                                               \
  int32_t dod_sparse_qr_reorder_##w(sparse_handle* a, const sparse_descr* descr) { \
    using namespace dod::sparse;                                                   \
    if (!a || !descr) return kMissing;                                             \
    if (descr->type != DOD_SPARSE_GENERAL) return kUnsupported;                    \
    return with_handle<I>(a, [](auto& handle) { return reorder(handle); });        \
  }                                                                                \
  int32_t dod_sparse_set_qr_hint_##w(sparse_handle* a, int32_t reveals_rank) {     \
    using namespace dod::sparse;                                                   \
    return with_handle<I>(a, [=]<class T>(Handle<T, I>& handle) {                  \
      if constexpr (dod::kParts<T> == 1) {                                         \
        if (reveals_rank != 0 && reveals_rank != 1) return kInvalid;               \
        if (!handle.qr) return kMissing;                                           \
        handle.qr->reveals_rank = reveals_rank == 1;                               \
        return kDone;                                                              \
      }                                                                            \
      return kFailed;                                                              \
    });                                                                            \
  }
DOD_FOR_EACH_INDEX(EXPORT)
#undef EXPORT

#define EXPORT(w, I, p, T)                                                                         \
  int32_t dod_sparse_##p##_qr_factorize_##w(sparse_handle* a, const T* values) {                   \
    using namespace dod::sparse;                                                                   \
    return with_handle<T, I>(a, [=](auto& handle) { return factorize<T, I>(handle, values); });    \
  }                                                                                                \
  int32_t dod_sparse_##p##_qr_solve_##w(int32_t operation, const sparse_handle* a, const T*,       \
                                        int32_t layout, I columns, T* x, I ldx, const T* b,        \
                                        I ldb) {                                                   \
    using namespace dod::sparse;                                                                   \
    const Vectors<I> vectors{operation, layout, columns, ldx, ldb};                                \
    return with_factor<T, I>(a, vectors, b, x, [=](const auto& qr) { return qr.solve(b, x); });    \
  }                                                                                                \
  int32_t dod_sparse_##p##_qr_qmult_##w(int32_t operation, const sparse_handle* a, int32_t layout, \
                                        I columns, T* x, I ldx, const T* b, I ldb) {               \
    using namespace dod::sparse;                                                                   \
    const Vectors<I> vectors{operation, layout, columns, ldx, ldb};                                \
    return with_factor<T, I>(a, vectors, b, x,                                                     \
                             [=](const auto& qr) { return qr.multiply_by_q(b, x); });              \
  }                                                                                                \
  int32_t dod_sparse_##p##_qr_rsolve_##w(int32_t operation, const sparse_handle* a,                \
                                         int32_t layout, I columns, T* x, I ldx, const T* b,       \
                                         I ldb) {                                                  \
    using namespace dod::sparse;                                                                   \
    const Vectors<I> vectors{operation, layout, columns, ldx, ldb};                                \
    return with_factor<T, I>(a, vectors, b, x,                                                     \
                             [=](const auto& qr) { return qr.solve_with_r(b, x); });               \
  }                                                                                                \
  int32_t dod_sparse_##p##_qr_##w(int32_t operation, sparse_handle* a, const sparse_descr* descr,  \
                                  int32_t layout, I columns, T* x, I ldx, const T* b, I ldb) {     \
    using namespace dod::sparse;                                                                   \
    if (!a || !descr || !x || !b) return kMissing;                                                 \
    if (const Status status = Vectors<I>{operation, layout, columns, ldx, ldb}.check()) {          \
      return status;                                                                               \
    }                                                                                              \
    if (const int32_t status = dod_sparse_qr_reorder_##w(a, descr)) return status;                 \
    if (const int32_t status = dod_sparse_##p##_qr_factorize_##w(a, nullptr)) return status;       \
    return dod_sparse_##p##_qr_solve_##w(operation, a, nullptr, layout, columns, x, ldx, b, ldb);  \
  }
#define EXPORT_REAL(w, I) EXPORT(w, I, s, float) EXPORT(w, I, d, double)
DOD_FOR_EACH_INDEX(EXPORT_REAL)
