// How the CSR products are shared among threads.
#include "src/spblas/csr_product.hpp"

#include <algorithm>

#include "core/blas/gemm_memory.hpp"
#include "core/service/arithmetic.hpp"
#include "core/service/buffer.hpp"
#include "src/spblas/long_rows.hpp"
#include "src/spblas/threads.hpp"

namespace dod {
namespace {

// In the dynamic mode no more partial sums than this make up one result.
constexpr int kPartialSums = 8;

// So many columns are copied or summed at a time, which bounds the memory.
constexpr int64_t kColumns = 8;

// The columns from start on that a copy by rows takes together. Fewer than four are not worth one.
Range copied_columns(int64_t start, int64_t columns) {
  constexpr int64_t kFew = 4;
  const int64_t left = columns - start;
  return {start, left < kFew ? std::min<int64_t>(left, 1) : left < kColumns ? kFew : kColumns};
}

// Partial sums and copies of middle size stay at hand for the next call: to touch fresh memory
// first can take longer than the product. Near the diagonal of a matrix most of it is never
// touched.
constinit PanelMemory partial_memory(1, 256 << 20);

template <class T>
void scale_rows(const Dense<T>& c, Range rows, T beta) {
  if (beta == T{1}) return;
  c.for_runs(rows, [&](int64_t row, int64_t column, int64_t length) {
    T* run = &c(row, column);
    for (int64_t i = 0; i < length; ++i) run[i] = beta == T{} ? T{} : times(beta, run[i]);
  });
}

// Whether entries near each other seldom name neighbouring rows of B, and B is too large for the
// second-level cache.
template <class T, class I>
bool is_scattered(const Csr<T, I>& a) {
  constexpr int64_t kSamples = 16, kCached = 1 << 14, kSample = Csr<T, I>::kSample;
  if (!a.contiguous() || a.columns < kCached || a.entries() < kSamples * kSample) return false;
  int64_t places = 0;
  for (int64_t i = 0; i < kSamples; ++i) {
    places += a.places_from(a.begin(0) + (a.entries() - kSample) * i / (kSamples - 1));
  }
  return places > kSamples * kSample / 2;
}

template <class T>
void copy_rows(const Dense<const T>& from, Range rows, const Dense<T>& to) {
  for (int64_t row = rows.start; row < rows.end(); ++row) {
    for (int64_t column = 0; column < to.columns; ++column) to(row, column) = from(row, column);
  }
}

// One thread's columns of the product.
template <class T, class I>
void multiply_columns(const Variant& variant, const Csr<T, I>& a, T alpha, const Dense<const T>& b,
                      T beta, const Dense<T>& c) {
  const Range rows{0, a.rows};
  if (!scatters(variant)) return core::csr_gather(a, variant, rows, alpha, b, beta, c);
  Range reach{0, c.rows};
  scale_rows(c, reach, beta);
  core::csr_scatter(a, variant, rows, alpha, b, c, reach);
}

// Shares the rows of C for a variant that does not scatter.
template <class T, class I>
void multiply_rows(const Variant& variant, const Csr<T, I>& a, T alpha, const Dense<const T>& b,
                   T beta, const Dense<T>& c, int threads) {
  const int parts = parts_of(a, threads);
  if (variant.type == 'g') {
    LongRows<T, I> rows(a, c.columns, parts);
    if (rows) return rows.multiply(threads, variant, alpha, b, beta, c);
  }
  run_parts(parts, threads, [&](int part) {
    core::csr_gather(a, variant, rows_of(a, {part, parts}), alpha, b, beta, c);
  });
}

// The same for a scattered matrix and a B by columns. Several columns are copied to lie by rows, so
// that an entry meets one cache line instead of one for each of them.
template <class T, class I>
void multiply_scattered(const Variant& variant, const Csr<T, I>& a, T alpha,
                        const Dense<const T>& b, T beta, const Dense<T>& c, int threads) {
  const int64_t widest = copied_columns(0, c.columns).length;
  const Panels<T> room(partial_memory, widest > 1 ? b.rows * widest : 0);
  for (int64_t start = 0, width; start < c.columns; start += width) {
    width = room.get() ? copied_columns(start, c.columns).length : 1;
    const Range columns{start, width};
    Dense<const T> from = b.columns_of(columns);
    if (width > 1) {
      split(b.rows, threads, [&](Slice rows) {
        copy_rows(from, {rows.start, rows.length},
                  Dense<T>{room.get(), width, true, b.rows, width});
      });
      from = {room.get(), width, true, b.rows, width};
    }
    multiply_rows(variant, a, alpha, from, beta, c.columns_of(columns), threads);
  }
}

// What one thread's rows scatter, in a C of its own. It holds values in the rows of reach only, so
// that a matrix whose entries lie near its diagonal costs little more than one C.
template <class T>
struct Partial {
  Dense<T> c;
  Range reach;
};

// Rows of C := beta C + the partial sums.
template <class T>
void add_partials(const Dense<T>& c, Range rows, T beta, const Partial<T>* partials, int count) {
  constexpr int64_t kRows = 512;  // stay in the cache from one partial sum to the next
  for (int64_t start = rows.start; start < rows.end(); start += kRows) {
    const int64_t end = std::min(start + kRows, rows.end());
    scale_rows(c, {start, end - start}, beta);
    for (const Partial<T>* partial = partials; partial != partials + count; ++partial) {
      const int64_t from = std::max(start, partial->reach.start);
      const int64_t length = std::min(end, partial->reach.end()) - from;
      if (length <= 0) continue;
      c.for_runs({from, length}, [&](int64_t row, int64_t column, int64_t length) {
        T* run = &c(row, column);
        const T* added = &partial->c(row, column);
        const int64_t step = partial->c.by_rows == c.by_rows ? 1 : partial->c.leading;
        for (int64_t i = 0; i < length; ++i) run[i] += added[i * step];
      });
    }
  }
}

// Shares the stored rows of a variant that scatters. The threads' sums lie by rows, and so must B
// for them. False when there is no memory for all this; C is then untouched.
template <class T, class I>
bool multiply_partially(const Variant& variant, const Csr<T, I>& a, T alpha,
                        const Dense<const T>& b, T beta, const Dense<T>& c, int threads) {
  const auto columns_from = [&](int64_t start) {
    return b.by_rows ? Range{start, std::min(kColumns, c.columns - start)}
                     : copied_columns(start, c.columns);
  };
  const int64_t widest = columns_from(0).length;
  const bool copies = !b.by_rows && widest > 1;
  const Panels<T> room(partial_memory, (threads * c.rows + copies * b.rows) * widest);
  const auto partials = allocate<Partial<T>>(threads);
  if (!room.get() || !partials) return false;
  run_team(threads, [&](Member member) {
    for (Range columns{0, 0}; (columns = columns_from(columns.end())).length > 0;) {
      const int64_t leading = columns.length;  // gaps would slow down clearing and adding
      Dense<const T> from = b.columns_of(columns);
      if (!b.by_rows && columns.length > 1) {
        T* const copy = room.get() + threads * c.rows * widest;
        copy_rows(from, balanced_range(b.rows, member.index, member.size),
                  Dense<T>{copy, leading, true, b.rows, columns.length});
        from = {copy, leading, true, b.rows, columns.length};
        member.meet();
      }
      T* const sums = room.get() + member.index * c.rows * widest;
      Partial<T> mine{{sums, leading, from.by_rows, c.rows, columns.length}, {0, 0}};
      core::csr_scatter(a, variant, rows_of(a, member), alpha, from, mine.c, mine.reach);
      partials[member.index] = mine;
      member.meet();
      add_partials(c.columns_of(columns), balanced_range(c.rows, member.index, member.size), beta,
                   partials.get(), member.size);
      member.meet();
    }
  });
  return true;
}

}  // namespace

template <class T, class I>
void multiply(const Variant& variant, const Csr<T, I>& a, T alpha, const Dense<const T>& b, T beta,
              const Dense<T>& c) {
  if (c.rows <= 0 || c.columns <= 0) return;
  const int threads = threads_for_entries(double(a.entries() + c.rows) * double(c.columns));
  // Threads may share the columns where no two of them write to one cache line. That costs no
  // memory, but each reads the whole matrix.
  const int64_t block = c.by_rows ? std::max<int64_t>(64 / sizeof(T), 1) : 1;
  const auto columns_serve = [&] {
    if (c.columns < threads * block) return false;
    return a.rows < threads || (scatters(variant) && (c.by_rows || is_scattered(a)));
  };
  const bool copies = !scatters(variant) && !b.by_rows && c.columns > 1 && is_scattered(a);
  if ((threads < 2 && !copies) || columns_serve()) {
    return run_team(threads, [&](Member member) {
      const Range columns = balanced_range(c.columns, member.index, member.size, block);
      multiply_columns(variant, a, alpha, b.columns_of(columns), beta, c.columns_of(columns));
    });
  }
  if (!scatters(variant)) {
    const auto run = copies ? multiply_scattered<T, I> : multiply_rows<T, I>;
    return run(variant, a, alpha, b, beta, c, threads);
  }
  const int partials = dod_serv_get_dynamic() ? std::min(threads, kPartialSums) : threads;
  if (!multiply_partially(variant, a, alpha, b, beta, c, partials)) {
    multiply_columns(variant, a, alpha, b, beta, c);
  }
}

#define INSTANTIATE(w, I, p, T)                                                               \
  template void multiply<T, I>(const Variant&, const Csr<T, I>&, T, const Dense<const T>&, T, \
                               const Dense<T>&);
DOD_FOR_EACH_TYPE_AND_WIDTH(INSTANTIATE)

}  // namespace dod
