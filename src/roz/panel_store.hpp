// The values of a factor in a file, and the way of its panels into memory.
//
// The file holds the arrays of L and U as they would lie in memory, and for LU the diagonal blocks
// once more, for solves with U. Some kernels round differently where values lie differently. So all
// that is read comes to an address that equals its place in the file modulo kAligned, and columns
// keep their distance modulo that: a factor in a file gives the same bits as one in memory.
#pragma once

#include <cstddef>

#include "core/roz/array.hpp"
#include "core/roz/pivots.hpp"
#include "core/roz/symbolic.hpp"
#include "core/service/buffer.hpp"
#include "src/service/storage.hpp"

namespace dod::roz {

constexpr int64_t kAligned = 128;  // bytes; as memory for values begins

inline int64_t round_to_aligned(int64_t bytes) {
  return (bytes + kAligned - 1) / kAligned * kAligned;
}
// The least distance of columns that keep only some rows of a panel.
inline int64_t shorter_distance(int64_t height, int64_t rows, int64_t size) {
  return rows + (height - rows) % (kAligned / size);
}

// What one call may take of the memory for panels: what the user has set or, without that, half of
// what is free and no other call has taken.
class PanelMemory {
 public:
  PanelMemory();
  PanelMemory(const PanelMemory&) = delete;
  ~PanelMemory() { keep(0); }

  int64_t bytes() const { return bytes_; }
  // Leaves the rest to other calls.
  void keep(int64_t bytes);

 private:
  int64_t bytes_, shared_ = 0;  // of these, what others have to do without
};

// What some work needs of a panel: everything; L with the diagonal block; or U with it.
enum class PanelPart { kAll, kLower, kUpper };

// What exported functions take that work on a factor in a file: words of which callers know some.
// dod/roz_out_of_core.h tells what they do.
struct FileRecord {
  int64_t unused0[10];
  int64_t error;
  int64_t unused1[23];
  int64_t phase, solves_later;
  int64_t unused2[10];
  int64_t mode;
  int64_t unused3[21];
  void* solver;  // of context.hpp
};
static_assert(offsetof(FileRecord, phase) == 34 * sizeof(int64_t) &&
              offsetof(FileRecord, mode) == 46 * sizeof(int64_t) &&
              offsetof(FileRecord, solver) == 68 * sizeof(int64_t));

class PanelStore {
 public:
  // Makes room for a factor whose elements have `size` bytes. Returns an error if memory or the
  // disk is short.
  template <class I>
  int64_t provide(const Structure<I>& f, Kind kind, int64_t size);

  const TemporaryFile& file() const { return file_; }
  bool has_u() const { return u_ > 0; }
  int64_t u() const { return u_; }  // where U begins
  // Where the copy of a supernode's diagonal block begins.
  int64_t diagonal(int64_t s) const { return diagonals_[s]; }

  // D stays in memory: two words for each row, the second one for blocks of 2.
  template <class T>
  T* pivots() const {
    return reinterpret_cast<T*>(pivots_.get());
  }

 private:
  TemporaryFile file_;
  int64_t u_ = 0, pivots_bytes_ = 0;
  Array<int64_t> diagonals_;
  Buffer<char> pivots_;
};

// Values in the file, and in memory when they have been read: columns of which the last rows are
// wanted. Where columns are short they are read in one piece, with the rows between.
template <class T>
struct Strip {
  int64_t offset = 0;  // of the first wanted row
  int64_t rows = 0, columns = 0, height = 0;

  Strip() = default;
  Strip(int64_t panel, int64_t height, int64_t columns, int64_t rows)
      : offset(panel + (height - rows) * int64_t(sizeof(T))),
        rows(rows),
        columns(columns),
        height(height) {}

  int64_t column_distance() const {
    return in_one_piece() ? height : shorter_distance(height, rows, sizeof(T));
  }
  // The memory that it takes.
  int64_t room() const {
    return rows == 0 ? 0 : round_to_aligned(offset % kAligned + length(column_distance()));
  }
  Matrix<T> in(char* memory) const {
    return {reinterpret_cast<T*>(memory + offset % kAligned), rows, columns, column_distance()};
  }
  bool read(const TemporaryFile& file, char* memory) const {
    if (rows == 0) return true;
    const Matrix<T> to = in(memory);
    if (in_one_piece()) return file.read(offset, to.data, length(height));
    for (int64_t j = 0; j < columns; ++j) {
      const int64_t column = offset + j * height * int64_t(sizeof(T));
      if (!file.read(column, to.at(0, j), rows * int64_t(sizeof(T)))) return false;
    }
    return true;
  }
  void announce(const TemporaryFile& file) const {
    if (rows > 0) file.announce(offset, length(height));
  }

