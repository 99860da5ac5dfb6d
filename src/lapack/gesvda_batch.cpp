// Singular value decompositions of many matrices of one shape, cut off after the values that count.
#include <dod/lapack_batch.h>

#include <algorithm>
#include <cmath>

#include "core/blas/reductions.hpp"
#include "core/lapack/kernels.hpp"
#include "src/lapack/batch.hpp"
#include "src/lapack/work_space.hpp"

namespace dod {
namespace {

// What the call as a whole fails with, apart from invalid arguments.
enum Status : int64_t { kNoMemory = 1, kNullAddress = 4 };

// What a matrix with a NaN or an infinite entry fails with. LAPACK says so for a NaN, but may
// search for ever where an entry is infinite.
constexpr int64_t kNoNumber = -4;

// Which singular values count.
enum Keep : int64_t { kByRank, kAboveTolerance, kAboveShareOfLargest };

// The choices of a call, read from four integers. keep holds a Keep, the others are 0 or 1.
struct Options {
  int64_t keep, values_only, unused, with_norms;

  template <class Int>
  static Options of(const Int* given) {
    constexpr Int kMost[] = {kAboveShareOfLargest, 1, 1, 1};
    for (int i = 0; i < 4; ++i) {
      // One value out of range discards all four: {2, 1, 0, 5} becomes {kByRank, 0, 0, 1}, that
      // is, the caller's ranks, with vectors and with norms.
      if (given[i] < 0 || given[i] > kMost[i]) return {kByRank, 0, 0, 1};
    }
    return {given[0], given[1], given[2], given[3]};
  }
};

// What the kernel works in.
template <class T>
struct Room {
  // length counts the elements of work. decompose() hands reals to the complex kernels only.
  T* work;
  int64_t length;
  Real<T>* reals;
  int64_t* integers;
};

// A = U S V^H with all vectors, or S alone where u is null. Overwrites A.
template <class T>
int64_t decompose(const Matrix<T>& a, Real<T>* s, T* u, int64_t ldu, T* vt, int64_t ldvt,
                  const Room<T>& room) {
  // 'A' fills U as m by m and V^H as n by n, however few singular values are kept later. The
  // choice hangs on u alone, so vt must be there whenever u is.
  const char vectors = u ? 'A' : 'N';
  if constexpr (kParts<T> == 2) {
    return Lapack<T>::gesdd(vectors, a.rows, a.columns, a.data, a.ld, s, u, ldu, vt, ldvt,
                            room.work, room.length, room.reals, room.integers);
  } else {
    return Lapack<T>::gesdd(vectors, a.rows, a.columns, a.data, a.ld, s, u, ldu, vt, ldvt,
                            room.work, room.length, room.integers);
  }
}

// How much room a thread needs for matrices of one shape. Its work starts with a copy of the
// matrix.
template <class T>
struct Needs {
  int64_t work, reals, integers;

  Needs(int64_t m, int64_t n, bool vectors) {
    const int64_t least = std::min(m, n), most = std::max(m, n);
    T length, any;
    T* const some = vectors ? &any : nullptr;
    // A length of -1 makes this a query: the kernel writes the size to length and touches no
    // matrix, so null will do for A and S. Where vectors are wanted, some has to differ from null,
    // or decompose() would ask for the smaller job.
    decompose<T>({nullptr, m, n, m}, nullptr, some, m, some, n, {&length, -1, nullptr, nullptr});
    work = m * n + told_work_size(length);
    // For a complex matrix of 100 by 20 this is 20 * max(107, 241) = 4820. Real kernels take no
    // such array, and 1 only keeps the size from being zero.
    reals = kParts<T> == 2 ? least * std::max(5 * least + 7, 2 * (most + least) + 1) : 1;
    integers = 8 * least;
  }
};

// The arguments of a call, as they come.
template <class T, class Int>
struct Decompositions {
  using R = Real<T>;

  // Held by reference, so this object must not outlive the call it is made for. The integers below
  // stay pointers, so that run() can find a null before it reads through it.
  const RoutineName& name;
  const Int* options;
  Int* rank;
  const Int *m, *n;
  const T* a;
  const Int *lda, *stride_a;
  R* s;
  const Int* stride_s;
  T* u;
  const Int *ldu, *stride_u;
  T* vt;
  const Int *ldvt, *stride_vt;
  const R* tol;
  R* aux;
  T* work;
  const Int *lwork, *batch_size;
  Int* info;

