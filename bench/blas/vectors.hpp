// Comparisons of vector routines in all precisions, from below the first thread to far beyond the
// caches.
#pragma once

#include <dod/blas.h>

#include "bench/kit/compare.hpp"

namespace bench {

// A vector of ones. It begins 16 bytes behind a cache line, as most large blocks of memory do: the
// same place for every library, whatever its process allocated before.
template <class T>
class Ones {
 public:
  explicit Ones(int64_t n) : room_(n + 2 * kLine / sizeof(T), T(1)) {}
  T* data() {
    const auto line = (reinterpret_cast<uintptr_t>(room_.data()) + kLine - 1) / kLine * kLine;
    return reinterpret_cast<T*>(line + 16);
  }

 private:
  static constexpr uintptr_t kLine = 64;
  std::vector<T> room_;
};

// call(run, n, x, y) calls the routine on two vectors with elements of type T.
template <class T, class Routine, class Call>
Comparison compare_vectors(const std::string& routine, Routine*, Call call) {
  return compare_blas<Routine>(
      routine, {1000, 5000, 10000, 30000, 100000, 1000000, 10000000}, [=](Routine* run, int64_t n) {
        return [=, x = Ones<T>(n), y = Ones<T>(n)]() mutable { call(run, &n, x.data(), y.data()); };
      });
}

// For a list of comparisons: the routine whose name is given, with the parameters run, n, x, y and
// one, an increment.
#define BENCH_VECTORS(routine, T, call)                                   \
  bench::compare_vectors<T>(#routine, dod_blas_##routine,                 \
                            [](auto* run, const int64_t* n, T* x, T* y) { \
                              static constexpr int64_t one = 1;           \
                              call;                                       \
                              static_cast<void>(y);                       \
                            })

}  // namespace bench
