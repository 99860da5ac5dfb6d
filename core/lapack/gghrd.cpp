// Reductions of a pair of matrices on one thread. OpenBLAS has newer routines beside the known
// ones, several times as fast, that want more memory than the callers of the known ones bring.
#include <dod/core/lapack.h>

#include <algorithm>
#include <cstddef>

#include "core/lapack/deflate.hpp"
#include "core/lapack/kernels.hpp"
#include "core/service/buffer.hpp"
#include "core/service/letter.hpp"

namespace {

// Calls run(work, length) with the memory that it asks for. False, with nothing done, when there is
// none.
template <class T, class Run>
bool with_workspace(Run run) {
  // Starts at zero, so that a query which returns without writing a size still leaves a defined
  // value to read below.
  T wanted{};
  // By LAPACK's convention a length of -1 is a query: the routine puts the size it would like into
  // the first element of work and leaves the matrices alone. One element is therefore enough here.
  run(&wanted, -1);
  // LAPACK reports the size as a number of the matrix's own type, so it is the real part that
  // counts: 4096 + 0i becomes 4096. The lower bound turns an answer of 0 into 1, the least length
  // that these routines take, and keeps the request for memory from being empty.
  const int64_t length = std::max<int64_t>(1, int64_t(wanted.real()));
  const dod::Buffer<T> work = dod::allocate<T>(length);
  // The second call does the real work. Its outcome isn't looked at here: run reports through the
  // info it has captured, so a caller that cares must read that as well, as the deflation at the
  // end does.
  if (work) run(work.get(), length);
  // True says that run was called with memory, not that it succeeded. On false only the query has
  // run, so the matrices are as they were and a caller can still take another way: gghrd and hgeqz
  // turn to the known routines, deflate returns -1.
  return work != nullptr;
}

// The newer routines begin with the identity at the wrong time, one of them also where a product
// with the caller's matrix is wanted. So it is set here, and they get the letter of the product.
template <class T>
char begin(char letter, int64_t n, T* x, int64_t ldx) {
  if (!dod::is_letter(letter, 'I')) return letter;
  // Writes n by n elements at once, zeros with ones on the diagonal, without looking at n or ldx.
  // Both callers therefore query the LAPACK routine first and return if info is set; calling this
  // any earlier could write outside the caller's array.
  dod::Lapack<T>::laset('A', n, n, T{}, T(1), x, ldx);
  return 'V';
}

}  // namespace

// The first query runs with the caller's own letters, so a bad argument ends up in info before
// begin overwrites q or z. The letters that begin returns then serve both routes. Normally
// with_workspace asks for the size once more, now with these letters, and runs gghd3 with memory
// of its own. Without memory gghrd does the reduction, as it needs no workspace; it gets the same
// letters because the identities are already in place. Both routes write info, so its last value
// belongs to the routine that did the work. The ones at the end are the lengths of the two
// letters.
#define EXPORT(p, T)                                                                               \
  extern "C" void p##gghrd_(const char*, const char*, const int64_t*, const int64_t*,              \
                            const int64_t*, T*, const int64_t*, T*, const int64_t*, T*,            \
                            const int64_t*, T*, const int64_t*, int64_t*, size_t, size_t);         \
  extern "C" void p##gghd3_(const char*, const char*, const int64_t*, const int64_t*,              \
                            const int64_t*, T*, const int64_t*, T*, const int64_t*, T*,            \
                            const int64_t*, T*, const int64_t*, T*, const int64_t*, int64_t*,      \
                            size_t, size_t);                                                       \
  void dod_lapack_x##p##gghrd(const char* compq, const char* compz, const int64_t* n,              \
                              const int64_t* ilo, const int64_t* ihi, T* a, const int64_t* lda,    \
                              T* b, const int64_t* ldb, T* q, const int64_t* ldq, T* z,            \
                              const int64_t* ldz, int64_t* info) {                                 \
    const auto reduce = [=](char to_q, char to_z, T* work, int64_t length) {                       \
      p##gghd3_(&to_q, &to_z, n, ilo, ihi, a, lda, b, ldb, q, ldq, z, ldz, work, &length, info, 1, \
                1);                                                                                \
    };                                                                                             \
    T wanted{};                                                                                    \
    reduce(*compq, *compz, &wanted, -1);                                                           \
    if (*info) return;                                                                             \
    const char to_q = begin(*compq, *n, q, *ldq), to_z = begin(*compz, *n, z, *ldz);               \
    const auto run = [=](T* work, int64_t length) { reduce(to_q, to_z, work, length); };           \
    if (with_workspace<T>(run)) return;                                                            \
    p##gghrd_(&to_q, &to_z, n, ilo, ihi, a, lda, b, ldb, q, ldq, z, ldz, info, 1, 1);              \
  }
