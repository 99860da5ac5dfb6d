// Steps of the LU smoother for a handle: one correction of x with the lower triangle of the matrix,
// and another with the upper one.
#include "src/sparse/lu_smoother.hpp"

#include <dod/sparse_smooth.h>

#include "core/service/simd.hpp"
#include "src/sparse/prepare.hpp"
#include "src/sparse/relax.hpp"
#include "src/spblas/threads.hpp"

namespace dod::sparse {
namespace {

// D, which counts in place of what a CSR or BSR matrix has on its diagonal, and E, which stands for
// its inverse: an element for each row, or a block by rows for each row of blocks.
template <class T>
struct GivenDiagonal {
  const T *values, *inverses;
};

// The rows of a matrix one by one, with the size of its blocks, or 0 for any.
template <class T, class I, int64_t kSize>
class Lines {
 public:
  explicit Lines(const Matrix<T, I>& a) : blocks_(a.csr()), size_(a.block_size) {}

  int64_t size() const { return kSize ? kSize : size_; }

  // sums := sums - A x for a row of blocks, of those for which counts(column) holds.
  template <class Counts>
  void subtract(int64_t row, const T* x, T* sums, const Counts& counts) const {
    for (int64_t i = 0; i < size(); ++i) {
      T sum = sums[i], other{};  // as each subtraction waits for the last
      const auto subtract = [&](int64_t entry, T& from) DOD_INLINED {
        const int64_t column = blocks_.column(entry);
        if (counts(column)) [[likely]] {
          const T* const line = blocks_.val + (entry * size() + i) * size();
          for (int64_t j = 0; j < size(); ++j) from -= times(line[j], x[column * size() + j]);
        }
      };
      for (int64_t entry = blocks_.begin(row), end = blocks_.end(row); entry < end; ++entry) {
        subtract(entry, sum);
        if (++entry < end) subtract(entry, other);
      }
      sums[i] = sum + other;
    }
  }

  // sums := b - A x for a row of blocks, with the given diagonal.
  void residual(int64_t row, const T* diagonal, const T* b, const T* x, T* sums) const {
    for (int64_t i = 0; i < size(); ++i) {
      T sum = b[row * size() + i];
      const T* const line = diagonal + (row * size() + i) * size();
      for (int64_t j = 0; j < size(); ++j) sum -= times(line[j], x[row * size() + j]);
      sums[i] = sum;
    }
    subtract(row, x, sums, [row](int64_t column) { return column != row; });
  }

  // sums := -U x for a row of blocks.
  void subtract_upper(int64_t row, const T* x, T* sums) const {
    std::fill_n(sums, size(), T{});
    subtract(row, x, sums,
             [row, end = blocks_.rows](int64_t column) { return column > row && column < end; });
  }

  // Adds E times the sums to t and to x.
  void correct(int64_t row, const T* inverses, const T* sums, T* t, T* x) const {
    for (int64_t i = 0; i < size(); ++i) {
      const T* const line = inverses + (row * size() + i) * size();
      T sum = times(line[0], sums[0]);
      for (int64_t j = 1; j < size(); ++j) sum += times(line[j], sums[j]);
      t[row * size() + i] += sum;
      x[row * size() + i] += sum;
    }
  }

