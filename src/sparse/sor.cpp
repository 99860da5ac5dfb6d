// Forward sweeps of successive over-relaxation for a handle. A sweep is the first half of an LU
// smoother's step with omega / D for the inverse of D.
#include <dod/sparse_smooth.h>

#include "src/sparse/diagonal.hpp"
#include "src/sparse/lu_smoother.hpp"
#include "src/sparse/prepare.hpp"
#include "src/spblas/threads.hpp"

namespace dod::sparse {
namespace {

constexpr int32_t kForward = 110;

bool has_unit_diagonal(const sparse_descr& descr) {
  return descr.type == 21 && descr.fill == 42 && descr.diag == 51;
}

template <class T, class I>
Status sorv(const Matrix<T, I>& a, const sparse_descr& descr, T omega, T alpha, T* x, const T* b) {
  if (a.format != Format::kCsr) return kUnsupported;
  if (descr.type != 20 && !has_unit_diagonal(descr)) return kUnsupported;
  if (!a.has_values()) return kUnsupported;
  if (a.columns < a.rows) return kInvalid;
  if (a.rows == 0) return kDone;

  const int64_t size = correction_size(a);
  const Panels<T> room(correction_memory, 3 * size);
  if (!room.get()) return kNoMemory;
  T *const t = room.get(), *const inverses = t + size;
  const T* diagonal = inverses + size;
  if (descr.type == 20) {
    if (const Status status = check_diagonal(a, {})) return status;
    diagonal = diagonal_of(a)->values.get();
  } else {
    std::fill_n(inverses + size, a.rows, T(1));
  }
  invert(a.rows, omega, diagonal, inverses);
  split(a.columns, threads_for_entries(double(a.columns)), [&](Slice mine) {
    scale_rows<T>({x, 1, false, a.columns, 1}, mine, alpha);
  });
  correct_with_lower(a, {diagonal, inverses}, b, x, t);
  return kDone;
}

}  // namespace

template <class T, class I>
Status prepare_sor(const Matrix<T, I>& a, const sparse_hint& hint, bool keeps_copies) {
  if (a.format != Format::kCsr || kParts<T> == 2 || hint.operation != kForward) return kUnsupported;
  if (hint.descr.type != 20 && !has_unit_diagonal(hint.descr)) return kDone;
  return prepare_correction(a, 40, hint.hint_count, keeps_copies);
}

#define INSTANTIATE(w, I, p, T) \
  template Status prepare_sor<T, I>(const Matrix<T, I>&, const sparse_hint&, bool);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse

#define EXPORT(w, I, p, T)                                                                      \
  int32_t dod_sparse_##p##_sorv_##w(int32_t kind, sparse_descr descr, const sparse_handle* a,   \
                                    T omega, T alpha, T* x, const T* b) {                       \
    using namespace dod::sparse;                                                                \
    if (!is_sor(kind) || !is_valid(descr)) return kInvalid;                                     \
    if (!a || !x || !b) return kMissing;                                                        \
    if (kind != kForward) return kUnsupported;                                                  \
    return with_handle<T, I>(                                                                   \
        a, [&](auto& handle) { return sorv<T, I>(handle.matrix, descr, omega, alpha, x, b); }); \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)
