// The records that level-3 drivers and the core library's kernels exchange: operands, the
// operation, a thread's place in its team, and the kernel hooks. One set serves every matrix-matrix
// routine.
#pragma once

#include <dod/core/serv.h>

#include <algorithm>
#include <atomic>
#include <complex>
#include <cstdint>
#include <type_traits>

#include "core/service/letter.hpp"
#include "core/service/share.hpp"
#include "core/service/spin.hpp"

namespace dod {

// ---- Operands

// One operand as the operation uses it: op(X), so that rows and cols are those after transposition.
// A piece of an operand is a copy with another base, rows and cols.
struct blas_matrix_desc {
  char* base;  // address of element (0, 0)
  int64_t rows, cols;
  int64_t ld;                    // of the stored matrix, in elements
  int64_t reserved0, reserved1;  // 0
  int64_t orig_rows;             // rows of the whole operand from which this was cut
  int64_t elem_size;             // bytes
  uint32_t flags;                // DescFlags
  char* (*elem_addr)(int64_t i, int64_t j, const blas_matrix_desc*);  // address of op(X)(i, j)
};

enum DescFlags : uint32_t {
  kPlain = 1,
  kTransposed = 2,
  kConjugated = 4,  // and transposed
  kLower = 8,
  kUpper = 16,
  kNonUnit = 32,
  kUnit = 64
};

inline char* elem_addr_n(int64_t i, int64_t j, const blas_matrix_desc* x) {
  return x->base + (i + j * x->ld) * x->elem_size;
}
inline char* elem_addr_t(int64_t i, int64_t j, const blas_matrix_desc* x) {
  return x->base + (i * x->ld + j) * x->elem_size;
}

// Describes op(X), rows x cols, of a matrix stored by columns; any letter but N counts as a
// transposition.
template <class T>
blas_matrix_desc describe(char trans, const T* x, int64_t rows, int64_t cols, int64_t ld) {
  const uint32_t flags = is_letter(trans, 'N')   ? kPlain
                         : is_letter(trans, 'T') ? kTransposed
                         : is_letter(trans, 'C') ? kConjugated
                                                 : 0;
  return {reinterpret_cast<char*>(const_cast<T*>(x)), rows, cols, ld, 0, 0, rows, sizeof(T), flags,
          flags == kPlain ? elem_addr_n : elem_addr_t};
}

// The same for a result, which is never transposed.
template <class T>
blas_matrix_desc describe_result(T* c, int64_t rows, int64_t cols, int64_t ld) {
  blas_matrix_desc result = describe('N', c, rows, cols, ld);
  result.flags = 0;
  return result;
}

// The rows x cols piece of x that starts at (i, j).
inline blas_matrix_desc view(const blas_matrix_desc& x, int64_t i, int64_t j, int64_t rows,
                             int64_t cols) {
  blas_matrix_desc piece = x;
  piece.base = x.elem_addr(i, j, &x);
  piece.rows = rows;
  piece.cols = cols;
  return piece;
}

template <class T>
T* elements(const blas_matrix_desc& x) {
  return reinterpret_cast<T*>(x.base);
}

// ---- The operation

enum Operation : int32_t {
  kGemm = 0,
  kSymm = 1,
  kHemm = 2,
  kSyrk = 3,
  kHerk = 4,
  kSyr2k = 5,
  kHer2k = 6,
  kTrmm = 7,
  kTrsm = 8,
  kGemmt = 9
};

// What the caller asked for. Letters that the routine does not have are null; their codes are 2 for
// side, uplo and diag and 3 for transa and transb. Other codes: side L 0, R 1; uplo U 0, L 1; diag
// U 0, N 1; trans N 0, T 1, C 2; any other letter -1.
template <class T>
struct gemm_args {
  const char *side, *uplo, *diag, *transa, *transb;
  T alpha, beta;
  int32_t side_code, uplo_code, diag_code, transa_code, transb_code;
  int32_t operation;  // Operation
};

inline int32_t trans_code(const char* letter) {
  if (!letter) return 3;
  return is_letter(*letter, 'N')   ? 0
         : is_letter(*letter, 'T') ? 1
         : is_letter(*letter, 'C') ? 2
                                   : -1;
}

// The record of a general product.
template <class T>
gemm_args<T> product_args(const char* transa, const char* transb, std::type_identity_t<T> alpha,
                          std::type_identity_t<T> beta) {
  gemm_args<T> args{};
  args.transa = transa;
  args.transb = transb;
  args.alpha = alpha;
  args.beta = beta;
  args.side_code = args.uplo_code = args.diag_code = 2;
  args.transa_code = trans_code(transa);
  args.transb_code = trans_code(transb);
  return args;
}

// ---- Kernels

// The kernel that serves a thread, and the granularities of its packed panels.
struct blas_thread_kernel {
  int32_t code_path;
  int32_t pack_mode;               // 2 when panels outlive the call
  int64_t block_rows, block_cols;  // the rows and columns of C that one kernel step computes
  int64_t block_depth_unit;        // a panel's depth is padded to a multiple of this
  int64_t panel_rows_unit, panel_cols_unit;  // and its length to a multiple of these
  int64_t block_rows_unit;                   // what block_m is a multiple of
};

// The head of a buffer that holds a packed operand for later products. Word 0 and those without a
// name are free for the format's writer.
struct packed_header {
  int64_t data_offset;
  int64_t block_m, block_n, block_k;
  int64_t packed_block_rows, packed_block_cols, packed_block_depth;
  int64_t reserved[4];
  int64_t operand;     // 0 A, 1 B
  int64_t format_tag;  // 0 panels of the kernels, 1 a plain matrix
};

enum BufferKind : int32_t { kPanelA = 1, kPanelB = 2 };

// The blocks that suit the caches, and the panels that hold them: desc_a for block_m rows of A, desc_b
// for block_n columns of B, both block_k deep. A packed panel is addressed as (inner index, row of A or
// column of B): its element (0, j) lies j * ld elements after its base, for every j that is a multiple
// of the kernel's block_rows or block_cols. So ld is the depth that a panel has room for, and rows the
// depth it holds. Whoever has the memory sets base.
struct blas_gemm_buffers {
  blas_matrix_desc desc_a, desc_b;
  int64_t block_m, block_n, block_k;
  // Takes a caller's buffer for the panels of kind: its header is found, and the panels' base set.
  void (*attach_fn)(void* memory, blas_gemm_buffers*);
  int32_t kind;  // BufferKind
  packed_header* header;
};

// The entry points of the kernel that serves a thread, filled by initialize_kernel_info.
template <class T>
struct blas_kernel_info {
  using Panel = const blas_matrix_desc*;
  // C = beta C; 0 also clears NaN.
  void (*scale_c)(Panel c, const T* beta);
  // Copies alpha op(X) into a panel.
  void (*pack_a)(Panel a, Panel packed, const T* alpha);
  void (*pack_b)(Panel b, Panel packed, const T* alpha);
  // C = alpha A B + beta C from packed panels. Where c's flags name a triangle, only elements in it
  // are computed: the diagonal holds those with column - row = *diagonal.
  void (*compute_packed)(const T* alpha, Panel a, Panel b, const T* beta, Panel c,
                         const int64_t* diagonal);
  blas_thread_kernel thread_kernel;
};

// ---- Threads

// Two counters that only grow, each on a cache line of its own.
struct alignas(128) blas_slot_sync {
  alignas(64) std::atomic<uint64_t> arrivals{0};
  alignas(64) std::atomic<uint64_t> release{0};

