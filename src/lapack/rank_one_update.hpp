// The eigenvalues and vectors of D + rho z z^T for a diagonal D, which join the two halves of a
// divided matrix. Lists of columns count from 1, as LAPACK's do.
#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <limits>
#include <utility>

#include "core/blas/matrix.hpp"
#include "core/blas/reductions.hpp"
#include "core/lapack/kernels.hpp"
#include "src/service/team.hpp"

namespace dod {

// Threads draw runs of `width` items.
template <class Work>
void run_blocks(int64_t n, int64_t width, int threads, const Work& work) {
  run_parts((n + width - 1) / width, threads, [&](int64_t part) {
    const int64_t start = part * width;
    work(Range{start, std::min(width, n - start)});
  });
}

// Finds what needs no new eigenvalue: where z is negligible, and all but one of close eigenvalues,
// once a rotation of their vectors has moved their parts of z into one.
template <class R>
struct Deflation {
  int64_t n;
  R rho;
  R *d, *z;
  // For what is kept, in ascending order.
  R *poles, *weights;
  // The columns that are kept, and then the others by descending eigenvalue.
  int64_t* sequence;
  // The columns with a part in z, in ascending order, and the rotation of each with the next one;
  // a sine of 0 stands for none.
  int64_t* chain;
  R *cosines, *sines;
  int64_t kept = 0, links = 0;

  // False, with nothing kept, when all of z is negligible. rotated(x, y) is told of the columns of
  // each rotation: x is not kept.
  template <class Rotated>
  bool find(const int64_t* ascending, Rotated rotated) {
    const auto largest = [this](const R* x) {
      R most = 0;
      for (int64_t i = 0; i < n; ++i) most = std::max(most, std::abs(x[i]));
      return most;
    };
    const R most_z = largest(z);
    const R tolerance = 4 * std::numeric_limits<R>::epsilon() * std::max(largest(d), most_z);
    if (rho * most_z <= tolerance) return false;

    int64_t aside = n, last = 0;
    const auto put_aside = [&](int64_t column) {
      int64_t place = --aside;
      for (; place + 1 < n && d[column - 1] < d[sequence[place + 1] - 1]; ++place) {
        sequence[place] = sequence[place + 1];
      }
      sequence[place] = column;
    };
    const auto keep = [&](int64_t column) {
      poles[kept] = d[column - 1];
      weights[kept] = z[column - 1];
      sequence[kept++] = column;
    };
    for (int64_t i = 0; i < n; ++i) {
      const int64_t column = ascending[i];
      if (rho * std::abs(z[column - 1]) <= tolerance) {
        put_aside(column);
        continue;
      }
      if (last) {
        R &x = d[last - 1], &y = d[column - 1];
        const R length = std::hypot(z[column - 1], z[last - 1]);
        const R c = z[column - 1] / length, s = -z[last - 1] / length;
        const bool close = std::abs((y - x) * c * s) <= tolerance;
        cosines[links] = close ? c : 1;
        sines[links++] = close ? s : 0;
        if (close) {
          z[column - 1] = length;
          z[last - 1] = 0;
          const R moved = x * (c * c) + y * (s * s);
          y = x * (s * s) + y * (c * c);
          x = moved;
          put_aside(last);
          rotated(last, column);
        } else {
          keep(last);
        }
      }
      chain[links] = last = column;
    }
    keep(last);
    return true;
  }
};

// The eigenvalues d of the diagonal matrix of the poles, which ascend, plus rho w w^T, and its
// vectors. place(j) is called when column j of vectors is done, while the cache holds it. Returns
// LAPACK's info.
template <class R, class Place>
int64_t solve_rank_one(R rho, const R* poles, R* weights, R* d, const Matrix<R>& vectors,
                       Place place) {
  constexpr double kRootPrice = 50;  // multiplications in the time that a root takes for a pole
  constexpr int64_t kRoots = 8, kRows = 128;
  const int64_t k = vectors.columns;
  const int threads = threads_for({.multiplications = kRootPrice * double(k) * double(k)});
  std::atomic<int64_t> info{0};
  run_blocks(k, kRoots, threads, [&](Range some) {
    for (int64_t j = some.start; j < some.end(); ++j) {
      // It fails in one way only, so it doesn't matter which one is reported.
      const int64_t failure =
          Lapack<R>::laed4(k, j + 1, poles, weights, vectors.at(0, j), rho, d + j);
      if (failure) info.store(failure, std::memory_order_relaxed);
    }
  });
  if (info) return info;

  // Column j has the differences between the poles and eigenvalue j. Vectors made of them are
  // orthogonal for the weights to which the eigenvalues belong exactly. Up to order 2 they are the
  // vectors already.
  if (k > 2) {
    run_blocks(k, kRows, threads, [&](Range rows) {
      R products[kRows];
      for (int64_t i = 0; i < rows.length; ++i) {
        products[i] = vectors(rows.start + i, rows.start + i);
      }
      for (int64_t j = 0; j < k; ++j) {
        const R *const column = vectors.at(rows.start, j), *const pole = poles + rows.start;
        const auto multiply = [&, other = poles[j]](int64_t from, int64_t to) {
          for (int64_t i = from; i < to; ++i) products[i] *= column[i] / (pole[i] - other);
        };
        const int64_t own = std::clamp<int64_t>(j - rows.start, 0, rows.length);
        multiply(0, own);
        multiply(j < rows.start ? 0 : own + 1, rows.length);
      }
      for (int64_t i = 0; i < rows.length; ++i) {
        R& weight = weights[rows.start + i];
        weight = std::copysign(std::sqrt(-products[i]), weight);
      }
    });
  }
  run_blocks(k, kRoots, threads, [&](Range some) {
    for (int64_t j = some.start; j < some.end(); ++j) {
      if (k > 2) {
        R* const column = vectors.at(0, j);
        for (int64_t i = 0; i < k; ++i) column[i] = weights[i] / column[i];
        const R factor = 1 / Reductions<R>::nrm2(k, column, 1);
        for (int64_t i = 0; i < k; ++i) column[i] *= factor;
      }
      place(j);
    }
  });
  return 0;
}

// Moves column order[i] of a matrix to place i + 1. The list is used up; cycles needs as much room.
template <class R>
void permute_columns(const Matrix<R>& a, int64_t* order, int64_t* cycles) {
  // Each column of a cycle gets the next one's elements. The last one has a minus.
  int64_t moves = 0;
  for (int64_t first = 1; first <= a.columns; ++first) {
    const int64_t before = moves;
    for (int64_t to = first, from; (from = std::exchange(order[to - 1], to)) != to; to = from) {
      cycles[moves++] = to;
    }
    if (moves > before) cycles[moves - 1] *= -1;
  }
  constexpr int64_t kRows = 512;
  const int threads = threads_for({.bytes = 2.0 * moves * a.rows * sizeof(R)});
  run_blocks(moves ? a.rows : 0, kRows, threads, [&](Range rows) {
    const auto piece = [&](int64_t column) { return a.at(rows.start, std::abs(column) - 1); };
    R held[kRows];
    for (int64_t i = 0; i < moves; ++i) {
      std::copy_n(piece(cycles[i]), rows.length, held);
      for (; cycles[i] > 0; ++i) {
        std::copy_n(piece(cycles[i + 1]), rows.length, piece(cycles[i]));
      }
      std::copy_n(held, rows.length, piece(cycles[i]));
    }
  });
}

}  // namespace dod
