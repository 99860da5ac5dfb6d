// Products of a handle with a vector, against a plain loop over triplets.
#include <dod/serv.h>

#include "tests/kit/memory.hpp"
#include "tests/sparse/handle.hpp"

namespace {

using namespace test;

template <class T, class I>
struct Routines;
#define ROUTINES(w, I, p, T)                            \
  template <>                                           \
  struct Routines<T, I> {                               \
    static constexpr auto mv = dod_sparse_##p##_mv_##w; \
  };
DOD_FOR_EACH_TYPE_AND_INDEX(ROUTINES)

template <class K>
class SparseMvTest : public testing::Test {};
TYPED_TEST_SUITE(SparseMvTest, Kinds);

std::vector<sparse_descr> all_descriptors() {
  std::vector<sparse_descr> all = {{20, 0, 0}};
  for (uint32_t type = 21; type <= 26; ++type) {
    for (uint32_t fill : {40, 41, 42}) {
      for (uint32_t diag : {50, 51}) all.push_back({type, fill, diag});
    }
  }
  return all;
}

// A matrix that is what the descriptor says when it takes everything as stored.
template <class T>
Triplets<T> full(const Triplets<T>& stored, const sparse_descr& descr) {
  Triplets<T> made{stored.rows, stored.columns, {}};
  for (const auto& e : described(stored, descr.type == 21 ? "SUN" : "HUN").entries) {
    made.entries.push_back({e.row, e.column, T(e.value)});
  }
  return made;
}

TYPED_TEST(SparseMvTest, MultipliesForEveryOperationAndDescriptor) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const T alpha = random_vector<T>(1, 5)[0], beta = T(0.7);
  const auto square = random_triplets<T>(300, 300), wide = random_triplets<T>(250, 700, 2);
  for (const sparse_descr& descr : all_descriptors()) {
    const bool symmetric = descr.type == 21 || descr.type == 22;
    const auto stored = descr.type == 20                ? wide
                        : symmetric && descr.fill == 42 ? full(square, descr)
                                                        : square;
    for (int32_t operation : {10, 11, 12}) {
      const auto op = operand(stored, operation, descr);
      const auto x = random_vector<T>(op.columns, 3), y = random_vector<T>(op.rows, 4);
      const auto expected = plain_product(op, 1, alpha, x, beta, y);
      for (const auto& [format, base, gap] :
           {std::tuple{'r', 0, 0}, {'r', 1, 3}, {'c', 0, 2}, {'c', 1, 0}, {'o', 1, 0}}) {
        const Stored<T, I> a(stored, format, base, gap);
        auto result = y;
        ASSERT_EQ((Routines<T, I>::mv(operation, alpha, a, descr, x.data(), beta, result.data())),
                  0);
        EXPECT_LT(max_difference(result, expected), tolerance<T>(op.columns))
            << operation << ' ' << descr.type << ' ' << descr.fill << ' ' << descr.diag << ' '
            << format;
      }
    }
  }
}

TYPED_TEST(SparseMvTest, RefusesWhatItCannotServe) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Other = std::conditional_t<sizeof(I) == 4, int64_t, int32_t>;
  const auto mv = Routines<T, I>::mv;
  const Stored<T, I> a(random_triplets<T>(9, 9), 'r', 0);
  const std::vector<T> x(9, T(1));
  std::vector<T> y(9, T(2));
  const auto run = [&](int32_t operation, sparse_descr descr) {
    return mv(operation, T(1), a, descr, x.data(), T(0), y.data());
  };
  // A missing array counts before a wrong code.
  EXPECT_EQ(mv(13, T(1), nullptr, {20, 0, 0}, x.data(), T(0), y.data()), 1);
  EXPECT_EQ(mv(13, T(1), a, {20, 0, 0}, nullptr, T(0), y.data()), 1);
  EXPECT_EQ(mv(13, T(1), a, {20, 0, 0}, x.data(), T(0), nullptr), 1);
  EXPECT_EQ(run(13, {20, 0, 0}), 3);
  for (const sparse_descr wrong : {sparse_descr{19, 40, 50},
                                   {27, 40, 50},
                                   {21, 43, 50},
                                   {23, 39, 50},
                                   {24, 40, 52},
                                   {26, 40, 49}}) {
    EXPECT_EQ(run(10, wrong), 3) << wrong.type;
  }
  const auto other = Routines<T, Other>::mv;
  EXPECT_EQ(other(10, T(1), a, {20, 0, 0}, x.data(), T(0), y.data()), 3);
  EXPECT_EQ(ForAll<Other>::optimize(a), 3);
  EXPECT_EQ(y, std::vector<T>(9, T(2)));
  EXPECT_EQ(run(10, {24, 99, 50}), 0);
}

TEST(SparseHandleTest, ChecksTheArrays) {
  std::vector<int32_t> starts = {0, 1, 2}, indices = {1, 0};
  std::vector<double> values = {1, 2};
  sparse_handle* a = nullptr;
  const auto create = [&](int32_t base, int32_t rows, int32_t* begin, int32_t* index) {
    return dod_sparse_d_create_csr_i4(&a, base, rows, 2, begin, begin ? begin + 1 : nullptr, index,
                                      values.data());
  };
  EXPECT_EQ(create(2, 2, starts.data(), indices.data()), 3);
  EXPECT_EQ(create(0, -1, starts.data(), indices.data()), 3);
  EXPECT_EQ(create(0, 2, nullptr, indices.data()), 1);
  EXPECT_EQ(create(0, 2, starts.data(), nullptr), 1);
  EXPECT_EQ(a, nullptr);
  EXPECT_EQ(create(0, 0, nullptr, nullptr), 0);
  EXPECT_EQ(dod_sparse_destroy_i4(a), 0);
  EXPECT_EQ(dod_sparse_destroy_i4(nullptr), 0);
}

}  // namespace
