// The short reflectors that sweeps down a band leave: how they are kept, and products with all of
// them. Those of one step of many successive sweeps overlap, so they are applied together, as
// I + Y V^H.
#pragma once

#include <algorithm>
#include <memory>
#include <utility>

#include "core/blas/operations.hpp"
#include "core/service/buffer.hpp"
#include "src/lapack/reflectors.hpp"
#include "src/service/team.hpp"

namespace dod {

// A real reflector of length 1 would change nothing, a complex one makes its element real.
template <class T>
constexpr int64_t kShortest = kParts<T> == 2 ? 1 : 2;

// How many sweeps to apply together: products get faster with more, but then also multiply more of
// the zeros beside the vectors.
inline int64_t sweeps_together(int64_t width) { return std::clamp<int64_t>(width, 8, 32); }

// Reflectors of successive sweeps. Each sweep has one after the other, and begins one element
// later than the one before it; what is left at the end makes the last ones shorter.
template <class T>
struct ShortReflectors {
  int64_t offset;         // where their first element lies in what they are applied to
  int64_t order, sweeps;  // elements; sweeps that begin at these
  int64_t first, length;  // of each sweep's first reflector and of the others
  Operand<T> vectors;     // a sweep's vectors stand in one column, one below the other
  // By the element where a reflector begins: all factors, if `apart`, or those of first reflectors,
  // or none when null. The others stand where the vectors have their ones.
  const T* tau;
  bool apart = false;

  int64_t start(int64_t step) const { return step == 0 ? 0 : first + (step - 1) * length; }
  int64_t length_of(int64_t step) const { return step == 0 ? first : length; }
  int64_t steps() const {
    const int64_t last = order - kShortest<T>;
    return last < 0 ? 0 : last < first ? 1 : 2 + (last - first) / length;
  }

  // The reflectors of one step, and the elements that they touch.
  int64_t count(int64_t step) const {
    if (length_of(step) < kShortest<T>) return 0;
    return std::min(sweeps, order - kShortest<T> + 1 - start(step));
  }
  Range elements(int64_t step) const {
    return {start(step), std::min(length_of(step) + count(step) - 1, order - start(step))};
  }

  // One of them: its elements, its vector and its factor.
  Range place(int64_t step, int64_t sweep) const {
    const int64_t begin = start(step) + sweep;
    return {begin, std::min(length_of(step), order - begin)};
  }
  T element(Range place, int64_t sweep, int64_t i) const {
    return i == 0 && !apart ? T(1) : *vectors.at(place.start + i, sweep);
  }
  T factor(int64_t step, int64_t sweep) const {
    const int64_t begin = start(step) + sweep;
    return tau && (apart || step == 0) ? tau[begin] : *vectors.at(begin, sweep);
  }
  // Where there was nothing to reflect, all factors are zero.
  bool idle(int64_t step) const {
    int64_t sweep = 0;
    while (sweep < count(step) && factor(step, sweep) == T{}) ++sweep;
    return sweep >= count(step);
  }
};

// C = C Q or, with C on the right, C = Q^H C, where Q is the product of group(0), group(1) and so
// on, each of them ShortReflectors of as many sweeps as the first or fewer.
template <class T, class Group>
class SweepProduct {
 public:
  // Where C is the identity at first, much of it stays zero for long.
  SweepProduct(Side side, const Matrix<T>& c, bool identity, int64_t groups, const Group& group)
      : side_(side), c_(c), identity_(identity), groups_(groups), group_(group) {}

  void run() {
    double work = 0;
    int64_t steps = 0;
    for (int64_t g = 0; g < groups_; ++g) {
      const ShortReflectors<T> all = group_(g);
      steps += all.steps();
      widest_ = std::max(widest_, all.sweeps);
      longest_ =
          std::max(longest_, std::min(std::max(all.first, all.length) + all.sweeps - 1, all.order));
      work += double(all.steps()) * double(longest_) * double(widest_);
    }
    const int64_t vectors = count_vectors(side_, c_);
    if (steps == 0 || vectors <= 0) return;
    threads_ = threads_for({.multiplications = 2 * work * double(vectors) * kParts<T>});
    tile_ = std::clamp<int64_t>(vectors / threads_, 16, 128);

    // Enough of them at a time that threads seldom wait for each other.
    const int64_t together = std::min(steps, std::max<int64_t>(64, steps / 8));
    const int64_t room = widest_ * (2 * longest_ + widest_ + 1);
    blocks_ = allocate<Block>(together);
    reach_ = allocate<int64_t>(tiles());
    room_ = allocate<T>(together * room + vectors * widest_);
    if (!blocks_ || !reach_ || !room_) return run_without_memory();
    products_ = room_.get() + together * room;
    for (int64_t i = 0; i < tiles(); ++i) reach_[i] = identity_ ? tile(i).end() : c_.columns;

    int64_t count = 0;
    for_each_step([&](const ShortReflectors<T>& all, int64_t step) {
      std::construct_at(&blocks_[count], all, step, room_.get() + count * room);
      if (++count == together) apply(std::exchange(count, 0));
    });
    apply(count);
  }

