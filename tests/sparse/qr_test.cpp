// Least squares with sparse handles: what is left of b has to be orthogonal to every column.
#include <dod/serv.h>
#include <dod/sparse.h>

#include <cmath>
#include <functional>

#include "tests/kit/guarded.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/sparse/handle.hpp"

namespace {

using namespace test;

// Picks the C entry point for one value type and one index type, so a typed test can call the same
// name for all of its kinds. Routines that touch no values are looked up by index type alone.
template <class T, class I>
struct Routines {
  static constexpr auto all = DOD_REAL_SPARSE_ROUTINE(T, I, qr);
  static constexpr auto factorize = DOD_REAL_SPARSE_ROUTINE(T, I, qr_factorize);
  static constexpr auto solve = DOD_REAL_SPARSE_ROUTINE(T, I, qr_solve);
  static constexpr auto qmult = DOD_REAL_SPARSE_ROUTINE(T, I, qr_qmult);
  static constexpr auto rsolve = DOD_REAL_SPARSE_ROUTINE(T, I, qr_rsolve);
  static constexpr auto reorder = DOD_HANDLE_ROUTINE(I, qr_reorder);
  static constexpr auto set_hint = DOD_HANDLE_ROUTINE(I, set_qr_hint);
  static constexpr auto copy = DOD_HANDLE_ROUTINE(I, copy_sparse_matrix);
  static constexpr auto order = DOD_HANDLE_ROUTINE(I, order);
  static constexpr auto close_up = DOD_REAL_SPARSE_ROUTINE(T, I, convert_4arrays_format);
  static constexpr auto lend = DOD_REAL_SPARSE_ROUTINE(T, I, export_csr_data);
};

constexpr sparse_descr kAsGeneral{kGeneral, 0, 0};

template <class K>
class SparseQrTest : public TeamTest<4> {};
TYPED_TEST_SUITE(SparseQrTest, RealKinds);

// ---- Matrices

using Rows = Triplets<double>;

// The new row takes the index a.rows, and the count goes up only after its entries are in. Entries
// that name one column twice stay apart as repeated entries, and an empty list adds an empty row.
void add_row(Rows& a, const std::vector<std::pair<int64_t, double>>& entries) {
  for (const auto& [column, value] : entries) a.entries.push_back({a.rows, column, value});
  ++a.rows;
}

// The differences between neighbours on a grid: they don't tell a constant.
Rows gradients(int64_t side) {
  // A grid of side * side nodes gives 2 * side * (side - 1) rows, so side 70 makes 9660 rows for
  // 4900 columns. The grid is connected, so the rank is one less than the number of columns.
  Rows a{0, side * side, {}};
  for (int64_t node = 0; node < side * side; ++node) {
    // The last node of a line has no right neighbour. Without this test it would be tied to the
    // first node of the next line.
    if (node % side + 1 < side) add_row(a, {{node, -1}, {node + 1, 1}});
    if (node + side < side * side) add_row(a, {{node, -1}, {node + side, 1}});
  }
  return a;
}

// One more row with a single entry fixes the constant that differences leave open, so a connected
// grid gets full column rank. A small weight still does so, but barely. The matrix comes by value,
// and the caller's stays as it was.
Rows with_anchor(Rows a, double weight = 1) {
  add_row(a, {{a.columns / 3, weight}});
  return a;
}

// Both beside each other, with nothing in common.
Rows apart(Rows a, const Rows& b) {
  // Rows and columns of b are moved behind those of a. With 3 rows and 2 columns in a, the entry
  // (0, 1) of b lands at (3, 3). The ranks of both add up, and so do their dependent columns.
  for (const auto& e : b.entries) {
    a.entries.push_back({e.row + a.rows, e.column + a.columns, e.value});
  }
  return {a.rows + b.rows, a.columns + b.columns, a.entries};
}

// Adds rows that have an entry in each column. The seed decides their values, so the same
// arguments give the same matrix, and another seed changes these rows alone.
Rows with_full_rows(Rows a, int count, uint64_t seed = 5) {
  std::mt19937_64 random(seed);
  for (int i = 0; i < count; ++i) {
    std::vector<std::pair<int64_t, double>> row;
    for (int64_t j = 0; j < a.columns; ++j) row.push_back({j, 1.5 + random_value<double>(random)});
    add_row(a, row);
  }
  return a;
}

// Each row measures a patch of a grid. The columns differ in size by ten powers of ten.
Rows patches(int64_t rows, int64_t side, int64_t width) {
  // The generator has a fixed seed, so the matrix is the same in each run and for each type.
  std::mt19937_64 random(3);
  Rows a{0, side * side, {}};
  while (a.rows < rows) {
    // Both offsets stay within 0 to side - width, so the patch can't leave the grid. With side 30
    // and width 4 the last possible start is 26, and the patch ends at 29.
    const int64_t corner =
        int64_t(random() % (side - width + 1)) * side + int64_t(random() % (side - width + 1));
    std::vector<std::pair<int64_t, double>> row;
    for (int64_t k = 0; k < width * width; ++k) {
      // k runs through the patch line by line. With width 4 and side 30, k = 5 is one line down
      // and one column right, at corner + 31.
      const int64_t column = corner + k / width * side + k % width;
      // The exponent runs from -5 to 5 and belongs to the column, not the entry: column 10 is
      // scaled by 1e5 and column 11 by 1e-5. A rank decision that compares columns by absolute
      // size would drop the small ones.
      row.push_back({column, random_value<double>(random) * std::pow(10, column % 11 - 5)});
    }
    add_row(a, row);
  }
  return a;
}

// A system of equations on a grid, without symmetry.
Rows transport(int64_t side) {
  Rows a{0, side * side, {}};
  for (int64_t node = 0; node < side * side; ++node) {
    // The other entries add up to at most 1.6 + 0.4 + 1.3 + 0.7 = 4.0 in size, less than the 4.1
    // here. The matrix is therefore regular, and the least squares solution solves the system
    // itself.
    std::vector<std::pair<int64_t, double>> row{{node, 4.1}};
    if (node % side > 0) row.push_back({node - 1, -1.6});
    if (node % side + 1 < side) row.push_back({node + 1, -0.4});
    if (node >= side) row.push_back({node - side, -1.3});
    if (node + side < side * side) row.push_back({node + side, -0.7});
    add_row(a, row);
  }
  return a;
}

// Each row compares a few nodes, any of them. No small part of such a network separates the rest.
Rows network(int64_t rows, int64_t nodes, int entries) {
  std::mt19937_64 random(13);
  Rows a{0, nodes, {}};
  while (a.rows < rows) {
    std::vector<std::pair<int64_t, double>> row;
    for (int i = 0; i < entries; ++i) {
      // The same node may be drawn twice in a row. Both entries stay, and they count as their sum.
      row.push_back({int64_t(random() % nodes), random_value<double>(random)});
    }
    add_row(a, row);
  }
  return a;
}

// Every third column is the sum of the two before it, and some rows and columns are empty.
Rows with_sums(Rows a) {
  // Columns 2k and 2k + 1 become 3k and 3k + 1, and 3k + 2 is their sum. If the number of columns
  // is odd, the last sum repeats its one partner. The four columns at the end are empty.
  Rows made{a.rows + 5, (a.columns + 1) / 2 * 3 + 4, {}};
  for (const auto& e : a.entries) {
    // Column 5, for example, moves to 5 / 2 * 3 + 1 = 7, and its value is entered again in the sum
    // at column 8.
    const int64_t column = e.column / 2 * 3 + e.column % 2;
    // Rows after 7 move down by five, which leaves rows 8 to 12 without entries.
    made.entries.push_back({e.row + 5 * (e.row > 7), column, e.value});
    made.entries.push_back({e.row + 5 * (e.row > 7), e.column / 2 * 3 + 2, e.value});
  }
  return made;
}

// A regression with a column for each level of two factors, which add up to the same. Each column
// is `growth` times as large as the one before it.
Rows two_factors(int64_t rows, double growth) {
  // The columns of either factor, each divided by its scale, add up to a column of ones. That is
  // one dependency among ten columns, whatever the growth.
  constexpr int64_t kFirst = 6, kSecond = 4;
  std::mt19937_64 random(7);
  Rows a{0, kFirst + kSecond, {}};
  while (a.rows < rows) {
    const auto level = [&](int64_t from, int64_t count) {
      const int64_t column = from + int64_t(random() % count);
      // The scale depends on the column alone. With growth 30 the columns reach from 1 to 30^9,
      // about 2e13, and the dependency stays.
      return std::pair{column, std::pow(growth, column)};
    };
    // Elements of a braced list are evaluated from left to right, so the first factor draws its
    // random number before the second.
    add_row(a, {level(0, kFirst), level(kFirst, kSecond)});
  }
  return a;
}

// The powers of numbers from 0 to 1.
Rows powers(int64_t rows, int64_t degree) {
  Rows a{0, degree + 1, {}};
  while (a.rows < rows) {
    std::vector<std::pair<int64_t, double>> row;
    for (int64_t j = 0; j <= degree; ++j) {
      // Row 0 stands for the number 0: pow(0, 0) is 1, and the other entries of that row are
      // stored zeros.
      row.push_back({j, std::pow(double(a.rows) / double(rows), j)});
    }
    add_row(a, row);
  }
  return a;
}

// Households with what they pay for rent, for food, and for both.
Rows totals() {
  std::mt19937_64 random(11);
  Rows a{0, 3, {}};
  while (a.rows < 40) {
    // Whole numbers keep the sum exact in single precision, too. Food is at most 9 beside a rent
    // of at least 1000, so the first two columns are almost the same, and the third is exactly
    // their difference.
    const double rent = double(random() % 9000 + 1000), food = double(random() % 9 + 1);
    add_row(a, {{0, rent + food}, {1, rent}, {2, food}});
  }
  return a;
}

// Only the few rows of a patch determine anything.
Rows few_rows(int64_t side) {
  Rows a = patches(side, side, 3);
  // The added rows are empty. They make the matrix square, since the analysis refuses one with
  // fewer rows than columns. With side 30 there are 30 rows with entries for 900 columns.
  a.rows = a.columns;
  return a;
}

// Rounds the values to the type under test. Checks have to use this matrix and not the one in
// double, because it is the one that the handle gets.
template <class T>
Triplets<T> narrowed(const Rows& a) {
  Triplets<T> made{a.rows, a.columns, {}};
  for (const auto& e : a.entries) made.entries.push_back({e.row, e.column, T(e.value)});
  return made;
}

// A matrix with the least number of exact zeros to expect in the solution. The default of 0 asks
// for nothing, also where columns do depend on each other.
struct Problem {
  const char* name;
  Rows a;
  int64_t dependent = 0;  // columns, at least
};
// Built at the first call and then shared by the tests of all types, which may only read it.
const std::vector<Problem>& problems() {
  static const std::vector<Problem> all{
      {"gradients", with_anchor(gradients(70))},
      {"patches", patches(4000, 30, 4)},
      {"dense", with_full_rows({0, 60, {}}, 80)},
      {"one column", {3, 1, {{2, 0, 5}}}},
      {"system", transport(50)},
      {"network", network(3500, 2700, 4)},
      {"repeated entries", {2, 2, {{0, 0, 1}, {0, 1, 2}, {0, 0, 3}, {1, 1, 4}}}},
      {"open constant", gradients(40), 1},
      {"two factors", two_factors(1000, 1), 1},
      {"two factors in other units", two_factors(1000, 30), 1},
      {"two factors of many rows", two_factors(150000, 1), 1},
      {"totals", totals(), 1},
      {"sums", with_sums(with_anchor(gradients(25))), 25 * 25 / 2},
      {"few rows", few_rows(30)},
      {"no entries", {4, 3, {}}},
      {"full row", with_full_rows(with_anchor(gradients(35)), 1)},
      {"full row for the constant", with_full_rows(gradients(35), 1)},
      {"full rows", with_full_rows(patches(3000, 32, 3), 3)},
      {"many full rows", with_full_rows(gradients(35), 200)},
      {"many full rows for what is open",
       with_full_rows(apart(with_sums(gradients(20)), few_rows(12)), 120)},
      {"full rows for what little is known",
       with_full_rows(apart(gradients(14), with_anchor(gradients(14), 1e-7)), 2)},
      {"full rows of a system",
       [] {
         Rows a = transport(32);
         // The entries have to go before the number of rows changes, since the condition reads
         // a.rows. Two full rows then take the place of the two removed, and the matrix is square
         // again.
         std::erase_if(a.entries, [&](const auto& e) { return e.row >= a.rows - 2; });
         a.rows -= 2;
         return with_full_rows(a, 2);
       }()},
  };
  return all;
}

// ---- Checks

template <class T>
std::vector<Wide<T>> residual(const Triplets<T>& a, const auto& x, const auto& b) {
  // Computes b - A x in Wide<T>, entry by entry, so repeated entries count as their sum. b needs
  // an element for each row, and x one for each column.
  std::vector<Wide<T>> left(b.begin(), b.end());
  for (const auto& e : a.entries) left[e.row] -= widen(e.value) * widen(x[e.column]);
  return left;
}

template <class Vector>
double norm(const Vector& x) {
  double sum = 0;
  for (const auto& element : x) sum += double(element) * double(element);
  return std::sqrt(sum);
}

// How far A x is from the closest vector to b: the cosine of the largest angle between what is left
// and a column, with rounding errors in the size of A x allowed for.
template <class T>
double distance_from_best(const Triplets<T>& a, const auto& x, const auto& b) {
  const auto left = residual(a, x, b);
  std::vector<double> products(a.columns), norms(a.columns);
  std::vector<double> sizes(a.rows);
  for (const auto& e : a.entries) {
    // Gathers A^T times what is left of b, which would be zero in each column for an exact
    // solution.
    products[e.column] += double(e.value) * double(left[e.row]);
    // Builds the length of a column one entry at a time: 3 and then 4 give 5.
    norms[e.column] = std::hypot(norms[e.column], double(e.value));
    // Adds up sizes without signs, so terms that cancel in A x still count towards the rounding
    // error that they bring.
    sizes[e.row] += std::abs(double(e.value) * double(x[e.column]));
  }
  // Dividing by the length of what is left would fail for a system that is solved exactly, where
  // only rounding errors remain and may point anywhere. The sizes of b and A x give them a scale.
  const double size = norm(b) + norm(sizes);
  double largest = 0;
  for (int64_t j = 0; j < a.columns; ++j) {
    // A column without entries is orthogonal to everything, and would give 0 / 0.
    if (norms[j] == 0) continue;
    const double cosine = std::abs(products[j]) / (norms[j] * size);
    // A NaN in x, in a column with entries, gets into size and so into all cosines. The negated
    // comparison takes it up, where a plain > would leave 0 and let the check pass.
    if (!(cosine <= largest)) largest = cosine;
  }
  return largest;
}

// The bound for the cosine above: about 2.4e-5 in single and 4.4e-14 in double precision.
template <class T>
constexpr double kRounding = 200 * std::numeric_limits<T>::epsilon();

// x begins with zeros, which columns without entries keep.
template <class T, class I>
Guarded<T> solve(sparse_handle* handle, const Triplets<T>& a, const Guarded<T>& b) {
  Guarded<T> x(a.columns, T(0));
  // Needs a factor in the handle. ASSERT_EQ can't be used in a function that returns a value, so a
  // failure is noted here and x is returned nevertheless.
  EXPECT_EQ((Routines<T, I>::solve(kPlain, handle, nullptr, kByColumns, 1, x.data(), I(a.columns),
                                   b.data(), I(a.rows))),
            0);
  return x;
}

// ---- Tests

TYPED_TEST(SparseQrTest, ComesAsCloseAsPossible) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Qr = Routines<T, I>;
  // Each matrix goes through analysis, factorization and solve with four threads and with one. The
  // result is judged by its residual, not by a known solution, because dependent columns allow
  // many solutions.
  for (const auto& [name, rows, dependent] : problems()) {
    const auto a = narrowed<T>(rows);
    const auto b = guarded(random_vector<T>(a.rows, 2));
    for (const int threads : {4, 1}) {
      SCOPED_TRACE(testing::Message() << name << ' ' << threads);
      dod_serv_set_num_threads(threads);
      // The form of storage changes along with the number of threads: the last two arguments are 0
      // and 3 for four threads, 1 and 0 for one.
      const Stored<T, I> handle(a, 'r', threads == 1, threads - 1);
      ASSERT_EQ(Qr::reorder(handle, &kAsGeneral), 0);
      ASSERT_EQ(Qr::factorize(handle, nullptr), 0);
      const auto x = solve<T, I>(handle, a, b);
      EXPECT_LT(distance_from_best(a, x, b), kRounding<T>);
      // Columns found to be dependent have to get exactly 0, not just something small. Empty
      // columns count, too, as they keep the zeros that x began with.
      EXPECT_GE(std::count(x.begin(), x.end(), T(0)), dependent);

      // The two halves of the solve, and what there is of b in the columns of A.
      Guarded<T> y(a.rows), same(a.columns, T(0));
      ASSERT_EQ(Qr::qmult(kPlain, handle, kByColumns, 1, y.data(), I(a.rows), b.data(), I(a.rows)),
                0);
      const double left = norm(residual(a, x, b)), whole = norm(b);
      // What A x covers of b and what is left are orthogonal, so lengths of 5 for b and 3 for the
      // rest leave 4 for y. The difference of squares can be wrong by kRounding times whole
      // squared, and its root by the root of that, hence the wide tolerance. max() keeps rounding
      // from giving a negative number.
      EXPECT_NEAR(norm(y), std::sqrt(std::max(whole * whole - left * left, 0.)),
                  whole * std::sqrt(kRounding<T>));
      ASSERT_EQ(
          Qr::rsolve(kPlain, handle, kByColumns, 1, same.data(), I(a.columns), y.data(), I(a.rows)),
          0);
      // The two halves are held to the same criterion as the whole solve.
      EXPECT_LT(distance_from_best(a, same, b), kRounding<T>);
    }
  }
}