 private:
  static constexpr int64_t kShortColumn = 8 << 10;  // bytes

  bool in_one_piece() const { return rows == height || height * int64_t(sizeof(T)) < kShortColumn; }
  int64_t length(int64_t distance) const {
    return ((columns - 1) * distance + rows) * int64_t(sizeof(T));
  }
};

// Runs of supernodes as they go between the file and memory.
template <class T, class I>
class StoredFactor {
 public:
  StoredFactor(const Supernodes<T, I>& f, const PanelStore& store) : f_(f), store_(store) {}

  // The memory that a part of these supernodes takes.
  int64_t room(Range some, PanelPart part) const {
    return room(first(some, part)) + room(second(some, part));
  }
  int64_t largest_room(PanelPart part) const {
    int64_t largest = 0;
    for (int64_t s = 0; s < f_.nsuper; ++s) largest = std::max(largest, room({s, 1}, part));
    return largest;
  }
  // The memory for work on some supernodes: no more than is given or they take, but enough for
  // each.
  int64_t bytes_for(Range some, PanelPart part, int64_t given) const {
    return std::max(std::min(given, room(some, part)), largest_room(part));
  }
  // The longest run that begins with a supernode, or ends with it, and fits.
  Range run_from(int64_t s, int64_t end, PanelPart part, int64_t bytes) const {
    Range some{s, 1};
    while (some.end() < end && room({s, some.length + 1}, part) <= bytes) ++some.length;
    return some;
  }
  Range run_to(int64_t s, int64_t start, PanelPart part, int64_t bytes) const {
    Range some{s, 1};
    while (some.start > start && room({some.start - 1, some.length + 1}, part) <= bytes) {
      --some.start, ++some.length;
    }
    return some;
  }

  bool read(Range some, PanelPart part, char* memory) const {
    const Range one = first(some, part), other = second(some, part);
    const TemporaryFile& file = store_.file();
    return file.read(one.start, memory + one.start % kAligned, one.length) &&
           file.read(other.start, memory + room(one) + other.start % kAligned, other.length);
  }
  // Into a panel that has its place.
  bool read(int64_t s, const Panel<T, I>& panel) const {
    const Range l = first({s, 1}, PanelPart::kAll), u = second({s, 1}, PanelPart::kAll);
    const TemporaryFile& file = store_.file();
    return file.read(l.start, panel.l.data, l.length) && file.read(u.start, panel.u.data, u.length);
  }
  void announce(Range some, PanelPart part) const {
    for (const Range place : {first(some, part), second(some, part)}) {
      store_.file().announce(place.start, place.length);
    }
  }

  // The factor as far as these supernodes are in memory, in full or without U.
  Supernodes<T, I> in(char* memory, Range some, PanelPart part) const {
    Supernodes<T, I> view = f_;
    const Range l = first(some, part), u = second(some, part);
    view.lnz = reinterpret_cast<T*>(memory + l.start % kAligned - l.start);
    if (part == PanelPart::kAll && store_.has_u()) {
      view.unz = reinterpret_cast<T*>(memory + room(l) + u.start % kAligned - u.start + store_.u());
    }
    return view;
  }
  // One of these supernodes. Without L, its l has the diagonal block alone.
  Panel<T, I> panel(int64_t s, char* memory, Range some, PanelPart part) const {
    if (part != PanelPart::kUpper) return in(memory, some, part).panel(s);
    const Range diagonals = first(some, part), u = second(some, part);
    char* const diagonal =
        memory + diagonals.start % kAligned - diagonals.start + store_.diagonal(s);
    Supernodes<T, I> view = f_;
    view.unz =
        reinterpret_cast<T*>(memory + room(diagonals) + u.start % kAligned - u.start + store_.u());
    Panel<T, I> panel = view.panel(s);
    panel.l = {reinterpret_cast<T*>(diagonal), panel.l.columns, panel.l.columns,
               shorter_distance(panel.l.rows, panel.l.columns, sizeof(T))};
    return panel;
  }

