// The elementwise vector routines of one thread. OpenBLAS serves the contiguous vectors where it is
// as fast as a plain loop or faster; with increments, some of its kernels add up wrongly.
#include <dod/core/blas.h>

#include <cstring>
#include <utility>

#include "core/blas/vectors.hpp"
#include "core/service/by_value.hpp"

namespace dod::core {
namespace {

#define DECLARE(p, routine, parameters, arguments) extern "C" void p##routine##_ parameters;
#define MEMBER(p, routine, parameters, arguments) \
  [[maybe_unused]] static constexpr ByValue routine{p##routine##_};
#define ROUTINES(K, p, T)     \
  DOD_VECTOR_KERNELS(K, p, T) \
  DOD_SCAL_KERNEL(K, p, T, T) \
  DOD_ROT_KERNEL(K, p, T, Real<T>, T)
#define OPENBLAS(p, T)     \
  ROUTINES(DECLARE, p, T)  \
  template <>              \
  struct OpenBlas<T> {     \
    ROUTINES(MEMBER, p, T) \
  };
template <class T>
struct OpenBlas;
DOD_FOR_EACH_TYPE(OPENBLAS)

// A vector of complex numbers whose parts are treated alike is a real one of twice the length.
template <class T>
Real<T>* parts(T* x) {
  return reinterpret_cast<Real<T>*>(x);
}
template <class T>
const Real<T>* parts(const T* x) {
  return reinterpret_cast<const Real<T>*>(x);
}

// Takes n elements of contiguous vectors in two steps, work(length, start), so that the long one
// starts at a cache line: it is up to half as fast again there, and memory from malloc seldom
// starts at one. Only for work whose results do not depend on it.
template <class T, class Work>
void from_line(int64_t n, const T* x, Work work) {
  constexpr int64_t kLeast = 400;  // a step costs as much as a few dozen elements
  constexpr int64_t kLine = 64 / sizeof(T);
  const int64_t place = reinterpret_cast<uintptr_t>(x) / sizeof(T) % kLine;
  const int64_t before = place && n >= kLeast ? kLine - place : 0;
  if (before) work(before, 0);
  work(n - before, before);
}

// An element, and what it becomes, part by part: as a whole, numbers in single precision travel in
// pairs, which keeps the compiler from filling registers with several of them.
template <class T>
DOD_INLINED inline std::remove_const_t<T> taken(T& x) {
  if constexpr (kParts<std::remove_const_t<T>> == 2) return {parts(&x)[0], parts(&x)[1]};
  return x;
}
template <class T>
DOD_INLINED inline void put(T& to, const T& x) {
  if constexpr (kParts<T> == 2) {
    parts(&to)[0] = x.real();
    parts(&to)[1] = x.imag();
  } else {
    to = x;
  }
}

// Calls step(x[i], y[i]) for every pair of elements.
template <class X, class Y, class Step>
void each_pair(int64_t n, X* x, int64_t incx, Y* y, int64_t incy, Step step) {
  if (incx == 1 && incy == 1) {
    return from_line(n, y, [=](int64_t length, int64_t start) {
      run_on_processor([=](auto) DOD_INLINED {
        for (int64_t i = start; i < start + length; ++i) {
          auto a = taken(x[i]);
          auto b = taken(y[i]);
          step(a, b);
          if constexpr (!std::is_const_v<X>) put(x[i], a);
          put(y[i], b);
        }
      });
    });
  }
  x = first_element(n, x, incx);
  y = first_element(n, y, incy);
  // Where both vectors are written, the addresses of more pairs would not fit into the registers.
  constexpr int kTogether = std::is_const_v<X> ? 4 : 2;
#pragma unroll kTogether
  for (int64_t i = 0; i < n; ++i) step(x[i * incx], y[i * incy]);
}

template <class T>
void axpy(int64_t n, T alpha, const T* x, int64_t incx, T* y, int64_t incy) {
  if (incx != 1 || incy != 1) {
    return each_pair(n, x, incx, y, incy, [=](const T& in, T& out) { out += times(alpha, in); });
  }
  const auto add = [=](int64_t length, int64_t start) {
    OpenBlas<T>::axpy(length, alpha, x + start, 1, y + start, 1);
  };
  // It rounds the last few elements differently with AVX2, and complex ones everywhere.
  const bool alike = kParts<T> == 1 && processor_profile().code_path != kAvx2;
  return alike ? from_line(n, y, add) : add(n, 0);
}

// What alpha or beta = 0 multiplies is not read.
template <class T>
void axpby(int64_t n, T alpha, const T* x, int64_t incx, T beta, T* y, int64_t incy) {
  if (beta == T{}) {
    return each_pair(n, x, incx, y, incy,
                     [=](const T& in, T& out) { out = alpha == T{} ? T{} : times(alpha, in); });
  }
  if (alpha == T{}) return scale(n, beta, first_element(n, y, incy), incy);
  each_pair(n, x, incx, y, incy,
            [=](const T& in, T& out) { out = times(alpha, in) + times(beta, out); });
}

template <class T>
void copy(int64_t n, const T* x, int64_t incx, T* y, int64_t incy) {
  if (n <= 0) return;
  if (incx != 1 || incy != 1) {
    return each_pair(n, x, incx, y, incy, [](const T& in, T& out) { out = in; });
  }
  // As long as the nearest cache holds both vectors, the C library is faster.
  constexpr int64_t kShort = (16 << 10) / sizeof(T);
  if (n > kShort) return OpenBlas<T>::copy(n, x, 1, y, 1);
  std::memmove(y, x, n * sizeof(T));
}

template <class T>
void swap(int64_t n, T* x, int64_t incx, T* y, int64_t incy) {
  const auto exchange = [](auto& a, auto& b) { std::swap(a, b); };
  if (incx != 1 || incy != 1) return each_pair(n, x, incx, y, incy, exchange);
  each_pair(n * kParts<T>, parts(x), 1, parts(y), 1, exchange);
}

template <class T, class S>
void scal(int64_t n, S alpha, T* x, int64_t incx) {
  if (n <= 0 || incx <= 0) return;
  if (incx != 1) return scale(n, T(alpha), x, incx);
  if constexpr (kParts<S> == 2) {
    if (alpha.imag() != 0) {
      return run_on_processor([=](auto) DOD_INLINED {
        for (int64_t i = 0; i < n; ++i) put(x[i], times(alpha, taken(x[i])));
      });
    }
  }
  from_line(n * kParts<T>, parts(x), [=](int64_t length, int64_t start) {
    OpenBlas<Real<T>>::scal(length, std::real(alpha), parts(x) + start, 1);
  });
}

// A real sine leaves the parts of a complex number apart. This is no lambda, because a copy of one
// beside the factors would move them to where reading them takes several times as long.
template <class S, class T>
T turned(S sine, const T& element) {
  if constexpr (kParts<S> == 2) return times(sine, element);
  return T(sine * element);
}

template <class T, class S>
void rot(int64_t n, T* x, int64_t incx, T* y, int64_t incy, Real<T> c, S s) {
  if constexpr (kParts<S> == 2) {
    if (s.imag() == 0) return rot(n, x, incx, y, incy, c, s.real());
  }
  if (incx != 1 || incy != 1 || kParts<S> == 2) {
    return each_pair(n, x, incx, y, incy, [=](T& x, T& y) {
      const T a = x, b = y;
      x = c * a + turned(s, b);
      y = c * b - turned(Conjugation<S>(true)(s), a);
    });
  }
  if constexpr (kParts<S> == 1) {
    from_line(n * kParts<T>, parts(y), [=](int64_t length, int64_t start) {
      OpenBlas<S>::rot(length, parts(x) + start, 1, parts(y) + start, 1, c, s);
    });
  }
}

// param: a flag, and the columns of the 2 x 2 matrix H, of which the flag may imply one diagonal or
// all.
template <class T>
void rotm(int64_t n, T* x, int64_t incx, T* y, int64_t incy, const T* param) {
  const T flag = param[0];
  if (flag == -2) return;
  const T h11 = flag == 0 ? 1 : param[1], h22 = flag == 0 ? 1 : param[4];
  const T h21 = flag > 0 ? -1 : param[2], h12 = flag > 0 ? 1 : param[3];
  each_pair(n, x, incx, y, incy, [=](T& x, T& y) {
    const T a = x, b = y;
    x = h11 * a + h12 * b;
    y = h21 * a + h22 * b;
  });
}

}  // namespace
}  // namespace dod::core

// A routine's arguments as values, from the names that its parameters have.
#define VALUES_axpy (*n, *alpha, x, *incx, y, *incy)
#define VALUES_axpby (*n, *alpha, x, *incx, *beta, y, *incy)
#define VALUES_copy (*n, x, *incx, y, *incy)
#define VALUES_swap (*n, x, *incx, y, *incy)
#define VALUES_scal (*n, *alpha, x, *incx)
#define VALUES_rot (*n, x, *incx, y, *incy, *c, *s)
#define VALUES_rotm (*n, x, *incx, y, *incy, param)
#define KERNEL(p, routine, parameters, arguments) \
  void dod_blas_x##p##routine parameters { dod::core::routine VALUES_##routine; }
DOD_ELEMENTWISE_KERNELS(KERNEL)
