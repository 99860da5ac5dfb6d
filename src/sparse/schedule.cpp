// The analysis for repeated solves.
#include "src/sparse/schedule.hpp"

#include <cmath>

#include "src/sparse/diagonal.hpp"
#include "src/sparse/entries.hpp"
#include "src/sparse/prepare.hpp"
#include "src/sparse/relax.hpp"
#include "src/sparse/solve.hpp"

namespace dod::sparse {
namespace {

// Nothing without memory.
template <class T, class I>
std::optional<Schedule<T, I>> schedule_for(const Matrix<T, I>& lines, const Use& use, int threads) {
  const Variant& variant = use.variant;
  // Ones on the diagonal make a block an identity only if they stand for the whole block or it has
  // one element. Otherwise the block has other elements, and solves need its divisors.
  const bool is_identity =
      variant.diagonal == OnDiagonal::kOnes && (use.whole_diagonal || lines.block_size == 1);
  const std::optional<Divisors<T>> divisors = is_identity ? Divisors<T>() : divisors_of(lines, use);
  if (!divisors) return std::nullopt;
  // Of tiny elements there is no inverse to multiply by, but natural order can divide by them.
  const auto is_finite = [](T inverse) {
    return std::isfinite(std::real(inverse)) && std::isfinite(std::imag(inverse));
  };
  // Identities leave elements null, so the count has to be 0 for the check to pass over nothing.
  const int64_t count = is_identity ? 0 : lines.rows * lines.block_size * lines.block_size;
  const T* const elements = divisors->elements.get();
  // An empty schedule is a result, unlike nullopt, which means no memory: is_worthwhile() is false
  // for it.
  if (!std::all_of(elements, elements + count, is_finite)) return Schedule<T, I>();
  const bool turned = !gathers(variant), lower = variant.part == Part::kLower;
  const bool conjugated = variant.conjugated;
  // A schedule has each row read the unknowns it needs, so a variant that doesn't gather needs the
  // transpose, whose rows are the columns.
  const auto across = turned ? transpose(lines) : std::nullopt;
  if (turned && !across) return std::nullopt;
  // Transposing swaps the triangles: a lower one that is turned gives true != true, so the
  // schedule takes what is above the diagonal. It packs copies, so the transpose may go
  // afterwards.
  return Schedule<T, I>((turned ? *across : lines).bsr(), lower != turned, conjugated, *divisors,
                        threads);
}

}  // namespace

// kDone doesn't promise a schedule: too few threads or too little work also end so, without one.
template <class T, class I>
Status prepare_schedule(Matrix<T, I>& lines, const Use& use) {
  // Less is no work for a team, not even for the eight columns that one walk serves.
  constexpr double kLeastWork = 2048;
  const int threads = threads_to_serve();
  const double work = double(lines.entries()) * double(lines.elements()) + double(lines.rows);
  // With one element per entry, 1500 entries in 500 rows make 2000, which is too little.
  if (threads <= kFewThreads || work < kLeastWork) return kDone;
  const auto make = [&] { return schedule_for(lines, use, threads); };
  return lines.derived.template get<Schedule<T, I>>(use, make) ? kDone : kNoMemory;
}

template <class T, class I>
Status prepare_solve(Matrix<T, I>& a, const Hint& hint, bool keeps_copies) {
  const Meaning& meaning = hint.meaning;
  if (meaning.part == Part::kAll || !a.has_values()) return kUnsupported;
  if (a.rows != a.columns) return kInvalid;
  Matrix<T, I>* const lines = a.format == Format::kCoo ? get_csr_copy(a) : &a;
  if (!lines) return kNoMemory;
  const Use use = solve_use<T>(lines->format, hint.operation, meaning);
  const bool divides = meaning.diagonal == Diagonal::kStored;
  if (divides) {
    if (const Status status = keep_diagonal(*lines, use)) return status;
  }
  if (is_symmetric(meaning)) {
    const Use named = named_triangle(hint.operation, meaning);
    // Kept with the caller's matrix, even where the solve uses the CSR copy of a COO one.
    if (!a.derived.template get<NamedTriangle>(named,
                                               [] { return std::optional(NamedTriangle{}); }))
      return kNoMemory;
  }

  if (use.variant.structure != Structure::kTriangular || !keeps_copies) return kDone;
  // The diagonal is kept in factors.
  const Status copied = use.whole_diagonal && divides ? keep_copy(*lines) : kDone;
  // Any status but kDone is nonzero and ends here; with few solves, it is kDone that is returned.
  if (copied || hint.count <= kFewSolves) return copied;
  if (lines->format == Format::kCsr && gathers(use.variant) && hint.columns <= 1) {
    if (const Status status = prepare_relaxation(*lines)) return status;
    // One thread or none falls through to the schedule, which may still find rows to share out.
    if (relaxing_threads(*lines) > 1) return kDone;
  }
  return prepare_schedule(*lines, use);
}

#define INSTANTIATE(w, I, p, T)                                          \
  template Status prepare_solve<T, I>(Matrix<T, I>&, const Hint&, bool); \
  template Status prepare_schedule<T, I>(Matrix<T, I>&, const Use&);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse
