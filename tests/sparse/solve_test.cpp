// Solves with a handle: for a chosen x and b = op(A) x from the triplets they return x.
#include <dod/serv.h>
#include <dod/sparse_solve.h>

#include "tests/sparse/handle.hpp"

namespace {

using namespace test;

template <class T, class I>
struct Routines;
#define ROUTINES(w, I, p, T)                                \
  template <>                                               \
  struct Routines<T, I> {                                   \
    static constexpr auto trsv = dod_sparse_##p##_trsv_##w; \
  };
DOD_FOR_EACH_TYPE_AND_INDEX(ROUTINES)

template <class K>
class SparseSolveTest : public testing::Test {};
TYPED_TEST_SUITE(SparseSolveTest, Kinds);

TYPED_TEST(SparseSolveTest, ReturnsWhatTheProductWasMadeOf) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const auto stored = solvable_triplets<T>(150);
  const auto x = random_vector<T>(150, 3);
  std::vector<T> expected = x;
  for (T& element : expected) element *= T(2);
  for (const auto& [format, base, gap] :
       {std::tuple{'r', 0, 0}, {'r', 1, 3}, {'c', 1, 0}, {'c', 0, 2}, {'o', 1, 0}}) {
    const Stored<T, I> a(stored, format, base, gap);
    for (uint32_t type : {23, 24, 25, 26}) {
      for (uint32_t fill : {40, 41}) {
        for (uint32_t diag : {50, 51}) {
          for (int32_t operation : {10, 11, 12}) {
            SCOPED_TRACE(testing::Message() << format << ' ' << type << ' ' << fill << ' ' << diag
                                            << ' ' << operation);
            const sparse_descr descr{type, fill, diag};
            const auto op = operand(stored, operation, descr);
            auto y = plain_product(op, 1, T(1), x, T(), x);
            const std::vector<T> b(y.begin(), y.end());
            std::vector<T> result(150);
            ASSERT_EQ((Routines<T, I>::trsv(operation, T(2), a, descr, b.data(), result.data())),
                      0);
            ASSERT_LT(max_difference(result, expected), 10 * tolerance<T>(150));
          }
        }
      }
    }
  }
}

TYPED_TEST(SparseSolveTest, RefusesWhatItCannotSolve) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const std::vector<T> x(2, T(1));
  std::vector<T> y(2, T(7));
  const auto run = [&](const Triplets<T>& stored, int32_t operation, sparse_descr descr) {
    const Stored<T, I> a(stored, 'r', 1);
    return Routines<T, I>::trsv(operation, T(1), a, descr, x.data(), y.data());
  };
  const Triplets<T> regular{2, 2, {{0, 0, T(1)}, {1, 1, T(1)}}};
  const Triplets<T> zero{2, 2, {{0, 0, T(1)}, {1, 1, T(0)}}};
  const Triplets<T> missing{2, 2, {{0, 0, T(1)}, {1, 0, T(1)}}};
  const Triplets<T> wide{2, 3, {{0, 0, T(1)}, {1, 1, T(1)}}};
  EXPECT_EQ(run(regular, 13, {23, 40, 50}), 3);
  EXPECT_EQ(run(regular, 10, {20, 40, 50}), 6);
  EXPECT_EQ(run(regular, 10, {21, 40, 50}), 6);
  EXPECT_EQ(run(regular, 10, {23, 42, 50}), 3);
  EXPECT_EQ(run(regular, 10, {23, 40, 52}), 3);
  EXPECT_EQ(run(wide, 10, {23, 40, 50}), 3);
  EXPECT_EQ(run(zero, 10, {23, 40, 50}), 3);
  EXPECT_EQ(run(missing, 10, {24, 40, 50}), 3);
  EXPECT_EQ(y, std::vector<T>(2, T(7)));
  EXPECT_EQ(run(missing, 10, {23, 40, 51}), 0);
  EXPECT_EQ(y, (std::vector<T>{T(1), T(0)}));
}

}  // namespace
