// Cuts matrices into slices of eight rows.
#include "src/sparse/sliced.hpp"

#include <cstring>
#include <limits>

#include "src/spblas/threads.hpp"

namespace dod::sparse {
namespace {

constexpr int64_t kRows = Slices<double, int32_t>::kRows;

// Calls visit(slice, i, entry) for the entries of row i of each slice in a range.
template <class T, class I, class Visit>
void each_entry(const Csr<T, I>& a, int64_t slice, const Visit& visit) {
  const int64_t first = slice * kRows, rows = std::min(kRows, a.rows - first);
  for (int64_t i = 0; i < rows; ++i) {
    for (int64_t entry = a.begin(first + i); entry < a.end(first + i); ++entry) visit(i, entry);
  }
}

// Which group of its slice holds a diagonal, for one worker who takes slices in ascending order.
// Groups of earlier slices don't count, so that nothing is cleared between them.
template <class I>
class Diagonals {
 public:
  static int64_t room(int64_t columns) { return columns + kRows - 1; }
  Diagonals(I* groups, int64_t columns) : groups_(groups) {
    std::fill_n(groups, room(columns), I{});
  }

  void start(int64_t group) { start_ = next_ = group; }
  // Calls add(group) for a diagonal that is new to the slice.
  template <class Add>
  int64_t group(int64_t column, int64_t i, const Add& add) {
    I& known = groups_[column - i + kRows - 1];
    if (known <= start_) {
      known = I(next_ + 1);
      add(next_++);
    }
    return known - 1;
  }
  int64_t next() const { return next_; }

  // Puts the slice's groups into the order of their places; false if they were.
  bool sort(I* places) {
    if (std::is_sorted(places + start_, places + next_)) return false;
    std::sort(places + start_, places + next_);
    for (int64_t group = start_; group < next_; ++group) {
      groups_[places[group] + kRows - 1] = I(group + 1);
    }
    return true;
  }

