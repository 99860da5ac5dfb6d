#include "src/roz/dissect.hpp"

#include <pthread.h>

#include <atomic>
#include <mutex>
#include <numeric>

#include "core/roz/degree.hpp"
#include "core/roz/tree.hpp"
#include "src/roz/context.hpp"
#include "src/roz/metis.hpp"
#include "src/service/team.hpp"

namespace dod::roz {
namespace {

int32_t error_of(int status) {
  return status == METIS_OK ? kDone : status == METIS_ERROR_MEMORY ? kNoMemory : kNotOrdered;
}

constexpr int64_t kSmall = 200;  // vertices that aren't worth cutting or more threads

// A process is forked before METIS is called or after that: the other METIS uses the C library's
// random numbers, whose lock would stay locked in the child.
constinit std::mutex one_at_a_time;
__attribute__((constructor)) void watch_forks() {
  const auto go_on = [] { one_at_a_time.unlock(); };
  pthread_atfork([] { one_at_a_time.lock(); }, go_on, go_on);
}

// What METIS is asked to do. If others use it too, only one thread may call it at a time.
class Request {
 public:
  explicit Request(const DissectionOptions& options) : lock_(one_at_a_time, std::defer_lock) {
    std::fill_n(options_, METIS_NOPTIONS, -1);  // as METIS likes it
    options_[METIS_OPTION_SEED] = 1;
    options_[METIS_OPTION_COMPRESS] = 0;
    options_[METIS_OPTION_CCORDER] = options.by_components;
    options_[METIS_OPTION_NSEPS] = idx_t(options.trials);
    if (Metis::get().shared) lock_.lock();
  }

  int threads(int wanted) const { return lock_.owns_lock() ? 1 : wanted; }

  // Finds the side of each vertex, 2 for the separator. METIS takes long to make a large graph
  // small; so neighbours are joined first, and it only has to improve what the smaller graph gives.
  int separate(Part& part, Array<idx_t>& side) {
    constexpr int64_t kLarge = 20'000;
    const idx_t n = idx_t(part.size());
    if (n > kLarge) {
      Array<idx_t> place;
      Part joined = join_neighbours(part, place);
      if (joined.size() < n - n / 4) {  // else most have no neighbour of their own
        Array<idx_t> side_of(joined.size()), fixed(n, idx_t(-1));
        if (const int status = separate(joined, side_of); status != METIS_OK) return status;
        for (idx_t v = 0; v < n; ++v) side[v] = side_of[place[v]];
        return Metis::get().refine(n, part.start.data(), part.neighbour.data(), part.weight.data(),
                                   fixed.data(), side.data());
      }
    }
    return Metis::get().separate(n, part.start.data(), part.neighbour.data(), part.weight.data(),
                                 options_, side.data());
  }

  // Takes two parts out of a whole, and leaves there what separates them.
  int32_t cut(Part& whole, Part& left, Part& right) {
    Array<idx_t> side(whole.size());
    if (const int status = separate(whole, side); status != METIS_OK) return error_of(status);
    const auto take = [&](idx_t which) {
      Part part = part_of(whole, [&](int64_t v) { return side[v] == which; });
      for (idx_t& v : part.vertex) {
        part.weight.push_back(whole.weight[v]);
        v = whole.vertex[v];
      }
      return part;
    };
    left = take(0);
    right = take(1);
    whole = take(2);
    whole.neighbour.clear();  // its order doesn't matter
    return kDone;
  }

  // Leaves only the vertices, in their order.
  int32_t order(Part& part) {
    const int64_t n = part.size();
    if (part.neighbour.empty()) return kDone;
    Array<idx_t> order(n), place(n);
    const int status = Metis::get().order(idx_t(n), part.start.data(), part.neighbour.data(),
                                          part.weight.data(), options_, order.data(), place.data());
    if (status != METIS_OK) return error_of(status);
    for (idx_t& v : order) v = part.vertex[v];
    part = {};
    part.vertex = std::move(order);
    return kDone;
  }

 private:
  std::unique_lock<std::mutex> lock_;
  idx_t options_[METIS_NOPTIONS];
};

// Leaves only the vertices of a part, in an order by minimum degree.
int32_t order_by_degree(Part& part) {
  if (part.neighbour.empty()) return kDone;
  const Graph<idx_t> graph{Array<int64_t>(part.start.begin(), part.start.end()),
                           std::move(part.neighbour)};
  Array<idx_t> order = MinimumDegree<idx_t>(graph, part.weight).order();
  for (idx_t& v : order) v = part.vertex[v];
  part = {};
  part.vertex = std::move(order);
  return kDone;
}

// The top of the separator tree, while it grows.
class Tree {
 public:
  Tree(Part whole, const DissectionOptions& options)
      : request_(options), by_degree_(options.by_degree), parts_(int64_t(2) << options.levels) {
    parts_[1].rest = std::move(whole);
  }

