// Large entries for the diagonal: a matching of rows and columns whose entries have the greatest
// product, and factors for rows and columns that make these entries 1 and no other larger.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/roz/graph.hpp"
#include "core/service/share.hpp"

namespace dod::roz {

// The sizes of a scaled matrix's entries as what they cost: base-2 logarithms, counted down from
// the largest of each row. Zeros are left out.
template <class I>
struct Costs {
  Array<int64_t> start;
  Array<I> column;
  Array<double> cost;
  Array<double> largest;  // in each row; -infinity for a row of zeros

  int64_t size() const { return int64_t(largest.size()); }
};

// Rows that are marked in `kept` have nothing but a 1 on the diagonal, and so have their columns.
template <class T, class I>
Costs<I> costs_of(const Pattern<I>& a, const T* values, const int32_t* column_exponents,
                  const int32_t* row_exponents, const char* kept = nullptr) {
  // Calls entry(row, column, size) for both triangles.
  const auto each = [&](auto&& entry) {
    for (int64_t row = 0; row < a.n; ++row) {
      if (kept && kept[row]) {
        entry(row, row, 0.0);
        continue;
      }
      for (int64_t k = a.begin(row); k < a.end(row); ++k) {
        const int64_t column = a.column(k);
        if (kept && kept[column]) continue;
        double size = std::abs(values[k]);
        if (!(size > 0) || std::isinf(size)) continue;
        size = std::log2(size) + row_exponents[row] + column_exponents[column];
        entry(row, column, size);
        if (a.triangle && row != column) entry(column, row, size);
      }
    }
  };
  Costs<I> c{Array<int64_t>(a.n + 1), {}, {}, Array<double>(a.n, -INFINITY)};
  find_lists(a.n, int64_t(0), c.start.data(), each);
  c.column.resize(c.start[a.n]);
  c.cost.resize(c.start[a.n]);
  fill_lists(a.n, c.start.data(), each, [&](int64_t place, int64_t column, double size) {
    c.column[place] = I(column);
    c.cost[place] = size;
  });
  for (int64_t row = 0; row < a.n; ++row) {
    const Range entries{c.start[row], c.start[row + 1] - c.start[row]};
    for (int64_t k = entries.start; k < entries.end(); ++k) {
      c.largest[row] = std::max(c.largest[row], c.cost[k]);
    }
    for (int64_t k = entries.start; k < entries.end(); ++k) c.cost[k] = c.largest[row] - c.cost[k];
  }
  return c;
}

// The cheapest matching, by shortest augmenting paths. Each row and column has a price; together
// they never exceed the cost of an entry, and for matched ones they equal it.
template <class I>
class Matcher {
 public:
  explicit Matcher(const Costs<I>& costs)
      : c_(costs),
        column_of_(c_.size(), I(-1)),
        row_of_(c_.size(), I(-1)),
        row_price_(c_.size(), 0),
        column_price_(c_.size(), INFINITY),
        distance_(c_.size(), INFINITY),
        from_(c_.size()),
        first_(c_.size()) {}

  // False if some row or column is left alone, as then the matrix is singular.
  bool run() {
    const int64_t n = c_.size();
    for (size_t k = 0; k < c_.column.size(); ++k) {
      double& price = column_price_[c_.column[k]];
      price = std::min(price, c_.cost[k]);
    }
    for (int64_t row = 0; row < n; ++row) {
      double least = INFINITY;
      for (int64_t k = c_.start[row]; k < c_.start[row + 1]; ++k) {
        least = std::min(least, price(row, k));
      }
      row_price_[row] = least;
    }
    // What costs nothing more comes first, above all on the diagonal.
    for (const bool diagonal : {true, false}) {
      for (int64_t row = 0; row < n; ++row) {
        for (int64_t k = c_.start[row]; k < c_.start[row + 1] && column_of_[row] < 0; ++k) {
          const I column = c_.column[k];
          if (row_of_[column] >= 0 || (diagonal && column != row) || price(row, k) > 0) continue;
          column_of_[row] = column;
          row_of_[column] = I(row);
        }
      }
    }
    // Most rows that are left alone find a column nearby, one after the other. Where ways are long,
    // as along a chain, each search crosses nearly all that those before have crossed. So whenever
    // searches have looked at each entry twice, and matched fewer rows than are still alone, these
    // search together. Not sooner, as that takes factors further from 1 than they have to be.
    constexpr int64_t kTurns = 2;
    int64_t searches = 0;
    for (int64_t row = 0; row < n; ++row) {
      while (column_of_[row] < 0) {
        Range rows{row, 1};
        if (looked_at_ > kTurns * c_.start[n]) {
          const int64_t alone = std::count(column_of_.begin() + row, column_of_.end(), I(-1));
          if (alone > searches) rows.length = n - row;
          looked_at_ = searches = 0;
        }
        if (!augment(rows)) return false;
        ++searches;
      }
    }
    return true;
  }

  const Array<I>& columns() const { return column_of_; }

  // Base-2 logarithms of the factors.
  double row_scale(int64_t row) const { return row_price_[row] - c_.largest[row]; }
  double column_scale(int64_t column) const { return column_price_[column]; }

 private:
  // The nearest is on top of a heap, and among equals a free column, then the first: a search that
  // follows its latest step wanders through the whole graph where many entries have the same size.
  struct Step {
    double distance;
    I reached, column;  // how many columns had been reached before; 0 for a free one
    bool operator<(const Step& other) const {
      if (distance != other.distance) return distance > other.distance;
      return reached != other.reached ? reached > other.reached : column > other.column;
    }
  };

  // What an entry costs beyond the prices of its row and column; exactly 0 if it set the row's.
  double price(int64_t row, int64_t k) const {
    return c_.cost[k] - column_price_[c_.column[k]] - row_price_[row];
  }

  // Matches at least one of those among these rows that are alone. The shortest ways from them over
  // matched rows lead to as many free columns, and each row takes the nearest one whose way begins
  // with it. False if they reach fewer.
  bool augment(Range rows) {
    heap_.clear();
    reached_.clear();
    alone_.clear();
    ends_.clear();
    nearest_end_ = INFINITY;
    for (int64_t row = rows.start; row < rows.end(); ++row) {
      if (column_of_[row] < 0) alone_.push_back(I(row));
    }
    for (const I row : alone_) look_from(row, 0, row);
    double here = 0;
    while (ends_.size() < alone_.size()) {
      // An entry that has been passed by on a shorter way is of no more use.
      while (!heap_.empty() && heap_[0].distance > distance_[heap_[0].column]) pop();
      if (heap_.empty()) break;
      const I column = heap_[0].column;
      here = heap_[0].distance;
      pop();
      if (row_of_[column] < 0) {
        ends_.push_back(column);
      } else {
        look_from(row_of_[column], here, first_[column]);
      }
    }
    const bool found = ends_.size() == alone_.size();
    for (const I column : reached_) {
      const double gain = here - distance_[column];
      distance_[column] = INFINITY;
      if (!found || !(gain > 0)) continue;
      column_price_[column] -= gain;
      if (row_of_[column] >= 0) row_price_[row_of_[column]] += gain;
    }
    if (!found) return false;
    for (const I row : alone_) row_price_[row] += here;
    for (const I end : ends_) {
      if (column_of_[first_[end]] < 0) take_way_to(end);
    }
    return true;
  }

  // Lets each row on the way to a free column take the next one there.
  void take_way_to(I column) {
    while (column >= 0) {
      const I row = from_[column];
      row_of_[column] = row;
      std::swap(column, column_of_[row]);
    }
  }

  // Reaches the columns of a row that is this far from the first one of its way.
  void look_from(int64_t row, double here, I first) {
    looked_at_ += c_.start[row + 1] - c_.start[row];
    for (int64_t k = c_.start[row]; k < c_.start[row + 1]; ++k) {
      const I column = c_.column[k];
      const double distance = here + std::max(price(row, k), 0.0);
      if (distance >= distance_[column] || distance >= nearest_end_) continue;
      if (distance_[column] == INFINITY) reached_.push_back(column);
      distance_[column] = distance;
      from_[column] = I(row);
      first_[column] = first;
      const bool is_free = row_of_[column] < 0;
      if (is_free && alone_.size() == 1) nearest_end_ = distance;
      heap_.push_back({distance, is_free ? I(0) : I(reached_.size()), column});
      std::push_heap(heap_.begin(), heap_.end());
    }
  }

