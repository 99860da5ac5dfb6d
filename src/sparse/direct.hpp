// The direct solver for symmetric matrices, as the search for eigenvalues takes it.
#pragma once

#include <dod/roz.h>

#include <cmath>

#include "src/roz/solver.hpp"
#include "src/sparse/handle.hpp"

namespace dod::sparse {

// Calls take(column, value) for the entries of a row up to the diagonal.
template <class T, class I, class Take>
void put_row(const Matrix<T, I>& a, int64_t row, const Take& take) {
  const Csr<T, I> rows = a.csr();
  for (int64_t k = rows.begin(row); k < rows.end(row); ++k) {
    if (rows.column(k) <= row) take(rows.column(k), rows.val[k]);
  }
}

// The upper triangle as the solver wants it: columns ascend, and none comes twice.
template <class V, class I>
class UpperTriangle {
 public:
  // deliver(i, put) calls put(j, value) for the entries in row i of the lower triangle, which are
  // those in column i of the upper one; there are at most so many.
  template <class Deliver>
  UpperTriangle(int64_t order, int64_t entries, const Deliver& deliver) {
    arrays_ = collect<V, I>(order, entries, 1, threads_for_entries(double(entries)),
                            [&](Worker worker, const auto& put) {
                              const Range mine = worker.share(order);
                              for (int64_t i = mine.start; i < mine.end(); ++i) {
                                deliver(i, [&](int64_t j, V value) { put(j, i, value); });
                              }
                            });
    if (!arrays_) throw std::bad_alloc();
    I next = 0;
    for (int64_t row = 0, entry = 0; row < order; ++row) {
      const I start = next;
      for (; entry < arrays_.starts[row + 1] - 1; ++entry) {
        if (next > start && arrays_.indices[next - 1] == arrays_.indices[entry]) {
          arrays_.values[next - 1] += arrays_.values[entry];
        } else {
          arrays_.indices[next] = arrays_.indices[entry];
          arrays_.values[next++] = arrays_.values[entry];
        }
      }
      arrays_.starts[row] = start + 1;
    }
    arrays_.starts[order] = next + 1;
    order_ = order;
    entries_ = next;
  }

  int64_t order() const { return order_; }
  int64_t entries() const { return entries_; }
  const I* starts() const { return arrays_.starts.get(); }
  const I* indices() const { return arrays_.indices.get(); }
  const V* values() const { return arrays_.values.get(); }

 private:
  Arrays<V, I> arrays_;
  int64_t order_, entries_;
};

enum MatrixType { kPositiveDefinite = 2, kIndefinite = -2 };
enum Phase {
  kAnalyze = 11,
  kAnalyzeAndFactorize = 12,
  kFactorize = 22,
  kSolveForward = 331,
  kSolveBackward = 333,
  kRelease = -1
};

// What the solver's error means to the caller of a sparse function.
inline Status status_of(int64_t error, Status failure) {
  return error == roz::kDone ? kDone : error == roz::kNoMemory ? kNoMemory : failure;
}

template <class T, class I>
class DirectSolver {
 public:
  DirectSolver(MatrixType type, int64_t order) : type_(I(type)), order_(I(order)) {
    settings_[roz::kInPlace] = 1;
    settings_[roz::kSingle] = sizeof(T) == 4;
  }
  DirectSolver(const DirectSolver&) = delete;
  ~DirectSolver() { call(kRelease, nullptr, nullptr, nullptr, nullptr, nullptr, 1); }

  // Returns an error of the solver. b is replaced by the solution; room is as large. Both can have
  // several columns.
  template <class V>
  int64_t run(Phase phase, const UpperTriangle<V, I>& a, const T* values, T* b = nullptr,
              T* room = nullptr, int64_t columns = 1) {
    return call(phase, values, a.starts(), a.indices(), b, room, columns);
  }

  int64_t setting(roz::Setting which) const { return settings_[which]; }
  // What a solve reads, and how much work a factorization is. Both are known after the analysis.
  double bytes() { return double(structure().l_values()) * sizeof(T); }
  double multiplications() { return structure().multiplications; }

 private:
  const roz::Structure<I>& structure() { return roz::solver_in<I>(handle_)->structure; }

  int64_t call(Phase phase, const T* values, const I* starts, const I* indices, T* b, T* x,
               int64_t columns) {
    constexpr auto solver = [] {
      if constexpr (sizeof(I) == 4) {
        return dod_roz_lp64_zazive;
      } else {
        return dod_roz_zazive;
      }
    }();
    const I one = 1, quiet = 0, of_phase = I(phase), right_hand_sides = I(columns);
    I error = 0;
    solver(handle_, &one, &one, &type_, &of_phase, &order_, values, starts, indices, nullptr,
           &right_hand_sides, settings_, &quiet, b, x, &error);
    return error;
  }

  const I type_, order_;
  void* handle_[64] = {};
  I settings_[64] = {};
};

// A - shift B for one shift after the other, as the direct solver takes it. Both matrices have all
// their entries in rows; without B it is the identity.
template <class I>
class ShiftedMatrix {
 public:
  template <class T>
  ShiftedMatrix(const Matrix<T, I>& a, const Matrix<T, I>* b)
      : triangle_(a.rows, a.entries() + (b ? b->entries() : a.rows),
                  [&](int64_t i, const auto& put) {
                    put_row(a, i, [&](int64_t j, T value) { put(j, Terms{value, 0}); });
                    if (!b) return put(i, Terms{0, 1});
                    put_row(*b, i, [&](int64_t j, T value) { put(j, Terms{0, value}); });
                  }),
        values_(triangle_.entries()) {}

  // From now on it is sign (A - shift B).
  void shift(double shift, double sign = 1) { combine(sign, -sign * shift); }
  void combine(double of_a, double of_b) {
    for (size_t i = 0; i < values_.size(); ++i) {
      const Terms& terms = triangle_.values()[i];
      values_[i] = of_a * terms.a + of_b * terms.b;
    }
  }
  int64_t run(DirectSolver<double, I>& solver, Phase phase, double* x = nullptr,
              double* room = nullptr, int64_t columns = 1) const {
    return solver.run(phase, triangle_, values_.data(), x, room, columns);
  }

  // What the elements on the diagonal of A are of B's. The smallest eigenvalue is at most the
  // least of them, and the largest one at least the greatest.
  struct Ratios {
    double least = INFINITY, greatest = -INFINITY;
  };
  Ratios diagonal_ratios() const {
    Ratios ratios;
    for (int64_t i = 0; i < triangle_.order(); ++i) {
      const int64_t first = triangle_.starts()[i] - 1;
      const bool is_stored =
          first < triangle_.starts()[i + 1] - 1 && triangle_.indices()[first] == i + 1;
      const Terms terms = is_stored ? triangle_.values()[first] : Terms{0, 0};
      const double ratio = terms.a / terms.b;
      ratios.least = std::min(ratios.least, ratio);
      ratios.greatest = std::max(ratios.greatest, ratio);
    }
    return ratios;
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
  roz::Array<double> values_;
};

}  // namespace dod::sparse
