// An order of elimination by minimum degree. Where a graph has no small separators, like most
// networks that don't lie in a plane, it leaves fewer entries in the factor than dissection.
#pragma once

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/roz/order.hpp"

namespace dod::roz {

// All that an eliminated row has made neighbours of each other are the members of an element, which
// has its number. Rows with the same neighbours become one, with their weight. Degrees are upper
// bounds, from what each element has outside of the last one (Amestoy, Davis and Duff, 1996).
template <class I>
class MinimumDegree {
 public:
  explicit MinimumDegree(const Graph<I>& graph)
      : left_(graph.size()),
        rows_(left_),
        elements_(left_),
        lists_(graph.neighbour),
        first_(left_ + 1, I(-1)) {
    // Rows with very many neighbours come last: they would be looked through again and again.
    const double most = std::max(300.0, 10 * std::sqrt(double(left_)));
    for (int64_t i = 0; i < graph.size(); ++i) {
      Row& row = rows_[i];
      row.begin = graph.start[i];
      row.neighbours = row.elements = row.end = graph.start[i + 1];
      row.degree = I(row.end - row.begin);
      row.last = I(i);
      if (row.degree > most) {
        row.weight = 0;
        dense_.push_back(I(i));
      } else {
        enlist(I(i));
      }
    }
    left_ -= int64_t(dense_.size());
  }

  // perm[k] is the row that is eliminated k-th.
  Array<I> order() {
    while (left_ > 0) {
      while (first_[least_] < 0) ++least_;
      eliminate(first_[least_]);
    }
    perm_.insert(perm_.end(), dense_.begin(), dense_.end());
    return std::move(perm_);
  }

 private:
  struct Row {
    // Its place in the lists has neighbours at the beginning and elements at the end.
    int64_t begin, neighbours, elements, end;
    uint64_t sum;          // of both, by which equal rows find each other
    I degree, weight = 1;  // without weight it is eliminated or a part of another row
    I part = -1, last;     // the next of the rows that are one, and the last of them
    I before, next;        // with the same degree
    I seen = -1;           // the last element that has taken it
  };
  struct Element {
    Array<I> members;
    I weight = 0;   // 0 once it is a part of another element
    I outside = 0;  // the weight that it doesn't share with the element `seen`
    I seen = -1;
  };

  void enlist(I i) {
    Row& row = rows_[i];
    I& first = first_[row.degree];
    row.before = -1;
    row.next = first;
    if (first >= 0) rows_[first].before = i;
    first = i;
    least_ = std::min(least_, row.degree);
  }
  void delist(I i) {
    const Row& row = rows_[i];
    (row.before < 0 ? first_[row.degree] : rows_[row.before].next) = row.next;
    if (row.next >= 0) rows_[row.next].before = row.before;
  }

  // Makes two rows one.
  void join(I i, I other) {
    rows_[rows_[i].last].part = other;
    rows_[i].last = rows_[other].last;
    rows_[i].weight += std::exchange(rows_[other].weight, I(0));
  }

  void eliminate(I pivot) {
    Element& made = elements_[pivot];
    gather(pivot, made);
    for (const I i : made.members) {
      for (int64_t k = rows_[i].elements; k < rows_[i].end; ++k) {
        Element& element = elements_[lists_[k]];
        if (std::exchange(element.seen, pivot) != pivot) element.outside = element.weight;
        element.outside -= rows_[i].weight;
      }
    }
    for (const I i : made.members) {
      shorten(i, pivot);
      // Without other neighbours it can follow the pivot at once.
      if (rows_[i].neighbours == rows_[i].begin && rows_[i].elements + 1 == rows_[i].end) {
        made.weight -= rows_[i].weight;
        join(pivot, i);
      }
    }
    join_equals(made.members);
    left_ -= rows_[pivot].weight;
    std::erase_if(made.members, [&](I i) { return rows_[i].weight == 0; });
    for (const I i : made.members) {
      Row& row = rows_[i];
      row.degree = I(std::min<int64_t>(row.degree + made.weight, left_) - row.weight);
      enlist(i);
    }
    for (I i = pivot; i >= 0; i = rows_[i].part) perm_.push_back(i);
    rows_[pivot].weight = 0;
  }

  // Lets all neighbours of the pivot wait in its element, which takes the place of its others.
  void gather(I pivot, Element& made) {
    const Row& row = rows_[pivot];
    delist(pivot);
    rows_[pivot].seen = pivot;
    const auto take = [&](I i) {
      if (rows_[i].weight == 0 || std::exchange(rows_[i].seen, pivot) == pivot) return;
      made.members.push_back(i);
      made.weight += rows_[i].weight;
      delist(i);
    };
    for (int64_t k = row.begin; k < row.neighbours; ++k) take(lists_[k]);
    for (int64_t k = row.elements; k < row.end; ++k) {
      Element& element = elements_[lists_[k]];
      for (const I i : element.members) take(i);
      element = {};
    }
  }

  // Takes out of a row's lists what the new element has, adds that, and bounds the degree by what
  // is outside of it.
  void shorten(I i, I pivot) {
    Row& row = rows_[i];
    int64_t outside = 0;
    row.sum = 0;
    int64_t end = row.begin;
    for (int64_t k = row.begin; k < row.neighbours; ++k) {
      const I other = lists_[k];
      if (rows_[other].weight == 0 || rows_[other].seen == pivot) continue;
      outside += rows_[other].weight;
      row.sum += scatter(other);
      lists_[end++] = other;
    }
    row.neighbours = end;
    int64_t begin = row.end;
    for (int64_t k = row.end; k-- > row.elements;) {
      const I e = lists_[k];
      Element& element = elements_[e];
      if (element.weight == 0) continue;
      if (element.outside == 0) {
        element = {};
        continue;
      }
      outside += element.outside;
      row.sum += scatter(e);
      lists_[--begin] = e;
    }
    lists_[--begin] = pivot;
    row.elements = begin;
    row.degree = I(std::min<int64_t>(row.degree, outside));
  }

  // Rows with the same lists become one.
  void join_equals(const Array<I>& members) {
    equals_.clear();
    for (const I i : members) {
      if (rows_[i].weight > 0) equals_.push_back({rows_[i].sum, i});
    }
    std::sort(equals_.begin(), equals_.end());
    for (size_t k = 1; k < equals_.size(); ++k) {
      const auto [sum, i] = equals_[k - 1];
      const I next = equals_[k].second;
      if (sum == equals_[k].first && have_same_lists(i, next)) join(next, i);
    }
  }

  bool have_same_lists(I i, I other) {
    const auto same = [&](int64_t Row::*begin, int64_t Row::*end) {
      const Row &a = rows_[i], &b = rows_[other];
      I *const of_a = &lists_[a.*begin], *const of_b = &lists_[b.*begin];
      const int64_t count = a.*end - a.*begin;
      if (b.*end - b.*begin != count) return false;
      std::sort(of_a, of_a + count);
      std::sort(of_b, of_b + count);
      return std::equal(of_a, of_a + count, of_b);
    };
    return same(&Row::begin, &Row::neighbours) && same(&Row::elements, &Row::end);
  }

  int64_t left_;  // rows to eliminate
  Array<Row> rows_;
  Array<Element> elements_;
  Array<I> lists_;
  Array<I> first_;  // row of each degree
  I least_ = 0;
  Array<I> perm_, dense_;
  Array<std::pair<uint64_t, I>> equals_;
};

}  // namespace dod::roz
