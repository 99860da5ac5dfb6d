// Smoothers of sparse handles against plain loops over their definitions, before and after an
// analysis.
#include <dlfcn.h>
#include <dod/serv.h>
#include <dod/sparse.h>

#include <atomic>

#include "core/spblas/csr.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/sparse/blocks.hpp"
#include "tests/sparse/natural_order.hpp"

namespace {

using namespace test;

// Looks up the C routines for a value type and an index type, so that the tests below are written
// once for all kinds.
template <class T, class I>
struct Routines {
  static constexpr auto mv = DOD_SPARSE_ROUTINE(T, I, mv);
  static constexpr auto trsv = DOD_SPARSE_ROUTINE(T, I, trsv);
  static constexpr auto symgs = DOD_SPARSE_ROUTINE(T, I, symgs);
  static constexpr auto symgs_mv = DOD_SPARSE_ROUTINE(T, I, symgs_mv);
  static constexpr auto sorv = DOD_SPARSE_ROUTINE(T, I, sorv);
  static constexpr auto lu_smoother = DOD_SPARSE_ROUTINE(T, I, lu_smoother);
};

// The set_ routines note what a handle will be used for, and a later optimize() prepares it. The
// others take a hint and prepare one smoother at once. None depends on the value type, which the
// handle knows.
template <class I>
struct Analysis {
  static constexpr auto set_sv = DOD_HANDLE_ROUTINE(I, set_sv_hint);
  static constexpr auto set_symgs = DOD_HANDLE_ROUTINE(I, set_symgs_hint);
  static constexpr auto set_sorv = DOD_HANDLE_ROUTINE(I, set_sorv_hint);
  static constexpr auto set_lu = DOD_HANDLE_ROUTINE(I, set_lu_smoother_hint);
  static constexpr auto symgs = DOD_HANDLE_ROUTINE(I, optimize_csr_symgs);
  static constexpr auto sorv = DOD_HANDLE_ROUTINE(I, optimize_csr_sorv);
  static constexpr auto csr_lu = DOD_HANDLE_ROUTINE(I, optimize_csr_lu_smoother);
  static constexpr auto bsr_lu = DOD_HANDLE_ROUTINE(I, optimize_bsr_lu_smoother);
};

template <class K>
class SmootherTest : public TeamTest<8> {};
TYPED_TEST_SUITE(SmootherTest, Kinds);

// Runs check() on 8 threads, on 3, on 1 and inside a parallel region.
template <class Check>
void on_any_threads(const Check& check) {
  for (int threads : {8, 3, 1}) {
    dod_serv_set_num_threads(threads);
    check();
  }
  // Both threads of the region run check() at the same time, so what it writes has to be its own.
  // The callers below copy their vectors inside the lambda for this reason.
  dod_serv_set_num_threads(8);
#pragma omp parallel num_threads(2)
  check();
}

// Blocks on the diagonal and some a while before and after them, so that levels are wide. Some
// columns may follow the square part.
template <class T>
Triplets<T> layered(int64_t block_rows, int64_t size = 1, int64_t more_columns = 0) {
  std::mt19937_64 random(7);
  // With 6000 rows far is 1200, and the nearest entry to the left is 1200 columns away. Rows 0 to
  // 1199 wait for nothing in a forward sweep, the next 1200 wait only for rows among these, and so
  // on: five wide levels.
  const int64_t far = block_rows / 5, order = block_rows * size;
  Triplets<T> made{order, order + more_columns * size, {}};
  for (int64_t row = 0; row < order; ++row) {
    // The offsets are not in ascending order, so the entries of a row are made unsorted.
    for (const int64_t offset : {far + 13, -far, int64_t{0}, far, -far - 11}) {
      const int64_t block = row / size + offset;
      // Blocks beyond the rows are kept as long as they are within the additional columns.
      if (block < 0 || block >= block_rows + more_columns) continue;
      for (int64_t column = block * size; column < (block + 1) * size; ++column) {
        // A row meets at most five blocks of `size` elements. Dividing by 4 * size bounds their
        // sum by 5/4 of the largest random value, whatever the size of a block.
        const T value = random_value<T>(random) / Real<T>(4 * size);
        // The diagonal is real also for complex types, as a Hermitian matrix needs, and the 2
        // keeps it large beside the rest.
        made.entries.push_back({row, column, row == column ? T(2 + std::real(value)) : value});
      }
    }
  }
  return made;
}

// A matrix by rows, in which a plain loop works in place.
template <class T>
struct Plain {
  std::vector<std::vector<Triplet<Wide<T>>>> rows;

  // Entries keep their order within a row, and repeated ones stay apart; relax() adds them up.
  explicit Plain(const Triplets<Wide<T>>& a) : rows(a.rows) {
    for (const auto& e : a.entries) rows[e.row].push_back(e);
  }

  // x[row] = (1 - omega) x[row] + omega (b - the others) / the diagonal. With omega 1 the old
  // element may be NaN.
  void relax(int64_t row, Wide<T> omega, const Vector<T>& b, std::vector<Wide<T>>& x) const {
    // x holds new elements for rows already done and old ones for the rest, which makes a loop
    // over relax() a Gauss-Seidel sweep. With omega 1.25, a remainder of 4, a diagonal of 2 and an
    // old element of 1 the result is 2.5 - 0.25 = 2.25.
    Wide<T> left = b[row], diagonal{};
    for (const auto& e : rows[row]) {
      if (e.column == row) {
        diagonal += e.value;
      } else {
        left -= e.value * x[e.column];
      }
    }
    // For omega 1 the second term is left out and not multiplied by zero, because 0 * NaN is NaN.
    x[row] = omega * left / diagonal + (omega == Wide<T>(1) ? 0 : (Wide<T>(1) - omega) * x[row]);
  }
};

template <class T>
std::vector<Wide<T>> scaled(T alpha, const Vector<T>& x) {
  // Multiplying would keep a NaN or an infinite element, while a factor of 0 has to give zeros.
  if (alpha == T(0)) return std::vector<Wide<T>>(x.size());  // whatever x holds
  std::vector<Wide<T>> made(x.begin(), x.end());
  for (auto& element : made) element *= widen(alpha);
  return made;
}

template <class T>
Vector<T> narrowed(const std::vector<Wide<T>>& x) {
  return {x.begin(), x.end()};
}

// The reference for symgs: x is scaled by alpha, then all rows are relaxed from first to last and
// from last to first. The second loop starts from the result of the first.
template <class T>
Vector<T> plain_sweep(const Triplets<Wide<T>>& a, T alpha, const Vector<T>& b, const Vector<T>& x) {
  const Plain<T> plain(a);
  auto swept = scaled(alpha, x);
  for (int64_t row = 0; row < a.rows; ++row) plain.relax(row, 1, b, swept);
  for (int64_t row = a.rows; row-- > 0;) plain.relax(row, 1, b, swept);
  return narrowed<T>(swept);
}

// Both triangles of what the descriptor names.
template <class T>
Triplets<T> written_out(const Triplets<T>& stored, const sparse_descr& descr) {
  // Writes out the entries that the descriptor implies, such as the mirrored triangle of a
  // symmetric matrix, and rounds them back to T so that a handle can be made of them.
  Triplets<T> made{stored.rows, stored.columns, {}};
  for (const auto& e : operand(stored, kPlain, descr).entries) {
    made.entries.push_back({e.row, e.column, T(e.value)});
  }
  return made;
}

TYPED_TEST(SmootherTest, SweepsWithGaussSeidel) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const auto stored = layered<T>(6000);
  const auto b = random_vector<T>(stored.rows, 2);
  auto x = random_vector<T>(stored.rows, 3);
  x[0] = T(NAN);  // overwritten before anything reads it
  for (const sparse_descr& descr : {sparse_descr{kGeneral, 0, 0},
                                    {kGeneral, kLower, kUnit},
                                    {kSymmetric, kLower, kStored},
                                    {kSymmetric, kUpper, kStored},
                                    {kSymmetric, kAll, kStored},
                                    {kSymmetric, kLower, kUnit},
                                    {kHermitian, kLower, kStored},
                                    {kHermitian, kUpper, kStored},
                                    {kTriangular, kUpper, kStored},
                                    {kBlockTriangular, kLower, kUnit},
                                    {kDiagonal, 0, kStored}}) {
    // With kAll the handle has to hold both triangles itself. The stored matrix isn't symmetric,
    // so a symmetric one is written out first, and the reference then reads it as a general one.
    const bool is_full = descr.fill == kAll,
               has_analysis = descr.type == kSymmetric && descr.diag == kStored;
    const auto given = is_full ? written_out(stored, {kSymmetric, kLower, kStored}) : stored;
    const auto a = operand(given, kPlain, is_full ? sparse_descr{kGeneral, 0, 0} : descr);
    for (const bool analysed : {false, true}) {
      const Stored<T, I> handle(given, 'r', 1, 2);
      if (analysed) {
        ASSERT_EQ(Analysis<I>::set_symgs(handle, kPlain, descr, 100), 0);
        // Only symmetric descriptors with a stored diagonal can be prepared. For the others
        // optimize() returns 6, and the sweeps below must work all the same.
        ASSERT_EQ(ForAll<I>::optimize(handle), has_analysis ? 0 : 6);
      }
      for (const T alpha : {T(1), T(-0.5), T(0)}) {
        SCOPED_TRACE(testing::Message() << descr.type << ' ' << descr.fill << ' ' << descr.diag
                                        << ' ' << alpha << ' ' << analysed);
        // With alpha 0 the start may not be read at all, so one NaN that slips through would show
        // in the result.
        const auto start = alpha == T(0) ? Vector<T>(x.size(), T(NAN)) : x;
        const auto swept = plain_sweep(a, alpha, b, start);
        // The second result of symgs_mv: the matrix times the vector after the sweep, not before
        // it.
        const auto product = plain_product(a, 1, T(1), swept, T(), swept);
        on_any_threads([&] {
          auto from = start;
          EXPECT_EQ((Routines<T, I>::symgs(kPlain, handle, descr, alpha, b.data(), from.data())),
                    0);
          EXPECT_LT(max_difference(from, swept), 10 * tolerance<T>(5));
          // The first call has overwritten the vector with its result, so the second needs the
          // start again.
          from = start;
          // Begins as NaN, so that an element which is never written can't go unnoticed.
          Vector<T> y(x.size(), T(NAN));
          EXPECT_EQ((Routines<T, I>::symgs_mv(kPlain, handle, descr, alpha, b.data(), from.data(),
                                              y.data())),
                    0);
          EXPECT_LT(max_difference(from, swept), 10 * tolerance<T>(5));
          // The product is taken from a vector that has rounding errors of its own, hence ten
          // times the tolerance of the sweep.
          EXPECT_LT(max_difference(y, product), 100 * tolerance<T>(5));
        });
      }
    }
  }
}

