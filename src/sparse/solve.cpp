// y = alpha op(A)^-1 x for a handle.
#include "src/sparse/solve.hpp"

#include <dod/sparse_solve.h>

#include "src/sparse/convert.hpp"
#include "src/sparse/diagonal.hpp"
#include "src/spblas/bsr_solve.hpp"
#include "src/spblas/csr_solve.hpp"
#include "src/spblas/threads.hpp"

namespace dod::sparse {
namespace {

// What can be told from the descriptor alone.
Status check(const sparse_descr& descr) {
  if (descr.type == 20) return kUnsupported;
  return is_valid(descr) && descr.fill != 42 ? kDone : kInvalid;
}

template <class T, class I>
Status trsv(int32_t operation, T alpha, const Matrix<T, I>& a, const sparse_descr& descr,
            const T* x, T* y) {
  if (a.rows != a.columns) return kInvalid;
  if ((a.format == Format::kBsr && descr.type > 24) || !a.has_values()) return kUnsupported;
  if (is_symmetric(descr) &&
      !a.derived.template find<NamedTriangle>(named_triangle(operation, descr))) {
    return kUnsupported;
  }
  if (a.rows == 0) return kDone;
  if ((a.format == Format::kCsr || a.format == Format::kBsr) && descr.diag == 50) {
    const StoredDiagonal<T>* const diagonal = diagonal_of(a);
    if (!diagonal) return kNoMemory;
    if (!diagonal->is_regular()) return kInvalid;
  }
  const Matrix<T, I>* const lines = a.format == Format::kCoo ? csr_copy(a) : &a;
  if (!lines) return kNoMemory;
  const Variant variant = use_of<T>(lines->format, operation, as_triangle(descr)).variant;
  if (a.format == Format::kBsr) {
    const int64_t order = a.rows * a.block_size;
    solve<T, I>(variant, a.bsr(), alpha, {x, 1, false, order, 1}, {y, 1, false, order, 1}, {});
    return kDone;
  }
  // Its rows lie scattered, which only pays with several threads.
  constexpr int kFewThreads = 2;
  const auto* const schedule = lines->derived.template find<Schedule<T, I>>({variant});
  if (schedule && schedule->is_worthwhile()) {
    const int threads = threads_for_entries(double(lines->csr().entries() + a.rows));
    if (threads > kFewThreads) {
      schedule->solve(alpha, x, y, threads);
      return kDone;
    }
  }
  solve<T, I>(variant, lines->csr(), alpha, {x, 1, false, a.rows, 1}, {y, 1, false, a.rows, 1});
  return kDone;
}

}  // namespace
}  // namespace dod::sparse

#define EXPORT(w, I, p, T)                                                              \
  int32_t dod_sparse_##p##_trsv_##w(int32_t operation, T alpha, const sparse_handle* a, \
                                    sparse_descr descr, const T* x, T* y) {             \
    using namespace dod::sparse;                                                        \
    if (!a || !x || !y) return kMissing;                                                \
    if (!is_operation(operation)) return kInvalid;                                      \
    if (const Status status = check(descr)) return status;                              \
    return with_handle<T, I>(a, [&](auto& handle) {                                     \
      return trsv<T, I>(operation, alpha, handle.matrix, descr, x, y);                  \
    });                                                                                 \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)
