// The diagonal of a matrix, as solves and smoothers need it.
#pragma once

#include <cmath>

#include "src/sparse/schedule.hpp"
#include "src/sparse/use.hpp"
#include "src/spblas/threads.hpp"

namespace dod::sparse {

// Calls put(i, element) for the diagonal of a CSR or BSR matrix, on all threads. Entries for one
// place add up. False where an element is missing or zero.
template <class T, class I, class Put>
bool read_diagonal(const Matrix<T, I>& a, const Put& put) {
  const Csr<T, I> rows = a.csr();
  const int64_t size = a.block_size;
  std::atomic<bool> is_regular = true;
  run_team(threads_for_entries(double(rows.entries() + rows.rows)), [&](Member me) {
    const Range mine = rows_of(rows, me);
    bool all = true;
    for (int64_t row = mine.start; row < mine.end(); ++row) {
      // Without a branch for each entry, where the processor would guess wrongly.
      int64_t place = -1, places = 0;
      for (int64_t entry = rows.begin(row); entry < rows.end(row); ++entry) {
        const bool is_here = rows.column(entry) == row;
        place = is_here ? entry : place;
        places += is_here;
      }
      for (int64_t i = 0; i < size; ++i) {
        const auto element = [&](int64_t entry) { return rows.val[(entry * size + i) * size + i]; };
        T sum = places == 1 ? element(place) : T{};
        for (int64_t entry = rows.begin(row); places > 1 && entry < rows.end(row); ++entry) {
          if (rows.column(entry) == row) sum += element(entry);
        }
        all &= sum != T{};
        put(row * size + i, sum);
      }
    }
    if (!all) is_regular.store(false, std::memory_order_relaxed);
  });
  return is_regular;
}

// Says that none is.
struct RegularDiagonal {};

template <class T, class I>
bool is_known_regular(const Matrix<T, I>& a) {
  return a.derived.template find<RegularDiagonal>();
}

// Whether solves can divide by the elements on the diagonal.
template <class T, class I>
Status check_diagonal(const Matrix<T, I>& a) {
  return is_known_regular(a) || read_diagonal(a, [](int64_t, T) {}) ? kDone : kInvalid;
}

// Whether all elements are finite. After a solve with a zero on the diagonal they aren't.
template <class T>
bool is_finite(int64_t n, const T* x) {
  const auto* const reals = reinterpret_cast<const Real<T>*>(x);
  bool all = true;
  for (int64_t i = 0; i < n * kParts<T>; ++i) {
    all &= std::abs(reals[i]) <= std::numeric_limits<Real<T>>::max();
  }
  return all;
}

// The LU factors of the blocks on the diagonal of a BSR matrix, by columns.
template <class T>
struct FactoredDiagonal {
  Buffer<T> lu;
  Buffer<int64_t> pivots;
  bool is_regular = false;  // no block is missing, each has an inverse

  BlockFactors<T> factors() const { return {lu.get(), pivots.get()}; }
};

// Those of whole blocks. Nothing without memory.
template <class T, class I>
std::optional<FactoredDiagonal<T>> factored_diagonal(const Matrix<T, I>& a);

// Keeps what solves of a use need to know of the diagonal. kInvalid, and nothing is kept, where it
// has zeros, gaps or blocks without an inverse.
template <class T, class I>
Status keep_diagonal(Matrix<T, I>& a, const Use& use) {
  if (!use.whole_diagonal) {
    if (const Status status = check_diagonal(a)) return status;
    const auto make = [] { return std::optional(RegularDiagonal{}); };
    return a.derived.template get<RegularDiagonal>({}, make) ? kDone : kNoMemory;
  }
  if (a.derived.template find<FactoredDiagonal<T>>()) return kDone;
  std::optional<FactoredDiagonal<T>> made = factored_diagonal(a);
  if (made && !made->is_regular) return kInvalid;
  const auto make = [&] { return std::move(made); };
  return a.derived.template get<FactoredDiagonal<T>>({}, make) ? kDone : kNoMemory;
}

// What a schedule takes for the blocks on the diagonal of M; for CSR and CSC for its elements.
// Nothing without memory.
template <class T, class I>
std::optional<Divisors<T>> divisors_of(const Matrix<T, I>& a, const Use& use);

}  // namespace dod::sparse