  // Returns the status of the call as a whole.
  int64_t run() const {
    // Only these four are needed to get past the test for an empty batch. With nothing to do the
    // call succeeds even if options, work or the arrays are null.
    if (!m || !n || !lwork || !batch_size) return kNullAddress;
    if (*m == 0 || *n == 0 || *batch_size == 0) return 0;
    const int64_t invalid =
        check_arguments(name, {{3, *m >= 0}, {4, *n >= 0}, {20, *batch_size >= 0}});
    if (invalid) return invalid;
    if (!options || !work) return kNullAddress;

    const Options chosen = Options::of(options);
    // Comes after the test for negative sizes, as the kernel is asked about this very shape.
    const Needs<T> needs(*m, *n, !chosen.values_only);
    const int threads = count_threads(chosen);
    // The answer covers all threads: 4 threads that need 2500 elements each make 10000. It comes
    // before check_arrays(), so a caller may ask for the size before the arrays exist.
    if (*lwork == -1) {
      *work = as_work_size<T>(threads * needs.work);
      return 0;
    }
    const WorkSpace<T> elements(work, *lwork, threads * needs.work);
    if (!elements.get()) return kNoMemory;
    if (const int64_t status = check_arrays(chosen)) return status;
    const Buffer<R> reals = allocate<R>(threads * needs.reals);
    const Buffer<int64_t> integers = allocate<int64_t>(threads * needs.integers);
    if (!reals || !integers) return kNoMemory;

    // Threads share nothing that they write: each has its stretch of the three buffers and its own
    // matrices. A matrix that fails is told in info[i] alone, and the status of the call is still
    // 0.
    run_team(threads, [&](Member me) {
      const Room<T> room{elements.get() + me.index * needs.work, needs.work,
                         reals.get() + me.index * needs.reals,
                         integers.get() + me.index * needs.integers};
      const Range mine = me.share(*batch_size);
      for (int64_t i = mine.start; i < mine.end(); ++i) run_one(chosen, i, room);
    });
    return 0;
  }

 private:
  int count_threads(const Options& chosen) const {
    // Multiplications for each element and singular value.
    const double price = (chosen.values_only ? 4 : 12) * kParts<T>;
    // A real matrix of 100 by 20 counts as 4 * 100 * 20 * 20 = 160000 multiplications for values
    // only, and as 480000 with vectors.
    const double all = price * double(*m) * double(*n) * double(std::min(*m, *n));
    return int(std::min<int64_t>(*batch_size,
                                 threads_for({.multiplications = all * double(*batch_size)})));
  }

  // Pointers are tested before the numbers behind them are read. tol isn't tested, because
  // count_kept() has a default for it.
  int64_t check_arrays(const Options& chosen) const {
    if (!rank || !lda || !stride_a || !stride_s || !a || !s) return kNullAddress;
    int64_t status = check_arguments(name, {{6, *lda >= least_ld(*m)},
                                            {7, *stride_a >= least_stride(*lda, *n)},
                                            {9, *stride_s >= std::min(*m, *n)}});
    // u, vt and their sizes may be null or invalid when only values are wanted, since run_one()
    // doesn't read them then.
    if (!status && !chosen.values_only) {
      if (!ldu || !stride_u || !ldvt || !stride_vt || !u || !vt) return kNullAddress;
      status = check_arguments(name, {{11, *ldu >= least_ld(*m)},
                                      {12, *stride_u >= least_stride(*ldu, *m)},
                                      {14, *ldvt >= least_ld(*n)},
                                      {15, *stride_vt >= least_stride(*ldvt, *n)}});
    }
    // The condition is all that stands before the question mark: an invalid argument found above
    // goes first, and a null aux matters only if norms are wanted.
    return status || !chosen.with_norms || aux ? status : kNullAddress;
  }