  // One thread begins with `beside`, which may find out that the tree isn't needed.
  int32_t grow(int levels, int threads, const Beside& beside) {
    threads = parts_[1].rest.size() <= kSmall ? 1 : request_.threads(threads);
    const int64_t first_uncut = int64_t(1) << levels;
    run_parts(int64_t(parts_.size()), threads, [&](int64_t t) {
      // Who cuts the whole has begun already, and so on.
      if (t > 1) spin_until([&] { return parts_[t / 2].done.load(std::memory_order_acquire); });
      try {
        if (t == 0) {
          needless_ = beside && beside();
        } else if (error_ == kDone && !needless_) {
          int32_t error = t < first_uncut ? cut(t) : kDone;
          if (error == kDone && !parts_[t].cut) error = order(parts_[t].rest);
          if (error != kDone) error_ = error;
        }
      } catch (const std::bad_alloc&) {
        error_ = kNoMemory;
      }
      parts_[t].done.store(true, std::memory_order_release);
    });
    return error_;
  }
  bool needless() const { return needless_; }

  // Calls vertex(v) for the vertices in their order, and fills the nodes with how many rows came
  // by.
  template <class I, class Vertex>
  void visit(int64_t t, const Array<I>& perm, Array<TreeNode>& nodes, const Vertex& vertex) const {
    TreeNode& node = nodes[t];
    node.first = int64_t(perm.size());
    node.cut = parts_[t].cut;
    if (node.cut) {
      visit(2 * t, perm, nodes, vertex);
      visit(2 * t + 1, perm, nodes, vertex);
    }
    const int64_t before = int64_t(perm.size());
    for (const idx_t v : parts_[t].rest.vertex) vertex(v);
    node.size = int64_t(perm.size()) - node.first;
    node.separator = node.cut ? int64_t(perm.size()) - before : 0;
  }

 private:
  struct Node {
    Part rest;  // what no node below has
    bool cut = false;
    std::atomic<bool> done{false};
  };

  int32_t order(Part& part) { return by_degree_ ? order_by_degree(part) : request_.order(part); }

  // Leaves the separator in the node.
  int32_t cut(int64_t t) {
    Part& whole = parts_[t].rest;
    if (whole.neighbour.empty() || (t > 1 && whole.size() <= kSmall)) return kDone;
    const int32_t error = request_.cut(whole, parts_[2 * t].rest, parts_[2 * t + 1].rest);
    parts_[t].cut = error == kDone;
    return error;
  }

