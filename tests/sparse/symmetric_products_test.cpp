// Products that are symmetric or Hermitian, against plain loops over places: their upper triangles,
// and nothing else.
#include <dlfcn.h>
#include <dod/serv.h>

#include "core/spblas/algebra.hpp"
#include "tests/kit/meeting.hpp"
#include "tests/kit/memory.hpp"
#include "tests/sparse/places.hpp"

static test::Meeting meeting;

void dod::dod_spblas_dbsr_multiply_upper(const Bsr<double, int64_t>& a,
                                         const Bsr<double, int64_t>& b, const Upper<int64_t>& upper,
                                         const Range& rows, Pass pass,
                                         const CsrResult<double, int64_t>& c,
                                         const ColumnTable<int64_t>& table) {
  static const auto real = reinterpret_cast<decltype(&dod_spblas_dbsr_multiply_upper)>(
      dlsym(RTLD_NEXT, "dod_spblas_dbsr_multiply_upper"));
  meeting.attend();
  real(a, b, upper, rows, pass, c, table);
}

namespace {

using namespace test;

template <class T, class I>
struct Routines {
  static constexpr auto syrk = DOD_HANDLE_ROUTINE(I, syrk);
  static constexpr auto sypr = DOD_HANDLE_ROUTINE(I, sypr);
  static constexpr auto syrkd = DOD_SPARSE_ROUTINE(T, I, syrkd);
  static constexpr auto syprd = DOD_SPARSE_ROUTINE(T, I, syprd);
  static constexpr auto syrk_arrays = DOD_SPARSE_ROUTINE(T, I, csr__g_n_syrk);
  static constexpr auto sypr_arrays = DOD_SPARSE_ROUTINE(T, I, csr__g_n_sypr);
};

// What lies right of the diagonal, or in its blocks.
template <class T>
Places<T> upper(Places<T> places, int64_t block = 1) {
  std::erase_if(places, [=](const auto& entry) {
    const auto& [row, column] = entry.first;
    return column / block < row / block;
  });
  return places;
}

// op(A) B op(A)^T, or without a B in between.
template <class T>
Places<T> symmetric_product(const Triplets<T>& a, int32_t operation, bool conjugated,
                            const Places<T>* b = nullptr) {
  const int32_t turned = conjugated ? kConjugated : kTransposed;
  const auto left = places_of(a, operation == kPlain ? kPlain : turned);
  const auto right = places_of(a, operation == kPlain ? turned : kPlain);
  return b ? product<T>(product<T>(left, *b), right) : product<T>(left, right);
}

template <class T>
Places<T> described_places(const Triplets<T>& a, const sparse_descr& descr) {
  Places<T> places;
  for (const auto& e : operand(a, kPlain, descr).entries) places[{e.row, e.column}] += e.value;
  return places;
}

template <class K>
class SymmetricProductsTest : public testing::Test {
 protected:
  SymmetricProductsTest() { dod_serv_set_dynamic(0); }
};
TYPED_TEST_SUITE(SymmetricProductsTest, Kinds);

struct Stock {
  char format;
  int32_t base;
  int threads;
};
constexpr Stock kStocks[] = {{'r', 0, 8}, {'r', 1, 3}, {'b', 0, 1}, {'d', 1, 8}};

TYPED_TEST(SymmetricProductsTest, MultipliesHandles) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const auto symmetric = random_triplets<T>(60, 60, 2);
  // The last order is small enough for a way of its own.
  for (const auto& [operation, order] : {std::pair(kPlain, 45), std::pair(kTransposed, 45),
                                         std::pair(kConjugated, 45), std::pair(kTransposed, 9)}) {
    const auto stored =
        operation == kPlain ? random_triplets<T>(order, 60) : random_triplets<T>(60, order);
    for (const auto& [format, base, threads] : kStocks) {
      SCOPED_TRACE(testing::Message() << operation << format << base);
      dod_serv_set_num_threads(threads);
      const int64_t block = format == 'r' ? 1 : 3;
      const Formatted<T, I> a(stored, format, base), b(symmetric, format, base);
      sparse_handle* handle = nullptr;
      ASSERT_EQ((Routines<T, I>::syrk(operation, a, &handle)), 0);
      const OwnedHandle<I> square(handle);
      Exported<T, I>(handle, kPlain)
          .expect(upper<T>(symmetric_product(stored, operation, true), block), base, 400);

      for (const sparse_descr& descr : {sparse_descr{kSymmetric, kUpper, kStored},
                                        {kHermitian, kLower, kStored},
                                        {kSymmetric, kLower, kUnit},
                                        {kHermitian, kUpper, kUnit}}) {
        SCOPED_TRACE(testing::Message() << descr.type << descr.fill << descr.diag);
        ASSERT_EQ((Routines<T, I>::sypr(operation, a, b, descr, &handle)), 0);
        const OwnedHandle<I> triple(handle);
        const auto middle = described_places(symmetric, descr);
        Exported<T, I>(handle, kPlain)
            .expect(
                upper<T>(symmetric_product(stored, operation, descr.type == kHermitian, &middle),
                         block),
                base, 400);
      }
    }
  }
}

// There may be more of them than of stored entries.
TYPED_TEST(SymmetricProductsTest, CountsOnesThatAreNotStored) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  constexpr int64_t kRows = 20, kOrder = 5 * kRows;
  // Each row of A takes three points of B.
  Triplets<T> stored{kRows, kOrder, {}}, beside{kOrder, kOrder, {}};
  for (int64_t i = 0; i < 3 * kRows; ++i) stored.entries.push_back({i / 3, i / 3 * 5 + i % 3, 1});
  for (int64_t i = 1; i < kOrder; ++i) beside.entries.push_back({i - 1, i, T(0.5)});
  const Stored<T, I> a(stored, 'r', 0), b(beside, 'r', 0);
  for (const int threads : {1, 4}) {
    dod_serv_set_num_threads(threads);
    sparse_handle* handle = nullptr;
    ASSERT_EQ((Routines<T, I>::sypr(kPlain, a, b, {kSymmetric, kUpper, kUnit}, &handle)), 0);
    const OwnedHandle<I> made(handle);
    Places<T> expected;
    for (int64_t i = 0; i < kRows; ++i) expected[{i, i}] = 5;
    Exported<T, I>(handle, kPlain).expect(expected, 0);
  }
}

// A dense matrix whose lower triangle nobody may read or change.
template <class T>
struct UpperTriangle {
  int64_t order, leading;
  bool by_rows;
  Vector<T> elements;

  UpperTriangle(int64_t order, bool by_rows, uint64_t seed)
      : order(order),
        leading(order + 2),
        by_rows(by_rows),
        elements(random_vector<T>(order * leading, seed)) {
    for (int64_t i = 0; i < order; ++i) {
      at(i, i) = std::real(at(i, i));
      for (int64_t j = 0; j < i; ++j) at(i, j) = T(NAN);
    }
  }
  T& at(int64_t i, int64_t j) { return elements[by_rows ? i * leading + j : i + j * leading]; }
  int32_t layout() const { return by_rows ? kByRows : kByColumns; }

  // All of the Hermitian matrix.
  Places<T> places() {
    Places<T> made;
    for (int64_t i = 0; i < order; ++i) {
      for (int64_t j = i; j < order; ++j) {
        made[{i, j}] = widen(at(i, j));
        made[{j, i}] = conj_if(true, widen(at(i, j)));
      }
    }
    return made;
  }

  // Expects alpha A + beta C, C being what was here before.
  void expect(T alpha, Places<T> a, T beta, UpperTriangle before) {
    for (int64_t i = 0; i < order; ++i) {
      for (int64_t j = 0; j < i; ++j) ASSERT_TRUE(std::isnan(std::real(at(i, j)))) << i << ' ' << j;
      for (int64_t j = i; j < order; ++j) {
        auto expected = widen(alpha) * a[{i, j}];
        if (beta != T(0)) expected += widen(beta) * widen(before.at(i, j));
        ASSERT_LE(std::abs(widen(at(i, j)) - expected), tolerance<T>(400)) << i << ' ' << j;
      }
    }
  }
};

TYPED_TEST(SymmetricProductsTest, MultipliesIntoDenseMatrices) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  const auto scalars = random_vector<T>(2, 5);
  for (const int32_t operation : {kPlain, kTransposed, kConjugated}) {
    const auto stored =
        operation == kPlain ? random_triplets<T>(37, 70) : random_triplets<T>(70, 37);
    for (const int threads : {1, 3, 8}) {
      dod_serv_set_num_threads(threads);
      for (const bool by_rows : {true, false}) {
        SCOPED_TRACE(testing::Message() << operation << ' ' << threads << by_rows);
        const Stored<T, I> a(stored, 'r', by_rows, 1);
        const UpperTriangle<T> before(37, by_rows, 7);
        UpperTriangle<T> c = before;
        ASSERT_EQ((Routines<T, I>::syrkd(operation, a, scalars[0], scalars[1], c.elements.data(),
                                         c.layout(), I(c.leading))),
                  0);
        c.expect(scalars[0], symmetric_product(stored, operation, true), scalars[1], before);

        UpperTriangle<T> b(70, by_rows, 8);
        const auto middle = b.places();
        const auto product = symmetric_product(stored, operation, true, &middle);
        for (const T beta : {scalars[1], T(0)}) {
          c = before;
          if (beta == T(0)) std::fill(c.elements.begin(), c.elements.end(), T(NAN));
          ASSERT_EQ((Routines<T, I>::syprd(operation, a, b.elements.data(), b.layout(),
                                           I(b.leading), scalars[0], beta, c.elements.data(),
                                           c.layout(), I(c.leading))),
                    0);
          c.expect(scalars[0], product, beta, before);
        }
      }
    }
  }
}

// A matrix and its transpose, and what the routines on arrays make of them.
template <class T, class I>
struct Staged {
  Compressed<T, I> a, turned;
  const Stored<T, I>& b;  // without one, the product is that of the two
  I rows, inner;
  T* values = nullptr;
  I *columns = nullptr, *starts = nullptr;
  bool is_triple;

  Staged(const Triplets<T>& stored, const Stored<T, I>& b, bool is_triple)
      : a(stored, false, 1),
        turned(transposed(stored, true), false, 1, 3, 2),
        b(b),
        rows(I(stored.rows)),
        inner(I(stored.columns)),
        is_triple(is_triple) {}

  // To count rows it gives no place for anything else, and values only where some are made.
  int32_t make(int32_t stage) {
    const sparse_descr descr{kHermitian, kUpper, kStored};
    const bool counts = stage == DOD_SPARSE_COUNTS;
    const bool has_values = !counts && !(is_triple && stage == DOD_SPARSE_PATTERN);
    const auto with = [&](auto routine, auto... middle) {
      return routine(stage, kPlain, rows, inner, 1, has_values ? a.val.data() : nullptr,
                     a.indx.data(), a.pntrb.data(), a.ends(), 1,
                     has_values ? turned.val.data() : nullptr, turned.indx.data(),
                     turned.pntrb.data(), turned.ends(), middle..., 1, counts ? nullptr : &values,
                     counts ? nullptr : &columns, &starts);
    };
    return is_triple ? with(Routines<T, I>::sypr_arrays, &descr, b.handle.get())
                     : with(Routines<T, I>::syrk_arrays);
  }
  void release() {
    dod_serv_free(values);
    dod_serv_free(columns);
    dod_serv_free(starts);
    values = nullptr;
    columns = starts = nullptr;
  }
  ~Staged() { release(); }

  void expect(Places<T> left) const {
    for (I row = 0; row < rows; ++row) {
      for (I i = starts[row] - 1; i < starts[row + 1] - 1; ++i) {
        left[{row, columns[i] - 1}] -= widen(values[i]);
      }
    }
    for (const auto& [place, difference] : left) {
      ASSERT_LE(std::abs(difference), tolerance<T>(100)) << place.first << ' ' << place.second;
    }
  }
};