  void run_one(const Options& chosen, int64_t i, const Room<T>& room) const {
    // The kernel overwrites its matrix, so it gets a copy without gaps between columns, and the
    // caller's A stays as it is. The copy takes the first m * n elements of work and the kernel
    // the rest, just as Needs adds them up.
    const Matrix<T> copy{room.work, *m, *n, *m};
    const int64_t elements = copy.rows * copy.columns, all = std::min(copy.rows, copy.columns);
    const Room<T> rest{room.work + elements, room.length - elements, room.reals, room.integers};
    R* const values = s + i * *stride_s;
    Lapack<T>::lacpy('A', *m, *n, a + i * *stride_a, *lda, copy.data, copy.ld);
    // The largest magnitude is finite only if every entry is, and it has to be known before the
    // kernel starts.
    const int64_t failed =
        !std::isfinite(Lapack<T>::lange('M', *m, *n, copy.data, copy.ld, room.reals)) ? kNoNumber
        : chosen.values_only
            ? decompose<T>(copy, values, nullptr, 1, nullptr, 1, rest)
            : decompose<T>(copy, values, u + i * *stride_u, *ldu, vt + i * *stride_vt, *ldvt, rest);
    info[i] = Int(failed);
    if (chosen.with_norms) aux[i] = 0;
    // After a failure rank[i] keeps what the caller put there, and aux[i] is 0.
    if (failed) return;

    // rank[i] is read as the rank asked for and then overwritten with the number of values kept.
    const int64_t kept = count_kept(chosen, values, all, rank[i]);
    rank[i] = Int(kept);
    // The vectors are orthonormal, so the norm of what is left out is that of its singular values.
    if (chosen.with_norms) aux[i] = Reductions<R>::nrm2(all - kept, values + kept, 1);
    // Must follow the norm, which reads these values. With 3, 2, 0.4, 0.3 and a rank of 2, aux[i]
    // becomes 0.5 and the values 3, 2, 0, 0. The vectors that belong to the zeros stay.
    std::fill(values + kept, values + all, R(0));
  }

  int64_t count_kept(const Options& chosen, const R* values, int64_t all, int64_t asked) const {
    // A rank that is negative or too large keeps everything, while 0 keeps nothing.
    if (chosen.keep == kByRank) return asked < 0 || asked > all ? all : asked;
    const R tolerance = tol ? *tol : R(1e-8);
    // For values 10, 1, 0.05 and a tolerance of 0.01, the share of the largest gives a bound of
    // 0.1 and keeps two, while the plain tolerance keeps all three. A value equal to the bound is
    // dropped, so a zero matrix has rank 0 under the share.
    const R bound = chosen.keep == kAboveTolerance ? tolerance : tolerance * values[0];
    const auto counts = [=](R value) { return value > bound; };
    // The binary search relies on LAPACK returning singular values in descending order, as does
    // values[0] above.
    return std::partition_point(values, values + all, counts) - values;
  }
};

template <class T, class Int>
void run(const Decompositions<T, Int>& all) {
  // Without info there is nowhere to report, so nothing is done at all.
  if (!all.info) return;
  *all.info = 0;
  // A status of the whole call goes to the first entry only. When it is 0, that entry keeps what
  // run_one() wrote for the first matrix.
  if (const int64_t status = all.run()) *all.info = Int(status);
}

}  // namespace
}  // namespace dod

// The list fills the members of Decompositions by position, so both must keep the same order.
// Integers go through as.array and not as.value, which leaves the tests for null to run().
#define EXPORT(p, T, R)                                                                           \
  void dod_lapack_##p##gesvda_batch_strided(                                                      \
      const void* options, void* rank, const void* m, const void* n, const T* a, const void* lda, \
      const void* stride_a, R* s, const void* stride_s, T* u, const void* ldu,                    \
      const void* stride_u, T* vt, const void* ldvt, const void* stride_vt, const R* tol, R* aux, \
      T* work, const void* lwork, const void* batch_size, void* info, int32_t ints_are_32) {      \
    dod::with_width(ints_are_32, [=]<class Int>(dod::Width<Int> as) {                             \
      dod::run<T, Int>({dod::RoutineName::as_written(#p "gesvda_batch_strided"),                  \
                        as.array(options),                                                        \
                        as.array(rank),                                                           \
                        as.array(m),                                                              \
                        as.array(n),                                                              \
                        a,                                                                        \
                        as.array(lda),                                                            \
                        as.array(stride_a),                                                       \
                        s,                                                                        \
                        as.array(stride_s),                                                       \
                        u,                                                                        \
                        as.array(ldu),                                                            \
                        as.array(stride_u),                                                       \
                        vt,                                                                       \
                        as.array(ldvt),                                                           \
                        as.array(stride_vt),                                                      \
                        tol,                                                                      \
                        aux,                                                                      \
                        work,                                                                     \
                        as.array(lwork),                                                          \
                        as.array(batch_size),                                                     \
                        as.array(info)});                                                         \
    });                                                                                           \
  }
DOD_FOR_EACH_TYPE_AND_REAL(EXPORT)
