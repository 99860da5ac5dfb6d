// Sums and products of sparse matrices stored by rows and counted from 1.
#include <dod/spblas.h>

#include <optional>

#include "core/service/letter.hpp"
#include "src/spblas/result.hpp"

namespace dod {
namespace {

constexpr int64_t kNoMemory = -1;

// Elements of the rows of B that op(A) B reads, were they all of one length.
template <class T, class I>
double product_work(const Csr<T, I>& a, const Csr<T, I>& b) {
  return double(a.entries()) * (1 + double(b.entries()) / double(std::max<int64_t>(b.rows, 1)));
}

// Makes C as request asks: 0 all of it, 1 the row pointers only, 2 the entries for row pointers
// that an earlier call has made. Its rows cost about as much as those of A. Takes what run_pass
// does. Returns 0, the number of the first row that does not fit into nzmax entries or of one that
// has not as many as were counted, or kNoMemory.
template <class T, class I, class Bound, class Kernel>
int64_t make(int64_t request, Csr<T, I> a, int64_t columns, int threads, int64_t nzmax,
             CsrResult<T, I> c, const Bound& bound, const Kernel& kernel) {
  const int64_t rows = a.rows;
  std::atomic<int64_t> misfit = 0;
  c.misfit = &misfit;
  constexpr int64_t kMost = kMostEntries<I>;
  const auto run = [&](Pass pass, const CsrResult<T, I>& c) {
    return run_pass(pass, a, columns, threads, c, bound, kernel);
  };
  bool is_filled = false;
  if (request == 0 && threads == 1) {
    // Who makes all rows alone needn't count them first. If not all fit, those before the first one
    // that doesn't are made, and what is left to do is to count.
    if (!append_rows(rows, std::clamp<int64_t>(nzmax, 0, kMost - 1), c, run)) return kNoMemory;
    if (!misfit) return 0;
    misfit = 0;
    is_filled = true;
  }
  if (request < 2) {
    if (!run(Pass::kCount, c)) return kNoMemory;
    place_rows(rows, c);
    if (request == 1) nzmax = kMost;
  } else if (nzmax <= 0) {
    // The arrays have the size that the counting call told; some callers leave it at that.
    nzmax = kMost;
  }
  const I room = I(std::min(nzmax, kMost - 1) + 1);
  a.rows = std::upper_bound(c.pntr + 1, c.pntr + rows + 1, room) - (c.pntr + 1);
  const bool fills = request != 1 && !is_filled;
  if (fills && !run(Pass::kFill, c)) return kNoMemory;
  if (misfit) return misfit;
  return a.rows == rows ? 0 : a.rows + 1;
}

template <class T, class I>
void sort_rows(const Csr<T, I>& a, I* indx, T* val) {
  for_rows(a, threads_for_entries(double(a.entries())),
           [&] { return [&](Range rows) { core::csr_sort(a, rows, indx, val, 1); }; });
}

// C = A + beta op(B) for A of m rows and n columns.
template <class T, class I>
int64_t add(char trans, int64_t request, int64_t m, int64_t n, const T* a_val, const I* a_indx,
            const I* a_pntr, T beta, const T* b_val, const I* b_indx, const I* b_pntr,
            const CsrResult<T, I>& c, int64_t nzmax) {
  const bool transposed = !is_letter(trans, 'N');
  const auto a = three_arrays(m, n, a_val, a_indx, a_pntr);
  auto b = transposed ? three_arrays(n, m, b_val, b_indx, b_pntr)
                      : three_arrays(m, n, b_val, b_indx, b_pntr);
  // Finding an entry's place takes a few times as long as multiplying it.
  const int threads = threads_for_entries(4 * double(a.entries() + b.entries()) + double(m));
  std::optional<ByRows<T, I>> transpose;
  if (transposed) {
    transpose.emplace(transpose_of(b, is_letter(trans, 'C'), threads));
    if (!transpose->made()) return kNoMemory;
    b = transpose->matrix();
  }
  return make(
      request, a, ColumnTable<I>::kAny, threads, nzmax, c,
      [&](int64_t row) { return a.length(row) + b.length(row); },
      [&](Range rows, Pass pass, const CsrResult<T, I>& c, const ColumnTable<I>& table) {
        core::bsr_add(of_elements(a), beta, of_elements(b), rows, pass, c, table);
      });
}

// The matrices whose rows csrmultcsr sorts, by its sort argument; with any other the result only.
struct Sorting {
  bool a, b, c;
};
constexpr Sorting sorting(int64_t sort) {
  constexpr Sorting kChoices[] = {{0, 0, 1}, {1, 0, 1}, {0, 1, 1}, {1, 1, 1},
                                  {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {0, 0, 0}};
  return kChoices[sort >= 0 && sort < 8 ? sort : 0];
}

// C = op(A) B for A of m rows and n columns; C has k columns.
template <class T, class I>
int64_t multiply_sparse(char trans, int64_t request, int64_t sort, int64_t m, int64_t n, int64_t k,
                        T* a_val, I* a_indx, const I* a_pntr, T* b_val, I* b_indx, const I* b_pntr,
                        CsrResult<T, I> c, int64_t nzmax) {
  const bool transposed = !is_letter(trans, 'N');
  auto a = three_arrays<T>(m, n, a_val, a_indx, a_pntr);
  const auto b = three_arrays<T>(transposed ? m : n, k, b_val, b_indx, b_pntr);
  const Sorting sorted = sorting(sort);
  if (sorted.a) sort_rows(a, a_indx, a_val);
  if (sorted.b) sort_rows(b, b_indx, b_val);
  c.sorted = sorted.c;

  const int threads = threads_for_entries(product_work(a, b));
  std::optional<ByRows<T, I>> transpose;
  if (transposed) {
    transpose.emplace(transpose_of(a, is_letter(trans, 'C'), threads));
    if (!transpose->made()) return kNoMemory;
    a = transpose->matrix();
  }
  return make(request, a, b.columns, threads, nzmax, c, product_bound(a, b),
              [&](Range rows, Pass pass, const CsrResult<T, I>& c, const ColumnTable<I>& table) {
                core::bsr_multiply(of_elements(a), of_elements(b), rows, pass, c, table);
              });
}

// The same into a dense matrix stored by columns.
template <class T, class I>
void multiply_dense(char trans, int64_t m, int64_t n, int64_t k, const T* a_val, const I* a_indx,
                    const I* a_pntr, const T* b_val, const I* b_indx, const I* b_pntr, T* c,
                    int64_t ldc) {
  const bool transposed = !is_letter(trans, 'N'), conjugated = is_letter(trans, 'C');
  auto a = three_arrays(m, n, a_val, a_indx, a_pntr);
  const auto b = three_arrays(transposed ? m : n, k, b_val, b_indx, b_pntr);
  const Dense<T> result{c, ldc, false, transposed ? n : m, k};
  const double products = product_work(a, b);
  const int threads = threads_for_entries(products + double(result.rows) * double(k));
  std::optional<ByRows<T, I>> transpose;
  if (transposed) {
    if (threads > 1) transpose.emplace(transpose_of(a, conjugated, threads));
    if (!transpose || !transpose->made()) {
      return core::csr_multiply_dense_transposed(a, conjugated, b, result);
    }
    a = transpose->matrix();
  }
  add_products(products, threads, T{1}, of_elements(a), of_elements(b), T{}, result);
}

}  // namespace
}  // namespace dod

#define EXPORT(w, I, p, T)                                                                        \
  void dod_spblas_##w##dod_##p##csradd(const char* trans, const I* request, const I*, const I* m, \
                                       const I* n, const T* a, const I* ja, const I* ia,          \
                                       const T* beta, const T* b, const I* jb, const I* ib, T* c, \
                                       I* jc, I* ic, const I* nzmax, I* info) {                   \
    *info = I(dod::add<T, I>(*trans, *request, *m, *n, a, ja, ia, *beta, b, jb, ib,               \
                             {c, jc, ic, true}, *nzmax));                                         \
  }                                                                                               \
  void dod_spblas_##w##dod_##p##csrmultcsr(const char* trans, const I* request, const I* sort,    \
                                           const I* m, const I* n, const I* k, T* a, I* ja,       \
                                           const I* ia, T* b, I* jb, const I* ib, T* c, I* jc,    \
                                           I* ic, const I* nzmax, I* info) {                      \
    *info = I(dod::multiply_sparse<T, I>(*trans, *request, *sort, *m, *n, *k, a, ja, ia, b, jb,   \
                                         ib, {c, jc, ic, true}, *nzmax));                         \
  }                                                                                               \
  void dod_spblas_##w##dod_##p##csrmultd(const char* trans, const I* m, const I* n, const I* k,   \
                                         const T* a, const I* ja, const I* ia, const T* b,        \
                                         const I* jb, const I* ib, T* c, const I* ldc) {          \
    dod::multiply_dense(*trans, *m, *n, *k, a, ja, ia, b, jb, ib, c, *ldc);                       \
  }
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT)
