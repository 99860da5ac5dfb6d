// Solves for callers who bring a factor by its arrays: their right-hand sides go to the factor's
// order of rows, and the solution back.
#include <dod/roz_dispatch.h>

#include "src/roz/context.hpp"
#include "src/roz/gaps.hpp"
#include "src/roz/right_hand_sides.hpp"
#include "src/roz/steps.hpp"

// Callers also bring work space, which the solve has of its own.
#pragma clang diagnostic ignored "-Wunused-parameter"

namespace dod::roz {
namespace {

enum Outcome : int64_t { kSolved = 0, kMemoryIsShort = 1, kBadRequest = -1 };

// The rows of the matrix as perm orders its blocks; start(block) is a block's first row, from 0.
template <class I, class Start>
Array<I> rows_of_blocks(const I* perm, int64_t n, int64_t rows, const Start& start) {
  Array<I> order;
  order.reserve(rows);
  for (int64_t i = 0; i < n; ++i) {
    for (int64_t row = start(perm[i] - 1); row < start(perm[i]); ++row) order.push_back(I(row + 1));
  }
  return order;
}

// The words of a request, as a function with such integers reads them.
template <class I>
struct Request {
  int64_t n, nsuper, stage, transpose;
  bool varies;
  int64_t bs;
  bool scaled;
  int64_t trailing;  // rows of the Schur complement
  int64_t window, window_start;

  Request(const zazive_solve_params& words, const int64_t* controls)
      : n(I(words.n)),
        nsuper(I(words.nsuper)),
        stage(I(words.stage)),
        transpose(I(words.transpose)),
        varies(words.variable_blocks == 1),
        bs(varies ? 1 : std::max<int64_t>(I(words.block_size), 1)),
        scaled(I(words.scaling) > 0),
        trailing(I(words.trailing_block) != 0 ? I(words.trailing_rows) : 0),
        window(controls[59]),
        window_start(window > 0 && controls[60] > 0 ? n - controls[60] : 0) {}

  Operation operation() const {
    return transpose == 0   ? Operation::kPlain
           : transpose == 1 ? Operation::kTransposed
                            : Operation::kConjugated;
  }

  template <class T>
  void set_steps(SolveTask<T, I>& task, const Gaps<I>& gaps, const I* row_supernode) const {
    const auto up_to = [&](int64_t s) { return Range{0, gaps[s]}; };
    const auto from = [&](int64_t s) { return Range{gaps[s], task.factor.nsuper - gaps[s]}; };
    if (trailing == 0 || stage == 0) {
      const int64_t first = window_start > 0 ? row_supernode[window_start] - 1 : 0;
      return roz::set_steps(task, stage, trailing != 0, from(first), window);
    }
    // The second step is the whole solve with the Schur complement.
    const int64_t schur = row_supernode[n - trailing] - 1;
    const bool whole = stage == 2;
    roz::set_steps(task, whole ? 0 : stage, true, whole ? from(schur) : up_to(schur), kNoWindow);
  }

