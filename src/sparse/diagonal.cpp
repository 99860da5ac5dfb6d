// What solves need of the blocks on the diagonal.
#include "src/sparse/diagonal.hpp"

#include <atomic>

#include "core/lapack/kernels.hpp"
#include "core/spblas/terms.hpp"
#include "src/spblas/bsr_solve.hpp"
#include "src/spblas/threads.hpp"

namespace dod::sparse {
namespace {

// Calls element(i, j, value) for what a variant of one block counts of a block on the diagonal.
// Several entries for it add up.
template <class T, class I, class Element>
void each_element(const Bsr<T, I>& a, const Terms& terms, int64_t row, const Element& element) {
  for (int64_t entry = a.blocks.begin(row); entry < a.blocks.end(row); ++entry) {
    if (a.blocks.column(entry) != row) continue;
    const T* const block = a.block(entry);
    for (int64_t j = 0; j < a.size; ++j) {
      for (int64_t i = 0; i < a.size; ++i) {
        if (within(terms.columns(i), j)) element(i, j, block[a.place(i, j)]);
      }
    }
  }
  for (int64_t i = 0; i < terms.unit_diagonal; ++i) element(i, i, T(1));
}

// Factors a triangle without exchanging rows, which keeps small elements exact beside large ones.
template <class T>
void factor_triangle(int64_t size, T* a, int64_t* pivots) {
  for (int64_t j = 0; j < size; ++j) {
    for (int64_t i = j + 1; i < size; ++i) a[i + j * size] /= a[j + j * size];
    pivots[j] = j + 1;
  }
}

// Factors the blocks on the diagonal, with zeros and ones where a variant of one block has them.
template <class T, class I>
std::optional<FactoredDiagonal<T>> factor_diagonal(const Matrix<T, I>& a, const Variant& variant) {
  const Bsr<T, I> stored = a.bsr();
  const int64_t size = a.block_size, elements = size * size;
  const Terms terms(variant, size);
  FactoredDiagonal<T> made{allocate<T>(a.rows * elements), allocate<int64_t>(a.rows * size)};
  if (!made.lu || !made.pivots) return std::nullopt;
  std::atomic<bool> is_regular = true;
  const double work = double(stored.blocks.entries() + a.rows * elements);
  split(a.rows, threads_for_entries(work), [&](Slice mine) {
    bool all = true;
    for (int64_t row = mine.start; row < mine.start + mine.length; ++row) {
      T* const sum = &made.lu[row * elements];
      int64_t* const pivots = &made.pivots[row * size];
      std::fill_n(sum, elements, T{});
      each_element(stored, terms, row,
                   [&](int64_t i, int64_t j, T value) { sum[i + j * size] += value; });
      if (variant.structure == Structure::kTriangular) {
        factor_triangle(size, sum, pivots);
      } else {
        all &= Lapack<T>::getrf(size, size, sum, size, pivots) == 0;
      }
    }
    if (!all) is_regular.store(false, std::memory_order_relaxed);
  });
  made.is_regular = is_regular;
  return made;
}

// Whether products with the inverse E of a block D lose about two digits. Their rounding errors
// leave up to |D| |E| |D| |x| of a right-hand side, where factors leave little more than |D| |x|.
// The elements of x are taken for as large as those in the columns of D are small, so that units
// don't count. each(visit) calls visit(i, j, element) for D, room is for three vectors.
template <class T, class Each>
bool loses_digits(int64_t size, const T* inverse, const Each& each, Real<T>* room) {
  const Real<T> most = Real<T>(30 * size);  // large blocks stay further below the bound
  const auto x = room, b = x + size, left = b + size;
  std::fill_n(room, 3 * size, Real<T>(0));
  each([=](int64_t, int64_t j, T element) { x[j] += std::abs(element); });
  each([=](int64_t i, int64_t j, T element) { b[i] += std::abs(element) / x[j]; });
  for (int64_t i = 0; i < size; ++i) {
    x[i] = 0;
    for (int64_t j = 0; j < size; ++j) x[i] += std::abs(inverse[i * size + j]) * b[j];
  }
  each([=](int64_t i, int64_t j, T element) { left[i] += std::abs(element) * x[j]; });
  bool is_fine = true;  // NaN isn't
  for (int64_t i = 0; i < size; ++i) is_fine &= left[i] <= most * b[i];
  return !is_fine;
}

// Puts factors in the place of those inverses that lose digits. False without memory.
template <class T, class I>
bool replace_inverses(const Bsr<T, I>& a, const Variant& counted,
                      const FactoredDiagonal<T>& factored, Divisors<T>& made) {
  const int64_t size = a.size, elements = size * size, rows = a.blocks.rows;
  made.pivots = allocate<int64_t>(rows * size);
  const Buffer<Real<T>> room = allocate<Real<T>>(rows * 3 * size);
  if (!made.pivots || !room) return false;
  const Terms terms(counted, size);
  const double work = double(a.blocks.entries() + rows * elements);
  std::atomic<bool> any = false;
  split(rows, threads_for_entries(work), [&](Slice mine) {
    for (int64_t row = mine.start; row < mine.start + mine.length; ++row) {
      T* const own = &made.elements[row * elements];
      int64_t* const pivots = &made.pivots[row * size];
      const auto each = [&](const auto& visit) {
        each_element(a, terms, row, [&](int64_t i, int64_t j, T element) {
          made.variant.transposed ? visit(j, i, element) : visit(i, j, element);
        });
      };
      if (loses_digits(size, own, each, &room[row * 3 * size])) {
        std::copy_n(&factored.lu[row * elements], elements, own);
        std::copy_n(&factored.pivots[row * size], size, pivots);
        any.store(true, std::memory_order_relaxed);
      } else {
        std::fill_n(pivots, size, 0);
      }
    }
  });
  if (!any) made.pivots = nullptr;
  return true;
}

}  // namespace

template <class T, class I>
std::optional<FactoredDiagonal<T>> factored_diagonal(const Matrix<T, I>& a) {
  return factor_diagonal(a, {});
}

template <class T, class I>
std::optional<Divisors<T>> divisors_of(const Matrix<T, I>& a, const Use& use) {
  const int64_t size = a.block_size, order = a.rows * size;
  const Variant diagonal{.structure = Structure::kDiagonal,
                         .transposed = use.variant.transposed,
                         .conjugated = use.variant.conjugated};
  Divisors<T> made{allocate<T>(order * size), nullptr, diagonal};
  if (!made.elements) return std::nullopt;
  if (a.format != Format::kBsr) {
    const Conjugation<T> conj(use.variant.conjugated);
    read_diagonal(a, [&](int64_t i, T element) { made.elements[i] = T(1) / conj(element); });
    return made;
  }
  // Where the triangle cuts through these blocks, they are whole ones with zeros.
  const Variant counted = use.whole_diagonal ? Variant{} : use.variant;
  std::optional<FactoredDiagonal<T>> own;
  if (!use.whole_diagonal) own = factor_diagonal(a, counted);
  const FactoredDiagonal<T>* const factored =
      !use.whole_diagonal ? (own ? &*own : nullptr)
                          : a.derived.find({}, own, [&] { return factored_diagonal(a); });
  if (!factored) return std::nullopt;
  const Dense<T> x{made.elements.get(), size, true, order, size};
  for (int64_t i = 0; i < order; ++i) {
    for (int64_t j = 0; j < size; ++j) x(i, j) = T(i % size == j);
  }
  Bsr<T, I> blocks = a.bsr();
  blocks.whole_diagonal = true;
  const bool has_memory = dod::solve<T, I>(diagonal, blocks, T(1), {x.at, size, true, order, size},
                                           x, factored->factors()) &&
                          replace_inverses(blocks, counted, *factored, made);
  return has_memory ? std::optional(std::move(made)) : std::nullopt;
}

#define INSTANTIATE(w, I, p, T)                                                       \
  template std::optional<FactoredDiagonal<T>> factored_diagonal(const Matrix<T, I>&); \
  template std::optional<Divisors<T>> divisors_of(const Matrix<T, I>&, const Use&);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse
