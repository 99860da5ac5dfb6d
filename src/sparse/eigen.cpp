// Some eigenvalues of a symmetric matrix or a pair, and singular values of any matrix, for handles.
#include <dod/sparse_eigen.h>

#include "core/blas/openblas.hpp"
#include "src/sparse/eigen_operators.hpp"

namespace dod::sparse {
namespace {

// ---- The caller's parameters

enum Parameter {
  // The tolerance becomes 10^(1 - value), so 6 asks for 1e-5.
  kExactness = 1,
  // 1 rules out the second method, 0 leaves the choice to counts(), and another value demands it.
  kMethod = 2,
  // Zero or less selects the default sizes. A positive number replaces both of them.
  kBasis = 3,
  // Read and written: solve() replaces 0 by the default that it uses.
  kRestarts = 4,
  // With the first method, a value other than 0 delivers vectors, but only 1 also makes solve()
  // strict about stagnation.
  kVectors = 6,
  kAbsolute = 7,
  kChecks = 8,
  // Output only, and left alone when the second method runs.
  kCode = 9
};

// What the caller wants, and where it goes.
template <class T, class I>
struct Request {
  const char* which;
  I* params;
  I wanted;
  I* found;
  // The vectors may be null, and then none are copied. The other two arrays are required.
  T *values, *vectors, *residuals;
  double unit = 1;  // of the eigenvalues that are looked for

  // Any letter but L means the smallest ones, where it may be another than S.
  bool largest() const { return *which == 'L'; }
  bool is_relative() const { return params[kAbsolute] == 0; }
  bool has_known_end() const { return *which == 'S' || *which == 'L'; }

  // The null test has to come first, because has_known_end() reads the letter.
  Status check() const {
    if (!which) return kMissing;
    if (!has_known_end()) return kInvalid;
    return check_arrays();
  }
  // Doesn't judge the letter, since singular values accept others with the first method. The
  // vectors aren't required either.
  Status check_arrays() const {
    return which && params && found && values && residuals ? kDone : kMissing;
  }

  // Whether the second method is used. Left to itself, it takes both a large number and a large
  // share: 1000 wanted of 200,000 rows are just enough (0.005), while 999 never are.
  bool counts(int64_t rows) const {
    constexpr int64_t kMany = 1000;
    constexpr double kShare = 0.005;
    return params[kMethod] != 1 &&
           (params[kMethod] != 0 || (wanted >= kMany && double(wanted) / double(rows) >= kShare));
  }
};

// The size per wanted value drops at 200: 8 give 28, 199 give 408, but 200 give 200 + 100 + 20 =
// 320.
int64_t default_basis(int64_t wanted) {
  if (wanted <= 8) return 28;
  return wanted < 200 ? 2 * wanted + 10 : wanted + wanted / 2 + wanted / 10;
}
// Without restarts, fewer solves are enough.
int64_t default_closer_basis(int64_t wanted) { return wanted + wanted / 2 + 72; }

// Stagnant and blurred searches share a code, so a caller can't tell them apart.
constexpr int32_t code_of(Outcome outcome) {
  switch (outcome) {
    case Outcome::kConverged:
      return 0;
    case Outcome::kUnconverged:
      return -1;
    case Outcome::kInexact:
      return -2;
    case Outcome::kStagnant:
    case Outcome::kBlurred:
      return -4;
  }
  return 0;
}

// make() returns the operator, and rows is the number that chooses the method.
template <class T, class I, class Make>
Status solve(const Request<T, I>& request, int64_t rows, const Make& make) {
  // The array belongs to the caller, who sees what is written here.
  I* const params = request.params;
  // This rests on the rows passed in, which for singular values may differ from the operator's
  // order below.
  const bool counts = request.counts(rows);
  if (params[kRestarts] == 0) params[kRestarts] = counts ? 60 : 10000;

  // Called just once, because some callers move their matrices into the operator.
  auto a = make();
  // Asking for 10 values of a matrix of order 4 yields 4, and the caller learns that from found.
  const int64_t n = a->order(), count = std::min<int64_t>(request.wanted, n);
  // Callers have refused wanted < 1, so this is an empty matrix. It is a success without any
  // values.
  if (count == 0) {
    if (!counts) params[kCode] = 0;
    *request.found = 0;
    return kDone;
  }
  if (!dod_blas_provide_memory()) return kNoMemory;
  // With the second method a restart is a small part of what it was first meant to limit.
  constexpr int64_t kRestartsOfOne = 16, kMostRestarts = INT64_MAX / kRestartsOfOne;
  const int64_t own_basis = params[kBasis];
  const bool is_relative = request.is_relative();
  // The search sees scaled eigenvalues, and an absolute tolerance has to be scaled with them. With
  // a factor of 4 the unit is 1/16, so 1e-5 becomes 1.6e-4, and a residual of 1.6e-4 is reported
  // as 1e-5. Relative ones need no such change.
  const double unit = is_relative ? 1 : request.unit;
  // The restarts are capped before they are multiplied by 16, so that a huge number from the
  // caller can't overflow. The default of 60 becomes 960.
  const Search search{
      count,
      request.largest(),
      own_basis > 0 ? own_basis : default_basis(count),
      own_basis > 0 ? own_basis : default_closer_basis(count),
      std::min<int64_t>(params[kRestarts], kMostRestarts) * (counts ? kRestartsOfOne : 1),
      std::pow(10., 1. - double(params[kExactness])) / unit,
      is_relative,
      counts,
      params[kMethod] != 0};
  Eigenpairs<T> found;
  // An error status ends the call here. A search that merely fell short returns none, and tells so
  // by its outcome.
  if (const Status status = find_eigenpairs<T>(*a, search, found)) return status;

  // Where nobody checks, rounding errors may take away some digits, but not all.
  constexpr double kWorst = 0.1;
  const double worst = *std::max_element(found.residuals.begin(), found.residuals.end());
  const bool is_poor = is_relative && worst > kWorst;
  const bool checks = params[kVectors] == 1 || params[kChecks] == 1;
  Outcome outcome = found.outcome;
  // Stagnation counts as success if the caller asked for no checks and the residuals are
  // tolerable. An absolute residual is never called poor, for want of a scale to judge it by.
  if (outcome == Outcome::kStagnant && !checks && !is_poor) outcome = Outcome::kConverged;
  // The methods report differently. The first gives a code and still delivers what it has, even if
  // unconverged. The second has no code: it accepts stagnation unless the result is poor, and else
  // fails before the caller's results are touched.
  if (!counts) {
    params[kCode] = code_of(outcome);
  } else if (outcome != Outcome::kConverged && (outcome != Outcome::kStagnant || is_poor)) {
    return kFailed;
  }
  for (int64_t i = 0; i < count; ++i) {
    // These are still in the scaled unit. Only solve_singular() sets one, and it converts the
    // values itself.
    request.values[i] = T(found.values[i]);
    request.residuals[i] = T(found.residuals[i] * unit);
  }
  // The second method ignores the parameter and goes by the pointer alone. The array needs room
  // for n * count elements, with n the operator's order: for left singular vectors the rows of the
  // matrix, for right ones its columns.
  if (request.vectors && (counts || params[kVectors] != 0)) {
    Threaded<T>::copy(n * count, found.vectors.data(), 1, request.vectors, 1);
  }
  *request.found = I(count);
  return kDone;
}

// ---- What can be solved

template <class T, class I>
Status check_format(const Matrix<T, I>& a) {
  return a.format == Format::kCsr || a.format == Format::kBsr ? kDone : kUnsupported;
}

template <class T, class I>
Status check_storage(const Matrix<T, I>& a, const sparse_descr& descr) {
  if (!a.has_values()) return kFailed;
  // Blocks stored by columns are taken only with base 1, and blocks stored by rows only with
  // another base.
  if (a.format == Format::kBsr && a.blocks_by_columns != (a.base == 1)) return kUnsupported;
  // By whole blocks, triangles and diagonals aren't those of the elements.
  if (a.format == Format::kBsr && descr.type >= DOD_SPARSE_BLOCK_TRIANGULAR) return kUnsupported;
  return is_valid(descr) ? kDone : kInvalid;
}

template <class T, class I>
Status check_symmetric(const Matrix<T, I>& a, const sparse_descr& descr) {
  if (const Status status = check_format(a)) return status;
  if (a.rows != a.columns) return kInvalid;
  if (const Status status = check_storage(a, descr)) return status;
  // Relies on the order of the enumerators, as does the test for triangular types in
  // check_storage().
  return descr.type <= DOD_SPARSE_HERMITIAN ? kDone : kUnsupported;
}

template <class T, class I>
Status check_pair(const Matrix<T, I>& a, const sparse_descr& descr_a, const Matrix<T, I>& b,
                  const sparse_descr& descr_b) {
  if (check_format(a) || a.format != b.format) return kUnsupported;
  if (a.rows != a.columns || b.rows != b.columns || a.rows != b.rows) return kInvalid;
  if (a.block_size != b.block_size) return kInvalid;
  // For general matrices fill and diag are ignored later, so they may differ.
  const bool alike = descr_a.type == DOD_SPARSE_GENERAL ||
                     (descr_a.fill == descr_b.fill && descr_a.diag == descr_b.diag);
  if (descr_a.type != descr_b.type || !alike) return kUnsupported;
  if (const Status status = check_symmetric(a, descr_a)) return status;
  if (const Status status = check_symmetric(b, descr_b)) return status;
  return a.base == b.base ? kDone : kUnsupported;
}

// ---- The three problems

// What counts is the upper triangle, unless the lower one is named.
template <class T, class I>
Matrix<T, I> symmetric_rows(const Matrix<T, I>& a, const sparse_descr& descr) {
  // The lower triangle isn't consulted, so a matrix that isn't symmetric gets no error, but the
  // eigenvalues of its mirrored upper half.
  if (descr.type == DOD_SPARSE_GENERAL) return symmetric_rows(a, Part::kUpper);
  return symmetric_rows(a, descr.fill == DOD_SPARSE_LOWER ? Part::kLower : Part::kUpper,
                        descr.diag == DOD_SPARSE_UNIT ? Diagonal::kUnit : Diagonal::kStored);
}

template <class T, class I>
Status solve_symmetric(const Request<T, I>& request, const Matrix<T, I>& a,
                       const sparse_descr& descr) {
  if (const Status status = check_symmetric(a, descr)) return status;
  if (request.wanted < 1) return kInvalid;
  // Rows are counted in blocks, so 100 rows of blocks of size 3 are 300 here.
  return solve(request, a.rows * a.block_size,
               [&] { return std::make_unique<SymmetricMatrix<T, I>>(symmetric_rows(a, descr)); });
}

template <class T, class I>
Status solve_pair(const Request<T, I>& request, const Matrix<T, I>& a, const sparse_descr& descr_a,
                  const Matrix<T, I>& b, const sparse_descr& descr_b) {
  if (const Status status = check_pair(a, descr_a, b, descr_b)) return status;
  if (request.wanted < 1) return kInvalid;
  // Built before solve(), so that a B that isn't positive definite is reported before any
  // parameter is changed.
  auto pair =
      std::make_unique<Pencil<T, I>>(symmetric_rows(a, descr_a), symmetric_rows(b, descr_b));
  // An empty pair skips this, as the cost of a product is divided by the order. solve() then
  // reports that nothing was found.
  if (a.rows > 0) {
    const Status status =
        request.largest() ? pair->factorize() : pair->factorize_closely(request.is_relative());
    if (status) return status;
  }
  // Gives the pair away, so this can't be called twice.
  return solve(request, a.rows * a.block_size, [&] { return std::move(pair); });
}

// The power of 2 that brings a matrix near 1. Without it, squares could be too large or too small
// for their type.
template <class T, class I>
T balancing_factor(const Matrix<T, I>& a) {
  const T norm = EigenRoutines<T>::norm(a.entries(), a.values);
  // Zero, infinite and NaN norms leave the matrix as it is.
  if (!(norm > 0 && std::isfinite(norm))) return 1;
  // A norm of 1000 has the exponent 9, so the factor is 2^-9 and the norm becomes about 1.95. The
  // limit keeps the factor finite for tiny norms: in float it is 2^127 at most.
  return std::ldexp(T(1), std::min(-std::ilogb(norm), std::numeric_limits<T>::max_exponent - 1));
}

// Takes the request by value, because the unit is set in this copy.
template <class T, class I>
Status solve_singular(Request<T, I> request, bool left, const Matrix<T, I>& a,
                      const sparse_descr& descr) {
  if (const Status status = check_format(a)) return status;
  if (const Status status = check_storage(a, descr)) return status;
  if (request.wanted < 1) return kInvalid;
  const int64_t rows = a.rows * a.block_size;
  // Without a known end the first method looks for the smallest values, but the second one
  // refuses.
  if (!request.has_known_end() && request.counts(rows)) return kFailed;
  const Meaning meaning = meaning_of(descr);
  const bool is_mirrored = mirrors(use_of<T>(a.format, Operation::kPlain, meaning).variant);
  if (is_mirrored && a.rows != a.columns) return kInvalid;
  Matrix<T, I> operand = rows_of_operand(a, Operation::kPlain, meaning);
  Matrix<T, I> transposed = need(transpose(operand));
  // Squared multiplies its second matrix by its first. Swapped, they give A A^T, whose
  // eigenvectors are the left singular vectors.
  if (left) std::swap(operand, transposed);
  const T factor = balancing_factor(operand);
  // Both need the same factor, or they would no longer be each other's transposes.
  for (const Matrix<T, I>* made : {&operand, &transposed}) {
    Threaded<T>::scal(made->entries(), factor, made->values, 1);
  }
  request.unit = 1 / (double(factor) * double(factor));
  const Status status = solve(request, rows, [&] {
    return std::make_unique<Squared<T, I>>(std::move(operand), std::move(transposed));
  });
  // On failure found may not be set, so the loop below must not run.
  if (status) return status;
  // Rounding can push the square of a zero just below 0, hence the max. A singular value of 0.3
  // with a factor of 4 is found as 1.44, and 1.2 / 4 gives it back. The residuals stay those of
  // the squares.
  for (I i = 0; i < *request.found; ++i) {
    request.values[i] = std::sqrt(std::max(request.values[i], T(0))) / factor;
  }
  return kDone;
}

}  // namespace
}  // namespace dod::sparse

// Arguments are checked before a handle is opened. For singular values only the array of the
// chosen side is passed on, and the other is never written. The letter is left to
// solve_singular(), which knows whether it matters.
#define EXPORT(w, I, p, T)                                                                         \
  int32_t dod_sparse_##p##_ev_##w(const char* which, I* params, const sparse_handle* a,            \
                                  sparse_descr descr, I wanted, I* found, T* e, T* x,              \
                                  T* residuals) {                                                  \
    using namespace dod::sparse;                                                                   \
    const Request<T, I> request{which, params, wanted, found, e, x, residuals};                    \
    if (const Status status = request.check()) return status;                                      \
    return with_handle<T, I>(                                                                      \
        a, [&](const auto& handle) { return solve_symmetric(request, handle.matrix, descr); });    \
  }                                                                                                \
  int32_t dod_sparse_##p##_gv_##w(const char* which, I* params, const sparse_handle* a,            \
                                  sparse_descr descr_a, const sparse_handle* b,                    \
                                  sparse_descr descr_b, I wanted, I* found, T* e, T* x,            \
                                  T* residuals) {                                                  \
    using namespace dod::sparse;                                                                   \
    const Request<T, I> request{which, params, wanted, found, e, x, residuals};                    \
    if (const Status status = request.check()) return status;                                      \
    return with_handle<T, I>(a, [&](const auto& first) {                                           \
      return with_handle<T, I>(b, [&](const auto& second) {                                        \
        return solve_pair(request, first.matrix, descr_a, second.matrix, descr_b);                 \
      });                                                                                          \
    });                                                                                            \
  }                                                                                                \
  int32_t dod_sparse_##p##_svd_##w(const char* which, const char* side, I* params,                 \
                                   const sparse_handle* a, sparse_descr descr, I wanted, I* found, \
                                   T* e, T* xl, T* xr, T* residuals) {                             \
    using namespace dod::sparse;                                                                   \
    if (!side) return kMissing;                                                                    \
    if (*side != 'L' && *side != 'R') return kInvalid;                                             \
    const bool left = *side == 'L';                                                                \
    const Request<T, I> request{which, params, wanted, found, e, left ? xl : xr, residuals};       \
    if (const Status status = request.check_arrays()) return status;                               \
    return with_handle<T, I>(a, [&](const auto& handle) {                                          \
      return solve_singular(request, left, handle.matrix, descr);                                  \
    });                                                                                            \
  }
#define EXPORT_REAL(w, I) EXPORT(w, I, s, float) EXPORT(w, I, d, double)
DOD_FOR_EACH_INDEX(EXPORT_REAL)
