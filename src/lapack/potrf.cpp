// Cholesky factorization: A = L L^H or U^H U, of which one triangle is stored.
#include <dod/lapack.h>

#include <algorithm>

#include "core/blas/operations.hpp"
#include "core/lapack/kernels.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/tiles.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

constexpr int64_t kStopped = -1002;

template <class T>
class Cholesky {
 public:
  Cholesky(Triangle triangle, const Matrix<T>& a) : triangle_(triangle), a_(a) {}

  // What follows speaks of L; U is its adjoint, and holds the tile of rows and columns as that of
  // columns and rows.
  int64_t factor(Range columns) const {
    return Lapack<T>::potrf(triangle_, columns.length, a_.at(columns.start, columns.start), a_.ld);
  }

  void solve(Range rows, Range columns) const {
    OneThread::trsm(lower() ? Side::kRight : Side::kLeft, triangle_, Diagonal::kStored, T(1),
                    adjoint(part(columns, columns)), part(rows, columns));
  }

  // Subtracts the product of two tiles' rows of finished columns.
  void update(Range rows, Range columns, Range finished) const {
    const Matrix<T> left = part(rows, finished), right = part(columns, finished);
    const Matrix<T> to = part(rows, columns);
    if (rows.start == columns.start) {
      OneThread::herk(triangle_, -1, lower() ? Operand<T>(left) : adjoint(left), 1, to);
    } else if (lower()) {
      OneThread::gemm(T(-1), left, adjoint(right), T(1), to);
    } else {
      OneThread::gemm(T(-1), adjoint(right), left, T(1), to);
    }
  }

 private:
  bool lower() const { return triangle_ == Triangle::kLower; }
  Matrix<T> part(Range rows, Range columns) const {
    return lower() ? a_.block(rows, columns) : a_.block(columns, rows);
  }
  static Operand<T> adjoint(const Matrix<T>& x) { return {x, kAdjoint<T>}; }

  Triangle triangle_;
  Matrix<T> a_;
};

// stop(thread, columns) is asked after each diagonal tile.
template <class T, class Stop>
int64_t factor_by_tiles(const Cholesky<T>& cholesky, Tiles& tiles, int threads, Stop stop) {
  int64_t info = 0;  // of the diagonal tiles, which come one after the other
  run_team(int(std::min<int64_t>(threads, 2 * tiles.count())), [&](Member me) {
    const auto update = [&](int64_t i, int64_t j, Range panels) {
      cholesky.update(tiles.range(i), tiles.range(j), tiles.range(panels));
    };
    const auto finish = [&](int64_t i, int64_t j) {
      const Range columns = tiles.range(j);
      if (i != j) return cholesky.solve(tiles.range(i), columns);
      const int64_t failed = cholesky.factor(columns);
      info = failed ? columns.start + failed : stop(me.index, columns.end()) ? kStopped : 0;
      if (info) tiles.stop();
    };
    tiles.run(update, finish);
  });
  return info;
}

template <class T>
int64_t potrf(const RoutineName& name, Triangle triangle, const Matrix<T>& a) {
  constexpr int64_t kTiny = 16;  // up to here nobody is told of progress
  const int64_t n = a.rows;
  const auto stop = [&](int64_t thread, int64_t done) {
    return dod_serv_progress(&thread, &done, name.text, name.length) != 0;
  };
  const Cholesky<T> cholesky(triangle, a);
  if (n < tuning(3, name, n, n)) {
    const int64_t info = cholesky.factor({0, n});
    return n > kTiny && stop(0, n) ? kStopped : info;
  }
  const int threads = threads_for({.multiplications = double(n) * n * n / 6});
  if (threads == 1) return cholesky.factor({0, n});
  Tiles tiles(n, n, Tiles::width_for(n, threads, tuning(2, name, n, n), tuning(1, name, n, n)));
  if (!tiles) return cholesky.factor({0, n});
  return factor_by_tiles(cholesky, tiles, threads, stop);
}

}  // namespace
}  // namespace dod

// Whatever is not U means the lower triangle.
#define EXPORT(p, T)                                                                             \
  void dod_lapack_##p##potrf(const char* uplo, const int64_t* n, T* a, const int64_t* lda,       \
                             int64_t* info) {                                                    \
    *info =                                                                                      \
        dod::check_arguments(#p "potrf", {{2, *n >= 0}, {4, *lda >= std::max<int64_t>(1, *n)}}); \
    if (*info || *n == 0) return;                                                                \
    *info = dod::potrf<T>(#p "potrf", dod::triangle_of(*uplo), {a, *n, *n, *lda});               \
  }
DOD_FOR_EACH_TYPE(EXPORT)
