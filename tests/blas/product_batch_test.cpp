// Products, solves and rank-k updates of many matrices in one call: each problem is done once with
// its group's parameters, whatever its size, on any team, and also when there is no memory.
#include <dlfcn.h>
#include <dod/blas.h>
#include <gtest/gtest.h>

#include <string>

#include "core/blas/small_gemm.hpp"
#include "core/blas/small_triangles.hpp"
#include "tests/kit/gemm.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

// Checks the batched routines against plain_gemm. Tables of groups become Problems, which hold the
// parameters by group and the matrices by problem, with the results expected. A small lambda fits
// each routine to the call(narrow, a, b, c) that Problems::run makes on a copy of C, so one set of
// problems serves many runs. The fixture repeats these runs over team sizes, code paths and
// failing allocations. Strided calls are compared with grouped ones instead, and the kernels
// counted here show whether a team shared the work.
DOD_COUNT_KERNEL(dod_blas_xdgemm_small, "dgemm_small",
                 (const dod::SmallProducts<double>* all, int64_t first, int64_t count),
                 (all, first, count))
DOD_COUNT_KERNEL(dod_blas_xdtrsm_small, "dtrsm_small",
                 (const dod::SmallTriangles<double>* all, int64_t first, int64_t count),
                 (all, first, count))

namespace {

using namespace test;

template <class T>
struct Batch {
  static constexpr auto* gemm = DOD_ROUTINE(T, dod_blas_, gemm_batch);
  static constexpr auto* trsm = DOD_ROUTINE(T, dod_blas_, trsm_batch);
  static constexpr auto* syrk = DOD_ROUTINE(T, dod_blas_, syrk_batch);
  static constexpr auto* gemm_strided = DOD_ROUTINE(T, dod_blas_, gemm_batch_strided);
  static constexpr auto* trsm_strided = DOD_ROUTINE(T, dod_blas_, trsm_batch_strided);
  static constexpr auto* syrk_strided = DOD_ROUTINE(T, dod_blas_, syrk_batch_strided);
};

// An integer of every group, as a call of either width wants it.
struct Ints {
  std::vector<int32_t> narrow;
  std::vector<int64_t> wide;

  // Both arrays are filled, so the same problems can be run with either width. The value must fit
  // in 32 bits, since the narrow copy is a plain cast.
  void push_back(int64_t value) {
    narrow.push_back(int32_t(value));
    wide.push_back(value);
  }
  // The pointer has no type because the routines learn the width from their last argument. It
  // points into the vector, so nothing may be pushed while a call uses it.
  const void* as(bool is_narrow) const {
    return is_narrow ? static_cast<const void*>(narrow.data()) : wide.data();
  }
};

// One row of a test table. The letters stand in the order in which the routine takes them. A size
// of 0 or less makes no problem, but the group still has its place in every parameter array.
struct Group {
  int size;
  std::string letters;
  int m, n, k;
  int alpha, beta;
};

// The groups' parameters, and the matrices of all problems with the results that they must have.
template <class T>
struct Problems {
  // Holds one string for each option, with one character for each group: groups "NN" and "TN" give
  // letters[0] = "NT" and letters[1] = "NN".
  std::string letters[4];
  Ints count, sizes, m, n, k, lda, ldb, ldc;
  Vector<T> alpha, beta;
  std::vector<Vector<T>> a, b, c, expected;
  // The largest difference allowed, by problem like c and expected, not by group.
  std::vector<double> limits;

  // add(group) makes a problem, and returns its leading dimensions.
  template <class Add>
  Problems(const std::vector<Group>& groups, Add add) {
    count.push_back(int64_t(groups.size()));
    for (const Group& g : groups) {
      for (size_t i = 0; i < g.letters.size(); ++i) letters[i] += g.letters[i];
      sizes.push_back(g.size);
      m.push_back(g.m);
      n.push_back(g.n);
      k.push_back(g.k);
      alpha.push_back(T(g.alpha));
      beta.push_back(T(g.beta));
      // A group without problems keeps zeros here, so {-2, "NN", 9, 9, 9, 1, 1} hands over leading
      // dimensions smaller than its m. The routine has to skip the group rather than object to it.
      std::array<int64_t, 3> ld = {};
      // All problems of a group have the same shape, so the dimensions returned last hold for each
      // of them. The matrices are appended group after group, which is the order in which the
      // routines walk the addresses.
      for (int i = 0; i < g.size; ++i) ld = add(*this, g);
      lda.push_back(ld[0]);
      ldb.push_back(ld[1]);
      ldc.push_back(ld[2]);
    }
  }

  static std::vector<T*> addresses(std::vector<Vector<T>>& matrices) {
    std::vector<T*> all;
    for (auto& matrix : matrices) all.push_back(matrix.data());
    return all;
  }

  // call(narrow, a, b, c) runs the routine on the addresses of all matrices.
  template <class Call>
  std::vector<Vector<T>> run(bool narrow, Call call) {
    // The routine writes to a copy, so c keeps its starting values for the next run.
    auto results = c;
    // The temporary address arrays live until the end of this statement, thus for the whole call.
    // An operand that add never filled, such as b for a rank update, gives an empty array.
    call(narrow, addresses(a).data(), addresses(b).data(), addresses(results).data());
    return results;
  }
  template <class Call>
  void check(bool narrow, const std::string& where, Call call) {
    const auto results = run(narrow, call);
    for (size_t i = 0; i < c.size(); ++i) {
      EXPECT_LE(max_difference(results[i], expected[i]), limits[i]) << "problem " << i << where;
    }
  }

  // Must be called once for each problem, so that c, expected and limits keep the same index.
  void add_result(Vector<T> before, Vector<T> after, double limit) {
    c.push_back(std::move(before));
    expected.push_back(std::move(after));
    limits.push_back(limit);
  }
  // Seeds lie three apart: the first problem uses 1 and 2, the second 4 and 5. Read it before the
  // problem's A is appended, because afterwards it belongs to the next problem.
  uint64_t seed() const { return 3 * a.size() + 1; }
};

template <class T>
class ProductBatchTest : public ThreadedTest {
 protected:
  // With both widths, on teams of all sizes and on each processor, within another team, and with
  // each allocation failing in turn.
  template <class Call>
  void check_everywhere(Problems<T>& problems, Call call) {
    for (int threads : {1, 3, 8}) {
      dod_serv_set_num_threads(threads);
      for (bool narrow : {false, true}) {
        problems.check(narrow, ", threads " + std::to_string(threads), call);
      }
    }
    // One thread is enough here, as these runs are about the kernels of each code path.
    dod_serv_set_num_threads(1);
    for (int32_t path : {dod::kBaseline, dod::kAvx2}) {
      this->pretend(path);
      problems.check(false, ", code path " + std::to_string(path), call);
    }
    this->pretend(dod::kAvx512);
    dod_serv_set_num_threads(8);
#pragma omp parallel num_threads(2)
#pragma omp single
    // One thread of the outer team makes the call while the other waits at the end of the single
    // block, so the routine starts inside an active parallel region.
    problems.check(false, " within a team", call);
    bool failed = true;
    // The loop ends with the first run that never reaches its nth allocation. If a call allocates
    // twice, runs 1 and 2 lose one allocation each and run 3 is complete. Results must be right in
    // all of them.
    for (int nth = 1; failed; ++nth) {
      const FailingAllocation failing(nth);
      problems.check(true, ", without allocation " + std::to_string(nth), call);
      failed = failing.failed();
    }
  }

  // Strictly reproducible results are the same on any team.
  template <class Call>
  void check_strict(Problems<T>& problems, Call call) {
    dod::processor_profile().mode = dod::kBranchAuto | dod::kStrict;
    dod_serv_set_num_threads(1);
    // The reference is the run on one thread and not expected, which differs from it by rounding.
    const auto alone = problems.run(false, call);
    for (int threads : {3, 8}) {
      dod_serv_set_num_threads(threads);
      const auto shared = problems.run(false, call);
      for (size_t i = 0; i < alone.size(); ++i) {
        // The difference must be exactly 0 here; the limits of the problems do not apply.
        EXPECT_EQ(max_difference(shared[i], alone[i]), 0) << "problem " << i << " on " << threads;
      }
    }
  }
};
TYPED_TEST_SUITE(ProductBatchTest, Precisions);

template <class T>
Problems<T> products(const std::vector<Group>& groups) {
  return Problems<T>(groups, [](Problems<T>& all, const Group& g) {
    GemmData<T> data(g.letters[0], g.letters[1], g.m, g.n, g.k, T(g.beta));
    // The operands are drawn again from the problem's own seeds, so that problems of one group
    // differ and mixing up two of them shows.
    data.a = random_vector<T>(data.a.size(), all.seed());
    data.b = random_vector<T>(data.b.size(), all.seed() + 1);
    // With alpha 0, as in {2, "NN", 6, 5, 3, 0, 3}, A must have no effect on C. The NaN exposes a
    // routine that multiplies by 0 instead of leaving the product out.
    if (g.alpha == 0) data.a[0] = std::numeric_limits<Real<T>>::quiet_NaN();
    // Starts as a copy of C because the product is added to beta times the old values.
    auto expected = data.c;
    plain_gemm(data.transa, data.transb, data.m, data.n, data.k, T(g.alpha), data.a, data.lda,
               data.b, data.ldb, data.beta, expected, data.ldc);
    all.a.push_back(data.a);
    all.b.push_back(data.b);
    all.add_result(data.c, expected, 4 * tolerance<T>(g.k));
    return std::array<int64_t, 3>{data.lda, data.ldb, data.ldc};
  });
}

// Small ones, large ones, vectors, and such that only scale C.
const std::vector<Group> kProducts = {
    {5, "NN", 4, 4, 4, 2, 1},      {-2, "NN", 9, 9, 9, 1, 1},    {3, "TN", 7, 3, 5, 1, 0},
    {0, "NN", 300, 300, 1, 1, 1},  {2, "NC", 17, 9, 30, -1, 1},  {3, "ct", 64, 50, 33, 1, -1},
    {2, "NT", 70, 90, 65, 2, 1},   {1, "TT", 1, 200, 150, 1, 1}, {2, "NN", 300, 1, 40, 1, 2},
    {2, "NN", 6, 5, 0, 1, 3},      {2, "NN", 6, 5, 3, 0, 3},     {2, "NN", 0, 5, 3, 1, 3},
    {1, "TN", 100, 110, 120, 1, 0}};

template <class T, class Routine>
auto gemm_call(const Problems<T>& p, Routine* routine) {
  // The lambda refers to p, so the problems must outlive it. The widths are chosen anew at each
  // call, through narrow.
  return [&p, routine](bool narrow, auto a, auto b, auto c) {
    routine(p.letters[0].data(), p.letters[1].data(), p.m.as(narrow), p.n.as(narrow),
            p.k.as(narrow), p.alpha.data(), a, p.lda.as(narrow), b, p.ldb.as(narrow), p.beta.data(),
            c, p.ldc.as(narrow), p.count.as(narrow), p.sizes.as(narrow), narrow);
  };
}

TYPED_TEST(ProductBatchTest, Products) {
  auto problems = products<TypeParam>(kProducts);
  const auto gemm = gemm_call(problems, Batch<TypeParam>::gemm);
  this->check_everywhere(problems, gemm);
  this->check_strict(problems, gemm);
  if constexpr (is_complex<TypeParam>) {
    // The lambda is called on the spot; if constexpr inside it picks the routine of the right
    // type, since the two have different signatures.
    constexpr auto three = [] {
      if constexpr (std::is_same_v<TypeParam, dod_complex_float>) {
        return dod_blas_cgemm3m_batch;
      } else {
        return dod_blas_zgemm3m_batch;
      }
    }();
    this->check_everywhere(problems, gemm_call(problems, three));
    this->pretend(dod::kAvx2);  // newer processors have no use for three products
    this->check_strict(problems, gemm_call(problems, three));
  }
}

// Every size of a register tile, and what is left beside it.
TYPED_TEST(ProductBatchTest, SmallProductsOfEveryShape) {
  std::vector<Group> groups;
  for (const char* letters : {"NN", "TN", "CC"}) {
    for (int m : {1, 2, 3, 4, 5, 8, 12, 16, 23, 49}) {
      // The depth follows from the shape and runs from 1 to 11: m = 4 and n = 7 give 11 % 11 + 1 =
      // 1, while m = 23 and n = 13 give 36 % 11 + 1 = 4.
      for (int n : {1, 2, 3, 7, 8, 13})
        groups.push_back({2, letters, m, n, (m + n) % 11 + 1, 2, 1});
    }
  }
  auto problems = products<TypeParam>(groups);
  for (int32_t path : {dod::kBaseline, dod::kAvx2, dod::kAvx512}) {
    this->pretend(path);
    problems.check(false, ", code path " + std::to_string(path),
                   gemm_call(problems, Batch<TypeParam>::gemm));
  }
}

TYPED_TEST(ProductBatchTest, RankUpdates) {
  using T = TypeParam;
  // Only n and k reach the routine; m repeats n. Letters come in both cases on purpose, and the
  // group of size -1 must be skipped.
  const std::vector<Group> groups = {
      {4, "UN", 4, 4, 6, 2, 1},    {3, "lN", 9, 9, 3, 1, 0},       {-1, "LN", 5, 5, 5, 1, 1},
      {2, "uT", 30, 30, 64, 1, 1}, {2, "LT", 64, 64, 20, -1, 2},   {3, "UT", 100, 100, 40, 1, 1},
      {2, "LN", 7, 7, 0, 1, 2},    {1, "LN", 130, 130, 120, 1, 1}, {1, "UN", 20, 20, 5000, 1, 1}};
  Problems<T> problems(groups, [](Problems<T>& all, const Group& g) {
    // Setting bit 32 turns a capital letter into a small one, so 'U' and 'u' compare equal.
    const bool plain = g.letters[1] == 'N', upper = (g.letters[0] | 32) == 'u';
    // A has n rows when plain and k rows when transposed, plus two of padding. The group "uT" with
    // n = 30 and k = 64 gets lda 66, 30 columns and ldc 31.
    const int64_t n = g.n, lda = (plain ? n : g.k) + 2, ldc = n + 1;
    const auto a = random_vector<T>(lda * (plain ? g.k : n), all.seed());
    const auto c = random_vector<T>(ldc * n, all.seed() + 1);
    auto full = c, expected = c;
    // The second operand is transposed and never conjugated, also for complex types, since the
    // update is symmetric and not Hermitian.
    plain_gemm(plain ? 'N' : 'T', plain ? 'T' : 'N', n, n, g.k, T(g.alpha), a, lda, a, lda,
               T(g.beta), full, ldc);
    // Only the named triangle is taken from the full product. The rest of expected keeps the
    // starting values of C, so a write to the other triangle or to the padding shows as a
    // difference.
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i) {
        expected[i + j * ldc] = full[i + j * ldc];
      }
    }
    all.a.push_back(a);
    // The diagonal has sums of squares.
    all.add_result(c, expected, tolerance<T>(g.k) * (1 + std::sqrt(g.k)));
    // The middle value is 0 because a rank update has no B, and syrk below never passes ldb.
    return std::array<int64_t, 3>{lda, 0, ldc};
  });
  const auto syrk = [&p = problems](bool narrow, auto a, auto, auto c) {
    Batch<T>::syrk(p.letters[0].data(), p.letters[1].data(), p.n.as(narrow), p.k.as(narrow),
                   p.alpha.data(), a, p.lda.as(narrow), p.beta.data(), c, p.ldc.as(narrow),
                   p.count.as(narrow), p.sizes.as(narrow), narrow);
  };
  this->check_everywhere(problems, syrk);
  this->check_strict(problems, syrk);
}

// B is made from its solution.
TYPED_TEST(ProductBatchTest, Solves) {
  using T = TypeParam;
  // The letters are side, triangle, transposition and diagonal, and k is not used. The first group
  // has no problems, and the second has problems without rows.
  std::vector<Group> groups = {{-3, "LUNN", 4, 4, 0, 1, 0},
                               {2, "LUNN", 0, 4, 0, 1, 0},
                               {1, "RLTN", 150, 120, 0, 1, 0},
                               {2, "LLNU", 300, 1, 0, 1, 0},
                               {1, "lUCN", 110, 160, 0, 1, 0}};
  for (const char* letters : {"LUNN", "lLTn", "RUCU", "rLNn", "LLNU", "RUTN", "LUTU", "RLCN"}) {
    groups.push_back({3, letters, 4, 4, 0, 2, 0});
    groups.push_back({2, letters, 13, 7, 0, 1, 0});
    groups.push_back({1, letters, 35, 64, 0, -2, 0});
  }
  Problems<T> problems(groups, [](Problems<T>& all, const Group& g) {
    const bool left = (g.letters[0] | 32) == 'l', upper = g.letters[1] == 'U',
               unit = g.letters[3] == 'U';
    const int64_t order = left ? g.m : g.n, lda = order + 2, ldb = g.m + 1;
    // There are two forms of the triangle: a is what the routine gets, and full is what it means,
    // with zeros outside and ones on a unit diagonal, for plain_gemm to multiply.
    auto a = random_vector<T>(lda * order, all.seed()), full = a;
    for (int64_t j = 0; j < order; ++j) {
      for (int64_t i = 0; i < order; ++i) {
        T& element = a[i + j * lda];
        const bool used = (upper ? i <= j : i >= j) && !(i == j && unit);
        // Adding to the diagonal and dividing the rest by the order keeps the system well
        // conditioned. Otherwise the solve could magnify rounding beyond the limit as the order
        // grows.
        element = i == j ? element + T(3) : element / Real<T>(order);
        full[i + j * lda] = used ? element : i == j ? T(1) : T(0);
        // Marks what the solve must not read: the other triangle and a unit diagonal. This has to
        // come after full has taken its value.
        if (!used) element = std::numeric_limits<Real<T>>::quiet_NaN();
      }
    }
    const auto x = random_vector<T>(ldb * g.n, all.seed() + 1);
    // Copying x also copies its padding row, which the solve must leave alone for the result to
    // equal x there.
    auto b = x;
    // The routine solves op(A) X = alpha B, so B is op(A) X / alpha. For alpha = -2 the factor is
    // -0.5, and it is exact for every alpha in the table.
    const T factor = T(1) / T(g.alpha);
    if (left) {
      plain_gemm(g.letters[2], 'N', g.m, g.n, order, factor, full, lda, x, ldb, T(0), b, ldb);
    } else {
      plain_gemm('N', g.letters[2], g.m, g.n, order, factor, x, ldb, full, lda, T(0), b, ldb);
    }
    all.a.push_back(a);
    // B is the starting value and x the result, since the solve overwrites B.
    all.add_result(b, x, 4 * tolerance<T>(order));
    return std::array<int64_t, 3>{lda, ldb, 0};
  });
  // B travels in the place of c, the only operand that run copies, because the routine works in
  // place.
  const auto trsm = [&p = problems](bool narrow, auto a, auto, auto b) {
    Batch<T>::trsm(p.letters[0].data(), p.letters[1].data(), p.letters[2].data(),
                   p.letters[3].data(), p.m.as(narrow), p.n.as(narrow), p.alpha.data(), a,
                   p.lda.as(narrow), b, p.ldb.as(narrow), p.count.as(narrow), p.sizes.as(narrow),
                   narrow);
  };
  this->check_everywhere(problems, trsm);
  this->check_strict(problems, trsm);
}

// A strided call is one group, whose problems may share an operand or follow each other backwards.
TYPED_TEST(ProductBatchTest, StridedEqualsGrouped) {
  using T = TypeParam;
  // Each matrix has 50 elements of room, and the largest, 6 by 6 with leading dimension 7, needs
  // at most 42. A stride of none repeats one operand for all problems.
  const int64_t m = 6, n = 5, ld = 7, room = 50, none = 0, back = -room, one = 1, most = 9;
  const T alpha = 3, beta = -2;
  auto a = random_vector<T>(room, 1), b = random_vector<T>(most * room, 2);
  // A step of ld + 1 walks down the diagonal, which is made heavier because the solves use this
  // matrix as their triangle.
  for (int64_t i = 0; i < n; ++i) a[i * (ld + 1)] += T(4);
  const std::vector<const T*> same(most, a.data());
  std::vector<const T*> backwards;
  // Lists the matrices from the last to the first, so problem i uses &b[400 - 50 * i]. The strided
  // call gets the same order from the address last and the stride -50.
  for (int64_t i = most; i-- > 0;) backwards.push_back(&b[i * room]);
  const T* const last = backwards[0];
  for (int64_t batch : {int64_t(-1), int64_t(0), int64_t(1), most}) {
    const auto expect_same = [&](const char* routine, auto grouped, auto strided) {
      auto results = random_vector<T>(most * room, 3), expected = results;
      const auto before = results;
      std::vector<T*> c;
      for (int64_t i = 0; i < most; ++i) c.push_back(&expected[i * room]);
      grouped(c.data());
      strided(results.data());
      EXPECT_EQ(results, expected) << routine << " batch " << batch;
      // A batch of -1 or 0 must leave C as it was, and a positive one must change it. Without
      // this, two routines that do nothing would pass.
      EXPECT_EQ(results == before, batch <= 0) << routine;
    };
    expect_same(
        "gemm",
        [&](auto c) {
          // One group of batch problems is the counterpart of the strided call, and the final 0
          // says that the integers are 64 bits wide.
          Batch<T>::gemm("N", "T", &m, &n, &n, &alpha, same.data(), &ld, backwards.data(), &ld,
                         &beta, c, &ld, &one, &batch, 0);
        },
        [&](auto c) {
          Batch<T>::gemm_strided("N", "T", &m, &n, &n, &alpha, a.data(), &ld, &none, last, &ld,
                                 &back, &beta, c, &ld, &room, &batch);
        });
    expect_same(
        "trsm",
        [&](auto c) {
          Batch<T>::trsm("R", "U", "N", "N", &m, &n, &alpha, same.data(), &ld, c, &ld, &one, &batch,
                         0);
        },
        [&](auto c) {
          Batch<T>::trsm_strided("R", "U", "N", "N", &m, &n, &alpha, a.data(), &ld, &none, c, &ld,
                                 &room, &batch);
        });
    expect_same(
        "syrk",
        [&](auto c) {
          Batch<T>::syrk("U", "N", &m, &n, &alpha, backwards.data(), &ld, &beta, c, &ld, &one,
                         &batch, 0);
        },
        [&](auto c) {
          Batch<T>::syrk_strided("U", "N", &m, &n, &alpha, last, &ld, &back, &beta, c, &ld, &room,
                                 &batch);
        });
  }
}

TEST(ProductBatchSolveTest, DividesByTinyDiagonals) {
  const double tiny = 0x1p-1072, one = 1;  // the reciprocal would be infinite
  const int64_t n = 12, vectors = 8, batch = 3, square = n * n, size = n * vectors;
  // The value 3 * tiny is exact, being 12 times the smallest subnormal number, 2^-1074, so the
  // quotient is exactly 3.
  std::vector<double> a(batch * square), b(batch * size, 3 * tiny);
  // Runs over the diagonals of all matrices in one loop: i = 13 is matrix 1, place 1, thus element
  // 144 + 13 = 157.
  for (int64_t i = 0; i < batch * n; ++i) a[i / n * square + i % n * (n + 1)] = tiny;
  dod_blas_dtrsm_batch_strided("L", "L", "N", "N", &n, &vectors, &one, a.data(), &n, &square,
                               b.data(), &n, &size, &batch);
  EXPECT_EQ(b, std::vector<double>(b.size(), 3));
}

// A team shares many small problems, cuts a few of middle size, and is all there for a large one.
// With ones everywhere results are whole numbers.
TEST(ProductBatchTeamTest, SharesWhatIsLargeEnough) {
  // Keeps the runtime from giving out fewer threads than were asked for.
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(8);
  struct Case {
    int64_t n, batch;
    const char *gemm, *trsm;  // the kernels
  };
  for (const Case& c : {Case{12, 5000, "dgemm_small", "dtrsm_small"},
                        {150, 3, "dgemm", "dtrsm"},
                        {400, 2, "dgemm", "dtrsm"}}) {
    const int64_t n = c.n, square = n * n, none = 0;
    const double one = 1, zero = 0;
    const std::vector<double> a(square, 1);
    std::vector<double> results(square * c.batch, 1);
    const auto expect = [&](const char* routine, auto element) {
      int64_t wrong = 0;
      // Splits the index into row and column: with n = 12, element 13 is row 1, column 1. The
      // matrix number drops out, as all results must be alike.
      for (int64_t i = 0; i < square * c.batch; ++i) {
        wrong += results[i] != element(i % n, i / n % n);
      }
      EXPECT_EQ(wrong, 0) << routine << " order " << n;
    };
    EXPECT_TRUE(is_shared(c.gemm, [&] {
      dod_blas_dgemm_batch_strided("N", "N", &n, &n, &n, &one, a.data(), &n, &none, a.data(), &n,
                                   &none, &zero, results.data(), &n, &square, &c.batch);
    })) << n;
    expect("gemm", [=](int64_t, int64_t) { return n; });
    // Solves in place on the results of the product, so the three calls must keep their order.
    // Each right side is all n: the last row gives n, the row above gives n - n = 0, and so do all
    // the others.
    EXPECT_TRUE(is_shared(c.trsm, [&] {
      dod_blas_dtrsm_batch_strided("L", "U", "N", "U", &n, &n, &one, a.data(), &n, &none,
                                   results.data(), &n, &square, &c.batch);
    })) << n;
    expect("trsm", [=](int64_t i, int64_t) { return i == n - 1 ? n : 0; });
    // Only the lower triangle becomes n. Above the diagonal the zeros of the solve must survive,
    // although beta is 0.
    dod_blas_dsyrk_batch_strided("L", "T", &n, &n, &one, a.data(), &n, &none, &zero, results.data(),
                                 &n, &square, &c.batch);
    expect("syrk", [=](int64_t i, int64_t j) { return i >= j || i == n - 1 ? n : 0; });
  }
}

}  // namespace