// Complex types only: with_workspace takes the real part of the size through a member function,
// which float and double don't have. Lapack<T> accordingly lists gghrd and hgeqz just for the
// complex types. The macro is dropped afterwards because the next one of that name takes the real
// type as a third parameter.
DOD_FOR_EACH_COMPLEX(EXPORT)
#undef EXPORT

// The known routine answers queries and sees to whatever is wrong with the arguments.
#define EXPORT(p, T, R)                                                                            \
  extern "C" void p##hgeqz_(const char*, const char*, const char*, const int64_t*, const int64_t*, \
                            const int64_t*, T*, const int64_t*, T*, const int64_t*, T*, T*, T*,    \
                            const int64_t*, T*, const int64_t*, T*, const int64_t*, R*, int64_t*,  \
                            size_t, size_t, size_t);                                               \
  extern "C" void p##laqz0_(const char*, const char*, const char*, const int64_t*, const int64_t*, \
                            const int64_t*, T*, const int64_t*, T*, const int64_t*, T*, T*, T*,    \
                            const int64_t*, T*, const int64_t*, T*, const int64_t*, R*,            \
                            const int64_t*, int64_t*, size_t, size_t, size_t);                     \
  void dod_lapack_x##p##hgeqz(const char* job, const char* compq, const char* compz,               \
                              const int64_t* n, const int64_t* ilo, const int64_t* ihi, T* h,      \
                              const int64_t* ldh, T* t, const int64_t* ldt, T* alpha, T* beta,     \
                              T* q, const int64_t* ldq, T* z, const int64_t* ldz, T* work,         \
                              const int64_t* lwork, R* rwork, int64_t* info) {                     \
    const auto known = [=](const int64_t* length) {                                                \
      p##hgeqz_(job, compq, compz, n, ilo, ihi, h, ldh, t, ldt, alpha, beta, q, ldq, z, ldz, work, \
                length, rwork, info, 1, 1, 1);                                                     \
    };                                                                                             \
    const int64_t query = -1, depth = 0;                                                           \
    if (*lwork < std::max<int64_t>(1, *n)) return known(lwork);                                    \
    known(&query);                                                                                 \
    if (*info) return;                                                                             \
    const char to_q = begin(*compq, *n, q, *ldq), to_z = begin(*compz, *n, z, *ldz);               \
    /* Shifts that it couldn't find it reads as they are. */                                       \
    std::fill_n(alpha, *n, T{});                                                                   \
    std::fill_n(beta, *n, T{});                                                                    \
    const auto iterate = [=, &depth](T* own, int64_t length) {                                     \
      p##laqz0_(job, &to_q, &to_z, n, ilo, ihi, h, ldh, t, ldt, alpha, beta, q, ldq, z, ldz, own,  \
                &length, rwork, &depth, info, 1, 1, 1);                                            \
    };                                                                                             \
    if (!with_workspace<T>(iterate)) known(lwork);                                                 \
  }
EXPORT(c, dod_complex_float, float)
EXPORT(z, dod_complex_double, double)
#undef EXPORT

#define EXPORT(p, T, R)                                                                           \
  extern "C" void p##laqz2_(const int64_t*, const int64_t*, const int64_t*, const int64_t*,       \
                            const int64_t*, const int64_t*, const int64_t*, T*, const int64_t*,   \
                            T*, const int64_t*, T*, const int64_t*, T*, const int64_t*, int64_t*, \
                            int64_t*, T*, T*, T*, const int64_t*, T*, const int64_t*, T*,         \
                            const int64_t*, R*, const int64_t*, int64_t*);                        \
  int64_t dod_lapack_x##p##deflate(const dod::PairWindow<T>* window) {                            \
    const auto& [h, t, q, z, alpha, beta] = *window;                                              \
    const int64_t no = 0, first = 1, one = 1, n = h.rows, order = n - 1;                          \
    const dod::Buffer<T> values = dod::allocate<T>(2 * n);                                        \
    const dod::Buffer<R> real = dod::allocate<R>(n);                                              \
    if (!values || !real) return -1;                                                              \
    std::fill_n(values.get(), 2 * n, T{});                                                        \
    int64_t shifts = 0, deflated = 0, info = 0;                                                   \
    const auto deflate = [&, h = h, t = t, q = q, z = z](T* work, int64_t length) {               \
      p##laqz2_(&no, &no, &no, &n, &first, &n, &order, h.data, &h.ld, t.data, &t.ld, nullptr,     \
                &one, nullptr, &one, &shifts, &deflated, values.get(), values.get() + n, q.data,  \
                &q.ld, z.data, &z.ld, work, &length, real.get(), &no, &info);                     \
    };                                                                                            \
    /* A window that didn't converge has fewer shifts. */                                         \
    if (!with_workspace<T>(deflate) || info || shifts + deflated != order) return -1;             \
    std::copy_n(values.get() + 1, order, alpha);                                                  \
    std::copy_n(values.get() + n + 1, order, beta);                                               \
    return deflated;                                                                              \
  }
EXPORT(c, dod_complex_float, float)
EXPORT(z, dod_complex_double, double)
