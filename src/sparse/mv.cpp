// y = alpha op(A) x + beta y for a handle.
#include <dod/sparse_mv.h>

#include "src/sparse/product.hpp"
#include "src/sparse/use.hpp"

namespace dod::sparse {
namespace {

template <class T, class I>
Status mv(int32_t operation, T alpha, const Matrix<T, I>& a, const sparse_descr& descr, const T* x,
          T beta, T* y) {
  int64_t rows = a.rows * a.block_size, columns = a.columns * a.block_size;
  if (operation != 10) std::swap(rows, columns);
  return multiply<T, I>(a, use_of<T>(a.format, operation, descr), alpha, {x, 1, false, columns, 1},
                        beta, {y, 1, false, rows, 1});
}

}  // namespace
}  // namespace dod::sparse

#define EXPORT(w, I, p, T)                                                            \
  int32_t dod_sparse_##p##_mv_##w(int32_t operation, T alpha, const sparse_handle* a, \
                                  sparse_descr descr, const T* x, T beta, T* y) {     \
    using namespace dod::sparse;                                                      \
    if (!a || !x || !y) return kMissing;                                              \
    if (!is_operation(operation) || !is_valid(descr)) return kInvalid;                \
    return with_handle<T, I>(a, [&](auto& handle) {                                   \
      return mv<T, I>(operation, alpha, handle.matrix, descr, x, beta, y);            \
    });                                                                               \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)
