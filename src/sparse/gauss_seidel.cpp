// Sweeps of symmetric Gauss-Seidel for a handle: with rows that threads relax together, or else two
// products with a triangle and two solves, all of which run on all threads once they are prepared.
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
  Operation operation;
  Meaning meaning;
};

// D + L and D + U as triangles of the stored matrix.
std::array<Triangle, 2> triangles_of(const Meaning& meaning) {
  const Triangle lower{Operation::kPlain, {Structure::kTriangular, Part::kLower, meaning.diagonal}};
  const Triangle upper{Operation::kPlain, {Structure::kTriangular, Part::kUpper, meaning.diagonal}};
  if (!is_symmetric(meaning) || meaning.part == Part::kAll) return {lower, upper};
  const Operation mirrored =
      meaning.structure == Structure::kSymmetric ? Operation::kTransposed : Operation::kConjugated;
  if (meaning.part == Part::kLower) return {lower, {mirrored, lower.meaning}};
  return {Triangle{mirrored, upper.meaning}, upper};
}

template <class T, class I>
Status solve(const Matrix<T, I>& a, const Triangle& triangle, const T* b, T* x) {
  return solve_regular<T, I>(a, triangle.operation, triangle.meaning, T(1),
                             {b, 1, false, a.rows, 1}, {x, 1, false, a.rows, 1});
}

// to = b - alpha S x, S being a triangle without the diagonal.
template <class T, class I>
Status subtract(const Matrix<T, I>& a, const Triangle& triangle, const T* b, T alpha, const T* x,
                T* to) {
  split(a.rows, threads_for_entries(double(a.rows)),
        [&](Slice mine) { std::copy_n(mine.of(b, 1), mine.length, mine.of(to, 1)); });
  if (alpha == T{}) return kDone;  // whatever x holds
  Use use = solve_use<T>(a.format, triangle.operation, triangle.meaning);
  use.variant.diagonal = OnDiagonal::kNothing;
  return multiply<T, I>(a, use, -alpha, {x, 1, false, a.rows, 1}, T(1), {to, 1, false, a.rows, 1});
}

// A sweep on all threads with triangles that were prepared for solves, and nothing else: the arrays
// may have got other values since. room is for two vectors. False where that doesn't serve.
template <class T, class I>
bool sweep_together(const Matrix<T, I>& a, const std::array<Triangle, 2>& triangles, T alpha,
                    const T* b, T* x, T* y, T* room) {
  const Dense<T> all{x, 1, false, a.rows, 1}, before{room, 1, false, a.rows, 1},
      left{room + a.rows, 1, false, a.rows, 1};
  const auto run_with = [&](const Triangle& triangle, const auto& run) {
    return run_scheduled(a, solve_use<T>(a.format, triangle.operation, triangle.meaning), all, run);
  };
  bool is_done = false;
  run_with(triangles[0], [&](const Schedule<T, I>& lower, int threads) {
    is_done = run_with(triangles[1], [&](const Schedule<T, I>& upper, int) {
      const bool from_zero = alpha == T{};  // whatever x holds
      if (!from_zero) upper.subtract(b, alpha, x, before.at, threads);
      lower.solve(T(1), {from_zero ? b : before.at, 1, false, a.rows, 1}, before, threads);
      lower.subtract(b, T(1), before.at, left.at, threads);
      upper.solve(T(1), {left.at, 1, false, a.rows, 1}, all, threads);
      // What is left is (D + U) x.
      if (y) lower.subtract(left.at, T(-1), x, y, threads);
    });
  });
  return is_done;
}

