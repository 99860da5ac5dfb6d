// How threads share the rows of a matrix by diagonals when each row waits for some before it.
#include "src/sparse/relax.hpp"

#include <algorithm>
#include <cmath>

#include "core/service/simd.hpp"
#include "core/spblas/divisor.hpp"
#include "src/sparse/prepare.hpp"
#include "src/sparse/sliced.hpp"
#include "src/sparse/steps.hpp"
#include "src/spblas/threads.hpp"

namespace dod::sparse {
namespace {

// The rows of a matrix on a grid come in panels, of which each reads the one before it in the same
// place: planes, or the lines of a plane. Every thread has a strip in each panel and goes through
// its strips in order, so that passes in both directions find in its cache what the last one left
// there. A strip waits only for those beside it in its panel. It is cut into parts, so that the
// next thread can begin sooner.
class Strips {
 public:
  // All rows on one thread.
  explicit Strips(int64_t rows) : Strips(rows, rows, 1) {}

  Strips(int64_t rows, int64_t panel, int shares) : shares_(shares), in_strip_(shares > 1 ? 2 : 1) {
    constexpr int64_t kRows = Slices<double, int32_t>::kRows;
    const int64_t parts = shares_ * in_strip_;
    for (int64_t start = 0; start < rows; start += panel) {
      const int64_t length = std::min(panel, rows - start);
      starts_.push_back(start);
      for (int64_t i = 1; i < parts; ++i) {  // whole slices, as far as the panel allows
        const int64_t row = (start + length * i / parts + kRows - 1) / kRows * kRows;
        starts_.push_back(std::min(row, start + length));
      }
      steps_ += in_strip_;
    }
    starts_.push_back(rows);
  }

  int shares() const { return shares_; }

  // What a slice reads of others must have been written before, or will be after it. Where a row
  // reads nothing, its group has a zero, and the element may be changing: such slices are named in
  // singly. Returns how many times faster than one thread the strips are.
  template <class T, class I>
  double analyse(const Slices<T, I>& a, bool* singly) {
    const int64_t rows = starts_.back(), parts = int64_t(starts_.size()) - 1;
    std::vector<Place> places;
    std::vector<int32_t> part_of(rows);
    for (int64_t part = 0; part < parts; ++part) {
      const int64_t strip = part / in_strip_;
      places.push_back({strip % shares_, strip / shares_ * in_strip_ + part % in_strip_});
      std::fill(&part_of[starts_[part]], &part_of[starts_[part + 1]], int32_t(part));
    }
    // Calls visit(slice, row, column, value) for the elements that other shares may write.
    const auto for_others = [&](const auto& visit) {
      const auto share_of = [&](int64_t row) { return places[part_of[row]].share; };
      for (int64_t slice = 0; slice < a.count(); ++slice) {
        const int64_t first = slice * a.kRows, last = std::min(first + a.kRows, rows) - 1;
        const int64_t own = share_of(first);
        for (int64_t group = a.starts[slice]; group < a.starts[slice + 1]; ++group) {
          const int64_t place = a.places[group], end = place + a.kRows;
          const bool is_own = place >= 0 && end <= rows && share_of(last) == own &&
                              share_of(place) == own && share_of(end - 1) == own;
          for (int64_t i = 0; !is_own && i <= last - first; ++i) {
            visit(slice, first + i, place + i, a.values[group * a.kRows + i]);
          }
        }
      }
    };

    // The steps of each share that a part waits for while the rows ascend.
    std::vector<int64_t> awaited(parts * shares_);
    const auto steps_awaited = [&](const Place& place, int64_t share) -> int64_t& {
      return awaited[(place.share * steps_ + place.step) * shares_ + share];
    };
    for_others([&](int64_t, int64_t row, int64_t column, T value) {
      if (value == 0 || column >= rows) return;
      const auto [earlier, later] = std::minmax(part_of[row], part_of[column]);
      int64_t& steps = steps_awaited(places[later], places[earlier].share);
      steps = std::max(steps, places[earlier].step + 1);
    });
    for (const auto& [share, step] : places) {
      for (int64_t other = 0; step > 0 && other < shares_; ++other) {
        int64_t& steps = steps_awaited({share, step}, other);
        steps = std::max(steps, steps_awaited({share, step - 1}, other));
      }
    }
    for_others([&](int64_t slice, int64_t row, int64_t column, T value) {
      if (value != 0 || (column >= rows && column < a.columns)) return;
      if (column >= 0 && column < rows) {
        const auto [earlier, later] = std::minmax(part_of[row], part_of[column]);
        const auto [share, step] = places[earlier];
        if (places[later].share == share || steps_awaited(places[later], share) > step) return;
      }
      singly[slice] = true;
    });
    order_ = Steps(shares_, 2 * steps_, both_ways(awaited));

    // In groups: to find out that others are done, and to fetch what they have written.
    constexpr double kMeeting = 128;
    std::vector<double> done(parts);
    double all = 0, latest = 0;
    for (int64_t part = 0; part < parts; ++part) {
      const auto& [share, step] = places[part];
      double start = step > 0 ? done[share * steps_ + step - 1] : 0;
      for (int64_t other = 0; other < shares_; ++other) {
        const int64_t steps = steps_awaited(places[part], other);
        if (steps > 0) start = std::max(start, done[other * steps_ + steps - 1]);
      }
      const int64_t first = starts_[part] / a.kRows,
                    end = (starts_[part + 1] + a.kRows - 1) / a.kRows;
      const double work = double(a.starts[end] - a.starts[first]);
      all += work;
      done[share * steps_ + step] = start + work + (shares_ > 1 ? kMeeting : 0);
      latest = std::max(latest, done[share * steps_ + step]);
    }
    return all / latest;
  }

