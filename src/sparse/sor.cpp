// Forward sweeps of successive over-relaxation for a handle.
#include <dod/sparse_smooth.h>

#include <cmath>

#include "src/sparse/diagonal.hpp"
#include "src/sparse/lu_smoother.hpp"
#include "src/sparse/prepare.hpp"
#include "src/sparse/relax.hpp"
#include "src/spblas/threads.hpp"

namespace dod::sparse {
namespace {

// Besides the default meaning this is the only one served. It takes the diagonal as ones, whatever
// is stored there.
constexpr Meaning kWithOnes = {Structure::kSymmetric, Part::kAll, Diagonal::kUnit};

// Of general matrices the stored diagonal counts.
bool is_served(const Meaning& meaning) { return meaning == Meaning{} || meaning == kWithOnes; }

// A sweep on all threads for an x that has been scaled, in place, as
// (D / omega + L) x = b - U x0 + (1 / omega - 1) D x0. False where that doesn't serve. room is for
// two vectors.
template <class T, class I>
bool relax_together(const Matrix<T, I>& matrix, const Relaxation<T>& task, T* room) {
  const Csr<T, I> a = as_prepared(matrix).csr();
  const T* const b = task.b;
  T* const x = task.x;
  const T omega = task.omega;
  const bool has_ones = task.unit_diagonal;
  // Results go to room first and reach x only at the end. So x still holds the scaled old elements
  // while other rows read them, and also when this gives up and the plain sweep has to start from
  // them.
  T *const made = room, *const inverses = room + a.rows;
  // Rows are started by several threads, any of which may clear this. Omega zero has no
  // reciprocal, so it fails from the outset.
  std::atomic<bool> is_finite = omega != T{};
  // Makes the right-hand side of one row from old elements only. Repeated diagonal entries add up;
  // with ones, stored diagonal entries are skipped. Say omega is 0.5, the diagonal 4, the old x 3
  // and b 8, with no other entries: made is 8 + (2 - 1) * 4 * 3 = 20, the inverse 0.5 / 4 = 0.125,
  // and the new x 2.5.
  const auto start = [&](int64_t row) {
    T sum = b[row], own(has_ones);
    for (int64_t entry = a.begin(row); entry < a.end(row); ++entry) {
      const int64_t column = a.column(entry);
      if (column > row) sum -= times(a.val[entry], x[column]);
      if (column == row && !has_ones) own += a.val[entry];
    }
    // With omega 1 nothing stays of the old element, which may be NaN.
    if (omega != T(1)) sum += times(own, times(T(1) / omega - T(1), x[row]));
    made[row] = sum;
    inverses[row] = omega / own;
    // A zero on the diagonal shows here as an infinity or NaN.
    if (!std::isfinite(std::abs(inverses[row]))) is_finite = false;
  };
  if (!solve_together(matrix, Part::kLower, inverses, made, start) || !is_finite) return false;
  // There may be more columns than rows; elements of x past the last row are read but never
  // changed.
  split(a.rows, threads_for_entries(double(a.rows)),
        [&](Slice mine) { std::copy_n(mine.of(made, 1), mine.length, mine.of(x, 1)); });
  return true;
}

// Scales x by alpha, then sweeps once in the first way that serves: prepared rows, all threads
// together, or plain rows. If the diagonal proves unusable, x returns as it came, without the
// scaling.
template <class T, class I>
Status sorv(const Matrix<T, I>& a, const Meaning& meaning, T omega, T alpha, T* x, const T* b) {
  if (a.format != Format::kCsr) return kUnsupported;
  if (!is_served(meaning)) return kUnsupported;
  if (!a.has_values()) return kUnsupported;
  // Each row needs an element of x of its own; more columns than rows are fine.
  if (a.columns < a.rows) return kInvalid;
  if (a.rows == 0) return kDone;

  const bool has_ones = meaning == kWithOnes, is_prepared = relaxing_threads(a) > 0;
  // The old x comes first, then the two vectors of relax_together. With 4 rows and 6 columns that
  // makes 14 elements: 6 for x, and 4 each for made and inverses.
  const Panels<T> room(correction_memory, is_prepared ? 0 : 2 * a.rows + a.columns);
  // Where nothing is known of the diagonal, the sweep finds out, and x may have to come back.
  const bool looks = !is_prepared && room.get() && !has_ones && !is_known_regular(a);
  // The copy has to precede the scaling. Without one the diagonal is checked now, while x is still
  // untouched.
  if (looks) {
    std::copy_n(x, a.columns, room.get());
  } else if (const Status status = has_ones ? kDone : check_diagonal(a)) {
    return status;
  }
  split(a.columns, threads_for_entries(double(a.columns)), [&](Slice mine) {
    scale_rows<T>({x, 1, false, a.columns, 1}, mine, alpha);
  });
  const Relaxation<T> task{.b = b, .x = x, .unit_diagonal = has_ones, .omega = omega};
  if (is_prepared) return relax<T, I>(a, task), kDone;
  if (room.get() && relax_together(a, task, room.get() + a.columns)) return kDone;
  // The sweep must stand on the left, since it has to run even where its answer doesn't matter
  // because the diagonal was checked before.
  if (relax_plain_rows(as_prepared(a).csr(), task) || !looks) return kDone;
  std::copy_n(room.get(), a.columns, x);
  return kInvalid;
}

}  // namespace

// Keeps what later sweeps can use. A meaning that isn't served is no error here: nothing is made,
// and sorv refuses it.
template <class T, class I>
Status prepare_sor(Matrix<T, I>& a, const Hint& hint, bool keeps_copies) {
  if (a.format != Format::kCsr || kParts<T> == 2 || hint.operation != Operation::kPlain) {
    return kUnsupported;
  }
  if (!is_served(hint.meaning)) return kDone;
  if (hint.meaning != kWithOnes) {
    // Where that can't be, the sweeps say so.
    const Status status = a.has_values() ? keep_diagonal(a, {}) : kDone;
    if (status == kNoMemory) return status;
  }
  // From 31 expected sweeps on, the rows themselves are prepared. If that yields no threads, the
  // correction is prepared instead, for the same lower part that relax_together solves with.
  if (keeps_copies && hint.count > kFewSolves) {
    if (const Status status = prepare_relaxation(a)) return status;
    if (relaxing_threads(a) > 0) return kDone;
  }
  return prepare_correction(a, Part::kLower, hint.count, keeps_copies);
}

#define INSTANTIATE(w, I, p, T) template Status prepare_sor<T, I>(Matrix<T, I>&, const Hint&, bool);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse

// A bad kind or descriptor is reported even when pointers are missing too. Valid kinds other than
// forward are refused before the handle is opened.
#define EXPORT(w, I, p, T)                                                                    \
  int32_t dod_sparse_##p##_sorv_##w(int32_t kind, sparse_descr descr, const sparse_handle* a, \
                                    T omega, T alpha, T* x, const T* b) {                     \
    using namespace dod::sparse;                                                              \
    if (!is_sweep(kind) || !is_valid(descr)) return kInvalid;                                 \
    if (!a || !x || !b) return kMissing;                                                      \
    if (kind != DOD_SPARSE_FORWARD) return kUnsupported;                                      \
    return with_handle<T, I>(a, [&](auto& handle) {                                           \
      return sorv<T, I>(handle.matrix, meaning_of(descr), omega, alpha, x, b);                \
    });                                                                                       \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)
