// Products with packed operands, against a plain one in a wider type.
#include <dod/blas.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include "core/service/profile.hpp"
#include "tests/blas/packed_calls.hpp"
#include "tests/kit/gemm.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;

// Packs one or both operands of a matrix product, multiplies with the resulting buffers and
// measures how far the result lies from what the random test data should give. Several tests go
// through the fixture's error(), which packs, runs a callback that may change settings, and only
// then multiplies. The others call the pack and compute routines themselves to reuse one buffer
// across modes or thread counts. Settings are global to the process, so the fixture sets the
// thread count before each test and puts the processor profile back after it.
template <class T>
struct Routines {
  static constexpr auto* pack = DOD_REAL_ROUTINE(T, dod_blas_, gemm_pack);
  static constexpr auto* size = DOD_REAL_ROUTINE(T, dod_blas_, gemm_pack_get_size);
  static constexpr auto* compute = DOD_REAL_ROUTINE(T, dod_blas_, gemm_compute);
  static constexpr const char* kernel = DOD_KERNEL_NAME(T, packed);
};

struct Shape {
  int64_t m, n, k;
};

template <class T>
class GemmPackTest : public testing::Test {
 protected:
  using R = Routines<T>;

  // Tests that expect an exact number of threads depend on both calls. ThreadsLargeProductsOnly
  // switches the dynamic adjustment on again for its small product.
  void SetUp() override {
    dod_serv_set_dynamic(0);
    dod_serv_set_num_threads(8);
  }
  // The copy in profile is taken when the fixture is constructed, before a test body can write
  // kernel_api or mode, so neither change reaches the next test.
  void TearDown() override { dod::processor_profile() = profile; }

  // A buffer of exactly the promised size, at an address that suits nothing in particular.
  static Vector<T> pack(char identifier, char trans, Shape s, T alpha, const Vector<T>& x,
                        int64_t ld) {
    // The size comes back in bytes, hence the division: 8000 bytes make 1000 doubles. The call
    // gets no transposition letter, so the one size has to do for N as well as T.
    Vector<T> buffer(R::size(&identifier, &s.m, &s.n, &s.k) / sizeof(T));
    R::pack(&identifier, &trans, &s.m, &s.n, &s.k, &alpha, x.data(), &ld, buffer.data());
    return buffer;
  }

  // Packs the operands named in packed, calls between, multiplies, and gives the error.
  template <class Between>
  double error(std::string_view packed, char transa, char transb, Shape s, T alpha, T beta,
               Between between) {
    const GemmData<T> data(transa, transb, s.m, s.n, s.k, beta);
    // Copies, because an operand that is not packed goes to compute as it is, and data.c must stay
    // untouched for the comparison at the end.
    Vector<T> a = data.a, b = data.b, c = data.c;
    const bool packs_a = packed.find('A') != packed.npos, packs_b = packed.find('B') != packed.npos;
    if (packs_a) a = pack('A', transa, s, alpha, data.a, data.lda);
    // Alpha is worked in while packing and may enter only once. With both operands packed, A takes
    // it and B gets 1; otherwise an alpha of -1.5 would count as 2.25.
    if (packs_b) b = pack('B', transb, s, packs_a ? T(1) : alpha, data.b, data.ldb);
    // Runs after packing and before multiplying, so whatever it changes meets buffers made under
    // the earlier settings.
    between();
    // One operand gets the capital letter and the other the small one, so both spellings are
    // exercised.
    const char letter_a = packs_a ? 'P' : transa, letter_b = packs_b ? 'p' : transb;
    R::compute(&letter_a, &letter_b, &s.m, &s.n, &s.k, a.data(), &data.lda, b.data(), &data.ldb,
               &beta, c.data(), &data.ldc);
    // Compute has no alpha parameter. With nothing packed no step has applied it, and the
    // reference must use 1.
    return data.error(packed.empty() ? T(1) : alpha, c);
  }
  double error(std::string_view packed, char transa, char transb, Shape s, T alpha = 1,
               T beta = 0) {
    return error(packed, transa, transb, s, alpha, beta, [] {});
  }

