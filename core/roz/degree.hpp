// An order of elimination by minimum degree. It is found in a small part of the time that a
// dissection takes, and gives as good a factor unless that is large. Where a graph has no small
// separators, like most networks that don't lie in a plane, the factor is better.
#pragma once

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/roz/order.hpp"
#include "core/service/share.hpp"

namespace dod::roz {

// All that an eliminated row has made neighbours of each other are the members of an element, which
// has its number. Rows with the same neighbours become one, with their weight. Degrees are upper
// bounds, from what each element has outside of the last one (Amestoy, Davis and Duff, 1996).
template <class I>
class MinimumDegree {
 public:
  // A row of the graph may stand for `rows` ones of a matrix.
  explicit MinimumDegree(const Graph<I>& graph, const Array<I>& rows = {})
      : nodes_(graph.size()),
        outside_(graph.size(), 1),
        equals_(graph.size(), I(-1)),
        end_(int64_t(graph.neighbour.size())),
        steps_(graph.size(), I(0)),
        given_(double(end_ + graph.size())) {
    const int64_t n = graph.size();
    if (rows.empty()) {
      weight_.assign(n, I(1));
    } else {
      weight_ = rows;
    }
    for (const I weight : weight_) left_ += weight;
    first_.assign(left_ + 1, I(-1));
    latest_ = first_;
    lists_.resize(end_ + end_ / 4 + n);
    std::copy(graph.neighbour.begin(), graph.neighbour.end(), lists_.begin());
    perm_.reserve(n);
    // Rows with very many neighbours come last: they would be looked through again and again.
    const double most = std::max(300.0, 3 * std::sqrt(double(n)));
    for (int64_t i = 0; i < n; ++i) {
      Node& node = nodes_[i];
      node = {.begin = graph.start[i], .length = I(graph.start[i + 1] - graph.start[i])};
      node.last = I(i);
      if (node.length > most) {
        left_ -= std::exchange(weight_[i], I(0));
        dense_.push_back(I(i));
        continue;
      }
      node.degree = node.length;
      for (int64_t k = 0; k < node.length && !rows.empty(); ++k) {
        node.degree += rows[lists_[node.begin + k]] - 1;
      }
      enlist(I(i));
    }
  }

  // Eliminates rows until stop() holds. Returns whether none is left.
  template <class Stop>
  bool run(const Stop& stop) {
    while (left_ > 0) {
      while (first_[least_] < 0) ++least_;
      if (stop()) return false;
      eliminate(first_[least_]);
    }
    return true;
  }

  // perm[k] is the row that is eliminated k-th.
  Array<I> order() {
    run([] { return false; });
    perm_.insert(perm_.end(), dense_.begin(), dense_.end());
    return std::move(perm_);
  }

  // Of a Cholesky factorization in this order, but for the rows that come last.
  double multiplications() const { return multiplications_; }
  // What the rest would take in a mesh of as many rows with as many neighbours as the next one.
  double expected_multiplications() const {
    const double links = double(left_) * double(least_ - 1);
    return links * std::sqrt(std::max(links, 0.)) / 6;
  }
  // Of the next row: how many neighbours it has.
  int64_t degree() const { return least_; }
  // The factor's entries, and the steps that follow each other on the longest way through its tree.
  double entries() const { return entries_; }
  int64_t height() const { return height_; }
  // How often it has looked at each row and neighbour, on average.
  double looks() const { return double(looks_) / given_; }
  // Whether a dissection had better take over: where many rows have some hundred neighbours each,
  // every step looks through long lists. The fewer rows are left, the longer that may take, as the
  // factors of networks often become much smaller.
  bool is_slow() const {
    // Times the share of rows that are left. Without such rows only networks need more looks, whose
    // factorization then takes many times as long.
    constexpr double kMostLooks = 16, kWorthLooking = 10;
    return looks() * double(left_) > kMostLooks * double(first_.size()) &&
           multiplications_ < kWorthLooking * double(looks_);
  }

