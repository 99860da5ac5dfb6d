// Wherever a call comes from it gives the right result and comes back: a forked child and its
// parent, many threads at once, somebody's parallel region, a thread with little stack.
#include <dod/blas.h>
#include <dod/dft.h>
#include <dod/lapack.h>
#include <dod/serv.h>
#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

#include "tests/kit/kernels.hpp"
#include "tests/kit/process.hpp"
#include "tests/service/gnu_region.hpp"

namespace {

// A vector sum, a matrix product and a factorization, each large enough for threads and with a
// result that is exact: all of its elements are the same small whole number.
bool works() {
  const int64_t n = 100'000, one = 1;
  const double alpha = 2, beta = 0;
  std::vector<double> x(n, 3), y(n, 1);
  dod_blas_daxpy(&n, &alpha, x.data(), &one, y.data(), &one);

  const int64_t order = 300;
  std::vector<double> a(order * order, 1), c(order * order);
  dod_blas_dgemm("N", "T", &order, &order, &order, &alpha, a.data(), &order, a.data(), &order,
                 &beta, c.data(), &order);

  // The factors of min(i, j) are triangles of ones.
  for (int64_t j = 0; j < order; ++j) {
    for (int64_t i = 0; i < order; ++i) a[i + j * order] = std::min(i, j) + 1;
  }
  std::vector<int64_t> pivots(order);
  int64_t info = -1;
  dod_lapack_dgetrf(&order, &order, a.data(), &order, pivots.data(), &info);

  const auto all = [](const std::vector<double>& v, double value) {
    return std::count(v.begin(), v.end(), value) == int64_t(v.size());
  };
  return all(y, 7) && all(c, 2 * order) && all(a, 1) && info == 0;
}

// The routines that take the most stack, with whole numbers again.
bool large_frames_work() {
  using Complex = dod_complex_double;
  const int64_t order = 130;
  const Complex one(1), zero(0);
  const std::vector<double> real(order * order, 1);
  const std::vector<Complex> ones(order * order, 1);
  std::vector<Complex> product(order * order), solution = ones;
  dod_blas_dzgemm("N", "N", &order, &order, &order, &one, real.data(), &order, ones.data(), &order,
                  &zero, product.data(), &order);
  dod_blas_ztrsm("L", "L", "N", "N", &order, &order, &one, ones.data(), &order, solution.data(),
                 &order);
  std::vector<Complex> first_row(order * order);
  for (int64_t j = 0; j < order; ++j) first_row[j * order] = 1;
  const int64_t rows = 9000, single = 1;
  const int16_t none = 0;
  const int32_t offset = 0;
  const float factor = 1, without = 0;
  const std::vector<int16_t> narrow(rows * order, 1);
  std::vector<int32_t> sums(rows);
  dod_blas_gemm_s16s16s32("N", "N", "F", &rows, &single, &order, &factor, narrow.data(), &rows,
                          &none, narrow.data(), &order, &none, &without, sums.data(), &rows,
                          &offset);

  const int64_t lengths[] = {100, 100};
  std::vector<Complex> wave(100 * 100);
  wave[0] = 1;
  dod_dft_descriptor* transform = nullptr;
  dod_dft_dfticreatedescriptor_d_md(&transform, DOD_DFT_COMPLEX, 2, lengths);
  dod_dft_dfticommitdescriptor(transform);
  dod_dft_dfticomputeforward(transform, wave.data());
  dod_dft_dftifreedescriptor(&transform);
  return product == std::vector<Complex>(order * order, double(order)) && solution == first_row &&
         sums == std::vector<int32_t>(rows, order) && wave == std::vector<Complex>(100 * 100, 1);
}

class Callers : public testing::Test {
 protected:
  void SetUp() override { dod_serv_set_num_threads(8); }
};

TEST_F(Callers, ParentAndForkedChild) {
  EXPECT_TRUE(works());
  for (int round = 0; round < 3; ++round) {
    const pid_t child = fork();
    if (child == 0) {
      alarm(60);  // a deadlock must not outlive the test
      _exit(works() ? 0 : 1);
    }
    EXPECT_TRUE(works());
    int status = -1;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
  }
}

TEST_F(Callers, EightThreadsAtOnce) {
  std::atomic<int> right{0};
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < 5; ++round) right += works();
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(right, 40);
}

TEST_F(Callers, SomebodysParallelRegion) {
  for (int dynamic : {1, 0}) {
    dod_serv_set_dynamic(dynamic);
    std::atomic<int> right{0};
    test::reset_kernel_calls();
#pragma omp parallel num_threads(3)
    right += works();
    EXPECT_EQ(right, 3);
    EXPECT_EQ(test::kernel_calls("daxpy").count, 3) << "one thread for each call";
  }
  dod_serv_set_dynamic(1);
}

FRESH_CASE(region_of_gnu_runtime) {
  if (std::getenv("TEST_ASK_FIRST")) dod_serv_get_max_threads();
  std::atomic<int> right{0};
  test::run_gnu_region(3, [&] { right += dod_serv_get_max_threads() == 1 && works(); });
  std::exit(right == 3 ? 0 : 1);
}
TEST_F(Callers, RegionOfGnuRuntime) {
  EXPECT_EQ(test::run_fresh("region_of_gnu_runtime").status, 0);
  EXPECT_EQ(test::run_fresh("region_of_gnu_runtime", {{"TEST_ASK_FIRST", "1"}}).status, 0);
}

TEST_F(Callers, ThreadWithLittleStack) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  // Some of it goes to what the libraries of this process keep for each thread.
  ASSERT_EQ(pthread_attr_setstacksize(&attributes, 192 << 10), 0);
  pthread_t thread;
  bool right = false;
  const auto body = [](void* result) -> void* {
    *static_cast<bool*>(result) = works() && large_frames_work();
    return nullptr;
  };
  ASSERT_EQ(pthread_create(&thread, &attributes, body, &right), 0);
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
  EXPECT_TRUE(right);
}

}  // namespace
