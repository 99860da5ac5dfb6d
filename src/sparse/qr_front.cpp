// Threads take whole branches of fronts, and share the last ones.
//
// A front with three columns of its own (a, b, c) and two others, when it is filled (x from the
// matrix, y from a front below) and when it is factored:
//
//      a b c  d e         a b c  d e
//      x x .  . x         r r r  r r     r  stays as a part of R
//      x . x  x .         v r r  r r     v  stays as a part of a reflector
//      . x .  x .         . v r  r r     u  goes up to the next front
//      . y y  y y         . v v  u u
//      . . y  y y         . . v  v u
//      . . .  x x         . . .  v v
//
// Rows are in the order of their first columns, so that reflectors can end where a column does.
#include "src/sparse/qr_front.hpp"

#include <bit>
#include <cmath>
#include <optional>

#include "core/lapack/reflect.hpp"
#include "core/roz/order.hpp"
#include "core/service/simd.hpp"
#include "src/lapack/block_columns.hpp"
#include "src/lapack/qr_panels.hpp"
#include "src/lapack/reflectors.hpp"
#include "src/service/team.hpp"

namespace dod::sparse {
namespace {

constexpr int64_t kPanel = 32;  // reflectors that are applied together

// What a thread or a team needs at most for one front at a time.
struct RoomSize {
  int64_t rows = 0, width = 0, elements = 0;
  int64_t left = 0;  // elements that wait for the fronts above

  void include(const Front& front) {
    rows = std::max(rows, front.rows);
    width = std::max(width, front.width);
    elements = std::max(elements, front.rows * front.width);
  }
};

// Reflectors that are applied together. They begin in this row and column.
struct Panel {
  int64_t row, column, count;
  int64_t end;  // the row behind the last one that they touch
};

// Rounding errors of a column come back in those that depend on it, times their factors for it. So
// a few random samples of all columns' errors go through the fronts with R, and tell how much they
// leave of each column. They are as large as usual: if all columns had their worst errors at once,
// nothing would be left of the higher powers in a polynomial.
constexpr int kSamples = 4;
constexpr double kUsual = 1. / 12;  // of the worst errors
template <class T>
using Errors = Lanes<T, kSamples * sizeof(T)>;

// Where a thread, or a team, has one front after the other.
template <class T, class I>
struct Room {
  Matrix<T> front;  // its rows are in the order of their first columns
  int64_t row;      // reflectors so far; the next one begins here
  int64_t panel;    // panels so far

  int64_t* reach;    // for each column: the row behind the last one that begins there or before
  int64_t* filled;   // for each column: its rows in R
  I* sources;        // as in FactoredFront
  I* row_places;     // of the matrix's rows, and then of those from below
  I* column_places;  // of the matrix's columns

  int64_t *column_of, *end, *offset;  // of each reflector; where its packed vector begins
  Errors<T>* errors;                  // of the columns, from the fronts below
  Errors<T>* shares;                  // what each row of R takes from them, for an element of 1
  T* tau;
  T *factors, *corners;  // of the panels: their T, and what lies under the vectors' ones and zeros
  Panel* panels;
  int64_t* first_panel;  // of each block of columns

  T *elements, *products, *vectors;
  T* next_left;  // behind what fronts below have left and nobody has fetched yet
  PackedMemory::End packed;

  // `widest` is the widest front to which this thread applies reflectors. False without memory.
  bool allocate(const RoomSize& size, int64_t columns, int64_t widest, PackedMemory& memory) {
    const auto get = [&](int64_t count, auto*&... arrays) {
      const auto make = [&]<class E>(E*& array) {
        return (array = memory.take<E>(packed, count + 1)) != nullptr;
      };
      return (make(arrays) && ...);
    };
    const int64_t width = size.width;
    return get(width, reach, filled, column_of, end, offset, errors, shares, tau, panels,
               first_panel) &&
           get(size.rows, sources, row_places) && get(columns, column_places) &&
           get(kPanel * width, factors, corners) && get(size.elements, elements) &&
           get(size.left, next_left) && get(2 * kPanel * std::max(widest, kPanel), products) &&
           get(kPanel * size.rows, vectors);
  }
};

template <class T, class I>
class Elimination {
 public:
  Elimination(const FrontTree<I>& tree, const Csr<T, I>& a, T least, T* tolerances,
              QrFactor<T, I>& factor)
      : tree_(tree),
        a_(a),
        least_(least),
        tolerances_(tolerances),
        factor_(factor),
        done_(tree.fronts.size(), 0),
        left_(tree.fronts.size()) {}