// Little is left of some columns, but more than rounding errors, even in single precision.
TYPED_TEST(SparseQrTest, KeepsColumnsThatOthersNearlyMakeUp) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  // In the second matrix the constant hangs on a single entry of 2e-4, while the differences have
  // entries of size 1.
  for (const Rows& rows : {powers(300, 9), with_anchor(gradients(15), 2e-4)}) {
    const auto a = narrowed<T>(rows);
    const auto b = guarded(random_vector<T>(a.rows, 2));
    const Stored<T, I> handle(a, 'r', 0);
    ASSERT_EQ((Routines<T, I>::reorder(handle, &kAsGeneral)), 0);
    ASSERT_EQ((Routines<T, I>::factorize(handle, nullptr)), 0);
    const auto x = solve<T, I>(handle, a, b);
    // An exact zero would mean that a column was taken for dependent and dropped.
    EXPECT_EQ(std::count(x.begin(), x.end(), T(0)), 0) << rows.columns;
    EXPECT_LT(distance_from_best(a, x, b), kRounding<T>);
  }
}

// The others tell all but a constant, which follows from a sum.
TYPED_TEST(SparseQrTest, TakesFullRowsExactlyWhateverTheirWeight) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const Rows open = gradients(30);
  Vector<T> wanted(open.columns);
  // Whole numbers from 0 to 100, which both precisions hold exactly.
  for (size_t i = 0; i < wanted.size(); ++i) wanted[i] = T(i * 37 % 101);
  for (const double weight : {1e-8, 1., 1e4, 1e8}) {
    SCOPED_TRACE(weight);
    Rows rows = open;
    // open.rows is the index of the new row. The row count of the copy goes up after the loop.
    for (int64_t j = 0; j < open.columns; ++j) rows.entries.push_back({open.rows, j, weight});
    ++rows.rows;
    const auto a = narrowed<T>(rows);
    std::vector<Wide<T>> b(a.rows);
    // b is made from the wanted solution, so the equations agree with each other and the full row
    // makes the solution unique. That is why x itself can be compared below.
    for (const auto& e : a.entries) b[e.row] += widen(e.value) * widen(wanted[e.column]);
    const Stored<T, I> handle(a, 'r', 0);
    ASSERT_EQ((Routines<T, I>::reorder(handle, &kAsGeneral)), 0);
    ASSERT_EQ((Routines<T, I>::factorize(handle, nullptr)), 0);
    const auto x = solve<T, I>(handle, a, guarded(Vector<T>(b.begin(), b.end())));
    EXPECT_LT(max_difference(Vector<T>(x.begin(), x.end()), wanted), 100 * kRounding<T>);
  }
}

