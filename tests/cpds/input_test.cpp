// Matrices and vectors of which each process has some rows: what the first one makes of them, and
// solves and products with them.
#include <dod/core/serv.h>
#include <dod/cpds.h>

#include <map>

#include "tests/cpds/processes.hpp"
#include "tests/kit/guarded.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/matrix.hpp"

namespace {

using namespace test;

int32_t world() { return MPI_Comm_c2f(MPI_COMM_WORLD); }

// The functions for a real type and a width of integers.
template <class R, class I>
struct Functions;
#define FUNCTIONS(p, I, R)                                                                 \
  template <>                                                                              \
  struct Functions<R, I> {                                                                 \
    static constexpr auto matrix = dod_roz_##p##assemble_csr_full;                         \
    static constexpr auto right_hand_sides = dod_roz_##p##assemble_rhs_full;               \
    static constexpr auto solution = dod_roz_##p##distr_sol;                               \
    [[maybe_unused]] static constexpr auto product = dod_roz_##p##amuxy_czazive;           \
    [[maybe_unused]] static constexpr auto complex_product = dod_roz_##p##c_amuxy_czazive; \
  };
DOD_CPDS_FOR_EACH_COPY(FUNCTIONS)

// ---- Who has which rows

struct Rows {
  int64_t first, last;  // from 1
  int64_t count() const { return std::max<int64_t>(last - first + 1, 0); }
};
using Layout = std::vector<Rows>;

// In order, backwards, everybody all of them, and some at random, of which one or two have none.
// Together they have each row.
std::vector<Layout> layouts(int64_t n) {
  const int64_t size = process_count();
  std::vector<Layout> all(5, Layout(size));
  std::mt19937_64 random(n);
  for (int64_t p = 0; p < size; ++p) {
    all[0][p] = {n * p / size + 1, n * (p + 1) / size};
    all[1][size - 1 - p] = all[0][p];
    all[2][p] = {1, n};
    for (const int i : {3, 4}) {
      const int64_t a = int64_t(random() % n) + 1, b = int64_t(random() % n) + 1;
      all[i][p] = {std::min(a, b), std::max(a, b)};
    }
  }
  all[3][0] = {1, 0};
  all[3][size - 1] = {1, n / 2 + 1};
  all[3][size / 2] = {n / 2, n};
  if (size < 3) all[3][size - 1] = {1, n};
  all[4][size - 1] = {4, 2};
  all[4][0] = {1, n};
  return all;
}

// ---- Matrices as sums of what the processes have

// The arrays of one process; an entry has several values.
template <class T, class I>
struct Part {
  std::vector<I> ia, ja;
  Vector<T> a;
};

template <class T>
using Whole = std::vector<std::map<int64_t, Vector<T>>>;

// Values are whole numbers, so that sums are exact.
template <class T>
T whole_number(std::mt19937_64& random) {
  const auto next = [&] { return Real<T>(int(random() % 201) - 100); };
  if constexpr (is_complex<T>) {
    const auto real = next();
    return {real, next()};
  } else {
    return next();
  }
}

template <class T, class I>
Part<T, I> random_part(int64_t n, int64_t values, int64_t base, const Layout& layout,
                       Whole<T>& whole) {
  std::mt19937_64 random(n);
  Part<T, I> own;
  whole.assign(n, {});
  for (int p = 0; p < process_count(); ++p) {
    Part<T, I> part;
    part.ia.push_back(I(base));
    for (int64_t i = layout[p].first - 1; i < layout[p].last; ++i) {
      for (int64_t j = 0; j < n; ++j) {
        if (random() % 5 != 0) continue;
        part.ja.push_back(I(j + base));
        Vector<T>& sum = whole[i][j];
        sum.resize(values);
        for (T& value : sum) value += part.a.emplace_back(whole_number<T>(random));
      }
      part.ia.push_back(I(part.ja.size() + base));
    }
    if (p == process()) own = part;
  }
  return own;
}

template <class T>
auto* reals(T* values) {
  return reinterpret_cast<std::conditional_t<std::is_const_v<T>, const Real<std::remove_const_t<T>>,
                                             Real<std::remove_const_t<T>>>*>(values);
}

template <class I>
void set_rows(I* vazav, const Layout& layout) {
  vazav[40] = I(layout[process()].first);
  vazav[41] = I(layout[process()].last);
}

template <class T, class I>
void assemble(int64_t block, int64_t base, const Layout& layout) {
  constexpr I n = 23, mtype = is_complex<T> ? 13 : 11, phase = 13;
  const int32_t comm = world();
  I vazav[64] = {}, error = -77;
  vazav[34] = base == 0;
  vazav[36] = I(block);
  set_rows(vazav, layout);
  const int64_t size = std::max<int64_t>(block, 1);
  Whole<T> whole;
  const Part<T, I> own = random_part<T, I>(n, size * size, base, layout, whole);
  I *ia = nullptr, *ja = nullptr;
  Real<T>* a = nullptr;
  Functions<Real<T>, I>::matrix(nullptr, &n, &mtype, vazav, own.ia.data(), own.ja.data(),
                                reals(own.a.data()), &ia, &ja, &a, nullptr, nullptr, nullptr,
                                &phase, &comm, &error);
  ASSERT_EQ(error, 0);
  ASSERT_EQ(ia != nullptr, process() == 0);
  if (!ia) return;
  std::vector<I> starts{1}, columns;
  Vector<T> values;
  for (const auto& row : whole) {
    for (const auto& [column, block] : row) {
      columns.push_back(I(column + 1));
      for (int64_t k = 0; k < size * size; ++k) {
        values.push_back(block[base == 0 ? k % size * size + k / size : k]);
      }
    }
    starts.push_back(I(columns.size() + 1));
  }
  EXPECT_EQ(std::vector<I>(ia, ia + n + 1), starts);
  EXPECT_EQ(std::vector<I>(ja, ja + columns.size()), columns);
  const T* const given = reinterpret_cast<const T*>(a);
  EXPECT_EQ(Vector<T>(given, given + values.size()), values);
  for (void* const array :
       {static_cast<void*>(ia), static_cast<void*>(ja), static_cast<void*>(a)}) {
    dod_serv_free(array);
  }
}

// Vectors from the processes to the first one, and back.
template <class T, class I>
void exchange_vectors(int64_t block, const Layout& layout) {
  constexpr I n = 23, nrhs = 3, mtype = is_complex<T> ? 4 : 2;
  const int32_t comm = world();
  I vazav[64] = {}, error = -77;
  vazav[36] = I(block);
  set_rows(vazav, layout);
  const int64_t size = std::max<int64_t>(block, 1), rows = n * size;
  std::mt19937_64 random(3);
  Vector<T> sum(rows * nrhs);
  Guarded<T> own(layout[process()].count() * size * nrhs), back(own.size());
  for (int p = 0; p < process_count(); ++p) {
    int64_t k = 0;
    for (int64_t j = 0; j < nrhs; ++j) {
      for (int64_t i = (layout[p].first - 1) * size; i < layout[p].last * size; ++i) {
        const T value = whole_number<T>(random);
        sum[i + j * rows] += value;
        if (p == process()) own[k++] = value;
      }
    }
  }
  Real<T>* whole = nullptr;
  Functions<Real<T>, I>::right_hand_sides(nullptr, &n, &nrhs, &mtype, vazav, nullptr,
                                          reals(own.data()), &whole, &comm, &error);
  ASSERT_EQ(error, 0);
  if (process() == 0) {
    const T* const given = reinterpret_cast<const T*>(whole);
    EXPECT_EQ(Vector<T>(given, given + sum.size()), sum);
  }
  error = -77;
  Functions<Real<T>, I>::solution(nullptr, &n, &nrhs, &mtype, vazav, whole, reals(back.data()),
                                  &comm, &error);
  ASSERT_EQ(error, 0);
  int64_t k = 0;
  for (int64_t j = 0; j < nrhs; ++j) {
    for (int64_t i = (layout[process()].first - 1) * size; i < layout[process()].last * size; ++i) {
      EXPECT_EQ(back[k++], sum[i + j * rows]) << "row " << i << ", column " << j;
    }
  }
  dod_serv_free(whole);
}

class DistributedInputTest : public TeamTest<2> {};

// Calls check(layout) for each.
template <class Check>
void each_layout(int64_t n, const Check& check) {
  const std::vector<Layout> all = layouts(n);
  for (size_t i = 0; i < all.size(); ++i) {
    SCOPED_TRACE(testing::Message() << "layout " << i);
    check(all[i]);
  }
}

TEST_F(DistributedInputTest, AddsUpWhatProcessesHave) {
  const auto check = []<class T, class I>(T, I) {
    SCOPED_TRACE(testing::Message() << sizeof(T) << " bytes");
    each_layout(23, [](const Layout& layout) {
      for (const int64_t block : {0, 3}) {
        assemble<T, I>(block, 0, layout);
        assemble<T, I>(block, 1, layout);
        exchange_vectors<T, I>(block, layout);
      }
    });
  };
  check(double(), int64_t());
  check(float(), int32_t());
  check(std::complex<double>(), int32_t());
  check(std::complex<float>(), int64_t());
}

// ---- Solves

// A process's part of a matrix and right-hand sides. What several have is divided at random.
template <class T, class I>
struct Share {
  Part<T, I> matrix;
  Vector<T> b;

  Share(const SparseMatrix<T, I>& m, const Vector<T>& b, const Layout& layout) {
    std::mt19937_64 random(m.n);
    matrix.ia.push_back(1);
    const auto divide = [&](int64_t row, T value, auto&& take) {
      std::vector<int> owners;
      for (int p = 0; p < process_count(); ++p) {
        if (layout[p].first - 1 <= row && row < layout[p].last) owners.push_back(p);
      }
      for (size_t k = 0; k < owners.size(); ++k) {
        const bool last = k + 1 == owners.size();
        if (!last && random() % 3 == 0) continue;
        const T part = last ? value : value * Real<T>(0.25);
        value -= part;
        if (owners[k] == process()) take(part);
      }
    };
    for (int64_t i = 0; i < m.n; ++i) {
      for (int64_t k = m.ia[i] - 1; k < m.ia[i + 1] - 1; ++k) {
        divide(i, m.a[k], [&](T part) {
          matrix.ja.push_back(m.ja[k]);
          matrix.a.push_back(part);
        });
      }
      if (layout[process()].first - 1 <= i && i < layout[process()].last) {
        matrix.ia.push_back(I(matrix.ja.size() + 1));
      }
    }
    const Rows& own = layout[process()];
    this->b.resize(own.count() * int64_t(b.size()) / m.n);
    for (int64_t k = 0; k < int64_t(b.size()); ++k) {
      const int64_t row = k % m.n, column = k / m.n;
      divide(row, b[k],
             [&](T part) { this->b[column * own.count() + row - own.first + 1] = part; });
    }
  }
};

template <class I>
constexpr auto zazive = dod_cpds_zazive;
template <>
constexpr auto zazive<int32_t> = dod_cpds_lp64_zazive;

template <class T, class I>
struct Solver {
  void* handle[64] = {};
  I vazav[64] = {}, mtype;
  std::vector<I> perm;  // of the first process