  // Calls work(rows) for all rows, in an order that serves one pass.
  template <class Work>
  void run(int threads, bool backwards, const Work& work) const {
    order_.run(threads, {backwards ? steps_ : 0, steps_}, [&](int64_t taken, int) {
      const int64_t share = taken / (2 * steps_), turn = taken % (2 * steps_);
      const int64_t step = backwards ? 2 * steps_ - 1 - turn : turn;
      const int64_t part = (step / in_strip_ * shares_ + share) * in_strip_ + step % in_strip_;
      work({starts_[part], starts_[part + 1] - starts_[part]});
    });
  }

 private:
  struct Place {
    int64_t share, step;
  };

  // On the way back, those that others waited for wait for them.
  std::vector<int64_t> both_ways(const std::vector<int64_t>& awaited) const {
    std::vector<int64_t> needed(2 * awaited.size());
    const auto entry = [&](int64_t share, int64_t step, int64_t other) -> int64_t& {
      return needed[(share * 2 * steps_ + step) * shares_ + other];
    };
    for (int64_t share = 0; share < shares_; ++share) {
      for (int64_t other = 0; other < shares_; ++other) {
        int64_t before = 0;
        for (int64_t step = 0; step < steps_; ++step) {
          const int64_t steps = awaited[(share * steps_ + step) * shares_ + other];
          entry(share, step, other) = steps;
          for (; before < steps; ++before) {
            entry(other, 2 * steps_ - 1 - before, share) = 2 * steps_ - step;
          }
        }
      }
    }
    return needed;
  }

