// Packed triangles: copies from and to other storage, Cholesky factorization and solves. Where the
// work makes up for a copy it is done in full storage; otherwise, and when memory is short, by the
// kernels for packed storage.
#include <dod/lapack.h>

#include "core/blas/operations.hpp"
#include "core/lapack/cholesky.hpp"
#include "core/lapack/kernels.hpp"
#include "src/blas/threaded.hpp"
#include "src/lapack/arguments.hpp"
#include "src/lapack/full_storage.hpp"
#include "src/lapack/potrf.hpp"
#include "src/lapack/right_hand_sides.hpp"

namespace dod {
namespace {

// Copies blocks between packed triangles and ordinary matrices, factors packed positive definite
// matrices, and solves with packed triangles. The exported functions check their arguments and
// wrap the caller's pointer in a PackedTriangle, which the templates work on. Factorization and
// solves may expand the triangle into a FullStorage; the factorization packs its result again,
// while the solves only read the triangle and drop the copy. The kernels for packed storage remain
// as the second way in each case, so both must give the same results.
struct Block {
  // Counted from 0 and within the triangle's own matrix. When the copy is transposed, the other
  // matrix has columns.length rows and rows.length columns.
  Range rows, columns;
};

// Serves both packing and unpacking, whose arguments have the same positions. The block must begin
// inside the stored triangle, but its size is bounded only by the order: with n = 5, an upper
// triangle and i = 2, j = 4, up to 4 rows and 2 columns are accepted. With n = 0 no i is in range,
// so condition 5 fails even for an empty block.
int64_t check_block(char uplo, char trans, int64_t n, int64_t i, int64_t j, int64_t rows,
                    int64_t cols, int64_t lda) {
  const bool upper = is_letter(uplo, 'U');
  // The last condition depends on trans, since the columns of the ordinary matrix hold the block's
  // rows only without transposition; otherwise they have cols entries.
  return first_invalid({{1, is_one_of("UL", uplo)},
                        {2, is_one_of("NTC", trans)},
                        {3, n >= 0},
                        {5, i >= 1 && i <= n},
                        {6, upper ? j >= i && j <= n : j >= 1 && j <= i},
                        {7, rows >= 0 && rows <= n - i + 1},
                        {8, cols >= 0 && cols <= n - j + 1},
                        {10, lda >= std::max<int64_t>(1, is_letter(trans, 'N') ? rows : cols)}});
}

template <class T>
void pack(const PackedTriangle<T>& packed, const Block& block, Operation operation, const T* a,
          int64_t lda) {
  // Conjugates only for the conjugated operation; a plain transposition changes places but not
  // values.
  const Conjugation<T> conjugate(operation == Operation::kConjugated);
  // The lambda copies one run. Entries of a packed column are adjacent, so only the side of the
  // ordinary matrix needs a step: in a transposed copy a packed column is a row there, with
  // entries lda apart.
  copy_block(packed, block.rows, block.columns, operation, a, lda,
             [=](T* to, const T* from, int64_t step, int64_t count) {
               for (int64_t i = 0; i < count; ++i) to[i] = conjugate(from[i * step]);
             });
}

template <class T>
void unpack(const PackedTriangle<const T>& packed, const Block& block, Operation operation, T* a,
            int64_t lda) {
  const Conjugation<T> conjugate(operation == Operation::kConjugated);
  // The reverse of pack(): now the run is read from adjacent packed entries, and the step applies
  // to the target.
  copy_block(packed, block.rows, block.columns, operation, a, lda,
             [=](const T* from, T* to, int64_t step, int64_t count) {
               for (int64_t i = 0; i < count; ++i) to[i * step] = conjugate(from[i]);
             });
}

template <class T>
int64_t pptrf(const RoutineName& name, const PackedTriangle<T>& a) {
  constexpr int64_t kFullPays = 24;  // the order from which products make up for the copies
  if (a.n >= kFullPays) {
    // The copy converts to false if it got no memory; control then leaves the block and reaches
    // the packed kernel, with the triangle still unchanged.
    if (const FullStorage<T> full(a); full) {
      const int64_t info = potrf<T>(name, a.triangle, full.matrix());
      // If the factorization stops at column info, only the columns before it are finished and go
      // back: info = 5 returns 4 of them, and info = 1 none. The maximum also keeps the count from
      // going below zero.
      full.pack(info == 0 ? a.n : std::max<int64_t>(info - 1, 0), a);
      return info;
    }
  }
  // The lambda refers to the triangle itself and is called only after the kernel has run, so it
  // reads the diagonal that the kernel left. column(j) is indexed by the row number in either
  // triangle, which makes [j] the diagonal entry.
  return first_failure(Lapack<T>::pptrf(a.triangle, a.n, a.data), a.n,
                       [&](int64_t j) { return a.column(j)[j]; });
}

// Solves with a packed triangle, several times for each right-hand side: in_full(a) with its
// square, or in_place(first, count) for runs of the right-hand sides.
template <class T, class InFull, class InPlace>
void solve_packed(const PackedTriangle<const T>& a, int64_t nrhs, int times, InFull in_full,
                  InPlace in_place) {
  // The solves from which products make up for the copy. A large one goes to fresh memory, which
  // takes the system as long as several solves.
  constexpr int64_t kFullPays = 4, kLargePays = 16, kLargeBytes = 4 << 20;
  // For doubles the limit lies between the orders 724, with 4,193,408 bytes, and 725, with
  // 4,205,000.
  const bool large = a.n * a.n * int64_t(sizeof(T)) >= kLargeBytes;
  // Counts solves and not columns. Two solves for each right-hand side reach the limits with 2
  // columns, or 8 if the square is large; one solve for each needs 4 or 16.
  if (nrhs * times >= (large ? kLargePays : kFullPays)) {
    if (const FullStorage<T> full(a); full) return in_full(full.matrix());
  }
  // Also reached when the copy got no memory. Each call of in_place handles its own columns of B
  // and only reads the triangle, so the calls do not disturb each other.
  share_right_hand_sides(nrhs, a.elements(), in_place);
}

// Solves with the Cholesky factor and then with its adjoint, or the other way round, hence the 2
// passed as times.
template <class T>
void pptrs(const PackedTriangle<const T>& a, const Matrix<T>& b) {
  solve_packed(
      a, b.columns, 2,
      [&](const Matrix<T>& factor) {
        const bool upper = a.triangle == Triangle::kUpper;
        // An upper factor means A = U^H U, so the adjoint is divided out first and the list is
        // {true, false}. A lower one means A = L L^H and gives {false, true}. The second solve
        // works on what the first left in B.
        for (const bool adjoint : {upper, !upper}) {
          AllThreads::trsm(Side::kLeft, a.triangle, Diagonal::kStored, T(1),
                           Operand<T>(factor, adjoint ? kAdjoint<T> : Operation::kPlain), b);
        }
      },
      [&](int64_t first, int64_t count) {
        Lapack<T>::pptrs(a.triangle, a.n, count, a.data, b.at(0, first), b.ld);
      });
}

template <class T>
void tptrs(const PackedTriangle<const T>& a, Operation operation, Diagonal diagonal,
           const Matrix<T>& b) {
  // One triangular solve for each right-hand side, so the copy needs twice as many columns to pay
  // as in pptrs().
  solve_packed(
      a, b.columns, 1,
      [&](const Matrix<T>& full) {
        AllThreads::trsm(Side::kLeft, a.triangle, diagonal, T(1), Operand<T>(full, operation), b);
      },
      [&](int64_t first, int64_t count) {
        Lapack<T>::tptrs(a.triangle, operation, diagonal, a.n, count, a.data, b.at(0, first), b.ld);
      });
}

}  // namespace
}  // namespace dod