  bool run() {
    const int threads = threads_for({.multiplications = tree_.work});
    // Branches that are larger than a thread's share keep the others waiting in the end.
    for (const int64_t f : tree_.top) {
      (tree_.fronts[f].whole * threads > tree_.work ? shared_ : single_).push_back(f);
    }
    if (!make_rooms(threads)) return false;
    run_team(threads, [&](Member me) {
      Room<T, I>& own = rooms_[me.index];
      Meeting meeting;
      const Member alone(0, 1, meeting);
      const int64_t subtrees = int64_t(tree_.subtrees.size());
      const int64_t parts = subtrees + int64_t(single_.size());
      for (int64_t i; !failed_ && (i = me.next_part()) < parts;) {
        const Range some = i < subtrees ? tree_.subtrees[i] : Range{single_[i - subtrees], 1};
        if (i >= subtrees) await_below(some.start);
        for (int64_t f = some.start; f < some.end() && !failed_; ++f) {
          eliminate(f, f + 1 == some.end(), alone, own, own);
        }
        std::atomic_ref(done_[some.end() - 1]).store(true, std::memory_order_release);
      }
      me.meet();
      for (const int64_t f : shared_) {
        constexpr double kWorthSharing = 2e6;  // the team meets several times
        if (tree_.fronts[f].work > kWorthSharing) {
          eliminate(f, true, me, top_, own);
        } else if (me.index == 0) {
          eliminate(f, true, alone, top_, own);
        }
      }
    });
    return !failed_;
  }

 private:
  // The rows that a front passes up: a triangle by columns, or the top of one. Behind each column
  // are its errors.
  struct Left {
    int64_t rows = 0;
    T* values = nullptr;
    bool apart = false;  // from the room of a thread
  };
  static int64_t elements_before(int64_t column, int64_t rows) {
    const int64_t growing = std::min(column, rows);
    return growing * (growing + 1) / 2 + (column - growing) * rows + column * kSamples;
  }
  static int64_t most_left(const Front& front) {
    return elements_before(front.left_columns(), front.left_rows());
  }

  bool make_rooms(int threads) {
    RoomSize single, top;
    for (const Range& subtree : tree_.subtrees) {
      int64_t waiting = 0;
      for (int64_t f = subtree.start; f < subtree.end(); ++f) {
        single.include(tree_.fronts[f]);
        each_below(tree_.fronts[f], [&](int64_t c) { waiting -= most_left(tree_.fronts[c]); });
        waiting += most_left(tree_.fronts[f]);
        single.left = std::max(single.left, waiting);
      }
    }
    for (const int64_t f : single_) single.include(tree_.fronts[f]);
    for (const int64_t f : shared_) top.include(tree_.fronts[f]);
    rooms_ = Array<Room<T, I>>(threads);
    const int64_t widest = std::max(single.width, top.width);
    for (Room<T, I>& room : rooms_) {
      if (!room.allocate(single, a_.columns, widest, factor_.memory)) return false;
    }
    return shared_.empty() || top_.allocate(top, a_.columns, widest, factor_.memory);
  }

  template <class Work>
  void each_below(const Front& front, const Work& work) const {
    for (int64_t c = front.child; c >= 0; c = tree_.fronts[c].sibling) work(c);
  }

  void await_below(int64_t f) {
    each_below(tree_.fronts[f], [&](int64_t c) {
      spin_until(
          [&] { return std::atomic_ref(done_[c]).load(std::memory_order_acquire) || failed_; });
    });
  }

