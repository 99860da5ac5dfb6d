// Products with the Q of a factorization, and Q itself, equal reflections one by one in a wider
// type; the pair for tall matrices takes a matrix to its triangle and back.
#include <dod/lapack.h>
#include <gtest/gtest.h>

#include "tests/kit/data.hpp"
#include "tests/kit/guarded.hpp"
#include "tests/kit/kernels.hpp"
#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/kit/types.hpp"

namespace {

using namespace test;

// The order of the reflectors and how they are stored.
struct Shape {
  const char* name;
  // With forward the unit element of vector i is at i, otherwise at order - count + i. With
  // by_columns the vectors are columns of the matrix, otherwise rows, which hold their conjugates.
  bool forward, by_columns;
};
// The position here is the shape used below, which also selects from kMultiply and kGenerate, so
// all three have to keep the same order.
constexpr Shape kShapes[] = {
    {"qr", true, true}, {"lq", true, false}, {"ql", false, true}, {"rq", false, false}};

template <class T>
struct Routines;
#define ROUTINES(p, T, org, orm)                                                   \
  template <>                                                                      \
  struct Routines<T> {                                                             \
    static constexpr decltype(&dod_lapack_##p##orm##qr) kMultiply[] = {            \
        dod_lapack_##p##orm##qr, dod_lapack_##p##orm##lq, dod_lapack_##p##orm##ql, \
        dod_lapack_##p##orm##rq};                                                  \
    static constexpr decltype(&dod_lapack_##p##org##qr) kGenerate[] = {            \
        dod_lapack_##p##org##qr, dod_lapack_##p##org##lq, dod_lapack_##p##org##ql, \
        dod_lapack_##p##org##rq};                                                  \
    static constexpr auto* factor_tall = dod_lapack_##p##getsqr;                   \
    static constexpr auto* multiply_tall = dod_lapack_##p##gemtsqr;                \
    static constexpr const char* gemm = #p "gemm";                                 \
  };
ROUTINES(s, float, org, orm)
ROUTINES(d, double, org, orm)
ROUTINES(c, dod_complex_float, ung, unm)
ROUTINES(z, dod_complex_double, ung, unm)

template <class T>
constexpr char kAdjoint = is_complex<T> ? 'C' : 'T';

// Spare rows under each matrix. Product compares them too, so a write between the columns of C
// shows up.
constexpr int64_t kPadding = 3;

// Random reflectors as a factorization leaves them, with NaN wherever they are not stored.
template <class T>
struct Reflectors {
  int shape;
  // order is the length of each vector, count the number of reflectors. rows is computed from
  // shape, lda from rows and the length of a from lda, so the members have to stay declared in
  // this order. For 20 columns of 30: lda is 33 and a has 33 * 19 + 30 = 657 elements.
  int64_t order, count, rows, lda;
  Guarded<T> a, tau;

  // a has room for all vectors of Q that are asked for.
  Reflectors(int shape, int64_t order, int64_t count, int64_t vectors)
      : shape(shape),
        order(order),
        count(count),
        rows(by_columns() ? order : vectors),
        lda(rows + kPadding),
        a(lda * ((by_columns() ? vectors : order) - 1) + rows),
        tau(count) {
    const auto values = random_vector<T>(order * count, 7);
    for (int64_t i = 0; i < count; ++i) {
      double norm = 1;
      for (int64_t e = 0; e < order; ++e) {
        if (forward() ? e <= unit(i) : e >= unit(i)) continue;
        at(e, i, vectors) = values[e + i * order];
        norm += std::norm(values[e + i * order]);
      }
      // Every tau with |1 - tau v^H v| = 1 makes a reflection; zero is the one that does nothing.
      T turn(-1);
      if constexpr (is_complex<T>) turn = std::polar(Real<T>(1), Real<T>(i + 1));
      // Real types get 2 / v^H v. Complex ones get another angle for each i, so that tau has an
      // imaginary part and a forgotten conjugate shows. Reflectors 3, 10, 17 and so on do nothing.
      tau[i] = i % 7 == 3 ? T{} : (T(1) - turn) / Real<T>(norm);
    }
  }

  bool forward() const { return kShapes[shape].forward; }
  bool by_columns() const { return kShapes[shape].by_columns; }
  // For order 9 and count 5 the units are at 0 to 4 forwards, and at 4 to 8 backwards.
  int64_t unit(int64_t i) const { return forward() ? i : order - count + i; }
  // Where element e of vector i is stored, beside those of other vectors.
  T& at(int64_t e, int64_t i, int64_t vectors) {
    // Backward reflectors fill the last places: with 12 of them and room for 20 vectors, vector 0
    // is in column or row 8.
    const int64_t v = forward() ? i : vectors - count + i;
    return a[by_columns() ? e + v * lda : v + e * lda];
  }

  // x = Q x or Q^H x.
  void apply(bool adjoined, std::vector<Wide<T>>& x, int64_t vectors) {
    // H(1) comes last in Q x for QR and RQ, and Q is made of adjoints for LQ and RQ.
    const bool ascending = adjoined == (forward() == by_columns());
    for (int64_t step = 0; step < count; ++step) {
      // With three reflectors Q x takes them as 2, 1, 0 for QR and as 0, 1, 2 for QL; Q^H x the
      // other way round.
      const int64_t i = ascending ? step : count - 1 - step;
      const auto v = [&](int64_t e) {
        return e == unit(i) ? Wide<T>(1) : conj_if(!by_columns(), widen(at(e, i, vectors)));
      };
      // Outside of this range v is zero but not stored as such, so both loops have to stay inside
      // it.
      const Range touched = forward() ? Range{unit(i), order} : Range{0, unit(i) + 1};
      Wide<T> product{};
      for (int64_t e = touched.start; e < touched.end; ++e) product += conj_if(true, v(e)) * x[e];
      // H^H is I - conj(tau) v v^H. By columns that is wanted for Q^H; by rows Q is made of
      // adjoints already, so it is wanted for Q itself.
      product *= conj_if(adjoined == by_columns(), widen(tau[i]));
      for (int64_t e = touched.start; e < touched.end; ++e) x[e] -= v(e) * product;
    }
  }
  struct Range {
    int64_t start, end;
  };
};

struct Sizes {
  // order is that of Q and count the number of its reflectors. vectors is the other dimension of C
  // in a product, and the number of columns or rows wanted from a generated Q.
  int64_t order, count, vectors;
};
constexpr Sizes kProducts[] = {{1, 1, 1},     {9, 5, 1},      {7, 7, 10},   {200, 60, 3},
                               {40, 40, 700}, {150, 131, 37}, {301, 90, 40}};

template <class T>
class QTest : public ThreadedTest {};
TYPED_TEST_SUITE(QTest, Precisions);

// One product: C, what it must become, and the call.
template <class T>
struct Product {
  Reflectors<T> q;
  char side, trans;
  int64_t m, n, ldc;
  Guarded<T> c;
  std::vector<Wide<T>> expected;

  Product(int shape, const Sizes& sizes, char side, char trans)
      : q(shape, sizes.order, sizes.count, sizes.count),
        side(side),
        trans(trans),
        m(side == 'L' ? sizes.order : sizes.vectors),
        n(side == 'L' ? sizes.vectors : sizes.order),
        ldc(m + kPadding),
        c(guarded(random_vector<T>(ldc * (n - 1) + m, 3))),
        expected(c.begin(), c.end()) {
    const bool left = side == 'L', plain = trans == 'N';
    std::vector<Wide<T>> x(sizes.order);
    for (int64_t v = 0; v < sizes.vectors; ++v) {
      const auto place = [&](int64_t e) { return left ? e + v * ldc : v + e * ldc; };
      // A row of C Q is the adjoint of Q^H times its adjoint.
      for (int64_t e = 0; e < sizes.order; ++e) x[e] = conj_if(!left, expected[place(e)]);
      // From the left Q is applied as asked, from the right its adjoint: for C Q plain is true and
      // left false, so x becomes Q^H x.
      q.apply(plain != left, x, sizes.count);
      for (int64_t e = 0; e < sizes.order; ++e) expected[place(e)] = conj_if(!left, x[e]);
    }
  }

  // How far the routine's result is off, in units of the rounding error to expect.
  double error(int64_t lwork = 0) const {
    // The routine overwrites its C, so it gets a copy and one Product serves many calls, also from
    // several threads at once.
    auto result = c;
    // Stays if the routine doesn't set info, and then counts as a failure below.
    int64_t info = -77;
    // With lwork 0 the routine gets the least that LAPACK allows: n elements from the left, m from
    // the right.
    Vector<T> work(std::max(lwork, side == 'L' ? n : m));
    lwork = int64_t(work.size());
    Routines<T>::kMultiply[q.shape](&side, &trans, &m, &n, &q.count, q.a.data(), &q.lda,
                                    q.tau.data(), result.data(), &ldc, work.data(), &lwork, &info);
    // A refused argument gives its position times 1e9, so 7e9 for an info of -7, far past the 1
    // that the tests allow.
    return info ? double(-info) * 1e9
                : max_difference(result, expected) / tolerance<T>(q.order * q.count);
  }
};

TYPED_TEST(QTest, ProductsEqualReflectionsOneByOne) {
  for (int shape = 0; shape < 4; ++shape) {
    for (const Sizes& sizes : kProducts) {
      for (char side : {'L', 'R'}) {
        for (char trans : {'N', kAdjoint<TypeParam>}) {
          const Product<TypeParam> product(shape, sizes, side, trans);
          for (int threads : {1, 3, 8}) {
            dod_serv_set_num_threads(threads);
            EXPECT_LT(product.error(), 1)
                << kShapes[shape].name << side << trans << sizes.order << " on " << threads;
          }
        }
      }
    }
  }
}

// Added one by one, equal products would all be rounded the same way.
TYPED_TEST(QTest, KeepsTheDigitsOfManyEqualNumbers) {
  using R = Real<TypeParam>;
  const int64_t m = 1'000'000, one = 1;
  const R x = R(0.1);
  // The first element counts as 1 whatever is stored, so v^H v is about 1 + 999999 * 0.01 =
  // 10000.99, tau about 0.0002 and the sum of v about 100000.9. A column of ones thus begins with
  // about 1 - 20 = -19 afterwards.
  const Vector<TypeParam> v(m, x);
  const TypeParam tau(R(2 / (1 + (m - 1) * double(x) * double(x))));
  // Computed from x and tau as already rounded to R, so that their rounding isn't blamed on the
  // routine.
  const double sum = 1 + (m - 1) * double(x), removed = double(std::real(tau)) * sum;
  dod_serv_set_num_threads(1);
  for (const int64_t n : {1, 3, 12}) {
    Vector<TypeParam> c(m * n, TypeParam(1)), work(n);
    int64_t info = -77;
    Routines<TypeParam>::kMultiply[0]("L", "N", &m, &n, &one, v.data(), &m, &tau, c.data(), &m,
                                      work.data(), &n, &info);
    ASSERT_EQ(info, 0);
    EXPECT_NEAR(std::real(c[0]) / (1 - removed), 1, 3e-5) << n;
  }
}

// The vectors of Q, of which there may be more than reflectors.
template <class T>
struct Generated {
  Reflectors<T> q;
  int64_t vectors;
  std::vector<Wide<T>> expected;

  Generated(int shape, const Sizes& sizes)
      : q(shape, sizes.order, sizes.count, sizes.vectors),
        vectors(sizes.vectors),
        expected(q.a.begin(), q.a.end()) {
    std::vector<Wide<T>> x(q.order);
    for (int64_t v = 0; v < vectors; ++v) {
      std::fill(x.begin(), x.end(), Wide<T>{});
      // The backward shapes give the last vectors of Q: with order 30 and 20 vectors, v = 0 is the
      // unit vector of element 10.
      x[q.forward() ? v : q.order - vectors + v] = 1;
      // A row of Q is the adjoint of Q^H times a unit vector, hence the adjoint here and the
      // conjugate below. vectors tells at() where the reflectors are.
      q.apply(!q.by_columns(), x, vectors);
      for (int64_t e = 0; e < q.order; ++e) {
        expected[q.by_columns() ? e + v * q.lda : v + e * q.lda] = conj_if(!q.by_columns(), x[e]);
      }
    }
  }

  double error() const {
    // The routine writes Q over the reflectors, which the next call needs again.
    auto result = q.a;
    const int64_t columns = q.by_columns() ? vectors : q.order;
    int64_t info = -77;
    Vector<T> work(vectors);
    Routines<T>::kGenerate[q.shape](&q.rows, &columns, &q.count, result.data(), &q.lda,
                                    q.tau.data(), work.data(), &vectors, &info);
    return info ? double(-info) * 1e9
                : max_difference(result, expected) / tolerance<T>(q.order * q.count);
  }
};

// Without reflectors, as in the second, Q is the identity and the result is 4 of its unit vectors.
// The last asks for all 130 vectors from 70 reflectors.
constexpr Sizes kGenerated[] = {{1, 1, 1},       {7, 0, 4},       {30, 12, 20},
                                {150, 150, 150}, {310, 131, 133}, {130, 70, 130}};

TYPED_TEST(QTest, GeneratedVectorsAreReflectedUnitVectors) {
  for (int shape = 0; shape < 4; ++shape) {
    for (const Sizes& sizes : kGenerated) {
      const Generated<TypeParam> q(shape, sizes);
      for (int threads : {1, 3, 8}) {
        dod_serv_set_num_threads(threads);
        EXPECT_LT(q.error(), 1) << kShapes[shape].name << sizes.order << " on " << threads;
      }
    }
  }
}

// A matrix, its factors, and the products that take one to the other.
template <class T>
struct Tall {
  int64_t m, n, lda = m + kPadding;
  // before keeps the matrix; factor() leaves its results in after and t, and error() needs both,
  // so factor() has to come first.
  Vector<T> before = random_vector<T>(lda * n, 5), after = before, t, work{T{}};

  Tall(int64_t m, int64_t n) : m(m), n(n) {}

  int64_t factor() {
    const int64_t query = -1, one = 1;
    int64_t info = -77;
    // Begins again from the matrix, so that factor() can be repeated with other settings.
    after = before;
    // Five elements are the least that t may have; the query answers with the length to use in
    // t[0].
    t.resize(5);
    Routines<T>::factor_tall(&m, &n, after.data(), &lda, t.data(), &query, work.data(), &query,
                             &info);
    t.resize(int64_t(std::real(t[0])));
    const int64_t tsize = int64_t(t.size());
    // Now lwork is 1, so whatever more the routine needs it has to allocate itself.
    Routines<T>::factor_tall(&m, &n, after.data(), &lda, t.data(), &tsize, work.data(), &one,
                             &info);
    return info;
  }

  // A, or R over zeros; from the right, their adjoints.
  Vector<T> matrix(char side, bool triangle) const {
    Vector<T> c(m * n);
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < m; ++i) {
        const T value = !triangle ? before[i + j * lda] : i <= j ? after[i + j * lda] : T{};
        c[side == 'L' ? i + j * m : j + i * n] = conj_if(side == 'R', value);
      }
    }
    return c;
  }