  // Where vectors that have only their last rows begin between two steps: pivots mix the rows of a
  // supernode, and a Schur complement is solved with as a whole.
  template <class T>
  int64_t start_between_steps(const SolveTask<T, I>& task, const Gaps<I>& gaps,
                              const I* row_supernode) const {
    const int64_t start = std::min(window_start, n - trailing);
    const bool mixed = start > 0 && task.kind.factorization != Factorization::kCholesky;
    return mixed ? task.factor.columns(gaps[row_supernode[start] - 1]).start : start;
  }
};

template <class T, class I>
int64_t solve_for_caller(DOD_ROZ_DISPATCH_PARAMETERS(I, Real<T>)) try {
  const Request<I> request(*params, solve_controls);
  const MatrixType* const type = find_type(I(params->mtype));
  if (!type || type->complex != (kParts<T> == 2) || request.n < 0 || request.nsuper < 0) {
    return kBadRequest;
  }

  SolveTask<T, I> task{};
  task.kind = type->kind(params->pivot_variant);
  const int64_t n = request.n, bs = request.bs;
  const bool varies = request.varies;
  // The views are those of the factorization, too; the solve only reads.
  task.factor = {bs,
                 n,
                 request.nsuper,
                 xsuper,
                 xlindx,
                 lindx,
                 xlnz,
                 static_cast<T*>(const_cast<void*>(lnz)),
                 xunz,
                 static_cast<T*>(const_cast<void*>(unz)),
                 const_cast<I*>(ipiv),
                 const_cast<I*>(jpiv),
                 vblock_xlnz,
                 vblock_rowpos,
                 varies ? vblock_start : nullptr};
  const Gaps<I> gaps(task.factor);
  const int64_t rows = task.factor.order(), columns = *nrhs;
  task.x = {static_cast<T*>(x), rows, columns, rows};
  task.operation = request.operation();
  request.set_steps(task, gaps, row_supernode);

  const Array<I> expanded =
      varies   ? rows_of_blocks(perm, n, rows, [&](int64_t b) { return vblock_start_orig[b] - 1; })
      : bs > 1 ? rows_of_blocks(perm, n, rows, [&](int64_t b) { return b * bs; })
               : Array<I>();
  // Between two steps, the vectors of an indefinite matrix are as if it had not been scaled. Others
  // are scaled by the first step and get the solution's scale from the last one.
  const int64_t stage = request.stage;
  const auto order = [&](bool of_rows, int64_t outer_stage, bool divides) -> RowOrder<T, I> {
    const I* const places = expanded.empty() ? perm : expanded.data();
    const bool scales = task.kind.has_d() || stage == 0 || stage == outer_stage;
    if (!request.scaled || !scales) return {places};
    return scaled_order<T>(places, perm2, scale, rows, task.kind.lu() && of_rows, divides);
  };
  const int64_t window = request.window, outside = task.factor.first_row(request.window_start);
  const int64_t between =
      task.factor.first_row(request.start_between_steps(task, gaps, row_supernode));
  const bool skips_b = window == kBothWindow || (window == kRightHandSideWindow && stage != 3);
  const bool skips_x = window == kBothWindow || window == kSolutionWindow;
  const int64_t b_start = !skips_b ? 0 : stage == 2 || stage == 3 ? between : outside;
  const int64_t x_start = !skips_x ? 0 : stage == 1 || stage == 2 ? between : outside;

  constexpr int64_t kManyRows = 2000;
  const bool alone = n < kManyRows || (I(params->serial_solve) != 0 && columns == 1);
  const int64_t threads = alone ? 1 : int64_t(I(params->num_threads));
  kernel_flags[0] = I(params->serial_solve) == 1 || params->serial_kernels == 1;
  kernel_flags[1] = I(std::max<int64_t>(window, 0));
  task.threads = kernel_flags[0] ? 1 : int(threads);

  gather<T>(order(request.transpose == 0, 1, stage == 3), b_start, threads,
            {static_cast<const T*>(b), rows, columns, rows}, task.x);
  for (int64_t j = 0; j < columns; ++j) std::fill_n(task.x.at(0, j), b_start, T(0));
  if (solve(task) != 0) return kMemoryIsShort;
  const int64_t mode = I(params->scatter_mode);
  if (mode == 0 || mode == 1) {
    scatter<T>(order(request.transpose != 0, 3, stage == 1), x_start, threads, task.x,
               mode == 1 ? static_cast<T*>(b) : nullptr, static_cast<T*>(work));
  }
  return kSolved;
} catch (const std::bad_alloc&) {
  return kMemoryIsShort;
}

}  // namespace
}  // namespace dod::roz

#define ARGUMENTS                                                                                \
  nrhs, x, b, perm, reserved5, xsuper, xlindx, lindx, xlnz, lnz, xunz, unz, row_supernode, ipiv, \
      jpiv, params, solve_controls, work, perm2, scale, tree_ranges, kernel_flags, vblock_xlnz,  \
      vblock_rowpos, vblock_start, vblock_start_orig

#define EXPORT(p, I, R)                                                                    \
  void dod_roz_##p##sssslv_thr_zazive(DOD_ROZ_DISPATCH_PARAMETERS(I, R)) {                 \
    const int64_t error = I(params->real_flag) == 1                                        \
                              ? dod::roz::solve_for_caller<R, I>(ARGUMENTS)                \
                              : dod::roz::solve_for_caller<std::complex<R>, I>(ARGUMENTS); \
    if (error != 0) params->solve_status = -1;                                             \
    params->solve_error = error;                                                           \
  }
DOD_ROZ_FOR_EACH_PRECISION(EXPORT)