 private:
  // A row or an element. A row's list has its elements first and then its other neighbours, that of
  // an element its members.
  struct Node {
    int64_t begin;
    I length, elements = 0;
    I degree = 0;        // the weight of a row's neighbours, at most, or that of an element
    I before = 0, next;  // with the same degree
    I part = -1, last;   // the next of the rows that are one, and the last of them
  };

  // Among rows with one degree those come first that have waited longest: so the elimination
  // spreads over the graph, and the tree stays low.
  void enlist(I i) {
    Node& node = nodes_[i];
    I& latest = latest_[node.degree];
    node.before = latest;
    node.next = -1;
    (latest < 0 ? first_[node.degree] : nodes_[latest].next) = i;
    latest = i;
    least_ = std::min(least_, node.degree);
  }
  void delist(const Node& node) {
    (node.before < 0 ? first_[node.degree] : nodes_[node.before].next) = node.next;
    (node.next < 0 ? latest_[node.degree] : nodes_[node.next].before) = node.before;
  }

  // Makes two rows one. Without weight a row is a part of another, or eliminated.
  void join(I i, I other) {
    weight_[i] += std::exchange(weight_[other], I(0));
    nodes_[nodes_[i].last].part = other;
    nodes_[i].last = nodes_[other].last;
  }

  // Makes an element a part of another.
  void absorb(I element, I pivot) {
    outside_[element] = 0;
    steps_[pivot] = std::max(steps_[pivot], steps_[element]);
  }

  void eliminate(I pivot) {
    gather(pivot);
    const Range members{nodes_[pivot].begin, nodes_[pivot].length};
    for (int64_t m = members.start; m < members.end(); ++m) look_outside(lists_[m]);
    for (int64_t m = members.start; m < members.end(); ++m) shorten(lists_[m], pivot);
    turn_ += int64_t(first_.size());
    join_equals();

    Node& made = nodes_[pivot];
    const I own = -std::exchange(weight_[pivot], I(0));
    left_ -= own;
    made.degree -= own - pivot_weight_;
    I* kept = lists_.data() + members.start;
    for (int64_t m = members.start; m < members.end(); ++m) {
      const I i = lists_[m], weight = weight_[i] = -weight_[i];
      if (weight == 0) continue;
      Node& node = nodes_[i];
      node.degree =
          I(std::min<int64_t>(int64_t(node.degree) + made.degree - weight, left_ - weight));
      enlist(i);
      *kept++ = i;
    }
    end_ = kept - lists_.data();
    made.length = I(end_ - made.begin);
    outside_[pivot] = made.length > 0;
    const double rows = double(made.degree) + double(own) / 2;
    multiplications_ += double(own) * rows * rows / 2;
    entries_ += double(own) * rows;
    height_ = std::max(height_, ++steps_[pivot]);
    for (I i = pivot; i >= 0; i = nodes_[i].part) perm_.push_back(i);
  }

  // Lets all neighbours of the pivot wait in its element, which takes the place of its others.
  // Their weights are negative meanwhile, as is its own.
  void gather(I pivot) {
    Node& node = nodes_[pivot];
    delist(node);
    // As many as its degree at most.
    if (const int64_t room = end_ + node.degree; room > int64_t(lists_.size())) {
      lists_.resize(room + room / 2);
    }
    pivot_weight_ = weight_[pivot];
    weight_[pivot] = -pivot_weight_;
    const int64_t begin = end_;
    I degree = 0;
    const auto take = [&](int64_t first, int64_t count) {
      for (int64_t k = first; k < first + count; ++k) {
        const I i = lists_[k], weight = weight_[i];
        if (weight <= 0) continue;
        weight_[i] = -weight;
        degree += weight;
        delist(nodes_[i]);
        lists_[end_++] = i;
      }
    };
    for (int64_t k = node.begin; k < node.begin + node.elements; ++k) {
      const I element = lists_[k];
      take(nodes_[element].begin, nodes_[element].length);
      absorb(element, pivot);
    }
    take(node.begin + node.elements, node.length - node.elements);
    node.begin = begin;
    node.length = I(end_ - begin);
    node.degree = degree;
  }

