// The Q of a QR, LQ, QL or RQ factorization in place of its reflectors.
#include <dod/lapack.h>

#include "src/lapack/apply_q.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/work_space.hpp"

namespace dod {
namespace {

// Applies the blocks of reflectors to vectors of the identity, which are columns of A, or rows
// where the reflectors are. A block touches only vectors whose own reflectors come with it or came
// before; so it makes room for its own when it is their turn.
template <class T>
class GeneratedQ {
 public:
  GeneratedQ(Direction direction, Storage storage, int64_t k, const T* tau, const Matrix<T>& a,
             int64_t width)
      : side_(storage == Storage::kByColumns ? Side::kLeft : Side::kRight),
        a_(a),
        vectors_(count_vectors(side_, a)),
        first_(direction == Direction::kForward ? 0 : vectors_ - k),
        reflectors_{direction, storage, vectors_of(side_, a, {first_, k}), tau},
        width_(std::max<int64_t>(1, std::min(width, k))),
        threads_(
            threads_for({.multiplications = 2. * double(a.rows) * double(a.columns) * double(k),
                         .bytes = double(a.rows) * double(a.columns) * sizeof(T)})) {}

  // The elements of memory that run() needs.
  int64_t room() const {
    return width_ * (reflectors_.count() + 2 * order() + threads_ * run_length());
  }

  void run(T* memory) const {
    const ReflectorBlocks<T> blocks{reflectors_, width_, memory};
    const int64_t count = blocks.count();
    T* const copies = memory + width_ * reflectors_.count();
    run_team(threads_, [&](Member me) {
      T* const work = copies + width_ * (2 * order() + me.index * run_length());
      share_parts(me, count, [&](int64_t block) { blocks.form_factor(block); });
      me.meet();
      clear(me, {reflectors_.forward() ? reflectors_.count() : 0, vectors_ - reflectors_.count()});
      // While one block is applied, the next one's reflectors are set aside.
      for (int64_t step = 0; step <= count; ++step) {
        const auto at = [&](int64_t s) { return reflectors_.forward() ? count - 1 - s : s; };
        const auto copy = [&](int64_t s) { return copies + s % 2 * width_ * order(); };
        if (step > 0) apply(me, blocks, at(step - 1), copy(step - 1), work);
        if (step < count) set_aside(me, blocks.range(at(step)), copy(step));
        me.meet();
      }
    });
  }

 private:
  int64_t order() const { return reflectors_.order(); }
  int64_t run_length() const { return std::min(Runs::kLongest, vectors_); }
  // How far the vectors of the identity stand from its first ones.
  int64_t shift() const { return reflectors_.forward() ? 0 : order() - vectors_; }
  // The vectors with the reflectors of a block.
  Range own(Range some) const { return {first_ + some.start, some.length}; }
  Matrix<T> as_copy(const Matrix<T>& own, T* copy) const {
    return {copy, own.rows, own.columns, own.rows};
  }

  void set_aside(Member me, Range some, T* copy) const {
    const Matrix<T> from = vectors_of(side_, a_, own(some)), to = as_copy(from, copy);
    copy_columns(Part::kAll, from.rows, me.share(from.columns), from.data, from.ld, to.data, to.ld);
    clear(me, own(some));
  }

  // Vectors of A become those of the identity.
  void clear(Member me, Range some) const {
    const Matrix<T> vectors = vectors_of(side_, a_, some);
    const Range columns = me.share(vectors.columns);
    const int64_t first = some.start + shift();
    for (int64_t j = columns.start; j < columns.end(); ++j) {
      std::fill_n(vectors.at(0, j), vectors.rows, T(0));
      const int64_t i = side_ == Side::kLeft ? j + first : j - first;
      if (0 <= i && i < vectors.rows) vectors(i, j) = T(1);
    }
  }

  void apply(Member me, const ReflectorBlocks<T>& blocks, int64_t block, T* copy, T* work) const {
    const Range some = blocks.range(block), elements = reflectors_.touched(some);
    const Range changed = reflectors_.forward() ? Range{some.start, vectors_ - some.start}
                                                : Range{0, own(some).end()};
    Reflectors<T> part = reflectors_.part(some);
    part.stored = elements_of(side_, as_copy(vectors_of(side_, a_, own(some)), copy), elements);
    const Matrix<T> q = elements_of(side_, vectors_of(side_, a_, changed), elements);
    const Runs runs(changed.length, me.size);
    // Reflectors by rows make up the adjoint of Q.
    const Operation operation = side_ == Side::kLeft ? Operation::kPlain : kAdjoint<T>;
    share_parts(me, runs.count(), [&](int64_t run) {
      blocks.apply(block, part, side_, operation, vectors_of(side_, q, runs[run]), work);
    });
  }

  Side side_;
  Matrix<T> a_;
  int64_t vectors_, first_;  // the first vector that has a reflector
  Reflectors<T> reflectors_;
  int64_t width_;
  int threads_;
};

// kernel is the sequential routine of the same name.
template <class T, class Kernel>
int64_t generate_q(const RoutineName& name, Direction direction, Storage storage, Kernel kernel,
                   int64_t k, const Matrix<T>& a, const T* tau, T* work, int64_t lwork) {
  const bool by_columns = storage == Storage::kByColumns;
  const int64_t vectors = by_columns ? a.columns : a.rows;
  const int64_t info = check_arguments(
      name, {{1, a.rows >= 0},
             {2, by_columns ? 0 <= a.columns && a.columns <= a.rows : a.columns >= a.rows},
             {3, 0 <= k && k <= vectors},
             {5, a.ld >= std::max<int64_t>(1, a.rows)},
             {8, lwork >= std::max<int64_t>(1, vectors) || lwork == -1}});
  if (info) return info;
  if (vectors == 0) {
    *work = T(1);
    return 0;
  }
  const GeneratedQ<T> q(direction, storage, k, tau, a, tuning(1, name, a.rows, a.columns));
  const int64_t room = std::max(vectors, q.room());
  if (lwork != -1) {
    const WorkSpace<T> memory(work, lwork, room);
    if (memory.get()) {
      q.run(memory.get());
    } else {
      kernel(a.rows, a.columns, k, a.data, a.ld, tau, work, lwork);
    }
  }
  *work = as_work_size<T>(room);
  return 0;
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T, routine, direction, storage)                                                  \
  void dod_lapack_##p##routine(const int64_t* m, const int64_t* n, const int64_t* k, T* a,         \
                               const int64_t* lda, const T* tau, T* work, const int64_t* lwork,    \
                               int64_t* info) {                                                    \
    *info = dod::generate_q<T>(#p #routine, dod::Direction::direction, dod::Storage::storage,      \
                               dod::Lapack<T>::routine, *k, {a, *m, *n, *lda}, tau, work, *lwork); \
  }
#define EXPORT_SHAPES(p, T, org)               \
  EXPORT(p, T, org##qr, kForward, kByColumns)  \
  EXPORT(p, T, org##lq, kForward, kByRows)     \
  EXPORT(p, T, org##ql, kBackward, kByColumns) \
  EXPORT(p, T, org##rq, kBackward, kByRows)
EXPORT_SHAPES(s, float, org)
EXPORT_SHAPES(d, double, org)
EXPORT_SHAPES(c, dod_complex_float, ung)
EXPORT_SHAPES(z, dod_complex_double, ung)
