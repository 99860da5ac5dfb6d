// Shares and rounded counts for callers that pass everything by reference.
#include "core/service/share.hpp"

#include <dod/core/serv.h>

#include <cmath>

namespace {

// The conversion may round down, and then the next number up is taken. As a float, 16777217
// becomes 16777216, which is too small, so the result is 16777218.
template <class Real>
Real ceil_to_real(int64_t count) {
  const Real nearest = static_cast<Real>(count);
  // 2^63 itself has no int64_t, and is not below any.
  if (nearest >= Real(9223372036854775808.0) || static_cast<int64_t>(nearest) >= count)
    return nearest;
  return std::nextafter(nearest, Real(INFINITY));
}

}  // namespace

// With n = 10 and 4 threads, index 0 gets start 0 and length 3, and index 2 gets start 6 and
// length 2. The number of threads must not be 0.
int64_t dod_serv_divbythreads(const int64_t* index, const int64_t* threads, const int64_t* n,
                              int64_t* length) {
  const dod::Range share = dod::balanced_range(*n, *index, *threads);
  *length = share.length;
  return share.start;
}

// With n = 10, blocks of 4 and 2 threads, index 0 gets 8 items and index 1 the last 2.
int64_t dod_serv_divbythreadsnb(const int64_t* index, const int64_t* threads, const int64_t* n,
                                const int64_t* block, int64_t* length) {
  const dod::Range share = dod::balanced_range(*n, *index, *threads, *block);
  *length = share.length;
  return share.start;
}

double dod_serv_int2d_ceil(const int64_t* count) { return ceil_to_real<double>(*count); }
float dod_serv_int2f_ceil(const int64_t* count) { return ceil_to_real<float>(*count); }
