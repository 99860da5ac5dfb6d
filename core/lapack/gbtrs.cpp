// Solves with a factored band matrix. Many right-hand sides go through panels of the factors, so
// that products do the work; a few are left to OpenBLAS.
#include <algorithm>

#include "core/lapack/kernels.hpp"
#include "core/service/buffer.hpp"
#include "core/service/letter.hpp"

namespace dod::core {
namespace {

constexpr int64_t kWidth = 32;  // of the panels
// From so many right-hand sides on the panels make up for their copies.
constexpr int64_t kPanelsPay = 4;

template <class T>
class BandFactors {
 public:
  BandFactors(int64_t n, int64_t kl, int64_t ku, const T* ab, int64_t ldab, const int64_t* ipiv,
              T* panel)
      : n_(n),
        kl_(kl),
        above_(kl + ku),
        diagonal_(ab + above_),
        ld_(ldab),
        ipiv_(ipiv),
        p_(panel) {}

  // Elements of the panel.
  static int64_t room(int64_t kl, int64_t ku) { return (kl + ku + kWidth) * kWidth; }

  void solve(char trans, int64_t nrhs, T* b, int64_t ldb) const {
    if (is_letter(trans, 'N')) return solve(nrhs, b, ldb);
    solve_transposed(is_letter(trans, 'T') ? 'T' : 'C', nrhs, b, ldb);
  }

 private:
  void solve(int64_t nrhs, T* b, int64_t ldb) const {
    for (int64_t j = 0; j < n_; j += kWidth) {
      const Panel l = load_lower(j);
      interchange(l, 1, nrhs, b + j, ldb);
      Kernels<T>::trsm('L', 'L', 'N', 'U', l.width, nrhs, 1, p_, l.height, b + j, ldb);
      Kernels<T>::gemm('N', 'N', l.height - l.width, nrhs, l.width, -1, p_ + l.width, l.height,
                       b + j, ldb, 1, b + j + l.width, ldb);
    }
    for (int64_t j = last(); j >= 0; j -= kWidth) {
      const Panel u = load_upper(j);
      const int64_t rest = u.height - u.width;
      Kernels<T>::trsm('L', 'U', 'N', 'N', u.width, nrhs, 1, p_ + rest, u.height, b + j, ldb);
      Kernels<T>::gemm('N', 'N', rest, nrhs, u.width, -1, p_, u.height, b + j, ldb, 1, b + j - rest,
                       ldb);
    }
  }

  void solve_transposed(char trans, int64_t nrhs, T* b, int64_t ldb) const {
    for (int64_t j = 0; j < n_; j += kWidth) {
      const Panel u = load_upper(j);
      const int64_t rest = u.height - u.width;
      Kernels<T>::gemm(trans, 'N', u.width, nrhs, rest, -1, p_, u.height, b + j - rest, ldb, 1,
                       b + j, ldb);
      Kernels<T>::trsm('L', 'U', trans, 'N', u.width, nrhs, 1, p_ + rest, u.height, b + j, ldb);
    }
    for (int64_t j = last(); j >= 0; j -= kWidth) {
      const Panel l = load_lower(j);
      Kernels<T>::gemm(trans, 'N', l.width, nrhs, l.height - l.width, -1, p_ + l.width, l.height,
                       b + j + l.width, ldb, 1, b + j, ldb);
      Kernels<T>::trsm('L', 'L', trans, 'U', l.width, nrhs, 1, p_, l.height, b + j, ldb);
      interchange(l, -1, nrhs, b + j, ldb);
    }
  }

  // Columns of L or U from their first to their last row.
  struct Panel {
    int64_t width, height;
    int64_t pivots[kWidth];  // of L, counted from its first row
  };

  int64_t last() const { return (n_ - 1) / kWidth * kWidth; }

  // The band holds the multipliers of a column as if later columns had not interchanged them.
  Panel load_lower(int64_t j) const {
    Panel l{std::min(kWidth, n_ - j), 0, {}};
    l.height = std::min(l.width + kl_, n_ - j);
    std::fill_n(p_, l.width * l.height, T{});
    for (int64_t c = 0; c < l.width; ++c) {
      // Where the matrix had a NaN, a pivot may lie outside the band.
      l.pivots[c] = std::clamp(ipiv_[j + c] - j, c + 1, l.height);
      if (l.pivots[c] != c + 1)
        Kernels<T>::swap(c, p_ + c, l.height, p_ + l.pivots[c] - 1, l.height);
      std::copy_n(diagonal_ + 1 + (j + c) * ld_, std::min(kl_, n_ - j - c - 1),
                  p_ + c * (l.height + 1) + 1);
    }
    return l;
  }

  Panel load_upper(int64_t j) const {
    Panel u{std::min(kWidth, n_ - j), 0, {}};
    const int64_t rest = std::min(j, above_);
    u.height = rest + u.width;
    for (int64_t c = 0; c < u.width; ++c) {
      const int64_t length = std::min(above_, j + c) + 1, end = rest + c + 1;
      std::fill_n(p_ + c * u.height, end - length, T{});
      std::copy_n(diagonal_ + 1 - length + (j + c) * ld_, length, p_ + c * u.height + end - length);
    }
    return u;
  }

  void interchange(const Panel& l, int64_t direction, int64_t nrhs, T* b, int64_t ldb) const {
    Lapack<T>::laswp(nrhs, b, ldb, 1, l.width, l.pivots, direction);
  }

  int64_t n_, kl_, above_;  // above_: the diagonals of U beside the main one
  const T* diagonal_;
  int64_t ld_;
  const int64_t* ipiv_;
  T* p_;
};

}  // namespace
}  // namespace dod::core

#define EXPORT(p, T)                                                                              \
  extern "C" void p##gbtrs_(const char*, const int64_t*, const int64_t*, const int64_t*,          \
                            const int64_t*, const T*, const int64_t*, const int64_t*, T*,         \
                            const int64_t*, int64_t*, size_t);                                    \
  void dod_lapack_x##p##gbtrs(const char* trans, const int64_t* n, const int64_t* kl,             \
                              const int64_t* ku, const int64_t* nrhs, const T* ab,                \
                              const int64_t* ldab, const int64_t* ipiv, T* b, const int64_t* ldb, \
                              int64_t* info) {                                                    \
    using Factors = dod::core::BandFactors<T>;                                                    \
    const bool by_panels = *n > 0 && *kl > 0 && *nrhs >= dod::core::kPanelsPay;                   \
    const auto panel = by_panels ? dod::allocate<T>(Factors::room(*kl, *ku)) : nullptr;           \
    if (!panel) return p##gbtrs_(trans, n, kl, ku, nrhs, ab, ldab, ipiv, b, ldb, info, 1);        \
    *info = 0;                                                                                    \
    Factors(*n, *kl, *ku, ab, *ldab, ipiv, panel.get()).solve(*trans, *nrhs, b, *ldb);            \
  }
DOD_FOR_EACH_TYPE(EXPORT)
