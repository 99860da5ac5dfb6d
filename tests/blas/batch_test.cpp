// Many problems in one call: each is done once with its group's parameters, in every layout and
// integer width, and the short ones are shared by a team.
#include <dod/blas.h>
#include <dod/serv.h>
#include <gtest/gtest.h>

#include "tests/kit/data.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;

// The routines under test for one element type, so that the typed tests can name them without its
// letter.
template <class T>
struct Batch {
  static constexpr auto* axpy = DOD_ROUTINE(T, dod_blas_, axpy_batch);
  static constexpr auto* copy = DOD_ROUTINE(T, dod_blas_, copy_batch);
  static constexpr auto* gemv = DOD_ROUTINE(T, dod_blas_, gemv_batch);
  static constexpr auto* dgmm = DOD_ROUTINE(T, dod_blas_, dgmm_batch);
  static constexpr auto* axpy_strided = DOD_ROUTINE(T, dod_blas_, axpy_batch_strided);
  static constexpr auto* copy_strided = DOD_ROUTINE(T, dod_blas_, copy_batch_strided);
  static constexpr auto* gemv_strided = DOD_ROUTINE(T, dod_blas_, gemv_batch_strided);
  static constexpr auto* dgmm_strided = DOD_ROUTINE(T, dod_blas_, dgmm_batch_strided);
  static constexpr const char* axpy_kernel = DOD_KERNEL_NAME(T, axpy);
};

// An integer array as a call of either width wants it.
struct Ints {
  // Both widths hold the same values, so one set of parameters can serve either form of a call.
  std::vector<int32_t> narrow;
  std::vector<int64_t> wide;

  Ints(std::initializer_list<int> values) : narrow(values), wide(values.begin(), values.end()) {}
  int64_t operator[](int i) const { return wide[i]; }
  // The pointer loses its type here, so the width flag of the same call has to agree with
  // is_narrow.
  const void* as(bool is_narrow) const {
    return is_narrow ? static_cast<const void*>(narrow.data()) : wide.data();
  }
};

// Four groups, one of them without problems and the last with problems that do nothing.
constexpr int kProblems = 7;
// A size of -3 counts as no problems, which leaves 2 + 4 + 1 = 7. The number of groups is an Ints
// too, because it is passed by address in the width of the call.
const Ints kSizes = {2, -3, 4, 1}, kGroups = {4};
// Group 1 is absent because it is empty: problem 2 already belongs to group 2.
constexpr int kGroupOf[kProblems] = {0, 0, 2, 2, 2, 2, 3};

// An operand for each problem, one after the other.
template <class T>
struct Operands {
  // Elements from the start of one problem's operand to the next.
  int64_t room;
  Vector<T> values;

  Operands(int64_t room, uint64_t seed)
      : room(room), values(random_vector<T>(kProblems * room, seed)) {}
  T* operator[](int problem) { return values.data() + problem * room; }
  // The pointers lead into this object's own values, so a copy of the operands needs a list of its
  // own. A temporary list lasts until the end of the call it is passed to.
  std::vector<T*> addresses() {
    std::vector<T*> all;
    for (int p = 0; p < kProblems; ++p) all.push_back((*this)[p]);
    return all;
  }
};

template <class T>
class BatchTest : public ThreadedTest {};
TYPED_TEST_SUITE(BatchTest, Precisions);

TYPED_TEST(BatchTest, VectorGroups) {
  using T = TypeParam;
  // The longest vector has threshold + 3 elements. At an increment of 2 it spans 2 * (threshold +
  // 2) + 1 = 2 * threshold + 5, which fits into room.
  const int64_t threshold = 32768 / sizeof(T), room = 2 * threshold + 10;
  // One value for each group. Those of the empty group must leave no trace, and a length of -1
  // means that the last problem changes nothing.
  const Ints n = {100, 5, int(threshold) + 3, -1}, incx = {1, 1, -2, 1}, incy = {2, 1, 1, 1};
  const T alpha[] = {2, 3, -1, 5};
  Operands<T> x(room, 1);
  for (bool narrow : {false, true}) {
    for (bool copy : {false, true}) {
      Operands<T> y(room, 2), expected = y;
      for (int p = 0; p < kProblems; ++p) {
        const int g = kGroupOf[p];
        for (int64_t i = 0; i < n[g]; ++i) {
          T& out = expected[p][position(i, n[g], incy[g])];
          const T in = x[p][position(i, n[g], incx[g])];
          out = copy ? in : alpha[g] * in + out;
        }
      }
      if (copy) {
        Batch<T>::copy(n.as(narrow), x.addresses().data(), incx.as(narrow), y.addresses().data(),
                       incy.as(narrow), kGroups.as(narrow), kSizes.as(narrow), narrow);
      } else {
        Batch<T>::axpy(n.as(narrow), alpha, x.addresses().data(), incx.as(narrow),
                       y.addresses().data(), incy.as(narrow), kGroups.as(narrow), kSizes.as(narrow),
                       narrow);
      }
      // The whole storage is compared, so a write between the elements of a vector or behind its
      // end shows up too.
      EXPECT_LE(max_difference(y.values, expected.values), tolerance<T>()) << narrow << copy;
    }
  }
}

