// Factorizations overwrite their matrix, so each run of a benchmark gets a fresh copy, which isn't
// timed; what our matrix product of the same order takes can stand beside.
#pragma once

#include <dod/blas.h>

#include "bench/kit/compare.hpp"
#include "tests/kit/data.hpp"

namespace bench {

// What is timed: work(a) for a copy of the elements.
template <class T, class Work>
std::function<void()> on_fresh_copies(std::vector<T> elements, Work work) {
  return [=, copy = elements]() mutable {
    untimed([&] { std::copy(elements.begin(), elements.end(), copy.begin()); });
    work(copy.data());
  };
}

template <class T, class Gemm>
Subject matrix_product(Gemm* gemm) {
  return {"gemm", "", [=](int64_t n) {
            return [=, a = test::random_vector<T, std::vector<T>>(n * n),
                    c = std::vector<T>(n * n)]() mutable {
              const T one(1), zero(0);
              gemm("N", "N", &n, &n, &n, &one, a.data(), &n, a.data(), &n, &zero, c.data(), &n);
            };
          }};
}
inline Subject matrix_product() { return matrix_product<double>(dod_blas_dgemm); }

}  // namespace bench
