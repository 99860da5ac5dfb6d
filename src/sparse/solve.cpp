// Y = alpha op(A)^-1 X for a handle, with one column or many.
#include "src/sparse/solve.hpp"

#include <dod/sparse_solve.h>

#include "src/sparse/convert.hpp"
#include "src/sparse/diagonal.hpp"
#include "src/sparse/entries.hpp"
#include "src/sparse/relax.hpp"
#include "src/spblas/bsr_solve.hpp"
#include "src/spblas/coo.hpp"
#include "src/spblas/csr_solve.hpp"
#include "src/spblas/solve_columns.hpp"

namespace dod::sparse {
namespace {

// Rows that were prepared for relaxation, and among which those of the triangle stand; else null.
template <class T, class I>
const Matrix<T, I>* relaxable_rows(const Matrix<T, I>& a, Operation operation,
                                   const Meaning& meaning) {
  // With a plain operation the matrix's own rows come first. Other operations need rows in which
  // the transposed triangle stands too.
  if (operation == Operation::kPlain && relaxing_threads(a) > 0) return &a;
  // Rows of a whole symmetric matrix hold both triangles, so a transposed solve finds its entries
  // there: those of the transposed lower triangle stand right of the diagonal. Hence the lookup
  // asks for the plain operation, whichever one the caller wants.
  if (!is_symmetric(meaning) || a.format != Format::kCsr) return nullptr;
  const Use use = use_of<T>(a.format, Operation::kPlain, meaning);
  const Matrix<T, I>* const rows = find_rows(a, use.variant).matrix;
  return rows && relaxing_threads(*rows) > 0 ? rows : nullptr;
}

// The kept factors of whole blocks, unless the triangle beside them may have newer values: a copy
// of the matrix is as old as they are, the arrays only while nobody has changed them.
template <class T, class I>
const FactoredDiagonal<T>* kept_factors(const Matrix<T, I>& a, Structure structure) {
  const auto* const kept = a.derived.template find<FactoredDiagonal<T>>();
  // A purely diagonal solve reads no triangle, so its factors can't disagree with one. Otherwise
  // either the copy or the unchanged fingerprint has to vouch that both have the same age.
  const bool serves = kept && (structure == Structure::kDiagonal || csr_copy(a) ||
                               a.derived.are_of(fingerprint(a)));
  return serves ? kept : nullptr;
}

// What a solution takes the place of, until it is known to be one.
constinit PanelMemory old_memory(1, 256 << 20);

}  // namespace

// Decides how to make sure of the diagonal, then leaves the work to solve_regular. Single elements
// are checked before the solve or, for one contiguous column, by looking at the result; whole
// blocks are checked by factoring them. Where the diagonal turns out to be singular, the caller
// gets kInvalid and keeps the old Y.
template <class T, class I>
Status solve(const Matrix<T, I>& a, Operation operation, const Meaning& meaning, T alpha,
             const Dense<const T>& x, const Dense<T>& y) {
  if (a.rows != a.columns) return kInvalid;
  if (!a.has_values()) return kUnsupported;
  // Symmetric matrices are solved only with the triangle, diagonal and operation that were named
  // in advance. The key holds all of these, so a solve prepared as plain doesn't permit a
  // transposed one.
  if (is_symmetric(meaning) &&
      !a.derived.template find<NamedTriangle>(named_triangle(operation, meaning))) {
    return kUnsupported;
  }
  // This stands after the checks, so that an empty matrix still reports an unsupported request.
  if (a.rows == 0) return kDone;
  const bool has_rows = a.format == Format::kCsr || a.format == Format::kBsr;
  // A unit diagonal isn't divided by, so there is nothing to check or to factor.
  if (!has_rows || meaning.diagonal == Diagonal::kUnit) {
    return solve_regular(a, operation, meaning, alpha, x, y);
  }
  if (!solve_use<T>(a.format, operation, meaning).whole_diagonal) {
    const auto run = [&] { return solve_regular(a, operation, meaning, alpha, x, y); };
    // A zero on the diagonal shows in a solution, which is much sooner looked through than the
    // matrix.
    const bool shows = y.columns == 1 && !y.by_rows && alpha != T{};
    // Asking for no elements leads to the branch below, as does a lack of memory: then the
    // diagonal is checked before Y is touched.
    const Panels<T> before(old_memory, shows && !is_known_regular(a) ? y.rows : 0);
    if (!before.get()) {
      const Status status = check_diagonal(a);
      return status ? status : run();
    }
    // This must come before the run, which overwrites Y. X may be the same array, so its values
    // would be lost too.
    std::copy_n(y.at, y.rows, before.get());
    Status status = run();
    // An infinity or NaN is only a hint: it may also stem from X or from overflow. For example, 2
    // / 0 gives infinity, but so does an infinite right-hand side over a diagonal of 1. Only
    // check_diagonal decides, and unless it objects the solution stays as it is.
    if (!status && !is_finite(y.rows, y.at)) status = check_diagonal(a);
    // Only an invalid diagonal brings back the old Y; after kNoMemory it stays as the run left it.
    if (status == kInvalid) std::copy_n(before.get(), y.rows, y.at);
    return status;
  }
  const auto* const kept = kept_factors(a, meaning.structure);
  // Factors made here belong to this call. They have to outlive solve_regular, which gets them
  // through the reference below.
  const auto own = kept ? std::nullopt : factored_diagonal(as_prepared(a));
  if (!kept && !own) return kNoMemory;
  const FactoredDiagonal<T>& blocks = kept ? *kept : *own;
  // Nothing has been written yet, so Y needs no copy on this path.
  if (!blocks.is_regular) return kInvalid;
  return solve_regular(a, operation, meaning, alpha, x, y, blocks.factors());
}

// Tries the ways to solve in order of preference: prepared rows on several threads, a schedule,
// prepared rows on one thread, and last the kernel for the format. A way that declines must leave
// Y alone, because X may be the same array and the next way still has to read it.
template <class T, class I>
Status solve_regular(const Matrix<T, I>& a, Operation operation, const Meaning& meaning, T alpha,
                     const Dense<const T>& x, const Dense<T>& y, const BlockFactors<T>& factors) {
  // X isn't read here, so a NaN in it doesn't reach Y.
  if (alpha == T{}) return clear(y), kDone;
  const Matrix<T, I>* const copy = a.format == Format::kCoo ? csr_copy(a) : nullptr;
  const Matrix<T, I>& lines = copy ? *copy : a;
  // The format is that of the lines, not of the handle: a COO matrix with a CSR copy is solved as
  // CSR from here on.
  const Use use = solve_use<T>(lines.format, operation, meaning);
  // Relaxation takes one contiguous vector. Symmetric matrices qualify as well, since solve_use
  // makes triangular solves of them.
  const bool is_vector =
      y.columns == 1 && !y.by_rows && use.variant.structure == Structure::kTriangular;
  const auto* const rows = is_vector ? relaxable_rows(lines, operation, meaning) : nullptr;
  const auto solve_by_rows = [&] {
    // Relaxation knows no alpha, so Y first becomes alpha X and then serves as right-hand side and
    // solution at once. With alpha 2 and X = (1, 3), it starts from Y = (2, 6).
    if (alpha != T(1)) {
      split(a.rows, threads_for_entries(double(a.rows)),
            [&](Slice mine) { copy_rows(x, mine, y, alpha); });
    }
    // Transposing turns the direction round. An upper triangle goes backwards when plain and
    // forwards when transposed; a lower one goes forwards when plain, and backwards when
    // transposed, where the two comparisons are both false and hence equal.
    relax<T, I>(*rows,
                {.b = alpha == T(1) ? x.at : y.at,
                 .x = y.at,
                 .solves = true,
                 .unit_diagonal = meaning.diagonal == Diagonal::kUnit,
                 .backwards = (meaning.part == Part::kUpper) == (operation == Operation::kPlain)});
    return kDone;
  };
  if (rows && relaxing_threads(*rows) > 1) return solve_by_rows();
  const auto solve_together = [&](const Schedule<T, I>& schedule, int threads) {
    schedule.solve(alpha, x, y, threads);
  };
  // This declines without a worthwhile schedule, with two threads or fewer, or when Y has too many
  // blocks of columns: four threads share the rows for up to two blocks, but not for three.
  if (run_scheduled(lines, use, y, solve_together)) return kDone;
  if (rows) return solve_by_rows();
  switch (lines.format) {
    case Format::kCoo:
      return dod::solve<T, I>(use.variant, lines.coo(), alpha, x, y) ? kDone : kNoMemory;
    // The blocks are only a view, so whether their diagonal counts as a whole is set for this
    // solve and not in the matrix.
    case Format::kBsr: {
      Bsr<T, I> blocks = as_prepared(lines).bsr();
      blocks.whole_diagonal = use.whole_diagonal;
      return dod::solve<T, I>(use.variant, blocks, alpha, x, y, factors) ? kDone : kNoMemory;
    }
    default:
      // Unlike the other two kernels, this one reports no failure.
      dod::solve<T, I>(use.variant, lines.csr(), alpha, x, y);
      return kDone;
  }
}

// The templates are defined in this source alone, so other sources can link only to the types and
// indices instantiated here.
#define INSTANTIATE(w, I, p, T)                                                                   \
  template Status solve(const Matrix<T, I>&, Operation, const Meaning&, T, const Dense<const T>&, \
                        const Dense<T>&);                                                         \
  template Status solve_regular(const Matrix<T, I>&, Operation, const Meaning&, T,                \
                                const Dense<const T>&, const Dense<T>&, const BlockFactors<T>&);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse

// Pointers are checked first, then the arguments, and only then is the handle opened. Rows of a
// handle count blocks, so the order multiplies them by the block size: 5 rows of blocks of size 3
// need vectors of 15. In trsm a single column by rows with a leading dimension of 4 has its
// elements 4 apart, and must stay by rows.
#define EXPORT(w, I, p, T)                                                                      \
  int32_t dod_sparse_##p##_trsv_##w(int32_t operation, T alpha, const sparse_handle* a,         \
                                    sparse_descr descr, const T* x, T* y) {                     \
    using namespace dod::sparse;                                                                \
    if (!a || !x || !y) return kMissing;                                                        \
    if (!is_operation(operation)) return kInvalid;                                              \
    if (const Status status = check_solve(descr)) return status;                                \
    return with_handle<T, I>(a, [&](auto& handle) {                                             \
      const int64_t order = handle.matrix.rows * handle.matrix.block_size;                      \
      return solve<T, I>(handle.matrix, operation_of(operation), meaning_of(descr), alpha,      \
                         {x, 1, false, order, 1}, {y, 1, false, order, 1});                     \
    });                                                                                         \
  }                                                                                             \
  int32_t dod_sparse_##p##_trsm_##w(int32_t operation, T alpha, const sparse_handle* a,         \
                                    sparse_descr descr, int32_t layout, const T* x, I columns,  \
                                    I ldx, T* y, I ldy) {                                       \
    using namespace dod::sparse;                                                                \
    if (!a || !x || !y) return kMissing;                                                        \
    if (!is_operation(operation) || !is_valid(descr)) return kInvalid;                          \
    if (!is_layout(layout) || columns < 1 || ldx < 0 || ldy < 0) return kInvalid;               \
    if (const Status status = check_solve(descr)) return status;                                \
    return with_handle<T, I>(a, [&](auto& handle) {                                             \
      const int64_t order = handle.matrix.rows * handle.matrix.block_size;                      \
      /* A vector lies the same either way; by columns is the faster kernel. */                 \
      const bool by_rows = layout == DOD_SPARSE_BY_ROWS && (columns > 1 || ldx > 1 || ldy > 1); \
      return solve<T, I>(handle.matrix, operation_of(operation), meaning_of(descr), alpha,      \
                         {x, ldx, by_rows, order, columns}, {y, ldy, by_rows, order, columns}); \
    });                                                                                         \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)
