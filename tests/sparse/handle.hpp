// Handles of test matrices, and what products with them have to give.
#pragma once

#include <dod/sparse.h>

#include <memory>

#include "tests/kit/memory.hpp"
#include "tests/spblas/matrix.hpp"

// DOD_SPARSE_ROUTINE(T, I, mv) is dod_sparse_s_mv_i4 and so on; DOD_HANDLE_ROUTINE(I, destroy), for
// every element type, is dod_sparse_destroy_i4 or dod_sparse_destroy_i8.
#define DOD_SPARSE_ROUTINE(T, I, name)                         \
  test::by_index<I>(DOD_ROUTINE(T, dod_sparse_, _##name##_i4), \
                    DOD_ROUTINE(T, dod_sparse_, _##name##_i8))
#define DOD_REAL_SPARSE_ROUTINE(T, I, name)                         \
  test::by_index<I>(DOD_REAL_ROUTINE(T, dod_sparse_, _##name##_i4), \
                    DOD_REAL_ROUTINE(T, dod_sparse_, _##name##_i8))
#define DOD_HANDLE_ROUTINE(I, name) \
  test::by_index<I>(dod_sparse_##name##_i4, dod_sparse_##name##_i8)

namespace test {

// What calls say, in short.
constexpr int32_t kPlain = DOD_SPARSE_PLAIN, kTransposed = DOD_SPARSE_TRANSPOSED,
                  kConjugated = DOD_SPARSE_CONJUGATED, kByRows = DOD_SPARSE_BY_ROWS,
                  kByColumns = DOD_SPARSE_BY_COLUMNS;
constexpr uint32_t kGeneral = DOD_SPARSE_GENERAL, kSymmetric = DOD_SPARSE_SYMMETRIC,
                   kHermitian = DOD_SPARSE_HERMITIAN, kTriangular = DOD_SPARSE_TRIANGULAR,
                   kDiagonal = DOD_SPARSE_DIAGONAL, kBlockTriangular = DOD_SPARSE_BLOCK_TRIANGULAR,
                   kBlockDiagonal = DOD_SPARSE_BLOCK_DIAGONAL, kLower = DOD_SPARSE_LOWER,
                   kUpper = DOD_SPARSE_UPPER, kAll = DOD_SPARSE_ALL, kStored = DOD_SPARSE_STORED,
                   kUnit = DOD_SPARSE_UNIT;

using RealKinds = testing::Types<Kind<float, int32_t>, Kind<double, int32_t>, Kind<float, int64_t>,
                                 Kind<double, int64_t>>;

template <class T, class I>
struct Create {
  static constexpr auto csr = DOD_SPARSE_ROUTINE(T, I, create_csr);
  static constexpr auto csc = DOD_SPARSE_ROUTINE(T, I, create_csc);
  static constexpr auto coo = DOD_SPARSE_ROUTINE(T, I, create_coo);
  static constexpr auto bsr = DOD_SPARSE_ROUTINE(T, I, create_bsr);
};
template <class I>
struct ForAll {
  static constexpr auto destroy = DOD_HANDLE_ROUTINE(I, destroy);
  static constexpr auto set_memory = DOD_HANDLE_ROUTINE(I, set_memory_hint);
  static constexpr auto set_mv = DOD_HANDLE_ROUTINE(I, set_mv_hint);
  static constexpr auto set_dotmv = DOD_HANDLE_ROUTINE(I, set_dotmv_hint);
  static constexpr auto set_mm = DOD_HANDLE_ROUTINE(I, set_mm_hint);
  static constexpr auto optimize = DOD_HANDLE_ROUTINE(I, optimize);
};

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

// Refuses a call some memory, each time a later part of it: it has to say so, or to do without.
template <class Call>
void expect_refusals(const Call& call) {
  int refusals = 0;
  for (int n = 1;; n = n < 40 ? n + 1 : n * 5 / 4) {
    const FailingAllocation failing(n);
    const int32_t status = call();
    if (!failing.failed()) {
      EXPECT_EQ(status, 0);
      break;
    }
    refusals += status == 2;
    EXPECT_TRUE(status == 2 || status == 0) << status << " at allocation " << n;
  }
  EXPECT_GT(refusals, 0);
}

// op(A) as the codes define it.
template <class T>
Triplets<Wide<T>> operand(const Triplets<T>& stored, int32_t operation, const sparse_descr& descr) {
  const std::string letters = {"GSHTDTD"[descr.type - kGeneral], descr.fill == kLower ? 'L' : 'U',
                               descr.diag == kStored ? 'N' : 'U'};
  return operand(stored, Letters{"NTC"[operation - kPlain], letters});
}

}  // namespace test
