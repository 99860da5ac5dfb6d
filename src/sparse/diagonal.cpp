// What solves need of the blocks on the diagonal.
#include "src/sparse/diagonal.hpp"

#include <atomic>

#include "core/lapack/kernels.hpp"
#include "core/spblas/terms.hpp"
#include "src/spblas/bsr_solve.hpp"
#include "src/spblas/threads.hpp"

namespace dod::sparse {
namespace {

// Factors the blocks on the diagonal, with zeros and ones where a variant of one block has them.
template <class T, class I>
std::optional<FactoredDiagonal<T>> factor_diagonal(const Matrix<T, I>& a, const Variant& variant) {
  const Bsr<T, I> stored = a.bsr();
  const Csr<T, I>& blocks = stored.blocks;
  const int64_t size = a.block_size, elements = size * size;
  const Terms terms(variant, size);
  FactoredDiagonal<T> made{allocate<T>(a.rows * elements), allocate<int64_t>(a.rows * size)};
  if (!made.lu || !made.pivots) return std::nullopt;
  std::atomic<bool> is_regular = true;
  split(a.rows, threads_for_entries(double(blocks.entries() + a.rows * elements)), [&](Slice mine) {
    bool all = true;
    for (int64_t row = mine.start; row < mine.start + mine.length; ++row) {
      T* const sum = &made.lu[row * elements];
      std::fill_n(sum, elements, T{});
      for (int64_t entry = blocks.begin(row); entry < blocks.end(row); ++entry) {
        if (blocks.column(entry) != row) continue;
        const T* const block = stored.block(entry);
        for (int64_t j = 0; j < size; ++j) {
          for (int64_t i = 0; i < size; ++i) {
            if (within(terms.columns(i), j)) sum[i + j * size] += block[stored.place(i, j)];
          }
        }
      }
      for (int64_t i = 0; i < terms.unit_diagonal; ++i) sum[i * (size + 1)] = T(1);
      all &= Lapack<T>::getrf(size, size, sum, size, &made.pivots[row * size]) == 0;
    }
    if (!all) is_regular.store(false, std::memory_order_relaxed);
  });
  made.is_regular = is_regular;
  return made;
}

}  // namespace

template <class T, class I>
std::optional<FactoredDiagonal<T>> factored_diagonal(const Matrix<T, I>& a) {
  return factor_diagonal(a, {});
}

template <class T, class I>
Buffer<T> inverse_diagonal(const Matrix<T, I>& a, const Use& use) {
  const int64_t size = a.block_size, order = a.rows * size;
  Buffer<T> made = allocate<T>(order * size);
  if (!made) return nullptr;
  if (a.format != Format::kBsr) {
    const Conjugation<T> conj(use.variant.conjugated);
    read_diagonal(a, [&](int64_t i, T element) { made[i] = T(1) / conj(element); });
    return made;
  }
  // Where the triangle cuts through these blocks, they are whole ones with zeros.
  std::optional<FactoredDiagonal<T>> own;
  if (!use.whole_diagonal) own = factor_diagonal(a, use.variant);
  const FactoredDiagonal<T>* const factored =
      !use.whole_diagonal ? (own ? &*own : nullptr)
                          : a.derived.find({}, own, [&] { return factored_diagonal(a); });
  if (!factored) return nullptr;
  const Dense<T> x{made.get(), size, true, order, size};
  for (int64_t i = 0; i < order; ++i) {
    for (int64_t j = 0; j < size; ++j) x(i, j) = T(i % size == j);
  }
  Bsr<T, I> blocks = a.bsr();
  blocks.whole_diagonal = true;
  const Variant diagonal{.structure = Structure::kDiagonal,
                         .transposed = use.variant.transposed,
                         .conjugated = use.variant.conjugated};
  const bool has_memory = dod::solve<T, I>(diagonal, blocks, T(1), {x.at, size, true, order, size},
                                           x, factored->factors());
  return has_memory ? std::move(made) : nullptr;
}

#define INSTANTIATE(w, I, p, T)                                                       \
  template std::optional<FactoredDiagonal<T>> factored_diagonal(const Matrix<T, I>&); \
  template Buffer<T> inverse_diagonal(const Matrix<T, I>&, const Use&);
DOD_FOR_EACH_TYPE_AND_INDEX(INSTANTIATE)

}  // namespace dod::sparse
