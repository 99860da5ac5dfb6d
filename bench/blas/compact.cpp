// Small products and solves on one thread: in compact arrays, and as a batch of separate matrices.
#include <dod/blas.h>
#include <dod/serv.h>

#include "bench/kit/compare.hpp"

namespace {

// An aligned vector: none of those that a kernel loads crosses a cache line.
struct alignas(64) Line {
  // Eight doubles fill the 64 bytes exactly, so consecutive lines have no padding between them and
  // can be read as one long array.
  double numbers[8];
};

struct Matrices {
  std::vector<Line> lines;
  double* data() { return lines.data()->numbers; }
};

struct Problems {
  int64_t n;
  // Orders 4, 8 and 16 give 1024, 256 and 64 matrices, each time 16384 numbers, which is just what
  // the 2048 lines of an array hold.
  int64_t square = n * n, count = 16384 / square;  // which the second cache holds
  int32_t format = dod_blas_get_format_compact();
  double alpha = 1e-9, beta = 1;
  // All numbers are equal, so the arrays mean the same whether the matrices are interleaved or one
  // after another, and need no conversion to the compact format. b and c copy a, so they must
  // follow it.
  Matrices a{std::vector<Line>(2048, {1e-9, 1e-9, 1e-9, 1e-9, 1e-9, 1e-9, 1e-9, 1e-9})}, b = a,
                                                                                         c = a;

  // Limits the library before anything runs, for the compact and the batch calls alike.
  Problems(int64_t n) : n(n) { dod_serv_set_num_threads(1); }
};

bench::Subject subject(const char* name, void (*run)(Problems&)) {
  return {name, "", [=](int64_t n) { return [=, p = Problems(n)]() mutable { run(p); }; }};
}

const std::vector<int64_t> orders = {4, 8, 16};
const bench::Comparison comparisons[] = {
    {"dgemm_compact",
     orders,
     {subject("ours",
              [](Problems& p) {
                dod_blas_dgemm_compact(102, 111, 111, p.n, p.n, p.n, p.alpha, p.a.data(), p.n,
                                       p.b.data(), p.n, p.beta, p.c.data(), p.n, p.format, p.count);
              }),
      subject("batch",
              [](Problems& p) {
                dod_blas_dgemm_batch_strided("N", "N", &p.n, &p.n, &p.n, &p.alpha, p.a.data(), &p.n,
                                             &p.square, p.b.data(), &p.n, &p.square, &p.beta,
                                             p.c.data(), &p.n, &p.square, &p.count);
              })}},
    {"dtrsm_compact",
     orders,
     {subject("ours",
              [](Problems& p) {
                dod_blas_dtrsm_compact(102, 141, 122, 111, 132, p.n, p.n, p.beta, p.a.data(), p.n,
                                       p.c.data(), p.n, p.format, p.count);
              }),
      subject("batch", [](Problems& p) {
        // The solution overwrites c. The last "U" takes the diagonal as ones; dividing by the
        // stored 1e-9 instead would multiply c by about 1e9 in every run and soon overflow.
        dod_blas_dtrsm_batch_strided("L", "L", "N", "U", &p.n, &p.n, &p.beta, p.a.data(), &p.n,
                                     &p.square, p.c.data(), &p.n, &p.square, &p.count);
      })}}};

}  // namespace