// One of two constants has an equation of its own, with so little weight that errors are large if
// the full rows are left out of the factor. With some, these errors are small for one b by chance.
TYPED_TEST(SparseQrTest, TakesFullRowsExactlyForWhatLittleIsKnown) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const Rows sparse = apart(gradients(13), with_anchor(gradients(13), 1e-7));
  for (int seed = 0; seed < 300; ++seed) {
    // The seed changes the two full rows and nothing else; b and the sparse part stay the same. Of
    // the 338 columns, the first 169 have a constant that the full rows alone determine.
    const auto a = narrowed<T>(with_full_rows(sparse, 2, seed));
    const auto b = guarded(random_vector<T>(a.rows, 2));
    const Stored<T, I> handle(a, 'r', 0);
    ASSERT_EQ((Routines<T, I>::reorder(handle, &kAsGeneral)), 0);
    ASSERT_EQ((Routines<T, I>::factorize(handle, nullptr)), 0);
    EXPECT_LT(distance_from_best(a, solve<T, I>(handle, a, b), b), kRounding<T>) << seed;
  }
}

// A plain sum of so many would be far off in single precision.
TYPED_TEST(SparseQrTest, FindsTheMeanOfManyNumbers) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  Triplets<T> a{2000000, 1, {}};
  for (int64_t row = 0; row < a.rows; ++row) a.entries.push_back({row, 0, T(1)});
  const Stored<T, I> handle(a, 'r', 0);
  ASSERT_EQ((Routines<T, I>::reorder(handle, &kAsGeneral)), 0);
  ASSERT_EQ((Routines<T, I>::factorize(handle, nullptr)), 0);
  // Least squares with a column of ones gives the mean of b, here 4000000 / 2000000 = 2.
  const auto x = solve<T, I>(handle, a, Guarded<T>(a.rows, T(2)));
  EXPECT_NEAR(double(x[0]), 2, kRounding<T>);
}