// A team forms where it pays, and cuts long vectors so that all of it has work.
TYPED_TEST(BatchTest, ATeamSharesWhatIsLargeEnough) {
  using T = TypeParam;
  // The stride between operands equals their length, so the problems lie back to back.
  const int64_t one = 1, batch = kProblems, large = 32768;
  const T alpha = 1;
  Operands<T> x(large, 1), y(large, 2);
  struct Case {
    int64_t n;
    int calls, threads;
  };
  // Short vectors stay on one thread, with one call each. For the long ones, seven equal vectors
  // divided among eight threads have seven borders between shares, at multiples of 7/8 of a
  // vector. Each falls inside a vector and adds a call: 7 + 7 = 14.
  for (const Case& c : {Case{20, kProblems, 1}, {large, kProblems + 7, 8}}) {
    reset_kernel_calls();
    Batch<T>::axpy_strided(&c.n, &alpha, x[0], &one, &large, y[0], &one, &large, &batch);
    EXPECT_EQ(kernel_calls(Batch<T>::axpy_kernel).count, c.calls) << c.n;
    EXPECT_EQ(kernel_calls(Batch<T>::axpy_kernel).threads, c.threads) << c.n;
  }
}

// With an increment of 0 all of a vector is added to one element.
TYPED_TEST(BatchTest, ZeroIncrementsAddUp) {
  using T = TypeParam;
  // The results lie one element apart, so problem p adds up in y[p]. Each starts at 1 and gains
  // 30000 ones; 30001 is exact even in float, which permits the comparison without a tolerance.
  const int64_t n = 30000, one = 1, zero = 0, batch = kProblems;
  const T alpha = 1;
  const Vector<T> ones(n * kProblems, 1);
  Vector<T> y(kProblems, 1);
  Batch<T>::axpy_strided(&n, &alpha, ones.data(), &one, &n, y.data(), &zero, &one, &batch);
  EXPECT_EQ(y, Vector<T>(kProblems, n + 1));
}

TYPED_TEST(BatchTest, MatrixVectorGroups) {
  using T = TypeParam;
  // Group 0 has lda 6 for 5 rows, so a row of padding must be skipped. The last group has no
  // columns and, being transposed, no result elements either.
  const Ints m = {5, 1, 30, 7}, n = {9, 1, 20, 0}, lda = {6, 1, 30, 7}, inc = {1, 1, 1, 1};
  const char trans[] = {'N', 'N', 'C', 'T'};
  const T alpha[] = {2, 3, -1, 5}, beta[] = {1, 0, -2, 1};
  Operands<T> a(600, 1), x(30, 2);
  for (bool narrow : {false, true}) {
    Operands<T> y(30, 3), expected = y;
    for (int p = 0; p < kProblems; ++p) {
      const int g = kGroupOf[p];
      const bool plain = trans[g] == 'N';
      // The result has m elements for a plain matrix and n for a transposed one. Without columns y
      // is expected to stay as it is, not even scaled by beta.
      for (int64_t i = 0; n[g] > 0 && i < (plain ? m[g] : n[g]); ++i) {
        Wide<T> sum = 0;
        for (int64_t j = 0; j < (plain ? n[g] : m[g]); ++j) {
          // Matrices lie by columns, so the transposed forms just exchange the roles of i and j.
          const T element = a[p][plain ? i + j * lda[g] : j + i * lda[g]];
          sum += widen(conj_if(trans[g] == 'C', element)) * widen(x[p][j]);
        }
        expected[p][i] = T(widen(alpha[g]) * sum + widen(beta[g]) * widen(expected[p][i]));
      }
    }
    Batch<T>::gemv(trans, m.as(narrow), n.as(narrow), alpha, a.addresses().data(), lda.as(narrow),
                   x.addresses().data(), inc.as(narrow), beta, y.addresses().data(), inc.as(narrow),
                   kGroups.as(narrow), kSizes.as(narrow), narrow);
    // The sums have up to 30 products, in the conjugated group with its 30 rows.
    EXPECT_LE(max_difference(y.values, expected.values), tolerance<T>(30)) << narrow;
  }
}

