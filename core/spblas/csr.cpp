// The CSR product kernels: one walk through a row's entries gathers from B, scatters into C, or
// both.
#include "core/spblas/csr.hpp"

#include <algorithm>
#include <cstring>
#include <limits>
#include <type_traits>

#include "core/service/arithmetic.hpp"
#include "core/service/simd.hpp"
#include "core/service/profile.hpp"

namespace dod {
namespace {

// What the variant's letters ask of every row.
struct Terms {
  bool gathered_conjugate, scattered_conjugate, scattered_negative;
  bool lower, upper;        // whether entries before, and after, the diagonal count
  int64_t stored_diagonal;  // 1 when the stored diagonal counts
  bool unit_diagonal;

  explicit Terms(const Variant& v)
      : gathered_conjugate(v.operation == 'c' || v.operation == 's' ||
                           (v.type == 'h' && v.operation == 't')),
        scattered_conjugate(gathered_conjugate != (v.type == 'h')),
        scattered_negative(v.type == 'a'),
        lower(v.triangle != 'u' && v.type != 'd'),
        upper(v.triangle != 'l' && v.type != 'd'),
        stored_diagonal(v.diagonal == 'n'),
        unit_diagonal(v.diagonal == 'u') {}

  // The columns whose entries count in a row.
  Range columns(int64_t row) const {
    const int64_t start = lower ? 0 : row + 1 - stored_diagonal;
    const int64_t end = upper ? std::numeric_limits<int64_t>::max() : row + stored_diagonal;
    return {start, std::max<int64_t>(end - start, 0)};
  }
};

inline bool within(const Range& range, int64_t i) {
  return uint64_t(i - range.start) < uint64_t(range.length);
}

DOD_TARGET_AVX2
namespace avx2 {
#include "core/spblas/csr_kernels.inc"
}
DOD_TARGET_END

// What every x86-64 processor has.
namespace sse2 {
#include "core/spblas/csr_kernels.inc"
}

bool has_avx2() { return processor_profile().code_path >= kAvx2; }

}  // namespace

#define EXPORT(w, I, p, T)                                                                        \
  void dod_spblas_##w##p##csr_gather(const Csr<T, I>& a, const Variant& variant,                  \
                                     const Range& rows, const T& alpha, const Dense<const T>& b,  \
                                     const T& beta, const Dense<T>& c) {                          \
    const auto run = has_avx2() ? avx2::gather_variant<T, I> : sse2::gather_variant<T, I>;        \
    run(variant, a, rows, alpha, b, beta, c);                                                     \
  }                                                                                               \
  void dod_spblas_##w##p##csr_scatter(const Csr<T, I>& a, const Variant& variant,                 \
                                      const Range& rows, const T& alpha, const Dense<const T>& b, \
                                      const Dense<T>& c, Range& reach) {                          \
    const auto run = has_avx2() ? avx2::scatter_variant<T, I> : sse2::scatter_variant<T, I>;      \
    run(variant, a, rows, alpha, b, c, reach);                                                    \
  }
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT)

}  // namespace dod
