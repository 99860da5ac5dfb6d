// Complex lines by their defining sums.
#include "core/dft/lines.hpp"

#include <cmath>
#include <new>
#include <numbers>

#include "core/service/buffer.hpp"

namespace dod {
namespace {

// Finds each number of a transformed line by summing the products of all n numbers of the input
// with their roots of unity. Making a plan fills a table of n roots once, and a transform only
// reads it. The sums are kept in double precision for float lines too and are rounded once, after
// scaling. The work for a line grows with the square of its length.
struct SumPlan : Plan {
  int64_t n;
  Buffer<std::complex<double>> roots;

  explicit SumPlan(int64_t n) : n(n), roots(allocate<std::complex<double>>(n)) {
    for (int64_t j = 0; roots && j < n; ++j) {
      roots[j] = std::polar(1.0, -2 * std::numbers::pi * j / n);
    }
  }
};

const Plan* make_plan(int64_t n) {
  auto* plan = new (std::nothrow) SumPlan(n);
  // A constructor without exceptions cannot report failure, so an empty table is found here, and
  // callers see one null for either shortage.
  if (plan && !plan->roots) {
    delete plan;
    return nullptr;
  }
  return plan;
}

template <class R>
int32_t transform(const SumPlan& plan, Direction direction, R scale, int64_t count,
                  Lines<const std::complex<R>> from, Lines<std::complex<R>> to) {
  const int64_t n = plan.n;
  const Buffer<std::complex<R>> line = allocate<std::complex<R>>(n);
  if (!line) return 1;
  for (int64_t l = 0; l < count; ++l) {
    // The copy lets a line be transformed in place: every sum needs all the inputs, and the first
    // result would already overwrite one.
    for (int64_t j = 0; j < n; ++j) line[j] = from.first[l * from.distance + j * from.stride];
    for (int64_t k = 0; k < n; ++k) {
      std::complex<double> sum;
      for (int64_t j = 0; j < n; ++j) {
        // Roots repeat after n steps, so the index wraps: n = 5, j = 3 and k = 4 give 12 % 5 = 2.
        const std::complex<double> root = plan.roots[j * k % n];
        sum += std::complex<double>(line[j]) * (direction == kForward ? root : std::conj(root));
      }
      to.first[l * to.distance + k * to.stride] = std::complex<R>(double(scale) * sum);
    }
  }
  return 0;
}

}  // namespace
}  // namespace dod

#define EXPORT(p, T, R)                                                                         \
  const dod::Plan* dod::dod_dft_##p##_plan(const int64_t& length) { return make_plan(length); } \
  int32_t dod::dod_dft_##p##_transform(const Plan& plan, const Direction& direction,            \
                                       const R& scale, const int64_t& count,                    \
                                       const Lines<const T>& from, const Lines<T>& to) {        \
    return transform(static_cast<const SumPlan&>(plan), direction, scale, count, from, to);     \
  }
DOD_FOR_EACH_COMPLEX_AND_REAL(EXPORT)