  const dod::ProcessorProfile profile = dod::processor_profile();
};
TYPED_TEST_SUITE(GemmPackTest, RealPrecisions);

// Operands of at least 96 rows or columns are packed in panels, narrower ones as a plain matrix.
constexpr Shape kShapes[] = {{1, 140, 30},   {130, 1, 70},    {117, 99, 0},
                             {9, 9, 9},      {130, 110, 300}, {97, 101, 2100},
                             {700, 20, 130}, {10, 1300, 513}, {300, 200, 1}};

TYPED_TEST(GemmPackTest, EqualsPlainProduct) {
  using T = TypeParam;
  for (int32_t kernel_interface : {0, 2}) {
    dod::processor_profile().kernel_api = kernel_interface;
    for (const Shape& s : kShapes) {
      for (const char* packed : {"", "A", "B", "AB"}) {
        for (char transa : {'N', 'T'}) {
          // The letters are always opposite here, giving NT and TN; the loop over beta below adds
          // NN.
          const char transb = transa == 'N' ? 'T' : 'N';
          EXPECT_LE(this->error(packed, transa, transb, s, T(-1.5), T(0.5)), 10)
              << "packed " << packed << " " << transa << transb << " " << s.m << " " << s.n << " "
              << s.k;
        }
        for (T beta : {T(0), T(1)}) {
          EXPECT_LE(this->error(packed, 'N', 'N', s, T(1), beta), 10)
              << "packed " << packed << " beta " << beta << " " << s.m << " " << s.n << " " << s.k;
        }
      }
    }
  }
}

// Each operand is packed in one mode, and multiplied in a third one.
TYPED_TEST(GemmPackTest, BuffersOutliveTheirMode) {
  using T = TypeParam;
  const char* const branches[] = {"SSE4_2", "AVX2", "AVX512"};
  const char packed = 'P';
  for (const Shape& s : {Shape{130, 110, 300}, {97, 101, 2100}}) {
    const GemmData<T> data('N', 'T', s.m, s.n, s.k, T(2));
    // A is packed in the first mode, B in each mode in turn, and the product runs in mode last.
    // With last = 2 and branch AVX2, that is SSE4_2 for A, AVX2 for B and AVX512 for the
    // multiplication.
    for (int last = 0; last < 3; ++last) {
      // Has to be set again on every round, since the previous one ended in another mode.
      if (!dod_serv_cbwr_set(branches[0])) GTEST_SKIP();
      const auto a = this->pack('A', 'N', s, 1, data.a, data.lda);
      for (const char* branch : branches) {
        // A mode that cannot be set is passed over, here for packing and below for multiplying.
        if (!dod_serv_cbwr_set(branch)) continue;
        const auto b = this->pack('B', 'T', s, 1, data.b, data.ldb);
        if (!dod_serv_cbwr_set(branches[last])) continue;
        for (const bool packs_a : {false, true}) {
          Vector<T> c = data.c;
          Routines<T>::compute(packs_a ? &packed : "N", &packed, &s.m, &s.n, &s.k,
                               packs_a ? a.data() : data.a.data(), &data.lda, b.data(), &data.ldb,
                               &data.beta, c.data(), &data.ldc);
          EXPECT_LE(data.error(1, c), 10) << branch << ", then " << branches[last] << packs_a;
        }
      }
    }
  }
  // The mode is global and would otherwise carry over into later tests.
  dod_serv_cbwr_set("OFF");
}

// A buffer keeps its meaning when the thread count changes, and when the other one has the other
// format.
TYPED_TEST(GemmPackTest, BuffersOutliveTheirSettings) {
  using T = TypeParam;
  const Shape s{100, 90, 2100};
  for (int threads : {1, 3, 8}) {
    // The thread count left by one round is the one the next round packs with: packing on 8 and
    // multiplying on 1, then 1 and 3, then 3 and 8.
    EXPECT_LE(
        this->error("AB", 'N', 'T', s, T(2), T(1), [&] { dod_serv_set_num_threads(threads); }), 10)
        << threads;
  }
  const GemmData<T> data('N', 'N', s.m, s.n, s.k, T(0));
  const auto panels = this->pack('A', 'N', s, 1, data.a, data.lda);
  // Only B is packed under this setting. A was packed before it, and the product runs under yet
  // another value.
  dod::processor_profile().kernel_api = 1;
  const auto plain = this->pack('B', 'N', s, 1, data.b, data.ldb);
  dod::processor_profile().kernel_api = 2;
  Vector<T> c = data.c;
  const char packed = 'P';
  Routines<T>::compute(&packed, &packed, &s.m, &s.n, &s.k, panels.data(), &data.lda, plain.data(),
                       &data.ldb, &data.beta, c.data(), &data.ldc);
  EXPECT_LE(data.error(1, c), 10);
}

