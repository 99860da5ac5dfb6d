// The calls that a caller announces, and the preparation for them.
#include <dod/sparse.h>

#include <algorithm>

#include "src/service/settings.hpp"
#include "src/sparse/fingerprint.hpp"
#include "src/sparse/prepare.hpp"
#include "src/sparse/solve.hpp"
#include "src/sparse/use.hpp"

namespace dod::sparse {
namespace {

// Translates a caller's hint into the form that is kept and compared. It refuses nothing: a layout
// that is unknown simply becomes by columns, so callers have to check what matters to them
// beforehand.
Hint read(Hint::Call call, const sparse_hint& hint) {
  Operation operation = operation_of(hint.operation);
  if (call == Hint::kSor) {
    // For this call the operation field carries the direction of the sweep instead. Forward is
    // kept as kPlain and any other kind as kTransposed, which replaces what operation_of made of
    // the number.
    const bool is_forward = hint.operation == DOD_SPARSE_FORWARD;
    operation = is_forward ? Operation::kPlain : Operation::kTransposed;
  }
  const bool by_rows = hint.layout == DOD_SPARSE_BY_ROWS;
  // The values go into Hint by position, so a new field there has to be matched here.
  return {call, operation, meaning_of(hint.descr), hint.hint_count, by_rows, hint.columns};
}

// Only records the hint; the records that speed up calls are made later, by optimize. A refused
// hint leaves the list as it was.
Status announce(sparse_handle& handle, Hint::Call call, const sparse_hint& said) {
  // What counts as a known number depends on the call, as kSor has a kind of sweep where the
  // others have an operation.
  const bool is_known =
      call == Hint::kSor ? is_sweep(said.operation) : is_operation(said.operation);
  if (!is_known || !is_valid(said.descr)) return kInvalid;
  // Zero is allowed for both the count and the columns. The layout has to be checked here, since
  // read() reduces it to a bool and an unknown one could no longer be told apart.
  if (said.hint_count < 0 || said.columns < 0 || !is_layout(said.layout)) return kInvalid;
  // Said again, it counts as it is said now.
  const Hint hint = read(call, said);
  // The parameter is a copy, so setting its count doesn't touch the list. Everything but the count
  // must agree: the same product announced with 10 calls and then with 50 leaves one hint with 50,
  // while one with another operation gets its own entry.
  const auto is_same = [&](Hint other) {
    other.count = hint.count;
    return other == hint;
  };
  const auto known = std::find_if(handle.hints.begin(), handle.hints.end(), is_same);
  if (known != handle.hints.end()) {
    *known = hint;
  } else {
    // Growing the list may throw. The guard in with_handle then returns kNoMemory, and the hints
    // that were there remain.
    handle.hints.push_back(hint);
  }
  return kDone;
}

// Makes the records that speed up the calls like the hint. kNoMemory when one could not be made;
// the calls work without it.
template <class T, class I>
Status prepare(Handle<T, I>& handle, const Hint& hint) {
  // The lambda runs at once and yields a pointer to the function that suits the call. Its return
  // type is deduced, so all of these functions need the same signature; one with other parameters
  // wouldn't compile here.
  const auto prepare_call = [&] {
    switch (hint.call) {
      case Hint::kMm:
        return prepare_mm<T, I>;
      case Hint::kSolve:
        return prepare_solve<T, I>;
      case Hint::kGaussSeidel:
        return prepare_gauss_seidel<T, I>;
      case Hint::kSor:
        return prepare_sor<T, I>;
      case Hint::kLuSmoother:
        return prepare_lu_smoother<T, I>;
      default:
        // Both kMv and kDotmv arrive here, so a product with a dot product is prepared just like a
        // plain one. Only here does the format decide; the other calls go to one function whatever
        // the format is.
        return handle.matrix.format == Format::kBsr ? prepare_product<T, I> : prepare_mv<T, I>;
    }
  }();
  // The caller's choice about copies is read at this moment, so a memory hint has an effect only
  // on preparations that come after it.
  return prepare_call(handle.matrix, hint, handle.keeps_copies);
}

// Works through all the hints that were announced. They stay in the list, so another call goes
// through them again, along with those added since.
template <class T, class I>
Status optimize(Handle<T, I>& handle) {
  // Comes once ahead of the loop, so that the records are matched to the present fingerprint of
  // the matrix before any hint adds to them.
  follow_values(handle.matrix);
  Status status = kDone;
  for (const Hint& hint : handle.hints) {
    // The test relies on kDone being zero. A failure doesn't end the loop, as the other hints may
    // still be served; the last failure is what the caller gets. With success, kNoMemory and
    // success in turn, the result is kNoMemory.
    if (const Status failure = prepare(handle, hint)) status = failure;
  }
  return status;
}

// What optimize does for one hint; the hints of the handle stay as they are.
template <class I>
int32_t prepare_one(sparse_handle* a, Format format, Hint::Call call, const sparse_hint* hint) {
  if (!hint) return kMissing;
  // The lambda is compiled for each of the four element types, and the handle's data_type chooses
  // among them. All its returns must have the type Status, or its return type couldn't be deduced.
  return with_handle<I>(a, [&](auto& handle) {
    // Each export that leads here is for one format, so a CSR handle given to a BSR function ends
    // as kUnsupported, even if the hint is invalid, too.
    if (handle.matrix.format != format) return kUnsupported;
    // This depends on the order in Hint::Call, where the three smoothers come last. A call added
    // behind them would count as a smoother and skip the check of its operation. For kSor that
    // check would be wrong anyway, as the field holds a kind of sweep.
    const bool is_smoother = call >= Hint::kGaussSeidel;  // these refuse operations by themselves
    if ((!is_smoother && !is_operation(hint->operation)) || !is_valid(hint->descr)) return kInvalid;
    follow_values(handle.matrix);
    // The hint is a temporary that lives until prepare returns, so whatever is made from it has to
    // copy what it needs and not refer to it.
    return prepare(handle, read(call, *hint));
  });
}

}  // namespace

// Takes a fingerprint of the matrix and hands it to the derived records, naming the two kinds that
// are concerned. It stands outside the unnamed namespace because other sources may call it, and is
// to run before records are used or added.
template <class T, class I>
void follow_values(Matrix<T, I>& a) {
  a.derived.template follow<NamedTriangle, Sweeps<T, I>>(fingerprint(a));
}

// A limit of one thread doesn't count here: the number of logical processors is returned instead.
// A maximum of 8 gives 8, but a maximum of 1 on a machine with 16 logical processors gives 16.
int threads_to_serve() {
  const int threads = dod_serv_domain_get_max_threads(DOD_DOMAIN_ALL);
  return threads > 1 ? threads : int(read_settings().logical_processors);
}

// The template is defined in this source, so each combination of types has to be instantiated here
// for other sources to link to it.
#define INSTANTIATE(w, I, p, T) template void follow_values(Matrix<T, I>&);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse

// Calls on single vectors are announced as having one column, laid out by columns, so that equal
// announcements compare as equal. The hints for sv and sm are both kSolve: one for sm with one
// column by columns is the same hint as one for sv, and the later of the two sets the count. The
// sorv hint passes its kind in the place of the operation.
#define EXPORT(w, I)                                                                             \
  int32_t dod_sparse_set_memory_hint_##w(sparse_handle* a, int32_t policy) {                     \
    using namespace dod::sparse;                                                                 \
    return with_handle<I>(a, [&](auto& handle) {                                                 \
      if (policy != DOD_SPARSE_ONE_COPY && policy != DOD_SPARSE_MORE_COPIES) return kInvalid;    \
      handle.keeps_copies = policy == DOD_SPARSE_MORE_COPIES;                                    \
      return kDone;                                                                              \
    });                                                                                          \
  }                                                                                              \
  int32_t dod_sparse_set_mv_hint_##w(sparse_handle* a, int32_t operation, sparse_descr descr,    \
                                     I hint_count) {                                             \
    using namespace dod::sparse;                                                                 \
    return with_handle<I>(a, [&](auto& handle) {                                                 \
      return announce(handle, Hint::kMv,                                                         \
                      {operation, descr, hint_count, DOD_SPARSE_BY_COLUMNS, 1});                 \
    });                                                                                          \
  }                                                                                              \
  int32_t dod_sparse_set_dotmv_hint_##w(sparse_handle* a, int32_t operation, sparse_descr descr, \
                                        I hint_count) {                                          \
    using namespace dod::sparse;                                                                 \
    return with_handle<I>(a, [&](auto& handle) {                                                 \
      return announce(handle, Hint::kDotmv,                                                      \
                      {operation, descr, hint_count, DOD_SPARSE_BY_COLUMNS, 1});                 \
    });                                                                                          \
  }                                                                                              \
  int32_t dod_sparse_set_mm_hint_##w(sparse_handle* a, int32_t operation, sparse_descr descr,    \
                                     int32_t layout, I columns, I hint_count) {                  \
    using namespace dod::sparse;                                                                 \
    return with_handle<I>(a, [&](auto& handle) {                                                 \
      return announce(handle, Hint::kMm, {operation, descr, hint_count, layout, columns});       \
    });                                                                                          \
  }                                                                                              \
  int32_t dod_sparse_set_sv_hint_##w(sparse_handle* a, int32_t operation, sparse_descr descr,    \
                                     I hint_count) {                                             \
    using namespace dod::sparse;                                                                 \
    return with_handle<I>(a, [&](auto& handle) {                                                 \
      return announce(handle, Hint::kSolve,                                                      \
                      {operation, descr, hint_count, DOD_SPARSE_BY_COLUMNS, 1});                 \
    });                                                                                          \
  }                                                                                              \
  int32_t dod_sparse_set_sm_hint_##w(sparse_handle* a, int32_t operation, sparse_descr descr,    \
                                     int32_t layout, I columns, I hint_count) {                  \
    using namespace dod::sparse;                                                                 \
    return with_handle<I>(a, [&](auto& handle) {                                                 \
      return announce(handle, Hint::kSolve, {operation, descr, hint_count, layout, columns});    \
    });                                                                                          \
  }                                                                                              \
  int32_t dod_sparse_set_symgs_hint_##w(sparse_handle* a, int32_t operation, sparse_descr descr, \
                                        I hint_count) {                                          \
    using namespace dod::sparse;                                                                 \
    return with_handle<I>(a, [&](auto& handle) {                                                 \
      return announce(handle, Hint::kGaussSeidel,                                                \
                      {operation, descr, hint_count, DOD_SPARSE_BY_COLUMNS, 1});                 \
    });                                                                                          \
  }                                                                                              \
  int32_t dod_sparse_set_sorv_hint_##w(sparse_handle* a, int32_t kind, sparse_descr descr,       \
                                       I hint_count) {                                           \
    using namespace dod::sparse;                                                                 \
    return with_handle<I>(a, [&](auto& handle) {                                                 \
      return announce(handle, Hint::kSor, {kind, descr, hint_count, DOD_SPARSE_BY_COLUMNS, 1});  \
    });                                                                                          \
  }                                                                                              \
  int32_t dod_sparse_set_lu_smoother_hint_##w(sparse_handle* a, int32_t operation,               \
                                              sparse_descr descr, I hint_count) {                \
    using namespace dod::sparse;                                                                 \
    return with_handle<I>(a, [&](auto& handle) {                                                 \
      return announce(handle, Hint::kLuSmoother,                                                 \
                      {operation, descr, hint_count, DOD_SPARSE_BY_COLUMNS, 1});                 \
    });                                                                                          \
  }                                                                                              \
  int32_t dod_sparse_optimize_##w(sparse_handle* a) {                                            \
    using namespace dod::sparse;                                                                 \
    return with_handle<I>(a, [](auto& handle) { return optimize(handle); });                     \
  }
