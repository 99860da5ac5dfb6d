// Cholesky factorization: A = L L^H or U^H U, of which one triangle is stored.
#include "src/lapack/potrf.hpp"

#include <dod/lapack.h>

#include <algorithm>

#include "core/lapack/cholesky.hpp"
#include "src/lapack/tiles.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

constexpr int64_t kStopped = -1002;

template <class T>
int64_t factor(Triangle triangle, const Matrix<T>& a) {
  return Lapack<T>::potrf(triangle, a.rows, a.data, a.ld);
}

// stop(thread, columns) is asked after each diagonal tile.
template <class T, class Stop>
int64_t factor_by_tiles(Triangle triangle, const Matrix<T>& a, Tiles& tiles, int threads,
                        Stop stop) {
  const Cholesky<T> cholesky(triangle, a);
  int64_t info = 0;  // of the diagonal tiles, which come one after the other
  run_team(int(std::min<int64_t>(threads, 2 * tiles.count())), [&](Member me) {
    const auto update = [&](int64_t i, int64_t j, Range panels) {
      cholesky.update(tiles.range(i), tiles.range(j), tiles.range(panels));
    };
    const auto finish = [&](int64_t i, int64_t j) {
      const Range columns = tiles.range(j);
      if (i != j) return cholesky.solve(tiles.range(i), columns);
      const int64_t failed = factor(triangle, a.block(columns, columns));
      info = failed ? columns.start + failed : stop(me.index, columns.end()) ? kStopped : 0;
      if (info) tiles.stop();
    };
    tiles.run(update, finish);
  });
  return info;
}

}  // namespace

template <class T>
int64_t potrf(const RoutineName& name, Triangle triangle, const Matrix<T>& a) {
  constexpr int64_t kTiny = 16;  // up to here nobody is told of progress
  const int64_t n = a.rows;
  const auto stop = [&](int64_t thread, int64_t done) {
    return dod_serv_progress(&thread, &done, name.text, name.length) != 0;
  };
  if (n < tuning(3, name, n, n)) {
    const int64_t info = factor(triangle, a);
    return n > kTiny && stop(0, n) ? kStopped : info;
  }
  const int threads = threads_for({.multiplications = double(n) * n * n / 6});
  const int64_t widest = tuning(1, name, n, n);
  if (threads > 1) {
    Tiles tiles(n, n, Tiles::width_for(n, threads, tuning(2, name, n, n), widest));
    if (tiles) return factor_by_tiles(triangle, a, tiles, threads, stop);
  }
  return factor_by_halves(Cholesky<T>(triangle, a), {0, n}, widest, [&](Range columns) {
    const int64_t failed = factor(triangle, a.block(columns, columns));
    return failed ? columns.start + failed : stop(0, columns.end()) ? kStopped : 0;
  });
}

#define INSTANTIATE(p, T) template int64_t potrf(const RoutineName&, Triangle, const Matrix<T>&);
DOD_FOR_EACH_TYPE(INSTANTIATE)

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