// Without a lower triangle the start has no part in the result, however large it is.
TYPED_TEST(SmootherTest, ForgetsTheStart) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  auto stored = layered<T>(600);
  // What remains is upper triangular. The backward pass begins with the last row, which depends on
  // b alone, and each row above it reads only elements that are already new.
  std::erase_if(stored.entries, [](const auto& e) { return e.column < e.row; });
  const auto b = random_vector<T>(600, 2);
  const auto expected =
      plain_sweep(operand(stored, kPlain, {kGeneral, 0, 0}), T(1), b, Vector<T>(600, T(0)));
  const Stored<T, I> a(stored, 'r', 0);
  // Sums kept from the forward pass would bring errors in the size of 1e12, or a NaN from the
  // difference of two infinite numbers. The result has to be that of a start with zeros.
  for (const double start : {1e12, double(INFINITY)}) {
    Vector<T> x(600, T(start));
    ASSERT_EQ((Routines<T, I>::symgs(kPlain, a, {kGeneral, 0, 0}, T(1), b.data(), x.data())), 0);
    EXPECT_LT(max_difference(x, expected), 10 * tolerance<T>(5)) << start;
  }
}

// Solves of symmetric types take the triangle that they name.
TYPED_TEST(SmootherTest, SweepsSolvesAndMultipliesInWhicheverOrderPrepared) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  // Both triangles are stored, so the same handle data suits a descriptor that names one of them
  // and one that names all.
  const auto stored = written_out(layered<T>(6000), {kSymmetric, kLower, kStored});
  const auto b = random_vector<T>(stored.rows, 2), x = random_vector<T>(stored.rows, 3);
  for (const uint32_t fill : {kLower, kAll}) {
    const sparse_descr descr{kSymmetric, fill, kStored};
    const auto a = operand(stored, kPlain, {kGeneral, 0, 0});
    const auto swept = plain_sweep(a, T(1), b, x);
    const auto product = plain_product(a, 1, T(1), x, T(), x);
    // The lower triangle times x, so a solve with that triangle has to return x. The same goes for
    // the upper one below.
    const auto below =
        plain_product(operand(stored, kPlain, {kTriangular, kLower, kStored}), 1, T(1), x, T(), x);
    const auto above =
        plain_product(operand(stored, kPlain, {kTriangular, kUpper, kStored}), 1, T(1), x, T(), x);
    // The letters stand for the hints of a sweep, a product and a solve. They begin in
    // alphabetical order, which next_permutation needs to go through all six orders.
    std::string order = "gms";
    do {
      SCOPED_TRACE(testing::Message() << fill << ' ' << order);
      const Stored<T, I> handle(stored, 'r', 0);
      // Returns the status and leaves its judgement to the caller. The result is compared only
      // when the solve was done.
      const auto solve = [&](const Vector<T>& product, uint32_t fill) {
        Vector<T> y(product);
        const sparse_descr named{kSymmetric, fill, kStored};
        const int32_t status =
            Routines<T, I>::trsv(kPlain, T(1), handle, named, product.data(), y.data());
        if (status == 0) EXPECT_LT(max_difference(y, x), 10 * tolerance<T>(5));
        return status;
      };
      // A solve that names a symmetric type is refused as long as nothing has been prepared.
      EXPECT_EQ(solve(below, kLower), 6);
      for (const char hint : order) {
        if (hint == 'g') EXPECT_EQ(Analysis<I>::set_symgs(handle, kPlain, descr, 100), 0);
        if (hint == 'm') EXPECT_EQ(ForAll<I>::set_mv(handle, kPlain, descr, 100), 0);
        if (hint == 's')
          EXPECT_EQ(Analysis<I>::set_sv(handle, kPlain, {kSymmetric, kLower, kStored}, 100), 0);
        // Runs after each hint and not once at the end, so a later preparation meets what the
        // earlier ones left in the handle.
        ASSERT_EQ(ForAll<I>::optimize(handle), 0);
      }
      on_any_threads([&] {
        EXPECT_EQ(solve(below, kLower), 0);
        // If the hint for the sweep and the product named the lower triangle, nothing is prepared
        // for the upper one, and the solve is refused with 6.
        EXPECT_EQ(solve(above, kUpper), fill == kAll ? 0 : 6);
        Vector<T> y(x);
        // y begins as x, the start of the sweep, and takes the result. The product afterwards
        // overwrites it, as its factor for the old y is 0.
        EXPECT_EQ((Routines<T, I>::symgs(kPlain, handle, descr, T(1), b.data(), y.data())), 0);
        EXPECT_LT(max_difference(y, swept), 10 * tolerance<T>(5));
        EXPECT_EQ((Routines<T, I>::mv(kPlain, T(1), handle, descr, x.data(), T(0), y.data())), 0);
        EXPECT_LT(max_difference(y, product), 10 * tolerance<T>(5));
      });
    } while (std::next_permutation(order.begin(), order.end()));
  }
}

// Neighbours on a grid, in planes that may be coupled to each other. The lengths of lines and
// planes fit no vector register.
template <class T>
Triplets<T> grid(bool has_coupled_planes) {
  // A line has 27 nodes, a plane 23 * 27 = 621, and the 11 planes have 6831 together.
  constexpr int64_t kLine = 27, kPlane = 23 * kLine, kRows = 11 * kPlane;
  std::mt19937_64 random(9);
  Triplets<T> made{kRows, kRows, {}};
  for (int64_t row = 0; row < kRows; ++row) {
    const auto couple = [&](bool is_inside, int64_t column) {
      if (is_inside) made.entries.push_back({row, column, random_value<T>(random) / Real<T>(7)});
    };
    // The couplings are listed by ascending column, so unlike in layered() the rows are sorted.
    // Each condition keeps the ends of a line, a plane or the grid from being tied to nodes that
    // are no neighbours.
    couple(has_coupled_planes && row >= kPlane, row - kPlane);
    couple(row % kPlane >= kLine, row - kLine);
    couple(row % kLine > 0, row - 1);
    // At most six neighbours with values divided by 7 stand beside this 2, so their sum stays
    // below the largest random value.
    made.entries.push_back({row, row, T(2)});
    couple(row % kLine < kLine - 1, row + 1);
    couple(row % kPlane < kPlane - kLine, row + kLine);
    couple(has_coupled_planes && row < kRows - kPlane, row + kPlane);
  }
  return made;
}

// An infinite element may only get to rows that have to do with it.
TYPED_TEST(SmootherTest, SweepsAndSolvesOnGrids) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  for (const bool is_infinite : {false, true}) {
    // In the turn with an infinite element the planes are separate, so that it can't properly get
    // out of its own.
    const auto stored = grid<T>(!is_infinite);
    const int64_t plane = stored.rows / 11;
    const auto a = operand(stored, kPlain, {kGeneral, 0, 0});
    // The lower solve uses the stored diagonal, the upper one ones in its place. Both triangles
    // come from the handle that is prepared for the sweep.
    const auto lower = operand(stored, kPlain, {kTriangular, kLower, kStored}),
               upper = operand(stored, kPlain, {kTriangular, kUpper, kUnit});
    const auto x = random_vector<T>(stored.rows, 3);
    const auto below = plain_product(lower, 1, T(1), x, T(), x);
    const auto above = plain_product(upper, 1, T(1), x, T(), x);
    auto b = random_vector<T>(stored.rows, 2);
    const auto swept = plain_sweep(a, T(0.5), b, x);
    // Set after the reference has been computed, which therefore stays finite. Row 100 of plane 5
    // is hit, with five planes on either side.
    if (is_infinite) b[5 * plane + 100] = INFINITY;
    const Stored<T, I> handle(stored, 'r', 1);
    // The values aren't symmetric. With kAll both triangles are read as they are stored, which is
    // why the reference treats the matrix as a general one.
    ASSERT_EQ(Analysis<I>::set_symgs(handle, kPlain, {kSymmetric, kAll, kStored}, 100), 0);
    ASSERT_EQ(ForAll<I>::optimize(handle), 0);
    // In the planes that have nothing to do with it.
    const auto difference = [&](Vector<T> y, const Vector<T>& expected) {
      // Replaces plane 5 by the expected values, so whatever the infinite element did there isn't
      // judged. All other planes have to be right, also where they are worked on together with it.
      if (is_infinite) std::copy_n(&expected[5 * plane], plane, &y[5 * plane]);
      return max_difference(y, expected);
    };
    on_any_threads([&] {
      SCOPED_TRACE(is_infinite);
      auto y = x;
      EXPECT_EQ((Routines<T, I>::symgs(kPlain, handle, {kSymmetric, kAll, kStored}, T(0.5),
                                       b.data(), y.data())),
                0);
      EXPECT_LT(difference(y, swept), 10 * tolerance<T>(7));
      const auto solve = [&](const sparse_descr& descr, Vector<T> y) {
        if (is_infinite) y[5 * plane + 100] = INFINITY;
        // Right side and result are the same array. It came by value, so the product outside stays
        // intact for other threads.
        EXPECT_EQ((Routines<T, I>::trsv(kPlain, T(1), handle, descr, y.data(), y.data())), 0);
        EXPECT_LT(difference(y, x), 10 * tolerance<T>(7));
      };
      solve({kTriangular, kLower, kStored}, {below.begin(), below.end()});
      solve({kTriangular, kUpper, kUnit}, {above.begin(), above.end()});
    });
  }
}

TEST(GaussSeidelTest, SolvesOnAllThreadsOnceAnalysed) {
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(8);
  const Stored<double, int32_t> handle(layered<double>(6000), 'r', 0);
  const std::vector<double> b(6000, 1.0);
  std::vector<double> x(b);
  // The first turn sweeps before any analysis and leaves the counter at 2. It ends with a hint and
  // optimize(), after which the same call has to leave it at 0.
  for (const int expected : {2, 0}) {
    // Reset before the call, so that only this sweep is counted.
    in_natural_order = 0;
    ASSERT_EQ(dod_sparse_d_symgs_i4(kPlain, handle, {kSymmetric, kUpper, kStored}, 1.0, b.data(),
                                    x.data()),
              0);
    EXPECT_EQ(in_natural_order, expected);
    ASSERT_EQ(dod_sparse_set_symgs_hint_i4(handle, kPlain, {kSymmetric, kUpper, kStored}, 100), 0);
    ASSERT_EQ(dod_sparse_optimize_i4(handle), 0);
  }
}

TYPED_TEST(SmootherTest, RelaxesRowByRow) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  // With 40 more columns x is longer than b. Its additional elements take part in the sums but
  // belong to no row that is relaxed.
  for (const int64_t more_columns : {0, 40}) {
    const auto stored = layered<T>(6000, 1, more_columns);
    const auto b = random_vector<T>(stored.rows, 2);
    auto x = random_vector<T>(stored.columns, 3);
    for (const sparse_descr& descr : {sparse_descr{kGeneral, 0, 0}, {kSymmetric, kAll, kUnit}}) {
      auto a = operand(stored, kPlain, {kGeneral, 0, 0});
      for (auto& e : a.entries) {
        // For a unit diagonal the handle still stores other values there, which must be ignored.
        // The reference replaces them by ones; each row has a single diagonal entry.
        if (descr.diag == kUnit && e.row == e.column) e.value = 1;
      }
      const Plain<T> plain(a);
      for (const T alpha : {T(1), T(0.5), T(0)}) {
        // Alpha 1 goes with omega 1, where the old element of a row drops out. The other two go
        // with 1.25, where a quarter of it is subtracted.
        const T omega(alpha == T(1) ? 1 : 1.25);
        x[0] = T(omega == T(1) ? NAN : 1);  // then overwritten before anything reads it
        const auto start = alpha == T(0) ? Vector<T>(x.size(), T(NAN)) : x;
        // The start is scaled as a whole, including the elements after the square part. These are
        // compared as well, so the routine has to scale them, too, and turn NaN into 0 for alpha
        // 0.
        auto relaxed = scaled(alpha, start);
        // One pass from first to last, unlike the two of plain_sweep().
        for (int64_t row = 0; row < a.rows; ++row) plain.relax(row, omega, b, relaxed);
        const auto expected = narrowed<T>(relaxed);
        for (const bool analysed : {false, true}) {
          SCOPED_TRACE(testing::Message()
                       << more_columns << ' ' << descr.type << ' ' << alpha << ' ' << analysed);
          const Stored<T, I> handle(stored, 'r', 1, 1);
          if (analysed) {
            ASSERT_EQ(Analysis<I>::set_sorv(handle, DOD_SPARSE_FORWARD, descr, 100), 0);
            // Nothing is prepared for complex types, but the relaxation itself must work for them.
            ASSERT_EQ(ForAll<I>::optimize(handle), is_complex<T> ? 6 : 0);
          }
          on_any_threads([&] {
            auto y = start;
            EXPECT_EQ((Routines<T, I>::sorv(DOD_SPARSE_FORWARD, descr, handle, omega, alpha,
                                            y.data(), b.data())),
                      0);
            EXPECT_LT(max_difference(y, expected), 10 * tolerance<T>(5));
          });
        }
      }
    }
  }
}

// The inverse of the diagonal is infinite, the quotient is not.
TEST(RelaxationTest, DividesByTinyElements) {
  // The smallest normal number is 2^-1022, so tiny is 2^-1028, and its inverse 2^1028 is too large
  // for a double. Both numbers are exact powers of two and their quotient is exactly 8, so the
  // result can be compared without a tolerance.
  const double tiny = std::numeric_limits<double>::min() / 64, b = 8 * tiny;
  const Stored<double, int32_t> a(Triplets<double>{1, 1, {{0, 0, tiny}}}, 'r', 0);
  double x = 0;
  ASSERT_EQ(dod_sparse_d_sorv_i4(DOD_SPARSE_FORWARD, {kGeneral, 0, 0}, a, 1.0, 1.0, &x, &b), 0);
  EXPECT_EQ(x, 8);
}

// The definition word for word, with blocks of any size. D and E have nothing to do with each other
// or with what is stored; only for single elements E is the inverse of D.
template <class T>
struct SmoothedByLu {
  // Either array of blocks has `size` elements for each row of the matrix, block after block and
  // by rows within a block.
  int64_t size;
  Vector<T> diagonal, inverses, b, x, expected;

  SmoothedByLu(const Triplets<T>& a, int64_t size)
      : size(size),
        diagonal(random_vector<T>(a.rows * size, 4)),
        inverses(random_vector<T>(a.rows * size, 5)),
        b(random_vector<T>(a.rows, 2)),
        x(random_vector<T>(a.columns, 3)) {
    // The condition on size keeps this loop from running for larger blocks, whose inverses stay
    // independent random values. For single elements the routine gets no inverses, so the
    // reference has to use the true ones.
    for (size_t i = 0; size == 1 && i < diagonal.size(); ++i) {
      diagonal[i] += T(2.5);
      inverses[i] = T(1) / diagonal[i];
    }
    const Plain<T> plain(operand(a, kPlain, {kGeneral, 0, 0}));
    // sum - the products of a row with the blocks from first to last.
    const auto subtract = [&](Wide<T> sum, int64_t row, int64_t first, int64_t last,
                              const auto& v) {
      for (const auto& e : plain.rows[row]) {
        const int64_t block = e.column / size;
        // The stored block on the diagonal is left out, because D and E take its place. The range
        // selects what is before it, after it, or everything.
        if (block >= first && block <= last && block != row / size) sum -= e.value * v[e.column];
      }
      return sum;
    };
    const auto times_block = [&](const Vector<T>& blocks, int64_t row, const auto& v) {
      Wide<T> sum{};
      for (int64_t j = 0; j < size; ++j) {
        // With size 3, row 7 takes elements 21 to 23 of the blocks and multiplies them by elements
        // 6 to 8 of v.
        sum += widen(blocks[row * size + j]) * Wide<T>(v[row / size * size + j]);
      }
      return sum;
    };
    const int64_t blocks = a.rows / size;
    const auto from = scaled(T(1), x);
    std::vector<Wide<T>> r(a.rows), t(a.rows), d(a.rows);
    for (int64_t i = 0; i < a.rows; ++i) {
      // What is left of b at the start, with D in place of the stored diagonal. The upper bound
      // a.columns lets in the columns after the square part as well.
      r[i] = subtract(b[i], i, 0, a.columns, from) - times_block(diagonal, i, from);
    }
    for (int64_t block = 0; block < blocks; ++block) {
      const int64_t first = block * size, end = first + size;
      // Forward solve: subtracts the blocks before this one, times the part of t already known.
      // All rows of the block must be finished before the next loop, since its product with E
      // reads the whole block of r.
      for (int64_t i = first; i < end; ++i) r[i] = subtract(r[i], i, 0, block - 1, t);
      for (int64_t i = first; i < end; ++i) t[i] = times_block(inverses, i, r);
    }
    for (int64_t block = blocks; block-- > 0;) {
      const int64_t first = block * size, end = first + size;
      // Backward solve: r is used anew for the blocks after this one, times d. The range stops at
      // the last block of the square part, as d has no elements beyond it.
      for (int64_t i = first; i < end; ++i) r[i] = subtract({}, i, block + 1, blocks - 1, d);
      for (int64_t i = first; i < end; ++i) d[i] = t[i] + times_block(inverses, i, r);
    }
    // The correction goes to the rows of the matrix. Additional elements of x are only read and
    // have to stay as they were.
    expected = x;
    for (int64_t i = 0; i < a.rows; ++i) expected[i] = T(from[i] + d[i]);
  }

