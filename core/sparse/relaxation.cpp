/*
 * Updates x in place, row after row, so that each row sees what the rows before it have just
 * become. Whole slices go through vector arithmetic, with only the link from one row to the next
 * done in sequence. Rows of a slice that is cut by the range, flagged, unsuitable in its layout or
 * not finite in its result are taken one at a time instead. The exported functions turn the flags
 * of the task into template constants, and a walk over the slices switches between the two ways
 * while keeping the order of rows.
 */
#include "core/sparse/relaxation.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/service/simd.hpp"

namespace dod {
namespace {

// One walk over some rows, with direction and kind fixed at compile time. kStep leads from a row,
// slice or group to the next one taken, and kFirst is the lane where a slice begins: 0 forwards,
// the last lane backwards.
template <bool kBackwards, bool kSolves, bool kIsDamped, class T, class I>
struct Pass {
  static constexpr int kRows = Slices<T, I>::kRows, kStep = kBackwards ? -1 : 1,
                       kFirst = kBackwards ? kRows - 1 : 0;  // of the rows of a slice
  using Eight = Lanes<T, kRows* int(sizeof(T))>;
  using Vector = typename Eight::Vector;

  const Slices<T, I> a;
  const Relaxation<T> task;

  DOD_INLINED static Eight eight(const T* from) {
    Eight some;
    some.template load<kRows>(from);
    return some;
  }

  // The definition word by word, for rows of one slice.
  [[gnu::noinline]] void take_singly(const Range& rows) const {
    const auto& [b, x, solves, unit_diagonal, omega, backwards, given] = task;
    for (int64_t i = 0; i < rows.length; ++i) {
      const int64_t row = kBackwards ? rows.end() - 1 - i : rows.start + i;
      const int64_t slice = row / kRows, lane = row % kRows;
      // A given diagonal comes first, then the 1 of a unit diagonal; otherwise this is 0 until the
      // stored entry is met below.
      T sum = b[row], diagonal = given ? given[row] : T(unit_diagonal);
      for (int64_t group = a.starts[slice]; group < a.starts[slice + 1]; ++group) {
        const T value = a.values[group * kRows + lane];
        const int64_t column = a.places[group] + lane;
        // Must come before x is read: the column of a zero may lie outside the vector, or belong
        // to another thread.
        if (value == 0) continue;
        if (column == row) {
          if (!unit_diagonal && !given) diagonal = value;
        } else if (!kSolves || (column > row) == kBackwards) {
          sum -= value * x[column];
        }
      }
      // Without damping the old x[row] is not read, so it may hold anything. Where x is also b,
      // b[row] was read above, before it is overwritten.
      const T kept = kIsDamped ? (1 - omega) * x[row] : T{};
      x[row] = kept + omega * (sum / diagonal);
    }
  }

  // The element beside a slice that was taken just before, if its first row needs it; else another
  // thread may be writing there.
  T read_by_first(int64_t slice) const {
    const int64_t beside = slice * kRows + kFirst - kStep;
    for (int64_t group = a.starts[slice]; group < a.starts[slice + 1]; ++group) {
      const bool is_read = a.places[group] + kFirst == beside;
      if (is_read && a.values[group * kRows + kFirst] != 0) return task.x[beside];
    }
    // Zero does no harm here, as the coupling of that first row is zero too.
    return {};
  }

