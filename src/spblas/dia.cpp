// Products and solves with sparse matrices stored by diagonals.
#include <dod/spblas.h>

#include <algorithm>
#include <cstdlib>

#include "core/service/buffer.hpp"
#include "core/service/simd.hpp"
#include "core/spblas/columns.hpp"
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

// Rows of y = beta y + diagonals times x, times alpha. The diagonals wait for each other, so that y
// is read and written once for several of them.
template <class T>
class Bands {
 public:
  Bands(const T* val, T alpha, const T* x, T beta, T* y, Range rows)
      : val_(val), alpha_(alpha), beta_(beta), x_(x), y_(y), rows_(rows) {
    // For few rows it would take longer to leave this to the first diagonals.
    constexpr int64_t kFewRows = 32;
    if (rows.length <= kFewRows) scale(rows.start, rows.end());
    is_scaled_ = rows.length <= kFewRows || beta == T(1);
  }

  DOD_INLINED void add(const Band& band, Range rows, bool negative, bool conjugate) {
    if (rows.length <= 0) return;
    waiting_[count_++] = {band.first, band.shift, rows, Real<T>(negative ? -1 : 1), conjugate};
    if (count_ == kMost) finish();
  }
  void finish() {
    run_on_processor([this](auto bytes) DOD_INLINED {
      each_run<kMost>(0, count_, [&](auto bands, int64_t from) DOD_INLINED {
        add_together<bytes, bands>(waiting_ + from);
      });
    });
    if (!is_scaled_) scale(rows_.start, rows_.end());
    is_scaled_ = true;
    count_ = 0;
  }

 private:
  static constexpr int kMost = 8;
  struct Waiting {
    int64_t first, shift;
    Range rows;
    Real<T> sign;
    bool conjugate;
  };

  // All of them in the rows that they share, and each alone in those before and after.
  template <int kBytes, int kBands>
  DOD_INLINED void add_together(const Waiting* bands) {
    int64_t start = bands[0].rows.start, end = bands[0].rows.end();
    for (int d = 1; d < kBands; ++d) {
      start = std::max(start, bands[d].rows.start);
      end = std::min(end, bands[d].rows.end());
    }
    end = std::max(start, end);
    add_rows<kBytes, kBands>(bands, start, end);
    if (!is_scaled_) {
      scale(rows_.start, start);
      scale(end, rows_.end());
      is_scaled_ = true;
    }
    if constexpr (kBands > 1) {
      for (int d = 0; d < kBands; ++d) {
        const Range rows = bands[d].rows;
        add_rows<kBytes, 1>(bands + d, rows.start, std::min(start, rows.end()));
        add_rows<kBytes, 1>(bands + d, std::max(end, rows.start), rows.end());
      }
    }
  }
  void scale(int64_t start, int64_t end) const {
    if (start < end) scale_rows(Dense<T>{y_, end, false, end, 1}, {start, end - start}, beta_);
  }
  template <int kBytes, int kBands>
  DOD_INLINED void add_rows(const Waiting* bands, int64_t start, int64_t end) const {
    if (start >= end) return;
    constexpr int kWidth = kBytes / sizeof(T);
    // Copies of its own, which no store can change.
    Waiting own[kBands];
    std::copy_n(bands, kBands, own);
    const T alpha = alpha_, beta = beta_;
    const bool is_scaled = is_scaled_;
    const T *const val = val_, *const x = x_;
    T* const y = y_;
    each_run<kWidth>(start, end, [&](auto run, int64_t i) DOD_INLINED {
      Sum<T, run> sum, added;
#pragma unroll
      for (int d = 0; d < kBands; ++d) {
        sum.add(elements<run>(val + (own[d].first + i)), elements<run>(x + (own[d].shift + i)),
                own[d].sign, own[d].conjugate);
      }
      // With beta 0 the old value takes no part: it may be NaN. With 1 its parts stay apart.
      if (is_scaled) {
        added.by_real = elements<run>(y + i);
      } else if (beta != T{}) {
        added.add(beta, elements<run>(y + i));
      }
      added.add(alpha, sum.total());
      put<run>(added.total(), y + i);
    });
  }

  const T* const val_;
  const T alpha_, beta_;
  const T* const x_;
  T* const y_;
  const Range rows_;
  bool is_scaled_;  // whether y has been multiplied by beta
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
  const Resolved op = given ? resolve<T>(*given) : Resolved{};
  const int64_t ones = op.variant.diagonal == OnDiagonal::kOnes ? std::min(a.rows, a.columns) : 0;
  const Terms terms(op.variant, ones);
  if (op.negative) alpha = -alpha;
  const int64_t diagonals = given ? a.diagonals : 0;
  const int threads = threads_for_entries(double(diagonals + 1) * double(rows) * double(n));
  run_team(threads, [&](Member member) {
    constexpr int64_t kRows = 2048;  // of C stay in the cache from one diagonal to the next
    const Range mine = member.share(rows);
    for (int64_t start = mine.start; start < mine.end(); start += kRows) {
      const Range part{start, std::min(kRows, mine.end() - start)};
      for (int64_t column = 0; column < n; ++column) {
        const T* const x = b + column * ldb;
        T* const y = c + column * ldc;
        Bands<T> bands(a.val, alpha, x, beta, y, part);
        const auto add = [&](int64_t d, bool transposed, bool negative, bool conjugate)
                             DOD_INLINED {
                               const Band band(a, d, transposed);
                               bands.add(band, band.within(part, inner), negative, conjugate);
                             };
        for (int64_t d = 0; d < diagonals; ++d) {
          const int64_t distance = a.distance[d];
          if (!within(terms.columns(a.rows), a.rows + distance)) continue;
          if (gathers(op.variant)) add(d, false, false, terms.gathered_conjugate);
          if (scatters(op.variant) && (distance != 0 || !gathers(op.variant))) {
            add(d, true, terms.scattered_negative, terms.scattered_conjugate);
          }
        }
        bands.finish();
        for (int64_t i = part.start; i < std::min(part.end(), ones); ++i)
          y[i] += times(alpha, x[i]);
      }
    }
  });
}

// A triangle of A or of its transpose, or just the diagonal, to solve with. Far diagonals are
// subtracted for a block of rows at once, near ones row by row.
template <class T, class I>
class Substitution {
 public:
  Substitution(const Dia<T, I>& a, const Description& given)
      : a_(a),
        given_(given),
        rows_(a.rows),
        val_(a.val),
        forward_((given.triangle == Triangle::kLower) == (given.operation == Operation::kPlain)),
        unit_(given.diagonal == Diagonal::kUnit),
        conjugate_(given.operation == Operation::kConjugated),
        bands_(allocate<Met>(std::max<int64_t>(a.diagonals, 1))) {
    if (!bands_) return;
    each_band([this](int64_t distance, const Band& band) {
      bands_[count_++] = {std::abs(distance), band.first};
    });
    std::sort(bands_.get(), bands_.get() + count_,
              [](const Met& a, const Met& b) { return a.reach < b.reach; });
    const auto closer_than = [this](int64_t reach) {
      return std::partition_point(bands_.get(), bands_.get() + count_,
                                  [=](const Met& band) { return band.reach < reach; }) -
             bands_.get();
    };
    main_ = closer_than(1);
    next_ = closer_than(2);
    near_ = closer_than(kNear);
  }

  // x = M^-1 x for one column.
  void solve(T* x) const {
    if (!bands_) return solve_unsorted(x);
    if (count_ == 0 && unit_) return;
    run_on_processor([&](auto) DOD_INLINED {
      if (count_ == 1 && main_ == 1) return divide(x);
      fixed(forward_, [&](auto forward) DOD_INLINED { solve<forward>(x); });
    });
  }

 private:
  static constexpr int kRows = 8;
  // A vector read from x so soon after its elements would wait until all of them are through.
  static constexpr int kNear = 2 * kRows;
  // A row meets the one so far before it, in the order in which they are solved, and
  // val[first + row].
  struct Met {
    int64_t reach, first;
  };

  // Calls visit(distance, band) for the diagonals that count.
  template <class Visit>
  void each_band(const Visit& visit) const {
    const bool lower = given_.triangle == Triangle::kLower;
    for (int64_t d = 0; d < a_.diagonals; ++d) {
      const int64_t distance = a_.distance[d];
      if (distance == 0 ? unit_
                        : given_.structure == Structure::kDiagonal || lower != (distance < 0))
        continue;
      visit(distance, Band(a_, d, given_.operation != Operation::kPlain));
    }
  }

  // Without memory to put the diagonals in order, each row looks through all of them.
  void solve_unsorted(T* x) const {
    const Conjugation<T> read(conjugate_);
    for (int64_t solved = 0; solved < rows_; ++solved) {
      const int64_t row = forward_ ? solved : rows_ - 1 - solved;
      T sum = x[row], diagonal = unit_ ? T(1) : T();
      each_band([&](int64_t distance, const Band& band) {
        if (!within(band.rows, row)) return;
        const T value = read(val_[band.first + row]);
        if (distance == 0) {
          diagonal += value;
        } else {
          sum -= times(value, x[row + band.shift]);
        }
      });
      x[row] = Divisor<T>(diagonal)(sum);
    }
  }

  // Only the main diagonal is there.
  DOD_INLINED void divide(T* x) const {
    const Conjugation<T> read(conjugate_);
    const T* const diagonal = val_ + bands_[0].first;
    for (int64_t row = 0; row < rows_; ++row) x[row] = Divisor<T>(read(diagonal[row]))(x[row]);
  }

  template <bool kForward>
  DOD_INLINED void solve(T* x) const {
    int64_t met = 0;
    for (int64_t solved = 0; solved < rows_;) {
      while (met < count_ && bands_[met].reach <= solved) ++met;
      // Until the next diagonal begins.
      const int64_t end = met < count_ ? std::min(bands_[met].reach, rows_) : rows_;
      for (; met > near_ && solved + kRows <= end; solved += kRows) {
        subtract_far<kForward>(solved, met, x);
        solve_rows<kForward>(solved, solved + kRows, near_, x);
      }
      solve_rows<kForward>(solved, end, met, x);
      solved = end;
    }
  }

  // Takes what the far diagonals ask off a block of rows.
  template <bool kForward>
  DOD_INLINED void subtract_far(int64_t solved, int64_t met, T* x) const {
    T* const block = x + (kForward ? solved : rows_ - solved - kRows);
    Sum<T, kRows> sum;
    sum.by_real = elements<kRows>(block);
    for (int64_t d = near_; d < met; ++d) {
      const auto [reach, first] = bands_[d];
      sum.add(elements<kRows>(val_ + first + (block - x)),
              elements<kRows>(kForward ? block - reach : block + reach), Real<T>(-1), conjugate_);
    }
    put<kRows>(sum.total(), block);
  }

  // Solves rows that meet so many diagonals.
  template <bool kForward>
  DOD_INLINED void solve_rows(int64_t solved, int64_t end, int64_t met, T* x) const {
    constexpr int kStep = kForward ? 1 : -1;
    const Conjugation<T> read(conjugate_);
    int64_t row = kForward ? solved : rows_ - 1 - solved;
    Elements<T, 1> last;
    if (solved > 0) last = elements<1>(x + row - kStep);
    for (; solved < end; ++solved, row += kStep) {
      Sum<T, 1> sum;
      sum.by_real = elements<1>(x + row);
      // The nearest comes last: only it waits for the row just solved.
      int64_t d = met;
      while (d > next_) {
        const auto [reach, first] = bands_[--d];
        sum.add(-read(val_[first + row]), elements<1>(x + row - kStep * reach));
      }
      while (d > main_) sum.add(-read(val_[bands_[--d].first + row]), last);
      T diagonal = unit_ ? T(1) : T();
      while (d > 0) diagonal += read(val_[bands_[--d].first + row]);
      last = quotient<1>(sum.total(), Divisor<T>(diagonal));
      put<1>(last, x + row);
    }
  }

  const Dia<T, I> a_;
  const Description given_;
  const int64_t rows_;
  const T* const val_;
  const bool forward_, unit_, conjugate_;
  const Buffer<Met> bands_;
  int64_t count_ = 0, main_ = 0, next_ = 0, near_ = 0;  // all, and those closer than 1, 2 and kNear
};

// C = alpha op(A)^-1 B.
template <class T, class I>
void solve_dia(const Description& given, const Dia<T, I>& a, int64_t n, T alpha, const T* b,
               int64_t ldb, T* c, int64_t ldc) {
  if (a.rows <= 0 || n <= 0) return;
  if (alpha == T{}) return clear(Dense<T>{c, ldc, false, a.rows, n});
  const Substitution<T, I> substitution(a, given);
  solve_columns(std::max<int64_t>(a.diagonals, 0) * a.rows, alpha,
                Dense<const T>{b, ldb, false, a.rows, n}, Dense<T>{c, ldc, false, a.rows, n},
                [&](const Dense<T>& x) {
                  for (int64_t column = 0; column < x.columns; ++column)
                    substitution.solve(&x(0, column));
                });
}

}  // namespace
}  // namespace dod

#define EXPORT(w, I, p, T)                                                                         \
  void dod_spblas_##w##dod_##p##diamm(const char* transa, const I* m, const I* n, const I* k,      \
                                      const T* alpha, const char* matdescra, const T* val,         \
                                      const I* lval, const I* idiag, const I* ndiag, const T* b,   \
                                      const I* ldb, const T* beta, T* c, const I* ldc) {           \
    dod::multiply_dia<T, I>(dod::describe(*transa, matdescra, dod::kProduct, 3),                   \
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
    dod::solve_dia<T, I>(*dod::describe(*transa, matdescra, dod::kSolve, 3),                       \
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
