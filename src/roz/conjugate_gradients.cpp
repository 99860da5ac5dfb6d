// Conjugate gradients squared for blocks of vectors: the steps, which the caller may join to an
// iteration, and the whole of it for complex matrices. Also their products with the matrix.
#include <dod/roz_refine.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "src/blas/dot.hpp"
#include "src/service/team.hpp"
#include "src/spblas/bsr_product.hpp"
#include "src/spblas/descriptor.hpp"

// Parameters have their places in lists that other functions share.
#pragma clang diagnostic ignored "-Wunused-parameter"

namespace dod::roz {
namespace {

// ---- Products with the matrix

template <class T, class I>
void multiply_by_matrix(int64_t trans, int64_t n, int64_t nrhs, int64_t mtype, bool by_rows,
                        const I* ia, const I* ja, const T* a, const T* x, T* y, int64_t bs) {
  // Returns before ia[0] is read below, so an empty matrix needs no arrays.
  if (n <= 0) return;
  Description given;
  // Odd types such as 11 and 13 keep the default structure. Of the even ones 4 and -4 are
  // Hermitian; 2, -2 and 6 are symmetric.
  if (mtype % 2 == 0) {
    given.structure = std::abs(mtype) == 4 ? Structure::kHermitian : Structure::kSymmetric;
  }
  // Here 2 means the conjugate transpose, while operation_of in context.hpp reads 1 that way, so
  // the two codes can't be exchanged.
  given.operation = trans == 0   ? Operation::kPlain
                    : trans == 2 ? Operation::kConjugated
                                 : Operation::kTransposed;
  // Row i ends where row i + 1 begins, hence ia + 1 for the ends. ia[0] tells whether indices
  // count from 0 or 1.
  const Csr<T, I> blocks{n, n, a, ja, ia, ia + 1, 1, ia[0]};
  // With blocks, n counts block rows: 10 of them with bs = 3 make vectors of 30 elements.
  const int64_t rows = n * bs;
  dod::multiply<T, I>(resolve<T>(given).variant, {blocks, bs, by_rows, false}, T(1),
                      {x, rows, false, rows, nrhs}, T(0), {y, rows, false, rows, nrhs});
}

// ---- The steps

enum Status { kGoesOn, kRhoGrows, kBetaVanishes, kAlphaGrows, kAlphaVanishes };
constexpr double kMostGrowth = 1e15, kLeastBeta = 1e-45, kLeastAlpha = 1e-10;

// What the iteration knows of a right-hand side. Callers read it.
template <class T>
struct Scalars {
  // Callers hand these over as a plain array that is cast to Scalars, so the order and number of
  // the fields are part of the interface.
  T rho, last_rho, beta, alpha, done_beta, done_alpha, sigma;
};

template <class T>
double size_of(T value) {
  // In double, because kMostGrowth times a large float could overflow, and kLeastBeta is at the
  // very end of float's range.
  return double(std::abs(value));
}

// One pass is turn, the caller's product of p into v, step, the caller's product of the new v, and
// its subtraction from r. The object holds only pointers and sizes, so it can be made anew for
// each call.
template <class T>
struct Iteration {
  int64_t n, nrhs;
  const T* r;
  T *x, *q, *p, *v;
  const T* shadow;
  Scalars<T>* scalars;
  int64_t nthreads;

  void begin() const {
    // The first step needs q to be zero: beta is then rho itself, and only the zero keeps it out
    // of u.
    std::fill_n(q, n * nrhs, T(0));
    std::fill_n(p, n * nrhs, T(0));
    for (int64_t j = 0; j < nrhs; ++j) scalars[j].last_rho = 1;
  }

  // The next direction.
  Status turn(int64_t count) const {
    for (int64_t j = 0; j < nrhs; ++j) {
      scalars[j].rho = dot(n, shadow + j * n, r + j * n);
    }
    for (int64_t j = 0; j < nrhs; ++j) {
      Scalars<T>& of = scalars[j];
      of.beta = of.rho;
      // A solved column keeps beta = rho = 0, so its p becomes zero. Without the exception it
      // would end the iteration for the other columns as kBetaVanishes, or divide 0 by 0.
      if (count > 1 && !is_solved(j)) {
        // Multiplied rather than divided, so that after a last_rho of 0 any finite rho but 0 stops
        // here, before the division.
        if (size_of(of.rho) > kMostGrowth * size_of(of.last_rho)) return kRhoGrows;
        of.beta = of.rho / of.last_rho;
        if (size_of(of.beta) < kLeastBeta) return kBetaVanishes;
      }
      const T beta = count > 1 ? of.beta : T(0);
      // This is u + beta * (q + beta * p) with u = r + beta * q put in, so u needs no vector. With
      // r = 1, q = 2, p = 3 and beta = 0.5 it gives 1 + 0.5 * (4 + 1.5) = 3.75.
      each(j, [=, this](int64_t i) { p[i] = r[i] + times(beta, T(2) * q[i] + times(beta, p[i])); });
    }
    return kGoesOn;
  }

  // v has the product with p, and gets the step.
  Status step(int64_t count) const {
    for (int64_t j = 0; j < nrhs; ++j) {
      Scalars<T>& of = scalars[j];
      // Has to come before the loop below, which overwrites the product in v.
      of.sigma = dot(n, shadow + j * n, v + j * n);
      if (is_solved(j)) {
        of.alpha = 0;
      } else {
        // With rho = 1 and sigma = 1e-16 this compares 1 with 0.1 and stops. Columns before j have
        // then taken their step already, and those from j on haven't.
        if (count > 1 && size_of(of.rho) > kMostGrowth * size_of(of.sigma)) return kAlphaGrows;
        of.alpha = of.rho / of.sigma;
        if (count > 1 && size_of(of.alpha) < kLeastAlpha) return kAlphaVanishes;
      }
      of.last_rho = of.rho;
      const T alpha = of.alpha, beta = of.beta;
      // v ends as alpha * (u + q) with the new q, which is what x gains. With alpha = 0.5, v = 2,
      // r = 3 and q = 0: along = 1, u = 3, q = 2, v = 2.5.
      each(j, [=, this](int64_t i) {
        const T along = times(alpha, v[i]), u = r[i] + times(beta, q[i]);
        q[i] = u - along;
        v[i] = times(alpha, T(2) * u - along);
        x[i] += v[i];
      });
      // Set only after the step is done; when a test above returns, beta and alpha hold the
      // rejected values instead.
      of.done_beta = of.beta;
      of.done_alpha = of.alpha;
    }
    return kGoesOn;
  }

 private:
  // Nothing is left of some right-hand sides, for example of those that were zero.
  bool is_solved(int64_t j) const {
    // A rho of 0 alone isn't enough, as r may just be orthogonal to shadow. Testing it first
    // spares most scans of r.
    return scalars[j].rho == T(0) &&
           std::all_of(r + j * n, r + (j + 1) * n, [](T value) { return value == T(0); });
  }

  // Calls work for each element of a column.
  template <class Work>
  void each(int64_t j, const Work& work) const {
    const int enough = threads_for({.bytes = 6.0 * sizeof(T) * double(n)}, DOD_DOMAIN_ZAZIVE);
    split(n, int(std::clamp<int64_t>(nthreads, 1, enough)), [&](Slice some) {
      for (int64_t i = j * n + some.start; i < j * n + some.start + some.length; ++i) work(i);
    });
  }
};

template <class T, class I>
Iteration<T> iteration_of(DOD_ROZ_CGS_PARAMETERS(I, T)) {
  return {*n, *nrhs, r, x, q, p, v, shadow, reinterpret_cast<Scalars<T>*>(scalars), *nthreads};
}

// ---- The whole iteration

enum Outcome { kDiverges = -1, kStagnates = -2, kUsedUp = -3, kOtherLength = -4 };

// A line with the format (' cgs-iteration:',f3.0,e12.3).
void print_iteration(int64_t count, double measure) {
  // Takes the exponent from the rounded text: 9.996 becomes 1.00e+01, so power is 2 and 0.100E+02
  // is printed, where a logarithm would lead to 1.000E+01. NaN and infinity have no 'e' and keep
  // power 0.
  char text[32];
  std::snprintf(text, sizeof text, "%.2e", measure);
  const char* const power_text = std::strchr(text, 'e');
  const int power = power_text && measure != 0 ? std::atoi(power_text + 1) + 1 : 0;
  std::printf(" cgs-iteration:%2lld.%8.3fE%+03d\n", (long long)count, measure / std::pow(10, power),
              power);
}

template <class R, class I>
constexpr auto* kSolveWithFactor = dod_roz_sssslv_thr_zazive;
#define SOLVE_WITH_FACTOR(p, I, R) \
  template <>                      \
  constexpr auto* kSolveWithFactor<R, I> = dod_roz_##p##sssslv_thr_zazive;
DOD_ROZ_FOR_EACH_PRECISION(SOLVE_WITH_FACTOR)

template <class T, class I>
void solve_by_iteration(DOD_ROZ_CGS_SOLVE_PARAMETERS(I, Real<T>, T)) {
  using R = Real<T>;
  const int64_t rows = *n, sides = *nrhs, values = rows * sides, threads = I(params->num_threads);
  // The length must match exactly; otherwise x stays untouched. T is complex, so the five vectors
  // take 10 reals a value, and the scalars with at_first 15 a side.
  if (*work_length != 10 * values + 18 * sides + 4 * sides * threads) {
    *status = kOtherLength;
    params->cgs_failed = 1;
    params->solve_error = -2;
    return;
  }
  T *const r = reinterpret_cast<T*>(work), *const y = r + values, *const p = y + values,
           *const q = p + values, *const v = q + values;
  auto* const scalars = reinterpret_cast<Scalars<T>*>(v + values);
  R* const at_first = reinterpret_cast<R*>(scalars + sides);
  const auto squares = [&](const T* block, int64_t j) {
    return std::real(dot(rows, block + j * rows, block + j * rows));
  };
  // v = M^-1 op(A) block.
  const auto apply = [&](const T* block) {
    // The product goes to y first, so block may be v itself, as in the second call below.
    multiply_by_matrix<T, I>(I(params->transpose), rows, sides, I(params->mtype), false, ia, ja, a,
                             block, y, 1);
    // A copy, so that the changed modes and the solve's own error don't reach the caller's params.
    zazive_solve_params request = *params;
    request.scatter_mode = request.stage = 0;
    const int64_t no_window[61] = {};
    I flags[2];
    kSolveWithFactor<R, I>(nrhs, v, y, perm, nullptr, xsuper, xlindx, lindx, xlnz, lnz, xunz, unz,
                           row_supernode, ipiv, jpiv, &request, no_window, column, perm2, scale,
                           nullptr, flags, nullptr, nullptr, nullptr, nullptr);
    return request.solve_error == 0;
  };

  // x comes in as the first residual and leaves as the solution. As apply includes the solve with
  // the factor, that residual must have been through it, too.
  std::copy_n(x, values, r);
  std::fill_n(x, values, T(0));
  for (int64_t j = 0; j < sides; ++j) at_first[j] = squares(r, j);
  const Iteration<T> iteration{rows, sides, r, x, q, p, v, shadow, scalars, threads};
  iteration.begin();
  const R tolerance = R(real_params[12]);
  R least = R(1e30);
  bool could_solve = true;
  *status = kGoesOn;
  for (int64_t count = 1; *status == kGoesOn; ++count) {
    *iterations = I(count);
    *status = iteration.turn(count);
    if (*status != kGoesOn || !(could_solve = apply(p))) break;
    *status = iteration.step(count);
    if (*status != kGoesOn) break;

    R measure = 0;
    for (int64_t j = 0; j < sides; ++j) {
      // The length of the step relative to the first residual: squares of 0.01 and 4 give 0.05. A
      // column that was zero counts as 0 instead of 0 / 0.
      const R step = at_first[j] == 0 ? 0 : std::sqrt(squares(v, j) / at_first[j]);
      // NaN is let in and then stays, since nothing compares greater. It also fails the test
      // against tolerance, so it can't pass for convergence.
      if (step > measure || std::isnan(step)) measure = step;
    }
    if (I(params->cgs_messages) != 0) print_iteration(count, measure);
    // Tested before r is updated, which saves the last product and solve; r is then one step
    // behind x.
    if (measure < tolerance) {
      if (*copy_back != 0) std::copy_n(x, values, shadow);
      params->solve_error = 0;
      return;
    }
    if (!(could_solve = apply(v))) break;
    split(values, threads_for({.bytes = 3.0 * sizeof(T) * double(values)}, DOD_DOMAIN_ZAZIVE),
          [=](Slice some) {
            for (int64_t i = some.start; i < some.start + some.length; ++i) r[i] -= v[i];
          });
    // The smallest measure so far decides about stagnation: with a tolerance of 1e-6 it must have
    // come down to 1e-3 once cgs_patience iterations are done.
    least = std::min(least, measure);
    if (measure > R(I(params->cgs_bound))) {
      *status = kDiverges;
    } else if (count >= I(params->cgs_patience) && least > std::sqrt(tolerance)) {
      *status = kStagnates;
    } else if (count >= I(params->cgs_limit)) {
      *status = kUsedUp;
    }
  }
  // Success has returned above, so whatever leaves the loop is a failure. A failed solve leaves
  // status at kGoesOn and shows only as -3 here.
  params->cgs_failed = 1;
  params->solve_error = could_solve ? 0 : -3;
}

}  // namespace
}  // namespace dod::roz

// Only a blocks_by_rows of 1 means elements by rows within a block; other values mean by columns.
#define EXPORT(p, I, R, T)                                                                         \
  void dod_roz_##p##amuxy_zazive(const I* trans, const I* n, const I* nrhs, const I* mtype,        \
                                 const I* blocks_by_rows, const I* reserved6, const I* ia,         \
                                 const I* ja, const T* a, const T* x, T* y, const I* bs) {         \
    dod::roz::multiply_by_matrix<T, I>(*trans, *n, *nrhs, *mtype, *blocks_by_rows == 1, ia, ja, a, \
                                       x, y, *bs);                                                 \
  }
DOD_ROZ_FOR_EACH_VECTOR(EXPORT)
#undef EXPORT

#define VECTORS                                                                                   \
  nrhs, n, r, x, q, p, v, shadow, status, iteration, scalars, reserved12, reserved13, reserved14, \
      nthreads
#define EXPORT(p, I, R)                                                 \
  void dod_roz_##p##cgs_i(DOD_ROZ_CGS_PARAMETERS(I, R)) {               \
    dod::roz::iteration_of<R, I>(VECTORS).begin();                      \
    *status = *iteration = 0;                                           \
  }                                                                     \
  void dod_roz_##p##cgs_a(DOD_ROZ_CGS_PARAMETERS(I, R)) {               \
    *status = dod::roz::iteration_of<R, I>(VECTORS).turn(++*iteration); \
  }                                                                     \
  void dod_roz_##p##cgs_b(DOD_ROZ_CGS_PARAMETERS(I, R)) {               \
    *status = dod::roz::iteration_of<R, I>(VECTORS).step(*iteration);   \
  }
DOD_ROZ_FOR_EACH_PRECISION(EXPORT)
#undef EXPORT

#define SYSTEM                                                                                 \
  n, nrhs, a, ia, ja, shadow, x, perm, reserved9, xsuper, xlindx, lindx, xlnz, lnz, xunz, unz, \
      row_supernode, ipiv, jpiv, status, params, real_params, column, work, work_length,       \
      iterations, copy_back, perm2, scale, reserved30, reserved31, reserved32, reserved33,     \
      reserved34
#define EXPORT(p, I, R, T)                                                  \
  void dod_roz_##p##pre_cgs_zazive(DOD_ROZ_CGS_SOLVE_PARAMETERS(I, R, T)) { \
    dod::roz::solve_by_iteration<T, I>(SYSTEM);                             \
  }
DOD_ROZ_FOR_EACH_COMPLEX_VECTOR(EXPORT)