  // Every member of a team calls this, with the room that they share and its own one. What the
  // front leaves is kept apart from the room where it has to outlast a subtree.
  void eliminate(int64_t f, bool apart, Member me, Room<T, I>& room, Room<T, I>& own) {
    const Front& front = tree_.fronts[f];
    const bool leads = me.index == 0;
    if (leads && !failed_) arrange(front, me.size, room);
    me.meet();
    if (failed_) return;
    fill(front, me.share(front.width), room);
    me.meet();
    if (me.size > 1) {
      factor_together(front, me, room, own);
    } else if (front.is_small()) {
      factor_small(front, room);
    } else {
      factor_alone(front, room);
    }
    me.meet();
    if (leads) reserve(f, apart, room, own.packed);
    me.meet();
    if (failed_) return;
    pack(f, me, room);
    me.meet();
  }

  // ---- Filling

  // Finds the place of each row.
  void arrange(const Front& front, int threads, Room<T, I>& room) {
    const I* const first_row = tree_.first_row.data() + front.own.start;
    // Calls row(first column, number) for the matrix's rows.
    const auto each_row = [&](const auto& row) {
      int64_t column = 0;
      for (int64_t k = front.given.start; k < front.given.end(); ++k) {
        while (first_row[column + 1] <= k) ++column;
        row(column, tree_.rows[k]);
      }
    };
    int64_t* const next = room.reach;
    std::fill_n(next, front.width, int64_t{0});
    each_row([&](int64_t column, I) { ++next[column]; });
    each_below(front, [&](int64_t c) {
      const I* const places = tree_.places_of(tree_.fronts[c]);
      for (int64_t i = 0; i < left_[c].rows; ++i) ++next[places[i]];
    });
    int64_t rows = 0;
    for (int64_t j = 0; j < front.width; ++j) rows += std::exchange(next[j], rows);

    I* place = room.row_places;
    const auto put = [&](int64_t column, I source) {
      room.sources[next[column]] = source;
      *place++ = I(next[column]++);
    };
    each_row(put);
    each_below(front, [&](int64_t c) {
      const I* const places = tree_.places_of(tree_.fronts[c]);
      const FactoredFront<T, I>& below = factor_.fronts[c];
      for (int64_t i = 0; i < left_[c].rows; ++i) put(places[i], below.sources[below.rank + i]);
    });
    const I* const columns = tree_.columns_of(front);
    for (int64_t j = 0; j < front.width; ++j) room.column_places[columns[j]] = I(j);

    room.front = {room.elements, rows, front.width, std::max<int64_t>(rows, 1)};
    room.row = room.panel = room.first_panel[0] = 0;
    if (threads > 1) {
      blocks_.emplace(front.width, front.width, kPanel, 2 * kPanel, threads);
      if (!*blocks_) failed_ = true;
    }
  }

  // The row behind the last one that a panel touches whose last column is this one.
  static int64_t reach(const Room<T, I>& room, int64_t column) {
    return room.reach[std::min(column, room.front.columns - 1)];
  }

  void fill(const Front& front, Range mine, Room<T, I>& room) const {
    const Matrix<T>& f = room.front;
    for (int64_t j = mine.start; j < mine.end(); ++j) {
      std::fill_n(f.at(0, j), reach(room, j + kPanel - 1), T(0));
      room.errors[j] = {};
    }
    const I* row = room.row_places;
    for (int64_t k = front.given.start; k < front.given.end(); ++k, ++row) {
      for (int64_t e = a_.begin(tree_.rows[k]); e < a_.end(tree_.rows[k]); ++e) {
        const int64_t j = room.column_places[a_.column(e)];
        if (j >= mine.start && j < mine.end()) f(*row, j) += a_.val[e];
      }
    }
    each_below(front, [&](int64_t c) {
      const Front& child = tree_.fronts[c];
      const I* const places = tree_.places_of(child);
      const T* value = left_[c].values;
      for (int64_t k = 0; k < child.left_columns(); ++k) {
        const int64_t rows = std::min(k + 1, left_[c].rows), j = places[k];
        if (j >= mine.start && j < mine.end()) {
          for (int64_t i = 0; i < rows; ++i) f(row[i], j) = value[i];
          for (int64_t i = 0; i < kSamples; ++i) room.errors[j].lanes[i] += value[rows + i];
        }
        value += rows + kSamples;
      }
      row += left_[c].rows;
    });
  }

  // ---- Factoring

  // What the first rows of R leave of a column's errors.
  static Errors<T> errors_of(int64_t column, int64_t rows, const Room<T, I>& room) {
    const T* const r = room.front.at(0, column);
    Errors<T> even = room.errors[column], odd;  // one sum alone would wait for each addition
    for (int64_t i = 0; i + 1 < rows; i += 2) {
      even.lanes -= r[i] * room.shares[i].lanes;
      odd.lanes -= r[i + 1] * room.shares[i + 1].lanes;
    }
    if (rows % 2 == 1) even.lanes -= r[rows - 1] * room.shares[rows - 1].lanes;
    return {even.lanes + odd.lanes};
  }

  static T size_of(const Errors<T>& errors) {
    const auto sizes = __builtin_elementwise_abs(errors.lanes);
    const auto sums = sizes.lo + sizes.hi;
    return sums.x + sums.y;
  }

  // More than this is left of a column that doesn't depend on others.
  T tolerance(int64_t column, const Errors<T>& errors) const {
    return std::max(tolerances_[column] + size_of(errors), least_);
  }

  // Whether no more is left of a column than errors. Else this is the diagonal element of the next
  // row of R.
  bool is_dependent(const Front& front, int64_t j, int64_t row, T diagonal,
                    Room<T, I>& room) const {
    const int64_t column = tree_.columns_of(front)[j];
    const Errors<T> errors = errors_of(j, row, room);
    if (std::abs(diagonal) <= tolerance(column, errors)) return true;
    // A column's samples are never all small, and hardly any two columns cancel each other in all.
    // They are the same for every number of threads.
    using Numbers = int16_t __attribute__((ext_vector_type(kSamples)));
    const auto random = std::bit_cast<Numbers>(roz::scatter(column));
    Errors<T> own{__builtin_convertvector(random, typename Errors<T>::Vector) + T(0.5)};
    own.lanes *= T(kUsual) * tolerances_[column] / size_of(own);
    room.shares[row].lanes = (errors.lanes + own.lanes) / diagonal;
    return false;
  }

  // Notes a reflector that begins in the next row.
  static void add_reflector(Room<T, I>& room, int64_t column, int64_t end) {
    room.column_of[room.row] = column;
    room.end[room.row++] = end;
  }

  // One reflector after the other.
  void factor_small(const Front& front, Room<T, I>& room) const {
    const Matrix<T>& f = room.front;
    for (int64_t j = 0; j < f.columns; ++j) {
      const int64_t i = room.row, rows = room.reach[j] - i;
      if (rows > 0) {
        T* const x = f.at(i, j);
        const T norm = length(rows, x);
        const T diagonal = rows == 1 ? *x : -std::copysign(norm, *x);
        if (j >= front.own.length || !is_dependent(front, j, i, diagonal, room)) {
          T& tau = room.tau[i];
          make_reflector(rows, norm, x, tau);
          if (tau != T(0)) {
            const T first = std::exchange(*x, T(1));
            reflect_left(Reflector<T>{tau, x}, f.block({i, rows}, {j + 1, f.columns - j - 1}));
            *x = first;
          }
          add_reflector(room, j, i + rows);
        }
      }
      room.filled[j] = room.row;
    }
  }

  static T length(int64_t rows, const T* x) {
#pragma clang fp reassociate(on) contract(fast)
    T sum = 0;
    for (int64_t i = 0; i < rows; ++i) sum += x[i] * x[i];
    constexpr T kLeast = std::numeric_limits<T>::min() / std::numeric_limits<T>::epsilon();
    if (sum >= kLeast && sum <= std::numeric_limits<T>::max()) return std::sqrt(sum);
    return Lapack<T>::lange('F', rows, 1, x, rows, nullptr);
  }