// The positions i and j count from 1 and are lowered by 1 here, after the check has ruled out 0.
// In tptrs the diagonal is searched for a zero before B is touched, and before the return for nrhs
// = 0, so a singular triangle is reported even without right-hand sides. A unit diagonal is not
// searched, since its stored entries have no meaning.
#define EXPORT(p, T)                                                                               \
  void dod_lapack_##p##tppack(const char* uplo, const char* trans, const int64_t* n, T* ap,        \
                              const int64_t* i, const int64_t* j, const int64_t* rows,             \
                              const int64_t* cols, const T* a, const int64_t* lda,                 \
                              int64_t* info) {                                                     \
    *info = dod::check_block(*uplo, *trans, *n, *i, *j, *rows, *cols, *lda);                       \
    if (*info) return;                                                                             \
    dod::pack<T>({dod::triangle_of(*uplo), ap, *n}, {{*i - 1, *rows}, {*j - 1, *cols}},            \
                 dod::operation_of(*trans), a, *lda);                                              \
  }                                                                                                \
  void dod_lapack_##p##tpunpack(const char* uplo, const char* trans, const int64_t* n,             \
                                const T* ap, const int64_t* i, const int64_t* j,                   \
                                const int64_t* rows, const int64_t* cols, T* a,                    \
                                const int64_t* lda, int64_t* info) {                               \
    *info = dod::check_block(*uplo, *trans, *n, *i, *j, *rows, *cols, *lda);                       \
    if (*info) return;                                                                             \
    dod::unpack<T>({dod::triangle_of(*uplo), ap, *n}, {{*i - 1, *rows}, {*j - 1, *cols}},          \
                   dod::operation_of(*trans), a, *lda);                                            \
  }                                                                                                \
  void dod_lapack_##p##pptrf(const char* uplo, const int64_t* n, T* ap, int64_t* info) {           \
    *info = dod::check_arguments(#p "pptrf", {{1, dod::is_one_of("UL", *uplo)}, {2, *n >= 0}});    \
    if (*info || *n == 0) return;                                                                  \
    *info = dod::pptrf<T>(#p "pptrf", {dod::triangle_of(*uplo), ap, *n});                          \
  }                                                                                                \
  void dod_lapack_##p##pptrs(const char* uplo, const int64_t* n, const int64_t* nrhs, const T* ap, \
                             T* b, const int64_t* ldb, int64_t* info) {                            \
    *info = dod::check_arguments(#p "pptrs", {{1, dod::is_one_of("UL", *uplo)},                    \
                                              {2, *n >= 0},                                        \
                                              {3, *nrhs >= 0},                                     \
                                              {6, *ldb >= std::max<int64_t>(1, *n)}});             \
    if (*info || *n == 0 || *nrhs == 0) return;                                                    \
    dod::pptrs<T>({dod::triangle_of(*uplo), ap, *n}, {b, *n, *nrhs, *ldb});                        \
  }                                                                                                \
  void dod_lapack_##p##tptrs(const char* uplo, const char* trans, const char* diag,                \
                             const int64_t* n, const int64_t* nrhs, const T* ap, T* b,             \
                             const int64_t* ldb, int64_t* info) {                                  \
    *info = dod::check_arguments(#p "tptrs", {{1, dod::is_one_of("UL", *uplo)},                    \
                                              {2, dod::is_one_of("NTC", *trans)},                  \
                                              {3, dod::is_one_of("NU", *diag)},                    \
                                              {4, *n >= 0},                                        \
                                              {5, *nrhs >= 0},                                     \
                                              {8, *ldb >= std::max<int64_t>(1, *n)}});             \
    if (*info || *n == 0) return;                                                                  \
    const dod::PackedTriangle<const T> a{dod::triangle_of(*uplo), ap, *n};                         \
    if (dod::is_letter(*diag, 'N'))                                                                \
      *info = dod::first_zero(*n, [&](int64_t j) { return a.column(j)[j]; });                      \
    if (*info || *nrhs == 0) return;                                                               \
    dod::tptrs<T>(a, dod::operation_of(*trans), dod::diagonal_of(*diag), {b, *n, *nrhs, *ldb});    \
  }
DOD_FOR_EACH_TYPE(EXPORT)
