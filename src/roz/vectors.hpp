// Long vectors on all threads, with sums in double precision that don't depend on their number.
#pragma once

#include <algorithm>

#include "core/roz/array.hpp"
#include "core/service/arithmetic.hpp"
#include "src/service/team.hpp"

namespace dod::roz {

// Calls work(number, run) for runs of a fixed length, so that short vectors wake up no threads.
constexpr int64_t kRun = 4096;
template <class Work>
void each_run(int64_t n, int threads, const Work& work) {
  run_even_parts((n + kRun - 1) / kRun, threads, [&](int64_t i) {
    work(i, Range{i * kRun, std::min(kRun, n - i * kRun)});
  });
}

// The sum of part(run), whose order doesn't depend on the threads.
template <class Total, class Part>
Total sum_up(int64_t n, int threads, const Part& part) {
  if (n <= kRun) return part(Range{0, n});
  Array<Total> sums((n + kRun - 1) / kRun);
  each_run(n, threads, [&](int64_t i, Range run) { sums[i] = part(run); });
  Total total = 0;
  for (const Total& sum : sums) total += sum;
  return total;
}

template <class T>
using Precise = std::conditional_t<kParts<T> == 2, std::complex<double>, double>;

// x^H y.
template <class T>
Precise<T> dot(const T* x, const T* y, int64_t n, int threads) {
  const Conjugation<Precise<T>> conjugate(true);
  return sum_up<Precise<T>>(n, threads, [&](Range run) {
    Precise<T> sum = 0;
    for (int64_t i = run.start; i < run.end(); ++i) {
      sum += times(conjugate(Precise<T>(x[i])), Precise<T>(y[i]));
    }
    return sum;
  });
}

// y += factor x.
template <class T>
void add(T factor, const T* x, T* y, int64_t n, int threads) {
  each_run(n, threads, [=](int64_t, Range run) {
    for (int64_t i = run.start; i < run.end(); ++i) y[i] += times(factor, x[i]);
  });
}

}  // namespace dod::roz
