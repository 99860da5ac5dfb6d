// A B A^T for a symmetric or Hermitian B: the upper triangle, sparse or dense.
#include <dod/sparse_products.h>

#include "src/sparse/entries.hpp"
#include "src/sparse/rank_k.hpp"
#include "src/sparse/stages.hpp"
#include "src/sparse/use.hpp"

namespace dod::sparse {
namespace {

// The last column of each row, -1 where it is empty. Null without memory.
template <class T, class I>
Buffer<I> last_columns(const Csr<T, I>& a) {
  auto last = allocate<I>(a.rows);
  if (!last) return last;
  run_team(threads_for_entries(double(a.entries() + a.rows)), [&](Member member) {
    const Range mine = rows_of(a, member);
    for (int64_t row = mine.start; row < mine.end(); ++row) {
      last[row] = -1;
      for (int64_t entry = a.begin(row); entry < a.end(row); ++entry) {
        last[row] = std::max(last[row], I(a.column(entry)));
      }
    }
  });
  return last;
}

// A factor that is a product itself.
template <class T, class I>
struct Product {
  Bsr<T, I> lines;
  Arrays<T, I> own;
};

// Such a product of A and B, of which kernel(rows, pass, c, table) makes rows. Where A has no
// values, neither has the product. Nothing without memory.
template <class T, class I, class Kernel>
std::optional<Product<T, I>> product_of(const Bsr<T, I>& a, const Bsr<T, I>& b,
                                        const Kernel& kernel, int64_t unstored = 0) {
  Arrays<T, I> own;
  CsrResult<T, I> c{nullptr, nullptr, nullptr, false, 0};
  const int64_t rows = a.blocks.rows, columns = b.blocks.columns;
  const Wanted wanted = a.blocks.val ? Wanted::kValues : Wanted::kPattern;
  if (!complete_product(wanted, a, b, columns, c, own, kernel, unstored)) return std::nullopt;
  const Csr<T, I> blocks{rows, columns, c.val, c.indx, c.pntr, c.pntr + 1, 0, 0};
  return Product<T, I>{{blocks, a.size, a.by_rows || b.by_rows, false}, std::move(own)};
}

// Completes c, the upper triangle of A B A^T with the diagonal, as far as wanted; turned is A^T.
// False without memory.
template <class T, class I>
bool multiply(Wanted wanted, const Bsr<T, I>& a, const Bsr<T, I>& b, const Bsr<T, I>& turned,
              CsrResult<T, I>& c, Arrays<T, I>& own) {
  // An entry (i, j) of A B only counts where row j of A^T reaches the diagonal of row i.
  const auto last = last_columns(turned.blocks);
  if (!last) return false;
  const Upper<I> upper{last.get(), false};
  const auto left =
      product_of(a, b, [&](Range rows, Pass pass, const auto& c, const ColumnTable<I>& table) {
        core::bsr_multiply_upper(a, b, upper, rows, pass, c, table);
      });
  return left && multiply_upper(wanted, left->lines, turned, c, own);
}

// Makes the same of a CSR matrix B, of which the variant says what triangle is stored. With H for
// half of B, and M = A H A^T, it is M + M^T, or M + M^H. That needs no B with both triangles, but
// is only faster where M is small beside B.
template <class T, class I>
bool multiply_half(const Bsr<T, I>& a, const Bsr<T, I>& b, const Variant& variant,
                   const Bsr<T, I>& turned, CsrResult<T, I>& c, Arrays<T, I>& own) {
  const auto left = product_of(
      a, b,
      [&](Range rows, Pass pass, const auto& c, const ColumnTable<I>& table) {
        core::csr_multiply_half(a.blocks, b.blocks, variant, rows, pass, c, table);
      },
      variant.diagonal == OnDiagonal::kOnes);
  if (!left) return false;
  const auto product = product_of(
      left->lines, turned, [&](Range rows, Pass pass, const auto& c, const ColumnTable<I>& table) {
        core::bsr_multiply(left->lines, turned, rows, pass, c, table);
      });
  if (!product) return false;
  const Csr<T, I>& m = product->lines.blocks;
  const Conjugation<T> mirror(variant.structure == Structure::kHermitian);
  const auto deliver = [=](Worker worker, const auto& put) {
    const Range mine = rows_of(m, worker);
    for (int64_t i = mine.start; i < mine.end(); ++i) {
      for (int64_t entry = m.begin(i); entry < m.end(i); ++entry) {
        const int64_t j = m.column(entry);
        if (i <= j) put(i, j, m.val[entry]);
        if (i >= j) put(j, i, mirror(m.val[entry]));
      }
    }
  };
  const int threads = threads_for_entries(double(m.entries()));
  const ByRows<T, I> both(m.rows, m.rows, m.entries() + m.rows, threads, deliver);
  if (!both.made()) return false;
  // To add nothing adds up the entries for one place.
  const Csr<T, I> sum = both.matrix();
  const Csr<T, I> nothing{m.rows, m.rows, nullptr, nullptr, sum.pntrb, sum.pntrb, 1, 1};
  return complete_rows(
      Wanted::kValues, sum, m.rows, 1, threads, c, own,
      [&](int64_t row) { return sum.length(row); },
      [&](Range rows, Pass pass, const auto& c, const ColumnTable<I>& table) {
        core::bsr_add(of_elements(sum), T{}, of_elements(nothing), rows, pass, c, table);
      });
}

// ---- The matrix in the middle

// What is not symmetric by its type counts as Hermitian.
bool is_hermitian(const Meaning& meaning) { return meaning.structure != Structure::kSymmetric; }

// Whether B can stand between matrices of blocks of that size, with so many rows of them.
template <class T, class I>
Status check(const Matrix<T, I>& b, const Meaning& meaning, int64_t block_size, int64_t order) {
  if (meaning.structure == Structure::kGeneral) return kUnsupported;
  if ((b.format != Format::kCsr && b.format != Format::kBsr) || !b.has_values() ||
      b.block_size != block_size) {
    return kUnsupported;
  }
  if (b.rows != order || b.columns != order) return kInvalid;
  return meaning.part == Part::kAll ? kFailed : kDone;  // there is no triangle to mirror
}

template <class T, class I>
Variant symmetric_variant(const Matrix<T, I>& b, Meaning meaning) {
  if (is_hermitian(meaning)) meaning.structure = Structure::kHermitian;
  return use_of<T>(b.format, Operation::kPlain, meaning).variant;
}

// B with both triangles. Nothing without memory.
template <class T, class I>
std::optional<LinesOf<T, I>> both_triangles_of(const Matrix<T, I>& b, const Meaning& meaning) {
  const Use use = unconjugated(symmetric_variant(b, meaning));
  if (const auto* const kept = kept_lines(b, use)) return LinesOf<T, I>{kept->bsr()};
  return lines_of(written_out(b, use.variant));
}

// ---- Handles

template <class T, class I>
Status sypr(Operation operation, const Matrix<T, I>& a, const Matrix<T, I>& b,
            const Meaning& meaning, sparse_handle** handle) {
  if (a.format != b.format || !a.has_values()) return kUnsupported;
  const bool plain = operation == Operation::kPlain;
  const int64_t order = plain ? a.rows : a.columns, inner = plain ? a.columns : a.rows;
  if (const Status failure = check(b, meaning, a.block_size, inner)) return failure;
  const auto factors = factors_of(a, operation, is_hermitian(meaning));
  if (!factors) return kNoMemory;
  // Such as the matrix of a coarser grid.
  if (a.format == Format::kCsr && 2 * order <= inner && a.entries() < b.entries()) {
    return hand_over_product(a, b, order, order, handle, [&](auto& c, auto& own) {
      return multiply_half(factors->left, b.bsr(), symmetric_variant(b, meaning), factors->right, c,
                           own);
    });
  }
  const auto middle = both_triangles_of(b, meaning);
  if (!middle) return kNoMemory;
  return hand_over_product(a, b, order, order, handle, [&](auto& c, auto& own) {
    return multiply(Wanted::kValues, factors->left, middle->lines, factors->right, c, own);
  });
}

// ---- The caller's arrays

// Unknown codes find the row pointers of an earlier call.
constexpr Stage known_stage_of(int32_t code) {
  return stage_of(code).value_or(Stage{false, Wanted::kAll});
}

template <class T, class I>
Status sypr_arrays(const Stage& stage, const Bsr<T, I>& a, const Matrix<T, I>& b,
                   const Meaning& meaning, const Bsr<T, I>& turned, int64_t base, T** val, I** indx,
                   I** pntr) {
  if (a.blocks.rows < 0 || a.blocks.columns < 0 || a.size < 1) return kInvalid;
  if (const Status failure = check(b, meaning, a.size, a.blocks.columns)) return failure;
  const auto middle = both_triangles_of(b, meaning);
  if (!middle) return kNoMemory;
  return make_arrays(stage, base, val, indx, pntr,
                     [&](Wanted wanted, CsrResult<T, I>& c, Arrays<T, I>& own) {
                       return multiply(wanted, a, middle->lines, turned, c, own);
                     });
}

// ---- Dense matrices

// C = alpha op(A) B op(A)^H + beta C.
template <class T, class I>
Status syprd(Operation operation, const Matrix<T, I>& a, const T* b, int64_t ldb, T alpha, T beta,
             T* c, int64_t ldc, bool by_rows) {
  if (a.format != Format::kCsr || !a.has_values()) return kUnsupported;
  const auto lines =
      lines_of(a, operation == Operation::kPlain ? operation : Operation::kConjugated);
  if (!lines) return kNoMemory;
  const Csr<T, I>& left = lines->lines.blocks;
  const int64_t order = left.rows, inner = left.columns;
  const double work =
      double(a.entries()) * (double(inner) + double(order) / 2) + double(order) * double(order) / 2;
  const int threads = threads_for_entries(work);
  // Nobody may find out that memory is short when others have changed C.
  const int64_t size = kTripleRows * inner;
  const auto room = allocate<T>(threads * size);
  if (!room) return kNoMemory;
  std::atomic<int64_t> taken = 0;
  const Dense<T> result{c, ldc, by_rows, order, order};
  const auto start = [&] {
    return [&, mine = &room[size * taken.fetch_add(1, std::memory_order_relaxed)]](Range rows) {
      core::csr_triple_dense(left, Dense<const T>{b, ldb, by_rows, inner, inner}, rows, alpha, beta,
                             result, mine);
    };
  };
  // So many rows are also faster to make at once.
  for_rows(left, threads, start, std::max(kTripleRows, rows_together(result)));
  return kDone;
}

}  // namespace
}  // namespace dod::sparse

#define EXPORT(w, I, p, T)                                                                         \
  int32_t dod_sparse_##p##_csr__g_n_sypr_##w(                                                      \
      int32_t stage, int32_t operation, I rows, I columns, int32_t a_base, const T* a_values,      \
      const I* a_columns, const I* a_starts, const I* a_ends, int32_t at_base, const T* at_values, \
      const I* at_columns, const I* at_starts, const I* at_ends, const sparse_descr* b_descr,      \
      const sparse_handle* b, int32_t c_base, T** c_values, I** c_columns, I** c_starts) {         \
    return dod_sparse_##p##_bsr__g_n_sypr_##w(stage, operation, rows, columns, a_base, a_values,   \
                                              a_columns, a_starts, a_ends, at_base, at_values,     \
                                              at_columns, at_starts, at_ends, b_descr, b, c_base,  \
                                              c_values, c_columns, c_starts, 0, 0, 1);             \
  }                                                                                                \
  int32_t dod_sparse_##p##_bsr__g_n_sypr_##w(                                                      \
      int32_t stage, int32_t operation, I rows, I columns, int32_t a_base, const T* a_values,      \
      const I* a_columns, const I* a_starts, const I* a_ends, int32_t, const T* at_values,         \
      const I* at_columns, const I* at_starts, const I* at_ends, const sparse_descr* b_descr,      \
      const sparse_handle* b, int32_t c_base, T** c_values, I** c_columns, I** c_starts,           \
      I a_by_columns, I, I block_size) {                                                           \
    using namespace dod::sparse;                                                                   \
    if (!b_descr) return kMissing;                                                                 \
    const auto a = factor(rows, columns, a_base != 0, a_values, a_columns, a_starts, a_ends,       \
                          block_size, a_by_columns);                                               \
    const auto turned = factor(columns, rows, a_base != 0, at_values, at_columns, at_starts,       \
                               at_ends, block_size, a_by_columns);                                 \
    return with_handle<T, I>(b, [&](auto& middle) {                                                \
      const bool plain = operation == DOD_SPARSE_PLAIN;                                            \
      return sypr_arrays(known_stage_of(stage), plain ? a : turned, middle.matrix,                 \
                         meaning_of(*b_descr), plain ? turned : a, c_base != 0, c_values,          \
                         c_columns, c_starts);                                                     \
    });                                                                                            \
  }                                                                                                \
  int32_t dod_sparse_##p##_syprd_##w(int32_t operation, const sparse_handle* a, const T* b,        \
                                     int32_t b_layout, I ldb, T alpha, T beta, T* c,               \
                                     int32_t c_layout, I ldc) {                                    \
    using namespace dod::sparse;                                                                   \
    if (!a || !b || !c) return kMissing;                                                           \
    if (!is_operation(operation) || ldb < 0 || ldc < 0) return kInvalid;                           \
    if (b_layout != c_layout) return kUnsupported;                                                 \
    return with_handle<T, I>(a, [&](auto& handle) {                                                \
      return syprd<T, I>(operation_of(operation), handle.matrix, b, ldb, alpha, beta, c, ldc,      \
                         c_layout == DOD_SPARSE_BY_ROWS);                                          \
    });                                                                                            \
  }
DOD_FOR_EACH_TYPE_AND_INDEX(EXPORT)

#define EXPORT_HANDLES(w, I)                                                                      \
  int32_t dod_sparse_sypr_##w(int32_t operation, const sparse_handle* a, const sparse_handle* b,  \
                              sparse_descr b_descr, sparse_handle** c) {                          \
    using namespace dod::sparse;                                                                  \
    if (!a || !b || !c) return kMissing;                                                          \
    if (!is_operation(operation)) return kInvalid;                                                \
    return with_handle<I>(a, [&]<class T>(const Handle<T, I>& left) {                             \
      return with_handle<T, I>(b, [&](auto& middle) {                                             \
        return sypr(operation_of(operation), left.matrix, middle.matrix, meaning_of(b_descr), c); \
      });                                                                                         \
    });                                                                                           \
  }
DOD_FOR_EACH_INDEX(EXPORT_HANDLES)
