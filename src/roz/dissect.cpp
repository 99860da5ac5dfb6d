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

// The top of the separator tree, while it grows.
class Tree {
 public:
  Tree(Part whole, const DissectionOptions& options)
      : request_(options), parts_(int64_t(2) << options.levels) {
    parts_[1].rest = std::move(whole);
  }

  int32_t grow(int levels, int threads) {
    threads = parts_[1].rest.size() <= kSmall ? 1 : request_.threads(threads);
    for (int depth = 0; depth < levels; ++depth) {
      const int64_t first = int64_t(1) << depth;
      each(first, threads, [&](int64_t i) { return cut(first + i); });
    }
    each(int64_t(parts_.size()), threads,
         [&](int64_t t) { return request_.order(parts_[t].rest); });
    return error_;
  }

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
  };

  template <class Work>
  void each(int64_t count, int threads, const Work& work) {
    run_parts(count, threads, [&](int64_t i) {
      if (error_ != kDone) return;
      int32_t error;
      try {
        error = work(i);
      } catch (const std::bad_alloc&) {
        error = kNoMemory;
      }
      if (error != kDone) error_ = error;
    });
  }

  // Leaves the separator in the node.
  int32_t cut(int64_t t) {
    Part& whole = parts_[t].rest;
    if (whole.neighbour.empty() || (t > 1 && whole.size() <= kSmall)) return kDone;
    const int32_t error = request_.cut(whole, parts_[2 * t].rest, parts_[2 * t + 1].rest);
    parts_[t].cut = error == kDone;
    return error;
  }

  Request request_;
  Array<Node> parts_;
  std::atomic<int32_t> error_{kDone};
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
  const int32_t error = tree.grow(options.levels, threads);
  Array<TreeNode> nodes(int64_t(2) << options.levels);
  if (error == kDone) tree.visit(1, order, nodes, [&](idx_t v) { order.push_back(v); });
  return error;
}

template <class I>
int32_t dissect(const Graph<I>& graph, const DissectionOptions& options, int threads,
                Dissection<I>& result, const Array<I>& rows) {
  const int64_t n = graph.size();
  if (!Metis::get().order) return kNotOrdered;
  Condensed<I> condensed(graph, options.dense, rows);
  if (!condensed.possible()) return kNotOrdered;
  Tree tree(std::move(condensed.part), options);
  const int levels = options.by_components ? 0 : options.levels;
  if (const int32_t error = tree.grow(levels, threads)) return error;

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
  constexpr double kWorthCutting = 3e4;
  // What the other order must leave of them if its tree is to be the better one for threads.
  constexpr double kAsGood = 0.8;
  // In a chain of steps with fewer entries each, threads would only wait for each other. One thread
  // alone doesn't mind.
  constexpr double kShortStep = 100, kEntriesForOneThread = 1e5;

  if (once && rows.empty() && work_as_given(graph) <= kQuickAsGiven) {
    perm.resize(graph.size());
    std::iota(perm.begin(), perm.end(), I(0));
    return kDone;
  }
  MinimumDegree<I> by_degree(graph, rows);
  perm = by_degree.order();
  const double most = once ? kWorthCutting * double(graph.size()) : kForOneThread;
  const bool is_chain = by_degree.entries() > kEntriesForOneThread &&
                        by_degree.entries() < kShortStep * double(by_degree.height());
  if (by_degree.multiplications() <= most && !is_chain) return kDone;
  Dissection<I> dissected;
  const int32_t error = dissect(graph, {}, threads, dissected, rows);
  if (error == kNotOrdered) return kDone;
  if (error == kDone &&
      (is_chain || work_of(graph, perm) > kAsGood * work_of(graph, dissected.perm))) {
    perm = std::move(dissected.perm);
  }
  return error;
}

#define INSTANTIATE(p, I)                                                                  \
  template int32_t dissect(const Graph<I>&, const DissectionOptions&, int, Dissection<I>&, \
                           const Array<I>&);                                               \
  template int32_t order(const Graph<I>&, bool once, int threads, Array<I>&, const Array<I>&);
DOD_ROZ_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace dod::roz
