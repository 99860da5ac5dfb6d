// The scaling of a sparse matrix on all threads.
#include "src/roz/scaling.hpp"

#include <algorithm>
#include <atomic>
#include <optional>

#include "core/service/simd.hpp"
#include "src/service/team.hpp"

namespace dod::roz {
namespace {

// The exponent of a value, as ilogb tells it but for values that are subnormal or no numbers; of
// zero it is below all others.
constexpr int kNone = -4096;
int exponent_of(float value) {
  const int field = std::bit_cast<int32_t>(value) >> 23 & 0xff;
  return value == 0 ? kNone : field - 127;
}
int exponent_of(double value) {
  const int field = int(std::bit_cast<int64_t>(value) >> 52) & 0x7ff;
  return value == 0 ? kNone : field - 1023;
}
template <class R>
int exponent_of(std::complex<R> value) {
  return std::max(exponent_of(value.real()), exponent_of(value.imag()));
}

// The lowest and the highest exponent among the largest entries of rows and columns.
struct Exponents {
  int lowest = -kNone, highest = kNone;

  void take(const Exponents& other) {
    lowest = std::min(lowest, other.lowest);
    highest = std::max(highest, other.highest);
  }
  // Whether balancing would leave factors of which none is too large, but not the best ones.
  bool are_far_apart() const { return highest - lowest > 20; }
  // Whether one factor for all would do as well. It would change no digit, and only matters where
  // numbers could leave their range.
  bool are_alike() const { return highest - lowest <= 2 && lowest >= -16 && highest <= 16; }
};

// What a single thread learns of a matrix by one look at each value.
template <class R>
struct Look {
  // The sizes of the largest entries of rows and columns, and whether all entries are numbers.
  R lowest = std::numeric_limits<R>::max(), highest = 0;
  bool finite = true;

  Look() = default;

  // value(number, row, column) gives the entries.
  template <class I, class Value>
  Look(const Pattern<I>& a, const Value& value) {
    const auto take = [&](R size) {
      const R present = size > 0 ? size : std::numeric_limits<R>::max();
      lowest = present < lowest ? present : lowest;
      highest = size > highest ? size : highest;
    };
    R sum = 0;
    Array<R> in_column(a.n, 0);
    for (int64_t i = 0; i < a.n; ++i) {
      R in_row = 0, sum_of_row = 0;
      for (int64_t k = a.begin(i); k < a.end(i); ++k) {
        const int64_t column = a.column(k);
        const R size = std::abs(value(k, i, column));
        R& other = in_column[column];
        other = size > other ? size : other;
        in_row = size > in_row ? size : in_row;
        sum_of_row += size;
      }
      sum += sum_of_row;
      if (a.triangle) {
        in_column[i] = std::max(in_column[i], in_row);
      } else {
        take(in_row);
      }
    }
    for (const R size : in_column) take(size);
    finite = std::isfinite(sum);
  }
  Exponents exponents() const { return {exponent_of(lowest), exponent_of(highest)}; }