  double error(char side, char trans) {
    // Q^H A = R, and A^H Q = R^H.
    const bool to_triangle = (side == 'L') == (trans != 'N');
    auto c = matrix(side, !to_triangle);
    const int64_t rows = side == 'L' ? m : n, columns = side == 'L' ? n : m, one = 1;
    const int64_t tsize = t.size();
    int64_t info = -77;
    Routines<T>::multiply_tall(&side, &trans, &rows, &columns, &n, after.data(), &lda, t.data(),
                               &tsize, c.data(), &rows, work.data(), &one, &info);
    return info ? double(-info) * 1e9
                : max_difference(c, matrix(side, to_triangle)) / tolerance<T>(m * n);
  }
};

TYPED_TEST(QTest, TallMatricesBecomeTrianglesAndComeBack) {
  // The first has later steps in its blocks, the last no blocks.
  for (auto [m, n] : {std::pair<int64_t, int64_t>{30000, 3}, {2000, 70}, {900, 11}, {130, 90}}) {
    Tall<TypeParam> tall(m, n);
    for (int threads : {1, 3, 8}) {
      dod_serv_set_num_threads(threads);
      ASSERT_EQ(tall.factor(), 0);
      // 1, 3 and 8 threads factor, then 8, 6 and 1 multiply: the factors have to be usable
      // whatever number of threads made them.
      dod_serv_set_num_threads(9 - threads);
      for (char side : {'L', 'R'}) {
        for (char trans : {'N', kAdjoint<TypeParam>}) {
          EXPECT_LT(tall.error(side, trans), 1) << m << " x " << n << side << trans << threads;
        }
      }
    }
  }
}

TYPED_TEST(QTest, SharesTheWork) {
  const Product<TypeParam> product(0, {300, 300, 300}, 'L', 'N');
  const Generated<TypeParam> q(0, {300, 300, 300});
  Tall<TypeParam> tall(4000, 50);
  EXPECT_TRUE(is_shared(Routines<TypeParam>::gemm, [&] { product.error(); }));
  EXPECT_TRUE(is_shared(Routines<TypeParam>::gemm, [&] { q.error(); }));
  tall.factor();
  EXPECT_TRUE(is_shared(Routines<TypeParam>::gemm, [&] { tall.error('L', 'N'); }));
}

// The settings may change between the room for threads and their work.
TYPED_TEST(QTest, KeepsTheThreadsThatItHasMadeRoomFor) {
  const Product<TypeParam> product(0, {300, 300, 300}, 'L', 'N');
  const Generated<TypeParam> q(0, {300, 300, 300});
  Tall<TypeParam> tall(4000, 50);
  tall.factor();
  const std::function<double()> calls[] = {
      [&] { return product.error(); }, [&] { return q.error(); },
      [&] { return tall.error('L', 'N'); }, [&] { return tall.error('R', 'N'); }};
  for (const auto& error : calls) {
    SCOPED_TRACE(&error - calls);
    // Emptied for each call, so that the number of threads read below is its own.
    reset_kernel_calls();
    const ChangingThreads changing;
    EXPECT_LT(error(), 1);
    EXPECT_EQ(kernel_calls(Routines<TypeParam>::gemm).threads, 2);
  }
}

TYPED_TEST(QTest, WorksInsideAParallelRegionAndWithoutMemory) {
  for (int shape = 0; shape < 4; ++shape) {
    // All threads use the same reflectors.
    const Product<TypeParam> product(shape, {90, 70, 40}, 'L', 'N');
    const Generated<TypeParam> q(shape, {90, 70, 80});
    std::vector<double> errors(3);
#pragma omp parallel for num_threads(3)
    for (int i = 0; i < 3; ++i) {
      // factor() writes to after and t, so each thread has a Tall of its own; product and q are
      // only read.
      Tall<TypeParam> tall(900, 11);
      tall.factor();
      errors[i] = std::max({product.error(), q.error(), tall.error('L', 'N')});
    }
    for (int n : {1, 2}) {
      FailingAllocation failing(n, true);
      errors.push_back(product.error());
      errors.push_back(q.error());
      EXPECT_TRUE(failing.failed());
    }
    for (double error : errors) EXPECT_LT(error, 1) << kShapes[shape].name;
  }
}

TYPED_TEST(QTest, TallMatricesAreFactoredOrStayWhenMemoryIsShort) {
  Tall<TypeParam> tall(30000, 3);
  for (int n = 1;; ++n) {
    FailingAllocation failing(n);
    const int64_t info = tall.factor();
    if (!failing.failed()) break;
    // Either the routine manages without the allocation, and then the factors have to be right, or
    // it refuses lwork, its argument 8, and must not have touched the matrix.
    if (info == 0) {
      EXPECT_LT(tall.error('L', 'N'), 1) << n;
    } else {
      EXPECT_EQ(info, -8);
      EXPECT_EQ(tall.after, tall.before);
    }
  }
  FailingAllocation failing(1, true);
  // The loop ended with a complete factorization, so it is the product that is refused here: lwork
  // is its argument 13, and error() makes 13e9 of that.
  EXPECT_EQ(tall.error('L', 'N'), 13e9);
}

// What a query answers is enough, and never less than LAPACK asks for.
TYPED_TEST(QTest, AnswersQueries) {
  const int64_t query = -1, m = 200, n = 300, k = 90;
  for (int shape = 0; shape < 4; ++shape) {
    TypeParam answer{};
    int64_t info = -77;
    const char side = 'L', trans = 'N';
    // A query gets no arrays, so it has to answer from the sizes alone.
    Routines<TypeParam>::kMultiply[shape](&side, &trans, &m, &n, &k, nullptr, &m, nullptr, nullptr,
                                          &m, &answer, &query, &info);
    EXPECT_EQ(info, 0);
    EXPECT_GE(std::real(answer), n);
    const Product<TypeParam> product(shape, {m, k, n}, side, trans);
    // Given as much work as the query named, the product has to be right even when an allocation
    // fails.
    FailingAllocation failing(1, true);
    EXPECT_LT(product.error(int64_t(std::real(answer))), 1);
  }
}

TEST(QArgumentsTest, AreChecked) {
  struct Case {
    char side, trans;
    int64_t m, n, k, lda, ldc, lwork, info;
  };
  // info is minus the position of the bad argument. Q has order m from the left and n from the
  // right, so a k of 5 is too large for 'R' with n = 4. The real routine takes 'T' but not 'C'.
  // Where nothing is to be done, one element of work is enough even with n = 4, but none isn't.
  for (const Case& c : std::initializer_list<Case>{{'X', 'N', 5, 4, 3, 5, 5, 4, -1},
                                                   {'L', 'C', 5, 4, 3, 5, 5, 4, -2},
                                                   {'L', 'N', -1, 4, 3, 5, 5, 4, -3},
                                                   {'L', 'N', 5, -1, 3, 5, 5, 4, -4},
                                                   {'L', 'N', 5, 4, 6, 5, 5, 4, -5},
                                                   {'R', 'N', 5, 4, 5, 5, 5, 5, -5},
                                                   {'L', 'N', 5, 4, 3, 4, 5, 4, -7},
                                                   {'L', 'N', 5, 4, 3, 5, 4, 4, -10},
                                                   {'L', 'N', 5, 4, 3, 5, 5, 3, -12},
                                                   {'L', 'N', 5, 0, 3, 5, 5, 1, 0},
                                                   {'R', 'N', 5, 0, 0, 5, 5, 1, 0},
                                                   {'L', 'N', 5, 4, 0, 5, 5, 1, 0},
                                                   {'L', 'N', 5, 4, 0, 5, 5, 0, -12}}) {
    int64_t info = -77;
    double work;
    // The arrays can be null because each case is either refused or has nothing to do.
    dod_lapack_dormqr(&c.side, &c.trans, &c.m, &c.n, &c.k, nullptr, &c.lda, nullptr, nullptr,
                      &c.ldc, &work, &c.lwork, &info);
    EXPECT_EQ(info, c.info);
  }
  // So are letters that the product with a tall Q doesn't know, and factors of another routine.
  const int64_t three = 3, ten = 10, length = 100;
  double a[30] = {}, t[length], work[1000];
  const int64_t room = 1000;
  int64_t info = -77;
  dod_lapack_dgetsqr(&ten, &three, a, &ten, t, &length, work, &room, &info);
  ASSERT_EQ(info, 0);
  struct TallCase {
    const char* letters;
    int64_t tsize, changed;
    double value;
    int64_t info;
  };
  // -8 refuses t and -9 its length. Where t[0] is set to itself t stays as factored: a length of 4
  // is under the least of five, and t[0] - 1 is less than t asks for. The others spoil one of the
  // first five elements.
  for (const TallCase& c : {TallCase{"XN", length, 0, t[0], -1},
                            {"LC", length, 0, t[0], -2},
                            {"LN", 4, 0, t[0], -9},
                            {"LN", int64_t(t[0]) - 1, 0, t[0], -8},
                            {"LN", length, 0, t[0] + 1, -8},
                            {"LN", length, 1, 64, -8},
                            {"LN", length, 2, std::nan(""), -8},
                            {"LN", length, 2, 11, -8},
                            {"LN", length, 3, 0, -8},
                            {"LN", length, 4, 0, -8},
                            {"LN", length, 4, 1e300, -8}}) {
    std::vector<double> changed(t, t + length);
    changed[c.changed] = c.value;
    // Each of these calls is to be refused, so a can serve as both the factor and C.
    dod_lapack_dgemtsqr(c.letters, c.letters + 1, &ten, &three, &three, a, &ten, changed.data(),
                        &c.tsize, a, &ten, work, &room, &info);
    EXPECT_EQ(info, c.info) << c.letters << ", t of " << c.tsize << ", " << c.value;
  }
}

TEST(QArgumentsTest, ShapesOfGeneratedQAreChecked) {
  struct Case {
    bool by_columns;
    int64_t m, n, k, lda, lwork, info;
  };
  // By columns n is at most m, by rows m at most n. k may not exceed the number of vectors, n or
  // m, and lwork may not be less: 4 is too short for five rows. An empty Q is no error.
  for (const Case& c : std::initializer_list<Case>{{true, -1, 1, 1, 5, 5, -1},
                                                   {true, 5, 6, 1, 5, 6, -2},
                                                   {false, 5, 4, 1, 5, 6, -2},
                                                   {true, 5, 4, 5, 5, 6, -3},
                                                   {false, 5, 6, 6, 5, 6, -3},
                                                   {true, 5, 4, 4, 4, 6, -5},
                                                   {true, 5, 4, 4, 5, 3, -8},
                                                   {false, 5, 6, 4, 5, 4, -8},
                                                   {true, 5, 0, 0, 5, 1, 0}}) {
    int64_t info = -77;
    double work;
    (c.by_columns ? dod_lapack_dorgqr : dod_lapack_dorglq)(&c.m, &c.n, &c.k, nullptr, &c.lda,
                                                           nullptr, &work, &c.lwork, &info);
    EXPECT_EQ(info, c.info);
  }
}

}  // namespace
