// New CSR matrices out of the entries of others: the copy of a COO matrix, the transpose, a
// symmetric matrix with both triangles.
#pragma once

#include <algorithm>
#include <limits>
#include <numeric>

#include "core/spblas/terms.hpp"
#include "src/sparse/handle.hpp"
#include "src/spblas/threads.hpp"

namespace dod::sparse {

// Makes a CSR matrix of the entries that deliver(worker, put) hands over: put(row, column, value)
// for each one in the worker's share. Every share is delivered twice, first to count the entries.
// Those of a row stand in the order of the workers, and come in any order from each. Nothing
// without memory, or when I can't count the entries.
template <class T, class I, class Deliver>
std::optional<Matrix<T, I>> collect(int64_t rows, int64_t columns, int workers,
                                    const Deliver& deliver) {
  Arrays<T, I> made{allocate<I>(rows + 1), nullptr, nullptr};
  // For each worker and row first how many entries there are, then where the next one goes.
  const auto places = allocate<I>(workers * rows);
  const auto totals = allocate<int64_t>(workers);
  if (!made.starts || !places || !totals) return std::nullopt;
  run_parts(workers, workers, [&](int worker) {
    I* const counts = &places[worker * rows];
    std::fill_n(counts, rows, I{});
    deliver(Worker{worker, workers}, [=](int64_t row, int64_t, T) { ++counts[row]; });
    totals[worker] = std::accumulate(counts, counts + rows, int64_t{0});
  });
  const int64_t entries = std::accumulate(&totals[0], &totals[workers], int64_t{0});
  if (entries > std::numeric_limits<I>::max() - 1) return std::nullopt;
  made.indices = allocate<I>(entries);
  made.values = allocate<T>(entries);
  if (!made) return std::nullopt;

  run_team(workers, [&](Member me) {
    const Range mine = me.share(rows);
    int64_t total = 0;
    for (int worker = 0; worker < workers; ++worker) {
      const I* const counts = &places[worker * rows];
      total = std::accumulate(counts + mine.start, counts + mine.end(), total);
    }
    totals[me.index] = total;
    me.meet();
    I next = I(std::accumulate(&totals[0], &totals[me.index], int64_t{0}));
    for (int64_t row = mine.start; row < mine.end(); ++row) {
      made.starts[row] = next;
      for (int worker = 0; worker < workers; ++worker) {
        next += std::exchange(places[worker * rows + row], next);
      }
    }
  });
  made.starts[rows] = I(entries);
  run_parts(workers, workers, [&](int worker) {
    I* const next = &places[worker * rows];
    deliver(Worker{worker, workers}, [&](int64_t row, int64_t column, T value) {
      const I to = next[row]++;
      made.indices[to] = I(column);
      made.values[to] = value;
    });
  });
  return owning<T, I>(Format::kCsr, rows, columns, 0, std::move(made));
}

// The CSR copy that a COO matrix works through.
template <class T, class I>
const Matrix<T, I>* csr_copy(const Matrix<T, I>& coo) {
  return coo.derived.template get<Matrix<T, I>>({}, [&] {
    return collect<T, I>(coo.rows, coo.columns, threads_for_entries(double(coo.coo_entries)),
                         [&](Worker worker, const auto& put) {
                           const Range mine = worker.share(coo.coo_entries);
                           for (int64_t i = mine.start; i < mine.end(); ++i) {
                             put(coo.starts[i] - coo.base, coo.indices[i] - coo.base,
                                 coo.values[i]);
                           }
                         });
  });
}

// ---- Matrices written out

// Rows of a general matrix that stand for what a call makes of another one, or for its conjugate.
template <class T, class I>
struct Rows {
  const Matrix<T, I>* matrix;  // null when there are none
  bool conjugated;

  Variant variant() const { return {conjugated ? 's' : 'n', 'g', '_', '_'}; }
};

// Products of these uses have to scatter, or to walk through the entries more than once.
constexpr bool is_indirect(const Variant& v) {
  return scatters(v) || (v.type == 'g' && v.diagonal == 'u');
}

// One matrix serves a use and its conjugate.
inline Use unconjugated(const Variant& v) {
  const bool turned =
      (v.operation == 't' || v.operation == 'c') && (v.type == 'g' || v.type == 't');
  return {{turned ? 't' : 'n', v.type, v.triangle, v.diagonal}};
}

// What a CSR or CSC matrix stands for under an unconjugated use.
template <class T, class I>
std::optional<Matrix<T, I>> written_out(const Matrix<T, I>& from, const Variant& variant) {
  const Csr<T, I> a = from.csr();
  const Terms terms(variant, a.diagonal_rows());
  const bool turned = variant.operation == 't', mirrored = !turned && scatters(variant);
  const Conjugation<T> mirror(variant.type == 'h');
  const auto deliver = [&](Worker worker, const auto& put) {
    const Range lines = rows_of(a, worker);
    for (int64_t i = lines.start; i < lines.end(); ++i) {
      const Range counted = terms.columns(i);
      const bool has_one = i < terms.unit_diagonal;
      if (has_one) put(i, i, T{1});
      for (int64_t entry = a.begin(i); entry < a.end(i); ++entry) {
        const int64_t j = a.column(entry);
        if (!within(counted, j) || (has_one && i == j)) continue;
        const T value = a.val[entry];
        put(turned ? j : i, turned ? i : j, value);
        if (mirrored && i != j) put(j, i, mirror(value));
      }
    }
  };
  const int workers = threads_for_entries(double(a.entries()));
  return turned ? collect<T, I>(a.columns, a.rows, workers, deliver)
                : collect<T, I>(a.rows, a.columns, workers, deliver);
}

// The rows for a use of a CSR or CSC matrix: itself where they are, else a matrix that was written
// out before.
template <class T, class I>
Rows<T, I> find_rows(const Matrix<T, I>& a, const Variant& v) {
  const bool conjugated =
      v.type == 'h' ? v.operation == 't' : v.operation == 'c' || v.operation == 's';
  if (v.type == 'g' && !is_indirect(v)) return {&a, conjugated};
  return {a.derived.template find<Matrix<T, I>>(unconjugated(v)), conjugated};
}

// The same, but writes the matrix out where it is missing and worth while. Null without memory.
template <class T, class I>
Rows<T, I> get_rows(const Matrix<T, I>& a, const Variant& v) {
  const Use use = unconjugated(v);
  if (is_indirect(v)) {
    a.derived.template get<Matrix<T, I>>(use, [&] { return written_out(a, use.variant); });
  }
  return find_rows(a, v);
}

// The transpose of the lines.
template <class T, class I>
const Matrix<T, I>* transposed(const Matrix<T, I>& a) {
  return get_rows(a, {'t', 'g', '_', '_'}).matrix;
}

}  // namespace dod::sparse
