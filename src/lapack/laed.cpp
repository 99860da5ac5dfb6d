// Eigenvalues and eigenvectors of symmetric tridiagonal matrices by divide and conquer, and the two
// phases of its merges.
#include <dod/lapack.h>

#include <bit>

#include "src/lapack/arguments.hpp"
#include "src/lapack/divide_and_conquer.hpp"
#include "src/lapack/real_columns.hpp"
#include "src/lapack/work_space.hpp"

namespace dod {
namespace {

// Computes the eigenvalues and, on request, the eigenvectors of symmetric tridiagonal matrices,
// and exports the two phases of a merge as calls of their own. The exported stedc derives the
// least work lengths, checks the arguments or answers a question for the lengths, and then picks
// QR iterations for small orders with vectors and laed0 for the rest. laed0, also exported by
// itself, leaves matrices without vectors to sterf and otherwise runs a solver on real numbers,
// whose result it widens to the element type or multiplies into q. The k that laed2 finds is what
// laed3 needs to finish the same merge.
enum class Vectors {
  // The order matters: the exported laed0 casts its icompq of 0, 1 or 2 straight to this type.
  kNone,
  kTransformed,  // Q times those of the tridiagonal matrix, for a Q that made it tridiagonal
  kOwn
};

// work has n^2 + 4 n elements, and n^2 more where vectors are transformed; lists has 5 n.
template <class T>
int64_t laed0(Vectors wanted, int64_t n, Real<T>* d, Real<T>* e, const Matrix<T>& q, Real<T>* work,
              int64_t* lists) {
  using R = Real<T>;
  // Neither q nor the work arrays are touched here, so the least lengths may be 1. Whatever
  // nonzero count sterf returns is replaced by the failure code for the range of the whole matrix.
  if (wanted == Vectors::kNone) {
    return Lapack<R>::sterf(n, d, e) ? DivideAndConquer<R>::failure(n, {0, n}) : 0;
  }
  if (wanted == Vectors::kOwn) {
    // The solver builds the vectors in the storage of q itself, seen as real columns, so it needs
    // no second n^2 elements in work.
    const Matrix<R> v = real_columns(q);
    DivideAndConquer<R> solver(d, e, v, work, lists);
    // A failure returns before the sort and the widening, so the columns of q are then no finished
    // eigenvectors.
    if (const int64_t info = solver.solve()) return info;
    solver.sort(v);
    // This has to follow the sort, which moves the columns in their real form; afterwards they
    // hold elements of T.
    for (int64_t j = 0; j < n; ++j) spread_column(n, q.at(0, j));
    return 0;
  }
  // The parts of complex numbers are rows of a real matrix.
  const Matrix<R> x{reinterpret_cast<R*>(q.data), kParts<T> * q.rows, n, kParts<T> * q.ld};
  // The first n^2 elements of work hold the vectors of the tridiagonal matrix, and the solver gets
  // the n^2 + 4 n behind them: for n = 100 that is 10000 + 10400. The solver does not see q, which
  // therefore keeps its contents if solve fails.
  DivideAndConquer<R> solver(d, e, {work, n, n, n}, work + n * n, lists);
  if (const int64_t info = solver.solve()) return info;
  // Real eigenvectors combine the real and the imaginary parts separately, so one real product
  // does for both: a complex q of 3 rows with a stride of 4 is seen as 6 rows with a stride of 8.
  // The sort is given x and not the matrix in work, so the product must come first.
  solver.apply_to(x);
  solver.sort(x);
  return 0;
}

// The least lengths of stedc's work arrays.
struct WorkLengths {
  // At least 1 each, because the exported routines write a length to the first element of every
  // work array, even of one that the calculation does not use.
  int64_t complex = 1, real = 1, integers = 1;

  // Runs before the arguments are checked, so it must accept anything: a negative n, or a letter
  // that wanted_vectors does not know, leaves all lengths at 1.
  WorkLengths(Vectors wanted, int64_t n, bool is_complex) {
    if (n <= 1 || wanted == Vectors::kNone) return;
    // Must agree with the test in stedc that chooses steqr: laed0 would overrun an array of 2 (n -
    // 1) elements.
    if (n <= kSmall) {
      real = 2 * (n - 1);
      return;
    }
    // laed0 itself uses n^2 + 4 n real elements and 5 n integers here. For n = 100 the lengths are
    // 10401 for real matrices, 20401 for complex ones, and 503 integers.
    if (wanted == Vectors::kOwn) {
      real = 1 + 4 * n + (is_complex ? 2 : 1) * n * n;
      integers = 3 + 5 * n;
    } else {
      // The logarithm of n to base 2, rounded up: 5 for n = 32, where n - 1 = 31 has five bits,
      // and 6 for n = 33.
      const int64_t levels = std::bit_width(uint64_t(n - 1));
      complex = n * n;
      // More than the 2 n^2 + 4 n that laed0 uses: for n = 100 there are 7 levels, which gives
      // 41701 elements against 20400. The complex length set above counts only for complex
      // matrices.
      real = 1 + 3 * n + 2 * n * levels + 4 * n * n;
      integers = 6 + 6 * n + 5 * n * levels;
    }
  }

  // Up to this order callers bring no more room than QR iterations need.
  static constexpr int64_t kSmall = 25;
};

// One work array as begin_stedc sees it: the number of its argument, the length the caller gave,
// where -1 asks for the least one, and that least length.
struct WorkArray {
  int64_t position, length, least;
};

// Checks the arguments; positions are those of real matrices' routines but for the work arrays.
// False when the call is over, after an error or after the question for the lengths.
template <size_t kArrays>
bool begin_stedc(const RoutineName& name, char compz, int64_t n, int64_t ldz,
                 const WorkArray (&arrays)[kArrays], int64_t* info) {
  // Without vectors z is not used, and an ldz of 1 is enough whatever n is.
  const bool vectors = !is_letter(compz, 'N');
  *info = check_arguments(
      name, {{1, is_one_of("NVI", compz)}, {2, n >= 0}, {6, ldz >= 1 && (!vectors || ldz >= n)}});
  // A single -1 makes the whole call a question, and then the lengths of the other arrays are not
  // checked either.
  const bool asks = std::any_of(arrays, arrays + kArrays, [](auto& a) { return a.length == -1; });
  for (const WorkArray& a : arrays) {
    // Once info is set the remaining arrays are skipped, so the first one that is too short is the
    // one reported.
    if (!*info && !asks) *info = check_arguments(name, {{a.position, a.length >= a.least}});
  }
  // An n of 0 also ends the call, but with info 0, so the caller still gets the lengths.
  return !*info && !asks && n > 0;
}

// Unknown letters count as kNone. That affects only the lengths, since begin_stedc rejects such
// letters before anything is calculated.
Vectors wanted_vectors(char compz) {
  return is_letter(compz, 'V')   ? Vectors::kTransformed
         : is_letter(compz, 'I') ? Vectors::kOwn
                                 : Vectors::kNone;
}

// Expects arguments that begin_stedc has accepted, with n > 0. Without vectors even a small matrix
// goes to laed0, which hands it to sterf and needs no work space; with vectors, orders up to 25 go
// to steqr, which gets the caller's compz unchanged.
template <class T>
int64_t stedc(char compz, int64_t n, Real<T>* d, Real<T>* e, T* z, int64_t ldz, Real<T>* work,
              int64_t* lists) {
  const Vectors wanted = wanted_vectors(compz);
  if (wanted != Vectors::kNone && n <= WorkLengths::kSmall) {
    return Lapack<T>::steqr(compz, n, d, e, z, ldz, work);
  }
  return laed0<T>(wanted, n, d, e, {z, n, n, ldz}, work, lists);
}

}  // namespace
}  // namespace dod