// A sweep with the stored rows on one thread. before is room for x, which stays as it is where the
// diagonal has a zero.
template <class T, class I>
Status sweep_rows(const Matrix<T, I>& a, bool has_ones, T alpha, const T* b, T* x, T* before) {
  std::copy_n(x, a.rows, before);
  scale_rows(Dense<T>{x, 1, false, a.rows, 1}, {0, a.rows}, alpha);
  for (const bool backwards : {false, true}) {
    if (!relax_plain_rows<T, I>(
            a.csr(), {.b = b, .x = x, .unit_diagonal = has_ones, .backwards = backwards})) {
      std::copy_n(before, a.rows, x);
      return kInvalid;
    }
  }
  return kDone;
}

// A sweep with the arrays and what is kept of them. room is for two vectors.
template <class T, class I>
Status sweep_arrays(const Matrix<T, I>& a, const Meaning& meaning,
                    const std::array<Triangle, 2>& triangles, T alpha, const T* b, T* x, T* room) {
  // Short rows mostly wait for the one before them. If products on several threads take half of
  // their entries away, there is less to do meanwhile.
  constexpr int64_t kShortRow = 8;
  const int64_t entries = a.csr().entries();
  const bool has_all = !is_symmetric(meaning) || meaning.part == Part::kAll,
             serves = entries > kShortRow * a.rows || threads_for_entries(double(entries)) == 1;
  if (has_all && serves) {
    return sweep_rows(a, meaning.diagonal == Diagonal::kUnit, alpha, b, x, room);
  }
  const auto& [lower, upper] = triangles;
  T *const x1 = room, *const left = room + a.rows;
  Status status = subtract(a, upper, b, alpha, x, x1);
  if (!status) status = solve(a, lower, x1, x1);
  const bool divides = meaning.diagonal == Diagonal::kStored && !is_known_regular(a);
  if (!status && divides && !is_finite(a.rows, x1)) status = check_diagonal(a);
  if (!status) status = subtract(a, lower, b, T(1), x1, left);
  return status ? status : solve(a, upper, left, x);
}

// Also sets y to A x unless it is null. Whatever of the matrix a sweep takes has values of one age.
template <class T, class I>
Status sweep(const Matrix<T, I>& a, Meaning meaning, T alpha, const T* b, T* x, T* y) {
  if (meaning.structure == Structure::kTriangular || meaning.structure == Structure::kDiagonal) {
    // What is solved with first or last is A itself, and x0 has no part in the result.
    if (meaning.part == Part::kAll) meaning.part = Part::kUpper;
    const Status status = sparse::solve<T, I>(a, Operation::kPlain, meaning, T(1),
                                              {b, 1, false, a.rows, 1}, {x, 1, false, a.rows, 1});
    if (!status && y) std::copy_n(b, a.rows, y);
    return status;
  }
  const auto* const prepared = a.derived.template find<Sweeps<T, I>>(sweeps_of(meaning));
  const Matrix<T, I>& matrix = prepared ? prepared->matrix : a;
  const Use use = use_of<T>(a.format, Operation::kPlain, meaning);
  const Matrix<T, I>* const rows = find_rows(matrix, use.variant).matrix;
  if (rows && relaxing_threads(*rows) > 0) {
    const bool divides = meaning.diagonal == Diagonal::kStored;
    if (const Status status = divides ? check_diagonal(matrix) : kDone) return status;
    const Dense<T> all{x, 1, false, a.rows, 1};
    split(a.rows, alpha == T(1) ? 1 : threads_for_entries(double(a.rows)),
          [&](Slice mine) { scale_rows(all, mine, alpha); });
    for (const bool backwards : {false, true}) {
      relax<T, I>(*rows, {.b = b, .x = x, .backwards = backwards});
    }
    if (y) multiply_relaxable<T, I>(*rows, x, y);
    return kDone;
  }
  const Panels<T> room(sweep_memory, 2 * a.rows);
  if (!room.get()) return kNoMemory;
  const std::array<Triangle, 2> triangles = triangles_of(meaning);
  if (sweep_together(matrix, triangles, alpha, b, x, y, room.get())) return kDone;
  // Without what was made of them, the arrays have the values of now.
  const Matrix<T, I> arrays{a.format, a.rows, a.columns, a.base,
                            a.starts, a.ends, a.indices, a.values};
  const Matrix<T, I>& read = prepared ? matrix : arrays;
  const Status status = sweep_arrays(read, meaning, triangles, alpha, b, x, room.get());
  return !status && y ? mv<T, I>(Operation::kPlain, T(1), read, meaning, x, T(0), y) : status;
}

