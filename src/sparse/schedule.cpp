// The analysis for repeated solves.
#include "src/sparse/schedule.hpp"

#include <dod/sparse_solve.h>

#include <cmath>

#include "src/sparse/convert.hpp"
#include "src/sparse/diagonal.hpp"
#include "src/sparse/prepare.hpp"
#include "src/sparse/relax.hpp"
#include "src/sparse/solve.hpp"
#include "src/sparse/transpose.hpp"

namespace dod::sparse {
namespace {

// Nothing without memory.
template <class T, class I>
std::optional<Schedule<T, I>> schedule_for(const Matrix<T, I>& lines, const Use& use, int threads) {
  const Variant& variant = use.variant;
  const bool is_identity = variant.diagonal == 'u' && (use.whole_diagonal || lines.block_size == 1);
  const Buffer<T> inverses = is_identity ? nullptr : inverse_diagonal(lines, use);
  if (!is_identity && !inverses) return std::nullopt;
  // Of tiny elements there is no inverse to multiply by, but natural order can divide by them.
  const auto is_finite = [](T inverse) {
    return std::isfinite(std::real(inverse)) && std::isfinite(std::imag(inverse));
  };
  const int64_t count = is_identity ? 0 : lines.rows * lines.block_size * lines.block_size;
  if (!std::all_of(inverses.get(), inverses.get() + count, is_finite)) return Schedule<T, I>();
  const bool turned = !gathers(variant), lower = variant.triangle == 'l';
  const bool conjugated = variant.operation == 'c' || variant.operation == 's';
  const auto across = turned ? transpose(lines) : std::nullopt;
  if (turned && !across) return std::nullopt;
  return Schedule<T, I>((turned ? *across : lines).bsr(), lower != turned, conjugated,
                        inverses.get(), threads);
}

}  // namespace

template <class T, class I>
const Schedule<T, I>* schedule_of(const Matrix<T, I>& lines, const Use& use) {
  return lines.derived.template get<Schedule<T, I>>(use, [&] {
    return schedule_for(lines, use, dod_serv_domain_get_max_threads(DOD_DOMAIN_ALL));
  });
}

template <class T, class I>
Status prepare_solve(const Matrix<T, I>& a, const sparse_hint& hint, bool keeps_copies) {
  const sparse_descr& descr = hint.descr;
  if (descr.type == 20 || descr.fill == 42 || !a.has_values()) return kUnsupported;
  if (a.rows != a.columns) return kInvalid;
  const Matrix<T, I>* const lines = a.format == Format::kCoo ? csr_copy(a) : &a;
  if (!lines) return kNoMemory;
  const Use use = solve_use<T>(lines->format, hint.operation, descr);
  if (descr.diag == 50) {
    if (const Status status = check_diagonal(*lines, use)) return status;
  }
  if (is_symmetric(descr)) {
    const Use named = named_triangle(hint.operation, descr);
    if (!a.derived.template get<NamedTriangle>(named,
                                               [] { return std::optional(NamedTriangle{}); }))
      return kNoMemory;
  }

  if (use.variant.type != 't' || !keeps_copies || hint.hint_count <= kFewSolves) return kDone;
  if (lines->format == Format::kCsr && gathers(use.variant) && hint.columns <= 1) {
    if (const Status status = prepare_relaxation(*lines)) return status;
    if (relaxing_threads(*lines) > 1) return kDone;
  }
  return prepare_schedule(*lines, use, hint);
}

template <class T, class I>
Status prepare_schedule(const Matrix<T, I>& lines, const Use& use, const sparse_hint& hint) {
  if (!lines.derived.template get<Repeats>(use, [] { return std::optional(Repeats{}); })) {
    return kNoMemory;
  }
  const int threads = dod_serv_domain_get_max_threads(DOD_DOMAIN_ALL);
  const Dense<T> y{nullptr, 1, hint.layout == 101 && hint.columns > 1, 0, hint.columns};
  return !shares_rows(threads, y) || schedule_of(lines, use) ? kDone : kNoMemory;
}

#define INSTANTIATE(w, I, p, T)                                                       \
  template const Schedule<T, I>* schedule_of(const Matrix<T, I>&, const Use&);        \
  template Status prepare_solve<T, I>(const Matrix<T, I>&, const sparse_hint&, bool); \
  template Status prepare_schedule<T, I>(const Matrix<T, I>&, const Use&, const sparse_hint&);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse

// What optimize does for one hint; the hints of the handle stay as they are.
#define EXPORT_HINT(w, I, name, stored, ...)                                         \
  int32_t dod_sparse_optimize_##name##_##w(sparse_handle* a,                         \
                                           const sparse_hint* hint __VA_ARGS__) {    \
    using namespace dod::sparse;                                                     \
    if (!hint) return kMissing;                                                      \
    return with_handle<I>(a, [&](auto& handle) {                                     \
      if (handle.matrix.format != stored) return kUnsupported;                       \
      if (!is_operation(hint->operation) || !is_valid(hint->descr)) return kInvalid; \
      return prepare_solve(handle.matrix, *hint, handle.keeps_copies);               \
    });                                                                              \
  }
#define EXPORT_HINTS(w, I)                           \
  EXPORT_HINT(w, I, csr_trsv, Format::kCsr, , void*) \
  EXPORT_HINT(w, I, bsr_trsv, Format::kBsr, , void*) \
  EXPORT_HINT(w, I, bsr_trsm, Format::kBsr)
DOD_FOR_EACH_INDEX(EXPORT_HINTS)