 private:
  I* const groups_;
  int64_t start_ = 0, next_ = 0;
};

// The first group of each slice and their end; null without memory, or when I can't count them.
template <bool kByDiagonals, class T, class I>
Buffer<I> groups_of(const Csr<T, I>& a, int workers) {
  const int64_t slices = (a.rows + kRows - 1) / kRows;
  auto starts = allocate<I>(slices + 1);
  const int64_t room = kByDiagonals ? Diagonals<I>::room(a.columns) : 0;
  const auto known = allocate<I>(workers * room);
  if (!starts || !known) return nullptr;
  run_parts(workers, workers, [&](int index) {
    Diagonals<I> diagonals(&known[index * room], kByDiagonals ? a.columns : 1 - kRows);
    const Range mine = Worker{index, workers}.share(slices);
    for (int64_t slice = mine.start; slice < mine.end(); ++slice) {
      int64_t groups = 0;
      if constexpr (kByDiagonals) {
        diagonals.start(diagonals.next());
        each_entry(a, slice, [&](int64_t i, int64_t entry) {
          diagonals.group(a.column(entry), i, [&](int64_t) { ++groups; });
        });
      } else {
        for (int64_t row = slice * kRows; row < std::min((slice + 1) * kRows, a.rows); ++row) {
          groups = std::max(groups, a.end(row) - a.begin(row));
        }
      }
      starts[slice + 1] = I(groups);
    }
  });
  int64_t next = 0;
  starts[0] = 0;
  for (int64_t slice = 0; slice < slices; ++slice) {
    next += starts[slice + 1];
    if (next >= std::numeric_limits<I>::max()) return nullptr;
    starts[slice + 1] = I(next);
  }
  return starts;
}

// One worker's share of the slices.
template <bool kByDiagonals, class T, class I>
void fill(const Csr<T, I>& a, const Range& slices, const I* starts, I* known, I* places,
          Real<T>* values) {
  constexpr int64_t kReals = kRows * kParts<T>;
  const int64_t begin = starts[slices.start], end = starts[slices.end()];
  std::fill(values + begin * kReals, values + end * kReals, Real<T>{});
  const auto add = [&](int64_t group, int64_t i, int64_t entry) {
    Real<T>* const value = values + group * kReals + i;
    // Entries for one place share a diagonal, and add up.
    value[0] += std::real(a.val[entry]);
    if constexpr (kParts<T> == 2) value[kRows] += std::imag(a.val[entry]);
  };
  if constexpr (kByDiagonals) {
    Diagonals<I> diagonals(known, a.columns);
    for (int64_t slice = slices.start; slice < slices.end(); ++slice) {
      diagonals.start(starts[slice]);
      const auto add_all = [&] {
        each_entry(a, slice, [&](int64_t i, int64_t entry) {
          const int64_t column = a.column(entry);
          add(diagonals.group(column, i, [&](int64_t group) { places[group] = I(column - i); }), i,
              entry);
        });
      };
      add_all();
      if (diagonals.sort(places)) {  // Most slices have a full first row, and are in order.
        std::fill(values + starts[slice] * kReals, values + starts[slice + 1] * kReals, Real<T>{});
        add_all();
      }
    }
  } else {
    std::fill(places + begin * kRows, places + end * kRows, I{});
    for (int64_t slice = slices.start; slice < slices.end(); ++slice) {
      each_entry(a, slice, [&](int64_t i, int64_t entry) {
        const int64_t group = starts[slice] + entry - a.begin(slice * kRows + i);
        places[group * kRows + i] = I(a.column(entry));
        add(group, i, entry);
      });
    }
  }
}

// Each of those who look for diagonals has a number for every one, which must not be more work than
// the entries: none is worth it where there are far more columns.
template <bool kByDiagonals, class T, class I>
int workers_for(const Csr<T, I>& a) {
  const int64_t entries = a.entries();
  const int threads = threads_for_entries(double(entries));
  if (!kByDiagonals) return threads;
  constexpr int64_t kColumnsForEntry = 4;
  return int(
      std::min<int64_t>(kColumnsForEntry * entries / std::max<int64_t>(a.columns, 1), threads));
}

// What the processor loses where rows end, as bytes that it could read meanwhile. It guesses where
// that is, and is wrong where a row is longer or shorter than the last one. If each thread has few
// rows, it soon knows their lengths by heart: slices of them would take up to 1.2 times as long, of
// more rows less than half the time.
template <class T, class I>
double wrong_guesses(const Csr<T, I>& a) {
  constexpr int64_t kFewRows = 14'000;
  constexpr double kBytes = 128;
  const int threads =
      choose_for_long([&] { return threads_for_entries(double(a.entries() + a.rows)); });
  if (a.rows <= kFewRows * threads) return 0;
  int64_t guesses = 0;
  for (int64_t row = 1; row < a.rows; ++row) {
    guesses += a.end(row) - a.begin(row) != a.end(row - 1) - a.begin(row - 1);
  }
  return kBytes * double(guesses);
}

}  // namespace

template <class T, class I>
Slicing best_slicing(const Csr<T, I>& a) {
  const int64_t slices = (a.rows + kRows - 1) / kRows;
  const double entry = sizeof(T) + sizeof(I);
  const double plain = entry * double(a.entries()) + double(sizeof(I) * a.rows);
  const int workers = workers_for<true>(a);
  if (const auto starts = workers > 0 ? groups_of<true>(a, workers) : nullptr) {
    // Without columns to look up it may read a little more.
    constexpr double kMore = 1.05;
    const double bytes = (kRows * sizeof(T) + sizeof(I)) * double(starts[slices]);
    if (bytes + double(sizeof(I) * slices) < kMore * plain) return Slicing::kByDiagonals;
  }
  if (const auto starts = groups_of<false>(a, workers_for<false>(a))) {
    const double bytes = kRows * entry * double(starts[slices]);
    // Complex numbers are multiplied faster in slices, even if these are longer.
    const double worth = (kParts<T> == 2 ? 1.5 : 1) * plain + wrong_guesses(a);
    if (bytes + double(sizeof(I) * slices) < worth) return Slicing::kByRows;
  }
  return Slicing::kNone;
}

template <class T, class I, bool kByDiagonals>
std::optional<Sliced<T, I, kByDiagonals>> sliced(const Csr<T, I>& a) {
  const int workers = std::max(workers_for<kByDiagonals>(a), 1);
  auto starts = groups_of<kByDiagonals>(a, workers);
  if (!starts) return std::nullopt;
  const int64_t slices = (a.rows + kRows - 1) / kRows, groups = starts[slices];
  auto places = allocate<I>(kByDiagonals ? groups : groups * kRows);
  auto values = allocate<Real<T>>(groups * kRows * kParts<T>);
  const int64_t room = kByDiagonals ? Diagonals<I>::room(a.columns) : 0;
  const auto known = allocate<I>(workers * room);
  if (!places || !values || !known) return std::nullopt;
  run_parts(workers, workers, [&](int index) {
    fill<kByDiagonals>(a, Worker{index, workers}.share(slices), starts.get(), &known[index * room],
                       places.get(), values.get());
  });
  return Sliced<T, I, kByDiagonals>{a.rows, a.columns, std::move(starts), std::move(places),
                                    std::move(values)};
}

#define INSTANTIATE(w, I, p, T)                                                    \
  template Slicing best_slicing<T, I>(const Csr<T, I>&);                           \
  template std::optional<Sliced<T, I, true>> sliced<T, I, true>(const Csr<T, I>&); \
  template std::optional<Sliced<T, I, false>> sliced<T, I, false>(const Csr<T, I>&);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse
