// Matrix copies, sums and transpositions against plain loops: every letter, strides, both widths of
// integers, and the threads that they run on.
#include <dlfcn.h>
#include <dod/trans.h>

#include <cstring>

#include "tests/kit/data.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

// Checks copies, sums and in-place turns of matrices by working out each expected array with plain
// loops, mostly through Layout, which finds an element, and element(), which gives its value.
// Arrays are often compared whole, so that gaps between rows or columns must keep what they held.
// The counted functions defined first let the batch tests ask how many threads reached a kernel;
// those tests reset the counts before the calls that they measure. Other tests repeat their checks
// under several code paths or with a failing allocation.
#define COUNT(p, T)                                                                           \
  DOD_COUNT_FUNCTION(                                                                         \
      void, dod_trans_dod_##p##omatcopy2, "omatcopy2",                                        \
      (int32_t ordering, int32_t trans, uint64_t rows, uint64_t cols, T alpha, const T* a,    \
       uint64_t lda, uint64_t stridea, T* b, uint64_t ldb, uint64_t strideb),                 \
      (ordering, trans, rows, cols, alpha, a, lda, stridea, b, ldb, strideb))                 \
  DOD_COUNT_FUNCTION(void, dod_trans_dod_##p##imatcopy, "imatcopy",                           \
                     (int32_t ordering, int32_t trans, uint64_t rows, uint64_t cols, T alpha, \
                      T * a, uint64_t lda, uint64_t ldb),                                     \
                     (ordering, trans, rows, cols, alpha, a, lda, ldb))
// The names given for counting carry no type prefix, so a test for any precision asks for plain
// "omatcopy2" or "imatcopy".
DOD_FOR_EACH_TYPE(COUNT)

namespace {

// The members are plain function pointers. The loops over a serial routine and its _par partner
// need both to have the same type, or the braced list would not compile.
template <class T>
struct Routines {
  static constexpr auto imatcopy = DOD_ROUTINE(T, dod_trans_dod_, imatcopy);
  static constexpr auto omatcopy2 = DOD_ROUTINE(T, dod_trans_dod_, omatcopy2);
  static constexpr auto omatadd = DOD_ROUTINE(T, dod_trans_dod_, omatadd);
  static constexpr auto omatcopy2_par = DOD_ROUTINE(T, dod_trans_dod_, omatcopy2_par);
  static constexpr auto omatadd_par = DOD_ROUTINE(T, dod_trans_dod_, omatadd_par);
  static constexpr auto square = DOD_ROUTINE(T, dod_trans_dod_, imatcopy_square_t_par);
  static constexpr auto imatcopy_batch = DOD_ROUTINE(T, dod_trans_dod_, imatcopy_batch_par);
  static constexpr auto omatcopy_batch = DOD_ROUTINE(T, dod_trans_dod_, omatcopy_batch_par);
  static constexpr auto imatcopy_strided =
      DOD_ROUTINE(T, dod_trans_dod_, imatcopy_batch_strided_par);
  static constexpr auto omatcopy_strided =
      DOD_ROUTINE(T, dod_trans_dod_, omatcopy_batch_strided_par);
  static constexpr auto omatadd_strided = DOD_ROUTINE(T, dod_trans_dod_, omatadd_batch_strided_par);
};

// One matrix in an array: where element (i, j) stands.
struct Layout {
  bool row_major;
  // Both distances count elements: ld from one row (or column, if not row_major) to the next,
  // stride between neighbours within it.
  int64_t ld, stride = 1;
  // With ld 10 and stride 3, element (2, 1) is at 2 * 10 + 1 * 3 = 23 in row order and at 2 * 3 +
  // 1 * 10 = 16 in column order.
  int64_t operator()(int64_t i, int64_t j) const {
    return row_major ? i * ld + j * stride : i * stride + j * ld;
  }
};

// 'R' is not among the letters because it conjugates without transposing; element() tests for
// conjugation separately.
bool transposes(char trans) { return std::strchr("TtCc", trans); }

// Element (i, j) of alpha op(A).
template <class T>
T element(char trans, T alpha, const T* a, Layout at, int64_t i, int64_t j) {
  // The indices i and j belong to the result, so a transposed A is read with them swapped.
  const T x = transposes(trans) ? a[at(j, i)] : a[at(i, j)];
  // Only the element is conjugated, never alpha.
  return alpha * test::conj_if(std::strchr("RrCc", trans), x);
}

template <class T>
class MatrixCopy : public test::ThreadedTest {
 protected:
  // The complex factor has an imaginary part, so conjugating the product instead of the element
  // would give a different result.
  static T alpha() {
    if constexpr (test::is_complex<T>) return {0.5, -2};
    return T(0.5);
  }
};
TYPED_TEST_SUITE(MatrixCopy, test::Precisions);

struct Size {
  int64_t rows, cols;
};

TYPED_TEST(MatrixCopy, CopiesAndAdds) {
  using T = TypeParam;
  using Routines = Routines<T>;
  for (const auto [rows, cols] : {Size{1, 1}, {3, 70}, {37, 45}, {300, 201}, {40'000, 3}}) {
    for (const char ordering : {'R', 'c'}) {
      for (const char trans : {'N', 't', 'R', 'c'}) {
        for (const int64_t stride : {1, 3}) {
          for (const T factor : {T(1), this->alpha()}) {
            SCOPED_TRACE(testing::Message() << rows << " x " << cols << ' ' << ordering << trans
                                            << " stride " << stride);
            const bool row_major = ordering == 'R', turned = transposes(trans);
            const int64_t b_rows = turned ? cols : rows, b_cols = turned ? rows : cols;
            // One element more than a line needs: 3 x 70 in row order with stride 3 gives 70 * 3 +
            // 1 = 211. B gets two more, so that the two leading dimensions can't be mixed up
            // unnoticed when the lines are equally long.
            const Layout of_a = {row_major, (row_major ? cols : rows) * stride + 1, stride};
            const Layout of_b = {row_major, (row_major ? b_cols : b_rows) * stride + 2, stride};
            const int64_t a_size = of_a.ld * (row_major ? rows : cols);
            const int64_t b_size = of_b.ld * (row_major ? b_rows : b_cols);
            const test::Vector<T> a = test::random_vector<T>(a_size);
            // The 7 stays wherever no element belongs, in the gaps and between strided elements,
            // and the copies must leave it there.
            test::Vector<T> expected(b_size, T(7));
            for (int64_t i = 0; i < b_rows; ++i) {
              for (int64_t j = 0; j < b_cols; ++j) {
                expected[of_b(i, j)] = element(trans, factor, a.data(), of_a, i, j);
              }
            }
            for (const auto copy : {Routines::omatcopy2, Routines::omatcopy2_par}) {
              test::Vector<T> b(b_size, T(7));
              copy(ordering, trans, rows, cols, factor, a.data(), of_a.ld, stride, b.data(),
                   of_b.ld, stride);
              EXPECT_LT(test::max_difference(b, expected), test::tolerance<T>());
            }
            // The sums take no strides, so they are checked for dense lines only.
            if (stride > 1) continue;
            // The same matrix once more, as it stands in B.
            for (const auto add : {Routines::omatadd, Routines::omatadd_par}) {
              test::Vector<T> c(b_size, T(7));
              // The sizes are those of the result, whereas the copy above takes those of A. The
              // second operand is the expected copy with a factor of 2, so the sum is three times
              // that copy.
              add(ordering, trans, 'N', b_rows, b_cols, factor, a.data(), of_a.ld, T(2),
                  expected.data(), of_b.ld, c.data(), of_b.ld);
              double worst = 0;
              for (int64_t i = 0; i < b_rows; ++i) {
                for (int64_t j = 0; j < b_cols; ++j) {
                  const int64_t at = of_b(i, j);
                  worst = std::max(worst, double(std::abs(c[at] - T(3) * expected[at])));
                }
              }
              EXPECT_LT(worst, test::tolerance<T>());
            }
          }
        }
      }
    }
  }
  const T a = 1;
  T b = 7;
  for (const auto copy : {Routines::omatcopy2, Routines::omatcopy2_par}) {
    // An unknown ordering or operation must leave B as it is.
    copy('x', 'N', 1, 1, a, &a, 1, 1, &b, 1, 1);
    copy('R', 'x', 1, 1, a, &a, 1, 1, &b, 1, 1);
    EXPECT_EQ(b, T(7));
  }
}

// All pairs of operations. Each element has the same bits, whichever thread and register it is in.
TYPED_TEST(MatrixCopy, AddsInAllDirections) {
  using T = TypeParam;
  using Routines = Routines<T>;
  // One ld serves both orderings and also the transposed operands, so it has to cover the longer
  // side, 150, and the arrays hold ld * ld elements.
  const int64_t rows = 150, cols = 101, ld = 160;
  const test::Vector<T> a = test::random_vector<T>(ld * ld, 1),
                        b = test::random_vector<T>(ld * ld, 2);
  const T alpha = this->alpha(), beta = T(3) * alpha;
  for (const int32_t code_path : {dod::kSse4, dod::kAvx2, dod::kAvx512}) {
    this->pretend(code_path);
    for (const char ordering : {'R', 'C'}) {
      for (const char transa : {'N', 'T', 'R', 'C'}) {
        for (const char transb : {'N', 'T', 'R', 'C'}) {
          const Layout at = {ordering == 'R', ld};
          test::Vector<T> c(ld * ld, T(7)), on_threads = c, expected = c;
          for (int64_t i = 0; i < rows; ++i) {
            for (int64_t j = 0; j < cols; ++j) {
              expected[at(i, j)] = element(transa, alpha, a.data(), at, i, j) +
                                   element(transb, beta, b.data(), at, i, j);
            }
          }
          // The parameter c hides the vector of that name, so both routines run with the same
          // arguments and differ only in where they write.
          const auto add = [&](auto routine, T* c) {
            routine(ordering, transa, transb, rows, cols, alpha, a.data(), ld, beta, b.data(), ld,
                    c, ld);
          };
          add(Routines::omatadd, c.data());
          add(Routines::omatadd_par, on_threads.data());
          SCOPED_TRACE(testing::Message() << code_path << ordering << transa << transb);
          EXPECT_LT(test::max_difference(c, expected), test::tolerance<T>());
          // An exact comparison, unlike the one before it: splitting the work must not change the
          // rounding of any element, and the untouched 7s are compared too.
          EXPECT_EQ(c, on_threads);
        }
      }
    }
  }
}

// Results that go past the caches, in whole lines wherever they begin.
TYPED_TEST(MatrixCopy, TransposesLargeMatrices) {
  using T = TypeParam;
  // Starting 3 elements into the array shifts the result against the cache lines, and those 3
  // elements must keep their 7.
  const int64_t rows = 1101, cols = 1003, lda = 1105, ldb = 1008, first = 3;
  const test::Vector<T> a = test::random_vector<T>(lda * cols);
  test::Vector<T> expected(first + ldb * rows, T(7));
  for (int64_t i = 0; i < rows; ++i) {
    for (int64_t j = 0; j < cols; ++j) expected[first + j + i * ldb] = a[i + j * lda];
  }
  for (const int32_t code_path : {dod::kSse4, dod::kAvx2, dod::kAvx512}) {
    this->pretend(code_path);
    test::Vector<T> b(expected.size(), T(7));
    Routines<T>::omatcopy2('C', 'T', rows, cols, T(1), a.data(), lda, 1, b.data() + first, ldb, 1);
    // With a factor of 1 nothing is rounded, so the copy has to be exact.
    EXPECT_EQ(b, expected) << code_path;
  }
}

TYPED_TEST(MatrixCopy, TurnsInPlace) {
  using T = TypeParam;
  for (const bool short_of_memory : {false, true}) {
    for (const auto [rows, cols] : {Size{1, 5}, {6, 4}, {17, 40}, {50, 50}}) {
      for (const char ordering : {'R', 'C'}) {
        for (const char trans : {'N', 'T', 'R', 'C'}) {
          // The leading dimension can shrink or grow in the same call. For 6 x 4 in row order,
          // transposed with gaps 3 and 0, it goes from 7 to 6.
          for (const auto [gap, b_gap] : {std::pair{3, 0}, {0, 3}, {3, 3}}) {
            SCOPED_TRACE(testing::Message() << rows << " x " << cols << ' ' << ordering << trans
                                            << " gaps " << gap << b_gap);
            const bool row_major = ordering == 'R', turned = transposes(trans);
            const int64_t b_rows = turned ? cols : rows, b_cols = turned ? rows : cols;
            const Layout from = {row_major, (row_major ? cols : rows) + gap},
                         to = {row_major, (row_major ? b_cols : b_rows) + b_gap};
            const test::Vector<T> a = test::random_vector<T>(60 * 60);
            test::Vector<T> b = a;
            {
              // The failing allocation is confined to these braces, so that it is over before the
              // test allocates its own expected array. Short of memory or not, the same result is
              // required.
              const test::FailingAllocation failing(short_of_memory ? 1 : 1000, true);
              Routines<T>::imatcopy(ordering, trans, rows, cols, this->alpha(), b.data(), from.ld,
                                    to.ld);
            }
            test::Vector<T> expected = a;
            for (int64_t i = 0; i < rows; ++i) {  // where elements stood, anything may be left
              for (int64_t j = 0; j < cols; ++j) expected[from(i, j)] = b[from(i, j)];
            }
            // Has to come after the loop that takes over the leftovers of b. Where old and new
            // places overlap, the computed value must win; in the other order b would be compared
            // with itself there. Places in neither layout keep the value from a.
            for (int64_t i = 0; i < b_rows; ++i) {
              for (int64_t j = 0; j < b_cols; ++j) {
                expected[to(i, j)] = element(trans, this->alpha(), a.data(), from, i, j);
              }
            }
            EXPECT_LT(test::max_difference(b, expected), test::tolerance<T>());
          }
        }
      }
    }
  }
}

// Squares that are turned in registers, wherever cache lines begin. A real factor leaves the parts
// of a complex number apart, also of an infinite one.
TYPED_TEST(MatrixCopy, TurnsSquaresInRegisters) {
  using T = TypeParam;
  struct Case {
    int64_t n, ld, first;
  };
  for (const auto [n, ld, first] :
       {Case{128, 128, 0}, {131, 192, 3}, {150, 255, 1}, {97, 257, 5}}) {
    // The factor has the real type, so the expected product scales each part by itself. In a full
    // complex product with (2, 0), the infinite part times 0 would be NaN and spoil the other
    // part.
    for (const test::Real<T> factor : {1, 2}) {
      for (const int32_t code_path : {dod::kSse4, dod::kAvx2, dod::kAvx512}) {
        this->pretend(code_path);
        test::Vector<T> a = test::random_vector<T>(first + ld * n);
        // Row 20, column 30 lies inside even the smallest square, 97, and its value must arrive at
        // row 30, column 20.
        a[first + 20 + 30 * ld] = std::numeric_limits<test::Real<T>>::infinity();
        test::Vector<T> expected = a;
        for (int64_t i = 0; i < n; ++i) {
          for (int64_t j = 0; j < n; ++j) {
            expected[first + j + i * ld] = test::conj_if(true, a[first + i + j * ld]) * factor;
          }
        }
        Routines<T>::imatcopy('C', 'C', n, n, factor, a.data() + first, ld, ld);
        EXPECT_EQ(a, expected) << n << " ld " << ld << " factor " << factor << ' ' << code_path;
      }
    }
  }
}

// A caller's kernel: the columns of each thread, with a stride of the team.
template <class T>
void transpose_share(uint64_t n, T* a, uint64_t lda, int32_t thread, int32_t threads) {
  // With n = 5 and two threads, thread 0 takes columns 0, 2 and 4, and thread 1 takes 1 and 3.
  for (uint64_t j = thread; j < n; j += threads) {
    // Starting below the diagonal swaps each pair once, by the thread that owns the smaller index,
    // so threads never touch the same element. Starting at 0 would swap pairs back.
    for (uint64_t i = j + 1; i < n; ++i) std::swap(a[i + j * lda], a[j + i * lda]);
  }
}

TYPED_TEST(MatrixCopy, TransposesSquaresWithTheCallersKernel) {
  using T = TypeParam;
  const int64_t n = 301, lda = 310;
  const test::Vector<T> a = test::random_vector<T>(lda * n);
  test::Vector<T> b = a;
  EXPECT_EQ(Routines<T>::square(n, b.data(), lda, transpose_share<T>), 1);
  for (int64_t i = 0; i < n; ++i) {
    for (int64_t j = 0; j < n; ++j) ASSERT_EQ(b[i + j * lda], a[j + i * lda]) << i << ' ' << j;
  }
  b = a;
  // For a square this small the routine returns 0 and leaves the matrix alone, so a caller has to
  // look at the result to know whether the work was done.
  EXPECT_EQ(Routines<T>::square(5, b.data(), lda, transpose_share<T>), 0);
  EXPECT_EQ(b, a);
}

template <class T, class Int>
void check_groups(int32_t int_width) {
  // The middle group is empty; the last one has work for several threads.
  const Int rows[] = {3, 100, 120}, cols[] = {5, 100, 90}, lda[] = {4, 100, 121},
            ldb[] = {5, 100, 90}, sizes[] = {2, 0, 9};
  const char trans[] = {'T', 'N', 'T'};
  const T alpha[] = {T(2), T(100), T(3)};
  std::vector<test::Vector<T>> a, b;
  std::vector<T*> a_at, b_at;
  // 11 is the sum of the group sizes, 2 + 0 + 9. The arrays of 121 * 121 have room for the largest
  // layout, 121 * 90 before the turn and 90 * 120 after it.
  for (int k = 0; k < 11; ++k) {
    a.push_back(test::random_vector<T>(121 * 121, k));
    b.emplace_back(121 * 121);
  }
  for (auto& x : a) a_at.push_back(x.data());
  for (auto& x : b) b_at.push_back(x.data());
  // The in-place batch overwrites a, so the check needs this copy. For the same reason the copying
  // batch, which reads a, runs first.
  std::vector<test::Vector<T>> originals = a;
  test::reset_kernel_calls();
  Routines<T>::omatcopy_batch('C', trans, rows, cols, alpha, a_at.data(), lda, b_at.data(), ldb, 3,
                              sizes, int_width);
  EXPECT_GT(test::kernel_calls("omatcopy2").threads, 1);
  Routines<T>::imatcopy_batch('C', trans, rows, cols, alpha, a_at.data(), lda, ldb, 3, sizes,
                              int_width);
  EXPECT_GT(test::kernel_calls("imatcopy").threads, 1);
  for (int k = 0; k < 11; ++k) {
    // Matrices 0 and 1 belong to the first group and 2 to 10 to the last. The empty group must use
    // up no pointers, or the last one would start at the wrong matrix.
    const int g = k < 2 ? 0 : 2;
    for (int64_t i = 0; i < rows[g]; ++i) {
      for (int64_t j = 0; j < cols[g]; ++j) {
        const T expected = alpha[g] * originals[k][i + j * lda[g]];
        ASSERT_EQ(b[k][j + i * ldb[g]], expected) << k;
        ASSERT_EQ(a[k][j + i * ldb[g]], expected) << k;
      }
    }
  }
}

TYPED_TEST(MatrixCopy, RunsBatchesOfGroups) {
  // The argument tells the routine how wide the integers in the arrays are, so it must fit the
  // type: 1 goes with 32 bits, 0 and 2 with 64.
  check_groups<TypeParam, int32_t>(1);
  check_groups<TypeParam, int64_t>(0);
  check_groups<TypeParam, int64_t>(2);
}

// Few large matrices use all threads as well.
TYPED_TEST(MatrixCopy, RunsStridedBatches) {
  using T = TypeParam;
  for (const int64_t count : {2, 40}) {
    // Consecutive matrices are one element further apart than their size: 60 * 63 + 1 = 3781 for
    // the batch of 40.
    const int64_t n = count == 2 ? 400 : 60, m = n + 3, stride = n * m + 1;
    const test::Vector<T> a = test::random_vector<T>(stride * count);
    test::Vector<T> b(a.size()), c(a.size()), d = a;
    test::reset_kernel_calls();
    Routines<T>::omatcopy_strided('R', 'T', n, m, T(2), a.data(), m, stride, b.data(), n, stride,
                                  count);
    // For the batch of two, more than two threads means that single matrices were divided as well.
    EXPECT_GT(test::kernel_calls("omatcopy2").threads, 2);
    // Depends on b from the call before: b holds twice the transposed A, so the sum is x + 2 * 2x
    // = 5x.
    Routines<T>::omatadd_strided('R', 'T', 'N', m, n, T(1), a.data(), m, stride, T(2), b.data(), n,
                                 stride, c.data(), n, stride, count);
    Routines<T>::imatcopy_strided('R', 'T', n, m, T(2), d.data(), m, n, stride, count);
    for (int64_t k = 0; k < count; ++k) {
      for (int64_t i = 0; i < n; ++i) {
        for (int64_t j = 0; j < m; ++j) {
          const T x = a[k * stride + i * m + j];
          // Rows of the result have n elements. With n = 60 and m = 63, element (2, 5) of matrix 1
          // moves from 3781 + 2 * 63 + 5 = 3912 to 3781 + 5 * 60 + 2 = 4083.
          const int64_t to = k * stride + j * n + i;
          ASSERT_EQ(b[to], T(2) * x);
          ASSERT_EQ(d[to], T(2) * x);
          ASSERT_LT(std::abs(c[to] - T(5) * x), test::tolerance<T>());
        }
      }
    }
  }
}

}  // namespace
