// LU factorizations of many matrices, and what is computed from the factors: solutions and
// inverses.
#include <dod/lapack.h>
#include <dod/lapack_batch.h>

#include <optional>

#include "core/blas/small_triangles.hpp"
#include "core/lapack/interchange.hpp"
#include "core/lapack/kernels.hpp"
#include "core/lapack/small_lu.hpp"
#include "core/service/buffer.hpp"
#include "src/blas/product_batch.hpp"
#include "src/blas/threaded.hpp"
#include "src/lapack/batch.hpp"

namespace dod {
namespace {

// From so many portions on a matrix gets all threads, which wait for each other at every pivot.
constexpr double kLargeFactors = 50;

// Factors batches of matrices, solves systems with the factors and forms inverses from them. The
// exported functions find the width of the caller's integers, and checks of the arguments come
// before any work. A batch then goes to share_batch, which asks for a Task for each group: its
// cost, a way to do a run of problems on one thread, and a way to do a single problem with all
// threads. Strided batches are passed on as one group, and inverses are solves with the identity
// as right-hand sides. Each problem has its own entry in info, so threads share no result.
template <class T>
struct Lu;
// Wraps three exported routines for type T so that they can be called with plain values. The
// 64-bit ones give info as their result, while the narrow one is handed a pointer to a 32-bit
// info.
#define ROUTINES(p, T)                                                       \
  template <>                                                                \
  struct Lu<T> {                                                             \
    static constexpr ByValue on_all_threads{dod_lapack_##p##getrf};          \
    static constexpr ByValue narrow{dod_lapack_lp64_##p##getrf};             \
    static constexpr ByValue plain_on_all_threads{dod_lapack_##p##getrfnpi}; \
  };
DOD_FOR_EACH_TYPE(ROUTINES)
#undef ROUTINES

// ---- Factorizations

template <class T>
int64_t factor(const Matrix<T>& a, int64_t* pivots) {
  // This overload takes 64-bit pivots and the next one 32-bit pivots, so factor_batch selects the
  // kernel by the type of its pivots alone.
  return Lapack<T>::getrf(a.rows, a.columns, a.data, a.ld, pivots);
}
template <class T>
int64_t factor(const Matrix<T>& a, int32_t* pivots) {
  // The narrow routine writes 32 bits, so info needs a variable of just that width before it is
  // widened for the result.
  int32_t info;
  Lu<T>::narrow(a.rows, a.columns, a.data, a.ld, pivots, &info);
  return info;
}
template <class T>
int64_t factor_plainly(const Matrix<T>& a) {
  // The third argument is the number of elimination steps. With min(rows, columns) the whole
  // matrix is factored, in 3 steps if it is 5 by 3.
  return Lapack<T>::getrfnpi(a.rows, a.columns, std::min(a.rows, a.columns), a.data, a.ld);
}

template <class T>
int64_t factor_on_all_threads(const Matrix<T>& a, int64_t* pivots) {
  return Lu<T>::on_all_threads(a.rows, a.columns, a.data, a.ld, pivots);
}
// Gets 32-bit pivots from the threaded routine, which writes only 64-bit ones, by way of a
// temporary vector. The call with wide.get() picks the 64-bit overload above, so this is no
// recursion.
template <class T>
int64_t factor_on_all_threads(const Matrix<T>& a, int32_t* pivots) {
  const int64_t count = std::min(a.rows, a.columns);
  const Buffer<int64_t> wide = allocate<int64_t>(count);
  // Without memory for the wide pivots the matrix is still factored, by the narrow routine that
  // needs no temporary vector.
  if (!wide) return factor(a, pivots);
  const int64_t info = factor_on_all_threads(a, wide.get());
  // Narrowing loses nothing: a pivot is a row number of at most a.rows, and the rows of a caller
  // with 32-bit pivots were given in 32 bits. The copy is made whatever info is, as a zero pivot
  // does not make the pivots void.
  std::copy_n(wide.get(), count, pivots);
  return info;
}
template <class T>
int64_t factor_plainly_on_all_threads(const Matrix<T>& a) {
  return Lu<T>::plain_on_all_threads(a.rows, a.columns, std::min(a.rows, a.columns), a.data, a.ld);
}

template <class T>
Cost factor_cost(const Matrix<T>& a) {
  // The sizes become doubles before they are multiplied, so that the product of three of them
  // cannot overflow an integer.
  const double m = double(a.rows), n = double(a.columns), steps = std::min(m, n);
  // Step k updates (m - k)(n - k) entries, and the sum over all steps is close to this formula. A
  // square matrix of order 300 gives 300 * (90000 - 90000 + 30000) = 9,000,000 multiplications, a
  // third of the cube; a 6 by 3 matrix gives 3 * (18 - 13.5 + 3) = 22.5.
  return product_cost<T>(steps * (m * n - steps * (m + n) / 2 + steps * steps / 3),
                         a.rows * a.columns);
}

// Without pivots no rows are interchanged.
template <class T, class Int>
void factor_batch(const Groups& groups, Integers m, Integers n, Batched<T> a, Integers lda,
                  std::optional<Batched<Int>> pivots, Int* info) {
  // Sizes are looked up by the group g, but matrices, pivots and info by the problem i, which
  // counts through the whole batch and not from the start of its group. The lambdas inside capture
  // by value because they leave in the Task, after the locals of this one are gone.
  share_batch(groups, DOD_DOMAIN_ALL, [=](int64_t g) {
    // Has no data: it gives the cost and the small kernels the sizes that all problems of the
    // group share, while matrix(i) adds the address of one problem.
    const Matrix<T> shape{nullptr, m[g], n[g], lda[g]};
    const auto matrix = [=](int64_t i) {
      return Matrix<T>{a[i], shape.rows, shape.columns, shape.ld};
    };
    return Task{factor_cost(shape), kWhole,
                [=](Range problems, Slice) {
                  // The decision is made for each run of problems, since pays() depends on how
                  // many there are. If it pays, factor_small takes over the entire run, with its
                  // pivots and info; otherwise the loop below takes one matrix after another.
                  const SmallFactors<T, Int> small{shape, a, pivots, info};
                  if (small.pays(problems.length)) return factor_small(small, problems);
                  for (int64_t i = problems.start; i < problems.end(); ++i) {
                    info[i] =
                        Int(pivots ? factor(matrix(i), (*pivots)[i]) : factor_plainly(matrix(i)));
                  }
                },
                [=](int64_t i) {
                  // Here one problem at a time occupies all threads. The choice between pivots and
                  // none is the same as in the loop for runs, so both ways must be kept alike.
                  info[i] = Int(pivots ? factor_on_all_threads(matrix(i), (*pivots)[i])
                                       : factor_plainly_on_all_threads(matrix(i)));
                },
                kLargeFactors};
  });
}

// Checks all groups and then factors them. The position is that of the group count among the
// caller's arguments, 6 with pivots and 5 without, as the pivots come just before it.
template <class T, class Int>
void factor_groups(const RoutineName& name, int64_t position, Integers m, Integers n, Batched<T> a,
                   Integers lda, std::optional<Batched<Int>> pivots, const Groups& groups,
                   Int* info) {
  // The numbers are positions in the argument lists of both exported routines, which agree up to
  // the fourth. The matrix array, the third, has no condition of its own here.
  const bool valid = check_groups(name, position, groups, info, [=](int64_t g) {
    return first_invalid({{1, m[g] >= 0}, {2, n[g] >= 0}, {4, lda[g] >= least_ld(m[g])}});
  });
  // Empty matrices are not sorted out here as in factor_strided, because other groups of the same
  // batch may hold work.
  if (valid) factor_batch(groups, m, n, a, lda, pivots, info);
}

// A vector of pivots for each matrix.
template <class Int>
struct Pivots {
  Int* first;
  // Distance in elements from the first pivot of one matrix to that of the next; at least min(m,
  // n), or the vectors would overlap.
  int64_t stride;
};

template <class T, class Int>
void factor_strided(const RoutineName& name, int64_t position, int64_t m, int64_t n, T* a,
                    int64_t lda, int64_t stride_a, std::optional<Pivots<Int>> pivots, int64_t count,
                    Int* info) {
  // Number 7 is the stride of the pivots, an argument that only the routine with pivots has.
  // Without pivots its condition holds by itself, so that number cannot be reported there.
  const bool valid = check_batch(name, position, count, info,
                                 {{1, m >= 0},
                                  {2, n >= 0},
                                  {4, lda >= least_ld(m)},
                                  {5, stride_a >= least_stride(lda, n)},
                                  {7, !pivots || pivots->stride >= std::min(m, n)}});
  if (!valid || m == 0 || n == 0) return;
  // Stays empty without pivots, and this is what makes factor_batch choose the plain
  // factorization.
  std::optional<Batched<Int>> vectors;
  if (pivots) vectors.emplace(pivots->first, pivots->stride);
  // One group: the addresses of the scalars serve as arrays with a single entry, read at g = 0.
  // The template arguments are spelled out because T and Int cannot be deduced from a braced list.
  factor_batch<T, Int>(Groups(&count), &m, &n, {a, stride_a}, &lda, vectors, info);
}

// ---- Solutions

// Systems op(A) X = B of one shape, with the factors of A; X replaces B.
template <class T, class Int>
struct Systems {
  // The scalars hold for a whole group, whereas a, pivots and b are indexed by the number of the
  // problem in the batch. The order of the fields matters, since callers fill them by position.
  Operation operation;
  int64_t n, nrhs;
  // The factors as getrf leaves them: U with its diagonal in the upper triangle, and L below it
  // without its unit diagonal. They are only read.
  Batched<const T> a;
  int64_t lda;
  std::optional<Batched<const Int>> pivots;  // none where no rows were interchanged
  // Right-hand sides on entry to solve() and solutions afterwards, so it has to be filled before.
  Batched<T> b;
  int64_t ldb;

  template <class Blas>
  void solve(Range some) const {
    // With the interchanges P, A = P L U. A plain solve therefore interchanges the rows of B, then
    // divides by L, then by U. A transposed or conjugated system has the factors in reverse order,
    // so U comes first and the interchanges come last, run backwards. Every step is done for all
    // problems of the range before the next begins, which lets the small kernels work on several
    // at once.
    if (operation == Operation::kPlain) {
      interchange(some, 1);
      divide<Blas>(some, Triangle::kLower, Diagonal::kUnit);
      divide<Blas>(some, Triangle::kUpper, Diagonal::kStored);
    } else {
      divide<Blas>(some, Triangle::kUpper, Diagonal::kStored);
      divide<Blas>(some, Triangle::kLower, Diagonal::kUnit);
      // Each interchange undoes itself, but together they are undone only from the last to the
      // first, hence the direction -1.
      interchange(some, -1);
    }
  }

 private:
  void interchange(Range some, int64_t direction) const {
    // Factors made without pivots pass through the same solve(), where both places for
    // interchanges then do nothing.
    if (!pivots) return;
    for (int64_t i = some.start; i < some.end(); ++i) {
      interchange_rows(nrhs, b[i], ldb, 1, n, (*pivots)[i], direction);
    }
  }

  // Divides the right-hand sides of some problems by one of the triangles under the operation.
  // Blas is only a type, OneThread or AllThreads, that says who does the work.
  template <class Blas>
  void divide(Range some, Triangle triangle, Diagonal diagonal) const {
    // The branch is discarded at compile time for types of more than one part, which always go to
    // the loop below.
    if constexpr (kParts<T> == 1) {
      // The operands within the shape have no addresses. The data of problem i comes from a and b,
      // the last two members.
      const SmallTriangles<T> small{
          {Side::kLeft, triangle, diagonal, Operand<T>(operation, nullptr, n, n, lda),
           Matrix<T>{nullptr, n, nrhs, ldb}},
          T(1),
          a,
          b};
      if (small.pays(small.shape)) return run_small<true>(small, some);
    }
    // A single right-hand side on one thread is a vector, whose entries lie next to each other in
    // its column, so trsv gets the increment 1. With all threads even one column goes to trsm.
    const bool is_vector = nrhs == 1 && std::is_same_v<Blas, OneThread>;
    for (int64_t i = some.start; i < some.end(); ++i) {
      if (is_vector) {
        Kernels<T>::trsv(triangle, operation, diagonal, n, a[i], lda, b[i], 1);
      } else {
        Blas::trsm(Side::kLeft, triangle, diagonal, T(1), Operand<T>(operation, a[i], n, n, lda),
                   Matrix<T>{b[i], n, nrhs, ldb});
      }
    }
  }
};

// Solves the systems of a group after prepare(i) has made the right-hand sides of each.
template <class T, class Int, class Prepare>
auto solve_task(const Systems<T, Int>& systems, Int* info, const Prepare& prepare) {
  const int64_t n = systems.n, nrhs = systems.nrhs;
  // The type of blas chooses the threads, and its value is not used. Both ways of the Task go
  // through this lambda, so neither can miss prepare() or info.
  const auto solve = [=](auto blas, Range some) {
    for (int64_t i = some.start; i < some.end(); ++i) {
      // Must come before the solve, which overwrites the right-hand sides. All problems of the
      // range are prepared first, since the solve then treats them together.
      prepare(i);
      info[i] = 0;
    }
    systems.template solve<decltype(blas)>(some);
  };
  // Small systems take each step together, as many as stay in the first cache.
  const int64_t together = n <= SmallTriangles<T>::kMostOrder ? 16 : 1;
  // Two triangles of n * n / 2 entries act on each right-hand side, so n = 100 and nrhs = 10 cost
  // 100,000 multiplications. The second number counts the elements touched, with B twice as it is
  // read and written: 10,000 + 2,000.
  return Task{product_cost<T>(double(n) * double(n) * double(nrhs), n * n + 2 * n * nrhs), kWhole,
              [=](Range problems, Slice) {
                // A run of 40 small problems is solved as 16, 16 and 8; the minimum below cuts the
                // last portion. For larger orders each portion is one problem.
                for (int64_t i = problems.start; i < problems.end(); i += together) {
                  solve(OneThread(), {i, std::min(together, problems.end() - i)});
                }
              },
              [=](int64_t i) {
                solve(AllThreads(), {i, 1});
              },
              least_for_team(nrhs)};
}

template <class T, class Int>
void solve_batch(const Systems<T, Int>& systems, int64_t count, Int* info) {
  if (systems.n == 0 || systems.nrhs == 0) return;
  // The scalars form one group, and prepare has nothing to do because the caller's B already holds
  // the right-hand sides.
  share_batch(Groups(&count), DOD_DOMAIN_ALL,
              [=](int64_t) { return solve_task(systems, info, [](int64_t) {}); });
}

template <class T, class Int>
void getrs(const RoutineName& name, char trans, int64_t n, int64_t nrhs, const T* a, int64_t lda,
           int64_t stride_a, const Int* ipiv, int64_t stride_ipiv, T* b, int64_t ldb,
           int64_t stride_b, int64_t count, Int* info) {
  // Each number is a position in the argument list of the exported routine, and 12 is that of the
  // batch size. A new argument would shift the numbers behind it.
  const bool valid = check_batch(name, 12, count, info,
                                 {{1, is_one_of("NTC", trans)},
                                  {2, n >= 0},
                                  {3, nrhs >= 0},
                                  {5, lda >= least_ld(n)},
                                  {6, stride_a >= least_stride(lda, n)},
                                  {8, stride_ipiv >= n},
                                  {10, ldb >= least_ld(n)},
                                  {11, stride_b >= least_stride(ldb, nrhs)}});
  if (!valid) return;
  // The pivots are written as a Batched because an optional cannot be made from a bare list of
  // pointer and stride, as the operands around them can.
  solve_batch<T, Int>({operation_of(trans),
                       n,
                       nrhs,
                       {a, stride_a},
                       lda,
                       Batched<const Int>(ipiv, stride_ipiv),
                       {b, stride_b},
                       ldb},
                      count, info);
}

template <class T, class Int>
void getrsnp(const RoutineName& name, char trans, int64_t n, int64_t nrhs, const T* a, int64_t lda,
             int64_t stride_a, T* b, int64_t ldb, int64_t stride_b, int64_t count, Int* info) {
  // Without the two arguments for pivots, everything from b on has a number lower by 2 than in
  // getrs: the leading dimension of B is 8 and the batch size 10.
  const bool valid = check_batch(name, 10, count, info,
                                 {{1, is_one_of("NTC", trans)},
                                  {2, n >= 0},
                                  {3, nrhs >= 0},
                                  {5, lda >= least_ld(n)},
                                  {6, stride_a >= least_stride(lda, n)},
                                  {8, ldb >= least_ld(n)},
                                  {9, stride_b >= least_stride(ldb, nrhs)}});
  if (!valid) return;
  // The empty pivots let Systems leave out the interchanges, so only the two triangular solves
  // remain.
  solve_batch<T, Int>(
      {operation_of(trans), n, nrhs, {a, stride_a}, lda, std::nullopt, {b, stride_b}, ldb}, count,
      info);
}

// ---- Inverses

template <class T, class Int>
void invert_batch(const Groups& groups, Integers n, Batched<const T> a, Integers lda,
                  Batched<const Int> pivots, Batched<T> inverses, Integers ldainv, Int* info) {
  share_batch(groups, DOD_DOMAIN_ALL, [=](int64_t g) {
    const int64_t order = n[g], ld = ldainv[g];
    const Systems<T, Int> systems{Operation::kPlain, order, order, a, lda[g], pivots, inverses, ld};
    return solve_task(systems, info, [=](int64_t i) {
      // Writes the identity over whatever the output holds, before the factors are used. Factors
      // and inverse must therefore not share memory.
      Lapack<T>::laset('A', order, order, 0, 1, inverses[i], ld);
    });
  });
}

template <class T, class Int>
void getri_groups(const RoutineName& name, Integers n, Batched<const T> a, Integers lda,
                  Batched<const Int> pivots, Batched<T> inverses, Integers ldainv,
                  const Groups& groups, Int* info) {
  // Both leading dimensions are held to the same least value, as the inverse has the order of the
  // factors. The group count is argument 7.
  const bool valid = check_groups(name, 7, groups, info, [=](int64_t g) {
    const int64_t least = least_ld(n[g]);
    return first_invalid({{1, n[g] >= 0}, {3, lda[g] >= least}, {6, ldainv[g] >= least}});
  });
  if (valid) invert_batch(groups, n, a, lda, pivots, inverses, ldainv, info);
}

template <class T, class Int>
void getri_strided(const RoutineName& name, int64_t n, const T* a, int64_t lda, int64_t stride_a,
                   const Int* ipiv, int64_t stride_ipiv, T* ainv, int64_t ldainv,
                   int64_t stride_ainv, int64_t count, Int* info) {
  const bool valid = check_batch(name, 10, count, info,
                                 {{1, n >= 0},
                                  {3, lda >= least_ld(n)},
                                  {4, stride_a >= least_stride(lda, n)},
                                  {6, stride_ipiv >= n},
                                  {8, ldainv >= least_ld(n)},
                                  {9, stride_ainv >= least_stride(ldainv, n)}});
  // Order 0 leaves nothing to invert, so no group is formed.
  if (!valid || n == 0) return;
  invert_batch<T, Int>(Groups(&count), &n, {a, stride_a}, &lda, {ipiv, stride_ipiv},
                       {ainv, stride_ainv}, &ldainv, info);
}

}  // namespace
}  // namespace dod

// Integers arrive as untyped pointers, and ints_are_32 tells their width at run time; with_width
// turns it into the type Int. Group routines keep pointers to sizes together with the width, as
// they have one entry for each group, while strided ones read their scalars at once. The lambdas
// name Int because std::nullopt gives nothing to deduce it from. With p = d the reported name
// becomes "dgetrf_batch".
#define EXPORT_FACTOR(p, T)                                                                       \
  void dod_lapack_##p##getrf_batch(const void* m, const void* n, T* const* a, const void* lda,    \
                                   const void* ipiv, const void* group_count,                     \
                                   const void* group_size, void* info, int32_t ints_are_32) {     \
    dod::with_width(ints_are_32, [=]<class Int>(dod::Width<Int> as) {                             \
      dod::factor_groups<T, Int>(dod::RoutineName::as_written(#p "getrf_batch"), 6,               \
                                 {m, ints_are_32}, {n, ints_are_32}, a, {lda, ints_are_32},       \
                                 as.arrays(ipiv), {group_count, group_size, ints_are_32},         \
                                 as.array(info));                                                 \
    });                                                                                           \
  }                                                                                               \
  void dod_lapack_##p##getrfnp_batch(const void* m, const void* n, T* const* a, const void* lda,  \
                                     const void* group_count, const void* group_size, void* info, \
                                     int32_t ints_are_32) {                                       \
    dod::with_width(ints_are_32, [=]<class Int>(dod::Width<Int> as) {                             \
      dod::factor_groups<T, Int>(dod::RoutineName::as_written(#p "getrfnp_batch"), 5,             \
                                 {m, ints_are_32}, {n, ints_are_32}, a, {lda, ints_are_32},       \
                                 std::nullopt, {group_count, group_size, ints_are_32},            \
                                 as.array(info));                                                 \
    });                                                                                           \
  }                                                                                               \
  void dod_lapack_##p##getrf_batch_strided(                                                       \
      const void* m, const void* n, T* a, const void* lda, const void* stride_a, void* ipiv,      \
      const void* stride_ipiv, const void* batch_size, void* info, int32_t ints_are_32) {         \
    dod::with_width(ints_are_32, [=]<class Int>(dod::Width<Int> as) {                             \
      dod::factor_strided<T, Int>(dod::RoutineName::as_written(#p "getrf_batch_strided"), 8,      \
                                  as.value(m), as.value(n), a, as.value(lda), as.value(stride_a), \
                                  dod::Pivots<Int>{as.array(ipiv), as.value(stride_ipiv)},        \
                                  as.value(batch_size), as.array(info));                          \
    });                                                                                           \
  }                                                                                               \
  void dod_lapack_##p##getrfnp_batch_strided(const void* m, const void* n, T* a, const void* lda, \
                                             const void* stride_a, const void* batch_size,        \
                                             void* info, int32_t ints_are_32) {                   \
    dod::with_width(ints_are_32, [=]<class Int>(dod::Width<Int> as) {                             \
      dod::factor_strided<T, Int>(dod::RoutineName::as_written(#p "getrfnp_batch_strided"), 6,    \
                                  as.value(m), as.value(n), a, as.value(lda), as.value(stride_a), \
                                  std::nullopt, as.value(batch_size), as.array(info));            \
    });                                                                                           \
  }
DOD_FOR_EACH_TYPE(EXPORT_FACTOR)

#define EXPORT_SOLVE(p, T)                                                                        \
  void dod_lapack_##p##getrs_batch_strided(                                                       \
      const char* trans, const void* n, const void* nrhs, const T* a, const void* lda,            \
      const void* stride_a, const void* ipiv, const void* stride_ipiv, T* b, const void* ldb,     \
      const void* stride_b, const void* batch_size, void* info, int32_t ints_are_32) {            \
    dod::with_width(ints_are_32, [=](auto as) {                                                   \
      dod::getrs(dod::RoutineName::as_written(#p "getrs_batch_strided"), *trans, as.value(n),     \
                 as.value(nrhs), a, as.value(lda), as.value(stride_a), as.array(ipiv),            \
                 as.value(stride_ipiv), b, as.value(ldb), as.value(stride_b),                     \
                 as.value(batch_size), as.array(info));                                           \
    });                                                                                           \
  }                                                                                               \
  void dod_lapack_##p##getrsnp_batch_strided(                                                     \
      const char* trans, const void* n, const void* nrhs, const T* a, const void* lda,            \
      const void* stride_a, T* b, const void* ldb, const void* stride_b, const void* batch_size,  \
      void* info, int32_t ints_are_32) {                                                          \
    dod::with_width(ints_are_32, [=](auto as) {                                                   \
      dod::getrsnp(dod::RoutineName::as_written(#p "getrsnp_batch_strided"), *trans, as.value(n), \
                   as.value(nrhs), a, as.value(lda), as.value(stride_a), b, as.value(ldb),        \
                   as.value(stride_b), as.value(batch_size), as.array(info));                     \
    });                                                                                           \
  }
DOD_FOR_EACH_TYPE(EXPORT_SOLVE)

#define EXPORT_INVERSE(p, T)                                                                      \
  void dod_lapack_##p##getri_oop_batch(const void* n, const T* const* a, const void* lda,         \
                                       const void* ipiv, T* const* ainv, const void* ldainv,      \
                                       const void* group_count, const void* group_size,           \
                                       void* info, int32_t ints_are_32) {                         \
    dod::with_width(ints_are_32, [=]<class Int>(dod::Width<Int> as) {                             \
      dod::getri_groups<T, Int>(dod::RoutineName::as_written(#p "getri_oop_batch"),               \
                                {n, ints_are_32}, a, {lda, ints_are_32}, as.arrays(ipiv), ainv,   \
                                {ldainv, ints_are_32}, {group_count, group_size, ints_are_32},    \
                                as.array(info));                                                  \
    });                                                                                           \
  }                                                                                               \
  void dod_lapack_##p##getri_oop_batch_strided(                                                   \
      const void* n, const T* a, const void* lda, const void* stride_a, const void* ipiv,         \
      const void* stride_ipiv, T* ainv, const void* ldainv, const void* stride_ainv,              \
      const void* batch_size, void* info, int32_t ints_are_32) {                                  \
    dod::with_width(ints_are_32, [=](auto as) {                                                   \
      dod::getri_strided(dod::RoutineName::as_written(#p "getri_oop_batch_strided"), as.value(n), \
                         a, as.value(lda), as.value(stride_a), as.array(ipiv),                    \
                         as.value(stride_ipiv), ainv, as.value(ldainv), as.value(stride_ainv),    \
                         as.value(batch_size), as.array(info));                                   \
    });                                                                                           \
  }
DOD_FOR_EACH_TYPE(EXPORT_INVERSE)
