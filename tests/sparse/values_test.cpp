// Whoever solves step by step changes the values in his arrays. Every call with a handle has to
// follow them: at once where nothing was prepared, else after optimize.
#include <dod/sparse.h>

#include "tests/kit/threaded.hpp"
#include "tests/sparse/blocks.hpp"

namespace {

using namespace test;

template <class T>
class ChangedValuesTest : public TeamTest<8> {};
using Elements = testing::Types<double, dod_complex_double>;
TYPED_TEST_SUITE(ChangedValuesTest, Elements);

constexpr int64_t kBlock = 3;
constexpr sparse_descr kAsGeneral{kGeneral, 0, kStored}, kAsLower{kTriangular, kLower, kStored},
    kAsUpper{kTriangular, kUpper, kStored}, kAsDiagonal{kDiagonal, kLower, kStored},
    kAsSymmetric{kSymmetric, kUpper, kStored}, kAsHermitian{kHermitian, kUpper, kStored},
    kAsFull{kSymmetric, kAll, kStored}, kAsBlocks{kBlockTriangular, kUpper, kStored};

// Each row has neighbours at two distances. The diagonal is about `size`; one row may have only
// zeros.
template <class T>
Triplets<T> with_neighbours(int64_t rows, int64_t near, int64_t far, int size, int64_t singular) {
  std::mt19937_64 random(size);
  Triplets<T> made{rows, rows, {}};
  for (int64_t row = 0; row < made.rows; ++row) {
    for (const int64_t column : {row - far, row - near, row, row + near, row + far}) {
      if (column < 0 || column >= made.rows) continue;
      const T value = random_value<T>(random);
      made.entries.push_back({row, column, row == column ? Real<T>(size) + value : value});
      if (row == singular) made.entries.back().value = T(0);
    }
  }
  return made;
}

// A grid of so many lines, which are so long that threads sweep over them together.
template <class T>
Triplets<T> grid(int64_t lines, int size, int64_t singular = -1) {
  constexpr int64_t kLine = 600;
  return with_neighbours<T>(lines * kLine, 1, kLine, size, singular);
}

// A handle in any format, b for BSR, whose arrays take other values.
template <class T>
class Changing {
 public:
  Changing(const Triplets<T>& a, char format) : format_(format) {
    if (format == 'b') {
      blocks_.emplace(a, kBlock, 0, true);
      handle_ = with_blocks(*blocks_, 0, true);
    } else {
      lines_.emplace(a, format, 1);
    }
  }
  operator sparse_handle*() const { return blocks_ ? handle_.get() : lines_->handle.get(); }
  void change(const Triplets<T>& a) {
    if (blocks_) {
      std::ranges::copy(Blocks<T, int32_t>(a, kBlock, 0, true).val, blocks_->val.begin());
    } else {
      std::ranges::copy(Compressed<T, int32_t>(a, format_ == 'c', 1).val,
                        lines_->arrays.val.begin());
    }
  }

 private:
  char format_;
  std::optional<Stored<T, int32_t>> lines_;
  std::optional<Blocks<T, int32_t>> blocks_;
  OwnedHandle<int32_t> handle_;
};

// What a call has to give for a matrix, by plain products: solves are told the right-hand side for
// a solution that is known.
template <class T>
struct Reference {
  using Vector = test::Vector<T>;
  Triplets<T> a;
  Vector x = random_vector<T>(a.rows, 3), start = random_vector<T>(a.rows, 4);

  Vector times(const sparse_descr& descr, const Vector& v, int32_t operation = kPlain) const {
    return plain_product(operand(a, operation, descr), 1, T(1), v, T(), v);
  }
  static Vector sum(Vector left, const Vector& right, T factor = 1) {
    for (size_t i = 0; i < left.size(); ++i) left[i] += factor * right[i];
    return left;
  }
  Vector divided(Vector v) const {
    for (const auto& e : a.entries) {
      if (e.row == e.column) v[e.row] /= e.value;
    }
    return v;
  }
  Vector diagonal() const { return times(kAsDiagonal, Vector(a.rows, T(1))); }
  Vector above(const Vector& v) const {
    return sum(times(kAsUpper, v), times(kAsDiagonal, v), T(-1));
  }