  // The rows of whole slices together, up to a slice where that doesn't serve, which it returns.
  // Calls in here would send the row before each through memory.
  DOD_INLINED int64_t take_together(int64_t slice, int64_t end, const bool* singly) const {
    T* const x = task.x;
    T latest = read_by_first(slice);
    for (; slice != end && !singly[slice]; slice += kStep) {
      // Backwards, the groups are walked from the last to the first: for groups 4 to 6, begin is 6
      // and the walk stops at 3.
      const int64_t first = slice * kRows,
                    begin = a.starts[kBackwards ? slice + 1 : slice] - kBackwards;
      const I* place = a.places + begin;
      const I* const last = place + kStep * int64_t{a.starts[slice + 1] - a.starts[slice]};
      const T* value = a.values + begin * kRows;
      // How far ahead of the rows their columns lie in a group.
      const auto ahead = [&] { return (*place - first) * kStep; };
      const auto next = [&] { place += kStep, value += kStep * kRows; };

      Vector sum = eight(task.b + first).lanes, others = {}, coupling = {}, diagonal = {};
      const Eight old = eight(x + first);
      // These groups lie wholly in slices already taken, so their x is final and can be loaded at
      // once.
      while (place != last && ahead() <= -kRows) {
        sum -= eight(value).lanes * eight(x + *place).lanes;
        next();
      }
      // Of the rows of a slice, each may wait for the one before it.
      if (place != last && ahead() == -1) {
        coupling = eight(value).lanes;
        next();
      }
      if (place != last && ahead() == 0) {
        diagonal = eight(value).lanes;
        next();
      }
      // What is left here links rows of this slice that are two or more apart, which the single
      // chain below cannot follow. Nothing has been stored yet, so the slice can be handed back as
      // it is.
      if (place != last && ahead() < 0) break;
      if (task.unit_diagonal) diagonal = Vector{} + 1;
      if (task.diagonal) diagonal = eight(task.diagonal + first).lanes;
      // These entries belong to rows still to come, some perhaps in this very slice. They need the
      // old x, so they must be loaded before the loop below stores anything.
      if constexpr (!kSolves) {
        while (place != last) {
          others -= eight(value).lanes * eight(x + *place).lanes;
          next();
        }
      }
      Vector made = (sum + others) / diagonal;
      // (s - c * latest) / d is split into s / d - (c / d) * latest, which leaves no division in
      // the chain. With s = 6, c = 2, d = 4 and latest = 1, both give 1.
      coupling /= diagonal;
      if constexpr (kIsDamped) {
        made = (1 - task.omega) * old.lanes + task.omega * made;
        coupling *= task.omega;
      }
      T* const to = x + first;
#pragma unroll
      // latest passes from lane to lane and on into the next slice, so the row before is not read
      // back from memory.
      for (int i = 0, lane = kFirst; i < kRows; ++i, lane += kStep) {
        latest = made[lane] - coupling[lane] * latest;
        to[lane] = latest;
      }
      // What isn't finite must not get to others by zeros.
      if (!(std::abs(latest) <= std::numeric_limits<T>::max())) [[unlikely]] {
        // Puts the old x back, which may also be b, so that the slice can be done again row by
        // row, where zeros are skipped.
        old.template store<kRows>(to);
        break;
      }
    }
    return slice;
  }

  DOD_INLINED void take(const Range& rows, const bool* singly) const {
    const int64_t first = rows.start / kRows, last = (rows.end() - 1) / kRows;
    // Slices from whole up to whole_end lie entirely in the range. With slices of 8 and rows 5 to
    // 20, that is slice 1 alone; rows 5 to 7 and 16 to 20 are taken singly. The range must not be
    // empty.
    const int64_t whole = (rows.start + kRows - 1) / kRows, whole_end = rows.end() / kRows;
    const int64_t end = kBackwards ? first - 1 : last + 1;
    for (int64_t slice = kBackwards ? last : first; slice != end; slice += kStep) {
      if (slice >= whole && slice < whole_end) {
        // The slice returned has not been taken. It is one that was refused, or a cut one at the
        // edge of the range, and is done singly below before the walk goes on.
        slice = take_together(slice, kBackwards ? whole - 1 : whole_end, singly);
        if (slice == end) return;
      }
      const int64_t start = std::max(slice * kRows, rows.start);
      take_singly({start, std::min((slice + 1) * kRows, rows.end()) - start});
    }
  }
};

// Picks the instance of Pass for the flags, so that its loops do not test them for each row. Only
// an omega other than 1 pays for the damped form.
template <class T, class I>
DOD_INLINED inline void relax(const Slices<T, I>& a, const Range& rows, const bool* singly,
                              const Relaxation<T>& task) {
  const auto take = [&](auto backwards, auto solves, auto is_damped) DOD_INLINED {
    Pass<backwards, solves, is_damped, T, I>{a, task}.take(rows, singly);
  };
  constexpr std::true_type kYes;
  constexpr std::false_type kNo;
  if (task.omega != 1) return task.backwards ? take(kYes, kNo, kYes) : take(kNo, kNo, kYes);
  if (task.solves) return task.backwards ? take(kYes, kYes, kNo) : take(kNo, kYes, kNo);
  task.backwards ? take(kYes, kNo, kNo) : take(kNo, kNo, kNo);
}

}  // namespace

// Empty ranges stop here, because the walk works out a last row. The register size goes unused:
// the vectors are as long as a slice, and the compiler fits them to the instruction set.
#define DOD_DEFINE(w, I, p, T)                                                                  \
  void dod_sparse_##p##_relax_##w(const Slices<T, I>& a, const Range& rows, const bool* singly, \
                                  const Relaxation<T>& task) {                                  \
    if (rows.length > 0)                                                                        \
      run_on_processor([&](auto) DOD_INLINED { relax(a, rows, singly, task); });                \
  }
#define DOD_DEFINE_FOR(p, T) DOD_DEFINE(i4, int32_t, p, T) DOD_DEFINE(i8, int64_t, p, T)
DOD_FOR_EACH_REAL(DOD_DEFINE_FOR)

}  // namespace dod
