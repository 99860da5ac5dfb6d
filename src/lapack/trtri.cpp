// The inverse of a triangle, in its place.
#include <dod/lapack.h>

#include <algorithm>
#include <bit>

#include "core/blas/gemm.hpp"
#include "core/blas/operations.hpp"
#include "core/lapack/kernels.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/full_storage.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

template <class T>
class TriangularInverse {
 public:
  TriangularInverse(Triangle triangle, Diagonal diagonal, const Matrix<T>& a)
      : triangle_(triangle), diagonal_(diagonal), a_(a) {}

  // Cuts the order into a power of two of blocks. One team solves for what lies between two spans
  // of them, which halve down to a block; at last it inverts the blocks themselves side by side.
  void run(int64_t blocks, int threads) const {
    constexpr int64_t kUnit = 8;
    const int64_t n = a_.rows, width = round_up(pieces(n, blocks), kUnit);
    run_team(threads, [&](Member me) {
      for (int64_t span = blocks / 2 * width; span >= width; span /= 2) {
        solve_between(Side::kLeft, span, me);
        solve_between(Side::kRight, span, me);
      }
      for (int64_t i; (i = me.next_part() * width) < n;) {
        const Range block{i, std::min(width, n - i)};
        TriangularInverse(triangle_, diagonal_, a_.block(block, block)).run_alone();
      }
    });
  }

  // On one thread.
  void run_alone() const {
    const int64_t n = a_.rows;
    n > kBlock ? run(std::bit_ceil(uint64_t(pieces(n, kBlock))), 1) : invert_block();
  }

 private:
  // The solution for a block's identity stands on the stack.
  static constexpr int64_t kBlock = sizeof(T) == 16 ? 32 : 64;

  // OpenBLAS would take three to six times as long for an inverse.
  void invert_block() const {
    const int64_t n = a_.rows, kept = diagonal_ == Diagonal::kUnit ? 1 : 0;
    alignas(64) Real<T> storage[kBlock * kBlock * kParts<T>];  // real numbers stay uninitialized
    const Matrix<T> x{reinterpret_cast<T*>(storage), n, n, n};
    Lapack<T>::laset('A', n, n, T(0), T(1), x.data, n);
    OneThread::trsm(Side::kLeft, triangle_, diagonal_, T(1), Operand<T>(a_), x);
    // A diagonal of ones isn't stored.
    const bool lower = triangle_ == Triangle::kLower;
    const int64_t row = lower ? kept : 0, column = lower ? 0 : kept;
    Lapack<T>::lacpy(triangle_, n - kept, n - kept, x.at(row, column), n, a_.at(row, column),
                     a_.ld);
  }

  // With L = [A 0; B C], the block between A and C becomes -C^-1 B A^-1. It takes both inverses,
  // one side after the other, while A and C are still what they were. A thread has its share of the
  // vectors of all such blocks.
  void solve_between(Side side, int64_t span, Member me) const {
    constexpr int64_t kLine = 64 / sizeof(T);
    const int64_t n = a_.rows;
    const auto each_block = [&](auto use) {
      for (int64_t middle = span; middle < n; middle += 2 * span) {
        const Range first{middle - span, span}, second{middle, std::min(span, n - middle)};
        const bool lower = triangle_ == Triangle::kLower;
        const Range rows = lower ? second : first, columns = lower ? first : second;
        const Range order = side == Side::kLeft ? rows : columns;
        use(a_.block(order, order), a_.block(rows, columns));
      }
    };
    int64_t all = 0;
    each_block([&](const Matrix<T>&, const Matrix<T>& b) { all += count_vectors(side, b); });
    const Range share = me.share(all, kLine);
    int64_t before = 0;
    each_block([&](const Matrix<T>& a, const Matrix<T>& b) {
      const int64_t vectors = count_vectors(side, b);
      const int64_t first = std::max<int64_t>(share.start - before, 0);
      const int64_t last = std::min(share.end() - before, vectors);
      before += vectors;
      if (first >= last) return;
      OneThread::trsm(side, triangle_, diagonal_, T(side == Side::kLeft ? -1 : 1), Operand<T>(a),
                      vectors_of(side, b, {first, last - first}));
    });
    me.meet();
  }

  Triangle triangle_;
  Diagonal diagonal_;
  Matrix<T> a_;
};

template <class T>
int64_t trtri(Triangle triangle, Diagonal diagonal, const Matrix<T>& a) {
  const int64_t n = a.rows;
  if (diagonal == Diagonal::kStored) {
    if (const int64_t zero = first_zero(n, [&](int64_t j) { return a(j, j); })) return zero;
  }
  // Two blocks for each thread, so that none is kept busy for long by a last one, but not so narrow
  // that the solves between them are slow. Up to kAlone one thread is as quick.
  constexpr int64_t kAlone = 180, kNarrowest = 24;
  const int threads = threads_for({.multiplications = double(n) * n * n / 6});
  const TriangularInverse<T> inverse(triangle, diagonal, a);
  if (threads == 1 || n <= kAlone) {
    inverse.run_alone();
  } else {
    inverse.run(std::bit_floor(uint64_t(std::min<int64_t>(n / kNarrowest, 2 * threads))), threads);
  }
  return 0;
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                            \
  void dod_lapack_##p##trtri(const char* uplo, const char* diag, const int64_t* n, T* a,        \
                             const int64_t* lda, int64_t* info) {                               \
    *info = dod::check_arguments(#p "trtri", {{1, dod::is_one_of("UL", *uplo)},                 \
                                              {2, dod::is_one_of("NU", *diag)},                 \
                                              {3, *n >= 0},                                     \
                                              {5, *lda >= std::max<int64_t>(1, *n)}});          \
    if (*info || *n == 0) return;                                                               \
    *info = dod::trtri<T>(dod::triangle_of(*uplo), dod::diagonal_of(*diag), {a, *n, *n, *lda}); \
  }
DOD_FOR_EACH_TYPE(EXPORT)