  template <class I>
  int32_t run(const sparse_handle* a, Vector<T>& y) const {
    // For single elements the inverses are null, and the routine must do with the diagonal. Larger
    // blocks need both arrays.
    return Routines<T, I>::lu_smoother(kPlain, a, {kGeneral, 0, 0}, diagonal.data(),
                                       size > 1 ? inverses.data() : nullptr, y.data(), b.data());
  }
};

TYPED_TEST(SmootherTest, SmoothsWithLu) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  for (const int64_t size : {1, 3, 4}) {
    for (const int64_t more_columns : {0, 20}) {
      // Fewer blocks for a larger size, so the matrix has 6000 rows in all cases.
      const auto stored = layered<T>(6000 / size, size, more_columns);
      const SmoothedByLu<T> smoothed(stored, size);
      for (const bool analysed : {false, true}) {
        SCOPED_TRACE(testing::Message() << size << ' ' << more_columns << ' ' << analysed);
        Blocks<T, I> blocks(stored, size, 0, true);
        const Stored<T, I> rows(stored, 'r', 1);
        const OwnedHandle<I> made = with_blocks(blocks, 0, true);
        // Single elements are tested with a handle that stores rows, larger ones with a handle
        // that stores blocks.
        sparse_handle* const a = size > 1 ? made.get() : rows.handle.get();
        if (analysed) {
          ASSERT_EQ(Analysis<I>::set_lu(a, kPlain, {kGeneral, 0, 0}, 100), 0);
          ASSERT_EQ(ForAll<I>::optimize(a), 0);
        }
        on_any_threads([&] {
          auto y = smoothed.x;
          EXPECT_EQ(smoothed.template run<I>(a, y), 0);
          // The tolerance grows with the size, as a row has up to 5 * size entries.
          EXPECT_LT(max_difference(y, smoothed.expected), 10 * tolerance<T>(5 * size));
        });
      }
    }
  }
}

// Wherever memory runs out, a call says so and leaves x alone, or has done its work.
TYPED_TEST(SmootherTest, NeverGivesWrongResultsWithoutMemory) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  // Larger than the others, for which memory may still be at hand.
  const auto stored = layered<T>(9000);
  const sparse_descr lower{kSymmetric, kLower, kStored}, general{kGeneral, 0, 0};
  const SmoothedByLu<T> smoothed(stored, 1);
  const auto &b = smoothed.b, &x = smoothed.x;
  const auto all = operand(stored, kPlain, general);
  const Plain<T> plain(all);
  // The reference for sorv: one forward pass with omega 1 and no scaling.
  auto relaxed = scaled(T(1), x);
  for (int64_t row = 0; row < stored.rows; ++row) plain.relax(row, 1, b, relaxed);
  // In the order of `which`: the symmetric sweep, the relaxation, the LU smoother. smooth() and
  // announce() use the same numbers.
  const Vector<T> expected[] = {plain_sweep(operand(stored, kPlain, lower), T(1), b, x),
                                narrowed<T>(relaxed), smoothed.expected};
  const auto smooth = [&](int which, const sparse_handle* a, Vector<T>& y) {
    if (which == 0) return Routines<T, I>::symgs(kPlain, a, lower, T(1), b.data(), y.data());
    if (which == 1)
      return Routines<T, I>::sorv(DOD_SPARSE_FORWARD, general, a, T(1), T(1), y.data(), b.data());
    return smoothed.template run<I>(a, y);
  };
  const auto announce = [&](int which, sparse_handle* a) {
    if (which == 0) return Analysis<I>::set_symgs(a, kPlain, lower, 100);
    if (which == 1) return Analysis<I>::set_sorv(a, DOD_SPARSE_FORWARD, general, 100);
    return Analysis<I>::set_lu(a, kPlain, general, 100);
  };
  for (int which : {0, 1, 2}) {
    if (which == 1 && is_complex<T>) continue;  // nothing is prepared
    // Memory runs out either during the analysis or during the smoothing, never in both.
    for (const bool fails_early : {false, true}) {
      bool failed = true;
      // The n-th allocation fails, with n going up until a run ends without any failure. By then
      // each allocation on the way has failed once.
      for (int n = 1; failed; ++n) {
        SCOPED_TRACE(testing::Message() << which << ' ' << fails_early << ' ' << n);
        // A new handle for each n, so that nothing prepared in an earlier turn can hide a failure.
        const Stored<T, I> a(stored, 'r', 0);
        ASSERT_EQ(announce(which, a), 0);
        {
          const FailingAllocation failing(fails_early ? n : 0);
          const int32_t status = ForAll<I>::optimize(a);
          if (fails_early) failed = failing.failed();
          // A failed allocation may still end in status 0, if the work could be done without it.
          // Status 2 is allowed only where one did fail.
          ASSERT_TRUE(status == 0 || (status == 2 && fails_early && failed)) << status;
        }
        Vector<T> y(x);
        int32_t status;
        {
          const FailingAllocation failing(fails_early ? 0 : n);
          status = smooth(which, a, y);
          if (!fails_early) failed = failing.failed();
        }
        // After a failed analysis the smoothing has all the memory it wants, so it must succeed
        // even if nothing was prepared.
        ASSERT_TRUE(status == 0 || (status == 2 && !fails_early && failed)) << status;
        // With an error y must still be the start, and without one it must be the full result.
        // Half a sweep is neither. ASSERT leaves the test here, which also ends the loop over n.
        ASSERT_LT(max_difference(y, status ? x : expected[which]), 10 * tolerance<T>(5));
      }
    }
  }
}

