// Products and solves with sparse matrices stored by diagonals.
#include <dod/spblas.h>

#include <algorithm>
#include <cstdlib>

#include "core/service/simd.hpp"
#include "core/spblas/divisor.hpp"
#include "core/spblas/terms.hpp"
#include "src/spblas/descriptor.hpp"
#include "src/spblas/solve_columns.hpp"

namespace dod {
namespace {

// The caller's arrays: A(i, i + distance[d]) is val[i + d * leading].
template <class T, class I>
struct Dia {
  int64_t rows, columns;
  const T* val;
  int64_t leading;
  const I* distance;
  int64_t diagonals;
};

// One diagonal of A or its transpose: element r of the result meets element r + shift of the
// operand and val[first + r], for r in rows.
struct Band {
  int64_t first, shift;
  Range rows;

  template <class T, class I>
  Band(const Dia<T, I>& a, int64_t d, bool transposed) {
    const int64_t distance = a.distance[d];
    const int64_t start = std::max<int64_t>(0, -distance);
    const int64_t end = std::min(a.rows, a.columns - distance);
    const int64_t moved = transposed ? distance : 0;
    first = d * a.leading - moved;
    shift = transposed ? -distance : distance;
    rows = {start + moved, std::max<int64_t>(end - start, 0)};
  }
  // Those of its rows that lie in a share of them and meet one of so many elements of the operand.
  Range within(Range share, int64_t operands) const {
    const int64_t start = std::max({rows.start, share.start, -shift});
    const int64_t end = std::min({rows.end(), share.end(), operands - shift});
    return {start, std::max<int64_t>(end - start, 0)};
  }
};

// The main diagonal, wherever it is stored; where it is not, it is 0.
template <class T, class I>
class Pivots {
 public:
  Pivots(const Dia<T, I>& a, bool conjugate) : a_(a), read_(conjugate) {
    for (int64_t d = a.diagonals; d-- > 0;) {
      if (a.distance[d] != 0) continue;
      if (end_ == 0) end_ = d + 1;
      start_ = d;
    }
  }
  T quotient(T x, int64_t row) const {
    T pivot{};
    for (int64_t d = start_; d < end_; ++d) {
      if (a_.distance[d] == 0) pivot += read_(a_.val[d * a_.leading + row]);
    }
    return Divisor<T>(pivot)(x);
  }

 private:
  const Dia<T, I>& a_;
  const Conjugation<T> read_;
  int64_t start_ = 0, end_ = 0;
};

// y(rows) += alpha times the diagonal times x.
template <class T>
void add_band(const T* val, const Band& band, Range rows, T alpha, bool conjugate, const T* x,
              T* y) {
  const Conjugation<T> read(conjugate);
  for (int64_t i = rows.start; i < rows.end(); ++i) {
    y[i] += times(times(alpha, read(val[band.first + i])), x[i + band.shift]);
  }
}

// Diagonals to add to a piece of y. Real ones wait for each other, so that y is read and written
// once for several of them.
template <class T>
class Bands {
 public:
  Bands(const T* val, const T* x, T* y) : val_(val), x_(x), y_(y) {}

  void add(const Band& band, Range rows, T alpha, bool conjugate) {
    if constexpr (kParts<T> == 1) {
      if (rows.length <= 0) return;
      waiting_[count_++] = {band.first, band.shift, rows, alpha};
      if (count_ == kMost) finish();
    } else {
      add_band(val_, band, rows, alpha, conjugate, x_, y_);
    }
  }
  void finish() {
    if constexpr (kParts<T> == 1) {
      run_on_processor([this](auto bytes) DOD_INLINED {
        each_run<kMost>(0, count_, [&](auto bands, int64_t from) DOD_INLINED {
          add_together<bytes, bands>(waiting_ + from);
        });
      });
      count_ = 0;
    }
  }

 private:
  static constexpr int kMost = 8;
  struct Waiting {
    int64_t first, shift;
    Range rows;
    T alpha;
  };