  static void make_reflector(int64_t rows, T norm, T* x, T& tau) {
    constexpr T kLeast = std::numeric_limits<T>::min() / std::numeric_limits<T>::epsilon();
    if (!(norm >= kLeast) || rows == 1) return Lapack<T>::larfg(rows, x, x + 1, 1, &tau);
    const T beta = -std::copysign(norm, *x), below = *x - beta;
    tau = -below / beta;
    for (int64_t i = 1; i < rows; ++i) x[i] /= below;
    *x = beta;
  }

  // Factors some columns that have got all reflectors before them, panel by panel.
  void factor_columns(const Front& front, Range columns, Room<T, I>& room, T* products) const {
    const Matrix<T>& f = room.front;
    int64_t width = kPanel;
    for (int64_t j = columns.start; j < columns.end();) {
      const int64_t i = room.row;
      if (room.reach[j] <= i) {
        room.filled[j++] = i;
        continue;
      }
      const int64_t wide = std::min(width, columns.end() - j), end = room.reach[j + wide - 1];
      const Matrix<T> panel = f.block({i, end - i}, {j, wide});
      const Matrix<T> t{&room.factors[i * kPanel], kPanel, kPanel, kPanel};
      int64_t count = std::min(panel.rows, wide);
      OneWorker alone;
      QrPanel<T, OneWorker>(panel, &room.tau[i], alone, {kPanel, t.data, products, kPanel * kPanel})
          .factor(t);

      // The first column that depends on others ends the panel. It must not take a row from those
      // behind it.
      const int64_t own = std::min(front.own.length - j, wide);
      int64_t good = 0;
      while (good < std::min(own, count) &&
             !is_dependent(front, j + good, i + good, panel(good, good), room)) {
        ++good;
      }
      const bool depends = good < own;
      if (depends) {
        undo(panel, {good, count - good}, room, t, products);
        count = good;
        width = std::max<int64_t>(good, 4);
      } else {
        width = std::min(2 * width, kPanel);
      }
      const Panel made{i, j, count, end};
      const int64_t done = depends ? good + 1 : wide;
      for (int64_t k = 0; k < count; ++k) {
        // Where no row reaches this column yet, its vector has only zeros.
        add_reflector(room, j + k, std::max(room.reach[j + k], room.row + 1));
      }
      for (int64_t k = 0; k < done; ++k) room.filled[j + k] = i + std::min(k + 1, count);
      if (count > 0) {
        room.panels[room.panel++] = made;
        complete_vectors(made, room);
        apply(made, {j + wide, columns.end() - j - wide}, room, products);
      }
      j += done;
    }
  }

  // Takes the last reflectors of a panel back from its columns.
  static void undo(const Matrix<T>& panel, Range some, Room<T, I>& room, const Matrix<T>& t,
                   T* products) {
    if (some.length == 0) return;
    const Range below{some.start, panel.rows - some.start};
    const Matrix<T> v{room.vectors, below.length, some.length, below.length};
    for (int64_t k = 0; k < some.length; ++k) {
      T* const column = panel.at(some.start, some.start + k);
      std::copy_n(column, below.length, v.at(0, k));
      std::fill(column + k + 1, column + below.length, T(0));
    }
    const Range columns{some.start, panel.columns - some.start};
    Reflectors<T>{Direction::kForward, Storage::kByColumns, v, nullptr}
        .together(t.at(some.start, some.start), t.ld)
        .apply(Side::kLeft, Operation::kPlain, panel.block(some, columns),
               panel.block({some.end(), panel.rows - some.end()}, columns), products);
  }

  static Matrix<T> vectors_of(const Panel& panel, const Room<T, I>& room) {
    return room.front.block({panel.row, panel.end - panel.row}, {panel.column, panel.count});
  }
  static Matrix<T> square_of(const Panel& panel, T* squares) {
    return {squares + panel.row * kPanel, panel.count, panel.count, kPanel};
  }

