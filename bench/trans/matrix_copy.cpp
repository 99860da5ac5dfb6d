// Transposition out of place against OpenBLAS and a plain copy of the same numbers on all threads.
#include <dod/trans.h>

#include <cstring>
#include <memory>

#include "bench/kit/compare.hpp"

namespace {

// Memory whose pages each thread has touched first.
std::shared_ptr<double[]> touched_array(int64_t count) {
  // new double[count] leaves the numbers uninitialised, so the loop below is the first to write
  // them. Clearing them here would let the calling thread touch all pages first.
  std::shared_ptr<double[]> array(new double[count]);
#pragma omp parallel for schedule(static)
  for (int64_t i = 0; i < count; ++i) array[i] = double(i % 1000);
  return array;
}

std::function<void()> prepare_ours(int64_t n) {
  const auto a = touched_array(n * n), b = touched_array(n * n);
  // The function holds both arrays by shared pointers, which keep them alive after the preparation
  // returns.
  return [=] { dod_trans_dod_domatcopy2_par('C', 'T', n, n, 1, a.get(), n, 1, b.get(), n, 1); };
}

std::function<void()> prepare_copy(int64_t n) {
  const auto a = touched_array(n * n), b = touched_array(n * n);
  return [=] {
#pragma omp parallel for schedule(static)
    // The static schedule hands out columns in the order in which touched_array handed out
    // elements, so threads mostly copy memory that they touched themselves.
    for (int64_t j = 0; j < n; ++j) std::memcpy(&b[j * n], &a[j * n], n * sizeof(double));
  };
}

std::function<void()> prepare_openblas(int64_t n) {
  using Routine = void(const char*, const char*, const int64_t*, const int64_t*, const double*,
                       const double*, const int64_t*, double*, const int64_t*);
  // The routine is looked up once, outside the returned function. It takes its arguments by
  // address, including 64-bit dimensions.
  const auto domatcopy = bench::function<Routine>("domatcopy_");
  const auto a = touched_array(n * n), b = touched_array(n * n);
  return [=] {
    const double one = 1;
    domatcopy("C", "T", &n, &n, &one, a.get(), &n, b.get(), &n);
  };
}

const bench::Comparison transpose("transpose", {100, 1000, 4096, 10'000},
                                  {{"ours", "", prepare_ours},
                                   {"copy", "", prepare_copy},
                                   {"openblas", bench::kOpenBlasOpenMp, prepare_openblas}});

}  // namespace
