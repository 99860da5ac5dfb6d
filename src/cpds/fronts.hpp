// The factorization of fronts: dense matrices that a group of processes shares.
#pragma once

#include "core/roz/panel_factor.hpp"
#include "src/cpds/solver.hpp"
#include "src/service/team.hpp"

namespace dod::cpds {

// What a process keeps its fronts in, and what it works with.
template <class T, class I>
struct FrontMemory {
  T *factor, *schur;  // all fronts' own columns; Schur complements
  const T* values;    // of the matrix, as this process has got them
  const T* subtrees;  // the factor of the subtrees, with their Schur complements
  T* work;            // work_values()
  Message* messages;  // two for every process

  static int64_t work_values(const Plan<I>& plan) {
    const int64_t panel = 2 * plan.highest * kTile + kTile * kTile;
    return std::max(plan.exchanged, panel + roz::PanelScratch<T>::size(kTile));
  }
};

template <class T, class I>
class FrontFactorizer {
 public:
  FrontFactorizer(roz::Kind kind, const Solver<I>& solver, const FrontMemory<T, I>& memory,
                  int64_t front, int threads)
      : kind_(kind),
        plan_(solver.plan),
        front_(solver.plan.fronts[front]),
        team_(solver.teams[front_.team]),
        held_(front_.holding),
        tiling_(front_.tiling),
        memory_(memory),
        threads_(threads) {}

  // Brings together the matrix's values and the Schur complements from below.
  void assemble() const {
    std::fill_n(memory_.factor + front_.factor, held_.factor_values, T(0));
    std::fill_n(memory_.schur + front_.schur, held_.schur_values, T(0));
    const Conjugation<T> mirror(kind_.hermitian);
    for (size_t k = 0; k < front_.entry.size(); ++k) {
      const int64_t position = front_.position[k];
      const T value = memory_.values[front_.entry[k]];
      memory_.factor[std::abs(position) - 1] += position > 0 ? value : mirror(value);
    }

    const int size = team_.group.size, me = team_.all.rank();
    Message *const to = memory_.messages, *const from = to + size;
    T* room = memory_.work;
    int64_t sent = 0, received = 0;
    for (int p = 0; p < size; ++p) {
      if (front_.received[p] > 0) from[received++] = received_from(p, room, front_.received[p]);
      room += front_.received[p];
    }
    team_.all.start(from, received);
    for (int p = 0; p < size; ++p) {
      if (front_.sent[p] > 0) to[sent++] = sent_to(p, room, front_.sent[p]);
      room += front_.sent[p];
    }
    run_parts(sent, threads_, [&](int64_t m) { pack(to[m].peer, static_cast<T*>(to[m].data)); });
    team_.all.start(to, sent);
    for (const Child& child : front_.children) take(child, me, nullptr);
    // Always in the same order, and so with the same rounding.
    for (int64_t m = 0; m < received; ++m) {
      team_.all.finish(from + m, 1);
      const T* values = static_cast<const T*>(from[m].data);
      for (const Child& child : front_.children) values = take(child, from[m].peer, values);
    }
    team_.all.finish(to, sent);
  }

  // Eliminates the own columns, a tile at a time. Returns an error of this process; the others go
  // on with what they get.
  int32_t factorize(roz::Pivots& pivots) const {
    int32_t error = roz::kDone;
    for (int64_t k = 0; k < tiling_.own_count(); ++k) {
      const int64_t width = tiling_[k].length;
      if (held_.has_column(k)) {
        const Matrix<T> column = held_.column(memory_.factor + front_.factor, k);
        const Matrix<T> diagonal{memory_.work, width, width, width};
        const bool owner = held_.has_row(k);
        if (owner) {
          if (factor_diagonal(column.rows_of({0, width}), pivots) != 0) error = roz::kNotDefinite;
          copy(column.rows_of({0, width}), diagonal);
        }
        team_.in_column.broadcast(diagonal.data, width * width, int(k % team_.grid.rows));
        finish(diagonal,
               column.rows_of({column.rows - held_.rows_from(k + 1), held_.rows_from(k + 1)}));
      }
      update(k);
    }
    return error;
  }

 private:
  static void copy(const Matrix<const T>& from, const Matrix<T>& to) {
    for (int64_t j = 0; j < from.columns; ++j) std::copy_n(from.at(0, j), from.rows, to.at(0, j));
  }

  // ---- Schur complements from below

  // What this process has of a child.
  struct Source {
    const T* values;
    const Holding* held;
  };
  Source source_of(const Child& child) const {
    if (child.group.size > 1) {
      const Front<I>& front = plan_.fronts[child.number];
      return {memory_.schur + front.schur, &front.holding};
    }
    const Border& border = plan_.borders[child.number];
    return {memory_.subtrees + plan_.own.xlnz[border.column] - 1, &border.holding};
  }
  int process() const { return team_.group.first + team_.all.rank(); }

  void pack(int to, T* values) const {
    for (const Child& child : front_.children) {
      if (!child.group.has(process())) continue;
      const Source source = source_of(child);
      child.each_stretch(process() - child.group.first, team_.grid, to,
                         [&](int64_t row, int64_t column, int64_t, int64_t, int64_t length) {
                           const T* const from = source.values + source.held->position(row, column);
                           values = std::copy_n(from, length, values);
                         });
    }
  }

  // Adds what a process of this group has of a child: the next of these values or, from this
  // process itself, those that lie there. Returns the values behind them.
  const T* take(const Child& child, int from, const T* values) const {
    const int holder = team_.group.first + from;
    if (!child.group.has(holder)) return values;
    const Source source = values ? Source{} : source_of(child);
    child.each_stretch(
        holder - child.group.first, team_.grid, team_.all.rank(),
        [&](int64_t row, int64_t column, int64_t to_row, int64_t to_column, int64_t length) {
          const T* const some =
              values ? values : source.values + source.held->position(row, column);
          T* const part = to_column < tiling_.own ? memory_.factor + front_.factor
                                                  : memory_.schur + front_.schur;
          T* const to = part + held_.position(to_row, to_column);
          for (int64_t i = 0; i < length; ++i) to[i] += some[i];
          if (values) values += length;
        });
    return values;
  }

  // ---- Elimination

  int64_t factor_diagonal(const Matrix<T>& a, roz::Pivots& pivots) const {
    int64_t list[kTile];
    I ipiv[kTile];
    const roz::PanelScratch<T> scratch{memory_.work + kTile * kTile, list};
    return roz::factor_diagonal(kind_, roz::Panel<T, I>{a, {}, 0, ipiv, nullptr}, Real<T>(0),
                                scratch, pivots);
  }

  static constexpr int64_t kRows = 512;  // that a thread takes at a time

  void finish(const Matrix<T>& diagonal, const Matrix<T>& below) const {
    run_parts((below.rows + kRows - 1) / kRows, threads_, [&](int64_t part) {
      const int64_t start = part * kRows;
      roz::finish_rows<T, I>(kind_, diagonal, nullptr,
                             below.rows_of({start, std::min(kRows, below.rows - start)}), {});
    });
  }

  // Subtracts what the columns of a tile change in later ones. Each process gets the rows that
  // stand in its row of the grid and those that belong to its columns.
  void update(int64_t k) const {
    const int64_t width = tiling_[k].length, height = held_.rows_from(k + 1),
                  count = tiling_.count();
    const Matrix<T> rows{memory_.work, height, width, std::max<int64_t>(height, 1)};
    if (held_.has_column(k)) {
      const Matrix<T> column = held_.column(memory_.factor + front_.factor, k);
      copy(column.rows_of({column.rows - height, height}), rows);
    }
    team_.in_row.broadcast(rows.data, height * width, int(k % team_.grid.columns));

    // The rows for the columns, from one row of the grid after the other.
    T* const own_columns = memory_.work + plan_.highest * kTile;
    T* values = own_columns;
    const auto each_of = [&](int from, auto&& tile) {
      for (int64_t t = k + 1; t < count; ++t) {
        if (held_.has_column(t) && t % team_.grid.rows == from) tile(t);
      }
    };
    for (int from = 0; from < team_.grid.rows; ++from) {
      T* const begin = values;
      each_of(from, [&](int64_t t) {
        const int64_t length = tiling_[t].length;
        if (held_.has_row(t)) {
          copy(rows.rows_of({height - held_.rows_from(t), length}),
               {values, length, width, length});
        }
        values += length * width;
      });
      team_.in_column.broadcast(begin, values - begin, from);
    }

    run_team(threads_, [&](Member me) {
      int64_t part = 0, drawn = me.next_part();
      const T* factor = own_columns;
      for (int from = 0; from < team_.grid.rows; ++from) {
        each_of(from, [&](int64_t t) {
          const int64_t length = tiling_[t].length, below = held_.rows_from(t);
          const Operand<T> across(Matrix<const T>{factor, length, width, length}, kind_.mirror());
          T* const values = t < tiling_.own_count() ? memory_.factor + front_.factor
                                                    : memory_.schur + front_.schur;
          const Matrix<T> to = held_.column(values, t);
          for (int64_t start = 0; start < below; start += kRows) {
            if (part++ != drawn) continue;
            const Range some{start, std::min(kRows, below - start)};
            OneThread::gemm(T(-1), rows.rows_of({height - below + start, some.length}), across,
                            T(1), to.rows_of(some));
            drawn = me.next_part();
          }
          factor += length * width;
        });
      }
    });
  }

  const roz::Kind kind_;
  const Plan<I>& plan_;
  const Front<I>& front_;
  const Team& team_;
  const Holding& held_;
  const Tiling& tiling_;
  const FrontMemory<T, I>& memory_;
  const int threads_;
};

}  // namespace dod::cpds
