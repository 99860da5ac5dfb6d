// The factorization of fronts: dense matrices that a group of processes shares.
#pragma once

#include "core/roz/panel_factor.hpp"
#include "src/cpds/postponed.hpp"
#include "src/roz/quality.hpp"
#include "src/service/team.hpp"

namespace dod::cpds {

// What a process keeps its fronts in, and what it works with. An unsymmetric matrix has a second
// lower triangle, the transpose of its upper one. Each triangle has its tiles on the diagonal
// whole, but only the lower half of them counts.
template <class T, class I>
struct FrontMemory {
  T *factor[2], *schur[2];  // all fronts' own columns; Schur complements
  I* ipiv;                  // for each row of the fronts
  const T* values;          // of the matrix, as this process has got them
  const T *l, *u;           // the factor of the subtrees, with their Schur complements
  T* diagonal;        // of a positive definite matrix, for the front's own rows; null for others
  T* work;            // work_values()
  Message* messages;  // two for every process

  // A diagonal tile on its way, with its pivots before it.
  static constexpr int64_t kDiagonal = kTile * (kTile + 2);
  // What a process does with its tiles' rows stands behind that and the memory for pivots.
  static int64_t before_rows() { return kDiagonal + roz::PanelScratch<T>::size(kTile); }

  static int64_t work_values(const Plan<I>& plan, int triangles) {
    return std::max(triangles * plan.exchanged,
                    before_rows() + 2 * triangles * plan.highest * kTile + 2 * kTile);
  }
};

template <class T, class I>
class FrontFactorizer {
 public:
  FrontFactorizer(roz::Kind kind, const Solver<I>& solver, const FrontMemory<T, I>& memory,
                  int64_t front, int threads)
      : kind_(kind),
        triangles_(kind.lu() ? 2 : 1),
        plan_(solver.plan),
        front_(solver.plan.fronts[front]),
        team_(solver.teams[front_.team]),
        held_(front_.holding),
        tiling_(front_.tiling),
        memory_(memory),
        threads_(threads) {}

  // Brings together the matrix's values and the Schur complements from below.
  void assemble() const {
    const double bytes =
        2.0 * sizeof(T) * triangles_ * double(held_.factor_values + held_.schur_values);
    const int threads = Cost{.bytes = bytes}.portions() < kLeastPortions ? 1 : threads_;
    run_team(threads, [&](Worker me) {
      const Range in_factor = me.share(held_.factor_values),
                  in_schur = me.share(held_.schur_values);
      for (int side = 0; side < triangles_; ++side) {
        std::fill_n(factor(side) + in_factor.start, in_factor.length, T(0));
        std::fill_n(schur(side) + in_schur.start, in_schur.length, T(0));
      }
    });
    const Conjugation<T> mirror(kind_.hermitian);
    for (size_t k = 0; k < front_.entry.size(); ++k) {
      const int64_t position = front_.position[k];
      const T value = memory_.values[front_.entry[k]];
      const bool upper = position < 0;
      T& to = memory_.factor[upper && kind_.lu()][std::abs(position) - 1];
      to += upper && !kind_.lu() ? mirror(value) : value;
    }
    for (int64_t k = 0; k < tiling_.own_count() && memory_.diagonal; ++k) {
      if (!held_.has_row(k) || !held_.has_column(k)) continue;
      const Matrix<T> tile = column(0, k);
      for (int64_t j = 0; j < tile.columns; ++j) memory_.diagonal[k * kTile + j] = tile(j, j);
    }

    const int size = team_.group.size, me = team_.all.rank();
    Message *const to = memory_.messages, *const from = to + size;
    T* room = memory_.work;
    int64_t sent = 0, received = 0;
    for (int p = 0; p < size; ++p) {
      const int64_t count = triangles_ * front_.received[p];
      if (count > 0) from[received++] = received_from(p, room, count);
      room += count;
    }
    team_.all.start(from, received);
    for (int p = 0; p < size; ++p) {
      const int64_t count = triangles_ * front_.sent[p];
      if (count > 0) to[sent++] = sent_to(p, room, count);
      room += count;
    }
    run_team(threads, [&](Worker worker) {
      for (int64_t m = 0; m < sent; ++m) pack(to[m].peer, worker, static_cast<T*>(to[m].data));
    });
    team_.all.start(to, sent);
    const auto take_from = [&](int process, const T* values) {
      run_team(threads, [&](Worker worker) { take(process, worker, values); });
    };
    take_from(me, nullptr);
    // Always in the same order, and so with the same rounding.
    for (int64_t m = 0; m < received; ++m) {
      team_.all.finish(from + m, 1);
      take_from(from[m].peer, static_cast<const T*>(from[m].data));
    }
    team_.all.finish(to, sent);
  }

