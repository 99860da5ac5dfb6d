// Products with the Q of a QR, LQ, QL or RQ factorization.
#include "src/lapack/apply_q.hpp"

#include <dod/lapack.h>

#include "src/lapack/arguments.hpp"
#include "src/lapack/work_space.hpp"

namespace dod {
namespace {

// What a caller hands over: C is m x n.
template <class T>
struct Call {
  char side, trans;
  // The number of reflectors, which a holds as columns (order() x k) or as rows (k x order()).
  int64_t k;
  const T* a;
  int64_t lda;
  const T* tau;
  Matrix<T> c;
  T* work;
  int64_t lwork;

  // Q is square and meets C along this side: for a 5 x 3 matrix C, Q from the left has order 5 and
  // changes 3 vectors, from the right order 3 and 5 vectors.
  int64_t order() const { return is_letter(side, 'L') ? c.rows : c.columns; }
  int64_t vectors() const { return is_letter(side, 'L') ? c.columns : c.rows; }
};

template <class T>
int64_t apply_q(const RoutineName& name, Direction direction, Storage storage,
                const Call<T>& call) {
  const bool by_columns = storage == Storage::kByColumns;
  const auto& [side, trans, k, a, lda, tau, c, work, lwork] = call;
  const int64_t order = call.order();
  const bool empty = c.empty() || k == 0;
  // The numbers are positions in the exported routine's argument list, so lda is 7 and ldc is 10.
  // An lwork of -1 passes because it only asks for the size.
  const int64_t info =
      check_arguments(name, {{1, is_one_of("LR", side)},
                             {2, is_one_of(kParts<T> == 2 ? "NC" : "NT", trans)},
                             {3, c.rows >= 0},
                             {4, c.columns >= 0},
                             {5, 0 <= k && k <= order},
                             {7, lda >= std::max<int64_t>(1, by_columns ? order : k)},
                             {10, c.ld >= std::max<int64_t>(1, c.rows)},
                             {12, lwork >= (empty ? 1 : call.vectors()) || lwork == -1}});
  if (info) return info;
  if (empty) {
    *work = T(1);
    return 0;
  }
  const Reflectors<T> reflectors{
      direction, storage, {a, by_columns ? order : k, by_columns ? k : order, lda}, tau};
  // Reflectors by rows make up the adjoint of Q.
  const bool plain = is_letter(trans, 'N') == by_columns;
  const ReflectorProduct<T> product(reflectors, side_of(side),
                                    plain ? Operation::kPlain : kAdjoint<T>, c,
                                    tuning(1, name, order, k));
  // The size reported must also pass the check of lwork above. With one reflector, 1000 vectors
  // and one thread, product.room() is just 1 * (1 + 256) = 257, too little for that check.
  const int64_t room = std::max(call.vectors(), product.room());
  if (lwork != -1) {
    const WorkSpace<T> memory(work, lwork, room);
    if (memory.get()) {
      product.run(memory.get());
    } else {
      // Without memory for blocks the caller's own work is enough: lwork has been checked to hold
      // an element for each vector.
      product.run_one_by_one(work);
    }
  }
  *work = as_work_size<T>(room);
  return 0;
}

}  // namespace
}  // namespace dod

// Dereferences the pointer arguments and joins p and routine into the name that apply_q passes on
// to the argument check and the tuning.
#define EXPORT(p, T, routine, direction, storage)                                                  \
  void dod_lapack_##p##routine(const char* side, const char* trans, const int64_t* m,              \
                               const int64_t* n, const int64_t* k, const T* a, const int64_t* lda, \
                               const T* tau, T* c, const int64_t* ldc, T* work,                    \
                               const int64_t* lwork, int64_t* info) {                              \
    *info = dod::apply_q<T>(#p #routine, dod::Direction::direction, dod::Storage::storage,         \
                            {*side, *trans, *k, a, *lda, tau, {c, *m, *n, *ldc}, work, *lwork});   \
  }
DOD_FOR_EACH_Q(EXPORT, orm, unm)
