// Solves with CSR and CSC matrices: for a chosen X and B = op(A) X from the triplets they return X.
#include <dlfcn.h>
#include <dod/serv.h>
#include <dod/spblas.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <functional>
#include <mutex>
#include <set>

#include "core/spblas/csr.hpp"
#include "tests/kit/guarded.hpp"
#include "tests/spblas/matrix.hpp"

namespace {

std::mutex solvers_lock;
std::set<pid_t> solvers;  // threads that have called the kernel below

}  // namespace

void dod::dod_spblas_dcsr_solve(const Csr<double, int64_t>& a, const Variant& variant,
                                const Dense<double>& x) {
  static const auto real =
      reinterpret_cast<decltype(&dod_spblas_dcsr_solve)>(dlsym(RTLD_NEXT, "dod_spblas_dcsr_solve"));
  {
    std::lock_guard guard(solvers_lock);
    solvers.insert(gettid());
  }
  real(a, variant, x);
}

namespace {

using namespace test;

template <class T, class I>
struct Routines {
  static constexpr auto csrsv = DOD_SPBLAS_ROUTINE(T, I, csrsv);
  static constexpr auto cscsv = DOD_SPBLAS_ROUTINE(T, I, cscsv);
  static constexpr auto csrsm = DOD_SPBLAS_ROUTINE(T, I, csrsm);
  static constexpr auto cscsm = DOD_SPBLAS_ROUTINE(T, I, cscsm);
  static constexpr auto trsv = DOD_SPBLAS_BY_BASE(T, I, csrtrsv);
};

// What to ask for, and the letters that say what it means.
struct Case {
  Letters given, meaning;
};

std::vector<Case> cases() {
  std::vector<Case> all;
  for (char transa : {'N', 'T', 'C'}) {
    for (char base : {'F', 'C'}) {
      for (std::string form : {"TLN", "TUN", "TLU", "TUU", "DLN", "DUU"}) {
        all.push_back({{transa, form + base}, {transa, form}});
      }
    }
  }
  // Letters that no solve knows.
  all.push_back({{'x', "gxnx"}, {'C', "DUN"}});
  all.push_back({{'x', "txxc"}, {'C', "TUU"}});
  return all;
}

template <class K>
class CsrSolve : public testing::Test {};
TYPED_TEST_SUITE(CsrSolve, Kinds);

TYPED_TEST(CsrSolve, ReturnsWhatTheProductWasMadeOf) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const I m = 150;
  const T alpha = random_vector<T>(1, 5)[0], untouched = 77;
  const auto stored = solvable_triplets<T>(m);
  dod_serv_set_dynamic(0);
  for (const Case& some : cases()) {
    const Letters& letters = some.given;
    const auto op = operand(stored, some.meaning);
    const bool zero_based = std::toupper(letters.matdescra[3]) == 'C';
    for (const I n : {1, 3, 37}) {
      const auto x = random_vector<T>(m * n, 3);
      const auto b = plain_product(op, n, T(1), x, T(), x);
      Vector<T> expected = x;
      for (T& element : expected) element *= alpha;
      for (bool by_columns : {false, true}) {
        // Row pointers of some rows of a larger matrix, with gaps between them. They count from the
        // base in real solves, from the first row in complex ones.
        const int64_t before = 5, skipped = dod::kParts<T> == 1 ? 0 : before;
        const Compressed<T, I> a(stored, by_columns, !zero_based, before, 2);
        const T* const val = a.val.data() + skipped;
        const I* const indx = a.indx.data() + skipped;
        const auto check = [&](const Vector<T>& result, const Vector<T>& wanted) {
          ASSERT_LE(max_difference(result, wanted), 4 * tolerance<T>(m))
              << letters.transa << letters.matdescra << (by_columns ? " csc" : " csr") << " n "
              << n;
        };
        if (n == 1) {
          Vector<T> y(m, T(NAN));
          const auto run = by_columns ? Routines<T, I>::cscsv : Routines<T, I>::csrsv;
          run(&letters.transa, &m, &alpha, letters.matdescra.data(), val, indx, a.pntrb.data(),
              a.ends(), b.data(), y.data());
          check(y, expected);
        }
        const auto run = by_columns ? Routines<T, I>::cscsm : Routines<T, I>::csrsm;
        for (int threads : {1, 4}) {
          dod_serv_set_num_threads(threads);
          const I ld = (zero_based ? n : m) + 2;
          // In place.
          auto c = laid_out(b, m, n, zero_based, ld, untouched);
          run(&letters.transa, &m, &n, &alpha, letters.matdescra.data(), val, indx, a.pntrb.data(),
              a.ends(), c.data(), &ld, c.data(), &ld);
          check(c, laid_out(expected, m, n, zero_based, ld, untouched));
        }
      }
    }
  }
}

TYPED_TEST(CsrSolve, TakesATriangleWithoutDescriptor) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const I m = 100;
  const auto stored = solvable_triplets<T>(m);
  const auto x = random_vector<T>(m);
  for (int base : {0, 1}) {
    const Compressed<T, I> a(stored, false, base);
    const auto val = guarded(a.val);
    const auto indx = guarded(a.indx);
    for (const char transa : {'N', 'T', 'C'}) {
      for (const char* triangle : {"LN", "UN", "LU", "UU"}) {
        const auto b = plain_product(operand(stored, {transa, std::string("T") + triangle}), 1,
                                     T(1), x, T(), x);
        Vector<T> y(m, T(NAN));
        Routines<T, I>::trsv[base](&triangle[0], &transa, &triangle[1], &m, val.data(),
                                   a.pntrb.data(), indx.data(), b.data(), y.data());
        EXPECT_LE(max_difference(y, x), 4 * tolerance<T>(m)) << transa << triangle << base;
      }
    }
  }
}

// x / d where d^2, or 1 / d, is no longer a number of the type.
TYPED_TEST(CsrSolve, DividesByTinyAndHugeElements) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using R = Real<T>;
  const I one = 1, two = 2;
  const T alpha = 1;
  const R least = std::numeric_limits<R>::min(), most = std::numeric_limits<R>::max();
  for (const R size : {least / 64, least, R(1), most / 4}) {
    const T d = random_vector<T>(1, 2)[0] * size, x = T(size) * R(0.5);
    const T expected = T(widen(x) / widen(d));
    T y{};
    Routines<T, I>::csrsv("N", &one, &alpha, "DLNF", &d, &one, &one, &two, &x, &y);
    EXPECT_LE(std::abs(y / expected - T(1)), tolerance<T>()) << d;
  }
}

// With alpha 0 no format needs a matrix or a right-hand side.
TEST(SparseSolve, GivesZeroForZero) {
  const int64_t m = 3, n = 2, size = 1, none = 0;
  const double zero = 0;
  const double* const absent = nullptr;
  const int64_t* const nowhere = nullptr;
  const struct {
    const char* name;
    std::function<void(const char* matdescra, double* y)> solve;
  } solves[] = {{"csrsm",
                 [&](const char* matdescra, double* y) {
                   dod_spblas_dod_dcsrsm("N", &m, &n, &zero, matdescra, absent, nowhere, nowhere,
                                         nowhere, absent, &m, y, &m);
                 }},
                {"cscsm",
                 [&](const char* matdescra, double* y) {
                   dod_spblas_dod_dcscsm("N", &m, &n, &zero, matdescra, absent, nowhere, nowhere,
                                         nowhere, absent, &m, y, &m);
                 }},
                {"bsrsm",
                 [&](const char* matdescra, double* y) {
                   dod_spblas_dod_dbsrsm("N", &m, &n, &size, &zero, matdescra, absent, nowhere,
                                         nowhere, nowhere, absent, &m, y, &m);
                 }},
                {"coosm",
                 [&](const char* matdescra, double* y) {
                   dod_spblas_dod_dcoosm("N", &m, &n, &zero, matdescra, absent, nowhere, nowhere,
                                         &none, absent, &m, y, &m);
                 }},
                {"diasm",
                 [&](const char* matdescra, double* y) {
                   dod_spblas_dod_ddiasm("N", &m, &n, &zero, matdescra, absent, &m, nowhere, &none,
                                         absent, &m, y, &m);
                 }},
                {"skysm", [&](const char* matdescra, double* y) {
                   dod_spblas_dod_dskysm("N", &m, &n, &zero, matdescra, absent, nowhere, absent, &m,
                                         y, &m);
                 }}};
  for (const auto& [name, solve] : solves) {
    for (const char* matdescra : {"TLNF", "DUNF"}) {
      std::vector<double> y(m * n, NAN);
      solve(matdescra, y.data());
      EXPECT_EQ(y, std::vector<double>(m * n)) << name << " " << matdescra;
    }
  }
}

// Nor does it without right-hand sides, like the products.
TEST(SparseSolve, ReadsNothingForNoColumns) {
  using T = dod_complex_double;
  const int64_t m = 3, size = 2, none = 0;
  const T one = 1;
  const T* const absent = nullptr;
  const int64_t* const nowhere = nullptr;
  T* const y = nullptr;
  for (const char* matdescra : {"TLNF", "DUNF"}) {
    dod_spblas_dod_zcsrmm("N", &m, &none, &m, &one, matdescra, absent, nowhere, nowhere, nowhere,
                          absent, &m, &one, y, &m);
    dod_spblas_dod_zbsrmm("N", &m, &none, &m, &size, &one, matdescra, absent, nowhere, nowhere,
                          nowhere, absent, &m, &one, y, &m);
    dod_spblas_dod_zcsrsm("N", &m, &none, &one, matdescra, absent, nowhere, nowhere, nowhere,
                          absent, &m, y, &m);
    dod_spblas_dod_zbsrsm("N", &m, &none, &size, &one, matdescra, absent, nowhere, nowhere, nowhere,
                          absent, &m, y, &m);
    dod_spblas_dod_zdiasm("N", &m, &none, &one, matdescra, absent, &m, nowhere, &size, absent, &m,
                          y, &m);
  }
}

// [d 0; 1 d] and [d 1; 0 d] times whole numbers, in every format.
TEST(SparseSolve, KeepsExactQuotients) {
  const int64_t m = 2, blocks = 1, one_based[] = {1, 2}, rows[] = {1, 2, 2}, columns[] = {1, 1, 2},
                pointers[] = {1, 2, 4}, entries = 3, distances[] = {0, -1};
  const double one = 1;
  for (double d = 1; d < 500; ++d) {
    const double val[] = {d, 1, d}, block[] = {d, 1, 0, d}, diagonals[] = {d, d, 0, 1};
    const struct {
      const char* name;
      std::function<void(const char* transa, const double* b, double* x)> solve;
    } solves[] = {
        {"csrsv",
         [&](const char* transa, const double* b, double* x) {
           dod_spblas_dod_dcsrsv(transa, &m, &one, "TLNF", val, columns, pointers, pointers + 1, b,
                                 x);
         }},
        {"bsrsv",
         [&](const char* transa, const double* b, double* x) {
           dod_spblas_dod_dbsrsv(transa, &blocks, &m, &one, "TLNF", block, one_based, one_based,
                                 one_based + 1, b, x);
         }},
        {"coosv",
         [&](const char* transa, const double* b, double* x) {
           dod_spblas_dod_dcoosv(transa, &m, &one, "TLNF", val, rows, columns, &entries, b, x);
         }},
        {"diasv",
         [&](const char* transa, const double* b, double* x) {
           dod_spblas_dod_ddiasv(transa, &m, &one, "TLNF", diagonals, &m, distances, &m, b, x);
         }},
        {"skysv", [&](const char* transa, const double* b, double* x) {
           dod_spblas_dod_dskysv(transa, &m, &one, "TLNF", val, pointers, b, x);
         }}};
    const std::vector<double> expected{7, 49};
    const double lower[] = {7 * d, 7 + 49 * d}, upper[] = {7 * d + 49, 49 * d};
    for (const auto& [name, solve] : solves) {
      for (const char* transa : {"N", "T"}) {
        std::vector<double> x(m);
        solve(transa, *transa == 'N' ? lower : upper, x.data());
        ASSERT_EQ(x, expected) << name << " " << transa << " " << d;
      }
    }
  }
}

// Neither reads the matrix.
TEST(CsrSolve, ScalesForIdentity) {
  const int64_t m = 3;
  const double x[] = {1, 2, 3}, two = 2;
  std::vector<double> y(m);
  dod_spblas_dod_dcsrsv("N", &m, &two, "DLUF", nullptr, nullptr, nullptr, nullptr, x, y.data());
  EXPECT_EQ(y, (std::vector<double>{2, 4, 6}));
  const int64_t pointers[] = {1, 1, 1, 1};  // a triangle without diagonal
  dod_spblas_dod_dcsrsv("N", &m, &two, "TLNF", nullptr, nullptr, pointers, pointers + 1, x,
                        y.data());
  for (double element : y) EXPECT_FALSE(std::isfinite(element));
}

TEST(CsrSolve, SharesTheRightHandSides) {
  const int64_t m = 200, n = 64;
  const double one = 1;
  const auto stored = solvable_triplets<double>(m);
  const Compressed<double, int64_t> a(stored, false, 1);
  const auto b = random_vector<double>(m * n);
  std::vector<double> c(m * n);
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(4);
  solvers.clear();
  dod_spblas_dod_dcsrsm("N", &m, &n, &one, "TLNF", a.val.data(), a.indx.data(), a.pntrb.data(),
                        a.ends(), b.data(), &m, c.data(), &m);
  EXPECT_EQ(solvers.size(), 4);
}

}  // namespace