  // Takes a member's weight from what its elements have outside of the new one.
  void look_outside(I i) {
    const Node& node = nodes_[i];
    const I weight = -weight_[i];
    // No order is better for rows with a single neighbour, however long that one's list is.
    if (least_ > 1) looks_ += node.length;
    for (int64_t k = node.begin; k < node.begin + node.elements; ++k) {
      int64_t& outside = outside_[lists_[k]];
      if (outside == 0) continue;
      if (outside < turn_) outside = turn_ + nodes_[lists_[k]].degree;
      outside -= weight;
    }
  }

  // Takes out of a member's lists what the new element has, adds that, and bounds the degree by
  // what is outside of it.
  void shorten(I i, I pivot) {
    Node& node = nodes_[i];
    I* const list = lists_.data() + node.begin;
    I* end = list;
    int64_t outside = 0;
    uint64_t sum = 0;
    const auto keep = [&](I neighbour, int64_t weight) {
      outside += weight;
      sum += uint64_t(neighbour);
      *end++ = neighbour;
    };
    for (int64_t k = 0; k < node.elements; ++k) {
      const I element = list[k];
      if (outside_[element] > turn_) {
        keep(element, outside_[element] - turn_);
      } else if (outside_[element] != 0) {
        absorb(element, pivot);
      }
    }
    const int64_t elements = end - list;
    for (int64_t k = node.elements; k < node.length; ++k) {
      if (weight_[list[k]] > 0) keep(list[k], weight_[list[k]]);
    }
    if (end == list) {  // it can follow the pivot at once
      join(pivot, i);
      return;
    }
    node.degree = I(std::min<int64_t>(node.degree, outside));
    // The new element comes first. What it takes the place of has left room.
    *end = list[elements];
    list[elements] = list[0];
    list[0] = pivot;
    node.elements = I(elements + 1);
    node.length = I(end - list + 1);
    const I key = I(sum % equals_.size());
    if (equals_[key] < 0) keys_.push_back(key);
    node.next = std::exchange(equals_[key], i);
  }

  // Members with the same lists become one. They have the same key, by which they were put into
  // chains.
  void join_equals() {
    for (const I key : keys_) {
      for (I i = std::exchange(equals_[key], I(-1)); i >= 0; i = nodes_[i].next) {
        const Node& node = nodes_[i];
        if (node.next < 0) break;
        for (int64_t k = 1; k < node.length; ++k) outside_[lists_[node.begin + k]] = turn_;
        for (I before = i, other = node.next; other >= 0; other = nodes_[other].next) {
          if (is_marked(nodes_[other], node)) {
            join(i, other);
            nodes_[before].next = nodes_[other].next;
          } else {
            before = other;
          }
        }
        ++turn_;
      }
    }
    keys_.clear();
  }
  bool is_marked(const Node& other, const Node& node) const {
    if (other.length != node.length || other.elements != node.elements) return false;
    const I* const list = lists_.data() + other.begin;
    return std::all_of(list + 1, list + other.length, [&](I i) { return outside_[i] == turn_; });
  }

  Array<Node> nodes_;
  Array<I> weight_;
  // The weight that an element doesn't share with the new one, above `turn_`, if it has been looked
  // at in this turn; 0 once it is a part of another. Rows and elements with equal ones are marked.
  Array<int64_t> outside_;
  int64_t turn_ = 2;
  Array<I> first_, latest_;  // row of each degree
  Array<I> equals_, keys_;   // the first row with each key, and the keys that have one
  Array<I> lists_;
  int64_t end_;       // of the lists
  int64_t left_ = 0;  // the weight to eliminate
  I least_ = 0, pivot_weight_ = 0;
  Array<I> perm_, dense_;
  Array<I> steps_;  // the most on a way that ends with an element
  I height_ = 0;
  double multiplications_ = 0, entries_ = 0;
  int64_t looks_ = 0;  // at entries of lists
  double given_;       // rows and neighbours
};

}  // namespace dod::roz
