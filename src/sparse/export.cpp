// Plain CSR arrays of a handle: its own where it has them, else new ones.
#include <dod/sparse_convert.h>

#include "src/sparse/convert.hpp"
#include "src/sparse/transpose.hpp"

namespace dod::sparse {
namespace {

template <class T, class I>
struct Exported {
  const Matrix<T, I>* matrix;  // whose lines are the rows
  const T* values;
};

// What the handle has, or keeps from now on. Nothing without memory.
template <class T, class I>
std::optional<Exported<T, I>> borrowed(const Matrix<T, I>& a, int32_t operation) {
  const bool turned = operation != 10;
  const Matrix<T, I>* const matrix = turned == (a.format == Format::kCsc) ? &a : transposed(a);
  if (!matrix) return std::nullopt;
  const T* const values = operation == 12 ? conjugates(*matrix) : matrix->values;
  if (matrix->values && !values) return std::nullopt;
  return Exported<T, I>{matrix, values};
}

template <class T, class I>
Status export_csr(Matrix<T, I>& a, int32_t operation, I& sorted, I& rows, I& columns, I*& starts,
                  I*& indices, T*& values, I& is_borrowed) {
  const auto hand_out = [&](const Matrix<T, I>& from, T* its_values) {
    sorted = from.sorted;
    rows = I(from.lines());
    columns = I(from.line_length());
    starts = from.starts;
    indices = from.indices;
    values = its_values;
  };
  if (a.format == Format::kCsr || a.format == Format::kCsc) {
    if (const Status failure = close_up(a)) return failure;
    const auto found = borrowed(a, operation);
    if (!found) return kNoMemory;
    hand_out(*found->matrix, const_cast<T*>(found->values));
    is_borrowed = 1;
    return kDone;
  }
  if (!a.has_values()) return kUnsupported;
  auto made = to_csr(a, operation);
  if (!made) return kNoMemory;
  hand_out(*made, made->values);
  made->own.starts.release();
  made->own.indices.release();
  made->own.values.release();
  is_borrowed = 0;
  return kDone;
}

}  // namespace
}  // namespace dod::sparse

#define EXPORT(w, I, p, T)                                                                     \
  int32_t dod_sparse_##p##_export_csr_data_##w(sparse_handle* a, int32_t operation, I* sorted, \
                                               I* rows, I* columns, I** row_starts,            \
                                               I** column_indices, T** values, I* borrowed) {  \
    using namespace dod::sparse;                                                               \
    return with_handle<T, I>(a, [&](auto& handle) {                                            \
      return export_csr<T, I>(handle.matrix, operation, *sorted, *rows, *columns, *row_starts, \
                              *column_indices, *values, *borrowed);                            \
    });                                                                                        \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)
