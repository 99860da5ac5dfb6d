// C = alpha A^T B + beta C where A and B lie by columns: an element of C is the dot product of two.
#pragma once

#include "core/blas/columns.hpp"
#include "core/blas/gemm_kernels.hpp"

namespace dod::core {

// A few rows and columns of C at once, for which each column is read once.
template <int kBytes, int kRows, int kColumns, class T>
DOD_INLINED inline void multiply_tile(const Product<T>& p) {
  using R = Real<T>;
  constexpr int kParts = dod::kParts<T>;
  const auto load = [](auto run, const Matrix<const T>& x, int column, int64_t l) DOD_INLINED {
    Lanes<R, kBytes> part;
    part.template load<run>(reinterpret_cast<const R*>(x.at(0, column)) + l);
    return part;
  };
  Lanes<R, kBytes> products[kColumns][kRows][kParts];
  each_run<kBytes / sizeof(R), kParts>(0, p.depth() * kParts, [&](auto run, int64_t l) DOD_INLINED {
    Lanes<R, kBytes> a[kRows];
#pragma unroll
    for (int i = 0; i < kRows; ++i) a[i] = load(run, p.a.stored, i, l);
#pragma unroll
    for (int j = 0; j < kColumns; ++j) {
      Lanes<R, kBytes> b[kParts] = {load(run, p.b.stored, j, l)};
      if constexpr (kParts == 2) b[1] = b[0].swapped();
#pragma unroll
      for (int i = 0; i < kRows; ++i) {
#pragma unroll
        for (int part = 0; part < kParts; ++part) {
          products[j][i][part].lanes += a[i].lanes * b[part].lanes;
        }
      }
    }
  });
#pragma unroll
  for (int j = 0; j < kColumns; ++j) {
#pragma unroll
    for (int i = 0; i < kRows; ++i) {
      T& c = p.c(i, j);
      const T sum =
          scaled(p.alpha, add_up<T>(products[j][i], p.a.operation == Operation::kConjugated));
      c = p.beta == T{} ? sum : sum + scaled(p.beta, c);
    }
  }
}

template <class T>
void multiply_by_dots(const Product<T>& p) {
  // So much of each column that those of A stay in the second-level cache.
  constexpr int64_t kDepth = 4096 / sizeof(T);
  each_slab(p, kDepth, [](const Product<T>& slab) {
    run_on_processor<16>([&](auto bytes) DOD_INLINED {
      // As many sums as keep the processor busy, in half of its registers.
      constexpr int kRows = 4, kColumns = (bytes == 64 ? 4 : 2) / kParts<T>;
      each_run<kColumns>(0, slab.c.columns, [&](auto columns, int64_t j) DOD_INLINED {
        each_run<kRows>(0, slab.c.rows, [&](auto rows, int64_t i) DOD_INLINED {
          // The sums of a small tile would wait for one another, and so come in pairs.
          constexpr int kTogether = rows * columns * kParts<T> <= 4 ? 2 : 1;
          multiply_tile<kTogether * bytes, rows, columns>(slab.block({i, rows}, {j, columns}));
        });
      });
    });
  });
}

}  // namespace dod::core