template <class T, class I>
Status symgs(const Matrix<T, I>& a, const sparse_descr& descr, T alpha, const T* b, T* x, T* y) {
  if (a.format != Format::kCsr) return kUnsupported;
  if (!is_valid(descr) || a.rows != a.columns) return kInvalid;
  if (!a.has_values()) return kUnsupported;
  return a.rows == 0 ? kDone : sweep(a, meaning_of(descr), alpha, b, x, y);
}

}  // namespace

template <class T, class I>
Status prepare_gauss_seidel(Matrix<T, I>& a, const Hint& hint, bool keeps_copies) {
  const Meaning& meaning = hint.meaning;
  if (a.format != Format::kCsr || meaning.structure != Structure::kSymmetric ||
      meaning.diagonal != Diagonal::kStored || hint.operation != Operation::kPlain) {
    return kUnsupported;
  }
  if (!a.has_values()) return kUnsupported;
  if (const Status status = prepare_mv(a, hint, keeps_copies)) return status;
  if (keeps_copies) {
    Matrix<T, I>* const rows = get_rows(a, use_of<T>(a.format, Operation::kPlain, meaning).variant);
    const Status status = rows ? prepare_relaxation(*rows) : kNoMemory;
    if (status) return status;
  }
  // For matrices whose rows don't serve, and for other solves, which may then name this one too.
  for (auto [operation, triangle] : triangles_of(meaning)) {
    if (operation == Operation::kPlain) triangle.structure = Structure::kSymmetric;
    const Hint solve{Hint::kSolve, operation, triangle, hint.count};
    if (const Status status = prepare_solve(a, solve, keeps_copies)) return status;
  }
  if (!keeps_copies) return kDone;
  const auto* const kept = a.derived.template get<Sweeps<T, I>>(sweeps_of(meaning), [&] {
    std::optional<Sweeps<T, I>> made;
    if (auto copy = copy_of_lines(a)) {
      copy->derived = a.derived;
      made.emplace(std::move(*copy));
    }
    return made;
  });
  return kept ? kDone : kNoMemory;
}

#define INSTANTIATE(w, I, p, T) \
  template Status prepare_gauss_seidel<T, I>(Matrix<T, I>&, const Hint&, bool);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse

#define EXPORT(w, I, p, T)                                                                         \
  int32_t dod_sparse_##p##_symgs_##w(int32_t operation, const sparse_handle* a,                    \
                                     sparse_descr descr, T alpha, const T* b, T* x) {              \
    using namespace dod::sparse;                                                                   \
    if (operation != DOD_SPARSE_PLAIN) return kUnsupported;                                        \
    if (!a || !b || !x) return kMissing;                                                           \
    return with_handle<T, I>(                                                                      \
        a, [&](auto& handle) { return symgs<T, I>(handle.matrix, descr, alpha, b, x, nullptr); }); \
  }                                                                                                \
  int32_t dod_sparse_##p##_symgs_mv_##w(int32_t operation, const sparse_handle* a,                 \
                                        sparse_descr descr, T alpha, const T* b, T* x, T* y) {     \
    using namespace dod::sparse;                                                                   \
    if (operation != DOD_SPARSE_PLAIN) return kUnsupported;                                        \
    if (!a || !b || !x || !y) return kMissing;                                                     \
    return with_handle<T, I>(                                                                      \
        a, [&](auto& handle) { return symgs<T, I>(handle.matrix, descr, alpha, b, x, y); });       \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)
