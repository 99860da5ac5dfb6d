// Sparse matrix handles: the matrix in the caller's arrays or its own, the calls that the caller
// says will repeat, and the way from an export to the typed matrix.
#pragma once

#include <dod/sparse_handle.h>

#include <memory>
#include <new>
#include <type_traits>
#include <vector>

#include "core/spblas/bsr.hpp"
#include "core/spblas/coo.hpp"
#include "src/sparse/derived.hpp"
#include "src/sparse/meaning.hpp"
#include "src/spblas/by_rows.hpp"

namespace dod::sparse {

enum Status : int32_t {
  kDone = DOD_SPARSE_OK,
  kMissing = DOD_SPARSE_NULL_DATA,
  kNoMemory = DOD_SPARSE_NO_MEMORY,
  kInvalid = DOD_SPARSE_INVALID,
  kFailed = DOD_SPARSE_FAILED,
  kUnsupported = DOD_SPARSE_UNSUPPORTED
};

// ---- The matrix

enum class Format { kCoo, kCsr, kCsc, kBsr };

// A line is a row, in CSC a column. In BSR lines, columns and entries count blocks.
template <class T, class I>
struct Matrix {
  Format format = Format::kCsr;
  int64_t rows = 0, columns = 0;
  int64_t base = 0;  // what positions and indices count from
  I *starts = nullptr, *ends = nullptr, *indices = nullptr;
  T* values = nullptr;  // null when only the places are known
  int64_t block_size = 1;
  bool blocks_by_columns = false;  // how the elements of a block lie
  int64_t coo_entries = 0;         // only COO counts them; starts then holds the row of each
  bool sorted = false;             // whether the indices of each line are known to ascend
  Arrays<T, I> own = {};           // what the pointers lead to, unless it is the caller's
  bool copied = false;             // whether those are copies of the caller's
  // What the caller's arrays still have where the copies have changed: where the lines start, and
  // their indices before they were sorted.
  Buffer<I> given_lines = {}, given_indices = {};
  Derived derived = {};

  int64_t lines() const { return format == Format::kCsc ? columns : rows; }
  int64_t line_length() const { return format == Format::kCsc ? rows : columns; }

  int64_t entries() const {
    if (format == Format::kCoo) return coo_entries;
    const Csr<T, I> all = csr();
    if (all.contiguous()) return all.entries();
    int64_t count = 0;
    for (int64_t line = 0; line < all.rows; ++line) count += all.length(line);
    return count;
  }
  // Else only the places of its entries are known.
  bool has_values() const { return values; }
  // Elements that each entry has in values.
  int64_t elements() const { return values ? block_size * block_size : 0; }

  // What the kernels take: the entries of a COO matrix, and of the others the lines as rows.
  Coo<T, I> coo() const { return {rows, columns, coo_entries, values, starts, indices, base}; }
  Csr<T, I> csr() const {
    return {lines(), line_length(), values, indices, starts, ends, base, base};
  }
  Bsr<T, I> bsr() const { return {csr(), block_size, !blocks_by_columns, false}; }
};

// Gives a matrix arrays of its own. Where they lack values, only the places are known.
template <class T, class I>
void adopt(Matrix<T, I>& a, Arrays<T, I> arrays) {
  a.own = std::move(arrays);
  a.starts = a.own.starts.get();
  a.ends = a.starts + 1;
  a.indices = a.own.indices.get();
  a.values = a.own.values.get();
}

template <class T, class I>
Matrix<T, I> owning(Format format, int64_t rows, int64_t columns, int64_t base,
                    Arrays<T, I> arrays) {
  Matrix<T, I> made{format, rows, columns, base};
  adopt(made, std::move(arrays));
  return made;
}

// ---- The handle

// A call that the caller says will repeat.
struct Hint {
  enum Call { kMv, kDotmv, kMm, kSolve, kGaussSeidel, kSor, kLuSmoother } call;
  Operation operation = Operation::kPlain;  // of a sweep, too, if it goes forward
  Meaning meaning = {};
  int64_t count = 0;  // how often
  // The dense matrices that it takes.
  bool by_rows = false;
  int64_t columns = 1;

  bool operator==(const Hint&) const = default;
};

template <class T, class I>
struct Handle;

template <class T, class I>
class QrFactorization;

}  // namespace dod::sparse

struct sparse_handle {
  int32_t data_type;  // 0 double, 1 float, 2 complex double, 3 complex float
  int32_t index_bytes;
  bool keeps_copies = true;  // whether the caller allows a second copy of the matrix
  std::vector<dod::sparse::Hint> hints = {};

  sparse_handle(int32_t data_type, int32_t index_bytes)
      : data_type(data_type), index_bytes(index_bytes) {}
  virtual ~sparse_handle() = default;
};

namespace dod::sparse {

template <class T>
constexpr int32_t kDataType = (sizeof(Real<T>) == sizeof(float)) + 2 * (kParts<T> - 1);

template <class T, class I>
struct Handle final : sparse_handle {
  Matrix<T, I> matrix;
  Matrix<T, I> exported[2];  // whose arrays the caller was given; the second is a conjugate
  std::shared_ptr<QrFactorization<T, I>> qr;  // of real matrices, once it has been planned
  explicit Handle(Matrix<T, I>&& made)
      : sparse_handle(kDataType<T>, sizeof(I)), matrix(std::move(made)) {}
};

// Runs work(), which returns a status; without memory it may throw.
template <class Work>
int32_t guarded(const Work& work) noexcept {
  try {
    return work();
  } catch (const std::bad_alloc&) {
    return kNoMemory;
  }
}

// Calls work(handle) with the typed handle. One of another element type or width is invalid.
template <class T, class I, class H, class Work>
int32_t with_handle(H* handle, const Work& work) noexcept {
  using Typed = std::conditional_t<std::is_const_v<H>, const Handle<T, I>, Handle<T, I>>;
  if (!handle) return kMissing;
  if (handle->data_type != kDataType<T> || handle->index_bytes != sizeof(I)) return kInvalid;
  return guarded([&] { return work(static_cast<Typed&>(*handle)); });
}

// The same for a call that serves every element type.
template <class I, class H, class Work>
int32_t with_handle(H* handle, const Work& work) noexcept {
  if (!handle) return kMissing;
  switch (handle->data_type) {
    case 0:
      return with_handle<double, I>(handle, work);
    case 1:
      return with_handle<float, I>(handle, work);
    case 2:
      return with_handle<std::complex<double>, I>(handle, work);
    default:
      return with_handle<std::complex<float>, I>(handle, work);
  }
}

// Hands a new matrix to the caller. Throws without memory.
template <class T, class I>
Status hand_over(Matrix<T, I>&& made, sparse_handle** handle) {
  *handle = new Handle<T, I>(std::move(made));
  return kDone;
}

// The same for a matrix that is nothing where memory was short.
template <class T, class I>
Status hand_over(std::optional<Matrix<T, I>>&& made, sparse_handle** handle) {
  return made ? hand_over(std::move(*made), handle) : kNoMemory;
}

}  // namespace dod::sparse
