// Many sequences of plane rotations on a large matrix: gathered into small unitary matrices, which
// products apply to the vectors of every thread.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

#include "core/blas/operations.hpp"
#include "core/lapack/kernels.hpp"
#include "core/lapack/rotate.hpp"
#include "core/service/buffer.hpp"
#include "src/service/team.hpp"

namespace dod {

template <class T>
void set_identity(const Matrix<T>& x) {
  Lapack<T>::laset('A', x.rows, x.columns, T{}, T(1), x.data, x.ld);
}

// Rotations that an algorithm makes itself, for several sequences.
template <class T>
class RotationStore {
 public:
  // Null when memory is short.
  RotationStore(int64_t planes, int64_t sequences)
      : planes_(planes),
        c_(allocate<Real<T>>(planes * sequences)),
        s_(allocate<T>(planes * sequences)) {}
  explicit operator bool() const { return c_ && s_; }

  // Turns (f, g) to (r, 0), with the rotation for a plane of a sequence.
  void make(int64_t sequence, int64_t plane, T& f, T& g) {
    const int64_t at = sequence * planes_ + plane;
    T r;
    Lapack<T>::lartg(f, g, &c_[at], &s_[at], &r);
    f = r;
    g = T{};
  }

  // Some of a sequence's rotations. Those that turn columns clear the first one's element with the
  // second one's, which takes the other sign.
  RotationSequence<T> get(int64_t sequence, Range planes, bool ascending, bool for_columns) const {
    const int64_t at = sequence * planes_;
    return {planes, ascending, c_.get() + at, s_.get() + at, for_columns};
  }

 private:
  int64_t planes_;
  Buffer<Real<T>> c_;
  Buffer<T> s_;
};

// Calls work(some) for the vectors of x, a few at a time.
template <class T, class Work>
void each_few_vectors(Side side, const Matrix<T>& x, int64_t few, Work work) {
  for (int64_t start = 0, count = count_vectors(side, x); start < count; start += few) {
    work(vectors_of(side, x, {start, std::min(few, count - start)}));
  }
}

// So many vectors stay in the cache together with a small unitary matrix.
constexpr int64_t kVectorsAtOnce = 192;

// x times a unitary matrix, or its adjoint times x. room takes as many elements as the order times
// kVectorsAtOnce.
template <class T>
void multiply_unitary(Side side, const Matrix<T>& unitary, const Matrix<T>& x, T* room) {
  each_few_vectors(side, x, kVectorsAtOnce, [&](const Matrix<T>& some) {
    const Matrix<T> copy{room, some.rows, some.columns, some.rows};
    for (int64_t j = 0; j < some.columns; ++j) {
      std::copy_n(some.at(0, j), some.rows, copy.at(0, j));
    }
    OneThread::gemm(side, T(1),
                    Operand<T>(unitary, side == Side::kLeft ? kAdjoint<T> : Operation::kPlain),
                    copy, T(0), some);
  });
}

// Up to kMost sequences of one direction as a product of small matrices. A matrix has the rotations
// for which the places of plane and sequence add up to one of kMost numbers in a row. By these sums
// every element sees its rotations in their order.
template <class T>
class GatheredRotations {
 public:
  static constexpr int64_t kMost = 32, kOrder = 2 * kMost;

  // For vectors of so many elements, at least 2. Null when memory is short.
  explicit GatheredRotations(int64_t length)
      : length_(length),
        count_((length + kMost - 3) / kMost + 1),
        matrices_(allocate<T>(count_ * kOrder * kOrder)),
        elements_(allocate<Range>(count_)) {}
  explicit operator bool() const { return matrices_ && elements_; }

  int64_t count() const { return count_; }

  // Makes a matrix out of sequence(k) for each k below `sequences`.
  template <class SequenceOf>
  void gather(int64_t index, int64_t sequences, SequenceOf sequence) {
    int64_t first = length_, end = 0;
    const auto each_part = [&](auto use) {
      for (int64_t k = 0; k < sequences; ++k) {
        const RotationSequence<T> part = part_of(index, k, sequence(k));
        if (part.planes.length > 0 || part.factor != T(1)) use(part);
      }
    };
    each_part([&](const RotationSequence<T>& part) {
      if (part.planes.length > 0) {
        first = std::min(first, part.planes.start);
        end = std::max(end, part.planes.end() + 1);
      }
      if (part.factor != T(1)) {
        first = std::min(first, part.scaled);
        end = std::max(end, part.scaled + 1);
      }
    });
    elements_[index] = {first, std::max<int64_t>(0, end - first)};
    const Matrix<T> unitary = matrix(index);
    set_identity(unitary);
    each_part([&](const RotationSequence<T>& part) {
      turn(Side::kRight, part.seen_from(first), unitary);
    });
  }

  // To a few vectors, which stay in the cache from one matrix to the next.
  void apply(Side side, const Matrix<T>& x, T* room) const {
    for (int64_t i = 0; i < count_; ++i) {
      if (elements_[i].length > 0) {
        multiply_unitary(side, matrix(i), elements_of(side, x, elements_[i]), room);
      }
    }
  }