  // For which one sweep takes `start` to x.
  Vector sor() const { return sum(times(kAsLower, x), above(start)); }
  Vector gauss_seidel() const {
    const Vector between = divided(sum(times(kAsUpper, x), above(start), T(-1)));
    return sum(times(kAsLower, between), above(start));
  }
  Vector lu_smoother() const {
    const Vector change = sum(x, start, T(-1));
    return sum(times(kAsLower, divided(times(kAsUpper, change))), times(kAsGeneral, start));
  }
};

// A call with a handle, the formats that it takes, and how it is announced. run() makes y, which
// has to be `expected`.
template <class T>
struct Call {
  using Vector = test::Vector<T>;
  const char *name, *formats;
  int32_t (*announce)(sparse_handle* a);
  int32_t (*run)(const sparse_handle* a, const Reference<T>& wanted, Vector& y);
  Vector (*expected)(const Reference<T>& wanted);
  bool divides = false, is_dense = false, keeps_values = false;
};

template <class T>
struct Routines {
#define DOD_ROUTINE_OF(name) static constexpr auto name = DOD_SPARSE_ROUTINE(T, int32_t, name);
  DOD_ROUTINE_OF(mv)
  DOD_ROUTINE_OF(dotmv)
  DOD_ROUTINE_OF(mm)
  DOD_ROUTINE_OF(trsv)
  DOD_ROUTINE_OF(trsm)
  DOD_ROUTINE_OF(symgs)
  DOD_ROUTINE_OF(symgs_mv)
  DOD_ROUTINE_OF(sorv)
  DOD_ROUTINE_OF(lu_smoother)
  DOD_ROUTINE_OF(add)
  DOD_ROUTINE_OF(sp2md)
  DOD_ROUTINE_OF(syrkd)
  DOD_ROUTINE_OF(syprd)
#undef DOD_ROUTINE_OF
};

// y = C x for a product C that a routine has handed over.
template <class T>
int32_t times_product(int32_t status, sparse_handle* c, const sparse_descr& descr,
                      const Reference<T>& wanted, test::Vector<T>& y) {
  const OwnedHandle<int32_t> owned(c);
  return status ? status : Routines<T>::mv(kPlain, T(1), c, descr, wanted.x.data(), T(), y.data());
}

// The same for a dense one by rows, of which the lower triangle may follow from the upper one.
template <class T>
int32_t times_product(int32_t status, const test::Vector<T>& c, bool is_hermitian,
                      const Reference<T>& wanted, test::Vector<T>& y) {
  const int64_t n = wanted.a.rows;
  for (int64_t i = 0; i < n; ++i) {
    y[i] = 0;
    for (int64_t j = 0; j < n; ++j) {
      const bool turned = is_hermitian && j < i;
      y[i] += conj_if(turned, c[turned ? j * n + i : i * n + j]) * wanted.x[j];
    }
  }
  return status;
}

// Products, and solves with both triangles and that diagonal.
template <uint32_t diagonal>
int32_t announce_solves(sparse_handle* a) {
  return dod_sparse_set_mv_hint_i4(a, kPlain, kAsGeneral, DOD_SPARSE_AS_IT_IS) |
         dod_sparse_set_sv_hint_i4(a, kPlain, {kTriangular, kLower, diagonal}, 99) |
         dod_sparse_set_sv_hint_i4(a, kPlain, {kTriangular, kUpper, diagonal}, 99);
}

template <class T>
std::vector<Call<T>> all_calls() {
  using R = Routines<T>;
  using V = test::Vector<T>;
  using Handle = const sparse_handle*;
  using Wanted = const Reference<T>&;
  const auto nothing = [](sparse_handle*) { return 0; };
  const auto x = [](Wanted w) { return w.x; };
  const auto a_x = [](Wanted w) { return w.times(kAsGeneral, w.x); };
  const auto a_at_x = [](Wanted w) {
    return w.times(kAsGeneral, w.times(kAsGeneral, w.x, kConjugated));
  };
  const auto turn = [](sparse_handle* a) { return dod_sparse_transposeMatrix_i4(a, kConjugated); };
  const auto solve_blocks = [](Handle a, Wanted w, V& y) {
    const auto product =
        plain_product(block_operand(w.a, kBlock, kPlain, kAsBlocks), 1, T(1), w.x, T(), w.x);
    return R::trsv(kPlain, T(1), a, kAsBlocks, product.data(), y.data());
  };
  return {
      {"mv", "rcob",
       [](sparse_handle* a) { return dod_sparse_set_mv_hint_i4(a, kPlain, kAsGeneral, 9); },
       [](Handle a, Wanted w, V& y) {
         return R::mv(kPlain, T(1), a, kAsGeneral, w.x.data(), T(), y.data());
       },
       a_x},
      {"mv with a triangle", "rcob",
       [](sparse_handle* a) { return dod_sparse_set_mv_hint_i4(a, kPlain, kAsSymmetric, 9); },
       [](Handle a, Wanted w, V& y) {
         return R::mv(kPlain, T(1), a, kAsSymmetric, w.x.data(), T(), y.data());
       },
       [](Wanted w) { return w.times(kAsSymmetric, w.x); }},
      {"dotmv", "rcob",
       [](sparse_handle* a) { return dod_sparse_set_dotmv_hint_i4(a, kTransposed, kAsGeneral, 9); },
       [](Handle a, Wanted w, V& y) {
         T dot;
         return R::dotmv(kTransposed, T(1), a, kAsGeneral, w.x.data(), T(), y.data(), &dot);
       },
       [](Wanted w) { return w.times(kAsGeneral, w.x, kTransposed); }},
      {"mm", "rcob",
       [](sparse_handle* a) {
         return dod_sparse_set_mm_hint_i4(a, kTransposed, kAsGeneral, kByRows, 1, 9);
       },
       [](Handle a, Wanted w, V& y) {
         return R::mm(kTransposed, T(1), a, kAsGeneral, kByRows, w.x.data(), 1, 1, T(), y.data(),
                      1);
       },
       [](Wanted w) { return w.times(kAsGeneral, w.x, kTransposed); }},
      {"trsv", "rcob",
       [](sparse_handle* a) { return dod_sparse_set_sv_hint_i4(a, kPlain, kAsLower, 99); },
       [](Handle a, Wanted w, V& y) {
         const V b = w.times(kAsLower, w.x);
         return R::trsv(kPlain, T(1), a, kAsLower, b.data(), y.data());
       },
       x, true},
      {"trsm", "rcob",
       [](sparse_handle* a) {
         return dod_sparse_set_sm_hint_i4(a, kConjugated, kAsUpper, kByColumns, 1, 99);
       },
       [](Handle a, Wanted w, V& y) {
         const V b = w.times(kAsUpper, w.x, kConjugated);
         return R::trsm(kConjugated, T(1), a, kAsUpper, kByColumns, b.data(), 1, b.size(), y.data(),
                        b.size());
       },
       x, true},
      {"trsv with blocks", "b",
       [](sparse_handle* a) { return dod_sparse_set_sv_hint_i4(a, kPlain, kAsBlocks, 99); },
       solve_blocks, x, true},
      {"trsv with blocks and one copy", "b",
       [](sparse_handle* a) {
         return dod_sparse_set_memory_hint_i4(a, DOD_SPARSE_ONE_COPY) |
                dod_sparse_set_sv_hint_i4(a, kPlain, kAsBlocks, 99);
       },
       solve_blocks, x, true},
      {"trsv with blocks after a diagonal", "b",
       [](sparse_handle* a) {
         return dod_sparse_set_sv_hint_i4(a, kPlain, {kBlockDiagonal, 0, kStored}, 99);
       },
       solve_blocks, x, true},
      {"trsv with blocks after a smoother", "b",
       [](sparse_handle* a) {
         return dod_sparse_set_lu_smoother_hint_i4(a, kPlain, kAsGeneral, 99);
       },
       solve_blocks, x, true},
      {"symgs", "r", nothing,
       [](Handle a, Wanted w, V& y) {
         y = w.start;
         return R::symgs(kPlain, a, kAsGeneral, T(1), w.gauss_seidel().data(), y.data());
       },
       x, true},
      {"prepared symgs", "r",
       [](sparse_handle* a) { return dod_sparse_set_symgs_hint_i4(a, kPlain, kAsFull, 99); },
       [](Handle a, Wanted w, V& y) {
         y = w.start;
         return R::symgs(kPlain, a, kAsFull, T(1), w.gauss_seidel().data(), y.data());
       },
       x, true, false, true},
      {"symgs_mv", "r",
       [](sparse_handle* a) { return dod_sparse_set_symgs_hint_i4(a, kPlain, kAsFull, 99); },
       [](Handle a, Wanted w, V& y) {
         V from = w.start;
         return R::symgs_mv(kPlain, a, kAsFull, T(1), w.gauss_seidel().data(), from.data(),
                            y.data());
       },
       a_x, true, false, true},
      {"symgs after solves", "r", announce_solves<kStored>,
       [](Handle a, Wanted w, V& y) {
         y = w.start;
         return R::symgs(kPlain, a, kAsGeneral, T(1), w.gauss_seidel().data(), y.data());
       },
       x, true},
      {"symgs_mv after solves", "r", announce_solves<kStored>,
       [](Handle a, Wanted w, V& y) {
         V from = w.start;
         return R::symgs_mv(kPlain, a, kAsGeneral, T(1), w.gauss_seidel().data(), from.data(),
                            y.data());
       },
       a_x, true},
      {"sorv", "r",
       [](sparse_handle* a) {
         return is_complex<T> ? 0
                              : dod_sparse_set_sorv_hint_i4(a, DOD_SPARSE_FORWARD, kAsGeneral, 99);
       },
       [](Handle a, Wanted w, V& y) {
         y = w.start;
         return R::sorv(DOD_SPARSE_FORWARD, kAsGeneral, a, T(1), T(1), y.data(), w.sor().data());
       },
       x, true},
      {"lu_smoother", "r",
       [](sparse_handle* a) {
         return dod_sparse_set_lu_smoother_hint_i4(a, kPlain, kAsGeneral, 99);
       },
       [](Handle a, Wanted w, V& y) {
         y = w.start;
         const V diagonal = w.diagonal();
         return R::lu_smoother(kPlain, a, kAsGeneral, diagonal.data(), nullptr, y.data(),
                               w.lu_smoother().data());
       },
       x, true},
      {"lu_smoother after solves", "r", announce_solves<kUnit>,
       [](Handle a, Wanted w, V& y) {
         y = w.start;
         const V diagonal = w.diagonal();
         return R::lu_smoother(kPlain, a, kAsGeneral, diagonal.data(), nullptr, y.data(),
                               w.lu_smoother().data());
       },
       x, true},
      {"add", "rb", turn,
       [](Handle a, Wanted w, V& y) {
         sparse_handle* c = nullptr;
         const int32_t status = R::add(kConjugated, a, T(2), a, &c);
         return times_product(status, c, kAsGeneral, w, y);
       },
       [](Wanted w) {
         return w.sum(w.times(kAsGeneral, w.x), w.times(kAsGeneral, w.x, kConjugated), T(2));
       }},
      {"spmm", "rcb", turn,
       [](Handle a, Wanted w, V& y) {
         sparse_handle* c = nullptr;
         const int32_t status = dod_sparse_spmm_i4(kConjugated, a, a, &c);
         return times_product(status, c, kAsGeneral, w, y);
       },
       [](Wanted w) { return w.times(kAsGeneral, w.times(kAsGeneral, w.x), kConjugated); }},
      {"syrk", "rb", turn,
       [](Handle a, Wanted w, V& y) {
         sparse_handle* c = nullptr;
         const int32_t status = dod_sparse_syrk_i4(kPlain, a, &c);
         return times_product(status, c, kAsHermitian, w, y);
       },
       a_at_x},
      {"sypr", "rb", turn,
       [](Handle a, Wanted w, V& y) {
         sparse_handle* c = nullptr;
         const int32_t status = dod_sparse_sypr_i4(kPlain, a, a, kAsSymmetric, &c);
         return times_product(status, c, kAsSymmetric, w, y);
       },
       [](Wanted w) {
         return w.times(kAsGeneral, w.times(kAsSymmetric, w.times(kAsGeneral, w.x, kTransposed)));
       }},
      {"sp2md", "rcb", turn,
       [](Handle a, Wanted w, V& y) {
         V c(y.size() * y.size(), T(NAN));
         const int32_t status = R::sp2md(kPlain, kAsGeneral, a, kConjugated, kAsGeneral, a, T(1),
                                         T(), c.data(), kByRows, y.size());
         return times_product(status, c, false, w, y);
       },
       a_at_x, false, true},
      {"syrkd", "r", turn,
       [](Handle a, Wanted w, V& y) {
         V c(y.size() * y.size(), T(NAN));
         const int32_t status = R::syrkd(kPlain, a, T(1), T(), c.data(), kByRows, y.size());
         return times_product(status, c, true, w, y);
       },
       a_at_x, false, true},
      {"syprd", "r", turn,
       [](Handle a, Wanted w, V& y) {
         const int64_t n = y.size();
         V identity(n * n), c(n * n, T(NAN));
         for (int64_t i = 0; i < n; ++i) identity[i * (n + 1)] = 1;
         const int32_t status =
             R::syprd(kTransposed, a, identity.data(), kByRows, n, T(1), T(), c.data(), kByRows, n);
         return times_product(status, c, true, w, y);
       },
       [](Wanted w) { return w.times(kAsGeneral, w.times(kAsGeneral, w.x), kConjugated); }, false,
       true},
  };
}

// By how much a result is wrong, as a part of its largest element.
template <class T>
double difference_from(const Call<T>& call, const Reference<T>& wanted, const test::Vector<T>& y) {
  const auto expected = call.expected(wanted);
  double largest = 1;
  for (const T& element : expected) largest = std::max(largest, double(std::abs(element)));
  return max_difference(y, expected) / largest;
}

TYPED_TEST(ChangedValuesTest, CountInEveryCall) {
  using T = TypeParam;
  for (const Call<T>& call : all_calls<T>()) {
    const int64_t lines = call.is_dense ? 1 : 10;
    const Reference<T> first{grid<T>(lines, 8)}, with_zero{grid<T>(lines, 9, 300)},
        last{grid<T>(lines, 20)};
    for (const char* format = call.formats; *format; ++format) {
      for (const bool prepared : {false, true}) {
        SCOPED_TRACE(testing::Message() << call.name << ' ' << *format << ' ' << prepared);
        Changing<T> a(first.a, *format);
        const auto expect = [&](const Reference<T>& now, int32_t refusal) {
          a.change(now.a);
          if (prepared) {
            EXPECT_EQ(call.announce(a), 0);
            const int32_t status = dod_sparse_optimize_i4(a);
            EXPECT_TRUE(status == 0 || status == refusal) << status;
          }
          // Prepared sweeps go on with the values that they were first prepared with.
          const bool keeps = prepared && call.keeps_values;
          const Reference<T>& wanted = keeps ? first : now;
          test::Vector<T> y(wanted.a.rows, T(NAN));
          ASSERT_EQ(call.run(a, wanted, y), keeps ? 0 : refusal);
          if (refusal && !keeps) return;
          EXPECT_LT(difference_from(call, wanted, y), 100 * tolerance<T>(10));
        };
        expect(first, 0);
        const bool is_checked = *format == 'r' || *format == 'b';
        if (is_checked || !call.divides) expect(with_zero, call.divides ? 3 : 0);
        expect(last, 0);
      }
    }
  }
}

// Before the next optimize a call may take the values of the last one or those of now, but not some
// of each.
template <class T>
void expect_one_age(const Call<T>& call, char format, const Reference<T>& before,
                    const Reference<T>& now) {
  Changing<T> a(before.a, format);
  ASSERT_EQ(call.announce(a), 0);
  ASSERT_EQ(dod_sparse_optimize_i4(a), 0);
  a.change(now.a);
  const auto difference = [&](const Reference<T>& wanted) {
    test::Vector<T> y(wanted.a.rows, T(NAN));
    EXPECT_EQ(call.run(a, wanted, y), 0);
    return difference_from(call, wanted, y);
  };
  EXPECT_LT(std::min(difference(before), difference(now)), 100 * tolerance<T>(10));
  if (call.keeps_values) return;
  ASSERT_EQ(dod_sparse_optimize_i4(a), 0);
  EXPECT_LT(difference(now), 100 * tolerance<T>(10));
}

TYPED_TEST(ChangedValuesTest, AreOfOneAge) {
  using T = TypeParam;
  for (const Call<T>& call : all_calls<T>()) {
    // Many rows of a solve need none of each other.
    const int64_t step = call.is_dense ? 100 : 3000;
    const auto matrix = [&](int size) {
      return with_neighbours<T>(3 * step, step, 2 * step, size, -1);
    };
    const Reference<T> before{matrix(8)}, now{matrix(20)};
    for (const char* format = call.formats; *format; ++format) {
      SCOPED_TRACE(testing::Message() << call.name << ' ' << *format);
      expect_one_age(call, *format, before, now);
    }
  }
}

// Signs are the top bits of numbers, where two changes could make up for each other: that of the
// first diagonal element, and of another entry.
TYPED_TEST(ChangedValuesTest, CountWhereOnlySignsChange) {
  using T = TypeParam;
  constexpr int64_t kStep = 200;
  const Reference<T> before{with_neighbours<T>(3 * kStep, kStep, 2 * kStep, 8, -1)};
  for (const size_t other : {4, 6}) {
    Reference<T> now = before;
    for (const size_t entry : {size_t{0}, other}) now.a.entries[entry].value *= -1;
    for (const Call<T>& call : all_calls<T>()) {
      for (const char* format = call.formats; *format; ++format) {
        SCOPED_TRACE(testing::Message() << call.name << ' ' << *format << ' ' << other);
        expect_one_age(call, *format, before, now);
      }
    }
  }
}

}  // namespace