  // Eliminates the own columns, a tile at a time. Takes the worst error that this process knows,
  // and returns it. The others go on with what they get until they hear of it.
  int32_t factorize(Real<T> least_pivot, int32_t error, roz::Progress& progress,
                    PivotReport& report) const {
    // That takes tens of microseconds, and so many multiplications of each process 10 ms.
    constexpr double kWorthHearing = 1e8;
    double work_then = INFINITY;
    for (int64_t k = 0; k < tiling_.own_count(); ++k) {
      const double work = work_from(k);
      if (work > kWorthHearing && work_then - work > kWorthHearing) {
        error = team_.all.least(error);
        if (error != roz::kDone) break;
        work_then = work;
      }
      const int64_t width = tiling_[k].length;
      I* const ipiv = reinterpret_cast<I*>(memory_.work);
      const Matrix<T> diagonal{memory_.work + 2 * kTile, width, width, width};
      if (held_.has_column(k)) {
        if (held_.has_row(k)) {
          roz::Pivots pivots;
          const int64_t info = factor_diagonal(k, least_pivot, pivots);
          report.add(pivots, k + 1 < tiling_.count());
          if (info > 0) error = std::min<int32_t>(error, roz::kNotDefinite);
          if (info < 0) error = std::min<int32_t>(error, roz::kNotSolved);
          if (info > 0) pivots_of(k)[info - 1] = 1;
          copy(held_.column(factor(0), k).rows_of({0, width}), diagonal);
          std::copy_n(pivots_of(k), width, ipiv);
        }
        team_.in_column.broadcast(reinterpret_cast<char*>(memory_.work),
                                  (2 * kTile + width * width) * int64_t(sizeof(T)),
                                  int(k % team_.grid.rows));
        finish(k, diagonal, ipiv);
      }
      update(k, diagonal, ipiv);
      if (held_.has_column(k)) progress.advance(held_.rows_from(k) * width);
      if (!progress.report()) error = roz::kStopped;
    }
    return error;
  }

 private:
  static void copy(const Matrix<const T>& from, const Matrix<T>& to) {
    for (int64_t j = 0; j < from.columns; ++j) std::copy_n(from.at(0, j), from.rows, to.at(0, j));
  }

  // What each process still has to multiply when a tile's turn comes.
  double work_from(int64_t tile) const {
    const auto cube = [](int64_t n) { return double(n) * double(n) * double(n); };
    return triangles_ * (cube(tiling_.rows - tiling_.start(tile)) - cube(tiling_.border())) /
           (6 * team_.group.size);
  }

  // Where this front's parts of a triangle begin.
  T* factor(int side) const { return memory_.factor[side] + front_.factor; }
  T* schur(int side) const { return memory_.schur[side] + front_.schur; }
  Matrix<T> column(int side, int64_t tile) const {
    return held_.column(tile < tiling_.own_count() ? factor(side) : schur(side), tile);
  }
  Matrix<T> below(int side, int64_t tile) const {
    const Matrix<T> whole = column(side, tile);
    const int64_t rows = held_.rows_from(tile + 1);
    return whole.rows_of({whole.rows - rows, rows});
  }
  I* pivots_of(int64_t tile) const { return memory_.ipiv + front_.rows + tiling_.start(tile); }

  // ---- Schur complements from below

  // Some values that this process has of a child, with the distance of one from the next.
  struct Values {
    const T* first;
    int64_t step;

