// The order in which rows are eliminated, which all processes find together.
//
// The first process of a group cuts its part of the graph in two, keeps one half for the first half
// of the group, and gives the other away. In the end each process has a part of its own.
#include <optional>
#include <span>

#include "core/roz/degree.hpp"
#include "src/cpds/solver.hpp"
#include "src/roz/dissect.hpp"

namespace dod::cpds {
namespace {

template <class I>
class SharedDissection {
 public:
  // Process 0 has the whole.
  SharedDissection(Solver<I>& solver, roz::Part whole)
      : solver_(solver),
        all_(solver.everybody()),
        part_(std::move(whole)),
        group_{0, all_.size()} {}

  int32_t run() {
    int32_t error = roz::kDone;
    for (int largest = all_.size(); largest > 1; largest -= largest / 2) {
      if (error == roz::kDone) error = halve();
    }
    if (error != roz::kDone) return error;
    return together(solver_, [&] {
      const roz::DissectionOptions usual;
      lengths_.assign(all_.size() * kMostPieces, 0);
      Array<idx_t> own;
      const int32_t error = dissect_part(
          std::move(part_), {.levels = std::max(usual.levels - halvings_, 0)}, thread_count(), own);
      pieces_.push_back(std::move(own));
      for (size_t k = 0; k < pieces_.size(); ++k) {
        const Array<idx_t>& piece = pieces_[pieces_.size() - 1 - k];
        lengths_[all_.rank() * kMostPieces + k] = int64_t(piece.size());
        order_.insert(order_.end(), piece.begin(), piece.end());
      }
      return error;
    });
  }

  // Calls vertex(v) on process 0 for all of them in their order.
  template <class Vertex>
  int32_t collect(const Vertex& vertex) {
    Shares<idx_t> shares;
    const int32_t error = gather_shares(solver_, order_, shares);
    if (error != roz::kDone) return error;
    all_.sum(lengths_.data(), int64_t(lengths_.size()));
    if (all_.first()) visit({0, all_.size()}, shares, vertex);
    return error;
  }

 private:
  static constexpr int kMostPieces = 33;  // a process's part, and what separates halves

  // One step on all processes; those whose group is a single one have nothing to do.
  int32_t halve() {
    const bool shares = group_.size > 1;
    const Group second = group_.half(1);
    const bool gives = shares && all_.rank() == group_.first;
    const bool takes = shares && all_.rank() == second.first;
    roz::Part other;
    int32_t error = together(solver_, [&]() -> int32_t {
      if (!gives) return roz::kDone;
      roz::Part own;
      const int32_t error = cut_part(part_, own, other);
      pieces_.push_back(std::move(part_.vertex));
      part_ = std::move(own);
      return error;
    });
    if (error != roz::kDone) return error;
    int64_t sizes[] = {int64_t(other.start.size()), int64_t(other.neighbour.size()), other.size()};
    const auto exchange = [&](auto*... arrays) {
      Message messages[] = {
          gives ? sent_to(second.first, arrays->data(), int64_t(arrays->size()))
                : received_from(group_.first, arrays->data(), int64_t(arrays->size()))...};
      if (!gives && !takes) return;
      all_.start(messages, sizeof...(arrays));
      all_.finish(messages, sizeof...(arrays));
    };
    std::span<int64_t> all_sizes(sizes);
    exchange(&all_sizes);
    error = together(solver_, [&] {
      if (!takes) return roz::kDone;
      part_.start.resize(sizes[0]);
      part_.neighbour.resize(sizes[1]);
      part_.weight.resize(sizes[2]);
      part_.vertex.resize(sizes[2]);
      return roz::kDone;
    });
    if (error != roz::kDone) return error;
    roz::Part& moved = gives ? other : part_;
    exchange(&moved.start, &moved.neighbour, &moved.weight, &moved.vertex);
    if (!shares) return error;
    ++halvings_;
    group_ = group_.half(second.has(all_.rank()));
    return error;
  }

  // What separates two halves comes behind them. Returns how many pieces the first process of the
  // group has left there.
  template <class Vertex>
  int visit(const Group& group, Shares<idx_t>& shares, const Vertex& vertex) {
    int piece = 0;
    if (group.size > 1) {
      piece = visit(group.half(0), shares, vertex);
      visit(group.half(1), shares, vertex);
    }
    int64_t& next = shares.start[group.first];
    const int64_t end = next + lengths_[group.first * kMostPieces + piece];
    for (; next < end; ++next) vertex(shares.index[next]);
    return piece + 1;
  }

  Solver<I>& solver_;
  const Communicator& all_;
  roz::Part part_;
  Group group_;
  int halvings_ = 0;
  Array<Array<idx_t>> pieces_;  // what separates the halves of its groups, the largest first
  Array<idx_t> order_;          // its pieces, and their lengths
  Array<int64_t> lengths_;
};

}  // namespace

template <class I>
int32_t order_rows(Solver<I>& solver, const roz::Graph<I>& graph, Array<I>& perm) {
  const Communicator& all = solver.everybody();
  char is_small = 0;
  int32_t error = together(solver, [&] {
    if (!all.first() || solver.type->factorization != roz::Factorization::kCholesky) {
      return roz::kDone;
    }
    roz::MinimumDegree<I> by_degree(graph);
    const auto is_large = [&] { return by_degree.multiplications() > roz::kForOneThread; };
    is_small = by_degree.run([&] { return is_large() || by_degree.is_slow(); }) && !is_large();
    if (is_small) perm = by_degree.order();
    return roz::kDone;
  });
  all.broadcast(&is_small, 1);
  if (error != roz::kDone || is_small) return error;
  std::optional<roz::Condensed<I>> condensed;
  roz::Part whole;
  error = together(solver, [&] {
    if (!all.first()) return roz::kDone;
    perm.clear();
    perm.reserve(graph.size());
    condensed.emplace(graph, 0, Array<I>());
    whole = std::move(condensed->part);
    return condensed->possible() ? roz::kDone : roz::kNotOrdered;
  });
  if (error != roz::kDone) return error;
  SharedDissection<I> dissection(solver, std::move(whole));
  error = dissection.run();
  if (error == roz::kDone) {
    error = dissection.collect([&](idx_t vertex) { condensed->expand(vertex, perm); });
  }
  if (error == roz::kDone && all.first()) condensed->finish(perm);
  return error;
}

#define INSTANTIATE(p, I) template int32_t order_rows(Solver<I>&, const roz::Graph<I>&, Array<I>&);
DOD_ROZ_FOR_EACH_WIDTH(INSTANTIATE)

}  // namespace dod::cpds
