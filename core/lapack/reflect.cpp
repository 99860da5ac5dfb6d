/*
 * Applies one Householder reflector to a block from the left, from the right, or from both sides
 * of a Hermitian matrix of which only the lower triangle is used. Each routine first forms
 * products of the block with v and then subtracts multiples of vectors from the columns, a few
 * columns per pass. From the left, a group of columns needs only its own products, so both steps
 * share one loop. The other two must finish their products in the caller's work space before they
 * change the first column.
 */
#include "core/lapack/reflect.hpp"

#include <algorithm>

#include "core/blas/columns.hpp"

namespace dod::core {
namespace {

constexpr int kAtOnce = 4;  // columns that share a pass over the vectors

template <class T>
T conjugate(T x) {
  return Conjugation<T>(true)(x);
}

template <class T>
void from_left(const Reflector<T>& h, const Matrix<T>& b) {
  const Sums how{may_align_sums(), true};
  run_on_processor([=](auto bytes) DOD_INLINED {
    each_run<kAtOnce>(0, b.columns, [&](auto count, int64_t j) DOD_INLINED {
      const Matrix<T> some = b.columns_of({j, count});
      T factors[1][count];
      multiply_columns<bytes, count, false, true, T>(some, nullptr, nullptr, h.v, factors[0], how);
      // The product came as b^H v. Conjugating it together with tau gives conj(tau) v^H b, the
      // multiple of v that H^H takes from b. In real numbers, tau = 1, v = (1, 1) and b = (3, 1)
      // give -4, and b becomes (-1, -3).
      for (T& factor : factors[0]) factor = -conjugate(times(h.tau, factor));
      const T* const vectors[] = {h.v};
      update_columns<bytes>(vectors, factors, some);
    });
  });
}

template <class T>
void from_right(const Reflector<T>& h, const Matrix<T>& b, T* work) {
  // Every run of columns adds its share of B v to work, so it has to start at zero.
  std::fill_n(work, b.rows, T{});
  run_on_processor([=](auto bytes) DOD_INLINED {
    each_run<kAtOnce>(0, b.columns, [&](auto count, int64_t j) DOD_INLINED {
      multiply_columns<bytes, count, true, false, T>(b.columns_of({j, count}), h.v + j, work,
                                                     nullptr, nullptr);
    });
    // Column j loses tau conj(v_j) times B v. This can't join the loop above, which needs all
    // columns as they were.
    each_run<kAtOnce>(0, b.columns, [&](auto count, int64_t j) DOD_INLINED {
      T factors[1][count];
      for (int c = 0; c < count; ++c) factors[0][c] = -times(h.tau, conjugate(h.v[j + c]));
      const T* const vectors[] = {work};
      update_columns<bytes>(vectors, factors, b.columns_of({j, count}));
    });
  });
}

// A becomes A - w v^H - v w^H, where w = tau A v less the half of v that both products would take.
template <class T>
void from_both(const Reflector<T>& h, const Matrix<T>& a, T* w) {
  const int64_t n = a.rows;
  const T* const v = h.v;
  const Sums how{may_align_sums(), true};
  std::fill_n(w, n, T{});
  run_on_processor([=](auto bytes) DOD_INLINED {
    each_run<kAtOnce>(0, n, [&](auto count, int64_t j) DOD_INLINED {
      const int64_t below = j + count;
      T sums[count];
      // The block below the diagonal counts twice: as it stands for the rows of w below, and as
      // its adjoint, through sums, for the run's own columns. In the run of columns 0 to 3 with n
      // = 6, rows 4 and 5 add to w[4] and w[5], and sums go to w[0] to w[3].
      multiply_columns<bytes, count, true, true, T>(a.block({below, n - below}, {j, count}), v + j,
                                                    w + below, v + below, sums, how);
      for (int64_t c = j; c < below; ++c) {
        // The triangle on the diagonal is done by hand, since the elements above it must not be
        // read. Of the diagonal only the real part counts.
        w[c] += sums[c - j] + std::real(a(c, c)) * v[c];
        for (int64_t r = c + 1; r < below; ++r) {
          w[r] += times(a(r, c), v[c]);
          w[c] += times(conjugate(a(r, c)), v[r]);
        }
      }
    });
    T dot{};
    for (int64_t i = 0; i < n; ++i) {
      w[i] = times(h.tau, w[i]);
      dot += times(conjugate(v[i]), w[i]);
    }
    // With w = tau A v so far, this is |tau|^2 v^H A v / 2. Both products below contain it once,
    // which makes up the term with v on both sides.
    const T half = Real<T>(0.5) * times(conjugate(h.tau), dot);
    for (int64_t i = 0; i < n; ++i) w[i] -= times(half, v[i]);
    each_run<kAtOnce>(0, n, [&](auto count, int64_t j) DOD_INLINED {
      const int64_t below = j + count;
      T factors[2][count];
      for (int c = 0; c < count; ++c) {
        factors[0][c] = -conjugate(v[j + c]);
        factors[1][c] = -conjugate(w[j + c]);
      }
      // In the order of the factors: w goes with the conjugates of v, and v with those of w.
      const T* const vectors[] = {w + below, v + below};
      update_columns<bytes>(vectors, factors, a.block({below, n - below}, {j, count}));
      for (int64_t c = j; c < below; ++c) {
        for (int64_t r = c; r < below; ++r) {
          a(r, c) += times(w[r], factors[0][c - j]) + times(v[r], factors[1][c - j]);
        }
        // Rounding, or what the caller left there, could give the diagonal an imaginary part.
        a(c, c) = std::real(a(c, c));
      }
    });
  });
}

}  // namespace
}  // namespace dod::core

#define EXPORT(p, T)                                                                        \
  void dod_lapack_x##p##reflect_left(const dod::Reflector<T>* h, const dod::Matrix<T>* b) { \
    if (!b->empty()) dod::core::from_left(*h, *b);                                          \
  }                                                                                         \
  void dod_lapack_x##p##reflect_right(const dod::Reflector<T>* h, const dod::Matrix<T>* b,  \
                                      T* work) {                                            \
    if (!b->empty()) dod::core::from_right(*h, *b, work);                                   \
  }                                                                                         \
  void dod_lapack_x##p##reflect_both(const dod::Reflector<T>* h, const dod::Matrix<T>* a,   \
                                     T* work) {                                             \
    dod::core::from_both(*h, *a, work);                                                     \
  }
DOD_FOR_EACH_TYPE(EXPORT)