  explicit Solver(int mtype) : mtype(I(mtype)) { vazav[27] = sizeof(Real<T>) == 4; }
  ~Solver() { call(-1, 1, {}, 0, nullptr, nullptr); }
  Solver(const Solver&) = delete;

  int call(int phase, int64_t n, const Part<T, I>& m, int64_t nrhs, T* b, T* x) {
    const I one = 1, of_phase = I(phase), order = I(n), sides = I(nrhs), quiet = 0;
    const int32_t comm = world();
    I error = -77;
    zazive<I>(handle, &one, &one, &mtype, &of_phase, &order, m.a.data(), m.ia.data(), m.ja.data(),
              process() == 0 ? perm.data() : nullptr, &sides, vazav, &quiet, b, x, &error, &comm);
    return int(error);
  }
};

TEST_F(DistributedInputTest, SolvesWithRowsOfAllProcesses) {
  const auto check = []<class T, class I>(int mtype, const SparseMatrix<T, I>& m) {
    SCOPED_TRACE(testing::Message() << "type " << mtype);
    const int64_t nrhs = 2;
    const auto b = random_vector<T>(m.n * nrhs);
    each_layout(m.n, [&](const Layout& layout) {
      const Share<T, I> share(m, b, layout);
      const Rows &own = layout[process()], all{1, m.n};
      // Where the solution goes.
      for (const int places : {1, 2, 3}) {
        const Rows gets = places == 2 ? own : places == 3 || process() == 0 ? all : Rows{1, 0};
        for (const bool in_place : {false, true}) {
          SCOPED_TRACE(testing::Message() << "places " << places << ", in place " << in_place);
          Solver<T, I> solver(mtype);
          solver.vazav[39] = I(places);
          solver.vazav[5] = in_place;
          solver.vazav[7] = in_place ? 2 : 0;
          set_rows(solver.vazav, layout);
          for (const bool at_once : {true, false}) {
            Guarded<T> sides(in_place ? std::max(own.count(), gets.count()) * nrhs
                                      : own.count() * nrhs),
                x(in_place ? 0 : gets.count() * nrhs);
            std::copy(share.b.begin(), share.b.end(), sides.begin());
            if (!at_once) {
              ASSERT_EQ(solver.call(22, m.n, share.matrix, 0, nullptr, nullptr), 0);
            }
            ASSERT_EQ(solver.call(at_once ? 13 : 33, m.n, share.matrix, nrhs, sides.data(),
                                  in_place ? nullptr : x.data()),
                      0);
            // Put together again, it must solve the system.
            Vector<T> whole(b.size());
            const Guarded<T>& solution = in_place ? sides : x;
            for (int64_t j = 0; j < nrhs; ++j) {
              for (int64_t i = 0; i < gets.count(); ++i) {
                whole[j * m.n + gets.first - 1 + i] = solution[j * gets.count() + i];
              }
            }
            if (places == 2) {
              std::vector<double> owners(m.n);
              for (const Rows& rows : layout) {
                for (int64_t i = rows.first - 1; i < rows.last; ++i) ++owners[i];
              }
              MPI_Allreduce(MPI_IN_PLACE, whole.data(),
                            int(whole.size() * sizeof(T) / sizeof(Real<T>)),
                            sizeof(Real<T>) == 8 ? MPI_DOUBLE : MPI_FLOAT, MPI_SUM, MPI_COMM_WORLD);
              for (size_t k = 0; k < whole.size(); ++k) whole[k] /= Real<T>(owners[k % m.n]);
            }
            for (int64_t j = 0; j < nrhs && gets.count() > 0; ++j) {
              EXPECT_LE(m.residual(&whole[j * m.n], &b[j * m.n]), 30);
            }
          }
        }
      }
    });
  };
  using Complex = std::complex<float>;
  check(2, laplacian<double, int64_t>(12, 2));
  check(11, dominant<double, int32_t>(150, SparseMatrix<double, int32_t>::kWhole));
  check(-4, dominant<Complex, int64_t>(150, SparseMatrix<Complex, int64_t>::kHermitian, 3));
}

TEST_F(DistributedInputTest, LeavesRowsThatAreNotMarked) {
  const auto m = laplacian<double, int64_t>(8, 2);
  const auto b = random_vector<double>(m.n);
  const Layout layout = layouts(m.n)[1];
  const Rows& own = layout[process()];
  Share<double, int64_t> share(m, b, layout);
  Solver<double, int64_t> all(2), some(2);
  for (int64_t i = 0; i < m.n; ++i) some.perm.push_back(i % 3 == 0);
  std::vector<double> x(own.count()), marked(own.count(), 7);
  some.vazav[30] = 3;
  for (const auto& [solver, to] : {std::pair(&all, &x), std::pair(&some, &marked)}) {
    solver->vazav[39] = 2;
    set_rows(solver->vazav, layout);
    ASSERT_EQ(solver->call(13, m.n, share.matrix, 1, share.b.data(), to->data()), 0);
  }
  for (int64_t i = 0; i < own.count(); ++i) {
    EXPECT_NEAR(marked[i], (own.first - 1 + i) % 3 == 0 ? x[i] : 7, 1e-12);
  }
}

TEST_F(DistributedInputTest, GivesAllTheSameError) {
  const auto m = laplacian<double, int64_t>(8, 2);
  const auto b = random_vector<double>(m.n);
  const Layout layout = layouts(m.n)[0];
  Share<double, int64_t> share(m, b, layout);
  std::vector<double> x(m.n);
  Solver<double, int64_t> solver(2);
  solver.vazav[39] = 3;
  set_rows(solver.vazav, layout);
  const bool last = process() + 1 == process_count();
  const auto call = [&](int phase) {
    const int error = solver.call(phase, m.n, share.matrix, 1, share.b.data(), x.data());
    for (const int other : from_all(error)) EXPECT_EQ(other, error);
    return error;
  };
  solver.vazav[41] += last;
  EXPECT_EQ(call(13), -1);
  solver.vazav[41] -= last;
  EXPECT_EQ(call(13), 0);
  if (last) share.matrix.ja.back() -= 1;  // not what has been analysed
  EXPECT_EQ(call(22), -1);
  if (last) share.matrix.ja.back() += 1;
  solver.vazav[39] = 4;
  EXPECT_EQ(call(13), -1);
  solver.vazav[39] = 3;

  // Memory is short on one process, wherever that begins.
  const int64_t phase = 13;
  const int32_t comm = world();
  for (const int short_of : {0, process_count() - 1}) {
    for (int n = 1, failed = 1; failed; ++n) {
      int64_t *ia = nullptr, *ja = nullptr, error = -77;
      double* a = nullptr;
      {
        const FailingAllocation failing(process() == short_of ? n : 1 << 30);
        dod_roz_assemble_csr_full(nullptr, &m.n, &solver.mtype, solver.vazav,
                                  share.matrix.ia.data(), share.matrix.ja.data(),
                                  share.matrix.a.data(), &ia, &ja, &a, nullptr, nullptr, nullptr,
                                  &phase, &comm, &error);
        failed = failing.failed();
      }
      failed = from_all(failed)[short_of];
      for (const int other : from_all(int(error))) EXPECT_EQ(other, failed ? -2 : 0) << "n " << n;
      for (void* const array : {(void*)ia, (void*)ja, (void*)a}) dod_serv_free(array);
    }
  }
  EXPECT_EQ(call(13), 0);
}

// Otherwise equal entries would not meet.
TEST_F(DistributedInputTest, AddsMatricesWhoseColumnsAscend) {
  const int64_t n = 2, mtype = 11, phase = 11, ia[] = {1, 3, 4};
  int64_t settings[64] = {};
  settings[40] = 1;
  settings[41] = n;
  const double a[] = {1, 2, 3};
  const int32_t comm = world();
  for (const std::vector<int64_t>& columns :
       {std::vector<int64_t>{1, 2, 2}, {2, 1, 2}, {1, 1, 2}}) {
    const std::vector<int64_t> ja = process() == 0 ? columns : std::vector<int64_t>{1, 2, 2};
    int64_t *whole_ia = nullptr, *whole_ja = nullptr, error = -77;
    double* whole = nullptr;
    dod_roz_assemble_csr_full(nullptr, &n, &mtype, settings, ia, ja.data(), a, &whole_ia, &whole_ja,
                              &whole, nullptr, nullptr, nullptr, &phase, &comm, &error);
    const bool ascends = columns[0] < columns[1];
    EXPECT_EQ(error, ascends ? 0 : -1);
    ASSERT_EQ(whole != nullptr, ascends && process() == 0);
    for (int64_t k = 0; k < 3 && whole; ++k) EXPECT_EQ(whole[k], a[k] * process_count());
    for (void* const array : {(void*)whole_ia, (void*)whole_ja, (void*)whole}) dod_serv_free(array);
  }
}

// ---- Products and counts

TEST_F(DistributedInputTest, MultipliesOnAllProcesses) {
  const auto check = []<class T, class I>(I mtype, const SparseMatrix<T, I>& m) {
    const I n = I(m.n), size = process_count(), rank = process();
    const int32_t comm = world();
    for (const I nrhs : {1, 2, 3, 11}) {
      SCOPED_TRACE(testing::Message() << "type " << mtype << ", " << nrhs << " columns");
      const I share = nrhs == 1     ? 1
                      : nrhs < size ? rank < nrhs
                                    : nrhs / size + (rank > 0 && rank <= nrhs % size);
      const auto given = random_vector<T>(n * nrhs);
      Guarded<T> x(n * (rank == 0 ? nrhs : share)), y(x.size());
      if (rank == 0) std::copy(given.begin(), given.end(), x.begin());
      I status = -77;
      const auto run = [&](auto function) {
        function(&status, &n, &nrhs, &mtype, &size, nullptr, m.ia.data(), m.ja.data(), m.a.data(),
                 x.data(), y.data(), nullptr, &comm);
      };
      if constexpr (is_complex<T>) {
        run(Functions<Real<T>, I>::complex_product);
      } else {
        run(Functions<T, I>::product);
      }
      EXPECT_EQ(status, 0);
      for (I j = 0; j < nrhs && rank == 0; ++j) {
        const auto expected = m.times(&given[j * n]);
        const Vector<T> found(y.begin() + j * n, y.begin() + (j + 1) * n);
        EXPECT_LT(max_difference(found, expected), 100 * tolerance<T>(20)) << "column " << j;
        EXPECT_TRUE(std::equal(given.begin(), given.end(), x.begin()));
      }
    }
  };
  using Complex = std::complex<double>;
  using Narrow = std::complex<float>;
  check(int64_t(2), laplacian<double, int64_t>(20, 3));
  check(int32_t(11), dominant<float, int32_t>(2, SparseMatrix<float, int32_t>::kWhole));
  check(int32_t(11), dominant<double, int32_t>(3000, SparseMatrix<double, int32_t>::kWhole));
  check(int64_t(13), dominant<Narrow, int64_t>(500, SparseMatrix<Narrow, int64_t>::kWhole));
  check(int64_t(-4), dominant<Complex, int64_t>(500, SparseMatrix<Complex, int64_t>::kHermitian));
  check(int32_t(6), dominant<Complex, int32_t>(500, SparseMatrix<Complex, int32_t>::kSymmetric));
}

TEST_F(DistributedInputTest, CountsTheFactorsEntries) {
  const auto check = []<class I>(I, auto* first, auto* others) {
    const int32_t comm = world();
    for (const I n : {0, 1, 60}) {
      if (process() != 0) {
        others(&n, &comm);
        continue;
      }
      // The pattern in the new order; the caller's rows have what lies left of the diagonal there.
      std::mt19937_64 random(5);
      std::vector<std::vector<char>> l(n, std::vector<char>(n));
      std::vector<I> perm(n), invp(n), ia{1}, ja, parent(n);
      for (I i = 0; i < n; ++i) perm[i] = i + 1;
      std::shuffle(perm.begin(), perm.end(), random);
      for (I i = 0; i < n; ++i) invp[perm[i] - 1] = i + 1;
      for (I i = 0; i < n; ++i) {
        for (I j = 0; j < i; ++j) l[i][j] = random() % 20 == 0;
      }
      for (I row = 0; row < n; ++row) {
        for (I j = 0; j < n; ++j) {
          if (l[invp[row] - 1][j]) ja.push_back(perm[j]);
        }
        ia.push_back(I(ja.size() + 1));
      }
      // Elimination connects all rows below a column's diagonal.
      std::vector<I> in_row(n), in_column(n, 1), rows(n, -7), columns(n, -7);
      int64_t expected = n, total = -7;
      for (I k = 0; k < n; ++k) {
        parent[k] = n + 1;
        for (I i = n; --i > k;) {
          if (!l[i][k]) continue;
          parent[k] = i + 1;
          ++in_row[i], ++in_column[k], ++expected;
          for (I j = k + 1; j < i; ++j) l[i][j] |= l[j][k];
        }
      }
      I error = -77;
      first(&n, ia.data(), ja.data(), perm.data(), invp.data(), parent.data(), &total, rows.data(),
            columns.data(), nullptr, &error, &comm);
      EXPECT_EQ(error, -77);
      EXPECT_EQ(total, expected);
      EXPECT_EQ(rows, in_row);
      EXPECT_EQ(columns, in_column);
    }
  };
  check(int64_t(), dod_roz_lnnt_czazive, dod_roz_lnnt_czazive_slave);
  check(int32_t(), dod_roz_lp64_lnnt_czazive, dod_roz_lp64_lnnt_czazive_slave);
}

}  // namespace
