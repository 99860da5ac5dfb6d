// Changes to the arrays of a handle that leave the matrix as it is: lines in order, and copies that
// are its own.
#include <dod/sparse_convert.h>

#include "src/sparse/convert.hpp"
#include "src/sparse/prepare.hpp"
#include "src/spblas/result.hpp"

namespace dod::sparse {
namespace {

template <class T, class I>
Status order(Matrix<T, I>& a) {
  if (a.format == Format::kCoo) return kUnsupported;
  follow_values(a);
  if (a.sorted) return kDone;
  const Csr<T, I> lines = a.csr();
  if (a.copied) {
    const int64_t entries = a.entries();
    a.given_indices = allocate<I>(entries);
    if (!a.given_indices) return kNoMemory;
    std::copy_n(a.indices, entries, a.given_indices.get());
  }
  const double work = double(a.entries()) * double(a.elements() + 1);
  for_rows(lines, threads_for_entries(work), [&] {
    return [&](Range some) { core::csr_sort(lines, some, a.indices, a.values, a.elements()); };
  });
  a.sorted = true;
  return kDone;
}

// Before lines go where others start: values that the caller has besides the handle's lie as his
// arrays did. False without memory.
template <class T, class I>
bool remember_lines(Matrix<T, I>& a, const Buffer<I>& starts) {
  const int64_t lines = a.lines();
  if (a.given_lines || std::equal(a.starts, a.starts + lines, starts.get())) return true;
  a.given_lines = allocate<I>(lines);
  if (a.given_lines) std::copy_n(a.starts, lines, a.given_lines.get());
  return bool(a.given_lines);
}

template <class T, class I>
Status copy(Matrix<T, I>& a) {
  if (a.format == Format::kCoo) return kUnsupported;
  // What is the handle's own may have been lent out for as long as it lives.
  if (a.own.indices) return kDone;
  follow_values(a);
  auto arrays = closed_up(a);
  if (!arrays || !remember_lines(a, arrays->starts)) return kNoMemory;
  if (a.own.starts) arrays->starts = std::move(a.own.starts);  // which say the same
  adopt(a, std::move(*arrays));
  a.copied = true;
  return kDone;
}

}  // namespace

template <class T, class I>
Status close_up(Matrix<T, I>& a) {
  if (a.format == Format::kCoo) return kUnsupported;
  const int64_t lines = a.lines();
  if (a.csr().contiguous()) return kDone;
  bool has_gaps = lines == 0;
  for (int64_t i = 0; i < lines; ++i) {
    has_gaps |= a.ends[i] < a.starts[i] || (i > 0 && a.starts[i] != a.ends[i - 1]);
  }
  if (has_gaps) return copy(a);
  // Only the positions have to lie in one array. The caller's values stay in use, and may change.
  Buffer<I> starts = allocate<I>(lines + 1);
  if (!starts) return kNoMemory;
  const int64_t before = a.starts[0] - a.base;  // entries that belong to no line
  starts[0] = I(a.base);
  for (int64_t i = 0; i < lines; ++i) starts[i + 1] = I(a.ends[i] - before);
  if (!remember_lines(a, starts)) return kNoMemory;
  a.own.starts = std::move(starts);
  a.indices += before;
  a.values += before * a.elements();
  a.starts = a.own.starts.get();
  a.ends = a.starts + 1;
  return kDone;
}

#define INSTANTIATE(w, I, p, T) template Status close_up(Matrix<T, I>& a);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse

#define EXPORT(w, I)                                                             \
  int32_t dod_sparse_order_##w(sparse_handle* a) {                               \
    using namespace dod::sparse;                                                 \
    return with_handle<I>(a, [](auto& handle) { return order(handle.matrix); }); \
  }                                                                              \
  int32_t dod_sparse_copy_sparse_matrix_##w(sparse_handle* a) {                  \
    using namespace dod::sparse;                                                 \
    if (!a) return kFailed;                                                      \
    return with_handle<I>(a, [](auto& handle) { return copy(handle.matrix); });  \
  }
DOD_FOR_EACH_INDEX(EXPORT)

#define EXPORT_TYPED(w, I, p, T)                                                       \
  int32_t dod_sparse_##p##_do_order_##w(sparse_handle* a) {                            \
    using namespace dod::sparse;                                                       \
    return with_handle<T, I>(a, [](auto& handle) { return order(handle.matrix); });    \
  }                                                                                    \
  int32_t dod_sparse_##p##_convert_4arrays_format_##w(sparse_handle* a) {              \
    using namespace dod::sparse;                                                       \
    return with_handle<T, I>(a, [](auto& handle) { return close_up(handle.matrix); }); \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT_TYPED)
