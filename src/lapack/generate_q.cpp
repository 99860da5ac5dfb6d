// The Q of a QR, LQ, QL or RQ factorization in place of its reflectors.
#include <dod/lapack.h>

#include <atomic>
#include <memory>

#include "src/lapack/apply_q.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/work_space.hpp"

namespace dod {
namespace {

// Takes vectors of the identity through the reflectors, run by run. Vectors of Q are columns of A,
// or rows, and lie where their own reflectors are. Those are needed by the run itself and by the
// runs that more reflectors reach. So the latter go first, and a run stays in memory of its own
// until they have passed its place.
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
                         .bytes = double(a.rows) * double(a.columns) * sizeof(T)})),
        runs_(count_runs(vectors_, threads_)) {}

  // The elements of memory that run() needs.
  int64_t room() const { return width_ * reflectors_.count() + threads_ * thread_room(); }

  // False, with nothing done, when memory is short.
  bool run(T* memory) const {
    const Buffer<Progress> passed = allocate<Progress>(runs_);
    if (!passed) return false;
    std::uninitialized_value_construct_n(passed.get(), runs_);
    const ReflectorBlocks<T> blocks{reflectors_, width_, memory};
    run_team(threads_, [&](Member me) {
      share_parts(me, blocks.count(), [&](int64_t block) { blocks.form_factor(block); });
      me.meet();
      T* const own = memory + width_ * reflectors_.count() + me.index * thread_room();
      share_parts(me, runs_, [&](int64_t turn) { make_run(blocks, turn, passed.get(), own); });
    });
    return true;
  }

 private:
  // How many reflectors a run has gone through, counted from the end where the first run begins.
  struct alignas(64) Progress {
    std::atomic<int64_t> reflectors;
  };

  // Several for each thread, as the later ones are less work, but none so narrow that products
  // suffer.
  static int64_t count_runs(int64_t vectors, int threads) {
    constexpr int64_t kNarrowest = 32, kWidest = 256;
    const int64_t usual = std::clamp<int64_t>(vectors / kNarrowest, threads, 4 * threads);
    return std::min(vectors, std::max(usual, vectors / kWidest));
  }

  int64_t longest_run() const { return (vectors_ + runs_ - 1) / runs_; }
  int64_t thread_room() const { return longest_run() * (reflectors_.order() + width_); }
  int64_t progress(Range some) const {
    return reflectors_.forward() ? reflectors_.count() - some.start : some.end();
  }

  void make_run(const ReflectorBlocks<T>& blocks, int64_t turn, Progress* passed, T* own) const {
    const bool forward = reflectors_.forward();
    const Range run = balanced_range(vectors_, forward ? runs_ - 1 - turn : turn, runs_);
    const Matrix<T> target = vectors_of(side_, a_, run);
    const Matrix<T> q{own, target.rows, target.columns, target.rows};
    T* const work = own + q.rows * q.columns;
    set_to_identity(run, q);
    // The reflectors that reach these vectors, from the run's own ones on.
    const Range own_reflectors{run.start - first_, run.length};
    const int64_t k = reflectors_.count();
    const Range reaching = forward ? Range{0, std::min(k, own_reflectors.end())}
                                   : Range{std::max<int64_t>(0, own_reflectors.start), k};
    for (int64_t step = 0; step < blocks.count(); ++step) {
      const Range block = blocks.range(forward ? blocks.count() - 1 - step : step);
      const int64_t start = std::max(block.start, reaching.start);
      const Range some{start, std::min(block.end(), reaching.end()) - start};
      if (some.length <= 0) continue;
      // Reflectors by rows make up the adjoint of Q.
      blocks.apply(some, side_, side_ == Side::kLeft ? Operation::kPlain : kAdjoint<T>, q, work);
      passed[turn].reflectors.store(progress(some), std::memory_order_release);
    }
    for (int64_t earlier = 0; earlier < turn; ++earlier) {
      spin_until([&] {
        return passed[earlier].reflectors.load(std::memory_order_acquire) >=
               std::min(k, progress(own_reflectors));
      });
    }
    copy_columns(Part::kAll, q.rows, {0, q.columns}, q.data, q.ld, target.data, target.ld);
  }

  // Q's vectors are the first ones of the identity, or the last ones, reflected.
  void set_to_identity(Range run, const Matrix<T>& q) const {
    set_columns(Part::kAll, q.rows, {0, q.columns}, T(0), T(0), q.data, q.ld);
    const int64_t shift = reflectors_.forward() ? 0 : reflectors_.order() - vectors_;
    for (int64_t i = 0; i < run.length; ++i) {
      const int64_t element = run.start + i + shift;
      (side_ == Side::kLeft ? q(element, i) : q(i, element)) = T(1);
    }
  }

  Side side_;
  Matrix<T> a_;
  int64_t vectors_, first_;  // the first vector that has a reflector
  Reflectors<T> reflectors_;
  int64_t width_;
  int threads_;
  int64_t runs_;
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
    if (!memory.get() || !q.run(memory.get())) {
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
DOD_FOR_EACH_Q(EXPORT, org, ung)
