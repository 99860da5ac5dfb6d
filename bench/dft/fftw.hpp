// FFTW as a peer of our transforms, found when the benchmark runs.
#pragma once

#include <unistd.h>

#include <complex>
#include <cstdlib>
#include <memory>
#include <vector>

#include "bench/kit/compare.hpp"
#include "tests/kit/data.hpp"

namespace bench {

// The shape of a problem: the first dimension is the contiguous one.
struct Shape {
  std::vector<int64_t> lengths;
  int64_t transforms = 1;

  int64_t elements() const {
    int64_t product = transforms;
    for (const int64_t length : lengths) product *= length;
    return product;
  }
};

// Random numbers on a cache line's boundary.
template <class T>
std::shared_ptr<T[]> random_array(int64_t count) {
  std::shared_ptr<T[]> array(
      static_cast<T*>(std::aligned_alloc(64, (count * sizeof(T) + 63) / 64 * 64)),
      [](T* block) { std::free(block); });
  std::mt19937_64 random(1);
  for (int64_t i = 0; i < count; ++i) array[i] = test::random_value<T>(random);
  return array;
}

template <class R>
constexpr const char* kFftwLibrary = sizeof(R) == 8 ? "libfftw3_omp.so.3" : "libfftw3f_omp.so.3";

// A function of the precision's library: fftw_execute or fftwf_execute.
template <class Function, class R>
Function* fftw_function(const std::string& name) {
  return function<Function>(((sizeof(R) == 8 ? "fftw_" : "fftwf_") + name).c_str());
}

template <class R>
void use_fftw_threads(int threads) {
  fftw_function<int(), R>("init_threads")();
  fftw_function<void(int), R>("plan_with_nthreads")(threads);
}

constexpr int kFftwForward = -1;
constexpr unsigned kFftwMeasure = 0;

// Its lengths, which count the contiguous dimension last.
inline std::vector<int> fftw_lengths(const Shape& shape) {
  return {shape.lengths.rbegin(), shape.lengths.rend()};
}

inline int all_threads() { return int(sysconf(_SC_NPROCESSORS_ONLN)); }

}  // namespace bench
