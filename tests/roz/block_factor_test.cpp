// The factorization of supernodes given by their arrays: factors of every kind and layout multiply
// back to the matrix, and have the same bits for any number of threads.
#include <dod/core/serv.h>

#include "tests/kit/memory.hpp"
#include "tests/kit/threaded.hpp"
#include "tests/roz/factor.hpp"

namespace {

using namespace test;

template <class T, class I>
struct Exports;
#define EXPORTS(p, I, Context, kind, T, R)                          \
  template <>                                                       \
  struct Exports<T, I> {                                            \
    static constexpr auto* same_size = dod_roz_##p##blkl_ll_##kind; \
    static constexpr auto* vary = dod_roz_##p##blkl_ll_vbsr_##kind; \
  };
DOD_ROZ_FOR_EACH(EXPORTS)

enum class Method { kCholesky, kDiagonalPivots, kBunchKaufman, kLu };

// One call of the factorization, with what it leaves besides the factor.
template <class T, class I>
struct Factorization {
  FactorArrays<T, I>& f;
  Method method;
  int threads = 8;
  double pivot_eps = 0;
  I schur_mode = 0, nschur = 0;

  I replaced = -7, positive = -7, negative = -7, error = -7;
  std::vector<T> schur = {}, matrix_diagonal = {}, pivots = {};
  std::vector<I> done = {};

  I run() {
    const auto view = f.view();
    const auto updates = f.structure.updates();
    const I nthreads = threads, n = I(f.blocks), nsuper = I(view.nsuper), tmp_len = 0, quiet = 0;
    const I bunch_kaufman = method != Method::kBunchKaufman, scaling = f.options.scaled;
    const I unsym = method == Method::kLu;
    const I fact_type =
        method == Method::kCholesky || (method == Method::kLu && !f.options.scaled) ? 0 : 2;
    const I sign = f.options.shape == Shape::kHermitian ? -1 : 1, diagonals = 1, bs = I(f.bs);
    const Real<T> eps = Real<T>(pivot_eps);
    int64_t total = 0;
    for (int64_t s = 0; s < nsuper; ++s) total += view.columns(s).length * view.row_count(s);
    std::vector<I> order(nsuper);
    for (I s = 0; s < nsuper; ++s) order[s] = s % 2 ? s + 1 : -(s + 1);
    done.assign(nsuper, 0);
    done[0] = f.options.by_rows;
    matrix_diagonal.assign(f.order, T(NAN));
    pivots.assign(f.order, T(NAN));

    const auto call = [&](auto* routine, auto... more) {
      return routine(nullptr, f.val_col.data(), f.a.data(), &nthreads, &n, &nsuper, &total,
                     view.xlindx, view.lindx, view.xlnz, view.lnz, nullptr, nullptr, &tmp_len,
                     nullptr, updates.nupd, updates.xupd, f.snode.data(), view.xsuper, view.ipiv,
                     f.ia.data(), f.apos.data(), f.avpos.data(), f.perm.data(), nullptr, &quiet,
                     &error, nullptr, view.xunz, view.unz, f.iau.data(), f.aposu.data(), view.jpiv,
                     &replaced, &eps, f.scale.data(), &bunch_kaufman, &scaling, &negative,
                     &positive, f.arow.data(), done.data(), updates.updsn, updates.updlen, &unsym,
                     &fact_type, &sign, &schur_mode, &nschur, schur.data(), matrix_diagonal.data(),
                     pivots.data(), &diagonals, &bs, order.data(), more...);
    };
    return f.options.layout == Layout::kVariable ? call(Exports<T, I>::vary, nullptr, view.xlnzv,
                                                        view.lindx_off, f.avoff.data(), view.xblk)
                                                 : call(Exports<T, I>::same_size);
  }
};

// A grid, whose supernodes are small, and a dense matrix, whose supernodes are as wide as any.
SparseMatrix<double> grid() { return laplacian<double>(9, 2); }
SparseMatrix<double> full(int64_t n) {
  SparseMatrix<double> m;
  m.shape = m.kSymmetric;
  m.n = n;
  for (int64_t i = 1; i <= n; ++i) {
    m.ia.push_back(int64_t(m.ja.size()) + 1);
    for (int64_t j = i; j <= n; ++j) m.ja.push_back(j);
  }
  m.ia.push_back(int64_t(m.ja.size()) + 1);
  return m;
}

template <class Types>
class BlockFactorTest : public ThreadedTest {};
template <class T, class I>
struct Pair {
  using Element = T;
  using Integer = I;
};
using Pairs =
    testing::Types<Pair<double, int64_t>, Pair<float, int64_t>, Pair<dod_complex_double, int64_t>,
                   Pair<dod_complex_float, int64_t>, Pair<double, int32_t>, Pair<float, int32_t>,
                   Pair<dod_complex_double, int32_t>, Pair<dod_complex_float, int32_t>>;
TYPED_TEST_SUITE(BlockFactorTest, Pairs);

TYPED_TEST(BlockFactorTest, FactorsMultiplyBackToTheMatrix) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Integer;
  struct Case {
    Method method;
    FactorOptions options;
  };
  const Shape one = is_complex<T> ? Shape::kHermitian : Shape::kSymmetric;
  for (const Layout layout : {Layout::kScalar, Layout::kFixed, Layout::kVariable}) {
    for (const Case& c : {Case{Method::kCholesky, {one, layout}},
                          {Method::kCholesky, {one, layout, 2, true}},
                          {Method::kDiagonalPivots, {Shape::kSymmetric, layout, -0.6}},
                          {Method::kDiagonalPivots, {Shape::kHermitian, layout, -0.6, true}},
                          {Method::kDiagonalPivots, {Shape::kSymmetric, layout, -1, false, true}},
                          {Method::kBunchKaufman, {Shape::kSymmetric, layout, 0}},
                          {Method::kBunchKaufman, {Shape::kHermitian, layout, 0}},
                          {Method::kLu, {Shape::kUnsymmetric, layout, 0}},
                          {Method::kLu, {Shape::kUnsymmetric, layout, 0.5, true}},
                          {Method::kLu, {Shape::kUnsymmetric, layout, 1, false, true}}}) {
      for (const auto& m : {grid(), full(layout == Layout::kScalar ? 150 : 51)}) {
        FactorArrays<T, I> f(m, c.options);
        Factorization<T, I> factorization{f, c.method};
        const bool has_d = c.method == Method::kDiagonalPivots || c.method == Method::kBunchKaufman;
        ASSERT_EQ(factorization.run(), 0);
        EXPECT_EQ(factorization.replaced, 0);
        EXPECT_LT(f.error(has_d, f.structure.nsuper), 4)
            << "method " << int(c.method) << " layout " << int(layout) << " shape "
            << int(c.options.shape) << " n " << m.n;
      }
    }
  }
}

}  // namespace