  void pop() {
    std::pop_heap(heap_.begin(), heap_.end());
    heap_.pop_back();
  }

  const Costs<I>& c_;
  Array<I> column_of_, row_of_;
  Array<double> row_price_, column_price_, distance_;
  Array<I> from_, first_;  // on the shortest way to each column: the last row, and the first one
  Array<I> alone_, reached_, ends_;
  Array<Step> heap_;
  double nearest_end_ = INFINITY;  // if one is enough
  int64_t looked_at_ = 0;          // entries, since rows have last searched together
};

// For a symmetric matrix the matched entries must stay where they are. They form cycles, which fall
// into pairs of rows; in an odd cycle, the row with the largest entry on the diagonal stays alone.
// Returns each row's partner, itself if it has none.
template <class I>
Array<I> pair_rows(const Costs<I>& c, const Matcher<I>& matcher) {
  const int64_t n = c.size();
  Array<I> mate(n, I(-1)), cycle;
  const auto size = [&](int64_t row, int64_t column) {  // its base-2 logarithm
    for (int64_t k = c.start[row]; k < c.start[row + 1]; ++k) {
      if (c.column[k] == column) return c.largest[row] - c.cost[k];
    }
    return -double(INFINITY);
  };
  for (int64_t first = 0; first < n; ++first) {
    if (mate[first] >= 0) continue;
    cycle.clear();
    I row = I(first);
    do {
      cycle.push_back(row);
      mate[row] = row;
      row = matcher.columns()[row];
    } while (row != first);
    const int64_t length = int64_t(cycle.size());
    const auto at = [&](int64_t i) { return cycle[i % length]; };
    int64_t start = 0;
    if (length % 2 == 1) {
      double largest = -INFINITY;
      for (int64_t i = 0; i < length; ++i) {
        const double on_diagonal =
            size(at(i), at(i)) + matcher.row_scale(at(i)) + matcher.column_scale(at(i));
        if (on_diagonal > largest) largest = on_diagonal, start = i + 1;
      }
    } else if (length > 2) {
      // Either way every row is in a pair once, so scaling wouldn't change which product is larger.
      double gain = 0;
      for (int64_t i = 0; i < length; ++i) gain += (i % 2 ? 1 : -1) * size(at(i), at(i + 1));
      start = gain > 0;
    }
    for (int64_t i = start; i + 1 < start + length; i += 2) {
      mate[at(i)] = at(i + 1);
      mate[at(i + 1)] = at(i);
    }
  }
  return mate;
}

// Gives the rows of each pair the neighbours of both, so that they are eliminated as one.
template <class I>
Graph<I> join_mates(const Graph<I>& graph, const Array<I>& mate) {
  const int64_t n = graph.size();
  Graph<I> joined{Array<int64_t>(n + 1, 0), {}};
  Array<I> seen(n, I(-1));
  for (int64_t i = 0; i < n; ++i) {
    const auto take = [&](I j) {
      if (j == i || seen[j] == i) return;
      seen[j] = I(i);
      joined.neighbour.push_back(j);
    };
    take(mate[i]);
    for (const int64_t row : {i, int64_t(mate[i])}) {
      for (int64_t e = graph.start[row]; e < graph.start[row + 1]; ++e) {
        take(graph.neighbour[e]);
        take(mate[graph.neighbour[e]]);
      }
    }
    joined.start[i + 1] = int64_t(joined.neighbour.size());
  }
  return joined;
}

// Lets mates follow each other in an order in which only rows with the same neighbours part them.
template <class I>
void bring_mates_together(const Array<I>& mate, Array<I>& perm) {
  Array<char> placed(perm.size(), 0);
  const Array<I> before = perm;
  size_t place = 0;
  for (const I row : before) {
    if (placed[row]) continue;
    placed[row] = placed[mate[row]] = 1;
    perm[place++] = row;
    if (mate[row] != row) perm[place++] = mate[row];
  }
}

}  // namespace dod::roz
