// Several sequences of plane rotations, one after the other, on all cores.
#include <dod/lapack.h>

#include "core/service/letter.hpp"
#include "src/lapack/rotations.hpp"

namespace dod {
namespace {

// Rotation i turns element i with the last one, or the first one with element i + 1: no two of a
// sequence may change places.
template <class R>
void turn_with_end(Side side, bool with_last, const RotationSequence<R>& sequence,
                   const Matrix<R>& x) {
  // A rotation acts on one pair of elements in each of the vectors; last is the index of their
  // final element and so also the number of rotations.
  const int64_t vectors = count_vectors(side, x), last = count_vectors(other(side), x) - 1;
  // From the left the vectors are columns and their elements lie side by side; from the right they
  // are rows, with a step of ld between elements.
  const int64_t to_next = side == Side::kLeft ? 1 : x.ld,
                to_vector = side == Side::kLeft ? x.ld : 1;
  // plane(turn) gives the rotation whose turn it is, forwards or backwards. With four elements,
  // rotations 0, 1 and 2 turn the pairs (0, 3), (1, 3), (2, 3) with the last element, or (0, 1),
  // (0, 2), (0, 3) with the first.
  for (int64_t turn = 0; turn < last; ++turn) {
    const int64_t i = sequence.plane(turn);
    Kernels<R>::rot(vectors, x.data + (with_last ? i : 0) * to_next, to_vector,
                    x.data + (with_last ? last : i + 1) * to_next, to_vector, sequence.c[i],
                    sequence.s[i]);
  }
}

template <class R>
void lasr3(char side_letter, char pivot, char direct, int64_t k, const R* cs, int64_t ldcs,
           const Matrix<R>& a) {
  const Side side = side_of(side_letter);
  const int64_t planes = count_vectors(other(side), a) - 1;
  // Unknown letters and vectors of fewer than two elements leave the matrix as it is, without an
  // error.
  if (planes < 1 || !(is_letter(direct, 'F') || is_letter(direct, 'B'))) return;
  // Each sequence takes two columns of cs, cosines and then sines: with ldcs = 10, sequence 1
  // starts at elements 20 and 30.
  const auto sequence = [=](int64_t i) -> RotationSequence<R> {
    const R* const c = cs + 2 * i * ldcs;
    return {{0, planes}, is_letter(direct, 'F'), c, c + ldcs};
  };
  if (is_letter(pivot, 'V')) return turn_all(side, k, sequence, a);
  if (!is_letter(pivot, 'T') && !is_letter(pivot, 'B')) return;
  const int64_t vectors = count_vectors(side, a);
  // Threads divide the vectors and not the rotations, so each vector gets all k sequences in
  // order. A negative k counts as no work.
  split(vectors, threads_for<R>(vectors * std::max<int64_t>(k, 0) * planes), [=](Slice some) {
    for (int64_t i = 0; i < k; ++i) {
      turn_with_end(side, is_letter(pivot, 'B'), sequence(i), vectors_of(side, a, some));
    }
  });
}

}  // namespace
}  // namespace dod

#define EXPORT_NAMED(routine, T)                                                               \
  void dod_lapack_##routine(const char* side, const char* pivot, const char* direct,           \
                            const int64_t* m, const int64_t* n, const int64_t* k, const T* cs, \
                            const int64_t* ldcs, T* a, const int64_t* lda, T*, const int64_t*, \
                            int64_t*) {                                                        \
    dod::lasr3(*side, *pivot, *direct, *k, cs, *ldcs, {a, *m, *n, *lda});                      \
  }
// Both names run the same code; the work array, its length and info are ignored.
#define EXPORT(p, T)        \
  EXPORT_NAMED(p##lasr3, T) \
  EXPORT_NAMED(p##lasr3_csd, T)
DOD_FOR_EACH_REAL(EXPORT)