// stedc writes the least lengths after a question, after success and after a failed calculation,
// but not after a wrong argument, where info is negative. laed0 ignores its second matrix, though
// its ldqs is still checked; q has qsiz rows only for an icompq of 1, otherwise n. In laed2 the
// cut n1 lies between min(1, n / 2) and n / 2: 1 or 2 for n = 5, and 0 for n = 1.
#define EXPORT(p, T)                                                                              \
  void dod_lapack_##p##stedc(const char* compz, const int64_t* n, T* d, T* e, T* z,               \
                             const int64_t* ldz, T* work, const int64_t* lwork, int64_t* iwork,   \
                             const int64_t* liwork, int64_t* info) {                              \
    const dod::WorkLengths least(dod::wanted_vectors(*compz), *n, false);                         \
    const bool goes_on =                                                                          \
        dod::begin_stedc(#p "stedc", *compz, *n, *ldz,                                            \
                         {{8, *lwork, least.real}, {10, *liwork, least.integers}}, info);         \
    if (goes_on) *info = dod::stedc<T>(*compz, *n, d, e, z, *ldz, work, iwork);                   \
    if (*info < 0) return;                                                                        \
    *work = dod::as_work_size<T>(least.real);                                                     \
    *iwork = least.integers;                                                                      \
  }                                                                                               \
  void dod_lapack_##p##laed0(const int64_t* icompq, const int64_t* qsiz, const int64_t* n, T* d,  \
                             T* e, T* q, const int64_t* ldq, T*, const int64_t* ldqs, T* work,    \
                             int64_t* iwork, int64_t* info) {                                     \
    const int64_t least = std::max<int64_t>(1, *n);                                               \
    *info =                                                                                       \
        dod::check_arguments(#p "laed0", {{1, *icompq >= 0 && *icompq <= 2},                      \
                                          {2, *icompq != 1 || *qsiz >= std::max<int64_t>(0, *n)}, \
                                          {3, *n >= 0},                                           \
                                          {7, *ldq >= least},                                     \
                                          {9, *ldqs >= least}});                                  \
    if (*info || *n == 0) return;                                                                 \
    const int64_t rows = *icompq == 1 ? *qsiz : *n;                                               \
    *info = dod::laed0<T>(dod::Vectors(*icompq), *n, d, e, {q, rows, *n, *ldq}, work, iwork);     \
  }                                                                                               \
  void dod_lapack_##p##laed2(int64_t* k, const int64_t* n, const int64_t* n1, T* d, T* q,         \
                             const int64_t* ldq, int64_t* indxq, T* rho, T* z, T* dlamda, T* w,   \
                             T* q2, int64_t* indx, int64_t* indxc, int64_t* indxp,                \
                             int64_t* coltyp, int64_t* info) {                                    \
    *info = dod::check_arguments(#p "laed2",                                                      \
                                 {{2, *n >= 0},                                                   \
                                  {6, *ldq >= std::max<int64_t>(1, *n)},                          \
                                  {3, *n1 >= std::min<int64_t>(1, *n / 2) && *n1 <= *n / 2}});    \
    if (*info || *n == 0) return;                                                                 \
    *k = dod::deflate_merge<T>(*n1, d, {q, *n, *n, *ldq}, *rho,                                   \
                               {z, dlamda, w, q2, indxq, indx, indxc, indxp, coltyp});            \
  }                                                                                               \
  void dod_lapack_##p##laed3(const int64_t* k, const int64_t* n, const int64_t* n1, T* d, T* q,   \
                             const int64_t* ldq, const T* rho, T* dlamda, T* q2,                  \
                             const int64_t* indx, const int64_t* ctot, T* w, T* s,                \
                             int64_t* info) {                                                     \
    *info = dod::check_arguments(                                                                 \
        #p "laed3", {{1, *k >= 0}, {2, *n >= *k}, {6, *ldq >= std::max<int64_t>(1, *n)}});        \
    if (*info || *k == 0) return;                                                                 \
    *info = dod::finish_merge<T>(*k, *n1, d, {q, *n, *n, *ldq}, *rho, dlamda, w,                  \
                                 {q2, *n, *n1, ctot}, indx, ctot, s);                             \
  }
// The complex routines need a macro of their own: they take a third parameter for the real type,
// stedc has a separate real work array, and laed0 has no icompq and always transforms q.
DOD_FOR_EACH_REAL(EXPORT)
#undef EXPORT

#define EXPORT(p, T, R)                                                                          \
  void dod_lapack_##p##stedc(const char* compz, const int64_t* n, R* d, R* e, T* z,              \
                             const int64_t* ldz, T* work, const int64_t* lwork, R* rwork,        \
                             const int64_t* lrwork, int64_t* iwork, const int64_t* liwork,       \
                             int64_t* info) {                                                    \
    const dod::WorkLengths least(dod::wanted_vectors(*compz), *n, true);                         \
    const bool goes_on = dod::begin_stedc(                                                       \
        #p "stedc", *compz, *n, *ldz,                                                            \
        {{8, *lwork, least.complex}, {10, *lrwork, least.real}, {12, *liwork, least.integers}},  \
        info);                                                                                   \
    if (goes_on) *info = dod::stedc<T>(*compz, *n, d, e, z, *ldz, rwork, iwork);                 \
    if (*info < 0) return;                                                                       \
    *work = dod::as_work_size<T>(least.complex);                                                 \
    *rwork = dod::as_work_size<R>(least.real);                                                   \
    *iwork = least.integers;                                                                     \
  }                                                                                              \
  void dod_lapack_##p##laed0(const int64_t* qsiz, const int64_t* n, R* d, R* e, T* q,            \
                             const int64_t* ldq, T*, const int64_t* ldqs, R* rwork,              \
                             int64_t* iwork, int64_t* info) {                                    \
    const int64_t least = std::max<int64_t>(1, *n);                                              \
    *info = dod::check_arguments(#p "laed0", {{1, *qsiz >= std::max<int64_t>(0, *n)},            \
                                              {2, *n >= 0},                                      \
                                              {6, *ldq >= least},                                \
                                              {8, *ldqs >= least}});                             \
    if (*info || *n == 0) return;                                                                \
    *info =                                                                                      \
        dod::laed0<T>(dod::Vectors::kTransformed, *n, d, e, {q, *qsiz, *n, *ldq}, rwork, iwork); \
  }
DOD_FOR_EACH_COMPLEX_AND_REAL(EXPORT)
