// Front by front: up the trees with Q^T, and down again with R.
#include "src/sparse/qr_solve.hpp"

#include "core/blas/operations.hpp"
#include "src/service/team.hpp"

namespace dod::sparse {
namespace {

// Calls front(number, room) for all fronts, those below others first or last. Subtrees don't share
// rows or columns of their own, so that threads can take them side by side. room has the given
// number of elements. False without memory.
template <class T, class I, class Work>
bool each_front(const FrontTree<I>& tree, double bytes, int64_t elements, bool upwards,
                const Work& work) {
  const int threads = threads_for({.bytes = bytes});
  // One room for each thread; the extra element keeps the request above zero when a tree has no
  // fronts.
  const Buffer<T> rooms = allocate<T>(threads * elements + 1);
  if (!rooms) return false;
  const int64_t top = int64_t(tree.top.size());
  // Fronts follow those below them in number, so ascending order goes up and descending order goes
  // down. This runs outside the team and can use the first room.
  const auto from_top = [&] {
    for (int64_t i = 0; i < top; ++i) work(tree.top[upwards ? i : top - 1 - i], rooms.get());
  };
  // On the way down, the subtrees read what the fronts above them have solved, so the top has to
  // be finished first; on the way up it is the other way round.
  if (!upwards) from_top();
  run_team(threads, [&](Member me) {
    T* const room = rooms.get() + me.index * elements;
    for (size_t i; (i = me.next_part()) < tree.subtrees.size();) {
      const Range subtree = tree.subtrees[i];
      for (int64_t k = 0; k < subtree.length; ++k) {
        work(upwards ? subtree.start + k : subtree.end() - 1 - k, room);
      }
    }
  });
  if (upwards) from_top();
  return true;
}

// y = H y for the reflector of v, which begins with a 1 that isn't stored.
template <class T>
void reflect(int64_t below, const T* v, T tau, T* y) {
#pragma clang fp reassociate(on) contract(fast)
  // With v = (1, 2), tau = 0.4 and y = (1, 3), the sum is 7, times tau 2.8, and y becomes (-1.8,
  // -2.6), which is as long as before.
  T sum = y[0];
  for (int64_t i = 0; i < below; ++i) sum += v[i] * y[i + 1];
  sum *= tau;
  y[0] -= sum;
  for (int64_t i = 0; i < below; ++i) y[i + 1] -= v[i] * sum;
}

}  // namespace

// Each front gathers its rows from b, applies its reflectors, first to last, and puts the rows
// back in the same places. There the front above finds the ones that were left to it, so it must
// come later.
template <class T, class I>
bool QrSolver<T, I>::multiply_by_q(T* b) const {
  return each_front<T>(tree, double(factor.memory.bytes()), tree.most_rows, true,
                       [=, this](int64_t f, T* y) {
                         const FactoredFront<T, I>& front = factor.fronts[f];
                         for (int64_t i = 0; i < front.rows; ++i) y[i] = b[front.sources[i]];
                         const T* v = front.vectors;
                         for (int64_t i = 0; i < front.reflectors; ++i) {
                           // Reflector i begins at row i and stops before ends[i]. The vectors are
                           // packed without their leading 1: if ends[0] is 4, three elements are
                           // stored, and the next vector begins right behind them.
                           const int64_t below = front.ends[i] - i - 1;
                           reflect(below, v, front.tau[i], y + i);
                           v += below;
                         }
                         for (int64_t i = 0; i < front.rows; ++i) b[front.sources[i]] = y[i];
                       });
}

// Back substitution from the top down. A front only writes the columns of its own rows of R and
// only reads the others, so subtrees can share the columns of fronts above them.
template <class T, class I>
bool QrSolver<T, I>::solve(T* x) const {
  return each_front<T>(tree, double(factor.memory.bytes()), tree.most_columns, false,
                       [=, this](int64_t f, T* y) {
                         const FactoredFront<T, I>& front = factor.fronts[f];
                         const int64_t rank = front.rank, others = front.width - rank;
                         if (rank == 0) return;
                         for (int64_t j = 0; j < front.width; ++j) y[j] = x[front.columns[j]];
                         // R is stored by columns, with `rank` elements in each, so the part right
                         // of the triangle begins after rank * rank elements: at rank 2 and width
                         // 5, at element 4 of 10.
                         Kernels<T>::gemv('N', rank, others, T(-1), front.r + rank * rank, rank,
                                          y + rank, 1, T(1), y, 1);
                         Kernels<T>::trsv('U', 'N', 'N', rank, front.r, rank, y, 1);
                         for (int64_t i = 0; i < rank; ++i) x[front.columns[i]] = y[i];
                       });
}

// Here the fronts go up, and each subtracts from columns that belong to fronts above. Subtrees
// could collide there, so the threads share out the vectors instead, and each part goes through
// all fronts in order.
template <class T, class I>
bool QrSolver<T, I>::solve_transposed(const dod::Matrix<T>& x) const {
  constexpr int64_t kTogether = 32;  // enough for fast products
  const int threads = threads_for({.bytes = double(factor.memory.bytes()) * double(x.columns)});
  // At most 32 vectors to a part, but enough parts for all threads: 100 vectors make 4 parts for 2
  // threads and 8 parts for 8.
  const int64_t parts =
      std::max((x.columns + kTogether - 1) / kTogether, std::min<int64_t>(threads, x.columns));
  const Buffer<T> rooms = allocate<T>(x.columns * tree.most_columns + 1);
  if (!rooms) return false;
  run_parts(parts, threads, [&](int64_t part) {
    const Range some = balanced_range(x.columns, part, parts);
    const dod::Matrix<T> to = x.columns_of(some);
    for (const FactoredFront<T, I>& front : factor.fronts) {
      const int64_t rank = front.rank, width = front.width;
      if (rank == 0) continue;
      // The room is found by the part's first vector, not by the thread, so that no two parts
      // overlap.
      const dod::Matrix<T> r{front.r, rank, width, rank},
          y{rooms.get() + some.start * tree.most_columns, width, some.length, width};
      for (int64_t k = 0; k < y.columns; ++k) {
        for (int64_t j = 0; j < width; ++j) y(j, k) = to(front.columns[j], k);
      }
      const Range own{0, rank}, others{rank, width - rank};
      // First the triangle gives the final values of the front's own columns, and then their share
      // is taken from the others. The second step needs the result of the first.
      OneThread::trsm(Side::kLeft, Triangle::kUpper, Diagonal::kStored, T(1),
                      transposed(r.columns_of(own)), y.rows_of(own));
      OneThread::gemm(T(-1), transposed(r.columns_of(others)), y.rows_of(own), T(1),
                      y.rows_of(others));
      // All columns go back, unlike in solve: the fronts above continue with the reduced values.
      for (int64_t k = 0; k < y.columns; ++k) {
        for (int64_t j = 0; j < width; ++j) to(front.columns[j], k) = y(j, k);
      }
    }
  });
  return true;
}

template struct QrSolver<float, int32_t>;
template struct QrSolver<double, int32_t>;
template struct QrSolver<float, int64_t>;
template struct QrSolver<double, int64_t>;

}  // namespace dod::sparse