    T operator[](int64_t i) const { return first[i * step]; }
  };
  // Those down a column of a triangle, which end with a tile.
  Values values_of(const Child& child, int side, int64_t row, int64_t column) const {
    if (child.group.size > 1) {
      const Front<I>& front = plan_.fronts[child.number];
      return {memory_.schur[side] + front.schur + front.holding.position(row, column), 1};
    }
    const Border& border = plan_.borders[child.number];
    const T* const l = memory_.l + plan_.own.xlnz[border.column] - 1;
    if (side == 0) return {l + border.holding.position(row, column), 1};
    // The diagonal tiles of L are whole, and U begins behind them.
    const int64_t tile = child.tiling.tile_of(column), start = child.tiling.start(tile);
    const int64_t behind = start + child.tiling[tile].length, height = child.tiling.rows - behind;
    if (row < behind) {
      return {l + border.holding.position(column, row), border.holding.rows_from(tile)};
    }
    const T* const u = memory_.u + plan_.own.xunz[border.column + start] - 1;
    return {u + row - behind + (column - start) * height, 1};
  }
  int process() const { return team_.group.first + team_.all.rank(); }

  // Each worker does all with its columns of this front.
  static bool takes(Worker worker, int64_t to_column) {
    constexpr int64_t kColumns = 8;
    return to_column / kColumns % worker.size == worker.index;
  }

  void pack(int to, Worker worker, T* values) const {
    for (const Child& child : front_.children) {
      if (!child.group.has(process())) continue;
      for (int side = 0; side < triangles_; ++side) {
        child.each_stretch(
            process() - child.group.first, team_.grid, to,
            [&](int64_t row, int64_t column, int64_t, int64_t to_column, int64_t length) {
              T* const packed = std::exchange(values, values + length);
              if (!takes(worker, to_column)) return;
              const Values from = values_of(child, side, row, column);
              for (int64_t i = 0; i < length; ++i) packed[i] = from[i];
            });
      }
    }
  }

  // Adds what a process of this group has of the children: these values or, from this process
  // itself, those that lie there.
  void take(int from, Worker worker, const T* values) const {
    const int holder = team_.group.first + from;
    for (const Child& child : front_.children) {
      if (!child.group.has(holder)) continue;
      for (int side = 0; side < triangles_; ++side) {
        child.each_stretch(
            holder - child.group.first, team_.grid, team_.all.rank(),
            [&](int64_t row, int64_t column, int64_t to_row, int64_t to_column, int64_t length) {
              const T* const packed = values;
              if (values) values += length;
              if (!takes(worker, to_column)) return;
              const Values some = packed ? Values{packed, 1} : values_of(child, side, row, column);
              T* const part = to_column < tiling_.own ? factor(side) : schur(side);
              T* const to = part + held_.position(to_row, to_column);
              for (int64_t i = 0; i < length; ++i) to[i] += some[i];
            });
      }
    }
  }

  // ---- Elimination

  int64_t factor_diagonal(int64_t k, Real<T> least_pivot, roz::Pivots& pivots) const {
    const int64_t width = tiling_[k].length;
    const Matrix<T> a = column(0, k).rows_of({0, width});
    if (kind_.lu()) {
      const Matrix<T> upper = column(1, k);
      for (int64_t j = 0; j < width; ++j) {
        for (int64_t i = 0; i < j; ++i) a(i, j) = upper(j, i);
      }
    }
    int64_t list[kTile];
    const roz::PanelScratch<T> scratch{memory_.work + memory_.kDiagonal, list};
    const int64_t info = roz::factor_diagonal(
        kind_, roz::Panel<T, I>{a, {}, 0, pivots_of(k), nullptr}, least_pivot, scratch, pivots);
    if (info == 0 && memory_.diagonal) {
      roz::compare_pivots(a, memory_.diagonal + k * kTile, pivots);
    }
    return info;
  }

  static constexpr int64_t kRows = 512;  // that a thread takes at a time

