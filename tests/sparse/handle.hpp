// Handles of test matrices, and what products with them have to give.
#pragma once

#include <dod/sparse.h>

#include <memory>

#include "tests/spblas/matrix.hpp"

namespace test {

template <class T, class I>
struct Create;
template <class I>
struct ForAll;
#define DOD_CREATE(w, I, p, T)                                   \
  template <>                                                    \
  struct Create<T, I> {                                          \
    static constexpr auto csr = dod_sparse_##p##_create_csr_##w; \
    static constexpr auto csc = dod_sparse_##p##_create_csc_##w; \
    static constexpr auto coo = dod_sparse_##p##_create_coo_##w; \
    static constexpr auto bsr = dod_sparse_##p##_create_bsr_##w; \
  };
DOD_FOR_EACH_TYPE_AND_INDEX(DOD_CREATE)
#undef DOD_CREATE
#define DOD_FOR_ALL(w, I)                                              \
  template <>                                                          \
  struct ForAll<I> {                                                   \
    static constexpr auto destroy = dod_sparse_destroy_##w;            \
    static constexpr auto set_memory = dod_sparse_set_memory_hint_##w; \
    static constexpr auto set_mv = dod_sparse_set_mv_hint_##w;         \
    static constexpr auto set_dotmv = dod_sparse_set_dotmv_hint_##w;   \
    static constexpr auto set_mm = dod_sparse_set_mm_hint_##w;         \
    static constexpr auto optimize = dod_sparse_optimize_##w;          \
  };
DOD_FOR_EACH_INDEX(DOD_FOR_ALL)
#undef DOD_FOR_ALL

// Destroys what a routine handed over.
template <class I>
struct DestroyHandle {
  void operator()(sparse_handle* handle) const { EXPECT_EQ(ForAll<I>::destroy(handle), 0); }
};
template <class I>
using OwnedHandle = std::unique_ptr<sparse_handle, DestroyHandle<I>>;

// A handle and the arrays that it refers to. format: r for CSR, c for CSC, o for COO. gap unused
// entries follow each row.
template <class T, class I>
struct Stored {
  Compressed<T, I> arrays;
  OwnedHandle<I> handle;

  Stored(const Triplets<T>& a, char format, int32_t base, int64_t gap = 0)
      : arrays(a, format == 'c', base, gap, gap) {
    sparse_handle* made = nullptr;
    I* const starts = arrays.pntrb.data();
    I* const ends = const_cast<I*>(arrays.ends());
    int32_t status;
    if (format == 'o') {
      arrays = {a, false, base};
      rows_.clear();
      for (size_t row = 0; row < arrays.pntre.size(); ++row) {
        rows_.resize(arrays.pntre[row] - base, I(row + base));
      }
      status = Create<T, I>::coo(&made, base, a.rows, a.columns, rows_.size(), rows_.data(),
                                 arrays.indx.data(), arrays.val.data());
    } else {
      const auto create = format == 'c' ? Create<T, I>::csc : Create<T, I>::csr;
      status = create(&made, base, a.rows, a.columns, starts, ends, arrays.indx.data(),
                      arrays.val.data());
    }
    EXPECT_EQ(status, 0);
    handle.reset(made);
  }
  Stored(const Stored&) = delete;
  operator sparse_handle*() const { return handle.get(); }

 private:
  std::vector<I> rows_;
};

// op(A) as the codes define it.
template <class T>
Triplets<Wide<T>> operand(const Triplets<T>& stored, int32_t operation, const sparse_descr& descr) {
  const std::string letters = {"GSHTDTD"[descr.type - 20], descr.fill == 40 ? 'L' : 'U',
                               descr.diag == 50 ? 'N' : 'U'};
  return operand(stored, Letters{"NTC"[operation - 10], letters});
}

}  // namespace test