TYPED_TEST(GemmPackTest, ThreadsLargeProductsOnly) {
  using T = TypeParam;
  // The last shape has fewer blocks of C than threads, which then share the inner dimension.
  for (const auto& [s, threads] :
       {std::pair{Shape{100, 20, 20}, 1}, {{400, 300, 200}, 8}, {{100, 40, 9000}, 8}}) {
    dod_serv_set_dynamic(threads == 1);  // lets a small product keep to one thread
    reset_kernel_calls();
    this->error("A", 'N', 'N', s);
    EXPECT_EQ(kernel_calls(Routines<T>::kernel).threads, threads) << s.k;
  }
}

TYPED_TEST(GemmPackTest, StrictResultsDoNotDependOnThreads) {
  using T = TypeParam;
  dod::processor_profile().mode |= dod::kStrict;
  const GemmData<T> data('N', 'N', 100, 40, 9000, T(0));
  // Packed once and shared by all thread counts, so a difference can come only from the
  // multiplication.
  const auto a = this->pack('A', 'N', {data.m, data.n, data.k}, 1, data.a, data.lda);
  Vector<T> first;
  for (int threads : {1, 3, 8}) {
    dod_serv_set_num_threads(threads);
    Vector<T> c(data.ldc * data.n);
    const char transa = 'P', transb = 'N';
    Routines<T>::compute(&transa, &transb, &data.m, &data.n, &data.k, a.data(), &data.lda,
                         data.b.data(), &data.ldb, &data.beta, c.data(), &data.ldc);
    if (first.empty()) first = c;
    // Exact equality instead of a tolerance: the result on one thread is the reference for three
    // and eight.
    EXPECT_EQ(c, first) << threads;
  }
}

TYPED_TEST(GemmPackTest, ZeroAlphaKeepsNanOut) {
  using T = TypeParam;
  const Shape s{40, 50, 60};
  const Vector<T> a(s.m * s.k, T(NAN)), b(s.k * s.n, T(1));
  // The zero alpha is known only to this call. Were it multiplied into the entries, 0 times NaN
  // would leave NaN in the buffer and spoil C later.
  const auto packed = this->pack('A', 'N', s, 0, a, s.m);
  Vector<T> c(s.m * s.n, T(1));
  const char transa = 'P', transb = 'N';
  const T beta = 2;
  Routines<T>::compute(&transa, &transb, &s.m, &s.n, &s.k, packed.data(), &s.m, b.data(), &s.k,
                       &beta, c.data(), &s.m);
  // Only beta may act, so ones times 2 must give exactly 2 everywhere.
  EXPECT_EQ(c, Vector<T>(s.m * s.n, T(2)));
}

TYPED_TEST(GemmPackTest, SurvivesFailedAllocations) {
  using T = TypeParam;
  for (const char* packed : {"A", "B", "AB"}) {
    for (const Shape& s : {Shape{100, 90, 2100}, {400, 300, 100}}) {
      // Declared outside the callback so that it still exists while compute runs. It is created
      // after packing, which therefore gets its memory as usual.
      std::unique_ptr<FailingAllocation> failing;
      const double error = this->error(packed, 'N', 'N', s, T(1), T(1), [&] {
        failing = std::make_unique<FailingAllocation>(1, true);
      });
      EXPECT_LE(error, 10) << packed << " " << s.m;
      // Two packed operands need memory only where threads share the inner dimension.
      EXPECT_EQ(failing->failed(), packed != std::string("AB") || s.k == 2100) << packed << s.m;
    }
  }
}

}  // namespace
