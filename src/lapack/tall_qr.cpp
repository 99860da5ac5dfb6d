// QR of matrices with many more rows than columns, and products with its Q.
#include <dod/lapack.h>

#include "src/lapack/apply_q.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/qr_panels.hpp"
#include "src/lapack/work_space.hpp"

namespace dod {
namespace {

// How the rows are cut. Each block is factored in steps that a cache holds: the first takes
// `height` rows, each later one fewer, which are stacked under the triangle of the step before. At
// last the triangles of all blocks are stacked and factored. The array t has a head of five
// elements, the scalar factors of the stacked triangles and those of all steps, for each block as
// many as the longest may need.
struct TallShape {
  static constexpr int64_t kHead = 5, kMark = 2, kHighest = 10000;

  int64_t rows, columns, height, blocks;

  static TallShape choose(int64_t rows, int64_t columns, int64_t element_size) {
    // Below so many rows for a column blocks don't pay for the triangles that they leave.
    constexpr int64_t kTall = 8, kCache = 1 << 20;
    const int64_t n = std::max<int64_t>(1, columns);
    if (rows < kTall * n) return {rows, columns, 2 * (rows + columns) + 1, 1};
    // A call must find the room that a query told, whatever else runs then.
    const int threads = choose_for_long([=] {
      return threads_for({.multiplications = double(rows) * double(columns) * double(columns)});
    });
    return {rows, columns, std::max(kTall * n, std::min(kHighest, kCache / (element_size * n))),
            std::min<int64_t>(threads, 2 * rows / (kTall * n))};
  }

  int64_t step_rows() const { return height - columns; }
  int64_t most_steps() const { return rows / blocks / step_rows() + 1; }
  int64_t length() const { return kHead + columns * (1 + blocks * most_steps()); }

  Range block(int64_t block) const { return balanced_range(rows, block, blocks); }
  int64_t steps(int64_t j) const {
    return 1 + (std::max<int64_t>(0, block(j).length - height) + step_rows() - 1) / step_rows();
  }
  // What the head of t says of a Q of so many rows; no blocks if getsqr didn't leave it, or had too
  // little room for the rest.
  template <class T>
  static TallShape read(int64_t rows, const T* t, int64_t tsize) {
    if (tsize < kHead) return {};
    const auto head = [&](int index) { return double(std::real(t[index])); };
    const double columns = head(2), height = head(3), blocks = head(4), most = double(rows);
    if (head(1) == kMark && columns >= 0 && columns <= most && height > columns &&
        height <= 4 * most + kHighest && blocks >= 1 && blocks <= most + 1 &&
        blocks * columns <= most) {
      const TallShape shape{rows, int64_t(columns), int64_t(height), int64_t(blocks)};
      if (as_work_size<T>(shape.length()) == t[0] && shape.length() <= tsize) return shape;
    }
    return {};
  }