  Request request_;
  const bool by_degree_;
  Array<Node> parts_;
  std::atomic<int32_t> error_{kDone};
  std::atomic<bool> needless_{false};
};

// What a factorization in this order takes.
template <class I>
double work_of(const Graph<I>& graph, Array<I> perm) {
  Array<I> place = inverse(perm), parent = elimination_tree(graph, perm, place);
  reorder(postorder(parent), perm, place, parent);
  double work = 0;
  for (const I height : column_counts(graph, perm, place, parent)) {
    work += double(height) * double(height);
  }
  return work;
}

// The most multiplications that a Cholesky factorization takes with the rows as they stand: each
// row of the factor begins with its first neighbour at the earliest.
template <class I>
double work_as_given(const Graph<I>& graph) {
  double work = 0;
  for (int64_t i = 0; i < graph.size(); ++i) {
    int64_t first = i;
    for (int64_t e = graph.start[i]; e < graph.start[i + 1]; ++e) {
      first = std::min<int64_t>(first, graph.neighbour[e]);
    }
    work += double(i - first) * double(i - first) / 2;
  }
  return work;
}

// Whether very many rows are near the one with the most neighbours, unlike in a plane.
template <class I>
bool is_thick(const Graph<I>& graph) {
  constexpr int64_t kMany = 10'000, kNear = 35;
  I first = 0;
  const auto degree = [&](int64_t row) { return graph.start[row + 1] - graph.start[row]; };
  for (int64_t row = 0; row < graph.size(); ++row) {
    if (degree(row) > degree(first)) first = I(row);
  }
  Array<char> seen(graph.size(), 0);
  Array<I> reached{first};
  seen[first] = 1;
  int64_t i = 0;
  for (int64_t distance = 0; distance < kNear && int64_t(reached.size()) < kMany; ++distance) {
    for (const int64_t end = int64_t(reached.size()); i < end; ++i) {
      for (int64_t e = graph.start[reached[i]]; e < graph.start[reached[i] + 1]; ++e) {
        if (!std::exchange(seen[graph.neighbour[e]], 1)) reached.push_back(graph.neighbour[e]);
      }
    }
  }
  return int64_t(reached.size()) >= kMany;
}

}  // namespace

int32_t cut_part(Part& whole, Part& left, Part& right) {
  if (!Metis::get().order) return kNotOrdered;
  if (whole.neighbour.empty() || whole.size() <= kSmall) {
    left = std::exchange(whole, {});
    return kDone;
  }
  return Request({}).cut(whole, left, right);
}

int32_t dissect_part(Part part, DissectionOptions options, int threads, Array<idx_t>& order) {
  if (!Metis::get().order) return kNotOrdered;
  if (part.size() <= kSmall) options.levels = 0;
  Tree tree(std::move(part), options);
  const int32_t error = tree.grow(options.levels, threads, {});
  Array<TreeNode> nodes(int64_t(2) << options.levels);
  if (error == kDone) tree.visit(1, order, nodes, [&](idx_t v) { order.push_back(v); });
  return error;
}

template <class I>
int32_t dissect(const Graph<I>& graph, const DissectionOptions& options, int threads,
                Dissection<I>& result, const Array<I>& rows, const Beside& beside) {
  const int64_t n = graph.size();
  if (!Metis::get().order) return kNotOrdered;
  Condensed<I> condensed(graph, options.dense, rows);
  if (!condensed.possible()) return kNotOrdered;
  Tree tree(std::move(condensed.part), options);
  const int levels = options.by_components ? 0 : options.levels;
  if (const int32_t error = tree.grow(levels, threads, beside)) return error;
  if (tree.needless()) return kDone;

  result.perm.clear();
  result.perm.reserve(n);
  result.tree.assign(int64_t(2) << options.levels, {});
  tree.visit(1, result.perm, result.tree,
             [&](int64_t vertex) { condensed.expand(vertex, result.perm); });
  condensed.finish(result.perm);
  TreeNode& root = result.tree[1];
  const int64_t added = n - root.size;
  root.size += added;
  if (root.cut) root.separator += added;
  return kDone;
}

template <class I>
int32_t order(const Graph<I>& graph, bool once, int threads, Array<I>& perm, const Array<I>& rows) {
  // So many multiplications at most take less time than to look for an order that spares some, and
  // a kept factor with their zeros solves as fast.
  constexpr double kQuickAsGiven = 3e4;
  // Multiplications for each row from which a dissection spares one factorization more time than it
  // takes.
  constexpr double kWorthCutting = 1e5;
  // What the other order must leave of them if its tree is to be the better one for threads. Only
  // in networks, whose rows have few neighbours, can it leave so little.
  constexpr double kAsGood = 0.8, kFewNeighbours = 16;
  // Where the steps that follow each other have fewer entries each, one thread takes them all. That
  // is slower if there are many, and a factor is kept.
  constexpr double kShortStep = 1000, kEntriesForOneThread = 2e5;
  // Looks at each row and neighbour from which this order may take as long as a dissection.
  constexpr double kManyLooks = 40;
  // In so many rows one looks at the graph first.
  constexpr double kMany = 2e4;
  // The rows of a part that isn't cut any more.
  constexpr double kPart = 250;

  if (once && rows.empty() && work_as_given(graph) <= kQuickAsGiven) {
    perm.resize(graph.size());
    std::iota(perm.begin(), perm.end(), I(0));
    return kDone;
  }
  const double n = double(graph.size()), most = once ? kWorthCutting * n : kForOneThread;
  MinimumDegree<I> by_degree(graph, rows);
  const auto is_chain = [&] {
    return !once && by_degree.entries() > kEntriesForOneThread &&
           by_degree.entries() < kShortStep * double(by_degree.height());
  };
  const auto takes_long = [&] { return by_degree.multiplications() > most || is_chain(); };
  // Mostly this shows early. Then the other threads already dissect the graph while one goes on
  // with this order, as long as it may be chosen. A thick graph can be a tree, too, where a row has
  // one neighbour when its turn comes.
  const bool small = n < kMany, thick = !small && is_thick(graph),
             may_be_better =
                 (small || thick) && double(graph.neighbour.size()) < kFewNeighbours * n;
  const auto promises_much = [&] {
    return by_degree.expected_multiplications() > most || (once && thick && by_degree.degree() > 2);
  };
  const auto looks_often = [&] { return by_degree.looks() > kManyLooks; };
  if (by_degree.run([&] { return takes_long() || promises_much() || looks_often(); })) {
    perm = by_degree.order();
    if (!takes_long()) return kDone;
  }
  double work = std::numeric_limits<double>::infinity();
  const auto finish = [&] {
    const auto is_vain = [&] { return (takes_long() && !may_be_better) || by_degree.is_slow(); };
    if (!by_degree.run(is_vain)) return false;
    if (perm.empty()) perm = by_degree.order();
    if (may_be_better && !is_chain()) work = work_of(graph, perm);
    return !takes_long();
  };
  const DissectionOptions options{.levels = std::max(int(std::log2(n / kPart)), 0),
                                  .by_degree = true};
  Dissection<I> dissected;
  const int32_t error = dissect(graph, options, threads, dissected, rows, finish);
  if (error == kNotOrdered) {
    if (perm.empty()) perm = by_degree.order();
    return kDone;
  }
  if (error != kDone || dissected.perm.empty()) return error;
  if (std::isinf(work) || work > kAsGood * work_of(graph, dissected.perm)) {
    perm = std::move(dissected.perm);
  }
  return kDone;
}

#define INSTANTIATE(p, I)                                                                  \
  template int32_t dissect(const Graph<I>&, const DissectionOptions&, int, Dissection<I>&, \
                           const Array<I>&, const Beside&);                                \
  template int32_t order(const Graph<I>&, bool once, int threads, Array<I>&, const Array<I>&);
DOD_ROZ_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace dod::roz