  void finish(int64_t k, const Matrix<T>& diagonal, const I* ipiv) const {
    const Matrix<T> l = below(0, k), u = kind_.lu() ? below(1, k) : Matrix<T>{};
    run_parts((l.rows + kRows - 1) / kRows, threads_, [&](int64_t part) {
      const int64_t start = part * kRows;
      const Range some{start, std::min(kRows, l.rows - start)};
      roz::finish_rows(kind_, diagonal, ipiv, l.rows_of(some), kind_.lu() ? u.rows_of(some) : u);
    });
  }

  // Subtracts what the columns of a tile change in later ones. Each process gets the rows that
  // stand in its row of the grid and those that belong to its columns. Those who have the tile's
  // column know its diagonal.
  void update(int64_t k, const Matrix<T>& diagonal, const I* ipiv) const {
    const int64_t width = tiling_[k].length, height = held_.rows_from(k + 1),
                  count = tiling_.count();
    T* const by_rows = memory_.work + memory_.before_rows();
    const auto rows = [&](int side) {
      return Matrix<T>{by_rows + side * height * width, height, width,
                       std::max<int64_t>(height, 1)};
    };
    const Matrix<T> d{by_rows + triangles_ * height * width, width, width, 1};
    if (held_.has_column(k)) {
      for (int side = 0; side < triangles_; ++side) copy(below(side, k), rows(side));
      if (kind_.has_d()) roz::pack_d(diagonal, ipiv, d);
    }
    team_.in_row.broadcast(by_rows, triangles_ * height * width + (kind_.has_d() ? 2 * width : 0),
                           int(k % team_.grid.columns));
    I blocks[kTile];  // negative for those of 2
    for (int64_t i = 0; i < width && kind_.has_d(); ++i)
      blocks[i] = d.data[2 * i + 1] != T(0) ? -1 : 1;

    // The rows for the columns, from one row of the grid after the other.
    T* const by_columns = by_rows + triangles_ * plan_.highest * kTile + 2 * kTile;
    T* values = by_columns;
    const auto each_of = [&](int from, auto&& tile) {
      for (int64_t t = k + 1; t < count; ++t) {
        if (held_.has_column(t) && t % team_.grid.rows == from) tile(t);
      }
    };
    for (int from = 0; from < team_.grid.rows; ++from) {
      T* const begin = values;
      each_of(from, [&](int64_t t) {
        const int64_t length = tiling_[t].length;
        for (int side = 0; side < triangles_; ++side, values += length * width) {
          if (!held_.has_row(t)) continue;
          const Matrix<T> some = rows(side).rows_of({height - held_.rows_from(t), length}),
                          to{values, length, width, length};
          if (kind_.has_d()) {
            roz::multiply_by_d<T>(kind_, d, blocks, some, to);
          } else {
            copy(some, to);
          }
        }
      });
      team_.in_column.broadcast(begin, values - begin, from);
    }

    run_team(threads_, [&](Member me) {
      int64_t part = 0, drawn = me.next_part();
      const T* across = by_columns;
      for (int from = 0; from < team_.grid.rows; ++from) {
        each_of(from, [&](int64_t t) {
          const int64_t length = tiling_[t].length, below = held_.rows_from(t);
          for (int64_t start = 0; start < below; start += kRows) {
            if (part++ != drawn) continue;
            const Range some{start, std::min(kRows, below - start)},
                from_k{height - below + start, some.length};
            for (int side = 0; side < triangles_; ++side) {
              // L meets U here.
              const int other = triangles_ - 1 - side;
              const Matrix<const T> factor{across + other * length * width, length, width, length};
              OneThread::gemm(T(-1), rows(side).rows_of(from_k), Operand<T>(factor, kind_.mirror()),
                              T(1), column(side, t).rows_of(some));
            }
            drawn = me.next_part();
          }
          across += triangles_ * length * width;
        });
      }
    });
  }

  const roz::Kind kind_;
  const int triangles_;
  const Plan<I>& plan_;
  const Front<I>& front_;
  const Team& team_;
  const Holding& held_;
  const Tiling& tiling_;
  const FrontMemory<T, I>& memory_;
  const int threads_;
};

}  // namespace dod::cpds
