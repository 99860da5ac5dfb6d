// y = alpha op(A) x + beta y for a handle, from the best storage that was prepared; and with it the
// dot product of x and y.
#include <dod/sparse_mv.h>

#include "src/blas/dot.hpp"
#include "src/sparse/entries.hpp"
#include "src/sparse/partition.hpp"
#include "src/sparse/product.hpp"
#include "src/sparse/sliced.hpp"
#include "src/sparse/use.hpp"

namespace dod::sparse {
namespace {

// Calls run(parts, threads, multiply) for the best storage that is kept of the rows; multiply(part)
// computes its part of y and returns which rows that is. False when there is none.
template <class T, class I, class Run>
bool run_kept(const Rows<T, I>& rows, T alpha, const T* x, T beta, T* y, const Run& run) {
  const Derived& kept = rows.matrix->derived;
  const Csr<T, I> a = rows.matrix->csr();
  // Rows count beside entries, because even an empty row costs a write to y.
  const double work = double(a.entries() + a.rows);
  const auto run_slices = [&](const auto& sliced) {
    const Slices<T, I> slices = sliced.slices();
    const Csr<T, I> groups = sliced.groups();
    const int threads =
        threads_for_product<T>(work / 2);  // a slice takes half the time of its rows
    // Parts are chosen by the bytes of the values, where an entry of groups stands for kRows of
    // them: 1000 entries with 8 rows each and 8-byte elements make 64000 bytes.
    const int parts = parts_of(groups.entries() * slices.kRows * int64_t(sizeof(T)), threads);
    run(parts, threads, [&](int part) {
      const Range mine = rows_of(groups, {part, parts});
      core::sliced_mv(slices, mine, rows.conjugated, alpha, x, beta, y);
      // A part is a range of groups, but its caller wants rows. The last group may reach past the
      // end, so both ends are clipped: of 20 rows in slices of 8, groups 1 and 2 become start 8
      // and length 12, not 16.
      const int64_t start = std::min(mine.start * slices.kRows, slices.rows);
      return Range{start, std::min(mine.end() * slices.kRows, slices.rows) - start};
    });
    return true;
  };
  // Where none was chosen, a product takes what was made for other calls.
  const ChosenSlicing* const chosen = kept.find<ChosenSlicing>();
  // A recorded choice rules out the other kinds of storage even if they exist. Without one, the
  // order of the tests below decides: diagonals first, then slices by rows, then the partition.
  const auto serves = [&](Slicing slicing) { return !chosen || chosen->slicing == slicing; };
  if (serves(Slicing::kByDiagonals)) {
    if (const auto* diagonals = kept.find<Sliced<T, I, true>>()) return run_slices(*diagonals);
  }
  if (serves(Slicing::kByRows)) {
    if (const auto* slices = kept.find<Sliced<T, I, false>>()) return run_slices(*slices);
  }
  const auto* partition = serves(Slicing::kNone) ? kept.find<Partition>() : nullptr;
  // Without an even partition nothing has been written to y yet, so the caller can still take the
  // general way.
  if (!partition || !partition->is_even) return false;
  const Variant variant = rows.variant();
  // The sizes are those of the matrix whose rows are read, which may be a copy made for the
  // operation, so nothing is swapped here.
  const Dense<const T> b{x, 1, false, a.columns, 1};
  const Dense<T> c{y, 1, false, a.rows, 1};
  // The number of parts was fixed with the partition, while the threads follow from the work of
  // this call, so the two may differ.
  run(partition->parts, threads_for_product<T>(work), [&](int part) {
    core::csr_gather(a, variant, partition->part(part), alpha, b, beta, c);
    return partition->part(part);
  });
  return true;
}

// The rows for which something may be kept; null where they have to be made first.
template <class T, class I>
Rows<T, I> prepared_rows(const Matrix<T, I>& a, const Variant& variant) {
  // The empty result has a null matrix, which mv takes as a sign to use the general product.
  if (a.format == Format::kBsr) return {};
  if (a.format != Format::kCoo) return find_rows(a, variant);
  const Matrix<T, I>* const copy = csr_copy(a);
  return copy ? find_rows(*copy, variant) : Rows<T, I>{};
}

}  // namespace

// Tries the kept storage first and falls back on multiply. With dot set, x is read over the length
// of y, so it must have at least as many elements as op(A) has rows. A null dot means that only y
// is wanted.
template <class T, class I>
Status mv(Operation operation, T alpha, const Matrix<T, I>& a, const Meaning& meaning, const T* x,
          T beta, T* y, T* dot) {
  const Use use = use_of<T>(a.format, operation, meaning);
  int64_t rows = a.rows * a.block_size, columns = a.columns * a.block_size;
  if (operation != Operation::kPlain && !is_symmetric(meaning)) std::swap(rows, columns);

  // True from the start if no dot product is wanted; otherwise it turns true only once the sum
  // over the parts has been stored.
  bool has_dot = !dot;
  const Rows<T, I> prepared = prepared_rows(a, use.variant);
  const bool is_done =
      prepared.matrix &&
      run_kept(prepared, alpha, x, beta, y, [&](int parts, int threads, const auto& multiply) {
        // Lack of memory for the partial sums isn't an error: the product still runs, has_dot
        // stays false, and the dot product is taken in a pass of its own at the end.
        const Buffer<T> dots = dot ? allocate<T>(parts) : nullptr;
        run_even_parts(parts, threads, [&](int part) {
          // The product of this part has to come first, since the dot product needs the final
          // values of y. The range that multiply returns selects the same rows in both vectors.
          const Range mine = multiply(part);
          // While both vectors are in the cache.
          if (dots) dots[part] = dot_on_one_thread(mine.length, x + mine.start, y + mine.start);
        });
        if (!dots) return;
        *dot = std::accumulate(&dots[0], &dots[parts], T{});
        has_dot = true;
      });
  if (!is_done) {
    // On failure this returns before the dot product, and *dot is left unwritten.
    const Status status =
        multiply<T, I>(a, use, alpha, {x, 1, false, columns, 1}, beta, {y, 1, false, rows, 1});
    if (status) return status;
  }
  // Reached with has_dot false after the general product, or after a kept one that had no room for
  // partial sums.
  if (!has_dot) *dot = dod::dot(rows, x, y);
  return kDone;
}

#define INSTANTIATE(w, I, p, T) \
  template Status mv(Operation, T, const Matrix<T, I>&, const Meaning&, const T*, T, T*, T*);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse

// Both products share mv and differ in the last argument: the plain one passes null, while dotmv
// insists on a place for the result. As operation_of and meaning_of accept any code, the tests
// have to come before them.
#define EXPORT(w, I, p, T)                                                                       \
  int32_t dod_sparse_##p##_mv_##w(int32_t operation, T alpha, const sparse_handle* a,            \
                                  sparse_descr descr, const T* x, T beta, T* y) {                \
    using namespace dod::sparse;                                                                 \
    if (!a || !x || !y) return kMissing;                                                         \
    if (!is_operation(operation) || !is_valid(descr)) return kInvalid;                           \
    return with_handle<T, I>(a, [&](auto& handle) {                                              \
      return mv<T, I>(operation_of(operation), alpha, handle.matrix, meaning_of(descr), x, beta, \
                      y, nullptr);                                                               \
    });                                                                                          \
  }                                                                                              \
  int32_t dod_sparse_##p##_dotmv_##w(int32_t operation, T alpha, const sparse_handle* a,         \
                                     sparse_descr descr, const T* x, T beta, T* y, T* d) {       \
    using namespace dod::sparse;                                                                 \
    if (!a || !x || !y || !d) return kMissing;                                                   \
    if (!is_operation(operation) || !is_valid(descr)) return kInvalid;                           \
    return with_handle<T, I>(a, [&](auto& handle) {                                              \
      return mv<T, I>(operation_of(operation), alpha, handle.matrix, meaning_of(descr), x, beta, \
                      y, d);                                                                     \
    });                                                                                          \
  }                                                                                              \
  void dod_sparse_##p##_dot_##w(I n, const T* x, const T* y, T* d) { *d = dod::dot(n, x, y); }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)