  // Writes out the ones and zeros of the vectors, and the zeros of T, so that plain products do.
  static void complete_vectors(const Panel& panel, Room<T, I>& room) {
    const Matrix<T> v = vectors_of(panel, room), t = square_of(panel, room.factors),
                    corner = square_of(panel, room.corners);
    for (int64_t j = 0; j < panel.count; ++j) {
      std::copy_n(v.at(0, j), j + 1, corner.at(0, j));
      std::fill_n(v.at(0, j), j, T(0));
      v(j, j) = 1;
      std::fill(t.at(j + 1, j), t.at(panel.count, j), T(0));
    }
  }
  static void restore_corners(Room<T, I>& room) {
    for (int64_t p = 0; p < room.panel; ++p) {
      const Panel& panel = room.panels[p];
      const Matrix<T> v = vectors_of(panel, room), corner = square_of(panel, room.corners);
      for (int64_t j = 0; j < panel.count; ++j) std::copy_n(corner.at(0, j), j + 1, v.at(0, j));
    }
  }

  // C = C - V T^T V^T C for some columns.
  static void apply(const Panel& panel, Range columns, Room<T, I>& room, T* products) {
    if (columns.length <= 0) return;
    const Matrix<T> v = vectors_of(panel, room);
    const Matrix<T> c = room.front.block({panel.row, v.rows}, columns);
    const Matrix<T> first{products, panel.count, columns.length, panel.count};
    const Matrix<T> second{products + panel.count * columns.length, panel.count, columns.length,
                           panel.count};
    OneThread::gemm(T(1), transposed(v), c, T(0), first);
    OneThread::gemm(T(1), transposed(square_of(panel, room.factors)), first, T(0), second);
    OneThread::gemm(T(-1), v, second, T(1), c);
  }

  void factor_alone(const Front& front, Room<T, I>& room) const {
    for (int64_t j = 0; j < front.width; j += kPanel) {
      const Range columns{j, std::min(kPanel, front.width - j)};
      const int64_t first = room.panel;
      factor_columns(front, columns, room, room.products);
      for (int64_t p = first; p < room.panel; ++p) {
        apply(room.panels[p], {columns.end(), front.width - columns.end()}, room, room.products);
      }
    }
  }

  void factor_together(const Front& front, Member me, Room<T, I>& room, Room<T, I>& own) {
    T* const products = own.products;
    blocks_->run(
        me,
        [&](int64_t from, int64_t to) {
          for (int64_t p = room.first_panel[from]; p < room.first_panel[from + 1]; ++p) {
            apply(room.panels[p], blocks_->columns(to), room, products);
          }
        },
        [&](int64_t block) {
          factor_columns(front, blocks_->columns(block), room, products);
          room.first_panel[block + 1] = room.panel;
        },
        [](int64_t) {});
  }

  // ---- Packing

  // Finds a place for everything that is kept of a front.
  void reserve(int64_t f, bool apart, Room<T, I>& room, PackedMemory::End& end) {
    const Front& front = tree_.fronts[f];
    FactoredFront<T, I>& made = factor_.fronts[f];
    restore_corners(room);
    made.rows = room.front.rows;
    made.width = front.width;
    made.own = front.own.length;
    made.rank = made.own > 0 ? room.filled[made.own - 1] : 0;
    made.reflectors = room.row;
    int64_t vectors = 0;
    for (int64_t i = 0; i < room.row; ++i) {
      room.offset[i] = vectors;
      vectors += room.end[i] - i - 1;
    }
    const bool in_order = made.rank == made.own;
    const int64_t values = round_up(made.rank * made.width + made.reflectors + vectors, 8);
    const int64_t numbers = made.rows + made.reflectors + (in_order ? 0 : made.width);
    char* const memory = factor_.memory.template take<char>(
        end, values * int64_t(sizeof(T)) + numbers * int64_t(sizeof(I)));

    // What came from below isn't needed any more.
    each_below(front, [&](int64_t c) {
      if (!left_[c].apart) room.next_left = left_[c].values;
    });
    Left& left = left_[f];
    left.rows = made.reflectors - made.rank;
    left.apart = apart;
    const int64_t elements = elements_before(front.left_columns(), left.rows);
    left.values = apart ? factor_.memory.template take<T>(end, elements)
                        : std::exchange(room.next_left, room.next_left + elements);
    if (!memory || !left.values) {
      failed_ = true;
      return;
    }
    made.r = reinterpret_cast<T*>(memory);
    made.tau = made.r + made.rank * made.width;
    made.vectors = made.tau + made.reflectors;
    made.sources = reinterpret_cast<I*>(made.r + values);
    made.ends = made.sources + made.rows;
    made.columns = tree_.columns_of(front);
    if (in_order) return;
    I* const columns = made.ends + made.reflectors;
    for (int64_t j = 0; j < made.width; ++j) {
      columns[packed_column(room, made, j)] = made.columns[j];
    }
    made.columns = columns;
  }