TYPED_TEST(SymmetricProductsTest, MultipliesInStages) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  dod_serv_set_num_threads(3);
  const auto stored = random_triplets<T>(40, 50), symmetric = random_triplets<T>(50, 50, 2);
  const Stored<T, I> b(symmetric, 'r', 0);
  const auto middle = described_places(symmetric, {kHermitian, kUpper, kStored});
  for (const bool is_triple : {false, true}) {
    SCOPED_TRACE(is_triple);
    const auto expected =
        upper<T>(symmetric_product(stored, kPlain, true, is_triple ? &middle : nullptr));
    Staged<T, I> c(stored, b, is_triple);
    ASSERT_EQ(c.make(DOD_SPARSE_WHOLE), 0);
    c.expect(expected);
    EXPECT_EQ(c.starts[40] - 1, I(expected.size()));
    c.release();

    ASSERT_EQ(c.make(DOD_SPARSE_COUNTS), 0);
    I* const starts = c.starts;
    ASSERT_EQ(c.make(DOD_SPARSE_REST), 0);
    EXPECT_EQ(c.starts, starts);
    c.expect(expected);

    if (is_triple) {  // the pattern first, and its values in the caller's order
      c.release();
      ASSERT_EQ(c.make(DOD_SPARSE_PATTERN), 0);
      EXPECT_EQ(c.values, nullptr);
      for (I row = 0; row < 40; ++row) {
        std::sort(&c.columns[c.starts[row] - 1], &c.columns[c.starts[row + 1] - 1]);
      }
      ASSERT_EQ(c.make(DOD_SPARSE_REST), 0);
      EXPECT_TRUE(std::is_sorted(c.columns, c.columns + c.starts[1] - 1));
    } else {  // columns are filled, whatever stands there
      std::fill_n(c.columns, expected.size(), I(-1));
      std::fill_n(c.values, expected.size(), T(NAN));
      ASSERT_EQ(c.make(DOD_SPARSE_PATTERN), 0);
    }
    c.expect(expected);

    // Without memory the caller keeps its arrays, and gets no others.
    for (int n = 1, failed = true; failed; ++n) {
      dod_serv_free(c.values);
      c.values = nullptr;
      I* const columns = c.columns;
      int32_t status;
      {
        const FailingAllocation failing(n);
        status = c.make(DOD_SPARSE_REST);
        failed = failing.failed();
      }
      ASSERT_EQ(status, failed ? 2 : 0);
      EXPECT_EQ(c.columns, columns);
      EXPECT_EQ(c.values == nullptr, failed);
    }
    c.expect(expected);
    c.release();
    EXPECT_EQ(c.make(DOD_SPARSE_REST), 3);
  }
}

TYPED_TEST(SymmetricProductsTest, SaysWhenMemoryIsShort) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Call = Routines<T, I>;
  dod_serv_set_num_threads(3);
  const auto stored = random_triplets<T>(30, 30);
  const auto elements = random_vector<T>(900, 3);
  for (int call = 0; call < 5; ++call) {
    for (int n = 1, failed = true; failed; ++n) {
      SCOPED_TRACE(testing::Message() << call << ' ' << n);
      const Formatted<T, I> a(stored, call == 2 ? 'b' : 'r', 0);  // nothing is prepared
      sparse_handle* handle = nullptr;
      auto c = elements;
      int32_t status;
      {
        const FailingAllocation failing(n);
        status = call == 0   ? Call::syrk(kPlain, a, &handle)
                 : call <= 2 ? Call::sypr(kTransposed, a, a, {kHermitian, kUpper, kUnit}, &handle)
                 : call == 3 ? Call::syrkd(kConjugated, a, T(1), T(0), c.data(), kByRows, 30)
                             : Call::syprd(kConjugated, a, elements.data(), kByColumns, 30, T(1),
                                           T(0), c.data(), kByColumns, 30);
        failed = failing.failed();
      }
      const OwnedHandle<I> made(handle);
      ASSERT_EQ(status, failed ? 2 : 0);
      ASSERT_EQ(handle != nullptr, !failed && call < 3);
      if (failed) ASSERT_EQ(c, elements);
    }
  }
}

