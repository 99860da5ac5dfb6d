// Sweeps of symmetric Gauss-Seidel for a handle. What the second step of a sweep subtracts,
// L x1, is known from the first, so that it comes to
//   x = (D + U)^-1 (U x0 + D x1),
// with half a product and two solves, all of which run on all threads once the handle is analysed.
#include <dod/sparse_smooth.h>

#include <array>

#include "core/blas/gemm_memory.hpp"
#include "src/sparse/diagonal.hpp"
#include "src/sparse/entries.hpp"
#include "src/sparse/prepare.hpp"
#include "src/sparse/product.hpp"
#include "src/sparse/relax.hpp"
#include "src/sparse/solve.hpp"
#include "src/spblas/solve_columns.hpp"

namespace dod::sparse {
namespace {

// Vectors for the length of a sweep; to touch fresh memory takes longer than to scale it.
constinit PanelMemory sweep_memory(1, 256 << 20);

// What a solve is told.
struct Triangle {
  int32_t operation;
  sparse_descr descr;
};

// D + L and D + U as triangles of the stored matrix.
std::array<Triangle, 2> triangles_of(const sparse_descr& descr) {
  const uint32_t diag = descr.type != 20 && descr.diag == 51 ? 51 : 50;
  const Triangle lower{10, {23, 40, diag}}, upper{10, {23, 41, diag}};
  if (!is_symmetric(descr) || descr.fill == 42) return {lower, upper};
  const int32_t mirrored = descr.type == 21 ? 11 : 12;
  if (descr.fill == 40) return {lower, {mirrored, lower.descr}};
  return {Triangle{mirrored, upper.descr}, upper};
}

template <class T, class I>
Status solve(const Matrix<T, I>& a, const Triangle& triangle, const T* b, T* x) {
  return solve<T, I>(a, triangle.operation, triangle.descr, T(1), {b, 1, false, a.rows, 1},
                     {x, 1, false, a.rows, 1});
}

// The general matrix that a sweep goes through, if there is one.
template <class T, class I>
const Matrix<T, I>* rows_of_sweep(const Matrix<T, I>& a, const sparse_descr& descr) {
  return find_rows(a, use_of<T>(a.format, 10, descr).variant).matrix;
}

template <class T, class I>
Status sweep(const Matrix<T, I>& a, const sparse_descr& descr, T alpha, const T* b, T* x) {
  if (descr.type > 22) {
    // What is solved with first or last is A itself, and x0 has no part in the result.
    return solve(a, {10, {descr.type, descr.fill == 40 ? 40u : 41u, descr.diag}}, b, x);
  }
  const auto [lower, upper] = triangles_of(descr);
  const T* diagonal = nullptr;  // ones
  if (lower.descr.diag == 50) {
    if (const Status status = check_diagonal(a, {})) return status;
    diagonal = diagonal_of(a)->values.get();
  }
  const Matrix<T, I>* const rows = rows_of_sweep(a, descr);
  if (rows && relaxing_threads(*rows) > 0) {
    const Dense<T> all{x, 1, false, a.rows, 1};
    split(a.rows, alpha == T(1) ? 1 : threads_for_entries(double(a.rows)),
          [&](Slice mine) { scale_rows(all, mine, alpha); });
    for (const bool backwards : {false, true}) {
      relax<T, I>(*rows, {.b = b, .x = x, .backwards = backwards});
    }
    return kDone;
  }
  const Panels<T> room(sweep_memory, 2 * a.rows);
  T *const above = room.get(), *const x1 = above + a.rows;
  if (!above) return kNoMemory;
  // Everything beside the solves goes through the rows as the last one does.
  Use use = solve_use<T>(a.format, upper.operation, upper.descr);
  const Schedule<T, I>* schedule = nullptr;
  int threads = threads_for_entries(double(a.rows));
  const Dense<T> all{above, 1, false, a.rows, 1};
  run_scheduled(a, use, all, [&](const Schedule<T, I>& kept, int several) {
    schedule = &kept;
    threads = several;
  });
  const auto for_rows = [&](const auto& work) {
    if (schedule) return schedule->for_rows(threads, work);
    split(a.rows, threads, [&](Slice mine) {
      for (int64_t i = mine.start; i < mine.start + mine.length; ++i) work(i);
    });
  };
  if (alpha == T{}) {
    clear(all);
  } else if (schedule) {
    schedule->multiply(alpha, x, above, threads);
  } else {
    use.variant.diagonal = '_';
    const Dense<const T> x0{x, 1, false, a.rows, 1};
    if (const Status status = multiply<T, I>(a, use, alpha, x0, T(0), all)) return status;
  }
  for_rows([&](int64_t i) { x1[i] = b[i] - above[i]; });
  if (const Status status = solve(a, lower, x1, x1)) return status;
  for_rows([&](int64_t i) { x1[i] = above[i] + (diagonal ? times(diagonal[i], x1[i]) : x1[i]); });
  return solve(a, upper, x1, x);
}

// Also sets y to A x unless it is null.
template <class T, class I>
Status symgs(const Matrix<T, I>& a, const sparse_descr& descr, T alpha, const T* b, T* x, T* y) {
  if (a.format != Format::kCsr) return kUnsupported;
  if (!is_valid(descr) || a.rows != a.columns) return kInvalid;
  if (!a.has_values()) return kUnsupported;
  if (a.rows == 0) return kDone;
  if (const Status status = sweep(a, descr, alpha, b, x)) return status;
  return y ? mv<T, I>(10, T(1), a, descr, x, T(0), y) : kDone;
}

}  // namespace

template <class T, class I>
Status prepare_gauss_seidel(const Matrix<T, I>& a, const sparse_hint& hint, bool keeps_copies) {
  const sparse_descr& descr = hint.descr;
  if (a.format != Format::kCsr || descr.type != 21 || descr.diag != 50 || hint.operation != 10) {
    return kUnsupported;
  }
  if (!a.has_values()) return kUnsupported;
  if (const Status status = prepare_mv(a, hint, keeps_copies)) return status;
  const Matrix<T, I>* const rows = keeps_copies ? rows_of_sweep(a, descr) : nullptr;
  if (const Status status = rows ? prepare_relaxation(*rows) : kDone) return status;
  // For matrices whose rows don't serve, and for other solves, which may then name this one too.
  for (auto [operation, triangle] : triangles_of(descr)) {
    if (operation == 10) triangle.type = 21;
    const sparse_hint solve{operation, triangle, hint.hint_count, 102, 1};
    if (const Status status = prepare_solve(a, solve, keeps_copies)) return status;
  }
  return kDone;
}

#define INSTANTIATE(w, I, p, T) \
  template Status prepare_gauss_seidel<T, I>(const Matrix<T, I>&, const sparse_hint&, bool);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse

#define EXPORT(w, I, p, T)                                                                         \
  int32_t dod_sparse_##p##_symgs_##w(int32_t operation, const sparse_handle* a,                    \
                                     sparse_descr descr, T alpha, const T* b, T* x) {              \
    using namespace dod::sparse;                                                                   \
    if (operation != 10) return kUnsupported;                                                      \
    if (!a || !b || !x) return kMissing;                                                           \
    return with_handle<T, I>(                                                                      \
        a, [&](auto& handle) { return symgs<T, I>(handle.matrix, descr, alpha, b, x, nullptr); }); \
  }                                                                                                \
  int32_t dod_sparse_##p##_symgs_mv_##w(int32_t operation, const sparse_handle* a,                 \
                                        sparse_descr descr, T alpha, const T* b, T* x, T* y) {     \
    using namespace dod::sparse;                                                                   \
    if (operation != 10) return kUnsupported;                                                      \
    if (!a || !b || !x || !y) return kMissing;                                                     \
    return with_handle<T, I>(                                                                      \
        a, [&](auto& handle) { return symgs<T, I>(handle.matrix, descr, alpha, b, x, y); });       \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)