 private:
  Csr<T, I> blocks_;
  int64_t size_;
};

template <class T, class I, class Work>
void with_lines(const Matrix<T, I>& a, const Work& work) {
  const Matrix<T, I>& read = as_prepared(a);
  if (a.block_size == 1) return work(Lines<T, I, 1>(read));
  if (a.block_size == 4) return work(Lines<T, I, 4>(read));
  work(Lines<T, I, 0>(read));
}

template <class T>
void add(int64_t n, const T* from, T* to) {
  split(n, threads_for_entries(double(n)), [=](Slice mine) {
    for (int64_t i = mine.start; i < mine.start + mine.length; ++i) to[i] += from[i];
  });
}

// Adds e = E (-U t - U e) to x. room is for another correction; neither it nor t is needed later.
template <class T, class I>
void correct_with_upper(const Matrix<T, I>& a, const T* inverses, T* x, T* t, T* room) {
  with_lines(a, [&](const auto& lines) {
    const int64_t size = lines.size();
    if (solve_together(a, Part::kUpper, inverses, room,
                       [&](int64_t row) { lines.subtract_upper(row, t, room + row * size); })) {
      return add(a.rows * size, room, x);
    }
    for (int64_t row = a.rows - 1; row >= 0; --row) {
      lines.subtract_upper(row, t, room);
      lines.correct(row, inverses, room, t, x);
    }
  });
}

// Adds t = E (b - A x - L t) to x, with D in place of what A has on its diagonal.
template <class T, class I>
void correct_with_lower(const Matrix<T, I>& a, const GivenDiagonal<T>& d, const T* b, T* x, T* t) {
  with_lines(a, [&](const auto& lines) {
    const int64_t order = a.rows * lines.size();
    if (solve_together(a, Part::kLower, d.inverses, t, [&](int64_t row) {
          lines.residual(row, d.values, b, x, t + row * lines.size());
        })) {
      return add(order, t, x);
    }
    // What x has got of t so far is what L t takes away.
    std::fill_n(t, order, T{});
    for (int64_t row = 0; row < a.rows; ++row) {
      lines.residual(row, d.values, b, x, t + order);
      lines.correct(row, d.inverses, t + order, t, x);
    }
  });
}

// False where the diagonal has a zero.
template <class T>
bool invert(int64_t n, const T* diagonal, T* inverses) {
  std::atomic<bool> has_zero = false;
  split(n, threads_for_entries(double(n)), [&](Slice mine) {
    bool found = false;
    for (int64_t i = mine.start; i < mine.start + mine.length; ++i) {
      found |= diagonal[i] == T{};
      inverses[i] = T(1) / diagonal[i];
    }
    if (found) has_zero = true;
  });
  return !has_zero;
}

}  // namespace

template <class T, class I>
Status prepare_correction(Matrix<T, I>& a, Part triangle, int64_t count, bool keeps_copies) {
  if (a.rows != a.columns || !a.has_values() || !keeps_copies || count <= kFewSolves) {
    return kDone;
  }
  const Use use = solve_use<T>(a.format, Operation::kPlain, strict(triangle));
  if (const Status status = prepare_schedule(a, use)) return status;
  const auto* const schedule = a.derived.template find<Schedule<T, I>>(use);
  return schedule && schedule->is_worthwhile() ? keep_copy(a) : kDone;
}

template <class T, class I>
Status prepare_lu_smoother(Matrix<T, I>& a, const Hint& hint, bool keeps_copies) {
  const bool has_rows = a.format == Format::kCsr || a.format == Format::kBsr;
  if (!has_rows || hint.operation != Operation::kPlain ||
      hint.meaning.structure != Structure::kGeneral) {
    return kUnsupported;
  }
  if (a.format == Format::kCsr && a.has_values() && keeps_copies && hint.count > kFewSolves) {
    if (const Status status = prepare_relaxation(a)) return status;
    if (relaxing_threads(a) > 0) return kDone;
  }
  for (const Part triangle : {Part::kLower, Part::kUpper}) {
    const Status status = prepare_correction(a, triangle, hint.count, keeps_copies);
    if (status) return status;
  }
  return kDone;
}

namespace {

template <class T, class I>
Status lu_smoother(const Matrix<T, I>& a, const T* diagonal, const T* inverses, T* x, const T* b) {
  const bool is_bsr = a.format == Format::kBsr;
  if (!is_bsr && a.format != Format::kCsr) return kUnsupported;
  if (!diagonal || (is_bsr && !inverses)) return kUnsupported;
  if (is_bsr && (a.base != 0 || a.blocks_by_columns)) return kUnsupported;
  if (!a.has_values()) return kUnsupported;
  if (a.columns < a.rows) return kInvalid;
  if (a.rows == 0) return kDone;

  const int64_t size = (a.rows + 1) * a.block_size;  // of a correction, with room at its end
  const bool by_elements = a.block_size == 1;
  const Panels<T> room(correction_memory, (by_elements ? 3 : 2) * size);
  T* const t = room.get();
  if (!t) return kNoMemory;
  if (by_elements) {
    if (!invert(a.rows, diagonal, t + 2 * size)) return kInvalid;
    inverses = t + 2 * size;
    // Both corrections together are what a sweep of symmetric Gauss-Seidel changes.
    if (relaxing_threads(a) > 0) {
      for (const bool backwards : {false, true}) {
        relax<T, I>(a, {.b = b, .x = x, .backwards = backwards, .diagonal = diagonal});
      }
      return kDone;
    }
  }
  correct_with_lower(a, {diagonal, inverses}, b, x, t);
  correct_with_upper(a, inverses, x, t, t + size);
  return kDone;
}

}  // namespace

#define INSTANTIATE(w, I, p, T)                                                 \
  template Status prepare_correction<T, I>(Matrix<T, I>&, Part, int64_t, bool); \
  template Status prepare_lu_smoother<T, I>(Matrix<T, I>&, const Hint&, bool);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse

#define EXPORT(w, I, p, T)                                                                      \
  int32_t dod_sparse_##p##_lu_smoother_##w(int32_t operation, const sparse_handle* a,           \
                                           sparse_descr descr, const T* diagonal,               \
                                           const T* inverses, T* x, const T* b) {               \
    using namespace dod::sparse;                                                                \
    if (!a || !x || !b) return kMissing;                                                        \
    if (operation != DOD_SPARSE_PLAIN || descr.type != DOD_SPARSE_GENERAL) return kUnsupported; \
    return with_handle<T, I>(a, [&](auto& handle) {                                             \
      return lu_smoother<T, I>(handle.matrix, diagonal, inverses, x, b);                        \
    });                                                                                         \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)
