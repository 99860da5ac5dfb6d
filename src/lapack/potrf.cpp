// Cholesky factorization: A = L L^H or U^H U, of which one triangle is stored.
#include "src/lapack/potrf.hpp"

#include <dod/lapack.h>

#include <algorithm>

#include "core/blas/gemm_memory.hpp"
#include "core/lapack/cholesky.hpp"
#include "src/blas/product.hpp"
#include "src/lapack/tiles.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

constexpr int64_t kStopped = -1002;

template <class T>
int64_t factor(Triangle triangle, const Matrix<T>& a) {
  return Lapack<T>::potrf(triangle, a.rows, a.data, a.ld);
}

constinit PanelMemory update_memory(64);  // for as many threads at once

// Brings panels to a thread's tiles. What a column of tiles is multiplied by stays packed for the
// next tile in it: a thread reads other threads' panels at a fifth of the speed of its own cache.
template <class T>
class TileUpdates {
 public:
  TileUpdates(const Cholesky<T>& cholesky, const Tiles& tiles)
      : cholesky_(cholesky),
        tiles_(tiles),
        room_(tiles.width() *
              round_up(tiles.width(), std::max(kernel_.tile.rows, kernel_.tile.columns))),
        memory_(update_memory, (Tiles::kMostPanels + 1) * room_) {}

  // One panel after the other, so that the sums don't depend on how many were ready.
  void run(int64_t i, int64_t j, Range panels) {
    for (int64_t k = panels.start; k < panels.end(); ++k) {
      if (i == j || !memory_.get()) {
        cholesky_.update(tiles_.range(i), tiles_.range(j), tiles_.range(k));
      } else {
        multiply(i, j, k);
      }
    }
  }

 private:
  void multiply(int64_t i, int64_t j, int64_t panel) {
    const Product<T> p = cholesky_.product(tiles_.range(i), tiles_.range(j), tiles_.range(panel));
    const int64_t slot = panel % Tiles::kMostPanels;
    T* const of_column = memory_.get() + slot * room_;
    T* const of_row = memory_.get() + Tiles::kMostPanels * room_;
    const bool lower = cholesky_.lower(), kept = kept_[slot].j == j && kept_[slot].panel == panel;
    const Matrix<T> a{lower ? of_row : of_column, p.depth(), p.c.rows, p.depth()};
    const Matrix<T> b{lower ? of_column : of_row, p.depth(), p.c.columns, p.depth()};
    if (lower || !kept) kernel_.pack_a(T(1), p.a, a);
    if (!lower || !kept) kernel_.pack_b(T(1), p.b, b);
    kept_[slot] = {j, panel};
    kernel_.multiply({p.alpha, transposed(a), b, p.beta, p.c});
  }

  struct Kept {
    int64_t j = -1, panel = -1;
  };

  const Cholesky<T>& cholesky_;
  const Tiles& tiles_;
  const GemmKernel<T> kernel_ = gemm_kernel<T>();
  int64_t room_;  // of a packed tile
  Panels<T> memory_;
  Kept kept_[Tiles::kMostPanels];
};

// stop(thread, columns) is asked after each diagonal tile.
template <class T, class Stop>
int64_t factor_by_tiles(Triangle triangle, const Matrix<T>& a, Tiles& tiles, int threads,
                        Stop stop) {
  const Cholesky<T> cholesky(triangle, a);
  int64_t info = 0;  // of the diagonal tiles, which come one after the other
  run_team(int(std::min<int64_t>(threads, 2 * tiles.count())), [&](Member me) {
    TileUpdates<T> updates(cholesky, tiles);
    const auto update = [&](int64_t i, int64_t j, Range panels) { updates.run(i, j, panels); };
    const auto finish = [&](int64_t i, int64_t j) {
      const Range columns = tiles.range(j);
      if (i != j) return cholesky.solve(tiles.range(i), columns);
      const int64_t failed = factor(triangle, a.block(columns, columns));
      info = failed ? columns.start + failed : stop(me.index, columns.end()) ? kStopped : 0;
      if (info) tiles.stop();
    };
    tiles.run(me, update, finish);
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
  // Before so many portions threads wait for the diagonal tiles most of the time.
  constexpr double kLeast = 40;
  const int threads =
      threads_for({.multiplications = kWeight<T> * double(n) * n * n / 6}, DOD_DOMAIN_ALL, kLeast);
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