TYPED_TEST(SparseQrTest, FactorizesNewValuesInTheSamePlaces) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Qr = Routines<T, I>;
  // Columns that depend on others at first don't later, and the other way round.
  const Rows open = gradients(40), closed = [&] {
    Rows a = open;
    std::mt19937_64 random(9);
    // Random changes to each value break the rule that the entries of a row add up to zero, so the
    // constant is no longer left open. The places stay the same, as new values for an old analysis
    // require.
    for (auto& e : a.entries) e.value += random_value<double>(random) / 4;
    return a;
  }();
  const auto first = narrowed<T>(open), second = narrowed<T>(closed);
  const Compressed<T, I> others(second, false, 0);
  Vector<T> broken(others.val.begin(), others.val.end());
  // One infinite value among good ones. Factorizing with it has to end with status 5.
  broken[broken.size() / 2] = T(INFINITY);
  const auto b = guarded(random_vector<T>(first.rows, 2));
  for (const int reveals_rank : {0, 1}) {
    const Stored<T, I> handle(first, 'r', 0);
    ASSERT_EQ(Qr::reorder(handle, &kAsGeneral), 0);
    // The hint can be set only after the analysis; before it, the call is refused with status 1.
    ASSERT_EQ(Qr::set_hint(handle, reveals_rank), 0);
    for (const bool changed : {false, true, false, true}) {
      SCOPED_TRACE(testing::Message() << reveals_rank << ' ' << changed);
      // A null pointer stands for the handle's own values. In the third turn these must still be
      // the first ones, so values passed in the second may not have replaced them.
      ASSERT_EQ(Qr::factorize(handle, changed ? others.val.data() : nullptr), 0);
      const auto& a = changed ? second : first;
      EXPECT_LT(distance_from_best(a, solve<T, I>(handle, a, b), b), kRounding<T>);
      // This comes at the end of a turn, so the next turn shows that a failed factorization
      // doesn't spoil the analysis.
      EXPECT_EQ(Qr::factorize(handle, broken.data()), 5);
    }
  }
}

// They lie as the caller's arrays do, also when the handle has closed the gaps in its own, or are
// those that the handle has lent out.
TYPED_TEST(SparseQrTest, FindsNewValuesWhereTheFirstOnesWere) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Qr = Routines<T, I>;
  // 2 and 4 on the diagonal, and a 9 that belongs to no row.
  struct Arrays {
    // The three cases below put the 9 after, before and between the entries that count. Rows have
    // separate starts and ends, which is what allows such gaps.
    I starts[2], ends[2], columns[3];
    T values[3];
  };
  for (const Arrays& given :
       {Arrays{{0, 1}, {1, 2}, {0, 1, 0}, {2, 4, 9}}, Arrays{{1, 2}, {2, 3}, {0, 0, 1}, {9, 2, 4}},
        Arrays{{0, 2}, {1, 3}, {0, 0, 1}, {2, 9, 4}}}) {
    for (const auto close : {Qr::close_up, Qr::copy}) {
      // The handle works on a copy, so that what it does to its arrays doesn't reach the next
      // turn.
      Arrays own = given;
      sparse_handle* made = nullptr;
      ASSERT_EQ((Create<T, I>::csr(&made, 0, 2, 2, own.starts, own.ends, own.columns, own.values)),
                0);
      const OwnedHandle<I> handle(made);
      ASSERT_EQ(Qr::reorder(made, &kAsGeneral), 0);
      // The gaps close after the analysis, so the places noted there no longer match the handle's
      // own arrays, but still match those of the caller.
      ASSERT_EQ(close(made), 0);
      T others[3], b[] = {60, 120}, x[2] = {};
      // The 9 turns into 90 and has to be skipped. In the second case, reading from the front
      // would take 90 for the first diagonal element and give 60 / 90 instead of 60 / 20 = 3.
      for (int i = 0; i < 3; ++i) others[i] = 10 * given.values[i];
      ASSERT_EQ(Qr::factorize(made, others), 0);
      ASSERT_EQ(Qr::solve(kPlain, made, nullptr, kByColumns, 1, x, 2, b, 2), 0);
      for (const T element : x) EXPECT_NEAR(double(element), 3, tolerance<T>(4));

      I sorted, rows, columns, borrowed, *starts, *indices;
      T* lent;
      ASSERT_EQ(
          Qr::lend(made, kPlain, &sorted, &rows, &columns, &starts, &indices, &lent, &borrowed), 0);
      // The lent arrays have no gaps, so the two diagonal elements come first in all three cases.
      // These values have to be read by the handle's layout and not by the caller's.
      lent[0] = 20;
      lent[1] = 40;
      ASSERT_EQ(Qr::factorize(made, lent), 0);
      ASSERT_EQ(Qr::solve(kPlain, made, nullptr, kByColumns, 1, x, 2, b, 2), 0);
      for (const T element : x) EXPECT_NEAR(double(element), 3, tolerance<T>(4));
    }
  }
}

