// Solves with a handle, and what analyses leave for them.
#pragma once

#include "src/sparse/schedule.hpp"
#include "src/sparse/use.hpp"
#include "src/spblas/partial_sums.hpp"

namespace dod::sparse {

// What can be told of a solve from its descriptor alone.
inline Status check_solve(const sparse_descr& descr) {
  if (descr.type == DOD_SPARSE_GENERAL) return kUnsupported;
  return is_valid(descr) && descr.fill != DOD_SPARSE_ALL ? kDone : kInvalid;
}

// Y = alpha op(A)^-1 X, where that is checked. X and Y lie alike, and may be the same.
// kNoMemory may leave Y without a meaning.
template <class T, class I>
Status solve(const Matrix<T, I>& a, Operation operation, const Meaning& meaning, T alpha,
             const Dense<const T>& x, const Dense<T>& y);

// The same where it is known that the diagonal can be divided by. A solve with whole blocks is
// faster with their factors.
template <class T, class I>
Status solve_regular(const Matrix<T, I>& a, Operation operation, const Meaning& meaning, T alpha,
                     const Dense<const T>& x, const Dense<T>& y,
                     const BlockFactors<T>& factors = {});

// Rows lie scattered in a schedule, which pays with more threads only.
constexpr int kFewThreads = 2;

// Whether threads that go through the rows together are faster with Y than some with columns of
// their own.
template <class T>
bool shares_rows(int threads, const Dense<T>& y) {
  const int64_t blocks = (y.columns + column_block(y) - 1) / column_block(y);
  return threads > kFewThreads && 2 * blocks <= threads;
}

// The analysis takes as long as it saves in so many solves.
constexpr int64_t kFewSolves = 30;

// Keeps a schedule for a use, if there are threads for it. kNoMemory when it could not be made.
template <class T, class I>
Status prepare_schedule(Matrix<T, I>& lines, const Use& use);

// Calls run(schedule, threads) if there is a schedule for solves of this use that pays for Y.
template <class T, class I, class Run>
bool run_scheduled(const Matrix<T, I>& lines, const Use& use, const Dense<T>& y, const Run& run) {
  const auto* const schedule = lines.derived.template find<Schedule<T, I>>(use);
  if (!schedule || !schedule->is_worthwhile()) return false;
  const double work = double(lines.entries()) * double(lines.elements()) + double(y.rows);
  const int threads = threads_for_entries(work * double(y.columns));
  if (!shares_rows(threads, y)) return false;
  run(*schedule, threads);
  return true;
}

// Says that a symmetric matrix was prepared for solves with the triangle that a call names.
struct NamedTriangle {};

// Where that is kept.
inline Use named_triangle(Operation operation, const Meaning& meaning) {
  return {{meaning.structure, meaning.part,
           meaning.diagonal == Diagonal::kUnit ? OnDiagonal::kOnes : OnDiagonal::kStored,
           operation != Operation::kPlain, operation == Operation::kConjugated}};
}

// What prepared sweeps of Gauss-Seidel go on with: the matrix as it was at first, with all that was
// made of it.
template <class T, class I>
struct Sweeps {
  Matrix<T, I> matrix;
};

// Where that is kept.
inline Use sweeps_of(const Meaning& meaning) {
  const bool has_any =
      meaning.structure == Structure::kSymmetric && meaning.diagonal == Diagonal::kStored;
  return has_any ? Use{{meaning.structure, meaning.part}} : Use{};
}

// What a solve makes of the stored lines of a matrix; of a symmetric one it takes a triangle. Only
// in BSR matrices there are blocks to count as a whole.
template <class T>
Use solve_use(Format format, Operation operation, Meaning meaning) {
  if (is_symmetric(meaning)) meaning.structure = Structure::kTriangular;
  meaning.by_blocks &= format == Format::kBsr;
  return use_of<T>(format, operation, meaning);
}

}  // namespace dod::sparse