  // All of them in the rows that they share, and each alone in those before and after.
  template <int kBytes, int kBands>
  DOD_INLINED void add_together(const Waiting* bands) const {
    int64_t start = bands[0].rows.start, end = bands[0].rows.end();
    for (int d = 1; d < kBands; ++d) {
      start = std::max(start, bands[d].rows.start);
      end = std::min(end, bands[d].rows.end());
    }
    end = std::max(start, end);
    add_rows<kBytes, kBands>(bands, start, end);
    if constexpr (kBands > 1) {
      for (int d = 0; d < kBands; ++d) {
        const Range rows = bands[d].rows;
        add_rows<kBytes, 1>(bands + d, rows.start, std::min(start, rows.end()));
        add_rows<kBytes, 1>(bands + d, std::max(end, rows.start), rows.end());
      }
    }
  }
  template <int kBytes, int kBands>
  DOD_INLINED void add_rows(const Waiting* bands, int64_t start, int64_t end) const {
    using Some = Lanes<T, kBytes>;
    each_run<Some::kCount>(start, end, [&](auto run, int64_t i) DOD_INLINED {
      Some sum, value, x;
      sum.template load<run>(y_ + i);
#pragma unroll
      for (int d = 0; d < kBands; ++d) {
        value.template load<run>(val_ + (bands[d].first + i));
        x.template load<run>(x_ + (bands[d].shift + i));
        sum.lanes += bands[d].alpha * value.lanes * x.lanes;
      }
      sum.template store<run>(y_ + i);
    });
  }

  const T* const val_;
  const T* const x_;
  T* const y_;
  Waiting waiting_[kMost];
  int count_ = 0;
};

// C = alpha op(A) B + beta C. Every row gathers, also from the triangle that mirrors the stored
// one. Without a description A is 0.
template <class T, class I>
void multiply_dia(const std::optional<Description>& given, bool plain, const Dia<T, I>& a,
                  int64_t n, T alpha, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  const int64_t rows = plain ? a.rows : a.columns, inner = plain ? a.columns : a.rows;
  if (rows <= 0 || n <= 0) return;
  const Dense<T> result{c, ldc, false, rows, n};
  const Resolved op = given ? resolve<T>(*given) : Resolved{{'n', 'g', '_', '_'}, false};
  const int64_t ones = op.variant.diagonal == 'u' ? std::min(a.rows, a.columns) : 0;
  const Terms terms(op.variant, ones);
  if (op.negative) alpha = -alpha;
  const int64_t diagonals = given ? a.diagonals : 0;
  const int threads = threads_for_entries(double(diagonals + 1) * double(rows) * double(n));
  run_team(threads, [&](Member member) {
    constexpr int64_t kRows = 2048;  // of C stay in the cache from one diagonal to the next
    const Range mine = member.share(rows);
    for (int64_t start = mine.start; start < mine.end(); start += kRows) {
      const Range part{start, std::min(kRows, mine.end() - start)};
      scale_rows(result, part, beta);
      for (int64_t column = 0; column < n; ++column) {
        const T* const x = b + column * ldb;
        T* const y = c + column * ldc;
        for (int64_t i = part.start; i < std::min(part.end(), ones); ++i)
          y[i] += times(alpha, x[i]);
        Bands<T> bands(a.val, x, y);
        const auto add = [&](int64_t d, bool transposed, T factor, bool conjugate) {
          const Band band(a, d, transposed);
          bands.add(band, band.within(part, inner), factor, conjugate);
        };
        for (int64_t d = 0; d < diagonals; ++d) {
          const int64_t distance = a.distance[d];
          if (!within(terms.columns(a.rows), a.rows + distance)) continue;
          if (gathers(op.variant)) add(d, false, alpha, terms.gathered_conjugate);
          if (scatters(op.variant) && (distance != 0 || !gathers(op.variant))) {
            add(d, true, terms.scattered_negative ? -alpha : alpha, terms.scattered_conjugate);
          }
        }
        bands.finish();
      }
    }
  });
}

// x = M^-1 x for one column, where M is a triangle of A or of its transpose. Diagonals that reach
// beyond a block of rows are subtracted for all its rows at once, the others row by row.
template <class T, class I>
void solve_triangle(const Dia<T, I>& a, bool lower, bool unit, bool transposed, bool conjugate,
                    T* x) {
  constexpr int64_t kBlock = 64;
  const Conjugation<T> read(conjugate);
  const Pivots<T, I> pivots(a, conjugate);
  const bool forward = lower != transposed;
  const auto counts = [&](int64_t d) { return lower ? a.distance[d] < 0 : a.distance[d] > 0; };
  struct Near {
    int64_t reach, first, shift;
  } near[kBlock];
  int64_t count = 0;
  for (int64_t d = 0; d < a.diagonals; ++d) {
    const int64_t reach = std::abs(int64_t(a.distance[d]));
    if (!counts(d) || reach >= kBlock) continue;
    if (count < kBlock) {
      const Band band(a, d, transposed);
      near[count] = {reach, band.first, band.shift};
    }
    ++count;
  }
  // Only repeated diagonals can be too many; rows are then blocks of their own.
  const int64_t block = count > kBlock ? 1 : kBlock;
  if (block == 1) count = 0;
  // A row meets those that reach no further than the rows before it in its block.
  std::sort(near, near + count, [](const Near& a, const Near& b) { return a.reach < b.reach; });
  const int64_t blocks = (a.rows + block - 1) / block;
  for (int64_t turn = 0; turn < blocks; ++turn) {
    const int64_t start = (forward ? turn : blocks - 1 - turn) * block;
    const Range rows{start, std::min(block, a.rows - start)};
    for (int64_t d = 0; d < a.diagonals; ++d) {
      if (!counts(d)) continue;
      const Band band(a, d, transposed);
      const int64_t far = std::min<int64_t>(std::abs(band.shift), rows.length);
      const Range solved{forward ? rows.start : rows.end() - far, far};
      add_band(a.val, band, band.within(solved, a.rows), T(-1), conjugate, x, x);
    }
    int64_t met = 0;
    for (int64_t i = 0; i < rows.length; ++i) {
      const int64_t row = forward ? rows.start + i : rows.end() - 1 - i;
      while (met < count && near[met].reach <= i) ++met;
      T value = x[row];
      // The nearest comes last: only it waits for the row just solved.
      for (int64_t d = met; d-- > 0;) {
        value -= times(read(a.val[near[d].first + row]), x[row + near[d].shift]);
      }
      x[row] = unit ? value : pivots.quotient(value, row);
    }
  }
}

// C = alpha op(A)^-1 B.
template <class T, class I>
void solve_dia(const Description& given, Dia<T, I> a, int64_t n, T alpha, const T* b, int64_t ldb,
               T* c, int64_t ldc) {
  const bool unit = given.diagonal == Diagonal::kUnit;
  const bool transposed = given.operation != Operation::kPlain;
  const bool conjugate = given.operation == Operation::kConjugated;
  const bool lower = given.triangle == Triangle::kLower;
  const auto solve = [&](const Dense<T>& x) {
    if (given.type == 'd' && unit) return;
    for (int64_t column = 0; column < x.columns; ++column) {
      T* const at = &x(0, column);
      if (given.type == 'd') {
        const Pivots<T, I> pivots(a, conjugate);
        for (int64_t row = 0; row < a.rows; ++row) at[row] = pivots.quotient(at[row], row);
      } else {
        solve_triangle(a, lower, unit, transposed, conjugate, at);
      }
    }
  };
  solve_columns(std::max<int64_t>(a.diagonals, 0) * a.rows, alpha,
                Dense<const T>{b, ldb, false, a.rows, n}, Dense<T>{c, ldc, false, a.rows, n},
                solve);
}

}  // namespace
}  // namespace dod

#define EXPORT(w, I, p, T)                                                                         \
  void dod_spblas_##w##dod_##p##diamm(const char* transa, const I* m, const I* n, const I* k,      \
                                      const T* alpha, const char* matdescra, const T* val,         \
                                      const I* lval, const I* idiag, const I* ndiag, const T* b,   \
                                      const I* ldb, const T* beta, T* c, const I* ldc) {           \
    dod::multiply_dia<T, I>(dod::describe(*transa, matdescra, dod::kProduct),                      \
                            dod::is_letter(*transa, 'N'), {*m, *k, val, *lval, idiag, *ndiag}, *n, \
                            *alpha, b, *ldb, *beta, c, *ldc);                                      \
  }                                                                                                \
  void dod_spblas_##w##dod_##p##diamv(const char* transa, const I* m, const I* k, const T* alpha,  \
                                      const char* matdescra, const T* val, const I* lval,          \
                                      const I* idiag, const I* ndiag, const T* x, const T* beta,   \
                                      T* y) {                                                      \
    const I one = 1;                                                                               \
    dod_spblas_##w##dod_##p##diamm(transa, m, &one, k, alpha, matdescra, val, lval, idiag, ndiag,  \
                                   x, &one, beta, y, &one);                                        \
  }                                                                                                \
  void dod_spblas_##w##dod_##p##diagemv(const char* transa, const I* m, const T* val,              \
                                        const I* lval, const I* idiag, const I* ndiag, const T* x, \
                                        T* y) {                                                    \
    const T one = 1, zero = 0;                                                                     \
    dod_spblas_##w##dod_##p##diamv(transa, m, m, &one, "GUNF", val, lval, idiag, ndiag, x, &zero,  \
                                   y);                                                             \
  }                                                                                                \
  void dod_spblas_##w##dod_##p##diasymv(const char* uplo, const I* m, const T* val, const I* lval, \
                                        const I* idiag, const I* ndiag, const T* x, T* y) {        \
    const T one = 1, zero = 0;                                                                     \
    const char matdescra[] = {'S', *uplo, 'N', 'F'};                                               \
    dod_spblas_##w##dod_##p##diamv("N", m, m, &one, matdescra, val, lval, idiag, ndiag, x, &zero,  \
                                   y);                                                             \
  }                                                                                                \
  void dod_spblas_##w##dod_##p##diasm(const char* transa, const I* m, const I* n, const T* alpha,  \
                                      const char* matdescra, const T* val, const I* lval,          \
                                      const I* idiag, const I* ndiag, const T* b, const I* ldb,    \
                                      T* c, const I* ldc) {                                        \
    dod::solve_dia<T, I>(*dod::describe(*transa, matdescra, dod::kSolve),                          \
                         {*m, *m, val, *lval, idiag, *ndiag}, *n, *alpha, b, *ldb, c, *ldc);       \
  }                                                                                                \
  void dod_spblas_##w##dod_##p##diasv(const char* transa, const I* m, const T* alpha,              \
                                      const char* matdescra, const T* val, const I* lval,          \
                                      const I* idiag, const I* ndiag, const T* x, T* y) {          \
    const I one = 1;                                                                               \
    dod_spblas_##w##dod_##p##diasm(transa, m, &one, alpha, matdescra, val, lval, idiag, ndiag, x,  \
                                   m, y, m);                                                       \
  }                                                                                                \
  void dod_spblas_##w##dod_##p##diatrsv(const char* uplo, const char* transa, const char* diag,    \
                                        const I* m, const T* val, const I* lval, const I* idiag,   \
                                        const I* ndiag, const T* x, T* y) {                        \
    const T one = 1;                                                                               \
    const char matdescra[] = {'T', *uplo, *diag, 'F'};                                             \
    dod_spblas_##w##dod_##p##diasv(transa, m, &one, matdescra, val, lval, idiag, ndiag, x, y);     \
  }
DOD_FOR_EACH_TYPE_AND_WIDTH(EXPORT)