// The caller's arrays are sorted, too, unless the handle has copies. What lies as they do is found.
TYPED_TEST(SparseQrTest, FindsNewValuesAfterRowsHaveBeenSorted) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Qr = Routines<T, I>;
  for (const auto& steps : {std::pair(Qr::copy, Qr::order), std::pair(Qr::order, Qr::copy),
                            std::pair(Qr::close_up, Qr::order)}) {
    // (2 1; 0 4), and a 9 that belongs to no row.
    I starts[] = {0, 3}, ends[] = {2, 4}, columns[] = {1, 0, 0, 1};
    T values[] = {1, 2, 9, 4}, others[4], b[] = {50, 120}, x[2] = {};
    sparse_handle* made = nullptr;
    ASSERT_EQ((Create<T, I>::csr(&made, 0, 2, 2, starts, ends, columns, values)), 0);
    const OwnedHandle<I> handle(made);
    ASSERT_EQ(Qr::reorder(made, &kAsGeneral), 0);
    ASSERT_EQ(steps.first(made), 0);
    ASSERT_EQ(steps.second(made), 0);
    // Filled after both steps, so the new values follow the order that the caller's array has by
    // now, sorted or not.
    for (int i = 0; i < 4; ++i) others[i] = 10 * values[i];
    for (const T* const some : {others, static_cast<T*>(nullptr)}) {
      ASSERT_EQ(Qr::factorize(made, some), 0);
      ASSERT_EQ(Qr::solve(kPlain, made, nullptr, kByColumns, 1, x, 2, b, 2), 0);
      // Ten times the matrix is (20 10; 0 40), which gives x = (1, 3) for b = (50, 120). The
      // handle's own values are a tenth of that, and x is ten times as large.
      const double factor = some ? 1 : 10;
      EXPECT_NEAR(double(x[0]), 1 * factor, tolerance<T>(40));
      EXPECT_NEAR(double(x[1]), 3 * factor, tolerance<T>(40));
    }
  }
}