  int shares_;
  int64_t in_strip_, steps_ = 0;  // parts of a strip, and of a share
  std::vector<int64_t> starts_;   // the first row of each part, as rows ascend, and the end
  Steps order_;
};

// How far before a row those lie that it reads; distances near each other are one.
template <class T, class I>
std::vector<int64_t> distances_of(const Slices<T, I>& a) {
  // Of some slices the one with the most groups; others may be at an edge of the grid, as many are
  // that lie at even distances.
  constexpr int kSamples = 16;
  constexpr double kGolden = 0.618034;
  const auto groups = [&](int64_t slice) { return a.starts[slice + 1] - a.starts[slice]; };
  int64_t slice = 0;
  for (int i = 1; i < kSamples; ++i) {
    const auto sample = int64_t(double(a.count()) * std::fmod(i * kGolden, 1.0));
    if (groups(sample) > groups(slice)) slice = sample;
  }
  std::vector<int64_t> distances;
  const int64_t first = slice * a.kRows;
  int64_t nearest = 0, farthest = 0;
  for (int64_t group = a.starts[slice + 1] - 1; group >= a.starts[slice]; --group) {
    const int64_t distance = first - a.places[group];
    if (distance <= 0) continue;
    if (distance <= 2 * farthest) {
      distances.back() = (nearest + distance) / 2;
    } else {
      distances.push_back(nearest = distance);
    }
    farthest = distance;
  }
  return distances;
}

// Whether most rows wait for at most one other in their slice, the next.
template <class T, class I>
bool are_loose(const Slices<T, I>& a) {
  int64_t tied = 0;
  for (int64_t slice = 0; slice < a.count(); ++slice) {
    const auto ties = [&](int64_t place) {
      const int64_t distance = std::abs(place - slice * a.kRows);
      return distance > 1 && distance < a.kRows;
    };
    tied += std::any_of(a.places + a.starts[slice], a.places + a.starts[slice + 1], ties);
  }
  return 8 * tied < a.count();
}

// Kept with the rows, beside their slices.
struct Relaxable {
  Strips strips;
  Buffer<bool> singly;
  double speed;  // 0 where plain rows serve better
};

template <class T, class I>
std::optional<Relaxable> with_strips(const Slices<T, I>& a, Strips strips) {
  Buffer<bool> singly = allocate<bool>(a.count());
  if (!singly) return std::nullopt;
  std::fill_n(singly.get(), a.count(), false);
  const double speed = strips.analyse(a, singly.get());
  return Relaxable{std::move(strips), std::move(singly), speed};
}

template <class T, class I>
std::optional<Relaxable> best_strips(const Slices<T, I>& a, int shares) {
  constexpr int64_t kLeastRows = 64;  // of a strip
  constexpr double kWorthwhile = 2;
  std::optional<Relaxable> best = with_strips(a, Strips(a.rows));
  for (const int64_t panel : distances_of(a)) {
    if (!best || shares == 1 || panel < shares * kLeastRows) continue;
    std::optional<Relaxable> made = with_strips(a, Strips(a.rows, panel, shares));
    if (made && made->speed > std::max(best->speed, kWorthwhile)) best = std::move(made);
  }
  return best;
}

template <class T, class I>
std::optional<Relaxable> relaxable(Matrix<T, I>& rows) {
  using Diagonals = Sliced<T, I, true>;
  const Csr<T, I> csr = rows.csr();
  const auto none = [] { return Relaxable{Strips(0), nullptr, 0}; };
  const bool is_kept = rows.derived.template find<Diagonals>();
  if (!is_kept && best_slicing(csr) != Slicing::kByDiagonals) return none();
  const auto* const kept =
      rows.derived.template get<Diagonals>({}, [&] { return sliced<T, I, true>(csr); });
  if (!kept) return std::nullopt;
  if (!are_loose(kept->slices())) return none();
  return best_strips(kept->slices(), threads_to_serve());
}

}  // namespace

template <class T, class I>
int relaxing_threads(const Matrix<T, I>& rows) {
  const auto* const kept = rows.derived.template find<Relaxable>();
  return kept && kept->speed > 0 ? kept->strips.shares() : 0;
}

template <class T, class I>
void relax(const Matrix<T, I>& rows, const Relaxation<T>& task) {
  if constexpr (kParts<T> == 1) {
    const auto& kept = *rows.derived.template find<Relaxable>();
    const Slices<T, I> slices = rows.derived.template find<Sliced<T, I, true>>()->slices();
    const auto work = [&](const Range& some) {
      core::relax(slices, some, kept.singly.get(), task);
    };
    const int threads = threads_for_entries(double(rows.entries() + rows.rows));
    if (threads > 1 && kept.strips.shares() > 1) {
      try {
        return kept.strips.run(threads, task.backwards, work);
      } catch (const std::bad_alloc&) {  // one thread needs no memory
      }
    }
    work({0, rows.rows});
  }
}

template <class T, class I>
void multiply_relaxable(const Matrix<T, I>& rows, const T* x, T* y) {
  const auto& kept = *rows.derived.template find<Sliced<T, I, true>>();
  const Csr<T, I> groups = kept.groups();
  run_team(threads_for_entries(double(rows.entries() + rows.rows)), [&](Member me) {
    core::sliced_mv(kept.slices(), rows_of(groups, me), false, T(1), x, T(0), y);
  });
}

template <class T, class I>
Status prepare_relaxation(Matrix<T, I>& rows) {
  if constexpr (kParts<T> == 1) {
    const auto make = [&] { return relaxable(rows); };
    if (!rows.derived.template get<Relaxable>({}, make)) return kNoMemory;
  }
  return kDone;
}

template <class T, class I>
bool relax_plain_rows(const Csr<T, I>& matrix, const Relaxation<T>& given) {
  bool is_regular = true;
  // Loops of their own leave fewer branches between the ends of rows, which the processor then
  // guesses better.
  const auto run = [&](auto has_ones, auto replaces) DOD_INLINED {
    // Copies of its own, which no store can change.
    const Csr<T, I> a = matrix;
    const Relaxation<T> task = given;
    for (int64_t i = 0; i < a.rows; ++i) {
      const int64_t row = task.backwards ? a.rows - 1 - i : i;
      // Two sums, as each subtraction waits for the last.
      T left = task.b[row], other{}, own(has_ones);
      const auto subtract = [&](int64_t entry, T& from) DOD_INLINED {
        const int64_t column = a.column(entry);
        if (column != row) [[likely]] {
          from -= times(a.val[entry], task.x[column]);
        } else if (!has_ones) {
          own += a.val[entry];
        }
      };
      for (int64_t entry = a.begin(row), end = a.end(row); entry < end; ++entry) {
        subtract(entry, left);
        if (++entry < end) subtract(entry, other);
      }
      const T made = Divisor<T>(own)(left + other);
      T& x = task.x[row];
      x = replaces ? made : times(T(1) - task.omega, x) + times(task.omega, made);
      is_regular &= own != T{};
    }
  };
  run_on_processor([&](auto) DOD_INLINED {
    fixed(given.unit_diagonal, [&](auto has_ones) DOD_INLINED {
      fixed(given.omega == T(1), [&](auto replaces) DOD_INLINED { run(has_ones, replaces); });
    });
  });
  return is_regular;
}

#define INSTANTIATE(w, I, p, T)                                              \
  template int relaxing_threads<T, I>(const Matrix<T, I>&);                  \
  template void relax<T, I>(const Matrix<T, I>&, const Relaxation<T>&);      \
  template void multiply_relaxable<T, I>(const Matrix<T, I>&, const T*, T*); \
  template Status prepare_relaxation<T, I>(Matrix<T, I>&);                   \
  template bool relax_plain_rows<T, I>(const Csr<T, I>&, const Relaxation<T>&);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse
