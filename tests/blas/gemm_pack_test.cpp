// Products with packed operands, against a plain one in a wider type.
#include <dod/blas.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include "core/service/profile.hpp"
#include "tests/blas/packed_calls.hpp"
#include "tests/kit/gemm.hpp"
#include "tests/kit/memory.hpp"

namespace {

using namespace test;

template <class T>
struct Routines;
#define ROUTINES(p, T)                                              \
  template <>                                                       \
  struct Routines<T> {                                              \
    static constexpr auto* pack = dod_blas_##p##gemm_pack;          \
    static constexpr auto* size = dod_blas_##p##gemm_pack_get_size; \
    static constexpr auto* compute = dod_blas_##p##gemm_compute;    \
    static constexpr const char* kernel = #p "packed";              \
  };
DOD_FOR_EACH_REAL(ROUTINES)

struct Shape {
  int64_t m, n, k;
};

template <class T>
class GemmPackTest : public testing::Test {
 protected:
  using R = Routines<T>;

  void SetUp() override {
    dod_serv_set_dynamic(0);
    dod_serv_set_num_threads(8);
  }
  void TearDown() override { dod::processor_profile() = profile; }

  // A buffer of exactly the promised size, at an address that suits nothing in particular.
  static std::vector<T> pack(char identifier, char trans, Shape s, T alpha, const std::vector<T>& x,
                             int64_t ld) {
    std::vector<T> buffer(R::size(&identifier, &s.m, &s.n, &s.k) / sizeof(T));
    R::pack(&identifier, &trans, &s.m, &s.n, &s.k, &alpha, x.data(), &ld, buffer.data());
    return buffer;
  }

  // Packs the operands named in packed, multiplies, and gives the largest difference from a plain
  // product. Before the multiplication it calls between.
  template <class Between>
  double error(std::string_view packed, char transa, char transb, Shape s, T alpha, T beta,
               Between between) {
    const auto [m, n, k] = s;
    const int64_t lda = (transa == 'N' ? m : k) + 3, ldb = (transb == 'N' ? k : n) + 1, ldc = m + 2;
    const auto a = random_vector<T>(lda * (transa == 'N' ? k : m) + 1);
    const auto b = random_vector<T>(ldb * (transb == 'N' ? n : k) + 1, 2);
    auto c = random_vector<T>(ldc * n + 1, 3);
    if (beta == T{}) std::fill(c.begin(), c.end(), T(NAN));
    auto expected = c;
    const bool a_packed = packed.find('A') != packed.npos,
               b_packed = packed.find('B') != packed.npos;
    const auto buffer_a = a_packed ? pack('A', transa, s, alpha, a, lda) : a;
    const auto buffer_b = b_packed ? pack('B', transb, s, a_packed ? T(1) : alpha, b, ldb) : b;
    between();
    const char letter_a = a_packed ? 'P' : transa, letter_b = b_packed ? 'p' : transb;
    R::compute(&letter_a, &letter_b, &m, &n, &k, buffer_a.data(), &lda, buffer_b.data(), &ldb,
               &beta, c.data(), &ldc);
    plain_gemm(transa, transb, m, n, k, packed.empty() ? T(1) : alpha, a, lda, b, ldb, beta,
               expected, ldc);
    return max_difference(c, expected);
  }
  double error(std::string_view packed, char transa, char transb, Shape s, T alpha = 1,
               T beta = 0) {
    return error(packed, transa, transb, s, alpha, beta, [] {});
  }

  const dod::ProcessorProfile profile = dod::processor_profile();
};
using Types = testing::Types<float, double>;
TYPED_TEST_SUITE(GemmPackTest, Types);

constexpr Shape kShapes[] = {{1, 40, 30},     {30, 1, 70},     {17, 9, 0},
                             {9, 9, 9},       {130, 70, 300},  {37, 41, 2100},
                             {1000, 20, 130}, {10, 1300, 513}, {300, 200, 1}};

TYPED_TEST(GemmPackTest, EqualsPlainProduct) {
  using T = TypeParam;
  for (int32_t kernel_interface : {0, 2}) {
    dod::processor_profile().kernel_api = kernel_interface;
    for (const Shape& s : kShapes) {
      for (const char* packed : {"", "A", "B", "AB"}) {
        for (char transa : {'N', 'T'}) {
          const char transb = transa == 'N' ? 'T' : 'N';
          EXPECT_LE(this->error(packed, transa, transb, s, T(-1.5), T(0.5)), 10 * tolerance<T>(s.k))
              << "packed " << packed << " " << transa << transb << " " << s.m << " " << s.n << " "
              << s.k;
        }
        for (T beta : {T(0), T(1)}) {
          EXPECT_LE(this->error(packed, 'N', 'N', s, T(1), beta), 10 * tolerance<T>(s.k))
              << "packed " << packed << " beta " << beta << " " << s.m << " " << s.n << " " << s.k;
        }
      }
    }
  }
}

// A buffer keeps its meaning when the thread count changes, and when the other one has the other
// format.
TYPED_TEST(GemmPackTest, BuffersOutliveTheirSettings) {
  using T = TypeParam;
  const Shape s{100, 90, 2100};
  for (int threads : {1, 3, 8}) {
    EXPECT_LE(
        this->error("AB", 'N', 'T', s, T(2), T(1), [&] { dod_serv_set_num_threads(threads); }),
        10 * tolerance<T>(s.k))
        << threads;
  }
  const auto a = random_vector<T>(s.m * s.k), b = random_vector<T>(s.k * s.n, 2);
  const auto panels = this->pack('A', 'N', s, 1, a, s.m);
  dod::processor_profile().kernel_api = 1;
  const auto plain = this->pack('B', 'N', s, 1, b, s.k);
  dod::processor_profile().kernel_api = 2;
  std::vector<T> c(s.m * s.n), expected = c;
  const char packed = 'P';
  const T beta = 0;
  Routines<T>::compute(&packed, &packed, &s.m, &s.n, &s.k, panels.data(), &s.m, plain.data(), &s.k,
                       &beta, c.data(), &s.m);
  plain_gemm('N', 'N', s.m, s.n, s.k, T(1), a, s.m, b, s.k, beta, expected, s.m);
  EXPECT_LE(max_difference(c, expected), 10 * tolerance<T>(s.k));
}

TYPED_TEST(GemmPackTest, ThreadsLargeProductsOnly) {
  using T = TypeParam;
  // The last shape has fewer blocks of C than threads, which then share the inner dimension.
  for (const auto& [s, threads] :
       {std::pair{Shape{20, 20, 20}, 1}, {{400, 300, 200}, 8}, {{30, 40, 9000}, 8}}) {
    reset_kernel_calls();
    this->error("A", 'N', 'N', s);
    EXPECT_EQ(kernel_calls(Routines<T>::kernel).threads, threads) << s.k;
  }
}

TYPED_TEST(GemmPackTest, ZeroAlphaKeepsNanOut) {
  using T = TypeParam;
  const Shape s{40, 50, 60};
  const std::vector<T> a(s.m * s.k, T(NAN)), b(s.k * s.n, T(1));
  const auto packed = this->pack('A', 'N', s, 0, a, s.m);
  std::vector<T> c(s.m * s.n, T(1));
  const char transa = 'P', transb = 'N';
  const T beta = 2;
  Routines<T>::compute(&transa, &transb, &s.m, &s.n, &s.k, packed.data(), &s.m, b.data(), &s.k,
                       &beta, c.data(), &s.m);
  EXPECT_EQ(c, std::vector<T>(s.m * s.n, T(2)));
}

TYPED_TEST(GemmPackTest, SurvivesFailedAllocations) {
  using T = TypeParam;
  for (const char* packed : {"A", "B", "AB"}) {
    for (const Shape& s : {Shape{100, 90, 2100}, {400, 300, 100}}) {
      std::unique_ptr<FailingAllocation> failing;
      const double error = this->error(packed, 'N', 'N', s, T(1), T(1), [&] {
        failing = std::make_unique<FailingAllocation>(1, true);
      });
      EXPECT_LE(error, 10 * tolerance<T>(s.k)) << packed << " " << s.m;
      if (packed != std::string("AB") || s.k == 2100)
        EXPECT_TRUE(failing->failed()) << packed << " " << s.m;
    }
  }
}

}  // namespace
