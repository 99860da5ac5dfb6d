// One matrix product for a benchmark, by any routine with gemm's arguments.
#pragma once

#include <cstdint>
#include <vector>

namespace bench {

struct Shape {
  int64_t m, n, k;
};

template <class T>
struct Product {
  Shape s;
  T alpha = 1, beta = 0;
  std::vector<T> a = std::vector<T>(s.m * s.k, T(0.5)), b = std::vector<T>(s.k * s.n, T(0.25)),
                 c = std::vector<T>(s.m * s.n);

  explicit Product(Shape s) : s(s) {}
  template <class Routine>
  void run(Routine* gemm) {
    gemm("N", "N", &s.m, &s.n, &s.k, &alpha, a.data(), &s.m, b.data(), &s.k, &beta, c.data(), &s.m);
  }
};

}  // namespace bench
