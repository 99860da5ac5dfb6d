// The inverse of a triangle, in its place.
#include <dod/lapack.h>

#include "core/lapack/kernels.hpp"
#include "src/blas/threaded.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/full_storage.hpp"

namespace dod {
namespace {

template <class T>
class TriangularInverse {
 public:
  TriangularInverse(Triangle triangle, Diagonal diagonal, const Matrix<T>& a)
      : triangle_(triangle), diagonal_(diagonal), a_(a) {}

  // Halves down to blocks of width columns. The block beside two halves takes their inverses while
  // these are still what they were; so at last all blocks on the diagonal are inverted side by
  // side.
  void run(int64_t width, int threads) const {
    const int64_t blocks = (a_.rows + width - 1) / width;
    couple<AllThreads>({0, a_.rows}, width);
    run_parts(blocks, threads, [&](int64_t block) {
      invert({block * width, std::min(width, a_.rows - block * width)});
    });
  }

  // On one thread.
  void invert(Range range) const {
    constexpr int64_t kBlock = 64;  // up to here OpenBLAS is as good as our products
    couple<OneThread>(range, kBlock);
    for (int64_t i = range.start; i < range.end(); i += kBlock) {
      Lapack<T>::trtri(triangle_, diagonal_, std::min(kBlock, range.end() - i), a_.at(i, i), a_.ld);
    }
  }

 private:
  // The blocks off the diagonal: with L = [A 0; B C], that of the inverse is -C^-1 B A^-1.
  template <class Routines>
  void couple(Range range, int64_t width) const {
    if (range.length <= width) return;
    const int64_t blocks = (range.length + width - 1) / width;
    const Range first{range.start, blocks / 2 * width};
    const Range second{first.end(), range.length - first.length};
    const bool lower = triangle_ == Triangle::kLower;
    const Range rows = lower ? second : first, columns = lower ? first : second;
    const Matrix<T> beside = a_.block(rows, columns);
    Routines::trsm(Side::kLeft, triangle_, diagonal_, T(-1), Operand<T>(a_.block(rows, rows)),
                   beside);
    Routines::trsm(Side::kRight, triangle_, diagonal_, T(1), Operand<T>(a_.block(columns, columns)),
                   beside);
    couple<Routines>(first, width);
    couple<Routines>(second, width);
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
  // Wide enough that the solves between the blocks make up for their forks; the blocks themselves
  // must not keep a thread busy for long: up to order 700, 256 columns took 15 to 100 % longer than
  // 96. Below kShared one thread is as quick.
  constexpr int64_t kNarrowest = 96, kWidest = 512, kShared = 300;
  const int threads = threads_for({.multiplications = double(n) * n * n / 6});
  const TriangularInverse<T> inverse(triangle, diagonal, a);
  if (threads == 1 || n <= kShared) {
    inverse.invert({0, n});
  } else {
    inverse.run(std::clamp((n / threads + 15) / 16 * 16, kNarrowest, kWidest), threads);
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