TYPED_TEST(SymmetricProductsTest, RefusesWhatItCannotServe) {
  using T = typename TypeParam::T;
  using I = typename TypeParam::I;
  using Call = Routines<T, I>;
  const auto stored = random_triplets<T>(9, 12);
  const Formatted<T, I> csr(stored, 'r', 0), csc(stored, 'c', 0), blocks(stored, 'b', 0);
  const Formatted<T, I> square(random_triplets<T>(12, 12), 'r', 0);
  Vector<T> c(144);
  sparse_handle* handle = nullptr;
  const sparse_descr symmetric{kSymmetric, kUpper, kStored};
  const auto syrkd = [&](int32_t operation, sparse_handle* a, I ldc) {
    return Call::syrkd(operation, a, T(1), T(1), c.data(), kByRows, ldc);
  };
  const auto syprd = [&](sparse_handle* a, int32_t b_layout, I ldb) {
    return Call::syprd(kPlain, a, c.data(), b_layout, ldb, T(1), T(1), c.data(), kByRows, 12);
  };
  const struct {
    int32_t found, expected;
  } cases[] = {{Call::syrk(kPlain, csr, nullptr), 1},
               {Call::syrk(13, csr, &handle), 3},
               {Call::syrk(kPlain, csc, &handle), 6},
               {Call::sypr(kPlain, csr, nullptr, symmetric, &handle), 1},
               {Call::sypr(kTransposed, csr, square, symmetric, &handle), 3},
               {Call::sypr(kPlain, blocks, square, symmetric, &handle), 6},
               {Call::sypr(kPlain, csr, square, {kGeneral, kUpper, kStored}, &handle), 6},
               {Call::sypr(kPlain, csr, square, {kSymmetric, kAll, kStored}, &handle), 5},
               {syrkd(9, csr, 12), 3},
               {syrkd(kPlain, csr, -1), 3},
               {syrkd(kPlain, blocks, 12), 6},
               {syrkd(kPlain, nullptr, 12), 1},
               {syprd(csr, kByColumns, 12), 6},
               {syprd(csr, kByRows, -1), 3},
               {syprd(csc, kByRows, 12), 6}};
  for (const auto& [found, expected] : cases)
    EXPECT_EQ(found, expected) << &found - &cases[0].found;
  EXPECT_EQ(handle, nullptr);
}

TEST(SymmetricProductTest, SharesTheRows) {
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(4);
  const Stored<double, int64_t> a(random_triplets<double>(5000, 5000), 'r', 0);
  sparse_handle* c = nullptr;
  EXPECT_TRUE(meeting.takes_place([&] { EXPECT_EQ(dod_sparse_syrk_i8(kPlain, a, &c), 0); }));
  const OwnedHandle<int64_t> made(c);
}

TEST(SymmetricProductTest, WorksInsideParallelRegions) {
  dod_serv_set_dynamic(0);
  dod_serv_set_num_threads(3);
  const auto stored = random_triplets<double>(500, 400),
             symmetric = random_triplets<double>(400, 400);
  const Stored<double, int64_t> a(stored, 'r', 0), b(symmetric, 'r', 0);
  const auto middle = described_places(symmetric, {kSymmetric, kUpper, kStored});
  const auto expected = upper<double>(symmetric_product(stored, kPlain, true, &middle));
  sparse_handle* made[3] = {};
#pragma omp parallel for num_threads(3)
  for (int i = 0; i < 3; ++i)
    dod_sparse_sypr_i8(kPlain, a, b, {kSymmetric, kUpper, kStored}, &made[i]);
  for (sparse_handle* handle : made) {
    const OwnedHandle<int64_t> owned(handle);
    ASSERT_NE(handle, nullptr);
    Exported<double, int64_t>(handle, kPlain).expect(expected, 0, 400);
  }
}

}  // namespace
