// Every function for factors in files does what the solver does with a factor in memory.
#include <dod/roz_out_of_core.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>

#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/solver.hpp"

namespace {

using namespace test;

template <class I>
using Context = std::conditional_t<sizeof(I) == 8, zazive_omp_ctx, zazive_omp_ctx_lp64>;
template <class T, class I>
Context<I>& context(Solver<T, I>& solver) {
  return *static_cast<Context<I>*>(solver.handle[1]);
}
template <class T, class I>
int64_t* record(Solver<T, I>& solver) {
  return static_cast<int64_t*>(context(solver).ooc_record);
}

#define TO_AND_FROM_FACTOR(p, I, Context, kind, T, R)                                        \
  void to_factor(Context& c, T*) { EXPECT_EQ(dod_roz_##p##roz_fwd_perm_sol_##kind(&c), 0); } \
  void from_factor(Context& c, T*) { EXPECT_EQ(dod_roz_##p##roz_bwd_perm_sol_##kind(&c), 0); }
DOD_ROZ_FOR_EACH(TO_AND_FROM_FACTOR)

// An argument's place in the list, from 1. All others are null.
struct Argument {
  int place;
  const void* value;
};
template <class... Types>
void call(void (*function)(Types...), const std::vector<Argument>& arguments) {
  void* all[sizeof...(Types)] = {};
  for (const Argument& one : arguments) all[one.place - 1] = const_cast<void*>(one.value);
  [&]<size_t... k>(std::index_sequence<k...>) { function(static_cast<Types>(all[k])...); }
  (std::index_sequence_for<Types...>());
}

// Where the lists differ.
struct Places {
  int record, operation, b;  // of the solve
  int factorization_record;
};
constexpr Places DEFINITE = {19, 12, 14, 46}, INDEFINITE = {20, 12, 14, 53},
                 WHOLE = {21, 14, 16, 51}, UNSYMMETRIC = {22, 14, 17, 56};

// A pair of functions for one kind of matrix.
template <class T, class I, class Factorize, class Solve>
struct Kind {
  Factorize* factorization;
  Solve* solution;
  Places places;
  int mtype;

  SparseMatrix<T, I> matrix(int64_t n) const {
    using M = SparseMatrix<T, I>;
    const auto shape = mtype > 6                    ? M::kWhole
                       : is_complex<T> && mtype < 6 ? M::kHermitian
                                                    : M::kSymmetric;
    return dominant<T, I>(n, shape, mtype < 0 ? 3 : 0);
  }

  // What a factorization gives.
  struct Result {
    std::vector<I> row_pivots, column_pivots;
    std::vector<T> diagonal, pivots;
    I replaced = -1, positive = -1, negative = -1, error = -77;
  };
  Result factorize(int64_t* record, const SparseMatrix<T, I>& m, T* rhs = nullptr, I operation = 0,
                   I threads = 3, I one_by_one = 0) const {
    Result r{std::vector<I>(m.n, -1), std::vector<I>(m.n, -1), std::vector<T>(m.n, T(-1)),
             std::vector<T>(m.n, T(-1))};
    const I quiet = 0, one = 1;
    const int at = places.factorization_record;
    std::vector<Argument> arguments = {
        {3, m.a.data()},       {5, &threads}, {30, &quiet},
        {31, &r.error},        {35, &one},    {33, r.diagonal.data()},
        {34, r.pivots.data()}, {at, record},  {at + 2, &one},
        {at + 3, rhs}};
    if (is_complex<T> || mtype == 11) arguments.push_back({13, &operation});
    if (at != 46) arguments.push_back({22, r.row_pivots.data()});
    if (at == 53) {
      arguments.insert(
          arguments.end(),
          {{37, &r.replaced}, {40, &one_by_one}, {42, &r.negative}, {43, &r.positive}});
    }
    if (at == 56) {
      arguments.insert(arguments.end(), {{42, r.column_pivots.data()}, {43, &r.replaced}});
    }
    call(factorization, arguments);
    return r;
  }

  void solve(int64_t* record, int64_t step, I operation, I nrhs, T* b, I ldb, I threads = 3) const {
    std::vector<Argument> arguments = {{1, &ldb},
                                       {2, &nrhs},
                                       {4, &threads},
                                       {places.b, b},
                                       {places.record - 1, &step},
                                       {places.record, record}};
    if (is_complex<T> || mtype == 11) arguments.push_back({places.operation, &operation});
    call(solution, arguments);
  }

  // A caller's right-hand sides in the order of the factor, with some rows between them.
  struct Inside {
    I ldb;
    std::vector<T> values, packed;
    std::vector<I> settings = std::vector<I>(64, 0);
    Context<I> c;

    Inside(Solver<T, I>& solver, int setting, std::vector<T> b, int64_t n) : c(context(solver)) {
      ldb = I(n + 5);
      settings[11] = I(setting);
      c.vazav = settings.data();
      c.nthreads = 3;
      c.nrhs = I(b.size() / n);
      values.assign(ldb * c.nrhs, T(3));
      packed.resize(b.size());
      c.b = b.data();
      c.rhs = packed.data();
      to_factor(c, packed.data());
      for (int64_t j = 0; j < c.nrhs; ++j) {
        std::copy_n(&packed[j * n], n, &values[j * ldb]);
      }
    }
    // The solution in the caller's order.
    std::vector<T> outside(Solver<T, I>& solver) {
      std::vector<T> x(packed.size());
      const int64_t n = int64_t(x.size()) / c.nrhs;
      for (int64_t j = 0; j < c.nrhs; ++j) {
        std::copy_n(&values[j * ldb], n, &packed[j * n]);
        EXPECT_EQ(values[j * ldb + n], T(3));
      }
      Context<I> now = context(solver);
      now.vazav = c.vazav;
      now.nthreads = 3;
      now.nrhs = c.nrhs;
      now.rhs = packed.data();
      now.x = x.data();
      from_factor(now, x.data());
      return x;
    }
  };
};

template <class T>
bool same_bits(const std::vector<T>& a, const std::vector<T>& b) {
  return a.size() == b.size() && std::memcmp(a.data(), b.data(), a.size() * sizeof(T)) == 0;
}

// The memory for a tenth of the factor.
template <class T, class I>
void limit_memory(Solver<T, I>& solver) {
  const Context<I>& c = context(solver);
  const int64_t values = c.l_ptr[c.n] + (c.store_u ? c.u_ptr[c.n] : 0);
  dod_roz_set_panel_memory(double(values * sizeof(T)) / 10 / (1 << 20));
}

class OutOfCoreExportsTest : public TeamTest<3> {
 protected:
  ~OutOfCoreExportsTest() override { dod_roz_set_panel_memory(0); }
};

template <class T, class I, class Factorize, class Solve>
void expect_bits_of_memory(const Kind<T, I, Factorize, Solve>& kind, I one_by_one) {
  using Inside = typename Kind<T, I, Factorize, Solve>::Inside;
  const auto m = kind.matrix(250);
  Solver<T, I> in_memory(kind.mtype), from_file(kind.mtype);
  in_memory.vazav[20] = one_by_one ? 2 : 0;
  ASSERT_EQ(in_memory.phase(12, m), 0);
  ASSERT_EQ(from_file.phase(11, m), 0);
  limit_memory(from_file);
  int64_t* const words = record(from_file);
  const auto result = kind.factorize(words, m, nullptr, 0, 3, one_by_one);
  ASSERT_EQ(result.error, 0);

  const Context<I>& c = context(in_memory);
  const std::vector<I> row_pivots(c.ipiv_table[0], c.ipiv_table[0] + m.n);
  if (kind.mtype != 2 && kind.mtype != 4) EXPECT_EQ(result.row_pivots, row_pivots);
  const int at = kind.places.factorization_record;
  if (at >= 53) EXPECT_EQ(result.replaced, in_memory.vazav[13]);
  if (at == 53) {
    EXPECT_EQ(result.positive, in_memory.vazav[21]);
    EXPECT_EQ(result.negative, in_memory.vazav[22]);
  }
  for (int64_t j = 0; j < m.n; ++j) {
    const int64_t first = c.sn_start[c.sn_of_col[j] - 1] - 1;
    T pivot = static_cast<T*>(c.l_values_table[0])[c.l_ptr[j] - 1 + j - first];
    if (at == 46) pivot *= pivot;
    ASSERT_EQ(result.pivots[j], pivot);
    if (at == 56) ASSERT_EQ(result.column_pivots[j], j - first + 1);
    if (m.shape != m.kWhole) ASSERT_EQ(result.diagonal[j], m.a[m.ia[c.perm[j]] - 1]);
  }

  for (const int64_t sides : {1, 7}) {
    const auto b = random_vector<T>(sides * m.n);
    for (const I operation : {0, 1, 2}) {
      SCOPED_TRACE(testing::Message() << sides << " sides, operation " << operation);
      const int setting = operation == 0 ? 0 : 3 - operation;
      in_memory.vazav[11] = I(setting);
      const auto expected = in_memory.solve(33, m, b);
      Inside whole(from_file, setting, b, m.n), steps = whole;
      kind.solve(words, 0, operation, I(sides), whole.values.data(), whole.ldb);
      EXPECT_TRUE(same_bits(whole.outside(from_file), expected));
      for (const int64_t step : {1, 2, 3, 4, -1}) {
        kind.solve(words, step, operation, I(sides), steps.values.data(), steps.ldb);
      }
      EXPECT_TRUE(same_bits(steps.outside(from_file), expected));

      // The factorization takes the first step for one right-hand side, unless it is told not to.
      if (sides > 1) continue;
      for (const int64_t later : {0, 1}) {
        words[34] = 23;
        words[35] = later;
        Inside begun(from_file, setting, b, m.n);
        const auto before = begun.values;
        EXPECT_EQ(kind.factorize(words, m, begun.values.data(), operation, 3, one_by_one).error, 0);
        EXPECT_EQ(begun.values == before, later == 1);
        kind.solve(words, 0, operation, 1, begun.values.data(), begun.ldb);
        EXPECT_TRUE(same_bits(begun.outside(from_file), expected));
        words[34] = words[35] = 0;
      }
    }
  }
  EXPECT_EQ(words[10], 0);
}

TEST_F(OutOfCoreExportsTest, GiveTheBitsOfFactorsInMemory) {
  int functions = 0;
#define EXPECT_BITS(factorization, solve, arguments, mtype, I, T)                         \
  for (const I one_by_one : {0, 1}) {                                                     \
    if (one_by_one && arguments.record != INDEFINITE.record) continue;                    \
    SCOPED_TRACE(#factorization);                                                         \
    const Kind<T, I, decltype(factorization), decltype(solve)> kind{factorization, solve, \
                                                                    arguments, mtype};    \
    expect_bits_of_memory(kind, one_by_one);                                              \
    functions += one_by_one ? 0 : 2;                                                      \
  }
  DOD_ROZ_FOR_EACH_IN_FILE(EXPECT_BITS)
  EXPECT_EQ(functions, 72);
}

}  // namespace
