// The analysis for repeated solves.
#include "src/sparse/schedule.hpp"

#include <dod/sparse_solve.h>

#include "src/sparse/convert.hpp"
#include "src/sparse/diagonal.hpp"
#include "src/sparse/prepare.hpp"
#include "src/sparse/solve.hpp"
#include "src/sparse/transpose.hpp"

namespace dod::sparse {

template <class T, class I>
Status prepare_sv(const Matrix<T, I>& a, const sparse_hint& hint, bool keeps_copies) {
  const sparse_descr& descr = hint.descr;
  if (descr.type == 20 || descr.fill == 42 || a.format == Format::kBsr || !a.has_values()) {
    return kUnsupported;
  }
  if (a.rows != a.columns) return kInvalid;
  if (a.rows == 0) return kDone;
  const Matrix<T, I>* const lines = a.format == Format::kCoo ? csr_copy(a) : &a;
  if (!lines) return kNoMemory;
  const StoredDiagonal<T>* diagonal = nullptr;
  if (descr.diag == 50) {
    diagonal = diagonal_of(*lines);
    if (!diagonal) return kNoMemory;
    if (!diagonal->is_regular()) return kInvalid;
  }
  if (is_symmetric(descr)) {
    const Use named = named_triangle(hint.operation, descr);
    if (!a.derived.template get<NamedTriangle>(named,
                                               [] { return std::optional(NamedTriangle{}); }))
      return kNoMemory;
  }

  constexpr int64_t kFewCalls = 3;
  const int threads = dod_serv_domain_get_max_threads(DOD_DOMAIN_ALL);
  const Variant variant = use_of<T>(lines->format, hint.operation, as_triangle(descr)).variant;
  if (variant.type != 't' || !keeps_copies || hint.hint_count <= kFewCalls || threads == 1) {
    return kDone;
  }
  const auto* schedule = lines->derived.template get<Schedule<T, I>>({variant}, [&] {
    std::optional<Schedule<T, I>> made;
    const bool conjugated = variant.operation == 'c' || variant.operation == 's';
    const T* const values = diagonal ? diagonal->values.get() : nullptr;
    const bool lower = variant.triangle == 'l';
    if (gathers(variant)) {
      made.emplace(lines->csr(), lower, conjugated, values, threads);
    } else if (const auto across = transpose(*lines)) {
      made.emplace(across->csr(), !lower, conjugated, values, threads);
    }
    return made;
  });
  return schedule ? kDone : kNoMemory;
}

#define INSTANTIATE(w, I, p, T) \
  template Status prepare_sv<T, I>(const Matrix<T, I>&, const sparse_hint&, bool);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse

#define EXPORT(w, I)                                                                           \
  int32_t dod_sparse_optimize_csr_trsv_##w(sparse_handle* a, const sparse_hint* hint, void*) { \
    using namespace dod::sparse;                                                               \
    if (!hint) return kMissing;                                                                \
    return with_handle<I>(a, [&](auto& handle) {                                               \
      if (handle.matrix.format != Format::kCsr) return kUnsupported;                           \
      if (!is_operation(hint->operation) || !is_valid(hint->descr)) return kInvalid;           \
      return prepare_sv(handle.matrix, *hint, handle.keeps_copies);                            \
    });                                                                                        \
  }
DOD_FOR_EACH_INDEX(EXPORT)