TYPED_TEST(SmootherTest, RefusesWhatItCannotSmooth) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using R = Routines<T, I>;
  // One good matrix and four with a flaw: a zero stored on the diagonal, no entry there at all,
  // too few columns, and too many.
  const Triplets<T> regular{2, 2, {{0, 0, T(1)}, {1, 1, T(1)}}};
  const Triplets<T> zero{2, 2, {{0, 0, T(1)}, {1, 1, T(0)}}};
  const Triplets<T> missing{2, 2, {{0, 0, T(1)}, {1, 0, T(1)}}};
  const Triplets<T> narrow{2, 1, {{0, 0, T(1)}}}, wide{2, 3, {{0, 0, T(1)}, {1, 1, T(1)}}};
  const Stored<T, I> rows(regular, 'r', 1), columns(regular, 'c', 1), places(regular, 'o', 1),
      with_zero(zero, 'r', 0), with_gap(missing, 'r', 0), with_few(narrow, 'r', 0),
      with_more(wide, 'r', 0);
  Blocks<T, I> from_0(regular, 2, 0, true), from_1(regular, 2, 1, true);
  const OwnedHandle<I> blocks = with_blocks(from_0, 0, true),
                       shifted = with_blocks(from_1, 1, true),
                       by_columns = with_blocks(from_0, 0, false);
  const sparse_descr general{kGeneral, 0, 0}, symmetric{kSymmetric, kLower, kStored},
      ones{kSymmetric, kAll, kUnit};
  // Three elements are enough for the widest matrix, and the four of d make one block of 2 by 2. x
  // has to keep its sevens through all refused calls.
  const Vector<T> untouched(3, T(7)), b(3, T(1)), d(4, T(2));
  Vector<T> x(untouched);

  // Makes the call with and without the product and expects the same status from both, so each
  // line below checks two routines.
  const auto symgs = [&](int32_t operation, const sparse_handle* a, const sparse_descr& descr) {
    const int32_t status = R::symgs(operation, a, descr, T(1), b.data(), x.data());
    EXPECT_EQ(R::symgs_mv(operation, a, descr, T(1), b.data(), x.data(), x.data()), status);
    return status;
  };
  // The null handle would give 1, so the operation is checked before it. In the next line the null
  // handle in turn comes before the bad descriptor.
  EXPECT_EQ(symgs(kTransposed, nullptr, general), 6);
  EXPECT_EQ(symgs(kPlain, nullptr, {27, 0, 0}), 1);
  EXPECT_EQ(R::symgs_mv(kPlain, rows, general, T(1), b.data(), x.data(), nullptr), 1);
  for (const sparse_handle* a : {columns.handle.get(), places.handle.get(), blocks.get()}) {
    // The format of the handle is checked before the descriptor, which would give 3.
    EXPECT_EQ(symgs(kPlain, a, {27, 0, 0}), 6);
    EXPECT_EQ(R::sorv(DOD_SPARSE_FORWARD, general, a, T(1), T(1), x.data(), b.data()), 6);
  }
  for (const sparse_descr& descr :
       {sparse_descr{27, 0, 0}, {19, 40, 50}, {21, 43, 50}, {21, 40, 52}, {24, 0, 52}}) {
    EXPECT_EQ(symgs(kPlain, rows, descr), 3) << descr.type;
    EXPECT_EQ(R::sorv(113, descr, nullptr, T(1), T(1), nullptr, nullptr), 3);
    // The handle and both arrays are null here, yet the status is 3: sorv looks at the descriptor
    // first.
    EXPECT_EQ(R::sorv(DOD_SPARSE_FORWARD, descr, nullptr, T(1), T(1), nullptr, nullptr), 3);
  }
  for (const sparse_handle* a :
       {with_zero.handle.get(), with_gap.handle.get(), with_few.handle.get()}) {
    // A zero on the diagonal, a missing one and a missing column all leave a row without anything
    // to divide by.
    EXPECT_EQ(symgs(kPlain, a, general), 3);
    EXPECT_EQ(R::sorv(DOD_SPARSE_FORWARD, general, a, T(1), T(1), x.data(), b.data()), 3);
  }
  // More columns than rows are refused by the symmetric sweep, though relaxation and LU smoother
  // accept them.
  EXPECT_EQ(symgs(kPlain, with_more, general), 3);

  EXPECT_EQ(R::sorv(DOD_SPARSE_FORWARD, general, rows, T(1), T(1), nullptr, b.data()), 1);
  EXPECT_EQ(R::sorv(DOD_SPARSE_BACKWARD, general, rows, T(1), T(1), x.data(), b.data()), 6);
  for (const sparse_descr& descr : {sparse_descr{kSymmetric, kAll, kStored},
                                    {kSymmetric, kLower, kUnit},
                                    {kTriangular, kLower, kStored}}) {
    // Besides general matrices the relaxation takes only symmetric ones with both triangles and a
    // unit diagonal. These descriptors are valid but differ in at least one of the three.
    EXPECT_EQ(R::sorv(DOD_SPARSE_FORWARD, descr, rows, T(1), T(1), x.data(), b.data()), 6);
  }

  const auto lu = [&](int32_t operation, const sparse_handle* a, const sparse_descr& descr,
                      const T* diagonal, const T* inverses) {
    return R::lu_smoother(operation, a, descr, diagonal, inverses, x.data(), b.data());
  };
  // Two faults at once: the null vector gives 1 before the transposed operation can give 6.
  EXPECT_EQ(R::lu_smoother(kTransposed, rows, general, d.data(), nullptr, nullptr, b.data()), 1);
  EXPECT_EQ(lu(kTransposed, rows, general, d.data(), nullptr), 6);
  EXPECT_EQ(lu(kPlain, rows, ones, d.data(), nullptr), 6);
  // Inverses don't make up for a missing diagonal. The next line shows that blocks need their
  // inverses, too, which single elements do without.
  EXPECT_EQ(lu(kPlain, rows, general, nullptr, d.data()), 6);
  EXPECT_EQ(lu(kPlain, blocks.get(), general, d.data(), nullptr), 6);
  for (const sparse_handle* a :
       {columns.handle.get(), places.handle.get(), shifted.get(), by_columns.get()}) {
    EXPECT_EQ(lu(kPlain, a, general, d.data(), d.data()), 6);
  }
  const Vector<T> singular{T(1), T(0)};
  // The second element is 0 and has no inverse. The matrix itself is regular, so it is the given
  // diagonal that counts.
  EXPECT_EQ(lu(kPlain, rows, general, singular.data(), nullptr), 3);
  EXPECT_EQ(lu(kPlain, with_few, general, d.data(), nullptr), 3);
  // Holds only because each call so far was refused. A successful one has to come after this line.
  EXPECT_EQ(x, untouched);

  using A = Analysis<I>;
  // Hands the hint straight to the routine that prepares, without set_ and optimize(), so the
  // status is that of the analysis itself.
  const auto analyse = [](auto routine, sparse_handle* a, int32_t operation, sparse_descr descr) {
    const sparse_hint hint{operation, descr, 100, kByColumns, 1};
    return routine(a, &hint);
  };
  EXPECT_EQ(analyse(A::symgs, nullptr, kPlain, symmetric), 1);
  EXPECT_EQ(analyse(A::symgs, rows, kPlain, symmetric), 0);
  EXPECT_EQ(analyse(A::symgs, rows, kTransposed, symmetric), 6);
  EXPECT_EQ(analyse(A::symgs, rows, kPlain, {kHermitian, kLower, kStored}), 6);
  EXPECT_EQ(analyse(A::symgs, rows, kPlain, {kSymmetric, kLower, kUnit}), 6);
  // The analysis finds a zero on the diagonal by itself, and a missing element in the next line,
  // before any sweep is asked for.
  EXPECT_EQ(analyse(A::symgs, with_zero, kPlain, symmetric), 3);
  EXPECT_EQ(analyse(A::symgs, with_gap, kPlain, {kSymmetric, kAll, kStored}), 3);
  EXPECT_EQ(analyse(A::sorv, rows, DOD_SPARSE_FORWARD, general), is_complex<T> ? 6 : 0);
  EXPECT_EQ(analyse(A::sorv, rows, DOD_SPARSE_BACKWARD, general), 6);
  EXPECT_EQ(analyse(A::csr_lu, rows, kPlain, general), 0);
  EXPECT_EQ(analyse(A::csr_lu, rows, kPlain, symmetric), 6);
  EXPECT_EQ(analyse(A::bsr_lu, blocks.get(), kPlain, general), 0);
  EXPECT_EQ(analyse(A::bsr_lu, blocks.get(), kTransposed, general), 6);
  // The hint for a relaxation wants a direction and the one for a sweep an operation. Each is
  // given the other's constant here, which counts as out of range and not as unsupported.
  EXPECT_EQ(A::set_sorv(rows, kPlain, general, 100), 3);
  EXPECT_EQ(A::set_symgs(rows, DOD_SPARSE_FORWARD, symmetric, 100), 3);
}

}  // namespace