 private:
  Matrix<T> matrix(int64_t index) const {
    const int64_t order = elements_[index].length;
    return {matrices_.get() + index * kOrder * kOrder, order, order, kOrder};
  }

  // What a matrix has of sequence k.
  RotationSequence<T> part_of(int64_t index, int64_t k, const RotationSequence<T>& whole) const {
    // Places are those of an ascending sequence; a descending one begins at the other end.
    const int64_t start = index * kMost - k;
    RotationSequence<T> part =
        whole.within({whole.ascending ? start : length_ - 1 - start - kMost, kMost});
    const int64_t scaled = whole.ascending ? whole.scaled : length_ - 1 - whole.scaled;
    // The factor comes after the sequence before and ahead of this one.
    const int64_t place = std::max<int64_t>(0, scaled - 1);
    if (place < start || place >= start + kMost) part.factor = T(1);
    return part;
  }

  int64_t length_, count_;
  Buffer<T> matrices_;
  Buffer<Range> elements_;
};

// The same as turn_all() by products. False, with nothing done, when memory is short.
template <class T, class SequenceOf>
bool turn_gathered(Side side, int64_t count, SequenceOf sequence, const Matrix<T>& x, int threads) {
  GatheredRotations<T> gathered(count_vectors(other(side), x));
  constexpr int64_t kRoom = gathered.kOrder * kVectorsAtOnce;
  const Buffer<T> rooms = allocate<T>(threads * kRoom);
  if (!gathered || !rooms) return false;
  const int64_t vectors = count_vectors(side, x);
  run_team(threads, [&](Member me) {
    // Who is late takes fewer.
    const int64_t few = std::clamp<int64_t>(vectors / (3 * me.size), 32, kVectorsAtOnce);
    for (int64_t start = 0; start < count; start += gathered.kMost) {
      const auto next = [&](int64_t k) { return sequence(start + k); };
      for (int64_t i; (i = me.next_part()) < gathered.count();) {
        gathered.gather(i, std::min(gathered.kMost, count - start), next);
      }
      me.meet();
      for (int64_t first; (first = me.next_part() * few) < vectors;) {
        gathered.apply(side, vectors_of(side, x, {first, std::min(few, vectors - first)}),
                       rooms.get() + me.index * kRoom);
      }
      me.meet();
    }
  });
  return true;
}

// Applies sequence(k) for each k below count, one after the other, to the columns of x, or their
// adjoints to the rows. All of them have one direction.
template <class T, class SequenceOf>
void turn_all(Side side, int64_t count, SequenceOf sequence, const Matrix<T>& x,
              int most_threads = std::numeric_limits<int>::max()) {
  const int64_t vectors = count_vectors(side, x), length = count_vectors(other(side), x);
  if (count <= 0 || vectors <= 0 || length < 1) return;
  const Cost cost{.multiplications =
                      4.0 * kParts<T> * double(count) * double(length) * double(vectors)};
  const int threads = std::min(most_threads, threads_for(cost));
  // Few sequences or vectors are done before the products would be set up.
  if (count >= 8 && vectors >= 32 && length >= 2 &&
      turn_gathered(side, count, sequence, x, threads)) {
    return;
  }
  run_team(threads, [&](Member me) {
    const Matrix<T> mine = vectors_of(side, x, me.share(vectors, 8));
    each_few_vectors(side, mine, 64, [&](const Matrix<T>& some) {
      for (int64_t k = 0; k < count; ++k) turn(side, sequence(k), some);
    });
  });
}

// What the reductions of a matrix pair keep for Q and Z: step k has the rotations of its planes, a
// column of each array, those of the left for Q and those of the right for Z.
template <class T>
struct StoredRotations {
  int64_t order;
  const int64_t *first, *last;  // columns, from 1, that a step turns
  const Real<T>*left_c, *right_c;
  const T *left_s, *right_s;
  T* z_scale;  // of column `last`, before the rotations
  bool ascending;

  RotationSequence<T> left(int64_t k) const {
    return {planes(k), ascending, left_c + k * order, left_s + k * order};
  }
  RotationSequence<T> right(int64_t k) const {
    return {planes(k), ascending,   right_c + k * order, right_s + k * order,
            true,      last[k] - 1, z_scale[k]};
  }

 private:
  Range planes(int64_t k) const { return {first[k] - 1, last[k] - first[k]}; }
};

// Applies count steps to Q and Z, where these are wanted, and forgets them.
template <class T>
void apply_stored(int64_t& count, const StoredRotations<T>& stored, bool wantq, const Matrix<T>& q,
                  bool wantz, const Matrix<T>& z) {
  const auto left = [&](int64_t k) { return stored.left(k); };
  const auto right = [&](int64_t k) { return stored.right(k); };
  if (wantq) turn_all(Side::kRight, count, left, q);
  if (wantz) turn_all(Side::kRight, count, right, z);
  std::fill_n(stored.z_scale, std::max<int64_t>(0, count), T(1));
  count = 0;
}

}  // namespace dod
