// Jacobian matrices by central differences, one column for each variable.
#include <dod/trs.h>

#include <cmath>

#include "core/service/buffer.hpp"
#include "src/service/team.hpp"

namespace dod {
namespace {

// call(m, n, x, f) is the caller's function.
template <class R, class Call>
int64_t jacobian(const int64_t* rows, const int64_t* columns, R* jacobian, const R* x,
                 const R* step, Call call) {
  if (!rows || !columns || !jacobian || !x || !step) return DOD_TRS_INVALID_OPTION;
  const int64_t m = *rows, n = *columns;
  const R eps = *step;
  // Written as a negation, the test also turns away a step that is NaN.
  if (n <= 0 || m <= 0 || !(eps > 0)) return DOD_TRS_INVALID_OPTION;

  // Nobody knows what the function costs; it is called twice for each column.
  const int threads = int(std::min<int64_t>(dod_serv_get_max_threads(), n));
  // Each thread moves its own copy of x and has room for one result of m numbers. The other result
  // goes straight into the matrix.
  const Buffer<R> points = allocate<R>(n * threads), values = allocate<R>(m * threads);
  if (!points || !values) return DOD_TRS_OUT_OF_MEMORY;
  // With more than one thread the caller's function runs several times at once, so it must bear
  // that.
  run_team(threads, [&](Member me) {
    R* point = points.get() + me.index * n;
    R* behind = values.get() + me.index * m;
    std::copy_n(x, n, point);
    const Range mine = me.share(n);
    for (int64_t j = mine.start; j < mine.end(); ++j) {
      const R middle = x[j];
      // Column j takes the m numbers from j * m on, and holds the values ahead until the
      // differences replace them. Threads work on different columns and need no lock.
      R* ahead = jacobian + j * m;
      // A relative step would vanish at x[j] = 0, so up to eps the step is eps itself. Below zero
      // the distance is negative and the signs cancel: for x[j] = -2 and eps = 0.01 it is -0.02,
      // the points are -2.02 and -1.98, and slope is -25.
      const bool relative = !(std::abs(middle) <= eps);
      const double distance = relative ? double(eps) * double(middle) : double(eps);
      point[j] = R(middle + distance);
      call(m, n, point, ahead);
      point[j] = R(middle - distance);
      call(m, n, point, behind);
      // The next column needs x as it was in all other variables.
      point[j] = middle;
      const R slope = R(1) / R(2 * distance);
      for (int64_t i = 0; i < m; ++i) ahead[i] = slope * (ahead[i] - behind[i]);
    }
  });
  return DOD_TRS_SUCCESS;
}

}  // namespace
}  // namespace dod

// Each call gives fcn the addresses of copies of m and n, so that the loops keep their bounds
// whatever it stores there. All threads pass the same user_data.
#define EXPORT(p, R)                                                                             \
  int64_t dod_trs_##p##jacobi(void (*fcn)(const int64_t* m, const int64_t* n, const R* x, R* f), \
                              const int64_t* n, const int64_t* m, R* fjac, const R* x,           \
                              const R* eps) {                                                    \
    if (!fcn) return DOD_TRS_INVALID_OPTION;                                                     \
    return dod::jacobian(m, n, fjac, x, eps,                                                     \
                         [=](int64_t m, int64_t n, const R* x, R* f) { fcn(&m, &n, x, f); });    \
  }                                                                                              \
  int64_t dod_trs_##p##jacobix(                                                                  \
      void (*fcn)(const int64_t* m, const int64_t* n, const R* x, R* f, void* user_data),        \
      const int64_t* n, const int64_t* m, R* fjac, const R* x, const R* eps, void* user_data) {  \
    if (!fcn || !user_data) return DOD_TRS_INVALID_OPTION;                                       \
    return dod::jacobian(m, n, fjac, x, eps, [=](int64_t m, int64_t n, const R* x, R* f) {       \
      fcn(&m, &n, x, f, user_data);                                                              \
    });                                                                                          \
  }
DOD_FOR_EACH_REAL(EXPORT)
