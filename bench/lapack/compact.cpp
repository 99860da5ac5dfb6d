// Small LU factorizations on one thread: in compact arrays, and as a batch of separate matrices
// with and without interchanges. Every run includes the copy of fresh matrices.
#include <dod/blas.h>
#include <dod/lapack.h>
#include <dod/serv.h>

#include <algorithm>

#include "bench/kit/compare.hpp"

namespace {

struct Problems {
  int64_t n;
  int64_t square = n * n, count = 16384 / square;  // which the second cache holds
  int32_t format = dod_blas_get_format_compact();
  std::vector<double> given = std::vector<double>(count * square, 1), a = given;
  std::vector<int64_t> pivots = std::vector<int64_t>(count * n), info = pivots;

  // The diagonals are large, in either order of elements.
  Problems(int64_t n, bool compact) : n(n) {
    dod_serv_set_num_threads(1);
    const int64_t lanes = compact ? int64_t(2) << (format - 181) : 1;
    for (int64_t i = 0; i < count * n; ++i) {
      const int64_t matrix = i / n, row = i % n;
      given[matrix / lanes * lanes * square + row * (n + 1) * lanes + matrix % lanes] = 2 * n;
    }
  }
};

bench::Subject subject(const char* name, bool compact, void (*run)(Problems&)) {
  return {name, "", [=](int64_t n) {
            return [=, p = Problems(n, compact)]() mutable {
              std::copy(p.given.begin(), p.given.end(), p.a.begin());
              run(p);
            };
          }};
}

const bench::Comparison comparisons[] = {
    {"dgetrf_compact",
     {4, 8, 16},
     {subject("ours", true,
              [](Problems& p) {
                dod_lapack_dgetrfnp_compact(102, p.n, p.n, p.a.data(), p.n, p.info.data(), p.format,
                                            p.count);
              }),
      subject("getrf_batch", false,
              [](Problems& p) {
                dod_lapack_dgetrf_batch_strided(&p.n, &p.n, p.a.data(), &p.n, &p.square,
                                                p.pivots.data(), &p.n, &p.count, p.info.data(), 0);
              }),
      subject("getrfnp_batch", false, [](Problems& p) {
        dod_lapack_dgetrfnp_batch_strided(&p.n, &p.n, p.a.data(), &p.n, &p.square, &p.count,
                                          p.info.data(), 0);
      })}}};

}  // namespace
