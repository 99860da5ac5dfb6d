// Solves with a handle, and what analyses leave for them.
#pragma once

#include "src/sparse/schedule.hpp"
#include "src/sparse/use.hpp"
#include "src/spblas/partial_sums.hpp"

namespace dod::sparse {

// What can be told of a solve from its descriptor alone.
inline Status check_solve(const sparse_descr& descr) {
  if (descr.type == 20) return kUnsupported;
  return is_valid(descr) && descr.fill != 42 ? kDone : kInvalid;
}

// Y = alpha op(A)^-1 X for a descriptor that is checked. X and Y lie alike, and may be the same.
// kNoMemory may leave Y without a meaning.
template <class T, class I>
Status solve(const Matrix<T, I>& a, int32_t operation, const sparse_descr& descr, T alpha,
             const Dense<const T>& x, const Dense<T>& y);

// Whether threads that go through the rows together are faster with Y than some with columns of
// their own.
template <class T>
bool shares_rows(int threads, const Dense<T>& y) {
  // Rows lie scattered in the schedule, which only pays with several threads.
  constexpr int kFewThreads = 2;
  const int64_t blocks = (y.columns + column_block(y) - 1) / column_block(y);
  return threads > kFewThreads && 2 * blocks <= threads;
}

// Says that solves of a use repeat, so that they deserve a schedule as soon as several threads take
// part.
struct Repeats {};

// The schedule for a use, made where it is missing; null without memory.
template <class T, class I>
const Schedule<T, I>* schedule_of(const Matrix<T, I>& lines, const Use& use);

// The analysis takes as long as it saves in so many solves.
constexpr int64_t kFewSolves = 30;

// Makes that for solves like the hint, for which it is worthwhile. kNoMemory where it could not.
template <class T, class I>
Status prepare_schedule(const Matrix<T, I>& lines, const Use& use, const sparse_hint& hint);

// Calls run(schedule, threads) if there is a schedule for solves of this use that pays for Y.
template <class T, class I, class Run>
bool run_scheduled(const Matrix<T, I>& lines, const Use& use, const Dense<T>& y, const Run& run) {
  if (!lines.derived.template find<Repeats>(use)) return false;
  const double work = double(lines.entries()) * double(lines.elements()) + double(y.rows);
  const int threads = threads_for_entries(work * double(y.columns));
  if (!shares_rows(threads, y)) return false;
  const Schedule<T, I>* const schedule = schedule_of(lines, use);
  if (!schedule || !schedule->is_worthwhile()) return false;
  run(*schedule, threads);
  return true;
}

// Says that a symmetric matrix was analysed for solves with the triangle that its descriptor names.
struct NamedTriangle {};

// Where that is kept.
inline Use named_triangle(int32_t operation, const sparse_descr& descr) {
  return {{"ntc"[operation - 10], descr.type == 21 ? 's' : 'h', descr.fill == 40 ? 'l' : 'u',
           descr.diag == 50 ? 'n' : 'u'}};
}

// What a solve makes of the stored lines of a matrix; of a symmetric one it takes a triangle. Only
// in BSR matrices there are blocks to count as a whole.
template <class T>
Use solve_use(Format format, int32_t operation, sparse_descr descr) {
  if (is_symmetric(descr)) descr.type = 23;
  Use use = use_of<T>(format, operation, descr);
  use.whole_diagonal &= format == Format::kBsr;
  return use;
}

}  // namespace dod::sparse