  // The rows that a step takes from the matrix.
  Range step(int64_t j, int64_t index) const {
    const Range all = block(j);
    const int64_t start = index == 0 ? 0 : height + (index - 1) * step_rows();
    return {all.start + start, std::min(index == 0 ? height : step_rows(), all.length - start)};
  }
  // Where the factors of a step lie in t.
  int64_t factors(int64_t j, int64_t index) const {
    return kHead + columns * (1 + j * most_steps() + index);
  }
  // A block's triangle, and its place among the stacked ones.
  Range triangle(int64_t j) const { return {block(j).start, columns}; }
  Range stacked(int64_t j) const { return {j * columns, columns}; }
};

template <class T>
void copy(Part part, const Matrix<const Plain<T>>& from, const Matrix<T>& to) {
  copy_columns(part, from.rows, {0, from.columns}, from.data, from.ld, to.data, to.ld);
}

// A triangle over zeros.
template <class T>
void copy_triangle(const Matrix<const Plain<T>>& from, const Matrix<T>& to) {
  set_columns(Part::kLower, to.rows, {0, to.columns}, T(0), T(0), to.data, to.ld);
  copy(Part::kUpper, from, to);
}

// ---- Factorization

#define GEQRF(p, T)                                                    \
  int64_t geqrf(const Matrix<T>& a, T* tau, T* work) {                 \
    constexpr ByValue run{dod_lapack_##p##geqrf};                      \
    return run(a.rows, a.columns, a.data, a.ld, tau, work, a.columns); \
  }
DOD_FOR_EACH_TYPE(GEQRF)
#undef GEQRF

template <class T>
class TallQr {
 public:
  TallQr(const TallShape& shape, const Matrix<T>& a, T* t) : shape_(shape), a_(a), t_(t) {}

  int64_t room() const {
    return (stacked_rows() + 1) * shape_.columns + shape_.blocks * step_room();
  }

  int64_t run(T* memory) const {
    const int64_t n = shape_.columns;
    T* const factors = t_ + TallShape::kHead;
    std::fill_n(factors, n, T(0));
    if (shape_.blocks == 1 && shape_.steps(0) == 1) {
      return geqrf(a_, t_ + shape_.factors(0, 0), memory);
    }
    const Matrix<T> stack{memory, stacked_rows(), n, stacked_rows()};
    T* const work = memory + stack.rows * n;
    run_parts(shape_.blocks, int(shape_.blocks), [&](int64_t j) {
      dod_lapack_omp_parallel_enter();
      factor_block(j, {work + n + j * step_room(), shape_.height, n, shape_.height});
      dod_lapack_omp_parallel_exit();
    });
    if (shape_.blocks == 1) return 0;
    for (int64_t j = 0; j < shape_.blocks; ++j) {
      copy_triangle<T>(a_.rows_of(shape_.triangle(j)), stack.rows_of(shape_.stacked(j)));
    }
    const int64_t info = geqrf(stack, factors, work);
    for (int64_t j = 0; j < shape_.blocks; ++j) {
      copy<T>(Part::kUpper, stack.rows_of(shape_.stacked(j)), a_.rows_of(shape_.triangle(j)));
    }
    return info;
  }

 private:
  int64_t stacked_rows() const { return shape_.blocks * shape_.columns; }
  // What a block needs to stack rows under a triangle; the first one is as long as any.
  int64_t step_room() const { return shape_.steps(0) > 1 ? shape_.height * shape_.columns : 0; }

  // stack has room for a step.
  void factor_block(int64_t j, const Matrix<T>& stack) const {
    factor_panel(a_.rows_of(shape_.step(j, 0)), t_ + shape_.factors(j, 0));
    if (shape_.steps(j) == 1) return;
    const Matrix<T> triangle = a_.rows_of(shape_.triangle(j));
    const Matrix<T> top = stack.rows_of({0, shape_.columns});
    copy_triangle<T>(triangle, top);
    for (int64_t i = 1; i < shape_.steps(j); ++i) {
      const Matrix<T> rows = a_.rows_of(shape_.step(j, i));
      const Matrix<T> below = stack.rows_of({shape_.columns, rows.rows});
      copy<T>(Part::kAll, rows, below);
      factor_panel(stack.rows_of({0, shape_.columns + rows.rows}), t_ + shape_.factors(j, i));
      copy<T>(Part::kAll, below, rows);
    }
    copy<T>(Part::kUpper, top, triangle);
  }

  TallShape shape_;
  Matrix<T> a_;
  T* t_;
};

template <class T>
int64_t getsqr(const RoutineName& name, const Matrix<T>& a, T* t, int64_t tsize, T* work,
               int64_t lwork) {
  if (const int64_t info = check_arguments(name, {{1, a.rows >= 0},
                                                  {2, 0 <= a.columns && a.columns <= a.rows},
                                                  {4, a.ld >= std::max<int64_t>(1, a.rows)}})) {
    return info;
  }
  const TallShape shape = TallShape::choose(a.rows, a.columns, sizeof(T));
  const TallQr<T> qr(shape, a, t);
  const int64_t room = std::max<int64_t>(1, qr.room());
  const T head[] = {as_work_size<T>(shape.length()), T(Real<T>(TallShape::kMark)),
                    T(Real<T>(shape.columns)), T(Real<T>(shape.height)), T(Real<T>(shape.blocks))};
  std::copy_n(head, TallShape::kHead, t);
  *work = as_work_size<T>(room);
  if (tsize == -1 || lwork == -1) return 0;
  if (tsize < shape.length()) return -6;
  const WorkSpace<T> memory(work, lwork, room);
  if (!memory.get()) return -8;
  const int64_t info = a.columns > 0 ? qr.run(memory.get()) : 0;
  *work = as_work_size<T>(room);
  return info;
}

// ---- Products

// C = op(Q) C or C op(Q). Q is the product of all steps of all blocks, in their order, and of the
// reflectors that have factored the stacked triangles; k is how many reflectors count of each.
template <class T>
class TallProduct {
 public:
  TallProduct(const TallShape& shape, int64_t k, const Matrix<const T>& a, const T* t, Side side,
              Operation operation, const Matrix<T>& c, int64_t width)
      : shape_(shape),
        a_(a.columns_of({0, k})),
        t_(t),
        side_(side),
        operation_(operation),
        c_(c),
        width_(block_width(width, k, vectors())),
        threads_(threads_for(
            {.multiplications = 2. * double(a.rows) * double(k) * double(count_vectors(side, c))})),
        stacked_(
            {Direction::kForward, Storage::kByColumns, stacked_v(nullptr), t + TallShape::kHead},
            side, operation, stacked_c(nullptr), width_) {}

  int64_t room() const {
    return stacked_rows() * (k() + vectors()) + std::max(stacked_.room(), threads_ * thread_room());
  }

  void run(T* memory) const {
    T* const work = memory + stacked_rows() * (k() + vectors());
    const bool ascending = (side_ == Side::kLeft) == (operation_ != Operation::kPlain);
    if (ascending) apply_steps(true, work);
    if (shape_.blocks > 1) apply_stacked(memory, work);
    if (!ascending) apply_steps(false, work);
  }

 private:
  int64_t k() const { return a_.columns; }
  int64_t vectors() const { return count_vectors(side_, c_); }
  int64_t stacked_rows() const { return shape_.blocks > 1 ? shape_.blocks * shape_.columns : 0; }
  int64_t thread_room() const { return width_ * (width_ + std::min(Runs::kLongest, vectors())); }

  void apply_steps(bool ascending, T* work) const {
    // With fewer blocks than threads several take up a block, each with its own vectors.
    const Runs runs(vectors(), int((threads_ + shape_.blocks - 1) / shape_.blocks));
    run_team(threads_, [&](Member me) {
      T* const factor = work + me.index * thread_room();
      share_parts(me, shape_.blocks * runs.count(), [&](int64_t part) {
        const int64_t j = part % shape_.blocks, count = shape_.steps(j);
        const Matrix<T> c = vectors_of(side_, c_, runs[part / shape_.blocks]);
        for (int64_t i = 0; i < count; ++i) {
          apply_step(ascending, j, ascending ? i : count - 1 - i, c, factor);
        }
      });
    });
  }

  void apply_step(bool ascending, int64_t j, int64_t step, const Matrix<T>& c, T* factor) const {
    const int64_t blocks = (k() + width_ - 1) / width_;
    const Range rows = shape_.step(j, step);
    for (int64_t b = 0; b < blocks; ++b) {
      const int64_t start = (ascending ? b : blocks - 1 - b) * width_;
      const Range some{start, std::min(width_, k() - start)};
      const Range units{shape_.block(j).start + start, some.length};
      // Later steps find their units in the triangle, where their vectors are zero but for them.
      const Range rest = step > 0 ? rows : Range{units.end(), rows.end() - units.end()};
      const BlockReflector<T> reflector{
          Direction::kForward,
          {Operand<T>(a_.block(units, some)), Triangle::kLower, step > 0},
          Operand<T>(a_.block(rest, some)),
          {factor, some.length, some.length, width_}};
      reflector.form_factor(t_ + shape_.factors(j, step) + start);
      reflector.apply(side_, operation_, elements_of(side_, c, units), elements_of(side_, c, rest),
                      factor + width_ * width_);
    }
  }

  // The vectors that have factored the triangles, and what of C they meet.
  Matrix<T> stacked_v(T* place) const { return {place, stacked_rows(), k(), stacked_rows()}; }
  Matrix<T> stacked_c(T* place) const {
    const int64_t rows = side_ == Side::kLeft ? stacked_rows() : c_.rows;
    return {place, rows, side_ == Side::kLeft ? c_.columns : stacked_rows(), rows};
  }

  void apply_stacked(T* memory, T* work) const {
    const Matrix<T> v = stacked_v(memory), c = stacked_c(memory + v.rows * v.columns);
    const auto each_block = [&](auto work_on) {
      run_parts(shape_.blocks, threads_, [&](int64_t j) {
        work_on(j, elements_of(side_, c_, shape_.triangle(j)),
                elements_of(side_, c, shape_.stacked(j)));
      });
    };
    each_block([&](int64_t j, const Matrix<T>& in_c, const Matrix<T>& in_stack) {
      copy_triangle<T>(a_.rows_of(shape_.triangle(j)), v.rows_of(shape_.stacked(j)));
      copy<T>(Part::kAll, in_c, in_stack);
    });
    stacked_.moved(v.data, c.data).run(work);
    each_block([&](int64_t, const Matrix<T>& in_c, const Matrix<T>& in_stack) {
      copy<T>(Part::kAll, in_stack, in_c);
    });
  }

  TallShape shape_;
  Matrix<const T> a_;
  const T* t_;
  Side side_;
  Operation operation_;
  Matrix<T> c_;
  int64_t width_;
  int threads_;
  ReflectorProduct<T> stacked_;  // its matrices get their places when it runs
};

template <class T>
int64_t gemtsqr(const RoutineName& name, char side, char trans, int64_t k, const T* a, int64_t lda,
                const T* t, int64_t tsize, const Matrix<T>& c, T* work, int64_t lwork) {
  const int64_t order = is_letter(side, 'L') ? c.rows : c.columns;
  const TallShape shape = TallShape::read(order, t, tsize);
  const int64_t info = check_arguments(name, {{1, is_one_of("LR", side)},
                                              {2, is_one_of(kParts<T> == 2 ? "NC" : "NT", trans)},
                                              {3, c.rows >= 0},
                                              {4, c.columns >= 0},
                                              {9, tsize >= TallShape::kHead},
                                              {8, shape.blocks > 0},
                                              {5, 0 <= k && k <= shape.columns},
                                              {7, lda >= std::max<int64_t>(1, order)},
                                              {11, c.ld >= std::max<int64_t>(1, c.rows)}});
  if (info) return info;
  if (c.empty() || k == 0) {
    *work = T(1);
    return 0;
  }
  const TallProduct<T> product(shape, k, {a, order, shape.columns, lda}, t, side_of(side),
                               is_letter(trans, 'N') ? Operation::kPlain : kAdjoint<T>, c,
                               tuning(1, name, order, k));
  const int64_t room = product.room();
  *work = as_work_size<T>(room);
  if (lwork == -1) return 0;
  const WorkSpace<T> memory(work, lwork, room);
  if (!memory.get()) return -13;
  product.run(memory.get());
  *work = as_work_size<T>(room);
  return 0;
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T)                                                                               \
  void dod_lapack_##p##getsqr(const int64_t* m, const int64_t* n, T* a, const int64_t* lda, T* t,  \
                              const int64_t* tsize, T* work, const int64_t* lwork,                 \
                              int64_t* info) {                                                     \
    *info = dod::getsqr<T>(#p "getsqr", {a, *m, *n, *lda}, t, *tsize, work, *lwork);               \
  }                                                                                                \
  void dod_lapack_##p##gemtsqr(const char* side, const char* trans, const int64_t* m,              \
                               const int64_t* n, const int64_t* k, const T* a, const int64_t* lda, \
                               const T* t, const int64_t* tsize, T* c, const int64_t* ldc,         \
                               T* work, const int64_t* lwork, int64_t* info) {                     \
    *info = dod::gemtsqr<T>(#p "gemtsqr", *side, *trans, *k, a, *lda, t, *tsize,                   \
                            {c, *m, *n, *ldc}, work, *lwork);                                      \
  }
DOD_FOR_EACH_TYPE(EXPORT)