  // Stores a supernode's panel and, if it has been factored, the rest. Uses memory for a copy of
  // the diagonal block.
  bool write(int64_t s, const Panel<T, I>& panel, T* copy) const {
    return write({s, 1}, panel.l.data, panel.u.data) && write_diagonal(s, panel, copy);
  }
  // The same for some whose panels follow each other in memory.
  bool write(const Supernodes<T, I>& f, Range some, T* copy) const {
    const Panel<T, I> first = f.panel(some.start);
    bool written = write(some, first.l.data, first.u.data);
    for (int64_t s = some.start; s < some.end(); ++s) {
      written = written && write_diagonal(s, f.panel(s), copy);
    }
    return written;
  }
  // The elements of this copy, and of the largest one.
  int64_t copy_size(int64_t s) const {
    return store_.has_u() ? (store_.diagonal(s + 1) - store_.diagonal(s)) / int64_t(sizeof(T)) : 0;
  }
  int64_t largest_copy() const {
    int64_t largest = 0;
    for (int64_t s = 0; s < f_.nsuper; ++s) largest = std::max(largest, copy_size(s));
    return largest;
  }
  void keep_pivots(int64_t s, const Panel<T, I>& panel) const {
    pack_d(panel.diagonal(), panel.ipiv, pivots(s));
  }

  // The last rows of L's columns, or of U's.
  Strip<T> last_of_l(int64_t s, int64_t rows) const {
    const Matrix<T> l = f_.panel(s).l;
    return {first({s, 1}, PanelPart::kLower).start, l.rows, l.columns, rows};
  }
  Strip<T> last_of_u(int64_t s, int64_t rows) const {
    if (!store_.has_u()) return {};
    const Matrix<T> u = f_.panel(s).u;
    return {second({s, 1}, PanelPart::kAll).start, u.rows, u.columns, rows};
  }

  // A supernode's D, as it stands in the diagonal block.
  Matrix<T> pivots(int64_t s) const {
    const Panel<T, I> panel = f_.panel(s);
    const int64_t width = panel.l.columns;
    return {store_.pivots<T>() + 2 * panel.first, width, width, 1};
  }

 private:
  bool write(Range some, const T* l, const T* u) const {
    const Range to = first(some, PanelPart::kAll), other = second(some, PanelPart::kAll);
    const TemporaryFile& file = store_.file();
    return file.write(to.start, l, to.length) && file.write(other.start, u, other.length);
  }
  bool write_diagonal(int64_t s, const Panel<T, I>& panel, T* copy) const {
    if (!store_.has_u()) return true;
    const Matrix<T> diagonal = panel.diagonal();
    const int64_t distance = shorter_distance(panel.l.rows, panel.l.columns, sizeof(T));
    for (int64_t j = 0; j < diagonal.columns; ++j) {
      std::copy_n(diagonal.at(0, j), diagonal.rows, copy + j * distance);
    }
    const int64_t length = (diagonal.columns - 1) * distance + diagonal.rows;
    return store_.file().write(store_.diagonal(s), copy, length * int64_t(sizeof(T)));
  }

  static int64_t room(Range place) {
    return place.length == 0 ? 0 : round_to_aligned(place.start % kAligned + place.length);
  }
  Range place(const int64_t* positions, Range some) const {
    const int64_t size = sizeof(T), start = positions[f_.xsuper[some.start] - 1] - 1;
    return {start * size, (positions[f_.xsuper[some.end()] - 1] - 1 - start) * size};
  }
  // The places in the file that a part consists of.
  Range first(Range some, PanelPart part) const {
    if (part != PanelPart::kUpper) return place(f_.xlnz, some);
    const int64_t start = store_.diagonal(some.start);
    return {start, store_.diagonal(some.end()) - start};
  }
  Range second(Range some, PanelPart part) const {
    if (part == PanelPart::kLower || !store_.has_u()) return {0, 0};
    const Range u = place(f_.xunz, some);
    return {store_.u() + u.start, u.length};
  }

  const Supernodes<T, I>& f_;
  const PanelStore& store_;
};

}  // namespace dod::roz