 private:
  // The reflectors of one step as one.
  struct Block {
    Block(const ShortReflectors<T>& all, int64_t step, T* room)
        : all(all),
          step(step),
          count(all.count(step)),
          elements(all.elements(step)),
          v{room, elements.length, count, elements.length},
          y{room + count * elements.length, elements.length, count, elements.length} {}

    Range touched() const { return {all.offset + elements.start, elements.length}; }

    void form() const {
      const Matrix<T> factor{y.data + count * y.ld, count, count, count};
      T* const tau = factor.data + count * count;
      std::fill_n(v.data, v.rows * v.columns, T{});
      for (int64_t j = 0; j < count; ++j) {
        const Range place = all.place(step, j);
        for (int64_t i = 0; i < place.length; ++i) v(j + i, j) = all.element(place, j, i);
        tau[j] = all.factor(step, j);
      }
      // Only products of different vectors count, and ones before them add nothing to these.
      BlockReflector<T>{Direction::kForward, {v, Triangle::kLower, true}, v, factor}.form_factor(
          tau);
      std::copy_n(v.data, v.rows * v.columns, y.data);
      OneThread::trmm(Side::kRight, Triangle::kUpper, Diagonal::kStored, T(-1), factor, y);
    }

    ShortReflectors<T> all;
    int64_t step, count;
    Range elements;
    Matrix<T> v, y;
  };

  int64_t tiles() const { return (count_vectors(side_, c_) + tile_ - 1) / tile_; }
  Range tile(int64_t i) const {
    return {i * tile_, std::min(tile_, count_vectors(side_, c_) - i * tile_)};
  }

  // In the order in which they are applied: a sweep's later steps don't touch what its earlier
  // ones do, but meet the earlier steps of the sweeps after it.
  template <class Work>
  void for_each_step(const Work& work) const {
    for (int64_t g = 0; g < groups_; ++g) {
      const ShortReflectors<T> all = group_(g);
      for (int64_t step = all.steps() - 1; step >= 0; --step) {
        if (!all.idle(step)) work(all, step);
      }
    }
  }

  void apply(int64_t count) const {
    run_parts(count, threads_, [&](int64_t k) { blocks_[k].form(); });
    run_parts(tiles(), threads_, [&](int64_t i) {
      for (int64_t k = 0; k < count; ++k) apply(blocks_[k], i);
    });
  }

  void apply(const Block& block, int64_t i) const {
    const Range own = tile(i), touched = block.touched();
    const bool right = side_ == Side::kRight;
    if (right) {
      if (touched.start >= reach_[i]) return;
      reach_[i] = std::max(reach_[i], touched.end());
    }
    const Matrix<T> c = elements_of(side_, vectors_of(side_, c_, own), touched);
    const int64_t rows = right ? own.length : block.count;
    const Matrix<T> w{products_ + own.start * widest_, rows, right ? block.count : own.length,
                      rows};
    const Operand<T> v(block.v), y(block.y);
    OneThread::gemm(side_, T(1), right ? y : adjoint(y), c, T(0), w);
    OneThread::gemm(side_, T(1), right ? adjoint(v) : v, w, T(1), c);
  }

  // One reflector after the other, straight from where they are kept.
  void run_without_memory() const {
    const bool right = side_ == Side::kRight;
    const Conjugation<T> on_left(!right), on_right(right);
    const int64_t apart = right ? c_.ld : 1;
    run_parts(tiles(), threads_, [&](int64_t i) {
      const Range own = tile(i);
      for_each_step([&](const ShortReflectors<T>& all, int64_t step) {
        for (int64_t sweep = 0; sweep < all.count(step); ++sweep) {
          const Range place = all.place(step, sweep);
          const T tau = on_left(all.factor(step, sweep));
          for (int64_t k = own.start; k < own.end(); ++k) {
            const int64_t first = all.offset + place.start;
            T* const x = right ? c_.at(k, first) : c_.at(first, k);
            T sum{};
            for (int64_t e = 0; e < place.length; ++e) {
              sum += times(x[e * apart], on_left(all.element(place, sweep, e)));
            }
            sum = times(tau, sum);
            for (int64_t e = 0; e < place.length; ++e) {
              x[e * apart] -= times(sum, on_right(all.element(place, sweep, e)));
            }
          }
        }
      });
    });
  }

  Side side_;
  Matrix<T> c_;
  bool identity_;
  int64_t groups_;
  const Group& group_;
  int64_t widest_ = 0, longest_ = 0, tile_ = 1;
  int threads_ = 1;
  Buffer<Block> blocks_;
  Buffer<int64_t> reach_;  // the columns of each tile that may hold something
  Buffer<T> room_;
  T* products_ = nullptr;
};

// C may be the identity at first; Q then takes less work.
template <class T, class Group>
void multiply_by_sweeps(Side side, const Matrix<T>& c, int64_t groups, const Group& group,
                        bool identity = false) {
  SweepProduct<T, Group>(side, c, identity, groups, group).run();
}

}  // namespace dod