// A column that is tiny beside the others counts by itself, or not at all.
TYPED_TEST(SparseQrTest, RevealsTheRankWhenAsked) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Qr = Routines<T, I>;
  // Adding this to 1 changes nothing in T, so the second column vanishes beside the first, though
  // it is independent of it.
  const T tiny = std::numeric_limits<T>::epsilon() / 16;
  const Triplets<T> a{3, 2, {{0, 0, T(2)}, {1, 0, T(1)}, {1, 1, tiny}, {2, 1, tiny}}};
  const Guarded<T> b{T(2), T(1) + tiny, tiny};
  const Stored<T, I> handle(a, 'r', 1);
  ASSERT_EQ(Qr::reorder(handle, &kAsGeneral), 0);
  // The same analysis serves both hints; a new factorization is enough for a changed one to count.
  for (const int reveals_rank : {1, 0}) {
    ASSERT_EQ(Qr::set_hint(handle, reveals_rank), 0);
    ASSERT_EQ(Qr::factorize(handle, nullptr), 0);
    const auto x = solve<T, I>(handle, a, b);
    EXPECT_NEAR(double(x[0]), 1, kRounding<T>);
    // Nothing is asked of x[1] when the column is kept: 1 + tiny has been rounded to 1 in b, which
    // moves the best value from 1 to about 5/9.
    if (reveals_rank) EXPECT_EQ(x[1], T(0));
  }
}

TYPED_TEST(SparseQrTest, DoesAllInOneCallAndLeavesEmptyColumnsAlone) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Qr = Routines<T, I>;
  // Row 1 and column 1 are empty. The last column has two equations, 4 x = 4 and 4 x = 12, whose
  // best answer is 64 / 32 = 2.
  const Triplets<T> a{4, 3, {{0, 0, T(2)}, {2, 2, T(4)}, {3, 2, T(4)}}};
  const Stored<T, I> handle(a, 'r', 0);
  const Guarded<T> b{T(6), T(9), T(4), T(12)};
  Guarded<T> x{T(7), T(7), T(7)};
  // Only one vector is solved for, whatever the layout by rows says.
  ASSERT_EQ(Qr::all(kPlain, handle, &kAsGeneral, kByRows, 3, x.data(), 1, b.data(), 0), 0);
  EXPECT_LT(max_difference(Vector<T>(x.begin(), x.end()), Vector<T>{3, 7, 2}), tolerance<T>(4));
  EXPECT_EQ(x[1], T(7));
  // The call above leaves its factor in the handle, so a solve can follow without further phases.
  x = solve<T, I>(handle, a, b);
  EXPECT_NEAR(double(x[2]), 2, tolerance<T>(4));
}

TYPED_TEST(SparseQrTest, RefusesPhasesOutOfOrder) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Qr = Routines<T, I>;
  const auto a = narrowed<T>(with_anchor(gradients(5)));
  const Stored<T, I> handle(a, 'r', 0);
  const Vector<T> b(a.rows, T(1));
  // As long as b and not as the solution, because qmult writes an element for each row and all
  // three calls share this array.
  Vector<T> x(a.rows, T(5));
  const auto solves = [&] {
    std::vector<int32_t> statuses;
    statuses.push_back(Qr::solve(kPlain, handle, nullptr, kByColumns, 1, x.data(), 1, b.data(), 1));
    statuses.push_back(Qr::qmult(kPlain, handle, kByColumns, 1, x.data(), 1, b.data(), 1));
    statuses.push_back(Qr::rsolve(kPlain, handle, kByColumns, 1, x.data(), 1, b.data(), 1));
    return statuses;
  };
  const std::vector<int32_t> refused{1, 1, 1}, done{0, 0, 0};
  EXPECT_EQ(Qr::factorize(handle, nullptr), 1);
  EXPECT_EQ(Qr::set_hint(handle, 1), 1);
  EXPECT_EQ(solves(), refused);
  for (int turn = 0; turn < 2; ++turn) {
    ASSERT_EQ(Qr::reorder(handle, &kAsGeneral), 0);
    // A new analysis discards the factor of the turn before, so solves are refused again until the
    // next factorization.
    EXPECT_EQ(solves(), refused);
    ASSERT_EQ(Qr::factorize(handle, nullptr), 0);
    EXPECT_EQ(solves(), done);
  }
  // Nothing is left of the last analysis when a new one fails.
  {
    // Allocation fails within this block only. The refusals after it are due to the missing
    // analysis and not to a lack of memory.
    const FailingAllocation failing(1, true);
    EXPECT_EQ(Qr::reorder(handle, &kAsGeneral), 2);
  }
  EXPECT_EQ(Qr::factorize(handle, nullptr), 1);
  EXPECT_EQ(solves(), refused);
}