  // Where a column stands in the packed R.
  static int64_t packed_column(const Room<T, I>& room, const FactoredFront<T, I>& made, int64_t j) {
    if (j >= made.own) return j;
    const int64_t filled = room.filled[j];
    const bool depends = filled == (j > 0 ? room.filled[j - 1] : 0);
    return depends ? made.rank + j - filled : filled - 1;
  }

  void pack(int64_t f, Member me, Room<T, I>& room) {
    const FactoredFront<T, I>& made = factor_.fronts[f];
    const Matrix<T>& from = room.front;
    const Range columns = me.share(made.width), reflectors = me.share(made.reflectors);
    for (int64_t j = columns.start; j < columns.end(); ++j) {
      const int64_t filled = std::min(room.filled[j], made.rank);
      const int64_t place = packed_column(room, made, j);
      T* const to = made.r + place * made.rank;
      std::copy_n(from.at(0, j), filled, to);
      std::fill(to + filled, to + made.rank, T(0));
      if (j < made.own) {
        const int64_t column = made.columns[place];
        const bool depends = place >= made.rank;
        if (depends) tolerances_[column] = tolerance(column, errors_of(j, filled, room));
        continue;
      }
      const int64_t k = j - made.own, rows = std::min(k + 1, left_[f].rows);
      const int64_t left = std::min(room.filled[j] - made.rank, rows);
      T* const up = left_[f].values + elements_before(k, left_[f].rows);
      std::copy_n(from.at(made.rank, j), left, up);
      std::fill(up + left, up + rows, T(0));
      const Errors<T> errors = errors_of(j, made.rank, room);
      for (int i = 0; i < kSamples; ++i) up[rows + i] = errors.lanes[i];
    }
    for (int64_t i = reflectors.start; i < reflectors.end(); ++i) {
      const int64_t end = room.end[i];
      made.tau[i] = room.tau[i];
      made.ends[i] = I(end);
      std::copy_n(from.at(i + 1, room.column_of[i]), end - i - 1, made.vectors + room.offset[i]);
    }
    if (me.index == 0) std::copy_n(room.sources, made.rows, made.sources);
  }

  const FrontTree<I>& tree_;
  const Csr<T, I>& a_;
  const T least_;
  T* tolerances_;
  QrFactor<T, I>& factor_;
  Array<int64_t> single_, shared_;  // the fronts of the top that one thread takes, and the others
  Array<char> done_;                // fronts of which others have to know
  Array<Left> left_;
  Array<Room<T, I>> rooms_;  // of the threads
  Room<T, I> top_;           // that they share
  std::optional<BlockColumns> blocks_;
  std::atomic<bool> failed_{false};
};

}  // namespace

template <class T, class I>
bool factor_fronts(const FrontTree<I>& tree, const Csr<T, I>& a, T least, T* tolerances,
                   QrFactor<T, I>& factor) {
  factor.fronts.resize(tree.fronts.size());
  factor.memory.clear();
  return Elimination<T, I>(tree, a, least, tolerances, factor).run();
}

#define INSTANTIATE(T, I) \
  template bool factor_fronts(const FrontTree<I>&, const Csr<T, I>&, T, T*, QrFactor<T, I>&);
INSTANTIATE(float, int32_t)
INSTANTIATE(double, int32_t)
INSTANTIATE(float, int64_t)
INSTANTIATE(double, int64_t)

}  // namespace dod::sparse