  // The same in less time for one thread's share, but for `lowest`: that of the diagonal, which no
  // row's or column's largest entry is below. Copies the values.
  template <class I>
  Look(const Pattern<I>& a, const Array<I>& diagonal, const R* values, Worker me, R* copy) {
    constexpr int kTogether = 64 / sizeof(R);
    using Some = Lanes<R, 64>;
    Some sums, largest;
    const Range own = me.share(a.end(a.n - 1)), rows = me.share(a.n);
    each_run<kTogether>(own.start, own.end(), [&](auto run, int64_t k) DOD_INLINED {
      Some some;
      some.template load<run>(values + k);
      some.template store<run>(copy + k);
      some.lanes = __builtin_elementwise_abs(some.lanes);
      sums.lanes += some.lanes;
      largest.lanes = some.lanes > largest.lanes ? some.lanes : largest.lanes;
    });
    for (int64_t i = rows.start; i < rows.end(); ++i) {
      lowest = std::min(lowest, std::abs(values[diagonal[i]]));
    }
    R sum = 0;
    for (int i = 0; i < kTogether; ++i) {
      highest = std::max(highest, largest.lanes[i]);
      sum += sums.lanes[i];
    }
    finite = std::isfinite(sum);
  }
  void take(const Look& other) {
    lowest = std::min(lowest, other.lowest);
    highest = std::max(highest, other.highest);
    finite &= other.finite;
  }
  bool needs_no_factors(bool units_count) const {
    return finite && (!units_count || exponents().are_alike());
  }
};

// Copies the values, and tells whether they are known to need no factors.
template <class R, class I>
std::optional<R> copy_alike(const Pattern<I>& a, const Array<I>& diagonal, const R* values,
                            int threads, bool units_count, R* copy) {
  constexpr int64_t kEach = 1 << 16;  // values that one thread copies while a team is gathered
  threads = int(std::min<int64_t>(threads, a.end(a.n - 1) / kEach + 1));
  Array<Look<R>> looks(threads, Look<R>());
  run_team(threads, [&](Member me) { looks[me.index] = Look<R>(a, diagonal, values, me, copy); });
  for (const Look<R>& other : looks) looks[0].take(other);
  if (!looks[0].needs_no_factors(units_count)) return {};
  return looks[0].highest;
}

// Scales the values, and looks at what comes out.
template <class T, class I>
Look<T> scale_and_look(const Pattern<I>& a, const T* values, const Scaling& scaling, T* scaled) {
  if (scaling.is_neutral()) {
    return {a, [=](int64_t k, int64_t, int64_t) { return scaled[k] = values[k]; }};
  }
  const int32_t *const of_column = scaling.of_columns(), *const of_row = scaling.of_rows();
  return {a, [=](int64_t k, int64_t i, int64_t j) {
            return scaled[k] = times_power(values[k], of_row[i] + of_column[j]);
          }};
}

// What balance() does after a look: nothing, what takes it little time, or all.
enum class Effort { kNone, kLittle, kAll };

// Halves the exponents of the largest entries of rows and columns, again and again, until none is
// left to halve. Returns what they were at first. With little effort, nothing else is done if that
// is too far apart, or good enough.
template <class T, class I>
Exponents balance(const Pattern<I>& a, const Columns<I>& columns, const T* values, int threads,
                  Effort effort, const char* kept, Scaling& scaling) {
  constexpr int kPasses = 20, kMost = std::numeric_limits<Real<T>>::max_exponent - 2;
  Array<Exponents> found(threads, Exponents());
  Array<int32_t> next_columns(a.n), next_rows(a.triangle ? 0 : a.n);
  Exponents before;
  run_team(threads, [&](Member me) {
    const Range share = me.share(a.n);
    for (int pass = 0; pass < kPasses; ++pass) {
      const int32_t *const of_column = scaling.of_columns(), *const of_row = scaling.of_rows();
      Exponents own;
      const auto balanced = [&](int32_t before, int largest) {
        if (largest <= kNone / 2) return before;
        const int exponent = before + largest;
        own.take({exponent, exponent});
        return std::clamp(before - exponent / 2, -kMost, kMost);
      };
      for (int64_t i = share.start; i < share.end(); ++i) {
        int in_row = kNone, in_column = kNone;
        const bool keeps = kept && kept[i];
        for (int64_t k = a.begin(i); !keeps && k < a.end(i); ++k) {
          if (kept && kept[a.column(k)]) continue;
          in_row = std::max(in_row, exponent_of(values[k]) + of_column[a.column(k)]);
        }
        for (int64_t k = columns.start[i]; !keeps && k < columns.start[i + 1]; ++k) {
          if (kept && kept[columns.row[k]]) continue;
          const int exponent = exponent_of(values[columns.number[k]]);
          in_column = std::max(in_column, exponent + of_row[columns.row[k]]);
        }
        if (a.triangle) {
          next_columns[i] = balanced(of_column[i], std::max(in_row, in_column));
        } else {
          next_columns[i] = balanced(of_column[i], in_column);
          next_rows[i] = balanced(of_row[i], in_row);
        }
      }
      found[me.index] = own;
      me.meet();
      Exponents all;
      for (int i = 0; i < me.size; ++i) all.take(found[i]);
      if (pass == 0 && me.index == 0) before = all;
      if (effort != Effort::kAll && pass == 0) {
        if (effort == Effort::kNone || all.are_far_apart() || all.are_alike()) return;
      }
      if (all.lowest >= -1 && all.highest <= 1) return;
      std::copy_n(next_columns.data() + share.start, share.length,
                  scaling.columns.data() + share.start);
      if (!a.triangle) {
        std::copy_n(next_rows.data() + share.start, share.length,
                    scaling.rows.data() + share.start);
      }
      if (all.highest - all.lowest <= 1) return;  // now they are all near zero
      me.meet();
    }
  });
  return before;
}

// Improves a scaling so that the squares of the entries' exponents have the smallest sum, but for
// what changes slowly from row to row. Scaled entries whose exponent is below `least` don't count.
template <class T, class I>
void fit_exponents(const Pattern<I>& a, const Columns<I>& columns, const T* values, int threads,
                   const char* kept, int least, Scaling& scaling) {
  // Chebyshev's iteration for eigenvalues from kLeast to 2. It needs no sums over all rows, and so
  // gives the same factors whatever the number of threads.
  constexpr int kSteps = 40;
  constexpr float kLeast = 0.01F, kMiddle = (2 + kLeast) / 2, kRadius = (2 - kLeast) / 2;
  const int64_t parts = a.triangle ? 1 : 2;  // the columns' factors, then those of the rows
  Array<float> now(parts * a.n), step(parts * a.n, 0.F);
  std::copy_n(scaling.of_columns(), a.n, now.data());
  if (!a.triangle) std::copy_n(scaling.of_rows(), a.n, now.data() + a.n);
  Array<int16_t> exponents(a.end(a.n - 1));  // kNone for what doesn't count
  run_team(threads, [&](Member me) {
    const Range share = me.share(a.n);
    for (int64_t i = share.start; i < share.end(); ++i) {
      for (int64_t k = a.begin(i); k < a.end(i); ++k) {
        const int64_t j = a.column(k);
        const int exponent = exponent_of(values[k]);
        const bool counts = exponent + scaling.of_rows()[i] + scaling.of_columns()[j] >= least &&
                            !(kept && (kept[i] || kept[j]));
        exponents[k] = int16_t(counts ? exponent : kNone);
      }
    }
    me.meet();
    float damping = 0, gain = 1 / kMiddle, ratio = kRadius / kMiddle;
    for (int n = 0; n < kSteps; ++n) {
      const float *const of_column = now.data(), *const of_row = of_column + (parts - 1) * a.n;
      for (int64_t i = share.start; i < share.end(); ++i) {
        struct Mean {
          float sum = 0, count = 0;
          void take(int exponent, float of_row, float of_column) {
            if (exponent != kNone) sum += float(exponent) + of_row + of_column, ++count;
          }
          float get() const { return count > 0 ? sum / count : 0; }
        } row, column;
        for (int64_t k = a.begin(i); k < a.end(i); ++k) {
          row.take(exponents[k], of_row[i], of_column[a.column(k)]);
        }
        Mean& other = a.triangle ? row : column;
        for (int64_t k = columns.start[i]; k < columns.start[i + 1]; ++k) {
          other.take(exponents[columns.number[k]], of_row[columns.row[k]], of_column[i]);
        }
        const auto advance = [&](float& last, const Mean& mean) {
          last = damping * last - gain * mean.get();
        };
        if (!a.triangle) advance(step[i], column);
        advance(step[(parts - 1) * a.n + i], row);
      }
      me.meet();
      for (int64_t part = 0; part < parts; ++part) {
        for (int64_t i = part * a.n + share.start; i < part * a.n + share.end(); ++i) {
          now[i] += step[i];
        }
      }
      me.meet();
      const float next = 1 / (2 * kMiddle / kRadius - ratio);
      damping = next * ratio;
      gain = 2 * next / kRadius;
      ratio = next;
    }
  });
  const auto exponent = [](float value) {
    constexpr float kMost = std::numeric_limits<Real<T>>::max_exponent - 2;
    return int32_t(std::lround(std::clamp(value, -kMost, kMost)));
  };
  for (int64_t i = 0; i < a.n; ++i) {
    scaling.columns[i] = exponent(now[i]);
    if (!a.triangle) scaling.rows[i] = exponent(now[a.n + i]);
  }
}

// Finds a scaling that depends on the sizes of the entries alone, not on where it begins. Numbers
// near the end of their range don't count, as they are hardly anybody's units.
template <class T, class I>
void find_units(const Pattern<I>& a, const Columns<I>& columns, const T* values, int threads,
                const char* kept, Scaling& scaling) {
  constexpr int kLeast = std::numeric_limits<Real<T>>::min_exponent / 2;
  scaling = neutral_scaling(a);
  fit_exponents(a, columns, values, threads, kept, kLeast, scaling);
  balance(a, columns, values, threads, Effort::kAll, kept, scaling);
}

}  // namespace

template <class T, class I>
Scaling find_units(const Pattern<I>& a, const Columns<I>& columns, const T* values, int threads,
                   const char* kept) {
  Scaling scaling = neutral_scaling(a);
  if (!balance(a, columns, values, threads, Effort::kLittle, kept, scaling).are_far_apart()) {
    return neutral_scaling(a);
  }
  find_units(a, columns, values, threads, kept, scaling);
  return scaling;
}

template <class T, class I>
void balance(const Pattern<I>& a, const Columns<I>& columns, const T* values, int threads,
             Scaling& scaling, const char* kept) {
  balance(a, columns, values, threads, Effort::kAll, kept, scaling);
}

template <class T, class I>
DiagonalSizes look_at_diagonal(const Pattern<I>& a, const Columns<I>& columns, const T* values,
                               const Scaling& scaling, int threads, const char* kept) {
  constexpr double kLeast = 0.01;
  constexpr double kRounding = 1e-5;  // of what has been summed up on the diagonal
  const int32_t *const of_column = scaling.of_columns(), *const of_row = scaling.of_rows();
  struct Line {
    double largest = 0, sum = 0;
    void take(const Line& other) {
      take_larger(largest, other.largest);
      sum += other.sum;
    }
  };
  Array<Line> in_columns(a.n);
  std::atomic<bool> lacks{false}, rows_outweigh{false}, columns_outweigh{false};
  run_team(threads, [&](Member me) {
    const Range share = me.share(a.n);
    for (int64_t i = share.start; i < share.end(); ++i) {
      Line column;
      for (int64_t k = columns.start[i]; k < columns.start[i + 1]; ++k) {
        if (kept && kept[columns.row[k]]) continue;
        const double size = times_power(double(size_of(values[columns.number[k]])),
                                        of_row[columns.row[k]] + of_column[i]);
        column.take({size, size});
      }
      in_columns[i] = column;
    }
    me.meet();
    for (int64_t i = share.start; i < share.end(); ++i) {
      if (kept && kept[i]) continue;
      Line row, column = in_columns[i];
      double diagonal = 0, exact = 0;
      for (int64_t k = a.begin(i); k < a.end(i); ++k) {
        if (kept && kept[a.column(k)]) continue;
        const int exponent = of_row[i] + of_column[a.column(k)];
        const double size = times_power(double(size_of(values[k])), exponent);
        row.take({size, size});
        if (a.column(k) != i) continue;
        diagonal = size;
        exact = times_power(double(std::abs(values[k])), exponent);
      }
      if (a.triangle) {  // whose rows go on in its columns
        row.take(column);
        column = row;
      }
      if (diagonal < kLeast * std::sqrt(row.largest) * std::sqrt(column.largest)) {
        return lacks.store(true, std::memory_order_relaxed);
      }
      const double most = (1 + kRounding) * exact + diagonal;
      if (!(row.sum <= most)) rows_outweigh.store(true, std::memory_order_relaxed);
      if (!(column.sum <= most)) columns_outweigh.store(true, std::memory_order_relaxed);
    }
  });
  return {lacks, !lacks && !kept && !(rows_outweigh && columns_outweigh)};
}

template <class T, class I>
void improve(const Pattern<I>& a, const Columns<I>& columns, const T* values, int threads,
             Scaling& scaling, const char* kept, Scaling last) {
  const auto look_at = [&](Scaling& some, Effort effort) {
    return balance(a, columns, values, threads, effort, kept, some);
  };
  // The last one may have no place for the units that are to be kept.
  const bool may_serve = !last.columns.empty() && !kept;
  if (may_serve && look_at(last, Effort::kNone).are_alike()) {
    scaling = std::move(last);
  } else if (!look_at(scaling, Effort::kLittle).are_far_apart()) {
    return;
  } else if (may_serve && !look_at(last, Effort::kLittle).are_far_apart()) {
    scaling = std::move(last);
  } else {
    find_units(a, columns, values, threads, kept, scaling);
  }
}

template <class T, class I>
Real<T> scale(const Pattern<I>& a, const Columns<I>& columns, const T* values, int threads,
              Scaling& scaling, Scaling last, T* scaled, const char* kept) {
  if constexpr (kParts<T> == 1) {
    const bool units_count = !scaling.columns.empty();
    if (!kept && !columns.diagonal.empty() && scaling.is_neutral()) {
      const auto largest = copy_alike(a, columns.diagonal, values, threads, units_count, scaled);
      if (largest) {
        scaling = {};
        return *largest;
      }
    }
    if (threads == 1 && !kept) {
      // Mostly the factors of earlier values still fit.
      for (Scaling* const some : {&last, &scaling}) {
        if (some->columns.empty() && some == &last) continue;
        const Look<T> look = scale_and_look(a, values, *some, scaled);
        if (!look.needs_no_factors(units_count)) continue;
        scaling = some->is_neutral() ? Scaling() : std::move(*some);
        return look.highest;
      }
    }
  }
  if (!scaling.columns.empty()) {
    improve(a, columns, values, threads, scaling, kept, std::move(last));
  }
  if (scaling.is_neutral()) scaling = {};
  const int32_t *const of_column = scaling.of_columns(), *const of_row = scaling.of_rows();
  struct Largest {
    Real<T> of_all = 0, of_others = 0;
    void take(const Largest& other) {
      take_larger(of_all, other.of_all);
      take_larger(of_others, other.of_others);
    }
  };
  Array<Largest> largest(threads, Largest());
  run_team(threads, [&](Member me) {
    const Range rows = me.share(a.n);
    Largest own;
    for (int64_t i = rows.start; i < rows.end(); ++i) {
      for (int64_t k = a.begin(i); k < a.end(i); ++k) {
        scaled[k] =
            of_column ? times_power(values[k], of_row[i] + of_column[a.column(k)]) : values[k];
        const Real<T> size = size_of(scaled[k]);
        const bool other = kept && !kept[i] && !kept[a.column(k)];
        own.take({size, other ? size : 0});
      }
    }
    largest[me.index] = own;
  });
  for (const Largest& other : largest) largest[0].take(other);
  const auto& [of_all, of_others] = largest[0];
  return of_others > 0 && std::isfinite(of_all) ? of_others : of_all;
}

#define INSTANTIATE(p, T)                                                                          \
  template void improve(const Pattern<int32_t>&, const Columns<int32_t>&, const T*, int, Scaling&, \
                        const char*, Scaling);                                                     \
  template void improve(const Pattern<int64_t>&, const Columns<int64_t>&, const T*, int, Scaling&, \
                        const char*, Scaling);                                                     \
  template Real<T> scale(const Pattern<int32_t>&, const Columns<int32_t>&, const T*, int,          \
                         Scaling&, Scaling, T*, const char*);                                      \
  template Real<T> scale(const Pattern<int64_t>&, const Columns<int64_t>&, const T*, int,          \
                         Scaling&, Scaling, T*, const char*);                                      \
  template Scaling find_units(const Pattern<int32_t>&, const Columns<int32_t>&, const T*, int,     \
                              const char*);                                                        \
  template Scaling find_units(const Pattern<int64_t>&, const Columns<int64_t>&, const T*, int,     \
                              const char*);                                                        \
  template void balance(const Pattern<int32_t>&, const Columns<int32_t>&, const T*, int, Scaling&, \
                        const char*);                                                              \
  template void balance(const Pattern<int64_t>&, const Columns<int64_t>&, const T*, int, Scaling&, \
                        const char*);                                                              \
  template DiagonalSizes look_at_diagonal(const Pattern<int32_t>&, const Columns<int32_t>&,        \
                                          const T*, const Scaling&, int, const char*);             \
  template DiagonalSizes look_at_diagonal(const Pattern<int64_t>&, const Columns<int64_t>&,        \
                                          const T*, const Scaling&, int, const char*);
DOD_FOR_EACH_TYPE(INSTANTIATE)

}  // namespace dod::roz