TYPED_TEST(SparseQrTest, ChecksItsArguments) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Qr = Routines<T, I>;
  const auto a = narrowed<T>(with_anchor(gradients(5)));
  const Stored<T, I> handle(a, 'r', 0), columns(a, 'c', 0),
      wide(Triplets<T>{1, 2, {{0, 0, T(1)}, {0, 1, T(1)}}}, 'r', 0);
  const Vector<T> b(a.rows, T(1));
  Vector<T> x(a.rows, T(5));
  // Status 3 stands for numbers out of range and 6 for what isn't supported. The third case has
  // both faults and gives 3, so ranges are checked first. The last two rows show that a layout
  // other than by columns, even an unknown one, solves for one vector whatever the number of
  // columns.
  const struct {
    int32_t operation, layout;
    I columns, ldx, ldb;
    int32_t status;
  } cases[] = {{kPlain, kByColumns, 0, 1, 1, 3},
               {kPlain, kByColumns, 1, -1, 1, 3},
               {kTransposed, kByColumns, 1, 1, -1, 3},
               {kTransposed, kByColumns, 1, 1, 1, 6},
               {kConjugated, kByRows, 1, 1, 1, 6},
               {kPlain, kByRows, 1, 2, 1, 6},
               {kPlain, kByColumns, 2, 25, 1, 6},
               {kPlain, kByRows, 3, 1, 1, 0},
               {kPlain, 7, 3, 9, 0, 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const auto all = [&](sparse_handle* h, const sparse_descr* descr, T* to, const T* from) {
      return Qr::all(c.operation, h, descr, c.layout, c.columns, to, c.ldx, from, c.ldb);
    };
    EXPECT_EQ(all(handle, &kAsGeneral, x.data(), b.data()), c.status);
    // Null pointers are found before anything else: the status is 1 for all cases, also for those
    // with other faults.
    EXPECT_EQ(all(nullptr, &kAsGeneral, x.data(), b.data()), 1);
    EXPECT_EQ(all(handle, nullptr, x.data(), b.data()), 1);
    EXPECT_EQ(all(handle, &kAsGeneral, nullptr, b.data()), 1);
    EXPECT_EQ(all(handle, &kAsGeneral, x.data(), nullptr), 1);
    // In the first case the handle has no factor yet. Status 3 instead of 1 shows that arguments
    // are checked before the phase.
    EXPECT_EQ(Qr::solve(c.operation, handle, nullptr, c.layout, c.columns, x.data(), c.ldx,
                        b.data(), c.ldb),
              c.status);
    // Leaves a factor in the handle, so the solve of the next case is judged by its arguments.
    ASSERT_EQ(Qr::all(kPlain, handle, &kAsGeneral, kByColumns, 1, x.data(), 1, b.data(), 1), 0);
  }
  const sparse_descr symmetric{kSymmetric, kLower, kStored};
  EXPECT_EQ(Qr::reorder(handle, &symmetric), 6);
  EXPECT_EQ(Qr::reorder(columns, &kAsGeneral), 6);
  EXPECT_EQ(Qr::reorder(wide, &kAsGeneral), 6);
  EXPECT_EQ(Qr::set_hint(handle, 2), 3);
  const Stored<std::complex<T>, I> complex({1, 1, {{0, 0, T(1)}}}, 'r', 0);
  EXPECT_EQ(Qr::reorder(complex, &kAsGeneral), 5);
  // No analysis exists here either, but the wrong value type is reported first, with 3 and not 1.
  EXPECT_EQ(Qr::factorize(complex, nullptr), 3);
}

// Wherever memory runs out, a phase says so, and does its work once there is some.
TYPED_TEST(SparseQrTest, SaysWhenMemoryIsShort) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Qr = Routines<T, I>;
  const auto a = narrowed<T>(with_full_rows(with_anchor(gradients(45)), 2));
  const auto b = guarded(random_vector<T>(a.rows, 2));
  Guarded<T> x(a.columns, T(0));
  const Stored<T, I> handle(a, 'r', 0);
  // The order matters: each phase needs the one before it to have succeeded in the end. The solve
  // writes to x, which is checked after the loop.
  const std::function<int32_t()> phases[] = {
      [&] { return Qr::reorder(handle, &kAsGeneral); },
      [&] { return Qr::factorize(handle, nullptr); },
      [&] { return Qr::solve(kPlain, handle, nullptr, kByColumns, 1, x.data(), 1, b.data(), 1); }};
  for (const auto& phase : phases) {
    expect_refusals(phase);
  }
  EXPECT_LT(distance_from_best(a, x, b), kRounding<T>);
}

TEST(SparseQrThreadsTest, SharesFrontsAndLargeOnes) {
  // This test doesn't use the fixture of the others, so it sets the number of threads itself.
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(4);
  const auto a = patches(20000, 60, 6);
  const Stored<double, int32_t> handle(a, 'r', 0);
  ASSERT_EQ(dod_sparse_qr_reorder_i4(handle, &kAsGeneral), 0);
  EXPECT_TRUE(is_shared("dgemm", [&] { dod_sparse_d_qr_factorize_i4(handle, nullptr); }));
}

}  // namespace