TYPED_TEST(BatchTest, DiagonalGroups) {
  using T = TypeParam;
  // ldc differs from lda in groups 0 and 2, so mixing them up would show. The increments of x
  // cover backwards and spread-out diagonals.
  const Ints m = {5, 1, 20, 7}, n = {9, 1, 10, -1}, lda = {6, 1, 20, 7}, ldc = {5, 1, 23, 7},
             incx = {-2, 1, 3, 0};
  // Either case of the letter has to be accepted.
  const char side[] = {'l', 'L', 'R', 'r'};
  Operands<T> a(300, 1), x(60, 2);
  for (bool narrow : {false, true}) {
    Operands<T> c(300, 3), expected = c;
    for (int p = 0; p < kProblems; ++p) {
      const int g = kGroupOf[p];
      for (int64_t j = 0; j < n[g]; ++j) {
        for (int64_t i = 0; i < m[g]; ++i) {
          // The first two groups multiply from the left, where x has m elements and scales rows.
          // The others multiply from the right, where it has n and scales columns.
          const int64_t k = g < 2 ? position(i, m[g], incx[g]) : position(j, n[g], incx[g]);
          expected[p][i + j * ldc[g]] = a[p][i + j * lda[g]] * x[p][k];
        }
      }
    }
    Batch<T>::dgmm(side, m.as(narrow), n.as(narrow), a.addresses().data(), lda.as(narrow),
                   x.addresses().data(), incx.as(narrow), c.addresses().data(), ldc.as(narrow),
                   kGroups.as(narrow), kSizes.as(narrow), narrow);
    EXPECT_LE(max_difference(c.values, expected.values), tolerance<T>()) << narrow;
  }
}

// A strided call is one group whose operands follow each other, forwards or backwards.
TYPED_TEST(BatchTest, StridedEqualsGrouped) {
  using T = TypeParam;
  // A stride of -room walks from the last operand to the first. The matrices need at most 7 * 4 =
  // 28 of the 40 elements.
  const int64_t m = 6, n = 4, ld = 7, one = 1, room = 40, back = -room;
  const T alpha = 3, beta = -2;
  Operands<T> a(room, 1), x(room, 2);
  T* const last = a[kProblems - 1];
  // The grouped calls get the same backward order as explicit addresses: pa[0] is last, pa[1] lies
  // room elements before it.
  std::vector<T*> backwards = a.addresses();
  std::reverse(backwards.begin(), backwards.end());
  const auto pa = backwards.data();
  // Kept in a variable because px is used by later calls and must not outlive the list.
  const auto x_addresses = x.addresses();
  const auto px = x_addresses.data();
  // With a batch of 0 both forms have to leave y alone.
  for (int64_t batch : {0, 1, kProblems}) {
    // Both forms start from equal copies of y and are compared exactly, padding included. The
    // grouped one passes a single group with batch as its size and 0 for 64-bit integers.
    const auto expect_same = [&](const char* routine, auto grouped, auto strided) {
      Operands<T> y(room, 3), expected = y;
      grouped(expected.addresses().data());
      strided(y[0]);
      EXPECT_EQ(y.values, expected.values) << routine << " batch " << batch;
    };
    expect_same(
        "axpy", [&](auto y) { Batch<T>::axpy(&m, &alpha, pa, &one, y, &one, &one, &batch, 0); },
        [&](auto y) {
          Batch<T>::axpy_strided(&m, &alpha, last, &one, &back, y, &one, &room, &batch);
        });
    expect_same(
        "copy", [&](auto y) { Batch<T>::copy(&m, pa, &one, y, &one, &one, &batch, 0); },
        [&](auto y) { Batch<T>::copy_strided(&m, last, &one, &back, y, &one, &room, &batch); });
    expect_same(
        "gemv",
        [&](auto y) {
          Batch<T>::gemv("T", &m, &n, &alpha, pa, &ld, px, &one, &beta, y, &one, &one, &batch, 0);
        },
        [&](auto y) {
          Batch<T>::gemv_strided("T", &m, &n, &alpha, last, &ld, &back, x[0], &one, &room, &beta, y,
                                 &one, &room, &batch);
        });
    expect_same(
        "dgmm",
        [&](auto y) { Batch<T>::dgmm("R", &m, &n, pa, &ld, px, &one, y, &ld, &one, &batch, 0); },
        [&](auto y) {
          Batch<T>::dgmm_strided("R", &m, &n, last, &ld, &back, x[0], &one, &room, y, &ld, &room,
                                 &batch);
        });
  }
}

TYPED_TEST(BatchTest, EveryProblemIsRunWithinAnotherTeam) {
  using T = TypeParam;
  // The matrices are square and without padding, so n serves as both dimensions and as lda. The
  // largest takes 3 * 3 = 9 elements, all the room there is.
  const Ints n = {3, 1, 2, 1}, one = {1, 1, 1, 1};
  const std::string trans = "NNNN";
  const Vector<T> factor(4, 1);
  Operands<T> a(9, 1), x(3, 2), alone(3, 3), within = alone;
  const auto run = [&](Operands<T>& y) {
    Batch<T>::gemv(trans.data(), n.as(false), n.as(false), factor.data(), a.addresses().data(),
                   n.as(false), x.addresses().data(), one.as(false), factor.data(),
                   y.addresses().data(), one.as(false), kGroups.as(false), kSizes.as(false), 0);
  };
  // The reference, computed outside any parallel region from the same initial y.
  run(alone);
#pragma omp parallel num_threads(2)
#pragma omp single
  // One thread of the pair makes the call while the other waits. A team opened from here may get
  // fewer threads than it asks for, and still no problem may be left out.
  run(within);
  EXPECT_EQ(within.values, alone.values);
}

}  // namespace
