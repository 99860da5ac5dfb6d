// Solves and products with triangular and symmetric matrices against other BLAS libraries, beside
// the general product of the same size: square problems, and large matrices beside few vectors.
#include <dod/blas.h>

#include "bench/kit/compare.hpp"

namespace {

// Runs solves and products with one triangular or symmetric matrix of the given order beside a
// block of vectors, and the general product on the same operands. compare builds a Problem for
// each order and returns a closure that passes it to one of the functions below. Solves and
// triangular products overwrite b, so later runs start from earlier results; the others write to c
// and leave b alone.
struct Problem {
  int64_t order, vectors;
  // Repeated solves and products leave B about as it is.
  double alpha = 1, beta = 0;
  std::vector<double> a = std::vector<double>(order * order, 1e-9),
                      b = std::vector<double>(order * vectors, 1), c = b;

  Problem(int64_t order, int64_t vectors) : order(order), vectors(vectors) {
    // Makes a nearly the identity, so a solve divides by 1 and changes an element of b by a few
    // millionths at most: about 4000 * 1e-9 at the largest order.
    for (int64_t i = 0; i < order; ++i) a[i * (order + 1)] = 1;
  }
};

using Triangular = decltype(dod_blas_dtrsm);
void triangle_left(Triangular* run, Problem& p) {
  run("L", "L", "N", "N", &p.order, &p.vectors, &p.alpha, p.a.data(), &p.order, p.b.data(),
      &p.order);
}
// From the right, b is read as vectors x order, so its leading dimension is vectors. The number of
// elements is the same as from the left, and no other array is needed.
void triangle_right(Triangular* run, Problem& p) {
  run("R", "U", "N", "N", &p.vectors, &p.order, &p.alpha, p.a.data(), &p.order, p.b.data(),
      &p.vectors);
}
// Reads only the lower triangle of a. beta is 0, so c is overwritten.
void symmetric(decltype(dod_blas_dsymm)* run, Problem& p) {
  run("L", "L", &p.order, &p.vectors, &p.alpha, p.a.data(), &p.order, p.b.data(), &p.order, &p.beta,
      p.c.data(), &p.order);
}
void general(decltype(dod_blas_dgemm)* run, Problem& p) {
  run("N", "N", &p.order, &p.vectors, &p.order, &p.alpha, p.a.data(), &p.order, p.b.data(),
      &p.order, &p.beta, p.c.data(), &p.order);
}

// Beside as many vectors as the order, or beside a few.
template <class Routine>
bench::Comparison compare(const std::string& routine, void (*call)(Routine*, Problem&),
                          const std::string& variant = "", int64_t vectors = 0) {
  // Zero vectors means as many as the order.
  const auto orders = vectors ? std::vector<int64_t>{1000, 4000}
                              : std::vector<int64_t>{64, 250, 500, 1000, 2000, 4000};
  return bench::compare_blas<Routine>(
      routine, orders,
      [=](Routine* run, int64_t order) {
        return [=, p = Problem(order, vectors ? vectors : order)]() mutable { call(run, p); };
      },
      variant);
}

// dtrsm and dtrmm take the same arguments, so one function serves both and the name alone decides
// which routine runs.
const bench::Comparison comparisons[] = {compare("dgemm", general),
                                         compare("dtrsm", triangle_left, "_left"),
                                         compare("dtrsm", triangle_right, "_right"),
                                         compare("dtrmm", triangle_left, "_left"),
                                         compare("dtrmm", triangle_right, "_right"),
                                         compare("dsymm", symmetric),
                                         compare("dtrsm", triangle_left, "_5_vectors", 5),
                                         compare("dtrsm", triangle_left, "_100_vectors", 100),
                                         compare("dtrmm", triangle_left, "_100_vectors", 100),
                                         compare("dsymm", symmetric, "_100_vectors", 100)};

}  // namespace