  // Waits for all members of a group; index 0 leads it.
  void meet(int index, int members) {
    if (members <= 1) return;
    const uint64_t target = release.load(std::memory_order_relaxed) + members - 1;
    if (index == 0) {
      spin_until([&] { return arrivals.load(std::memory_order_acquire) >= target; });
      release.store(target, std::memory_order_release);
    } else {
      arrivals.fetch_add(1, std::memory_order_acq_rel);
      spin_until([&] { return release.load(std::memory_order_acquire) >= target; });
    }
  }
};

// Even parts, of which the last takes the rest: all but it have ceil(n / parts) elements, or one
// fewer where that leaves no more than one extra.
constexpr Range even_range(int64_t n, int64_t index, int64_t parts) {
  int64_t size = n / parts;
  if (n - size * (parts - 1) > size + 1) ++size;
  const int64_t start = size * index;
  if (n <= start) return {0, 0};
  return {start, index < parts - 1 ? std::min(size, n - start) : n - start};
}

enum StepMode : int32_t {
  kStepDefault = 0,
  kStepSharedA = 1,
  kStepTaskQueue = 2,
  kStepSharedAB = 4,
  kStepKSplitFork = 5
};
enum SplitMode : int32_t {
  kSplitRows = 0,
  kSplitCols = 1,
  kSplitGridByCols = 2,
  kSplitGridByRows = 3,
  kSplitDepth = 5,
  kSplitTasks = 7
};

// A thread's place in its team and the plan of the product. A driver fills one, every thread copies
// it, and the planner completes the copies alike.
struct blas_kernel_record {
  int32_t code_path;
  int32_t thread_index, max_threads, thread_count;
  int32_t packer_count;  // threads that pack the shared panel of A
  int32_t b_thread_index, b_thread_count, b_packer_count;  // the same for the group that shares B
  int32_t cluster_size;
  int32_t grid_rows, grid_cols, grid_depth;
  int32_t step2_variant = 1;
  int32_t fast_memory_fit;
  int32_t ksplit_policy = 2;
  int64_t step2_block;
  int64_t split_remainder;
  int32_t split_mode;   // SplitMode
  int32_t step_mode;    // StepMode
  int32_t granularity;  // 0 even, 1 remainder spread, else whole kernel blocks
  int32_t use_fast_memory, fast_memory_off;
  int32_t slot_count = 3;
  int32_t slot_a, slot_b;  // of the row group and the column group, -1 without one
  blas_gemm_buffers *buffers_a, *buffers_b;
  blas_slot_sync *sync_a, *sync_b;
  int64_t packed_block_rows, packed_block_cols, packed_block_depth;
  std::atomic<int32_t>* fail_flag_ptr;  // shared by all threads of the call
  uint32_t mxcsr;
  int32_t strict;
};

// The calling thread's part of n rows or columns; block is the kernel's granularity in that
// direction.
inline Range thread_part(int64_t n, const blas_kernel_record& record, int64_t block) {
  const int64_t t = record.thread_index, threads = record.thread_count;
  if (record.granularity == 0) return even_range(n, t, threads);
  if (record.granularity == 1) return balanced_range(n, t, threads);
  const int64_t whole = n / threads / block * block, rest = n - threads * whole;
  if (rest <= block) return t == 0 ? Range{0, whole + rest} : Range{whole * t + rest, whole};
  // The first `more` threads take one block more, and the last of them what is left beyond whole
  // blocks.
  const int64_t more = rest / block;
  if (t >= more) return {whole * t + rest, whole};
  return {(whole + block) * t, whole + block + (t == more - 1 ? rest % block : 0)};
}

// Narrows an operand to the calling thread's part of its rows (split_mode 0) or columns (1).
inline void thread_submatrix(blas_matrix_desc& x, blas_kernel_record& record,
                             const blas_thread_kernel& kernel) {
  if (record.split_mode != kSplitRows && record.split_mode != kSplitCols) return;
  const bool rows = record.split_mode == kSplitRows;
  const int64_t n = rows ? x.rows : x.cols;
  const Range part = thread_part(n, record, rows ? kernel.block_rows : kernel.block_cols);
  if (record.granularity == 1) record.split_remainder = n % record.thread_count;
  x = rows ? view(x, part.start, 0, part.length, x.cols)
           : view(x, 0, part.start, x.rows, part.length);
}

}  // namespace dod

// What the core library answers for each precision.
#define DOD_DECLARE_KERNEL_INTERFACE(p, T)                                                       \
  DOD_EXPORT void dod_blas_##p##gemm_map_thread_to_kernel(const dod::blas_kernel_record* record, \
                                                          dod::blas_thread_kernel* kernel);      \
  DOD_EXPORT void dod_blas_##p##gemm_initialize_kernel_info(                                     \
      const dod::gemm_args<T>* args, const dod::blas_matrix_desc* a,                             \
      const dod::blas_matrix_desc* b, const dod::blas_matrix_desc* c,                            \
      const dod::blas_thread_kernel* kernel, dod::blas_kernel_info<T>* info);                    \
  DOD_EXPORT void dod_blas_##p##gemm_initialize_buffers(                                         \
      const dod::blas_matrix_desc* a, const dod::blas_matrix_desc* b,                            \
      const dod::blas_thread_kernel* kernel, dod::blas_gemm_buffers* buffers);
DOD_BEGIN_C
DOD_FOR_EACH_TYPE(DOD_DECLARE_KERNEL_INTERFACE)
DOD_END_C
#undef DOD_DECLARE_KERNEL_INTERFACE

namespace dod::core {

// The same as templates over the element type.
#define DOD_OVERLOADS(p, T)                                                                       \
  inline void map_thread_to_kernel(const blas_kernel_record& record, blas_kernel_info<T>& info) { \
    dod_blas_##p##gemm_map_thread_to_kernel(&record, &info.thread_kernel);                        \
  }                                                                                               \
  inline void initialize_kernel_info(const gemm_args<T>& args, const blas_matrix_desc& a,         \
                                     const blas_matrix_desc& b, const blas_matrix_desc& c,        \
                                     blas_kernel_info<T>& info) {                                 \
    dod_blas_##p##gemm_initialize_kernel_info(&args, &a, &b, &c, &info.thread_kernel, &info);     \
  }                                                                                               \
  inline void initialize_buffers(const blas_matrix_desc& a, const blas_matrix_desc& b,            \
                                 const blas_kernel_info<T>& info, blas_gemm_buffers& buffers) {   \
    dod_blas_##p##gemm_initialize_buffers(&a, &b, &info.thread_kernel, &buffers);                 \
  }
DOD_FOR_EACH_TYPE(DOD_OVERLOADS)
#undef DOD_OVERLOADS

}  // namespace dod::core