// The names of these functions tell only the index width. The element type comes from the handle,
// and a handle of another index width gives kInvalid.
DOD_FOR_EACH_INDEX(EXPORT)

#define EXPORT_HINT(w, I, name, format, call, ...)                                \
  int32_t dod_sparse_optimize_##name##_##w(sparse_handle* a,                      \
                                           const sparse_hint* hint __VA_ARGS__) { \
    using namespace dod::sparse;                                                  \
    return prepare_one<I>(a, Format::format, Hint::call, hint);                   \
  }
#define EXPORT_HINTS(w, I)                              \
  EXPORT_HINT(w, I, csr_mv, kCsr, kMv)                  \
  EXPORT_HINT(w, I, csr_dotmv, kCsr, kDotmv)            \
  EXPORT_HINT(w, I, bsr_mv, kBsr, kMv)                  \
  EXPORT_HINT(w, I, csr_mm, kCsr, kMm)                  \
  EXPORT_HINT(w, I, bsr_mm, kBsr, kMm)                  \
  EXPORT_HINT(w, I, csr_trsv, kCsr, kSolve, , void*)    \
  EXPORT_HINT(w, I, bsr_trsv, kBsr, kSolve, , void*)    \
  EXPORT_HINT(w, I, bsr_trsm, kBsr, kSolve)             \
  EXPORT_HINT(w, I, csr_symgs, kCsr, kGaussSeidel)      \
  EXPORT_HINT(w, I, csr_sorv, kCsr, kSor)               \
  EXPORT_HINT(w, I, csr_lu_smoother, kCsr, kLuSmoother) \
  EXPORT_HINT(w, I, bsr_lu_smoother, kBsr, kLuSmoother)
DOD_FOR_EACH_INDEX(EXPORT_HINTS)
